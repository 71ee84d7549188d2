/*
 * Defines the four-float vector, which can hand out its leading components as a Vec2 or Vec3.
 * Arithmetic covers w like the other components, so the alpha of a colour is added and scaled
 * along with the rest. Length and Distance count w too, both by way of Dot. Results are new
 * values, and the compound forms assign them back.
 */
#pragma once

#include "Math/Vectors/Vec3.h"

namespace Corvane
{

/// Four floats: a colour with alpha, a rectangle, a row of a matrix.
///
///     const Vec4 grey(0.5f, 0.5f, 0.5f, 1.0f);
///
/// One to three numbers fill the rest with the last one: Vec4(1, 2) is (1, 2, 2, 2).
struct Vec4
{
    float x = 0, y = 0, z = 0, w = 0;

    constexpr Vec4() = default;
    // Explicit, so a lone number is not taken for a vector: v += 1.0f does not compile.
    explicit constexpr Vec4(float v) : x(v), y(v), z(v), w(v) {}
    constexpr Vec4(float x, float y) : x(x), y(y), z(y), w(y) {}
    constexpr Vec4(float x, float y, float z) : x(x), y(y), z(z), w(z) {}
    constexpr Vec4(float x, float y, float z, float w) : x(x), y(y), z(z), w(w) {}
    // The fourth component must be given here; no constructor takes a Vec3 alone.
    constexpr Vec4(const Vec3& v, float w) : x(v.x), y(v.y), z(v.z), w(w) {}

    /// Every index but 0, 1 and 2 is w.
    constexpr float& operator[](int index) { return index == 0 ? x : index == 1 ? y : index == 2 ? z : w; }
    constexpr const float& operator[](int index) const { return index == 0 ? x : index == 1 ? y : index == 2 ? z : w; }

    constexpr Vec2 xy() const { return { x, y }; }
    constexpr Vec3 xyz() const { return { x, y, z }; }

    // w matters only when x, y and z are equal: (1, 1, 1, 0) is below (1, 1, 1, 1).
    constexpr auto operator<=>(const Vec4&) const = default; // lexicographic

    constexpr Vec4 operator-() const { return { -x, -y, -z, -w }; }
    constexpr Vec4 operator+(const Vec4& b) const { return { x + b.x, y + b.y, z + b.z, w + b.w }; }
    constexpr Vec4 operator-(const Vec4& b) const { return { x - b.x, y - b.y, z - b.z, w - b.w }; }
    constexpr Vec4 operator*(const Vec4& b) const { return { x * b.x, y * b.y, z * b.z, w * b.w }; }
    constexpr Vec4 operator/(const Vec4& b) const { return { x / b.x, y / b.y, z / b.z, w / b.w }; }
    constexpr Vec4 operator+(float s) const { return { x + s, y + s, z + s, w + s }; }
    constexpr Vec4 operator-(float s) const { return { x - s, y - s, z - s, w - s }; }
    constexpr Vec4 operator*(float s) const { return { x * s, y * s, z * s, w * s }; }
    // Divides each component directly, where Vec3 multiplies by the reciprocal, so the two may
    // round differently. With s at 0, nonzero components become infinite and zeros become
    // not-a-number.
    constexpr Vec4 operator/(float s) const { return { x / s, y / s, z / s, w / s }; }

    constexpr Vec4& operator+=(const Vec4& b) { return *this = *this + b; }
    constexpr Vec4& operator-=(const Vec4& b) { return *this = *this - b; }
    constexpr Vec4& operator*=(const Vec4& b) { return *this = *this * b; }
    constexpr Vec4& operator/=(const Vec4& b) { return *this = *this / b; }

    // For a direction stored with w = 1 the last term adds to the sum: (1, 0, 0, 1) with itself
    // gives 2, not 1.
    constexpr float Dot(const Vec4& b) const { return x * b.x + y * b.y + z * b.z + w * b.w; }
    float Length() const { return std::sqrt(Dot(*this)); }
    float Distance(const Vec4& b) const { return (b - *this).Length(); }

    WString ToString() const;
    LuaObject Debug(lua_State* L) const;

    static void BindClass(lua_State* L);
};

}
