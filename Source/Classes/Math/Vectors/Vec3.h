/*
 * Defines the float triple that Vec4 and dVec3 can be built from. Arithmetic returns new values,
 * which the compound forms assign back. Length, Reflect and the % operator go through Dot, and the
 * distance to a point through subtraction and Length. Normalize is defined inline below the class,
 * and the line distance and colour conversions in the source file.
 */
#pragma once

#include "Math/Vectors/Vec2.h"

namespace Corvane
{

/// Three floats: a position, direction, scale, colour, or Euler angles (pitch, yaw, roll) in degrees.
///
///     const Vec3 normal = (b - a).Cross(c - a).Normalize();
///     const float height = point % normal;    // the dot product
///
/// One or two numbers fill the rest with the last one: Vec3(2, 3) is (2, 3, 3).
struct Vec3
{
    float x = 0, y = 0, z = 0;

    constexpr Vec3() = default;
    // Explicit, so v *= 2.0f does not compile and needs Vec3(2.0f), whereas v * 2.0f has its own
    // overload.
    explicit constexpr Vec3(float v) : x(v), y(v), z(v) {}
    constexpr Vec3(float x, float y) : x(x), y(y), z(y) {}
    constexpr Vec3(float x, float y, float z) : x(x), y(y), z(z) {}

    // An index outside 0 to 2 calls IndexError and then, if that returns, yields x.
    float& operator[](int index) { return index == 0 ? x : index == 1 ? y : index == 2 ? z : (IndexError(), x); }
    const float& operator[](int index) const { return const_cast<Vec3&>(*this)[index]; }

    constexpr Vec2 xy() const { return { x, y }; }
    constexpr Vec2 xz() const { return { x, z }; }
    // z comes first: (1, 2, 3) gives (3, 2).
    constexpr Vec2 zy() const { return { z, y }; }

    // x decides first, so (1, 9, 9) is below (2, 0, 0). A not-a-number component reached in the
    // comparison leaves the two unordered.
    constexpr auto operator<=>(const Vec3&) const = default; // lexicographic

    constexpr Vec3 operator-() const { return { -x, -y, -z }; }
    constexpr Vec3 operator+(const Vec3& b) const { return { x + b.x, y + b.y, z + b.z }; }
    constexpr Vec3 operator-(const Vec3& b) const { return { x - b.x, y - b.y, z - b.z }; }
    constexpr Vec3 operator*(const Vec3& b) const { return { x * b.x, y * b.y, z * b.z }; }
    constexpr Vec3 operator/(const Vec3& b) const { return { x / b.x, y / b.y, z / b.z }; }
    constexpr Vec3 operator+(float s) const { return { x + s, y + s, z + s }; }
    constexpr Vec3 operator-(float s) const { return { x - s, y - s, z - s }; }
    constexpr Vec3 operator*(float s) const { return { x * s, y * s, z * s }; }
    // Divides once and multiplies three times, so the last digit may differ from dividing by
    // Vec3(s).
    constexpr Vec3 operator/(float s) const { return *this * (1 / s); }
    // The operator binds as tightly as *, so d + p % n adds d to the finished dot product.
    constexpr float operator%(const Vec3& b) const { return Dot(b); }

    friend constexpr Vec3 operator+(float s, const Vec3& a) { return a + s; }
    // Subtraction and division do not commute, so they are written out here, while + and * can
    // reuse the members.
    friend constexpr Vec3 operator-(float s, const Vec3& a) { return { s - a.x, s - a.y, s - a.z }; }
    friend constexpr Vec3 operator*(float s, const Vec3& a) { return a * s; }
    friend constexpr Vec3 operator/(float s, const Vec3& a) { return { s / a.x, s / a.y, s / a.z }; }

    constexpr Vec3& operator+=(const Vec3& b) { return *this = *this + b; }
    constexpr Vec3& operator-=(const Vec3& b) { return *this = *this - b; }
    constexpr Vec3& operator*=(const Vec3& b) { return *this = *this * b; }
    constexpr Vec3& operator/=(const Vec3& b) { return *this = *this / b; }

    constexpr float Dot(const Vec3& b) const { return x * b.x + y * b.y + z * b.z; }
    // The x axis crossed with the y axis gives the z axis, (0, 0, 1); swapping the operands flips
    // the sign.
    constexpr Vec3 Cross(const Vec3& b) const { return { y * b.z - z * b.y, z * b.x - x * b.z, x * b.y - y * b.x }; }
    // result may be this vector or b, since the product is complete before it is assigned.
    constexpr void Cross(const Vec3& b, Vec3& result) const { result = Cross(b); }
    float Length() const { return std::sqrt(Dot(*this)); }
    Vec3 Normalize() const;                           ///< zero stays zero
    constexpr Vec3 Inverse() const { return -*this; } ///< the opposite direction
    // The normal must have length 1, or the result is scaled wrongly. (1, -1, 0) against (0, 1, 0)
    // has dot product -1, so (0, -2, 0) is subtracted and (1, 1, 0) remains.
    constexpr Vec3 Reflect(const Vec3& normal) const { return *this - normal * (2 * Dot(normal)); }

    float DistanceToPoint(const Vec3& point) const { return (point - *this).Length(); }
    float DistanceToLine(const Vec3& a, const Vec3& b, bool infinite = false) const;

    Vec3 Hsl() const; ///< of an RGB colour: hue in degrees, saturation, lightness
    Vec3 Rgb() const; ///< back from there

    WString ToString() const;
    LuaObject Debug(lua_State* L) const;

    static void BindClass(lua_State* L);
};

inline Vec3 Vec3::Normalize() const
{
    const float square = Dot(*this);
    // A vector whose squared length is exactly 1 comes back unchanged, without a square root or
    // new rounding.
    if (square == 1) return *this;
    const float length = std::sqrt(square);
    return length == 0 ? Vec3() : *this * (1 / length);
}

}
