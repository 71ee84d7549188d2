/*
 * Builds terrains, duplicates them, and keeps their tiles and boxes in step with them. The maps,
 * layers and materials live in a TerrainGround, which several terrains may share and which lists
 * them as its users; tiles, height field and render node belong to one terrain. CreateTerrain
 * makes a new ground and passes it to Initialize, while Instantiate passes on an existing one and
 * Copy fills a new one from the old maps. Changes are mostly marked here and carried out by a
 * later update, which RequestUpdate and RequestPhysicsSync ask for.
 */
#include "Terrain/Terrain.h"

#include "Files/System.h"
#include "Graphics/Materials/Material.h"
#include "Graphics/Materials/ShaderFamily.h"
#include "Math/Math.h"
#include "Math/Transform.h"
#include "Physics/Collider.h"
#include "Rendering/OpenGL/Nodes/RenderTerrain.h"
#include "Rendering/OpenGL/RenderMaterial.h"
#include "Terrain/TerrainGround.h"
#include "Terrain/TerrainTile.h"
#include "World/World.h"

#include <bit>

namespace Corvane
{

using TerrainGrid::TILE_SIZE;

namespace
{

constexpr int LARGEST_SIDE = 16384;
constexpr int MOST_TILES = 32768; // half of all entities that one picture can show

std::shared_ptr<Material> CreateGroundMaterial(const std::shared_ptr<ShaderFamily>& family)
{
    const auto material = CreateMaterial();
    Post(material->render, &Render::RenderMaterial::SetTerrain, Render::RenderMaterial::TerrainSurface());
    material->SetShaderFamily(family);
    return material;
}

std::shared_ptr<TerrainGround> CreateGround(int width, int depth)
{
    const auto ground = std::make_shared<TerrainGround>();
    ground->resolution = iVec2(width, depth);
    ground->tilecount = iVec2(width / TILE_SIZE, depth / TILE_SIZE);
    ground->heightmap = CreatePixmap(width, depth, TEXTURE_R16);
    // The whole ground counts as changed, so that the first update covers all of it and not just
    // later edits.
    ground->heightregions = ground->GetWhole();
    ground->layersdirty = true;

    // The lists for each tile share the order of Terrain::tiles, column by column, and CreateTiles
    // reads them by the same index.
    const size_t tilecount = size_t(ground->tilecount.x) * ground->tilecount.y;
    ground->tilehiddencounts.resize(tilecount);
    ground->tileheights.resize(tilecount);
    ground->tiledirty.resize(tilecount);

    const auto family = LoadShaderFamily(u"Shaders/Terrain.fam");
    ground->material = CreateGroundMaterial(family);
    ground->maskedmaterial = CreateGroundMaterial(family);
    ground->maskedmaterial->SetAlphaMask(true);
    ground->patches = CreateTerrainPatches(ground->material);
    return ground;
}

}

bool Terrain::IsValidSide(int side)
{
    // The lower limit comes first and keeps negative numbers from the cast. 64 and 128 pass; 96
    // has two bits set and fails. A side that passes is a whole number of tiles.
    return side >= TILE_SIZE && side <= LARGEST_SIDE && std::has_single_bit(static_cast<unsigned>(side));
}

std::shared_ptr<Terrain> CreateTerrain(std::shared_ptr<World> world, int width, int depth)
{
    if (!Terrain::IsValidSide(width) || !Terrain::IsValidSide(depth)) return nullptr;
    // 16384 x 8192 points make 256 x 128 = 32768 tiles, which just fits; 16384 x 16384 would make
    // 65536.
    if (width / TILE_SIZE * (depth / TILE_SIZE) > MOST_TILES)
    {
        Print("Error: The largest terrain has 16384 x 8192 points.");
        return nullptr;
    }
    // Initialize hands out shared pointers to the terrain, so it has to run after make_shared and
    // cannot be part of the constructor.
    const auto terrain = std::make_shared<Terrain>();
    terrain->Initialize(world, CreateGround(width, depth));
    return terrain;
}

std::shared_ptr<Terrain> CreateTerrain(std::shared_ptr<World> world, int size)
{
    return CreateTerrain(std::move(world), size, size);
}

// The empty ground lets methods use the pointer without a test; Initialize replaces it.
Terrain::Terrain() : ground(std::make_shared<TerrainGround>())
{
    ground->users.push_back(this);
    navobstacle = true;
    pickmode = PICK_MESH;
}

Terrain::~Terrain()
{
    ClearMeshLayers();
    // The users are plain pointers and a shared ground may outlive this terrain, so it has to
    // leave the list here.
    std::erase(ground->users, this);
    RequestUpdate(); // the normal map may pass to an instance of another scale
}

void Terrain::Initialize(const std::shared_ptr<World>& home, std::shared_ptr<TerrainGround> shared)
{
    ground = std::move(shared);
    ground->users.push_back(this);
    resolution = ground->resolution;
    rendernode = std::make_shared<Render::RenderTerrain>(resolution, ground->material->render);
    AddToWorld(home);
    if (home) home->terrains.Add(GetShared());

    // SetLodDistance reaches the tiles that exist, so they are created before it. Likewise
    // heightfield is set before SetCollider, which puts that member in place of any height field
    // it is given.
    CreateTiles();
    SetLodDistance(64, 128, 256);
    SetCollisionType(COLLISION_SCENE);
    heightfield = CreateHeightfieldCollider(Vec3(resolution.x, 1, resolution.y));
    SetCollider(heightfield);
    RequestUpdate();
}

void Terrain::CreateTiles()
{
    for (int x = 0; x < ground->tilecount.x; ++x)
    {
        for (int y = 0; y < ground->tilecount.y; ++y)
        {
            // The index equals x * tilecount.y + y: with 2 x 4 tiles, tile (1, 2) has index 6. The
            // ground may already be sculpted when an instance is made, so its heights and holes
            // are taken over at once.
            const size_t index = tiles.size();
            TerrainTile& tile = *tiles.emplace_back(std::make_shared<TerrainTile>());
            tile.Initialize(GetSelf(), ground->patches, iVec2(x, y), resolution);
            tile.SetHeightRange(ground->tileheights[index]);
            // A tile is hidden as a whole once all of its 64 x 64 = 4096 points are holes.
            tile.SetHidden(ground->tilehiddencounts[index] == TILE_SIZE * TILE_SIZE);
        }
    }
}

std::shared_ptr<Render::RenderTerrain> Terrain::GetRenderTerrain() const
{
    return std::dynamic_pointer_cast<Render::RenderTerrain>(rendernode);
}

// Copies

std::shared_ptr<Entity> Terrain::Copy(std::shared_ptr<World> home, bool, bool start)
{
    if (isstatic) return nullptr;
    // A terrain without tiles was never initialized and has no size to create from, so its copy is
    // a bare one too.
    const auto copy = tiles.empty() ? std::make_shared<Terrain>() : CreateTerrain(home, resolution.x, resolution.y);
    copy->ground->layers = ground->layers;
    if (!tiles.empty()) copy->CopyMaps(*ground);
    return FinishDuplicate(copy, start);
}

void Terrain::CopyMaps(const TerrainGround& source)
{
    // Maps that the source lacks are skipped. The others are duplicated, so later edits of either
    // terrain leave the other alone, and the calls below mark the new contents as changed.
    for (const auto map : { &TerrainGround::heightmap, &TerrainGround::visibilitymap, &TerrainGround::materialmap,
                            &TerrainGround::alphamap })
        if (source.*map) (*ground).*map = std::static_pointer_cast<Pixmap>((source.*map)->Copy());
    for (const auto own : { &TerrainGround::material, &TerrainGround::maskedmaterial })
        ((*ground).*own)->SetTessellation((source.*own)->GetTessellation());
    if (ground->heightmap) HeightsReplaced();
    if (ground->visibilitymap) HolesReplaced();
    if (ground->materialmap) MarkPaint(ground->GetWhole());
}

std::shared_ptr<Entity> Terrain::Instantiate(std::shared_ptr<World> home, bool recursive, bool start)
{
    if (isstatic) return nullptr;
    if (tiles.empty()) return Copy(std::move(home), recursive, start);
    const auto instance = std::make_shared<Terrain>();
    instance->Initialize(home, ground);
    // The instance has a height field collider of its own that knows nothing of the shared ground
    // yet, so all heights, and the holes if there are any, are queued for physics.
    instance->physicsheightregions = ground->GetWhole();
    if (ground->visibilitymap) instance->physicsvisibilityregions = ground->GetWhole();
    instance->RequestPhysicsSync();
    return FinishDuplicate(instance, start);
}

std::shared_ptr<Entity> Terrain::FinishDuplicate(const std::shared_ptr<Terrain>& duplicate, bool start)
{
    // The layers' materials keep a list of the terrains that use them, and the duplicate has to be
    // in it as well.
    for (const TerrainLayer& layer : ground->layers)
        if (layer.material) layer.material->terrains.Insert(duplicate);
    duplicate->InvalidateLayers();
    duplicate->texturesize = texturesize;
    if (!tiles.empty())
    {
        // SetLodDistance gives all tiles the same distances, so the first one speaks for the rest.
        const Vec3 distance = tiles[0]->GetLodDistance();
        duplicate->SetLodDistance(distance.x, distance.y, distance.z);
    }
    CopyProperties(duplicate);
    if (prefab) // it has not the prefab's kids
    {
        duplicate->prefab = nullptr;
        duplicate->prefabmember = false;
        duplicate->prefabuuid.clear();
    }
    duplicate->StartKids();
    if (start) duplicate->StartComponents();
    return duplicate;
}

// Settings that reach the tiles

void Terrain::SetLodDistance(float near, float middle, float far)
{
    for (const auto& tile : tiles) tile->SetLodDistance(near, middle, far);
}

void Terrain::SetRenderLayers(uint32_t layers, bool recursive)
{
    // The tiles draw the terrain, so they follow even when the call is not recursive.
    for (const auto& tile : tiles) tile->SetRenderLayers(layers, false);
    Entity::SetRenderLayers(layers, recursive);
}

void Terrain::SetShadows(bool cast)
{
    Entity::SetShadows(cast);
    for (const auto& tile : tiles) tile->SetShadows(cast);
}

void Terrain::SetCollider(std::shared_ptr<Collider> shape)
{
    // Another terrain's height field is exchanged for this one's own, for instance when properties
    // are copied. An empty shape passes through and leaves the terrain without a collider.
    Entity::SetCollider(shape && shape->kind == COLLIDER_HEIGHTFIELD ? heightfield : std::move(shape));
}

bool Terrain::BuildCollider()
{
    if (!collider) SetCollider(heightfield);
    return true;
}

void Terrain::Staticize(bool recursive)
{
    // Pending edits are worked into the maps first, while the terrain can still change.
    Update();
    Entity::Staticize(recursive);
    for (const auto& tile : tiles) tile->Staticize(true);
    // A ground shared with a terrain that is not static still needs its working maps, so the last
    // user to become static compresses the weights and lets them go.
    if (!std::ranges::all_of(ground->users, &Terrain::isstatic)) return;
    CompressWeights();
    ground->normalmap = ground->weightmap = nullptr;
}

// Boxes

/// Every move and every change of scale passes here.
void Terrain::UpdateBounds(int flags)
{
    if (flags & BOUNDS_LOCAL)
    {
        const Vec2 half(resolution.x * 0.5f, resolution.y * 0.5f);
        // The box reaches at least from 0 to 1 in height, so flat ground has some thickness. With
        // 512 x 512 points and heights from 5 to 80 it spans -256 to 256 on both sides and 0 to 80
        // upwards.
        localbounds = Aabb(Vec3(-half.x, std::min(ground->lowest, 0.0f), -half.y),
                           Vec3(half.x, std::max(ground->highest, 1.0f), half.y));
        QueueBounds(BOUNDS_LOCAL);
    }
    if (flags & BOUNDS_GLOBAL)
    {
        Entity::UpdateBounds(BOUNDS_GLOBAL);
        // A new scale changes the normals, so the normal map may have to be computed again.
        if (!FitsNormalMap()) RequestUpdate();
    }
    if ((flags & BOUNDS_RECURSIVE) && recursiveboundsdirty) UpdateRecursiveBounds();
}

/// The terrain has not moved, so navigation hears of the edited region alone.
void Terrain::FitBoundsToHeights()
{
    UpdateBounds(BOUNDS_LOCAL);
    // This needs the local box from the line before. It sets the world box directly instead of
    // going through the global branch of UpdateBounds, which is meant for moves.
    bounds = TransformAabb(localbounds, matrix, Mat4(), true);
    QueueBounds(BOUNDS_GLOBAL);
    InvalidateRecursiveBounds();
}

/// The tiles stand out of the terrain's own box as little as the ground, so its cost does not grow with their number.
void Terrain::UpdateRecursiveBounds()
{
    // The larger of the two margins covers both: a relief of 3 and a reach of 7 widen the box by 7
    // on each side.
    const float reach = std::max(ground->relief, GetMeshLayerReach());
    recursiveboundsdirty = false;
    recursivebounds = Aabb(bounds.min - reach, bounds.max + reach);
    // A kid whose box is not finite is left out, as merging it would spoil the whole box.
    for (const auto& kid : GetKidsWithoutTiles())
        if (const Aabb& box = kid->GetRecursiveBounds(); IsFinite(box.min) && IsFinite(box.max))
            recursivebounds.Merge(box);
    QueueBounds(BOUNDS_RECURSIVE);
}

std::vector<std::shared_ptr<Entity>> Terrain::GetKidsWithoutTiles() const
{
    // Looking at one position is enough to tell whether the tiles still lead the list: with 4
    // tiles and 6 kids, the last tile at index 3 means that the final two kids are returned.
    // Otherwise all kids are returned, tiles included. The tests before it keep the index in
    // range.
    const bool inplace = !tiles.empty() && kids.size() >= tiles.size() && kids[tiles.size() - 1] == tiles.back();
    return { kids.begin() + (inplace ? tiles.size() : 0), kids.end() };
}

}
