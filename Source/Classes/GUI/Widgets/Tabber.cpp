#include "GUI/Widgets/Tabber.h"

#include "GUI/Interface.h"
#include "Math/Math.h"

#include <algorithm>

namespace Corvane
{

// At scale 1.
static constexpr int TAB_HEIGHT = 32;
static constexpr int TAB_PADDING = 28; // around the caption, both sides together

std::shared_ptr<Tabber> CreateTabber(int x, int y, int width, int height, const std::shared_ptr<Widget>& parent,
                                     int style)
{
    RequireParent(parent);
    const auto tabber = std::make_shared<Tabber>();
    tabber->Initialize(WString(), x, y, width, height, parent, style);
    tabber->Redraw();
    return tabber;
}

int Tabber::GetTabHeight() const
{
    return Round(TAB_HEIGHT * GetScale());
}

int Tabber::GetTabWidth(int index) const
{
    return static_cast<int>(TAB_PADDING * GetScale()) + GetTextWidth(items[index].text);
}

void Tabber::Rescale()
{
    const int border = style & TABBER_FLAT ? 0 : 1;
    SetPadding(border, border, GetTabHeight() + border, border);
    Widget::Rescale();
}

// Input

void Tabber::MouseDown(int button, int x, int y)
{
    if (x <= 0 || y <= 0 || y >= GetTabHeight()) return;
    Draw(0, 0, size.x, size.y); // the tabs may have changed
    const auto hit = [x](const iVec4& tab) { return x >= tab.x && x < tab.x + tab.z; };
    const auto tab = std::find_if(tabrects.begin(), tabrects.end(), hit);
    if (tab == tabrects.end()) return;
    const int index = static_cast<int>(tab - tabrects.begin());
    if (button == MOUSE_LEFT) ChooseTab(index);
    if (button == MOUSE_RIGHT) Emit(EVENT_WIDGETMENU, index);
}

void Tabber::ChooseTab(int index)
{
    SelectItem(index);
    Emit(EVENT_WIDGETSELECT, index);
}

bool Tabber::KeyDown(int key)
{
    const int step = key == KEY_LEFT || key == KEY_UP                        ? -1
                     : key == KEY_RIGHT || key == KEY_DOWN || key == KEY_TAB ? 1
                                                                             : 0;
    const int current = GetSelectedItem();
    if (step && !items.empty())
        if (const int target = std::clamp(current + step, 0, CountItems() - 1); target != current) ChooseTab(target);
    Widget::KeyDown(key);
    return false;
}

// Drawing

void Tabber::Draw(int, int, int, int)
{
    blocks.clear();
    tabrects.clear();
    if (style & TABBER_FLAT)
        DrawFlat();
    else
        DrawNotebook();
}

/// Pale when no tab can be chosen.
Vec4 Tabber::GetTint(WidgetColor role) const
{
    return Mix(color[role], color[WIDGETCOLOR_BACKGROUND], GetDisabled() ? 0.5f : 0);
}

void Tabber::DrawFlat()
{
    const int height = GetTabHeight(), line = Round(4 * GetScale()), selected = GetSelectedItem();
    const Vec4& background = color[WIDGETCOLOR_BACKGROUND];
    AddBlock(iVec2(0, 0), size, background);
    for (int i = 0, x = 0; i < CountItems(); ++i)
    {
        const int width = GetTabWidth(i);
        Vec4 textcolor = GetTint(WIDGETCOLOR_FOREGROUND);
        if (i == selected)
            AddBlock(iVec2(x, height - line), iVec2(width, line), GetTint(WIDGETCOLOR_SELECTION));
        else
            textcolor = Mix(textcolor, background, 0.4f);
        AddBlock(items[i].text, iVec2(x, 1), iVec2(width, height), textcolor, TEXT_CENTER | TEXT_MIDDLE);
        tabrects.push_back(iVec4(x, 1, width, height));
        x += width;
    }
}

/// The selected tab is drawn last: it stands before its neighbours and joins the page.
void Tabber::DrawNotebook()
{
    const int height = GetTabHeight(), selected = GetSelectedItem();
    const iVec2 page(size.x, size.y - height);
    AddBlock(iVec2(0, height), page, color[WIDGETCOLOR_BACKGROUND]);
    AddBlock(iVec2(0, height), page, color[WIDGETCOLOR_BORDER], true);
    for (int i = 0, x = 0; i < CountItems(); ++i)
    {
        const int width = GetTabWidth(i);
        tabrects.push_back(iVec4(x, 0, width, height));
        if (i != selected) DrawNotebookTab(i, false);
        x += width - 1; // neighbours share a border
    }
    if (selected != -1) DrawNotebookTab(selected, true);
    // These hide the tabs' lower ends.
    AddBlock(iVec2(1, height + 1), page - iVec2(2, 2), color[WIDGETCOLOR_BACKGROUND]);
    AddBlock(iVec2(0, height + 1), iVec2(1, page.y - 1), color[WIDGETCOLOR_BORDER]);
}

void Tabber::DrawNotebookTab(int index, bool selected)
{
    const float scale = GetScale();
    const int height = GetTabHeight(), corner = static_cast<int>(4 * scale), rise = Round(2 * scale);
    int x = tabrects[index].x, width = tabrects[index].z, top = rise;
    Vec4 face = color[WIDGETCOLOR_BACKGROUND];
    if (selected)
    {
        top = 0;
        width += rise;
        if (index > 0)
        {
            x -= rise;
            width += rise;
        }
    }
    else
        face = Vec4(std::max(face.x - 0.05f, 0.0f), std::max(face.y - 0.05f, 0.0f), std::max(face.z - 0.05f, 0.0f), 1);
    const iVec2 position(x, top);
    const int body = height + (selected ? 1 : 0) - top - corner; // the selected one opens the page's frame
    AddBlock(position, iVec2(width, 2 * corner), face, false, static_cast<float>(corner));
    AddBlock(position + iVec2(0, corner), iVec2(width, body), face);
    const auto gui = GetInterface();
    const bool focused = selected && gui && gui->focus.lock().get() == this;
    AddBlock(position, iVec2(width, height - top + 2 * corner),
             color[focused ? WIDGETCOLOR_SELECTION : WIDGETCOLOR_BORDER], true, static_cast<float>(corner));
    AddBlock(items[index].text, iVec2(tabrects[index].x, top), iVec2(tabrects[index].z, height - rise),
             GetTint(WIDGETCOLOR_FOREGROUND), TEXT_CENTER | TEXT_MIDDLE);
}

}
