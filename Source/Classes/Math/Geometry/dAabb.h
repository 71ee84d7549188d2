#pragma once

#include "Math/Geometry/Aabb.h"
#include "Math/Geometry/dPlane.h"

namespace Corvane
{

class String;

/// The double-precision twin of Aabb.
struct dAabb
{
    dVec3 min, max, center, size;
    double radius = 0;

    constexpr dAabb() = default;
    dAabb(const dVec3& min, const dVec3& max);                               ///< the corners as given
    dAabb(double x0, double y0, double z0, double x1, double y1, double z1); ///< sorted on each axis

    void Update();
    void Merge(const dAabb& box);
    dAabb Merged(const dAabb& box) const;

    // A margin grows this box on every side.
    bool IntersectsPoint(const dVec3& point, double margin = 0) const;
    bool IntersectsAabb(const dAabb& box, double margin = 0) const;
    bool IntersectsAabb(const Aabb& box, double margin = 0) const;
    bool IntersectsLine(const dVec3& p0, const dVec3& p1, double margin = 0) const;
    bool ContainsAabb(const dAabb& box) const;

    int IntersectsPlane(const dPlane& plane) const; ///< 1 in front, -1 behind, 0 when the plane cuts the box

    dVec3 NearestPoint(const dVec3& point, double radius = 0) const; ///< the point itself when nearer than the radius
    double DistanceToPoint(const dVec3& point, double radius = 0) const;
    double PaddedDistanceToPoint(const dVec3& point, double radius) const; ///< 0 within the box grown by the radius

    bool operator<(const dAabb& b) const; ///< whether any corner component is smaller: no ordering

    WString ToString() const;
    String ToText() const; ///< six numbers with six decimals
    LuaObject Debug(lua_State* L) const;

    static void BindClass(lua_State* L);
};

}
