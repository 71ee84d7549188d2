/*
 * Opens the terrain to Lua scripts and lists the objects that a terrain and its ground hold.
 * Scripts number layers from 1 and C++ from 0, so each bound function that takes or returns a
 * layer number converts it on the way, through Layered, GetLayerNumbers or a lambda. Many
 * functions about a grid point accept it either as two numbers or as one iVec2.
 */
#include "Terrain/Terrain.h"

#include "Core/Holdings.h"
#include "Graphics/Materials/Material.h"
#include "Graphics/Pixmap.h"
#include "Physics/Collider.h"
#include "Scripting/Binding/LuaBind.h"
#include "Terrain/MeshLayer.h"
#include "Terrain/TerrainGround.h"
#include "Terrain/TerrainTile.h"
#include "World/World.h"

namespace Corvane
{

namespace
{

/// Scripts count layers from 1.
template<auto Operation>
struct Layered;

// The template takes result and parameters from the method pointer itself, so a method whose first
// parameter is the layer can be bound without writing a wrapper. A script's layer 1 arrives as 0.
// Layer 0 arrives as -1, which FindLayer reports as an error and GetLayerWeight answers with 0.
template<class Result, class... Arguments, Result (Terrain::*Operation)(int, Arguments...)>
struct Layered<Operation>
{
    static Result Call(Terrain& terrain, int layer, Arguments... rest)
    {
        return (terrain.*Operation)(layer - 1, rest...);
    }
};

// A pointer to a const method is a type of its own and does not match the specialization above.
template<class Result, class... Arguments, Result (Terrain::*Operation)(int, Arguments...) const>
struct Layered<Operation>
{
    static Result Call(Terrain& terrain, int layer, Arguments... rest)
    {
        return (terrain.*Operation)(layer - 1, rest...);
    }
};

std::vector<int> GetLayerNumbers(Terrain& terrain, int x, int y)
{
    std::vector<int> layers = terrain.GetLayers(x, y);
    // Converted in the returned copy; a point without paint gives an empty list.
    for (int& layer : layers) ++layer;
    return layers;
}

Vec2 GetLimits(const Vec3& constraints)
{
    // Scripts get the two limits without the falloff, which is the third component.
    return { constraints.x, constraints.y };
}

}

void Terrain::ListHoldings(Holdings& holdings) const
{
    Entity::ListHoldings(holdings);
    holdings.Add(tiles, meshlayers, ground, heightfield);
}

void TerrainGround::ListHoldings(Holdings& holdings) const
{
    holdings.Add(heightmap, normalmap, visibilitymap, materialmap, alphamap, layermap, weightmap);
    holdings.Add(material, maskedmaterial, patches);
    // The materials sit inside the layer records, so they are added one at a time.
    for (const TerrainLayer& layer : layers) holdings.Add(layer.material);
}

void Terrain::BindClass(lua_State* L)
{
    // The names carry the C++ values, so scripts can pass them on to SetLayerTextureMapping
    // unchanged.
    LuaConstants(L, { { "TERRAINMAPPING_HORIZONTAL", TERRAINMAPPING_HORIZONTAL },
                      { "TERRAINMAPPING_VERTICAL", TERRAINMAPPING_VERTICAL },
                      { "TERRAINMAPPING_TRILINEAR", TERRAINMAPPING_TRILINEAR } });

    // AddLayer gives a script 0 when the list is full, from -1 + 1. SetLayerWeight is bound by a
    // lambda instead of Layered because it fixes `normalize` to true: scripts can't paint without
    // making room among the other layers. LuaAs names the parameter types to pick one of several
    // C++ overloads. `resolution` is bound with a getter alone.
    LuaClass<Terrain, Entity, Object>(L, "TerrainClass")
        .Method("AddLayer", [](Terrain& terrain, const std::shared_ptr<Material>& material)
                { return terrain.AddLayer(material) + 1; })
        .Method("SetLayerWeight", [](Terrain& terrain, int layer, int x, int y, float weight)
                { terrain.SetLayerWeight(layer - 1, x, y, weight, true); })
        .Property("resolution", [](Terrain& terrain) { return terrain.resolution; })
        .Method("SetHeight", &Terrain::SetHeight)
        .Overload("GetSlope", LuaAs<int, int>(&Terrain::GetSlope), LuaAs<const iVec2&>(&Terrain::GetSlope))
        .Overload("GetNormal", LuaAs<int, int>(&Terrain::GetNormal), LuaAs<const iVec2&>(&Terrain::GetNormal))
        .Overload("GetHeight", LuaAs<int, int>(&Terrain::GetHeight), LuaAs<const iVec2&>(&Terrain::GetHeight))
        .Overload("GetLayers", &GetLayerNumbers,
                  [](Terrain& terrain, const iVec2& point) { return GetLayerNumbers(terrain, point.x, point.y); })
        .Overload("GetLayerWeight", &Layered<&Terrain::GetLayerWeight>::Call,
                  [](Terrain& terrain, int layer, const iVec2& point)
                  { return terrain.GetLayerWeight(layer - 1, point.x, point.y); })
        .Overload("GetElevation", LuaAs<int, int>(&Terrain::GetElevation), LuaAs<const iVec2&>(&Terrain::GetElevation),
                  LuaAs<float, float, float>(&Terrain::GetElevation), LuaAs<const Vec3&>(&Terrain::GetElevation))
        .Overload("SetTileHidden", &Terrain::SetTileHidden,
                  [](Terrain& terrain, const iVec2& point, bool hide)
                  { terrain.SetTileHidden(point.x, point.y, hide); })
        .Method("Fill", &Layered<&Terrain::Fill>::Call)
        .Method("SetLayerScale", &Layered<&Terrain::SetLayerScale>::Call)
        .Method("GetLayerScale", &Layered<&Terrain::GetLayerScale>::Call)
        .Method("SetLayerSlopeConstraints", &Layered<&Terrain::SetLayerSlopeConstraints>::Call)
        .Method("SetLayerHeightConstraints", &Layered<&Terrain::SetLayerHeightConstraints>::Call)
        .Method("GetLayerSlopeConstraints",
                [](Terrain& terrain, int layer) { return GetLimits(terrain.GetLayerSlopeConstraints(layer - 1)); })
        .Method("GetLayerHeightConstraints",
                [](Terrain& terrain, int layer) { return GetLimits(terrain.GetLayerHeightConstraints(layer - 1)); })
        .Method("SetLayerTextureMapping", &Layered<&Terrain::SetLayerTextureMapping>::Call)
        .Method("GetLayerTextureMapping", &Layered<&Terrain::GetLayerTextureMapping>::Call)
        .Overload(
            "LoadHeightmap", [](Terrain& terrain, const WString& path) { return terrain.LoadHeightmap(path); },
            LuaDefaults(&Terrain::LoadHeightmap, LOAD_DEFAULT));

    // The lambdas spell out the two forms for scripts, a square terrain by one size or width and
    // depth, and leave further parameters of CreateTerrain to their defaults.
    LuaGlobalOverload(
        L, "CreateTerrain", [](LuaCast<World> world, int size) { return CreateTerrain(world, size); },
        [](LuaCast<World> world, int width, int depth) { return CreateTerrain(world, width, depth); });
    // Works as a cast in scripts: an entity of another kind, or none, gives null.
    LuaGlobal(L, "Terrain",
              [](const std::shared_ptr<Entity>& entity) { return std::dynamic_pointer_cast<Terrain>(entity); });
}

}
