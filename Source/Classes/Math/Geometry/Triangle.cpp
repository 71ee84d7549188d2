#include "Math/Geometry/Triangle.h"

#include "Math/Math.h"

#include <algorithm>
#include <iterator>
#include <limits>

namespace Corvane
{

namespace
{

/// How a cut divides a triangle. Corners are named A, B and C, the cut points x (on AB), y (on BC) and z (on CA).
struct Cut
{
    int sides[3]; // of A, B and C: 1 in front of the plane, -1 behind it, 0 on it
    int code;
    const char* pieces[3];
};

constexpr Cut cuts[] = {
    { { 1, -1, 1 }, 1, { "yBx", "CAy", "Axy" } },   { { 1, 1, -1 }, 1, { "zCy", "ABz", "Bzy" } },
    { { -1, 1, 1 }, 1, { "Azx", "BCx", "zCx" } },   { { 1, -1, -1 }, -1, { "zCx", "BCx", "Azx" } },
    { { -1, -1, 1 }, -1, { "ABz", "Bzy", "zCy" } }, { { -1, 1, -1 }, -1, { "ACx", "Cxy", "xBy" } },
    { { 0, 1, -1 }, 0, { "BAy", "CAy", nullptr } }, { { 0, -1, 1 }, 0, { "BAy", "CAy", nullptr } },
    { { 1, 0, -1 }, 0, { "ABz", "CBz", nullptr } }, { { -1, 0, 1 }, 0, { "ABz", "CBz", nullptr } },
    { { 1, -1, 0 }, 0, { "ACx", "BCx", nullptr } }, { { -1, 1, 0 }, 0, { "ACx", "BCx", nullptr } },
};

int GetSide(float distance, float tolerance)
{
    if (std::abs(distance) < tolerance) return 0;
    return distance >= 0 ? 1 : -1;
}

constexpr double NEVER = std::numeric_limits<double>::infinity();

/// When a point that starts at `start` and moves by `motion` comes within a radius of a corner: 0 to 1, or never.
double TouchCorner(const dVec3& start, const dVec3& motion, const dVec3& corner, double radius)
{
    const dVec3 offset = start - corner;
    const double a = motion.Dot(motion), b = offset.Dot(motion), c = offset.Dot(offset) - radius * radius;
    const double time = (-b - std::sqrt(b * b - a * c)) / a; // not-a-number when it passes by
    return time >= 0 && time <= 1 ? time : NEVER;
}

/// The same for the inside of an edge.
double TouchEdge(const dVec3& start, const dVec3& motion, const dVec3& p, const dVec3& q, double radius)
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
double TouchTriangle(const Triangle& triangle, const dVec3& start, const dVec3& motion, double radius)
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

}

Triangle::Triangle(const Vec3& a, const Vec3& b, const Vec3& c) : a(a), b(b), c(c)
{
    Triangle::Update();
}

void Triangle::Update()
{
    plane = Plane(a, b, c);
    bounds = Aabb(Min(Min(a, b), c), Max(Max(a, b), c));
}

int Triangle::Slice(const Plane& plane, Triangle& out1, Triangle& out2, Triangle& out3, float tolerance) const
{
    const Vec3 corners[3] = { a, b, c };
    float distances[3];
    int sides[3];
    for (int n = 0; n < 3; ++n)
    {
        distances[n] = plane.DistanceToPoint(corners[n]);
        sides[n] = GetSide(distances[n], tolerance);
    }
    const auto cut = std::ranges::find_if(cuts, [&](const Cut& cut) { return std::ranges::equal(cut.sides, sides); });
    if (cut == std::end(cuts)) return *std::ranges::min_element(sides) < 0 ? -2 : 2; // no corners on both sides

    const auto getpoint = [&](char name)
    {
        if (name < 'x') return corners[name - 'A'];
        const int p = name - 'x', q = (p + 1) % 3;
        return Mix(corners[p], corners[q], distances[p] / (distances[p] - distances[q]));
    };
    const Vec3 normal = GetNormal();
    Triangle* const outputs[3] = { &out1, &out2, &out3 };
    for (int n = 0; n < 3; ++n)
    {
        Triangle& output = *outputs[n];
        if (const char* piece = cut->pieces[n])
        {
            output.a = getpoint(piece[0]);
            output.b = getpoint(piece[1]);
            output.c = getpoint(piece[2]);
        }
        if (!(output.GetNormal().Dot(normal) >= 0)) output.Flip();
    }
    return cut->code;
}

bool Triangle::IntersectsLine(const Vec3& p0, const Vec3& p1, Vec3& result, float radius) const
{
    const Vec3 motion = p1 - p0;
    if (radius != 0)
    {
        const double time = TouchTriangle(*this, p0, motion, radius);
        if (time == NEVER) return false;
        result = p0 + motion * static_cast<float>(time);
        return true;
    }

    Vec3 hit;
    if (!plane.IntersectsLine(p0, p1, hit)) return false;
    const Vec3 ab = b - a, ac = c - a, offset = p0 - a, h = motion.Cross(ac);
    const float determinant = h.Dot(ab);
    if (std::abs(determinant) < 0.00001f) return false;
    const float u = offset.Dot(h) / determinant, w = motion.Dot(offset.Cross(ab)) / determinant;
    if (u < 0 || u > 1 || w < 0 || u + w > 1) return false;
    result = hit;
    return true;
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
    const double ab = a.DistanceToPoint(b), bc = b.DistanceToPoint(c), ca = c.DistanceToPoint(a);
    const double half = (ab + bc + ca) / 2;
    return static_cast<float>(std::sqrt(std::max(half * (half - ab) * (half - bc) * (half - ca), 0.0)));
}

void Triangle::Flip()
{
    std::swap(a, b);
}

}
