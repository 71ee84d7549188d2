#include "Rendering/OpenGL/Nodes/RenderOctreeNode.h"

#include "Rendering/Culling/CullingOctreeNode.h"

namespace Corvane::Render
{

using Culling::CullingOctreeNode;

RenderOctreeNode::RenderOctreeNode() : culling(std::make_shared<CullingOctreeNode>()) {}

void RenderOctreeNode::SetBounds(const Aabb& bounds)
{
    Post(culling, &CullingOctreeNode::SetBounds, bounds);
}

void RenderOctreeNode::SetChild(int x, int y, int z, const std::shared_ptr<RenderOctreeNode>& child)
{
    Post(culling, &CullingOctreeNode::SetChild, x, y, z, child ? child->culling : nullptr);
}

}
