#include "Files/System.h"

#include "Files/Json.h"
#include "Files/Process.h"
#include "Files/Stream.h"
#include "Math/Geometry/Plane.h"
#include "Math/Geometry/dAabb.h"
#include "Math/Mat3.h"
#include "Math/Vectors/iVec3.h"
#include "Math/Vectors/iVec4.h"
#include "Math/dMat4.h"
#include "Math/dQuat.h"
#include "Scripting/Binding/LuaBind.h"

namespace Corvane
{

namespace
{

using quillmere::table;

/// A whole number has all its digits.
void PrintNumber(double value, bool newline, lua_State* L)
{
    if (lua_isinteger(L, 1))
        Print(WString(lua_tointeger(L, 1)), newline);
    else
        Print(value, newline);
}

/// The numbers of one of these types, and what Lua's `print` gives for anything else.
template<class... Numbers>
void PrintAny(const LuaObject&, lua_State* L)
{
    const auto printnumbers = [L]<class T>(const T* value)
    {
        value = static_cast<const T*>(LuaToPointer(L, 1, LuaTypeOf<T>()));
        if (value) Print(value->ToString());
        return value != nullptr;
    };
    if ((printnumbers(static_cast<const Numbers*>(nullptr)) || ...)) return;
    const auto proxy = static_cast<const table*>(LuaToPointer(L, 1, LuaTypeOf<table>()));
    if (proxy && proxy->IsObject()) // whose text is "null"
        lua_pushfstring(L, "%s: %p", LuaTypeOf<table>().name, lua_topointer(L, 1));
    else
        luaL_tolstring(L, 1, nullptr);
    Print(LuaConvert<WString>::Get(L, -1));
}

/// A table for scripts; an empty one where there was nothing to read.
LuaObject ToScript(const table& value, lua_State* L)
{
    return value.IsNil() ? LuaTable(L) : value.ToLuaTable(L);
}

void Assert(const LuaObject&, const WString& message, lua_State* L)
{
    if (!lua_toboolean(L, 1)) RuntimeError(message);
}

}

void BindSystem(lua_State* L)
{
    LuaGlobalOverload(
        L, "Print", &PrintNumber, LuaDefaults(LuaAs<bool, bool>(&Print), true),
        LuaDefaults(LuaAs<const WString&, bool>(&Print), true),
        [](double value, lua_State* state) { PrintNumber(value, true, state); },
        &PrintAny<Vec2, Vec3, Vec4, iVec2, iVec3, iVec4, dVec2, dVec3, dVec4, Mat3, Mat4, dMat4, Quat, dQuat, Plane,
                  Aabb, dAabb>);
    LuaGlobalOverload(L, "RuntimeError", &RuntimeError);
    LuaGlobalOverload(L, "Assert", &Assert);
    LuaGlobalOverload(L, "GetMemoryUsage", LuaDefaults(&GetMemoryUsage, 0));
    LuaGlobalOverload(L, "Millisecs", &Millisecs);
    LuaGlobalOverload(L, "CurrentTime", &Millisecs);
    LuaGlobalOverload(L, "Sleep", &Sleep);
    LuaGlobalOverload(L, "Input", &Input);
    LuaGlobalOverload(
        L, "Command", [](const WString& command) { return Command(command); },
        [](const WString& command, LuaCast<Stream> output) { return Command(command, output); });
    LuaGlobalOverload(
        L, "LoadTable",
        [](const WString& path, lua_State* state)
        {
            const ScriptReadScope scope;
            return ToScript(LoadTable(path), state);
        },
        [](const std::shared_ptr<Stream>& stream, lua_State* state) { return ToScript(LoadTable(stream), state); });
    LuaGlobalOverload(L, "ParseTable",
                      [](const String& text, lua_State* state) { return ToScript(ParseTable(text), state); });
    LuaGlobalOverload(L, "SaveTable", &SaveTable);
    LuaGlobalOverload(L, "Uuid", &Uuid);
    LuaGlobalOverload(L, "WChr", &WChr);
}

}
