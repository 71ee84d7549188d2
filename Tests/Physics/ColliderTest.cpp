/*
 * Tests colliders through their bounds, picks, debug meshes, contacts and sweeps, then as bodies
 * in a simulation, from files and from Lua. GetKinds supplies several tests with one table of
 * shapes and hand-written bounds, from which they place colliders and predict heights and times by
 * arithmetic. The file tests assemble their input with Pack and pass it to Load, or write it to
 * the temp directory when reloading is what matters. These inputs are shared, so a change to a
 * table row or to a file constant moves the expected results of more than one test.
 */
#include "Entities/PickInfo.h"
#include "Files/Path.h"
#include "Files/Stream.h"
#include "Models/Mesh.h"
#include "Models/Model.h"
#include "Models/Primitives.h"
#include "Tests/Physics/Simulation.h"
#include "Tests/Support/PrintLog.h"
#include "Tests/Support/Script.h"

#include <filesystem>

using namespace Corvane;

namespace
{

// The bounds are written out by hand instead of being read from the collider, so the tests have an
// independent value to compare with.
struct Kind
{
    const char* name;
    std::shared_ptr<Collider> collider;
    Vec3 size, center; // of its bounds
};

// Rows with a rotation list the bounds after the turn: a 1 x 2 x 3 box rolled by 90 degrees
// becomes 2 x 1 x 3. The compound joins a box spanning y 0.5 to 1.5 with a sphere spanning 1.5 to
// 2.5, which gives a height of 2 around 1.5.
std::vector<Kind> GetKinds()
{
    const Vec3 offset(0.3f, 0.7f, -0.2f), lying(0, 0, 90);
    // Scales by 2, yaws by 90 degrees, then lifts by 1. The box it places runs from z 0 to 2;
    // doubling makes that 0 to 4, the yaw carries it onto x, and the lift puts y at 0 to 2. That
    // gives size 4, 2, 2 around 2, 1, 0.
    const Mat4 up(Vec3(0, 1, 0), Vec3(0, 90, 0), Vec3(2));
    return {
        { "box", CreateBoxCollider({ 1, 2, 3 }, offset, lying), { 2, 1, 3 }, offset },
        { "cylinder", CreateCylinderCollider(1, 0.8f, offset), { 2, 0.8f, 2 }, offset },
        { "lying cylinder", CreateCylinderCollider(0.5f, 3, offset, lying), { 3, 1, 1 }, offset },
        { "cone", CreateConeCollider(1, 1.5f, offset), { 2, 1.5f, 2 }, offset },
        { "sphere", CreateSphereCollider(0.6f, offset), Vec3(1.2f), offset },
        { "capsule", CreateCapsuleCollider(0.5f, 3, offset, { 90, 0, 0 }), { 1, 1, 3 }, offset },
        { "chamfer cylinder", CreateChamferCylinderCollider(1, 0.5f, offset, lying), { 0.5f, 2, 2 }, offset },
        { "hull", CreateConvexHullCollider(BoxCorners({ 2, 1, 3 }, offset)), { 2, 1, 3 }, offset },
        { "mesh", CreateMeshBox({ 2, 1, 3 }, offset), { 2, 1, 3 }, offset },
        { "compound",
          CreateCompoundCollider({ CreateBoxCollider(2, 1, 2, 0, 1, 0), CreateSphereCollider(0.5f, 0, 2, 0) }),
          { 2, 2, 2 },
          { 0, 1.5f, 0 } },
        { "placed", CreateCompoundCollider({ CreateBoxCollider(1, 1, 2, 0, 0, 1) }, { up }), { 4, 2, 2 }, { 2, 1, 0 } },
    };
}

Mat4 At(const Vec3& position, const Vec3& scale = Vec3(1))
{
    return { position, Vec3(), scale };
}

// Joins the raw bytes of the arguments, so their types fix the layout. "PHY" is a char array and
// brings its terminating zero, 4 bytes in all, while a plain 3 takes the size of an int.
template<class... T>
std::string Pack(const T&... values)
{
    return (std::string(reinterpret_cast<const char*>(&values), sizeof(values)) + ...);
}

// Has to be defined before the file constants that use it, because globals of one source file are
// initialized in order of definition.
const std::string TETRAHEDRON = Pack(Vec3(), Vec3(1, 0, 0), Vec3(0, 1, 0), Vec3(0, 0, 1));
const std::string FACE = Pack(Vec3(-4, -1, 0), Vec3(0, -1, 4), Vec3(0, -1, 0));
// JSON text, a zero byte, then binary data. The tetrahedron fills 4 x 12 = 48 bytes, which is why
// the mesh has 48 as its data offset. Of the five parts three are expected to load: TORUS and the
// hull with three vertices are dropped, while the box stays, with "x" read as 1 and the short
// offset as 5, 0, 0.
const std::string CURRENT_FILE = R"( {"collider":{"optimized":false,"tolerance":0.5,"parts":[
    {"shape":"BOX","size":[2,"x",4],"offset":[5]}, {"shape":"TORUS"}, {"shape":"CONVEXHULL","vertices":3,"data":999},
    {"shape":"CONVEXHULL","vertices":4,"data":0}, {"shape":"MESH","faces":1,"data":48}]}})" +
                                 Pack('\0') + TETRAHEDRON + Pack(3) + FACE;
// The last numbers index the corners of FACE. The triple 1, 1, 2 repeats a corner and is expected
// to leave no polygon; 0, 1, 2 is expected with its corners in reverse order.
const std::string LEGACY_FILE = Pack("PHY", 2, 4, 10, Vec3(5, 0, 0), Vec3(), Vec3(1, 4, 1), 77, 5, 4) + TETRAHEDRON +
                                Pack(6, 3, 2) + FACE + Pack(1, 1, 2, 0, 1, 2);

std::shared_ptr<Collider> Load(const std::string& bytes)
{
    const auto stream = CreateBufferStream();
    stream->Write(bytes.data(), bytes.size());
    // Writing leaves the position at the end of the data, so it has to go back for the load to
    // read from the first byte.
    stream->Seek(0);
    auto collider = std::make_shared<Collider>();
    return collider->Load(stream) ? collider : nullptr;
}

}

TEST(Collider, EveryKindHasBoundsPicksAndOutwardFaces)
{
    for (const auto& [name, collider, size, center] : GetKinds())
    {
        SCOPED_TRACE(name);
        EXPECT_TRUE(Near(collider->GetBounds().size, size, 1e-4f));
        EXPECT_TRUE(Near(collider->GetBounds().center, center, 1e-4f));
        for (const float radius : { 0.f, 0.25f })
        {
            PickInfo pick;
            ASSERT_TRUE(collider->Pick(center - Vec3(0, 10, 0), center, radius, pick));
            // With a radius the pick reports where the center of the moving sphere stops, not the
            // touched point. The box has its bottom at 0.7 - 0.5 = 0.2, so a radius of 0.25 gives
            // -0.05.
            EXPECT_NEAR(pick.position.y, center.y - size.y / 2 - radius, 0.001f);
            EXPECT_TRUE(Near(pick.normal, { 0, -1, 0 }, 0.01f));
            // Three units sideways clears even the widest row, whose half width is 2, with the
            // radius of 0.25 added.
            EXPECT_FALSE(collider->Pick(center + Vec3(3, -10, 0), center + Vec3(3, 10, 0), radius, pick));
        }

        const auto faces = collider->GetDebugMesh(3), outline = collider->GetDebugMesh(2);
        ASSERT_TRUE(faces && outline && outline->type == MESH_LINES);
        EXPECT_TRUE(Near(faces->GetBounds().size, size, 1e-4f));
        for (size_t n = 0; n < faces->indices.size(); n += 3)
        {
            const auto corner = [&](int k) { return faces->vertices[faces->indices[n + k]].position; };
            const Vec3 normal = (corner(1) - corner(0)).Cross(corner(2) - corner(0)).Normalize();
            // The reference point has to lie inside the part that owns the triangle. The center of
            // the whole compound, y 1.5, is where its box and sphere meet, so the distance to the
            // top of the box would be 0. The box comes first with 12 triangles, or 36 indices;
            // what follows belongs to the sphere.
            const Vec3 inside = collider->parts.size() > 1 && n >= 36 ? Vec3(0, 2, 0)
                                : collider->parts.size() > 1          ? Vec3(0, 1, 0)
                                                                      : center;
            ASSERT_GT(normal.Dot(corner(0) - inside), 0.1f) << n;
        }
    }
}

TEST(Collider, EveryKindMeetsEveryOther)
{
    for (const Kind& a : GetKinds())
    {
        for (const Kind& b : GetKinds())
        {
            SCOPED_TRACE(std::string(a.name) + " on " + b.name);
            // The lower collider is doubled and shifted so that its bounds center on the origin,
            // with their top at b.size.y. This puts the bottom of a at that height plus the gap:
            // for two rows of height 1 and a gap of 0.02, a is centered at (1 + 2) / 2 + 0.02 =
            // 1.52.
            const auto above = [&](float gap)
            { return At(Vec3(0, (a.size.y + 2 * b.size.y) / 2 + gap, 0) - a.center); };
            const Mat4 below = At(b.center * -2, Vec3(2));
            EXPECT_TRUE(a.collider->Collide(b.collider, above(0.02f), below).empty());
            const auto contacts = a.collider->Collide(b.collider, above(-0.05f), below, 2);
            ASSERT_TRUE(contacts.size() == 1 || contacts.size() == 2);
            if (!a.collider->IsStaticOnly() && !b.collider->IsStaticOnly())
            {
                EXPECT_NEAR(contacts[0].penetration, 0.05f, 0.01f);
                EXPECT_GT(contacts[0].normal.y, 0.6f);
            }
            // The two close in at 8 + 4 = 12 units per second, so a gap of 3 takes 0.25 seconds.
            // The time of impact is a fraction of the 0.5 second sweep, hence 0.5.
            const auto hits = a.collider->Collide(b.collider, above(3), below, { 0, -8, 0 }, { 0, 4, 0 }, {}, {}, 0.5f);
            ASSERT_EQ(hits.size(), 1u);
            EXPECT_NEAR(hits[0].timeOfImpact, 0.5f, 0.002f);
        }
    }
}

TEST(Collider, SweepsTurnAndMatricesMirror)
{
    const auto arm = CreateSphereCollider(0.1f, 0, 0, 2), post = CreateSphereCollider(0.1f);
    // One full turn in one second carries the arm from +z over +x and -z to the post at -x, which
    // is 270 degrees. The spheres touch when their centers are 0.2 apart, and at a distance of 2
    // from the axis that is 2 * asin(0.05) = 5.73 degrees earlier.
    const auto hits = arm->Collide(post, Mat4(), At({ -2, 0, 0 }), {}, {}, { 0, 360 * RADIANS, 0 }, {}, 1);
    ASSERT_EQ(hits.size(), 1u);
    EXPECT_NEAR(hits[0].timeOfImpact, (270 - 5.73f) / 360, 0.001f);

    // The scale of -1 moves the sphere from x 2 to x -2, where its center is 0.1 from the post,
    // less than the radii's sum of 0.2. Without mirroring they would be 4 apart.
    const auto side = CreateSphereCollider(0.1f, 2, 0, 0);
    EXPECT_EQ(side->Collide(post, At({}, { -1, 1, 1 }), At({ -2, 0.1f, 0 })).size(), 1u);
}

TEST(Collider, SweepsFindWideSlopesWhereTheyAre)
{
    constexpr float RADIUS = 0.36f, WIDTH = 400;
    const auto foot = CreateCylinderCollider(RADIUS, 0.5f, 0, 0.25f, 0);
    const Vec3 size(WIDTH, 1, WIDTH);
    for (const auto& slope :
         { CreateBoxCollider(size), CreateMeshBox(size), CreateConvexHullCollider(BoxCorners(size)) })
        for (int n = 0; n < 1000; ++n)
        {
            // The pitch runs from 5 to 74 degrees and so is never 0, where up would have no
            // horizontal part to normalize below.
            const Mat4 place(Vec3(), Vec3(n % 70 + 5, n * 7, 0), Vec3(1));
            const float height = slope->GetBounds().max.y;
            const Vec3 point = place * Vec3(n % 97 - 48, height, n % 83 - 41), up = (place * Vec4(0, 1, 0, 0)).xyz();
            // A level cylinder meets the slope with its uphill rim. The horizontal part of up
            // points downhill, so the center of the base sits one radius that way from the chosen
            // point.
            const Vec3 touching = point + Vec3(up.x, 0, up.z).Normalize() * RADIUS, start = touching + Vec3(0, 0.5f, 0);
            const auto hits = foot->Collide(slope, At(start), place, { 0, -1, 0 }, {}, {}, {}, 1);
            ASSERT_FALSE(hits.empty()) << n;
            // The foot falls 1 unit per second for 1 second, so the time of impact equals the
            // distance fallen, about 0.5.
            EXPECT_NEAR(start.y - hits[0].timeOfImpact, touching.y, 0.015f) << n;
            EXPECT_TRUE(Near(hits[0].normal, up, 0.02f)) << n;
        }
}

TEST(Collider, EveryKindRestsWhereItsModelTouchesTheFloor)
{
    for (const Vec3 scale : { Vec3(1), Vec3(2), Vec3(0.3f), Vec3(-1, 1, 1), Vec3(1, -1, 1) })
    {
        Simulation simulation;
        simulation.AddFloor();
        std::vector<Kind> kinds = GetKinds();
        std::erase_if(kinds,
                      [&](const Kind& kind)
                      {
                          return scale.y < 0 &&
                                 (kind.collider->kind == COLLIDER_CONE || kind.collider->parts.size() > 1); // top-heavy
                      });
        // Height of the body's origin when the lowest point of the scaled shape is at y 0. The
        // cylinder at scale 1 gives 0.4 - 0.7 = -0.3; with y mirrored its center is below the
        // origin and the result is 0.4 + 0.7 = 1.1.
        const auto resting = [&](const Kind& kind)
        { return kind.size.y / 2 * std::abs(scale.y) - kind.center.y * scale.y; };
        for (size_t n = 0; n < kinds.size(); ++n)
            simulation.Add(kinds[n].collider, 1, { n * 9.f - 45, resting(kinds[n]) + 0.1f, 0 })->SetScale(scale);
        simulation.Pass(1);
        // Body 0 is the floor, so kind n is body n + 1. Static-only colliders do not fall and keep
        // the 0.1 they were added with.
        for (size_t n = 0; n < kinds.size(); ++n)
            EXPECT_NEAR(simulation.bodies[n + 1]->GetPosition().y,
                        resting(kinds[n]) + 0.1f * kinds[n].collider->IsStaticOnly(), 0.006f)
                << kinds[n].name << " at " << scale.ToString().ToUtf8().c_str();
    }
}

TEST(Collider, ShapesWithoutSizeSpreadNothing)
{
    Simulation simulation;
    simulation.AddFloor();
    // Shapes with no volume, a NaN radius, empty compounds and a height field, next to a mesh of
    // ordinary size that collapses only through the scale of 0 below.
    const std::shared_ptr<Collider> colliders[] = {
        CreateBoxCollider(0, 0, 0),
        CreateConeCollider(0, 1),
        CreateCapsuleCollider(1, 0),
        CreateSphereCollider(NAN),
        CreateConvexHullCollider(BoxCorners({ 1, 0, 1 })),
        CreateConvexHullCollider(BoxCorners({ 1, 0, 0 })),
        CreateConvexHullCollider(BoxCorners({})),
        CreateCompoundCollider({}),
        CreateCompoundCollider({ CreateBoxCollider(0, 0, 0), CreateConvexHullCollider(BoxCorners({})) }),
        CreateMeshBox(Vec3(1)),
        CreateHeightfieldCollider({ 0, 1, 4 }),
    };
    for (const auto& collider : colliders)
    {
        // The bodies share one spot, so degenerate shapes also meet each other, and a NaN from one
        // pair could reach other bodies.
        for (const float scale : { 1.f, 0.f }) simulation.Add(collider, 1, { 0, 1, 0 })->SetScale(Vec3(scale));
        PickInfo pick;
        // Whether the ray hits does not matter here, only that the normal is finite afterwards.
        collider->Pick({ 0, 1, 0 }, { 0, -1, 0 }, 0, pick);
        EXPECT_TRUE(IsFinite(pick.normal) && IsFinite(collider->GetBounds().size));
    }
    const auto cube = simulation.AddCube(1, { 0, 2, 0 });
    simulation.Pass(2);
    for (const auto& body : simulation.bodies)
        EXPECT_TRUE(IsFinite(body->GetPosition()) && IsFinite(body->GetVelocity()));
    // The cube falls through the pile onto the floor, where its center would be at 0.5. A lower
    // value means that the floor stopped holding it.
    EXPECT_GT(cube->GetPosition().y, 0.4f);
}

TEST(Collider, MeshesKeepTheirFaceNumbers)
{
    const Collider::Polygon good = { { 0, 0, 0 }, { 0, 0, 1 }, { 1, 0, 0 } };
    // The first polygon has two corners and the second has three on one line, so neither has an
    // area. Passing false keeps them, true removes them, and a mesh made of nothing else gives no
    // collider.
    const std::vector<Collider::Polygon> polygons = { { Vec3(), Vec3(1) }, { Vec3(), Vec3(1), Vec3(2) }, good };
    EXPECT_FALSE(CreateMeshCollider({ polygons[0], polygons[1] }));
    EXPECT_EQ(CreateMeshCollider(polygons, false)->polygons.size(), 3u);
    const auto collider = CreateMeshCollider(polygons, true);
    EXPECT_EQ(collider->polygons.size(), 1u);
    for (const float side : { 1.f, -1.f })
    {
        PickInfo pick;
        // A ray that ends exactly on the face does not count as a hit; it has to pass through.
        EXPECT_FALSE(collider->Pick({ 0.2f, side, 0.2f }, { 0.2f, 0, 0.2f }, 0, pick));
        ASSERT_TRUE(collider->Pick({ 0.2f, side, 0.2f }, { 0.2f, -side, 0.2f }, 0, pick));
        // The number is the index in the list passed in, not in the single polygon left after
        // cleaning. The normal faces the side that the ray came from.
        EXPECT_EQ(pick.primitive, 2);
        EXPECT_EQ(pick.normal, Vec3(0, side, 0));
    }
    const auto quads = CreateMeshCollider(CreatePlaneMesh(2, 2, 1, 1, MESH_QUADS));
    EXPECT_EQ(quads->GetDebugMesh(3)->vertices[0].normal, Vec3(0, 1, 0));
    // Cells of 0.001 by 0.001 are tiny but valid, so the removal of empty faces must not take
    // them: 100 x 100 cells with two triangles each make 20000.
    const auto fine = CreateMeshCollider(CreatePlaneMesh(0.1f, 0.1f, 100, 100));
    ASSERT_TRUE(fine);
    EXPECT_EQ(fine->CountPolygons(), 20000);
}

TEST(Collider, AModelGivesItsLimbsToo)
{
    const auto world = CreateWorld();
    const std::shared_ptr<Entity> model = CreateBox(world), limb = CreateBox(world);
    limb->SetParent(model);
    limb->SetPosition(2, 0, 0);
    model->SetPosition(0, 50, 0);
    // The bounds are in the model's own space: the limb reaches x 2 + 0.5 = 2.5, and the model's
    // height of 50 does not appear.
    for (const auto& collider : { CreateConvexHullCollider(model), CreateMeshCollider(model) })
        EXPECT_TRUE(Near(collider->GetBounds().max, { 2.5f, 0.5f, 0.5f }, 1e-4f));
    EXPECT_FALSE(CreateMeshCollider(std::shared_ptr<Entity>(CreatePivot(world))));
}

TEST(PhysicsShape, ScalesShareSolids)
{
    const auto shape = CreateBoxCollider(1, 1, 1)->physicsshape;
    EXPECT_NE(shape->GetCollision({ 1.04f, 1, 1 }), shape->GetCollision({ 1.05f, 1, 1 }));
    // Scales that differ by rounding noise share one solid, while steps of 0.01 must stay apart.
    EXPECT_EQ(shape->GetCollision({ 0.45f, 1, 1 }), shape->GetCollision({ 0.4500001f, 0.9999999f, 1 }));
    EXPECT_NE(shape->GetCollision({ 0.45f, 1, 1 }), shape->GetCollision({ 0.46f, 1, 1 }));
    // Only a weak reference is kept, so the solid lives on just as long as the shape holds it. The
    // 1100 other scales have to push it out, which shows that the store does not grow without
    // limit.
    const std::weak_ptr unused = shape->GetCollision(Vec3(0.1f));
    for (int n = 0; n < 1100; ++n) shape->GetCollision(Vec3(0.2f + n * 0.001f));
    EXPECT_TRUE(unused.expired());

    const auto sphere = CreateSphereCollider(1)->physicsshape;
    for (int n = 0; n < 20; ++n) EXPECT_LE(sphere->RandomPoint().Length(), 1.001f);
}

TEST(HeightField, HolesAndHeightsSurviveScaling)
{
    Simulation simulation;
    const auto ground = simulation.AddField([](float, float) { return 2; });
    // Marks a strip of 5 x 1 cells as holes, starting two columns before the field. With the field
    // running from -16 to 16, columns 0 to 2 remain, x -16 to -13, in row 26, z 10 to 11.
    ground->GetCollider()->physicsshape->SetHeightFieldAttributes(-2, 26, 5, 1,
                                                                  std::make_shared<std::vector<uint8_t>>(5, 1));
    simulation.Step();
    // Scaled after a step, so the holes have to carry over to a field that is already in use.
    ground->SetScale(1.25f, 1.25f, 1.25f);

    const auto drop = [&](float x, float z)
    { return simulation.Add(CreateSphereCollider(0.3f), 1, Vec3(x, 3, z) * 1.25f); };
    // The first ball is over the last hole column. The next is one column further and the third
    // one row earlier, so an offset of a single cell or swapped axes would show.
    const auto through = drop(-13.5f, 10.5f), beside = drop(-12.5f, 10.5f), behind = drop(-13.5f, 9.5f);
    const auto corner = drop(15.5f, 15.5f), outside = drop(16.5f, 0);
    simulation.Pass(2);
    for (const auto& ball : { through, outside }) EXPECT_LT(ball->GetPosition().y, -5);
    // The surface is at 2 x 1.25 = 2.5, and the balls keep their radius of 0.3.
    for (const auto& ball : { beside, behind, corner }) EXPECT_NEAR(ball->GetPosition().y, 2.8f, 0.005f);
}

TEST(ColliderFile, BothLayoutsAreRead)
{
    const auto current = Load(CURRENT_FILE), legacy = Load(LEGACY_FILE);
    ASSERT_TRUE(current && current->parts.size() == 3 && legacy && legacy->parts.size() == 3);
    EXPECT_EQ(current->parts[0]->size, Vec3(2, 1, 4));
    EXPECT_EQ(current->parts[1]->tolerance, 0.5f);
    EXPECT_FALSE(current->parts[2]->optimized);
    // The box reaches x 5 + 1 = 6 and z -2, the tetrahedron y 1, and the mesh supplies -4, -1 and
    // z 4, so each part contributes to the result.
    EXPECT_TRUE(Near(current->GetBounds().min, { -4, -1, -2 }, 1e-4f));
    EXPECT_TRUE(Near(current->GetBounds().max, { 6, 1, 4 }, 1e-4f));
    EXPECT_EQ(legacy->parts[0]->kind, COLLIDER_CAPSULE);
    EXPECT_EQ(legacy->parts[1]->hullvertices.size(), 4u);
    EXPECT_EQ(legacy->parts[2]->polygons,
              (std::vector<Collider::Polygon>{ { { 0, -1, 0 }, { 0, -1, 4 }, { -4, -1, 0 } } }));

    const auto single = Load(R"({"collider":{"parts":[{"shape":"SPHERE"}]}})");
    EXPECT_EQ(single->kind, COLLIDER_SPHERE);
    // A missing size stays zero in the field, yet the shape is built one unit wide.
    EXPECT_EQ(single->size, Vec3());
    EXPECT_EQ(single->GetBounds().size, Vec3(1));
}

TEST(ColliderFile, DamageFailsTheLoadAndNothingElse)
{
    const PrintLog log;
    for (const std::string& bytes : { CURRENT_FILE, LEGACY_FILE })
    {
        for (size_t n = 0; n < bytes.size(); ++n)
        {
            // Each shortened file must fail, from an empty one to one that lacks just the last
            // byte.
            EXPECT_FALSE(Load(bytes.substr(0, n))) << n;
            for (const char mask : { 0x01, 0x40, 0x7F, -1 })
            {
                std::string changed = bytes;
                changed[n] ^= mask;
                PickInfo pick;
                // A changed byte may still give a valid file. What counts is that whatever loads
                // can be used without a crash.
                if (const auto collider = Load(changed)) collider->Pick(Vec3(-9), Vec3(9), 0.1f, pick);
            }
        }
    }
    // The message comes from the int after "PHY" in the legacy file: 4 bytes times 4 masks make
    // 16. Other damage must not log it.
    EXPECT_EQ(log.GetErrors(), std::vector<std::string>(16, "Error: Unsupported collider file version."));
    // Unlike an unknown shape, which is skipped, these parts fail the whole file although the box
    // before them is valid: a negative count, a number too large for a float, a count of 2^64 - 1,
    // and a part that is not an object.
    for (const std::string part :
         { R"({"shape":"CONVEXHULL","vertices":-3,"data":0})", R"({"shape":"BOX","size":[1e300]})",
           R"({"shape":"MESH","faces":18446744073709551615,"data":0})", "5" })
        EXPECT_FALSE(Load(R"({"collider":{"parts":[{"shape":"BOX"},)" + part + "]}}")) << part;
}

TEST(ColliderFile, ReloadsReplaceAndFailuresChangeNothing)
{
    const PrintLog log;
    // The process id keeps test processes that run at the same time from writing to the same file.
    const WString path((std::filesystem::path(testing::TempDir()) / ("crate" + std::to_string(getpid()))).string());
    const auto write = [&](const std::string& bytes) { WriteFile(path)->Write(bytes.data(), bytes.size()); };
    write(CURRENT_FILE);
    const auto collider = LoadCollider(path);
    ASSERT_TRUE(collider);
    EXPECT_EQ(LoadCollider(path), collider);
    ASSERT_TRUE(collider->Reload());
    EXPECT_EQ(collider->parts.size(), 3u);

    write(CURRENT_FILE.substr(0, 40));
    EXPECT_FALSE(collider->Reload());
    EXPECT_TRUE(collider->kind == COLLIDER_COMPOUND && collider->parts.size() == 3 && collider->GetDebugMesh(2));
    // The managed collider is still alive under this path, so the flag is needed to make the call
    // read the damaged file. Together with the failed reload that makes two failures, but just one
    // logged error.
    EXPECT_FALSE(LoadCollider(path, LOAD_UNMANAGED));
    ASSERT_EQ(log.GetErrors().size(), 1u);
    EXPECT_TRUE(log.GetErrors()[0].starts_with("Error: Failed to load collider \""));
    DeleteFile(path);
}

TEST(ColliderFile, AReloadReachesTheBodies)
{
    const WString path((std::filesystem::path(testing::TempDir()) / ("table" + std::to_string(getpid()))).string());
    const auto write = [&](const std::string& height)
    {
        const std::string text = R"({"collider":{"parts":[{"shape":"BOX","size":[4,)" + height + ",4]}]}}";
        WriteFile(path)->Write(text.data(), text.size());
    };
    write("1");
    Simulation simulation;
    const auto collider = LoadCollider(path), wide = CreateBoxCollider(1, 1, 1);
    const auto table = simulation.Add(collider, 0, Vec3());
    simulation.AddCube(1, Vec3(0, 1, 0));

    // And those of compounds that hold it, or a copy of it.
    const auto compound = CreateCompoundCollider({ wide, collider, nullptr });
    simulation.Add(CreateCompoundCollider({ compound }), 0, Vec3(50, 0, 0));
    Mat4 raised;
    raised.t = Vec4(0, 1, 0, 1);
    simulation.Add(CreateCompoundCollider({ CreateBoxCollider(1, 1, 1), compound }, { Mat4(), raised }), 0,
                   Vec3(100, 0, 0));
    write("3");
    // The compounds already exist at this point, so the new height has to reach them and their
    // bodies through the collider that changed in place.
    ASSERT_TRUE(collider->Reload());
    std::vector<std::shared_ptr<Entity>> cubes;
    // At x + 1 the cubes miss the unit boxes at the center and land on the 4 unit wide one. Its
    // top is now at 1.5, so they rest at 1.5 + 0.5 = 2, or at 3 where the compound is raised by 1.
    for (int i = 0; i < 3; i++) cubes.push_back(simulation.AddCube(1, Vec3(50.0f * i + 1, 4, 0)));
    for (int step = 0; step < 120; step++) simulation.Step();
    for (int i = 0; i < 3; i++) EXPECT_NEAR(cubes[i]->GetPosition().y, i < 2 ? 2 : 3, 0.02f) << i;
    EXPECT_EQ(table->GetBounds(BOUNDS_GLOBAL).size.y, 3);
    EXPECT_EQ(compound->parts.size(), 2u);
    DeleteFile(path);
}

TEST(ColliderScript, EveryFormArrivesInItsOrder)
{
    // Each collider in the list has its top at y 1, so one dropped ball can check them all. ipairs
    // stops at the first nil, and the count of 18 catches a form that returned nothing. In the
    // calls with -70 and -50 the third vector moves the second ball, unlike the C++ order, where
    // the third is a spin. The gap is 1 and no time is given, so the default sweep must last
    // between 1/70 and 1/50 of a second.
    EXPECT_TRUE(RunLua(R"(
        local function At(x, y, z) return Mat4(Vec4(1, 0, 0, 0), Vec4(0, 1, 0, 0), Vec4(0, 0, 1, 0), Vec4(x, y, z, 1)) end
        local ball, none = CreateSphereCollider(0.5), Vec3(0, 0, 0)
        local function Top(collider)
            return ball:Collide(collider, At(0, 9, 0), At(0, 0, 0), Vec3(0, -9, 0), none, none, none, 1)[1].position.y
        end
        local world = CreateWorld()
        local model = CreateBox(world, 2, 2, 2)
        local mesh = model.lods[1].meshes[1]
        local points = { Vec3(-1, 1, -1), Vec3(1, 1, -1), Vec3(0, 1, 1), none }
        for n, collider in ipairs({
            CreateBoxCollider(1, 2, 3), CreateBoxCollider(1, 1, 1, 0, 0.5, 0), CreateBoxCollider(2, 1, 1, 0, 0, 0, 0, 0, 90),
            CreateBoxCollider(Vec3(1, 2, 3)), CreateBoxCollider(Vec3(2, 1, 1), none, Vec3(0, 0, 90)),
            CreateCylinderCollider(3, 2), CreateCapsuleCollider(0.5, 1, 0, 0.5, 0), CreateConeCollider(1, 2, 0, 0, 0, 180, 0, 0),
            CreateCylinderCollider(1, 5, none, Vec3(90, 0, 0)), CreateSphereCollider(0.5, Vec3(0, 0.5, 0)),
            CreateConvexHullCollider(points), CreateConvexHullCollider(mesh, 0.01), CreateConvexHullCollider(model),
            CreateMeshCollider(model), CreateMeshCollider(mesh, false), CreateMeshCollider(model, 0),
            CreateCompoundCollider({ ball, CreateSphereCollider(1) }), CreateCompoundCollider({ ball }, { At(0, 0.5, 0) }),
        }) do
            assert(math.abs(Top(collider) - 1) < 0.002, n)
            count = n
        end
        assert(count == 18)
        assert(#ball:Collide(ball, At(0, 0, 0), At(2, 0, 0), none, none, Vec3(-70, 0, 0), none) == 1)
        assert(#ball:Collide(ball, At(0, 0, 0), At(2, 0, 0), none, none, Vec3(-50, 0, 0), none) == 0)
        assert(math.abs(ball:Collide(ball, At(0, 0, 0), At(0.8, 0, 0))[1].penetration - 0.2) < 0.001)
        assert(not pcall(CreateSphereCollider, 1, 2))
    )"));
    ResetLua();
}
