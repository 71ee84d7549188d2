/*
 * Tests boxes, planes, triangles and the functions that carry them between spaces, largely by
 * comparing a direct answer with a slower or independent one. That may be points sampled along a
 * segment, the same shape in double precision, or single points carried along with the shape.
 * Random input covers the general case, and some rounds force special ones such as a segment along
 * an axis, a plane through a corner or a sphere of no radius. Where a test could pass without
 * reaching its subject, a counter checks at the end that hits or outcomes came up often enough.
 */
#include "Core/String.h"
#include "Math/Geometry/Triangle.h"
#include "Math/Math.h"
#include "Math/Transform.h"
#include "Random.h"

#include <gtest/gtest.h>

#include <span>

using namespace Corvane;

namespace
{

constexpr int COUNT = 10000;

/// Whether a point of the segment lies in the box.
bool Sample(const Aabb& box, const Vec3& p0, const Vec3& p1, float margin)
{
    // Both ends are among the 301 points. Segments between points of the -3 to 3 cube are at most
    // 10.4 long, so samples are at most 0.035 apart and a point of the segment has one within
    // 0.018. That is why a margin of 0.05 is enough for the caller.
    for (int step = 0; step <= 300; ++step)
        if (box.IntersectsPoint(Mix(p0, p1, float(step) / 300), margin)) return true;
    return false;
}

}

TEST(Box, SegmentsHitWhatSamplingFinds)
{
    RandomValues random;
    int hits = 0;
    for (int n = 0; n < COUNT; ++n)
    {
        const Vec3 corner = random.Point(-2, 1);
        const Aabb box(corner, corner + random.Point(0, 2));
        const Vec3 p0 = random.Point(-3, 3);
        Vec3 p1 = random.Point(-3, 3);
        // The two axes are drawn separately. When they agree, the segment has no extent along that
        // axis, which leaves nothing to divide by there.
        if (n % 3 == 0) p1[random.Integer(0, 2)] = p0[random.Integer(0, 2)];
        // Runs parallel to z, so two axes have no extent at once.
        if (n % 5 == 0) p1 = { p0.x, p0.y, p1.z };

        // Sampling misses corners that a segment just touches: what it does not find must be near.
        const bool hit = box.IntersectsLine(p0, p1);
        hits += hit;
        // The two checks work in opposite directions: what sampling finds must be a hit, and a hit
        // must be found by sampling once the box is widened a little.
        ASSERT_TRUE(hit || !Sample(box, p0, p1, 0)) << n;
        ASSERT_TRUE(!hit || Sample(box, p0, p1, 0.05f)) << n;
        ASSERT_EQ(dAabb(box.min, box.max).IntersectsLine(p0, p1), hit) << n;

        Vec3 point;
        // The entry point is examined just for segments that start outside the box.
        if (box.IntersectsPoint(p0)) continue;
        ASSERT_EQ(box.IntersectsLine(p0, p1, point), hit) << n;
        ASSERT_TRUE(!hit || (box.IntersectsPoint(point) && point.DistanceToLine(p0, p1) < 1e-5f)) << n;
    }
    // Without enough hits, the checks that depend on one would pass unnoticed.
    EXPECT_GT(hits, COUNT / 20);
}

TEST(Box, PlanesAndDistances)
{
    RandomValues random;
    for (int n = 0; n < COUNT; ++n)
    {
        const Vec3 corner = random.Point(-2, 1), point = random.Point(-4, 4);
        const Aabb box(corner, corner + random.Point(0, 2));
        const dAabb precise(box.min, box.max);
        // The Euler angles serve as an arbitrary vector here, to be scaled to a unit normal; they
        // are not used as angles.
        const Plane plane(random.Point(-2, 2), random.Rotation().ToEuler().Normalize());
        const dPlane preciseplane(plane.x, plane.y, plane.z, plane.d);
        // The double box tells the side as -1, 0 or 1, where 0 means that the plane cuts it. The
        // float box just tells whether it is cut, and the sign of its distance must give the same
        // side.
        const int side = precise.IntersectsPlane(preciseplane);
        ASSERT_EQ(box.IntersectsPlane(plane), side == 0);
        ASSERT_EQ((box.DistanceToPlane(plane) > 0) - (box.DistanceToPlane(plane) < 0), side);

        const float distance = box.DistanceToPoint(point);
        // The second point lies on the box's diagonal and so in the box. The distance to the box
        // is the smallest one, so it cannot be larger than the distance to this point.
        ASSERT_LE(distance, point.DistanceToPoint(Mix(box.min, box.max, random.Number(0, 1))) + 1e-5);
        ASSERT_EQ(distance == 0, box.IntersectsPoint(point));
        ASSERT_NEAR(box.DistanceToPoint(point, 0.5f), std::max(distance - 0.5f, 0.0f), 1e-5);
    }
    // Padding the box by 1 makes it reach to 2 on each axis, so 1.9 lies inside. The next check
    // subtracts the padding from the true distance instead: 0.9 on three axes is 1.5588, less 1 is
    // 0.5588.
    EXPECT_EQ(dAabb(dVec3(0), dVec3(1)).PaddedDistanceToPoint(dVec3(1.9), 1), 0);
    EXPECT_NEAR(dAabb(dVec3(0), dVec3(1)).DistanceToPoint(dVec3(1.9), 1), 0.5588, 1e-4);
    EXPECT_EQ(dAabb(dVec3(0), dVec3(1.5)).ToText(), "0.000000, 0.000000, 0.000000, 1.500000, 1.500000, 1.500000");
}

TEST(Box, CarriedBoxesHoldTheirPoints)
{
    RandomValues random;
    for (int n = 0; n < COUNT; ++n)
    {
        const Vec3 corner = random.Point(-2, 1);
        const Aabb box(corner, corner + random.Point(0, 2));
        const Mat4 source(random.Point(-5, 5), random.Rotation(), random.Point(0.2f, 4));
        const Mat4 destination(random.Point(-5, 5), random.Rotation(), random.Point(0.2f, 4));
        const Aabb exact = TransformAabb(box, source, destination, true),
                   loose = TransformAabb(box, source, destination);
        // Merging the exact box into the loose one must hardly enlarge it, which shows that the
        // loose box contains the exact one.
        ASSERT_TRUE(loose.Merged(exact).size.Length() < loose.size.Length() * 1.0001f);
        ASSERT_LE(loose.radius, exact.radius * 3.5f); // loose, not boundless

        // Each component takes its own fraction of the size, so the point may lie anywhere in the
        // box.
        const Vec3 inside = box.min + box.size * random.Point(0, 1);
        const Vec3 carried = TransformPoint(inside, source, destination);
        ASSERT_TRUE(exact.IntersectsPoint(carried, 1e-3f));
        ASSERT_LT((TransformPoint(carried, destination, source) - inside).Length(), 1e-3);

        const dAabb precise = TransformAabb(dAabb(box.min, box.max), source, destination);
        ASSERT_LT((precise.size - dVec3(loose.size)).Length(), 1e-2);
    }
}

TEST(Transform, PlanesAndDirectionsStayWithTheirPoints)
{
    RandomValues random;
    for (int n = 0; n < COUNT; ++n)
    {
        const float scale = random.Number(0.2f, 4);
        // The scale is the same on each axis, so a distance to the plane grows by that factor: 0.5
        // becomes 1 at a scale of 2.
        const Mat4 source(random.Point(-5, 5), random.Rotation(), Vec3(scale)), world;
        const Vec3 a = random.Point(-2, 2), b = random.Point(-2, 2), normal = random.Rotation().ToEuler().Normalize();
        const Plane plane = TransformPlane(Plane(a, normal), source, world);
        ASSERT_NEAR(plane.DistanceToPoint(TransformPoint(b, source, world)),
                    Plane(a, normal).DistanceToPoint(b) * scale, 1e-3);
        ASSERT_LT((TransformVector(b - a, source, world) - (source * b - source * a)).Length(), 1e-3);

        const Quat rotation = random.Rotation(), carried = TransformRotation(rotation, source, world);
        // As quaternions, the local rotation comes first and the rotation of its space second. The
        // absolute value accepts either sign of the same rotation.
        ASSERT_NEAR(std::abs(carried.Dot(rotation * source.GetQuaternion())), 1, 1e-4);
        ASSERT_NEAR(std::abs(TransformRotation(carried, world, source).Dot(rotation)), 1, 1e-4);
    }
}

TEST(Transform, APlaneKeepsItsPointsUnderAnyScaleAndComesBack)
{
    RandomValues random;
    for (int n = 0; n < COUNT; ++n)
    {
        // x is negative in each round, so the space is both mirrored and unevenly scaled.
        const Vec3 scale(random.Number(-3, -0.3f), random.Number(0.3f, 3), random.Number(0.3f, 3));
        const Mat4 space(random.Point(-5, 5), random.Rotation(), scale), world;
        // A cross product with the normal is perpendicular to it, so adding one to a point of the
        // plane stays in the plane.
        const Vec3 point = random.Point(-2, 2), normal = random.Point(-1, 1).Normalize(),
                   within = point + normal.Cross(random.Point(-1, 1));
        const Plane plane(point, normal), carried = TransformPlane(plane, space, world);
        ASSERT_NEAR(carried.DistanceToPoint(space * within), 0, 1e-4);
        // A point in front must stay in front although the space is mirrored; a normal with the
        // wrong sign would pass the check above but not this one.
        ASSERT_GT(carried.DistanceToPoint(space * (within + normal)), 0);

        const Plane back = TransformPlane(carried, world, space);
        ASSERT_LT((back.GetNormal() - normal).Length() + std::abs(back.d - plane.d), 1e-4);
    }
}

TEST(Plane, NormalizeKeepsThePlane)
{
    Plane plane(0, 0, 2, -4);
    // The distance has to be divided along with the normal: by 2 here, which turns -4 into -2.
    plane.Normalize();
    EXPECT_EQ(plane, Plane(0, 0, 1, -2));
    Vec3 point;
    // d is the negated offset along the normal, so these are the planes x = 1, y = 2 and z = 3.
    EXPECT_TRUE(Plane(1, 0, 0, -1).IntersectsPlanes(Plane(0, 1, 0, -2), Plane(0, 0, 1, -3), point));
    EXPECT_EQ(point, Vec3(1, 2, 3));
    // The first two planes are parallel, so there is no common point.
    EXPECT_FALSE(Plane(1, 0, 0, -1).IntersectsPlanes(Plane(1, 0, 0, -2), Plane(0, 0, 1, -3), point));
}

TEST(Plane, LinesMeetItFromTheFront)
{
    const Plane ground(0, 1, 0, 0);
    // start and end are heights above the ground, on a vertical line through the origin. A line
    // from below counts when twosided, and one that ends too early, from 2 to 1, counts when
    // infinite. A level line misses even with both. With a margin of 0.25, a start at 0.2 is too
    // near to count.
    struct
    {
        float start, end;
        bool twosided, infinite;
        float margin;
        bool hit;
    } const cases[] = {
        { 1, -1, false, false, 0, true },     { -1, 1, false, false, 0, false },
        { -1, 1, true, false, 0, true },      { 2, 1, false, false, 0, false },
        { 2, 1, true, true, 0, true },        { 1, 1, true, true, 0, false },
        { 1, -1, false, false, 0.25f, true }, { 0.2f, -1, false, false, 0.25f, false },
    };
    for (const auto& c : cases)
    {
        Vec3 point(9);
        EXPECT_EQ(ground.IntersectsLine({ 0, c.start, 0 }, { 0, c.end, 0 }, point, c.twosided, c.infinite, c.margin),
                  c.hit)
            << c.start << " to " << c.end;
        // The margin does not move the point, which stays on the ground itself, and a miss leaves
        // the caller's value alone.
        EXPECT_EQ(point, c.hit ? Vec3(0) : Vec3(9));
    }
}

TEST(Triangle, PiecesKeepAreaAndSide)
{
    RandomValues random;
    int codes[5] = {};
    for (int n = 0; n < COUNT; ++n)
    {
        const float size = n % 2 ? 0.001f : 1; // short edges too
        const Triangle whole(random.Point(-size, size), random.Point(-size, size), random.Point(-size, size));
        // In each fifth round the plane passes through a corner, which is how the cut into just
        // two pieces comes about.
        const Vec3 on = n % 5 ? Mix(whole.bounds.min, whole.bounds.max, random.Number(0, 1)) : whole.a;
        const Plane plane(on, random.Rotation().ToEuler().Normalize());
        const float tolerance = size * 1e-4f;
        Triangle pieces[3];
        // The code tells the outcome: 2 or -2 when the triangle lies whole in front or behind, 0
        // for two pieces, and 1 or -1 for three.
        const int code = whole.Slice(plane, pieces[0], pieces[1], pieces[2], tolerance);
        ++codes[code + 2];
        if (std::abs(code) == 2)
        {
            // Multiplying by a code of 2 or -2 makes the distances on the right side positive. The
            // factor of two in the bound cancels, so each corner may stray by one tolerance.
            for (int corner = 0; corner < 3; ++corner)
                ASSERT_GE(plane.DistanceToPoint(whole.GetVertex(corner)) * code, -2 * tolerance);
            continue;
        }

        float area = 0;
        int front = 0;
        for (Triangle& piece : std::span(pieces, code == 0 ? 2 : 3))
        {
            area += piece.GetArea();
            const Vec3 middle = (piece.a + piece.b + piece.c) / 3;
            float reach = 0;
            for (int corner = 0; corner < 3; ++corner)
            {
                const float distance = plane.DistanceToPoint(piece.GetVertex(corner));
                ASSERT_GE(distance * plane.DistanceToPoint(middle), -size * tolerance) << "a piece on both sides";
                // The sum of the corner distances has the sign of the piece's side, even when one
                // or two corners lie on the plane.
                reach += distance;
            }
            front += reach > 0;
            // The normal of a tiny sliver is mostly rounding, so the direction is checked just for
            // larger pieces.
            ASSERT_TRUE(piece.GetArea() < size * size * 1e-3f || piece.GetNormal().Dot(whole.GetNormal()) > 0.9f);
        }
        ASSERT_NEAR(area, whole.GetArea(), size * size * 1e-3f);
        // Code 1 means two pieces in front and one behind, -1 the reverse, and 0 one on each side.
        ASSERT_EQ(front, code == 1 ? 2 : 1);
    }
    for (int count : codes) EXPECT_GT(count, 100);
}

TEST(Triangle, FlatOnesHaveNoArea)
{
    RandomValues random;
    for (int n = 0; n < COUNT; ++n)
    {
        const Vec3 a = random.Point(-1, 1), line = random.Point(-1, 1);
        // The third corner lies on the edge between the other two, so the true area is zero.
        ASSERT_LT(Triangle(a, a + line, a + line * random.Number(0, 1)).GetArea(), 1e-2);
    }
    EXPECT_EQ(Triangle(Vec3(0), Vec3(3, 0, 0), Vec3(0, 4, 0)).GetArea(), 6);
}

TEST(Triangle, LinesAndSpheresHitWhatSamplingFinds)
{
    RandomValues random;
    int hits = 0;
    for (int n = 0; n < 2000; ++n)
    {
        const Triangle triangle(random.Point(-1, 1), random.Point(-1, 1), random.Point(-1, 1));
        if (triangle.GetArea() < 0.1f) continue;
        const float radius = n % 4 ? random.Number(0.05f, 0.5f) : 0;
        const Vec3 p0 = random.Point(-1.5f, 1.5f), p1 = random.Point(-1.5f, 1.5f);

        // The distance from a point to the triangle.
        const auto measure = [&triangle](const Vec3& point)
        {
            const Vec3 foot = point - triangle.plane.GetNormal() * triangle.plane.DistanceToPoint(point);
            bool inside = true;
            float nearest = 100;
            for (int corner = 0; corner < 3; ++corner)
            {
                const Vec3 a = triangle.GetVertex(corner), b = triangle.GetVertex((corner + 1) % 3);
                inside = inside && (b - a).Cross(foot - a).Dot(triangle.plane.GetNormal()) >= 0;
                nearest = std::min(nearest, point.DistanceToLine(a, b));
            }
            return inside ? std::abs(triangle.plane.DistanceToPoint(point)) : nearest;
        };
        float nearest = 100;
        for (int step = 0; step <= 500; ++step) nearest = std::min(nearest, measure(Mix(p0, p1, float(step) / 500)));
        const float start = triangle.plane.DistanceToPoint(p0), end = triangle.plane.DistanceToPoint(p1);
        // Samples step over the plane, so the exact crossing is measured too: with distances of 1
        // and -3 it lies at 1 / (1 + 3) = 0.25 of the way. With no radius, this is the point that
        // matters.
        if (start >= 0 && end < 0) nearest = std::min(nearest, measure(Mix(p0, p1, start / (start - end))));

        // The same variable is passed as the end of the line and as the output, so IntersectsLine
        // must have finished with the end before it writes the result.
        Vec3 result = p1;
        const bool hit = triangle.IntersectsLine(p0, result, result, radius);
        hits += hit;
        if (hit)
        {
            ASSERT_GE(start, radius);
            // The result is the centre of the sphere on first contact, one radius from the
            // triangle, and not the point that it touches.
            ASSERT_NEAR(measure(result), radius, 1e-3) << n;
            ASSERT_LT(result.DistanceToLine(p0, p1), 1e-3);
        }
        else if (start >= radius)
        {
            // A miss is judged just for lines that start at least a radius in front. Then no
            // measured point may have come closer than the radius, less a small allowance.
            ASSERT_GT(nearest, radius > 0 ? radius - 1e-3f : 1e-6f) << n;
        }
    }
    EXPECT_GT(hits, 100);
}
