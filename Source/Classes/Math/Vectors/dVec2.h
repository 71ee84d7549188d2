/*
 * Defines a pair of doubles with a smaller set of operators than Vec2. No operator takes a plain
 * number except /=, so scaling goes through a dVec2 with both components equal. Length and
 * Distance stay in double precision, while Dot and % return a float.
 */
#pragma once

#include "Math/Vectors/Vec2.h"

namespace Corvane
{

/// Two doubles: the range of a slider, a position that needs more than single precision.
struct dVec2
{
    double x = 0, y = 0;

    constexpr dVec2() = default;
    // Explicit, so a factor has to be written out: v * dVec2(2), not v * 2.
    explicit constexpr dVec2(double v) : x(v), y(v) {}
    constexpr dVec2(double x, double y) : x(x), y(y) {}

    double& operator[](int index) { return index == 0 ? x : index == 1 ? y : (IndexError(), x); }
    const double& operator[](int index) const { return const_cast<dVec2&>(*this)[index]; }

    // Lexicographic. There is no equality: scripts compare these values by identity.
    constexpr bool operator<(const dVec2& b) const { return x != b.x ? x < b.x : y < b.y; }
    // Swaps the operands so that the order is defined in one place, the operator above.
    constexpr bool operator>(const dVec2& b) const { return b < *this; }

    constexpr dVec2 operator-() const { return { -x, -y }; }
    constexpr dVec2 operator+(const dVec2& b) const { return { x + b.x, y + b.y }; }
    constexpr dVec2 operator-(const dVec2& b) const { return { x - b.x, y - b.y }; }
    constexpr dVec2 operator*(const dVec2& b) const { return { x * b.x, y * b.y }; }
    constexpr dVec2 operator/(const dVec2& b) const { return { x / b.x, y / b.y }; }
    constexpr float operator%(const dVec2& b) const { return Dot(b); }

    constexpr dVec2& operator+=(const dVec2& b) { return *this = *this + b; }
    constexpr dVec2& operator*=(const dVec2& b) { return *this = *this * b; }
    // Multiplies by the reciprocal, so the last digit may differ from a true division.
    constexpr dVec2& operator/=(double d) { return *this *= dVec2(1 / d); }

    // The sum is formed in double and rounded to float only at the end.
    constexpr float Dot(const dVec2& b) const { return static_cast<float>(x * b.x + y * b.y); }
    // Adds the squares itself because Dot would round them to float.
    double Length() const { return std::sqrt(x * x + y * y); }
    double Distance(const dVec2& b) const { return (b - *this).Length(); }
    dVec2 Normalize() const; ///< zero stays zero

    WString ToString() const;
    LuaObject Debug(lua_State* L) const;

    static void BindClass(lua_State* L);
};

inline dVec2 dVec2::Normalize() const
{
    const double length = Length();
    // A not-a-number length also fails this test and gives the zero vector, unlike in Vec2, where
    // it spreads.
    return length > 0 ? *this * dVec2(1 / length) : dVec2();
}

}
