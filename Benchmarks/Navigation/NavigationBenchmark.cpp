/*
 * Holds the navigation mesh against bare Recast and Detour, and a large mesh against a small one.
 * Field makes a world with a floor and scattered boxes. From it GetBareTile takes triangles for
 * BuildBare, which goes through Recast's steps by hand, while CopyToDetour moves finished tiles
 * into a Detour mesh of its own, so the navigation mesh has to be built before. Paths and crowds
 * then run on both with the same points, and the remaining benchmarks look at how the cost of a
 * moved crate and the memory of a build grow with the field.
 */
#include "Benchmarks/Compare.h"
#include "Core/Timer.h"
#include "Files/Buffer.h"
#include "Files/Stream.h"
#include "Files/System.h"
#include "Math/Math.h"
#include "Models/Primitives.h"
#include "Navigation/Detour.h"
#include "Navigation/NavAgent.h"
#include "Navigation/NavGeom.h"
#include "Navigation/NavMesh.h"
#include "Navigation/NavTile.h"
#include "World/World.h"

#include <benchmark/benchmark.h>
#include <malloc.h>
#include <recastnavigation/DetourNavMeshBuilder.h>
#include <recastnavigation/Recast.h>

#include <cstring>
#include <random>
#include <thread>

using namespace Corvane;

// The results are the counters: ratios against the bare libraries, or against a smaller mesh.

namespace
{

/// Seconds on a clock that is not the calling thread's.
template<class Work>
double Measure(clockid_t clock, Work work)
{
    timespec start, end;
    clock_gettime(clock, &start);
    work();
    clock_gettime(clock, &end);
    // The difference of the nanoseconds may be negative and still adds up: from 1.9 to 2.1 seconds
    // it is 1 - 0.8 = 0.2.
    return (end.tv_sec - start.tv_sec) + (end.tv_nsec - start.tv_nsec) * 1e-9;
}

/// A floor with 1000 boxes on every 16 by 16 tiles.
struct Field
{
    explicit Field(int side) : side(side), navmesh(CreateNavMesh(world, 10, side, side))
    {
        // A tile is 8 units wide, so 16 by 16 tiles need a floor of 128. Lowered by half its
        // height, its top lies at 0.
        boxes.push_back(CreateBox(world, side * 8, 1, side * 8));
        boxes[0]->SetPosition(0, -0.5f, 0);
        const auto crate = CreateBox(nullptr, 1, 2, 1);
        // The floor is one of the boxes, hence the "or equal": side 16 ends at 1001 boxes with
        // 1000 crates, side 8 at 251 with 250. The density stays the same for these sides.
        while (std::ssize(boxes) <= 1000 * side * side / 256)
            boxes.emplace_back(crate->Instantiate(world))->SetPosition(Place() + Vec3(0, 1, 0));
        world->UpdateOctree();
    }

    Vec3 Place()
    {
        // Half the floor each way, from -64 to 64 for side 16. The generator keeps its default
        // seed, so each run gets the same field.
        std::uniform_real_distribution<float> along(-4.0f * side, 4.0f * side);
        return { along(random), 0, along(random) };
    }

    /// The same tiles in the hands of Detour alone.
    std::unique_ptr<Navigation::Detour> CopyToDetour() const
    {
        auto detour = std::make_unique<Navigation::Detour>();
        detour->Initialize(navmesh->GetSettings(), Navigation::GetTileBits(navmesh->GetSettings()));
        for (int i = 0; i < side * side; i++)
        {
            // Goes through the saved form of a tile: the size of Detour's data is read at byte 4,
            // and the data itself begins at byte 8.
            const auto stream = CreateBufferStream();
            navmesh->GetTile(i / side, i % side)->Save(stream);
            const int size = stream->data->PeekInt(4);
            // Must come from dtAlloc, since DT_TILE_FREE_DATA leaves it to the Detour mesh to free
            // the block with dtFree.
            void* const data = std::memcpy(dtAlloc(size, DT_ALLOC_PERM), stream->data->Data() + 8, size);
            detour->mesh.addTile(static_cast<unsigned char*>(data), size, DT_TILE_FREE_DATA, 0, nullptr);
        }
        return detour;
    }

    const int side;
    std::mt19937 random;
    std::shared_ptr<World> world = CreateWorld();
    // Has to stay below world: members are initialised in the order of declaration, and the
    // constructor makes this one from the world.
    std::shared_ptr<NavMesh> navmesh;
    std::vector<std::shared_ptr<Entity>> boxes;
};

struct BareTile
{
    Aabb bounds;
    std::vector<Vec3> corners;
};

// Resolves the indices and applies each piece's matrix, so that three corners in a row make a
// triangle. BuildBare reads them in this way.
BareTile GetBareTile(const NavMesh& navmesh, int x, int y)
{
    BareTile tile{ navmesh.GetTile(x, y)->bounds, {} };
    for (const auto& piece : Navigation::GatherObstacles(navmesh, navmesh.GetTile(x, y)))
        for (const uint32_t index : piece.mesh->indices)
            tile.corners.push_back(piece.matrix * piece.mesh->vertices[index].position);
    return tile;
}

/// Recast with the default settings of a mesh, in cells.
void BuildBare(const BareTile& tile)
{
    // In units these are a height of 1.8125, a climb of 0.5, a radius of 0.5 and a border of 1.25.
    // The agents in Crowd, 1.8 high and 0.4 in radius, give the same 29 and 2 when rounded up to
    // cells.
    constexpr int HEIGHT = 29, CLIMB = 8, RADIUS = 2, BORDER = 5;
    constexpr float CS = 0.25f, CH = 0.0625f;
    rcContext context(false);
    rcHeightfield* solid = rcAllocHeightfield();
    rcCompactHeightfield* open = rcAllocCompactHeightfield();
    rcContourSet* contours = rcAllocContourSet();
    rcPolyMesh* mesh = rcAllocPolyMesh();
    rcPolyMeshDetail* detail = rcAllocPolyMeshDetail();

    // The border lets the steps below see past the edge of the tile, as erosion and regions need.
    // 8 units and twice 1.25 make 10.5, which is 42 cells of 0.25.
    const Vec3 border(BORDER * CS, 0, BORDER * CS), min = tile.bounds.min - border, max = tile.bounds.max + border;
    rcCreateHeightfield(&context, *solid, 32 + 2 * BORDER, 32 + 2 * BORDER, &min.x, &max.x, CS, CH);
    for (const Vec3* c = tile.corners.data(); c != tile.corners.data() + tile.corners.size(); c += 3)
    {
        // The upward part of the unit normal is the cosine of the slope, so 0.707 is about 45
        // degrees.
        const bool walkable = (c[1] - c[0]).Cross(c[2] - c[0]).Normalize().y > 0.707f;
        // The last two corners trade places, which reverses the winding. Whether the triangle is
        // walkable was settled above, from the order in which it came.
        rcRasterizeTriangle(&context, &c[0].x, &c[2].x, &c[1].x, walkable ? RC_WALKABLE_AREA : 0, *solid, 1);
    }
    rcFilterLowHangingWalkableObstacles(&context, CLIMB, *solid);
    rcFilterLedgeSpans(&context, HEIGHT, CLIMB, *solid);
    rcFilterWalkableLowHeightSpans(&context, HEIGHT, *solid);
    rcBuildCompactHeightfield(&context, HEIGHT, CLIMB, *solid, *open);
    rcErodeWalkableArea(&context, RADIUS, *open);
    // Follows the erosion, which changes the open area, and comes before the regions, which are
    // grown from these distances.
    rcBuildDistanceField(&context, *open);
    // Leaves the border out of the regions. Those under 64 cells, or 4 square units, are dropped
    // if they stand alone, and those under 400 merge with neighbours where possible.
    rcBuildRegions(&context, *open, BORDER, 64, 400);
    rcBuildContours(&context, *open, 1.3f, 12, *contours);
    rcBuildPolyMesh(&context, *contours, 6, *mesh);
    rcBuildPolyMeshDetail(&context, *mesh, *open, 6 * CS, CH, *detail);

    // Zeroed, so that what is not set below, such as links outside the mesh, counts as none.
    dtNavMeshCreateParams parameters{};
    parameters.verts = mesh->verts;
    parameters.vertCount = mesh->nverts;
    parameters.polys = mesh->polys;
    parameters.polyFlags = mesh->flags;
    parameters.polyAreas = mesh->areas;
    parameters.polyCount = mesh->npolys;
    parameters.nvp = mesh->nvp;
    parameters.detailMeshes = detail->meshes;
    parameters.detailVerts = detail->verts;
    parameters.detailVertsCount = detail->nverts;
    parameters.detailTris = detail->tris;
    parameters.detailTriCount = detail->ntris;
    rcVcopy(parameters.bmin, mesh->bmin);
    rcVcopy(parameters.bmax, mesh->bmax);
    parameters.cs = CS;
    parameters.ch = CH;
    parameters.buildBvTree = true;
    // Stays null where Detour makes no data, as for a tile without polygons. dtFree takes null.
    unsigned char* data = nullptr;
    int size = 0;
    dtCreateNavMeshData(&parameters, &data, &size);

    dtFree(data);
    rcFreePolyMeshDetail(detail);
    rcFreePolyMesh(mesh);
    rcFreeContourSet(contours);
    rcFreeCompactHeightfield(open);
    rcFreeHeightField(solid);
}

void Build(benchmark::State& state)
{
    Field field(16);
    std::vector<BareTile> tiles;
    // Gathered once and ahead, so that the time of Recast has no share in it.
    for (int i = 0; i < 256; i++) tiles.push_back(GetBareTile(*field.navmesh, i / 16, i % 16));
    double bare = 0, processor = 0, wall = 0;
    for (auto _ : state)
    {
        bare += Time([&] { std::ranges::for_each(tiles, BuildBare); });
        // One build on two clocks: the inner one adds up all threads of the process, the outer one
        // is the time that passes. With several workers the wall clock may show less than the
        // processor's time, while the bare tiles are built one by one on this thread.
        wall += Measure(CLOCK_MONOTONIC,
                        [&] { processor += Measure(CLOCK_PROCESS_CPUTIME_ID, [&] { field.navmesh->Build(); }); });
    }
    state.counters["processor"] = processor / bare;
    state.counters["wall"] = wall / bare;
}
BENCHMARK(Build)->Unit(benchmark::kMillisecond)->Iterations(5);

/// The updating thread's time for moving a crate, and the workers'.
std::pair<double, double> MoveCrate(int side)
{
    Field field(side);
    field.navmesh->Build();
    double own = 0;
    const auto step = [&] { field.navmesh->UpdateTiles(60); };
    const auto run = [&]
    {
        for (int i = 0; i < 200; i++)
        {
            own += Time(
                [&]
                {
                    // Box 0 is the floor, so this is the first crate. It crosses five times from
                    // -20 to 19 in x while z creeps along: step 87 puts it at x -13 and z -3. The
                    // way fits into the smaller field too, which reaches from -32 to 32.
                    field.boxes[1]->SetPosition(i % 40 - 20, 1, i / 5 - 20);
                    field.world->FlushNavObstacles();
                    step();
                });
            // The next move waits until the tiles are done, so that no two moves share a rebuild.
            // The sleep itself is left out of the sum, the steps after it are not.
            while (field.navmesh->IsRebuilding())
            {
                Sleep(4);
                own += Time(step);
            }
        }
    };
    double thread = 0;
    // What the process has used beyond this thread is the work of the others.
    const double all = Measure(CLOCK_PROCESS_CPUTIME_ID, [&] { thread = Time(run); });
    return { own, all - thread };
}

void Rebuild(benchmark::State& state)
{
    for (auto _ : state)
    {
        // 64 times as many tiles with equal density around the crate: if a move costs only what
        // lies nearby, the ratio stays near 1.
        const auto small = MoveCrate(8), large = MoveCrate(64);
        state.counters["of_tiles"] = small.first / small.second;
        state.counters["large_to_small"] = large.first / small.first;
    }
}
BENCHMARK(Rebuild)->Unit(benchmark::kMillisecond)->Iterations(1);

void PlotPath(benchmark::State& state)
{
    Field field(16);
    field.navmesh->Build();
    const auto detour = field.CopyToDetour();
    const auto plotbare = [&](const Vec3& start, const Vec3& end)
    {
        const float extents[] = { 1.4f, 2.8f, 1.4f };
        dtPolyRef first = 0, last = 0, path[100];
        // A straight path through n polygons has at most n + 1 corners, so 100 polygons need 101.
        float nearest[3], corners[3 * 101];
        int length = 0, count = 0;
        detour->query.findNearestPoly(&start.x, extents, &detour->filter, &first, nearest);
        detour->query.findNearestPoly(&end.x, extents, &detour->filter, &last, nearest);
        detour->query.findPath(first, last, &start.x, &end.x, &detour->filter, path, &length, 100);
        // When the goal cannot be reached, findPath gives the way to the nearest polygon it found.
        // Such a path ends here, as does one that is empty because an end found no polygon.
        if (length == 0 || path[length - 1] != last) return;
        detour->query.findStraightPath(&start.x, &end.x, path, length, corners, nullptr, nullptr, &count, length + 1);
    };
    std::vector<Vec3> points(500);
    // Draws the points in to within 16 of the middle, which keeps the paths short.
    for (Vec3& point : points) point = field.Place() * 0.25f;
    const auto each = [&](auto plot)
    {
        // Each path begins where the last one ended: 500 points make 499 paths.
        for (size_t i = 1; i < points.size(); i++) plot(points[i - 1], points[i]);
    };
    const auto plot = [&](const Vec3& start, const Vec3& end) { field.navmesh->PlotPath(start, end); };
    Compare(
        state, 1.2, [&] { each(plot); }, [&] { each(plotbare); });
}
BENCHMARK(PlotPath)->Unit(benchmark::kMillisecond);

void Crowd(benchmark::State& state)
{
    Field field(16);
    field.navmesh->Build();
    const auto detour = field.CopyToDetour();
    constexpr int FLAGS = DT_CROWD_OPTIMIZE_VIS | DT_CROWD_OPTIMIZE_TOPO | DT_CROWD_OBSTACLE_AVOIDANCE;
    // By position: radius, height, acceleration, speed, the range for neighbours (12 radii), the
    // range for shortening paths (30 radii) and the weight of separation.
    const dtCrowdAgentParams parameters{ 0.4f, 1.8f, 16, 3.5f, 4.8f, 12, 0.16f, FLAGS, 0, 0, nullptr };
    std::vector<std::shared_ptr<NavAgent>> agents(NavMesh::MAX_AGENTS);
    for (auto& agent : agents)
    {
        // Drawn once and given to both crowds, so that each agent has a twin with the same way to
        // go.
        const Vec3 start = field.navmesh->RandomPoint(), end = field.navmesh->RandomPoint();
        agent = CreateNavAgent(field.navmesh);
        agent->SetPosition(start);
        agent->Navigate(end, 100, 0);
        // Throws if nothing is near. The end was taken from the same tiles.
        const auto target = detour->FindNearest(end, Vec3(1)).value();
        detour->crowd.requestMoveTarget(detour->crowd.addAgent(&start.x, &parameters), target.polygon, &target.point.x);
    }
    // The 60 on one side and a sixtieth of a second on the other stand for the same step.
    Compare(
        state, 1.3, [&] { field.navmesh->UpdateTiles(60); }, [&] { detour->crowd.update(1 / 60.0f, nullptr); });
}
BENCHMARK(Crowd)->Unit(benchmark::kMillisecond)->Iterations(300);

/// How far the heap rises during a build above where it ends. A second build, so that the tiles are there throughout.
double GetBuildMemory(int side)
{
    // Blocks within the heap and those mapped on their own. Large buffers are often among the
    // latter.
    const auto used = [] { return static_cast<double>(mallinfo2().uordblks + mallinfo2().hblkhd); };
    Field field(side);
    field.navmesh->Build();
    double peak = 0;
    // Only this thread touches the peak while it runs. It looks about once a millisecond, so a
    // shorter rise can escape it.
    std::jthread watcher(
        [&](std::stop_token stop)
        {
            for (; !stop.stop_requested(); Sleep(1)) peak = std::max(peak, used());
        });
    // Builds 4096 tiles whatever the size, once for side 64 and 16 times for side 16, so that the
    // watcher gets a like chance to see the peak.
    for (int tiles = 0; tiles < 64 * 64; tiles += side * side) field.navmesh->Build();
    // Asks the watcher to stop and joins it. Only then may the peak be read here.
    watcher = {};
    return peak - used();
}

void BuildMemory(benchmark::State& state)
{
    for (auto _ : state) state.counters["large_to_small"] = GetBuildMemory(64) / GetBuildMemory(16);
}
BENCHMARK(BuildMemory)->Unit(benchmark::kMillisecond)->Iterations(1);

}
