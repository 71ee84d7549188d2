#pragma once

#include "Math/Math.h"

#include <algorithm>

/// What Aabb and dAabb do alike. B is the box, V its vector.
namespace Corvane::Boxes
{

template<class B>
void Update(B& box)
{
    using V = decltype(B::size);
    box.size = box.max - box.min;
    box.center = box.size * V(0.5f) + box.min;
    box.radius = box.size.Length() / 2;
}

/// One of the eight corners.
template<class B>
auto GetCorner(const B& box, int corner)
{
    return decltype(B::size)(corner & 1 ? box.max.x : box.min.x, corner & 2 ? box.max.y : box.min.y,
                             corner & 4 ? box.max.z : box.min.z);
}

/// Whether a is at most b on every axis.
template<class V>
bool IsBelow(const V& a, const V& b)
{
    return a.x <= b.x && a.y <= b.y && a.z <= b.z;
}

/// Cuts the segment down to what lies between the faces of each axis.
template<class B, class V>
bool IntersectsSegment(const B& box, const V& p0, const V& p1, Scalar<V> margin)
{
    using T = Scalar<V>;
    const V min = box.min - V(margin), max = box.max + V(margin);
    T first = 0, last = 1;
    const auto cut = [&first, &last](T start, T end, T min, T max)
    {
        const T length = end - start;
        if (length == 0) return start >= min && start <= max;
        const T a = (min - start) / length, b = (max - start) / length;
        first = std::max(first, std::min(a, b));
        last = std::min(last, std::max(a, b));
        return first <= last;
    };
    return cut(p0.x, p1.x, min.x, max.x) && cut(p0.y, p1.y, min.y, max.y) && cut(p0.z, p1.z, min.z, max.z);
}

/// How far the corners of a box reach behind a plane and in front of it; 0 when none does.
template<class T>
struct Reach
{
    T behind = 0, front = 0;

    template<class B>
    Reach(const B& box, const auto& plane)
    {
        for (int corner = 0; corner < 8; ++corner)
        {
            const T distance = plane.DistanceToPoint(GetCorner(box, corner));
            behind = std::min(behind, distance);
            front = std::max(front, distance);
        }
    }

    bool IsOnBothSides() const { return behind < 0 && front > 0; }
};

template<class B, class V>
V GetNearestPoint(const B& box, const V& point, Scalar<V> radius)
{
    const V nearest = Min(Max(point, box.min), box.max);
    return radius != 0 && (point - nearest).Length() < radius ? point : nearest;
}

template<class B, class V>
Scalar<V> GetDistance(const B& box, const V& point, Scalar<V> radius)
{
    const Scalar<V> distance = (point - GetNearestPoint(box, point, radius)).Length() - radius;
    return std::max(distance, Scalar<V>(0));
}

}
