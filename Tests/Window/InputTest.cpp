/*
 * Checks how mouse, keyboard, timers, message boxes and messages from outside reach a window.
 * Simulated input goes in, and the tests look at two ways out: the events, read as text from
 * Events() or one by one with PeekEvent() and WaitEvent(), and direct questions such as KeyDown()
 * and GetMousePosition(). The questions can see input that has not yet been handled as an event.
 * Plain Events() leaves mouse moves out of the log; Events(true) includes them.
 */
#include "Tests/Window/Fixture.h"

#include "Core/Timer.h"
#include "Files/Buffer.h"
#include "Files/Dialogs.h"
#include "Platform/WindowSystem.h"

#include <gmock/gmock.h>

#include <filesystem>
#include <fstream>
#include <sstream>

using namespace Corvane;

namespace
{

class InputTest : public WindowTest
{
};

}

TEST_F(InputTest, TellsEachInputInOrder)
{
    struct Case
    {
        const char* name;
        std::function<void()> act;
        Log expected;
    };
    // The cases share one window and one mouse position, so each has to release what it presses. A
    // wheel step is told three times: as a smooth scroll without a place, the same with a place,
    // and a whole step. Control with C or Z still makes a character, 3 or 26, but Control with A
    // or a digit makes none.
    const Case cases[] = {
        { "one click", [] { Input::Click(); }, { "mousedown 1 at 30,40", "mouseup 1 at 30,40" } },
        { "other buttons",
          []
          {
              for (int button : { 2, 4, 5, 6 }) Input::Click(button);
          },
          { "mousedown 2 at 30,40", "mouseup 2 at 30,40", "mousedown 4 at 30,40", "mouseup 4 at 30,40",
            "mousedown 5 at 30,40", "mouseup 5 at 30,40", "mousedown 6 at 30,40", "mouseup 6 at 30,40" } },
        { "wheel towards the user",
          [] { Input::Wheel(1); },
          { "smoothscroll 100", "smoothscroll 100 at 30,40", "wheel 1 at 30,40" } },
        { "wheel away from the user",
          [] { Input::Wheel(-1); },
          { "smoothscroll -100", "smoothscroll -100 at 30,40", "wheel -1 at 30,40" } },
        { "letter", [] { Input::Key(KEY_A); }, { "keydown 65", "keychar 97", "keyup 65" } },
        { "capital letter",
          [] { Input::Key(KEY_SHIFT, KEY_A); },
          { "keydown 16", "keydown 65", "keychar 65", "keyup 65", "keyup 16" } },
        { "copy",
          [] { Input::Key(KEY_CONTROL, KEY_C); },
          { "keydown 17", "keydown 67", "keychar 3", "keyup 67", "keyup 17" } },
        { "undo",
          [] { Input::Key(KEY_CONTROL, KEY_Z); },
          { "keydown 17", "keydown 90", "keychar 26", "keyup 90", "keyup 17" } },
        { "select all is no text",
          [] { Input::Key(KEY_CONTROL, KEY_A); },
          { "keydown 17", "keydown 65", "keyup 65", "keyup 17" } },
        { "no hot key is text",
          [] { Input::Key(KEY_CONTROL, KEY_D1); },
          { "keydown 17", "keydown 49", "keyup 49", "keyup 17" } },
        { "backspace", [] { Input::Key(KEY_BACKSPACE); }, { "keydown 8", "keychar 8", "keyup 8" } },
        { "delete", [] { Input::Key(KEY_DELETE); }, { "keydown 46", "keyup 46" } },
        { "enter", [] { Input::Key(KEY_ENTER); }, { "keydown 13", "keyup 13" } },
        { "tab", [] { Input::Key(KEY_TAB); }, { "keydown 9", "keyup 9" } },
        { "escape", [] { Input::Key(KEY_ESCAPE); }, { "keydown 27", "keyup 27" } },
        { "alt", [] { Input::Key(KEY_ALT); }, { "keydown 18", "keyup 18" } },
    };
    const auto window = Open();
    // Entering the window has events of its own, which are thrown away so that the first case sees
    // just its input.
    Input::Move(X + 30, Y + 40);
    Events();
    for (const Case& c : cases)
    {
        c.act();
        EXPECT_EQ(Events(), c.expected) << c.name;
    }
}

TEST_F(InputTest, CountsClicksAtOneSpot)
{
    const auto window = Open();
    Input::Move(X + 5, Y + 6);
    Events();
    // The second click adds a double click between press and release, the third a triple click,
    // and the fourth is a double click again. The plain mousedown is told in each case.
    for (int i = 0; i < 4; ++i) Input::Click();
    EXPECT_EQ(Events(), Log({ "mousedown 1 at 5,6", "mouseup 1 at 5,6",                         //
                              "mousedown 1 at 5,6", "doubleclick 1 at 5,6", "mouseup 1 at 5,6", //
                              "mousedown 1 at 5,6", "tripleclick 1 at 5,6", "mouseup 1 at 5,6", //
                              "mousedown 1 at 5,6", "doubleclick 1 at 5,6", "mouseup 1 at 5,6" }));
}

TEST_F(InputTest, TellsMovesThatTheProgramHasSeenItself)
{
    const auto window = Open();
    Input::Move(X + 10, Y + 10);
    // Asking for the position already takes in the move, yet the event must still arrive
    // afterwards.
    EXPECT_EQ(window->GetMousePosition(), iVec3(10, 10, 0));
    EXPECT_EQ(Events(true), Log({ "mousemove at 10,10" }));
}

TEST_F(InputTest, KeepsTheMouseWhileAButtonIsDown)
{
    const auto window = Open();
    Input::Move(X + 10, Y + 10);
    Events();
    // The held button keeps the mouse with the window, so places outside it are told as negative
    // coordinates. The mouseleave waits for the release and is followed by one more move at the
    // same place.
    Input::Press();
    Input::Move(X - 20, Y - 30);
    Input::Move(X - 20, Y - 30); // the same place is no news
    Input::Release();
    EXPECT_EQ(Events(true), Log({ "mousedown 1 at 10,10", "mousemove at -20,-30", "mouseup 1 at -20,-30", "mouseleave",
                                  "mousemove at -20,-30" }));
}

TEST_F(InputTest, RemembersWhatIsHeldAndWhatWasHit)
{
    const auto window = Open();
    Input::Move(X + 10, Y + 10);
    Input::KeyDown(KEY_W);
    Input::Press();
    // The left mouse button can also be asked for as a key. The first KeyHit uses the hit up, so
    // the second one is false.
    for (int key : { int(KEY_W), int(KEY_LBUTTON) })
    {
        EXPECT_TRUE(window->KeyDown(key)) << key;
        EXPECT_TRUE(window->KeyHit(key)) << key;
        EXPECT_FALSE(window->KeyHit(key)) << key;
    }
    EXPECT_TRUE(window->MouseDown(MOUSE_LEFT));
    // Still true although KeyHit has used up its own hit for this button: the two records are
    // separate.
    EXPECT_TRUE(window->MouseHit(MOUSE_LEFT));
    EXPECT_FALSE(window->MouseHit(MOUSE_LEFT));

    Input::Release();
    Input::KeyUp(KEY_W);
    EXPECT_FALSE(window->KeyDown(KEY_W) || window->KeyDown(KEY_LBUTTON) || window->MouseDown(MOUSE_LEFT));

    // Numbers that were not pressed or lie far outside the range, negative ones included, have to
    // answer false.
    for (int number : { -1, 3, 7, 256, 1 << 30, std::numeric_limits<int>::min() })
        EXPECT_FALSE(window->KeyDown(number) || window->KeyHit(number) || window->MouseDown(number) ||
                     window->MouseHit(number))
            << number;
}

TEST_F(InputTest, RepeatsAHeldKey)
{
    // Repeats start after 50 ms and come 50 times a second, so the test need not wait for the
    // usual delay.
    ASSERT_EQ(std::system("xset r rate 50 50"), 0);
    const auto window = Open();
    Events();
    Input::KeyDown(KEY_LEFT);
    Log events;
    ASSERT_TRUE(WaitFor(
        [&]
        {
            // Each call empties the queue, so the pieces are joined until the press and two
            // repeats are there.
            for (const std::string& event : Events()) events.push_back(event);
            return events.size() >= 3;
        }));
    Input::KeyUp(KEY_LEFT);
    // Timing decides how many repeats came in before the release; the surplus is cut off.
    events.resize(3);
    EXPECT_EQ(events, Log({ "keydown 37", "keyrepeat 37", "keyrepeat 37" }));
    // The repeats add no hits: one press can be asked for once.
    EXPECT_TRUE(window->KeyHit(KEY_LEFT));
    EXPECT_FALSE(window->KeyHit(KEY_LEFT));
}

TEST_F(InputTest, SumsTheMotionOfTheMouse)
{
    const auto window = Open();
    Input::Move(X + 10, Y + 10);
    // Asking and flushing here leave the way into the window out of the sum that follows.
    window->GetMouseAxis();
    window->FlushMouse();
    Input::Move(X + 30, Y + 5);
    Input::Wheel(2);
    // The motion is divided by 10, the wheel is not: (30 - 10) / 10 = 2, (5 - 10) / 10 = -0.5, and
    // 2 steps stay 2.
    const Vec3 axis = window->GetMouseAxis(10);
    EXPECT_FLOAT_EQ(axis.x, 2);
    EXPECT_FLOAT_EQ(axis.y, -0.5f);
    EXPECT_FLOAT_EQ(axis.z, 2);
    // A divisor of 0 leaves the motion undivided. It is 20 again because the earlier question did
    // not reset the sum.
    EXPECT_EQ(window->GetMouseAxis(0).x, 20);
    EXPECT_EQ(window->GetMousePosition(), iVec3(30, 5, 2));

    // Moves the mouse but keeps the wheel count in the third value.
    window->SetMousePosition(7, 8);
    EXPECT_EQ(window->GetMousePosition(), iVec3(7, 8, 2));
}

TEST_F(InputTest, TypesTextOutsideTheBasicPlaneAsTwoUnits)
{
    const auto window = Open();
    // The first text is one unit, 233. The second is a surrogate pair, so two characters are
    // expected, 55357 and 56832.
    for (const char16_t* text : { u"\u00e9", u"\U0001F600" })
    {
        Events();
        Input::Type(text);
        Log expected;
        for (const char16_t unit : std::u16string(text)) expected.push_back("keychar " + std::to_string(unit));
        const Log events = Events();
        // The units have to stand next to each other in this order; other key events may come
        // before or after them.
        EXPECT_TRUE(std::search(events.begin(), events.end(), expected.begin(), expected.end()) != events.end());
    }
}

TEST_F(InputTest, DisabledWindowHearsNothing)
{
    const auto window = Open();
    Input::Move(X + 30, Y + 40);
    Events();
    window->Disable();
    Input::Click();
    Input::Key(KEY_A);
    EXPECT_EQ(Events(), Log());
    // What came while the window was disabled is lost, not kept for later: just the new click is
    // told.
    window->Enable();
    Input::Click(2);
    EXPECT_EQ(Events(), Log({ "mousedown 2 at 30,40", "mouseup 2 at 30,40" }));
}

TEST_F(InputTest, AMouseThatGoesOnMovingKeepsNobodyFromTheNextFrame)
{
    const auto window = Open();
    int moves = 0;
    const auto moveon = [&]
    {
        // Each handled move causes the next one, and the limit ends the chain if the queue should
        // never run dry.
        if (++moves < 100) Input::Move(X + moves, Y + 5);
    };
    ListenEvent(EVENT_MOUSEMOVE, window, moveon);
    moveon();
    for (int frame = 1; frame < 4; ++frame)
    {
        iVec2 position;
        // One frame must see exactly one move. In frame 1 the event at 1,5 is handled, the
        // listener moves the mouse to 2,5 and counts 2, and PeekEvent() still has to say no.
        while (PeekEvent())
            if (const Event event = WaitEvent(); event.id == EVENT_MOUSEMOVE) position = event.position;
        EXPECT_EQ(position, iVec2(frame, 5));
        EXPECT_EQ(moves, frame + 1);
    }
    // If each of these 26 questions handled a move, the count would go from 4 to 30.
    for (int key = KEY_A; key <= KEY_Z; ++key) window->KeyDown(key);
    EXPECT_LT(moves, 20);
    const int before = moves;
    for (int x = 200; x < 204; ++x)
    {
        Input::Move(X + x, Y + 5);
        // Pumped in this way, moves must not reach the listener, so the count stands still.
        Platform::PumpAll(Platform::InputUse::WITHOUT_MOTION);
    }
    EXPECT_EQ(moves, before);
    // The next call of the listener counts 101 and moves the mouse no more.
    moves = 100;
}

TEST_F(InputTest, OnlyPaintsWhileABoxIsOpen)
{
    const auto window = Open();
    static int paints;
    paints = 0;
    ListenEvent(EVENT_WINDOWPAINT, window, [] { ++paints; });
    const std::filesystem::path standin = getenv("STAND_IN");
    // Makes the box last a tenth of a second, long enough for the window to be painted meanwhile.
    std::ofstream(standin / "zenity.sh") << "sleep 0.1";
    Input::Click(X + 5, Y + 5);
    window->Invalidate(0, 0, 10, 10);
    Notify(u"wait");
    std::filesystem::remove(standin / "zenity.sh");
    EXPECT_EQ(paints, 1);
    // The click that was waiting when the box opened has been dropped, while the paint was carried
    // out.
    EXPECT_EQ(Events(), Log());

    std::stringstream arguments;
    arguments << std::ifstream(standin / "zenity.log").rdbuf();
    EXPECT_THAT(arguments.str(), testing::HasSubstr("--attach=" + std::to_string(window->GetHandle())));
}

TEST_F(InputTest, WhoHasABoxOpenIsNotCalledAgain)
{
    const std::filesystem::path standin = getenv("STAND_IN");
    std::ofstream(standin / "zenity.sh") << "sleep 0.3";
    static int calls, others;
    calls = others = 0;
    const auto timer = CreateTimer(10), other = CreateTimer(10);
    const auto fail = []
    {
        // The box is opened inside the listener, so its timer ticks on while this call has not
        // returned. The limit of 20 keeps a failing test from opening boxes without end.
        if (++calls < 20) Notify(u"a mistake");
    };
    ListenEvent(EVENT_TIMERTICK, timer, fail);
    ListenEvent(EVENT_TIMERTICK, other, [] { ++others; });
    while (calls == 0) WaitEvent();
    // Without the script the later boxes no longer wait 0.3 seconds.
    std::filesystem::remove(standin / "zenity.sh");
    EXPECT_EQ(calls, 1);
    // In 0.3 seconds a timer of 10 ms could tick about 30 times, so more than 5 leaves room for a
    // slow machine.
    EXPECT_GT(others, 5) << "others go on";
    while (calls == 1) WaitEvent();
}

TEST_F(InputTest, PassesOnWhatOthersSend)
{
    const auto window = Open();
    Events();
    const std::array bytes{ std::byte(1), std::byte(2), std::byte(255) };
    EXPECT_TRUE(Platform::SendData(window->GetHandle(), 7, bytes));
    ASSERT_TRUE(PeekEvent());
    const Event event = WaitEvent();
    EXPECT_EQ(event.id, EVENT_COPYDATA);
    EXPECT_EQ(event.data, 7);
    const auto buffer = std::dynamic_pointer_cast<Buffer>(event.extra);
    ASSERT_TRUE(buffer);
    EXPECT_EQ(buffer->GetSize(), 3u);
    // The byte 255 would come back as -1 if it were read as signed.
    EXPECT_EQ(buffer->PeekByte(2), 255);

    // The message goes straight to the handler. Two files in one drop become two events with the
    // same position.
    WindowProc({ .type = Platform::MessageType::DROP_FILES,
                 .window = window->GetHandle(),
                 .position = { 3, 4 },
                 .files = { u"/tmp/a b.txt", u"/tmp/\u00e9" } });
    EXPECT_EQ(Events(), Log({ "dropfile at 3,4 /tmp/a b.txt", "dropfile at 3,4 /tmp/\u00e9" }));
    Platform::PostQuit();
    EXPECT_EQ(Events(), Log({ "quit" }));
}
