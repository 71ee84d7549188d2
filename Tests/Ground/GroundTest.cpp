/*
 * Puts bodies of many shapes on terrains, meshes, brushes and boxes, lets simulated time pass, and
 * checks that they rest, roll, bounce or ride along without sinking in or gaining energy. The
 * helpers of Grounds append to the inherited list bodies, and tests find things there by index, so
 * where a loop checks what lies on the ground, the ground was added first and the loop begins
 * behind it. The list also keeps things in the world, so clearing or shortening it makes room for
 * the next round. Places and turns come from the index or from seeded dice, which lets a failure
 * be repeated.
 */
#include "Brushes/Brush.h"
#include "Models/Mesh.h"
#include "Rendering/Statistics.h"
#include "Terrain/Terrain.h"
#include "Tests/Physics/Simulation.h"

#include <ctime>
#include <limits>
#include <random>

using namespace Corvane;

namespace
{

/// The ground that users have, under the gravity that they get.
struct Grounds : testing::Test, Simulation
{
    // The gravity is read from a fresh world, so these tests follow the engine's default if that
    // changes.
    Grounds() { world->SetGravity(CreateWorld()->GetGravity()); }

    // The function gets places in the world, not sample numbers: sample 0 is at -32, sample 32 at
    // 0 and sample 63 at 31. Tests that call SetHeight or SetTileHidden themselves must add these
    // 32 again.
    std::shared_ptr<Terrain> AddTerrain(const std::function<float(float x, float z)>& height)
    {
        const auto terrain = CreateTerrain(world, 64);
        for (int n = 0; n < 64 * 64; ++n) terrain->SetHeight(n % 64, n / 64, height(n % 64 - 32, n / 64 - 32));
        bodies.push_back(terrain);
        return terrain;
    }

    // The position is the middle of the box, so a brush of height 1 at y = -0.5 has its top at 0.
    void AddBrush(const Vec3& size, const Vec3& position)
    {
        const auto brush = CreateBoxBrush(world, size.x, size.y, size.z);
        brush->SetPosition(position);
        brush->Build();
        bodies.push_back(brush);
    }

    /// Returns how many of them are still awake in the end.
    int Scatter(const std::vector<std::shared_ptr<Collider>>& colliders, bool tumbling)
    {
        // The grid is 5 by 5, with odd spacings so that the bodies meet the triangles at different
        // spots. With five colliders, n % 5 picks both the column and the shape, so a column holds
        // five of one kind.
        for (size_t n = 0; n < 25; ++n)
        {
            const Vec3 place(n % 5 * 4.13f - 9, 1.3f, n / 5 * 4.29f - 9);
            // The factor of 0 leaves the bodies upright. Otherwise number 2, for example, starts
            // turned by 74 and 142 degrees.
            const Body body =
                Add(colliders[n % colliders.size()], 1, place, Vec3(n * 37, n * 71, 0) * (tumbling ? 1 : 0));
            body->SetDamping(0.1f, 0.9f);
            body->SetElasticity(0.4f);
        }
        // The result of the wait is not checked here, because the callers compare the count of
        // active bodies with 0.
        FallsAsleep(12);
        // The limit leaves room for the uneven terrain, whose valleys reach down to -0.3. The
        // ground is in the list too and passes at height 0.
        for (const Body& body : bodies) EXPECT_GT(body->GetPosition().y, -0.6f);
        return world->physicsstats.activebodies;
    }

    // Tests rely on this order: shapes[n % 4] leaves out the compound, and the indices 0, 1 and 3
    // leave out the cone as well. A new shape belongs at the end, and the loops that use n % 5
    // would not reach it.
    const std::vector<std::shared_ptr<Collider>> shapes{
        CreateBoxCollider(1, 1, 1), CreateCylinderCollider(0.5f, 1), CreateConeCollider(0.5f, 1),
        CreateConvexHullCollider(BoxCorners({ 1, 0.4f, 0.7f })),
        CreateCompoundCollider({ CreateBoxCollider(1, 0.2f, 1), CreateCapsuleCollider(0.2f, 1, 0, 0.3f, 0) })
    };
};

}

TEST_F(Grounds, BodiesComeToRestOnLargeTriangles)
{
    // One square of 64 by 64 makes two triangles, so a body is tiny compared with what it lies on.
    Add(CreateMeshCollider(CreatePlaneMesh(64, 64, 1, 1)), 0, {});
    EXPECT_EQ(Scatter(shapes, true), 0);
}

TEST_F(Grounds, BodiesComeToRestOnSmallTriangles)
{
    // Here the squares are 32 / 80 = 0.4 wide, less than most of the shapes, so that a body
    // touches several triangles at once.
    Add(CreateMeshCollider(CreatePlaneMesh(32, 32, 80, 80)), 0, {});
    EXPECT_EQ(Scatter(shapes, true), 0);
}

TEST_F(Grounds, BodiesComeToRestOnAnUnevenTerrain)
{
    AddTerrain([](float x, float z) { return 0.3f * std::sin(x / 2) * std::cos(z / 3); });
    EXPECT_EQ(Scatter(shapes, false), 0);
}

// The slab covers about 60 * 60 squares of two triangles, some 7200. At a scale of 1e-4 the whole
// terrain is 6.4 millimetres wide, and all its triangles lie under the middle of the slab. The
// slab starts at its resting height, half its thickness, and must neither sink nor be thrown up.
TEST_F(Grounds, ASlabLiesOnThousandsOfTrianglesWithoutStallingTheStep)
{
    const Body terrain = AddTerrain([](float, float) { return 0; });
    const Body slab = Add(CreateBoxCollider(60, 1, 60), 1, { 0, 0.5f, 0 });
    for (const float scale : { 1.f, 1e-4f })
    {
        terrain->SetScale(scale);
        Pass(0.05f);
        EXPECT_TRUE(Near(slab->GetPosition(), { 0, 0.5f, 0 }, 0.02f)) << scale;
    }
}

TEST_F(Grounds, ThingsLieOnFinelyDividedModelsWithoutStallingTheStep)
{
    // The first round has no limit to meet. It measures the coarse mesh, and its time sets the
    // limit for the fine one, so the test does not depend on how fast the machine is.
    std::clock_t limit = std::numeric_limits<std::clock_t>::max();
    for (const int rows : { 20, 224 })
    {
        bodies.clear();
        // The mesh is no wider than the radius of the ball, so all of its triangles are near the
        // contact: 2 * 20 * 20 = 800 at first, then 2 * 224 * 224 = 100352.
        Add(CreateMeshCollider(CreatePlaneMesh(0.2f, 0.2f, rows, rows)), 0, {});
        // These steps pass before the clock is read, so what a new mesh costs at first is not
        // counted.
        Pass(0.1f);
        const Body ball = Add(CreateSphereCollider(0.2f), 1, { 0, 0.21f, 0 });
        const std::clock_t start = std::clock();
        Pass(0.3f);
        const std::clock_t spent = std::clock() - start;
        EXPECT_TRUE(Near(ball->GetPosition(), { 0, 0.2f, 0 }, 0.01f)) << rows;
        EXPECT_LT(spent, limit);
        limit = 300 * spent; // 90 is usual, for 125 times as many. To compare all with all would take minutes
    }
}

TEST_F(Grounds, ASlabLiesOnThousandsOfTilesWithoutStallingTheStep)
{
    std::clock_t limit = std::numeric_limits<std::clock_t>::max();
    for (const int size : { 5, 20 })
    {
        bodies.clear();
        // The tiles are half a metre wide, in rows of 2 * size, and cover exactly the square under
        // the slab. For a size of 5, tile 11 is the second of the second row, with its middle at
        // 0.75, 0.75. There are 100 tiles in the first round and 1600 in the second.
        for (int n = 0; n < 4 * size * size; ++n)
            Add(CreateMeshBox({ 0.5f, 1, 0.5f }), 0,
                { n % (2 * size) / 2.f + 0.25f, -0.5f, n / (2 * size) / 2.f + 0.25f });
        const Body slab = Add(CreateBoxCollider(size, 0.5f, size), 100, { size / 2.f, 0.25f, size / 2.f });
        Pass(0.05f);
        const std::clock_t start = std::clock();
        Pass(0.1f);
        const std::clock_t spent = std::clock() - start;
        EXPECT_NEAR(slab->GetPosition().y, 0.25f, 0.01f) << size;
        EXPECT_LT(spent, limit);
        limit = 70 * spent; // 30 is usual, for 16 times as many
    }
}

TEST_F(Grounds, AStepOfCountlessSubstepsStillFalls)
{
    const Body cube = AddCube(1, {});
    // The last argument allows 2147483647 substeps. If a step were really cut into that many, the
    // share of gravity in one of them would be too small to change a float that is already near
    // 0.1.
    for (int step = 0; step < 3; ++step) world->Update(60, 0, 1, std::numeric_limits<int>::max());
    EXPECT_LT(cube->GetVelocity().y, -0.1f);
}

TEST_F(Grounds, SleepersFallWhenTheirGroundIsDropped)
{
    AddTerrain([](float, float) { return 0; });
    AddBrush({ 4, 1, 4 }, { 0, 3, 0 });
    const Body box = AddCube(1, { 0, 4, 0 });
    // The box first drops from the brush to the terrain, where its middle lies at 0.5, below 1.
    // Then the terrain goes too, and it falls below -1.
    for (const float depth : { 1, -1 })
    {
        ASSERT_TRUE(FallsAsleep());
        // The box is last in the list, so the one before it is what carries it: the brush in the
        // first round and the terrain in the second. The list must hold the last reference to
        // them, which is why the results of AddTerrain and AddBrush are not kept.
        bodies.erase(bodies.end() - 2);
        Pass(1);
        EXPECT_LT(box->GetPosition().y, depth);
    }
}

TEST_F(Grounds, NothingFallsThroughATerrain)
{
    // Beyond 26 metres the ground rises to 40, a rim that keeps rolling bodies from leaving the
    // terrain.
    const auto hills = [](float x, float z)
    { return std::max(std::abs(x), std::abs(z)) > 26 ? 40 : 2 * std::sin(x / 3) * std::cos(z / 4); };
    const auto terrain = AddTerrain(hills);
    for (const int rate : { 30, 60, 120 })
    {
        // This keeps the terrain, which is number 0, and drops the bodies of the round before.
        bodies.resize(1);
        for (int n = 0; n < 80; ++n)
        {
            // Twenty bodies in a row have the five shapes in all four sizes, and the four such
            // groups start at heights of 2, 10, 34 and 74. At a gravity of 9.8, the last ones land
            // with about 38 metres a second, which is more than a metre in one step at a rate of
            // 30.
            const float size = std::array{ 0.1f, 0.25f, 0.5f, 1.f }[n / 5 % 4], height = (n / 20) * (n / 20) * 8 + 2;
            const Vec3 place(n % 10 * 4 - 18.f, height + n * 0.01f, n / 10 * 5 - 17.4f);
            const Body body = Add(shapes[n % 5], 1, place + Vec3(0, terrain->GetElevation(place), 0));
            body->SetCollisionType(COLLISION_DEBRIS);
            body->SetScale(size);
            body->SetElasticity(0.4f);
            if (n % 2) body->SetAngularVelocity(n % 7, n % 3, n % 11);
        }
        // The count of steps grows with the rate, so five seconds pass at each rate.
        for (int step = 0; step < 5 * rate; ++step) world->Update(rate);
        for (size_t n = 1; n < bodies.size(); ++n)
        {
            const Vec3 place = bodies[n]->GetPosition();
            EXPECT_GT(place.y, terrain->GetElevation(place) - 0.05f) << n << " at " << rate; // some tumble on
        }
    }
}

TEST_F(Grounds, ATerrainTakesAlongWhatIsOnIt)
{
    for (const bool turns : { false, true })
    {
        bodies.clear();
        const Body terrain = AddTerrain([](float, float) { return 0; });
        const Body crate = AddCube(10, { 5, 0.5f, 0 }), player = AddPlayer({ -5, 0, 0 });
        Pass(1);
        std::vector<Vec3> before;
        // The places are taken in the space of the terrain. If the riders are carried along, these
        // stay the same while their places in the world change.
        for (const Body& rider : { crate, player })
            before.push_back(TransformPoint(rider->GetPosition(), nullptr, terrain));
        Pass(4, [&] { turns ? terrain->Turn(0, 0.05f, 0) : terrain->Translate(0.03f, 0, 0.01f); });
        EXPECT_TRUE(Near(TransformPoint(crate->GetPosition(), nullptr, terrain), before[0], 0.3f)) << turns;
        EXPECT_TRUE(Near(TransformPoint(player->GetPosition(), nullptr, terrain), before[1], 0.3f)) << turns;
    }
}

TEST_F(Grounds, ASleeperIsWokenWhereItLiesThoughATerrainHasCome)
{
    // The terrain reaches from -32 to about 32, so this brush at 60 is beside it, and also below
    // its level. The sleeper must not be taken for something that sank into the terrain and be
    // lifted.
    AddBrush({ 4, 1, 4 }, { 60, -10.5f, 0 });
    const Body sleeper = AddCube(1, { 60, -9.5f, 0 });
    ASSERT_TRUE(FallsAsleep());
    AddTerrain([](float, float) { return 0; });
    // The second cube falls half a metre onto the sleeper and wakes it, now that the terrain
    // exists.
    AddCube(1, { 60, -8, 0 });
    Pass(1);
    EXPECT_TRUE(Near(sleeper->GetPosition(), { 60, -9.5f, 0 }, 0.1f));
}

TEST_F(Grounds, WhatLiesOnACornerRisesWithTheTerrain)
{
    // The middle of the brick is 0.05 above the ground and its top 0.1. A rise of 0.08 puts the
    // ground above the middle, one of 0.144 above the whole brick, and one of 1 far above it.
    for (const float rise : { 0.08f, 0.144f, 1.f })
    {
        bodies.clear();
        const auto terrain = AddTerrain([](float, float) { return 5; });
        const Body brick = Add(CreateBoxCollider(0.2f, 0.1f, 0.3f), 1, { 0, 5.05f, 0 });
        Pass(3);
        // The sine is 0 at x = 0, so the sample under the brick rises by just this amount, while
        // the ground beside it now slopes by 0.3 * sin(0.5) = 0.144 a metre. The brick lies where
        // several sloping triangles meet.
        for (int n = 0; n < 64 * 64; ++n)
            terrain->SetHeight(n % 64, n / 64, 5 + rise + 0.3f * std::sin((n % 64 - 32) / 2.f));
        Pass(0.5f);
        EXPECT_GT(brick->GetPosition().y, terrain->GetElevation(brick->GetPosition())) << rise;
    }
}

TEST_F(Grounds, WhatLiesOnATerrainIsNeverInIt)
{
    const auto terrain = AddTerrain([](float, float) { return 0; });
    for (size_t n = 0; n < shapes.size(); ++n) Add(shapes[n], 1, { n * 4 - 10.f, 0.6f, 0 });
    Pass(2);
    std::vector<float> heights;
    // The terrain's own height is stored too, so that the indices of both lists agree.
    for (const Body& body : bodies) heights.push_back(body->GetPosition().y);
    for (int n = 0; n < 64 * 64; ++n) terrain->SetHeight(n % 64, n / 64, 6);
    Pass(0.1f);
    // Being above the ground is not enough: the bodies must have risen by exactly 6, neither left
    // behind nor thrown up.
    for (size_t n = 1; n < bodies.size(); ++n) EXPECT_NEAR(bodies[n]->GetPosition().y, heights[n] + 6, 0.05f) << n;
}

TEST_F(Grounds, WhatIsSetOnANewHillStaysThere)
{
    const auto terrain = AddTerrain([](float x, float z) { return 20 - 0.6f * std::hypot(x, z); });
    std::vector<std::pair<Body, Vec3>> players;
    // No step runs between the making of the hill and the arrival of the players, so the first
    // step must already know the new heights. The players stand on slopes, the one at -12, -12 at
    // about 20 - 0.6 * 17 = 9.8.
    for (int n = 0; n < 25; ++n)
    {
        const float x = n % 5 * 8 - 12, z = n / 5 * 3 - 12;
        const Vec3 place(x, terrain->GetElevation(x, 0, z), z);
        players.emplace_back(AddPlayer(place), place);
    }
    const auto look = [&]
    {
        for (const auto& [player, place] : players) EXPECT_NEAR(player->GetPosition().y, place.y, 0.3f) << place.x;
    };
    // The check runs during the pass, so a short drop or jump is noticed even if the player is
    // back in the end.
    Pass(0.1f, look);
}

TEST_F(Grounds, WhatIsBelowATerrainStaysThere)
{
    const auto terrain = AddTerrain([](float, float) { return 0; });
    // Tile 42, 32 covers x from 10 to 11 and z from 0 to 1. The ball at 10.5, 0.5 falls through
    // this hole.
    terrain->SetTileHidden(42, 32, true);
    const Body thrown = AddCube(1, { -10.5f, -3, 0.5f }),
               dropped = Add(CreateSphereCollider(0.3f), 1, { 10.5f, 9, 0.5f }), moved = AddCube(1, { 0.3f, 0.5f, 9 }),
               buried = AddCube(1, { 0.3f, 0.5f, -9 }), player = AddPlayer({ 2.3f, 0, -9 });
    // A hidden player must be lifted by the rising ground all the same.
    player->SetHidden(true);
    thrown->SetVelocity(0, 60, 0);
    // The cube is shot up from below and must be stopped by the underside of the terrain.
    Pass(1, [&] { EXPECT_LT(thrown->GetPosition().y, -0.2f); });
    // These samples lie at x from -4 to 4 and z from -13 to -5, under the buried cube and the
    // player but not under the moved cube at z = 9.
    for (int x = 28; x < 37; ++x)
        for (int z = 19; z < 28; ++z) terrain->SetHeight(x, z, 7);
    // What is put below the terrain on purpose must fall on and not be lifted, unlike the buried
    // cube, which the ground has overtaken.
    moved->SetPosition(0.3f, -5, 9);
    Pass(1);
    EXPECT_LT(dropped->GetPosition().y, -3);
    EXPECT_LT(moved->GetPosition().y, -8);
    EXPECT_TRUE(Near(buried->GetPosition(), { 0.3f, 7.5f, -9 }, 0.05f));
    EXPECT_TRUE(Near(player->GetPosition(), { 2.3f, 7, -9 }, 0.05f));
    // Back above the ground, the cube must land again: having been below leaves no mark on it. Its
    // speed is cleared because it has been falling for a second.
    moved->SetPosition(0.3f, 1, 9);
    moved->SetVelocity(0, 0, 0);
    Pass(1);
    EXPECT_NEAR(moved->GetPosition().y, 0.5f, 0.05f);
}

// The bodies start half in the ground, those with odd numbers 0.03 deeper, so that their middles
// are just below the surface. They must come up on the right side.
TEST_F(Grounds, WhatIsPutWithItsMiddleOnTheGroundComesUp)
{
    const auto terrain = AddTerrain([](float x, float z) { return std::sin(x / 3) * std::cos(z / 4); });
    for (int n = 0; n < 100; ++n)
    {
        const Vec3 place(n % 10 * 4.1f - 18, 0, n / 10 * 4.3f - 18);
        const float height = terrain->GetElevation(place) - n % 2 * 0.03f;
        // The cone and the compound are left out.
        Add(shapes[std::array{ 0, 1, 3 }[n % 3]], 1, { place.x, height, place.z })->SetDamping(0.5f, 0.9f);
    }
    Pass(2);
    for (size_t n = 1; n < bodies.size(); ++n)
        EXPECT_GT(bodies[n]->GetPosition().y, terrain->GetElevation(bodies[n]->GetPosition()) + 0.05f) << n;
}

TEST_F(Grounds, NothingSmallFallsThroughAFloor)
{
    // The sheet has no thickness and is turned by 20 degrees, so that its edges do not run along
    // the rows of bodies. The board and the brush are thin, with their tops at 0.
    const std::pair<const char*, std::function<void()>> floors[] = {
        { "sheet",
          [&] {
              Add(CreateMeshCollider(CreatePlaneMesh(64, 64, 9, 9)), 0, {}, { 0, 20, 0 });
          } },
        { "board",
          [&] {
              Add(CreateBoxCollider(64, 0.1f, 64), 0, { 0, -0.05f, 0 });
          } },
        { "brush",
          [&] {
              AddBrush({ 64, 0.25f, 64 }, { 0, -0.125f, 0 });
          } },
    };
    for (const auto& [name, lay] : floors)
        for (const int rate : { 30, 60 })
        {
            bodies.clear();
            lay();
            for (int n = 0; n < 80; ++n)
            {
                const Vec3 place(n % 10 * 4 - 18.f, 1 + n / 7 * 0.31f, n / 10 * 5 - 17.4f);
                const Body body = Add(shapes[n % 5], 1, place, Vec3(n * 37, n * 71, 0) * (n % 2));
                body->SetScale(std::array{ 0.1f, 0.25f, 0.5f, 1.f }[n / 5 % 4]);
                body->SetElasticity(0.4f);
                // The speeds downwards are 0, 5, 10 and 15. At a rate of 30, the fastest move half
                // a metre in a step, five times the thickness of the board.
                body->SetVelocity(n % 3, n % 4 * -5, 0);
            }
            for (int step = 0; step < 3 * rate; ++step) world->Update(rate);
            for (size_t n = 1; n < bodies.size(); ++n)
                EXPECT_GT(bodies[n]->GetPosition().y, 0) << n << " on a " << name << " at " << rate;
        }
}

TEST_F(Grounds, WhatIsPointedStaysOnAFloorHoweverItLands)
{
    const std::shared_ptr<Collider> pointed[] = {
        CreateConeCollider(0.3f, 1.2f), CreateConeCollider(0.7f, 0.5f),
        CreateConvexHullCollider({ { -0.6f, 0, -0.4f }, { 0.6f, 0, -0.4f }, { 0, 0, 0.5f }, { 0, 0.9f, 0 } })
    };
    for (const int rate : { 20, 30 })
    {
        Add(CreateMeshCollider(CreatePlaneMesh(64, 64, 1, 1)), 0, {});
        for (int n = 0; n < 300; ++n)
        {
            const Vec3 place(n % 20 * 3 - 28.5f, 1.5f + n % 10 * 0.1f, n / 20 * 3 - 22.5f);
            // The cones and the pyramid come down with 8 to 19 metres a second, turned in 300
            // ways, so that points, edges and faces hit first. At a rate of 20, the fastest move
            // 0.95 metres in a step.
            Add(pointed[n % 3], 5, place, { n * 37.f, n * 71.f, n * 13.f })->SetVelocity(0, n % 12 - 19.f, 0);
        }
        for (int step = 0; step < rate; ++step) world->Update(rate);
        // The bodies are checked from the last to the first and removed, until the floor is left.
        // The printed size is therefore the index plus one.
        for (; bodies.size() > 1; bodies.pop_back())
            EXPECT_GT(bodies.back()->GetPosition().y, -0.1f) << bodies.size() << " at " << rate;
        bodies.clear();
    }
}

TEST_F(Grounds, SlatsComeToRestAtFewStepsASecond)
{
    Add(CreateBoxCollider(64, 1, 64), 0, { 0, -0.5f, 0 });
    for (int n = 0; n < 60; ++n)
        Add(CreateBoxCollider(0.7f, 0.07f, n % 2 ? 0.14f : 0.28f), 8,
            { n % 8 * 4 - 14.f, 0.5f + n % 10 * 0.1f, n / 8 * 4 - 14.f }, { n * 37.f, n * 71.f, n * 13.f });
    // Fifteen seconds pass, in steps of a twentieth of a second.
    for (int step = 0; step < 15 * 20; ++step) world->Update(20);
    // The count is read after two more steps with recording on, so that it tells of the bodies as
    // they are now.
    world->RecordStats(true);
    for (int step = 0; step < 2; ++step) world->Update(20);
    EXPECT_EQ(world->physicsstats.activebodies, 0);
}

TEST_F(Grounds, DiscsThatWobbleDoNotSinkIn)
{
    Add(CreateMeshCollider(CreatePlaneMesh(64, 64, 1, 1)), 0, {});
    // The thinner the disc, the higher the rate. Even so, the thinnest can come down by 15 / 120 =
    // 0.125 in a step, six times its thickness.
    for (const auto& [radius, thickness, rate] :
         { std::tuple(0.1f, 0.02f, 120), { 0.3f, 0.05f, 60 }, { 0.5f, 0.2f, 30 } })
    {
        for (int n = 0; n < 40; ++n)
        {
            const Body disc = Add(CreateCylinderCollider(radius, thickness), 1,
                                  { n % 8 * 4 - 14.3f, 2, n / 8 * 4 - 9.7f }, { n * 37.f, n * 71.f, 0 });
            disc->SetCollisionType(COLLISION_DEBRIS);
            // With so little damping, the discs wobble for long on their rims.
            disc->SetDamping(0.1f, 0.1f);
            disc->SetElasticity(0.4f);
            disc->SetVelocity(n % 7 - 3.f, n % 4 * -5, n % 5 - 2.f);
        }
        for (int step = 0; step < 8 * rate; ++step) world->Update(rate);
        // The floor stays in the list for the next kind of disc.
        for (; bodies.size() > 1; bodies.pop_back())
            EXPECT_GT(bodies.back()->GetPosition().y, 0) << bodies.size() << " at " << rate;
    }
}

TEST_F(Grounds, APressPushesNothingThroughTheFloor)
{
    for (const auto& [rate, speed] : { std::pair(20, 1.f), { 60, 2.f }, { 120, 0.5f }, { 120, 10.f } })
        for (const bool terrain : { false, true })
        {
            bodies.clear();
            terrain ? void(AddTerrain([](float, float) { return 0; }))
                    : void(Add(CreateMeshCollider(CreatePlaneMesh(64, 64, 9, 9)), 0, {}));
            // The press has no mass and is moved by hand, so no body can hold it up. Its underside
            // starts at 1.5.
            const Body press = Add(CreateBoxCollider(50, 1, 50), 0, { 0, 2, 0 });
            for (int n = 0; n < 100; ++n)
            {
                const Body body = Add(shapes[n % 5], 1, { n % 10 * 4 - 18.f, 0.5f, n / 10 * 5 - 22.4f },
                                      Vec3(n * 37, n * 71, 0) * (n % 2));
                body->SetCollisionType(COLLISION_DEBRIS);
                body->SetScale(std::array{ 0.05f, 0.1f, 0.25f, 0.8f }[n / 5 % 4]);
            }
            for (int step = 0; step < rate; ++step) world->Update(rate);
            // The press goes down by 1.5, until it touches the floor, and up again. With a speed
            // of 2 and a rate of 60, that is 45 steps of 0.033 each way. There is no room left for
            // the bodies, which may end up anywhere but below the floor.
            for (const float way : { -1, 1 })
                for (int step = 0; step < 1.5f / speed * rate; ++step)
                {
                    press->Translate(0, way * speed / rate, 0);
                    world->Update(rate);
                }
            // Number 0 is the floor and number 1 the press.
            for (size_t n = 2; n < bodies.size(); ++n)
                EXPECT_GT(bodies[n]->GetPosition().y, 0) << n << " at " << rate << (terrain ? " on a terrain" : "");
        }
}

TEST_F(Grounds, MarblesThatLandRollOn)
{
    Add(CreateBoxCollider(64, 1, 64), 0, { 0, -0.5f, 0 });
    for (int n = 0; n < 300; ++n)
    {
        const float radius = n % 2 ? 0.03f : 0.01f;
        // Each marble starts 0.005 higher than the one before, so that they meet the floor at
        // different moments within a step.
        const Body marble = Add(CreateSphereCollider(radius), 0.1f, { -20, radius + 0.3f + n * 0.005f, n * 0.2f - 30 });
        marble->SetVelocity(4, 0, 0);
    }
    Pass(1);
    // A solid ball that lands without spin keeps 5/7 of its speed once it rolls, here 4 * 5 / 7 =
    // 2.86. Less than 2 means that the landing itself has held it back.
    for (size_t n = 1; n < bodies.size(); ++n) EXPECT_GT(bodies[n]->GetVelocity().x, 2) << n;
}

TEST_F(Grounds, WhatIsStoppedOnAPeakHasNoSpeedLeft)
{
    AddTerrain([](float x, float z) { return 20 * std::exp(-(x * x + z * z) / 300); });
    for (const int rate : { 30, 60 })
        for (const auto& collider : { CreateBoxCollider(0.5f, 0.5f, 0.5f), CreateSphereCollider(0.25f) })
        {
            // The top of the hill is at 20 and both shapes reach 0.25 below their middles, so they
            // fall 3 metres and must stay at 20.25.
            const Body thing = Add(collider, 10, { 0, 23.25f, 0 });
            thing->SetElasticity(0.4f);
            for (int step = 0; step < 10 * rate; ++step) world->Update(rate);
            EXPECT_TRUE(Near(thing->GetPosition(), { 0, 20.25f, 0 }, 0.05f)) << rate;
            EXPECT_LT(thing->GetVelocity().Length(), 0.1f) << rate;
            bodies.pop_back();
        }
}

TEST_F(Grounds, WhatGrazesAnUprightEdgeFallsOn)
{
    // The box reaches from -200 to 200, with an upright edge at x = 0, z = 0. The barrels fly at
    // it beside one another, from a hit in the middle to a miss by 0.05.
    Add(CreateBoxCollider(10, 400, 10), 0, { 5, 0, 5 });
    for (int n = 0; n < 200; ++n)
    {
        const Body barrel = Add(CreateCylinderCollider(0.25f, 0.5f), 0.1f, { n * -0.0015f, 100 + n * 0.1f, -2.f });
        barrel->SetCollisionType(COLLISION_DEBRIS);
        barrel->SetSweptCollision(true);
        barrel->SetVelocity(n % 7 * 0.5f - 1.5f, 0, 30);
    }
    Pass(2);
    // Two seconds of free fall at a gravity of 9.8 give 19.6, so touching the edge may cost a
    // barrel less than a quarter of that.
    for (size_t n = 1; n < bodies.size(); ++n) EXPECT_LT(bodies[n]->GetVelocity().y, -15) << n;
}

TEST_F(Grounds, ABallBouncesForTenMinutes)
{
    AddBrush({ 64, 1, 64 }, { 0, -0.5f, 0 });
    for (int n = 0; n < 8; ++n)
    {
        const float radius = n % 2 ? 0.25f : 0.5f;
        const Body ball = Add(CreateSphereCollider(radius), 1, { n * 3.f, 3 + radius, 0 });
        ball->SetElasticity(1);
        ball->SetFriction(0, 0);
        // The balls 2, 3, 6 and 7 are swept, so both sizes are tried with and without.
        ball->SetSweptCollision(n / 2 % 2);
    }
    // The highest points are taken anew for the last minute, which shows whether the bounces have
    // faded during the nine before it.
    for (const float minutes : { 9, 1 })
    {
        std::vector<float> tops(bodies.size());
        const auto watch = [&]
        {
            for (size_t n = 1; n < bodies.size(); ++n) tops[n] = std::max(tops[n], bodies[n]->GetPosition().y);
        };
        Pass(60 * minutes, watch);
        for (size_t n = 1; n < bodies.size(); ++n)
            EXPECT_NEAR(tops[n], n % 2 ? 3.5f : 3.25f, 0.05f) << n << " after " << minutes;
    }
}

TEST_F(Grounds, BoxesThatTumbleForMinutesJumpNoHigher)
{
    AddBrush({ 64, 1, 64 }, { 0, -0.5f, 0 });
    for (int n = 0; n < 25; ++n)
    {
        const Body box = Add(CreateBoxCollider(1, 1, 1), 1, { n % 5 * 5 - 10.f, 3, n / 5 * 5 - 10.f },
                             { n * 37.f, n * 71.f, n * 13.f });
        box->SetElasticity(1);
        box->SetFriction(0, 0);
    }
    // Six minutes pass at 30 steps a second. Without friction or loss, a box may trade height for
    // spin and back, but never rise above its start at 3, apart from a tolerance of 0.2. The
    // asserts stop at the first step that goes wrong.
    for (int step = 0; step < 30 * 60 * 6; ++step)
    {
        world->Update(30);
        for (size_t n = 1; n < bodies.size(); ++n)
        {
            ASSERT_LT(bodies[n]->GetPosition().y, 3.2f) << n << " in step " << step;
            ASSERT_GT(bodies[n]->GetPosition().y, 0) << n << " in step " << step;
        }
    }
}

TEST_F(Grounds, WhatSpinsForEverStaysInItsRoom)
{
    // The seed is fixed, so a failing round can be run again. The dice are not reset between
    // rounds, which makes the five rounds differ.
    std::mt19937 dice(1);
    const auto pick = [&](float low, float high) { return low + (high - low) * (dice() % 1000) / 1000; };
    for (int round = 0; round < 5; ++round)
    {
        bodies.clear();
        for (int side = 0; side < 6; ++side)
        {
            Vec3 middle;
            // Sides 0 and 1 lie on the x axis, 2 and 3 on y, 4 and 5 on z. The middles are at 11
            // and the blocks are 12 wide, so the inner faces are at 11 - 6 = 5 and the room is 10
            // wide.
            middle[side / 2] = side % 2 ? 5.5f : -5.5f;
            Add(CreateMeshBox(Vec3(12)), 0, middle * 2);
        }
        for (int n = 0; n < 30; ++n)
        {
            const Body body = Add(shapes[n % 4], pick(0.5f, 9), { pick(-4, 4), pick(-4, 4), pick(-4, 4) });
            body->SetScale(pick(0.3f, 1));
            body->SetElasticity(1);
            body->SetFriction(0, 0);
            body->SetVelocity(pick(-5, 5), pick(-5, 5), pick(-5, 5));
        }
        for (int step = 0; step < 30 * 60 * 2; ++step) world->Update(30);
        for (size_t n = 6; n < bodies.size(); ++n)
            EXPECT_LT(bodies[n]->GetPosition().Length(), 9) << n << " in round " << round;
    }
}

TEST_F(Grounds, NothingGainsEnergyByItself)
{
    const float gravity = -world->GetGravity().y;
    const std::pair<const char*, std::function<void()>> floors[] = {
        { "terrain", [&] { AddTerrain([](float x, float z) { return 2 * std::sin(x / 3) * std::cos(z / 4); }); } },
        { "mesh",
          [&] {
              Add(CreateMeshCollider(CreatePlaneMesh(64, 64, 20, 20)), 0, {}, { 5, 0, 3 });
          } },
        { "board",
          [&] {
              Add(CreateBoxCollider(64, 0.1f, 64), 0, {}, { 0, 0, 8 });
          } },
        { "brush",
          [&] {
              AddBrush({ 64, 1, 64 }, { 0, -0.5f, 0 });
          } },
    };
    std::mt19937 dice(5);
    const auto pick = [&](float low, float high) { return low + (high - low) * (dice() % 1000) / 1000; };
    const auto throwsome = [&]
    {
        for (int n = 0; n < 60; ++n)
        {
            const Body body = Add(n % 6 ? shapes[n % 6 - 1] : CreateSphereCollider(0.5f), 1,
                                  { pick(-20, 0), pick(4, 9), pick(-15, 15) }, { pick(0, 90), pick(0, 90), 0 });
            // With the same moment about every axis, the energy of the spin does not depend on how
            // the body is turned. The check below uses the same size * size / 8.
            const float size = pick(0.1f, 1), moment = size * size / 8;
            body->SetCollisionType(COLLISION_DEBRIS); // they do not meet each other
            body->SetScale(size);
            body->SetMass(1, 0, 0, 0, moment, moment, moment);
            body->SetElasticity(dice() % 3 * 0.5f);
            // Every fourth body has no friction.
            body->SetFriction(pick(0, 1) * (n % 4 > 0), 1);
            body->SetSweptCollision(dice() % 2);
            body->SetVelocity(pick(-5, 20), pick(-9, 9), pick(-9, 9));
        }
    };
    for (const auto& [name, lay] : floors)
        for (const int rate : { 30, 60, 120 })
        {
            bodies.clear();
            lay();
            // A turned wall stands in the way of the throws, so that bodies also hit something
            // upright.
            Add(CreateBoxCollider(1, 40, 20), 0, { 4, 0, 0 }, { 0, 20, 0 });
            const size_t first = bodies.size();
            throwsome();
            std::vector<float> least(bodies.size(), INFINITY);
            for (int step = 0; step < 8 * rate; ++step)
            {
                world->Update(rate);
                for (size_t n = first; n < bodies.size(); ++n)
                {
                    const Vec3 speed = bodies[n]->GetVelocity();
                    const Vec3 spin = bodies[n]->GetAngularVelocity() * bodies[n]->GetScale().x;
                    // This is twice the energy of motion for a mass of 1: the square of the speed
                    // plus the moment times the square of the spin. Divided by twice the gravity,
                    // it becomes a height.
                    const float motion = speed.Dot(speed) + spin.Dot(spin) / 8;
                    // The height that it could reach. In the solver's substeps, a throw gets a little less high.
                    const float reach = bodies[n]->GetPosition().y + motion / (2 * gravity) - speed.y / (2 * 480);
                    // The reach is compared with the least so far and not with the step before, so
                    // that many small gains add up and are found too. It may sink at any time,
                    // through friction or a dull bounce.
                    ASSERT_LT(reach, least[n] + 0.3f) << n << " on a " << name << " at " << rate << ", step " << step;
                    least[n] = std::min(least[n], reach);
                }
            }
        }
}

TEST_F(Grounds, BallsBounceStraightUp)
{
    for (const bool mesh : { false, true })
    {
        bodies.clear();
        if (mesh)
            Add(CreateMeshCollider(CreatePlaneMesh(64, 64, 64, 64)), 0, {});
        else
            AddTerrain([](float, float) { return 0; });
        std::vector<Vec3> places;
        for (int n = 0; n < 48; ++n)
        {
            const float along = n % 4 * 0.33f; // on corners, edges and diagonals too
            // The reference is good until the next emplace_back, and is not used beyond this
            // round.
            const Vec3& place = places.emplace_back(n % 8 * 3 - 12 + along, 1 + n * 0.1f,
                                                    n / 8 * 3 - 9 + std::array{ 0.f, along, 0.5f }[n % 3]);
            Add(CreateSphereCollider(n % 2 ? 0.5f : 0.125f), 1, place)->SetElasticity(0.8f);
        }
        Pass(4);
        for (size_t n = 0; n < places.size(); ++n)
        {
            const Vec3 place = bodies[n + 1]->GetPosition();
            // The height is compared with itself, so this looks at drift to the sides alone.
            EXPECT_TRUE(Near(place, { places[n].x, place.y, places[n].z }, 0.01f)) << n << (mesh ? " on a mesh" : "");
        }
    }
}

TEST_F(Grounds, ATurnedBallBouncesOnTheCornersOfTriangles)
{
    AddTerrain([](float, float) { return 0; });
    for (int n = 0; n < 25; ++n)
    {
        // The balls start above whole metres, where the corners of the triangles are.
        const Body ball = Add(CreateSphereCollider(0.5f), 1, { n % 5 * 5 - 10.f, 3, n / 5 * 5 - 10.f },
                              { n * 37.f, n * 71.f, n * 13.f });
        ball->SetElasticity(1);
        ball->SetFriction(0, 0);
    }
    std::vector<float> tops(bodies.size());
    Pass(60);
    // A bounce of 2.5 metres takes about 1.4 seconds, so two seconds surely contain a highest
    // point.
    Pass(2,
         [&]
         {
             for (size_t n = 1; n < bodies.size(); ++n) tops[n] = std::max(tops[n], bodies[n]->GetPosition().y);
         });
    for (size_t n = 1; n < bodies.size(); ++n) EXPECT_NEAR(tops[n], 3, 0.1f) << n;
}

TEST_F(Grounds, EdgesCarryWhatLiesAcrossThem)
{
    // A ridge of height 2 runs along x = -8, and the ground is flat from x = -4 on.
    AddTerrain([](float x, float) { return std::max(2 - std::abs(x + 8) / 2, 0.f); });
    Add(CreateMeshBox(Vec3(4)), 0, { 8, 0, 0 });
    const Body plank = Add(CreateBoxCollider(1, 0.2f, 3), 1, { -8, 2.1f, 0.3f });
    const Body ball = Add(CreateSphereCollider(0.5f), 1, { -8, 2.5f, 5.3f });
    // The block ends at x = 10. One cube has its middle 0.2 inside this edge and stays, the other
    // 0.2 beyond it and tips over.
    const Body held = AddCube(1, { 9.8f, 2.5f, 1 }), tipping = AddCube(1, { 10.2f, 2.5f, -1 });
    // The plank and the ball are only balanced on the ridge, so they are checked early.
    Pass(0.5f);
    for (const auto& [body, height] : { std::pair(plank, 2.1f), { ball, 2.5f } })
        EXPECT_NEAR(body->GetPosition().y, height, 0.01f);
    Pass(2);
    EXPECT_TRUE(Near(held->GetPosition(), { 9.8f, 2.5f, 1 }, 0.01f));
    EXPECT_NEAR(tipping->GetPosition().y, 0.5f, 0.1f);
}

TEST_F(Grounds, RoundThingsRollFreelyOverTriangles)
{
    AddTerrain([](float, float) { return 0; });
    const Vec3 lying(90, 0, 0);
    const Body rollers[] = { Add(CreateSphereCollider(0.5f), 1, { -20, 0.5f, -5.2f }),
                             Add(CreateCylinderCollider(0.5f, 1.5f), 1, { -20, 0.5f, 0.3f }, lying),
                             Add(CreateCapsuleCollider(0.5f, 2), 1, { -20, 0.5f, 5.4f }, lying) };
    for (const Body& roller : rollers)
    {
        roller->SetVelocity(6, 0, 0);
        // A spin of 12 at a radius of 0.5 matches the speed of 6, so the bodies roll from the
        // start without sliding. In the end, all three must have lost the same little, whatever
        // edges they crossed.
        roller->SetAngularVelocity(0, 0, -12);
    }
    Pass(4);
    for (const Body& roller : rollers) EXPECT_TRUE(Near(roller->GetVelocity(), { 5, 0, 0 }, 0.1f));
}

TEST_F(Grounds, NarrowTrianglesDisturbNothingOnASlope)
{
    const Mat4 slope({}, { 0, 30, -14 }, Vec3(1));
    std::vector<Vec3> undisturbed;
    // The width of 0 must come first, as its places are what the others are compared with. It
    // makes triangles without area, the other two widths make very narrow ones between the
    // squares.
    for (const float width : { 0.f, 2e-6f, 0.003f })
    {
        bodies.clear();
        std::vector<Collider::Polygon> floor;
        const auto add = [&](float from, float to)
        {
            const Vec3 a = slope * Vec3(from, 0, -6), b = slope * Vec3(from, 0, 6), c = slope * Vec3(to, 0, 6);
            floor.insert(floor.end(), { { a, b, c }, { a, c, slope * Vec3(to, 0, -6) } });
        };
        for (int n = 1; n <= 16; ++n)
        {
            add(n - 1, n - width);
            add(n - width, n);
        }
        Add(CreateMeshCollider(floor), 0, {});
        Add(CreateSphereCollider(0.5f), 1, slope * Vec3(1, 0.5f, -3));
        const Mat4 across = slope * Mat4({}, { 90, 0, 0 }, Vec3(1));
        Add(CreateCapsuleCollider(0.5f, 2), 1, slope * Vec3(1, 0.5f, 0), across.GetRotation());
        // Without friction the box slides, while the ball and the capsule can roll.
        Add(CreateBoxCollider(1, 1, 1), 1, slope * Vec3(1, 0.5f, 3), slope.GetRotation())->SetFriction(0, 0);
        Pass(2);
        for (size_t n = 1; n < bodies.size(); ++n)
        {
            const Vec3 place = bodies[n]->GetPosition();
            if (width == 0) undisturbed.push_back(place);
            EXPECT_TRUE(Near(place, undisturbed[n - 1], 0.2f)) << n << " over " << width;
        }
        // The ball starts about 3.2 from the origin. This makes sure that it has moved, as bodies
        // that stick would agree in all rounds.
        EXPECT_GT(undisturbed[0].Length(), 4);
    }
}

TEST_F(Grounds, ACharacterCrossesHillsAndClimbsStairsOfBrushes)
{
    const auto terrain = AddTerrain([](float x, float z) { return x < 0 ? std::sin(x / 2) * std::cos(z / 3) : 0; });
    // Step n begins at x = 2 + 0.35 * n and its top is at 0.25 * n, so the last is at a height of
    // 2.
    for (int n = 1; n <= 8; ++n) AddBrush({ 10, 0.25f, 4 }, { 7 + n * 0.35f, n * 0.25f - 0.125f, 0 });
    // This wall has its face at x = 9 and stops the player on the top step.
    AddBrush({ 1, 8, 4 }, { 9.5f, 0, 0 });
    const Body player = AddPlayer({ -20, 1, 0.3f });
    Pass(10,
         [&]
         {
             player->SetInput(90, 4);
             const Vec3 place = player->GetPosition();
             EXPECT_GT(place.y, terrain->GetElevation(place) - 0.05f) << place.x;
         });
    // The way of 28.6 metres takes about 7 seconds at a speed of 4, so the player has reached the
    // wall by then.
    EXPECT_TRUE(Near(player->GetPosition(), { 8.6f, 2, 0.3f }, 0.1f));
}
