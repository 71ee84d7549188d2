/*
 * Checks the physics of a world through what a program sees: places, speeds, contacts, joints and
 * what is left when worlds die. A step is started by one update and its result taken in by a later
 * one, so the tests count one step more than the formula needs. They also write to bodies, or drop
 * them, while a step is under way. The results must then respect what was written and leave out
 * what is gone.
 */
#include "Core/GameEngine.h"
#include "Physics/Collider.h"
#include "Physics/Joint.h"
#include "Rendering/OpenGL/RenderingThreadManager.h"
#include "Rendering/Statistics.h"
#include "Tests/World/Fixture.h"

#include <atomic>
#include <filesystem>

using namespace Corvane;
using testing::Contains;
using testing::IsEmpty;
using testing::Not;

TEST_F(WorldTest, ABoxFallsAsTheFormulaSaysAndAPauseFreezesIt)
{
    const auto box = MakeBox(Vec3(0, 100, 0), 1);
    box->SetDamping(0, 0);
    box->Sync();
    Step(61); // the result of the last step is still out
    // Sixty finished steps are one second: a pull of 20 gives a speed of 20 and a fall of 20 / 2 =
    // 10. The tolerance of 0.2 leaves room for adding up in steps, which can give 10.17.
    EXPECT_NEAR(box->GetVelocity().y, -20, 0.05f);
    EXPECT_NEAR(box->position.y, 100 - 20 / 2, 0.2f);

    world->Pause();
    const Vec3 place = box->position;
    Step(5);
    EXPECT_EQ(box->position, place);

    world->Resume();
    world->SetGravity(0, 20, 0);
    // 61 steps pulled down, counting the one under way at the pause. Of 62 updates the last result
    // is still out, which leaves 61 steps of pulling up and a speed of 0.
    Step(62);
    EXPECT_NEAR(box->GetVelocity().y, 0, 0.05f);
}

TEST_F(WorldTest, ForcesOfAPauseDoNotAddUp)
{
    const auto box = MakeBox({}, 1);
    box->SetGravityMode(false);
    box->SetDamping(0, 0);
    Step(2);
    world->Pause();
    for (int i = 0; i < 50; i++)
    {
        box->AddForce(40, 0, 0); // two sources
        box->AddPointForce(20, 0, 0, 0, 0, 0);
        world->Update();
    }
    world->Resume();
    Step(3);
    // 40 + 20 on a mass of 1 for 1/60 second give a speed of 1. Had the fifty paused updates added
    // up, it would be about 50.
    EXPECT_NEAR(box->GetVelocity().x, 1, 0.01f);
}

TEST_F(WorldTest, BothSidesHearOfAContactUnlessOneIsGone)
{
    const auto floor = MakeFloor();
    auto box = MakeBox(Vec3(0, 1, 0), 1);
    const auto below = AddBehaviour(floor), above = AddBehaviour(box);
    // Stops at the first contact, while the list still holds it, and gives up after 120 updates.
    for (int i = 0; i < 120 && world->GetCollisions().empty(); i++) world->Update();
    ASSERT_FALSE(world->GetCollisions().empty());
    EXPECT_THAT(world->GetCollisions()[0].entity, testing::UnorderedElementsAre(floor, box));
    EXPECT_NEAR(world->GetCollisions()[0].position.y, 0, 0.1f);
    EXPECT_THAT(below->touched, Contains(box.get()));
    EXPECT_THAT(above->touched, Contains(floor.get()));

    Step(120);
    EXPECT_NEAR(box->position.y, 0.5f, 0.02f);

    // Presses the resting box down, so that there is a contact to lose.
    box->AddForce(0, -10, 0);
    world->Update();
    ASSERT_FALSE(world->GetCollisions().empty());
    const std::weak_ptr gone = box;
    // The test holds the only owning pointer, so neither the contacts nor the box's own component
    // may keep it alive. Its contact has to vanish from the list at once, without an update.
    box = nullptr;
    EXPECT_TRUE(gone.expired());
    EXPECT_THAT(world->GetCollisions(), IsEmpty());
    below->touched.clear();
    // Takes in the step that still knew the box; the floor must not hear of it any more.
    world->Update();
    EXPECT_THAT(world->GetCollisions(), IsEmpty());
    EXPECT_THAT(below->touched, IsEmpty());
}

TEST_F(WorldTest, EachSideHearsANormalTowardsItself)
{
    for (const bool ofmesh : { false, true })
        for (const PhysicsMode mode : { PHYSICS_RIGIDBODY, PHYSICS_PLAYER })
        {
            world = CreateWorld();
            const auto floor = MakeFloor(), thing = MakeBox(Vec3(0, 1, 0), 1);
            if (ofmesh) floor->SetCollider(CreateMeshCollider(floor));
            thing->SetPhysicsMode(mode);
            std::vector<float> above, below;
            AddBehaviour(thing)->oncollide = [&](const Vec3&, const Vec3& normal) { above.push_back(normal.y); };
            AddBehaviour(floor)->oncollide = [&](const Vec3&, const Vec3& normal) { below.push_back(normal.y); };
            Step(60);
            // Each alone would also accept an empty list, so it is checked too that something was
            // heard.
            EXPECT_THAT(above, testing::AllOf(Not(IsEmpty()), testing::Each(testing::FloatNear(1, 0.01f))));
            EXPECT_THAT(below, testing::AllOf(Not(IsEmpty()), testing::Each(testing::FloatNear(-1, 0.01f))));
        }
}

TEST_F(WorldTest, EachHearsItsOwnContactsWhoeverReadsThemAll)
{
    const auto floor = MakeFloor();
    std::vector<std::shared_ptr<Entity>> boxes;
    std::map<const Entity*, int> heard;
    for (int i = 0; i < 9; i++)
    {
        // The boxes stand 2 apart and are 1 wide, so a contact within 0.6 of a box's centre cannot
        // belong to its neighbour. The callback gets a plain pointer, because an owning one would
        // keep the box alive.
        const auto box = boxes.emplace_back(MakeBox(Vec3(i * 2 - 8, 0.5f, 0), 1)).get();
        AddBehaviour(boxes.back())->oncollide = [=, this, &heard](const Vec3& position, const Vec3&)
        {
            EXPECT_NEAR(position.x, box->position.x, 0.6f);
            // The box in the middle also reads the whole list from within its callback, which must
            // not take contacts away from the others. As boxes go from both ends, 9, 7, 5, 3, 1,
            // it is the one that stays to the last.
            EXPECT_TRUE(i != 4 || !world->GetCollisions().empty());
            ++heard[box];
        };
    }
    Step(10);
    while (boxes.size() > 1)
    {
        boxes.erase(boxes.begin()); // while the step runs that still has their contacts
        boxes.pop_back();
        heard.clear();
        Step(1);
        for (const auto& box : boxes) EXPECT_GT(heard[box.get()], 0) << boxes.size();
    }
}

TEST_F(WorldTest, TheResponseTableDecidesWhatCollides)
{
    EXPECT_EQ(world->GetCollisionResponse(COLLISION_PLAYER, COLLISION_SCENE), COLLISION_COLLIDE);
    EXPECT_EQ(world->GetCollisionResponse(COLLISION_TRIGGER, COLLISION_PLAYER), COLLISION_DETECT);
    world->ClearCollisionResponses();
    EXPECT_EQ(world->GetCollisionResponse(COLLISION_PROP, COLLISION_SCENE), 0);
    world->SetCollisionResponse(9, COLLISION_SCENE, COLLISION_COLLIDE);

    const auto floor = MakeFloor(), ghost = MakeBox(Vec3(0, 1, 0), 1), solid = MakeBox(Vec3(3, 1, 0), 1);
    solid->SetCollisionType(9);
    Step(60);
    // A second of falling takes the ghost well below -2, as nothing answers to its type any more.
    // The solid box has the one response that was set and rests at about 0.5.
    EXPECT_LT(ghost->position.y, -2);
    EXPECT_GT(solid->position.y, 0.4f);
}

TEST_F(WorldTest, TheStepUnderWayDoesNotUndoATeleport)
{
    const auto box = MakeBox(Vec3(), 1);
    Step(3);
    box->SetPosition(50, 50, 0);
    box->Sync();
    world->Update();
    // This update takes in a step that began before the teleport, so the place must be exactly the
    // one set. Only the next result may let the box fall from there.
    EXPECT_EQ(box->position, Vec3(50, 50, 0));
    world->Update();
    EXPECT_NEAR(box->position.x, 50, 1e-3f);
    EXPECT_LT(box->position.y, 50);
}

TEST_F(WorldTest, WhatAScriptSetsWinsOverTheStepUnderWay)
{
    const auto box = MakeBox(Vec3(), 1);
    box->SetVelocity(30, 0, 1);
    box->SetAngularVelocity(0, 3, 0);
    Step(10);
    box->SetPosition(50, 60, 70);
    box->SetRotation(0, -90, 0);
    box->SetVelocity(3, 5, 7);
    box->SetAngularVelocity(0, 0, 1);
    world->Update();
    // The result taken in here was computed from the old values, and none of the four new ones may
    // be lost to it.
    EXPECT_EQ(box->position, Vec3(50, 60, 70));
    EXPECT_NEAR(box->rotation.y, -90, 0.01f);
    EXPECT_EQ(box->GetVelocity(), Vec3(3, 5, 7));
    EXPECT_EQ(box->GetAngularVelocity(), Vec3(0, 0, 1));
    world->Update();
    // One step at a speed of 3 adds 3 / 60 = 0.05.
    EXPECT_NEAR(box->position.x, 50.05f, 0.001f);
}

// As a program does between two updates, which is always during a step.
TEST_F(WorldTest, WhatIsWrittenBackAsItWasReadHoldsNothingUp)
{
    // The free box is the measure: the other two have their height or falling speed written back
    // as it was read, and must fall just as far.
    const auto free = MakeBox(Vec3(0, 0, -9), 1), steered = MakeBox(Vec3(), 1), dragged = MakeBox(Vec3(0, 0, 9), 1);
    const auto parent = CreatePivot(world);
    // Turned and scaled, so a place given in world space goes through the parent's matrix and may
    // not come back exactly as it was read.
    parent->SetMatrix(Mat4(Vec3(30, 20, 10), Vec3(0, 30, 0), Vec3(2)));
    dragged->SetParent(parent);
    for (int i = 1; i <= 60; i++)
    {
        steered->SetVelocity(3, steered->GetVelocity().y, 0);
        dragged->SetPosition(i * 0.1f, dragged->GetPosition(true).y, 9, true);
        dragged->SetRotation(0, i, 0);
        world->Update();
    }
    EXPECT_NEAR(steered->GetPosition().y, free->GetPosition().y, 0.01f);
    EXPECT_NEAR(steered->GetPosition().x, 3, 0.1f);
    EXPECT_NEAR(dragged->GetPosition(true).y, free->GetPosition().y, 0.01f);
    EXPECT_NEAR(dragged->GetPosition(true).x, 6, 0.01f);
    EXPECT_NEAR(dragged->GetRotation().y, 60, 0.1f);
}

TEST_F(WorldTest, ScaleSurvivesAThousandStepsExactly)
{
    // Three different sizes, one of them negative, would show a scale that is worked out anew from
    // a turning matrix: it could drift or lose its sign.
    const Vec3 scale(0.3f, 1.7f, -2.1f);
    const auto box = MakeBox(Vec3(), 1);
    world->SetGravity(0, 0, 0);
    box->SetScale(scale);
    box->SetDamping(0, 0);
    box->SetAngularVelocity(1, 2, 3);
    Step(1000);
    // Makes sure that the box has turned at all, or the next line would prove little.
    EXPECT_NE(box->quaternion, Quat());
    EXPECT_EQ(box->scale, scale);
}

TEST_F(WorldTest, JointsAndStatisticsFollowTheStep)
{
    const auto box = MakeBox(Vec3(), 1);
    const auto slider = CreateSliderJoint(Vec3(), Vec3(0, 1, 0), nullptr, box);
    world->RecordStats(true);
    for (int i = 0; i < 20; i++) world->Update(60, 0, 1, 3);
    EXPECT_LT(box->position.y, -0.5f);
    // The sign depends on the joint's direction. At about 6 units a second one step is 0.1, so the
    // two values may be one step apart.
    EXPECT_NEAR(std::abs(slider->GetOffset()), -box->position.y, 0.15f);
    EXPECT_EQ(world->physicsstats.substeps, 3);
    EXPECT_EQ(world->physicsstats.activebodies, 1);
}

TEST_F(WorldTest, AWorldLeavesNothingBehindWhicheverDiesFirst)
{
    // The system lists one entry here for each thread of the process.
    const auto countthreads = []
    { return std::ranges::distance(std::filesystem::directory_iterator("/proc/self/task")); };
    // A first step and a first command make the threads for physics and rendering start before
    // they are counted.
    Step(1);
    std::atomic<bool> started = false; // the driver has threads of its own
    GameEngine::Get()->renderingmanager->AddCommand([&] { started = true; });
    while (!started) Frame();
    const auto threads = countthreads();
    const size_t managers = GameEngine::Get()->physicsmanagers.size();

    // Pointers to void can watch parts of different types, and weak ones do not keep them alive.
    std::vector<std::weak_ptr<void>> parts;
    for (int i = 0; i < 30; i++)
    {
        world = CreateWorld();
        parts.insert(parts.end(), { world, world->physicsworld, world->physicsmanager, world->renderworld });
        auto floor = MakeFloor(), box = MakeBox(Vec3(0, 0.5f, 0), 1);
        // Steps repeat every 3 rounds, frames every 5 and the early death every 2, so 30 rounds
        // meet each combination once. In even rounds the world goes before its floor and box, in
        // odd rounds after them.
        Step(i % 3);
        if (i % 5 == 0) Frame();
        if (i % 2 == 0) world = nullptr;
    }
    world = CreateWorld();
    Step(1);

    const auto gone = [&] { return std::ranges::all_of(parts, &std::weak_ptr<void>::expired); };
    // Parts may be let go by other threads or later frames, so this keeps drawing and asks again,
    // for a minute at most.
    for (const uint64_t end = Millisecs() + 60000; Millisecs() < end && !(gone() && countthreads() <= threads + 1);)
        Frame();
    EXPECT_TRUE(gone());
    EXPECT_LE(countthreads(), threads + 1); // the culling thread may have started since
    EXPECT_EQ(GameEngine::Get()->physicsmanagers.size(), managers);
}
