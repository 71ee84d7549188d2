#pragma once

#include <cstdint>

/// What a plug-in may export. Only `GetPluginInfo` is required.
///
///     int PluginSDK::GetPluginInfo(char* buffer, int capacity)
///     {
///         return std::snprintf(buffer, capacity + 1, R"({"plugin": {"title": "Voxel models"}})");
///     }
///
/// Build it as a shared library. Other libraries that lie beside it are found when it is linked with
/// `-Wl,-rpath,'$ORIGIN'`. Texts end with a zero. What a function returns stays the plug-in's, and must stay
/// valid until its context is freed; without `CreateContext` the context is null. The engine makes one call at a time
/// unless the description says "threadSafe": true. No exception may leave an export.
namespace PluginSDK
{

#pragma GCC visibility push(default)
extern "C"
{

    /// Writes as much of the description as fits and returns its full length. It is JSON, an object under "plugin":
    ///
    ///     "title", "description", "author", "filter"   texts
    ///     "threadSafe", "collapseSavedModels"          booleans
    ///     "loadModelExtensions"                        [{"extension": "vox,qb"}]
    ///     "saveModelExtensions"                        ["vox"]
    ///     "saveTextureExtensions"                      [{"extension": "ktx", "mipmaps": true, "formats": [37]}]
    int GetPluginInfo(char* buffer, int capacity);

    void* CreateContext();
    void FreeContext(void* context);

    // Each converts the bytes of a file, or returns null for a format that is not its own: a model to what Gmf.h
    // describes, a texture to what Texture.h describes, a material to the bytes of a material file.
    void* LoadModel(void* context, void* data, uint64_t size, const char16_t* path, uint64_t* resultsize);
    void* LoadTexture(void* context, void* data, uint64_t size, const char16_t* path, uint64_t* resultsize);
    void* LoadMaterial(void* context, void* data, uint64_t size, const char16_t* path, uint64_t* resultsize);

    /// The bytes of the file, or null. The text is the model's object as in a map; the data is described in Gmf.h.
    void* SaveModel(void* context, const char* text, uint64_t textsize, void* data, uint64_t size, const char16_t* path,
                    uint64_t* resultsize, int flags);

    /// The bytes of the file, or null. The flags hold 0x400 for a format with two channels.
    void* SaveTexture(void* context, const char16_t* extension, int type, int width, int height, int format,
                      void** images, int* imagesizes, int imagecount, int quality, uint64_t* resultsize, int flags);

    /// 1 for success. A call without a destination asks whether the conversion is possible.
    int ConvertPixmap(int width, int height, int sourceformat, void* source, uint64_t sourcesize, int format,
                      void* destination, uint64_t destinationsize);

    /// 1 for success. It changes the arrays in place, or points to arrays of its own. A vertex has 136 bytes: a
    /// `GMFVertex` and five more floats.
    int FilterMesh(void* context, const char* name, void* reserved, void** vertices, int* vertexcount,
                   uint32_t** indices, int* indexcount, int corners);

    // Packages. `LoadPackage` needs `ReadStream` and `FreePackage`. Paths inside have forward slashes, none in front.
    int PackageValid(const char16_t* path);     ///< 1 for a file of its format
    uint64_t LoadPackage(const char16_t* path); ///< a handle, or 0
    void FreePackage(uint64_t package);
    int FileType(uint64_t package, const char16_t* path); ///< 0 missing, 1 file, 2 folder
    int FileSize(uint64_t package, const char16_t* path);
    int ReadStream(uint64_t package, const char16_t* path, void* data, uint64_t size);  ///< 1 when it filled them all
    int WriteStream(uint64_t package, const char16_t* path, void* data, uint64_t size); ///< 0 for failure

    // Each of the first two makes a list and returns its length; `GetLoadedFile` reads the last one made.
    int ListFiles(uint64_t package);                                ///< the paths of all files
    int LoadDir(uint64_t package, const char16_t* path, int kinds); ///< the names in a folder; 1 files, 2 folders
    const char16_t* GetLoadedFile(uint64_t package, int index);
}
#pragma GCC visibility pop

}
