/*
 * Derives a triangle's plane and box from its corners and passes cutting, sweeping and area to the
 * `Triangles` templates.
 */
#include "Math/Geometry/dTriangle.h"

#include "Math/Geometry/TriangleFunctions.h"

namespace Corvane
{

dTriangle::dTriangle(const dVec3& a, const dVec3& b, const dVec3& c) : a(a), b(b), c(c)
{
    Update();
}

void dTriangle::Update()
{
    plane = dPlane(*this);
    bounds = dAabb(Min(Min(a, b), c), Max(Max(a, b), c));
}

// The parameter hides the member of the same name: the cut is made by the caller's plane, not the
// triangle's own.
int dTriangle::Split(const dPlane& plane, dTriangle& first, dTriangle& second, dTriangle& third, double epsilon) const
{
    return Triangles::Slice(*this, plane, first, second, third, epsilon);
}

bool dTriangle::Sweep(const dVec3& from, const dVec3& to, dVec3& contact, double radius) const
{
    return Triangles::IntersectsLine(*this, from, to, contact, radius);
}

double dTriangle::GetArea() const
{
    return Triangles::GetArea(a, b, c);
}

}
