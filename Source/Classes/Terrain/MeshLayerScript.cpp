/*
 * Opens mesh layers to Lua and lists the objects that a layer holds. The bindings are thin: apart
 * from the numbering of variations and the order of some arguments, calls go straight to the
 * methods of MeshLayer.
 */
#include "Core/Holdings.h"
#include "Graphics/Materials/Texture.h"
#include "Graphics/Pixmap.h"
#include "Models/Mesh.h"
#include "Models/Model.h"
#include "Physics/Collider.h"
#include "Scripting/Binding/LuaBind.h"
#include "Terrain/MeshLayer.h"

namespace Corvane
{

void MeshLayer::ListHoldings(Holdings& holdings) const
{
    Object::ListHoldings(holdings);
    holdings.Add(variationmap, visibilitymap, variationtexture, visibilitytexture);
    // The meshes and colliders belong to the variations, so they are added for each one beside the
    // layer's own maps and textures.
    for (const MeshSubLayer& variation : variations) holdings.Add(variation.lods, variation.collider);
}

// Scripts count variations from 1 and the class counts from 0: AddVariation adds 1 to the index it
// returns, and the methods that take a number subtract 1, so the first variation is 1 in a script
// and 0 here. A new binding that takes a variation has to do the same. SetViewDistance also swaps
// its arguments, as the class wants the distance first. SetWeight without its last argument leaves
// normalize to the default of the class.
void MeshLayer::BindClass(lua_State* L)
{
    LuaClass<MeshLayer, Object>(L, "MeshLayerClass")
        .Method("AddVariation",
                [](MeshLayer& layer, std::shared_ptr<Model> model) { return layer.AddVariation(std::move(model)) + 1; })
        .Method("Clear", &MeshLayer::Clear)
        .Method("Fill", &MeshLayer::Fill)
        .Method("GetInstancePosition", &MeshLayer::GetInstancePosition)
        .Method("RemoveVariation", [](MeshLayer& layer, int number) { layer.RemoveVariation(number - 1); })
        .Method("SetAlignment", [](MeshLayer& layer, int number, MeshLayerAlignment alignment)
                { layer.SetAlignment(number - 1, alignment); })
        .Method("SetCollisionType",
                [](MeshLayer& layer, int number, int type) { layer.SetCollisionType(number - 1, type); })
        .Method("SetLodDistance", [](MeshLayer& layer, int number, float x, float y, float z)
                { layer.SetLodDistance(number - 1, x, y, z); })
        .Method("SetNavObstacle",
                [](MeshLayer& layer, int number, bool obstacle) { layer.SetNavObstacle(number - 1, obstacle); })
        .Method("SetViewDistance",
                [](MeshLayer& layer, int number, float distance) { layer.SetViewDistance(distance, number - 1); })
        .Method("SetSeed", &MeshLayer::SetSeed)
        .Method("SetSpacing", &MeshLayer::SetSpacing)
        .Overload(
            "SetWeight",
            [](MeshLayer& layer, int number, float weight, bool normalize)
            { layer.SetWeight(number - 1, weight, normalize); },
            [](MeshLayer& layer, int number, float weight) { layer.SetWeight(number - 1, weight); });
}

}
