/*
 * Supplies the tests with random shapes, conversions and comparisons. Dice draws points and hulls
 * from a fixed seed, ToBrush turns a hull into a brush, and CreateShowpiece builds on that to give
 * one brush with many settings in use. IsClosed and GetVolume measure a result by geometry alone,
 * while ExpectEqual compares two brushes field by field. Near and IsClosed return assertion
 * results, so they go inside EXPECT_TRUE or ASSERT_TRUE and explain their failures.
 */
#pragma once

#include "Brushes/Brush.h"
#include "Files/System.h"
#include "Graphics/Materials/Material.h"
#include "Math/Math.h"
#include "Models/Model.h"

#include <gtest/gtest.h>

#include <random>
#include <ranges>

// What the tests of hulls and brushes share.
namespace Corvane
{

// The draws form one sequence, so an added or removed call changes each shape drawn after it from
// the same Dice.
struct Dice
{
    float Number(float low, float high) { return std::uniform_real_distribution<float>(low, high)(engine); }
    int Pick(int count) { return static_cast<int>(engine() % count); }
    // Braces evaluate from left to right, which fixes the order of the draws as x, y, z.
    Vec3 Point(float reach) { return { Number(-reach, reach), Number(-reach, reach), Number(-reach, reach) }; }

    std::shared_ptr<Core::ConvexHull> Hull(const Vec3& center = {})
    {
        // Gives 6 to 19 points. The hull may have fewer vertices, as points inside it are no
        // corners.
        std::vector<Vec3> points(6 + Pick(14));
        for (Vec3& point : points) point = center + Point(1);
        return Core::CreateConvexHull(points);
    }

    std::mt19937 engine{ 7 };
};

inline testing::AssertionResult Near(const Vec3& a, const Vec3& b, float tolerance = 1e-4f)
{
    // A NaN distance fails this comparison and so counts as a failure.
    if (a.DistanceToPoint(b) <= tolerance) return testing::AssertionSuccess();
    return testing::AssertionFailure() << a.x << ", " << a.y << ", " << a.z << " is not " << b.x << ", " << b.y << ", "
                                       << b.z;
}

/// Not built yet.
inline std::shared_ptr<Brush> ToBrush(const Core::ConvexHull& hull, std::shared_ptr<World> world = nullptr)
{
    const auto brush = CreateBrush(world);
    // Vertices go in first and in the hull's order, so that the face indices copied below mean the
    // same corners.
    for (const Vec3& vertex : hull.vertices) brush->AddVertex(vertex);
    for (const auto& face : hull.faces)
    {
        const auto added = brush->AddFace();
        for (const int vertex : face->indices) added->AddIndice(vertex);
    }
    return brush;
}

/// Every side of every face is an edge, V - E + F = 2, and no vertex lies in front of a face.
inline testing::AssertionResult IsClosed(const Core::ConvexHull& hull, float tolerance = 1e-3f)
{
    // In a closed solid each edge borders two faces, so the sides add up to twice the edges. A box
    // has 6 * 4 = 24 sides and 12 edges, and 8 + 6 = 12 + 2.
    size_t sides = 0;
    for (const auto& face : hull.faces)
    {
        sides += face->indices.size();
        if (!face->HasPlane()) return testing::AssertionFailure() << "a face has no plane";
        for (const Vec3& vertex : hull.vertices)
            if (face->plane.DistanceToPoint(vertex) > tolerance)
                return testing::AssertionFailure() << "a vertex sticks out by " << face->plane.DistanceToPoint(vertex);
    }
    if (sides == 2 * hull.edges.size() && hull.vertices.size() + hull.faces.size() == hull.edges.size() + 2)
        return testing::AssertionSuccess();
    return testing::AssertionFailure() << hull.vertices.size() << " vertices, " << hull.edges.size() << " edges, "
                                       << hull.faces.size() << " faces, " << sides << " sides";
}

/// As the renderer draws them.
inline std::vector<std::array<Vertex, 3>> GetTriangles(const std::vector<std::shared_ptr<Mesh>>& meshes)
{
    std::vector<std::array<Vertex, 3>> triangles;
    for (const auto& mesh : meshes)
    {
        const std::vector<Vertex>& vertices = mesh->vertices;
        // The mesh type serves as the number of corners in a primitive. Primitives that are
        // neither triangles nor quads add nothing.
        for (size_t first = 0; first < mesh->indices.size(); first += mesh->type)
        {
            const auto at = [&](int corner) { return vertices.at(mesh->indices[first + corner]); };
            if (mesh->type == MESH_TRIANGLES) triangles.push_back({ at(0), at(1), at(2) });
            // A quad is split along the diagonal from 0 to 2, and its corners are taken in the
            // reverse direction. This order decides the sign of the quad's share in GetVolume.
            if (mesh->type == MESH_QUADS)
                triangles.insert(triangles.end(), { { at(0), at(2), at(1) }, { at(0), at(3), at(2) } });
        }
    }
    return triangles;
}

// Adds the signed volumes of the tetrahedra between the origin and each triangle. For a closed
// surface the parts outside cancel, wherever the origin lies. The triangle (1, 0, 0), (0, 1, 0),
// (0, 0, 1) gives 1 / 6, and triangles in a plane through the origin give 0. A surface wound the
// other way gives a negative result.
inline float GetVolume(const std::vector<std::shared_ptr<Mesh>>& meshes)
{
    double sum = 0;
    for (const auto& [a, b, c] : GetTriangles(meshes)) sum += a.position.Dot(b.position.Cross(c.position)) / 6;
    return static_cast<float>(sum);
}

/// The same corners, faces, settings, flags and meshes.
inline void ExpectEqual(const Brush& a, const Brush& b, float tolerance = 0)
{
    EXPECT_EQ(a.hull->vertices, b.hull->vertices);
    ASSERT_EQ(a.CountEdges(), b.CountEdges());
    // Edges may be numbered differently in the two brushes, so the partner is found by its two
    // vertices. Vertex flags can go by index, since the vertices were compared in order.
    for (int i = 0; i < a.CountEdges(); i++)
        EXPECT_EQ(a.GetEdgeFlag(i), b.GetEdgeFlag(b.FindEdgeIndex(a.GetEdgeVertex(i, 0), a.GetEdgeVertex(i, 1))));
    for (int i = 0; i < a.CountVertices(); i++) EXPECT_EQ(a.GetVertexFlag(i), b.GetVertexFlag(i));

    // Ties references to the fields, so that two faces compare in one step. A new setting of Face
    // is checked only once it is listed here.
    const auto settings = [](const Face& f)
    {
        return std::tie(f.indices, f.plane, f.materials, f.smoothgroups, f.subdivision, f.edgesize, f.bevel, f.hidden,
                        f.mappingoffset, f.mappingscale, f.mappingrotation, f.edgevertices, f.index);
    };
    ASSERT_EQ(a.faces.size(), b.faces.size());
    ASSERT_EQ(a.meshes.size(), b.meshes.size());
    for (size_t i = 0; i < a.meshes.size(); i++)
        EXPECT_TRUE(a.meshes[i]->indices == b.meshes[i]->indices && a.meshes[i]->materials == b.meshes[i]->materials);
    for (size_t i = 0; i < a.faces.size(); i++)
    {
        SCOPED_TRACE("face " + std::to_string(i));
        EXPECT_TRUE(settings(*a.faces[i]) == settings(*b.faces[i]));
        // A copied face must point to its new brush, not to the one it was copied from.
        EXPECT_EQ(b.faces[i]->GetBrush().get(), &b);
        const std::span<Vertex> x = a.faces[i]->GetPatch(), y = b.faces[i]->GetPatch();
        ASSERT_EQ(x.size(), y.size());
        for (size_t v = 0; v < x.size(); v++)
        {
            ASSERT_TRUE(x[v].position == y[v].position && x[v].normal == y[v].normal && x[v].params == y[v].params);
            // Equal values are not enough: the vertices must also lie in separate memory, so that
            // editing one brush leaves the other alone.
            ASSERT_TRUE(x[v].displacement == y[v].displacement && &x[v] != &y[v]);
            // The tolerance applies only to texture coordinates and their scale. Everything else
            // must match exactly.
            ASSERT_TRUE(Near(x[v].texcoords.xyz(), y[v].texcoords.xyz(), tolerance));
            ASSERT_NEAR(x[v].uvscale, y[v].uvscale, tolerance);
        }
    }
}

/// A built wedge on which every setting is used.
inline std::shared_ptr<Brush> CreateShowpiece(std::shared_ptr<World> world, std::shared_ptr<Material> material)
{
    const auto brush = ToBrush(*Core::CreateWedgeConvexHull(2, 3, 4), world);
    brush->SetPosition(5, 1, -2);
    brush->SetRotation(10, 20, 30);
    // A wedge has five faces, so the indices 0 to 4 below cover it.
    const auto& faces = brush->faces;
    faces[0]->SetHidden(true);
    faces[1]->SetMaterial(material, 2);
    faces[1]->SetTextureMappingScale(1, 1);
    faces[2]->SetMaterial(material);
    faces[2]->SetTextureMappingRotation(25);
    faces[2]->SetTextureMappingTranslation(0.25f, 0.5f);
    faces[2]->SetSubdivision(2, 1);
    faces[3]->SetSmoothGroups(0x80000001);
    faces[4]->SetTextureMappingPlane(Plane(1.2f, 1.6f, 0, 3), 0); // twice as dense, and askew
    faces[4]->SetTextureMappingRotation(40);
    for (const int face : { 2, 3 }) faces[face]->SetEdgeSize(0.1f), faces[face]->SetBevel(true);
    brush->Build();
    brush->SetVertexFlag(4, BORDER_FREE);
    // The edge is looked up by its vertices after the first Build, and the second Build then runs
    // with both flags set.
    brush->SetEdgeFlag(brush->FindEdgeIndex(4, 5), BORDER_FREE);
    brush->Build();
    // Written into the built vertices after the last Build. It comes from no setting, so a copy
    // matches in ExpectEqual only if it carries the vertex data over.
    faces[2]->GetPatch()[3].params = Vec4(0.1f, 0.2f, 0.3f, 0.4f);
    return brush;
}

}
