/*
 * Checks mesh collision code against slower or independent answers: loops over the triangles, a
 * double-precision triangle class, and cases worked out by hand. Most tests take their triangles
 * from a randomly filled but fixed-seed mesh, build a collider over it, then compare hits from
 * both routes. Several also count how often something was hit, so that agreement on nothing but
 * misses cannot pass. The rest cover winding, misuse, the saved form under damage, and the limits
 * of single shape functions.
 */
#include "Entities/PickInfo.h"
#include "Files/Buffer.h"
#include "Files/Stream.h"
#include "Files/System.h"
#include "Math/Geometry/Triangle.h"
#include "Math/Geometry/dTriangle.h"
#include "Models/Vertex.h"
#include "Physics/MeshCollider.h"
#include "Tests/Physics/Simulation.h"
#include "Tests/Support/PrintLog.h"

#include <numeric>
#include <random>

using namespace Corvane;

namespace
{

// Random triangles with a collider built over them. Vertices are not shared: triangle n owns
// vertices 3n to 3n+2, which lets Corners find it without the index list.
struct Soup
{
    explicit Soup(int triangles)
    {
        for (int n = 0; n < triangles; ++n)
        {
            const Vec3 center = Point(5);
            // Corners stay within 1 of their centre on each axis, so triangles are small against
            // the volume of 10 a side.
            for (int corner = 0; corner < 3; ++corner) vertices.emplace_back().position = center + Point(1);
        }
        std::vector<uint32_t> indices(vertices.size());
        std::iota(indices.begin(), indices.end(), 0);
        collider.Build(vertices, indices, 3);
    }

    Vec3 Point(float reach)
    {
        std::uniform_real_distribution<float> any(-reach, reach);
        // Braces evaluate left to right, so x, y and z take their numbers in a fixed order; every
        // call advances the shared generator, so adding one shifts all later points.
        return { any(random), any(random), any(random) };
    }

    std::array<Vec3, 3> Corners(size_t n) const
    {
        return { vertices[3 * n].position, vertices[3 * n + 1].position, vertices[3 * n + 2].position };
    }

    // The constant seed gives the same mesh and sweeps each run, which the hit-count thresholds
    // rely on.
    std::mt19937 random{ 7 };
    std::vector<Vertex> vertices;
    MeshCollider collider;
};

std::string Save(const MeshCollider& collider, bool flip = false)
{
    const auto stream = CreateBufferStream();
    // EXPECT rather than ASSERT, because a fatal assertion returns void and this function returns
    // a string.
    EXPECT_TRUE(collider.Save(stream, flip));
    std::string bytes(stream->GetSize(), 0);
    stream->Seek(0);
    stream->Read(bytes.data(), bytes.size());
    return bytes;
}

bool Load(MeshCollider& collider, const std::string& bytes, bool flip = false)
{
    const auto stream = CreateBufferStream();
    stream->Write(bytes.data(), bytes.size());
    // Writing leaves the position at the end, so rewind or there is nothing to read.
    stream->Seek(0);
    return collider.Load(stream, flip);
}

}

TEST(MeshCollider, TheTreeFindsWhatALoopFinds)
{
    Soup soup(300);
    int hits = 0;
    for (int n = 0; n < 600; ++n)
    {
        // Each fifth sweep runs straight along z, giving a direction with two zero components.
        // Since 5 is odd, such sweeps occur with both radii: n = 0 has radius 0, n = 5 has 0.3.
        const Vec3 from = soup.Point(7), to = n % 5 ? soup.Point(7) : from + Vec3(0, 0, 9);
        const float radius = n % 2 * 0.3f;
        MeshColliderHit expected;
        // SweepTriangle returns true only for a hit that beats the one passed in, so the last
        // triangle stored is the nearest.
        for (int triangle = 0; triangle < 300; ++triangle)
            if (SweepTriangle(expected, { from, to - from }, radius, soup.Corners(triangle)))
                expected.triangle = triangle;

        PickInfo nearest, any;
        ASSERT_EQ(soup.collider.Pick(from, to, radius, true, nearest), expected.triangle >= 0) << n;
        // With the nearest flag off, which triangle is found is left open; only hit or miss must
        // agree.
        ASSERT_EQ(soup.collider.Pick(from, to, radius, false, any), expected.triangle >= 0) << n;
        EXPECT_EQ(nearest.primitive, expected.triangle);
        hits += expected.triangle >= 0;
    }
    EXPECT_GT(hits, 200);
}

// Rays at quarter steps over a grid of unit cells often land exactly on shared edges and corners:
// n = 4 gives x = 2. The larger height makes rounding coarser. Places run from 1 to 18.25, inside
// the grid's 0 to 19.
TEST(MeshCollider, NoRaySlipsBetweenTheTrianglesOfHills)
{
    constexpr uint32_t SIDE = 20;
    std::vector<Vertex> vertices;
    std::vector<uint32_t> indices;
    for (uint32_t n = 0; n < SIDE * SIDE; ++n)
    {
        const float x = n % SIDE, z = n / SIDE;
        vertices.emplace_back().position = { x, std::sin(x / 2) * std::cos(z / 3), z };
        if (n % SIDE + 1 < SIDE && n / SIDE + 1 < SIDE)
            indices.insert(indices.end(), { n, n + SIDE, n + 1, n + 1, n + SIDE, n + SIDE + 1 });
    }
    MeshCollider hills;
    hills.Build(vertices, indices, 3);
    for (const float height : { 10, 1000 })
        for (int n = 0; n < 70 * 70; ++n)
        {
            const Vec3 place(1 + n % 70 / 4.f, 0, 1 + n / 70 / 4.f);
            PickInfo pick;
            EXPECT_TRUE(hills.Pick(place + Vec3(0, height, 0), place - Vec3(0, height, 0), 0, true, pick))
                << place.x << ", " << place.z << " from " << height;
        }
}

TEST(MeshCollider, SweepsAgreeWithTheTriangleClass)
{
    Soup soup(2000);
    int hits = 0;
    for (int n = 0; n < 2000; ++n)
    {
        const auto [a, b, c] = soup.Corners(n);
        const dTriangle triangle(a, b, c);
        const Vec3 normal = Triangle(a, b, c).GetNormal();
        // The start lies in front of the triangle and the end behind it, each jittered, so that
        // many sweeps pass through while others miss.
        const Vec3 from = a + normal * 3 + soup.Point(1), to = b - normal * 3 + soup.Point(1);
        const float radius = n % 2 * 0.4f;
        MeshColliderHit hit;
        dVec3 contact;
        ASSERT_EQ(SweepTriangle(hit, { from, to - from }, radius, { a, b, c }),
                  triangle.Sweep(from, to, contact, radius))
            << n;
        // A fresh hit has t at 1, the end of the sweep, so 1 here means a miss.
        if (hit.t == 1) continue;
        ++hits;
        // The contact compared is the centre of the sphere when it touches, not the touched point
        // on the triangle.
        EXPECT_TRUE(Near(from + (to - from) * hit.t, Vec3(contact.x, contact.y, contact.z), 0.001f));
        MeshColliderHit back;
        // Triangles are one-sided: the same path reversed comes from behind and must miss.
        EXPECT_FALSE(SweepTriangle(back, { to, from - to }, radius, { a, b, c }));
    }
    EXPECT_GT(hits, 500);
}

// Taken as a triangle, 0, 1, 2 would face down, yet the quad must face up. A refused Build, here
// for an index past the four vertices or a primitive size of 2, leaves the collider free to build
// again.
TEST(MeshCollider, QuadsAreWoundAgainstTriangles)
{
    std::vector<Vertex> vertices(4);
    for (int n = 0; n < 4; ++n) vertices[n].position = Vec3(n == 1 || n == 2, 0, n >= 2);
    MeshCollider collider;
    EXPECT_FALSE(collider.Build(vertices, { 0, 1, 2, 4 }, 4));
    EXPECT_FALSE(collider.Build(vertices, { 0, 1 }, 2));
    ASSERT_TRUE(collider.Build(vertices, { 0, 1, 2, 3 }, 4));
    PickInfo pick;
    ASSERT_TRUE(collider.Pick({ 0.2f, 0, 0.8f }, { 0.2f, -1, 0.8f }, 0, true, pick)); // from the surface itself
    // The only quad is split in two, and primitive numbers the resulting triangles, so 1 is its
    // second half.
    EXPECT_EQ(pick.primitive, 1);
    EXPECT_EQ(pick.normal, Vec3(0, 1, 0));
}

TEST(MeshCollider, MisuseRaises)
{
    // Must exist before the first throw, as each message is later looked up in it exactly once.
    const PrintLog log;
    const std::vector<Vertex> vertices(3);
    MeshCollider collider;
    PickInfo pick;
    EXPECT_THROW(collider.Pick({}, Vec3(1), 0, true, pick), RuntimeException);
    ASSERT_TRUE(collider.Build(vertices, { 0, 1, 2 }, 3));
    // Unlike a failed Build, a successful one may not be repeated on the same collider.
    EXPECT_THROW(collider.Build(vertices, { 0, 1, 2 }, 3), RuntimeException);
    EXPECT_THROW(CreateCompoundCollider({ CreateSphereCollider(1) }, {}), RuntimeException);
    for (const char* text : { ": line 122", ": line 148", "Number of subshapes and matrices must match" })
        EXPECT_EQ(log.Count(text), 1) << text;
}

TEST(MeshCollider, TheStreamFormComesBackAndBearsDamage)
{
    Soup soup(17);
    const auto& nodes = soup.collider.GetData()->nodes;
    // 17 triangles make a root and two leaves, of 8 and 9; the first leaf directly follows the
    // root.
    ASSERT_EQ(nodes.size(), 3u);
    EXPECT_EQ(nodes[1].count, 8u);

    const std::string bytes = Save(soup.collider);
    EXPECT_EQ(bytes.size(), 4 + 51 * 12 + 4 + 17 * 12 + 3 * 28 + 17 * 4u);
    EXPECT_NE(Save(soup.collider, true), bytes);
    MeshCollider loaded;
    ASSERT_TRUE(Load(loaded, Save(soup.collider, true), true));
    // Flipping on both save and load cancels out, so saving again plainly must reproduce the same
    // bytes.
    EXPECT_EQ(Save(loaded), bytes);

    for (size_t n = 0; n < bytes.size(); ++n)
    {
        MeshCollider cut, changed;
        EXPECT_FALSE(Load(cut, bytes.substr(0, n))) << n;
        std::string other = bytes;
        other[n] ^= 0x7F;
        PickInfo pick;
        // A changed byte may still load, as in a coordinate. The pick result is then ignored; it
        // only has to finish, and its wide radius leads it through much of the tree.
        if (Load(changed, other)) changed.Pick(Vec3(-9), Vec3(9), 9, true, pick);
    }

    const size_t tree = bytes.size() - 3 * 28 - 17 * 4;
    const std::string inner = bytes.substr(tree, 28), leaf = bytes.substr(tree + 28, 28 + 8 * 4);
    for (const int depth : { 64, 65 })
    {
        std::string deep = bytes.substr(0, tree);
        // Nodes are stored parent first, each leaf followed by its indices. So depth - 1 inner
        // nodes and then depth leaves form a chain going down one side, depth levels high. 64
        // levels must load and 65 must be refused.
        for (int n = 1; n < 2 * depth; ++n) deep += n < depth ? inner : leaf;
        MeshCollider collider;
        PickInfo pick;
        ASSERT_EQ(Load(collider, deep), depth == 64);
        if (depth == 64) collider.Pick(Vec3(-9), Vec3(9), 9, true, pick);
    }
}

TEST(CollisionGeometry, SpheresStopAtBoxesAndSpheres)
{
    const MeshColliderBox box{ Vec3(-0.5f), Vec3(0.5f) };
    const struct
    {
        Vec3 from;
        float height; // at which it stops
        Vec3 normal;
    } cases[] = {
        { { 0, 3, 0 }, 1, { 0, 1, 0 } },
        { { 0.8f, 3, 0 }, 0.9f, { 0.6f, 0.8f, 0 } },
        { { 0.68f, 3, -0.74f }, 0.9f, { 0.36f, 0.8f, -0.48f } },
    };
    for (const auto& [from, height, normal] : cases)
    {
        MeshColliderHit hit;
        ASSERT_TRUE(SweepBox(hit, { from, { 0, -3, 0 } }, 0.5f, box));
        EXPECT_NEAR(3 - 3 * hit.t, height, 1e-4f);
        EXPECT_TRUE(Near(hit.normal, normal, 1e-4f));
    }
    MeshColliderHit hit;
    // The sphere starts 0.4 above the top face with radius 0.5, so it already overlaps the box,
    // and that is no hit.
    EXPECT_FALSE(SweepBox(hit, { { 0, 0.9f, 0 }, { 0, -3, 0 } }, 0.5f, box));
    EXPECT_TRUE(IntersectSphere(hit, { { 0, 4, 0 }, { 0, -4, 0 } }, 0.5f, {}, 1.5f));
    // The radii add up to 2, reached halfway from 4 to 0. The hit keeps this t, so the same
    // IntersectSphere call then fails for not being nearer, while SweepSphere accepts it.
    EXPECT_FLOAT_EQ(hit.t, 0.5f);
    EXPECT_FALSE(IntersectSphere(hit, { { 0, 4, 0 }, { 0, -4, 0 } }, 0.5f, {}, 1.5f));
    EXPECT_TRUE(SweepSphere(hit, { { 0, 4, 0 }, { 0, -4, 0 } }, 0.5f, {}, 1.5f));
}

TEST(CollisionGeometry, PlacedMeshesAnswerAsALoopDoes)
{
    Soup soup(40);
    const MeshColliderData& mesh = *soup.collider.GetData();
    int overlaps = 0;
    for (int n = 0; n < 40; ++n)
    {
        const Mat4 matrix(soup.Point(6), soup.Point(180), Vec3(1.5f));
        const Segment segment{ soup.Point(8), soup.Point(12) };
        MeshColliderHit expected, hit;
        bool crossed = false;
        for (int p = 0; p < 40; ++p)
        {
            auto corners = soup.Corners(p);
            for (Vec3& corner : corners) corner = matrix * corner;
            if (SweepTriangle(expected, segment, 1, corners)) expected.triangle = p;
            for (int q = 0; q < 40; ++q)
                crossed |=
                    EdgeCrossesTriangle(corners, soup.Corners(q)) || EdgeCrossesTriangle(soup.Corners(q), corners);
        }
        SweepMesh(hit, segment, 1, mesh, matrix, true);
        EXPECT_EQ(hit.triangle, expected.triangle);
        EXPECT_EQ(MeshesOverlap(mesh, mesh, matrix), crossed);
        overlaps += crossed;
    }
    // Both outcomes must occur among the 40 placements, or the overlap check would prove little.
    EXPECT_TRUE(overlaps > 3 && overlaps < 37) << overlaps;
}

TEST(CollisionGeometry, AnglesMultiplyInTheirOrder)
{
    const float quarter = 90 * RADIANS, half = std::sqrt(0.5f);
    // A dot product of 1 pins the sign too: the negated quaternion is the same rotation but would
    // give -1.
    EXPECT_NEAR(QuatFromAngles(quarter, quarter, quarter).Dot(Quat(0, half, -half, 0)), 1, 1e-5f);
}

TEST(dTriangle, PiecesKeepAreaAndSide)
{
    Soup soup(200);
    for (int n = 0; n < 200; ++n)
    {
        const auto [a, b, c] = soup.Corners(n);
        const dTriangle whole(a, b, c);
        // Each fourth plane passes through a corner, leaving two pieces instead of three; the
        // spare one must then add no area.
        const dPlane plane(n % 4 ? (a + b + c) / 3 : a, soup.Point(1).Normalize());
        dTriangle pieces[3];
        if (std::abs(whole.Split(plane, pieces[0], pieces[1], pieces[2], 1e-9)) == 2) continue;
        EXPECT_NEAR(pieces[0].GetArea() + pieces[1].GetArea() + pieces[2].GetArea(), whole.GetArea(), 1e-9);
        EXPECT_GT(pieces[1].GetNormal().Dot(whole.GetNormal()), 0.999);
    }
}
