#include "Client/PictureSize.h"

#include <algorithm>

namespace Hub
{

namespace
{

/// What lies behind the end is 0.
uint64_t GetByte(std::string_view file, size_t place)
{
    return place < file.size() ? static_cast<uint8_t>(file[place]) : 0;
}

uint64_t GetBigEndian(std::string_view file, size_t place, int bytes)
{
    uint64_t number = 0;
    for (int i = 0; i < bytes; ++i) number = number << 8 | GetByte(file, place + i);
    return number;
}

uint64_t CountJpegPixels(std::string_view file)
{
    constexpr uint64_t FRAME = 0xC0, RESTART = 0xD0, SCAN = 0xDA, COMMENT = 0xFE; // the markers' order
    uint64_t most = 1;
    for (size_t place = file.find('\xFF'); place != file.npos; place = file.find('\xFF', place))
    {
        const uint64_t marker = GetByte(file, ++place);
        if (marker < FRAME || marker > COMMENT || (marker >= RESTART && marker < SCAN)) continue;
        const bool isframe = marker < RESTART && (marker == FRAME || marker % 4 != 0);
        if (isframe) most = std::max(most, GetBigEndian(file, place + 4, 2) * GetBigEndian(file, place + 6, 2));
        place += 1 + GetBigEndian(file, place + 1, 2);
    }
    return most;
}

uint64_t CountGifPixels(std::string_view file)
{
    constexpr uint64_t EXTENSION = 0x21, FRAME = 0x2C;
    const auto getarea = [&](size_t place)
    {
        return (GetByte(file, place) | GetByte(file, place + 1) << 8) *
               (GetByte(file, place + 2) | GetByte(file, place + 3) << 8);
    };
    const auto skippalette = [&](size_t place)
    {
        const uint64_t flags = GetByte(file, place);
        return flags & 0x80 ? size_t(6) << (flags & 7) : 0;
    };
    uint64_t most = std::max<uint64_t>(getarea(6), 1);
    for (size_t place = 13 + skippalette(10);; ++place)
    {
        const uint64_t kind = GetByte(file, place);
        if (kind != EXTENSION && kind != FRAME) return most;
        if (kind == FRAME) most = std::max(most, getarea(place + 5));
        place += kind == FRAME ? 11 + skippalette(place + 9) : 2;
        while (const uint64_t length = GetByte(file, place)) place += 1 + length;
    }
}

}

uint64_t CountPixels(std::string_view file)
{
    if (file.starts_with("\x89PNG"))
        return std::max<uint64_t>(GetBigEndian(file, 16, 4) * GetBigEndian(file, 20, 4), 1);
    if (file.starts_with("\xFF\xD8\xFF")) return CountJpegPixels(file);
    return file.starts_with("GIF8") ? CountGifPixels(file) : 0;
}

}
