/*
 * Makes textures usable from Lua. Small wrappers turn the scripts' level and face numbers into
 * indices from 0 and pass them to the methods of Texture, which check the range. BindClass
 * registers these with their default arguments, next to the global functions that load and create
 * textures.
 */
#include "Graphics/Materials/Texture.h"

#include "Files/Buffer.h"
#include "Graphics/Pixmap.h"
#include "Scripting/Binding/LuaBind.h"

namespace Corvane
{

namespace
{

// Scripts count levels and faces from 1.

void SetPixels(Texture& texture, const std::shared_ptr<Pixmap>& pixmap, int level, int face)
{
    // A level or face of 0 becomes -1 here, which Texture::CheckImage answers with an error.
    texture.SetPixels(pixmap, level - 1, face - 1);
}

void SetSubPixels(Texture& texture, const std::shared_ptr<Pixmap>& pixmap, int x, int y, int width, int height,
                  int dstx, int dsty, int level, int face)
{
    texture.SetSubPixels(pixmap, x, y, width, height, dstx, dsty, level - 1, face - 1);
}

std::shared_ptr<Texture> Create(TextureType type, int width, int height, TextureFormat format, const Mipchain& mipchain,
                                int layers, int flags)
{
    return CreateTexture(type, width, height, format, mipchain, layers, flags);
}

// Serves the calls without a mipchain, so the texture starts without pixels from the script.
std::shared_ptr<Texture> CreateEmpty(TextureType type, int width, int height, TextureFormat format)
{
    return CreateTexture(type, width, height, format);
}

}

LuaObject Texture::Debug(lua_State* L) const
{
    return LuaTable(L, Asset::Debug(L))
        .Set("size", size)
        .Set("format", format)
        .Set("flags", flags)
        .Set("type", type)
        .Set("faces", layers)
        .Set("samples", samples);
}

void Texture::ListHoldings(Holdings& holdings) const
{
    Asset::ListHoldings(holdings);
    // Both members keep pixel memory alive: the mipchain for as long as it is set, the pending
    // copies until FlushPixels.
    holdings.Add(mipchain, pendingpixels);
}

void Texture::BindClass(lua_State* L)
{
    // Type, format, block size and size are bound for reading, as the checks in SetPixels and
    // SetSubPixels compare against them. Level and face both default to 1, the first image.
    LuaClass<Texture, Asset, Object>(L, "TextureClass")
        .ReadField("type", &Texture::type)
        .ReadField("format", &Texture::format)
        .ReadField("blocksize", &Texture::blocksize)
        .ReadField("size", &Texture::size)
        .Field("mipchain", &Texture::mipchain)
        .Overload("SetPixels", LuaDefaults(&Corvane::SetPixels, 1, 1))
        .Overload("SetSubPixels", LuaDefaults(&Corvane::SetSubPixels, 1, 1))
        .Overload("BuildMipmaps", LuaAs<>(&Texture::BuildMipmaps), LuaAs<int>(&Texture::BuildMipmaps))
        .Method("SetClampMode", &Texture::SetClampMode)
        .Method("GetClampMode", &Texture::GetClampMode);
    LuaGlobal(L, "Texture", [](LuaCast<Texture> texture) { return texture.object; });
    LuaGlobalOverload(L, "LoadTexture", LuaDefaults(LuaAs<const WString&, int>(&LoadTexture), LOAD_DEFAULT));
    // Without a mipchain, the format may be left out too and is then RGBA. With one, the layer
    // count defaults to 1.
    LuaGlobalOverload(L, "CreateTexture", LuaDefaults(&CreateEmpty, TEXTURE_RGBA),
                      LuaDefaults(&Create, 1, TEXTURE_DEFAULT));
    LuaGlobal(L, "SetAnisotropicFilter", &SetAnisotropicFilter);
    LuaGlobal(L, "GetAnisotropicFilter", &GetAnisotropicFilter);
}

}
