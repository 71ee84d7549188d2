/*
 * Hands plane construction, normalising and intersection to the `Planes` templates, leaving thin
 * double-precision wrappers here.
 */
#include "Math/Geometry/dPlane.h"

#include "Core/WString.h"
#include "Math/Geometry/PlaneFunctions.h"
#include "Math/Geometry/dTriangle.h"

namespace Corvane
{

dPlane::dPlane(const dVec3& p0, const dVec3& p1, const dVec3& p2) : dPlane(Planes::FromPoints<dPlane>(p0, p1, p2)) {}

// Reads just the corners, not the plane stored in the triangle, because `dTriangle::Update` builds
// that stored plane through this constructor.
dPlane::dPlane(const dTriangle& triangle) : dPlane(triangle.a, triangle.b, triangle.c) {}

void dPlane::Normalize()
{
    *this = Planes::Normalize(*this);
}

bool dPlane::IntersectsLine(const dVec3& p0, const dVec3& p1, dVec3& result, bool twosided) const
{
    return Planes::IntersectsLine(*this, p0, p1, result, twosided, false, 0);
}

bool dPlane::IntersectsPlanes(const dPlane& b, const dPlane& c, dVec3& point) const
{
    return Planes::IntersectsPlanes(*this, b, c, point);
}

WString dPlane::ToString() const
{
    return JoinComponents({ x, y, z, d });
}

}
