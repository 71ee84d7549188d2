/*
 * Implements the box in double precision on the same Boxes templates as Aabb, and adds a padded
 * distance and a plain text form. Its plane test differs from the float one: it tells the side
 * instead of only whether the plane cuts. Construction and merging refresh the derived fields.
 */
#include "Math/Geometry/dAabb.h"

#include "Core/WString.h"
#include "Math/Geometry/BoxFunctions.h"

#include <charconv>
#include <iterator>

namespace Corvane
{

dAabb::dAabb(const dVec3& min, const dVec3& max) : min(min), max(max)
{
    Update();
}

dAabb::dAabb(double x0, double y0, double z0, double x1, double y1, double z1)
    : dAabb(Min(dVec3(x0, y0, z0), dVec3(x1, y1, z1)), Max(dVec3(x0, y0, z0), dVec3(x1, y1, z1)))
{
}

void dAabb::Update()
{
    Boxes::Update(*this);
}

void dAabb::Merge(const dAabb& box)
{
    *this = Merged(box);
}

dAabb dAabb::Merged(const dAabb& box) const
{
    return { Min(min, box.min), Max(max, box.max) };
}

bool dAabb::IntersectsPoint(const dVec3& point, double margin) const
{
    return Boxes::IsBelow(min - dVec3(margin), point) && Boxes::IsBelow(point, max + dVec3(margin));
}

bool dAabb::IntersectsAabb(const dAabb& box, double margin) const
{
    return Boxes::IsBelow(box.min, max + dVec3(margin)) && Boxes::IsBelow(min - dVec3(margin), box.max);
}

// Widens the float corners to double, so the comparison itself loses nothing.
bool dAabb::IntersectsAabb(const Aabb& box, double margin) const
{
    return IntersectsAabb(dAabb(box.min, box.max), margin);
}

bool dAabb::ContainsAabb(const dAabb& box) const
{
    return Boxes::IsBelow(min, box.min) && Boxes::IsBelow(box.max, max);
}

bool dAabb::IntersectsLine(const dVec3& p0, const dVec3& p1, double margin) const
{
    return Boxes::IntersectsSegment(*this, p0, p1, margin);
}

// 1 means in front, -1 behind, and 0 cut by the plane or lying flat in it. Code written for Aabb,
// where 1 means cut, cannot use this result unchanged.
int dAabb::IntersectsPlane(const dPlane& plane) const
{
    if (plane.DistanceToPoint(center) > radius) return 1;
    const Boxes::Reach<double> reach(*this, plane);
    return (reach.front > 0) - (reach.behind < 0);
}

dVec3 dAabb::NearestPoint(const dVec3& point, double radius) const
{
    return Boxes::GetNearestPoint(*this, point, radius);
}

double dAabb::DistanceToPoint(const dVec3& point, double radius) const
{
    return Boxes::GetDistance(*this, point, radius);
}

// The padded box has square corners: a point 0.9 off on both x and y with radius 1 gives 0 here,
// while DistanceToPoint gives about 0.27.
double dAabb::PaddedDistanceToPoint(const dVec3& point, double radius) const
{
    return IntersectsPoint(point, radius) ? 0 : DistanceToPoint(point, radius);
}

bool dAabb::operator<(const dAabb& b) const
{
    return AnyLess(min, b.min) || AnyLess(max, b.max);
}

WString dAabb::ToString() const
{
    return min.ToString() + u"; " + max.ToString();
}

String dAabb::ToText() const
{
    String text;
    for (const double value : { min.x, min.y, min.z, max.x, max.y, max.z })
    {
        // The largest double has 309 digits before the point; with sign, point and six decimals
        // that makes 317 characters, so to_chars has room.
        char number[400];
        char* const end = std::to_chars(number, std::end(number), value, std::chars_format::fixed, 6).ptr;
        if (!text.empty()) text += ", ";
        text.append(number, static_cast<size_t>(end - number));
    }
    return text;
}

}
