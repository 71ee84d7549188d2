/*
 * Holds half floats, dates, Base64 and random numbers against an outside measure where there is
 * one: ldexp arithmetic, gmtime_r and std::mt19937, with fixed pairs for the edges. Random inputs
 * come from generators with fixed seeds. Two tests touch state of the whole process: one sets TZ
 * and clears it again, the other reseeds the engine's generator and needs it untouched at its
 * start.
 */
#include "Core/Base64.h"
#include "Core/DateTime.h"
#include "Core/RandomGenerator.h"
#include "PluginSDK/half.h"

#include <gtest/gtest.h>

#include <cmath>
#include <random>
#include <sstream>

using namespace Corvane;

TEST(Half, EveryValueComesBack)
{
    for (int half = 0; half < 65536; ++half)
    {
        const float value = HalfToFloat(static_cast<uint16_t>(half));
        const int exponent = half >> 10 & 31, mantissa = half & 1023;
        // Exponent 31 means infinity or NaN. Otherwise the value is an integer times a power of
        // two: 0x3C00 has exponent 15 and mantissa 0, which gives 1024 * 2^-10 = 1. Exponent 0 has
        // no implied 1024, so 0x0001 is 2^-24.
        const float size = exponent == 31 ? (mantissa ? NAN : INFINITY)
                           : exponent     ? std::ldexp(1024.0f + mantissa, exponent - 25)
                                          : std::ldexp(float(mantissa), -24);
        const float expected = half & 0x8000 ? -size : size;
        ASSERT_TRUE(value == expected || (std::isnan(value) && std::isnan(expected))) << half;
        ASSERT_EQ(FloatToHalf(value), half == 0x8000 ? 0 : half) << "zero loses its sign";
    }
}

TEST(Half, RoundsToTheNearest)
{
    // 65520 lies halfway between 65504 and the next step, 65536, and goes to infinity. Other ties
    // move away from zero too: 1 + 2^-11 becomes 0x3C01, and 2^-25, half the smallest step,
    // becomes 1.
    const std::pair<float, int> cases[] = {
        { 65519.0f, 0x7BFF },
        { 65520.0f, 0x7C00 },
        { -1e6f, 0xFC00 },
        { 0.1f, 0x2E66 },
        { 1 + std::ldexp(1.0f, -11), 0x3C01 },
        { std::ldexp(1.0f, -25), 1 },
        { -1e-9f, 0 },
        { std::ldexp(1.0f, -14), 0x400 },
        { -0.0f, 0 },
    };
    for (const auto& [value, half] : cases) EXPECT_EQ(FloatToHalf(value), half) << value;
    // The last two have only mantissa bits too low for the ten of a half, so plain truncation
    // would turn them into infinity.
    for (const uint32_t bits : { 0x7FC00000u, 0x7F800001u, 0xFF801000u })
        EXPECT_TRUE(std::isnan(HalfToFloat(FloatToHalf(std::bit_cast<float>(bits))))) << bits;
    std::mt19937 random(1);
    for (int i = 0; i < 100000; ++i)
    {
        const float value = std::bit_cast<float>(static_cast<uint32_t>(random()));
        if (!(std::fabs(value) < 65504) || std::fabs(value) < 1e-7f) continue;
        const uint16_t half = FloatToHalf(value);
        const float error = std::fabs(HalfToFloat(half) - value);
        ASSERT_LE(error, std::fabs(HalfToFloat(half + 1) - value));
        if (!(half & 0x7FFF)) continue;
        ASSERT_LE(error, std::fabs(HalfToFloat(half - 1) - value));
    }
}

TEST(Half, ShowsItsBits)
{
    std::ostringstream stream;
    PrintBits(stream, half(-2.0f));
    stream << '|' << half(0.5f) << '|';
    PrintBits(stream, 1.0f);
    EXPECT_EQ(stream.str(), "1 10000 0000000000|0.5|0 01111111 00000000000000000000000");
}

TEST(DateTime, AgreesWithTheCalendar)
{
    std::mt19937_64 random(1);
    for (int i = 0; i < 10000; ++i)
    {
        // The cast comes before the subtraction, so dates run from about 1653 to 2286. Those
        // before 1970 reach DateTime as wrapped unsigned numbers.
        const auto seconds = static_cast<time_t>(random() % 20000000000) - 10000000000;
        std::tm expected{};
        gmtime_r(&seconds, &expected);
        const DateTime date(static_cast<uint64_t>(seconds));
        ASSERT_EQ(date.year, expected.tm_year + 1900);
        ASSERT_EQ(date.month, expected.tm_mon + 1);
        ASSERT_EQ(date.day, expected.tm_mday);
        ASSERT_EQ(date.hour * 3600 + date.minute * 60 + date.second,
                  expected.tm_hour * 3600 + expected.tm_min * 60 + expected.tm_sec);
        ASSERT_EQ(static_cast<time_t>(date.GetUnixTime()), seconds);
    }
}

TEST(DateTime, ComparesMoments)
{
    EXPECT_LT(DateTime(2021, 12, 31, 23, 59, 59), DateTime(2022, 1, 1, 0, 0, 0));
    // A time before 1970 is negative; compared as unsigned it would come out later than 2022.
    EXPECT_LT(DateTime(1969, 1, 1, 0, 0, 0), DateTime(2022, 1, 1, 0, 0, 0));
    EXPECT_EQ(DateTime(2001, 9, 9, 1, 46, 40), DateTime(1000000000));
    EXPECT_EQ(DateTime(2001, 2, 29, 0, 0, 0).GetUnixTime(), 0u);
    EXPECT_EQ(DateTime(UINT64_MAX / 2).year, 30828);
    // The constant is 1970 in ticks of 100 ns since 1601, and ten million ticks make one second.
    EXPECT_EQ(FileTimeToUnixTime(116444736000000000 + 10000000), 1u);
}

TEST(DateTime, ReadsLocalTime)
{
    // The sign in a TZ rule is reversed: CET-1 is an hour ahead of UTC. Summer adds another, so
    // noon becomes 10 in July and 11 in January.
    setenv("TZ", "CET-1CEST,M3.5.0,M10.5.0/3", 1);
    tzset();
    EXPECT_EQ(DateTime(2022, 7, 1, 12, 0, 0).LocalToUtc().hour, 10);
    EXPECT_EQ(DateTime(2022, 1, 1, 12, 0, 0).LocalToUtc().hour, 11);
    EXPECT_EQ(DateTime(2022, 13, 1, 12, 0, 0).LocalToUtc(), DateTime(0)) << "no date";
    unsetenv("TZ");
    tzset();
}

TEST(Base64, ThereAndBack)
{
    EXPECT_EQ(Base64Encode("abc", 3), "YWJj");
    EXPECT_EQ(Base64Encode("ab", 2), "YWI=");
    EXPECT_EQ(Base64Encode("a", 1), "YQ==");
    // Missing padding is accepted, a single leftover character yields no byte, a newline between
    // groups is skipped, and a leading space leaves nothing.
    const std::pair<const char*, const char*> texts[] = {
        { "YWJj", "abc" }, { "YWI=", "ab" },        { "YWI", "ab" }, { "YQ", "a" },
        { "Y", "" },       { "YWJj\nZGVm", "abc" }, { " YWJj", "" },
    };
    for (const auto& [text, bytes] : texts) EXPECT_EQ(Base64Decode(text), bytes) << text;
    std::mt19937 random(1);
    std::string bytes;
    // The loop's step appends a byte after each round, so lengths 0 to 299 cover every remainder
    // of three.
    for (int i = 0; i < 300; ++i, bytes += static_cast<char>(random()))
        ASSERT_EQ(Base64Decode(Base64Encode(bytes.data(), static_cast<uint32_t>(bytes.size()))), bytes);
}

TEST(RandomGenerator, IsTheReferenceTwister)
{
    EXPECT_EQ(RandomUInt32(), 3499211612u); // never seeded
    std::mt19937 reference(5489);
    SeedRandom(5489);
    for (int i = 0; i < 1000000; ++i) ASSERT_EQ(RandomUInt32(), reference());
    const uint32_t key[] = { 0x123, 0x234, 0x345, 0x456 };
    SeedRandomArray(key, 4);
    EXPECT_EQ(RandomUInt32(), 1067595299u);
    EXPECT_EQ(RandomUInt32(), 955945823u);
}
