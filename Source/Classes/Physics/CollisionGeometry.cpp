/*
 * Moves a point or sphere along a segment and finds where it touches a triangle, box, sphere or
 * triangle tree; also tells whether two trees cross. SweepFace tries the flat of a polygon first,
 * then its edges through SweepEdge, which leaves the corners to SweepSphere. Contacts are written
 * to the caller's MeshColliderHit, whose t is the limit going in and shrinks with each nearer
 * contact, so one hit can pass through many calls. WalkTree skips the branches whose boxes are out
 * of reach.
 */
#include "Physics/CollisionGeometry.h"

#include "Math/Math.h"

#include <algorithm>
#include <optional>

namespace Corvane
{

namespace
{

using Corners = std::array<Vec3, 3>;

constexpr float START_TOLERANCE = 0.001f; // how far inside a surface a sweep may begin
constexpr float SEAM_TOLERANCE = 1e-6f;   // in edge lengths, so that no ray slips between two triangles

bool Accept(MeshColliderHit& hit, const Segment& segment, float t, const Vec3& normal)
{
    const float approach = normal.Dot(segment.direction);
    // For a negative t the product is the depth below the surface. With a downward direction of
    // length 10 and an upward normal, t = -0.00005 gives 0.0005 and passes, t = -0.001 gives 0.01
    // and fails. The test is negated so that a NaN is refused as well.
    if (!(t <= hit.t && approach < 0 && t * approach <= START_TOLERANCE)) return false;
    hit.t = t;
    hit.normal = normal;
    return true;
}

/// When a point that starts at `offset` from a sphere's centre enters it, or has entered it.
std::optional<float> EnterSphere(const Vec3& offset, const Vec3& direction, float radius)
{
    const float square = direction.Dot(direction);
    if (square == 0) return std::nullopt;
    const float nearest = -offset.Dot(direction) / square; // measured from there, long segments keep their precision
    const Vec3 gap = offset + direction * nearest;
    const float chord = radius * radius - gap.Dot(gap);
    if (!(chord >= 0)) return std::nullopt;
    // An offset of (-5, 0, 0), a direction of (10, 0, 0) and radius 1 give nearest 0.5 and chord
    // 1, so the result is 0.5 - 0.1 = 0.4, where x is -1. A start inside the sphere gives a
    // negative time, which the callers judge.
    return nearest - std::sqrt(chord / square);
}

/// With a round end at p. That at q belongs to the next edge.
bool SweepEdge(MeshColliderHit& hit, const Segment& segment, float radius, const Vec3& p, const Vec3& q)
{
    const Vec3 along = (q - p).Normalize(), start = segment.origin - p;
    const Vec3 offset = start - along * start.Dot(along);
    const Vec3 direction = segment.direction - along * segment.direction.Dot(along);
    const std::optional<float> t = EnterSphere(offset, direction, radius);
    if (!t || *t > hit.t) return false;

    const float position = (start + segment.direction * *t).Dot(along);
    // A touch beyond q is left to the edge that starts there. SweepFace goes round the closed
    // outline, so every corner is p of one edge.
    if (position > p.DistanceToPoint(q)) return false;
    if (position < 0) return SweepSphere(hit, segment, radius, p, 0);
    return Accept(hit, segment, *t, (offset + direction * *t).Normalize());
}

/// `rounding` is how coarse the point is.
template<size_t N>
bool LiesOver(const Vec3& point, const std::array<Vec3, N>& corners, const Vec3& normal, float rounding = 0)
{
    for (size_t n = 0; n < N; ++n)
    {
        const Vec3 edge = corners[(n + 1) % N] - corners[n];
        // The product below is edge length times distance, so the slack is scaled to match:
        // without rounding, an edge of length 2 has slack 0.000004, which lets a point lie
        // 0.000002 outside.
        const float square = edge.Dot(edge), slack = SEAM_TOLERANCE * square + rounding * std::sqrt(square);
        if (!(normal.Cross(edge).Dot(point - corners[n]) >= -slack)) return false;
    }
    return true;
}

/// That of a point on a segment. A ray from high above would else slip between two triangles of a slope.
float GetRounding(const Segment& segment)
{
    return 3e-7f * (segment.origin.Length() + segment.direction.Length());
}

template<size_t N>
Vec3 GetAreaVector(const std::array<Vec3, N>& corners)
{
    return (corners[1] - corners[0]).Cross(corners[2] - corners[0]);
}

template<size_t N>
bool SweepFace(MeshColliderHit& hit, const Segment& segment, float radius, const std::array<Vec3, N>& corners)
{
    const Vec3 area = GetAreaVector(corners);
    // Faces are one-sided: one seen from behind or one without area is refused, and so is one
    // parallel to the motion, which would divide by zero below.
    if (!(area.Dot(segment.direction) < 0)) return false;
    const Vec3 normal = area.Normalize();
    // The time at which the sphere touches the plane. With the plane y = 0, a start at y = 5, a
    // motion of -10 and radius 1, t is (1 - 5) / -10 = 0.4, and the centre is then at y = 1.
    const float t = (radius - normal.Dot(segment.origin - corners[0])) / normal.Dot(segment.direction);
    if (t > hit.t) return false;
    if (LiesOver(segment.At(t), corners, normal, GetRounding(segment))) return Accept(hit, segment, t, normal);
    if (radius <= 0) return false;

    bool accepted = false;
    for (size_t n = N; n-- > 0;) accepted |= SweepEdge(hit, segment, radius, corners[n], corners[(n + 1) % N]);
    return accepted;
}

MeshColliderBox GetBox(const Corners& corners)
{
    return { Min(Min(corners[0], corners[1]), corners[2]), Max(Max(corners[0], corners[1]), corners[2]) };
}

MeshColliderBox GetBox(const Segment& segment, float radius)
{
    return { Min(segment.origin, segment.At(1)) - radius, Max(segment.origin, segment.At(1)) + radius };
}

/// Tells the boxes that a sphere on its way cannot touch.
class BoxFilter
{
public:
    BoxFilter(const Segment& segment, float radius)
        : inverse(Invert(segment.direction.x), Invert(segment.direction.y), Invert(segment.direction.z))
    {
        const float rounding = 1e-6f * (segment.origin.Length() + segment.direction.Length());
        const float margin = radius + 2 * START_TOLERANCE + rounding;
        tomin = segment.origin + margin;
        tomax = segment.origin - margin;
    }

    bool Meets(const MeshColliderBox& box, float until) const
    {
        const Vec3 a = (box.min - tomin) * inverse, b = (box.max - tomax) * inverse;
        const Vec3 enter = Min(a, b), leave = Max(a, b);
        // The limit is raised to 0 because a sweep that begins slightly inside a surface can leave
        // a negative t; other boxes at the start must still be met then.
        return std::max({ enter.x, enter.y, enter.z, 0.f }) <=
               std::min({ leave.x, leave.y, leave.z, std::max(until, 0.f) });
    }

private:
    // A tiny component gets a large finite inverse, as 0 times infinity would give NaN for a box
    // side level with the start.
    static float Invert(float value) { return std::abs(value) > 1e-20f ? 1 / value : 1e20f; }

    Vec3 inverse, tomin, tomax;
};

/// Visits the leaves below the boxes that `enter` likes, from left to right, until `visit` returns true.
template<class Enter, class Visit>
bool WalkTree(const MeshColliderData& mesh, Enter enter, Visit visit)
{
    if (mesh.nodes.empty()) return false;
    // Taking out an inner node and adding its two children makes the list one longer per level, so
    // the depth bounds its size.
    uint32_t waiting[MeshColliderData::MAX_DEPTH + 1] = { 0 };
    for (int count = 1; count > 0;)
    {
        const uint32_t index = waiting[--count];
        const MeshColliderNode& node = mesh.nodes[index];
        if (!enter(node.box)) continue;
        if (node.count == 0)
        {
            // The left child directly follows its parent, and first holds the index of the right
            // one. The right is added first, so the left comes out first.
            waiting[count++] = node.first;
            waiting[count++] = index + 1;
        }
        else if (visit(node))
            return true;
    }
    return false;
}

/// `place` brings a triangle's corners, and `placebox` a box, into the segment's space.
template<class Place, class PlaceBox>
bool SweepTree(MeshColliderHit& hit, const Segment& segment, float radius, const MeshColliderData& mesh, bool closest,
               Place place, PlaceBox placebox)
{
    const BoxFilter filter(segment, radius);
    const MeshColliderBox reach = GetBox(segment, radius);
    bool accepted = false;
    const auto sweepleaf = [&](const MeshColliderNode& leaf)
    {
        for (const uint32_t triangle : mesh.GetEntries(leaf))
        {
            const Corners corners = place(mesh.GetCorners(triangle));
            const MeshColliderBox box = GetBox(corners);
            if (!filter.Meets(box, hit.t) || !box.Overlaps(reach) || !SweepFace(hit, segment, radius, corners))
                continue;
            hit.triangle = static_cast<int>(triangle);
            accepted = true;
            if (!closest) return true;
        }
        return false;
    };
    // hit.t is read anew for each box, so an accepted contact narrows the rest of the walk.
    WalkTree(
        mesh, [&](const MeshColliderBox& box) { return filter.Meets(placebox(box), hit.t); }, sweepleaf);
    return accepted;
}

Corners Transform(const Corners& corners, const Mat4& matrix)
{
    return { matrix * corners[0], matrix * corners[1], matrix * corners[2] };
}

}

void MeshColliderBox::Merge(const MeshColliderBox& box)
{
    min = Min(box.min, min);
    max = Max(box.max, max);
}

bool MeshColliderBox::Overlaps(const MeshColliderBox& box) const
{
    const Vec3 low = Max(min, box.min), high = Min(max, box.max);
    return high.x >= low.x && high.y >= low.y && high.z >= low.z;
}

Vec3 MeshColliderBox::GetCorner(int index) const
{
    return { (index & 1 ? max : min).x, (index & 2 ? max : min).y, (index & 4 ? max : min).z };
}

MeshColliderBox MeshColliderBox::Transform(const Mat4& matrix) const
{
    // The result encloses the eight moved corners and may be larger than the content needs: a cube
    // of side 1 turned by 45 degrees about one axis becomes about 1.41 wide in two directions.
    MeshColliderBox box;
    for (int index = 0; index < 8; ++index) box.Merge(matrix * GetCorner(index));
    return box;
}

Corners MeshColliderData::GetCorners(uint32_t triangle) const
{
    const auto [a, b, c] = triangles[triangle];
    return { positions[a], positions[b], positions[c] };
}

std::span<const uint32_t> MeshColliderData::GetEntries(const MeshColliderNode& leaf) const
{
    return { entries.data() + leaf.first, leaf.count };
}

void MeshColliderData::AddLeaf(std::span<const uint32_t> list)
{
    // The leaf's entries start at the current end, so this comes before the insert. The list must
    // not be empty, because WalkTree takes a node with count 0 for an inner one.
    MeshColliderNode leaf{ {}, static_cast<uint32_t>(entries.size()), static_cast<uint32_t>(list.size()) };
    for (const uint32_t triangle : list)
        for (const Vec3& corner : GetCorners(triangle)) leaf.box.Merge(corner);
    entries.insert(entries.end(), list.begin(), list.end());
    nodes.push_back(leaf);
}

bool SweepTriangle(MeshColliderHit& hit, const Segment& segment, float radius, const Corners& corners)
{
    return SweepFace(hit, segment, radius, corners);
}

bool SweepBox(MeshColliderHit& hit, const Segment& segment, float radius, const MeshColliderBox& box)
{
    bool accepted = false;
    for (const auto& face : BOX_FACES)
    {
        std::array<Vec3, 4> corners;
        std::ranges::transform(face, corners.begin(), [&](int index) { return box.GetCorner(index); });
        accepted |= SweepFace(hit, segment, radius, corners);
    }
    return accepted;
}

bool SweepSphere(MeshColliderHit& hit, const Segment& segment, float radius, const Vec3& center, float otherradius)
{
    const Vec3 offset = segment.origin - center;
    const std::optional<float> t = EnterSphere(offset, segment.direction, radius + otherradius);
    return t && Accept(hit, segment, *t, (offset + segment.direction * *t).Normalize());
}

bool IntersectSphere(MeshColliderHit& hit, const Segment& segment, float radius, const Vec3& center, float otherradius)
{
    const std::optional<float> t = EnterSphere(segment.origin - center, segment.direction, radius + otherradius);
    // Unlike SweepSphere, this refuses a start inside the sphere and a touch at exactly hit.t, and
    // allows no tolerance.
    if (!t || *t < 0 || *t >= hit.t) return false;
    hit.t = *t;
    hit.normal = (segment.At(*t) - center).Normalize();
    return true;
}

bool SweepMesh(MeshColliderHit& hit, const Segment& segment, float radius, const MeshColliderData& mesh, bool closest)
{
    return SweepTree(hit, segment, radius, mesh, closest, std::identity(), std::identity());
}

bool SweepMesh(MeshColliderHit& hit, const Segment& segment, float radius, const MeshColliderData& mesh,
               const Mat4& matrix, bool closest)
{
    // A mirroring matrix reverses the winding and would make SweepFace see each triangle from
    // behind; swapping two corners turns it back.
    const bool mirrored = matrix.Determinant() < 0;
    const auto place = [&](Corners corners)
    {
        if (mirrored) std::swap(corners[1], corners[2]);
        return Transform(corners, matrix);
    };
    const auto placebox = [&](const MeshColliderBox& box) { return box.Transform(matrix); };
    return SweepTree(hit, segment, radius, mesh, closest, place, placebox);
}

bool EdgeCrossesTriangle(const Corners& p, const Corners& q)
{
    const Vec3 normal = GetAreaVector(p).Normalize();
    for (int n = 0; n < 3; ++n)
    {
        const Segment edge{ q[n], q[(n + 1) % 3] - q[n] };
        const float s = normal.Dot(p[0] - edge.origin) / normal.Dot(edge.direction); // not finite when parallel
        if (s >= 0 && s <= 1 && LiesOver(edge.At(s), p, normal)) return true;
    }
    return false;
}

bool MeshesOverlap(const MeshColliderData& a, const MeshColliderData& b, const Mat4& matrix)
{
    if (b.nodes.empty()) return false;
    const auto crosses = [&](uint32_t triangle)
    {
        const Corners p = Transform(a.GetCorners(triangle), matrix);
        const auto crossesone = [&](uint32_t other)
        {
            const Corners q = b.GetCorners(other);
            // An edge of one triangle may pierce the other while the reverse fails, so both
            // directions are tried. Only surfaces are compared: a mesh wholly inside another does
            // not count.
            return EdgeCrossesTriangle(p, q) || EdgeCrossesTriangle(q, p);
        };
        return WalkTree(
            b, [reach = GetBox(p)](const MeshColliderBox& box) { return box.Overlaps(reach); },
            [&](const MeshColliderNode& leaf) { return std::ranges::any_of(b.GetEntries(leaf), crossesone); });
    };
    return WalkTree(
        a, [&](const MeshColliderBox& box) { return box.Transform(matrix).Overlaps(b.nodes[0].box); },
        [&](const MeshColliderNode& leaf) { return std::ranges::any_of(a.GetEntries(leaf), crosses); });
}

Quat QuatFromAngles(float a, float b, float c)
{
    // Three turns about single axes, with angles in radians: c about z, a about x and b about y,
    // the first two with reversed sign. Quaternion products depend on their order, so the factors
    // cannot be swapped. With a and c at 0, b = pi gives (0, 1, 0, 0).
    return Quat(0, 0, -std::sin(c / 2), std::cos(c / 2)) * Quat(-std::sin(a / 2), 0, 0, std::cos(a / 2)) *
           Quat(0, std::sin(b / 2), 0, std::cos(b / 2));
}

}
