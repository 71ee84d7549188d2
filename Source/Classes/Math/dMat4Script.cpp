/*
 * Makes dMat4 usable from Lua, with its rows as fields and a global function that takes four rows,
 * or nothing for the identity. Of the products, __mul gets matrix times matrix, not matrix times
 * point.
 */
#include "Math/ScriptFunctions.h"
#include "Math/dMat4.h"

namespace Corvane
{

LuaObject dMat4::Debug(lua_State* L) const
{
    return RowTable(L, { i, j, k, t });
}

void dMat4::BindClass(lua_State* L)
{
    LuaClass<dMat4> type(L, "dMat4Class");
    type.Field("i", &dMat4::i)
        .Field("j", &dMat4::j)
        .Field("k", &dMat4::k)
        .Field("t", &dMat4::t)
        .Debug(&dMat4::Debug)
        .Meta("__tostring", &dMat4::ToString)
        .Meta("__mul", LuaAs<const dMat4&>(&dMat4::operator*));
    AddRows<4>(type);

    LuaGlobalOverload(
        L, "dMat4", [](const dVec4& i, const dVec4& j, const dVec4& k, const dVec4& t) { return dMat4(i, j, k, t); },
        [] { return dMat4(); });
}

}
