#include "Navigation/Detour.h"

#include "Files/System.h"
#include "Math/Math.h"
#include "Navigation/NavMesh.h"

#include <bit>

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

dtNavMeshParams GetMeshParameters(const NavSettings& settings)
{
    constexpr int REFERENCE_BITS = 22, MAX_TILE_BITS = 16; // of a polygon's reference, without its salt
    const auto count = static_cast<unsigned>(settings.tilecount.x * settings.tilecount.y);
    const int tilebits = std::min<int>(std::bit_width(count - 1), MAX_TILE_BITS);
    const Vec3 origin = settings.GetRegion().min;
    return { .orig = { origin.x, origin.y, origin.z },
             .tileWidth = settings.GetTileWidth(),
             .tileHeight = settings.GetTileWidth(),
             .maxTiles = 1 << tilebits,
             .maxPolys = 1 << (REFERENCE_BITS - tilebits) };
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

}

void PrintFailure(dtStatus status, const char* general)
{
    const char* message = general;
    for (const auto& [detail, text] : STATUS_TEXTS)
        if (dtStatusDetail(status, detail)) message = text;
    Print(std::string("Error: ") + message);
}

bool Detour::Initialize(const NavSettings& settings)
{
    const dtNavMeshParams parameters = GetMeshParameters(settings);
    if (const dtStatus status = mesh.init(&parameters); dtStatusFailed(status))
    {
        PrintFailure(status, "Could not initialize navmesh");
        return false;
    }
    if (dtStatusFailed(query.init(&mesh, MAX_NODES))) RuntimeError(u"Could not init Detour navmesh query");

    // The crowd divides by this radius, and looks that far for the ground under an agent.
    const float radius = std::max(settings.agentradius, settings.voxelsize);
    if (!crowd.init(NavMesh::MAX_AGENTS, radius, &mesh)) RuntimeError(u"Could not allocate navmesh.");
    SetAvoidanceQualities(crowd);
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

    Place place;
    const dtStatus status = query.findNearestPoly(&center.x, &reach.x, &filter, &place.polygon, &place.point.x);
    if (dtStatusFailed(status) || !place.polygon) return {};
    return place;
}

}
