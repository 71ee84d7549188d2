#include "Brushes/Brush.h"
#include "Models/Mesh.h"
#include "Terrain/Terrain.h"
#include "Tests/Physics/Simulation.h"

#include <limits>

using namespace Corvane;

namespace
{

/// The ground that users have, under the gravity that they get.
struct Grounds : testing::Test, Simulation
{
    Grounds() { world->SetGravity(CreateWorld()->GetGravity()); }

    std::shared_ptr<Terrain> AddTerrain(const std::function<float(float x, float z)>& height)
    {
        const auto terrain = CreateTerrain(world, 64);
        for (int n = 0; n < 64 * 64; ++n) terrain->SetHeight(n % 64, n / 64, height(n % 64 - 32, n / 64 - 32));
        bodies.push_back(terrain);
        return terrain;
    }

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
        for (size_t n = 0; n < 25; ++n)
        {
            const Vec3 place(n % 5 * 4.13f - 9, 1.3f, n / 5 * 4.29f - 9);
            const Body body =
                Add(colliders[n % colliders.size()], 1, place, Vec3(n * 37, n * 71, 0) * (tumbling ? 1 : 0));
            body->SetDamping(0.1f, 0.9f);
            body->SetElasticity(0.4f);
        }
        FallsAsleep(12);
        for (const Body& body : bodies) EXPECT_GT(body->GetPosition().y, -0.6f);
        return world->physicsstats.activebodies;
    }

    const std::vector<std::shared_ptr<Collider>> shapes{
        CreateBoxCollider(1, 1, 1), CreateCylinderCollider(0.5f, 1), CreateConeCollider(0.5f, 1),
        CreateConvexHullCollider(BoxCorners({ 1, 0.4f, 0.7f })),
        CreateCompoundCollider({ CreateBoxCollider(1, 0.2f, 1), CreateCapsuleCollider(0.2f, 1, 0, 0.3f, 0) })
    };
};

}

TEST_F(Grounds, BodiesComeToRestOnLargeTriangles)
{
    Add(CreateMeshCollider(CreatePlaneMesh(64, 64, 1, 1)), 0, {});
    EXPECT_EQ(Scatter(shapes, true), 0);
}

TEST_F(Grounds, BodiesComeToRestOnSmallTriangles)
{
    Add(CreateMeshCollider(CreatePlaneMesh(32, 32, 80, 80)), 0, {});
    EXPECT_EQ(Scatter(shapes, true), 0);
}

TEST_F(Grounds, BodiesComeToRestOnAnUnevenTerrain)
{
    AddTerrain([](float x, float z) { return 0.3f * std::sin(x / 2) * std::cos(z / 3); });
    EXPECT_EQ(Scatter(shapes, false), 0);
}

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

TEST_F(Grounds, AStepOfCountlessSubstepsStillFalls)
{
    const Body cube = AddCube(1, {});
    for (int step = 0; step < 3; ++step) world->Update(60, 0, 1, std::numeric_limits<int>::max());
    EXPECT_LT(cube->GetVelocity().y, -0.1f);
}

TEST_F(Grounds, SleepersFallWhenTheirGroundIsDropped)
{
    AddTerrain([](float, float) { return 0; });
    AddBrush({ 4, 1, 4 }, { 0, 3, 0 });
    const Body box = AddCube(1, { 0, 4, 0 });
    for (const float depth : { 1, -1 })
    {
        ASSERT_TRUE(FallsAsleep());
        bodies.erase(bodies.end() - 2);
        Pass(1);
        EXPECT_LT(box->GetPosition().y, depth);
    }
}

TEST_F(Grounds, EdgesCarryWhatLiesAcrossThem)
{
    AddTerrain([](float x, float) { return std::max(2 - std::abs(x + 8) / 2, 0.f); });
    Add(CreateMeshBox(Vec3(4)), 0, { 8, 0, 0 });
    const Body plank = Add(CreateBoxCollider(1, 0.2f, 3), 1, { -8, 2.1f, 0.3f });
    const Body ball = Add(CreateSphereCollider(0.5f), 1, { -8, 2.5f, 5.3f });
    const Body held = AddCube(1, { 9.8f, 2.5f, 1 }), tipping = AddCube(1, { 10.2f, 2.5f, -1 });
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
        roller->SetAngularVelocity(0, 0, -12);
    }
    Pass(4);
    for (const Body& roller : rollers) EXPECT_TRUE(Near(roller->GetVelocity(), { 6, 0, 0 }, 0.2f));
}

TEST_F(Grounds, ACharacterCrossesHillsAndClimbsStairsOfBrushes)
{
    const auto terrain = AddTerrain([](float x, float z) { return x < 0 ? std::sin(x / 2) * std::cos(z / 3) : 0; });
    for (int n = 1; n <= 8; ++n) AddBrush({ 10, 0.25f, 4 }, { 7 + n * 0.35f, n * 0.25f - 0.125f, 0 });
    AddBrush({ 1, 8, 4 }, { 9.5f, 0, 0 });
    const Body player = AddPlayer({ -20, 1, 0.3f });
    Pass(10,
         [&]
         {
             player->SetInput(90, 4);
             const Vec3 place = player->GetPosition();
             EXPECT_GT(place.y, terrain->GetElevation(place) - 0.05f) << place.x;
         });
    EXPECT_TRUE(Near(player->GetPosition(), { 8.6f, 2, 0.3f }, 0.1f));
}
