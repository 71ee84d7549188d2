/*
 * Menus form a tree of widgets: a bar or a context root at the top, entries below. Opening a list
 * runs the same way for each level: OpenSubmenu closes what was open, PrepareList fills the
 * entry's panel, FitList measures it and the popup is shown at the side that has room. Each menu
 * remembers its one open entry in openitem and popupopen, so closing walks down that chain. Choose
 * closes from the root before it emits the action. The open context menu is shared through
 * Interface::popupmenu, with its extra object beside it.
 */
#include "GUI/Widgets/Menu.h"

#include "Files/System.h"
#include "GUI/Widgets/MenuPanel.h"
#include "GUI/Window.h"
#include "Math/Math.h"

#include <algorithm>
#include <map>

namespace Corvane
{

// At scale 1.
static constexpr int BAR_HEIGHT = 24;
static constexpr int CELL_PADDING = 18; // at each side of a menu bar's labels

// Held weakly, so the event carries no extra object if that has gone before the choice.
static std::weak_ptr<Object> popupextra; // given with the open context menu

// The parent decides the kind. A bar gets the parent's client width and its own height; an entry
// stays at size 0, as the bar or the list above it paints it.
std::shared_ptr<Menu> CreateMenu(const WString& text, const std::shared_ptr<Widget>& parent, int key, int modifiers)
{
    const auto gui = parent ? parent->GetInterface() : nullptr;
    if (!gui || !gui->GetWindow()) return nullptr;
    const auto menu = std::make_shared<Menu>();
    const bool bar = !std::dynamic_pointer_cast<Menu>(parent);
    const iVec2 size = bar ? iVec2(parent->ClientSize().x, static_cast<int>(BAR_HEIGHT * gui->scale)) : iVec2(0, 0);
    menu->Initialize(text, 0, 0, size.x, size.y, parent, 0);
    if (bar) menu->SetLayout(1, 1, 1, 0);
    menu->shortcutkey = key;
    menu->shortcutmods = modifiers;
    if (key) gui->SetHotKey(key, modifiers, Event(EVENT_WIDGETACTION, menu));
    parent->Redraw();
    return menu;
}

// Sets only the interface, text and colors by hand and skips Initialize, so the menu has no
// parent. Collapse, ClosePopup and PopupMenu tell a context root by that.
std::shared_ptr<Menu> CreateMenu(const WString& text, const std::shared_ptr<Interface>& gui)
{
    if (!gui || !gui->GetWindow()) return nullptr;
    const auto menu = std::make_shared<Menu>();
    menu->gui = gui;
    menu->text = text;
    menu->color = gui->colors;
    return menu;
}

// Entries

std::vector<std::shared_ptr<Menu>> Menu::GetEntries() const
{
    std::vector<std::shared_ptr<Menu>> result;
    for (const auto& kid : kids)
        if (auto entry = std::dynamic_pointer_cast<Menu>(kid)) result.push_back(std::move(entry));
    return result;
}

// Climbs while the parent is a menu, so it ends at the bar or the context root. An entry that was
// taken out of its menu is its own root.
std::shared_ptr<Menu> Menu::GetRootMenu()
{
    const auto above = std::dynamic_pointer_cast<Menu>(GetParent());
    return above ? above->GetRootMenu() : std::static_pointer_cast<Menu>(Self());
}

// A context root has no parent and an entry has a menu as parent, so both give false.
bool Menu::IsBar() const
{
    const auto parent = GetParent();
    return parent && !std::dynamic_pointer_cast<Menu>(parent);
}

static WString GetKeyName(int key)
{
    static const std::map<int, const char16_t*> names = {
        { 8, u"Backspace" }, { 9, u"Tab" },  { 13, u"Enter" }, { 32, u"Space" }, { 46, u"Delete" }, { 186, u";" },
        { 187, u"=" },       { 188, u"," },  { 189, u"-" },    { 190, u"." },    { 191, u"/" },     { 192, u"~" },
        { 219, u"[" },       { 220, u"\\" }, { 221, u"]" },    { 222, u"'" },
    };
    if ((key >= 'A' && key <= 'Z') || (key >= '0' && key <= '9')) return WString(static_cast<char>(key));
    // Key 101 gives "Numpad 5", and in the next range 116 gives "F5". A key without a name gives
    // an empty string.
    if (key >= 96 && key <= 105) return WString(u"Numpad ") + WString(key - 96);
    if (key >= 112 && key <= 123) return WString(u"F") + WString(key - 111);
    const auto name = names.find(key);
    return name == names.end() ? WString() : WString(name->second);
}

// The modifiers are bits, written in a fixed order: 3 with the S key gives "Alt+Ctrl+S".
WString Menu::GetShortcutText() const
{
    if (!shortcutkey) return WString();
    WString result;
    if (shortcutmods & 2) result += u"Alt+";
    if (shortcutmods & 1) result += u"Ctrl+";
    if (shortcutmods & 4) result += u"Shift+";
    return result + GetKeyName(shortcutkey);
}

// Lists

bool Menu::PrepareList(bool showhidden)
{
    if (!popup.Prepare(GetInterface())) return false;
    const auto& background = popup.panel;
    // The panel is kept between openings and made anew only when the popup has another background
    // widget. Its entries are listed afresh each time, so changes show at the next opening.
    if (!panel || panel->GetParent() != background)
    {
        panel = std::make_shared<MenuPanel>();
        panel->Initialize(WString(), 0, 0, background->size.x, background->size.y, background, 0);
        panel->SetLayout(1, 1, 1, 1);
        panel->AddScrollbar();
    }
    panel->ListEntries(std::static_pointer_cast<Menu>(Self()), showhidden);
    return true;
}

// Closing first keeps at most one list open per menu. An item without entries therefore leaves all
// lists below this menu closed.
void Menu::OpenSubmenu(const std::shared_ptr<Menu>& item, int x, int y)
{
    CloseSubmenus();
    if (item->GetEntries().empty() || !item->PrepareList(true)) return;

    // Below the bar or at the right of this list, else at the other side.
    const iVec4 area = GetPopupArea(iVec2(x, y), GetInterface()->GetWindow());
    const iVec2 list = item->panel->FitList(area.w), end(area.x + area.z, area.y + area.w);
    // For a bar the other side is above it: with y at 624, a bar 24 high and a list 200 high it
    // starts at 400 and ends at 600, the bar's top.
    iVec2 other(end.x - list.x, y - size.y - list.y);
    if (popup.IsShown())
    {
        --x; // the lists share a border
        // With this list at x 500 and a new one 200 wide, the other side starts at 301, so the two
        // overlap by one pixel there too.
        other = iVec2(popup.window->GetPosition().x + 1 - list.x, end.y - list.y);
    }
    const iVec2 corner(PlacePopup(x, other.x, list.x, area.x, end.x), PlacePopup(y, other.y, list.y, area.y, end.y));

    // Only a list that opens exactly below its bar label is drawn as one shape with it. One that
    // had to move keeps its full border.
    item->panel->joined = IsBar() && corner == iVec2(x, y);
    item->popup.Show(iVec4(corner, list));
    popupopen = true;
    openitem = item;
    Redraw();
}

void Menu::HideList()
{
    popup.Hide();
    if (panel) panel->hoveritem = -1;
}

// The state is cleared before the recursion, so a nested call finds nothing left to close. Deeper
// lists are hidden before the one they hang on.
void Menu::CloseSubmenus()
{
    const auto item = openitem.lock();
    openitem.reset();
    popupopen = false;
    if (!item) return;
    item->CloseSubmenus();
    item->HideList();
    if (panel) panel->Redraw();
    Redraw();
}

void Menu::Collapse()
{
    const auto above = std::dynamic_pointer_cast<Menu>(GetParent());
    // An open entry is closed by the menu above, which must also forget it in openitem and
    // popupopen.
    if (above && above->openitem.lock().get() == this) return above->CloseSubmenus();
    CloseSubmenus();
    HideList();
    if (Interface::popupmenu.get() != this) return;
    // The global is emptied before the focus is dropped: if that leads back here through
    // LoseFocus, the check above ends the second run. The local pointer keeps the menu alive
    // meanwhile.
    const auto self = std::exchange(Interface::popupmenu, nullptr);
    const auto gui = GetInterface();
    if (gui && gui->GetFocus() == self) gui->SetFocus(nullptr);
}

// A context root also hides its own list. A bar or an entry closes only the lists that opened from
// it.
void Menu::ClosePopup()
{
    if (parent.expired())
        Collapse();
    else
        CloseSubmenus();
}

void Menu::JoinInterface(const std::shared_ptr<Interface>& gui)
{
    Widget::JoinInterface(gui);
    // try_emplace leaves a hotkey that is already set for the same key and modifiers as it is.
    if (shortcutkey) gui->hotkeys[shortcutkey].try_emplace(shortcutmods, EVENT_WIDGETACTION, Self());
}

void Menu::SyncColor(int index)
{
    CloseSubmenus();
    Widget::SyncColor(index);
}

// An open list was measured at the old scale; it is closed so that the next opening measures it
// again.
void Menu::Rescale()
{
    CloseSubmenus();
    Widget::Rescale();
}

// Context menus

void PopupMenu(const std::shared_ptr<Window>& window, const std::shared_ptr<Widget>& widget, int x, int y,
               const std::shared_ptr<Object>& extra)
{
    const auto menu = std::dynamic_pointer_cast<Menu>(widget);
    if (!menu || !window) return;
    if (menu->GetParent()) RuntimeError("Menu must have NULL parent.");
    // The menu may still be open from an earlier call, perhaps on another interface, so it is
    // closed before it moves.
    menu->ClosePopup();
    const auto gui = window->interfaces.empty() ? nullptr : window->interfaces.front().lock();
    if (gui && gui != menu->GetInterface()) // whose input closes it
    {
        menu->JoinInterface(gui);
        gui->FitScale({ menu });
        gui->loosewidgets.Insert(menu);
    }
    menu->Emit(EVENT_WIDGETOPEN); // a listener may still fill it
    menu->SyncColor(-1);
    // Hidden entries are left out here, while OpenSubmenu lists them too.
    if (!menu->PrepareList(false)) return;

    const iVec2 point = TransformCoord(x, y, window, nullptr);
    const iVec4 area = GetPopupArea(point, window);
    // The other corner puts the list's far end at the point: for (900, 700) and a list of 200 by
    // 300 it is (700, 400).
    const iVec2 list = menu->panel->FitList(area.w), other = point - list;
    menu->popup.Show(iVec4(iVec2(PlacePopup(point.x, other.x, list.x, area.x, area.x + area.z),
                                 PlacePopup(point.y, other.y, list.y, area.y, area.y + area.w)),
                           list));
    // Set before Activate: if another context menu loses the focus then, its Collapse sees that it
    // is no longer the open one and leaves this one alone.
    Interface::popupmenu = menu;
    popupextra = extra;
    menu->Activate(); // so that a press anywhere else closes it
}

std::shared_ptr<Widget> GetPopupMenu()
{
    return Interface::popupmenu;
}

void Menu::Choose()
{
    const auto root = GetRootMenu();
    // Read before ClosePopup, which empties Interface::popupmenu for a context root. A choice from
    // a bar gets no extra object.
    const auto extra = Interface::popupmenu == root ? popupextra.lock() : nullptr;
    root->ClosePopup();
    EmitEvent(EVENT_WIDGETACTION, Self(), 0, 0, 0, 0, 0, extra); // nobody else may hold a context menu
}

// The menu bar

int Menu::GetCellWidth(const Menu& item) const
{
    // At scale 1 a label 30 wide takes 30 + 36 = 66. Hit test, list position and drawing all add
    // up these widths from the left, so they must keep using this one method.
    return GetTextWidth(item.text) + Round(2 * CELL_PADDING * GetScale());
}

std::shared_ptr<Menu> Menu::GetItemAt(int x, int y) const
{
    if (x < 0 || y < 0 || y >= size.y) return nullptr;
    for (const auto& item : GetEntries())
    {
        // With cells of 66 and 80, an x of 100 leaves 34 after the first and -46 after the second,
        // which is the hit.
        x -= GetCellWidth(*item);
        if (x < 0) return item;
    }
    return nullptr;
}

void Menu::SetHotItem(const std::shared_ptr<Menu>& item)
{
    if (item == hotitem.lock()) return;
    hotitem = item;
    Redraw();
}

void Menu::OpenFromBar(const std::shared_ptr<Menu>& item)
{
    // Starts at the bar's lower left corner and moves right past the labels before the item.
    iVec2 corner = GetPosition(true) + iVec2(0, size.y);
    for (const auto& entry : GetEntries())
    {
        if (entry == item) break;
        corner.x += GetCellWidth(*entry);
    }
    corner = TransformCoord(corner, GetInterface()->GetWindow(), nullptr);
    OpenSubmenu(item, corner.x, corner.y);
}

void Menu::MouseMove(int x, int y)
{
    const auto item = IsBar() ? GetItemAt(x, y) : nullptr;
    SetHotItem(item);
    // Once a list is open, moving to another label opens that one without a press. Away from the
    // labels the open list stays.
    if (popupopen && item && item != openitem.lock()) OpenFromBar(item);
}

void Menu::MouseDown(int, int x, int y)
{
    const auto item = GetItemAt(x, y);
    // A press while a list is open closes it, even on another label.
    if (popupopen || !item)
        CloseSubmenus();
    else
        OpenFromBar(item);
}

bool Menu::KeyDown(int key)
{
    // Escape is used up only while something is open; otherwise the base class handles it.
    if (key != KEY_ESCAPE || Collapsed()) return Widget::KeyDown(key);
    ClosePopup();
    return true;
}

void Menu::Draw(int, int, int, int)
{
    if (!IsBar()) return;
    const float scale = GetScale();
    // The label under the mouse goes before the one whose list is open.
    const auto marked = hotitem.expired() ? openitem.lock() : hotitem.lock();
    blocks.clear();
    AddBlock(iVec2(0, 0), size, color[WIDGETCOLOR_BACKGROUND], false, static_cast<float>(radius) * scale);
    int x = 0;
    for (const auto& item : GetEntries())
    {
        const int width = GetCellWidth(*item);
        if (item == marked) DrawHighlight(*item, x, width);
        Vec4 textcolor = color[WIDGETCOLOR_FOREGROUND];
        if (item->GetDisabled()) textcolor = Mix(textcolor, color[WIDGETCOLOR_BACKGROUND], 0.5f);
        AddBlock(item->text, iVec2(x, 0), iVec2(width, size.y), textcolor, TEXT_CENTER | TEXT_MIDDLE);
        x += width;
    }
}

// Whoever paints the entry must redraw: the bar for its labels, the panel above for a row in a
// list.
void Menu::Redraw()
{
    const auto above = std::dynamic_pointer_cast<Menu>(GetParent());
    if (above && above->IsBar())
        above->Redraw();
    else
        Widget::Redraw();
    if (above && above->panel) above->panel->Redraw();
}

/// An item whose list hangs on it becomes a tab of the list.
void Menu::DrawHighlight(const Menu& item, int x, int width)
{
    if (!item.popup.IsShown() || !item.panel->joined)
    {
        AddBlock(iVec2(x, 0), iVec2(width, size.y), color[WIDGETCOLOR_HIGHLIGHT]);
        return;
    }
    // The outline is one pixel taller than the bar, so its lower edge falls outside and the tab
    // stays open to the list. The list leaves out its top border, so the bar's last row draws it
    // right of the tab: 134 pixels for a list of 200 and a tab of 66.
    const int list = item.panel->size.x;
    AddBlock(iVec2(x, 0), iVec2(width, size.y), color[WIDGETCOLOR_POPUP]);
    AddBlock(iVec2(x, 0), iVec2(width, size.y + 1), color[WIDGETCOLOR_MENUBORDER], true);
    if (list > width) AddBlock(iVec2(x + width, size.y - 1), iVec2(list - width, 1), color[WIDGETCOLOR_MENUBORDER]);
}

}
