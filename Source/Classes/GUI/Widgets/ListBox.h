#pragma once

#include "GUI/Widget.h"

namespace Corvane
{

class ComboBox;
class Slider;

enum ListBoxStyle : int32_t
{
    LISTBOX_DEFAULT = 0,
    LISTBOX_MULTISELECT = 1, // Ctrl and Shift select several items
};

/// Shows the items one below the other and lets the user choose.
///
///     auto list = CreateListBox(8, 8, 200, 300, panel);
///     for (const auto& file : LoadDir(path)) list->AddItem(file);
///     list->SelectItem(0);
///
/// It emits `EVENT_WIDGETDESELECT` and `EVENT_WIDGETSELECT` for the user's choice, `EVENT_WIDGETACTION` for a double
/// click and `EVENT_WIDGETMENU` for the right button, all with the item's index as data. Only the rows in sight cost
/// time, so it may hold a hundred thousand items.
class ListBox : public Widget
{
public:
    void ListHoldings(Holdings& holdings) const override;

    virtual int GetItemHeight() const;

    int AddItem(const WString& text, bool selected = false) override;
    void RemoveItem(int index) override;
    void ClearItems() override;
    void SortItems() override;
    void SetItemText(int index, const WString& text) override;
    using Widget::SetItemState;
    void SetItemState(int index, WidgetState state) override;
    void SetFilter(const WString& text) override;
    void CopyItems(const Widget& source); ///< shows what the other widget has: items, filter and selection

    /// Scrolls to the item. An index that is not there changes nothing; -1 clears the selection.
    void SelectItem(int index) override;
    void ScrollToItem(int index) override; ///< no farther than needed

    using Widget::SetShape;
    void SetShape(int x, int y, int width, int height) override;
    void UpdateLayout() override;
    void SetFontScale(float scale) override;
    void Rescale() override;
    void Draw(int x, int y, int width, int height) override;

    void MouseMove(int x, int y) override;
    void MouseEnter(int x, int y) override { MouseMove(x, y); }
    void MouseLeave(int, int) override {}
    void MouseDown(int button, int x, int y) override;
    void MouseUp(int, int, int) override {}
    void DoubleClick(int button, int x, int y) override;
    void MouseWheel(int delta, int x, int y) override;
    void LoseFocus() override { anchor = -1; }
    bool KeyDown(int key) override;
    void KeyUp(int) override {}
    bool WantsEnter() override;

    std::weak_ptr<ComboBox> owner; // whose list this is: the mouse selects without a click, and a click chooses
    std::shared_ptr<Slider> scrollbar;
    int firstrow = 0; // in sight; rows are never cut off
    int anchor = -1;  // the item from which Shift selects

protected:
    virtual void UpdateScrollbar(); ///< the number or the height of the rows changed, or the widget's size

private:
    friend std::shared_ptr<ListBox> CreateListBox(int, int, int, int, const std::shared_ptr<Widget>&, int);

    bool IsSelected(int index) const;
    int GetItemAt(int x, int y) const;
    int GetRowsWidth() const;
    int CountVisibleRows() const;
    void SetFirstRow(int row);
    void ShowFrom(int row);
    static bool Scroll(const Event& event, std::shared_ptr<Object> extra);

    void ChooseItem(int index);
    void ChooseItems(int index);
    int GetAnchor() const;
    void AddToSelection(int index);
    void SelectRange(int to);
    void Deselect(int index);
    void DeselectOthers(int first, int last);
    void DrawItem(int index, int y, int height);

    // Where so many rows were scrolled to. That may not be possible at another scale, or in a smaller window.
    int rows = 0, wantedrow = 0;
};

std::shared_ptr<ListBox> CreateListBox(int x, int y, int width, int height, const std::shared_ptr<Widget>& parent,
                                       int style = LISTBOX_DEFAULT);

}
