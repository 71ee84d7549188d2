#pragma once

#include "GUI/Widget.h"
#include "GUI/Widgets/Popup.h"

namespace Corvane
{

class ListBox;
class TextField;

enum ComboBoxStyle : int32_t
{
    COMBOBOX_DEFAULT = 0,
    COMBOBOX_EDITABLE = 1, // the text can be typed too
};

/// Shows the selected item; a click opens a list of all.
///
///     auto channel = CreateComboBox(8, 8, 160, 24, panel);
///     channel->AddItem(u"Stable", true);
///     channel->AddItem(u"Beta");
///     ListenEvent(EVENT_WIDGETSELECT, channel, [=] { SetChannel(channel->GetSelectedItem()); });
///
/// The user's choice emits `EVENT_WIDGETSELECT` with the item's index as data. An editable one emits
/// `EVENT_WIDGETTEXT` when its text was changed and the focus leaves it.
class ComboBox : public Widget
{
public:
    void ListHoldings(Holdings& holdings) const override;

    virtual void OpenList();
    virtual void CloseList();
    virtual void RefreshPopupColors(); ///< takes the GUI root's colours, also while the list is open
    virtual void SetPopupColor(float r, float g, float b, float a, int index); ///< likewise
    void ChooseItem(int index);                                                ///< as the user does

    int AddItem(const WString& text, bool selected = false) override;
    void RemoveItem(int index) override;
    void ClearItems() override;
    void SortItems() override;
    void SelectItem(int index) override;
    void SetItemText(int index, const WString& text) override;
    using Widget::SetItemState;
    void SetItemState(int index, WidgetState state) override;
    void SetItemIcon(int index, const std::shared_ptr<Icon>& icon, float scale = 1) override;
    void SetItemPixmap(int index, const std::shared_ptr<Pixmap>& pixmap) override;
    void SetFilter(const WString& text) override;

    void SetText(const WString& text) override;
    WString GetText(bool selection = false) const override;
    void SetTip(const WString& text, int x = 0, int y = 0) override;
    void SetIcon(const std::shared_ptr<Icon>& icon, PixmapAlignment alignment = PIXMAP_CENTER,
                 float scale = 1) override;
    void SetFontScale(float scale) override;
    void SetFontBold(bool bold) override;
    void SetHidden(bool hide) override;
    using Widget::SetShape;
    void SetShape(int x, int y, int width, int height) override;
    void UpdateLayout() override;
    void HidePopups() override { CloseList(); }
    void ClosePopup() override; ///< tells it, as everything by which the user closes the list without a choice
    void SyncColor(int index) override;
    void Rescale() override;
    void Draw(int x, int y, int width, int height) override;

    void MouseEnter(int, int) override {}
    void MouseLeave(int, int) override {}
    void MouseDown(int button, int x, int y) override;
    void MouseUp(int, int, int) override {}
    void MouseWheel(int delta, int x, int y) override;
    void LoseFocus() override;
    bool KeyDown(int key) override;

    bool open = false;
    Popup popup;
    std::shared_ptr<ListBox> list; // made when it first opens
    std::shared_ptr<TextField> textfield;

private:
    friend std::shared_ptr<ComboBox> CreateComboBox(int, int, int, int, const std::shared_ptr<Widget>&, int);

    void AddTextField();
    void FitParts();
    static bool TextChanged(const Event& event, std::shared_ptr<Object> extra);
    void ShowSelectedText();
    bool ShowsSelectedText() const;
    bool PrepareList();
    bool ListHasFocus() const;
    static bool ListFocusChanged(const Event& event, std::shared_ptr<Object> extra);
    void UpdateList();
    iVec4 GetListShape() const;
    int GetNeighbour(int item, int rows) const;
    void Step(int rows);
};

/// Empty when the parent belongs to no GUI root.
std::shared_ptr<ComboBox> CreateComboBox(int x, int y, int width, int height, const std::shared_ptr<Widget>& parent,
                                         int style = COMBOBOX_DEFAULT);

}
