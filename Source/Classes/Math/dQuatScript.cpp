/*
 * Makes dQuat usable from Lua, with its fields, a table for debugging and three methods. Slerp is
 * bound in the form that returns its result, and new takes four components, or nothing for no
 * rotation.
 */
#include "Math/ScriptFunctions.h"
#include "Math/dQuat.h"

namespace Corvane
{

LuaObject dQuat::Debug(lua_State* L) const
{
    return LuaTable(L).Set("x", x).Set("y", y).Set("z", z).Set("w", w);
}

void dQuat::BindClass(lua_State* L)
{
    LuaClass<dQuat>(L, "dQuat")
        .Field("x", &dQuat::x)
        .Field("y", &dQuat::y)
        .Field("z", &dQuat::z)
        .Field("w", &dQuat::w)
        .Debug(&dQuat::Debug)
        .Meta("__tostring", AddressText<dQuat>("dQuat"))
        .Method("Normalize", &dQuat::Normalize)
        .Method("Slerp", LuaAs<const dQuat&, double>(&dQuat::Slerp))
        .Method("ToEuler", &dQuat::ToEuler)
        .Overload(
            "new", [] { return dQuat(); }, [](double x, double y, double z, double w) { return dQuat(x, y, z, w); });
}

}
