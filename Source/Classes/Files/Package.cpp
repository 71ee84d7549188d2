#include "Files/Package.h"

#include "Core/GameEngine.h"
#include "Files/Buffer.h"
#include "Files/Lookup.h"
#include "Files/Path.h"
#include "Files/Stream.h"
#include "Files/System.h"
#include "Files/ZipAes.h"
#include "Files/ZipFile.h"
#include "Loaders/PluginPackage.h"

#include <algorithm>
#include <cstring>
#include <exception>
#include <map>
#include <mutex>

namespace Corvane
{

constexpr size_t LONGEST_NAME = 4095; // bytes; no path has more

/// The beginning of a name, with as many parts as another one has.
static std::string TakeParts(const std::string& name, const std::string& model)
{
    size_t end = name.find('/');
    for (auto count = std::ranges::count(model, '/'); count > 0 && end != name.npos; --count)
        end = name.find('/', end + 1);
    return name.substr(0, end);
}

static std::shared_ptr<Buffer> CopyBuffer(Buffer& buffer)
{
    auto copy = CreateUnfilledBuffer(buffer.GetSize());
    copy->Poke(0, buffer.Data(), buffer.GetSize());
    return copy;
}

/// The open archive. Its lock is recursive: a progress callback may ask the package something, but neither read files
/// nor change it while libzip writes.
struct Package::Archive
{
    using Entry = zip_uint64_t; // libzip's number; deleted entries leave gaps

    struct Match
    {
        int type = 0; // as FileType
        Entry entry = 0;
        std::string name; // as spelt inside
    };

    using Progress = bool (*)(float done, std::shared_ptr<Object> package);

    ~Archive() { Discard(); }

    bool Open(const std::string& path, bool create);
    void Discard();
    Match Find(const WString& path);
    void AddNames(std::vector<WString>& names, const std::string& folder);
    std::shared_ptr<Buffer> Read(Entry entry, const String& password);
    bool Add(const std::string& name, const std::shared_ptr<Buffer>& data, int level, const String& password);
    bool Delete(Entry entry);
    bool Write(Progress progress, const std::shared_ptr<Object>& package);

    bool IsIndex(int index) const { return index >= 0 && index < static_cast<int>(entries.size()); }
    std::string GetName(Entry entry) const;

    std::recursive_mutex mutex;
    zip_t* zip = nullptr;
    std::string file;
    Platform::FileInfo info; // of the file when it was opened
    std::vector<Entry> entries;
    std::map<Entry, std::shared_ptr<Buffer>> added; // libzip reads them when the archive is written
    bool changed = false;
    bool writing = false;

private:
    bool WriteEmpty();
    void FoldNames();
    void FoldName(Entry entry);
    void ForgetNames();

    bool folded = false;
    std::map<std::string, Entry> index; // by folded name; what lies in a folder stands together
};

bool Package::Archive::Open(const std::string& path, bool create)
{
    zip_source_t* source = Core::ZipFile::CreateSource(path, create);
    zip_t* const opened = source ? zip_open_from_source(source, 0, nullptr) : nullptr;
    if (!opened)
    {
        zip_source_free(source);
        return false;
    }
    Discard();
    zip = opened;
    file = path;
    info = Platform::GetFileInfo(path);
    changed = create;
    for (Entry entry = 0, count = zip_get_num_entries(zip, 0); entry < count; ++entry)
        if (const char* name = zip_get_name(zip, entry, ZIP_FL_ENC_RAW); name && std::strlen(name) <= LONGEST_NAME)
            entries.push_back(entry);
    return true;
}

void Package::Archive::Discard()
{
    if (zip) zip_discard(zip);
    zip = nullptr;
    entries.clear();
    added.clear();
    ForgetNames();
}

void Package::Archive::ForgetNames()
{
    folded = false;
    index.clear();
}

/// As a path below the archive's root, so that files of all origins are found in the same way and none can be unpacked
/// outside of its folder. Folders end with a slash.
std::string Package::Archive::GetName(Entry entry) const
{
    const char* raw = zip_get_name(zip, entry, 0);
    const std::string name = raw ? raw : "";
    const bool plain = !name.starts_with('/') && name.find('\\') == name.npos && name.find("//") == name.npos &&
                       name.find("./") == name.npos && !name.ends_with("..");
    if (plain) return name;
    const bool folder = name.ends_with('/') || name.ends_with('\\');
    return RealPath(u"/" + WString(name)).ToUtf8().substr(1) + (folder ? "/" : "");
}

std::vector<std::string> Package::GetInnerNames(const WString& path, const WString& archivepath)
{
    if (path.empty()) return { "" };
    if (path[0] != u'/' && path[0] != u'\\') return { RealPath(u"/" + path).ToUtf8().substr(1) };
    const WString realpath = RealPath(path);
    std::vector<std::string> names;
    for (const WString& folder : { CurrentDir(), ExtractDir(archivepath) })
    {
        const WString name = realpath == folder ? WString() : RelativePath(realpath, folder);
        if (!name.starts_with(u'/') && !IsUrl(name)) names.push_back(name.ToUtf8());
    }
    return names;
}

void Package::Archive::FoldNames()
{
    if (folded) return;
    folded = true;
    for (const Entry entry : entries) FoldName(entry);
}

void Package::Archive::FoldName(Entry entry)
{
    index.emplace(Core::FoldName(GetName(entry)), entry);
}

Package::Archive::Match Package::Archive::Find(const WString& path)
{
    if (!zip) return {};
    const std::vector<std::string> names = GetInnerNames(path, file);
    for (const std::string& name : names)
        if (const zip_int64_t entry = zip_name_locate(zip, name.c_str(), 0); entry >= 0 && name.size() <= LONGEST_NAME)
            return { 1, Entry(entry), name };
    FoldNames();
    for (const std::string& name : names)
    {
        if (name.empty()) return { 2, 0, name };
        const std::string key = Core::FoldName(name);
        if (const auto match = index.find(key); match != index.end())
            return { 1, match->second, GetName(match->second) };
        if (const auto first = index.lower_bound(key + "/");
            first != index.end() && first->first.starts_with(key + "/"))
            return { 2, 0, TakeParts(GetName(first->second), key) };
    }
    return {};
}

void Package::Archive::AddNames(std::vector<WString>& names, const std::string& folder)
{
    const std::string start = folder.empty() ? "" : Core::FoldName(folder) + "/";
    auto next = index.upper_bound(start);
    while (next != index.end() && next->first.starts_with(start))
    {
        const auto& [name, entry] = *next;
        names.push_back(StripDir(TakeParts(GetName(entry), start)));
        const size_t slash = name.find('/', start.size());
        next = slash == name.npos ? std::next(next) : index.lower_bound(name.substr(0, slash) + char('/' + 1));
    }
}

/// A few bytes can stand for far more than the memory holds. What is larger than any picture must not shrink like that.
static bool IsPlausible(const zip_stat_t& entry)
{
    constexpr uint64_t large = 1 << 30, strongest = 32; // bytes, and how many of them one may stand for
    return entry.size <= large || entry.size / strongest <= entry.comp_size;
}

/// The whole entry, or nothing when its size or checksum is wrong.
std::shared_ptr<Buffer> Package::Archive::Read(Entry entry, const String& password)
{
    if (const auto pending = added.find(entry); pending != added.end()) return CopyBuffer(*pending->second);
    zip_stat_t status;
    if (writing || zip_stat_index(zip, entry, 0, &status) != 0 || !(status.valid & ZIP_STAT_SIZE)) return nullptr;
    if (!IsPlausible(status)) return nullptr;
    // libzip would leak the archive's file over a method that it does not know.
    const bool known =
        zip_compression_method_supported(status.comp_method, 0) &&
        (status.encryption_method == ZIP_EM_NONE || zip_encryption_method_supported(status.encryption_method, 0));
    if (!known) return nullptr;

    // The size is what the archive claims: memory is only taken for what really comes.
    constexpr uint64_t STEP = 64 << 20;
    auto buffer = CreateUnfilledBuffer(std::min<uint64_t>(status.size, STEP));
    const std::unique_ptr<zip_file_t, int (*)(zip_file_t*)> source(
        zip_fopen_index_encrypted(zip, entry, 0, password.c_str()), &zip_fclose);
    if (!source) return nullptr;
    uint64_t done = 0;
    while (done < status.size)
    {
        if (done == buffer->GetSize() && !buffer->Resize(std::min<uint64_t>(status.size, done * 2))) return nullptr;
        const zip_int64_t count = zip_fread(source.get(), buffer->Data() + done, buffer->GetSize() - done);
        if (count <= 0) return nullptr;
        done += count;
    }
    char more; // the checksum is compared when the end is read
    const zip_int64_t rest = zip_fread(source.get(), &more, 1);
    if (!Core::LacksChecksum(status)) return rest == 0 ? buffer : nullptr;
    const bool ended = rest == 0 || zip_error_code_zip(zip_file_get_error(source.get())) == ZIP_ER_CRC;
    return ended && Core::IsAuthentic(zip, status, password) ? buffer : nullptr;
}

bool Package::Archive::Add(const std::string& name, const std::shared_ptr<Buffer>& data, int level,
                           const String& password)
{
    if (name.size() > LONGEST_NAME) return false;
    auto copy = CopyBuffer(*data);
    zip_source_t* source = zip_source_buffer(zip, copy->Data(), copy->GetSize(), 0);
    const zip_int64_t entry = source ? zip_file_add(zip, name.c_str(), source, ZIP_FL_ENC_UTF_8) : -1;
    if (entry < 0)
    {
        zip_source_free(source);
        return false;
    }
    const int method = level == 0 ? ZIP_CM_STORE : ZIP_CM_DEFLATE;
    zip_set_file_compression(zip, entry, method, level >= 1 && level <= 9 ? level : 0);
    if (!password.empty()) zip_file_set_encryption(zip, entry, ZIP_EM_AES_256, password.c_str());
    entries.push_back(entry);
    added[entry] = std::move(copy);
    changed = true;
    if (folded) FoldName(entry);
    return true;
}

bool Package::Archive::Delete(Entry entry)
{
    if (writing || zip_delete(zip, entry) != 0) return false;
    std::erase(entries, entry);
    added.erase(entry);
    changed = true;
    ForgetNames();
    return true;
}

/// libzip deletes an archive without entries; this one stays a file.
bool Package::Archive::WriteEmpty()
{
    int length = 0;
    const char* comment = zip_get_archive_comment(zip, &length, ZIP_FL_ENC_RAW);
    std::string end = "PK\5\6" + std::string(16, '\0');
    end += { static_cast<char>(length), static_cast<char>(length >> 8) };
    if (length > 0) end.append(comment, length);
    Platform::FileReplacement replacement(file);
    return replacement.Write(end.data(), end.size()) && replacement.Commit();
}

bool Package::Archive::Write(Progress progress, const std::shared_ptr<Object>& package)
{
    struct State
    {
        Progress progress;
        const std::shared_ptr<Object>& package;
        bool cancelled = false;
        std::exception_ptr failure = nullptr;
    };
    State state{ progress, package };
    const auto report = [](zip_t*, double done, void* data)
    {
        auto& state = *static_cast<State*>(data);
        try
        {
            state.cancelled |= !state.progress(static_cast<float>(done), state.package);
        }
        catch (...) // must not pass through libzip's frames
        {
            state.cancelled = true;
            state.failure = std::current_exception();
        }
    };
    const auto cancel = [](zip_t*, void* data) { return int(static_cast<State*>(data)->cancelled); };

    if (!changed) return true;
    if (entries.empty()) return WriteEmpty();
    if (progress)
    {
        zip_register_progress_callback_with_state(zip, 0.01, report, nullptr, &state);
        zip_register_cancel_callback_with_state(zip, cancel, nullptr, &state);
    }
    writing = true;
    const bool written = zip_close(zip) == 0;
    writing = false;
    if (written)
        zip = nullptr;
    else if (progress)
    {
        zip_register_progress_callback_with_state(zip, 0, nullptr, nullptr, nullptr);
        zip_register_cancel_callback_with_state(zip, nullptr, nullptr, nullptr);
    }
    if (state.failure) std::rethrow_exception(state.failure);
    return written;
}

Package::Package() : archive(std::make_unique<Archive>()) {}

Package::~Package()
{
    if (!archive->zip || archive->Write(nullptr, nullptr)) return;
    try
    {
        Print(u"Error: Failed to write file " + QuotePath(path) + u".");
    }
    catch (const std::exception&) // from a listener of the message
    {
    }
}

void Package::Restrict()
{
    const std::lock_guard guard(archive->mutex);
    restricted = true;
}

bool Package::IsRestricted()
{
    const std::lock_guard guard(archive->mutex);
    return restricted && !password.empty();
}

void Package::SetPassword(const WString& text)
{
    const std::lock_guard guard(archive->mutex);
    if (text.empty() && IsRestricted()) return;
    password = text.ToUtf8();
}

void Package::SetComment(const String& comment)
{
    const std::lock_guard guard(archive->mutex);
    if (!archive->zip || comment.size() > 0xFFFF) return;
    if (zip_set_archive_comment(archive->zip, comment.data(), comment.size()) == 0) archive->changed = true;
}

bool Package::Close(bool (*progress)(float done, std::shared_ptr<Object> package))
{
    const std::lock_guard guard(archive->mutex);
    if (!archive->zip || archive->writing) return false;
    if (!archive->Write(progress, weak_from_this().lock())) return false;
    archive->Discard();
    return true;
}

int Package::CountFiles()
{
    const std::lock_guard guard(archive->mutex);
    return static_cast<int>(archive->entries.size());
}

WString Package::GetFileName(int index)
{
    const std::lock_guard guard(archive->mutex);
    return archive->IsIndex(index) ? archive->GetName(archive->entries[index]) : std::string();
}

WString Package::GetFileComment(int index)
{
    const std::lock_guard guard(archive->mutex);
    if (!archive->IsIndex(index)) return WString();
    zip_uint32_t length = 0;
    const char* comment = zip_file_get_comment(archive->zip, archive->entries[index], &length, 0);
    return comment ? std::string(comment, length) : std::string();
}

WString Package::GetComment()
{
    const std::lock_guard guard(archive->mutex);
    int length = 0;
    const char* comment = archive->zip ? zip_get_archive_comment(archive->zip, &length, 0) : nullptr;
    return comment ? std::string(comment, length) : std::string();
}

int Package::FileType(const WString& path)
{
    const std::lock_guard guard(archive->mutex);
    return archive->Find(path).type;
}

WString Package::GetCasedName(const WString& path)
{
    const std::lock_guard guard(archive->mutex);
    return archive->Find(path).name;
}

int64_t Package::FileSize(const WString& path)
{
    const std::lock_guard guard(archive->mutex);
    const Archive::Match match = archive->Find(path);
    if (match.type != 1) return -1;
    if (const auto added = archive->added.find(match.entry); added != archive->added.end())
        return added->second->GetSize();
    zip_stat_t status;
    const bool known = zip_stat_index(archive->zip, match.entry, 0, &status) == 0 && (status.valid & ZIP_STAT_SIZE);
    return known ? static_cast<int64_t>(status.size) : -1;
}

uint64_t Package::GetFileTime(const WString& path)
{
    const std::lock_guard guard(archive->mutex);
    const Archive::Match match = archive->Find(path);
    zip_stat_t status;
    const bool known = match.type == 1 && zip_stat_index(archive->zip, match.entry, 0, &status) == 0;
    return known && (status.valid & ZIP_STAT_MTIME) ? std::max<int64_t>(status.mtime, 0) : 0;
}

void Package::LoadDir(std::vector<WString>& names, const WString& path)
{
    const std::lock_guard guard(archive->mutex);
    if (const Archive::Match match = archive->Find(path); match.type == 2) archive->AddNames(names, match.name);
}

std::shared_ptr<Stream> Package::ReadFile(const WString& path)
{
    const std::lock_guard guard(archive->mutex);
    const Archive::Match match = archive->Find(path);
    return match.type == 1 ? OpenEntry(archive->Read(match.entry, password), path) : nullptr;
}

std::shared_ptr<Stream> Package::OpenEntry(const std::shared_ptr<Buffer>& data, const WString& path)
{
    if (!data) return nullptr;
    auto stream = CreateBufferStream(data, RealPath(path));
    stream->packagepath = this->path;
    stream->package = std::static_pointer_cast<Package>(weak_from_this().lock());
    return stream;
}

bool Package::ExtractFile(const WString& path, const WString& destination)
{
    const auto stream = std::static_pointer_cast<BufferStream>(ReadFile(path));
    return stream && stream->data->Save(destination);
}

bool Package::DeleteFile(const WString& path)
{
    const std::lock_guard guard(archive->mutex);
    const Archive::Match match = archive->Find(path);
    return match.type == 1 && archive->Delete(match.entry);
}

int Package::AddFile(const WString& path, const std::shared_ptr<Buffer>& data, int level)
{
    const std::lock_guard guard(archive->mutex);
    if (!archive->zip || archive->writing || !data) return -1;
    const std::vector<std::string> names = GetInnerNames(path, archive->file);
    if (names.empty() || names[0].empty() || archive->Find(names[0]).type == 1) return -1;
    return archive->Add(names[0], data, level, password) ? CountFiles() - 1 : -1;
}

void Package::Clear()
{
    Close();
}

bool Package::Reload(int)
{
    const std::lock_guard guard(archive->mutex);
    if (archive->writing) return false;
    const uint64_t time = Corvane::FileTime(path, 0);
    if (!archive->Open(Core::GetDiskPath(path), false)) return false;
    filetime = time;
    return true;
}

bool Package::Load(std::shared_ptr<Stream>, int)
{
    return false;
}

std::shared_ptr<Asset> Package::Copy()
{
    return nullptr;
}

bool Package::HasChanged()
{
    const std::lock_guard guard(archive->mutex);
    if (!archive->zip || archive->changed) return !archive->zip;
    return Platform::GetFileInfo(archive->file).HasChangedSince(archive->info);
}

std::shared_ptr<Package> LoadPackage(const WString& path, int flags)
{
    const bool managed = !(flags & LOAD_UNMANAGED), quiet = flags & LOAD_QUIET;
    auto package = managed ? std::dynamic_pointer_cast<Package>(FindCachedAsset(path)) : nullptr;
    if (package && !package->HasChanged()) return package;

    const bool known = package != nullptr;
    const WString file = known ? package->path : AssetKey(path);
    const auto open = [&](std::shared_ptr<Package> candidate)
    {
        package = std::move(candidate);
        package->path = file;
        return package->Reload(flags);
    };
    if (!quiet) PrintAssetLine("Loading package", file, CurrentDir());
    if (known ? !package->Reload(flags)
              : !open(std::make_shared<Package>()) && !open(std::make_shared<Core::PluginPackage>()))
    {
        if (!quiet) PrintAssetLine("Error: Failed to load package", file, CurrentDir());
        return nullptr;
    }
    if (known) return package;
    if (managed) package->AddToCache();
    GameEngine* engine = GameEngine::Get();
    const std::lock_guard guard(*engine->packagelock);
    std::erase_if(engine->packages, [](const std::weak_ptr<Package>& other) { return other.expired(); });
    engine->packages.push_back(package);
    return package;
}

std::shared_ptr<Package> CreatePackage(const WString& path)
{
    auto package = std::make_shared<Package>();
    package->path = RealPath(path);
    return package->archive->Open(Core::GetPathToWrite(path), true) ? package : nullptr;
}

}
