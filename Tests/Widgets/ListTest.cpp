/*
 * Drives list boxes with simulated mouse and keys and checks which items are selected, which row
 * is on top and which events were reported. AddList makes a list of numbered items that is watched
 * under the name "l", the input helpers act on it, and Log yields the events since it was last
 * asked, so the Log calls divide a test into steps. Later tests change or remove lists while
 * something is selected or an event is being handled.
 */
#include "Tests/Widgets/WidgetTest.h"

#include "GUI/Widgets/ComboBox.h"
#include "GUI/Widgets/ListBox.h"
#include "GUI/Widgets/Slider.h"
#include "GUI/Widgets/Tabber.h"

using namespace Corvane;

namespace
{

class ListTest : public WidgetTest
{
protected:
    /// Items "0", "1", ... in a list with room for five.
    std::shared_ptr<ListBox> AddList(int count, int style = LISTBOX_DEFAULT)
    {
        // Made without a height, because the height of an item is asked from the list itself. The
        // next line then gives it five rows and 2 pixels more.
        const auto list = CreateListBox(At(10), At(10), At(80), 0, gui->background, style);
        list->SetShape(At(10), At(10), At(80), 5 * list->GetItemHeight() + 2);
        for (int i = 0; i < count; ++i) list->AddItem(WString(i));
        Watch(list, "l");
        Settle();
        return list;
    }

    /// Clicks a row, counted from the topmost one in sight.
    void ClickRow(const std::shared_ptr<ListBox>& list, int row, int button = 1)
    {
        // Aims at the middle of the row: with items 20 pixels high at scale 1, row 2 gives 5 * 20
        // / 2 = 50.
        Click(list, 20, (2 * row + 1) * list->GetItemHeight() / 2 / At(1), button);
    }

    // Corvane::Widget is spelled out because plain Widget is a shared pointer in these tests.
    static std::string Selected(const Corvane::Widget& list)
    {
        std::string result;
        // Looks at the selected index and at the state of each item, so it serves lists with one
        // selection as well as those with several.
        for (int i = 0; i < list.CountItems(); ++i)
            if (i == list.GetSelectedItem() || list.items[i].state == WIDGETSTATE_SELECTED)
                result += list.items[i].text.ToUtf8() + " ";
        return result;
    }
};

}

TEST_F(ListTest, ChoosesOneByMouseAndKeys)
{
    ForEachScale(
        [&]
        {
            const auto list = AddList(4);
            ClickRow(list, 2);
            // Nothing was selected before, which the first event tells as -1.
            EXPECT_EQ(Log(), Lines({ "l deselect -1", "l select 2" }));
            ClickRow(list, 1);
            ClickRow(list, 4); // below the last one
            EXPECT_EQ(Log(), Lines({ "l deselect 2", "l select 1" }));
            // The right button reports the row but selects nothing: the keys below start from item
            // 1.
            ClickRow(list, 3, 2);
            EXPECT_EQ(Log(), Lines({ "l menu 3" }));
            // Goes 1, 2, 3, stays at 3 because there is no item 4, then returns to 2. The stay
            // reports nothing, and keys send no deselect event as clicks do.
            for (const int key : { KEY_DOWN, KEY_RIGHT, KEY_DOWN, KEY_UP }) Key(key);
            EXPECT_EQ(Log(), Lines({ "l select 2", "l select 3", "l select 2" }));
            EXPECT_EQ(Selected(*list), "2 ");
            Input::DoubleClick(Locate(list, 20, 5).x, Locate(list, 20, 5).y);
            EXPECT_EQ(Log(), Lines({ "l deselect 2", "l select 0", "l action 0" }));
            // Not a mere question: the call itself reports the action for the selected item.
            EXPECT_TRUE(list->WantsEnter());
            EXPECT_EQ(Log(), Lines({ "l action 0" }));
        });
}

TEST_F(ListTest, ChoosesSeveralWithCtrlAndShift)
{
    ForEachScale(
        [&]
        {
            const auto list = AddList(5, LISTBOX_MULTISELECT);
            // Each click builds on the selection that the one before it left. Shift spans from the
            // last plain click, here row 1: row 3 gives 1 to 3, and row 0 then gives 0 to 1, which
            // drops 2 and 3 again. Control turns a single row on or off.
            const struct
            {
                int modifier, row;
                const char* selected;
                Lines events;
            } clicks[] = {
                { 0, 1, "1 ", { "l select 1" } },
                { KEY_SHIFT, 3, "1 2 3 ", { "l select 2", "l select 3" } },
                { KEY_SHIFT, 0, "0 1 ", { "l deselect 2", "l deselect 3", "l select 0" } },
                { KEY_CONTROL, 4, "0 1 4 ", { "l select 4" } },
                { KEY_CONTROL, 1, "0 4 ", { "l deselect 1" } },
                { 0, 2, "2 ", { "l deselect 0", "l deselect 4", "l select 2" } },
            };
            for (const auto& click : clicks)
            {
                SCOPED_TRACE(click.row);
                if (click.modifier) Input::KeyDown(click.modifier);
                ClickRow(list, click.row);
                if (click.modifier) Input::KeyUp(click.modifier);
                EXPECT_EQ(Log(), click.events);
                EXPECT_EQ(Selected(*list), click.selected);
            }
            // Spans from row 2, the last plain click, down to 4.
            Key(KEY_SHIFT, KEY_DOWN);
            Key(KEY_SHIFT, KEY_DOWN);
            EXPECT_EQ(Selected(*list), "2 3 4 ");
            // Moves on from 4, the end that the keys had reached, and not from 2 where the span
            // began.
            Key(KEY_UP);
            EXPECT_EQ(Selected(*list), "3 ");
            list->SelectItem(-1);
            EXPECT_EQ(Selected(*list), "");
        });
}

TEST_F(ListTest, ScrollsNoFartherThanNeeded)
{
    ForEachScale(
        [&]
        {
            const auto list = AddList(5);
            const int height = list->GetItemHeight();
            EXPECT_TRUE(list->scrollbar->hidden);
            for (int i = 5; i < 50; ++i) list->AddItem(WString(i));
            EXPECT_FALSE(list->scrollbar->hidden);
            list->SelectItem(7);
            // Item 7 becomes the last of five rows, so the first is 7 - 4 = 3. Item 5 is then in
            // sight and moves nothing, while item 1 lies above and becomes the first row.
            EXPECT_EQ(list->firstrow, 3);
            list->SelectItem(5);
            EXPECT_EQ(list->firstrow, 3);
            list->SelectItem(1);
            EXPECT_EQ(list->firstrow, 1);
            list->SelectItem(49);
            EXPECT_EQ(list->firstrow, 45);
            EXPECT_EQ(list->scrollbar->value, 45);
            MoveTo(list, 20, 20);
            Wheel(-1);
            // One step of the wheel is three rows: 45 - 3 = 42. Row 1 is then item 43.
            EXPECT_EQ(list->firstrow, 42);
            ClickRow(list, 1);
            EXPECT_EQ(list->GetSelectedItem(), 43);
            // Grabs the thumb 5 below its upper end and pulls it far above the track, where
            // scrolling has to stop at 0.
            Drag(list->scrollbar, 5, list->scrollbar->GetThumbExtent().x / At(1) + 5, 5, -100);
            EXPECT_EQ(list->firstrow, 0);

            // No row is cut off when there is no room for a whole one.
            list->SetShape(list->position.x, list->position.y, list->size.x, 5 * height + height / 2);
            list->SelectItem(49);
            EXPECT_EQ(list->firstrow, 45);
            // From the end, so that the indexes still to be removed stay valid. Items 0 to 2
            // remain and fit without scrolling.
            for (int i = 49; i > 2; --i) list->RemoveItem(i);
            EXPECT_TRUE(list->scrollbar->hidden);
            EXPECT_EQ(list->firstrow, 0);
        });
}

TEST_F(ListTest, AFilterHidesItemsButKeepsTheirIndexes)
{
    const auto list = AddList(40);
    list->SetFilter(u"3"); // 3, 13, 23, 30 ... 39
    EXPECT_EQ(list->CountRows(), 13);
    // Row 1 of the filtered list is item 13, and the events tell the item and not the row.
    ClickRow(list, 1);
    ClickRow(list, 2, 2);
    Key(KEY_DOWN);
    EXPECT_EQ(Log(), Lines({ "l deselect -1", "l select 13", "l menu 23", "l select 23" }));
    list->SelectItem(38);
    EXPECT_EQ(Selected(*list), "38 ");
    // Item 38 is the twelfth match, so the first of the five rows shown is 12 - 5 = 7.
    EXPECT_EQ(list->firstrow, 12 - 5);
    // Item 38 no longer matches once its text is x, and item 3 goes altogether: 13 - 2 = 11.
    list->SetItemText(38, u"x");
    list->RemoveItem(3);
    EXPECT_EQ(list->CountRows(), 11);
    list->SetFilter(u"nothing has this");
    ClickRow(list, 0);
    Key(KEY_DOWN);
    EXPECT_EQ(Log(), Lines());
    EXPECT_TRUE(list->scrollbar->hidden);
}

TEST_F(ListTest, RefusesIndexesThatAreNotThere)
{
    const auto list = AddList(3);
    // Calls that change a single item throw on a bad index, while selecting and scrolling let it
    // pass. SelectItem is tried with -2 because -1 has a meaning there: it clears the selection.
    for (const int index : { -2, -1, 3, 1000 })
    {
        EXPECT_ANY_THROW(list->RemoveItem(index)) << index;
        EXPECT_ANY_THROW(list->SetItemState(index, true)) << index;
        EXPECT_ANY_THROW(list->SetItemText(index, u"")) << index;
    }
    list->SelectItem(1);
    list->SelectItem(3); // changes nothing
    list->SelectItem(-2);
    list->ScrollToItem(-5);
    EXPECT_EQ(list->GetSelectedItem(), 1);
    EXPECT_EQ(list->CountItems(), 3);
}

TEST_F(ListTest, AListenerMayEmptyOrRemoveIt)
{
    for (const int style : { LISTBOX_DEFAULT, LISTBOX_MULTISELECT })
        for (const EventId id : { EVENT_WIDGETDESELECT, EVENT_WIDGETSELECT })
            for (const bool remove : { false, true })
            {
                // The strong pointer ends with the inner block and the listener holds a weak one,
                // so expired() can tell whether the removed list was really freed.
                std::weak_ptr<ListBox> list;
                {
                    const auto added = AddList(5, style);
                    added->SelectItem(4);
                    list = added;
                    const auto answer = [list, remove]
                    {
                        const auto self = list.lock();
                        if (!self) return;
                        self->ClearItems();
                        if (remove) self->SetParent(nullptr);
                    };
                    ListenEvent(id, added, answer);
                }
                // Hits item 0 while item 4 is selected, which raises the deselect event as well as
                // the select event.
                Input::Click(X + 20, Y + 15);
                Settle();
                EXPECT_EQ(list.expired(), remove);
                if (!remove) list.lock()->SetParent(nullptr);
            }
}

TEST_F(ListTest, WhatIsSelectedStaysSoWhileOthersGoOrMove)
{
    const auto& root = gui->background;
    const std::pair<const char*, Widget> lists[] = {
        { "for one", CreateListBox(0, 0, 80, 40, root) },
        { "for several", CreateListBox(0, 0, 80, 40, root, LISTBOX_MULTISELECT) },
        { "combo box", CreateComboBox(0, 0, 80, 24, root) },
        { "editable", CreateComboBox(0, 0, 80, 24, root, COMBOBOX_EDITABLE) },
        { "tabs", CreateTabber(0, 0, 80, 40, root) },
    };
    for (const auto& [name, list] : lists)
    {
        SCOPED_TRACE(name);
        for (const char16_t* text : { u"f", u"a", u"e", u"c", u"d", u"b" }) list->AddItem(text);
        list->SelectItem(3);
        Watch(list, name);
        // The selected c moves from index 3 to 2. Removing index 3 then takes d, which leaves a,
        // e, c, b to be sorted.
        list->RemoveItem(0);
        EXPECT_EQ(Selected(*list), "c ");
        list->RemoveItem(3);
        EXPECT_EQ(Selected(*list), "c ");
        list->SortItems(); // a, b, c, e
        EXPECT_EQ(Selected(*list), "c ");
        EXPECT_EQ(list->GetSelectedItem(), 2);
        list->ClearItems();
        list->AddItem(u"new");
        EXPECT_EQ(Selected(*list), "");
    }
    const auto several = AddList(6, LISTBOX_MULTISELECT);
    // The items were numbered before the removal, so the texts 2 and 4 sit at indexes 1 and 3
    // afterwards.
    for (const int index : { 2, 4 }) several->SetItemState(index, true);
    several->RemoveItem(0);
    EXPECT_EQ(Selected(*several), "2 4 ");
    several->RemoveItem(3);
    EXPECT_EQ(Selected(*several), "2 ");
    // Removing, sorting and clearing by the program report no events.
    EXPECT_EQ(Log(), Lines());
}
