/*
 * Times parts of the engine that handle many small objects, such as particles, tiles, text and
 * labels, and measures the memory that entities add. The timed benchmarks hand Compare a limit and
 * two callables, the second being a loop over plain arrays or another engine call to measure
 * against. Drain serves as the tidying step, or as part of it, where a run leaves work for the
 * rendering thread, so that the next run doesn't inherit it. The memory benchmarks go through
 * MeasureMemory instead and report a counter without a limit.
 */
#include "Benchmarks/Compare.h"
#include "Entities/Cameras/Camera.h"
#include "Entities/Cameras/Tile.h"
#include "Entities/Pivot.h"
#include "Entities/Sprites/ParticleEmitter.h"
#include "Entities/Sprites/Sprite.h"
#include "Files/System.h"
#include "GUI/Interface.h"
#include "GUI/Widgets/Label.h"
#include "Graphics/Font.h"
#include "Graphics/Materials/Material.h"
#include "Math/Math.h"
#include "Models/Primitives.h"
#include "Rendering/Mirror.h"
#include "Tests/Support/Viewer.h"
#include "World/World.h"

#include <future>

using namespace Corvane;

namespace
{

/// Has the rendering thread work off what was posted.
void Drain()
{
    std::promise<void> done;
    Core::ThreadManager& manager = Render::Mirror::GetManager();
    manager.AddCommand([&] { done.set_value(); });
    manager.Submit();
    done.get_future().wait();
    manager.GetResult(true);
}

std::shared_ptr<Font> LoadSans()
{
    return LoadFont(u"/usr/share/fonts/truetype/dejavu/DejaVuSans.ttf", LOAD_QUIET);
}

void Particles(benchmark::State& state)
{
    constexpr int count = 100000;
    constexpr float step = 1e-6f; // so short that none dies
    const auto emitter = CreateParticleEmitter(nullptr, count);
    emitter->SetEmissionQuantity(count);
    emitter->Update(0);
    emitter->Pause();
    const auto update = [&]
    {
        emitter->Update(step);
        emitter->SyncParticles();
    };

    std::vector<Particle> particles(count);
    const std::vector<Render::GPUParticle> records(count);
    // Mirrors the two halves of the engine's update: the loop stands for moving the particles, the
    // copy of the records for syncing them.
    const auto plain = [&]
    {
        for (Particle& particle : particles)
        {
            particle.acceleration += Vec3{ Random(-10, 10), Random(-10, 10), Random(-10, 10) } * step;
            particle.velocity += particle.acceleration * step;
            particle.position += particle.velocity * step;
        }
        std::vector<Render::GPUParticle> copy = records;
        benchmark::DoNotOptimize(copy.data());
        benchmark::ClobberMemory();
    };
    Compare(state, 2, update, plain, Drain);
}

void SyncTiles(benchmark::State& state)
{
    constexpr int count = 10000;
    const auto camera = CreateCamera(nullptr);
    const auto model = CreateTile(nullptr, 8, 8);
    model->SetMaterial(CreateMaterial());
    std::vector<std::shared_ptr<Tile>> tiles;
    std::vector<std::pair<int, int>> keys;
    // The pair stores the order given to the tile together with its index, so the yardstick sorts
    // by the same keys as the camera's tiles carry.
    for (int i = 0; i < count; i++)
        tiles.emplace_back(model->Instantiate(camera))->SetOrder(keys.emplace_back(Round(Random(1e6f)), i).first);

    const std::vector<Render::RenderRect> sources(count, model->GetRect());
    std::vector<Render::RenderRect> rects;
    const auto sync = [&] { camera->SyncTiles(); };
    const auto plain = [&]
    {
        // A copy is sorted, so each run starts from the same unsorted keys.
        auto sorted = keys;
        std::sort(sorted.begin(), sorted.end());
        rects.reserve(count);
        for (const auto& key : sorted) rects.push_back(sources[key.second]);
    };
    const auto tidy = [&]
    {
        // Assigning a new vector also gives up the capacity, which clear() would keep; so each
        // plain run pays for its allocation and starts from an empty list.
        rects = std::vector<Render::RenderRect>();
        Drain();
    };
    Compare(state, 2, sync, plain, tidy);
}

void CentredText(benchmark::State& state)
{
    const TextStyle style = { LoadSans(), 14, TEXT_CENTER, 1.5f };
    const auto layout = [&](size_t length)
    {
        return [&, text = WString(std::u16string(length, u'm'))]
        { benchmark::DoNotOptimize(LayOutText(text, style, TextMetrics::Tile)); };
    };
    // Ten times the text may take 12 times as long; work that grows with the square of the length
    // would take about 100 times.
    Compare(state, 12, layout(10000), layout(1000));
}

void OneLabelChanges(benchmark::State& state)
{
    const auto camera = CreateCamera(nullptr);
    const auto gui = CreateInterface(camera, LoadSans(), iVec2(1000, 800));
    std::shared_ptr<Label> last;
    // 25 columns of 40 and 40 rows of 20 fill the 1000 * 800 exactly: label 999 lies at 960, 780.
    for (int i = 0; i < 1000; i++) last = CreateLabel(WString(i), i % 25 * 40, i / 25 * 20, 40, 20, gui->background);
    const auto frame = [&]
    {
        camera->UpdateInterfaces(gui->size);
        camera->SyncTiles();
    };
    // The first build of the labels happens here, outside the measurement.
    frame();

    int count = 0;
    const auto change = [&]
    {
        // Successive numbers differ even at the wrap from 99 to 0, so the label gets a new text
        // each time.
        last->SetText(WString(++count % 100));
        frame();
    };
    std::vector<std::vector<std::shared_ptr<Tile>>> former; // so that deleting them is not measured
    const auto buildall = [&]
    {
        // Each label gives up its tiles and has none left to reuse. The old ones stay alive in
        // `former` until the tidying, so they are hidden to keep them out of the new frame; empty
        // slots are skipped.
        for (const auto& label : gui->background->kids)
            for (const auto& tile : former.emplace_back(std::exchange(label->tiles, {})))
                if (tile) tile->SetHidden(true);
        gui->background->Invalidate(true);
        frame();
    };
    const auto tidy = [&]
    {
        former.clear();
        Drain();
        frame();
    };
    // Changing one label of 1000 may take at most a twentieth of rebuilding them all.
    Compare(state, 1 / 20.0, change, buildall, tidy);
}

/// What the process grows by for so many entities, the textures included if a software driver has them.
void MeasureMemory(
    benchmark::State& state,
    const std::function<std::shared_ptr<Entity>(const std::shared_ptr<World>& world, int number)>& create)
{
    Viewer viewer;
    const auto measure = [&]
    {
        for (int i = 0; i < 5; i++) viewer.Capture();
        return static_cast<double>(GetMemoryUsage()) / (1 << 20);
    };
    // One entity exists before the first measurement, so costs that arise once, such as those of
    // the first use of a font, are not counted.
    std::vector<std::shared_ptr<Entity>> entities = { create(viewer.world, 0) };
    for (auto _ : state)
    {
        const double before = measure();
        for (int i = 1; i <= state.range(0); i++)
            entities.emplace_back(create(viewer.world, i))->SetPosition(0, 0, 500);
        state.counters["added_MB"] = measure() - before;
    }
}

void TextSizes_Memory(benchmark::State& state)
{
    MeasureMemory(state, [font = LoadSans()](const std::shared_ptr<World>& world, int number)
                  { return CreateSprite(world, font, u"Score", 9 + number); });
}

void Spheres_Memory(benchmark::State& state)
{
    MeasureMemory(state, [](const std::shared_ptr<World>& world, int) { return CreateSphere(world); });
}

void MoveCamera(benchmark::State& state)
{
    const auto world = CreateWorld();
    const auto move = [](const std::shared_ptr<Entity>& entity)
    {
        return [entity]
        {
            // The x runs from 0 to 9.99 and then starts again at 0, so each call moves the entity
            // and none repeats its last position.
            for (int i = 0; i < 1000; i++) entity->SetPosition(static_cast<float>(i) * 0.01f, 1, 2);
        };
    };
    Compare(state, 5, move(CreateCamera(world)), move(CreatePivot(world)));
}

BENCHMARK(Particles);
BENCHMARK(SyncTiles);
BENCHMARK(CentredText);
BENCHMARK(OneLabelChanges);
BENCHMARK(MoveCamera);
BENCHMARK(TextSizes_Memory)->Arg(10)->Arg(40)->Arg(160)->Iterations(1)->Unit(benchmark::kMillisecond);
BENCHMARK(Spheres_Memory)->Arg(500)->Arg(2000)->Iterations(1)->Unit(benchmark::kMillisecond);

}
