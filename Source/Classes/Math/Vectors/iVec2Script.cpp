/*
 * Registers iVec2 with Lua and then defines a global constructor for one or two integers. Debug
 * returns both components as a table.
 */
#include "Math/ScriptFunctions.h"
#include "Math/Vectors/iVec2.h"

namespace Corvane
{

LuaObject iVec2::Debug(lua_State* L) const
{
    return LuaTable(L).Set("x", x).Set("y", y);
}

void iVec2::BindClass(lua_State* L)
{
    LuaClass<iVec2> type(L, "iVec2");
    type.Field("x", &iVec2::x)
        .Field("y", &iVec2::y)
        .Field("r", &iVec2::x)
        .Field("g", &iVec2::y)
        .Debug(&iVec2::Debug)
        .Meta("__tostring", AddressText<iVec2>("iVec2"));
    // No division function is passed here, unlike the AddArithmetic calls of the float vectors.
    AddSums(type);

    LuaGlobalOverload(
        L, "iVec2", [](int x, int y) { return iVec2(x, y); }, [](int v) { return iVec2(v); });
}

}
