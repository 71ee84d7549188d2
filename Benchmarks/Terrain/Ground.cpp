/*
 * Times terrain jobs through Compare, which gets each job together with a second one to hold it
 * against, a number, and in some cases a function that drains the worlds. Land sets up a world
 * with a small hill and three layers, and its strokes and picks are the work for several of the
 * pairs. The other pairs hold terrain creation against a plain loop over heights, and filling
 * against memset.
 */
#include "Benchmarks/Compare.h"
#include "Rendering/Mirror.h"
#include "Terrain/TerrainGround.h"
#include "World/World.h"

#include <cstring>

namespace
{

using namespace Corvane;

/// Lets the other threads take what was posted, so that it does not pile up.
void Drain(World& world)
{
    world.Update();
    Render::Mirror::GetManager().Submit();
}

struct Land
{
    explicit Land(int size) : terrain(CreateTerrain(world, size))
    {
        // Stroke paints layer strokes % 3, so the indices 0 to 2 must exist.
        for (int i = 0; i < 3; ++i) terrain->AddLayer(nullptr);
        terrain->SetHeight(0, 0, 20);
        terrain->SetLayerWeight(1, 0, 0, 1);
        Drain(*world);
    }

    void Stroke()
    {
        // Shifts the pattern below, so that a stroke does not write the values of the one before.
        ++strokes;
        for (int i = 0; i < 64 * 64; ++i)
        {
            // Covers the square from 100 to 163 on both axes, which fits even the terrain of 256.
            // In the first stroke i = 65 is the point (101, 101) and gets height 66 % 17 = 15.
            terrain->SetHeight(100 + i % 64, 100 + i / 64, (i + strokes) % 17);
            terrain->SetLayerWeight(strokes % 3, 100 + i % 64, 100 + i / 64, (i + strokes) % 10 / 10.0f);
        }
        terrain->Update();
        terrain->SyncPhysics();
    }

    void Pick(const Vec3& from, const Vec3& way) const
    {
        for (int i = 0; i < 1000; ++i) benchmark::DoNotOptimize(world->Pick(from, from + way, 0, true));
    }

    // Must stay above the terrain: members are built in the order of their declaration, and the
    // terrain's initializer uses this world.
    std::shared_ptr<World> world = CreateWorld();
    std::shared_ptr<Terrain> terrain;
    int strokes = 0;
};

void ComputePlainNormals(const std::vector<uint16_t>& heights, int size)
{
    // Beyond an edge the nearest sample counts again, so at(-1, y) is at(0, y).
    const auto at = [&](int x, int y)
    { return HalfToFloat(heights[std::clamp(y, 0, size - 1) * size + std::clamp(x, 0, size - 1)]); };
    std::vector<uint32_t> normals(heights.size());
    for (int y = 0; y < size; ++y)
    {
        for (int x = 0; x < size; ++x)
        {
            // The neighbours lie two samples apart, hence the 2. Flat ground gives (0, 1, 0).
            const Vec3 n = Vec3(at(x - 1, y) - at(x + 1, y), 2, at(x, y - 1) - at(x, y + 1)).Normalize();
            // Maps -1 to 1 onto a byte: 0 becomes 128, and 1 becomes 255.5, cut to 255.
            normals[y * size + x] = uint32_t(n.x * 127.5f + 128) | uint32_t(n.z * 127.5f + 128) << 8;
        }
    }
    benchmark::DoNotOptimize(normals.data());
}

void CreationAgainstPlainNormals(benchmark::State& state)
{
    const auto world = CreateWorld();
    const std::vector<uint16_t> heights(2048 * 2048);
    Compare(
        state, 5, [&] { CreateTerrain(world, 2048)->Update(); }, [&] { ComputePlainNormals(heights, 2048); },
        [&] { Drain(*world); });
}

void StrokeOnLargeAgainstSmall(benchmark::State& state)
{
    // The large one has 256 times the samples, but a stroke touches 64 by 64 of them in both.
    Land large(4096), small(256);
    Compare(
        state, 2, [&] { large.Stroke(); }, [&] { small.Stroke(); }, [&] { Drain(*large.world), Drain(*small.world); });
}

void PickDownOnLargeAgainstSmall(benchmark::State& state)
{
    const Land large(4096), small(256);
    const Vec3 from(3.3f, 50, 4.1f), way(0, -100, 0);
    Compare(
        state, 1.5, [&] { large.Pick(from, way); }, [&] { small.Pick(from, way); });
}

void LongFlatPickAgainstShort(benchmark::State& state)
{
    const Land land(1024);
    // The direction has length 1, as 0.64 + 0.36 = 1, so the lines are 1000 and 100 long.
    const Vec3 from(-400, 5, -300), direction(0.8f, 0, 0.6f);
    Compare(
        state, 12, [&] { land.Pick(from, direction * 1000); }, [&] { land.Pick(from, direction * 100); });
}

void FillAgainstMemset(benchmark::State& state)
{
    const Land land(1024);
    // Eight bytes for each of 1024 by 1024 points.
    std::vector<char> maps(2 * 4 * 1024 * 1024);
    Compare(
        state, 5, [&] { land.terrain->Fill(2); },
        [&] { benchmark::DoNotOptimize(std::memset(maps.data(), 1, maps.size())); });
}

BENCHMARK(CreationAgainstPlainNormals)->Iterations(5);
BENCHMARK(StrokeOnLargeAgainstSmall)->Iterations(50);
BENCHMARK(PickDownOnLargeAgainstSmall)->Iterations(20);
BENCHMARK(LongFlatPickAgainstShort)->Iterations(5);
BENCHMARK(FillAgainstMemset)->Iterations(50);

}
