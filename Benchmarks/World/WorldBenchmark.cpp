/*
 * Measures how the world scales: frames with many resting entities, rendering, physics results,
 * animation poses, spatial queries, and what remains after many worlds are gone. Most of it builds
 * on Field, a world of scattered boxes with a tiny render target. Work of the engine is timed
 * beside a simpler job or a smaller world in the same loop, and the quotient goes into a counter,
 * so that the result depends less on the machine. The limits stand above the functions and are not
 * checked here.
 */
#include "Benchmarks/Compare.h"
#include "Core/Timer.h"
#include "Entities/Lights/PointLight.h"
#include "Entities/Pivot.h"
#include "Files/System.h"
#include "Graphics/Materials/TextureBuffer.h"
#include "Rendering/Statistics.h"
#include "Tests/World/Dancer.h"
#include "World/World.h"

#include <malloc.h>

#include <filesystem>
#include <random>

using namespace Corvane;

// The times that matter are the main thread's: see the CPU column and the counters.

namespace
{

constexpr int UNPACED = 1000000;

/// Boxes without bodies, scattered over a square kilometre.
struct Field
{
    explicit Field(int count)
    {
        // Belongs to no world. It is only the pattern from which the boxes are instantiated.
        const auto model = CreateModel(nullptr);
        model->AddMesh(CreateBox(nullptr)->GetMesh(0));
        model->UpdateBounds();
        model->SetShadows(true);
        model->SetPickMode(PICK_MESH);
        while (std::ssize(boxes) < count) boxes.emplace_back(model->Instantiate(world))->SetPosition(Place());
        // The first frame deals with all the new entities, so it is done before anything is timed.
        Frame();
    }

    // Up to 500 from the middle along x and z, and at heights from 0 to 40.
    Vec3 Place() { return Vec3(Number(500), 20 + Number(20), Number(500)); }
    float Number(float range) { return std::uniform_real_distribution<float>(-range, range)(random); }

    void Frame()
    {
        world->Update(UNPACED);
        world->Render(target);
    }

    /// To and fro, a little in each call.
    void Move(int count)
    {
        // The direction turns after every 50 calls. A box gets about 5 units away on each axis and
        // is back after 100 calls, so the field keeps its spread however long it runs.
        const float way = moves++ / 50 % 2 ? -0.1f : 0.1f;
        // Moves the first boxes of the list; the count must not exceed their number.
        for (int i = 0; i < count; i++) boxes[i]->SetPosition(boxes[i]->position + Vec3(way, 0, way));
    }

    // Not seeded, so each field draws the same sequence: runs can be compared, and the boxes of
    // two fields start at the same places.
    std::mt19937 random;
    // Above the boxes, because members go in reverse order: the field lets go of its boxes before
    // its world.
    std::shared_ptr<World> world = CreateWorld();
    std::shared_ptr<Framebuffer> target = CreateTextureBuffer(8, 8);
    std::vector<std::shared_ptr<Entity>> boxes;
    int moves = 0;
};

}

/// At most 1.5.
static void TenTimesTheRestingEntities(benchmark::State& state)
{
    // With 1000 boxes moving in each, 10000 rest in the one and 100000 in the other.
    Field few(11000), many(101000);
    double times[2] = {};
    for (auto _ : state)
    {
        for (Field* field : { &few, &many })
        {
            field->Move(1000);
            // The comparison serves as index: 0 for few, 1 for many. The moves before it are off
            // the clock.
            times[field == &many] += Time([&] { field->Frame(); });
        }
    }
    state.counters["ratio"] = times[1] / times[0];
}
BENCHMARK(TenTimesTheRestingEntities)->Unit(benchmark::kMillisecond)->Iterations(300);

/// At most 4.
static void RenderAgainstTheMoves(benchmark::State& state)
{
    Field field(10000);
    std::vector<std::shared_ptr<Light>> lights;
    while (lights.size() < 100) lights.emplace_back(CreatePointLight(field.world, 10))->SetPosition(field.Place());
    double moving = 0, rendering = 0;
    for (auto _ : state)
    {
        // The yardstick: setting the position of each of the 10000 boxes once. The frame after it
        // has to take in all those moves.
        moving += Time([&] { field.Move(10000); });
        rendering += Time([&] { field.Frame(); });
    }
    state.counters["ratio"] = rendering / moving;
}
BENCHMARK(RenderAgainstTheMoves)->Unit(benchmark::kMillisecond)->Iterations(100);

/// At most 2.
static void BodyResultsAgainstSetMatrix(benchmark::State& state)
{
    Field bodies(5000), plain(5000);
    // One collider for all bodies, so that they differ in their place only.
    const auto shape = CreateBox(nullptr)->GetCollider();
    for (const auto& box : bodies.boxes)
    {
        box->SetCollider(shape);
        box->SetMass(1);
    }
    // Takes in the new bodies before the clock starts.
    bodies.world->Update();
    double applying = 0, setting = 0;
    for (auto _ : state)
    {
        applying += Time([&] { bodies.world->Update(); });
        setting += Time(
            [&]
            {
                // Gives the boxes without bodies the matrices that the physics has just produced,
                // so both sides bring the same results to the same number of entities.
                for (size_t i = 0; i < plain.boxes.size(); i++) plain.boxes[i]->SetMatrix(bodies.boxes[i]->matrix);
            });
    }
    state.counters["ratio"] = applying / setting;
}
BENCHMARK(BodyResultsAgainstSetMatrix)->Unit(benchmark::kMillisecond)->Iterations(60);

/// At most 0.5.
static void ReceivingPosesAgainstTheirStep(benchmark::State& state)
{
    Field field(0);
    std::vector<Dancer> dancers;
    World::SkeletonList seen;
    while (dancers.size() < 1000)
    {
        const auto model = dancers.emplace_back(field.world, 60).model;
        model->Animate(0, 1, 0);
        seen.push_back(model->skeleton->animskeleton);
    }
    // The list is set once and names all 1000 skeletons; the field itself has no boxes.
    field.world->SetAnimatedSkeletons(seen);
    double receiving = 0, stepping = 0;
    for (auto _ : state)
    {
        field.world->animationstats = {}; // one worker
        // Off the clock, as only the receiving is the main thread's part that counts here.
        field.world->Render(field.target);
        receiving += Time([&] { field.world->ReceiveAnimationData(); });
        // Brings the world's own figure to seconds, in which Time measures.
        stepping += field.world->animationstats.smoothedtime / 1000;
    }
    state.counters["ratio"] = receiving / stepping;
}
BENCHMARK(ReceivingPosesAgainstTheirStep)->Unit(benchmark::kMillisecond)->Iterations(60);

/// Both at least 20.
static void QueriesAgainstAPlainLoop(benchmark::State& state)
{
    constexpr int QUERIES = 50;

    Field field(100000);
    std::vector<Aabb> bounds;
    // Taken once, as nothing moves afterwards. The plain loops get a compact array to run over,
    // which makes them a strong rival.
    for (const auto& box : field.boxes) bounds.push_back(box->GetBounds());
    double areas = 0, arealoops = 0, picks = 0, pickloops = 0;
    for (auto _ : state)
    {
        std::vector<Aabb> places;
        for (int i = 0; i < QUERIES; i++)
        {
            const Vec3 corner = field.Place();
            // A cube with edges of 5 for the area query. The pick goes along its diagonal, about
            // 8.7 long. All four timings of a pass share these places.
            places.emplace_back(corner, corner + Vec3(5));
        }
        const auto ask = [&](auto query) {
            // One timing spans all 50 places, since a single query would be too short for the
            // clock. The results are handed to DoNotOptimize, or the compiler might drop the work.
            return Time([&] { std::ranges::for_each(places, [&](auto& at) { benchmark::DoNotOptimize(query(at)); }); });
        };
        // Tests every box, so one timing of a loop makes 50 * 100000 = 5 million tests.
        const auto count = [&](auto test) { return std::ranges::count_if(bounds, test); };

        areas += ask([&](const Aabb& at) { return field.world->GetEntitiesInArea(at.min, at.max).size(); });
        picks += ask([&](const Aabb& at) { return field.world->Pick(at.min, at.max, 0, true).success; });
        arealoops += ask([&](const Aabb& at) { return count([&](auto& box) { return box.IntersectsAabb(at); }); });
        pickloops +=
            ask([&](const Aabb& at) { return count([&](auto& box) { return box.IntersectsLine(at.min, at.max); }); });
    }
    // The loop is on top here, so a larger number is better: 20 means that the world answers
    // twenty times as fast.
    state.counters["area"] = arealoops / areas;
    state.counters["pick"] = pickloops / picks;
}
BENCHMARK(QueriesAgainstAPlainLoop)->Unit(benchmark::kMillisecond)->Iterations(10);

/// After 1000 worlds against after 100: at most 1.1 times the memory, and no more threads.
static void ManyWorlds(benchmark::State& state)
{
    // Outlives the others, so that there is a world to run frames with while the workers catch up.
    Field lasting(0);
    const auto live = [&](int worlds)
    {
        for (int i = 0; i < worlds; i++)
        {
            // Gone at the end of each turn, together with its bodies, after a single frame.
            Field field(0);
            while (field.boxes.size() < 100)
            {
                field.boxes.push_back(CreateBox(field.world));
                field.boxes.back()->SetPosition(field.Place());
                field.boxes.back()->SetMass(1);
            }
            field.Frame();
        }
        for (const uint64_t end = Millisecs() + 1000; Millisecs() < end; Sleep(10)) lasting.Frame(); // workers catch up
        // Linux keeps one entry in this folder for each thread of the process.
        const auto threads = std::ranges::distance(std::filesystem::directory_iterator("/proc/self/task"));
        return std::pair<double, double>(mallinfo2().uordblks + mallinfo2().hblkhd, threads);
    };
    for (auto _ : state)
    {
        // The second count comes on top of the first, which makes 1000 worlds. The calls must stay
        // in this order.
        const auto before = live(100), after = live(900);
        state.counters["memory"] = after.first / before.first;
        state.counters["threads"] = after.second - before.second;
    }
}
// A second pass would compare a process that has already seen 1000 worlds.
BENCHMARK(ManyWorlds)->Unit(benchmark::kMillisecond)->Iterations(1);
