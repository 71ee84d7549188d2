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

constexpr uint64_t LastTime = 9'000'000'000; // that a file can have: the year 2255
constexpr double LargestSize = 1e15;

bool IsForThisMachine(const String& name)
{
    return name.StartsWith("common/") || name.StartsWith("win32/");
}

/// For a message: short, and on one line.
WString Describe(const WString& name)
{
    WString text = name.Left(200);
    for (char16_t& unit : text)
        if (unit < u' ') unit = u'?';
    return u"\"" + text + u"\"";
}

// What every install script does. Names reach these functions as arguments, never as text of the script nor from a file
// that an archive could replace. Few processes serve many files.
constexpr char Tools[] = R"sh(
set -e
umask 022
export INSTALLPATH LC_ALL=C.UTF-8

# New files gather here. Until all of them are there, the installed program stays as it is.
NEWPATH="$INSTALLPATH"/.update~
mkdir -p "$INSTALLPATH"
exec 9<"$INSTALLPATH"
flock 9 || : # the script of a client that was killed may still run
trap 'code=$?; rm -rf "$NEWPATH"; [ $code -eq 0 ] || exit 1' EXIT
trap 'exit 1' HUP INT TERM
rm -rf "$NEWPATH"
mkdir "$NEWPATH"
cd "$NEWPATH"

fail() {
    echo "$1" >&2
    exit 1
}

# Unpacks an archive into a folder. A damaged one is deleted, so that it will be downloaded again.
unpack() {
    if ! bsdtar "$1" "$TEMPPATH/$2" --no-same-owner --no-same-permissions -C "./$3"; then
        bsdtar -xOf "$TEMPPATH/$2" >/dev/null 2>&1 || rm -f "$TEMPPATH/$2"
        exit 1
    fi
    # The next archive could follow such a link.
    if find . ! -type d ! -type f \( ! -type l -o -lname '/*' -o -lname '*..*' \) | grep -q .; then
        fail "$2 holds a link that leads out of the program's folder."
    fi
}

# Names, for xargs, those of the files that an earlier run has not moved yet.
waiting() {
    for name do
        if [ -f "$TEMPPATH/$name" ]; then printf '%s\0' "$name"; fi
    done
}

# Adds downloaded files: as links, which take neither time nor space, or as copies from another disk.
move() {
    for name do
        [ -f "$TEMPPATH/$name" ] || [ -f "$INSTALLPATH/$name" ] || fail "$TEMPPATH/$name is missing."
    done
    cd "$TEMPPATH"
    waiting "$@" | xargs -0 -r cp -lf --parents -t "$NEWPATH" -- 2>/dev/null ||
        waiting "$@" | xargs -0 cp --remove-destination --preserve=timestamps --parents -t "$NEWPATH" --
    cd "$NEWPATH"
}

runnable() {
    chmod 755 -- "$@" 2>/dev/null || : # those that an earlier run has moved are missing
}

# A file cannot replace a folder, nor the other way round. What lies behind a link is not the program's own.
check() {
    find . -exec sh -c '
        for name do
            old="$0/${name#./}"
            if [ -d "$name" ] && [ ! -L "$name" ]; then
                [ ! -L "$old" ] && { [ -d "$old" ] || [ ! -e "$old" ]; }
            else
                [ ! -d "$old" ]
            fi || { echo "$old is in the way." >&2; exit 1; }
        done' "$INSTALLPATH" {} +
}

# Puts everything in its place, each file in one step.
finish() {
    check
    if [ "$(id -u)" -eq 0 ]; then # everybody may use what the administrator installs, and nobody else may change it
        chown -hR 0:0 .
        chmod -R u=rwX,go=rX .
    fi
    find . -type d -print0 | (cd "$INSTALLPATH" && xargs -0 mkdir -p)
    find . ! -type d -print0 | perl -0lne 'rename $_, "$ENV{INSTALLPATH}/$_" or die "$_: $!\n"'
    cd "$TEMPPATH"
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
        const double bytes = size->get<double>();
        if (!IsSafeName(name) || bytes < 0 || bytes > LargestSize)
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
    std::vector<String> moved;
    String archives;
    for (const File& file : files)
    {
        const String folder = ExtractDir(file.name);
        if (!folder.empty()) folders.insert(folder);
        if (file.action == MOVE)
            moved.push_back(file.name);
        else
            archives += String("unpack ") + (file.action == UNPACK ? "-xmf" : "-xf") + " " + QuoteForShell(file.name) +
                        " " + QuoteForShell(folder) + "\n";
    }
    String script = "#!/bin/sh\n# Directory where program will be installed\n";
    script += "INSTALLPATH=" + QuoteForShell(installpath) + "\n\n# Directory where temporary files are stored\n";
    script += "TEMPPATH=" + QuoteForShell(downloadpath) + "\n" + Tools + "\n# Create directory structure\n";
    script += WriteCalls("mkdir -p --", { folders.begin(), folders.end() }) + "\n# Move and extract files\n" + archives;
    script += WriteCalls("move", moved) + WriteCalls("runnable", programs) + "finish\n";
    return script + WriteCalls("rm -f --", moved) + "exec 9<&-\n";
}

}
