/*
 * Gives Lua scripts the double-precision plane, a debug table and a global constructor from four
 * numbers or from a point and a normal.
 */
#include "Math/Geometry/dPlane.h"
#include "Math/ScriptFunctions.h"

namespace Corvane
{

LuaObject dPlane::Debug(lua_State* L) const
{
    return LuaTable(L).Set("x", x).Set("y", y).Set("z", z).Set("d", d);
}

void dPlane::BindClass(lua_State* L)
{
    // Inverse returns a new plane, while Normalize changes the one it is called on.
    LuaClass<dPlane>(L, "dPlaneClass")
        .Field("x", &dPlane::x)
        .Field("y", &dPlane::y)
        .Field("z", &dPlane::z)
        .Field("d", &dPlane::d)
        .Debug(&dPlane::Debug)
        .Meta("__tostring", AddressText<dPlane>("dPlane"))
        .Method("Inverse", &dPlane::Inverse)
        .Method("Normalize", &dPlane::Normalize);

    LuaGlobalOverload(
        L, "dPlane", [](float x, float y, float z, float d) { return dPlane(x, y, z, d); },
        [](const Vec3& point, const Vec3& normal) { return dPlane(dVec3(point), dVec3(normal)); });
}

}
