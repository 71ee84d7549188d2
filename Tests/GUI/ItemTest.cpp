/*
 * Checks the item list of a widget: adding, removing, sorting, filtering and selecting. One test
 * applies the same random changes to a widget and to a plain vector, and compares the two after
 * each step; the other goes by hand through selection and bad indices. An item's index counts all
 * items, while its row counts just those that pass the filter.
 */
#include "Tests/GUI/Fixture.h"

#include "Files/System.h"

#include <random>

using namespace Corvane;

namespace
{

class ItemTest : public GuiTest
{
};

}

/// Random changes on a widget and on a plain list of texts.
TEST_F(ItemTest, RowsAreTheItemsThatPassTheFilter)
{
    // The fixed seed repeats the same changes on each run, so a failure can be traced by its step.
    std::mt19937 random(7);
    const char16_t* texts[] = { u"Banana", u"apple", u"Mango", u"an", u"", u"\u00C4nder" };
    const auto any = [&]() -> WString { return texts[random() % std::size(texts)]; };
    const auto widget = Add("", 0, 0, 10, 10);
    std::vector<WString> model;
    WString filter;
    for (int step = 0; step < 3000; ++step)
    {
        const int count = static_cast<int>(model.size()), index = count ? static_cast<int>(random() % count) : -1;
        const WString text = any();
        switch (random() % 7)
        {
        case 0:
        case 1:
            EXPECT_EQ(widget->AddItem(text), count);
            model.push_back(text);
            break;
        case 2:
            if (index >= 0) widget->RemoveItem(index), model.erase(model.begin() + index);
            break;
        case 3:
            if (index >= 0) widget->SetItemText(index, text), model[index] = text;
            break;
        // At most two characters, so the filter often matches some of the texts and not others; an
        // empty text gives an empty filter.
        case 4: widget->SetFilter(filter = text.Left(2)); break;
        case 5:
            if (random() % 8 == 0) widget->SortItems(), std::sort(model.begin(), model.end());
            break;
        case 6:
            if (random() % 40 == 0) widget->ClearItems(), model.clear();
            break;
        }
        ASSERT_EQ(widget->CountItems(), static_cast<int>(model.size()));
        int row = 0;
        for (int item = 0; item < widget->CountItems(); ++item)
        {
            ASSERT_EQ(widget->GetItemText(item), model[item]);
            const bool shown = model[item].Find(filter) != -1;
            ASSERT_EQ(widget->ItemToRow(item), shown ? row : -1) << step;
            if (!shown) continue;
            // Rows are numbered without gaps: with items 0 and 2 shown, item 2 is row 1 and item 1
            // has row -1.
            ASSERT_EQ(widget->RowToItem(row++), item);
        }
        ASSERT_EQ(widget->CountRows(), row);
        ASSERT_EQ(widget->RowToItem(row), -1);
        ASSERT_EQ(widget->RowToItem(-1), -1);
        ASSERT_LT(widget->GetSelectedItem(), std::max(widget->CountItems(), 1));
    }
}

TEST_F(ItemTest, SelectsByIndexAndByState)
{
    const auto widget = Add("", 0, 0, 10, 10);
    EXPECT_EQ(widget->AddItem(u"a"), 0);
    EXPECT_EQ(widget->GetSelectedItem(), -1);
    EXPECT_EQ(widget->AddItem(u"b", true), 1);
    widget->AddItem(u"ABC");
    EXPECT_EQ(widget->GetSelectedItem(), 1);
    widget->SetItemState(0, false);
    EXPECT_EQ(widget->GetSelectedItem(), 1);
    widget->SetItemState(1, false);
    EXPECT_EQ(widget->GetSelectedItem(), -1);
    widget->items[2].state = WIDGETSTATE_SELECTED;
    EXPECT_EQ(widget->GetSelectedItem(), 2);
    widget->SelectItem(0);
    // b moves up to index 0 and is the selected item now, since the selection stays at the index.
    widget->RemoveItem(0);
    EXPECT_EQ(widget->GetSelectedItem(), 0);
    EXPECT_EQ(widget->FindItem(u"abc"), -1);
    EXPECT_EQ(widget->FindItem(u"abc", false), 1);

    for (int index : { -1, 2, 0x7FFFFFFF, -0x7FFFFFFF - 1 })
    {
        EXPECT_THROW(widget->RemoveItem(index), RuntimeException);
        EXPECT_THROW(widget->GetItemText(index), RuntimeException);
        EXPECT_THROW(widget->SetItemIcon(index, nullptr), RuntimeException);
        // -1 is swapped for -2 because SelectItem isn't expected to refuse -1, unlike the calls
        // above. Two items are left, so 2 is the first index past the end.
        EXPECT_THROW(widget->SelectItem(index == -1 ? -2 : index), RuntimeException);
    }
    EXPECT_EQ(widget->GetSelectedItem(), 0);
}
