/*
 * Checks the spatial queries of a world and the octree behind them. The main test lets a crowd of
 * entities change at random and compares area, light and pick queries with a plain search through
 * the whole crowd, for several octree sizes. The smaller tests pin down single rules: where a box
 * settles in the tree, what numbers that are not finite do, filters that destroy the scene during
 * a pick, texture coordinates at a hit, and which lights redraw their shadows after a change.
 */
#include "Entities/EntitySpaces.h"
#include "Entities/Lights/PointLight.h"
#include "Models/Mesh.h"
#include "Tests/World/Fixture.h"
#include "World/OctreeNode.h"

#include <random>

using namespace Corvane;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::UnorderedElementsAreArray;

namespace
{

using Entities = std::vector<std::shared_ptr<Entity>>;

/// Entities that come, go and change at random, and what a search through all of them finds.
class Crowd : public WorldTest
{
protected:
    float Number(float range) { return std::uniform_real_distribution<float>(-range, range)(random); }
    Vec3 Place(float range) { return Vec3(Number(range), Number(range), Number(range)); }
    // Returns a reference into `all`, so that a caller can replace the entity in place. `all` must
    // not be empty, as the index is taken modulo its size.
    std::shared_ptr<Entity>& Any() { return all[random() % all.size()]; }

    std::shared_ptr<Entity> MakeOne()
    {
        std::shared_ptr<Entity> entity = CreateBox(world, 4 + Number(3));
        // About one in eight becomes a light; the box made above is then released at once, which
        // puts short-lived entities through the tree as well.
        if (random() % 8 == 0) entity = CreatePointLight(world, 6);
        entity->SetPosition(Place(50));
        entity->SetRotation(Place(180));
        return entity;
    }

    void ChangeOne()
    {
        std::shared_ptr<Entity>& entity = Any();
        switch (random() % 8)
        {
        case 0: return entity->SetHidden(!entity->GetHidden());
        case 1: return entity->SetParent(nullptr);
        // One move in ten may go as far as 5000 along an axis, well outside the smaller octree
        // sizes under test.
        case 2: return entity->SetPosition(Place(random() % 10 ? 50 : 5000), true);
        case 3:
            // An entity without kids cannot be an ancestor of the new parent, so no cycle can
            // arise. Chains still grow: once A hangs below B, C may be hung below A.
            if (const auto parent = Any(); parent != entity && entity->kids.empty()) entity->SetParent(parent);
            return;
        case 4:
            entity->SetParent(nullptr);
            entity = MakeOne();
            return;
        default: return entity->Translate(Place(3));
        }
    }

    // The entities that the octree should count: visible ones without a parent. Kids are covered
    // by the recursive bounds of their root.
    Entities GetPlaced() const
    {
        Entities placed = all;
        std::erase_if(placed, [](const auto& entity) { return entity->parent || entity->hidden; });
        return placed;
    }

    void CheckArea()
    {
        const Vec3 corner = Place(50);
        const Aabb area(corner, corner + Vec3(25));
        Entities expected = GetPlaced();
        std::erase_if(expected, [&](const auto& entity) { return !entity->GetRecursiveBounds().IntersectsAabb(area); });
        EXPECT_THAT(world->GetEntitiesInArea(area.min, area.max), UnorderedElementsAreArray(expected));

        std::vector<Light*> lights, expectedlights;
        world->octree->GetLightsInArea(area, lights);
        for (const auto& entity : all)
        {
            // Only the hidden flag of the root counts for a light. One that is itself hidden below
            // a visible root is still expected.
            Entity* root = entity.get();
            while (root->parent) root = root->parent;
            auto* light = dynamic_cast<Light*>(entity.get());
            if (light && !root->hidden && light->GetRecursiveBounds().IntersectsAabb(area))
                expectedlights.push_back(light);
        }
        EXPECT_THAT(lights, UnorderedElementsAreArray(expectedlights));
    }

    void CheckPick()
    {
        const Vec3 start = Place(60), end = Place(60);
        float nearest = INFINITY;
        for (const auto& entity : GetPlaced())
        {
            // A fresh `pick` for each entity keeps one hit from leaking into the next test. With
            // no hit, `nearest` stays infinite, which stands for a miss below.
            if (PickInfo pick; entity->Pick(start, end, pick, 0, true))
                nearest = std::min(nearest, pick.position.DistanceToPoint(start));
        }
        const PickInfo pick = world->Pick(start, end, 0, true);
        ASSERT_EQ(pick.success, nearest < INFINITY);
        // Without the last two arguments the pick may stop at another entity, so only its success
        // is compared.
        EXPECT_EQ(world->Pick(start, end).success, pick.success);
        if (!pick.success) return;
        EXPECT_NEAR(pick.position.DistanceToPoint(start), nearest, 0.01f);
        hits++;
    }

    // The fixed seed repeats the same run, so a failure can be reproduced.
    std::mt19937 random{ 7 };
    Entities all;
    int hits = 0;
};

// Counts the calls that ask for new shadows instead of acting on them.
struct WatchedLight : PointLight
{
    void InvalidateShadows() override { redraws++; }

    int redraws = 0;
};

}

TEST_F(Crowd, QueriesEqualASearchThroughAll)
{
    while (all.size() < 300) all.push_back(MakeOne());
    // Zero, NaN and 1e30 are no useful sizes, but the answers must not depend on the size. Checks
    // come before changes in a round, so the tree is tested right after it got its new size. In
    // all there are 7 * 25 = 175 picks and 3500 changes.
    for (const float size : { 1024.0f, 64.0f, 0.0f, 1.0f, NAN, 1e30f, 200.0f })
    {
        world->SetOctreeSize(size);
        for (int round = 0; round < 25; round++)
        {
            CheckArea();
            CheckPick();
            const Entities placed = GetPlaced();
            ASSERT_EQ(world->octree->CountEntities(), std::ssize(placed));
            ASSERT_EQ(world->octree->CountLightHolders(),
                      std::ranges::count_if(placed, [](const auto& entity) { return entity->lightcount > 0; }));
            for (int i = 0; i < 20; i++) ChangeOne();
        }
    }
    // Guards against a run in which nearly all picks miss and the comparison proves little.
    EXPECT_GT(hits, 20);
    all.clear();
    EXPECT_EQ(world->octree->CountEntities(), 0);
}

// Seven halvings of 2048 give leaves 2048 / 128 = 16 wide. The small box sits in the middle of the
// leaf from 0 to 16 in x and z, and within -10 to 6 in y. The other one straddles x = 0, where the
// root splits, so no child can hold it. The root's middle is at y = -10, which keeps things at y =
// 0 off that border.
TEST_F(WorldTest, ASmallBoxSinksToALeafAndOneOnABorderStaysInTheRoot)
{
    const auto small = MakeBox(Vec3(8, 3, 8)), between = MakeBox(Vec3(0, 3, 8));
    world->SetOctreeSize(2048);
    EXPECT_EQ(world->octree->level, 7);
    EXPECT_EQ(world->octree->bounds.min, Vec3(-1024, -1034, -1024));
    EXPECT_EQ(small->octreenode->level, 0);
    EXPECT_EQ(between->octreenode, world->octree);
}

TEST_F(WorldTest, NumbersThatAreNotFiniteFindNothingAndHarmNothing)
{
    const auto box = MakeBox(Vec3()), lost = MakeBox(Vec3(5));
    for (const float bad : { NAN, INFINITY })
    {
        // The lost box stays in the world with a broken position, so the good queries below also
        // show that it does not spoil the search for its neighbour.
        lost->SetMatrix(Mat4(Vec3(bad, 0, 0), Quat(), Vec3(1)));
        EXPECT_FALSE(world->Pick(Vec3(0, 0, -5), Vec3(0, 0, bad)).success);
        EXPECT_FALSE(world->Pick(Vec3(0, 0, -5), Vec3(0, 0, 5), bad).success);
        EXPECT_THAT(world->GetEntitiesInArea(Vec3(-5), Vec3(bad)), IsEmpty());
        EXPECT_THAT(world->GetEntitiesInArea(Vec3(-1), Vec3(1)), ElementsAre(box));
        EXPECT_EQ(world->Pick(Vec3(0, 0, -5), Vec3(0, 0, 5)).entity, box);
    }
}

TEST_F(WorldTest, AFilterMayTearTheSceneDown)
{
    struct Scene : Object
    {
        Entities boxes;
    };
    const auto scene = std::make_shared<Scene>();
    for (int i = 0; i < 40; i++) scene->boxes.push_back(MakeBox(Vec3(0, 0, 3.0f * i)));
    const auto filter = [](std::shared_ptr<Entity> entity, std::shared_ptr<Object> extra)
    {
        // Runs in the middle of the pick: the boxes shrink from 40 to 20, 10, 5, 2, 1 and 0, and
        // the octree gets another size. `entity` is a shared pointer of its own, so it may still
        // be used after the resize has dropped it from the scene.
        auto& boxes = static_cast<Scene&>(*extra).boxes;
        boxes.resize(boxes.size() / 2);
        entity->GetWorld()->SetOctreeSize(100.0f + boxes.size());
        return false;
    };
    EXPECT_FALSE(world->Pick(Vec3(0, 0, -5), Vec3(0, 0, 200), 0, true, filter, scene).success);
    EXPECT_EQ(world->octree->CountEntities(), std::ssize(scene->boxes));
}

TEST_F(WorldTest, AHitKnowsItsTextureCoordinates)
{
    for (const int type : { MESH_TRIANGLES, MESH_QUADS })
    {
        const auto plane = CreatePlane(world, 4, 6, 3, 2, type);
        const auto mesh = plane->GetMesh(0);
        // Both mappings are linear in the position, so interpolating between vertices gives the
        // same value as the formula at the hit. The spot (0.56, 0, 2.9) should yield (4.02, 8.7)
        // in set 0 and (2.9, 1) in set 1.
        const auto mapping = [](const Vec3& at, int set)
        { return set ? Vec2(at.z, 1) : Vec2(2 * at.x + at.z, 3 * at.z); };
        for (int i = 0; i < mesh->CountVertices(); i++)
            for (const int set : { 0, 1 }) mesh->SetVertexTexCoords(i, mapping(mesh->GetVertexPosition(i), set), set);
        plane->SetPickMode(PICK_MESH);
        plane->SetPosition(7, 8, 9);
        plane->SetRotation(20, 50, 10);
        plane->SetScale(2, 1, 0.5f);

        for (int i = 0; i < 20; i++)
        {
            // The plane reaches 2 and 3 from its middle, so factors of 1.9 and 2.9 keep the spots
            // off its edges.
            const Vec3 spot(1.9f * std::sin(i + 0.3f), 0, 2.9f * std::cos(i * 2.3f));
            const PickInfo pick = world->Pick(TransformPoint(spot + Vec3(0, 1, 0), plane, nullptr),
                                              TransformPoint(spot - Vec3(0, 1, 0), plane, nullptr));
            ASSERT_TRUE(pick.success);
            for (const int set : { 0, 1 }) EXPECT_LT((pick.texcoords[set] - mapping(spot, set)).Length(), 1e-3f);
        }
    }
}

TEST_F(WorldTest, OnlyLightsNearAChangeRedrawTheirShadows)
{
    std::vector<std::shared_ptr<WatchedLight>> lights;
    for (const float x : { 0, 20, 40 })
    {
        const auto light = lights.emplace_back(std::make_shared<WatchedLight>());
        light->AddToWorld(world);
        light->SetRange(4);
        light->SetPosition(x, 100, 0);
    }
    const auto holder = CreatePivot(world);
    lights[2]->SetParent(holder);
    auto box = MakeBox(Vec3(0, 100, 0)), twin = MakeBox(Vec3(1, 100, 0));
    const auto other = CreateWorld();
    other->AddLinkedWorld(world);
    Frame();

    // Clears the counters, draws one frame and returns what that frame alone caused.
    const auto redraws = [&](const std::shared_ptr<World>& rendered)
    {
        for (const auto& light : lights) light->redraws = 0;
        Frame(rendered);
        return std::array{ lights[0]->redraws, lights[1]->redraws, lights[2]->redraws };
    };
    EXPECT_THAT(redraws(world), ElementsAre(0, 0, 0));
    // The box leaves the range of 4 around light 0 and the twin moves within it. Two changes in
    // one frame must cost one redraw.
    box->Translate(5, 0, 0);
    twin->Translate(1, 0, 0);
    EXPECT_THAT(redraws(world), ElementsAre(1, 0, 0));
    // The light that is left and the one that is reached both redraw.
    twin->SetPosition(40, 100, 0);
    EXPECT_THAT(redraws(world), ElementsAre(1, 0, 1));
    box->SetPosition(20, 100, 0);
    // Drawing a world that links to this one must renew the lights here too; the count of light 0
    // is left open.
    EXPECT_THAT(redraws(other), ElementsAre(testing::_, 1, 0));
    box->SetHidden(true);
    EXPECT_THAT(redraws(world), ElementsAre(0, 1, 0));
    twin = nullptr;
    EXPECT_THAT(redraws(world), ElementsAre(0, 0, 1));

    // A door in a static wall.
    const auto wall = MakeBox(Vec3(0, 100, 0)), door = MakeBox(Vec3(1, 100, 0));
    door->SetParent(wall);
    wall->Staticize(false);
    Frame();
    door->Turn(0, 45, 0);
    EXPECT_THAT(redraws(world), ElementsAre(1, 0, 0));

    // Below a pivot it casts nothing.
    const auto hinge = CreatePivot(world);
    door->SetParent(hinge);
    Frame();
    door->SetParent(nullptr);
    EXPECT_THAT(redraws(world), ElementsAre(1, 0, 0));
}
