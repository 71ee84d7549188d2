/*
 * Builds meshes from brushes and checks them against the geometry that they came from: area,
 * closed seams, normals, border weights, vertex order, texture coordinates and smoothing. Most
 * tests set a layout or flags on the faces, call Build, and then read each face's patch, its own
 * run of vertices within a shared mesh. A vertex's displacement is its weight, 0 where a border is
 * held and 1 where it is free.
 */
#include "Physics/Collider.h"
#include "Tests/Brushes/Solids.h"
#include "Tests/Support/PrintLog.h"
#include "Brushes/BrushMeshBuilder.h"
#include "World/World.h"

namespace
{

using namespace Corvane;

// Adds up the cross products of neighbouring corners, with the last joined to the first. For a
// flat polygon half the length of the sum is its area, wherever the origin lies.
float GetArea(const Face& face, const Core::ConvexHull& hull)
{
    Vec3 sum;
    for (int i = 0, count = face.CountIndices(); i < count; i++)
        sum += hull.vertices[face.indices[i]].Cross(hull.vertices[face.indices[(i + 1) % count]]);
    return sum.Length() / 2;
}

/// The sides of triangles that no other triangle has the other way round.
int CountCracks(const Brush& brush)
{
    // The hull serves only to give corners within 1e-4 of each other the same number.
    const auto welded = Core::CreateConvexHull();
    std::map<std::pair<int, int>, int> balance;
    for (const auto& triangle : GetTriangles(brush.meshes))
    {
        for (int i = 0; i < 3; i++)
        {
            const Vec3 &p = triangle[i].position, &q = triangle[(i + 1) % 3].position;
            const int a = welded->AddVertex(p.x, p.y, p.z, 1e-4f), b = welded->AddVertex(q.x, q.y, q.z, 1e-4f);
            // A side counts up in one direction and down in the other, so two triangles that share
            // it with the same winding come to 0. A vertex in the middle of a neighbour's side
            // leaves a remainder.
            balance[std::minmax(a, b)] += a < b ? 1 : -1;
        }
    }
    return static_cast<int>(std::ranges::count_if(balance, [](const auto& side) { return side.second != 0; }));
}

/// The weights of a face's vertices that lie at a point.
std::set<float> GetWeights(const Face& face, const Vec3& point)
{
    // A set, so vertices that agree give one value and any disagreement shows as a second.
    std::set<float> weights;
    for (const Vertex& vertex : face.GetPatch())
        if (vertex.position.DistanceToPoint(point) < 1e-4f) weights.insert(vertex.displacement);
    return weights;
}

// One way to divide a face: parts along two directions, the width of a separate edge strip, with 0
// for none, and whether the normals lean over in that strip.
struct Layout
{
    iVec2 subdivision;
    float edgesize;
    bool bevel;
};

const Layout LAYOUTS[] = {
    { { 1, 1 }, 0, false },    { { 2, 2 }, 0, false },    { { 4, 4 }, 0, true },     { { 3, 1 }, 0, false },
    { { 1, 3 }, 0, false },    { { 1, 1 }, 0.1f, false }, { { 1, 1 }, 0.1f, true },  { { 2, 2 }, 0.1f, true },
    { { 4, 4 }, 0.2f, false }, { { 3, 1 }, 0.1f, true },  { { 1, 3 }, 0.1f, false },
};

/// A prism with two pentagons and five quads, so that fans meet grids.
std::shared_ptr<Brush> CreatePrism(const Layout& layout)
{
    const auto brush = ToBrush(*Core::CreateCylinderConvexHull(4, 2, 3, 5));
    for (const auto& face : brush->faces)
    {
        face->SetSubdivision(layout.subdivision.x, layout.subdivision.y);
        face->SetEdgeSize(layout.edgesize);
        face->SetBevel(layout.bevel);
    }
    brush->Build();
    return brush;
}

TEST(Build, EveryLayoutCoversItsFacesWithoutCracks)
{
    for (const Layout& layout : LAYOUTS)
    {
        SCOPED_TRACE(&layout - LAYOUTS);
        const auto brush = CreatePrism(layout);
        // The pentagons and the quads go into separate meshes.
        ASSERT_EQ(brush->meshes.size(), 2u);
        float expected = 0, area = 0;
        for (const auto& face : brush->faces)
        {
            expected += GetArea(*face, *brush->hull);
            EXPECT_EQ(face->meshvertexcount, BrushMeshBuilder::CountVertices(*face));
            const bool soft = layout.bevel && layout.edgesize > 0;
            // Counts along with the vertex's number in the shared mesh, since that is what the
            // list of edge vertices holds.
            for (int v = face->meshvertexstart; const Vertex& vertex : face->GetPatch())
            {
                // The negative tolerance shrinks the face a little, so vertices on its outline
                // fall outside.
                const bool border = !brush->hull->LiesOnFace(vertex.position, *face, -1e-3f);
                EXPECT_NEAR(face->plane.DistanceToPoint(vertex.position), 0, 1e-4f);
                EXPECT_EQ(vertex.displacement, border ? 0 : 1);
                // With an edge strip, a border vertex is listed exactly once and an inner one not
                // at all; without a strip nothing is listed.
                EXPECT_EQ(std::ranges::count(face->edgevertices, v++), border && layout.edgesize > 0);
                EXPECT_EQ(vertex.normal.Dot(face->plane.GetNormal()) < 0.999f, border && soft);
                EXPECT_NEAR(vertex.normal.Length(), 1, 1e-4f);
            }
        }
        for (const auto& [a, b, c] : GetTriangles(brush->meshes))
        {
            const Vec3 front = (b.position - a.position).Cross(c.position - a.position);
            // The origin lies inside the prism, so a triangle that faces outwards has a positive
            // product. One without area would fail as well.
            EXPECT_GT(front.Dot(a.position), 1e-4f);
            area += front.Length() / 2;
        }
        EXPECT_NEAR(area, expected, 1e-3f);
        // With unequal parts two faces can divide a common edge differently, so seams are checked
        // only where both numbers are equal.
        if (layout.subdivision.x == layout.subdivision.y)
        {
            EXPECT_EQ(CountCracks(*brush), 0);
        }
    }
}

TEST(Build, BevelledFacesAgreeOnTheNormalOfTheirCorner)
{
    for (const auto& shape : { Core::CreateBoxConvexHull(2, 2, 2), Core::CreateCylinderConvexHull(4, 2, 3, 5),
                               Core::CreateConeConvexHull(4, 2, 3, 5) })
    {
        const auto brush = ToBrush(*shape);
        for (const auto& face : brush->faces) face->SetEdgeSize(0.1f), face->SetBevel(true);
        ASSERT_TRUE(brush->Build());
        for (int corner = 0; corner < brush->CountVertices(); corner++)
        {
            const Vec3 position = brush->GetVertexPosition(corner);
            std::vector<Vec3> normals;
            for (const auto& face : brush->faces)
                for (const Vertex& vertex : face->GetPatch())
                    if (vertex.position == position) normals.push_back(vertex.normal);
            ASSERT_GE(normals.size(), 3u);
            for (const Vec3& each : normals)
                EXPECT_LT(each.DistanceToPoint(brush->CountVertices() == 8 ? position.Normalize() : normals[0]), 1e-4f);
        }
    }
}

TEST(Build, WeightsFollowTheFlagsAndHiddenNeighbours)
{
    for (const float edgesize : { 0.0f, 0.1f })
    {
        const auto brush = CreatePrism({ { 2, 2 }, edgesize, false });
        // With 2 by 2 parts an edge has a vertex at its middle, where its weight can be read apart
        // from those of its corners.
        const auto middle = [&](int a, int b)
        { return (brush->GetVertexPosition(a) + brush->GetVertexPosition(b)) / 2; };
        const auto expect = [&](const Vec3& point, float weight)
        {
            int faces = 0;
            for (const auto& face : brush->faces)
                for (const float found : GetWeights(*face, point)) EXPECT_EQ(found, weight) << faces++;
        };
        for (int vertex = 0; vertex < brush->CountVertices(); vertex++)
        {
            brush->SetVertexFlag(vertex, BORDER_FREE);
            brush->Build();
            for (int i = 0; i < brush->CountVertices(); i++) expect(brush->GetVertexPosition(i), i == vertex);
            // Back to automatic, so that the next pass again has a single free corner.
            brush->SetVertexFlag(vertex, BORDER_AUTOMATIC);
        }
        for (int edge = 0; edge < brush->CountEdges(); edge++)
        {
            brush->SetEdgeFlag(edge, BORDER_FREE);
            brush->Build();
            for (int i = 0; i < brush->CountEdges(); i++)
                expect(middle(brush->GetEdgeVertex(i, 0), brush->GetEdgeVertex(i, 1)), i == edge);
            brush->SetEdgeFlag(edge, BORDER_AUTOMATIC);
        }

        // placeholder
        brush->faces[0]->SetHidden(true); // the corners 0 to 4
        brush->SetEdgeFlag(brush->FindEdgeIndex(1, 2), BORDER_FIXED);
        brush->Build();
        EXPECT_TRUE(brush->faces[0]->GetPatch().empty());
        // Without its visible neighbour the edge from 0 to 1 becomes free, while the flag holds
        // the edge from 1 to 2 at 0. Corner 0, where visible faces still meet, stays at 0 too.
        EXPECT_EQ(GetWeights(*brush->faces[2], middle(0, 1)), std::set{ 1.0f });
        EXPECT_EQ(GetWeights(*brush->faces[3], middle(1, 2)), std::set{ 0.0f });
        expect(brush->GetVertexPosition(0), 0);
    }
}

TEST(Build, VerticesComeInTheOrderThatMapsRelyOn)
{
    const auto brush = CreateBrush(nullptr);
    for (const Vec3& corner : { Vec3(0, 0, 0), Vec3(6, 0, 0), Vec3(6, 6, 0), Vec3(0, 6, 0) }) brush->AddVertex(corner);
    const auto face = brush->AddFace();
    const auto expect = [&](iVec2 subdivision, float edgesize, std::vector<Vec2> first, std::vector<uint32_t> indices)
    {
        face->SetSubdivision(subdivision.x, subdivision.y);
        face->SetEdgeSize(edgesize);
        ASSERT_TRUE(brush->Build());
        for (size_t i = 0; i < first.size(); i++)
            EXPECT_TRUE(Near(face->GetPatch()[i].position, Vec3(first[i].x, first[i].y, 0))) << i;
        const auto& built = brush->meshes[0]->indices;
        // Compares only the beginning of the indices, as far as the expected list goes.
        EXPECT_EQ(std::vector(built.begin(), built.begin() + indices.size()), indices);
    };
    // The inner corner next to (6, 6) lies 1 from the side x = 6 and 1 from the diagonal: x is 5,
    // and y is less by the square root of 2, about 3.59.
    const float far = 5 - std::sqrt(2.0f);
    for (const int vertex : { 0, 1, 2 }) face->AddIndice(vertex);
    expect({ 1, 1 }, 0, { { 0, 0 }, { 6, 0 }, { 6, 6 } }, { 0, 1, 2 });
    // A divided triangle starts with its centre, (4, 2), the mean of the corners. Then come a
    // corner, the point halfway from the centre to it, the middle of the next side, (3, 0), and
    // the point halfway to that.
    expect({ 2, 2 }, 0, { { 4, 2 }, { 0, 0 }, { 2, 1 }, { 3, 0 }, { 3.5f, 1 }, { 6, 0 } },
           { 2, 4, 0, 2, 3, 4, 1, 3, 2 });
    expect({ 1, 1 }, 1, { { 4, 2 }, { 6 - far, 1 }, { 5, 1 }, { 5, far }, { 1, 0 }, { 5, 0 }, { 6, 1 } },
           { 0, 1, 2, 0, 2, 3, 0, 3, 1, 4, 5, 2, 2, 1, 4 });
    // A fourth corner turns the fan into a grid, whose indices come in fours: 3, 4, 1, 0 below
    // stand for (0, 6), (3, 6), (3, 0) and (0, 0).
    face->AddIndice(3);
    expect({ 2, 1 }, 0, { { 0, 0 }, { 3, 0 }, { 6, 0 }, { 0, 6 } }, { 3, 4, 1, 0 });
    expect({ 1, 1 }, 1, { { 6, 0 }, { 5, 0 }, { 1, 0 }, { 0, 0 }, { 6, 1 }, { 5, 1 }, { 1, 1 }, { 0, 1 } },
           { 5, 4, 0, 1, 6, 5, 1, 2, 6, 2, 3, 7 });
}

TEST(Build, ABoxGetsTextureCoordinatesBoundsAndACollider)
{
    const auto brush = CreateBoxBrush(nullptr, 2, 4, 6);
    EXPECT_TRUE(IsClosed(*brush->hull));
    EXPECT_NEAR(GetVolume(brush->meshes), 48, 1e-3f);
    EXPECT_EQ(brush->GetCollider()->hullvertices.size(), 8u);

    Face& top = *brush->faces[0];
    top.SetTextureMappingScale(512, 512);
    brush->Build();
    brush->SetPosition(10, 0, 0);
    // Half the size of 2, 4, 6 taken from the new centre: 10 - 1, -2 and -3.
    EXPECT_EQ(brush->GetBounds(BOUNDS_RECURSIVE).min, Vec3(9, -2, -3));
    // Moving the brush leaves the coordinates as they were built. Only the update below takes the
    // position in, which adds 10 / 2 = 5.
    for (const Vertex& vertex : top.GetPatch()) EXPECT_EQ(vertex.texcoords.x, vertex.position.x / 2);
    brush->UpdateTextureCoordinates();
    for (const Vertex& vertex : top.GetPatch())
    {
        EXPECT_EQ(vertex.texcoords.xy(), Vec2(vertex.position.x / 2 + 5, -vertex.position.z / 2));
        EXPECT_EQ(vertex.uvscale, 2);
        EXPECT_TRUE(Near(vertex.tangent, Vec3(1, 0, 0)));
    }

    // A face with another material needs a mesh of its own.
    top.SetMaterial(CreateMaterial(), 3);
    brush->Build();
    EXPECT_EQ(brush->meshes.size(), 2u);
}

TEST(Build, PaintedValuesLastUntilTheLayoutChanges)
{
    const auto brush = CreatePrism({ { 2, 3 }, 0.1f, true });
    Face& face = *brush->faces[4];
    face.GetPatch()[7].params = Vec4(0, 0.5f, 0, 0);
    brush->faces[2]->SetMaterial(CreateMaterial()); // moves the patch within its mesh
    // The patch now starts elsewhere, so the painted value has to be carried along with its face.
    brush->Build();
    EXPECT_EQ(face.GetPatch()[7].params.y, 0.5f);
    // A plain grid of 3 by 2 has 12 vertices, just as one of 2 by 3, so their number alone would
    // not show that the old values no longer fit.
    face.SetSubdivision(3, 2);
    brush->Build();
    EXPECT_EQ(face.GetPatch()[7].params.y, 0);
}

TEST(Build, AnOpenBrushHasFreeBordersAndKeepsItsFlagsWhenItIsClosed)
{
    const auto box = Core::CreateBoxConvexHull(2, 2, 2);
    box->faces.erase(box->faces.begin()); // the bottom
    const auto brush = ToBrush(*box);
    for (const auto& face : brush->faces) face->SetSubdivision(2, 2), face->SetEdgeSize(0.1f), face->SetBevel(true);
    ASSERT_TRUE(brush->Build());
    // Four upright edges and four at the top: the rim of the missing face is not counted, because
    // only one face touches each of its edges.
    EXPECT_EQ(brush->CountEdges(), 8);
    EXPECT_EQ(GetWeights(*brush->faces[1], Vec3(-1, -1, 0)), std::set{ 1.0f });

    // Closing the box adds edges, so their numbers may change; the flag must stay with the edge
    // between these two corners, whichever is named first.
    brush->SetEdgeFlag(brush->FindEdgeIndex(2, 6), BORDER_FREE);
    const auto bottom = brush->AddFace();
    for (const int vertex : { 0, 1, 2, 3 }) bottom->AddIndice(vertex);
    ASSERT_TRUE(brush->Build());
    EXPECT_TRUE(IsClosed(*brush->hull));
    EXPECT_EQ(GetWeights(*brush->faces[1], Vec3(-1, -1, 0)), std::set{ 0.0f });
    EXPECT_EQ(brush->GetEdgeFlag(brush->FindEdgeIndex(6, 2)), BORDER_FREE);
    EXPECT_EQ(std::ranges::count(brush->edgeflags, BORDER_FREE), 1);
}

TEST(Build, NothingInfiniteReachesAMesh)
{
    for (const Layout& layout : LAYOUTS)
    {
        const auto brush = CreatePrism(layout);
        // Two corners in one place make an edge without length, and a mapping scale of 0 invites a
        // division by zero; neither may leave an infinity or a NaN in a vertex.
        brush->SetVertexPosition(1, brush->GetVertexPosition(0));
        brush->faces[0]->SetTextureMappingScale(0, 0);
        ASSERT_TRUE(brush->Build());
        for (const auto& mesh : brush->meshes)
            for (const Vertex& v : mesh->vertices)
                ASSERT_TRUE(IsFinite(v.position) && IsFinite(v.normal) && IsFinite(v.texcoords) && IsFinite(v.uvscale));
    }
    PrintLog log;
    const auto brush = CreateBoxBrush(nullptr);
    // So many parts cannot be counted in an int; the build must fail with a single error.
    brush->faces[0]->SetSubdivision(INT_MAX, INT_MAX);
    EXPECT_FALSE(brush->Build());
    EXPECT_EQ(log.GetErrors().size(), 1u);
}

TEST(Smoothing, AveragesWithinAGroupAndAcrossBrushes)
{
    const auto world = CreateWorld();
    const auto brush = CreateBoxBrush(world, 2, 2, 2), neighbour = CreateBoxBrush(world, 2, 2, 2);
    const auto holder = CreateBrush(world);
    Face& top = *brush->faces[0];
    const auto normal = [&]
    {
        brush->UpdateSmoothing();
        return top.polygonmesh->GetVertexNormal(top.GetLocalIndex(0)); // at (1, 1, 1)
    };
    EXPECT_TRUE(Near(normal(), Vec3(0, 1, 0)));
    // The three faces at the corner share a group now, so their normals average to the diagonal.
    // Taking the third one out below leaves x and y.
    for (const auto& face : brush->faces) face->SetSmoothGroups(1);
    EXPECT_TRUE(Near(normal(), Vec3(1).Normalize()));
    brush->faces[2]->SetSmoothGroups(2);
    EXPECT_TRUE(Near(normal(), Vec3(1, 1, 0).Normalize()));
    // The groups are bits: 1 and 2 together make 3.
    EXPECT_EQ(brush->GetSmoothGroups(), 3u);

    // 5 contains the bit of group 1, so this top joins in, although its brush hangs under another
    // one. Its normal adds a second (0, 1, 0), which makes (1, 2, 0).
    neighbour->faces[0]->SetSmoothGroups(5);
    neighbour->SetParent(holder);
    neighbour->SetPosition(2, 0, 0);
    EXPECT_TRUE(Near(normal(), Vec3(1, 2, 0).Normalize()));
    // At 135 the right angle between the faces is no longer smoothed, and the other top points the
    // same way anyway.
    brush->smoothingangle = 135;
    EXPECT_TRUE(Near(normal(), Vec3(0, 1, 0)));
    brush->smoothingangle = 45;
    // A gap of 0.05 is enough for the corners to count as apart, so the neighbour drops out again.
    neighbour->SetPosition(2.05f, 0, 0);
    EXPECT_TRUE(Near(normal(), Vec3(1, 1, 0).Normalize()));
}

}
