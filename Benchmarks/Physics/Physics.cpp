/*
 * Measures the physics through a series of scenes, each of which is timed in two variants or
 * against Bullet used directly. Yard holds a world with a floor, and keeps its bodies alive
 * through its list of entities, so that scenes remove bodies by dropping them from it. Most scenes
 * take a few uncounted steps first, then hand the mean time of the next ones to Report, together
 * with a reference and the limit for their ratio.
 */
#include "Entities/PickInfo.h"
#include "Entities/Pivot.h"
#include "Math/Math.h"
#include "Models/Mesh.h"
#include "Physics/Collider.h"
#include "Physics/Joint.h"
#include "Physics/MeshCollider.h"
#include "World/World.h"

#include <benchmark/benchmark.h>
#include <btBulletDynamicsCommon.h>

#include <algorithm>
#include <ctime>
#include <malloc.h>
#include <numeric>
#include <random>

using namespace Corvane;

namespace
{

/// Of all threads, in milliseconds.
template<class Work>
double Time(Work work, int repeats = 1)
{
    const std::clock_t start = std::clock();
    for (int n = 0; n < repeats; ++n) work();
    return (std::clock() - start) * 1000.0 / CLOCKS_PER_SEC / repeats;
}

void Report(benchmark::State& state, double measured, double reference, double limit)
{
    // Replaces the counters as a whole, so a later iteration would overwrite an earlier one.
    state.counters = {
        { "measured", measured }, { "reference", reference }, { "ratio", measured / reference }, { "limit", limit }
    };
}

struct Yard
{
    // Its top lies at 0. The floor is the first entity, and TimeFreeing relies on that.
    Yard() { Add(CreateBoxCollider(400, 1, 400), 0, { 0, -0.5f, 0 }); }

    std::shared_ptr<Entity> Add(const std::shared_ptr<Collider>& collider, float mass, const Vec3& position)
    {
        const std::shared_ptr<Entity> entity = entities.emplace_back(CreatePivot(world));
        entity->SetPosition(position);
        entity->SetCollisionType(COLLISION_PROP);
        entity->SetCollider(collider);
        entity->SetMass(mass);
        return entity;
    }

    double Run(int steps)
    {
        // The mean of one step, not the sum.
        return Time([&] { world->Update(); }, steps);
    }

    std::vector<std::shared_ptr<Entity>> entities;
    std::shared_ptr<World> world = CreateWorld();
    std::shared_ptr<Collider> cube = CreateBoxCollider(1, 1, 1);
};

Vec3 InPile(int n)
{
    // Layers of 20 by 20 cubes with small gaps, so that they fall a little: cube 850 is in the
    // third layer, at (12, 2.8, 2.4).
    return { n % 20 * 1.2f, 0.6f + n / 400 * 1.1f, n / 20 % 20 * 1.2f };
}

Vec3 InGrid(int n, float y)
{
    // Rows of 100, 3 apart, from -150 on: number 250 comes to x 0 and z -144. Even 10,000 bodies
    // stay on the floor, which ends at 200.
    return { n % 100 * 3.f - 150, y, n / 100 * 3.f - 150 };
}

double TimeBarePile(int count, int steps)
{
    // Bullet takes half sizes, so these equal the floor and the cube of a Yard.
    btBoxShape floor({ 200, 0.5f, 200 }), cube({ 0.5f, 0.5f, 0.5f });
    // Declared before the world, so that it is destroyed after it: the world still goes through
    // its bodies at its end.
    std::vector<std::unique_ptr<btRigidBody>> bodies;
    btDefaultCollisionConfiguration configuration;
    btCollisionDispatcher dispatcher(&configuration);
    btDbvtBroadphase broadphase;
    // Without a solver given, Bullet makes one of its own.
    btDiscreteDynamicsWorld world(&dispatcher, &broadphase, nullptr, &configuration);
    world.setGravity({ 0, -20, 0 });
    world.getSolverInfo().m_solverMode |= SOLVER_USE_2_FRICTION_DIRECTIONS;
    world.getSolverInfo().m_splitImpulsePenetrationThreshold = -0.01f;
    const auto add = [&](btBoxShape& shape, float mass, const Vec3& position)
    {
        // A cube of side 1 has a sixth of its mass as inertia about each axis. For the floor both
        // are 0, which makes it static.
        btRigidBody& body =
            *bodies.emplace_back(std::make_unique<btRigidBody>(mass, nullptr, &shape, btVector3(1, 1, 1) * mass / 6));
        body.translate({ position.x, position.y, position.z });
        // Moving the body leaves this second transform behind at the origin.
        body.setInterpolationWorldTransform(body.getWorldTransform());
        body.setDamping(0.1f, 0.1f);
        body.setSleepingThresholds(0.05f, 0.05f);
        body.setFriction(std::sqrt(0.9f)); // Bullet multiplies those of a pair
        // By the same rule, two of these bodies meet with 0.4.
        body.setRestitution(std::sqrt(0.4f));
        world.addRigidBody(&body);
    };
    add(floor, 0, { 0, -0.5f, 0 });
    for (int n = 0; n < count; ++n) add(cube, 1, InPile(n));
    // With no substeps allowed, Bullet takes the given time as one step, so each call is exactly
    // one step.
    const auto step = [&] { world.stepSimulation(1 / 60.f, 0); };
    step();
    return Time(step, steps);
}

void FallingBoxesAgainstBullet(benchmark::State& state)
{
    const auto count = static_cast<int>(state.range(0));
    for (auto _ : state)
    {
        // The bare world is gone again before the yard is built.
        const double bare = TimeBarePile(count, 60);
        Yard yard;
        for (int n = 0; n < count; ++n) yard.Add(yard.cube, 1, InPile(n));
        yard.Run(2);
        Report(state, yard.Run(60), bare, 1.5);
    }
}

/// The longest step after a ball of a ton has struck cans that stand in layers between boards, against one while they
/// settle.
void StruckPileAgainstStanding(benchmark::State& state)
{
    const auto can = CreateCylinderCollider(0.12f, 0.35f), board = CreateBoxCollider(3, 0.05f, 3);
    for (auto _ : state)
    {
        Yard yard;
        float height = 0;
        // A layer is a can of 0.35 and a board of 0.05, hence 0.4. The cans stand 7 by 7, from
        // -1.2 to 1.2 each way. After eight layers the height is 3.2.
        for (int layer = 0; layer < 8; ++layer, height += 0.4f)
        {
            for (int n = 0; n < 49; ++n)
                yard.Add(can, 1, { n % 7 * 0.4f - 1.2f, height + 0.175f, n / 7 * 0.4f - 1.2f });
            yard.Add(board, 8, { 0, height + 0.375f, 0 });
        }
        yard.Run(5);
        const double standing = yard.Run(30);
        // The ball's underside starts 0.4 above the topmost board. At a speed of 12 it is there in
        // about a thirtieth of a second.
        yard.Add(CreateSphereCollider(0.6f), 1000, { 0, height + 1, 0 })->SetVelocity({ 0, -12, 0 });
        double longest = 0;
        // Step by step, because a mean would hide the one slow step after the blow.
        for (int step = 0; step < 60; ++step) longest = std::max(longest, yard.Run(1));
        Report(state, longest, standing, 7);
    }
}

/// With the argument 1, one body stays awake among the sleepers.
void SleepingAgainstAwake(benchmark::State& state)
{
    for (auto _ : state)
    {
        Yard yard;
        for (int n = 0; n < 10000; ++n) yard.Add(yard.cube, 1, InGrid(n, 0.5f));
        // The floor ends at 200, so this cube falls on and on and never comes to rest.
        if (state.range(0)) yard.Add(yard.cube, 1, { 300, 0, 0 });
        yard.Run(5);
        const double awake = yard.Run(30);
        // Time to fall asleep, which is not counted.
        yard.Run(120);
        Report(state, yard.Run(60), awake, 0.1);
    }
}

/// Of boxes that are all there at once while something moves, or come a hundred in a step. Only the newest stay.
double TimeRow(const std::vector<int>& places, bool atonce, size_t length)
{
    Yard yard;
    // Falls beside the floor, so that the world has something awake while the static boxes are
    // added.
    if (atonce) yard.Add(yard.cube, 1, { 300, 0, 0 });
    // The floor, and perhaps the falling cube, come before the row.
    const size_t first = yard.entities.size();
    double time = 0;
    for (size_t n = 0; n < places.size(); ++n)
    {
        yard.Add(yard.cube, 0, { places[n] * 2.f, 5, 0 });
        // Set to null instead of erased, so that the places of the others stay valid. With a
        // length of 4000, the box at n = 4000 pushes out the first one. With the full length this
        // never happens.
        if (n >= length) yard.entities[first + n - length] = nullptr;
        // For 16000 boxes this is 160 steps, whose times are added up.
        if (!atonce && n % 100 == 0) time += yard.Run(1);
    }
    // The mean of three more steps. When all come at once it is the whole result, and the adding
    // itself is not timed.
    return time + yard.Run(3);
}

/// Of boxes that are all in one collider.
double TimeParts(const std::vector<int>& places)
{
    Yard yard;
    const auto build = [&]
    {
        std::vector<std::shared_ptr<Collider>> parts;
        for (const int place : places) parts.push_back(CreateBoxCollider({ 1, 1, 1 }, { place * 2.f, 5, 0 }));
        yard.Add(CreateCompoundCollider(parts), 0, {});
        yard.Run(2);
    };
    // Covers the making of the parts, the compound and two steps with it.
    return Time(build);
}

/// All in one step, by turns from both ends too, over many steps, as a road that is taken away behind, in one collider.
void RowInOrderAgainstShuffled(benchmark::State& state)
{
    // The arguments 0 to 4 stand for the cases in the order above. The first two put in all boxes
    // before a step.
    const bool fromends = state.range(0) == 1, atonce = state.range(0) < 2;
    std::vector<int> row(16000);
    const size_t length = state.range(0) == 3 ? 4000 : row.size();
    std::iota(row.begin(), row.end(), 0);
    std::vector<int> shuffled = row;
    // The generator has its default seed, so the order is the same in each run.
    std::shuffle(shuffled.begin(), shuffled.end(), std::minstd_rand());
    // Gives 0, 15999, 1, 15998 and so on: for n = 3 it is 16000 - 1 - 1.
    for (int n = 0; fromends && n < std::ssize(row); ++n) row[n] = n % 2 ? std::ssize(row) - 1 - n / 2 : n / 2;
    const auto time = [&](const std::vector<int>& places)
    { return state.range(0) == 4 ? TimeParts(places) : TimeRow(places, atonce, length); };
    for (auto _ : state)
    {
        double ordered = INFINITY, mixed = INFINITY; // memory comes slowly at first
        for (int round = 0; round < 3; ++round)
        {
            ordered = std::min(ordered, time(row));
            mixed = std::min(mixed, time(shuffled));
        }
        // The shuffled row is the yardstick: a search tree that does not balance itself would
        // suffer from the sorted one.
        Report(state, ordered, mixed, 2);
    }
}

/// For each crate of a dense heap.
double TimeFreeing(int count)
{
    Yard yard;
    // Dividing brings the layers from 1.1 to about 0.96, so that cubes of height 1 press into each
    // other and have many contacts.
    for (int n = 0; n < count; ++n) yard.Add(yard.cube, 1, InPile(n) / 1.15f);
    yard.Run(3);
    // Leaves only the floor. The steps belong to the cost, as the world may do part of the
    // clearing there.
    return Time([&] { yard.entities.resize(1), yard.Run(2); }) / count;
}

void FreeingManyAgainstFew(benchmark::State& state)
{
    for (auto _ : state) Report(state, TimeFreeing(12000), TimeFreeing(2000), 3);
}

/// Of boxes that are shown, hidden and dropped.
double TimeCopies(float distance)
{
    Yard yard;
    // A distance of 0 puts all boxes in the same spot, and 1 leaves the grid as it is.
    for (int n = 0; n < 4000; ++n) yard.Add(yard.cube, 0, InGrid(n, 5) * distance);
    yard.Run(2);
    const auto sethidden = [&](bool hidden)
    {
        for (const auto& entity : yard.entities) entity->SetHidden(hidden);
        yard.Run(2);
    };
    // Clearing drops the floor as well, which matters to nobody by then.
    return Time([&] { sethidden(true), sethidden(false), yard.entities.clear(), yard.Run(2); });
}

void CopiesInOnePlaceAgainstSpread(benchmark::State& state)
{
    for (auto _ : state) Report(state, TimeCopies(0), TimeCopies(1), 3);
}

double TimeCrates(int doors)
{
    Yard yard;
    // Keeps the joints alive until the measurement is over.
    std::vector<std::shared_ptr<Joint>> hinges;
    for (int n = 0; n < doors; ++n)
        hinges.push_back(CreateHingeJoint(InGrid(n, 9), { 0, 1, 0 }, nullptr, yard.Add(yard.cube, 1, InGrid(n, 9))));
    yard.Run(120); // they sleep
    // On the ground below the doors, which hang at 9. The crates have just arrived, so they are
    // awake while they are timed.
    for (int n = 0; n < 2000; ++n) yard.Add(yard.cube, 1, InGrid(n, 0.5f));
    yard.Run(5);
    return yard.Run(20);
}

void CratesBesideClosedDoorsAgainstNone(benchmark::State& state)
{
    for (auto _ : state) Report(state, TimeCrates(2000), TimeCrates(0), 2);
}

double TimeCharacters(int boxes, bool inone)
{
    Yard yard;
    std::vector<std::shared_ptr<Collider>> parts;
    for (int n = 0; n < boxes; ++n)
        if (inone)
            parts.push_back(CreateBoxCollider({ 1, 1, 1 }, InGrid(n, 0.5f)));
        else
            yard.Add(yard.cube, 0, InGrid(n, 0.5f));
    if (inone) yard.Add(CreateCompoundCollider(parts), 0, {});
    for (int n = 0; n < 100; ++n)
    {
        // Halfway between two boxes of the first row. That row is there with 100 boxes and with
        // 10,000, so the players have much the same close surroundings in both.
        const auto player = yard.Add(nullptr, 70, InGrid(n, 0) + Vec3(1.5f, 0, 0));
        player->SetPhysicsMode(PHYSICS_PLAYER);
        player->SetCollisionType(COLLISION_PLAYER);
        player->SetInput(0, 2);
    }
    yard.Run(10);
    return yard.Run(120);
}

/// With the argument 1, all boxes are in one collider.
void CharactersAmongManyAgainstFew(benchmark::State& state)
{
    const bool inone = state.range(0);
    for (auto _ : state) Report(state, TimeCharacters(10000, inone), TimeCharacters(100, inone), 1.5);
}

/// Hills of 100,000 triangles, 100 units wide.
struct Hills
{
    Hills()
    {
        // Heights lie between -3 and 3. The rays of MeshPickAgainstBullet start above that, at 4.
        for (Vertex& vertex : mesh->vertices.Edit())
            vertex.position.y = 3 * std::sin(vertex.position.x / 5) * std::cos(vertex.position.z / 7);
        // Holds pointers into the buffers of the mesh and no copies, so the mesh must stay alive
        // and unchanged as long as the triangles are used. Three indices of four bytes make the
        // stride of 12, and the positions are read from within whole vertices.
        btIndexedMesh all;
        all.m_numTriangles = mesh->CountPrimitives();
        all.m_triangleIndexBase = reinterpret_cast<const unsigned char*>(mesh->indices.Edit().data());
        all.m_triangleIndexStride = 12;
        all.m_numVertices = mesh->CountVertices();
        all.m_vertexBase = reinterpret_cast<const unsigned char*>(&mesh->vertices.Edit()[0].position.x);
        all.m_vertexStride = sizeof(Vertex);
        all.m_vertexType = PHY_FLOAT;
        triangles.addIndexedMesh(all);
    }

    // 224 by 224 cells of two triangles are 100,352.
    const std::shared_ptr<Mesh> mesh = CreatePlaneMesh(100, 100, 224, 224);
    btTriangleIndexVertexArray triangles;
};

void MeshBuildAgainstBullet(benchmark::State& state)
{
    Hills hills;
    for (auto _ : state)
        Report(state, Time([&] { MeshCollider().Build(hills.mesh->vertices, hills.mesh->indices, 3); }, 5),
               Time([&] { btBvhTriangleMeshShape(&hills.triangles, true); }, 5), 3);
}

/// With the argument 1 the rays cross the whole mesh; else they come straight down.
void MeshPickAgainstBullet(benchmark::State& state)
{
    Hills hills;
    MeshCollider collider;
    collider.Build(hills.mesh->vertices, hills.mesh->indices, 3);
    btBvhTriangleMeshShape shape(&hills.triangles, true);
    btCollisionObject object;
    // Made ahead, so that both sides get the same rays and neither pays for the random numbers.
    std::vector<std::pair<Vec3, Vec3>> rays;
    for (int n = 0; n < 20000; ++n)
    {
        const Vec3 from(Random(-50, 50), 4, Random(-50, 50));
        // A ray from (10, 4, 20) ends at (-10, -4, -20), through the middle of the hills, or else
        // at (10, -4, 20).
        rays.emplace_back(from, state.range(0) ? -from : from - Vec3(0, 8, 0));
    }
    const auto pick = [&]
    {
        PickInfo info;
        for (const auto& [from, to] : rays) benchmark::DoNotOptimize(collider.Pick(from, to, 0, true, info));
    };
    const auto cast = [&]
    {
        const btTransform& rest = btTransform::getIdentity();
        for (const auto& [from, to] : rays)
        {
            const btVector3 a(from.x, from.y, from.z), b(to.x, to.y, to.z);
            // New for each ray, since it remembers the closest hit so far and ignores those
            // beyond.
            btCollisionWorld::ClosestRayResultCallback result(a, b);
            btCollisionWorld::rayTestSingle(btTransform(rest.getBasis(), a), btTransform(rest.getBasis(), b), &object,
                                            &shape, rest, result);
        }
    };
    for (auto _ : state) Report(state, Time(pick, 3), Time(cast, 3), 1.5);
}

/// Of large slabs that slide over ground of so many triangles each way.
double TimeSlabs(int cells)
{
    Yard yard;
    yard.Add(CreateMeshCollider(CreatePlaneMesh(60, 60, cells, cells)), 0, { 0, 5, 0 });
    for (int n = 0; n < 5; ++n)
    {
        // With half its height of 1, a slab at 5.5 rests on the ground at 5. The five start side
        // by side, 8 apart, from -16 to 16.
        const auto slab = yard.Add(CreateBoxCollider(3, 1, 3), 100, { n * 8.f - 16, 5.5f, -20 });
        slab->SetRotation(0, 45, 0);
        // Without friction they keep sliding. At a speed of 12 they need about four seconds from z
        // -20 to the edge at 30.
        slab->SetFriction(0, 0);
        slab->SetVelocity({ 0, 0, 12 });
    }
    yard.Run(2);
    return yard.Run(60);
}

/// The fine ground has four times as many triangles below a slab.
void SlidingOnFineGroundAgainstCoarse(benchmark::State& state)
{
    // The cells are 0.3 wide against 0.6, so a slab of 3 by 3 covers about 100 of them against 25.
    // The limit of 6 leaves some room above those four times.
    for (auto _ : state) Report(state, TimeSlabs(200), TimeSlabs(100), 6);
}

/// In kilobytes, beyond the first body.
double MeasureBodies(const std::shared_ptr<Collider>& collider)
{
    const auto used = [] { return double(mallinfo2().uordblks + mallinfo2().hblkhd); };
    Yard yard;
    yard.Add(collider, 0, { 0, 500, 0 });
    // What is made once per collider or world is there before the count begins.
    yard.Run(2);
    const double before = used();
    for (int n = 0; n < 1000; ++n) yard.Add(collider, 0, InGrid(n, 9));
    yard.Run(2);
    return (used() - before) / 1024;
}

void SharedMeshMemoryAgainstBox(benchmark::State& state)
{
    const auto mesh = CreateMeshCollider(Hills().mesh), box = CreateBoxCollider(1, 1, 1);
    MeasureBodies(box); // what is made once is there now
    // The mesh has 100,352 triangles, so a copy for each body would go far past twice the memory
    // of a box.
    for (auto _ : state) Report(state, MeasureBodies(mesh), MeasureBodies(box), 2);
}

}

BENCHMARK(SharedMeshMemoryAgainstBox)->Iterations(1); // first: memory of earlier worlds may go meanwhile
// Two and a half layers of the pile, and ten.
BENCHMARK(FallingBoxesAgainstBullet)->Arg(1000)->Arg(4000)->Iterations(1);
BENCHMARK(StruckPileAgainstStanding)->Iterations(1);
BENCHMARK(SleepingAgainstAwake)->Arg(0)->Arg(1)->Iterations(1);
// Both ends are included, so this covers each of the five cases.
BENCHMARK(RowInOrderAgainstShuffled)->DenseRange(0, 4)->Iterations(1);
BENCHMARK(FreeingManyAgainstFew)->Iterations(1);
BENCHMARK(CopiesInOnePlaceAgainstSpread)->Iterations(1);
BENCHMARK(CratesBesideClosedDoorsAgainstNone)->Iterations(1);
BENCHMARK(CharactersAmongManyAgainstFew)->Arg(0)->Arg(1)->Iterations(1);
BENCHMARK(SlidingOnFineGroundAgainstCoarse)->Iterations(1);
BENCHMARK(MeshBuildAgainstBullet)->Iterations(1);
BENCHMARK(MeshPickAgainstBullet)->Arg(0)->Arg(1)->Iterations(1);
