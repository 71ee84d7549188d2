#pragma once

#include "Core/Asset.h"
#include "Files/Path.h"
#include "Files/Stream.h"
#include "Files/System.h"

namespace Corvane
{

/// What a kind of asset prints around its loading, and the folder that is left out of the path.
struct AssetLines
{
    const char* before; // null for none
    const char* failure;
    WString (*folder)();
    const char* failureend = ""; // behind the path
    bool loud = false;           // LOAD_QUIET changes nothing
};

/// The live asset of that kind and path, or a new one that has read its file. An asset of another kind that was loaded
/// from the same file keeps its place in the cache.
template<class T>
std::shared_ptr<T> LoadAsset(const WString& path, int flags, const AssetLines& lines)
{
    if (path.empty()) return nullptr;
    const std::shared_ptr<Asset> cached = flags & LOAD_UNMANAGED ? nullptr : FindCachedAsset(path);
    if (auto known = std::dynamic_pointer_cast<T>(cached)) return known;

    const bool quiet = flags & LOAD_QUIET && !lines.loud;
    auto asset = std::make_shared<T>();
    asset->path = RealPath(path);
    if (lines.before && !quiet) PrintAssetLine(lines.before, asset->path, lines.folder());
    if (!asset->Reload(flags))
    {
        if (!quiet) PrintAssetLine(lines.failure, asset->path, lines.folder(), lines.failureend);
        asset->path.clear();
        return nullptr;
    }
    if (!cached && !(flags & LOAD_UNMANAGED)) asset->AddToCache();
    return asset;
}

/// Opens the asset's file and lets it read. False when there is none. What the file names starts no download, but for
/// files of its own host.
inline bool ReloadAsset(Asset& asset, int flags)
{
    const std::shared_ptr<Stream> stream = ReadFile(asset.path);
    if (!stream) return false;
    asset.package = stream->GetPackage();
    const DocumentScope document(stream->path);
    return asset.Load(stream, flags);
}

/// A new asset of the kind that has read the same file, from which a reload takes over. Empty when the file is missing
/// or damaged, perhaps only just now: then the reload changes nothing.
template<class T>
std::shared_ptr<T> ReadAgain(T& asset, int flags)
{
    auto fresh = std::make_shared<T>();
    fresh->path = asset.path;
    const bool read = ReloadAsset(*fresh, flags);
    fresh->path.clear(); // nobody hears of its end
    if (!read) return nullptr;
    asset.package = fresh->package;
    return fresh;
}

/// Runs the reading part of a load. Whatever a library or a stream throws becomes an error line: a bad file never ends
/// the program.
template<class F>
bool ReadGuarded(F read)
{
    try
    {
        return read();
    }
    catch (const std::exception& error)
    {
        Print("Error: " + std::string(error.what()));
        return false;
    }
}

/// The same for a reading part that writes into the asset itself.
template<class F>
bool LoadGuarded(Asset& asset, F read)
{
    if (ReadGuarded(read)) return true;
    asset.Clear();
    return false;
}

}
