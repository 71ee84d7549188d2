/*
 * Writes the shell scripts that work on an install folder, runs them, and turns the way they end
 * into a ScriptResult. A script starts with the text of WriteCommonTools: assignments first, then
 * shell functions, which pass the Perl program in EXCHANGE to perl. RunningScript starts a saved
 * script, through pkexec where the user cannot write to the folder. Its owner asks HasEnded until
 * the script is over and then calls GetResult. Errors travel as text: what a script writes to its
 * error output is printed, and the first line of it becomes the message of the result.
 */
#include "Client/ShellScript.h"

#include "Client/JsonMember.h"
#include "Files/Buffer.h"
#include "Files/Lookup.h"
#include "Files/Path.h"
#include "Files/System.h"
#include "Platform/FileSystem.h"

#include <filesystem>

namespace Hub
{

// In seconds, as flock takes it. The value is written into a script as PATIENCE, so a change
// reaches only scripts that are written afterwards.
int LockPatience = 60;

// Perl, for whatever touches the files in the install folder. "place" puts the new ones of an install in their places:
// all of them, or none. Each step can be taken back: "steps" lists them, and "old" keeps what makes place. "restore"
// does so, also after a run that was killed. "remove" deletes the files of some marks.
constexpr char EXCHANGE[] = R"perl(
use strict;
use Digest::MD5 ();
use File::Compare ();
use IO::Handle;
use POSIX ();
use Time::HiRes ();
my ($task, $install, $work, @marks) = @ARGV;
my ($new, $old) = ("$work/new", "$work/old");
my %own; # sizes and times of the build's files, by their names
my $attribute = "user.corvane.build"; # with the same, of the file itself: another user's client has a list of its own
require "sys/syscall.ph";
$SIG{PIPE} = "IGNORE"; # the client may be gone

sub kind { !lstat $_[0] ? "" : -d _ ? "folder" : "file" } # a link is a file

sub parts { # of a file, where each ends with a zero
    open my $file, "<", $_[0] or return;
    local $/ = "\0";
    chomp(my @parts = <$file>);
    return @parts;
}

# Of a name, for the attribute: a renamed file keeps that, but is the user's. Whole names would need a disk block each.
sub digest { substr Digest::MD5::md5_hex($_[0]), 0, 8 }

sub carried {
    my ($path, $name, $mark) = (@_, " " x 64);
    syscall(&SYS_lgetxattr, $path, $attribute, $mark, length $mark) > 0 or return;
    my @parts = split " ", $mark;
    return $parts[2] eq digest($name) ? \@parts : ();
}

# Whether a file is as a client has left it, or last seen it. All others are the user's. Earlier clients made no marks.
sub isbuilds {
    my ($path, $name) = @_;
    my ($size, $time) = (Time::HiRes::lstat $path)[7, 9] or return 0;
    return !%own || grep { $$_[0] == $size && abs($$_[1] - $time) < 1e-6 } @{ $own{$name} || [] }, carried(@_);
}

sub isalike {
    my ($one, $other) = @_;
    return -l $other && readlink $one eq readlink $other if -l $one;
    return !-l $other && -f $one && -f $other && !File::Compare::compare($one, $other);
}

# A name and all below it, the inner ones first. Those of folders end with a slash.
sub list {
    my ($top, $name) = @_;
    return $name if kind("$top/$name") ne "folder";
    opendir my $folder, "$top/$name" or die "$top/$name cannot be read.\n";
    return ((map { list($top, "$name/$_") } grep { !/^\.\.?\z/ } readdir $folder), "$name/");
}

# Whether a name lies below a folder, and not behind a link.
sub isbelow {
    my ($folder, @parts) = ($_[0], split m{/}, $_[1]);
    for (@parts) {
        return 0 if $_ eq ".." || kind($folder) ne "folder";
        $folder .= "/$_";
    }
    return @parts > 0;
}

# Tells of what would fail later. A file and a folder replace each other only where nothing but the old build is lost.
# What lies behind a link is not the program's own.
sub check {
    my ($name, $issame) = @_;
    my ($folder) = "$install/$name" =~ m{(.*)/}s;
    if (kind($folder) eq "folder") {
        POSIX::access($folder, POSIX::W_OK() | POSIX::X_OK()) or die "$folder cannot be changed.\n";
        (stat $folder)[0] == (stat $work)[0] or die "$folder is on another disk.\n";
    }
    return if $issame;
    for (list($install, $name)) {
        m{/\z} || !kind("$install/$_") || isbuilds("$install/$_", $_) or die "$install/$_ is in the way.\n";
    }
}

# Gives a file of the user its place again. Where that is taken, the file stays beside the new one; where its folder is
# gone, in the program's.
sub keep {
    my ($kept, $name) = @_;
    return if !isbelow($work, $kept);
    my ($folder, $file) = $name =~ m{(.*/)?(.*)}s;
    $folder = "" if !isbelow("$install/.", $name);
    my ($place, $count) = ($folder . $file, 0);
    $file =~ s/^(.{0,240})(?![\x80-\xBF]).*/$1/s; # no name has more than 255 bytes
    $place = "$folder$file.saved" . (++$count > 1 ? $count : "") while kind("$install/$place");
    rename "$work/$kept", "$install/$place" or die "$install/$place: $!\n";
    print "Your own $name has made place for the build's. It is now $place.\n" if $count;
}

# Lets go of what has made place, and of what a broken install has taken back: all but the user's files.
sub settle {
    for my $i (0 .. $#_) {
        my ($name) = $_[$i] =~ m{(.*[^/])}s;
        for (isbelow($work, "old/$i") && kind("$old/$i") ? list($old, $i) : ()) {
            my ($path, $was) = ("$old/$_", $name . substr $_, length $i);
            if (m{/\z}) { rmdir $path }
            elsif (isbuilds($path, $was) || isalike($path, "$install/$was")) { unlink $path }
        }
        keep("old/$i", $name) if kind("$old/$i");
        keep("new/$name", $name) if kind("$new/$name") eq "file" && !isbuilds("$new/$name", $name);
    }
    unlink "$work/steps", "$work/done";
}

sub place {
    my @steps;
    for (reverse list($new, ".")) {
        my ($name) = s{^\./}{} && m{(.*[^/])}s or next;
        my ($is, $was) = (kind("$new/$name"), kind("$install/$name"));
        next if $is eq "folder" && $was eq "folder";
        check($name, $is eq $was);
        push @steps, $_;
        my $marks = $own{$name} or next;
        my ($path, $mark) = ("$new/$name", join " ", @{ $$marks[-1] }, digest($name));
        syscall(&SYS_lsetxattr, $path, $attribute, $mark, length $mark, 0);
    }
    mkdir $old;
    open my $list, ">", "$work/list" or die "$work: $!\n";
    print $list map { "$_\0" } @steps;
    $list->flush or die "$work: $!\n";
    $list->sync; # where the disk can
    close $list && rename "$work/list", "$work/steps" or die "$work: $!\n";
    for my $i (0 .. $#steps) {
        my ($name, $isfolder) = $steps[$i] =~ m{(.*[^/])(/?)}s;
        my ($path, $kept) = ("$install/$name", "$old/$i");
        !kind($path) || !$isfolder && link($path, $kept) || rename($path, $kept) or die "$path: $!\n";
        ($isfolder ? mkdir($path) : rename("$new/$name", $path)) or die "$path: $!\n";
    }
    rename "$work/steps", "$work/done" or die "$work: $!\n"; # from here on the new build stays
    settle(@steps);
}

# A stranger's archive may hold a work folder too, whose steps lead anywhere.
sub restore {
    my @steps = parts("$work/steps");
    for my $i (reverse 0 .. $#steps) {
        my ($name, $isfolder) = $steps[$i] =~ m{(.*[^/])(/?)}s;
        next if !isbelow("$install/.", $name) || !isbelow($work, "new/$name") || !isbelow($work, "old/$i");
        my ($path, $kept) = ("$install/$name", "$old/$i");
        if ($isfolder) { rmdir $path }
        elsif (!kind("$new/$name") && kind($path) eq "file") { rename $path, "$new/$name" or die "$path: $!\n" }
        kind($path) || !kind($kept) || rename $kept, $path or die "$path: $!\n";
    }
    settle(@steps ? @steps : parts("$work/done"));
}

sub remove {
    for my $name (sort keys %own) {
        my $path = "$install/$name";
        next if !isbelow("$install/.", $name);
        kind($path) || $!{ENOENT} or die "$path: $!\n";
        !isbuilds($path, $name) || unlink $path or die "$path: $!\n";
    }
}

for ($task eq "remove" ? @marks : parts("$work/own")) {
    push @{ $own{$3} }, [$1, $2] if m{^(\d+) (-?\d+\.\d+) \./(.*)}s;
}
$task eq "place" ? place() : $task eq "remove" ? remove() : restore();
)perl";

// The script runs itself a second time with an empty environment. "clean" then comes first and the
// old arguments move up: "watched" is $1 in the first run and $2 in the second. Of the PATH
// "/usr/bin:.:/bin" the loop keeps "/usr/bin:/bin". Without an argument there is no setsid, so the
// script stays in the terminal's session and can read from it. The watcher reads a copy of the
// input on descriptor 8; when that ends, stop_all signals the whole process group, itself excepted
// by the trap. Descriptor 9 holds the lock until unlock or the script's end.
constexpr char COMMON_TOOLS[] = R"sh(
# The user's variables could change what programs do, and a PATH with "." would find them in the program's own folder.
# A watched script has a session of its own, so that all it runs can be stopped together.
if [ "${1:-}" != clean ]; then
    folders=$PATH:
    PATH=
    while [ -n "$folders" ]; do
        case $folders in /*) PATH=$PATH${PATH:+:}${folders%%:*} ;; esac
        folders=${folders#*:}
    done
    exec env -i PATH="$PATH" LC_ALL=C.UTF-8 ${1:+setsid -w} /bin/sh "$0" clean "$@"
fi
set -e
if [ "${2:-}" = watched ]; then # until the client closes the input
    stop_all() {
        trap '' TERM
        while kill -TERM 0 && sleep 0.1 && kill -0 $$; do :; done 2>/dev/null # a program that just starts may miss it
    }
    exec 8<&0 </dev/null
    { read -r nothing || stop_all; } <&8 8<&- &
    exec 8<&-
fi
RUNNER=$(id -u)
USER_ID=$(stat -L -c %u -- "$0") # who has saved this script
GROUP_ID=$(stat -L -c %g -- "$0")

fail() {
    printf '%s\n' "$1" >&2
    exit 1
}

elevated() {
    [ "$RUNNER" -eq 0 ] && [ "$USER_ID" -ne 0 ]
}

# Runs a command on files of the user, who can change them at any moment: so it gets the user's rights only.
as_user() {
    if elevated; then set -- setpriv --reuid="$USER_ID" --regid="$GROUP_ID" --clear-groups "$@"; fi
    "$@"
}

# The script of a client that was killed may still run.
lock() {
    command exec 9<"$INSTALLPATH" || exit 1
    flock -w "$PATIENCE" 9 || fail "$LOCKED"
}

unlock() {
    exec 9<&-
}

# It may also have changed what is installed.
check_record() {
    hash=$(as_user cat "$1" 2>/dev/null | sha256sum)
    [ "${hash%% *}" = "$2" ] || fail "Another client has changed the installation. Please try again."
}

# Takes back what this install or an earlier one has begun. The user may have a folder of such a name too. An archive may
# have left folders that not even their owner can empty. The file that tells whose the folder is goes last.
discard_work() {
    for work in "$INSTALLPATH"/.update~*; do
        if [ -L "$work" ] || rmdir "$work" 2>/dev/null || [ ! -f "$work/own" ]; then continue; fi
        if [ -e "$work/steps" ]; then BROKEN_OFF=yes; fi
        if [ -e "$work/steps" ] || [ -e "$work/done" ]; then perl -e "$EXCHANGE" restore "$INSTALLPATH" "$work"; fi
        chmod -R u+rwX "$work"
        find "$work" -mindepth 1 -maxdepth 1 ! -name own -exec rm -rf {} +
        rm -rf "$work"
    done
}
)sh";

// Nothing is special to the shell within single quotes except the quote itself. Each one closes
// the text, adds an escaped quote and opens the text again: it's becomes 'it'\''s'. An empty text
// still makes an argument, ''.
String QuoteForShell(const String& text)
{
    return "'" + text.Replace("'", "'\\''") + "'";
}

// Spreads the names over several calls, as the system limits the arguments of one program. With
// names of 40000, 20000 and 10000 bytes, the first two share a call of 60000; the third would make
// 70000, more than 65536, so it starts a new line with the command, and the count goes on from
// 10000.
String WriteCalls(const String& command, const std::vector<String>& names)
{
    constexpr size_t MAX_LENGTH = 64 * 1024; // of one call
    String calls;
    size_t length = 0;
    for (const String& name : names)
    {
        // Counts the bare names, without quotes, separators or the command, so a call gets
        // somewhat longer than the limit.
        const bool isfull = length + name.size() > MAX_LENGTH;
        if (length == 0 || isfull) calls += (isfull ? "\n" : "") + command;
        calls += (length == 0 || isfull ? " " : " \\\n    ") + QuoteForShell(name);
        length = (isfull ? 0 : length) + name.size();
    }
    // No names give no text at all, so the command is not run without operands.
    return calls.empty() ? calls : calls + "\n";
}

// Not yet quoted for the shell: WriteCommonTools does that when it stores the text as LOCKED,
// which lock prints when its patience ends.
String DescribeLock(const String& folder)
{
    return "Another program is using the folder \"" + folder + "\".";
}

// The assignments must come first, as the functions use them. They also survive the emptied
// environment, because the second run reads the script from the top again. COMMON_TOOLS begins
// with a line break, which ends the assignment of EXCHANGE.
String WriteCommonTools(const String& installpath)
{
    return "INSTALLPATH=" + QuoteForShell(installpath) + "\nPATIENCE=" + std::to_string(LockPatience) +
           "\nLOCKED=" + QuoteForShell(DescribeLock(installpath)) + "\nEXCHANGE=" + QuoteForShell(EXCHANGE) +
           COMMON_TOOLS;
}

String WritePause()
{
    // At the end of the input read fails, which would end a script under "set -e"; the "|| :"
    // turns that into a success.
    return "\n# Wait for user\nprintf 'Press Enter to continue...'\nread -r answer || :\n";
}

// Whoever saves the script becomes the user it works for: run as root, it takes the file's owner
// as USER_ID and gives up root's rights for that user's files. False when either the text or the
// permissions could not be set.
bool SaveScript(const String& script, const WString& path)
{
    if (!CreateStaticBuffer(const_cast<char*>(script.data()), script.size())->Save(path)) return false;
    std::error_code error;
    std::filesystem::permissions(Core::GetDiskPath(path), std::filesystem::perms(0755), error);
    return !error;
}

// The dots come on top of the length: 5000 characters cut to 4000 make 4003.
static WString Shorten(const WString& text, size_t length)
{
    return text.size() <= length ? text : WString(text.substr(0, length) + u"...");
}

// The arguments are completed before the start. For a folder the user cannot write to and the
// ending WITH_OWNER they are pkexec, /bin/sh, the path and "watched". Other endings leave out the
// last, so the script neither gets a session of its own nor watches its input.
RunningScript::RunningScript(const WString& path, const WString& folder, Ending ending)
    : ending(ending), call{ { "/bin/sh", Core::GetDiskPath(path) }, "" }
{
    using Platform::ChildProcess;
    if (ending == WITH_OWNER) call.arguments.push_back("watched");
    if (!TestWriteAccess(folder)) call.arguments.insert(call.arguments.begin(), "pkexec");
    process = ChildProcess::Start(call, { ChildProcess::INPUT, ChildProcess::OUTPUT, ChildProcess::ERRORS });
}

/// The script notices that its input is closed, also when it belongs to the administrator.
RunningScript::~RunningScript()
{
    if (process && ending == WITH_OWNER) process->Terminate(); // the question for his password may still be open
}

bool RunningScript::HasEnded() const
{
    // A process that did not start counts as ended, so that a caller who waits goes on to
    // GetResult and learns of it there.
    return !process || !process->IsRunning();
}

ScriptResult RunningScript::GetResult() const
{
    // Names the program that was to be started, which is pkexec where that was put in front and
    // otherwise /bin/sh.
    if (!process) return { false, false, call.arguments[0] + " could not be started." };
    // Blocks while the script still runs, so a caller that must not stall asks HasEnded first.
    const int code = process->Wait();
    for (const WString& line : WString(process->arrived[Platform::ChildProcess::OUTPUT]).Split(u"\n"))
        if (!line.empty()) Print(ToHarmlessLine(line));
    const WString errors = Shorten(String(process->arrived[Platform::ChildProcess::ERRORS]).Trim(), 4000);
    for (const WString& line : errors.Split(u"\n"))
        if (!line.empty()) Print(ToHarmlessLine(line));
    // A 0 is a success and a 1 a failure of the script; with 126 or 127 the second member of the
    // result is false, as the script's own work is not to blame.
    const bool declined = code == 126 || code == 127; // what pkexec says; the scripts themselves end with 0 or 1
    // The script's fail writes its reason as one line. Where there is no line break, find gives
    // npos and substr takes the whole text.
    return { code == 0, !declined, ToHarmlessLine(Shorten(errors.substr(0, errors.find(u'\n')), 400)) };
}

// Tries it out instead of reading permission bits, which would not tell of a disk that is mounted
// read-only. The new Uuid keeps the trial from meeting a file that is already there, and the trial
// object is gone when the function returns.
bool TestWriteAccess(const WString& folder)
{
    const std::string path = Core::GetDiskPath(folder + u"/" + WString(Uuid()));
    return static_cast<bool>(Platform::FileReplacement(path, Platform::FileReplacement::REPLACE));
}

}
