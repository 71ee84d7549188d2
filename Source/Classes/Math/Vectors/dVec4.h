/*
 * Defines the four-double vector, which accepts a Vec4 without a cast and hands out its leading
 * components in double precision. Operators work between whole vectors, and the compound forms
 * assign the result of the binary ones. Length, Distance and % all rest on Dot, which counts w
 * like the rest.
 */
#pragma once

#include "Math/Vectors/Vec4.h"
#include "Math/Vectors/dVec3.h"

namespace Corvane
{

/// Four doubles: a row of a dMat4. A Vec4 passes where a dVec4 is asked.
struct dVec4
{
    double x = 0, y = 0, z = 0, w = 0;

    constexpr dVec4() = default;
    explicit constexpr dVec4(double v) : x(v), y(v), z(v), w(v) {}
    constexpr dVec4(double x, double y) : x(x), y(y), z(y), w(y) {}
    constexpr dVec4(double x, double y, double z) : x(x), y(y), z(z), w(z) {}
    constexpr dVec4(double x, double y, double z, double w) : x(x), y(y), z(z), w(w) {}
    // A Vec3 is accepted too, since it converts to dVec3 on the way in.
    constexpr dVec4(const dVec3& v, double w) : x(v.x), y(v.y), z(v.z), w(w) {}
    // Widening loses nothing. As the operators are members, the Vec4 must stand on the right: d +
    // v compiles, v + d does not.
    constexpr dVec4(const Vec4& v) : x(v.x), y(v.y), z(v.z), w(v.w) {}

    /// Every index but 0, 1 and 2 is w.
    constexpr double& operator[](int index) { return index == 0 ? x : index == 1 ? y : index == 2 ? z : w; }
    constexpr const double& operator[](int index) const { return index == 0 ? x : index == 1 ? y : index == 2 ? z : w; }

    // Stays in double, unlike dVec3::xy(), which rounds to float.
    constexpr dVec2 xy() const { return { x, y }; }
    constexpr dVec3 xyz() const { return { x, y, z }; }

    constexpr auto operator<=>(const dVec4&) const = default; // lexicographic

    constexpr dVec4 operator-() const { return { -x, -y, -z, -w }; }
    constexpr dVec4 operator+(const dVec4& b) const { return { x + b.x, y + b.y, z + b.z, w + b.w }; }
    constexpr dVec4 operator-(const dVec4& b) const { return { x - b.x, y - b.y, z - b.z, w - b.w }; }
    constexpr dVec4 operator*(const dVec4& b) const { return { x * b.x, y * b.y, z * b.z, w * b.w }; }
    // Division by a zero component follows floating-point rules: 1 / 0 is infinite, 0 / 0 is
    // not-a-number.
    constexpr dVec4 operator/(const dVec4& b) const { return { x / b.x, y / b.y, z / b.z, w / b.w }; }
    constexpr double operator%(const dVec4& b) const { return Dot(b); }

    constexpr dVec4& operator+=(const dVec4& b) { return *this = *this + b; }
    constexpr dVec4& operator-=(const dVec4& b) { return *this = *this - b; }
    constexpr dVec4& operator*=(const dVec4& b) { return *this = *this * b; }
    constexpr dVec4& operator/=(const dVec4& b) { return *this = *this / b; }

    constexpr double Dot(const dVec4& b) const { return x * b.x + y * b.y + z * b.z + w * b.w; }
    double Length() const { return std::sqrt(Dot(*this)); }
    double Distance(const dVec4& b) const { return (b - *this).Length(); }
    // There is no test for zero as in dVec3::Normalize, so the caller has to rule it out. w counts
    // towards the length: (0, 3, 0, 4) becomes (0, 0.6, 0, 0.8).
    dVec4 Normalize() const { return *this / dVec4(Length()); } ///< zero gives not-a-number

    WString ToString() const;
    LuaObject Debug(lua_State* L) const;

    static void BindClass(lua_State* L);
};

}
