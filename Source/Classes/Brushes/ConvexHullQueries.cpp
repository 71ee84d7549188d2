/*
 * Answers whether points, boxes, segments, planes and other hulls touch or enter a hull, and which
 * face a segment hits. Face planes point outwards, so a positive distance means outside, and one
 * face with the other shape wholly in front of it settles a miss. The tests run from cheap to
 * costly: bounds first, then faces, then edges. They read planes, bounds and edges as they stand,
 * so Update must have run after any change.
 */
#include "Brushes/ConvexHull.h"

#include "Entities/PickInfo.h"
#include "Graphics/Materials/Material.h"

#include <algorithm>

namespace Corvane::Core
{

namespace
{

/// The shadow that points throw on an axis.
struct Extent
{
    // The axis need not have unit length, but then the extent is scaled with it. Without points,
    // low stays infinite and above high, which IntersectsPlane takes as no contact.
    Extent(const std::vector<Vec3>& points, const Vec3& axis)
    {
        for (const Vec3& point : points)
        {
            low = std::min(low, point.Dot(axis));
            high = std::max(high, point.Dot(axis));
        }
    }

    float low = std::numeric_limits<float>::infinity(), high = -low;
};

/// How far a box reaches from its centre along an axis.
float GetReach(const Vec3& half, const Vec3& axis)
{
    // A half size of (1, 2, 3) along (0, 0.6, -0.8) reaches 1.2 + 2.4 = 3.6. The signs drop out
    // because the box is symmetric about its centre.
    return std::abs(half.x * axis.x) + std::abs(half.y * axis.y) + std::abs(half.z * axis.z);
}

Vec3 GetDirection(const ConvexHull& hull, const Edge& edge)
{
    return hull.vertices[edge.indices[1]] - hull.vertices[edge.indices[0]];
}

Vec3 Narrow(const dVec3& v)
{
    return Vec3(v.x, v.y, v.z);
}

}

bool ConvexHull::IntersectsPoint(const Vec3& point, float radius) const
{
    // A negative radius shrinks the hull: with -0.1 the point must lie at least 0.1 behind the
    // planes. Because planes are moved rather than corners rounded, a positive radius reaches
    // further than itself at edges and corners. A hull without faces accepts any point.
    for (const auto& face : faces)
        if (face->plane.DistanceToPoint(point) > radius && face->HasPlane()) return false;
    return true;
}

bool ConvexHull::IntersectsPoint(float x, float y, float z, float radius) const
{
    return IntersectsPoint(Vec3(x, y, z), radius);
}

bool ConvexHull::IntersectsPoint(const dVec3& point, double radius) const
{
    return IntersectsPoint(Narrow(point), static_cast<float>(radius));
}

bool ConvexHull::ContainsAabb(const Aabb& box) const
{
    for (const auto& face : faces)
    {
        const Plane& plane = face->plane;
        // The corner furthest along the normal. If that one is not in front of the plane, no other
        // corner is.
        const Vec3 outermost(plane.x > 0 ? box.max.x : box.min.x, plane.y > 0 ? box.max.y : box.min.y,
                             plane.z > 0 ? box.max.z : box.min.z);
        if (plane.DistanceToPoint(outermost) > 0) return false;
    }
    return true;
}

bool ConvexHull::ContainsAabb(const dAabb& box) const
{
    return ContainsAabb(Aabb(Narrow(box.min), Narrow(box.max)));
}

bool ConvexHull::IntersectsAabb(const Aabb& box) const
{
    if (!bounds.IntersectsAabb(box)) return false;

    const Vec3 center = (box.min + box.max) * 0.5f, half = (box.max - box.min) * 0.5f;
    bool centerinside = true;
    for (const auto& face : faces)
    {
        const float distance = face->plane.DistanceToPoint(center);
        if (distance > GetReach(half, face->plane.GetNormal())) return false;
        centerinside &= distance <= 0;
    }
    // The centre lies behind every face, so it is a shared point and the edge tests can be spared.
    if (centerinside) return true;

    // No face of either parts them. What is left is a gap between an edge of each.
    for (const auto& edge : edges)
    {
        const Vec3 along = GetDirection(*this, *edge);
        // The cross products of the edge with the x, y and z axes. An edge parallel to one gives a
        // zero axis, on which both shadows are 0 and part nothing. Lengths do not matter, as both
        // shadows scale alike.
        for (const Vec3& axis : { Vec3(0, along.z, -along.y), Vec3(-along.z, 0, along.x), Vec3(along.y, -along.x, 0) })
        {
            const Extent extent(vertices, axis);
            const float middle = center.Dot(axis), reach = GetReach(half, axis);
            if (middle - reach > extent.high || middle + reach < extent.low) return false;
        }
    }
    return true;
}

bool ConvexHull::LiesOnFace(const Vec3& point, const Face& face, float margin) const
{
    // Expects a point that is already on the face's plane, and therefore tests only the other
    // faces.
    return std::ranges::none_of(
        faces, [&](const auto& other)
        { return other.get() != &face && other->plane.DistanceToPoint(point) > margin && other->HasPlane(); });
}

bool ConvexHull::IntersectsLine(const Vec3& p0, const Vec3& p1, float tolerance) const
{
    if (!bounds.IntersectsLine(p0, p1, -tolerance)) return false;
    // A segment that lies wholly inside crosses no face, so its ends are tested first.
    if (IntersectsPoint(p0, -tolerance) || IntersectsPoint(p1, -tolerance)) return true;
    return std::ranges::any_of(faces,
                               [&](const auto& face)
                               {
                                   Vec3 hit;
                                   return face->plane.IntersectsLine(p0, p1, hit, true, false, -tolerance) &&
                                          LiesOnFace(hit, *face, tolerance);
                               });
}

bool ConvexHull::Pick(const Vec3& p0, const Vec3& p1, PickInfo& pick, bool castersonly) const
{
    for (const auto& face : faces)
    {
        const auto& material = face->materials[0];
        if (face->hidden || (material && (!material->GetPickMode() || (castersonly && !material->GetShadow()))))
            continue;
        Vec3 hit;
        // The small margin keeps a hit on a shared edge from slipping between two faces through
        // rounding. The first face in the list that passes is taken, without comparing distances;
        // on a miss the pick is left as it was.
        if (!face->plane.IntersectsLine(p0, p1, hit) || !LiesOnFace(hit, *face, 0.0001f)) continue;
        pick.face = face;
        pick.position = hit;
        pick.normal = face->plane.GetNormal();
        return true;
    }
    return false;
}

bool ConvexHull::IntersectsPlane(const Plane& plane, float tolerance) const
{
    const Extent extent(vertices, plane.GetNormal());
    // For a hull from -1 to 1 along x and a plane at x = 0.95, the far side reaches only 0.05, too
    // little for a tolerance of 0.1.
    return extent.low + plane.d < -tolerance && extent.high + plane.d > tolerance;
}

bool ConvexHull::IntersectsHull(const std::shared_ptr<ConvexHull>& other, float tolerance) const
{
    if (!other || !bounds.IntersectsAabb(other->bounds)) return false;
    if (HasSeparatingFace(*other, std::abs(tolerance)) || other->HasSeparatingFace(*this, std::abs(tolerance)))
        return false;
    // Asked both ways, since a small hull inside a large one has its vertices in the large one but
    // not the reverse.
    if (ReachesInto(*other, tolerance) || other->ReachesInto(*this, tolerance)) return true;
    return tolerance > 0 && OverlapsEverywhere(*other, tolerance); // flush sides: no corner or edge lies deep inside
}

bool ConvexHull::HasSeparatingFace(const ConvexHull& other, float gap) const
{
    return std::ranges::any_of(faces, [&](const auto& face)
                               { return Extent(other.vertices, face->plane.GetNormal()).low + face->plane.d > gap; });
}

bool ConvexHull::ReachesInto(const ConvexHull& other, float tolerance) const
{
    if (std::ranges::any_of(vertices, [&](const Vec3& vertex) { return other.IntersectsPoint(vertex, -tolerance); }))
        return true;
    return std::ranges::any_of(
        edges, [&](const auto& edge)
        { return other.IntersectsLine(vertices[edge->indices[0]], vertices[edge->indices[1]], tolerance); });
}

bool ConvexHull::OverlapsEverywhere(const ConvexHull& other, float depth) const
{
    const auto parts = [&](const Vec3& axis)
    {
        // Nearly parallel edges have no usable cross product, so they cannot part the hulls.
        if (axis.Length() < 1e-4f) return false;
        const Extent a(vertices, axis.Normalize()), b(other.vertices, axis.Normalize());
        // The overlap is the shorter way to push the two apart. Extents of -1 to 1 and -0.5 to 1.5
        // overlap by 1.5.
        return !(std::min(a.high - b.low, b.high - a.low) > depth);
    };
    for (const ConvexHull* hull : { this, &other })
        for (const auto& face : hull->faces)
            if (parts(face->plane.GetNormal())) return false;
    // Each pair of edges costs a pass over both vertex lists, 144 pairs for two boxes, which is
    // why this comes last.
    for (const auto& a : edges)
        for (const auto& b : other.edges)
            if (parts(GetDirection(*this, *a).Normalize().Cross(GetDirection(other, *b).Normalize()))) return false;
    return true;
}

}
