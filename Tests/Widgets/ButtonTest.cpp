/*
 * Drives buttons, sliders, a progress bar and tabs with mouse and keys, and compares what they
 * tell their listeners with what is expected. Watch gives a widget a name under which its events
 * are noted, and Log hands the noted lines over and starts afresh, so each check sees just what
 * came since the last one. Several tests hide, move, disable or remove a widget while the mouse is
 * over it or holds it, because hover, press and timers must then end without a further mouse
 * event.
 */
#include "Tests/Widgets/WidgetTest.h"

#include "GUI/Widgets/Button.h"
#include "GUI/Widgets/Menu.h"
#include "GUI/Widgets/ProgressBar.h"
#include "GUI/Widgets/Slider.h"
#include "GUI/Widgets/Tabber.h"
#include "GUI/Widgets/TreeView.h"

#include <algorithm>

using namespace Corvane;

namespace
{

class ButtonTest : public WidgetTest
{
protected:
    // The name serves as caption and as the name in the log. The shape goes through At, so that
    // the button fits the scale that ForEachScale has set.
    std::shared_ptr<Button> AddButton(const char* name, int x, int style)
    {
        const auto button = CreateButton(name, At(x), At(10), At(50), At(24), gui->background, style);
        Watch(button, name);
        return button;
    }
};

}

// Each case runs enabled and disabled; a disabled button has to stay silent and keep its state.
TEST_F(ButtonTest, AnswersTheMouseByItsKind)
{
    // Inside this test the name hides the Input that moves the mouse elsewhere, so the cases go
    // through Click and Drag.
    enum Input
    {
        CLICK,
        RIGHTCLICK,
        RELEASE_OUTSIDE,
        PRESS_OUTSIDE
    };
    // States are plain numbers, with -1 for indeterminate, and the number at the end of an action
    // line is the new state. A toggle or check box that was pressed takes the release wherever it
    // happens, while a plain button needs it over itself. A radio button that is selected already
    // tells nothing.
    const struct
    {
        int style;
        int before;
        Input input;
        Lines events;
        int after;
    } cases[] = {
        { BUTTON_DEFAULT, 0, CLICK, { "a action 0" }, 0 },
        { BUTTON_DEFAULT, 0, RIGHTCLICK, { "a menu 0" }, 0 },
        { BUTTON_DEFAULT, 0, RELEASE_OUTSIDE, {}, 0 },
        { BUTTON_DEFAULT, 0, PRESS_OUTSIDE, {}, 0 },
        { BUTTON_OK, 0, CLICK, { "a action 0" }, 0 },
        { BUTTON_TOOLBAR, 0, CLICK, { "a action 0" }, 0 },
        { BUTTON_TOGGLE, 0, CLICK, { "a action 1" }, 1 },
        { BUTTON_TOGGLE, 1, CLICK, { "a action 0" }, 0 },
        { BUTTON_TOGGLE, 0, RELEASE_OUTSIDE, { "a action 1" }, 1 },
        { BUTTON_CHECKBOX, -1, CLICK, { "a action 1" }, 1 },
        { BUTTON_CHECKBOX, 1, RELEASE_OUTSIDE, { "a action 0" }, 0 },
        { BUTTON_CHECKBOX, 0, RIGHTCLICK, { "a menu 0" }, 0 },
        { BUTTON_CHECKBOX, 0, PRESS_OUTSIDE, {}, 0 },
        { BUTTON_RADIO, 0, CLICK, { "a action 1" }, 1 },
        { BUTTON_RADIO, 1, CLICK, {}, 1 },
    };
    for (const auto& test : cases)
        for (const bool disabled : { false, true })
            ForEachScale(
                [&]
                {
                    SCOPED_TRACE("style " + std::to_string(test.style) + " input " + std::to_string(test.input));
                    const auto button = AddButton("a", 10, test.style);
                    button->SetState(static_cast<WidgetState>(test.before));
                    if (disabled) button->Disable();
                    switch (test.input)
                    {
                    case CLICK: Click(button, 5, 5); break;
                    case RIGHTCLICK: Click(button, 5, 5, 2); break;
                    // The button is 50 by 24, so 90,50 lies outside of it in both directions.
                    case RELEASE_OUTSIDE: Drag(button, 5, 5, 90, 50); break;
                    case PRESS_OUTSIDE: Drag(button, 90, 50, 5, 5); break;
                    }
                    EXPECT_EQ(Log(), disabled ? Lines() : test.events);
                    EXPECT_EQ(button->GetState(), disabled ? test.before : test.after);
                });
}

TEST_F(ButtonTest, IsLitOnlyUnderTheMouse)
{
    const auto panel = CreatePanel(0, 0, 200, 100, gui->background);
    const auto button = CreateButton(u"", 10, 10, 50, 24, panel);
    // The mouse comes to rest where the button will appear; showing it must light it without
    // another move, and moving it away must put it out.
    button->SetHidden(true);
    MoveTo(panel, 20, 20);
    button->SetHidden(false);
    EXPECT_TRUE(button->hovered);
    button->SetShape(70, 10, 50, 24);
    EXPECT_FALSE(button->hovered);

    button->SetHidden(true);
    panel->SetHidden(true);
    // The button is put back under the resting mouse and shown while its panel is still hidden. If
    // that lit it, it would stay lit when the panel appears after the mouse has gone.
    button->SetShape(10, 10, 50, 24);
    button->SetHidden(false);
    MoveTo(gui->background, 300, 20);
    panel->SetHidden(false);
    EXPECT_FALSE(button->hovered) << "it appeared on a hidden page";

    MoveTo(panel, 20, 20);
    EXPECT_TRUE(button->hovered);
    // The mouse moves away while the window is hidden, so the hover has to be checked again when
    // the window returns.
    window->Hide();
    Input::Move(0, 0);
    window->Show();
    Settle();
    EXPECT_FALSE(button->hovered) << "the mouse has left while the window was hidden";
}

// The listener of the button itself opens a menu or a panel over it, on a left or a right click.
// The mouse does not move meanwhile, so the button has to lose its hover because of what covers
// it.
TEST_F(ButtonTest, GoesOutUnderWhatOpensAboveIt)
{
    const auto menu = CreateMenu(u"", gui);
    CreateMenu(u"Entry", menu);
    for (const EventId id : { EVENT_WIDGETACTION, EVENT_WIDGETMENU })
        for (const bool popup : { false, true })
        {
            SCOPED_TRACE(popup ? "menu" : "panel");
            const auto button = CreateButton(u"", 10, 10, 50, 24, gui->background);
            // Created after the button, so it lies above it, and large enough to hide it
            // completely.
            const auto cover = CreatePanel(0, 0, 200, 100, gui->background);
            cover->SetHidden(true);
            ListenEvent(id, button,
                        [&]
                        {
                            if (popup)
                                PopupMenu(window, menu, 20, 20);
                            else
                                cover->SetHidden(false);
                        });
            MoveTo(gui->background, 300, 200);
            MoveTo(button, 15, 15);
            EXPECT_TRUE(button->hovered);
            Input::Click(id == EVENT_WIDGETMENU ? 2 : 1);
            Settle();
            EXPECT_FALSE(button->hovered);
            // Still over the button's place, but covered: a small move must not light it again.
            MoveTo(button, 18, 15);
            EXPECT_FALSE(button->hovered);
            Click(gui->background, 300, 200);
            EXPECT_FALSE(button->hovered);
            // Goes through a copy, since SetParent takes the widget out of the very list. The
            // listeners hold variables of this round by reference, so the button has to go before
            // the next one.
            for (const Widget& widget : std::vector(gui->background->kids)) widget->SetParent(nullptr);
        }
}

// Holds each of six widgets, then disables, hides or detaches it or its page, and releases the
// mouse. Nothing may be told or changed after that.
TEST_F(ButtonTest, WhatGoesWhileItIsHeldDoesNothing)
{
    const std::function<void(const Widget&)> ways[] = {
        [](const Widget& widget) { widget->Disable(); },
        [](const Widget& widget) { widget->GetParent()->Disable(); },
        [](const Widget& widget) { widget->SetHidden(true); },
        [](const Widget& widget) { widget->GetParent()->SetHidden(true); },
        [](const Widget& widget) { widget->SetParent(nullptr); },
        [](const Widget& widget) { widget->GetParent()->SetParent(nullptr); },
    };
    for (size_t way = 0; way < std::size(ways); ++way)
    {
        // One page serves all widgets of a way. The widget itself is not restored afterwards, as
        // each is tried just once per page.
        const auto page = CreatePanel(0, 0, 300, 250, gui->background);
        const auto tree = CreateTreeView(150, 10, 100, 100, page, TREEVIEW_DRAGANDDROP);
        for (const char* text : { "a", "b", "c" }) tree->root->AddNode(text);
        int drops = 0;
        AddListener(EVENT_WIDGETDROP, tree->root->kids[0], [&](const Event&) { return ++drops, true; });
        const auto slider = CreateSlider(10, 130, 100, 20, page);
        const auto stepper = CreateSlider(10, 160, 100, 20, page, SLIDER_STEPPER);
        stepper->SetValue(5);
        const Widget widgets[] = { CreateButton(u"", 10, 10, 50, 24, page),
                                   CreateButton(u"", 10, 40, 50, 24, page, BUTTON_CHECKBOX),
                                   CreateButton(u"", 10, 70, 50, 24, page, BUTTON_RADIO),
                                   slider,
                                   stepper,
                                   tree };
        for (size_t i = 0; i < std::size(widgets); ++i)
        {
            SCOPED_TRACE("way " + std::to_string(way) + ", widget " + std::to_string(i));
            const Widget& widget = widgets[i];
            const iVec2 corner = widget->position;
            Watch(widget, "w");
            // The short move after the press lets a drag begin in the tree and in the slider.
            Press(widget, widget == tree ? 50 : 5, 8);
            MoveTo(widget, widget == tree ? 50 : 7, 9);
            // Drops what the press itself has told; the value is read after it for the same
            // reason, as a slider may have moved already.
            Log();
            const double value = widget->GetValue();
            ways[way](widget);
            // For the stepper the repeat timer has to be gone, or the value would go on changing
            // while the arrow is held. The other widgets pass at once.
            EXPECT_TRUE(widget != stepper || WaitFor([&] { return !stepper->repeattimer; }));
            MoveTo(gui->background, corner.x + 50, corner.y + 50);
            // Back to the place of the press, since a plain button would act on a release there.
            // The tree gets its release elsewhere, as a drop would.
            if (widget != tree) MoveTo(gui->background, corner.x + 5, corner.y + 8);
            Release();
            EXPECT_EQ(Log(), Lines());
            EXPECT_EQ(widget->GetValue(), value);
            // Check box and radio button change on the release, so here they must still be
            // unselected.
            EXPECT_EQ(widget->GetState(), WIDGETSTATE_UNSELECTED);
            EXPECT_EQ(drops, 0);
            // Undoes each of the ways that touch the page, whichever it was.
            page->Enable();
            page->SetHidden(false);
            page->SetParent(gui->background);
        }
        page->SetParent(nullptr);
    }
    // By its own listener, in the middle of the press.
    const auto stepper = CreateSlider(10, 10, 100, 20, gui->background, SLIDER_STEPPER);
    ListenEvent(EVENT_WIDGETACTION, stepper, [&] { stepper->Disable(); });
    Press(stepper, 80, 10);
    // The first step is taken before the listener disables the stepper, hence the value 1, but no
    // repetition may follow it.
    EXPECT_EQ(stepper->repeattimer, nullptr);
    EXPECT_EQ(stepper->GetValue(), 1);
    Release();
}

TEST_F(ButtonTest, TheIconStandsBesideTheText)
{
    const WString text = u"a button with a long text";
    for (const bool bold : { false, true })
    {
        // Bold letters are wider, so an icon placed by the width of the plain text would be too
        // far right.
        gui->selectedtextbold = bold;
        const auto button = CreateButton(text, 10, 10, 300, 24, gui->background, BUTTON_OK);
        button->SetIcon(gui->icons.checkmark);
        Settle();
        // Looks for the block that draws the button's own pixmap.
        const auto picture = std::ranges::find(button->blocks, button->pixmap, &WidgetBlock::pixmap);
        ASSERT_NE(picture, button->blocks.end());
        // The text is centred and the icon ends 4 pixels before it: with 300 pixels and a text of
        // 160, the text starts at 70 and the icon ends at 66, give or take one for rounding.
        const int left = (button->size.x - gui->GetTextWidth(nullptr, 1, text, bold)) / 2;
        EXPECT_NEAR(picture->position.x + picture->size.x, left - 4, 1);
    }
}

TEST_F(ButtonTest, OneRadioButtonOfAParentIsSelected)
{
    const auto a = AddButton("a", 10, BUTTON_RADIO), b = AddButton("b", 70, BUTTON_RADIO),
               c = AddButton("c", 130, BUTTON_RADIO), box = AddButton("box", 190, BUTTON_CHECKBOX);
    const auto states = [&] { return std::vector<int>{ a->state, b->state, c->state, box->state }; };
    box->SetState(true);
    a->SetState(true);
    b->SetState(WIDGETSTATE_INDETERMINATE);
    // An indeterminate button does not count as selected, so a keeps its state, and the check box
    // takes no part at all.
    EXPECT_EQ(states(), std::vector<int>({ 1, -1, 0, 1 }));
    Click(c, 5, 5);
    // The click clears both others, the indeterminate one too, and they tell it before the clicked
    // one does.
    EXPECT_EQ(Log(), Lines({ "a action 0", "b action 0", "c action 1" }));
    EXPECT_EQ(states(), std::vector<int>({ 0, 0, 1, 1 }));
    a->SetState(true); // by the program: nothing is told
    EXPECT_EQ(Log(), Lines());
    EXPECT_EQ(states(), std::vector<int>({ 1, 0, 0, 1 }));

    // Also when another one comes to them.
    const auto panel = CreatePanel(10, 100, 200, 50, gui->background);
    // Under another parent b can be selected without touching a. When it returns selected, the
    // newcomer wins and a is cleared, silently. The same is then done with a, through the
    // SetParent that takes an index.
    b->SetParent(panel);
    b->SetState(true);
    b->SetParent(gui->background);
    EXPECT_EQ(states(), std::vector<int>({ 0, 1, 0, 1 }));
    a->SetParent(panel);
    a->SetState(true);
    a->SetParent(gui->background, 0);
    EXPECT_EQ(states(), std::vector<int>({ 1, 0, 0, 1 }));
    EXPECT_EQ(Log(), Lines());
}

TEST_F(ButtonTest, EnterAndEscapePressTheFirstOnesThatCanBePressed)
{
    const auto greyed = AddButton("greyed", 10, BUTTON_OK), hidden = AddButton("hidden", 70, BUTTON_OK),
               ok = AddButton("ok", 130, BUTTON_OK), cancel = AddButton("cancel", 190, BUTTON_CANCEL);
    greyed->Disable();
    hidden->SetHidden(true);
    Click(gui->background, 5, 200);
    // Without a focus the keys go to the first OK and the first cancel button that are enabled and
    // visible.
    gui->SetFocus(nullptr);
    Key(KEY_ENTER);
    Key(KEY_ESCAPE);
    EXPECT_EQ(Log(), Lines({ "ok action 0", "cancel action 0" }));
    Click(cancel, 5, 5);
    Key(KEY_ENTER); // belongs to the widget with the focus
    // The one line comes from the click; Enter has reached neither the OK button nor pressed this
    // one.
    EXPECT_EQ(Log(), Lines({ "cancel action 0" }));
}

TEST_F(ButtonTest, AListenerMayRemoveTheButtonAndItsPanel)
{
    for (const int style : { BUTTON_DEFAULT, BUTTON_TOGGLE, BUTTON_RADIO }) // each appears under the resting mouse
    {
        // Held weakly, so that after the removal just a forgotten reference, such as one for hover
        // or focus, could keep the panel alive.
        const std::weak_ptr<Panel> panel = CreatePanel(0, 0, 200, 100, gui->background);
        for (int i = 0; i < 2; ++i)
            ListenEvent(EVENT_WIDGETACTION, CreateButton(u"", 10 + 60 * i, 10, 50, 24, panel.lock(), style),
                        [panel]
                        {
                            if (const auto parent = panel.lock()) parent->SetParent(nullptr);
                        });
        // With radio buttons, the click on the second one makes this one tell its change first,
        // and its listener removes the panel while the click is still being handled.
        panel.lock()->kids[0]->SetState(true);
        Input::Click(X + 75, Y + 15);
        Settle();
        EXPECT_TRUE(panel.expired());
    }
}

TEST_F(ButtonTest, ProgressFillsTheInsideOfTheBar)
{
    const auto bar = CreateProgressBar(10, 10, 102, 20, gui->background);
    const struct
    {
        // The bar is 102 wide with a border of one pixel on each side, which leaves 100: 0.5 fills
        // 50 of them, and values outside 0 to 1 are limited.
        double progress;
        int length;
    } cases[] = { { -1, 0 }, { 0, 0 }, { 0.5, 50 }, { 1, 100 }, { 7, 100 } };
    for (const auto& test : cases)
    {
        bar->SetProgress(test.progress);
        Settle();
        // Column x counts from the left edge of the bar, so 1 is the first one inside; clearly
        // more blue than red means filled.
        const auto filled = [&](int x)
        {
            const auto pixel = Input::GetPixel(X + 10 + x, Y + 20);
            return pixel.b > pixel.r + 50;
        };
        for (const int x : { 1, 50, 51, 100 }) EXPECT_EQ(filled(x), x <= test.length) << test.progress << " at " << x;
        EXPECT_FALSE(filled(0) || filled(101)); // the border
    }
}

TEST_F(ButtonTest, TabsAreChosenByMouseAndKeys)
{
    for (const int style : { TABBER_DEFAULT, TABBER_FLAT })
        ForEachScale(
            [&]
            {
                const auto tabber = CreateTabber(At(10), At(10), At(180), At(80), gui->background, style);
                Watch(tabber, "tabs");
                Key(KEY_RIGHT); // no tabs
                for (const char* text : { "i", "ii", "iii" }) tabber->AddItem(text);
                Settle();
                // Tab rectangles are in scaled pixels, with the width in z; dividing by At(1)
                // gives the units that Click takes.
                const auto middle = [&](int tab)
                { return (tabber->tabrects.at(tab).x + tabber->tabrects.at(tab).z / 2) / At(1); };
                Click(tabber, middle(1), 10);
                Click(tabber, middle(1), 15);
                Click(tabber, middle(0), 15, 2);
                Click(tabber, middle(1), 40); // the page
                // A click on the chosen tab tells it again, a right click tells the tab without
                // choosing it, and the page and the key before there were tabs tell nothing.
                EXPECT_EQ(Log(), Lines({ "tabs select 1", "tabs select 1", "tabs menu 0" }));
                for (const int key : { KEY_RIGHT, KEY_DOWN, KEY_LEFT, KEY_UP, KEY_LEFT }) Key(key);
                // Five keys give three events: from the last tab the selection does not wrap round
                // to the first.
                EXPECT_EQ(Log(), Lines({ "tabs select 2", "tabs select 1", "tabs select 0" }));
                EXPECT_EQ(tabber->GetSelectedItem(), 0);
                // The row of tabs takes 32 scaled units, and the style of value 0 another 2 pixels
                // that are not scaled: of a height of 80 at scale 1, 48 or 46 remain.
                EXPECT_EQ(tabber->ClientSize().y, tabber->size.y - At(32) - (style ? 0 : 2));
            });
}
