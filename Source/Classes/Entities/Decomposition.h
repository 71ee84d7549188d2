#pragma once

#include "Math/Mat4.h"
#include "Math/Quat.h"

#include <array>
#include <cmath>

namespace Corvane
{

/// The rotation and the scale of a matrix that may mirror.
///
///     const Decomposition parts(entity.matrix, entity.scale);
///
/// A matrix does not tell which axes were mirrored, so the scale keeps the signs of the one that is given. Where those
/// do not fit the matrix's handedness, x changes its sign.
///
/// What an unevenly scaled parent has slanted is put straight: the main axis keeps its direction, and the one before it
/// its side of that. Such a parent slants a rotation that was found so back into the same one: turns there and back add
/// up to nothing.
struct Decomposition
{
    Decomposition(const Mat4& matrix, const Vec3& knownscale, int mainaxis = 2)
    {
        Vec3 signs = GetSigns(knownscale);
        if (matrix.Determinant() * signs.x * signs.y * signs.z < 0) signs.x = -signs.x;
        std::array axes{ matrix.i.xyz() * signs.x, matrix.j.xyz() * signs.y, matrix.k.xyz() * signs.z };
        const Vec3 lengths = matrix.GetScale();
        if (IsSlanted(axes, lengths)) Straighten(axes, mainaxis);
        rotation = Mat4(axes[0], axes[1], axes[2], Vec3()).GetQuaternion();
        scale = lengths * signs;
    }

    /// A matrix that leaves no more than a line of a thing does not tell how that is turned.
    bool HasRotation() const { return (scale.x == 0) + (scale.y == 0) + (scale.z == 0) < 2; }

    static Vec3 GetSigns(const Vec3& v) { return Vec3(v.x < 0 ? -1 : 1, v.y < 0 ? -1 : 1, v.z < 0 ? -1 : 1); }

    Quat rotation;
    Vec3 scale;

private:
    using Axes = std::array<Vec3, 3>;

    static bool IsSlanted(const Axes& axes, const Vec3& lengths)
    {
        constexpr float ROUNDING = 1e-6f;
        return std::abs(axes[0].Dot(axes[1])) > ROUNDING * lengths.x * lengths.y ||
               std::abs(axes[1].Dot(axes[2])) > ROUNDING * lengths.y * lengths.z ||
               std::abs(axes[2].Dot(axes[0])) > ROUNDING * lengths.z * lengths.x;
    }

    static void Straighten(Axes& axes, int mainaxis)
    {
        for (Vec3& axis : axes) axis = axis.Normalize();
        const Vec3& main = axes[mainaxis];
        Vec3 &second = axes[(mainaxis + 2) % 3], &third = axes[(mainaxis + 1) % 3];
        second = RemoveShare(second, main).Normalize();
        third = RemoveShare(RemoveShare(third, main), second);
    }

    /// What remains of one direction beside another. Nothing when they differ by no more than rounding.
    static Vec3 RemoveShare(const Vec3& v, const Vec3& direction)
    {
        const Vec3 rest = v - direction * v.Dot(direction);
        return rest.Length() > 1e-5f ? rest : Vec3();
    }
};

/// What a matrix does to a shape that a part of it does not, wherever the two place it.
inline Mat4 TakeOut(const Mat4& part, const Mat4& matrix)
{
    const auto getaxes = [](const Mat4& m) { return Mat4(m.i.xyz(), m.j.xyz(), m.k.xyz(), Vec3()); };
    return getaxes(part).Inverse() * getaxes(matrix);
}

}
