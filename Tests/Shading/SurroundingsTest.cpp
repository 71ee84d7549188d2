/*
 * Checks the light that comes from the surroundings instead of from lamps: sky and light maps,
 * probes, decals, fog, reflections and refraction. Most checks go through Sees, which compares
 * points of the world with linear light worked out by hand. Such a point merely names a place on
 * the screen, so a reflection is looked up at its mirror image beneath the floor. Where colours
 * are blended as they are stored, the expected result is blended first and then passed through
 * Decode.
 */
#include "Entities/Lights/Decal.h"
#include "Entities/Lights/Probe.h"
#include "Tests/Shading/Studio.h"

namespace Corvane::Shading
{

using Surroundings = Studio;

TEST_F(Surroundings, TheSkyTurnsWithTheCameraAndNeverMoves)
{
    const std::array<Vec3, 6> colors = { RED, GREEN, BLUE, YELLOW, WHITE, Vec3(0, 1, 1) };
    const Vec3 directions[] = { { 1, 0, 0 }, { -1, 0, 0 }, { 0, 1, 0 }, { 0, -1, 0 }, { 0, 0, 1 }, { 0, 0, -1 } };
    const auto sky = MakeCube(colors);
    const auto front = CreatePixmap(16, 16);
    front->Fill(Opaque(WHITE));
    // A black block of 4 x 4 in the first rows and columns of the +z face. The point at (-0.8,
    // 0.8) falls on texel (1 - 0.8) / 2 * 16 = 1.6 both ways, inside the block. A face that is
    // flipped or turned would show it in another corner.
    for (int i = 0; i < 16; i++) front->WritePixel(i % 4, i / 4, Opaque(BLACK));
    sky->SetPixels(front, 0, 4);
    world->SetEnvironmentMap(sky, ENVIRONMENTMAP_BACKGROUND);
    wall->SetScale(0.1f);
    // The small wall in the middle stays black, since a map for the background alone gives no
    // light.
    ASSERT_TRUE(Sees({ { MIDDLE, BLACK }, { Vec3(-0.8f, 0.8f, 1), BLACK }, { Vec3(0.8f, 0.8f, 1), WHITE } }));

    // Far from the origin, so that a sky with a place in the world would be seen off centre or not
    // at all. The points move along with the camera.
    const Vec3 place(300, -200, 100);
    camera->SetPosition(place);
    for (int face = 0; face < 6; face++)
    {
        camera->AlignToVector(directions[face]);
        ASSERT_TRUE(Sees({ { place + directions[face], colors[face] } }));
    }
    camera->SetSkybox(false);
    ASSERT_TRUE(ShowsColor(160, 120, BLACK));
}

TEST_F(Surroundings, MapsLightByTheNormalAndTheMirroredView)
{
    // The wall faces -z, so its normal must pick the last face, the only one that is not red.
    const std::array<Vec3, 6> faces = { RED, RED, RED, RED, RED, Vec3(0, 0.5f, 0) };
    world->SetEnvironmentMap(MakeCube(faces), ENVIRONMENTMAP_DIFFUSE);
    ASSERT_TRUE(Sees({ { MIDDLE, Decode(faces[5]) } }));
    // The same numbers in 16 bits count as linear light and are not decoded: 0.5 stays 0.5,
    // whereas the 8-bit map above gave about 0.22.
    world->SetEnvironmentMap(MakeCube(faces, TEXTURE_RGBA16), ENVIRONMENTMAP_DIFFUSE);
    ASSERT_TRUE(Sees({ { MIDDLE, faces[5] } }));

    paint->SetMetalness(1);
    paint->SetRoughness(0);
    // A metal has no diffuse part, and there is no specular map yet.
    ASSERT_TRUE(Sees({ { MIDDLE, BLACK } }));
    world->SetEnvironmentMap(MakeCube({ RED, BLUE, BLACK, BLACK, BLACK, GREEN }), ENVIRONMENTMAP_SPECULAR);
    world->SetIblIntensity(0.5f);
    // The wall must reach x = 2.5 for this. There the view (2.5, 0, 2) is mirrored to (2.5, 0,
    // -2), whose longest part is x, so the +x face answers. In the middle the ray goes straight
    // back to -z.
    wall->SetScale(2);
    ASSERT_TRUE(Sees({ { MIDDLE, GREEN / 2 }, { Vec3(2.5f, 0, 2), RED / 2 }, { Vec3(-2.5f, 0, 2), BLUE / 2 } }));
}

TEST_F(Surroundings, AProbeReplacesTheWorldsMapsInsideItsBox)
{
    world->SetEnvironmentMap(MakeCube(BLUE), ENVIRONMENTMAP_DIFFUSE);
    const auto probe = Keep(CreateProbe(world), Vec3(0, 0, 1.5f));
    probe->SetScale(2, 2, 2);
    // A probe without maps leaves the world's light as it is.
    ASSERT_TRUE(Sees({ { MIDDLE, BLUE } }));

    probe->SetMaps(MakeCube({ RED, BLACK, BLACK, BLACK, BLACK, GREEN }), MakeCube(YELLOW));
    // The box spans x from -1 to 1 and now fades over a length of 1 from its -x side. At x = -0.5
    // the probe has half its weight, and yellow and blue mix to 0.5 in each channel.
    probe->SetFadeDistance(1, CUBEMAP_NEGATIVEX);
    ASSERT_TRUE(Sees(
        { { Vec3(0.9f, 0, 2), YELLOW, 0.15f }, { Vec3(-0.5f, 0, 2), Vec3(0.5f), 0.03f }, { Vec3(1.1f, 0, 2), BLUE } }));

    // The ray from here leaves towards -z, but meets the box's wall at +x.
    paint->SetMetalness(1);
    // From x = 0.9 the mirrored ray (0.9, 0, -2) reaches x = 1 at z = 1.78, long before the box's
    // end at z = 0.5, and so finds red. From x = 0.1 it arrives at z = 0.5 with x = 0.175 and
    // finds green.
    paint->SetRoughness(0);
    ASSERT_TRUE(Sees({ { Vec3(0.1f, 0, 2), GREEN }, { Vec3(0.9f, 0, 2), RED } }));
    camera->SetRenderMode(RENDERMODE_LIGHTS);
    ASSERT_TRUE(Sees({ { Vec3(0.1f, 0, 2), BLACK } }));
}

TEST_F(Surroundings, ADecalLiesUprightOnWhatSharesItsLayers)
{
    world->SetAmbientLight(WHITE);
    const auto poster = CreateMaterial();
    poster->SetTexture(MakeTexture({ Opaque(RED), Opaque(GREEN), Opaque(BLUE), Vec4(0, 0, 0, 0.6f) }));
    const auto decal = Keep(CreateDecal(world), MIDDLE);
    // With the scale of 2 in height the decal measures 3 x 3. It ends at x = 1.5, just short of
    // the point outside.
    decal->SetArea(3, 1.5f);
    decal->SetScale(1, 2, 1);
    decal->SetMaterial(poster);
    const Sample outside = { Vec3(1.6f, 1, 2), WHITE };
    // Black with an alpha of 0.6 leaves 0.4 of the white wall.
    ASSERT_TRUE(Sees({ { TOP_LEFT, RED }, { TOP_RIGHT, GREEN }, { BOTTOM_RIGHT, Vec3(0.4f) }, outside }));
    decal->SetColor(0.5f, 1, 1, 1);
    ASSERT_TRUE(Sees({ { TOP_LEFT, RED / 2 } }));

    // Layers are bits. The decal has no bit in common with 2 until it gets 3, which is 1 and 2
    // together.
    wall->SetDecalLayers(2);
    ASSERT_TRUE(Sees({ { TOP_LEFT, WHITE } }));
    decal->SetDecalLayers(3);
    ASSERT_TRUE(Sees({ { TOP_LEFT, RED / 2 } }));
    // Turned about, it must vanish. Both corners are looked at, as a mirrored picture would show
    // on the other side.
    decal->SetRotation(0, 180, 0);
    ASSERT_TRUE(Sees({ { TOP_LEFT, WHITE }, { TOP_RIGHT, WHITE } }));
}

TEST_F(Surroundings, TheSmallestProbeAndTheNewestDecalWinWhereSeveralOverlap)
{
    paint->SetMetalness(0);
    // The smallest probe is made first and the middle one last, so neither the oldest nor the
    // newest wins at both points. The small box ends at x = 1.5, which leaves the point beside it
    // to the larger two.
    for (const auto& [size, color] : { std::pair(3, GREEN), { 200, RED }, { 40, BLUE } })
    {
        const auto probe = Keep(CreateProbe(world), MIDDLE);
        probe->SetScale(size);
        probe->SetMaps(MakeCube(color), MakeCube(color));
    }
    const Vec3 beside(1.8f, 0, 2);
    ASSERT_TRUE(Sees({ { MIDDLE, GREEN }, { beside, BLUE } }));

    // Lets go of the probes, which would otherwise go on lighting the wall. The wall has an owner
    // of its own.
    kept.clear();
    world->SetAmbientLight(WHITE);
    for (const auto& [size, color] : { std::pair(200, RED), { 40, BLUE }, { 3, GREEN }, { 1, YELLOW } })
    {
        const auto decal = Keep(CreateDecal(world), MIDDLE);
        const auto poster = CreateMaterial();
        poster->SetColor(color.x, color.y, color.z);
        decal->SetArea(size, size);
        decal->SetMaterial(poster);
    }
    ASSERT_TRUE(Sees({ { MIDDLE, YELLOW }, { Vec3(1, 0, 2), GREEN }, { beside, BLUE } }));
}

TEST_F(Surroundings, FogGrowsWithTheDistanceAndCoversTheSkyNearTheHorizon)
{
    world->SetEnvironmentMap(MakeCube(BLUE), ENVIRONMENTMAP_BACKGROUND);
    wall->SetScale(0.2f);
    camera->SetFog(true);
    camera->SetFogColor(1, 0, 0, 0.8f);
    camera->SetFogRange(1, 3);
    camera->SetFogAngle(15, 35);
    // The wall is halfway between 1 and 3, so the fog covers 0.5 * 0.8 = 0.4 of it. The sky gets
    // the full 0.8 at a height of 8 degrees, half of it at 25, midway between 15 and 35, and none
    // at 39.
    ASSERT_TRUE(Sees({ { MIDDLE, Decode(RED * 0.4f) },
                       { Vec3(1, 0.2f, 1), Decode(Vec3(0.8f, 0, 0.2f)) },
                       { Vec3(0, std::tan(25 * 0.0174533f), 1), Decode(Vec3(0.4f, 0, 0.6f)) },
                       { Vec3(0, 0.8f, 1), BLUE } }));
    wall->SetFog(false);
    ASSERT_TRUE(Sees({ { MIDDLE, BLACK } }));
}

static std::shared_ptr<Material> CreateMirror()
{
    // Metal without roughness shows nothing but its reflection, so the tests below can compare
    // plain colours.
    const auto mirror = CreateMaterial();
    mirror->SetMetalness(1);
    mirror->SetRoughness(0);
    return mirror;
}

TEST_F(Surroundings, ASmoothFloorMirrorsWhatStandsOnIt)
{
    paint->SetTexture(MakeQuarters(), SLOT_EMISSION);
    wall->SetPosition(0, 0, 4);
    wall->SetScale(0.5f);
    world->SetEnvironmentMap(MakeCube(Vec3(0.5f)), ENVIRONMENTMAP_SPECULAR);
    const auto mirror = CreateMirror();
    AddSquare(Vec3(0, -1, 4), 16, mirror)->SetRotation(90, 0, 0);
    // The floor is at y = -1, so a height y appears mirrored at -2 - y: -1.5 shows the wall at
    // -0.5, its blue quarter, and -2.5 shows it at 0.5, in the green one. At x = 2.5 there is no
    // wall to hit, and the specular map remains.
    const Sample empty = { Vec3(2.5f, -1.5f, 4), Decode(Vec3(0.5f)) };
    ASSERT_TRUE(Sees({ { Vec3(-0.5f, -1.5f, 4), empty.light }, empty }));
    camera->SetSsr(true);
    ASSERT_TRUE(Sees({ { Vec3(-0.5f, -1.5f, 4), BLUE, 0.15f }, { Vec3(0.5f, -2.5f, 4), GREEN, 0.15f }, empty }));
    picture.Save("shading-mirror");

    // No ray steps over the wall's top.
    const auto iswhole = [&](const Picture&)
    {
        // These heights mirror 0.1 to 0.93 of the wall, nearly all of its upper half, in fine
        // steps.
        for (float y = -2.1f; y > -2.93f; y -= 0.01f)
            if (!IsNear(GetColorAt({ 0.5f, y, 4 }), GREEN, 0.3f)) return false;
        return true;
    };
    EXPECT_TRUE(Shows(iswhole));

    // The wall's lower edge is blurred. Were it brighter than the picture can show, it would glare there.
    mirror->SetRoughness(0.3f);
    std::vector<Vec3> mirrored;
    for (const float strength : { 1.0f, 50.0f })
    {
        wall->SetEmissionColor(strength, strength, strength);
        // The clear colour marks the pictures that have the new emission: waiting for it in the
        // corner keeps samples of the old strength out.
        camera->SetClearColor(0, 0, 1 / strength);
        ASSERT_TRUE(ShowsColor(5, 5, Vec3(0, 0, 1 / strength), 0.005f));
        for (int i = 0; i < 5; ++i) Capture(); // a reflection is a frame old
        for (float x = 0.6f; x < 1; x += 0.05f) mirrored.push_back(GetColorAt({ x, -2, 4 }));
    }
    // The first half was taken at a strength of 1 and the second at 50, in the same order of
    // places.
    for (size_t i = 0, half = mirrored.size() / 2; i < half; ++i)
        EXPECT_TRUE(IsNear(mirrored[i], mirrored[half + i], 0.03f)) << i;

    // Fog that hides the wall hides its reflection, though the floor lies before it.
    mirror->SetRoughness(0);
    camera->SetFog(true);
    camera->SetFogColor(1, 0, 1);
    // The wall at 4 is beyond the fog's end, while the two rays meet the floor at distances of
    // about 2.9 and 1.9, before the fog begins. The colour must therefore come from the length of
    // the whole path.
    camera->SetFogRange(3.5f, 3.9f);
    EXPECT_TRUE(Sees({ { Vec3(-0.5f, -1.5f, 4), Vec3(1, 0, 1) }, { Vec3(0.5f, -2.5f, 4), Vec3(1, 0, 1) } }));
}

TEST_F(Surroundings, ALakeMirrorsItsFarShore)
{
    paint->SetTexture(MakeQuarters(), SLOT_EMISSION);
    wall->SetPosition(0, 0, 400);
    wall->SetScale(50);
    camera->SetClearColor(0, 0, 1);
    camera->SetSsr(true);
    AddSquare(Vec3(0, -1, 500), 1000, CreateMirror())->SetRotation(90, 0, 0);
    // The wall now reaches from -100 to 100. Image heights of -10 and -90 belong to 8 and 88 on
    // it, but -120 to 118, above its top, and x = 150 lies beside it. Rays that miss give black,
    // not the blue of the background.
    EXPECT_TRUE(Sees({ { Vec3(-50, -10, 400), RED, 0.15f },
                       { Vec3(50, -90, 400), GREEN, 0.15f },
                       { Vec3(50, -120, 400), BLACK },
                       { Vec3(150, -50, 400), BLACK } }));
}

TEST_F(Surroundings, AMirrorIsWholeInAParallelViewAndThroughATelescope)
{
    paint->SetTexture(MakeQuarters(), SLOT_EMISSION);
    wall->SetPosition(0, 0, 4);
    wall->SetScale(0.5f);
    camera->SetSsr(true);
    AddSquare(Vec3(0, -1, 4), 16, CreateMirror())->SetRotation(90, 0, 0);
    // The parallel view has its camera on the floor itself, so it needs a negative near distance
    // to include what is behind it. The telescope looks along the same line from 60 further back.
    for (const auto& [mode, zoom, near, away] :
         { std::tuple(PROJECTION_ORTHOGRAPHIC, 50.0f, -50.0f, 0.0f), { PROJECTION_PERSPECTIVE, 19.0f, 1.0f, 60.0f } })
    {
        camera->SetProjectionMode(mode);
        camera->SetZoom(zoom);
        camera->SetRange(near, 100);
        camera->SetPosition(0, -1, 4);
        camera->SetRotation(30, 0, 0);
        camera->Move(0, 0, -away);
        // Mirrored, these are heights of -0.8, 0.2, 0.85 and 1.1. The last is just over the wall's
        // top.
        EXPECT_TRUE(Sees({ { Vec3(-0.5f, -1.2f, 4), BLUE, 0.15f },
                           { Vec3(-0.5f, -2.2f, 4), RED, 0.15f },
                           { Vec3(0.5f, -2.85f, 4), GREEN, 0.15f },
                           { Vec3(0.5f, -3.1f, 4), BLACK } }))
            << mode;
    }
}

TEST_F(Surroundings, AFloorMirrorsItsCeilingWithoutStripes)
{
    paint->SetTexture(MakeTexture({ Opaque(GREEN) }), SLOT_EMISSION);
    wall->SetHidden(true);
    AddSquare(Vec3(0, 1, 20), 40, paint)->SetRotation(-90, 0, 0);
    AddSquare(Vec3(0, -1, 20), 40, CreateMirror())->SetRotation(90, 0, 0);
    ASSERT_TRUE(Sees({ { Vec3(0, 1, 4), GREEN }, { Vec3(0, -1, 4), BLACK } }));
    camera->SetSsr(true);
    ASSERT_TRUE(Sees({ { Vec3(0, -1, 10), GREEN, 0.15f } }));
    for (int i = 0; i < 5; ++i) Capture(); // a reflection is a frame old
    // A ray that meets the floor at z reaches the ceiling at 3 * z, at most 21 here and well
    // within its 40. Steps of one percent move by about one row of pixels or less, so a narrow
    // stripe cannot slip between them.
    for (float z = 1.1f; z < 7; z *= 1.01f) EXPECT_TRUE(IsNear(GetColorAt({ 0, -1, z }), GREEN, 0.15f)) << z;
}

TEST_F(Surroundings, GlassShiftsWhatLiesBehindItAndNothingBeforeIt)
{
    world->SetAmbientLight(WHITE);
    paint->SetTexture(MakeQuarters());
    const auto glass = CreateMaterial();
    glass->SetColor(0, 0, 0, 0.05f);
    glass->SetTransparent(true);
    glass->SetThickness(0.5f);
    AddSquare(Vec3(0, 0, 1), 1, glass)->SetRotation(0, 30, 0);
    // Just left of the border between red and green, so a small shift to the right changes the
    // colour.
    const Vec3 left(-0.1f, 0.3f, 2);
    ASSERT_TRUE(Sees({ { left, Decode(RED * 0.95f) } }));
    camera->SetRefraction(true);
    ASSERT_TRUE(Sees({ { left, Decode(GREEN * 0.95f) }, { Vec3(-1.8f, 1.8f, 2), RED } }));
    // Stands before the glass and covers the place from which the shifted colour would be taken,
    // but not the point itself. Its white must not show up in the glass, which falls back to the
    // unshifted red.
    const auto before = AddSquare(Vec3(0.1f, 0.05f, 0.4f), 0.19f, CreateMaterial());
    ASSERT_TRUE(Sees({ { left, Decode(RED * 0.95f) }, { Vec3(0.1f, 0.05f, 0.4f), WHITE } }));

    camera->SetProjectionMode(PROJECTION_ORTHOGRAPHIC);
    camera->SetZoom(60);
    camera->SetRange(-5, 5);
    before->SetPosition(0.15f, 0.3f, 0.4f);
    // The lower point has nothing before it and still turns from blue to yellow, so refraction
    // does work in this view.
    EXPECT_TRUE(Sees({ { left, Decode(RED * 0.95f) },
                       { Vec3(0.15f, 0.3f, 0.4f), WHITE },
                       { Vec3(-0.1f, -0.3f, 2), Decode(YELLOW * 0.95f) } }));
}

TEST_F(Surroundings, WhatGrowsClearTowardsItsRimIsNoLens)
{
    world->SetAmbientLight(WHITE);
    paint->SetTexture(MakeQuarters());
    const auto smoke = CreateMaterial();
    smoke->SetColor(0, 0, 0, 1);
    // The same opacity of 0.05 as the pane's, but it comes from the texture, while the material's
    // own alpha is 1. Only the pane may shift what is behind it.
    smoke->SetTexture(MakeTexture({ Vec4(1, 1, 1, 0.05f) }));
    smoke->SetTransparent(true);
    smoke->SetThickness(0.5f);
    AddSquare(Vec3(0, 0, 1), 1, smoke)->SetRotation(0, 30, 0);
    const auto pane = CreateMaterial();
    pane->SetColor(0, 0, 0, 0.05f);
    pane->SetTransparent(true);
    pane->SetThickness(0.5f);
    AddSquare(Vec3(0, -0.7f, 1), 0.3f, pane)->SetRotation(0, 30, 0);
    camera->SetRefraction(true);
    EXPECT_TRUE(
        Sees({ { Vec3(-0.1f, -1.4f, 2), Decode(YELLOW * 0.95f) }, { Vec3(-0.1f, 0.3f, 2), Decode(RED * 0.95f) } }));
}

TEST_F(Surroundings, GlassAtTheEdgeOfThePictureDrawsNoStreaks)
{
    world->SetAmbientLight(WHITE);
    std::vector<Vec4> rows;
    // The whole-number division gives the row: i = 130 is in row 2 and gets 2 / 64 = 0.031. Every
    // row thus has a grey of its own.
    for (int i = 0; i < 64 * 64; ++i) rows.push_back(Opaque(Vec3(i / 64 / 64.0f)));
    paint->SetTexture(MakeTexture(rows));
    const auto water = CreateMaterial();
    water->SetColor(0, 0, 0, 0.05f);
    water->SetTransparent(true);
    water->SetThickness(0.5f);
    AddSquare(Vec3(0, -0.5f, 1), 2, water)->SetRotation(90, 0, 0);
    camera->SetRefraction(true);
    // Row 239 is the last of the picture. If shifted lookups beyond the edge all ended on the same
    // pixels, the rows down there would repeat one colour.
    const auto differ = [](const Picture& shown) { return shown.At(160, 239) != shown.At(160, 225); };
    EXPECT_TRUE(Shows(differ));
    picture.Save("shading-water");
}

}
