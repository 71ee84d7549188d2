#pragma once

#include "Physics/Simulation/Bullet.h"
#include "Physics/Simulation/PhysicsShape.h"

#include <mutex>
#include <optional>
#include <utility>
#include <vector>

namespace Corvane::Physics
{

class PhysicsNode;
struct Kernel;

/// One convex shape, or one surface of triangles.
struct Part
{
    std::unique_ptr<btCollisionShape> shape;        // its user pointer leads back here
    btTransform place = btTransform::getIdentity(); // in the node's space

    // Of a convex shape, in its own space.
    float volume = 0;
    btVector3 center{ 0, 0, 0 };           // of mass
    btVector3 inertia{ 0, 0, 0 };          // about it, for a mass of 1
    float innerradius = 0;                 // of a sphere around it that stays inside
    std::vector<std::array<Vec3, 3>> skin; // of a box or a hull, with the sharp edges that `shape` rounds off

    /// Whether its faces are few enough to look at them all wherever it lies.
    bool IsPlain() const { return !skin.empty() && skin.size() <= 128; }

    bool isground = false; // of a height field

    // Of a triangle mesh.
    std::unique_ptr<btTriangleMesh> triangles;
    std::vector<int> polygons;            // that each triangle comes from
    std::shared_ptr<const Part> unscaled; // at another scale than 1, in place of those two

    int GetAttribute(int triangle) const
    {
        if (unscaled) return unscaled->GetAttribute(triangle);
        return polygons.empty() ? triangle : polygons[triangle];
    }

    const Kernel& GetKernel() const; ///< of a convex shape; it is built when it is first needed

private:
    mutable std::once_flag haskernel;
    mutable std::shared_ptr<const Kernel> kernel;
};

/// A shape at one scale, as Bullet needs it. It never changes, so bodies and queries of all threads share it. For the
/// source files of `Physics` only.
///
/// Bullet takes a body's origin for its centre of mass. So a body does not stand where its node does, but at `frame`.
struct Solid
{
    using Parts = std::vector<std::shared_ptr<const Part>>;

    explicit Solid(Parts parts = {});

    /// With a centre of mass of one's own, and moments of inertia about the node's axes, for a mass of 1. For a moment
    /// of 0 that of the parts counts.
    Solid(Parts parts, const btVector3& center, const btVector3& moments);

    /// Shows at least the parts that reach into the box when the node has this pose, with their places.
    template<class Visit>
    void ForEachPartIn(const btVector3& low, const btVector3& high, const btTransform& pose, Visit visit) const
    {
        constexpr size_t FEW = 16;
        const auto test = [&](const Part& part)
        {
            const btTransform place = pose * part.place;
            btVector3 partlow, parthigh;
            part.shape->getAabb(place, partlow, parthigh);
            if (TestAabbAgainstAabb2(low, high, partlow, parthigh)) visit(part, place);
        };
        if (parts.size() <= FEW)
            for (const auto& part : parts) test(*part);
        else
            for (const int n : FindPartsAround(low, high, pose)) test(*parts[n]);
    }

    Parts parts;
    btCollisionShape* shape = nullptr;              // of all parts, around the frame
    btTransform frame = btTransform::getIdentity(); // the centre of mass and the axes of inertia, in the node's space
    btVector3 inertia{ 0.001f, 0.001f, 0.001f };    // for a mass of 1
    btScalar radius = 0;                            // of a sphere around it
    const Part* core = nullptr;                     // the convex part with the largest inner sphere
    bool hastriangles = false;

private:
    std::vector<int> FindPartsAround(const btVector3& low, const btVector3& high, const btTransform& pose) const;
    void FindCore();
    void FindFrame();
    void Assemble();

    std::unique_ptr<btCollisionShape> assembly; // unless one part is all
};

Solid::Parts BuildParts(PhysicsShape& shape, const Vec3& scale);
Solid BuildSphere(float radius);

/// A convex part without half of its inner radius all around.
struct Kernel
{
    Solid middle;              // a ball about the origin
    std::optional<Solid> span; // from one end to the other; a compact one has none
};

/// While one lives, a `TriangleSource` that is asked on this thread learns that it is tested against that node.
class TestedNode
{
public:
    explicit TestedNode(const PhysicsNode* node) : previous(std::exchange(current, node)) {}
    ~TestedNode() { current = previous; }
    TestedNode(const TestedNode&) = delete;
    TestedNode& operator=(const TestedNode&) = delete;

    static const PhysicsNode* Get() { return current; }

private:
    static inline thread_local const PhysicsNode* current = nullptr;
    const PhysicsNode* previous;
};

}
