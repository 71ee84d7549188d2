#include "Benchmarks/Compare.h"
#include "Entities/Cameras/Camera.h"
#include "Entities/Cameras/Tile.h"
#include "Entities/Pivot.h"
#include "Entities/Sprites/ParticleEmitter.h"
#include "GUI/Interface.h"
#include "GUI/Widgets/Label.h"
#include "Graphics/Font.h"
#include "Graphics/Materials/Material.h"
#include "Math/Math.h"
#include "Rendering/Mirror.h"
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
    for (int i = 0; i < count; i++)
        tiles.emplace_back(model->Instantiate(camera))->SetOrder(keys.emplace_back(Round(Random(1e6f)), i).first);

    const std::vector<Render::RenderRect> sources(count, model->GetRect());
    std::vector<Render::RenderRect> rects;
    const auto sync = [&] { camera->SyncTiles(); };
    const auto plain = [&]
    {
        auto sorted = keys;
        std::sort(sorted.begin(), sorted.end());
        rects.reserve(count);
        for (const auto& key : sorted) rects.push_back(sources[key.second]);
    };
    const auto tidy = [&]
    {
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
    Compare(state, 12, layout(10000), layout(1000));
}

void OneLabelChanges(benchmark::State& state)
{
    const auto camera = CreateCamera(nullptr);
    const auto gui = CreateInterface(camera, LoadSans(), iVec2(1000, 800));
    std::shared_ptr<Label> last;
    for (int i = 0; i < 1000; i++) last = CreateLabel(WString(i), i % 25 * 40, i / 25 * 20, 40, 20, gui->background);
    const auto frame = [&]
    {
        camera->UpdateInterfaces(gui->size);
        camera->SyncTiles();
    };
    frame();

    int count = 0;
    const auto change = [&]
    {
        last->SetText(WString(++count % 100));
        frame();
    };
    std::vector<std::vector<std::shared_ptr<Tile>>> former; // so that deleting them is not measured
    const auto buildall = [&]
    {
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
    Compare(state, 1 / 20.0, change, buildall, tidy);
}

void MoveCamera(benchmark::State& state)
{
    const auto world = CreateWorld();
    const auto move = [](const std::shared_ptr<Entity>& entity)
    {
        return [entity]
        {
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

}
