/*
 * Checks combo box lists, menu bars and context menus, whose lists open in child windows of their
 * own. PopupTest builds the widgets and watches them by name; a test then opens a list with the
 * mouse, the keys or a call, CheckPopup tests what holds for any open list, and Log shows the
 * events up to then. Much of it is about endings: what closes a list, what the next click does,
 * and whether widgets may go away while their list is open or their event is running.
 */
#include "Tests/Widgets/WidgetTest.h"

#include "GUI/Display.h"
#include "GUI/Widgets/ComboBox.h"
#include "GUI/Widgets/ListBox.h"
#include "GUI/Widgets/Menu.h"
#include "GUI/Widgets/MenuPanel.h"
#include "GUI/Widgets/TextField.h"
#include "GUI/Widgets/TreeView.h"
#include "Graphics/Icon.h"

using namespace Corvane;

namespace
{

/// Lists that open in windows of their own.
class PopupTest : public WidgetTest
{
protected:
    // The size is scaled but x and y are taken as they are, so tests at several scales pass them
    // through At.
    std::shared_ptr<ComboBox> AddComboBox(int x, int y, int items, int style = COMBOBOX_DEFAULT)
    {
        const auto box = CreateComboBox(x, y, At(100), At(24), gui->background, style);
        for (int i = 0; i < items; ++i) box->AddItem(u"Item " + WString(i));
        Watch(box, "box");
        Settle();
        return box;
    }

    /// A bar with File (New, Recent (one, two), a line, Save) and Edit (Undo).
    void AddMenu()
    {
        // The parent decides the role: the menu on the background is the bar, its kids are the
        // titles, and their kids are the entries. An entry with empty text becomes a dividing
        // line.
        bar = CreateMenu(u"", gui->background);
        file = CreateMenu(u"File", bar);
        // The last number holds the modifier bits of the shortcut, where 1 is Ctrl.
        create = CreateMenu(u"New", file, KEY_N, 1);
        recent = CreateMenu(u"Recent", file);
        one = CreateMenu(u"one", recent);
        two = CreateMenu(u"two", recent, KEY_D2, 1);
        CreateMenu(u"", file);
        save = CreateMenu(u"Save", file);
        edit = CreateMenu(u"Edit", bar);
        undo = CreateMenu(u"Undo", edit);
        // The event names come from the texts, so an expected "two action 0" means the entry
        // called two. The dividing line is not watched.
        for (const auto& menu : { bar, file, create, recent, one, two, save, edit, undo })
            Watch(menu, menu->text.ToUtf8());
        Settle();
    }

    void MoveWindow(int x, int y)
    {
        window->SetShape(x, y, WIDTH, HEIGHT);
        Settle();
    }

    /// Everything that a popup owes its user, whatever it shows.
    void CheckPopup(const Popup& popup)
    {
        Settle();
        ASSERT_TRUE(popup.IsShown());
        // x and y are the corner of the usable screen, z and w its width and height.
        const iVec4 screen = window->display->ClientArea();
        const iVec2 corner = popup.window->GetPosition(true), end = corner + popup.window->GetSize();
        EXPECT_TRUE(corner.x >= screen.x && corner.y >= screen.y);
        EXPECT_TRUE(end.x <= screen.x + screen.z && end.y <= screen.y + screen.w);
        // Opening a list must not take the activation away from the window that it belongs to.
        EXPECT_EQ(ActiveWindow(), window);
    }

    /// The middle of an entry in its list.
    void MoveToEntry(const std::shared_ptr<Menu>& entry)
    {
        // An entry is shown in the panel of its parent, which has to be a Menu since the cast is
        // not checked.
        const auto panel = std::static_pointer_cast<Menu>(entry->GetParent())->panel;
        // Walks down the panel: a margin of 4, then 9 for each line and 24 for each entry. Save
        // lies below two entries and a line, so y is 4 + 24 + 24 + 9 = 61 and its middle is at 73.
        // These are sizes before scaling.
        int y = 4;
        for (const WidgetItem& item : panel->items)
        {
            if (item.extra == entry) break;
            y += item.text.empty() ? 9 : 24;
        }
        // Moves twice, so that the mouse is in motion inside the panel even if it stood on the
        // first point already.
        MoveTo(panel, 50, y + 12);
        MoveTo(panel, 60, y + 12);
    }

    void ClickEntry(const std::shared_ptr<Menu>& entry)
    {
        MoveToEntry(entry);
        Input::Click();
        Settle();
    }

    std::shared_ptr<Menu> bar, file, create, recent, one, two, save, edit, undo;
};

}

// Combo box

TEST_F(PopupTest, AComboBoxIsChosenFromByMouseAndKeys)
{
    ForEachScale(
        [&]
        {
            const auto box = AddComboBox(At(10), At(10), 4);
            Click(box, 5, 5);
            CheckPopup(box->popup);
            const int row = box->list->GetItemHeight() / At(1);
            // The middle of row 2. Hovering selects in the list alone; the box keeps -1 until the
            // click.
            MoveTo(box->list, 20, 2 * row + row / 2); // the list follows the mouse
            EXPECT_EQ(box->list->GetSelectedItem(), 2);
            EXPECT_EQ(box->GetSelectedItem(), -1);
            Input::Click();
            EXPECT_EQ(Log(), Lines({ "box open 0", "box select 2" }));
            EXPECT_FALSE(box->open || box->popup.IsShown());
            EXPECT_EQ(gui->GetFocus(), box);

            Key(KEY_DOWN);
            Key(KEY_DOWN); // is the last one already
            Click(box, 50, 5);
            // Two steps up from item 3 and Enter give item 1.
            for (const int key : { KEY_UP, KEY_UP, KEY_ENTER }) Key(key);
            Click(box, 90, 5);
            // The first Escape closes the list and gives up the step to item 0; the second finds
            // nothing to close.
            for (const int key : { KEY_UP, KEY_ESCAPE, KEY_ESCAPE }) Key(key);
            MoveTo(box, 20, 5);
            // With the list closed the wheel selects at once. It goes from 1 to 0, which shows
            // that Escape had kept 1, and the second turn has nowhere left to go.
            Wheel(-1);
            Wheel(-1);
            EXPECT_EQ(Log(), Lines({ "box select 3", "box open 0", "box select 1", "box close 0", "box open 0",
                                     "box close 0", "box select 0" }));
            EXPECT_EQ(ActiveWindow(), window);
        });
}

TEST_F(PopupTest, AComboBoxOpensWhereThereIsRoom)
{
    const iVec4 screen = window->display->ClientArea();
    // No items, a few, and more than the screen has room for, each at the upper left, at the lower
    // right and with the window hanging over the right edge.
    for (const int items : { 0, 3, 200 })
        for (const iVec2 corner :
             { iVec2(0, 0), iVec2(screen.z - WIDTH, screen.w - HEIGHT), iVec2(screen.z - 50, 300) })
        {
            SCOPED_TRACE(std::to_string(items) + " items at " + std::to_string(corner.y));
            MoveWindow(corner.x, corner.y);
            const auto box = AddComboBox(5, HEIGHT - 30, items);
            const std::string longtext(60, 'w');
            // Makes the list wider than its box, which matters most near the right edge. An empty
            // box has no item 1.
            if (items) box->SetItemText(1, longtext);
            box->SelectItem(items - 1);
            box->OpenList();
            CheckPopup(box->popup);
            const iVec2 shape = box->popup.window->GetSize(), place = box->popup.window->GetPosition(true);
            // Apart from the 2 pixels of its border the list holds whole rows, even when the
            // screen limits its height.
            EXPECT_EQ((shape.y - 2) % box->list->GetItemHeight(), 0);
            const int top = corner.y + box->position.y, bottom = top + box->size.y;
            EXPECT_TRUE(place.y == bottom - 1 || place.y + shape.y == top + 1); // it shares a border with the box
            box->SetParent(nullptr);
        }
    MoveWindow(X, Y);
}

TEST_F(PopupTest, TheListOfAComboBoxHasRoomForItsItems)
{
    const WString text = u"longer than the combo box is wide";
    const auto box = AddComboBox(10, 10, 1);
    box->SetItemText(0, text);
    box->SetItemIcon(0, gui->icons.checkmark);
    box->OpenList();
    const int width = box->popup.window->GetSize().x;
    // With 3 as the last argument the list needs two icon widths more than before, and the open
    // window is resized at once.
    box->SetItemIcon(0, gui->icons.checkmark, 3);
    EXPECT_EQ(box->popup.window->GetSize().x, width + 2 * gui->icons.checkmark->size.x);

    // Bold text may be wider. With the icon gone, the list still has to exceed the width of its
    // text in bold, or the selected item would not fit.
    gui->selectedtextbold = true;
    box->SetItemIcon(0, nullptr);
    EXPECT_GT(box->popup.window->GetSize().x, gui->GetTextWidth(nullptr, 1, text, true));
}

TEST_F(PopupTest, AComboBoxFollowsItsItemsWhileItIsOpen)
{
    const auto box = AddComboBox(10, 10, 2);
    Click(box, 5, 5);
    const int row = box->list->GetItemHeight();
    box->AddItem(u"more");
    box->SetItemText(0, u"first");
    // Two items and the added one make three rows, with 2 pixels for the border.
    EXPECT_EQ(box->popup.window->GetSize().y, 3 * row + 2);
    EXPECT_EQ(box->list->GetItemText(0), u"first");
    const iVec2 corner = box->popup.window->GetPosition(true);
    // Moves the box from (10, 10) to (50, 30), and the open list has to go along by the
    // difference.
    box->SetShape(50, 30, 120, 24);
    EXPECT_EQ(box->popup.window->GetPosition(true), corner + iVec2(40, 20));
    // Item 0 is called first by now and item 2 more, so Item 1 alone matches. The click on the top
    // row has to yield index 1, not the row number.
    box->SetFilter(u"Item");
    EXPECT_EQ(box->list->CountRows(), 1);
    Click(box->list, 10, 5);
    EXPECT_EQ(box->GetSelectedItem(), 1);
    EXPECT_EQ(Log(), Lines({ "box open 0", "box select 1" }));
}

TEST_F(PopupTest, WhatOpensAgainForgetsWhereTheMouseWas)
{
    const auto box = AddComboBox(200, 100, 4);
    Click(box, 5, 5);
    // Leaves the mouse where the row of item 2 was. When the list opens again there, it must show
    // the selected item 0 and not the row under the mouse.
    Click(box->list, 20, 2 * box->list->GetItemHeight() + 5);
    EXPECT_EQ(box->GetSelectedItem(), 2);
    box->SelectItem(0);
    box->AddItem(u"Item 4"); // so the list has another size
    Click(box, 5, 5);
    EXPECT_EQ(box->list->GetSelectedItem(), 0);

    AddMenu();
    Click(bar, 5, 5);
    ClickEntry(create);
    // Changes the height of the panel while it is closed, with the mouse still where New was
    // chosen.
    CreateMenu(u"Quit", file);
    Click(bar, 5, 5);
    ASSERT_TRUE(file->popup.IsShown());
    EXPECT_EQ(file->panel->hoveritem, -1);
}

TEST_F(PopupTest, AnOpenComboBoxTakesNewColors)
{
    const auto box = AddComboBox(10, 10, 2);
    // Two colours reach the list by different ways: its own background, and the whole table that
    // its scrollbar uses.
    const auto GetShown = [&] { return std::pair(box->list->color[WIDGETCOLOR_SUNKEN], box->list->scrollbar->color); };
    box->OpenList();
    // Written straight into the table. SetColor of the interface would close the list, as
    // ListsCloseWhenTheirUserGoesElsewhere shows, so the refresh is asked for by hand here.
    gui->colors[WIDGETCOLOR_POPUP] = Vec4(1, 0, 0, 1);
    box->RefreshPopupColors();
    EXPECT_TRUE(box->open);
    EXPECT_EQ(GetShown(), std::pair(gui->colors[WIDGETCOLOR_POPUP], gui->colors));
    // A colour set on the box itself goes before the one of the interface.
    box->SetPopupColor(0, 1, 0, 1, WIDGETCOLOR_POPUP);
    EXPECT_TRUE(box->open);
    EXPECT_EQ(GetShown().first, Vec4(0, 1, 0, 1));
}

TEST_F(PopupTest, ListsCloseWhenTheirUserGoesElsewhere)
{
    AddMenu();
    const auto box = AddComboBox(10, 40, 4), greyed = AddComboBox(150, 40, 4);
    greyed->Disable();
    const auto inner = CreateWindow(u"", 330, 200, 40, 40, window, WINDOW_CHILD);
    // Each way is taken twice, once from the combo box and once from a menu with two levels open.
    // Those that move the window or change the scale therefore switch back and forth: x goes from
    // X to X + 20 and back, so something changes both times.
    const struct
    {
        const char* name;
        std::function<void()> leave;
    } ways[] = {
        { "press beside", [&] { Click(gui->background, 300, 250); } },
        { "press on something disabled", [&] { Click(greyed, 5, 5); } },
        { "press in a window inside",
          [&]
          {
              const iVec2 corner = inner->GetPosition(true);
              Input::Click(corner.x + 20, corner.y + 20);
          } },
        { "Escape", [&] { Key(KEY_ESCAPE); } },
        { "other window",
          [&]
          {
              const auto other = CreateWindow(u"", 900, 100, 100, 100);
              other->Activate();
              Settle();
              // Checked before the first window is active again, so that coming back cannot be
              // what closes the lists.
              EXPECT_FALSE(box->open || file->popup.IsShown());
              window->Activate();
          } },
        { "window moved by the program", [&] { MoveWindow(X + (window->GetPosition().x == X ? 20 : 0), Y); } },
        { "new scale", [&] { gui->SetScale(gui->scale == 1 ? 2 : 1); } },
        { "new colours", [&] { gui->SetColor(Vec4(0.2f), WIDGETCOLOR_POPUP); } },
    };
    for (const auto& way : ways)
    {
        SCOPED_TRACE(way.name);
        Click(box, 5, 5);
        ASSERT_TRUE(box->popup.IsShown());
        way.leave();
        Settle();
        EXPECT_FALSE(box->open || box->popup.IsShown());
        // If the box still believed itself open, this click would close it instead.
        Click(box, 20, 5); // the first click opens it again
        EXPECT_TRUE(box->popup.IsShown());
        Click(box, 40, 5);

        Click(bar, 20, 5);
        MoveToEntry(recent);
        ASSERT_TRUE(file->popup.IsShown() && recent->popup.IsShown());
        way.leave();
        Settle();
        EXPECT_FALSE(file->popup.IsShown() || recent->popup.IsShown());
        Click(bar, 20, 10);
        EXPECT_TRUE(file->popup.IsShown());
        Click(bar, 20, 15);
        EXPECT_FALSE(file->popup.IsShown());
    }
}

TEST_F(PopupTest, ListsCloseWithTheWidgetsThatTheyHangOn)
{
    const auto panel = CreatePanel(0, 0, 300, 200, gui->background);
    AddMenu();
    bar->SetParent(panel);
    const auto box = AddComboBox(10, 40, 4);
    box->SetParent(panel);
    const auto other = CreatePanel(0, 0, 300, 200, gui->background);
    // Moving a widget in here puts it under a parent that takes no input, and that has to close
    // its list too.
    other->SetInteractive(false);
    // The panel returns to the background, and whatever lay on the panel returns to the panel.
    const auto goback = [&](const Widget& widget)
    { widget->SetParent(widget == panel ? Widget(gui->background) : panel); };
    const struct
    {
        const char* name;
        std::function<void(const Widget&)> act, undo;
    } cases[] = {
        { "hidden", [](const Widget& widget) { widget->SetHidden(true); },
          [](const Widget& widget) { widget->SetHidden(false); } },
        { "disabled", [](const Widget& widget) { widget->Disable(); }, [](const Widget& widget) { widget->Enable(); } },
        { "removed", [](const Widget& widget) { widget->SetParent(nullptr); }, goback },
        { "moved", [&](const Widget& widget) { widget->SetParent(other); }, goback },
    };
    for (const auto& test : cases)
        for (const bool outer : { false, true })
        {
            SCOPED_TRACE(test.name);
            // The first is acted on while the combo box is open, the second while the menu is.
            // With outer set, both are the panel around them, so the change has to reach the lists
            // through a parent.
            const Widget ends[] = { outer ? Widget(panel) : box, outer ? Widget(panel) : bar };
            Click(box, 5, 5);
            EXPECT_TRUE(box->popup.IsShown());
            // No events are handled between the act and the check: the list has to close within
            // the call.
            test.act(ends[0]);
            EXPECT_FALSE(box->open || box->popup.IsShown());
            test.undo(ends[0]);

            Click(bar, 20, 5);
            MoveToEntry(recent);
            EXPECT_TRUE(file->popup.IsShown() && recent->popup.IsShown());
            // Disabling an entry inside an open list is unlike disabling what the list hangs on.
            save->Disable(); // the list stays open for the others
            EXPECT_TRUE(file->popup.IsShown());
            test.act(ends[1]);
            EXPECT_FALSE(file->popup.IsShown() || recent->popup.IsShown());
            test.undo(ends[1]);
            save->Enable();
        }
}

TEST_F(PopupTest, ListsCloseWithTheirInterface)
{
    const auto box = AddComboBox(10, 40, 4);
    box->OpenList();
    // Lets go of the interface while the test still holds the box, so the box outlives it and has
    // to cope with that.
    gui = nullptr;
    EXPECT_FALSE(box->open || box->popup.IsShown());
    box->AddItem(u"more"); // a script may hold it for longer

    // The window stays and gets a new interface, on which AddMenu builds.
    gui = CreateInterface(window);
    AddMenu();
    Click(bar, 20, 5);
    ASSERT_TRUE(file->popup.IsShown());
    gui = nullptr;
    EXPECT_FALSE(file->popup.IsShown());
}

TEST_F(PopupTest, ClosedPopupsLeaveNothingBehind)
{
    {
        const auto box = AddComboBox(10, 10, 3);
        EXPECT_TRUE(window->kids.empty()); // made when it first opens
        Click(box, 5, 5);
        EXPECT_EQ(window->kids.size(), 1u);
        box->SetParent(nullptr);
    }
    Settle();
    EXPECT_TRUE(window->kids.empty());
    gui->SetFocus(nullptr);

    // Held weakly, here and in the listener, so that nothing in the test keeps the box alive once
    // the listener has removed it in the middle of its own select event.
    const std::weak_ptr<ComboBox> box = AddComboBox(10, 10, 3);
    ListenEvent(EVENT_WIDGETSELECT, box.lock(),
                [box]
                {
                    if (const auto self = box.lock()) self->SetParent(nullptr);
                });
    Click(box.lock(), 5, 5);
    Click(box.lock()->list, 5, 5);
    EXPECT_TRUE(box.expired());
    EXPECT_TRUE(window->kids.empty());
}

TEST_F(PopupTest, AnEditableComboBoxTellsWhatWasTyped)
{
    const auto box = AddComboBox(10, 10, 3, COMBOBOX_EDITABLE);
    WString typed;
    // The comma stores the text first and then returns true.
    AddListener(EVENT_WIDGETTEXT, box, [&](const Event& event) { return typed = event.text, true; });
    Click(box, 95, 10);
    Click(box->list, 10, 30);
    EXPECT_EQ(box->GetText(), u"Item 1");
    Click(box, 20, 10);
    // Replaces Item 1 as a whole. The click beside the box ends the typing and the text is
    // reported, while the selected index stays 1.
    Input::Type(u"my own");
    Click(gui->background, 300, 250);
    EXPECT_EQ(typed, u"my own");
    EXPECT_EQ(box->GetText(), u"my own");
    EXPECT_EQ(box->text, u"my own");
    EXPECT_EQ(box->GetSelectedItem(), 1);

    // Drops the events so far, so that the next check starts from nothing.
    Log();
    Click(box, 95, 10);
    Click(box->list, 10, 30); // the one that is selected already
    EXPECT_EQ(box->GetText(), u"Item 1");
    // Choosing the selected item counts as a choice here, because the typed text differed from it.
    // The second time the text agrees already and nothing but the opening is reported.
    EXPECT_EQ(Log(), Lines({ "box open 0", "box select 1" }));
    Click(box, 95, 10);
    Click(box->list, 10, 30);
    EXPECT_EQ(Log(), Lines({ "box open 0" }));

    box->SetText(u"my own");
    // Removes an item that is not selected, which leaves the typed text alone. Item 1 moves to
    // index 0, so the next removal hits the selected item, and the box takes up Item 2 instead.
    box->RemoveItem(0);
    EXPECT_EQ(box->GetText(), u"my own");
    box->RemoveItem(0);
    EXPECT_EQ(box->GetText(), u"Item 2");
    box->SetItemText(0, u"renamed");
    EXPECT_EQ(box->GetText(), u"renamed");
    box->SelectItem(-1);
    EXPECT_EQ(box->GetText(), u"");
    // Typed with nothing selected, so clearing the items does not touch it. Further down the text
    // came from the item last, and clearing takes it away.
    box->SetText(u"my own");
    box->ClearItems();
    EXPECT_EQ(box->GetText(), u"my own");
    box->AddItem(u"last", true);
    EXPECT_EQ(box->GetText(), u"last");
    EXPECT_EQ(box->text, u"last");
    box->ClearItems();
    EXPECT_EQ(box->GetText(), u"");

    box->SetTip(u"Type a name or choose one");
    for (const int x : { 95, 20 }) // its arrow and its text
    {
        // Leaves the box first, so that each of its two parts is entered anew.
        MoveTo(gui->background, 300, 250);
        MoveTo(box, x, 10);
        EXPECT_TRUE(gui->tooltiptimer) << x;
    }
}

TEST_F(PopupTest, TheTextOfAnEditableComboBoxFollowsItsLook)
{
    const auto box = AddComboBox(10, 10, 3, COMBOBOX_EDITABLE);
    const Vec4 own = box->GetColor(WIDGETCOLOR_FOREGROUND), red(1, 0, 0, 1), blue(0, 0, 1, 1);
    // A reference, so the checks below read the current colour of the inner text field, which is a
    // widget of its own.
    const Vec4& shown = box->textfield->color[WIDGETCOLOR_FOREGROUND];
    box->SetColor(red, WIDGETCOLOR_FOREGROUND);
    EXPECT_EQ(shown, red);
    box->SetColor(blue, WIDGETCOLOR_FOREGROUND, 30); // fades
    // The field has to arrive at the final colour of the fade, not just receive its beginning.
    EXPECT_TRUE(WaitFor([&] { return shown == blue; }));
    box->ResetColors();
    EXPECT_EQ(shown, own);
    box->SetFontBold(true);
    EXPECT_TRUE(box->textfield->fontbold);
}

// Menus

TEST_F(PopupTest, AMenuIsChosenFromInTwoLevels)
{
    ForEachScale(
        [&]
        {
            AddMenu();
            const iVec4 screen = window->display->ClientArea();
            // The second place leaves 40 pixels to the lower edge of the screen, too few for the
            // File list, so the lists have to find room elsewhere.
            for (const iVec2 corner : { iVec2(X, Y), iVec2(screen.z - WIDTH, screen.w - 40) })
            {
                MoveWindow(corner.x, corner.y);
                Click(bar, 20, 5);
                CheckPopup(file->popup);
                MoveToEntry(recent);
                CheckPopup(recent->popup);
                ClickEntry(two);
                EXPECT_EQ(Log(), Lines({ "two action 0" }));
                EXPECT_FALSE(file->popup.IsShown() || recent->popup.IsShown());
                // The shortcut of a nested entry works while the lists are closed and reports the
                // same event as the mouse.
                Key(KEY_CONTROL, KEY_D2);
                EXPECT_EQ(Log(), Lines({ "two action 0" }));

                Click(bar, 20, 10);
                // x 20 lies on File and 80 on Edit. No button is pressed on the way.
                MoveTo(bar, 80, 10); // the open list follows the mouse
                EXPECT_FALSE(file->popup.IsShown());
                CheckPopup(edit->popup);
                ClickEntry(undo);
                EXPECT_EQ(Log(), Lines({ "Undo action 0" }));
            }
            MoveWindow(X, Y);
        });
}

TEST_F(PopupTest, GreyedEntriesCannotBeChosen)
{
    AddMenu();
    create->Disable();
    Click(bar, 20, 5);
    ClickEntry(create);
    // A click on a greyed entry neither acts nor closes the list.
    EXPECT_TRUE(file->popup.IsShown());
    Key(KEY_ESCAPE);
    Key(KEY_CONTROL, KEY_N);
    EXPECT_EQ(Log(), Lines());
    create->Enable();
    Key(KEY_CONTROL, KEY_N);
    // Without Ctrl this is not the shortcut, so the two keys yield one action.
    Key(KEY_N);
    EXPECT_EQ(Log(), Lines({ "New action 0" }));
    // New itself is enabled at this point; its disabled parent is what silences the shortcut.
    file->Disable(); // with all of its entries
    Key(KEY_CONTROL, KEY_N);
    EXPECT_EQ(Log(), Lines());
}

TEST_F(PopupTest, AnOpenMenuShowsWhatItsEntriesBecome)
{
    AddMenu();
    Click(bar, 20, 5);
    create->SetText(u"Wait");
    Settle();
    // New is the first entry of File, and its text is found in the second block of the panel.
    EXPECT_EQ(file->panel->blocks[1].text, u"Wait");
    Click(gui->background, 300, 200);
}

TEST_F(PopupTest, ShortcutsHaveNames)
{
    // The modifiers are bits: 1 is Ctrl, 2 is Alt and 4 is Shift, so 5 is Ctrl with Shift and 7 is
    // all three. The names come in the order Alt, Ctrl, Shift. Key 0 means no shortcut, whatever
    // the modifiers are.
    const struct
    {
        int key, modifiers;
        const char16_t* text;
    } cases[] = {
        { 0, 1, u"" },
        { KEY_S, 5, u"Ctrl+Shift+S" },
        { KEY_S, 7, u"Alt+Ctrl+Shift+S" },
        { KEY_F12, 2, u"Alt+F12" },
        { KEY_D0, 0, u"0" },
        { KEY_NUMPAD7, 0, u"Numpad 7" },
        { KEY_DELETE, 4, u"Shift+Delete" },
        { KEY_BACKSLASH, 1, u"Ctrl+\\" },
        { 45, 1, u"Ctrl+" }, // has no name
    };
    const auto menu = CreateMenu(u"", gui->background);
    for (const auto& test : cases)
        EXPECT_EQ(CreateMenu(u"x", menu, test.key, test.modifiers)->GetShortcutText(), test.text);
}

TEST_F(PopupTest, AContextMenuOpensAtThePointer)
{
    // A context menu hangs on the interface itself and not on the background as a bar does.
    const auto menu = CreateMenu(u"", gui);
    Watch(menu, "menu");
    const auto copy = CreateMenu(u"Copy", menu), hidden = CreateMenu(u"Hidden", menu), more = CreateMenu(u"More", menu),
               last = CreateMenu(u"Last", more);
    Watch(last, "last");
    Watch(copy, "copy");
    hidden->SetHidden(true);
    std::shared_ptr<Object> told;
    // The object handed to PopupMenu has to arrive with the action, even from an entry one level
    // further down.
    AddListener(EVENT_WIDGETACTION, last, [&](const Event& event) { return told = event.extra, true; });

    const iVec4 screen = window->display->ClientArea();
    // At the second place the pointer is 150 - 100 = 50 pixels from the right edge and 10 from the
    // lower one, too little for a list of 164 by 56.
    for (const iVec2 corner : { iVec2(X, Y), iVec2(screen.z - 150, screen.w - 60) })
    {
        MoveWindow(corner.x, corner.y);
        Click(gui->background, 100, 50);
        const auto extra = std::make_shared<Object>();
        PopupMenu(window, menu, 100, 50, extra);
        CheckPopup(menu->popup);
        // The hidden entry takes no room: 2 * 24 for Copy and More and 2 * 4 for the margins make
        // 56.
        EXPECT_EQ(menu->popup.window->GetSize(), iVec2(164, 56));
        EXPECT_EQ(GetPopupMenu(), menu);
        MoveToEntry(more);
        CheckPopup(more->popup);
        ClickEntry(last);
        EXPECT_EQ(Log(), Lines({ "menu open 0", "last action 0" }));
        // Empties told while comparing, so that the second pass cannot succeed with the object of
        // the first.
        EXPECT_EQ(std::exchange(told, nullptr), extra);
        EXPECT_FALSE(menu->popup.IsShown() || more->popup.IsShown() || GetPopupMenu());
    }
    MoveWindow(X, Y);
    for (const bool escape : { true, false })
    {
        PopupMenu(window, menu, 10, 10);
        MoveToEntry(more);
        CheckPopup(more->popup);
        // A single Escape, or a single click beside, has to close both levels.
        if (escape)
            Key(KEY_ESCAPE);
        else
            Click(gui->background, 300, 200);
        EXPECT_FALSE(menu->popup.IsShown() || more->popup.IsShown() || GetPopupMenu());
    }
    // An entry inside a menu is refused with an exception, a widget that is no menu is ignored,
    // and a menu without a parent comes out as null.
    EXPECT_ANY_THROW(PopupMenu(window, copy, 0, 0));
    PopupMenu(window, gui->background, 0, 0); // no menu
    EXPECT_EQ(CreateMenu(u"", std::shared_ptr<Widget::element_type>()), nullptr);
}

TEST_F(PopupTest, EveryRightClickOpensTheContextMenu)
{
    const auto menu = CreateMenu(u"", gui), entry = CreateMenu(u"Copy", menu);
    const auto tree = CreateTreeView(10, 10, 380, 280, gui->background);
    for (int i = 0; i < 9; ++i) tree->root->AddNode(WString(i));
    AddListener(EVENT_WIDGETMENU, tree,
                [&](const Event& event)
                {
                    // The event tells a place within the tree, while PopupMenu counts from the
                    // corner of the window, so the position of the tree is added.
                    PopupMenu(window, menu, tree->position.x + event.position.x, tree->position.y + event.position.y);
                    return true;
                });
    // From the second click on the menu is open already. One right click has to close it and open
    // it again at the new place.
    for (const iVec2 place : { iVec2(200, 100), iVec2(20, 20), iVec2(30, 120) }) // the last one is still open
    {
        Click(tree, place.x, place.y, 2);
        EXPECT_EQ(menu->popup.window->GetPosition(true), Locate(tree, place.x, place.y));
        CheckPopup(menu->popup);
    }
    ClickEntry(entry);
    EXPECT_FALSE(menu->popup.IsShown());
    Click(tree, 200, 100, 2);
    CheckPopup(menu->popup);
    Key(KEY_ESCAPE);
}

TEST_F(PopupTest, AContextMenuServesEveryWindow)
{
    // The menu belongs to the first interface but is opened in the windows of both.
    const auto menu = CreateMenu(u"", gui), copy = CreateMenu(u"Copy", menu);
    Watch(copy, "copy");
    const auto second = CreateWindow(u"", X + 500, Y, WIDTH, HEIGHT, std::shared_ptr<Display>(), WINDOW_TITLEBAR);
    const auto other = CreateInterface(second);
    // Returns to the second window after the first, so the menu also has to open in a window that
    // it has left before.
    for (const auto& root : { other, gui, other })
    {
        const auto open = [&]
        {
            PopupMenu(root->GetWindow(), menu, 50, 50);
            Settle();
            EXPECT_TRUE(menu->popup.IsShown());
        };
        Click(root->background, 10, 10);
        open();
        Click(root->background, 300, 200);
        EXPECT_FALSE(menu->popup.IsShown());
        open();
        Key(KEY_ESCAPE);
        EXPECT_FALSE(menu->popup.IsShown());
        open();
        ClickEntry(copy);
        EXPECT_EQ(Log(), Lines({ "copy action 0" }));
    }
}

TEST_F(PopupTest, AMenuMayBeFilledWhenItOpensAndRemovedWhenItActs)
{
    AddMenu();
    Click(bar, 20, 5);
    MoveToEntry(create);
    // The entry is under the mouse in the open list when it loses its parent. The click must still
    // reach it, and the member create keeps it alive for that.
    create->SetParent(nullptr); // the list still shows it
    Input::Click();
    Settle();
    EXPECT_TRUE(bar->Collapsed());
    EXPECT_EQ(Log(), Lines({ "New action 0" }));
    const auto added = CreateMenu(u"Added", file);
    Watch(added, "added");
    // Removes the whole menu while one of its entries is reporting its action, and drops the
    // pointers that the test holds to it. The entry itself is kept by the local added.
    ListenEvent(EVENT_WIDGETACTION, added,
                [this]
                {
                    bar->SetParent(nullptr);
                    bar = file = create = recent = one = two = save = edit = undo = nullptr;
                });
    Click(bar, 20, 10);
    // New is gone, so Recent, Save and Added remain: 3 * 24, 9 for the line and 8 for the margins
    // make 89.
    EXPECT_EQ(file->panel->size.y, 3 * 24 + 9 + 2 * 4);
    ClickEntry(added);
    EXPECT_EQ(Log(), Lines({ "added action 0" }));
    EXPECT_TRUE(window->kids.size() <= 1);
}

TEST_F(PopupTest, EveryEntryOfALongMenuCanBeReached)
{
    AddMenu();
    const auto context = CreateMenu(u"", gui);
    std::shared_ptr<Menu> first, last;
    for (const auto& menu : { edit, context })
    {
        SCOPED_TRACE(menu == edit ? "menu bar" : "context menu");
        first = CreateMenu(u"first", menu);
        // Each tenth is a line, starting with the one for 0. With first and last the context menu
        // holds 92 entries and 10 lines: 92 * 24 + 10 * 9 + 8 = 2306 pixels, and Edit has Undo on
        // top of that.
        for (int i = 0; i < 100; ++i) CreateMenu(i % 10 ? u"Entry " + WString(i) : u"", menu);
        last = CreateMenu(u"last", menu, KEY_L, 1);
        Watch(first, "first");
        Watch(last, "last");
        const auto open = [&]
        {
            if (menu == context) return PopupMenu(window, menu, 50, 50);
            Click(bar, 80, 10);
        };
        open();
        CheckPopup(menu->popup);
        const int height = menu->popup.window->GetSize().y;
        // Too long for the screen, the list takes all of its height and has to scroll.
        EXPECT_EQ(height, window->display->ClientArea().w);
        MoveTo(menu->panel, 60, 300);
        // Turns the wheel far enough to reach the end, where the last entry sits just above the
        // margin of 4, with its middle 12 higher.
        for (int i = 0; i < 30; ++i) Wheel(3);
        MoveTo(menu->panel, 60, height - 4 - 12);
        Input::Screenshot(menu == edit ? "long-menu" : "long-context-menu");
        Input::Click();
        Settle();
        EXPECT_EQ(Log(), Lines({ "last action 0" }));
        open(); // at its beginning
        // The middle of the first entry is at 4 + 12 = 16. In Edit, Undo comes before it and adds
        // 24.
        MoveTo(menu->panel, 60, menu == edit ? 24 + 16 : 16);
        Input::Click();
        Settle();
        EXPECT_EQ(Log(), Lines({ "first action 0" }));
    }
}

TEST_F(PopupTest, ATextFieldLeavesShortcutsToTheMenu)
{
    AddMenu();
    // Some of these are needed for editing: S, Ctrl+V, Ctrl+A, 5 and Left have to stay with the
    // field. Ctrl+S, F5 and Ctrl+5 mean nothing to it and go on to the menu.
    const std::pair<int, int> keys[] = { { KEY_S, 1 }, { KEY_F5, 0 }, { KEY_S, 0 },    { KEY_V, 1 },
                                         { KEY_A, 1 }, { KEY_D5, 0 }, { KEY_LEFT, 0 }, { KEY_D5, 1 } };
    for (const auto& [key, modifiers] : keys)
    {
        const auto entry = CreateMenu(u"x", file, key, modifiers);
        Watch(entry, entry->GetShortcutText().ToUtf8());
    }
    for (const Widget& field : { Widget(CreateTextField(10, 40, 100, 24, gui->background)),
                                 Widget(AddComboBox(10, 80, 2, COMBOBOX_EDITABLE)) })
    {
        Click(field, 20, 10);
        // The table has no modifier other than 1, so any that is set means Ctrl.
        for (const auto& [key, modifiers] : keys) modifiers ? Key(KEY_CONTROL, key) : Key(key);
        EXPECT_EQ(Log(), Lines({ "Ctrl+S action 0", "F5 action 0", "Ctrl+5 action 0" }));
        EXPECT_EQ(field->GetText(), u"5"); // Ctrl+A had selected what was typed before
    }
}
