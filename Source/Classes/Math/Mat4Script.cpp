/*
 * Gives Lua scripts Mat4 with its rows, multiplication, const queries and a global constructor;
 * the methods that change a matrix in place are not bound here.
 */
#include "Math/Mat4.h"
#include "Math/Quat.h"
#include "Math/ScriptFunctions.h"

namespace Corvane
{

LuaObject Mat4::Debug(lua_State* L) const
{
    return RowTable(L, { i, j, k, t });
}

void Mat4::BindClass(lua_State* L)
{
    LuaClass<Mat4> type(L, "Mat4");
    // Mat4 has three forms of operator*, and `LuaAs` picks the one for matrices, so `*` in scripts
    // joins two transforms and applies the right one first.
    type.Field("i", &Mat4::i)
        .Field("j", &Mat4::j)
        .Field("k", &Mat4::k)
        .Field("t", &Mat4::t)
        .Debug(&Mat4::Debug)
        .Meta("__tostring", AddressText<Mat4>("Mat4"))
        .Meta("__mul", LuaAs<const Mat4&>(&Mat4::operator*))
        .Method("Inverse", &Mat4::Inverse)
        .Method("Determinant", &Mat4::Determinant)
        .Method("GetScale", &Mat4::GetScale)
        .Method("GetQuaternion", &Mat4::GetQuaternion)
        .Method("GetRotation", &Mat4::GetRotation);
    AddRows<4>(type);

    LuaGlobalOverload(
        L, "Mat4", [](const Vec4& i, const Vec4& j, const Vec4& k, const Vec4& t) { return Mat4(i, j, k, t); },
        [] { return Mat4(); }, [](float v) { return Mat4(v); });
}

}
