#pragma once

#include "Graphics/Materials/Texture.h"

#include <nlohmann/json_fwd.hpp>
#include <optional>
#include <span>

/// What the loaders of textures share.
namespace Corvane
{

class FileTransaction;

/// How a texture is sampled. The side file of an image says so: its name with ".meta" added.
struct TextureMeta
{
    static TextureMeta FromJson(const nlohmann::json& object); ///< of the keys "clamp" and "filter"

    bool Describes(const Texture& texture) const; ///< whether a load with these settings would sample like it
    void ApplyTo(Texture& texture) const;

    int clampmode = 0;
    std::optional<int> filter;
    bool ignoregamma = false; // only materials say so
};

void WriteMetaKeys(const Texture& texture, nlohmann::json& object);

TextureMeta ReadTextureMeta(const WString& imagepath);

/// Makes the side file say how the texture is clamped and filtered. Adds none where a load comes to the same.
bool AddTextureMeta(FileTransaction& files, const WString& imagepath, const Texture& texture);

/// The image with other settings than its side file's. Those who ask for the same share it; the texture that the path
/// itself stands for is never changed.
std::shared_ptr<Texture> LoadTextureVariant(const WString& path, const TextureMeta& meta, int flags);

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
