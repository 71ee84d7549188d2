/*
 * Converts between 32-bit floats and 16-bit halves through two tables that are built at compile
 * time. The inline functions of the header look up ordinary values there; floats whose table entry
 * is 0 come to FloatToUncommonHalf, which rounds, flushes or overflows them by hand. A self-test
 * runs during static initialization and aborts the program when a round trip fails.
 */
#include "PluginSDK/half.h"

#include <cmath>
#include <cstdlib>
#include <iostream>

namespace Corvane
{

namespace
{

constexpr std::array<uint16_t, 512> MakeExponents()
{
    std::array<uint16_t, 512> table{};
    // The exponent biases differ by 127 - 15 = 112, so 1.0f with exponent 127 gets 15 << 10 =
    // 0x3C00. Exponent 142 would still fit as 30, but rounding up from there can reach infinity,
    // so it stays 0 and goes the long way.
    for (int exponent = 113; exponent <= 141; ++exponent)
    {
        table[exponent] = static_cast<uint16_t>((exponent - 112) << 10);
        table[256 + exponent] = table[exponent] | 0x8000;
    }
    return table;
}

constexpr uint32_t Widen(uint32_t half)
{
    const uint32_t sign = (half & 0x8000) << 16;
    uint32_t exponent = half >> 10 & 31;
    uint32_t mantissa = half & 0x3FF;
    if (exponent == 31) return sign | 0x7F800000 | mantissa << 13;
    if (exponent == 0)
    {
        if (mantissa == 0) return sign;
        // Shifts a subnormal until its leading bit is the implied one. The exponent may wrap below
        // zero; adding 112 brings it back. Half 1 takes ten shifts: 1 - 10 + 112 = 103, which is
        // 2^-24.
        for (exponent = 1; !(mantissa & 0x400); --exponent) mantissa <<= 1;
        mantissa &= 0x3FF;
    }
    return sign | (exponent + 112) << 23 | mantissa << 13;
}

constexpr std::array<uint32_t, 65536> MakeFloats()
{
    std::array<uint32_t, 65536> table{};
    for (uint32_t half = 0; half < table.size(); ++half) table[half] = Widen(half);
    return table;
}

void WriteBits(char* text, uint32_t bits, int count, int mantissa)
{
    for (int bit = count - 1; bit >= 0; --bit)
    {
        *text++ = bits >> bit & 1 ? '1' : '0';
        if (bit == count - 1 || bit == mantissa) *text++ = ' ';
    }
    *text = 0;
}

bool SurvivesHalf(float value)
{
    const float result = HalfToFloat(FloatToHalf(value));
    // A relative error would divide by zero for 0 and be too strict for subnormals, so tiny values
    // get an absolute limit of half the smallest step.
    if (std::fabs(value) < 1e-6f) return std::fabs(result - value) <= 2.98023224e-08;
    return std::fabs(result / value - 1.0f) <= 0.00048828;
}

[[maybe_unused]] const bool HalfConversionWorks = (TestHalfConversion(), true);

}

// Being constant-initialized, both tables are filled before the self-test above runs. The extern
// declarations in the header give them external linkage, which constexpr alone would not.
constexpr std::array<uint16_t, 512> HALF_EXPONENTS = MakeExponents();
constexpr std::array<uint32_t, 65536> HALF_FLOATS = MakeFloats();

uint16_t FloatToUncommonHalf(uint32_t bits)
{
    const uint32_t sign = bits >> 16 & 0x8000;
    int exponent = static_cast<int>(bits >> 23 & 255) - 112;
    uint32_t mantissa = bits & 0x7FFFFF;
    // Below 2^-25 everything becomes a zero without sign. 2^-25 itself has exponent -10 and rounds
    // up to the smallest half.
    if (exponent < -10) return 0;
    if (exponent <= 0)
    {
        mantissa = (mantissa | 0x800000) >> (1 - exponent);
        if (mantissa & 0x1000) mantissa += 0x2000;
        return static_cast<uint16_t>(sign | mantissa >> 13);
    }
    if (exponent == 143)
    {
        if (mantissa == 0) return static_cast<uint16_t>(sign | 0x7C00);
        const uint32_t kept = mantissa >> 13;
        return static_cast<uint16_t>(sign | 0x7C00 | (kept ? kept : 0x200)); // without a bit it would be an infinity
    }
    // Adds half a step; a carry out of the mantissa moves to the next exponent. 65520 has mantissa
    // 0x7FF000, carries to exponent 31 and becomes infinity, while anything smaller stays at
    // 65504.
    mantissa += 0x1000;
    if (mantissa >= 0x800000)
    {
        mantissa = 0;
        ++exponent;
    }
    if (exponent < 31) return static_cast<uint16_t>(sign | exponent << 10 | mantissa >> 13);
    volatile float huge = 1e30f;
    huge = huge * huge; // raises the processor's overflow flag, as a float operation would
    return static_cast<uint16_t>(sign | 0x7C00);
}

std::ostream& operator<<(std::ostream& stream, half value)
{
    return stream << static_cast<float>(value);
}

std::istream& operator>>(std::istream& stream, half& value)
{
    float number = 0;
    if (stream >> number) value = half(number);
    return stream;
}

void PrintBits(char text[35], float value)
{
    WriteBits(text, std::bit_cast<uint32_t>(value), 32, 23);
}

void PrintBits(char text[19], half value)
{
    WriteBits(text, value.bits, 16, 10);
}

void PrintBits(std::ostream& stream, float value)
{
    char text[35];
    PrintBits(text, value);
    stream << text;
}

void PrintBits(std::ostream& stream, half value)
{
    char text[19];
    PrintBits(text, value);
    stream << text;
}

void TestHalfConversion()
{
    const float smallest = std::ldexp(1.0f, -24), normal = std::ldexp(1.0f, -14);
    for (const float value : { 65504.0f, 0.1f, 0.5f, 1.0f, 2.0f, 3.0f, 17.0f, normal, smallest, 0.0f })
    {
        if (SurvivesHalf(value) && SurvivesHalf(-value)) continue;
        std::fputs("Internal error: float/half conversion does not work.", stderr);
        std::abort();
    }
}

}
