/*
 * Shows one selected item and opens a popup list of all of them. The box's own items are the
 * source: an item change goes to the base class and then to UpdateList, which copies everything
 * into the open list and places the popup anew, and does nothing while it is closed. Clicks and
 * Enter in the list end in ChooseItem, which emits the select event, while SelectItem emits none
 * itself. CloseList is silent; ClosePopup emits the close event first. An editable box lays a text
 * field over the caption, and its text may differ from that of the selected item.
 */
#include "GUI/Widgets/ComboBox.h"

#include "GUI/Widgets/Label.h"
#include "GUI/Widgets/ListBox.h"
#include "GUI/Widgets/Slider.h"
#include "GUI/Widgets/TextField.h"
#include "GUI/Window.h"
#include "Graphics/Icon.h"
#include "Math/Math.h"

#include <algorithm>

namespace Corvane
{

static constexpr int TEXT_INSET = 4; // at scale 1, as in the list

// Indexes into the widget's blocks. BLOCKS stays last, because Draw uses it as their number.
enum ComboBoxBlock
{
    FACE,
    OUTLINE,
    CAPTION,
    ARROW,
    BLOCKS
};

std::shared_ptr<ComboBox> CreateComboBox(int x, int y, int width, int height, const std::shared_ptr<Widget>& parent,
                                         int style)
{
    const auto combobox = std::make_shared<ComboBox>();
    if (!combobox->Initialize(WString(), x, y, width, height, parent, style)) return nullptr;
    // The text field needs the box's size and its shared pointer, so it can only be added after
    // Initialize.
    if (style & COMBOBOX_EDITABLE) combobox->AddTextField();
    combobox->Redraw();
    return combobox;
}

// The text field of an editable one

void ComboBox::AddTextField()
{
    const auto self = std::static_pointer_cast<ComboBox>(Self());
    // A box of 160 by 24 gets a field 136 wide, which leaves a square of 24 for the arrow.
    textfield = CreateTextField(0, 0, size.x - size.y, size.y, self, TEXTFIELD_DEFAULT);
    textfield->SetLayout(1, 1, 1, 1);
    textfield->owner = self;
    linkedwidgets.push_back(textfield);
    ListenEvent(EVENT_WIDGETACTION, textfield, TextChanged, self);
}

/// The room for the arrow is as wide as the box is high. An open list follows the box.
void ComboBox::FitParts()
{
    if (textfield) textfield->SetShape(0, 0, size.x - size.y, size.y);
    UpdateList();
}

void ComboBox::SetShape(int x, int y, int width, int height)
{
    // The base class takes the new size first, since FitParts computes from it.
    Widget::SetShape(x, y, width, height);
    FitParts();
}

void ComboBox::UpdateLayout()
{
    Widget::UpdateLayout();
    FitParts();
}

// Static, so the box arrives as the extra argument that AddTextField registered. The event goes
// out again in the box's own name, with the selected index (-1 for none) and the typed text.
bool ComboBox::TextChanged(const Event& event, std::shared_ptr<Object> extra)
{
    auto& combobox = static_cast<ComboBox&>(*extra);
    combobox.Emit(EVENT_WIDGETTEXT, combobox.GetSelectedItem(), 0, 0, nullptr, event.text);
    return false;
}

void ComboBox::ShowSelectedText()
{
    const int selected = GetSelectedItem();
    // Without a text field there is nothing to update here: Draw reads the selected item's text
    // itself.
    if (textfield) textfield->SetText(selected == -1 ? WString() : items[selected].text);
}

/// False when nothing is selected, or another text was typed.
bool ComboBox::ShowsSelectedText() const
{
    const int selected = GetSelectedItem();
    return selected != -1 && GetText() == items[selected].text;
}

void ComboBox::SetText(const WString& text)
{
    textfield ? textfield->SetText(text) : Widget::SetText(text);
}

WString ComboBox::GetText(bool selection) const
{
    return textfield ? textfield->GetText(selection) : Widget::GetText(selection);
}

void ComboBox::SetTip(const WString& text, int x, int y)
{
    Widget::SetTip(text, x, y);
    if (textfield) textfield->SetTip(text, x, y);
}

void ComboBox::SetIcon(const std::shared_ptr<Icon>& icon, PixmapAlignment alignment, float scale)
{
    Widget::SetIcon(icon, alignment, scale);
    if (textfield) textfield->SetIcon(icon, alignment, scale);
}

void ComboBox::SetFontScale(float scale)
{
    if (textfield) textfield->SetFontScale(scale);
    Widget::SetFontScale(scale);
}

void ComboBox::SetFontBold(bool bold)
{
    if (textfield) textfield->SetFontBold(bold);
    Widget::SetFontBold(bold);
}

// Items

int ComboBox::AddItem(const WString& text, bool selected)
{
    const int index = Widget::AddItem(text, selected);
    UpdateList();
    return index;
}

void ComboBox::RemoveItem(int index)
{
    // Asked before the removal, after which the index may stand for another item. Here a typed
    // text is replaced too, unlike in ClearItems.
    const bool selected = index == GetSelectedItem();
    Widget::RemoveItem(index);
    if (selected) ShowSelectedText();
    UpdateList();
}

void ComboBox::ClearItems()
{
    // A typed text survives the clearing; only one that came from the selected item goes with it.
    const bool shown = ShowsSelectedText();
    Widget::ClearItems();
    if (shown) ShowSelectedText();
    UpdateList();
}

void ComboBox::SortItems()
{
    Widget::SortItems();
    UpdateList();
}

void ComboBox::SetItemText(int index, const WString& text)
{
    // Compared while the item still has its old text, as afterwards the two would differ.
    const bool shown = index == GetSelectedItem() && ShowsSelectedText();
    Widget::SetItemText(index, text);
    if (shown) ShowSelectedText();
    UpdateList();
}

void ComboBox::SetItemState(int index, WidgetState state)
{
    const int previous = GetSelectedItem();
    Widget::SetItemState(index, state);
    if (GetSelectedItem() != previous) ShowSelectedText();
    UpdateList();
}

void ComboBox::SetItemIcon(int index, const std::shared_ptr<Icon>& icon, float scale)
{
    Widget::SetItemIcon(index, icon, scale);
    UpdateList();
}

void ComboBox::SetItemPixmap(int index, const std::shared_ptr<Pixmap>& pixmap)
{
    Widget::SetItemPixmap(index, pixmap);
    UpdateList();
}

void ComboBox::SetFilter(const WString& text)
{
    Widget::SetFilter(text);
    UpdateList();
}

void ComboBox::SelectItem(int index)
{
    Widget::SelectItem(index);
    ShowSelectedText();
    if (open) list->SelectItem(index);
}

/// An editable one may show another text than that of its selected item.
void ComboBox::ChooseItem(int index)
{
    // Choosing the selected item again matters only in an editable box, where it brings back the
    // item's text. If "Beta" is selected and "Bet" was typed, choosing it restores "Beta" and
    // emits the event; if the text was still "Beta", nothing is emitted.
    const int previous = GetSelectedItem();
    if (index == -1 || (index == previous && !textfield)) return;
    const WString text = GetText();
    SelectItem(index);
    if (index != previous || GetText() != text) Emit(EVENT_WIDGETSELECT, index);
}

// The list

bool ComboBox::PrepareList()
{
    if (!popup.Prepare(GetInterface())) return false;
    // The list is kept for as long as its panel is the popup's; for another panel a new one is
    // made.
    if (list && list->GetParent() == popup.panel) return true;
    list = CreateListBox(0, 0, popup.panel->size.x, popup.panel->size.y, popup.panel);
    list->SetLayout(1, 1, 1, 1);
    list->owner = std::static_pointer_cast<ComboBox>(Self());
    // Focus is followed only where the list shares the box's GUI root, so a popup with its own
    // window needs no listeners.
    if (popup.window) return true;
    ListenEvent(EVENT_WIDGETGAINFOCUS, list, ListFocusChanged, Self());
    ListenEvent(EVENT_WIDGETLOSEFOCUS, list->scrollbar, ListFocusChanged, Self());
    return true;
}

/// Only on a camera, where the list shares the combo box's GUI root.
bool ComboBox::ListHasFocus() const
{
    const auto gui = GetInterface();
    const auto focus = gui ? gui->focus.lock() : nullptr;
    return focus && popup.panel && focus->IsInside(*popup.panel);
}

/// The list hands the keyboard back at once; its scrollbar needs the focus to be dragged.
bool ComboBox::ListFocusChanged(const Event& event, std::shared_ptr<Object> extra)
{
    auto& combobox = static_cast<ComboBox&>(*extra);
    // When the scrollbar loses the focus, the box acts as if it had lost it: the popup closes
    // unless the focus is still inside the panel.
    if (event.id == EVENT_WIDGETGAINFOCUS)
        combobox.Activate();
    else
        combobox.LoseFocus();
    return false;
}

void ComboBox::LoseFocus()
{
    if (!ListHasFocus()) ClosePopup();
}

/// Makes an open list show what the combo box has now.
void ComboBox::UpdateList()
{
    // The list exists past this line, since OpenList sets the flag only after PrepareList
    // succeeded.
    if (!open) return;
    list->color = color;
    // The list paints its background in the sunken colour, so the popup colour has to stand in
    // that place.
    list->color[WIDGETCOLOR_SUNKEN] = color[WIDGETCOLOR_POPUP];
    // Fonts and items go in before GetListShape, which asks the list for its row height and row
    // count.
    list->SetFontBold(fontbold);
    list->SetFontScale(fontscale);
    list->CopyItems(*this);
    popup.Show(GetListShape());
}

void ComboBox::OpenList()
{
    if (open || !PrepareList()) return;
    // Set before UpdateList, which would otherwise return at once.
    open = true;
    list->scrollbar->Release();
    UpdateList();
    Redraw();
}

void ComboBox::CloseList()
{
    // The flag falls first. Moving the focus below can come back here through LoseFocus and
    // ClosePopup, which then find the list closed and emit nothing.
    if (!std::exchange(open, false)) return;
    if (ListHasFocus()) Activate();
    popup.Hide();
    Redraw();
}

void ComboBox::ClosePopup()
{
    // Listeners hear this while the list is still open. A click on an item calls CloseList
    // directly and so skips the event.
    if (open) Emit(EVENT_WIDGETCLOSE);
    CloseList();
}

void ComboBox::RefreshPopupColors()
{
    // Calls the base class on purpose: the box's own SyncColor would close the list.
    Widget::SyncColor(-1);
    if (open && popup.gui) popup.Prepare(GetInterface()); // for the scrollbar
    UpdateList();
}

void ComboBox::SetPopupColor(float r, float g, float b, float a, int index)
{
    SetColor(r, g, b, a, index);
    UpdateList();
}

/// Below the box, or above it when there is more room; whole rows, and as wide as the longest text.
iVec4 ComboBox::GetListShape() const
{
    const auto gui = GetInterface();
    const auto window = gui->GetWindow();
    const iVec2 corner = window ? TransformCoord(GetPosition(true), window, nullptr) : GetPosition(true);
    const iVec4 area = window ? GetPopupArea(corner, window) : iVec4(0, 0, gui->size.x, gui->size.y);
    // The 2 makes room for the list's border, one pixel above the rows and one below.
    const int row = list->GetItemHeight(), wanted = list->CountRows() * row + 2;
    const int top = corner.y + 1, bottom = corner.y + size.y - 1; // the list shares a border with the box
    const int above = top - area.y, below = area.y + area.w - bottom;
    // Opens upward only if the list does not fit below and there is more room above. With a box at
    // y 100, 24 high, in an area of 300, there are 101 pixels above and 177 below; ten rows of 20
    // want 202, so it opens downward all the same.
    const bool upward = wanted > below && above > below;
    const int room = upward ? above : below;
    // Cut to whole rows, but at least one: in a room of 177, rows of 20 give (177 - 2) / 20 = 8,
    // so the height is 162. Being less than wanted, it also adds the scrollbar's width below.
    const int height = wanted <= room ? wanted : std::max((room - 2) / row, 1) * row + 2;

    const int inset = Round(12 * GetScale()) + (height < wanted ? list->scrollbar->size.x : 0);
    int width = size.x;
    // Runs over all items, not just the rows that pass the filter, so filtering does not change
    // the width.
    for (const WidgetItem& item : items)
    {
        const float iconscale = fontscale * item.iconscale * GetScale();
        const int picture = item.icon     ? Round(static_cast<float>(item.icon->size.x) * iconscale)
                            : item.pixmap ? row
                                          : 0;
        const int text = GetTextWidth(JoinLines(item.text), gui->selectedtextbold); // each of them may be selected
        width = std::max(width, inset + picture + text);
    }
    width = std::min(width, area.z);
    return iVec4(PlacePopup(corner.x, corner.x + size.x - width, width, area.x, area.x + area.z),
                 upward ? top - height : bottom, width, height);
}

void ComboBox::SetHidden(bool hide)
{
    ClosePopup();
    Widget::SetHidden(hide);
}

void ComboBox::SyncColor(int index)
{
    ClosePopup();
    Widget::SyncColor(index);
}

void ComboBox::Rescale()
{
    ClosePopup();
    Widget::Rescale();
}

// Input

void ComboBox::MouseDown(int button, int, int)
{
    if (button != MOUSE_LEFT) return;
    if (open) return ClosePopup();
    // Emitted before OpenList, so that items added by a listener are counted in the list's size.
    Emit(EVENT_WIDGETOPEN); // a listener may still fill it
    OpenList();
}

void ComboBox::MouseWheel(int delta, int, int)
{
    if (!open && CountItems() > 1) Step(delta);
}

/// The item so many shown rows farther, stopping at the first and the last one.
int ComboBox::GetNeighbour(int item, int rows) const
{
    // Clamped to the shown rows: from row 3 of 5, three rows farther would be 6 and becomes 4, the
    // last.
    return RowToItem(std::clamp(ItemToRow(item) + rows, 0, std::max(CountRows() - 1, 0)));
}

void ComboBox::Step(int rows)
{
    const int target = GetNeighbour(GetSelectedItem(), rows);
    // The range holds a first index and a count, so (2, 3) allows items 2 to 4; (-1, -1) allows
    // all. A target outside it is dropped, not moved to the nearest allowed item.
    const bool free = itemrange == iVec2(-1, -1);
    if (target != -1 && (free || (target >= itemrange.x && target < itemrange.x + itemrange.y))) ChooseItem(target);
}

bool ComboBox::KeyDown(int key)
{
    switch (key)
    {
    case KEY_LEFT:
    case KEY_UP:
    case KEY_RIGHT:
    case KEY_DOWN:
    {
        const int step = key == KEY_LEFT || key == KEY_UP ? -1 : 1;
        // In an open list the arrows only move the highlight, and Enter chooses it. In a closed
        // box they choose at once, provided the sum is not negative: with nothing selected, Up
        // gives -2 and does nothing, while Down gives 0 and steps.
        if (open)
            list->SelectItem(GetNeighbour(list->GetSelectedItem(), step));
        else if (GetSelectedItem() + step >= 0)
            Step(step);
        return true;
    }
    // Counts as handled even when the list is closed, so the key does not reach the base class.
    case KEY_ESCAPE: ClosePopup(); return true;
    case KEY_ENTER:
        if (open) ChooseItem(list->GetSelectedItem());
        ClosePopup();
        return true;
    default: return Widget::KeyDown(key);
    }
}

// Drawing

void ComboBox::Draw(int, int, int, int)
{
    const auto gui = GetInterface();
    if (!gui) return;
    blocks.resize(BLOCKS);
    const int corner = Round(static_cast<float>(radius) * gui->scale), inset = Round(TEXT_INSET * gui->scale);
    const auto focus = gui->focus.lock();
    // An open list counts as focus, because the focus may then lie in the popup, outside this box.
    const bool focused = open || (focus && focus->IsInside(*this));
    Vec4 textcolor = color[WIDGETCOLOR_FOREGROUND];
    if (GetDisabled()) textcolor = Mix(textcolor, color[WIDGETCOLOR_BACKGROUND], 0.5f);

    WidgetBlock& face = blocks[FACE];
    face.hidden = false;
    face.size = size;
    face.radius = corner;
    face.color = color[WIDGETCOLOR_BACKGROUND];
    // An open box looks pressed in: its colour drops to three quarters, with the alpha kept.
    if (open) face.color = Vec4(face.color.xyz() * 0.75f, face.color.w);
    face.gradient = open ? 1 : 0.75f;

    WidgetBlock& outline = blocks[OUTLINE];
    outline.hidden = false;
    outline.outline = true;
    outline.size = size;
    outline.radius = corner;
    outline.color = color[focused ? WIDGETCOLOR_SELECTION : WIDGETCOLOR_BORDER];

    const int selected = GetSelectedItem();
    WidgetBlock& caption = blocks[CAPTION];
    // The text field shows the text itself, so the caption would lie doubled beneath it.
    caption.hidden = selected == -1 || textfield;
    caption.position = iVec2(inset, 0);
    caption.size = iVec2(size.x - size.y - inset, size.y);
    caption.alignment = TEXT_MIDDLE;
    caption.color = textcolor;
    caption.SetText(selected == -1 ? WString() : TruncateText(JoinLines(items[selected].text), caption.size.x, *this));

    WidgetBlock& arrow = blocks[ARROW];
    arrow.hidden = false;
    // The icon comes before the position, which is computed from the arrow's size. An arrow of 10
    // by 10 in a box of 160 by 24 lands at x 143 and y 7, in the middle of the square at the right
    // end.
    arrow.SetIcon(gui, gui->icons.comboarrow, 0.75f, textcolor);
    arrow.position = iVec2(size.x - (arrow.size.x + size.y) / 2, (size.y - arrow.size.y) / 2);
}

}
