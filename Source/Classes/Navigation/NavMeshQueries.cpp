#include "Navigation/NavMesh.h"

#include "Math/Math.h"
#include "Navigation/Detour.h"

#include <algorithm>
#include <span>

namespace Corvane
{

using Navigation::Detour;

std::vector<Vec3> NavMesh::PlotPath(const Vec3& start, const Vec3& end, int maxpoints, float searchdistance)
{
    if (!detour || maxpoints <= 0) return {};
    const Vec3 from = inverse * start, to = inverse * end;
    const Vec3 extents = Vec3(settings.agentradius, settings.agentheight, settings.agentradius) + Vec3(searchdistance);
    const auto first = detour->FindNearest(from, extents);
    auto last = first ? detour->FindNearest(to, extents) : std::nullopt;
    if (!last) return {};

    const int most = std::min(maxpoints, Detour::MAX_NODES);
    int length = detour->FindWay({ first->polygon, from }, { last->polygon, to }, most);
    if (length == 0 && !detour->HangTogether(first->polygon, last->polygon))
    {
        // At the foot of a wall there is ground on both sides, as near. Only one of them may be within reach.
        const float cell = settings.voxelsize, distance = last->point.DistanceToPoint(to) + 2 * cell;
        last = detour->FindReached(first->polygon, to, std::min(distance, settings.agentradius + 3 * cell));
        length = last ? detour->FindWay({ first->polygon, from }, { last->polygon, to }, most) : 0;
    }
    if (length == 0) return {};

    const std::span<const Vec3> corners = detour->Straighten(from, to, length);
    const int shorter = detour->FindShorterWay(*first, *last, corners, most);
    std::vector<Vec3> path;
    path.reserve(corners.size());
    for (const Vec3& corner : shorter > 0 ? detour->Straighten(from, to, shorter) : corners)
        path.push_back(matrix * corner);
    return path;
}

Vec3 NavMesh::RandomPoint()
{
    constexpr int ATTEMPTS = 8; // on a polygon's very edge Detour may find no height
    const auto random = [] { return std::min(Random(1), std::nextafter(1.0f, 0.0f)); }; // it must stay below 1
    for (int attempt = 0; !empty && attempt < ATTEMPTS; attempt++)
    {
        Detour::Place place;
        if (dtStatusSucceed(detour->query.findRandomPoint(&detour->filter, random, &place.polygon, &place.point.x)))
            return matrix * place.point;
    }
    return {};
}

bool NavMesh::IntersectsPoint(const Vec3& point, float horizontalextent, float verticalextent)
{
    constexpr float TOLERANCE = 0.01f, SAG = 0.08f; // the mesh cuts hilltops off
    if (!detour) return false;
    const Vec3 local = inverse * point;
    const auto nearest = detour->FindNearest(local, Vec3(horizontalextent, verticalextent, horizontalextent));
    if (!nearest) return false;

    Vec3 gap = nearest->point - local;
    gap.y -= std::clamp(gap.y, -SAG, settings.GetCellHeight()); // older maps have the polygons up there
    return gap.Length() <= TOLERANCE;
}

}
