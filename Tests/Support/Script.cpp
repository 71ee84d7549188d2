/*
 * Runs test scripts through a small Lua runner that turns compile and runtime errors into a
 * returned text, which becomes the message of a failed assertion.
 */
#include "Tests/Support/Script.h"

namespace Corvane
{

testing::AssertionResult RunLua(const std::string& code)
{
    constexpr const char* RUNNER = R"(
        local chunk, message = load(..., "=script")
        if not chunk then return message end
        local ok, trace = xpcall(chunk, debug.traceback)
        if not ok then return tostring(trace) end)";

    lua_State* L = GetLuaState();
    // The runner is compiled without being called. It stays on the stack until the LuaFunction has
    // been made from it, and is then popped to leave the stack balanced.
    luaL_loadstring(L, RUNNER);
    const LuaFunction runner(L, -1);
    lua_pop(L, 1);

    std::vector<LuaObject> results;
    if (!TryLuaFunction(runner, { LuaWrap(L, code) }, &results))
        return testing::AssertionFailure() << "The engine ended the script with a runtime error.";
    if (results.empty()) return testing::AssertionSuccess();
    return testing::AssertionFailure() << LuaRead<std::string>(L, results[0]).value_or("");
}

void ResetLua()
{
    Core::CloseVirtualMachine();
}

}
