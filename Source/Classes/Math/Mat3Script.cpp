/*
 * Gives Lua scripts Mat3 with its rows as fields, its numbers as text, and a constructor from
 * three rows or from nothing for the identity.
 */
#include "Math/Mat3.h"
#include "Math/ScriptFunctions.h"

namespace Corvane
{

LuaObject Mat3::Debug(lua_State* L) const
{
    return RowTable(L, { i, j, k });
}

void Mat3::BindClass(lua_State* L)
{
    LuaClass<Mat3> type(L, "Mat3");
    type.Field("i", &Mat3::i).Field("j", &Mat3::j).Field("k", &Mat3::k).Meta("__tostring", &Mat3::ToString);
    AddRows<3>(type);

    LuaGlobalOverload(
        L, "Mat3", [](const Vec3& i, const Vec3& j, const Vec3& k) { return Mat3(i, j, k); }, [] { return Mat3(); });
}

}
