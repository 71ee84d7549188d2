/*
 * Keeps the one Lua interpreter and carries calls from C++ into it. Files and texts go through
 * RunText, callbacks through CallFunction, and both end in CallProtected, which turns a failure
 * into a ScriptError. What follows depends on the caller: RunScript and ExecuteString end the
 * process, CallLuaFunction reports and returns false, TryLuaFunction only logs. GetLuaState makes
 * the interpreter on first use and so ties it to the calling thread, which LuaScriptThread then
 * names for the others.
 */
#include "Scripting/VirtualMachine.h"

#include "Core/GameEngine.h"
#include "Files/Download.h"
#include "Files/HeldErrorBox.h"
#include "Files/Path.h"
#include "Files/Stream.h"
#include "Scripting/Binding/LuaMachine.h"

#include <set>

namespace Corvane
{

// The thread that made the interpreter, or a default id while there is none. Other threads read
// it, hence the atomic.
std::atomic<std::thread::id> LuaScriptThread;

namespace
{

// `imported` starts anew with each interpreter, while `dropped` is kept when one replaces another.
struct Interpreter
{
    std::shared_ptr<LuaMachine> machine;
    std::set<WString> imported; // keys of the scripts that ran or are running
    std::set<String> dropped;   // errors that went no further than the log
};

Interpreter& GetInterpreter()
{
    static auto& interpreter = *new Interpreter; // never destroyed: threads may outlive static objects
    return interpreter;
}

bool IsRunning(lua_State* L)
{
    lua_Debug function;
    return lua_getstack(L, 0, &function);
}

void AppendPath(lua_State* L, const char* field, const std::string& path)
{
    lua_getglobal(L, "package");
    lua_getfield(L, -1, field);
    lua_pushfstring(L, "%s;%s", lua_tostring(L, -1), path.c_str());
    // Above `package` lie the old path and the new one, so the table is at -3. The new entry comes
    // last, and earlier ones are searched first.
    lua_setfield(L, -3, field);
    lua_pop(L, 2);
}

/// A message handler: the traceback is kept apart, so that the message stays one that people can read.
int KeepTraceback(lua_State* L)
{
    // Runs before the stack unwinds, while the traceback and the place can still be read. Level 1
    // leaves out this handler itself.
    luaL_traceback(L, L, nullptr, 1);
    LuaMachine::Of(L).traceback = LuaNameFiles(L, LuaConvert<String>::Get(L, -1));
    lua_pop(L, 1);
    LuaMachine::Of(L).errorplace = GetScriptPlace();
    return LuaNameFilesInMessage(L);
}

enum class Outcome
{
    DONE,
    FAILED,   // with a message that nobody has seen
    REPORTED, // an engine exception ended the script, or there is nobody to tell
};

struct ScriptError
{
    Outcome outcome = Outcome::DONE;
    String message, traceback;
    WString place = {};
};

/// Calls the function below its arguments. The results stay on the stack.
ScriptError CallProtected(lua_State* L, int arguments)
{
    // With 5 values on the stack, 2 of them arguments, the function is at 3. The handler takes
    // slot 3 and moves it to 4; once the handler is removed, the results start at 3.
    const int function = lua_gettop(L) - arguments;
    lua_pushcfunction(L, KeepTraceback);
    lua_insert(L, function);
    const int status = lua_pcall(L, arguments, LUA_MULTRET, function);
    lua_remove(L, function);
    if (status == LUA_OK) return {};

    // Moved out of the machine: Lua calls no handler when memory runs out, and such an error must
    // not show the traceback of an earlier one. The message given here stays for error values that
    // are not text.
    ScriptError error{ Outcome::FAILED, "Unknown Lua error.", std::move(LuaMachine::Of(L).traceback),
                       std::move(LuaMachine::Of(L).errorplace) };
    if (LuaIsScriptEnd(L, -1)) error.outcome = Outcome::REPORTED;
    if (lua_type(L, -1) == LUA_TSTRING) error.message = LuaConvert<String>::Get(L, -1);
    lua_pop(L, 1);
    return error;
}

// The prefixes tell a text that did not compile from one that failed while running; ReportLuaError
// takes them off to find the place.
ScriptError RunText(lua_State* L, const std::string& text, const std::string& name)
{
    if (!LuaLoadText(L, text, name))
    {
        const ScriptError error{ Outcome::FAILED, "sol: syntax error: " + LuaConvert<String>::Get(L, -1), {} };
        lua_pop(L, 1);
        return error;
    }
    ScriptError error = CallProtected(L, 0);
    if (error.outcome == Outcome::FAILED) error.message = "sol: runtime error: " + error.message;
    return error;
}

std::vector<LuaObject> TakeResults(lua_State* L, int below)
{
    std::vector<LuaObject> results;
    for (int i = below + 1; i <= lua_gettop(L); ++i) results.emplace_back(L, i);
    lua_settop(L, below);
    return results;
}

ScriptError CallFunction(const LuaFunction& function, const std::vector<LuaObject>& arguments,
                         std::vector<LuaObject>* results)
{
    // Comes before GetLuaState, which would otherwise make a new interpreter on whatever thread
    // this is.
    if (LuaScriptThread.load() == std::thread::id()) return { Outcome::REPORTED, {}, {} }; // no interpreter any more
    if (!IsScriptThread()) return { Outcome::FAILED, "Script functions run on the engine's main thread only.", {} };
    lua_State* L = GetLuaState();
    const int size = lua_gettop(L);
    if (!lua_checkstack(L, static_cast<int>(arguments.size()) + LUA_MINSTACK))
        return { Outcome::FAILED, "stack overflow", {} };
    function.Push(L);
    if (lua_isnil(L, -1)) // of an interpreter that has been replaced
    {
        lua_pop(L, 1);
        return { Outcome::REPORTED, {}, {} };
    }
    for (const LuaObject& argument : arguments) argument.Push(L);
    ScriptError error = CallProtected(L, static_cast<int>(arguments.size()));
    // After a failure nothing lies above `size`, and `results` keeps what it held.
    std::vector<LuaObject> values = TakeResults(L, size);
    if (results && error.outcome == Outcome::DONE) *results = std::move(values);
    return error;
}

/// The content as the interpreter wants it: source ends at a zero byte, compiled code holds many.
String ReadScript(Stream& stream)
{
    String text;
    text.resize(stream.GetSize());
    text.resize(stream.Read(text.data(), text.size()));
    // Goes before the test for compiled code, which is known by its first bytes.
    DropScriptPreamble(text);
    if (!text.starts_with(LUA_SIGNATURE)) text.resize(std::min(text.find('\0'), text.size()));
    return text;
}

bool PrintReadError(const WString& path)
{
    Print(u"Error: Failed to read file " + QuotePath(path) + u".");
    return false;
}

}

// Creation

void Core::CloseVirtualMachine()
{
    auto& machine = GetInterpreter().machine;
    if (!machine || IsRunning(machine->main)) return;
    // Cleared before Close: what that sets off finds no script thread, so CallFunction returns at
    // once and debugger texts are dropped. `machine` stays set until Close is done, so GetLuaState
    // makes no second interpreter meanwhile.
    LuaScriptThread = std::thread::id();
    machine->Close();
    machine = nullptr;
}

GameEngine* Core::CreateVirtualMachine()
{
    Interpreter& interpreter = GetInterpreter();
    CloseVirtualMachine();
    // CloseVirtualMachine returns without a word while a script runs; the machine it leaves behind
    // shows that.
    if (interpreter.machine) RuntimeError(u"The script machine cannot be replaced while a script runs.");
    interpreter.imported.clear();
    interpreter.machine = LuaMachine::Open();
    LuaScriptThread = std::this_thread::get_id();
    lua_State* L = interpreter.machine->main;
    const String folder = AppDir().ToUtf8();
    AddPackagePath(L, folder + "/Source/?.lua");
    AddPackageCPath(L, folder + "/Modules/?.so");
    InitLuaBindings(L);
    return GameEngine::Get();
}

lua_State* GetLuaState()
{
    // A reference, so it sees the machine that CreateVirtualMachine puts there.
    const auto& machine = GetInterpreter().machine;
    if (!machine) Core::CreateVirtualMachine();
    return machine->main;
}

WString GetScriptPlace()
{
    const auto& machine = GetInterpreter().machine;
    if (!machine || !IsScriptThread()) return {};
    lua_State* const L = LuaFindRunning(machine->main);
    lua_Debug call;
    for (int level = 0; lua_getstack(L, level, &call); ++level)
    {
        lua_getinfo(L, "Sl", &call);
        // C functions have no current line, so the search goes on to the script that called them.
        if (call.currentline < 0) continue;
        // A leading '@' marks a file name in Lua. Full paths are given whole, since Lua cuts
        // short_src; other names may be a whole text, as ExecuteString names a chunk by its code.
        const char* const file = call.source + (*call.source == '@');
        return String(*file == '/' ? file : call.short_src) + ":" + String(call.currentline);
    }
    return {};
}

void AddPackagePath(lua_State* L, const std::string& path)
{
    AppendPath(L, "path", path);
}

void AddPackageCPath(lua_State* L, const std::string& path)
{
    AppendPath(L, "cpath", path);
}

// Running

void DropScriptPreamble(std::string& text)
{
    constexpr std::string_view mark = "\xEF\xBB\xBF";
    if (text.starts_with(mark)) text.erase(0, mark.size());
    if (!text.starts_with('#')) return;
    text.erase(0, text.find('\n'));
    // Compiled code has to start with its signature, so here the break goes too.
    if (text.starts_with("\n" LUA_SIGNATURE)) text.erase(0, 1);
}

bool RunScript(const WString& path)
{
    const WString extension = ExtractExt(path).Lower();
    if (extension != u"lua" && extension != u"luac") return false;
    lua_State* L = GetLuaState();
    const WString file = RealPath(path);
    Print(u"Running script " + QuotePath(RelativePath(file)));
    // A script behind a URL is read only if IsProtectedAddress accepts it; otherwise it counts as
    // unreadable.
    const bool trusted = !IsUrl(file) || IsProtectedAddress(file.ToUtf8());
    const auto stream = trusted ? ReadFile(file, 1) : nullptr;
    if (!stream) return PrintReadError(file);
    const String text = ReadScript(*stream);
    stream->Close();
    GetInterpreter().imported.insert(AssetKey(file)); // before it runs: scripts may import each other

    const int size = lua_gettop(L);
    const ScriptError error = RunText(L, text, file.ToUtf8());
    lua_settop(L, size);
    if (error.outcome == Outcome::DONE) return true;
    if (error.outcome == Outcome::FAILED)
    {
        if (!error.traceback.empty()) Print(error.traceback);
        ReportLuaError(error.message);
    }
    // Scripts' open files are written by this. When another script is still running, as in an
    // import, it does nothing.
    Core::CloseVirtualMachine();
    EndProcess(1);
}

bool import(const WString& path)
{
    const WString file = RealPath(path);
    // When a imports b and b imports a, the second import returns at once, and b sees only what a
    // has defined so far.
    if (GetInterpreter().imported.contains(AssetKey(file)) || RunScript(file)) return true;
    RuntimeError(u"Failed to import file " + QuotePath(file) + u".");
}

bool ExecuteString(const String& code, std::vector<LuaObject>* results)
{
    lua_State* L = GetLuaState();
    const int size = lua_gettop(L);
    const ScriptError error = RunText(L, code, code);
    if (error.outcome == Outcome::FAILED) Print("Error: " + error.message);
    if (error.outcome != Outcome::DONE) EndProcess(1);
    std::vector<LuaObject> values = TakeResults(L, size);
    if (results) *results = std::move(values);
    return true;
}

bool CompileScript(const std::string& text)
{
    lua_State* L = GetLuaState();
    const bool valid = luaL_loadbuffer(L, text.data(), text.size(), "") == LUA_OK;
    if (!valid) Print("Lua:" + LuaConvert<String>::Get(L, -1));
    // The stack holds either the compiled chunk or the message, so one pop fits both. The chunk is
    // never run.
    lua_pop(L, 1);
    return valid;
}

bool CompileScriptFile(const WString& path)
{
    const auto stream = ReadFile(path, 1);
    return stream ? CompileScript(ReadScript(*stream)) : PrintReadError(path);
}

// Calls from the engine

bool CallLuaFunction(const LuaFunction& function, const std::vector<LuaObject>& arguments,
                     std::vector<LuaObject>* results)
{
    const ScriptError error = CallFunction(function, arguments, results);
    if (const auto held = HeldErrorBox::GetCurrent()) held->place = error.place;
    if (error.outcome != Outcome::FAILED) return error.outcome == Outcome::DONE;
    try
    {
        // The exception goes no further than the catch below, so a script error reaches the caller
        // as a plain false.
        RuntimeErrorAt(error.place, error.message);
    }
    catch (const RuntimeException&)
    {
        Print(error.traceback);
    }
    return false;
}

bool TryLuaFunction(const LuaFunction& function, const std::vector<LuaObject>& arguments,
                    std::vector<LuaObject>* results)
{
    const ScriptError error = CallFunction(function, arguments, results);
    if (error.outcome == Outcome::FAILED && IsScriptThread())
    {
        constexpr size_t MOST_LINES = 1000; // one text may differ in each frame
        auto& dropped = GetInterpreter().dropped;
        // A message that comes back in each frame is printed once. The size is tested first, so
        // the set stops growing at 1000 and later new messages stay silent.
        if (dropped.size() < MOST_LINES && dropped.insert(error.message).second) Print("Error: " + error.message);
    }
    return error.outcome == Outcome::DONE;
}

bool CallGlobal(const WString& name, const std::vector<LuaObject>& arguments, std::vector<LuaObject>& results)
{
    const auto function = LuaRead<LuaFunction>(GetLuaState(), GetGlobalReference(name));
    return function && CallLuaFunction(*function, arguments, &results);
}

LuaObject CallGlobal(const WString& name, const std::vector<LuaObject>& arguments)
{
    std::vector<LuaObject> results;
    return CallGlobal(name, arguments, results) && !results.empty() ? results[0] : LuaObject();
}

LuaObject GetGlobalReference(const WString& name)
{
    lua_State* L = GetLuaState();
    LuaGetRawGlobal(L, name.ToUtf8().c_str());
    const LuaObject value(L, -1);
    lua_pop(L, 1);
    return value;
}

void SetGlobalReference(const WString& name, const LuaObject& value)
{
    lua_State* L = GetLuaState();
    lua_pushglobaltable(L);
    LuaConvert<String>::Push(L, name.ToUtf8());
    value.Push(L);
    lua_rawset(L, -3);
    lua_pop(L, 1);
}

// The stack

int GetStackSize()
{
    return lua_gettop(GetLuaState());
}

void SetStackSize(int size)
{
    lua_State* L = GetLuaState();
    // A larger size is refused because lua_settop would fill the gap with nil.
    if (size < 0 || size > lua_gettop(L)) RuntimeError(u"Stack size error.");
    lua_settop(L, size);
}

String TypeName(int index)
{
    lua_State* L = GetLuaState();
    switch (lua_type(L, index))
    {
    case LUA_TNONE:
    case LUA_TTHREAD: return String();
    case LUA_TLIGHTUSERDATA: return "lightuserdata";
    default: return luaL_typename(L, index);
    }
}

static String TableToString(lua_State* L, int index, int depth)
{
    String text;
    luaL_checkstack(L, LUA_MINSTACK, nullptr);
    // lua_next takes the key and pushes the next pair, so each turn removes the value and leaves
    // the key. `index` must be absolute, as these pushes shift relative ones.
    for (lua_pushnil(L); lua_next(L, index); lua_pop(L, 1))
    {
        if (!text.empty()) text += ",";
        // Keys get depth 0 and no quotes, values one level less. At depth 1, {name="Ada"} comes
        // out unchanged, but a table inside it reads "{}". The falling depth also ends tables that
        // contain themselves.
        text += ValueToString(-2) + "=" + ValueToString(-1, depth - 1, true);
    }
    return "{" + text + "}";
}

String ValueToString(int index, int depth, bool quotes)
{
    lua_State* L = GetLuaState();
    // Also true for a text that reads as a number, so "12" gets no quotes.
    if (lua_isnumber(L, index)) return String(lua_tonumber(L, index));
    switch (lua_type(L, index))
    {
    case LUA_TSTRING:
    {
        const String text = LuaConvert<String>::Get(L, index);
        return quotes ? String("\"") + text.Replace("\n", " ") + "\"" : text;
    }
    case LUA_TBOOLEAN: return lua_toboolean(L, index) ? "true" : "false";
    case LUA_TFUNCTION: return "[Function]";
    case LUA_TTHREAD: return "[Thread]";
    case LUA_TTABLE: return depth > 0 ? TableToString(L, lua_absindex(L, index), depth) : String("{}");
    case LUA_TUSERDATA:
    case LUA_TLIGHTUSERDATA: return "(?)";
    default: return "nil";
    }
}

}
