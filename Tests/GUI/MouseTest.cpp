/*
 * Checks which widget the mouse is over, how enter and leave follow when widgets move, hide or are
 * covered, and how the tip window comes and goes. The tests move the simulated mouse, let the GUI
 * settle, and read the probes' log or the tip's state. The wait for a tip is cut short by emitting
 * the timer's tick by hand. The last test has probes delete themselves, their parent or the whole
 * GUI in the middle of a call.
 */
#include "Tests/GUI/Fixture.h"

#include "Core/Timer.h"
#include "GUI/Widgets/Label.h"

using namespace Corvane;

namespace
{

class MouseTest : public GuiTest
{
protected:
    // Takes window coordinates, while Input wants screen coordinates, and settles so that the
    // hover is up to date on return.
    void MoveTo(int x, int y)
    {
        Input::Move(X + x, Y + y);
        Settle();
    }
};

}

TEST_F(MouseTest, TellsWhoLiesUnderIt)
{
    // b lies inside a, so it covers 30 to 60 in the window, and the point 35,35 is 5,5 in b. c
    // overlaps the right part of a from 60 on.
    const auto a = Add("a", 10, 10, 100, 100), b = Add("b", 20, 20, 30, 30, a), c = Add("c", 60, 10, 100, 100);
    MoveTo(15, 15);
    EXPECT_EQ(Log(), Lines({ "a enter" }));
    MoveTo(35, 35);
    EXPECT_EQ(Log(), Lines({ "a leave", "b enter" }));
    MoveTo(60, 35); // c lies above a
    EXPECT_EQ(Log(), Lines({ "b leave", "c enter" }));
    c->SetInteractive(false);
    // One pixel further each time, so that each call is a real move while the point stays in both
    // a and c.
    MoveTo(61, 35);
    EXPECT_EQ(Log(), Lines({ "c leave", "a enter" }));
    a->Disable();
    MoveTo(62, 35);
    EXPECT_EQ(Log(), Lines({ "a leave" }));
    a->Enable();
    MoveTo(35, 35);
    Input::Wheel(1);
    EXPECT_EQ(Log(), Lines({ "b enter", "b wheel 1 5,5" }));
    // Screen coordinates this time: 5,5 lies outside the window, which starts at 100,100.
    Input::Move(5, 5);
    EXPECT_EQ(Log(), Lines({ "b leave" }));
    EXPECT_EQ(gui->GetHover(), nullptr);
}

TEST_F(MouseTest, NoticesWidgetsThatMoveUnderIt)
{
    const auto below = Add("below", 0, 0, 100, 100), above = Add("above", 0, 0, 100, 100);
    MoveTo(50, 50);
    Log();
    // The mouse stays still here; the change of shape alone must lead to the leave and the enter.
    above->SetShape(200, 0, 100, 100);
    EXPECT_EQ(Log(), Lines({ "above leave", "below enter" }));
    above->SetShape(0, 0, 100, 100);
    EXPECT_EQ(Log(), Lines({ "below leave", "above enter" }));
    above->SetParent(nullptr);
    EXPECT_EQ(Log(), Lines({ "above leave", "below enter" }));
    above->SetParent(gui->background);
    EXPECT_EQ(Log(), Lines({ "below leave", "above enter" }));
    above->SetShape(200, 0, 100, 100);
    Log();

    // A widget that always runs away must not take the program with it.
    int runs = 0;
    below->moves = true;
    below->answer = [&](const std::string&)
    {
        ++runs;
        // Flips x between 0 and 1, so each line written down moves the widget again, which can
        // cause the next one. The chain has to break off by itself.
        below->SetShape(below->position.x ^ 1, 0, 100, 100);
    };
    MoveTo(51, 51);
    EXPECT_GT(runs, 0);
    EXPECT_LT(runs, 10);
}

TEST_F(MouseTest, LeavesTheWidgetThatIsHidden)
{
    const auto widget = Add("a", 0, 0, 100, 100);
    MoveTo(50, 50);
    Log();
    widget->SetHidden(true);
    EXPECT_EQ(Log(), Lines({ "a leave" }));
    EXPECT_NE(gui->GetWidgetAtPoint(50, 50), widget);
    widget->SetHidden(false);
    EXPECT_EQ(Log(), Lines({ "a enter" }));
}

TEST_F(MouseTest, LeavesTheWidgetThatAPopupCovers)
{
    const auto widget = Add("a", 0, 0, 100, 100);
    const auto popup = CreateWindow(u"", X + 20, Y + 20, 60, 60, window, WINDOW_HIDDEN);
    MoveTo(50, 50);
    EXPECT_EQ(Log(), Lines({ "a enter" }));
    popup->Show();
    MoveTo(55, 55);
    EXPECT_EQ(Log(), Lines({ "a leave" }));
    EXPECT_EQ(gui->GetHover(), nullptr);
    popup->Hide();
    MoveTo(55, 55); // where it is already
    EXPECT_EQ(Log(), Lines({ "a enter" }));
}

TEST_F(MouseTest, ShowsATipAfterAWhile)
{
    const auto widget = Add("a", 10, 10, 100, 20);
    widget->SetTip(u"Saves the file", 5);
    MoveTo(15, 15);
    ASSERT_TRUE(gui->tooltiptimer);
    EXPECT_EQ(gui->tooltiptimer->interval, 1000);
    EmitEvent(EVENT_TIMERTICK, gui->tooltiptimer);
    Settle();
    auto tip = gui->tooltipwindow;
    ASSERT_TRUE(tip);
    EXPECT_FALSE(tip->GetHidden());
    EXPECT_EQ(tip->GetPosition(true), iVec2(X + 15, Y + 30));
    const int width = gui->GetTextWidth(nullptr, 0.9f, u"Saves the file", false);
    EXPECT_EQ(tip->GetSize(), iVec2(width + 16, 28));
    EXPECT_EQ(gui->tooltiptimer, nullptr);
    Input::Screenshot("gui-tip", { X, Y, 200, 80 });

    widget->SetTip(u"Saves\nthe file");
    const iVec2 size = tip->GetSize();
    // A new text resizes the open tip at once: one more line adds one font height, and the width
    // follows the longest line.
    EXPECT_EQ(size.y, 28 + gui->GetFontHeight(nullptr, 0.9f, false));
    EXPECT_LT(size.x, width);
    Settle();
    Input::Screenshot("gui-tip-of-two-lines", { X, Y, 200, 80 });
    widget->SetTip(u"Saves");
    EXPECT_EQ(tip->GetSize(), iVec2(gui->GetTextWidth(nullptr, 0.9f, u"Saves", false) + 16, 28));
    widget->SetTip(u"");
    EXPECT_TRUE(tip->GetHidden());
    // The empty text hid the tip, so a new one has to wait for the timer again.
    widget->SetTip(u"Back again");
    ASSERT_TRUE(gui->tooltiptimer);
    EmitEvent(EVENT_TIMERTICK, gui->tooltiptimer);
    EXPECT_FALSE(tip->GetHidden());
    widget->SetHidden(true);
    EXPECT_TRUE(tip->GetHidden());
    widget->SetHidden(false);
    MoveTo(15, 100);

    window->SetShape(1560, 1150, WIDTH, HEIGHT); // the tip stays on the screen
    Settle();
    Input::Move(1575, 1165);
    Settle();
    ASSERT_TRUE(gui->tooltiptimer);
    EmitEvent(EVENT_TIMERTICK, gui->tooltiptimer);
    // The corner of the screen: placed at the mouse without a limit, the tip would reach beyond
    // it.
    EXPECT_EQ(tip->GetPosition(true) + tip->GetSize(), iVec2(1600, 1200));
    Input::Move(1590, 1175); // where the tip covers the widget
    Settle();
    EXPECT_FALSE(tip->GetHidden());
    Input::Click();
    Settle();
    EXPECT_TRUE(tip->GetHidden());
    // The tip lies under the mouse, but the click still hides it and gives the focus to the
    // widget.
    EXPECT_EQ(gui->GetFocus(), widget);

    // The test's own reference has to go first, or it would keep the tip window alive after the
    // GUI is gone.
    tip = nullptr;
    gui = nullptr;
    EXPECT_FALSE(window->kids.size());
}

TEST_F(MouseTest, ATipCanBeReadInEveryScheme)
{
    const auto widget = Add("a", 10, 10, 100, 20);
    widget->SetTip(u"Saves the file");
    const auto getlight = [](const Vec4& color) { return (color.x + color.y + color.z) / 3; };
    // Foreground and background are opposites, 0.9 and 0.1 and then the reverse, so the tip must
    // follow a change of scheme. The third round checks the way back.
    for (const float light : { 0.9f, 0.1f, 0.9f })
    {
        gui->SetColor(Vec4(light, light, light, 1), WIDGETCOLOR_FOREGROUND);
        gui->SetColor(Vec4(1 - light, 1 - light, 1 - light, 1), WIDGETCOLOR_BACKGROUND);
        MoveTo(15, 15);
        ASSERT_TRUE(gui->tooltiptimer);
        EmitEvent(EVENT_TIMERTICK, gui->tooltiptimer);
        Settle();
        const auto& panel = gui->tooltipinterface->background;
        EXPECT_GT(
            std::abs(getlight(panel->kids.front()->GetColor(WIDGETCOLOR_FOREGROUND)) - getlight(panel->GetColor())),
            0.6f);
        Input::Screenshot("gui-tip-" + std::to_string(light).substr(0, 3), { X, Y, 200, 80 });
        MoveTo(15, 100);
    }
}

/// Each input may make the application throw away the widget, its parent, or everything.
TEST_F(MouseTest, SurvivesListenersThatDeleteTheSpeaker)
{
    struct Step
    {
        const char* said;
        std::function<void()> act;
    };
    // Each step sends the input that makes the probe say the given word; earlier words are passed
    // over by the answer below.
    const Step steps[] = {
        { "enter", [&] { Input::Move(X + 50, Y + 50); } },
        { "down", [&] { Input::Click(X + 50, Y + 50); } },
        { "gain", [&] { Input::Click(X + 50, Y + 50); } },
        { "up", [&] { Input::Click(X + 50, Y + 50); } },
        { "leave", [&] { Input::Move(X + 50, Y + 50), Settle(), Input::Move(X + 350, Y + 50); } },
        { "lose", [&] { Input::Click(X + 50, Y + 50), Input::Click(X + 350, Y + 50); } },
        { "key", [&] { Input::Click(X + 50, Y + 50), Input::Key(KEY_A); } },
        { "char", [&] { Input::Click(X + 50, Y + 50), Input::Key(KEY_A); } },
    };
    for (const Step& step : steps)
        for (int victim = 0; victim < 3; ++victim)
        {
            SCOPED_TRACE(std::string(step.said) + " " + std::to_string(victim));
            Input::Move(0, 0);
            Settle();
            // Weak pointers, because a strong one held by the test would keep the widget alive and
            // hide a use after its deletion.
            const std::weak_ptr<Widget> panel = Add("panel", 0, 0, 200, 200);
            const std::weak_ptr<Probe> widget = Add("a", 10, 10, 100, 100, panel.lock());
            bool done = false;
            widget.lock()->answer = [&](const std::string& what)
            {
                if (done || !what.starts_with(step.said)) return;
                // Set before the deletion, which can make the probe speak again and call this
                // answer a second time.
                done = true;
                if (victim == 0) widget.lock()->SetParent(nullptr);
                if (victim == 1) panel.lock()->SetParent(nullptr);
                if (victim == 2) gui = nullptr;
            };
            step.act();
            Settle();
            EXPECT_TRUE(done);
            EXPECT_TRUE(widget.expired());
            // With victim 0 the panel is still there and would lie in the way of the next round.
            if (const auto rest = panel.lock()) rest->SetParent(nullptr);
            if (!gui) gui = CreateInterface(window);
        }
}
