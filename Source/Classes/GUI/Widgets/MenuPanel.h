#pragma once

#include "GUI/Widget.h"

namespace Corvane
{

class Menu;
class Slider;

/// Fills a menu's popup with the list of its entries. The items hold the entries as extra objects.
class MenuPanel : public Widget
{
public:
    void ListHoldings(Holdings& holdings) const override;

    void ListEntries(const std::shared_ptr<Menu>& menu, bool showhidden);
    void AddScrollbar();
    iVec2 FitList(int most); ///< gives the size that the entries need; with more than this height they scroll
    void SetHoverItem(int index);

    void Draw(int x, int y, int width, int height) override;
    void MouseMove(int x, int y) override;
    void MouseEnter(int x, int y) override { MouseMove(x, y); }
    void MouseLeave(int x, int y) override;
    void MouseDown(int, int, int) override {}
    void MouseUp(int button, int x, int y) override;
    void MouseWheel(int delta, int x, int y) override;

    std::weak_ptr<Menu> menu;
    int hoveritem = -1;
    bool joined = false;               // hangs on a menu bar, which draws its upper border
    std::shared_ptr<Slider> scrollbar; // counts pixels

private:
    std::shared_ptr<Menu> GetEntry(int index) const;
    int GetItemHeight(int index) const;
    int GetItemPosition(int index) const;
    int GetRowsWidth() const;
    static bool Scroll(const Event& event, std::shared_ptr<Object> extra);
    int GetItemAt(int x, int y) const;
    void DrawEntry(const Menu& entry, int index, int y);
    void DrawEntryIcons(const Menu& entry, int y, int height, const Vec4& textcolor);
};

}
