/*
 * Gives dMat4 the parts that are not inline, largely by calls into the shared Matrix and Rotation
 * templates. Rows i, j and k hold the axes and t the translation. The Make functions replace the
 * whole matrix, apart from the Euler form of MakeRotation, which keeps the translation as
 * SetRotation and AlignToVector do.
 */
#include "Math/dMat4.h"

#include "Core/WString.h"
#include "Math/MatrixFunctions.h"
#include "Math/dQuat.h"

namespace Corvane
{

dMat4::dMat4(const double* elements) : dMat4(Matrix::FromElements<dMat4>(elements)) {}

dMat4::dMat4(const dVec3& position, const dQuat& rotation, const dVec3& scale)
    : dMat4(Matrix::Transform<dMat4>(position, rotation, scale))
{
}

dMat4::dMat4(const dVec3& position, const dVec3& rotation, const dVec3& scale) : dMat4(position, dQuat(rotation), scale)
{
}

bool dMat4::operator<(const dMat4& b) const
{
    return Matrix::AnyLess(*this, b);
}

dMat4 dMat4::Transpose() const
{
    return Matrix::Transpose(*this);
}

dVec3 dMat4::GetScale() const
{
    // The scale is the length of each axis row, so a mirrored axis gives a positive number too: a
    // row of (0, -3, 4) gives 5.
    return { i.xyz().Length(), j.xyz().Length(), k.xyz().Length() };
}

dQuat dMat4::GetQuaternion() const
{
    return Rotation::FromScaledRows<dQuat>(i.xyz(), j.xyz(), k.xyz());
}

dVec3 dMat4::GetRotation() const
{
    return GetQuaternion().ToEuler();
}

dMat4 dMat4::Normalize() const
{
    return { i.Normalize(), j.Normalize(), k.Normalize(), t };
}

void dMat4::MakeTranslation(const dVec3& v)
{
    *this = dMat4();
    t = { v, 1 };
}

void dMat4::MakeScale(const dVec3& s)
{
    *this = { dVec3(s.x, 0, 0), dVec3(0, s.y, 0), dVec3(0, 0, s.z), dVec3() };
}

void dMat4::RotationX(double angle)
{
    *this = Matrix::AroundX<dMat4>(angle);
}

void dMat4::RotationY(double angle)
{
    *this = Matrix::AroundY<dMat4>(angle);
}

void dMat4::RotationZ(double angle)
{
    *this = Matrix::AroundZ<dMat4>(angle);
}

void dMat4::MakeRotation(const dQuat& rotation)
{
    MakeTransform(dVec3(), rotation, dVec3(1));
}

void dMat4::MakeTransform(const dVec3& position, const dQuat& rotation, const dVec3& scale)
{
    *this = dMat4(position, rotation, scale);
}

void dMat4::SetRotation(const dQuat& rotation)
{
    // The quaternion form of MakeRotation builds a new matrix at position zero, so the translation
    // has to be saved first and put back after.
    const dVec4 translation = t;
    MakeRotation(rotation);
    t = translation;
}

void dMat4::MakeRotation(const Vec3& euler)
{
    const dVec4 translation = t;
    *this = Matrix::FromEuler<dMat4>(dVec3(euler));
    t = translation;
}

void dMat4::AlignToVector(const dVec3& direction, int axis)
{
    // Only x, y and z of the axis rows are replaced; each row keeps its w, and t is not touched.
    const auto rows = Rotation::Align(direction, axis, 0.7f);
    i = { rows.i, i.w };
    j = { rows.j, j.w };
    k = { rows.k, k.w };
}

void dMat4::Ortho(double left, double right, double top, double bottom, double near, double far)
{
    *this = Matrix::Ortho<dMat4>(left, right, top, bottom, near, far);
}

// bottom comes before top here, while Ortho takes top first.
void dMat4::Frustum(double left, double right, double bottom, double top, double near, double far)
{
    *this = Matrix::Frustum<dMat4>(left, right, bottom, top, near, far);
}

WString dMat4::ToString() const
{
    return JoinComponents({ i.ToString(), j.ToString(), k.ToString(), t.ToString() });
}

}
