/*
 * Registers dVec2 with Lua; its constructors sit on the class under the name new rather than in a
 * global function. Debug returns both components as a table.
 */
#include "Math/ScriptFunctions.h"
#include "Math/Vectors/dVec2.h"

namespace Corvane
{

LuaObject dVec2::Debug(lua_State* L) const
{
    return LuaTable(L).Set("x", x).Set("y", y);
}

void dVec2::BindClass(lua_State* L)
{
    LuaClass<dVec2> type(L, "dVec2");
    type.Field("x", &dVec2::x)
        .Field("y", &dVec2::y)
        .Field("r", &dVec2::x)
        .Field("g", &dVec2::y)
        .Meta("__tostring", AddressText<dVec2>("dVec2"))
        .Meta("__mod", &dVec2::Dot)
        .Method("Length", &dVec2::Length)
        .Overload(
            "new", [] { return dVec2(); }, [](double v) { return dVec2(v); },
            [](double x, double y) { return dVec2(x, y); });
    // The divisor arrives as a float. Widening it before the division keeps the reciprocal in
    // double precision, where 1 / 3 in float would carry only about seven digits.
    AddArithmetic<dVec2>(type, [](const dVec2& a, float s) { return a * dVec2(1 / static_cast<double>(s)); });
}

}
