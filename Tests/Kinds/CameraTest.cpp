/*
 * Checks cameras, their post effects and the tiles drawn on them, mostly by holding one answer of
 * the engine against another: where Project puts a point, the picture must show it and Pick must
 * find it. The fixture builds on Stage and adds coloured boxes and small post effects, which it
 * writes to a temporary folder and loads from there. Tests set up a scene, let Shows or ShowsColor
 * judge the picture, then change a setting and look again, so the order of steps within a test
 * matters. Random scenes are seeded to repeat from run to run.
 */
#include "Brushes/ConvexHull.h"
#include "Entities/Cameras/Tile.h"
#include "Files/Path.h"
#include "Graphics/Materials/PostEffect.h"
#include "Rendering/OpenGL/Nodes/RenderCamera.h"
#include "Tests/Kinds/Kinds.h"

#include <filesystem>
#include <fstream>

using namespace Corvane;

namespace
{

class Cameras : public Stage
{
protected:
    // A test that made no effect has no folder; remove_all then just returns 0.
    ~Cameras() override { std::filesystem::remove_all(folder); }

    std::shared_ptr<Model> AddBox(const Vec3& position, const Vec3& color, float size = 1)
    {
        const auto box = CreateBox(world, size);
        box->SetPosition(position);
        box->SetMaterial(CreateUnlit(color));
        box->SetPickMode(PICK_MESH);
        return box;
    }

    /// One pass that shows an expression of `scene` and of these uniforms.
    std::shared_ptr<PostEffect> MakeEffect(const std::string& uniforms, const std::string& color)
    {
        // The copy creates the folder and places the include files beside the shaders. It runs for
        // the first effect alone, since copying onto existing files would throw.
        if (effects == 0) std::filesystem::copy(std::string(AppDir().ToUtf8()) + "/Shaders/Include", folder);
        // Counts from 1, so the first effect lives in 1.frag and 1.fx; the reload test relies on
        // these names.
        const std::string name = folder / std::to_string(++effects);
        // The stream is a temporary, closed at the end of the statement, so the file is complete
        // before it is loaded. The colour lands inside vec4(..., 1), so both a vec3 expression and
        // three numbers such as "Level, 0, 0" fit.
        std::ofstream(name + ".frag") << "#version 450\n#include \"Textures.glsl\"\n"
                                      << "layout(binding = 0) uniform sampler2D Scene;\n"
                                      << "layout(location = 0) in vec2 TexCoords;\nout vec4 Image;\n"
                                      << uniforms << "\nvoid main() { vec3 scene = texture(Scene, TexCoords).rgb;\n"
                                      << "Image = vec4(" << color << ", 1); }\n";
        // PREVPASS feeds the sampler at binding 0, so `scene` is what the previous effect left,
        // and effects can be chained.
        std::ofstream(name + ".fx") << R"({ "posteffect": { "subpasses": [ { "samplers": ["PREVPASS"], )"
                                    << R"("shader": { "float32": { "fragment": ")" << name << R"(.frag" } } } ] } })";
        return LoadPostEffect(WString(name + ".fx"));
    }

    // The fresh Uuid keeps tests and parallel runs out of each other's files.
    const std::filesystem::path folder = std::filesystem::temp_directory_path() / std::string(Uuid());
    int effects = 0;
};

TEST_F(Cameras, ProjectsAndUnprojects)
{
    const auto target = CreateTextureBuffer(200, 100);
    // The middle of the target is (100, 50), and at zoom 1 half the height, 50 pixels, spans one
    // unit at distance one. So x = 100 + 10 / 10 * 50 = 150, y = 50 - 50 = 0, and z keeps the
    // depth of 10.
    EXPECT_TRUE(Near(camera->Project(Vec3(10, 10, 10), target), Vec3(150, 0, 10)));
    const auto flat = CreateCamera(world, PROJECTION_ORTHOGRAPHIC);
    flat->SetZoom(2);
    // Without perspective the zoom is the number of pixels per unit: x = 100 + 10 * 2 = 120 and y
    // = 50 - 5 * 2 = 40. The depth of 3 comes back although it lies outside the range of -1 to 1.
    EXPECT_TRUE(Near(flat->Project(Vec3(10, 5, 3), target), Vec3(120, 40, 3)));
    EXPECT_EQ(flat->GetRange(), Vec2(-1, 1));

    Seed(1);
    for (int i = 0; i < 200; i++)
    {
        Camera& eye = i % 2 ? *camera : *flat;
        eye.SetPosition(RandomVec3(20));
        eye.SetRotation(RandomVec3(180));
        eye.SetZoom(Random(0.5f, 8));
        // The point is chosen in the eye's own space, shifted 8 ahead along z, and then taken to
        // the world, so it follows whatever position and rotation were drawn.
        const Vec3 point = eye.matrix * (RandomVec3(5) + Vec3(0, 0, 8));
        ASSERT_TRUE(Near(eye.Unproject(eye.Project(point, target), target), point));
    }

    EXPECT_ANY_THROW(camera->Project(Vec3(), nullptr));
    camera->SetProjectionMode(PROJECTION_NONE);
    EXPECT_ANY_THROW(camera->Unproject(Vec3(), target));
    EXPECT_FALSE(CreateCamera(world, PROJECTION_NONE));
    // The three failures, a null target, a camera without projection and one created without it,
    // must add up to three messages.
    EXPECT_EQ(log.Count("Target must not be NULL") + log.Count("Invalid projection mode.") + log.Count("perpective"),
              3);
    log.Clear();
}

TEST_F(Cameras, DrawsAndPicksWhereItProjects)
{
    const auto box = AddBox(Vec3(), Vec3(1, 0, 0), 0.2f);
    camera->SetRange(0.1f, 50);
    Seed(2);
    // Perspective comes twice so that the way back from orthographic is tested too.
    for (const auto mode : { PROJECTION_PERSPECTIVE, PROJECTION_ORTHOGRAPHIC, PROJECTION_PERSPECTIVE })
    {
        camera->SetProjectionMode(mode);
        // The two modes measure zoom differently: orthographic in pixels per unit, which makes the
        // box 9 pixels wide at 45, perspective as a factor.
        camera->SetZoom(mode == PROJECTION_ORTHOGRAPHIC ? 45 : Random(1, 2));
        camera->SetPosition(RandomVec3(20));
        camera->SetRotation(RandomVec3(180));
        box->SetPosition(camera->matrix * (RandomVec3(1.5f) + Vec3(0, 0, 6)));
        const Vec3 pixel = camera->Project(box->position, framebuffer);
        EXPECT_TRUE(Shows(
            [&](const Picture& picture)
            {
                const iVec4 red = FindPixels(picture, IsRed);
                // FindPixels gives the first and last pixel, both included, hence the + 1 for the
                // middle: 10 to 109 has its middle at 60.
                return std::abs((red.x + red.z + 1) * 0.5f - pixel.x) < 1.1f &&
                       std::abs((red.y + red.w + 1) * 0.5f - pixel.y) < 1.1f;
            }));
        EXPECT_EQ(camera->Pick(framebuffer, pixel.x, pixel.y).entity, box);
        // From its middle to a corner the box measures 0.17 units, under 8 pixels at zoom 45, so
        // 15 pixels aside is a miss.
        EXPECT_FALSE(camera->Pick(framebuffer, pixel.x + 15, pixel.y).success);
    }
}

TEST_F(Cameras, ProjectsAndPicksInItsViewport)
{
    const auto box = AddBox(Vec3(1, 0.5f, 4), Vec3(1, 0, 0), 0.2f);
    // The viewport's middle lies at x = 240, and half its height is 50. The box is then expected
    // at x = 240 + 1 / 4 * 50 * 2 = 265 in perspective and at 240 + 50 = 290 in orthographic, so a
    // projection that ignored the viewport would miss it.
    camera->SetViewport(170, 20, 140, 100);
    for (const auto& [mode, zoom] : { std::pair(PROJECTION_PERSPECTIVE, 2.0f), { PROJECTION_ORTHOGRAPHIC, 50.0f } })
    {
        camera->SetProjectionMode(mode);
        camera->SetZoom(zoom);
        const Vec3 pixel = camera->Project(box->position, framebuffer);
        EXPECT_TRUE(ShowsColor(Round(pixel.x), Round(pixel.y), Vec3(1, 0, 0)));
        EXPECT_TRUE(Near(camera->Unproject(pixel, framebuffer), box->position));
        EXPECT_EQ(camera->Pick(framebuffer, pixel.x, pixel.y).entity, box);
    }
}

TEST_F(Cameras, FrustumAndBoundsFollowEveryMove)
{
    const auto ahead = AddBox(Vec3(0, 0, 20), Vec3(1)), aside = AddBox(Vec3(20, 0, 0), Vec3(1));
    const auto carrier = CreatePivot(world);
    // Each move turns an eye from +z to +x by another route: rotation, alignment, a mirrored
    // matrix, pointing at an entity, and a parent that turns while the eye itself is not touched.
    const std::function<void(Camera&)> moves[] = {
        [](Camera& eye) { eye.SetRotation(0, 90, 0); },
        [](Camera& eye) { eye.AlignToVector(1, 0, 0); },
        [](Camera& eye) { eye.SetMatrix(Mat4(Vec3(), Vec3(0, 90, 0), Vec3(-1, 1, 1))); },
        [&](Camera& eye) { eye.Point(aside); },
        [&](Camera& eye)
        {
            eye.SetParent(carrier);
            carrier->Turn(0, 90, 0);
        },
    };
    for (const auto& move : moves)
    {
        SCOPED_TRACE(&move - moves);
        const auto eye = CreateCamera(world);
        // Asking before the move matters: a frustum kept from this call and not renewed would fail
        // the check after it.
        EXPECT_TRUE(!eye->IsCulled(ahead) && eye->IsCulled(aside));
        move(*eye);
        EXPECT_TRUE(eye->IsCulled(ahead) && !eye->IsCulled(aside));
        // Looking along +x, the bounds begin at the near distance of 0.1. At 90 degrees the view
        // is as wide to each side as it is deep, so the far distance of 1000 gives -1000 in y and
        // z.
        EXPECT_TRUE(Near(eye->GetBounds().min, Vec3(0.1f, -1000, -1000), 0.01f));
        eye->SetRange(1, 10);
        // The box stands 20 away, beyond the new far distance of 10.
        EXPECT_TRUE(eye->IsCulled(aside));
    }
}

TEST_F(Cameras, BearsSettingsThatGiveNoPicture)
{
    const auto box = AddBox(Vec3(0, 0, 3), Vec3(1, 0, 0));
    // For these values the culling, picking and drawing results are ignored; the calls just have
    // to return, while the bounds must stay finite.
    for (const float value : { 0.0f, 180.0f, -5.0f, INFINITY, NAN })
    {
        camera->SetFov(value);
        camera->SetRange(value, 1);
        EXPECT_TRUE(IsFinite(camera->GetBounds().size)) << value;
        camera->IsCulled(box);
        camera->Pick(framebuffer, value, 10);
        Frame();
    }
    // Sound settings must bring the picture back, so no bad value may linger in the camera.
    camera->SetFov(90);
    camera->SetRange(0.1f, 100);
    EXPECT_TRUE(ShowsColor(160, 120, Vec3(1, 0, 0)));
}

TEST_F(Cameras, EffectsTakeUniformsBeforeTheirFirstFrame)
{
    const auto texture = CreatePlainTexture(Vec4(1, 0, 0, 1));
    EXPECT_EQ(camera->AddPostEffect(MakeEffect("uniform uvec2 Stamp;", "HasTexture(Stamp) ? SampleTexture(Stamp, "
                                                                       "TexCoords).rgb : vec3(0)")),
              0);
    EXPECT_EQ(camera->AddPostEffect(
                  MakeEffect("uniform mat3 Turn; uniform ivec2 Blue;", "Turn * scene + vec3(0, 0, Blue.y)")),
              1);
    // Set before any frame has been drawn, so the values must be kept until the effects first run.
    camera->SetUniform(0, u"Stamp", texture);
    camera->SetUniform(1, u"Turn", Mat3(Vec3(0, 1, 0), Vec3(0, 0, 1), Vec3(1, 0, 0)));
    camera->SetUniform(1, u"Blue", iVec2(0, 1));
    // The first effect turns the screen red. Turn maps red to its first vector (0, 1, 0), and
    // Blue.y adds 1 to blue, which gives (0, 1, 1). A transposed matrix would show plain blue
    // instead.
    EXPECT_TRUE(ShowsColor(10, 10, Vec3(0, 1, 1)));
    // Scripts count effects from 1, so 2 is the effect with index 1 here. Without it the red of
    // the first pass remains.
    ASSERT_TRUE(Script("camera:DisablePostEffect(2)"));
    EXPECT_TRUE(ShowsColor(10, 10, Vec3(1, 0, 0)));
    ASSERT_TRUE(Script("camera:EnablePostEffect(2) camera:SetUniform(1, 'Stamp', nil)"));
    // Without its texture the first effect gives black, so only the 1 from Blue is left. That
    // value has outlived the disabling.
    EXPECT_TRUE(ShowsColor(10, 10, Vec3(0, 0, 1)));

    // Two effects have the indices 0 and 1; 2 and -1 lie just outside and must throw.
    EXPECT_ANY_THROW(camera->SetUniform(2, u"Blue", 1));
    EXPECT_ANY_THROW(camera->EnablePostEffect(-1));
    log.Clear();
}

TEST_F(Cameras, AReloadedEffectShowsAndKeepsItsUniforms)
{
    const auto effect = MakeEffect("uniform float Level;", "Level, 0, 0");
    camera->AddPostEffect(effect);
    camera->SetUniform(0, u"Level", 1.0f);
    ASSERT_TRUE(ShowsColor(10, 10, Vec3(1, 0, 0)));
    MakeEffect("uniform float Level;", "0, Level, 0");
    // 1.fx now holds the text of 2.fx, which names 2.frag. Reloading the first effect thus picks
    // up the new shader, and green at full strength shows that Level is still 1.
    std::filesystem::rename(folder / "2.fx", folder / "1.fx");
    ASSERT_TRUE(effect->Reload());
    EXPECT_TRUE(ShowsColor(10, 10, Vec3(0, 1, 0)));
}

TEST_F(Cameras, ACopyHasTheSourcesEffectsOnce)
{
    // A new camera takes these defaults, so a copy that took them and then the source's effects as
    // well would count two.
    world->cameradefaults.posteffects = { MakeEffect("", "scene") };
    world->cameradefaults.fog = true;
    const auto source = CreateCamera(world, PROJECTION_ORTHOGRAPHIC);
    source->SetRenderTarget(CreateTextureBuffer(8, 8));
    source->SetZoom(7);
    // CreateCamera gives nothing for this mode, so the copy has to get it in another way. It is
    // set last, after the orthographic camera has received its range of -1 to 1.
    source->SetProjectionMode(PROJECTION_NONE);
    const auto copy = std::static_pointer_cast<Camera>(source->Copy());
    EXPECT_EQ(copy->CountPostEffects(), 1);
    EXPECT_EQ(copy->GetProjectionMode(), PROJECTION_NONE);
    EXPECT_EQ(copy->GetRange(), Vec2(-1, 1));
    EXPECT_EQ(copy->GetZoom(), 7);
    EXPECT_EQ(copy->GetRenderTarget(), source->GetRenderTarget());
    EXPECT_TRUE(copy->GetFog());
}

TEST_F(Cameras, DrawsIntoATextureOnRequest)
{
    const auto buffer = CreateTextureBuffer(32, 32);
    const auto spy = CreateCamera(world);
    // High above the scene the spy sees no box, so its buffer holds nothing but the clear colour,
    // which the monitor then shows.
    spy->SetPosition(0, 100, 0);
    spy->SetRenderTarget(buffer);
    spy->SetClearColor(0, 1, 0);
    const auto monitor = AddBox(Vec3(0, 0, 2), Vec3(1));
    const auto screen = CreateUnlit();
    screen->SetTexture(buffer->GetColorAttachment());
    monitor->SetMaterial(screen);
    ASSERT_TRUE(ShowsColor(160, 120, Vec3(0, 1, 0)));

    spy->SetRealtime(false);
    spy->SetClearColor(0, 0, 1);
    camera->SetClearColor(1, 0, 0);
    // The red corner proves that a new frame was drawn after the changes; the centre, still green,
    // therefore shows that the spy did not draw again by itself.
    ASSERT_TRUE(ShowsColor(2, 2, Vec3(1, 0, 0)));
    EXPECT_TRUE(IsNear(picture.Center(), Vec3(0, 1, 0)));
    // One request is enough to bring the new clear colour into the buffer.
    spy->Render();
    EXPECT_TRUE(ShowsColor(160, 120, Vec3(0, 0, 1)));
}

TEST_F(Cameras, ServesScripts)
{
    // The filter gets each entity with the extra value and leaves out those for which it returns
    // false; leaving out the near box uncovers the far one. A fov of 60 means a zoom of 1 /
    // tan(30°), the square root of 3. An unsupported sample count of 3 reads back as 0.
    EXPECT_TRUE(Script(R"(
        local near, far = CreateBox(world), CreateBox(world)
        near:SetPosition(0, 0, 3) far:SetPosition(0, 0, 6)
        assert(camera:Pick(framebuffer, 160, 120, 0, true).entity == near)
        assert(camera:Pick(framebuffer, Vec2(160, 120)).success)
        local function others(entity, extra) return entity ~= extra end
        assert(camera:Pick(framebuffer, 160, 120, 0, true, others, near).entity == far)
        assert(not camera:Pick(framebuffer, Vec2(160, 120), 0, true, function() return false end).success)

        camera.fov = 60
        assert(math.abs(camera.zoom - math.sqrt(3)) < 1e-5 and camera.debug.zoom == camera.zoom)
        camera:SetFogColor(1, 0, 0)
        assert(camera:GetFogColor() == Vec4(1, 0, 0, 1))
        camera:SetMsaa(3)
        assert(camera:GetMsaa() == 0)
        assert(Camera(camera) == camera and Camera(near) == nil and CreateCamera(nil):GetWorld() == nil)
        assert(not pcall(camera.AddPostEffect, camera, nil))
    )"));
}

// Tiles

TEST_F(Cameras, TilesCoverTheirPixelsInTheirOrder)
{
    const auto red = CreateTile(camera, 100, 50);
    red->SetPosition(10, 20);
    red->SetColor(1, 0, 0);
    const auto shows = [&](const iVec4& box, int count)
    {
        return Shows([&](const Picture& picture)
                     { return FindPixels(picture, IsRed) == box && picture.Count(IsRed) == count; });
    };
    // Both corners count as inside: 10 + 100 - 1 = 109 and 20 + 50 - 1 = 69.
    EXPECT_TRUE(shows(iVec4(10, 20, 109, 69), 5000));
    auto cover = CreateTile(camera, 50, 100);
    // The later tile of equal order lies on top and hides 40 columns by 50 rows, 2000 of the 5000
    // pixels.
    EXPECT_TRUE(shows(iVec4(50, 20, 109, 69), 3000));
    red->SetOrder(1);
    red->SetClipRegion(0, 0, 30, 25);
    // The higher order lifts the red tile above the cover. The clip region counts from the
    // screen's corner and leaves 20 by 5 pixels.
    EXPECT_TRUE(shows(iVec4(10, 20, 29, 24), 100));
    // A region with NaN in it must not clip at all, as the full 5000 pixels below show.
    red->SetClipRegion(0, 0, NAN, 25);
    red->SetPosition(200, 100);
    red->MidHandle();
    red->SetRotation(90);
    // Turned about its middle at (200, 100), the tile is 50 wide and 100 high.
    EXPECT_TRUE(shows(iVec4(175, 50, 224, 149), 5000));
    red->SetScale(0.5f, 2); // it still turns about its middle
    // Scale applies to the tile's own sides before the turn: 100 by 50 becomes 50 by 100, which
    // stands on the screen as 100 wide and 50 high.
    EXPECT_TRUE(shows(iVec4(150, 75, 249, 124), 5000));

    red->SetHidden(true);
    cover = CreateTile(camera, 30, 20, true);
    cover->SetColor(1, 0, 0);
    // The last argument asks for an outline one pixel thick: 2 * 30 + 2 * 18 = 96 pixels.
    EXPECT_TRUE(shows(iVec4(0, 0, 29, 19), 96));
    // Dropping the last pointer must take the tile off the screen; the camera may not keep it
    // alive.
    cover = nullptr;
    EXPECT_TRUE(Shows([](const Picture& picture) { return picture.Count(IsLit) == 0; }));
}

TEST_F(Cameras, SortsTilesWhateverTheirDepth)
{
    Seed(3);
    std::vector<std::shared_ptr<Tile>> tiles;
    for (int i = 0; i < 300; i++)
    {
        const auto& tile = tiles.emplace_back(i == 0 ? CreateTile(camera, 1, 1) : tiles[0]->Instantiate(camera));
        tile->SetOrder(Round(Random(2)));
        // Whole numbers from a small range make many ties, and every fifth tile has no valid depth
        // at all.
        tile->SetPosition(0, 0, i % 5 == 0 ? NAN : std::round(Random(3)));
    }
    camera->SyncTiles();
    // fmin returns the other argument for NaN, so such tiles count as depth 9 and come last within
    // their order.
    const auto key = [](const auto& tile) { return std::pair(tile->GetOrder(), std::fmin(tile->GetPosition().z, 9)); };
    // The sort is stable, so tiles equal in order and depth must keep the order in which they were
    // made. Draw indices begin at 1.
    std::ranges::stable_sort(tiles, {}, key);
    for (int i = 0; i < 300; i++) ASSERT_EQ(tiles[i]->GetDrawIndex(), i + 1);
}

}
