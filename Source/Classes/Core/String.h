#pragma once

#include "Core/Object.h"

#include <nlohmann/json_fwd.hpp>

#include <concepts>
#include <string>
#include <string_view>
#include <vector>

namespace quillmere
{
class table;
class tablekey;
}

namespace Corvane
{

/// Narrow text: bytes that by convention hold UTF-8.
///
/// Positions and lengths count bytes; -1 means "not found". Text functions return a new text and leave this one alone,
/// except `Wipe` and the `Xor` with an output.
class String : public Object, public std::string
{
public:
    String() = default;
    String(const std::string& text) : std::string(text) {}
    String(std::string&& text) noexcept : std::string(std::move(text)) {}
    String(std::string_view text) : std::string(text) {}
    String(const char* text) : std::string(text ? text : "") {}
    template<std::same_as<bool> T> // no pointer may pass as a boolean
    String(T value) : std::string(value ? "True" : "False") {}
    String(char character) : std::string(1, character) {}
    String(unsigned char character) : std::string(1, static_cast<char>(character)) {}
    String(short value);
    String(unsigned short value);
    String(int value);
    String(unsigned int value);
    String(long value);
    String(unsigned long value);
    String(long long value);
    String(unsigned long long value);
    String(float value);
    String(double value); ///< six significant digits, trailing zeros dropped
    explicit String(const nlohmann::json& value);
    template<class T>
        requires std::same_as<T, quillmere::table> || std::same_as<T, quillmere::tablekey>
    explicit String(const T& value) : std::string(value.ToString()) {}

    String(const String&) = default;
    String(String&&) noexcept = default;
    String& operator=(const String&) = default;
    String& operator=(String&&) noexcept = default;
    String& operator=(const std::string& text);
    String& operator=(const char* text);

    int GetSize() const { return static_cast<int>(size()); }

    int Find(const std::string& text, int start = 0) const;
    String Left(int count) const;
    String Right(int count) const;
    String Mid(int start, int count) const;
    String Lower() const; ///< A to Z only
    String Upper() const;
    String Trim() const;
    String Replace(const std::string& find, const std::string& with) const;

    /// An empty separator splits at white space.
    std::vector<String> Split(const std::string& separator) const;
    bool StartsWith(const std::string& prefix) const;

    int ToInt() const;
    double ToFloat() const;

    String Xor(const std::string& key) const;
    void Xor(const std::string& key, String& out) const;

    /// Overwrites the storage with zeros, then empties the text: for passwords and keys.
    void Wipe();

    bool IsUtf8() const;
};

String operator+(String left, std::string right);
String operator+(String left, const String& right);
String operator+(String left, const char* right);
String operator+(const char* left, const String& right);

uint64_t Dec(const String& text); ///< value of a hexadecimal text
String Hex(uint64_t value);       ///< "0x" and lower-case digits

}
