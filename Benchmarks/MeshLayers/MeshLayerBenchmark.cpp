/*
 * Runs the same work ten times on a large and a small forest by turns, and reports the mean time
 * of a round on the large one and the ratio between the two. Forest sets up terrain, layer, sun
 * and camera in its constructor, and offers a turn of drawing or of physics as a method, which
 * Compare gets as a member pointer. Both forests exist during the whole comparison.
 */
#include "Core/GameEngine.h"
#include "Entities/Lights/DirectionalLight.h"
#include "Tests/MeshLayers/Forest.h"
#include "Tests/Support/Viewer.h"

#include <benchmark/benchmark.h>

using namespace Corvane;

// A million instances against 10,000, with the same spacing and view distance. The ground is neither drawn nor solid,
// so that only the layer counts. Times are those of all threads of the process.

namespace
{

// The initialiser is there for its call, which runs at start-up, before a benchmark body makes a
// world.
const bool singlethreaded = SetEngineSettings({ .multithreaded = false });

constexpr int UNPACED = 1000000;
constexpr float SPACING = 2.048f;

struct Forest : Viewer
{
    explicit Forest(int cells) : Viewer(800, 600), terrain(CreateTerrain(world, 256))
    {
        frequency = UNPACED;
        // Fits the terrain to the layer: 1000 cells give a scale of 8 and a width of 2048, 100
        // cells give 0.8 and 204.8.
        terrain->SetScale(cells * SPACING / 256, 1, cells * SPACING / 256);
        terrain->SetRenderLayers(2);
        terrain->SetCollisionType(COLLISION_NONE);
        const auto layer = terrain->AddMeshLayer(CreatePillar(3, 2), SPACING);
        layer->SetSeed(1);
        layer->SetShadows(0, true);
        layer->SetCollisionType(0, COLLISION_SCENE);
        layer->Fill();
        sun->SetRotation(40, 70, 0);
        camera->SetPosition(0, 10, 0);
    }

    void Draw()
    {
        // Successive frames look in different directions, so that none repeats the view before.
        camera->Turn(0, 1, 0);
        Frame();
    }

    void DropCrates()
    {
        for (int n = 0; n < 100; ++n)
        {
            crates.push_back(CreateBox(world));
            crates.back()->SetMass(1);
            // Ten by ten, 4 apart: crate 57 starts at x 28 and z 20.
            crates.back()->SetPosition(n % 10 * 4, 3.5f, n / 10 * 4);
        }
    }

    void Step()
    {
        for (const auto& crate : crates) crate->AddForce(0, -1, 0); // keeps it awake
        world->Update();
    }

    std::shared_ptr<Terrain> terrain;
    std::shared_ptr<Entity> sun = CreateDirectionalLight(world);
    std::vector<std::shared_ptr<Entity>> crates;
};

void Compare(benchmark::State& state, Forest& large, Forest& small, void (Forest::*work)())
{
    constexpr int ROUNDS = 10;
    const auto measure = [&](Forest& forest)
    {
        const std::clock_t start = std::clock();
        for (int n = 0; n < ROUNDS; ++n) (forest.*work)();
        return 1000.0 * (std::clock() - start) / CLOCKS_PER_SEC / ROUNDS;
    };
    // Not counted: it takes the cost of the first rounds out of the sums.
    measure(large), measure(small);
    double ours = 0, theirs = 0;
    for (auto _ : state) ours += measure(large), theirs += measure(small);
    state.counters["ms"] = ours / state.iterations();
    state.counters["ratio"] = ours / theirs;
    state.counters["limit"] = 1.5;
}

void FrameOverAMillion(benchmark::State& state)
{
    Forest large(1000), small(100);
    Compare(state, large, small, &Forest::Draw);
}

void StepOverAMillion(benchmark::State& state)
{
    Forest large(1000), small(100);
    large.DropCrates(), small.DropCrates();
    Compare(state, large, small, &Forest::Step);
}

}

BENCHMARK(FrameOverAMillion)->Iterations(3);
// With the uncounted round this makes 21 times ten steps for each forest.
BENCHMARK(StepOverAMillion)->Iterations(20);
