#pragma once

#include "Math/Vectors/Vec3.h"

namespace Corvane
{

/// A rotation as a quaternion; (x, y, z) is the vector part.
///
///     const Quat rotation(Vec3(pitch, yaw, roll));    // degrees; roll turns first, then pitch, then yaw
///     const Quat both = first * second;               // turns by the first, then by the second
///     const Vec3 point = Mat3(rotation) * Vec3(1, 0, 0);
///
/// Values are used as they are: only `Normalize` and the `Slerp` that returns a value give unit length.
struct Quat
{
    float x = 0, y = 0, z = 0, w = 1;

    constexpr Quat() = default;
    constexpr Quat(float x, float y, float z, float w) : x(x), y(y), z(z), w(w) {}
    explicit Quat(const Vec3& euler);
    Quat(float angle, const Vec3& axis); ///< turns the other way round than Euler angles do

    constexpr bool operator==(const Quat&) const = default;

    constexpr Quat operator*(const Quat& b) const;
    constexpr Quat& operator*=(const Quat& b) { return *this = *this * b; }

    constexpr Quat Inverse() const { return { -x, -y, -z, w }; } ///< of a unit quaternion
    constexpr float Dot(const Quat& b) const { return x * b.x + y * b.y + z * b.z + w * b.w; }
    constexpr Quat Cross(const Vec3& v) const { return { y * v.z - z * v.y, z * v.x - x * v.z, x * v.y - y * v.x, w }; }
    Quat Normalize() const;

    /// The shorter way from this rotation to b. t is not limited to 0 ... 1.
    Quat Slerp(const Quat& b, float t) const;
    void Slerp(const Quat& b, float t, Quat& result) const; ///< leaves the length as it comes out

    Vec3 ToEuler() const; ///< pitch, yaw and roll in degrees
    Vec3 Euler() const { return ToEuler(); }
    void GetAxis(float& angle, Vec3& axis) const; ///< zero axis for no rotation

    WString ToString() const;
    LuaObject Debug(lua_State* L) const;

    static void BindClass(lua_State* L);
};

constexpr Quat Quat::operator*(const Quat& b) const
{
    return { w * b.x + x * b.w + y * b.z - z * b.y, w * b.y + y * b.w + z * b.x - x * b.z,
             w * b.z + z * b.w + x * b.y - y * b.x, w * b.w - x * b.x - y * b.y - z * b.z };
}

}
