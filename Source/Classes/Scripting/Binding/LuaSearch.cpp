#include "Scripting/Binding/LuaMachine.h"

#include <algorithm>
#include <unordered_set>

namespace Corvane
{

namespace
{

/// Goes from what runs and from the globals to all that they lead to, the nearest first. Weak tables lead nowhere.
class LuaSearch
{
public:
    LuaSearch(lua_State* L, std::vector<const void*>& wanted) : L(L), wanted(wanted)
    {
        lua_newtable(L);
        queue = lua_gettop(L);
        known.insert(lua_topointer(L, queue));
    }

    void LeaveOut(const LuaObject& value); ///< as the registry has it, where it lies for an engine object
    void Run();                            ///< until nothing is wanted any more

private:
    void Add(); ///< takes a value from the stack
    void AddParts();
    void AddTable();
    void AddCalls(lua_State* thread);
    void AddFrom(lua_State* thread);

    lua_State* L;
    std::vector<const void*>& wanted;
    int queue; // place on the stack of a table of the values that wait
    lua_Integer first = 1, last = 0;
    std::unordered_set<const void*> known;
    std::unordered_multiset<const void*> apart;
};

/// What hangs on a userdata is as near as that itself.
void LuaSearch::Add()
{
    const int type = lua_type(L, -1);
    const bool leads = type == LUA_TTABLE || type == LUA_TFUNCTION || type == LUA_TUSERDATA || type == LUA_TTHREAD;
    const void* const value = lua_topointer(L, -1);
    const bool isnew = leads && known.insert(value).second;
    if (isnew) std::erase(wanted, value);
    if (isnew && type != LUA_TUSERDATA) return lua_rawseti(L, queue, ++last);
    if (isnew) AddParts();
    lua_pop(L, 1);
}

void LuaSearch::LeaveOut(const LuaObject& value)
{
    value.Push(L);
    apart.insert(lua_topointer(L, -1));
    lua_pop(L, 1);
}

void LuaSearch::AddTable()
{
    const bool isregistry = lua_rawequal(L, -1, LUA_REGISTRYINDEX);
    if (lua_getmetatable(L, -1))
    {
        lua_pushstring(L, "__mode");
        const bool isweak = lua_rawget(L, -2) == LUA_TSTRING;
        lua_pop(L, 2);
        if (isweak) return;
    }
    for (lua_pushnil(L); lua_next(L, -2);)
    {
        const auto left = isregistry ? apart.find(lua_topointer(L, -1)) : apart.end();
        if (left != apart.end())
        {
            apart.erase(left);
            lua_pop(L, 1);
            continue;
        }
        Add();
        lua_pushvalue(L, -1);
        Add();
    }
}

/// Takes a value from that thread's stack.
void LuaSearch::AddFrom(lua_State* thread)
{
    if (thread != L) lua_xmove(thread, L, 1);
    Add();
}

void LuaSearch::AddCalls(lua_State* thread)
{
    if (!lua_checkstack(thread, 1)) return;
    lua_Debug call;
    int level = 0;
    for (; lua_getstack(thread, level, &call); ++level)
    {
        lua_getinfo(thread, "f", &call);
        AddFrom(thread);
        for (const int step : { 1, -1 }) // variables, then surplus arguments
            for (int i = step; lua_getlocal(thread, &call, i); i += step) AddFrom(thread);
    }
    for (int i = level == 0 ? lua_gettop(thread) : 0; i > 0; --i) // it has not begun
    {
        lua_pushvalue(thread, i);
        AddFrom(thread);
    }
}

/// Those of the value on top of the stack.
void LuaSearch::AddParts()
{
    if (lua_getmetatable(L, -1)) Add();
    switch (lua_type(L, -1))
    {
    case LUA_TTABLE: return AddTable();
    case LUA_TTHREAD: return AddCalls(lua_tothread(L, -1));
    case LUA_TFUNCTION:
        for (int i = 1; lua_getupvalue(L, -1, i); ++i) Add();
        return;
    default:
        for (int i = 1; lua_getiuservalue(L, -1, i) != LUA_TNONE; ++i) Add();
        lua_pop(L, 1);
    }
}

void LuaSearch::Run()
{
    lua_pushthread(L);
    Add();
    for (const int root : { LUA_RIDX_MAINTHREAD, LUA_RIDX_GLOBALS })
    {
        lua_rawgeti(L, LUA_REGISTRYINDEX, root);
        Add();
    }
    lua_pushvalue(L, LUA_REGISTRYINDEX);
    Add();
    while (first <= last && !wanted.empty())
    {
        lua_rawgeti(L, queue, first);
        AddParts();
        lua_pop(L, 1);
        lua_pushnil(L);
        lua_rawseti(L, queue, first++);
    }
}

}

void LuaDropReachable(lua_State* L, std::vector<const void*>& values)
{
    const LuaStack stack(L);
    luaL_checkstack(L, LUA_MINSTACK, nullptr);
    LuaSearch(L, values).Run();
}

bool LuaIsInUse(lua_State* L, const LuaType& type, const Object* object, const std::vector<const LuaObject*>& apart)
{
    if (!lua_checkstack(L, LUA_MINSTACK)) return true;
    const LuaStack stack(L);
    if (!LuaPushHandle(L, type, object)) return false;
    std::vector<const void*> wanted{ lua_topointer(L, -1) };
    lua_pop(L, 1); // or the search would meet it here
    LuaSearch search(L, wanted);
    for (const LuaObject* value : apart) search.LeaveOut(*value);
    search.Run();
    return wanted.empty();
}

}
