/*
 * Drives components and tweens through entities and worlds, much of it from Lua chunks that run in
 * the fixture's script state. A chunk usually builds an entity, leaves what later steps need in
 * Lua globals and asserts its own part, while the C++ side reads globals, counters and the log.
 * World updates call the hooks, deliver collisions and let idle components sleep. The tween tests
 * don't wait; they shift a tween's start and end times back and then update it. Order matters
 * within a test, since later chunks build on the state that earlier ones left.
 */
#include "Entities/CComponent.h"
#include "Entities/LuaComponent.h"
#include "Entities/Tween.h"
#include "Tests/Entities/EntityFixture.h"

#include <filesystem>
#include <fstream>

using namespace Corvane;

namespace
{

using Components = EntityFixture;
using Tweens = EntityFixture;

// Update tells by its return value whether it wants more calls: false lets the component sleep,
// returning nothing keeps it awake. The third call returns 3 < 3, so the remaining three world
// updates add nothing and the world's list ends up empty.
TEST_F(Components, SleepWhenIdleAndWakeAgain)
{
    ASSERT_TRUE(Script(R"(
        e = CreatePivot(world)
        c = e:AddComponent({ starts = 0, updates = 0,
            Start = function(self) self.starts = self.starts + 1 end,
            Update = function(self) self.updates = self.updates + 1 return self.updates < 3 end })
        for i = 1, 6 do world:Update() end
        assert(c.starts == 1 and c.updates == 3))"));
    EXPECT_TRUE(world->componententities.Empty());

    // Assigning Update wakes the component. From 3 the count goes to 13, stays there during the
    // disabled update and reaches 23 after Enable().
    ASSERT_TRUE(Script(R"(
        c.Update = function(self) self.updates = self.updates + 10 end
        world:Update()
        c:Disable() world:Update() c:Enable()
        collectgarbage()
        world:Update()
        assert(c.updates == 23)

        -- The last one that falls asleep wakes one that was counted idle before it.
        local other = CreatePivot(world)
        local sleeper = other:AddComponent({})
        other:AddComponent({ Update = function() sleeper.Update = function() woken = true end return false end })
        world:Update() world:Update()
        assert(woken))"));
}

// The hook of b runs the action in the middle of the first world update, so the list changes under
// the loop that walks it. The loop must not skip a component, repeat one or use one that is gone.
TEST_F(Components, MayChangeTheListThatIsWalked)
{
    // The expected text holds the calls of the first update, a space and those of the second.
    // Removing a while b runs still gives abc, as c must not be skipped when the list shifts. A
    // removed c is no longer called, and an added d waits for the second update. With e = nil the
    // walk still reaches c, so the entity has to outlive its own update.
    const std::pair<const char*, const char*> cases[] = {
        { "e:RemoveComponent('b')", "abc ac" },
        { "e:RemoveComponent('a')", "abc bc" },
        { "e:RemoveComponent('c')", "ab ab" },
        { "e:RemoveComponent('a') e:RemoveComponent('b') add('d')", "abc cd" },
        { "add('d')", "abc abcd" },
        { "e:ClearComponents()", "ab " },
        { "e:ClearComponents() add('d')", "ab d" },
        { "e = nil", "abc " },
    };
    for (const auto& [action, calls] : cases)
    {
        // The action is compiled ahead of the assignments and therefore reaches e, calls and add
        // as globals. It is set to nil after one run, which leaves the second update undisturbed.
        ASSERT_TRUE(Script(std::string("local action = function() ") + action + R"( end
            e, calls = CreatePivot(world), ""
            function add(name)
                e:AddComponent({ name = name, Update = function()
                    calls = calls .. name
                    if name == "b" and action then action() action = nil collectgarbage() end
                end })
                e[name] = nil
            end
            add("a") add("b") add("c")
            world:Update() calls = calls .. " " world:Update()
            e = nil collectgarbage())"));
        EXPECT_EQ(GetLuaGlobal<std::string>("calls"), calls) << action;
    }
}

TEST_F(Components, HearOfCollisionsUntilTheyDecline)
{
    // The top of the floor lies at -1 + 0.5 = -0.5 and the box starts with its underside at 0.2 -
    // 0.5 = -0.3, so it drops by 0.2. Hence the contact height of -0.5 that the hook expects.
    const auto floor = MakeSolid(Vec3(0, -1, 0), Vec3(10, 1, 10)), box = MakeSolid(Vec3(0, 0.2f, 0), Vec3(1), 1);
    SetLuaGlobal("floor", floor);
    SetLuaGlobal("box", box);
    ASSERT_TRUE(Script(R"(
        local c = box:AddComponent({ hits = 0, Collide = function(self, other, position, normal, speed)
            assert(other == floor and math.abs(position.y + 0.5) < 0.1 and math.abs(normal.y) > 0.9 and speed >= 0)
            self.hits = self.hits + 1
            return self.hits < 2
        end })
        for i = 1, 60 do world:Update() end
        assert(c.hits == 2, c.hits))"));
    // The second hit returned false, which stops the calls and also turns off reporting for the
    // entity. A hook assigned later has to turn it on again, here under the name Collision instead
    // of Collide.
    EXPECT_FALSE(box->collisionreporting);
    ASSERT_TRUE(Script("box.components[1].Collision = function() end"));
    EXPECT_TRUE(box->collisionreporting);
}

// Both ways of raising an error in a script must reach C++ as a RuntimeException, with one log
// entry and the Lua stack at its former height. A value left behind by a failure would pile up
// from frame to frame.
TEST_F(Components, AnErrorInAHookIsReportedOnce)
{
    for (const char* body : { "error('broken')", "RuntimeError('broken')" })
    {
        log.Clear();
        ASSERT_TRUE(
            Script(std::string("e = CreatePivot(world) e:AddComponent({ Update = function() ") + body + " end })"));
        const int stack = GetStackSize();
        EXPECT_THROW(world->Update(), RuntimeException);
        EXPECT_EQ(GetStackSize(), stack);
        EXPECT_EQ(log.Count("broken"), 1);
        ASSERT_TRUE(Script("e:ClearComponents() world:Update()"));
    }
}

TEST_F(Components, ComeFromFiles)
{
    const auto folder = std::filesystem::temp_directory_path() / Uuid().c_str();
    std::filesystem::create_directory(folder);
    // The bytes ahead of return {} are the UTF-8 byte order mark, which is no part of Lua's
    // grammar, so loading has to skip it.
    const std::pair<const char*, const char*> files[] = {
        { "My Door.lua", "return { name = 'Gate', Start = function(self) self.open = true end }" },
        { "marked.lua", "\xEF\xBB\xBFreturn {}" },
        { "empty.lua", "" },
        { "number.lua", "return 5" },
        { "syntax.lua", "return {" },
        { "fails.lua", "error('no way')" },
    };
    // Each stream is a temporary that closes at the end of its statement, so the text is written
    // before the script asks for the file.
    for (const auto& [name, text] : files) std::ofstream(folder / name) << text;
    SetLuaGlobal("folder", folder.string() + "/");
    // A missing file, or one that returns no table, gives nil, while a wrong argument or a failing
    // file raises an error. The plain flag of find keeps hyphens in the path from acting as a
    // pattern. One component after all those failures shows that they left nothing behind. The
    // door is requested as "my door.lua" but reports the spelling on disk; false keeps it from
    // starting, whereas its copy does start.
    EXPECT_TRUE(Script(R"(
        local e = CreatePivot(world)
        for _, name in ipairs({ "empty", "number", "missing" }) do assert(e:AddComponent(folder .. name .. ".lua") == nil) end
        assert(select(2, pcall(e.AddComponent, e, folder .. "syntax.lua")):find(folder .. 'syntax.lua"]:1: ', 1, true))
        assert(select(2, pcall(e.AddComponent, e, folder .. "fails.lua")):find(folder .. 'fails.lua"]:1: no way', 1, true))
        for _, wrong in ipairs({ 5, print, true, e.kids }) do assert(not pcall(e.AddComponent, e, wrong)) end
        assert(select(2, pcall(e.AddComponent, e, Misspelt)):find("no matching function"))
        local door = e:AddComponent(folder .. "my door.lua", false)
        assert(#e.components == 1 and not door.open and door.path == folder .. "My Door.lua" and e.gate == door)
        local copy = e:Copy()
        assert(copy.mydoor == copy.gate and copy.gate.open and copy.gate.path == door.path)
        assert(e:AddComponent(folder .. "marked.lua"))
        RegisterComponent("Door", {}))"));
    EXPECT_TRUE(ComponentClasses().contains("Door"));
    // The chunk above is checked with EXPECT, which carries on after a failure, so the folder is
    // removed in that case too.
    std::filesystem::remove_all(folder);
}

TEST_F(Components, ScriptsWireOutputsToInputs)
{
    // Connect() refuses a target that is no component and an output that isn't the component's
    // own. Jam is wired first and fails, yet Open must still get its 2 * 3 = 6. The later Use
    // finds the door disabled, so the sum stays at 6.
    ASSERT_TRUE(Script(R"(
        local e = CreatePivot(world)
        local button = e:AddComponent({ Use = function() end })
        local door = e:AddComponent({ opened = 0, Jam = function() error("dropped") end,
                                      Open = function(self, a, b) self.opened = self.opened + a * b end })
        assert(not button:Connect(button.Use, e, door.Open) and not button:Connect(print, door, door.Open))
        assert(button:Connect(button.Use, door, door.Jam) and button:Connect(button.Use, door, door.Open, { 2, 3 }))
        button:FireOutputs("Use") button:FireOutputs("Nothing")
        door:Disable() button:FireOutputs("Use")
        assert(door.opened == 6))"));
}

// The ring has to stop when a signal returns to where it began. plain->Disable() disables script,
// whose wire calls plain->Disable() again; that call must not fire once more, so the lambda runs
// once per round and fired ends at 2.
TEST_F(Components, ACircleOfWiresEnds)
{
    const auto e = Make();
    const std::shared_ptr<Component> plain = std::make_shared<Component>(), script = e->AddComponent(LuaObject());
    e->AppendComponent(plain);
    int fired = 0;
    for (const WString name : { u"Enable", u"Disable" })
    {
        plain->Connect(name, script, name);
        script->Connect(name, plain, name);
        // In the Disable round this adds a wire to the very output that is firing, so the firing
        // must cope with a list that grows.
        plain->Connect(name, [&] { plain->Connect(u"Disable", [] {}), fired++; });
    }
    plain->Disable();
    EXPECT_FALSE(script->GetEnabled());
    script->Enable();
    EXPECT_TRUE(plain->GetEnabled());
    EXPECT_EQ(fired, 2);
}

TEST_F(Components, NativeOnesRunTheirCallbacks)
{
    // The lambdas below capture nothing, so what they share must be static. Statics are
    // initialised once per process, hence the reset for a repeated run.
    static std::string original, copied;
    original = copied = "";
    static const auto note = [](void* text, const std::string& what) { *static_cast<std::string*>(text) += what; };
    ComponentCallbacks callbacks;
    callbacks.start = [](void* text) { note(text, "start "); };
    callbacks.update = [](void* text) { note(text, "update "); };
    // Needs at least one argument and an int in last place. Method In with { 1, 2 } adds "In2".
    callbacks.callmethod = [](void* text, const char16_t* method, const std::any* args, int count)
    { note(text, WString(method).ToUtf8() + std::to_string(std::any_cast<int>(args[count - 1]))); };

    const auto e = Make();
    // Neither started nor given a copy callback, and disabled before the step, so it adds nothing
    // to either text.
    const auto silent = e->AddComponent(callbacks, &original, false);
    callbacks.copy = [](void*) -> void* { return &copied; };
    const auto native = e->AddComponent(callbacks, &original);
    silent->Disable();
    // The copy of native works on the other text, so its start and update show up in copied while
    // original gets one of each from native itself.
    const auto copy = e->Copy();
    Step();
    silent->Connect(u"Out", native, u"In", { 1, 2 });
    // A disabled component can still fire its outputs.
    EXPECT_EQ(silent->FireOutputs(u"Out"), 1);
    EXPECT_EQ(original, "start update In2");
    EXPECT_EQ(copied, "start update ");
    EXPECT_FALSE(e->HandleCollision(copy, {}, {}, 0) && copy->HandleCollision(e, {}, {}, 0));
}

TEST_F(Components, ListenOnlyWhileTheyHaveAnEntity)
{
    const auto source = std::make_shared<Object>();
    SetLuaGlobal("source", source);
    ASSERT_TRUE(Script(R"(
        e = CreatePivot(world)
        c = e:AddComponent({ ProcessEvent = function(self, event) return event.data ~= 1 end })
        c:Listen(EVENT_WIDGETACTION, source))"));
    // Emit() returns false once a ProcessEvent has returned false, which this hook does for data
    // 1. A true for 1 therefore shows that the hook wasn't asked.
    const auto passes = [&](int data) { return Event(EVENT_WIDGETACTION, source, data).Emit(false); };
    EXPECT_TRUE(passes(0));
    EXPECT_FALSE(passes(1));
    ASSERT_TRUE(Script("c:Disable()"));
    EXPECT_TRUE(passes(1));
    // The global c keeps the component alive while its entity is collected, so it falls silent for
    // want of an entity although it is enabled.
    ASSERT_TRUE(Script("c:Enable() e = nil collectgarbage() assert(c.entity == nil)"));
    EXPECT_TRUE(passes(1));
}

TEST_F(Components, HearNothingOnceTheyAreRemoved)
{
    // Call() counts two paths, the event and the wire from button. The door removes itself inside
    // its own Update, after which both must be dead. Adding it to other runs Start again, which
    // listens and connects anew; more than 2 would mean that the removed one still hears.
    EXPECT_TRUE(Script(R"(
        local source, calls = CreatePivot(world), 0
        local function Count() calls = calls + 1 end
        local e, other = CreatePivot(world), CreatePivot(world)
        local button = other:AddComponent({ Press = function() end })
        local class = { name = "Door", Open = Count, ProcessEvent = Count,
            Start = function(self)
                self:Listen(5000, source)
                button:Connect(button.Press, self, self.Open)
            end,
            Update = function(self)
                self.entity:RemoveComponent("Door")
                self.entity.left = true -- it still knows where it was
            end }
        local door = e:AddComponent(class)
        local function Call() calls = 0 EmitEvent(5000, source) button:FireOutputs("Press") return calls end
        assert(Call() == 2)
        world:Update()
        assert(e.left and #e.components == 0 and Call() == 0)
        other:AddComponent(door) -- a new one with the same fields
        assert(Call() == 2))"));
}

TEST_F(Components, LoadAndSaveTheirProperties)
{
    ASSERT_TRUE(Script(R"(
        e = CreatePivot(world)
        c = e:AddComponent({ path = "Lamp.lua",
            Load = function(self, properties, stream, scene, flags) self.sum = properties.speed + flags end,
            Save = function(self, properties) properties.sum = self.sum properties.path = "forged" end }))"));
    const auto component = GetLuaGlobal<std::shared_ptr<LuaComponent>>("c");
    // Three numbers become a Vec3, while five numbers or mixed values stay a table. The hook adds
    // speed and the flags given to Load(): 2.5 + 4 = 6.5.
    auto stored = quillmere::table::ParseJson(
        R"({ "speed": 2.5, "tint": [1, 2, 3], "many": [1, 2, 3, 4, 5], "mixed": ["a", 1], "text": "x", "enabled": false })");
    ASSERT_TRUE(component->Load(stored, nullptr, nullptr, 4, nullptr));
    EXPECT_TRUE(Script(R"(
        assert(c.sum == 6.5 and c.tint == Vec3(1, 2, 3) and #c.many == 5 and #c.mixed == 2 and c.text == "x")
        assert(not c:GetEnabled()))"));

    // Path and enabled state are written by the component itself, so the hook's "forged" doesn't
    // survive and enabled is stored without the hook's help.
    quillmere::table saved;
    ASSERT_TRUE(component->Save(saved, nullptr, nullptr, 0, nullptr));
    EXPECT_EQ(saved["sum"].number, 6.5);
    EXPECT_EQ(saved["path"].text, "Lamp.lua");
    EXPECT_TRUE(saved["enabled"] == false);

    // Saving from Lua must write into the native table that was passed in: its sum turns from 6.5
    // into 1 + 2 = 3.
    SetLuaGlobal("saved", saved);
    EXPECT_TRUE(Script(R"(
        assert(c:Load({ speed = 1, enabled = true }, nil, nil, 2, nil) and c:GetEnabled())
        assert(c:Save(saved, nil, nil, 0, nil) and saved.sum == 3))"));
}

TEST_F(Components, NativeValuesBecomeScriptValues)
{
    const std::pair<std::any, const char*> cases[] = {
        { 5u, "math.type(v) == 'integer'" }, { 'x', "v == 'x'" },
        { WString(u"é"), "v == 'é'" },       { Vec2(1, 2), "v.y == 2" },
        { Make(), "v.position == Vec3(0)" }, { std::vector<int>(), "v == nil" },
    };
    lua_State* L = GetLuaState();
    for (const auto& [value, condition] : cases)
    {
        // Leaves one value on the Lua stack, which lua_setglobal() pops. That holds for an
        // unsupported type as well, which has to arrive as nil.
        LuaComponent::ConvertProperty(L, value);
        lua_setglobal(L, "v");
        EXPECT_TRUE(Script(std::string("assert(") + condition + ")")) << condition;
    }
}

TEST_F(Tweens, EndOnTheirExactValuesWithOneEvent)
{
    const auto e = Make();
    const Vec4 target(0.1f, 0.7f, 0.3f, 0.9f);
    const auto tween = CreateTween(e, 1000, TWEEN_COLOR, target);
    tween->AddProperty(TWEEN_EMISSIONCOLOR, Vec3(3, 1, 1));
    int ends = 0;
    ListenEvent(EVENT_TWEENEND, tween, [&] { ends++; });
    // Moving both times back ages the tween by that many milliseconds and keeps its length.
    const auto pass = [&](int milliseconds)
    {
        tween->starttime -= milliseconds;
        tween->endtime -= milliseconds;
        tween->Update();
    };

    // Half way from a start at 1: (1 + 0.1) / 2 = 0.55 for red, and (1 + 3) / 2 = 2 for the
    // emission.
    pass(500);
    EXPECT_TRUE(Near(e->GetColor().xyz(), Vec3(0.55f, 0.85f, 0.65f)));
    EXPECT_TRUE(Near(e->GetEmissionColor(), Vec3(2, 1, 1)));
    pass(499);
    EXPECT_EQ(ends, 0);
    // The first pass overshoots the end, the second comes after it. The color must equal the
    // target without rounding, and no second event may follow.
    pass(30);
    pass(30);
    EXPECT_EQ(e->GetColor(), target);
    EXPECT_EQ(ends, 1);
    // Clears the first tween's end event out of the queue that is read below.
    FlushEvents();

    // Who waits hears of the end too, once, also when only the tween has held the entity.
    const auto last = CreateTween(Make(), 0, TWEEN_COLOR, target);
    last->starttime--;
    for (int i = 0; i < 2; i++) last->Update();
    std::vector<std::shared_ptr<Object>> ended;
    while (PeekEvent())
        if (const Event event = WaitEvent(); event.id == EVENT_TWEENEND) ended.push_back(event.source);
    EXPECT_EQ(ended, std::vector<std::shared_ptr<Object>>{ last });

    EXPECT_EQ(CreateTween(world, 1, TWEEN_COLOR, target), nullptr);
    EXPECT_EQ(log.Count("Error: Object must be an entity"), 1);
}

TEST_F(Tweens, GoOnTowardsTheNewestTargetFromWhereTheColorIs)
{
    const auto e = Make();
    const auto first = CreateTween(e, 1000, TWEEN_COLOR, Vec4(0, 0, 0, 1));
    const auto pass = [&](int milliseconds)
    {
        // Walks a copy, so an update that takes a finished tween off the world's list can't upset
        // the loop.
        for (const auto& tween : std::vector(world->tweens))
        {
            tween->starttime -= milliseconds;
            tween->endtime -= milliseconds;
            tween->Update();
        }
        return e->GetColor().x;
    };
    int ends = 0;
    ListenEvent(EVENT_TWEENEND, first, [&] { ends++; });

    // Red falls from 1 to 0 in 1000, so 400 gives 0.6. The new target of 1.2 starts from there
    // over the remaining 600: pass(0) shows no jump, and 300 more is half way, 0.9.
    EXPECT_NEAR(pass(400), 0.6, 0.01);
    first->AddProperty(TWEEN_COLOR, Vec4(1.2f, 0, 0, 1)); // in what is left of the span
    EXPECT_NEAR(pass(0), 0.6, 0.01);
    EXPECT_NEAR(pass(300), 0.9, 0.01);

    // The newer tween takes over at 0.9, so 50 of its 100 give 0.5. When it has ended, the older
    // one stands at 810 of 1000 and must leave the color at 0.1. It still runs out its time: 910
    // brings no event, 1010 brings one.
    CreateTween(e, 100, TWEEN_COLOR, Vec4(0.1f, 0, 0, 1));
    CreateTween(Make(), 100, TWEEN_COLOR, Vec4(1, 1, 1, 1)); // which is no concern of the first one's
    EXPECT_NEAR(pass(50), 0.5, 0.01);
    EXPECT_EQ(pass(60), 0.1f);
    EXPECT_EQ(pass(100), 0.1f);
    EXPECT_EQ(ends, 0);
    EXPECT_EQ(pass(100), 0.1f);
    EXPECT_EQ(ends, 1);
}

}
