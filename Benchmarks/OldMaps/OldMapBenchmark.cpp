/*
 * Times the loading of maps that are written for the purpose: one of brushes, set against building
 * the same brushes by hand, and one of terrain, which is only timed. Bench writes the level to a
 * temporary file, loads it into its world as often as asked and removes the file at the end. Tidy
 * runs between rounds, so that one side does not pay for what the other has left.
 */
#include "Benchmarks/Compare.h"
#include "Brushes/Brush.h"
#include "Core/GameEngine.h"
#include "Files/Buffer.h"
#include "Graphics/Pixmap.h"
#include "Rendering/OpenGL/RenderingThreadManager.h"
#include "Tests/OldMaps/OldMap.h"
#include "Tests/Support/PrintLog.h"
#include "World/Scenes/Scene.h"
#include "World/World.h"

#include <filesystem>
#include <fstream>
#include <malloc.h>
#include <thread>

namespace
{

using namespace Corvane;

/// A world, and a map that lasts as long.
struct Bench
{
    // The members are ready by now, so the path is known. The stream is a temporary and closes
    // with the statement, so the file is complete before a Load.
    explicit Bench(const OldMap::Level& level) { std::ofstream(file, std::ios::binary) << OldMap::Write(level); }
    ~Bench() { std::filesystem::remove(file); }

    void Load() { scene = LoadMap(world, WString(file.string())); }

    /// Leaves a heap at rest: else whoever comes next pays for all that was freed, and meets the workers at its lock.
    void Tidy()
    {
        // The scene goes first, so that the updates after it can clear away what it held.
        scene = nullptr;
        world->Update();
        world->UpdateOctree();
        // No frame is drawn here, so the queue has to be emptied by hand before the rendering
        // thread gets its share.
        world->transformqueue.Drain([](const auto& entity) { entity->SendRenderUpdate(); });
        GameEngine::Get()->renderingmanager->Submit();
        std::this_thread::sleep_for(std::chrono::seconds(2));
        // Comes after the pause, when other threads have had time to free their part too.
        malloc_trim(0);
    }

    PrintLog log;
    const std::shared_ptr<World> world = CreateWorld();
    // A fixed name: two benches at once would write to, and remove, the same file.
    const std::filesystem::path file = std::filesystem::temp_directory_path() / "OldMapBenchmark.map";
    std::shared_ptr<Scene> scene;
};

void TenThousandBrushes(benchmark::State& state)
{
    OldMap::Level level;
    // A hundred to a row, 2 apart: box 250 lies at x 100 and z 4.
    for (int i = 0; i < 10000; i++) level.entities.push_back(OldMap::Box(Vec3(i % 100 * 2, 0, i / 100 * 2)));
    Bench bench(level);

    std::vector<std::shared_ptr<Brush>> brushes;
    const auto build = [&]
    {
        for (const OldMap::Record& record : level.entities)
        {
            const auto brush = brushes.emplace_back(CreateBrush(bench.world));
            // Before the faces, whose corners are indices into these vertices.
            for (const Vec3& vertex : record.vertices) brush->AddVertex(vertex);
            for (const OldMap::Face& side : record.faces)
            {
                const auto face = brush->AddFace();
                for (const int corner : side.corners) face->AddIndice(corner);
            }
            brush->SetPosition(record.position);
            brush->Build();
        }
    };
    const auto tidy = [&]
    {
        // The list holds on to the brushes, so it has to let go before the world is updated.
        brushes.clear();
        bench.Tidy();
    };
    Compare(
        state, 1.5, [&] { bench.Load(); }, build, tidy);
}
BENCHMARK(TenThousandBrushes)->Iterations(4)->Unit(benchmark::kMillisecond);

/// The worst case: every layer has some weight at every point.
void SixteenLayersOfTerrain(benchmark::State& state)
{
    const auto texture = std::filesystem::temp_directory_path() / "OldMapBenchmark.dds";
    CreatePixmap(4, 4)->Save(WString(texture.string()), SAVE_QUIET);
    OldMap::Level level{ .resolution = 1024 };
    // Each row is a ramp from 0 to 40920.
    for (int i = 0; i < 1024 * 1024; i++) level.heights.push_back(i % 1024 * 40);
    for (auto& layer : level.layers) layer.texture = texture;
    // Four values for each point, taken from the number of heights, which therefore have to be
    // filled in first.
    for (auto& map : level.alphamaps) map.resize(level.heights.size() * 4, 60);
    Bench bench(level);
    for (auto _ : state) bench.Load();
    std::filesystem::remove(texture);
}
BENCHMARK(SixteenLayersOfTerrain)->Iterations(1)->Unit(benchmark::kMillisecond);

}
