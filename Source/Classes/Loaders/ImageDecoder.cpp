#include "Loaders/ImageDecoder.h"

#include "Files/Buffer.h"
#include "Graphics/TexelFormat.h"
#include "Loaders/PsdFile.h"

#include <algorithm>
#include <cstring>
#include <stdexcept>
#include <string_view>

namespace Corvane
{

namespace
{

/// Reads a file in memory. Some of FreeImage's formats would go on for ever behind its end: they are stopped when they
/// have missed far more than any picture's rows.
struct Reader
{
    char* data;
    uint64_t size;
    uint64_t position = 0;
    uint64_t misses = 0;

    static unsigned Read(void* target, unsigned itemsize, unsigned count, fi_handle handle)
    {
        constexpr uint64_t patience = 100000, block = 4096;
        auto& reader = *static_cast<Reader*>(handle);
        const uint64_t place = std::min(reader.position, reader.size), wanted = uint64_t(itemsize) * count;
        const uint64_t taken = std::min(reader.size - place, wanted);
        if (taken < wanted) reader.misses += 1 + wanted / block;
        if (reader.misses > patience) throw std::runtime_error("The image is cut off.");
        std::memcpy(target, reader.data + place, taken);
        reader.position += taken;
        return itemsize ? static_cast<unsigned>(taken / itemsize) : 0;
    }

    static int Seek(fi_handle handle, long offset, int origin)
    {
        auto& reader = *static_cast<Reader*>(handle);
        const uint64_t start = origin == SEEK_SET ? 0 : origin == SEEK_CUR ? reader.position : reader.size;
        if (offset < 0 && start < 0 - uint64_t(offset)) return -1;
        reader.position = start + offset;
        return 0;
    }

    static long Tell(fi_handle handle) { return static_cast<long>(static_cast<Reader*>(handle)->position); }
};

constexpr uint64_t LARGEST_SIDE = 65536;

/// Damaged headers claim pictures that would fill the memory before their pixels turn out to be missing.
bool IsPlausible(FIBITMAP* header, uint64_t filesize)
{
    constexpr uint64_t large = 1 << 26, texelsperbyte = 8192; // a blank PNG reaches this density
    const uint64_t width = FreeImage_GetWidth(header), height = FreeImage_GetHeight(header);
    return width <= LARGEST_SIDE && height <= LARGEST_SIDE &&
           (width * height <= large || width * height / texelsperbyte <= filesize);
}

/// An EXR file's header alone makes the library fill tables for every line that it claims.
bool IsExrSound(Buffer& file)
{
    constexpr std::string_view name("dataWindow\0box2i\0\x10\0\0\0", 21);
    const std::string_view bytes(file.Data(), file.GetSize());
    const size_t found = bytes.find(name);
    int32_t box[4]; // left, top, right, bottom
    if (found == std::string_view::npos || bytes.size() - found < name.size() + sizeof(box)) return false;
    std::memcpy(box, bytes.data() + found + name.size(), sizeof(box));
    constexpr int64_t largest = LARGEST_SIDE;
    return int64_t(box[2]) - box[0] < largest && int64_t(box[3]) - box[1] < largest;
}

constexpr uint32_t BMP_INFO = 14, BMP_MASKS = 54; // places in a BMP file
constexpr uint32_t BMP_HAS_MASKS = 3;

/// FreeImage takes texels of 32 bits for blue, green, red and alpha, whatever the masks of the file say.
void SortBitmapChannels(Buffer& file, uint32_t pixels, bool hasalpha)
{
    constexpr uint32_t usual[] = { 0xFF0000, 0xFF00, 0xFF, 0xFF000000 }; // red, green, blue, alpha
    uint32_t masks[4];
    for (int i = 0; i < 4; ++i) masks[i] = file.PeekInt(BMP_MASKS + i * 4);
    if (!hasalpha) masks[3] = ~(masks[0] | masks[1] | masks[2]);
    if (std::ranges::equal(masks, usual)) return;
    for (uint64_t place = pixels; place + 4 <= file.GetSize(); place += 4)
    {
        const uint32_t texel = file.PeekInt(place);
        const uint32_t alpha = masks[3] ? UnpackChannel(texel, masks[3]) : 255;
        file.PokeInt(place, static_cast<int32_t>(UnpackChannel(texel, masks[2]) | UnpackChannel(texel, masks[1]) << 8 |
                                                 UnpackChannel(texel, masks[0]) << 16 | alpha << 24));
    }
}

/// FreeImage knows only the first BMP header. Later ones continue it: what they add, but for the masks, is cut out.
void SimplifyBitmap(Buffer& file)
{
    BITMAPINFOHEADER info;
    if (file.GetSize() < BMP_MASKS + 16 || file.PeekShort(0) != ('B' | 'M' << 8)) return;
    std::memcpy(&info, file.Data() + BMP_INFO, sizeof(info));
    const bool newer = info.biSize == 52 || info.biSize == 56 || info.biSize == 108 || info.biSize == 124;
    const bool hasmasks = info.biCompression == BMP_HAS_MASKS;
    const auto pixels = static_cast<uint32_t>(file.PeekInt(10));
    if (hasmasks && info.biBitCount == 32) SortBitmapChannels(file, pixels, info.biSize >= 56);

    const uint32_t known = BMP_MASKS + (hasmasks ? 12 : 0), next = BMP_INFO + info.biSize;
    if (!newer || pixels < next || pixels > file.GetSize()) return;
    std::memmove(file.Data() + known, file.Data() + next, file.GetSize() - next);
    file.PokeInt(10, static_cast<int32_t>(pixels - (next - known)));
    file.PokeInt(BMP_INFO, sizeof(info));
}

/// FreeImage trusts the first icon's number of bits and writes beyond its memory.
bool IsIconSound(Buffer& file)
{
    constexpr int32_t png = 0x89 | 'P' << 8 | 'N' << 16 | 'G' << 24;
    if (file.GetSize() < 22) return false;
    const auto icon = static_cast<uint32_t>(file.PeekInt(18));
    if (icon + uint64_t(sizeof(BITMAPINFOHEADER)) > file.GetSize()) return false;
    const int bits = file.PeekShort(icon + offsetof(BITMAPINFOHEADER, biBitCount));
    return file.PeekInt(icon) == png || bits == 1 || bits == 4 || bits == 8 || bits == 16 || bits == 24 || bits == 32;
}

/// FreeImage returns a bitmap that it has freed when a packed picture has fewer bytes than rows. Adds some.
void PadTarga(Buffer& file)
{
    constexpr int kind = 2, packed = 8;
    constexpr uint64_t enough = 1 << 19; // for the largest palette and height
    if (file.PeekByte(kind) & packed) file.Resize(file.GetSize() + enough);
}

}

Bitmap DecodeImage(std::shared_ptr<Buffer> file)
{
    SimplifyBitmap(*file);
    const uint64_t size = file->GetSize();
    FreeImageIO functions = { Reader::Read, nullptr, Reader::Seek, Reader::Tell };
    Reader reader = { file->Data(), size };
    const FREE_IMAGE_FORMAT format = FreeImage_GetFileTypeFromHandle(&functions, &reader);
    if (format == FIF_UNKNOWN || format == FIF_DDS) return Own(nullptr);
    if (format == FIF_ICO && !IsIconSound(*file)) return Own(nullptr);
    if (format == FIF_EXR && !IsExrSound(*file)) return Own(nullptr);
    if (format == FIF_PSD) file = UnpackPsd(*file);
    if (format == FIF_TARGA) PadTarga(*file);

    reader = { file->Data(), file->GetSize() };
    if (FreeImage_FIFSupportsNoPixels(format))
    {
        const Bitmap header = Own(FreeImage_LoadFromHandle(format, &functions, &reader, FIF_LOAD_NOPIXELS));
        if (!header || !IsPlausible(header.get(), size)) return Own(nullptr);
        reader.position = 0;
    }
    Bitmap bitmap = Own(FreeImage_LoadFromHandle(format, &functions, &reader));
    if (bitmap && !IsPlausible(bitmap.get(), size)) bitmap.reset();
    return bitmap;
}

}
