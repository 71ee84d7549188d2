#include "Physics/Joint.h"
#include "Physics/Simulation/PhysicsNode.h"
#include "Physics/Simulation/PhysicsWorld.h"
#include "Physics/TriangleSource.h"
#include "Tests/Physics/Simulation.h"

using namespace Corvane;
using namespace Corvane::Physics;

namespace
{

enum Stuff
{
    BOXES,
    HULLS,
    MESHES,
};

/// A floor, and a character that looks along x.
struct Course : Simulation
{
    explicit Course(Stuff stuff = BOXES, int frequency = 60) : Simulation(frequency), stuff(stuff) {}

    Body AddBlock(const Vec3& size, const Vec3& position, const Vec3& rotation = {}, const Vec3& offset = {})
    {
        const auto collider = stuff == BOXES   ? CreateBoxCollider(size, offset)
                              : stuff == HULLS ? CreateConvexHullCollider(BoxCorners(size, offset))
                                               : CreateMeshBox(size, offset);
        return Add(collider, 0, position, rotation);
    }

    /// Returns the steps that it spent in the air.
    int Walk(float seconds, float speed, bool crouch = false)
    {
        int airborne = 0;
        Pass(seconds,
             [&]
             {
                 player->SetInput(90, speed, 0, 0, crouch);
                 airborne += player->GetAirborne();
             });
        return airborne;
    }

    Vec3 Where() const { return player->GetPosition(); }

    const Stuff stuff;
    Body floor = AddBlock({ 200, 1, 200 }, { 0, -0.5f, 0 });
    Body player = AddPlayer({ 0, 0, 0.3f });
};

using OnAnyGround = testing::TestWithParam<Stuff>;

}

INSTANTIATE_TEST_SUITE_P(Character, OnAnyGround, testing::Values(BOXES, HULLS, MESHES));

TEST_P(OnAnyGround, ClimbsStepsAndNoMore)
{
    for (const float height : { 0.5f, 0.55f, 0.6f, 3.f })
    {
        Course course(GetParam());
        course.AddBlock({ 10, height, 10 }, { 7, height / 2, 0 });
        course.Walk(2, 2);
        EXPECT_TRUE(Near(course.Where(), height == 0.5f ? Vec3(3.9f, 0.5f, 0.3f) : Vec3(1.6f, 0, 0.3f), 0.08f))
            << height;
    }
}

TEST_P(OnAnyGround, NeitherHopsNorSticksAtLedges)
{
    Course course(GetParam());
    const Simulation::Body ledge = course.AddBlock({ 10, 1, 10 }, { 6, -1, 0 });
    for (int n = 0; n < 100; ++n)
    {
        const float height = 0.1f + n * 0.004f, speed = 2 + n % 4;
        ledge->SetPosition(6 + n * 0.0013f, height - 0.5f, 0);
        ledge->SetRotation(0, n % 5 * 2, 0);
        course.player->SetPosition(0, 0, 0.3f);
        course.player->Sync();
        course.Walk(0.1f, 0);
        EXPECT_EQ(course.Walk(2 / speed, speed), 0) << n;
        EXPECT_GT(course.Where().x, 1.6f) << n;
        EXPECT_NEAR(course.Where().y, height, 0.005f) << n;
    }
}

TEST_P(OnAnyGround, WalksUpFortyFourDegreesOnly)
{
    for (const float angle : { 30, 44, 46, 60 })
    {
        Course course(GetParam());
        course.AddBlock({ 20, 1, 10 }, { 2, 0, 0 }, { 0, 0, angle }, { 0, -0.5f, 0 });
        course.Walk(3, 2);
        EXPECT_EQ(course.Where().y > 1.5f, angle < 45) << angle << ": " << course.Where().y;
        EXPECT_NEAR(course.Where().z, 0.3f, 0.05f);
    }
}

TEST_P(OnAnyGround, StaysCrouchedUnderACeiling)
{
    Course course(GetParam());
    course.AddBlock({ 4, 1, 10 }, { 4, 1.7f, 0 });
    course.Walk(2, 2);
    EXPECT_NEAR(course.Where().x, 1.6f, 0.02f);
    course.Walk(0.1f, 0, true);
    course.Walk(0.1f, 0);
    EXPECT_FALSE(course.player->GetCrouched()); // a wall beside it leaves room
    course.Walk(1, 2, true);
    course.Walk(0.5f, 2);
    EXPECT_TRUE(course.player->GetCrouched());
    course.Walk(1.5f, 2);
    EXPECT_FALSE(course.player->GetCrouched());
    EXPECT_GT(course.Where().x, 7);
}

TEST(Character, WalksUpAHeightField)
{
    for (const float angle : { 0, 30, 44, 50, 60 })
    {
        Course course;
        course.Remove(course.floor);
        course.AddField([=](float x, float) { return std::max(x - 2, 0.f) * std::tan(angle * RADIANS); });
        course.Walk(3, 2);
        EXPECT_EQ(course.Where().x > 3.5f, angle < 45) << angle << ": " << course.Where().x;
        EXPECT_GT(course.Where().y, -0.01f);
    }
}

TEST(Character, StartsBrakesAndRests)
{
    Course course;
    ASSERT_TRUE(course.FallsAsleep());
    const auto next = [&] { return course.Step(), course.player->GetVelocity(); };
    course.player->SetInput(0, 3, 4);
    course.Step();
    EXPECT_NEAR(next().Length(), 4.333f, 0.01f);
    EXPECT_TRUE(Near(next(), { 4, 0, 3 }, 0.01f));
    course.player->SetInput(0, 0);
    course.Step();
    EXPECT_NEAR(next().Length(), 4.75f, 0.01f);
    EXPECT_TRUE(course.FallsAsleep(1));
}

TEST(Character, JumpsOnceAndEquallyHighAtAnyRate)
{
    for (const int frequency : { 30, 60, 120 })
    {
        Course course(BOXES, frequency);
        course.Walk(0.2f, 0);
        course.player->SetInput(0, 0, 0, 5);
        float top = 0;
        course.Pass(1.5f, [&] { top = std::max(top, course.Where().y); });
        EXPECT_NEAR(top, 0.99f, 0.035f) << frequency;
        EXPECT_NEAR(course.Where().y, 0, 0.001f);
        EXPECT_FALSE(course.player->GetAirborne());
    }
}

TEST(Character, AStepUpDoesNotLaunchAJump)
{
    Course course;
    course.Walk(0.2f, 0);
    course.AddBlock({ 10, 0.5f, 10 }, { 0, 0.25f, 0 });
    course.player->SetInput(0, 0, 0, 5);
    course.Pass(1, [&] { EXPECT_LT(course.Where().y, 1.55f); });
}

TEST(Character, LandsFromAnyHeight)
{
    Course course(MESHES);
    course.player->SetHidden(true); // as the body behind a camera often is
    course.player->SetPosition(0, 20, 0);
    course.player->SetVelocity(0, -300, 0);
    course.Pass(0.5f);
    EXPECT_NEAR(course.Where().y, 0, 0.001f);
}

TEST(Character, RidesPlatforms)
{
    for (const Vec3 way : { Vec3(0, 1, 0), Vec3(1, 0, 0), Vec3(0, -1, 0) })
    {
        Course course;
        course.Remove(course.floor);
        const auto platform = course.Add(CreateBoxCollider(3, 1, 3), 10, { 0, -0.5f, 0 });
        const auto slider = CreateSliderJoint({}, way, nullptr, platform);
        slider->SetMaxForce(1000);
        ASSERT_TRUE(course.FallsAsleep());
        slider->SetPose(3);
        course.Walk(4, 0);
        EXPECT_NEAR(slider->GetOffset(), 3, 0.01f);
        EXPECT_TRUE(Near(course.Where(), way * 3 + Vec3(0, 0, 0.3f), 0.1f));
        EXPECT_TRUE(course.FallsAsleep());
    }
}

TEST(Character, AJumpKeepsThePlatformsSpeed)
{
    Course course;
    course.floor->SetVelocity(3, 0, 0);
    course.Walk(0.5f, 0);
    course.player->SetInput(0, 0, 0, 5);
    course.Pass(0.3f);
    EXPECT_NEAR(course.player->GetVelocity().x, 3, 0.05f);
}

TEST(Character, IsNotThrownByWhatItOverlaps)
{
    Course course;
    course.AddBlock({ 2, 4, 4 }, { -1.05f, 2, 0 });
    course.Walk(1, 0);
    EXPECT_NEAR(course.Where().x, 0.35f, 0.03f);
}

TEST(Character, DoesNotDriveTheCrateThatItStepsOn)
{
    for (int n = 0; n < 12; ++n)
    {
        Course course;
        for (int k = 0; k < 6; ++k)
            course.Add(CreateBoxCollider(Vec3(0.3f + n * 0.02f)), 2, { 1.5f + k * 0.6f, 0.27f, n * 0.03f })
                ->SetElasticity(0.4f);
        float fastest = 0, last = 0;
        course.player->SetInput(90, 5);
        course.Pass(1.5f,
                    [&] { fastest = std::max(fastest, (course.Where().x - last) * 60), last = course.Where().x; });
        EXPECT_LT(fastest, 12) << n;
    }
}

TEST(Character, PushesACrateUpToTheWall)
{
    Course course;
    const auto crate = course.AddCube(10, { 2, 0.5f, 0.3f });
    crate->SetFriction(0.3f, 0.3f);
    course.AddBlock({ 1, 4, 10 }, { 5.5f, 2, 0 });
    course.Pass(3);
    course.Walk(6, 2);
    EXPECT_TRUE(Near(crate->GetPosition(), { 4.5f, 0.5f, 0.3f }, 0.3f));
    EXPECT_NEAR(course.Where().x, 3.6f, 0.15f);
}

TEST(Character, PassesTriggersAndHiddenWallsButNotOthers)
{
    Course course;
    const auto trigger = course.AddBlock({ 1, 2, 2 }, { 2, 1, 0 });
    trigger->SetCollisionType(COLLISION_TRIGGER);
    course.AddBlock({ 1, 0.3f, 2 }, { 2, 0.15f, 0 })->SetHidden(true);
    course.AddBlock({ 1, 3, 2 }, { 3, 1, 0 })->SetHidden(true);
    course.AddPlayer({ 5, 0, 0.3f })->SetMass(0);
    const auto detections = [&] {
        return std::ranges::count_if(course.world->collisions,
                                     [&](const Collision& c) { return c.entity[1] == trigger; });
    };

    course.Walk(1, 2);
    course.Walk(3, 0);
    EXPECT_EQ(detections(), 1);
    EXPECT_EQ(course.world->collisions.size(), 2u); // with the floor
    EXPECT_NEAR(course.Where().y, 0, 0.001f);
    course.Walk(1.5f, 2);
    EXPECT_EQ(detections(), 0);
    EXPECT_NEAR(course.Where().x, 4.2f, 0.03f);
}

TEST(Character, MeetsWhatANodeStandsFor)
{
    /// A post for characters, and a shelf for props.
    struct Shelf : TriangleSource
    {
        Aabb GetBounds() const override { return { Vec3(-50), Vec3(50) }; }
        void FindTriangles(const Aabb&, const PhysicsNode* other, const Visitor& visit) const override
        {
            if (other->collisiontype == COLLISION_PROP) visit({ Vec3(-9, 3, -9), Vec3(0, 3, 9), Vec3(9, 3, -9) }, 0);
        }
    };
    struct Layer : PhysicsNode
    {
        std::optional<int> DecideResponse(int) const override { return COLLISION_COLLIDE; }
        void CollectObstacles(const Aabb&, const PhysicsNode&, std::vector<Obstacle>& obstacles) override
        {
            obstacles.push_back(
                { this, post->GetCollision(Vec3(1)), Mat4({ 3, 1, 0 }, Vec3(), Vec3(1)), COLLISION_COLLIDE });
        }
        std::shared_ptr<PhysicsShape> post = CreateBoxCollider(2, 2, 2)->physicsshape;
    };

    Course course;
    const auto shape = std::make_shared<PhysicsShape>(COLLIDER_MESH);
    shape->source = std::make_shared<Shelf>();
    const auto layer = std::make_shared<Layer>();
    layer->world = course.world->physicsworld;
    course.world->physicsmanager->Post(layer, &PhysicsNode::SetShape, shape);
    const auto prop = course.AddCube(1, { -2, 4, 0 }), debris = course.AddCube(1, { -4, 4, 0 });
    debris->SetCollisionType(COLLISION_DEBRIS);
    course.Walk(2, 2);
    EXPECT_NEAR(course.Where().x, 1.6f, 0.02f);
    EXPECT_NEAR(prop->GetPosition().y, 3.5f, 0.02f);
    EXPECT_NEAR(debris->GetPosition().y, 0.5f, 0.02f);
    course.world->physicsmanager->Post(layer, &PhysicsNode::DestroyBody);
}
