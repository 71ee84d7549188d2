/*
 * Shares loaded assets by path through one process-wide table of weak pointers, guarded by a
 * mutex. An asset remembers the key it was stored under, and that key, not its current path, is
 * used to remove it. An empty key means that it is not cached.
 */
#include "Core/Asset.h"

#include "Files/Path.h"
#include "Files/System.h"

#include <mutex>
#include <unordered_map>
#include <utility>

namespace Corvane
{

namespace
{

/// The lock is never held while an asset is destroyed.
struct AssetCache
{
    std::mutex mutex;
    std::unordered_map<WString, std::weak_ptr<Asset>> assets; // expired entries stay until the next load
};

AssetCache& GetCache()
{
    static auto cache = new AssetCache; // worker threads use it until the process is gone
    return *cache;
}

// Erases the entry only if it belongs to this asset. Comparing owners works on expired entries too
// and takes no strong reference, whose release under the lock could destroy an asset.
void RemoveFromCache(const Asset& asset, const WString& key)
{
    AssetCache& cache = GetCache();
    const std::weak_ptr<const Object> self = asset.weak_from_this();
    std::lock_guard guard(cache.mutex);
    const auto entry = cache.assets.find(key);
    const bool own =
        entry != cache.assets.end() && !entry->second.owner_before(self) && !self.owner_before(entry->second);
    if (own) cache.assets.erase(entry); // else a later load has taken the place
}

}

std::shared_ptr<Asset> FindCachedAsset(const WString& path)
{
    const WString key = AssetKey(path);
    AssetCache& cache = GetCache();
    std::lock_guard guard(cache.mutex);
    const auto entry = cache.assets.find(key);
    // An expired entry gives null, just like a missing one.
    return entry == cache.assets.end() ? nullptr : entry->second.lock();
}

void Asset::AddToCache()
{
    cachekey = AssetKey(path);
    // Declared before the guard, so it is released after the lock.
    const auto self = std::static_pointer_cast<Asset>(Self());
    AssetCache& cache = GetCache();
    std::lock_guard guard(cache.mutex);
    cache.assets[cachekey] = self;
}

void Asset::Unload()
{
    if (!cachekey.empty()) RemoveFromCache(*this, cachekey);
    path.clear();
    cachekey.clear();
    Clear();
}

// An asset outside the cache stays outside. If the new path has the same key, the entry stays;
// otherwise it moves, or is just removed when the path is empty.
void Asset::SetPath(const WString& path, const WString& secondpath)
{
    this->path = path;
    this->secondpath = secondpath;
    if (cachekey.empty() || cachekey == AssetKey(path)) return;
    RemoveFromCache(*this, std::exchange(cachekey, WString()));
    if (!path.empty()) AddToCache();
}

bool Asset::Save(const WString&, int)
{
    return false;
}

void PrintAssetLine(const char* action, const WString& path, const WString& folder, const char* end)
{
    Print(action + WString(u" ") + QuotePath(path).Replace(folder + u"/", u"") + end);
}

}
