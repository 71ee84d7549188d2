/*
 * Moves pixmaps between memory and files. Loading hands a stream to the texture loaders one after
 * another and then to the plug-ins, and the result ends up in the pixmap that was asked to load.
 * Writing an image goes through a converted copy, a FreeImage bitmap and an encoded buffer, so
 * nothing reaches the target before the encoding has succeeded. Saving as a texture makes a list
 * of levels and leaves the rest to `SaveTexture`.
 */
#include "Graphics/Pixmap.h"

#include "Files/Buffer.h"
#include "Graphics/LoadAsset.h"
#include "Graphics/Materials/TextureFile.h"
#include "Loaders/Loader.h"
#include "Loaders/Plugin.h"

#include <FreeImage.h>

#include <cstring>

namespace Corvane
{

namespace
{

using Bitmap = std::unique_ptr<FIBITMAP, decltype(&FreeImage_Unload)>;
using Memory = std::unique_ptr<FIMEMORY, decltype(&FreeImage_CloseMemory)>;

/// FreeImage keeps blue, green, red, alpha and begins with the bottom row.
Bitmap MakeBitmap(const Pixmap& pixmap, bool alpha)
{
    const auto converted = pixmap.Convert(alpha ? TEXTURE_BGRA : TEXTURE_BGR);
    if (!converted) return { nullptr, FreeImage_Unload };
    const int width = pixmap.size.x, height = pixmap.size.y, rowsize = width * converted->blockbytes;
    Bitmap bitmap(FreeImage_Allocate(width, height, converted->blockbytes * 8), FreeImage_Unload);
    // FreeImage pads each scan line to a multiple of 4 bytes, while a pixmap's rows have no gaps,
    // so rows are copied one by one: 5 BGR texels are 15 bytes in a line of 16. After a failed
    // allocation the loop is skipped and the empty bitmap returned.
    for (int y = 0; bitmap && y < height; ++y)
        std::memcpy(FreeImage_GetScanLine(bitmap.get(), height - 1 - y),
                    converted->pixels->Data() + size_t(y) * rowsize, rowsize);
    return bitmap;
}

/// The whole file in memory; empty when the format cannot be written.
std::shared_ptr<Buffer> EncodeImage(const Pixmap& pixmap, const WString& extension)
{
    const FREE_IMAGE_FORMAT format = FreeImage_GetFIFFromFilename(("image." + extension.ToUtf8()).c_str());
    if (format == FIF_UNKNOWN || !FreeImage_FIFSupportsWriting(format)) return nullptr;
    // JPEG and formats without 32-bit support get three channels, so the alpha is dropped.
    const bool alpha = format != FIF_JPEG && FreeImage_FIFSupportsExportBPP(format, 32);
    const Bitmap bitmap = MakeBitmap(pixmap, alpha);
    const Memory memory(FreeImage_OpenMemory(), FreeImage_CloseMemory);
    BYTE* data = nullptr;
    DWORD size = 0;
    if (!bitmap || !FreeImage_SaveToMemory(format, bitmap.get(), memory.get())) return nullptr;
    // The data still belongs to `memory`, which closes on return, hence the copy.
    if (!FreeImage_AcquireMemory(memory.get(), &data, &size)) return nullptr;
    const auto buffer = CreateUnfilledBuffer(size);
    std::memcpy(buffer->Data(), data, size);
    return buffer;
}

bool LoadWithPlugins(Pixmap& pixmap, const std::shared_ptr<Stream>& stream)
{
    return Core::ImportWithPlugins(&Core::Plugin::Exports::LoadTexture, stream, stream->path,
                                   [&](std::span<const char> bytes) -> std::optional<bool>
                                   {
                                       const auto image = ReadPluginImage(bytes, 0, 0, 0);
                                       if (!image) return std::nullopt;
                                       pixmap.SetContent(*image);
                                       return true;
                                   });
}

}

std::shared_ptr<Pixmap> LoadPixmap(const WString& path, int flags)
{
    return LoadAsset<Pixmap>(path, flags, { nullptr, "Error: Failed to load pixmap", CurrentDir });
}

bool Pixmap::Reload(int flags)
{
    // The content is replaced only after a successful read; on failure the pixmap keeps its old
    // pixels.
    const auto fresh = ReadAgain(*this, flags);
    if (fresh) SetContent(*fresh);
    return fresh != nullptr;
}

bool Pixmap::Load(std::shared_ptr<Stream> stream, int flags)
{
    const uint64_t start = stream->GetPosition();
    return LoadGuarded(*this,
                       [&]
                       {
                           for (const std::shared_ptr<Loader>& loader : GameEngine::Get()->textureloaders)
                           {
                               // A loader that gave up may have read some bytes, so each one
                               // starts from the same position, which need not be 0.
                               stream->Seek(start);
                               if (loader->Load(stream, Self(), flags)) return true;
                           }
                           stream->Seek(start);
                           return LoadWithPlugins(*this, stream);
                       });
}

bool Pixmap::Save(const WString& path, int flags)
{
    // Without SAVE_BUILD_MIPMAPS the list has one level, this pixmap itself.
    const auto self = std::static_pointer_cast<Pixmap>(Self());
    return SaveTexture(path, TEXTURE_2D,
                       flags & SAVE_BUILD_MIPMAPS ? BuildMipchain() : std::vector<std::shared_ptr<Pixmap>>{ self }, 1,
                       flags);
}

bool Pixmap::SaveImage(const WString& path, int) const
{
    const auto data = EncodeImage(*this, ExtractExt(path));
    return data && data->Save(path);
}

bool Pixmap::SaveImage(const std::shared_ptr<Stream>& stream, int) const
{
    // The stream's path names the format. A partial write counts as failure.
    const auto data = EncodeImage(*this, ExtractExt(stream->path));
    return data && stream->Write(data, 0, data->GetSize()) == data->GetSize();
}

}
