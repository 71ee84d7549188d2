/*
 * Follows shader programs from their source to the pixel they draw: uniforms, errors, reloads,
 * variants, SPIR-V, and the choice of a program from a family. The tests write small sources into
 * their folder, build programs from them, and then look at a pixel or at the lines that the
 * renderer reports. Modules are changed on one side and used through `render` on the other, so a
 * Sync has to stand between a Reload or SetModule and the next use of the program.
 */
#include "Tests/Programs/Fixture.h"

#include "Graphics/Materials/ShaderFamily.h"
#include "Graphics/Materials/ShaderModule.h"
#include "Rendering/OpenGL/RenderMaterial.h"
#include "Rendering/OpenGL/RenderShaderFamily.h"

using namespace Corvane;
using namespace Corvane::Render;
using testing::ElementsAre;
using testing::HasSubstr;

TEST_F(Programs, AUniformTakesWhatFitsItsType)
{
    using Set = void (*)(RenderShader&);
    // Static, so that the lambdas can name these arrays without a capture; only a lambda without
    // captures turns into the plain pointer `Set`.
    static constexpr float floats[] = { 1, 2, 3, 4, 5, 6 };
    static constexpr int32_t ints[] = { 7, 8 };
    // A case is a declaration, an expression for the color, a setter and the pixel expected.
    // Numbers are converted to the uniform's type: -2.6 reaches an int as -3, so it is rounded and
    // not cut to -2. An unsigned number must not pass through a float, which would round
    // 0xFFFFFF07 and lose the 7 in its lowest byte.
    const std::tuple<const char*, const char*, Set, Vec4> cases[] = {
        { "float u", "vec4(u)", [](RenderShader& s) { s.SetUniform("u", 3); }, { 3, 3, 3, 3 } },
        { "int u", "vec4(u)", [](RenderShader& s) { s.SetUniform("u", -2.6f); }, { -3, -3, -3, -3 } },
        { "uint u",
          "vec4(u + 1u)",
          [](RenderShader& s)
          {
              // The 5 gives the next call something to replace. Were -2 refused, the pixel would
              // show 5 + 1; it becomes 0 instead, and 0 + 1 shows 1.
              s.SetUniform("u", 5);
              s.SetUniform("u", -2.0f);
          },
          { 1, 1, 1, 1 } },
        { "uint u", "vec4(u & 0xFFu)", [](RenderShader& s) { s.SetUniform("u", 0xFFFFFF07u); }, { 7, 7, 7, 7 } },
        { "int u",
          "vec4(u)",
          [](RenderShader& s)
          {
              // The third value equals the first but not the second. If the float in between were
              // not noted as a change, the last call could be skipped as a repeat and 2 would
              // stay.
              s.SetUniform("u", 1);
              s.SetUniform("u", 2.0f);
              s.SetUniform("u", 1);
          },
          { 1, 1, 1, 1 } },
        { "ivec2 u",
          "u.xyxy",
          [](RenderShader& s) { s.SetUniform("u", std::span<const int32_t>(ints), 2); },
          { 7, 8, 7, 8 } },
        { "ivec4 u", "u", [](RenderShader& s) { s.SetUniform("u", iVec4(1, 2, 3, -4)); }, { 1, 2, 3, -4 } },
        { "vec3 u",
          "u.xyzz",
          [](RenderShader& s)
          {
              s.SetUniform("u", Vec3(1, 2, 3));
              // Four numbers do not fit a vec3, so 1, 2, 3 must stay.
              s.SetUniform("u", Vec4(9, 9, 9, 9));
          },
          { 1, 2, 3, 3 } },
        { "mat3 u",
          "u[2].xyzz",
          [](RenderShader& s)
          {
              Mat3 m;
              m.k = Vec3(4, 5, 6);
              s.SetUniform("u", m);
          },
          { 4, 5, 6, 6 } },
        { "mat4 u",
          "u[3]",
          [](RenderShader& s)
          {
              Mat4 m;
              m.t = Vec4(4, 5, 6, 7);
              s.SetUniform("u", m);
          },
          { 4, 5, 6, 7 } },
        { "vec2 u[2]",
          "vec4(u[0], u[1])",
          [](RenderShader& s)
          {
              // The array has room for two pairs, so the first four of the six floats arrive. The
              // single vector after them does not fit an array and changes nothing.
              s.SetUniform("u", std::span<const float>(floats), 2);
              s.SetUniform("u", Vec2(9, 9));
          },
          { 1, 2, 3, 4 } },
        { "float u",
          "vec4(u)",
          [](RenderShader& s)
          {
              // Neither an unknown name nor a location that does not exist may touch `u`, which
              // keeps the 0 that OpenGL gives it at linking.
              s.SetUniform("other", 1);
              s.SetUniform(99, 1);
          },
          { 0, 0, 0, 0 } },
    };
    for (const auto& [declaration, value, set, expected] : cases)
    {
        const auto shader =
            MakeShader("uniform " + std::string(declaration) + "; void main() { color = vec4(" + value + "); }");
        set(*shader->render);
        // The uniform was set before anything here linked or bound the program, and the value must
        // still reach this draw.
        Draw(*shader->render);
        EXPECT_THAT(At(), IsColor(expected)) << declaration;
    }
}

TEST_F(Programs, ABrokenModuleIsToldOnceAndWorksAfterAReloadWithItsUniformsSentAnew)
{
    Put("Tint.glsl", "uniform vec4 tint;\nnonsense");
    const auto shader = MakeShader("#include \"Tint.glsl\"\nvoid main() { color = tint; }");
    EXPECT_FALSE(shader->render->Link());
    // The second try fails too but must add nothing: the two lines below are one headline and one
    // message from the compiler.
    EXPECT_FALSE(shader->render->Link());
    EXPECT_THAT(TakeRendererLines(), ElementsAre("Error: Failed to compile \"" + (folder / "1.frag").string() + "\"",
                                                 HasSubstr("Tint.glsl")));

    // The second text declares another uniform first, so a location remembered from the previous
    // program may be wrong.
    for (const char* text : { "uniform vec4 tint;", "uniform float unused; uniform vec4 tint;" })
    {
        Put("Tint.glsl", text);
        ASSERT_TRUE(shader->modules[STAGE_FRAGMENT]->Reload());
        Sync();
        // The value is the same in both rounds. A new program starts with zeros, so it must be
        // sent again although it equals the last one.
        shader->render->SetUniform("tint", Vec4(1, 2, 3, 4));
        Draw(*shader->render);
        EXPECT_THAT(At(), IsColor(Vec4(1, 2, 3, 4)));
    }
}

TEST_F(Programs, EachErrorTellsItsFileAndLine)
{
    for (const char* const fault : { "color = unknown;", "color = vec2(1) + vec3(1);", "nonsense", "missing(1);" })
    {
        Put("Fault.glsl", "\n\nvoid fault()\n{\n    " + std::string(fault) + "\n}\n");
        const auto shader = MakeShader("#include \"Fault.glsl\"\nvoid main() { fault(); }");
        EXPECT_FALSE(shader->render->Link());
        const std::vector<std::string> lines = TakeRendererLines();
        ASSERT_EQ(lines.size(), 2u);
        EXPECT_THAT(lines[1], testing::AnyOf(testing::StartsWith("1:5("), testing::StartsWith("1:6("))) << fault;
    }
}

TEST_F(Programs, LinkingFailsWithItsReason)
{
    const auto mainless = MakeShader("void other() {}");
    EXPECT_FALSE(mainless->render->Use());
    EXPECT_FALSE(mainless->render->Use());
    EXPECT_THAT(TakeRendererLines(), ElementsAre("Failed to link shader:", HasSubstr("Screen.vert"),
                                                 HasSubstr("1.frag"), HasSubstr("main")));

    // A vec4 takes 16 bytes in std140, so 14 of them make the 224 bytes of the engine's block,
    // while 13 make 208 and are refused.
    const auto withblock = [&](int count)
    {
        return MakeShader("layout(std140) uniform MaterialBlock { vec4 a[" + std::to_string(count) +
                          "]; }; void main() { color = a[1]; }");
    };
    EXPECT_TRUE(withblock(14)->render->Link());
    EXPECT_FALSE(withblock(13)->render->Link());
    EXPECT_THAT(TakeRendererLines(),
                ElementsAre("Material data structure in shader (208) does not match engine structure size (224)"));
}

TEST_F(Programs, ACommentMayStandBeforeTheVersionAndLinesKeepTheirNumbers)
{
    Put("Work.comp",
        "// Licence\n\n#version 460\nlayout(local_size_x = __LINE__, local_size_y = 2) in;\nvoid main() {}");
    const auto shader = CreateShader();
    shader->SetModule(LoadShaderModule(u"Work.comp"), STAGE_COMPUTE);
    Sync();
    ASSERT_TRUE(shader->render->Link());
    EXPECT_EQ(shader->render->GetWorkGroupSize(), iVec3(4, 2, 1));
}

TEST_F(Programs, VariantsAreKeptUntilAModuleChanges)
{
    // Nothing in this source depends on FEATURES, so the shader serves as its own variant.
    const auto plain = MakeShader("void main() { color = vec4(1); }");
    EXPECT_EQ(&plain->render->GetVariant(3), plain->render.get());

    Put("Scale.glsl", "#define SCALE 1");
    // FEATURES is the number given to GetVariant. Variant 5 shows 5 * 1, and 5 * 2 after the
    // reload, which proves that it was built anew.
    const auto shader = MakeShader("#include \"Scale.glsl\"\nvoid main() { color = vec4(FEATURES * SCALE); }");
    ASSERT_EQ(&shader->render->GetVariant(3) != shader->render.get(), pools.IsSoftware());
    if (!pools.IsSoftware()) return; // other drivers run the general program
    EXPECT_EQ(&shader->render->GetVariant(3), &shader->render->GetVariant(3));
    Draw(shader->render->GetVariant(5));
    EXPECT_EQ(At().x, 5);
    Put("Scale.glsl", "#define SCALE 2");
    shader->modules[STAGE_FRAGMENT]->Reload();
    Sync();
    Draw(shader->render->GetVariant(5));
    EXPECT_EQ(At().x, 10);

    Put("Scale.glsl", "broken");
    shader->modules[STAGE_FRAGMENT]->Reload();
    Sync();
    // The four variants share one faulty module, so its two lines are reported once and not four
    // times.
    for (uint32_t features = 0; features < 4; ++features) EXPECT_FALSE(shader->render->GetVariant(features).Link());
    EXPECT_EQ(TakeRendererLines().size(), 2u);
}

TEST_F(Programs, ASpirvFamilyWithoutHandlesDrawsAMaterialsTextures)
{
    Put("Own.frag", R"(#version 450
        layout(location = 0) in vec2 uv;
        layout(location = 0) out vec4 color;
        layout(location = 3) uniform vec4 tint;
        layout(location = 5) uniform float unused;
        layout(binding = 2) uniform sampler2D image;
        void main() { color = tint * texture(image, uv); })");
    ASSERT_EQ(std::system("glslangValidator -G Screen.vert -o Own.vert.spv > log.txt && glslangValidator -G Own.frag "
                          "-o Own.frag.spv > log.txt"),
              0)
        << Get("log.txt");
    // Without bindless textures in this family, the material's textures reach the shader through
    // numbered units: slot 2 below meets binding 2 of `image`.
    Put("Own.fam", R"({"shaderfamily": {"bindlesstextures": false, "dynamic": {"float": {"opaque": {"default": {
        "base": {"vertex": "Own.vert.spv", "fragment": "Own.frag.spv"}}}}}}})");
    const auto family = LoadShaderFamily(u"Own.fam");
    Sync();
    const auto material = std::make_shared<RenderMaterial>();
    material->SetShaderFamily(family->render);
    material->SetTexture(MakeTexture(TEXTURE_2D, 2, Vec4(1, 0, 1, 1)), 2);
    material->BindTextures();

    RenderShader* const shader = material->GetShader({ .primitive = 3 });
    ASSERT_TRUE(shader);
    EXPECT_EQ(shader->GetUniformLocation("tint"), 3);
    // Nothing reads this uniform, so it is not active and has no location, although the source
    // asks for 5.
    EXPECT_EQ(shader->GetUniformLocation("unused"), -1);
    shader->SetUniform("tint", Vec4(2, 3, 4, 5));
    Draw(*shader);
    EXPECT_THAT(At(), IsColor(Vec4(2, 0, 4, 5)));

    // Cuts off all but the first 200 bytes. Loading the path again has to give the module that the
    // program already uses, or the program would still link.
    Put("Own.frag.spv", Get("Own.frag.spv").substr(0, 200));
    LoadShaderModule(u"Own.frag.spv")->Reload();
    Sync();
    EXPECT_FALSE(shader->Link());
    EXPECT_THAT(TakeRendererLines(), ElementsAre(HasSubstr("Error: Failed to compile"), testing::_));
}

TEST_F(Programs, SpirvThatIsDamagedOrMeetsTextIsRefused)
{
    Put("Own.frag", R"(#version 450
        layout(location = 0) in vec2 uv;
        layout(location = 0) out vec4 color;
        layout(location = 3) uniform vec4 tint;
        void main() { for (int i = 0; i < 3; ++i) color += tint * uv.xyxy; })");
    ASSERT_EQ(std::system("glslangValidator -G Screen.vert -o Own.vert.spv > log.txt && glslangValidator -G Own.frag "
                          "-o Own.frag.spv > log.txt"),
              0)
        << Get("log.txt");
    // One stage is text and the other SPIR-V; OpenGL links only stages that are all of one sort.
    const auto shader = CreateShader();
    shader->SetModule(LoadShaderModule(u"Screen.vert"), STAGE_VERTEX);
    shader->SetModule(LoadShaderModule(u"Own.frag.spv"), STAGE_FRAGMENT);
    Sync();
    EXPECT_FALSE(shader->render->Link());
    EXPECT_THAT(TakeRendererLines(), ElementsAre("Failed to link shader:", HasSubstr("Screen.vert"),
                                                 HasSubstr("Own.frag.spv"), HasSubstr("Error: OpenGL cannot link")));

    shader->SetModule(LoadShaderModule(u"Own.vert.spv"), STAGE_VERTEX);
    Sync();
    EXPECT_TRUE(shader->render->Link());
    const std::string sound = Get("Own.frag.spv");
    for (size_t i = 1; i < sound.size(); i++)
    {
        if (i / 4 == 4) continue; // a reserved word
        std::string damaged = sound;
        // Flips a single bit, which changes from byte to byte: at i = 10 it is bit 2, as 10 % 8 is
        // 2.
        damaged[i] ^= 1 << i % 8;
        // Each ninth round cuts the file short instead: i = 27 leaves the first 27 bytes.
        Put("Own.frag.spv", i % 9 ? damaged : sound.substr(0, i));
        shader->modules[STAGE_FRAGMENT]->Reload();
        Sync();
        // Some damage still leaves a program that links, which is fine. If it does not link, a
        // headline and a reason must be there.
        EXPECT_TRUE(shader->render->Link() || TakeRendererLines().size() >= 2) << i;
    }
}

TEST_F(Programs, AFamilyFindsItsProgramsByPrimitiveAndFallsBack)
{
    // The sources are alike because only the pointers are compared.
    const auto flat = MakeShader("void main() {}")->render, patches = MakeShader("void main() {}")->render,
               quads = MakeShader("void main() {}")->render;
    RenderShaderFamily family;
    family.SetShader(flat, { .primitive = 1 });
    family.SetShader(quads, { .primitive = 2 });
    family.SetShader(patches, { .primitive = 3 });
    family.SetShader(quads, { .primitive = 4 });
    family.SetShader(std::make_shared<RenderShader>(), { .primitive = 1, .fragment = 1 });

    // Primitive 2 does not get the program that was set for it: with false it gets that of
    // primitive 1, with true none.
    EXPECT_EQ(family.GetShader({ .primitive = 2 }, false), flat.get());
    EXPECT_EQ(family.GetShader({ .primitive = 2 }, true), nullptr);
    EXPECT_EQ(family.GetShader({ .primitive = 3 }, false), flat.get());
    EXPECT_EQ(family.GetShader({ .primitive = 3 }, true), patches.get());
    EXPECT_EQ(family.GetShader({ .primitive = 4 }, false), quads.get());
    // For fragment 1 there is only an empty program, so `flat` takes its place. For fragment 2
    // there is no entry: GetShader gives null, while ChooseShader goes on to `flat`.
    EXPECT_EQ(family.GetShader({ .fragment = 1 }, false), flat.get());
    EXPECT_EQ(family.GetShader({ .fragment = 2 }, false), nullptr);
    EXPECT_EQ(family.ChooseShader({ .fragment = 2 }, false), flat.get());
    // Even ChooseShader does not replace a masked program by one that is not.
    EXPECT_EQ(family.ChooseShader({ .masked = true }, false), nullptr);
}
