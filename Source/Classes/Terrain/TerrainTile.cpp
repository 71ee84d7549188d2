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

constexpr int MESHES_PER_LEVEL = 2;

std::shared_ptr<Mesh> CreateQuadGrid(int level)
{
    const auto mesh = CreatePlaneMesh(TILE_SIZE, TILE_SIZE, TILE_SIZE >> level, TILE_SIZE >> level, MESH_QUADS);
    for (Vertex& vertex : mesh->vertices.Edit())
    {
        vertex.position += Vec3(TILE_SIZE / 2, 0, TILE_SIZE / 2);
        vertex.displacement = 1;
    }
    mesh->UpdateBounds();
    mesh->MarkModified();
    mesh->SetTessellation(true);
    return mesh;
}

}

std::vector<std::shared_ptr<Mesh>> CreateTerrainPatches(const std::shared_ptr<Material>& material)
{
    std::vector<std::shared_ptr<Mesh>> patches;
    for (int level = 0; level < Model::MAX_LODS; ++level)
    {
        patches.push_back(CreateQuadGrid(level));
        TerrainPatchData::FillPatchMesh(*patches.emplace_back(CreateMesh(MESH_TRIANGLES)), level);
    }
    for (const auto& mesh : patches)
    {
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
    if (flags & BOUNDS_LOCAL) localbounds = Aabb(Vec3(0, heights.x, 0), Vec3(TILE_SIZE, heights.y, TILE_SIZE));
    QueueBounds(flags & BOUNDS_LOCAL);
    Entity::UpdateBounds(flags & ~BOUNDS_LOCAL);
    if (flags & BOUNDS_RECURSIVE) recursivebounds = Aabb(bounds.min - relief, bounds.max + relief);
}

}
