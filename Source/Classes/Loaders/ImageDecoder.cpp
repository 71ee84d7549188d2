#include "Loaders/ImageDecoder.h"

#include "Graphics/TexelFormat.h"
#include "Loaders/PsdFile.h"
#include "Platform/Helper.h"

#include <algorithm>
#include <cstring>
#include <memory>
#include <stdexcept>
#include <string>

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

template<class T>
T Peek(std::span<const char> file, uint64_t place)
{
    T value;
    if (place > file.size() || file.size() - place < sizeof value) throw std::runtime_error("The image is cut off.");
    std::memcpy(&value, file.data() + place, sizeof value);
    return value;
}

/// Only for places that a `Peek` has found.
void Poke(std::span<char> file, uint64_t place, uint32_t value)
{
    std::memcpy(file.data() + place, &value, sizeof value);
}

constexpr std::string_view PNG_START("\x89PNG\r\n\x1A\n", 8);
constexpr uint64_t LARGEST_SIDE = 65536;
constexpr uint64_t LARGEST_PICTURE = 16384 * 16384; // in texels, unless the file is as large as the picture is

/// A few bytes of deflated data become no more than this many times as many.
constexpr uint64_t BEST_DEFLATION = 1032;

/// Damaged headers claim pictures that would fill the memory before their pixels turn out to be missing.
bool IsPlausible(uint64_t width, uint64_t height, uint64_t filesize)
{
    constexpr uint64_t large = 1 << 26, highest = 8 * BEST_DEFLATION, usual = 8; // texels for each byte
    const uint64_t size = width * height;
    if (width > LARGEST_SIDE || height > LARGEST_SIDE) return false;
    return size <= large || size / (size <= LARGEST_PICTURE ? highest : usual) <= filesize;
}

bool IsPlausible(FIBITMAP* header, uint64_t filesize)
{
    return IsPlausible(FreeImage_GetWidth(header), FreeImage_GetHeight(header), filesize);
}

/// An EXR file's header alone makes the library fill tables for every line that it claims.
bool IsExrSound(std::string_view file)
{
    constexpr std::string_view name("dataWindow\0box2i\0\x10\0\0\0", 21);
    const size_t found = file.find(name);
    int32_t box[4]; // left, top, right, bottom
    if (found == std::string_view::npos || file.size() - found < name.size() + sizeof(box)) return false;
    std::memcpy(box, file.data() + found + name.size(), sizeof(box));
    constexpr int64_t largest = LARGEST_SIDE;
    return int64_t(box[2]) - box[0] < largest && int64_t(box[3]) - box[1] < largest;
}

constexpr uint32_t BMP_INFO = 14, BMP_MASKS = 54; // places in a BMP file
constexpr uint32_t BMP_HAS_RUNS = 1, BMP_HAS_MASKS = 3;

/// FreeImage takes texels of 32 bits for blue, green, red and alpha, whatever the masks of the file say.
void SortBitmapChannels(std::span<char> file, uint32_t pixels, bool hasalpha)
{
    constexpr uint32_t usual[] = { 0xFF0000, 0xFF00, 0xFF, 0xFF000000 }; // red, green, blue, alpha
    uint32_t masks[4];
    for (int i = 0; i < 4; ++i) masks[i] = Peek<uint32_t>(file, BMP_MASKS + i * 4);
    if (!hasalpha) masks[3] = ~(masks[0] | masks[1] | masks[2]);
    if (std::ranges::equal(masks, usual)) return;
    for (uint64_t place = pixels; place + 4 <= file.size(); place += 4)
    {
        const auto texel = Peek<uint32_t>(file, place);
        const uint32_t alpha = masks[3] ? UnpackChannel(texel, masks[3]) : 255;
        Poke(file, place,
             UnpackChannel(texel, masks[2]) | UnpackChannel(texel, masks[1]) << 8 |
                 UnpackChannel(texel, masks[0]) << 16 | alpha << 24);
    }
}

/// FreeImage knows only the first BMP header. Later ones continue it: what they add, but for the masks, is cut out.
void SimplifyBitmap(std::span<char> file)
{
    if (file.size() < BMP_MASKS + 16 || Peek<uint16_t>(file, 0) != ('B' | 'M' << 8)) return;
    const auto info = Peek<BITMAPINFOHEADER>(file, BMP_INFO);
    const bool newer = info.biSize == 52 || info.biSize == 56 || info.biSize == 108 || info.biSize == 124;
    const bool hasmasks = info.biCompression == BMP_HAS_MASKS;
    const auto pixels = Peek<uint32_t>(file, 10);
    if (hasmasks && info.biBitCount == 32) SortBitmapChannels(file, pixels, info.biSize >= 56);

    const uint32_t known = BMP_MASKS + (hasmasks ? 12 : 0), next = BMP_INFO + info.biSize;
    if (!newer || pixels < next || pixels > file.size()) return;
    std::memmove(file.data() + known, file.data() + next, file.size() - next);
    Poke(file, 10, pixels - (next - known));
    Poke(file, BMP_INFO, sizeof(info));
}

/// FreeImage fails on runs of 8 bits when the last line has an end, as nearly all have, so it gets the picture without
/// them. Empty when the file is cut off.
std::span<char> UnpackBitmap(std::span<char> file, std::string& plain)
{
    constexpr uint8_t endofline = 0, endofpicture = 1, move = 2; // for a length of 0; else so many texels follow
    const auto pixels = Peek<uint32_t>(file, 10);
    auto info = Peek<BITMAPINFOHEADER>(file, BMP_INFO);
    if (info.biSize != sizeof(info) || info.biCompression != BMP_HAS_RUNS || info.biBitCount != 8) return file;
    const size_t width = info.biWidth, height = info.biHeight, pitch = (width + 3) / 4 * 4;
    if (info.biWidth < 1 || info.biHeight < 1 || !IsPlausible(width, height, file.size())) return {};
    if (pixels < BMP_INFO + sizeof(info) || pixels > file.size()) return {};

    info.biCompression = info.biSizeImage = 0;
    plain.assign(file.data(), pixels);
    std::memcpy(plain.data() + BMP_INFO, &info, sizeof(info));
    plain.resize(pixels + pitch * height);
    size_t place = pixels, x = 0, y = 0;
    const auto take = [&] { return Peek<uint8_t>(file, place++); };
    while (y < height)
    {
        const uint8_t length = take(), value = take();
        if (length == 0 && value == endofpicture) break;
        if (length == 0 && value == endofline)
            x = 0, y++;
        else if (length == 0 && value == move)
            x = std::min(x + take(), width), y += take();
        else
        {
            for (int i = 0; i < (length > 0 ? length : value); i++)
            {
                const uint8_t texel = length > 0 ? value : take();
                if (x < width) plain[pixels + y * pitch + x++] = static_cast<char>(texel);
            }
            if (length == 0) place += value % 2;
        }
    }
    return plain;
}

/// Whether the first icon has no alpha of its own, but a mask.
bool HasIconMask(std::span<const char> file)
{
    const int bits = Peek<BITMAPINFOHEADER>(file, Peek<uint32_t>(file, 18)).biBitCount;
    return bits == 1 || bits == 4 || bits == 8 || bits == 16 || bits == 24;
}

/// FreeImage trusts the first icon's number of bits and writes beyond its memory.
bool IsIconSound(std::span<const char> file)
{
    constexpr uint32_t png = 0x89 | 'P' << 8 | 'N' << 16 | 'G' << 24;
    const uint64_t icon = Peek<uint32_t>(file, 18);
    return Peek<uint32_t>(file, icon) == png || HasIconMask(file) ||
           Peek<BITMAPINFOHEADER>(file, icon).biBitCount == 32;
}

/// FreeImage inverts what the mask hides.
void RestoreHiddenColors(FIBITMAP* bitmap)
{
    BYTE* const bytes = FreeImage_GetBits(bitmap);
    const size_t size = size_t(FreeImage_GetPitch(bitmap)) * FreeImage_GetHeight(bitmap);
    for (size_t i = 0; i < size; i += 4)
        if (bytes[i + FI_RGBA_ALPHA] == 0)
            for (const int channel : { FI_RGBA_RED, FI_RGBA_GREEN, FI_RGBA_BLUE }) bytes[i + channel] ^= 0xFF;
}

bool HasAlphaMask(std::span<const char> file)
{
    return file.size() >= BMP_MASKS + 16 && Peek<int32_t>(file, BMP_INFO) >= 56 &&
           Peek<uint32_t>(file, BMP_MASKS + 12) != 0;
}

/// Whether a TGA file says that its texels have none. Some have it all the same.
bool HasNoAlphaBits(std::span<const char> file)
{
    return (Peek<uint8_t>(file, 17) & 15) == 0;
}

/// Some writers of BMP and such TGA files put alpha into the fourth byte of a texel; the others leave it 0.
void FillUnusedAlpha(FIBITMAP* bitmap)
{
    if (FreeImage_GetBPP(bitmap) != 32) return;
    BYTE* const bytes = FreeImage_GetBits(bitmap);
    const size_t size = size_t(FreeImage_GetPitch(bitmap)) * FreeImage_GetHeight(bitmap);
    for (size_t i = FI_RGBA_ALPHA; i < size; i += 4)
        if (bytes[i] != 0) return;
    for (size_t i = FI_RGBA_ALPHA; i < size; i += 4) bytes[i] = 255;
}

/// FreeImage does not know texels of 15 bits, which differ from those of 16 in nothing but that number.
FREE_IMAGE_FORMAT RoundTargaBits(std::span<char> file)
{
    constexpr size_t headersize = 18, palette = 1, kind = 2, bits = 16;
    constexpr char colored = 2, packed = 8;
    if (file.size() < headersize || file[palette] || (file[kind] & ~packed) != colored || file[bits] != 15)
        return FIF_UNKNOWN;
    file[bits] = 16;
    return FIF_TARGA;
}

/// FreeImage writes the packets of a TGA file beyond its memory, so it gets the picture without them. Empty when the
/// file is cut off.
std::span<char> UnpackTarga(std::span<char> file, std::string& plain)
{
    constexpr size_t headersize = 18, kind = 2, palettebits = 7;
    constexpr int packed = 8, repeated = 0x80;
    const std::string_view bytes(file.data(), file.size());
    if (bytes.size() < headersize) return {};
    if (file[palettebits] == 15) file[palettebits] = 16; // as for texels
    if (!(bytes[kind] & packed)) return file;
    const auto byte = [&](size_t place) -> size_t { return static_cast<uint8_t>(bytes[place]); };
    const auto number = [&](size_t place) { return byte(place) | byte(place + 1) << 8; };
    const size_t palette = byte(1) ? number(5) * ((byte(7) + 7) / 8) : 0, texel = (byte(16) + 7) / 8;
    size_t place = headersize + byte(0) + palette;
    if (texel > 4 || place > bytes.size()) return {};

    const size_t size = place + number(12) * number(14) * texel;
    plain = bytes.substr(0, place);
    plain[kind] &= ~packed;
    while (plain.size() < size)
    {
        if (place == bytes.size()) return {};
        const size_t packet = byte(place++), count = std::min(packet % repeated + 1, (size - plain.size()) / texel);
        const size_t length = packet & repeated ? texel : count * texel;
        if (length > bytes.size() - place) return {};
        for (size_t done = 0; done < count * texel; done += length) plain += bytes.substr(place, length);
        place += length;
    }
    return plain;
}

/// FreeImage refuses grey texels with alpha, so it gets them as coloured ones.
std::span<char> ColorGreyTarga(std::span<char> file, std::string& colored)
{
    constexpr size_t headersize = 18, kind = 2, width = 12, height = 14, bits = 16;
    constexpr char iscolored = 2, isgrey = 3;
    if (file.size() < headersize || file[kind] != isgrey || file[bits] != 16) return file;
    const size_t start = headersize + Peek<uint8_t>(file, 0);
    const size_t texels = size_t(Peek<uint16_t>(file, width)) * Peek<uint16_t>(file, height);
    if (start > file.size() || texels * 2 > file.size() - start) return {};
    std::string result(file.data(), start);
    result[kind] = iscolored;
    result[bits] = 32;
    for (const char* texel = file.data() + start; result.size() < start + texels * 4; texel += 2)
        result.append(3, texel[0]) += texel[1];
    colored = std::move(result);
    return colored;
}

/// The first list of tags in a TIFF file. Its entries are in order, and hold their value or the place of it.
struct TiffDirectory
{
    static constexpr uint16_t BITS = 258, COMPRESSION = 259, SAMPLES = 277, PLANES = 284, PREDICTOR = 317,
                              TILE_WIDTH = 322;
    static constexpr uint16_t SHORT = 3; // a type
    static constexpr size_t ENTRY = 12, COUNT = 4, VALUE = 8;

    explicit TiffDirectory(std::span<char> file) : file(file), swapped(Peek<char>(file, 0) == 'M')
    {
        constexpr uint16_t plain = 42;
        if (Get<uint16_t>(2) != plain) return;
        const size_t place = Get<uint32_t>(4);
        first = place + 2;
        end = first + Get<uint16_t>(place) * ENTRY;
    }

    template<class T>
    T Sort(T value) const
    {
        if (swapped) std::ranges::reverse(std::span(reinterpret_cast<char*>(&value), sizeof value));
        return value;
    }

    template<class T>
    T Get(size_t place) const
    {
        return Sort(Peek<T>(file, place));
    }

    /// The place of the entry, or where it would be.
    size_t Find(uint16_t tag) const
    {
        size_t next = first;
        for (size_t place = first; place < end; place += ENTRY)
        {
            const auto found = Get<uint16_t>(place);
            if (found == tag) return place;
            if (found < tag) next = place + ENTRY;
        }
        return next;
    }

    bool Has(uint16_t tag) const
    {
        const size_t place = Find(tag);
        return place < end && Get<uint16_t>(place) == tag;
    }

    /// Of an entry with one short number.
    uint16_t GetShort(uint16_t tag, uint16_t otherwise) const
    {
        return Has(tag) ? Get<uint16_t>(Find(tag) + VALUE) : otherwise;
    }

    void SetShort(uint16_t tag, uint16_t value) const
    {
        if (!Has(tag)) return;
        const size_t place = Find(tag);
        Peek<uint32_t>(file, place + VALUE);
        Poke(file, place + COUNT, Sort(uint32_t(1)));
        value = Sort(value);
        std::memcpy(file.data() + place + VALUE, &value, sizeof value);
    }

    std::span<char> file;
    bool swapped;
    size_t first = 0, end = 0; // places of the entries; none in a larger kind of file
};

/// Without the number of samples, which may be left out when it is 1, FreeImage takes whatever lies in its memory.
/// Gives the file another directory at its end, which has it.
std::span<char> CountTiffSamples(std::span<char> file, std::string& longer)
{
    const TiffDirectory directory(file);
    if (directory.end == 0 || directory.Has(directory.SAMPLES)) return file;
    const size_t first = directory.first, place = directory.Find(directory.SAMPLES), end = directory.end;
    const auto next = Peek<uint32_t>(file, end);

    const auto add = [&](auto value) { longer.append(reinterpret_cast<const char*>(&value), sizeof value); };
    longer.assign(file.data(), file.size());
    longer.resize((longer.size() + 1) / 2 * 2);
    const uint32_t start = directory.Sort(static_cast<uint32_t>(longer.size()));
    add(directory.Sort(uint16_t((end - first) / directory.ENTRY + 1)));
    longer.append(file.data() + first, place - first);
    for (const uint16_t part : { directory.SAMPLES, directory.SHORT }) add(directory.Sort(part));
    add(directory.Sort(uint32_t(1)));
    for (const uint16_t part : { 1, 0 }) add(directory.Sort(part));
    longer.append(file.data() + place, end - place);
    add(next);
    Poke(longer, 4, start);
    return longer;
}

/// FreeImage gives all texels of one grey the same alpha, and mixes the two when they have 16 bits. It gets such a TIFF
/// file as one of grey alone, with twice the bits, and what it makes of that is taken apart again.
class GreyAlpha
{
public:
    explicit GreyAlpha(std::span<char> file)
    {
        const TiffDirectory directory(file);
        const size_t entry = directory.Find(directory.BITS);
        const uint16_t depth = directory.GetShort(directory.BITS, 1);
        if (directory.GetShort(directory.SAMPLES, 1) != 2 || (depth != 8 && depth != 16)) return;
        if (directory.Get<uint32_t>(entry + directory.COUNT) != 2 || directory.Has(directory.TILE_WIDTH) ||
            directory.GetShort(directory.PLANES, 1) != 1)
            return;
        bits = depth;
        swapped = directory.swapped;
        const uint16_t compression = directory.GetShort(directory.COMPRESSION, 1);
        const bool ispredicting = compression == 5 || compression == 8 || compression == 32946; // LZW and deflation
        predicted = ispredicting && directory.GetShort(directory.PREDICTOR, 1) == 2;
        directory.SetShort(directory.BITS, 2 * bits);
        directory.SetShort(directory.SAMPLES, 1);
        directory.SetShort(directory.PREDICTOR, 1);
    }

    void Separate(Bitmap& bitmap) const
    {
        if (!bitmap) return;
        const FREE_IMAGE_TYPE type = FreeImage_GetImageType(bitmap.get());
        if (bits == 8 && type == FIT_UINT16) Separate<uint16_t, uint8_t>(bitmap, FIT_BITMAP);
        if (bits == 16 && type == FIT_UINT32) Separate<uint32_t, uint16_t>(bitmap, FIT_RGBA16);
    }

private:
    template<class Texel, class Channel>
    void Separate(Bitmap& bitmap, FREE_IMAGE_TYPE type) const
    {
        const unsigned width = FreeImage_GetWidth(bitmap.get()), height = FreeImage_GetHeight(bitmap.get());
        Bitmap result = Own(FreeImage_AllocateT(type, width, height, 32));
        for (unsigned y = 0; result && y < height; ++y)
        {
            const auto texels = reinterpret_cast<const Texel*>(FreeImage_GetScanLine(bitmap.get(), y));
            auto target = reinterpret_cast<Channel*>(FreeImage_GetScanLine(result.get(), y));
            Channel grey = 0, alpha = 0;
            for (unsigned x = 0; x < width; ++x, target += 4)
            {
                const auto low = static_cast<Channel>(texels[x]), high = static_cast<Channel>(texels[x] >> bits);
                grey = (swapped ? high : low) + (predicted ? grey : 0);
                alpha = (swapped ? low : high) + (predicted ? alpha : 0);
                std::fill_n(target, 3, grey);
                target[FI_RGBA_ALPHA] = alpha;
            }
        }
        bitmap = std::move(result);
    }

    int bits = 0; // of each; 0 for another file
    bool swapped = false;
    bool predicted = false; // each texel is the difference from the one before
};

/// FreeImage takes the texels that a PCX file's lines do not hold from whatever lies in the memory behind them.
bool IsPcxSound(std::span<const char> file)
{
    const int bits = Peek<uint8_t>(file, 3), width = Peek<uint16_t>(file, 8) - Peek<uint16_t>(file, 4) + 1;
    return Peek<uint16_t>(file, 66) * 8 >= width * bits;
}

/// FreeImage trusts the offsets in Exif blocks, also in those of thumbnails. Blanks every segment of a JPEG file that
/// says nothing about the pixels, between the scans too. False when the file is cut off, and when its scans are so many
/// that it would take far longer than any other picture of its size.
bool CleanJpeg(std::span<char> file)
{
    constexpr uint8_t firstsegment = 0xC0, restart = 0xD0, end = 0xD9, scan = 0xDA, jfif = 0xE0, adobe = 0xEE,
                      comment = 0xFE;
    constexpr uint64_t texelsperbyte = 512; // each 8 x 8 of them take a bit or more
    constexpr uint64_t mostscans = 32;      // of the largest picture; smaller ones may have more
    const std::string_view bytes(file.data(), file.size());
    const auto number = [&](size_t place) -> uint64_t
    { return uint8_t(bytes[place]) << 8 | uint8_t(bytes[place + 1]); };
    uint64_t texels = 0, scans = 0;
    for (size_t place = bytes.find('\xFF'); place != bytes.npos; place = bytes.find('\xFF', place))
    {
        if (bytes.size() - place < 2) return false;
        const uint8_t marker = bytes[++place];
        if (marker == end) return texels / texelsperbyte <= place && texels * scans <= LARGEST_PICTURE * mostscans;
        if (marker < firstsegment || marker == 0xFF || (marker >= restart && marker < end)) continue;
        if (bytes.size() - place < 3) return false;
        const size_t length = number(place + 1);
        const std::string_view content = bytes.substr(place + 3, std::max<size_t>(length, 2) - 2);
        const bool tellscolors = marker == adobe || (marker == jfif && content.starts_with("JFIF"));
        if (marker >= jfif && marker <= comment && !tellscolors)
            std::memset(file.data() + place + 3, 0, content.size());
        const bool frame = marker < restart && (marker == firstsegment || marker % 4 != 0);
        if (frame && content.size() > 5) texels = std::max(texels, number(place + 4) * number(place + 6));
        scans += marker == scan;
        place += 3 + content.size();
    }
    return false;
}

/// The same for the chunks of a WebP file.
void BlankWebpMetadata(std::span<char> file)
{
    const std::string_view bytes(file.data(), file.size());
    for (size_t place = 12; place + 8 <= bytes.size();)
    {
        const size_t length = bytes.substr(place + 8, Peek<uint32_t>(file, place + 4)).size();
        if (bytes.substr(place).starts_with("EXIF")) std::memset(file.data() + place + 8, 0, length);
        place += 8 + length + length % 2;
    }
}

uint64_t PeekBigEndian(std::span<const char> file, uint64_t place)
{
    return __builtin_bswap32(Peek<uint32_t>(file, place));
}

constexpr uint64_t PNG_WIDTH = 16, PNG_HEIGHT = 20, PNG_DEPTH = 24, PNG_COLORTYPE = 25; // places in a PNG file

/// The bytes of a PNG file's pixels when they are unpacked, or a few less.
uint64_t CountPngBytes(std::span<const char> file)
{
    constexpr uint64_t channels[] = { 1, 0, 3, 1, 2, 0, 4 }; // by the type of colour
    const auto depth = Peek<uint8_t>(file, PNG_DEPTH), type = Peek<uint8_t>(file, PNG_COLORTYPE);
    if (type >= std::size(channels)) return 0;
    return PeekBigEndian(file, PNG_WIDTH) * depth * channels[type] / 8 * PeekBigEndian(file, PNG_HEIGHT);
}

/// FreeImage frees memory twice when anything is wrong behind the pixels of a PNG file, and libpng takes as much memory
/// as a chunk claims. Leaves nothing but the end there, and no texts: each may unpack to a thousand times its size.
/// Empty when the file is cut off or its pixels are damaged.
std::span<char> CleanPng(std::span<char> file)
{
    constexpr std::string_view end("\0\0\0\0IEND\xAE\x42\x60\x82", 12);
    size_t kept = PNG_START.size(), tail = 0;
    uint64_t packed = 0;
    for (size_t place = kept, next; file.size() - place >= end.size(); place = next)
    {
        const uint64_t length = PeekBigEndian(file, place);
        const std::string name(file.data() + place + 4, 4);
        if (length > file.size() - place - end.size()) break;
        next = place + end.size() + length;
        if (name == "IEND" && tail > 0)
        {
            if (CountPngBytes(file) / BEST_DEFLATION > packed) break;
            std::memcpy(file.data() + tail, end.data(), end.size());
            return file.first(tail + end.size());
        }
        if (name == "tEXt" || name == "zTXt" || name == "iTXt") continue;
        const auto content = reinterpret_cast<BYTE*>(file.data() + place + 4);
        const bool pixels = name == "IDAT";
        if (pixels && FreeImage_ZLibCRC32(0, content, length + 4) != PeekBigEndian(file, next - 4)) break;
        if (kept < place) std::memmove(file.data() + kept, file.data() + place, next - place);
        kept += next - place;
        if (pixels) tail = kept, packed += length;
    }
    return {};
}

/// The file in a form that FreeImage can be trusted with; empty when there is none. `unpacked` is the room for longer
/// ones.
std::span<char> MakeHarmless(std::span<char> file, FREE_IMAGE_FORMAT format, std::string& unpacked)
{
    switch (format)
    {
    case FIF_UNKNOWN:
    case FIF_DDS:
    case FIF_PICT: // damaged files of these three make it write beyond its memory
    case FIF_RAS:
    case FIF_XPM:
    case FIF_IFF: // never ends when a chunk has a size below 0
    case FIF_JNG: // these two hold whole JPEG files, with their metadata
    case FIF_MNG: return {};
    case FIF_ICO: return IsIconSound(file) ? file : std::span<char>();
    case FIF_EXR: return IsExrSound({ file.data(), file.size() }) ? file : std::span<char>();
    case FIF_PCX: return IsPcxSound(file) ? file : std::span<char>();
    case FIF_BMP: return UnpackBitmap(file, unpacked);
    case FIF_TIFF: return CountTiffSamples(file, unpacked);
    case FIF_PSD: return unpacked = UnpackPsd({ file.data(), file.size() });
    case FIF_TARGA: return ColorGreyTarga(UnpackTarga(file, unpacked), unpacked);
    case FIF_PNG: return CleanPng(file);
    case FIF_JPEG: return CleanJpeg(file) ? file : std::span<char>();
    case FIF_WEBP: BlankWebpMetadata(file); return file;
    default: return file;
    }
}

/// A grey PNG file of 16 bits holds heights rather than light: no gamma may bend them.
int ChooseOptions(std::span<const char> file, FREE_IMAGE_FORMAT format, bool ignoregamma)
{
    if (format == FIF_JPEG) return JPEG_ACCURATE;
    if (format == FIF_ICO) return ICO_MAKEALPHA; // from the mask, unless the icon has alpha of its own
    if (format != FIF_PNG || file.size() <= PNG_COLORTYPE) return 0;
    return ignoregamma || (file[PNG_DEPTH] == 16 && file[PNG_COLORTYPE] == 0) ? PNG_IGNOREGAMMA : 0;
}

/// Some formats can tell the size before the pixels, but do not say that they can.
bool HasHeader(FREE_IMAGE_FORMAT format)
{
    return FreeImage_FIFSupportsNoPixels(format) || format == FIF_J2K || format == FIF_JP2;
}
}

Platform::Helper& GetImageHelper()
{
    static auto& helper = *new Platform::Helper("CorvaneImages"); // other threads may load when the program ends
    return helper;
}

bool HasUnusualGamma(std::string_view bytes)
{
    constexpr std::string_view chunk("\0\0\0\4gAMA", 8);
    constexpr int64_t usual = 45455; // 1 / 2.2; the decoder passes over less than a twentieth of it
    if (!bytes.starts_with(PNG_START)) return false;
    const std::string_view head = bytes.substr(0, bytes.find("IDAT"));
    const size_t place = head.find(chunk);
    if (place == head.npos) return false;
    int64_t gamma = 0;
    for (const uint8_t byte : head.substr(place + chunk.size(), 4)) gamma = gamma << 8 | byte;
    return std::abs(gamma - usual) >= usual / 20;
}

FREE_IMAGE_FORMAT FindTrustedFormat(std::string_view bytes)
{
    return bytes.starts_with(PNG_START) ? FIF_PNG : bytes.starts_with("\xFF\xD8") ? FIF_JPEG : FIF_UNKNOWN;
}

Bitmap DecodeImage(std::span<char> file, bool ignoregamma)
{
    const bool hasalphamask = HasAlphaMask(file);
    SimplifyBitmap(file);
    const uint64_t size = file.size();
    FreeImageIO functions = { Reader::Read, nullptr, Reader::Seek, Reader::Tell };
    Reader reader = { file.data(), size };
    FREE_IMAGE_FORMAT format = FindTrustedFormat({ file.data(), size });
    if (format == FIF_UNKNOWN) format = FreeImage_GetFileTypeFromHandle(&functions, &reader);
    if (format == FIF_UNKNOWN) format = RoundTargaBits(file);
    std::string unpacked;
    file = MakeHarmless(file, format, unpacked);
    if (file.empty()) return Own(nullptr);

    const auto greyalpha = format == FIF_TIFF ? std::make_unique<GreyAlpha>(file) : nullptr;
    reader = { file.data(), file.size() };
    if (HasHeader(format))
    {
        const Bitmap header = Own(FreeImage_LoadFromHandle(format, &functions, &reader, FIF_LOAD_NOPIXELS));
        if (!header || !IsPlausible(header.get(), size)) return Own(nullptr);
        reader.position = 0;
    }
    const int options = ChooseOptions(file, format, ignoregamma);
    Bitmap bitmap = Own(FreeImage_LoadFromHandle(format, &functions, &reader, options));
    if (bitmap && !IsPlausible(bitmap.get(), size)) bitmap.reset();
    if (format == FIF_ICO && reader.misses > 0) bitmap.reset(); // what is cut off would be whatever lies in the memory
    if (bitmap && format == FIF_ICO && HasIconMask(file)) RestoreHiddenColors(bitmap.get());
    const bool maylackalpha = format == FIF_BMP ? !hasalphamask : format == FIF_TARGA && HasNoAlphaBits(file);
    if (bitmap && maylackalpha) FillUnusedAlpha(bitmap.get());
    if (greyalpha) greyalpha->Separate(bitmap);
    return bitmap;
}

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
