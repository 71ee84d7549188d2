/*
 * Finds the instances of a mesh layer in an area, and those that a segment hits. The area queries
 * pass through FindInstances, which visits grid cells around a rectangle and keeps the places that
 * a test accepts. Pick takes its candidates from GetInstancesInArea, drops those too far from the
 * segment, and gives the rest to PickInstance, which works in the instance's own space and turns
 * the hit back. Each hit shortens the segment for the instances after it.
 */
#include "Terrain/MeshLayer.h"

#include "Graphics/Materials/Material.h"
#include "Math/Math.h"
#include "Models/Mesh.h"
#include "Physics/Collider.h"
#include "Terrain/Terrain.h"

namespace Corvane
{

namespace
{

// The clamp keeps the nearest point between the ends: on the way from (0, 0, 0) to (10, 0, 0), the
// point (12, 0, 0) has a share of 1.2, cut to 1, and so a distance of 2. Equal ends would divide
// zero by zero, so they take a share of 0.
float GetDistanceToSegment(const Vec3& point, const Vec3& p0, const Vec3& p1)
{
    const Vec3 way = p1 - p0;
    const float share = p0 == p1 ? 0 : std::clamp((point - p0).Dot(way) / way.Dot(way), 0.0f, 1.0f);
    return point.DistanceToPoint(p0 + way * share);
}

bool PickMeshes(const MeshSubLayer& variation, const Vec3& p0, Vec3 p1, PickInfo& pick, float radius, bool closest)
{
    bool hit = false;
    for (const auto& mesh : variation.lods[0])
    {
        if (mesh->materials[0] && !mesh->materials[0]->GetPickMode()) continue;
        if (!mesh->bounds.IntersectsLine(p0, p1, radius) || !mesh->Pick(p0, p1, pick, radius, closest)) continue;
        hit = true;
        // The segment now ends at the hit, so the meshes that follow are tested against what is
        // left of it. p1 is a copy; the caller's end stays.
        p1 = pick.position;
        if (!closest) break;
    }
    return hit;
}

/// The segment and the hit are in the space around the instance.
bool PickInstance(const MeshSubLayer& variation, Mat4 matrix, const Vec3& p0, const Vec3& p1, PickInfo& pick,
                  float radius, bool closest)
{
    const bool bycollider = variation.pickmode == PICK_COLLIDER && variation.collider;
    if (!bycollider && variation.pickmode != PICK_MESH) return false;
    if (bycollider) matrix *= variation.collidermatrix;

    const Mat4 inverse = matrix.Inverse();
    const Vec3 start = inverse * p0, end = inverse * p1, size = matrix.GetScale();
    if (!IsFinite(start) || !IsFinite(end)) return false; // scaled flat
    // Dividing by the smallest scale gives the largest local radius: 1 at a scale of (2, 0.5, 4)
    // becomes 2.
    radius /= std::min({ size.x, size.y, size.z });
    const bool hit = bycollider ? variation.collider->Pick(start, end, radius, pick)
                                : PickMeshes(variation, start, end, pick, radius, closest);
    if (!hit) return false;

    // Normals take the transpose of the inverse, which keeps them at right angles to the surface
    // under an uneven scale.
    const Vec3 normal = pick.normal;
    pick.position = matrix * pick.position;
    pick.normal =
        Vec3(inverse.i.xyz().Dot(normal), inverse.j.xyz().Dot(normal), inverse.k.xyz().Dot(normal)).Normalize();
    return true;
}

}

float MeshLayer::GetReach() const
{
    return extent * grid.GetLargestScale();
}

float MeshLayer::GetOverhang() const
{
    return variations.empty() || !visibilitymap ? 0 : GetReach() + grid.GetLargestOffset();
}

template<class Test>
std::vector<iVec2> MeshLayer::FindInstances(const Vec2& low, const Vec2& high, Test test) const
{
    std::vector<iVec2> found;
    const auto owner = terrain.lock();
    if (!owner) return found;
    const auto visit = [&](int x, int z)
    {
        const Vec2 place = grid.GetPlace(x, z);
        // The place itself decides, with both borders included; place.y is the position along z.
        const bool inside = place.x >= low.x && place.x <= high.x && place.y >= low.y && place.y <= high.y;
        if (inside && test(x, z, place)) found.emplace_back(x, z);
    };
    GetGrid(*owner).GetCells(low, high).ForEach(visit);
    return found;
}

std::vector<iVec2> MeshLayer::GetInstancesInArea(const Aabb& box) const
{
    // A place is a single point, so the box grows by the reach to find instances that stand beside
    // it and extend into it. The box's height plays no part.
    const Vec2 reach(GetReach());
    return FindInstances(Vec2(box.min.x, box.min.z) - reach, Vec2(box.max.x, box.max.z) + reach,
                         [this](int x, int z, const Vec2&) { return GetInstanceVisible(x, z); });
}

std::vector<iVec2> MeshLayer::GetInstancesInRect(const Vec4& rect) const
{
    return FindInstances(Vec2(rect.x, rect.y), Vec2(rect.x + rect.z, rect.y + rect.w),
                         [](int, int, const Vec2&) { return true; });
}

std::vector<iVec2> MeshLayer::GetInstancesInRadius(float x, float z, float radius) const
{
    const Vec2 center(x, z);
    return FindInstances(center - Vec2(radius), center + Vec2(radius),
                         [&](int, int, const Vec2& place) { return (place - center).Length() <= radius; });
}

bool MeshLayer::IsPickable() const
{
    return std::ranges::any_of(variations,
                               [](const MeshSubLayer& variation) { return variation.pickmode != PICK_NONE; });
}

bool MeshLayer::Pick(const Vec3& p0, const Vec3& p1, PickInfo& pick, float radius, bool closest) const
{
    if (!IsPickable()) return false;
    radius = std::max(0.0f, radius);

    Vec3 end = p1;
    bool hit = false;
    for (const iVec2& cell : GetInstancesInArea(Aabb(Min(p0, p1) - radius, Max(p0, p1) + radius)))
    {
        const Mat4 matrix = GetInstanceMatrix(cell.x, cell.y);
        if (GetDistanceToSegment(matrix.GetTranslation(), p0, end) > GetReach() + radius) continue;
        if (!PickInstance(variations[GetVariation(cell.x, cell.y)], matrix, p0, end, pick, radius, closest)) continue;
        hit = true;
        end = pick.position;
        pick.cell = cell;
        if (!closest) break;
    }
    return hit;
}

}
