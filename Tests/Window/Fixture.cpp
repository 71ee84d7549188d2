/*
 * Records window events as short lines of text and gives tests a way to wait for a condition.
 * Events empties the queue and has Describe write the events that the table names, so a test
 * compares what came since its last call.
 */
#include "Tests/Window/Fixture.h"

#include "Files/System.h"
#include "Platform/WindowSystem.h"

#include <cstdlib>
#include <map>
#include <set>

using namespace Corvane;

namespace
{

const std::map<int, const char*> names = {
    { EVENT_WINDOWCLOSE, "close" },
    { EVENT_WINDOWSIZE, "size" },
    { EVENT_QUIT, "quit" },
    { EVENT_MOUSEMOVE, "mousemove" },
    { EVENT_MOUSEUP, "mouseup" },
    { EVENT_MOUSEDOWN, "mousedown" },
    { EVENT_KEYUP, "keyup" },
    { EVENT_KEYDOWN, "keydown" },
    { EVENT_WINDOWMOVE, "move" },
    { EVENT_MOUSEWHEEL, "wheel" },
    { EVENT_KEYCHAR, "keychar" },
    { EVENT_DOUBLECLICK, "doubleclick" },
    { EVENT_TRIPLECLICK, "tripleclick" },
    { EVENT_MOUSELEAVE, "mouseleave" },
    { EVENT_DROPFILE, "dropfile" },
    { EVENT_SMOOTHSCROLL, "smoothscroll" },
    { EVENT_COPYDATA, "copydata" },
    { EVENT_WINDOWSELECT, "select" },
    { EVENT_WINDOWDESELECT, "deselect" },
    { EVENT_KEYREPEAT, "keyrepeat" },
    { EVENT_WINDOWFRAMEACTION, "frameaction" },
    { EVENT_WINDOWSIZEMOVEEND, "sizemoveend" },
    { EVENT_WINDOWDPICHANGED, "dpichanged" },
};

// Zero and empty parts are left out, so an event at 0,0 has no "at". The id must be in names, or
// at() throws; Events checks that first.
std::string Describe(const Event& event)
{
    std::string text;
    if (const auto window = std::dynamic_pointer_cast<Window>(event.source); window && !window->GetText().empty())
        text = window->GetText().ToUtf8() + ": ";
    text += names.at(event.id);
    if (event.data) text += " " + std::to_string(event.data);
    if (event.position != iVec2())
        text += " at " + std::to_string(event.position.x) + "," + std::to_string(event.position.y);
    if (event.size != iVec2()) text += " of " + std::to_string(event.size.x) + "x" + std::to_string(event.size.y);
    if (!event.text.empty()) text += " " + event.text.ToUtf8();
    return text;
}

}

void WindowTest::TearDown()
{
    // The pointer would otherwise stay where this test left it, and the flush keeps the move
    // itself from the next test.
    Input::Move(0, 0);
    FlushEvents();
}

std::shared_ptr<Window> WindowTest::Open(int style, int x, int y, int width, int height)
{
    auto window = CreateWindow(u"", x, y, width, height, std::shared_ptr<Display>(), style);
    EXPECT_TRUE(window);
    // Throws away what opening the window caused, so a test starts with an empty log.
    Events();
    return window;
}

WindowTest::Log WindowTest::Events(bool moves)
{
    Log log;
    // Looks first, so that WaitEvent finds an event there and needn't wait for one.
    while (PeekEvent())
    {
        const Event event = WaitEvent();
        if (names.contains(event.id) && (moves || event.id != EVENT_MOUSEMOVE)) log.push_back(Describe(event));
    }
    return log;
}

bool WindowTest::WaitFor(const std::function<bool()>& condition)
{
    for (const uint64_t end = Millisecs() + 10000; Millisecs() < end; Sleep(1))
    {
        // Messages are handled before each look at the condition, which may depend on them.
        Platform::PumpAll();
        if (condition()) return true;
    }
    return false;
}

void AddMode(const std::string& name, const std::string& timing)
{
    const std::string command = "xrandr --newmode " + name + " " + timing + " && xrandr --addmode screen " + name;
    static std::set<std::string> added;
    // A name is added once in the process, so a repeated test doesn't ask xrandr for a mode that
    // exists.
    if (!added.insert(name).second) return;
    // On failure this leaves AddMode alone; the calling test goes on.
    ASSERT_EQ(std::system(command.c_str()), 0);
}
