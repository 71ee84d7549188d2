/*
 * Tests where a mesh layer puts its instances and how they are found again: grid size, shares of
 * the variations, seeded randomness, ground contact, planting limits, area queries, picks and the
 * script interface. Each test starts with a 16 by 16 grid of pillars on hills, with nothing
 * visible until Fill or SetInstanceVisible. Expected results are mostly worked out a second way,
 * by a formula, a loop over the cells or separate models. Tests that rescale the terrain and want
 * a matching grid must call SetSpacing afterwards.
 */
#include "Graphics/Pixmap.h"
#include "Math/Mat3.h"
#include "Math/Math.h"
#include "Tests/Files/Folder.h"
#include "Tests/MeshLayers/Forest.h"
#include "Tests/Support/PrintLog.h"
#include "Tests/Support/Script.h"

#include <random>

using namespace Corvane;

namespace
{

class Placement : public testing::Test
{
protected:
    Placement() { layer->SetSeed(1); } // a new layer takes its seed from the clock

    std::vector<float> GetWeights() const
    {
        std::vector<float> weights;
        for (const MeshSubLayer& variation : layer->variations) weights.push_back(variation.weight);
        return weights;
    }

    // The order matters: the log must outlive the world, and each later member is made from the
    // one before.
    PrintLog log;
    std::shared_ptr<World> world = CreateWorld();
    std::shared_ptr<Terrain> terrain = CreateHills(world, 6);
    std::shared_ptr<MeshLayer> layer = terrain->AddMeshLayer(CreatePillar(1, 10), 4);
};

// Pointwise also compares the lengths, so a missing or extra weight fails too.
auto Near(std::vector<float> values)
{
    return testing::Pointwise(testing::FloatNear(1e-5f), values);
}

}

TEST_F(Placement, SpacingMakesTheGridOrIsRefused)
{
    terrain->SetScale(2, 1, 1);
    // Sides are rounded to the nearest count: 128 / 3 is 42.67 and gives 43, 64 / 3 is 21.33 and
    // gives 21.
    EXPECT_EQ(terrain->AddMeshLayer(nullptr, 3)->GetInstanceCounts(), iVec2(43, 21));
    // The last value is positive but would ask for 128000 by 64000 cells. Each round expects two
    // errors, one from the new layer and one from the existing one.
    for (const float bad : { 0.0f, -1.0f, NAN, 0.001f })
    {
        log.Clear();
        EXPECT_EQ(terrain->AddMeshLayer(nullptr, bad), nullptr);
        layer->SetSpacing(bad);
        EXPECT_EQ(log.GetErrors().size(), 2u) << bad;
    }
    EXPECT_EQ(terrain->meshlayers.size(), 2u);
    // Still 64 / 4 on each side, since neither the scaling nor a refused spacing touches the grid.
    EXPECT_EQ(layer->GetInstanceCounts(), iVec2(16, 16));

    layer->SetInstanceVisible(3, 5, true);
    terrain->SetScale(1);
    layer->SetSpacing(2);
    // Halving the spacing splits each old cell into four, so what was visible at (3, 5) now covers
    // x 6 to 7 and z 10 to 11.
    EXPECT_EQ(FindVisible(*layer), (std::vector<iVec2>{ { 6, 10 }, { 6, 11 }, { 7, 10 }, { 7, 11 } }));

    // Unlike the values above this one is accepted, and leaves a layer without any cells.
    layer->SetSpacing(INFINITY);
    layer->Fill();
    world->Update();
    EXPECT_TRUE(layer->GetInstancesInRadius(0, 0, 1000).empty());
}

TEST_F(Placement, WeightsShareOutThePattern)
{
    layer->AddVariation(CreatePillar(1, 1));
    layer->AddVariation(CreatePillar(1, 2));
    EXPECT_THAT(GetWeights(), Near({ 1 / 3.f, 1 / 3.f, 1 / 3.f }));
    layer->SetWeight(0, 1.5f);
    // The weight is capped at 1, which leaves nothing for the others.
    EXPECT_THAT(GetWeights(), Near({ 1, 0, 0 }));
    layer->SetWeight(0, 0.5f);
    // Both others stood at 0 and so had no proportions to keep; the remaining 0.5 is split evenly.
    EXPECT_THAT(GetWeights(), Near({ 0.5f, 0.25f, 0.25f }));

    const auto count = [&](int index) { return std::ranges::count(ToText(layer->variationmap->pixels), index); };
    // The pattern has 37 * 37 = 1369 cells. Half of that is 684.5 and becomes 685, a quarter is
    // 342.25 and becomes 342, and together they fill it exactly.
    EXPECT_EQ(std::tuple(count(0), count(1), count(2)), std::tuple(685, 342, 342));
    layer->RemoveVariation(0);
    // The two that are left move down one index and share the pattern evenly, with the odd cell
    // going to the first.
    EXPECT_EQ(std::tuple(count(0), count(1), count(2)), std::tuple(685, 684, 0));
    EXPECT_ERROR(layer->SetShadows(2, true), "Error: Index out of range");
    EXPECT_EQ(layer->AddVariation(nullptr), -1);
}

TEST_F(Placement, ASeedGivesTheSameForestAsItAlwaysHas)
{
    layer->AddVariation(CreatePillar(1, 1));
    layer->SetSeed(42);

    // Two equal weights deal 685 zeros and 684 ones, which are then shuffled with one draw per
    // step. The shuffle is written out because the standard fixes the numbers of mt19937 but not
    // how std::shuffle uses them.
    std::vector<int> dealt(37 * 37, 1);
    std::fill_n(dealt.begin(), 685, 0);
    std::mt19937 generator(42);
    for (uint32_t k = 1; k < dealt.size(); ++k) std::swap(dealt[k], dealt[generator() % (k + 1)]); // none is redrawn
    // The pattern repeats every 37 cells in both directions, below zero too: cell 40 is asked for
    // as (-36, 77) and must match (1, 3).
    for (int cell = 0; cell < 37 * 37; ++cell)
        ASSERT_EQ(layer->GetVariation(cell / 37 - 37, cell % 37 + 74), dealt[cell]);

    Seed(42);
    for (int x = 0; x < 3; ++x)
    {
        // The draws must stay in this order, since each takes the next number of the sequence. The
        // offset goes up to half the spacing of 4, and the scale is rounded to tenths, so 1.07
        // becomes 1.1.
        const float pitch = Random(-5, 5), yaw = Random(0, 360), offset = Random(0, 1) * 2;
        const float direction = Random(0, 360) * 0.017453292f, scale = Round(Random(0.75f, 1.25f) * 10) * 0.1f;
        const Vec3 place(x * 4 - 32 + std::cos(direction) * offset, 0, std::sin(direction) * offset - 32);
        const Mat4 expected(place, Vec3(pitch, yaw, 0), Vec3(scale));
        Mat4 matrix = layer->GetInstanceMatrix(x, 0);
        // The height comes from the ground and not from the seed, so it is left out.
        matrix.t.y = 0;
        for (int row = 0; row < 4; ++row) EXPECT_LT((matrix[row] - expected[row]).Length(), 1e-4f);
    }
}

TEST_F(Placement, InstancesStandOnTheGroundWhereverItIs)
{
    for (const Site& site : SITES)
    {
        site.Take(*terrain);
        // Radius queries return hidden cells too, so the layer need not be filled. 28 stays clear
        // of the edge at 32.
        for (const iVec2& cell : layer->GetInstancesInRadius(0, 0, 28))
        {
            const Vec3 foot = GetPoint(*layer, cell, 0);
            // GetElevation measures from the terrain's own position, which has to be added to get
            // a world height.
            ASSERT_NEAR(foot.y, terrain->GetElevation(foot) + site.position.y, 0.05f) << site.name;
        }
    }
}

TEST_F(Placement, LeaningInstancesTurnPartlyToTheNormal)
{
    for (const Vec2 rise : { Vec2(0, 0), Vec2(0.25f, 0), Vec2(-0.5f, 0.25f), Vec2(0.125f, 1), Vec2(2, -1) })
    {
        for (int y = 0; y < 64; ++y)
            for (int x = 0; x < 64; ++x) terrain->SetHeight(x, y, (x - 32) * rise.x + (y - 32) * rise.y);
        const Vec3 n = Vec3(-rise.x, 1, -rise.y).Normalize();
        const Quat full(Vec3(std::acos(n.y), std::atan2(n.x, n.z), 0) * 57.29578f);
        // Flat ground gives 1 and no turn; from 60 degrees on, where n.y is 0.5, the turn is
        // complete. In between the slope decides: a rise of (0.125, 1) has n.y 0.704 and goes
        // about 27 percent of the way back to upright.
        const Quat turn = n.y > 0.5f ? full.Slerp(Quat(), std::asin((n.y - 0.5f) * 2) * 0.6366198f) : full;

        // Taken without leaning first, so that both matrices contain the same random pitch, yaw
        // and scale.
        layer->SetAlignment(0, MeshLayerAlignment(0));
        const Mat4 expected = Mat4(Vec3(), turn, Vec3(1)) * layer->GetInstanceMatrix(8, 8);
        layer->SetAlignment(0, InstanceGrid::LEANING);
        // The fourth row is the position, which the extra turn in the expected matrix would swing
        // around the origin.
        for (int row = 0; row < 3; ++row)
            EXPECT_LT((layer->GetInstanceMatrix(8, 8)[row] - expected[row]).Length(), 0.002f)
                << rise.x << ' ' << rise.y;
    }
}

TEST_F(Placement, FillKeepsToTheConstraints)
{
    SITES[1].Take(*terrain);
    layer->SetSpacing(3);
    layer->SetSlopeConstraints(10, 25);
    layer->SetHeightConstraints(NAN, 4);
    layer->Fill();
    int planted = 0, bare = 0;
    for (const iVec2& cell : layer->GetInstancesInRadius(0, 0, 36))
    {
        const Vec3 foot = GetPoint(*layer, cell, 0);
        const float slope = terrain->GetSlope(foot), height = terrain->GetElevation(foot);
        // The distance to the nearest limit, negative outside. Heights count twentyfold to weigh
        // like degrees: slope 12 at height 3.95 gives min(2, 13, 1) = 1 and is planted.
        const float clearance = std::min({ slope - 10, 25 - slope, (4 - height) * 20 });
        // This close to a limit, rounding could decide either way.
        if (std::abs(clearance) < 0.05f) continue;
        EXPECT_EQ(layer->GetInstanceVisible(cell.x, cell.y), clearance > 0);
        ++(clearance > 0 ? planted : bare);
    }
    EXPECT_GT(std::min(planted, bare), 20);
}

TEST_F(Placement, NothingStandsOverAHoleOrBesideATerrainThatHasShrunk)
{
    SITES[1].Take(*terrain);
    layer->SetSpacing(3);
    for (int n = 0; n < 20 * 20; ++n) terrain->SetTileHidden(10 + n % 20, 30 + n / 20, true);
    // Otherwise a pick could hit a tree and take it for ground.
    layer->SetPickMode(0, PICK_NONE);
    layer->Fill();
    int bare = 0;
    for (const iVec2& cell : layer->GetInstancesInRect(Vec4(-60, -36, 120, 72)))
    {
        const Vec3 foot = GetPoint(*layer, cell, 0);
        const bool grounded = world->Pick(foot + Vec3(0, 9, 0), foot - Vec3(0, 9, 0)).success;
        EXPECT_EQ(layer->GetInstanceVisible(cell.x, cell.y), grounded);
        bare += !grounded;
    }
    // The hole measures 40 by 25 units after scaling, room for about 111 cells of 3 by 3.
    EXPECT_GT(bare, 50);

    const Aabb everywhere(Vec3(-500), Vec3(500));
    const std::vector<iVec2> all = layer->GetInstancesInArea(everywhere);
    terrain->SetScale(0.5f);
    const std::vector<iVec2> left = layer->GetInstancesInArea(everywhere);
    // The shrunken terrain is 32 units wide, and 32 / 3 rounds to 11. The hole starts at z 30 *
    // 1.25 / 3 = 12.5 cells, so none of these cells is bare.
    EXPECT_EQ(left, FindCells(*layer, [](int x, int z) { return x < 11 && z < 11; }));
    SITES[1].Take(*terrain);
    // Cells beyond the edge were only left out, not cleared, so the old scale brings them back.
    EXPECT_EQ(layer->GetInstancesInArea(everywhere), all);
}

TEST_F(Placement, QueriesFindWhatALoopOverAllCellsFinds)
{
    SITES[1].Take(*terrain);
    layer->SetSpacing(3);
    layer->Fill();
    for (int n = 0; n < 20; ++n) layer->SetInstanceVisible(n * 2, n, false);

    std::mt19937 random(1);
    std::uniform_real_distribution<float> anywhere(-90, 90), wide(0, 40);
    // Places run to 90 while the terrain ends at 64 and 40, so some queries lie partly or wholly
    // outside.
    for (int n = 0; n < 100; ++n)
    {
        const float x = anywhere(random), z = anywhere(random), size = wide(random), reach = layer->GetReach();
        const auto within = [&](int i, int j, float margin)
        {
            const Vec3 p = layer->GetInstancePosition(i, j);
            return p.x >= x - margin && p.x <= x + size + margin && p.z >= z - margin && p.z <= z + size + margin;
        };
        const auto distance = [&](int i, int j)
        { return std::hypot(layer->GetInstancePosition(i, j).x - x, layer->GetInstancePosition(i, j).z - z); };

        ASSERT_EQ(layer->GetInstancesInRect(Vec4(x, z, size, size)),
                  FindCells(*layer, [&](int i, int j) { return within(i, j, 0); }));
        ASSERT_EQ(layer->GetInstancesInRadius(x, z, size),
                  FindCells(*layer, [&](int i, int j) { return distance(i, j) <= size; }));
        // Unlike the other two, this query skips hidden instances and widens the box by the reach,
        // because a model can extend into it from outside. Height plays no part.
        ASSERT_EQ(
            layer->GetInstancesInArea(Aabb(x, 0, z, x + size, 0, z + size)),
            FindCells(*layer, [&](int i, int j) { return within(i, j, reach) && layer->GetInstanceVisible(i, j); }));
    }
    EXPECT_TRUE(layer->GetInstancesInRadius(NAN, 0, 5).empty());
    EXPECT_EQ(layer->GetInstancesInRadius(0, 0, INFINITY).size(), 43u * 27);
}

TEST_F(Placement, PicksHitWhatModelsInTheSamePlacesWouldShow)
{
    terrain->SetPickMode(PICK_NONE);
    layer->AddVariation(CreatePillar(2, 3));
    layer->SetPickMode(0, PICK_MESH);
    layer->SetPickMode(1, PICK_COLLIDER);
    layer->SetAlignment(1, InstanceGrid::LEANING);
    std::mt19937 random(2);
    std::uniform_real_distribution<float> across(-45, 45), up(-2, 18);

    for (const Site& site : SITES)
    {
        site.Take(*terrain);
        // Sets a new spacing for each site, 5, 6 and 7, and at the same time measures the grid
        // anew for the site's scale.
        layer->SetSpacing(layer->GetSpacing() + 1);
        layer->SetSeed(7);
        layer->Fill();
        const auto copies = CreateWorld();
        std::vector<std::shared_ptr<Model>> models;
        for (const iVec2& cell : FindVisible(*layer))
        {
            const auto& model = models.emplace_back(CreateModel(copies));
            // Bakes the full placement into the mesh, so the copy needs no layer code to stand in
            // the right spot. A box fills its own collider, so mesh picks are a fair comparison
            // for the second variation too.
            layer->variations[layer->GetVariation(cell.x, cell.y)].lods[0][0]->AppendTo(
                model->AddMesh(), layer->GetFrame() * layer->GetInstanceMatrix(cell.x, cell.y));
            model->UpdateBounds();
            model->SetPickMode(PICK_MESH);
        }

        int hits = 0;
        for (int n = 0; n < 200; ++n)
        {
            const Vec3 p0 = site.position + Vec3(across(random), 30, across(random));
            const Vec3 p1 = site.position + Vec3(across(random), up(random), across(random));
            const PickInfo pick = world->Pick(p0, p1, 0, true), expected = copies->Pick(p0, p1, 0, true);
            ASSERT_EQ(pick.success, expected.success) << site.name << n;
            if (!pick.success) continue;
            ++hits;
            EXPECT_LT(pick.position.DistanceToPoint(expected.position), 0.03f) << site.name << n;
            EXPECT_EQ(pick.entity, terrain);
            EXPECT_EQ(pick.layer, 0);
            EXPECT_LT(GetPoint(*layer, pick.cell, 0).DistanceToPoint(pick.position), layer->GetReach());
        }
        // Without enough hits, agreement on misses alone would pass.
        EXPECT_GT(hits, 15) << site.name;
    }
}

TEST_F(Placement, AShortPickFindsATreetopHighAboveTheGround)
{
    terrain->ClearHeightmap();
    const iVec2 cell(15, 15);
    layer->SetInstanceVisible(cell.x, cell.y, true);
    // The pick runs level at 9.5 units, far from the flat ground, so a search that only looks near
    // the ground would miss the tree.
    const Vec3 top = GetPoint(*layer, cell, 9.5f), side(2, 0, 0), past(0, 0, 1.5f);
    for (const PickMode mode : { PICK_MESH, PICK_COLLIDER })
    {
        layer->SetPickMode(0, mode);
        const PickInfo pick = world->Pick(top - side, top + side);
        EXPECT_EQ(pick.cell, cell);
        // The pick crosses the pillar's axis, so whichever way it is turned, the face it meets is
        // at most about 45 degrees off.
        EXPECT_LT(pick.normal.x, -0.5f);
        EXPECT_FALSE(world->Pick(top - side + past, top + side + past).success);
        // Passes 1.5 from the axis like the miss above, but a radius of 1.4 reaches the pillar. It
        // starts three times as far back to begin clear of it.
        EXPECT_TRUE(world->Pick(top - side * 3 + past, top + side + past, 1.4f).success);
    }
    layer->SetInstanceVisible(cell.x, cell.y, false);
    EXPECT_FALSE(world->Pick(top - side, top + side).success);
}

TEST_F(Placement, WideAndTallPicksDoNotLookAtEachTreeThousandsOfTimes)
{
    terrain->SetPickMode(PICK_NONE);
    // Stretches the hills to about 600000 units up and down, with 128 * 128 trees on them once the
    // spacing is set.
    terrain->SetScale(1, 1e5f, 1);
    layer->SetPickMode(0, PICK_MESH);
    layer->SetSpacing(0.5f);
    layer->Fill();
    EXPECT_TRUE(world->Pick(Vec3(0, -1e6f, 0), Vec3(0, 1e6f, 0), 40).success);
    // Passes 100000 beside the terrain and about 200000 above its highest ground, some 224000 away
    // in all, just out of reach of the radius.
    EXPECT_FALSE(world->Pick(Vec3(-1e5f, 8e5f, 1e5f), Vec3(1e5f, 8e5f, 1e5f), 2e5f).success);
}

TEST_F(Placement, ScriptsCountVariationsFromOneAndALayerNeedsNoTerrain)
{
    SetLuaGlobal("planted", layer);
    // Variations count from one here but grid cells from zero. The false in the last SetWeight
    // leaves the other weight alone, so the two need not add up to 1.
    EXPECT_TRUE(RunLua(R"(
        loose = MeshLayerClass.new()
        assert(loose:AddVariation(CreateBox(nil)) == 1)
        for _, layer in ipairs({ planted, loose }) do
            assert(layer:AddVariation(CreateBox(nil)) == 2)
            layer:SetSpacing(2) layer:SetSeed(5) layer:Clear() layer:Fill()
            layer:SetViewDistance(2, 50) layer:SetLodDistance(2, 1, 2, 3) layer:SetAlignment(2, 2)
            layer:SetCollisionType(2, COLLISION_SCENE) layer:SetNavObstacle(2, true)
            layer:SetWeight(2, 0.25) layer:SetWeight(1, 0.5, false)
        end
        assert(loose:GetInstancePosition(1, 1).x == 0 and planted:GetInstancePosition(0, 0).x < -30)
        loose:RemoveVariation(1))"));
    EXPECT_FALSE(RunLua("planted:SetViewDistance(3, 1)"));
    // Drops the script's globals, which include the layer, before the terrain goes.
    ResetLua();

    const MeshSubLayer& second = layer->variations[1];
    EXPECT_EQ(std::tuple(second.viewdistance, second.loddistance, second.collisiontype, second.navobstacle),
              std::tuple(50, Vec3(1, 2, 3), COLLISION_SCENE, true));
    EXPECT_THAT(GetWeights(), Near({ 0.5f, 0.25f }));

    // The fixture's own pointer keeps the layer alive without its terrain. Filling and seeding
    // must still work, and a matrix comes back as all zeros.
    terrain = nullptr;
    layer->Fill();
    layer->SetSeed(1);
    EXPECT_EQ(layer->GetInstanceMatrix(0, 0), Mat4(0));
}
