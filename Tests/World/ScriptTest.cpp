/*
 * Drives a world through Lua. Asserts inside a snippet make `RunLua` return false when they fail;
 * other checks read Lua globals and the fixture's log from C++. Errors that callbacks raise on
 * purpose end up in that log, so those tests inspect it and then clear it.
 */
#include "Scripting/Binding/LuaBind.h"
#include "Tests/World/Fixture.h"

using namespace Corvane;

using WorldScript = WorldTest;

TEST_F(WorldScript, TakesEveryFormOfItsSettings)
{
    // An update at 30 a second gives speed 60 / 30 = 2, and one without arguments goes back to 1.
    // A pivot made with `nil` belongs to no world, so the last count stays 1.
    EXPECT_TRUE(RunLua(R"(
        local world = CreateWorld()
        assert(world:GetGravity() == Vec3(0, -20, 0) and world:GetAmbientLight() == Vec3(0.25))
        world:SetGravity(Vec3(1, 2, 3))   assert(world.debug.gravity == Vec3(1, 2, 3))
        world:SetGravity(4, 5, 6)         assert(world:GetGravity() == Vec3(4, 5, 6))
        world:SetAmbientLight(0.5)        assert(world:GetAmbientLight() == Vec3(0.5))
        world:SetAmbientLight(1, 0, 1)    assert(world:GetAmbientLight() == Vec3(1, 0, 1))
        world:SetEnvironmentMap(nil, ENVIRONMENTMAP_BACKGROUND)

        world:AddHook(HOOK_UPDATE, function(extra) hooked = extra end, "yes")
        world:Update(30, 2)               assert(world:GetSpeed() == 2 and hooked == "yes")
        world:Update()                    assert(world:GetSpeed() == 1 and world:GetTime() == 0)
        assert(world.renderstats.framerate == 0 and world.renderstats.debug.framerate == nil)
        assert(world.physicsstats.debug.substeps and world.animationstats.debug.bones == 0)

        local pivot = CreatePivot(world)
        pivot:AddTag("Spawn")
        assert(world:GetTaggedEntities("sPAWN")[1] == pivot and world:GetEntity(pivot:GetUuid()) == pivot)
        assert(CreatePivot(nil):GetWorld() == nil and #world:GetEntities() == 1))"));
}

TEST_F(WorldScript, OnlyAPlainFalseTurnsACandidateDown)
{
    // Filters that return nothing, fail or return true leave the near box hit, with its front face
    // at z = -0.5. Without an extra value the filter must get exactly one argument. With `near` as
    // extra it turns that box down, and the pick goes on to the one at z = 3.
    EXPECT_TRUE(RunLua(R"(
        local world = CreateWorld()
        local near, far = CreateBox(world), CreateBox(world)
        far:SetPosition(0, 0, 3)
        local function Pick(...) return world:Pick(Vec3(0, 0, -5), Vec3(0, 0, 5), 0, true, ...) end

        local pick = Pick()
        assert(pick.success and pick.entity == near and pick.face == nil and #pick.texcoords == 2)
        assert(math.abs(pick.position.z + 0.5) < 0.001 and pick.normal.z < -0.999)
        assert(Pick(function() end).entity == near)
        assert(Pick(function() error("broken") end).entity == near)
        assert(Pick(function(...) return select("#", ...) == 1 end).entity == near)
        assert(Pick(function(entity, unwanted) return entity ~= unwanted end, near).entity == far)
        assert(not Pick(function() return false end).success and not PickInfo().success))"));
    EXPECT_EQ(log.Count("broken"), 1);
    log.Clear();
}

TEST_F(WorldScript, AFailingFilterOfACameraDropsItsCandidate)
{
    const auto box = MakeBox(Vec3());
    // Returning nothing drops the box here, while in `world:Pick` it keeps it. Both failing bodies
    // must also leave a line in the log.
    for (const auto& [body, kept] : { std::pair("return extra == 5", true), { "return", false }, { "error()", false } })
    {
        ASSERT_TRUE(RunLua(std::string("function filter(entity, extra) ") + body + " end"));
        const auto wrapper =
            std::make_shared<PickInfo::SolPickWrapper>(GetLuaGlobal<LuaFunction>("filter"), LuaWrap(GetLuaState(), 5));
        log.Clear();
        EXPECT_EQ(PickInfo::SolPickWrapper::Filter(box, wrapper), kept) << body;
        EXPECT_EQ(log.GetLines().empty(), kept) << body;
    }
    log.Clear();
}

TEST_F(WorldScript, CollisionsStayValidAfterTheNextStep)
{
    // The box starts with its underside at 1.0, half a unit above the floor's top, and falls until
    // the first contact. Moving it away empties `world.collisions`, but the contact that Lua still
    // holds must keep its normal and entities.
    EXPECT_TRUE(RunLua(R"(
        local world = CreateWorld()
        local floor, box = CreateBox(world, 10, 1, 10), CreateBox(world)
        box:SetPosition(0, 1.5, 0)
        box:SetMass(1)
        box:RecordCollisions(true)
        for i = 1, 100 do
            if #world.collisions == 0 then world:Update() end
        end
        local contact = world.collisions[1]
        box:SetPosition(0, 50, 0)
        for i = 1, 3 do world:Update() end
        assert(#world.collisions == 0 and math.abs(contact.normal.y) > 0.99)
        assert(contact.entity[1] == box or contact.entity[2] == box))"));
}

TEST_F(WorldScript, AreaWalksMayNest)
{
    const auto a = MakeBox(Vec3()), b = MakeBox(Vec3(2)), outside = MakeBox(Vec3(50));
    ASSERT_TRUE(RunLua(R"(
        visits = 0
        function Outer(entity, world) visits = visits + 100 Walk(world, Inner) end
        function Inner(entity, world) visits = visits + 1 error("ends nothing but this call") end)"));
    static constexpr auto walk = [](std::shared_ptr<World> world, LuaFunction function)
    { world->ForEachEntityInArea(Aabb(Vec3(-5), Vec3(5)), function, world); };
    LuaGlobal(GetLuaState(), "Walk", walk);
    walk(world, GetLuaGlobal<LuaFunction>("Outer"));
    // The area holds `a` and `b`: two calls of Outer make 200, and their two walks call Inner 2 *
    // 2 = 4 times. So an error in Inner must not end the walk around it.
    EXPECT_EQ(GetLuaGlobal<int>("visits"), 204);
    EXPECT_EQ(log.Count("ends nothing but this call"), 1);
    log.Clear();
}
