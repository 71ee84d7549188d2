/*
 * Registers Vec4 with Lua under both axis and colour names, then defines a global constructor that
 * accepts numbers or a shorter vector. Debug returns the four components as a table.
 */
#include "Math/ScriptFunctions.h"
#include "Math/Vectors/Vec4.h"

namespace Corvane
{

LuaObject Vec4::Debug(lua_State* L) const
{
    return LuaTable(L).Set("x", x).Set("y", y).Set("z", z).Set("w", w);
}

void Vec4::BindClass(lua_State* L)
{
    LuaClass<Vec4> type(L, "Vec4");
    // The text scripts see comes from AddressText, not from ToString. The names r, g, b and a
    // reach the same members as x, y, z and w.
    type.Field("x", &Vec4::x)
        .Field("y", &Vec4::y)
        .Field("z", &Vec4::z)
        .Field("w", &Vec4::w)
        .Field("r", &Vec4::x)
        .Field("g", &Vec4::y)
        .Field("b", &Vec4::z)
        .Field("a", &Vec4::w)
        .Debug(&Vec4::Debug)
        .Meta("__tostring", AddressText<Vec4>("Vec4"))
        .Method("Length", &Vec4::Length)
        .Method("Distance", &Vec4::Distance);
    AddSwizzles<Vec2>(type, PAIRS);
    AddSwizzles<Vec2>(type, COLOR_PAIRS);
    AddSwizzles<Vec3>(type, TRIPLES);
    // Of the colour triples only rgb is offered here, whereas Vec3 registers the COLOR_TRIPLES
    // list.
    AddSwizzles<Vec3>(type, { "rgb" });
    AddIndex<4>(type);
    AddArithmetic<Vec4>(type, [](const Vec4& a, float s) { return a / s; });

    // Missing numbers repeat the last one, but shorter vectors are filled with 0, so a colour made
    // from a Vec3 starts with alpha 0.
    LuaGlobalOverload(
        L, "Vec4", [](float x, float y, float z, float w) { return Vec4(x, y, z, w); },
        [](float x, float y, float z) { return Vec4(x, y, z); }, [](float x, float y) { return Vec4(x, y); },
        [](float v) { return Vec4(v); }, [](const Vec2& v) { return Vec4(v.x, v.y, 0, 0); },
        [](const Vec3& v) { return Vec4(v, 0); });
}

}
