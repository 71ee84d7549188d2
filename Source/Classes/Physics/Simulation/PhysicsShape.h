#pragma once

#include "Math/Geometry/Aabb.h"
#include "Math/Mat4.h"
#include "Physics/Collision.h"

#include <map>
#include <mutex>
#include <optional>
#include <vector>

namespace Corvane::Physics
{

class HeightField;
class TriangleSource;
struct Solid;

/// What a collider tells the simulation: a description, from which a solid is built for each scale that is asked for.
///
///     auto shape = std::make_shared<PhysicsShape>(COLLIDER_BOX);
///     shape->size = Vec3(1, 2, 1);
///     auto solid = shape->GetCollision(Vec3(2));
///
/// The maker fills the members before anybody else sees the shape. From then on any thread may use it.
class PhysicsShape : public Object
{
public:
    using Polygon = std::vector<Vec3>;

    explicit PhysicsShape(ColliderShape kind = COLLIDER_NONE) : kind(kind) {}

    /// A negative scale mirrors. Never empty: what cannot be built is a solid without parts.
    std::shared_ptr<const Solid> GetCollision(const Vec3& scale);
    void ReleaseCollisions(); ///< forgets the solids; whoever uses one keeps it

    /// Write a rectangle of a height field, row by row. Elevations are half floats; an attribute other than 0 is a
    /// hole. Sleeping bodies notice it after `PhysicsNode::ShapeChanged`.
    void SetHeightFieldElevations(int x, int z, int width, int depth, std::shared_ptr<std::vector<uint16_t>> data);
    void SetHeightFieldAttributes(int x, int z, int width, int depth, std::shared_ptr<std::vector<uint8_t>> data);

    void SetHull(const std::vector<Vec3>& points, float tolerance); ///< fills `points` and `polygons`

    std::shared_ptr<PhysicsShape> Transform(const Mat4& matrix) const; ///< a new shape; not of a compound

    bool IsStaticOnly() const;
    std::vector<Polygon> GetFaces() const; ///< at scale 1, facing outward; none of a height field
    std::optional<Aabb> GetBounds() const; ///< of those
    Vec3 RandomPoint();                    ///< in the shape or on it; zero for a triangle mesh

    const ColliderShape kind;
    Vec3 size; // of the round kinds: x is the diameter, y the height
    Vec3 offset, rotation;
    std::vector<Vec3> points;      // a hull's corners
    std::vector<Polygon> polygons; // of a hull or a triangle mesh
    std::vector<std::shared_ptr<PhysicsShape>> parts;
    std::shared_ptr<HeightField> heightfield;
    std::shared_ptr<const TriangleSource> source; // of a triangle mesh that has no polygons of its own; never scaled

private:
    void ForgetUnusedSolids();

    std::recursive_mutex cachelock;
    std::map<Vec3, std::shared_ptr<const Solid>> cache;
    size_t fullsize = 0; // of the cache, at which it is looked through
};

}
