#pragma once

#include "Rendering/Culling/CullingNode.h"
#include "Rendering/LightDescriptor.h"

#include <map>

namespace Corvane::Culling
{

class CullingLight;

/// What a part of the octree holds, sorted by kind. It owns nothing that a cell would not.
struct CellRegistrations
{
    enum ShadowClass
    {
        NO_SHADOW,
        STATIC_SHADOW,
        MOVING_SHADOW,
    };

    void Merge(const CellRegistrations& other);

    std::array<std::map<std::shared_ptr<CullingSurface>, std::vector<uint32_t>>, 3>
        batches;                                                                          // node ids, by shadow class
    std::array<std::vector<std::shared_ptr<CullingLight>>, LIGHT_DIRECTIONAL + 1> lights; // by kind
    std::vector<std::shared_ptr<CullingNode>> occluders; // the nodes with occlusion culling, which are in neither
};

/// A cell of the culling thread's copy of the octree. The main thread decides where cells and entities lie.
///
/// A cell's box holds all that is in and below it. Only the root also has what lies outside.
class CullingOctreeNode : public Twin
{
public:
    // Commands. Nodes come and go by `CullingNode::SetCell`.
    void SetBounds(const Aabb& box) { cellBounds = box; }
    void SetChild(int x, int y, int z, const std::shared_ptr<CullingOctreeNode>& child);
    void SetOcclusionState(const CullingCamera& camera, int state); ///< a known one makes all below it visible

    void Traverse(View& view) const; ///< as the root

    // No frame needs these, so they are made when somebody asks.
    const CellRegistrations& GetRegistrations();
    const CellRegistrations& GetSubtreeRegistrations();
    void Invalidate();

private:
    friend class CullingNode;

    using Counts = std::array<int, CullingNode::DISTANCE_CLASS_COUNT>;

    /// With a copy of the node's recursive sphere, so that a walk never touches the nodes that it does not see.
    struct Entry
    {
        Vec3 center;
        float radius;
        std::shared_ptr<CullingNode> node;
    };

    void Add(const std::shared_ptr<CullingNode>& node);
    void Remove(CullingNode& node);
    void UpdateSphere(const CullingNode& node);
    void AddCount(int distanceclass, int delta);

    int GetBand(const View& view) const;
    bool HoldsAnythingFrom(int band) const;
    void TraverseAsChild(View& view, bool testfrustum) const;
    void CollectSubtree(View& view, int band, bool testfrustum) const;

    Counts counts = {}; // of the nodes in and below it
    Aabb cellBounds;
    OcclusionStates occlusionStates;
    std::array<std::shared_ptr<CullingOctreeNode>, 8> children;
    std::array<std::vector<Entry>, CullingNode::DISTANCE_CLASS_COUNT> lists;
    std::weak_ptr<CullingOctreeNode> parent;
    std::unique_ptr<CellRegistrations> registrations, subtreeRegistrations; // empty while they are stale
};

}
