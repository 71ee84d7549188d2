/*
 * Times loading, saving and reloading of scene files, and loading of prefabs. Each benchmark works
 * in a Bench, which owns a world, a log and a file name; the scenes are built there and saved
 * before anything reads them. Bench::Compare wraps the shared Compare: it keeps the result of a
 * run, drops it in the tidying step and then empties the world's queues. The yardsticks are
 * parsing, dumping or reading by hand, ten runs on a tenth of the entities, or instantiating a
 * prefab.
 */
#include "Benchmarks/Compare.h"
#include "Core/GameEngine.h"
#include "Entities/Pivot.h"
#include "Files/Buffer.h"
#include "Files/System.h"
#include "Models/Model.h"
#include "Models/Primitives.h"
#include "Rendering/OpenGL/RenderingThreadManager.h"
#include "Tests/Support/PrintLog.h"
#include "World/Scenes/Prefab.h"
#include "World/Scenes/Scene.h"
#include "World/World.h"

#include <nlohmann/json.hpp>

#include <filesystem>

namespace
{

using namespace Corvane;
using nlohmann::json;

/// A world, and a file that lasts as long.
struct Bench
{
    ~Bench() { std::filesystem::remove(file); }

    /// Named and tagged, in chains of that depth.
    std::shared_ptr<Scene> MakePivots(int64_t count, int64_t depth) const
    {
        const auto scene = CreateScene();
        std::shared_ptr<Entity> last;
        for (int i = 0; i < count; i++)
        {
            const auto pivot = CreatePivot(world);
            pivot->name = WString("Pivot " + std::to_string(i));
            pivot->AddTag(u"marker");
            pivot->SetPosition(i % 100, 1, i / 100);
            pivot->GetUuid();
            // Every depth-th pivot starts a chain and the others hang from the one before. 10000
            // pivots at depth 100 make 100 chains, at depth 1 all are roots. The first is always a
            // root, so `last` is set before it is used; a depth of 0 would divide by zero.
            if (i % depth == 0)
                scene->AddEntity(pivot);
            else
                pivot->SetParent(last, false);
            last = pivot;
        }
        return scene;
    }

    /// Each of the two returns what it has made; dropping that is not counted.
    template<class Engine, class Yardstick>
    void Compare(benchmark::State& state, double limit, const Engine& engine, const Yardstick& yardstick)
    {
        decltype(engine()) own{};
        decltype(yardstick()) other{};
        const auto tidy = [&]
        {
            // The results go first, so that the updates below already see the world without them.
            // Since both are empty again, the next assignment has nothing to destroy while it is
            // timed.
            own = {};
            other = {};
            world->UpdateOctree();
            world->transformqueue.Drain([](const auto& entity) { entity->SendRenderUpdate(); });
            GameEngine::Get()->renderingmanager->Submit();
            log.Clear();
        };
        // Qualified, because the plain name would find this member function.
        Corvane::Compare(
            state, limit, [&] { own = engine(); }, [&] { other = yardstick(); }, tidy);
    }

    PrintLog log;
    // Declared after the log, so the world is destroyed first and can still log while it goes.
    const std::shared_ptr<World> world = CreateWorld();
    // The name contains a new Uuid, so two benches at once, as in TenTimesTheEntities, don't share
    // a file.
    const std::string file = std::filesystem::temp_directory_path() / (Uuid() + ".pfb").c_str();
};

void LoadAgainstParsingAndMaking(benchmark::State& state)
{
    Bench bench;
    bench.MakePivots(10000, 1)->Save(bench.file);
    const std::string text = LoadString(bench.file);
    // Testing the parsed document also makes use of it, so the parsing can't be dropped as unused
    // work.
    const auto byhand = [&] { return json::parse(text).is_object() ? bench.MakePivots(10000, 1) : nullptr; };
    bench.Compare(
        state, 2, [&] { return LoadMap(bench.world, bench.file); }, byhand);
}
BENCHMARK(LoadAgainstParsingAndMaking)->Iterations(4);

void SaveAgainstDump(benchmark::State& state)
{
    Bench bench;
    const auto scene = bench.MakePivots(10000, 1);
    json document;
    // The document is filled once in advance: the yardstick just turns it into text, while the
    // engine also has to walk the scene and write the file.
    scene->SaveJson(document, nullptr, 0, nullptr);
    bench.Compare(
        state, 4, [&] { return scene->Save(bench.file); }, [&] { return document.dump(1, '\t'); });
}
BENCHMARK(SaveAgainstDump)->Iterations(4);

using Operation = std::shared_ptr<Scene> (*)(Bench& bench, Scene& scene);

std::shared_ptr<Scene> Load(Bench& bench, Scene&)
{
    return LoadMap(bench.world, bench.file);
}

std::shared_ptr<Scene> Save(Bench& bench, Scene& scene)
{
    scene.Save(bench.file);
    return nullptr;
}

std::shared_ptr<Scene> Reload(Bench& bench, Scene& scene)
{
    scene.Reload(bench.file);
    return nullptr;
}

/// The argument is the depth of the chains.
void TenTimesTheEntities(benchmark::State& state, Operation operation)
{
    Bench large, small;
    const auto many = large.MakePivots(10000, state.range(0)), few = small.MakePivots(1000, state.range(0));
    // Load and Reload read these files, so they have to be written before the comparison.
    Save(large, *many);
    Save(small, *few);
    // Turns of equal length: the best of short ones would be the less disturbed.
    const auto tentimes = [&]
    {
        std::vector<std::shared_ptr<Scene>> scenes;
        while (scenes.size() < 10) scenes.push_back(operation(small, *few));
        return scenes;
    };
    // Both sides handle 10000 entities, so linear work gives a ratio of 1, within the 1.2 allowed;
    // quadratic work would give about 10.
    large.Compare(
        state, 12.0 / 10, [&] { return operation(large, *many); }, tentimes);
}
BENCHMARK_CAPTURE(TenTimesTheEntities, Load, Load)->Arg(1)->Arg(100)->Iterations(4);
BENCHMARK_CAPTURE(TenTimesTheEntities, Save, Save)->Arg(1)->Arg(100)->Iterations(4);
BENCHMARK_CAPTURE(TenTimesTheEntities, Reload, Reload)->Arg(1)->Arg(100)->Iterations(4);

/// 100 MB of them, each another: a map holds equal ones once.
void MeshesAgainstFread(benchmark::State& state)
{
    Bench bench;
    const auto scene = CreateScene();
    for (int i = 0; i < 10; i++)
    {
        const auto model = CreateModel(bench.world);
        // The widths run from 1 to 10, which keeps the meshes different.
        model->AddMesh(CreatePlaneMesh(1 + i, 1, 250, 250));
        scene->AddEntity(model);
    }
    scene->Save(bench.file);
    const size_t size = std::filesystem::file_size(bench.file);
    const auto read = [&]
    {
        // Left uninitialized, so the yardstick doesn't pay for clearing memory that the read
        // overwrites.
        auto memory = std::make_unique_for_overwrite<char[]>(size);
        std::FILE* file = std::fopen(bench.file.c_str(), "rb");
        benchmark::DoNotOptimize(std::fread(memory.get(), 1, size, file));
        std::fclose(file);
        return memory;
    };
    bench.Compare(
        state, 3, [&] { return LoadMap(bench.world, bench.file); }, read);
}
BENCHMARK(MeshesAgainstFread)->Iterations(4);

void PrefabAgainstInstantiate(benchmark::State& state)
{
    Bench bench;
    const auto tree = CreateBox(bench.world);
    // A root with 19 children, 20 boxes in all.
    for (int i = 1; i < 20; i++) CreateBox(bench.world)->SetParent(tree);
    tree->SaveAsScene(bench.file);
    const auto first = LoadPrefab(bench.world, bench.file);
    bench.Compare(
        state, 3, [&] { return LoadPrefab(bench.world, bench.file); }, [&] { return first->Instantiate(); });
}
BENCHMARK(PrefabAgainstInstantiate)->Iterations(500);

}
