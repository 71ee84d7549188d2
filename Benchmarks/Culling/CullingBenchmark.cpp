/*
 * Measures the culling of models, the assignment of lights to grid cells and the culling of shadow
 * casters, without drawing. Field builds the scenes on top of the test rig, and the functions
 * named Plain do comparable work in simple loops as yardsticks. Each scene that goes through the
 * engine's culling gets one pass before the timing starts, so that taking in new objects isn't
 * measured.
 */
#include "Benchmarks/Allocations.h"
#include "Rendering/Culling/CullingLight.h"
#include "Rendering/Culling/CullingWorld.h"
#include "Rendering/Culling/LightGrid.h"
#include "Tests/Culling/Rig.h"

#include <benchmark/benchmark.h>

using namespace Corvane;

namespace
{

// Initialised with the file's other globals, before the first benchmark makes a world. Allocations
// are counted per thread, so work on other threads would be missing from the count.
const bool singlethreaded = SetEngineSettings({ .multithreaded = false });

const Lens lens{ PROJECTION_PERSPECTIVE, Vec2(0.1f, 1000), 1, Vec2(800, 600) };

struct Field : Rig
{
    Field()
    {
        for (auto& shape : shapes) shape = CreateMesh();
    }

    ~Field()
    {
        for (const auto& model : models) model->Release();
        Cull(); // gives the slots back
    }

    // The count is already lowered when it picks the mesh: 50 models take the meshes 49 down to 0,
    // each once.
    void AddModels(int64_t count, const Vec3& center, float reach)
    {
        while (count-- > 0) models.push_back(AddModel(At(center + RandomVector(reach)), shapes[count % shapes.size()]));
    }
    void AddModelsInView(int64_t count) { AddModels(count, Vec3(0, 0, 300), 140); }

    // The first lamps in the list are those with shadows. All have a range of 2, on which
    // PlainLightsAgainstCells relies.
    void AddLamps(int shadowed)
    {
        for (int n = 0; n < 500; n++)
            lamps.push_back(
                AddLight(LIGHT_POINT, At(Vec3(0, 0, 60) + RandomVector(28)), { 0.1f, 2 }, {}, n < shadowed));
        Cull();
    }

    CullingLight& GetTwin(int lamp) const { return static_cast<CullingLight&>(*lamps[lamp]->culling); }

    std::shared_ptr<RenderCamera> camera = AddCamera();
    std::array<std::shared_ptr<RenderMesh>, 50> shapes;
    std::vector<std::shared_ptr<RenderModel>> models;
    std::vector<std::shared_ptr<RenderLight>> lamps;
};

// Builds a new grid on each call, so its construction is part of the time. AddLamps must have run,
// since 500 lamps are expected.
std::vector<uint32_t> AssignLamps(const Field& field)
{
    LightGrid grid(lens, Mat4(), false);
    for (int n = 0; n < 500; n++) grid.AssignToClusters(field.GetTwin(n).descriptor, nullptr);
    return grid.GetIndices({});
}

}

/// 3,000 models in view, and so many outside it. At most 1.5 times as slow with them.
static void CullAmongUnseen(benchmark::State& state)
{
    Field field;
    field.AddModelsInView(3000);
    // Half of the extra models go to each side. With a reach of 250 around z -260 they stay behind
    // the camera.
    for (const Vec3& center : { Vec3(-250, 0, -260), Vec3(250, 0, -260) })
        field.AddModels(state.range() / 2, center, 250);
    field.Cull();
    for (auto _ : state) benchmark::DoNotOptimize(field.world->culling->Cull(field.buffer));
}
BENCHMARK(CullAmongUnseen)->Arg(0)->Arg(50000)->Unit(benchmark::kMicrosecond);

/// The yardstick of CullAndBuild.
static void PlainSpheresAndSort(benchmark::State& state)
{
    Rig rig;
    std::vector<Vec3> centers(50000);
    for (Vec3& center : centers) center = Vec3(0, 0, 300) + rig.RandomVector(140);
    const Volume frustum = *lens.GetFrustum(Mat4());
    for (auto _ : state)
    {
        std::vector<uint64_t> keys;
        // The mesh number takes the upper half of the key and the depth the lower half, so sorting
        // groups by mesh and then orders from near to far. The bits of positive floats sort like
        // the numbers themselves, and the depths here are positive. Sphere 53 gets mesh 3.
        for (uint64_t n = 0; n < centers.size(); n++)
            if (frustum.IntersectsSphere(centers[n], 1))
                keys.push_back(n % 50 << 32 | std::bit_cast<uint32_t>(centers[n].z));
        std::ranges::sort(keys);
        benchmark::DoNotOptimize(keys.data());
    }
}
BENCHMARK(PlainSpheresAndSort)->Unit(benchmark::kMicrosecond);

/// 50,000 take at most 4 times the yardstick, and at most twice the allocations of 5,000.
static void CullAndBuild(benchmark::State& state)
{
    Field field;
    field.AddModelsInView(state.range());
    state.counters["instances"] = field.Cull()->stats.instances;
    // Taken after the first pass, so that only the repeated ones count. The average below is a
    // whole number: less than one allocation per pass shows as 0.
    const int64_t before = allocations;
    for (auto _ : state) field.Cull();
    state.counters["allocations"] = static_cast<double>((allocations - before) / state.iterations());
}
BENCHMARK(CullAndBuild)->Arg(5000)->Arg(50000)->Unit(benchmark::kMicrosecond);

/// The yardstick of AssignLights: each light against the box of each cell.
static void PlainLightsAgainstCells(benchmark::State& state)
{
    Field field;
    field.AddLamps(0);
    const auto& camera = static_cast<const CullingCamera&>(*field.camera->culling);
    // Maps a cell corner in the grid of 16 by 8 by 24 to world space. The root undoes the warp
    // that spaces the depth slices unevenly.
    const auto corner = [&camera](int x, int y, int z)
    { return camera.Unproject(Vec3(x / 16.0f, y / 8.0f, std::pow(z / 24.0f, 1 / LightGrid::DEPTH_WARP))); };
    std::vector<Aabb> cells;
    for (int n = 0; n < LightGrid::CELLS; n++)
    {
        // Splits the index with x running fastest: cell 300 is x 12, y 2, z 2, as 2 * 128 + 2 * 16
        // + 12 = 300.
        const int x = n % 16, y = n / 16 % 8, z = n / 128;
        Aabb& box = cells.emplace_back(corner(x, y, z), corner(x, y, z));
        // The bits of c choose the other seven corners: 6 means the same x, but the next y and z.
        // The box starts from corner 0.
        for (int c = 1; c < 8; c++) box.Merge(corner(x + c % 2, y + c / 2 % 2, z + c / 4));
    }
    for (auto _ : state)
    {
        std::vector<uint32_t> hits;
        for (const auto& lamp : field.lamps)
        {
            const Vec3 center = lamp->matrix.GetTranslation();
            for (uint32_t n = 0; n < cells.size(); n++)
            {
                // The way from the lamp to the nearest point of the box, zero when the lamp is
                // inside. Comparing its square with 4 tests the range of 2.
                const Vec3 gap = Min(Max(center, cells[n].min), cells[n].max) - center;
                if (gap.Dot(gap) <= 4) hits.push_back(n);
            }
        }
        benchmark::DoNotOptimize(hits.data());
    }
}
BENCHMARK(PlainLightsAgainstCells)->Unit(benchmark::kMicrosecond);

/// At most a fifth of the yardstick.
static void AssignLights(benchmark::State& state)
{
    Field field;
    field.AddLamps(0);
    for (auto _ : state) benchmark::DoNotOptimize(AssignLamps(field));
}
BENCHMARK(AssignLights)->Unit(benchmark::kMicrosecond);

/// 500 lights, of which 50 ask for their shadows. As one step at most 1.2 times as slow as its parts alone.
static void LightsWithShadows(benchmark::State& state, bool step)
{
    Field field;
    field.AddModels(2000, Vec3(0, 0, 60), 28);
    for (const auto& model : field.models) model->SetRenderLayers(2); // casters only
    field.AddLamps(50);
    for (const auto& lamp : field.lamps) lamp->SetRenderLayers(3);
    // These are the same 50 lamps that were made with shadows.
    for (int n = 0; n < 50; n++) field.lamps[n]->InvalidateShadow();
    field.Cull(); // the frame number stays, so the requests do too
    for (auto _ : state)
    {
        // The whole pass fills its own list. For the parts alone an empty one is made, which the
        // casters of each lamp are then added to.
        auto list = step ? field.world->culling->Cull(field.buffer) : std::make_shared<VisibilityList>();
        if (!step) benchmark::DoNotOptimize(AssignLamps(field));
        for (int n = 0; n < 50 && !step; n++) field.GetTwin(n).CullCasters(*field.world->culling, *list);
        // Reported for both variants, to show whether they did the same number of views.
        state.counters["views"] = static_cast<double>(list->cameras.size());
    }
}
BENCHMARK_CAPTURE(LightsWithShadows, parts, false)->Unit(benchmark::kMicrosecond);
BENCHMARK_CAPTURE(LightsWithShadows, step, true)->Unit(benchmark::kMicrosecond);
