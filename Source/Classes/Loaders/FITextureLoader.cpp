#include "Loaders/FITextureLoader.h"

#include "Files/Buffer.h"
#include "Files/Stream.h"
#include "Files/System.h"
#include "Graphics/Materials/TextureFile.h"
#include "Graphics/Pixmap.h"
#include "Loaders/ImageDecoder.h"

#include <atomic>
#include <cstring>

namespace Corvane::Core
{

namespace
{

/// Brings the bitmap into a form that has a pixel format; the bitmap becomes empty when it has none.
TextureFormat ChooseFormat(Bitmap& bitmap)
{
    switch (FreeImage_GetImageType(bitmap.get()))
    {
    case FIT_UINT16: return TEXTURE_R16_UNORM;
    case FIT_FLOAT: return TEXTURE_R32;
    case FIT_RGB16: bitmap = Own(FreeImage_ConvertToRGBA16(bitmap.get())); return TEXTURE_RGBA16_UNORM;
    case FIT_RGBA16: return TEXTURE_RGBA16_UNORM;
    case FIT_RGBF: return TEXTURE_RGB32;
    case FIT_RGBAF: return TEXTURE_RGBA32;
    case FIT_BITMAP: break;
    default: bitmap = Own(FreeImage_ConvertToStandardType(bitmap.get())); // other numbers: as grey
    }
    if (bitmap && FreeImage_GetBPP(bitmap.get()) != 32) bitmap = Own(FreeImage_ConvertTo32Bits(bitmap.get()));
    return FI_RGBA_BLUE == 0 ? TEXTURE_BGRA : TEXTURE_RGBA;
}

/// Frees the bitmap, whose memory the smaller levels can then have.
std::shared_ptr<Pixmap> TakePixels(Bitmap bitmap, TextureFormat format)
{
    const int width = FreeImage_GetWidth(bitmap.get()), height = FreeImage_GetHeight(bitmap.get());
    const auto image = CreatePixmap(width, height, format);
    if (!image) return nullptr;
    const size_t rowsize = size_t(width) * image->blockbytes;
    for (int y = 0; y < height; ++y)
        std::memcpy(image->pixels->Data() + y * rowsize, FreeImage_GetScanLine(bitmap.get(), height - 1 - y), rowsize);
    return image;
}

}

FITextureLoader::FITextureLoader()
{
    extensions = { u"tga", u"png", u"bmp", u"gif", u"jpg", u"jpeg", u"pcx",
                   u"exr", u"ico", u"hdr", u"psd", u"tif", u"jp2" };
}

bool FITextureLoader::Load(const std::shared_ptr<Stream>& stream, const std::shared_ptr<Object>& asset, int flags)
{
    const auto pixmap = std::dynamic_pointer_cast<Pixmap>(asset);
    const auto texture = std::dynamic_pointer_cast<Texture>(asset);
    const uint64_t size = stream->GetSize() - stream->GetPosition();
    if ((!pixmap && !texture) || size == 0 || size > UINT32_MAX) return false;
    const auto file = CreateUnfilledBuffer(size);
    stream->Read(file->Data(), size);
    Bitmap bitmap = DecodeImage(file, flags & LOAD_IGNORE_GAMMA);
    if (!bitmap) return false;

    const TextureFormat format = ChooseFormat(bitmap);
    if (!bitmap) return false;
    const auto image = TakePixels(std::move(bitmap), format);
    if (!image) return false;

    if (texture) texture->gammaignored = flags & LOAD_IGNORE_GAMMA && !stream->path.empty() && HasUnusualGamma(*file);
    if (pixmap)
        pixmap->SetContent(*image);
    else
        FillTexture(*texture, TEXTURE_2D,
                    CanHaveMipmaps(image->size.x, image->size.y) ? image->BuildMipchain() : Mipchain{ image }, 1,
                    ReadTextureMeta(stream->path), flags);

    static std::atomic<bool> warned = false;
    if (!(flags & LOAD_QUIET) && !warned.exchange(true))
        Print("Warning: Loading textures from image file formats can be very slow. Loading time will be much faster if "
              "you use the DDS file format.");
    return true;
}

}
