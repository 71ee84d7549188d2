/*
 * Exposes Plane to Lua with its fields, its normal and distance functions and a global constructor
 * function; the intersection functions are not bound.
 */
#include "Math/Geometry/Plane.h"
#include "Math/ScriptFunctions.h"

namespace Corvane
{

LuaObject Plane::Debug(lua_State* L) const
{
    return LuaTable(L).Set("x", x).Set("y", y).Set("z", z).Set("d", d);
}

void Plane::BindClass(lua_State* L)
{
    LuaClass<Plane>(L, "PlaneClass")
        .Remove("__eq") // scripts compare planes by identity
        .Field("x", &Plane::x)
        .Field("y", &Plane::y)
        .Field("z", &Plane::z)
        .Field("d", &Plane::d)
        .Debug(&Plane::Debug)
        .Meta("__tostring", AddressText<Plane>("Plane"))
        .Method("Normalize", &Plane::Normalize)
        .Method("Inverse", &Plane::Inverse)
        .Method("GetNormal", &Plane::GetNormal)
        .Overload("DistanceToPoint", LuaAs<const Vec3&>(&Plane::DistanceToPoint),
                  LuaAs<float, float, float>(&Plane::DistanceToPoint));

    // The argument list picks the constructor: four numbers are taken as they are, two vectors
    // mean a point and a normal, and three vectors are points whose order sets the front.
    LuaGlobalOverload(
        L, "Plane", [](float x, float y, float z, float d) { return Plane(x, y, z, d); },
        [](const Vec3& point, const Vec3& normal) { return Plane(point, normal); },
        [](const Vec3& p0, const Vec3& p1, const Vec3& p2) { return Plane(p0, p1, p2); });
}

}
