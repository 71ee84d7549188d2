#pragma once

#include "Math/Mat4.h"
#include "Math/Quat.h"

namespace Corvane
{

/// The rotation and the scale of a matrix that may mirror.
///
///     const Decomposition parts(entity.matrix, entity.scale);
///
/// A matrix does not tell which axes were mirrored, so the scale keeps the signs of the one that is given. Where those
/// do not fit the matrix's handedness, x changes its sign.
struct Decomposition
{
    Decomposition(const Mat4& matrix, const Vec3& knownscale)
    {
        Vec3 signs = GetSigns(knownscale);
        if (matrix.Determinant() * signs.x * signs.y * signs.z < 0) signs.x = -signs.x;
        const Mat4 unmirrored(matrix.i.xyz() * signs.x, matrix.j.xyz() * signs.y, matrix.k.xyz() * signs.z, Vec3());
        rotation = unmirrored.GetQuaternion();
        scale = matrix.GetScale() * signs;
    }

    /// A matrix that leaves no more than a line of a thing does not tell how that is turned.
    bool HasRotation() const { return (scale.x == 0) + (scale.y == 0) + (scale.z == 0) < 2; }

    static Vec3 GetSigns(const Vec3& v) { return Vec3(v.x < 0 ? -1 : 1, v.y < 0 ? -1 : 1, v.z < 0 ? -1 : 1); }

    Quat rotation;
    Vec3 scale;
};

/// What a matrix does to a shape that a part of it does not, wherever the two place it.
inline Mat4 TakeOut(const Mat4& part, const Mat4& matrix)
{
    const auto getaxes = [](const Mat4& m) { return Mat4(m.i.xyz(), m.j.xyz(), m.k.xyz(), Vec3()); };
    return getaxes(part).Inverse() * getaxes(matrix);
}

}
