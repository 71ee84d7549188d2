/*
 * Decodes image files into a pixmap or a texture. Data that starts like PNG or JPEG is read whole
 * and decoded in this process; all other data is copied to an unnamed file for the helper, which
 * answers with a head and the pixels. Either way gives one pixmap, from which Load fills the
 * asset, with mip levels for a texture whose size allows them.
 */
#include "Loaders/FITextureLoader.h"

#include "Files/Buffer.h"
#include "Files/Stream.h"
#include "Files/System.h"
#include "Graphics/Materials/TextureFile.h"
#include "Graphics/Pixmap.h"
#include "Loaders/ImageDecoder.h"
#include "Platform/Helper.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <cstring>

namespace Corvane::Core
{

namespace
{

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

/// The rest of the stream when it may be decoded in this process, else nothing.
std::shared_ptr<Buffer> ReadTrustedFile(Stream& stream, uint64_t size)
{
    std::array<char, 8> start = {};
    const uint64_t position = stream.GetPosition();
    stream.Read(start.data(), std::min<uint64_t>(start.size(), size));
    // Both the full read below and DecodeElsewhere need the stream where it was before this look
    // at its start.
    stream.Seek(position);
    if (FindTrustedFormat({ start.data(), start.size() }) == FIF_UNKNOWN) return nullptr;
    auto file = CreateUnfilledBuffer(size);
    stream.Read(file->Data(), size);
    return file;
}

std::shared_ptr<Pixmap> DecodeHere(Buffer& file, bool ignoregamma)
{
    Bitmap bitmap = DecodeImage({ file.Data(), file.GetSize() }, ignoregamma);
    // ChooseFormat may replace the bitmap with a converted one, so it has to finish before the
    // bitmap is moved into TakePixels.
    const TextureFormat format = bitmap ? ChooseFormat(bitmap) : TEXTURE_UNKNOWN;
    return bitmap ? TakePixels(std::move(bitmap), format) : nullptr;
}

/// By the helper, whom the file reaches piece by piece.
std::shared_ptr<Pixmap> DecodeElsewhere(Stream& stream, uint64_t size)
{
    auto file = Platform::File::CreateUnnamed();
    std::array<char, 64 * 1024> piece;
    // A file of 150000 bytes goes over in pieces of 65536, 65536 and 18928.
    for (uint64_t done = 0, count; file && done < size; done += count)
    {
        count = std::min<uint64_t>(piece.size(), size - done);
        stream.Read(piece.data(), count);
        if (!file.Write(piece.data(), count, done)) return nullptr;
    }
    const Platform::File answer = GetImageHelper().Ask(file);
    ImageHead head;
    if (!answer || answer.Read(&head, sizeof head, 0) < sizeof head) return nullptr;
    const auto image = CreatePixmap(head.width, head.height, head.format);
    if (!image) return nullptr;
    const uint64_t bytes = image->pixels->GetSize();
    // The byte count comes from the pixmap made here, so an answer with fewer pixels than its head
    // claims gives null.
    return answer.Read(image->pixels->Data(), bytes, sizeof head) == bytes ? image : nullptr;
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
    const auto file = ReadTrustedFile(*stream, size);
    const auto image = file ? DecodeHere(*file, flags & LOAD_IGNORE_GAMMA) : DecodeElsewhere(*stream, size);
    if (!image) return false;

    // DecodeHere has edited the buffer by now, but CleanPng keeps the gAMA chunk, so it can still
    // be found. Images from the helper have no buffer and get false.
    if (texture)
        texture->gammaignored =
            file && flags & LOAD_IGNORE_GAMMA && !stream->path.empty() && HasUnusualGamma({ file->Data(), size });
    if (pixmap)
        pixmap->SetContent(*image);
    else
        FillTexture(*texture, TEXTURE_2D,
                    CanHaveMipmaps(image->size.x, image->size.y) ? image->BuildMipchain() : Mipchain{ image }, 1,
                    ReadTextureMeta(stream->path), flags);

    // The exchange lets one thread alone print, and quiet loads do not use up the warning.
    static std::atomic<bool> warned = false;
    if (!(flags & LOAD_QUIET) && !warned.exchange(true))
        Print("Warning: Loading textures from image file formats can be very slow. Loading time will be much faster if "
              "you use the DDS file format.");
    return true;
}

}
