#include "Core/Holdings.h"
#include "Core/Timer.h"
#include "GUI/Widgets/Button.h"
#include "GUI/Widgets/ComboBox.h"
#include "GUI/Widgets/Label.h"
#include "GUI/Widgets/ListBox.h"
#include "GUI/Widgets/Menu.h"
#include "GUI/Widgets/MenuPanel.h"
#include "GUI/Widgets/Panel.h"
#include "GUI/Widgets/ProgressBar.h"
#include "GUI/Widgets/Slider.h"
#include "GUI/Widgets/Tabber.h"
#include "GUI/Widgets/TextArea.h"
#include "GUI/Widgets/TextField.h"
#include "GUI/Widgets/TreeView.h"
#include "GUI/Window.h"
#include "Scripting/Binding/LuaBind.h"

namespace Corvane
{

// Scripts get every kind as a plain widget. Without a parent they get an error, whatever the kind does itself.

template<auto Create>
static std::shared_ptr<Widget> CreateKind(int x, int y, int width, int height, LuaCast<Widget> parent, int style)
{
    RequireParent(parent);
    return Create(x, y, width, height, parent, style);
}

template<auto Create>
static std::shared_ptr<Widget> CreateTextKind(const WString& text, int x, int y, int width, int height,
                                              LuaCast<Widget> parent, int style)
{
    RequireParent(parent);
    return Create(text, x, y, width, height, parent, style);
}

void TextField::ListHoldings(Holdings& holdings) const
{
    Widget::ListHoldings(holdings);
    holdings.Add(blinktimer);
}

void TextArea::ListHoldings(Holdings& holdings) const
{
    Widget::ListHoldings(holdings);
    holdings.Add(scrollbars);
}

void Slider::ListHoldings(Holdings& holdings) const
{
    Widget::ListHoldings(holdings);
    holdings.Add(repeattimer);
}

void MenuPanel::ListHoldings(Holdings& holdings) const
{
    Widget::ListHoldings(holdings);
    holdings.Add(scrollbar);
}

void Menu::ListHoldings(Holdings& holdings) const
{
    Widget::ListHoldings(holdings);
    holdings.Add(popup, panel);
}

void ListBox::ListHoldings(Holdings& holdings) const
{
    Widget::ListHoldings(holdings);
    holdings.Add(scrollbar);
}

void ComboBox::ListHoldings(Holdings& holdings) const
{
    Widget::ListHoldings(holdings);
    holdings.Add(popup, list, textfield);
}

void TreeView::ListHoldings(Holdings& holdings) const
{
    Widget::ListHoldings(holdings);
    holdings.Add(root, outsider, scrollbars, scrolltimer, hovertimer);
}

void Widget::BindKinds(lua_State* L)
{
    LuaClass<Button, Widget, Object>(L, "ButtonClass");
    LuaClass<ComboBox, Widget, Object>(L, "ComboBoxClass");
    LuaClass<Label, Widget, Object>(L, "LabelClass");
    LuaClass<ListBox, Widget, Object>(L, "ListBoxClass");
    LuaClass<Menu, Object, Widget>(L, "MenuClass");
    LuaClass<Panel, Widget, Object>(L, "PanelClass");
    LuaClass<ProgressBar, Widget, Object>(L, "ProgressBarClass");
    LuaClass<Slider, Widget, Object>(L, "SliderClass");
    LuaClass<Tabber, Widget, Object>(L, "Tabberlass"); // scripts know it by this name
    LuaClass<TextArea, Widget, Object>(L, "TextAreaClass");
    LuaClass<TextField, Widget, Object>(L, "TextFieldClass");
    LuaClass<TreeView, Widget, Object>(L, "TreeViewClass")
        .Property("root", [](TreeView& tree) -> std::shared_ptr<Widget> { return tree.root; });

    LuaGlobalOverload(L, "CreateButton", LuaDefaults(&CreateTextKind<CreateButton>, BUTTON_DEFAULT));
    LuaGlobalOverload(L, "CreateComboBox", LuaDefaults(&CreateKind<CreateComboBox>, COMBOBOX_DEFAULT));
    LuaGlobalOverload(L, "CreateLabel", LuaDefaults(&CreateTextKind<CreateLabel>, LABEL_DEFAULT));
    LuaGlobalOverload(L, "CreateListBox", LuaDefaults(&CreateKind<CreateListBox>, LISTBOX_DEFAULT));
    LuaGlobalOverload(L, "CreatePanel", LuaDefaults(&CreateKind<CreatePanel>, PANEL_DEFAULT));
    LuaGlobalOverload(L, "CreateProgressBar", LuaDefaults(&CreateKind<CreateProgressBar>, PROGRESSBAR_DEFAULT));
    LuaGlobalOverload(L, "CreateSlider", LuaDefaults(&CreateKind<CreateSlider>, SLIDER_DEFAULT));
    LuaGlobalOverload(L, "CreateTabber", LuaDefaults(&CreateKind<CreateTabber>, TABBER_DEFAULT));
    LuaGlobalOverload(L, "CreateTextArea", LuaDefaults(&CreateKind<CreateTextArea>, TEXTAREA_DEFAULT));
    LuaGlobalOverload(L, "CreateTextField", LuaDefaults(&CreateKind<CreateTextField>, TEXTFIELD_DEFAULT));
    LuaGlobalOverload(L, "CreateTreeView",
                      LuaDefaults([](int x, int y, int width, int height, LuaCast<Widget> parent, int style)
                                  { return CreateTreeView(x, y, width, height, parent, style); },
                                  TREEVIEW_DEFAULT));
    LuaGlobal(L, "CreateMenu",
              [](const WString& text, LuaCast<Widget> parent) -> std::shared_ptr<Widget>
              { return CreateMenu(text, parent); });
}

}
