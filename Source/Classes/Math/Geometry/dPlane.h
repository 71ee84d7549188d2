/*
 * Stores a plane as a normal and an offset, with side tests and flipping inline and the longer
 * calculations declared for the source file.
 */
#pragma once

#include "Math/Geometry/Plane.h"
#include "Math/Vectors/dVec3.h"

namespace Corvane
{

// Only declared: dTriangle stores a dPlane by value and its header reaches this one through
// dAabb.h, so including it here would be a cycle.
class dTriangle;

/// The double-precision twin of Plane.
struct dPlane
{
    double x = 0, y = 0, z = 0, d = 0;

    constexpr dPlane() = default;
    constexpr dPlane(double x, double y, double z, double d) : x(x), y(y), z(z), d(d) {}
    // The normal is used as given, without normalising. Point (0, 5, 0) with normal (0, 1, 0)
    // gives d = -5, so (0, 7, 0) lies 7 - 5 = 2 in front.
    constexpr dPlane(const dVec3& point, const dVec3& normal)
        : x(normal.x), y(normal.y), z(normal.z), d(-point.Dot(normal))
    {
    }
    dPlane(const dVec3& p0, const dVec3& p1, const dVec3& p2);
    explicit dPlane(const dTriangle& triangle);

    constexpr dVec3 GetNormal() const { return { x, y, z }; }

    /// Positive in front; a true distance only for a unit normal.
    constexpr double DistanceToPoint(const dVec3& p) const { return x * p.x + y * p.y + z * p.z + d; }
    constexpr double DistanceToPoint(double px, double py, double pz) const
    {
        return DistanceToPoint(dVec3(px, py, pz));
    }

    void Normalize(); ///< the same plane with a unit normal
    constexpr dPlane Inverse() const { return { -x, -y, -z, -d }; }
    void Flip() { *this = Inverse(); }

    bool IntersectsLine(const dVec3& p0, const dVec3& p1, dVec3& result, bool twosided = false) const;
    bool IntersectsPlanes(const dPlane& b, const dPlane& c, dVec3& point) const;

    WString ToString() const;
    LuaObject Debug(lua_State* L) const;

    static void BindClass(lua_State* L);
};

}
