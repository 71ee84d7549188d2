/*
 * Keeps what is seen of an entity and passes it to the render node by commands. Most setters
 * compare first and post a change at once, but transform, colours and bounds are gathered as flags
 * in `unsent` and go out together in SendRenderUpdate. Placement in the octree and shadow updates
 * have queues too, with a flag on the entity that keeps it from being queued twice. Counts of
 * renderables and lights are summed up along the parents, so a root can answer for its whole
 * hierarchy.
 */
#include "Entities/Entity.h"
#include "Entities/Lights/Light.h"
#include "Files/System.h"
#include "Math/Math.h"
#include "Rendering/OpenGL/Nodes/RenderNode.h"
#include "World/OctreeNode.h"
#include "World/World.h"

namespace Corvane
{

using Render::RenderNode;

/// Stores a value that differs.
template<class T>
static bool Change(T& stored, const T& value)
{
    if (!Differs(stored, value)) return false;
    stored = value;
    return true;
}

void Entity::CreateRenderNode()
{
    if (rendernode) return;
    rendernode = std::make_shared<RenderNode>();
    // SetRenderable may have counted before there was a node to tell.
    if (renderablecount != 0) Post(rendernode, &RenderNode::SetRenderableCount, renderablecount);
}

int Entity::GetInstanceID() const
{
    // The id is atomic, so it can be read while another thread writes it.
    return rendernode ? rendernode->id.load() : -1;
}

// What is sent once a frame

void Entity::QueueRenderUpdate()
{
    Enqueue(UNSENT_TRANSFORM);
}

void Entity::QueueBounds(int flags)
{
    if (flags & BOUNDS_ALL) Enqueue(flags & BOUNDS_ALL);
}

void Entity::Enqueue(int what)
{
    // Gathered before the early returns, so changes made without a node or a world are not lost
    // but go out with a later update.
    unsent |= what;
    if (renderupdatequeued || !rendernode) return;
    const auto home = GetWorld();
    if (!home) return;
    // Set only once a world is found. Set earlier, it would keep the entity from ever being
    // queued.
    renderupdatequeued = true;
    home->transformqueue.Add(GetSelf());
}

void Entity::SendRenderUpdate()
{
    // Called for its effect: the bounds must be up to date before they are copied below. As
    // renderupdatequeued is still set, flags raised in here join this update instead of queueing
    // another.
    GetRecursiveBounds();
    renderupdatequeued = false;
    const int what = std::exchange(unsent, 0);
    if (!rendernode) return;

    if (what & BOUNDS_LOCAL) Post(rendernode, &RenderNode::SetBounds, localbounds, 2);
    // The command takes copies, so it shows the state of this moment however the entity changes
    // before it runs, and it holds the node alive until then.
    RenderNode::GetManager().AddCommand(
        [node = rendernode, what, matrix = matrix, color = color, emission = emissioncolor, own = bounds,
         all = recursivebounds]
        {
            constexpr int MOVED = int(UNSENT_TRANSFORM) | int(BOUNDS_GLOBAL) | int(BOUNDS_RECURSIVE);
            // When the transform and both boxes changed, as in a plain move, one call does the
            // work of the three below.
            if ((what & MOVED) == MOVED) return node->Move(matrix, color, emission, own, all);
            if (what & UNSENT_TRANSFORM) node->SetMatrix(matrix, color, emission);
            if (what & BOUNDS_GLOBAL) node->SetBounds(own, 0);
            if (what & BOUNDS_RECURSIVE) node->SetBounds(all, 1);
        });
    // Posted after the matrix, so the node snaps to the new transform and not to the old one.
    if (std::exchange(syncflag, false)) Post(rendernode, &RenderNode::SnapTransform);
    if (Change(sentstatic, isstatic)) Post(rendernode, &RenderNode::SetStatic, isstatic);
}

// Colours and textures

void Entity::SetMaterial(std::shared_ptr<Material> material, bool recursive)
{
    // Nothing is stored at this level, so without recursion the call has no effect.
    if (!recursive) return;
    for (const auto& kid : kids) kid->SetMaterial(material, true);
}

void Entity::SetColor(float r, float g, float b, float a, bool recursive)
{
    if (recursive)
        for (const auto& kid : kids) kid->SetColor(r, g, b, a, true);
    // Compared before Change overwrites the old alpha.
    if (Differs(color.w, a)) QueueShadowUpdate(); // an alpha mask cuts by it
    if (Change(color, Vec4(r, g, b, a))) QueueRenderUpdate();
}

void Entity::SetColor(const Vec4& value, bool recursive)
{
    SetColor(value.x, value.y, value.z, value.w, recursive);
}

void Entity::SetColor(float brightness, bool recursive)
{
    SetColor(brightness, brightness, brightness, 1, recursive);
}

void Entity::SetEmissionColor(float r, float g, float b, bool recursive)
{
    if (recursive)
        for (const auto& kid : kids) kid->SetEmissionColor(r, g, b, true);
    if (Change(emissioncolor, Vec3(r, g, b))) QueueRenderUpdate();
}

void Entity::SetEmissionColor(const Vec3& value, bool recursive)
{
    SetEmissionColor(value.x, value.y, value.z, recursive);
}

void Entity::SetTextureOffset(const Vec2& value)
{
    if (Change(textureoffset, value)) SendTextureMapping();
}

void Entity::SetTextureScale(const Vec2& value)
{
    if (Change(texturescale, value)) SendTextureMapping();
}

void Entity::SendTextureMapping()
{
    PostTextureMapping(textureoffset.x, textureoffset.y, texturescale.x, texturescale.y);
    QueueShadowUpdate(); // the holes of an alpha mask move
}

void Entity::PostTextureMapping(float offsetx, float offsety, float scalex, float scaley)
{
    Post(rendernode, &RenderNode::SetTextureMapping, offsetx, offsety, scalex, scaley);
}

// Who sees it

/// While they were hidden, nobody told them what moved.
static void InvalidateLightsBelow(const Entity& entity)
{
    for (const auto& kid : entity.kids)
    {
        // The light count includes everything below a kid, so branches without a light are
        // skipped. A hidden kid still hides what is below it.
        if (kid->lightcount == 0 || kid->hidden) continue;
        if (Light* const light = dynamic_cast<Light*>(kid.get())) light->InvalidateShadows();
        InvalidateLightsBelow(*kid);
    }
}

void Entity::SetHidden(bool hide)
{
    hiddenbyparent = false;
    if (!Change(hidden, hide)) return;
    Post(rendernode, &RenderNode::SetHidden, hide);
    QueueShadowUpdate();
    // Taken out at once, since UpdateOctree may only queue the entity for a later placement.
    if (hide) RemoveFromOctree();
    UpdateOctree();
    UpdatePhysicsHidden();
    if (!hide && lightcount > 0) InvalidateLightsBelow(*this);
}

bool Entity::GetHidden(bool recursive) const
{
    return hidden || (recursive && parent && parent->GetHidden(true));
}

void Entity::SetShadows(bool cast)
{
    if (cast == castshadows) return;
    QueueShadowUpdate(); // only a caster gets in, so one of the two calls does
    castshadows = cast;
    QueueShadowUpdate();
    Post(rendernode, &RenderNode::SetShadows, cast);
}

bool Entity::GetShadows(bool recursive) const
{
    // One ancestor that casts no shadow is enough to make the recursive answer false.
    return castshadows && (!recursive || !parent || parent->GetShadows(true));
}

void Entity::SetRenderLayers(uint32_t layers, bool recursive)
{
    if (!Change(renderlayers, layers)) return;
    Post(rendernode, &RenderNode::SetRenderLayers, layers);
    QueueShadowUpdate();
    if (!recursive) return;
    for (const auto& kid : kids) kid->SetRenderLayers(layers, true);
}

void Entity::SetDecalLayers(uint32_t layers, bool recursive)
{
    if (!Change(decallayers, layers)) return;
    Post(rendernode, &RenderNode::SetDecalLayers, layers);
    if (!recursive) return;
    for (const auto& kid : kids) kid->SetDecalLayers(layers, true);
}

void Entity::SetOcclusionCulling(bool enable, bool recursive)
{
    if (Change(occlusionculling, enable)) Post(rendernode, &RenderNode::SetOcclusionCulling, enable);
    if (!recursive) return;
    for (const auto& kid : kids) kid->SetOcclusionCulling(enable, true);
}

void Entity::SetFog(bool enable)
{
    if (Change(fog, enable)) Post(rendernode, &RenderNode::SetFog, enable);
}

void Entity::SetReflection(bool enable)
{
    if (Change(reflection, enable ? 1 : 0)) Post(rendernode, &RenderNode::SetReflection, enable);
}

void Entity::SetViewRange(float range)
{
    if (!Change(viewrange, range)) return;
    Post(rendernode, &RenderNode::SetViewRange, range);
    QueueShadowUpdate();
}

// Counts

void Entity::SetRenderable(int delta)
{
    // The count of an entity includes all those below it, so a change runs up to the root. If two
    // kids with one renderable each hang on an empty root, the root holds 2, and removing one
    // leaves 1.
    bool negative = false;
    for (Entity* entity = this; entity; entity = entity->parent)
    {
        // An entity with a count of 0 is about to become visible, or its placement is to be
        // renewed, which is all that a delta of 0 does.
        if (entity->renderablecount == 0) entity->UpdateOctree();
        if (delta == 0) return;
        entity->renderablecount += delta;
        negative |= entity->renderablecount < 0;
        Post(entity->rendernode, &RenderNode::SetRenderableCount, entity->renderablecount);
    }
    // Reported after the walk, so all ancestors have had the same delta by then and still agree
    // with each other.
    if (negative) RuntimeError(u"Renderable entity count error.");
}

void Entity::AddLightCount(int delta)
{
    lightcount += delta;
    if (parent) parent->AddLightCount(delta);
    // Only an entity that is in the octree has a cell to tell. The call above has already passed
    // the change to the parents.
    if (octreenode) octreenode->UpdateEntity(*this);
}

// Octree and shadows

void Entity::UpdateOctree(bool now)
{
    // The mark is lifted before the work, so that a later change can queue the entity again.
    if (now) placementqueued = false;
    // A kid is found through its root, whose recursive bounds cover it, so it has no place of its
    // own in the octree.
    if (parent) return RemoveFromOctree();
    if (now) return PlaceInOctree();
    if (placementqueued) return;
    const auto home = GetWorld();
    if (!home) return;
    placementqueued = true;
    home->placementqueue.Add(GetSelf());
}

void Entity::PlaceInOctree()
{
    const Aabb& box = GetRecursiveBounds();
    const auto home = GetWorld();
    if (!home) return;
    if (hidden)
    {
        // A hidden root leaves the octree, and the world keeps it in a list of its own instead.
        home->hiddenroots.Insert(GetSelf());
        return RemoveFromOctree();
    }

    // While the box still fits into its present cell the search starts there, which saves the way
    // down from the root cell.
    const bool near = octreenode && octreenode->bounds.ContainsAabb(box);
    const auto cell = staysinrootcell ? home->octree : (near ? octreenode : home->octree)->FindNode(box);
    if (cell == octreenode)
        cell->UpdateEntity(*this);
    else
        cell->AddEntity(*this);
}

void Entity::RemoveFromOctree()
{
    if (octreenode) octreenode->RemoveEntity(*this);
}

/// The root's box covers all of a hierarchy, so the root stands in for it.
void Entity::QueueShadowUpdate()
{
    // The count includes the kids, so an entity with nothing to render in its whole hierarchy is
    // turned away here.
    if (!castshadows || renderablecount <= 0) return;
    Entity* root = this;
    while (root->parent && root->parent->castshadows) root = root->parent;
    if (root->parent || root->shadowupdatequeued) return; // nothing casts below an entity that does not
    const auto home = GetWorld();
    if (!home) return;
    // The root's box is passed as it is now. Until shadowupdatequeued is cleared, further calls
    // from anywhere in the hierarchy return above.
    home->QueueShadowUpdate(root->GetSelf(), root->GetRecursiveBounds());
    root->shadowupdatequeued = true;
}

}
