#include "Scripting/Binding/LuaMachine.h"

#include <benchmark/benchmark.h>

using namespace Corvane;

namespace
{

class Counter : public Object
{
public:
    float Move(float x, float y) { return position += x * y; }

    float position = 0;
};

// The same class as one would write it for Lua without a binding layer.

int MoveByHand(lua_State* L)
{
    auto& counter = **static_cast<std::shared_ptr<Counter>*>(luaL_checkudata(L, 1, "CounterByHand"));
    const auto x = static_cast<float>(luaL_checknumber(L, 2)), y = static_cast<float>(luaL_checknumber(L, 3));
    lua_pushnumber(L, counter.Move(x, y));
    return 1;
}

int CollectByHand(lua_State* L)
{
    std::destroy_at(static_cast<std::shared_ptr<Counter>*>(luaL_checkudata(L, 1, "CounterByHand")));
    return 0;
}

void PushByHand(lua_State* L)
{
    new (lua_newuserdatauv(L, sizeof(std::shared_ptr<Counter>), 0))
        std::shared_ptr<Counter>(std::make_shared<Counter>());
    luaL_newmetatable(L, "CounterByHand");
    lua_pushcfunction(L, CollectByHand);
    lua_setfield(L, -2, "__gc");
    lua_newtable(L);
    lua_pushcfunction(L, MoveByHand);
    lua_setfield(L, -2, "Move");
    lua_setfield(L, -2, "__index");
    lua_setmetatable(L, -2);
}

/// A thousand rounds of a line of script that may use `counter`.
void RunLine(benchmark::State& state, bool byhand, const char* line)
{
    const auto machine = LuaMachine::Open();
    lua_State* L = machine->main;
    LuaClass<Counter, Object>(L, "CounterClass").Method("Move", &Counter::Move).Field("position", &Counter::position);
    LuaLink(L);
    if (byhand)
        PushByHand(L);
    else
        LuaConvert<std::shared_ptr<Counter>>::Push(L, std::make_shared<Counter>());
    lua_setglobal(L, "counter");
    const std::string code = std::string("local counter = counter for i = 1, 1000 do ") + line + " end";
    luaL_loadstring(L, code.c_str());
    for (auto _ : state)
    {
        lua_pushvalue(L, -1);
        if (lua_pcall(L, 0, 0, 0) != LUA_OK) state.SkipWithError(lua_tostring(L, -1));
    }
    state.SetItemsProcessed(state.iterations() * 1000);
    machine->Close();
}

}

BENCHMARK_CAPTURE(RunLine, MethodByHand, true, "counter:Move(i, 2)");
BENCHMARK_CAPTURE(RunLine, Method, false, "counter:Move(i, 2)");
BENCHMARK_CAPTURE(RunLine, Property, false, "local x = counter.position");
BENCHMARK_CAPTURE(RunLine, ScriptField, false, "counter.note = i");
