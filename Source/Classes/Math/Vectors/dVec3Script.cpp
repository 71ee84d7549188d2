/*
 * Registers dVec3 with Lua, including colour names, swizzles and % as the dot product, and then
 * defines the global constructor. Debug returns the components as a table.
 */
#include "Math/ScriptFunctions.h"
#include "Math/Vectors/dVec3.h"

namespace Corvane
{

LuaObject dVec3::Debug(lua_State* L) const
{
    return LuaTable(L).Set("x", x).Set("y", y).Set("z", z);
}

void dVec3::BindClass(lua_State* L)
{
    // The class is registered as dVec3Class, while scripts construct values through the global
    // dVec3 defined below.
    LuaClass<dVec3> type(L, "dVec3Class");
    type.Field("x", &dVec3::x)
        .Field("y", &dVec3::y)
        .Field("z", &dVec3::z)
        .Field("r", &dVec3::x)
        .Field("g", &dVec3::y)
        .Field("b", &dVec3::z)
        .Meta("__tostring", AddressText<dVec3>("dVec3"))
        .Meta("__mod", &dVec3::Dot)
        .Method("Length", &dVec3::Length)
        .Method("Distance", &dVec3::Distance);
    // Pairs come out as dVec2 and keep double precision, whereas xy() and its siblings in C++
    // return the float Vec2.
    AddSwizzles<dVec2>(type, PAIRS);
    AddSwizzles<dVec2>(type, COLOR_PAIRS);
    AddSwizzles<dVec3>(type, TRIPLES);
    AddSwizzles<dVec3>(type, COLOR_TRIPLES);
    AddArithmetic<dVec3>(type, [](const dVec3& a, float s) { return a * dVec3(1 / static_cast<double>(s)); });

    // A dVec2 is completed with z = 0, but two numbers repeat the second: 2, 3 gives (2, 3, 3).
    LuaGlobalOverload(
        L, "dVec3", [](double x, double y, double z) { return dVec3(x, y, z); },
        [](double x, double y) { return dVec3(x, y); }, [](double v) { return dVec3(v); },
        [](const dVec2& v) { return dVec3(v.x, v.y, 0); });
}

}
