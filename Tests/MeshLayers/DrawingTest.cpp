/*
 * Draws mesh layers on a terrain and judges the rendered picture. Instances are compared with
 * ordinary models in the same places, with counts worked out on the CPU, or by a colour that must
 * appear or vanish. Most tests keep one layer alive and change a single thing between two
 * pictures, so a change that fails to reach the renderer shows up at the step that made it. The
 * shadow tests watch the centre pixel, with the camera aimed at a spot that the shadow should
 * cover. The last test draws a whole forest and saves its picture.
 */
#include "Entities/Lights/DirectionalLight.h"
#include "Entities/Lights/PointLight.h"
#include "Rendering/OpenGL/Nodes/RenderMeshLayer.h"
#include "Tests/MeshLayers/Forest.h"
#include "Tests/Renderer/Props.h"

using namespace Corvane;
using namespace Colors;

namespace
{

// The terrain is kept on render layer 2 while the instances are shown on 1. The tests in which the
// ground itself has to receive a shadow put it back on layer 1.
class Drawing : public Stage
{
protected:
    Drawing() { terrain->SetRenderLayers(2); } // so the instances stand before black

    static std::shared_ptr<Model> CreateMarker(const Vec3& color, float width = 1.5f, float height = 4)
    {
        const auto pillar = CreatePillar(width, height);
        // Without lighting, a marker keeps its plain colour in the picture, so its pixels can be
        // recognised by that colour.
        pillar->SetMaterial(CreateUnlitMaterial(color));
        return pillar;
    }

    void LookDown(const Vec3& position)
    {
        camera->SetPosition(position);
        camera->SetRotation(90, 0, 0);
    }

    // With any set to false the meaning turns round: not a single pixel may be near the colour.
    testing::AssertionResult ShowsAny(const Vec3& color, bool any = true)
    {
        const auto matches = [&](const Vec3& pixel) { return IsNear(pixel, color); };
        return Shows([&](const Picture& picture) { return (picture.Count(matches) > 0) == any; });
    }

    // Initialised after the base class and before the constructor's body, which already uses it.
    std::shared_ptr<Terrain> terrain = CreateHills(world, 8);
};

}

TEST_F(Drawing, InstancesLookLikeModelsInTheirPlaces)
{
    for (const Site& site : SITES)
    {
        site.Take(*terrain);
        camera->SetPosition(site.position + Vec3(0, 30, -35));
        camera->SetRotation(45, 0, 0);
        // Off at the first site and on at the others, so both ways of drawing are compared.
        camera->SetDepthPrepass(&site != &SITES[0]);
        const auto layer = terrain->AddMeshLayer(CreateMarker(RED), 7);
        layer->SetSeed(1);
        layer->AddVariation(CreateMarker(GREEN));
        layer->SetAlignment(1, InstanceGrid::LEANING);
        for (const int index : { 0, 1 }) layer->SetViewDistance(1000, index);
        layer->Fill();
        // Hides nine cells along the diagonal, so the comparison also covers hidden instances in a
        // filled layer.
        for (int n = 0; n < 9; ++n) layer->SetInstanceVisible(n, n, false);
        // Takes the instances out of view while ordinary copies of them make the expected picture.
        layer->SetRenderLayers(0);

        const auto copies = CreateModel(world);
        for (const iVec2& cell : FindVisible(*layer))
        {
            const auto& mesh = layer->variations[layer->GetVariation(cell.x, cell.y)].lods[0][0];
            const auto copy = copies->AddMesh();
            // The instance matrix is relative to the layer, so the layer's frame has to be applied
            // in front of it to get the place in the world.
            mesh->AppendTo(copy, layer->GetFrame() * layer->GetInstanceMatrix(cell.x, cell.y));
            copy->SetMaterial(mesh->GetMaterial());
        }
        copies->UpdateBounds();
        ASSERT_TRUE(ShowsAny(GREEN));
        // Kept as a copy, because the pictures below replace this one.
        const Picture expected = picture;
        copies->SetHidden(true);
        // With copies and instances both out of view no green may be left, so the next picture can
        // come from the layer alone.
        ASSERT_TRUE(ShowsAny(GREEN, false));

        layer->SetRenderLayers(1);
        EXPECT_TRUE(Shows([&](const Picture& picture) { return CountDifferences(picture, expected) < 20; }))
            << site.name;
        terrain->RemoveMeshLayer(layer);
        ASSERT_TRUE(ShowsAny(GREEN, false));
    }
}

TEST_F(Drawing, LevelsAndViewDistancesChooseTheSameInstancesAsTheCpu)
{
    const auto model = CreateMarker(RED, 0.2f, 0.2f);
    // Level 0 holds two meshes, red and green, and level 1 the blue one. Each variation therefore
    // yields three draw records.
    model->AddMesh(CreateMarker(GREEN, 0.2f, 0.2f)->GetMesh(0), 0);
    model->AddMesh(CreateMarker(BLUE, 0.2f, 0.2f)->GetMesh(0), 1);
    model->SetLodDistance(62, 1000, 1000);
    const auto layer = terrain->AddMeshLayer(model, 1.5f); // 43 cells: the last byte has padding
    layer->SetSeed(1);
    layer->AddVariation(model);
    layer->SetViewDistance(66, 1);
    layer->Fill();
    // From a height of 60, a distance of 62 meets ground at height 0 in a circle of radius 15.6,
    // and 66 in one of 27.5. Both lie within the terrain, so each limit really divides the
    // instances.
    const Vec3 eye(0, 60, 0);
    LookDown(eye);

    // Multisets, so that the order of the draw records does not matter, while equal counts still
    // have to appear equally often.
    std::multiset<size_t> expected, counted;
    for (const int index : { 0, 1 })
    {
        const auto count = [&](float from, float to)
        {
            const auto matches = [&](int x, int z)
            {
                const float distance = layer->GetInstancePosition(x, z).DistanceToPoint(eye);
                // The upper limit is excluded, so an instance exactly at a limit belongs to one
                // level and not to both.
                return layer->GetVariation(x, z) == index && distance >= from && distance < to;
            };
            return FindCells(*layer, matches).size();
        };
        // Level 0 is counted twice because its two meshes have a record each.
        expected.insert({ count(0, 62), count(0, 62), count(62, index ? 66 : 100) });
    }
    const auto read = [&]
    {
        counted.clear();
        for (const auto& record : layer->render->ReadRecords()) counted.insert(record.instanceCount);
    };
    ASSERT_TRUE(ShowsAny(BLUE));
    ASSERT_TRUE(OnRenderingThread(*this, read));
    EXPECT_EQ(counted, expected);

    camera->SetRotation(-90, 0, 0);
    ASSERT_TRUE(ShowsAny(BLUE, false));
    ASSERT_TRUE(OnRenderingThread(*this, read));
    // The set is sorted, so a last count of zero means that the others are zero too: looking up,
    // no instance is left to draw.
    EXPECT_EQ(*counted.rbegin(), 0u);
}

TEST_F(Drawing, ThePictureFollowsMaterialsModelsAndTheTerrain)
{
    LookDown(Vec3(0, 40, 0));
    const auto model = CreateMarker(WHITE);
    const auto layer = terrain->AddMeshLayer(model, 4);
    layer->SetSeed(1);
    layer->Fill();
    ASSERT_TRUE(ShowsAny(WHITE));

    const auto material = model->GetMesh(0)->GetMaterial();
    material->SetTexture(CreatePlainTexture(YELLOW));
    ASSERT_TRUE(ShowsAny(YELLOW));
    // An alpha of 0.1 must fall below the mask's threshold, so the markers vanish instead of being
    // drawn faintly.
    material->SetColor(1, 1, 1, 0.1f);
    material->SetAlphaMask(true);
    ASSERT_TRUE(ShowsAny(YELLOW, false));

    layer->SetModel(0, CreateMarker(BLUE));
    ASSERT_TRUE(ShowsAny(BLUE));
    terrain->SetHidden(true);
    ASSERT_TRUE(ShowsAny(BLUE, false));
    terrain->SetHidden(false);
    // The closer grid must show without another call of Fill.
    layer->SetSpacing(2);
    ASSERT_TRUE(ShowsAny(BLUE));

    layer->SetModel(0, CreateBox(nullptr, 1, 1, 1, 1, 1, 1, MESH_QUADS)); // and without a material
    ASSERT_TRUE(ShowsAny(BLUE, false));
    // Without a material there is no colour to look for, so the mean brightness tells whether
    // something is drawn. After Clear it has to be exactly zero.
    EXPECT_TRUE(Shows([](const Picture& picture) { return picture.Average(0, 0, 320, 240).x > 0.02f; }));
    layer->Clear();
    EXPECT_TRUE(Shows([](const Picture& picture) { return picture.Average(0, 0, 320, 240).x == 0; }));
}

TEST_F(Drawing, BlendedInstancesShowWhatIsBehindThem)
{
    terrain->ClearHeightmap();
    const auto model = CreateMarker(RED, 4, 1);
    const auto glass = model->GetMesh(0)->GetMaterial();
    glass->SetColor(1, 0, 0, 0.5f);
    glass->SetTransparent(true);
    const auto layer = terrain->AddMeshLayer(model, 8);
    layer->SetSeed(1);
    // Just this one instance is turned on, and the camera hangs straight above it.
    layer->SetInstanceVisible(4, 4, true);
    LookDown(GetPoint(*layer, iVec2(4, 4), 6));
    camera->SetClearColor(0, 0, 1);
    for (const bool prepass : { false, true })
    {
        layer->SetRenderLayers(0);
        camera->SetDepthPrepass(prepass);
        // With the layer out of view the centre is the blue background, so the red in the next
        // picture comes from the instance. Half red over blue leaves about 0.5 of each, well above
        // the 0.3 asked for.
        ASSERT_TRUE(ShowsColor(160, 120, BLUE));
        layer->SetRenderLayers(1);
        EXPECT_TRUE(
            Shows([](const Picture& picture) { return picture.Center().x > 0.3f && picture.Center().z > 0.3f; }));
    }
}

TEST_F(Drawing, TooManyCellsInViewAreReportedOnceAndTheRestIsDrawn)
{
    expectserrors = true;
    LookDown(Vec3(0, 40, 0));
    const auto model = CreateMarker(RED);
    for (int level = 1; level < 4; ++level) model->AddMesh(model->GetMesh(0), level);
    // Divides the terrain's width into as many cells as a grid may have, which is more than one
    // view can take at this range.
    terrain->AddMeshLayer(model, 64.0f / InstanceGrid::MOST_CELLS);
    const auto sparse = terrain->AddMeshLayer(CreateMarker(GREEN), 8);
    sparse->SetSeed(1);
    sparse->Fill();
    ASSERT_TRUE(ShowsAny(GREEN));
    sparse->Clear();
    ASSERT_TRUE(ShowsAny(GREEN, false));
    // At least two pictures have been drawn by now, yet the message may stand in the log just
    // once. The green check above shows that the other layer was not dropped with this one.
    EXPECT_EQ(log.GetErrors(),
              std::vector<std::string>{ "Error: A mesh layer has too many cells within its view distance" });
    log.Clear();
}

TEST_F(Drawing, ShadowsComeAndGoUnderALampAtRest)
{
    terrain->ClearHeightmap();
    terrain->SetRenderLayers(1);
    const auto pillar = CreatePillar(2, 4);
    const auto material = CreateMaterial();
    pillar->SetMaterial(material);
    const auto layer = terrain->AddMeshLayer(pillar, 8);
    layer->SetSeed(1);
    const Vec3 foot = GetPoint(*layer, iVec2(4, 4), 0);
    // The camera looks at the ground 4 beside the pillar. The lamp stands 4 up on the other side,
    // so its light to that spot crosses the pillar's axis at a height of 2, half way up.
    LookDown(foot + Vec3(4, 10, 0));
    world->SetAmbientLight(0, 0, 0);
    const auto lamp = CreatePointLight(world, 30);
    lamp->SetPosition(foot + Vec3(-4, 4, 0));
    lamp->SetColor(2, 2, 2);

    const auto lit = [&](bool wanted)
    { return Shows([=](const Picture& picture) { return (picture.Center().x > 0.05f) == wanted; }); };
    layer->SetInstanceVisible(4, 4, true);
    ASSERT_TRUE(lit(true));
    layer->SetShadows(0, true);
    ASSERT_TRUE(lit(false));
    // The lamp does not move in this test. Each change to the material or the layer must therefore
    // renew the shadow by itself, and each is tried in both directions to catch a shadow that
    // stays or fails to return.
    for (const bool cast : { false, true })
    {
        material->SetShadow(cast);
        ASSERT_TRUE(lit(!cast));
    }
    for (const bool clear : { true, false })
    {
        material->SetTransparent(clear);
        ASSERT_TRUE(lit(clear));
    }
    layer->Clear();
    ASSERT_TRUE(lit(true));
    layer->SetInstanceVisible(4, 4, true);
    ASSERT_TRUE(lit(false));
    terrain->RemoveMeshLayer(layer);
    ASSERT_TRUE(lit(true));
}

/// Its top is far outside the part of the view that the finest cascade covers.
TEST_F(Drawing, AHighInstanceThrowsItsShadowBeforeTheCamerasFeet)
{
    terrain->ClearHeightmap();
    terrain->SetRenderLayers(1);
    // Light falling at 20 degrees onto a spot 25 away passes the pillar at a height of about 9, so
    // the spot lies in the shadow of a pillar 30 high.
    const auto layer = terrain->AddMeshLayer(CreatePillar(4, 30), 8);
    layer->SetSeed(1);
    layer->SetInstanceVisible(4, 4, true);
    world->SetAmbientLight(0, 0, 0);
    const auto sun = CreateDirectionalLight(world);
    sun->SetRotation(20, 90, 0);
    LookDown(GetPoint(*layer, iVec2(4, 4), 0) + Vec3(25, 2, 0));
    const auto lit = [&](bool wanted)
    { return Shows([=](const Picture& picture) { return (picture.Center().x > 0.05f) == wanted; }); };
    ASSERT_TRUE(lit(true));
    layer->SetShadows(0, true);
    EXPECT_TRUE(lit(false));
}

/// Through a telescope, so that no coarser cascade of the sun covers what the finer ones leave out.
TEST_F(Drawing, TheSunsShadowsFallOnInstancesFarAboveTheGround)
{
    terrain->ClearHeightmap();
    const auto layer = terrain->AddMeshLayer(CreatePillar(4, 100), 8);
    layer->SetSeed(1);
    layer->SetInstanceVisible(4, 4, true);
    // Keeps the shaded side from going black, so the limit for a lit pixel is 0.7 here and not
    // near zero.
    world->SetAmbientLight(0.2f, 0.2f, 0.2f);
    const auto sun = CreateDirectionalLight(world);
    sun->SetRotation(45, 0, 0);
    const Vec3 place = GetPoint(*layer, iVec2(4, 4), 40);
    camera->SetPosition(place + Vec3(0, 0, -12));
    camera->SetFov(5);
    const auto lit = [&](bool wanted)
    { return Shows([=](const Picture& picture) { return (picture.Center().x > 0.7f) == wanted; }); };
    ASSERT_TRUE(lit(true));
    const auto roof = CreateBox(world, 6, 0.1f, 6);
    // The light falls at 45 degrees, as far forward as down. From the roof, 6 above and 8 in front
    // of the pillar's axis, its shadow lands 2 in front of the axis, which is the face the camera
    // sees.
    roof->SetPosition(place + Vec3(0, 6, -8));
    EXPECT_TRUE(lit(false));
}

namespace
{

// Uses a larger picture than the other tests and shows the lit terrain together with its
// instances.
class Landscape : public Stage
{
protected:
    Landscape() : Stage(800, 500) {}

    // Gives the model its own material and returns the same model, so calls can be nested where a
    // model is needed.
    static std::shared_ptr<Model> Paint(std::shared_ptr<Model> model, const Vec3& color, float height)
    {
        const auto material = CreateMaterial();
        material->SetColor(color.x, color.y, color.z);
        model->SetMaterial(material);
        model->SetPosition(0, height, 0);
        return model;
    }
};

}

TEST_F(Landscape, AForestCastsShadowsInTheSun)
{
    const auto terrain = CreateHills(world, 7, 256);
    // The box serves just to carry the painted material over to the terrain.
    terrain->SetMaterial(Paint(CreateBox(nullptr), Vec3(0.3f, 0.4f, 0.15f), 0)->GetMesh(0)->GetMaterial());
    const auto pine = Paint(CreateCylinder(nullptr, 0.25f, 3, 6), Vec3(0.4f, 0.25f, 0.15f), 1.2f);
    Paint(CreateCone(nullptr, 1.5f, 5, 8), Vec3(0.15f, 0.45f, 0.2f), 4.5f)->SetParent(pine);
    const auto forest = terrain->AddMeshLayer(pine, 6);
    forest->AddVariation(Paint(CreateBox(nullptr, 1.5f, 0.8f, 1.2f), Vec3(0.6f), 0.2f));
    forest->SetWeight(1, 0.3f);
    forest->SetAlignment(1, InstanceGrid::LEANING);
    forest->SetSlopeConstraints(0, 32);
    forest->SetSeed(1);
    forest->Fill();

    const auto sun = CreateDirectionalLight(world);
    sun->SetRotation(40, 70, 0);
    camera->SetClearColor(0.5f, 0.7f, 0.9f);
    camera->SetPosition(0, 16, -30);
    camera->SetRotation(25, 0, 0);
    // Near the lower edge the blue background, at 0.9, must have given way to the ground, so an
    // empty picture is not taken as the reference.
    ASSERT_TRUE(Shows([](const Picture& picture) { return picture.At(400, 490).z < 0.6f; }));

    const Picture unshadowed = picture;
    for (const int index : { 0, 1 }) forest->SetShadows(index, true);
    // 15000 of the 400000 pixels is nearly 4 percent, far more than a few stray edges would
    // change.
    EXPECT_TRUE(Shows([&](const Picture& picture) { return CountDifferences(picture, unshadowed, 0.1f) > 15000; }));
    picture.Save("forest");
}
