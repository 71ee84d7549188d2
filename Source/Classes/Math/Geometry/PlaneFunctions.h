/*
 * Holds the plane algorithms as templates, so that float and double planes follow the same rules.
 * The intersection functions write their output only when they return true.
 */
#pragma once

#include "Math/Scalar.h"

/// What Plane and dPlane do alike. P is the plane, V its vector.
namespace Corvane::Planes
{

// The points (1, 0, 0), (0, 0, 0), (0, 1, 0) give the normal (0, 0, -1). Points on one line span
// no plane and leave no direction to normalize.
template<class P, class V>
P FromPoints(const V& p0, const V& p1, const V& p2)
{
    return { p1, (p2 - p1).Cross(p0 - p1).Normalize() };
}

template<class P>
P Normalize(const P& plane)
{
    const auto r = 1 / plane.GetNormal().Length();
    return { plane.x * r, plane.y * r, plane.z * r, plane.d * r };
}

template<class P, class V>
bool IntersectsLine(const P& plane, const V& p0, const V& p1, V& result, bool twosided, bool infinite, Scalar<P> margin)
{
    const V normal = plane.GetNormal(), line = p1 - p0;
    if (!twosided && infinite && line.Normalize().Dot(normal) == 0) return false;
    if (!twosided && !infinite)
        if (!(plane.DistanceToPoint(p0) >= margin && plane.DistanceToPoint(p1) <= -margin)) return false;

    const Scalar<P> speed = normal.Dot(line);
    if (std::abs(speed) < Scalar<P>(0.0001)) return false;
    // Distances of 3 at p0 and -1 at p1 give a speed of -4 and a position of 0.75.
    const Scalar<P> position = -plane.DistanceToPoint(p0) / speed; // 0 at p0, 1 at p1
    if (!infinite && (position < margin || position > 1 - margin)) return false;
    result = p0 + line * V(position);
    return true;
}

template<class P, class V>
bool IntersectsPlanes(const P& a, const P& b, const P& c, V& point)
{
    const V na = a.GetNormal(), nb = b.GetNormal(), nc = c.GetNormal();
    const Scalar<P> determinant = na.Dot(nb.Cross(nc));
    // Also near zero when the three normals lie in one plane, even if no two are parallel.
    if (static_cast<float>(std::abs(determinant)) < 0.001f) return false;
    point = (nb.Cross(nc) * V(a.d) + nc.Cross(na) * V(b.d) + na.Cross(nb) * V(c.d)) / V(-determinant);
    return true;
}

}
