/*
 * Gives Lua scripts the displays: they call the global GetDisplays and use the fields and methods
 * bound to the class. Debug adds the same fields to the table that Object makes.
 */
#include "GUI/Display.h"
#include "Scripting/Binding/LuaBind.h"

namespace Corvane
{

LuaObject Display::Debug(lua_State* L) const
{
    return LuaTable(L, Object::Debug(L))
        .Set("graphicsmodes", graphicsmodes)
        .Set("scale", scale)
        .Set("size", size)
        .Set("position", position);
}

void Display::BindClass(lua_State* L)
{
    LuaClass<Display, Object>(L, "DisplayClass")
        .ReadField("graphicsmodes", &Display::graphicsmodes)
        .ReadField("scale", &Display::scale)
        .ReadField("size", &Display::size)
        .ReadField("position", &Display::position)
        .Method("GetPosition", &Display::GetPosition)
        .Method("GetSize", &Display::GetSize)
        .Method("ClientArea", &Display::ClientArea)
        .Method("GetScale", &Display::GetScale);
    LuaGlobal(L, "GetDisplays", GetDisplays);
}

}
