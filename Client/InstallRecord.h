#pragma once

#include "Core/WString.h"

#include <nlohmann/json_fwd.hpp>

#include <map>
#include <optional>
#include <set>

namespace Hub
{

using namespace Corvane;

/// "uninstall.json": which build is installed, where, and which files there are the program's own. Without it nothing
/// is installed. The scripts change it when their work is done, so that it is true even after a client was killed.
///
///     const InstallRecord record;
///     if (!record.SaveNext(files, folder, channel)) return false; // for the script of an install
class InstallRecord
{
public:
    static WString GetPath();
    static WString GetNextPath();

    /// As it is on disk. That of an earlier client names no folder: it counts for the one in the settings.
    explicit InstallRecord(const WString& formerfolder = {});

    static String Hash(const String& text);
    String GetHash() const;            ///< tells a script whether it is still the one on disk
    WString GetFolder() const;         ///< empty when nothing is installed, or the folder is gone
    nlohmann::json GetFiles() const;   ///< the list of names; null when there is none
    std::set<String> GetNames() const; ///< the safe ones of them, in their simplest form

    /// Of the build, in seconds since 1970 UTC. The first clients' records have none, and name no archive.
    std::optional<uint64_t> GetTime() const { return time; }

    /// The time of an archive whose files are in place, as the service has listed it. Nothing for one that is new.
    std::optional<uint64_t> FindArchive(const String& name) const;

    /// Writes the record that an install script puts in this one's place.
    bool SaveNext(const std::set<std::string>& files, const std::map<std::string, uint64_t>& archives,
                  const WString& folder, const WString& channel, uint64_t time) const;

private:
    const WString formerfolder;
    const String text;
    const std::optional<uint64_t> time;
};

// The installed build, for the main thread.

WString GetInstallFolder(); ///< as the record says
WString GetInstalledChannel();
uint64_t GetInstalledTime(); ///< of the build; 0 when it has to be installed anew
void SaveInstalledTime(uint64_t time);

}
