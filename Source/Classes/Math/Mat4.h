#pragma once

#include "Math/MatrixArithmetic.h"
#include "Math/Vectors/Vec4.h"

#include <type_traits>

namespace Corvane
{

struct Quat;

/// A transform: rows i, j and k are the images of the axes, row t is the translation.
///
///     const Mat4 world = parent * local;          // applies local first
///     const Vec3 point = world * Vec3(1, 0, 0);
///     const Vec3 back = world.Inverse() * point;
///
/// Angles are in degrees.
struct Mat4
{
    Vec4 i{ 1, 0, 0, 0 }, j{ 0, 1, 0, 0 }, k{ 0, 0, 1, 0 }, t{ 0, 0, 0, 1 };

    constexpr Mat4() = default;

    /// A diagonal of three: Mat4(1) is not the identity, its last element is 0.
    template<class Number>
    requires std::is_arithmetic_v<Number>
    explicit constexpr Mat4(Number v) : i(float(v), 0, 0, 0), j(0, float(v), 0, 0), k(0, 0, float(v), 0), t(0, 0, 0, 0)
    {
    }
    constexpr Mat4(float m00, float m01, float m02, float m03, float m10, float m11, float m12, float m13, float m20,
                   float m21, float m22, float m23, float m30, float m31, float m32, float m33)
        : i(m00, m01, m02, m03), j(m10, m11, m12, m13), k(m20, m21, m22, m23), t(m30, m31, m32, m33)
    {
    }
    explicit Mat4(const float* elements); ///< 16 in row order; null gives zeros
    constexpr Mat4(const Vec4& i, const Vec4& j, const Vec4& k, const Vec4& t) : i(i), j(j), k(k), t(t) {}
    constexpr Mat4(const Vec3& i, const Vec3& j, const Vec3& k, const Vec3& t) : i(i, 0), j(j, 0), k(k, 0), t(t, 1) {}
    Mat4(const Vec3& position, const Quat& rotation, const Vec3& scale);
    Mat4(const Vec3& position, const Vec3& rotation, const Vec3& scale);

    /// Every index but 1, 2 and 3 is row i.
    constexpr Vec4& operator[](int row) { return row == 1 ? j : row == 2 ? k : row == 3 ? t : i; }
    constexpr const Vec4& operator[](int row) const { return row == 1 ? j : row == 2 ? k : row == 3 ? t : i; }

    constexpr bool operator==(const Mat4&) const = default;

    // Whether any element is smaller, or greater: no ordering, both can hold.
    bool operator<(const Mat4& b) const;
    bool operator>(const Mat4& b) const { return b < *this; }

    constexpr Mat4 operator*(const Mat4& b) const { return Matrix::Multiply(*this, b); }
    constexpr Mat4& operator*=(const Mat4& b) { return *this = *this * b; }
    constexpr Vec3 operator*(const Vec3& p) const { return Matrix::TransformPoint(*this, p); }
    constexpr Vec4 operator*(const Vec4& v) const { return Matrix::Weigh(*this, v); }

    constexpr float Determinant() const { return i.xyz().Dot(j.xyz().Cross(k.xyz())); } ///< of the axes
    constexpr Mat4 Inverse() const { return Matrix::AffineInverse(*this); }             ///< of an affine matrix
    Mat4 Transpose() const;
    Vec3 GetScale() const;
    constexpr Vec3 GetTranslation() const { return t.xyz(); }
    Quat GetQuaternion() const;
    Vec3 GetRotation() const;
    Mat4 Normalize() const; ///< without scale
    bool IsRightHanded() const;

    void MakeIdentity() { *this = Mat4(); }
    void MakeTranslation(const Vec3& v);
    void MakeTranslation(float x, float y, float z) { MakeTranslation(Vec3(x, y, z)); }
    void MakeScale(const Vec3& s);
    void RotationX(float angle);
    void RotationY(float angle);
    void RotationZ(float angle);
    void MakeRotation(const Quat& rotation);
    void MakeTransform(const Vec3& position, const Quat& rotation, const Vec3& scale);

    // These keep the translation.
    void SetRotation(const Quat& rotation);
    void MakeRotation(float pitch, float yaw, float roll) { MakeRotation(Vec3(pitch, yaw, roll)); }
    void MakeRotation(const Vec3& euler);
    void AlignToVector(const Vec3& direction, int axis); ///< axis 1 gives a mirrored basis
    void Orthogonalize();                                ///< removes skew, keeps scale

    void Ortho(float left, float right, float top, float bottom, float near, float far);
    void Frustum(float left, float right, float bottom, float top, float near, float far);

    WString ToString() const;
    LuaObject Debug(lua_State* L) const;

    static void BindClass(lua_State* L);
};

}
