#pragma once

#include "Core/String.h"

namespace Corvane
{

/// Wide text in UTF-16: paths, captions, messages and names.
///
/// Every function counts 16-bit units. Narrow text is read as UTF-8 when it is valid UTF-8, else byte by byte:
///
///     WString name = "caf\xC3\xA9";               // four units
///     Print(u"Loading \"" + name + u"\"");
class WString : public Object, public std::u16string
{
public:
    WString() = default;
    WString(const std::u16string& text) : std::u16string(text) {}
    WString(std::u16string&& text) noexcept : std::u16string(std::move(text)) {}
    WString(std::u16string_view text) : std::u16string(text) {}
    WString(const char16_t* text) : std::u16string(text ? text : u"") {}
    WString(const std::string& text);
    WString(std::string_view text);
    WString(const char* text);
    template<std::same_as<bool> T>
    WString(T value) : std::u16string(value ? u"True" : u"False") {}
    WString(char character);
    WString(unsigned char value); ///< the number
    WString(short value);
    WString(unsigned short value);
    WString(int value);
    WString(unsigned int value);
    WString(long value);
    WString(unsigned long value);
    WString(long long value);
    WString(unsigned long long value);
    WString(float value);
    WString(double value);
    explicit WString(const nlohmann::json& value); ///< an array is read as a list of units

    WString(const WString&) = default;
    WString(WString&&) noexcept = default;
    WString& operator=(const WString&) = default;
    WString& operator=(WString&&) noexcept = default;
    WString& operator=(const std::u16string& text);
    WString& operator=(const char16_t* text);
    WString& operator=(const std::string& text);
    WString& operator=(const char* text);

    String ToUtf8() const;
    String ToLatin1() const; ///< one byte for each unit, "?" above 255

    WString& operator+=(const WString& text);
    WString& operator+=(const std::u16string& text);
    WString& operator+=(const char16_t* text);
    WString& operator+=(const std::string& text);
    WString& operator+=(const char* text);

    int GetSize() const { return static_cast<int>(size()); }

    int Find(const WString& text, int start = 0) const;
    WString Left(int count) const;
    WString Right(int count) const;
    WString Mid(int start, int count) const;
    WString Lower() const;
    WString Upper() const;
    WString Trim() const;
    WString Replace(const WString& find, const WString& with) const;
    std::vector<WString> Split(const WString& separator) const;
    bool StartsWith(const WString& prefix) const;

    /// Wildcard match with "*" and "?". Whichever side holds the "*" is the pattern; without one it is this text.
    bool Match(const WString& other) const;

    int ToInt() const;
    double ToFloat() const;
    WString Xor(const WString& key) const;
    void Wipe();
};

WString operator+(WString left, const WString& right);
WString operator+(WString left, std::u16string right);
WString operator+(std::u16string left, const WString& right);
WString operator+(WString left, const std::string& right);
WString operator+(WString left, const char* right);
WString operator+(WString left, const char16_t* right);
WString operator+(const std::string& left, const WString& right);
WString operator+(const char* left, const WString& right);
WString operator+(const char16_t* left, const WString& right);

bool operator==(const WString& left, const std::string& right);
bool operator==(const WString& left, const char* right);

}

template<>
struct std::hash<Corvane::WString>
{
    size_t operator()(const Corvane::WString& text) const noexcept { return std::hash<std::u16string_view>()(text); }
};
