/*
 * Compares number, angle, colour and vector functions with slow but simple references over many
 * inputs, then pins down edge cases such as zero divisors, overflow and NaN. The tests share no
 * state.
 */
#include "Math/Math.h"
#include "Math/Vectors/iVec2.h"
#include "Math/Vectors/iVec4.h"
#include "Random.h"

#include <gtest/gtest.h>

#include <climits>

using namespace Corvane;

TEST(Numbers, IntegerRemainderIsExact)
{
    for (int a = -300; a <= 300; ++a)
        for (int b = 1; b <= 100; ++b)
        {
            // Counts into the range 0 to b - 1 without using a remainder operator: -7 and 3 go
            // through -4 and -1 to 2.
            int expected = a;
            while (expected < 0) expected += b;
            while (expected >= b) expected -= b;
            ASSERT_EQ(Mod(a, b), expected) << a << " mod " << b;
            ASSERT_EQ(Mod(double(a), double(b)), expected) << a << " mod " << b;
            ASSERT_EQ(Mod(float(a), float(b)), expected) << a << " mod " << b;
        }
    EXPECT_EQ(Mod(7, 0), 0);
    // The plain % operator overflows here and can trap.
    EXPECT_EQ(Mod(INT_MIN, -1), 0);
}

TEST(Numbers, IntegerVectorsDivideWithoutTraps)
{
    // Multiplying by a rounded 1 / n could land just below one and be cut to 0.
    for (int n = 1; n < 1000; ++n) ASSERT_EQ(iVec2(n) / static_cast<float>(n), iVec2(1));
    EXPECT_EQ(iVec2(7, -7) / iVec2(2), iVec2(3, -3));
    EXPECT_EQ(iVec2(5, -5) / 2.0f, iVec2(2, -2));
    EXPECT_EQ(iVec2(3, -3) * 1.5f, iVec2(4, -4));
    // Dividing by zero gives 0, and the quotient that does not fit stays INT_MIN.
    EXPECT_EQ(iVec2(5, INT_MIN) / iVec2(0, -1), iVec2(0, INT_MIN));
    EXPECT_EQ(iVec2(5) / 0, iVec2());
    EXPECT_EQ(iVec2(INT_MAX) * 2.0f, iVec2(INT_MAX));
    EXPECT_EQ(iVec4(9) / iVec4(0, -1, 2, 3), iVec4(0, -9, 4, 3));
}

TEST(Numbers, AnglesTakeTheShorterWay)
{
    RandomValues random;
    for (int n = 0; n < 10000; ++n)
    {
        const double a = random.Integer(-1000, 1000), b = random.Integer(-1000, 1000), difference = DeltaAngle(a, b);
        ASSERT_LE(std::abs(difference), 180.0001);
        ASSERT_NEAR(std::remainder(a + difference - b, 360), 0, 1e-6) << a << " to " << b;
        // Near a half turn float and double may pick opposite signs, 360 apart, so the tolerance
        // opens to 361.
        ASSERT_NEAR(DeltaAngle(float(a), float(b)), difference, std::abs(difference) > 179.99 ? 361 : 0.001);
        ASSERT_NEAR(std::remainder(MixAngle(a, b, 0.25) - a - difference / 4, 360), 0, 1e-6);
        ASSERT_NEAR(std::remainder(CurveAngle(a, b, 4) - a - difference / 4, 360), 0, 1e-6);
    }
    EXPECT_EQ(DeltaAngle(0.0f, 180.0f), 180);
    EXPECT_EQ(DeltaAngle(180.0f, 0.0f), -180);
    EXPECT_NEAR(CurveAngle(0.0f, 90.0f, 4.0f), 67.5f, 0.001f);
    EXPECT_NEAR(MoveAngle(90, 0, 30), 30, 0.001f);
    EXPECT_NEAR(MoveAngle(90, 80, 30), 90, 0.001f);
    // The target comes first: from 10 to 350 is 20 degrees downwards, within the step, and ends at
    // -10.
    EXPECT_NEAR(MoveAngle(350, 10, -30), -10, 0.001f);
}

TEST(Numbers, StepsAndPowers)
{
    EXPECT_EQ(MoveTowards(0.0f, 10.0f, 3.0f), 3);
    EXPECT_EQ(MoveTowards(9.0, 10.0, 3.0), 10);
    EXPECT_EQ(MoveTowards(0.0, 10.0, -3.0), -3);
    EXPECT_EQ(IntPow<int16_t>(-3, 9), static_cast<int16_t>(-19683));
    EXPECT_EQ(IntPow<uint64_t>(2, 63), 1ull << 63);
    // The sign of the exponent is ignored.
    EXPECT_EQ(IntPow(5, -3), 125);
    EXPECT_EQ(Round(1e30f), INT_MAX);
    EXPECT_EQ(Round(-1e30), INT64_MIN);
    EXPECT_EQ(Round(NAN), 0);
}

TEST(Colors, ConversionsComeBack)
{
    RandomValues random;
    for (int n = 0; n < 10000; ++n)
    {
        // Every fifth colour is a corner of the cube, such as black at 0 and white at 5, where hue
        // is undefined.
        const Vec3 color = n % 5 ? random.Point(0, 1) : Vec3(n % 2, n % 3 != 0, n % 7 != 0);
        ASSERT_LT((color.Hsl().Rgb() - color).Length(), 1e-4);
        ASSERT_LT((LinearTosRgb(sRgbToLinear(color)) - color).Length(), 1e-4);
    }
}

TEST(Vectors, DistanceToASegment)
{
    RandomValues random;
    for (int n = 0; n < 1000; ++n)
    {
        // Every tenth segment has no length, which must not divide by zero.
        const Vec3 point = random.Point(-5, 5), a = random.Point(-5, 5), b = n % 10 ? random.Point(-5, 5) : a;
        float nearest = 100;
        for (int step = 0; step <= 1000; ++step)
            nearest = std::min(nearest, point.DistanceToPoint(Mix(a, b, float(step) / 1000)));
        // A segment is at most about 17.3 long, so the samples lie within 0.009 of the true
        // nearest point.
        ASSERT_NEAR(point.DistanceToLine(a, b), nearest, 0.01f);
    }
}
