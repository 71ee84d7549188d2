/*
 * Turns script errors into printed text and an editor opened at the place, and passes printed text
 * on to a debugger written in Lua. An error text goes from ReportLuaError through FindPlace to
 * OpenEditor, while a failed ProtectedCall goes to ReportCallError, which ends the process. Texts
 * for the debugger wait in one list under a mutex: other threads may add to it, but only the
 * script thread empties it and calls into Lua. PollDebugger empties that list before it calls
 * `poll`.
 */
#include "Core/GameEngine.h"
#include "Files/Path.h"
#include "Files/Process.h"
#include "Scripting/Binding/LuaMachine.h"
#include "Scripting/VirtualMachine.h"

namespace Corvane
{

namespace
{

// An empty file means that no place was found, and OpenEditor then starts nothing.
struct ErrorPlace
{
    WString file;
    int line = 0;
};

String DropPrefix(const String& text, const char* prefix)
{
    return text.StartsWith(prefix) ? text.Mid(static_cast<int>(std::strlen(prefix)), text.GetSize()) : text;
}

/// Reads the interpreter's forms of a place: [string "/home/ada/start.lua"]:12: message, and for what `require` has
/// loaded /home/ada/module.lua:12: message
ErrorPlace FindPlace(const String& message)
{
    const int bracket = message.Find("[");
    const int start = message.Find("\"", bracket);
    const int end = message.Find("\"]", start + 1);
    const bool ismodule = bracket < 0 || start < 0 || end < 0;
    // In the first form the colon follows the closing quote and bracket, two characters from
    // `end`. A module's path runs up to the first colon.
    const int colon = ismodule ? message.Find(":") : end + 2;
    if (colon < 0) return {};
    // Ten characters have room for the number and its colon: of "12: message" the part before the
    // colon gives 12.
    const String line = message.Mid(colon + 1, 10);
    return { ismodule ? message.Left(colon) : message.Mid(start + 1, end - start - 1),
             line.Left(line.Find(":")).ToInt() };
}

/// Starts the editor that the project names. The template is split before names are filled in: a blank or a quote in
/// a file name adds no argument.
void OpenEditor(const ErrorPlace& place)
{
    auto& settings = GameEngine::Get()->settings;
    const WString command = settings["luaErrorCommand"].text;
    if (command.empty() || place.file.empty() || FileType(place.file, 1) != 1) return;
    std::vector<WString> arguments = SplitArguments(settings["luaErrorCommandArguments"].text);
    for (WString& argument : arguments)
    {
        // The file name goes in last, so a "$BaseDir" that happens to be part of it is left as it
        // is.
        argument = argument.Replace(u"$CurrentLine", WString(place.line))
                       .Replace(u"$BaseDir", AppDir())
                       .Replace(u"$CurrentFile", place.file);
    }
    if (command == u"code") // the engine's own choice, which is never a file that lies about here
    {
        arguments.insert(arguments.begin(), command);
        StartProgram(arguments);
    }
    else
        RunFile(command, arguments);
}

}

void ReportLuaError(const String& text)
{
    Print(text);
    const String message = DropPrefix(text, "[sol3] An error occurred and has been passed to an error handler: ");
    const std::vector<String> lines = message.Split("\n");
    // The place stands in the first line, behind a prefix that RunText adds; the last line serves
    // as the summary.
    String head = DropPrefix(lines.front(), "sol: runtime error: ");
    head = DropPrefix(head, "sol: syntax error: ");
    OpenEditor(FindPlace(head));
    const String summary = lines.back().Trim();
    Print("Error: " + summary.Left(1).Upper() + summary.Mid(1, summary.GetSize()));
}

void ReportCallError()
{
    lua_State* L = GetLuaState();
    if (lua_type(L, -1) != LUA_TSTRING) RuntimeError(WString(u"VirtualMachine: line ") + WString(__LINE__));
    String message;
    for (const String& line : LuaConvert<String>::Get(L, -1).Split("\n"))
        message += (message.empty() ? "" : "|") + line.Trim();
    Print("Error: " + message);
    EndProcess(1);
}

// Gives false only for an error that LuaIsScriptEnd recognises; any other ends the process in
// ReportCallError. The handler is a stack index, and 0 means none.
bool ProtectedCall(int arguments, int results, int handler)
{
    lua_State* L = GetLuaState();
    if (handler > 0 && !lua_isfunction(L, handler)) RuntimeError(u"Error in error function index.");
    if (lua_pcall(L, arguments, results, handler) == LUA_OK) return true;
    if (!LuaIsScriptEnd(L, -1)) ReportCallError();
    lua_pop(L, 1);
    return false;
}

// The debugger

namespace
{

struct Debugger
{
    std::mutex mutex;
    std::vector<String> prints; // under the mutex
    uint64_t lastpoll = 0;
    int interval = 500; // milliseconds
    // Set while the debugger's own functions run. These may print or poll in turn, and the inner
    // call then returns at once.
    bool flushing = false, polling = false;
};

Debugger& GetDebugger()
{
    static auto& debugger = *new Debugger; // never destroyed: any thread may print at any time
    return debugger;
}

/// Pushes a function of the global table `debuggee`, or something else when there is none.
bool PushDebuggerFunction(lua_State* L, const char* name)
{
    // Whatever was pushed stays on the stack, found or not, so callers restore the old size. Raw
    // reads run no metamethods outside a protected call.
    if (LuaGetRawGlobal(L, "debuggee") != LUA_TTABLE) return false;
    lua_pushstring(L, name);
    return lua_rawget(L, -2) == LUA_TFUNCTION;
}

}

void DebuggeePrint(const std::string& text)
{
    if (!IsScriptThread()) return;
    lua_State* L = GetLuaState();
    const int size = lua_gettop(L);
    if (lua_checkstack(L, LUA_MINSTACK) && PushDebuggerFunction(L, "print"))
    {
        LuaConvert<std::string>::Push(L, text);
        // The status is ignored: an error in `print` is dropped when the stack is cut back.
        lua_pcall(L, 1, 0, 0);
    }
    lua_settop(L, size);
}

void QueueDebuggerPrint(const String& text)
{
    if (LuaScriptThread.load() == std::thread::id()) return;
    Debugger& debugger = GetDebugger();
    {
        std::lock_guard guard(debugger.mutex);
        debugger.prints.push_back(text);
    }
    // The lock has to be released by now, because the flush takes the same mutex.
    if (IsScriptThread()) FlushDebuggeePrints();
}

void FlushDebuggeePrints()
{
    Debugger& debugger = GetDebugger();
    if (!IsScriptThread() || debugger.flushing) return; // what the debugger itself prints waits its turn
    std::vector<String> prints;
    {
        std::lock_guard guard(debugger.mutex);
        // Takes the whole list at once, so that Lua runs without the lock and may queue more
        // texts.
        prints.swap(debugger.prints);
    }
    debugger.flushing = true;
    for (const String& text : prints) DebuggeePrint(text);
    debugger.flushing = false;
}

void PollDebugger()
{
    Debugger& debugger = GetDebugger();
    const uint64_t now = Millisecs();
    // Leaves a tenth of slack: with 500 milliseconds a poll may come after 450. With an interval
    // of 0 no call is too early.
    if (debugger.polling || static_cast<double>(now - debugger.lastpoll) < 0.9 * debugger.interval) return;
    debugger.lastpoll = now;
    FlushDebuggeePrints();
    if (!IsScriptThread()) return;

    debugger.polling = true;
    lua_State* L = GetLuaState();
    const int size = lua_gettop(L);
    // The handler, if there is one, lies just above the old top. Unlike in `print`, an error in
    // `poll` ends the process, through ProtectedCall.
    const int handler = LuaGetRawGlobal(L, "LuaErrorHandler") == LUA_TFUNCTION ? size + 1 : 0;
    if (PushDebuggerFunction(L, "poll")) ProtectedCall(0, 0, handler);
    lua_settop(L, size);
    debugger.polling = false;
}

void SetDebuggerPollInterval(int milliseconds)
{
    GetDebugger().interval = std::max(milliseconds, 0);
    PollDebugger();
}

}
