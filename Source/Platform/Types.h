#pragma once

#include <cstdint>
#include <string_view>

namespace Corvane::Platform
{

using Id = std::uint64_t; // a window or a monitor; 0 is none
using Text = std::u16string_view;

struct Point
{
    int x = 0, y = 0;

    bool operator==(const Point&) const = default;
};

struct Rect
{
    int x = 0, y = 0, width = 0, height = 0;

    bool operator==(const Rect&) const = default;
};

struct Color
{
    std::uint8_t r = 0, g = 0, b = 0, a = 255;

    bool operator==(const Color&) const = default;
};

}
