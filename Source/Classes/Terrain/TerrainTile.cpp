/*
 * Builds the flat meshes that make up a terrain's surface and places the tiles that draw them. One
 * list from `CreateTerrainPatches` goes to `TerrainTile::Initialize`, which relies on its order to
 * assign the levels of detail. As the meshes hold no heights, a tile's boxes come from
 * `SetHeightRange` and `SetRelief`, which have to follow the ground's changes.
 */
#include "Terrain/TerrainTile.h"

#include "Rendering/OpenGL/Nodes/RenderNode.h"
#include "Rendering/OpenGL/RenderMesh.h"
#include "Terrain/TerrainGrid.h"
#include "Terrain/TerrainPatchData.h"

namespace Corvane
{

using TerrainGrid::TILE_SIZE;

namespace
{

// Even numbers are quads, odd ones triangles: number 5 is the triangle patch of level 5 / 2 = 2.
constexpr int MESHES_PER_LEVEL = 2, PATCH_COUNT = Model::MAX_LODS * MESHES_PER_LEVEL;

std::shared_ptr<Mesh> CreateQuadGrid(int level)
{
    const auto mesh = CreatePlaneMesh(TILE_SIZE, TILE_SIZE, TILE_SIZE >> level, TILE_SIZE >> level, MESH_QUADS);
    for (Vertex& vertex : mesh->vertices.Edit())
    {
        // Moves the plane from around the origin to 0..64, the span that a tile's local box has.
        vertex.position += Vec3(TILE_SIZE / 2, 0, TILE_SIZE / 2);
        vertex.displacement = 1;
    }
    return mesh;
}

std::shared_ptr<Mesh> CreateTriangles(int level)
{
    const auto mesh = CreateMesh(MESH_TRIANGLES);
    TerrainPatchData::FillPatchMesh(*mesh, level);
    return mesh;
}

/// It has the same vertices and indices as those of all other terrains, in memory and on the card.
std::shared_ptr<Mesh> CreatePatch(int number)
{
    struct Shape
    {
        Core::SharedList<Vertex> vertices;
        Core::SharedList<uint32_t> indices;
    };
    // Never deleted, so the lists are still there for meshes destroyed at program exit.
    static auto& shapes = *new std::array<Shape, PATCH_COUNT>;

    const bool quads = number % MESHES_PER_LEVEL == 0;
    Shape& shape = shapes[number];
    if (shape.vertices.empty())
    {
        const int level = number / MESHES_PER_LEVEL;
        const auto first = quads ? CreateQuadGrid(level) : CreateTriangles(level);
        shape = { first->vertices, first->indices };
    }
    const auto mesh = CreateMesh(quads ? MESH_QUADS : MESH_TRIANGLES);
    mesh->vertices = shape.vertices;
    mesh->indices = shape.indices;
    mesh->rendermesh->common = true;
    mesh->SetTessellation(quads);
    mesh->UpdateBounds();
    mesh->MarkModified();
    return mesh;
}

}

std::vector<std::shared_ptr<Mesh>> CreateTerrainPatches(const std::shared_ptr<Material>& material)
{
    std::vector<std::shared_ptr<Mesh>> patches;
    for (int number = 0; number < PATCH_COUNT; ++number)
    {
        const auto& mesh = patches.emplace_back(CreatePatch(number));
        mesh->SetMaterial(material);
        Post(mesh->rendermesh, &Render::RenderMesh::SetTerrainValue, mesh->type);
    }
    return patches;
}

void TerrainTile::Initialize(const std::shared_ptr<Entity>& terrain, const std::vector<std::shared_ptr<Mesh>>& patches,
                             const iVec2& cell, const iVec2& resolution)
{
    pickmode = PICK_NONE;
    collisiontype = COLLISION_NONE;
    navobstacle = false;
    properties["save"] = false;
    // Relative to the terrain, whose middle is its origin: with a resolution of 1024, cell 0
    // starts at -512 and cell 15 at 448.
    position = Vec3(cell.x * TILE_SIZE - resolution.x / 2, 0, cell.y * TILE_SIZE - resolution.y / 2);

    AddToWorld(terrain->GetWorld());
    Post(rendernode, &Render::RenderNode::SetTerrainLink, terrain->rendernode);
    Post(rendernode, &Render::RenderNode::SetTerrainCell, cell.x, cell.y);
    for (int i = 0; i < std::ssize(patches); ++i) AddMesh(patches[i], i / MESHES_PER_LEVEL);
    UpdateBounds(BOUNDS_LOCAL);
    SetParent(terrain, false);
}

void TerrainTile::SetHeightRange(const Vec2& range)
{
    if (std::exchange(heights, range) != range) UpdateBounds(BOUNDS_ALL);
}

void TerrainTile::SetRelief(float reach)
{
    if (std::exchange(relief, reach) != reach) InvalidateRecursiveBounds();
}

void TerrainTile::UpdateBounds(int flags)
{
    // The flat meshes would give a box without height, so the local one is made here and its flag
    // kept from the base class. The relief comes last, since it widens the `bounds` that the base
    // class has brought up to date.
    if (flags & BOUNDS_LOCAL) localbounds = Aabb(Vec3(0, heights.x, 0), Vec3(TILE_SIZE, heights.y, TILE_SIZE));
    QueueBounds(flags & BOUNDS_LOCAL);
    Entity::UpdateBounds(flags & ~BOUNDS_LOCAL);
    if (flags & BOUNDS_RECURSIVE) recursivebounds = Aabb(bounds.min - relief, bounds.max + relief);
}

}
