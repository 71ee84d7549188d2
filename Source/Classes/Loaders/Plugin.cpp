/*
 * Opens a plug-in's shared library and makes its formats known to the engine. LoadPlugin completes
 * the path and calls Reload, which opens the library, looks up its exports, reads the JSON
 * description through GetPluginInfo and, if the library loads models, registers a PluginLoader.
 * The steps depend on each other in this order, and a failure after the opening closes the library
 * again. The engine's list of plug-ins holds weak references, so the pointer that LoadPlugin
 * returns has to be kept for as long as the plug-in is needed.
 */
#include "Loaders/Plugin.h"

#include "Files/Buffer.h"
#include "Files/JsonFields.h"
#include "Files/Lookup.h"
#include "Files/Path.h"
#include "Files/System.h"
#include "Loaders/PluginLoader.h"

#include <cstring>

namespace Corvane
{

namespace Core
{

namespace
{

using nlohmann::json;

constexpr char INVALID_INFORMATION[] = "Warning: Invalid plugin information.";

// Gives false so that callers can report and fail in one statement. Where they pass no flags,
// their own LOAD_QUIET has no effect on the line.
bool Refuse(const WString& line, int flags = LOAD_DEFAULT)
{
    if (!(flags & LOAD_QUIET)) Print(line);
    return false;
}

WString Quote(const WString& path)
{
    return QuotePath(RelativePath(path));
}

/// Empty when there is none. It must lie on the disk: code is neither downloaded nor taken from a package.
WString FindLibrary(const WString& path)
{
    const WString extension = ExtractExt(path).Lower();
    if (extension != u"dll" && extension != u"so") return {};
    // For "Voxels.dll" this tries that file and then "Voxels.so"; the first one on the disk wins.
    for (const WString& candidate : { path, WString(StripExt(path) + u".so") })
        if (Corvane::FileType(candidate, 0) == 1) return CasedPath(candidate);
    return {};
}

/// None when the length that the library reports cannot be true.
std::optional<std::string> AskForDescription(decltype(&PluginSDK::GetPluginInfo) ask)
{
    // The first call has room for 1023 characters and also tells the length. A length of 3000
    // leads to a second call with a buffer of 3001, whose last byte is for the terminator.
    constexpr int USUAL = 1023, LONGEST = 1 << 24;
    std::string buffer(USUAL + 1, 0);
    const int length = ask(buffer.data(), USUAL);
    if (length < 0 || length > LONGEST) return std::nullopt;
    if (length > USUAL)
    {
        buffer.assign(length + 1, 0);
        ask(buffer.data(), length);
    }
    // Both buffers have at least length + 1 bytes. The conversion from c_str() then cuts the text
    // at its first zero.
    buffer[length] = 0;
    return buffer.c_str();
}

/// None when an entry has no text for them.
std::optional<std::vector<WString>> ListModelExtensions(const json& info)
{
    std::vector<WString> extensions;
    const json& entries = GetMember(info, "loadModelExtensions");
    // No list is fine and gives no extensions, while an object in the list without a text fails
    // the whole description.
    if (!entries.is_array()) return extensions;
    for (const json& entry : entries)
    {
        if (!entry.is_object()) continue;
        if (!GetMember(entry, "extension").is_string()) return std::nullopt;
        for (const WString& piece : WString(GetText(entry, "extension")).Split(u",")) extensions.push_back(piece);
    }
    return extensions;
}

}

// Allocated at once, since GetInfo dereferences it even before a library is loaded.
Plugin::Plugin() : info(std::make_unique<json>()) {}

Plugin::~Plugin()
{
    if (loaded && !path.empty()) PrintAssetLine("Unloading plugin", path, CurrentDir(), ".");
}

void Plugin::Clear()
{
    const std::lock_guard guard(mutex);
    // Emptied before the library closes, because the pointers lead into its code.
    exports = {};
    library.Close();
    modelextensions.clear();
    title.clear();
    description.clear();
    loaded = false;
}

bool Plugin::Reload(int flags)
{
    if (library) return Refuse("Error: Plugins cannot be reloaded.");
    Clear();
    if (!(flags & LOAD_QUIET)) Print(u"Loading plugin " + Quote(path));
    if (!OpenLibrary()) return Refuse(u"Error: Failed to load library " + Quote(path) + u".", flags);
    // GetPluginInfo has to be found before it can be asked. Clear closes the library, as the next
    // Reload would be refused while it is open.
    if (!FindExports(flags) || !ReadDescription(flags))
    {
        Clear();
        return false;
    }
    if (exports.LoadModel) AddModelLoader();
    loaded = true;
    return true;
}

bool Plugin::OpenLibrary()
{
    const WString given = RealPath(path);
    // Qualified, as the member FileType would hide the function.
    if (IsUrl(given) || Corvane::FileType(ExtractDir(given) + u"/", 0) != 2) return Refuse("Folder does not exist.");
    const WString file = FindLibrary(given);
    if (file.empty()) return false;
    // From here on the path names the file that was found, which may be the ".so".
    path = file;
    return library.Open(WString(GetDiskPath(file))) ||
           Refuse(u"Failed to load plugin " + Quote(path) + u" (error " + library.GetError() + u")");
}

bool Plugin::FindExports(int flags)
{
    // The type is deduced from the member, so each pointer gets the signature of its export; one
    // that is missing becomes null.
    const auto find = [&]<class Function>(Function& function, const char* name)
    { function = library.Find<Function>(name); };
    find(exports.GetPluginInfo, "GetPluginInfo");
    find(exports.CreateContext, "CreateContext");
    find(exports.FreeContext, "FreeContext");
    find(exports.LoadModel, "LoadModel");
    find(exports.LoadTexture, "LoadTexture");
    find(exports.LoadMaterial, "LoadMaterial");
    find(exports.SaveModel, "SaveModel");
    find(exports.SaveTexture, "SaveTexture");
    find(exports.ConvertPixmap, "ConvertPixmap");
    find(exports.FilterMesh, "FilterMesh");
    find(exports.PackageValid, "PackageValid");
    find(exports.LoadPackage, "LoadPackage");
    find(exports.FreePackage, "FreePackage");
    find(exports.FileType, "FileType");
    find(exports.FileSize, "FileSize");
    find(exports.ReadStream, "ReadStream");
    find(exports.WriteStream, "WriteStream");
    find(exports.ListFiles, "ListFiles");
    find(exports.LoadDir, "LoadDir");
    find(exports.GetLoadedFile, "GetLoadedFile");

    // A package that loads could not be read or freed without these two.
    if (exports.LoadPackage && !exports.ReadStream)
        return Refuse("Error: Required plugin function ReadStream is missing.");
    if (exports.LoadPackage && !exports.FreePackage)
        return Refuse("Error: Required plugin function FreePackage is missing.");
    return exports.GetPluginInfo || Refuse("Error: Plugin info function not found.", flags);
}

bool Plugin::ReadDescription(int flags)
{
    const std::optional<std::string> text = AskForDescription(exports.GetPluginInfo);
    if (!text) return Refuse(INVALID_INFORMATION);
    json root;
    try
    {
        root = json::parse(*text);
    }
    catch (const json::exception& error)
    {
        Print(*text);
        Print(error.what());
        return Refuse(INVALID_INFORMATION, flags);
    }

    const char* const key = GetMember(root, "veskarPlugin").is_object() ? "veskarPlugin" : "plugin";
    const auto extensions = ListModelExtensions(GetMember(root, key));
    if (!GetMember(root, key).is_object() || !extensions) return Refuse(INVALID_INFORMATION);
    *info = std::move(root[key]);
    title = GetText(*info, "title");
    filter = GetText(*info, "filter");
    description = GetText(*info, "description");
    // Anything but a JSON true means that calls take turns.
    threadSafe = GetMember(*info, "threadSafe") == true;
    author = GetText(*info, "author");
    modelextensions = *extensions;
    return true;
}

/// In place of those of plug-ins that are gone.
void Plugin::AddModelLoader()
{
    const auto self = std::static_pointer_cast<Plugin>(Self());
    auto& loaders = GameEngine::Get()->modelloaders;
    // Other kinds of loader fail the cast and stay. Removing this plug-in's own one keeps a
    // repeated load from listing it twice.
    std::erase_if(loaders,
                  [&](const std::shared_ptr<Loader>& loader)
                  {
                      const auto* const other = dynamic_cast<const PluginLoader*>(loader.get());
                      return other && (other->plugin.expired() || other->plugin.lock() == self);
                  });
    loaders.emplace_back(std::make_shared<PluginLoader>(self))->extensions = modelextensions;
}

void* ReadFileToMemory(const char16_t* path, uint64_t* size)
{
    const std::shared_ptr<Buffer> file = LoadBuffer(path);
    // Comes from malloc, to match the free in FreeMemory. The size is set only when a block is
    // returned.
    void* const block = file && file->GetSize() > 0 ? std::malloc(file->GetSize()) : nullptr;
    if (!block) return nullptr;
    *size = file->GetSize();
    return std::memcpy(block, file->Data(), *size);
}

void FreeMemory(void* block)
{
    std::free(block);
}

}

std::shared_ptr<Core::Plugin> LoadPlugin(const WString& path, int flags)
{
    const auto plugin = std::make_shared<Core::Plugin>();
    plugin->path = RealPath(path);
    // "Plugins/Voxels" becomes "Plugins/Voxels.dll", from which FindLibrary also gets to the
    // ".so".
    if (ExtractExt(plugin->path).empty()) plugin->path += u".dll";
    if (!plugin->Reload(flags))
    {
        Core::Refuse(u"Error: Failed to load plugin " + Core::Quote(plugin->path), flags);
        return nullptr;
    }
    GameEngine* const engine = GameEngine::Get();
    const std::lock_guard guard(*engine->pluginlock);
    std::erase_if(engine->plugins, [](const std::weak_ptr<Core::Plugin>& other) { return other.expired(); });
    engine->plugins.push_back(plugin);
    return plugin;
}

}
