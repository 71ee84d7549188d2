#pragma once

#include "Math/Mat4.h"

namespace Corvane
{

/// A rotation, with or without scale; rows are the images of the axes. A Quat passes where a Mat3 is asked.
struct Mat3
{
    Vec3 i{ 1, 0, 0 }, j{ 0, 1, 0 }, k{ 0, 0, 1 };

    constexpr Mat3() = default;
    constexpr Mat3(const Vec3& i, const Vec3& j, const Vec3& k) : i(i), j(j), k(k) {}
    explicit constexpr Mat3(const Mat4& m) : i(m.i.xyz()), j(m.j.xyz()), k(m.k.xyz()) {}
    Mat3(const Quat& rotation);

    /// Every index but 1 and 2 is row i.
    constexpr Vec3& operator[](int row) { return row == 1 ? j : row == 2 ? k : i; }
    constexpr const Vec3& operator[](int row) const { return row == 1 ? j : row == 2 ? k : i; }

    constexpr bool operator==(const Mat3&) const = default;

    constexpr Vec3 operator*(const Vec3& v) const { return i * v.x + j * v.y + k * v.z; }
    constexpr Mat3 operator*(const Mat3& b) const { return { *this * b.i, *this * b.j, *this * b.k }; } ///< b first

    constexpr float Determinant() const { return i.Dot(j.Cross(k)); }
    Mat3 Inverse() const;
    constexpr Mat3 Transpose() const { return { { i.x, j.x, k.x }, { i.y, j.y, k.y }, { i.z, j.z, k.z } }; }
    Quat GetQuaternion() const;

    /// A basis whose given axis points along the direction; the other rows are shorter than 1, axis 1 mirrors.
    void AlignToVector(const Vec3& direction, int axis);

    WString ToString() const;
    LuaObject Debug(lua_State* L) const;

    static void BindClass(lua_State* L);
};

// Whether any element is smaller, or greater: no ordering, both can hold. Quaternions compare this way too.
bool operator<(const Mat3& a, const Mat3& b);
bool operator>(const Mat3& a, const Mat3& b);

}
