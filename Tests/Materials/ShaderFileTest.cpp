/*
 * Writes small shader sources, families and post effects to disk, loads them, and compares what
 * reaches the render objects or the log. Tests that read a module's expanded source or a family's
 * variants call Sync first, so that the render side has caught up with the load. The family tests
 * share two helpers: MakeGroup builds the nested JSON they write, and Describe flattens the loaded
 * variants into lines that can be compared.
 */
#include "Tests/Materials/Fixture.h"

#include "Graphics/Materials/PostEffect.h"
#include "Graphics/Materials/Shader.h"
#include "Graphics/Materials/ShaderModule.h"
#include "Rendering/OpenGL/RenderPostEffect.h"
#include "Rendering/OpenGL/RenderShaderFamily.h"
#include "Rendering/OpenGL/RenderShaderModule.h"

using namespace Corvane;

namespace
{

/// A line for each variant of the mirror: its key, then the files of its program.
std::vector<std::string> Describe(const ShaderFamily& family)
{
    std::vector<std::string> lines;
    for (const auto& [key, mirror] : family.render->GetShaders())
    {
        std::string& line = lines.emplace_back();
        // Seven digits in this fixed order, so character 6 is the fragment choice that the tests
        // filter on. "0120002" is unmasked, primitive 1, pass 2, fragment 2. The positions hold
        // only while no field reaches ten.
        for (const int digit : { int(key.masked), key.primitive, int(key.pass), int(key.vertex), int(key.transparent),
                                 int(key.persurface), key.fragment })
            line += std::to_string(digit);
        // The key does not name its files, so the program that owns this mirror is searched for.
        // Unused module slots are null and are skipped.
        for (const auto& program : family.programs)
            for (const auto& module : program->modules)
                if (module && program->render == mirror) line += " " + std::string(StripAll(module->path).ToUtf8());
    }
    return lines;
}

std::string MakeGroup(const std::string& half, const std::string& primitive, const std::string& passes)
{
    // The passes arrive as bare members without their own braces, because the innermost pair is
    // added here.
    return R"({"float": {")" + half + R"(": {")" + primitive + R"(": {)" + passes + "}}}}";
}

}

TEST_F(Materials, IncludesAreExpandedOnceWithTheirLineNumbers)
{
    Put("Top.FRAG",
        "#version 450\r\n  #include \"Lib/A.glsl\" // why\n#include <system>\n#include \"Lib/b.glsl\"\nend");
    Put("Lib/A.glsl", "#include \"B.glsl\"\n#include \"../Lib/b.GLSL\"\n#include \"../Top.FRAG\"\na\n");
    Put("Lib/B.glsl", "#include \"A.glsl\"\nb");
    const auto module = LoadShaderModule(u"Top.FRAG");
    ASSERT_TRUE(module);
    Sync();
    EXPECT_EQ(ToText(module->render->GetSource()),
              "#version 450\n"
              "#line 2 0\n"
              "#line 1 1\n#line 1 2\n\n#line 2 2\nb\n\n#line 2 1\n\n#line 3 1\n\n#line 4 1\na\n\n"
              "#line 3 0\n<system>\n"
              "#line 4 0\n#line 1 3\n\n#line 2 3\nb\n\n"
              "#line 5 0\nend\n" +
                  std::string(1, '\0'));
    EXPECT_EQ(module->sourcefiles.size(), 4u);

    Put("Empty.glsl", "");
    // An include that is empty, missing or unnamed fails the whole module, and so does a name
    // without a shader stage. Files ending in .spv are not searched for includes, so the missing
    // one in Sky.FRAG.SPV does no harm.
    const std::tuple<const char*, const char*, bool> files[] = {
        { "a.vert", "#include \"Empty.glsl\"", false },
        { "b.vert", "#include \"None.glsl\"", false },
        { "c.vert", "#include \"\"", false },
        { "d.glsl", "x", false },
        { "e.spv", "x", false },
        { "Sky.FRAG.SPV", "#include \"None.glsl\"", true },
        { "f.frag.spv", "", true },
    };
    for (const auto& [name, text, loads] : files)
    {
        Put(name, text);
        EXPECT_EQ(LoadShaderModule(name) != nullptr, loads) << name;
    }
    EXPECT_EQ(log.Count("/None.glsl\", which \""), 1) << "what is missing is named";

    // The files all exist and none repeats, so the nesting depth is the only reason left to refuse
    // the chain.
    for (int i = 0; i < 200; i++)
        Put("deep" + std::to_string(i) + ".glsl", "#include \"deep" + std::to_string(i + 1) + ".glsl\"");
    Put("deep200.glsl", "x");
    Put("deep.vert", "#include \"deep0.glsl\"");
    EXPECT_FALSE(LoadShaderModule(u"deep.vert")) << "some thousands of them would overflow the stack";

    // The first path is relative to the including file and resolves to
    // Shaders/Include/Lighting.glsl, while the second is already written from the root.
    Put("Shaders/Mine/glow.frag", "#include \"../Include/Lighting.glsl\"\n#include \"Shaders/Include/Output.glsl\"");
    EXPECT_TRUE(LoadShaderModule(u"Shaders/Mine/glow.frag")) << "the engine's own are found from a game's folder";
}

TEST_F(Materials, AFamilyFileFillsItsVariants)
{
    for (const char* name : { "v.vert", "a.vert", "p.vert", "m.vert", "c.tesc", "f.frag", "f3.frag", "t.frag" })
        Put(name, "x");
    const std::string vertices =
        R"("vertex": "v.vert", "animation": "a.vert", "particles": "p.vert", "meshlayer": "m.vert")";
    Put("a.fam",
        R"({"shaderfamily": {"static": )" +
            MakeGroup("opaque", "default",
                      R"("base": {"fragment": "f.frag", "fragment3": "f3.frag", "transparency": "t.frag", )" +
                          vertices + R"(}, "shadow": {)" + vertices + "}") +
            R"(, "dynamic": )" +
            MakeGroup(
                "mask", "quads",
                R"("depthPass": {"vertex": "v.vert", "tessellationControl": "c.tesc", "geometry": 1, "animation": "none.vert"}, "transparency": {}, "base": {"vertex": "none.vert"})") +
            "}}");
    const auto family = LoadShaderFamily(u"a.fam");
    ASSERT_TRUE(family);
    Sync();
    std::vector<std::string> lines = Describe(*family);
    // Fragment 2 takes "fragment3", while 1 and 3 fall back on "fragment". A shadow variant exists
    // for fragment 2 even though it has no fragment file.
    EXPECT_THAT(lines,
                testing::IsSupersetOf({ "0100001 v f", "0100002 v f3", "0100003 v f", "0101002 a f3", "0120002 v" }));
    std::erase_if(lines, [](const std::string& line) { return line[6] != '0'; });
    // The sixth digit is 0 for the static half and 1 for the dynamic one. Transparent variants
    // take t.frag with the plain vertex file, even the animated one. Shadow gets no particle
    // variant although a file is given. An empty pass still makes a variant, "1430010", but one
    // whose vertex file is missing makes none, and the numeric "geometry" is passed over.
    EXPECT_THAT(lines, ElementsAre("0100000 v f", "0100100 v t", "0101000 a f", "0101100 v t", "0102000 m f",
                                   "0103000 p f", "0120000 v", "0121000 a", "0122000 m", "1410010 v c", "1430010"));
    // Two passes name none.vert, yet the failure is logged once.
    EXPECT_THAT(log.GetErrors(), ElementsAre("Error: Failed to load shader module \"none.vert\""));
    // One module for each file that exists, however many variants share it.
    EXPECT_EQ(family->modules.size(), 8u);
}

TEST_F(Materials, AFamilyReplacesWholeMembersOfItsRootAndNeverFormsARing)
{
    for (const char* name : { "root.vert", "own.vert" }) Put(name, "x");
    const auto group = [](const std::string& half, const std::string& file)
    { return MakeGroup(half, "default", R"("base": {"vertex": ")" + file + "\"}"); };
    Put("Set/root.fam", R"({"shaderfamily": {"bindlesstextures": false, "static": )" + group("opaque", "root.vert") +
                            R"(, "dynamic": )" + group("opaque", "root.vert") + "}}");
    Put("Set/own.fam", R"({"shaderfamily": {"root": "./root.fam", "static": )" + group("mask", "own.vert") + "}}");
    const auto family = LoadShaderFamily(u"Set/own.fam");
    ASSERT_TRUE(family);
    Sync();
    std::vector<std::string> lines = Describe(*family);
    std::erase_if(lines, [](const std::string& line) { return line[6] != '0'; });
    // The family's own "static" replaces the root's as a whole, so no "0100000 root" is left,
    // while "dynamic" is inherited untouched. The root's bindlesstextures is not passed down.
    EXPECT_THAT(lines, ElementsAre("0100010 root", "1100000 own"));
    EXPECT_TRUE(family->render->bindlesstextures);
    EXPECT_FALSE(family->root->render->bindlesstextures);

    // The loaded own.fam already has this file as its root, so accepting the new text would close
    // a ring. The refused reload must leave the old programs in place.
    Put("Set/root.fam", R"({"shaderfamily": {"root": "./own.fam"}})");
    EXPECT_FALSE(family->root->Reload());
    EXPECT_EQ(family->root->programs.size(), 8u);
    Put("b.fam", R"({"shaderfamily": {"root": "a.fam"}})");
    // The first two are rings, of one file spelled in another case and of two files. The others
    // are a missing root, broken JSON and values of the wrong kind.
    for (const char* text :
         { R"({"shaderfamily": {"root": "./A.fam"}})", R"({"shaderfamily": {"root": "b.fam"}})",
           R"({"shaderfamily": {"root": "none.fam"}})", R"({"shaderfamily": {)", R"({"shaderfamily": 1})", "[1]", "" })
    {
        log.Clear();
        Put("a.fam", text);
        EXPECT_FALSE(LoadShaderFamily(u"a.fam")) << text;
        EXPECT_EQ(log.GetLines().back(), "Error: Failed to load shader family \"a.fam\"");
    }
}

TEST_F(Materials, AGamesOwnFileComesBeforeTheEngines)
{
    EXPECT_EQ(LoadShaderFamily(u"Shaders/Sky.fam")->path, AppDir() + u"/Shaders/Sky.fam");
    // Loaded only after the engine's file has been found under the same relative path; from here
    // on the new file wins.
    Put("Shaders/Sky.fam", R"({"shaderfamily": {}})");
    EXPECT_EQ(LoadShaderFamily(u"Shaders/Sky.fam")->path, RealPath(u"Shaders/Sky.fam"));
}

TEST_F(Materials, AnEffectFileIsReadWholeOrNotAtAll)
{
    Put("a.frag", "x");
    const std::string good = R"({"posteffect": {"parameters": [{"value": 1.5}, 3, {"value": 1}],
        "textures": [{"size": [0.5, 0.25], "miplevels": 3, "format": 37}, 1, {"miplevels": -1}],
        "subpasses": [{"shader": {"float32": {"fragmentMS": "a.frag"}}, "blend": [1, 771], "colorattachments": [1],
                       "samplers": ["DEPTH", 0], "mipLevel": 2}, {"shader": {}}]}})";
    Put("a.fx", good);
    const auto effect = LoadPostEffect(u"a.fx");
    ASSERT_TRUE(effect);
    const Render::RenderPostEffect& mirror = *effect->render;
    // The bare 1 among the textures is dropped and the rest close up, giving two. Among the
    // parameters the bare 3 keeps its slot, so the last value stays at index 2, stored as the bits
    // of an integer.
    ASSERT_EQ(std::pair(mirror.textures.size(), mirror.subpasses.size()), std::pair(size_t(2), size_t(2)));
    EXPECT_EQ(std::pair(effect->parameters[0], std::bit_cast<int>(effect->parameters[2])), std::pair(1.5f, 1));
    EXPECT_EQ(std::tuple(mirror.textures[0].size, mirror.textures[0].format, mirror.textures[1].miplevels),
              std::tuple(Vec2(0.5f, 0.25f), TEXTURE_RGBA, 1));
    const Render::PostEffectSubpass& first = mirror.subpasses[0];
    EXPECT_TRUE(!first.programs[0] && first.programs[1] && first.miplevel == 2);
    EXPECT_THAT(first.blend, ElementsAre(1, 771));
    EXPECT_THAT(first.colorattachments, ElementsAre(1, -1, -1, -1));
    // A named sampler becomes a negative number, here -4, and unused slots are -1. That is why a
    // file may not give a negative index itself.
    EXPECT_THAT(first.samplers, ElementsAre(-4, 0, -1, -1, -1, -1, -1, -1));

    const std::tuple<std::string, const char*, const char*> damage[] = {
        { "[1],", "[-1],", "Error: Color attachment index out of range (-1)" },
        { "\"DEPTH\", 0", "\"DEPTH\", 2", "Error: Sampler index out of range (2)" },
        { "DEPTH", "depth", "Error: Unknown sampler \"depth\"" },
        { "\"DEPTH\"", "-2", "type_error" },
        { "0.25", "\"x\"", "type_error" },
        { "a.frag", "none.frag", "Error: Failed to load file" },
        { "]}}", "", "parse_error" },
        { "{\"shader\": {}}", "{}", "Error: Failed to load posteffect" },
        { "subpasses", "passes", "Error: Failed to load posteffect" },
    };
    for (const auto& [from, to, line] : damage)
    {
        // Each round damages a fresh copy at the first match only, so the faults do not add up.
        Put("a.fx", std::string(good).replace(good.find(from), from.size(), to));
        log.Clear();
        // Unmanaged, so that the load reads the file and does not hand back the effect still held
        // above.
        EXPECT_FALSE(LoadPostEffect(u"a.fx", LOAD_UNMANAGED)) << to;
        EXPECT_THAT(log.GetErrors().at(0), HasSubstr(line));
        EXPECT_EQ(log.GetLines().back(), "Error: Failed to load posteffect \"a.fx\".");
        // Kept to show that a failed reload leaves the same mirror in use, not an emptied or
        // rebuilt one.
        const auto mirror = effect->render;
        EXPECT_FALSE(effect->Reload());
        EXPECT_TRUE(effect->render == mirror && !mirror->subpasses.empty() && !effect->programs.empty());
    }
}
