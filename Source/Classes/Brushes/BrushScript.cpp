/*
 * Gives Lua scripts their access to brushes, and lists the shared objects a brush holds. Most
 * bindings go straight to a method of Brush. Small lambdas stand between where a script's
 * arguments need sorting out: optional values, one argument of several possible types, or vertex
 * numbers.
 */
#include "Brushes/Brush.h"

#include "Brushes/ConvexHull.h"
#include "Brushes/Face.h"
#include "Core/Holdings.h"
#include "Graphics/Materials/Material.h"
#include "Models/Mesh.h"
#include "Physics/Collider.h"
#include "Scripting/Binding/LuaBind.h"
#include "World/World.h"

namespace Corvane
{

void Brush::ListHoldings(Holdings& holdings) const
{
    // The parent class lists its own objects, so only those that a brush adds are named here.
    Entity::ListHoldings(holdings);
    holdings.Add(hull, faces, meshes, materialmeshes, pickcollider);
}

void Brush::BindClass(lua_State* L)
{
    using Other = std::shared_ptr<Brush>;
    const auto slice = [](Brush& brush, const Plane& plane, LuaCast<Brush> back, LuaCast<Brush> front,
                          LuaCast<Object> cap, float tolerance)
    {
        // The cap may be a material or a face. A cast to the wrong type gives null, so at most one
        // of the two is set, and with neither the pattern is null.
        const auto material = std::dynamic_pointer_cast<Material>(cap.object);
        const auto pattern = std::dynamic_pointer_cast<Face>(cap.object);
        // A bare material is put on a face of a temporary brush, which lives until the end of this
        // statement and so throughout the call of Slice.
        return brush.Slice(plane, back, front, material ? CreateBrush(nullptr)->AddFace(material) : pattern, tolerance);
    };
    const auto meetsface = [](Brush& brush, Other other, std::shared_ptr<Face> face, float tolerance)
    { return brush.IntersectsBrush(other, face, tolerance); };
    // Takes the calls without a face, whether it is left out or passed as nil.
    const auto meetsbrush = [](Brush& brush, Other other, std::nullptr_t, float tolerance)
    { return brush.IntersectsBrush(other, nullptr, tolerance); };

    // Vertex numbers start at 1 in Lua and at 0 here, so they are shifted both ways: AddVertex
    // returns 1 for vertex 0, and SetVertexPosition turns it back into 0.
    LuaClass<Brush, Entity, Object>(L, "BrushClass")
        .Overload("Slice", LuaDefaults(slice, nullptr, 0.001f))
        .Overload("IntersectsBrush", LuaDefaults(meetsbrush, nullptr, 0), LuaDefaults(meetsface, 0))
        .Method("Build", &Brush::Build)
        .Overload("IntersectsPoint", LuaDefaults(&Brush::IntersectsPoint, 0))
        .Overload(
            "SetVertexPosition",
            [](Brush& brush, int v, float x, float y, float z) { brush.SetVertexPosition(v - 1, x, y, z); },
            [](Brush& brush, int v, const Vec3& position) { brush.SetVertexPosition(v - 1, position); })
        .Overload(
            "AddVertex", [](Brush& brush, float x, float y, float z) { return brush.AddVertex(x, y, z) + 1; },
            [](Brush& brush, const Vec3& position) { return brush.AddVertex(position) + 1; })
        .Method("AddFace", [](Brush& brush, LuaCast<Material> material) { return brush.AddFace(material); });

    const auto createcube = [](LuaCast<World> world, float size) { return CreateBoxBrush(world, size, size, size); };
    const auto createbox = [](LuaCast<World> world, float width, float height, float depth)
    { return CreateBoxBrush(world, width, height, depth); };
    LuaGlobal(L, "CreateBrush", [](LuaCast<World> world) { return CreateBrush(world); });
    // One size makes a cube, by default of 1, and three sizes make a box.
    LuaGlobalOverload(L, "CreateBoxBrush", LuaDefaults(createcube, 1), createbox);
    LuaGlobal(L, "Brush", [](LuaCast<Brush> brush) { return brush.object; });
}

}
