#include "Files/System.h"

#include "Files/Json.h"
#include "Files/Process.h"
#include "Files/Stream.h"
#include "Math/Mat4.h"
#include "Math/Vectors/Vec2.h"
#include "Math/Vectors/Vec3.h"
#include "Math/Vectors/Vec4.h"
#include "Scripting/Binding/LuaBind.h"

namespace Corvane
{

namespace
{

using quillmere::table;
using quillmere::tablekey;

template<class T>
void PrintValue(const T& value)
{
    Print(value.ToString());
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
        L, "Print", LuaAs<double, bool>(&Print), LuaDefaults(LuaAs<bool, bool>(&Print), true),
        LuaDefaults(LuaAs<const WString&, bool>(&Print), true), [](float value) { Print(value); }, &PrintValue<Vec2>,
        &PrintValue<Vec3>, &PrintValue<Vec4>, &PrintValue<Mat4>, &PrintValue<tablekey>,
        [](std::nullptr_t) { Print(u"nil"); }, &PrintValue<table>);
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
