/*
 * Tests how bodies roll, slide, drop and rest on ground put together from pieces that meet edge to
 * edge or leave small gaps, where an engine is apt to catch, lift or turn them at a seam.
 * Positions are given in the frame of a Ground, which converts them to world space on the way in
 * and back again in Where, so one scene can be run at any heading or distance from the origin. A
 * typical test lays pieces, places bodies, lets them settle, sets them moving and compares where
 * they end with a computed place, with the same scene on one piece, or with a run in another
 * frame. Steps per second are varied in many tests, since seam errors depend on how far a body
 * moves in a step.
 */
#include "Brushes/Brush.h"
#include "Models/Mesh.h"
#include "Physics/Joint.h"
#include "Models/Primitives.h"
#include "Terrain/MeshLayer.h"
#include "Terrain/Terrain.h"
#include "Tests/Physics/Simulation.h"

#include <random>

using namespace Corvane;

namespace
{

// The order is relied on: NAMES is indexed by these values, and KINDS, being last, is their count,
// used as a loop bound and for random() % KINDS. A new kind goes before KINDS, with a name at the
// same index and a case in Lay.
enum Kind
{
    BOX,
    HULL,
    MESH,
    SHEET,
    BRUSH,
    ROCK, // planted
    PAIR, // of boxes, as one compound
    KINDS
};

// Used only in failure messages. Its entries must follow the order of Kind.
const char* const NAMES[] = { "boxes", "hulls", "meshes", "sheets", "brushes", "rocks", "pairs" };

/// Level ground in a frame of its own, laid from pieces.
struct Ground : Simulation
{
    // The base class gets just the frequency and knows nothing of the frame. Place, Lay, Where and
    // Turn apply it, and whatever is added by other means has to be moved by the caller, as is
    // done for joints, players and fields below.
    explicit Ground(const Mat4& frame = {}, int frequency = 60) : Simulation(frequency), frame(frame)
    {
        // Takes the gravity a newly created world has, in place of whatever the base class has set
        // up. Tests that compute a braking distance read it back from the world.
        world->SetGravity(CreateWorld()->GetGravity());
    }

    // The position and rotation are those within the frame. They are combined with it as matrices
    // and then split again, because Add wants a translation and a rotation in world space. Lay
    // passes a mass of 0 for ground that has to stay put.
    Body Place(const std::shared_ptr<Collider>& collider, float mass, const Vec3& position, const Vec3& rotation = {})
    {
        const Mat4 place = frame * Mat4(position, rotation, Vec3(1));
        return Add(collider, mass, place.GetTranslation(), place.GetRotation());
    }

    /// `top` is the middle of its upper side.
    void Lay(int kind, const Vec3& size, const Vec3& top)
    {
        // Half the height is taken off, so that pieces of different thickness share one surface.
        // With a size of { 12, 1, 4 } and a top of { 0, 0, 2 } the center is { 0, -0.5, 2 } and
        // the upper side lies at y = 0.
        const Vec3 center = top - Vec3(0, size.y / 2, 0);
        switch (kind)
        {
        case BOX: Place(CreateBoxCollider(size), 0, center); break;
        case HULL: Place(CreateConvexHullCollider(BoxCorners(size)), 0, center); break;
        case MESH: Place(CreateMeshBox(size), 0, center); break;
        // A sheet has no thickness, so it goes at the top itself and not at the center half a
        // height below.
        case SHEET: Place(CreateMeshCollider(CreatePlaneMesh(size.x, size.z, 1, 1)), 0, top); break;
        case ROCK: Plant(size, center); break;
        case PAIR: Place(CreatePair(size), 0, center); break;
        // This is the branch for BRUSH. A brush is not made from a collider, so it can't go
        // through Place and has to get its matrix from the frame here.
        default:
            const auto brush = CreateBoxBrush(world, size.x, size.y, size.z);
            brush->SetMatrix(frame * Mat4(center, Vec3(), Vec3(1)));
            brush->SetElasticity(0);
            brush->Build();
            // Callers take bodies.back() to be the piece just laid, to turn it or to set its
            // friction, so a piece made without Add has to be appended by hand.
            bodies.push_back(brush);
        }
    }

    // Cuts the box in two along z, so that the compound has a seam inside itself. For a length of
    // 4 the halves are 2 long with centers at z = 1 and z = -1, and they meet at z = 0.
    static std::shared_ptr<Collider> CreatePair(const Vec3& size)
    {
        const Vec3 half(size.x, size.y, size.z / 2), shift(0, 0, size.z / 4);
        return CreateCompoundCollider({ CreateBoxCollider(half, shift), CreateBoxCollider(half, shift * -1) });
    }

    /// A layer turns and shifts its rocks at random. That is taken back here.
    void Plant(const Vec3& size, const Vec3& center)
    {
        const auto terrain = CreateTerrain(world, 64);
        terrain->SetMatrix(frame * Mat4(center, Vec3(), Vec3(1)));
        // The terrain's own surface would lie across the rock's middle, so it takes no part in
        // collisions. The rock alone does, through the collision type of its variation.
        terrain->SetCollisionType(COLLISION_NONE);
        terrain->SetElasticity(0);
        // This box is just there to create the layer. It is taken out again once the layer's
        // instance matrix has been read and the real rock can be made from it.
        const auto layer = terrain->AddMeshLayer(CreateBox(nullptr), 8);
        const auto rock = CreateBox(nullptr, size.x, size.y, size.z);
        // Because the rock carries the inverse of the instance's matrix, the two cancel and the
        // rock ends up unturned at the terrain's origin, which is the wanted center. This holds
        // for the instance at (4, 4) alone, so the same indices must be used where it is made
        // visible.
        rock->SetMatrix(layer->GetInstanceMatrix(4, 4).Inverse());
        layer->RemoveVariation(0);
        layer->AddVariation(rock);
        layer->SetCollisionType(0, COLLISION_SCENE);
        layer->SetInstanceVisible(4, 4, true);
        bodies.push_back(terrain);
    }

    // Undoes the frame. What it returns can be compared with the numbers given to Place, whatever
    // the heading and distance of the ground.
    Vec3 Where(const Body& body) const { return frame.Inverse() * body->GetPosition(true); }
    // For directions such as velocities and hinge axes. The fourth component of 0 leaves out the
    // translation of the frame, which would otherwise be added to a velocity when the ground lies
    // far away.
    Vec3 Turn(const Vec3& direction) const { return (frame * Vec4(direction, 0)).xyz(); }

    // Fixed for the life of the ground, as Where would give wrong answers for bodies that were
    // placed with another frame.
    const Mat4 frame;
};

// A box on four wheels, each held by a motorized hinge. It is built standing still with its motors
// told to hold the pose 0. A test lets it settle first and then starts it by giving the joints a
// pose far out of reach.
struct Car
{
    /// `side` is that of the wheels that are made first.
    Car(Ground& ground, const std::shared_ptr<Collider>& wheel, float torque = 3000, float speed = 1800, float z = 5,
        float side = -1)
        : body(ground.Place(CreateBoxCollider(1.6f, 0.5f, 3.4f), 900, { 0, 0.8f, z }))
    {
        body->SetMass(900, 0, -0.4f, 0, 0, 0, 0);
        // The order in which the wheels and their joints are made is part of the test, because a
        // solver that works through joints in turn may favor one side. The pair at the back comes
        // first, and in both pairs the wheel on `side` precedes the other.
        for (const Vec2& corner : { Vec2(side, -1.2f), Vec2(-side, -1.2f), Vec2(side, 1.2f), Vec2(-side, 1.2f) })
        {
            // The height equals the wheel radius of 0.4 used by the tests, so the wheels start in
            // touch with ground at y = 0. At 0.95 from the middle a wheel 0.25 wide begins at
            // 0.825, just clear of the body's side at 0.8.
            const Vec3 place(corner.x * 0.95f, 0.4f, z + corner.y);
            const auto round = ground.Place(wheel, 30, place);
            round->SetFriction(1.5f, 1.5f);
            // Joints take world coordinates, so the pivot goes through the frame as a point and
            // the axle through Turn as a direction. A fixed axle of { 1, 0, 0 } would be askew at
            // any other heading.
            const auto& joint =
                joints.emplace_back(CreateHingeJoint(ground.frame * place, ground.Turn({ 1, 0, 0 }), body, round));
            joint->SetMaxTorque(torque);
            joint->SetMotorSpeed(speed);
            // With the target equal to the starting pose, the motor acts as a brake while the car
            // settles.
            joint->SetPose(0);
        }
    }

    const std::shared_ptr<Entity> body;
    // Held so that tests can start the motors after the car has come to rest.
    std::vector<std::shared_ptr<Joint>> joints;
};

}

TEST(Seams, ACarDrivesStraightOverARoadOfPieces)
{
    const auto cylinder = CreateCylinderCollider(0.4f, 0.25f, {}, { 0, 0, 90 }), ball = CreateSphereCollider(0.4f);
    float heading = 0;
    for (const int rate : { 30, 60, 120 })
        for (const auto& [wheel, mixed] : { std::pair(cylinder, true), { ball, true }, { cylinder, false } })
        {
            // The heading grows by 17 with each run, from 17 to 153 over the nine, so the runs
            // don't share one direction and errors that hide along an axis can show.
            Ground ground({ {}, { 0, heading += 17, 0 }, Vec3(1) }, rate);
            for (int n = 0; n < 40; ++n) ground.Lay(mixed ? n * 7 % KINDS : MESH, { 12, 1, 4 }, { 0, 0, n * 4 + 2.f });
            Car car(ground, wheel);
            ground.Pass(2);
            // The height is measured after settling and not computed, since it depends on how far
            // the joints and contacts give under the car's weight.
            const float rest = ground.Where(car.body).y;
            // A pose that the wheels don't reach during a test, so the motors keep turning at
            // their set speed instead of stopping at a target.
            for (const auto& joint : car.joints) joint->SetPose(1e7f);
            // The road is 160 long, so the car is checked at each step until 10 before its end.
            while (ground.Where(car.body).z < 150)
            {
                ground.Step();
                const Vec3 place = ground.Where(car.body);
                ASSERT_LT(std::abs(place.x), 0.3f) << "after " << place.z << " at " << rate;
                ASSERT_NEAR(place.y, rest, 0.02f) << "after " << place.z << " at " << rate;
            }
        }
}

TEST(Seams, ACarIsNotThrownByTheGapsBetweenBoards)
{
    // The rotation by 90 about z lays the cylinder on its side, so that its axis runs along x like
    // the hinges.
    const auto wheel = CreateCylinderCollider(0.4f, 0.25f, {}, { 0, 0, 90 });
    for (const int rate : { 30, 60 })
        for (const int kind : { BOX, HULL, MESH })
        {
            Ground ground({}, rate);
            // A board of 0.98 for each length of 1 leaves gaps of 0.02. The wheels may sink into
            // these a little, which is why the height is allowed 0.06 here and not the 0.02 of the
            // closed road.
            for (int n = 0; n < 90; ++n) ground.Lay(kind, { 12, 0.2f, 0.98f }, { 0, 0, n + 0.5f });
            Car car(ground, wheel);
            ground.Pass(2);
            const float rest = car.body->GetPosition().y;
            for (const auto& joint : car.joints) joint->SetPose(1e7f);
            while (car.body->GetPosition().z < 85)
            {
                ground.Step();
                ASSERT_NEAR(car.body->GetPosition().y, rest, 0.06f) << "over " << NAMES[kind] << " at " << rate;
            }
        }
}

TEST(Seams, WheelsThatSpinPullACarStraightAheadInEveryDirection)
{
    const auto wheel = CreateCylinderCollider(0.4f, 0.25f, {}, { 0, 0, 90 });
    for (const int rate : { 20, 60, 240 })
        for (const float heading : { 23, 70 })
        {
            Ground ground({ {}, { 0, heading, 0 }, Vec3(1) }, rate);
            ground.Lay(BOX, { 500, 1, 500 }, {});
            // Twice the default torque and speed.
            Car car(ground, wheel, 6000, 3600);
            ground.Pass(2);
            for (const auto& joint : car.joints) joint->SetPose(1e7f);
            ground.Pass(7.5f);
            ground.Step(); // which brings what the last one has found
            // The same end point is expected at 20, 60 and 240 steps a second, so neither the
            // heading nor the length of a step may change how the wheels pull. The ground reaches
            // 250 from its middle, well beyond this place.
            EXPECT_TRUE(Near(ground.Where(car.body), { 0, 0.8f, 162.25f }, 0.25f)) << heading << " at " << rate;
        }
}

TEST(Seams, CarsThatJustGripGoStraight)
{
    const auto cylinder = CreateCylinderCollider(0.4f, 0.25f, {}, { 0, 0, 90 }), ball = CreateSphereCollider(0.4f);
    float heading = 0, side = 1;
    for (const int rate : { 30, 60, 120 })
        for (const float torque : { 2000, 2500, 3000, 4000 })
            for (const auto& wheel : { cylinder, ball })
            {
                Ground ground({ {}, { 0, heading += 17, 0 }, Vec3(1) }, rate);
                ground.Lay(BOX, { 500, 1, 500 }, {});
                // Flips the side with each run, which also swaps the order of the wheels. A drift
                // that comes from the order in which they are solved would change its sign with
                // it. Since the two wheel shapes alternate in the innermost loop, cylinders get -1
                // and balls get 1.
                Car car(ground, wheel, torque, 1800, 5, side = -side);
                ground.Pass(2);
                for (const auto& joint : car.joints) joint->SetPose(1e7f);
                ground.Pass(10);
                const Vec3 place = ground.Where(car.body);
                // The tolerance is tight for a drive of about 100, so a lasting difference in grip
                // between left and right shows up as a failure.
                EXPECT_NEAR(place.x, 0, 0.12f) << torque << " at " << rate << " to " << heading;
                EXPECT_GT(place.z, 100);
            }
}

TEST(Seams, ATrailerFollowsItsCar)
{
    const auto wheel = CreateCylinderCollider(0.4f, 0.25f, {}, { 0, 0, 90 });
    for (const int rate : { 30, 60 })
        for (const float heading : { 20, 110 })
        {
            Ground ground({ {}, { 0, heading, 0 }, Vec3(1) }, rate);
            ground.Lay(BOX, { 500, 1, 500 }, {});
            // The trailer is the same car with motors that have no torque and no speed, so its
            // wheels roll freely. It stands at z = 0 and the car at z = 5.
            Car car(ground, wheel), trailer(ground, wheel, 0, 0, 0);
            // The hitch sits halfway between the two bodies, 2.5 from each. The joint alone keeps
            // that distance, so the trailer is expected exactly 5 behind the car at the end.
            const auto hitch = CreateBallAndSocketJoint(ground.frame * Vec3(0, 0.6f, 2.5f), car.body, trailer.body);
            ground.Pass(2);
            for (const auto& joint : car.joints) joint->SetPose(1e7f);
            ground.Pass(10);
            EXPECT_TRUE(Near(ground.Where(trailer.body), ground.Where(car.body) - Vec3(0, 0, 5), 0.02f));
            EXPECT_NEAR(ground.Where(car.body).x, 0, 0.2f) << heading << " at " << rate;
            EXPECT_GT(ground.Where(car.body).z, 100);
        }
}

TEST(Seams, WhatSlidesGoesEquallyFarInEveryDirection)
{
    const std::shared_ptr<Collider> shapes[] = { CreateBoxCollider(1, 0.5f, 1), CreateCylinderCollider(0.5f, 0.5f),
                                                 CreateConvexHullCollider(BoxCorners({ 1, 0.5f, 1 })) };
    for (const float heading : { 0, 23, 90 })
        for (const int kind : { BOX, MESH })
            for (const bool groundlast : { false, true })
            {
                Ground ground({ {}, { 0, heading, 0 }, Vec3(1) });
                if (!groundlast) ground.Lay(kind, { 60, 1, 60 }, {});
                std::vector<Simulation::Body> sliders;
                for (const auto& shape : shapes)
                    sliders.push_back(ground.Place(shape, 10, { sliders.size() * 3.f, 0.25f, 0 }));
                if (groundlast) ground.Lay(kind, { 60, 1, 60 }, {});
                for (const auto& slider : sliders) slider->SetVelocity(ground.Turn({ 0, 0, 10 }));
                ground.Pass(2);
                // The braking distance v * v / (2 * friction * gravity) for a speed of 10 and a
                // friction of 0.5, which the bodies are expected to have without being told. The
                // minus is there because gravity points down. At a gravity of 9.8 it is about
                // 10.2, well within the 30 that the ground extends.
                const float way = 10 * 10 / (2 * 0.5f * -ground.world->GetGravity().y);
                for (size_t n = 0; n < sliders.size(); ++n)
                    EXPECT_TRUE(Near(ground.Where(sliders[n]), { n * 3.f, 0.25f, way }, 0.15f))
                        << n << " on " << NAMES[kind] << " at " << heading;
            }
}

TEST(Seams, NothingWithoutFrictionIsSlowedByTiles)
{
    for (const int rate : { 30, 60, 120 })
        for (int kind = 0; kind < KINDS; ++kind)
        {
            Ground ground({}, rate);
            for (int n = 0; n < 30; ++n) ground.Lay(kind, { 12, 1, 2 }, { 0, 0, n * 2 + 1.f });
            const std::shared_ptr<Collider> shapes[] = { CreateBoxCollider(0.8f, 0.8f, 0.8f),
                                                         CreateBoxCollider(0.5f, 0.1f, 1), CreateSphereCollider(0.3f),
                                                         CreateConvexHullCollider(BoxCorners({ 0.7f, 0.5f, 0.9f })) };
            // The height of the center at which the shape of the same index rests on y = 0. The
            // gliders start in contact, so there is no bounce to disturb them.
            const float heights[] = { 0.4f, 0.05f, 0.3f, 0.25f };
            std::vector<Simulation::Body> gliders;
            for (int n = 0; n < 12; ++n)
            {
                // Lanes are 1 apart and the widest shape is 0.8, so gliders don't meet although
                // their speeds differ. The offset of 0.13 makes them reach the seams at different
                // moments within a step.
                const auto& glider =
                    gliders.emplace_back(ground.Place(shapes[n % 4], 2, { n - 5.5f, heights[n % 4], 1 + n * 0.13f }));
                glider->SetCollisionType(COLLISION_DEBRIS);
                glider->SetFriction(0, 0);
                // Speeds run from 1 to 12. The fastest starts at 2.43 and covers at most 48, so it
                // is still on the 60 of ground at the end.
                glider->SetVelocity(0, 0, 1 + n);
            }
            const float seconds = 4, seen = seconds - 1.f / rate; // results come one step late
            ground.Pass(seconds);
            for (int n = 0; n < 12; ++n)
                EXPECT_TRUE(Near(gliders[n]->GetPosition(),
                                 { n - 5.5f, heights[n % 4], 1 + n * 0.13f + (1 + n) * seen }, 0.02f))
                    << n << " over " << NAMES[kind] << " at " << rate;
        }
}

TEST(Seams, PlantedRocksAreAsSlipperyAsTheirTerrain)
{
    Ground ground;
    ground.Lay(ROCK, { 12, 1, 40 }, {});
    // What Plant appended is the terrain and not the rock. Friction is set on the terrain, and the
    // test finds out whether it gets through to the rock's contacts.
    const auto terrain = ground.bodies.back();
    terrain->SetFriction(0, 0);
    const auto crate = ground.Place(CreateBoxCollider(0.8f, 0.8f, 0.8f), 5, { 0, 0.4f, 0 });
    crate->SetFriction(1, 1);
    crate->SetVelocity(0, 0, 4);
    ground.Pass(1);
    // The crate has a friction of 1, so it keeps its speed only if the terrain's 0 reaches the
    // contact.
    EXPECT_NEAR(crate->GetVelocity().z, 4, 0.05f);
    terrain->SetFriction(1, 1);
    ground.Pass(1);
    EXPECT_TRUE(Near(crate->GetVelocity(), {}, 0.01f));
    // The first second takes the crate to about 4, which leaves some 0.7 for braking once the
    // friction is changed. This also shows that the change works on a contact that already exists.
    EXPECT_LT(crate->GetPosition().z, 4.7f);
}

TEST(Seams, ACrateCrossesLowStepsWithoutADip)
{
    for (const int rate : { 30, 60 })
        for (const int kind : { BOX, MESH, BRUSH })
            for (const float step : { 0.0002f, 0.001f, 0.003f, 0.006f })
            {
                Ground ground({}, rate);
                // Every other tile lies lower by the step, so the crate meets an edge going down
                // and then one going up, each after 2.
                for (int n = 0; n < 15; ++n) ground.Lay(kind, { 12, 1, 2 }, { 0, n % 2 ? -step : 0, n * 2 + 1.f });
                const auto crate = ground.Place(CreateBoxCollider(0.8f, 0.8f, 0.8f), 5, { 0.1f, 0.4f, 1 });
                crate->SetFriction(0, 0);
                crate->SetVelocity(0, 0, 6);
                // Four seconds at a speed of 6 make 24, which from z = 1 ends at 25, on ground
                // that is 30 long.
                for (int n = 0; n < 4 * rate; ++n)
                {
                    ground.Step();
                    // The surface lies between 0 and -step, so the middle of the crate's proper
                    // range is 0.4 - step / 2. For a step of 0.006 the bounds are 0.3907 and
                    // 0.4033, so it may neither hop at an edge nor sink into a seam.
                    ASSERT_NEAR(crate->GetPosition().y, 0.4f - step / 2, step + 0.0003f)
                        << NAMES[kind] << " at " << rate;
                }
                EXPECT_NEAR(crate->GetVelocity().z, 6, 0.05f) << NAMES[kind] << " at " << rate;
            }
}

TEST(Seams, WhatIsPressedToTheWallOfAHoleFallsIn)
{
    for (const int rate : { 30, 60, 240 })
        for (const int kind : { BOX, HULL, MESH })
            for (const float pressed : { 0.f, 0.01f, 0.03f })
            {
                Ground ground({}, rate);
                // The upper slab covers z from 0 to 6 with its top at y = 0. The lower one has its
                // top at y = -2 and reaches back to z = -5, so there is a wall 2 high at z = 0.
                ground.Lay(kind, { 10, 1, 6 }, { 0, 0, 3 });
                ground.Lay(kind, { 10, 1, 10 }, { 0, -2, 0 });
                const auto crate =
                    ground.Place(CreateBoxCollider(1, 1, 1), 10, { 0, 0.23f, pressed - 0.44f }, { 6, -1, 0 });
                float top = 0;
                ground.Pass(2, [&] { top = std::max(top, crate->GetPosition().y); });
                // It starts at 0.23, so the overlap may not be resolved by lifting the crate onto
                // the edge. It has to be pushed out sideways, after which it falls and rests at -2
                // + 0.5.
                EXPECT_LT(top, 0.24f) << "at " << NAMES[kind] << ", " << rate << ", " << pressed;
                EXPECT_NEAR(crate->GetPosition().y, -1.5f, 0.02f) << "at " << NAMES[kind] << ", " << rate;
            }
}

TEST(Seams, ACrateFallsIntoAHoleThatBarelyFits)
{
    for (const int rate : { 30, 60, 120 })
        for (const int kind : { BOX, HULL, MESH })
            for (const float play : { 0.01f, 0.02f })
            {
                Ground ground({}, rate);
                // The pieces are 3 wide, so their inner faces lie at 2 + play / 2 - 1.5, which is
                // 0.5 + play / 2 on both sides. The hole is thus 1 + play wide, for a crate of 1.
                const float side = 2 + play / 2; // from the middle of the hole to that of what is around it
                for (const float way : { -side, side }) ground.Lay(kind, { 3, 2, 9 }, { way, 0, 0 });
                for (const float way : { -side, side }) ground.Lay(kind, { 1 + play, 2, 3 }, { 0, 0, way });
                ground.Lay(kind, { 9, 1, 9 }, { 0, -2, 0 });
                // It is let go off the middle by play / 4. For a play of 0.01 that leaves 0.0025
                // on one side and 0.0075 on the other, so the inner edges of the tiles are very
                // close on the way down.
                const auto crate = ground.Place(CreateBoxCollider(1, 1, 1), 100, { play / 4, 1, 0 });
                // With some bounce the crate comes up again inside the shaft and has to pass its
                // walls more than once.
                crate->SetElasticity(0.4f);
                ground.Pass(4);
                EXPECT_NEAR(crate->GetPosition().y, -1.5f, 0.02f) << NAMES[kind] << " at " << rate << ", " << play;
            }
}

TEST(Seams, AFastDoorTakesCratesAlongOverUnevenTiles)
{
    constexpr float SPEED = 40;
    for (const int rate : { 20, 60, 120 })
    {
        Ground ground({}, rate);
        for (int x = -6; x <= 6; ++x)
            for (int z = -3; z <= 3; ++z)
                ground.Lay(BOX, { 1, 0.2f, 1 }, { x * 1.f, (7 * x + 3 * z + 40) % 4 * 0.003f, z * 1.f });
        std::vector<Simulation::Body> crates;
        for (int n = -4; n <= 4; ++n)
            crates.push_back(ground.Add(CreateBoxCollider(Vec3(0.4f)), 3, { -3, 0.22f, n * 0.5f }));
        const auto door = ground.Add(CreateBoxCollider(0.2f, 1, 6), 0, { -5, 0.55f, 0 });
        ground.Pass(0.4f);
        float x = -5;
        // The door is moved by setting its position, with no velocity given. At 20 steps a second
        // it jumps by 2 at a time, from -5 right onto the crates at -3, while it is just 0.2 thick
        // and they are 0.4 wide, so the engine has to work out the sweep in between.
        ground.Pass(0.2f, [&] { door->SetPosition(x += SPEED / rate, 0.55f, 0); });
        // The door has gone from -5 to about 3 by now. A crate may lag by one step of the door,
        // but one that it has passed would be left far behind.
        for (const auto& crate : crates) EXPECT_GT(crate->GetPosition().x, x - SPEED / rate) << rate;
    }
}

TEST(Seams, RoundPiecesStopNothing)
{
    std::vector<Vec3> rim;
    for (int n = 0; n < 120; ++n)
        rim.emplace_back(2 * std::sin(n / 2 * 6 * RADIANS), n % 2 ? 0.2f : -0.2f, 2 * std::cos(n / 2 * 6 * RADIANS));
    for (const auto& [name, piece] :
         { std::pair("cylinders", CreateCylinderCollider(2, 0.4f)), { "hulls", CreateConvexHullCollider(rim) } })
        for (const int kind : { BOX, MESH })
            for (const int rate : { 30, 60 })
            {
                Ground ground({}, rate);
                ground.Lay(kind, { 30, 1, 60 }, { 0, 0, 20 });
                // The discs are 0.4 high and their centers lie at -0.2, so their tops are flush
                // with the ground they are sunk into. The wheels roll onto curved rims that cross
                // the ground with no step in height.
                for (int n = 0; n < 36; ++n) ground.Place(piece, 0, { n % 4 * 5 - 8.f, -0.2f, n / 4 * 5.f });
                std::vector<Simulation::Body> wheels;
                for (int n = 0; n < 8; ++n)
                {
                    // Radii of 0.5, 1 and 1.5 in turn. The starting height below uses the same
                    // expression, so that each wheel just touches the ground.
                    const auto wheel = CreateCylinderCollider(0.5f + n % 3 * 0.5f, 0.4f, {}, { 0, 0, 90 });
                    wheels.push_back(ground.Place(wheel, 10, { n * 2 - 8.f, 0.5f + n % 3 * 0.5f, 0 }));
                    wheels.back()->SetFriction(0, 0);
                    wheels.back()->SetVelocity(0, 0, 10);
                }
                // One step more than three seconds, because results are seen one step late. At a
                // speed of 10 that makes exactly 30.
                ground.Pass(3 + 1.f / rate);
                for (int n = 0; n < 8; ++n)
                    EXPECT_TRUE(Near(wheels[n]->GetPosition(), { n * 2 - 8.f, 0.5f + n % 3 * 0.5f, 30 }, 0.05f))
                        << n << " over " << name << " in " << NAMES[kind] << " at " << rate;
            }
}

TEST(Seams, ABarrelRestsInAHalfPipeOfManyStaves)
{
    for (const int count : { 32, 160, 256 })
        for (const auto create : { +[](const Vec3& size) { return CreateBoxCollider(size); },
                                   +[](const Vec3& size) { return CreateConvexHullCollider(BoxCorners(size)); } })
        {
            Simulation simulation;
            const float step = 180.f / count;
            // The width of a side of a polygon drawn around a circle of radius 1, so that the
            // inner faces meet edge to edge. For 32 staves the step is 5.625 degrees and the width
            // about 0.098.
            const auto stave = create({ 2 * std::tan(step / 2 * RADIANS), 0.2f, 6 });
            for (int n = 0; n < count; ++n)
            {
                // The half step centers the staves within the half circle from -90 to 90 degrees.
                // They are 0.2 thick, so with their centers at 1.1 the inner faces lie 1 from the
                // axis, which runs at y = 1. The lowest point inside is at y = 0.
                const float angle = (n + 0.5f) * step - 90, radius = 1.1f;
                const Vec3 place(std::sin(angle * RADIANS) * radius, 1 - std::cos(angle * RADIANS) * radius, 0);
                simulation.Add(stave, 0, place, { 0, 0, angle });
            }
            // The barrel lies along the pipe but starts 3 degrees askew and a little to one side
            // and above. It has to settle at its radius of 0.4 over the bottom, though it touches
            // several narrow staves at once.
            const auto barrel = simulation.Add(CreateCylinderCollider(0.4f, 1), 50, { 0.02f, 0.5f, 0 }, { 90, 3, 0 });
            simulation.Pass(5);
            EXPECT_TRUE(Near(barrel->GetPosition(), { 0, 0.4f, 0 }, 0.1f)) << count;
        }
}

/// A piece that is turned ends a little beside where it should.
TEST(Seams, ABallDoesNotFallBetweenTwoPieces)
{
    for (const auto& [first, second] : { std::pair(0.f, 0.f), { 90, 180 }, { 180, 90 }, { 270, 90 } })
        for (const int kind : { BOX, HULL, MESH, BRUSH })
        {
            Ground ground;
            for (const auto& [z, turn] : { std::pair(-1.5f, first), { 1.5f, second } })
            {
                ground.Lay(kind, { 3, 1, 3 }, { 0, 0, z });
                // The pieces are square, so a turn by a multiple of 90 degrees leaves them in
                // place except for rounding. That rounding can open or overlap the seam at z = 0,
                // over which the balls are dropped.
                ground.bodies.back()->SetRotation(0, turn, 0);
            }
            std::vector<Simulation::Body> balls;
            for (int n = 0; n < 12; ++n)
            {
                const float radius = n % 2 ? 0.05f : 0.3f;
                balls.push_back(ground.Place(CreateSphereCollider(radius), 1, { n * 0.25f - 1.4f, 1, 0 }));
                // The large balls are 0.6 wide and 0.5 apart, so they overlap from the start. The
                // test depends on this collision type to keep them from pushing one another.
                balls.back()->SetCollisionType(COLLISION_DEBRIS);
            }
            ground.Pass(2);
            for (int n = 0; n < 12; ++n)
                EXPECT_NEAR(balls[n]->GetPosition().y, n % 2 ? 0.05f : 0.3f, 0.01f)
                    << n << " on " << NAMES[kind] << " turned by " << first << " and " << second;
        }
}

TEST(Seams, EachTileIsToldOfWhatLiesOnIt)
{
    for (const auto& collider : { CreateBoxCollider(1, 1, 1), CreateMeshBox(Vec3(1)) })
    {
        Simulation simulation;
        for (int n = 0; n < 25; ++n)
            simulation.Add(collider, 0, { n % 5 - 2.f, -0.5f, n / 5 - 2.f })->RecordCollisions(true);
        // The box spans -2.17 to 2.23 along x, and the outermost tiles begin 1.5 from the middle,
        // so it covers all five tiles of a row, and likewise in z. From 0.05 above it comes down
        // flat on the 25.
        simulation.Add(CreateBoxCollider(4.4f, 1, 4.4f), 10, { 0.03f, 0.55f, 0.01f });
        simulation.Pass(0.3f);
        // One collision for each tile: the engine may neither drop tiles away from the box's
        // corners as needless for support nor report a tile twice.
        EXPECT_EQ(simulation.world->CountCollisions(), 25u);
    }
}

TEST(Seams, WhatFallsOnTilesGoesOnAsOnOnePiece)
{
    // Runs the same fall on ground cut into pieces of the given length and returns where the
    // gliders end. A length of 30 gives a single piece and a length of 1 gives thirty.
    const auto drop = [](int kind, int rate, float length)
    {
        Ground ground({}, rate);
        for (int n = 0; n * length < 30; ++n) ground.Lay(kind, { 60, 1, length }, { 0, 0, (n + 0.5f) * length });
        std::vector<Simulation::Body> gliders;
        for (int n = 0; n < 40; ++n)
        {
            const auto& glider = gliders.emplace_back(
                ground.Place(CreateBoxCollider(0.8f, 0.2f, 0.8f), 2, { n - 20.f, 1 + n * 0.08f, 2 }));
            glider->SetFriction(0, 0);
            glider->SetVelocity(0, 0, 8);
        }
        ground.Pass(2);
        std::vector<Vec3> places;
        for (const auto& glider : gliders) places.push_back(glider->GetPosition());
        return places;
    };
    for (const auto& [kind, rate] :
         { std::pair(BOX, 20), { BOX, 30 }, { MESH, 20 }, { MESH, 30 }, { PAIR, 30 }, { PAIR, 60 } })
    {
        // One PAIR of the whole length would have a seam in its middle, so the ground to compare
        // with is a plain box in that case. Cut into pairs of length 1, it has a seam at each
        // half.
        const std::vector<Vec3> whole = drop(kind == PAIR ? BOX : kind, rate, 30), cut = drop(kind, rate, 1);
        for (size_t n = 0; n < whole.size(); ++n) EXPECT_TRUE(Near(cut[n], whole[n], 0.05f)) << n << " at " << rate;
    }
}

TEST(Seams, WhatIsThrownAtTilesMeetsNoneFromTheSide)
{
    Ground ground;
    for (int n = 0; n < 20; ++n) ground.Lay(BOX, { 60, 1, 0.5f }, { 0, 0, n * 0.5f });
    for (int n = 0; n < 24; ++n)
    {
        const auto ball = ground.Place(CreateSphereCollider(0.15f), 1, { n - 12.f, 2 + n * 0.083f, 1 + n * 0.037f });
        ball->SetFriction(0, 0);
        // At 60 steps a second the ball moves 2.5 down in a step, more than the tiles are thick,
        // so it can be deep among them before a contact is found. A push out through a tile's side
        // instead of its top would change the speed along z, which is watched here.
        ball->SetVelocity(0, -150, 4);
        ground.Pass(0.5f, [&] { EXPECT_NEAR(ball->GetVelocity().z, 4, 0.5f) << n; });
    }
}

namespace
{

/// A scene in which things of every shape roll, slide and drop, one beside the other. It is the same for each seed.
struct Course
{
    // What Run may change about a course without changing the course. None of it may influence how
    // many random numbers are drawn, or the runs would no longer be comparable.
    struct Variation
    {
        const char* name = "plain";
        Mat4 frame = Mat4();
        float side = 1;         // -1 mirrors it
        bool inpieces = true;   // or on one
        bool lastfirst = false; // of all that is made
    };

    explicit Course(unsigned seed) : seed(seed) {}

    // Takes one number from the generator and returns one of 10000 evenly spaced values starting
    // at `from`. A remainder of 5000 for the range 2 to 8 gives 5. Adding, removing or moving a
    // call changes what comes after it in the scene.
    float Choose(float from, float to) { return from + (to - from) * (random() % 10000) / 10000.f; }

    /// Returns where everything is, and how fast, as seen in the plain scene.
    std::vector<Vec3> Run(const Variation& variation)
    {
        // Starts the sequence over, so that repeated runs of one course draw the same numbers and
        // differ just in the variation.
        random.seed(seed);
        const int rate = std::array{ 20, 30, 60, 240 }[seed % 4];
        // A third of the seeds get level ground. The slope is part of the frame, so the pieces are
        // still laid at y = 0 and Where measures along and across the slope.
        const float slope = seed % 3 ? Choose(2, 8) : 0;
        Ground ground(variation.frame * Mat4({}, { slope, 0, 0 }, Vec3(1)), rate);
        // The scene is first drawn up as a list of steps and built later. This lets the order of
        // building be shuffled or reversed after the last random number has been taken.
        std::vector<std::function<void()>> steps;
        const auto mirror = [&](const Vec3& v) { return Vec3(v.x * variation.side, v.y, v.z); };
        for (float z = -5; z < 50;)
        {
            const float length = Choose(0.7f, 6), split = Choose(4, 20);
            // Each row is split in two at a random x, so there are also seams along the way, and
            // they don't line up from row to row.
            for (const auto& [from, to] : { std::pair(-2.f, split), { split, 26.f } })
            {
                const int kind = random() % KINDS;
                const Vec3 size(to - from, Choose(0.3f, 2), length), top((from + to) / 2, 0, z + length / 2);
                // The step outlives this pass of the loop, so its values are copied and only the
                // ground is held by reference. A piece is symmetric about its middle, so to mirror
                // it it is enough to mirror its top.
                steps.emplace_back([=, &ground] { ground.Lay(kind, size, mirror(top)); });
            }
            z += length;
        }
        std::shuffle(steps.begin(), steps.end(), random);
        // The pieces are replaced after they have been drawn and shuffled, not skipped. Otherwise
        // the generator would stand elsewhere and the movers below would be different ones.
        if (!variation.inpieces) steps = { [&] { ground.Lay(MESH, { 200, 1, 200 }, {}); } };

        // Each shape comes with the height of its center when it rests on y = 0.
        const std::pair<std::shared_ptr<Collider>, float> shapes[] = {
            { CreateBoxCollider(0.8f, 0.8f, 0.8f), 0.4f },
            { CreateSphereCollider(0.3f), 0.3f },
            { CreateCylinderCollider(0.4f, 0.8f, {}, { 0, 0, 90 }), 0.4f },
            { CreateConvexHullCollider(BoxCorners({ 0.7f, 0.5f, 0.9f })), 0.25f },
            { CreateCapsuleCollider(0.3f, 1.2f, {}, { 0, 0, 90 }), 0.3f },
            { CreateBoxCollider(0.5f, 0.2f, 1.5f), 0.1f },
            { CreateCylinderCollider(0.4f, 0.4f), 0.2f },
            { CreateBoxCollider(2, 0.5f, 2), 0.25f }
        };
        std::vector<Simulation::Body> movers(std::size(shapes));
        for (size_t n = 0; n < movers.size(); ++n)
        {
            const auto& [shape, height] = shapes[n];
            // Lanes are 3 apart. Two in three start in contact with the ground, and the rest drop
            // from up to 2 above it.
            const Vec3 place(n * 3.f + Choose(-0.4f, 0.4f), height + (random() % 3 ? 0 : Choose(0.05f, 2)),
                             Choose(0, 5));
            const Vec3 velocity(0, 0, Choose(0, 12));
            const bool smooth = random() % 3 == 0;
            steps.emplace_back(
                [=, &ground, &movers]
                {
                    // Written by index and not appended, so the results stay in the order of the
                    // shapes even when the steps run in reverse.
                    movers[n] = ground.Place(shape, 3, mirror(place));
                    movers[n]->SetCollisionType(COLLISION_DEBRIS);
                    movers[n]->SetVelocity(ground.Turn(velocity));
                    if (smooth) movers[n]->SetFriction(0, 0);
                });
        }
        // Now the movers are made before the ground. They don't fall meanwhile, since the world
        // isn't stepped until everything has been built.
        if (variation.lastfirst) std::reverse(steps.begin(), steps.end());
        for (const auto& step : steps) step();
        ground.Pass(2.5f);
        std::vector<Vec3> places;
        // The same function undoes the mirroring, because -1 times -1 is 1.
        for (const Simulation::Body& mover : movers) places.push_back(mirror(ground.Where(mover)));
        return places;
    }

    const unsigned seed;
    std::mt19937 random;
};

}

TEST(Seams, OnPiecesOfEveryKindThingsMoveAsOnOne)
{
    for (unsigned seed = 1; seed <= 16; ++seed)
    {
        Course course(seed);
        const std::vector<Vec3> whole = course.Run({ .inpieces = false }), cut = course.Run({});
        // Both runs use the same seed and so the same movers. They differ in the ground alone.
        for (size_t n = 0; n < whole.size(); ++n)
            EXPECT_TRUE(Near(cut[n], whole[n], 0.05f)) << n << " with seed " << seed;
    }
}

TEST(Seams, ASceneEndsAlikeWhereverAndHoweverItIsBuilt)
{
    const Course::Variation variations[] = {
        { .name = "turned", .frame = Mat4(Vec3(), Vec3(0, 23, 0), Vec3(1)) },
        { .name = "turned about", .frame = Mat4(Vec3(), Vec3(0, 131, 0), Vec3(1)) },
        { .name = "far away", .frame = Mat4(Vec3(2000, 0, -2000), Vec3(), Vec3(1)) },
        { .name = "mirrored", .side = -1 },
        { .name = "made in another order", .lastfirst = true },
    };
    for (const unsigned seed : { 1, 2, 3, 4, 5, 6, 22 })
    {
        Course course(seed);
        // The plain run is the measure for the others. As Run returns places in the plain scene's
        // terms, they can be compared directly.
        const std::vector<Vec3> plain = course.Run({});
        for (const Course::Variation& variation : variations)
        {
            const std::vector<Vec3> other = course.Run(variation);
            for (size_t n = 0; n < plain.size(); ++n)
                EXPECT_TRUE(Near(other[n], plain[n], 0.1f)) << n << " " << variation.name << " with seed " << seed;
        }
    }
}

namespace
{

/// Where things end up that show the least disturbance.
const struct
{
    const char* name;
    // Builds a scene in the given ground, runs it and returns places as Where sees them, so that
    // runs in different frames can be compared. The lambdas below must not capture anything, or
    // they would no longer convert to this pointer.
    std::vector<Vec3> (*run)(Ground& ground);
} SENSITIVE[] = {
    { "cars that just grip",
      [](Ground& ground)
      {
          ground.Lay(BOX, { 500, 1, 500 }, {});
          Car car(ground, CreateCylinderCollider(0.4f, 0.25f, {}, { 0, 0, 90 }), 2500);
          ground.Pass(2);
          for (const auto& joint : car.joints) joint->SetPose(1e7f);
          ground.Pass(10);
          return std::vector{ ground.Where(car.body) };
      } },
    { "a character on stairs, and its jump",
      [](Ground& ground)
      {
          ground.Lay(BOX, { 60, 1, 60 }, {});
          // Each slab is 12 long and starts 0.4 further on and 0.3 higher than the one before, the
          // first at z = 2.4. They overlap like stairs, with boxes and meshes in turn.
          for (int n = 1; n < 10; ++n) ground.Lay(n % 2 ? BOX : MESH, { 3, 1, 12 }, { 0, n * 0.3f, n * 0.4f + 8 });
          const auto player = ground.AddPlayer(ground.frame * Vec3());
          std::vector<Vec3> places;
          // The character's input is a heading in the world, so that of the frame has to be passed
          // along for it to walk up the stairs.
          const float heading = ground.frame.GetRotation().y;
          for (const float jump : { 0.f, 7.f, 0.f, 5.f, 0.f })
          {
              // The jump is given for a single step, and the input after it just keeps the
              // character walking.
              player->SetInput(heading, 4, 0, jump);
              ground.Step();
              player->SetInput(heading, 4);
              ground.Pass(0.7f);
              places.push_back(ground.Where(player));
          }
          return places;
      } },
    { "a stack, a crate that slides, a ball and a plank",
      [](Ground& ground)
      {
          for (int n = 0; n < 12; ++n) ground.Lay(n % 2 ? BOX : MESH, { 30, 1, 4 }, { 0, 0, n * 4 + 2.f });
          std::vector<Simulation::Body> bodies;
          for (int n = 0; n < 8; ++n)
              bodies.push_back(ground.Place(CreateBoxCollider(0.6f, 0.6f, 0.6f), 5, { -4, n * 0.6f + 0.3f, 20 }));
          bodies.push_back(ground.Place(CreateBoxCollider(1, 0.5f, 1), 10, { 0, 0.25f, 1 }));
          bodies.push_back(ground.Place(CreateSphereCollider(0.3f), 3, { 3, 0.3f, 1 }));
          bodies.push_back(ground.Place(CreateBoxCollider(0.2f, 0.1f, 2), 3, { 6, 1.5f, 4 }, { 20, 0, 0 }));
          // These two are the crate and the ball. The stack has to stand still beside them, and
          // the plank drops by itself.
          for (int n = 8; n < 10; ++n) bodies[n]->SetVelocity(ground.Turn({ 0, 0, 9 }));
          ground.Pass(4);
          std::vector<Vec3> places;
          for (const auto& body : bodies) places.push_back(ground.Where(body));
          return places;
      } },
    { "a crate, a ball and a character on hills",
      [](Ground& ground)
      {
          // The field isn't placed by the ground, so it is moved to the frame here. Under the
          // crate at x = 6 it is about 2 high, which puts the crate's underside at 2.1 just above
          // the slope.
          ground.AddField([](float x, float z) { return 2 * std::sin(x / 4) * std::cos(z / 5); })
              ->SetMatrix(ground.frame);
          const auto player = ground.AddPlayer(ground.frame * Vec3(5, 5, 5));
          const Simulation::Body bodies[] = { ground.Place(CreateBoxCollider(1, 1, 1), 5, { 6, 2.6f, 0 }),
                                              ground.Place(CreateSphereCollider(0.4f), 3, { -6, 5, 0 }), player };
          player->SetInput(ground.frame.GetRotation().y, 2);
          ground.Pass(3);
          std::vector<Vec3> places;
          for (const auto& body : bodies) places.push_back(ground.Where(body));
          return places;
      } },
    { "a crate that drifts while a script turns it",
      [](Ground& ground)
      {
          ground.world->SetGravity(0, 0, 0);
          const auto crate = ground.Place(CreateBoxCollider(1, 1, 1), 5, {});
          crate->SetVelocity(ground.Turn({ 0.05f, 0.03f, 0.11f }));
          // In single precision, numbers near 10000 lie about 0.001 apart, more than the 0.0008
          // that the crate moves along x in a step. The motion would be lost or rounded if turning
          // the crate also wrote back a rounded position.
          ground.Pass(10, [&] { crate->Turn(0, 1, 0); });
          return std::vector{ ground.Where(crate) };
      } },
    { "a door, and a chain that swings",
      [](Ground& ground)
      {
          const auto door = ground.Place(CreateBoxCollider(1, 2, 0.1f), 20, { 0.5f, 2, 0 });
          // The axis is not turned with the frame, which is fine because the headings here turn
          // about y and leave it as it is. The hinge is at the door's edge, and without a second
          // body the door hangs on a fixed point.
          const auto hinge = CreateHingeJoint(ground.frame * Vec3(0, 2, 0), { 0, 1, 0 }, nullptr, door);
          door->SetAngularVelocity(0, 60, 0);
          std::vector<Simulation::Body> links;
          std::vector<std::shared_ptr<Joint>> joints;
          for (int n = 0; n < 5; ++n)
          {
              links.push_back(ground.Place(CreateBoxCollider(0.2f, 0.1f, 0.5f), 2, { 4, 4, n * 0.5f + 0.25f }));
              // Each joint sits where two links meet, and the first one ties the chain to a fixed
              // point. The links start out level, so the chain swings down from there.
              joints.push_back(
                  CreateBallAndSocketJoint(ground.frame * Vec3(4, 4, n * 0.5f), n ? links[n - 1] : nullptr, links[n]));
          }
          ground.Pass(1.5f);
          std::vector<Vec3> places{ ground.Where(door) };
          for (const auto& link : links) places.push_back(ground.Where(link));
          return places;
      } },
};

}

TEST(Seams, NothingIsDisturbedFarFromTheOrigin)
{
    const Vec3 places[] = { { 2000, 0, -2000 }, { 10000, 0, -10000 }, { -9000, 300, 10000 }, { 300, 9000, 100 } };
    for (const auto& [name, run] : SENSITIVE)
        for (const float heading : { 0, 23 })
        {
            // Makes a new ground for each run, so nothing carries over from one place to the next.
            const auto end = [&](const Vec3& place)
            {
                Ground ground(Mat4(place, Vec3(0, heading, 0), Vec3(1)));
                return run(ground);
            };
            // The measure has the same heading as the runs it is compared with, so any difference
            // comes from the distance alone.
            const std::vector<Vec3> near = end({});
            for (const Vec3& place : places)
            {
                const std::vector<Vec3> far = end(place);
                for (size_t n = 0; n < near.size(); ++n)
                    EXPECT_TRUE(Near(far[n], near[n], 0.1f))
                        << n << " of " << name << " at " << place.ToString().ToUtf8().c_str() << ", " << heading;
            }
        }
}

TEST(Seams, CratesSlideOverWhatIsLooseToo)
{
    for (const int rate : { 30, 60, 120 })
        for (const bool joined : { false, true })
        {
            Simulation simulation(rate);
            simulation.AddFloor();
            std::vector<std::shared_ptr<Collider>> deck;
            for (int n = 0; n < 14; ++n)
                if (joined)
                    deck.push_back(CreateBoxCollider(4, 1, 2, 0, 0, n * 2.f));
                else
                    simulation.Add(CreateBoxCollider(4, 1, 2), 2000, { 0, 0.5f, n * 2.f });
            if (joined) simulation.Add(CreateCompoundCollider(deck), 20000, { 0, 0.5f, 0 });
            // The deck is 1 high, so the crate's center rests at 1.4. At a speed of 8 it covers 24
            // in three seconds and stays on the deck, which ends at 27.
            const auto crate = simulation.Add(CreateBoxCollider(0.8f, 0.8f, 0.8f), 2, { 0.1f, 1.4f, 0 });
            crate->SetFriction(0, 0);
            crate->SetVelocity(0, 0, 8);
            simulation.Pass(3);
            EXPECT_NEAR(crate->GetVelocity().z, 8, 0.05f) << (joined ? "joined" : "loose") << " at " << rate;
            EXPECT_NEAR(crate->GetPosition().y, 1.4f, 0.02f) << (joined ? "joined" : "loose") << " at " << rate;
        }
}

TEST(Seams, HeavyCratesSlideOverLightBoards)
{
    for (const int rate : { 30, 60 })
        for (const float mass : { 100.f, 500.f })
            for (const float turn : { 0.f, 35.f })
            {
                Ground ground({}, rate);
                ground.Lay(BOX, { 9, 1, 40 }, { 0, -0.05f, 10 });
                for (int n = -2; n < 40; ++n)
                    ground.Place(CreateBoxCollider(3, 0.05f, 0.4f), 12, { 0, -0.025f, n * 0.4f });
                const auto crate = ground.Place(CreateBoxCollider(Vec3(0.6f)), mass, { 0, 0.3f, 0 }, { 0, turn, 0 });
                crate->SetFriction(0, 0);
                // The boards and the crate settle before the push, so that only the sliding is
                // measured.
                ground.Pass(0.3f);
                crate->SetVelocity(0, 0, 4);
                ground.Pass(2);
                EXPECT_NEAR(crate->GetVelocity().z, 4, 0.2f) << mass << " kg, by " << turn << " at " << rate;
            }
}

TEST(Seams, ACarDrivesOverLooseBoards)
{
    const std::pair<const char*, std::shared_ptr<Collider>> boards[] = {
        { "boxes", CreateBoxCollider(6, 0.2f, 2) }, { "hulls", CreateConvexHullCollider(BoxCorners({ 6, 0.2f, 2 })) }
    };
    for (const int rate : { 30, 60 })
        for (const auto& [name, board] : boards)
        {
            Ground ground({}, rate);
            ground.Lay(BOX, { 12, 1, 200 }, { 0, -0.2f, 50 });
            // The boards are 2 long and follow one another without gaps up to z = 90, with their
            // tops at 0. The drive is checked until 85.
            for (int n = 0; n < 45; ++n) ground.Place(board, 1000, { 0, -0.1f, n * 2 + 1.f });
            Car car(ground, CreateCylinderCollider(0.4f, 0.25f, {}, { 0, 0, 90 }));
            ground.Pass(2);
            const float rest = car.body->GetPosition().y;
            for (const auto& joint : car.joints) joint->SetPose(1e7f);
            while (car.body->GetPosition().z < 85)
            {
                ground.Step();
                ASSERT_NEAR(car.body->GetPosition().y, rest, 0.05f) << "over " << name << " at " << rate;
            }
        }
}

TEST(Seams, HeavyOnesRollOverLooseTilesAsOverOnePiece)
{
    const std::pair<const char*, std::shared_ptr<Collider>> things[] = {
        { "ball", CreateSphereCollider(0.3f) }, { "barrel", CreateCylinderCollider(0.3f, 0.9f, {}, { 0, 0, 90 }) }
    };
    for (const auto& [name, thing] : things)
        for (const int rate : { 30, 60 })
            for (const float speed : { 1.f, 3.f, 8.f })
            {
                Ground ground({}, rate);
                ground.Lay(BOX, { 9, 1, 40 }, { 0, -0.05f, 10 });
                // A fixed strip of the same thickness beside the loose tiles. What rolls on it is
                // the measure, as rolling may lose some speed there too.
                ground.Lay(BOX, { 2, 0.05f, 40 }, { 3, 0, 10 });
                for (int n = -2; n < 50; ++n)
                    ground.Place(CreateBoxCollider(2, 0.05f, 0.3f), 30, { 0, -0.025f, n * 0.3f });
                const Simulation::Body rolling[] = { ground.Place(thing, 100, { 0, 0.3f, 0 }),
                                                     ground.Place(thing, 100, { 3, 0.3f, 0 }) };
                ground.Pass(0.5f);
                for (const auto& body : rolling)
                {
                    body->SetVelocity(0, 0, speed);
                    // The spin that belongs to the speed at a radius of 0.3, so that the bodies
                    // roll from the start and friction doesn't first have to turn them.
                    body->SetAngularVelocity(speed / 0.3f, 0, 0);
                }
                ground.Pass(1.5f);
                EXPECT_NEAR(rolling[0]->GetVelocity().z, rolling[1]->GetVelocity().z, speed / 20)
                    << name << " from " << speed << " at " << rate;
            }
}

TEST(Seams, WhatSlidesCrossesTheGapsBetweenBoards)
{
    const std::pair<std::shared_ptr<Collider>, float> things[] = {
        { CreateBoxCollider(0.8f, 0.8f, 0.8f), 0.4f },
        { CreateConvexHullCollider(BoxCorners({ 0.3f, 0.06f, 2 })), 0.03f },
        { CreateCylinderCollider(0.15f, 2, {}, { 90, 0, 0 }), 0.15f },
        { CreateCylinderCollider(0.4f, 0.1f), 0.05f },
    };
    for (int kind = 0; kind < KINDS; ++kind)
        for (const int rate : { 30, 60 })
            for (const float gap : { 0.03f, 0.21f })
            {
                Ground ground(Mat4({ 3, 1, 2 }, { 0, 23, 0 }, Vec3(1)), rate);
                for (float z = -1.5f; z < 8; z += 0.3f + gap) ground.Lay(kind, { 6, 0.3f, 0.3f }, { 0, 0, z });
                std::vector<Simulation::Body> sliding;
                for (const auto& [collider, height] : things)
                {
                    // The count before this one is added gives the lane, at x = -1.8, -0.6, 0.6
                    // and 1.8. The small offset in z makes the shapes meet the gaps at different
                    // times.
                    const float x = sliding.size() * 1.2f - 1.8f;
                    sliding.push_back(ground.Place(collider, 20, { x, height, x / 10 }));
                    sliding.back()->SetFriction(0, 0);
                    // Without friction and damping nothing but the edges of the boards can slow
                    // them.
                    sliding.back()->SetDamping(0, 0);
                }
                ground.Pass(0.2f);
                for (const auto& body : sliding) body->SetVelocity(ground.Turn({ 0, 0, 5 }));
                ground.Pass(1);
                for (size_t n = 0; n < sliding.size(); ++n)
                {
                    const std::string where = std::to_string(n) + " over " + NAMES[kind] + " " + std::to_string(gap) +
                                              " apart at " + std::to_string(rate);
                    // The speed is taken along the frame's forward direction, since the ground is
                    // turned by 23 degrees.
                    EXPECT_NEAR(sliding[n]->GetVelocity().Dot(ground.Turn({ 0, 0, 1 })), 5, 0.05f) << where;
                    EXPECT_NEAR(ground.Where(sliding[n]).y, things[n].second, 0.01f) << where;
                }
            }
}

TEST(Seams, BallsRollOverNarrowGapsWithoutAHop)
{
    for (int kind = 0; kind < KINDS; ++kind)
        for (const float speed : { 8.f, 11.f })
        {
            Ground ground;
            // Pieces of 1 laid 1.03 apart leave gaps of 0.03. A ball of radius 0.1 can sink just
            // about 0.001 into such a gap, so it has no reason to rise noticeably on the far side.
            for (float z = -1; z < 10; z += 1.03f) ground.Lay(kind, { 3, 0.3f, 1 }, { 0, 0, z });
            const auto ball = ground.Place(CreateSphereCollider(0.1f), 5, { 0, 0.1f, 0 });
            ball->SetVelocity(ground.Turn({ 0, 0, speed }));
            ball->SetAngularVelocity(ground.Turn({ speed / 0.1f, 0, 0 }));
            float highest = 0;
            // The highest point of the way is kept, not the last. At a speed of 11 the ball runs
            // off the end at z = 9.8 and falls, which doesn't affect it.
            ground.Pass(1, [&] { highest = std::max(highest, ground.Where(ball).y); });
            EXPECT_LT(highest, 0.11f) << NAMES[kind] << " at " << speed;
        }
}

TEST(Seams, CratesCrossTheGapsBetweenLooseBoards)
{
    for (const int rate : { 20, 30, 60, 120 })
        for (const float speed : { 0.7f, 2.f, 5.f })
            for (const float width : { 0.2f, 0.45f })
            {
                Ground ground(Mat4({ 3, 1, 2 }, { 0, speed * 10, 0 }, Vec3(1)), rate);
                // Two rails with their tops at -0.1 bear the loose boards, whose tops are thus at
                // 0. Between the rails the boards hang free and can tip when a crate comes onto
                // their edge.
                for (const float x : { -1.f, 1.f }) ground.Lay(BOX, { 0.2f, 0.3f, 30 }, { x, -0.1f, 0 });
                for (float z = -1.5f; z < 7; z += width + 0.05f)
                    ground.Place(CreateBoxCollider(3, 0.1f, width), 20, { 0, -0.05f, z });
                std::vector<Simulation::Body> crates;
                for (const float size : { 0.4f, 0.8f })
                {
                    const float x = crates.size() * 1.4f - 0.8f;
                    crates.push_back(ground.Place(CreateBoxCollider(Vec3(size)), 5, { x, size / 2, 0 }));
                    crates.back()->SetFriction(0, 0);
                }
                ground.Pass(0.5f);
                for (const auto& crate : crates) crate->SetVelocity(ground.Turn({ 0, 0, speed }));
                // The time is cut so that a crate goes no further than 5, before the boards end
                // near z = 7. The slowest one covers 2.8 in four seconds.
                ground.Pass(std::min(5 / speed, 4.f));
                for (const auto& crate : crates)
                    EXPECT_NEAR(crate->GetVelocity().Dot(ground.Turn({ 0, 0, 1 })), speed, speed / 20)
                        << (crate == crates[0] ? "small" : "large") << " at " << rate << " over " << width;
            }
}

TEST(Seams, WhatFallsAcrossAGapStaysOnBothSides)
{
    const std::shared_ptr<Collider> planks[] = { CreateBoxCollider(3, 0.1f, 0.3f),
                                                 CreateConvexHullCollider(BoxCorners({ 3, 0.1f, 0.3f })),
                                                 CreateCylinderCollider(0.1f, 3, {}, { 0, 0, 90 }),
                                                 CreateBoxCollider(3, 0.05f, 1) };
    for (int kind = 0; kind < KINDS; ++kind)
        for (const int rate : { 20, 30, 60 })
        {
            Ground ground({}, rate);
            // The inner edges are at x = -1 and 1. The planks are 3 long and so have 0.5 to lie on
            // at either side, with nothing under their middle.
            for (const float x : { -2.f, 2.f }) ground.Lay(kind, { 2, 0.1f, 24 }, { x, 0, 0 });
            std::vector<Simulation::Body> fallen;
            for (int n = 0; n < 12; ++n)
            {
                fallen.push_back(ground.Place(planks[n % 4], 10, { 0, 1 + n * 0.13f, n * 1.7f - 9 }));
                // The whole-number division gives downward speeds of 0, 10 and 20 in groups of
                // four. At 20 steps a second the fastest moves about 1 in a step, ten times the
                // thickness of most of the pieces.
                fallen.back()->SetVelocity(0, n / 4 * -10, 0);
            }
            ground.Pass(2);
            for (size_t n = 0; n < fallen.size(); ++n)
                EXPECT_GT(fallen[n]->GetPosition().y, 0) << n << " on " << NAMES[kind] << " at " << rate;
        }
}

TEST(Seams, LooseBoardsBearACarOverAGap)
{
    for (const int rate : { 20, 30, 60 })
    {
        Ground ground({}, rate);
        ground.Lay(BOX, { 20, 2, 40 }, { 0, 0, -20 });
        ground.Lay(BOX, { 20, 2, 100 }, { 0, 0, 56 });
        // The slabs leave a pit from z = 0 to 6. The rails span it and run 0.5 into the slabs at
        // both ends, with their tops at -0.2, so boards 0.2 thick lie level with the road.
        for (const float x : { -1.5f, 1.5f }) ground.Lay(BOX, { 0.4f, 0.3f, 7 }, { x, -0.2f, 3 });
        std::vector<Simulation::Body> boards;
        for (int n = 0; n < 12; ++n)
            boards.push_back(ground.Place(CreateBoxCollider(4.4f, 0.2f, 0.48f), 30, { 0, -0.1f, 0.25f + n * 0.5f }));
        // Weak, slow motors, and a start 10 before the pit, so the car creeps over the boards. Its
        // wheels run at 0.95 from the middle, between the rails at 1.5, where the boards have to
        // carry them.
        Car car(ground, CreateCylinderCollider(0.4f, 0.25f, {}, { 0, 0, 90 }), 150, 600, -10);
        ground.Pass(1);
        for (const auto& joint : car.joints) joint->SetPose(1e7f);
        ground.Pass(8);
        EXPECT_GT(car.body->GetPosition().z, 2) << "at " << rate;
        // The boards start at -0.1. One that was tipped or pushed off its rails would fall into
        // the pit, well below this bound.
        for (size_t n = 0; n < boards.size(); ++n) EXPECT_GT(boards[n]->GetPosition().y, -0.3f) << n << " at " << rate;
    }
}
