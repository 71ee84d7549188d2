/*
 * Holds the table of known pixel formats and answers questions about sizes and renderer formats
 * from it. Its rows are built at compile time: Plain pairs a way to store a channel with a layout
 * and so picks the ReadRow and WriteRow of that format, while Sized serves formats of which only
 * the size matters. FindTexelFormat turns an sRGB format into its plain one and finds the row
 * through PLACES. For an unknown format it gives null, which TextureBlockSize turns into 0 and
 * RenderFormat into the format itself.
 */
#include "Graphics/TexelFormat.h"

#include "PluginSDK/half.h"

#include <array>
#include <bit>
#include <cmath>
#include <cstring>
#include <limits>

namespace Corvane
{

namespace
{

// How one channel is stored. False comparisons send NaN to the lowest value.

template<class T>
struct Normalized // 0 to 1, or -1 to 1 for signed types
{
    using Value = T;
    static constexpr float LARGEST = std::numeric_limits<T>::max(), SMALLEST = std::is_signed_v<T> ? -1 : 0;

    // The lowest signed number lies just below -1: -128 / 127 is raised to -1.
    static float Read(T value) { return std::max(value / LARGEST, SMALLEST); }
    static T Write(float value)
    {
        value = value > SMALLEST ? std::min(value, 1.0f) * LARGEST : SMALLEST * LARGEST;
        // The cast cuts towards zero, so half a step away from zero rounds to the nearest: 0.5 as
        // a byte is 127.5, then 128. A signed byte gets -127 for -1, never -128.
        return static_cast<T>(value + (value < 0 ? -0.5f : 0.5f));
    }
};

template<class T>
struct Integer // the number itself
{
    using Value = T;
    // Doubles, since a float cannot hold 2147483647: it would become 2147483648, which no longer
    // fits an int32_t when cast.
    static constexpr double LARGEST = std::numeric_limits<T>::max(), SMALLEST = std::numeric_limits<T>::min();

    static float Read(T value) { return static_cast<float>(value); }
    static T Write(float value)
    {
        return static_cast<T>(value > SMALLEST ? std::min<double>(std::round(value), LARGEST) : SMALLEST);
    }
};

struct Half
{
    using Value = uint16_t;

    static float Read(uint16_t value) { return HalfToFloat(value); }
    static uint16_t Write(float value) { return FloatToHalf(value); }
};

struct Float
{
    using Value = float;

    static float Read(float value) { return value; }
    static float Write(float value) { return value; }
};

constexpr int CountChannels(TexelLayout layout)
{
    // In the order of TexelLayout, so a new layout needs its entry at the same place here and in
    // GetChannelOrder.
    constexpr int counts[] = { 1, 2, 3, 3, 4, 4, 1, 0 };
    return counts[static_cast<int>(layout)];
}

template<class Channel, TexelLayout layout>
void ReadRow(const uint8_t* texels, Vec4* colors, int count)
{
    constexpr ChannelOrder order = GetChannelOrder(layout);
    typename Channel::Value texel[CountChannels(layout)];
    for (int i = 0; i < count; ++i, texels += sizeof(texel))
    {
        std::memcpy(texel, texels, sizeof(texel));
        const auto read = [&](int place, float missing) { return place < 0 ? missing : Channel::Read(texel[place]); };
        constexpr float missing = layout == TexelLayout::ALPHA ? 1 : 0;
        // A byte of 51 reads as (0.2, 0.2, 0.2, 1) when it is grey and as (1, 1, 1, 0.2) when it
        // is an alpha alone.
        colors[i] = { read(order.red, missing), read(order.green, missing), read(order.blue, missing),
                      read(order.alpha, 1) };
    }
}

template<class Channel, TexelLayout layout>
void WriteRow(const Vec4* colors, uint8_t* texels, int count)
{
    constexpr ChannelOrder order = GetChannelOrder(layout);
    typename Channel::Value texel[CountChannels(layout)];
    for (int i = 0; i < count; ++i, texels += sizeof(texel))
    {
        // A missing channel has the place -1, so its line is left out at compile time rather than
        // write before the array.
        if constexpr (order.alpha >= 0) texel[order.alpha] = Channel::Write(colors[i].w);
        if constexpr (order.blue >= 0) texel[order.blue] = Channel::Write(colors[i].z);
        if constexpr (order.green >= 0) texel[order.green] = Channel::Write(colors[i].y);
        if constexpr (order.red >= 0) texel[order.red] = Channel::Write(colors[i].x); // last: grey takes red
        std::memcpy(texels, texel, sizeof(texel));
    }
}

template<class Channel, TexelLayout layout>
constexpr TexelFormat Plain(TextureFormat format, int dxgi, TextureFormat rendered, TextureFormat saved)
{
    // Only unsigned normalized bytes set bytechannels, which lets ConvertTexels move bytes
    // directly; signed bytes go through read and write.
    return { format,
             static_cast<int>(sizeof(typename Channel::Value)) * CountChannels(layout),
             layout,
             std::is_same_v<Channel, Normalized<uint8_t>>,
             rendered,
             saved,
             dxgi,
             ReadRow<Channel, layout>,
             WriteRow<Channel, layout> };
}

template<class Channel, TexelLayout layout>
constexpr TexelFormat Plain(TextureFormat format, int dxgi, TextureFormat rendered)
{
    return Plain<Channel, layout>(format, dxgi, rendered, format);
}

template<class Channel, TexelLayout layout>
constexpr TexelFormat Plain(TextureFormat format, int dxgi)
{
    return Plain<Channel, layout>(format, dxgi, format, format);
}

// There are no row functions here, so the layout must be checked before read or write is called on
// such a row.
constexpr TexelFormat Sized(TextureFormat format, int bytes, int dxgi, TextureFormat rendered)
{
    return { format, bytes, TexelLayout::NONE, false, rendered, format, dxgi, nullptr, nullptr };
}

constexpr TexelFormat Sized(TextureFormat format, int bytes, int dxgi = 0)
{
    return Sized(format, bytes, dxgi, format);
}

using enum TexelLayout;
using Unorm8 = Normalized<uint8_t>;
using Unorm16 = Normalized<uint16_t>;

// Each format may stand here only once, as a second row would take over its place in PLACES. The
// sRGB formats have no rows, since FindTexelFormat maps them to plain ones first.
constexpr TexelFormat FORMATS[] = {
    Plain<Unorm8, GREY>(TEXTURE_LUMINANCE, 61),
    Plain<Unorm8, GREY>(TEXTURE_R8_UINT, 62),
    Plain<Unorm8, RG>(TEXTURE_RG, 49),
    Plain<Normalized<int8_t>, RG>(TEXTURE_RG_SNORM, 51, TEXTURE_RG),
    Plain<Unorm8, RGB>(TEXTURE_RGB, 0, TEXTURE_RGBA, TEXTURE_RGBA),
    Plain<Unorm8, BGR>(TEXTURE_BGR, 0, TEXTURE_RGBA, TEXTURE_RGBA),
    Plain<Unorm8, RGBA>(TEXTURE_RGBA, 28),
    Plain<Unorm8, RGBA>(TEXTURE_RGBA8_UINT, 30),
    Plain<Unorm8, BGRA>(TEXTURE_BGRA, 87),

    Plain<Unorm16, GREY>(TEXTURE_R16_UNORM, 56, TEXTURE_R16),
    Plain<Normalized<int16_t>, GREY>(TEXTURE_R16_SNORM, 58, TEXTURE_R16),
    Plain<Integer<uint16_t>, GREY>(TEXTURE_R16_UINT, 57),
    Plain<Half, GREY>(TEXTURE_R16, 54),
    Plain<Half, RG>(TEXTURE_RG16, 34, TEXTURE_RGBA16),
    Plain<Unorm16, RGB>(TEXTURE_RGB16_UNORM, 0, TEXTURE_RGBA16_UNORM, TEXTURE_RGBA16_UNORM),
    Plain<Half, RGB>(TEXTURE_RGB16, 0, TEXTURE_RGBA16, TEXTURE_RGBA16),
    Plain<Unorm16, RGBA>(TEXTURE_RGBA16_UNORM, 11),
    Plain<Half, RGBA>(TEXTURE_RGBA16_SNORM, 0, TEXTURE_RGBA16_SNORM, TEXTURE_RGBA16),
    Plain<Half, RGBA>(TEXTURE_RGBA16, 10),

    Plain<Integer<int32_t>, GREY>(TEXTURE_R32_INT, 43, TEXTURE_R32),
    Plain<Float, GREY>(TEXTURE_R32, 41),
    Plain<Float, RG>(TEXTURE_RG32, 16, TEXTURE_RGBA32),
    Plain<Float, RGB>(TEXTURE_RGB32, 6, TEXTURE_RGBA32),
    Sized(TEXTURE_RGBA32_UINT, 16),
    Sized(TEXTURE_RGBA32_INT, 16),
    Plain<Float, RGBA>(TEXTURE_RGBA32, 2),

    Plain<Unorm8, ALPHA>(TEXTURE_ALPHA, 65),
    Sized(TEXTURE_DEPTH, 4),

    Sized(TEXTURE_BC1, 8, 71),
    Sized(TEXTURE_BC1_ALPHA, 8, 71),
    Sized(TEXTURE_BC2, 16, 74),
    Sized(TEXTURE_BC3, 16, 77),
    Sized(TEXTURE_BC4, 8, 80),
    Sized(TEXTURE_BC4_SNORM, 8, 81, TEXTURE_BC4),
    Sized(TEXTURE_BC5, 16, 83),
    Sized(TEXTURE_BC5_SNORM, 16, 84, TEXTURE_BC5),
    Sized(TEXTURE_BC6H, 16, 95),
    Sized(TEXTURE_BC6H_SIGNED, 16, 96),
    Sized(TEXTURE_BC7, 16, 98),
};

// These must enclose each format of the table, as they set the size and the offset of PLACES.
// TEXTURE_BC7_SRGB lies above, but becomes TEXTURE_BC7 before the range is checked.
constexpr int LOWEST_FORMAT = TEXTURE_ALPHA, HIGHEST_FORMAT = TEXTURE_BC7;

/// Places in FORMATS, by the format's number.
constexpr auto PLACES = []
{
    std::array<int8_t, HIGHEST_FORMAT - LOWEST_FORMAT + 1> places;
    // Numbers without a row keep -1. TEXTURE_ALPHA has slot 0, and TEXTURE_LUMINANCE has slot 9 +
    // 1004 = 1013, which holds 0 for the first row.
    places.fill(-1);
    int8_t next = 0;
    for (const TexelFormat& format : FORMATS) places[format.format - LOWEST_FORMAT] = next++;
    return places;
}();

}

TextureFormat GetPlainFormat(TextureFormat format)
{
    switch (format)
    {
    case TEXTURE_RGBA_SRGB: return TEXTURE_RGBA;
    case TEXTURE_BGRA_SRGB: return TEXTURE_BGRA;
    case TEXTURE_BC1_SRGB: return TEXTURE_BC1;
    case TEXTURE_BC1_ALPHA_SRGB: return TEXTURE_BC1_ALPHA;
    case TEXTURE_BC2_SRGB: return TEXTURE_BC2;
    case TEXTURE_BC3_SRGB: return TEXTURE_BC3;
    case TEXTURE_BC7_SRGB: return TEXTURE_BC7;
    default: return format;
    }
}

const TexelFormat* FindTexelFormat(TextureFormat format)
{
    format = GetPlainFormat(format);
    // The range comes first, as the difference becomes an index. TEXTURE_UNKNOWN is 0 and passes,
    // but then meets a place of -1.
    if (format < LOWEST_FORMAT || format > HIGHEST_FORMAT) return nullptr;
    const int place = PLACES[format - LOWEST_FORMAT];
    return place < 0 ? nullptr : &FORMATS[place];
}

std::span<const TexelFormat> GetTexelFormats()
{
    return FORMATS;
}

int TextureBlockSize(TextureFormat format)
{
    const TexelFormat* const known = FindTexelFormat(format);
    return known ? known->bytes : 0;
}

uint64_t TextureMemorySize(int width, int height, int depth, TextureFormat format)
{
    if (width < 1 || height < 1 || depth < 1) return 0;
    const uint64_t side = IsBlockFormat(format) ? 4 : 1;
    // Width and height are rounded up to whole blocks, depth is not: 5 x 5 in BC1 makes 2 x 2
    // blocks of 8 bytes, so 32. As side has 64 bits, the products do not overflow an int.
    return (width + side - 1) / side * ((height + side - 1) / side) * depth * TextureBlockSize(format);
}

int CountMipLevels(int width, int height, TextureFormat format)
{
    // The longer side decides: 256 x 64 has 9 levels in RGBA and 7 in BC1, where 64 blocks are
    // left. Sides shorter than a block, or 0, still give one level.
    const int blocks = std::max(width, height) / (IsBlockFormat(format) ? 4 : 1);
    return static_cast<int>(std::bit_width(static_cast<unsigned>(std::max(blocks, 1))));
}

TextureFormat RenderFormat(TextureFormat format)
{
    const TexelFormat* const known = FindTexelFormat(format);
    return known ? known->rendered : format;
}

}
