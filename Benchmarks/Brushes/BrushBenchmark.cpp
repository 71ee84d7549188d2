/*
 * Measures convex hulls, brushes and map loading, mostly through Compare, which runs the engine's
 * way first, then the yardstick, then an untimed clean-up. Some yardsticks are simpler code for
 * the same job, others the same call on a tenth of the size, where the ratio shows how the cost
 * grows. The header that replaces the global operator new lets the frustum benchmark count
 * allocations too.
 */
#include "Benchmarks/Allocations.h"
#include "Benchmarks/Compare.h"
#include "Brushes/Brush.h"
#include "Files/System.h"
#include "Math/Math.h"
#include "Models/Primitives.h"
#include "Models/Model.h"
#include "Physics/Collider.h"
#include "World/Scenes/Scene.h"
#include "World/World.h"

#include <nlohmann/json.hpp>

#include <filesystem>
#include <fstream>
#include <random>

namespace
{

using namespace Corvane;
using Entities = std::vector<std::shared_ptr<Entity>>;

void FrustumAgainstBoxes(benchmark::State& state)
{
    const auto frustum = Core::CreateBoxConvexHull(2, 2, 2);
    const Mat4 view(Vec3(), Vec3(10, 30, 0), Vec3(1));
    // Turns the box into a view frustum: corners with a negative z move to depth 0.1, the others
    // to 500. So (1, 1, -1) becomes (0.1, 0.056, 0.1) and (1, 1, 1) becomes (500, 280, 500),
    // before the view matrix places them.
    for (Vec3& corner : frustum->vertices)
        corner = view * (Vec3(corner.x, corner.y * 0.56f, 1) * (corner.z < 0 ? 0.1f : 500));
    // Has to follow the change of the corners and precede the reading of the face planes below.
    frustum->Update();
    std::vector<Plane> planes;
    for (const auto& face : frustum->faces) planes.push_back(face->plane);

    // Seeded by default, so that each run tests the same boxes.
    std::mt19937 engine;
    std::uniform_real_distribution<float> place(-500, 500), size(0.5f, 10);
    std::vector<Aabb> boxes(100000);
    for (Aabb& box : boxes)
    {
        const Vec3 center{ place(engine), place(engine) / 10, place(engine) };
        box = Aabb(center - size(engine), center + size(engine));
    }
    const auto inhull = [&](const Aabb& box) { return frustum->IntersectsAabb(box); };
    // Takes the corner of the box that lies furthest back along the plane's normal. If even that
    // one is in front of the plane, the whole box is outside. For a normal with positive x that
    // corner has min.x.
    const auto inplanes = [&](const Aabb& box)
    {
        for (const Plane& p : planes)
            if (p.DistanceToPoint(p.x > 0 ? box.min.x : box.max.x, p.y > 0 ? box.min.y : box.max.y,
                                  p.z > 0 ? box.min.z : box.max.z) > 0)
                return false;
        return true;
    };
    Compare(
        state, 3, [&] { benchmark::DoNotOptimize(std::ranges::count_if(boxes, inhull)); },
        [&] { benchmark::DoNotOptimize(std::ranges::count_if(boxes, inplanes)); });

    const auto other = Core::CreateConeConvexHull(300, 300, 300, 8);
    // Read after the second hull is made, so that only the queries count. Joining the results with
    // + runs all of them, where || would stop at the first hit.
    const int64_t before = allocations;
    PickInfo pick;
    for (const Aabb& box : boxes)
        benchmark::DoNotOptimize(inhull(box) + frustum->ContainsAabb(box) + frustum->IntersectsLine(box.min, box.max) +
                                 frustum->Pick(box.min, box.max, pick) + frustum->IntersectsPlane(planes[0]));
    benchmark::DoNotOptimize(frustum->IntersectsHull(other, 0.01f));
    state.counters["allocations"] = static_cast<double>(allocations - before);
}

void EdgesOfTenTimesTheFaces(benchmark::State& state)
{
    // With the two caps these have 2,000 and 200 faces. Linear work gives a ratio near 10,
    // quadratic work one near 100.
    const auto large = Core::CreateCylinderConvexHull(9, 1, 9, 1998),
               small = Core::CreateCylinderConvexHull(9, 1, 9, 198);
    Compare(
        state, 15, [&] { large->BuildEdges(); }, [&] { small->BuildEdges(); });
}

void BoxBrushAgainstBoxModel(benchmark::State& state)
{
    const auto world = CreateWorld();
    const std::vector<Vec3> corners = Core::CreateBoxConvexHull(1, 1, 1)->vertices;
    Entities made;
    const auto brushes = [&]
    {
        for (int i = 0; i < 1000; i++) made.push_back(CreateBoxBrush(world));
    };
    const auto models = [&]
    {
        for (int i = 0; i < 1000; i++) made.push_back(CreateBox(world)), CreateConvexHullCollider(corners);
    };
    Compare(state, 3, brushes, models, [&] { made.clear(); });
}

void TenTimesTheBoxBrushes(benchmark::State& state)
{
    const auto world = CreateWorld();
    Entities made;
    const auto make = [&](int count)
    {
        for (int i = 0; i < count; i++) made.push_back(CreateBoxBrush(world));
    };
    // Linear cost gives about 10. The small batch is made while the large one still exists, as the
    // list is cleared only after both.
    Compare(
        state, 12, [&] { make(10000); }, [&] { make(1000); }, [&] { made.clear(); });
}

void SliceAgainstBuildingTheParts(benchmark::State& state)
{
    const auto whole = CreateBoxBrush(nullptr, 2, 2, 2);
    std::vector<std::shared_ptr<Brush>> parts(1000);
    // Gives each round new, empty brushes. Compare tidies after a round, so the first round needs
    // the separate call below.
    const auto renew = [&] { std::ranges::generate(parts, [] { return CreateBrush(nullptr); }); };
    const auto slice = [&]
    {
        // 500 slices fill the 1,000 parts, two at a time. The yardstick then builds these same
        // parts, so it must run after the slices.
        for (size_t i = 0; i < parts.size(); i += 2)
            whole->Slice(Plane(0.48f, 0.6f, 0.64f, 0.1f), parts[i], parts[i + 1]);
    };
    const auto build = [&]
    {
        for (const auto& part : parts) part->Build();
    };
    renew();
    Compare(state, 1.5, slice, build, renew);
}

void LoadMapAgainstParsingAndColliders(benchmark::State& state)
{
    constexpr int COUNT = 10000;
    const std::filesystem::path path = std::filesystem::temp_directory_path() / (std::string(Uuid()) + ".map");
    auto scene = CreateScene();
    for (int i = 0; i < COUNT; i++)
    {
        scene->AddEntity(CreateBoxBrush(nullptr));
        // A grid of 100 by 100 with a spacing of 2: brush 205 stands at x 10, z 4.
        scene->entities.back()->SetPosition(i % 100 * 2, 0, i / 100 * 2);
    }
    scene->Save(WString(path.string()));
    scene = nullptr;
    std::string text;
    // JSON text holds no raw null character, so this reads the whole file in one go.
    std::getline(std::ifstream(path), text, '\0');

    const auto world = CreateWorld();
    const std::vector<Vec3> corners = Core::CreateBoxConvexHull(1, 1, 1)->vertices;
    const auto yardstick = [&]
    {
        const nlohmann::json document = nlohmann::json::parse(text);
        for (int i = 0; i < COUNT; i++) CreateConvexHullCollider(corners);
    };
    // The clean-up drops the loaded scene, so that each load starts without the brushes of the
    // last one.
    Compare(
        state, 3, [&] { scene = LoadMap(world, WString(path.string())); }, yardstick, [&] { scene = nullptr; });
    std::filesystem::remove(path);
}

BENCHMARK(FrustumAgainstBoxes)->Iterations(30);
BENCHMARK(EdgesOfTenTimesTheFaces)->Iterations(100);
BENCHMARK(BoxBrushAgainstBoxModel)->Iterations(5);
BENCHMARK(TenTimesTheBoxBrushes)->Iterations(3);
BENCHMARK(SliceAgainstBuildingTheParts)->Iterations(10);
BENCHMARK(LoadMapAgainstParsingAndColliders)->Iterations(2);

}
