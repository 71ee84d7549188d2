/*
 * Keeps the cells of an octree and walks them to collect the nodes that a view sees. Nodes lie in
 * one list per distance class, and each cell counts those in and below it, so a walk skips empty
 * branches. Adding, removing or relinking changes the counts up to the root and drops cached
 * registrations on the way. A walk enters at the root, then checks each child for occlusion,
 * frustum and distance before collecting from it.
 */
#include "Rendering/Culling/CullingOctreeNode.h"

#include "Rendering/Culling/CullingCamera.h"
#include "Rendering/Culling/CullingWorld.h"
#include "Rendering/Culling/View.h"

#include <algorithm>

namespace Corvane::Culling
{

namespace
{

constexpr int CLASS_COUNT = CullingNode::DISTANCE_CLASS_COUNT;

template<class T>
void Append(std::vector<T>& list, const std::vector<T>& more)
{
    list.insert(list.end(), more.begin(), more.end());
}

}

void CellRegistrations::Merge(const CellRegistrations& other)
{
    for (size_t n = 0; n < batches.size(); n++)
        for (const auto& [surface, ids] : other.batches[n]) Append(batches[n][surface], ids);
    for (size_t n = 0; n < lights.size(); n++) Append(lights[n], other.lights[n]);
    Append(occluders, other.occluders);
}

void CullingOctreeNode::SetChild(int x, int y, int z, const std::shared_ptr<CullingOctreeNode>& child)
{
    // Each coordinate is 0 or 1: (1, 0, 1) is place 5. The old child's counts go before the new
    // one's come, so the same child may be set again.
    auto& place = children.at(4 * x + 2 * y + z);
    if (place)
    {
        for (int n = 0; n < CLASS_COUNT; n++) AddCount(n, -place->counts[n]);
        place->parent.reset();
    }
    place = child;
    if (!child) return;
    // A child that moves must leave its old place first, or emptying that place later would cut
    // this new link.
    child->parent = std::static_pointer_cast<CullingOctreeNode>(Self());
    for (int n = 0; n < CLASS_COUNT; n++) AddCount(n, child->counts[n]);
}

void CullingOctreeNode::Add(const std::shared_ptr<CullingNode>& node)
{
    auto& list = lists.at(node->distanceClass);
    // The index lets Remove and UpdateSphere find the entry without a search. The distance class
    // must stay the same until Remove, which picks the list by it.
    node->placeInCell = list.size();
    list.push_back({ {}, 0, node });
    UpdateSphere(*node);
    registrations.reset();
    AddCount(node->distanceClass, 1);
}

void CullingOctreeNode::Remove(CullingNode& node)
{
    auto& list = lists[node.distanceClass];
    // The last entry fills the gap, so the order is not kept: of five, taking out place 1 sends
    // place 4 there.
    list.back().node->placeInCell = node.placeInCell;
    std::swap(list[node.placeInCell], list.back());
    list.pop_back();
    registrations.reset();
    AddCount(node.distanceClass, -1);
}

void CullingOctreeNode::UpdateSphere(const CullingNode& node)
{
    Entry& entry = lists[node.distanceClass][node.placeInCell];
    entry.center = node.bounds[CullingNode::RECURSIVE_BOUNDS].center;
    entry.radius = node.bounds[CullingNode::RECURSIVE_BOUNDS].radius;
}

void CullingOctreeNode::AddCount(int distanceclass, int delta)
{
    if (delta == 0) return;
    counts[distanceclass] += delta;
    subtreeRegistrations.reset();
    if (const auto above = parent.lock()) above->AddCount(distanceclass, delta);
}

void CullingOctreeNode::SetOcclusionState(const CullingCamera& camera, int state)
{
    // A known state settles the whole branch: OCCLUDED ends a walk here, so what lies below needs
    // no state but VISIBLE. The descent stops where that is already set.
    if (occlusionStates.Get(camera.serial) == state) return;
    occlusionStates.Set(camera.serial, state);
    if (state == OcclusionStates::UNKNOWN) return;
    for (const auto& node : GetRegistrations().occluders) node->SetOcclusionState(camera, OcclusionStates::VISIBLE);
    for (const auto& child : children)
        if (child) child->SetOcclusionState(camera, OcclusionStates::VISIBLE);
}

// The root's box says nothing of what the root holds: it is neither tested nor given a band.
void CullingOctreeNode::Traverse(View& view) const
{
    CollectSubtree(view, 0, true);
}

void CullingOctreeNode::TraverseAsChild(View& view, bool testfrustum) const
{
    if (!HoldsAnythingFrom(0) || occlusionStates.Get(view.camera.serial) == OcclusionStates::OCCLUDED) return;
    const auto overlap = testfrustum ? view.ClassifyBox(cellBounds) : Volume::INSIDE;
    if (overlap == Volume::OUTSIDE) return;
    const int band = GetBand(view);
    if (HoldsAnythingFrom(band)) CollectSubtree(view, band, overlap == Volume::CROSSING);
}

void CullingOctreeNode::CollectSubtree(View& view, int band, bool testfrustum) const
{
    // A walk waits for memory more than for anything else.
    for (const auto& child : children)
        if (child) __builtin_prefetch(&child->counts);
    // Children work out their own bands, as a smaller box may lie farther off. The band given here
    // is for this cell's own lists.
    for (const auto& child : children)
        if (child) child->TraverseAsChild(view, testfrustum);

    for (int distanceclass = band; distanceclass < CLASS_COUNT; distanceclass++)
    {
        for (const auto& [center, radius, node] : lists[distanceclass])
            if ((!testfrustum || view.SeesSphere(center, radius)) && view.Admits(*node))
                node->Collect(view, testfrustum);
    }
}

// Classes 3 and 4 end at the frustum alone: its corners lie farther off than the far range.
int CullingOctreeNode::GetBand(const View& view) const
{
    if (view.camera.projectionMode != PROJECTION_PERSPECTIVE) return 0;
    if (counts[0] + counts[1] + counts[2] == 0) return CullingNode::DEFAULT_DISTANCE_CLASS;
    // No node in the box is nearer than the box itself, so the classes whose limit is reached can
    // go: at 40, limits of 15, 30 and 100 give band 2, and classes 0 and 1 are left out.
    const float distance = cellBounds.DistanceToPoint(view.position);
    const auto isreached = [distance](float limit) { return distance >= limit; };
    return static_cast<int>(std::ranges::count_if(view.world.detailDistances, isreached));
}

bool CullingOctreeNode::HoldsAnythingFrom(int band) const
{
    return std::any_of(counts.begin() + band, counts.end(), [](int count) { return count != 0; });
}

const CellRegistrations& CullingOctreeNode::GetRegistrations()
{
    if (registrations) return *registrations;
    registrations = std::make_unique<CellRegistrations>();
    for (const auto& list : lists)
    {
        for (const auto& [center, radius, node] : list)
        {
            if (node->occlusionCulling)
                registrations->occluders.push_back(node);
            else
                node->Register(*registrations);
        }
    }
    return *registrations;
}

const CellRegistrations& CullingOctreeNode::GetSubtreeRegistrations()
{
    if (subtreeRegistrations) return *subtreeRegistrations;
    subtreeRegistrations = std::make_unique<CellRegistrations>(GetRegistrations());
    for (const auto& child : children)
        if (child) subtreeRegistrations->Merge(child->GetSubtreeRegistrations());
    return *subtreeRegistrations;
}

void CullingOctreeNode::Invalidate()
{
    registrations.reset();
    subtreeRegistrations.reset();
    // Building a cell's set builds those below it too, so a stale one means that those above are
    // stale and the climb can end.
    for (auto above = parent.lock(); above && above->subtreeRegistrations; above = above->parent.lock())
        above->subtreeRegistrations.reset();
}

}
