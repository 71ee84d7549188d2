/*
 * Drives real windows through the platform functions and compares what these report with the
 * messages that arrive. ManagedTest runs its tests once on the bare X server and once with
 * Openbox, which the constructor starts and waits for; FrameTest keeps the second case alone,
 * since it works on title bars and borders. The server and the window manager may answer late, so
 * the tests poll with Until or UntilTold, call Rest before checks that a late answer could upset,
 * and empty messages between steps.
 */
#include "Tests/Input.h"
#include "Tests/Platform/OtherProgram.h"
#include "Tests/Platform/WindowTest.h"

#include "GUI/KeyCode.h"

#include <climits>
#include <cstdlib>
#include <future>

using namespace Corvane;
using namespace Corvane::Platform;

/// Each test runs on a bare screen and below a window manager.
class ManagedTest : public WindowTest, public testing::WithParamInterface<bool>
{
protected:
    // Covers x 200 to 599 and y 150 to 449, so 300,250 is a point inside it and 598,448 is at its
    // lower right corner.
    static constexpr Rect PLACE{ 200, 150, 400, 300 };

    ManagedTest()
    {
        if (!IsManaged()) return;
        manager.emplace(std::vector<std::string>{ "openbox", "--sm-disable" });
        EXPECT_TRUE(Until([] { return HasTitleBar(); }));
    }

    static bool IsManaged() { return GetParam(); }

    // Opens a titled window and compares heights: a client area lower than the 300 asked for means
    // that a title bar has been put around it. The probe is closed again, so polling leaves no
    // windows behind.
    static bool HasTitleBar()
    {
        const Id window = OpenWindow({ .frame = PLACE, .titled = true });
        const bool framed = GetClientSize(window).y < PLACE.height;
        CloseWindow(window);
        return framed;
    }

    std::optional<Companion> manager;
};

INSTANTIATE_TEST_SUITE_P(, ManagedTest, testing::Bool(),
                         [](const auto& parameter) { return parameter.param ? "Openbox" : "Bare"; });

TEST_P(ManagedTest, ReshapesBeforeItReturns)
{
    const Id window = Open({ .frame = PLACE, .titled = true, .resizable = true });
    EXPECT_EQ(GetFrame(window), PLACE);
    // Position and size both change with each step, beginning at PLACE, so one place and one size
    // message are due by the time SetFrame returns.
    for (const Rect frame : { Rect{ 210, 150, 500, 200 }, Rect{ 220, 160, 510, 210 }, Rect{ 230, 160, 510, 220 } })
    {
        SetFrame(window, frame);
        EXPECT_EQ(messages.size(), 2u);
        EXPECT_EQ(GetFrame(window), frame);
        const Point client = GetClientSize(window);
        EXPECT_EQ(Listen(), "place:" + std::to_string(frame.x) + "," + std::to_string(frame.y) +
                                " size:" + std::to_string(client.x) + "," + std::to_string(client.y));
    }
    Rest();
    EXPECT_EQ(Listen(), ""); // what the server says of it later
    EXPECT_EQ(GetFrame(window), (Rect{ 230, 160, 510, 220 }));
}

TEST_P(ManagedTest, TellsWhenSomebodyElseReshapes)
{
    const Id window = Open({ .frame = PLACE, .titled = true, .resizable = true });
    Rest();
    OtherProgram::Reshape(window, { 300, 250, 320, 240 });
    EXPECT_TRUE(UntilTold("end"));
    EXPECT_EQ(Listen(), "begin place:300,250 size:320,240 end");
    EXPECT_EQ(GetClientSize(window), (Point{ 320, 240 }));
    const Point corner = ToScreen(window, { 0, 0 });
    EXPECT_EQ(GetWindowAt(corner), window);
    EXPECT_EQ(GetWindowAt({ corner.x - 1, corner.y + 50 }), 0u);
}

TEST_P(ManagedTest, PassesTheKeyboardOn)
{
    const Id first = Open({ .frame = { 100, 100, 200, 200 }, .titled = true });
    const Id second = Open({ .frame = { 400, 100, 200, 200 }, .titled = true }, false);
    EXPECT_EQ(GetFocus(), first);
    Activate(second);
    ASSERT_EQ(messages.size(), 2u);
    EXPECT_EQ(messages[0].window, first);
    EXPECT_EQ(messages[1].window, second);
    EXPECT_EQ(Listen(), "blur focus");
    Rest();
    Input::Key(KEY_A);
    EXPECT_TRUE(UntilTold("keyup:65"));
    EXPECT_EQ(messages[0].window, second);
    EXPECT_EQ(Listen(), "key:65 char:97 keyup:65");

    HideWindow(second);
    Activate(second); // hidden
    ShowWindow(second, true);
    EXPECT_EQ(GetFocus(), second);
}

TEST_P(ManagedTest, PopupsLeaveTheKeyboard)
{
    const Id window = Open({ .frame = PLACE, .titled = true });
    const Id popup = Open({ .frame = { 500, 400, 200, 150 }, .parent = window }, false);
    EXPECT_EQ(GetFrame(popup), (Rect{ 500, 400, 200, 150 }));
    EXPECT_EQ(GetWindowAt({ 510, 410 }), popup); // above its parent
    Input::Click(520, 430);
    Rest();
    ASSERT_GE(messages.size(), 3u);
    EXPECT_EQ(messages.back().window, popup);
    // The move is relative to the popup: 520 - 500 = 20 and 430 - 400 = 30. The raw step fits a
    // pointer that started at 1599,1199: 520 - 1599 = -1079 and 430 - 1199 = -769.
    EXPECT_EQ(Listen(), "raw:-1079,-769 move:20,30 down:1 up:1");
    EXPECT_EQ(GetFocus(), window);
    Input::Key(KEY_A);
    EXPECT_TRUE(UntilTold("keyup:65"));
    EXPECT_EQ(messages[0].window, window);
}

TEST_P(ManagedTest, MaximizesAndMinimizes)
{
    const Id window = Open({ .frame = PLACE, .titled = true, .resizable = true });
    const Rect screen = GetMonitors()[0].workarea;

    SetState(window, WindowState::MAXIMIZED);
    EXPECT_TRUE(Until([&] { return GetFrame(window) == screen; }));
    const Point client = GetClientSize(window);
    EXPECT_TRUE(UntilTold("maximize:" + std::to_string(client.x) + "," + std::to_string(client.y)));
    HideWindow(window);
    ShowWindow(window, true);
    Rest();
    EXPECT_EQ(GetFrame(window), screen);
    messages.clear();

    SetState(window, WindowState::NORMAL);
    EXPECT_TRUE(Until([&] { return GetFrame(window) == PLACE; }));
    Rest();
    messages.clear();

    SetState(window, WindowState::MINIMIZED);
    EXPECT_TRUE(UntilTold("minimize"));
    // A minimized window still counts as visible, though it can no longer be found on the screen.
    EXPECT_TRUE(IsVisible(window));
    EXPECT_EQ(GetWindowAt({ 300, 250 }), 0u);
    messages.clear();
    SetState(window, WindowState::NORMAL);
    EXPECT_TRUE(Until([&] { return GetWindowAt({ 300, 250 }) == window; }));
    EXPECT_EQ(GetFrame(window), PLACE);
}

TEST_P(ManagedTest, ReshapesAMaximizedWindow)
{
    const Id window = Open({ .frame = { 10, 10, 200, 200 }, .titled = true, .resizable = true });
    SetState(window, WindowState::MAXIMIZED);
    EXPECT_TRUE(Until([&] { return GetFrame(window) == GetMonitors()[0].workarea; }));
    Rest();
    SetState(window, WindowState::NORMAL);
    SetFrame(window, PLACE); // before a window manager has answered, which may change the borders too
    EXPECT_TRUE(Until([&] { return GetFrame(window) == PLACE; }));
    // A late answer to the restore could still bring back the old 10,10,200,200, so the frame is
    // checked again after a rest.
    Rest();
    EXPECT_EQ(GetFrame(window), PLACE);
}

// The second copy of the program, which finds the first one.
TEST_F(WindowTest, DISABLED_Raiser)
{
    // Disabled, so a plain run skips it; ComesBackWhenAnotherCopyAsks starts it by name through
    // Companion.
    const std::vector<Id> found = FindWindows(u"only one");
    EXPECT_EQ(found.size(), 1u);
    if (!found.empty()) Raise(found[0]);
    // Ends the process at once with 0 for success or 1 for failure, which the waiting test
    // compares with 0.
    std::_Exit(HasFailure());
}

TEST_P(ManagedTest, ComesBackWhenAnotherCopyAsks)
{
    const Id window = Open({ .title = u"only one", .frame = PLACE, .titled = true, .resizable = true });
    // A title that merely begins alike must not be found, or the raiser would count two windows.
    Open({ .title = u"only one more", .frame = PLACE, .titled = true });
    SetState(window, WindowState::MINIMIZED);
    EXPECT_TRUE(UntilTold("minimize"));
    messages.clear();
    Companion raiser(Companion::Run("Raiser"));
    EXPECT_TRUE(Until([&] { return GetFocus() == window && GetWindowAt({ 300, 250 }) == window; }));
    const Point client = GetClientSize(window);
    EXPECT_TRUE(UntilTold("size:" + std::to_string(client.x) + "," + std::to_string(client.y)));
    EXPECT_EQ(raiser.Wait(), 0);
}

TEST_P(ManagedTest, StandsAbsurdRequests)
{
    const Id window = Open({ .frame = PLACE, .titled = true, .resizable = true });
    // Sizes of zero or less, and edges that overflow an int when position and size are added, must
    // still leave a client area of at least one pixel, the smallest X11 allows.
    for (const Rect frame : { Rect{ 0, 0, 0, 0 }, Rect{ -5, -5, -5, -5 }, Rect{ INT_MAX, INT_MIN, INT_MAX, INT_MAX },
                              Rect{ -30000, 20000, 50, 50 } })
    {
        SetFrame(window, frame);
        Invalidate(window, { INT_MIN, 5, INT_MAX, INT_MAX });
        EXPECT_GE(GetClientSize(window).x, 1);
    }
    SetFrame(window, PLACE);
    SetMinSize(window, { INT_MAX, -1 });
    SetTitle(window, std::u16string(100'000, u'\xD800') + u'\0' + u"\x1B[31m");
    SetParent(window, window);
    const Id orphan = OpenWindow({ .frame = { 0, 0, INT_MAX, 1 }, .parent = 12345, .child = true });
    EXPECT_NE(orphan, 0u);
    CloseWindow(orphan);

    CloseWindow(window);
    // From here on the id is dead: the calls must have no effect, GetFrame gives an empty Rect and
    // SendData reports failure.
    CloseWindow(window);
    SetFrame(window, PLACE);
    SetTitle(window, u"gone");
    ShowWindow(window, true);
    Activate(window);
    SetState(window, WindowState::MAXIMIZED);
    EXPECT_EQ(GetFrame(window), Rect());
    EXPECT_FALSE(SendData(window, 0, {}));
    Rest();
}

class FrameTest : public ManagedTest
{
};

INSTANTIATE_TEST_SUITE_P(, FrameTest, testing::Values(true), [](const auto&) { return "Openbox"; });

TEST_P(FrameTest, TellsWhatTheUserDoesWithTheFrame)
{
    const Id window = Open({ .frame = PLACE, .titled = true, .resizable = true });
    SetMinSize(window, { 350, 250 });
    Rest();
    messages.clear();

    Input::Click(400, 160);
    Rest();
    EXPECT_EQ(Listen(), "raw:-1199,-1039 frame");

    Input::Move(598, 448); // the corner
    Input::Press();
    EXPECT_TRUE(UntilTold("frame"));
    // Runs on its own thread so that this one can keep handling messages during the drag. The
    // future waits for that thread when it is destroyed.
    const auto drag = std::async(std::launch::async, [] { Input::Drag(598, 448, 300, 200); }); // the button stays down
    EXPECT_TRUE(UntilTold("end"));
    // Dragging the corner to 300,200 asks for about 100 by 50, so the minimum of 350 by 250 wins,
    // while the upper left corner stays.
    EXPECT_EQ(GetFrame(window), (Rect{ 200, 150, 350, 250 }));
    const std::string told = Listen();
    EXPECT_LT(told.find("frame"), told.find("begin"));
    // The client area is 2 narrower and 25 lower than the frame: 350 - 2 = 348 and 250 - 25 = 225.
    EXPECT_LT(told.find("begin"), told.rfind("size:348,225"));

    OtherProgram::AskToClose(window);
    EXPECT_TRUE(UntilTold("close"));
    EXPECT_TRUE(IsVisible(window));
}
