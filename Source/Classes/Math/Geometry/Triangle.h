#pragma once

#include "Math/Geometry/Aabb.h"

namespace Corvane
{

/// One triangle with its plane and bounds.
///
///     Triangle behind, other, front;
///     if (triangle.Slice(plane, behind, other, front, 0.001f) == 1) ...
///
/// Plane and bounds follow the corners only through `Update`; `Slice` writes corners alone.
class Triangle
{
public:
    Vec3 a, b, c;
    Plane plane;
    Aabb bounds;
    int tag = 0; ///< for the owner's use

    Triangle() = default;
    Triangle(const Vec3& a, const Vec3& b, const Vec3& c);

    virtual void Update();

    /// Cuts the triangle into up to three.
    ///
    /// 2: all in front or on the plane, -2: all behind; nothing is written. 0: two pieces. 1: one corner was behind,
    /// -1: one was in front; then out1 lies behind, out3 in front, and out2 on the side of the two corners.
    virtual int Slice(const Plane& plane, Triangle& out1, Triangle& out2, Triangle& out3, float tolerance) const;

    /// Where a segment that starts in front hits the triangle; with a radius, the centre of the sphere that travels
    /// along the segment when it first touches.
    virtual bool IntersectsLine(const Vec3& p0, const Vec3& p1, Vec3& result, float radius = 0) const;

    virtual Vec3 GetVertex(int index) const; ///< every index but 1 and 2 is corner a
    virtual Vec3 GetNormal() const;
    virtual float GetArea() const;
    virtual void Flip(); ///< the other way round
};

}
