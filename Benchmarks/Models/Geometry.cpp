/*
 * Measures work on meshes and models: building, submitting, instancing, collapsing, finding hard
 * edges and setting materials. The yardstick is either plain vectors or the same work on a smaller
 * input, and Compare gets both sides as lambdas with a limit for their ratio. Where the work
 * leaves something behind, a further lambda clears it up or makes fresh input, mostly ending in
 * Drain.
 */
#include "Benchmarks/Compare.h"
#include "Core/GameEngine.h"
#include "Graphics/Materials/Material.h"
#include "Models/Primitives.h"
#include "Rendering/Mirror.h"

#include <future>
#include <malloc.h>

namespace
{

using namespace Corvane;

constexpr uint32_t SIDE = 1000; // of a grid of a million vertices

/// Waits while the rendering thread takes what was posted: it neither piles up, nor competes for the heap and the
/// caches with whichever side is measured next.
void Drain()
{
    // The command refers to this local promise, which is fine because the function does not return
    // before the command has run.
    std::promise<void> done;
    Render::Mirror::GetManager().AddCommand([&] { done.set_value(); });
    Render::Mirror::GetManager().Submit();
    done.get_future().wait();
}

/// From here on freed memory stays with the process. Else only the larger of two sizes would pay for fresh pages.
void KeepFreedMemory()
{
    // Large blocks would otherwise be mapped on their own and unmapped when freed. Both settings
    // hold for the whole process, so for later benchmarks too.
    mallopt(M_MMAP_MAX, 0);
    mallopt(M_TRIM_THRESHOLD, std::numeric_limits<int>::max());
}

// Calls back for each vertex, row by row, and for two triangles per cell as soon as its last
// corner is there. Vertex 1001 closes the first cell with (1000, 1001, 0) and (0, 1001, 1).
template<class AddVertex, class AddTriangle>
void BuildGrid(AddVertex addvertex, AddTriangle addtriangle)
{
    for (uint32_t v = 0; v < SIDE * SIDE; v++)
    {
        const Vec2 place(float(v % SIDE), float(v / SIDE));
        addvertex(Vec3(place.x, 0, place.y), Vec3(0, 1, 0), place);
        // The first row and column have no cell behind them, and the unsigned indices below would
        // wrap around.
        if (v < SIDE || v % SIDE == 0) continue;
        addtriangle(v - 1, v, v - SIDE - 1);
        addtriangle(v - SIDE - 1, v, v - SIDE);
    }
}

void BuildingAgainstVectors(benchmark::State& state)
{
    const auto withmesh = []
    {
        const auto mesh = CreateMesh();
        BuildGrid([&](const Vec3& p, const Vec3& n, const Vec2& uv) { mesh->AddVertex(p, n, uv); },
                  [&](uint32_t a, uint32_t b, uint32_t c) { mesh->AddPrimitive(a, b, c); });
    };
    const auto withvectors = []
    {
        // Without a reserve, so that the vectors pay for growing. The mesh is not told its size
        // either.
        std::vector<Vertex> vertices;
        std::vector<uint32_t> indices;
        BuildGrid([&](const Vec3& p, const Vec3& n, const Vec2& uv) { vertices.push_back(Vertex(p, n, uv, 1)); },
                  [&](auto... corners) { (indices.push_back(corners), ...); });
        benchmark::DoNotOptimize(vertices.data());
        benchmark::DoNotOptimize(indices.data());
    };
    Compare(state, 3, withmesh, withvectors);
}

void SubmitAgainstACopy(benchmark::State& state)
{
    // One segment fewer than vertices on each side.
    const auto mesh = CreatePlaneMesh(1, 1, SIDE - 1, SIDE - 1);
    const auto copy = [&] { benchmark::DoNotOptimize(std::vector<Vertex>(mesh->vertices).data()); };
    Compare(
        state, 4, [&] { mesh->Submit(); }, copy, Drain);
}

void InstancesOfAMillionVerticesAgainst24(benchmark::State& state)
{
    KeepFreedMemory();
    // 3 by 5 segments have 4 by 6 vertices, the 24 of the name.
    const auto large = CreatePlane(nullptr, 1, 1, SIDE - 1, SIDE - 1), small = CreatePlane(nullptr, 1, 1, 3, 5);
    std::vector<std::shared_ptr<Entity>> instances;
    // A thousand of each mesh per iteration and one batch more, 42000 for 20 iterations. Growing
    // the list during the count below would add to the instances' bytes.
    instances.reserve(2000 * (state.max_iterations + 1));
    const auto make = [&](Model& model)
    {
        for (int i = 0; i < 1000; i++) instances.push_back(model.Instantiate());
    };
    const auto countbytes = [&](Model& model)
    {
        // Relies on KeepFreedMemory: with mapping off, large blocks are counted here as well.
        const size_t before = mallinfo2().uordblks;
        make(model);
        return static_cast<double>(mallinfo2().uordblks - before);
    };
    state.counters["memory_ratio"] = countbytes(*large) / countbytes(*small);

    Compare(
        state, 1.2, [&] { make(*large); }, [&] { make(*small); });
}

void CollapseOfTenTimesTheKids(benchmark::State& state)
{
    KeepFreedMemory();
    const auto part = CreateCubeSphere(nullptr, 1, 3);
    part->SetCollider();

    // The kids are made once and outlive each round. What their death costs tells of the allocator's free lists.
    std::vector<std::shared_ptr<Entity>> kids(33000);
    std::ranges::generate(kids, [&] { return part->Instantiate(); });
    const auto gather = [](std::span<const std::shared_ptr<Entity>> members)
    {
        const auto root = CreateModel(nullptr);
        for (const auto& kid : members) kid->SetParent(root);
        return root;
    };
    std::shared_ptr<Model> large, small;
    const auto renew = [&]
    {
        // The old roots go before the kids get new ones. The two spans, 30000 and 3000 of 33000,
        // do not overlap, so no kid is asked for twice.
        large = small = nullptr;
        large = gather(std::span(kids).first(30000));
        small = gather(std::span(kids).last(3000));
        Drain();
    };
    // Both lambdas below dereference the models, so these have to exist beforehand.
    renew();
    // Ten times the kids may cost 15 times as much. Quadratic work would come to about 100.
    Compare(
        state, 15, [&] { large->Collapse(); }, [&] { small->Collapse(); }, renew);
}

void HardEdgesOfTenTimesTheCylinders(benchmark::State& state)
{
    KeepFreedMemory();
    const auto gather = [part = CreateCylinder(nullptr)->GetMesh(0)](int count)
    {
        const auto model = CreateModel(nullptr);
        const auto mesh = model->AddMesh();
        // Rows of 50, spaced by 2: cylinder 123 lands at x 46 and z 4.
        for (int i = 0; i < count; i++)
            part->AppendTo(mesh, Mat4(Vec3(float(i % 50), 0, float(i / 50)) * 2, Quat(), Vec3(1)));
        return model;
    };
    const auto large = gather(3000), small = gather(300);
    Compare(
        state, 15, [&] { large->UpdateHardEdges(0.001f, 0.01f); }, [&] { small->UpdateHardEdges(0.001f, 0.01f); });
}

void MaterialsForTenTimesTheInstances(benchmark::State& state)
{
    KeepFreedMemory();
    using Instances = std::vector<std::shared_ptr<Entity>>;
    const auto gather = [](int count)
    {
        // The first box is the source of the others and counts as one of them.
        Instances instances{ CreateBox(nullptr) };
        while (std::ssize(instances) < count) instances.push_back(instances[0]->Instantiate());
        return instances;
    };
    const Instances large = gather(10000), small = gather(1000);
    const auto paint = [materials = std::array{ CreateMaterial(), CreateMaterial() }](const Instances& instances)
    {
        // Neighbours get different materials.
        for (size_t i = 0; i < instances.size(); i++) instances[i]->SetMaterial(materials[i % 2]);
    };
    const auto finishframe = [&]
    {
        // Sends what painting has marked as modified, so that it does not add up over the rounds.
        for (const auto& mesh : GameEngine::Get()->modifiedmeshes.Take()) mesh->SendChanges();
        Drain();
    };
    Compare(
        state, 15, [&] { paint(large); }, [&] { paint(small); }, finishframe);
}

BENCHMARK(BuildingAgainstVectors)->Iterations(2);
BENCHMARK(SubmitAgainstACopy)->Iterations(3);
// The reserve inside follows this number through max_iterations.
BENCHMARK(InstancesOfAMillionVerticesAgainst24)->Iterations(20);
BENCHMARK(CollapseOfTenTimesTheKids)->Iterations(12);
BENCHMARK(HardEdgesOfTenTimesTheCylinders)->Iterations(10);
BENCHMARK(MaterialsForTenTimesTheInstances)->Iterations(20);

}
