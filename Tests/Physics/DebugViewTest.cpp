/*
 * A script drops six bodies with various colliders onto a floor, lets them settle with the physics
 * debug mode on, and the test then looks for enough blue in the picture.
 */
#include "Tests/Support/Stage.h"

using namespace Corvane;

namespace
{

struct DebugView : Stage
{
    DebugView() : Stage(640, 240) {}
};

}

TEST_F(DebugView, OutlinesAreDrawnWhereBodiesRest)
{
    ASSERT_TRUE(Script(R"(
        camera:SetPosition(0, 1.5, -3)
        camera:SetRotation(15, 0, 0)
        camera:SetDebugPhysicsMode(true)
        floor = CreateBox(world, 12, 1, 4)
        floor:SetPosition(0, -0.5, 0)
        floor:SetColor(0.4, 0.4, 0.1)
        bodies = { CreateBox(world), CreateCylinder(world), CreateCone(world), CreateSphere(world), CreateCone(world) }
        bodies[5]:SetCollider(CreateConvexHullCollider(bodies[5]))
        bodies[5]:SetScale(1.5, 1.5, 1.5)
        bodies[6] = CreateModel(world)
        bodies[6]:SetCollider(CreateCapsuleCollider(0.3, 1.4, 0, 0.5, 0, 0, 0, 90))
        for n, body in ipairs(bodies) do
            body:SetPosition(n * 1.7 - 6, 1.5, 0)
            body:SetMass(1)
        end
        for n = 1, 120 do world:Update() end
    )"));
    // The floor's own colour has less blue (0.1) than red (0.4), so a bare floor does not pass for
    // outlines.
    const auto blue = [](const auto& color) { return color.z > color.x + 0.15f; };
    EXPECT_TRUE(Shows([&](const Picture& shown) { return shown.Count(blue) > 600; }));
    picture.Save("colliders");
}
