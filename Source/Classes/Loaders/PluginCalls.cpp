/*
 * Carries calls from the engine into a plug-in's exports, testing for a missing export before the
 * call. Calls that take a context run in a Session, which holds the library's turn and creates and
 * frees that context; ConvertPixmap and the package functions take only the lock. What a library
 * returns may be gone once its context is freed, so Import and SaveModel hand the bytes to a
 * receiver while the Session lives, and FilterMesh takes over its results before the Session ends.
 */
#include "Loaders/Plugin.h"

#include "Core/GameEngine.h"
#include "Files/Buffer.h"
#include "Files/JsonFields.h"
#include "Files/Path.h"
#include "Files/Stream.h"
#include "Graphics/Materials/TextureFile.h"
#include "Graphics/Pixmap.h"
#include "Loaders/Models/ModelLoading.h"
#include "Models/Mesh.h"

namespace Corvane::Core
{

namespace
{

using nlohmann::json;

constexpr int SAVE_TWO_CHANNELS = 0x400;
constexpr int FILES_AND_FOLDERS = 3;

bool HasTwoChannels(TextureFormat format)
{
    return format == TEXTURE_RG || format == TEXTURE_RG_SNORM || format == TEXTURE_BC5 || format == TEXTURE_BC5_SNORM;
}

/// Cuts and converts the pixmaps to what an entry of "saveTextureExtensions" asks for.
bool FitToFileFormat(Mipchain& pixmaps, TextureFormat format, const json& entry)
{
    // Needs at least one pixmap: on an empty list, resize(1) would add a null one.
    if (GetMember(entry, "mipmaps") != true) pixmaps.resize(1);
    const json& formats = GetMember(entry, "formats");
    // The format is kept when it is in the list or there is no list; otherwise the list's first
    // number is the target. With [30, 37], 37 stays and 71 becomes 30.
    if (!formats.is_array() || std::ranges::count(formats, json(int(format)))) return true;
    const auto first = std::ranges::find_if(formats, &json::is_number);
    if (first == formats.end()) return true;
    for (std::shared_ptr<Pixmap>& pixmap : pixmaps)
        if (!(pixmap = pixmap->Convert(TextureFormat(ToInt(*first))))) return false;
    return true;
}

bool FitToFileFormats(Mipchain& pixmaps, TextureFormat format, const json& entries, const WString& extension)
{
    if (!entries.is_array()) return true;
    for (const json& entry : entries)
    {
        const bool applies = std::ranges::count(WString(GetText(entry, "extension")).Split(u","), extension);
        if (applies && !FitToFileFormat(pixmaps, format, entry)) return false;
    }
    return true;
}

/// Makes the list hold what a filter has left in it or points to. False for a count that cannot be true.
template<class T>
bool TakeFiltered(std::vector<T>& list, const T* entries, int count)
{
    // The same pointer means that the filter worked in place, where the list can only shrink: of
    // 300 entries, 240 may stay, but 301 would reach past the end. Entries at another address are
    // copied, and null will do only for a count of 0.
    const bool inplace = entries == list.data();
    if (count < 0 || (inplace ? count > std::ssize(list) : !entries && count > 0)) return false;
    if (inplace)
        list.resize(count);
    else
        list = std::vector<T>(entries, entries + count);
    return true;
}

}

/// The library's turn and a context of its own, for as long as this lives.
class Plugin::Session
{
public:
    explicit Session(Plugin& plugin)
        : lock(plugin.Lock()), release(plugin.exports.FreeContext),
          context(plugin.exports.CreateContext ? plugin.exports.CreateContext() : nullptr)
    {
    }

    ~Session()
    {
        if (release) release(context);
    }

private:
    // Members are initialised in the order of their declaration, so the lock is held before
    // CreateContext runs. The destructor's body frees the context before the lock is released.
    const std::unique_lock<Mutex> lock;
    const decltype(&PluginSDK::FreeContext) release;

public:
    void* const context;
};

std::unique_lock<Mutex> Plugin::Lock()
{
    // An empty lock owns no mutex, so callers can treat both cases alike.
    return threadSafe ? std::unique_lock<Mutex>() : std::unique_lock(mutex);
}

std::optional<bool> Plugin::Import(Importer importer, Buffer& file, const WString& filepath, const Receiver& receive)
{
    // No value lets ImportWithPlugins go on to the next plug-in; false would be the receiver's own
    // answer and end the search.
    if (!(exports.*importer)) return std::nullopt;
    const Session session(*this);
    uint64_t size = 0;
    const void* const bytes =
        (exports.*importer)(session.context, file.Data(), file.GetSize(), filepath.c_str(), &size);
    return bytes && size > 0 ? receive({ static_cast<const char*>(bytes), size }) : std::nullopt;
}

bool ImportWithPlugins(Plugin::Importer importer, const std::shared_ptr<Stream>& stream, const WString& path,
                       const Plugin::Receiver& receive)
{
    std::shared_ptr<Buffer> file;
    for (const std::shared_ptr<Plugin>& plugin : GameEngine::Get()->GetPlugins())
    {
        if (!(plugin->exports.*importer)) continue;
        // Reading uses up the stream, so all plug-ins share one buffer, and without a suitable
        // plug-in the stream stays untouched.
        if (!file) file = TakeRest(stream);
        if (const std::optional<bool> answer = plugin->Import(importer, *file, path, receive)) return *answer;
    }
    return false;
}

std::shared_ptr<Pixmap> Plugin::LoadTexture(Buffer& file, const WString& filepath, int level, int face, int size)
{
    std::shared_ptr<Pixmap> pixmap;
    // The answer goes unused: the pixmap stays null unless the receiver has set it.
    Import(&Exports::LoadTexture, file, filepath,
           [&](std::span<const char> bytes) { return bool(pixmap = ReadPluginImage(bytes, level, face, size)); });
    return pixmap;
}

bool Plugin::SaveTexture(const std::shared_ptr<Stream>& stream, TextureType type, TextureFormat format,
                         Mipchain pixmaps, int quality, int flags)
{
    const auto unusable = [](const auto& pixmap) { return !pixmap || !pixmap->pixels; };
    if (!exports.SaveTexture || !stream || pixmaps.empty() || std::ranges::any_of(pixmaps, unusable)) return false;
    const WString extension = ExtractExt(stream->path).Lower();
    // The list is this function's own, so cutting it and replacing its entries leaves the caller's
    // list alone.
    if (!FitToFileFormats(pixmaps, format, GetMember(*info, "saveTextureExtensions"), extension)) return false;

    std::vector<void*> images;
    std::vector<int> sizes;
    for (const std::shared_ptr<Pixmap>& pixmap : pixmaps)
    {
        // Sizes go to the export as int, so 2147483647 bytes is the limit for one pixmap.
        if (pixmap->pixels->GetSize() > INT_MAX) return false;
        images.push_back(pixmap->pixels->Data());
        sizes.push_back(static_cast<int>(pixmap->pixels->GetSize()));
    }
    const Pixmap& first = *pixmaps[0];
    // Looks at the format after the conversion, which may differ from the one asked for.
    if (HasTwoChannels(first.format)) flags |= SAVE_TWO_CHANNELS;

    const Session session(*this);
    uint64_t size = 0;
    const void* const bytes =
        exports.SaveTexture(session.context, extension.c_str(), type, first.size.x, first.size.y, first.format,
                            images.data(), sizes.data(), static_cast<int>(images.size()), quality, &size, flags);
    return bytes && stream->Write(bytes, size) == size;
}

std::shared_ptr<Pixmap> Plugin::ConvertPixmap(const Pixmap& source, TextureFormat format,
                                              std::shared_ptr<Pixmap> destination)
{
    if (!exports.ConvertPixmap || !source.pixels) return nullptr;
    if (destination && (!destination->pixels || destination->size != source.size || destination->format != format))
        return nullptr;
    const auto convert = [&](void* target, uint64_t size)
    {
        return exports.ConvertPixmap(source.size.x, source.size.y, source.format, source.pixels->Data(),
                                     source.pixels->GetSize(), format, target, size) == 1;
    };

    const auto lock = Lock();
    // A first call without a target asks whether the library knows the conversion, before memory
    // is spent on the result.
    if (!convert(nullptr, 0)) return nullptr;
    if (!destination) destination = CreatePixmap(source.size, format);
    if (!destination || !convert(destination->pixels->Data(), destination->pixels->GetSize())) return nullptr;
    destination->Invalidate();
    return destination;
}

bool Plugin::ConvertPixmap(const Pixmap& source, const std::shared_ptr<Pixmap>& destination)
{
    return destination && ConvertPixmap(source, destination->format, destination);
}

bool Plugin::FilterMesh(const std::string& name, Mesh& mesh)
{
    if (!exports.FilterMesh) return false;
    std::vector<Vertex> vertices = mesh.vertices; // the filter may write into what it is given, and then fail
    std::vector<uint32_t> indices = mesh.indices;
    void* newvertices = vertices.data();
    uint32_t* newindices = indices.data();
    int vertexcount = mesh.CountVertices(), indexcount = static_cast<int>(indices.size());
    {
        const Session session(*this);
        if (exports.FilterMesh(session.context, name.c_str(), nullptr, &newvertices, &vertexcount, &newindices,
                               &indexcount, mesh.type) != 1)
            return false;
        // Stays within the block, because memory of the filter's own may go with the context.
        if (!TakeFiltered(vertices, static_cast<const Vertex*>(newvertices), vertexcount)) return false;
        if (!TakeFiltered(indices, newindices, indexcount)) return false;
    }
    const auto missing = [&](uint32_t index) { return index >= vertices.size(); };
    // Whole primitives only, with indices that exist: seven indices make no list of triangles, and
    // with 100 vertices the highest index is 99.
    if (indices.size() % mesh.type != 0 || std::ranges::any_of(indices, missing)) return false;

    // Edge flags go with the old indices. The mesh has not been touched up to here, so each
    // refusal above leaves it unchanged.
    if (indices != mesh.indices) mesh.edgeflags.clear();
    mesh.vertices = std::move(vertices);
    mesh.indices = std::move(indices);
    mesh.ClearCollider();
    mesh.UpdateBounds();
    mesh.MarkModified();
    return true;
}

bool Plugin::CanSaveModel(const WString& extension) const
{
    const json& known = GetMember(*info, "saveModelExtensions");
    const json wanted = std::string(extension.ToUtf8());
    // A single extension may stand as a text instead of a list. Upper and lower case differ here,
    // which is why SaveModelWithPlugin passes lower case.
    return exports.SaveModel && (known.is_array() ? std::ranges::count(known, wanted) > 0 : known == wanted);
}

std::optional<bool> Plugin::SaveModel(const std::string& text, std::span<const char> data, const WString& filepath,
                                      int flags, const Receiver& receive)
{
    if (!exports.SaveModel) return std::nullopt;
    const Session session(*this);
    uint64_t size = 0;
    // The length of the text counts its terminating zero as well.
    const void* const bytes =
        exports.SaveModel(session.context, text.c_str(), text.size() + 1, const_cast<char*>(data.data()), data.size(),
                          filepath.c_str(), &size, flags);
    return bytes && size > 0 ? receive({ static_cast<const char*>(bytes), size }) : std::nullopt;
}

uint64_t Plugin::LoadPackage(const WString& file)
{
    const auto lock = Lock();
    if (!exports.LoadPackage || (exports.PackageValid && exports.PackageValid(file.c_str()) != 1)) return 0;
    return exports.LoadPackage(file.c_str());
}

void Plugin::FreePackage(uint64_t handle)
{
    const auto lock = Lock();
    if (exports.FreePackage) exports.FreePackage(handle);
}

std::vector<WString> Plugin::GetLoadedFiles(uint64_t handle, int count)
{
    std::vector<WString> names;
    // Callers hold the lock from the listing to the last name, since the index refers to the
    // listing made just before. The first null ends the names early.
    for (int i = 0; exports.GetLoadedFile && i < count; i++)
    {
        const char16_t* const found = exports.GetLoadedFile(handle, i);
        if (!found) break;
        names.emplace_back(found);
    }
    return names;
}

std::vector<WString> Plugin::ListFiles(uint64_t handle)
{
    const auto lock = Lock();
    return GetLoadedFiles(handle, exports.ListFiles ? exports.ListFiles(handle) : 0);
}

std::vector<WString> Plugin::LoadDir(uint64_t handle, const WString& folder)
{
    const auto lock = Lock();
    return GetLoadedFiles(handle, exports.LoadDir ? exports.LoadDir(handle, folder.c_str(), FILES_AND_FOLDERS) : 0);
}

int Plugin::FileType(uint64_t handle, const WString& file)
{
    const auto lock = Lock();
    return exports.FileType ? exports.FileType(handle, file.c_str()) : 0;
}

int64_t Plugin::FileSize(uint64_t handle, const WString& file)
{
    const auto lock = Lock();
    return exports.FileSize ? exports.FileSize(handle, file.c_str()) : 0;
}

std::shared_ptr<Buffer> Plugin::ReadStream(uint64_t handle, const WString& file)
{
    const auto lock = Lock();
    // FileSize takes the lock again, so Mutex must let one thread lock it twice.
    const int64_t size = FileSize(handle, file);
    if (!exports.ReadStream || size < 0) return nullptr;
    const auto data = CreateBuffer(size);
    // Here only 1 is success, while WriteStream accepts any value but 0.
    return exports.ReadStream(handle, file.c_str(), data->Data(), size) == 1 ? data : nullptr;
}

bool Plugin::WriteStream(uint64_t handle, const WString& file, Buffer& data)
{
    const auto lock = Lock();
    return exports.WriteStream && exports.WriteStream(handle, file.c_str(), data.Data(), data.GetSize()) != 0;
}

}
