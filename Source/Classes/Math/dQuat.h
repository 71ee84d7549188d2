#pragma once

#include "Math/Quat.h"
#include "Math/Vectors/dVec3.h"

namespace Corvane
{

/// The double-precision twin of Quat. A Quat passes where a dQuat is asked.
struct dQuat
{
    double x = 0, y = 0, z = 0, w = 1;

    constexpr dQuat() = default;
    constexpr dQuat(double x, double y, double z, double w) : x(x), y(y), z(z), w(w) {}
    constexpr dQuat(const Quat& q) : x(q.x), y(q.y), z(q.z), w(q.w) {}
    explicit dQuat(const dVec3& euler);
    dQuat(double angle, const dVec3& axis); ///< turns the other way round than Euler angles do

    constexpr bool operator==(const dQuat&) const = default;

    constexpr dQuat operator*(const dQuat& b) const;

    constexpr dQuat Inverse() const { return { -x, -y, -z, w }; } ///< of a unit quaternion
    constexpr double Dot(const dQuat& b) const { return x * b.x + y * b.y + z * b.z + w * b.w; }
    constexpr dQuat Cross(const dVec3& v) const
    {
        return { y * v.z - z * v.y, z * v.x - x * v.z, x * v.y - y * v.x, w };
    }
    dQuat Normalize() const;

    /// The shorter way from this rotation to b. t is not limited to 0 ... 1.
    dQuat Slerp(const dQuat& b, double t) const;
    void Slerp(const dQuat& b, double t, dQuat& result) const; ///< leaves the length as it comes out

    dVec3 ToEuler() const;                          ///< pitch, yaw and roll in degrees
    void GetAxis(double& angle, dVec3& axis) const; ///< zero axis for no rotation

    /// The turn from here to b in degrees per unit of time.
    dVec3 AngularVelocity(const dQuat& b, double time) const;

    WString ToString() const;
    LuaObject Debug(lua_State* L) const;

    static void BindClass(lua_State* L);
};

constexpr dQuat dQuat::operator*(const dQuat& b) const
{
    return { w * b.x + x * b.w + y * b.z - z * b.y, w * b.y + y * b.w + z * b.x - x * b.z,
             w * b.z + z * b.w + x * b.y - y * b.x, w * b.w - x * b.x - y * b.y - z * b.z };
}

}
