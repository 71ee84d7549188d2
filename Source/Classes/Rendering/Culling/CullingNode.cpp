/*
 * Keeps the tree of nodes, their places in the octree and the state that decides who sees them.
 * Commands store values and pass on what others depend on: the cell is invalidated, the world
 * learns that casters have changed, or a static node gets a new shape number. During a cull,
 * `Collect` goes down from a node through `CollectChildren`, testing boxes only as long as a
 * parent's box crosses the frustum. Children are owned by their parent's list, while links to the
 * parent, the cell and the world are weak.
 */
#include "Rendering/Culling/CullingNode.h"

#include "Core/IDSystem.h"
#include "Math/Math.h"
#include "Rendering/Culling/CameraVisibilityList.h"
#include "Rendering/Culling/CullingCamera.h"
#include "Rendering/Culling/CullingMaterial.h"
#include "Rendering/Culling/CullingOctreeNode.h"
#include "Rendering/Culling/CullingWorld.h"
#include "Rendering/Culling/View.h"

namespace Corvane::Culling
{

void CullingNode::SetWorld(const std::shared_ptr<CullingWorld>& value)
{
    world = value;
    // Comes after the assignment, so that it is the new world that hears of the caster.
    if (castShadows) NoteCaster();
}

void CullingNode::Release()
{
    const auto self = Self(); // its parent or its cell may be the last owner
    // Hiding comes first, so a visible caster reports that it goes. One already hidden does not
    // report again.
    if (!hidden) SetHidden(true);
    SetCell(nullptr, distanceClass);
    SetParent(nullptr);
    // The children's `placeInParent` is void once the list is cleared. Resetting their parent
    // first keeps `SetParent` from using it.
    for (const auto& child : children) child->parent.reset();
    children.clear();
}

void CullingNode::SetParent(const std::shared_ptr<CullingNode>& newparent)
{
    // The old parent's list may hold the last owner, so this pointer keeps the node alive between
    // erasing and inserting.
    const auto self = std::static_pointer_cast<CullingNode>(Self());
    if (const auto old = parent.lock()) old->children.erase(placeInParent);
    parent = newparent;
    if (newparent) placeInParent = newparent->children.insert(newparent->children.end(), self);
}

void CullingNode::SetCell(const std::shared_ptr<CullingOctreeNode>& newcell, int distanceclass)
{
    const auto self = std::static_pointer_cast<CullingNode>(Self());
    // The old cell must remove the node while `distanceClass` still has the value it was added
    // with.
    if (const auto old = cell.lock()) old->Remove(*this);
    cell = newcell;
    distanceClass = distanceclass;
    if (newcell) newcell->Add(self);
}

void CullingNode::SetMatrix(const Mat4& value)
{
    matrix = value;
    const float determinant = matrix.Determinant();
    // An infinite or undefined number in the axes shows in the determinant. Only a scale of zero
    // on all axes is refused here, so a flat node is still sound; lights ask for more in
    // `CanShine`.
    soundMatrix = IsFinite(determinant) && IsFinite(GetPosition()) && matrix.GetScale() != Vec3();
    // A scale of (-1, 1, 1) mirrors; (-1, -1, 1) has a positive determinant and is only a turn.
    mirrored = determinant < 0;
}

void CullingNode::SetBounds(const Aabb& box, int index)
{
    bounds.at(index) = box;
    // Soundness hangs on the global box alone. The recursive box matters to the cell instead,
    // which keeps a sphere up to date from it.
    if (index == GLOBAL_BOUNDS) soundBounds = IsFinite(box.min) && IsFinite(box.max);
    if (index != RECURSIVE_BOUNDS) return;
    if (const auto holder = cell.lock()) holder->UpdateSphere(*this);
}

void CullingNode::SetIdHandle(const std::shared_ptr<Core::IDHandle>& handle)
{
    idHandle = handle;
    id = handle ? handle->GetID() : 0;
}

void CullingNode::SetStatic(bool value)
{
    isStatic = value;
    // The new number changes the sum of static casters, so a light that compares it with its cache
    // finds a difference.
    Reshape();
    InvalidateCell();
}

void CullingNode::Reshape()
{
    shapeNumber = CullingMaterial::CountChange();
}

void CullingNode::SetHidden(bool value)
{
    hidden = value;
    if (castShadows) NoteCaster();
}

void CullingNode::SetShadows(bool value)
{
    castShadows = value;
    NoteCaster();
    InvalidateCell();
}

void CullingNode::NoteCaster() const
{
    if (const auto scene = world.lock()) scene->castersHaveChanged = true;
}

void CullingNode::SetOcclusionCulling(bool value)
{
    occlusionCulling = value;
    // Old answers must go, or `IsOccluded` would go on believing them.
    if (!value) occlusionStates.Clear();
    InvalidateCell();
}

void CullingNode::SetOcclusionState(const CullingCamera& camera, int state)
{
    occlusionStates.Set(camera.serial, state);
}

void CullingNode::InvalidateCell()
{
    if (const auto holder = cell.lock()) holder->Invalidate();
}

bool CullingNode::GetHidden() const
{
    if (hidden) return true;
    // Hiding a parent does not touch its children's own flags, so the whole chain above has to be
    // asked.
    for (auto above = parent.lock(); above; above = above->parent.lock())
        if (above->hidden) return true;
    return false;
}

bool CullingNode::IsBeyondViewRange(const CullingCamera& camera) const
{
    // Zoom brings things nearer: at distance 150 and zoom 2 the measure is 75, within a range of
    // 100.
    return viewRange > 0 && camera.projectionMode == PROJECTION_PERSPECTIVE &&
           GetPosition().DistanceToPoint(camera.GetPosition()) / camera.zoom > viewRange;
}

bool CullingNode::IsOccluded(const CullingCamera& camera) const
{
    const Aabb& box = bounds[RECURSIVE_BOUNDS];
    if (occlusionStates.Get(camera.serial) == OcclusionStates::OCCLUDED) return true;
    // A camera that has not culled yet has no frustum, and everything counts as unseen by it.
    return !camera.GetFrustum() || !camera.GetFrustum()->IntersectsSphere(box.center, box.radius);
}

Mat4 CullingNode::GetBoundsMatrix() const
{
    const Aabb& box = bounds[RECURSIVE_BOUNDS];
    return { Vec3(box.size.x, 0, 0), Vec3(0, box.size.y, 0), Vec3(0, 0, box.size.z), box.center };
}

void CullingNode::Collect(View& view, bool testfrustum)
{
    if (view.IsTooFar(*this)) return;
    CollectChildren(view, testfrustum);
    CollectCollider(view);
}

void CullingNode::CollectChildren(View& view, bool testfrustum)
{
    for (const auto& child : children)
    {
        if (!view.Admits(*child)) continue;
        const auto overlap = testfrustum ? view.ClassifyBox(child->bounds[RECURSIVE_BOUNDS]) : Volume::INSIDE;
        // A child wholly inside passes on false, which spares its whole subtree the box tests. One
        // that crosses the border has its own children tested again.
        if (overlap != Volume::OUTSIDE) child->Collect(view, overlap == Volume::CROSSING);
    }
}

void CullingNode::CollectCollider(View& view)
{
    if (!view.camera.debugPhysics || view.light || !collisionSurface || !idHandle || !IsSound()) return;
    view.list.idHandles.push_back(idHandle);
    view.list.AddInstance(*collisionSurface, *this, 0);
}

void CullingNode::Register(CellRegistrations& registrations)
{
    for (const auto& child : children)
        if (!child->hidden && child->renderable > 0) child->Register(registrations);
}

}
