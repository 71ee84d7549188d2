/*
 * Converts a run of texels from one format to another by the cheapest way that fits. ConvertTexels
 * copies where byte formats share a layout, swaps red and blue between the two layouts of four
 * bytes, and otherwise moves single bytes by a table of places. When either format has channels of
 * another kind, the texels pass in parts through a buffer of Vec4 colours, with the formats' own
 * read and write.
 */
#include "Graphics/TexelFormat.h"

#include <algorithm>
#include <cstring>

namespace Corvane
{

namespace
{

/// Between `TEXTURE_RGBA` and `TEXTURE_BGRA`.
void SwapRedAndBlue(const uint8_t* source, uint8_t* destination, size_t count)
{
    using Texels = uint32_t __attribute__((vector_size(16)));
    // On a little-endian machine red and blue are bytes 0 and 2 of the number: 0x11223344 becomes
    // 0x11443322. This serves a single texel as well as a vector of four.
    const auto swap = [](auto texels) { return (texels & 0xFF00FF00) | (texels >> 16 & 0xFF) | (texels & 0xFF) << 16; };
    const auto run = [&](auto texels)
    {
        for (; count >= sizeof(texels) / 4; count -= sizeof(texels) / 4)
        {
            std::memcpy(&texels, source, sizeof(texels));
            texels = swap(texels);
            std::memcpy(destination, &texels, sizeof(texels));
            source += sizeof(texels);
            destination += sizeof(texels);
        }
    };
    // Both runs advance the same count and pointers: of 10 texels the first takes 8 in two steps,
    // the second the last 2.
    run(Texels());
    run(uint32_t());
}

/// Between formats whose channels are bytes. Each byte of the result comes from one place of the source.
void MoveBytes(const TexelFormat& from, const uint8_t* source, const TexelFormat& to, uint8_t* destination,
               size_t count)
{
    constexpr int zero = 4, full = 5; // places behind the source's texel
    const ChannelOrder given = GetChannelOrder(from.layout), wanted = GetChannelOrder(to.layout);
    const int missing = from.layout == TexelLayout::ALPHA ? full : zero;
    const auto pick = [](int place, int other) { return place < 0 ? other : place; };

    int places[4] = {};
    // Red comes last, so that a grey result, whose three colours share place 0, takes red. From
    // grey to RGBA the places become 0, 0, 0, 5, and a 7 turns into 7, 7, 7, 255.
    if (wanted.alpha >= 0) places[wanted.alpha] = pick(given.alpha, full);
    if (wanted.blue >= 0) places[wanted.blue] = pick(given.blue, missing);
    if (wanted.green >= 0) places[wanted.green] = pick(given.green, missing);
    if (wanted.red >= 0) places[wanted.red] = pick(given.red, missing);

    uint8_t texel[6] = { 0, 0, 0, 0, 0, 255 };
    for (; count > 0; --count, source += from.bytes, destination += to.bytes)
    {
        for (int i = 0; i < from.bytes; ++i) texel[i] = source[i];
        for (int i = 0; i < to.bytes; ++i) destination[i] = texel[places[i]];
    }
}

}

void ConvertTexels(const TexelFormat& from, const uint8_t* source, const TexelFormat& to, uint8_t* destination,
                   size_t count)
{
    if (from.bytechannels && to.bytechannels)
    {
        const bool same = from.layout == to.layout, swapped = from.bytes == 4 && to.bytes == 4;
        if (same)
            std::memcpy(destination, source, count * from.bytes);
        else if (swapped)
            SwapRedAndBlue(source, destination, count);
        else
            MoveBytes(from, source, to, destination, count);
        return;
    }
    constexpr size_t atatime = 256;
    Vec4 colors[atatime];
    while (count > 0)
    {
        const int part = static_cast<int>(std::min(count, atatime));
        from.read(source, colors, part);
        to.write(colors, destination, part);
        source += size_t(part) * from.bytes;
        destination += size_t(part) * to.bytes;
        count -= part;
    }
}

}
