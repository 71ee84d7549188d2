/*
 * Builds a small scene for each test and compares single pixels, pixel counts or a grid of picks
 * with what geometry predicts. The fixture's white ambient light shows colours as they are, and
 * its quartered texture tells by colour which part of a shape is seen: red at the top left, green
 * at the top right, yellow at the bottom right. The checks wait until a picture fits, so the steps
 * of a test depend on their order: a shape is often hidden, and seen to be gone, before the next
 * one is judged by the same pixels.
 */
#include "Brushes/Brush.h"
#include "Entities/Lights/DirectionalLight.h"
#include "Entities/Lights/PointLight.h"
#include "Entities/Pivot.h"
#include "Entities/Sprites/ParticleEmitter.h"
#include "Entities/Sprites/Sprite.h"
#include "Graphics/Materials/ShaderFamily.h"
#include "Models/Animation/Bone.h"
#include "Models/Animation/Skeleton.h"
#include "Tests/Shading/Studio.h"

#include <random>

namespace Corvane::Shading
{

/// Shapes before a blue wall, all in their own colours.
class Geometry : public Studio
{
protected:
    Geometry()
    {
        world->SetAmbientLight(WHITE);
        paint->SetColor(Opaque(BLUE));
        quarters->SetTexture(MakeQuarters());
    }

    // A test that gives it displacement or tessellation changes all shapes that it has put it on;
    // the next test gets a new fixture and so a new material.
    const std::shared_ptr<Material> quarters = CreateMaterial();
};

TEST_F(Geometry, NormalsSurviveUnevenAndNegativeScales)
{
    world->SetAmbientLight(BLACK);
    const auto sun = Keep(CreateDirectionalLight(world), Vec3());
    sun->SetShadows(false);
    const auto parent = Keep(CreateModel(world), Vec3(0, 0, 1));
    const auto slope = AddSquare(Vec3(0, 0, 1), 0.5f, CreateMaterial());
    const auto mesh = slope->lods[0]->meshes[0];
    for (int i = 0; i < 4; i++) mesh->SetVertexNormal(i, Vec3(1, 0, -1).Normalize());
    for (const Vec3& scale : { Vec3(1), Vec3(0.4f, 1, 1), Vec3(-2, 1, 1) })
    {
        slope->SetScale(scale);
        // A normal goes by the inverse of the scale. With 0.4 along x, (1, 0, -1) becomes (2.5, 0,
        // -1), where plain multiplication would give (0.4, 0, -1) and another brightness.
        const Vec3 normal = Vec3(1, 0, -1) / scale;
        ASSERT_TRUE(Sees({ { MIDDLE, Reflect(WHITE, 0, 1, normal, -MIDDLE, -MIDDLE) } }));
    }
    // Dividing by this scale would give an infinite z. The normal expected is the flattened axis
    // itself, pointing at the camera.
    slope->SetScale(1, 1, 0); // flat
    ASSERT_TRUE(Sees({ { MIDDLE, Reflect(WHITE, 0, 1, -MIDDLE, -MIDDLE, -MIDDLE) } }));
}

TEST_F(Geometry, APixelShowsWhatARayHitsBelowParentsOfAnyShape)
{
    wall->SetHidden(true);
    camera->SetPosition(0, 0, -9);
    std::mt19937 random(41);
    const auto between = [&](float least, float most)
    { return std::uniform_real_distribution<float>(least, most)(random); };
    // Neighbours in the grid of five columns are 1, 4, 5 or 6 apart in n, and none of these is a
    // multiple of 7, so things next to each other differ in colour and a wrong pick shows.
    const Vec3 colors[] = { RED, GREEN, BLUE, YELLOW, WHITE, { 0, 1, 1 }, { 1, 0, 1 } };
    for (int n = 0; n < 20; n++)
    {
        std::shared_ptr<Entity> things[] = { CreateBox(world), CreateCone(world), CreateBoxBrush(world),
                                             CreateSprite(world, 1, 1), CreateSprite(world, 1, 1) };
        std::static_pointer_cast<Sprite>(things[4])->SetViewMode(SPRITEVIEW_YROTATION);
        // Five are made in each pass, but one is shown and kept; the others stay hidden until the
        // array lets go of them.
        for (int i = 0; i < std::ssize(things); i++) things[i]->SetHidden(i != n % std::ssize(things));
        auto thing = Keep(things[n % std::ssize(things)], Vec3());
        thing->SetPickMode(PICK_MESH);
        thing->SetColor(Opaque(colors[n % std::ssize(colors)]));
        for (int level = 0; level < 3; level++)
        {
            thing->SetRotation(between(0, 360), between(0, 360), between(0, 360));
            const auto parent = Keep(std::shared_ptr<Entity>(CreatePivot(world)), Vec3());
            thing->SetParent(parent, false);
            // Uneven scales above a rotated child produce a shear, here through three levels. When
            // n is a multiple of 3, each of the three parents mirrors z, and three mirrors leave
            // the whole chain mirrored.
            parent->SetScale(between(0.5f, 1.6f), between(0.5f, 1.6f), n % 3 == 0 ? -1 : 1);
            thing = parent;
        }
        // `thing` is the outermost parent by now. The centres run from (-4.4, -3) for n = 0 to
        // (4.4, 3) for n = 19.
        thing->SetPosition(static_cast<float>(n % 5) * 2.2f - 4.4f, static_cast<float>(n / 5) * 2 - 3, 0);
    }

    std::vector<std::tuple<int, int, Vec3>> hits;
    const auto pick = [&](int x, int y)
    { return camera->Pick(framebuffer, static_cast<float>(x), static_cast<float>(y), 0, true).entity; };
    for (int y = 3; y < 240; y += 5)
        for (int x = 3; x < 320; x += 5)
        {
            const auto hit = pick(x, y);
            // Leaves out pixels near an outline, where a ray and the rasterizer may round to
            // different things. Pixels where all five rays miss stay in and must be black.
            if (pick(x - 2, y - 2) == hit && pick(x + 2, y - 2) == hit && pick(x - 2, y + 2) == hit &&
                pick(x + 2, y + 2) == hit)
                hits.emplace_back(x, y, hit ? hit->GetColor().xyz() : BLACK);
        }
    const auto count = [&]
    {
        return std::ranges::count_if(hits, [&](const auto& hit)
                                     { return !IsNear(picture.At(get<0>(hit), get<1>(hit)), get<2>(hit)); });
    };
    // count() reads `picture` rather than the argument, so the message can call it again for the
    // last picture after the wait has failed.
    EXPECT_TRUE(Shows([&](const Picture&) { return count() == 0; })) << count() << " of " << hits.size() << " differ";
    picture.Save("shading-slanted");
}

TEST_F(Geometry, ASkinFollowsItsBones)
{
    const auto skeleton = CreateSkeleton(world);
    const auto root = CreateBone(skeleton, nullptr, 0), arm = CreateBone(skeleton, root, 1);
    skeleton->SetBindPose();
    const auto model = AddSquare(Vec3(0, 0, 1), 0.4f, quarters);
    const auto mesh = model->lods[0]->meshes[0];
    // The whole weight lies in the fourth slot and names bone 1, so a skin that reads the first
    // slot alone, or follows the root, misses the pose.
    for (Vertex& vertex : mesh->vertices.Edit())
        vertex.boneindices = { 0, 0, 0, 1 }, vertex.boneweights = { 0, 0, 0, 1 };
    mesh->SetSkinned(true);
    mesh->MarkModified();
    model->SetSkeleton(skeleton);
    ASSERT_TRUE(Sees({ { Vec3(-0.1f, 0.1f, 1), RED }, { Vec3(0.1f, -0.1f, 1), YELLOW } }));

    arm->SetPosition(0.4f, -0.3f, 0);
    arm->SetRotation(0, 0, 90);
    arm->SetScale(2);
    // The root rests at the origin, so the arm's own transform is the whole pose, and z = 1 comes
    // from the model's position. The samples at 0.17 lie just inside the square's half width of
    // 0.2.
    const Mat4 pose(Vec3(0.4f, -0.3f, 1), Vec3(0, 0, 90), Vec3(2));
    ASSERT_TRUE(Sees({ { pose * Vec3(-0.17f, 0.17f, 0), RED }, { pose * Vec3(0.17f, 0.17f, 0), GREEN } }));
}

TEST_F(Geometry, TrianglesAndQuadsAreDisplacedOnlyWhileTheyAreTessellated)
{
    // A plateau in the middle comes towards the camera, and hides a marker that floats before it.
    std::vector<Vec4> heights(16, Opaque(BLACK));
    for (int i : { 5, 6, 9, 10 }) heights[i] = Opaque(WHITE);
    quarters->SetTexture(MakeTexture(heights), SLOT_DISPLACEMENT);
    // White raises the plateau by 0.5, from z = 1.9 to 1.4, which is nearer than the marker at
    // 1.6. The marked point is right of and above the middle, so the quarter that then covers it
    // is green.
    quarters->SetDisplacement(0.5f);
    quarters->SetTessellation(true);
    AddSquare(Vec3(0, 0, 1.6f), 0.4f, CreateMaterial());
    const Vec3 marked(0.1f, 0.1f, 1.6f);

    for (const int type : { MESH_TRIANGLES, MESH_QUADS })
    {
        const auto relief = AddSquare(Vec3(0, 0, 1.9f), 3, quarters, type);
        camera->SetTessellation(0);
        ASSERT_TRUE(Sees({ { marked, WHITE }, { TOP_LEFT, RED } }));
        camera->SetTessellation(4);
        ASSERT_TRUE(Sees({ { marked, GREEN }, { TOP_LEFT, RED } }));
        picture.Save("shading-displaced");
        relief->SetHidden(true);
        // Blue proves that the first relief is gone; otherwise its picture could pass for that of
        // the second mesh type.
        ASSERT_TRUE(Sees({ { TOP_LEFT, BLUE } }));
    }
}

TEST_F(Geometry, AFamilyWithoutTessellationIsDrawnByACameraThatHasIt)
{
    quarters->SetShaderFamily(LoadShaderFamily(u"Shaders/Unlit.fam"));
    quarters->SetTessellation(true);
    camera->SetTessellation(4);
    for (const int type : { MESH_TRIANGLES, MESH_QUADS })
    {
        const auto square = AddSquare(Vec3(0, 0, 1.9f), 3, quarters, type);
        EXPECT_TRUE(Sees({ { TOP_LEFT, RED }, { TOP_RIGHT, GREEN } }));
        square->SetHidden(true);
        EXPECT_TRUE(Sees({ { TOP_LEFT, BLUE } }));
    }
}

TEST_F(Geometry, AReliefShowsThoughItsMeshLiesOutsideThePicture)
{
    camera->SetTessellation(2);
    // Displacement reaches the mesh in two ways: a finished material is put on it, or the material
    // that it already has is changed. Its bounds must grow in both.
    for (const bool late : { false, true })
    {
        const auto tower = CreateMaterial();
        const auto floor = AddSquare(Vec3(0, -4, 1.5f), 0.5f, late ? tower : CreateMaterial());
        floor->SetRotation(90, 0, 0);
        ASSERT_TRUE(Sees({ { MIDDLE, BLUE } }));
        tower->SetTexture(MakeTexture({ Opaque(WHITE) }), SLOT_DISPLACEMENT);
        tower->SetTessellation(true);
        // The floor lies at y = -4, below the view. Raised by 3.9 it comes to -0.1, where the
        // check looks.
        tower->SetDisplacement(3.9f);
        if (!late) floor->GetMesh(0)->SetMaterial(tower);
        EXPECT_TRUE(Sees({ { Vec3(0, -0.1f, 1.5f), WHITE } })) << late;
        floor->SetHidden(true);
    }
}

TEST_F(Geometry, ASkinIsDisplacedInItsPoseAndSoIsItsShadow)
{
    world->SetAmbientLight(BLACK);
    Keep(CreateDirectionalLight(world), Vec3())->SetRotation(0, 45, 0);
    const auto skeleton = CreateSkeleton(world);
    const auto bone = CreateBone(skeleton, nullptr, 0);
    skeleton->SetBindPose();
    const auto skin = CreateMaterial();
    skin->SetTexture(MakeTexture({ Opaque(WHITE) }), SLOT_DISPLACEMENT);
    skin->SetDisplacement(0.5f);
    skin->SetTessellation(true);
    const auto model = AddSquare(Vec3(0, 0, 1.5f), 0.3f, skin);
    const auto mesh = model->lods[0]->meshes[0];
    for (Vertex& vertex : mesh->vertices.Edit()) vertex.boneweights = { 1, 0, 0, 0 };
    mesh->SetSkinned(true);
    mesh->MarkModified();
    model->SetSkeleton(skeleton);
    bone->SetPosition(0, 0.5f, 0);

    const auto isdark = [&](const Vec3& point) { return GetColorAt(point).z < 0.05f; };
    const auto shows = [&](const Vec3& square, const Vec3& shadow, const Vec3& lit)
    { return Shows([&](const Picture&) { return GetColorAt(square).x > 0.7f && isdark(shadow) && !isdark(lit); }); };
    // The sun shines at 45 degrees towards +x, so a shadow moves sideways as far as its caster is
    // from the wall. The flat skin at z = 1.5 shades x = 0.5; displaced to z = 1 it shades x = 1.
    const Vec3 near(0.5f, 0.5f, 2), far(1, 0.5f, 2);
    ASSERT_TRUE(shows(Vec3(0, 0.5f, 1.5f), near, far));
    camera->SetTessellation(2);
    // At z = 1 the height 0.6 is above the flat square on the screen, which ends at 0.65 / 1.5 =
    // 0.43, so this point shows the skin only when it is displaced.
    ASSERT_TRUE(shows(Vec3(0, 0.6f, 1), far, near));
}

TEST_F(Geometry, AReliefCastsItsShapeInALampsShadowAndNoBlotchesOnItself)
{
    world->SetAmbientLight(BLACK);
    camera->SetTessellation(2);
    const auto waves = CreatePixmap(64, 64);
    for (int i = 0; i < 64 * 64; i++)
        waves->WritePixel(i % 64, i / 64, Opaque(Vec3(0.5f + 0.5f * std::sin(static_cast<float>(i % 64) * 0.6f))));
    paint->SetTexture(CreateTexture(TEXTURE_2D, 64, 64, TEXTURE_RGBA, { waves }), SLOT_DISPLACEMENT);
    paint->SetDisplacement(0.15f, -0.5f); // sunk: the flat wall would shadow all of it
    paint->SetTessellation(true);
    wall->SetScale(2, 2, 1);

    const std::shared_ptr<Light> lights[] = { CreateDirectionalLight(world), CreatePointLight(world, 50) };
    // Behind the camera, between it and the lights, so the box itself stays out of the picture
    // while its shadow falls on the middle.
    const auto blocker = Keep(CreateBox(world, 0.1f), Vec3(0, 0, -1));
    for (const auto& light : lights) light->SetHidden(true), light->SetPosition(0, 0, -2);
    for (const auto& light : lights)
    {
        ASSERT_TRUE(Sees({ { TOP_LEFT, BLACK } }));
        light->SetHidden(false);
        const auto isdark = [](const Vec3& color) { return color.z < 0.6f; };
        // The dark middle proves that shadows are drawn at all; the limit leaves room for the
        // box's shadow but not for blotches over the waves.
        ASSERT_TRUE(Shows([&](const Picture& shown) { return isdark(shown.Center()) && shown.Count(isdark) < 600; }));
        light->SetHidden(true);
    }
}

TEST_F(Geometry, SpritesTurnAsTheirViewModeSaysAndKeepToTheirClipRegion)
{
    wall->SetHidden(true);
    const auto sprite = Keep(CreateSprite(world, 1, 1), Vec3(2, 0, 0));
    sprite->SetHandle(-0.5f, -0.5f);
    sprite->SetMaterial(quarters);
    sprite->SetViewMode(SPRITEVIEW_YROTATION);
    camera->SetRotation(0, 90, 0);
    // The camera looks along +x, so +z is on its left: the first sample is the top left of the
    // sprite, the second its bottom right.
    const std::vector<Sample> upright = { { Vec3(2, 0.4f, 0.4f), RED }, { Vec3(2, -0.4f, -0.4f), YELLOW } };
    ASSERT_TRUE(Sees(upright));
    sprite->SetViewMode(SPRITEVIEW_XROTATION);
    // Turning about x alone leaves the sprite edge-on to this camera, so nothing of it is seen.
    ASSERT_TRUE(Sees({ { Vec3(2, 0.4f, 0.4f), BLACK } }));
    sprite->SetViewMode(SPRITEVIEW_BILLBOARD);
    sprite->SetRotation(20, 50, 110);
    ASSERT_TRUE(Sees(upright));

    sprite->SetClipRegion(iVec4(150, 100, 100, 15));
    ASSERT_TRUE(Shows(
        [](const Picture& shown) {
            // The region starts at x = 150 and the sprite ends at 190, so 40 of the region's 100
            // columns are filled, over its full height of 15.
            return shown.Count([](const Vec3& color) { return color != BLACK; }) == 40 * 15 &&
                   shown.At(150, 100) == RED;
        }));
}

TEST_F(Geometry, ParticlesFaceTheCameraOrLieAlongTheirWay)
{
    const auto emitter = Keep(CreateParticleEmitter(world, 1), Vec3(0.5f, 0, 1));
    emitter->SetMaterial(CreateMaterial());
    emitter->SetEmissionArea(Vec3());
    emitter->SetParticleColor(Opaque(GREEN), Opaque(GREEN));
    emitter->SetParticleRadius(0.2f, 0.2f);
    emitter->SetParticleSize(1, 1);
    emitter->SetParticleVelocity(0.01f, 0.01f, 0);
    ASSERT_TRUE(Sees({ { Vec3(0.5f, 0.18f, 1), GREEN }, { Vec3(0.5f, 0.3f, 1), BLUE } }));

    emitter->SetScale(-1, 1, 1);
    // A new colour along with the mirroring, so that the picture from before cannot satisfy the
    // check.
    emitter->SetParticleColor(Opaque(RED), Opaque(RED));
    ASSERT_TRUE(Sees({ { Vec3(0.5f, 0.18f, 1), RED } }));
    emitter->SetScale(1);
    emitter->SetParticleColor(Opaque(GREEN), Opaque(GREEN));

    emitter->SetParticleSize(0.2f, 2);
    emitter->SetParticleViewMode(PARTICLES_VELOCITY);
    // The velocity points along the diagonal. The first two points lie on it, 0.35 from the
    // emitter and thus beyond the radius of 0.2; the third lies 0.14 across it and must be free.
    ASSERT_TRUE(
        Sees({ { Vec3(0.75f, 0.25f, 1), GREEN }, { Vec3(0.25f, -0.25f, 1), GREEN }, { Vec3(0.6f, -0.1f, 1), BLUE } }));
}

TEST_F(Geometry, AClipPlaneCutsThePrePassToo)
{
    AddSquare(Vec3(0, 0, 1), 2, quarters);
    ASSERT_TRUE(Sees({ { TOP_LEFT, RED }, { TOP_RIGHT, GREEN } }));
    // On the square, at z = 1, a point's side of the plane is the sign of its x, so the left half
    // goes. The wall at z = 2 stays for x above -2; depth left over from an uncut pre-pass would
    // hide it.
    camera->SetClipPlane(Plane(Vec3(0, 0, 1), Vec3(1, 0, 2).Normalize()));
    ASSERT_TRUE(Sees({ { TOP_LEFT, BLUE }, { TOP_RIGHT, GREEN } }));
    camera->SetClipPlane(Plane());
    ASSERT_TRUE(Sees({ { TOP_LEFT, RED } }));
}

TEST_F(Geometry, AMirroredCameraSeesTheFrontsOfThings)
{
    AddSquare(Vec3(0, 0, 1), 2, quarters);
    ASSERT_TRUE(ShowsColor(100, 60, RED));
    camera->SetScale(-1, 1, 1);
    ASSERT_TRUE(ShowsColor(100, 60, GREEN));
    EXPECT_TRUE(IsNear(picture.At(220, 60), RED));
}

TEST_F(Geometry, ACollidersOutlineShowsOnItsOwnModel)
{
    // The wall's blue would count as outline.
    wall->SetHidden(true);
    const auto box = Keep(CreateBox(world), Vec3(0, 0, 2));
    box->SetRotation(-35, 45, 0, true);
    paint->SetColor(Opaque(RED));
    box->SetMaterial(paint);
    camera->SetDebugPhysicsMode(true);
    const auto isoutline = [](const Vec3& color) { return color.z > 0.9f; };
    EXPECT_TRUE(Shows([&](const Picture& shown) { return shown.Count(isoutline) > 400; })) << picture.Count(isoutline);
    picture.Save("shading-collider");
}

TEST_F(Geometry, AModelStepsThroughItsLevelsOfDetailAndZoomingBringsThemBack)
{
    wall->SetHidden(true);
    const Vec3 colors[] = { RED, GREEN, YELLOW };
    const auto model = Keep(CreateModel(world), Vec3());
    for (int level = 0; level < std::ssize(colors); level++)
    {
        const auto mesh = CreateBox(nullptr)->GetMesh(0);
        const auto material = CreateMaterial();
        material->SetColor(Opaque(colors[level]));
        mesh->SetMaterial(material);
        model->AddMesh(mesh, level);
    }
    model->UpdateBounds();
    model->SetLodDistance(4, 8, 100);
    // The distance is divided by the zoom: 9 at zoom 3 counts as 3, which is below the first limit
    // of 4 and brings level 0 back.
    for (const auto& [distance, zoom, level] : { std::tuple(3, 1, 0), { 5, 1, 1 }, { 9, 1, 2 }, { 9, 3, 0 } })
    {
        model->SetPosition(0, 0, distance);
        camera->SetZoom(zoom);
        EXPECT_TRUE(ShowsColor(160, 120, colors[level])) << distance << " at zoom " << zoom;
    }
}

TEST_F(Geometry, LinesShowWithoutNormals)
{
    const auto model = Keep(CreateModel(world), Vec3(0, 0, 1));
    const auto mesh = model->AddMesh(MESH_LINES);
    mesh->AddPrimitive(mesh->AddVertex(-0.5f, 0.3f, 0), mesh->AddVertex(0.5f, 0.3f, 0));
    model->UpdateBounds(BOUNDS_ALL);
    ASSERT_TRUE(
        Shows([](const Picture& shown) { return shown.Count([](const Vec3& c) { return c == WHITE; }) > 100; }));
}

}
