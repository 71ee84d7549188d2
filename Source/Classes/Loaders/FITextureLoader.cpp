#include "Loaders/FITextureLoader.h"

#include "Files/Buffer.h"
#include "Files/Stream.h"
#include "Files/System.h"
#include "Graphics/Pixmap.h"

#include <FreeImage.h>

#include <atomic>
#include <cstring>

namespace Corvane::Core
{

namespace
{

using Bitmap = std::unique_ptr<FIBITMAP, decltype(&FreeImage_Unload)>;

Bitmap Own(FIBITMAP* bitmap)
{
    return { bitmap, FreeImage_Unload };
}

/// Damaged headers claim pictures that would fill the memory before their pixels turn out to be missing.
bool IsPlausible(FIBITMAP* header, uint64_t filesize)
{
    constexpr uint64_t largestside = 65536, large = 1 << 26, texelsperbyte = 8192; // a blank PNG reaches this density
    const uint64_t width = FreeImage_GetWidth(header), height = FreeImage_GetHeight(header);
    return width <= largestside && height <= largestside &&
           (width * height <= large || width * height / texelsperbyte <= filesize);
}

/// The library knows only the first BMP header of 40 bytes. Later ones continue it: what they add is cut out.
void SimplifyBitmapHeader(Buffer& file)
{
    constexpr uint32_t start = 14, known = 40, masks = 12; // the masks stay behind the header when there are any
    if (file.GetSize() < start + known || file.PeekShort(0) != ('B' | 'M' << 8)) return;
    const auto size = static_cast<uint32_t>(file.PeekInt(start));
    if (size != 52 && size != 56 && size != 108 && size != 124) return;
    const uint32_t keep = start + known + (file.PeekInt(30) == 3 ? masks : 0), next = start + size;
    const auto pixels = static_cast<uint32_t>(file.PeekInt(10));
    if (pixels < next || pixels > file.GetSize()) return;
    std::memmove(file.Data() + keep, file.Data() + next, file.GetSize() - next);
    file.PokeInt(10, static_cast<int32_t>(pixels - (next - keep)));
    file.PokeInt(start, known);
}

Bitmap Decode(Buffer& file)
{
    SimplifyBitmapHeader(file);
    const auto data = reinterpret_cast<BYTE*>(file.Data());
    const std::unique_ptr<FIMEMORY, decltype(&FreeImage_CloseMemory)> memory(
        FreeImage_OpenMemory(data, static_cast<DWORD>(file.GetSize())), FreeImage_CloseMemory);
    const FREE_IMAGE_FORMAT format = FreeImage_GetFileTypeFromMemory(memory.get());
    if (format == FIF_UNKNOWN || format == FIF_DDS) return Own(nullptr);
    if (FreeImage_FIFSupportsNoPixels(format))
    {
        const Bitmap header = Own(FreeImage_LoadFromMemory(format, memory.get(), FIF_LOAD_NOPIXELS));
        if (!header || !IsPlausible(header.get(), file.GetSize())) return Own(nullptr);
        FreeImage_SeekMemory(memory.get(), 0, SEEK_SET);
    }
    return Own(FreeImage_LoadFromMemory(format, memory.get()));
}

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

}

FITextureLoader::FITextureLoader()
{
    extensions = { u"tga", u"png", u"bmp", u"gif", u"jpg", u"jpeg", u"pcx",
                   u"exr", u"ico", u"hdr", u"psd", u"tif", u"jp2" };
}

bool FITextureLoader::Load(const std::shared_ptr<Stream>& stream, const std::shared_ptr<Object>& asset, int)
{
    const auto pixmap = std::dynamic_pointer_cast<Pixmap>(asset);
    const uint64_t size = stream->GetSize() - stream->GetPosition();
    if (!pixmap || size == 0 || size > UINT32_MAX) return false;
    const auto file = CreateUnfilledBuffer(size);
    stream->Read(file->Data(), size);
    Bitmap bitmap = Decode(*file);
    if (!bitmap) return false;

    const TextureFormat format = ChooseFormat(bitmap);
    if (!bitmap) return false;
    const int width = FreeImage_GetWidth(bitmap.get()), height = FreeImage_GetHeight(bitmap.get());
    const auto image = CreatePixmap(width, height, format);
    if (!image) return false;
    const size_t rowsize = size_t(width) * image->blockbytes;
    for (int y = 0; y < height; ++y)
        std::memcpy(image->pixels->Data() + y * rowsize, FreeImage_GetScanLine(bitmap.get(), height - 1 - y), rowsize);
    pixmap->SetContent(*image);

    static std::atomic<bool> warned = false;
    if (!warned.exchange(true))
        Print("Warning: Loading textures from image file formats can be very slow. Loading time will be much faster if "
              "you use the DDS file format.");
    return true;
}

}
