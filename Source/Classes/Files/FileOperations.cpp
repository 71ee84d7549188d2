/*
 * Creates, copies, renames, deletes, finds and hides files and folders. Paths are first turned
 * into those on disk, by `GetDiskPath` or, for a file to be written, mostly by `GetPathToWrite`.
 * `CopyFile` and `CopyDir` meet in `CopyOrReport`, which writes a replacement and commits it only
 * when complete. `FindFile` searches an index that stays in memory and is shared by all threads
 * under a mutex. Hiding a file means listing its name in the `.hidden` file of its folder.
 */
#include "Files/Path.h"

#include "Files/Buffer.h"
#include "Files/FileTransaction.h"
#include "Files/Lookup.h"
#include "Files/Stream.h"
#include "Files/System.h"

#include <algorithm>
#include <chrono>
#include <filesystem>
#include <map>
#include <mutex>
#include <unordered_map>

namespace Corvane
{

namespace fs = std::filesystem;
using Core::GetDiskPath;
using Platform::FileInfo;
using Platform::FileKind;
using Platform::FileReplacement;

namespace
{

bool IsFolder(const std::string& path)
{
    return Platform::GetFileInfo(path).kind == FileKind::FOLDER;
}

/// Whether a path is the folder or lies below it.
bool IsInside(const fs::path& path, const fs::path& folder)
{
    // Compares whole path components, so "/data/cars2" is not inside "/data/cars". An empty folder
    // path contains everything, which makes `CopyDir` refuse when the source cannot be resolved.
    return std::mismatch(folder.begin(), folder.end(), path.begin(), path.end()).first == folder.end();
}

/// Writes what was found into a new version of the destination.
bool CopyBytes(const Core::FoundFile& source, const std::string& destination, FileReplacement::Links links)
{
    FileReplacement replacement(destination, source.file, links);
    if (!replacement) return false;
    if (source.entry)
    {
        const auto& data = source.entry->data;
        return replacement.Write(data->Data(), data->GetSize()) && replacement.Commit();
    }
    std::vector<char> piece(1 << 20);
    uint64_t position = 0;
    // Reads pieces of up to 1 MiB until a read gives nothing, be it at the end or on an error.
    while (const uint64_t count = source.file.Read(piece.data(), piece.size(), position))
    {
        if (!replacement.Write(piece.data(), count)) return false;
        position += count;
    }
    // A read that stopped before the file's size has failed. Without this check a truncated copy
    // would replace the old destination.
    return position >= source.file.GetSize() && replacement.Commit();
}

bool CopyOrReport(const Core::FoundFile& source, const WString& from, const std::string& destination, const WString& to,
                  FileReplacement::Links links = FileReplacement::FOLLOW)
{
    // Tells the two failures apart: with neither a file nor an entry the source could not be read,
    // otherwise the message blames the destination.
    const bool found = source.file || source.entry;
    if (found && CopyBytes(source, destination, links)) return true;
    const WString failure = found ? u"write file " + QuotePath(to) : u"read file " + QuotePath(from);
    Print(u"Error: Failed to " + failure + u".");
    return false;
}

/// Takes every name as it is spelt: two that differ only in case stay two. Links to folders are copied as links, for
/// their content may lead back to where the copy began. A link that lies in the destination gives way.
bool CopyTree(const std::string& from, const std::string& to, bool recursive)
{
    std::error_code error, unreadable;
    fs::create_directories(to, error);
    fs::directory_iterator(from, unreadable); // such a folder would pass for an empty one
    // Asks for the folder itself, not for the error of its creation. From here on failures only
    // clear this flag, and `&=` still evaluates its right side, so one bad file does not keep the
    // others from being copied.
    bool complete = IsFolder(to) && !unreadable;
    for (const std::string& name : Platform::ListFolder(from))
    {
        const std::string source = from + "/" + name, target = to + "/" + name;
        const bool folder = IsFolder(source);
        if (folder && !recursive) continue;
        Core::NoteSpelling(target);
        // A link left here would pass for the folder, and the copies would land wherever it leads.
        // It would also make `copy_symlink` fail, as that does not overwrite.
        if (folder && fs::is_symlink(target)) fs::remove(target, error);
        if (!folder)
            complete &= CopyOrReport({ Platform::File(source, Platform::File::READ), nullptr }, source, target, target,
                                     FileReplacement::REPLACE);
        else if (!fs::is_symlink(source))
            complete &= CopyTree(source, target, true);
        else
        {
            fs::copy_symlink(source, target, error);
            complete &= !error;
        }
    }
    return complete;
}

/// The files below a folder by name. Links are not followed.
class FileIndex
{
public:
    // Makes at most two passes. The first uses the index as it is; if that gives no file and
    // cannot be trusted, the folder is read again and the second pass decides.
    std::string Find(const std::string& folder, const std::string& name)
    {
        const std::string folded = Core::FoldName(name);
        const std::lock_guard guard(mutex);
        // Bounds the memory: with 17 folders stored, the next call starts afresh. It must come
        // before the reference into the map is taken.
        if (indices.size() > 16) indices.clear();
        Index& index = indices[folder];
        for (bool fresh = false;; fresh = true)
        {
            const std::string found = Pick(index.files, name, folded);
            if (!found.empty() && Platform::GetFileInfo(found).kind == FileKind::FILE) return found;
            // A miss is believed for one second, and only if the engine has made no new names
            // since. A path that was found but is no longer a file shows that the index is
            // outdated, so it is never trusted.
            const bool trusted = found.empty() && index.newnames == Core::CountNewNames() &&
                                 Clock::now() - index.time < std::chrono::seconds(1);
            if (fresh || trusted) return std::string();
            Read(folder, index);
        }
    }

private:
    using Clock = std::chrono::steady_clock;
    using Files = std::unordered_multimap<std::string, std::string>; // paths by their folded name

    struct Index
    {
        // An hour ago, so that the first miss in a new index always reads the folder.
        Clock::time_point time = Clock::now() - std::chrono::hours(1);
        uint64_t newnames = 0; // that the engine had made by then
        Files files;
    };

    /// The name as it is spelt comes first, then the path that does.
    static std::string Pick(const Files& files, const std::string& name, const std::string& folded)
    {
        // For "Car.png", "b/Car.png" wins over "a/car.png" because its spelling is exact. Among
        // equals the smaller path wins, so the result does not depend on the order in the hash
        // table.
        const auto before = [&](const auto& one, const auto& other)
        {
            const bool oneexact = one.second.ends_with("/" + name), otherexact = other.second.ends_with("/" + name);
            return oneexact != otherexact ? oneexact : one.second < other.second;
        };
        const auto [first, last] = files.equal_range(folded);
        const auto best = std::min_element(first, last, before);
        return best == last ? std::string() : best->second;
    }

    static void Read(const std::string& folder, Index& index)
    {
        index.files.clear();
        // Counted before the walk: a name made during it may be missed, and then the changed count
        // causes another reading.
        index.newnames = Core::CountNewNames();
        std::error_code error;
        fs::recursive_directory_iterator entry(folder, fs::directory_options::skip_permission_denied, error);
        for (; !error && entry != fs::recursive_directory_iterator(); entry.increment(error))
        {
            // Separate from `error`, so that one entry whose type cannot be told is skipped
            // without ending the walk.
            std::error_code unreadable;
            if (entry->is_regular_file(unreadable))
                index.files.emplace(Core::FoldName(entry->path().filename()), entry->path());
        }
        // Taken after the walk, or a folder that needs over a second to read would never count as
        // fresh.
        index.time = Clock::now();
    }

    // Held during the whole of `Find`, including the walk over the disk.
    std::mutex mutex;
    std::map<std::string, Index> indices;
};

/// The names that a folder's ".hidden" file lists, one a line.
std::vector<std::string> LoadHiddenNames(const std::string& folder)
{
    std::vector<std::string> names;
    for (String& line : LoadString(folder + "/.hidden").Split("\n"))
        if (!line.empty()) names.push_back(std::move(line));
    return names;
}

bool SaveHiddenNames(const std::string& folder, const std::vector<std::string>& names)
{
    const std::string path = folder + "/.hidden";
    // Showing the last hidden file removes the list instead of leaving an empty one.
    if (names.empty()) return DeleteFile(path);
    auto stream = CreateBufferStream();
    for (const std::string& name : names) stream->WriteString(name + "\n", false);
    FileTransaction files;
    return files.Add(path, *stream->data) && files.Commit();
}

bool SetHidden(const WString& path, bool hidden)
{
    const fs::path file = GetDiskPath(path);
    const std::string name = file.filename(), folder = file.parent_path();
    if (!Platform::GetFileInfo(file)) return false;
    // A leading dot hides a file by its name alone. Hiding it is therefore already done, and
    // showing it fails.
    if (name.starts_with(".")) return hidden;
    std::vector<std::string> names = LoadHiddenNames(folder);
    const auto listed = std::find(names.begin(), names.end(), name);
    // The file is already in the wanted state, so nothing is written. This also keeps names from
    // being listed twice, and ensures that `listed` is valid for `erase` below.
    if (hidden == (listed != names.end())) return true;
    if (hidden)
        names.push_back(name);
    else
        names.erase(listed);
    return SaveHiddenNames(folder, names);
}

}

void SetFileTime(const WString& path, uint64_t time)
{
    // The time is in seconds since 1970. The clock of the file system may count from another
    // moment, hence the conversion.
    const std::chrono::sys_seconds seconds{ std::chrono::seconds(time) };
    std::error_code error;
    fs::last_write_time(GetDiskPath(path), std::chrono::file_clock::from_sys(seconds), error);
}

bool CreateFile(const WString& path)
{
    Platform::File file(Core::GetPathToWrite(path), Platform::File::CREATE);
    return file && file.Close();
}

bool DeleteFile(const WString& path)
{
    const std::string file = GetDiskPath(path);
    std::error_code error;
    // The status of the path itself, not of what a link leads to: a link to a folder can be
    // deleted here, a real folder cannot. A missing file is no error for `remove` and gives true.
    if (fs::is_directory(fs::symlink_status(file, error))) return false;
    fs::remove(file, error);
    return !error;
}

bool RenameFile(const WString& from, const WString& to)
{
    const fs::path source = GetDiskPath(from), destination = GetDiskPath(to);
    std::error_code error;
    // `rename` would silently replace an existing file. Looking at the link itself also protects
    // one that leads nowhere. Equal paths pass, for only the letter case may be about to change.
    if (destination.empty() || (source != destination && fs::exists(fs::symlink_status(destination, error))))
        return false;
    // A new spelling of the same name must not be turned back into the old one.
    const fs::path target = destination.parent_path() / StripDir(RealPath(to)).ToUtf8();
    fs::rename(source, target, error);
    if (!error) Core::NoteSpelling(target);
    return !error;
}

bool CopyFile(const WString& from, const WString& to)
{
    const std::string destination = Core::GetPathToWrite(to);
    const Core::FoundFile source = Core::OpenForReading(from, 1);
    // Compares the files and not their paths, since two different paths may lead to one file.
    if (source.file && source.file.GetInfo().IsSameFile(Platform::GetFileInfo(destination)))
    {
        Print(u"CopyFile source and destination are the same.");
        return false;
    }
    return CopyOrReport(source, from, destination, to);
}

bool CreateDir(const WString& path, bool recursive)
{
    const std::string folder = GetDiskPath(path);
    std::error_code error;
    if (recursive)
        fs::create_directories(folder, error);
    else
        fs::create_directory(folder, error);
    Core::NoteSpelling(folder);
    // A folder that existed before counts as success. Without `recursive`, a missing parent makes
    // this false.
    return IsFolder(folder);
}

bool DeleteDir(const WString& path, bool recursive)
{
    const std::string folder = GetDiskPath(path);
    std::error_code error;
    // Refuses the root, and a link to a folder, which is for `DeleteFile`. Without `recursive`
    // only an empty folder can be removed.
    if (folder == "/" || !fs::is_directory(fs::symlink_status(folder, error))) return false;
    if (recursive)
        fs::remove_all(folder, error);
    else
        fs::remove(folder, error);
    return !error;
}

bool CopyDir(const WString& from, const WString& to, bool recursive)
{
    const std::string source = GetDiskPath(from), destination = GetDiskPath(to);
    std::error_code error;
    // A copy into the source itself would meet its own output and go ever deeper. Links are
    // resolved first, so that a detour through one is noticed; the destination need not exist yet,
    // hence the weak form.
    if (!IsFolder(source) || IsInside(fs::weakly_canonical(destination, error), fs::canonical(source, error)))
        return false;
    return CopyTree(source, destination, recursive);
}

WString FindFile(const WString& name, const WString& base)
{
    // Never destroyed, so it remains usable while the program's static objects are being torn
    // down.
    static auto* index = new FileIndex;
    const std::string folder = GetDiskPath(base.empty() ? CurrentDir() : base);
    return folder.empty() ? std::string() : index->Find(folder, name.ToUtf8());
}

bool FileHidden(const WString& path)
{
    const fs::path file = GetDiskPath(path);
    // A missing file is not hidden, even when its name is still listed.
    if (!Platform::GetFileInfo(file)) return false;
    const std::string name = file.filename();
    const std::vector<std::string> names = LoadHiddenNames(file.parent_path());
    return name.starts_with(".") || std::find(names.begin(), names.end(), name) != names.end();
}

bool HideFile(const WString& path)
{
    return SetHidden(path, true);
}

bool ShowFile(const WString& path)
{
    return SetHidden(path, false);
}

}
