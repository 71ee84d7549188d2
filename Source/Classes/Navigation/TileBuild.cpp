#include "Navigation/TileBuild.h"

#include "Math/Math.h"
#include "Models/Mesh.h"
#include "Navigation/Detour.h"
#include "Navigation/NavMeshDebugger.h"

#include <recastnavigation/DetourCommon.h>
#include <recastnavigation/DetourNavMeshBuilder.h>
#include <recastnavigation/Recast.h>
#include <recastnavigation/RecastDebugDraw.h>

#include <algorithm>
#include <numbers>
#include <optional>
#include <span>

namespace Corvane::Navigation
{

namespace
{

constexpr int LAYERS = 4;        // in a cell's height, so that low plates stand out from the floor
constexpr float UPRIGHT = 0.01f; // a wall's normal rises less

template<class T, void (*Free)(T*)>
struct Deleter
{
    void operator()(T* object) const { Free(object); }
};

template<class T, void (*Free)(T*)>
using Owned = std::unique_ptr<T, Deleter<T, Free>>;

bool Overlaps(const Vec3& min, const Vec3& max, const Aabb& box)
{
    return min.x <= box.max.x && max.x >= box.min.x && min.z <= box.max.z && max.z >= box.min.z && min.y <= box.max.y &&
           max.y >= box.min.y;
}

struct Facet
{
    bool IsWall() const { return std::abs(rise) < UPRIGHT; }

    /// Seen from above. Empty further beside it than a margin.
    std::optional<float> GetHeight(float x, float z, float margin) const
    {
        const auto side = [=](const Vec3& from, const Vec3& to)
        { return (to.x - from.x) * (z - from.z) - (to.z - from.z) * (x - from.x); };
        const auto length = [](const Vec3& from, const Vec3& to) { return (to.xz() - from.xz()).Length(); };
        const Vec3 sides(side(b, c), side(c, a), side(a, b));
        const float area = sides.x + sides.y + sides.z;
        const Vec3 shares = sides / area;
        Vec3 inside = shares;
        if (margin > 0) inside += Vec3(length(b, c), length(c, a), length(a, b)) * (margin / std::abs(area));
        if (!(std::min({ inside.x, inside.y, inside.z }) >= 0)) return {};
        return std::clamp(shares.Dot({ a.y, b.y, c.y }), min.y, max.y);
    }

    Vec3 a, b, c, min, max;
    float rise; // how far its normal points up
    bool solid; // the surface of something that is
};

/// The triangles near a tile. Those of solids also above it, as only all of them tell where such a thing ends.
std::vector<Facet> GetFacets(const TileBuild::Input& input)
{
    constexpr float WIDEST = 1 << 22; // cells; beyond, rounding lets Recast's clipping overrun its buffers
    const NavSettings& settings = input.settings;
    const Aabb area = settings.GrowByReach(settings.GetTileBounds(input.x, input.y));
    const Aabb column(area.min, { area.max.x, INFINITY, area.max.z });
    std::vector<Facet> facets;
    Mesh::Corners corners{};
    for (const NavGeom& piece : input.geometry)
    {
        const float outwards = piece.matrix.Determinant() < 0 ? -1 : 1; // a mirror turns the triangles over
        for (int index = 0, count = piece.mesh->CountPrimitives(); index < count; index++)
        {
            if (!piece.mesh->GetCorners(index, corners)) continue;
            const auto place = [&](int corner)
            { return piece.matrix * piece.mesh->vertices[corners[corner]].position; };
            Vec3 a = place(0), b = place(1), c = place(2);
            const Vec3 normal = ((b - a).Cross(c - a) * outwards).Normalize();
            // Between two cells, a step's front must count for that of its top. It would bar the one before it.
            if (std::abs(normal.y) < UPRIGHT)
                for (Vec3* corner : { &a, &b, &c }) *corner -= normal * (settings.voxelsize / 100);
            const Vec3 min = Min(a, Min(b, c)), max = Max(a, Max(b, c));
            if (!Overlaps(min, max, piece.solid ? column : area)) continue;
            if (!IsFinite(a) || !IsFinite(b) || !IsFinite(c)) continue;
            if ((max - min).Length() > settings.voxelsize * WIDEST) continue;
            facets.push_back({ a, b, c, min, max, normal.y, piece.solid });
        }
    }
    return facets;
}

/// The tile's box, only as high as what is in it: the fewer layers, the finer they may be.
Aabb GetBounds(const TileBuild::Input& input, const std::vector<Facet>& facets)
{
    const Aabb tile = input.settings.GetTileBounds(input.x, input.y);
    float low = tile.max.y, high = tile.min.y;
    for (const Facet& facet : facets)
    {
        if (facet.min.y > tile.max.y) continue;
        low = std::min(low, facet.min.y);
        high = std::max(high, facet.max.y);
    }
    low = std::max(low, tile.min.y);
    high = std::clamp(high, low, tile.max.y);
    return { Vec3(tile.min.x, low, tile.min.z), Vec3(tile.max.x, high, tile.max.z) };
}

int ToCells(float count)
{
    return static_cast<int>(std::min<float>(count, 0xffff)); // Recast's highest ceiling
}

/// Recast counts the heights of a region, and of the room above a floor, only up to a limit.
float GetLayerHeight(const NavSettings& settings, float height)
{
    constexpr int HIGHEST_ROOM = 0xff - 1; // for an agent on a step; one is lost to rounding
    const float cell = std::min(settings.GetCellHeight(), settings.voxelsize / 4); // that of a large tile is coarse
    return std::max(
        { cell / LAYERS, height / RC_SPAN_MAX_HEIGHT, (settings.agentheight + settings.stepheight) / HIGHEST_ROOM });
}

/// Detour joins edges across tiles over twice this height. The next floor may be as near as an agent is high.
float GetJoiningHeight(const NavSettings& settings)
{
    if (settings.agentheight < settings.stepheight) return settings.stepheight; // it climbs from floor to floor
    return std::min(settings.stepheight, 0.45f * settings.agentheight);
}

rcConfig GetConfiguration(const NavSettings& settings, const Aabb& bounds, int maxedgelength)
{
    rcConfig config{};
    config.cs = settings.voxelsize;
    config.ch = GetLayerHeight(settings, bounds.size.y);
    config.walkableSlopeAngle = settings.maxslope;
    config.walkableHeight = ToCells(std::ceil(settings.agentheight / config.ch));
    config.walkableClimb = ToCells(std::floor(settings.stepheight / config.ch));
    config.walkableRadius = settings.GetRadiusCells();
    config.tileSize = settings.tileresolution;
    config.borderSize = settings.GetBorderCells();
    config.width = config.height = config.tileSize + 2 * config.borderSize;
    config.maxEdgeLen = maxedgelength;
    config.maxSimplificationError = 1.3f;
    config.minRegionArea = 64;
    config.mergeRegionArea = 400;
    config.maxVertsPerPoly = DT_VERTS_PER_POLYGON;
    config.detailSampleDist = 6 * config.cs;
    config.detailSampleMaxError = 2 * config.ch;

    const Vec3 border = Vec3(1, 0, 1) * (config.borderSize * config.cs);
    const Vec3 min = bounds.min - border, max = bounds.max + border;
    rcVcopy(config.bmin, &min.x);
    rcVcopy(config.bmax, &max.x);
    return config;
}

/// Triangles to voxels, voxels to regions, regions to polygons. A step that fails leaves the tile without polygons.
class Pipeline
{
public:
    explicit Pipeline(const TileBuild::Input& input)
        : input(input), facets(GetFacets(input)), bounds(GetBounds(input, facets)),
          config(GetConfiguration(input.settings, bounds, input.maxedgelength))
    {
    }

    TileBuild::Result Run()
    {
        TileBuild::Result result;
        if (!CreateHeightfield())
        {
            result.error = "Error: Failed to create heightfield.";
            return result;
        }
        if (!Rasterize() || !BuildRegions() || !BuildPolygons()) return result;

        result.data = CreateTileData();
        NavMeshDebugger recorder;
        duDebugDrawPolyMesh(&recorder, *polygons);
        result.shapes = recorder.Take();
        return result;
    }

private:
    bool CreateHeightfield()
    {
        return solid && open && contours && polygons && detail &&
               rcCreateHeightfield(&context, *solid, config.width, config.height, config.bmin, config.bmax, config.cs,
                                   config.ch);
    }

    bool Rasterize()
    {
        const float slope = std::clamp(config.walkableSlopeAngle, 0.0f, 180.0f);
        const float steepest = std::cos(slope * std::numbers::pi_v<float> / 180);
        return std::ranges::all_of(
            facets,
            [&](const Facet& facet)
            {
                const unsigned char kind = facet.rise > steepest ? RC_WALKABLE_AREA : RC_NULL_AREA;
                return rcRasterizeTriangle(&context, &facet.a.x, &facet.c.x, &facet.b.x, kind, *solid, LAYERS);
            });
    }

    bool BuildRegions()
    {
        rcFilterLowHangingWalkableObstacles(&context, config.walkableClimb, *solid);
        rcFilterLedgeSpans(&context, config.walkableHeight, config.walkableClimb, *solid);
        rcFilterWalkableLowHeightSpans(&context, config.walkableHeight, *solid);
        if (!rcBuildCompactHeightfield(&context, config.walkableHeight, config.walkableClimb, *solid, *open))
            return false;
        solid.reset();
        LeaveOutInsides();
        return open->spanCount > 0 && rcErodeWalkableArea(&context, config.walkableRadius, *open) &&
               rcBuildDistanceField(&context, *open) &&
               rcBuildRegions(&context, *open, config.borderSize, config.minRegionArea, config.mergeRegionArea);
    }

    /// Recast knows surfaces only: to it there is ground within a house, where nobody gets to.
    void LeaveOutInsides()
    {
        std::vector<int> ends(open->spanCount); // of solids that a way up from each floor leaves, less those it enters
        for (const Facet& facet : facets)
        {
            if (!facet.solid || facet.IsWall()) continue;
            const int outwards = facet.rise > 0 ? 1 : -1;
            const auto count = [&](const rcCompactCell& cell, float height)
            {
                for (int floor = cell.index; floor < cell.index + cell.count; floor++)
                    if (height > config.bmin[1] + (open->spans[floor].y + 0.5f) * config.ch) ends[floor] += outwards;
            };
            VisitColumns(facet, count);
        }
        for (int floor = 0; floor < open->spanCount; floor++)
            if (ends[floor] > 0) open->areas[floor] = RC_NULL_AREA;
    }

    /// Gives each cell whose middle the facet covers, and its height there.
    void VisitColumns(const Facet& facet, const auto& visit) const
    {
        const Vec2 middle(0.497f, 0.508f); // not quite, or the two halves of a square box would both have it
        const auto tocell = [&](float place, int axis, int count)
        { return std::clamp(static_cast<int>((place - config.bmin[axis]) / config.cs), 0, count - 1); };
        const int lastx = tocell(facet.max.x, 0, open->width), lastz = tocell(facet.max.z, 2, open->height);
        for (int z = tocell(facet.min.z, 2, open->height); z <= lastz; z++)
            for (int x = tocell(facet.min.x, 0, open->width); x <= lastx; x++)
            {
                const Vec2 place = Vec2(config.bmin[0], config.bmin[2]) + (Vec2(x, z) + middle) * config.cs;
                if (const auto height = facet.GetHeight(place.x, place.y, 0))
                    visit(open->cells[x + z * open->width], *height);
            }
    }

    bool BuildPolygons()
    {
        if (!rcBuildContours(&context, *open, config.maxSimplificationError, config.maxEdgeLen, *contours,
                             RC_CONTOUR_TESS_WALL_EDGES))
            return false;
        if (contours->nconts == 0 || !rcBuildPolyMesh(&context, *contours, config.maxVertsPerPoly, *polygons))
            return false;
        for (int i = 0; i < polygons->npolys; i++)
            if (polygons->areas[i] == RC_WALKABLE_AREA) polygons->flags[i] = POLYGON_WALKABLE;
        SetCornerHeights();
        if (!rcBuildPolyMeshDetail(&context, *polygons, *open, config.detailSampleDist, config.detailSampleMaxError,
                                   *detail))
            return false;
        LowerToGround();
        return true;
    }

    /// Recast puts a corner at the height of the highest cell around it, but its detail mesh takes it to be at that of
    /// the corner's own cell. Beside a crate that can be climbed, long edges would rise over flat ground.
    void SetCornerHeights()
    {
        for (int n = 0; n < polygons->nverts; n++)
        {
            unsigned short* corner = polygons->verts + 3 * n;
            const int x = corner[0] + config.borderSize, z = corner[2] + config.borderSize;
            const rcCompactCell& cell = open->cells[x + z * open->width];
            const auto distance = [height = corner[1]](const rcCompactSpan& span) { return std::abs(span.y - height); };
            const std::span floors(open->spans + cell.index, cell.count);
            const auto nearest = std::ranges::min_element(floors, {}, distance);
            if (nearest != floors.end() && distance(*nearest) <= config.walkableClimb) corner[1] = nearest->y;
        }
    }

    /// To Recast a cell is as high as its highest point, rounded up, and on slopes that is far above the ground. This
    /// lowers the detail onto the triangles themselves.
    void LowerToGround()
    {
        struct Corner
        {
            float* place;
            float ground = -INFINITY;
        };
        std::vector<Corner> corners(detail->nverts);
        for (int n = 0; n < detail->nverts; n++) corners[n].place = detail->verts + 3 * n;
        const auto along = [](const Corner& corner) { return corner.place[0]; };
        std::ranges::sort(corners, {}, along);

        const float crack = config.cs / 10; // none is so wide that a corner could fall in
        for (const Facet& facet : facets)
        {
            if (facet.IsWall()) continue;
            for (auto corner = std::ranges::lower_bound(corners, facet.min.x - crack, {}, along);
                 corner != corners.end() && along(*corner) <= facet.max.x + crack; ++corner)
            {
                const float top = corner->place[1] + LAYERS * config.ch, z = corner->place[2];
                if (z < facet.min.z - crack || z > facet.max.z + crack || top < facet.min.y) continue;
                const float height = facet.GetHeight(along(*corner), z, crack).value_or(-INFINITY);
                if (height <= top) corner->ground = std::max(corner->ground, height);
            }
        }

        const float deepest = (config.walkableClimb + LAYERS) * config.ch; // below is another floor
        for (const Corner& corner : corners)
            if (corner.place[1] - corner.ground <= deepest) corner.place[1] = corner.ground;
    }

    dtNavMeshCreateParams FillCreateParams() const
    {
        dtNavMeshCreateParams parameters{};
        parameters.verts = polygons->verts;
        parameters.vertCount = polygons->nverts;
        parameters.polys = polygons->polys;
        parameters.polyFlags = polygons->flags;
        parameters.polyAreas = polygons->areas;
        parameters.polyCount = polygons->npolys;
        parameters.nvp = polygons->nvp;
        parameters.detailMeshes = detail->meshes;
        parameters.detailVerts = detail->verts;
        parameters.detailVertsCount = detail->nverts;
        parameters.detailTris = detail->tris;
        parameters.detailTriCount = detail->ntris;
        parameters.walkableHeight = input.settings.height;
        parameters.walkableRadius = input.settings.agentradius;
        parameters.walkableClimb = GetJoiningHeight(input.settings);
        parameters.tileX = input.x;
        parameters.tileY = input.y;
        const Vec3 air(0, 4 * config.cs, 0); // Detour takes what is above or below the box to be at its very edge
        const Vec3 min = bounds.min - air, max = bounds.max + air;
        rcVcopy(parameters.bmin, &min.x);
        rcVcopy(parameters.bmax, &max.x);
        parameters.cs = config.cs;
        parameters.ch = config.ch;
        parameters.buildBvTree = true;
        return parameters;
    }

    std::vector<uint8_t> CreateTileData() const
    {
        dtNavMeshCreateParams parameters = FillCreateParams();
        unsigned char* bytes = nullptr;
        int size = 0;
        if (!dtCreateNavMeshData(&parameters, &bytes, &size)) return {};
        const Owned<void, dtFree> owner(bytes);
        SetPolygonHeights(reinterpret_cast<float*>(bytes + dtAlign4(sizeof(dtMeshHeader))));
        return { bytes, bytes + size };
    }

    /// The detail begins with the corners of its polygon. Detour has rounded and shifted these.
    void SetPolygonHeights(float* vertices) const
    {
        for (int n = 0; n < polygons->npolys; n++)
        {
            const unsigned short* corners = polygons->polys + n * 2 * polygons->nvp;
            const float* place = detail->verts + 3 * detail->meshes[4 * n];
            for (int i = 0; i < polygons->nvp && corners[i] != RC_MESH_NULL_IDX; i++)
                vertices[3 * corners[i] + 1] = place[3 * i + 1];
        }
    }

    const TileBuild::Input& input;
    const std::vector<Facet> facets;
    const Aabb bounds;
    const rcConfig config;
    rcContext context{ false };
    Owned<rcHeightfield, rcFreeHeightField> solid{ rcAllocHeightfield() };
    Owned<rcCompactHeightfield, rcFreeCompactHeightfield> open{ rcAllocCompactHeightfield() };
    Owned<rcContourSet, rcFreeContourSet> contours{ rcAllocContourSet() };
    Owned<rcPolyMesh, rcFreePolyMesh> polygons{ rcAllocPolyMesh() };
    Owned<rcPolyMeshDetail, rcFreePolyMeshDetail> detail{ rcAllocPolyMeshDetail() };
};

}

void TileBuild::Run()
{
    try
    {
        result = Pipeline(input).Run();
    }
    catch (const std::bad_alloc&)
    {
        result.error = "Error: Operation ran out of memory";
    }
}

}
