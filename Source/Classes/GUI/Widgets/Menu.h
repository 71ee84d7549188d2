#pragma once

#include "GUI/Widget.h"
#include "GUI/Widgets/Popup.h"

namespace Corvane
{

class MenuPanel;

/// A menu bar, an entry of a menu, or the root of a context menu.
///
///     auto bar = CreateMenu(u"", gui->background);
///     auto file = CreateMenu(u"File", bar);
///     auto save = CreateMenu(u"Save", file, KEY_S, 1); // Ctrl+S
///     CreateMenu(u"", file);                           // a line between entries
///     ListenEvent(EVENT_WIDGETACTION, save, [] { Save(); });
///
/// The kids of a menu are its entries; an entry with kids opens a list of its own. `SetState` checks an entry. Menus
/// need a GUI root on a window.
class Menu : public Widget
{
public:
    void ListHoldings(Holdings& holdings) const override;

    std::vector<std::shared_ptr<Menu>> GetEntries() const;
    virtual std::shared_ptr<Menu> GetRootMenu();
    virtual WString GetShortcutText() const; ///< such as "Ctrl+S"

    virtual void OpenSubmenu(const std::shared_ptr<Menu>& item, int x, int y); ///< an entry's list at a desktop point
    virtual void CloseSubmenus();                                              ///< and all lists that opened from them

    void Choose(); ///< closes all lists and tells the choice

    void Collapse() override;
    bool Collapsed() const override { return !popupopen && !popup.IsShown(); }
    void HidePopups() override { Collapse(); }
    void ClosePopup() override;
    void SyncColor(int index) override;
    void Rescale() override;
    void Draw(int x, int y, int width, int height) override;
    void Redraw() override; ///< an entry has no place of its own

    void MouseMove(int x, int y) override;
    void MouseEnter(int x, int y) override { MouseMove(x, y); }
    void MouseLeave(int, int) override { SetHotItem(nullptr); }
    void MouseDown(int button, int x, int y) override;
    void MouseUp(int, int, int) override {}
    void DoubleClick(int, int, int) override {}
    void TripleClick(int, int, int) override {}
    void LoseFocus() override { ClosePopup(); }
    bool KeyDown(int key) override;

    std::weak_ptr<Menu> hotitem;  // of a menu bar: under the mouse
    bool popupopen = false;       // an entry shows its list
    std::weak_ptr<Menu> openitem; // that entry
    int shortcutkey = 0;
    int shortcutmods = 0;             // 1 Ctrl, 2 Alt, 4 Shift, added
    Popup popup;                      // lists this menu's entries; made when it first opens
    std::shared_ptr<MenuPanel> panel; // fills the popup

protected:
    void JoinInterface(const std::shared_ptr<Interface>& gui) override;
    bool NeedsWindow() const override { return true; }

private:
    friend void PopupMenu(const std::shared_ptr<Window>&, const std::shared_ptr<Widget>&, int, int,
                          const std::shared_ptr<Object>&);

    bool IsBar() const;
    bool PrepareList(bool showhidden);
    void HideList();
    int GetCellWidth(const Menu& item) const;
    std::shared_ptr<Menu> GetItemAt(int x, int y) const;
    void SetHotItem(const std::shared_ptr<Menu>& item);
    void OpenFromBar(const std::shared_ptr<Menu>& item);
    void DrawHighlight(const Menu& item, int x, int width);
};

/// Under a widget that is not a menu it becomes a menu bar, under a menu an entry. Empty without a window. The key
/// works with exactly these modifiers: 1 Ctrl, 2 Alt, 4 Shift, added.
std::shared_ptr<Menu> CreateMenu(const WString& text, const std::shared_ptr<Widget>& parent, int key = 0,
                                 int modifiers = 0);

/// The root of a context menu. Nobody but the caller owns it.
std::shared_ptr<Menu> CreateMenu(const WString& text, const std::shared_ptr<Interface>& gui);

/// Shows a context menu at a point of the window. The chosen entry's event carries the extra object.
void PopupMenu(const std::shared_ptr<Window>& window, const std::shared_ptr<Widget>& menu, int x, int y,
               const std::shared_ptr<Object>& extra = nullptr);

std::shared_ptr<Widget> GetPopupMenu(); ///< the open context menu

}
