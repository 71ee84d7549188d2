/*
 * Keeps the tree of entities and the boxes that depend on it. A parent owns its kids through
 * shared pointers while a kid holds a raw pointer back, so both sides must change together:
 * SetParent checks, unlinks, links and settles, and ReleaseKids cuts the links when a parent dies.
 * Light and renderable counts move along with a reparented entity. Box changes travel upwards as a
 * dirty mark, and the merged box is computed only on demand.
 */
#include "Core/TextFunctions.h"
#include "Entities/Entity.h"
#include "Files/System.h"
#include "Math/Math.h"
#include "Models/Mesh.h"
#include "Physics/Collider.h"
#include "Rendering/OpenGL/Nodes/RenderNode.h"
#include "World/Scenes/PrefabParts.h"
#include "World/Scenes/Scene.h"

#include <algorithm>

namespace Corvane
{

using Render::RenderNode;

namespace
{

/// Depth first, for as long as the function returns true.
template<class Function>
bool VisitMatches(const Entity& entity, const WString& pattern, bool casesensitive, const Function& function)
{
    // Lowers names only; for a search that ignores case the caller must pass a lowered pattern.
    // The starting entity itself is not tested.
    const auto matches = [&](const WString& name) { return name == pattern || Text::Match<char16_t>(pattern, name); };
    for (const auto& kid : entity.kids)
    {
        if ((casesensitive ? matches(kid->name) : matches(kid->name.Lower())) && !function(kid)) return false;
        if (!VisitMatches(*kid, pattern, casesensitive, function)) return false;
    }
    return true;
}

/// The box around the eight carried corners, found axis by axis.
Aabb CarryBox(const Aabb& box, const Mat4& matrix)
{
    // Each axis adds its smaller product to min and its larger to max, which also covers
    // mirroring. With i = (-2, 0, 0) and x from -1 to 3 the products are 2 and -6, so x runs from
    // -6 to 2 before the translation is added.
    Vec3 min, max;
    const auto add = [&](const Vec4& axis, float low, float high)
    {
        const Vec3 a = axis.xyz() * low, b = axis.xyz() * high;
        min += Min(a, b);
        max += Max(a, b);
    };
    add(matrix.i, box.min.x, box.max.x);
    add(matrix.j, box.min.y, box.max.y);
    add(matrix.k, box.min.z, box.max.z);
    return { min + matrix.GetTranslation(), max + matrix.GetTranslation() };
}

Aabb GetPointBox(const Vec3& point)
{
    Aabb box;
    box.min = box.max = box.center = point;
    return box;
}

}

// Null also when the parent is already being destroyed, because its weak pointer no longer locks.
std::shared_ptr<Entity> Entity::GetParent() const
{
    return parent ? std::static_pointer_cast<Entity>(parent->weak_from_this().lock()) : nullptr;
}

void Entity::SetParent(std::shared_ptr<Entity> newparent, bool global)
{
    if (newparent.get() == parent) return;
    if (newparent.get() == this) RuntimeError(u"Cannot parent an entity to itself.");
    if (newparent && newparent->GetWorld() != GetWorld()) RuntimeError(u"Entities must be in same world.");
    // A loop in the tree would make the walks up and down endless. All checks come before the
    // first change, so a refused call leaves the tree as it was.
    for (const Entity* ancestor = newparent.get(); ancestor; ancestor = ancestor->parent)
        if (ancestor == this) RuntimeError(u"Cannot parent an entity to its own subhierarchy.");

    const auto self = GetSelf(); // the old parent may be the last owner
    QueueShadowUpdate();
    PrefabParts::Leave(*this, newparent.get());
    if (parent) LeaveParent();
    if (newparent) JoinParent(*newparent);
    SettleUnderParent(global);
}

// Needs a parent. The link is cut first, then the counts that this subtree had added are taken off
// the former parent.
void Entity::LeaveParent()
{
    Entity& former = *std::exchange(parent, nullptr);
    islimb = false; // its model file brings it only below that parent
    const auto place = std::find_if(former.kids.rbegin(), former.kids.rend(), // many leave fastest from the back
                                    [this](const auto& kid) { return kid.get() == this; });
    // A reverse iterator's base lies one element further on, so the step by next yields the
    // forward iterator to the very kid that was found.
    if (place != former.kids.rend()) former.kids.erase(std::next(place).base());
    if (lightcount > 0) former.AddLightCount(-lightcount);
    former.SetRenderable(-renderablecount);
    former.InvalidateRecursiveBounds();
}

void Entity::JoinParent(Entity& newparent)
{
    RemoveFromOctree();
    parent = &newparent;
    parent->kids.push_back(GetSelf());
    if (scenedata.members) scenedata.members->erase("parent"); // it no longer waits for the one that its map has named
    if (owner == Scene::FREE) owner = 0;
    // The parent must have its node before SettleUnderParent hands it to this entity's node.
    if (rendernode) parent->CreateRenderNode();
    if (lightcount > 0) parent->AddLightCount(lightcount);
    parent->SetRenderable(renderablecount);
    parent->InvalidateRecursiveBounds();
    // It was hidden only on account of a former parent, so joining a new one lifts that.
    if (hiddenbyparent) SetHidden(false);
}

void Entity::SettleUnderParent(bool global)
{
    Post(rendernode, &RenderNode::SetParent, parent ? parent->rendernode : nullptr);
    // For an entity at x = 3 without a parent that joins a plain one at x = 10, global keeps it at
    // 3 and makes its local position -7; otherwise 3 stays local and it moves to 13.
    if (global)
    {
        UpdateLocalTransform();
        QueueRenderUpdate();
    }
    else
    {
        UpdateMatrix();
        StartKids();
    }
    QueueShadowUpdate(); // the former parent may have kept it from casting
    UpdateOctree();
    UpdatePhysicsHidden();
    UpdateNavHierarchy();
}

/// From the destructor. Kids that somebody else owns live on where they are, and what was hidden with this stays so.
void Entity::ReleaseKids()
{
    // The list is emptied before the loop, so nothing called from here finds a half-released kid
    // in it.
    for (auto& kid : std::exchange(kids, {}))
    {
        // The moved list holds one reference, so more than one means another owner.
        const bool survives = kid.use_count() > 1, hide = hidden && !kid->hidden;
        kid->parent = nullptr;
        kid->islimb = false;
        if (survives && kid->owner != owner) Scene::AwaitCarrier(kid, *this);
        if (hide && survives) kid->SetHidden(true);
        // A kid about to go passes this on when its own destructor releases its kids, which then
        // see a hidden parent. JoinParent later uses hiddenbyparent to show a survivor again.
        if (hide) kid->hidden = kid->hiddenbyparent = true; // also for those below one that goes too
        if (survives)
        {
            PrefabParts::Free(*kid);
            kid->SettleUnderParent(true);
        }
        kid.reset();
    }
}

std::shared_ptr<Entity> Entity::GetModelRoot()
{
    // Climbs only through limbs, so an entity that is neither a model root nor a limb ends the
    // search with null.
    Entity* entity = this;
    while (entity && !entity->modelroot) entity = entity->islimb ? entity->parent : nullptr;
    return entity ? entity->GetSelf() : nullptr;
}

std::shared_ptr<Entity> Entity::FindChild(const WString& pattern, bool casesensitive) const
{
    std::shared_ptr<Entity> found;
    const auto keep = [&](const std::shared_ptr<Entity>& match)
    {
        found = match;
        // False ends the whole walk, which makes this the first match in depth-first order;
        // without a match the result is null.
        return false;
    };
    VisitMatches(*this, casesensitive ? pattern : pattern.Lower(), casesensitive, keep);
    return found;
}

std::vector<std::shared_ptr<Entity>> Entity::FindChildren(const WString& pattern, bool casesensitive) const
{
    std::vector<std::shared_ptr<Entity>> found;
    const auto keep = [&](const std::shared_ptr<Entity>& match)
    {
        found.push_back(match);
        return true;
    };
    VisitMatches(*this, casesensitive ? pattern : pattern.Lower(), casesensitive, keep);
    return found;
}

// Boxes

void Entity::UpdateBounds(int flags)
{
    // Local comes before global, which is carried from it. Without a collider the box is empty,
    // and the global one shrinks to the entity's position.
    if (flags & BOUNDS_LOCAL) localbounds = collider ? collider->bounds : Aabb();
    if (flags & BOUNDS_GLOBAL)
    {
        bounds = localbounds.radius > 0 ? CarryBox(localbounds, matrix) : GetPointBox(matrix.GetTranslation());
        InvalidateRecursiveBounds();
        if (navobstacle) UpdateNavObstacle();
    }
    if ((flags & BOUNDS_RECURSIVE) && recursiveboundsdirty) MergeRecursiveBounds();
    // The recursive flag is left out because merging and invalidating queue it themselves.
    QueueBounds(flags & (BOUNDS_LOCAL | BOUNDS_GLOBAL));
}

void Entity::MergeRecursiveBounds()
{
    // Cleared and queued before the early return, so an entity without kids is finished with a
    // plain copy of its own box.
    recursiveboundsdirty = false;
    recursivebounds = bounds;
    QueueBounds(BOUNDS_RECURSIVE);
    if (kids.empty()) return;
    for (const auto& kid : kids)
    {
        // Merges a dirty kid first, so the whole subtree is clean afterwards.
        const Aabb& box = kid->GetRecursiveBounds();
        recursivebounds.min = Min(box.min, recursivebounds.min); // in this order a kid's not-a-number does no harm
        recursivebounds.max = Max(box.max, recursivebounds.max);
    }
    // Only min and max were widened above, so the box has to be brought up to date from them.
    recursivebounds.Update();
}

void Entity::InvalidateRecursiveBounds()
{
    // A dirty entity's ancestors are dirty already, so the climb can stop here. Joining a parent
    // could break that rule, which is why JoinParent invalidates the new parent itself.
    if (recursiveboundsdirty) return;
    recursiveboundsdirty = true;
    QueueBounds(BOUNDS_RECURSIVE);
    if (parent)
        parent->InvalidateRecursiveBounds();
    else
        UpdateOctree();
}

const Aabb& Entity::GetRecursiveBounds()
{
    if (recursiveboundsdirty) UpdateBounds(BOUNDS_RECURSIVE);
    return recursivebounds;
}

// Takes exactly one of the three constants, not a combination as UpdateBounds does.
Aabb Entity::GetBounds(int which)
{
    Mesh::UpdateSharers();
    switch (which)
    {
    case BOUNDS_LOCAL: return localbounds;
    case BOUNDS_GLOBAL: return bounds;
    case BOUNDS_RECURSIVE: return GetRecursiveBounds();
    default: RuntimeError(u"Invalid parameter.");
    }
}

void Entity::SetBoundsValue(float value)
{
    if (!Differs(value, boundsvalue)) return;
    boundsvalue = value;
    // The recursive box is only marked dirty by this and gets merged at the next request.
    UpdateBounds(BOUNDS_LOCAL | BOUNDS_GLOBAL);
}

}
