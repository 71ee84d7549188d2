#pragma once

#include <array>
#include <bit>
#include <cstdint>
#include <iosfwd>

/// Half floats: 16 bits with a sign, five bits of exponent and ten of mantissa (IEEE 754 binary16).
///
///     uint16_t packed = Corvane::FloatToHalf(0.5f);
///     float value = Corvane::HalfToFloat(packed);
namespace Corvane
{

extern const std::array<uint16_t, 512> HALF_EXPONENTS; // by a float's top nine bits; 0 sends it the long way
extern const std::array<uint32_t, 65536> HALF_FLOATS;  // the bits of every half's float

uint16_t FloatToUncommonHalf(uint32_t bits); // zeros, subnormals, infinities and NaNs

/// The nearest half; ties round away from zero. Zero loses its sign.
inline uint16_t FloatToHalf(float value)
{
    const auto bits = std::bit_cast<uint32_t>(value);
    if (const uint32_t exponent = HALF_EXPONENTS[bits >> 23])
        return static_cast<uint16_t>(exponent + (((bits & 0x7FFFFF) + 0x1000) >> 13));
    return FloatToUncommonHalf(bits);
}

/// Exact for every half.
inline float HalfToFloat(uint16_t half)
{
    return std::bit_cast<float>(HALF_FLOATS[half]);
}

/// A half that text streams show as its number.
struct half
{
    half() = default;
    explicit half(float value) : bits(FloatToHalf(value)) {}
    operator float() const { return HalfToFloat(bits); }

    uint16_t bits = 0;
};

std::ostream& operator<<(std::ostream& stream, half value);
std::istream& operator>>(std::istream& stream, half& value);

/// The bits as 0 and 1, the highest first, with blanks behind the sign and the exponent.
void PrintBits(std::ostream& stream, float value);
void PrintBits(std::ostream& stream, half value);
void PrintBits(char text[35], float value);
void PrintBits(char text[19], half value);

/// Ends the program when the conversion is broken. Runs before `main`.
void TestHalfConversion();

}
