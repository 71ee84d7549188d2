/*
 * Registers fonts with Lua, where scripts load them by path, measure texts and fetch the pictures
 * of single characters.
 */
#include "Graphics/Font.h"

#include "Graphics/Pixmap.h"
#include "Scripting/Binding/LuaBind.h"

namespace Corvane
{

void Font::BindClass(lua_State* L)
{
    LuaClass<Font, Asset, Object>(L, "FontClass")
        .Method("GetHeight", &Font::GetHeight)
        .Method("GetGlyph", &Font::GetGlyph)
        .Method("GetTextWidth", &Font::GetTextWidth);
    LuaGlobalOverload(L, "LoadFont", LuaDefaults(&LoadFont, LOAD_DEFAULT));
}

}
