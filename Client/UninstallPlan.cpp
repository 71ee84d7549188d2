#include "Client/UninstallPlan.h"

#include "Client/ShellScript.h"
#include "Files/Path.h"

#include <nlohmann/json.hpp>

#include <filesystem>
#include <map>
#include <set>

namespace Hub
{

namespace
{

constexpr char16_t ALLOWED_CHARACTERS[] = u"abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ0123456789./_-+#()$ ";

/// The message for a name that no script may hold; empty for all others.
WString FindProblem(const WString& name)
{
    const size_t place = name.find_first_not_of(ALLOWED_CHARACTERS);
    if (place == WString::npos) return {};
    const bool ispair = (name[place] & 0xFC00) == 0xD800; // two units that make one character
    return u"Illegal character \"" + name.substr(place, ispair ? 2 : 1) + u"\" detected in uninstall file(" + name +
           u")";
}

/// Calls a command with the names of each folder, from inside of it.
String WriteCallsInside(const String& command, const std::vector<String>& names)
{
    std::map<String, std::vector<String>> folders;
    for (const String& name : names) folders[ExtractDir(name)].push_back(StripDir(name));
    String calls;
    for (const auto& [folder, inside] : folders)
        calls += WriteCalls("inside " + QuoteForShell(folder) + " " + command, inside);
    return calls;
}

constexpr char TOOLS[] = R"sh(
trap '[ $? -eq 0 ] || exit 1' EXIT
lock
cd -P "$INSTALLPATH"
INSTALLPATH=${PWD%/}
discard_work # of an install that was broken off

# Runs a command in a folder of the program, unless that is gone. What lies behind a link is not the program's own and
# stays.
inside() {
    folder="$INSTALLPATH${1:+/$1}"
    shift
    if cd -P "$folder/" 2>/dev/null; then
        if [ "${PWD%/}" = "$folder" ]; then "$@"; fi
        return
    fi
    while [ ! -e "$folder/" ]; do folder=${folder%/*}; done
    [ -x "$folder/" ] || [ -L "$folder" ] || fail "$folder cannot be entered."
}

remove() {
    perl -e "$EXCHANGE" remove "$INSTALLPATH" "" "$@"
}

prune() {
    rmdir -- "$@" 2>/dev/null || : # somebody else's files are in there
}
)sh";

}

String SimplifyName(const String& name)
{
    String simple;
    for (const String& part : name.Split("/"))
        if (!part.empty() && part != ".") simple += (simple.empty() ? "" : "/") + part;
    return simple;
}

void UninstallPlan::Add(const nlohmann::json& names, const std::function<Kind(const String& name)>& look)
{
    for (const auto& element : names)
    {
        const String text = element.is_string() ? String(element) : String();
        if (text.find("..") != String::npos) continue;
        const WString problem = FindProblem(text);
        if (!problem.empty()) problems.push_back(problem);
        const String name = SimplifyName(text);
        if (name.empty() || !problem.empty()) continue;
        const Kind kind = look(name);
        if (kind == FILE && own.contains(name)) files.push_back(name);
        if (kind == FOLDER) folders.push_back(name);
        if (kind == MISSING) gone.push_back(name);
    }
}

String UninstallPlan::WriteScript() const
{
    std::set<String, std::greater<>> parents(folders.begin(), folders.end()); // inner folders come first
    for (const auto* names : { &files, &folders, &gone })
        for (const String& name : *names)
            for (String folder = ExtractDir(name); !folder.empty(); folder = ExtractDir(folder)) parents.insert(folder);

    std::vector<String> marks;
    for (const String& name : files) marks.push_back(own.at(name).front());
    String script = "#!/bin/sh\n# Directory where program is installed\n";
    script += WriteCommonTools(installpath) + TOOLS;
    if (!record.empty()) script += WriteCalls("check_record", { record, recordhash });
    script += "\n# Delete shortcuts\n" + WriteCalls("rm -f --", shortcuts);
    script += "\n# Delete installed files\n" + WriteCalls("remove", marks);
    script += "\n# Remove the folders that are empty now\n";
    for (const String& folder : parents) script += WriteCallsInside("prune", { folder });
    if (!record.empty()) script += WriteCalls("as_user rm -f --", { record, list });
    return script + "unlock\n";
}

UninstallPlan::Kind LookBelow(const String& folder, const String& name)
{
    namespace fs = std::filesystem;
    std::error_code error;
    fs::path path = folder.c_str();
    fs::file_type type = fs::file_type::directory;
    for (const String& part : name.Split("/"))
    {
        if (type != fs::file_type::directory) return UninstallPlan::MISSING;
        path /= part.c_str();
        type = fs::symlink_status(path, error).type();
    }
    if (type == fs::file_type::not_found || type == fs::file_type::none) return UninstallPlan::MISSING;
    return type == fs::file_type::directory ? UninstallPlan::FOLDER : UninstallPlan::FILE;
}

}
