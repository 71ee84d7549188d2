/*
 * Loads real plugin libraries and checks what the engine makes of their answers, from descriptions
 * and failed loads to textures, models and packages. Most tests run ServicePlugin, which reads its
 * description from PLUGIN_INFO, so that text must be set before the library is loaded. Small files
 * then go through the engine's common load and save calls, and the results are compared with
 * values the plugin computes by simple rules.
 */
#include "Files/Package.h"
#include "Loaders/Plugin.h"
#include "Loaders/PluginLoader.h"
#include "Tests/Formats/Formats.h"

#include <nlohmann/json.hpp>

#include <thread>

using namespace Corvane;
using namespace testing;

namespace
{

class Plugins : public Formats
{
protected:
    void TearDown() override
    {
        // The counter lives in the library, so it can be asked only while the plugin is held.
        // Packages count too and must be gone by now.
        if (plugin)
        {
            EXPECT_EQ(Ask("CountOpened"), 0);
        }
        Formats::TearDown();
    }

    bool Describe(const std::string& text)
    {
        setenv("PLUGIN_INFO", text.c_str(), true);
        plugin = nullptr;
        // Cleared after the old plugin is let go, so that the lines left are those of the new
        // load.
        log.Clear();
        return bool(plugin = LoadPlugin(AppDir() + u"/ServicePlugin", LOAD_QUIET));
    }

    // The members go inside the braces of the "plugin" object, separated by commas as in JSON.
    bool Start(const std::string& members = "") { return Describe(R"({"plugin": {)" + members + "}}"); }
    // The name must be that of an exported function that takes nothing and returns int, as the
    // address is cast and called unchecked.
    int Ask(const char* function) { return reinterpret_cast<int (*)()>(plugin->GetFunction(function))(); }

    std::shared_ptr<Core::Plugin> plugin;
};

}

TEST_F(Plugins, AScriptAddsAModelFormatAndGoesOnWithoutIt)
{
    Put("a.tri", "TRI 0 0 0 2 3 0");
    SetLuaGlobal("path", AppDir() + u"/triangleplugin.DLL");
    const size_t builtin = GameEngine::Get()->modelloaders.size();
    for (int round = 0; round < 2; round++)
    {
        // Setting plugin to nil only drops Lua's reference; the collection then frees it. The
        // model must outlive the plugin, while its file can no longer be loaded.
        EXPECT_TRUE(RunLua(R"(
            assert(LoadModel(nil, "a.tri") == nil)
            plugin = LoadPlugin(path)
            assert(plugin.title == "Dreiecke für alle" and plugin.description == "One at a time")
            assert(not pcall(function() plugin.title = "x" end))
            model = LoadModel(nil, "a.tri", LOAD_UNMANAGED)
            plugin = nil
            collectgarbage()
            assert(model.lods[1].meshes[1]:GetVertexPosition(3).x == 3)
            assert(LoadModel(nil, "a.tri") == nil))"));
    }
    EXPECT_EQ(log.Count("Unloading plugin"), 2);
    // Two loads may add one loader at most, and its entry is still listed after the plugin has
    // gone.
    EXPECT_LE(GameEngine::Get()->modelloaders.size(), builtin + 1);
    EXPECT_THAT(GameEngine::Get()->modelloaders.back()->extensions, ElementsAre("tri", "triangle"));
}

TEST_F(Plugins, DescriptionsAreReadWholeAndChecked)
{
    const std::string title(5000, 't');
    // An object under "veskarPlugin" wins over "plugin", so the title is the 5000 letters and not
    // "no".
    ASSERT_TRUE(
        Describe(R"({"plugin": {"title": "no"}, "veskarPlugin": {"threadSafe": true, "title": ")" + title + "\"}}"));
    EXPECT_TRUE(plugin->title == title && plugin->threadSafe);
    // An empty string is no object, so "plugin" counts again. Members of the wrong type become
    // empty or false without spoiling the author.
    ASSERT_TRUE(Describe(R"({"veskarPlugin": "", "plugin": {"title": 3, "author": "A", "threadSafe": "yes"}})"));
    EXPECT_TRUE(plugin->title.empty() && plugin->author == "A" && !plugin->threadSafe);
    EXPECT_FALSE(plugin->Reload());
    EXPECT_THAT(log.GetLines(), ElementsAre("Error: Plugins cannot be reloaded."));
    EXPECT_TRUE(plugin->exports.LoadModel);

    // The last two make ServicePlugin report lengths of -5 and 2000000000 instead of the true one.
    for (const char* text :
         { "[1]", R"({"plugin": 1})", R"({"plugin": {"loadModelExtensions": [1, {"extension": 2}]}})", "length-5",
           "length2000000000" })
    {
        EXPECT_FALSE(Describe(text)) << text;
        EXPECT_THAT(log.GetLines(), ElementsAre("Warning: Invalid plugin information.")) << text;
    }
    EXPECT_FALSE(Describe("{broken"));
    EXPECT_THAT(log.GetLines(), ElementsAre("{broken", HasSubstr("parse error")));
}

TEST_F(Plugins, WhatIsNoPluginSaysWhy)
{
    Put("text.so", "no library");
    // A whole library under a foreign extension, so that only its name can be the reason for
    // refusing it.
    std::filesystem::copy_file(std::string(AppDir().ToUtf8()) + "/TrianglePlugin.so", "other.bin");
    std::filesystem::copy_file("other.bin", "cut.so");
    // The first quarter still begins like a library, so it fails differently from text.so.
    std::filesystem::resize_file("cut.so", std::filesystem::file_size("cut.so") / 4);
    // Each line is only the beginning of what is logged, as the system's own error text may
    // follow.
    const std::pair<WString, const char*> cases[] = {
        { u"nowhere/a", "Folder does not exist." },
        { u"missing", "Error: Failed to load library \"missing.dll\"." },
        { u"other.bin", "Error: Failed to load library \"other.bin\"." },
        { u"text", "Failed to load plugin \"text.so\" (error " },
        { u"cut", "Failed to load plugin \"cut.so\" (error the file is cut off)" },
        { AppDir() + u"/NamelessPlugin.so", "Error: Plugin info function not found." },
        { AppDir() + u"/HalfPackagePlugin", "Error: Required plugin function FreePackage is missing." },
    };
    for (const auto& [path, line] : cases)
    {
        log.Clear();
        EXPECT_FALSE(LoadPlugin(path));
        EXPECT_THAT(log.GetLines(), Contains(StartsWith(line)));
        EXPECT_THAT(log.GetLines().back(), StartsWith("Error: Failed to load plugin"));
    }
}

TEST_F(Plugins, TexturesAndPixmapsComeThroughIt)
{
    Put("a.cube", "CUBE");
    Put("a.cube.meta", R"({"clamp": [true, false, true]})");
    ASSERT_TRUE(Start());
    const auto texture = LoadTexture(u"a.cube", LOAD_MIPCHAIN);
    ASSERT_TRUE(texture);
    // The first and third clamp flags count 1 and 4, which makes 5.
    EXPECT_TRUE(texture->type == TEXTURE_CUBE && texture->CountMipmaps() == 4 && texture->clampmode == 5);
    // The chain holds the four levels of one face after another, so this is level 2 of face 5,
    // with bytes of 10 * 2 + 5.
    EXPECT_EQ(texture->mipchain.at(4 * 5 + 2)->pixels->PeekByte(0), 25);
    const auto pixmap = LoadPixmap(u"a.cube");
    ASSERT_TRUE(pixmap);
    EXPECT_TRUE(pixmap->size == iVec2(8, 8) && pixmap->header.faces == 6 && pixmap->header.mipmaps == 4);
    EXPECT_TRUE(Core::PluginLoader(plugin).Load(ReadFile(u"a.cube"), std::make_shared<Texture>(), 0));
    EXPECT_FALSE(Core::PluginLoader(plugin).Load(ReadFile(u"a.cube"), CreateMaterial(), 0));

    // Level, face, size and the first byte expected, with -1 for no image. Level 1 of face 3 gives
    // 13. Level 9 is held to the last one, 3, so face 5 gives 35. A size of 64 overrides level 3
    // and takes the largest, hence 0. Face 6 does not exist.
    constexpr int choices[][4] = {
        { 1, 3, 0, 13 }, { 9, 5, 0, 35 }, { 0, 4, 4, 10 }, { 3, 0, 64, 0 }, { 0, 6, 0, -1 }
    };
    for (const auto& [level, face, size, expected] : choices)
    {
        const auto image = plugin->LoadTexture(*MakeBuffer("CUBE"), u"", level, face, size);
        EXPECT_EQ(image ? image->pixels->PeekByte(0) : -1, expected);
    }
}

TEST_F(Plugins, GarbageLoadsNothingAndLeavesItFree)
{
    ASSERT_TRUE(Start());
    // ECHO alone yields an empty result, and ECHOECHO yields itself, so the engine gets back what
    // it sent.
    for (const std::string& bytes :
         { Bytes("CUBE?"), Bytes("ECHO"), Bytes("ECHOECHO"), Bytes("ECHOGTF2"), Bytes("ECHOGMF2", 200, -1),
           Bytes("ECHOGTF2", 202, 8, 8, 1, 37, 1, 1, 2, 1, 0), Bytes("ECHO", R"({"material": 1})") })
    {
        Put("a.x", bytes);
        EXPECT_FALSE(LoadTexture(u"a.x") || LoadPixmap(u"a.x") || LoadMaterial(u"a.x") || LoadModel(nullptr, u"a.x"));
    }
    // The first level has 8 * 8 * 4 = 256 bytes, and CUBE? claims one more. One line each from
    // LoadTexture and LoadPixmap means that a load stops at the first bad level.
    EXPECT_EQ(log.Count("expected mipmap to be a size of 256 but was given a size of 257"), 2);

    std::vector<std::jthread> threads(4);
    // The plugin does not call itself thread-safe, so the engine must make these calls take turns.
    for (std::jthread& thread : threads)
        thread = std::jthread(
            [&]
            {
                for (int i = 0; i < 200; i++) EXPECT_TRUE(plugin->LoadTexture(*MakeBuffer("CUBE"), u""));
            });
    // Destroying a jthread joins it, so the calls are finished before the counter is read.
    threads.clear();
    EXPECT_EQ(Ask("CountMostOpened"), 1);
}

TEST_F(Plugins, OneThatIsThreadSafeServesSeveralAtOnce)
{
    ASSERT_TRUE(Start(R"("threadSafe": true)"));
    // Runs while the first call's result is still in use. The join would wait forever if the
    // engine let in one call at a time.
    const auto meanwhile = [&](std::span<const char> bytes)
    {
        std::jthread([&] { EXPECT_TRUE(plugin->LoadTexture(*MakeBuffer("CUBE"), u"")); }).join();
        return std::string_view(bytes.data(), bytes.size()).starts_with("still here");
    };
    EXPECT_EQ(plugin->Import(&Core::Plugin::Exports::LoadMaterial, *MakeBuffer("ECHOstill here"), u"", meanwhile),
              true);
}

TEST_F(Plugins, ABasisTextureIsExportedBesideItsPicture)
{
    Put("a.basis", "CUBE");
    CreateDir(u"Out");
    ASSERT_TRUE(Start());
    const auto model = CreateBox(nullptr);
    model->SetMaterial(CreateMaterial());
    model->GetMesh(0)->GetMaterial()->SetTexture(LoadTexture(u"a.basis"));
    ASSERT_TRUE(model->Save(u"Out/box.gltf"));
    EXPECT_THAT(List("Out"), ElementsAre("a.basis", "a.png", "box.bin", "box.gltf"));
    const auto document = nlohmann::json::parse(Get("Out/box.gltf"));
    // The picture is image 0 and the .basis file image 1 under the extension, so a reader without
    // the extension still finds a texture.
    EXPECT_EQ(document["textures"].dump(), R"([{"extensions":{"KHR_texture_basisu":{"source":1}},"source":0}])");
    EXPECT_EQ(document["extensionsUsed"].dump(), R"(["KHR_texture_basisu"])");
    EXPECT_EQ(StripDir(LoadModel(nullptr, u"Out/box.gltf")->GetMesh(0)->GetMaterial()->GetTexture()->path), "a.png");
}

TEST_F(Plugins, MaterialsAreConvertedToEitherFile)
{
    ASSERT_TRUE(Start());
    for (const char* file :
         { R"(ECHO{"material": {"color": [1, 0, 0, 1]}})", "ECHO//Taldric Material File\ndiffuse=1,0,0,1" })
    {
        const auto stream = CreateBufferStream(MakeBuffer(Bytes("before", file)));
        // The plugin knows only data that begins with ECHO or CUBE, so this fails if loading
        // starts at the stream's beginning instead of its position.
        stream->Seek(6);
        const auto material = LoadMaterial(stream);
        ASSERT_TRUE(material) << file;
        EXPECT_EQ(material->GetColor(), Vec4(1, 0, 0, 1));
    }
}

TEST_F(Plugins, ItEncodesBlocksThatTheEngineCannot)
{
    const auto pixmap = CreatePixmap(8, 8, TEXTURE_BGRA);
    pixmap->Fill(Rgba(77, 0, 0, 255));
    EXPECT_FALSE(pixmap->Convert(TEXTURE_BC7));
    ASSERT_TRUE(Start());
    // Four blocks of 16 bytes repeat the first source byte. Red is 77 and comes first in RGBA but
    // not in BGRA, so the engine must have converted the pixels before asking.
    EXPECT_EQ(ToText(pixmap->Convert(TEXTURE_BC7)->pixels), std::string(64, 77));
    EXPECT_FALSE(pixmap->Convert(TEXTURE_BC2));
    // Asked directly, the plugin gets BGRA as it is and refuses.
    EXPECT_FALSE(plugin->ConvertPixmap(*pixmap, TEXTURE_BC7));
    EXPECT_FALSE(plugin->ConvertPixmap(*CreatePixmap(8, 8), CreatePixmap(4, 4, TEXTURE_BC7)));
}

TEST_F(Plugins, TexturesAreSavedAsItsDescriptionAsks)
{
    // Entries and formats of the wrong type, such as 3 and "x", are passed over without harm to
    // the rest.
    ASSERT_TRUE(Start(R"("saveTextureExtensions": [3, {"extension": "one,uno"}, {"extension": "no", "formats": [143]},
                         {"extension": "all", "mipmaps": true, "formats": ["x", 16, 44]}])"));
    const auto save = [&](const WString& path, const Mipchain& pixmaps)
    {
        const auto stream = CreateBufferStream(nullptr, path);
        return plugin->SaveTexture(stream, TEXTURE_2D, TEXTURE_RGBA, pixmaps, 80, 4) ? ToText(stream->data) : "failed";
    };
    const Mipchain chain = CreatePixmap(4, 2)->BuildMipchain();
    // The numbers are type, width, height, format, image count, bytes of the last image, quality
    // and flags. Without "mipmaps" only the first level is sent, with 4 * 2 * 4 = 32 bytes.
    EXPECT_EQ(save(u"a.UNO", chain), "uno 1 4 2 37 1 32 80 4");
    // The three levels are 4 x 2, 2 x 1 and 1 x 1, the last with 2 bytes in format 16. The flags
    // are the 4 passed in plus 1024.
    EXPECT_EQ(save(u"a.all", chain), "all 1 4 2 16 3 2 80 1028");
    EXPECT_EQ(save(u"a.no", chain), "failed");
    // An empty chain must be stopped before the plugin, which reads the size of the last image.
    EXPECT_EQ(save(u"a.one", {}), "failed");
}

TEST_F(Plugins, AFilterChangesAMeshWhollyOrNotAtAll)
{
    ASSERT_TRUE(Start());
    const auto mesh = CreateBox(nullptr)->GetMesh(0);
    const auto indices = mesh->indices;
    ASSERT_TRUE(mesh->BuildCollider());
    for (const char* filter : { "failing", "stray", "overlong" })
    {
        EXPECT_FALSE(plugin->FilterMesh(filter, *mesh));
        // The filter writes 9 into the first vertex even when it fails, so the mesh stays whole
        // only if the engine hands out a copy.
        EXPECT_TRUE(mesh->indices == indices && mesh->vertices[0].position.x < 1) << filter;
    }
    EXPECT_TRUE(plugin->FilterMesh("good", *mesh));
    EXPECT_THAT(mesh->indices, ElementsAre(2, 1, 0));
    EXPECT_TRUE(mesh->CountVertices() == 3 && mesh->bounds.max.x == 9 && !mesh->collider);
}

TEST_F(Plugins, ModelsGoOutThroughItAndComeBack)
{
    const auto model = CreateBox(nullptr), kid = CreateBox(nullptr);
    model->name = u"top";
    kid->SetParent(model);
    kid->SetPosition(5, 0, 0);
    EXPECT_FALSE(model->Save(u"a.echo"));
    EXPECT_THAT(log.GetErrors(), ElementsAre("Error: No plugin found for file extension echo."));

    ASSERT_TRUE(Start(R"("saveModelExtensions": ["echo", "text", "nothing"])"));
    ASSERT_TRUE(model->Save(u"a.ECHO") && model->Save(u"a.text"));
    EXPECT_EQ(GetKid(LoadModel(nullptr, u"a.ECHO"), 0)->position, Vec3(5, 0, 0));
    // The text is handed over with its closing zero, at which c_str() ends the parsing below.
    EXPECT_EQ(Get("a.text").back(), 0);
    EXPECT_EQ(nlohmann::json::parse(Get("a.text").c_str())["name"], "top");
    // A save that yields nothing must leave an existing file as it was.
    Put("a.nothing", "old");
    EXPECT_FALSE(model->Save(u"a.nothing") || model->Save(u"nowhere/a.echo"));
    EXPECT_EQ(Get("a.nothing"), "old");
    EXPECT_THAT(log.GetErrors(), ElementsAre("Error: The plugin makes no file of model \"a.nothing\".",
                                             "Error: Failed to write file \"nowhere/a.echo\"."));

    ASSERT_TRUE(Start(R"("saveModelExtensions": "echo", "collapseSavedModels": true)"));
    ASSERT_TRUE(model->Save(u"b.echo"));
    const auto collapsed = LoadModel(nullptr, u"b.echo");
    // The kid's box reaches 0.5 beyond its position at 5. Only what is saved is collapsed; the
    // model keeps its kid.
    EXPECT_TRUE(collapsed->kids.empty() && collapsed->GetMesh(0)->bounds.max.x == 5.5f && model->kids.size() == 1);
}

TEST_F(Plugins, ItsPackagesServeLikeAnyOtherAndKeepItAlive)
{
    Put("a.pak", "PAK\n../up.txt 1\nData/Hello.txt world\nData/bad.txt unreadable\n");
    Put("b.pak", "something else");
    EXPECT_FALSE(LoadPackage(u"a.pak"));
    ASSERT_TRUE(Start());
    EXPECT_FALSE(LoadPackage(u"b.pak"));
    CreatePackage(u"c.pak")->AddFile(u"zipped.txt", MakeBuffer("zip"));
    const auto zip = LoadPackage(u"c.pak");
    EXPECT_EQ(LoadString(u"zipped.txt"), "zip");
    auto package = LoadPackage(u"a.pak");
    ASSERT_TRUE(package);
    // From here on the open package has to keep the plugin alive.
    const std::weak_ptr<Core::Plugin> weak = std::exchange(plugin, nullptr);

    EXPECT_EQ(LoadString(u"data/hello.TXT"), "world");
    EXPECT_EQ(ReadFile(u"Data/Hello.txt")->GetPackage(), package);
    EXPECT_FALSE(ReadFile(u"Data/bad.txt"));
    // The plugin would answer 0 for a path it does not know, so -1 has to come from the engine.
    EXPECT_TRUE(FileType(u"DATA") == 2 && FileSize(u"Data/Hello.txt") == 5 && FileSize(u"Data/none") == -1);
    EXPECT_EQ(RelativePath(CasedPath(u"data/hello.txt")), "Data/Hello.txt");
    EXPECT_EQ(package->GetFileName(0), "up.txt");
    EXPECT_EQ(package->AddFile(u"Data/new.txt", MakeBuffer("new")), 3);
    EXPECT_EQ(package->AddFile(u"Data/NEW.txt", MakeBuffer("again")), -1);
    EXPECT_THAT(LoadDir(u"Data"), ElementsAre("bad.txt", "Hello.txt", "new.txt"));
    EXPECT_FALSE(package->DeleteFile(u"Data/new.txt"));
    EXPECT_EQ(LoadPackage(u"a.pak"), package);

    // Taken back before closing, which may release the last owner, and so that TearDown can ask
    // the counter.
    ASSERT_TRUE(plugin = weak.lock());
    EXPECT_TRUE(package->Close());
    EXPECT_FALSE(ReadFile(u"Data/Hello.txt"));
    // Loading the path of a closed package opens the same object again. The added file lived only
    // in the plugin's memory, so three remain.
    EXPECT_EQ(LoadPackage(u"a.pak"), package);
    EXPECT_EQ(package->CountFiles(), 3);
    Put("a.pak", "PAK\nData/Hello.txt again\n");
    EXPECT_EQ(LoadPackage(u"a.pak"), package);
    EXPECT_EQ(LoadString(u"Data/Hello.txt"), "again");
}
