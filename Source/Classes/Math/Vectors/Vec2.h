/*
 * Defines a pair of floats as a plain value whose arithmetic works on each component and returns a
 * new object. The compound operators assign the result of the binary ones back, while length,
 * distance and unit vector come down to Dot. The string and Lua types are only forward-declared
 * here.
 */
#pragma once

#include "Math/Scalar.h"

#include <compare>

struct lua_State;

namespace Corvane
{

class LuaObject;
class WString;

/// Two floats: a texture coordinate, a range, a position or size on a surface.
struct Vec2
{
    float x = 0, y = 0;

    constexpr Vec2() = default;
    // Being explicit, it keeps a bare number from becoming a vector: v += 2.0f does not compile, v
    // += Vec2(2.0f) does.
    explicit constexpr Vec2(float v) : x(v), y(v) {}
    constexpr Vec2(float x, float y) : x(x), y(y) {}

    // For an index other than 0 and 1, IndexError runs first; if it returns, the result is x.
    float& operator[](int index) { return index == 0 ? x : index == 1 ? y : (IndexError(), x); }
    const float& operator[](int index) const { return const_cast<Vec2&>(*this)[index]; }

    constexpr auto operator<=>(const Vec2&) const = default; // lexicographic

    constexpr Vec2 operator-() const { return { -x, -y }; }
    constexpr Vec2 operator+(const Vec2& b) const { return { x + b.x, y + b.y }; }
    constexpr Vec2 operator-(const Vec2& b) const { return { x - b.x, y - b.y }; }
    constexpr Vec2 operator*(const Vec2& b) const { return { x * b.x, y * b.y }; }
    constexpr Vec2 operator/(const Vec2& b) const { return { x / b.x, y / b.y }; }
    constexpr Vec2 operator+(float s) const { return { x + s, y + s }; }
    constexpr Vec2 operator-(float s) const { return { x - s, y - s }; }
    constexpr Vec2 operator*(float s) const { return { x * s, y * s }; }
    constexpr Vec2 operator/(float s) const { return { x / s, y / s }; }

    // The right side is complete before the assignment, so even v -= v works from the old
    // components.
    constexpr Vec2& operator+=(const Vec2& b) { return *this = *this + b; }
    constexpr Vec2& operator-=(const Vec2& b) { return *this = *this - b; }
    constexpr Vec2& operator*=(const Vec2& b) { return *this = *this * b; }
    constexpr Vec2& operator/=(const Vec2& b) { return *this = *this / b; }

    constexpr float Dot(const Vec2& b) const { return x * b.x + y * b.y; }
    float Length() const { return std::sqrt(Dot(*this)); }
    float Distance(const Vec2& b) const { return (b - *this).Length(); }
    Vec2 Normalize() const; ///< zero stays zero

    WString ToString() const;
    LuaObject Debug(lua_State* L) const;

    static void BindClass(lua_State* L);
};

inline Vec2 Vec2::Normalize() const
{
    const float length = Length();
    // (3, 4) has length 5 and becomes about (0.6, 0.8). The test keeps zero from being multiplied
    // by infinity, which would give not-a-number.
    return length == 0 ? Vec2() : *this * (1 / length);
}

}
