#pragma once

#include "GUI/Widget.h"

namespace Corvane
{

enum TabberStyle : int32_t
{
    TABBER_DEFAULT = 0, // like the tabs of a notebook
    TABBER_FLAT = 1,    // the selected tab is underlined
};

/// A row of tabs above a page. The items are the tabs; the client area is the page.
///
///     auto tabber = CreateTabber(0, 0, 400, 300, panel);
///     tabber->AddItem(u"General", true);
///     auto page = CreatePanel(0, 0, tabber->ClientSize().x, tabber->ClientSize().y, tabber);
///
/// Every click on a tab emits `EVENT_WIDGETSELECT` with its index as data; the application shows the page for it.
class Tabber : public Widget
{
public:
    void Rescale() override;
    void Draw(int x, int y, int width, int height) override;
    void MouseMove(int, int) override {}
    void MouseDown(int button, int x, int y) override;
    bool KeyDown(int key) override;

    std::vector<iVec4> tabrects; // x, y, width and height of the tabs as they were last drawn

private:
    int GetTabHeight() const;
    int GetTabWidth(int index) const;
    void ChooseTab(int index);
    Vec4 GetTint(WidgetColor role) const;
    void DrawFlat();
    void DrawNotebook();
    void DrawNotebookTab(int index, bool selected);
};

std::shared_ptr<Tabber> CreateTabber(int x, int y, int width, int height, const std::shared_ptr<Widget>& parent,
                                     int style = TABBER_DEFAULT);

}
