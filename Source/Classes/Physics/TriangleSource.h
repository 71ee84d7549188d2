#pragma once

#include "Math/Geometry/Aabb.h"

#include <array>
#include <functional>

namespace Corvane::Physics
{

class PhysicsNode;

/// A static surface that makes its triangles when they are asked for.
///
///     auto shape = std::make_shared<PhysicsShape>(COLLIDER_MESH);
///     shape->source = std::make_shared<Forest>();
///
/// It is asked on the physics thread, in the space of its node.
class TriangleSource
{
public:
    using Visitor = std::function<void(const std::array<Vec3, 3>& corners, int attribute)>;

    virtual ~TriangleSource() = default;

    virtual Aabb GetBounds() const = 0; ///< of all that it will ever make

    /// Visits at least the triangles that reach into the box. `other` is the node that they are tested against, if any.
    virtual void FindTriangles(const Aabb& box, const PhysicsNode* other, const Visitor& visit) const = 0;
};

}
