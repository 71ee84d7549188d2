/*
 * Builds quaternions from angles in degrees, blends them and measures the turn between two of
 * them.
 */
#include "Math/dQuat.h"

#include "Core/WString.h"
#include "Math/Math.h"
#include "Math/RotationFunctions.h"

namespace Corvane
{

dQuat::dQuat(const dVec3& euler)
    : dQuat(Rotation::FromEuler<dQuat>(dVec3(Mod(euler.x, 360.0), Mod(euler.y, 360.0), Mod(euler.z, 360.0))))
{
}

dQuat::dQuat(double angle, const dVec3& axis)
{
    // The axis must have length 1 to give a unit quaternion. 90 degrees about (0, 0, 1) make a
    // half angle of 45 and about (0, 0, 0.707, 0.707).
    const double half = angle * 0.5 * Rotation::radians<double>, sine = std::sin(half);
    *this = { axis.x * sine, axis.y * sine, axis.z * sine, std::cos(half) };
}

dQuat dQuat::Normalize() const
{
    const double length = std::sqrt(Dot(*this));
    return { x / length, y / length, z / length, w / length };
}

dQuat dQuat::Slerp(const dQuat& b, double t) const
{
    if (t == 0) return *this;
    if (t == 1 || *this == b) return b;
    return Rotation::Slerp(*this, b, t).Normalize();
}

void dQuat::Slerp(const dQuat& b, double t, dQuat& result) const
{
    result = Rotation::Slerp(*this, b, t);
}

dVec3 dQuat::ToEuler() const
{
    return Rotation::ToEuler<dVec3>(*this);
}

void dQuat::GetAxis(double& angle, dVec3& axis) const
{
    Rotation::GetAxis(*this, angle, axis);
}

dVec3 dQuat::AngularVelocity(const dQuat& b, double time) const
{
    const double dot = Dot(b);
    // b and its negative are the same rotation, and the one with the positive dot product is the
    // shorter way. The call repeats once at most.
    if (dot < 0) return AngularVelocity({ -b.x, -b.y, -b.z, -b.w }, time);

    const dVec3 turn(w * b.x - b.w * x - y * b.z + z * b.y, w * b.y - b.w * y - z * b.x + x * b.z,
                     w * b.z - b.w * z - x * b.y + y * b.x);
    const double square = turn.Dot(turn);
    if (square < 1e-10) return {};
    // For unit quaternions, sine and dot belong to half the turn. With 90 degrees in a time of 0.5
    // both are 0.707, the angle is 90 and the result has length 180.
    const double sine = std::sqrt(square), angle = 2 * std::atan2(sine, dot) * Rotation::degrees<double>;
    return turn * dVec3(angle / time / sine);
}

WString dQuat::ToString() const
{
    return JoinComponents({ x, y, z, w });
}

}
