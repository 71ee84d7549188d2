#pragma once

#include <cstdint>
#include <string_view>

namespace Hub
{

/// How many pixels a PNG, JPEG or GIF file claims to hold: those of its largest frame. 0 for any other file.
uint64_t CountPixels(std::string_view file);

}
