/*
 * Runs Lua snippets and native code against objects, events and timers, and compares what they
 * print or return. GetOutput catches the lines of one snippet, so the expected lists show the
 * order in which hooks and listeners ran. The tests that read the event queue flush it first, as
 * it is shared. Script listeners use ids such as 7001 or 7202, so that one test does not hear the
 * events of another.
 */
#include "Core/Asset.h"
#include "Core/Event.h"
#include "Core/Thread.h"
#include "Core/Timer.h"
#include "Tests/Support/PrintLog.h"
#include "Tests/Support/Script.h"
#include "Scripting/VirtualMachine.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>

using namespace Corvane;

namespace
{

/// What a script prints.
std::vector<std::string> GetOutput(const char* code)
{
    const PrintLog log;
    ExecuteString(code);
    return log.GetLines();
}

using Lines = std::vector<std::string>;

}

TEST(ObjectScript, FieldsAndHooks)
{
    // The interval of 1000000 ms keeps the timer from ticking meanwhile. The length counts all
    // three fields, while debug leaves out the function and the name with an underscore. The error
    // is printed with its script line, 11 as the text starts with an empty line, and the third
    // hook still runs.
    EXPECT_EQ(GetOutput(R"(
        local timer = CreateTimer(1000000)
        Print(tostring(timer.note) .. #timer)
        timer.note, timer._hidden, timer.call = 3, 4, function() end
        local fields = {}
        for key, value in pairs(timer.debug) do fields[#fields + 1] = key .. "=" .. tostring(value) end
        Print(#timer .. " " .. timer.note .. " " .. type(timer.call) .. " " .. table.concat(fields, ","))
        Print(tostring(Object(timer) == timer) .. tostring(CreateTimer(1000000) == timer) .. tostring(Object(nil)))

        timer:AddHook(HOOK_UPDATE, function(...) Print("first " .. select("#", ...)) end)
        timer:AddHook(HOOK_UPDATE, function() error("dropped") end)
        timer:AddHook(HOOK_UPDATE, function(extra) Print("third " .. extra) end, "x")
        timer:AddHook(HOOK_RENDER, function() Print("never") end)
        timer:CallHooks(HOOK_UPDATE)
    )"),
              (Lines{ "nil0", "3 3 function note=3", "truefalsenil", "first 0", "Error: [string \"...\"]:11: dropped",
                      "third x" }));
}

TEST(ObjectScript, NativeHooks)
{
    static std::string calls;
    const auto object = std::make_shared<Object>();
    auto extra = std::make_shared<Object>();
    const auto hook = [](std::shared_ptr<Object> object, std::shared_ptr<Object> extra)
    {
        calls += extra ? 'e' : '-';
        object->AddHook(HOOK_UPDATE, [](std::shared_ptr<Object>, std::shared_ptr<Object>) { calls += 'n'; });
    };
    object->CallHooks(HOOK_UPDATE);
    object->AddHook(HOOK_UPDATE, nullptr);
    object->AddHook(HOOK_UPDATE, hook, extra);
    object->AddHook(HOOK_UPDATE, hook);
    object->CallHooks(HOOK_UPDATE);
    EXPECT_EQ(calls, "e-") << "hooks that a hook adds wait for the next call";
    // Hooks do not keep their extra object alive, and a hook whose extra is gone is skipped. The
    // second call thus adds one '-' from the hook without extra and 'nn' from the two hooks added
    // during the first.
    extra = nullptr;
    object->CallHooks(HOOK_UPDATE);
    EXPECT_EQ(calls, "e--nn");
}

TEST(EventScript, ListenersAndQueue)
{
    FlushEvents();
    // The listener added last hears an event first. For "stop" it returns false, so the older one
    // hears nothing, EmitEvent gives false and the queue stays empty. The second event passes
    // both, as returning nothing counts as consent. WaitEvent still gives 6, not 99: the listener
    // changed only its own copy.
    EXPECT_EQ(GetOutput(R"(
        local source = CreateTimer(1000000)
        ListenEvent(7001, nil, function(event) Print("older") end)
        ListenEvent(7001, source, function(event, extra)
            Print("newer " .. event.data .. extra .. event.text)
            event.data = 99
            return event.text ~= "stop"
        end, "!")
        Print(tostring(EmitEvent(7001, source, 5, 0, 0, 0, 0, nil, "stop")) .. tostring(PeekEvent()))
        Print(tostring(EmitEvent(Event(7001, source, 6))) .. tostring(PeekEvent()))
        Print(WaitEvent().data)
    )"),
              (Lines{ "newer 5!stop", "falsefalse", "newer 6!", "older", "truetrue", "6" }));
}

TEST(EventScript, AnErrorInAListenerAsksOnceForEachPlace)
{
    const std::filesystem::path standin = getenv("STAND_IN"), log = standin / "zenity.log";
    // The old log goes first, so that the boxes are counted from zero.
    std::filesystem::remove(log);
    FlushEvents();
    const PrintLog prints;
    // Events 1 and 2 fail in error, 3 and 4 in PeekByte: four errors at two places, hence two
    // boxes. The older listener must still count all four, and EmitEvent must still return true.
    EXPECT_TRUE(RunLua(R"(
        local heard = 0
        ListenEvent(7202, nil, function() heard = heard + 1 end)
        ListenEvent(7202, nil, function(event)
            if event.data > 2 then CreateBuffer(1):PeekByte(event.data) end -- the engine's own error
            error("broken " .. event.data)
        end)
        for i = 1, 4 do assert(EmitEvent(7202, nil, i)) end
        assert(heard == 4)
    )"));
    EXPECT_EQ(prints.Count("broken 2"), 1) << "each time a line";
    const auto countboxes = [&]
    {
        std::ifstream file(log);
        const std::string text(std::istreambuf_iterator<char>(file), {});
        int count = 0;
        for (size_t place = 0; (place = text.find("Shall the script go on?", place)) != text.npos; ++place) ++count;
        return count;
    };
    EXPECT_EQ(countboxes(), 2);

    // The temporary stream closes with this statement, so the answer is written before the script
    // asks.
    std::ofstream(standin / "zenity.sh") << "echo No; exit 1";
    // pcall must not catch the end of the script, or reached would be set. Globals outlive the
    // run, so the next RunLua can check it.
    EXPECT_FALSE(RunLua(R"(
        ListenEvent(7203, nil, function() error("broken") end)
        ListenEvent(7204, nil, function() EmitEvent(7203) end)
        pcall(EmitEvent, 7204)
        reached = true
    )")) << "the user ends it, whatever it was doing";
    std::filesystem::remove(standin / "zenity.sh");
    EXPECT_EQ(countboxes(), 3);
    EXPECT_TRUE(RunLua("assert(not reached)"));
    FlushEvents();
}

/// Scripts count items from 1, the engine from 0.
TEST(EventScript, ItemsCountFromOne)
{
    FlushEvents();
    const struct
    {
        EventId id;
        // What the script passes to EmitEvent, what a native listener sees and what the script
        // reads back. EVENT_WIDGETSELECT is shifted both ways, 3 to 2 to 3, EVENT_WIDGETDESELECT
        // only on the way back, 5 to 6, and a given 0 does not become -1.
        int given, emitted, received;
    } cases[] = {
        { EVENT_WIDGETACTION, 5, 4, 4 }, { EVENT_WIDGETACTION, 1, 0, 0 }, { EVENT_WIDGETACTION, 0, 0, 0 },
        { EVENT_WIDGETSELECT, 3, 2, 3 }, { EVENT_WIDGETMENU, 3, 2, 2 },   { EVENT_WIDGETDESELECT, 5, 5, 6 },
        { EVENT_KEYDOWN, 3, 3, 3 },
    };
    for (const auto& test : cases)
    {
        int emitted = -1;
        // The listener outlasts this pass, but emitted does not. Once living is gone, alive has
        // expired and the old listener leaves the dead variable alone.
        const auto living = std::make_shared<Object>();
        AddListener(test.id, nullptr,
                    [&, alive = std::weak_ptr(living)](const Event& event)
                    {
                        if (!alive.expired()) emitted = event.data;
                        return true;
                    });
        const std::string code = "EmitEvent(" + std::to_string(test.id) + ", nil, " + std::to_string(test.given) +
                                 ") Print(WaitEvent().data)";
        EXPECT_EQ(GetOutput(code.c_str()), Lines{ std::to_string(test.received) }) << code;
        EXPECT_EQ(emitted, test.emitted) << code;
    }
}

TEST(EventScript, Record)
{
    // In "true445" the numbers are the id, position.y and size.x, so writing to a part of
    // event.size reaches the event itself.
    EXPECT_EQ(GetOutput(R"(
        local event = Event(EVENT_QUIT, nil)
        Print(event.data .. event.position.x .. event.size.y .. tostring(event.extra) .. event.text)
        event.text = "caf\u{e9} \u{1F600}"
        event.position = iVec2(3, 4)
        event.size.x = 5
        local debug = event.debug
        Print(tostring(event.text == "caf\u{e9} \u{1F600}") .. debug.id .. debug.position.y .. debug.size.x)
        event = Event(1, CreateTimer(1000000), 2, iVec2(3, 4), iVec2(5, 6), event.source, "text")
        Print(event.data .. event.position.x .. event.size.y .. event.text)
        Print(tostring(pcall(Event, 1)) .. tostring(pcall(EmitEvent, 1, nil, 2, 3)))
    )"),
              (Lines{ "000nil", "true445", "236text", "falsefalse" }));
}

TEST(EventScript, EventsOfOtherThreadsArriveWithTheNextWait)
{
    FlushEvents();
    ExecuteString("ListenEvent(7003, nil, function(event) Print('heard ' .. event.data) return event.data ~= 1 end)");
    const PrintLog log;
    CreateThread(
        []
        {
            EmitEvent(static_cast<EventId>(7003), nullptr, 1);
            EmitEvent(static_cast<EventId>(7003), nullptr, 2);
        })
        ->Wait();
    // The thread has ended, yet no listener has run: they are not called before WaitEvent. The one
    // above returns false for 1, so the wait goes on to 2.
    EXPECT_EQ(log.GetLines(), Lines());
    EXPECT_EQ(WaitEvent().data, 2);
    EXPECT_EQ(log.GetLines(), (Lines{ "heard 1", "heard 2" }));
}

TEST(TimerScript, TicksAndStops)
{
    FlushEvents();
    // The sleep is longer than one interval, so a timer that went on after Stop would leave a tick
    // to be seen.
    EXPECT_EQ(GetOutput(R"(
        local timer = CreateTimer(10)
        for i = 1, 3 do
            local event = WaitEvent()
            Print(event.data .. tostring(event.id == EVENT_TIMERTICK) .. tostring(event.source == timer))
        end
        timer:Stop()
        Sleep(15)
        Print(PeekEvent())
    )"),
              (Lines{ "1truetrue", "2truetrue", "3truetrue", "false" }));
}
