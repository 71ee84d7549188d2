#pragma once

#include "Platform/Types.h"

#include <string>

namespace Corvane::Platform
{

// What is no valid text in one form becomes U+FFFD in the other.
std::string ToUtf8(Text text);
std::u16string ToUtf16(std::string_view text);

void AppendUtf8(std::string& text, char32_t character);
void AppendUtf16(std::u16string& text, char32_t character);

}
