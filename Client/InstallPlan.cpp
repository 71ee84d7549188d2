#include "Client/InstallPlan.h"

#include "Client/JsonMember.h"
#include "Client/ShellScript.h"
#include "Files/Path.h"

#include <nlohmann/json.hpp>

#include <algorithm>
#include <map>
#include <set>

namespace Hub
{

using nlohmann::json;

namespace
{

constexpr uint64_t LastTime = 9'000'000'000; // files cannot be much younger: the year 2255

bool IsForThisMachine(const String& name)
{
    return name.StartsWith("common/") || name.StartsWith("win32/");
}

/// For a message: short, and on one line.
WString Describe(const WString& name)
{
    WString text = name.Left(200);
    std::replace_if(text.begin(), text.end(), [](char16_t unit) { return unit < u' '; }, u'?');
    return u"\"" + text + u"\"";
}

// What every install script does. Names reach these functions as arguments, never as text of the script.
constexpr char Tools[] = R"sh(
set -e
umask 022
export LC_ALL=C.UTF-8

# New files gather here. Until all of them are there, the installed program stays as it is.
NEWPATH="$INSTALLPATH"/.update~
trap 'code=$?; rm -rf "$NEWPATH"; [ $code -eq 0 ] || exit 1' EXIT
trap 'exit 1' HUP INT TERM
rm -rf "$NEWPATH"
mkdir -p "$NEWPATH"/files
: >"$NEWPATH"/moved
cd "$NEWPATH"/files

fail() {
    echo "$1" >&2
    exit 1
}

# Links files, which takes neither time nor space, or copies them to another disk.
place() {
    cp -lf "$@" 2>/dev/null || cp -f --preserve=timestamps "$@"
}

# Adds downloaded files. Those that an earlier run has moved are in their place already.
move() {
    for name do
        shift
        if [ -f "$TEMPPATH/$name" ]; then
            set -- "$@" "$name"
        elif [ ! -f "$INSTALLPATH/$name" ]; then
            fail "$TEMPPATH/$name is missing."
        fi
    done
    if [ $# -gt 0 ]; then
        (cd "$TEMPPATH" && place --parents -- "$@" "$NEWPATH"/files)
        printf '%s\0' "$@" >>"$NEWPATH"/moved
    fi
}

# Unpacks an archive into a folder. A damaged one is deleted, so that it will be downloaded again.
unpack() {
    if ! bsdtar "$1" "$TEMPPATH/$2" -C "./$3"; then
        bsdtar -xOf "$TEMPPATH/$2" >/dev/null 2>&1 || rm -f "$TEMPPATH/$2"
        exit 1
    fi
    if find . -type l \( -lname '/*' -o -lname '*..*' \) | grep -q .; then
        fail "$2 holds a link that leads out of the program's folder."
    fi
}

# Marks programs. An earlier run may have moved some.
runnable() {
    chmod 755 -- "$@" 2>/dev/null || :
}

# What has changed its kind, or leads elsewhere by now, cannot be replaced.
check() {
    find . ! -name . -type d | while IFS= read -r name; do
        old="$INSTALLPATH/$name"
        if [ -L "$old" ] || { [ -e "$old" ] && [ ! -d "$old" ]; }; then fail "$old is in the way of a folder."; fi
    done
    find . ! -type d | while IFS= read -r name; do
        if [ -d "$INSTALLPATH/$name" ]; then fail "$INSTALLPATH/$name is in the way of a file."; fi
    done
}

# Puts everything in its place, each file in one step.
finish() {
    chmod -R u=rwX,go=rX .
    if [ "$(id -u)" -eq 0 ]; then chown -hR 0:0 .; fi
    check
    place -RPT . "$INSTALLPATH"
    cd "$TEMPPATH"
    xargs -0 -r rm -f -- <"$NEWPATH"/moved
}
)sh";

}

bool ListedFile::IsArchive() const
{
    return ExtractExt(localname) == "zip";
}

bool IsSafeName(const String& name)
{
    const auto isunsafe = [](unsigned char character)
    { return character < ' ' || character == 0x7F || character == '\\'; };
    if (std::any_of(name.begin(), name.end(), isunsafe)) return false;
    const std::vector<String> parts = name.Split("/");
    return std::none_of(parts.begin(), parts.end(),
                        [](const String& part) { return part.empty() || part == "." || part == ".."; });
}

bool ReadFileList(const json& list, std::vector<ListedFile>& files, WString& message)
{
    std::map<String, size_t> places; // two platforms may have a file of the same name: the later one counts
    for (const json& entry : list)
    {
        const json *type = FindMember(entry, "type"), *size = FindMember(entry, "size");
        const String name = ReadText(entry, "name").value_or("");
        if (!type || *type != 1 || !size || !size->is_number() || !IsForThisMachine(name)) continue;
        if (!IsSafeName(name) || size->get<double>() < 0)
        {
            message = u"The file list has an entry that cannot be installed: " + Describe(name);
            return false;
        }
        ListedFile file{ name, name.substr(name.find('/') + 1) };
        file.time = std::min(ReadUnsigned(entry, "time").value_or(0), LastTime);
        file.size = *ReadUnsigned(entry, "size");
        const auto [place, isnew] = places.emplace(file.localname, files.size());
        if (isnew)
            files.push_back(file);
        else
            files[place->second] = file;
    }
    return true;
}

String InstallPlan::WriteScript() const
{
    std::set<String> folders;
    String steps;
    std::vector<String> moved; // since the last archive
    const auto writemoves = [&] { steps += WriteCalls("move", std::exchange(moved, {})); };
    for (const File& file : files)
    {
        const String folder = ExtractDir(file.name);
        if (!folder.empty()) folders.insert(folder);
        if (file.action == MOVE)
        {
            moved.push_back(file.name);
            continue;
        }
        writemoves();
        const String flags = file.action == UNPACK ? "-xmf" : "-xf";
        steps += "unpack " + flags + " " + QuoteForShell(file.name) + " " + QuoteForShell(folder) + "\n";
    }
    writemoves();

    String script = "#!/bin/sh\n# Directory where program will be installed\n";
    script += "INSTALLPATH=" + QuoteForShell(installpath) + "\n\n# Directory where temporary files are stored\n";
    script += "TEMPPATH=" + QuoteForShell(downloadpath) + "\n" + Tools + "\n# Create directory structure\n";
    script += WriteCalls("mkdir -p --", { folders.begin(), folders.end() }) + "\n# Move and extract files\n" + steps;
    script += WriteCalls("runnable", programs) + "finish\n";
    return script;
}

}
