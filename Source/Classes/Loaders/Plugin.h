#pragma once

#include "Core/Asset.h"
#include "Core/Thread.h"
#include "Graphics/TextureFormat.h"
#include "Platform/Library.h"
#include "PluginSDK/Plugin.h"

#include <functional>
#include <optional>
#include <span>

namespace Corvane
{

class Buffer;
class Mesh;
class Pixmap;

namespace Core
{

/// A shared library that adds file formats to the engine; `PluginSDK/Plugin.h` says what it may export.
///
///     auto voxels = LoadPlugin(u"Plugins/Voxels");
///     auto castle = LoadModel(world, u"Models/castle.vox");
///
/// It serves for as long as somebody owns it. Any thread may call it: calls into a library that is not thread-safe take
/// turns. An operation whose export is missing gives its empty result, and nothing that comes back is trusted.
class Plugin : public Asset
{
public:
    /// Null for what the library lacks.
    struct Exports
    {
        decltype(&PluginSDK::GetPluginInfo) GetPluginInfo;
        decltype(&PluginSDK::CreateContext) CreateContext;
        decltype(&PluginSDK::FreeContext) FreeContext;
        decltype(&PluginSDK::LoadModel) LoadModel, LoadTexture, LoadMaterial;
        decltype(&PluginSDK::SaveModel) SaveModel;
        decltype(&PluginSDK::SaveTexture) SaveTexture;
        decltype(&PluginSDK::ConvertPixmap) ConvertPixmap;
        decltype(&PluginSDK::FilterMesh) FilterMesh;
        decltype(&PluginSDK::PackageValid) PackageValid;
        decltype(&PluginSDK::LoadPackage) LoadPackage;
        decltype(&PluginSDK::FreePackage) FreePackage;
        decltype(&PluginSDK::FileType) FileType, FileSize;
        decltype(&PluginSDK::ReadStream) ReadStream, WriteStream;
        decltype(&PluginSDK::ListFiles) ListFiles;
        decltype(&PluginSDK::LoadDir) LoadDir;
        decltype(&PluginSDK::GetLoadedFile) GetLoadedFile;
    };

    /// One of the three exports that convert a file.
    using Importer = decltype(&PluginSDK::LoadModel) Exports::*;

    /// Gets bytes that die when it returns. No answer: they are not what was asked for.
    using Receiver = std::function<std::optional<bool>(std::span<const char> bytes)>;

    Plugin();
    ~Plugin() override;

    static void BindClass(lua_State* L);

    void Clear() override;                          ///< lets the library go
    bool Reload(int flags = LOAD_DEFAULT) override; ///< only while no library is loaded
    bool Load(std::shared_ptr<Stream>, int = LOAD_DEFAULT) override { return false; }
    std::shared_ptr<Asset> Copy() override { return nullptr; }

    void* GetFunction(const std::string& name) const { return library.Find(name.c_str()); }
    const nlohmann::json& GetInfo() const { return *info; } ///< the description's own object

    /// The receiver's answer to what the library makes of a file; none when it does not know the format.
    std::optional<bool> Import(Importer importer, Buffer& file, const WString& path, const Receiver& receive);

    // Pictures.

    /// One image of a texture file: that of a level, or the last one. A size above 0 chooses instead the first face of
    /// the first level with a side below twice that size.
    std::shared_ptr<Pixmap> LoadTexture(Buffer& file, const WString& path, int level = 0, int face = 0, int size = 0);

    /// In the format that the extension of the stream's path names.
    bool SaveTexture(const std::shared_ptr<Stream>& stream, TextureType type, TextureFormat format,
                     std::vector<std::shared_ptr<Pixmap>> pixmaps, int quality, int flags);

    /// The destination, which is made when none is given.
    std::shared_ptr<Pixmap> ConvertPixmap(const Pixmap& source, TextureFormat format,
                                          std::shared_ptr<Pixmap> destination = nullptr);
    bool ConvertPixmap(const Pixmap& source, const std::shared_ptr<Pixmap>& destination);

    // Models.
    bool FilterMesh(const std::string& name, Mesh& mesh); ///< a failure leaves the mesh as it was
    bool CanSaveModel(const WString& extension) const;

    /// The receiver's answer to the bytes of the file.
    std::optional<bool> SaveModel(const std::string& text, std::span<const char> data, const WString& path, int flags,
                                  const Receiver& receive);

    // Packages, by their handles.
    uint64_t LoadPackage(const WString& path); ///< 0 for a file of another format
    void FreePackage(uint64_t package);
    std::vector<WString> ListFiles(uint64_t package);
    std::vector<WString> LoadDir(uint64_t package, const WString& path);
    int FileType(uint64_t package, const WString& path);
    int64_t FileSize(uint64_t package, const WString& path);
    std::shared_ptr<Buffer> ReadStream(uint64_t package, const WString& path);
    bool WriteStream(uint64_t package, const WString& path, Buffer& data);

    bool loaded = false;
    bool threadSafe = false;
    WString title, author;
    String description, filter;
    Exports exports{};

private:
    class Session;

    std::unique_lock<Mutex> Lock(); ///< holds nothing for a thread-safe library
    bool OpenLibrary();
    bool FindExports(int flags);
    bool ReadDescription(int flags);
    void AddModelLoader();
    std::vector<WString> GetLoadedFiles(uint64_t package, int count);

    Platform::Library library;
    Mutex mutex;
    std::unique_ptr<nlohmann::json> info;
    std::vector<WString> modelextensions;
};

/// Offers the rest of the stream to each plug-in with that export, until the receiver has an answer.
bool ImportWithPlugins(Plugin::Importer importer, const std::shared_ptr<Stream>& stream, const WString& path,
                       const Plugin::Receiver& receive);

/// A whole file as `ReadFile` finds it, in a block for `FreeMemory`. Null for a missing or empty one.
void* ReadFileToMemory(const char16_t* path, uint64_t* size);
void FreeMemory(void* block);

}

/// A path without an extension, or with ".dll", finds the ".so" of that name too.
std::shared_ptr<Core::Plugin> LoadPlugin(const WString& path, int flags = LOAD_DEFAULT);

}
