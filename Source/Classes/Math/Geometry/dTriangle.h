#pragma once

#include "Math/Geometry/dAabb.h"

namespace Corvane
{

/// The double-precision twin of Triangle. Plane and bounds follow the corners only through `Update`.
class dTriangle
{
public:
    dVec3 a, b, c;
    dPlane plane;
    dAabb bounds;

    dTriangle() = default;
    dTriangle(const dVec3& a, const dVec3& b, const dVec3& c);

    void Update();

    /// See `Triangle::Slice`.
    int Split(const dPlane& plane, dTriangle& first, dTriangle& second, dTriangle& third, double epsilon) const;

    /// See `Triangle::IntersectsLine`.
    bool Sweep(const dVec3& from, const dVec3& to, dVec3& contact, double radius = 0) const;

    dVec3 GetVertex(int index) const { return index == 1 ? b : index == 2 ? c : a; }
    dVec3 GetNormal() const { return dPlane(*this).GetNormal(); }
    double GetArea() const;
    void Flip() { std::swap(a, b); }
};

}
