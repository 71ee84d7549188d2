/*
 * Makes pixmaps available to Lua scripts, and describes them for debugging and for the list of
 * what they hold. One binding function registers the methods and fields first, then the global
 * functions for loading, creating and saving. Where C++ has several versions or default arguments,
 * the bindings pick a version by its parameter types and repeat the defaults, because a pointer to
 * a function carries none.
 */
#include "Graphics/Pixmap.h"

#include "Core/Holdings.h"
#include "Files/Buffer.h"
#include "Graphics/Materials/Texture.h"
#include "Scripting/Binding/LuaBind.h"

namespace Corvane
{

LuaObject Pixmap::Debug(lua_State* L) const
{
    return LuaTable(L, Asset::Debug(L)).Set("size", size).Set("format", format).Set("blocksize", blocksize);
}

void Pixmap::ListHoldings(Holdings& holdings) const
{
    Asset::ListHoldings(holdings);
    holdings.Add(pixels, textures);
}

void BindColorFunctions(lua_State* L)
{
    LuaGlobal(L, "Rgba", &Rgba);
    LuaGlobal(L, "Red", &Red);
    LuaGlobal(L, "Green", &Green);
    LuaGlobal(L, "Blue", &Blue);
    LuaGlobal(L, "Alpha", &Alpha);
}

/// Scripts count channels from 1.
static bool CopyChannel(const Pixmap& source, int channel, const std::shared_ptr<Pixmap>& destination, int target)
{
    // Both numbers shift, the channel read and the one written: a script's 1 to 4 become 0 to 3.
    return source.CopyChannel(channel - 1, destination, target - 1);
}

// Lets a script fill with separate numbers. The binding gives `a` a default of 1, so three numbers
// make an opaque colour.
static void FillColor(Pixmap& pixmap, float r, float g, float b, float a)
{
    pixmap.Fill(Vec4(r, g, b, a));
}

void Pixmap::BindClass(lua_State* L)
{
    // `LuaAs` names the parameter types, since the address of an overloaded method alone is
    // ambiguous. The two lambdas for `Sample` leave out the filter, which is then linear.
    LuaClass<Pixmap, Asset, Object>(L, "PixmapClass")
        .Overload("Save", LuaDefaults(&Pixmap::Save, SAVE_DEFAULT))
        .Method("CopyChannel", &Corvane::CopyChannel)
        .Method("LinearTosRgb", &Pixmap::LinearTosRgb)
        .Method("sRgbToLinear", &Pixmap::sRgbToLinear)
        .Method("BuildMipchain", &Pixmap::BuildMipchain)
        .Overload("Blit", LuaDefaults(&Pixmap::Blit, TEXTUREFILTER_LINEAR))
        .Overload("Resize", LuaDefaults(&Pixmap::Resize, TEXTUREFILTER_LINEAR))
        .Method("Flip", &Pixmap::Flip)
        .Overload("WritePixel", LuaAs<int, int, unsigned int>(&Pixmap::WritePixel),
                  LuaAs<int, int, const Vec4&>(&Pixmap::WritePixel))
        .Method("ReadPixel", &Pixmap::ReadPixel)
        .Method("CopyRect", &Pixmap::CopyRect)
        .Overload("Convert", LuaDefaults(&Pixmap::Convert, nullptr))
        .Method("Extract", &Pixmap::Extract)
        .Overload(
            "Sample", LuaAs<const iVec2&>(&Pixmap::Sample),
            [](const Pixmap& pixmap, const Vec2& position) { return pixmap.Sample(position); },
            [](const Pixmap& pixmap, float u, float v) { return pixmap.Sample(u, v); })
        .Overload("Fill", LuaAs<unsigned int>(&Pixmap::Fill), LuaDefaults(&FillColor, 1.0f),
                  LuaAs<const Vec4&>(&Pixmap::Fill))
        .ReadField("pixels", &Pixmap::pixels)
        .ReadField("size", &Pixmap::size)
        .ReadField("blocksize", &Pixmap::blocksize)
        .ReadField("format", &Pixmap::format);
    LuaGlobal(L, "Pixmap", [](LuaCast<Pixmap> pixmap) { return pixmap.object; });
    BindColorFunctions(L);
    LuaGlobalOverload(L, "LoadPixmap", LuaDefaults(&LoadPixmap, LOAD_DEFAULT));
    // With separate numbers a script may leave out the format and the buffer; with an iVec2 it may
    // give a format but no buffer.
    LuaGlobalOverload(
        L, "CreatePixmap",
        LuaDefaults(LuaAs<int, int, TextureFormat, const std::shared_ptr<Buffer>&>(&CreatePixmap), TEXTURE_RGBA,
                    nullptr),
        [](const iVec2& size) { return CreatePixmap(size); },
        [](const iVec2& size, TextureFormat format) { return CreatePixmap(size, format); });
    LuaGlobalOverload(
        L, "SaveTexture",
        LuaDefaults(
            LuaAs<const WString&, TextureType, const std::vector<std::shared_ptr<Pixmap>>&, int, int>(&SaveTexture), 1,
            SAVE_DEFAULT));
}

}
