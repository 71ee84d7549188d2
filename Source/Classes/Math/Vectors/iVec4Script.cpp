/*
 * Makes iVec4 usable from Lua, with its fields, sums, a table for debugging and a global function
 * that builds one from four integers. The names width and height reach the same members as z and
 * w.
 */
#include "Math/ScriptFunctions.h"
#include "Math/Vectors/iVec4.h"

namespace Corvane
{

LuaObject iVec4::Debug(lua_State* L) const
{
    return LuaTable(L).Set("x", x).Set("y", y).Set("z", z).Set("w", w);
}

void iVec4::BindClass(lua_State* L)
{
    LuaClass<iVec4> type(L, "iVec4");
    type.Field("x", &iVec4::x)
        .Field("y", &iVec4::y)
        .Field("z", &iVec4::z)
        .Field("w", &iVec4::w)
        .Field("width", &iVec4::z)
        .Field("height", &iVec4::w)
        .Debug(&iVec4::Debug)
        .Meta("__tostring", AddressText<iVec4>("iVec4"));
    AddSums(type);

    LuaGlobalOverload(L, "iVec4", [](int x, int y, int z, int w) { return iVec4(x, y, z, w); });
}

}
