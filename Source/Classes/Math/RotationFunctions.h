#pragma once

#include "Math/Scalar.h"

#include <algorithm>

/// What the single- and the double-precision rotations and matrices do alike. V is a vector, Q a quaternion.
namespace Corvane::Rotation
{

template<class T>
inline constexpr T radians = T(0.0174532925); // of one degree
template<class T>
inline constexpr T degrees = T(57.2957795785523); // of one radian

/// The images of the axes.
template<class V>
struct Rows
{
    V i, j, k;
};

template<class V>
Rows<V> GetRows(const auto& q)
{
    return { V(1 - 2 * (q.y * q.y + q.z * q.z), 2 * (q.x * q.y - q.w * q.z), 2 * (q.x * q.z + q.w * q.y)),
             V(2 * (q.x * q.y + q.w * q.z), 1 - 2 * (q.x * q.x + q.z * q.z), 2 * (q.y * q.z - q.w * q.x)),
             V(2 * (q.x * q.z - q.w * q.y), 2 * (q.y * q.z + q.w * q.x), 1 - 2 * (q.x * q.x + q.y * q.y)) };
}

/// The rotation whose rows are i, j and k, all of length 1.
template<class Q, class V>
Q FromRows(const V& i, const V& j, const V& k)
{
    using T = Scalar<V>;
    const T trace = i.x + j.y + k.z, x = i.x - j.y - k.z, y = j.y - i.x - k.z, z = k.z - i.x - j.y;
    const T largest = std::max({ trace, x, y, z }); // of equal ones the first
    const T s = std::sqrt(largest + 1) / 2, f = T(0.25) / s;
    if (largest == trace) return Q((k.y - j.z) * f, (i.z - k.x) * f, (j.x - i.y) * f, s);
    if (largest == x) return Q(s, (j.x + i.y) * f, (k.x + i.z) * f, (k.y - j.z) * f);
    if (largest == y) return Q((j.x + i.y) * f, s, (k.y + j.z) * f, (i.z - k.x) * f);
    return Q(-(k.x + i.z) * f, -(k.y + j.z) * f, -s, (i.y - j.x) * f);
}

/// The rotation of rows that may be scaled, slanted or mirrored, which x is taken for. One row of length 0 follows from
/// the others; with two there is no rotation.
template<class Q, class V>
Q FromScaledRows(V i, V j, V k)
{
    i = i.Normalize();
    j = j.Normalize();
    k = k.Normalize();
    const V none;
    const int missing = (i == none) + (j == none) + (k == none);
    if (missing > 1) return Q();
    if (i == none) i = j.Cross(k);
    if (j == none) j = k.Cross(i);
    if (k == none) k = i.Cross(j);
    if (i.Dot(j.Cross(k)) < 0) i = -i;
    return FromRows<Q>(i, j, k).Normalize(); // slanted rows spoil its length
}

/// A basis whose given axis points along the direction. A helper axis gives the other two; the second one takes over
/// when the direction comes near the first. They are shorter than 1, and axis 1 gives a mirrored basis.
template<class V>
Rows<V> Align(const V& direction, int axis, float limit)
{
    const V n = direction.Normalize();
    V helper = axis == 0 ? V(0, 1, 0) : V(1, 0, 0);
    if (static_cast<float>(std::abs(n.Dot(helper))) > limit) helper = axis == 2 ? V(0, 1, 0) : V(0, 0, 1);
    const V side = n.Cross(helper), third = -n.Cross(side);
    switch (axis)
    {
    case 0: return { n, third, side };
    case 1: return { third, n, side };
    case 2: return { third, side, n };
    default: return {};
    }
}

template<class Q, class V>
Q FromEuler(const V& euler)
{
    using T = Scalar<V>;
    const T half = -radians<T> / 2;
    const T sx = std::sin(euler.x * half), cx = std::cos(euler.x * half);
    const T sy = std::sin(euler.y * half), cy = std::cos(euler.y * half);
    const T sz = std::sin(euler.z * half), cz = std::cos(euler.z * half);
    return Q(sx * cz * cy - cx * sz * sy, cx * cz * sy + sx * sz * cy, cx * sz * cy + sx * cz * sy,
             cx * cz * cy - sx * sz * sy);
}

template<class V>
V ToEuler(const auto& q)
{
    using T = Scalar<V>;
    const T pitch = -std::asin(std::clamp(2 * q.x * q.w + 2 * q.z * q.y, T(-1), T(1))) * degrees<T>;

    // Straight up or down, yaw and roll turn about the same axis: yaw takes it all. Nearer to 90 degrees, rounding
    // would decide the angles.
    if (std::abs(pitch) > T(89.9))
    {
        const T yaw = -std::atan2(2 * (q.x * q.z + q.w * q.y), 1 - 2 * (q.y * q.y + q.z * q.z)) * degrees<T>;
        return V(pitch, yaw, 0);
    }
    const T yaw = -std::atan2(2 * q.y * q.w - 2 * q.z * q.x, 1 - 2 * q.y * q.y - 2 * q.x * q.x) * degrees<T>;
    const T roll = -std::atan2(2 * q.z * q.w - 2 * q.y * q.x, 1 - 2 * q.z * q.z - 2 * q.x * q.x) * degrees<T>;
    return V(pitch, yaw, roll);
}

/// The shorter way from a to b, at the length that comes out.
template<class Q, class T>
Q Slerp(const Q& a, const Q& b, T t)
{
    if (t == 0) return a;
    if (t == 1) return b;
    const T dot = a.Dot(b);
    T first = 1 - t, second = t;
    if (std::abs(dot) < 1)
    {
        const T angle = std::acos(std::abs(dot)), sine = std::sin(angle);
        first = std::sin(angle * first) / sine;
        second = std::sin(angle * second) / sine;
    }
    if (dot < 0) second = -second;
    return Q(a.x * first + b.x * second, a.y * first + b.y * second, a.z * first + b.z * second,
             a.w * first + b.w * second);
}

template<class V>
void GetAxis(const auto& q, auto& angle, V& axis)
{
    using T = Scalar<V>;
    const T half = std::acos(q.w);
    angle = 2 * half * degrees<T>;
    axis = angle > 0 ? V(q.x, q.y, q.z) / V(std::sin(half)) : V();
}

}
