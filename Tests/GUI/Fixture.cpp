/*
 * Runs GUI tests against a real window. GuiTest opens the window and its interface before a test
 * and drops them after it; Probe is a widget that notes the events it gets in the test's log and
 * hands them on to Widget. Settle works off the waiting events, and WaitFor and Log call it first
 * so that they see a settled state.
 */
#include "Tests/GUI/Fixture.h"

#include "Files/System.h"
#include "Platform/Canvas.h"

using namespace Corvane;

// The answer is called after the log entry, so a test can act in the middle of an event. Both are
// optional.
void Probe::Note(const std::string& what)
{
    if (log) log->push_back(text.ToUtf8() + " " + what);
    if (answer) answer(what);
}

void Probe::Note(const std::string& what, int x, int y)
{
    Note(what + " " + std::to_string(x) + "," + std::to_string(y));
}

void Probe::Draw(int, int, int, int)
{
    ++draws;
    // Without this the blocks of earlier drawings would pile up.
    blocks.clear();
    AddBlock(iVec2(0, 0), size, color[WIDGETCOLOR_BACKGROUND]);
}

void Probe::MouseEnter(int x, int y)
{
    Note("enter");
    Widget::MouseEnter(x, y);
}

void Probe::MouseLeave(int x, int y)
{
    Note("leave");
    Widget::MouseLeave(x, y);
}

void Probe::MouseMove(int x, int y)
{
    if (moves) Note("move", x, y);
    Widget::MouseMove(x, y);
}

void Probe::MouseDown(int button, int x, int y)
{
    Note("down " + std::to_string(button), x, y);
    Widget::MouseDown(button, x, y);
}

void Probe::MouseUp(int button, int x, int y)
{
    Note("up " + std::to_string(button), x, y);
    Widget::MouseUp(button, x, y);
}

void Probe::MouseWheel(int delta, int x, int y)
{
    Note("wheel " + std::to_string(delta), x, y);
    Widget::MouseWheel(delta, x, y);
}

bool Probe::KeyDown(int key)
{
    Note("key " + std::to_string(key));
    // Widget handles the key first; usesup just changes the answer.
    return Widget::KeyDown(key) || usesup;
}

void Probe::KeyUp(int key)
{
    Note("keyup " + std::to_string(key));
    Widget::KeyUp(key);
}

void Probe::KeyChar(int character)
{
    Note("char " + std::to_string(character));
    Widget::KeyChar(character);
}

bool Probe::Press(int kind, const char* what)
{
    if (!(style & kind) || GetDisabled()) return false;
    Note(what);
    return true;
}

void GuiTest::SetUp()
{
    Platform::SetMenuFont({ .family = "DejaVu Sans", .file = {}, .pixels = 12 });
    Input::Move(0, 0);
    window = CreateWindow(u"", X, Y, WIDTH, HEIGHT, std::shared_ptr<Display>(), WINDOW_TITLEBAR);
    gui = CreateInterface(window);
    ASSERT_TRUE(gui);
    Settle();
}

void GuiTest::TearDown()
{
    // The interface is released before its window, and events left over must not reach the next
    // test.
    gui = nullptr;
    window = nullptr;
    FlushEvents();
}

std::shared_ptr<Probe> GuiTest::Add(const char* name, int x, int y, int width, int height,
                                    const std::shared_ptr<Widget>& parent, int style)
{
    const auto probe = std::make_shared<Probe>();
    EXPECT_TRUE(probe->Initialize(name, x, y, width, height, parent ? parent : gui->background, style));
    probe->log = &log;
    probe->Redraw();
    return probe;
}

// Waits only after a peek has found an event, so an empty queue does not block it.
void GuiTest::Settle()
{
    while (PeekEvent()) WaitEvent();
}

// Tries about once a millisecond for ten seconds, then gives up with false.
bool GuiTest::WaitFor(const std::function<bool()>& condition)
{
    for (const uint64_t end = Millisecs() + 10000; Millisecs() < end; Sleep(1))
    {
        Settle();
        if (condition()) return true;
    }
    return false;
}

GuiTest::Lines GuiTest::Log()
{
    Settle();
    return std::exchange(log, {});
}
