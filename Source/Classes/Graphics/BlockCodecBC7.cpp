/*
 * Decodes single blocks of 16 bytes, BC6H to half floats and BC7 to bytes. A BitReader hands out
 * the bits in the order of the format, and each read moves it on, so the order of the calls is
 * part of the format: first the mode, then the ends and the partition, at last the indexes.
 * Partition, SHARES and Mix serve both formats; what differs is how the ends are stored and
 * widened. The mode tables hold the layouts, so the code itself has no branch for a single mode.
 */
#include "Graphics/BlockCodec.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cstring>

// BC6H and BC7 divide a block into up to three subsets of texels. Each subset has two end colours, and each texel an
// index that mixes its subset's ends.

namespace Corvane
{

namespace
{

/// Two bits for each texel: its subset.
constexpr uint32_t TWO_SUBSETS[64] = {
    0x50505050, 0x40404040, 0x54545454, 0x54505040, 0x50404000, 0x55545450, 0x55545040, 0x54504000,
    0x50400000, 0x55555450, 0x55544000, 0x54400000, 0x55555440, 0x55550000, 0x55555500, 0x55000000,
    0x55150100, 0x00004054, 0x15010000, 0x00405054, 0x00004050, 0x15050100, 0x05010000, 0x40505054,
    0x00404050, 0x05010100, 0x14141414, 0x05141450, 0x01155440, 0x00555500, 0x15014054, 0x05414150,
    0x44444444, 0x55005500, 0x11441144, 0x05055050, 0x05500550, 0x11114444, 0x41144114, 0x44111144,
    0x15055054, 0x01055040, 0x05041050, 0x05455150, 0x14414114, 0x50050550, 0x41411414, 0x00141400,
    0x00041504, 0x00105410, 0x10541000, 0x04150400, 0x50410514, 0x41051450, 0x05415014, 0x14054150,
    0x41050514, 0x41505014, 0x40011554, 0x54150140, 0x50505500, 0x00555050, 0x15151010, 0x54540404,
};
// Two bits for each texel as above. The mode with four partition bits reaches just the first 16
// entries.
constexpr uint32_t THREE_SUBSETS[64] = {
    0xaa685050, 0x6a5a5040, 0x5a5a4200, 0x5450a0a8, 0xa5a50000, 0xa0a05050, 0x5555a0a0, 0x5a5a5050,
    0xaa550000, 0xaa555500, 0xaaaa5500, 0x90909090, 0x94949494, 0xa4a4a4a4, 0xa9a59450, 0x2a0a4250,
    0xa5945040, 0x0a425054, 0xa5a5a500, 0x55a0a0a0, 0xa8a85454, 0x6a6a4040, 0xa4a45000, 0x1a1a0500,
    0x0050a4a4, 0xaaa59090, 0x14696914, 0x69691400, 0xa08585a0, 0xaa821414, 0x50a4a450, 0x6a5a0200,
    0xa9a58000, 0x5090a0a8, 0xa8a09050, 0x24242424, 0x00aa5500, 0x24924924, 0x24499224, 0x50a50a50,
    0x500aa550, 0xaaaa4444, 0x66660000, 0xa5a0a5a0, 0x50a050a0, 0x69286928, 0x44aaaa44, 0x66666600,
    0xaa444444, 0x54a854a8, 0x95809580, 0x96969600, 0xa85454a8, 0x80959580, 0xaa141414, 0x96960000,
    0xaaaa1414, 0xa05050a0, 0xa0a5a5a0, 0x96000000, 0x40804080, 0xa9a8a9a8, 0xaaaaaa44, 0x2a4a5254,
};

// The first texel of each subset stores its index with one bit less, as the highest is always 0. That of the first
// subset is texel 0.
constexpr uint8_t SECOND_OF_TWO[64] = {
    15, 15, 15, 15, 15, 15, 15, 15, 15, 15, 15, 15, 15, 15, 15, 15, 15, 2,  8, 2,  2, 8,
    8,  15, 2,  8,  2,  2,  8,  8,  2,  2,  15, 15, 6,  8,  2,  8,  15, 15, 2, 8,  2, 2,
    2,  15, 15, 6,  6,  2,  6,  8,  15, 15, 2,  2,  15, 15, 15, 15, 15, 2,  2, 15,
};
// Goes with THIRD_OF_THREE and THREE_SUBSETS under the same partition number, so the three tables
// must stay in step.
constexpr uint8_t SECOND_OF_THREE[64] = {
    3, 3,  15, 15, 8, 3,  15, 15, 8,  8, 6,  6, 6,  5,  3,  3,  3, 3,  8, 15, 3, 3, 6, 10, 5, 8,  8, 6,  8,  5,  15, 15,
    8, 15, 3,  5,  6, 10, 8,  15, 15, 3, 15, 5, 15, 15, 15, 15, 3, 15, 5, 5,  5, 8, 5, 10, 5, 10, 8, 13, 15, 12, 3,  3,
};
constexpr uint8_t THIRD_OF_THREE[64] = {
    15, 8, 8, 3,  15, 15, 3,  8,  15, 15, 15, 15, 15, 15, 15, 8,  15, 8,  15, 3,  15, 8,
    15, 8, 3, 15, 6,  10, 15, 15, 10, 8,  15, 3,  15, 10, 10, 8,  9,  10, 6,  15, 8,  15,
    3,  6, 6, 8,  15, 3,  15, 15, 15, 15, 15, 15, 15, 15, 15, 15, 3,  15, 15, 8,
};

/// The second end's share of 64, by the number of index bits and the index.
constexpr uint8_t SHARES[5][16] = {
    {},
    {},
    { 0, 21, 43, 64 },
    { 0, 9, 18, 27, 37, 46, 55, 64 },
    { 0, 4, 9, 13, 17, 21, 26, 30, 34, 38, 43, 47, 51, 55, 60, 64 },
};

// The shares add up to 64, and 32 rounds the result. 0 and 255 with share 21 give (5355 + 32) >> 6
// = 84. Shares 0 and 64 return the ends exactly.
int Mix(int first, int second, int share)
{
    return ((64 - share) * first + share * second + 32) >> 6;
}

/// Takes bits from a block, the lowest first.
class BitReader
{
public:
    // Copies all 16 bytes, so the block need not be aligned or outlive the reader. Low and high
    // get their values as a little-endian machine reads them.
    explicit BitReader(const uint8_t* block)
    {
        std::memcpy(&low, block, 8);
        std::memcpy(&high, block + 8, 8);
    }

    // A count of 0 returns 0 and moves nothing, so the mode tables can give an absent field zero
    // bits. The count must stay below 32.
    int Read(int count)
    {
        const int value = static_cast<int>(low & ((1u << count) - 1));
        // Bits from the upper word move down into the free places. A count of 0 is left out
        // because a shift by 64 is undefined.
        if (count > 0) low = low >> count | high << (64 - count);
        high >>= count;
        return value;
    }

private:
    uint64_t low, high;
};

/// Which subset each texel of a block belongs to.
class Partition
{
public:
    Partition(int subsets, int number)
    {
        // With one subset the defaults stay: all texels belong to subset 0, and just texel 0 has a
        // short index.
        if (subsets == 2)
        {
            texels = TWO_SUBSETS[number];
            firsts = 1 | 1 << SECOND_OF_TWO[number];
        }
        else if (subsets == 3)
        {
            texels = THREE_SUBSETS[number];
            firsts = 1 | 1 << SECOND_OF_THREE[number] | 1 << THIRD_OF_THREE[number];
        }
    }

    int GetSubset(int texel) const { return texels >> (2 * texel) & 3; }

    // The missing highest bit of a short index reads as 0. Three bits and two subsets thus take 16
    // * 3 - 2 = 46 bits, four bits and one subset 63. A wrong bit in firsts would shift all
    // indexes after it.
    void ReadIndexes(BitReader& reader, int bits, std::array<int, 16>& indexes) const
    {
        for (int i = 0; i < 16; ++i) indexes[i] = reader.Read(bits - (firsts >> i & 1));
    }

private:
    uint32_t texels = 0;
    int firsts = 1; // a bit for each texel that stores a short index
};

// The widths of a BC7 block's fields, in bits. A width of 0 means that the field is absent, and
// its value is then 0.
struct BC7Mode
{
    int subsets, partitionbits;
    int rotationbits; // which channel changes places with alpha
    int selectorbits; // whether colour and alpha change their indexes
    int colorbits, alphabits;
    int ownbits, sharedbits; // a lowest bit for all channels of an end, or of both ends of a subset
    // Without alpha index bits, alpha uses the colour's indexes.
    int indexbits, alphaindexbits;
};

// The place in the table is the mode's number. Each row must add up to 128 bits: mode 6 has 7 for
// its code, 56 for the ends, 2 lowest bits and 63 for the indexes.
constexpr BC7Mode BC7_MODES[8] = {
    { 3, 4, 0, 0, 4, 0, 1, 0, 3, 0 }, { 2, 6, 0, 0, 6, 0, 0, 1, 3, 0 }, { 3, 6, 0, 0, 5, 0, 0, 0, 2, 0 },
    { 2, 6, 0, 0, 7, 0, 1, 0, 2, 0 }, { 1, 0, 2, 1, 5, 6, 0, 0, 2, 3 }, { 1, 0, 2, 0, 7, 8, 0, 0, 2, 2 },
    { 1, 0, 0, 0, 7, 7, 1, 0, 4, 0 }, { 2, 6, 0, 0, 5, 5, 1, 0, 2, 0 },
};

using BC7Ends = int[6][4];

/// Widens a channel to 8 bits: its highest bits fill the free places.
int Widen(int value, int bits)
{
    // Five bits of 16 become 128 | 4 = 132, and eight bits stay as they are. One copy of the bits
    // fills the free places from four bits on.
    value <<= 8 - bits;
    return value | value >> bits;
}

void ReadBC7Ends(BitReader& reader, const BC7Mode& mode, BC7Ends& ends)
{
    // The block holds red of all ends, then green of all, and so on, hence the channel in the
    // outer loop. Without alpha bits nothing is read for alpha, and it stays at 255.
    const int count = mode.subsets * 2, channels = mode.alphabits ? 4 : 3;
    for (int channel = 0; channel < 4; ++channel)
        for (int i = 0; i < count; ++i)
            ends[i][channel] = channel < channels ? reader.Read(channel < 3 ? mode.colorbits : mode.alphabits) : 255;

    const int extra = mode.ownbits + mode.sharedbits;
    int bit = 0;
    for (int i = 0; i < count; ++i)
    {
        // An own bit is read for each end. A shared one is read at the first end of a pair and
        // kept for the second. In modes with neither, bit stays 0 and extra is 0, so the values
        // are just widened.
        if (mode.ownbits || (mode.sharedbits && i % 2 == 0)) bit = reader.Read(1);
        // The bit goes below the stored ones before widening: red 9 of four bits with bit 1 is 19
        // of five bits, which becomes 156.
        for (int channel = 0; channel < channels; ++channel)
            ends[i][channel] =
                Widen(ends[i][channel] << extra | bit, (channel < 3 ? mode.colorbits : mode.alphabits) + extra);
    }
}

/// A run of bits of one end's channel.
struct BC6HField
{
    // Ends 0 and 1 belong to the first subset, 2 and 3 to the second. "r0:9-0" becomes { 0, 0, 0,
    // 10 } and "g2:4" becomes { 2, 1, 4, 1 }.
    uint8_t end, channel, first, count;
};

struct BC6HMode
{
    int code;
    bool relative;    // the other ends are differences to the first
    bool partitioned; // into two subsets
    int bits;         // of the first end's channels
    // When the ends are relative, this is the width of the signed differences.
    int otherbits[3]; // of the other ends' red, green and blue
    // The constructor runs at compile time, so a layout with too many fields does not compile.
    std::array<BC6HField, 32> fields = {};
    int fieldcount = 0;

    /// The layout tells what follows the code: "r0:9-0" is red of end 0 from bit 0 to 9, "g2:4" one bit.
    consteval BC6HMode(int code, bool relative, bool partitioned, int bits, std::array<int, 3> otherbits,
                       const char* layout)
        : code(code), relative(relative), partitioned(partitioned),
          bits(bits), otherbits{ otherbits[0], otherbits[1], otherbits[2] }
    {
        while (*layout)
        {
            const int channel = *layout == 'r' ? 0 : *layout == 'g' ? 1 : 2, end = layout[1] - '0';
            int highest = 0;
            // Skips the letter, the digit of the end and the colon, then reads a number of one or
            // more digits.
            for (layout += 3; *layout >= '0' && *layout <= '9'; ++layout) highest = highest * 10 + *layout - '0';
            const bool range = *layout == '-';
            // Skips "-0", so a range has to go down to bit 0.
            if (range) layout += 2;
            if (*layout == ' ') ++layout;
            fields[fieldcount++] = { static_cast<uint8_t>(end), static_cast<uint8_t>(channel),
                                     static_cast<uint8_t>(range ? 0 : highest),
                                     static_cast<uint8_t>(range ? highest + 1 : 1) };
        }
    }
};

// clang-format off
constexpr BC6HMode BC6H_MODES[] = {
    { 0, true, true, 10, { 5, 5, 5 }, "g2:4 b2:4 b3:4 r0:9-0 g0:9-0 b0:9-0 r1:4-0 g3:4 g2:3-0 g1:4-0 b3:0 g3:3-0 b1:4-0 b3:1 b2:3-0 r2:4-0 b3:2 r3:4-0 b3:3" },
    { 1, true, true, 7, { 6, 6, 6 }, "g2:5 g3:4 g3:5 r0:6-0 b3:0 b3:1 b2:4 g0:6-0 b2:5 b3:2 g2:4 b0:6-0 b3:3 b3:5 b3:4 r1:5-0 g2:3-0 g1:5-0 g3:3-0 b1:5-0 b2:3-0 r2:5-0 r3:5-0" },
    { 2, true, true, 11, { 5, 4, 4 }, "r0:9-0 g0:9-0 b0:9-0 r1:4-0 r0:10 g2:3-0 g1:3-0 g0:10 b3:0 g3:3-0 b1:3-0 b0:10 b3:1 b2:3-0 r2:4-0 b3:2 r3:4-0 b3:3" },
    { 6, true, true, 11, { 4, 5, 4 }, "r0:9-0 g0:9-0 b0:9-0 r1:3-0 r0:10 g3:4 g2:3-0 g1:4-0 g0:10 g3:3-0 b1:3-0 b0:10 b3:1 b2:3-0 r2:3-0 b3:0 b3:2 r3:3-0 g2:4 b3:3" },
    { 10, true, true, 11, { 4, 4, 5 }, "r0:9-0 g0:9-0 b0:9-0 r1:3-0 r0:10 b2:4 g2:3-0 g1:3-0 g0:10 b3:0 g3:3-0 b1:4-0 b0:10 b2:3-0 r2:3-0 b3:1 b3:2 r3:3-0 b3:4 b3:3" },
    { 14, true, true, 9, { 5, 5, 5 }, "r0:8-0 b2:4 g0:8-0 g2:4 b0:8-0 b3:4 r1:4-0 g3:4 g2:3-0 g1:4-0 b3:0 g3:3-0 b1:4-0 b3:1 b2:3-0 r2:4-0 b3:2 r3:4-0 b3:3" },
    { 18, true, true, 8, { 6, 5, 5 }, "r0:7-0 g3:4 b2:4 g0:7-0 b3:2 g2:4 b0:7-0 b3:3 b3:4 r1:5-0 g2:3-0 g1:4-0 b3:0 g3:3-0 b1:4-0 b3:1 b2:3-0 r2:5-0 r3:5-0" },
    { 22, true, true, 8, { 5, 6, 5 }, "r0:7-0 b3:0 b2:4 g0:7-0 g2:5 g2:4 b0:7-0 g3:5 b3:4 r1:4-0 g3:4 g2:3-0 g1:5-0 g3:3-0 b1:4-0 b3:1 b2:3-0 r2:4-0 b3:2 r3:4-0 b3:3" },
    { 26, true, true, 8, { 5, 5, 6 }, "r0:7-0 b3:1 b2:4 g0:7-0 b2:5 g2:4 b0:7-0 b3:5 b3:4 r1:4-0 g3:4 g2:3-0 g1:4-0 b3:0 g3:3-0 b1:5-0 b2:3-0 r2:4-0 b3:2 r3:4-0 b3:3" },
    { 30, false, true, 6, { 6, 6, 6 }, "r0:5-0 g3:4 b3:0 b3:1 b2:4 g0:5-0 g2:5 b2:5 b3:2 g2:4 b0:5-0 g3:5 b3:3 b3:5 b3:4 r1:5-0 g2:3-0 g1:5-0 g3:3-0 b1:5-0 b2:3-0 r2:5-0 r3:5-0" },
    { 3, false, false, 10, { 10, 10, 10 }, "r0:9-0 g0:9-0 b0:9-0 r1:9-0 g1:9-0 b1:9-0" },
    { 7, true, false, 11, { 9, 9, 9 }, "r0:9-0 g0:9-0 b0:9-0 r1:8-0 r0:10 g1:8-0 g0:10 b1:8-0 b0:10" },
    { 11, true, false, 12, { 8, 8, 8 }, "r0:9-0 g0:9-0 b0:9-0 r1:7-0 r0:11 r0:10 g1:7-0 g0:11 g0:10 b1:7-0 b0:11 b0:10" },
    { 15, true, false, 16, { 4, 4, 4 }, "r0:9-0 g0:9-0 b0:9-0 r1:3-0 r0:15 r0:14 r0:13 r0:12 r0:11 r0:10 g1:3-0 g0:15 g0:14 g0:13 g0:12 g0:11 g0:10 b1:3-0 b0:15 b0:14 b0:13 b0:12 b0:11 b0:10" },
};
// clang-format on

using BC6HEnds = int[4][3];

// The sign bit moves to the top and is then copied down: five bits of 31 become -1, and 16 becomes
// -16. The way up is unsigned to avoid overflow.
int ExtendSign(int value, int bits)
{
    return static_cast<int>(static_cast<uint32_t>(value) << (32 - bits)) >> (32 - bits);
}

/// Spreads a channel over 16 bits; the largest value becomes the largest there.
int Unquantize(int value, int bits, bool issigned)
{
    if (issigned)
    {
        // The size is scaled without its sign, so that both directions stay symmetric. Of ten
        // bits, 256 becomes 16416, while 511 and also -512 reach the limit 0x7FFF in size.
        const int size = std::abs(value), largest = (1 << (bits - 1)) - 1;
        if (bits >= 16 || size == 0) return value;
        const int result = size >= largest ? 0x7FFF : ((size << 15) + 0x4000) >> (bits - 1);
        return value < 0 ? -result : result;
    }
    // Zero must stay exactly 0, as the formula would make 32 of it at ten bits. There 512 becomes
    // 32800.
    if (bits >= 15 || value == 0) return value;
    return value == (1 << bits) - 1 ? 0xFFFF : ((value << 16) + 0x8000) >> bits;
}

// Expects ends filled with zeros, because the fields are added bit by bit. It gathers the stored
// numbers, resolves the differences and finally scales all to 16 bits.
void ReadBC6HEnds(BitReader& reader, const BC6HMode& mode, bool issigned, BC6HEnds& ends)
{
    for (int i = 0; i < mode.fieldcount; ++i)
    {
        const BC6HField& field = mode.fields[i];
        // A channel may come in several pieces, for instance its low ten bits first and bit 10
        // much later.
        ends[field.end][field.channel] |= reader.Read(field.count) << field.first;
    }
    for (int end = 0; end < (mode.partitioned ? 4 : 2); ++end)
        for (int channel = 0; channel < 3; ++channel)
        {
            int& value = ends[end][channel];
            if (end > 0 && (mode.relative || issigned)) value = ExtendSign(value, mode.otherbits[channel]);
            // The sum wraps within the width of the first end: at ten bits, 1020 and a difference
            // of 5 give 1. In signed blocks the wrapped sum then needs its sign again.
            if (end > 0 && mode.relative) value = (ends[0][channel] + value) & ((1 << mode.bits) - 1);
            if (issigned) value = ExtendSign(value, mode.bits);
        }
    // Runs after the loop above, since the differences count from the stored value of end 0 and
    // not from the scaled one.
    for (auto& end : ends)
        for (int& value : end) value = Unquantize(value, mode.bits, issigned);
}

const BC6HMode* ReadBC6HMode(BitReader& reader)
{
    int code = reader.Read(2);
    // The codes 0 and 1 have just two bits; the others go on with three more. 2 followed by 1
    // makes 6. A code that the table lacks, such as 19, gives null.
    if (code >= 2) code |= reader.Read(3) << 2;
    const auto mode = std::ranges::find(BC6H_MODES, code, &BC6HMode::code);
    return mode == std::end(BC6H_MODES) ? nullptr : mode;
}

/// The bits of the half float that a mixed value stands for.
uint64_t ToHalf(int value, bool issigned)
{
    // The factor keeps the result finite: 65535 * 31 >> 6 is 0x7BFF, the largest finite half
    // float. The signed form reaches the same from 32767 and stores the sign apart in the highest
    // bit.
    if (!issigned) return value * 31 >> 6;
    return value < 0 ? (-value * 31 >> 5) | 0x8000 : value * 31 >> 5;
}

void DecodeHalfs(const uint8_t* block, uint64_t* texels, bool issigned)
{
    constexpr uint64_t black = 0x3C00ull << 48; // alpha 1
    BitReader reader(block);
    const BC6HMode* const mode = ReadBC6HMode(reader);
    // A block of unknown mode becomes opaque black instead of an error.
    if (!mode)
    {
        std::fill_n(texels, 16, black);
        return;
    }
    BC6HEnds ends = {};
    ReadBC6HEnds(reader, *mode, issigned, ends);
    // In BC6H the partition number follows the ends, so this read must come after ReadBC6HEnds.
    // Its five bits reach the first 32 partitions.
    const Partition partition(mode->partitioned ? 2 : 1, mode->partitioned ? reader.Read(5) : 0);
    const int bits = mode->partitioned ? 3 : 4;
    std::array<int, 16> indexes;
    partition.ReadIndexes(reader, bits, indexes);
    for (int i = 0; i < 16; ++i)
    {
        const int share = SHARES[bits][indexes[i]], subset = partition.GetSubset(i);
        texels[i] = black;
        for (int channel = 0; channel < 3; ++channel)
            texels[i] |= ToHalf(Mix(ends[subset * 2][channel], ends[subset * 2 + 1][channel], share), issigned)
                         << (16 * channel);
    }
}

}

void DecodeBC6H(const uint8_t* block, uint64_t* texels)
{
    DecodeHalfs(block, texels, false);
}

void DecodeBC6HSigned(const uint8_t* block, uint64_t* texels)
{
    DecodeHalfs(block, texels, true);
}

void DecodeBC7(const uint8_t* block, uint32_t* texels)
{
    // The mode is the number of zeros below the lowest set bit. A first byte of 0 has none, and
    // the count of 8 would lie beyond the table, so the block becomes transparent black.
    if (block[0] == 0)
    {
        std::fill_n(texels, 16, 0);
        return;
    }
    BitReader reader(block);
    const int number = std::countr_zero(block[0]);
    const BC7Mode& mode = BC7_MODES[number];
    // Skips the zeros and the set bit that ends them.
    reader.Read(number + 1);
    const Partition partition(mode.subsets, reader.Read(mode.partitionbits));
    const int rotation = reader.Read(mode.rotationbits);
    const bool exchanged = reader.Read(mode.selectorbits);
    BC7Ends ends;
    ReadBC7Ends(reader, mode, ends);

    // The alpha indexes stay unset in modes without their own, and the loop below then does not
    // look at them.
    std::array<int, 16> colorindexes, alphaindexes;
    partition.ReadIndexes(reader, mode.indexbits, colorindexes);
    if (mode.alphaindexbits) partition.ReadIndexes(reader, mode.alphaindexbits, alphaindexes);
    for (int i = 0; i < 16; ++i)
    {
        int colorshare = SHARES[mode.indexbits][colorindexes[i]], alphashare = colorshare;
        if (mode.alphaindexbits) alphashare = SHARES[mode.alphaindexbits][alphaindexes[i]];
        // Exchanging the shares comes after the lookup, because each index belongs to the table of
        // its own width. Colour then follows the second set of indexes and alpha the first.
        if (exchanged) std::swap(colorshare, alphashare);
        const int subset = partition.GetSubset(i);
        int color[4];
        for (int channel = 0; channel < 4; ++channel)
            color[channel] =
                Mix(ends[subset * 2][channel], ends[subset * 2 + 1][channel], channel < 3 ? colorshare : alphashare);
        // Rotation 1, 2 or 3 swaps alpha with red, green or blue. It must follow the mixing, as
        // the stored alpha has its own ends and share.
        if (rotation) std::swap(color[3], color[rotation - 1]);
        texels[i] = color[0] | color[1] << 8 | color[2] << 16 | color[3] << 24;
    }
}

}
