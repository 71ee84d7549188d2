/*
 * Builds 4x4 transforms and takes them apart again. Scale is read as the length of each of the
 * first three rows, so a mirrored axis reads back with a positive scale. Euler, quaternion and
 * projection arithmetic comes from the `Matrix` and `Rotation` templates. Their results replace
 * all four rows, so methods that must keep the translation copy row t first and put it back
 * afterwards.
 */
#include "Math/Mat4.h"

#include "Core/WString.h"
#include "Math/Math.h"
#include "Math/MatrixFunctions.h"
#include "Math/Quat.h"

namespace Corvane
{

Mat4::Mat4(const float* elements) : Mat4(Matrix::FromElements<Mat4>(elements)) {}

Mat4::Mat4(const Vec3& position, const Quat& rotation, const Vec3& scale)
    : Mat4(Matrix::Transform<Mat4>(position, rotation, scale))
{
}

Mat4::Mat4(const Vec3& position, const Vec3& rotation, const Vec3& scale) : Mat4(Matrix::FromEuler<Mat4>(rotation))
{
    *this = { i * scale.x, j * scale.y, k * scale.z, Vec4(position, 1) };
}

bool Mat4::operator<(const Mat4& b) const
{
    return Matrix::AnyLess(*this, b);
}

Mat4 Mat4::Transpose() const
{
    return Matrix::Transpose(*this);
}

Vec3 Mat4::GetScale() const
{
    return { i.xyz().Length(), j.xyz().Length(), k.xyz().Length() };
}

Quat Mat4::GetQuaternion() const
{
    return Rotation::FromScaledRows<Quat>(i.xyz(), j.xyz(), k.xyz());
}

Vec3 Mat4::GetRotation() const
{
    return GetQuaternion().ToEuler();
}

Mat4 Mat4::Normalize() const
{
    return { { i.xyz().Normalize(), 0 }, { j.xyz().Normalize(), 0 }, { k.xyz().Normalize(), 0 }, t };
}

// Positive scale does not change the determinant's sign, but axes of length 1e-16 would give
// 1e-48, which is 0 in a float; unit rows avoid that.
bool Mat4::IsRightHanded() const
{
    return Normalize().Determinant() > 0;
}

void Mat4::MakeTranslation(const Vec3& v)
{
    *this = Mat4();
    t = { v, 1 };
}

void Mat4::MakeScale(const Vec3& s)
{
    *this = { { s.x, 0, 0 }, { 0, s.y, 0 }, { 0, 0, s.z }, Vec3() };
}

void Mat4::RotationX(float angle)
{
    *this = Matrix::AroundX<Mat4>(angle);
}

void Mat4::RotationY(float angle)
{
    *this = Matrix::AroundY<Mat4>(angle);
}

void Mat4::RotationZ(float angle)
{
    *this = Matrix::AroundZ<Mat4>(angle);
}

// Also resets the translation to 0 and the scale to 1, unlike the Euler overload of the same name,
// which puts row t back.
void Mat4::MakeRotation(const Quat& rotation)
{
    MakeTransform(Vec3(), rotation, Vec3(1));
}

void Mat4::MakeTransform(const Vec3& position, const Quat& rotation, const Vec3& scale)
{
    *this = Mat4(position, rotation, scale);
}

void Mat4::SetRotation(const Quat& rotation)
{
    const Vec4 translation = t;
    MakeRotation(rotation);
    t = translation;
}

void Mat4::MakeRotation(const Vec3& euler)
{
    const Vec4 translation = t;
    *this = Matrix::FromEuler<Mat4>(euler);
    t = translation;
}

void Mat4::AlignToVector(const Vec3& direction, int axis)
{
    const auto rows = Rotation::Align(direction, axis, 0.5f);
    i = { rows.i.Normalize(), i.w };
    j = { rows.j.Normalize(), j.w };
    k = { rows.k.Normalize(), k.w };
}

void Mat4::Orthogonalize()
{
    const Vec3 scale = GetScale();
    Vec3 axes[3] = { i.xyz() / Vec3(scale.x), j.xyz() / Vec3(scale.y), k.xyz() / Vec3(scale.z) };
    // Two passes are enough: the first makes one axis perpendicular to the other two, the second
    // settles the pair that is left.
    for (int pass = 0; pass < 2; ++pass)
    {
        // How well each axis agrees with the normal of the other two.
        Vec3 normals[3];
        float agreement[3];
        for (int n = 0; n < 3; ++n)
        {
            normals[n] = axes[(n + 1) % 3].Cross(axes[(n + 2) % 3]).Normalize();
            agreement[n] = normals[n].Dot(axes[n]);
        }
        const float a = std::abs(agreement[0]), b = std::abs(agreement[1]), c = std::abs(agreement[2]);
        // 0.999 is the cosine of about 2.6 degrees, so a smaller skew is left as it is.
        if (a > 0.999f && b > 0.999f && c > 0.999f) return;

        // Picks the axis that agrees least: 0.9, 0.8 and 0.95 choose 1, and three equal values
        // choose 2.
        const int chosen = a < b ? (c > a ? 0 : 2) : (b >= c ? 2 : 1);
        // The sign keeps the axis on its old side, so a mirrored basis stays mirrored.
        axes[chosen] = normals[chosen] * Sign(agreement[chosen]);
        (*this)[chosen] = { axes[chosen] * scale[chosen], 0 };
    }
}

// Takes top before bottom, while Frustum takes bottom before top; all are floats, so a mix-up
// still compiles.
void Mat4::Ortho(float left, float right, float top, float bottom, float near, float far)
{
    *this = Matrix::Ortho<Mat4>(left, right, top, bottom, near, far);
}

void Mat4::Frustum(float left, float right, float bottom, float top, float near, float far)
{
    *this = Matrix::Frustum<Mat4>(left, right, bottom, top, near, far);
}

WString Mat4::ToString() const
{
    return JoinComponents({ i.ToString(), j.ToString(), k.ToString(), t.ToString() });
}

}
