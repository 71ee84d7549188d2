#pragma once

#include <cstdint>
#include <string>

namespace Corvane
{

std::string Base64Encode(const void* bytes, uint32_t length);

/// Reading ends at the first character that is no base64 text; padding may be missing.
std::string Base64Decode(const std::string& text);

}
