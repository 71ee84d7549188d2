/*
 * Cuts, copies, reshapes and queries brushes, and judges the result by its geometry: volumes,
 * closed hulls, texture coordinates and where a pick lands. Hull vertices lie in the brush's own
 * space, Build makes meshes from the faces, and the matrix places both in the world. Several tests
 * edit or move a brush without calling Build again, so picks, bounds and copies have to follow the
 * shape as it is and not as it was last built.
 */
#include "Graphics/Materials/Texture.h"
#include "Models/Primitives.h"
#include "Physics/Collider.h"
#include "Tests/Brushes/Solids.h"
#include "World/World.h"

namespace
{

using namespace Corvane;

// Keeps the order of the hull's vertices, so an index into the result is also an index into the
// hull. The pivot test relies on this when it compares corners one by one.
std::vector<Vec3> GetWorldVertices(const Brush& brush)
{
    std::vector<Vec3> points;
    for (const Vec3& vertex : brush.hull->vertices) points.push_back(brush.matrix * vertex);
    return points;
}

/// Each face of a part but its cap has the texture that it had on the whole, which was built in that space.
void ExpectTexturesInPlace(const Brush& whole, const Mat4& space, const Brush& part)
{
    // The cap is the last face of a part and has no counterpart on the whole, so the loop stops
    // one short of it.
    for (int i = 0; i + 1 < part.CountFaces(); i++)
    {
        // The random test stores each face's index in its smoothgroups before the cut. That number
        // survives the cut and leads back to the source face; at() throws if it leads nowhere.
        const Face& source = *whole.faces.at(part.faces[i]->smoothgroups);
        for (const Vertex& vertex : part.faces[i]->GetPatch())
            for (const int axis : { 0, 1 })
                ASSERT_NEAR(vertex.texcoords[axis],
                            source.texturemappingplane[axis].DistanceToPoint(space * vertex.position), 1e-3f);
    }
}

// Most shapes and planes are random, so no result is known beforehand. The test checks what has to
// hold for every cut: volumes add up, parts are closed, and each lies on its own side.
TEST(Slice, RandomCutsGiveClosedPartsThatAddUp)
{
    Dice dice;
    int cuts = 0;
    for (int i = 0; i < 600; i++)
    {
        SCOPED_TRACE(i);
        const auto whole = ToBrush(i % 3 == 0   ? *Core::CreateBoxConvexHull(1, 2, 3)
                                   : i % 3 == 1 ? *Core::CreateConeConvexHull(2, 2, 2, 4)
                                                : *dice.Hull());
        whole->SetMatrix(Mat4(dice.Point(5), dice.Point(180), dice.Point(0.5f) + 1));
        for (const auto& face : whole->faces)
        {
            // Marks the face with its own index, which ExpectTexturesInPlace later reads from the
            // parts.
            face->SetSmoothGroups(face->index);
            face->SetTextureMappingRotation(dice.Number(0, 90));
            face->SetTextureMappingPlane(Plane(dice.Point(1), dice.Point(1).Normalize()), dice.Pick(2));
        }
        whole->Build();
        // The textures were projected with this matrix. It is kept because the next line moves the
        // brush in about half of the rounds without a Build, and the texture coordinates must then
        // still fit the old place.
        const Mat4 space = whole->matrix;
        if (dice.Pick(2)) whole->SetMatrix(Mat4(dice.Point(5), dice.Point(180), dice.Point(0.5f) + 1));

        // Through none to three of its corners.
        const std::vector<Vec3> corners = GetWorldVertices(*whole);
        // A step of 1 or 2 takes neighbouring corners or skips one between them; the modulo below
        // wraps past the last. With 8 corners, first 7 and step 2, the points are corners 7, 1 and
        // 3.
        const int first = dice.Pick(whole->CountVertices()), step = 1 + dice.Pick(2);
        // The first i % 4 points are corners and the others are random points near the brush's
        // origin. For i = 6 that is two corners and one free point, so the plane runs through two
        // corners of the brush.
        const auto point = [&](int n)
        { return n < i % 4 ? corners[(first + n * step) % corners.size()] : whole->matrix * dice.Point(0.5f); };
        const Plane plane(point(0), point(1), point(2));
        const auto back = CreateBrush(nullptr), front = CreateBrush(nullptr);
        if (!whole->Slice(plane, back, front))
        {
            // A refused cut must leave both targets empty. Counts cannot be negative, so a sum of
            // zero proves it for both.
            EXPECT_EQ(back->CountVertices() + front->CountVertices(), 0);
            continue;
        }
        cuts++;
        ASSERT_NEAR(GetVolume(back->meshes) + GetVolume(front->meshes), GetVolume(whole->meshes), 5e-3f);
        // The back part lies where the plane's distance is negative. Pairing the front with the
        // inverse plane lets one comparison serve both parts.
        for (const auto& [part, side] : { std::pair(back, plane), std::pair(front, plane.Inverse()) })
        {
            ASSERT_TRUE(IsClosed(*part->hull, 0.02f));
            // A brush and its hull each have a list of faces, and a cut must leave the two lists
            // equal.
            ASSERT_TRUE(part->faces == part->hull->faces && part->GetCollider());
            for (const Vec3& vertex : GetWorldVertices(*part)) ASSERT_LT(side.DistanceToPoint(vertex), 2e-3f);
            ExpectTexturesInPlace(*whole, space, *part);
        }
    }
    // Without this, a Slice that refused everything would pass, since each refused round is
    // skipped.
    EXPECT_GT(cuts, 400);
}

// The second plane passes within 0.003 of a corner, which gives slivers and nearly equal points.
// Each triangle must still be wound to suit its normal, and each normal must point outwards.
TEST(Slice, ACutBesideACornerLeavesNoFaceTurnedOrAskew)
{
    // Returns the larger part. If the cut is refused, both volumes are equal and the empty front
    // comes back, which the caller sees by its vertex count.
    const auto cut = [](Brush& whole, const Plane& plane)
    {
        const auto back = CreateBrush(nullptr), front = CreateBrush(nullptr);
        whole.Slice(plane, back, front);
        return GetVolume(back->meshes) > GetVolume(front->meshes) ? back : front;
    };
    Dice dice;
    for (int i = 0; i < 3000; i++)
    {
        const auto first = cut(*CreateBoxBrush(nullptr, 8, 8, 8), Plane(dice.Point(3), dice.Point(1).Normalize()));
        const Vec3 normal = dice.Point(1).Normalize();
        const Vec3 corner = first->GetVertexPosition(dice.Pick(first->CountVertices()));
        // The plane is moved from the corner along its own normal, so the number drawn is exactly
        // its distance from that corner.
        const auto part = cut(*first, Plane(corner + normal * dice.Number(0, 0.003f), normal));
        if (part->CountVertices() == 0) continue; // the plane has only touched the corner
        ASSERT_TRUE(IsClosed(*part->hull, 0.005f)) << i;
        Vec3 center;
        // The mean of the corners of a convex part lies inside it, so it can tell outwards from
        // inwards below.
        for (const Vec3& vertex : part->hull->vertices) center += vertex / static_cast<float>(part->CountVertices());
        for (const auto& [a, b, c] : GetTriangles(part->meshes))
        {
            // The length of this cross product is twice the triangle's area and its direction
            // follows the winding. Below 0.02, an area of 0.01, the direction of a sliver is
            // mostly rounding error, so such triangles are not judged.
            const Vec3 area = (b.position - a.position).Cross(c.position - a.position);
            ASSERT_TRUE(area.Length() < 0.02f || area.Dot(a.normal) > 0) << i;
            ASSERT_TRUE(area.Length() < 0.02f || a.normal.Dot(a.position - center) > 0) << i;
        }
    }
}

TEST(Slice, TheCapLooksLikeItsPatternButHasItsOwnProjection)
{
    const auto whole = CreateBoxBrush(nullptr, 2, 2, 2), front = CreateBrush(nullptr);
    const auto pattern = whole->faces[2];
    pattern->SetMaterial(CreateMaterial());
    pattern->SetTextureMappingScale(1024, 1024);
    pattern->SetTextureMappingTranslation(3, 4);
    // The plane is not normalized: 2y - 1 = 0 puts the cut at y = 0.5. Only the front is wanted,
    // so the back may be null.
    ASSERT_TRUE(whole->Slice(Plane(0, 2, 0, -1), nullptr, front, pattern));

    EXPECT_EQ(front->GetBounds().min, Vec3(-1, 0.5f, -1));
    // Four sides and one end of the box remain, and the cap comes after them as face 5.
    ASSERT_EQ(front->CountFaces(), 6);
    EXPECT_EQ(front->faces[5]->GetMaterial(), pattern->GetMaterial());
    // The material comes from the pattern, but the pattern's scale of 1024 must not show in the
    // cap's plane, whose normal has length 1.
    EXPECT_EQ(front->faces[5]->GetTextureMappingPlane(0), Plane(-1, 0, 0, 3));
}

TEST(Slice, ACapMayHaveACornerInTheMiddleOfItsBox)
{
    // A wedge whose slope is two triangles: a cut halfway along meets their common side at the wedge's origin.
    const auto wedge = Core::CreateWedgeConvexHull(2, 2, 2);
    // Splits the four-cornered slope 1, 2, 5, 4 along the line from 1 to 5. The new face goes to
    // the end of the list.
    wedge->faces[2]->indices = { 1, 2, 5 };
    wedge->AddFace()->indices = { 1, 5, 4 };
    // One negative factor turns the shape inside out and two amount to a rotation, so both cases
    // are covered besides the plain one.
    for (const Vec3& mirror : { Vec3(1, 1, 1), Vec3(-1, 1, 1), Vec3(1, -1, 1), Vec3(-1, -1, 1) })
    {
        const auto whole = ToBrush(*wedge), back = CreateBrush(nullptr), front = CreateBrush(nullptr);
        whole->ScaleVertices(mirror.x, mirror.y, mirror.z);
        whole->Build();
        ASSERT_TRUE(whole->Slice(Plane(0, 0, 1, 0), back, front));
        for (const auto& part : { back, front })
        {
            EXPECT_TRUE(IsClosed(*part->hull));
            // The wedge is half of a box of 2 by 2 by 2, so it has a volume of 4 and each half has
            // 2.
            EXPECT_NEAR(GetVolume(part->meshes), 2, 1e-4);
        }
    }
}

// A refusal has to leave every brush as it was, including the targets that were passed in.
TEST(Slice, RefusesWhatItCannotDo)
{
    const auto whole = CreateBoxBrush(nullptr, 2, 2, 2), a = CreateBrush(nullptr), b = CreateBrush(nullptr);
    const Plane level(0, 1, 0, 0);
    // In order: no target at all, one brush for both targets, the whole as either target, and a
    // tolerance that is not a number.
    EXPECT_FALSE(whole->Slice(level, nullptr, nullptr) || whole->Slice(level, a, a) || whole->Slice(level, whole, b) ||
                 whole->Slice(level, a, whole) || whole->Slice(level, a, b, nullptr, NAN));
    // The first plane only touches a side of the box at y = 1, the third has no direction, and the
    // last has a NaN in its normal.
    for (const Plane& plane : { Plane(0, 1, 0, -1), Plane(), Plane(0, 0, 0, 1), Plane(NAN, 1, 0, 0) })
        EXPECT_FALSE(whole->Slice(plane, a, b));
    EXPECT_EQ(a->CountVertices() + b->CountVertices() + whole->CountVertices(), 8);

    for (const float x : { 0, 1, 2 }) a->AddVertex(x, 0, 0);
    // Index 2 appears twice, so only two different corners are left, too few for a face. Neither
    // the brush nor its hull may keep a half-made one.
    EXPECT_FALSE(Brush::AddCapFace(level, { 0, 2, 2 }, a));
    EXPECT_TRUE(a->faces.empty() && a->hull->faces.empty());
}

TEST(Copies, EqualTheirSourceEvenAfterItHasMoved)
{
    const auto world = CreateWorld();
    const auto source = CreateShowpiece(world, CreateMaterial());
    const auto kid = CreateBoxBrush(world);
    kid->SetParent(source);
    // The move comes after the showpiece was made and no Build follows, so a copy has to take over
    // the textures as they are and not project them anew at the new place.
    source->Move(1, 2, 3);
    for (const auto& entity : { source->Copy(), source->Instantiate() })
    {
        const auto copy = std::dynamic_pointer_cast<Brush>(entity);
        ExpectEqual(*source, *copy);
        EXPECT_TRUE(Near(copy->GetBounds().max, source->GetBounds().max) && copy->GetCollider());
        ASSERT_EQ(copy->kids.size(), 1u);
        ExpectEqual(*kid, dynamic_cast<Brush&>(*copy->kids[0]));
    }

    const auto model = std::dynamic_pointer_cast<Model>(source->ConvertToModel(world));
    // The lists hold pointers, so equality means that the model shares the meshes of the brush.
    EXPECT_EQ(model->lods[0]->meshes, source->meshes);
    EXPECT_EQ(dynamic_cast<Model&>(*model->kids.at(0)).CountMeshes(), 1);
}

TEST(Copies, HaveTheLookThatSetMaterialGave)
{
    const auto source = CreateShowpiece(nullptr, nullptr);
    const auto material = CreateMaterial();
    material->SetTexture(CreateTexture(TEXTURE_2D, 256, 64));
    source->SetMaterial(material);
    const auto copy = std::dynamic_pointer_cast<Brush>(source->Copy());
    ExpectEqual(*source, *copy);
    // A Build projects the textures again. If the result differs, the copy had only looked right
    // until its next edit.
    copy->Build();
    ExpectEqual(*source, *copy);

    // Also when the material gets another texture later.
    material->SetTexture(CreateTexture(TEXTURE_2D, 512, 512));
    ExpectEqual(*source, dynamic_cast<Brush&>(*source->Copy()));
    copy->Build();
    ExpectEqual(*source, *copy);
}

TEST(Copies, AreSolidWhereTheyAreDrawn)
{
    const auto source = CreateBoxBrush(nullptr, 2, 2, 2);
    // An unchanged brush and its copy share one collider.
    EXPECT_EQ(source->Copy()->GetCollider(), source->GetCollider());
    source->TranslateVertices(5, 0, 0); // the copy is built, its source is not
    EXPECT_NEAR(source->Copy()->GetCollider()->GetBounds().center.x, 5, 0.01f);
}

TEST(Editing, PivotAndTransformChangeWithoutMovingTheShape)
{
    const auto brush = CreateBoxBrush(nullptr, 1, 2, 3);
    brush->SetMatrix(Mat4(Vec3(4, 5, 6), Vec3(20, 90, 0), Vec3(1, -2, 1)));
    brush->TranslateVertices(3, 0, 1);
    brush->ScaleVertices(-1, 1, 2);
    // Along x the box reaches from -0.5 to 0.5, after the move from 2.5 to 3.5, and after the
    // mirroring from -3.5 to -2.5. Along z, -1.5 to 1.5 becomes -0.5 to 2.5 and then -1 to 5.
    EXPECT_TRUE(Near(brush->GetBounds(BOUNDS_LOCAL).min, Vec3(-3.5f, -1, -1)));
    const std::vector<Vec3> before = GetWorldVertices(*brush);
    const Vec3 center = brush->GetBounds().center;
    // Compares corners by index, so an edit may not reorder them either. The point test asks for
    // the inside of the shape at its old centre.
    const auto expectunmoved = [&]
    {
        for (int i = 0; i < 8; i++) EXPECT_TRUE(Near(GetWorldVertices(*brush)[i], before[i]));
        EXPECT_TRUE(Near(brush->GetBounds().center, center) && brush->IntersectsPoint(center));
    };
    brush->CenterPivot();
    EXPECT_TRUE(Near(brush->GetPosition(), center));
    expectunmoved();
    // The matrix holds a turn and a mirroring scale by now, and all of it has to go into the
    // vertices.
    brush->ApplyTransform();
    EXPECT_EQ(brush->GetMatrix(), Mat4());
    expectunmoved();
}

TEST(Editing, ScalingTheHullAndOrphaning)
{
    const auto brush = CreateBoxBrush(nullptr, 2, 2, 2);
    brush->TranslateVertices(5, 0, 0);
    PickInfo pick;
    // Picks once before the scaling, so that anything kept from this pick would be out of date for
    // the next one.
    ASSERT_TRUE(brush->Pick(Vec3(), Vec3(9, 0, 0), pick));
    brush->ScaleHull(-3, 1, 1);
    brush->Build();
    ASSERT_TRUE(brush->Pick(Vec3(), Vec3(9, 0, 0), pick));
    // The hull is scaled about its own middle at x = 5: half its width grows from 1 to 3, so it
    // spans 2 to 8 and the ray meets it at 2. The volume is then 6 * 2 * 2 = 24.
    EXPECT_TRUE(Near(pick.position, Vec3(2, 0, 0)));
    EXPECT_NEAR(GetVolume(brush->meshes), 24, 1e-3);

    const auto stone = CreateMaterial();
    const auto mesh = brush->GetMaterialMesh(stone);
    EXPECT_TRUE(brush->GetMaterialMesh(nullptr) != mesh && brush->GetMaterialMesh(stone) == mesh);
    brush->Orphan();
    EXPECT_TRUE(brush->meshes.empty() && brush->materialmeshes.empty());
}

TEST(Editing, AdjustedTexturesStayOnTheBrush)
{
    const Vec3 pivot(1, 2, 3), none;
    // Read from right to left: brings the pivot to the origin, turns, and takes it back.
    const auto around = [&](const Vec3& angles) { return Mat4(pivot, angles, Vec3(1)) * Mat4(-pivot, none, Vec3(1)); };
    // Each step pairs an adjustment with the matrix that moves the brush the same way.
    // MAPPING_TURNY turns against the matrix's sense, hence 40 against -40.
    const std::tuple<Vec3, int, bool, Mat4> steps[] = {
        { { 1, -2, 3 }, MAPPING_MOVE, false, Mat4(Vec3(1, -2, 3), none, Vec3(1)) },
        { { 30, 0, 0 }, MAPPING_TURNX, true, around({ 30, 0, 0 }) },
        { { 0, 40, 0 }, MAPPING_TURNY, true, around({ 0, -40, 0 }) },
        { { 0, 0, 50 }, MAPPING_TURNZ, false, Mat4(none, Vec3(0, 0, 50), Vec3(1)) },
    };
    const auto brush = CreateShowpiece(nullptr, CreateMaterial());
    const auto original = std::dynamic_pointer_cast<Brush>(brush->Copy());
    for (const auto& [amount, kind, aboutpivot, step] : steps)
    {
        brush->AdjustTextureMapping(amount.x, amount.y, amount.z, kind, aboutpivot, pivot.x, pivot.y, pivot.z);
        // A move or a turn about the pivot happens in world space and is multiplied from the left.
        // The last step turns the brush in its own space, from the right. The steps add up, yet
        // the comparison is always with the untouched copy.
        brush->SetMatrix(kind == MAPPING_MOVE || aboutpivot ? step * brush->matrix : brush->matrix * step);
        brush->Build();
        for (size_t mesh = 0; mesh < brush->meshes.size(); mesh++)
            for (int v = 0; v < brush->meshes[mesh]->CountVertices(); v++)
                ASSERT_TRUE(Near(brush->meshes[mesh]->vertices[v].texcoords.xyz(),
                                 original->meshes[mesh]->vertices[v].texcoords.xyz(), 1e-3f))
                    << kind;
    }
    // The length of a normal does not count: the second plane is the first one shifted by 0.005.
    EXPECT_TRUE(PlanesMatch(Plane(0, 1, 0, 0), Plane(0, 2, 0, 0.01f)));
    EXPECT_FALSE(PlanesMatch(Plane(0, 1, 0, 0), Plane(0.2f, 1, 0, 0)) ||
                 PlanesMatch(Plane(0, 1, 0, 0), Plane(0, 1, 0, 0.02f)));
}

TEST(Queries, BrushesFacesAndModels)
{
    const auto box = CreateBoxBrush(nullptr, 2, 2, 2), slab = CreateBoxBrush(nullptr, 9, 1, 9),
               seed = CreateBoxBrush(nullptr);
    for (const auto& brush : { box, slab, seed }) brush->SetPosition(10, 0, 0);
    EXPECT_TRUE(box->ContainsBrush(seed) && !seed->ContainsBrush(box) && seed->ContainsBrush(box, 0.51f));
    seed->SetScale(-5, 5, 5); // mirrored, and all around the box
    // The box lies wholly inside the seed and no surfaces meet, which still counts as an
    // intersection. Asked about one face only, as in the next line, it does not.
    EXPECT_TRUE(box->IntersectsBrush(seed, nullptr, 0.001f));
    EXPECT_FALSE(box->IntersectsBrush(seed, seed->faces[0]));

    EXPECT_TRUE(box->IntersectsBrush(slab, slab->faces[0])); // only the box's edges pierce it
    EXPECT_TRUE(slab->IntersectsBrush(box, box->faces[2]));  // only its own sides cross the slab
    EXPECT_FALSE(box->IntersectsBrush(slab, slab->faces[2]) || box->IntersectsBrush(slab, box->faces[0]));
    // The slab now spans y = 1 to 2 and rests on the box. Touching is enough by default, but not
    // with the value 0.001.
    slab->Move(0, 1.5f, 0);
    EXPECT_TRUE(box->IntersectsBrush(slab));
    EXPECT_FALSE(box->IntersectsBrush(slab, nullptr, 0.001f));

    for (const int type : { MESH_TRIANGLES, MESH_QUADS })
    {
        // The sheet reaches 20 to each side and the box stands at x = 10, so no corner of the
        // sheet is near the box. The roll of 180 turns the sheet over, which must not matter.
        const auto sheet = CreatePlane(nullptr, 40, 40, 1, 1, type);
        for (const auto& [roll, y, expected] : { std::tuple(0, 0.5f, true), { 180, 0.5f, true }, { 0, 1.5f, false } })
        {
            sheet->SetMatrix(Mat4(Vec3(0, y, 0), Vec3(0, 0, roll), Vec3(1)));
            EXPECT_EQ(box->IntersectsModel(sheet), expected) << type << " " << roll;
        }
    }
}

TEST(Pick, NamesTheFaceOfTheShapeAsItIsNow)
{
    const auto world = CreateWorld();
    const auto brush = ToBrush(*Core::CreateCylinderConvexHull(1, 2, 1, 96), world); // its cap begins with a sliver
    // A face without indices has to get through Build and picking without shifting the numbers of
    // the others.
    brush->AddFace();
    brush->faces[1]->SetHidden(true);
    brush->SetPosition(50, 0, 0);
    brush->Build();
    const auto drop = [&](float x, float z, float radius = 0)
    { return world->Pick(Vec3(x, 9, z), Vec3(x, -9, z), radius, true); };

    Dice dice;
    for (int i = 0; i < 100; i++)
    {
        // Even at 0.34 along both axes a spot is 0.48 from the middle, still on the cap, whose
        // radius is 0.5.
        const Vec3 spot = dice.Point(0.34f);
        const PickInfo pick = drop(50 + spot.x, spot.z);
        ASSERT_TRUE(pick.success && pick.entity == brush && pick.GetFace() == brush->faces[1]);
        ASSERT_TRUE(Near(pick.position, Vec3(50 + spot.x, 1, spot.z), 1e-3f) && Near(pick.normal, Vec3(0, 1, 0)));
    }
    // With a radius the pick reports the centre of the sphere, 0.25 above the cap at y = 1.
    EXPECT_NEAR(drop(50, 0, 0.25f).position.y, 1.25f, 0.01f);

    // No Build follows. The shape is now at 50 + 100 = 150, and a pick must miss the old place.
    brush->TranslateVertices(100, 0, 0);
    EXPECT_FALSE(drop(50, 0).success);
    EXPECT_EQ(drop(150, 0).GetFace(), brush->faces[1]);
    brush->SetPickMode(PICK_NONE);
    EXPECT_FALSE(drop(150, 0).success);
}

TEST(Pick, NormalsAreRightUnderUnevenScale)
{
    const auto ramp = ToBrush(*Core::CreateWedgeConvexHull(2, 2, 2));
    ramp->Build();
    ramp->SetScale(3, 1, 1);
    PickInfo pick;
    ASSERT_TRUE(ramp->Pick(Vec3(0, 5, 0), Vec3(0, -5, 0), pick));
    // The slope's own normal runs along (1, 1, 0). Normals take the inverse of the scale, giving
    // (1/3, 1, 0), which is (1, 3, 0) in direction; scaling it like a point would give (3, 1, 0).
    EXPECT_TRUE(Near(pick.normal, Vec3(1, 3, 0).Normalize()));
}

TEST(Pick, ARadiusDoesNotGrowWithTheBrush)
{
    const auto brush = CreateBoxBrush(nullptr, 1, 1, 1);
    brush->SetScale(10);
    PickInfo pick;
    // The scaled box ends at x = 5. The radius is 0.5 in world units, so a gap of 0.4 is a hit and
    // 0.6 is not.
    for (const float gap : { 0.4f, 0.6f })
    {
        const float x = 5 + gap;
        EXPECT_EQ(brush->Pick(Vec3(x, 20, 0), Vec3(x, -20, 0), pick, 0.5f), gap < 0.5f);
        EXPECT_EQ(brush->IntersectsPoint(Vec3(x, 0, 0), 0.5f), gap < 0.5f);
    }

    brush->SetScale(10, 3, 0.2f); // a wall
    for (const float x : { 5.4f, 5.6f }) EXPECT_EQ(brush->Pick(Vec3(x, 0, -20), Vec3(x, 0, 20), pick, 0.5f), x < 5.5f);
}

TEST(Pick, ANearerKidWinsAndAFilterMayThrow)
{
    const auto brush = CreateBoxBrush(nullptr);
    const auto kid = CreateBox(nullptr);
    kid->SetPosition(0, 3, 0);
    kid->SetParent(brush);
    const Vec3 from(0, 9, 0), to(0, -9, 0);
    PickInfo pick;
    ASSERT_TRUE(brush->Pick(from, to, pick));
    EXPECT_EQ(pick.entity, brush);
    ASSERT_TRUE(brush->Pick(from, to, pick, 0, true));
    // The kid stands higher on the ray and is met first. It is no brush, so there is no face to
    // name.
    EXPECT_TRUE(pick.entity == kid && !pick.GetFace());

    // Throws for the kid, the only entity here with a parent, so the exception comes in the middle
    // of a recursive pick. The brush's pick mode must be intact afterwards.
    const PickFilter fussy = [](std::shared_ptr<Entity> entity, std::shared_ptr<Object>)
    { return entity->parent ? throw 1 : true; };
    EXPECT_THROW(brush->Pick(from, to, pick, 0, true, true, fussy), int);
    EXPECT_EQ(brush->GetPickMode(), PICK_COLLIDER);
    EXPECT_FALSE(brush->Pick(from, to, pick, 0, true, true,
                             [](std::shared_ptr<Entity>, std::shared_ptr<Object>) { return false; }));
}

}
