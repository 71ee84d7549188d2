#pragma once

#include "Core/WString.h"

#include <map>
#include <set>
#include <vector>

namespace Corvane::Platform
{
struct FileInfo;
}

namespace Hub
{

using namespace Corvane;

class InstallRecord;

/// Whose are the files in the install folder? One look at each that clients have put there: it is the build's while it
/// is as they left it. All others, and what differs, are the user's.
///
///     const BuildFiles files(InstallRecord(), "/opt/editor");
///     if (files.present.contains("Scripts/Main.lua")) ... // may be replaced and deleted
///
/// Clients know a file by its marks. "SIZE TIME ./NAME" is quick to compare. "CHECKSUM SIZE ./NAME" tells where times
/// say nothing, as in a folder that was copied. The scripts write both into a list before they put a file in its place,
/// and look once more, by the first mark, before they replace or delete one. A file also carries that one itself, where
/// the disk can keep it: so the script of a client that has no list knows it, too.
struct BuildFiles
{
    using Marks = std::vector<std::string>;

    BuildFiles(const InstallRecord& record, const std::string& folder);

    std::map<std::string, Marks> present; // by names below the folder; "SIZE TIME ./NAME" comes first
    std::map<std::string, Marks> changed; // the user's now. With the old marks, as he may want the build's back
    std::set<std::string> missing;

    static bool IsAnyMissing(const std::string& folder); ///< quick: reads no file
    static WString GetPath();     ///< of the list; each mark ends with a zero
    static WString GetNextPath(); ///< of the one that an install script completes and puts in its place
    static bool SaveNext(std::string marks);
};

/// The first mark of a file, or of a link. Empty for all else.
std::string MarkFile(const Platform::FileInfo& info, const std::string& name);

}
