/*
 * Physics tests of a mesh layer on a terrain: a crate is dropped on one instance of a pillar, then
 * the layer, its collider or the terrain changes and the tests look at where the crate ends up.
 * Plant builds terrain and layer, Drop adds a crate above the instance and simulates its landing,
 * and FallsAsleep runs on until no body is active. All of them work on the same fixture members,
 * so Plant has to come before Drop, and the position checks read the crate that was dropped last.
 */
#include "Entities/EntitySpaces.h"
#include "Entities/Pivot.h"
#include "Files/Stream.h"
#include "Physics/Collider.h"
#include "Rendering/Statistics.h"
#include "Tests/MeshLayers/Forest.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <unistd.h>

using namespace Corvane;

namespace
{

/// One wide pillar on gentle hills. Steps are counted, not timed.
class SolidLayer : public testing::Test
{
protected:
    void Plant(const Site& site)
    {
        terrain = CreateHills(world, 0.5f);
        site.Take(*terrain);
        layer = terrain->AddMeshLayer(CreatePillar(4, 5), 8);
        layer->SetSeed(3);
        layer->SetCollisionType(0, COLLISION_SCENE);
        layer->SetInstanceVisible(cell.x, cell.y, true);
    }

    void Step(int count)
    {
        while (count--) world->Update();
    }

    void Drop()
    {
        crate = CreateBox(world);
        crate->SetMass(1);
        // The crate starts with its centre one unit above the instance's top and should settle at
        // 0.5 above it, which is what RestsOnTop compares with.
        crate->SetPosition(GetPoint(*layer, cell, 5) + Vec3(0, 1, 0));
        Step(240);
    }

    bool FallsAsleep()
    {
        // The counters have to be recorded, and a few steps have to pass, before a zero below can
        // be taken for sleep.
        world->RecordStats(true);
        Step(5);
        // The limit turns a body that stays restless into a plain false instead of an endless
        // loop.
        for (int step = 0; step < 2000 && world->physicsstats.activebodies > 0; ++step) Step(1);
        return world->physicsstats.activebodies == 0;
    }

    bool RestsOnTop() const { return std::abs(crate->GetPosition().y - GetPoint(*layer, cell, 5).y - 0.5f) < 0.15f; }
    bool LiesOnTheGround() const
    {
        // The margin is wider than on top because the ground slopes under the crate, yet it is
        // still far below the height of the pillar.
        return std::abs(crate->GetPosition().y - GetPoint(*layer, cell, 0).y - 0.5f) < 0.6f;
    }

    const iVec2 cell{ 5, 3 };
    // One world serves all rounds of a test. It is declared before the terrain, layer and crate,
    // so their pointers are released first.
    std::shared_ptr<World> world = CreateWorld();
    std::shared_ptr<Terrain> terrain;
    std::shared_ptr<MeshLayer> layer;
    std::shared_ptr<Model> crate;
};

}

TEST_F(SolidLayer, ABodyRestsOnAnInstanceWhereverTheTerrainIs)
{
    const Site far{ "far", Vec3(3000, 0, 0), Vec3(0), Vec3(1) };
    for (const Site& site : { SITES[0], SITES[1], SITES[2], far })
    {
        Plant(site);
        Drop();
        EXPECT_TRUE(RestsOnTop()) << site.name;
    }
}

TEST_F(SolidLayer, AnInstanceTakesAlongWhatLiesOnItWhenTheTerrainMoves)
{
    for (const Site& site : SITES)
        for (const bool turns : { false, true })
        {
            Plant(site);
            Drop();
            // Measured in the terrain's own space, a crate that is carried along keeps its
            // position, however far the terrain goes.
            const Vec3 before = TransformPoint(crate->GetPosition(), nullptr, terrain);
            for (int step = 0; step < 240; ++step)
            {
                // The terrain moves in small steps with a simulation step after each. Over 240
                // steps the shift adds up to 7.2 along x and 2.4 along z, so a crate left behind
                // would miss the margin below by far.
                turns ? terrain->Turn(0, 0.05f, 0) : terrain->Translate(0.03f, 0, 0.01f, true);
                Step(1);
            }
            const Vec3 after = TransformPoint(crate->GetPosition(), nullptr, terrain);
            EXPECT_LT(after.DistanceToPoint(before), 0.5f) << site.name << (turns ? ", turned" : ", moved");
        }
}

TEST_F(SolidLayer, ASleepingBodyFallsWhenItsInstanceGoes)
{
    // The lambdas capture by reference, so each acts on the terrain and layer of the latest Plant.
    // In "no terrain" the fixture still holds the layer, and the support has to vanish all the
    // same.
    const std::pair<const char*, std::function<void()>> ways[] = {
        { "cleared", [&] { layer->Clear(); } },
        { "hidden", [&] { layer->SetInstanceVisible(cell.x, cell.y, false); } },
        { "no collider", [&] { layer->SetCollider(0, nullptr); } },
        { "no response", [&] { layer->SetCollisionType(0, COLLISION_NONE); } },
        { "alignment 1", [&] { layer->SetAlignment(0, MeshLayerAlignment(1)); } },
        { "no variation", [&] { layer->RemoveVariation(0); } },
        { "no layer", [&] { terrain->RemoveMeshLayer(layer); } },
        { "no terrain", [&] { terrain = nullptr; } },
        { "moved away", [&] { terrain->SetPosition(10, 0, 0); } },
        { "sunk",
          [&]
          {
              for (int n = 0; n < 64 * 64; ++n) terrain->SetHeight(n % 64, n / 64, -4);
          } },
    };
    for (const auto& [name, remove] : ways)
    {
        Plant(SITES[0]);
        Drop();
        // The crate must be asleep before the change; an awake one would fall anyway and prove
        // nothing about waking.
        ASSERT_TRUE(RestsOnTop() && FallsAsleep()) << name;
        const float before = crate->GetPosition().y;
        remove();
        Step(90);
        EXPECT_LT(crate->GetPosition().y, before - 2.5f) << name;
    }
}

TEST_F(SolidLayer, AnEditWakesOnlyWhatIsNear)
{
    for (const Site& site : SITES)
    {
        Plant(site);
        Drop();
        ASSERT_TRUE(FallsAsleep()) << site.name;

        // These three edits are far from the crate's cell, so it has to sleep on through them.
        layer->SetInstanceVisible(0, 7, true);
        terrain->SetHeight(1, 60, 3);
        terrain->SetHeight(62, 1, 3); // it lies between the two
        Step(3);
        EXPECT_EQ(world->physicsstats.activebodies, 0) << site.name;

        // The one cell under its foot lowers the whole instance.
        const Vec3 foot = terrain->matrix.Inverse() * GetPoint(*layer, cell, 0) + Vec3(32, 0, 32);
        const float before = crate->GetPosition().y;
        // The four rounds visit the corners (0, 0), (1, 0), (0, 1) and (1, 1) of the cell under
        // the foot. Adding 32 above moved the foot from coordinates around the terrain's centre to
        // height map coordinates.
        for (int n = 0; n < 4; ++n) terrain->SetHeight(int(foot.x) + n % 2, int(foot.z) + n / 2, foot.y - 1);
        Step(90);
        EXPECT_LT(crate->GetPosition().y, before - 0.8f) << site.name;
    }
}

TEST_F(SolidLayer, EachVariationHasItsOwnShapeAndType)
{
    Plant(SITES[0]);
    layer->AddVariation(CreatePillar(4, 5));
    // The cell now shows the second variation. Plant gave a collision type to variation 0 alone,
    // so the crate falls through to the ground.
    layer->SetWeight(1, 1);
    Drop();
    EXPECT_TRUE(LiesOnTheGround());

    layer->SetCollisionType(1, COLLISION_SCENE);
    // A height of 2 around a centre at 4 puts the top at 5, the height that RestsOnTop expects.
    layer->SetCollider(1, CreateCylinderCollider(2, 2, 0, 4, 0));
    Drop();
    EXPECT_TRUE(RestsOnTop());
}

TEST_F(SolidLayer, AReloadedColliderReachesItsInstances)
{
    const WString path = (std::filesystem::path(testing::TempDir()) / ("pillar" + std::to_string(getpid()))).string();
    const auto load = [&](const std::string& height)
    {
        const std::string text = R"({"collider":{"parts":[{"shape":"BOX","size":[4,)" + height + ",4]}]}}";
        // The stream is a temporary and is gone at the end of this statement, before the file is
        // read again.
        WriteFile(path)->Write(text.data(), text.size());
        return LoadCollider(path);
    };
    const auto collider = load("1");
    // The second shape holds the collider as a part, so a reload has to reach the instances
    // through the compound too.
    for (const auto& shape : { collider, CreateCompoundCollider({ CreateSphereCollider(0.5f), collider }) })
    {
        // The round before left a height of 10 in the file. A box of that height around the origin
        // ends at 5, where the crate should rest.
        load("1");
        ASSERT_TRUE(collider->Reload());
        Plant(SITES[0]);
        layer->SetCollider(0, shape);
        Step(5);
        load("10");
        ASSERT_TRUE(collider->Reload());
        Drop();
        EXPECT_TRUE(RestsOnTop());
    }
    std::filesystem::remove(path.ToUtf8());
}

TEST_F(SolidLayer, ACharacterStopsAtAnInstance)
{
    for (const Site& site : SITES)
    {
        Plant(site);
        layer->SetCollider(0, CreateCylinderCollider(3, 10));
        const Vec3 foot = GetPoint(*layer, cell, 0);
        const auto player = CreatePivot(world);
        player->SetPhysicsMode(PHYSICS_PLAYER);
        player->SetCollisionType(COLLISION_PLAYER);
        player->SetMass(70);
        player->SetPosition(foot + Vec3(0, 1, -7));

        // The smallest distance counts, not the last, so a player that walks through the pillar is
        // noticed. One that does not move stays at 7 and fails as well.
        float nearest = 7;
        for (int n = 0; n < 120; ++n)
        {
            player->SetInput(0, 4);
            Step(1);
            nearest = std::min(nearest, std::hypot(player->GetPosition().x - foot.x, player->GetPosition().z - foot.z));
        }
        // The radius of 3 grows with the instance's scale; at a scale of 1 the expected distance
        // is 3.4.
        EXPECT_NEAR(nearest, 3 * layer->GetInstanceMatrix(cell.x, cell.y).GetScale().x + 0.4f, 0.25f) << site.name;
    }
}
