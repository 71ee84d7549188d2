/*
 * Converts between UTF-8 and UTF-16 one character at a time. Broken input never fails: what cannot
 * be read becomes U+FFFD and the conversion goes on.
 */
#include "Platform/Linux/Utf.h"

namespace Corvane::Platform
{

namespace
{

constexpr char32_t REPLACEMENT = 0xFFFD;

bool IsHighSurrogate(char32_t unit)
{
    return unit >= 0xD800 && unit < 0xDC00;
}
bool IsSurrogate(char32_t unit)
{
    return unit >= 0xD800 && unit < 0xE000;
}

// Takes one character from the front; a byte that starts none is taken alone.
char32_t TakeCharacter(std::string_view& text)
{
    // The text must not be empty.
    const auto first = static_cast<unsigned char>(text[0]);
    // The other bytes go only once all of them have proved valid. For E2 82 41 this gives two
    // replacements and then "A".
    text.remove_prefix(1);
    if (first < 0x80) return first;
    const size_t extra = first >= 0xF0 ? 3 : first >= 0xE0 ? 2 : 1;
    if (first < 0xC2 || first > 0xF4 || text.size() < extra) return REPLACEMENT;
    // Keeps the payload of the first byte: 5, 4 or 3 bits for 1, 2 or 3 further bytes.
    char32_t character = first & (0x3F >> extra);
    for (size_t i = 0; i < extra; ++i)
    {
        if ((text[i] & 0xC0) != 0x80) return REPLACEMENT;
        character = character << 6 | (text[i] & 0x3F);
    }
    // Refuses characters written with more bytes than they need, such as E0 80 80 for 0.
    static constexpr char32_t smallest[] = { 0, 0x80, 0x800, 0x10000 };
    if (character < smallest[extra] || character > 0x10FFFF || IsSurrogate(character)) return REPLACEMENT;
    text.remove_prefix(extra);
    return character;
}

}

void AppendUtf8(std::string& text, char32_t character)
{
    if (character < 0x80)
    {
        text += static_cast<char>(character);
        return;
    }
    const int extra = character < 0x800 ? 1 : character < 0x10000 ? 2 : 3;
    static constexpr int lead[] = { 0, 0xC0, 0xE0, 0xF0 };
    // U+20AC has two further bytes and becomes E2 82 AC.
    text += static_cast<char>(lead[extra] | character >> (6 * extra));
    for (int shift = 6 * (extra - 1); shift >= 0; shift -= 6)
        text += static_cast<char>(0x80 | (character >> shift & 0x3F));
}

void AppendUtf16(std::u16string& text, char32_t character)
{
    if (character >= 0x10000)
    {
        // U+1F600 becomes D83D here and DE00 below.
        text += static_cast<char16_t>(0xD800 + ((character - 0x10000) >> 10));
        character = 0xDC00 + ((character - 0x10000) & 0x3FF);
    }
    text += static_cast<char16_t>(character);
}

std::string ToUtf8(Text text)
{
    std::string result;
    result.reserve(text.size());
    for (size_t i = 0; i < text.size(); ++i)
    {
        char32_t character = text[i];
        if (IsHighSurrogate(character) && i + 1 < text.size() && (text[i + 1] & 0xFC00) == 0xDC00)
            character = 0x10000 + ((character - 0xD800) << 10) + (text[++i] - 0xDC00);
        // A surrogate without its partner has no valid form in UTF-8.
        AppendUtf8(result, IsSurrogate(character) ? REPLACEMENT : character);
    }
    return result;
}

std::u16string ToUtf16(std::string_view text)
{
    std::u16string result;
    // Enough for any input, as no character takes more units in UTF-16 than bytes in UTF-8.
    result.reserve(text.size());
    while (!text.empty()) AppendUtf16(result, TakeCharacter(text));
    return result;
}

}
