/*
 * Converts between narrow text and UTF-16 and supplies the operations of the wide string. Narrow
 * input of constructors, assignments and appends passes through Widen, numbers are first formatted
 * by String, and JSON enters through JsonText. On the way out ToUtf8 joins surrogate pairs again,
 * while ToLatin1 replaces what does not fit. Searching, slicing and case changes are left to the
 * Text templates, instantiated for 16-bit units, so positions and counts never refer to whole
 * characters.
 */
#include "Core/WString.h"

#include "Core/TextFunctions.h"

#include <nlohmann/json.hpp>

#include <algorithm>

namespace Corvane
{

namespace
{

constexpr char32_t REPLACEMENT = 0xFFFD;

bool IsHighSurrogate(char32_t unit)
{
    return unit >= 0xD800 && unit < 0xDC00;
}

bool IsLowSurrogate(char32_t unit)
{
    return unit >= 0xDC00 && unit < 0xE000;
}

// Codes from 0x10000 up become a surrogate pair. 0xD7C0 is 0xD800 less 0x40, which takes off the
// 0x10000 in the same addition: 0x1F600 gives 0xD7C0 + 0x7D = 0xD83D, then 0xDC00 | 0x200 =
// 0xDE00.
void AppendUtf16(std::u16string& text, char32_t code)
{
    // A four-byte sequence has room for 21 bits, up to 0x1FFFFF, which is more than a surrogate
    // pair can express.
    if (code > 0x10FFFF) code = REPLACEMENT;
    if (code < 0x10000)
    {
        text += static_cast<char16_t>(code);
        return;
    }
    text += static_cast<char16_t>(0xD7C0 + (code >> 10));
    text += static_cast<char16_t>(0xDC00 | (code & 0x3FF));
}

void AppendUtf8(std::string& text, char32_t code)
{
    if (code < 0x80)
    {
        text += static_cast<char>(code);
        return;
    }
    // The number of bytes after the lead, which also selects the lead's marker bits. For 0x20AC it
    // is 2: the lead is 0xE0 | 0x2 = 0xE2, and the loop adds 0x82 and 0xAC.
    const int more = code < 0x800 ? 1 : code < 0x10000 ? 2 : 3;
    constexpr unsigned char leads[] = { 0, 0xC0, 0xE0, 0xF0 };
    text += static_cast<char>(leads[more] | code >> 6 * more);
    for (int shift = 6 * (more - 1); shift >= 0; shift -= 6) text += static_cast<char>(0x80 | (code >> shift & 0x3F));
}

/// Reads bytes as UTF-8 when they are valid, else one unit a byte.
std::u16string Widen(const std::string& bytes)
{
    std::u16string text;
    text.reserve(bytes.size());
    // Decided once for the whole text, so a single bad sequence makes every byte a unit of its
    // own. The loop below relies on this check: it reads the bytes after a lead without testing
    // for the end.
    const bool utf8 = String(bytes).IsUtf8();
    for (size_t i = 0; i < bytes.size();)
    {
        // Where char is signed, bytes from 0x80 up would be negative and pass for ASCII without
        // this cast.
        const auto lead = static_cast<unsigned char>(bytes[i++]);
        if (lead < 0x80 || !utf8)
        {
            text += lead;
            continue;
        }
        const int more = lead < 0xE0 ? 1 : lead < 0xF0 ? 2 : 3;
        // The shifted mask leaves 5, 4 or 3 payload bits of the lead. For C3 A9 that is 3, and 3
        // << 6 | 0x29 gives 0xE9.
        char32_t code = lead & (0x3F >> more);
        for (int k = 0; k < more; ++k) code = code << 6 | (bytes[i++] & 0x3F);
        AppendUtf16(text, code);
    }
    return text;
}

std::u16string JsonText(const nlohmann::json& value)
{
    if (!value.is_array()) return Widen(String(value));
    std::u16string text;
    for (const auto& unit : value)
    {
        // One element that is not an unsigned number voids the whole text, not just its own unit.
        if (!unit.is_number_unsigned()) return {};
        text += static_cast<char16_t>(unit.get<uint64_t>());
    }
    return text;
}

// Tells Trim what to cut: ASCII space and tab to carriage return, and beyond ASCII also such
// spaces as U+00A0 and U+3000.
bool IsBlank(char16_t unit)
{
    if (unit < 0x80) return unit == ' ' || (unit >= '\t' && unit <= '\r');
    if (unit >= 0x2000 && unit <= 0x200A) return true;
    return std::u16string_view(u"\u0085\u00A0\u1680\u2028\u2029\u202F\u205F\u3000").find(unit) !=
           std::u16string_view::npos;
}

}

WString::WString(const std::string& text) : std::u16string(Widen(text)) {}
WString::WString(std::string_view text) : std::u16string(Widen(std::string(text))) {}
WString::WString(const char* text) : std::u16string(Widen(text ? text : "")) {}
// Taken as one unit without UTF-8 decoding. The cast keeps a byte such as 0xE9 from being
// sign-extended to 0xFFE9.
WString::WString(char character) : std::u16string(1, static_cast<unsigned char>(character)) {}
WString::WString(unsigned char value) : WString(static_cast<int>(value)) {}
WString::WString(short value) : WString(String(value)) {}
WString::WString(unsigned short value) : WString(String(value)) {}
WString::WString(int value) : WString(String(value)) {}
WString::WString(unsigned int value) : WString(String(value)) {}
WString::WString(long value) : WString(String(value)) {}
WString::WString(unsigned long value) : WString(String(value)) {}
WString::WString(long long value) : WString(String(value)) {}
WString::WString(unsigned long long value) : WString(String(value)) {}
WString::WString(float value) : WString(String(value)) {}
WString::WString(double value) : WString(String(value)) {}
WString::WString(const nlohmann::json& value) : std::u16string(JsonText(value)) {}

WString& WString::operator=(const std::u16string& text)
{
    std::u16string::operator=(text);
    return *this;
}

WString& WString::operator=(const char16_t* text)
{
    std::u16string::operator=(text ? text : u"");
    return *this;
}

WString& WString::operator=(const std::string& text)
{
    std::u16string::operator=(Widen(text));
    return *this;
}

WString& WString::operator=(const char* text)
{
    std::u16string::operator=(Widen(text ? text : ""));
    return *this;
}

// Text that Widen took byte by byte does not get its old bytes back: a lone 0xE9 returns as C3 A9.
String WString::ToUtf8() const
{
    std::string text;
    text.reserve(size());
    for (size_t i = 0; i < size(); ++i)
    {
        char32_t code = (*this)[i];
        // A high half counts only with a low half right after it, which the ++i then consumes:
        // D83D DE00 gives 0x10000 + 0xF600 = 0x1F600. A half without its partner becomes U+FFFD,
        // so the output never holds an encoded surrogate.
        if (IsHighSurrogate(code) && i + 1 < size() && IsLowSurrogate((*this)[i + 1]))
            code = 0x10000 + ((code & 0x3FF) << 10 | ((*this)[++i] & 0x3FF));
        else if (IsHighSurrogate(code) || IsLowSurrogate(code))
            code = REPLACEMENT;
        AppendUtf8(text, code);
    }
    return text;
}

String WString::ToLatin1() const
{
    std::string text;
    text.reserve(size());
    for (const char16_t unit : *this) text += unit < 256 ? static_cast<char>(unit) : '?';
    return text;
}

WString& WString::operator+=(const WString& text)
{
    append(text);
    return *this;
}

WString& WString::operator+=(const std::u16string& text)
{
    append(text);
    return *this;
}

WString& WString::operator+=(const char16_t* text)
{
    if (text) append(text);
    return *this;
}

WString& WString::operator+=(const std::string& text)
{
    append(Widen(text));
    return *this;
}

WString& WString::operator+=(const char* text)
{
    append(Widen(text ? text : ""));
    return *this;
}

int WString::Find(const WString& text, int start) const
{
    return Text::Find<char16_t>(*this, text, start);
}

WString WString::Left(int count) const
{
    return Text::Mid<char16_t>(*this, 0, count);
}

WString WString::Right(int count) const
{
    return Text::Right<char16_t>(*this, count);
}

WString WString::Mid(int start, int count) const
{
    return Text::Mid<char16_t>(*this, start, count);
}

WString WString::Lower() const
{
    return Text::Lower<char16_t>(*this);
}

WString WString::Upper() const
{
    return Text::Upper<char16_t>(*this);
}

WString WString::Trim() const
{
    return Text::Trim<char16_t>(*this, IsBlank);
}

WString WString::Replace(const WString& find, const WString& with) const
{
    return Text::Replace<char16_t>(*this, find, with);
}

std::vector<WString> WString::Split(const WString& separator) const
{
    return Text::Split<WString, char16_t>(*this, separator);
}

bool WString::StartsWith(const WString& prefix) const
{
    return starts_with(static_cast<const std::u16string&>(prefix));
}

bool WString::Match(const WString& other) const
{
    const bool pattern = other.find(u'*') != npos;
    // A "?" alone in the other text does not make it the pattern, and when both sides hold "*" the
    // other one is.
    return pattern ? Text::Match<char16_t>(other, *this, true) : Text::Match<char16_t>(*this, other, true);
}

int WString::ToInt() const
{
    // Units above 255 reach the parser as "?", so a full-width digit does not count as a digit.
    return ToLatin1().ToInt();
}

double WString::ToFloat() const
{
    return ToLatin1().ToFloat();
}

WString WString::Xor(const WString& key) const
{
    return Text::Xor<char16_t>(*this, key);
}

void WString::Wipe()
{
    Text::Wipe<char16_t>(*this);
}

WString operator+(WString left, const WString& right)
{
    // The compound operator returns an lvalue reference, which would be copied on return; the move
    // hands over the buffer of the by-value operand.
    return std::move(left += right);
}

WString operator+(WString left, std::u16string right)
{
    return std::move(left += right);
}

WString operator+(std::u16string left, const WString& right)
{
    return std::move(left.append(right));
}

WString operator+(WString left, const std::string& right)
{
    return std::move(left += right);
}

WString operator+(WString left, const char* right)
{
    return std::move(left += right);
}

WString operator+(WString left, const char16_t* right)
{
    return std::move(left += right);
}

WString operator+(const std::string& left, const WString& right)
{
    return std::move(WString(left) += right);
}

WString operator+(const char* left, const WString& right)
{
    return std::move(WString(left) += right);
}

WString operator+(const char16_t* left, const WString& right)
{
    return std::move(WString(left) += right);
}

bool operator==(const WString& left, const std::string& right)
{
    // The narrow side is widened first, so the two bytes C3 A9 equal the single unit 0x00E9.
    return left == WString(right);
}

bool operator==(const WString& left, const char* right)
{
    return left == WString(right);
}

}
