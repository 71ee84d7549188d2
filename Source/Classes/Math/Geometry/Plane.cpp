/*
 * Builds float planes and forwards normalizing and intersection to the Planes templates, which
 * dPlane shares.
 */
#include "Math/Geometry/Plane.h"

#include "Core/WString.h"
#include "Math/Geometry/PlaneFunctions.h"
#include "Math/Geometry/Triangle.h"

namespace Corvane
{

// The order of the points decides which side is the front; swapping two of them turns the plane
// round.
Plane::Plane(const Vec3& p0, const Vec3& p1, const Vec3& p2) : Plane(Planes::FromPoints<Plane>(p0, p1, p2)) {}

Plane::Plane(const Triangle& triangle) : Plane(triangle.a, triangle.b, triangle.c) {}

void Plane::Normalize()
{
    *this = Planes::Normalize(*this);
}

bool Plane::IntersectsLine(const Vec3& p0, const Vec3& p1, Vec3& result, bool twosided, bool infinite,
                           float margin) const
{
    return Planes::IntersectsLine(*this, p0, p1, result, twosided, infinite, margin);
}

// The point is written only on success, so callers must check the result before using it.
bool Plane::IntersectsPlanes(const Plane& b, const Plane& c, Vec3& point) const
{
    return Planes::IntersectsPlanes(*this, b, c, point);
}

WString Plane::ToString() const
{
    return JoinComponents({ x, y, z, d });
}

}
