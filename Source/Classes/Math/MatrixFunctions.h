/*
 * Builds and rearranges 4x4 matrices in either precision from raw elements, angles in degrees,
 * scale and view volumes. Rows i, j and k hold where the axes go and t holds the translation, so
 * in a product the right factor acts first.
 */
#pragma once

#include "Math/RotationFunctions.h"

/// What Mat4 and dMat4, the M of these templates, do alike.
namespace Corvane::Matrix
{

template<class M>
M FromElements(const auto* m)
{
    // The typed last row settles which constructor the empty braces mean.
    if (!m) return { {}, {}, {}, decltype(M::t)() };
    return { m[0], m[1], m[2], m[3], m[4], m[5], m[6], m[7], m[8], m[9], m[10], m[11], m[12], m[13], m[14], m[15] };
}

template<class M>
bool AnyLess(const M& a, const M& b)
{
    // Not an ordering: two matrices can each be less than the other. The qualified name keeps this
    // template itself out of the candidates.
    return Corvane::AnyLess(a.i, b.i) || Corvane::AnyLess(a.j, b.j) || Corvane::AnyLess(a.k, b.k) ||
           Corvane::AnyLess(a.t, b.t);
}

template<class M>
M Transpose(const M& m)
{
    return { m.i.x, m.j.x, m.k.x, m.t.x, m.i.y, m.j.y, m.k.y, m.t.y,
             m.i.z, m.j.z, m.k.z, m.t.z, m.i.w, m.j.w, m.k.w, m.t.w };
}

template<class M, class V>
M Transform(const V& position, const auto& rotation, const V& scale)
{
    const auto rows = Rotation::GetRows<V>(rotation);
    // Scaling whole rows makes the scale act along the axes before they are turned.
    return { rows.i * V(scale.x), rows.j * V(scale.y), rows.k * V(scale.z), position };
}

template<class M, class T>
M AroundX(T angle)
{
    const T s = std::sin(angle * Rotation::radians<T>), c = std::cos(angle * Rotation::radians<T>);
    // At 90 degrees y goes to z: row j becomes about (0, 0, 1).
    return { 1, 0, 0, 0, 0, c, s, 0, 0, -s, c, 0, 0, 0, 0, 1 };
}

template<class M, class T>
M AroundY(T angle)
{
    const T s = std::sin(angle * Rotation::radians<T>), c = std::cos(angle * Rotation::radians<T>);
    return { c, 0, -s, 0, 0, 1, 0, 0, s, 0, c, 0, 0, 0, 0, 1 };
}

template<class M, class T>
M AroundZ(T angle)
{
    const T s = std::sin(angle * Rotation::radians<T>), c = std::cos(angle * Rotation::radians<T>);
    return { c, s, 0, 0, -s, c, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1 };
}

/// By roll, then pitch, then yaw. Not-a-number counts as 0.
template<class M, class V>
M FromEuler(const V& euler)
{
    const auto known = [](auto angle) { return angle == angle ? angle : 0; };
    return AroundY<M>(known(euler.y)) * AroundX<M>(known(euler.x)) * AroundZ<M>(known(euler.z));
}

template<class M, class T>
M Ortho(T left, T right, T top, T bottom, T near, T far)
{
    using V = decltype(M::i);
    const T width = right - left, height = top - bottom, depth = far - near;
    // Left, bottom and near land on -1, right, top and far on 1: with near 1 and far 3, z = 1
    // gives 1 - 2 = -1. Top comes before bottom here, unlike in Frustum.
    return { V(2 / width, 0, 0, 0), V(0, 2 / height, 0, 0), V(0, 0, 2 / depth, 0),
             V(-(left + right) / width, -(top + bottom) / height, -(near + far) / depth, 1) };
}

template<class M, class T>
M Frustum(T left, T right, T bottom, T top, T near, T far)
{
    using V = decltype(M::i);
    const T width = right - left, height = top - bottom, depth = far - near;
    // The -1 puts -z into w, so the later division by w shrinks what is far away; z = -near ends
    // at -1, z = -far at 1.
    return { V(2 * near / width, 0, 0, 0), V(0, 2 * near / height, 0, 0),
             V((right + left) / width, (top + bottom) / height, -(far + near) / depth, -1),
             V(0, 0, -2 * far * near / depth, 0) };
}

}
