#include "Navigation/NavGeom.h"

#include "Math/Math.h"
#include "Math/Transform.h"
#include "Models/Mesh.h"
#include "Navigation/NavMesh.h"
#include "Navigation/NavTile.h"
#include "Physics/Collider.h"
#include "Terrain/MeshLayer.h"
#include "Terrain/Terrain.h"
#include "World/World.h"

namespace Corvane::Navigation
{

namespace
{

/// Else its flag is only the one that its kind starts with.
bool WasTold(const Entity& entity)
{
    return entity.gltfextras.contains("navobstacle");
}

bool IsOwnObstacle(const Entity& entity)
{
    const int type = entity.GetCollisionType();
    return entity.GetNavObstacle() && (WasTold(entity) || (type != COLLISION_NONE && type != COLLISION_TRIGGER));
}

bool TakesOutAllBelow(const Entity& entity)
{
    return !entity.navagent.expired() || (!entity.GetNavObstacle() && WasTold(entity));
}

/// The part of the world that bears on one tile.
class TileArea
{
public:
    TileArea(const NavMesh& navmesh, const NavTile& tile)
        : region(navmesh.GetSettings().GetRegion()), box(navmesh.GetSettings().GrowByReach(tile.bounds)),
          matrix(navmesh.GetMatrix()), inverse(matrix.Inverse()), worldbox(GetBox(Mat4()))
    {
    }

    Aabb GetBox(const Mat4& space) const { return TransformAabb(box, matrix, space, true); }
    const Aabb& GetWorldBox() const { return worldbox; }

    /// Takes a mesh that a matrix places in the world, if it reaches in here.
    void Offer(std::shared_ptr<const Mesh> mesh, const Mat4& place, std::vector<NavGeom>& geometry,
               bool solid = false) const
    {
        const Mat4 local = inverse * place;
        if (!mesh || !IsFinite(local)) return;
        const Aabb bounds = TransformAabb(mesh->bounds, local, Mat4(), true);
        if (IsFinite(bounds.size) && !bounds.IntersectsAabb(box)) return;
        const bool issky = bounds.ContainsAabb(region);
        geometry.push_back({ std::move(mesh), local, solid && !issky });
    }

private:
    const Aabb region; // of the whole navigation mesh
    const Aabb box;
    const Mat4 matrix, inverse;
    const Aabb worldbox;
};

void Offer(const std::shared_ptr<Collider>& collider, const Mat4& place, const TileArea& area,
           std::vector<NavGeom>& geometry)
{
    if (collider) area.Offer(collider->GetDebugMesh(MESH_TRIANGLES), place, geometry, !collider->IsStaticOnly());
}

std::shared_ptr<Mesh> GetTriangles(const Terrain& terrain, const TileArea& area)
{
    const Aabb box = area.GetBox(terrain.matrix);
    return IsFinite(box.size) ? terrain.ExtractMesh(Aabb(box.min - Vec3(1), box.max + Vec3(1))) : nullptr;
}

void GatherHierarchy(Entity& entity, const TileArea& area, const std::shared_ptr<NavTile>& tile,
                     std::vector<NavGeom>& geometry)
{
    if (TakesOutAllBelow(entity) || !entity.GetRecursiveBounds().IntersectsAabb(area.GetWorldBox())) return;
    if (IsOwnObstacle(entity))
    {
        const size_t before = geometry.size();
        Offer(entity.collider, entity.matrix, area, geometry);
        if (const auto* terrain = dynamic_cast<const Terrain*>(&entity))
            area.Offer(GetTriangles(*terrain, area), entity.matrix, geometry);
        if (geometry.size() > before) entity.navtiles.insert(tile);
    }
    for (const auto& kid : entity.kids) GatherHierarchy(*kid, area, tile, geometry);
}

void GatherInstances(const MeshLayer& layer, const TileArea& area, std::vector<NavGeom>& geometry)
{
    for (const iVec2& cell : layer.GetInstancesInArea(area.GetBox(layer.GetFrame())))
    {
        const int index = layer.GetVariation(cell.x, cell.y);
        if (index < 0 || !layer.GetNavObstacle(index)) continue;
        Offer(layer.variations[index].collider, layer.GetColliderMatrix(cell.x, cell.y), area, geometry);
    }
}

}

bool IsObstacle(const Entity& entity)
{
    for (const Entity* member = &entity; member; member = member->parent)
        if (TakesOutAllBelow(*member)) return false;
    return IsOwnObstacle(entity);
}

bool HasGeometry(const Entity& entity)
{
    return entity.collider || dynamic_cast<const Terrain*>(&entity);
}

std::vector<NavGeom> GatherObstacles(const NavMesh& navmesh, const std::shared_ptr<NavTile>& tile)
{
    std::vector<NavGeom> geometry;
    const auto world = navmesh.GetWorld();
    if (!world) return geometry;
    const TileArea area(navmesh, *tile);
    for (const auto& entity : world->GetEntitiesInArea(area.GetWorldBox().min, area.GetWorldBox().max))
        GatherHierarchy(*entity, area, tile, geometry);
    for (const auto& entity : world->hiddenroots.Lock())
        if (entity->hidden && !entity->parent) GatherHierarchy(*entity, area, tile, geometry);
    return geometry;
}

void GatherMeshLayers(const NavMesh& navmesh, const NavTile& tile, std::vector<NavGeom>& geometry)
{
    const auto world = navmesh.GetWorld();
    if (!world) return;
    const TileArea area(navmesh, tile);
    for (const auto& terrain : world->terrains.Lock())
        for (const auto& layer : terrain->meshlayers)
            if (layer->GetNavObstacle()) GatherInstances(*layer, area, geometry);
}

}
