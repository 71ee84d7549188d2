/*
 * Fits collision shapes to a scale and works out their faces and bounds. Primitive::Of folds the
 * scale into a plain size and a rigid place, or gives nothing for a kind or a number it cannot
 * use. Round shapes then become a Profile: GetFaces lathes its outline into flat polygons, while
 * GetBounds measures its two rings directly. Lathe winds faces so that their normals point
 * outwards, and TransformPolygons keeps the facing when a matrix mirrors them.
 */
#include "Physics/Simulation/ShapeGeometry.h"

#include "Math/Math.h"
#include "Math/Quat.h"
#include "Physics/CollisionGeometry.h"

#include <algorithm>
#include <numbers>

namespace Corvane::Physics
{

namespace
{

constexpr float SMALLEST_SIZE = 0.001f, LARGEST_SIZE = 1e7f;
constexpr float SMALLEST_HUB = 0.01f; // the radius of a chamfer cylinder's flat sides
// GetOutline spends a quarter of these on each rounded edge, so the number should stay divisible
// by 4.
constexpr int SEGMENTS = 16;          // around a round shape

Vec3 Abs(const Vec3& v)
{
    return { std::abs(v.x), std::abs(v.y), std::abs(v.z) };
}

// Round shapes take their width from x alone, so they stay round under an uneven scale.
Vec3 ScaleSize(ColliderShape kind, const Vec3& size, const Vec3& scale)
{
    const float diameter = size.x * scale.x, height = size.y * scale.y;
    switch (kind)
    {
    case COLLIDER_BOX: return size * scale;
    case COLLIDER_SPHERE: return Vec3(diameter);
    // Only the straight part stretches with y, as the caps must stay half balls. Size (1, 3, 1) at
    // scale (2, 1, 1) gets diameter 2 and height (3 - 1) * 1 + 2 = 4.
    case COLLIDER_CAPSULE: return { diameter, std::max(size.y - size.x, 0.f) * scale.y + diameter, diameter };
    case COLLIDER_CHAMFERCYLINDER:
    {
        // Profile rounds the rim by half the height, so the width must exceed the height to leave
        // flat sides.
        const float width = std::max(diameter, height + 2 * SMALLEST_HUB);
        return { width, height, width };
    }
    default: return { diameter, height, diameter };
    }
}

struct Ring
{
    float y, radius;
};

/// A round shape is the hull of two rings around the y axis, grown by a rounding.
struct Profile
{
    explicit Profile(const Primitive& primitive)
    {
        const ColliderShape kind = primitive.kind;
        const float radius = primitive.size.x / 2, half = primitive.size.y / 2;
        // The rings below are drawn in by this, so it has to be known first. A capsule of diameter
        // 2 and height 4 gets rounding 1 and two rings of radius 0 at y = -1 and 1; a sphere has
        // both at 0.
        if (kind != COLLIDER_CYLINDER && kind != COLLIDER_CONE) rounding = std::min(radius, half);
        bottom = { rounding - half, radius - rounding };
        top = { half - rounding, kind == COLLIDER_CONE ? 0 : radius - rounding };
    }

    /// From the bottom up.
    std::vector<Ring> GetOutline() const
    {
        if (rounding == 0) return { bottom, top };
        constexpr int QUARTER = SEGMENTS / 4;
        const auto sine = [](int step) { return std::sin(step * std::numbers::pi_v<float> / 2 / QUARTER); };
        std::vector<Ring> rings;
        for (int n = 0; n <= QUARTER; ++n)
            rings.push_back({ bottom.y - rounding * sine(QUARTER - n), bottom.radius + rounding * sine(n) });
        // Where both rings are at the same height, as in a sphere, the first step would repeat the
        // last ring and make faces without area.
        for (int n = top.y > bottom.y ? 0 : 1; n <= QUARTER; ++n)
            rings.push_back({ top.y + rounding * sine(n), top.radius + rounding * sine(QUARTER - n) });
        return rings;
    }

    Ring bottom, top;
    float rounding = 0;
};

std::vector<Polygon> Lathe(const std::vector<Ring>& rings)
{
    const auto point = [](const Ring& ring, int segment)
    {
        // The remainder makes segment 16 the very same point as segment 0, so the seam closes
        // without a gap.
        const float angle = segment % SEGMENTS * 2 * std::numbers::pi_v<float> / SEGMENTS;
        return Vec3(ring.radius * std::sin(angle), ring.y, ring.radius * std::cos(angle));
    };
    std::vector<Polygon> faces;
    Polygon base, lid;
    for (int segment = 0; segment < SEGMENTS; ++segment)
    {
        // The base runs the other way round than the lid, so that it faces down.
        base.push_back(point(rings.front(), SEGMENTS - segment));
        lid.push_back(point(rings.back(), segment));
        for (size_t n = 1; n < rings.size(); ++n)
        {
            const Ring &low = rings[n - 1], &high = rings[n];
            Polygon& face = faces.emplace_back(1, point(low, segment));
            // A ring of radius 0 is a single point. It gives one corner instead of two, which
            // makes the face a triangle.
            if (low.radius > 0) face.push_back(point(low, segment + 1));
            if (high.radius > 0) face.push_back(point(high, segment + 1));
            face.push_back(point(high, segment));
        }
    }
    if (rings.front().radius > 0) faces.push_back(std::move(base));
    if (rings.back().radius > 0) faces.push_back(std::move(lid));
    return faces;
}

std::vector<Polygon> GetBoxFaces(const Vec3& size)
{
    const MeshColliderBox box{ size * -0.5f, size * 0.5f };
    std::vector<Polygon> faces;
    for (const auto& [a, b, c, d] : BOX_FACES)
        faces.push_back({ box.GetCorner(a), box.GetCorner(b), box.GetCorner(c), box.GetCorner(d) });
    return faces;
}

}

bool IsUsable(const Vec3& v)
{
    // NaN fails each comparison, so it is turned down along with infinity.
    return std::abs(v.x) <= LARGEST_SIZE && std::abs(v.y) <= LARGEST_SIZE && std::abs(v.z) <= LARGEST_SIZE;
}

// Splits a matrix into a rotation with a translation, and a scale. A mirroring one gets a negative
// x scale, and its x axis is flipped to match, as a rotation cannot mirror. The axes are made
// perpendicular again, which drops any shear. If k comes out as zero, only the translation is
// taken over.
Pose::Pose(const Mat4& matrix) : scale(matrix.GetScale())
{
    const float sign = matrix.Determinant() < 0 ? -1 : 1;
    scale.x *= sign;
    const Vec3 i = (matrix.i.xyz() * sign).Normalize(), k = i.Cross(matrix.j.xyz()).Normalize();
    if (k != Vec3()) rigid = Mat4(i, k.Cross(i), k, Vec3());
    rigid.t = Vec4(matrix.GetTranslation(), 1);
}

std::optional<Primitive> Primitive::Of(const PhysicsShape& shape, const Vec3& scale)
{
    if (shape.kind < COLLIDER_BOX || shape.kind > COLLIDER_CHAMFERCYLINDER) return std::nullopt;
    // The size is scaled along the shape's own axes and loses its signs; the offset keeps them, so
    // a mirrored shape moves to the other side.
    const Vec3 size = ScaleSize(shape.kind, Abs(shape.size), Abs(scale)), offset = shape.offset * scale;
    if (!IsUsable(size) || !IsUsable(offset) || !IsFinite(shape.rotation)) return std::nullopt;

    // Each of these shapes is its own mirror image along x, so that axis may be chosen to make a rotation again.
    const Vec3 signs(Sign(scale.x), Sign(scale.y), Sign(scale.z));
    const Mat4 turn(Vec3(), shape.rotation, Vec3(1));
    // For scale (1, -1, 1) without rotation, j is (0, -1, 0) and k stays (0, 0, 1), so i becomes
    // (-1, 0, 0): a half turn about z, which points a cone's tip down.
    const Vec3 j = turn.j.xyz() * signs, k = turn.k.xyz() * signs;
    // A flat or zero size is not refused but thickened to the smallest one.
    return Primitive{ shape.kind, Max(size, Vec3(SMALLEST_SIZE)), Mat4(j.Cross(k), j, k, offset) };
}

std::vector<Polygon> Primitive::GetFaces() const
{
    return TransformPolygons(kind == COLLIDER_BOX ? GetBoxFaces(size) : Lathe(Profile(*this).GetOutline()), place);
}

Aabb Primitive::GetBounds() const
{
    if (kind == COLLIDER_BOX)
    {
        const MeshColliderBox box = MeshColliderBox{ size * -0.5f, size * 0.5f }.Transform(place);
        return { box.min, box.max };
    }
    const Profile profile(*this);
    const Vec3 i = place.i.xyz(), k = place.k.xyz();
    // How far a disc of radius 1 around the shape's y axis reaches along each outer axis. This
    // needs i and k to be perpendicular unit vectors, as Of makes them. The rounding is added
    // afterwards, since a ball reaches equally far every way.
    const Vec3 disc(std::hypot(i.x, k.x), std::hypot(i.y, k.y), std::hypot(i.z, k.z));
    const auto around = [&](const Ring& ring)
    {
        const Vec3 center = place * Vec3(0, ring.y, 0), reach = disc * ring.radius + profile.rounding;
        return Aabb(center - reach, center + reach);
    };
    return around(profile.bottom).Merged(around(profile.top));
}

Vec3 GetNormal(const Polygon& polygon)
{
    Vec3 area;
    // Each cross product is as long as twice its triangle's area, so slivers hardly sway the
    // direction.
    ForEachTriangle(polygon, [&](const auto& t) { area += (t[1] - t[0]).Cross(t[2] - t[0]); });
    return area.Normalize();
}

bool SpansArea(const Polygon& polygon)
{
    return polygon.size() >= 3 && std::ranges::all_of(polygon, IsUsable) &&
           (polygon[1] - polygon[0]).Cross(polygon[2] - polygon[0]) != Vec3();
}

std::optional<Aabb> GetBounds(const std::vector<Vec3>& points)
{
    if (points.empty()) return std::nullopt;
    MeshColliderBox box;
    for (const Vec3& point : points) box.Merge(point);
    return Aabb(box.min, box.max);
}

std::vector<Polygon> TransformPolygons(std::vector<Polygon> polygons, const Mat4& matrix)
{
    const bool mirrored = matrix.Determinant() < 0;
    for (Polygon& polygon : polygons)
    {
        for (Vec3& point : polygon) point = matrix * point;
        // Mirroring turns the winding round, and with it the normal. Corners 0, 1, 2, 3 become 0,
        // 3, 2, 1, which keeps the first one in place.
        if (mirrored && !polygon.empty()) std::reverse(polygon.begin() + 1, polygon.end());
    }
    return polygons;
}

}
