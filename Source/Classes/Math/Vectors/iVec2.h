#pragma once

#include "Math/Scalar.h"

#include <compare>

struct lua_State;

namespace Corvane
{

class LuaObject;
class WString;

/// Two integers: a position or size in pixels.
///
///     const iVec2 centre = position + size / 2;
///
/// Division by zero gives 0. The order is lexicographic, as keys of ordered containers need it.
struct iVec2
{
    int x = 0, y = 0;

    constexpr iVec2() = default;
    explicit constexpr iVec2(int v) : x(v), y(v) {}
    constexpr iVec2(int x, int y) : x(x), y(y) {}

    int& operator[](int index) { return index == 0 ? x : index == 1 ? y : (IndexError(), x); }
    const int& operator[](int index) const { return const_cast<iVec2&>(*this)[index]; }

    constexpr auto operator<=>(const iVec2&) const = default;

    constexpr iVec2 operator-() const { return { -x, -y }; }
    constexpr iVec2 operator+(const iVec2& b) const { return { x + b.x, y + b.y }; }
    constexpr iVec2 operator-(const iVec2& b) const { return { x - b.x, y - b.y }; }
    constexpr iVec2 operator*(const iVec2& b) const { return { x * b.x, y * b.y }; }
    constexpr iVec2 operator/(const iVec2& b) const { return { Divide(x, b.x), Divide(y, b.y) }; }

    /// In single precision, then toward zero.
    constexpr iVec2 operator*(float f) const { return { Truncate(float(x) * f), Truncate(float(y) * f) }; }
    constexpr iVec2 operator/(float f) const
    {
        return f == 0 ? iVec2() : iVec2(Truncate(float(x) / f), Truncate(float(y) / f));
    }

    constexpr iVec2& operator+=(const iVec2& b) { return *this = *this + b; }
    constexpr iVec2& operator-=(const iVec2& b) { return *this = *this - b; }
    constexpr iVec2& operator*=(const iVec2& b) { return *this = *this * b; }
    constexpr iVec2& operator/=(const iVec2& b) { return *this = *this / b; }

    WString ToString() const;
    LuaObject Debug(lua_State* L) const;

    static void BindClass(lua_State* L);
};

}
