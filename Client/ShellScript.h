#pragma once

#include "Core/WString.h"
#include "Platform/Process.h"

#include <vector>

/// The POSIX shell scripts that install and remove a build: they alone touch the install folder.
namespace Hub
{

using namespace Corvane;

/// A text as one word of the shell, whatever it holds: in single quotes.
String QuoteForShell(const String& text);

/// Lines that call a command with these names. Many of them take several calls, since one has room for so much only.
String WriteCalls(const String& command, const std::vector<String>& names);

extern int LockPatience; // seconds that scripts and jobs wait for a program that has locked the install folder

String DescribeLock(const String& folder); ///< what the user is told after that time

/// Lines for the beginning of a script: they see to its environment, set INSTALLPATH, and define "fail", "as_user",
/// "lock", "unlock", "check_record" and "discard_work".
String WriteCommonTools(const String& installpath);

/// Lines that keep a terminal open until the user has seen what happened.
String WritePause();

bool SaveScript(const String& script, const WString& path); ///< makes it executable too

struct ScriptResult
{
    bool succeeded = false;
    bool started = false; // not when the user declined to give the rights for it
    WString reason;       // the first line of what went wrong, if anything was told
};

/// A script at work on a folder, with the rights of the administrator when the user's own do not suffice.
///
///     RunningScript script(path, folder, RunningScript::ALONE);
///     while (!script.HasEnded()) Platform::Pump(true);
///     if (!script.GetResult().succeeded) ...
class RunningScript
{
public:
    enum Ending
    {
        ALONE,
        WITH_OWNER, // without this object, or the whole client, it takes back what it has done
    };

    RunningScript(const WString& path, const WString& folder, Ending ending);
    ~RunningScript();

    bool HasEnded() const;
    ScriptResult GetResult() const; ///< once it has ended

private:
    const Ending ending;
    Platform::ProgramCall call;
    std::unique_ptr<Platform::ChildProcess> process; // none when it could not be started
};

bool TestWriteAccess(const WString& folder); ///< tries it out with an empty file of a name that nobody has

}
