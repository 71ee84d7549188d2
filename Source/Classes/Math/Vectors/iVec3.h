/*
 * Defines three integers with arithmetic on each component. Sums and products must fit in an int,
 * because signed overflow is undefined in C++. Debug is virtual, so each object carries more than
 * its three numbers and is larger than three ints.
 */
#pragma once

#include "Math/Vectors/iVec2.h"

namespace Corvane
{

/// Three integers: a texture size with depth, a cell of a grid.
///
/// It has a table of virtual operations: never copy it as bytes.
struct iVec3
{
    int x = 0, y = 0, z = 0;

    constexpr iVec3() = default;
    explicit constexpr iVec3(int v) : x(v), y(v), z(v) {}
    // Unlike Vec3 there is no form for two numbers, so z must be given.
    constexpr iVec3(int x, int y, int z) : x(x), y(y), z(z) {}

    int& operator[](int index) { return index == 0 ? x : index == 1 ? y : index == 2 ? z : (IndexError(), x); }
    const int& operator[](int index) const { return const_cast<iVec3&>(*this)[index]; }

    // Only x, y and z take part, in that order: (1, 5, 0) is below (1, 5, 2).
    constexpr auto operator<=>(const iVec3&) const = default; // lexicographic

    constexpr iVec3 operator-() const { return { -x, -y, -z }; }
    constexpr iVec3 operator+(const iVec3& b) const { return { x + b.x, y + b.y, z + b.z }; }
    constexpr iVec3 operator-(const iVec3& b) const { return { x - b.x, y - b.y, z - b.z }; }
    constexpr iVec3 operator*(const iVec3& b) const { return { x * b.x, y * b.y, z * b.z }; }
    // Uses the same Divide as iVec2, where a zero divisor gives 0.
    constexpr iVec3 operator/(const iVec3& b) const { return { Divide(x, b.x), Divide(y, b.y), Divide(z, b.z) }; }

    constexpr iVec3& operator+=(const iVec3& b) { return *this = *this + b; }
    constexpr iVec3& operator-=(const iVec3& b) { return *this = *this - b; }
    constexpr iVec3& operator*=(const iVec3& b) { return *this = *this * b; }
    constexpr iVec3& operator/=(const iVec3& b) { return *this = *this / b; }

    WString ToString() const;
    // A class derived from iVec3 can override this, which is what makes the type polymorphic.
    virtual LuaObject Debug(lua_State* L) const;

    static void BindClass(lua_State* L);
};

}
