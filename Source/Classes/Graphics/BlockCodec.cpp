/*
 * Turns images made of 4 by 4 texel blocks into plain rows of texels and packs RGBA texels into
 * such blocks. DecodeBlocks picks a decoder by format, and DecodeImage runs it over the blocks and
 * cuts off what lies beyond the image's edge. EncodeBlocks walks the same way in reverse:
 * ReadBlock gathers 16 texels and EncodeBlock packs them. No state outlives a call, and the
 * caller's buffers must already have their full size.
 */
#include "Graphics/BlockCodec.h"

#include <stb/stb_dxt.h>

#include <algorithm>
#include <cstring>

namespace Corvane
{

namespace
{

constexpr uint32_t OPAQUE = 0xFF000000;

// Copies instead of casting the pointer, as a block may lie at an address that does not suit T.
// The bytes keep their order, so the decoders count on a little-endian machine.
template<class T>
T Load(const uint8_t* bytes)
{
    T value;
    std::memcpy(&value, bytes, sizeof(T));
    return value;
}

// Each channel must already lie from 0 to 255; a larger one would spill into the next.
constexpr uint32_t Pack(int red, int green, int blue)
{
    return red | green << 8 | blue << 16 | OPAQUE;
}

/// Two colours of 5, 6 and 5 bits and, for each texel, two bits that choose one of them or a mixture.
void DecodeColors(const uint8_t* block, uint32_t* texels, bool alwaysfour, uint32_t black)
{
    const auto first = Load<uint16_t>(block), second = Load<uint16_t>(block + 2);
    const auto unpack = [](int color, int* channels)
    {
        // The highest bits of a channel also fill its low places, so that the largest value
        // reaches 255: red 31 gives 248 | 7, and red 16 gives 128 | 4 = 132.
        const int red = color >> 11, green = color >> 5 & 63, blue = color & 31;
        channels[0] = red << 3 | red >> 2;
        channels[1] = green << 2 | green >> 4;
        channels[2] = blue << 3 | blue >> 2;
    };
    int a[3], b[3];
    unpack(first, a);
    unpack(second, b);
    const auto mix = [&](int parta, int partb)
    {
        const int parts = parta + partb;
        return Pack((a[0] * parta + b[0] * partb) / parts, (a[1] * parta + b[1] * partb) / parts,
                    (a[2] * parta + b[2] * partb) / parts);
    };
    // The order of the ends is itself a flag: BC1 mixes by thirds if first > second. Otherwise
    // choice 2 is the colour half-way and choice 3 the texel passed as black, with its alpha. BC2
    // and BC3 ignore the order.
    const bool four = alwaysfour || first > second;
    const uint32_t colors[] = { mix(1, 0), mix(0, 1), four ? mix(2, 1) : mix(1, 1), four ? mix(1, 2) : black };
    auto choices = Load<uint32_t>(block + 4);
    for (int i = 0; i < 16; ++i, choices >>= 2) texels[i] = colors[choices & 3];
}

/// Two values and, for each texel, three bits that choose one of them, a mixture or an end of the range.
void DecodeChannel(const uint8_t* block, uint8_t* values, int highest = 255)
{
    const int a = block[0], b = block[1];
    int palette[8] = { a, b };
    // With a > b there are six mixtures by sevenths: 70 and 0 give 60 for choice 2. Otherwise
    // there are four by fifths, so 0 and 50 give 10, and choices 6 and 7 are the ends of the
    // range.
    if (a > b)
        for (int i = 1; i < 7; ++i) palette[i + 1] = ((7 - i) * a + i * b) / 7;
    else
    {
        for (int i = 1; i < 5; ++i) palette[i + 1] = ((5 - i) * a + i * b) / 5;
        palette[6] = 0;
        palette[7] = highest;
    }
    // The shift drops the two ends and leaves 48 bits, three for each texel.
    uint64_t choices = Load<uint64_t>(block) >> 16;
    for (int i = 0; i < 16; ++i, choices >>= 3) values[i] = static_cast<uint8_t>(palette[choices & 7]);
}

/// The ends count from -127 to 127; the values still become bytes from 0 on.
void DecodeSignedChannel(const uint8_t* block, uint8_t* values)
{
    uint8_t shifted[8];
    std::memcpy(shifted, block, sizeof(shifted));
    // Adding 127 keeps the order of the ends, so DecodeChannel still picks the right kind of
    // palette. -128 counts as -127; -127, 0 and 127 become 0, 127 and 254.
    for (int i = 0; i < 2; ++i)
        shifted[i] = static_cast<uint8_t>(std::max<int>(static_cast<int8_t>(block[i]), -127) + 127);
    DecodeChannel(shifted, values, 254);
    // Stretches 0 to 254 over the whole byte, rounded: the 127 that stands for zero becomes 128.
    for (int i = 0; i < 16; ++i) values[i] = static_cast<uint8_t>((values[i] * 255 + 127) / 254);
}

void DecodeBC1(const uint8_t* block, uint32_t* texels)
{
    DecodeColors(block, texels, false, OPAQUE);
}

void DecodeBC1Alpha(const uint8_t* block, uint32_t* texels)
{
    DecodeColors(block, texels, false, 0);
}

void DecodeBC2(const uint8_t* block, uint32_t* texels)
{
    DecodeColors(block + 8, texels, true, OPAQUE);
    auto alphas = Load<uint64_t>(block);
    // Times 17 spreads four bits over a byte, as 15 * 17 = 255.
    for (int i = 0; i < 16; ++i, alphas >>= 4) texels[i] = (texels[i] & ~OPAQUE) | uint32_t(alphas & 15) * 17 << 24;
}

void DecodeBC3(const uint8_t* block, uint32_t* texels)
{
    uint8_t alphas[16];
    DecodeChannel(block, alphas);
    DecodeColors(block + 8, texels, true, OPAQUE);
    for (int i = 0; i < 16; ++i) texels[i] = (texels[i] & ~OPAQUE) | uint32_t(alphas[i]) << 24;
}

template<void (*Decode)(const uint8_t*, uint8_t*)>
void DecodeGrey(const uint8_t* block, uint32_t* texels)
{
    uint8_t values[16];
    Decode(block, values);
    for (int i = 0; i < 16; ++i) texels[i] = Pack(values[i], values[i], values[i]);
}

template<void (*Decode)(const uint8_t*, uint8_t*)>
void DecodeRedGreen(const uint8_t* block, uint32_t* texels)
{
    uint8_t red[16], green[16];
    Decode(block, red);
    Decode(block + 8, green);
    for (int i = 0; i < 16; ++i) texels[i] = Pack(red[i], green[i], 0);
}

// The third parameter of DecodeChannel, though it has a default, keeps it from matching the
// templates' function type.
void DecodeWholeChannel(const uint8_t* block, uint8_t* values)
{
    DecodeChannel(block, values);
}

template<class Texel>
void DecodeImage(void (*decode)(const uint8_t*, Texel*), const uint8_t* blocks, int blocksize, const iVec2& size,
                 uint8_t* texels)
{
    for (int y = 0; y < size.y; y += 4)
        for (int x = 0; x < size.x; x += 4, blocks += blocksize)
        {
            // Decoded aside first, because a block at the right or lower edge may reach beyond the
            // room in texels. An image of 6 by 5 takes four whole blocks, and the second gives two
            // columns.
            Texel block[16];
            decode(blocks, block);
            const int rows = std::min(4, size.y - y), columns = std::min(4, size.x - x);
            for (int row = 0; row < rows; ++row)
                std::memcpy(texels + (size_t(y + row) * size.x + x) * sizeof(Texel), block + row * 4,
                            columns * sizeof(Texel));
        }
}

/// The block's texels; beyond the image's edge the last row and column go on.
void ReadBlock(const uint8_t* texels, const iVec2& size, int x, int y, uint32_t (&block)[16])
{
    for (int row = 0; row < 4; ++row)
    {
        // With a height of 5, the block at y = 4 reads row 4 four times.
        const uint8_t* const source = texels + size_t(std::min(y + row, size.y - 1)) * size.x * 4;
        if (x + 4 <= size.x)
            std::memcpy(block + row * 4, source + size_t(x) * 4, 16);
        else
            for (int i = 0; i < 4; ++i)
                block[row * 4 + i] = Load<uint32_t>(source + size_t(std::min(x + i, size.x - 1)) * 4);
    }
}

/// One channel in the form that DecodeChannel reads. The same block as stb_dxt's, but these loops become vector code.
void EncodeChannel(const uint32_t (&texels)[16], int channel, uint8_t* result)
{
    uint8_t values[16], lowest = 255, highest = 0;
    for (int i = 0; i < 16; ++i) values[i] = static_cast<uint8_t>(texels[i] >> channel * 8);
    for (int i = 0; i < 16; ++i) lowest = std::min(lowest, values[i]);
    for (int i = 0; i < 16; ++i) highest = std::max(highest, values[i]);

    // How many sevenths of the range each value lies above the lowest, rounded so that the mixtures fit best.
    const int range = highest - lowest, bias = (range < 8 ? range - 1 : range / 2 + 2) - lowest * 7;
    // For values from 10 to 80 the range is 70 and the bias -33: 14 gets height 65 and stays at 0
    // sevenths, 15 gets 72 and counts as one. In a block of one value each height is -1, below the
    // threshold 0. No height exceeds 1914, so 16 bits are enough.
    int16_t heights[16], sevenths[16] = {};
    for (int i = 0; i < 16; ++i) heights[i] = static_cast<int16_t>(values[i] * 7 + bias);
    for (int step = 1; step <= 7; ++step)
        for (int i = 0; i < 16; ++i) sevenths[i] += heights[i] >= static_cast<int16_t>(range * step);

    // From sevenths to DecodeChannel's choices: 0 is the second end, 7 the first, and one seventh
    // is the last mixture.
    constexpr uint8_t choices[] = { 1, 7, 6, 5, 4, 3, 2, 0 };
    uint64_t block = 0;
    // Goes from the last texel down, so that texel 0 ends in the lowest bits.
    for (int i = 15; i >= 0; --i) block = block << 3 | choices[sevenths[i]];
    // The highest value comes first, which selects the palette with sevenths. If both are equal,
    // the other palette applies, but all texels choose 1, an end in either.
    block = block << 16 | lowest << 8 | highest;
    std::memcpy(result, &block, sizeof(block));
}

void EncodeBlock(TextureFormat format, uint32_t (&texels)[16], uint8_t* result)
{
    if (format == TEXTURE_BC4 || format == TEXTURE_BC5)
    {
        EncodeChannel(texels, 0, result);
        if (format == TEXTURE_BC5) EncodeChannel(texels, 1, result + 8);
        return;
    }
    if (format == TEXTURE_BC3)
    {
        // Alpha must be packed before the loop below overwrites it in the caller's array.
        EncodeChannel(texels, 3, result);
        result += 8;
    }
    for (uint32_t& texel : texels) texel |= OPAQUE; // stb_dxt knows a block of one colour by its whole texels
    stb_compress_dxt_block(result, reinterpret_cast<const uint8_t*>(texels), false, STB_DXT_HIGHQUAL);
}

}

TextureFormat GetDecodedFormat(TextureFormat format)
{
    return format == TEXTURE_BC6H || format == TEXTURE_BC6H_SIGNED ? TEXTURE_RGBA16 : TEXTURE_RGBA;
}

// The texels must have room for the format that GetDecodedFormat names, as BC6H takes eight bytes
// for each instead of four. The sRGB forms are decoded without any conversion, and an unknown
// format leaves the texels untouched.
void DecodeBlocks(TextureFormat format, const uint8_t* blocks, const iVec2& size, uint8_t* texels)
{
    const auto decode = [&](auto decoder) { DecodeImage(decoder, blocks, TextureBlockSize(format), size, texels); };
    switch (format)
    {
    case TEXTURE_BC1:
    case TEXTURE_BC1_SRGB: return decode(DecodeBC1);
    case TEXTURE_BC1_ALPHA:
    case TEXTURE_BC1_ALPHA_SRGB: return decode(DecodeBC1Alpha);
    case TEXTURE_BC2:
    case TEXTURE_BC2_SRGB: return decode(DecodeBC2);
    case TEXTURE_BC3:
    case TEXTURE_BC3_SRGB: return decode(DecodeBC3);
    case TEXTURE_BC4: return decode(DecodeGrey<DecodeWholeChannel>);
    case TEXTURE_BC4_SNORM: return decode(DecodeGrey<DecodeSignedChannel>);
    case TEXTURE_BC5: return decode(DecodeRedGreen<DecodeWholeChannel>);
    case TEXTURE_BC5_SNORM: return decode(DecodeRedGreen<DecodeSignedChannel>);
    case TEXTURE_BC6H: return decode(DecodeBC6H);
    case TEXTURE_BC6H_SIGNED: return decode(DecodeBC6HSigned);
    case TEXTURE_BC7:
    case TEXTURE_BC7_SRGB: return decode(DecodeBC7);
    default: return;
    }
}

bool CanEncodeBlocks(TextureFormat format)
{
    return format == TEXTURE_BC1 || format == TEXTURE_BC3 || format == TEXTURE_BC4 || format == TEXTURE_BC5;
}

bool EncodeBlocks(TextureFormat format, const uint8_t* texels, const iVec2& size, uint8_t* blocks)
{
    if (!CanEncodeBlocks(format)) return false;
    const int blocksize = TextureBlockSize(format);
    for (int y = 0; y < size.y; y += 4)
        for (int x = 0; x < size.x; x += 4, blocks += blocksize)
        {
            uint32_t block[16];
            ReadBlock(texels, size, x, y, block);
            EncodeBlock(format, block, blocks);
        }
    return true;
}

}
