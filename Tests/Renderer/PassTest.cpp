/*
 * Renders small scenes along different drawing paths and judges them by the colours of single
 * pixels, or by how many pixels differ between two captures. A test builds its scene, applies one
 * setting or a counted mix of settings, and polls captures until the expected colours appear,
 * because a frame may still show the state from before a change. The expected positions follow
 * from a 320 x 240 picture and a camera at the origin looking along +z: a point lands at x = 160 +
 * 120 * X / Z, y = 120 - 120 * Y / Z, with rows counted downwards. A card of size 1 at depth 3 is
 * therefore 40 pixels wide.
 */
#include "Entities/Cameras/Tile.h"
#include "Entities/Lights/PointLight.h"
#include "Models/Mesh.h"
#include "Rendering/OpenGL/Nodes/RenderNode.h"
#include "Tests/Renderer/Props.h"
#include "Tests/Support/Pools.h"

using namespace Corvane;
using namespace Colors;

namespace
{

// Returns a reference that owns nothing, to the first material of the first mesh in the first
// level of detail. None of the three indexes is checked, so the model must have all of them, and
// the reference must not outlive the mesh's hold on that material.
Material& GetMaterial(const std::shared_ptr<Model>& model)
{
    return *model->lods[0]->meshes[0]->materials[0];
}

// Fixture for all the tests here. A test that calls CaptureSettled must have created the marker
// first, through BuildScene or by itself.
class Passes : public Stage
{
protected:
    /// Without any symmetry: a lit box, a mirrored card, a pane of glass and a tile.
    void BuildScene()
    {
        camera->SetClearColor(0.2f, 0.3f, 0.4f);
        const auto box = CreateBox(world);
        box->SetPosition(-1.5f, 1, 3);
        box->SetRotation(20, 30, 0);
        const auto lamp = CreatePointLight(world, 10);
        lamp->SetShadows(false);
        const auto mirrored = CreateBox(world), pane = CreateCard(world, BLUE, { 1.5f, -1, 2.5f });
        mirrored->SetMaterial(CreateUnlitMaterial(RED));
        mirrored->SetPosition(1, -1, 4);
        // A negative scale on one axis reverses the winding of the triangles, so this box also
        // shows whether a path culls the wrong faces.
        mirrored->SetScale(-1, 2, 1);
        GetMaterial(pane).SetTransparent(true);
        GetMaterial(pane).SetColor(0, 0, 1, 0.5f);
        // Refraction is among the switches compared later, and the pane has to look the same with
        // it on or off.
        GetMaterial(pane).SetThickness(0);
        entities = { box, lamp, mirrored, pane };
        marker = CreateTile(camera, 20, 10);
        // Tiles are placed by their top left corner in pixels: this one covers x 290 to 309 and y
        // 200 to 209, and CaptureSettled samples its middle at (300, 205).
        marker->SetPosition(290, 200);
    }

    /// A frame that knows of all that was done before: the marker has taken a new colour in it.
    Picture CaptureSettled(const std::shared_ptr<Framebuffer>& target)
    {
        Picture shot;
        // Two colours are needed because the previous call left the marker green. Waiting for
        // yellow first proves that the green seen afterwards belongs to a new frame. The picture
        // returned has the green marker, so markers do not count as differences between two calls.
        // A timeout is recorded as a failure but does not stop the loop.
        for (const Vec3& color : { YELLOW, GREEN })
        {
            marker->SetColor(color.x, color.y, color.z);
            EXPECT_TRUE(RunUntil([&] { return IsNear((shot = CaptureTexture(*this, *target)).At(300, 205), color); }));
        }
        return shot;
    }

    // Keeps references to the scene after BuildScene returns, and to the cards made in the loop of
    // the texture unit test.
    std::vector<std::shared_ptr<Entity>> entities;
    std::shared_ptr<Tile> marker;
};

}

TEST_F(Passes, EveryWayToTheTargetGivesOnePicture)
{
    BuildScene();
    // The box at (-1.5, 1, 3) is centred on pixel (100, 80) and the pane at (1.5, -1, 2.5) on
    // (232, 168). Half-transparent blue over the clear colour gives 0.5 * 1 + 0.5 * 0.4 = 0.7,
    // while the background alone has 0.4, so the limit of 0.5 tells whether the pane is there.
    ASSERT_TRUE(Shows([](const Picture& picture)
                      { return picture.Brightness(100, 80) > 0.6f && picture.At(232, 168).z > 0.5f; }));
    const Picture plain = CaptureSettled(framebuffer);
    plain.Save("passes-plain");
    const auto texture = CreateTextureBuffer(320, 240);
    const int effect = camera->AddPostEffect(MakePassThrough());

    // Six switches make 64 combinations, visited in Gray code order. For example, mix 5 gives 5 ^
    // 2 = 7: texture target, depth prepass and effect are on, the rest off. Failure messages print
    // this code, not the loop counter.
    for (int mix = 0; mix < 64; ++mix)
    {
        const auto has = [mix](int bit) { return ((mix ^ mix >> 1) >> bit & 1) != 0; }; // one switch changes at a time
        camera->SetRenderTarget(has(0) ? texture : nullptr);
        camera->SetDepthPrepass(has(1));
        has(2) ? camera->EnablePostEffect(effect) : camera->DisablePostEffect(effect);
        camera->SetMsaa(has(3) ? 4 : 1);
        camera->SetSsr(has(4));
        camera->SetRefraction(has(5));
        Picture shot;
        // Multisampling changes pixels along the edges, so those mixes may differ from the plain
        // picture in up to 700 pixels; the others get 10.
        const int edges = has(3) ? 700 : 10;
        const auto same = [&]
        { return CountDifferences(plain, shot = CaptureSettled(has(0) ? texture : framebuffer)) <= edges; };
        const bool equal = RunUntil(same);
        if (!equal) shot.Save("failed-mix");
        ASSERT_TRUE(equal) << "mix " << (mix ^ mix >> 1);
        // The upper limit alone would also accept a mix in which multisampling did nothing, hence
        // a lower limit too.
        if (has(3))
        {
            EXPECT_GT(CountDifferences(plain, shot), 50) << "no smooth edges in mix " << (mix ^ mix >> 1);
        }
    }
}

TEST_F(Passes, AViewportLiesAlikeInWindowsAndTexturesAndCutsTheTiles)
{
    const auto card = CreateCard(world, RED, { -1, 1, 2 });
    const auto inset = CreateCamera(world), backdrop = CreateCamera(world);
    const auto texture = CreateTextureBuffer(320, 240);
    backdrop->SetRenderTarget(texture);
    // Puts the backdrop before the inset in the shared texture, as the inset has to draw over its
    // green.
    backdrop->SetOrder(-1);
    // Both cameras stand 100 units above the card, so they contribute nothing but their green
    // clear colour.
    for (const auto& behind : { camera, backdrop })
    {
        behind->SetPosition(0, 100, 0);
        behind->SetClearColor(0, 1, 0);
    }
    inset->SetViewport(200, 20, 80, 80);
    // The tile's position counts from the corner of the whole target, not of the viewport. It
    // would reach from x 250 to 349, but the viewport ends at 279.
    const auto tile = CreateTile(inset, 100, 10);
    tile->SetPosition(250, 80);
    const int effect = inset->AddPostEffect(MakePassThrough());

    // The bits of mix choose colour clearing (1), the texture target (2), multisampling (4) and
    // the effect (8).
    for (int mix = 0; mix < 16; ++mix)
    {
        const bool clears = mix & 1;
        inset->SetClearColor(0, 0, 1);
        inset->SetClearMode(clears ? CLEAR_COLOR | CLEAR_DEPTH : CLEAR_DEPTH);
        inset->SetRenderTarget(mix & 2 ? texture : nullptr);
        inset->SetMsaa(mix & 4 ? 4 : 1);
        mix & 8 ? inset->EnablePostEffect(effect) : inset->DisablePostEffect(effect);
        // The viewport covers x 200 to 279 and y 20 to 99, so the pairs at 279/280 and 99/100 test
        // its last pixel and the first one outside. At 80 pixels high it has 40 pixels per unit at
        // depth 1: the card at (-1, 1, 2) lies at 240 - 20 = 220, 60 - 20 = 40. Without a colour
        // clear, the green from behind must remain inside.
        const std::pair<iVec2, Vec3> expected[] = {
            { { 220, 40 }, RED },
            { { 220, 80 }, clears ? BLUE : GREEN },
            { { 279, 99 }, clears ? BLUE : GREEN },
            { { 279, 100 }, GREEN },
            { { 199, 20 }, GREEN },
            { { 279, 85 }, WHITE },
            { { 280, 85 }, GREEN },
        };
        const auto matches = [&]
        {
            picture = CaptureTexture(*this, mix & 2 ? *texture : *framebuffer);
            return std::ranges::all_of(expected, [&](const auto& e)
                                       { return IsNear(picture.At(e.first.x, e.first.y), e.second); });
        };
        const bool shown = RunUntil(matches);
        if (!shown) picture.Save("failed-viewport");
        ASSERT_TRUE(shown) << "mix " << mix;
    }
}

TEST_F(Passes, ASecondCameraGoesOnWithTheFirstOnesDepthHoweverTheyDraw)
{
    // The wall covers columns 140 to 180 and the green card 160 to 220. They overlap at column
    // 170, where red survives only if the second camera tests against the depth left by the first;
    // at 200 there is just the green card.
    const auto wall = CreateCard(world, RED, { 0, 0, 3 }), behind = CreateCard(world, GREEN, { 1, 0, 4 }, 2);
    const auto second = CreateCamera(world);
    wall->SetRenderLayers(1);
    camera->SetRenderLayers(1);
    behind->SetRenderLayers(2);
    second->SetRenderLayers(2);
    // Clears neither colour nor depth, so the second camera draws on top of what the first left
    // behind.
    second->SetClearMode(ClearMode(0));
    const auto texture = CreateTextureBuffer(320, 240);
    const auto effect = MakePassThrough();
    const auto draw = [&](Camera& drawer, int way)
    {
        drawer.SetMsaa(way == 1 ? 4 : 1);
        drawer.SetSsr(way == 2);
        // Effects are added anew for each mix, so the old ones have to go first or they would pile
        // up.
        drawer.ClearPostEffects();
        if (way == 3) drawer.AddPostEffect(effect);
    };

    // Bits 0 and 1 pick the first camera's way, bits 2 and 3 the second's, and bit 4 the target.
    // Mix 6, for example, gives the first 6 & 3 = 2, SSR, and the second 6 >> 2 & 3 = 1,
    // multisampling.
    for (int mix = 0; mix < 32; ++mix)
    {
        const auto target = mix & 16 ? texture : nullptr;
        // Neighbouring mixes differ by 0.02 in blue, which is why the comparison below uses a
        // tolerance of 0.005.
        const Vec3 clear(0, 0, 0.2f + mix / 50.0f); // tells this mix from the last
        camera->SetClearColor(clear.x, clear.y, clear.z);
        draw(*camera, mix & 3);
        draw(*second, mix >> 2 & 3);
        for (const auto& drawer : { camera, second }) drawer->SetRenderTarget(target);
        const auto matches = [&]
        {
            picture = CaptureTexture(*this, target ? *target : *framebuffer);
            return IsNear(picture.At(20, 20), clear, 0.005f) && IsNear(picture.At(170, 120), RED) &&
                   IsNear(picture.At(200, 120), GREEN);
        };
        const bool shown = RunUntil(matches);
        if (!shown) picture.Save("failed-overlay");
        ASSERT_TRUE(shown) << "mix " << mix;
    }
}

// Averaging raw samples would spoil the edges of very bright surfaces: one sample of 100 and three
// of 0 average to 25, which is shown as full white. Limited to 1 before averaging, they give 0.25,
// a grey the test can count. The boxes are tilted so that their edges cut pixels at many different
// fractions.
TEST_F(Passes, OneBrightSampleDoesNotFillItsPixel)
{
    world->SetAmbientLight(WHITE);
    const auto lamp = CreateBox(world, 2, 2, 0.1f), tube = CreateBox(world, 1, 2, 0.1f);
    lamp->SetPosition(-1.5f, 0, 3);
    tube->SetPosition(1.5f, 0, 3);
    for (const auto& bright : { lamp, tube })
    {
        bright->SetRotation(0, 0, 20);
        bright->SetColor(100, 100, 100);
    }
    const auto glass = CreateMaterial();
    glass->SetTransparent(true);
    tube->SetMaterial(glass);
    camera->SetMsaa(4);
    marker = CreateTile(camera, 20, 10);
    marker->SetPosition(290, 200);
    // Looks at red alone, so the marker, which is green in the returned picture, is not counted.
    const auto isgrey = [](const Vec3& color) { return color.x > 0.1f && color.x < 0.9f; };

    const int effect = camera->AddPostEffect(MakePassThrough());
    // The null entry stands for the framebuffer. With the two textures added below there are three
    // targets, and mix / 8 runs from 0 to 2, with eight mixes of switches for each.
    std::vector<std::shared_ptr<TextureBuffer>> targets{ nullptr };
    // The replacement colour texture gets the same sample count as the buffer, since OpenGL
    // requires the attachments of a framebuffer to agree in it.
    for (const int samples : { 1, 4 })
        targets.emplace_back(CreateTextureBuffer(320, 240, 1, true, samples))
            ->SetColorAttachment(CreateTexture(TEXTURE_2D, 320, 240, TEXTURE_RGBA16, {}, 1, TEXTURE_DEFAULT,
                                               TEXTUREFILTER_LINEAR, samples));
    for (int mix = 0; mix < 24; ++mix)
    {
        const auto target = targets[mix / 8];
        camera->SetRenderTarget(target);
        mix & 1 ? camera->EnablePostEffect(effect) : camera->DisablePostEffect(effect);
        camera->SetRefraction(mix & 2);
        camera->SetSsr(mix & 4);
        Picture shot;
        const auto smooth = [&] { return (shot = CaptureSettled(target ? target : framebuffer)).Count(isgrey) > 300; };
        const bool shown = RunUntil(smooth);
        if (!shown) shot.Save("failed-bright");
        ASSERT_TRUE(shown) << "mix " << mix;
    }
}

TEST_F(Passes, AMultisampledTargetsTextureServesLikeAnyOther)
{
    const auto drawer = CreateCamera(world);
    // The red card sits above the drawer's line of sight, so the picture in the target is not
    // symmetrical and an upside-down reading shows up.
    const auto card = CreateCard(world, RED, { 0, 100.5f, 3 }), screen = CreateCard(world, WHITE, { -1, 0, 3 }, 2);
    drawer->SetPosition(0, 100, 0);
    drawer->SetClearColor(0, 0, 1);
    const auto tile = CreateTile(camera, 100, 100);
    tile->SetPosition(200, 20);
    // The strip with uv.y below 0.1 is at the bottom of the picture: row 235 has uv.y of about
    // 0.02 and so shows the Tint texture instead of the scene.
    const int effect = camera->AddPostEffect(MakeEffect({ Subpass(WriteFragment(
        "image = uv.y < 0.1 ? texture(Tint, uv) : texture(A, uv);", "layout(binding = 5) uniform sampler2D Tint;")) }));

    Picture plain;
    for (const int samples : { 1, 4 })
    {
        const auto target = CreateTextureBuffer(64, 64, 1, true, samples);
        drawer->SetRenderTarget(target);
        GetMaterial(screen).SetTexture(target->GetColorAttachment());
        tile->SetMaterial(screen->lods[0]->meshes[0]->materials[0]);
        camera->SetUniform(effect, u"Tint", target->GetColorAttachment());
        // One pixel for each reader of the texture: the card in the world, the tile and the
        // effect. On the tile, (250, 60) is 40% down from the top, within the red card; read
        // upside down, it would be blue.
        const auto isshown = [](const Picture& picture) {
            return IsNear(picture.At(90, 90), BLUE) && IsNear(picture.At(250, 60), RED) &&
                   IsNear(picture.At(5, 235), BLUE);
        };
        ASSERT_TRUE(Shows(isshown)) << samples;
        if (samples == 1) plain = picture;
    }
    EXPECT_LT(CountDifferences(plain, picture), 400); // its edges
}

TEST_F(Passes, TexturesOfOneSizeKeepTheirOwnPictures)
{
    std::vector<std::shared_ptr<Camera>> drawers;
    std::vector<std::shared_ptr<Model>> walls, screens;
    // Each camera faces a wall that fills its view, and the two stand 200 units apart, so neither
    // sees the other's. The targets have equal size, so if the cameras' intermediate results were
    // mixed up, a screen would show the wrong colour.
    for (const float side : { -1.0f, 1.0f })
    {
        const auto target = CreateTextureBuffer(64, 64);
        drawers.push_back(CreateCamera(world));
        drawers.back()->SetPosition(0, 100 * side, 0);
        drawers.back()->SetRenderTarget(target);
        walls.push_back(CreateCard(world, RED, { 0, 100 * side, 3 }, 20));
        screens.push_back(CreateCard(world, WHITE, { side, 0, 3 }));
        GetMaterial(screens.back()).SetTexture(target->GetColorAttachment());
    }
    const auto effect = MakePassThrough();
    // Settings carry over from one way to the next, so each entry also undoes what its predecessor
    // would leave in the way. Both colours change at every step, so a picture from the previous
    // way cannot pass.
    const std::pair<std::function<void(Camera&)>, std::array<Vec3, 2>> ways[] = {
        { [](Camera&) {}, { RED, GREEN } },
        { [](Camera& drawer) { drawer.SetMsaa(4); }, { BLUE, YELLOW } },
        { [&](Camera& drawer) { drawer.SetMsaa(1), drawer.AddPostEffect(effect); }, { GREEN, RED } },
        { [](Camera& drawer) { drawer.ClearPostEffects(), drawer.SetSsr(true); }, { YELLOW, BLUE } },
    };
    for (const auto& way : ways)
    {
        const auto& [set, colors] = way;
        for (int i = 0; i < 2; ++i) set(*drawers[i]), GetMaterial(walls[i]).SetColor(Vec4(colors[i], 1));
        const auto isright = [&](const Picture& picture)
        { return IsNear(picture.At(120, 120), colors[0]) && IsNear(picture.At(200, 120), colors[1]); };
        ASSERT_TRUE(Shows(isright)) << "way " << &way - ways;
    }
}

TEST_F(Passes, EachBatchHasItsOwnDepthState)
{
    const auto ghost = CreateCard(world, RED, { -2, 0, 3 }), behind = CreateCard(world, GREEN, { -2.6f, 0, 4 });
    GetMaterial(ghost).SetDepthMask(false);
    const auto glass = CreateCard(world, BLUE, { 0, 2, 3 });
    GetMaterial(glass).SetTransparent(true);
    const auto near = CreateCard(world, YELLOW, { 0, 0, 3 }), far = CreateCard(world, RED, { 0, 0, 4 });
    const auto wall = CreateCard(world, RED, { 2, 0, 3 }), overlay = CreateCard(world, GREEN, { 2.6f, 0, 4 });
    GetMaterial(overlay).SetDepthTest(false);
    // These four are meant to come after the other cards, in this order. Near must precede far:
    // yellow then remains in the middle only if near wrote its depth and far was tested against
    // it, although the blended glass came before them.
    for (int order = 1; const auto& later : { behind, near, far, overlay })
        Post(later->rendernode, &Render::RenderNode::SetCullingValue, order++);

    for (const bool prepass : { true, false })
    {
        camera->SetDepthPrepass(prepass);
        // The corner's colour differs between the two rounds, which proves that the picture
        // checked below was drawn with the current prepass setting. Column 62 meets the ghost
        // alone, as the card behind it starts at about 67.
        camera->SetClearColor(0, 0, prepass);
        ASSERT_TRUE(
            Shows([&](const Picture& picture)
                  { return IsNear(picture.At(0, 0), prepass ? BLUE : BLACK) && IsNear(picture.At(62, 120), RED); }));
        EXPECT_TRUE(IsNear(picture.At(80, 120), GREEN)) << "hidden by what writes no depth";
        EXPECT_TRUE(IsNear(picture.Center(), YELLOW)) << "no depth after a blended batch";
        EXPECT_TRUE(IsNear(picture.At(240, 120), GREEN)) << "tested all the same";
    }
}

TEST_F(Passes, ABatchOfMoreTexturesThanUnitsIsSplit)
{
    // Gives 30 distinct colours, from five steps of red and six of green; i = 7 yields (0.5, 0.2,
    // 1).
    const auto colorof = [](int i) { return Vec3(i % 5 / 4.0f, i / 5 / 5.0f, 1); };
    for (int i = 0; i < 30; ++i)
    {
        // Six columns by five rows at 40 pixels apart. Card 7 stands at (-2, -1, 3), which is
        // pixel (80, 160), the same as 40 + 1 * 40 and 200 - 1 * 40 in the check below.
        const auto card = CreateCard(world, WHITE, { i % 6 - 3.0f, i / 6 - 2.0f, 3 }, 0.8f);
        GetMaterial(card).SetTexture(CreatePlainTexture(colorof(i), 2 + i));
        entities.push_back(card);
    }
    ASSERT_TRUE(ShowsColor(40, 200, colorof(0)));
    for (int i = 0; i < 30; ++i) EXPECT_TRUE(IsNear(picture.At(40 + i % 6 * 40, 200 - i / 6 * 40), colorof(i))) << i;
}

TEST_F(Passes, ATextureThatFindsTheTableOfBindingsFullIsAbsentAndLaterOnesAreNot)
{
    const auto card = CreateCard(world, WHITE, { 0, 0, 3 });
    Capture(); // the first frame starts the renderer
    NEEDS_POOLS();
    const auto material = card->lods[0]->meshes[0]->materials[0];
    std::vector<std::shared_ptr<Material>> others;
    for (int n = 0; n < Render::TexturePools::MOST_BINDINGS; ++n)
    {
        // No two sizes are alike: n = 123 gives 24 x 12. Widths end at 50, so none equals the 61 x
        // 61 used below.
        const auto pixmap = CreatePixmap(1 + n % 50, 10 + n / 50);
        others.emplace_back(CreateMaterial())
            ->SetTexture(CreateTexture(TEXTURE_2D, pixmap->size.x, pixmap->size.y, TEXTURE_RGBA, { pixmap }));
    }
    material->SetTexture(CreatePlainTexture(RED, 61));
    // White is the card's own colour, seen when its texture is absent.
    ASSERT_TRUE(ShowsColor(160, 120, WHITE));
    EXPECT_EQ(log.GetErrors().back(), "Error: Failed to make a handle for a texture of 61 x 61");
    log.Clear();

    others.clear();
    const auto isfree = [&]
    {
        size_t pools = 0;
        // The count starts at 0, which would pass the limit by itself, so the result of
        // OnRenderingThread has to be true as well.
        return OnRenderingThread(*this, [&] { pools = Render::TexturePools::Get().CountPools(); }) && pools < 100;
    };
    ASSERT_TRUE(RunUntil(isfree));
    material->SetTexture(CreatePlainTexture(GREEN, 61));
    EXPECT_TRUE(ShowsColor(160, 120, GREEN));
}

TEST_F(Passes, AFamilyWithoutHandlesOrDepthPassDrawsEachSurfaceWithItsTextures)
{
    // The temporary streams close at the end of their statements, so both files are complete
    // before LoadShaderFamily reads them.
    std::ofstream("Own.frag") << "#version 450\n"
                              << Include("Fragment.glsl") << R"(
        in Fragment { FRAGMENT_MEMBERS } In;
        layout(binding = 2) uniform sampler2D image;
        layout(location = 0) out vec4 color;
        void main() { color = texture(image, In.uv) * In.color; })";
    std::ofstream("Own.fam") << R"({"shaderfamily": {"bindlesstextures": false, "dynamic": {"float": {"opaque": {
        "default": {"base": {"vertex": "Shaders/Surface/Static.vert", "fragment": "Own.frag"}}}}}}})";
    const auto create = [&](const Vec3& color, int type, const Vec3& position)
    {
        const auto material = CreateMaterial();
        material->SetShaderFamily(LoadShaderFamily(u"Own.fam"));
        // Slot 2 matches the binding of the sampler in Own.frag.
        material->SetTexture(CreatePlainTexture(color), 2);
        // The box is nearly flat to keep its front at depth 3. With a depth of 1 the front would
        // be at 2.5 and cover 48 pixels instead of 40.
        const auto box = CreateBox(world, 1, 1, 0.001f, 1, 1, 1, type);
        box->SetMaterial(material);
        box->SetPosition(position);
        return box;
    };
    const auto triangles = create(YELLOW, MESH_TRIANGLES, { -2, 0, 3 }), quads = create(BLUE, MESH_QUADS, { 0, 0, 3 });
    const auto instance = triangles->Instantiate(world);
    instance->SetPosition(2, 0, 3);
    // The shader multiplies texture and colour: yellow (1, 1, 0) times (1, 0, 0) is red, which
    // tells the instance from its source.
    instance->SetColor(1, 0, 0);
    const auto behind = CreateCard(world, GREEN, { 0, 0, 4 }, 20);

    ASSERT_TRUE(ShowsColor(0, 0, GREEN));
    EXPECT_TRUE(IsNear(picture.At(80, 120), YELLOW));
    EXPECT_TRUE(IsNear(picture.At(240, 120), RED));
    // An exact count finds holes in the quads as well as places where the green card behind shows
    // through.
    EXPECT_EQ(picture.Count([](const Vec3& color) { return IsNear(color, BLUE); }), 40 * 40);
}

TEST_F(Passes, GlassIsBlendedWhenTheRefractionEffectIsMissing)
{
    const auto wall = CreateCard(world, RED, { 0, 0, 4 }, 4), pane = CreateCard(world, BLUE, { 0, 0, 3 });
    GetMaterial(pane).SetTransparent(true);
    GetMaterial(pane).SetColor(0, 0, 1, 0.5f);
    camera->SetRefraction(true);
    ASSERT_TRUE(ShowsColor(160, 120, Vec3(0.5f, 0, 0.5f)));

    std::shared_ptr<Render::RenderPostEffect> effect;
    // Running it twice puts the effect back; in between, the local pointer holds it. The check
    // between the swaps is an EXPECT, since a failing ASSERT would leave the test before the
    // second swap.
    const auto swap = [&] { Render::RenderingThreadManager::Get().refractioneffect.swap(effect); };
    OnRenderingThread(*this, swap);
    // A new wall colour makes sure that the picture comes from after the swap: half green and half
    // blue instead of half red and half blue.
    GetMaterial(wall).SetColor(0, 1, 0);
    EXPECT_TRUE(ShowsColor(160, 120, Vec3(0, 0.5f, 0.5f)));
    OnRenderingThread(*this, swap);
}

TEST_F(Passes, EffectsChangeGlassThatRefracts)
{
    const auto wall = CreateCard(world, RED, { 0, 0, 4 }, 4), pane = CreateCard(world, BLUE, { 0, 0, 3 });
    GetMaterial(pane).SetTransparent(true);
    GetMaterial(pane).SetColor(0, 0, 1, 0.5f);
    camera->SetRefraction(true);
    camera->AddPostEffect(MakeEffect({ Subpass(WriteFragment("image = vec4(1.0 - texture(A, uv).rgb, 1);")) }));
    // The blend of red and blue is (0.5, 0, 0.5), inverted (0.5, 1, 0.5). If the effect ran before
    // the glass was drawn, the result would be (0, 0.5, 1) instead.
    EXPECT_TRUE(ShowsColor(160, 120, Vec3(0.5f, 1, 0.5f)));
}

TEST_F(Passes, AStaticLightKeepsItsStaticShadowsWhileOthersMove)
{
    world->SetAmbientLight(BLACK);
    const auto wall = CreateBox(world, 20, 20, 0.1f);
    wall->SetPosition(0, 0, 6);
    for (const bool point : { true, false })
    {
        const std::shared_ptr<Light> light = CreateLight(world, point ? LIGHT_POINT : LIGHT_SPOT);
        light->SetRange(0.1f, 20);
        light->SetPosition(0, 0, 2);
        const auto fixed = CreateBox(world, 0.4f), moving = CreateBox(world, 0.4f);
        fixed->SetPosition(-0.5f, 0, 3);
        moving->SetPosition(0.5f, 0, 3);
        fixed->Staticize();
        light->Staticize();

        // The shadows fall two units from the middle of the wall, 40 pixels; the boxes are seen at 20.
        const auto dark = [&](int x, int y) { return picture.Brightness(160 + x, 120 - y) < 0.1f; };
        // Pixel 44 lies outside the boxes, which reach about 30 pixels from the middle, but inside
        // their shadows, which span roughly 20 to 70.
        ASSERT_TRUE(Shows([&](const Picture&) { return dark(-44, 0) && dark(44, 0) && !dark(0, 44); })) << point;
        for (const int y : { 1, -1 })
        {
            moving->SetPosition(0, 0.5f * y, 3);
            // The moving box's shadow must appear in its new place and vanish from the old ones,
            // while the check after it wants the fixed box's shadow still there in the same
            // picture.
            ASSERT_TRUE(Shows([&](const Picture&) { return dark(0, 44 * y) && !dark(44, 0) && !dark(0, -44 * y); }))
                << point;
            EXPECT_TRUE(dark(-44, 0)) << point;
        }
    }
}
