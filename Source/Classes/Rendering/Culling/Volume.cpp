/*
 * Builds convex bodies and tests them against boxes and against each other. Frustum, Box and Cone
 * check their numbers and describe the body in its own space; Place then carries planes and
 * corners into the world and takes the bounds of the corners. Tests between bodies and boxes
 * compare those bounds first, which is cheap, and turn to the planes when the bounds meet.
 */
#include "Rendering/Culling/Volume.h"

#include "Math/Math.h"

#include <algorithm>
#include <numbers>

namespace Corvane::Culling
{

namespace
{

/// Two rectangles, given by their half extents, at the two ends of the range.
std::array<Vec3, 8> MakeCorners(const Vec2& range, const Vec2& near, const Vec2& far)
{
    std::array<Vec3, 8> corners;
    for (int n = 0; n < 8; n++)
    {
        // The bits of n choose the corner: 1 is the positive x side, 2 the positive y side, 4 the
        // far end. So 5 is right, low and far.
        const Vec2& half = n & 4 ? far : near;
        corners[n] = Vec3(n & 1 ? half.x : -half.x, n & 2 ? half.y : -half.y, n & 4 ? range.y : range.x);
    }
    return corners;
}

bool AreApart(const Vec3& amin, const Vec3& amax, const Vec3& bmin, const Vec3& bmax)
{
    return AnyLess(amax, bmin) || AnyLess(bmax, amin);
}

}

Plane PlacePlane(const Plane& plane, const Mat4& inverse)
{
    const Vec3 local = plane.GetNormal();
    // Putting inverse * point into the local plane equation gives these dot products as the world
    // normal, and the local distance of the world's origin as d. With a matrix that moves by 10
    // along z, the plane z = 2 has d = -10 - 2 = -12, which is z = 12.
    const Vec3 normal(local.Dot(inverse.i.xyz()), local.Dot(inverse.j.xyz()), local.Dot(inverse.k.xyz()));
    // Dividing by the length keeps distances in world units under a scaled matrix, as the tests
    // against a radius need.
    const float scale = 1 / normal.Length();
    return { normal.x * scale, normal.y * scale, normal.z * scale, plane.DistanceToPoint(inverse.t.xyz()) * scale };
}

// The planes are not taken through the corners: far from the origin, those of a near plane fall into one float.
std::optional<Volume> Volume::Place(const Mat4& matrix, std::span<const Plane> planes, std::span<const Vec3> corners)
{
    Volume volume;
    const Mat4 inverse = matrix.Inverse();
    for (const Plane& local : planes)
    {
        const Plane plane = PlacePlane(local, inverse);
        // A normal that came out as zero has an infinite scale and turns into NaN, so a matrix
        // that flattens the body ends here.
        if (!IsFinite(plane.GetNormal()) || !IsFinite(plane.d)) return {};
        volume.planes[volume.planeCount++] = plane;
    }
    // The bounds start from a real corner, so the span must not be empty.
    volume.min = volume.max = matrix * corners.front();
    for (const Vec3& local : corners)
    {
        const Vec3 corner = matrix * local;
        if (!IsFinite(corner)) return {};
        volume.corners[volume.cornerCount++] = corner;
        volume.min = Min(volume.min, corner);
        volume.max = Max(volume.max, corner);
    }
    return volume;
}

std::optional<Volume> Volume::Frustum(const Mat4& matrix, const Vec2& range, const Vec2& slopes)
{
    // The whole condition is negated so that a NaN among the numbers is refused as well.
    if (!(range.x >= 0 && range.x < range.y && slopes.x > 0 && slopes.y > 0)) return {};
    // A side plane reads slope * z - x >= 0: with a slope of 1, a point at depth 10 is inside up
    // to x = 10.
    const Plane planes[] = { { 0, 0, 1, -range.x }, { 0, 0, -1, range.y },  { -1, 0, slopes.x, 0 },
                             { 1, 0, slopes.x, 0 }, { 0, -1, slopes.y, 0 }, { 0, 1, slopes.y, 0 } };
    return Place(matrix, planes, MakeCorners(range, slopes * range.x, slopes * range.y));
}

std::optional<Volume> Volume::Box(const Mat4& matrix, const Vec2& range, const Vec2& size)
{
    if (!(range.x < range.y && size.x > 0 && size.y > 0)) return {};
    // size is the full width and height, so 4 reaches from -2 to 2. Unlike a frustum, a box may
    // begin at a negative depth.
    const Vec2 half = size * 0.5f;
    const Plane planes[] = { { 0, 0, 1, -range.x }, { 0, 0, -1, range.y }, { -1, 0, 0, half.x },
                             { 1, 0, 0, half.x },   { 0, -1, 0, half.y },  { 0, 1, 0, half.y } };
    return Place(matrix, planes, MakeCorners(range, half, half));
}

std::optional<Volume> Volume::Cone(const Mat4& matrix, float length, float slope)
{
    constexpr int SIDES = 8;
    constexpr float STEP = 2 * std::numbers::pi_v<float> / SIDES;
    constexpr float CIRCUMRADIUS = 1.0824f; // of an octagon around the unit circle

    if (!(length > 0 && slope > 0)) return {};
    // The corners lie outside the circle so that the flat sides touch it: at length 10 and slope 1
    // they are 10.824 from the axis, the middles of the sides 10.
    const float radius = length * slope * CIRCUMRADIUS;
    std::array<Plane, SIDES + 1> planes;
    std::array<Vec3, SIDES + 1> corners; // the last one is the tip
    for (int n = 0; n < SIDES; n++)
    {
        // Each side faces halfway between two corners: corner 0 is at 0 degrees, side 0 at 22.5.
        const float corner = static_cast<float>(n) * STEP, side = corner + STEP / 2;
        corners[n] = Vec3(std::cos(corner) * radius, std::sin(corner) * radius, length);
        planes[n] = Plane(-std::cos(side), -std::sin(side), slope, 0);
    }
    planes[SIDES] = Plane(0, 0, -1, length);
    return Place(matrix, planes, corners);
}

Volume::Overlap Volume::ClassifyBox(const Aabb& box) const
{
    if (AreApart(min, max, box.min, box.max)) return OUTSIDE;
    const Vec3 center = (box.min + box.max) * 0.5f, half = (box.max - box.min) * 0.5f;
    Overlap overlap = INSIDE;
    for (const Plane& plane : GetPlanes())
    {
        const float distance = plane.DistanceToPoint(center);
        // How far the box extends along the normal. Half extents of (1, 2, 3) and a normal of (0,
        // 0.6, 0.8) give 3.6: a center at -4 is outside, at 2 crossing, at 4 inside.
        const float reach = std::abs(plane.x) * half.x + std::abs(plane.y) * half.y + std::abs(plane.z) * half.z;
        if (distance < -reach) return OUTSIDE;
        // Negated so that a NaN distance counts as crossing and not as inside.
        if (!(distance >= reach)) overlap = CROSSING;
    }
    return overlap;
}

bool Volume::Intersects(const Volume& other) const
{
    // Just the face planes of both bodies are tried, not the directions between pairs of edges, so
    // two bodies that pass close by each other's edges may be admitted.
    return !AreApart(min, max, other.min, other.max) && !Excludes(other.GetCorners()) && !other.Excludes(GetCorners());
}

bool Volume::Excludes(std::span<const Vec3> points) const
{
    // One plane must have all the points outside. Points outside different planes prove nothing,
    // as the body between them can still pass through.
    return std::ranges::any_of(GetPlanes(),
                               [points](const Plane& plane) {
                                   return std::ranges::all_of(points, [&plane](const Vec3& point)
                                                              { return plane.DistanceToPoint(point) < 0; });
                               });
}

}
