#include "Tests/Models/Geometry.h"

#include <map>
#include <numbers>

using namespace Corvane;
using testing::ElementsAre;

namespace
{

constexpr double PI = std::numbers::pi;

/// Whether every edge has a counterpart that runs the other way between the very same points.
bool IsClosed(const Mesh& mesh)
{
    const auto snap = [](const Vec3& p)
    { return Vec3(std::round(p.x * 997), std::round(p.y * 997), std::round(p.z * 997)); };
    std::map<std::pair<Vec3, Vec3>, int> balance;
    for (const auto& corners : GetTriangles(mesh))
    {
        for (int k = 0; k < 3; k++)
        {
            balance[{ snap(corners[k]), snap(corners[(k + 1) % 3]) }]++;
            balance[{ snap(corners[(k + 1) % 3]), snap(corners[k]) }]--;
        }
    }
    return std::ranges::all_of(balance, [](const auto& edge) { return edge.second == 0; });
}

std::vector<float> GetDisplacements(const Mesh& mesh, int first, int step, int count)
{
    std::vector<float> values;
    for (int i = 0; i < count; i++) values.push_back(mesh.GetVertexDisplacement(first + i * step));
    return values;
}

/// The seams of one level by the plain search of every edge end against every edge.
void WeldByFullSearch(const std::vector<std::shared_ptr<Mesh>>& meshes, float weld, float tolerance)
{
    struct Edge
    {
        Mesh* mesh;
        int number;
        Vertex& operator[](int end) const { return mesh->vertices.Edit()[mesh->GetEdgeVertex(number, end)]; }
    };
    std::vector<Edge> edges;
    for (const auto& mesh : meshes)
        for (int e = 0; e < mesh->CountEdges(); e++) edges.push_back({ mesh.get(), e });
    const auto apart = [](const Vertex& a, const Vertex& b) { return a.position.DistanceToPoint(b.position); };
    const auto hard = [](const Vertex& vertex) { return vertex.altnormal != Vec3(); };

    std::map<Vertex*, Vec3> found;
    for (const bool bending : { true, false })
    {
        for (size_t i = 0; i < 2 * edges.size(); i++)
        {
            const Edge& e = edges[i / 2];
            Vertex& v = e[i % 2];
            if (hard(v) != bending) continue;
            const Edge* best = nullptr;
            const Vertex* partner = nullptr;
            for (const Edge& k : edges)
            {
                const bool match = (apart(e[0], k[0]) < weld && apart(e[1], k[1]) < weld) ||
                                   (apart(e[0], k[1]) < weld && apart(e[1], k[0]) < weld);
                if (&k == &e || !match || hard(k[0]) == bending || hard(k[1]) == bending) continue;
                if (!bending && std::abs(k[0].normal.Dot(k[1].normal)) >= 1 - tolerance) continue;
                const Vertex& near = k[apart(v, k[0]) > apart(v, k[1])];
                if (&near == &v || (partner && apart(v, near) > apart(v, *partner))) continue;
                best = &k;
                partner = &near;
            }
            if (best && bending)
            {
                const Vec3 normal = best->mesh->GetPrimitiveNormal(best->number / best->mesh->type);
                const Vec3 tip = v.position + v.altnormal;
                v.altnormal = (tip - normal * normal.Dot(tip - partner->position) - v.position).Normalize();
            }
            else if (best)
            {
                const int type = e.mesh->type, place = e.number % type;
                found[&v] = partner->altnormal;
                e.mesh->edgeflags[e.number / type] |= type == 4 ? 5 << place % 2 : std::array{ 4, 1, 2 }[place];
            }
        }
    }
    for (const auto& [vertex, altnormal] : found) vertex->altnormal = altnormal;
}

}

TEST(Shapes, AreClosedFaceOutwardAndHaveTheirVolume)
{
    const auto prism = [](int sides, double radius)
    { return sides / 2.0 * std::sin(2 * PI / sides) * radius * radius; };
    const struct
    {
        std::shared_ptr<Model> model;
        int vertices, primitives;
        double volume, tolerance = 1e-4;
    } shapes[] = {
        { CreateBox(nullptr, 2), 24, 12, 8 },
        { CreateBox(nullptr, 1, 2, 3, 2, 3, 4, MESH_QUADS), 94, 52, 6 },
        { CreateCubeSphere(nullptr, 1, 1), 24, 12, 8 / std::pow(3, 1.5) },
        { CreateCubeSphere(nullptr, 2, 16, MESH_QUADS), 1734, 1536, 32 * PI / 3, 0.01 },
        { CreateSphere(nullptr, 1, 2), 16, 8, 4.0 / 3 },
        { CreateSphere(nullptr, 1, 3), 60, 24, 1.5 * std::sqrt(3) },
        { CreateSphere(nullptr), 1984, 960, PI / 6, 0.02 },
        { CreateCylinder(nullptr), 70, 64, prism(16, 0.5) },
        { CreateCylinder(nullptr, 2, 3, 5, 4, 3), 68, 90, 3 * prism(5, 2) },
        { CreateCone(nullptr), 52, 32, prism(16, 0.5) / 3 },
        { CreateCone(nullptr, 2, 3, 7, 3, 2), 49, 56, prism(7, 2) },
    };
    for (const auto& shape : shapes)
    {
        SCOPED_TRACE(&shape - shapes);
        const Mesh& mesh = *shape.model->GetMesh(0);
        EXPECT_EQ(mesh.CountVertices(), shape.vertices);
        EXPECT_EQ(mesh.CountPrimitives(), shape.primitives);
        EXPECT_TRUE(mesh.Validate() && IsClosed(mesh));
        EXPECT_NEAR(GetVolume(mesh) / shape.volume, 1, shape.tolerance);
        for (const auto& [a, b, c] : GetTriangles(mesh)) EXPECT_GT((b - a).Cross(c - a).Dot(a), 0);
        for (int p = 0; p < mesh.CountPrimitives(); p++)
            EXPECT_TRUE(mesh.IsPrimitiveFlat(p, shape.vertices < 50 || shape.vertices == 60 ? 0.43f : 0.2f)) << p;
        EXPECT_TRUE(shape.model->GetCollider() && shape.model->GetPickMode() == PICK_COLLIDER);
        EXPECT_TRUE(shape.model->GetBounds().ContainsAabb(mesh.bounds));
    }
}

TEST(Shapes, OrderDisplacementAndFlags)
{
    EXPECT_THAT(CreatePlane(nullptr)->GetMesh(0)->indices, ElementsAre(2, 3, 0, 0, 3, 1));
    const auto plane = CreatePlane(nullptr, 1, 1, 2, 2, MESH_QUADS)->GetMesh(0);
    EXPECT_THAT(std::vector(plane->indices.begin(), plane->indices.begin() + 4), ElementsAre(4, 3, 0, 1));
    EXPECT_THAT(GetDisplacements(*plane, 0, 1, 9), ElementsAre(0, 0, 0, 0, 1, 0, 0, 0, 0));

    const auto box = CreateBox(nullptr, 2, 4, 6, 2, 2, 2)->GetMesh(0);
    EXPECT_EQ(box->GetVertexPosition(9), Vec3(-1, -2, 3));
    EXPECT_EQ(box->GetVertexTexCoords(9), Vec2(0, 1));
    EXPECT_THAT(GetDisplacements(*box, 0, 1, 9), ElementsAre(0, 0, 0, 1, 1, 1, 0, 0, 0));
    EXPECT_THAT(GetDisplacements(*box, 18, 1, 9), ElementsAre(0, 0, 0, 0, 1, 0, 0, 0, 0));

    const auto sphere = CreateSphere(nullptr, 1, 4)->GetMesh(0);
    EXPECT_THAT(sphere->GetVertexPosition(4), IsAt(Vec3(0.5f, std::sqrt(0.5f), 0.5f)));
    EXPECT_EQ(sphere->GetVertexTexCoords(1), Vec2(1.875f, 1));
    EXPECT_THAT(GetDisplacements(*sphere, 48, 1, 8), ElementsAre(0, 1, 0, 1, 1, 0, 1, 0));

    const auto cylinder = CreateCylinder(nullptr, 1, 1, 3, 1, 2)->GetMesh(0);
    EXPECT_THAT(cylinder->edgeflags,
                ElementsAre(15, 17, 15, 17, 15, 17, 0, 0, 0, 18, 18, 18, 18, 18, 18, 0, 0, 0, 15, 15, 15, 15, 15, 15));
    EXPECT_THAT(cylinder->vertices[0].altnormal, IsAt(Vec3(1, 0, 0)));

    const auto cone = CreateCone(nullptr, 1, 1, 3, 3)->GetMesh(0);
    EXPECT_THAT(GetDisplacements(*cone, 5, 4, 4), ElementsAre(0, 1, 0, 0));
    EXPECT_THAT(cone->edgeflags, ElementsAre(18, 18, 18, 7, 7, 7, 7, 7, 7, 7, 7, 7, 7, 7, 7, 6, 6, 6));
    EXPECT_EQ(cone->GetVertexNormal(5), cone->GetVertexNormal(8)); // no seam in the light
}

TEST(Shapes, BadCountsGiveNothing)
{
    for (const auto& model : {
             CreatePlane(nullptr, 1, 1, 0, 1),
             CreatePlane(nullptr, 1, 1, 70000, 70000),
             CreateBox(nullptr, 1, 1, 1, 1, 1, 0),
             CreateBox(nullptr, 1, 1, 1, 1, 1, 1, MESH_LINES),
             CreateCubeSphere(nullptr, 1, INT_MAX),
             CreateSphere(nullptr, 1, 1),
             CreateSphere(nullptr, 1, INT_MAX),
             CreateCylinder(nullptr, 1, 1, 2),
             CreateCylinder(nullptr, 1, 1, 3, 1, INT_MAX),
             CreateCone(nullptr, 1, 1, 3, 0),
         })
        EXPECT_FALSE(model);
}

TEST(HardEdges, FlagsOfOneTriangle)
{
    const auto model = CreateModel(nullptr), flat = CreateBox(nullptr);
    const auto mesh = model->AddMesh();
    mesh->AddVertex(0, 0, 0, 0, 1, 0);
    mesh->AddVertex(0, 0, 1, 1, 0, 0);
    mesh->AddVertex(1, 0, 0, 0, 1, 0);
    mesh->AddPrimitive(0, 1, 2);
    flat->SetParent(model);
    model->UpdateHardEdges(0.01f, 0.5f);
    EXPECT_EQ(mesh->GetPrimitiveEdges(0), 5);
    EXPECT_EQ(mesh->vertices[1].altnormal, Vec3(1, 0, 0));
    EXPECT_TRUE(flat->GetMesh(0)->edgeflags.empty());

    model->UpdateHardEdges(INFINITY, 0.5f, true);
    EXPECT_THAT(flat->GetMesh(0)->edgeflags, testing::Each(16));
    model->ClearHardEdges(true);
    EXPECT_EQ(flat->GetMesh(0)->GetPrimitiveEdges(11), 15);
    EXPECT_EQ(mesh->vertices[1].altnormal, Vec3());
}

TEST(HardEdges, TheGridFindsWhatTheFullSearchFinds)
{
    RandomValues random;
    int welded = 0;
    for (int round = 0; round < 30; round++)
    {
        const float weld = random.Number(0.01f, 0.4f), jitter = round % 3 * weld / 3;
        const auto model = CreateModel(nullptr);
        for (const int type : { MESH_TRIANGLES, MESH_QUADS })
        {
            const auto mesh = model->AddMesh(type);
            for (int p = 0; p < 25; p++)
            {
                const bool smooth = random.Integer(0, 1);
                for (int k = 0; k < type; k++)
                {
                    const Vec3 corner(float(random.Integer(0, 2)), float(random.Integer(0, 1)), float(k % 2));
                    const Vec3 normal = smooth ? Vec3(0, 1, 0) : random.Point(-1, 1).Normalize();
                    mesh->AddIndice(mesh->AddVertex(corner + random.Point(-1, 1) * jitter, normal));
                }
            }
        }
        const auto reference = std::static_pointer_cast<Model>(model->Copy());
        model->UpdateHardEdges(weld, 0.1f);
        reference->UpdateHardEdges(0, 0.1f); // finds the hard edges and welds none
        WeldByFullSearch(reference->lods[0]->meshes, weld, 0.1f);
        for (int i = 0; i < 2; i++)
        {
            const Mesh &mesh = *model->GetMesh(i), &expected = *reference->GetMesh(i);
            for (int v = 0; v < mesh.CountVertices(); v++)
            {
                ASSERT_THAT(mesh.vertices[v].altnormal, IsAt(expected.vertices[v].altnormal)) << round;
                welded += mesh.vertices[v].altnormal != Vec3() && mesh.vertices[v].altnormal != mesh.vertices[v].normal;
            }
            for (int p = 0; p < mesh.CountPrimitives(); p++)
                ASSERT_EQ(mesh.edgeflags[p] & 15, expected.edgeflags[p] & 15);
        }
    }
    EXPECT_GT(welded, 1000);
}
