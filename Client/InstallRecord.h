#pragma once

#include "Core/WString.h"

#include <nlohmann/json_fwd.hpp>

#include <set>

namespace Hub
{

using namespace Corvane;

/// "uninstall.json": which files of the install folder are the program's own. While it exists, a build is installed.
///
///     InstallRecord record;
///     if (!record.Add(files, installpath)) return false; // before any of them is put in place
///     if (!Install()) record.TakeBack();
class InstallRecord
{
public:
    static WString GetPath();

    InstallRecord(); ///< as it is on disk

    nlohmann::json GetFiles() const;   ///< the list of names; null when there is none
    std::set<String> GetNames() const; ///< those of them that lie below the install folder, in their simplest form
    bool Add(const std::set<String>& files, const WString& installpath);

    /// After a failure: keeps only those of the added files that have arrived. False when there are none; then the
    /// record on disk is what it was before.
    bool TakeBack();

private:
    bool Save(const std::set<String>& added);

    const String text; // before anything was added
    String installpath;
    std::set<String> missing; // added names at which no file stood
};

// What the settings tell of the installed build.

WString GetInstalledChannel();
uint64_t GetInstalledTime(); ///< of the build; 0 when it has to be installed anew
void SaveInstalledTime(uint64_t time);
WString GetInstallFolder(const WString& otherwise); ///< the other one when there is none

}
