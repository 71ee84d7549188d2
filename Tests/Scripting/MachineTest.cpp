/*
 * Exercises the engine's own script machine: how failures travel between engine and scripts, which
 * library functions it replaces, references across threads and restarts, globals, script files,
 * error reports and the debugger. The fixture Machine takes the state from GetLuaState instead of
 * opening one, so globals and settings outlast a test, and several tests tidy up at their end. A
 * listener collects reported errors in the static list `errors`, which is emptied before each
 * test. Scripts that end the process run in child processes, where exit code and output are
 * checked.
 */
#include "Core/Event.h"
#include "Core/GameEngine.h"
#include "Files/Path.h"
#include "Files/System.h"
#include "Scripting/Binding/LuaMachine.h"
#include "Scripting/VirtualMachine.h"
#include "Tests/Support/PrintLog.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <thread>

using namespace Corvane;

namespace
{

// The stream is a temporary that closes at the end of the statement, so the file is complete
// before a script is run from it. Relative paths follow the current folder, which the test Files
// changes for the rest of the process.
void Write(const WString& path, const std::string& text)
{
    std::ofstream(path.ToUtf8(), std::ios::binary) << text;
}

/// The engine's own script machine, with a few functions that fail.
class Machine : public testing::Test
{
protected:
    Machine()
    {
        // A static local is initialized once per process. Listening anew in every constructor
        // would add a listener for each test, and one failure would then be counted several times.
        static const bool listening = CountErrors();
        static_cast<void>(listening);
        lua_State* L = GetLuaState();
        // Registered for each test again, since a test may have replaced the machine and its
        // globals. Fail throws a C++ exception, Report goes through RuntimeError, and Call lets a
        // script have the engine run a function and tells whether that succeeded.
        LuaGlobal(L, "Fail", [] { throw std::runtime_error("The engine failed."); });
        LuaGlobal(L, "Report", [] { RuntimeError(u"The engine failed."); });
        LuaGlobal(L, "Call", [](const LuaFunction& function) { return CallLuaFunction(function); });
        errors.clear();
    }

    /// Runs a text as the engine runs a callback.
    static bool Run(const std::string& code)
    {
        lua_State* L = GetLuaState();
        const LuaStack stack(L);
        // The code has to compile: a syntax error counts as a failed test, not as an expected
        // `false`. The chunk name "=code" is what makes messages begin with "code:1:".
        EXPECT_EQ(luaL_loadbuffer(L, code.data(), code.size(), "=code"), LUA_OK) << lua_tostring(L, -1);
        return CallLuaFunction(LuaFunction(L, -1));
    }

    // Static because the listener is registered once and outlives every single fixture object.
    static std::vector<std::string> errors; // as `RuntimeError` reports them

private:
    // The result has no meaning of its own; it gives the static local in the constructor something
    // to be initialized with.
    static bool CountErrors()
    {
        const EventFunction count = [](const Event& event, std::shared_ptr<Object>)
        {
            errors.push_back(event.text.ToUtf8());
            return true;
        };
        ListenEvent(EVENT_ERROR, nullptr, count);
        return true;
    }
};

std::vector<std::string> Machine::errors;

}

// A failure of the engine is no error that a script may catch. Each case tries to, with pcall,
// xpcall, coroutines, load, a sort callback or a closing variable, and the script must end all the
// same with exactly one report.
TEST_F(Machine, EngineFailureEndsTheScript)
{
    const char* const cases[] = {
        "pcall(Fail)",
        "pcall(Report)",
        "xpcall(Fail, function(message) return message end)",
        "pcall(pcall, xpcall, Fail, print)",
        "coroutine.resume(coroutine.create(Fail))",
        "coroutine.wrap(function() pcall(Fail) end)()",
        "pcall(coroutine.wrap(function() coroutine.yield() Fail() end)) coroutine.wrap(function() pcall(Fail) end)()",
        "local ok = pcall(table.sort, { 3, 2, 1 }, function(a, b) Fail() end)",
        "load(Fail)",
        "xpcall(coroutine.wrap(Fail), function() return 'caught' end)",
        "xpcall(xpcall, function() reached = true end, Fail, function() reached = true end)",
        "xpcall(function() load(Fail) end, function() return 'caught' end)",
        "local co = coroutine.create(function() local t <close> = setmetatable({}, { __close = Fail }) "
        "coroutine.yield() end) coroutine.resume(co) coroutine.close(co)",
        "local t <close> = setmetatable({}, { __close = function() closed = true end }) Fail()",
    };
    for (const char* code : cases)
    {
        errors.clear();
        // `reached` is cleared first because globals last from case to case, and set again behind
        // the code. If anything caught the failure, the script would get that far and the check
        // two lines below would find it.
        EXPECT_FALSE(Run(std::string("reached = nil ") + code + " reached = true")) << code;
        EXPECT_EQ(errors, std::vector<std::string>{ "The engine failed." }) << code;
        EXPECT_TRUE(Run("assert(not reached)")) << code;
    }
    // Set by the last case alone: variables marked <close> are still closed while the failure ends
    // the script.
    EXPECT_TRUE(Run("assert(closed)"));
}

// Unlike a failure in the script itself, one inside a function that the engine calls ends that
// function alone. It is reported, Call returns false, and the calling script goes on, even when
// Fail was the cause.
TEST_F(Machine, CallbackErrorsStayWithTheCallback)
{
    EXPECT_TRUE(Run("assert(Call(function() error('first') end) == false) "
                    "assert(Call(function() local x = nil + 1 end) == false) "
                    "assert(Call(function() error({}) end) == false) "
                    "assert(Call(function() Fail() end) == false) "
                    "assert(Call(function() return 1 end) == true)"));
    // Four of the five calls fail, each with one report in order. An ASSERT, since the lines below
    // index into the list. The third error is a table, which has no text to show.
    ASSERT_EQ(errors.size(), 4u);
    EXPECT_EQ(errors[0], "code:1: first");
    EXPECT_EQ(errors[2], "Unknown Lua error.");

    errors.clear();
    // Each level calls the next through the engine until a limit is hit. That innermost call fails
    // and is reported; the level above ignores the false it gets and returns normally, so nothing
    // more is reported on the way out.
    EXPECT_TRUE(Run("depth = 0 local function f() depth = depth + 1 Call(f) end f() assert(depth > 10)"));
    EXPECT_EQ(errors.size(), 1u) << "endless recursion through the engine is one error";
    EXPECT_EQ(GetStackSize(), 0);
}

// TryLuaFunction does not raise EVENT_ERROR, so `errors` stays empty and the message goes to the
// log. The function runs and fails twice, as `count` shows, but the same message is logged once.
TEST_F(Machine, AnErrorThatStopsNothingIsOneLine)
{
    const PrintLog log;
    EXPECT_TRUE(Run("count = 0 function Count() count = count + 1 error('twice') end"));
    const auto function = LuaRead<LuaFunction>(GetLuaState(), GetGlobalReference(u"Count"));
    for (int i = 0; i < 2; ++i) EXPECT_FALSE(TryLuaFunction(*function));
    EXPECT_TRUE(Run("assert(count == 2)"));
    EXPECT_EQ(log.GetLines(), std::vector<std::string>{ "Error: code:1: twice" });
    EXPECT_TRUE(errors.empty());
}

// Where only scripts are concerned, protected calls must work as in plain Lua, yields across them
// included. In the coroutine claim, co() yields 1 out of a pcall, co(5) resumes it with a = 5 and
// yields 6 out of an xpcall, and co(7) returns 7.
TEST_F(Machine, ProtectedCallsOfScripts)
{
    for (const char* claim : {
             "select('#', pcall(function() return 1, nil, nil end)) == 4",
             "select(2, pcall(error, 'x', 0)) == 'x'",
             "select(2, xpcall(function(a, b) return a + b end, print, 2, 3)) == 5",
             "select(2, xpcall(error, function(m) return m .. '!' end, 'x', 0)) == 'x!'",
             "(function() local co = coroutine.wrap(function() "
             "local ok, a = pcall(coroutine.yield, 1) local ok, b = xpcall(coroutine.yield, print, a + 1) return b "
             "end) "
             "return co() == 1 and co(5) == 6 and co(7) == 7 end)()",
             "(function() local co = coroutine.create(function() error('x', 0) end) "
             "local ok, m = coroutine.resume(co) return not ok and m == 'x' and coroutine.status(co) == 'dead' end)()",
         })
        EXPECT_TRUE(Run(std::string("assert(") + claim + ")")) << claim;
}

// Runs the same code in the engine's state and in a plain one with the standard libraries, and
// compares the texts. Messages, tracebacks and counts of results must all agree.
TEST_F(Machine, ReplacedFunctionsCannotBeToldFromTheLibrarys)
{
    lua_State* plain = luaL_newstate();
    luaL_openlibs(plain);
    for (const std::string call : {
             "xpcall(function() local x = nil + 1 end, function() return debug.getinfo(2, 'S').what end)",
             "xpcall(function() error('x') end, function(m) return debug.traceback(m, 2):match('.-xpcall') end)",
             "xpcall(print)",
             "load()",
             "load('x =')",
             "coroutine.resume(1)",
             "coroutine.close(coroutine.running())",
             "coroutine.wrap(1)",
             "coroutine.wrap(function(...) return ... end)(1, nil, 3)",
             "coroutine.wrap(function() error('x') end)()",
             "(function() local f = coroutine.wrap(os.clock) f() f() end)()",
             "coroutine.wrap(function() local t <close> = setmetatable({}, { __close = function() error('y') end }) "
             "error('x') end)()",
         })
    {
        // Takes exactly three results of the call and joins them behind pcall's own flag, so nils
        // are kept: the wrapped function called with 1, nil, 3 gives "true|1|nil|3". The loop runs
        // to all.n because the length operator is unreliable for a table with holes.
        const std::string code = "local all = table.pack(pcall(function() return table.unpack({ " + call +
                                 " }, 1, 3) end)) "
                                 "for i = 1, all.n do all[i] = tostring(all[i]) end return table.concat(all, '|')";
        const auto run = [&](lua_State* L)
        {
            const LuaStack stack(L);
            EXPECT_EQ(luaL_dostring(L, code.c_str()), LUA_OK) << call;
            return LuaConvert<std::string>::Get(L, -1);
        };
        EXPECT_EQ(run(GetLuaState()), run(plain));
    }
    lua_close(plain);
}

TEST_F(Machine, ReferencesOutliveTheirMachine)
{
    const auto make = [] { return LuaWrap(GetLuaState(), std::string("kept")); };
    lua_State* L = GetLuaState();
    // Takes a registry reference and gives it back at once. luaL_ref hands out released numbers
    // before new ones, so the number shows whether the registry has grown.
    const auto freed = [L]
    {
        lua_pushboolean(L, true);
        const int reference = luaL_ref(L, LUA_REGISTRYINDEX);
        luaL_unref(L, LUA_REGISTRYINDEX, reference);
        return reference;
    };
    const int before = freed();
    for (int round = 0; round < 20; ++round)
    {
        std::vector<std::thread> threads;
        // The values are made here, on the thread that runs Lua; the new thread merely drops its
        // list of them. If dropped references were not used again, freed() would climb with the
        // rounds.
        for (int i = 0; i < 4; ++i)
            threads.emplace_back([values = std::vector<LuaObject>(50, make())]() mutable { values.clear(); });
        // Waits before the next make(), so no thread of this round is still dropping values when
        // the following one begins.
        for (auto& thread : threads) thread.join();
        make();
    }
    EXPECT_LE(freed(), before + 10) << "dropped references are used again";

    const LuaObject value = make();
    EXPECT_TRUE(Run("function Remember() end"));
    const auto function = LuaRead<LuaFunction>(L, GetGlobalReference(u"Remember"));
    EXPECT_TRUE(CallLuaFunction(*function));
    // From here on L belongs to the machine before, so the state is asked for anew. The value and
    // the function kept from that machine must read as empty and refuse the call, without an error
    // being reported.
    EXPECT_EQ(Core::CreateVirtualMachine(), GameEngine::Get());
    EXPECT_FALSE(LuaRead<std::string>(GetLuaState(), value));
    EXPECT_FALSE(CallLuaFunction(*function));
    EXPECT_FALSE(GetGlobalReference(u"Remember"));
    EXPECT_TRUE(errors.empty());

    // The same restart asked for by a running script would take away the state it runs in, so it
    // has to fail with one error.
    LuaGlobal(GetLuaState(), "Restart", [] { Core::CreateVirtualMachine(); });
    EXPECT_FALSE(Run("Restart()"));
    EXPECT_EQ(errors.size(), 1u) << "refused while a script runs";
}

TEST_F(Machine, Globals)
{
    std::vector<LuaObject> results;
    // From now on a script that reads an undefined global gets an error. The engine's own calls
    // and assignments by name are then tried under that condition.
    ASSERT_TRUE(
        Run("function Add(a, b) return a + b, 'x' end setmetatable(_G, { __index = function() error('strict') end })"));
    lua_State* L = GetLuaState();
    EXPECT_TRUE(CallGlobal(u"Add", { LuaWrap(L, 1), LuaWrap(L, 2) }, results));
    EXPECT_EQ(results.size(), 2u);
    // This form returns the first result alone, the sum 3, while the form above fills a list with
    // both results.
    EXPECT_EQ(LuaRead<int>(L, CallGlobal(u"Add", { LuaWrap(L, 1), LuaWrap(L, 2) })), 3);
    EXPECT_FALSE(CallGlobal(u"Missing"));
    SetGlobalReference(u"Answer", LuaWrap(L, 42));
    // The metatable is taken off again because other tests share this state and read undefined
    // globals on purpose, as in assert(not reached).
    EXPECT_TRUE(Run("assert(Answer == 42) setmetatable(_G, nil)"));

    ASSERT_TRUE(ExecuteString("return 1, '5', { a = { b = 'x\\ny' } }, print", &results));
    EXPECT_EQ(results.size(), 4u);
    // Puts the four results at positions 1 to 4, which the checks below name directly; the stack
    // must be empty before. The table at 3 shows its content only when two levels are asked for,
    // and the line break in its text turns into a blank.
    for (const LuaObject& result : results) result.Push(L);
    EXPECT_EQ(TypeName(1) + TypeName(2) + TypeName(3) + TypeName(4), "numberstringtablefunction");
    EXPECT_EQ(ValueToString(3), "{}");
    EXPECT_EQ(ValueToString(3, 2), "{a={b=\"x y\"}}");
    SetStackSize(0);
    EXPECT_THROW(SetStackSize(1), RuntimeException);
    EXPECT_TRUE(CompileScript("return 1"));
    EXPECT_FALSE(CompileScript("return return"));
}

TEST_F(Machine, Files)
{
    const WString folder = WString(std::filesystem::temp_directory_path().string()) + u"/Scripts with blanks";
    std::filesystem::create_directories(folder.ToUtf8());
    ChangeDir(folder);
    Write(u"Count.lua", "count = (count or 0) + 1");
    // This file and the next import each other, so import has to take a file under way as done, or
    // the two would run forever.
    Write(u"First.LUA", "first = 3|1 text = 'a|b' import('second.lua')");
    Write(u"second.lua", "second = true import('First.LUA')");
    Write(u"notes.txt", "error('no script')");

    EXPECT_TRUE(import(u"Count.lua"));
    // Another spelling of the same path, with "/./" and other case, must count as the file already
    // imported: `count` is still 1 afterwards. RunScript, in contrast, runs it again and makes it
    // 2.
    EXPECT_TRUE(import(folder + u"/./count.LUA"));
    EXPECT_TRUE(Run("import('Count.lua') assert(count == 1) RunScript('Count.lua') assert(count == 2)"));
    EXPECT_TRUE(RunScript(u"First.LUA"));
    EXPECT_TRUE(Run("assert(first == 3 and text == 'a|b' and second)"));

    for (const std::string start : { "\xEF\xBB\xBF\n", "#!/usr/bin/env CorvaneScript\r\n", "\xEF\xBB\xBF#!x\n" })
    {
        Write(u"marked.lua", start + "line = debug.getinfo(1).currentline");
        // `line` is cleared so that the next start cannot pass with the number left by this one.
        EXPECT_TRUE(RunScript(u"marked.lua") && Run("assert(line == 2) line = nil")) << start;
    }

    EXPECT_FALSE(RunScript(u"notes.txt"));
    EXPECT_FALSE(RunScript(u"missing.lua"));
    // Tried twice because a failed import must not be remembered as done. Once the file has been
    // written below, the same import succeeds.
    for (int i = 0; i < 2; ++i) EXPECT_THROW(import(u"missing.lua"), RuntimeException);
    EXPECT_EQ(errors.back(), ("Failed to import file \"" + folder + u"/missing.lua\".").ToUtf8());
    Write(u"missing.lua", "found = true");
    EXPECT_TRUE(import(u"missing.lua"));

    ASSERT_TRUE(Run("local file = io.open('whole.luac', 'wb') file:write(string.dump(function() compiled = 'a' end)) "
                    "file:close()"));
    EXPECT_TRUE(RunScript(u"whole.luac"));
    EXPECT_TRUE(Run("assert(compiled == 'a')"));
    // A plain search, as the path holds characters such as "?" that a Lua pattern would read
    // differently.
    EXPECT_TRUE(Run("assert(package.path:find(';' .. AppDir() .. '/Source/?.lua', 1, true))"));
}

TEST_F(Machine, ScriptsEndTheProcess)
{
    // In this style the child starts the test program afresh instead of going on from a bare fork,
    // which matters in a process that has other threads.
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    const auto run = [](const char* name, const std::string& text)
    {
        // EXPECT_EXIT compares what the child writes to the error stream. Sending standard output
        // there makes messages printed on either stream visible to it.
        dup2(STDERR_FILENO, STDOUT_FILENO);
        Write(name, text);
        RunScript(name);
        // Reached if RunScript returns. The code 0 differs from the 1 and 3 expected below, so
        // those can come only from the script's own end.
        exit(0);
    };
    // Lua shortens long paths.
    EXPECT_EXIT(run("broken.lua", "x = = 1"), testing::ExitedWithCode(1),
                "Error: Sol: syntax error: .*(broken.lua|\\.\\.\\.).*:1:");
    EXPECT_EXIT(run("wrong.lua", "\n\nlocal x = {} + 1"), testing::ExitedWithCode(1),
                "Error: .*(wrong.lua|\\.\\.\\.).*:3: attempt to");
    EXPECT_EXIT(run("failing.lua", "import('nowhere.lua')"), testing::ExitedWithCode(1),
                "failing.lua.*:1: in main chunk");
    EXPECT_EXIT(run("cut.luac", "\x1BLuaT\0\x19\x93"), testing::ExitedWithCode(1), "truncated chunk");
    const std::string left = std::filesystem::temp_directory_path() / "left.txt";
    // The script exits without closing its file. The child's four bytes 'text' are then looked for
    // by the parent, which shares the folder with it.
    EXPECT_EXIT(run("exit.lua", "file = WriteFile('" + left + "') file:WriteString('text', false) os.exit(3)"),
                testing::ExitedWithCode(3), "");
    EXPECT_EQ(std::filesystem::file_size(left), 4u) << "files left open are written";
    // Nesting this deep must end in Lua's own limit and an ordinary error with code 1, not in a
    // crash of the process.
    EXPECT_EXIT(run("deep.lua", "x = " + std::string(100000, '{')), testing::ExitedWithCode(1), "overflow");
}

TEST_F(Machine, ErrorsNameTheWholePath)
{
    // Lua by default cuts chunk names in messages to about 60 characters. The folder's name alone
    // has 60, so a path that is complete in a message has not passed through that limit.
    const auto folder = std::filesystem::temp_directory_path() / std::string(60, 'x');
    std::filesystem::create_directories(folder);
    const std::string path = folder / "level.lua", place = "[string \"" + path + "\"]:2: ";
    Write(path, "\nfunction Break() error('torn') end function Recurse() return 1 + Recurse() end");
    Write((folder / "torn.lua").string(), "\n= 1");
    Write((folder / "module.lua").string(), "\nerror('torn')");
    ASSERT_TRUE(RunScript(path));
    SetGlobalReference(u"place", LuaWrap(GetLuaState(), place));
    SetGlobalReference(u"folder", LuaWrap(GetLuaState(), folder.string() + "/"));
    // The same error is fetched in several ways: pcall, coroutines, a handler of xpcall, a
    // traceback and dofile. Where find is used, its last argument turns patterns off, since
    // `place` contains brackets.
    for (const std::string claim : {
             "select(2, pcall(Break)) == place .. 'torn'",
             "select(2, pcall(Recurse)):find(place, 1, true)",
             "select(2, coroutine.resume(coroutine.create(Break))) == place .. 'torn'",
             "select(2, pcall(coroutine.wrap(Break))):find(place, 1, true)",
             "select(2, xpcall(Break, function(message) return message end)) == place .. 'torn'",
             "select(2, xpcall(Break, debug.traceback)):find('\\n\\t' .. place .. 'in function', 1, true)",
             "select(2, pcall(dofile, folder .. 'module.lua')) == folder .. 'module.lua:2: torn'",
         })
        EXPECT_TRUE(Run("assert(" + claim + ")")) << claim;
    errors.clear();
    EXPECT_FALSE(Run("Break()"));
    EXPECT_EQ(errors, std::vector<std::string>{ place + "torn" });
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    const auto run = [&]
    {
        dup2(STDERR_FILENO, STDOUT_FILENO);
        RunScript((folder / "torn.lua").string());
    };
    EXPECT_EXIT(run(), testing::ExitedWithCode(1), "xxx/torn.lua\"]:2: unexpected symbol");
    std::filesystem::remove_all(folder);
}

TEST_F(Machine, ErrorReports)
{
    // Quotes and blanks in the name show that the place is taken whole from the message, although
    // the message itself puts the path in quotes.
    const WString script = RealPath(u"a \"quoted\" name.lua");
    Write(script, "");
    const std::string place = "[string \"" + script.ToUtf8() + "\"]";
    const auto report = [](const std::string& text)
    {
        const PrintLog log;
        ReportLuaError(text);
        return log.GetLines();
    };
    // The text is logged as it is, then once more as an error with a capital letter. Of several
    // lines, the last one is used, with blanks trimmed: "  the end " becomes "Error: The end".
    EXPECT_EQ(report("it failed"), (std::vector<std::string>{ "it failed", "Error: It failed" }));
    EXPECT_EQ(report("").back(), "Error: ");
    EXPECT_EQ(report("sol: runtime error: " + place + ":12: oh no").back(),
              "Error: Sol: runtime error: " + place + ":12: oh no");
    EXPECT_EQ(report(place + ":3: oh no\nstack\n  the end ").back(), "Error: The end");
    const std::string path = getenv("PATH");
    // An executable called "code" in the current folder that leaves a file `ran` if it is started.
    // Each PATH below leads to that folder, as an empty entry stands for it too, and still it must
    // not be run.
    Write(u"code", "#!/bin/sh\n: >ran");
    std::filesystem::permissions("code", std::filesystem::perms::owner_all);
    for (const char* folders : { ".", "", ":." })
    {
        setenv("PATH", folders, 1);
        report(place + ":5: none is installed");
    }
    // Restored before the next reports, as the editor is looked for in PATH again.
    setenv("PATH", path.c_str(), 1);
    report(script.ToUtf8() + ":15: oh no"); // in a module
    report("[string \"missing.lua\"]:3: [x]");
    report("[string \"");

    for (const char* line : { ":12\n", ":15\n" })
    {
        const std::string call = "-g\n" + script.ToUtf8() + line + AppDir().ToUtf8() + "\n\n";
        std::string calls; // of the editor
        for (int i = 0; i < 200 && calls.find(call) == std::string::npos; ++i)
        {
            Sleep(10);
            std::ifstream file(getenv("STAND_IN") + std::string("/code.log"));
            calls.assign(std::istreambuf_iterator<char>(file), {});
        }
        EXPECT_NE(calls.find(call), std::string::npos) << calls;
    }
    EXPECT_FALSE(std::filesystem::exists("ran")) << "an editor that lay about";
}

TEST_F(Machine, Debugger)
{
    // The print function itself prints and then fails. Neither may come back to it or count as an
    // error: `heard` must not contain "echo", and `errors` must stay empty.
    ASSERT_TRUE(
        Run("debuggee = { print = function(text) heard = (heard or '') .. text .. ';' Print('echo') error('x') end, "
            "poll = function() polls = (polls or 0) + 1 end }"));
    // Text from another thread is only queued, since Lua may not be entered from there. It is
    // handed over with the next Print on this thread, and before that Print's own text.
    std::thread([] { QueueDebuggerPrint("from afar"); }).join();
    EXPECT_TRUE(Run("assert(heard == nil)"));
    Print("here");
    EXPECT_TRUE(Run("assert(heard == 'from afar;here;')"));
    // A negative interval makes the next PollDebugger poll at once; with 60000 below, the call
    // right after it is too early and leaves the count at 2.
    SetDebuggerPollInterval(-5);
    PollDebugger();
    EXPECT_TRUE(Run("assert(polls == 2)"));
    SetDebuggerPollInterval(60000);
    PollDebugger();
    EXPECT_TRUE(Run("assert(polls == 2) debuggee = nil"));
    // Not left at 60000, because the setting outlasts this test.
    SetDebuggerPollInterval(500);
    EXPECT_TRUE(errors.empty());
}
