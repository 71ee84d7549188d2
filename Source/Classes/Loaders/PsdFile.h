#pragma once

#include <string>
#include <string_view>

namespace Corvane
{

/// The PSD file with nothing but its whole picture, no longer packed: FreeImage believes whatever stands in a packed
/// one and writes beyond its memory. Throws std::runtime_error when the file is damaged.
std::string UnpackPsd(std::string_view file);

}
