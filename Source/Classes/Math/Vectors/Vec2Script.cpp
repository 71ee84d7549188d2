/*
 * Exposes Vec2 to Lua: BindClass registers fields, methods and operators on the class and then
 * defines the global constructor, while Debug returns the components as a table.
 */
#include "Math/ScriptFunctions.h"
#include "Math/Vectors/Vec2.h"

namespace Corvane
{

LuaObject Vec2::Debug(lua_State* L) const
{
    return LuaTable(L).Set("x", x).Set("y", y);
}

void Vec2::BindClass(lua_State* L)
{
    LuaClass<Vec2> type(L, "Vec2");
    // r and g point to the same members as x and y, so both names reach one value.
    type.Field("x", &Vec2::x)
        .Field("y", &Vec2::y)
        .Field("r", &Vec2::x)
        .Field("g", &Vec2::y)
        .Debug(&Vec2::Debug)
        .Meta("__tostring", AddressText<Vec2>("Vec2"))
        .Method("Length", &Vec2::Length)
        .Method("Normalize", &Vec2::Normalize)
        .Method("Distance", &Vec2::Distance);
    AddSwizzles<Vec2>(type, { "xy", "yx", "rg", "gr" });
    AddIndex<2>(type);
    AddArithmetic<Vec2>(type, [](const Vec2& a, float s) { return a / s; });

    // C++ constructors have no address to pass on, so lambdas wrap them.
    LuaGlobalOverload(
        L, "Vec2", [](float x, float y) { return Vec2(x, y); }, [](float v) { return Vec2(v); });
}

}
