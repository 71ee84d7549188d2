/*
 * Shows one menu's entries as rows inside its popup and turns mouse input into submenus and
 * choices. ListEntries must run first, then FitList, which measures the rows and shows the
 * scrollbar if they are too high. Hit test, drawing and submenu placement share GetItemHeight and
 * GetItemPosition, so they agree on where a row is, scrolled or not. Hovering goes through
 * SetHoverItem, which has the owning menu open and close further lists, and a release on a plain
 * entry ends in its Choose.
 */
#include "GUI/Widgets/MenuPanel.h"

#include "GUI/Widgets/Menu.h"
#include "GUI/Widgets/Slider.h"
#include "GUI/Widgets/TextLine.h"
#include "GUI/Window.h"
#include "Graphics/Icon.h"
#include "Graphics/Pixmap.h"
#include "Math/Math.h"

#include <algorithm>

namespace Corvane
{

// At scale 1.
static constexpr int ENTRY_HEIGHT = 24;
static constexpr int SEPARATOR_HEIGHT = 9;
static constexpr int MARGIN = 4;      // above the first and below the last entry
static constexpr int ICON_INSET = 12; // at the left, and at the right for the arrow
static constexpr int TEXT_INSET = 40;
static constexpr int SHORTCUT_GAP = 24;
static constexpr int SHORTCUT_INSET = 16;
static constexpr int LEAST_WIDTH = 164;

// The font is taken from the menu before anything is measured. Each row keeps its entry as extra,
// because row numbers differ from entry numbers once hidden ones are skipped.
void MenuPanel::ListEntries(const std::shared_ptr<Menu>& menu, bool showhidden)
{
    this->menu = menu;
    fontscale = menu->fontscale;
    fontbold = menu->fontbold;
    hoveritem = -1;
    ClearItems();
    for (const auto& entry : menu->GetEntries())
        if (showhidden || !entry->hidden) SetItemExtra(AddItem(entry->text), entry);
}

// Only -1 stands for no row; any other index must be within the items.
std::shared_ptr<Menu> MenuPanel::GetEntry(int index) const
{
    return index == -1 ? nullptr : std::dynamic_pointer_cast<Menu>(items[index].extra);
}

// Sizes

int MenuPanel::GetItemHeight(int index) const
{
    // An entry with empty text is a separator.
    return Round((items[index].text.empty() ? SEPARATOR_HEIGHT : ENTRY_HEIGHT) * GetScale());
}

// At scale 1 and unscrolled, a text, a separator and a text put row 2 at 4 + 24 + 9 = 37. An index
// equal to the item count gives the end of the last row.
int MenuPanel::GetItemPosition(int index) const
{
    int y = Round(MARGIN * GetScale()) - (scrollbar->hidden ? 0 : static_cast<int>(scrollbar->value));
    for (int i = 0; i < index; ++i) y += GetItemHeight(i);
    return y;
}

int MenuPanel::GetRowsWidth() const
{
    return scrollbar->hidden ? size.x : scrollbar->position.x;
}

// Must follow Initialize, as it needs the panel's size, and come before any measuring, as those
// methods read the scrollbar unchecked. It starts hidden.
void MenuPanel::AddScrollbar()
{
    const int thickness = Round(Interface::SCROLLBAR_WIDTH * GetScale());
    const auto self = std::static_pointer_cast<Widget>(Self());
    scrollbar = CreateSlider(size.x - thickness, 0, thickness, size.y, self, SLIDER_SCROLLBAR | SLIDER_VERTICAL);
    scrollbar->SetLayout(0, 1, 1, 1);
    scrollbar->ApplyHide();
    ListenEvent(EVENT_WIDGETACTION, scrollbar, Scroll, self);
}

bool MenuPanel::Scroll(const Event&, std::shared_ptr<Object> extra)
{
    auto& panel = static_cast<MenuPanel&>(*extra);
    // The rows moved under the mouse, so the mark no longer fits, and a further list would hang
    // beside the wrong row. SetHoverItem drops both.
    panel.SetHoverItem(-1);
    panel.Redraw();
    return false;
}

iVec2 MenuPanel::FitList(int most)
{
    scrollbar->Release();
    // Hidden first, so that GetItemPosition ignores an old scroll offset and the height below is
    // the full one.
    scrollbar->ApplyHide();
    const float scale = GetScale();
    int width = static_cast<int>(LEAST_WIDTH * scale);
    for (int i = 0; i < CountItems(); ++i)
    {
        const auto entry = GetEntry(i);
        const WString shortcut = entry->GetShortcutText();
        // At scale 1 a text 50 wide needs 40 + 50 + 12 = 102, less than the minimum of 164. A
        // shortcut 45 wide adds 24 + 45, which makes 171 and widens the list.
        int room = Round(TEXT_INSET * scale) + GetTextWidth(JoinLines(entry->text)) + Round(ICON_INSET * scale);
        if (!shortcut.empty() || !entry->GetEntries().empty())
            room += Round(SHORTCUT_GAP * scale) + GetTextWidth(shortcut);
        width = std::max(width, room);
    }
    // The rows of 24, 9 and 24 with both margins give 65. If that is more than allowed, the list
    // takes the allowed height, starts at the top and grows wider by the scrollbar.
    const int height = GetItemPosition(CountItems()) + Round(MARGIN * scale);
    if (height <= most) return iVec2(width, height);
    scrollbar->SetValue(0);
    scrollbar->SetRange(most, height, Round(ENTRY_HEIGHT * scale));
    scrollbar->ApplyShow();
    return iVec2(width + scrollbar->size.x, most);
}

/// -1 when there is no entry, or a separator.
int MenuPanel::GetItemAt(int x, int y) const
{
    if (x < 0 || x >= GetRowsWidth() || y < 0 || y >= size.y) return -1;
    // Now y counts from the first row, and the margin above it is negative and hits nothing. For
    // example 30 becomes 26, then 2 after a row of 24; if a separator follows, the result is -1.
    y -= GetItemPosition(0);
    for (int i = 0; i < CountItems(); ++i)
    {
        const int height = GetItemHeight(i);
        if (y >= 0 && y < height) return items[i].text.empty() ? -1 : i;
        y -= height;
    }
    return -1;
}

// Input

void MenuPanel::SetHoverItem(int index)
{
    const auto owner = menu.lock();
    if (!owner || index == hoveritem) return;
    // Set before the lists close, as that may redraw the panel. The Redraw below is still needed,
    // because CloseSubmenus returns early when none was open.
    hoveritem = index;
    owner->CloseSubmenus();
    Redraw();
    const auto entry = GetEntry(index);
    if (!entry || entry->GetEntries().empty()) return;
    // Raised by the margin so that the new list's first row lines up with this one: for a row at
    // 52 the list starts at 48, and its first row is at 48 + 4.
    const iVec2 corner = TransformCoord(size.x, GetItemPosition(index) - Round(MARGIN * GetScale()),
                                        GetInterface()->GetWindow(), nullptr);
    owner->OpenSubmenu(entry, corner.x, corner.y);
}

/// While a further list is open, its entry stays marked until the mouse is over another one.
void MenuPanel::MouseMove(int x, int y)
{
    const auto owner = menu.lock();
    const int index = GetItemAt(x, y);
    if (index != -1 || (owner && !owner->popupopen)) SetHoverItem(index);
}

void MenuPanel::MouseLeave(int, int)
{
    // A point outside hits no row, so leaving clears the mark unless a further list is open.
    MouseMove(-1, -1);
}

void MenuPanel::MouseUp(int, int x, int y)
{
    const auto entry = GetEntry(GetItemAt(x, y));
    // A release on a separator, a disabled entry or one with its own list does nothing, and the
    // lists stay open.
    if (!entry || !entry->GetEntries().empty() || entry->GetDisabled()) return;
    // Without a parent the entry is its own root, so Choose would not reach this list; the owner's
    // root closes it instead.
    if (const auto owner = menu.lock(); owner && !entry->GetParent()) // it was taken out while the list was open
        owner->GetRootMenu()->ClosePopup();
    entry->Choose();
}

void MenuPanel::MouseWheel(int delta, int x, int y)
{
    if (scrollbar->hidden) return;
    scrollbar->MouseWheel(delta, x - scrollbar->position.x, y - scrollbar->position.y);
    // Scrolling has dropped the mark; this finds the row that is now under the mouse.
    MouseMove(x, y);
}

// Drawing

void MenuPanel::Draw(int, int, int, int)
{
    const auto shown = std::exchange(blocks, {}); // keeps the pictures of icons until they are shown again
    // When joined to a bar label, the border starts one pixel higher, so its top edge falls
    // outside the panel and no line parts the two.
    const iVec2 corner(0, joined ? -1 : 0);
    AddBlock(iVec2(0, 0), size, Vec4(color[WIDGETCOLOR_POPUP].xyz(), 1));
    if (hoveritem != -1)
        AddBlock(iVec2(1, GetItemPosition(hoveritem)), iVec2(size.x - 2, GetItemHeight(hoveritem)),
                 color[WIDGETCOLOR_HIGHLIGHT]);
    for (int i = 0, y = GetItemPosition(0); i < CountItems(); y += GetItemHeight(i++)) DrawEntry(*GetEntry(i), i, y);
    AddBlock(corner, size - corner, color[WIDGETCOLOR_MENUBORDER], true);
}

void MenuPanel::DrawEntry(const Menu& entry, int index, int y)
{
    const float scale = GetScale();
    const int x = Round(TEXT_INSET * scale), height = GetItemHeight(index);
    if (entry.text.empty())
    {
        // The line begins where the texts do and ends 2 pixels before the right edge: from 40 to
        // 198 in a list 200 wide.
        AddBlock(iVec2(x, y + height / 2), iVec2(size.x - x - 2, 1), entry.color[WIDGETCOLOR_MENUBORDER]);
        return;
    }
    Vec4 textcolor = entry.color[WIDGETCOLOR_FOREGROUND];
    if (entry.GetDisabled()) textcolor = Mix(textcolor, entry.color[WIDGETCOLOR_POPUP], 0.5f);
    AddBlock(JoinLines(entry.text), iVec2(x, y), iVec2(size.x - x, height), textcolor, TEXT_MIDDLE);
    // Right-aligned within the rows' width, so the shortcut stays clear of the scrollbar.
    if (entry.shortcutkey)
        AddBlock(entry.GetShortcutText(), iVec2(0, y), iVec2(GetRowsWidth() - Round(SHORTCUT_INSET * scale), height),
                 textcolor, TEXT_RIGHT | TEXT_MIDDLE);
    DrawEntryIcons(entry, y, height, textcolor);
}

/// The check mark or the entry's own picture at the left, the arrow of a further list at the right.
void MenuPanel::DrawEntryIcons(const Menu& entry, int y, int height, const Vec4& textcolor)
{
    const auto gui = GetInterface();
    const int inset = Round(ICON_INSET * GetScale());
    // Centers a block once AddBlock has set its size: one 16 high in a row of 24 moves down by 4.
    const auto place = [&](int index, int x)
    { blocks[index].position = iVec2(x, y + (height - blocks[index].size.y) / 2); };

    // Only one picture fits at the left: the check mark hides the icon, and the icon hides the
    // pixmap. An icon is scaled by its longer side, so 32 by 24 gives 0.5; the 1 in the maximum
    // prevents a division by zero.
    if (entry.state == WIDGETSTATE_SELECTED)
        place(AddBlock(gui->icons.checkmark, iVec2(), 0.8f, textcolor), inset);
    else if (entry.icon)
        place(AddBlock(entry.icon, iVec2(),
                       16.0f / static_cast<float>(std::max({ entry.icon->size.x, entry.icon->size.y, 1 })), Vec4(1.0f)),
              inset);
    else if (entry.pixmap)
        place(AddBlock(entry.pixmap, iVec2(), Vec4(1.0f)), inset);

    const auto owner = menu.lock();
    if (entry.GetEntries().empty() || !owner) return;
    // The arrow of the entry whose list is open gets the selection color.
    const Vec4 tint = owner->openitem.lock().get() == &entry
                          ? color[WIDGETCOLOR_SELECTION]
                          : Mix(color[WIDGETCOLOR_MENUBORDER], color[WIDGETCOLOR_FOREGROUND], 0.5f);
    place(AddBlock(gui->icons.arrowright, iVec2(), 0.8f, tint), GetRowsWidth() - 2 * inset);
}

}
