#pragma once

#include "Graphics/TextureFormat.h"
#include "Math/Vectors/Vec4.h"

#include <span>

namespace Corvane
{

/// Which channels a texel has, in their order.
enum class TexelLayout : uint8_t
{
    GREY,
    RG,
    RGB,
    BGR,
    RGBA,
    BGRA,
    ALPHA,
    NONE, // blocks, and formats of which only the size matters
};

/// Where a channel stands in a texel; -1 when it is missing. One channel stands for red, green and blue.
struct ChannelOrder
{
    int red, green, blue, alpha;
};

constexpr ChannelOrder GetChannelOrder(TexelLayout layout)
{
    constexpr ChannelOrder orders[] = { { 0, 0, 0, -1 }, { 0, 1, -1, -1 }, { 0, 1, 2, -1 },   { 2, 1, 0, -1 },
                                        { 0, 1, 2, 3 },  { 2, 1, 0, 3 },   { -1, -1, -1, 0 }, { -1, -1, -1, -1 } };
    return orders[static_cast<int>(layout)];
}

/// What the engine knows of a pixel format.
struct TexelFormat
{
    TextureFormat format;
    int bytes; // of a texel or block
    TexelLayout layout;
    bool bytechannels;      // each channel is a byte that means 0 to 1
    TextureFormat rendered; // how the renderer keeps it
    TextureFormat saved;    // how a DDS file keeps it, and the number that it has there; 0 for none
    int dxgi;

    // Rows of texels; null where the layout is NONE. A missing colour reads as 0, or as 1 beside an alpha alone.
    void (*read)(const uint8_t* texels, Vec4* colors, int count);
    void (*write)(const Vec4* colors, uint8_t* texels, int count);
};

const TexelFormat* FindTexelFormat(TextureFormat format); ///< null for an unknown format
std::span<const TexelFormat> GetTexelFormats();

/// Converts texels between formats that have `read` and `write`.
void ConvertTexels(const TexelFormat& from, const uint8_t* source, const TexelFormat& to, uint8_t* destination,
                   size_t count);

/// The channel that lies in some bits of a texel, as a byte.
constexpr uint8_t UnpackChannel(uint32_t texel, uint32_t mask)
{
    return static_cast<uint8_t>(mask ? (uint64_t(texel & mask) * 255 + mask / 2) / mask : 0);
}

/// The format that differs only in that its colours are not sRGB.
TextureFormat GetPlainFormat(TextureFormat format);

}
