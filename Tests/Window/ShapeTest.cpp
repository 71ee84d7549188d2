/*
 * Checks where windows stand, how large they are, who their parent is and how they follow the
 * screen and the window manager. ShapeTest runs without a manager, so a change is in force as soon
 * as the call returns. ManagedTest starts openbox, whose answers arrive later; there the tests
 * poll with WaitFor() until the expected state or event shows up.
 */
#include "Tests/Window/Fixture.h"

#include "Files/System.h"
#include "GUI/Display.h"
#include "GUI/Interface.h"
#include "GUI/Widget.h"

#include <csignal>
#include <spawn.h>
#include <sys/wait.h>

using namespace Corvane;

namespace
{

class ShapeTest : public WindowTest
{
protected:
    // Asks for the displays anew each time, so a change of the screen mode shows. Without a
    // display the size is zero.
    static iVec2 ScreenSize()
    {
        const auto displays = GetDisplays();
        return displays.empty() ? iVec2() : displays[0]->GetSize();
    }
};

/// With a window manager, which adds title bars and borders.
class ManagedTest : public WindowTest
{
protected:
    void SetUp() override
    {
        const char* arguments[] = { "openbox", "--sm-disable", nullptr };
        ASSERT_EQ(posix_spawnp(&manager, "openbox", nullptr, nullptr, const_cast<char**>(arguments), environ), 0);
        // The manager takes a while to start. Once this first window has a frame, it is at work
        // and the test can begin.
        const auto window = Open();
        ASSERT_TRUE(WaitFor([&] { return IsFramed(*window); }));
    }

    void TearDown() override
    {
        // The windows are closed while the manager still runs; afterwards it is ended and waited
        // for, so that it cannot reach into the next test.
        WindowTest::TearDown();
        kill(manager, SIGTERM);
        waitpid(manager, nullptr, 0);
    }

    static bool IsFramed(Window& window)
    {
        // The frame is added from outside, so the stored sizes have to be read again before they
        // are compared. Borders and title bar make the whole window higher than its client area.
        window.UpdateRects();
        return window.GetSize().y > window.ClientSize().y;
    }

    std::shared_ptr<Window> OpenFramed()
    {
        // With WINDOW_CLIENTCOORDS the 320 by 240 are the client area, and the frame comes on top.
        auto window = Open(WINDOW_TITLEBAR | WINDOW_RESIZABLE | WINDOW_CLIENTCOORDS, 200, 200, 320, 240);
        EXPECT_TRUE(WaitFor([&] { return IsFramed(*window); }));
        Sleep(350); // what happens sooner is taken for the window manager's doing
        Events();
        return window;
    }

    pid_t manager = 0;
};

}

TEST_F(ShapeTest, StandsWhereItIsPut)
{
    const iVec2 screen = ScreenSize();
    struct Case
    {
        const char* name;
        int style;
        iVec2 position;
    };
    // All cases ask for 40,50 and 301 by 200. Only the centred one ends up elsewhere, at half of
    // what the screen leaves over, rounded to whole pixels.
    const Case cases[] = {
        { "titled", WINDOW_TITLEBAR, { 40, 50 } },
        { "popup", 0, { 40, 50 } },
        { "centred", WINDOW_TITLEBAR | WINDOW_CENTER, (screen - iVec2(301, 200)) / 2 },
        { "client area", WINDOW_TITLEBAR | WINDOW_RESIZABLE | WINDOW_CLIENTCOORDS, { 40, 50 } },
        { "hidden", WINDOW_HIDDEN, { 40, 50 } },
    };
    for (const Case& c : cases)
    {
        const auto window = Open(c.style, 40, 50, 301, 200);
        EXPECT_EQ(window->GetPosition(), c.position) << c.name;
        EXPECT_EQ(window->ClientSize(), iVec2(301, 200)) << c.name;
        EXPECT_EQ(window->GetHidden(), (c.style & WINDOW_HIDDEN) != 0) << c.name;
    }
}

TEST_F(ShapeTest, ChangesAtOnceAndOnlyWhenItDiffers)
{
    const auto window = Open();
    window->SetShape(40, 50, 400, 150);
    // Already true before any event is handled; the event follows once.
    EXPECT_EQ(window->GetPosition(), iVec2(40, 50));
    EXPECT_EQ(window->GetSize(), iVec2(400, 150));
    EXPECT_EQ(Events(), Log({ "size of 400x150" }));

    int paints = 0;
    // The same shape again must not cause a repaint.
    window->SetShape(iVec2(40, 50), iVec2(400, 150));
    while (PeekEvent()) paints += WaitEvent().id == EVENT_WINDOWPAINT;
    EXPECT_EQ(paints, 0);
}

TEST_F(ShapeTest, ChildrenAndPopupsCountFromTheirParent)
{
    const auto parent = Open(WINDOW_TITLEBAR, 100, 100);
    const auto child = CreateWindow(u"", 10, 20, 50, 40, parent, WINDOW_CHILD);
    // A child counts its place from the parent, but a popup is created in screen coordinates. So
    // the child stands at 100 + 10, 100 + 20 on the screen, and the popup at 130 - 100, 150 - 100
    // in its parent.
    const auto popup = CreateWindow(u"", 130, 150, 50, 40, parent, 0);
    EXPECT_EQ(child->GetPosition(true), iVec2(110, 120));
    EXPECT_EQ(child->GetPosition(), iVec2(10, 20));
    EXPECT_EQ(popup->GetPosition(true), iVec2(130, 150));
    EXPECT_EQ(popup->GetPosition(), iVec2(30, 50));
    child->SetShape(15, 25, 50, 40);
    EXPECT_EQ(child->GetPosition(true), iVec2(115, 125));
    // 1 + 15 and 2 + 25, from the child into its parent.
    EXPECT_EQ(TransformCoord(1, 2, child, parent), iVec2(16, 27));
    // No window means the screen: 1 - 130 and 2 - 150.
    EXPECT_EQ(TransformCoord(1, 2, nullptr, popup), iVec2(-129, -148));

    // Compares the kids with the given windows in order and number. It needs at least one window,
    // as an array cannot be empty.
    const auto holds = [](const auto& kids, const auto&... windows)
    {
        const std::shared_ptr<Window> expected[] = { windows... };
        return std::equal(kids.begin(), kids.end(), std::begin(expected), std::end(expected),
                          [](const auto& kid, const auto& window) { return kid.lock() == window; });
    };
    EXPECT_TRUE(holds(parent->kids, child, popup));
    popup->SetParent(nullptr);
    // Neither call may take effect: a window cannot be its own parent, nor stand under its own
    // child. Otherwise the family would form a ring.
    child->SetParent(child);
    parent->SetParent(child);
    EXPECT_TRUE(holds(parent->kids, child));
    EXPECT_EQ(popup->GetParent(), nullptr);
    EXPECT_EQ(parent->GetParent(), nullptr);
}

TEST_F(ShapeTest, ClosesWithItsLastOwnerAlsoInsideAnother)
{
    const auto parent = Open();
    // The added 0 turns single flags into int, as all entries of the list need one type.
    for (const int style : { WINDOW_CHILD | 0, WINDOW_CHILD | WINDOW_HIDDEN, WINDOW_TITLEBAR | 0, 0 })
    {
        auto kid = CreateWindow(u"", 10, 20, 50, 40, parent, style);
        const std::weak_ptr<Window> weak = kid;
        EXPECT_EQ(parent->kids.size(), 1u);
        // The parent holds its kids weakly, so dropping this pointer closes the kid and takes it
        // off the list.
        kid = nullptr;
        EXPECT_TRUE(weak.expired()) << style;
        EXPECT_TRUE(parent->kids.empty());
    }
}

TEST_F(ShapeTest, OutlivesItsParent)
{
    for (const int style : { WINDOW_CHILD, WINDOW_TITLEBAR })
    {
        auto parent = Open();
        const auto kid = CreateWindow(u"", 10, 20, 50, 40, parent, style);
        // Closes the parent while the kid is still held. The kid loses its parent, and the calls
        // below must still work on it.
        parent = nullptr;
        Events();
        EXPECT_EQ(kid->GetParent(), nullptr);
        kid->SetShape(1, 2, 60, 50);
        kid->SetText(u"orphan");
        kid->Hide();
        kid->Show();
        Events();
    }
}

TEST_F(ShapeTest, TakesAbsurdShapes)
{
    constexpr int huge = std::numeric_limits<int>::max(), tiny = std::numeric_limits<int>::min();
    const auto window = Open();
    // Zero, negative and extreme values; sums such as position + size would overflow an int here.
    // The client area must stay at least one pixel each way.
    for (const iVec4& shape : { iVec4(0, 0, 0, 0), iVec4(-9000, 9000, 10, 10), iVec4(5, 5, -20, 7),
                                iVec4(tiny, huge, huge, huge), iVec4(huge, tiny, 1, tiny) })
    {
        window->SetShape(shape.x, shape.y, shape.z, shape.w);
        EXPECT_GE(window->ClientSize().x, 1);
        EXPECT_GE(window->ClientSize().y, 1);
    }
    // An ordinary shape is taken exactly, whatever came before.
    window->SetShape(40, 50, 60, 70);
    EXPECT_EQ(window->GetSize(), iVec2(60, 70));
    EXPECT_TRUE(CreateWindow(u"", tiny, huge, huge, tiny));
}

TEST_F(ShapeTest, FullscreenGivesTheModeBack)
{
    AddMode("small", "38.25 800 832 912 1024 600 603 607 624");
    const iVec2 before = ScreenSize();
    // No mode is 801 wide, so no window is made and the screen stays as it was.
    EXPECT_FALSE(CreateWindow(u"", 0, 0, 801, 600, GetDisplays()[0], WINDOW_FULLSCREEN));
    EXPECT_EQ(ScreenSize(), before);
    {
        // Position and centring are ignored in fullscreen. The end of this block closes the
        // window, which gives the old mode back.
        const auto window = Open(WINDOW_FULLSCREEN | WINDOW_CENTER, 30, 30, 800, 600);
        EXPECT_EQ(ScreenSize(), iVec2(800, 600));
        EXPECT_EQ(window->GetPosition(), iVec2(0, 0));
        EXPECT_EQ(window->ClientSize(), iVec2(800, 600));
    }
    EXPECT_EQ(ScreenSize(), before);
}

TEST_F(ShapeTest, TellsWhenTheScaleChanges)
{
    const auto window = Open();
    ASSERT_EQ(std::system("echo 'Xft.dpi: 144' | xrdb -merge"), 0);
    // 144 / 96 = 1.5, and the event proposes 300 * 1.5 by 200 * 1.5. It is a proposal: the window
    // keeps its size until the program acts on it.
    EXPECT_EQ(Events(), Log({ "dpichanged 150 at 100,100 of 450x300" }));
    EXPECT_EQ(window->display->scale, 1.5f);
    EXPECT_EQ(window->ClientSize(), iVec2(300, 200));
    ASSERT_EQ(std::system("echo 'Xft.dpi: 96' | xrdb -merge"), 0);
    // Reckoned from the real size, which is still 300 by 200: divided by 1.5 this gives 200 by
    // 133.
    EXPECT_EQ(Events(), Log({ "dpichanged 100 at 100,100 of 200x133" }));
    EXPECT_EQ(window->display->scale, 1);
}

TEST_F(ManagedTest, FollowsTheUsersHand)
{
    const auto window = OpenFramed();
    const auto gui = CreateInterface(window);
    gui->background->SetColor(1, 0, 0);
    EXPECT_EQ(window->ClientSize(), iVec2(320, 240));
    const iVec2 position = window->GetPosition(), size = window->GetSize(), end = position + size;

    Input::Drag(position.x + 100, position.y + 5, position.x + 140, position.y + 35); // the title bar
    // The manager does the moving, so the new place arrives some time after the drag.
    ASSERT_TRUE(WaitFor([&] { return window->GetPosition() == position + iVec2(40, 30); }));
    Log events;
    ASSERT_TRUE(WaitFor(
        [&]
        {
            for (const std::string& event : Events()) events.push_back(event);
            // The events come in pieces. They are gathered until the last one is the move, and the
            // check for empty has to come first, as back() needs an element.
            return !events.empty() && events.back().starts_with("move");
        }));
    EXPECT_EQ(events.front(), "frameaction");
    EXPECT_NE(std::find(events.begin(), events.end(), "sizemoveend"), events.end());

    // 39 and 29 are the earlier move of 40,30 less one pixel, the last one of the frame. Dragging
    // it by 60,40 makes 320 + 60 by 240 + 40.
    Input::Drag(end.x + 39, end.y + 29, end.x + 99, end.y + 69); // the corner
    ASSERT_TRUE(WaitFor([&] { return window->ClientSize() == iVec2(380, 280); }));
    ASSERT_TRUE(WaitFor(
        [&]
        {
            for (const std::string& event : Events()) events.push_back(event);
            // The list still holds the events of the move, so back() has an element even if
            // nothing new came.
            return events.back().starts_with("size at");
        }));
    EXPECT_NE(std::find(events.begin(), events.end(), "size of 380x280"), events.end());

    EXPECT_EQ(gui->background->GetSize(), iVec2(380, 280));
    // The last pixel of the grown client area; if it is red, the interface has grown and been
    // painted too.
    const iVec2 last = TransformCoord(379, 279, window, nullptr);
    const Platform::Color color = Input::GetPixel(last.x, last.y);
    EXPECT_EQ(color.r, 255);
    EXPECT_EQ(color.g, 0);
}

TEST_F(ManagedTest, AsksBeforeItCloses)
{
    const auto window = OpenFramed();
    EXPECT_FALSE(window->Closed());
    // Three keys after F1 is F4, and the manager takes Alt+F4 as a wish to close the window.
    Input::Key(KEY_ALT, KEY_F1 + 3);
    Log events;
    EXPECT_TRUE(WaitFor(
        [&]
        {
            events = Events();
            return std::find(events.begin(), events.end(), "close") != events.end();
        }));
    // Asking uses the wish up, so the second answer is false. The window itself stays open with
    // its size unchanged.
    EXPECT_TRUE(window->Closed());
    EXPECT_FALSE(window->Closed());
    EXPECT_EQ(window->ClientSize(), iVec2(320, 240));
}

TEST_F(ManagedTest, GrowsAndShrinks)
{
    const auto window = OpenFramed();
    window->Maximize();
    // True at once, before the manager has done anything, and it must still hold once the window
    // has really grown.
    EXPECT_TRUE(window->Maximized());
    EXPECT_TRUE(WaitFor([&] { return window->ClientSize().x > 1000; }));
    EXPECT_TRUE(window->Maximized());
    window->Restore();
    EXPECT_TRUE(WaitFor([&] { return window->ClientSize() == iVec2(320, 240); }));
    EXPECT_FALSE(window->Maximized());
    window->Minimize();
    EXPECT_TRUE(window->Minimized());
    window->Restore();
    EXPECT_FALSE(window->Minimized());

    // Without WINDOW_RESIZABLE the call has no effect.
    const auto fixed = Open(WINDOW_TITLEBAR);
    fixed->Maximize();
    EXPECT_FALSE(fixed->Maximized());
}
