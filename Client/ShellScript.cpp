#include "Client/ShellScript.h"

#include "Files/Buffer.h"
#include "Files/Lookup.h"
#include "Files/Path.h"
#include "Files/System.h"
#include "Platform/Process.h"
#include "Platform/WindowSystem.h"

#include <filesystem>

namespace Hub
{

int LockPatience = 60;

constexpr char CommonTools[] = R"sh(
set -e
export INSTALLPATH LC_ALL=C.UTF-8
WORKPATH="$INSTALLPATH"/.update~

fail() {
    printf '%s\n' "$1" >&2
    exit 1
}

# The script of a client that was killed may still run.
lock() {
    command exec 9<"$INSTALLPATH" || exit 1
    flock -w "$PATIENCE" 9 || fail "$LOCKED"
}

unlock() {
    exec 9<&-
}

# An archive may have left folders there that not even their owner can empty.
discard_work() {
    if [ -d "$WORKPATH" ] && [ ! -L "$WORKPATH" ]; then chmod -R u+rwX "$WORKPATH"; fi
    rm -rf "$WORKPATH"
}
)sh";

String QuoteForShell(const String& text)
{
    return "'" + text.Replace("'", "'\\''") + "'";
}

String WriteCalls(const String& command, const std::vector<String>& names)
{
    constexpr size_t MaxLength = 64 * 1024; // of one call
    String calls;
    size_t length = 0;
    for (const String& name : names)
    {
        const bool isfull = length + name.size() > MaxLength;
        if (length == 0 || isfull) calls += (isfull ? "\n" : "") + command;
        calls += (length == 0 || isfull ? " " : " \\\n    ") + QuoteForShell(name);
        length = (isfull ? 0 : length) + name.size();
    }
    return calls.empty() ? calls : calls + "\n";
}

String DescribeLock(const String& folder)
{
    return "Another program is using the folder \"" + folder + "\".";
}

String WriteCommonTools(const String& installpath)
{
    return "INSTALLPATH=" + QuoteForShell(installpath) + "\nPATIENCE=" + std::to_string(LockPatience) +
           "\nLOCKED=" + QuoteForShell(DescribeLock(installpath)) + "\n" + CommonTools;
}

String WritePause()
{
    return "\n# Wait for user\nprintf 'Press Enter to continue...'\nread -r answer || :\n";
}

bool SaveScript(const String& script, const WString& path)
{
    if (!CreateStaticBuffer(const_cast<char*>(script.data()), script.size())->Save(path)) return false;
    std::error_code error;
    std::filesystem::permissions(Core::GetDiskPath(path), std::filesystem::perms(0755), error);
    return !error;
}

static WString Shorten(const WString& text, size_t length)
{
    return text.size() <= length ? text : WString(text.substr(0, length) + u"...");
}

ScriptResult RunScript(const WString& path, const WString& folder)
{
    constexpr int Frame = 20; // milliseconds
    using Platform::ChildProcess;
    Platform::ProgramCall call{ { "/bin/sh", Core::GetDiskPath(path) }, "" };
    if (!TestWriteAccess(folder)) call.arguments.insert(call.arguments.begin(), "pkexec");
    const auto child = ChildProcess::Start(call, { ChildProcess::ERRORS });
    if (!child) return { false, false, call.arguments[0] + " could not be started." };
    int code = -1;
    while ((code = child->Wait(Frame)) < 0) Platform::PumpAll(false);
    while (child->Receive(0))
    {
    }
    const WString errors = Shorten(String(child->arrived[ChildProcess::ERRORS]).Trim(), 4000);
    if (!errors.empty()) Print(errors);
    const bool declined = code == 126 || code == 127; // what pkexec says; the scripts themselves end with 0 or 1
    return { code == 0, !declined, Shorten(errors.substr(0, errors.find(u'\n')), 400) };
}

bool TestWriteAccess(const WString& folder)
{
    const WString start = RealPath(folder) + u"/test";
    int number = 1;
    while (FileType(start + number + u".txt", 0) != 0) ++number;
    const WString path = start + number + u".txt";
    return CreateFile(path) && DeleteFile(path);
}

}
