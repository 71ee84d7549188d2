#include "Physics/Simulation/PhysicsShape.h"

#include "Math/Math.h"
#include "Physics/HeightField.h"
#include "Physics/Simulation/ShapeGeometry.h"
#include "Physics/Simulation/SolidQueries.h"

#include <LinearMath/btConvexHullComputer.h>

#include <algorithm>

namespace Corvane::Physics
{

namespace
{

constexpr size_t FEWEST_KEPT_SOLIDS = 16, KEPT_POLYGONS = 1000; // before the cache forgets what nobody uses
constexpr float SCALE_NOISE = 1e-5f;                            // of a scale that was read back from a matrix

bool IsSameScale(const Vec3& a, const Vec3& b)
{
    const auto same = [](float p, float q) { return std::abs(p - q) <= SCALE_NOISE * std::abs(p); };
    return same(a.x, b.x) && same(a.y, b.y) && same(a.z, b.z);
}

/// Without the points that lie within the tolerance of an earlier one.
std::vector<Vec3> Weld(std::vector<Vec3> points, float tolerance)
{
    std::ranges::sort(points);
    std::vector<Vec3> kept;
    for (const Vec3& point : points)
    {
        const auto first = std::ranges::lower_bound(kept, point.x - tolerance, {}, &Vec3::x);
        const auto near = [&](const Vec3& other) { return point.DistanceToPoint(other) < tolerance; };
        if (std::none_of(first, kept.end(), near)) kept.push_back(point);
    }
    return kept;
}

}

std::shared_ptr<const Solid> PhysicsShape::GetCollision(const Vec3& wanted)
{
    if (!IsUsable(wanted)) return std::make_shared<Solid>();
    const Vec3 scale = source ? Vec3(1) : wanted;

    std::lock_guard guard(cachelock);
    if (const auto found = cache.find(scale); found != cache.end()) return found->second;
    const float noise = SCALE_NOISE * std::abs(scale.x); // the scales are in the order of x
    for (auto near = cache.lower_bound({ scale.x - noise, -INFINITY, -INFINITY });
         near != cache.end() && near->first.x <= scale.x + noise; ++near)
        if (IsSameScale(near->first, scale)) return near->second;
    if (heightfield || cache.size() >= fullsize) ForgetUnusedSolids();
    auto solid = std::make_shared<const Solid>(BuildParts(*this, scale));
    cache.emplace(scale, solid);
    return solid;
}

void PhysicsShape::ForgetUnusedSolids()
{
    const auto isunused = [](const auto& shared) { return shared.use_count() == 1; };
    std::erase_if(cache, [&](const auto& entry)
                  { return isunused(entry.second) && std::ranges::all_of(entry.second->parts, isunused); });
    fullsize = std::max({ 2 * cache.size(), KEPT_POLYGONS / (polygons.size() + 1), FEWEST_KEPT_SOLIDS });
}

void PhysicsShape::ReleaseCollisions()
{
    std::lock_guard guard(cachelock);
    cache.clear();
}

void PhysicsShape::SetHeightFieldElevations(int x, int z, int width, int depth,
                                            std::shared_ptr<std::vector<uint16_t>> data)
{
    if (heightfield && data) heightfield->SetElevations({ x, z }, { width, depth }, *data);
}

void PhysicsShape::SetHeightFieldAttributes(int x, int z, int width, int depth,
                                            std::shared_ptr<std::vector<uint8_t>> data)
{
    if (heightfield && data) heightfield->SetHoles({ x, z }, { width, depth }, *data);
}

void PhysicsShape::SetHull(const std::vector<Vec3>& cloud, float tolerance)
{
    points.clear();
    polygons.clear();
    if (cloud.size() < 4 || !std::ranges::all_of(cloud, IsUsable)) return;

    btConvexHullComputer hull;
    hull.compute(&cloud[0].x, sizeof(Vec3), static_cast<int>(cloud.size()), 0, 0);
    for (int n = 0; n < hull.vertices.size(); ++n) points.push_back(cloud[hull.original_vertex_index[n]]);
    if (tolerance > 0)
        if (const std::vector<Vec3> welded = Weld(points, tolerance);
            welded.size() < points.size() && welded.size() >= 4)
            return SetHull(welded, 0);

    for (int n = 0; n < hull.faces.size(); ++n)
    {
        Polygon face;
        const btConvexHullComputer::Edge *const first = &hull.edges[hull.faces[n]], *edge = first;
        do face.push_back(points[edge->getSourceVertex()]);
        while ((edge = edge->getNextEdgeOfFace()) != first);
        if (face.size() >= 3) polygons.push_back(std::move(face));
    }
}

std::shared_ptr<PhysicsShape> PhysicsShape::Transform(const Mat4& matrix) const
{
    auto shape = std::make_shared<PhysicsShape>(kind);
    const Pose pose(matrix);
    if (const std::optional<Primitive> primitive = Primitive::Of(*this, pose.scale))
    {
        const Mat4 place = pose.rigid * primitive->place;
        shape->size = primitive->size;
        shape->offset = place.GetTranslation();
        shape->rotation = place.GetRotation();
    }
    for (const Vec3& point : points) shape->points.push_back(matrix * point);
    shape->polygons = TransformPolygons(polygons, matrix);
    return shape;
}

bool PhysicsShape::IsStaticOnly() const
{
    return kind == COLLIDER_MESH || kind == COLLIDER_HEIGHTFIELD ||
           std::ranges::any_of(parts, &PhysicsShape::IsStaticOnly);
}

std::vector<Polygon> PhysicsShape::GetFaces() const
{
    if (const std::optional<Primitive> primitive = Primitive::Of(*this)) return primitive->GetFaces();
    if (kind == COLLIDER_CONVEXHULL) return polygons;
    std::vector<Polygon> faces;
    std::ranges::copy_if(polygons, std::back_inserter(faces), SpansArea);
    for (const auto& part : parts) std::ranges::move(part->GetFaces(), std::back_inserter(faces));
    return faces;
}

std::optional<Aabb> PhysicsShape::GetBounds() const
{
    if (const std::optional<Primitive> primitive = Primitive::Of(*this)) return primitive->GetBounds();
    std::vector<Vec3> extremes = points;
    if (kind == COLLIDER_MESH)
        for (const Polygon& polygon : polygons)
            if (polygon.size() >= 3) std::ranges::copy_if(polygon, std::back_inserter(extremes), IsUsable);
    for (const auto& part : parts)
        if (const std::optional<Aabb> box = part->GetBounds()) extremes.insert(extremes.end(), { box->min, box->max });
    return Physics::GetBounds(extremes);
}

Vec3 PhysicsShape::RandomPoint()
{
    const std::optional<Aabb> box = GetBounds();
    if (kind == COLLIDER_MESH || !box) return {};
    const Vec3 point(Random(box->min.x, box->max.x), Random(box->min.y, box->max.y), Random(box->min.z, box->max.z));
    return FindNearestPoint({ *GetCollision(Vec3(1)) }, point);
}

}
