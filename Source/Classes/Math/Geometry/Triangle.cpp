/*
 * Keeps a float triangle's plane and bounds in step with its corners through Update, and leaves
 * cutting and hit tests to the Triangles templates.
 */
#include "Math/Geometry/Triangle.h"

#include "Math/Geometry/TriangleFunctions.h"

namespace Corvane
{

Triangle::Triangle(const Vec3& a, const Vec3& b, const Vec3& c) : a(a), b(b), c(c)
{
    // Named with its class because a virtual call in a constructor would not reach an override
    // anyway.
    Triangle::Update();
}

void Triangle::Update()
{
    plane = Plane(a, b, c);
    bounds = Aabb(Min(Min(a, b), c), Max(Max(a, b), c));
}

int Triangle::Slice(const Plane& plane, Triangle& out1, Triangle& out2, Triangle& out3, float tolerance) const
{
    const int code = Triangles::Slice(*this, plane, out1, out2, out3, tolerance);
    // So out3 may change even when the cut yields only two pieces.
    if (code == 0 && !(out3.GetNormal().Dot(GetNormal()) >= 0)) out3.Flip(); // though it is no piece
    return code;
}

bool Triangle::IntersectsLine(const Vec3& p0, const Vec3& p1, Vec3& result, float radius) const
{
    return Triangles::IntersectsLine(*this, p0, p1, result, radius);
}

Vec3 Triangle::GetVertex(int index) const
{
    return index == 1 ? b : index == 2 ? c : a;
}

Vec3 Triangle::GetNormal() const
{
    return Plane(a, b, c).GetNormal();
}

float Triangle::GetArea() const
{
    return static_cast<float>(Triangles::GetArea(a, b, c));
}

// Reverses the winding and so GetNormal; the stored plane keeps its old direction until Update.
void Triangle::Flip()
{
    std::swap(a, b);
}

}
