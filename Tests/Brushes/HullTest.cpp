/*
 * Checks the convex hull code against answers worked out in other ways. Factory shapes are tested
 * for closedness and counts, and random hulls are put to GetGap, a plain separating axis test that
 * takes only vertices, edges and face normals from a hull. The other tests are hand-placed cases
 * for touching, picking, degenerate faces, mesh upkeep and the texture mapping of a face. A Dice
 * is local to its test, so the draws of one test do not shift those of another.
 */
#include "Tests/Brushes/Solids.h"

namespace
{

using namespace Corvane;
using namespace Corvane::Core;

/// A convex shape for the independent check: its points, and the directions of its faces and edges.
struct Shape
{
    // Single points and segments come in here and have no normals, so GetGap relies on the other
    // shape's faces for them.
    Shape(std::vector<Vec3> points, std::vector<Vec3> along = {}) : points(points), along(along) {}
    Shape(const ConvexHull& hull) : points(hull.vertices)
    {
        for (const auto& face : hull.faces) normals.push_back(face->plane.GetNormal());
        // Length and sign of a direction do not matter, because GetGap normalizes the products and
        // measures both ways along an axis.
        for (const auto& edge : hull.edges) along.push_back(points[edge->indices[1]] - points[edge->indices[0]]);
    }

    std::vector<Vec3> points, along, normals;
};

/// The widest gap along any separating axis; negative for shapes that overlap.
float GetGap(const Shape& a, const Shape& b)
{
    // Convex shapes that are apart can be separated along a face normal of either one or along the
    // cross product of an edge from each, so no other axes need a try.
    std::vector<Vec3> axes = a.normals;
    axes.insert(axes.end(), b.normals.begin(), b.normals.end());
    // Parallel edges give a product near zero, which has no usable direction. The others are
    // normalized because the gap is a distance only along a unit axis.
    for (const Vec3& x : a.along)
        for (const Vec3& y : b.along)
            if (x.Cross(y).Length() > 1e-4f) axes.push_back(x.Cross(y).Normalize());

    float widest = -1e9f;
    for (const Vec3& axis : axes)
    {
        const auto shadow = [&](const Shape& shape) {
            return std::ranges::minmax(shape.points |
                                       std::views::transform([&](const Vec3& p) { return p.Dot(axis); }));
        };
        // Boxes of size 2 with centres 3 apart on x cover -1 to 1 and 2 to 4, which gives max(-1 -
        // 4, 2 - 1) = 1. With centres 1 apart the second covers 0 to 2, and the result is max(-1 -
        // 2, 0 - 1) = -1.
        widest = std::max({ widest, shadow(a).min - shadow(b).max, shadow(b).min - shadow(a).max });
    }
    return widest;
}

// Update follows the move, since the callers go on to use the planes and bounds of the box where
// it now stands.
std::shared_ptr<ConvexHull> CreateBoxAt(const Vec3& center, const Vec3& size)
{
    const auto hull = CreateBoxConvexHull(size.x, size.y, size.z);
    hull->Translate(center.x, center.y, center.z);
    hull->Update();
    return hull;
}

TEST(Hull, EveryFactoryGivesAClosedSolid)
{
    // A cone of 7 sides has 7 + 1 corners and 7 + 1 faces, a cylinder of 5 sides 2 * 5 corners and
    // 5 + 2 faces. The sphere counts fit n / 2 - 1 rings of n corners with two poles, and n * n /
    // 2 faces: 16 gives 7 * 16 + 2 = 114 and 128.
    const std::tuple<std::shared_ptr<ConvexHull>, size_t, int> shapes[] = {
        { CreateBoxConvexHull(1, 2, 3), 8, 6 },
        { CreateWedgeConvexHull(1, 2, 3), 6, 5 },
        { CreateConeConvexHull(1, 2, 3, 7), 8, 8 },
        { CreateCylinderConvexHull(1, 2, 3, 5), 10, 7 },
        { CreateSphereConvexHull(1, 2, 3, 4), 6, 8 },
        { CreateSphereConvexHull(1, 2, 3, 16), 114, 128 },
        { CreateCylinderConvexHull(2000, 1, 2000, 900), 1800, 902 },
    };
    for (const auto& [hull, vertices, faces] : shapes)
    {
        EXPECT_TRUE(IsClosed(*hull)) << faces;
        EXPECT_EQ(hull->vertices.size(), vertices);
        EXPECT_EQ(hull->CountFaces(), faces);
    }
    Dice dice;
    for (int i = 0; i < 200; i++) ASSERT_TRUE(IsClosed(*dice.Hull()));

    EXPECT_FALSE(CreateConeConvexHull(1, 1, 1, 2) || CreateCylinderConvexHull(1, 1, 1, 2) ||
                 CreateSphereConvexHull(1, 1, 1, 3));
    // Four points in one plane enclose no volume, and a NaN coordinate has no place at all. Both
    // must give null, not a broken hull.
    EXPECT_FALSE(CreateConvexHull({ { 0, 0, 0 }, { 1, 0, 0 }, { 0, 1, 0 }, { 1, 1, 0 } }));
    EXPECT_FALSE(CreateConvexHull({ { 0, 0, 0 }, { 1, 0, 0 }, { 0, 1, 0 }, { 0, 0, NAN } }));
}

TEST(Hull, ItsTestsAgreeWithSeparatingAxes)
{
    Dice dice;
    int met = 0, missed = 0;
    // Gaps below 0.01 either way are skipped, as rounding may decide them. Beyond that, the hull
    // must say yes exactly when the gap is negative.
    const auto check = [&](const char* what, bool answer, float gap)
    {
        if (std::abs(gap) < 0.01f) return;
        EXPECT_EQ(answer, gap < 0) << what << " with a gap of " << gap;
        (answer ? met : missed)++;
    };
    for (int i = 0; i < 400; i++)
    {
        const auto hull = dice.Hull(), other = dice.Hull(dice.Point(1.5f));
        const Vec3 a = dice.Point(1.2f), b = dice.Point(1.2f);
        // Each side is 0.75 plus a draw from -0.7 to 0.7, so it stays between 0.05 and 1.45 and
        // the box is never flat.
        const auto box = CreateBoxAt(dice.Point(1.2f), dice.Point(0.7f) + 0.75f);
        check("point", hull->ContainsPoint(a), GetGap(*hull, Shape({ a })));
        check("segment", hull->IntersectsLine(a, b), GetGap(*hull, Shape({ a, b }, { b - a })));
        check("box", hull->IntersectsAabb(box->bounds), GetGap(*hull, *box));
        check("hull", hull->IntersectsHull(other), GetGap(*hull, *other));
        // The tolerance is a tenth of the skipped band, so it cannot change the expected answer.
        check("hull with a tolerance", hull->IntersectsHull(other, 0.001f), GetGap(*hull, *other));
    }
    // Of up to 2000 answers, more than 400 must be yes and more than 400 no, or the agreement
    // would say little about one of them.
    EXPECT_GT(std::min(met, missed), 400);
}

TEST(Hull, FlushBoxesIntersectAndTouchingOnesDoNot)
{
    const auto box = CreateBoxConvexHull(2, 2, 2);
    // The boxes reach 1 from their centres. An offset of 1 leaves them overlapping with sides
    // flush, while 2 lets them touch at a face, or along an edge when it is 2 on both axes.
    const std::pair<Vec3, bool> offsets[] = {
        { { 0, 0, 0 }, true },  { { 1, 0, 0 }, true },  { { 1, 1, 0 }, true },
        { { 2, 0, 0 }, false }, { { 2, 2, 0 }, false }, { { 2.1f, 0, 0 }, false }
    };
    for (const auto& [offset, expected] : offsets)
        EXPECT_EQ(box->IntersectsHull(CreateBoxAt(offset, Vec3(2)), 0.001f), expected) << offset.x << ", " << offset.y;
    // These two cross like a plus sign with no corner of either inside the other, so looking at
    // corners alone would miss it.
    EXPECT_TRUE(CreateBoxConvexHull(9, 1, 2)->IntersectsHull(CreateBoxConvexHull(1, 9, 1), 0.001f));

    // The plane y = 1 only lies on the top side. The next one, y = 0.99, cuts 0.01 below it, ten
    // times the tolerance.
    EXPECT_FALSE(box->IntersectsPlane(Plane(0, 1, 0, -1), 0.001f));
    EXPECT_TRUE(box->IntersectsPlane(Plane(0, 1, 0, -0.99f), 0.001f));
    EXPECT_TRUE(box->ContainsAabb(Aabb(Vec3(-1), Vec3(1))));
    EXPECT_FALSE(box->ContainsAabb(Aabb(Vec3(-1), Vec3(1, 1, 1.01f))));
}

TEST(Hull, CornersInALineStillGiveAPlaneAndFacesWithoutOneAreIgnored)
{
    const auto hull = CreateBoxAt(Vec3(30.1f, 20.3f, 10.7f), Vec3(2));
    Face& top = *hull->faces[1];
    const Plane expected = top.plane;
    const Vec3 between = Mix(hull->vertices[top.indices[0]], hull->vertices[top.indices[1]], 0.3f);
    // The new corner sits 0.3 along the first edge and 4e-6 off it, about two float steps at a
    // height of 21.3. The first three corners are then almost in a line, and a normal taken from
    // them alone could point anywhere.
    top.indices.insert(top.indices.begin() + 1, hull->AddVertex(between.x, between.y + 4e-6f, between.z));
    hull->AddFace()->AddIndice(0);
    hull->Update();

    EXPECT_TRUE(Near(top.plane.GetNormal(), expected.GetNormal()));
    // The centre is 1 away from each side, so it passes with a margin of 0.5 as long as the face
    // with a single corner has no say.
    EXPECT_TRUE(hull->IntersectsPoint(hull->bounds.center, -0.5f));
}

TEST(Hull, APickNamesTheFaceThatItEnters)
{
    const auto hull = CreateBoxConvexHull(2, 2, 2);
    const Vec3 above(0.5f, 5, 0), below(0.5f, -5, 0);
    PickInfo pick;
    ASSERT_TRUE(hull->Pick(above, below, pick));
    EXPECT_EQ(pick.GetFace(), hull->faces[1]);
    EXPECT_TRUE(Near(pick.position, Vec3(0.5f, 1, 0)) && Near(pick.normal, Vec3(0, 1, 0)));
    // Adding 1 moves the line to x = 1.5, past the side at x = 1.
    EXPECT_FALSE(hull->Pick(above + 1, below + 1, pick));

    const auto glass = CreateMaterial();
    glass->SetShadow(false);
    hull->faces[1]->SetMaterial(glass);
    // A material without shadow is passed over only when the last argument is set. With its pick
    // mode off, it is passed over without that too.
    EXPECT_TRUE(hull->Pick(above, below, pick));
    EXPECT_FALSE(hull->Pick(above, below, pick, true));
    glass->SetPickMode(false);
    EXPECT_FALSE(hull->Pick(above, below, pick));
    // The upward line enters through face 0, so hiding that face leaves nothing to report.
    hull->faces[0]->SetHidden(true);
    EXPECT_FALSE(hull->Pick(below, above, pick));
}

TEST(Hull, ItsMeshesFollowEditsAndACopyHasItsOwn)
{
    const auto hull = CreateBoxConvexHull(2, 2, 2);
    hull->faces[0]->SetHidden(true);
    hull->faces[1]->SetMaterial(CreateMaterial());
    hull->BuildEditMeshes();
    hull->BuildMaterialMeshes();
    // Face 1 has a material to itself and the other visible faces share one, hence two meshes.
    // Five visible quads make the 10 triangles.
    ASSERT_EQ(hull->materialmeshes.size(), 2u);
    EXPECT_EQ(hull->mergedmesh->CountPrimitives(), 10);
    EXPECT_EQ(hull->pointmesh->indices.size(), 24u);

    const auto copy = hull->Copy();
    const auto count = [](const std::shared_ptr<Mesh>& mesh, const Vec3& position)
    { return std::ranges::count(mesh->vertices, position, &Vertex::position); };
    // Corner 6 belongs to three visible faces, and each keeps its own vertex for it in the merged
    // mesh: one from face 1, two from the shared material. The copy is moved before the counting,
    // so if both used the same meshes the counts at 3 would be zero.
    hull->SetVertex(6, Vec3(3), true);
    copy->SetVertex(6, Vec3(4), true);
    EXPECT_EQ(count(hull->pointmesh, Vec3(3)), 1);
    EXPECT_EQ(count(hull->mergedmesh, Vec3(3)), 3);
    EXPECT_EQ(count(hull->materialmeshes[0], Vec3(3)), 1);
    EXPECT_EQ(count(hull->materialmeshes[1], Vec3(3)), 2);
    EXPECT_EQ(count(copy->mergedmesh, Vec3(4)), 3);

    Face& face = *hull->faces[3];
    face.SetTexCoords(2, 7, 8, 1);
    EXPECT_EQ(face.GetTexCoords(2, 1), Vec2(7, 8));
    EXPECT_EQ(hull->mergedmesh->GetVertexTexCoords(face.facemeshstart + 2, 1), Vec2(7, 8));
    EXPECT_EQ(hull->materialmeshes[1]->GetVertexTexCoords(face.materialmeshstart + 2, 1), Vec2(7, 8));

    // What came after the meshes is not in them.
    const int added = hull->AddVertex(9, 9, 9);
    // The new corner has no vertex in the meshes built earlier, so moving it with the mesh update
    // on must not reach past their ends.
    hull->faces[5]->AddIndice(added);
    hull->SetVertex(added, Vec3(8), true);
    face.SetMaterial(CreateMaterial());
    EXPECT_TRUE(hull->materialmeshes.empty());
    face.SetVertexNormal(0, 1, 0, 0);
}

TEST(Face, ItsNormalChoosesTheProjection)
{
    const Vec3 x(1, 0, 0), y(0, 1, 0), z(0, 0, 1);
    const std::array<Vec3, 3> table[] = {
        { x, z, -y },  { -x, -z, -y },   { y, x, -z },      { -y, -x, -z },    { z, -x, -y },
        { -z, x, -y }, { x + y, x, -z }, { y + z, -x, -y }, { x + z, -x, -y },
    };
    // On a tie the later axis wins: x + y is mapped like y, while y + z and x + z are mapped like
    // z.
    for (const auto& [normal, u, v] : table)
    {
        Face face;
        face.plane = Plane(Vec3(), normal.Normalize());
        face.UpdateTextureMapping(Mat4());
        EXPECT_TRUE(Near(face.GetTextureMappingPlane(0).GetNormal(), u * 0.390625f));
        EXPECT_TRUE(Near(face.GetTextureMappingPlane(1).GetNormal(), v * 0.390625f));
    }
}

TEST(Face, GivenPlanesLastAndAreTurnedScaledAndMoved)
{
    Face face;
    face.plane = Plane(0, 0, -1, 0);
    face.SetTextureMappingPlane(Plane(0, 0, 1, 2), 0);
    face.SetTextureMappingRotation(90);
    face.SetTextureMappingScale(512, 2048);
    face.SetTextureMappingTranslation(10, 20);
    for (const Mat4& matrix : { Mat4(), Mat4(Vec3(1), Vec3(90, 0, 0), Vec3(1)) })
    {
        face.UpdateTextureMapping(matrix);
        // The quarter turn swaps the two directions and flips one, but each distance stays in its
        // slot. It is scaled by 512 / 1024 and then moved: 2 * 0.5 + 10 = 11, and 0 * 2 + 20 = 20.
        // Both matrices must give the same planes.
        const auto& [u, v] = face.texturemappingplane;
        EXPECT_TRUE(Near(u.GetNormal(), Vec3(0, -0.5f, 0)) && Near(v.GetNormal(), Vec3(0, 0, -2)));
        EXPECT_EQ(Vec2(u.d, v.d), Vec2(11, 20));
    }
    face.ResetTextureMapping();
    face.UpdateTextureMapping(Mat4());
    // After the reset the normal chooses again, and for -z that is x in place of the given z.
    EXPECT_EQ(face.mappingplane[0], Plane(1, 0, 0, 0));
}

}
