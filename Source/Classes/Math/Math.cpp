/*
 * Implements easing, angle, rounding, random and colour helpers, many as float and double pairs
 * over one template. The functions of two angles build an AnglePair, which wraps both and lifts
 * one by a turn where needed, so plain linear arithmetic between them follows the shorter arc.
 * Blended angles are not wrapped again and can pass 360.
 */
#include "Math/Math.h"

#include "Core/RandomGenerator.h"

#include <algorithm>
#include <bit>

namespace Corvane
{

namespace
{

/// Two angles from 0 to 360, one of them raised by a turn when that brings them nearer.
template<class T>
struct AnglePair
{
    T a, b;

    AnglePair(T first, T second) : a(Wrap(first)), b(Wrap(second))
    {
        // For 350 and 10, 10 + 360 - 350 = 20 is less than 340, so b becomes 370 and the
        // difference 20 instead of -340. Angles exactly 180 apart stay as they are.
        if (b + 360 - a < a - b) b += 360;
        if (a + 360 - b < b - a) a += 360;
    }

    static T Wrap(T angle)
    {
        const T turns = angle * T(0.002777777777777778);
        const T rest = (turns - std::trunc(turns)) * 360;
        return rest < 0 ? rest + 360 : rest;
    }

    T Mix(T t) const { return (1 - t) * a + t * b; }
};

template<class T>
T StepTowards(T a, T b, T step)
{
    // Landing on b when less than a step remains prevents overshoot. A step of 0 or less skips
    // this, and a negative one moves away from b.
    if (step > 0 && std::abs(b - a) < step) return b;
    return a < b ? a + step : a - step;
}

template<class T>
T PositiveRemainder(T a, T b)
{
    const T rest = std::fmod(a, b);
    return rest < 0 ? rest + b : rest;
}

}

float CurveValue(float a, float b, float n)
{
    return b + (a - b) / std::max(n, 1.0f);
}

double CurveValue(double a, double b, double n)
{
    return b + (a - b) / std::max(n, 1.0);
}

float MoveTowards(float a, float b, float step)
{
    return StepTowards(a, b, step);
}

double MoveTowards(double a, double b, double step)
{
    return StepTowards(a, b, step);
}

float DeltaAngle(float a, float b)
{
    const AnglePair pair(a, b);
    return pair.b - pair.a;
}

double DeltaAngle(double a, double b)
{
    const AnglePair pair(a, b);
    return pair.b - pair.a;
}

float MixAngle(float a, float b, float t)
{
    return AnglePair(a, b).Mix(t);
}

double MixAngle(double a, double b, double t)
{
    return AnglePair(a, b).Mix(t);
}

float CurveAngle(float a, float b, float n)
{
    // Starts from b: 10, 350 and n = 4 make the pair 350 and 370, mixed to 355. Unlike in
    // CurveValue, n is not raised to 1, so a smaller n goes past the target.
    return AnglePair(b, a).Mix(1 / n);
}

double CurveAngle(double a, double b, double n)
{
    return AnglePair(a, b).Mix(1 / n);
}

float MoveAngle(float a, float b, float step)
{
    const float difference = DeltaAngle(a, b);
    // For a = 10, b = 350 and step 5 the difference is -20, so b rises to 355, toward a through
    // 360.
    return b - std::copysign(std::min(std::abs(step), std::abs(difference)), difference);
}

float Mod(float a, float b)
{
    return PositiveRemainder(a, b);
}

double Mod(double a, double b)
{
    return PositiveRemainder(a, b);
}

int Mod(int a, int b)
{
    // Dividing the smallest int by -1 overflows, which makes % undefined; a remainder by -1 is 0
    // anyway.
    if (b == 0 || b == -1) return 0;
    const int rest = a % b;
    return rest < 0 ? rest + b : rest;
}

int Round(float x)
{
    return Truncate(std::round(x));
}

int64_t Round(double x)
{
    return Truncate<int64_t>(std::round(x));
}

float ASin(float x)
{
    return std::asin(x) * 57.29578f;
}

int Ceil(float x)
{
    return Round(std::ceil(x));
}

int Floor(float x)
{
    return Round(std::floor(x));
}

float Sign(float x)
{
    return x >= 0 ? 1.0f : -1.0f;
}

float Pow(float a, float b)
{
    return std::pow(a, b);
}

double Pow(double a, double b)
{
    return std::pow(a, b);
}

float Log2(float x)
{
    return std::log2(x);
}

double Log2(double x)
{
    return std::log2(x);
}

int Pow2(int x)
{
    // Nearest is judged on the exponent: 11 has log2 3.46 and gives 8, while 12 has 3.58 and gives
    // 16. For 0 the logarithm is minus infinity, and exp2 turns that into 0.
    return Truncate(std::exp2(std::round(Log2(static_cast<float>(x)))));
}

float Random(float max)
{
    return Random(0, max);
}

float Random(float min, float max)
{
    return static_cast<float>(RandomReal()) * (max - min) + min;
}

void Seed(int seed)
{
    SeedRandom(static_cast<uint32_t>(seed));
}

int32_t FloatBitsToInt(float x)
{
    return std::bit_cast<int32_t>(x);
}

float IntBitsToFloat(int32_t bits)
{
    return std::bit_cast<float>(bits);
}

int64_t DoubleBitsToLong(double x)
{
    return std::bit_cast<int64_t>(x);
}

Vec3 LinearTosRgb(const Vec3& color)
{
    // The exponent is 1 / 2.2. A negative component gives not-a-number, as its power is not real.
    return { Pow(color.x, 0.45454544f), Pow(color.y, 0.45454544f), Pow(color.z, 0.45454544f) };
}

Vec4 LinearTosRgb(const Vec4& color)
{
    return { LinearTosRgb(color.xyz()), color.w };
}

Vec3 sRgbToLinear(const Vec3& color)
{
    return { Pow(color.x, 2.2f), Pow(color.y, 2.2f), Pow(color.z, 2.2f) };
}

Vec4 sRgbToLinear(const Vec4& color)
{
    return { sRgbToLinear(color.xyz()), color.w };
}

}
