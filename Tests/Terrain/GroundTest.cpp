/*
 * Tests terrain from its raw data up to what physics, picking and scripts make of it. Most tests
 * share the Ground fixture, a world with a terrain of 128 x 64 points in two tiles, and compare
 * two ways to the same answer: edits in steps against one rebuild, picks against extracted
 * triangles, a resting body against a pick. Many of them read a result before world->Update,
 * because it must follow an edit at once; others update first, because bounds, maps or colliders
 * are to be renewed there.
 */
#include "Entities/Pivot.h"
#include "Files/Stream.h"
#include "Graphics/Materials/Texture.h"
#include "Math/Math.h"
#include "Models/Primitives.h"
#include "Physics/Collider.h"
#include "Physics/HeightField.h"
#include "Physics/Simulation/PhysicsShape.h"
#include "Rendering/Statistics.h"
#include "Terrain/TerrainPatchData.h"
#include "Terrain/TerrainTile.h"
#include "Tests/Support/PrintLog.h"
#include "Tests/Support/Script.h"
#include "Tests/Terrain/Landscape.h"
#include "World/World.h"

#include <filesystem>
#include <random>

namespace Corvane
{

class Ground : public testing::Test
{
protected:
    // Moves, turns and stretches the terrain unevenly, so that a test fails when a calculation
    // leaves out part of the matrix or uses one scale for all axes.
    void Distort()
    {
        terrain->SetPosition(20, -5, 7);
        terrain->SetRotation(0, 35, 0);
        terrain->SetScale(2, 3, 0.5f);
    }

    /// The world's place of grid coordinates and a raw height.
    Vec3 At(float x, float height, float y) const
    {
        // The grid is centred on the entity: point (0, 0) of the 128 x 64 terrain lies at (-64,
        // height, -32) before the matrix is applied. The height is the middle argument here,
        // unlike in SetHeight.
        return terrain->matrix * Vec3(x - terrain->resolution.x / 2, height, y - terrain->resolution.y / 2);
    }

    // The ray runs along the terrain's own vertical axis and spans raw heights from 500 to -500,
    // so it also works after Distort.
    PickInfo PickDown(float x, float y) { return world->Pick(At(x, 500, y), At(x, -500, y), 0, true); }
    float Between(float low, float high) { return std::uniform_real_distribution(low, high)(random); }

    bool StepUntil(const std::function<bool()>& condition)
    {
        // At most 2000 updates are made. The condition is asked once more afterwards, so it may
        // also come true in the last step.
        for (int step = 0; step < 2000 && !condition(); ++step) world->Update();
        return condition();
    }

    PrintLog log;
    // The fixed seed gives the same sequence in each run, so a failure can be repeated.
    std::mt19937 random{ 7 };
    std::shared_ptr<World> world = CreateWorld();
    std::shared_ptr<Terrain> terrain = CreateTerrain(world, 128, 64);
};

TEST(TerrainPatches, CoverTheirSquareOnceAndShareTheirBorder)
{
    constexpr uint64_t SIZES[5][2] = {
        { 8450, 49152 }, { 2568, 13812 }, { 2940, 4596 }, { 1032, 2292 }, { 544, 1716 }
    };
    for (int level = 0; level < 5; ++level)
    {
        const std::string name = "Source/patch" + std::to_string(level + 1);
        EXPECT_EQ(TerrainPatchData::Open(name + ".vertexarray")->GetSize(), SIZES[level][0]);
        EXPECT_EQ(TerrainPatchData::Open(name + ".indicearray")->GetSize(), SIZES[level][1]);

        // Triangles of one winding cover a square once when only the edges of its border lack an opposite.
        const auto mesh = CreateMesh();
        TerrainPatchData::FillPatchMesh(*mesh, level);
        std::set<std::pair<Vec3, Vec3>> edges;
        for (size_t first = 0; first < mesh->indices.size(); first += 3)
        {
            const auto corner = [&](int k) { return mesh->vertices[mesh->indices[first + k % 3]].position; };
            // The normal of each triangle has to point up, which also rules out triangles without
            // area.
            ASSERT_GT((corner(1) - corner(0)).Cross(corner(2) - corner(0)).y, 0) << name;
            // An edge that meets its opposite is removed and any other is remembered, so edges
            // inside the patch cancel out in pairs. The index k + 1 wraps from 3 to 0 for the last
            // side.
            for (int k = 0; k < 3; ++k)
                if (!edges.erase({ corner(k + 1), corner(k) })) edges.insert({ corner(k), corner(k + 1) });
        }
        // Four sides of 64 unit edges make 256. All levels must have the same ones, or gaps would
        // open between neighbours of different detail.
        EXPECT_EQ(edges.size(), 256u) << name;
        // The coordinate that both ends share tells which side the edge lies on. It must be a
        // multiple of 64, as x is for an edge from (0, 0, 5) to (0, 0, 6).
        for (const auto& [a, b] : edges)
            EXPECT_TRUE(a.DistanceToPoint(b) == 1 && int(a.x == b.x ? a.x : a.z) % 64 == 0) << name;
    }
    EXPECT_FALSE(TerrainPatchData::Open("Source/patch6.vertexarray"));
}

TEST(TerrainRegions, HoldAllThatHasChangedAndLittleBetween)
{
    std::mt19937 random{ 7 };
    for (int round = 0; round < 300; ++round)
    {
        TerrainRegions regions;
        std::vector<TerrainRegion> edits;
        // Counting down to 0 makes 1 to 30 edits. Their bounds are inclusive, so an edit is 1 to
        // 60 points wide and high.
        for (int edit = random() % 30; edit >= 0; --edit)
        {
            const int x = random() % 900, y = random() % 900;
            regions.Add(edits.emplace_back(TerrainRegion{ x, y, x + int(random() % 60), y + int(random() % 60) }));
        }
        for (const TerrainRegion& edit : edits)
        {
            const auto holds = [&](const TerrainRegion& region)
            { return region.x0 <= edit.x0 && region.y0 <= edit.y0 && region.x1 >= edit.x1 && region.y1 >= edit.y1; };
            const auto meets = [&](const TerrainRegion& region) { return !region.Clip(edit).IsEmpty(); };
            // One region holds the whole edit and no second one touches it, so no changed point is
            // handled twice.
            EXPECT_EQ(std::ranges::count_if(regions, holds), 1);
            EXPECT_EQ(std::ranges::count_if(regions, meets), 1);
        }
        EXPECT_LE(std::ranges::distance(regions), 8);
    }

    TerrainRegions corners;
    // Each of these is a single point. 5 and 6 join into one region and 989 and 990 into another,
    // each 2 x 2 points, instead of one region that spans nearly everything between them.
    for (const int x : { 5, 990, 6, 989 }) corners.Add({ x, x, x, x });
    ASSERT_EQ(std::ranges::distance(corners), 2);
    for (const TerrainRegion& corner : corners) EXPECT_EQ(corner.GetWidth() * corner.GetHeight(), 4);
}

TEST_F(Ground, EditsWithUpdatesBetweenThemEqualOneRebuild)
{
    // This terrain gets the same edits but no update until the end, so it is built in one go and
    // serves as the reference.
    const auto fresh = CreateTerrain(world, 128, 64);
    for (int i = 0; i < 7; ++i) terrain->AddLayer(nullptr), fresh->AddLayer(nullptr);
    for (int edit = 0; edit < 1500; ++edit)
    {
        // The edits crowd around the outer borders and the border between the tiles: x is 0 to 3,
        // 62 to 65 or 125 to 128, and y is 0 to 3 or 61 to 64. The points x = 128 and y = 64 lie
        // just outside and must do no harm.
        const int x = std::array{ 0, 62, 125 }[random() % 3] + random() % 4, y = random() % 2 * 61 + random() % 4;
        const int layer = random() % 7;
        // Both values are drawn before the loop over the targets, so that the two terrains get
        // identical edits.
        const float height = Between(-30, 30), weight = Between(0, 1.1f);
        for (const auto& target : { terrain, fresh })
        {
            if (edit % 3 == 0) target->SetHeight(x, y, height);
            if (edit % 3 != 0) target->SetLayerWeight(layer, x, y, weight, edit % 2);
        }
        // About one edit in four is followed by an update, which leaves groups of different length
        // waiting together.
        if (random() % 4 != 0) continue;
        terrain->Update();
        terrain->SyncPhysics();
    }
    world->Update();
    world->Update();

    const TerrainGround &a = terrain->GetGround(), &b = fresh->GetGround();
    EXPECT_TRUE(AreEqual(a.normalmap, b.normalmap));
    EXPECT_TRUE(AreEqual(a.layermap, b.layermap));
    EXPECT_TRUE(AreEqual(a.weightmap, b.weightmap));
    for (int tile = 0; tile < 2; ++tile)
    {
        EXPECT_EQ(terrain->tiles[tile]->bounds.min, fresh->tiles[tile]->bounds.min);
        EXPECT_EQ(terrain->tiles[tile]->bounds.max, fresh->tiles[tile]->bounds.max);
    }
    // The collider has its own heights, so they are compared point by point with those of the
    // terrain.
    const Physics::HeightField& field = *terrain->collider->physicsshape->heightfield;
    for (int y = 0; y < 64; ++y)
        for (int x = 0; x < 128; ++x) ASSERT_EQ(field.GetElevation(x, y), terrain->GetHeight(x, y));
}

TEST_F(Ground, BoxesFollowHeightsAtOnceAndOnBothSidesOfABorder)
{
    world->Update();
    // Column 64 belongs to the border of both tiles, so both boxes have to reach down to -40.
    terrain->SetHeight(64, 10, -40);
    // Infinity is cut to 65504, the largest finite half-precision number, and NaN leaves the
    // height as it was.
    terrain->SetHeight(3, 3, INFINITY);
    terrain->SetHeight(3, 3, NAN);
    EXPECT_EQ(terrain->GetHeight(3, 3), 65504);
    terrain->SetHeight(3, 3, 90);
    // These short rays run just around the new heights before any update, so they hit only if the
    // boxes have already grown.
    EXPECT_NEAR(world->Pick(At(3, 91, 3), At(3, 89, 3)).position.y, 90, 1e-3f);
    EXPECT_NEAR(world->Pick(At(64, -39, 10), At(64, -41, 10)).position.y, -40, 1e-3f);

    world->Update();
    terrain->tiles[0]->UpdateBounds();
    EXPECT_EQ(terrain->tiles[0]->bounds.min, Vec3(-64, -40, -32));
    EXPECT_EQ(terrain->tiles[0]->bounds.max, Vec3(0, 90, 32));
    EXPECT_EQ(terrain->tiles[1]->bounds.min, Vec3(0, -40, -32));

    // The second write of 0.1 changes nothing and x = 128 is outside the grid, so neither may
    // queue the terrain for rendering again.
    terrain->SetHeight(5, 5, 0.1f);
    world->Update();
    terrain->SetHeight(5, 5, 0.1f);
    terrain->SetHeight(128, 5, 1e4f);
    EXPECT_TRUE(world->terrainrenderqueue.Empty());
}

TEST_F(Ground, NormalsHaveTheWholeScale)
{
    Sculpt(*terrain, [](float x, float y) { return x / 4 + y / 16; });
    Distort();
    // The ground rises by 1/4 along x and 1/16 along y. With the scale (2, 3, 0.5) this becomes
    // 0.25 * 3 / 2 = 0.375 and 0.0625 * 3 / 0.5 = 0.375. The turn by 35 degrees is not in the
    // expected normal.
    const Vec3 expected = Vec3(-0.375f, 1, -0.375f).Normalize();
    EXPECT_LT(terrain->GetNormal(9, 9).DistanceToPoint(expected), 1e-5f);
    EXPECT_LT(terrain->GetNormal(At(9.3f, 0, 9.6f)).DistanceToPoint(expected), 1e-5f);
    world->Update();
    // The steepest rise is 0.375 times the root of 2, about 0.53, which is 27.94 degrees. At scale
    // 1 it is about 0.258, or 14.45 degrees.
    EXPECT_NEAR(terrain->GetSlope(9, 9), 27.94f, 0.5f);
    terrain->SetScale(1);
    world->Update();
    EXPECT_NEAR(terrain->GetSlope(9, 9), 14.45f, 0.5f);

    // A scale of zero leaves no inverse to calculate with. The answers must stay finite, and a ray
    // through the terrain's own position must miss.
    terrain->SetScale(0);
    world->Update();
    EXPECT_TRUE(IsFinite(terrain->GetNormal(9, 9)) && IsFinite(terrain->GetElevation(0.f, 0.f, 0.f)));
    EXPECT_FALSE(world->Pick(Vec3(20, 9, 7), Vec3(20, -9, 7)).success);
}

TEST_F(Ground, LevelGroundHasNoSlopeAndNormalsCanBeRenewedAtOnce)
{
    world->Update();
    EXPECT_EQ(terrain->GetNormal(9, 9), Vec3(0, 1, 0));
    EXPECT_EQ(terrain->GetSlope(9, 9), 0);

    Sculpt(*terrain, [](float x, float) { return x; });
    // The area starts at column -5 and is 15 wide, so it ends before column 10: the normal at 9 is
    // renewed and the one at 10 is still level. What reaches past the grid is cut off.
    terrain->UpdateNormals(-5, 8, 15, 500);
    const auto islevel = [&](int x) { return terrain->GetGround().normalmap->ReadPixel(x, 9) == 0x80808080; };
    EXPECT_TRUE(!islevel(9) && islevel(10));
    terrain->ClearHeightmap();
    terrain->UpdateNormals();
    EXPECT_TRUE(islevel(9));
}

TEST_F(Ground, SlopesAndWhatIsPaintedByThemFollowEditsAtOnce)
{
    const int cliffs = terrain->AddLayer(CreateMaterial());
    terrain->SetLayerSlopeConstraints(cliffs, 35, 90, 10);
    world->Update();
    Sculpt(*terrain, [](float x, float) { return x; });
    // No update has run since the heights changed, so the slope must come from the new ones. 45
    // degrees lies within 35 to 90, and Fill gives the full weight.
    EXPECT_NEAR(terrain->GetSlope(9, 9), 45, 0.01f);
    terrain->Fill(cliffs);
    EXPECT_EQ(terrain->GetLayerWeight(cliffs, 9, 9), 1);

    world->Update();
    terrain->SetScale(1, 2, 1);
    // A height scale of 2 doubles the rise from 1 to 2, and the arc tangent of 2 is 63.43 degrees.
    EXPECT_NEAR(terrain->GetSlope(9, 9), 63.43f, 0.01f);
}

TEST_F(Ground, TheFlatMeshesOfTilesStayOutOfCollidersAndMergedModels)
{
    const auto box = CreateBox(world);
    // As a child of the box, the terrain is within reach of everything that collects the meshes of
    // a hierarchy. Tiles 64 units wide would push the radius far beyond 2.
    terrain->SetParent(box);
    ASSERT_TRUE(box->BuildCollider());
    EXPECT_LT(box->collider->bounds.radius, 2);
    ASSERT_TRUE(box->BuildConvexCollider());
    EXPECT_LT(box->collider->bounds.radius, 2);
    box->Collapse();
    EXPECT_LT(box->localbounds.radius, 2);

    terrain->SetCollider(nullptr);
    EXPECT_TRUE(terrain->BuildCollider());
    EXPECT_EQ(terrain->collider, terrain->GetHeightField());
}

TEST_F(Ground, PicksAndElevationsAgreeWithTheExtractedTriangles)
{
    Sculpt(*terrain, RollingHills);
    Distort();
    const auto mesh = terrain->ExtractMesh(terrain->localbounds);
    // Each cell gives two triangles. They are moved into world space next, so that the same rays
    // can be used on the mesh and on the world.
    ASSERT_EQ(mesh->CountPrimitives(), 2 * 128 * 64);
    mesh->Transform(terrain->matrix);

    int hits = 0;
    for (int ray = 0; ray < 400; ++ray)
    {
        const Vec3 from = At(Between(0, 128), Between(7.1f, 12), Between(0, 64));
        const Vec3 to = At(Between(0, 128), Between(-8, 8), Between(0, 64));
        PickInfo expected;
        const PickInfo pick = world->Pick(from, to, 0, true);
        // Both must agree on misses as well as on hits; only hits have a place and a normal to
        // compare.
        ASSERT_EQ(pick.success, mesh->Pick(from, to, expected, 0, true));
        if (!pick.success) continue;
        ++hits;
        ASSERT_LT(pick.position.DistanceToPoint(expected.position), 0.01f);
        EXPECT_GT(pick.normal.Dot(mesh->GetPrimitiveNormal(expected.primitive)), 0.9999f);
        // GetElevation counts from the entity's own height, which Distort has set to -5, so 5 is
        // taken off to get the world's y.
        EXPECT_NEAR(terrain->GetElevation(pick.position) - 5, pick.position.y, 0.01f);
    }
    // Without enough hits the comparisons above would prove little.
    EXPECT_GT(hits, 100);
    // The first ray meets the edge between two columns, the second a corner. The integer division
    // point / 63 is 0 up to 62 and 1 at 63, which keeps the last corner at (64, 63) instead of the
    // outer border.
    for (int point = 0; point < 64; ++point) // no ray slips through a corner or an edge
        ASSERT_TRUE(PickDown(point + 1, point + 0.5f).success && PickDown(point + 1, point + 1 - point / 63).success);
}

TEST_F(Ground, PicksPassThroughHolesAndFindKids)
{
    terrain->SetTileHidden(10, 20, true);
    const auto box = CreateBox(world);
    box->SetPosition(At(10.5f, -3, 20.5f));
    box->SetParent(terrain);
    // The hidden cell reaches from (10, 20) to (11, 21). Inside it the ray goes on to the box
    // below, while 9.99 and 21.01 are just outside and still hit ground.
    EXPECT_EQ(PickDown(10.1f, 20.9f).entity, box);
    EXPECT_EQ(PickDown(9.99f, 20.5f).entity, terrain);
    EXPECT_EQ(PickDown(10.5f, 21.01f).entity, terrain);
    EXPECT_EQ(PickDown(127.9f, 63.9f).entity, terrain);
    EXPECT_FALSE(PickDown(128.1f, 5).success);
    // This ray ends at -1, above the box, so it finds nothing in the hole.
    EXPECT_FALSE(world->Pick(At(10.5f, 0, 20.5f), At(10.5f, -1, 20.5f)).success);

    box->SetPosition(At(30, 3, 30));
    const PickFilter onlyground = [](std::shared_ptr<Entity> entity, std::shared_ptr<Object>)
    { return AsTerrain(entity) != nullptr; };
    EXPECT_EQ(PickDown(30, 30).entity, box);
    EXPECT_EQ(world->Pick(At(30, 9, 30), At(30, -9, 30), 0, true, onlyground).entity, terrain);
    // The pick mode of the terrain does not extend to its kids: the box is still found, and the
    // ground beside it is not.
    terrain->SetPickMode(PICK_NONE);
    EXPECT_EQ(PickDown(30, 30).entity, box);
    EXPECT_FALSE(PickDown(50, 50).success);
}

TEST_F(Ground, ABodyRestsWhereAPickHitsAndFallsWhenAHoleOpens)
{
    // A basin with a flat floor of radius 3 at height 4 around (40, 30), rising by a quarter
    // beyond it. After Distort the floor lies at 4 * 3 - 5 = 7.
    Sculpt(*terrain, [](float x, float y) { return 4 + std::max(std::hypot(x - 40, y - 30) - 3, 0.0f) / 4; });
    Distort();
    const auto ball = CreateBox(world, 0.4f);
    ball->SetPosition(At(40, 4.5f, 30));
    ball->SetMass(1);
    for (int step = 0; step < 400; ++step) world->Update(); // long enough to fall asleep
    // The ray goes down beside the box, onto the same flat floor but 4 units away, so it does not
    // hit the box itself. Half of the edge length 0.4 is added to reach its middle.
    EXPECT_NEAR(ball->position.y, PickDown(42, 30).position.y + 0.2f, 0.05f);

    // The hole takes in the ground below a body that may be asleep, so opening it must also wake
    // the body.
    for (int y = 27; y < 33; ++y)
        for (int x = 38; x < 42; ++x) terrain->SetTileHidden(x, y, true);
    EXPECT_TRUE(StepUntil([&] { return ball->position.y < 0; }));
}

TEST_F(Ground, EditsOnBothSidesOfASleepingBodyLetItSleep)
{
    const auto crate = CreateBox(world);
    crate->SetPosition(0, 1.5f, 0);
    crate->SetMass(1);
    world->RecordStats(true);
    // Resting on level ground puts the middle of the crate at 0.5. The test goes on only when no
    // body is active any more.
    ASSERT_TRUE(StepUntil([&] { return crate->GetPosition().y < 0.51f && world->physicsstats.activebodies == 0; }));
    for (int step = 0; step < 10; ++step)
    {
        // The three places lie far from the crate in different corners. If their changes were
        // joined into one area, it would cover the crate and wake it.
        terrain->SetHeight(3, 3, step);
        terrain->SetHeight(125, 60, step);
        terrain->SetTileHidden(3, 60, step % 2 == 0);
        world->Update();
        ASSERT_EQ(world->physicsstats.activebodies, 0);
    }
    // These nine points, 63 to 65 by 31 to 33, surround the centre of the grid, where the crate
    // stands. Now it has to wake and sink.
    for (int point = 0; point < 9; ++point) terrain->SetHeight(63 + point % 3, 31 + point / 3, -2);
    EXPECT_TRUE(StepUntil([&] { return crate->GetPosition().y < 0; }));
}

TEST_F(Ground, EditsWithoutAColliderCountWhenItIsBack)
{
    // This reference keeps the collider alive while the terrain is without it.
    const auto collider = terrain->GetCollider();
    world->Update();
    terrain->SetCollider(nullptr);
    Sculpt(*terrain, [](float, float) { return 4; });
    // The update passes while no collider is there, so the change must not be forgotten by the
    // time the old one returns.
    world->Update();

    terrain->SetCollider(collider);
    const auto box = CreateBox(world);
    box->SetPosition(0, 5, 0);
    box->SetMass(1);
    for (int step = 0; step < 100; ++step) world->Update();
    EXPECT_NEAR(box->position.y, 4.5f, 0.05f);
}

TEST_F(Ground, PaintingFollowsItsRules)
{
    struct Stroke
    {
        int layer;
        float weight;
        bool normalize = true;
    };
    const struct
    {
        std::vector<Stroke> strokes;
        LayerTexel layers, weights;
    } cases[] = {
        { { { 2, 1 }, { 5, 0.5f } }, { 2, 5, 0, 0 }, { 128, 128, 0, 0 } },
        { { { 2, 1 }, { 5, 0.5f, false } }, { 2, 5, 0, 0 }, { 255, 128, 0, 0 } },
        { { { 2, 0.2f }, { 5, 0.2f } }, { 2, 5, 0, 0 }, { 51, 51, 0, 0 } },
        { { { 1, 0.2f }, { 2, 0.2f }, { 3, 0.2f }, { 4, 0.2f }, { 5, 7 } }, { 5, 0, 0, 0 }, { 255, 0, 0, 0 } },
        { { { 1, 0.2f }, { 2, 0.2f }, { 3, 0.2f }, { 4, 0.2f }, { 5, 0 } }, { 1, 2, 3, 4 }, { 51, 51, 51, 51 } },
        { { { 1, 0.2f }, { 2, 0.1f }, { 3, 0.1f }, { 4, 0.2f }, { 5, 0.2f } }, { 1, 5, 3, 4 }, { 51, 51, 26, 51 } },
        { { { 1, 1 }, { 1, NAN } }, { 1, 0, 0, 0 }, { 255, 0, 0, 0 } },
    };
    for (int i = 0; i < 6; ++i) terrain->AddLayer(nullptr);
    // Each case paints a column of its own in row 0, so no case sees the strokes of another.
    for (int x = 0; const auto& [strokes, layers, weights] : cases)
    {
        for (const Stroke& stroke : strokes)
            terrain->SetLayerWeight(stroke.layer, x, 0, stroke.weight, stroke.normalize);
        EXPECT_EQ(GetTexels<LayerTexel>(*terrain->GetGround().materialmap)[x], layers) << x;
        EXPECT_EQ(GetTexels<LayerTexel>(*terrain->GetGround().alphamap)[x], weights) << x;
        ++x;
    }

    // The left tile rises at 25 degrees, the right one by 4 per column, which is about 76 degrees
    // and starts at height 56.
    Sculpt(*terrain, [](float x, float) { return x < 64 ? x * std::tan(25 / 57.29578f) : 4 * x - 200; });
    terrain->SetLayerSlopeConstraints(1, 30, 60, 10);
    terrain->SetLayerHeightConstraints(2, 60, NAN, 8);
    terrain->Fill(1);
    terrain->Fill(2);
    // The transition lies outside the limits: for 30 degrees and a width of 10 it runs from 20 to
    // 30, so 25 gets half. In the same way height 56 is halfway from 52 to 60.
    EXPECT_NEAR(terrain->GetLayerWeight(1, 3, 9), 0.5f, 0.01f);
    // At 76 degrees the ground is steeper than 60 plus the transition of 10, so layer 1 is absent
    // there.
    EXPECT_EQ(terrain->GetLayers(80, 9), std::vector{ 2 });
    EXPECT_NEAR(terrain->GetLayerWeight(2, 64, 9), 0.5f, 0.01f);
}

TEST_F(Ground, ACellKeepsItsFourStrongestLayers)
{
    for (int i = 0; i < 7; ++i) terrain->AddLayer(nullptr);
    // Layers 1 to 6 are spread over the four corners of the first cell with weights from 1/16 to
    // 6/16, more layers than a cell can keep.
    for (int layer = 1; layer < 7; ++layer) terrain->SetLayerWeight(layer, layer % 2, layer / 4, layer / 16.0f);
    terrain->Update();
    const TerrainGround& ground = terrain->GetGround();
    EXPECT_EQ(GetTexels<LayerTexel>(*ground.layermap)[0], (LayerTexel{ 6, 5, 4, 3 }));
    // Only layers 6 and 4 are painted at point (0, 1), with 6/16 and 4/16. Scaled to a sum of 1
    // they are 0.6 and 0.4, or 153 and 102, in the slots of the order 6, 5, 4, 3.
    EXPECT_EQ(GetTexels<LayerTexel>(*ground.weightmap)[256], (LayerTexel{ 153, 0, 102, 0 }));
}

TEST_F(Ground, AnInstanceSharesTheGroundAndACopyDoesNot)
{
    const auto grass = CreateMaterial();
    terrain->SetMaterial(grass, true);
    terrain->SetHeight(5, 5, 9);
    const int rock = terrain->AddLayer(CreateMaterial());
    terrain->SetLayerWeight(rock, 7, 7, 1);
    terrain->SetTileHidden(8, 8, true);
    terrain->SetPosition(0, 0, 200);
    EXPECT_EQ(terrain->tiles[0]->GetMesh(0)->GetMaterial(), terrain->GetGround().material);

    const auto copy = AsTerrain(terrain->Copy()), instance = AsTerrain(terrain->Instantiate());
    EXPECT_EQ(copy->GetHeight(5, 5), 9);
    EXPECT_EQ(copy->GetLayerWeight(rock, 7, 7), 1);
    EXPECT_TRUE(copy->GetTileHidden(8, 8));
    // The copy is changed in the three kinds of data, and the original must still have its own
    // values.
    copy->SetHeight(5, 5, 3);
    copy->SetLayerWeight(rock, 7, 7, 0);
    copy->SetTileHidden(8, 8, false);
    EXPECT_EQ(terrain->GetHeight(5, 5), 9);
    EXPECT_EQ(terrain->GetLayerWeight(rock, 7, 7), 1);
    EXPECT_TRUE(terrain->GetTileHidden(8, 8));
    terrain->SetTileHidden(8, 8, false);
    EXPECT_EQ(copy->GetLayer(grass), 0);
    EXPECT_NE(copy->collider, terrain->collider);
    EXPECT_EQ(instance->kids.size(), 2u);
    // The second tile starts 64 columns in and 32 rows before the centre, which gives x = 0 and z
    // = 200 - 32 = 168.
    EXPECT_EQ(instance->tiles[1]->GetPosition(true), Vec3(0, 0, 168));

    // These are the 64 x 64 cells of the second tile. When the last one is hidden the whole tile
    // disappears, in the terrain and its instance alike, and one cell shown again through either
    // brings it back.
    for (int point = 0; point < 4096; ++point) instance->SetTileHidden(64 + point % 64, point / 64, true);
    EXPECT_TRUE(terrain->tiles[1]->hidden && instance->tiles[1]->hidden && !terrain->tiles[0]->hidden);
    terrain->SetTileHidden(70, 3, false);
    EXPECT_FALSE(instance->tiles[1]->hidden);

    // The edit is still waiting when the terrain is released, so the instance has to carry it out
    // on the ground that they share.
    terrain->SetHeight(6, 6, 20);
    terrain = nullptr;
    world->Update();
    world->Update();
    EXPECT_EQ(instance->tiles[0]->bounds.max.y, 20);
    EXPECT_EQ(instance->collider->physicsshape->heightfield->GetElevation(5, 5), 9);
}

TEST_F(Ground, AStaticTerrainIgnoresEditsAndStillAnswers)
{
    Sculpt(*terrain, [](float x, float) { return x; });
    terrain->Fill(terrain->AddLayer(CreateMaterial()));
    terrain->Staticize();
    // The failed conversion is expected here and only gives a warning; the terrain must become
    // static all the same.
    EXPECT_EQ(log.Count("Warning: Failed to convert to BC7"), 1);
    terrain->SetHeight(3, 3, 50);
    terrain->SetTileHidden(3, 3, true);
    terrain->SetLayerWeight(0, 3, 3, 0.5f);
    terrain->SetLayerScale(0, 0);
    world->Update();
    // The ground is as high as its column number, so 3 shows that neither the new height nor the
    // hole was accepted.
    EXPECT_EQ(PickDown(3, 3).position.y, 3);
    EXPECT_EQ(terrain->GetLayerWeight(0, 3, 3), 1);
    EXPECT_NEAR(terrain->GetSlope(9, 9), 45, 0.01f);
    EXPECT_FALSE(terrain->Copy());
}

TEST_F(Ground, HeightsComeFromImages)
{
    // The process number keeps test programs that run at the same time from sharing a file.
    const auto path = std::filesystem::temp_directory_path() / ("heights" + std::to_string(getpid()) + ".dds");
    const auto load = [&](const std::shared_ptr<Pixmap>& image, const Vec2& range)
    { return image->Save(WString(path.string())) && terrain->LoadHeightmap(WString(path.string()), range); };

    // Two pixels are stretched over the whole grid: the empty one gives the low end of the range,
    // the white one the high end. Column 64 lies close to the middle, near (-10 + 100) / 2 = 45.
    auto image = CreatePixmap(2, 1, TEXTURE_RGBA);
    image->WritePixel(1, 0, Vec4(1, 1, 1, 1));
    ASSERT_TRUE(load(std::move(image), Vec2(-10, 100)));
    EXPECT_EQ(terrain->GetHeight(0, 9), -10);
    EXPECT_EQ(terrain->localbounds.max.y, 100);
    EXPECT_NEAR(terrain->GetHeight(64, 9), 45, 1.5f);

    image = CreatePixmap(128, 64, TEXTURE_R16);
    // These are half-precision bits for infinity, minus infinity, NaN and an ordinary number.
    // Without a range the values are taken as they are, except that infinities are cut to 65504
    // and NaN becomes 0.
    std::ranges::copy(std::array<uint16_t, 4>{ 0x7C00, 0xFC00, 0x7E00, 0x4321 }, GetTexels<uint16_t>(*image).begin());
    ASSERT_TRUE(load(std::move(image), Vec2(NAN)));
    for (int x = 0; const float height : { 65504.0f, -65504.0f, 0.0f, HalfToFloat(0x4321) })
        EXPECT_EQ(terrain->GetHeight(x++, 0), height);
    std::filesystem::remove(path);

    terrain->ClearHeightmap();
    world->Update();
    EXPECT_EQ(PickDown(0.5f, 0.5f).position.y, 0);
}

TEST_F(Ground, TheLargestSizeIsNamedToWhoAsksForMore)
{
    // A single size of 16384 is too much, since the other direction allows only 8192. The call
    // returns nothing and prints the limit.
    EXPECT_FALSE(CreateTerrain(world, 16384));
    EXPECT_EQ(log.GetErrors(), std::vector<std::string>{ "Error: The largest terrain has 16384 x 8192 points." });
    log.Clear();
}

TEST_F(Ground, ScriptsCountLayersFromOne)
{
    SetLuaGlobal("world", world);
    // The raised point (33, 65) lies one step from the centre (32, 64) in both directions. Its
    // height 1 becomes 2 by the scale, and the world place (0.5, 0.5) halfway up gives 1. The bare
    // terrain has no grid at all, and its calls must still return without an error.
    EXPECT_TRUE(RunLua(R"(
        assert(CreateTerrain(world, 100) == nil and CreateTerrain(world, 32768, 64) == nil)
        local t = CreateTerrain(world, 64, 128)
        assert(t.resolution.y == 128 and Terrain(t) == t and Terrain(t.kids[1]) == nil and Model(t.kids[1]))
        assert(t:AddLayer(CreateMaterial()) == 1 and t:AddLayer(CreateMaterial()) == 2)
        t:SetLayerWeight(2, 3, 4, 1)
        assert(t:GetLayerWeight(2, iVec2(3, 4)) == 1 and t:GetLayerWeight(1, 3, 4) == 0 and t:GetLayers(3, 4)[1] == 2)
        t:SetLayerWeight(1, 5, 4, 0.5)
        assert(#t:GetLayers(5, 4) == 1 and t:GetLayers(5, 4)[1] == 1 and #t:GetLayers(9, 9) == 0)
        t:SetLayerHeightConstraints(2, 5, 6, 1)
        assert(t:GetLayerHeightConstraints(2).y == 6 and t:GetLayerSlopeConstraints(2).y == 90)
        t:SetLayerTextureMapping(1, TERRAINMAPPING_TRILINEAR)
        assert(t:GetLayerTextureMapping(1) == 2 and t:GetLayerScale(1) == 400)
        t:SetHeight(33, 65, 1)
        t:SetScale(1, 2, 1)
        assert(t:GetElevation(33, 65) == 2 and t:GetElevation(0.5, 9, 0.5) == 1 and t:GetHeight(iVec2(33, 65)) == 1)

        local bare = TerrainClass.new()
        bare:Fill(bare:AddLayer(CreateMaterial()))
        bare:SetHeight(0, 0, 1) bare:SetTileHidden(0, 0, true) bare:SetLayerWeight(1, 0, 0, 1)
        bare:SetMaterial(CreateMaterial()) bare:SetScale(2) bare:Copy(world) bare:Instantiate(world) bare:Staticize(true)
        assert(bare:GetElevation(0, 0, 0) == 0 and bare:GetNormal(0, 0).y == 1 and #bare:GetLayers(0, 0) == 0)
    )"));
    // This has to be checked before the next script, which causes an error on purpose: layer 0
    // does not exist for scripts.
    EXPECT_TRUE(log.GetErrors().empty());
    EXPECT_FALSE(RunLua("CreateTerrain(world, 64):GetLayerScale(0)"));
    EXPECT_EQ(log.Count("Index out of range."), 1);
    ResetLua();
}

}
