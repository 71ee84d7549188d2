/*
 * Takes textures through their life on the GPU: pixels sent up and read back, copies, mipmaps, and
 * the handles by which shaders find them. Where handles are not bindless, they lead to layers of
 * pools that similar textures share, so several tests check that growing, trimming or writing a
 * pool leaves the neighbours alone. Before a draw, the handles it needs go to `pools` with Add,
 * and Bind puts them in place. What is added counts for one Bind, what is pinned for later ones
 * too. Tests of the fixture Handles run once for each entry of WAYS.
 */
#include "Tests/Programs/Fixture.h"

#include "Graphics/Materials/ShaderModule.h"
#include "Graphics/TexelFormat.h"
#include "Rendering/OpenGL/GL.h"
#include "Rendering/OpenGL/RenderMaterial.h"
#include "Tests/Support/Pools.h"

using namespace Corvane;
using namespace Corvane::Render;
using testing::ElementsAre;

namespace
{

/// Bytes that GL hands back as they are: no not-a-number, no lowest signed value, no depth beyond 1.
std::shared_ptr<Pixmap> MakeTexels(const iVec3& size, TextureFormat format, uint32_t seed)
{
    // The same seed gives the same bytes, so a test can make them again to compare instead of
    // keeping them.
    const auto pixmap = MakeNoise(iVec2(size.x, size.y), format, seed);
    // Each byte ends up from 0x10 to 0x1F: 0xFF becomes 0x1F and 0x00 becomes 0x10. Other values
    // might not come back bit for bit; the signed bytes -128 and -127, for example, both mean -1.
    for (uint64_t i = 0; i < pixmap->pixels->GetSize(); ++i)
        pixmap->pixels->Data()[i] = (pixmap->pixels->Data()[i] & 0x1F) | 0x10;
    return pixmap;
}

std::shared_ptr<RenderTexture> MakeShadowMap(TextureType type, int side, int layer, float depth)
{
    const auto map = std::make_shared<RenderTexture>();
    map->Initialize(type, TEXTURE_DEPTH, side, side, 6, 0, false, TEXTURE_SHADOW, TEXTUREFILTER_LINEAR, 1);
    const auto depths = CreatePixmap(side, side, TEXTURE_R32);
    depths->Fill(Vec4(depth, depth, depth, 1));
    // Only this layer gets depths; a test must not rely on what the others hold.
    map->SetPixels(depths->pixels, 0, layer);
    return map;
}

// The first text becomes the suffix of the test's name, the second leads the shader's source.
const std::pair<const char*, const char*> WAYS[] = {
    { "Hardware", "#undef SOFTWARE_RENDERER\n#define SOFTWARE_RENDERER 0\n" },
    { "Software", "#define FEATURES 0\n" },
    { "SoftwareWithProbes", "" },
};

/// Runs a test with each way in which the shaders pick a pool.
class Handles : public Programs, public testing::WithParamInterface<int>
{
protected:
    std::shared_ptr<Shader> MakeSamplingShader(const std::string& fragment)
    {
        return MakeShader(WAYS[GetParam()].second + IncludeTextures() + fragment);
    }

    /// As the list `handles` of the shader, and as those of the next draw.
    void SetHandles(RenderShader& shader, const std::vector<uint64_t>& handles)
    {
        ASSERT_TRUE(shader.Link()) << testing::PrintToString(TakeRendererLines());
        // A 64-bit handle fills one uvec2, so the count is that of the handles although the
        // pointer is to 32-bit words: 13 handles are 26 words.
        glProgramUniform2uiv(shader.GetName(), shader.GetUniformLocation("handles"), handles.size(),
                             reinterpret_cast<const GLuint*>(handles.data()));
        // The uniform only gives the shader the numbers. The textures behind them must also be
        // bound for the draw.
        ASSERT_TRUE(pools.Add(handles));
        pools.Bind();
    }
};

// The parameter is an index into WAYS, so the end of the range has to grow with the table.
INSTANTIATE_TEST_SUITE_P(Drivers, Handles, testing::Range(0, 3),
                         [](const auto& info) { return WAYS[info.param].first; });

}

TEST_F(Programs, EveryFormatAndTypeGoesUpAndComesBackAlsoThroughAPool)
{
    for (const TexelFormat& known : GetTexelFormats())
    {
        for (const TextureType type : { TEXTURE_2D, TEXTURE_CUBE, TEXTURE_2D_ARRAY })
        {
            SCOPED_TRACE(testing::Message() << "format " << known.format << ", type " << type);
            // The two are alike in type, format and size, so that they can share a pool.
            const auto neighbour = std::make_shared<RenderTexture>(), texture = std::make_shared<RenderTexture>();
            for (const auto& each : { neighbour, texture })
                each->Initialize(type, known.format, 16, type == TEXTURE_CUBE ? 16 : 4, 3, 0, true, 0, 1, -1);
            // Widths of 16, 8, 4, 2 and 1 make five levels. Block formats stop at 4, the width of
            // a block, and have three.
            ASSERT_EQ(texture->GetMipLevels(), IsBlockFormat(known.format) ? 3 : 5);

            const auto foreach = [&](const auto& visit)
            {
                for (int level = 0; level < texture->GetMipLevels(); ++level)
                    for (int layer = 0; layer < texture->size.z; ++layer) visit(level, layer);
            };
            // Each picture has its own seed, so one that lands in the wrong place is noticed:
            // round 1, level 2, layer 3 has seed 123. Levels and layers stay below 10, so no two
            // seeds are the same.
            const auto make = [&](int level, int layer, int round)
            { return MakeTexels(texture->GetLevelSize(level), known.format, round * 100 + level * 10 + layer); };
            const auto fill = [&](int round)
            {
                foreach ([&](int level, int layer)
                         { texture->SetPixels(make(level, layer, round)->pixels, level, layer); })
                    ;
            };
            const auto check = [&](int round)
            {
                foreach (
                    [&](int level, int layer)
                    {
                        EXPECT_TRUE(GetBytes(texture->ReadPixels(level, layer)) == GetBytes(make(level, layer, round)))
                            << "round " << round << ", level " << level << ", layer " << layer;
                    })
                    ;
            };

            fill(0);
            check(0);
            // Where there are pools, asking for a handle gives a texture its place in one. The
            // neighbour goes first, so that the texture does not get the first place.
            ASSERT_NE(neighbour->GetHandle(), 0u);
            ASSERT_NE(texture->GetHandle(), 0u);
            // What was sent up before the handle was asked for must still be there; the next round
            // then writes with the handle in use.
            check(0);
            fill(1);
            check(1);
            if (HasFailure()) return;
        }
    }
}

TEST_F(Programs, ShadersReadEachFormatAsPixmapsDo)
{
    const auto shader = MakeShader("uniform sampler2D image; void main() { color = texture(image, uv); }");
    const Vec4 color(0.25f, 0.5f, 0.75f, 0.5f);
    for (const TextureFormat format : { TEXTURE_LUMINANCE, TEXTURE_ALPHA, TEXTURE_RG, TEXTURE_RGB, TEXTURE_BGR,
                                        TEXTURE_BGRA, TEXTURE_RGBA_SRGB, TEXTURE_RGBA16_UNORM, TEXTURE_RGBA16_SNORM,
                                        TEXTURE_RGB32, TEXTURE_R16_UNORM, TEXTURE_R16_SNORM, TEXTURE_R16, TEXTURE_R32 })
    {
        // A pixmap of the same format tells what to expect, so no list of channels and lost
        // precision is needed here.
        const auto pixmap = CreatePixmap(1, 1, format);
        pixmap->Fill(color);
        const auto texture = MakeTexture(TEXTURE_2D, 4, color, 1, format);
        texture->GetHandle(); // a view must keep the swizzle
        EXPECT_TRUE(shader->render->SetTexture(shader->render->GetUniformLocation("image"), texture.get(), 8));
        Draw(*shader->render);
        EXPECT_THAT(At(), IsColor(pixmap->Sample(iVec2(0, 0)))) << format;
    }
}

TEST_F(Programs, WhatDoesNotFitIsRefusedWithALine)
{
    const auto texture = MakeTexture(TEXTURE_CUBE, 8, Vec4(1, 0, 0, 1)),
               other = MakeTexture(TEXTURE_2D, 8, Vec4(0, 1, 0, 1));
    // A face has 8 * 8 texels of 4 bytes, 256 in all. Refused are one byte too few, a level that
    // the texture lacks, a seventh face, and a part that would end at 5 + 4 = 9 of 8 texels.
    EXPECT_FALSE(texture->SetPixels(CreateBuffer(255), 0, 0));
    EXPECT_FALSE(texture->SetPixels(CreateBuffer(256), 1, 0));
    EXPECT_FALSE(texture->SetPixels(CreateBuffer(256), 0, 6));
    EXPECT_FALSE(texture->SetSubPixels(CreatePixmap(4, 4), 5, 0, 0, 0));
    EXPECT_EQ(TakeRendererLines().size(), 4u);

    // The arguments are the place in the source, the size, and the place in the target. The last
    // quarter of face 5 goes to the last quarter of `other`, so texel (7, 7) turns from green to
    // red.
    EXPECT_TRUE(texture->CopyTo(*other, iVec3(4, 4, 5), iVec3(4, 4, 1), iVec3(4, 4, 0)));
    EXPECT_THAT(other->ReadPixels()->Sample(iVec2(7, 7)), IsColor(Vec4(1, 0, 0, 1)));
    EXPECT_FALSE(texture->CopyTo(*other, iVec3(5, 4, 5), iVec3(4, 4, 1), iVec3(0, 0, 0)));
    EXPECT_FALSE(other->CopyTo(*MakeTexture(TEXTURE_2D, 8, Vec4(), 1, TEXTURE_RG)));
    EXPECT_THAT(TakeRendererLines(),
                ElementsAre("Error: Texture copy out of bounds", "Error: Texture copy formats are not the same"));

    const std::tuple<TextureType, TextureFormat, int, int, int> refused[] = {
        { TEXTURE_2D, TextureFormat(5), 8, 8, 0 }, { TEXTURE_2D, TEXTURE_RGBA, 65536, 8, 0 },
        { TEXTURE_CUBE, TEXTURE_RGBA, 8, 4, 0 },   { TEXTURE_3D, TEXTURE_RGBA, 8, 8, 4 },
        { TEXTURE_3D, TEXTURE_BC1, 8, 8, 0 },      { TEXTURE_2D, TEXTURE_RGBA, 0, 8, 0 },
    };
    for (const auto& [type, format, width, height, samples] : refused)
    {
        texture->Initialize(type, format, width, height, 2, samples, false, 0, 1, 1);
        // A refused Initialize leaves nothing of the former texture. Writing to it then fails
        // without a line of its own, so there is just one.
        EXPECT_EQ(texture->GetHandle(), 0u);
        EXPECT_FALSE(texture->SetPixels(CreateBuffer(1024), 0, 0));
        EXPECT_EQ(TakeRendererLines().size(), 1u) << type << " " << format;
    }
}

TEST_F(Programs, APoolGrowsKeepsItsHandlesLendsLayersAgainAndGoes)
{
    NEEDS_POOLS();
    const size_t before = pools.CountPools();
    // Room for 16 layers of 8 by 8 texels with 4 bytes each, so that 20 textures need a second
    // pool. The old limit is put back at the end.
    const uint64_t largest = std::exchange(pools.largestpool, 16 * 8 * 8 * 4);
    std::vector<std::shared_ptr<RenderTexture>> textures;
    std::vector<uint64_t> handles;
    for (int i = 0; i < 20; ++i)
    {
        textures.push_back(MakeTexture(TEXTURE_2D, 8, Vec4(i / 20.0f, 0, 0, 1)));
        const uint64_t revision = textures[0]->GetRevision();
        handles.push_back(textures[i]->GetHandle());
        // Texture 0 gets a new revision when its pool is built anew. The pool doubles from 1 layer
        // to 16, so this happens at i = 0, 1, 2, 4 and 8, where i & (i - 1) is 0. At i = 16 it is
        // full, and a second pool opens without touching texture 0.
        EXPECT_EQ(textures[0]->GetRevision() != revision, i <= 8 && (i & (i - 1)) == 0) << i;
    }
    EXPECT_EQ(pools.CountPools(), before + 2);
    for (int i = 0; i < 20; ++i)
    {
        EXPECT_EQ(textures[i]->GetHandle(), handles[i]);
        EXPECT_THAT(textures[i]->ReadPixels()->Sample(iVec2(3, 3)), IsColor(Vec4(i / 20.0f, 0, 0, 1)));
    }

    textures[5] = nullptr;
    Sync();
    // The layer that texture 5 gave back is lent again, and its handle with it.
    EXPECT_EQ(MakeTexture(TEXTURE_2D, 8, Vec4())->GetHandle(), handles[5]);

    const uint64_t revision = textures[0]->GetRevision();
    // With 5 of 16 layers in use, Trim leaves the pool as it is. With 4 it makes it smaller, which
    // shows as a new revision, but the handles must stay.
    for (const size_t left : { 5, 4 })
    {
        textures.resize(left);
        Sync();
        pools.Trim();
        EXPECT_EQ(textures[0]->GetRevision() != revision, left == 4) << "a quarter of the layers";
    }
    for (int i = 0; i < 4; ++i)
    {
        EXPECT_EQ(textures[i]->GetHandle(), handles[i]);
        EXPECT_THAT(textures[i]->ReadPixels()->Sample(iVec2(3, 3)), IsColor(Vec4(i / 20.0f, 0, 0, 1)));
    }
    textures.clear();
    Sync();
    EXPECT_EQ(pools.CountPools(), before);
    pools.largestpool = largest;
}

TEST_F(Programs, BuildingMipmapsLeavesTheNeighboursLevelsAlone)
{
    for (const TextureType type : { TEXTURE_2D, TEXTURE_CUBE })
    {
        const Vec4 red(1, 0, 0, 1), green(0, 1, 0, 1), blue(0, 0, 1, 1);
        const auto first = MakeTexture(type, 8, red, 1, TEXTURE_RGBA, true),
                   second = MakeTexture(type, 8, red, 1, TEXTURE_RGBA, true);
        // With handles, both may lie in one pool, and OpenGL builds mipmaps for all layers of a
        // texture at once.
        first->GetHandle();
        second->GetHandle();
        const auto pixmap = CreatePixmap(8, 8);
        const int face = first->size.z - 1;
        pixmap->Fill(green);
        // Level 2 is 2 by 2, so the pixmap has more than enough texels. Green does not follow from
        // the red level 0, so mipmaps built here by mistake would turn it red.
        first->SetPixels(pixmap->pixels, 2, face);
        pixmap->Fill(blue);
        second->SetPixels(pixmap->pixels, 0, face);
        second->GenerateMipmaps();
        EXPECT_THAT(first->ReadPixels(2, face)->Sample(iVec2(0, 0)), IsColor(green));
        EXPECT_THAT(second->ReadPixels(2, face)->Sample(iVec2(0, 0)), IsColor(blue));
    }
}

TEST_P(Handles, EachPixelReadsThePoolOfItsOwnHandle)
{
    // Neighbouring pixels use different handles. The derivatives are taken before the branch,
    // since GLSL leaves them undefined where pixels take different paths.
    const auto shader = MakeSamplingShader(R"(
        uniform uvec2 handles[13];
        void main()
        {
            uvec2 handle = handles[(int(gl_FragCoord.x) + int(gl_FragCoord.y)) % 13];
            vec2 dx = dFdx(uv), dy = dFdy(uv);
            color = HasTexture(handle) ? vec4(SampleVarying(handle, uv, dx, dy).xy, GetTextureSize(handle)) : vec4(-1);
        })");
    std::vector<std::shared_ptr<RenderTexture>> textures;
    std::vector<uint64_t> handles;
    // Each texture has another size, and so another pool; the size in the pixel also tells which
    // one was read.
    for (int i = 0; i < 12; ++i)
        handles.push_back(textures.emplace_back(MakeTexture(TEXTURE_2D, i + 1, Vec4(i / 12.0f, 1, 0, 1)))->GetHandle());
    handles.push_back(0);
    SetHandles(*shader->render, handles);
    Draw(*shader->render);
    for (int y = 0; y < SIDE; ++y)
        for (int x = 0; x < SIDE; ++x)
        {
            // At x = 10, y = 7 this is 17 % 13 = 4, the texture of 5 by 5 texels with red 4 / 12.
            // Number 12 is the handle 0, which stands for no texture.
            const float i = (x + y) % 13;
            ASSERT_THAT(At(x, y), IsColor(i < 12 ? Vec4(i / 12, 1, i + 1, i + 1) : Vec4(-1, -1, -1, -1)))
                << x << ", " << y;
        }
}

TEST_P(Handles, MaterialsOnMoreBindingsThanUnitsEachShowTheirOwnTexture)
{
    NEEDS_POOLS();
    const auto shader = MakeSamplingShader("uniform uvec2 handle; void main() { if (HasTexture(handle)) color = "
                                           "SampleTexture(handle, uv); else color = vec4(-1); }");
    std::vector<std::shared_ptr<RenderMaterial>> materials;
    const auto tint = [](int i) { return Vec4(i % 25 / 25.0f, i / 25 / 20.0f, 0, 1); };
    // 25 materials share each of 20 sizes, from 3 by 3 to 41 by 41. Material 137 has side 13, red
    // 12 / 25 and green 5 / 20.
    for (int i = 0; i < 500; ++i)
        materials.emplace_back(std::make_shared<RenderMaterial>())
            ->SetTexture(MakeTexture(TEXTURE_2D, 3 + 2 * (i / 25), tint(i)), SLOT_BASE);
    EXPECT_FALSE(pools.HasRoomForAll());

    int first = 0, draws = 0;
    // Draws the materials gathered since the last call, up to but without `end`. Bind starts a new
    // batch, so Add has room again afterwards.
    const auto drawupto = [&](int end)
    {
        pools.Bind();
        for (++draws; first < end; ++first)
        {
            shader->render->SetHandle(shader->render->GetUniformLocation("handle"),
                                      materials[first]->block.textures[0]);
            Draw(*shader->render);
            ASSERT_THAT(pixels, testing::Each(IsColor(tint(first)))) << first;
        }
    };
    for (int i = 0; i < 500; ++i)
    {
        const RenderMaterial* const own[] = { materials[i].get(), nullptr };
        // False means that no unit is left for this material's pool. The batch is drawn without
        // it, and the material then opens the next one.
        if (pools.Add(own)) continue;
        drawupto(i);
        ASSERT_TRUE(pools.Add(own));
    }
    drawupto(500);
    // Twelve sizes fit at once, so the first batch has 300 materials and the second the other 200.
    EXPECT_EQ(draws, 2);
    materials.resize(12 * 25);
    Sync();
    EXPECT_TRUE(pools.HasRoomForAll());
}

TEST_F(Programs, ASurfacesOwnTexturesComeBeforePinnedOnesAndAShortageIsToldOnce)
{
    NEEDS_POOLS();
    const auto shader =
        MakeShader(IncludeTextures() + "uniform uvec2 handle; void main() { color = vec4(HasTexture(handle)); }");
    std::vector<std::shared_ptr<RenderTexture>> textures;
    for (int i = 0; i < 13; ++i) textures.push_back(MakeTexture(TEXTURE_2D, i + 1, Vec4()));
    const auto present = [&](int i)
    {
        shader->render->SetHandle(shader->render->GetUniformLocation("handle"), textures[i]->GetHandle());
        Draw(*shader->render);
        return At().x == 1;
    };
    // These twelve take all the places there are, so the thirteenth texture is one too many.
    for (int i = 0; i < 12; ++i) pools.Pin(textures[i]->GetHandle());
    for (int round = 0; round < 2; ++round)
    {
        // The added texture must get its place in both rounds, at the cost of a pinned one.
        EXPECT_TRUE(pools.Add(textures[12]->GetHandle()));
        pools.Bind();
        EXPECT_TRUE(present(12));
    }
    // Nothing was added for this Bind, so the twelve pinned ones fit again.
    pools.Bind();
    for (int i = 0; i < 12; ++i) EXPECT_TRUE(present(i));
    EXPECT_EQ(TakeRendererLines().size(), 1u);
}

TEST_P(Handles, ClampAndFilterReachAMaterialsHandle)
{
    // At 1.25 a repeated texture is read at 0.25, the middle of its first texel, and a clamped one
    // at its right edge. At 0.45 a linear filter mixes both texels, as 0.45 * 2 - 0.5 is 0.4,
    // while the nearest is the first.
    const auto shader =
        MakeSamplingShader("uniform uvec2 handles[1]; void main() { color = vec4(SampleTextureLevel(handles[0], "
                           "vec2(1.25, 0), 0).x, SampleTextureLevel(handles[0], vec2(0.45, 0), 0).x, 0, 0); }");
    const auto texture = MakeTexture(TEXTURE_2D, 2, Vec4(), 1, TEXTURE_LUMINANCE);
    // The length is given because a string made without it would end at the first zero byte.
    texture->SetPixels(MakeBuffer(std::string("\x00\xFF\x00\xFF", 4)), 0, 0);
    const auto material = std::make_shared<RenderMaterial>();
    material->SetTexture(texture, 3);
    // Takes the handle from the material each time, since a new clamp mode or filter must show in
    // what the material holds.
    const auto look = [&]
    {
        SetHandles(*shader->render, { material->block.textures[3] });
        Draw(*shader->render);
        return At();
    };
    EXPECT_THAT(look(), IsColor(Vec4(0, 0.4f, 0, 0)));
    texture->SetClampMode(TEXTURECLAMP_U);
    EXPECT_THAT(look(), IsColor(Vec4(1, 0.4f, 0, 0)));
    texture->SetFilter(TEXTUREFILTER_NEAREST);
    EXPECT_THAT(look(), IsColor(Vec4(1, 0, 0, 0)));
}

TEST_F(Programs, AnisotropyGivesMaterialsNewHandles)
{
    const auto material = std::make_shared<RenderMaterial>();
    material->SetTexture(MakeTexture(TEXTURE_2D, 8, Vec4(), 1, TEXTURE_RGBA, true), 0);
    const uint64_t plain = material->block.textures[0];
    // More than drivers offer, so their own limit decides. Going back to 1 must give the former
    // handle and not a third one.
    pools.SetAnisotropy(1000);
    EXPECT_EQ(material->block.textures[0] != plain, manager.GetCaps().maxanisotropy >= 2);
    pools.SetAnisotropy(1);
    EXPECT_EQ(material->block.textures[0], plain);
}

TEST_P(Handles, ShadowMapsAndCubesOfSeveralSizesAreReadBesideOtherTextures)
{
    // Even columns read the first of each pair of handles, odd ones the second. Depth 0.2 passes
    // only the comparison with 0.1, which sums to 1; depth 0.6 passes 0.1, 0.3 and 0.5, which sums
    // to 3. The last line multiplies by white textures, so it changes the color only if one of
    // them is misread.
    const auto shader = MakeSamplingShader(R"(
        uniform uvec2 handles[5];
        void main()
        {
            int column = int(gl_FragCoord.x) & 1;
            uvec2 shadow = handles[column], cube = handles[2 + column];
            color.x = dot(CompareShadow(shadow, column * 4, vec4(0.25, 0.75, 0.25, 0.75), vec4(0.1, 0.3, 0.5, 0.7)), vec4(1));
            color.y = float(GetShadowMapSize(shadow).x);
            color.z = !USES(FEATURE_PROBES) ? 0.5 + 2.5 * column : HasCube(cube) ? SampleCube(cube, vec3(0, 0, 1), 0).x : -1;
            color.w = float(CountCubeLevels(cube) + (CubeHoldsFloats(cube) ? 100 : 0));
            color *= SampleTexture(handles[4], uv) * SampleVarying(handles[4], uv, uv, uv) * texture(SpecularEnvironment, uv.xyx);
        })");
    const auto flat = MakeShadowMap(TEXTURE_2D, 8, 0, 0.2f), neighbour = MakeShadowMap(TEXTURE_2D, 16, 0, 0),
               faces = MakeShadowMap(TEXTURE_2D_ARRAY, 16, 4, 0.6f);
    const auto first = MakeTexture(TEXTURE_CUBE, 4, Vec4()), bytes = MakeTexture(TEXTURE_CUBE, 4, Vec4(0.5f, 0, 0, 1));
    // Sides of 8, 4, 2 and 1 make four levels, and the shader adds 100 for floats, hence the 104
    // below.
    const auto floats = MakeTexture(TEXTURE_CUBE, 8, Vec4(3, 0, 0, 1), 6, TEXTURE_RGBA16, true);
    const auto white = MakeTexture(TEXTURE_2D, 4, Vec4(1, 1, 1, 1)),
               sky = MakeTexture(TEXTURE_CUBE, 4, Vec4(1, 1, 1, 1));
    first->GetHandle();
    pools.BindEnvironment(nullptr, nullptr, sky.get());
    SetHandles(*shader->render,
               { flat->GetHandle(), faces->GetHandle(), bytes->GetHandle(), floats->GetHandle(), white->GetHandle() });
    Draw(*shader->render);
    for (int i = 0; i < SIDE * SIDE; ++i)
        ASSERT_THAT(pixels[i], IsColor(i & 1 ? Vec4(3, 16, 3, 104) : Vec4(1, 8, 0.5f, 1))) << i;
}

TEST_F(Programs, AShadowMapTakesASizeInUseWhenThereIsNoUnitForOneMore)
{
    NEEDS_POOLS();
    const auto first = MakeShadowMap(TEXTURE_2D, 8, 0, 0), second = MakeShadowMap(TEXTURE_2D, 16, 0, 0);
    auto third = MakeShadowMap(TEXTURE_2D, 64, 0, 0);
    EXPECT_EQ(pools.FitShadowMapSize(iVec2(200, 200)), iVec2(200, 200));
    const auto fourth = MakeShadowMap(TEXTURE_2D, 256, 0, 0);
    // Sizes 8, 16, 64 and 256 now take all the units, so a map of 200 gets 256, the one in use
    // that can hold it. Once 64 is gone, 200 is possible again.
    EXPECT_EQ(pools.FitShadowMapSize(iVec2(200, 200)), iVec2(256, 256));
    third = nullptr;
    EXPECT_EQ(pools.FitShadowMapSize(iVec2(200, 200)), iVec2(200, 200));
}

TEST_F(Programs, OnlyNvidiasDriverIsAskedForBindlessHandles)
{
    if (!pools.IsBindless()) GTEST_SKIP() << "This driver has none.";
    // The variables below must be set before the driver starts, so the check runs in a child
    // process: this same program, limited by a filter.
    const std::string self = std::filesystem::read_symlink("/proc/self/exe").string();
    const std::string command =
        "LD_PRELOAD= force_gl_vendor=Mesa '" + self + "' --gtest_filter='*CubesOfSeveralSizes*'";
    EXPECT_EQ(std::system((command + " > log.txt").c_str()), 0) << Get("log.txt");
}

TEST_F(Programs, TheFacesOfACubeBlendWhereTheyMeet)
{
    // The direction lies on the front face close to the right one, so the filter takes about half
    // from each. A face read by itself would give plain blue.
    const auto shader = MakeShader(
        IncludeTextures() + "uniform uvec2 handle; void main() { color = SampleCube(handle, vec3(0.999, 0, 1), 0); }");
    const auto cube = MakeTexture(TEXTURE_CUBE, 4, Vec4(1, 0, 0, 1));
    const auto front = CreatePixmap(4, 4);
    front->Fill(Vec4(0, 0, 1, 1));
    cube->SetPixels(front->pixels, 0, 4);
    ASSERT_TRUE(pools.Add(cube->GetHandle()));
    pools.Bind();
    shader->render->SetHandle(shader->render->GetUniformLocation("handle"), cube->GetHandle());
    Draw(*shader->render);
    EXPECT_THAT(At(), IsColor(Vec4(0.5f, 0, 0.5f, 1)));
}

TEST_F(Programs, ShadersKnowWhichEnvironmentMapsThereAre)
{
    const auto shader = MakeShader(IncludeTextures() + R"(void main()
        {
            color = vec4(HasMap(MAP_DIFFUSE), CountMapLevels(MAP_SPECULAR), MapHoldsFloats(MAP_SPECULAR),
                         texture(SpecularEnvironment, vec3(1)).x);
        })");
    const auto flat = MakeTexture(TEXTURE_2D, 4, Vec4()),
               cube = MakeTexture(TEXTURE_CUBE, 4, Vec4(2, 0, 0, 1), 6, TEXTURE_RGBA16, true);
    // One of the first two is null and the other is not a cube, so no diffuse map is found and the
    // first number is 0. The cube has levels of 4, 2 and 1, holds floats, and has red 2.
    pools.BindEnvironment(nullptr, flat.get(), cube.get());
    pools.Bind();
    Draw(*shader->render);
    EXPECT_THAT(At(), IsColor(Vec4(0, 3, 1, 2)));
    pools.BindEnvironment(nullptr, nullptr, nullptr);
}
