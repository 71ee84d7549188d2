#include "Navigation/Detour.h"

#include "Files/System.h"
#include "Math/Math.h"
#include "Navigation/NavMesh.h"

#include <algorithm>
#include <bit>
#include <memory>
#include <span>

namespace Corvane::Navigation
{

namespace
{

constexpr std::pair<dtStatus, const char*> STATUS_TEXTS[] = {
    { DT_WRONG_MAGIC, "Input data is not recognized" },
    { DT_WRONG_VERSION, "Input data is in wrong version" },
    { DT_OUT_OF_MEMORY, "Operation ran out of memory" },
    { DT_INVALID_PARAM, "An input parameter was invalid" },
    { DT_BUFFER_TOO_SMALL, "Result buffer for the query was too small to store all results" },
    { DT_OUT_OF_NODES, "Query ran out of nodes during search" },
    { DT_PARTIAL_RESULT, "Query did not reach the end location, returning best guess" },
    { DT_ALREADY_OCCUPIED, "A tile has already been assigned to the given x,y coordinate" },
};

constexpr int REFERENCE_BITS = 22; // of a polygon's reference, without its salt: they name the tile and the polygon

int GetMostTileBits(const NavSettings& settings)
{
    return std::bit_width(static_cast<unsigned>(settings.tilecount.x * settings.tilecount.y) - 1);
}

dtNavMeshParams GetMeshParameters(const NavSettings& settings, int tilebits)
{
    const Vec3 origin = settings.GetRegion().min;
    return { .orig = { origin.x, origin.y, origin.z },
             .tileWidth = settings.GetTileWidth(),
             .tileHeight = settings.GetTileWidth(),
             .maxTiles = 1 << tilebits,
             .maxPolys = 1 << (REFERENCE_BITS - tilebits) };
}

float GetStep(const dtNavMesh& mesh, dtPolyRef reference)
{
    const dtMeshTile* tile = nullptr;
    const dtPoly* polygon = nullptr;
    mesh.getTileAndPolyByRefUnsafe(reference, &tile, &polygon);
    return tile->header->walkableClimb;
}

void SetAvoidanceQualities(dtCrowd& crowd)
{
    struct Quality
    {
        unsigned char divisions, rings, depth;
    };
    constexpr Quality QUALITIES[] = { { 5, 2, 1 }, { 5, 2, 2 }, { 7, 2, 3 }, { 7, 3, 3 } };

    dtObstacleAvoidanceParams parameters = *crowd.getObstacleAvoidanceParams(0);
    parameters.velBias = 0.5f;
    for (int index = 0; const Quality& quality : QUALITIES)
    {
        parameters.adaptiveDivs = quality.divisions;
        parameters.adaptiveRings = quality.rings;
        parameters.adaptiveDepth = quality.depth;
        crowd.setObstacleAvoidanceParams(index++, &parameters);
    }
}

/// The crowd gives its agents ways of up to 256 polygons, which must be fewer than they have room for.
void GiveRoomForLongWays(dtCrowd& crowd)
{
    for (int index = 0; index < crowd.getAgentCount(); index++)
    {
        dtPathCorridor& corridor = crowd.getEditableAgent(index)->corridor;
        std::destroy_at(&corridor);
        std::construct_at(&corridor)->init(256 + 1);
    }
}

}

void PrintFailure(dtStatus status, const char* general)
{
    const char* message = general;
    for (const auto& [detail, text] : STATUS_TEXTS)
        if (dtStatusDetail(status, detail)) message = text;
    Print(std::string("Error: ") + message);
}

int GetTileBits(const NavSettings& settings)
{
    constexpr int USUAL_TILE_BITS = 14; // leave a tile 256 polygons
    return std::min(GetMostTileBits(settings), USUAL_TILE_BITS);
}

int GetTileBits(const NavSettings& settings, std::span<const int> polygoncounts)
{
    int best = 0;
    ptrdiff_t most = 0;
    for (int bits = GetMostTileBits(settings); bits >= 0; bits--)
    {
        const int room = 1 << (REFERENCE_BITS - bits);
        const auto fitting = std::ranges::count_if(polygoncounts, [=](int count) { return count <= room; });
        const ptrdiff_t kept = std::min<ptrdiff_t>(fitting, 1 << bits);
        if (kept > most) best = bits;
        most = std::max(most, kept);
    }
    return best;
}

bool Detour::Initialize(const NavSettings& settings, int bits)
{
    tilebits = bits;
    cellwidth = settings.voxelsize;
    const dtNavMeshParams parameters = GetMeshParameters(settings, tilebits);
    if (const dtStatus status = mesh.init(&parameters); dtStatusFailed(status))
    {
        PrintFailure(status, "Could not initialize navmesh");
        return false;
    }
    if (dtStatusFailed(query.init(&mesh, MAX_NODES)) || dtStatusFailed(farquery.init(&mesh, MAX_FAR_NODES)))
        RuntimeError(u"Could not init Detour navmesh query");

    // The crowd divides by this radius, and looks that far for the ground under an agent.
    const float radius = std::max(settings.agentradius, settings.voxelsize);
    if (!crowd.init(NavMesh::MAX_AGENTS, radius, &mesh)) RuntimeError(u"Could not allocate navmesh.");
    SetAvoidanceQualities(crowd);
    GiveRoomForLongWays(crowd);
    filter.setIncludeFlags(POLYGON_WALKABLE);

    const Aabb region = settings.GetRegion();
    const Vec3 surroundings(64 * settings.GetTileWidth());
    searchable = Aabb(region.min - surroundings, region.max + surroundings);
    return true;
}

std::optional<Detour::Place> Detour::FindNearest(const Vec3& point, const Vec3& extents) const
{
    if (!IsFinite(point) || !(extents.x >= 0 && extents.y >= 0 && extents.z >= 0)) return {};

    // Detour visits every tile position in the box, whether there is a tile or not.
    const Vec3 center = Min(Max(point, searchable.min), searchable.max), shift = point - center;
    const Vec3 reach = Min(extents - Max(shift, -shift), searchable.size);
    if (reach.x < 0 || reach.y < 0 || reach.z < 0) return {};

    // To Detour nothing is nearer than ground within a step above or below. Then its neighbours need no look.
    Place place;
    const Vec3 column = Min(reach, Vec3(0.01f, reach.y, 0.01f));
    bool isover = false;
    query.findNearestPoly(&center.x, &column.x, &filter, &place.polygon, &place.point.x, &isover);
    if (place.polygon && isover && std::abs(place.point.y - center.y) <= GetStep(mesh, place.polygon)) return place;
    const dtStatus status = query.findNearestPoly(&center.x, &reach.x, &filter, &place.polygon, &place.point.x);
    if (dtStatusFailed(status) || !place.polygon) return {};
    return place;
}

/// First from the start, as most ways are near, and whoever is locked in has soon seen all. Then from the end, as what
/// nobody reaches is mostly small. Where it is large, the next search need not find that out again.
int Detour::FindWay(const Place& from, const Place& to, int most)
{
    const auto search = [&](const Place& a, const Place& b, int& length)
    {
        const dtStatus status =
            searched->findPath(a.polygon, b.polygon, &a.point.x, &b.point.x, &filter, polygons.data(), &length, most);
        if (dtStatusFailed(status) || length == 0 || polygons[length - 1] != b.polygon) length = 0;
        return status;
    };
    int length = 0;
    searched = &query;
    if (!dtStatusDetail(search(from, to, length), DT_OUT_OF_NODES) || length > 0) return length;
    searched = &farquery;
    if (isflooded && !HangTogether(from.polygon, to.polygon)) return 0;
    const dtStatus status = search(to, from, length);
    isflooded = dtStatusDetail(status, DT_PARTIAL_RESULT) && !dtStatusDetail(status, DT_OUT_OF_NODES);
    std::reverse(polygons.begin(), polygons.begin() + length);
    return length;
}

bool Detour::HangTogether(dtPolyRef a, dtPolyRef b) const
{
    return searched->isInClosedList(a) == searched->isInClosedList(b);
}

std::optional<Detour::Place> Detour::FindReached(dtPolyRef start, const Vec3& point, float distance) const
{
    constexpr int MOST = 64;
    std::array<dtPolyRef, MOST> polygons;
    int count = 0;
    const Vec3 extents(distance);
    query.queryPolygons(&point.x, &extents.x, &filter, polygons.data(), &count, MOST);
    // What a far search from the end has not come to may be several regions. The near one was at the start.
    const auto isnear = [this](dtPolyRef polygon) { return query.isInClosedList(polygon); };
    const bool hasnear = std::any_of(polygons.begin(), polygons.begin() + count, isnear);
    std::optional<Place> nearest;
    for (const dtPolyRef polygon : std::span(polygons).first(count))
    {
        Place place{ polygon, {} };
        if (hasnear ? !isnear(polygon) : !HangTogether(start, polygon)) continue;
        if (dtStatusFailed(query.closestPointOnPoly(polygon, &point.x, &place.point.x, nullptr))) continue;
        if (place.point.DistanceToPoint(point) > distance) continue;
        distance = place.point.DistanceToPoint(point);
        nearest = place;
    }
    return nearest;
}

std::optional<Detour::Place> Detour::FindNewGround(const Vec3& point, float height) const
{
    constexpr int MAX_FLOORS = 256;
    std::array<dtPolyRef, MAX_FLOORS> floors;
    int count = 0;
    const Vec3 center(point.x, searchable.center.y, point.z), column(0.01f, searchable.size.y, 0.01f);
    if (!searchable.IntersectsPoint(point)) return {};
    query.queryPolygons(&center.x, &column.x, &filter, floors.data(), &count, MAX_FLOORS);

    // There was nothing up to his head, so what is there now has risen and takes him up. Else he falls.
    const auto effort = [&](float floor)
    {
        const float rise = floor - point.y;
        return rise < 0 ? height - rise : rise <= height ? rise : rise + searchable.size.y;
    };
    std::optional<Place> ground;
    for (const dtPolyRef polygon : std::span(floors).first(count))
    {
        float floor = 0;
        if (dtStatusFailed(query.getPolyHeight(polygon, &point.x, &floor))) continue;
        if (!ground || effort(floor) < effort(ground->point.y))
            ground = Place{ polygon, Vec3(point.x, floor, point.z) };
    }
    return ground;
}

std::span<const Vec3> Detour::Straighten(const Vec3& from, const Vec3& to, int count)
{
    int length = 0;
    query.findStraightPath(&from.x, &to.x, polygons.data(), count, &corners[0].x, nullptr, nullptr, &length, count + 1);
    return std::span(corners).first(length);
}

int Detour::FindShorterWay(const Place& from, const Place& to, std::span<const Vec3> way, int most)
{
    constexpr float WORTH = 1.1f; // to look for it takes time. Where the way is nearly straight there is none
    float length = 0;
    for (size_t i = 1; i < way.size(); i++) length += way[i].DistanceToPoint(way[i - 1]);
    return search.Find({ from.polygon, from.point }, { to.polygon, to.point }, cellwidth, length / WORTH,
                       std::span(polygons).first(most));
}

}
