/*
 * Rewrites a PSD file so that its picture stands unpacked behind the header and the palette.
 * `UnpackPsd` cuts the file from front to back with a `Cutter`, checks the header's numbers, and
 * then copies all rows at once or expands them one by one with `UnpackRow`. Each cut is checked
 * against what is left, so a file that ends early throws.
 */
#include "Loaders/PsdFile.h"

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <stdexcept>

namespace Corvane
{

namespace
{

/// Takes a file apart. Numbers begin with the highest byte.
struct Cutter
{
    std::string_view rest;

    std::string_view Take(uint64_t size)
    {
        if (size > rest.size()) throw std::runtime_error("The image is cut off.");
        const std::string_view taken = rest.substr(0, size);
        rest.remove_prefix(size);
        return taken;
    }

    uint32_t TakeNumber(int size)
    {
        uint32_t number = 0;
        // The cast keeps bytes from 0x80 on from being extended with their sign. The bytes 1 and
        // 44 give 300.
        for (const char byte : Take(size)) number = number << 8 | static_cast<uint8_t>(byte);
        return number;
    }

    std::string_view TakeSection() { return Take(TakeNumber(4)); }
};

/// Parts of a packed row begin with a number: how many bytes follow, or below 0 how often the next one is repeated.
void UnpackRow(std::string_view packed, char* row, size_t size)
{
    while (packed.size() > 1 && size > 0)
    {
        const int number = static_cast<int8_t>(packed[0]);
        packed.remove_prefix(1);
        if (number == -128) continue;
        // A 2 copies three bytes and a -2 repeats one three times, but never more than the row
        // still has room for.
        const size_t count = std::min<size_t>(size, number < 0 ? 1 - number : number + 1);
        // When the packed bytes run out early, the rest of the row keeps the zeros that the result
        // was created with.
        const size_t given = number < 0 ? 1 : std::min(count, packed.size());
        if (number < 0)
            std::memset(row, packed[0], count);
        else
            std::memcpy(row, packed.data(), given);
        packed.remove_prefix(given);
        row += count;
        size -= count;
    }
}

}

std::string UnpackPsd(std::string_view file)
{
    constexpr uint32_t largestside = 30000, mostchannels = 56, indexed = 2, palettesize = 768, densest = 64;
    // The section of notes with just the count of the palette's colours: without it FreeImage takes none of them.
    constexpr std::string_view notes("\0\0\0\0168BIM\4\26\0\0\0\0\0\2\1\0", 18);
    Cutter cutter = { file };
    const std::string_view header = cutter.Take(26);
    Cutter numbers = { header.substr(12) };
    // The height stands before the width in the header, so the order of these reads matters.
    const uint32_t channels = numbers.TakeNumber(2), height = numbers.TakeNumber(4), width = numbers.TakeNumber(4);
    const uint32_t bits = numbers.TakeNumber(2), mode = numbers.TakeNumber(2);
    const std::string_view colors = cutter.TakeSection();
    cutter.TakeSection(); // notes on the picture
    cutter.TakeSection(); // layers
    const uint32_t packed = cutter.TakeNumber(2);

    const bool known = header.starts_with(std::string_view("8BPS\0\1", 6)) && packed < 2 &&
                       (bits == 1 || bits == 8 || bits == 16 || bits == 32) &&
                       (mode != indexed || colors.size() == palettesize);
    // Rows are rounded up to whole bytes: 10 pixels of 1 bit take 2. The product of both numbers
    // is formed only after the limits below have passed, and then fits into 64 bits.
    const uint64_t rowsize = (uint64_t(width) * bits + 7) / 8, rows = uint64_t(height) * channels;
    if (!known || width > largestside || height > largestside || channels > mostchannels ||
        rowsize * rows > file.size() * densest)
        throw std::runtime_error("The image is damaged.");

    // The 4 is the length field in front of the colours.
    const uint64_t head = header.size() + 4 + colors.size();
    const uint64_t start = head + notes.size() + 6; // behind no layers and "not packed"
    std::string result(start + rowsize * rows, '\0');
    std::memcpy(result.data(), file.data(), head);
    std::memcpy(result.data() + head, notes.data(), notes.size());
    if (!packed)
    {
        std::memcpy(result.data() + start, cutter.Take(rowsize * rows).data(), rowsize * rows);
        return result;
    }
    // The packed sizes of all rows, two bytes each, stand together in front of the first row.
    Cutter sizes = { cutter.Take(rows * 2) };
    for (uint64_t row = 0; row < rows; ++row)
        UnpackRow(cutter.Take(sizes.TakeNumber(2)), result.data() + start + row * rowsize, rowsize);
    return result;
}

}
