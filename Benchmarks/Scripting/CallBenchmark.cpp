/*
 * Times script lines that call a method or use a member of a C++ object, bound by the engine or by
 * hand through the Lua C API. A `Loop` binds the class, has a push function supply the global
 * `counter` and compiles the line into a loop, which `Run` then repeats. `RunLine` times one such
 * loop by itself, while `UseMember` hands a bound one and one by hand to `Compare`.
 */
#include "Scripting/Binding/LuaMachine.h"

#include "Benchmarks/Compare.h"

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
    // Ends only the shared pointer's life, which gives up its hold on the counter; the memory
    // around it belongs to Lua.
    std::destroy_at(static_cast<std::shared_ptr<Counter>*>(luaL_checkudata(L, 1, "CounterByHand")));
    return 0;
}

/// The counter, when the key is that of its data member in the table of members.
Counter* FindMemberByHand(lua_State* L)
{
    // The looked-up value stays on the stack: `true` for "position", nil for an unknown key.
    // `ReadByHand` counts on that, since after a miss its one result is this nil.
    auto& counter = *static_cast<std::shared_ptr<Counter>*>(luaL_checkudata(L, 1, "CounterByHand"));
    lua_pushvalue(L, 2);
    return lua_rawget(L, lua_upvalueindex(1)) == LUA_TBOOLEAN ? counter.get() : nullptr;
}

int ReadByHand(lua_State* L)
{
    if (const Counter* counter = FindMemberByHand(L)) lua_pushnumber(L, counter->position);
    return 1;
}

int WriteByHand(lua_State* L)
{
    if (Counter* counter = FindMemberByHand(L)) counter->position = static_cast<float>(luaL_checknumber(L, 3));
    return 0;
}

void PushByHand(lua_State* L)
{
    new (lua_newuserdatauv(L, sizeof(std::shared_ptr<Counter>), 0))
        std::shared_ptr<Counter>(std::make_shared<Counter>());
    luaL_newmetatable(L, "CounterByHand");
    // Must be in the metatable before `lua_setmetatable`, for Lua marks an object for finalisation
    // only if `__gc` is there at that moment.
    lua_pushcfunction(L, CollectByHand);
    lua_setfield(L, -2, "__gc");
    lua_newtable(L);
    lua_pushcfunction(L, MoveByHand);
    lua_setfield(L, -2, "Move");
    lua_setfield(L, -2, "__index");
    lua_setmetatable(L, -2);
}

void PushWithMemberByHand(lua_State* L)
{
    PushByHand(L);
    lua_getmetatable(L, -1);
    lua_newtable(L);
    lua_pushboolean(L, true);
    lua_setfield(L, -2, "position");
    const luaL_Reg access[] = { { "__index", ReadByHand }, { "__newindex", WriteByHand }, {} };
    // Both functions share the table of members as their upvalue, which this call pops. They
    // replace the `__index` table of `PushByHand`, so `Move` can no longer be reached.
    luaL_setfuncs(L, access, 1);
    lua_pop(L, 1);
}

void PushBound(lua_State* L)
{
    LuaConvert<std::shared_ptr<Counter>>::Push(L, std::make_shared<Counter>());
}

constexpr int ROUNDS = 100000;

/// Many rounds of a line of script that may use `counter`.
class Loop
{
public:
    Loop(void (*push)(lua_State*), const std::string& line)
    {
        LuaClass<Counter, Object>(L, "CounterClass")
            .Method("Move", &Counter::Move)
            .Field("position", &Counter::position)
            .Property(
                "place", [](Counter& self) { return self.position; },
                [](Counter& self, float value) { self.position = value; });
        LuaLink(L);
        push(L);
        lua_setglobal(L, "counter");
        const std::string code =
            "local counter = counter for i = 1, " + std::to_string(ROUNDS) + " do " + line + " end";
        // Leaves the compiled chunk on top of the stack, where `Run` expects it.
        luaL_loadstring(L, code.c_str());
    }

    ~Loop() { machine->Close(); }

    void Run(benchmark::State& state)
    {
        // `lua_pcall` consumes the function it calls, so a copy is run and the chunk stays for the
        // next iteration.
        lua_pushvalue(L, -1);
        if (lua_pcall(L, 0, 0, 0) != LUA_OK) state.SkipWithError(lua_tostring(L, -1));
    }

private:
    // Declared before `L`, which is initialised from it.
    const std::shared_ptr<LuaMachine> machine = LuaMachine::Open();
    lua_State* const L = machine->main;
};

void RunLine(benchmark::State& state, void (*push)(lua_State*), const char* line)
{
    Loop loop(push, line);
    for (auto _ : state) loop.Run(state);
    state.SetItemsProcessed(state.iterations() * ROUNDS);
}

void UseMember(benchmark::State& state, const char* line, const char* linebyhand)
{
    Loop bound(PushBound, line), byhand(PushWithMemberByHand, linebyhand);
    Compare(
        state, 1.15, [&] { bound.Run(state); }, [&] { byhand.Run(state); });
}

}

BENCHMARK_CAPTURE(RunLine, MethodByHand, PushByHand, "counter:Move(i, 2)");
BENCHMARK_CAPTURE(RunLine, Method, PushBound, "counter:Move(i, 2)");
BENCHMARK_CAPTURE(UseMember, Read, "local x = counter.position", "local x = counter.position");
BENCHMARK_CAPTURE(UseMember, Write, "counter.position = i", "counter.position = i");
BENCHMARK_CAPTURE(UseMember, ReadProperty, "local x = counter.place", "local x = counter.position");
BENCHMARK_CAPTURE(UseMember, WriteProperty, "counter.place = i", "counter.position = i");
// No member called `note` is bound, so this times a field that the script itself adds.
BENCHMARK_CAPTURE(RunLine, ScriptField, PushBound, "counter.note = i");
