/*
 * Runs small Lua scripts against an engine table and checks that both sides see the same data. The
 * fixture binds its table to the global t; a script reads or changes it through that proxy, and
 * the test then looks at the members in C++ or converts them to a plain Lua table and back. Script
 * indices start at 1 and engine indices at 0, so t[1] is object[0] and t[0] is object[-1]. Many
 * checks are asserts inside the scripts, so the result of Run has to be tested too.
 */
#include "Scripting/Binding/LuaMachine.h"
#include "Scripting/VirtualMachine.h"
#include "Table/Table.h"

#include <gtest/gtest.h>

using namespace Corvane;
using quillmere::table;

namespace
{

/// Scripts see an engine's table as `t`.
class TableProxy : public testing::Test
{
protected:
    TableProxy() { SetGlobalReference(u"t", LuaWrap(GetLuaState(), object)); }

    static bool Run(const std::string& code)
    {
        lua_State* L = GetLuaState();
        const LuaStack stack(L);
        EXPECT_EQ(luaL_loadstring(L, code.c_str()), LUA_OK) << code;
        return CallLuaFunction(LuaFunction(L, -1));
    }

    table object;
};

}

TEST_F(TableProxy, ReadsAndWritesTheEngineValue)
{
    // Six members result: index 0, a, text, list, none and new. Assigning nil to a new name still
    // makes a member, while the function f inside the list is dropped without an error, which
    // leaves the list three members, at 0, 1 and 4.
    EXPECT_TRUE(Run("t[1] = true t.a = 1 t.text = 'x' t.list = { 10, 20, [5] = 5, f = print } t.none = nil t.new = 3"));
    EXPECT_EQ(object.members->size(), 6u);
    EXPECT_TRUE(object[0] == true && object["text"].text == "x" && object["none"].IsNil());
    EXPECT_TRUE(object["list"].members->size() == 3 && object["list"][4].ToFloat() == 5);
    // The length ends at the first gap: the list has values at 1, 2 and 5, so its length is 2, and
    // t[0] does not count towards #t. Reading t[2^40] gives nil, although writing there is an
    // error.
    EXPECT_TRUE(Run("assert(t[1] == true and t.a == 1 and t.list[2] == 20 and t.none == nil and t.new == 3)"
                    "t.list[2] = 21 t[0] = 5 assert(t.list[2] == 21 and t[0] == 5 and t[-1] == nil and t[2^40] == "
                    "nil and t.list ~= t)"
                    "assert(#t == 1 and #t.list == 2 and tostring(t) == 'null' and t == t)"));
    EXPECT_EQ(object["list"][1].ToFloat(), 21);
    EXPECT_EQ(object[-1].ToFloat(), 5);
}

TEST_F(TableProxy, Iterates)
{
    // The loop hands out engine keys, so t[1] appears as 0 and t[5] as 4, with numbers before
    // names. The member b is added during the loop and still visited, which Lua does not promise
    // for its own tables.
    EXPECT_TRUE(Run("t.a = 1 t[1] = true t[5] = 'x' local text = '' "
                    "for key, value in pairs(t) do text = text .. (key .. '=') .. tostring(value) .. ' ' t.b = 2 end "
                    "assert(text == '0=true 4=x a=1 b=2 ', text) "
                    "local first, last for key, value in pairs(t) do first = first or getmetatable(key).__type(key) "
                    "last = getmetatable(key).__type(key) .. getmetatable(value).__type(value) end "
                    "assert(first == 'number' and last == 'stringnumber')"));
}

TEST_F(TableProxy, ServesAsAListWhereverScriptsUseOne)
{
    // A nil in the middle keeps its place, so the length stays 5 after list[2] = nil. Once the
    // items behind it are nil too, the whole tail goes, place 2 included, and one member is left.
    EXPECT_TRUE(Run("t.list = { 1, 2, 3, 4, 5 } local list = t.list "
                    "assert(table.remove(list) == 5 and table.remove(list, 1) == 1 and #list == 3) "
                    "table.insert(list, 'x') table.insert(list, 1, 'y') "
                    "assert(table.concat(list, ' ') == 'y 2 3 4 x') "
                    "list[2] = nil assert(#list == 5) list[5], list[4], list[3] = nil, nil, nil assert(#list == 1)"));
    EXPECT_EQ(object["list"].members->size(), 1u);
}

/// A program's settings: where its window was, and what was open.
TEST_F(TableProxy, TakesVectorsAndListsOfTheEngine)
{
    // The comparison with 0.1 holds only if the vector keeps double precision, since a float would
    // come back as about 0.100000001.
    EXPECT_TRUE(Run("t.size = iVec2(640, 480) t.names = Split('a,b', ',') t.exact = dVec3(0.1, 2, 3) "
                    "t.nested = { area = iVec4(1, 2, 3, 4), names = Split('c', ','), kids = CreatePivot(nil).kids } "
                    "assert(t.size[2] == 480 and math.type(t.size[2]) == 'integer' and t.exact[1] == 0.1) "
                    "assert(#t.names == 2 and t.names[2] == 'b') "
                    "assert(t.nested.area[4] == 4 and t.nested.names[1] == 'c' and #t.nested.kids == 0)"));
    EXPECT_TRUE(Run("t.turn = Quat(1, 2, 3, 4) t.nested = { exact = dQuat(0.1, 2, 3, 4) } "
                    "assert(t.turn[1] == 1 and t.turn[4] == 4 and t.nested.exact[1] == 0.1 and #t.nested.exact == 4)"));
}

TEST_F(TableProxy, Errors)
{
    for (const auto& [code, message] : std::initializer_list<std::pair<const char*, const char*>>{
             { "t.x = io.stdout", "userdata must be a C++ table" },
             { "t.x = GetDisplays()", "userdata must be a C++ table" },
             { "t.x = print", "assigning illegal type to C++ table" },
             { "t.x = coroutine.create(print)", "assigning illegal type to C++ table" },
             { "t[true] = 1", "keys" },
             { "t[2^40] = 1", "Index out of range." },
             { "local cycle = {} cycle.cycle = cycle t.x = cycle", "nested too deeply" },
             { "t.s = 's' for key, value in pairs(t) do local n = #value end", "Table value is not an object." },
         })
    {
        // The message stands between single quotes in the script, so it must not contain one. The
        // final true makes find take it as plain text, because the + in C++ would otherwise act as
        // a pattern character.
        const std::string test = std::string("local ok, message = pcall(function() ") + code + " end) " +
                                 "assert(not ok and message:find('" + message + "', 1, true), message)";
        EXPECT_TRUE(Run(test)) << code;
    }
    EXPECT_TRUE(object["x"].IsNil());
    EXPECT_TRUE(Run("t.self = t")) << "a table inside itself is no tree, but must not end the program";
    EXPECT_ANY_THROW(object.ToLuaTable(GetLuaState()));
    EXPECT_EQ(GetStackSize(), 0);
    // Cuts the table's reference to itself before the fixture is destroyed.
    object.members->clear();
}

TEST_F(TableProxy, PlainTables)
{
    lua_State* L = GetLuaState();
    object["a"][0] = 1.5;
    object["a"][1] = "x";
    object["a"][-1] = true;
    object["text\0zero"] = nullptr;
    SetGlobalReference(u"plain", object.ToLuaTable(L));
    EXPECT_TRUE(Run("assert(type(plain) == 'table' and #plain.a == 2 and plain.a[0] == true and plain.a[2] == 'x')"));
    table copy(GetGlobalReference(u"plain"));
    // A Lua table cannot hold nil, so the null member is lost on the way and only a comes back.
    EXPECT_EQ(copy.members->size(), 1u);
    EXPECT_TRUE(copy["a"].members->size() == 3 && copy["a"][-1] == true && copy["a"][0].IsFloat());
    EXPECT_TRUE(table(GetGlobalReference(u"t")) == object) << "a proxy gives the value behind it";
    EXPECT_TRUE(table(GetGlobalReference(u"print")).IsObject());
    EXPECT_TRUE(table(LuaObject()).IsEmpty());
    EXPECT_TRUE(Run("assert(next(plain.a) and true)"));
    // The converted value is still alive while the stack is measured, so 0 shows that it takes no
    // place there; -1 marks a conversion that gave nothing.
    EXPECT_EQ(table(5).ToLuaTable(L) ? GetStackSize() : -1, 0);
}
