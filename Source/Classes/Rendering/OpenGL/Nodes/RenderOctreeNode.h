#pragma once

#include "Math/Geometry/Aabb.h"
#include "Rendering/Mirror.h"

namespace Corvane::Culling
{
class CullingOctreeNode;
}

namespace Corvane::Render
{

/// The mirror of an octree cell. It only passes commands on to its twin, in step with those of the nodes,
/// which enter and leave it by `RenderNode::SetCell`.
class RenderOctreeNode : public Mirror
{
public:
    RenderOctreeNode();

    // Commands.
    void SetBounds(const Aabb& bounds);
    void SetChild(int x, int y, int z, const std::shared_ptr<RenderOctreeNode>& child);

    const std::shared_ptr<Culling::CullingOctreeNode> culling;
};

}
