#pragma once

#include "Physics/Simulation/Solid.h"

#include <optional>
#include <vector>

/// Questions to solids that need no world. Any number of threads may ask at a time. For the source files of `Physics`
/// only.
namespace Corvane::Physics
{

struct Placed
{
    /// What is told of places is less exact the farther they are away.
    Placed SeenFrom(const btVector3& point) const { return { solid, Translation(-point) * pose }; }

    const Solid& solid;
    btTransform pose = btTransform::getIdentity(); // of its node
};

/// What happens to a pose from time 0 to 1.
struct Motion
{
    static Motion Between(const btTransform& from, const btTransform& to)
    {
        Motion motion;
        btTransformUtil::calculateVelocity(from, to, 1, motion.shift, motion.turn);
        return motion;
    }

    btVector3 shift{ 0, 0, 0 };
    btVector3 turn{ 0, 0, 0 }; // about the pose's origin; its length is the angle in radians
};

struct Contact
{
    Vec3 point;  // on the second of the two
    Vec3 normal; // toward the first
    float depth = 0;
    float time = 0;
    int attributeA = -1, attributeB = -1;
    Vec3 face = {}; // the normal of the second's triangle, at its front; zero for a convex part
};

/// Where two convex shapes are nearest. The depth is negative while they are apart.
std::optional<Contact> Measure(const btConvexShape& a, const btTransform& placea, const btConvexShape& b,
                               const btTransform& placeb);

/// One for each two convex parts or triangles that overlap; the deepest first.
std::vector<Contact> FindContacts(const Placed& a, const Placed& b, size_t limit);

/// One for each two that come to touch; the earliest first.
std::vector<Contact> Sweep(const Placed& a, const Motion& motiona, const Placed& b, const Motion& motionb,
                           size_t limit);

/// The first place where a ray enters a convex part or passes a triangle, from either side.
std::optional<Contact> CastRay(const Placed& target, const Vec3& from, const Vec3& to);

/// Where a sphere first touches a solid that a matrix places, and may stretch and skew.
std::optional<Contact> SweepSphere(float radius, const Vec3& from, const Vec3& to, const Solid& solid,
                                   const Mat4& matrix);

/// The point itself when it lies inside.
Vec3 FindNearestPoint(const Placed& target, const Vec3& point);

/// What stops something on its way.
struct Stop
{
    static Stop At(const btVector3& way, btScalar time, const btVector3& normal)
    {
        return { time, normal * normal.dot(way) * (1 - time) };
    }

    btScalar time;    // as a share of the way
    btVector3 excess; // of the rest, that leads into it
};

/// Goes a way as far as it is free, and then along what stops it. `find` is told how far it has come, and the way
/// ahead.
template<class Find>
btVector3 SlideAlong(btVector3 way, Find find)
{
    constexpr int MOST_TURNS = 4; // along a wall, into a corner
    btVector3 gone(0, 0, 0);
    for (int turn = 0; turn < MOST_TURNS; ++turn)
    {
        const std::optional<Stop> stop = find(gone, way);
        if (!stop) return gone + way;
        gone += way * stop->time;
        way = way * (1 - stop->time) - stop->excess;
    }
    return gone;
}

}
