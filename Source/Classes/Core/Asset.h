#pragma once

#include "Core/WString.h"
#include "Table/Table.h"

namespace Corvane
{

class Loader;
class Package;
class Stream;

enum LoadFlags : int32_t
{
    LOAD_DEFAULT = 0,
    LOAD_UNMANAGED = 1, // a new object that stays out of the cache
    LOAD_QUIET = 4,
    LOAD_SKIP_SCRIPTS = 32,
    LOAD_SKIP_START_CALL = 64,
    LOAD_SKIP_TEXTURES = 4096,
    LOAD_DUMP_INFO = 8192,
    LOAD_NO_OVERRIDE = 0x8000,
    LOAD_MIPCHAIN = 0x80000,

    // Of maps. Scripts have no names for them.
    LOAD_EXISTING_ENTITIES = 0x40000, // found by their uuids; none is made
    LOAD_SKIP_STATIC = 0x100000,
    LOAD_SKIP_ENVIRONMENT = 0x200000,
    LOAD_SKIP_COMPONENT_LOAD = 0x400000, // components are made, but get no properties
};

enum SaveFlags : int32_t
{
    SAVE_DEFAULT = 0,
    SAVE_QUIET = 4,
    SAVE_BUILD_MIPMAPS = 512,
    SAVE_ASCII = 0x4000,
    SAVE_SKIP_MESHES = 0x8000,
    SAVE_EMBED_TEXTURES = 0x10000,
};

/// The base of everything that is loaded from a file and shared by its path.
///
/// A second load of the same file returns the same object for as long as somebody owns it:
///
///     auto icon = LoadIcon(u"Icons/open.svg");
///     assert(icon == FindCachedAsset(u"icons\\Open.svg"));
class Asset : public Object
{
public:
    LuaObject Debug(lua_State* L) const override;

    virtual void Clear() {}
    virtual void Unload(); ///< leaves the cache and drops the content
    virtual bool Reload(int flags = LOAD_DEFAULT) = 0;
    virtual bool Load(std::shared_ptr<Stream> stream, int flags = LOAD_DEFAULT) = 0;
    virtual WString GetPath() const { return path; }
    virtual void SetPath(const WString& path, const WString& secondpath = WString());
    virtual std::shared_ptr<Asset> Copy() = 0;
    virtual bool Save(const WString& path, int flags = SAVE_DEFAULT);
    virtual std::shared_ptr<Package> GetPackage() const { return package.lock(); }

    /// Others that load the path find this asset from now on.
    void AddToCache();

    void ListHoldings(Holdings& holdings) const override;
    static void BindClass(lua_State* L);

    WString path; // empty for an asset made in memory
    WString secondpath;
    WString name;
    std::shared_ptr<Object> extra;
    quillmere::table properties;
    std::weak_ptr<Package> package; // that it was read from
    std::shared_ptr<Loader> loader; // that read it, where a kind has several
    uint64_t filetime = 0;          // seconds since 1970 at which a kind last read its file

private:
    WString cachekey; // empty while the asset is not cached
};

std::shared_ptr<Asset> FindCachedAsset(const WString& path);

/// Prints a line such as: Loading sound "Sounds/step.wav". The folder is left out of the path.
void PrintAssetLine(const char* action, const WString& path, const WString& folder, const char* end = "");

}
