/*
 * Holds the parts of Quat that need trigonometry or text, mostly by handing the work to the
 * templates in Rotation.
 */
#include "Math/Quat.h"

#include "Core/WString.h"
#include "Math/Math.h"
#include "Math/RotationFunctions.h"

namespace Corvane
{

// Whole turns drop out first: 370 degrees gives the quaternion of 10, not its negative.
Quat::Quat(const Vec3& euler)
    : Quat(Rotation::FromEuler<Quat>(Vec3(Mod(euler.x, 360.0f), Mod(euler.y, 360.0f), Mod(euler.z, 360.0f))))
{
}

Quat::Quat(float angle, const Vec3& axis)
{
    // The axis must have length 1 to give a unit quaternion.
    const float half = angle * 0.5f * Rotation::radians<float>, sine = std::sin(half);
    *this = { axis.x * sine, axis.y * sine, axis.z * sine, std::cos(half) };
}

Quat Quat::Normalize() const
{
    const float length = std::sqrt(Dot(*this));
    return { x / length, y / length, z / length, w / length };
}

Quat Quat::Slerp(const Quat& b, float t) const
{
    // The ends and equal values come back as stored, not normalized.
    if (t == 0) return *this;
    if (t == 1 || *this == b) return b;
    return Rotation::Slerp(*this, b, t).Normalize();
}

void Quat::Slerp(const Quat& b, float t, Quat& result) const
{
    result = Rotation::Slerp(*this, b, t);
}

Vec3 Quat::ToEuler() const
{
    return Rotation::ToEuler<Vec3>(*this);
}

void Quat::GetAxis(float& angle, Vec3& axis) const
{
    Rotation::GetAxis(*this, angle, axis);
}

WString Quat::ToString() const
{
    return JoinComponents({ x, y, z, w });
}

}
