/*
 * Sorts a world's entities into a tree of cells and uses it to answer picks and searches by area.
 * `FindNode` gives the smallest cell that holds a box, and that cell's `AddEntity` takes the
 * entity over from its old one; the counts passed up to the root let searches skip empty branches.
 * A moved entity is queued once, and `SyncEntity` then tells the renderer the cell of that moment.
 * Where a search runs a filter or a callback, it gathers shared pointers first, since that code
 * may move or remove entities.
 */
#include "World/OctreeNode.h"

#include "Entities/Entity.h"
#include "Entities/Lights/Light.h"
#include "Files/System.h"
#include "Rendering/OpenGL/Nodes/RenderNode.h"
#include "Rendering/OpenGL/Nodes/RenderOctreeNode.h"
#include "World/World.h"

#include <ranges>
#include <utility>

namespace Corvane
{

namespace Core
{

using Render::RenderOctreeNode;

namespace
{

// Both say no when a box holds not-a-number.

bool Overlaps(const Aabb& a, const Aabb& b)
{
    return a.min.x <= b.max.x && a.max.x >= b.min.x && a.min.z <= b.max.z && a.max.z >= b.min.z && a.min.y <= b.max.y &&
           a.max.y >= b.min.y;
}

bool Contains(const Aabb& outer, const Aabb& inner)
{
    return outer.min.x <= inner.min.x && outer.max.x >= inner.max.x && outer.min.y <= inner.min.y &&
           outer.max.y >= inner.max.y && outer.min.z <= inner.min.z && outer.max.z >= inner.max.z;
}

/// The half of a cell in which a span lies: 0, 1, or -1 for both.
int FindHalf(float min, float max, float middle)
{
    // With the middle at 0, -5 to 0 gives 0, 0 to 3 gives 1 and -1 to 2 gives -1.
    return max <= middle ? 0 : min >= middle ? 1 : -1;
}

const Aabb& BoundsOf(Entity& entity)
{
    return entity.recursiveboundsdirty ? entity.GetRecursiveBounds() : entity.recursivebounds;
}

/// Leaves out an entity whose destructor has begun.
template<class T>
void AppendLiving(T& entity, std::vector<std::shared_ptr<T>>& list)
{
    if (auto owner = entity.weak_from_this().lock()) list.emplace_back(std::move(owner), &entity);
}

void CollectLights(Entity& entity, const Aabb& box, std::vector<Light*>& result)
{
    // `lightcount` has to include the lights of all kids, or a branch would be passed over here.
    if (entity.lightcount <= 0 || !Overlaps(BoundsOf(entity), box)) return;
    if (auto* light = dynamic_cast<Light*>(&entity)) result.push_back(light);
    for (const auto& kid : entity.kids) CollectLights(*kid, box, result);
}

}

/// A pick on its way through the tree. In search of the closest hit, each hit shortens it.
struct OctreeNode::Segment
{
    // The box around the segment must follow its end, since `Touches` tries it before the line
    // test.
    void SetEnd(const Vec3& point)
    {
        end = point;
        reach = Aabb(start.x, start.y, start.z, end.x, end.y, end.z);
        reach = Aabb(reach.min - Vec3(std::abs(radius)), reach.max + Vec3(std::abs(radius)));
    }

    bool Touches(const Aabb& box) const { return Overlaps(box, reach) && box.IntersectsLine(start, end, radius); }

    const Vec3 start;
    const float radius;
    const bool closest;
    const PickFilter filter;
    const std::shared_ptr<Object>& extra;
    PickInfo& pick;
    Vec3 end = {};
    Aabb reach = {};
    bool hit = false;
};

void OctreeNode::List::Add(Entity& entity, uint32_t OctreeEntry::*position)
{
    // The pointer to member says which of an entity's two positions this list keeps, so the entity
    // can be in both lists at once.
    entity.octreeentry.*position = static_cast<uint32_t>(entries.size());
    entries.push_back(&entity);
}

void OctreeNode::List::Remove(Entity& entity, uint32_t OctreeEntry::*position)
{
    // Leaves a gap, so removal needs no search and shifts nothing. When more than half are gaps
    // they are closed and the positions renumbered: of 10 entries, the sixth removal does it.
    // Since this moves entries, nothing may be removed while a loop runs over them.
    entries[std::exchange(entity.octreeentry.*position, OctreeEntry::NONE)] = nullptr;
    if (2 * ++gaps <= entries.size()) return;
    std::erase(entries, nullptr);
    for (uint32_t i = 0; i < entries.size(); i++) entries[i]->octreeentry.*position = i;
    gaps = 0;
}

OctreeNode::OctreeNode(const Aabb& bounds, int level)
    : bounds(bounds), level(level), twin(std::make_shared<RenderOctreeNode>())
{
    Post(twin, &RenderOctreeNode::SetBounds, bounds);
}

OctreeNode::~OctreeNode()
{
    // Entities hold their nodes too, so a child may outlive its parent, and `AddCounts` would
    // follow the dead pointer.
    for (const auto& child : children)
        if (child) child->parent = nullptr;
}

Aabb OctreeNode::GetChildBounds(int x, int y, int z) const
{
    const auto& [min, max, middle] = std::tie(bounds.min, bounds.max, bounds.center);
    return Aabb(Vec3(x ? middle.x : min.x, y ? middle.y : min.y, z ? middle.z : min.z),
                Vec3(x ? max.x : middle.x, y ? max.y : middle.y, z ? max.z : middle.z));
}

const std::shared_ptr<OctreeNode>& OctreeNode::GetChild(int x, int y, int z)
{
    // x = 1, y = 0, z = 1 is slot 5. Cells are made when first needed.
    std::shared_ptr<OctreeNode>& child = children[4 * x + 2 * y + z];
    if (child) return child;
    child = CreateOctreeNode(GetChildBounds(x, y, z), level - 1);
    child->world = world;
    child->parent = this;
    Post(twin, &RenderOctreeNode::SetChild, x, y, z, child->twin);
    return child;
}

std::shared_ptr<OctreeNode> OctreeNode::FindNode(const Aabb& box)
{
    OctreeNode* node = this;
    // A box that is not inside the tree stays at this node. Others go down until they straddle a
    // middle or reach level 0, making cells on the way. From a root of -512 to 512 with levels
    // enough, a box from 10 to 20 on each axis ends in the cell 0 to 32, whose middle is 16.
    const bool inside = Contains(bounds, box);
    while (inside && node->level > 0)
    {
        const Vec3& middle = node->bounds.center;
        const int x = FindHalf(box.min.x, box.max.x, middle.x);
        const int y = FindHalf(box.min.y, box.max.y, middle.y);
        const int z = FindHalf(box.min.z, box.max.z, middle.z);
        if (x < 0 || y < 0 || z < 0) break;
        node = node->GetChild(x, y, z).get();
    }
    return std::static_pointer_cast<OctreeNode>(node->Self());
}

std::shared_ptr<OctreeNode> OctreeNode::FindNode(const Vec3& point)
{
    return FindNode(Aabb(point, point));
}

// Entities

void OctreeNode::AddCounts(int entities, int lightholders)
{
    for (OctreeNode* node = this; node; node = node->parent)
    {
        node->entitycount += entities;
        node->lightholdercount += lightholders;
    }
}

void OctreeNode::AddEntity(Entity& entity)
{
    auto self = std::static_pointer_cast<OctreeNode>(Self());
    // Done even when the entity is in this node already, as it has room for one position per list.
    if (entity.octreenode) entity.octreenode->Unlink(entity);

    const bool holdslights = entity.lightcount != 0;
    entities.Add(entity, &OctreeEntry::position);
    if (holdslights) lightholders.Add(entity, &OctreeEntry::lightposition);
    AddCounts(1, holdslights);
    entity.octreenode = std::move(self);
    QueueSync(entity);
}

void OctreeNode::Unlink(Entity& entity)
{
    // Goes by the recorded position, as `lightcount` may have changed since the entity was added,
    // and the counts must lose just what they gained.
    const bool holdslights = entity.octreeentry.lightposition != OctreeEntry::NONE;
    entities.Remove(entity, &OctreeEntry::position);
    if (holdslights) lightholders.Remove(entity, &OctreeEntry::lightposition);
    AddCounts(-1, -holdslights);
}

void OctreeNode::RemoveEntity(Entity& entity)
{
    // Queued here because `DetachEntity` does not tell the renderer. `SyncEntity` then finds no
    // node and sends null.
    if (entity.octreenode.get() == this) QueueSync(entity);
    DetachEntity(&entity);
}

void OctreeNode::DetachEntity(Entity* entity)
{
    if (entity->octreenode.get() != this) return Print(WString(__FILE__ ": line ") + WString(__LINE__));
    Unlink(*entity);
    entity->octreenode = nullptr;
}

void OctreeNode::UpdateEntity(Entity& entity)
{
    const bool listed = entity.octreeentry.lightposition != OctreeEntry::NONE;
    // Adding it again corrects the lists. That is needed when the first light comes or the last
    // goes, not from two to three.
    if (listed != (entity.lightcount != 0)) AddEntity(entity);
}

void OctreeNode::QueueSync(Entity& entity) const
{
    // Several moves before the next sync become one message, with the last cell.
    if (entity.octreeentry.queued) return;
    const auto owner = world.lock();
    const auto self = entity.weak_from_this().lock();
    if (!owner || !self) return;
    entity.octreeentry.queued = true;
    owner->cellqueue.Add(std::shared_ptr<Entity>(self, &entity));
}

void OctreeNode::SyncEntity(Entity& entity)
{
    entity.octreeentry.queued = false;
    Post(entity.rendernode, &Render::RenderNode::SetCell, entity.octreenode ? entity.octreenode->twin : nullptr);
}

// Queries

bool OctreeNode::Pick(const Vec3& p0, const Vec3& p1, PickInfo& pick, float radius, bool closest, PickFilter filter,
                      const std::shared_ptr<Object>& extra)
{
    const auto self = Self(); // a filter may give the world another tree
    Segment segment{ p0, radius, closest, filter, extra, pick };
    segment.SetEnd(p1);
    Pick(segment);
    return segment.hit;
}

/// True when the search is over.
bool OctreeNode::Pick(Segment& segment)
{
    for (const auto& child : children)
        if (child && child->entitycount > 0 && segment.Touches(child->bounds) && child->Pick(segment)) return true;

    std::vector<std::shared_ptr<Entity>> candidates;
    for (Entity* entity : entities.entries | std::views::reverse)
        if (entity && segment.Touches(BoundsOf(*entity))) AppendLiving(*entity, candidates);

    for (const auto& entity : candidates)
    {
        // An earlier hit may have shortened the segment: after one at 30, a box that begins at 50
        // is passed over.
        if (segment.hit && !segment.Touches(BoundsOf(*entity))) continue;
        if (!entity->Pick(segment.start, segment.end, segment.pick, segment.radius, segment.closest, true,
                          segment.filter, segment.extra))
            continue;
        segment.hit = true;
        // Either one hit is enough, or nothing can be closer than the start. The false below means
        // only that the search goes on; whether there was a hit is in `segment.hit`.
        if (!segment.closest || segment.pick.position == segment.start) return true;
        segment.SetEnd(segment.pick.position);
    }
    return false;
}

void OctreeNode::GetEntities(std::vector<std::shared_ptr<Entity>>& result) const
{
    for (const auto& child : children)
        if (child && child->entitycount > 0) child->GetEntities(result);
    for (Entity* entity : entities.entries)
        if (entity) AppendLiving(*entity, result);
}

void OctreeNode::GetEntitiesInArea(const Aabb& box, std::vector<std::shared_ptr<Entity>>& result) const
{
    for (const auto& child : children)
        if (child && child->entitycount > 0 && Overlaps(child->bounds, box)) child->GetEntitiesInArea(box, result);
    for (Entity* entity : entities.entries | std::views::reverse)
        if (entity && entity->found && Overlaps(BoundsOf(*entity), box)) AppendLiving(*entity, result);
}

void OctreeNode::ForEachEntityInArea(const Aabb& box, EntityCallback callback,
                                     const std::shared_ptr<Object>& extra) const
{
    std::vector<std::shared_ptr<Entity>> found;
    GetEntitiesInArea(box, found);
    for (const auto& entity : found)
        if (!entity->GetHidden()) callback(entity, extra);
}

void OctreeNode::GetLightsInArea(const Aabb& box, std::vector<Light*>& result, bool recursive) const
{
    // The count covers this node and all below. Of 5, with 4 entries and 1 gap, 3 are here, so 2
    // are farther down and the children are worth a visit.
    if (recursive && lightholdercount > std::ssize(lightholders.entries) - lightholders.gaps)
    {
        for (const auto& child : children)
            if (child && child->lightholdercount > 0 && Overlaps(child->bounds, box))
                child->GetLightsInArea(box, result);
    }
    for (Entity* entity : lightholders.entries | std::views::reverse)
        if (entity) CollectLights(*entity, box, result);
}

void OctreeNode::ForEachLightInArea(const Aabb& box, LightCallback callback, const std::shared_ptr<Object>& extra,
                                    bool recursive) const
{
    std::vector<Light*> found;
    GetLightsInArea(box, found, recursive);
    std::vector<std::shared_ptr<Light>> lights;
    // All lights are secured before the first callback, which might release one of the others.
    for (Light* light : found) AppendLiving(*light, lights);
    for (const auto& light : lights) callback(light, extra);
}

}

std::shared_ptr<Core::OctreeNode> CreateOctreeNode(const Aabb& bounds, int level)
{
    return std::make_shared<Core::OctreeNode>(bounds, level);
}

}
