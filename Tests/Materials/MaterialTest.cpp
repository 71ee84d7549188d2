/*
 * Tests how materials are loaded, saved, changed by scripts and passed on to the renderer. A test
 * writes files or builds textures of noise, then looks at up to three places: the `Material`
 * itself, the JSON it saves, and its mirror `render`. The mirror follows only with `Sync` or
 * `ReadBack`, so one of them comes before each look at its contents. What goes wrong is checked by
 * the lines in the log, and the list of files shows that a save leaves nothing unexpected behind.
 */
#include "Tests/Materials/Fixture.h"

#include "Files/Json.h"
#include "Rendering/Culling/CullingMaterial.h"

#include <nlohmann/json.hpp>

using namespace Corvane;
using nlohmann::json;
using Render::MaterialBlock;

namespace
{

/// No value is its default, and no two numbers are the same.
const json EVERY_KEY = json::parse(R"({
    "color": [0.125, 0.25, 0.375, 0.5], "emission": [1.5, 2.5, 3.5], "specular": [0.625, 0.75, 0.875],
    "texturescroll": [4, 5, 6], "displacement": [7, -8], "metallic": 0.0625, "roughness": 0.1875,
    "blendsmoothing": 0.3125, "displacementblend": 0.4375, "alphacutoff": 0.5625, "occlusion": 0.6875,
    "normalscale": 9, "thickness": 10, "glossiness": 0.8125, "saturation": 11, "transparent": true, "alphamask": true,
    "tessellation": true, "backfaceculling": false, "pickmode": false, "nondirectional": true,
    "backfacelighting": true, "shadow": false, "depthmask": false, "extras": {"sound": "wood", "wear": [1, 2]},
    "shaderfamily": "Shaders/Unlit.fam", "texture0": "./Wood/oak.dds", "texture31": "Textures/dirt.dds"})");

// Loads from memory under a name in "Materials", against which "./" is resolved. As the name is
// the same each time, the material is loaded unmanaged, or a cached one could come back.
std::shared_ptr<Material> Parse(const std::string& object)
{
    return LoadMaterial(CreateBufferStream(MakeBuffer("{\"material\": " + object + "}"), u"Materials/a.mat"),
                        LOAD_UNMANAGED);
}

// The chain holds all levels of the first layer, then those of the next. A side of 4 has three
// levels (4, 2 and 1), so level 1 of layer 5 is at 5 * 3 + 1 = 16. Each layer has its own seed, so
// that mixed-up layers are noticed.
std::shared_ptr<Texture> MakeChained(int side, uint32_t seed, TextureType type = TEXTURE_2D, int layers = 1)
{
    Mipchain chain;
    for (int layer = 0; layer < layers; ++layer)
        for (const auto& level : MakeNoise(iVec2(side, side), TEXTURE_RGBA, seed + layer)->BuildMipchain())
            chain.push_back(level);
    return CreateTexture(type, side, side, TEXTURE_RGBA, chain, layers, TEXTURE_MIPMAPS);
}

}

TEST_F(Materials, EveryKeyReachesTheMirrorAndIsSavedAgainByAScript)
{
    PutImage("Materials/Wood/oak.dds");
    PutImage("Textures/dirt.dds");
    Put("Materials/table.mat", json{ { "material", EVERY_KEY } }.dump());
    // The second load finds the same object although the case of its path differs. One copy is
    // saved beside the original and one in another folder.
    ASSERT_TRUE(RunLua(R"(material = LoadMaterial("Materials/table.mat")
                          assert(material == LoadMaterial("materials/TABLE.mat"))
                          assert(material:Save("Materials/copy.mat"))
                          assert(material:Copy():Save("twin.mat")))"));
    EXPECT_EQ(json::parse(Get("Materials/copy.mat"))["material"], EVERY_KEY);
    json twin = json::parse(Get("twin.mat"))["material"];
    // From another folder the same textures have other paths, so these two keys are replaced
    // before the rest is compared.
    twin.update({ { "texture0", EVERY_KEY["texture0"] }, { "texture31", EVERY_KEY["texture31"] } }); // named from there
    EXPECT_EQ(twin, EVERY_KEY);
    // No texture is written again, as both already have files.
    EXPECT_THAT(List("Materials"), ElementsAre("Wood", "copy.mat", "table.mat"));

    const auto material = GetLuaGlobal<std::shared_ptr<Material>>("material");
    Sync();
    const Render::RenderMaterial& mirror = *material->render;
    // The glossiness travels as the fourth component of the specular colour.
    const MaterialBlock expected{ { 0.125f, 0.25f, 0.375f, 0.5f },
                                  0.0625f,
                                  0.1875f,
                                  { 7, -8 },
                                  { 1.5f, 2.5f, 3.5f },
                                  0x1E2,
                                  { 4, 5, 6 },
                                  0.5625f,
                                  { 0.625f, 0.75f, 0.875f, 0.8125f },
                                  11,
                                  0.3125f,
                                  10,
                                  0x3980,
                                  0x4880,
                                  { mirror.textures[0]->GetHandle() } };
    using Words = std::array<uint32_t, sizeof(MaterialBlock) / 4>;
    // Compared as whole words, so that each bit of the block counts and not just the fields a
    // comparison might list.
    EXPECT_EQ(std::bit_cast<Words>(mirror.block), std::bit_cast<Words>(expected));
    const auto& settings = mirror.twin->settings;
    EXPECT_TRUE(settings.blend && settings.alphaMask && settings.tessellation && settings.lightBackFaces &&
                settings.depthTest);
    EXPECT_FALSE(settings.cullBackFaces || settings.depthWrite || mirror.twin->castShadows);
    EXPECT_EQ(settings.shaderFamily.lock(), material->GetShaderFamily()->render);
}

TEST_F(Materials, SettersThatDependOnEachOther)
{
    const auto material = CreateMaterial();
    // Returns a copy of the block as it is after the renderer has caught up.
    const auto block = [&] { return Sync(), material->render->block; };
    material->SetGlossiness(1);
    EXPECT_THAT(block().specular, ElementsAre(1, 1, 1, 1));

    // A texture raises an emission of zero to 1, and its removal takes that back.
    material->SetTexture(MakeChained(2, 1), SLOT_EMISSION);
    EXPECT_THAT(block().emission, ElementsAre(1, 1, 1));
    material->SetTexture(nullptr, SLOT_EMISSION);
    EXPECT_THAT(block().emission, ElementsAre(0, 0, 0));
    // Negative parts and NaN become 0. As the result (0, 2, 0) is not black, the texture then
    // leaves it alone.
    material->SetEmission(-1, 2, NAN);
    material->SetTexture(MakeChained(2, 1), SLOT_EMISSION);
    EXPECT_THAT(block().emission, ElementsAre(0, 2, 0));

    // The cutoff is remembered but reaches the renderer only once the alpha mask is on.
    material->SetAlphaCutoff(0.25f);
    EXPECT_EQ(block().alphaCutoff, 0);
    material->SetAlphaMask(true);
    EXPECT_EQ(block().alphaCutoff, 0.25f);

    // A transparent material casts no shadow in the mirror, while its own shadow setting stays on
    // and counts again later.
    material->SetTransparent(true);
    EXPECT_TRUE(material->GetShadow());
    EXPECT_EQ(block().flags, MaterialBlock::TRANSPARENT);
    material->SetTransparent(false);
    // BC5 stores two channels, which the renderer is told by a flag.
    material->SetTexture(CreateTexture(TEXTURE_2D, 4, 4, TEXTURE_BC5), SLOT_NORMAL);
    EXPECT_EQ(block().flags, MaterialBlock::CASTS_SHADOW | MaterialBlock::TWO_CHANNEL_NORMALS);

    // NaN falls back to a roughness of 1, and a negative thickness is raised to 0.
    material->SetRoughness(NAN);
    material->SetThickness(-3);
    EXPECT_EQ(std::pair(block().roughness, block().thickness), std::pair(1.0f, 0.0f));
    // The slots run from 0 to 31, so 32 and -1 are the nearest wrong ones.
    EXPECT_ERROR(material->SetTexture(nullptr, 32), "Texture index out of range");
    EXPECT_ERROR(material->GetTexture(-1), "Texture index out of range.");
}

TEST_F(Materials, ASaveTellsOfATextureThatItCannotKeep)
{
    const auto material = CreateMaterial();
    // This texture has neither pixels nor a file, so there is nothing to write. The save succeeds
    // all the same, and even the quiet mode logs the loss.
    material->SetTexture(CreateTexture(TEXTURE_2D, 4, 4));
    EXPECT_TRUE(material->Save(u"screen.mat", SAVE_QUIET));
    EXPECT_THAT(log.GetLines(), ElementsAre(HasSubstr("is not saved")));
}

TEST_F(Materials, AnIndexIsFreeAgainWhenNothingHoldsTheMirror)
{
    auto material = CreateMaterial();
    // An index is given out with the first synchronization, not at creation.
    EXPECT_EQ(material->GetMaterialIndex(), -1);
    Sync();
    const int index = material->GetMaterialIndex();
    // Stands for a renderer that still uses the mirror after the material is gone.
    auto drawn = material->render;
    // The first `Sync` lets the renderer notice what was released, the second gives the new
    // material its index. That material ends with the call, so its index is not kept from later
    // ones.
    const auto nextindex = [&]
    {
        Sync();
        const auto next = CreateMaterial();
        Sync();
        return next->GetMaterialIndex();
    };
    material = nullptr;
    EXPECT_NE(nextindex(), index);
    drawn = nullptr;
    EXPECT_EQ(nextindex(), index);
}

TEST_F(Materials, TexturesAndFamiliesAreFoundInEveryForm)
{
    PutImage("Materials/d.dds");
    PutImage("Far/Away/e.dds");
    // Each case gives the text, the one slot that must be filled (-1 for none) and a further
    // check. A path from another machine, "C:/Old/e.dds", is found by its file name in "Far/Away".
    // Slots may be numbers or names in either case, and an entry that is no object, such as 7, is
    // passed over. A missing image leaves its slot empty, but its scale of 2 still becomes the
    // displacement. A colour of three numbers is ignored with a warning, so the blue part stays 1.
    const std::tuple<const char*, int, std::function<bool(Material&)>> cases[] = {
        { R"({"texture2": ".\\d.dds", "roughness": 0.5})", 2,
          [](Material& m) { return m.GetMetalness() == 1 && m.GetRoughness() == 0.5f; } },
        { R"({"texture4": "C:/Old/e.dds"})", 4, [](Material& m) { return m.GetEmission() == Vec3(1, 1, 1); } },
        { R"({"textures": [7, {"file": "./d.dds", "slot": "NORMAL"}]})", 1, nullptr },
        { R"({"textures": [{"file": "", "path": "Materials/d.dds", "slot": "normal"}]})", 0, nullptr },
        { R"({"textures": [{"file": "./d.dds", "slot": 3, "scale": 0.5}]})", 3,
          [](Material& m) { return m.GetDisplacement() == Vec2(0.5f, 0); } },
        { R"({"textures": [{"file": "./d.dds", "slot": 2}]})", 2, [](Material& m) { return m.GetMetalness() == 0; } },
        { R"({"brdfTexture": {"path": "./d.dds"}})", 5, nullptr },
        { R"({"displacementTexture": {"file": "h.dds", "scale": 2}})", -1,
          [&](Material& m)
          { return m.GetDisplacement() == Vec2(2, 0) && log.Count("Error: Failed to load texture \"h.dds\""); } },
        { R"({"texture0": 0, "color": [1, 1, 0], "metallic": "x"})", -1,
          [&](Material& m) { return m.GetColor().z == 1 && log.Count("Warning: Color attribute must be size 4."); } },
        { R"({})", -1, [](Material& m) { return m.GetShaderFamily()->path == AppDir() + u"/Shaders/PBR.fam"; } },
        { R"({"shaderFamily": "Unlit"})", -1,
          [](Material& m) { return StripDir(m.GetShaderFamily()->path) == "Unlit.fam"; } },
        { R"({"shaderfamily": "./Own.fam"})", -1,
          [](Material& m) { return RelativePath(m.GetShaderFamily()->path) == "Materials/Own.fam"; } },
        { R"({"shaderfamily": "Missing"})", -1,
          [](Material& m) { return m.GetShaderFamily() == LoadDefaultShaderFamily(); } },
    };
    // Two families share a name, so that the case with "./Own.fam" shows which folder is searched.
    for (const char* path : { "Own.fam", "Materials/Own.fam" }) Put(path, R"({"shaderfamily": {}})");
    for (const auto& [text, slot, check] : cases)
    {
        const auto material = Parse(text);
        ASSERT_TRUE(material) << text;
        for (int i = 0; i < Material::TEXTURE_SLOTS; ++i)
            EXPECT_EQ(material->textures[i] != nullptr, i == slot) << text;
        EXPECT_TRUE(!check || check(*material)) << text;
    }
}

TEST_F(Materials, ADamagedFileGivesALineAndNoMaterial)
{
    // The second part is expected in the first error line; null means that only the final line is
    // logged. A zero byte ends the JSON and the texture block follows: "abcd" has offsets 0 to 3,
    // so both 4 and -1 lie outside. The explicit length 5 keeps that zero byte in the string. In
    // the text with the trailing comma, column 17 is the closing brace after it.
    const std::pair<std::string, const char*> cases[] = {
        { R"({"material": {"textures": [{"file": "a.dds", "slot": 32}]}})", "Error: Texture index out of range" },
        { R"({"material": {"color": [1, 1, "red", 1]}})", "type must be number" },
        { R"({"material": {"texture0": 4}})" + std::string("\0abcd", 5), "outside of the texture block" },
        { R"({"material": {"texture0": -1}})" + std::string("\0abcd", 5), "outside of the texture block" },
        { R"({"material": 3})", nullptr },
        { R"({"material": {},})", "line 1, column 17" },
        { "// red\n{\"material\": {\"color\": [1, 0, 0, 1]}}", nullptr },
        { "", nullptr },
    };
    for (const auto& [text, reason] : cases)
    {
        log.Clear();
        Put("a.mat", text);
        EXPECT_FALSE(LoadMaterial(u"a.mat")) << text;
        ASSERT_EQ(log.GetErrors().size(), reason ? 2u : 1u) << text;
        // Without a reason the empty text matches any line, and only the count above is tested.
        EXPECT_THAT(log.GetErrors()[0], HasSubstr(reason ? reason : ""));
        EXPECT_EQ(log.GetLines().back(), "Error: Failed to load material \"a.mat\".");
    }

    const auto material = CreateMaterial();
    material->SetTexture(MakeChained(4, 1));
    ASSERT_TRUE(material->Save(u"whole.mat", SAVE_EMBED_TEXTURES));
    const std::string whole = Get("whole.mat");
    // Cuts the file at each length short of the whole. Before the zero byte the JSON is incomplete
    // and nothing loads; from there on the material loads, but without its texture, whose data is
    // cut.
    for (size_t size = 0; size < whole.size(); ++size)
    {
        const auto cut = LoadMaterial(CreateBufferStream(MakeBuffer(whole.substr(0, size))));
        ASSERT_EQ(cut != nullptr, size >= whole.find('\0')) << size;
        ASSERT_FALSE(cut && cut->textures[0]) << size;
    }
}

TEST_F(Materials, EmbeddedTexturesKeepTheirPixelsThroughLoadsAndSaves)
{
    const auto file = PutImage("file.dds", 9);
    const auto image = MakeNoise(iVec2(6, 6), TEXTURE_BGRA, 4);
    image->SaveImage(u"image.png");
    auto material = CreateMaterial();
    material->SetTexture(LoadTexture(u"image.png"), 0);
    material->SetTexture(LoadTexture(u"file.dds"), 1);
    const auto cube = MakeChained(4, 1, TEXTURE_CUBE, 6);
    cube->name = u"Himmel \u00FC";
    material->SetTexture(cube, 7);

    // Each round saves what the round before has loaded. The middle one does not ask for
    // embedding, yet the embedded textures must survive it.
    for (const int flags : { SAVE_EMBED_TEXTURES, SAVE_DEFAULT, SAVE_EMBED_TEXTURES })
    {
        ASSERT_TRUE(material->Save(u"a.material", flags));
        material = LoadMaterial(u"a.material", LOAD_UNMANAGED);
        ASSERT_TRUE(material && material->textures[7]);
        EXPECT_EQ(ReadBack(material->textures[0]), GetBytes(image));
        EXPECT_EQ(ReadBack(material->textures[1]), GetBytes(file));
        // Level 1 of the sixth face: 5 * 3 + 1 = 16 in the chain.
        EXPECT_EQ(ReadBack(material->textures[7], 1, 5), GetBytes(cube->mipchain[16]));
        EXPECT_EQ(material->textures[7]->name, cube->name);
        // The pixels alone take 144 + 256 + 504 = 904 bytes, so the limit leaves room for the rest
        // but not for data that piles up with each round.
        EXPECT_LT(FileSize(u"a.material"), 2500);
    }
    // An embedding save puts no image files beside the material.
    EXPECT_THAT(List(), ElementsAre("a.material", "file.dds", "image.png"));
}

TEST_F(Materials, TexturesOfMemoryAreWrittenBesideTheMaterial)
{
    PutImage("Materials/x.dds");
    CreateDir(u"Mat");
    const auto material = CreateMaterial();
    // The base texture gets the name of the material, the normal map a suffix and slot 9 its
    // number. Slot 10 has no pixels and so gets no file; slot 11 has a file already and is only
    // named.
    material->SetTexture(MakeChained(16, 1), SLOT_BASE);
    material->SetTexture(MakeChained(16, 2), SLOT_NORMAL);
    material->SetTexture(MakeChained(2, 3), 9);
    material->SetTexture(CreateTexture(TEXTURE_2D, 4, 4), 10);
    material->SetTexture(LoadTexture(u"Materials/x.dds"), 11);
    ASSERT_TRUE(material->Save(u"Mat/wall.mat"));
    EXPECT_THAT(List("Mat"), ElementsAre("wall.dds", "wall.mat", "wall9.dds", "wall_normal.dds"));
    // The failed conversion does not stop the save: "wall9.dds" is among the files above.
    EXPECT_EQ(log.Count("Failed to convert miplevel 0 to format 145"), 1);
    EXPECT_EQ(json::parse(Get("Mat/wall.mat"))["material"]["texture11"], "Materials/x.dds");

    const auto loaded = LoadMaterial(u"Mat/wall.mat");
    EXPECT_EQ(ReadBack(loaded->textures[SLOT_BASE], 4), GetBytes(material->textures[SLOT_BASE]->mipchain[4]));
    // A flat normal map is written as BC5, so the expected pixels go through the same conversion.
    EXPECT_EQ(ReadBack(loaded->textures[SLOT_NORMAL], 2),
              GetBytes(material->textures[SLOT_NORMAL]->mipchain[2]->Convert(TEXTURE_BC5)));
    // The levels of 16, 8 and 4 are kept; 2 and 1 are smaller than a BC5 block of 4 by 4.
    EXPECT_EQ(loaded->textures[SLOT_NORMAL]->CountMipmaps(), 3);

    // Weak, so that the test itself does not keep the texture alive during the reload.
    const std::weak_ptr<Texture> kept = loaded->textures[SLOT_BASE];
    ASSERT_TRUE(loaded->Reload());
    EXPECT_EQ(loaded->textures[SLOT_BASE], kept.lock());
}

TEST_F(Materials, AVolumeOfMemoryComesBack)
{
    const auto material = CreateMaterial();
    const auto volume = MakeChained(4, 1, TEXTURE_3D, 4);
    material->SetTexture(volume, SLOT_NORMAL);
    for (const int flags : { SAVE_DEFAULT, SAVE_EMBED_TEXTURES })
    {
        ASSERT_TRUE(material->Save(u"a.mat", flags));
        // Loaded unmanaged, so that the second round reads the new file instead of finding the
        // first material.
        const auto loaded = LoadMaterial(u"a.mat", LOAD_UNMANAGED)->textures[SLOT_NORMAL];
        ASSERT_TRUE(loaded && loaded->type == TEXTURE_3D && loaded->size == volume->size);
        EXPECT_EQ(loaded->clampmode, TEXTURECLAMP_UVW);
        // The pixels come back unchanged, although a flat texture in the normal slot would be
        // converted to BC5. A side of 4 gives three levels.
        for (int level = 0; level < 3; ++level) EXPECT_EQ(ReadBack(loaded, level), ReadBack(volume, level));
    }
}

TEST_F(Materials, ClampingAndFilterSurviveAndNoCachedTextureChanges)
{
    PutImage("a.dds");
    // Makes clamping along U the file's own setting, which the cached texture then has.
    Put("a.dds.meta", R"({"clamp": [true]})");
    const auto material = CreateMaterial();
    // The second texture is an object of its own, so the changes below do not reach the cached
    // one.
    const auto cached = LoadTexture(u"a.dds"), changed = LoadTexture(u"a.dds", LOAD_UNMANAGED);
    changed->SetClampMode(TEXTURECLAMP_V);
    changed->SetFilter(TEXTUREFILTER_NEAREST);
    material->SetTexture(cached, 0);
    material->SetTexture(changed, 1);
    for (const int flags : { SAVE_EMBED_TEXTURES, SAVE_DEFAULT })
    {
        ASSERT_TRUE(material->Save(u"a.mat", flags));
        const auto textures = LoadMaterial(u"a.mat")->textures;
        EXPECT_TRUE(textures[0]->clampmode == TEXTURECLAMP_U && textures[0]->filter == TEXTUREFILTER_LINEAR);
        EXPECT_TRUE(textures[1]->clampmode == TEXTURECLAMP_V && textures[1]->filter == TEXTUREFILTER_NEAREST);
    }
    ASSERT_TRUE(material->Save(u"b.mat"));
    const auto one = LoadMaterial(u"a.mat"), other = LoadMaterial(u"b.mat");
    // A texture with the settings of its file is the cached one itself. The one with other
    // settings is a separate object, which the two materials share.
    EXPECT_TRUE(one->textures[0] == cached && one->textures[1] == other->textures[1]);
    EXPECT_THAT(List(), ElementsAre("a.dds", "a.dds.meta", "a.mat", "b.mat"));
}

TEST_F(Materials, AFailedSaveLeavesTheOldFile)
{
    // Stands for an earlier save; each failure below has to leave it as it is.
    Put("a.mat", "old");
    const auto material = CreateMaterial();
    EXPECT_FALSE(material->Save(u"Missing/a.mat"));

    material->SetTexture(MakeChained(4, 1));
    EXPECT_FALSE(material->Save(u""));
    // A save without a name must not leave a texture named by its extension alone.
    EXPECT_EQ(FileType(u".dds"), 0);
    // A folder of that name is in the way of the texture's file.
    CreateDir(u"a.dds");
    EXPECT_FALSE(material->Save(u"a.mat"));
    DeleteDir(u"a.dds");
    Put("a.dds", "old");
    material->textures[0]->SetClampMode(TEXTURECLAMP_U);
    material->SetTexture(MakeChained(4, 2), SLOT_NORMAL);
    // Now only the second texture cannot be written. The first one could be, but its old file has
    // to stay too: either everything is replaced or nothing.
    CreateDir(u"a_normal.dds");
    EXPECT_FALSE(material->Save(u"a.mat"));
    EXPECT_EQ(Get("a.dds"), "old");
    EXPECT_THAT(List(), ElementsAre("a.dds", "a.mat", "a_normal.dds"));
    DeleteDir(u"a_normal.dds");
    // A level without pixels cannot be written, neither to a file of its own nor into the
    // material.
    material->textures[0]->mipchain[0] = nullptr;
    EXPECT_FALSE(material->Save(u"a.mat"));
    EXPECT_FALSE(material->Save(u"a.mat", SAVE_EMBED_TEXTURES));

    PutImage("gone.dds");
    material->SetTexture(LoadTexture(u"gone.dds"));
    // Embedding needs the data of the file, which is gone by the time of the save.
    DeleteFile(u"gone.dds");
    EXPECT_FALSE(material->Save(u"a.mat", SAVE_EMBED_TEXTURES));
    EXPECT_EQ(log.Count("Error: Failed to load texture data"), 1);
    EXPECT_EQ(Get("a.mat"), "old");
}

TEST_F(Materials, ScriptsCountFromOne)
{
    // Lua counts levels and faces from one: `SetPixels` with 2 and 6 means level 1 of layer 5 in
    // C++. The table of faces alternates between a large and a small image, so face 6 takes
    // entries 11 and 12. Assigning `texture` as a whole copies the slots, and `third` keeps the
    // cube when `other` loses it. Something that is no texture, such as a material, empties a
    // slot. A colour without alpha keeps the former alpha, here 0.5.
    ASSERT_TRUE(RunLua(R"(
        local faces = {}
        for i = 1, 6 do faces[2 * i - 1], faces[2 * i] = CreatePixmap(2, 2), CreatePixmap(1, 1) end
        cube = CreateTexture(TEXTURE_CUBE, 2, 2, TEXTURE_RGBA, faces, 6, TEXTURE_MIPMAPS)
        assert(#cube.mipchain == 12 and cube.size == iVec3(2, 2, 1) and cube.debug.faces == 6)
        local texel = CreatePixmap(1, 1)
        texel:Fill(Rgba(97, 98, 99, 100))
        cube:SetPixels(texel, 2, 6)
        cube:SetSubPixels(texel, 0, 0, 1, 1, 0, 0, 2, 3)

        local material = CreateMaterial()
        material:SetTexture(cube)
        material:SetTexture(cube, TEXTURE_OPACITY)
        assert(material:GetTexture(1) == cube and material.textures[6] == cube and material.texture[2] == nil)
        other = CreateMaterial()
        other.texture[2], other.texture[5] = cube, cube
        assert(#other.texture == 32 and other:GetTexture(2) == cube and not pcall(function() other.texture[33] = cube end))
        third = CreateMaterial()
        third.texture = other.texture
        other.texture[2] = nil
        material:SetTexture(material, 1)
        assert(material:GetTexture() == nil and Texture(material) == nil and Texture(cube) == cube)
        material:SetColor(1, 0, 0, 0.5)
        material:SetColor(0, 1, 0)
        material:SetShaderFamily(LoadShaderFamily("shaders/unlit.fam"))
        local copy = material:Copy()
        assert(copy:GetColor() == Vec4(0, 1, 0, 0.5) and copy:GetShaderFamily().debug.path:find("fam"))
        material.properties.price = 5
        assert(material.properties.price == 5 and copy.properties.price == nil and material:Save("priced.mat"))
        assert(LoadMaterial("priced.mat", LOAD_UNMANAGED).properties.price == 5)
        assert(LoadPostEffect("Effects/Refraction.fx") and LoadMaterial("none.mat") == nil))"));
    const auto cube = GetLuaGlobal<std::shared_ptr<Texture>>("cube");
    // The bytes 97 to 100 are the letters a to d, so one texel reads as "abcd".
    EXPECT_EQ(ReadBack(cube, 1, 5), "abcd");
    EXPECT_EQ(ReadBack(cube, 1, 2), "abcd");
    // The normal map that each material should have: `other` gave its own up after `third` had
    // taken the slots over.
    const std::pair<const char*, std::shared_ptr<Render::RenderTexture>> cases[] = { { "other", nullptr },
                                                                                     { "third", cube->render } };
    for (const auto& [name, normal] : cases)
    {
        const auto material = GetLuaGlobal<std::shared_ptr<Material>>(name);
        EXPECT_EQ(material->render->textures[SLOT_NORMAL], normal) << name;
        EXPECT_EQ(material->render->textures[SLOT_EMISSION], cube->render) << name;
        EXPECT_EQ(material->GetEmission(), Vec3(1)) << name; // as by `SetTexture`
    }
}
