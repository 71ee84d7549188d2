#pragma once

#include "Math/Geometry/Aabb.h"
#include "Math/Mat4.h"
#include "Rendering/Culling/OcclusionStates.h"
#include "Rendering/Mirror.h"

#include <array>
#include <list>

namespace Corvane::Core
{
class IDHandle;
}

namespace Corvane::Culling
{

class CullingCamera;
class CullingOctreeNode;
class CullingSurface;
class CullingWorld;
struct CellRegistrations;
struct View;

/// An entity as the culling thread knows it: where it is, and who may see it.
///
/// Only nodes without a parent lie in the octree. The others are reached through their parents, whose recursive boxes
/// hold them. A node whose matrix or box is not sound gives nothing until it is again; its children are still visited.
class CullingNode : public Twin
{
public:
    enum BoundsIndex
    {
        GLOBAL_BOUNDS,
        RECURSIVE_BOUNDS,
        LOCAL_BOUNDS,
    };

    /// An entity of class 0 is seen only from near by, one of class 3 as far as the camera sees.
    static constexpr int DISTANCE_CLASS_COUNT = 5, DEFAULT_DISTANCE_CLASS = 3;

    CullingNode() = default;
    CullingNode(const CullingNode&) = delete;

    // Commands.
    virtual void SetWorld(const std::shared_ptr<CullingWorld>& value);
    void Release(); ///< hides it, and takes it from its cell, its parent and its children
    void SetParent(const std::shared_ptr<CullingNode>& parent);
    void SetCell(const std::shared_ptr<CullingOctreeNode>& cell, int distanceclass);
    virtual void SetMatrix(const Mat4& value);
    void SetBounds(const Aabb& box, int index);
    void SetIdHandle(const std::shared_ptr<Core::IDHandle>& handle);
    void SetRenderable(int count) { renderable = count; }
    void SetHidden(bool value);
    void SetStatic(bool value);
    void Reshape(); ///< the shadow of a static one has changed: else only `SetStatic` can do that
    void SetShadows(bool value);
    void SetReflection(bool value) { reflection = value; }
    void SetRenderLayers(uint32_t layers) { renderLayers = layers; }
    void SetViewRange(float range) { viewRange = range; }
    void SetExtra(int64_t value) { extra = value; }
    void SetSkeletonId(int32_t value) { skeletonId = value; }
    void SetCollisionSurface(const std::shared_ptr<CullingSurface>& surface) { collisionSurface = surface; }
    void SetOcclusionCulling(bool value);
    void SetOcclusionState(const CullingCamera& camera, int state);

    bool GetHidden() const; ///< itself or by a parent
    bool HasChildren() const { return !children.empty(); }
    bool IsSound() const { return soundMatrix && soundBounds; }
    Vec3 GetPosition() const { return matrix.GetTranslation(); }
    bool IsBeyondViewRange(const CullingCamera& camera) const;
    virtual bool IsOccluded(const CullingCamera& camera) const; ///< or outside the frustum of its last cull
    virtual Mat4 GetBoundsMatrix() const;                       ///< lays the unit cube over it

    /// Puts what the view sees of this node and its children into the view's list. The node itself has passed the
    /// frustum; without `testfrustum` its children have too.
    virtual void Collect(View& view, bool testfrustum);
    virtual void Register(CellRegistrations& registrations);

    int32_t renderable = 0;
    uint32_t renderLayers = 1;
    uint32_t id = 0; // the first slot of its record; 0 without one
    int32_t skeletonId = -1;
    float viewRange = 0; // unlimited unless above 0
    bool hidden = false;
    bool castShadows = false;
    bool isStatic = false;
    bool reflection = true; // it shows in probes
    bool occlusionCulling = false;
    bool mirrored = false;
    bool soundMatrix = true, soundBounds = true;
    std::shared_ptr<Core::IDHandle> idHandle;
    int64_t extra = 0;        // the first key of the drawing order
    uint64_t shapeNumber = 0; // another one after each change to a static one's shadow; no two have the same
    std::list<std::shared_ptr<CullingNode>> children;
    std::array<Aabb, 3> bounds;
    Mat4 matrix;
    OcclusionStates occlusionStates;
    std::weak_ptr<CullingWorld> world;

protected:
    void CollectChildren(View& view, bool testfrustum);
    void CollectCollider(View& view);
    void InvalidateCell();
    void NoteCaster() const; ///< that it comes or goes

private:
    friend class CullingOctreeNode;

    std::shared_ptr<CullingSurface> collisionSurface;
    std::weak_ptr<CullingNode> parent;
    std::list<std::shared_ptr<CullingNode>>::iterator placeInParent;
    std::weak_ptr<CullingOctreeNode> cell;
    int distanceClass = DEFAULT_DISTANCE_CLASS;
    size_t placeInCell = 0;
};

}
