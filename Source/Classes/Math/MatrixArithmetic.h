#pragma once

/// Products and the inverse, for Mat4 and dMat4. Spelt out by component: that is what compilers turn into vector code.
namespace Corvane::Matrix
{

/// The rows of m, weighted by the components of v and added up.
template<class M, class V>
constexpr V Weigh(const M& m, const V& v)
{
    return { m.i.x * v.x + m.j.x * v.y + m.k.x * v.z + m.t.x * v.w,
             m.i.y * v.x + m.j.y * v.y + m.k.y * v.z + m.t.y * v.w,
             m.i.z * v.x + m.j.z * v.y + m.k.z * v.z + m.t.z * v.w,
             m.i.w * v.x + m.j.w * v.y + m.k.w * v.z + m.t.w * v.w };
}

template<class M, class V>
constexpr V TransformPoint(const M& m, const V& p)
{
    return { (m.i.x * p.x + m.j.x * p.y) + (m.k.x * p.z + m.t.x), (m.i.y * p.x + m.j.y * p.y) + (m.k.y * p.z + m.t.y),
             (m.i.z * p.x + m.j.z * p.y) + (m.k.z * p.z + m.t.z) };
}

template<class M>
constexpr M Multiply(const M& a, const M& b)
{
    return { Weigh(a, b.i), Weigh(a, b.j), Weigh(a, b.k), Weigh(a, b.t) };
}

/// The columns of the inverse are the cross products of the axes, divided by the determinant.
template<class M>
constexpr M AffineInverse(const M& m)
{
    const auto i = m.i.xyz(), j = m.j.xyz(), k = m.k.xyz();
    const auto x = j.Cross(k), y = k.Cross(i), z = i.Cross(j);
    const auto r = 1 / i.Dot(x);
    M inverse(x.x * r, y.x * r, z.x * r, 0, x.y * r, y.y * r, z.y * r, 0, x.z * r, y.z * r, z.z * r, 0, 0, 0, 0, 1);
    inverse.t = { -TransformPoint(inverse, m.t.xyz()), 1 };
    return inverse;
}

}
