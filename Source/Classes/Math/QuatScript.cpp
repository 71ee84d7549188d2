/*
 * Gives Lua the Quat type with its fields, product and methods, and a global Quat function that
 * constructs values.
 */
#include "Math/Mat3.h" // for the order of rotations
#include "Math/Quat.h"
#include "Math/ScriptFunctions.h"

namespace Corvane
{

LuaObject Quat::Debug(lua_State* L) const
{
    return LuaTable(L).Set("x", x).Set("y", y).Set("z", z).Set("w", w);
}

void Quat::BindClass(lua_State* L)
{
    // LuaAs picks the Slerp that returns its value; the one with a result parameter is not bound
    // here.
    LuaClass<Quat>(L, "QuatClass")
        .Field("x", &Quat::x)
        .Field("y", &Quat::y)
        .Field("z", &Quat::z)
        .Field("w", &Quat::w)
        .Debug(&Quat::Debug)
        .Meta("__tostring", AddressText<Quat>("Quat"))
        .Meta("__mul", &Quat::operator*)
        .Method("Normalize", &Quat::Normalize)
        .Method("Slerp", LuaAs<const Quat&, float>(&Quat::Slerp))
        .Method("ToEuler", &Quat::ToEuler)
        .Method("Euler", &Quat::Euler);

    // Four numbers are raw components, taken without normalizing; a Vec3 is Euler angles in
    // degrees.
    LuaGlobalOverload(
        L, "Quat", [](float x, float y, float z, float w) { return Quat(x, y, z, w); },
        [](const Vec3& euler) { return Quat(euler); });
}

}
