/*
 * Registers icons with Lua for loading by path, colouring and drawing, and adds their size to the
 * debug table of an asset.
 */
#include "Graphics/Icon.h"

#include "Graphics/Pixmap.h"
#include "Scripting/Binding/LuaBind.h"

namespace Corvane
{

LuaObject Icon::Debug(lua_State* L) const
{
    return LuaTable(L, Asset::Debug(L)).Set("size", size);
}

void Icon::BindClass(lua_State* L)
{
    // SetColor takes four numbers and a shape, or three numbers for every shape with alpha 1, or a
    // vector whose shape is -1 when left out.
    LuaClass<Icon, Asset, Object>(L, "IconClass")
        .Method("GetColor", &Icon::GetColor)
        .Method("CountShapes", &Icon::CountShapes)
        .Overload(
            "SetColor", LuaAs<float, float, float, float, int>(&Icon::SetColor),
            [](Icon& icon, float r, float g, float b) { icon.SetColor(r, g, b, 1, -1); },
            LuaDefaults(LuaAs<const Vec4&, int>(&Icon::SetColor), -1))
        .ReadField("size", &Icon::size)
        .Overload("Rasterize", LuaDefaults(&Icon::Rasterize, true));
    BindColorFunctions(L);
    LuaGlobalOverload(L, "LoadIcon", LuaDefaults(LuaAs<const WString&, int>(&LoadIcon), LOAD_DEFAULT));
}

}
