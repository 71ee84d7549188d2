/*
 * Renders terrains and checks single pixels, counts of sky pixels or whole pictures against each
 * other. The fixture looks straight down from a height of 100 at a terrain of 128 by 128 in full
 * white ambient light, and tests move the camera, change the light or swap the terrain as they
 * need. Steps often change a colour or hide something first, so that the next condition can't be
 * met by a picture from before the change.
 */
#include "Entities/Cameras/Tile.h"
#include "Entities/Lights/Decal.h"
#include "Entities/Lights/DirectionalLight.h"
#include "Entities/Lights/PointLight.h"
#include "Entities/Lights/Probe.h"
#include "Graphics/Materials/Texture.h"
#include "Tests/Renderer/Props.h"
#include "Tests/Terrain/Landscape.h"

namespace Corvane
{

constexpr Vec3 RED(1, 0, 0), GREEN(0, 1, 0), BLUE(0, 0, 1), WHITE(1, 1, 1), SKY(1, 0, 1);

/// Seen from above, in a light that shows every colour as it is.
class Land : public Stage
{
protected:
    Land() : Stage(480, 360)
    {
        world->SetAmbientLight(1, 1, 1);
        camera->SetClearColor(SKY.x, SKY.y, SKY.z);
        camera->SetPosition(0, 100, 0);
        camera->SetRotation(90, 0, 0);
    }

    testing::AssertionResult ShowsAt(const Terrain& land, float x, float y, const Vec3& color, float tolerance = 0.03f)
    {
        // Coordinates count samples, so 64, 64 of a 128 terrain is its local centre. The height is
        // that of the truncated sample, 79 for 79.3, so a point between samples on a steep slope
        // is placed only roughly.
        const Vec3 local(x - land.resolution.x / 2, land.GetHeight(int(x), int(y)), y - land.resolution.y / 2);
        const Vec3 pixel = camera->Project(land.matrix * local, framebuffer);
        return ShowsColor(int(pixel.x), int(pixel.y), color, tolerance) << " at " << x << ", " << y;
    }

    void Paint(int layer, int left, int top, int size)
    {
        for (int i = 0; i < size * size; ++i) terrain->SetLayerWeight(layer, left + i % size, top + i / size, 1);
    }

    /// The left half has one colour, the right half the other.
    static std::shared_ptr<Texture> CreateHalves(int size, const Vec3& left, const Vec3& right)
    {
        const auto image = CreatePixmap(size, size);
        for (int i = 0; i < size * size; ++i)
            image->WritePixel(i % size, i / size, Vec4(i % size < size / 2 ? left : right, 1));
        if (!CanHaveMipmaps(size, size)) return image->GetTexture();
        return CreateTexture(TEXTURE_2D, size, size, TEXTURE_RGBA, image->BuildMipchain(), 1, TEXTURE_MIPMAPS);
    }

    int CountSky() const
    {
        return picture.Count([](const Vec3& color) { return IsNear(color, SKY, 0.1f); });
    }

    std::shared_ptr<Terrain> terrain = CreateTerrain(world, 128);
};

TEST_F(Land, PaintAndHolesShowWhereTheyWereMade)
{
    terrain->SetRotation(0, 25, 0);
    terrain->SetScale(1, 2, 0.75f);
    camera->SetDepthPrepass(false);
    ASSERT_TRUE(ShowsAt(*terrain, 64, 64, WHITE));
    for (const Vec3& color : { GREEN, RED, BLUE }) terrain->AddLayer(CreatePaint(color));
    ASSERT_TRUE(ShowsAt(*terrain, 64, 64, GREEN));

    Paint(1, 30, 70, 10);
    ASSERT_TRUE(ShowsAt(*terrain, 35, 75, RED));
    Paint(2, 60, 40, 10);
    for (int i = 0; i < 4; ++i) terrain->SetTileHidden(80 + i % 2, 70 + i / 2, true);
    ASSERT_TRUE(ShowsAt(*terrain, 81, 71, SKY));
    // The hole covers 80 to 82, so 79.3 and 82.7 lie 0.7 outside it. Red starts at 30, between 28
    // and 31.
    for (const auto& [x, y, color] : { std::tuple(65.0f, 45.0f, BLUE),
                                       { 79.3f, 71, GREEN },
                                       { 82.7f, 71, GREEN },
                                       { 28, 75, GREEN },
                                       { 31, 71, RED } })
        ASSERT_TRUE(ShowsAt(*terrain, x, y, color));
    picture.Save("terrain-paint");

    const auto instance = AsTerrain(terrain->Instantiate());
    instance->SetRotation(0, 180, 0);
    // The instance has to keep the shared paint by itself. ShowsAt goes through its matrix, so the
    // same sample coordinates hold after the half turn.
    terrain = nullptr;
    EXPECT_TRUE(ShowsAt(*instance, 35, 75, RED));
    instance->ClearLayerMaps();
    EXPECT_TRUE(ShowsAt(*instance, 35, 75, GREEN));
}

TEST_F(Land, EachLayerHasItsOwnTextureAtItsOwnScale)
{
    // More sizes than there are units, so that the layers' textures have to claim theirs.
    std::vector<std::shared_ptr<Material>> others;
    // These have the sky's colour, so one that slipped onto the ground would fail the checks
    // below.
    for (int size = 3; size < 16; ++size)
        others.emplace_back(CreateMaterial())->SetTexture(CreateHalves(size, SKY, SKY));

    for (int layer = 0; layer < 2; ++layer) terrain->SetLayerScale(terrain->AddLayer(CreateMaterial()), 2);
    Paint(1, 64, 64, 64);
    ASSERT_TRUE(ShowsAt(*terrain, 20, 40, WHITE));
    terrain->GetLayerMaterial(0)->SetTexture(CreateHalves(32, RED, GREEN)); // repeats every 16 units
    terrain->GetLayerMaterial(1)->SetTexture(CreateHalves(64, BLUE, WHITE));
    // At scale 2 the 64 texels of the second texture repeat every 32 units. So 20 is 4 into a
    // repeat of 16, left and red, and 28 is 12 into it, right and green. 78 is 14 into a repeat of
    // 32 and still blue, where a repeat of 16 would give white.
    for (const auto& [x, y, color] : { std::tuple(20, 40, RED),
                                       { 28, 40, GREEN },
                                       { 36, 40, RED },
                                       { 72, 80, BLUE },
                                       { 78, 80, BLUE },
                                       { 88, 80, WHITE } })
        ASSERT_TRUE(ShowsAt(*terrain, x, y, color));

    // On a slope that faces -x, a projection from the side runs along -z.
    Sculpt(*terrain, [](float x, float) { return std::clamp(x - 40, -20.0f, 0.0f) * 1.5f; });
    terrain->SetLayerTextureMapping(0, TERRAINMAPPING_VERTICAL);
    // Seen from above both points would be green, as 28 is 12 into a repeat. Along -z, 44 becomes
    // -44, which is 4 into a repeat and red, while -36 is 12 into one and green.
    ASSERT_TRUE(ShowsAt(*terrain, 28, 44, RED));
    ASSERT_TRUE(ShowsAt(*terrain, 28, 36, GREEN));
    picture.Save("terrain-textures");
}

TEST_F(Land, PaintIsAsSmoothWithMoreSamples)
{
    terrain = CreateTerrain(world, 256);
    for (const Vec3& color : { GREEN, RED }) terrain->AddLayer(CreatePaint(color));
    for (int y = 0; y < 256; ++y)
        for (int x = 0; x < 256; ++x) terrain->SetLayerWeight(1, x, y, 0.5f + 0.5f * std::sin((x + y) / 4.0f));
    camera->SetPosition(80, 3, 80);
    camera->SetRotation(20, 30, 0); // all ground

    const auto tag = CreateTile(camera, 4, 4); // tells which samples a picture has
    ASSERT_TRUE(ShowsColor(2, 2, WHITE));
    const Picture plain = picture;
    camera->SetMsaa(4);
    tag->SetColor(0, 0, 1);
    ASSERT_TRUE(ShowsColor(2, 2, BLUE));
    // The tag alone differs in 16 pixels. The limit is still a small share of the picture's
    // 172800.
    EXPECT_LT(CountDifferences(plain, picture, 0.05f), 1000);
}

TEST_F(Land, NoSkyShowsBetweenTilesOfDifferentLevels)
{
    terrain = CreateTerrain(world, 512);
    terrain->SetLodDistance(50, 80, 110);
    // The rough term on top of the hills makes neighbouring levels disagree along their edges,
    // where gaps would open.
    Sculpt(*terrain, [](float x, float y) { return RollingHills(x, y) + 2 * std::sin(x * y); });
    const auto bumpy = CreateMaterial();
    bumpy->SetTexture(CreateHalves(8, WHITE, BLUE), SLOT_DISPLACEMENT);
    bumpy->SetDisplacement(0.2f, 0);
    terrain->AddLayer(bumpy);
    camera->SetPosition(20, 70, 0);
    camera->SetRotation(75, 40, 0);

    int gaps = 0; // of the wireframe, which tell that other meshes are drawn
    for (const auto& [tessellation, color] : { std::pair(0.0f, GREEN), { 2.0f, BLUE } })
    {
        camera->SetTessellation(tessellation);
        camera->SetDepthPrepass(tessellation > 0);
        camera->SetWireframe(true);
        // Wires leave some of the 172800 pixels as sky, but not nearly all. In the second round
        // the count must also differ from the first, which shows that tessellation changed the
        // meshes.
        ASSERT_TRUE(
            Shows([&](const Picture&) { return CountSky() > 1000 && CountSky() < 160000 && CountSky() != gaps; }));
        gaps = CountSky();
        bumpy->SetColor(color.x, color.y, color.z);
        camera->SetWireframe(false);
        ASSERT_TRUE(Shows([&](const Picture&) { return IsNear(picture.Center(), color) && CountSky() == 0; }));
    }
}

TEST_F(Land, TessellationRaisesTheGroundByALayersHeightMap)
{
    const auto thick = CreatePaint(GREEN);
    thick->SetTexture(CreateHalves(8, WHITE, WHITE), SLOT_DISPLACEMENT);
    thick->SetDisplacement(8, 0);
    terrain->SetMaterial(thick);
    camera->SetPosition(0, 10, -10);
    camera->SetRotation(0, 0, 0);
    ASSERT_TRUE(ShowsColor(240, 300, GREEN));
    // Flat ground lies 10 below the eye and ends below this row. Raised by 8 it is only 2 below,
    // so its far edge climbs past the row once tessellation is on.
    ASSERT_TRUE(ShowsColor(240, 200, SKY));
    camera->SetTessellation(0.2f);
    ASSERT_TRUE(ShowsColor(240, 200, GREEN));
}

TEST_F(Land, DecalsAndProbesWorkOnTexturedGround)
{
    terrain->AddLayer(CreateMaterial());
    terrain->GetLayerMaterial(0)->SetTexture(CreateHalves(8, GREEN, GREEN));
    terrain->SetTileHidden(0, 0, true);
    const auto decal = CreateDecal(world);
    decal->SetMaterial(CreatePaint(RED));
    decal->SetRotation(90, 0, 0);
    decal->SetScale(20);
    ASSERT_TRUE(ShowsAt(*terrain, 64, 64, RED));

    const auto probe = CreateProbe(world);
    probe->SetScale(20);
    probe->SetPosition(40, 0, 0);
    decal->SetMaterial(CreatePaint(BLUE));
    ASSERT_TRUE(ShowsAt(*terrain, 64, 64, BLUE));
    ASSERT_TRUE(ShowsAt(*terrain, 30, 64, GREEN));
}

TEST_F(Land, AHillIsLitOnOneSideAndCastsItsShadowOnRequest)
{
    world->SetAmbientLight(0, 0, 0);
    const auto sun = CreateDirectionalLight(world);
    sun->SetRotation(30, 90, 0);
    camera->SetPosition(0, 30, 0);
    terrain->SetRotation(0, 180, 0);
    // The ridge peaks at 68 and falls by 2 per unit. The terrain's half turn makes the light run
    // towards lower x, so the side above 68 is lit and the other one dark.
    Sculpt(*terrain, [](float x, float) { return std::max(0.0f, 10 - std::abs(x - 68) * 2); });
    ASSERT_TRUE(ShowsAt(*terrain, 65.5f, 64, Vec3(0)));
    ASSERT_TRUE(ShowsAt(*terrain, 70.5f, 64, WHITE, 0.1f));
    ASSERT_TRUE(ShowsAt(*terrain, 57, 64, Vec3(0.73f), 0.05f));
    terrain->SetShadows(true);
    // A height of 10 under a sun at 30 degrees throws a shadow of 10 / tan 30, about 17 units:
    // from 68 to about 51. So 57 turns dark and 45 stays lit.
    ASSERT_TRUE(ShowsAt(*terrain, 57, 64, Vec3(0)));
    ASSERT_TRUE(ShowsAt(*terrain, 45, 64, Vec3(0.73f), 0.05f));
    picture.Save("terrain-shadow");
}

TEST_F(Land, SmoothGroundIsLitWithoutSteps)
{
    world->SetAmbientLight(0, 0, 0);
    camera->SetZoom(4);
    const auto sun = CreateDirectionalLight(world);
    sun->SetRotation(3, 90, 0); // low and strong: every step shows
    sun->SetColor(10, 10, 10);
    Sculpt(*terrain, [](float x, float) { return (x - 64) * (x - 64) / 1600; });
    // The row must clearly rise from left to right, or an evenly dark picture would pass the check
    // of neighbours below. A rise of 0.4 over 479 steps is under 0.001 each, far less than the
    // 0.02 allowed.
    const auto islit = [](const Picture& picture)
    { return picture.Brightness(0, 180) > 0.2f && picture.Brightness(479, 180) > picture.Brightness(0, 180) + 0.4f; };
    ASSERT_TRUE(Shows(islit));
    for (int x = 1; x < 480; ++x) EXPECT_NEAR(picture.Brightness(x, 180), picture.Brightness(x - 1, 180), 0.02f) << x;
}

TEST_F(Land, LampsAndFogMeetItAsTheyMeetAModelOfItsShape)
{
    world->SetAmbientLight(0.1f, 0.1f, 0.1f);
    const auto lamp = CreatePointLight(world, 60);
    lamp->SetPosition(5, 20, 0);
    camera->SetPosition(0, 25, -20);
    camera->SetRotation(60, 0, 0);
    camera->SetFog(true);
    camera->SetFogColor(0, 0, 1, 1);
    camera->SetFogRange(20, 70);
    const auto paint = CreatePaint(Vec3(0.8f, 0.6f, 0.2f));
    terrain->SetMaterial(paint);
    Sculpt(*terrain, [](float x, float y) { return (x - 64) / 4 + (y - 64) / 8; });

    const auto instance = AsTerrain(terrain->Instantiate());
    terrain->SetHidden(true);
    for (const Vec3& scale : { Vec3(1), Vec3(-1, 1, 1), Vec3(1.5f, 0.5f, 2) })
    {
        // With both hidden the centre shows sky, so the condition after the model is built can't
        // be met by an old picture. The same is done before the instance returns.
        instance->SetHidden(true);
        instance->SetScale(scale);
        ASSERT_TRUE(ShowsColor(240, 180, SKY));
        const auto model = CreateModel(world);
        const auto mesh = model->AddMesh();
        // The matrix goes into the vertices, mirroring included, so the model needs no scale of
        // its own. Normals are updated afterwards, from the final shape.
        instance->ExtractMesh(instance->localbounds)->AppendTo(mesh, instance->matrix);
        mesh->UpdateNormals();
        mesh->SetMaterial(paint);
        model->SetShadows(false);
        model->UpdateBounds();
        ASSERT_TRUE(Shows([&](const Picture&) { return !IsNear(picture.Center(), SKY); }));
        const Picture expected = picture;

        model->SetHidden(true);
        ASSERT_TRUE(ShowsColor(240, 180, SKY));
        instance->SetHidden(false);
        ASSERT_TRUE(Shows([&](const Picture&) { return CountDifferences(picture, expected, 0.03f) < 500; })) << scale.x;
    }
    picture.Save("terrain-lamp");
}

TEST_F(Land, GroundThatIsRaisedIntoTheViewShows)
{
    const auto high = CreatePaint(GREEN);
    high->SetTexture(CreateHalves(4, WHITE, WHITE), SLOT_DISPLACEMENT);
    terrain->AddLayer(high);
    camera->SetTessellation(1);
    camera->SetZoom(8);
    camera->SetRotation(0, 0, 0);
    camera->SetPosition(0, 21, -60);
    ASSERT_TRUE(ShowsColor(240, 355, SKY));
    // Flat ground 21 below the eye is out of view. Displacement lifts it to 1 below, so culling by
    // the undisplaced bounds would lose it.
    high->SetDisplacement(20);
    EXPECT_TRUE(ShowsColor(240, 355, GREEN));
}

TEST_F(Land, AllTerrainsHaveTheirMeshesInTheBuffersOnce)
{
    uint64_t sizes[2] = {};
    std::vector<std::shared_ptr<Terrain>> tiles;
    for (uint64_t& size : sizes)
    {
        for (int i = 0; i < 20; ++i) tiles.emplace_back(CreateTerrain(world, 64))->SetPosition(0, 1, 0);
        const Vec3 color = &size == sizes ? RED : GREEN;
        tiles.back()->AddLayer(CreatePaint(color));
        // The newest terrain lies above the others, which are at 1, so its colour at the centre
        // means that this round is in the picture. It sinks to 0 afterwards to make way for the
        // next round.
        tiles.back()->SetPosition(0, 2, 0);
        ASSERT_TRUE(ShowsColor(240, 180, color));
        OnRenderingThread(*this, [&] { size = Render::RenderingThreadManager::Get().buffers.vertices.GetSize(); });
        tiles.back()->SetPosition(0, 0, 0);
    }
    EXPECT_EQ(sizes[0], sizes[1]);
}

TEST_F(Land, WeightsTooWideForTheDriverLeaveTheFirstLayer)
{
    expectserrors = true;
    terrain = CreateTerrain(world, 16384, 64);
    for (const Vec3& color : { GREEN, RED }) terrain->AddLayer(CreatePaint(color));
    terrain->Fill(1);
    // White ground and the sky both have full blue, green and red have none, so this holds for
    // painted ground whichever way the driver decides.
    ASSERT_TRUE(Shows([](const Picture& picture) { return picture.Center().z < 0.1f; }));
    const bool refused = IsNear(picture.Center(), GREEN);
    EXPECT_TRUE(refused || IsNear(picture.Center(), RED));

    Paint(0, 8000, 0, 4);
    terrain->SetTileHidden(8192, 32, true);
    camera->SetPosition(0.5f, 10, 0.5f);
    // The hole must show even where the weights are refused. Its tile spans 0 to 1 from the
    // centre, right below the camera.
    ASSERT_TRUE(ShowsColor(240, 180, SKY));
    // Painting again after a refusal must not report it a second time.
    EXPECT_EQ(log.GetErrors().size(), refused ? 1u : 0u);
    log.Clear();
}

}
