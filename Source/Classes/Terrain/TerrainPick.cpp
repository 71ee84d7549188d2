/*
 * Finds what a segment hits on a terrain: mesh layers, the ground, a separate collider and the
 * kids, in this order. For the ground, PickGround takes the segment into grid space and CellWalk
 * follows it from cell to cell, testing the one or two triangles it passes over in each. Positions
 * along the segment are shares of its way from 0 to 1, which stay the same in world and grid
 * space. Each hit shortens the segment for the tests that follow it.
 */
#include "Math/Math.h"
#include "Math/Vectors/dVec3.h"
#include "Models/Mesh.h"
#include "Terrain/TerrainGround.h"

namespace Corvane
{

using namespace TerrainGrid;

namespace
{

constexpr double SLACK = 1e-7; // keeps a ray from slipping between two triangles by rounding

/// One coordinate of a segment, over the share of the way.
struct Track
{
    Track(double from, double to) : start(from), way(to - from) {}

    double At(double t) const { return start + way * t; }

    /// Narrows an interval of the way to where the coordinate is within the limits. False when nothing is left.
    bool Clip(double low, double high, double& first, double& last) const
    {
        if (way == 0) return start >= low && start <= high;
        const double a = (low - start) / way, b = (high - start) / way;
        first = std::max(first, std::min(a, b));
        last = std::min(last, std::max(a, b));
        return first <= last;
    }

    // Clamped, because a coordinate exactly on the far border would otherwise give the cell behind
    // it.
    int GetCell(double t, int count) const { return int(std::clamp(std::floor(At(t)), 0.0, count - 1.0)); }
    int GetStep() const { return way < 0 ? -1 : 1; }
    // From 2.5 with a way of 4, cell 2 is left at (3 - 2.5) / 4 = 0.125; with a way of -4 it is
    // left at its lower edge, also at 0.125. Without movement that edge is not reached.
    double GetExit(int cell) const { return way == 0 ? INFINITY : (cell + (way > 0) - start) / way; }

    double start, way;
};

struct GroundHit
{
    double t;
    Facet facet;
};

/// Follows a segment of grid space through the cells under it, and finds where it first enters the ground from above.
class CellWalk
{
public:
    CellWalk(const TerrainGround& ground, const dVec3& from, const dVec3& to)
        : ground(ground), heights(ground.GetHeights()), x(from.x, to.x), up(from.y, to.y), y(from.z, to.z)
    {
    }

    std::optional<GroundHit> Run() const
    {
        const iVec2 size = ground.resolution;
        double t = 0, end = 1;
        if (!x.Clip(0, size.x, t, end) || !y.Clip(0, size.y, t, end)) return std::nullopt;
        // The margin of 1 leaves a stretch above and below even on level ground, and TestTriangle
        // needs one to see the clearance fall.
        if (!up.Clip(ground.lowest - 1.0, ground.highest + 1.0, t, end)) return std::nullopt;

        for (int cellx = x.GetCell(t, size.x), celly = y.GetCell(t, size.y); ground.Contains(cellx, celly);)
        {
            const double exitx = x.GetExit(cellx), exity = y.GetExit(celly), exit = std::min({ exitx, exity, end });
            // Hidden cells are passed through like holes.
            if (!ground.IsHidden(cellx, celly))
                if (const auto hit = TestCell(cellx, celly, t, exit)) return hit;
            if (exit >= end) break;
            t = exit;
            // The cell is counted on from edge to edge instead of being worked out from `t`, which
            // lies right on an edge here and could round to either side.
            exitx <= exity ? cellx += x.GetStep() : celly += y.GetStep();
        }
        return std::nullopt;
    }

private:
    std::optional<GroundHit> TestCell(int cellx, int celly, double first, double last) const
    {
        // The share at which the segment crosses the cell's diagonal, where both coordinates have
        // come equally far into the cell. Starting 0.2 and 0.6 into it with ways of 1 and 0, that
        // is at 0.4.
        const double diagonal = (y.start - celly - (x.start - cellx)) / (x.way - y.way);
        // A segment parallel to the diagonal divides by zero; infinity and NaN both fail the
        // comparison, and one triangle is tested.
        if (!(diagonal > first && diagonal < last)) return TestTriangle(cellx, celly, first, last);
        const auto hit = TestTriangle(cellx, celly, first, diagonal);
        return hit ? hit : TestTriangle(cellx, celly, diagonal, last);
    }

    /// Over a stretch that stays above one triangle.
    std::optional<GroundHit> TestTriangle(int cellx, int celly, double first, double last) const
    {
        // The ends can lie on an edge between triangles, while the middle picks the right one.
        const double middle = (first + last) / 2;
        const Facet facet = GetFacet(heights, cellx, celly, x.At(middle) - cellx, y.At(middle) - celly);
        const auto clearance = [&](double t) { return up.At(t) - facet.GetHeight(x.At(t) - cellx, y.At(t) - celly); };
        const double before = clearance(first), after = clearance(last);
        // Rejects a stretch that starts below the ground, one that ends above it, and one that
        // does not come down.
        if (before < -SLACK || after > SLACK || before <= after) return std::nullopt;
        // The clearance changes evenly: from 3 to -1 it is zero at 3 / 4 of the stretch. The clamp
        // takes back what the slack let through.
        return GroundHit{ first + (last - first) * std::clamp(before / (before - after), 0.0, 1.0), facet };
    }

    const TerrainGround& ground;
    const TerrainHeights heights;
    const Track x, up, y;
};

}

bool Terrain::PickGround(const Vec3& p0, const Vec3& p1, PickInfo& pick)
{
    const Mat4 inverse = matrix.Inverse();
    const Vec3 from = inverse * p0, to = inverse * p1;
    if (tiles.empty() || !IsFinite(from) || !IsFinite(to)) return false;
    // The terrain is centred on its origin, the grid starts at a corner.
    const auto togrid = [&](const Vec3& p) { return dVec3(p.x + resolution.x / 2.0, p.y, p.z + resolution.y / 2.0); };
    const std::optional<GroundHit> hit = CellWalk(*ground, togrid(from), togrid(to)).Run();
    if (!hit) return false;

    const Vec3 normal(float(-hit->facet.alongx), 1, float(-hit->facet.alongy));
    const auto along = [&](float a, float b) { return float(Track(a, b).At(hit->t)); };
    pick = PickInfo();
    // The share also holds between the world points, so the hit needs no way back through the
    // matrix.
    pick.position = Vec3(along(p0.x, p1.x), along(p0.y, p1.y), along(p0.z, p1.z));
    pick.normal = // by the transposed inverse, which keeps it at right angles under any scale
        Vec3(inverse.i.xyz().Dot(normal), inverse.j.xyz().Dot(normal), inverse.k.xyz().Dot(normal)).Normalize();
    return true;
}

bool Terrain::Pick(const Vec3& p0, const Vec3& p1, PickInfo& pick, float radius, bool closest, bool recursive,
                   PickFilter filter, std::shared_ptr<Object> extra)
{
    if (filter && !filter(GetSelf(), extra)) return false;

    PickInfo own;
    bool hit = !meshlayers.empty() && PickMeshLayers(p0, p1, own, radius, closest);
    // The end is passed as a copy, since PickGround resets `own` before it reads that point. If
    // the ground is missed, `own` keeps the mesh layer's hit.
    if (pickmode == PICK_MESH && (!hit || closest)) hit |= PickGround(p0, hit ? Vec3(own.position) : p1, own);
    if (hit)
    {
        own.success = true;
        own.entity = GetSelf();
        own.matrix = matrix;
        // The distance is a share of the segment, with 0 for one without length.
        own.distance = p0 == p1 ? 0 : p0.DistanceToPoint(own.position) / p0.DistanceToPoint(p1);
        pick = std::move(own);
    }

    if (pickmode == PICK_COLLIDER && collider != heightfield && (!hit || closest))
        hit |= PickColliderAndKids(p0, hit ? Vec3(pick.position) : p1, pick, radius, closest, false, filter, extra);
    if (!recursive) return hit;
    Mesh::UpdateSharers();
    for (const auto& kid : GetKidsWithoutTiles())
    {
        if (hit && !closest) break;
        // A copy, because the kid's Pick may overwrite `pick` while it still uses the end.
        const Vec3 end = hit ? pick.position : p1;
        if (kid->parent != this || kid->hidden || !kid->GetRecursiveBounds().IntersectsLine(p0, end, radius)) continue;
        hit |= kid->Pick(p0, end, pick, radius, closest, true, filter, extra);
    }
    return hit;
}

}
