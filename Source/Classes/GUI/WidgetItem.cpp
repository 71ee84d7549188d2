// The widget's items, and the rows that a filter leaves of them.

#include "GUI/Widget.h"

#include "Files/System.h"

#include <algorithm>
#include <numeric>

namespace Corvane
{

void Widget::CheckItem(int index) const
{
    // -1 is refused too, so a method that takes it for "none", such as SelectItem, has to test for
    // it first.
    if (index < 0 || index >= CountItems()) RuntimeError("Index out of range.");
}

int Widget::AddItem(const WString& text, bool selected)
{
    const int index = CountItems();
    items.emplace_back().text = text;
    // The new index is the highest, so appending it keeps the filtered list in ascending order
    // without a full UpdateFilter.
    if (!filter.empty() && text.find(filter) != text.npos) filtereditems.push_back(index);
    if (selected)
        SelectItem(index);
    else
        Redraw();
    return index;
}

void Widget::RemoveItem(int index)
{
    CheckItem(index);
    items.erase(items.begin() + index);
    // An item before the selected one moves it up: with 3 selected, removing 1 leaves 2. When the
    // selected item itself goes, the index stays and now means the item that followed.
    if (index < selecteditem) --selecteditem;
    UpdateFilter();
    // The selected item was the last one, so the new last one takes over. With no items left this
    // selects -1.
    if (selecteditem >= CountItems()) SelectItem(CountItems() - 1);
    Redraw();
}

void Widget::ClearItems()
{
    if (items.empty()) return;
    selecteditem = -1;
    items.clear();
    // The filter text itself stays and applies to the items that are added next.
    filtereditems.clear();
    Redraw();
}

int Widget::GetSelectedItem() const
{
    // The index comes first. Without one, the first item whose state says that it is selected
    // counts.
    if (selecteditem != -1) return selecteditem;
    const auto selected = [](const WidgetItem& item) { return item.state == WIDGETSTATE_SELECTED; };
    const auto item = std::find_if(items.begin(), items.end(), selected);
    return item == items.end() ? -1 : static_cast<int>(item - items.begin());
}

void Widget::SelectItem(int index)
{
    if (index == GetSelectedItem()) return;
    if (index != -1) CheckItem(index);
    selecteditem = index;
    Redraw();
}

int Widget::FindItem(const WString& text, bool casesensitive) const
{
    // Lowered once here, while the text of each item is lowered as it is compared.
    const WString wanted = casesensitive ? text : text.Lower();
    const auto matches = [&](const WidgetItem& item)
    { return casesensitive ? item.text == wanted : item.text.Lower() == wanted; };
    const auto item = std::find_if(items.begin(), items.end(), matches);
    return item == items.end() ? -1 : static_cast<int>(item - items.begin());
}

void Widget::SortItems()
{
    // Sorts indices instead of items, so that the selection can be followed to its new place.
    // Equal texts keep their order.
    std::vector<int> order(items.size());
    std::iota(order.begin(), order.end(), 0);
    std::stable_sort(order.begin(), order.end(),
                     [this](int a, int b) { return items[a].text.compare(items[b].text) < 0; });
    // For C, A, B with C selected, the order is 1, 2, 0. Index 0 is found at place 2, which is
    // where C ends up.
    const auto selected = std::find(order.begin(), order.end(), selecteditem);
    selecteditem = selected == order.end() ? -1 : static_cast<int>(selected - order.begin());
    std::vector<WidgetItem> sorted;
    for (const int index : order) sorted.push_back(std::move(items[index]));
    items = std::move(sorted);
    // The filtered list holds indices, and these now mean other items.
    UpdateFilter();
    Redraw();
}

WString Widget::GetItemText(int index) const
{
    CheckItem(index);
    return items[index].text;
}

void Widget::SetItemText(int index, const WString& text)
{
    CheckItem(index);
    items[index].text = text;
    // The new text may bring the item into the filter or take it out.
    UpdateFilter();
    Paint();
}

void Widget::UpdateItemText(int index, const WString& text)
{
    SetItemText(index, text);
}

WidgetState Widget::GetItemState(int index) const
{
    CheckItem(index);
    return items[index].state;
}

void Widget::SetItemState(int index, WidgetState state)
{
    CheckItem(index);
    // Settled before the state is written, because GetSelectedItem may find the item by its old
    // state. Other items keep their states.
    if (state == WIDGETSTATE_SELECTED)
        selecteditem = index;
    else if (index == GetSelectedItem())
        selecteditem = -1;
    items[index].state = state;
    Paint();
}

void Widget::SetItemState(int index, bool selected)
{
    SetItemState(index, selected ? WIDGETSTATE_SELECTED : WIDGETSTATE_UNSELECTED);
}

void Widget::SetItemIcon(int index, const std::shared_ptr<Icon>& icon, float scale)
{
    CheckItem(index);
    items[index].icon = icon;
    items[index].iconscale = scale;
    Paint();
}

void Widget::SetItemPixmap(int index, const std::shared_ptr<Pixmap>& pixmap)
{
    CheckItem(index);
    items[index].pixmap = pixmap;
    Paint();
}

void Widget::SetItemExtra(int index, const std::shared_ptr<Object>& extra)
{
    CheckItem(index);
    // Nothing of this is drawn, so no repaint is needed.
    items[index].extra = extra;
}

std::shared_ptr<Object> Widget::GetItemExtra(int index) const
{
    CheckItem(index);
    return items[index].extra;
}

// Filter

void Widget::SetFilter(const WString& text)
{
    if (text == filter) return;
    filter = text;
    UpdateFilter();
    Redraw();
}

void Widget::UpdateFilter()
{
    filtereditems.clear();
    // Without a filter the list stays empty and rows are the same as items; CountRows, RowToItem
    // and ItemToRow test for this themselves.
    if (filter.empty()) return;
    for (int i = 0; i < CountItems(); ++i)
        if (items[i].text.find(filter) != filter.npos) filtereditems.push_back(i);
}

int Widget::CountRows() const
{
    return filter.empty() ? CountItems() : static_cast<int>(filtereditems.size());
}

int Widget::RowToItem(int row) const
{
    // When the filter leaves the items 2 and 5, row 1 is item 5 and row 2 gives -1.
    if (row < 0 || row >= CountRows()) return -1;
    return filter.empty() ? row : filtereditems[row];
}

int Widget::ItemToRow(int item) const
{
    if (filter.empty()) return item >= 0 && item < CountItems() ? item : -1;
    // The search needs ascending indices, which UpdateFilter and AddItem keep. With 2 and 5 in the
    // list, item 5 is row 1, while item 3 stops at the 5, does not match and gives -1.
    const auto row = std::lower_bound(filtereditems.begin(), filtereditems.end(), item);
    return row != filtereditems.end() && *row == item ? static_cast<int>(row - filtereditems.begin()) : -1;
}

}
