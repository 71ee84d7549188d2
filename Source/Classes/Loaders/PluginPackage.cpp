/*
 * Serves the files of an archive by passing questions on to the plug-in that opened it. `Reload`
 * finds that plug-in and records the names, lookups go through `Find` to get the spelling the
 * plug-in knows, and `Close` gives the handle back. Plug-in, handle, names and spellings belong
 * together and change under one mutex. It is recursive because locked methods call each other, as
 * `AddFile` does with `CountFiles`.
 */
#include "Loaders/PluginPackage.h"

#include "Core/GameEngine.h"
#include "Core/Holdings.h"
#include "Files/Lookup.h"
#include "Files/Path.h"
#include "Loaders/Plugin.h"

namespace Corvane::Core
{

PluginPackage::~PluginPackage()
{
    if (plugin) plugin->FreePackage(handle);
}

void PluginPackage::ListHoldings(Holdings& holdings) const
{
    Package::ListHoldings(holdings);
    const std::lock_guard guard(mutex);
    holdings.Add(plugin);
}

bool PluginPackage::Close(bool (*)(float, std::shared_ptr<Object>))
{
    const std::lock_guard guard(mutex);
    if (!plugin) return false;
    // The member is emptied first, so neither a second call nor the destructor frees the handle
    // again, while the temporary keeps the plug-in alive during the call.
    std::exchange(plugin, nullptr)->FreePackage(handle);
    files.clear();
    spellings.clear();
    return true;
}

bool PluginPackage::Reload(int)
{
    const std::lock_guard guard(mutex);
    const auto plugins = GameEngine::Get()->GetPlugins(); // before Close, which may drop the last owner of its own
    if (IsUrl(path) || Corvane::FileType(path, 0) != 1) return false;
    for (const std::shared_ptr<Plugin>& candidate : plugins)
    {
        const uint64_t opened = candidate->LoadPackage(GetDiskPath(path));
        if (!opened) continue;
        // The old archive is closed only once the new one is open, so a failed reload leaves it
        // usable. It also clears the names before they are filled in again.
        Close();
        handle = opened;
        plugin = candidate;
        filetime = Corvane::FileTime(path, 0);
        info = Platform::GetFileInfo(GetDiskPath(path));
        for (const WString& name : plugin->ListFiles(handle)) AddName(name);
        return true;
    }
    return false;
}

bool PluginPackage::HasChanged()
{
    const std::lock_guard guard(mutex);
    return !plugin || Platform::GetFileInfo(GetDiskPath(path)).HasChangedSince(info);
}

/// As a path below the archive's root, so that no file can be unpacked outside of its folder.
void PluginPackage::AddName(const WString& name)
{
    files.push_back(RealPath(u"/" + name).substr(1));
    // Enters the file and then the folders above it: "a/b/c.txt", "a/b", "a". A known name ends
    // the loop, since its parents were entered along with it, and the first spelling stays.
    for (WString part = files.back(); !part.empty(); part = ExtractDir(part))
        if (!spellings.emplace(FoldName(part.ToUtf8()), part).second) break;
}

PluginPackage::Match PluginPackage::Find(const WString& file)
{
    // The callers hold the mutex.
    if (!plugin) return {};
    for (const std::string& name : GetInnerNames(file, path))
    {
        // An empty inner name is the archive's root, which counts as a folder.
        if (name.empty()) return { 2, {} };
        // The exact name goes first, so that files whose names differ only in case stay apart.
        if (const int type = plugin->FileType(handle, name)) return { type, name };
        if (const auto spelling = spellings.find(FoldName(name)); spelling != spellings.end())
            if (const int type = plugin->FileType(handle, spelling->second)) return { type, spelling->second };
    }
    return {};
}

int PluginPackage::CountFiles()
{
    const std::lock_guard guard(mutex);
    return static_cast<int>(files.size());
}

WString PluginPackage::GetFileName(int index)
{
    const std::lock_guard guard(mutex);
    return index >= 0 && index < std::ssize(files) ? files[index] : WString();
}

int PluginPackage::FileType(const WString& file)
{
    const std::lock_guard guard(mutex);
    return Find(file).type;
}

WString PluginPackage::GetCasedName(const WString& file)
{
    const std::lock_guard guard(mutex);
    return Find(file).name;
}

uint64_t PluginPackage::GetFileTime(const WString& file)
{
    const std::lock_guard guard(mutex);
    return Find(file).type == 1 ? filetime : 0;
}

int64_t PluginPackage::FileSize(const WString& file)
{
    const std::lock_guard guard(mutex);
    const Match match = Find(file);
    return match.type == 1 ? plugin->FileSize(handle, match.name) : -1;
}

void PluginPackage::LoadDir(std::vector<WString>& names, const WString& folder)
{
    const std::lock_guard guard(mutex);
    if (const Match match = Find(folder); match.type == 2)
        for (const WString& name : plugin->LoadDir(handle, match.name)) names.push_back(StripDir(name));
}

std::shared_ptr<Stream> PluginPackage::ReadFile(const WString& file)
{
    const std::lock_guard guard(mutex);
    const Match match = Find(file);
    return match.type == 1 ? OpenEntry(plugin->ReadStream(handle, match.name), file) : nullptr;
}

int PluginPackage::AddFile(const WString& file, const std::shared_ptr<Buffer>& data, int)
{
    const std::lock_guard guard(mutex);
    const std::vector<std::string> names = GetInnerNames(file, path);
    if (!plugin || !data || names.empty() || Find(names[0]).type != 0) return -1;
    if (!plugin->WriteStream(handle, names[0], *data)) return -1;
    AddName(names[0]);
    // `AddName` appends, so the new file has the last index: with three files before, 3.
    return CountFiles() - 1;
}

}
