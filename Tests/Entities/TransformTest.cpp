/*
 * Tests position, rotation, scale and parenting of entities, and the boxes, counts and octree
 * entries that follow from them. The helpers at the top work out matrices, boxes and subtree sizes
 * in a second, simpler way, and a long random run holds the engine's results against them. The
 * tests after it take single hard cases: mirroring, zero and uneven scales, locks, ownership,
 * hiding and Lua access. SetParent keeps the global matrix unless it is passed false, which keeps
 * the local values instead.
 */
#include "Entities/EntitySpaces.h"
#include "Tests/Entities/EntityFixture.h"
#include "World/OctreeNode.h"

#include <glm/gtc/matrix_transform.hpp>
#include <glm/gtc/type_ptr.hpp>

using namespace Corvane;

namespace
{

using Transforms = EntityFixture;
using Hierarchies = EntityFixture;

// Builds the matrix from local values alone, parents first, then translation, yaw, pitch, roll and
// scale. A point is therefore scaled first and moved last, and the engine has to use the same
// order to agree.
glm::mat4 ComputeMatrix(const Entity& e)
{
    glm::mat4 m = e.parent ? ComputeMatrix(*e.parent) : glm::mat4(1);
    m = glm::translate(m, { e.position.x, e.position.y, e.position.z });
    m = glm::rotate(m, glm::radians(e.rotation.y), { 0, 1, 0 });
    m = glm::rotate(m, glm::radians(e.rotation.x), { 1, 0, 0 });
    m = glm::rotate(m, glm::radians(e.rotation.z), { 0, 0, 1 });
    return glm::scale(m, { e.scale.x, e.scale.y, e.scale.z });
}

// Takes all eight corners through the matrix, since the two extremes of a turned box do not span
// it. The start is a single corner, so it adds nothing of its own.
Aabb ComputeBox(const Entity& e, bool recursive)
{
    Aabb box(e.matrix * e.localbounds.min, e.matrix * e.localbounds.min);
    // The bits of corner choose the sides: 5 is 101 in binary and gives (1, 0, 1).
    for (int corner = 0; corner < 8; corner++)
        box.Merge(e.matrix * (e.localbounds.min + e.localbounds.size * Vec3(corner & 1, corner >> 1 & 1, corner >> 2)));
    if (recursive)
        for (const auto& kid : e.kids) box.Merge(ComputeBox(*kid, true));
    return box;
}

// Each entity of the random test gets one renderable and one light, so this is also the sum its
// counters must show.
int CountSubtree(const Entity& e)
{
    int count = 1;
    for (const auto& kid : e.kids) count += CountSubtree(*kid);
    return count;
}

bool IsInside(const Entity* e, const Entity* ancestor)
{
    return e && (e == ancestor || IsInside(e->parent, ancestor));
}

// Applies 1500 random changes to 24 entities. Many are checked at once on the entity itself; the
// whole hierarchy is compared in only about three rounds of ten, so that changes pile up in
// between.
TEST_F(Transforms, RandomHierarchiesAgreeWithAnIndependentComputation)
{
    std::vector<std::shared_ptr<Entity>> all;
    for (int i = 0; i < 24; i++)
    {
        all.push_back(Make());
        if (i % 3) all.back()->SetCollider(CreateBoxCollider(Vector(0.5f, 2), Vector(-1, 1)));
        if (i % 5 == 0) all.back()->SetMass(1); // it stays where it is when its parent moves
        all.back()->SetRenderable(1);
        all.back()->AddLightCount(1);
    }
    const auto any = [&] { return all[random() % all.size()]; };

    for (int round = 0; round < 1500; round++)
    {
        const auto e = any();
        const Mat4 before = e->matrix;
        const bool global = Chance();
        const Vec3 v = Vector(-5, 5), angles = Vector(-80, 80);
        const int operation = random() % 9;
        SCOPED_TRACE(testing::Message() << "round " << round << ", operation " << operation << ", global " << global);
        switch (operation)
        {
        case 0:
            e->SetPosition(v, global);
            ASSERT_TRUE(Near(e->GetPosition(global), v));
            break;
        case 1:
            e->SetRotation(angles, global);
            ASSERT_TRUE(Near(e->GetRotation(global), angles, 0.05f));
            break;
        case 2: // even, so that every matrix can be told in local values
            e->SetScale(Vec3(Chance(0.3f) ? -1 : 1, Chance(0.3f) ? -1 : 1, 1) * Number(0.8f, 1.25f));
            break;
        case 3:
            e->Move(v);
            // Move follows the entity's turned axes but not its scale, hence the normalized
            // matrix; a w of 0 leaves out the translation.
            ASSERT_TRUE(Near(e->GetPosition(true), before.GetTranslation() + (before.Normalize() * Vec4(v, 0)).xyz()));
            break;
        case 4:
        {
            e->Turn(angles, true);
            // A global turn comes on top of the old matrix and would swing the entity round the
            // world's origin, so the old place is put back.
            Mat4 turned = Mat4(Vec3(), angles, Vec3(1)) * before;
            turned.t = before.t;
            ASSERT_TRUE(Near(e->matrix, turned, 0.01f));
            break;
        }
        case 5: e->Turn(angles); break;
        case 6:
        {
            const Mat4 wanted(v, angles, Vec3(Chance() ? -1 : 1, 1, 1));
            e->SetMatrix(wanted, global);
            ASSERT_TRUE(Near(e->GetMatrix(global), wanted));
            break;
        }
        default:
        {
            const auto parent = Chance(0.8f) ? any() : nullptr;
            // SetParent throws for the entity itself and for its descendants.
            if (IsInside(parent.get(), e.get())) break;
            const Mat4 kept = e->GetMatrix(global);
            e->SetParent(parent, global);
            ASSERT_TRUE(Near(e->GetMatrix(global), kept));
        }
        }

        if (Chance(0.7f)) continue; // stale boxes must survive several changes
        world->UpdateOctree();
        for (const auto& each : all)
        {
            ASSERT_TRUE(Near(each->matrix, Mat4(glm::value_ptr(ComputeMatrix(*each))), 0.05f));
            for (const int which : { BOUNDS_GLOBAL, BOUNDS_RECURSIVE })
            {
                const Aabb expected = ComputeBox(*each, which == BOUNDS_RECURSIVE);
                ASSERT_TRUE(Near(each->GetBounds(which).min, expected.min));
                ASSERT_TRUE(Near(each->GetBounds(which).max, expected.max));
            }
            ASSERT_EQ(each->renderablecount, CountSubtree(*each));
            ASSERT_EQ(each->lightcount, CountSubtree(*each));
            // Only entities without a parent have an octree node, and its bounds must enclose the
            // boxes of the whole subtree.
            ASSERT_EQ(each->octreenode != nullptr, each->parent == nullptr);
            ASSERT_TRUE(each->parent || each->octreenode->bounds.ContainsAabb(each->recursivebounds));
        }
    }
}

// A matrix does not tell which axes were mirrored: scale (-1, -1, 3) looks the same as a half turn
// of roll. Setting the matrix and changing parents must therefore hold on to the signs the entity
// had. The turns of 30 and 15 add up to 45, as both are about y.
TEST_F(Transforms, AMirroredEntityKeepsItsRotationAndItsSigns)
{
    for (const Vec3 scale : { Vec3(-1, 1, 1), Vec3(1, -2, 1), Vec3(-1, -1, 3), Vec3(-2, -2, -2) })
    {
        const auto e = Make(), parent = Make(nullptr, Vec3(1, 2, 3));
        e->SetScale(scale);
        e->Turn(0, 30, 0);
        e->Turn(0, 15, 0, true);
        e->SetParent(parent);
        e->SetMatrix(e->matrix);
        e->SetParent(nullptr);
        EXPECT_TRUE(Near(e->rotation, Vec3(0, 45, 0), 0.01f));
        EXPECT_TRUE(Near(e->scale, scale));
    }
}

// A parent with a scale of 0 on one axis or all has no inverse, so global values can't be turned
// into local ones. Each call must then leave the kid where it was below its parent, which shows
// once the parent's scale is 1 again.
TEST_F(Transforms, AKidOfAParentOfScaleZeroKeepsItsLocalValues)
{
    for (const char* call :
         { "Move(0, 0, 1)", "SetPosition(5, 5, 5, true)", "Turn(0, 10, 0, true)", "Point(9, 9, 9)",
           "AlignToVector(1, 1, 0)", "SetMatrix(Mat4())", "SetParent(nil, false) kid:SetParent(parent)" })
    {
        for (const Vec3 flat : { Vec3(0), Vec3(1, 0, 1) })
        {
            const auto parent = Make(nullptr, Vec3(1, 2, 3)), kid = Make(parent, Vec3(1, 0, 0));
            kid->SetRotation(10, 20, 30);
            const Mat4 before = kid->matrix;
            parent->SetScale(flat);
            SetLuaGlobal("parent", parent);
            SetLuaGlobal("kid", kid);
            ASSERT_TRUE(Script(std::string("kid:") + call));
            parent->SetScale(1);
            EXPECT_TRUE(Near(kid->matrix, before)) << call;
        }
    }
}

// A matrix of scale 0 holds no direction, so the rotation must be kept apart from it. Aligning
// turns z to x, the move of 2 leads to (2, 0, 0), and the parent's roll of 90 then carries z on to
// y.
TEST_F(Transforms, AnEntityOfScaleZeroStillTurnsAndMoves)
{
    const auto parent = Make(), e = Make();
    e->SetScale(0);
    e->AlignToVector(1, 0, 0);
    e->SetParent(parent);
    e->Move(0, 0, 2);
    parent->SetRotation(0, 0, 90);
    const Quat turned = e->GetQuaternion(true);
    e->SetScale(1);
    EXPECT_TRUE(Near(e->position, Vec3(2, 0, 0)));
    EXPECT_TRUE(Near(e->matrix.k.xyz(), Vec3(0, 1, 0)));
    EXPECT_TRUE(Near(e->matrix, Mat4(e->GetPosition(true), turned, Vec3(1))));
}

// Reading the box must bring it up to date, without an octree update or a step in between.
TEST_F(Transforms, ScriptsReadAFreshRecursiveBox)
{
    EXPECT_TRUE(Script(R"(
        local parent, kid = CreatePivot(world), CreatePivot(world)
        kid:SetParent(parent)
        kid:SetPosition(5, 0, 0)
        assert(parent.recursivebounds.max.x == 5))"));
}

// The kid's z lies along the parent's x, so a local z scale of 0.5 undoes the parent's 2 exactly.
// Start must not disturb that.
TEST_F(Transforms, AKidOfAnUnevenlyScaledParentKeepsItsShape)
{
    const auto parent = Make(), kid = Make();
    parent->SetScale(2, 1, 1);
    kid->SetRotation(0, 90, 0);
    const Mat4 before = kid->matrix;
    kid->SetParent(parent);
    kid->Start();
    EXPECT_TRUE(Near(kid->matrix, before));
}

// Turned kids below uneven parents are sheared, so their rotation can't simply be read off the
// matrix. It has to come back as given after setting and reparenting, and must not drift over a
// full circle of small turns.
TEST_F(Transforms, RotationsBelowAnUnevenParentComeBackAsTheyWereGiven)
{
    for (const Vec3 size : { Vec3(1, 3, 0.5f), Vec3(-2, 1, 1), Vec3(4, 1, -1) })
    {
        const auto parent = Make(), kid = Make(parent);
        parent->SetScale(size);
        parent->SetRotation(20, 30, 40);
        kid->SetScale(1, -2, 3);
        for (int round = 0; round < 20; round++)
        {
            const Quat turned(Vector(-80, 80));
            kid->SetRotation(turned, true);
            // q and -q are the same rotation, hence the absolute value.
            ASSERT_NEAR(std::abs(kid->GetQuaternion(true).Dot(turned)), 1, 1e-5);
            kid->SetParent(nullptr);
            kid->SetParent(parent);
            ASSERT_NEAR(std::abs(kid->GetQuaternion(true).Dot(turned)), 1, 1e-5);
            kid->SetScale(1, -2, 3);
        }
        const Quat start = kid->GetQuaternion(true);
        for (int i = 0; i < 36; i++) kid->Turn(0, 10, 0, true);
        EXPECT_NEAR(std::abs(kid->GetQuaternion(true).Dot(start)), 1, 1e-5);
        for (int frame = 0; frame < 200; frame++) // a turret that follows its target
        {
            parent->Turn(0, 7, 0);
            kid->AlignToVector(1, 2, 3, frame % 3);
            const Vec3 axis = (frame % 3 == 0 ? kid->matrix.i : frame % 3 == 1 ? kid->matrix.j : kid->matrix.k).xyz();
            // Mirroring can make the matrix axis point the other way, so only the line is
            // compared, not its direction.
            ASSERT_NEAR(std::abs(axis.Normalize().Dot(Vec3(1, 2, 3).Normalize())), 1, 1e-5);
        }
        EXPECT_TRUE(Near(kid->scale, Vec3(1, -2, 3)));
    }
}

TEST_F(Transforms, PointAndAlignTurnTheChosenAxisAndKeepTheScale)
{
    const auto parent = Make(nullptr, Vec3(3, 0, 0));
    parent->SetRotation(10, 20, 30);
    for (int round = 0; round < 120; round++)
    {
        const int axis = round % 3;
        const auto e = Make(Chance() ? parent : nullptr, Vector(-3, 3));
        e->SetScale(2, 3, 4);
        e->SetRotation(Vector(-180, 180));
        // The first six rounds cover each pairing of axis and call with a direction straight up,
        // where a turn that relies on an up vector finds no side to choose.
        const Vec3 direction = round < 6 ? Vec3(0, 1, 0) : Vector(-1, 1).Normalize(), place = e->GetPosition(true);
        if (round % 2)
            e->Point(place + direction * 5, axis, 1, Number(-90, 90));
        else
            e->AlignToVector(direction * 5, axis, 1, Number(-90, 90));
        EXPECT_TRUE(Near(e->matrix[axis].xyz().Normalize(), direction)) << "round " << round;
        EXPECT_TRUE(Near(e->scale, Vec3(2, 3, 4)));
        EXPECT_TRUE(Near(e->GetPosition(true), place));
    }

    const auto aligned = Make(), pointed = Make();
    for (int i = 0; i < 2; i++)
    {
        aligned->AlignToVector(1, 0, 0, 2, 0.5f);
        pointed->Point(1, 0, 0, 2, 0.5f);
    }
    // Each call covers half of what is left on the way to 90: 0 to 45, then 45 to 67.5.
    EXPECT_TRUE(Near(aligned->rotation, Vec3(0, 67.5f, 0), 0.01f));
    EXPECT_TRUE(Near(pointed->rotation, Vec3(0, 67.5f, 0), 0.01f));
}

TEST_F(Transforms, LockedStaticAndMassiveEntitiesStayWhereTheyAre)
{
    const auto root = Make(), light = Make(root), heavy = Make(root), rider = Make(root), frozen = Make(root);
    heavy->SetMass(1);
    rider->SetMass(1);
    rider->SetPhysicsMode(PHYSICS_DISABLED);
    frozen->Staticize();
    frozen->SetPosition(1, 1, 1);
    root->LockUpdates();
    // Locks are counted, so the move to 5 reaches the kids only after the second unlock.
    root->LockUpdates();
    root->SetPosition(5, 0, 0);
    root->UnlockUpdates(UNLOCK_START);
    EXPECT_EQ(root->GetPosition(true), Vec3());
    root->UnlockUpdates(UNLOCK_START);
    EXPECT_EQ(light->GetPosition(true), Vec3(5, 0, 0));
    // A body with mass keeps its own place; with physics disabled it follows its parent as light
    // does.
    EXPECT_EQ(heavy->GetPosition(true), Vec3());
    EXPECT_EQ(rider->GetPosition(true), Vec3(5, 0, 0)) << "nothing else moves it";
    EXPECT_EQ(frozen->GetPosition(true), Vec3());

    heavy->LockUpdates();
    root->SetPosition(6, 0, 0);
    heavy->UnlockUpdates();
    EXPECT_EQ(heavy->GetPosition(true), Vec3());
    heavy->LockUpdates();
    // This time heavy itself is placed at a local 1 while locked, and that wins: 7 + 1 is 8.
    heavy->SetPosition(1, 0, 0);
    root->SetPosition(7, 0, 0);
    heavy->UnlockUpdates();
    EXPECT_EQ(heavy->GetPosition(true), Vec3(8, 0, 0)) << "where it was put below its parent";
}

// For the grandkid, (1, 1, 1) * 5 + (1, 2, 3) gives (6, 7, 8), which root's scale makes (12, 21,
// 32). Baking must leave it there while bringing its global scale to 1.
TEST_F(Transforms, BakingTheScaleLeavesAllDescendantsInPlace)
{
    const auto root = Make(), kid = Make(root, Vec3(1, 2, 3)), grandkid = Make(kid, Vec3(1, 1, 1));
    root->SetScale(2, 3, 4);
    kid->SetScale(5);
    const Vec3 place = grandkid->GetPosition(true);
    root->BakeScale();
    EXPECT_TRUE(Near(grandkid->GetPosition(true), place));
    EXPECT_TRUE(Near(grandkid->GetScale(true), Vec3(1)));
}

// a stands at (1, 2, 3) with a yaw of 90, so its z is world x and (0, 0, 1) lands at (2, 2, 3).
// Seen from b, whose scale is 0.5, lengths double, which gives (4, 4, 6), while a normal keeps its
// length. Both nil and the world mean global space.
TEST_F(Transforms, ValuesAreCarriedBetweenEntities)
{
    ASSERT_TRUE(Script(R"(
        local a, b = CreatePivot(world), CreatePivot(world)
        a:SetPosition(1, 2, 3) a:SetRotation(0, 90, 0) b:SetScale(0.5)
        local function near(v, x, y, z) assert(v:DistanceToPoint(Vec3(x, y, z)) < 1e-3, tostring(v)) end
        near(TransformPoint(0, 0, 1, a, nil), 2, 2, 3)
        near(TransformPoint(Vec3(0, 0, 1), a, b), 4, 4, 6)
        near(TransformVector(0, 0, 1, a, world), 1, 0, 0)
        near(TransformNormal(0, 0, 1, a, b), 1, 0, 0)
        near(TransformRotation(0, 0, 0, nil, a), 0, -90, 0)
        assert(math.abs(TransformPlane(0, 1, 0, 0, a, nil).d + 2) < 1e-3)
        local box = Aabb(Vec3(-1), Vec3(1))
        near(TransformAabb(box, nil, nil).max, 1, 1, 1)
        near(TransformAabb(box, nil, b, true).max, 2, 2, 2)
        assert(TransformAabb(box, nil, b).max.x >= 2))"));
}

// Feeds in NaN, infinity, a huge negative and zero once the entities are in the octree. A pick
// must still find the witness, and the count must be 2: the witness and e, as kid sits below e.
TEST_F(Transforms, HostileNumbersLeaveTheOctreeWhole)
{
    const auto witness = MakeSolid(Vec3(20, 20, 20));
    for (const float bad : { NAN, INFINITY, -1e30f, 0.0f })
    {
        const auto e = MakeSolid(Vec3(5, 5, 5)), kid = MakeSolid(Vec3(1, 0, 0));
        world->UpdateOctree();
        e->SetScale(bad);
        kid->SetParent(e);
        kid->Turn(10, 0, 0, true);
        kid->Point(Vec3(bad), 1);
        kid->AlignToVector(Vec3(bad));
        e->SetPosition(bad, 0, 0);
        Step(2);
        EXPECT_EQ(world->Pick(Vec3(20, 30, 20), Vec3(20, 10, 20), 0, true).entity, witness);
        EXPECT_EQ(world->octree->CountEntities(), 2);
    }
    EXPECT_EQ(world->octree->CountEntities(), 1);
}

// Each refusal must throw, print its reason once and leave the old parent in place.
TEST_F(Hierarchies, BadParentsAreRefusedAndChangeNothing)
{
    const auto top = Make(), kid = Make(top), grandchild = Make(kid);
    const auto elsewhere = CreateWorld();
    const std::pair<std::shared_ptr<Entity>, const char*> cases[] = {
        { kid, "Cannot parent an entity to itself." },
        { grandchild, "Cannot parent an entity to its own subhierarchy." },
        { CreatePivot(elsewhere), "Entities must be in same world." },
    };
    for (const auto& [parent, message] : cases)
    {
        EXPECT_THROW(kid->SetParent(parent), RuntimeException);
        EXPECT_EQ(log.Count(message), 1);
        EXPECT_EQ(kid->GetParent(), top);
    }
}

// A parent owns its kids: when top goes, middle goes with it, while survivor lives on through the
// test's own pointer. It becomes a root at its global place, (10, 10, 10), and an area search
// finds it there.
TEST_F(Hierarchies, KidsThatAreOwnedElsewhereOutliveTheirAncestors)
{
    auto top = Make(nullptr, Vec3(10, 0, 0));
    const std::weak_ptr middle = Make(top, Vec3(0, 10, 0));
    const auto survivor = Make(middle.lock(), Vec3(0, 0, 10));
    world->UpdateOctree();
    top = nullptr;
    EXPECT_TRUE(middle.expired());
    EXPECT_EQ(survivor->GetParent(), nullptr);
    EXPECT_EQ(survivor->position, Vec3(10));
    EXPECT_EQ(world->GetEntitiesInArea(Vec3(9), Vec3(11)), std::vector{ survivor });

    const std::weak_ptr kept = Make(survivor);
    // The locked pointer lives to the end of the statement, so the entity dies only after
    // SetParent has returned.
    kept.lock().get()->SetParent(nullptr);
    EXPECT_TRUE(kept.expired());
}

// Hiding is inherited while the parent lives. When the soldier dies, bar takes it over as its own
// through an arm that dies too, and so does lamp, but not text, which lamp still hides. A visible
// new parent lifts what was inherited, but not the flag that ghost was given itself.
TEST_F(Hierarchies, WhatWasHiddenWithItsParentStaysSoWithoutIt)
{
    auto soldier = MakeSolid(Vec3(0, -1, 0));
    const auto bar = MakeSolid(Vec3(0, 3, 0)), ghost = MakeSolid(Vec3(0, 6, 0)), lamp = Make(nullptr, Vec3(0, 9, 0));
    const auto text = MakeSolid(Vec3(0, 9, 0));
    text->SetParent(lamp);
    for (const auto& part : { bar, ghost }) part->SetParent(Make(soldier)); // an arm that only he owns
    lamp->SetParent(soldier);
    ghost->SetHidden(true);
    const auto shown = [&]
    {
        std::string names;
        for (const auto& [entity, name] : { std::pair(bar, "bar "), { ghost, "ghost " }, { text, "text " } })
        {
            const Vec3 place = entity->GetPosition(true);
            const bool picked = world->Pick(place + Vec3(5, 0, 0), place - Vec3(5, 0, 0)).success;
            EXPECT_EQ(picked, !entity->GetHidden(true));
            if (picked) names += name;
        }
        return names;
    };
    EXPECT_EQ(shown(), "bar text ");
    soldier->SetHidden(true);
    EXPECT_EQ(shown(), "");
    soldier = nullptr;
    EXPECT_EQ(shown(), "");
    EXPECT_TRUE(bar->GetHidden() && lamp->GetHidden() && !text->GetHidden());

    // Starts 0.2 above bar and would come to rest on it if hidden bodies still collided.
    const auto ball = MakeSolid(bar->GetPosition() + Vec3(0, 1.2f, 0), Vec3(1), 1); // falls through
    Step(30);
    EXPECT_LT(ball->position.y, bar->position.y);

    lamp->SetHidden(false);
    EXPECT_EQ(shown(), "text ");
    const auto next = Make();
    for (const auto& part : { bar, ghost }) part->SetParent(next);
    EXPECT_EQ(shown(), "bar text ");
}

TEST_F(Hierarchies, AChainOfAThousandAndAWorldThatIsGone)
{
    const auto root = Make();
    auto last = root;
    for (int i = 0; i < 1000; i++) last = Make(last, Vec3(1, 0, 0));
    last->SetCollider(CreateBoxCollider(Vec3(1)));
    world->UpdateOctree();
    // From here on moves, mass, tags, collisions and copies must do without a world. The chain's
    // end is at x 1000 with a box of half size 0.5, hence the 1000.5 below.
    world = nullptr;

    root->SetPosition(0, 5, 0);
    EXPECT_TRUE(Near(root->GetBounds(BOUNDS_RECURSIVE).max, Vec3(1000.5f, 5.5f, 0.5f)));
    last->SetMass(2);
    last->AddTag(u"end");
    EXPECT_TRUE(last->Collide().empty());
    EXPECT_EQ(root->Copy()->FindChildren(u"*").size(), 1000u);
}

// Lua fields, C++ members and methods all answer with a type. open is false but present, so it
// must not look missing.
TEST_F(Hierarchies, FieldsAndMembersTellTheirScriptTypes)
{
    ASSERT_TRUE(Script("e = CreatePivot(world) e.count = 3 e.open = false e.list = {}"));
    const auto entity = GetLuaGlobal<std::shared_ptr<Entity>>("e");
    for (const auto& [field, type] : { std::pair{ "count", "string" },
                                       { "open", "boolean" },
                                       { "list", "table" },
                                       { "position", "userdata" },
                                       { "Turn", "function" },
                                       { "missing", "nil" } })
        EXPECT_STREQ(entity->GetFieldType(field).c_str(), type) << field;
}

// Names match case unless false is passed, and wildcards count only in the pattern, not in a name
// such as A*e. FindChildren goes depth first. Tags ignore case and come back sorted.
TEST_F(Hierarchies, ScriptsFindEntitiesByNameTagAndUuid)
{
    // The loops change tags, kids and scene entities while reading them. ipairs must keep to the
    // list as it was at the start: 4 tags are read though each pass adds one, leaving 8, and 20
    // scene entities grow to 40. A kid removed during the loop may be missed, but none is seen
    // twice and no added one appears. At the end the world stands for no parent, so hand set below
    // it has none.
    ASSERT_TRUE(Script(R"(
        local root = CreatePivot(world)
        local function add(parent, name) local e = CreatePivot(world) e.name = name e:SetParent(parent) return e end
        local arm = add(root, "Arm")
        local hand, axe = add(arm, "Händ"), add(root, "Axe")
        assert(root:FindChild("Händ") == hand and root:FindChild("arm") == nil and root:FindChild("arm", false) == arm)
        local all = root:FindChildren("*")
        assert(#all == 3 and all[1] == arm and all[2] == hand and all[3] == axe)
        assert(#root:FindChildren("A??") == 2 and #root.kids == 2 and root.debug.kids[2] == axe)
        axe.name = "A*e" -- a name is no pattern
        assert(#root:FindChildren("*") == 3 and #root:FindChildren("A??") == 2 and root:FindChild("Apple") == nil)

        hand:AddTag("Warm") hand:AddTag("Left")
        assert(hand.tags[1] == "Left" and world:GetTaggedEntities("WARM")[1] == hand)
        hand:ClearTags()
        assert(#hand.tags == 0 and #world:GetTaggedEntities("warm") == 0)

        -- A loop may change the list that it reads.
        for i = 1, 4 do hand:AddTag("tag" .. i) CreatePivot(world):SetParent(hand) end
        for i, tag in ipairs(hand.tags) do assert(tag == "tag" .. i) hand:AddTag(tag .. "+") end
        assert(#hand.tags == 8)
        for _, tag in pairs(hand.tags) do hand:RemoveTag(tag) end
        for _, kid in ipairs(hand.kids) do kid:SetParent(nil) end
        assert(#hand.tags == 0 and #hand.kids == 0)
        for i = 11, 30 do hand:AddTag("tag" .. i) end
        for i, tag in ipairs(hand.tags) do assert(tag == "tag" .. i + 10) hand:AddTag(tag .. "+") end
        local kids, seen = {}, {}
        for i = 1, 40 do kids[i] = add(hand, "kid" .. i) end
        for i, kid in ipairs(hand.kids) do
            assert(kid.name ~= "new" and not seen[kid.name])
            seen[kid.name] = true
            if i < 20 then kids[2 * i]:SetParent(nil) add(hand, "new") end
        end
        for i = 1, 40, 2 do assert(seen["kid" .. i]) end
        local scene = CreateScene()
        for i = 1, 4 do scene:AddEntity(CreatePivot(world)) end
        for _, entity in ipairs(scene.entities) do scene:RemoveEntity(entity) end
        assert(#scene.entities == 0)
        for i = 1, 20 do scene:AddEntity(CreatePivot(world)) end
        local old = { table.unpack(scene.entities) }
        for i, entity in ipairs(scene.entities) do
            assert(entity == old[i])
            scene.entities[i] = CreatePivot(world)
            scene:AddEntity(CreatePivot(world))
        end
        assert(#scene.entities == 40)
        assert(world:GetEntity(axe:GetUuid()) == axe and axe:GetUuid() ~= arm:GetUuid())

        hand:SetParent(world)
        assert(hand:GetParent() == nil and hand:GetDistance(world) == 0 and Entity(world) == nil)
        assert(hand:Copy(nil).world == nil and hand:Instantiate(nil, false).world == nil)
        hand.properties = { save = false }
        assert(hand.properties.save == false))"));
}

}
