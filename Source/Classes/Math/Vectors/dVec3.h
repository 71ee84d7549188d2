/*
 * Defines the double-precision triple and its bridge to Vec3. A Vec3 widens into it without loss
 * and without a cast, but the way back to float is open only through the two-component views.
 * Operators work on whole vectors, so a number must first be wrapped in a dVec3. Length, Reflect
 * and % go through Dot, which stays in double here, unlike in dVec2.
 */
#pragma once

#include "Math/Vectors/Vec3.h"
#include "Math/Vectors/dVec2.h"

namespace Corvane
{

/// Three doubles: the twin of Vec3 for places far from the origin. A Vec3 passes where a dVec3 is asked.
struct dVec3
{
    double x = 0, y = 0, z = 0;

    constexpr dVec3() = default;
    explicit constexpr dVec3(double v) : x(v), y(v), z(v) {}
    constexpr dVec3(double x, double y) : x(x), y(y), z(y) {}
    constexpr dVec3(double x, double y, double z) : x(x), y(y), z(z) {}
    // Left implicit so that a Vec3 can be the right operand: d - v compiles, but v - d does not,
    // since the operators are members.
    constexpr dVec3(const Vec3& v) : x(v.x), y(v.y), z(v.z) {}

    double& operator[](int index) { return index == 0 ? x : index == 1 ? y : index == 2 ? z : (IndexError(), x); }
    const double& operator[](int index) const { return const_cast<dVec3&>(*this)[index]; }

    // The casts are required, as braces would reject narrowing from double. Large values lose
    // digits: 16777217 becomes 16777216, so subtract a nearby origin before calling this.
    constexpr Vec2 xy() const { return Vec2(float(x), float(y)); }
    constexpr Vec2 xz() const { return Vec2(float(x), float(z)); }
    constexpr Vec2 zy() const { return Vec2(float(z), float(y)); }

    constexpr auto operator<=>(const dVec3&) const = default; // lexicographic

    constexpr dVec3 operator-() const { return { -x, -y, -z }; }
    constexpr dVec3 operator+(const dVec3& b) const { return { x + b.x, y + b.y, z + b.z }; }
    constexpr dVec3 operator-(const dVec3& b) const { return { x - b.x, y - b.y, z - b.z }; }
    constexpr dVec3 operator*(const dVec3& b) const { return { x * b.x, y * b.y, z * b.z }; }
    constexpr dVec3 operator/(const dVec3& b) const { return { x / b.x, y / b.y, z / b.z }; }
    constexpr double operator%(const dVec3& b) const { return Dot(b); }

    constexpr dVec3& operator+=(const dVec3& b) { return *this = *this + b; }
    constexpr dVec3& operator-=(const dVec3& b) { return *this = *this - b; }
    constexpr dVec3& operator*=(const dVec3& b) { return *this = *this * b; }
    // Unlike dVec2, this takes no plain number: write v /= dVec3(2).
    constexpr dVec3& operator/=(const dVec3& b) { return *this = *this / b; }

    constexpr double Dot(const dVec3& b) const { return x * b.x + y * b.y + z * b.z; }
    constexpr dVec3 Cross(const dVec3& b) const { return { y * b.z - z * b.y, z * b.x - x * b.z, x * b.y - y * b.x }; }
    // result may be one of the operands, as the product is finished before it is assigned.
    constexpr void Cross(const dVec3& b, dVec3& result) const { result = Cross(b); }
    double Length() const { return std::sqrt(Dot(*this)); }
    double Distance(const dVec3& b) const { return (b - *this).Length(); }
    dVec3 Normalize() const; ///< zero stays zero
    // Expects a normal of length 1. The factor is spread over three components because there is no
    // operator for a plain number.
    constexpr dVec3 Reflect(const dVec3& normal) const { return *this - normal * dVec3(2 * Dot(normal)); }

    WString ToString() const;
    LuaObject Debug(lua_State* L) const;

    static void BindClass(lua_State* L);
};

inline dVec3 dVec3::Normalize() const
{
    const double length = Length();
    // A zero or not-a-number length fails the test and gives the zero vector.
    return length > 0 ? *this * dVec3(1 / length) : dVec3();
}

}
