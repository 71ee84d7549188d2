#pragma once

#include "Rendering/Mirror.h"

#include <array>
#include <vector>

namespace Corvane::Render
{
class RenderWorld;
}

namespace Corvane::Culling
{

class CullingBuffer;
class CullingCamera;
class CullingLight;
class CullingNode;
class CullingOctreeNode;
class VisibilityList;

/// A world as the culling thread knows it: its cameras, and the octree that they look into.
class CullingWorld : public Twin
{
public:
    // Commands.
    void SetOctree(const std::shared_ptr<CullingOctreeNode>& root) { octree = root; }
    void CountFrame() { ++frames; }

    /// What all its cameras see; those without a target of their own draw into the given one.
    std::shared_ptr<VisibilityList> Cull(const std::shared_ptr<CullingBuffer>& drawbuffer);

    /// Whether none of its cameras is near enough to draw the node.
    bool IsBeyondViewRanges(const CullingNode& node) const;

    std::weak_ptr<Render::RenderWorld> renderWorld; // never locked on this thread
    std::shared_ptr<CullingOctreeNode> octree;
    uint64_t frames = 0;                                        // that the main thread has asked for
    bool castersHaveChanged = false;                            // some have come or gone since the last list
    std::array<float, 3> detailDistances = { 15, 30, 100 };     // how far the distance classes 0 to 2 are seen
    std::vector<std::weak_ptr<CullingCamera>> cameras;          // they enter themselves
    std::vector<std::weak_ptr<CullingLight>> directionalLights; // likewise
};

}
