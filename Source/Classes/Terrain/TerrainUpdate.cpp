/*
 * Carries edits of a terrain's maps to the renderer, to physics and to navigation meshes. The
 * marking methods note regions and put terrains into queues of their world; `Update`,
 * `SyncPhysics` and `SyncNavigation` later take the notes and send just those parts. Terrains may
 * share one ground: what the renderer needs is noted once in the ground, so the first user with
 * tiles to update does the work for all, while each user has its own notes for physics and
 * navigation.
 */
#include "Files/System.h"
#include "Graphics/Materials/Material.h"
#include "Graphics/Materials/Texture.h"
#include "Math/Transform.h"
#include "Navigation/NavGeom.h"
#include "Navigation/NavMesh.h"
#include "Physics/Collider.h"
#include "Physics/Simulation/PhysicsNode.h"
#include "Physics/Simulation/PhysicsShape.h"
#include "Physics/Simulation/PhysicsThreadManager.h"
#include "Rendering/OpenGL/Nodes/RenderTerrain.h"
#include "Rendering/OpenGL/RenderMaterial.h"
#include "Rendering/TerrainRecords.h"
#include "Terrain/MeshLayer.h"
#include "Terrain/TerrainGround.h"
#include "Terrain/TerrainTile.h"
#include "World/World.h"

#include <cstring>

namespace Corvane
{

using namespace TerrainGrid;
using Physics::PhysicsShape;
using Render::RenderMaterial;
using Render::RenderTerrain;

namespace
{

void SetTexture(const TerrainGround& ground, const std::shared_ptr<Texture>& texture, TerrainSlot slot)
{
    ground.material->SetTexture(texture, slot);
    ground.maskedmaterial->SetTexture(texture, slot);
}

/// Makes the texture in a slot show the map, which differs from it only in the region. No map, no texture.
void Upload(const TerrainGround& ground, const std::shared_ptr<Pixmap>& map, const TerrainRegion& region,
            TerrainSlot slot, int filter)
{
    if (!map) return SetTexture(ground, nullptr, slot);
    map->Invalidate();
    // A texture of another format is replaced whole, whatever the region. So the first region
    // painted after `CompressWeights` uploads the full weight map again, and later ones only
    // themselves.
    if (const auto& texture = ground.material->textures[slot]; texture && texture->format == map->format)
        return texture->SetSubPixels(map, region.x0, region.y0, region.GetWidth(), region.GetHeight(), region.x0,
                                     region.y0);

    const auto texture =
        CreateTexture(TEXTURE_2D, map->size.x, map->size.y, map->format, {}, 1, TEXTURE_DEFAULT, filter);
    texture->SetClampMode(TEXTURECLAMP_UV);
    texture->SetPixels(map);
    SetTexture(ground, texture, slot);
}

/// Row by row; zeros without a map.
template<class Texel>
std::shared_ptr<std::vector<Texel>> CopyRegion(const std::shared_ptr<Pixmap>& map, const TerrainRegion& region)
{
    // Both ends of a region belong to it: x0 = 3 and x1 = 5 give a width of 3.
    const size_t width = region.GetWidth();
    const auto copy = std::make_shared<std::vector<Texel>>(width * region.GetHeight());
    for (int y = region.y0; map && y <= region.y1; ++y)
        std::copy_n(&GetTexels<Texel>(*map)[size_t(y) * map->size.x + region.x0], width,
                    &(*copy)[(y - region.y0) * width]);
    return copy;
}

void ComputeNormals(TerrainGround& ground, const TerrainRegion& points)
{
    const auto normals = GetTexels<uint32_t>(*ground.normalmap);
    if (ground.lowest == ground.highest) // so it is without a map
    {
        // `memset` repeats a single byte, so this needs a `LEVEL_NORMAL` whose four bytes are
        // equal.
        for (int y = points.y0; y <= points.y1; ++y)
            std::memset(&normals[ground.GetIndex(points.x0, y)], LEVEL_NORMAL & 0xFF,
                        points.GetWidth() * sizeof(uint32_t));
        return;
    }

    const auto halves = GetTexels<uint16_t>(*ground.heightmap);
    const auto getrow = [&](int y) { return &halves[ground.GetIndex(0, std::clamp(y, 0, ground.resolution.y - 1))]; };
    const Vec3 scale = ground.normalscale;
    const int last = ground.resolution.x - 1, end = points.x1;
    for (int y = points.y0; y <= points.y1; ++y)
    {
        const uint16_t *const back = getrow(y - 1), *const row = getrow(y), *const front = getrow(y + 1);
        uint32_t* const texels = &normals[ground.GetIndex(0, y)];
        for (int x = points.x0; x <= end; ++x)
        {
            const uint16_t left = row[std::max(x - 1, 0)], right = row[std::min(x + 1, last)];
            // Only the four neighbours count, not the point itself, so a peak with equal
            // neighbours is level too. Comparing the raw halves spares flat ground the conversion.
            if (left == right && back[x] == front[x])
                texels[x] = LEVEL_NORMAL;
            else
                texels[x] = EncodeNormal(NormalFromHeights(HalfToFloat(left), HalfToFloat(right), HalfToFloat(back[x]),
                                                           HalfToFloat(front[x]), scale));
        }
    }
}

/// How far a layer may move the ground.
float GetRelief(const Material& material)
{
    const Vec2 displacement = material.GetDisplacement();
    // The two may add up or cancel, so the sum of their sizes is the bound: 0.5 and -0.25 give
    // 0.75. A value that is not finite would spoil the tiles' boxes and counts as 0.
    const float reach = std::abs(displacement.x) + std::abs(displacement.y);
    return material.textures[SLOT_DISPLACEMENT] && std::isfinite(reach) ? reach : 0;
}

/// Of all 65 x 65 points that a tile is drawn through.
Vec2 FindHeightRange(const TerrainHeights& heights, const iVec2& tile)
{
    Vec2 range(HIGHEST, -HIGHEST);
    for (int y = tile.y * TILE_SIZE; y <= (tile.y + 1) * TILE_SIZE; ++y)
    {
        for (int x = tile.x * TILE_SIZE; x <= (tile.x + 1) * TILE_SIZE; ++x)
        {
            const float height = heights(x, y);
            range = Vec2(std::min(range.x, height), std::max(range.y, height));
        }
    }
    return range;
}

/// Along the axis on which they are farther apart; negative where they overlap on both.
int GetDistance(const TerrainRegion& a, const TerrainRegion& b)
{
    return std::max({ a.x0 - b.x1, b.x0 - a.x1, a.y0 - b.y1, b.y0 - a.y1 });
}

}

// Marks

void TerrainRegions::Add(TerrainRegion region)
{
    // Keeps at most `MOST` regions, any two more than `NEAR` apart, so that edits close together
    // end up as few uploads. A region may then cover points that did not change, but none that did
    // is lost.
    constexpr int NEAR = 16;
    constexpr size_t MOST = 8;
    const auto isnear = [&](const TerrainRegion& other) { return GetDistance(region, other) <= NEAR; };
    if (region.IsEmpty()) return;
    for (auto known = regions.begin(); (known = std::ranges::find_if(regions, isnear)) != regions.end();)
    {
        region.Merge(*known); // which may bring it near to others
        regions.erase(known);
    }
    // None of the eight is near, so all become one box and the list has a single entry again.
    if (regions.size() == MOST)
    {
        region.Merge(GetWhole());
        regions.clear();
    }
    regions.push_back(region);
}

TerrainRegion TerrainRegions::GetWhole() const
{
    TerrainRegion whole;
    for (const TerrainRegion& region : regions) whole.Merge(region);
    return whole;
}

void Terrain::RequestUpdate()
{
    // All users are queued, as one of them may be without tiles and leave the marks to the next.
    for (Terrain* user : ground->users)
    {
        // Set until `Update` runs, so that a terrain is queued once however many marks come in.
        if (std::exchange(user->updatepending, true)) continue;
        if (const auto home = user->GetWorld()) home->terrainrenderqueue.Insert(user->GetShared());
    }
}

void Terrain::RequestPhysicsSync()
{
    if (std::exchange(physicspending, true)) return;
    if (const auto home = GetWorld()) home->terrainphysicsqueue.Insert(GetShared());
}

void Terrain::InvalidateLayers()
{
    ground->layersdirty = true;
    RequestUpdate();
}

void Terrain::MarkHeights(const TerrainRegion& points)
{
    ground->heightregions.Add(points);
    MarkTiles(points);
    RequestUpdate();
    for (Terrain* user : ground->users)
    {
        user->physicsheightregions.Add(points);
        user->RequestPhysicsSync();
        user->MarkNavigation(points);
        for (const auto& layer : user->meshlayers) layer->InvalidateGround(points);
    }
}

void Terrain::MarkNavigation(const TerrainRegion& points)
{
    if (points.GetWidth() == resolution.x) return UpdateNavObstacle(); // the old ground may lie outside of the new box
    // The first region queues the terrain, and later ones join it until `SyncNavigation` empties
    // the list. Without a world or navigation meshes nothing is noted.
    if (navigationregions.IsEmpty())
    {
        const auto home = GetWorld();
        if (!home || home->navmeshes.Empty()) return;
        home->terraineditqueue.Insert(GetShared());
    }
    navigationregions.Add(points);
}

/// A point on a border belongs to the tiles on both sides.
void Terrain::MarkTiles(const TerrainRegion& points)
{
    // With tiles of 64, point 64 gives 63 / 64 = 0 to 64 / 64 = 1, so two tiles, and point 65 only
    // tile 1. For point 0, -1 / 64 rounds toward zero and stays at tile 0.
    for (int x = (points.x0 - 1) / TILE_SIZE; x <= points.x1 / TILE_SIZE; ++x)
    {
        for (int y = (points.y0 - 1) / TILE_SIZE; y <= points.y1 / TILE_SIZE; ++y)
        {
            if (ground->tiledirty[ground->GetTileIndex(x, y)]) continue;
            ground->tiledirty[ground->GetTileIndex(x, y)] = true;
            ground->dirtytiles.emplace_back(x, y);
        }
    }
}

void Terrain::MarkPaint(const TerrainRegion& cells)
{
    ground->paintregions.Add(cells);
    RequestUpdate();
}

void Terrain::MarkVisibility(const TerrainRegion& points)
{
    // Holes leave the heights alone, so unlike in `MarkHeights` no tiles are marked.
    ground->visibilityregions.Add(points);
    RequestUpdate();
    for (Terrain* user : ground->users)
    {
        user->physicsvisibilityregions.Add(points);
        user->RequestPhysicsSync();
        user->MarkNavigation(points);
    }
}

// To the renderer

void Terrain::Update()
{
    // Cleared even when there are no tiles, so that a later mark can queue the terrain again. The
    // marks themselves then stay in the ground.
    updatepending = false;
    if (tiles.empty()) return;

    const TerrainRegions heights = std::exchange(ground->heightregions, {});
    const TerrainRegions holes = std::exchange(ground->visibilityregions, {});
    for (const TerrainRegion& points : heights)
        Upload(*ground, ground->heightmap, points, TERRAINSLOT_HEIGHTS, TEXTUREFILTER_LINEAR);
    for (const TerrainRegion& points : holes)
        Upload(*ground, ground->visibilitymap, points, TERRAINSLOT_HOLES, TEXTUREFILTER_NEAREST);
    if (!heights.IsEmpty() || !holes.IsEmpty())
        for (Terrain* user : ground->users)
        {
            user->QueueShadowUpdate();
            Post(user->rendernode, &Render::RenderNode::Deform, INFINITY);
        }

    // If the normal map does not fit the first user, all of it is redone. Otherwise each region
    // grows by one point on each side, because a normal depends on its neighbours: 10 to 12
    // becomes 9 to 13.
    if (!ground->users.front()->FitsNormalMap())
        UpdateNormals();
    else
        for (const TerrainRegion& points : heights)
            UpdateNormals(points.x0 - 1, points.y0 - 1, points.GetWidth() + 2, points.GetHeight() + 2);

    if (!ground->paintregions.IsEmpty()) UpdatePaint();
    // After the normals, which may have set the flag; earlier, a new scale would wait for the next
    // update.
    if (std::exchange(ground->layersdirty, false)) SendLayers();
    UpdateTileBounds();
}

void Terrain::UpdateNormals(int x, int y, int width, int height)
{
    if (tiles.empty()) return;
    TerrainRegion points = ground->GetWhole();
    // All users share one normal map, so the first one's scale decides. When it does not fit, or
    // there is no map yet, the region asked for is ignored and the whole ground is done.
    if (const Terrain& owner = *ground->users.front(); !owner.FitsNormalMap())
    {
        ground->normalscale = owner.GetNormalScale();
        ground->layersdirty = true; // the terrain's update is due already
    }
    else if (ground->normalmap)
    {
        points = points.Clip({ x, y, x + width - 1, y + height - 1 });
    }
    if (points.IsEmpty()) return;

    // The buffer may be unfilled because `points` is the whole ground here, so each texel is about
    // to be written.
    if (!ground->normalmap)
        ground->normalmap = CreatePixmap(resolution, TEXTURE_RGBA,
                                         CreateUnfilledBuffer(sizeof(uint32_t) * resolution.x * resolution.y));

    ComputeNormals(*ground, points);
    Upload(*ground, ground->normalmap, points, TERRAINSLOT_NORMALS, TEXTUREFILTER_LINEAR);
    // Follows the upload, which may have put a new texture into the first slot.
    SetTexture(*ground, ground->material->textures[TERRAINSLOT_NORMALS], TERRAINSLOT_SPARE_NORMALS);
}

void Terrain::UpdatePaint()
{
    TerrainRegions changed = std::exchange(ground->paintregions, {});
    // New maps hold nothing of the earlier paint, so all cells are worked out, not just the
    // changed ones.
    if (ground->alphamap && !ground->weightmap)
    {
        ground->layermap = CreatePixmap(resolution, TEXTURE_RGBA8_UINT);
        ground->weightmap = CreatePixmap(2 * resolution.x, 2 * resolution.y, TEXTURE_RGBA);
        changed = ground->GetWhole();
    }
    for (const TerrainRegion& cells : changed)
    {
        if (ground->alphamap) UpdateLayerMaps(*ground, cells);
        Upload(*ground, ground->layermap, cells, TERRAINSLOT_LAYERS, TEXTUREFILTER_NEAREST);
        // The weight map has two texels per cell each way: cells 3 to 5 are texels 6 to 11.
        Upload(*ground, ground->weightmap, { 2 * cells.x0, 2 * cells.y0, 2 * cells.x1 + 1, 2 * cells.y1 + 1 },
               TERRAINSLOT_WEIGHTS, TEXTUREFILTER_CUBIC);
    }
}

void Terrain::CompressWeights()
{
    // Only the texture is compressed. The weight map stays as it was, for further painting, and
    // when the conversion fails the texture does too.
    if (!ground->weightmap) return;
    if (const auto compressed = ground->weightmap->Convert(TEXTURE_BC7))
        Upload(*ground, compressed, {}, TERRAINSLOT_WEIGHTS, TEXTUREFILTER_CUBIC);
    else
        Print("Warning: Failed to convert to BC7 format. Load the ISPC texture compression plugin for more compressed "
              "terrain data");
}

void Terrain::SendLayers()
{
    std::vector<RenderTerrain::Layer> records;
    RenderMaterial::TerrainSurface surface{ .resolution = resolution, .normalscale = ground->normalscale };
    // Starts at 0, so that it can shrink when a layer is removed or flattened.
    ground->relief = 0;
    for (const TerrainLayer& layer : ground->layers)
    {
        // A layer without a material still gets a record, which keeps the records in step with
        // `ground->layers`; the surface's list leaves it out. At a resolution of 1024, a scale of
        // 4 and textures 1024 wide, the factor is 0.5 * 256 = 128.
        const auto mirror = layer.material ? layer.material->render : nullptr;
        const float texels = layer.material ? layer.material->GetTextureSize().x : 1024;
        records.push_back({ mirror, 512.0f / resolution.x * (texels / layer.scale), uint32_t(layer.mapping) });
        if (mirror) surface.layers.push_back(mirror);
        if (layer.material) ground->relief = std::max(ground->relief, GetRelief(*layer.material));
    }
    for (Terrain* user : ground->users)
        for (const auto& tile : user->tiles) tile->SetRelief(ground->relief);
    for (Terrain* user : ground->users) Post(user->GetRenderTerrain(), &RenderTerrain::SetLayers, records);
    for (const auto& own : { ground->material, ground->maskedmaterial })
        Post(own->render, &RenderMaterial::SetTerrain, surface);
}

void Terrain::UpdateTileBounds()
{
    // The list is taken whole and each flag cleared, so that a tile can be marked anew. Its range
    // is found once and serves the tile at the same index in each user.
    for (const iVec2& tile : std::exchange(ground->dirtytiles, {}))
    {
        const size_t index = ground->GetTileIndex(tile.x, tile.y);
        ground->tiledirty[index] = false;
        ground->tileheights[index] = FindHeightRange(ground->GetHeights(), tile);
        for (Terrain* user : ground->users) user->tiles[index]->SetHeightRange(ground->tileheights[index]);
    }
}

// To physics and navigation

/// Of all cells that have one of the points as a corner.
Aabb Terrain::GetWorldBox(const TerrainRegion& points, float bottom, float top) const
{
    // The terrain's middle is its origin. At a resolution of 1024, point 10 gives 9 to 11, so -503
    // to -501.
    const Vec3 middle(resolution.x / 2, 0, resolution.y / 2);
    const Aabb box(Vec3(points.x0 - 1, bottom, points.y0 - 1) - middle,
                   Vec3(points.x1 + 1, top, points.y1 + 1) - middle);
    return TransformAabb(box, matrix, Mat4(), true);
}

void Terrain::SyncPhysics()
{
    const auto home = GetWorld();
    // Without a world the flag is left standing, since the exchange is then not reached.
    if (!home || !std::exchange(physicspending, false)) return;

    // Copied before the lists are emptied, for both calls of `tell` need it. Their boxes are as
    // high as can be, because they must hold the ground before and after the change.
    TerrainRegions changed = physicsheightregions;
    for (const TerrainRegion& r : physicsvisibilityregions) changed.Add(r);

    Physics::PhysicsThreadManager& physics = *home->physicsmanager;
    const auto tell = [&](auto command)
    {
        if (!physicsnode) return; // gone with the collider
        for (const TerrainRegion& r : changed) physics.Post(physicsnode, command, GetWorldBox(r, -HIGHEST, HIGHEST));
    };
    // The node is told before the new data is posted and once more after it, so these blocks must
    // stay in this order.
    tell(&Physics::PhysicsNode::ShapeChanges);
    for (const TerrainRegion& r : std::exchange(physicsheightregions, {}))
        physics.Post(heightfield->physicsshape, &PhysicsShape::SetHeightFieldElevations, r.x0, r.y0, r.GetWidth(),
                     r.GetHeight(), CopyRegion<uint16_t>(ground->heightmap, r));
    for (const TerrainRegion& r : std::exchange(physicsvisibilityregions, {}))
        physics.Post(heightfield->physicsshape, &PhysicsShape::SetHeightFieldAttributes, r.x0, r.y0, r.GetWidth(),
                     r.GetHeight(), CopyRegion<uint8_t>(ground->visibilitymap, r));
    tell(&Physics::PhysicsNode::ShapeChanged);
}

void Terrain::SyncNavigation()
{
    // Taken before the checks: with the list empty, the next mark queues the terrain again.
    const TerrainRegions changed = std::exchange(navigationregions, {});
    const auto home = GetWorld();
    if (!home || !Navigation::IsObstacle(*this)) return;
    for (const TerrainRegion& points : changed)
        for (const auto& navmesh : home->navmeshes.Lock())
            navmesh->Invalidate(GetWorldBox(points, ground->lowest, ground->highest));
}

}
