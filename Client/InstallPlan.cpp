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
constexpr int LongestName = 4096; // of a path on any disk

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
umask 022
RUNNER=$(id -u)
USER_ID=$(stat -L -c %u -- "$0") # who has saved this script and the downloads
GROUP_ID=$(stat -L -c %g -- "$0")

# New files gather here. Until all of them are there, the installed program stays as it is.
NEWPATH="$WORKPATH"/new
mkdir -p "$INSTALLPATH"
lock
trap 'discard_work; exit 1' EXIT
trap 'exit 1' HUP INT TERM
discard_work
mkdir "$WORKPATH" "$NEWPATH"
: >"$WORKPATH/own"
cd "$NEWPATH"

elevated() {
    [ "$RUNNER" -eq 0 ] && [ "$USER_ID" -ne 0 ]
}

# Runs a command in the download folder. The user can change that at any moment, so it gets the user's rights only.
in_downloads() (
    cd "$TEMPPATH" || exit
    if elevated; then set -- setpriv --reuid="$USER_ID" --regid="$GROUP_ID" --clear-groups "$@"; fi
    exec "$@"
)

# No download is a link. Without those that are, the next try fetches what is missing.
check_downloads() {
    found=$(in_downloads find . ! -type d ! -type f -print -delete)
    [ -z "$found" ] || fail "$TEMPPATH held something other than downloads. Please try again."
}

# What comes next could follow a link that leads out, and a closed folder could hide one.
inspect() {
    chmod -R u+rwX "$NEWPATH"
    found=$(find . ! -type d ! -type f \( ! -type l -o -lname '/*' -o -lname '*..*' \) -print -quit)
    [ -z "$found" ] || fail "$1 holds a link that leads out of the program's folder."
}

# With a passphrase of its own it asks nobody for one.
extract() {
    bsdtar --no-same-owner --no-same-permissions --passphrase none "$@"
}

# Unpacks an archive into a folder. A damaged one is deleted, so that it will be downloaded again.
unpack() {
    archive="$TEMPPATH/$2"
    if elevated; then
        archive="$WORKPATH/archive"
        in_downloads cat "./$2" >"$archive"
    fi
    if ! extract "$1" "$archive" -C "./$3"; then
        extract -xOf "$archive" >/dev/null 2>&1 || in_downloads rm -f "./$2"
        exit 1
    fi
    inspect "$2"
}

# Names those of the files that are in a folder, each ended by a zero. An earlier run has moved the others.
present() {
    folder=$1
    shift
    for name do
        if [ -f "$folder/$name" ]; then printf './%s\0' "$name"; fi
    done
}

# Adds downloaded files: as hard links, which take neither time nor space, or as copies when they lie on another disk
# or must not stay the user's.
move() {
    for name do
        [ -f "$TEMPPATH/$name" ] || [ -f "$INSTALLPATH/$name" ] || fail "$TEMPPATH/$name is missing."
    done
    present "$TEMPPATH" "$@" >"$WORKPATH/names"
    if elevated; then
        { in_downloads bsdtar -cnf - --format gnutar --null -T - <"$WORKPATH/names" || kill $$; } |
            extract -xf - --ignore-zeros
    elif ! in_downloads xargs -0 -r cp -Plf --parents -t "$NEWPATH" <"$WORKPATH/names" 2>/dev/null; then
        in_downloads xargs -0 cp -P --remove-destination --preserve=timestamps --parents -t "$NEWPATH" <"$WORKPATH/names"
    fi
}

runnable() {
    present . "$@" | xargs -0 -r chmod 755
}

# Notes files of the old build that may give way.
replaceable() {
    printf './%s\n' "$@" >>"$WORKPATH/own"
}

# A file replaces a folder, or the other way round, only where nothing but the old build is lost. What lies behind a
# link is not the program's own.
make_room() {
    find . -mindepth 1 -exec sh -c '
        for name do
            old="$0/${name#./}"
            if [ -d "$name" ] && [ ! -L "$name" ]; then
                [ ! -L "$old" ] && { [ ! -e "$old" ] || { [ -d "$old" ] && [ -x "$old" ]; }; }
            else
                [ ! -d "$old" ]
            fi || printf "%s\0" "$name" || exit
        done' "$INSTALLPATH" {} + >"$WORKPATH/clashes"
    [ -s "$WORKPATH/clashes" ] || return 0
    cd "$INSTALLPATH"
    xargs -0 sh -c 'find "$@" ! -type d -print0' sh <"$WORKPATH/clashes" >"$WORKPATH/lost"
    LC_ALL=C grep -zvxF -m 1 -f "$WORKPATH/own" "$WORKPATH/lost" >"$WORKPATH/foreign" || [ $? -eq 1 ]
    [ ! -s "$WORKPATH/foreign" ] || fail "$INSTALLPATH$(tr -d '\0' <"$WORKPATH/foreign" | cut -c 2-) is in the way."
    xargs -0 rm -rf <"$WORKPATH/clashes"
    cd "$NEWPATH"
}

# Puts everything in its place, each file in one step.
finish() {
    if [ "$RUNNER" -eq 0 ]; then # everybody may use what the administrator installs, and nobody else may change it
        chown -hR 0:0 .
        chmod -R u=rwX,go=rX .
    fi
    make_room
    find . -type d -exec sh -c 'cd "$0" && mkdir -p "$@"' "$INSTALLPATH" {} +
    find . ! -type d -exec perl -e 'rename $_, "$ENV{INSTALLPATH}/$_" or die "$_: $!\n" for @ARGV' {} +
}

leave() {
    cd /
    discard_work
    trap - EXIT
    unlock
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
    if (name.GetSize() > LongestName || std::any_of(name.begin(), name.end(), isunsafe)) return false;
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
    String script = "#!/bin/sh\n# Directory where temporary files are stored\n";
    script += "TEMPPATH=" + QuoteForShell(downloadpath) + "\n\n# Directory where program will be installed\n";
    script += WriteCommonTools(installpath) + Tools + "\n# Create directory structure\n";
    script += WriteCalls("mkdir -p --", { folders.begin(), folders.end() });
    script += "\n# Move and extract files\ncheck_downloads\n" + archives + WriteCalls("move", moved);
    script += "inspect \"$TEMPPATH\"\n" + WriteCalls("runnable", programs) + WriteCalls("replaceable", replaceable);
    return script + "finish\n" + WriteCalls("in_downloads rm -f --", moved) + "leave\n";
}

}
