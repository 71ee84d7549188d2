#pragma once

#include "Math/Vectors/dVec4.h"

#include <concepts>
#include <cstdint>

/// Numbers, angles in degrees and colours. Functions of two angles take the shorter way round.
namespace Corvane
{

/// (1 - t) * a + t * b, for numbers and vectors of floats or doubles.
template<class T>
requires std::floating_point<Scalar<T>>
constexpr T Mix(const T& a, const T& b, Scalar<T> t)
{
    return a * T(1 - t) + b * T(t);
}

/// Whether any component is less or greater than its counterpart. Not-a-number differs from nothing.
template<class T>
constexpr bool Differs(const T& a, const T& b)
{
    if constexpr (requires { a.w; })
        if (Differs(a.w, b.w)) return true;
    if constexpr (requires { a.z; })
        if (Differs(a.z, b.z)) return true;
    if constexpr (requires { a.x; })
        return Differs(a.x, b.x) || Differs(a.y, b.y);
    else if constexpr (requires { a.t; })
        return Differs(a.i, b.i) || Differs(a.j, b.j) || Differs(a.k, b.k) || Differs(a.t, b.t);
    else
        return a < b || b < a;
}

/// Whether no component is infinite or not-a-number.
template<class T>
bool IsFinite(const T& value)
{
    if constexpr (requires { value.w; })
        if (!IsFinite(value.w)) return false;
    if constexpr (requires { value.z; })
        if (!IsFinite(value.z)) return false;
    if constexpr (requires { value.x; })
        return IsFinite(value.x) && IsFinite(value.y);
    else if constexpr (requires { value.t; })
        return IsFinite(value.i) && IsFinite(value.j) && IsFinite(value.k) && IsFinite(value.t);
    else
        return std::isfinite(value);
}

/// b moved toward a by a share of 1 / n; n counts as at least 1.
float CurveValue(float a, float b, float n);
double CurveValue(double a, double b, double n);

/// a moved toward b by step, which never overshoots.
float MoveTowards(float a, float b, float step);
double MoveTowards(double a, double b, double step);

/// The signed difference from a to b, -180 to 180.
float DeltaAngle(float a, float b);
double DeltaAngle(double a, double b);

float MixAngle(float a, float b, float t);
double MixAngle(double a, double b, double t);

/// A turn by a share of 1 / n. Mind the sides: the float form moves b toward a, the double form a toward b.
float CurveAngle(float a, float b, float n);
double CurveAngle(double a, double b, double n);

/// b turned toward a by at most step.
float MoveAngle(float a, float b, float step);

/// The remainder of a / b, never negative for a positive b. The integer form gives 0 for b = 0.
float Mod(float a, float b);
double Mod(double a, double b);
int Mod(int a, int b);

/// Halves go away from zero.
int Round(float x);
int64_t Round(double x);

float ASin(float x); ///< in degrees
int Ceil(float x);
int Floor(float x);

float Sign(float x); ///< 1 for 0, else 1 or -1
float Pow(float a, float b);
double Pow(double a, double b);
float Log2(float x);
double Log2(double x);

/// The nearest power of two; 0 for what is not positive.
int Pow2(int x);

/// a to the power |n|, wrapping in the width of the type.
template<std::integral Integer>
constexpr Integer IntPow(Integer a, Integer n)
{
    Integer result = 1;
    for (; n != 0; n /= 2)
    {
        if (n % 2 != 0) result = static_cast<Integer>(result * a);
        a = static_cast<Integer>(a * a);
    }
    return result;
}

/// From 0 to max, or from min to max; both ends can come.
float Random(float max = 1);
float Random(float min, float max);
void Seed(int seed);

template<class T>
concept Vector3 = std::same_as<T, Vec3> || std::same_as<T, dVec3>;

template<Vector3 T>
constexpr T Min(const T& a, const T& b)
{
    return { a.x <= b.x ? a.x : b.x, a.y <= b.y ? a.y : b.y, a.z <= b.z ? a.z : b.z };
}

template<Vector3 T>
constexpr T Max(const T& a, const T& b)
{
    return { a.x >= b.x ? a.x : b.x, a.y >= b.y ? a.y : b.y, a.z >= b.z ? a.z : b.z };
}

// The same bits read as the other type.
int32_t FloatBitsToInt(float x);
float IntBitsToFloat(int32_t bits);
int64_t DoubleBitsToLong(double x);

/// Gamma 2.2; alpha stays.
Vec3 LinearTosRgb(const Vec3& color);
Vec4 LinearTosRgb(const Vec4& color);
Vec3 sRgbToLinear(const Vec3& color);
Vec4 sRgbToLinear(const Vec4& color);

/// The script functions of the same names, and those that scripts have beside them (Sin, Clamp, Floor, ...).
void BindMathFunctions(lua_State* L);

}
