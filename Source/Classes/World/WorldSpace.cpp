/*
 * Keeps track of where entities are: it builds the octree, answers picks and area queries from it,
 * and finds the lights whose shadows a move has made stale. Entities that moved wait in a queue,
 * and `UpdateOctree` puts them in place before the tree is read. Shadow changes gather in
 * `movedentities` with the bounds from before the move, until `UpdateMovedEntities` compares these
 * with the present bounds and clears the list. Points, radii and boxes that are not finite are
 * kept away from the tree.
 */
#include "World/World.h"

#include "Entities/Lights/Light.h"
#include "Math/Math.h"
#include "Models/Mesh.h"
#include "Rendering/OpenGL/Nodes/RenderOctreeNode.h"
#include "Rendering/OpenGL/Nodes/RenderWorld.h"
#include "World/OctreeNode.h"

#include <cmath>
#include <optional>
#include <unordered_set>

namespace Corvane
{

namespace
{

bool IsFiniteBox(const Aabb& box)
{
    return IsFinite(box.min) && IsFinite(box.max);
}

/// Has the lights around places redraw their shadows, each light once.
class ShadowRefresh
{
public:
    explicit ShadowRefresh(const Core::OctreeNode& octree) : octree(octree) {}

    void Around(const Aabb& box)
    {
        nearby.clear();
        octree.GetLightsInArea(box, nearby);
        for (Light* light : nearby)
        {
            if (light->GetType() == LIGHT_DIRECTIONAL || done.contains(light)) continue;
            // A light that does not reach this box is not marked as done, so a later place can
            // still refresh it.
            if (!light->IntersectsPoint(box.center, box.radius)) continue;
            done.insert(light);
            light->InvalidateShadows();
        }
    }

    /// A short way is looked at as a whole, of a long one only the ends.
    void AroundMove(const Aabb& from, const Aabb& to)
    {
        // From x = 0 to x = 5 one merged box is searched. From 0 to 100 it is two boxes, as a
        // merged one would also refresh lights along the way that reach neither end.
        constexpr float SHORT_WAY = 8;
        if (from.center.DistanceToPoint(to.center) < SHORT_WAY) return Around(from.Merged(to));
        Around(from);
        Around(to);
    }

private:
    const Core::OctreeNode& octree;
    std::vector<Light*> nearby;
    std::unordered_set<const Light*> done;
};

}

// The octree

void World::CreateOctree(float size)
{
    constexpr float LEAF_SIZE = 16;
    constexpr float CELLAR = 10; // so that a floor at height 0 lies on no border between cells

    octreesize = size;
    const float half = size / 2;
    // Halvings from the root down to cells of about 16: a size of 1024 gives log2(64) = 6 levels,
    // 1000 rounds to 6 as well, and anything below 16 gives 0. At 1024 the root reaches from -522
    // to 512 in height.
    const int level = std::max(0, static_cast<int>(std::lround(std::log2(double(size) / LEAF_SIZE))));
    octree = CreateOctreeNode(Aabb(Vec3(-half, -half - CELLAR, -half), Vec3(half)), level);
    octree->world = GetShared();
    Post(renderworld, &Render::RenderWorld::SetOctree, octree->twin);
}

void World::SetOctreeSize(float size)
{
    if (!std::isfinite(size) || size <= 0 || size == octreesize) return;

    std::vector<std::shared_ptr<Entity>> placed;
    // The entities must be collected before `CreateOctree` replaces the root. Each then leaves its
    // old node before it looks for one in the new tree.
    octree->GetEntities(placed);
    CreateOctree(size);
    for (const auto& entity : placed)
    {
        entity->RemoveFromOctree();
        entity->UpdateOctree(false);
    }
    UpdateOctree();
}

void World::UpdateOctree()
{
    Mesh::UpdateSharers();
    placementqueue.Drain([](const std::shared_ptr<Entity>& entity) { entity->UpdateOctree(true); });
}

// Queries

PickInfo World::Pick(const Vec3& p0, const Vec3& p1, float radius, bool closest, PickFilter filter,
                     std::shared_ptr<Object> extra)
{
    PickInfo pick;
    FlushTerrainEdits();
    UpdateOctree();
    // Comes after the two updates, so even a refused pick has emptied the queues.
    if (!IsFinite(p0) || !IsFinite(p1) || !IsFinite(radius)) return pick;
    pick.success = octree->Pick(p0, p1, pick, radius, closest, filter, extra);
    if (pick.success) pick.ComputeTexCoords();
    return pick;
}

PickInfo World::Pick(float x0, float y0, float z0, float x1, float y1, float z1, float radius, bool closest,
                     PickFilter filter, std::shared_ptr<Object> extra)
{
    return Pick(Vec3(x0, y0, z0), Vec3(x1, y1, z1), radius, closest, filter, std::move(extra));
}

std::vector<std::shared_ptr<Entity>> World::GetEntitiesInArea(const Vec3& min, const Vec3& max)
{
    FlushTerrainEdits();
    UpdateOctree();
    std::vector<std::shared_ptr<Entity>> found;
    if (const Aabb area(min, max); IsFiniteBox(area)) octree->GetEntitiesInArea(area, found);
    return found;
}

// The callback runs during the walk through the tree. Without one, or with a box that is not
// finite, only the queues are worked off.
void World::ForEachEntityInArea(const Aabb& area, EntityCallback callback, std::shared_ptr<Object> extra)
{
    FlushTerrainEdits();
    UpdateOctree();
    if (callback && IsFiniteBox(area)) octree->ForEachEntityInArea(area, callback, extra);
}

// Shadows

void World::QueueShadowUpdate(const std::shared_ptr<Entity>& entity, const Aabb& bounds)
{
    // The limit is tested before adding, so the merge never touches the new entry.
    if (movedentities.size() >= movedlimit) MergeMovesOfDeadEntities();
    movedentities.push_back({ bounds, entity });
}

void World::RefreshShadows(const Aabb& bounds)
{
    QueueShadowUpdate(nullptr, bounds);
}

/// Keeps the list of a world that is not rendered from growing for ever.
void World::MergeMovesOfDeadEntities()
{
    constexpr size_t FIRST_LIMIT = 4096;

    // Entries of `RefreshShadows` have no entity and count as expired, so they are merged too. Of
    // 5000 entries with 4800 expired, 201 remain and the limit is 4096; with 3000 living ones 3001
    // remain and it becomes 6002. Doubling keeps a long list of living entities from being
    // searched at every addition.
    std::optional<Aabb> merged;
    for (const MovedEntity& move : movedentities)
        if (move.entity.expired() && IsFiniteBox(move.bounds))
            merged = move.bounds.Merged(merged.value_or(move.bounds));
    std::erase_if(movedentities, [](const MovedEntity& move) { return move.entity.expired(); });
    if (merged) movedentities.push_back({ *merged, {} });
    movedlimit = std::max(FIRST_LIMIT, 2 * movedentities.size());
}

void World::UpdateMovedEntities()
{
    UpdateOctree();
    ShadowRefresh refresh(*octree);
    for (size_t i = 0; i < movedentities.size(); i++)
    {
        // A copy, because the bounds are still needed after calls into the entity, and a growing
        // list would leave a reference dangling.
        const Aabb before = movedentities[i].bounds;
        // A hidden or deleted entity casts no shadow at its present place, so only the place it
        // left is refreshed.
        const auto entity = movedentities[i].entity.lock();
        if (entity && !entity->GetHidden(true))
            refresh.AroundMove(before, entity->GetRecursiveBounds());
        else
            refresh.Around(before);
        if (entity) entity->shadowupdatequeued = false;
    }
    movedentities.clear();
}

void World::AddLinkedWorld(std::shared_ptr<World> world)
{
    // A null world or a link to itself is ignored.
    if (world && world.get() != this) linkedworlds.Add(world);
}

}
