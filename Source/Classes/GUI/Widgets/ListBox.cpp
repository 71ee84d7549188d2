/*
 * Shows items as rows of equal height, scrolled by whole rows, with one or several of them
 * selected. Rows count only the items that pass the filter, so indexes are converted by ItemToRow
 * and RowToItem. Whatever changes the number or height of rows calls UpdateScrollbar, which shows
 * or hides the scrollbar and corrects the first row. Clicks and keys emit select events, and
 * listeners may change the items meanwhile, so indexes are checked again after an event. With a
 * combo box as owner, the list only highlights, and passes clicks and keys on to it.
 */
#include "GUI/Widgets/ListBox.h"

#include "GUI/Interface.h"
#include "GUI/Widgets/ComboBox.h"
#include "GUI/Widgets/Slider.h"
#include "GUI/Widgets/TextLine.h"
#include "Graphics/Icon.h"
#include "Graphics/Pixmap.h"
#include "Math/Math.h"

#include <algorithm>

namespace Corvane
{

static constexpr int BORDER = 1;

std::shared_ptr<ListBox> CreateListBox(int x, int y, int width, int height, const std::shared_ptr<Widget>& parent,
                                       int style)
{
    RequireParent(parent);
    const auto list = std::make_shared<ListBox>();
    list->Initialize(WString(), x, y, width, height, parent, style);
    const int thickness = Round(Interface::SCROLLBAR_WIDTH * list->GetScale());
    // Made after Initialize, because it needs the list as its parent. Until then the pointer is
    // empty, which UpdateScrollbar, GetRowsWidth and Draw allow for.
    list->scrollbar = CreateSlider(width - thickness, 0, thickness, height, list, SLIDER_SCROLLBAR | SLIDER_VERTICAL);
    list->scrollbar->SetLayout(0, 1, 1, 1);
    list->scrollbar->ApplyHide();
    ListenEvent(EVENT_WIDGETACTION, list->scrollbar, ListBox::Scroll, list);
    list->Redraw();
    return list;
}

// Rows

int ListBox::GetItemHeight() const
{
    const auto gui = GetInterface();
    const int line = gui ? gui->GetLineHeight(gui->font, fontscale, fontbold) : 0;
    // One and a half lines, so a line of 16 gives a row of 24. The minimum of 1 protects the
    // divisions by this height when there is no GUI root.
    return std::max(Round(static_cast<float>(line) * 1.5f), 1);
}

int ListBox::GetRowsWidth() const
{
    return scrollbar && !scrollbar->hidden ? scrollbar->position.x : size.x;
}

/// -1 when no item is shown there.
int ListBox::GetItemAt(int x, int y) const
{
    if (x < 0 || y < 0 || x >= GetRowsWidth() || y >= size.y) return -1;
    // The border pixel counts as part of the first row. With rows of 20, y 20 is still row 0 and y
    // 21 is row 1.
    const int row = std::max(y - BORDER, 0) / GetItemHeight();
    return row < CountVisibleRows() ? RowToItem(firstrow + row) : -1;
}

/// Whole ones only: no text is cut off.
int ListBox::CountVisibleRows() const
{
    return std::max(size.y / GetItemHeight(), 1);
}

void ListBox::SetFirstRow(int row)
{
    // ShowFrom limits the row, so the wanted one is read back from firstrow instead of being taken
    // from the argument.
    ShowFrom(row);
    wantedrow = firstrow;
}

void ListBox::ShowFrom(int row)
{
    // The last page stays full: 20 rows of which 5 are visible start at row 15 at the latest.
    row = std::clamp(row, 0, std::max(CountRows() - CountVisibleRows(), 0));
    scrollbar->SetValue(row);
    if (std::exchange(firstrow, row) != row) Redraw();
}

void ListBox::UpdateScrollbar()
{
    if (!scrollbar) return; // is being made
    const int count = CountRows(), visible = CountVisibleRows();
    // The wanted row outlasts a change of size. With 20 rows, a list at row 15 that grows from 5
    // to 10 visible rows shows from 10, and returns to 15 when it shrinks again. Once the number
    // of rows changes, the present position becomes the wanted one.
    if (std::exchange(rows, count) != count) wantedrow = firstrow;
    if (rows <= visible)
        scrollbar->ApplyHide();
    else
    {
        scrollbar->SetRange(visible, rows);
        scrollbar->ApplyShow();
    }
    ShowFrom(wantedrow);
}

bool ListBox::Scroll(const Event& event, std::shared_ptr<Object> extra)
{
    static_cast<ListBox&>(*extra).SetFirstRow(event.data);
    return false;
}

void ListBox::ScrollToItem(int index)
{
    // Scrolls no farther than needed: with rows 4 to 8 visible, row 10 makes 6 the first one. An
    // item hidden by the filter has no row and moves nothing.
    const int row = ItemToRow(index), visible = CountVisibleRows();
    if (row == -1 || !scrollbar) return;
    if (row < firstrow) SetFirstRow(row);
    if (row >= firstrow + visible) SetFirstRow(row - visible + 1);
}

void ListBox::SetShape(int x, int y, int width, int height)
{
    Widget::SetShape(x, y, width, height);
    UpdateScrollbar();
}

void ListBox::UpdateLayout()
{
    Widget::UpdateLayout();
    UpdateScrollbar();
}

void ListBox::SetFontScale(float scale)
{
    Widget::SetFontScale(scale);
    UpdateScrollbar();
}

void ListBox::Rescale()
{
    Widget::Rescale();
    UpdateScrollbar();
}

// Items

int ListBox::AddItem(const WString& text, bool selected)
{
    // The base class is told not to select. SelectItem does it once the scrollbar knows the new
    // row, so the list can scroll there and the rules for several selected items hold.
    const int index = Widget::AddItem(text, false);
    UpdateScrollbar();
    if (selected) SelectItem(index);
    return index;
}

void ListBox::RemoveItem(int index)
{
    CheckItem(index);
    // The anchor is an index and has to follow its item: with the anchor at 5, removing item 2
    // makes it 4.
    if (index == anchor)
        anchor = -1;
    else if (index < anchor)
        --anchor;
    if (style & LISTBOX_MULTISELECT && index == selecteditem) selecteditem = -1; // its neighbour was not chosen
    Widget::RemoveItem(index);
    UpdateScrollbar();
}

void ListBox::ClearItems()
{
    anchor = -1;
    Widget::ClearItems();
    UpdateScrollbar();
}

void ListBox::SortItems()
{
    // After sorting, the same index would point to another item.
    anchor = -1;
    Widget::SortItems();
}

void ListBox::SetItemText(int index, const WString& text)
{
    Widget::SetItemText(index, text);
    // Under a filter the new text can make the item appear or vanish, which changes the number of
    // rows.
    if (!filter.empty()) UpdateScrollbar();
}

void ListBox::SetItemState(int index, WidgetState state)
{
    CheckItem(index);
    if (state == WIDGETSTATE_SELECTED) ScrollToItem(index);
    Widget::SetItemState(index, state);
}

void ListBox::SetFilter(const WString& text)
{
    Lock();
    Widget::SetFilter(text);
    UpdateScrollbar();
    Unlock();
}

void ListBox::CopyItems(const Widget& source)
{
    Lock();
    ClearItems();
    Widget::SetFilter(WString());
    // The items are replaced directly, so the source's filter is applied after them. The selection
    // comes last, as scrolling to it needs the final rows.
    items = source.items;
    Widget::SetFilter(source.filter);
    UpdateScrollbar();
    SelectItem(source.GetSelectedItem());
    Unlock();
}

// Selection. In a list for several the items' states tell it, else the selected item alone; items that the application
// marks by their state show as selected in both.

bool ListBox::IsSelected(int index) const
{
    return index == selecteditem || items[index].state == WIDGETSTATE_SELECTED;
}

/// Takes the selection from all but the shown items in this range, and tells it.
void ListBox::DeselectOthers(int first, int last)
{
    for (int i = 0; i < CountItems(); ++i) // listeners may change the items
        if (IsSelected(i) && (i < first || i > last || ItemToRow(i) == -1)) Deselect(i);
}

void ListBox::Deselect(int index)
{
    // The state is complete before the event goes out, and no item is touched after it, since a
    // listener may remove some.
    items[index].state = WIDGETSTATE_UNSELECTED;
    if (index == selecteditem) selecteditem = -1;
    Redraw();
    Emit(EVENT_WIDGETDESELECT, index);
}

void ListBox::SelectItem(int index)
{
    const int previous = GetSelectedItem();
    // An index of -1 is valid and clears the selection. One that is out of range is ignored.
    if (index < -1 || index >= CountItems() || (index == previous && index == selecteditem)) return;
    if (style & LISTBOX_MULTISELECT)
    {
        // Only this step emits events, one for each item that loses the selection, and a listener
        // may shorten the list.
        DeselectOthers(index, index);
        if (index >= CountItems()) return;
        if (index != -1) items[index].state = WIDGETSTATE_SELECTED;
    }
    else if (previous >= 0 && previous < CountItems())
        items[previous].state = WIDGETSTATE_UNSELECTED;
    selecteditem = index;
    ScrollToItem(index);
    Redraw();
}

/// What a click does in a list for one.
void ListBox::ChooseItem(int index)
{
    const int previous = GetSelectedItem();
    if (index == previous) return;
    // Also goes out with -1 when nothing was selected. If the listener shortens the list so far
    // that the index is gone, SelectItem ignores it and no select event follows.
    Emit(EVENT_WIDGETDESELECT, previous);
    SelectItem(index);
    if (selecteditem == index) Emit(EVENT_WIDGETSELECT, index); // the listener may have removed it
}

/// What a click does in a list for several.
void ListBox::ChooseItems(int index)
{
    const auto gui = GetInterface();
    const bool ctrl = gui && gui->KeyDown(KEY_CONTROL), shift = gui && gui->KeyDown(KEY_SHIFT);
    // Shift selects from the anchor to here and leaves the anchor alone, Ctrl toggles this item,
    // and a plain click keeps it alone. The last two make it the new anchor.
    if (shift && GetAnchor() != -1) return SelectRange(index);
    anchor = index;
    if (ctrl && IsSelected(index)) return Deselect(index);
    if (!ctrl) DeselectOthers(index, index);
    if (index < CountItems()) AddToSelection(index);
}

int ListBox::GetAnchor() const
{
    // The arrow keys reset the anchor, so a following Shift starts from the selected item.
    return anchor == -1 ? GetSelectedItem() : anchor;
}

void ListBox::AddToSelection(int index)
{
    selecteditem = index;
    items[index].state = WIDGETSTATE_SELECTED;
    Redraw();
    Emit(EVENT_WIDGETSELECT, index);
}

/// Selects what is shown between the anchor and this item, and nothing else.
void ListBox::SelectRange(int to)
{
    // Fixed before anything is deselected, because the selected item it may come from can be
    // cleared by DeselectOthers. With the anchor at 5, going to 2 selects 2 to 5; going on to 7
    // drops 2 to 4 and selects 5 to 7.
    anchor = GetAnchor();
    const int first = std::min(anchor, to), last = std::max(anchor, to);
    DeselectOthers(first, last);
    for (int i = first; i <= last && i < CountItems(); ++i)
        if (!IsSelected(i) && ItemToRow(i) != -1) AddToSelection(i);
    if (to >= CountItems()) return;
    // The loop runs upward in index, so after a selection towards the start it would leave the
    // anchor's end as the selected item. The next Shift and arrow must go on from the end that
    // moved.
    selecteditem = to;
    ScrollToItem(to);
}

// Input

void ListBox::MouseDown(int button, int x, int y)
{
    // A click beside the items forgets the anchor but keeps the selection. The right button
    // selects nothing either, and only emits the menu event.
    if (button != MOUSE_LEFT && button != MOUSE_RIGHT) return;
    const int index = GetItemAt(x, y);
    if (index == -1)
        anchor = -1;
    else if (button == MOUSE_RIGHT)
    {
        anchor = index;
        Emit(EVENT_WIDGETMENU, index, x, y);
    }
    else if (const auto combobox = owner.lock())
    {
        if (!combobox->GetDisabled()) combobox->ChooseItem(index);
        combobox->CloseList();
    }
    else if (style & LISTBOX_MULTISELECT)
        ChooseItems(index);
    else
    {
        anchor = index;
        ChooseItem(index);
    }
}

void ListBox::DoubleClick(int button, int x, int y)
{
    const int index = GetItemAt(x, y);
    if (button == MOUSE_LEFT && index != -1) Emit(EVENT_WIDGETACTION, index);
}

void ListBox::MouseMove(int x, int y)
{
    // Only the list of a combo box highlights what is under the mouse. SelectItem leaves the box's
    // own selection as it is until a click or Enter.
    if (owner.expired() || scrollbar->dragging) return;
    if (const int index = GetItemAt(x, y); index != -1) SelectItem(index);
}

void ListBox::MouseWheel(int delta, int x, int y)
{
    if (scrollbar->hidden) return;
    scrollbar->MouseWheel(delta, x - scrollbar->position.x, y - scrollbar->position.y);
    // The rows have moved under a resting mouse, so the highlight is found anew.
    MouseMove(x, y);
}

bool ListBox::KeyDown(int key)
{
    if (const auto combobox = owner.lock()) return combobox->KeyDown(key); // its scrollbar has the focus
    const int step = key == KEY_LEFT || key == KEY_UP ? -1 : key == KEY_RIGHT || key == KEY_DOWN ? 1 : 0;
    // Past either end there is no item and the key moves nothing.
    const int next = step ? RowToItem(ItemToRow(GetSelectedItem()) + step) : -1;
    const auto gui = GetInterface();
    if (next != -1 && style & LISTBOX_MULTISELECT && gui && gui->KeyDown(KEY_SHIFT) && GetAnchor() != -1)
        SelectRange(next);
    else if (next != -1)
    {
        anchor = -1;
        SelectItem(next);
        if (selecteditem == next) Emit(EVENT_WIDGETSELECT, next);
    }
    return Widget::KeyDown(key);
}

// Enter acts like a double click on the selected item. Without a selection it returns false and
// emits nothing.
bool ListBox::WantsEnter()
{
    const int selected = GetSelectedItem();
    if (selected != -1) Emit(EVENT_WIDGETACTION, selected);
    return selected != -1;
}

// Drawing

void ListBox::Draw(int, int, int, int)
{
    const auto shown = std::exchange(blocks, {}); // keeps the pictures of icons until they are shown again
    const auto gui = GetInterface();
    // The list of a combo box does not show the focus, as the box does that with its own outline.
    const bool focused = owner.expired() && gui && gui->focus.lock().get() == this;
    const Vec4& border = color[focused ? WIDGETCOLOR_SELECTION : WIDGETCOLOR_BORDER];
    const int height = GetItemHeight(), rows = std::min(CountRows() - firstrow, CountVisibleRows());
    blocks.reserve(shown.size());
    // The background goes in first, then the rows, and the border last, over the edges of the
    // selected rows.
    AddBlock(iVec2(0, 0), size, color[WIDGETCOLOR_SUNKEN]);
    for (int i = 0; i < rows; ++i) DrawItem(RowToItem(firstrow + i), BORDER + i * height, height);
    AddBlock(iVec2(0, 0), size, border, true);
    if (scrollbar && Differs(std::exchange(scrollbar->color[WIDGETCOLOR_BORDER], border), border))
        scrollbar->Invalidate(); // it covers the right side
}

void ListBox::DrawItem(int index, int y, int height)
{
    const WidgetItem& item = items[index];
    const bool selected = IsSelected(index);
    const auto gui = GetInterface();
    const int width = GetRowsWidth(), gap = Round(4 * GetScale());
    Vec4 rowcolor = color[WIDGETCOLOR_SELECTION];
    Vec4 textcolor = color[selected ? WIDGETCOLOR_SELECTEDTEXT : WIDGETCOLOR_FOREGROUND];
    if (GetDisabled())
    {
        rowcolor = Mix(rowcolor, color[WIDGETCOLOR_SUNKEN], 0.5f);
        textcolor = Mix(textcolor, color[WIDGETCOLOR_SUNKEN], 0.5f);
    }
    if (selected) AddBlock(iVec2(0, y), iVec2(width, height), rowcolor);

    int x = gap;
    if (item.icon || item.pixmap)
    {
        const int block = item.icon ? AddBlock(item.icon, iVec2(), fontscale * item.iconscale, textcolor)
                                    : AddBlock(item.pixmap, iVec2(), Vec4(1.0f));
        // Taken by index after AddBlock, which may move the blocks in memory; the reference must
        // not be used after the next AddBlock.
        WidgetBlock& picture = blocks[block];
        // A pixmap is fitted to the row while an icon keeps its scaled size: in a row of 24 it
        // becomes 21 by 21 and sits 1 pixel below the top.
        if (!item.icon) picture.size = iVec2(height - 3, height - 3);
        picture.position = iVec2(x, y + (height - picture.size.y) / 2);
        x += picture.size.x + gap;
    }
    const int text = AddBlock(JoinLines(item.text), iVec2(x, y), iVec2(width - x, height), textcolor, TEXT_MIDDLE);
    if (selected && gui && gui->selectedtextbold) blocks[text].bold = 1;
}

}
