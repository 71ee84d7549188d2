/*
 * Measures moving, copying and destroying entities, updating Lua components and collecting
 * garbage. Most benchmarks use Compare, with yardsticks that are plain GLM code, bare Lua calls or
 * a smaller hierarchy handled more often. Moves leave entries in queues that a frame would empty,
 * so EndFrame stands in for the frame between rounds, outside the timing. The last benchmark
 * leaves it out on purpose, to see how much memory piles up between two frames.
 */
#include "Benchmarks/Compare.h"
#include "Core/GameEngine.h"
#include "Entities/LuaComponent.h"
#include "Entities/Pivot.h"
#include "Rendering/OpenGL/RenderingThreadManager.h"
#include "Scripting/Binding/LuaConvert.h"
#include "Scripting/VirtualMachine.h"
#include "World/World.h"

#include <glm/gtc/quaternion.hpp>

#include <malloc.h>

namespace
{

using namespace Corvane;
using Entities = std::vector<std::shared_ptr<Entity>>;

Entities MakePivots(const std::shared_ptr<World>& world, int count)
{
    Entities pivots;
    for (int i = 0; i < count; i++) pivots.push_back(CreatePivot(world));
    return pivots;
}

/// What a frame does with the queues, without drawing.
void EndFrame(World& world)
{
    // Entities that moved send their render updates while the queue is drained, and Submit then
    // passes on what was recorded. The order therefore matters, and without these steps each round
    // would start with the leftovers of the one before.
    world.UpdateOctree();
    world.transformqueue.Drain([](const auto& entity) { entity->SendRenderUpdate(); });
    GameEngine::Get()->renderingmanager->Submit();
}

/// What a move comes to without an engine around it.
struct PlainThing
{
    void SetPosition(const glm::vec3& position)
    {
        matrix = glm::scale(glm::translate(glm::mat4(1), position) * glm::mat4_cast(rotation), scale);
        min = max = position;
        // Finds the box around the rotated local box without visiting its eight corners: per axis,
        // the smaller product goes to min and the larger to max. A column of (2, 0, 0) with local
        // bounds of -1 and 1 adds -2 and 2 to x.
        for (int axis = 0; axis < 3; axis++)
        {
            const glm::vec3 a(matrix[axis] * localmin[axis]), b(matrix[axis] * localmax[axis]);
            min += glm::min(a, b);
            max += glm::max(a, b);
        }
    }

    glm::vec3 scale{ 1 }, localmin{ 0 }, localmax{ 0 }, min, max;
    glm::quat rotation{ 1, 0, 0, 0 };
    glm::mat4 matrix;
};

// With a step of 0 the pivots get the position they already have, so the limit of 0.8 asks for a
// cheap way out. A step of 1 makes each call a real move, with a limit of 8.
void MovesAgainstGlm(benchmark::State& state, float step, double limit)
{
    constexpr int COUNT = 100000;

    const auto world = CreateWorld();
    const Entities pivots = MakePivots(world, COUNT);
    std::vector<PlainThing> things(COUNT);
    float x = 0;
    const auto engine = [&]
    {
        x += step;
        for (const auto& pivot : pivots) pivot->SetPosition(x, 0, 0);
    };
    const auto plain = [&]
    {
        for (PlainThing& thing : things) thing.SetPosition({ x, 0, 0 });
        // Makes the compiler assume that the results are read, so that it can't drop the loop.
        benchmark::ClobberMemory();
    };
    Compare(state, limit, engine, plain, [&] { EndFrame(*world); });
}

BENCHMARK_CAPTURE(MovesAgainstGlm, changed, 1, 8)->Iterations(20);
BENCHMARK_CAPTURE(MovesAgainstGlm, unchanged, 0, 0.8)->Iterations(20);

// A hierarchy of 10,000 once against one of 1,000 ten times, for a wide parent and for chains 100 deep.

constexpr int SMALL = 1000, TIMES = 10;
// Both sides handle 10,000 entities in total, so linear work gives a ratio near 1 and quadratic
// work one near 10. The limit is 1.5.
constexpr double LINEAR = 15.0 / TIMES;

// Each time the index reaches a multiple of depth, a new chain starts at the root. Depth 1 puts
// all kids directly below it, while 10,000 kids at depth 100 form 100 chains. Depth must be at
// least 1. The first kid always takes the root, so last is never used while null.
std::shared_ptr<Entity> MakeHierarchy(const std::shared_ptr<World>& world, int count, int depth)
{
    const std::shared_ptr<Entity> root = CreatePivot(world);
    std::shared_ptr<Entity> last;
    for (int i = 0; i < count; i++)
    {
        const auto kid = CreatePivot(world);
        kid->SetPosition(0.1f, 0, 0);
        kid->SetParent(i % depth == 0 ? root : last, false);
        last = kid;
    }
    return root;
}

struct Hierarchies
{
    explicit Hierarchies(const benchmark::State& state)
        : large(MakeHierarchy(world, TIMES * SMALL, state.range(0))), small(MakeHierarchy(world, SMALL, state.range(0)))
    {
    }

    void CopyLarge() { largecopy = large->Copy(); }
    // Only fills up to ten copies, so a second call does nothing until the list has been cleared.
    void CopySmall()
    {
        while (smallcopies.size() < TIMES) smallcopies.push_back(small->Copy());
    }

    // Must stay declared before the hierarchies, whose initialisers already use it.
    std::shared_ptr<World> world = CreateWorld();
    std::shared_ptr<Entity> large, small, largecopy;
    Entities smallcopies;
};

void MovingAHierarchy(benchmark::State& state)
{
    const Hierarchies scene(state);
    const auto move = [](Entity& root, int times)
    {
        for (int i = 0; i < times; i++)
        {
            root.Translate(0.01f, 0, 0);
            // Asking for the bounds after each move keeps their recalculation in the measured
            // time, even if it is put off until needed.
            benchmark::DoNotOptimize(root.GetBounds(BOUNDS_RECURSIVE));
        }
    };
    Compare(
        state, LINEAR, [&] { move(*scene.large, 1); }, [&] { move(*scene.small, TIMES); });
}

void CopyingAHierarchy(benchmark::State& state)
{
    Hierarchies scene(state);
    const auto tidy = [&]
    {
        scene.largecopy = nullptr;
        scene.smallcopies.clear();
        EndFrame(*scene.world);
    };
    Compare(
        state, LINEAR, [&] { scene.CopyLarge(); }, [&] { scene.CopySmall(); }, tidy);
}

void DestroyingAHierarchy(benchmark::State& state)
{
    Hierarchies scene(state);
    const auto refill = [&]
    {
        scene.CopyLarge();
        scene.CopySmall();
        EndFrame(*scene.world);
    };
    // The timed parts destroy the copies, so the first round needs a set as well. Later ones come
    // from Compare's clean-up.
    refill();
    Compare(
        state, LINEAR, [&] { scene.largecopy = nullptr; }, [&] { scene.smallcopies.clear(); }, refill);
}

BENCHMARK(MovingAHierarchy)->ArgName("depth")->Arg(1)->Arg(100)->Iterations(100);
BENCHMARK(CopyingAHierarchy)->ArgName("depth")->Arg(1)->Arg(100)->Iterations(10);
BENCHMARK(DestroyingAHierarchy)->ArgName("depth")->Arg(1)->Arg(100)->Iterations(10);

// Throws if the code returns no value.
LuaObject Evaluate(const char* code)
{
    std::vector<LuaObject> results;
    ExecuteString(code, &results);
    return results.at(0);
}

/// A world's update of 10,000 components against a bare loop over their functions.
void ComponentsAgainstPcall(benchmark::State& state, const char* code, double limit)
{
    const auto world = CreateWorld();
    const Entities pivots = MakePivots(world, 10000);
    lua_State* L = GetLuaState();
    std::vector<std::pair<LuaObject, LuaObject>> calls;
    for (const auto& pivot : pivots)
    {
        // The code runs anew for each pivot, so that each component gets its own table.
        const auto component = pivot->AddComponent(Evaluate(code));
        // Looked up in advance, so that the bare loop pays only for two pushes and the call.
        calls.emplace_back(component->GetField("Update"), component->GetScriptValue(L));
    }
    const auto bare = [&]
    {
        for (const auto& [function, self] : calls)
        {
            function.Push(L);
            self.Push(L);
            lua_pcall(L, 1, 0, 0);
        }
    };
    Compare(
        state, limit, [&] { world->Update(); }, bare);
}

constexpr const char* BUSY = "return { count = 0, Update = function(self) self.count = self.count + 1 end }";
constexpr const char* EMPTY = "return { Update = function(self) end }";
// The bare loop still makes all 10,000 calls. Staying within 0.03 of it means that the world must
// stop calling an Update that has returned false.
constexpr const char* IDLE = "return { Update = function(self) return false end }";

BENCHMARK_CAPTURE(ComponentsAgainstPcall, counting, BUSY, 3)->Iterations(50);
BENCHMARK_CAPTURE(ComponentsAgainstPcall, empty, EMPTY, 3)->Iterations(50);
BENCHMARK_CAPTURE(ComponentsAgainstPcall, idle, IDLE, 0.03)->Iterations(50);

// `collectgarbage()` looks through engine objects, after Lua's own collection.

void CollectionAgainstLua(benchmark::State& state, const char* code, double limit)
{
    lua_State* L = GetLuaState();
    // Turns a Lua error into an exception, and otherwise empties the stack for the next piece of
    // code.
    const auto run = [L](const char* text)
    {
        if (luaL_dostring(L, text) != LUA_OK) throw std::runtime_error(lua_tostring(L, -1));
        lua_settop(L, 0);
    };
    // Both are global variables, so that they outlive this chunk and later ones can use them.
    run("world, held = CreateWorld(), {} for i = 1, 20000 do held[i] = CreatePivot(world) end");
    run(code);
    Compare(
        state, limit, [&] { run("collectgarbage()"); }, [L] { lua_gc(L, LUA_GCCOLLECT); });
    // Lets go of the 20,000 pivots, so that they don't weigh on the next benchmark.
    run("world, held = nil collectgarbage()");
}

// Links the pivots into a ring, as number 20,000 points back to number 1. Each also holds a
// function that refers to the pivot itself, so the collection has cycles to follow.
constexpr const char* KNOWN =
    "for i, e in ipairs(held) do e.next = held[i % 20000 + 1] e.Use = function() return e end end";

BENCHMARK_CAPTURE(CollectionAgainstLua, plain, "", 10)->Iterations(10)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(CollectionAgainstLua, known, KNOWN, 10)->Iterations(10)->Unit(benchmark::kMillisecond);

// Between two frames a million moves leave at most twice as much memory in use as a thousand.

void Moves_Memory(benchmark::State& state)
{
    const auto used = [] { return static_cast<double>(mallinfo2().uordblks + mallinfo2().hblkhd); };
    const auto world = CreateWorld();
    const Entities pivots = MakePivots(world, 1000);
    for (auto _ : state)
    {
        const double before = used();
        // The same 1,000 pivots move again and again, a thousand times each for a million moves.
        // Memory stays level only if repeated moves of one entity don't pile up.
        for (int i = 0; i < state.range(0); i++) pivots[i % pivots.size()]->SetPosition(i, 1, 0);
        state.counters["added bytes"] = used() - before;
    }
}

// One iteration only, since a second would start with the queues already filled by the first.
BENCHMARK(Moves_Memory)->Arg(1000)->Arg(1000000)->Iterations(1)->Unit(benchmark::kMillisecond);

}
