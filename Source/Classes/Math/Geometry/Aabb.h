#pragma once

#include "Math/Geometry/Plane.h"

namespace Corvane
{

/// An axis-aligned box with its centre, size and the radius of the sphere around it.
///
///     Aabb bounds(point, point);              // an Aabb() holds the origin
///     for (const Vec3& p : points) bounds.Merge(p);
///
/// After writing min or max, call `Update`.
struct Aabb
{
    Vec3 min, max, center, size;
    float radius = 0;

    constexpr Aabb() = default;
    Aabb(const Vec3& min, const Vec3& max);                           ///< the corners as given
    Aabb(float x0, float y0, float z0, float x1, float y1, float z1); ///< sorted on each axis

    void Update();
    void Merge(const Aabb& box);
    void Merge(const Vec3& point);
    Aabb Merged(const Aabb& box) const;

    // A margin grows this box on every side.
    bool IntersectsPoint(const Vec3& point, float margin = 0) const;
    bool IntersectsAabb(const Aabb& box, float margin = 0) const;
    bool IntersectsLine(const Vec3& p0, const Vec3& p1, float margin = 0) const;
    bool ContainsAabb(const Aabb& box) const;

    /// A point where the line meets a face: the way in, or from a start inside the first face of the whole line.
    bool IntersectsLine(const Vec3& p0, const Vec3& p1, Vec3& result) const;

    int IntersectsPlane(const Plane& plane) const; ///< 1 when corners lie on both sides, else 0

    Vec3 NearestPoint(const Vec3& point, float radius = 0) const; ///< the point itself when nearer than the radius
    float DistanceToPoint(const Vec3& point, float radius = 0) const;
    float DistanceToPlane(const Plane& plane) const; ///< of the corner farthest off; 0 when the plane cuts the box

    bool operator<(const Aabb& b) const; ///< whether any corner component is smaller: no ordering

    WString ToString() const;
    LuaObject Debug(lua_State* L) const;

    static void BindClass(lua_State* L);
};

}
