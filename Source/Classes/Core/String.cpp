#include "Core/String.h"

#include "Core/TextFunctions.h"

#include <nlohmann/json.hpp>

#include <algorithm>
#include <charconv>
#include <clocale>
#include <cstdlib>
#include <limits>

namespace Corvane
{

namespace
{

template<class T>
std::string Decimal(T value)
{
    char text[24];
    return std::string(text, std::to_chars(text, text + sizeof text, value).ptr);
}

std::string General(double value)
{
    char text[32];
    return std::string(text, std::to_chars(text, text + sizeof text, value, std::chars_format::general, 6).ptr);
}

bool IsBlank(char character)
{
    return character == ' ' || (character >= '\t' && character <= '\r');
}

bool IsDigit(char character)
{
    return character >= '0' && character <= '9';
}

std::string JsonText(const nlohmann::json& value)
{
    switch (value.type())
    {
    case nlohmann::json::value_t::string: return value.get_ref<const std::string&>();
    case nlohmann::json::value_t::number_float: return General(value.get<double>());
    case nlohmann::json::value_t::number_unsigned: return Decimal(value.get<uint64_t>());
    case nlohmann::json::value_t::number_integer: return Decimal(value.get<int64_t>());
    default: return {};
    }
}

/// How many bytes follow a lead byte; -1 when the byte leads nothing.
int ContinuationBytes(unsigned char lead)
{
    if (lead < 0x80) return 0;
    if (lead >= 0xC0 && lead < 0xE0) return 1;
    if (lead >= 0xE0 && lead < 0xF0) return 2;
    if (lead >= 0xF0 && lead < 0xF8) return 3;
    return -1;
}

}

String::String(short value) : std::string(Decimal(value)) {}
String::String(unsigned short value) : std::string(Decimal(value)) {}
String::String(int value) : std::string(Decimal(value)) {}
String::String(unsigned int value) : std::string(Decimal(value)) {}
String::String(long value) : std::string(Decimal(value)) {}
String::String(unsigned long value) : std::string(Decimal(value)) {}
String::String(long long value) : std::string(Decimal(value)) {}
String::String(unsigned long long value) : std::string(Decimal(value)) {}
String::String(float value) : std::string(General(value)) {}
String::String(double value) : std::string(General(value)) {}
String::String(const nlohmann::json& value) : std::string(JsonText(value)) {}

String& String::operator=(const std::string& text)
{
    std::string::operator=(text);
    return *this;
}

String& String::operator=(const char* text)
{
    std::string::operator=(text ? text : "");
    return *this;
}

int String::Find(const std::string& text, int start) const
{
    return Text::Find<char>(*this, text, start);
}

String String::Left(int count) const
{
    return Text::Mid<char>(*this, 0, count);
}

String String::Right(int count) const
{
    return Text::Right<char>(*this, count);
}

String String::Mid(int start, int count) const
{
    return Text::Mid<char>(*this, start, count);
}

String String::Lower() const
{
    return Text::Lower<char>(*this);
}

String String::Upper() const
{
    return Text::Upper<char>(*this);
}

String String::Trim() const
{
    return Text::Trim<char>(*this, IsBlank);
}

String String::Replace(const std::string& find, const std::string& with) const
{
    return Text::Replace<char>(*this, find, with);
}

std::vector<String> String::Split(const std::string& separator) const
{
    return Text::Split<String, char>(*this, separator);
}

bool String::StartsWith(const std::string& prefix) const
{
    return starts_with(prefix);
}

int String::ToInt() const
{
    const char* character = c_str();
    while (IsBlank(*character)) ++character;
    const bool negative = *character == '-';
    if (negative || *character == '+') ++character;
    constexpr int64_t limit = int64_t(std::numeric_limits<int>::max()) + 1;
    int64_t number = 0;
    for (; IsDigit(*character); ++character) number = std::min(limit, number * 10 + (*character - '0'));
    return static_cast<int>(negative ? -number : std::min(number, limit - 1));
}

double String::ToFloat() const
{
    static const locale_t neutral = newlocale(LC_ALL_MASK, "C", nullptr); // a full stop is the decimal mark
    const char* character = c_str();
    while (IsBlank(*character)) ++character;
    const char* digits = character + (*character == '-' || *character == '+');
    const bool isdecimal = IsDigit(*digits) || (*digits == '.' && IsDigit(digits[1])); // neither "inf" nor "nan"
    const bool ishexadecimal = *digits == '0' && (digits[1] == 'x' || digits[1] == 'X');
    return isdecimal && !ishexadecimal ? strtod_l(character, nullptr, neutral) : 0;
}

String String::Xor(const std::string& key) const
{
    return Text::Xor<char>(*this, key);
}

void String::Xor(const std::string& key, String& out) const
{
    out = Text::Xor<char>(*this, key);
}

void String::Wipe()
{
    Text::Wipe<char>(*this);
}

bool String::IsUtf8() const
{
    const auto bytes = reinterpret_cast<const unsigned char*>(data());
    const size_t length = size();
    for (size_t i = 0; i < length; ++i)
    {
        const unsigned char lead = bytes[i];
        const int more = ContinuationBytes(lead);
        if (more < 0 || i + static_cast<size_t>(more) >= length) return false;
        if (lead == 0xED && (bytes[i + 1] & 0x20)) return false; // half of a surrogate pair
        for (int k = 0; k < more; ++k)
            if ((bytes[++i] & 0xC0) != 0x80) return false;
    }
    return true;
}

String operator+(String left, std::string right)
{
    left.append(right);
    return left;
}

String operator+(String left, const String& right)
{
    left.append(right);
    return left;
}

String operator+(String left, const char* right)
{
    left.append(right ? right : "");
    return left;
}

String operator+(const char* left, const String& right)
{
    return String(left) + right;
}

uint64_t Dec(const String& text)
{
    uint64_t value = 0;
    for (const char character : text)
    {
        value <<= 4; // any other character keeps its place
        if (IsDigit(character))
            value |= static_cast<uint64_t>(character - '0');
        else if (character >= 'a' && character <= 'f')
            value |= static_cast<uint64_t>(character - 'a' + 10);
        else if (character >= 'A' && character <= 'F')
            value |= static_cast<uint64_t>(character - 'A' + 10);
    }
    return value;
}

String Hex(uint64_t value)
{
    char digits[16];
    return "0x" + std::string(digits, std::to_chars(digits, digits + sizeof digits, value, 16).ptr);
}

}
