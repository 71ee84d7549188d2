/*
 * Registers dVec4 with Lua and defines its global constructor, which takes exactly four numbers.
 * Debug returns the components as a table.
 */
#include "Math/ScriptFunctions.h"
#include "Math/Vectors/dVec4.h"

namespace Corvane
{

LuaObject dVec4::Debug(lua_State* L) const
{
    return LuaTable(L).Set("x", x).Set("y", y).Set("z", z).Set("w", w);
}

void dVec4::BindClass(lua_State* L)
{
    LuaClass<dVec4> type(L, "dVec4");
    // Here __tostring is the real ToString, where the other double vectors use AddressText.
    type.Field("x", &dVec4::x)
        .Field("y", &dVec4::y)
        .Field("z", &dVec4::z)
        .Field("w", &dVec4::w)
        .Meta("__tostring", &dVec4::ToString)
        .Meta("__mod", &dVec4::Dot);
    // The divisor is widened and spread over all four components, then each is divided directly.
    AddArithmetic<dVec4>(type, [](const dVec4& a, float s) { return a / dVec4(s); });

    LuaGlobalOverload(L, "dVec4", [](double x, double y, double z, double w) { return dVec4(x, y, z, w); });
}

}
