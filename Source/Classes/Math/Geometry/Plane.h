#pragma once

#include "Math/Vectors/Vec3.h"

namespace Corvane
{

class Triangle;

/// A plane: the points p with x * p.x + y * p.y + z * p.z + d = 0. The normal (x, y, z) points to its front.
///
///     const Plane ground(Vec3(0, 0, 0), Vec3(0, 1, 0));
///     Vec3 hit;
///     if (ground.IntersectsLine(eye, target, hit)) ...
struct Plane
{
    float x = 0, y = 0, z = 0, d = 0;

    constexpr Plane() = default;
    constexpr Plane(float x, float y, float z, float d) : x(x), y(y), z(z), d(d) {}
    constexpr Plane(const Vec3& point, const Vec3& normal)
        : x(normal.x), y(normal.y), z(normal.z), d(-point.Dot(normal))
    {
    }
    Plane(const Vec3& p0, const Vec3& p1, const Vec3& p2);
    explicit Plane(const Triangle& triangle);

    constexpr bool operator==(const Plane&) const = default;

    constexpr Vec3 GetNormal() const { return { x, y, z }; }

    /// Positive in front; a true distance only for a unit normal.
    constexpr float DistanceToPoint(const Vec3& p) const { return x * p.x + y * p.y + z * p.z + d; }
    constexpr float DistanceToPoint(float px, float py, float pz) const { return DistanceToPoint(Vec3(px, py, pz)); }

    void Normalize(); ///< the same plane with a unit normal
    constexpr Plane Inverse() const { return { -x, -y, -z, -d }; }
    void Flip() { *this = Inverse(); }

    /// Where the segment from p0 to p1 meets the plane. Only from the front, unless twosided; infinite takes the whole
    /// line; margin keeps both ends off the plane.
    bool IntersectsLine(const Vec3& p0, const Vec3& p1, Vec3& result, bool twosided = false, bool infinite = false,
                        float margin = 0) const;

    /// The point that three planes share; false when two of them are parallel.
    bool IntersectsPlanes(const Plane& b, const Plane& c, Vec3& point) const;

    WString ToString() const;
    LuaObject Debug(lua_State* L) const;

    static void BindClass(lua_State* L);
};

}
