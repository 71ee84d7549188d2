#pragma once

#include "Math/Mat4.h"
#include "Math/Vectors/dVec4.h"

namespace Corvane
{

struct dQuat;

/// The double-precision twin of Mat4, with the same rules. A Mat4 passes where a dMat4 is asked.
struct dMat4
{
    dVec4 i{ 1, 0, 0, 0 }, j{ 0, 1, 0, 0 }, k{ 0, 0, 1, 0 }, t{ 0, 0, 0, 1 };

    constexpr dMat4() = default;
    constexpr dMat4(const Mat4& m) : i(m.i), j(m.j), k(m.k), t(m.t) {}
    constexpr dMat4(double m00, double m01, double m02, double m03, double m10, double m11, double m12, double m13,
                    double m20, double m21, double m22, double m23, double m30, double m31, double m32, double m33)
        : i(m00, m01, m02, m03), j(m10, m11, m12, m13), k(m20, m21, m22, m23), t(m30, m31, m32, m33)
    {
    }
    explicit dMat4(const double* elements); ///< 16 in row order; null gives zeros
    constexpr dMat4(const dVec4& i, const dVec4& j, const dVec4& k, const dVec4& t) : i(i), j(j), k(k), t(t) {}
    constexpr dMat4(const dVec3& i, const dVec3& j, const dVec3& k, const dVec3& t) : i(i, 0), j(j, 0), k(k, 0), t(t, 1)
    {
    }
    dMat4(const dVec3& position, const dQuat& rotation, const dVec3& scale);
    dMat4(const dVec3& position, const dVec3& rotation, const dVec3& scale);

    /// Every index but 1, 2 and 3 is row i.
    constexpr dVec4& operator[](int row) { return row == 1 ? j : row == 2 ? k : row == 3 ? t : i; }
    constexpr const dVec4& operator[](int row) const { return row == 1 ? j : row == 2 ? k : row == 3 ? t : i; }

    constexpr bool operator==(const dMat4&) const = default;

    // Whether any element is smaller, or greater: no ordering, both can hold.
    bool operator<(const dMat4& b) const;
    bool operator>(const dMat4& b) const { return b < *this; }

    constexpr dMat4 operator*(const dMat4& b) const { return Matrix::Multiply(*this, b); }
    constexpr dMat4& operator*=(const dMat4& b) { return *this = *this * b; }
    constexpr dVec3 operator*(const dVec3& p) const { return Matrix::TransformPoint(*this, p); }

    constexpr double Determinant() const { return i.xyz().Dot(j.xyz().Cross(k.xyz())); } ///< of the axes
    constexpr dMat4 Inverse() const { return Matrix::AffineInverse(*this); }             ///< of an affine matrix
    dMat4 Transpose() const;
    dVec3 GetScale() const;
    constexpr dVec3 GetTranslation() const { return t.xyz(); }
    dQuat GetQuaternion() const;
    dVec3 GetRotation() const;
    dMat4 Normalize() const; ///< rows of length 1 over all four components

    void MakeIdentity() { *this = dMat4(); }
    void MakeTranslation(const dVec3& v);
    void MakeTranslation(double x, double y, double z) { MakeTranslation(dVec3(x, y, z)); }
    void MakeScale(const dVec3& s);
    void RotationX(double angle);
    void RotationY(double angle);
    void RotationZ(double angle);
    void MakeRotation(const dQuat& rotation);
    void MakeTransform(const dVec3& position, const dQuat& rotation, const dVec3& scale);

    // These keep the translation.
    void SetRotation(const dQuat& rotation);
    void MakeRotation(float pitch, float yaw, float roll) { MakeRotation(Vec3(pitch, yaw, roll)); }
    void MakeRotation(const Vec3& euler);
    void AlignToVector(const dVec3& direction, int axis); ///< the other rows are shorter than 1, axis 1 mirrors

    void Ortho(double left, double right, double top, double bottom, double near, double far);
    void Frustum(double left, double right, double bottom, double top, double near, double far);

    WString ToString() const;
    LuaObject Debug(lua_State* L) const;

    static void BindClass(lua_State* L);
};

}
