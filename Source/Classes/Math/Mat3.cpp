/*
 * Converts between 3x3 rows and quaternions, leaning on Mat4 and the `Rotation` templates for the
 * heavier arithmetic.
 */
#include "Math/Mat3.h"

#include "Core/WString.h"
#include "Math/Quat.h"
#include "Math/RotationFunctions.h"

namespace Corvane
{

Mat3::Mat3(const Quat& rotation)
{
    const auto rows = Rotation::GetRows<Vec3>(rotation);
    *this = { rows.i, rows.j, rows.k };
}

// Goes through a Mat4 with zero translation. This divides by the determinant, which must not be 0,
// so a scaled row (2, 0, 0) comes back as (0.5, 0, 0) where a transpose would keep the 2.
Mat3 Mat3::Inverse() const
{
    return Mat3(Mat4(i, j, k, Vec3()).Inverse());
}

Quat Mat3::GetQuaternion() const
{
    return Rotation::FromScaledRows<Quat>(i, j, k);
}

void Mat3::AlignToVector(const Vec3& direction, int axis)
{
    const auto rows = Rotation::Align(direction, axis, 0.7f);
    *this = { rows.i, rows.j, rows.k };
}

WString Mat3::ToString() const
{
    return JoinComponents({ i.ToString(), j.ToString(), k.ToString() });
}

bool operator<(const Mat3& a, const Mat3& b)
{
    return AnyLess(a.i, b.i) || AnyLess(a.j, b.j) || AnyLess(a.k, b.k);
}

bool operator>(const Mat3& a, const Mat3& b)
{
    return b < a;
}

}
