#pragma once

#include "Files/Package.h"
#include "Platform/FileSystem.h"

#include <mutex>
#include <unordered_map>

namespace Corvane::Core
{

class Plugin;

/// An archive in a format that a plug-in reads; `LoadPackage` makes one for a file that is no ZIP archive.
///
/// It keeps its plug-in alive. It has no password and no comments, and deletes nothing.
class PluginPackage : public Package
{
public:
    ~PluginPackage() override;

    void ListHoldings(Holdings& holdings) const override;

    void SetPassword(const WString&) override {}
    bool Close(bool (*progress)(float done, std::shared_ptr<Object> package) = nullptr) override;
    int CountFiles() override;
    WString GetFileName(int index) override;
    int FileType(const WString& path) override;
    int64_t FileSize(const WString& path) override;
    void LoadDir(std::vector<WString>& names, const WString& path) override;
    std::shared_ptr<Stream> ReadFile(const WString& path) override;
    int AddFile(const WString& path, const std::shared_ptr<Buffer>& data, int level = -1) override;
    bool Reload(int flags = LOAD_DEFAULT) override; ///< with the first plug-in that knows the format
    bool HasChanged() override;
    WString GetCasedName(const WString& path) override;
    uint64_t GetFileTime(const WString& path) override; ///< that of the archive

private:
    struct Match
    {
        int type = 0; // as FileType
        WString name; // as spelt inside
    };

    Match Find(const WString& path);
    void AddName(const WString& name);

    mutable std::recursive_mutex mutex;
    std::shared_ptr<Plugin> plugin; // empty while it is closed
    uint64_t handle = 0;
    Platform::FileInfo info; // of the archive when it was opened
    std::vector<WString> files;
    std::unordered_map<std::string, WString> spellings; // of files and folders, by their folded names
};

}
