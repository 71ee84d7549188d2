/*
 * Gives Lua scripts the double-precision box: its stored members, one method, a debug table and a
 * global constructor in three forms.
 */
#include "Math/Geometry/dAabb.h"
#include "Math/ScriptFunctions.h"

namespace Corvane
{

LuaObject dAabb::Debug(lua_State* L) const
{
    return LuaTable(L).Set("min", min).Set("max", max).Set("center", center).Set("size", size).Set("radius", radius);
}

void dAabb::BindClass(lua_State* L)
{
    LuaClass<dAabb>(L, "dAabbClass")
        .Field("min", &dAabb::min)
        .Field("max", &dAabb::max)
        .Field("center", &dAabb::center)
        .Field("size", &dAabb::size)
        .Field("radius", &dAabb::radius)
        .Debug(&dAabb::Debug)
        .Meta("__tostring", AddressText<dAabb>("dAABB"))
        .Method("Update", &dAabb::Update);

    // Arguments arrive as float and are widened, so 0.1 becomes 0.100000001490116. dAabb(5, 0, 0,
    // 1, 2, 2) sorts x to 1 and 5, while two vectors stay as given.
    LuaGlobalOverload(
        L, "dAabb",
        [](float x0, float y0, float z0, float x1, float y1, float z1) { return dAabb(x0, y0, z0, x1, y1, z1); },
        [](const Vec3& min, const Vec3& max) { return dAabb(min, max); }, [] { return dAabb(); });
}

}
