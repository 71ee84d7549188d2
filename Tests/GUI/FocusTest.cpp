/*
 * Checks where the keyboard focus goes and what reaches it: by click, Tab and direct call, and
 * what Enter, Escape and hot keys do with and without it. The tests add probes under the GUI root,
 * simulate input, and compare the log, the focus or a call count with what is expected. Log() also
 * empties the log, so a call whose result is dropped marks the start of the next comparison.
 * Comparing a whole log checks the order of its lines too.
 */
#include "Tests/GUI/Fixture.h"

using namespace Corvane;

namespace
{

class FocusTest : public GuiTest
{
protected:
    /// Writes down the focus events of every widget, for as long as the window is open.
    void ListenFocus()
    {
        // The listener captures nothing, so it reaches the log through a static pointer. The
        // pointer is set on each call because gtest builds a new fixture, and with it a new log,
        // for each test.
        static Lines* target;
        target = &log;
        for (EventId id : { EVENT_WIDGETGAINFOCUS, EVENT_WIDGETLOSEFOCUS })
            ListenEvent(
                id, nullptr,
                [](const Event& event, std::shared_ptr<Object>)
                {
                    const std::string name = std::static_pointer_cast<Widget>(event.source)->text.ToUtf8();
                    target->push_back("event " + std::to_string(event.id) + " " + name);
                    return true;
                },
                window);
    }
};

}

TEST_F(FocusTest, FollowsTheMouseAndTellsBothSides)
{
    const auto a = Add("a", 10, 10, 80, 30), b = Add("b", 110, 10, 80, 30);
    a->Activate();
    Log();
    ListenFocus();
    gui->SetFocus(a);
    EXPECT_EQ(Log(), Lines());

    Input::Move(X + 115, Y + 20);
    Log();
    Input::Press();
    // 115 - 110 and 20 - 10 give the 5,10. The press is delivered before the focus moves, and a
    // has lost it, event included, before b gains it.
    EXPECT_EQ(Log(), Lines({ "b down 1 5,10", "a lose", "event 36 a", "b gain", "event 35 b" }));
    Input::Move(X + 15, Y + 20); // the release goes to the one that was pressed
    Log();
    Input::Release();
    EXPECT_EQ(Log(), Lines({ "b up 1 -95,10" }));

    b->answer = [&](const std::string& what)
    {
        // b has the focus at this point and gives it away while it handles the press; the rest of
        // the click must not take it back.
        if (what.starts_with("down")) gui->SetFocus(a);
    };
    Input::Click(X + 115, Y + 20);
    Log();
    EXPECT_EQ(gui->GetFocus(), a);

    a->SetHidden(true);
    EXPECT_EQ(Log(), Lines({ "a leave", "a lose" }));
    EXPECT_EQ(gui->GetFocus(), nullptr);
    EXPECT_EQ(Log(), Lines());
}

TEST_F(FocusTest, ADisabledWidgetTakesNothing)
{
    const auto panel = Add("panel", 100, 0, 200, 200), inner = Add("inner", 10, 10, 50, 50, panel);
    const auto single = Add("single", 10, 10, 50, 50), other = Add("other", 10, 100, 50, 50);
    single->Disable();
    panel->Disable();
    other->Activate();
    Log();
    Input::Click(X + 20, Y + 20);
    // single hears nothing. other still has the focus, and the release reaches it in its own
    // coordinates: 20 - 10 and 20 - 100 give 10,-80.
    EXPECT_EQ(Log(), Lines({ "other close popup", "other up 1 10,-80" }));
    Input::Click(X + 120, Y + 20); // disabled through its parent
    EXPECT_EQ(Log(), Lines({ "other lose" }));

    other->Activate();
    other->Disable();
    other->moves = true;
    Input::Key(KEY_A);
    Input::Move(X + 20, Y + 110);
    // Disabling writes no loss of focus. Of the key other hears just the release, and the mouse
    // move stays out of the log although moves is set.
    EXPECT_EQ(Log(), Lines({ "other gain", "other keyup 65" }));
}

TEST_F(FocusTest, TabGoesRoundTheTextFields)
{
    const char* names[] = { "a", "label", "b", "hidden", "readonly", "c", "disabled" };
    std::map<std::string, std::shared_ptr<Probe>> widgets;
    for (int i = 0; const std::string name : names)
    {
        const auto& probe = widgets[name] = Add(name.c_str(), 10, 10 + 30 * i++, 80, 20);
        // label and readonly are passed over because WantsTabFocus says no. hidden and disabled
        // say yes and must be passed over for their state.
        probe->field = name != "label" && name != "readonly";
    }
    widgets["hidden"]->SetHidden(true);
    widgets["disabled"]->Disable();
    widgets["a"]->Activate();
    for (const char* expected : { "b", "c", "a" })
    {
        Input::Key(KEY_TAB);
        Settle();
        ASSERT_TRUE(gui->GetFocus());
        EXPECT_EQ(gui->GetFocus()->text, expected);
    }
    Input::Key(KEY_SHIFT, KEY_TAB);
    Settle();
    EXPECT_EQ(gui->GetFocus(), widgets["a"]);
}

TEST_F(FocusTest, KeysGoToTheFocus)
{
    const auto a = Add("a", 10, 10, 80, 30);
    Input::Key(KEY_A);
    EXPECT_EQ(Log(), Lines());
    a->Activate();
    Log();
    Input::Type(u"x");
    EXPECT_EQ(Log(), Lines({ "a key 88", "a char 120", "a keyup 88" }));
    const std::pair<int, const char*> commands[] = {
        { KEY_C, "a copy" }, { KEY_V, "a paste" }, { KEY_X, "a cut" }, { KEY_Z, "a undo" }
    };
    for (const auto& [key, command] : commands)
    {
        Input::Key(KEY_CONTROL, key);
        const Lines lines = Log();
        // Counts one line instead of comparing the whole log, which may also hold lines for the
        // keys themselves. The command must come once, and not as a character as well.
        EXPECT_EQ(std::count(lines.begin(), lines.end(), command), 1) << command;
        EXPECT_EQ(std::count_if(lines.begin(), lines.end(), [](auto& line) { return line.find("char") != line.npos; }),
                  0);
    }
    gui->ProcessEvent(EVENT_WINDOWFRAMEACTION, window);
    EXPECT_EQ(Log(), Lines({ "a close popup" }));

    Input::KeyDown(KEY_SHIFT);
    Log();
    gui->ProcessEvent(EVENT_WINDOWDESELECT, window);
    EXPECT_EQ(Log(), Lines({ "a lose" }));
    // Shift is still down when the window is deselected, and its release may go to another window,
    // so the held keys must be forgotten here.
    EXPECT_TRUE(gui->keys.none());
    Input::KeyUp(KEY_SHIFT);
}

TEST_F(FocusTest, EnterAndEscapePressButtonsWhileNobodyHasTheFocus)
{
    const auto panel = Add("panel", 0, 0, 200, 200);
    const auto first = Add("first", 0, 0, 50, 20, panel, 8), second = Add("second", 0, 30, 50, 20, panel, 8);
    const auto third = Add("third", 0, 60, 50, 20, nullptr, 8 | 16);
    // The panel is a probe too: it must hand the question on.
    const auto group = CreatePanel(200, 0, 100, 100, gui->background);
    // From here on the group holds the three in this order, which is the order in which Enter
    // finds them; a disabled or hidden one is passed over.
    for (const auto& widget : { first, second, third }) widget->SetParent(group);

    const auto press = [&](int key)
    {
        Input::Key(key);
        return Log();
    };
    EXPECT_EQ(press(KEY_ENTER), Lines({ "first ok" }));
    first->Disable();
    EXPECT_EQ(press(KEY_ENTER), Lines({ "second ok" }));
    second->SetHidden(true);
    Log();
    EXPECT_EQ(press(KEY_ENTER), Lines({ "third ok" }));
    EXPECT_EQ(press(KEY_ESCAPE), Lines({ "third cancel" }));
    group->SetHidden(true);
    EXPECT_EQ(press(KEY_ENTER), Lines());

    group->SetHidden(false);
    panel->Activate();
    Log();
    EXPECT_EQ(press(KEY_ENTER), Lines({ "panel key 13", "panel keyup 13" }));

    gui->SetFocus(nullptr);
    Log();
    // popupmenu is static and outlives the fixture, so it has to be cleared again below or it
    // would carry over into later tests.
    Interface::popupmenu = panel;
    press(KEY_ESCAPE);
    EXPECT_TRUE(panel->Collapsed());
    Interface::popupmenu = nullptr;
}

TEST_F(FocusTest, HotKeysNeedExactlyTheirModifiers)
{
    const auto command = Add("command", 10, 10, 50, 50), focus = Add("focus", 100, 10, 50, 50);
    static int calls;
    calls = 0;
    ListenEvent(EVENT_WIDGETACTION, command,
                [](const Event& event, std::shared_ptr<Object>) { return ++calls, event.data == 7; });
    gui->SetHotKey(KEY_S, 5, Event(EVENT_WIDGETACTION, command, 7)); // Ctrl+Shift+S
    const auto press = [&]
    {
        Input::KeyDown(KEY_CONTROL);
        Input::Key(KEY_SHIFT, KEY_S);
        Input::KeyUp(KEY_CONTROL);
        Settle();
        return std::exchange(calls, 0);
    };
    EXPECT_EQ(press(), 1);
    Input::Key(KEY_CONTROL, KEY_S);
    Settle();
    EXPECT_EQ(calls, 0);
    focus->Activate();
    EXPECT_EQ(press(), 1);
    // The focus is asked first: a key that it uses up no longer sets off the hot key.
    focus->usesup = true;
    EXPECT_EQ(press(), 0);
    gui->SetFocus(nullptr);
    command->Disable();
    EXPECT_EQ(press(), 0);

    // Key codes far outside the range of real keys must not touch the set of held keys. The last
    // one is the lowest int, written so that the literal doesn't overflow.
    for (int key : { -1, 1024, 0x7FFFFFFF, -0x7FFFFFFF - 1 })
        for (int id : { EVENT_KEYDOWN, EVENT_KEYREPEAT, EVENT_KEYUP, EVENT_KEYCHAR })
            gui->ProcessEvent(id, window, key);
    EXPECT_TRUE(gui->keys.none());
}
