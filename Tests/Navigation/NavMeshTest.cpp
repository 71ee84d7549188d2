/*
 * Checks by whole scenes how a navigation mesh is built, kept up to date and searched. A test sets
 * up a world with ground and obstacles, calls Build for a first mesh, and then looks for paths,
 * samples points or lets an agent walk. Later changes to the scene are taken up by World::Update,
 * which starts a rebuild that goes on in the background, so a test has to wait until IsRebuilding
 * is false before it judges the result. Expected lengths are worked out on paper from the
 * geometry, with a tolerance for the mesh's cells.
 */
#include "Tests/Navigation/Yard.h"

#include "Brushes/Brush.h"
#include "Navigation/Detour.h"
#include "Physics/Collider.h"
#include "Terrain/MeshLayer.h"
#include "Terrain/Terrain.h"
#include "World/Scenes/Scene.h"

#include <unistd.h>

using namespace Corvane;

namespace
{

constexpr float NOT_A_NUMBER = std::numeric_limits<float>::quiet_NaN();
// The second placement shifts, tilts and turns the mesh, so a mix-up of world space and mesh space
// that goes unnoticed at the origin shows there.
constexpr std::pair<Vec3, Vec3> PLACEMENTS[] = { { {}, {} }, { { 100, 20, -50 }, { 10, 70, 0 } } };

}

TEST(NavMesh, APathLeadsThroughTheGapWhereverTheMeshIsPut)
{
    for (const auto& [position, rotation] : PLACEMENTS)
    {
        Yard yard(position, rotation);
        yard.AddWall();
        yard.navmesh->Build();
        // Two slanted legs of hypot(10.5, 7) = 12.62 and a straight piece of 2 through the gap
        // make 27.24.
        const float onpaper = 2 * std::hypot(10.5f, 7.0f) + 2; // half a unit clear of the wall
        EXPECT_NEAR(Length(yard.Path()), onpaper, 0.7f);
        // Build has already taken in the wall and the floor, so the next update must find nothing
        // left to do.
        yard.world->Update();
        EXPECT_FALSE(yard.navmesh->IsRebuilding());

        // The finished mesh is moved without a new Build. Its tiles go along with it, so the same
        // path must come out at the new place, with both ends where At now puts them.
        yard.navmesh->SetRotation(0, -30, 0);
        yard.navmesh->SetPosition(7, 8, 9);
        const auto path = yard.Path();
        ASSERT_NEAR(Length(path), onpaper, 0.7f);
        EXPECT_LT(path.front().DistanceToPoint(yard.At(Yard::SOUTH)), 1e-3f);
        EXPECT_LT(path.back().DistanceToPoint(yard.At(Yard::NORTH)), 1e-3f);
    }
}

TEST(NavMesh, FollowsWhatHappensToAnObstacle)
{
    for (const auto& [position, rotation] : PLACEMENTS)
    {
        Yard yard(position, rotation);
        yard.AddWall();
        yard.navmesh->Build();
        auto crate = yard.MakeCrate();
        // This update starts the rebuild for the new crate. Until that is done the gap still
        // counts as open, and queries go on being answered.
        yard.world->Update();
        EXPECT_FALSE(yard.Path().empty()) << "the old tiles serve meanwhile";
        EXPECT_FALSE(yard.IsOpenOnceSettled());

        // Kept here because the "collider" change takes it off the crate and has to give the same
        // one back.
        const auto collider = crate->GetCollider();
        const std::shared_ptr<Entity> pivot = CreatePivot(yard.world), holder = CreateModel(yard.world);
        // A parent that is switched off takes its children out of the mesh. The holder keeps its
        // default, so a crate below it still counts.
        pivot->SetNavObstacle(false);
        std::shared_ptr<NavAgent> agent;
        // Whatever hangs on an agent moves about with it and must not block the mesh. The holder
        // is attached, and the crate comes along as its child.
        const auto carry = [&]
        {
            agent = CreateNavAgent(yard.navmesh);
            holder->Attach(agent);
        };
        const auto putback = [&] { yard.Put(*crate, Yard::GAP); };
        // The rows build on one another: "parent" leaves the crate below the holder, which the
        // rows after it then move, switch off or attach. Their order matters, and each close must
        // leave the gap shut for the next row. In "agent gone" the crate is put back into the gap
        // while it is still carried, so it is the end of the agent alone that shuts the gap.
        const struct
        {
            const char* name;
            std::function<void()> open, close;
        } changes[] = {
            { "moved",
              [&] {
                  yard.Put(*crate, { 12, 1.5f, 12 });
              },
              putback },
            { "collider", [&] { crate->SetCollider(); }, [&] { crate->SetCollider(collider); } },
            { "trigger", [&] { crate->SetCollisionType(COLLISION_TRIGGER); },
              [&] { crate->SetCollisionType(COLLISION_SCENE); } },
            { "flag", [&] { crate->SetNavObstacle(false); }, [&] { crate->SetNavObstacle(true); } },
            { "parent", [&] { crate->SetParent(pivot); }, [&] { crate->SetParent(holder); } },
            { "parent's flag", [&] { holder->SetNavObstacle(false); }, [&] { holder->SetNavObstacle(true); } },
            { "parent moved", [&] { holder->SetPosition(0, 50, 0); }, [&] { holder->SetPosition(0, 0, 0); } },
            { "detached", carry, [&] { holder->Detach(), putback(); } },
            { "agent gone", [&] { carry(), yard.Settle(), putback(); }, [&] { agent.reset(); } },
        };
        for (const auto& change : changes)
        {
            change.open();
            EXPECT_TRUE(yard.IsOpenOnceSettled()) << change.name;
            change.close();
            EXPECT_FALSE(yard.IsOpenOnceSettled()) << change.name;
        }
        // Taken from the holder and settled first, so that what opens the gap afterwards is the
        // crate's own end.
        crate->SetParent(nullptr);
        yard.Settle();
        crate.reset();
        EXPECT_TRUE(yard.IsOpenOnceSettled());
    }
}

TEST(NavMesh, EachPartOfAGroupCountsByItsOwnFlag)
{
    Yard yard;
    yard.AddWall();
    const auto crate = yard.AddBox(Yard::GAP, { 4, 3, 1 });
    const std::shared_ptr<Entity> level = CreatePivot(yard.world), walls = CreatePivot(yard.world);
    walls->SetParent(level);
    // This makes two levels: the floor hangs directly on the level, the wall and the crate on a
    // group within it. Switching off the inner group must then leave the floor walkable.
    for (const auto& box : yard.boxes) box->SetParent(box == yard.floor ? level : walls);
    const auto isopen = [&]
    {
        EXPECT_TRUE(yard.navmesh->IntersectsPoint(Yard::SOUTH, 0.1f, 0.2f)) << "the floor counts";
        return !yard.Path().empty();
    };
    yard.navmesh->Build();
    EXPECT_FALSE(isopen());

    crate->SetCollisionType(COLLISION_NONE);
    yard.Settle();
    EXPECT_TRUE(isopen());
    crate->SetNavObstacle(true); // it need not be solid for that
    yard.Settle();
    EXPECT_FALSE(isopen());

    // A group that is switched off outweighs the flag of its parts: the crate's own flag is still
    // true here, and yet the gap opens.
    walls->SetNavObstacle(false);
    yard.Settle();
    EXPECT_TRUE(isopen());
    walls->SetNavObstacle(true);

    // A pivot that was told false and one that was told nothing must still differ after saving and
    // loading. The first opens the gap for the crate below it, the second leaves the crate to its
    // own flag, which is true.
    for (const bool told : { true, false })
    {
        const auto scene = CreateScene();
        const auto pivot = CreatePivot(yard.world);
        if (told) pivot->SetNavObstacle(false);
        scene->AddEntity(pivot);
        // The process id keeps test runs that go on at the same time from writing to one another's
        // file.
        const std::string file = testing::TempDir() + "pivot-" + std::to_string(getpid()) + ".map";
        ASSERT_TRUE(scene->Save(WString(file)));
        const auto loaded = LoadMap(yard.world, WString(file));
        std::remove(file.c_str());
        crate->SetParent(loaded->entities.at(0));
        yard.Settle();
        EXPECT_EQ(isopen(), told) << "a map tells the two apart";
        // The loaded scene goes at the end of this round, so the crate is released from its pivot
        // before that.
        crate->SetParent(nullptr);
    }
}

/// Their steps begin on the borders between cells, as in a level that was built on a grid.
TEST(NavMesh, StairsLeadUpInEveryDirection)
{
    Yard yard;
    const auto level = CreatePivot(yard.world); // its parts are taken from the ground upwards
    yard.floor->SetParent(level);
    const Vec3 directions[] = { { 0, 0, 1 }, { 0, 0, -1 }, { 1, 0, 0 }, { -1, 0, 0 } };
    for (const Vec3& way : directions)
        for (int step = 1; step <= 8; step++)
        {
            // Five steps rise by 0.3 to 1.5, and steps 6 to 8 stay at that height as a landing.
            // The goal at distance 10 lies on it, as step 6 reaches from 9 to 10 and step 7 from
            // 10 to 11.
            const float height = 0.3f * std::min(step, 5);
            // One unit deep along the way and three wide across it. A box is placed by its centre,
            // hence the half height below.
            const Vec3 size(way.x ? 1 : 3, height, way.z ? 1 : 3);
            yard.AddBox(way * (3.5f + step) + Vec3(0, height / 2, 0), size)->SetParent(level);
        }
    yard.navmesh->Build();
    for (const Vec3& way : directions)
        EXPECT_FALSE(yard.navmesh->PlotPath(Vec3(), way * 10 + Vec3(0, 1.5f, 0)).empty()) << way.ToString().ToUtf8();
}

/// Who clicks on a house sends an agent up to its wall, not into it.
TEST(NavMesh, ThereIsNoGroundWithinSolids)
{
    Yard yard({ 100, -20, 50 }, { 0, 23, 0 });
    const Vec3 sizes[] = { { 8, 4, 8 }, { 5, 30, 5 }, { 5, 30, 5 } };        // the mesh is 10 high
    const Vec3 places[] = { { 0, 2, 0 }, { 10, 14, 10 }, { 10, -11, -10 } }; // on the floor, and down to its top
    for (int i = 0; i < 3; i++) yard.AddBox(places[i], sizes[i], { 0, 30, 0 });
    // This box reaches from -20 up to 0, so its top is level with the floor while its body goes
    // down past the mesh.
    yard.AddBox({ 0, -10, 0 }, { 32, 20, 32 }); // the ground goes on below the mesh
    yard.navmesh->Build();
    for (int i = 0; i < 3; i++)
    {
        // The floor is the first of the yard's boxes, so the houses begin at index 1.
        const Entity& house = *yard.boxes[i + 1];
        // The base is the point at ground level in the house's own space. For the third house,
        // whose centre is at -11, that is 11 above its middle.
        const Vec3 half = sizes[i] / 2, base(0, -places[i].y, 0);
        // One point on each of the four walls, a unit away from the middle of the wall. The path
        // has to end beside it.
        for (const Vec3& wall : { Vec3(half.x, 0, 1), Vec3(-half.x, 0, 1), Vec3(1, 0, half.z), Vec3(1, 0, -half.z) })
            EXPECT_FALSE(yard.navmesh->PlotPath(yard.At(Yard::SOUTH), house.matrix * (base + wall)).empty()) << i;
        for (int n = 0; n < 300; n++)
        {
            // In the house's own space the turned house is an upright box, so a plain box test
            // will do. It is shrunk by 0.1 to let points on the very edge pass.
            const Vec3 point = house.matrix.Inverse() * yard.navmesh->RandomPoint();
            EXPECT_FALSE(Aabb(-half, half).IntersectsPoint(point, -0.1f)) << i << ": " << point.ToString().ToUtf8();
        }
    }
    // A sphere round the whole yard encloses it without touching the ground. What lies inside it
    // must not be taken for solid.
    const auto sky = CreateSphere(yard.world, 90);
    sky->SetPosition(yard.At({}));
    yard.navmesh->Build();
    EXPECT_FALSE(yard.navmesh->PlotPath(yard.At(Yard::SOUTH), yard.At(Yard::NORTH)).empty());
}

TEST(NavMesh, HasNoGroundInTheHolesOfATerrain)
{
    const auto world = CreateWorld();
    const auto terrain = CreateTerrain(world, 64);
    terrain->SetPosition(0, 3, 0);
    // The ramp and the floor lie below the terrain at height 3, so the cellar can be reached only
    // once there is a hole above the ramp.
    const auto ramp = CreateBox(world, 4, 0.2f, 10), floor = CreateBox(world, 4, 0.2f, 6);
    ramp->SetPosition(0, 1.5f, -3.5f);
    ramp->SetRotation(20, 0, 0);
    floor->SetPosition(0, -0.2f, 3.5f);
    const auto navmesh = CreateNavMesh(world, 20, 4, 4);
    const Vec3 south(0, 3, -11), north(0, 3, 11), cellar(0, 0, 4);
    const auto settle = [&]
    {
        // Update comes before the first look at IsRebuilding, as it is what picks up the change.
        // Asked the other way round, the loop could end before the rebuild has begun.
        for (world->Update(); navmesh->IsRebuilding(); world->Update()) Sleep(1);
    };
    navmesh->Build();
    EXPECT_FALSE(navmesh->PlotPath(south, north).empty());
    EXPECT_TRUE(navmesh->PlotPath(south, cellar).empty());

    // The terrain is centred, so row 40 lies at z = 40 - 32 = 8 and cuts off the north along its
    // full width. The second hole covers x from -2 to 2 and z from -8 to 6, which uncovers the
    // ramp.
    for (int x = 0; x < 64; ++x) terrain->SetTileHidden(x, 40, true); // a trench
    for (int x = 30; x < 34; ++x)
        for (int z = 24; z < 38; ++z) terrain->SetTileHidden(x, z, true);
    settle();
    EXPECT_TRUE(navmesh->PlotPath(south, north).empty());
    EXPECT_FALSE(navmesh->PlotPath(south, cellar).empty());
    // With the trench closed the north is within reach again, although the hole over the ramp
    // stays: it is only 4 wide, and a path can go round it.
    for (int x = 0; x < 64; ++x) terrain->SetTileHidden(x, 40, false);
    settle();
    EXPECT_FALSE(navmesh->PlotPath(south, north).empty());
}

TEST(NavMesh, HiddenObstaclesCount)
{
    Yard yard;
    yard.AddWall();
    auto door = yard.MakeCrate();
    door->SetHidden(true);
    yard.navmesh->Build();
    EXPECT_TRUE(yard.Path().empty());
    yard.Put(*door, { 12, 1.5f, 12 });
    EXPECT_TRUE(yard.IsOpenOnceSettled());
    yard.Put(*door, Yard::GAP);
    EXPECT_FALSE(yard.IsOpenOnceSettled());
    // Showing the door again changes nothing for the mesh, since it counted while it was hidden.
    door->SetHidden(false);
    EXPECT_FALSE(yard.IsOpenOnceSettled());
    door.reset();
    EXPECT_TRUE(yard.IsOpenOnceSettled());
}

TEST(NavMesh, TheLastRebuildSeesTheLastPosition)
{
    Yard yard;
    yard.AddWall();
    const auto crate = yard.MakeCrate();
    for (const bool closes : { true, false, true })
    {
        // The crate slides between 12 units off and the gap in 31 steps, with an update after
        // each. Changes thus arrive while earlier rebuilds may still be running, and the result
        // must fit step 30 and none before it.
        for (int step = 0; step <= 30; step++, yard.world->Update())
            yard.Put(*crate, Yard::GAP + Vec3(0, 0, 0.4f * (closes ? 30 - step : step)));
        EXPECT_EQ(yard.IsOpenOnceSettled(), !closes);
    }
}

TEST(NavMesh, StepsRoofsAndSlopesHaveTheirLimits)
{
    const auto step = [](float height)
    {
        Yard yard;
        // Raises the northern half by the given height, with the edge at z = 0 across the full
        // width, so there is no way round the step.
        yard.AddBox({ 0, height / 2, 8 }, { 32, height, 16 });
        yard.navmesh->Build();
        return !yard.navmesh->PlotPath(Yard::SOUTH, Yard::NORTH + Vec3(0, height, 0)).empty();
    };
    const auto roof = [](float height)
    {
        Yard yard;
        // The slab is 0.5 thick, so a centre at height + 0.25 puts its underside exactly at the
        // given height.
        yard.AddBox({ 0, height + 0.25f, 0 }, { 32, 0.5f, 4 });
        yard.navmesh->Build();
        return !yard.Path().empty();
    };
    const auto ramp = [](float angle)
    {
        Yard yard;
        const auto slope = yard.AddBox({}, { 32, 0.1f, 11 }, { -angle, 0, 0 });
        yard.navmesh->Build();
        // At 30 degrees the goal is 4.5 * sin(30) = 2.25 above the middle of the slope. The last
        // argument of 0 keeps the floor below from standing in for it.
        return !yard.navmesh->PlotPath(Yard::SOUTH, slope->matrix * Vec3(0, 0, 4.5f), 100, 0).empty();
    };
    // The limits lie somewhere between the values that pass here and those that fail below: a step
    // between 0.4 and 0.7, headroom between 1.5 and 2.2, a slope between 30 and 55 degrees.
    EXPECT_TRUE(step(0.4f) && roof(2.2f) && ramp(30));
    EXPECT_FALSE(step(0.7f));
    EXPECT_FALSE(roof(1.5f));
    EXPECT_FALSE(ramp(55));
}

TEST(NavMesh, NoPathLeadsFromStoreyToStorey)
{
    Yard yard;
    // The upper storey has its underside at 0.9 and its top at 1. An agent 0.8 high fits beneath
    // it, which is why the mesh is made anew with that height.
    yard.AddBox({ 0, 0.95f, 0 }, { 32, 0.1f, 32 });
    yard.navmesh = CreateNavMesh(yard.world, 10, 4, 4, 32, 0.25f, 0.4f, 0.8f);
    yard.navmesh->Build();
    EXPECT_FALSE(yard.Path().empty());
    // A tolerance of 0.1 is far less than the unit between the storeys, so the goal cannot be
    // moved down to the lower one.
    EXPECT_TRUE(yard.navmesh->PlotPath(Yard::SOUTH, Yard::NORTH + Vec3(0, 1, 0), 100, 0.1f).empty());
}

TEST(NavMesh, CoversAsManyTilesAsALandNeeds)
{
    const auto world = CreateWorld();
    const auto ground = CreateBox(world, 520, 1, 520);
    // 130 tiles of 4 cells of size 1 make 520 units, as wide as the ground. That is 16900 tiles,
    // and the path crosses them from corner to corner.
    const auto navmesh = CreateNavMesh(world, 10, 130, 130, 4, 1, 0);
    navmesh->Build();
    EXPECT_FALSE(navmesh->PlotPath({ -255, 0.5f, -255 }, { 255, 0.5f, 255 }, 1000).empty());
}

TEST(NavMesh, AsManyTilesLeaveRoomForThinPosts)
{
    Yard yard;
    // The posts stand in ten rows of ten, 1.6 apart, each turned differently so that their
    // outlines break up the ground. They lie between 0 and 16, which is a single tile of 64 cells
    // of 0.25, and that tile gets very many polygons.
    for (int n = 0; n < 100; n++)
        yard.AddBox({ 0.8f + n % 10 * 1.6f, 1.5f, 0.8f + n / 10 * 1.6f }, { 0.3f, 3, 0.3f }, { 0, 31.0f * n, 0 });
    const auto count = [&](int tiles)
    {
        yard.navmesh = CreateNavMesh(yard.world, 10, tiles, tiles, 64, 0.25f, 0.2f);
        yard.navmesh->Build();
        int places = 0;
        // Samples a grid of 31 by 31 points at half a unit and counts those with ground. The
        // number stands for the shape of the mesh, so that two meshes can be compared.
        for (int n = 0; n < 961; n++) places += yard.navmesh->IntersectsPoint({ n % 31 * 0.5f, 0, n / 31 * 0.5f });
        return places;
    };
    const int places = count(2);
    EXPECT_GT(places, 500);
    const PrintLog log;
    // 256 * 256 = 65536 tiles leave fewer bits for the polygons of a tile than four do. The
    // crowded tile must come out the same all the same, and without an error in the log.
    EXPECT_EQ(count(256), places);
    EXPECT_EQ(log.GetErrors().size(), 0u);
}

TEST(NavMesh, AsManyTilesAsPossibleFit)
{
    const Navigation::NavSettings settings{ 10, { 256, 256 }, 32, 0.25f };
    const auto fitting = [&](int tiles, int heavy, int polygons)
    {
        std::vector<int> counts(tiles, 10);
        std::fill_n(counts.begin(), heavy, polygons);
        return Navigation::GetTileBits(settings, counts);
    };
    // The results agree with 22 bits shared by tile and polygon numbers. 65536 tiles need 16,
    // which leaves 6 bits or 64 polygons, enough for 10. For 30000 tiles 15 bits do, and the 7
    // left hold 128 polygons, enough for 100.
    EXPECT_EQ(fitting(65536, 0, 0), 16);
    EXPECT_EQ(fitting(30000, 1, 100), 15);
    // With 16 bits the one tile of 100 polygons exceeds 64 and is lost. With 15 there would be
    // room for 32768 tiles, and 7232 would be lost. If 20000 tiles are heavy, the balance tips to
    // 15.
    EXPECT_EQ(fitting(40000, 1, 100), 16) << "one is lost";
    EXPECT_EQ(fitting(40000, 20000, 100), 15) << "some that are light are lost";
    // 60000 polygons need 16 bits, so 6 are left for tiles.
    EXPECT_EQ(fitting(1, 1, 60000), 6);
}

TEST(NavMesh, FlatGroundStaysFlatBesideALowCrate)
{
    Yard yard;
    yard.AddBox({ -10.6f, 0.25f, 9.3f }, { 5.1f, 0.5f, 2.2f }); // next to a corner of four tiles
    yard.navmesh->Build();
    // The crate ends at x = -8.05 and is half a unit high. Ground that were drawn up towards its
    // top would miss the 0.15 allowed here.
    for (float x = -6; x < 0; ++x)
        for (float z = 4; z < 12; ++z)
            EXPECT_TRUE(yard.navmesh->IntersectsPoint({ x, 0, z }, 0, 0.15f)) << x << " " << z;
}

TEST(NavMesh, EveryKindOfColliderIsWalkedOnItsUpperSide)
{
    const auto box = CreateBoxCollider(12, 6, 12);
    // The box has its top at 6 / 2 = 3. The sphere and the capsule are shifted down so that theirs
    // come to the same height, where the path is looked for.
    const std::shared_ptr<Collider> colliders[] = {
        box,
        CreateCylinderCollider(6, 6),
        CreateConeCollider(12, 6),
        CreateSphereCollider(12, 0, -9, 0),
        CreateCapsuleCollider(12, 30, 0, -12, 0),
        CreateChamferCylinderCollider(10, 6),
        CreateConvexHullCollider(CreateBox(nullptr, 12, 6, 12)->GetMesh(0)),
        CreateMeshCollider(CreateBox(nullptr, 12, 6, 12)->GetMesh(0)),
        CreateCompoundCollider({ box, CreateBoxCollider(1, 1, 1, 8, 0, 0) }),
    };
    for (const auto& collider : colliders)
    {
        // A negative scale turns the winding of the triangles round. The upper side must still be
        // the one that is walked on, and not the underside at -3.
        for (const float mirror : { 1.0f, -1.0f })
        {
            const auto world = CreateWorld();
            const auto navmesh = CreateNavMesh(world, 10, 2, 2);
            const auto ground = CreateModel(world);
            ground->SetCollider(collider);
            ground->SetScale(mirror, 1, 1);
            navmesh->Build();
            EXPECT_FALSE(navmesh->PlotPath({ -2, 3, 1 }, { 2, 3, 1 }, 100, 0).empty()) << collider->kind << mirror;
            EXPECT_FALSE(navmesh->IntersectsPoint({ 2, -3, 1 })) << collider->kind << mirror;
        }
    }
}

TEST(NavMesh, TilesOfSmallTrianglesJoinForThinAgents)
{
    for (const float radius : { 0.0f, 0.1f })
    {
        const auto world = CreateWorld();
        // 64 parts on 16 units make triangles of 0.25, as small as a cell. The radii are below a
        // cell too, so hardly anything is trimmed along the borders of tiles.
        const auto ground = CreatePlane(world, 16, 16, 64, 64);
        ground->SetCollider(CreateMeshCollider(ground->GetMesh(0), false));
        const auto navmesh = CreateNavMesh(world, 10, 2, 2, 32, 0.25f, radius);
        navmesh->Build();
        const auto agent = CreateNavAgent(navmesh);
        agent->SetPosition(-4, 0, -4);
        ASSERT_TRUE(agent->Navigate(4, 0, 5)) << radius;
        // The way from (-4, -4) to (4, 5) crosses the borders between tiles at 0. It is about 12
        // units long, and the agent has ten seconds for it.
        for (int step = 0; step < 600; step++) navmesh->Update(1 / 60.0f);
        EXPECT_LT(agent->GetPosition().DistanceToPoint(Vec3(4, 0, 5)), 0.2f);
    }
}

TEST(NavMesh, CoversTerrainAndAvoidsItsMeshLayers)
{
    const auto world = CreateWorld();
    const auto navmesh = CreateNavMesh(world, 20, 4, 4);
    const auto terrain = CreateTerrain(world, 64);
    terrain->SetScale(1, 8, 1);
    terrain->SetPosition(3, 1, 2);
    const auto layer = terrain->AddMeshLayer(CreateBox(nullptr, 2, 3, 2), 8);
    // A fixed seed keeps the instances in the same places from run to run.
    layer->SetSeed(1);
    layer->SetCollider(0, CreateBoxCollider(1, 6, 1));
    layer->Fill();
    const iVec2 cell = layer->GetInstancesInRadius(0, 0, 8).at(0);
    const Vec3 trunk = layer->GetFrame() * layer->GetInstancePosition(cell.x, cell.y);

    navmesh->Build();
    EXPECT_TRUE(navmesh->IntersectsPoint(trunk));
    // Without this flag the layer's trees do not count, as the check before has shown, even though
    // they have a collider.
    layer->SetNavObstacle(0, true);
    navmesh->Build();
    for (world->Update(); navmesh->IsRebuilding(); world->Update()) Sleep(1);
    EXPECT_FALSE(navmesh->IntersectsPoint(trunk));
    const auto crate = CreateBox(world);
    // The crate comes to the tree and goes up out of the mesh, so the tile there is rebuilt twice.
    // The tree has to be taken in again each time.
    for (const float height : { 0, 100 }) // it comes and goes
    {
        crate->SetPosition(trunk + Vec3(0, height, 0));
        for (world->Update(); navmesh->IsRebuilding(); world->Update()) Sleep(1);
    }
    EXPECT_FALSE(navmesh->IntersectsPoint(trunk)) << "the tree is still there";

    const Vec3 south(-6, 1, -12), north(-6, 1, 12);
    EXPECT_FALSE(navmesh->PlotPath(south, north).empty());
    // The scale of 8 turns 0.5 into a ridge 4 high that rises within one unit, too steep to climb,
    // along the full width of the terrain.
    for (int x = 0; x < 64; x++) terrain->SetHeight(x, 32, 0.5f); // a ridge
    navmesh->Build();
    EXPECT_TRUE(navmesh->PlotPath(south, north).empty());

    // At height 100 the terrain is above the mesh, so no ground is left, and RandomPoint answers
    // with a zero vector.
    terrain->SetPosition(3, 100, 2);
    for (world->Update(); navmesh->IsRebuilding(); world->Update()) Sleep(1);
    EXPECT_EQ(navmesh->RandomPoint(), Vec3());
}

TEST(NavMesh, APathCrossesTheSeamOfTwoTerrains)
{
    for (const auto& [position, rotation] : PLACEMENTS)
    {
        for (const float width : { 1.0f, 4.0f })
        {
            const auto world = CreateWorld();
            const auto navmesh = CreateNavMesh(world, 10, 4, 4);
            navmesh->SetPosition(position);
            navmesh->SetRotation(rotation);
            const auto at = [&](float x, float z) { return navmesh->GetMatrix() * Vec3(x, 0, z); };
            std::vector<std::shared_ptr<Terrain>> terrains;
            // Four terrains meet at the middle of the mesh. Each is 64 * width wide, so its centre
            // is 32 * width away from both seams.
            for (const auto& [x, z] : { std::pair(-1, -1), { -1, 1 }, { 1, -1 }, { 1, 1 } })
            {
                terrains.push_back(CreateTerrain(world, 64));
                terrains.back()->SetMatrix(navmesh->GetMatrix() *
                                           Mat4(Vec3(x, 0, z) * (32 * width), Vec3(), Vec3(width, 1, width)));
            }
            navmesh->Build();
            // The goal is the start mirrored at the middle, so the straight line runs through the
            // corner where the four meet. The tolerance of 0.01 leaves no room for even a small
            // detour at the seam.
            for (const float x : { -8.0f, 1.0f })
                for (const float z : { -7.0f, 6.0f })
                    EXPECT_NEAR(Length(navmesh->PlotPath(at(x, z), at(-x, -z))), 2 * std::hypot(x, z), 0.01f)
                        << width << ": " << x << " " << z;
            for (float x = -3; x <= 3; x += 0.25f) EXPECT_TRUE(navmesh->IntersectsPoint(at(x, 0.6f * x))) << x;
        }
    }
}

TEST(NavMesh, TheShorterWayRoundAWallIsTakenInEveryDirection)
{
    // The wall reaches from -5 to 7, or mirrored from -7 to 5. The short way passes its near end
    // with half a unit to spare, about 15.4 in all. Round the far end it would be about 18, well
    // outside the tolerance.
    const float onpaper = 2 * std::hypot(5.5f, 5.0f) + 0.5f;
    for (int angle = 0; angle < 360; angle += 15)
    {
        for (const float mirror : { 1.0f, -1.0f })
        {
            for (const bool turned : { true, false }) // the mesh, or only the scene on it
            {
                Yard yard({}, Vec3(0, angle, 0));
                // Taken before the mesh may be turned back below, as the wall and the floor keep
                // this placement and the ends of the path must fit them.
                const Mat4 scene = yard.navmesh->GetMatrix();
                yard.AddBox({ mirror, 1.5f, 0 }, { 12, 3, 1 });
                if (!turned) yard.navmesh->SetRotation(0, 0, 0);
                yard.navmesh->Build();
                const auto path = yard.navmesh->PlotPath(scene * Vec3(0, 0, -5), scene * Vec3(0, 0, 5));
                EXPECT_NEAR(Length(path), onpaper, 0.7f) << angle << " " << mirror << turned;
            }
        }
    }
}

TEST(NavMesh, AWayLeadsThroughAWholeTown)
{
    const auto world = CreateWorld();
    const auto navmesh = CreateNavMesh(world, 10, 40, 40);
    std::vector<std::shared_ptr<Model>> things;
    const auto add = [&](const Vec3& place, const Vec3& size)
    {
        const auto& thing = things.emplace_back(CreateBox(world, size.x, size.y, size.z));
        thing->SetPosition(place);
        return thing;
    };
    add({ 0, -0.5f, 0 }, { 320, 1, 320 });
    for (float x = -156; x < 160; x += 8)
        for (float z = -156; z < 160; z += 8) add({ x, 1, z }, { 2, 2, 2 });
    // The wall reaches from -160 to 144, which leaves a passage of 16 at the eastern end.
    add({ -8, 1.5f, 0 }, { 304, 3, 1 }); // a river, open at one end
    for (const float z : { 117, 123 }) add({ -120, 1.5f, z }, { 7, 3, 1 });
    for (const float x : { -123, -117 }) add({ x, 1.5f, 120 }, { 1, 3, 7 }); // a locked yard
    for (const float z : { 117, 123 }) add({ -53, 1.5f, z }, { 12.3f, 3, 0.3f });
    for (const float x : { -59, -53, -47 }) add({ x, 1.5f, 120 }, { 0.3f, 3, 6.3f }); // two locked rooms
    navmesh->Build();

    // The point in the wall is 0.1 from its outer face and 0.9 from its inner one, so the ground
    // next to it is the street and not the locked yard.
    const Vec3 south(-120, 0, -120), north(-128, 0, 120), yard(-120, 0, 121.5f), wall(-123.4f, 0, 118.5f);
    // The way round the open end of the river is nearly 600 units long, so the limit has to be
    // generous.
    const auto finds = [&](const Vec3& from, const Vec3& to) { return !navmesh->PlotPath(from, to, 2000).empty(); };
    EXPECT_TRUE(finds(south, north) && finds(north, south));
    EXPECT_TRUE(finds(south, wall)) << "on the outer side";
    EXPECT_FALSE(finds(south, yard) || finds(yard, south));
    EXPECT_TRUE(finds({ -53, 0, 128 }, { -53, 0, 122.8f })) << "where both rooms and the street meet";

    const auto agent = CreateNavAgent(navmesh);
    agent->SetPosition(south);
    agent->SetMaxSpeed(60);
    agent->SetMaxAcceleration(600);
    ASSERT_TRUE(agent->Navigate(north, 2000));
    // At a speed of 60 the 1000 steps are enough for about 1000 units, well over the length of the
    // way.
    for (int step = 0; step < 1000; step++) navmesh->Update(1 / 60.0f);
    EXPECT_LT(agent->GetPosition().DistanceToPoint(north), 1) << "not on the near bank";

    const auto gate = add({ 152, 1.5f, 0 }, { 16, 3, 1 });
    // The gate fills the passage exactly, from 144 to 160. Raised to 50 it is above the mesh.
    // Searching twice after each change makes sure that a repeated search agrees with the first.
    for (const bool open : { false, true, false })
    {
        gate->SetPosition(152, open ? 50 : 1.5f, 0);
        for (world->Update(); navmesh->IsRebuilding(); world->Update()) Sleep(1);
        for (int search = 0; search < 2; search++)
        {
            EXPECT_EQ(finds(south, north), open);
            EXPECT_EQ(finds(north, south), open);
            EXPECT_TRUE(finds(south, Vec3(120, 0, -120))) << "on one bank";
        }
    }
}

TEST(NavMesh, MayBeBuiltClearedOrDroppedWhileItRebuilds)
{
    Yard yard;
    yard.world->Update();
    ASSERT_TRUE(yard.navmesh->IsRebuilding());
    yard.floor->SetNavObstacle(false);
    // Build runs while the rebuild with the floor is still under way. Tiles from that older state
    // must not turn up afterwards, or there would be ground where none is left.
    yard.navmesh->Build();
    EXPECT_TRUE(yard.Path().empty());
    yard.floor->SetNavObstacle(true);
    EXPECT_TRUE(yard.IsOpenOnceSettled());

    yard.floor->Translate(0, 0.01f, 0);
    yard.world->Update();
    // The same for ClearTiles: the running rebuild must not bring back what was cleared, so even
    // after settling there is no path.
    yard.navmesh->ClearTiles();
    EXPECT_FALSE(yard.IsOpenOnceSettled());

    yard.floor->Translate(0, 0.01f, 0);
    yard.world->Update();
    yard.floor->SetCollider();
    // The yard gives up its pointer in the middle of a rebuild, after the floor has lost its
    // collider. The mesh still keeps the world alive, and once the mesh goes too, nothing of the
    // unfinished rebuild may hold on to it.
    const std::weak_ptr<World> world = std::exchange(yard.world, nullptr);
    EXPECT_FALSE(world.expired());
    yard.navmesh.reset();
    EXPECT_TRUE(world.expired());
}

TEST(NavMesh, AnswersQueries)
{
    // Turned by 90 degrees about (40, 5, 0), the yard has its north towards positive x, which the
    // count at the end relies on.
    Yard yard({ 40, 5, 0 }, { 0, 90, 0 });
    NavMesh& mesh = *yard.navmesh;
    EXPECT_EQ(mesh.RandomPoint(), Vec3());
    yard.AddWall();
    mesh.Build();

    // Even a path of a hundredth of a unit consists of its start and its end.
    EXPECT_EQ(mesh.PlotPath(yard.At({ 3, 0, 11 }), yard.At({ 3.01f, 0, 11 })).size(), 2u);
    // The path is about 27 units long, so limits this small leave none. The largest limit and
    // tolerance below must in turn give the same path as the defaults.
    for (const int limit : { -1, 0, 2 })
        EXPECT_TRUE(mesh.PlotPath(yard.At(Yard::SOUTH), yard.At(Yard::NORTH), limit).empty());
    EXPECT_EQ(mesh.PlotPath(yard.At(Yard::SOUTH), yard.At(Yard::NORTH), INT_MAX, 1e9f), yard.Path());
    // Values that are not finite or are far too large must give a plain no, and as a box to
    // invalidate they must not start a rebuild.
    for (const float bad : { NOT_A_NUMBER, INFINITY, 1e30f })
    {
        EXPECT_TRUE(mesh.PlotPath(yard.At(Yard::SOUTH), Vec3(bad, 0, 0)).empty());
        EXPECT_FALSE(mesh.IntersectsPoint(Vec3(0, bad, 0), bad, bad));
        mesh.Invalidate(Aabb(Vec3(bad), Vec3(bad)));
    }
    EXPECT_FALSE(mesh.IsRebuilding());

    EXPECT_TRUE(mesh.IntersectsPoint(yard.At(Yard::SOUTH)));
    for (const Vec3& off : { Vec3(-6, 0.1f, -8), Vec3(-6, -0.1f, -8), Vec3(-6, 0, -0.6f), Vec3(20, 0, 8) })
        EXPECT_FALSE(mesh.IntersectsPoint(yard.At(off), 5, 5));

    int north = 0;
    for (int i = 0; i < 400; i++)
    {
        const Vec3 point = mesh.RandomPoint();
        EXPECT_TRUE(mesh.IntersectsPoint(point));
        north += point.x > 40;
    }
    // Both halves are equally large, so about 200 of 400 points fall into each. Chance makes this
    // vary by about 10, and 70 leaves plenty of room.
    EXPECT_NEAR(north, 200, 70);
}

TEST(NavMesh, RefusesSizesThatMakeNoMesh)
{
    // Two negative counts have a positive product, and 65536 * 65536 is 2^32, which is 0 in 32
    // bits. A check of the product alone would let both through.
    const Navigation::NavSettings refused[] = {
        { 0, { 4, 4 }, 32, 0.25f },
        { 10, { 0, 4 }, 32, 0.25f },
        { 10, { -4, -4 }, 32, 0.25f },
        { 10, { 65536, 65536 }, 32, 0.25f },
        { 10, { 4, 4 }, 0, 0.25f },
        { 10, { 4, 4 }, 4091, 0.25f },
        { 10, { 4, 4 }, 32, 0 },
        { 10, { 4, 4 }, 32, 1e38f },
        { 10, { 4, 4 }, 32, 0.25f, -1 },
        { 10, { 4, 4 }, 32, 0.25f, 1e30f },
        { 10, { 4, 4 }, 32, 0.25f, 1, -1 },
        { 10, { 4, 4 }, 32, 0.25f, 1, 1, -1 },
        { NOT_A_NUMBER, { 4, 4 }, 32, 0.25f },
        { 10, { 4, 4 }, 32, 0.25f, 1, 1, 1, INFINITY },
    };
    const PrintLog log;
    for (const auto& settings : refused) EXPECT_FALSE(CreateNavMesh(nullptr, settings)) << &settings - refused;
    // One error for each refusal, no more and no fewer.
    EXPECT_EQ(log.GetErrors().size(), std::size(refused));
}

TEST(NavMesh, SculptingRebuildsTheTilesOverTheEditAndNoOthers)
{
    const auto world = CreateWorld();
    const auto terrain = CreateTerrain(world, 64);
    terrain->SetRotation(0, 90, 0);
    const auto layer = terrain->AddMeshLayer(CreateBox(nullptr, 2, 6, 2), 4);
    layer->SetSeed(1);
    layer->SetNavObstacle(0, true);
    layer->SetInstanceVisible(11, 11, true);
    const Vec3 trunk = layer->GetFrame() * layer->GetInstancePosition(11, 11);
    const auto navmesh = CreateNavMesh(world, 20, 4, 4);
    navmesh->Build();
    // The tree is gone from the layer but still left out of the tile built before. As long as
    // there is no ground at the trunk, its tile has not been rebuilt, which is how the test can
    // tell which tiles an edit touches.
    layer->SetInstanceVisible(11, 11, false); // which only its tile's next build notices

    // Point (24, 26) of the heightmap in the terrain's own space: 24 - 32 = -8 and 26 - 32 = -6.
    const Vec3 spot = terrain->matrix * Vec3(-8, 0, -6);
    for (const float height : { 5.0f, 0.0f, 3.0f }) // only the first one makes the terrain's box grow
    {
        terrain->SetHeight(24, 26, height);
        for (world->Update(); navmesh->IsRebuilding(); world->Update()) Sleep(1);
        EXPECT_EQ(navmesh->IntersectsPoint(spot), height == 0);
        EXPECT_FALSE(navmesh->IntersectsPoint(trunk)) << "its tile was built again";
    }
    // This changes the whole terrain, so now the tile with the trunk is rebuilt as well and has
    // ground there.
    terrain->ClearHeightmap();
    for (world->Update(); navmesh->IsRebuilding(); world->Update()) Sleep(1);
    EXPECT_TRUE(navmesh->IntersectsPoint(spot));
    EXPECT_TRUE(navmesh->IntersectsPoint(trunk));
}

TEST(NavMesh, AvoidsBrushesAndBearsAbsurdObstaclesAndAgents)
{
    Yard yard;
    yard.AddWall();
    const auto brush = CreateBoxBrush(yard.world, 4, 3, 1);
    yard.Put(*brush, Yard::GAP);
    // Such boxes must neither stop the build nor spoil the ground, or the path would stay shut
    // after the brush has gone.
    for (const float bad : { NOT_A_NUMBER, INFINITY, 1e30f })
    {
        yard.AddBox({ -12, 1, 12 }, Vec3(1))->SetScale(bad, 1, 1);
        yard.AddBox({ 12, 1, -12 }, Vec3(1))->SetPosition(0, bad, 0);
    }
    const auto& disc = yard.boxes.emplace_back(CreateSphere(yard.world, 0.5f, 4)); // clipped with much rounding
    disc->SetPosition(0, 1, 14);
    disc->SetRotation(45, 135, 0);
    // 2^31 times its size along two axes, so that a tilted disc runs through the entire mesh and
    // has to be cut down to it from enormous coordinates.
    disc->SetScale(0x1p31f, 0x1p31f, 1);
    disc->SetNavObstacle(true);
    yard.navmesh->Build();
    EXPECT_TRUE(yard.Path().empty());
    brush->SetPosition(0, 50, 0);
    EXPECT_TRUE(yard.IsOpenOnceSettled());

    // The agent's radius is far larger than the mesh. It must still get a path and set off.
    const auto giant = CreateNavAgent(yard.navmesh, 1e6f, 2);
    giant->SetPosition(Yard::SOUTH);
    ASSERT_TRUE(giant->Navigate(Yard::NORTH));
    for (int step = 0; step < 5; step++) yard.world->Update();
    EXPECT_GT(giant->GetVelocity().Length(), 0);
}
