#pragma once

#include "Client/BuildFiles.h"

#include <nlohmann/json_fwd.hpp>

#include <functional>
#include <vector>

namespace Hub
{

using namespace Corvane;

/// Removes what the installed-file record lists, and nothing else.
///
///     UninstallPlan plan{ "/opt/editor", BuildFiles(record, "/opt/editor").present };
///     plan.Add(record["files"], [&](const String& name) { return LookBelow(plan.installpath, name); });
///     for (const auto& problem : plan.problems) Notify(problem, u"Error", true);
///     script->WriteString(plan.WriteScript(), false);
struct UninstallPlan
{
    enum Kind
    {
        MISSING,
        FILE, // or a link
        FOLDER,
    };

    /// Adds the names of a record. Those that leave the install folder, or name the folder itself, are passed over.
    void Add(const nlohmann::json& names, const std::function<Kind(const String& name)>& look);

    String WriteScript() const;

    String installpath;
    std::map<std::string, BuildFiles::Marks> own = {}; // the build's files: all others stay
    std::vector<String> shortcuts;                     // full paths
    std::vector<String> files;
    std::vector<String> folders;   // in the places of files: an empty one goes too
    std::vector<String> gone;      // their folders may still be there
    String record, recordhash;     // of what is installed; a script that finds another one changes nothing
    String list;                   // of marks; goes with the record
    std::vector<WString> problems; // one for each name with a character that is not allowed
};

/// Without doubled slashes and "." parts; empty when nothing else is there.
String SimplifyName(const String& name);

/// What stands at a name below a folder. Whatever lies behind a link counts as missing.
UninstallPlan::Kind LookBelow(const String& folder, const String& name);

}
