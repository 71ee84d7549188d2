#pragma once

#include "Math/Vectors/iVec2.h"

namespace Corvane
{

/// Four integers: a rectangle (x, y, width, height) or the four sides of a padding.
///
/// One to three numbers fill the rest with the last one: iVec4(1, 2) is (1, 2, 2, 2).
struct iVec4
{
    int x = 0, y = 0, z = 0, w = 0;

    constexpr iVec4() = default;
    explicit constexpr iVec4(int v) : x(v), y(v), z(v), w(v) {}
    constexpr iVec4(int x, int y) : x(x), y(y), z(y), w(y) {}
    constexpr iVec4(int x, int y, int z) : x(x), y(y), z(z), w(z) {}
    constexpr iVec4(int x, int y, int z, int w) : x(x), y(y), z(z), w(w) {}
    constexpr iVec4(const iVec2& position, const iVec2& size) : x(position.x), y(position.y), z(size.x), w(size.y) {}

    /// Every index but 0, 1 and 2 is w.
    constexpr int& operator[](int index) { return index == 0 ? x : index == 1 ? y : index == 2 ? z : w; }
    constexpr const int& operator[](int index) const { return index == 0 ? x : index == 1 ? y : index == 2 ? z : w; }

    constexpr auto operator<=>(const iVec4&) const = default; // lexicographic

    constexpr iVec4 operator-() const { return { -x, -y, -z, -w }; }
    constexpr iVec4 operator+(const iVec4& b) const { return { x + b.x, y + b.y, z + b.z, w + b.w }; }
    constexpr iVec4 operator-(const iVec4& b) const { return { x - b.x, y - b.y, z - b.z, w - b.w }; }
    constexpr iVec4 operator*(const iVec4& b) const { return { x * b.x, y * b.y, z * b.z, w * b.w }; }
    constexpr iVec4 operator/(const iVec4& b) const
    {
        return { Divide(x, b.x), Divide(y, b.y), Divide(z, b.z), Divide(w, b.w) };
    }

    constexpr iVec4& operator+=(const iVec4& b) { return *this = *this + b; }
    constexpr iVec4& operator-=(const iVec4& b) { return *this = *this - b; }

    WString ToString() const;
    LuaObject Debug(lua_State* L) const;

    static void BindClass(lua_State* L);
};

}
