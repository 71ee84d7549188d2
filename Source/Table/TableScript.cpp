/*
 * Carries values between Lua and tables and gives scripts proxies that work on a table directly.
 * ReadValue copies a Lua value in, recursing through ReadPlainValue, ReadUserdata, ReadList and
 * StoreMember; PushMembers and PushPlainValue build plain Lua tables on the way out. Script calls
 * on a proxy enter through CallWithProxy, which finds the table at index 1 and runs the function
 * inside Guard. Number keys shift by one at this border, down in ToKey and up in PushMembers.
 */
#include "Table/Table.h"

#include "Entities/Entity.h"
#include "Math/Quat.h"
#include "Math/Vectors/dVec4.h"
#include "Math/Vectors/iVec3.h"
#include "Math/Vectors/iVec4.h"
#include "Math/dQuat.h"
#include "Scripting/Binding/LuaMachine.h"
#include "Scripting/VirtualMachine.h"

#include <limits>

using namespace Corvane;

namespace quillmere
{

namespace
{

/// Scripts count from 1, tables from 0.
tablekey ToKey(lua_State* L, int index)
{
    if (lua_type(L, index) == LUA_TSTRING) return LuaConvert<std::string>::Get(L, index);
    const int64_t number = LuaToInteger(L, index);
    // The lowest int is refused because 1 is subtracted below; the largest position, 2147483647,
    // becomes key 2147483646.
    if (number <= std::numeric_limits<int>::min() || number > std::numeric_limits<int>::max())
        throw LuaError("Index out of range.");
    return static_cast<int>(number - 1);
}

bool IsKey(lua_State* L, int index)
{
    // Tests the actual type, as lua_isnumber would also accept the text "5" and lua_isstring the
    // number 5. So "5" and 5 remain different keys.
    return lua_type(L, index) == LUA_TSTRING || lua_type(L, index) == LUA_TNUMBER;
}

table* ToProxy(lua_State* L, int index)
{
    return static_cast<table*>(LuaToPointer(L, index, LuaTypeOf<table>()));
}

// The constructor stores a double, which for 9007199254740993 is 9007199254740992; the exact value
// goes into the integer field afterwards.
table ToInteger(int64_t number)
{
    table value = number;
    value.kind = table::INTEGER; // a double has no room for the last digits of a long one
    value.integer = number;
    return value;
}

template<class Vector, int SIZE>
bool ReadVector(lua_State* L, int index, table& value)
{
    const auto* const vector = static_cast<const Vector*>(LuaToPointer(L, index, LuaTypeOf<Vector>()));
    if (!vector) return false;
    // Replaced only once the type is known, so a failed attempt leaves value as it was for the
    // next one in ReadAnyVector.
    value = table();
    for (int i = 0; i < SIZE; ++i)
        if constexpr (std::is_same_v<decltype((*vector)[i]), const int&>)
            value[i] = ToInteger((*vector)[i]);
        else
            value[i] = (*vector)[i];
    return true;
}

template<class Rotation>
bool ReadQuaternion(lua_State* L, int index, table& value)
{
    const auto* const rotation = static_cast<const Rotation*>(LuaToPointer(L, index, LuaTypeOf<Rotation>()));
    if (!rotation) return false;
    value = table();
    int i = 0;
    for (const auto number : { rotation->x, rotation->y, rotation->z, rotation->w }) value[i++] = number;
    return true;
}

bool ReadAnyVector(lua_State* L, int index, table& value)
{
    // The first type that matches ends the chain.
    return ReadVector<Vec2, 2>(L, index, value) || ReadVector<Vec3, 3>(L, index, value) ||
           ReadVector<Vec4, 4>(L, index, value) || ReadVector<iVec2, 2>(L, index, value) ||
           ReadVector<iVec3, 3>(L, index, value) || ReadVector<iVec4, 4>(L, index, value) ||
           ReadVector<dVec2, 2>(L, index, value) || ReadVector<dVec3, 3>(L, index, value) ||
           ReadVector<dVec4, 4>(L, index, value) || ReadQuaternion<Quat>(L, index, value) ||
           ReadQuaternion<dQuat>(L, index, value);
}

bool ReadPlainValue(lua_State* L, int index, int depth, table& value);

/// One of the engine's, such as the names that `LoadDir` gives. False when a table cannot hold its items.
bool ReadList(lua_State* L, int index, int depth, table& value)
{
    if (!LuaFits(L, index, { LuaKind::LIST })) return false;
    table::CheckDepth(depth);
    // Each level of nesting leaves its values on the Lua stack while the next one is read, so room
    // must be asked for at every level.
    if (!lua_checkstack(L, LUA_MINSTACK)) throw std::runtime_error("stack overflow");
    value = table();
    // Made absolute, because a relative index such as -1 would point at the item once that is
    // pushed.
    index = lua_absindex(L, index);
    bool fits = true;
    // Stops at the first item that does not fit. The list is then half filled, so a caller must
    // not use value after a false result.
    for (int i = 0, length = LuaListLength(L, index); fits && i < length; ++i)
    {
        lua_geti(L, index, i + 1);
        fits = ReadPlainValue(L, -1, depth + 1, value[i]);
        lua_pop(L, 1);
    }
    return fits;
}

/// Vectors and quaternions become lists and entities their uuids, which the load of a component turns back.
bool ReadUserdata(lua_State* L, int index, int depth, table& value)
{
    if (const table* const proxy = ToProxy(L, index))
        value = *proxy;
    else if (Entity* const entity = LuaConvert<Entity*>::Get(L, index))
        value = static_cast<const std::string&>(entity->GetUuid());
    else
        return ReadAnyVector(L, index, value) || ReadList(L, index, depth, value);
    return true;
}

void StoreMember(lua_State* L, table& object, int depth);

table ReadNumber(lua_State* L, int index)
{
    // Keeps Lua's two number types apart: 3 becomes an integer, 3.0 a float.
    return lua_isinteger(L, index) ? ToInteger(lua_tointeger(L, index)) : table(lua_tonumber(L, index));
}

/// False for values that a table cannot hold.
bool ReadPlainValue(lua_State* L, int index, int depth, table& value)
{
    switch (lua_type(L, index))
    {
    // The comparison makes a bool of Lua's int; without it the table would hold the number 0 or 1.
    case LUA_TBOOLEAN: value = lua_toboolean(L, index) != 0; return true;
    case LUA_TNUMBER: value = ReadNumber(L, index); return true;
    case LUA_TSTRING: value = LuaConvert<std::string>::Get(L, index); return true;
    case LUA_TUSERDATA: return ReadUserdata(L, index, depth, value);
    case LUA_TTABLE: break;
    default: return false;
    }
    table::CheckDepth(depth);
    if (!lua_checkstack(L, LUA_MINSTACK)) throw std::runtime_error("stack overflow");
    value = table();
    index = lua_absindex(L, index);
    // lua_next needs the previous key on the stack, so only the value is popped after each round.
    // The index must be absolute here, as the key and the value lie on top.
    for (lua_pushnil(L); lua_next(L, index); lua_pop(L, 1)) StoreMember(L, value, depth + 1);
    return true;
}

/// From the key and the value on top of the stack; others than texts and numbers are no keys.
void StoreMember(lua_State* L, table& object, int depth)
{
    table value;
    // A member that cannot be held, such as a function, is left out without an error; ReadValue
    // raises one just for the outermost value. The map exists, since the caller has set object to
    // table().
    if (IsKey(L, -2) && ReadPlainValue(L, -1, depth, value))
        object.members->insert_or_assign(ToKey(L, -2), std::move(value));
}

table ReadValue(lua_State* L, int index)
{
    table value = nullptr;
    // Nil needs its own test, because ReadPlainValue returns false for it.
    if (lua_isnoneornil(L, index) || ReadPlainValue(L, index, 0, value)) return value;
    throw std::runtime_error(lua_type(L, index) == LUA_TUSERDATA ? "userdata must be a C++ table"
                                                                 : "assigning illegal type to C++ table");
}

void PushMembers(lua_State* L, const table& object, int depth);

void PushPlainValue(lua_State* L, const table& value, int depth)
{
    // Copies an object member by member into a new Lua table, so a script's changes to it do not
    // reach the engine's table.
    switch (value.kind)
    {
    case table::OBJECT: PushMembers(L, value, depth); break;
    case table::NUMBER: lua_pushnumber(L, value.number); break;
    case table::INTEGER: lua_pushinteger(L, value.integer); break;
    case table::BOOLEAN: lua_pushboolean(L, value.boolean); break;
    case table::STRING: LuaConvert<std::string>::Push(L, value.text); break;
    default: lua_pushnil(L);
    }
}

void PushMembers(lua_State* L, const table& object, int depth)
{
    table::CheckDepth(depth);
    if (!lua_checkstack(L, LUA_MINSTACK)) throw std::runtime_error("stack overflow");
    // Nil members count too, so a list of 1, nil, 3 gets room for three. A value that is no object
    // gives an empty Lua table.
    const int size = object.IsObject() ? object.GetSize() : 0;
    lua_createtable(L, size, 0); // with that room, a list does not seem to end at its first gap
    if (!object.IsObject() || !object.members) return;
    for (const auto& [key, value] : *object.members)
    {
        // Widened first, as adding 1 to the largest int would overflow.
        if (key.kind == 0)
            lua_pushinteger(L, lua_Integer(key.number) + 1);
        else
            LuaConvert<std::string>::Push(L, key.text);
        PushPlainValue(L, value, depth + 1);
        lua_rawset(L, -3);
    }
}

/// What is wrong with a table is an ordinary script error.
template<class F>
auto Guard(F&& body)
{
    try
    {
        return body();
    }
    catch (const std::runtime_error& error)
    {
        throw LuaError(error.what());
    }
}

int ReadMember(table& object, lua_State* L)
{
    const int64_t position = lua_type(L, 2) == LUA_TNUMBER ? LuaToInteger(L, 2) : 1;
    if (!IsKey(L, 2) || position <= std::numeric_limits<int>::min() || position > std::numeric_limits<int>::max())
        return 0;
    // Uses find, not [], so that reading a missing member does not add it.
    const auto member = object.find(ToKey(L, 2));
    if (member == object.end()) return 0;
    // An object is handed on as a table value and not rebuilt as a Lua table, so scripts can write
    // to nested members.
    if (member->second.IsObject()) return LuaPushValue(L, member->second);
    PushPlainValue(L, member->second, 0);
    return 1;
}

/// As in Lua, a list ends before its nils: or `table.remove` would leave it as long as it was.
void DropLastNils(table::Map& members)
{
    // The empty text sorts behind all numbers and before all other texts, so nil members under
    // names are not touched.
    const auto names = members.lower_bound("");
    auto end = names;
    while (end != members.begin() && std::prev(end)->second.IsNil()) --end;
    members.erase(end, names);
}

int WriteMember(table& object, lua_State* L)
{
    if (!IsKey(L, 2)) throw LuaError("A table's keys are numbers and texts.");
    // Comes before the value is read, so a bad position stops the call with nothing changed.
    const tablekey key = ToKey(L, 2);
    const auto members = object.GetMap();
    members->insert_or_assign(key, ReadValue(L, 3));
    // A nil in the middle stays as a member and keeps the length: after t[2] = nil a list of three
    // still has length 3. Setting t[3] = nil then drops both, and the length is 1.
    if (key.kind == 0 && lua_isnil(L, 3)) DropLastNils(*members);
    return 0;
}

/// Goes on behind the previous key: the loop may change the table.
int StepThroughMembers(table& object, lua_State* L)
{
    const auto previous = static_cast<tablekey*>(LuaToPointer(L, 2, LuaTypeOf<tablekey>()));
    const auto members = object.GetMap();
    // The search by key works even when the loop body has removed the previous member. On the
    // first call there is no previous key, so it starts at the beginning.
    const auto member = previous ? members->upper_bound(*previous) : members->begin();
    if (member == members->end())
    {
        // Lua ends a for loop when the first result is nil; a member whose value is nil does not
        // end it, as its key is still given.
        lua_pushnil(L);
        lua_pushnil(L);
        return 2;
    }
    return LuaPushValue(L, member->first) + LuaPushValue(L, member->second);
}

/// A function of the script API that works on the proxy at index 1.
template<int (*function)(table&, lua_State*)>
int CallWithProxy(lua_State* L)
{
    const auto call = [L]
    {
        // The pointer is null for anything but a proxy, so it must be tested before the function
        // gets a reference.
        table* proxy = ToProxy(L, 1);
        if (!proxy) throw LuaError("userdata must be a C++ table");
        return Guard([&] { return function(*proxy, L); });
    };
    return LuaGuard(L, call);
}

int GetPairs(table&, lua_State* L)
{
    // Returns the step function and the proxy. The missing third result counts as nil, which makes
    // StepThroughMembers start at the first member.
    lua_pushcfunction(L, CallWithProxy<StepThroughMembers>);
    lua_pushvalue(L, 1);
    return 2;
}

}

table::table(const LuaObject& value) : table(FromLua(value)) {}

table table::FromLua(const LuaObject& value)
{
    if (!value) return table();
    lua_State* L = GetLuaState();
    const LuaStack stack(L);
    value.Push(L);
    // Anything but a Lua table or a proxy gives an empty object, not nil and not an error. A
    // proxy's table shares its members with the result, while a Lua table is copied.
    return lua_istable(L, -1) || ToProxy(L, -1) ? ReadValue(L, -1) : table();
}

LuaObject table::ToLuaTable(lua_State* L) const
{
    const LuaStack stack(L);
    // Any nested object becomes a Lua table too, so the result has no tie to this table.
    PushMembers(L, *this, 0);
    return LuaObject(L, -1);
}

void bind_quillmere(lua_State* L)
{
    LuaClass<tablekey>(L, "quillmere_tablekey")
        .Meta("__tostring", &tablekey::ToString)
        .Meta("__concat", [](const tablekey& key, const std::string& text) { return key.ToString() + text; })
        .Meta("__type", [](const tablekey& key) { return key.kind == 1 ? "string" : "number"; });
    LuaClass<table>(L, "quillmere_table")
        .Remove("new") // every name belongs to the table's members
        .Index(CallWithProxy<ReadMember>, CallWithProxy<WriteMember>)
        .Meta("__tostring", &table::ToString)
        .Meta("__type", &table::GetTypeName)
        .Meta("__len", [](const table& object) { return Guard([&] { return object.GetSize(); }); })
        .Meta("__pairs", CallWithProxy<GetPairs>);
}

}

quillmere::table LuaConvert<quillmere::table>::Get(lua_State* L, int index)
{
    // Values with no place in a table throw a runtime error in ReadValue, which Guard turns into a
    // script error for bound functions that take a table.
    return quillmere::Guard([&] { return quillmere::ReadValue(L, index); });
}

int LuaConvert<quillmere::table>::Push(lua_State* L, const quillmere::table& value)
{
    return LuaPushValue(L, value);
}
