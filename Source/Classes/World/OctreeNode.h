#pragma once

#include "Entities/OctreeEntry.h"
#include "Entities/PickInfo.h"
#include "Math/Geometry/Aabb.h"

#include <array>
#include <vector>

namespace Corvane
{

class Light;
class World;

namespace Render
{
class RenderOctreeNode;
}

using EntityCallback = void (*)(std::shared_ptr<Entity> entity, std::shared_ptr<Object> extra);
using LightCallback = void (*)(std::shared_ptr<Light> light, std::shared_ptr<Object> extra);

namespace Core
{

/// A cell of a world's octree. It holds the root entities whose recursive bounds fit into it but into none of its
/// eight children; what fits nowhere stays in the root cell.
///
///     root->FindNode(entity.GetBounds(BOUNDS_RECURSIVE))->AddEntity(entity);
///     root->GetEntitiesInArea(area, found);
///
/// An entity owns its cell, never the reverse: it leaves in its destructor. Queries meet the children first, then the
/// cell's own entities, the newest first. What they call may change the scene as it likes.
class OctreeNode : public Object
{
public:
    OctreeNode(const Aabb& bounds, int level);
    ~OctreeNode() override;

    /// The deepest cell, this one at the least, that contains the box or the point. It is made when missing.
    std::shared_ptr<OctreeNode> FindNode(const Aabb& box);
    std::shared_ptr<OctreeNode> FindNode(const Vec3& point);
    const std::shared_ptr<OctreeNode>& GetChild(int x, int y, int z); ///< each 0 or 1; made when missing
    OctreeNode* GetParent() const { return parent; }

    // These keep the entity's `octreenode`.
    void AddEntity(Entity& entity);    ///< it leaves the cell that it was in
    void RemoveEntity(Entity& entity); ///< may drop the last owner of this cell
    void DetachEntity(Entity* entity); ///< the same from its destructor
    void UpdateEntity(Entity& entity); ///< it stays here, but may have got its first light or lost its last

    /// Tells an entity's mirror which cell it is in now.
    static void SyncEntity(Entity& entity);

    /// In this cell and below.
    int CountEntities() const { return entitycount; }
    int CountLightHolders() const { return lightholdercount; }

    bool Pick(const Vec3& p0, const Vec3& p1, PickInfo& pick, float radius, bool closest, PickFilter filter,
              const std::shared_ptr<Object>& extra);
    void GetEntities(std::vector<std::shared_ptr<Entity>>& result) const;
    void GetEntitiesInArea(const Aabb& box, std::vector<std::shared_ptr<Entity>>& result) const;
    void ForEachEntityInArea(const Aabb& box, EntityCallback callback, const std::shared_ptr<Object>& extra) const;

    /// Lights at any depth of a hierarchy. Without `recursive`, only those of this cell's own entities.
    void GetLightsInArea(const Aabb& box, std::vector<Light*>& result, bool recursive = true) const;
    void ForEachLightInArea(const Aabb& box, LightCallback callback, const std::shared_ptr<Object>& extra,
                            bool recursive = true) const;

    const Aabb bounds;
    const int level; // a cell of level 0 has no children
    const std::shared_ptr<Render::RenderOctreeNode> twin;
    std::weak_ptr<World> world;

private:
    /// Entities in the order in which they came. One that leaves becomes a gap, and gaps are closed now and then.
    struct List
    {
        void Add(Entity& entity, uint32_t OctreeEntry::*position);
        void Remove(Entity& entity, uint32_t OctreeEntry::*position);

        std::vector<Entity*> entries;
        uint32_t gaps = 0;
    };

    struct Segment;

    Aabb GetChildBounds(int x, int y, int z) const;
    void AddCounts(int entities, int lightholders);
    void Unlink(Entity& entity);
    void QueueSync(Entity& entity) const;
    bool Pick(Segment& segment);

    OctreeNode* parent = nullptr;
    std::array<std::shared_ptr<OctreeNode>, 8> children; // at 4x + 2y + z
    List entities;
    List lightholders; // those of the entities that are lights or have some below them
    int entitycount = 0;
    int lightholdercount = 0;
};

}

/// A root cell. Its maker sets its world.
std::shared_ptr<Core::OctreeNode> CreateOctreeNode(const Aabb& bounds, int level);

}
