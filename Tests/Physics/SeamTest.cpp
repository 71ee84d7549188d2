/*
 * Lays ground from pieces and checks that the seams can't be felt: a car keeps its line and
 * height, sliding bodies stop where the formula says, and bodies without friction keep their
 * speed. Ground places things through a frame and reads positions back through its inverse, so the
 * tests can write plain coordinates along z whatever the heading. A Car hangs four motor wheels on
 * a body placed in such a ground.
 */
#include "Brushes/Brush.h"
#include "Models/Mesh.h"
#include "Physics/Joint.h"
#include "Tests/Physics/Simulation.h"

using namespace Corvane;

namespace
{

enum Kind
{
    BOX,
    HULL,
    MESH,
    SHEET,
    BRUSH,
    KINDS
};

const char* const NAMES[] = { "boxes", "hulls", "meshes", "sheets", "brushes" };

/// Level ground in a frame of its own, laid from pieces.
struct Ground : Simulation
{
    explicit Ground(const Mat4& frame = {}, int frequency = 60) : Simulation(frequency), frame(frame)
    {
        // Takes the gravity that a new world starts with, in place of the one set by the base
        // class.
        world->SetGravity(CreateWorld()->GetGravity());
    }

    Body Place(const std::shared_ptr<Collider>& collider, float mass, const Vec3& position, const Vec3& rotation = {})
    {
        // Only the shift and the turn are passed on, so the frame mustn't scale.
        const Mat4 place = frame * Mat4(position, rotation, Vec3(1));
        return Add(collider, mass, place.GetTranslation(), place.GetRotation());
    }

    /// `top` is the middle of its upper side.
    void Lay(int kind, const Vec3& size, const Vec3& top)
    {
        const Vec3 center = top - Vec3(0, size.y / 2, 0);
        switch (kind)
        {
        case BOX: Place(CreateBoxCollider(size), 0, center); break;
        case HULL: Place(CreateConvexHullCollider(BoxCorners(size)), 0, center); break;
        case MESH: Place(CreateMeshBox(size), 0, center); break;
        case SHEET: Place(CreateMeshCollider(CreatePlaneMesh(size.x, size.z, 1, 1)), 0, top); break;
        // Has to stay the last label, since one after it would jump past the initialization of
        // brush. The brush doesn't come from Add, so it has to be put into bodies here.
        default:
            const auto brush = CreateBoxBrush(world, size.x, size.y, size.z);
            brush->SetMatrix(frame * Mat4(center, Vec3(), Vec3(1)));
            brush->Build();
            bodies.push_back(brush);
        }
    }

    Vec3 Where(const Body& body) const { return frame.Inverse() * body->GetPosition(true); }
    // With 0 as the last component, the shift of the frame has no effect on a direction.
    Vec3 Turn(const Vec3& direction) const { return (frame * Vec4(direction, 0)).xyz(); }

    const Mat4 frame;
};

struct Car
{
    Car(Ground& ground, const std::shared_ptr<Collider>& wheel)
        : body(ground.Place(CreateBoxCollider(1.6f, 0.5f, 3.4f), 900, { 0, 0.8f, 5 }))
    {
        body->SetMass(900, 0, -0.4f, 0, 0, 0, 0);
        // The wheels have a radius of 0.4 and so just touch the ground at 0. They sit 1.2 before
        // and behind the middle of the body, which is at z = 5.
        for (const Vec3& place :
             { Vec3(-0.95f, 0.4f, 3.8f), Vec3(0.95f, 0.4f, 3.8f), Vec3(-0.95f, 0.4f, 6.2f), Vec3(0.95f, 0.4f, 6.2f) })
        {
            const auto round = ground.Place(wheel, 30, place);
            round->SetFriction(1.5f, 1.5f);
            const auto& joint =
                joints.emplace_back(CreateHingeJoint(ground.frame * place, ground.Turn({ 1, 0, 0 }), body, round));
            joint->SetMaxTorque(3000);
            joint->SetMotorSpeed(1800);
            // Holds the wheel until the test sets a pose far ahead.
            joint->SetPose(0);
        }
    }

    const std::shared_ptr<Entity> body;
    std::vector<std::shared_ptr<Joint>> joints;
};

}

TEST(Seams, ACarDrivesStraightOverARoadOfPieces)
{
    // Turned by 90 degrees about z, so that the axis of the cylinder lies along x like that of the
    // hinge.
    const auto cylinder = CreateCylinderCollider(0.4f, 0.25f, {}, { 0, 0, 90 }), ball = CreateSphereCollider(0.4f);
    int heading = 0;
    for (const int rate : { 30, 60, 120 })
        for (const auto& wheel : { cylinder, ball })
        {
            Ground ground({ {}, { 0, heading += 17.f, 0 }, Vec3(1) }, rate);
            // 7 and 5 share no factor, so the kinds go 0, 2, 4, 1, 3 and no piece lies next to one
            // of its own kind. With middles at 2, 6, 10 and so on, the road covers z from 0 to
            // 160, past the 150 where the drive ends.
            for (int n = 0; n < 40; ++n) ground.Lay(n * 7 % KINDS, { 12, 1, 4 }, { 0, 0, n * 4 + 2.f });
            Car car(ground, wheel);
            ground.Pass(2);
            const float rest = ground.Where(car.body).y;
            for (const auto& joint : car.joints) joint->SetPose(1e7f);
            while (ground.Where(car.body).z < 150)
            {
                ground.Step();
                const Vec3 place = ground.Where(car.body);
                ASSERT_LT(std::abs(place.x), 0.3f) << "after " << place.z << " at " << rate;
                ASSERT_NEAR(place.y, rest, 0.02f) << "after " << place.z << " at " << rate;
            }
        }
}

TEST(Seams, WhatSlidesGoesEquallyFarInEveryDirection)
{
    const std::shared_ptr<Collider> shapes[] = { CreateBoxCollider(1, 0.5f, 1), CreateCylinderCollider(0.5f, 0.5f),
                                                 CreateConvexHullCollider(BoxCorners({ 1, 0.5f, 1 })) };
    for (const int heading : { 0, 23, 90 })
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
                // Speed squared over twice the friction times gravity. With a gravity of 10 that
                // would be 100 / 10 = 10, reached after 10 / (0.5 * 10) = 2 seconds.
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
            // The tiles reach to z = 60. The fastest glider starts at 2.43 and makes 12 a second
            // for 4 seconds, so it gets to about 50.4 and is still on them.
            for (int n = 0; n < 30; ++n) ground.Lay(kind, { 12, 1, 2 }, { 0, 0, n * 2 + 1.f });
            const std::shared_ptr<Collider> shapes[] = { CreateBoxCollider(0.8f, 0.8f, 0.8f),
                                                         CreateBoxCollider(0.5f, 0.1f, 1), CreateSphereCollider(0.3f),
                                                         CreateConvexHullCollider(BoxCorners({ 0.7f, 0.5f, 0.9f })) };
            // Half the height of each shape, in the order of shapes, so that all start just
            // touching the ground.
            const float heights[] = { 0.4f, 0.05f, 0.3f, 0.25f };
            std::vector<Simulation::Body> gliders;
            for (int n = 0; n < 12; ++n)
            {
                const auto& glider =
                    gliders.emplace_back(ground.Place(shapes[n % 4], 2, { n - 5.5f, heights[n % 4], 1 + n * 0.13f }));
                glider->SetCollisionType(COLLISION_DEBRIS);
                glider->SetFriction(0, 0);
                glider->SetVelocity(0, 0, 1 + n);
            }
            // At 30 steps a second the late step is worth 12 / 30 = 0.4 to the fastest glider,
            // twenty times the tolerance.
            const float seconds = 4, seen = seconds - 1.f / rate; // results come one step late
            ground.Pass(seconds);
            for (int n = 0; n < 12; ++n)
                EXPECT_TRUE(Near(gliders[n]->GetPosition(),
                                 { n - 5.5f, heights[n % 4], 1 + n * 0.13f + (1 + n) * seen }, 0.02f))
                    << n << " over " << NAMES[kind] << " at " << rate;
        }
}
