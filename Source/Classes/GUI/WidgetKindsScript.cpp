/*
 * Makes labels and panels known to Lua: first their classes with Widget and Object as bases, then
 * the global functions that create them.
 */
#include "GUI/Label.h"
#include "GUI/Panel.h"
#include "Scripting/LuaBind.h"

namespace Corvane
{

void Widget::BindKinds(lua_State* L)
{
    LuaClass<Label, Widget, Object>(L, "LabelClass");
    LuaClass<Panel, Widget, Object>(L, "PanelClass");

    LuaGlobalOverload(L, "CreateLabel",
                      LuaDefaults(
                          [](const WString& text, int x, int y, int width, int height, LuaCast<Widget> parent,
                             int style) -> std::shared_ptr<Widget>
                          {
                              // Comes first, so that the parent is checked before CreateLabel gets
                              // to use it.
                              RequireParent(parent);
                              return CreateLabel(text, x, y, width, height, parent, style);
                          },
                          LABEL_DEFAULT));
    // The default stands for the last argument, so a script may leave out the style.
    LuaGlobalOverload(L, "CreatePanel",
                      LuaDefaults([](int x, int y, int width, int height, LuaCast<Widget> parent, int style)
                                      -> std::shared_ptr<Widget> { return CreatePanel(x, y, width, height, parent, style); },
                                  PANEL_DEFAULT));
}

}
