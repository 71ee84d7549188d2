/*
 * Turns a DDS stream into a texture, which gets the type, layers and whole mip chain, or into a
 * pixmap, which gets only the first image of the chain.
 */
#include "Loaders/DDSTextureLoader.h"

#include "Files/Stream.h"
#include "Graphics/Dds.h"
#include "Graphics/Materials/TextureFile.h"
#include "Graphics/Pixmap.h"

namespace Corvane::Core
{

DDSTextureLoader::DDSTextureLoader()
{
    extensions = { u"dds" };
}

bool DDSTextureLoader::Load(const std::shared_ptr<Stream>& stream, const std::shared_ptr<Object>& asset, int flags)
{
    if (const auto texture = std::dynamic_pointer_cast<Texture>(asset))
    {
        DdsImage image;
        if (!ReadDds(stream, image)) return false;
        FillTexture(*texture, image.type, std::move(image.mipchain), image.layers, ReadTextureMeta(stream->path),
                    flags);
        return true;
    }

    const auto pixmap = std::dynamic_pointer_cast<Pixmap>(asset);
    DdsImage image;
    // The cast is tested first, so an asset of another kind fails with the stream unread.
    if (!pixmap || !ReadDds(stream, image, true)) return false;
    pixmap->SetContent(*image.mipchain[0]);
    return true;
}

}
