/*
 * Builds textures and materials as bytes, runs them through the loaders and compares the outcome
 * with values worked out by hand. MakeTex, ReadTexture and ReadMaterial work in memory, while side
 * files and neighbouring textures are put on disk before the load that needs them. Bad input has
 * to come back as null.
 */
#include "Rendering/OpenGL/RenderTexture.h"
#include "Tests/Formats/Formats.h"

using namespace Corvane;
using namespace testing;

namespace
{

/// Its bytes are 10 times the level plus the face. It clamps U and W.
std::string MakeTex(int number, TextureFormat format, int target, int side, int levels)
{
    std::string file = Bytes("TEX", '\0', 1, number, target, side, side, 1, 0, 1, 0, 1, 0, levels);
    for (int level = 0; level < levels; level++)
    {
        // A side that is no power of two is rounded down: 6 gives 6, 3, 1.
        const int width = std::max(side >> level, 1), size = int(TextureMemorySize(width, width, 1, format));
        // Levels are outside and faces inside, so the bytes of a cube run from 0 to 5 and then
        // from 10 to 15.
        for (int face = 0; face < (target == 4 ? 6 : 1); face++)
            file += Bytes(width, width, size, std::string(size, char(10 * level + face)));
    }
    return file;
}

std::shared_ptr<Texture> ReadTexture(const std::string& bytes)
{
    return LoadTexture(CreateBufferStream(MakeBuffer(bytes)), LOAD_MIPCHAIN | LOAD_QUIET);
}

std::shared_ptr<Material> ReadMaterial(const std::string& text, const WString& path = u"Wood/a.mat")
{
    return LoadMaterial(CreateBufferStream(MakeBuffer(text), path), LOAD_UNMANAGED | LOAD_QUIET);
}

}

TEST_F(Formats, TexFilesFillTextures)
{
    // Block formats keep the levels whose sides are multiples of 4: of 16, 8, 4, 2, 1 three are
    // left, and 6 or 2 keeps its first level alone. Clamp mode 5 is 1 for U plus 4 for W; a cube
    // gets 7, which clamps V as well.
    const struct
    {
        std::string file;
        TextureType type;
        TextureFormat format;
        int levels, clampmode;
    } cases[] = {
        { MakeTex(6, TEXTURE_BC3, 1, 16, 5), TEXTURE_2D, TEXTURE_BC3, 3, 5 },
        { MakeTex(8, TEXTURE_BC1, 2, 6, 3), TEXTURE_2D, TEXTURE_BC1, 1, 5 },
        { MakeTex(8, TEXTURE_BC1, 2, 2, 2), TEXTURE_2D, TEXTURE_BC1, 1, 5 },
        { MakeTex(7, TEXTURE_RGB, 2, 4, 3), TEXTURE_2D, TEXTURE_RGBA, 3, 5 },
        { MakeTex(20, TEXTURE_BC3, 2, 8, 4), TEXTURE_2D, TEXTURE_BC5, 2, 5 },
        { MakeTex(1, TEXTURE_RGBA, 3, 4, 3), TEXTURE_3D, TEXTURE_RGBA, 3, 5 },
        { MakeTex(1, TEXTURE_RGBA, 4, 4, 2), TEXTURE_CUBE, TEXTURE_RGBA, 2, 7 },
    };
    for (const auto& [file, type, format, levels, clampmode] : cases)
    {
        const auto texture = ReadTexture(file);
        ASSERT_TRUE(texture) << format;
        EXPECT_EQ(std::tuple(texture->type, texture->format, texture->CountMipmaps(), texture->clampmode),
                  std::tuple(type, format, levels, clampmode));
        if (type == TEXTURE_CUBE)
        {
            // The loaded chain runs face by face, unlike the file: with 2 levels a face, index 7
            // is level 1 of face 3, whose byte is 10 * 1 + 3.
            EXPECT_EQ(texture->mipchain.at(2 * 3 + 1)->pixels->PeekByte(0), 13);
        }
        Sync();
    }
    EXPECT_THAT(log.GetErrors(), IsEmpty());

    // A side of 2 has two levels, not three, and RGB data is too short for number 1, which stands
    // for RGBA. The second load runs because the first gave null.
    EXPECT_FALSE(ReadTexture(MakeTex(1, TEXTURE_RGBA, 2, 2, 3)) || ReadTexture(MakeTex(1, TEXTURE_RGB, 2, 2, 1)));
    EXPECT_THAT(log.GetErrors(), ElementsAre("Error: TEX texture is damaged", "Error: TEX texture is damaged"));
    Damage(MakeTex(1, TEXTURE_RGBA, 4, 2, 2), [](const std::string& bytes) { return ReadTexture(bytes) != nullptr; });
}

TEST_F(Formats, BlocksOfAnySizeLoadFromDdsWithTheSideFile)
{
    Put("a.dds.meta", R"({"clamp": [false, true], "filter": 0})");
    // Half of 6 is 3 and half of 2 is 1, neither a whole block, so the second level is dropped.
    // Clamp mode 2 is V alone, from the side file.
    for (const int side : { 6, 2 })
    {
        const Mipchain chain{ CreatePixmap(side, side, TEXTURE_BC1), CreatePixmap(side / 2, side / 2, TEXTURE_BC1) };
        ASSERT_TRUE(SaveTexture(u"a.dds", TEXTURE_2D, chain));
        const auto texture = LoadTexture(u"a.dds");
        ASSERT_TRUE(texture);
        EXPECT_EQ(std::tuple(texture->size.x, texture->CountMipmaps(), texture->clampmode, texture->filter),
                  std::tuple(side, 1, 2, 0));
        Sync();
    }
}

TEST_F(Formats, VolumesOfBlocksReachTheRenderer)
{
    const auto red = CreatePixmap(8, 8);
    red->Fill(Rgba(255, 0, 0, 255));
    // Pure red survives the three formats, even BC5, which stores two channels.
    for (const TextureFormat format : { TEXTURE_BC1, TEXTURE_BC3, TEXTURE_BC5 })
    {
        ASSERT_TRUE(SaveTexture(u"a.dds", TEXTURE_3D, Mipchain(4, red->Convert(format)), 4));
        const auto texture = LoadTexture(u"a.dds", LOAD_UNMANAGED);
        ASSERT_TRUE(texture);
        Sync();
        // With four slices 3 is the last one, so a loader that fills just the first is caught.
        const auto slice = texture->render->ReadPixels(0, 3);
        ASSERT_TRUE(slice) << format;
        EXPECT_EQ(slice->ReadPixel(5, 5), Rgba(255, 0, 0, 255)) << format;
    }
}

TEST_F(Formats, OldMaterialKeysHaveTheirEffects)
{
    const auto IsInvisible = [](Material& m) { return m.GetAlphaMask() && m.GetColor().w == 0; };
    // blendmode=4 halves the alpha. caulk wins over the keys after it, three numbers are no
    // colour, a line without = is skipped, and a value ends at a second =.
    const std::pair<const char*, bool (*)(Material&)> cases[] = {
        { "blendmode=4\r\n Diffuse = 1, 0,0 ,1",
          [](Material& m) { return m.GetTransparent() && m.GetColor() == Vec4(1, 0, 0, 0.5f); } },
        { "blendmode=3\ndiffuse=0,1,0,1", [](Material& m) { return m.GetEmission() == Vec3(0, 1, 0); } },
        { "blendmode=6", [](Material& m) { return !m.GetShadow() && !m.GetTransparent(); } },
        { "caulk=1\nalphamask=0\ndiffuse=1,0,0,1", IsInvisible },
        { "blendmode=5", IsInvisible },
        { "shader=x/discard.shader", IsInvisible },
        { "shader=\"Shaders/Model/Leaves.shader\"", [](Material& m) { return m.GetAlphaMask(); } },
        { "shader=x/diffuse+emission.shader", [](Material& m) { return m.GetEmission() == Vec3(1); } },
        { "castshadows=0\ncullbackfaces=x", [](Material& m) { return !m.GetShadow() && !m.GetBackFaceCullMode(); } },
        { "diffuse=1,0,0\nalphamask=2\n\nnothing",
          [](Material& m) { return m.GetColor() == Vec4(1) && !m.GetAlphaMask(); } },
        { "ZSort=0=1", [](Material& m) { return m.properties["zsort"].text == "0"; } },
    };
    for (const auto& [text, holds] : cases)
    {
        const auto material = ReadMaterial(text);
        EXPECT_TRUE(material && holds(*material)) << text;
    }
    // The header line makes a material of text under another extension; without it the path has to
    // end in .mat.
    EXPECT_TRUE(ReadMaterial("//Taldric Material File\r\nalphamask=1", u"a.txt")->GetAlphaMask());
    EXPECT_FALSE(ReadMaterial("alphamask=1", u"a.txt"));
    for (const char* text : { "", "//Taldric Material File\n", "<material a=1>", "{broken=1" })
        EXPECT_FALSE(ReadMaterial(text)) << text;
}

TEST_F(Formats, OldMaterialsFindTexturesInTheirOwnFolder)
{
    Put("Wood/bumps.tex", MakeTex(1, TEXTURE_RGBA, 2, 2, 1));
    Put("Wood/oak.tex", MakeTex(1, TEXTURE_RGBA, 2, 2, 1));
    ASSERT_TRUE(CreatePixmap(4, 4)->Save(u"Wood/oak.dds"));
    // Folders in a value are dropped and the bare name is sought beside the material. oak.dds is 4
    // wide and oak.tex 2, so a width of 4 shows that the DDS file wins. The last line finds no
    // file: it logs an error and leaves the first texture0 in place.
    const auto material =
        ReadMaterial("Texture0 = \"./textures/oak.tex\"\ntexture1=C:\\Art\\bumps.tex\ntexture0=\"gone.tex\"");
    ASSERT_TRUE(material && material->textures[0] && material->textures[1]);
    EXPECT_TRUE(material->textures[0]->size.x == 4 && material->textures[1]->size.x == 2);
    EXPECT_THAT(log.GetErrors(), ElementsAre("Error: Texture \"gone.tex\" not found."));
}
