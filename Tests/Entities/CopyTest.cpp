/*
 * Checks that setters post to the right mirror and that copies are complete yet independent of
 * their source. A table pairs each setter call with a condition that shows it took hold, and two
 * tests walk it: one reads posted commands off the reference counts of the render and physics
 * nodes, the other applies all rows to a single entity and examines its copy. Further tests cover
 * moves, recursion, materials, hierarchies and components, the last partly from Lua.
 */
#include "Entities/Component.h"
#include "Models/Model.h"
#include "Models/Primitives.h"
#include "Physics/Simulation/PhysicsPlayer.h"
#include "Rendering/OpenGL/Nodes/RenderNode.h"
#include "Tests/Entities/EntityFixture.h"

using namespace Corvane;

namespace
{

using Copies = EntityFixture;
using Settings = EntityFixture;

struct Setting
{
    const char* name;
    void (*set)(Entity& e); // away from the default
    bool (*holds)(const Entity& e);
    // Says which mirror must get a command as soon as the setting changes. NEITHER still demands
    // that the render node gets none.
    enum
    {
        RENDERER,
        PHYSICS,
        NEITHER
    } told;
};

// #call makes the source text of the call the row's name. The call is written without an object,
// as the macro puts e. in front, while the condition names e itself. Commas within parentheses
// don't split macro arguments, so Vec2(1, 1) passes whole. The lambdas capture nothing and so
// convert to the function pointers of Setting.
#define SETTING(told, call, condition)                                                                                 \
    Setting                                                                                                            \
    {                                                                                                                  \
#call, [](Entity & e) { e.call; }, [](const Entity& e) { return condition; }, Setting::told                    \
    }

// The rows also run one after another on the same entity, so a new row must not undo an earlier
// one. Both SetMass rows use 7 for that reason: the first condition still holds after the second
// call.
const Setting ALL_SETTINGS[] = {
    SETTING(RENDERER, SetTextureOffset(1, 1), e.GetTextureOffset() == Vec2(1, 1)),
    SETTING(RENDERER, SetTextureScale(2, 3), e.GetTextureScale() == Vec2(2, 3)),
    SETTING(RENDERER, SetRenderLayers(6), e.GetRenderLayers() == 6),
    SETTING(RENDERER, SetDecalLayers(12), e.GetDecalLayers() == 12),
    SETTING(RENDERER, SetOcclusionCulling(true), e.GetOcclusionCulling()),
    SETTING(RENDERER, SetViewRange(40), e.GetViewRange() == 40),
    SETTING(RENDERER, SetFog(false), !e.GetFog()),
    SETTING(RENDERER, SetReflection(false), !e.GetReflection()),
    SETTING(RENDERER, SetShadows(true), e.GetShadows()),
    SETTING(RENDERER, SetHidden(true), e.GetHidden()),
    SETTING(NEITHER, SetColor(0.1f, 0.2f, 0.3f, 0.4f), e.GetColor() == Vec4(0.1f, 0.2f, 0.3f, 0.4f)),
    SETTING(NEITHER, SetEmissionColor(3, 2, 1), e.GetEmissionColor() == Vec3(3, 2, 1)),
    SETTING(NEITHER, SetPickMode(PICK_COLLIDER), e.GetPickMode() == PICK_COLLIDER),
    SETTING(NEITHER, SetNavObstacle(true), e.GetNavObstacle()),
    SETTING(NEITHER, AddTag(u"Red"), std::ranges::count(e.tags, WString(u"Red")) == 1),
    SETTING(PHYSICS, SetMass(7), e.GetMass() == 7),
    SETTING(PHYSICS, SetMass(7, 1, 2, 3, 4, 5, 6), e.masscenter == Vec3(1, 2, 3) && e.inertia == Vec3(4, 5, 6)),
    SETTING(PHYSICS, SetFriction(0.3f, 0.8f), e.GetFriction() == Vec2(0.3f, 0.8f)),
    SETTING(PHYSICS, SetDamping(0.5f, 0.6f), e.GetDamping() == Vec2(0.5f, 0.6f)),
    SETTING(PHYSICS, SetElasticity(0.9f), e.GetElasticity() == 0.9f),
    SETTING(PHYSICS, SetSoftness(0.7f), e.GetSoftness() == 0.7f),
    SETTING(PHYSICS, SetGravity(-3), e.GetGravity() == Vec3(0, -3, 0)),
    SETTING(PHYSICS, SetGravityMode(false), !e.GetGravityMode()),
    SETTING(PHYSICS, SetSweptCollision(true), e.GetSweptCollision()),
    SETTING(PHYSICS, SetCollisionType(COLLISION_DEBRIS), e.GetCollisionType() == COLLISION_DEBRIS),
};

// Nothing is submitted here, so each command still owns the mirror that it names.
TEST_F(Settings, EachIsPostedOnceToItsMirror)
{
    for (const Setting& setting : ALL_SETTINGS)
    {
        SCOPED_TRACE(setting.name);
        const auto e = Make();
        // Comes ahead of the first count, so commands from the mode change aren't taken for the
        // setting's.
        e->SetPhysicsMode(PHYSICS_RIGIDBODY);
        // A waiting command shares ownership of its mirror, so one more in use_count() stands for
        // one posted command.
        const auto count = [&] { return std::pair(e->rendernode.use_count(), e->physicsnode.use_count()); };
        const auto before = count();
        setting.set(*e);
        const auto after = count();
        EXPECT_TRUE(setting.holds(*e));
        // The comparison counts as 0 or 1, so each row is checked for stray render commands,
        // whereas the physics count is checked for PHYSICS rows alone.
        EXPECT_EQ(after.first - before.first, setting.told == Setting::RENDERER);
        EXPECT_TRUE(setting.told != Setting::PHYSICS || after.second == before.second + 1);
        // The same value a second time must post nothing.
        setting.set(*e);
        EXPECT_EQ(count(), after);
    }
}

TEST_F(Settings, MovesPostNothingUntilTheFrame)
{
    const auto e = Make(), kid = Make(e);
    kid->SetCollider(CreateBoxCollider(Vec3(1)));
    const auto commands = kid->rendernode.use_count() + kid->physicsnode.use_count();
    for (int i = 0; i < 100; i++)
    {
        e->SetPosition(i, 0, 0);
        e->GetBounds(BOUNDS_RECURSIVE);
    }
    // A hundred moves leave the kid's commands as they were. What grows is the transform queue,
    // and there the parent and the kid have one entry each, however often they moved. Asking for
    // bounds in between must not force a post either.
    EXPECT_EQ(kid->rendernode.use_count() + kid->physicsnode.use_count(), commands);
    EXPECT_EQ(world->transformqueue.Size(), 2u);
    EXPECT_LE(world->placementqueue.Size(), 2u);
}

TEST_F(Settings, RecursionDiffersFromSetterToSetter)
{
    const auto e = Make(), kid = Make(e);
    kid->SetRenderLayers(2);
    // Already on when the recursive call below repeats it. A setter that returns early on an
    // unchanged value would then never reach the kid.
    e->SetOcclusionCulling(true);
    e->SetRenderLayers(1, true);
    e->SetOcclusionCulling(true, true);
    e->SetColor(0.5f, true);
    // NAN must not be stored, since it compares unequal even to itself; the range becomes 0.
    e->SetViewRange(NAN);
    EXPECT_EQ(kid->GetRenderLayers(), 2u);
    EXPECT_TRUE(kid->GetOcclusionCulling());
    EXPECT_EQ(kid->GetColor(), Vec4(0.5f, 0.5f, 0.5f, 1));
    EXPECT_EQ(e->GetViewRange(), 0);
    EXPECT_THROW(kid->SetRenderable(-1), RuntimeException);
}

TEST_F(Settings, TheMaterialComesBackUnlessTheyHaveSeveral)
{
    // GetMaterial() gives an answer as long as one material covers the whole thing. A second mesh,
    // face or layer that doesn't share wood makes the answer nil instead of the first one found.
    ASSERT_TRUE(Script(R"(
        local wood, stone = CreateMaterial(), CreateMaterial()
        local box, brush, terrain = CreateBox(world), CreateBoxBrush(world, 1, 1, 1), CreateTerrain(world, 64)
        for _, thing in ipairs({ box, brush, terrain, CreateSphere(world) }) do
            assert(thing:GetMaterial() == nil)
            thing:SetMaterial(wood)
            assert(thing:GetMaterial() == wood)
        end
        box:AddMesh(CreateSphere(world):GetMesh(1)) brush:AddFace(stone) terrain:AddLayer(stone)
        for _, thing in ipairs({ box, brush, terrain }) do assert(thing:GetMaterial() == nil) end)"));
}

TEST_F(Copies, HaveEverySettingOfTheirSource)
{
    const auto source = Make(nullptr, Vec3(1, 2, 3));
    source->SetRotation(10, 20, 30);
    // The negative factor mirrors the entity, which the copied matrix has to keep.
    source->SetScale(-1, 2, 3);
    source->SetPhysicsMode(PHYSICS_PLAYER);
    for (const Setting& setting : ALL_SETTINGS) setting.set(*source);
    source->properties["list"][0] = 1;

    const auto copy = source->Copy();
    for (const Setting& setting : ALL_SETTINGS) EXPECT_TRUE(setting.holds(*copy)) << setting.name;
    EXPECT_EQ(copy->matrix, source->matrix);
    EXPECT_EQ(copy->gltfextras, source->gltfextras);
    EXPECT_NE(copy->GetUuid(), source->GetUuid());
    // The lookup ignores case, as the tag was added as "Red". Two hits mean that the copy is
    // registered with the world under its tag, and not just carrying it.
    EXPECT_EQ(world->GetTaggedEntities(u"red").size(), 2u);
    EXPECT_TRUE(std::dynamic_pointer_cast<Physics::PhysicsPlayer>(copy->physicsnode));
    // Nested properties must be copied in depth: a shared list would show the 2 in the source as
    // well.
    copy->properties["list"][0] = 2;
    EXPECT_EQ(source->properties["list"][0].ToInteger(), 1);
}

TEST_F(Copies, StandWhereTheirSourcesStandAtEveryDepth)
{
    const auto root = Make(nullptr, Vec3(10, 0, 0));
    root->SetRotation(0, 90, 0);
    // Every level moves along another axis below a turned root, so a wrong or doubled parent
    // transform at any depth shows in the leaf's matrix.
    const auto leaf = Make(Make(Make(root, Vec3(0, 1, 0)), Vec3(0, 0, 2)), Vec3(3, 0, 0));
    leaf->name = u"leaf";
    leaf->GetParent()->SetMass(1);
    Make(root)->properties["save"] = false;

    const auto other = CreateWorld();
    for (const auto& copy : { root->Copy(), root->Instantiate(other), root->ConvertToModel(world) })
    {
        EXPECT_TRUE(Near(copy->FindChild(u"leaf")->matrix, leaf->matrix));
        EXPECT_TRUE(Near(copy->GetBounds(BOUNDS_RECURSIVE).size, root->GetBounds(BOUNDS_RECURSIVE).size));
        // The kid marked save = false is kept by Copy() and Instantiate(), which makes two, but
        // left out by ConvertToModel().
        EXPECT_EQ(copy->kids.size(), std::dynamic_pointer_cast<Model>(copy) ? 1u : 2u);
    }
    EXPECT_TRUE(root->Copy(world, false)->kids.empty());
}

TEST_F(Copies, ShareNoComponentWithTheirSource)
{
    // Fields are copied first and Start runs afterwards, so the second motor takes over 1 and ends
    // at 2 while the first stays at 1. References to motor, in a component or on the entity, must
    // point to the copied motor. A Copy hook supplies the new component's table, and one that
    // returns nothing leaves the component out: three of four arrive. The returned table passes on
    // Start and Copy, so a copy of the copy works too.
    ASSERT_TRUE(Script(R"(
        local source = CreatePivot(world)
        local motor = source:AddComponent({ name = "Motor", starts = 0, Start = function(self) self.starts = self.starts + 1 end })
        source:AddComponent({ name = "Switch", target = motor })
        source:AddComponent({ name = "Made", Start = function(self) self.started = true end,
                              Copy = function(self) return { fresh = true, Start = self.Start, Copy = self.Copy } end })
        source:AddComponent({ name = "Unique", Copy = function() end })
        source.switch:Disable()
        source.favourite = motor
        source.health = 5

        local copy = source:Copy()
        local second = copy:GetComponent("Motor")
        assert(#copy.components == 3 and copy.health == 5)
        assert(second ~= motor and second.entity == copy and second.starts == 2 and motor.starts == 1)
        assert(copy.motor == second and copy.favourite == second and copy.switch.target == second)
        assert(motor:GetEnabled() and second:GetEnabled() and not copy.switch:GetEnabled())
        assert(copy.made.fresh and copy.unique == nil and source.switch.target == motor)
        assert(copy.made.started and copy:Copy().made.started))"));
}

TEST_F(Copies, StartComponentsThatCopyThemselvesWhole)
{
    struct Fan : Component
    {
        void Start() override { starts++; }
        // Takes over every member, those of the base included, so any note there of having been
        // started comes along.
        std::shared_ptr<Component> Copy() override { return std::make_shared<Fan>(*this); }

        int starts = 0;
    };
    const auto source = Make();
    source->AppendComponent(std::make_shared<Fan>());
    source->StartComponents();
    const auto copy = source->Copy(world);
    // The source was started once, so the copy begins at 1; its own Start makes 2, and without it
    // the count would stay at 1.
    EXPECT_EQ(std::static_pointer_cast<Fan>(copy->components.at(0))->starts, 2);
}

}
