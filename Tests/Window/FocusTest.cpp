/*
 * Checks which window is active and which one hears of keys, clicks and selection as windows are
 * activated, clicked, hidden or closed. Simulated input drives the windows, and the text log from
 * Events() is compared with what is expected. Reading the log also empties it, so a bare Events()
 * discards what the preparation caused.
 */
#include "Tests/Window/Fixture.h"

using namespace Corvane;

namespace
{

class FocusTest : public WindowTest
{
protected:
    std::shared_ptr<Window> OpenNamed(const char* name, int x)
    {
        auto window = Open(WINDOW_TITLEBAR, x);
        window->SetText(name);
        return window;
    }
};

}

TEST_F(FocusTest, GoesFromOneWindowToTheOther)
{
    const auto a = OpenNamed("a", 100), b = OpenNamed("b", 500);
    EXPECT_EQ(ActiveWindow(), b);
    Events();

    a->Activate();
    EXPECT_EQ(ActiveWindow(), a);
    EXPECT_EQ(Events(), Log({ "b: deselect", "a: select" }));
    a->Activate();
    EXPECT_EQ(Events(), Log());

    // Seen from b the point is 510 - 500, 110 - 100, and the selection moves before the press is
    // told.
    Input::Click(510, 110);
    EXPECT_EQ(Events(), Log({ "a: deselect", "b: select", "b: mousedown 1 at 10,10", "b: mouseup 1 at 10,10" }));
}

TEST_F(FocusTest, ReleasesOnceWhatTheOldWindowHeld)
{
    const auto a = OpenNamed("a", 100), b = OpenNamed("b", 500);
    a->Activate();
    Input::Move(110, 110);
    Input::KeyDown(KEY_S);
    Input::KeyDown(KEY_W);
    Input::Press(2);
    Events();

    b->Activate();
    // The old window gets the missing releases between its own deselect and the select of the new
    // one.
    EXPECT_EQ(Events(), Log({ "a: deselect", "a: keyup 83", "a: keyup 87", "a: mouseup 2", "b: select" }));
    // Nobody has asked for the hit of W yet, so leaving the window must also clear remembered
    // hits.
    EXPECT_FALSE(a->KeyDown(KEY_W) || a->KeyHit(KEY_W) || a->MouseDown(2));
    Input::KeyUp(KEY_S);
    Input::KeyUp(KEY_W);
    Input::Release(2);
}

TEST_F(FocusTest, StaysWhenAPopupIsClicked)
{
    const auto owner = OpenNamed("owner", 100);
    const auto popup = CreateWindow(u"popup", 200, 150, 80, 60, owner, WINDOW_HIDDEN);
    popup->Show();
    Events();
    Input::Click(210, 170);
    // No select or deselect: the popup takes the mouse while its owner stays active.
    EXPECT_EQ(Events(), Log({ "popup: mousedown 1 at 10,20", "popup: mouseup 1 at 10,20" }));
    EXPECT_EQ(ActiveWindow(), owner);
    EXPECT_EQ(GetWindowAtPoint(210, 170), popup);
    EXPECT_EQ(GetWindowAtPoint(110, 110), owner);
    EXPECT_EQ(GetWindowAtPoint(1500, 1100), nullptr);

    popup->Hide();
    Input::Click(210, 170);
    EXPECT_EQ(Events(), Log({ "popup: mouseleave", "owner: mousedown 1 at 110,70", "owner: mouseup 1 at 110,70" }));
}

TEST_F(FocusTest, GivesKeysToTheParentOfTheWindowUnderTheMouse)
{
    const auto owner = OpenNamed("owner", 100);
    const auto child = CreateWindow(u"child", 20, 20, 80, 60, owner, WINDOW_CHILD);
    owner->Activate();
    // This lands at 10,10 of the child, yet Escape goes to the owner until the child itself is
    // activated.
    Input::Click(130, 130);
    Events();
    Input::Key(KEY_ESCAPE);
    EXPECT_EQ(Events(), Log({ "owner: keydown 27", "owner: keyup 27" }));
    child->Activate();
    Events();
    Input::Key(KEY_ESCAPE);
    EXPECT_EQ(Events(), Log({ "child: keydown 27", "child: keyup 27" }));
}

TEST_F(FocusTest, IsToldOfOnlyAfterAWindowHasClosed)
{
    const auto owner = OpenNamed("owner", 100);
    auto dialog = CreateWindow(u"dialog", 200, 150, 80, 60, owner, WINDOW_TITLEBAR);
    EXPECT_EQ(ActiveWindow(), dialog);
    Events();
    static int calls;
    calls = 0;
    ListenEvent(EVENT_WINDOWSELECT, owner, [](const Event&, std::shared_ptr<Object>) { return ++calls > 0; });
    // Dropping the pointer closes the dialog and makes the owner active at once, but the listener
    // is not called until Events() handles the queue.
    dialog = nullptr;
    EXPECT_EQ(ActiveWindow(), owner);
    EXPECT_EQ(calls, 0) << "a listener's error would end the program";
    EXPECT_EQ(Events(), Log({ "owner: select" }));
    EXPECT_EQ(calls, 1);
}

TEST_F(FocusTest, SurvivesAListenerThatDropsTheWindow)
{
    static std::shared_ptr<Window> doomed;
    doomed = OpenNamed("doomed", 100);
    // Watches without owning, so the reset in the listener gives up the test's last pointer while
    // the event is still being handled.
    const std::weak_ptr<Window> watch = doomed;
    ListenEvent(EVENT_MOUSEDOWN, doomed,
                [](const Event&, std::shared_ptr<Object>)
                {
                    doomed = nullptr;
                    return false;
                });
    Input::Click(110, 110);
    Events();
    EXPECT_TRUE(watch.expired());
    EXPECT_EQ(GetWindowAtPoint(110, 110), nullptr);
}
