/*
 * Converts bytes to base64 text and back, three bytes to four characters of six bits each. The
 * decoding table is computed from the alphabet at compile time, so both directions agree.
 */
#include "Core/Base64.h"

#include <algorithm>
#include <array>
#include <string_view>

namespace Corvane
{

namespace
{

constexpr std::string_view ALPHABET = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";

constexpr std::array<int8_t, 256> MakeValues()
{
    std::array<int8_t, 256> values;
    // Characters outside the alphabet keep -1, the padding sign among them, and that is what stops
    // the decoder.
    values.fill(-1);
    for (size_t i = 0; i < ALPHABET.size(); ++i)
        values[static_cast<unsigned char>(ALPHABET[i])] = static_cast<int8_t>(i);
    return values;
}

constexpr auto VALUES = MakeValues();

}

std::string Base64Encode(const void* bytes, uint32_t length)
{
    const auto source = static_cast<const unsigned char*>(bytes);
    std::string text;
    text.reserve((static_cast<size_t>(length) + 2) / 3 * 4);
    for (size_t i = 0; i < length; i += 3)
    {
        const size_t count = std::min<size_t>(3, length - i);
        uint32_t group = 0;
        for (size_t k = 0; k < 3; ++k) group = group << 8 | (k < count ? source[i + k] : 0);
        // A group of n bytes fills n + 1 characters and pads the rest. The single byte 77 gives 19
        // and 16, so the text is TQ==.
        for (size_t k = 0; k < 4; ++k) text += k <= count ? ALPHABET[group >> (18 - 6 * k) & 63] : '=';
    }
    return text;
}

std::string Base64Decode(const std::string& text)
{
    std::string bytes;
    bytes.reserve(text.size() / 4 * 3 + 2);
    uint32_t group = 0;
    int bits = 0;
    for (const unsigned char character : text)
    {
        if (VALUES[character] < 0) break;
        group = group << 6 | static_cast<uint32_t>(VALUES[character]);
        bits += 6;
        if (bits < 8) continue;
        // The bits left over wait for the next character; at the end, fewer than 8 are dropped. TQ
        // holds 12 bits, yields 77 and leaves 4.
        bits -= 8;
        bytes += static_cast<char>(group >> bits);
    }
    return bytes;
}

}
