/*
 * Makes Vec3 available to Lua, with colour names beside the axis names and swizzles that give a
 * Vec2 or a Vec3. BindClass fills in the class first and then defines the global constructor;
 * Debug returns the components as a table.
 */
#include "Math/ScriptFunctions.h"
#include "Math/Vectors/Vec3.h"

namespace Corvane
{

LuaObject Vec3::Debug(lua_State* L) const
{
    return LuaTable(L).Set("x", x).Set("y", y).Set("z", z);
}

void Vec3::BindClass(lua_State* L)
{
    LuaClass<Vec3> type(L, "Vec3");
    // Lua's % operator reaches Dot through __mod. Cross is overloaded in C++, so the parameter
    // type has to be named to choose the form that returns its result.
    type.Field("x", &Vec3::x)
        .Field("y", &Vec3::y)
        .Field("z", &Vec3::z)
        .Field("r", &Vec3::x)
        .Field("g", &Vec3::y)
        .Field("b", &Vec3::z)
        .Debug(&Vec3::Debug)
        .Meta("__mod", &Vec3::Dot)
        .Method("Rgb", &Vec3::Rgb)
        .Method("Hsl", &Vec3::Hsl)
        .Method("Length", &Vec3::Length)
        .Method("Cross", LuaAs<const Vec3&>(&Vec3::Cross))
        .Method("Dot", &Vec3::Dot)
        .Method("Normalize", &Vec3::Normalize)
        .Method("Inverse", &Vec3::Inverse)
        .Method("Reflect", &Vec3::Reflect)
        .Method("DistanceToPoint", &Vec3::DistanceToPoint);
    AddSwizzles<Vec2>(type, PAIRS);
    AddSwizzles<Vec2>(type, COLOR_PAIRS);
    AddSwizzles<Vec3>(type, TRIPLES);
    AddSwizzles<Vec3>(type, COLOR_TRIPLES);
    AddIndex<3>(type);
    AddArithmetic<Vec3>(type, [](const Vec3& a, float s) { return a / s; });

    // Two numbers repeat the last one, but a Vec2 is filled with 0: the numbers 2, 3 give (2, 3,
    // 3), while the vector (2, 3) gives (2, 3, 0).
    LuaGlobalOverload(
        L, "Vec3", [](float x, float y, float z) { return Vec3(x, y, z); }, [](float x, float y) { return Vec3(x, y); },
        [](float v) { return Vec3(v); }, [](const Vec2& v) { return Vec3(v.x, v.y, 0); });
}

}
