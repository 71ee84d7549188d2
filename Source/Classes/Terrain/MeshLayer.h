#pragma once

#include "Rendering/InstanceGrid.h"
#include "Terrain/Terrain.h"

#include <nlohmann/json_fwd.hpp>
#include <optional>

namespace Corvane
{

class BlockReader;
class Pixmap;
class Texture;

namespace Physics
{
class PhysicsMeshLayer;
}

namespace Render
{
class RenderMeshLayer;
}

/// One of the models of a mesh layer, with its settings.
struct MeshSubLayer
{
    std::vector<std::vector<std::shared_ptr<Mesh>>> lods; // its own meshes, with the model's transform baked in
    WString path;                                         // of the model's file, if it has one
    Vec3 loddistance{ 16, 32, 64 };
    float viewdistance = 100;
    bool shadows = false;
    MeshLayerAlignment alignment{};
    float weight = 1, normalizedweight = 1;
    PickMode pickmode = PICK_MESH;
    std::shared_ptr<Collider> collider;
    Mat4 collidermatrix; // in the space of the meshes: a model's own collider moves with them
    int collisiontype = COLLISION_NONE;
    bool navobstacle = false;
};

/// Trees, stones or grass over a whole terrain: a grid with at most one instance of a model in each cell.
///
///     auto forest = terrain->AddMeshLayer(pine, 8);
///     forest->AddVariation(birch);
///     forest->SetSlopeConstraints(0, 30);
///     forest->Fill();
///
/// No instance is stored. A cell has one bit that shows it; its model (a *variation*) and its transform come from two
/// small random patterns. Positions are in the layer's frame (see `GetFrame`). An index that names no variation raises
/// an error. For the main thread.
class MeshLayer : public Object
{
public:
    MeshLayer(); ///< see Terrain::AddMeshLayer
    ~MeshLayer() override;

    void ListHoldings(Holdings& holdings) const override;
    static void BindClass(lua_State* L);

    // Variations.
    int AddVariation(std::shared_ptr<Model> model); ///< its index; -1 without a model
    void SetModel(int index, std::shared_ptr<Model> model);
    void RemoveVariation(int index); ///< the later ones move down
    int CountVariations() const { return static_cast<int>(variations.size()); }

    /// From 0 to 1. With `normalize` the others share the rest, in their present proportions.
    void SetWeight(int index, float weight, bool normalize = true);
    void SetAlignment(int index, MeshLayerAlignment alignment);
    void SetShadows(int index, bool shadows);
    void SetViewDistance(float distance, int index);
    void SetLodDistance(int index, float x, float y, float z);
    void SetCollider(int index, std::shared_ptr<Collider> collider); ///< solid by its faces; none: not solid
    void RefreshCollider(const Collider& collider);                  ///< which has another shape now
    void SetCollisionType(int index, int type);
    void SetPickMode(int index, PickMode mode);
    PickMode GetPickMode(int index) const; ///< PICK_NONE for an index that names none
    void SetNavObstacle(int index, bool obstacle);
    bool GetNavObstacle(int index) const;
    bool GetNavObstacle() const; ///< of any
    void SetRenderLayers(uint32_t layers);

    // The patterns. These reseed the engine's random numbers.
    void SetSpacing(float spacing); ///< what was planted stays planted
    float GetSpacing() const { return grid.spacing; }
    iVec2 GetInstanceCounts() const { return grid.counts; }
    void SetSeed(int seed);
    int GetSeed() const { return seed; }
    void SetScaleRange(float minimum, float maximum);

    // Planting. The constraints count for the next `Fill`; not-a-number is no limit.
    void SetSlopeConstraints(float minimum, float maximum) { slopeconstraints = { minimum, maximum }; }
    void SetHeightConstraints(float minimum, float maximum) { heightconstraints = { minimum, maximum }; }
    Vec2 GetSlopeConstraints() const { return slopeconstraints; }
    Vec2 GetHeightConstraints() const { return heightconstraints; }
    void Fill(); ///< but not over the holes that the terrain has now
    void Clear();
    void SetInstanceVisible(int x, int z, bool visible);
    bool GetInstanceVisible(int x, int z) const;

    // Instances.
    Mat4 GetFrame() const;                ///< into the world: the terrain's position and rotation without its scale
    int GetVariation(int x, int z) const; ///< -1 while there is none

    /// The identity without variations, all zero without a terrain, `Mat4(1)` off the grid.
    Mat4 GetInstanceMatrix(int x, int z) const;
    Vec3 GetInstancePosition(int x, int z) const { return GetInstanceMatrix(x, z).GetTranslation(); }
    Mat4 GetColliderMatrix(int x, int z) const; ///< from the space of that instance's collider into the *world*

    std::vector<iVec2> GetInstancesInArea(const Aabb& box) const;  ///< the visible ones that may reach into its x and z
    std::vector<iVec2> GetInstancesInRect(const Vec4& rect) const; ///< x, z, width, depth; hidden ones too
    std::vector<iVec2> GetInstancesInRadius(float x, float z, float radius) const; ///< hidden ones too

    float GetReach() const;    ///< how far from its position any part of an instance may lie
    float GetOverhang() const; ///< and how far beyond the terrain's box

    /// In the layer's frame. A hit writes `position`, `normal` and `cell`, and `mesh` when one was hit.
    bool Pick(const Vec3& p0, const Vec3& p1, PickInfo& pick, float radius = 0, bool closest = false) const;
    bool IsPickable() const;

    /// Appends its object to the list and its blocks to the stream.
    bool Save(nlohmann::json& list, const std::shared_ptr<Stream>& stream) const;

    /// For a new layer. A bad block gives an error line and false.
    bool Load(const nlohmann::json& object, BlockReader& reader);

    // For the terrain and the world.
    std::shared_ptr<Terrain> GetTerrain() const { return terrain.lock(); }
    std::shared_ptr<World> GetWorld() const;
    bool Attach(const std::shared_ptr<Terrain>& terrain, float spacing); ///< false when the spacing is refused
    void ReleaseMirrors(); ///< for good: it leaves the terrain, the picture and the simulation
    void InvalidateGround(const TerrainRegion& points); ///< their heights have changed
    void Update(); ///< tells physics and the lights what has changed, the terrain's place too

    WString name;

    // To be read.
    std::vector<MeshSubLayer> variations;
    Aabb bounds;                           // of the variations' first levels
    std::shared_ptr<Pixmap> variationmap;  // the variation of each cell of a pattern that repeats
    std::shared_ptr<Pixmap> visibilitymap; // a bit for each cell, the lowest first; empty without cells
    std::shared_ptr<Render::RenderMeshLayer> render;
    std::shared_ptr<Physics::PhysicsMeshLayer> physics; // while the terrain has a world

private:
    /// What physics and the lights have yet to hear of.
    enum Change
    {
        CHANGED_GRID = 1,
        CHANGED_VARIATIONS = 2,
        CHANGED_VISIBILITY = 4,
        CHANGED_TERRAIN = 8, // its size, or whether it is hidden
        CHANGED_CELLS = 16,  // the visibility of single instances, all within `disturbed`
        CHANGED_LOOKS = 32,  // of no concern to physics
        CHANGED_PLACE = 64,  // the terrain was moved or turned, and no more
    };

    // MeshLayer.cpp
    void CheckIndex(int index) const;
    void NormalizeWeights();
    void UpdateBounds();
    void InvalidateTerrainBounds() const;
    void SendVariations();
    void Disturb(const Vec2& low, const Vec2& high);
    void UpdateSurface(World& world, const Terrain& terrain);
    void UpdatePhysics(World& world, Terrain& terrain);
    void UpdateShadows(World& world, Terrain& terrain);

    // MeshLayerPlacement.cpp
    const InstanceGrid& GetGrid(const Terrain& terrain) const;
    void UpdateNoiseMap();
    void SetNoiseMap(std::vector<Mat4> transforms);
    void UpdateVariationMap();
    std::shared_ptr<Pixmap> CreateVisibilityMap() const;
    void SetVisibilityMap(std::shared_ptr<Pixmap> map);
    void SendVisibility();
    void PlantWithinConstraints(const Terrain& terrain, bool anyslope);
    void ClearHoles(const Terrain& terrain);

    // MeshLayerQueries.cpp
    template<class Test>
    std::vector<iVec2> FindInstances(const Vec2& low, const Vec2& high, Test test) const;

    // MeshLayerFile.cpp
    void LoadVariations(const nlohmann::json& list);
    bool LoadNoiseMap(const nlohmann::json& block, BlockReader& reader);
    bool LoadVisibilityMap(const nlohmann::json& block, BlockReader& reader);

    std::weak_ptr<Terrain> terrain;
    std::weak_ptr<World> world; // the terrain's; still needed while that dies
    mutable InstanceGrid grid;  // `GetGrid` brings its scale up to date
    int seed = 0;
    Vec2 scalerange{ 0.75f, 1.25f };
    Vec2 slopeconstraints{ 0, 90 }; // degrees
    Vec2 heightconstraints{ std::numeric_limits<float>::quiet_NaN(), std::numeric_limits<float>::quiet_NaN() };
    float extent = 0; // how far meshes and colliders reach from an unscaled instance's position
    std::shared_ptr<Texture> variationtexture, visibilitytexture;

    // As of the last `Update`.
    int changes = 0;
    TerrainRegions disturbed; // hold the x and z of the instances that have come, gone or moved
    Mat4 terrainmatrix;
    bool terrainhidden = false;
    Vec4 surface{ -1 };               // the terrain's frictions, elasticity and softness
    std::optional<Aabb> shadowbounds; // while instances cast shadows
};

}
