/*
 * Lights a wall, a floor or a room and compares pixels with a computed brightness, with black for
 * shadow, or with an earlier picture. Many shadow tests follow one pattern: take a picture with
 * shadows off, switch them on and see a blocker's shadow, then hide the blocker and expect the
 * first picture again, so that stripes, specks and seams show as differences. Tests of change run
 * a list of steps in a fixed order or watch each frame after a move. Lamps are hidden at the end
 * of a pass so that the next one is judged alone.
 */
#include "Entities/Lights/BoxLight.h"
#include "Entities/Lights/Decal.h"
#include "Entities/Lights/DirectionalLight.h"
#include "Entities/Lights/PointLight.h"
#include "Entities/Lights/Probe.h"
#include "Entities/Lights/SpotLight.h"
#include "Rendering/Statistics.h"
#include "Terrain/Terrain.h"
#include "Tests/Shading/Studio.h"
#include "Tests/World/Dancer.h"

#include <random>

namespace Corvane::Shading
{

// Sets up nothing of its own: the tests count on a scene that is black without lamps, and those
// that need ambient light set it themselves.
class Lights : public Studio
{
protected:
    /// A point of the wall under a white light at `source` that arrives with this strength.
    static Sample Lit(const Vec3& point, const Vec3& source, float strength)
    {
        // Holds for a wall that faces -z and a camera at the origin, since -point serves as the
        // way to the eye. The strength scales the light linearly, before any encoding for the
        // screen.
        return { point, Reflect(WHITE, 0, 1, Vec3(0, 0, -1), source - point, -point) * strength };
    }

    /// Waits for a picture that differs from the given one in at most so many pixels.
    testing::AssertionResult ShowsAgain(const Picture& before, int strays = 0)
    {
        // Waiting replaces `picture`, so callers copy it first and pass the copy. The tolerance of
        // 0.02 applies to each pixel; `strays` says how many may exceed it, as along the edge of a
        // shadow.
        return Shows(
            [&](const Picture& now)
            {
                int count = 0;
                for (int y = 0; y < now.GetSize().y; y++)
                    for (int x = 0; x < now.GetSize().x; x++) count += !IsNear(now.At(x, y), before.At(x, y), 0.02f);
                return count <= strays;
            });
    }
};

TEST_F(Lights, APointLightFallsOffByItsFormulaInBothProjections)
{
    const Vec3 source(0.3f, 0.2f, 1);
    const auto lamp = Keep(CreatePointLight(world, 2), source);
    lamp->SetShadows(false);
    const auto expect = [&](auto falloff)
    {
        std::vector<Sample> samples;
        for (float x = -1.9f; x < 2; x += 0.1f)
        {
            const Vec3 point(x, x * 0.7f, 2);
            const float away = point.DistanceToPoint(source);
            // Samples within 0.1 of the range are skipped, as the curve reaches zero there. Beyond
            // the range both formulas turn negative, hence the limit at 0.
            if (std::abs(away - 2) > 0.1f) samples.push_back(Lit(point, source, std::max(falloff(away), 0.0f)));
        }
        return Sees(samples);
    };
    ASSERT_TRUE(expect([](float away) { return 1 - away / 2; }));
    lamp->SetFalloff(LIGHTFALLOFF_INVERSESQUARE);
    // At a distance of 1.5 the linear lamp gives 1 - 0.75 = 0.25, and this one (1 - 0.75^4) / 2.25
    // = 0.30, so the two laws cannot be mistaken for each other.
    ASSERT_TRUE(expect([](float away) { return (1 - std::pow(away / 2, 4.0f)) / (away * away); }));
    camera->SetProjectionMode(PROJECTION_ORTHOGRAPHIC);
    camera->SetZoom(50);
    ASSERT_TRUE(Shows([](const Picture& shown) { return shown.At(45, 120) == BLACK; }));
    // The same values as in perspective: the projection must not alter the positions from which
    // the light is computed.
    ASSERT_TRUE(expect([](float away) { return (1 - std::pow(away / 2, 4.0f)) / (away * away); }));
}

TEST_F(Lights, ASpotLightFadesBetweenItsAnglesAndABoxLightEndsAtItsBox)
{
    const auto spot = Keep(CreateSpotLight(world), Vec3(0, 0, 1));
    spot->SetRange(0.1f, 10);
    spot->SetConeAngles(45, 30);
    const auto at = [&](float x, float share)
    { return Lit(Vec3(x, 0, 2), Vec3(0, 0, 1), share * (1 - std::hypot(x, 1.0f) / 10)); };
    // The lamp is 1 from the wall, so x is the tangent of the angle: the inner cone of 30 degrees
    // ends at 0.58 and the outer one of 45 at 1. At 0.78, about 38 degrees, half the light is
    // left.
    ASSERT_TRUE(Sees({ at(0, 1), at(0.55f, 1), at(1.03f, 0) }));
    EXPECT_TRUE(IsNear(GetColorAt(Vec3(0.78f, 0, 2)), Encode(at(0.78f, 0.5f).light), 0.05f));
    // Equal angles leave no width to fade across, so the light must go from full to none at x = 1.
    spot->SetConeAngles(45, 45);
    ASSERT_TRUE(Sees({ at(0.97f, 1), at(1.03f, 0) }));
    spot->SetHidden(true);

    const auto box = Keep(CreateBoxLight(world), Vec3(0, 0, 1));
    box->SetArea(2, 1);
    box->SetRange(0, 1.5f);
    // The area of 2 by 1 reaches 1 to each side and 0.5 up and down; the samples lie 0.05 inside
    // and outside of these limits.
    ASSERT_TRUE(
        Sees({ { Vec3(0.95f, 0.45f, 2), Vec3(0.97f) }, { Vec3(1.05f, 0, 2), BLACK }, { Vec3(0, 0.55f, 2), BLACK } }));
    // The wall is 1 away, just beyond this range.
    box->SetRange(0, 0.9f);
    ASSERT_TRUE(Sees({ { MIDDLE, BLACK } }));
}

TEST_F(Lights, ACameraWithoutLightingSeesAmbientLightAloneAndOneWithoutLampsTheProbesToo)
{
    // Each source has a channel of its own: blue is ambient light, red the lamp and green the
    // probe. A pixel's colour thus tells which of them took part, and the black decal tells
    // whether decals did.
    world->SetAmbientLight(BLUE);
    Keep(CreatePointLight(world, 100), Vec3(0, 0, 1))->SetColor(Opaque(RED));
    const auto probe = Keep(CreateProbe(world), MIDDLE);
    probe->SetScale(5);
    probe->SetMaps(MakeCube(BLACK), MakeCube(GREEN));
    const auto soot = CreateMaterial();
    soot->SetColor(Opaque(BLACK));
    Keep(CreateDecal(world), TOP_RIGHT)->SetMaterial(soot);

    const std::vector<Sample> lit = { { MIDDLE, Vec3(0.96f, 1, 1) }, { TOP_RIGHT, BLACK, 0.15f } };
    ASSERT_TRUE(Sees(lit));
    camera->SetLighting(false);
    ASSERT_TRUE(Sees({ { MIDDLE, BLUE }, { TOP_RIGHT, BLUE } }));
    camera->SetLighting(true);
    ASSERT_TRUE(Sees(lit));
    camera->SetRenderMode(RENDERMODE_PROBES);
    ASSERT_TRUE(Sees({ { MIDDLE, Vec3(0, 1, 1) }, { TOP_RIGHT, Vec3(0, 1, 1) } }));
}

TEST_F(Lights, EveryKindCastsASoftShadowAndLeavesNoStripesAtAGrazingAngle)
{
    const auto blocker = Keep(CreateBox(world, 0.3f), Vec3(0, 0, 1.85f));
    const std::shared_ptr<Light> lights[] = { CreateDirectionalLight(world), CreateSpotLight(world),
                                              CreateBoxLight(world), CreatePointLight(world) };
    std::static_pointer_cast<BoxLight>(lights[2])->SetArea(6, 6);
    for (const auto& light : lights)
    {
        light->SetHidden(true);
        light->SetRange(0.1f, 30);
        light->SetColor(3.0f);
        // Only 0.7 before the wall and 3 to the side, so the light meets the middle at about 13
        // degrees, where a shadow map easily shades its own surface in stripes.
        light->SetPosition(-3, 0, 1.3f);
        light->Point(MIDDLE);
        light->SetShadowmapSize(512);
    }
    for (const auto& light : lights)
    {
        SCOPED_TRACE(&light - lights);
        // The box touches the wall, as 1.85 + 0.15 = 2, and its side is at x = 0.15. The sample at
        // 0.195 is right beside it and would be lit if the shadow began at a distance from its
        // caster.
        const Vec3 behind(0.7f, 0, 2), foot(0.165f, 0, 2), beside(0.7f, 1, 2);
        ASSERT_TRUE(Sees({ { beside, BLACK } }));
        blocker->SetHidden(true);
        light->SetHidden(false);
        light->SetShadows(false);
        ASSERT_TRUE(Shows([&](const Picture&) { return GetColorAt(behind).x > 0.3f && GetColorAt(MIDDLE).x > 0.3f; }));
        // Taken with neither shadows nor blocker. The later picture with shadows on and the
        // blocker hidden must equal it, so whatever differs is shadow that the wall casts on
        // itself.
        const Picture plain = picture;

        light->SetShadows(true);
        blocker->SetHidden(false);
        ASSERT_TRUE(Sees({ { behind, BLACK }, { foot + Vec3(0.03f, 0, 0), BLACK } }));
        EXPECT_GT(GetColorAt(beside).x, 0.3f);
        picture.Save("shading-shadow-" + std::to_string(&light - lights));

        blocker->SetHidden(true);
        ASSERT_TRUE(ShowsAgain(plain));
        light->SetHidden(true);
    }
}

TEST_F(Lights, APointLightShadowsAllSixWallsOfARoomWhetherStaticOrNot)
{
    wall->SetHidden(true);
    const Vec3 directions[] = { { 1, 0, 0 }, { -1, 0, 0 }, { 0, 1, 0 }, { 0, -1, 0 }, { 0, 0, 1 }, { 0, 0, -1 } };
    const Vec3 aside(0.1f, 0.07f, -0.12f); // so that a face that is turned or mirrored shows
    for (const Vec3& direction : directions)
    {
        AddSquare(direction * 4, 8, paint)->AlignToVector(direction);
        Keep(CreateBox(world, 0.1f), direction + aside);
    }
    const auto lamp = Keep(CreatePointLight(world, 20), Vec3());
    // The second pass makes all kept things static, lamp and blockers included, so the same
    // shadows must then come from the static path.
    for (const bool fixed : { false, true })
    {
        if (fixed)
            for (const auto& entity : kept) entity->Staticize();
        for (const Vec3& direction : directions)
        {
            // Stretches the ray through the blocker until it reaches the wall 4 away. For +x the
            // ray is (1.1, 0.07, -0.12), and the factor 4 / 1.1 gives the point (4, 0.25, -0.44).
            const Vec3 ray = direction + aside, shadow = ray * (4 / ray.Dot(direction));
            // Beyond the blocker, which ends near 1.15, and looking outwards, so that the black
            // seen is the shadow and not the box.
            camera->SetPosition(direction * 2);
            camera->AlignToVector(direction);
            ASSERT_TRUE(
                Shows([&](const Picture& shown) { return GetColorAt(shadow) == BLACK && shown.Center().x > 0.7f; }));
        }
    }
}

/// It must not lie in the shadow that it has just cast from where it was.
TEST_F(Lights, AFloorThatSinksStaysLit)
{
    constexpr int SIZE = 64;
    constexpr float STEP = 0.05f;
    constexpr size_t FIRST = 15, FRAMES = 50; // some are drawn before a list names what moves
    wall->SetHidden(true);
    camera->SetPosition(0, 12, -20);
    camera->SetRotation(40, 0, 0); // through several of the sun's cascades
    const auto lift = CreateBox(world, SIZE, 1, SIZE), sea = CreatePlane(world, SIZE, SIZE);
    const auto pit = CreateTerrain(world, SIZE, SIZE);
    pit->SetShadows(true);
    const Dancer stage(world); // again and again its bone goes from 1 to 2 along x
    const auto skin = stage.model->GetMesh(0);
    skin->SetSkinned(true);
    for (Vertex& vertex : skin->vertices.Edit()) vertex.boneweights[0] = 1;
    stage.model->SetPosition(0, 8, 0);
    stage.model->SetRotation(0, 0, -90);
    stage.model->SetScale(8, SIZE, SIZE);
    stage.model->Animate(u"sway", 1, 0);
    const auto flood = [&](float y)
    {
        const auto mesh = sea->GetMesh(0);
        // Sets y to the given height instead of adding to it, so calls do not add up. The bounds
        // of both the mesh and the model are renewed after the vertices have moved.
        for (int v = 0; v < mesh->CountVertices(); v++)
            mesh->SetVertexPosition(v, mesh->GetVertexPosition(v) * Vec3(1, 0, 1) + Vec3(0, y, 0));
        mesh->UpdateBounds();
        sea->UpdateBounds();
    };
    const auto dig = [&](float y)
    {
        for (int i = 0; i < SIZE * SIZE; i++) pit->SetHeight(i % SIZE, i / SIZE, y);
    };
    // Four ways for a surface to sink: by its transform, its vertices, its terrain heights, or a
    // bone. The last needs no step, because the animation moves it.
    const std::tuple<const char*, std::shared_ptr<Entity>, std::function<void(float)>> floors[] = {
        { "lift", lift, [&](float y) { lift->SetPosition(0, y, 0); } },
        { "sea", sea, flood },
        { "pit", pit, dig },
        { "stage", stage.model, [](float) {} },
    };
    for (const auto& [name, floor, sink] : floors) floor->SetHidden(true);
    const auto islit = [](const Picture& shown)
    {
        // Goes down the middle column from y = 110 to 230 in steps of 10 and reaches 240 only if
        // all of these pixels are lit.
        int y = 110;
        while (y < 240 && shown.At(160, y).x > 0.3f) y += 10;
        return y == 240;
    };

    const auto sun = CreateDirectionalLight(world);
    const auto lamp = CreatePointLight(world);
    const auto spot = CreateSpotLight(world);
    for (const auto& light : std::vector<std::shared_ptr<Light>>{ sun, lamp, spot })
    {
        Keep(light, Vec3(0, 30, 0))->SetRotation(light == sun ? 60 : 90, 0, 0);
        if (light != sun) light->SetRange(0.1f, 100);
        for (const auto& [name, floor, sink] : floors)
        {
            SCOPED_TRACE(testing::Message() << name << " under a light of type " << light->GetType());
            sink(0);
            floor->SetHidden(false);
            ASSERT_TRUE(Shows(islit));
            size_t count = 0, dark = 0;
            // All captures are ordered beforehand; isdone() then collects them as they arrive and
            // lowers the floor by the number received.
            for (size_t i = 0; i < FRAMES; i++) framebuffer->Capture();
            const auto isdone = [&]
            {
                sink(-STEP * static_cast<float>(count)); // no deeper on a slow machine
                for (const auto& frame : framebuffer->GetCaptures())
                    if (++count > FIRST) dark += !islit(Picture(frame));
                return count >= FRAMES;
            };
            ASSERT_TRUE(RunUntil(isdone));
            EXPECT_EQ(dark, 0u);
            floor->SetHidden(true);
        }
        light->SetHidden(true);
    }
}

/// While all rests, no list names what casts a shadow.
TEST_F(Lights, AWallThatHasRestedIsLitInEachFrameWhenItMoves)
{
    wall->SetHidden(true);
    world->RecordStats(true);
    const auto door = Keep(CreateBox(world, 20, 20, 0.2f), Vec3(0, 0, 10));
    for (const LightType type : { LIGHT_DIRECTIONAL, LIGHT_POINT, LIGHT_SPOT, LIGHT_BOX })
    {
        SCOPED_TRACE(type);
        const auto light = CreateLight(world, type);
        light->SetRange(0.1f, 30);
        if (type == LIGHT_BOX) std::static_pointer_cast<BoxLight>(light)->SetArea(6, 6);
        const auto islit = [](const Picture& shown) { return shown.Center().x > 0.5f; };
        // The sun still counts one shadow when nothing moves, the other types none.
        const auto isresting = [&] { return world->renderstats.shadows == (type == LIGHT_DIRECTIONAL ? 1 : 0); };
        ASSERT_TRUE(Shows(islit));
        for (int hop = 0; hop < 4; hop++)
        {
            ASSERT_TRUE(RunUntil(isresting));
            // As far as the door is thick: its new front, at 10.1, is where its back was, so the
            // whole door now lies in the shadow that it cast before the move.
            door->Move(0, 0, 0.2f);
            bool listed = false;
            // The statistics may still say that all rests in the first frames after the move. The
            // watch therefore ends only when they have reported work and then rest again.
            const auto frames = Watch([&](const Picture&) { return (listed |= !isresting()) && isresting(); });
            EXPECT_TRUE(std::ranges::all_of(frames, islit)) << "hop " << hop;
        }
        light->SetHidden(true);
        ASSERT_TRUE(Shows([&](const Picture& shown) { return !islit(shown); }));
    }
}

TEST_F(Lights, AnAlphaMaskLetsTheSunThroughAndAMaterialMayCastNoShadow)
{
    Keep(CreateDirectionalLight(world), Vec3());
    const auto leaf = CreateMaterial();
    leaf->SetTexture(MakeQuarters(), SLOT_OPACITY);
    leaf->SetAlphaMask(true);
    AddSquare(Vec3(0, 0, -1), 4, leaf);
    // The square hangs behind the camera, so only its shadow is seen. The red quarter blocks the
    // sun and the green one does not.
    ASSERT_TRUE(Sees({ { TOP_LEFT, BLACK }, { TOP_RIGHT, Vec3(0.97f) } }));
    leaf->SetShadow(false);
    ASSERT_TRUE(Sees({ { TOP_LEFT, Vec3(0.97f) } }));
}

TEST_F(Lights, TheSunsShadowReachesThroughAllCascadesAndFadesOutBeyond)
{
    wall->SetHidden(true);
    camera->SetPosition(0, 6, 0);
    camera->SetRotation(25, 0, 0);
    Keep(CreateDirectionalLight(world), Vec3())->SetRotation(90, 0, 0);
    Keep(CreateBox(world, 400, 1, 400), Vec3(0, -0.5f, 0));
    Keep(CreateBox(world, 8, 1, 400), Vec3(0, 30, 0));
    std::vector<Sample> samples;
    // Steps of a quarter unit under the roof, close enough for a gap where two cascades meet to
    // show.
    for (float z = 3; z < 30; z += 0.25f) samples.push_back({ Vec3(0, 0, z), BLACK });
    // This point is beside the roof, which ends at x = 4. Waiting for it to be lit first matters,
    // as the samples would also be black before the sun shines.
    ASSERT_TRUE(Shows([&](const Picture&) { return GetColorAt(Vec3(6, 0, 8)).x > 0.9f; }));
    ASSERT_TRUE(Sees(samples));
    // The roof reaches to z = 200, so these points are under it too and are lit only because the
    // shadow has faded out.
    for (const float z : { 36, 50, 150 }) EXPECT_GT(GetColorAt(Vec3(0, 0, z)).x, 0.9f) << z;
    picture.Save("shading-cascades");
}

TEST_F(Lights, TheSunsShadowMovesOnWhereTheCameraWasNear)
{
    wall->SetHidden(true);
    Keep(CreateDirectionalLight(world), Vec3())->SetRotation(60, 0, 0);
    Keep(CreateBox(world, 100, 1, 100), Vec3(0, -0.5f, 0));
    const auto box = Keep(CreateBox(world), Vec3(1, 3, 4));
    // The sun falls at 60 degrees, so from a height of 3 the shadow moves on by 3 / tan 60 = 1.73,
    // from z = 4 to about 5.7.
    const auto isshaded = [&](float x) { return GetColorAt({ x, 0, 5.7f }) == BLACK; };
    camera->SetPosition(0, 2, 0);
    ASSERT_TRUE(Shows([&](const Picture&) { return isshaded(1) && !isshaded(-1); }));
    // The shadow must survive the change of view first, and then follow the box; a map kept from
    // the nearer view would leave it at x = 1.
    camera->SetPosition(0, 20, 4);
    camera->SetRotation(90, 0, 0);
    ASSERT_TRUE(Shows([&](const Picture&) { return isshaded(1) && !isshaded(-1); }));
    box->SetPosition(-1, 3, 4);
    ASSERT_TRUE(Shows([&](const Picture&) { return isshaded(-1) && !isshaded(1); }));
}

TEST_F(Lights, TheSunsShadowIsThereAtOnceWhenTheCameraCutsToWhatItSawFromAfar)
{
    wall->SetHidden(true);
    world->SetAmbientLight(0.2f, 0.2f, 0.2f);
    Keep(CreateDirectionalLight(world), Vec3())->SetRotation(90, 0, 0);
    camera->SetRotation(12.5f, 0, 0);
    const std::pair<float, Vec3> places[] = { { 0, RED }, { 80, GREEN } };
    for (const auto& [z, color] : places)
    {
        Keep(CreateBox(world, 6, 0.1f, 6), Vec3(0, 0, z))->SetColor(color.x, color.y, color.z);
        Keep(CreateBox(world, 3, 0.1f, 3), Vec3(0, 3, z));
    }
    for (int cut = 0; cut < 8; cut++)
    {
        const auto& [z, color] = places[cut % 2];
        // Nine units back and 2 up, a pitch of 12.5 degrees meets the middle of the plate, since 9
        // * tan 12.5 = 2.
        camera->SetPosition(0, 2, z - 9);
        const Vec3 shaded = Encode(color * 0.2f);
        // All frames after the cut are looked at. Ambient light alone gives a dark red or green,
        // while sunlight on the plate would bring the length to about 1, above the limit.
        for (const Picture& frame : Watch([&](const Picture& last) { return IsNear(last.Center(), shaded); }))
            EXPECT_LT(frame.Center().Length(), 0.8f) << "cut " << cut;
    }
}

TEST_F(Lights, ASunlitWallIsLitDownToTheGround)
{
    wall->SetHidden(true);
    camera->SetPosition(0, 2, 0);
    const auto sun = Keep(CreateDirectionalLight(world), Vec3());
    // Coarse texels, so that a shadow leaking up from the ground would cover a visible strip at
    // the foot of the wall.
    sun->SetShadowmapSize(64);
    Keep(CreateBox(world, 100, 1, 100), Vec3(0, -0.5f, 0));
    Keep(CreateBox(world, 100, 4, 1), Vec3(0, 2, 12.5f));
    Keep(CreateBox(world, 1, 8, 1), Vec3(-8, 4, 9)); // its shadow tells that there are any
    for (const float height : { 20, 45 })
    {
        sun->SetRotation(height, 30, 0);
        // The post is 3 before the wall, and the sun is turned by 30 degrees, so its shadow lands
        // 3 * tan 30 = 1.73 further along x: from -8 to about -6.3.
        const Vec3 shaded(-6.3f, height / 20, 12), lit(5, 2, 12);
        ASSERT_TRUE(Shows([&](const Picture&) { return GetColorAt(shaded) == BLACK && GetColorAt(lit).x > 0.5f; }));
        for (float x = 0; x < 10; x += 0.1f)
            ASSERT_TRUE(IsNear(GetColorAt({ x, 0.15f, 12 }), GetColorAt(lit), 0.02f)) << height << ", " << x;
    }
    picture.Save("shading-foot");
}

TEST_F(Lights, TheSunsShadowHasNoGapsInANarrowViewOrAWideViewport)
{
    wall->SetHidden(true);
    Keep(CreateDirectionalLight(world), Vec3())->SetRotation(90, 0, 0);
    Keep(CreateBox(world, 400, 1, 60), Vec3(0, 30, 0)); // a roof up to z = 30
    const auto floor = Keep(CreateBox(world, 400, 1, 60), Vec3());
    // The sky gets a new colour for each view, so an earlier picture cannot pass. Neither blue nor
    // green has any red, so red can come only from a lit floor.
    const auto isshaded = [&](const Vec3& sky)
    {
        camera->SetClearColor(Opaque(sky));
        const auto islit = [](const Vec3& color) { return color.x > 0.03f; };
        return Shows([&](const Picture& shown) { return IsNear(shown.At(160, 0), sky) && shown.Count(islit) == 0; });
    };

    for (const auto& [fov, sky] : { std::pair(30.0f, BLUE), std::pair(2.0f, GREEN) })
    {
        // Puts the top of the floor 0.09 below the camera at 30 degrees and 0.1 below it at 2, low
        // enough for even the narrow view to see the floor before it ends at z = 30.
        floor->SetPosition(0, -0.5f - fov * (fov > 10 ? 0.003f : 0.05f), 0);
        camera->SetFov(fov);
        EXPECT_TRUE(isshaded(sky)) << fov;
    }
    floor->SetPosition(0, -2, 0);
    camera->SetFov(50);
    camera->SetViewport(0, 0, 320, 60);
    EXPECT_TRUE(isshaded(BLUE));
}

TEST_F(Lights, TheSunShinesAndCastsShadowsWhereverAnOrthographicCameraStands)
{
    camera->SetProjectionMode(PROJECTION_ORTHOGRAPHIC);
    camera->SetZoom(20);
    camera->SetRange(-200, 200);
    Keep(CreateDirectionalLight(world), Vec3())->SetRotation(0, 45, 0);
    Keep(CreateBox(world), Vec3(-1, 0, 0));
    for (const float z : { -100, 0, 22 }) // the last sees all behind it
    {
        camera->SetPosition(0, 0, z);
        for (int i = 0; i < 5; ++i) Capture(); // the last place shows for a frame or two
        EXPECT_TRUE(Shows(
            [&](const Picture&) {
                // At 45 degrees the shadow of the box at x = -1 moves 2 to the side on its way to
                // the wall, to x = 1; half of it is 0.5 high, so 1.5 is free.
                return GetColorAt({ 1, 1.5f, 2 }).x > 0.7f && GetColorAt({ 1, 0, 2 }) == BLACK;
            }))
            << z;
    }
}

/// As at the bevelled edge of a brush, whose normals lean away from its faces.
TEST_F(Lights, ASoftEdgeThatFacesTheLightHasNoStripes)
{
    const Vec3 edge = Vec3(-1, 0, -1).Normalize();
    const auto mesh = wall->GetMesh(0);
    for (int i = 0; i < mesh->CountVertices(); i++) mesh->SetVertexNormal(i, edge);
    const std::shared_ptr<Light> lights[] = { CreateDirectionalLight(world), CreateSpotLight(world) };
    for (const auto& light : lights) light->SetHidden(true);
    for (const auto& light : lights)
    {
        ASSERT_TRUE(Sees({ { MIDDLE, BLACK } }));
        light->SetRange(0.1f, 30);
        // The light comes straight along the bent normals but meets the wall's real face at 45
        // degrees. A shadow offset that trusts the normals alone would be too small for that
        // slope.
        light->SetPosition(MIDDLE + edge * 5);
        light->Point(MIDDLE);
        light->SetHidden(false);
        light->SetShadows(false);
        ASSERT_TRUE(Shows([&](const Picture& shown) { return shown.Center().x > 0.7f; }));
        const Picture plain = picture;

        const auto blocker = Keep(CreateBox(world, 0.3f), MIDDLE + edge);
        light->SetShadows(true);
        ASSERT_TRUE(Sees({ { MIDDLE, BLACK } }));
        blocker->SetHidden(true);
        EXPECT_TRUE(ShowsAgain(plain)) << (light == lights[0] ? "sun" : "spot");
        light->SetHidden(true);
    }
}

TEST_F(Lights, ASurfaceThatFacesALampFromTheRimOfItsMapHasNoStripes)
{
    const auto spot = CreateSpotLight(world);
    spot->SetConeAngles(80, 79);
    spot->SetRotation(0, 60, 0);
    wall->SetPosition(0, 0, 1.5f);
    // Turns the wall so that the way from the point light to it is about (0.58, 0.57, 0.58), the
    // corner where three faces of a cube map meet. The spot gets a straight wall, which is 60
    // degrees off its axis in a cone of 80.
    wall->SetRotation(-35, 45, 0);
    const auto soot = Keep(CreateBox(world, 0.3f), Vec3());
    for (const std::shared_ptr<Light>& lamp : { std::shared_ptr<Light>(CreatePointLight(world)), { spot } })
    {
        const bool round = lamp != spot;
        spot->SetHidden(round);
        lamp->SetRange(0.1f, 30);
        lamp->SetShadowmapSize(round ? 64 : 256);
        lamp->SetShadows(false);
        lamp->SetColor(round ? 1 : 0, 0, round ? 0 : 1);
        if (!round) wall->SetRotation(0, 0, 0);
        // One unit before the wall along its own axis, so the light meets it head-on; the blocker
        // goes halfway between them.
        lamp->SetPosition(wall->GetPosition() - wall->matrix.k.xyz().Normalize());
        soot->SetPosition(wall->GetPosition() - wall->matrix.k.xyz().Normalize() * 0.5f);
        soot->SetHidden(true);
        // Red or blue tells which lamp is shining, so the picture of the first cannot serve as the
        // reference for the second.
        ASSERT_TRUE(Shows([&](const Picture& shown) { return IsNear(shown.Center(), round ? RED : BLUE, 0.3f); }));
        const Picture plain = picture;

        lamp->SetShadows(true);
        soot->SetHidden(false);
        // The box's near side is 0.35 from the lamp, so its shadow on a straight wall reaches 0.15
        // / 0.35 = 0.43 from the middle. The sample at 0.35 is inside it.
        ASSERT_TRUE(Sees({ { wall->GetPosition() + wall->matrix.j.xyz().Normalize() * 0.35f, BLACK } }));
        soot->SetHidden(true);
        EXPECT_TRUE(ShowsAgain(plain)) << (round ? "point" : "spot");
        lamp->SetHidden(true);
    }
}

TEST_F(Lights, ASlantedLightShinesAlongItsOwnAxisAndShadowsWhatItShinesOn)
{
    // The same lights, once below a parent that slants them.
    wall->SetScale(3);
    const auto blocker = Keep(CreateBox(world, 0.3f), Vec3(0, 0, 1.4f));
    const auto parent = Keep(CreateModel(world), Vec3());
    parent->SetScale(1, 0.5f, 3);
    const auto make = [&](int kind) -> std::shared_ptr<Light>
    {
        if (kind == 1) return CreateDirectionalLight(world);
        const auto spot = CreateSpotLight(world);
        spot->SetRange(0.1f, 20);
        spot->SetConeAngles(25, 20);
        return spot;
    };
    for (int kind = 0; kind < 2; kind++)
    {
        const auto slanted = make(kind), upright = make(kind);
        slanted->SetParent(parent, false);
        slanted->SetRotation(40, 60, 20);
        // The parent's uneven scale bends the light's axes, so its true direction is read from the
        // matrix instead of from the angles. The upright light is then aligned to it.
        const Vec3 forward = slanted->matrix.k.xyz().Normalize();
        slanted->SetPosition(blocker->GetPosition() - forward * 2, true);
        upright->SetPosition(blocker->GetPosition() - forward * 2);
        upright->AlignToVector(forward, 2);
        slanted->SetHidden(true);
        const auto count = [&](bool lit)
        { return picture.Count([&](const Vec3& color) { return (color.x > 0.1f) == lit; }); };
        // The reference must contain both light and shadow; a picture that is all lit or all dark
        // would prove nothing in the comparison.
        ASSERT_TRUE(Shows([&](const Picture&) { return count(true) > 2000 && count(false) > 50; }));
        const Picture expected = picture;
        upright->SetHidden(true);
        ASSERT_TRUE(Shows([&](const Picture&) { return count(true) == 0; }));
        slanted->SetHidden(false);
        // The two lights may be turned differently about their common axis, so up to 100 pixels at
        // the edges may differ.
        EXPECT_TRUE(ShowsAgain(expected, 100)) << kind;
        picture.Save("shading-slanted-light-" + std::to_string(kind));
        slanted->SetHidden(true);
        ASSERT_TRUE(Shows([&](const Picture&) { return count(true) == 0; }));
    }
}

TEST_F(Lights, AShadowComesAndGoesWithWhatCastsIt)
{
    // A lamp that moves, then one that keeps its static shadows.
    const auto lamp = Keep(CreatePointLight(world, 100), Vec3(-2, 0, 0));
    const auto group = Keep(CreateModel(world), Vec3());
    const auto elsewhere = Keep(CreateModel(world), Vec3(0, 5, 0));
    std::vector<Vec4> texels(16); // holes but for the two columns in the middle
    // The shadow is judged at the middle of the square, where u = 0.5 is solid. An offset of 0.5,
    // or a scale of 2, moves it to u = 1, between two holes.
    for (int i = 0; i < 16; i++)
        if (i % 4 == 1 || i % 4 == 2) texels[i] = Opaque(WHITE);
    const auto strip = CreateMaterial();
    strip->SetTexture(MakeTexture(texels));
    strip->SetAlphaMask(true);
    const auto blocker = AddSquare(Vec3(-0.5f, 0, 1), 0.5f, strip);
    blocker->SetParent(group);
    blocker->Staticize();
    // Each step acts on what the earlier ones left, so the order matters. The blocker is 1.12 from
    // the camera: a view range of 1 drops it and 1.5 shows it, until the camera steps back and the
    // distance becomes 2.06. The last step restores the first state, with which the second pass
    // starts.
    const std::pair<std::function<void()>, bool> steps[] = {
        { [] {}, true },
        { [&] { blocker->SetHidden(true); }, false },
        { [&] { blocker->SetHidden(false); }, true },
        { [&] { blocker->SetShadows(false); }, false },
        { [&] { blocker->SetShadows(true); }, true },
        { [&] { blocker->SetRenderLayers(0); }, false },
        { [&] { blocker->SetRenderLayers(1); }, true },
        { [&] { group->SetHidden(true); }, false },
        { [&] { group->SetHidden(false); }, true },
        { [&] { blocker->SetParent(elsewhere, false); }, false },
        { [&] { blocker->SetParent(group, false); }, true },
        { [&] { blocker->SetColor(1, 1, 1, 0); }, false },
        { [&] { blocker->SetColor(1, 1, 1, 1); }, true },
        { [&] { blocker->SetTextureOffset(Vec2(0.5f, 0)); }, false },
        { [&] { blocker->SetTextureOffset(Vec2()); }, true },
        { [&] { blocker->SetTextureScale(Vec2(2, 1)); }, false },
        { [&] { blocker->SetTextureScale(Vec2(1, 1)); }, true },
        { [&] { blocker->SetViewRange(1); }, false },
        { [&] { blocker->SetViewRange(1.5f); }, true },
        { [&] { camera->SetPosition(0, 0, -1); }, false },
        { [&] { camera->SetPosition(0, 0, 0); }, true },
    };
    for (const bool isstatic : { false, true })
    {
        if (isstatic) lamp->Staticize();
        for (const auto& step : steps)
        {
            step.first();
            const auto isright = [&](const Picture&) {
                // The lamp at x = -2 throws the shadow from (-0.5, 0, 1) to (1, 0, 2). The lit
                // corner proves that darkness there does not come from a missing lamp.
                return GetColorAt(TOP_LEFT).x > 0.5f && (GetColorAt({ 1, 0, 2 }) == BLACK) == step.second;
            };
            ASSERT_TRUE(Shows(isright)) << "step " << &step - steps << (isstatic ? " of a static lamp" : "");
        }
    }
}

TEST_F(Lights, AStaticLampThatChangesKeepsNoneOfItsOldShadows)
{
    const auto group = Keep(CreateModel(world), Vec3(2, 0, 0));
    const auto mover = AddSquare(Vec3(0, 1.2f, 1.5f), 0.1f, CreateMaterial());
    AddSquare(Vec3(-1, 0.3f, 1), 0.1f, CreateMaterial())->Staticize();
    wall->Staticize();
    for (const LightType type : { LIGHT_SPOT, LIGHT_POINT })
    {
        const auto lamp = Keep(CreateLight(world, type), Vec3(-1, 0, 0));
        lamp->SetFalloff(LIGHTFALLOFF_LINEAR);
        lamp->SetRange(0.5f, 100);
        lamp->Staticize();
        // The static square at a height of 0.3 is halfway to the wall, so its shadow lies at 0.6.
        // The two points below it must be lit.
        const auto shines = [&](float x, bool shadow)
        {
            return Shows(
                [&](const Picture&)
                {
                    return GetColorAt({ x, -0.3f, 2 }).x > 0.2f && GetColorAt({ x, 0.1f, 2 }).x > 0.2f &&
                           (GetColorAt({ x, 0.6f, 2 }) == BLACK) == shadow;
                });
        };
        ASSERT_TRUE(shines(-1, true));
        for (const float range : { 4, 50, 3, 100 })
        {
            // The moving square keeps the lamp's map in work until the range changes, then all
            // rests. Its own shadow falls at y = 1.6, clear of the points that are judged.
            for (int frame = 0; frame < 10; frame++) mover->Move(0.01f, 0, 0), Capture();
            lamp->SetRange(0.5f, range);
            for (int frame = 0; frame < 10; frame++) Capture();
            ASSERT_TRUE(shines(-1, true)) << type << " with the range " << range;
        }
        // Keeps the local position, so the group's x = 2 takes the lamp from -1 to 1, where no
        // static square shades the points; an old map would still darken one.
        lamp->SetParent(group, false);
        EXPECT_TRUE(shines(1, false)) << type;
        lamp->SetHidden(true);
    }
}

TEST_F(Lights, AFigureWhoseShadowAloneIsSeenIsAnimated)
{
    const Dancer dancer(world);
    dancer.model->SetScale(0.3f);
    // Behind the camera but before the lamp: the figure is out of view and its shadow covers the
    // middle.
    dancer.model->SetPosition(0, 0, -1);
    Keep(CreatePointLight(world, 100), Vec3(0, 0, -3));
    ASSERT_TRUE(Shows([&](const Picture& shown) { return shown.Center() == BLACK && GetColorAt(TOP_LEFT).x > 0.5f; }));
    // Lets the first frames pass before the animation starts, so that the movement cannot be owed
    // to them.
    for (int n = 0; n < 20; n++) Capture();
    dancer.model->Animate(0, 1, 0);
    EXPECT_TRUE(RunUntil([&] { return dancer.HasMoved(); }));
}

TEST_F(Lights, LampsWithMapsOfSeveralSizesLeaveNoSpecksOnAnEmptyFloor)
{
    wall->SetHidden(true);
    Keep(CreatePlane(world, 40, 40, 40, 40), Vec3());
    std::mt19937 random(12);
    const auto between = [&](float least, float most)
    { return std::uniform_real_distribution<float>(least, most)(random); };
    std::vector<std::shared_ptr<Light>> lamps;
    for (int i = 0; i < 12; i++)
    {
        lamps.push_back(CreatePointLight(world, between(4, 10)));
        Keep(lamps.back(), Vec3(between(-8, 8), between(1, 4), between(-8, 8)))->SetColor(0.4f);
        // Alternates the sizes among the twelve lamps, so that maps of both kinds are in use at
        // once.
        lamps.back()->SetShadowmapSize(i % 2 == 0 ? 64 : 128);
    }
    for (int view = 0; view < 2; view++)
    {
        camera->SetPosition(between(-5, 5), between(1, 6), between(-12, -2));
        camera->SetRotation(between(15, 55), between(-20, 20), 0);
        for (const auto& lamp : lamps) lamp->SetShadows(false);
        // No single pixel tells when the change of all twelve lamps has arrived, so a fixed number
        // of frames goes by before the picture is copied.
        for (int n = 0; n < 20; n++) Capture();
        const Picture plain = picture;
        for (const auto& lamp : lamps) lamp->SetShadows(true);
        for (int n = 0; n < 20; n++) Capture();
        EXPECT_TRUE(ShowsAgain(plain)) << view;
    }
}

TEST_F(Lights, ALampsShadowFollowsTheMaterialsThatCastIt)
{
    const auto lamp = Keep(CreatePointLight(world, 100), Vec3(-2, 0, 0));
    auto material = CreateMaterial();
    const auto square = AddSquare(Vec3(-0.5f, 0, 1), 0.5f, material);
    // Moves the square 0.6 towards the camera, to z = 0.4, but only while it is tessellated. From
    // there its shadow leaves the point that is judged, so no shadow at that point means that
    // displacement is at work.
    const auto lift = [&]
    {
        material->SetTexture(MakeTexture({ Opaque(WHITE) }), SLOT_DISPLACEMENT);
        material->SetTessellation(true);
        material->SetDisplacement(0.6f, 0);
    };
    const auto mask = MakeTexture({ Vec4() });
    const auto fill = [&](float alpha)
    {
        const auto texel = CreatePixmap(1, 1);
        texel->WritePixel(0, 0, Vec4(1, 1, 1, alpha));
        mask->SetPixels(texel);
    };
    // The steps share `material` by reference, and the first one replaces it, so the static pass
    // does not inherit the displaced one. Alpha works as a product: 0.1 is cut off until the
    // cutoff drops to 0.05, the empty mask makes it 0, and a filled mask brings 0.1 back. Once the
    // camera's own value is NAN, the world's tessellation decides.
    const std::pair<std::function<void()>, bool> steps[] = {
        { [&] { square->SetMaterial(material = CreateMaterial()), world->SetTessellation(0); }, true },
        { [&] { material->SetShadow(false); }, false },
        { [&] { material->SetShadow(true); }, true },
        { [&] { material->SetTransparent(true); }, false },
        { [&] { material->SetTransparent(false), material->SetAlphaMask(true); }, true },
        { [&] { material->SetColor(1, 1, 1, 0.1f); }, false },
        { [&] { material->SetAlphaCutoff(0.05f); }, true },
        { [&] { material->SetTexture(mask); }, false },
        { [&] { fill(1); }, true },
        { [&] { fill(0); }, false },
        { [&] { material->SetAlphaMask(false), lift(); }, true },
        { [&] { camera->SetTessellation(1); }, false },
        { [&] { material->SetDisplacement(0, 0); }, true },
        { [&] { camera->SetTessellation(NAN), lift(); }, true },
        { [&] { world->SetTessellation(1); }, false },
    };
    for (const bool isstatic : { false, true })
    {
        if (isstatic) lamp->Staticize(), square->Staticize();
        for (const auto& step : steps)
        {
            step.first();
            const auto isright = [&](const Picture&) {
                return GetColorAt(TOP_LEFT).x > 0.5f && (GetColorAt({ 1, 0, 2 }) == BLACK) == step.second;
            };
            ASSERT_TRUE(Shows(isright)) << "step " << &step - steps << (isstatic ? " of a static lamp" : "");
        }
    }
}

TEST_F(Lights, APointLightsShadowHasNoSeamsBetweenItsFaces)
{
    // The wall lies on five faces, behind a blocker that leaves no way round.
    wall->SetScale(2);
    const auto lamp = Keep(CreatePointLight(world, 20), Vec3(0, 0, 1));
    // The blocker's near side is just 0.075 away, so the range has to begin closer than that.
    lamp->SetRange(0.01f, 20);
    lamp->SetShadowmapSize(64);
    lamp->SetShadows(false);
    ASSERT_TRUE(Shows([](const Picture& shown) { return shown.At(0, 0).x > 0.2f; }));
    const Picture plain = picture;

    lamp->SetShadows(true);
    // Reaches 0.5 to each side at a distance of 0.085, so on the wall, 1 away, its shadow extends
    // almost 6 from the middle, across the borders of the lamp's faces.
    const auto blocker = Keep(CreateBox(world, 1, 1, 0.01f), Vec3(0, 0, 1.08f));
    const auto soot = CreateMaterial();
    soot->SetColor(Opaque(BLACK));
    // The blocker is itself in the picture and faces the lamp, so it must reflect nothing, or its
    // own pixels would count as light through a seam.
    soot->SetDirectional(false);
    blocker->SetMaterial(soot);
    const auto islit = [](const Vec3& color) { return color != BLACK; };
    ASSERT_TRUE(Shows([&](const Picture& shown) { return shown.Count(islit) == 0; }));
    blocker->SetHidden(true);
    ASSERT_TRUE(ShowsAgain(plain));
}

TEST_F(Lights, ALampsShadowIsAsCleanFarFromTheOrigin)
{
    // At 10000 neighbouring floats are about 0.001 apart, so positions computed in world space are
    // already coarse for a shadow's depth test.
    const Vec3 place(10000, 1000, -10000);
    camera->SetPosition(place);
    wall->SetPosition(place + Vec3(0, 0, 2));
    // Halfway between the lamps' place and the middle of the wall, and high enough above the
    // camera to stay out of view.
    const auto soot = Keep(CreateBox(world, 0.3f), place + Vec3(0, 1.5f, 0));
    const std::shared_ptr<Light> lamps[] = { CreatePointLight(world), CreateSpotLight(world) };
    for (const auto& lamp : lamps) lamp->SetHidden(true);
    const auto isdark = [](const Picture& shown) { return shown.Center() == BLACK; };
    for (const auto& lamp : lamps)
    {
        Keep(lamp, place + Vec3(0, 3, -2))->Point(wall);
        lamp->SetHidden(false);
        lamp->SetRange(0.1f, 30);
        lamp->SetColor(10);
        lamp->SetShadows(false);
        ASSERT_TRUE(Shows([](const Picture& shown) { return shown.Center().x > 0.1f; }));
        const Picture plain = picture;

        lamp->SetShadows(true);
        soot->SetHidden(false);
        ASSERT_TRUE(Shows(isdark));
        soot->SetHidden(true);
        EXPECT_TRUE(ShowsAgain(plain));
        lamp->SetHidden(true);
        ASSERT_TRUE(Shows(isdark));
    }
}

TEST_F(Lights, AShrunkenSpotLightShinesFromOutsideTheView)
{
    const Vec3 source(0, 0, -3);
    const auto spot = Keep(CreateSpotLight(world), source);
    spot->SetScale(0.01f);
    // The lamp is 5 from the wall, so a reach or a culling volume that shrank with the scale would
    // leave the wall black.
    ASSERT_TRUE(Sees({ Lit(MIDDLE, source, 0.5f) }));
}

TEST_F(Lights, ALightThatIsNotANumberSpoilsNothingElse)
{
    world->SetAmbientLight(BLUE);
    const auto lamp = Keep(CreatePointLight(world, 100), Vec3(0, 0, 1));
    lamp->SetColor(Opaque(RED));
    ASSERT_TRUE(Sees({ { MIDDLE, Vec3(0.96f, 0, 1) } }));
    lamp->SetScale(0);
    // The red channel is no number and must count as nothing, while green still arrives and the
    // ambient blue stays whole. With a scale of 0 the lamp's matrix has no inverse either.
    lamp->SetColor(NAN, 1, 0, 1);
    ASSERT_TRUE(Sees({ { MIDDLE, Vec3(0, 0.96f, 1) } }));
}

}
