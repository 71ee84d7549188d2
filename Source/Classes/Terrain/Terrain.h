#pragma once

#include "Entities/Entity.h"
#include "Math/Vectors/iVec2.h"

#include <algorithm>
#include <optional>
#include <span>

namespace Corvane
{

class BlockReader;
class MeshLayer;
class Pixmap;
class TerrainTile;
struct TerrainGround;

namespace Render
{
class RenderTerrain;
}

/// From where a layer's textures are projected.
enum TerrainMappingMode : int32_t
{
    TERRAINMAPPING_HORIZONTAL = 0, // from above
    TERRAINMAPPING_VERTICAL = 1,   // from the two sides
    TERRAINMAPPING_TRILINEAR = 2,  // from all three, by the normal
};

/// A material that can be painted on a terrain. Constraints are a minimum, a maximum, and the width of the band outside
/// of them in which paint fades out; not-a-number is no limit.
struct TerrainLayer
{
    float scale = 400; // texels for each unit of the grid
    std::shared_ptr<Material> material;
    Vec3 slopeconstraints{ 0, 90, 10 };
    Vec3 heightconstraints{ std::numeric_limits<float>::quiet_NaN(), std::numeric_limits<float>::quiet_NaN(), 1 };
    TerrainMappingMode mapping = TERRAINMAPPING_HORIZONTAL;
};

/// A rectangle of grid points, with both of its corners. It starts empty.
struct TerrainRegion
{
    bool IsEmpty() const { return x1 < x0 || y1 < y0; }
    int GetWidth() const { return x1 - x0 + 1; }
    int GetHeight() const { return y1 - y0 + 1; }

    void Merge(const TerrainRegion& other)
    {
        if (other.IsEmpty()) return;
        if (IsEmpty()) *this = other;
        *this = { std::min(x0, other.x0), std::min(y0, other.y0), std::max(x1, other.x1), std::max(y1, other.y1) };
    }

    TerrainRegion Clip(const TerrainRegion& other) const
    {
        return { std::max(x0, other.x0), std::max(y0, other.y0), std::min(x1, other.x1), std::min(y1, other.y1) };
    }

    int x0 = 0, y0 = 0, x1 = -1, y1 = -1;
};

/// Where something has changed: up to eight rectangles, none of them near another. What lies between two edits at
/// opposite ends of a terrain costs nothing.
class TerrainRegions
{
public:
    TerrainRegions() = default;
    TerrainRegions(const TerrainRegion& region) { Add(region); }

    void Add(TerrainRegion region);
    TerrainRegion GetWhole() const; ///< around all of them

    bool IsEmpty() const { return regions.empty(); }
    auto begin() const { return regions.begin(); }
    auto end() const { return regions.end(); }

private:
    std::vector<TerrainRegion> regions;
};

/// A landscape: a grid of heights, one unit apart and centred on the origin, with layers of paint and with holes.
///
///     auto terrain = CreateTerrain(world, 512);
///     terrain->LoadHeightmap(u"Maps/island.png", Vec2(0, 80));
///     terrain->Fill(terrain->AddLayer(grass));
///     const int cliffs = terrain->AddLayer(rock);
///     terrain->SetLayerSlopeConstraints(cliffs, 35, 90, 10);
///     terrain->Fill(cliffs);
///
/// A grid point's y runs along the terrain's z axis. Edits change the maps at once, so queries and picks see them;
/// the picture, the normal map and physics follow with the world's next update, for the edited region alone.
/// It is drawn by tiles of 64 x 64 cells, which are its first kids. A static terrain ignores edits.
class Terrain final : public Entity
{
public:
    static constexpr int MAX_LAYERS = 255;

    Terrain(); ///< without any ground; see CreateTerrain
    ~Terrain() override;

    static bool IsValidSide(int side); ///< for CreateTerrain

    // Heights are half floats. The getters clamp to the grid; an elevation is a height times the vertical scale.
    void SetHeight(int x, int y, float height);
    float GetHeight(int x, int y) const;
    float GetHeight(const iVec2& point) const { return GetHeight(point.x, point.y); }
    float GetElevation(int x, int y) const;
    float GetElevation(const iVec2& point) const { return GetElevation(point.x, point.y); }

    /// Maps the image's first channel from 0..1 to the range; with not-a-number in the range it is taken as it is.
    bool LoadHeightmap(const WString& path, const Vec2& range = Vec2(std::numeric_limits<float>::quiet_NaN()),
                       int flags = LOAD_DEFAULT);
    void ClearHeightmap();

    // Normals have the terrain's scale but not its rotation. Slopes are degrees. Those of grid points come from the
    // normal map, but for those that it does not show yet.
    Vec3 GetNormal(int x, int y) const;
    Vec3 GetNormal(const iVec2& point) const { return GetNormal(point.x, point.y); }
    float GetSlope(int x, int y) const;
    float GetSlope(const iVec2& point) const { return GetSlope(point.x, point.y); }
    void UpdateNormals(int x, int y, int width, int height); ///< now; the first time all of them
    void UpdateNormals() { UpdateNormals(0, 0, resolution.x, resolution.y); }

    // Of the triangle under a position in the world, hole or not. Beside the terrain the ground is level at 0.
    float GetElevation(const Vec3& position) const;
    float GetElevation(float x, float y, float z) const { return GetElevation(Vec3(x, y, z)); }
    Vec3 GetNormal(const Vec3& position) const;
    Vec3 GetNormal(float x, float y, float z) const { return GetNormal(Vec3(x, y, z)); }
    float GetSlope(const Vec3& position) const;
    float GetSlope(float x, float y, float z) const { return GetSlope(Vec3(x, y, z)); }

    /// The cells under a box of the terrain's own space, without the holes, in that space. Empty without any.
    std::shared_ptr<Mesh> ExtractMesh(const Aabb& box) const;

    // Holes. A hidden point takes away the cell from (x, y) to (x + 1, y + 1).
    void SetTileHidden(int x, int y, bool hidden);
    bool GetTileHidden(int x, int y) const;

    // Layers. The first one shows wherever nothing is painted. An index that names none raises an error.
    int AddLayer(std::shared_ptr<Material> material); ///< its index; -1 when there is no room
    void RemoveLastLayer();
    int CountLayers() const;
    int GetLayer(const std::shared_ptr<Material>& material) const; ///< the last one that has it, or -1
    void SetLayerMaterial(int layer, std::shared_ptr<Material> material);
    std::shared_ptr<Material> GetLayerMaterial(int layer) const;
    void SetLayerScale(int layer, float scale);
    float GetLayerScale(int layer) const { return FindLayer(layer).scale; }
    void SetLayerTextureMapping(int layer, int mode);
    TerrainMappingMode GetLayerTextureMapping(int layer) const { return FindLayer(layer).mapping; }
    void SetLayerSlopeConstraints(int layer, float min, float max, float falloff);
    Vec3 GetLayerSlopeConstraints(int layer) const { return FindLayer(layer).slopeconstraints; }
    void SetLayerHeightConstraints(int layer, float min, float max, float falloff);
    Vec3 GetLayerHeightConstraints(int layer) const { return FindLayer(layer).heightconstraints; }
    void InvalidateLayers(); ///< one of them, or a texture of its material, has changed

    // Paint. A point holds four layers at most; painting keeps to the layer's constraints.
    void SetLayerWeight(int layer, int x, int y, float weight, bool normalize = true); ///< normalize: others give way
    void PaintRow(int layer, int y, std::span<const float> weights); ///< the same from x = 0; not-a-number is left out
    float GetLayerWeight(int layer, int x, int y) const;
    std::vector<int> GetLayers(int x, int y) const; ///< that have weight there: the first one only alone
    void Fill(int layer);
    bool LoadAlphamap(const WString& path, int flags = LOAD_DEFAULT); ///< false for another size or format
    bool LoadMaterialmap(const WString& path, int flags = LOAD_DEFAULT);
    void ClearLayerMaps();

    // Mesh layers.
    std::shared_ptr<MeshLayer> AddMeshLayer(std::shared_ptr<Model> model, float spacing);
    void RemoveMeshLayer(std::shared_ptr<MeshLayer> layer);

    void SetLodDistance(float near, float middle, float far); ///< of the tiles

    // The world calls these for a terrain that was edited.
    void Update();         ///< normals, textures, layer records and the tiles' boxes
    void SyncPhysics();    ///< heights and holes
    void SyncNavigation(); ///< has the navigation tiles over the sculpted region rebuilt

    bool BuildCollider(); ///< gives one without a collider its height field back
    using Entity::SetCollider;
    void SetCollider(std::shared_ptr<Collider> collider) override; ///< any height field stands for its own
    void SetMaterial(std::shared_ptr<Material> material, bool recursive = false) override; ///< as its only layer
    std::shared_ptr<Material> GetMaterial() const override;                                ///< of its only layer
    void SetRenderLayers(uint32_t layers, bool recursive = false) override;
    void SetShadows(bool cast) override;
    void Staticize(bool recursive = true) override;
    void UpdateBounds(int flags = BOUNDS_ALL) override;

    /// The ground is hit from above only, and without regard to the radius.
    bool Pick(const Vec3& p0, const Vec3& p1, PickInfo& pick, float radius = 0, bool closest = false,
              bool recursive = true, PickFilter filter = nullptr, std::shared_ptr<Object> extra = nullptr) override;

    // A copy has a ground of its own; an instance shares it. Neither has kids or mesh layers.
    using Entity::Copy;
    using Entity::Instantiate;
    std::shared_ptr<Entity> Copy(std::shared_ptr<World> world, bool recursive = true, bool start = true) override;
    std::shared_ptr<Entity> Instantiate(std::shared_ptr<World> world, bool recursive = true,
                                        bool start = true) override;
    void CopyKids(const std::shared_ptr<Entity>&, int, bool) override {}

    bool Save(nlohmann::json& object, std::shared_ptr<Stream> stream, std::shared_ptr<Scene> scene, int flags,
              std::shared_ptr<Object> extra) override;
    bool Load(nlohmann::json& object, std::shared_ptr<Stream> stream, std::shared_ptr<Scene> scene, int flags,
              std::shared_ptr<Object> extra) override;

    const TerrainGround& GetGround() const { return *ground; } ///< the maps, the layers and the materials
    std::shared_ptr<Render::RenderTerrain> GetRenderTerrain() const;
    const std::shared_ptr<Collider>& GetHeightField() const { return heightfield; }

    void ListHoldings(Holdings& holdings) const override;
    static void BindClass(lua_State* L);

    // For reading.
    iVec2 resolution;                                // grid points along x and z
    int texturesize = 1024;                          // that the layers' textures are expected to have
    std::vector<std::shared_ptr<TerrainTile>> tiles; // column by column
    std::vector<std::shared_ptr<MeshLayer>> meshlayers;

private:
    friend std::shared_ptr<Terrain> CreateTerrain(std::shared_ptr<World> world, int width, int depth);

    // Terrain.cpp
    std::shared_ptr<Terrain> GetShared() { return std::static_pointer_cast<Terrain>(Self()); }
    void Initialize(const std::shared_ptr<World>& world, std::shared_ptr<TerrainGround> ground);
    void CreateTiles();
    void CopyMaps(const TerrainGround& source);
    std::shared_ptr<Entity> FinishDuplicate(const std::shared_ptr<Terrain>& duplicate, bool start);
    std::vector<std::shared_ptr<Entity>> GetKidsWithoutTiles() const;
    void FitBoundsToHeights();
    void UpdateRecursiveBounds();

    // TerrainHeights.cpp
    std::optional<Vec2> Locate(const Vec3& position) const;
    Vec3 GetNormalScale() const;
    bool FitsNormalMap() const;
    Vec3 ComputeNormal(int x, int y) const;
    void MarkTiles(const TerrainRegion& points);
    void SetHeightRange(float lowest, float highest);
    void HeightsReplaced(float factor = 1);
    void HolesReplaced();
    void ClearHoles();

    // TerrainLayers.cpp
    TerrainLayer& FindLayer(int layer) const;
    void AdoptLayerMaterial(int layer);
    std::optional<float> GetPaintLimit(const TerrainLayer& layer, int x, int y) const;
    void CreatePaintMaps();
    void FillPaintMaps(int layer, int weight);
    bool LoadPaintMap(std::shared_ptr<Pixmap>& map, int format, const WString& path, int flags);

    // TerrainUpdate.cpp
    void RequestUpdate();
    void RequestPhysicsSync();
    void MarkHeights(const TerrainRegion& points);
    void MarkNavigation(const TerrainRegion& points);
    void MarkPaint(const TerrainRegion& cells);
    void MarkVisibility(const TerrainRegion& points);
    Aabb GetWorldBox(const TerrainRegion& points, float bottom, float top) const;
    void UpdatePaint();
    void UpdateTileBounds();
    void SendLayers();
    void CompressWeights();

    // TerrainPick.cpp
    bool PickGround(const Vec3& p0, const Vec3& p1, PickInfo& pick);

    // TerrainFile.cpp
    bool KeepsVerticalScale() const;
    bool LoadEntity(nlohmann::json& object, float verticalscale, std::shared_ptr<Stream> stream,
                    std::shared_ptr<Scene> scene, int flags, std::shared_ptr<Object> extra);
    std::vector<bool> LoadLayers(const nlohmann::json& list, const std::shared_ptr<Scene>& scene);

    // TerrainMeshLayers.cpp
    bool PickMeshLayers(const Vec3& p0, const Vec3& p1, PickInfo& pick, float radius, bool closest);
    float GetMeshLayerReach() const; ///< how far beyond the ground an instance may stand out, in the world
    bool SaveMeshLayers(nlohmann::json& object, const std::shared_ptr<Stream>& stream) const;
    bool LoadMeshLayers(const nlohmann::json& object, BlockReader& reader);
    void ClearMeshLayers();
    void SendMeshLayers();

    std::shared_ptr<TerrainGround> ground; // never empty
    std::shared_ptr<Collider> heightfield; // its collider, unless it was given another
    TerrainRegions physicsheightregions, physicsvisibilityregions, navigationregions;
    bool updatepending = false, physicspending = false; // it waits in that queue of the world
};

/// Flat ground. Empty unless both sides are powers of two from 64 to 16384, and not both 16384. The world may be empty.
std::shared_ptr<Terrain> CreateTerrain(std::shared_ptr<World> world, int width, int depth);
std::shared_ptr<Terrain> CreateTerrain(std::shared_ptr<World> world, int size);

}
