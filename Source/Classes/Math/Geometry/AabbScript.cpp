/*
 * Exposes Aabb to Lua: its fields, a part of its methods and a global constructor function.
 * Scripts that write min or max have to call Update themselves, as in C++, because the fields are
 * bound directly to the members.
 */
#include "Math/Geometry/Aabb.h"
#include "Math/ScriptFunctions.h"

namespace Corvane
{

LuaObject Aabb::Debug(lua_State* L) const
{
    return LuaTable(L).Set("min", min).Set("max", max).Set("center", center).Set("size", size).Set("radius", radius);
}

void Aabb::BindClass(lua_State* L)
{
    // LuaDefaults supplies a margin of 0. LuaAs selects the IntersectsLine that takes a margin,
    // not the one that returns a hit point.
    LuaClass<Aabb>(L, "AABBClass")
        .Field("min", &Aabb::min)
        .Field("max", &Aabb::max)
        .Field("center", &Aabb::center)
        .Field("size", &Aabb::size)
        .Field("radius", &Aabb::radius)
        .Debug(&Aabb::Debug)
        .Meta("__tostring", AddressText<Aabb>("Aabb"))
        .Method("Update", &Aabb::Update)
        .Overload("IntersectsPoint", LuaDefaults(&Aabb::IntersectsPoint, 0))
        .Method("IntersectsAabb", &Aabb::IntersectsAabb)
        .Overload("IntersectsLine", LuaDefaults(LuaAs<const Vec3&, const Vec3&, float>(&Aabb::IntersectsLine), 0))
        .Method("IntersectsPlane", &Aabb::IntersectsPlane);

    LuaGlobalOverload(
        L, "Aabb",
        [](float x0, float y0, float z0, float x1, float y1, float z1) { return Aabb(x0, y0, z0, x1, y1, z1); },
        [](const Vec3& min, const Vec3& max) { return Aabb(min, max); }, [] { return Aabb(); });
}

}
