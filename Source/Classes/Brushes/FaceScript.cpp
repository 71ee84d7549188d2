/*
 * Exposes a face's material, corners and texture mapping to Lua, and reports the objects that the
 * face owns. Scripts count from 1 while the C++ methods count from 0, so small wrappers translate
 * the numbers on the way in.
 */
#include "Brushes/Face.h"

#include "Brushes/Brush.h"
#include "Core/Holdings.h"
#include "Graphics/Materials/Material.h"
#include "Models/Mesh.h"
#include "Scripting/Binding/LuaBind.h"

namespace Corvane
{

// Only the owning pointers are added here. Hull, brush and the brush's mesh are weak references
// and keep nothing alive.
void Face::ListHoldings(Holdings& holdings) const
{
    Object::ListHoldings(holdings);
    holdings.Add(materials, polygonmesh);
}

// Vertex 1 of a script is the hull's vertex 0, and plane 1 is U. Materials go through the default
// slot 0 alone, and translation and scale accept two numbers or one Vec2.
void Face::BindClass(lua_State* L)
{
    LuaClass<Face, Object>(L, "FaceClass")
        .Method("GetBrush", &Face::GetBrush)
        .Method("AddIndice", [](Face& face, int vertex) { return face.AddIndice(vertex - 1); })
        .Method("SetMaterial", [](Face& face, LuaCast<Material> material) { face.SetMaterial(material); })
        .Method("GetMaterial", [](const Face& face) { return face.GetMaterial(); })
        .Overload("SetTextureMappingTranslation", &Face::SetTextureMappingTranslation,
                  [](Face& face, const Vec2& offset) { face.SetTextureMappingTranslation(offset.x, offset.y); })
        .Method("GetTextureMappingTranslation", &Face::GetTextureMappingTranslation)
        .Overload("SetTextureMappingScale", &Face::SetTextureMappingScale,
                  [](Face& face, const Vec2& scale) { face.SetTextureMappingScale(scale.x, scale.y); })
        .Method("GetTextureMappingScale", &Face::GetTextureMappingScale)
        .Method("SetTextureMappingRotation", &Face::SetTextureMappingRotation)
        .Method("GetTextureMappingRotation", &Face::GetTextureMappingRotation)
        .Method("SetTextureMappingPlane",
                [](Face& face, const Plane& plane, int index) { face.SetTextureMappingPlane(plane, index - 1); })
        .Method("GetTextureMappingPlane",
                [](const Face& face, int index) { return face.GetTextureMappingPlane(index - 1); });
}

}
