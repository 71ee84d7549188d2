/*
 * Runs small shader chains on a camera and compares pixels with values worked out by hand.
 * WriteFragment, Subpass and MakeEffect assemble an effect, AddPostEffect returns the index under
 * which SetUniform and the enabling calls address it, and ShowsColor waits for the expected colour
 * and leaves the frame in picture. In these shaders A and B are the first and second sampler of a
 * pass. Expected colours are chosen so that a lost pass, a wrong input or a stale uniform gives a
 * different number.
 */
#include "Entities/Cameras/Tile.h"
#include "Models/Mesh.h"
#include "Tests/Renderer/Props.h"

using namespace Corvane;
using namespace Colors;

namespace
{

using Effects = Stage;

// The amount must be three GLSL numbers separated by commas; the fourth component adds nothing to
// alpha.
std::string Add(const std::string& amount)
{
    return WriteFragment("image = texture(A, uv) + vec4(" + amount + ", 0);");
}

}

TEST_F(Effects, AChainRunsInItsOrderThroughOwnTexturesWithTilesOnTop)
{
    camera->SetClearColor(0.1f, 0, 0);
    const auto card = CreateCard(world, BLUE, { -3, 2, 3 });
    const auto tile = CreateTile(camera, 10, 10);
    tile->SetPosition(300, 200);

    // The half-size texture holds its own size and the picture; the passes round it must not lose the thread.
    const std::string half =
        WriteFragment("image = vec4(BufferSize.x / 1600.0, 0, texture(A, uv).b, 1);", "uniform ivec2 BufferSize;");
    // On the background the first pass makes red 0.2. The second writes 160 / 1600 = 0.1 into the
    // half-size texture, and the third doubles the red of PREVPASS to 0.4 and takes green from
    // that texture. PREVPASS must therefore still mean the first pass: the texture's own red would
    // give 0.2.
    camera->AddPostEffect(
        MakeEffect({ Subpass(Add("0.1, 0, 0")), Subpass(half, R"("samplers": ["PREVPASS"], "colorattachments": [0])"),
                     Subpass(WriteFragment("image = vec4(texture(A, uv).r * 2.0, texture(B, uv).rb, 1);"),
                             R"("samplers": ["PREVPASS", 0])") },
                   R"({ "size": [0.5, 0.5] })"));
    // Adds half of the green texture, which lifts green from 0.1 to 0.6. It is a separate effect
    // so that it can be switched off alone.
    const int tint = camera->AddPostEffect(MakeEffect({ Subpass(WriteFragment(
        "image = texture(A, uv) + texture(Tint, uv) * 0.5;", "layout(binding = 5) uniform sampler2D Tint;")) }));
    const auto green = CreatePlainTexture(GREEN);
    camera->SetUniform(tint, u"Tint", green);

    for (const int samples : { 1, 4 })
    {
        camera->SetMsaa(samples);
        camera->EnablePostEffect(tint);
        ASSERT_TRUE(ShowsColor(40, 40, Vec3(0.2f, 0.6f, 1), 0.01f));
        EXPECT_TRUE(IsNear(picture.At(319, 239), Vec3(0.4f, 0.6f, 0), 0.01f));
        // The tile stays pure white, so it is drawn after the effects; the chain would have turned
        // its green into 0.6.
        EXPECT_TRUE(IsNear(picture.At(305, 205), WHITE));
        camera->DisablePostEffect(tint);
        ASSERT_TRUE(ShowsColor(160, 120, Vec3(0.4f, 0.1f, 0), 0.01f));
    }

    // The half-size texture has to shrink with the viewport: 80 / 1600 gives green 0.05 instead of
    // 0.1.
    camera->SetViewport(0, 0, 160, 120);
    EXPECT_TRUE(ShowsColor(150, 110, Vec3(0.4f, 0.05f, 0), 0.01f));
    camera->ClearPostEffects();
    EXPECT_TRUE(ShowsColor(150, 110, Vec3(0.1f, 0, 0), 0.01f));
}

TEST_F(Effects, ThePictureArrivesWhateverTheLastPassIs)
{
    // Each of these closes a chain whose first pass has added 0.5 green. Whether it fails, writes
    // elsewhere or blends in nothing, that first result still has to reach the window.
    const std::pair<const char*, std::string> lastpasses[] = {
        { "broken", Subpass(WriteFragment("nonsense")) },
        { "without a program", R"({ "shader": {} })" },
        { "into a texture", Subpass(Add("1, 1, 1"), R"("colorattachments": [0])") },
        { "into a texture of no known format", Subpass(Add("1, 1, 1"), R"("colorattachments": [1])") },
        { "adding nothing", Subpass(WriteFragment("image = vec4(0);"), R"("blend": [1, 1])") },
        { "with unknown blend factors", Subpass(Add("0, 0, 0"), R"("samplers": ["PREVPASS"], "blend": [5, 6])") },
    };
    expectserrors = true;
    for (float red = 0.1f; const auto& [name, last] : lastpasses)
    {
        camera->ClearPostEffects();
        camera->AddPostEffect(MakeEffect({ Subpass(Add("0, 0.5, 0")), last },
                                         red > 0.45f && red < 0.55f ? R"({}, { "format": 7777 })" : "{}, {}"));
        // Red rises from 0.2 to 0.7 over the cases, so a frame left from the case before can't
        // satisfy the check.
        camera->SetClearColor(red += 0.1f, 0, 0);
        EXPECT_TRUE(ShowsColor(160, 120, Vec3(red, 0.5f, 0))) << name;
    }
    // The nonsense shader is the one expected compile error, and none of the cases may provoke an
    // error from OpenGL itself.
    EXPECT_EQ(log.Count("Error: Failed to compile"), 1);
    EXPECT_EQ(log.Count("Error: OpenGL"), 0);
    log.Clear();
}

TEST_F(Effects, UniformsArriveAsTheirTypesAskForThem)
{
    // Red is 3 * 0.1 + 0.1 = 0.4 and green 0.5 + 0.25 = 0.75, from the first column of one matrix
    // and the translation of the other. A wrong stride or a transposed matrix would read other
    // elements.
    const int effect = camera->AddPostEffect(MakeEffect({ Subpass(WriteFragment(
        "image = vec4(count.y * 0.1 + level, turn[0].y + place[3].x, color.b, 1);",
        "uniform ivec2 count; uniform float level; uniform mat3 turn; uniform mat4 place; uniform vec3 color;")) }));
    Mat4 place;
    place.t.x = 0.25f;
    camera->SetUniform(effect, u"count", iVec2(9, 3));
    camera->SetUniform(effect, u"level", 0.1f);
    camera->SetUniform(effect, u"turn", Mat3(Vec3(0, 0.5f, 0), Vec3(0, 0, 0), Vec3(0, 0, 0)));
    camera->SetUniform(effect, u"place", place);
    // Integers are given for a float vector and have to be converted; copied bit by bit, a 1 would
    // be almost zero.
    camera->SetUniform(effect, u"color", iVec3(0, 0, 1));
    // A name that the shader doesn't have must leave the other values undisturbed.
    camera->SetUniform(effect, u"unknown", 1);
    EXPECT_TRUE(ShowsColor(160, 120, Vec3(0.4f, 0.75f, 1)));
}

TEST_F(Effects, MaterialsEntitiesAndHandlesLeadToTheirRecords)
{
    // Red multiplies the material's 0.8 by its texture's 0.5, green is the height of the entity,
    // and blue comes from a bare texture handle.
    const int effect = camera->AddPostEffect(MakeEffect({ Subpass(WriteFragment(
        R"(float red = MATERIAL(paint).color.r * SampleTexture(MATERIAL_TEXTURE(paint, 0), uv).r;
           image = vec4(red, thing < 0 ? 1.0 : NODE(uint(thing)).position.y, SampleTexture(handle, uv).b, 1);)",
        Include("MaterialBlending.glsl") + "uniform uint paint; uniform int thing; uniform uvec2 handle;")) }));
    const auto paint = CreateUnlitMaterial(Vec3(0.8f));
    paint->SetTexture(CreatePlainTexture(Vec3(0.5f), 8));
    // Lies behind the camera, so the card can reach the picture by way of its record but not by
    // being drawn.
    std::shared_ptr<Entity> thing = CreateCard(world, WHITE, { 0, 0.3f, -5 });
    camera->SetUniform(effect, u"paint", paint);
    camera->SetUniform(effect, u"thing", thing);
    // No variable here holds on to this texture, yet its 0.6 is expected in both pictures.
    camera->SetUniform(effect, u"handle", CreatePlainTexture(Vec3(0.6f), 16));
    ASSERT_TRUE(ShowsColor(160, 120, Vec3(0.4f, 0.3f, 0.6f)));
    // The uniform may not keep the entity alive. Once it is gone the shader receives a negative
    // number and green becomes 1.
    thing = nullptr;
    EXPECT_TRUE(ShowsColor(160, 120, Vec3(0.4f, 1, 0.6f)));
}

TEST_F(Effects, SamplersHoldWhatTheirNamesSayInEveryCompany)
{
    const auto wall = CreateBox(world, 4, 20, 2); // half the width of the picture
    wall->SetPosition(0, 0, 2.5f);
    const auto material = CreateMaterial();
    material->SetColor(0.2f, 0.4f, 0.8f);
    material->SetMetalness(0.3f);
    material->SetRoughness(0.9f);
    wall->SetMaterial(material);
    // The box's front lies at z = 1.5. With a range from 1 to 3 its depth is 3 * 0.5 / (1.5 * 2) =
    // 0.5, the same whichever end of the range counts as zero.
    camera->SetRange(1, 3);

    // Each expression maps the sampler into visible colours. The front's normal (0, 0, -1) becomes
    // (0.5, 0.5, 0), roughness is in green and metalness in blue, and the transparency texture is
    // black here, so 0.7 remains.
    const std::tuple<std::string, std::string, Vec3> cases[] = {
        { "ZPOSITION", "texture(B, uv).rrr * 0.1", Vec3(0.15f) },
        { "ALBEDO", "texture(B, uv).rgb", Vec3(0.2f, 0.4f, 0.8f) },
        { "NORMAL", "texture(B, uv).rgb * 0.5 + 0.5", Vec3(0.5f, 0.5f, 0) },
        { "METALLICROUGHNESS", "vec3(0, texture(B, uv).gb)", Vec3(0, 0.9f, 0.3f) },
        { "DEPTH", "texture(B, uv).rrr", Vec3(0.5f) },
        { "TRANSPARENCY", "texture(B, uv).rgb + 0.7", Vec3(0.7f) },
    };
    for (const int samples : { 1, 4 })
    {
        camera->SetMsaa(samples);
        camera->ClearPostEffects();
        for (const auto& [name, expression, expected] : cases) // each joins those before it, and moves their numbers
        {
            camera->AddPostEffect(MakeEffect({ Subpass(WriteFragment("image = vec4(" + expression + ", 1);"),
                                                       R"("samplers": ["PREVPASS", ")" + name + "\"]") }));
            ASSERT_TRUE(ShowsColor(160, 120, expected)) << name << " with " << samples;
        }
    }
}

TEST_F(Effects, LevelsCanBeDrawnAndAveraged)
{
    // Twenty units wide and centred at x = -10, the card ends in the middle of the picture, so
    // half is white and half black.
    const auto half = CreateCard(world, WHITE, { -10, 0, 3 }, 20);
    // Level 2 of the 320 wide texture measures 80, hence green 0.8, while level 0 was never drawn
    // and gives blue 0. Asking for level 20 is clamped to the last level, the average of 0.5. The
    // 99 levels requested are far more than this size has.
    camera->AddPostEffect(MakeEffect(
        { Subpass(WriteFragment("image = vec4(0, BufferSize.x / 100.0, 0, 1);", "uniform ivec2 BufferSize;"),
                  R"("colorattachments": [0], "mipLevel": 2)"),
          Subpass(WriteFragment(
                      "image = vec4(textureLod(A, uv, 20).r, textureLod(B, uv, 2).g, textureLod(B, uv, 0).g, 1);"),
                  R"("samplers": ["AVGLUMINANCE", 0])") },
        R"({ "miplevels": 99 })"));
    // This corner is in the black half, so its red can come from nothing but the average.
    EXPECT_TRUE(ShowsColor(319, 0, Vec3(0.5f, 0.8f, 0)));
}

TEST_F(Effects, TheMultisampledProgramRunsOnlyWithSamples)
{
    const std::string programs = WriteFragment("image = vec4(1, 0, 0, 1);") + ", " +
                                 WriteFragment("image = vec4(0, textureSamples(B) / 8.0, 0, 1);", "", "fragmentMS");
    // One pass carries two programs. Without multisampling the plain one gives red; with four
    // samples the other gives 4 / 8 = 0.5 green.
    camera->AddPostEffect(MakeEffect({ Subpass(programs, R"("samplers": ["PREVPASS", "DEPTH"])") }));
    ASSERT_TRUE(ShowsColor(160, 120, RED));
    camera->SetMsaa(4);
    EXPECT_TRUE(ShowsColor(160, 120, Vec3(0, 0.5f, 0)));
}

TEST_F(Effects, OneFileLooksTheSameInWindowsAndTextures)
{
    const auto card = CreateCard(world, BLUE, { -2, 1, 3 });
    // Red rises with uv.y, and the logo is read with its vertical flipped, so a target that is
    // upside down changes both. In the window's upper left uv.y is about 1, which gives red 0.5
    // and hits the logo's white first pixel.
    const int effect = camera->AddPostEffect(MakeEffect({ Subpass(
        WriteFragment("image = texture(A, uv) + vec4(uv.y * 0.5, texture(Logo, vec2(uv.x, 1.0 - uv.y)).r, 0, 0);",
                      "layout(binding = 5) uniform sampler2D Logo;")) }));
    const auto logo = CreatePixmap(2, 2);
    logo->WritePixel(0, 0, Vec4(1, 1, 1, 1));
    camera->SetUniform(
        effect, u"Logo",
        CreateTexture(TEXTURE_2D, 2, 2, TEXTURE_RGBA, { logo }, 1, TEXTURE_DEFAULT, TEXTUREFILTER_NEAREST));

    for (const iVec4& viewport : { iVec4(0, 0, 320, 240), iVec4(20, 10, 200, 150) })
    {
        camera->SetViewport(viewport.x, viewport.y, viewport.z, viewport.w);
        // The round before left the camera drawing into a texture; the reference has to come from
        // the window.
        camera->SetRenderTarget(nullptr);
        ASSERT_TRUE(ShowsColor(viewport.x + 2, viewport.y + 2, Vec3(0.5f, 1, 0)));
        // A copy, because the captures below overwrite picture.
        const Picture window = picture;
        for (const int samples : { 1, 4 })
        {
            const auto target = CreateTextureBuffer(320, 240, 1, true, samples);
            camera->SetRenderTarget(target);
            const auto same = [&]
            {
                picture = CaptureTexture(*this, *target);
                int differences = 0; // nobody has drawn beside the viewport
                for (int y = viewport.y; y < viewport.y + viewport.w; ++y)
                    for (int x = viewport.x; x < viewport.x + viewport.z; ++x)
                        differences += !IsNear(picture.At(x, y), window.At(x, y), 0.02f);
                // A few pixels may differ, as edges do with multisampling.
                return differences < 10;
            };
            const bool equal = RunUntil(same);
            if (!equal) picture.Save("failed-target");
            EXPECT_TRUE(equal) << samples;
        }
    }
}

TEST_F(Effects, ValuesBelongToOneCamerasEffect)
{
    // The defaults stand in the shader: green times scale[1], which is 0.5. The second array
    // element is used so that an array cut to its first entry would show as black.
    const auto effect = MakeEffect(
        { Subpass(WriteFragment("image = vec4(tint * scale[1], 1);",
                                "uniform vec3 tint = vec3(0, 1, 0); uniform float scale[2] = { 0.0, 0.5 };")) });
    const auto right = CreateCamera(world);
    camera->SetViewport(0, 0, 160, 240);
    right->SetViewport(160, 0, 160, 240);
    right->AddPostEffect(effect);
    // Both cameras share one effect object, so a value stored in it would colour the right half
    // too.
    camera->SetUniform(camera->AddPostEffect(effect), u"tint", RED);
    ASSERT_TRUE(ShowsColor(80, 120, RED * 0.5f));
    EXPECT_TRUE(IsNear(picture.At(240, 120), GREEN * 0.5f));

    camera->ClearPostEffects();
    // The same effect added anew must start from the shader's defaults, not from the red given
    // earlier.
    camera->AddPostEffect(effect);
    EXPECT_TRUE(ShowsColor(80, 120, GREEN * 0.5f));
}
