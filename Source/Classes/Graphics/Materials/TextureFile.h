#pragma once

#include "Graphics/Materials/Texture.h"

#include <optional>
#include <span>

/// What the loaders of textures share.
namespace Corvane
{

/// What the side file of an image says: its name with ".meta" added.
struct TextureMeta
{
    int clampmode = 0;
    std::optional<int> filter;
};

TextureMeta ReadTextureMeta(const WString& imagepath);

/// Makes the side file say how the texture is clamped and filtered. Writes none where a load comes to the same.
bool WriteTextureMeta(const WString& imagepath, const Texture& texture);

/// Makes the texture show these pixmaps, converted to the format in which the renderer keeps them. Of block formats
/// the levels that are thinner than a block are left out. With `LOAD_MIPCHAIN` the texture keeps what it was given.
void FillTexture(Texture& texture, TextureType type, Mipchain pixmaps, int layers, const TextureMeta& meta, int flags);

enum class PluginTexture
{
    FOREIGN, // no texture of this version: another plug-in may try
    DAMAGED, // an error line has been printed
    LOADED,
};

/// Fills the texture from what a plug-in has returned for the image at that path (see `PluginSDK/Texture.h`). The
/// records hold addresses: never hand it bytes of a file.
PluginTexture ReadPluginTexture(Texture& texture, std::span<const char> data, const WString& imagepath, int flags);

/// One image of the same data, with its header; `Plugin::LoadTexture` says which. Empty for foreign and damaged data.
std::shared_ptr<Pixmap> ReadPluginImage(std::span<const char> data, int level, int face, int size);

}
