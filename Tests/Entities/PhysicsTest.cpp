/*
 * Tests how entities behave as physics bodies and how picks and sweeps meet their colliders. Many
 * body tests let the world step and then read positions and velocities back. The query tests ask
 * without stepping and compare the answer with values worked out by hand or by brute force. Both
 * aliases name the same fixture and only group the tests. For a sphere, the expected hit position
 * is its centre where it stops, not the point it touches.
 */
#include "Graphics/Materials/Material.h"
#include "Math/Math.h"
#include "Models/Animation/Skeleton.h"
#include "Models/Model.h"
#include "Models/Primitives.h"
#include "Physics/Joint.h"
#include "Tests/Entities/EntityFixture.h"

using namespace Corvane;

namespace
{

using Bodies = EntityFixture;
using Queries = EntityFixture;

// early gets its settings before it has mass or a collider, late gets them afterwards, and copy
// takes them over from late. The three start 10 apart along z and fall under the same gravity, so
// the same offsets must remain after 60 steps.
TEST_F(Bodies, SettingsWorkBeforeAndAfterTheBodyExists)
{
    const auto configure = [](Entity& e)
    {
        e.SetGravity(1, -2, 0);
        e.SetDamping(0.5f, 0.5f);
    };
    const auto early = Make(), late = MakeSolid(Vec3(0, 0, 10), Vec3(1), 2);
    configure(*early);
    early->SetMass(2, 0, 0, 0, 1, 1, 1);
    early->SetCollider(late->GetCollider());
    configure(*late);
    const auto copy = late->Copy();
    copy->SetPosition(0, 0, 20);

    Step(60);
    EXPECT_GT(late->position.x, 0.2f);
    EXPECT_TRUE(Near(early->position + Vec3(0, 0, 10), late->position));
    EXPECT_TRUE(Near(copy->position - Vec3(0, 0, 10), late->position));
}

TEST_F(Bodies, HearOfAMoveBeforeWhatFollowsIt)
{
    const auto e = MakeSolid(Vec3(), Vec3(1), 1);
    e->SetGravityMode(false);
    e->SetRotation(0, 90, 0);
    // At a yaw of 90 the local z axis points along x. The local force along z gives a velocity
    // along x only if the body learned of the turn before the force.
    e->AddPointForce(Vec3(0, 0, 100), Vec3(), false);
    Step(3);
    EXPECT_TRUE(Near(e->velocity.Normalize(), Vec3(1, 0, 0)));

    e->SetPosition(0, 50, 0);
    Step();
    EXPECT_NEAR(e->position.y, 50, 0.01f);
}

TEST_F(Bodies, LocalSpinIsAboutTheEntitysOwnAxes)
{
    const auto e = MakeSolid(Vec3(), Vec3(1), 1);
    e->SetGravityMode(false);
    e->SetRotation(0, 90, 0);
    e->SetAngularVelocity(0, 0, 0, false);
    Step(10);
    EXPECT_TRUE(Near(e->rotation, Vec3(0, 90, 0), 0.01f));

    // Local z is world x at this yaw, so a local spin of 2 reads as x globally and as z locally,
    // and shows up as roll.
    e->SetAngularVelocity(0, 0, 2, false);
    Step(10);
    EXPECT_TRUE(Near(e->GetAngularVelocity().Normalize(), Vec3(1, 0, 0)));
    EXPECT_TRUE(Near(e->GetAngularVelocity(false).Normalize(), Vec3(0, 0, 1)));
    EXPECT_GT(e->rotation.z, 10);
}

TEST_F(Bodies, KeepTheirScaleAndMirroringWhileTheyFall)
{
    const auto parent = Make();
    parent->SetScale(2);
    // Runs once without a parent and once below a parent of scale 2, where keeping the global
    // matrix halves the local scale.
    for (const auto& above : { std::shared_ptr<Entity>(), parent })
    {
        const auto e = MakeSolid(Vec3(), Vec3(1), 1);
        e->SetRotation(0, 30, 0);
        e->SetScale(1, -2, 3);
        e->SetParent(above);
        const Mat4 before = e->matrix;
        const Vec3 scale = e->scale;
        Step(30);
        Mat4 after = e->matrix;
        // exchange hands out the place fallen to and puts the old translation back, so that the
        // next line compares only the axes.
        EXPECT_LT(std::exchange(after.t, before.t).y, -1);
        EXPECT_TRUE(Near(after, before));
        EXPECT_EQ(e->scale, scale);
    }
}

TEST_F(Bodies, OfAHiddenHierarchyAreNotInTheWay)
{
    const auto parent = Make(), floor = MakeSolid(Vec3(0, -1, 0), Vec3(10, 1, 10)), box = MakeSolid(Vec3(), Vec3(1), 1);
    parent->SetHidden(true);
    floor->SetParent(parent);
    // The hidden floor's top is at -0.5, just where the box's underside is, so it would hold the
    // box at 0. This one has its top at -3.5 and stops the box's centre at -3.
    const auto second = MakeSolid(Vec3(0, -4, 0), Vec3(10, 1, 10));
    Step(120);
    EXPECT_NEAR(box->position.y, -3, 0.1f);
}

TEST_F(Bodies, CollidersChooseTheModeAndUnfinishedOnesAreRefused)
{
    const auto e = Make();
    const auto unfinished = std::make_shared<Collider>();
    unfinished->kind = COLLIDER_MESH;
    // A collider with nothing but its kind set must throw and leave the entity without a collider.
    EXPECT_THROW(e->SetCollider(unfinished), RuntimeException);
    EXPECT_EQ(e->GetCollider(), nullptr);

    e->SetCollider(CreateMeshCollider({ { Vec3(0, 0, 0), Vec3(0, 0, 1), Vec3(1, 0, 0) } }));
    EXPECT_EQ(e->GetPhysicsMode(), PHYSICS_STATICBODY);
    EXPECT_EQ(e->Copy()->GetPhysicsMode(), PHYSICS_STATICBODY);
    e->SetCollider();
    EXPECT_EQ(e->physicsnode, nullptr);
    EXPECT_EQ(e->bounds.radius, 0);
}

TEST_F(Bodies, FallWhenWhatTheyHangFromIsDestroyed)
{
    auto hook = MakeSolid(Vec3(0, 3, 0));
    const auto lamp = MakeSolid(Vec3(), Vec3(1), 1);
    const auto joint = CreateHingeJoint(Vec3(0, 3, 0), Vec3(1, 0, 0), hook, lamp);
    Step(30);
    EXPECT_NEAR(lamp->position.y, 0, 0.1f);
    // Dropping this reference must destroy the hook, so the joint may not own it. The lamp then
    // falls.
    hook = nullptr;
    Step(30);
    EXPECT_LT(lamp->position.y, -1);
    EXPECT_FALSE(joint->GetChild());
}

TEST_F(Queries, GatherTheCoarsestLevelThatIsNoImposter)
{
    const auto tree = CreateSphere(world);
    const auto addlevel = [&](const std::shared_ptr<Model>& shape)
    {
        tree->AddLod();
        tree->AddMesh(shape->GetMesh(0), std::ssize(tree->lods) - 1);
        return shape->GetMesh(0);
    };
    const auto coarse = addlevel(CreateBox(nullptr));
    // The levels are now sphere, box and plane. The plane is the coarsest but bears the name
    // Imposter, so the box's mesh is expected, told by its vertex count.
    addlevel(CreatePlane(nullptr))->name = u"Imposter";

    std::vector<std::shared_ptr<Mesh>> meshes;
    tree->CollectMeshes(meshes, tree, false, true);
    ASSERT_EQ(meshes.size(), 1u);
    EXPECT_EQ(meshes[0]->CountVertices(), coarse->CountVertices());
}

TEST_F(Bodies, APlayerMovesAheadBeforeItStrafes)
{
    const auto floor = MakeSolid(Vec3(0, -0.5f, 0), Vec3(50, 1, 50)), player = Make();
    player->SetPhysicsMode(PHYSICS_PLAYER);
    player->SetCollisionType(COLLISION_PLAYER);
    player->SetMass(70);
    for (int i = 0; i < 60; i++, Step()) player->SetInput(0, 4, 1);
    EXPECT_GT(player->position.x, 0.5f);
    // At an angle of 0, ahead is z and sideways is x, so inputs of 4 and 1 must give a path of
    // that slope.
    EXPECT_NEAR(player->position.z / player->position.x, 4, 0.2f);
    EXPECT_FALSE(player->GetAirborne());
    // A jump must show at once, before a step has run.
    player->SetInput(0, 0, 0, 5);
    EXPECT_TRUE(player->GetAirborne());
    Step(); // brings the result of a step that began before the jump
    EXPECT_TRUE(player->GetAirborne());
}

TEST_F(Queries, PicksOfTurnedAndScaledCollidersAgreeWithTheirFaces)
{
    const auto root = Make();
    for (int i = 0; i < 30; i++)
    {
        const auto e = MakeSolid(Vector(-4, 4));
        e->SetRotation(Vector(-180, 180));
        e->SetScale(Vector(0.5f, 2) * Vec3(Chance() ? -1 : 1, 1, 1));
        e->SetParent(root);
    }
    int hits = 0;
    for (int round = 0; round < 300; round++)
    {
        // p0 lies 15 from the middle, outside the boxes, whose farthest corners reach about 8.7.
        // p1 is chosen so that the line's midpoint falls between -3 and 3 on each axis, which
        // makes many lines hit something.
        const Vec3 p0 = Vector(-1, 1).Normalize() * 15, p1 = Vector(-3, 3) * 2 - p0;
        PickInfo expected, pick;
        for (const auto& e : root->kids)
            for (int face = 0; face < 6; face++)
            {
                // Each matrix row is an axis with its scale in its length, so half of it leads
                // from the centre to a face. Face 3 gives axis 1 and the positive side.
                const Vec3 out = e->matrix[face / 2].xyz() * (face % 2 ? 0.5f : -0.5f);
                // Fraction of the line at which it crosses the face's plane. For a unit box at 0
                // and a line from z 15 to -15, the near face gives 0.5 * -14.5 / (0.5 * -30),
                // about 0.483, which is z 0.5.
                const float t = out.Dot(e->GetPosition(true) + out - p0) / out.Dot(p1 - p0);
                const Vec3 point = p0 + (p1 - p0) * t;
                if (t < 0 || t > 1 || (expected.entity && t > expected.distance)) continue;
                // The plane goes on beyond the face, so the crossing is taken back into the box's
                // space. The small margin forgives rounding, as the point lies right on the
                // surface.
                if (!e->localbounds.IntersectsPoint(e->matrix.Inverse() * point, 1e-4f)) continue;
                expected.entity = e;
                expected.distance = t;
                expected.position = point;
                expected.normal = out.Normalize();
            }
        ASSERT_EQ(root->Pick(p0, p1, pick, 0, true), expected.entity != nullptr) << round;
        ASSERT_EQ(pick.entity, expected.entity) << round;
        EXPECT_TRUE(Near(pick.position, expected.position, 0.02f));
        EXPECT_TRUE(Near(pick.normal, expected.normal, 0.05f));
        hits += pick.entity != nullptr;
    }
    EXPECT_GT(hits, 50);
}

TEST_F(Queries, WhatIsScaledFlatCanBePicked)
{
    const auto paper = MakeSolid(Vec3(0, 1, 0));
    paper->SetRotation(20, 30, 40);
    for (int axis = 0; axis < 3; axis++)
    {
        Vec3 scale(2);
        scale[axis] = 0;
        paper->SetScale(scale);
        const auto pick = [&](float place, float radius)
        {
            Vec3 from(place), to(place);
            from[axis] = 5;
            to[axis] = -5;
            PickInfo hit;
            const Mat4 space(paper->position, paper->quaternion, Vec3(1));
            if (!paper->Pick(space * from, space * to, hit, radius)) return false;
            // The line crosses the sheet at its midpoint. A sphere's centre stops its own radius
            // short of that, hence the distance.
            EXPECT_NEAR(hit.position.DistanceToPoint(space * ((from + to) / 2)), radius, 0.01f);
            EXPECT_GT(hit.normal.Dot((space * from - space * to).Normalize()), 0.99f);
            return true;
        };
        // Scale 2 makes the sheet reach from -1 to 1: 0.9 is on it, 1.1 is past its edge.
        EXPECT_TRUE(pick(0.9f, 0) && pick(0.9f, 0.2f)) << axis;
        EXPECT_FALSE(pick(1.1f, 0)) << axis;
    }
}

TEST_F(Queries, ASphereKeepsItsRadiusAgainstAScaledCollider)
{
    const auto e = MakeSolid(Vec3());
    e->SetScale(10);
    PickInfo pick;
    // The box reaches to 5. A sphere of 0.5 at 5.4 still touches it and at 5.7 does not; a radius
    // scaled by 10 would hit both times.
    EXPECT_TRUE(e->Pick(Vec3(5.4f, 20, 0), Vec3(5.4f, -20, 0), pick, 0.5f));
    EXPECT_FALSE(e->Pick(Vec3(5.7f, 20, 0), Vec3(5.7f, -20, 0), pick, 0.5f));

    e->SetScale(10, 3, 0.2f); // a wall
    EXPECT_TRUE(e->Pick(Vec3(0, 0, -20), Vec3(0, 0, 20), pick, 0.5f));
    EXPECT_NEAR(pick.position.z, -0.6f, 0.01f);
    EXPECT_FALSE(e->Pick(Vec3(5.7f, 0, -20), Vec3(5.7f, 0, 20), pick, 0.5f));

    // A thin sphere meets what a scale deforms where a ray does.
    const auto parent = Make();
    parent->SetScale(3, 1, 1);
    const auto sheared = MakeSolid(Vec3()), ball = MakeSolid(Vec3()), turned = MakeSolid(Vec3());
    sheared->SetParent(parent);
    sheared->SetRotation(0, 45, 0);
    ball->SetCollider(CreateSphereCollider(0.5f));
    ball->SetScale(4, 1, 2);
    turned->SetCollider(CreateBoxCollider(Vec3(4, 1, 1), Vec3(), Vec3(0, 90, 0)));
    turned->SetScale(1, 1, 4);
    for (const auto& solid : { sheared, ball, turned })
    {
        PickInfo ray;
        ASSERT_TRUE(solid->Pick(Vec3(0.3f, 0.2f, -12), Vec3(0.3f, 0.2f, 12), ray));
        ASSERT_TRUE(solid->Pick(Vec3(0.3f, 0.2f, -12), Vec3(0.3f, 0.2f, 12), pick, 0.001f));
        EXPECT_NEAR(pick.position.z, ray.position.z, 0.05f);
    }
}

TEST_F(Queries, ASphereStopsItsRadiusBeforeRoundThingsOfUnevenScale)
{
    const auto disc = CreateCylinderCollider(0.5f, 1), ball = CreateSphereCollider(0.5f);
    const auto pair = CreateCompoundCollider({ ball, CreateBoxCollider(0.1f, 0.1f, 0.1f) });
    const float miss = NAN;
    // The lines are given in the thing's own axes without its scale. For the platform, 0.5 * 4
    // puts the rim at 2, the sphere's centre stops at 2.5, and 7.5 of the 10 have been travelled.
    const struct
    {
        const char* name;
        std::shared_ptr<Collider> collider;
        Vec3 scale, from, to;
        float distance;
        Vec3 normal;
    } cases[] = {
        { "platform", disc, { 4, 1, 4 }, { 10, 0, 0 }, {}, 7.5f, { 1, 0, 0 } },
        { "boulder", ball, { 6, 2, 6 }, { 0, 0, 10 }, {}, 6.5f, { 0, 0, 1 } },
        { "boulder from above", ball, { 6, 2, -6 }, { 0, 10, 0 }, {}, 8.5f, { 0, 1, 0 } },
        { "boulder with a box", pair, { 6, 2, 6 }, { 0, 10, 0 }, {}, 8.5f, { 0, 1, 0 } },
        { "trunk from above", disc, { 1, 8, 1 }, { 0, 10, 0 }, {}, 5.5f, { 0, 1, 0 } },
        { "over a trunk", disc, { 1, 8, 1 }, { -10, 4.6f, 0 }, { 10, 4.6f, 0 }, miss, {} },
        { "beside a boulder", ball, { 6, 2, 6 }, { -10, 0, 3.6f }, { 10, 0, 3.6f }, miss, {} },
        { "in a wide floor", disc, { 100, 1, 100 }, { 10, 0.2f, 0 }, { 20, 0.2f, 0 }, 0, { 0, 1, 0 } },
    };
    for (const auto& test : cases)
    {
        const auto thing = MakeSolid(Vec3());
        thing->SetCollider(test.collider);
        thing->SetScale(test.scale);
        thing->SetRotation(20, 30, 40);
        const Mat4 space(Vec3(), thing->quaternion, Vec3(1));
        PickInfo pick;
        const bool hit = thing->Pick(space * test.from, space * test.to, pick, 0.5f);
        ASSERT_EQ(hit, !std::isnan(test.distance)) << test.name;
        if (!hit) continue;
        EXPECT_NEAR(pick.position.DistanceToPoint(space * test.from), test.distance, 0.01f) << test.name;
        EXPECT_GT(pick.normal.Dot(space * test.normal), 0.99f) << test.name;
    }
}

TEST_F(Queries, AFilterMayTearTheHierarchyDown)
{
    const auto root = Make();
    for (int i = 0; i < 5; i++) MakeSolid(Vec3(0, 0, i * 2))->SetParent(root);
    const auto filter = [](std::shared_ptr<Entity> entity, std::shared_ptr<Object>)
    {
        // The first call empties the root while the pick is still running. The hit expected at 0.5
        // is the front of the box at z 0, though the box at z 8 stood nearer to the start.
        if (const auto parent = entity->GetParent())
            while (!parent->kids.empty()) parent->kids.back()->SetParent(nullptr);
        return true;
    };
    PickInfo pick;
    EXPECT_TRUE(root->Pick(Vec3(0, 0, 20), Vec3(0, 0, -20), pick, 0, true, true, filter));
    EXPECT_NEAR(pick.position.z, 0.5f, 0.01f);
}

TEST_F(Queries, CollideFindsTheEarliestContactsThatRespond)
{
    const auto mover = MakeSolid(Vec3()), far = MakeSolid(Vec3(8, 0, 0)), near = MakeSolid(Vec3(4, 0, 0));
    const auto ghost = MakeSolid(Vec3(2, 0, 0));
    ghost->SetCollisionType(COLLISION_TRIGGER);
    const auto contacts = mover->Collide(Vec3(10, 0, 0), Quat(), 100);
    ASSERT_GE(contacts.size(), 2u);
    EXPECT_EQ(contacts.front().entity, (std::array{ mover, near }));
    // They touch when the mover's centre is at 3 of 10. The trigger at 2 would answer 0.1 but
    // takes no part.
    EXPECT_NEAR(contacts.front().timeOfImpact, 0.3f, 0.01f);
    EXPECT_EQ(contacts.back().entity[1], far);
    EXPECT_TRUE(mover->Collide().empty());

    near->SetPosition(0.8f, 0, 0);
    EXPECT_EQ(mover->Collide().size(), 1u);
    EXPECT_EQ(mover->Collide(near, 1).at(0).entity[1], near);
    EXPECT_TRUE(mover->Collide(0).empty());
    EXPECT_TRUE(mover->Collide(Make()).empty());

    const auto group = Make(nullptr, Vec3(0, 9, 0));
    near->SetParent(group);
    EXPECT_EQ(mover->Collide().size(), 1u);
    near->SetHidden(true);
    EXPECT_TRUE(mover->Collide().empty());
    near->SetHidden(false);
    near->SetParent(mover); // it goes along
    EXPECT_TRUE(mover->Collide().empty());
}

TEST_F(Queries, ASweptTurnGoesTheRightWayAndNoFarther)
{
    const auto arm = Make();
    arm->SetCollider(CreateBoxCollider(Vec3(0.1f, 0.1f, 2), Vec3(0, 0, 1)));
    arm->SetCollisionType(COLLISION_PROP);
    const auto post = MakeSolid(Vec3(0.7f, 0, 0.7f), Vec3(0.1f));
    const auto sweep = [&](float yaw) { return arm->Collide(Vec3(), Quat(Vec3(0, yaw, 0))).size(); };
    // The arm reaches along z from its pivot and the post stands at 45 degrees. A turn to 90
    // sweeps over it, 20 stops short and -90 goes the other way.
    EXPECT_EQ(sweep(90), 1u);
    EXPECT_EQ(sweep(20), 0u);
    EXPECT_EQ(sweep(-90), 0u);

    const auto bar = MakeSolid(Vec3(0, 50, 0), Vec3(10, 0.2f, 0.2f));
    const auto pole = MakeSolid(Vec3(0, 50, 4), Vec3(0.2f));
    EXPECT_EQ(bar->Collide(Vec3(0, 50, 0), Quat(Vec3(0, 90, 0))).size(), 1u);
}

TEST_F(Queries, BuiltCollidersFaceOutwardInTheEntitysOwnSpace)
{
    const auto root = Make(nullptr, Vec3(100, 0, 0));
    for (const int type : { MESH_TRIANGLES, MESH_QUADS })
        for (const float side : { 1.0f, -1.0f })
        {
            const auto box = CreateBox(world, 1, 1, 1, 1, 1, 1, type);
            box->SetParent(root, false);
            box->SetPosition(side * 2, type * 2, 0);
            box->SetScale(side, 1, 1);
        }
    ASSERT_TRUE(root->BuildCollider(true, false));
    EXPECT_EQ(root->collider->polygons.size(), 2u * 12 + 2 * 6);
    for (const auto& p : root->collider->polygons)
    {
        // Centres are in root's own space, without its offset of 100. The boxes of side -1 are
        // mirrored, so their winding has to be turned round for the faces to point outward.
        const Vec3 center(Sign(p[0].x) * 2, p[0].y > 7 ? 8 : 6, 0);
        EXPECT_GT((p[1] - p[0]).Cross(p[2] - p[0]).Dot(p[0] - center), 0);
    }

    root->kids[0]->SetHidden(true);
    const auto unpickable = CreateMaterial();
    unpickable->SetPickMode(false);
    root->kids[1]->SetMaterial(unpickable);
    ASSERT_TRUE(root->BuildConvexCollider());
    EXPECT_EQ(root->collider->parts.size(), 2u);
    // Only the two quad boxes at y 8 are left.
    EXPECT_TRUE(Near(root->localbounds.min, Vec3(-2.5f, 7.5f, -0.5f), 0.05f));
    EXPECT_FALSE(root->BuildConvexCollider(false));

    std::vector<std::shared_ptr<Mesh>> merged;
    root->CollectMeshes(merged, root, false, true);
    ASSERT_EQ(merged.size(), 1u);
    EXPECT_EQ(merged[0]->CountPrimitives(), 12);
}

TEST_F(Bodies, AnAttachedEntityRidesOnItsBone)
{
    const auto model = CreateModel(world);
    const auto skeleton = CreateSkeleton(world);
    const auto bone = CreateBone(skeleton, nullptr, 0);
    bone->name = u"Hand";
    bone->SetPosition(0, 2, 0);
    model->SetSkeleton(skeleton);
    model->SetPosition(10, 0, 0);

    const auto sword = Make(nullptr, Vec3(0, 0, 1));
    EXPECT_FALSE(sword->Attach(model, u"Foot"));
    EXPECT_FALSE(sword->Attach(model, CreateBone(CreateSkeleton(world), nullptr, 0)));
    ASSERT_TRUE(sword->Attach(model, u"hand"));
    // The model's 10, the bone's 2 and the sword's own 1 add up, without a step in between.
    EXPECT_TRUE(Near(sword->position, Vec3(10, 2, 1)));
    bone->SetPosition(0, 3, 0);
    EXPECT_TRUE(Near(sword->position, Vec3(10, 3, 1)));
    sword->Detach();
    bone->SetPosition(0, 4, 0);
    EXPECT_TRUE(Near(sword->position, Vec3(10, 3, 1)));
}

}
