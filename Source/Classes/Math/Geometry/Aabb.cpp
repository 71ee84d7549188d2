/*
 * Implements the float box: growing it, testing it against points, boxes, segments and planes, and
 * measuring distances. Most of the arithmetic comes from the Boxes templates shared with dAabb.
 * The plane test relies on center and radius, which are derived from min and max, so they must be
 * current when it runs.
 */
#include "Math/Geometry/Aabb.h"

#include "Core/WString.h"
#include "Math/Geometry/BoxFunctions.h"

namespace Corvane
{

Aabb::Aabb(const Vec3& min, const Vec3& max) : min(min), max(max)
{
    Update();
}

Aabb::Aabb(float x0, float y0, float z0, float x1, float y1, float z1)
    : Aabb(Min(Vec3(x0, y0, z0), Vec3(x1, y1, z1)), Max(Vec3(x0, y0, z0), Vec3(x1, y1, z1)))
{
}

void Aabb::Update()
{
    Boxes::Update(*this);
}

void Aabb::Merge(const Aabb& box)
{
    *this = Merged(box);
}

// Assigning a newly built box also refreshes center, size and radius.
void Aabb::Merge(const Vec3& point)
{
    *this = { Min(min, point), Max(max, point) };
}

Aabb Aabb::Merged(const Aabb& box) const
{
    return { Min(min, box.min), Max(max, box.max) };
}

bool Aabb::IntersectsPoint(const Vec3& point, float margin) const
{
    return Boxes::IsBelow(min - margin, point) && Boxes::IsBelow(point, max + margin);
}

bool Aabb::IntersectsAabb(const Aabb& box, float margin) const
{
    return Boxes::IsBelow(box.min, max + margin) && Boxes::IsBelow(min - margin, box.max);
}

bool Aabb::ContainsAabb(const Aabb& box) const
{
    return Boxes::IsBelow(min, box.min) && Boxes::IsBelow(box.max, max);
}

// Keeps the part of the segment between the faces of each axis: from x = -1 to 3 against 0 to 1,
// that is 0.25 to 0.5. An empty remainder on any axis means a miss.
bool Aabb::IntersectsLine(const Vec3& p0, const Vec3& p1, float margin) const
{
    return Boxes::IntersectsSegment(*this, p0, p1, margin);
}

bool Aabb::IntersectsLine(const Vec3& p0, const Vec3& p1, Vec3& result) const
{
    const bool inside = IntersectsPoint(p0);
    for (int face = 0; face < 6; ++face)
    {
        const int axis = face / 2, side = face % 2 == 0 ? -1 : 1;
        const float position = side < 0 ? min[axis] : max[axis];
        Vec3 normal, hit;
        normal[axis] = static_cast<float>(side);
        const Plane plane(normal.x, normal.y, normal.z, -position * side);
        // The normals point outward, so from outside only a face crossed from front to back
        // counts. From inside the whole line is taken, and the hit may lie behind p0.
        if (!plane.IntersectsLine(p0, p1, hit, false, inside)) continue;
        hit[axis] = position; // rounding must not carry the point off the face
        if (!IntersectsPoint(hit)) continue;
        result = hit;
        return true;
    }
    return false;
}

int Aabb::IntersectsPlane(const Plane& plane) const
{
    // Compares with the radius, which presumes a unit normal. Boxes far behind the plane go on to
    // the corner test.
    if (plane.DistanceToPoint(center) > radius) return 0;
    return Boxes::Reach<float>(*this, plane).IsOnBothSides() ? 1 : 0;
}

Vec3 Aabb::NearestPoint(const Vec3& point, float radius) const
{
    return Boxes::GetNearestPoint(*this, point, radius);
}

float Aabb::DistanceToPoint(const Vec3& point, float radius) const
{
    return Boxes::GetDistance(*this, point, radius);
}

float Aabb::DistanceToPlane(const Plane& plane) const
{
    const Boxes::Reach<float> reach(*this, plane);
    if (reach.IsOnBothSides()) return 0;
    // Signed: corners from 2 to 5 in front give 5, corners from 2 to 5 behind give -5.
    return reach.front > 0 ? reach.front : reach.behind;
}

bool Aabb::operator<(const Aabb& b) const
{
    return AnyLess(min, b.min) || AnyLess(max, b.max);
}

WString Aabb::ToString() const
{
    return min.ToString() + u"; " + max.ToString();
}

}
