#pragma once

#include "Math/Math.h"

#include <algorithm>
#include <iterator>
#include <limits>

/// The algorithms that Triangle and dTriangle share.
namespace Corvane::Triangles
{

/// How a cut divides a triangle. Corners are named A, B and C, the cut points x (on AB), y (on BC) and z (on CA).
struct Cut
{
    int sides[3]; // of A, B and C: 1 in front of the plane, -1 behind it, 0 on it
    int code;
    const char* pieces[3];
};

inline constexpr Cut cuts[] = {
    { { 1, -1, 1 }, 1, { "yBx", "CAy", "Axy" } },   { { 1, 1, -1 }, 1, { "zCy", "ABz", "Bzy" } },
    { { -1, 1, 1 }, 1, { "Azx", "BCx", "zCx" } },   { { 1, -1, -1 }, -1, { "zCx", "BCx", "Azx" } },
    { { -1, -1, 1 }, -1, { "ABz", "Bzy", "zCy" } }, { { -1, 1, -1 }, -1, { "ACx", "Cxy", "xBy" } },
    { { 0, 1, -1 }, 0, { "BAy", "CAy", nullptr } }, { { 0, -1, 1 }, 0, { "BAy", "CAy", nullptr } },
    { { 1, 0, -1 }, 0, { "ABz", "CBz", nullptr } }, { { -1, 0, 1 }, 0, { "ABz", "CBz", nullptr } },
    { { 1, -1, 0 }, 0, { "ACx", "BCx", nullptr } }, { { -1, 1, 0 }, 0, { "ACx", "BCx", nullptr } },
};

inline int GetSide(float distance, double tolerance)
{
    if (std::abs(distance) < tolerance) return 0;
    return distance >= 0 ? 1 : -1;
}

inline constexpr double NEVER = std::numeric_limits<double>::infinity();

/// When a point that starts at `start` and moves by `motion` comes within a radius of a corner: 0 to 1, or never.
inline double TouchCorner(const dVec3& start, const dVec3& motion, const dVec3& corner, double radius)
{
    const dVec3 offset = start - corner;
    const double a = motion.Dot(motion), b = offset.Dot(motion), c = offset.Dot(offset) - radius * radius;
    const double time = (-b - std::sqrt(b * b - a * c)) / a; // not-a-number when it passes by
    return time >= 0 && time <= 1 ? time : NEVER;
}

/// The same for the inside of an edge.
inline double TouchEdge(const dVec3& start, const dVec3& motion, const dVec3& p, const dVec3& q, double radius)
{
    // Seen along the edge, it is a corner.
    const dVec3 edge = q - p;
    const double square = edge.Dot(edge);
    const auto flatten = [&](const dVec3& v) { return v - edge * dVec3(v.Dot(edge) / square); };
    const double time = TouchCorner(flatten(start - p), flatten(motion), dVec3(), radius);
    const double position = (start + motion * dVec3(time) - p).Dot(edge) / square;
    return position >= 0 && position <= 1 ? time : NEVER;
}

/// When a sphere that starts wholly in front of the triangle first touches it.
template<class T>
double TouchTriangle(const T& triangle, const dVec3& start, const dVec3& motion, double radius)
{
    const dVec3 normal(triangle.plane.GetNormal()), corners[3] = { triangle.a, triangle.b, triangle.c };
    const double height = (start - corners[0]).Dot(normal) - radius, speed = -motion.Dot(normal);
    if (height < 0 || height > speed || speed <= 0) return NEVER;

    const double landing = height / speed;
    const dVec3 contact = start + motion * dVec3(landing) - normal * dVec3(radius);
    bool inside = true;
    double first = NEVER;
    for (int n = 0; n < 3; ++n)
    {
        const dVec3 &p = corners[n], &q = corners[(n + 1) % 3];
        inside = inside && (q - p).Cross(contact - p).Dot(normal) >= 0;
        first = std::min({ first, TouchCorner(start, motion, p, radius), TouchEdge(start, motion, p, q, radius) });
    }
    return inside ? landing : first;
}

/// The result is that of `Triangle::Slice`. Pieces face the way the triangle does; one that is not needed stays as it
/// is.
template<class T, class P>
int Slice(const T& triangle, const P& plane, T& out1, T& out2, T& out3, double tolerance)
{
    using V = decltype(T::a);
    const V corners[3] = { triangle.a, triangle.b, triangle.c };
    Scalar<V> distances[3];
    int sides[3];
    for (int n = 0; n < 3; ++n)
    {
        distances[n] = plane.DistanceToPoint(corners[n]);
        sides[n] = GetSide(static_cast<float>(distances[n]), tolerance);
    }
    const auto cut = std::ranges::find_if(cuts, [&](const Cut& cut) { return std::ranges::equal(cut.sides, sides); });
    if (cut == std::end(cuts)) return *std::ranges::min_element(sides) < 0 ? -2 : 2; // no corners on both sides

    const auto getpoint = [&](char name)
    {
        if (name < 'x') return corners[name - 'A'];
        const int p = name - 'x', q = (p + 1) % 3;
        return Mix(corners[p], corners[q], distances[p] / (distances[p] - distances[q]));
    };
    const V normal = triangle.GetNormal();
    T* const outputs[3] = { &out1, &out2, &out3 };
    for (int n = 0; n < 3 && cut->pieces[n]; ++n)
    {
        T& output = *outputs[n];
        output.a = getpoint(cut->pieces[n][0]);
        output.b = getpoint(cut->pieces[n][1]);
        output.c = getpoint(cut->pieces[n][2]);
        if (!(output.GetNormal().Dot(normal) >= 0)) output.Flip();
    }
    return cut->code;
}

template<class T, class V>
bool IntersectsLine(const T& triangle, const V& p0, const V& p1, V& result, double radius)
{
    const V motion = p1 - p0;
    if (radius != 0)
    {
        const double time = TouchTriangle(triangle, p0, motion, radius);
        if (time == NEVER) return false;
        result = p0 + motion * V(static_cast<Scalar<V>>(time));
        return true;
    }

    V hit;
    if (!triangle.plane.IntersectsLine(p0, p1, hit)) return false;
    const V ab = triangle.b - triangle.a, ac = triangle.c - triangle.a, offset = p0 - triangle.a, h = motion.Cross(ac);
    const Scalar<V> determinant = h.Dot(ab);
    if (std::abs(determinant) < Scalar<V>(0.00001)) return false;
    const Scalar<V> u = offset.Dot(h) / determinant, w = motion.Dot(offset.Cross(ab)) / determinant;
    if (u < 0 || u > 1 || w < 0 || u + w > 1) return false;
    result = hit;
    return true;
}

template<class V>
double GetArea(const V& a, const V& b, const V& c)
{
    const double ab = (b - a).Length(), bc = (c - b).Length(), ca = (a - c).Length();
    const double half = (ab + bc + ca) / 2;
    return std::sqrt(std::max(half * (half - ab) * (half - bc) * (half - ca), 0.0));
}

}
