/*
 * Saves models as glTF, GLB, OBJ and MDL and checks what comes out, either by loading the file
 * again and comparing faces, colours and settings, or by reading the JSON and the data directly.
 * The helpers build textures, with or without a file behind them, and small models that hold the
 * awkward cases. Paths are relative, so the tests write to the current directory and look there
 * for files left behind. Where errors are expected, TakeErrors fetches them from the log.
 */
#include "Brushes/Brush.h"
#include "Entities/Lights/Decal.h"
#include "Entities/Lights/PointLight.h"
#include "Entities/Pivot.h"
#include "Entities/Sprites/ParticleEmitter.h"
#include "Entities/Sprites/Sprite.h"
#include "Models/Animation/Skeleton.h"
#include "Models/Primitives.h"
#include "Terrain/Terrain.h"
#include "Tests/Gltf/ModelFiles.h"
#include "Tests/Support/Script.h"

#include <atomic>
#include <thread>

namespace Corvane
{

namespace
{

using testing::ElementsAre;
using testing::HasSubstr;

using Export = ModelFiles;

// Loaded from memory, so no file stands behind the texture and a save has to find a name for the
// picture.
std::shared_ptr<Texture> MakeTexture(unsigned color)
{
    return LoadTexture(CreateBufferStream(MakeBuffer(ToPng(*MakePixmap(color)))), LOAD_MIPCHAIN | LOAD_QUIET);
}

// Loaded by path from a file written just before, so the texture has a file of its own that a
// model can refer to.
std::shared_ptr<Texture> MakeTexture(unsigned color, const std::string& path)
{
    CreateDir(ExtractDir(WString(path)), true);
    if (path.ends_with("dds"))
        MakePixmap(color)->Save(path);
    else
        MakePixmap(color)->SaveImage(WString(path));
    return LoadTexture(WString(path), LOAD_QUIET);
}

/// A triangle for each texture, with materials that all have the same name.
std::shared_ptr<Model> MakeGallery(const std::vector<std::shared_ptr<Texture>>& textures)
{
    const auto model = CreateModel(nullptr);
    for (const auto& texture : textures)
    {
        const auto mesh = model->AddMesh();
        // The corners are added without indices, which gives an exporter the case of a bare list
        // of vertices.
        for (const Vec3& corner : { Vec3(0, 0, 0), Vec3(0, 1, 0), Vec3(1, 0, 0) }) mesh->AddVertex(corner);
        mesh->SetMaterial(CreateMaterial());
        // The shared name with a space in it is hard on OBJ, where faces find their material by
        // name.
        mesh->GetMaterial()->name = u"de fault";
        mesh->GetMaterial()->SetTexture(texture);
    }
    return model;
}

/// Quads, triangles, a mirrored kid, a pivot between, and a mesh without indices.
std::shared_ptr<Model> MakeHierarchy()
{
    const auto root = CreateModel(nullptr), cone = CreateCone(nullptr), plain = MakeGallery({ nullptr });
    root->AddMesh(CreatePlaneMesh(2, 3, 2, 1, MESH_QUADS));
    const auto pivot = CreatePivot(nullptr);
    pivot->SetParent(root);
    pivot->SetRotation(10, 20, 30);
    cone->SetParent(pivot, false);
    cone->SetPosition(1, 2, 3);
    // The negative x mirrors the cone and the mesh below it, so their faces turn inside out unless
    // the order of corners is reversed.
    cone->SetScale(-1, 2, 1);
    cone->name = u"Kegel ä";
    plain->SetParent(cone, false);
    return root;
}

TEST_F(Export, FacesComeBackInEveryFormat)
{
    const auto model = MakeHierarchy();
    // The paths also try a space, a letter outside ASCII and extensions in capitals.
    for (const char* path : { "a b ü.gltf", "a.GLB", "a.OBJ" })
    {
        ASSERT_TRUE(model->Save(path));
        EXPECT_TRUE(AreAlike(GetTriangles(*Load(path)), GetTriangles(*model))) << path;
    }
    // A GLB file consists of chunks that are padded to multiples of 4.
    EXPECT_EQ(Get("a.GLB").size() % 4, 0u);
    EXPECT_EQ(log.Count("Saving model \"a.GLB\""), 1);
}

TEST_F(Export, ABrushComesBackAsAModel)
{
    const auto brush = CreateBoxBrush(nullptr, 1, 2, 3);
    brush->SetRotation(10, 20, 30);
    ASSERT_TRUE(brush->SaveGltf(u"brush.glb"));
    const std::vector<Triangle3> faces = GetTriangles(*Load("brush.glb"));
    // A box has six sides of two triangles each.
    EXPECT_EQ(faces.size(), 12u);
    EXPECT_TRUE(AreAlike(faces, GetTriangles(*brush->ConvertToModel(nullptr))));
}

TEST_F(Export, NodesAndMaterialsKeepTheirSettings)
{
    const auto model = MakeHierarchy();
    model->SetPosition(1, 2, 3);
    const auto cone = std::static_pointer_cast<Model>(model->FindChild(u"Kegel ä"));
    cone->SetColor(1, 0.5f, 0);
    cone->SetHidden(true);
    cone->SetPickMode(PICK_NONE);
    cone->properties = quillmere::table::FromJson({ { "health", 7 } });
    const auto paint = CreateMaterial();
    paint->SetColor(0.5f, 0.25f, 1, 0.5f);
    paint->SetTexture(MakeTexture(RED), SLOT_METALLICROUGHNESS);
    paint->SetTexture(MakeTexture(GREEN), SLOT_OCCLUSION);
    paint->SetTexture(MakeTexture(BLUE), SLOT_DISPLACEMENT);
    // Emission 2 is more than glTF allows in emissiveFactor, which ends at 1. The file has to keep
    // the rest elsewhere, as the loaded material must have 2 again.
    paint->SetEmission(2, 0, 0);
    paint->SetOcclusion(0.5f);
    paint->SetDisplacement(3, 4);
    paint->SetTransparent(true);
    cone->SetMaterial(paint);

    for (const char* path : { "a.gltf", "a.glb" })
    {
        ASSERT_TRUE(model->Save(path));
        const auto loaded = Load(path);
        EXPECT_EQ(loaded->position, Vec3(1, 2, 3));
        const auto kid = std::static_pointer_cast<Model>(loaded->FindChild(u"Kegel ä"));
        EXPECT_TRUE(kid->color == cone->color && kid->hidden && kid->pickmode == PICK_NONE);
        EXPECT_EQ(kid->properties.ToJson(), cone->properties.ToJson());
        const auto material = kid->GetMesh(0)->GetMaterial();
        // Compared with a tolerance, because the colour is raised to a power on its way into the
        // file and back.
        EXPECT_LT((material->GetColor() - paint->GetColor()).Length(), 1e-5f);
        EXPECT_TRUE(material->GetEmission() == Vec3(2, 0, 0) && material->GetOcclusion() == 0.5f);
        EXPECT_TRUE(material->GetDisplacement() == Vec2(3, 4) && material->GetTransparent());
        // Goes through the empty slots as well, so a texture that turns up in the wrong slot is
        // noticed.
        for (int slot = 0; slot < 7; slot++)
            EXPECT_EQ(GetColor(material->textures[slot]), GetColor(paint->textures[slot]));
    }
    const json document = json::parse(Get("a.gltf"));
    // The x axis points the other way in glTF, so a position of 1 is written as -1.
    EXPECT_EQ(document["nodes"][0]["translation"], json({ -1, 2, 3 }));
    EXPECT_EQ(document["materials"][0]["emissiveFactor"], json({ 1, 0, 0 }));
    // The red of 0.5 is written as 0.5 to the power of 1 / 2.2, which is 0.72974.
    EXPECT_NEAR(document["materials"][0]["pbrMetallicRoughness"]["baseColorFactor"][0].get<float>(), 0.72974, 1e-5);
    // This being the sole extension, the file does not use one for strong emission either.
    EXPECT_EQ(document["extensionsUsed"], json({ "CORVANE_material_displacement" }));
}

TEST_F(Export, NoPictureTakesThePlaceOfAnother)
{
    const unsigned white = Rgba(255, 255, 255, 255);
    for (const std::string extension : { "gltf", "glb", "obj" })
    {
        const std::string foreign = ToPng(*MakePixmap(0));
        // Puts a picture of someone else's where a save might want to write its own first texture.
        // It must still be there unchanged at the end.
        Put(extension + "/texture0.png", foreign);
        // Two textures have no file, and the others lie outside the model's folder, beside the
        // model and below it. Both a.png and b.dds occur twice with different colours, so a copy
        // named after its source alone would replace another picture.
        const auto model = MakeGallery({ MakeTexture(RED), MakeTexture(GREEN), MakeTexture(BLUE, "far/a.png"),
                                         MakeTexture(white, extension + "/a.png"), MakeTexture(RED, "far/b.dds"),
                                         MakeTexture(GREEN, extension + "/below/b.dds") });
        const std::string path = extension + "/model." + extension;
        ASSERT_TRUE(model->Save(path));
        const auto loaded = Load(path);
        std::vector<unsigned> colors;
        for (const auto& mesh : loaded->lods[0]->meshes) colors.push_back(GetColor(mesh->GetMaterial()->GetTexture()));
        EXPECT_THAT(colors, ElementsAre(RED, GREEN, BLUE, white, RED, GREEN)) << extension;
        EXPECT_EQ(Get(extension + "/texture0.png"), foreign);

        // A second save must use the names of the first again, or the folder would fill up with
        // copies.
        const std::vector<std::string> files = List(extension);
        ASSERT_TRUE(model->Save(path));
        EXPECT_EQ(List(extension), files);
    }
    // The DDS file is referred to where it lies, with a PNG next to it for programs that read just
    // the standard's own formats.
    EXPECT_THAT(Get("gltf/model.gltf"), testing::AllOf(HasSubstr("\"below/b.png\""), HasSubstr("\"below/b.dds\"")));
}

/// To other programs "#" begins a fragment, and "%25" is a percent sign.
TEST_F(Export, NamesOfFilesAreEscaped)
{
    const auto load = [&](const char* path)
    {
        const auto model = Load(path);
        std::vector<unsigned> colors;
        for (const auto& mesh : model->lods[0]->meshes) colors.push_back(GetColor(mesh->GetMaterial()->GetTexture()));
        return colors;
    };
    // The second name turns into the first if it is unescaped once too often: "Wall 50%25.png"
    // becomes "Wall 50%.png", and the model would show red in place of green.
    const std::string names[] = { "Wall 50%.png", "Wall 50%25.png", "below/ä?.dds" };
    auto model = MakeGallery({ MakeTexture(RED, names[0]), MakeTexture(GREEN, names[1]), MakeTexture(BLUE, names[2]) });
    ASSERT_TRUE(model->Save(u"Crate #1.gltf"));
    const json document = json::parse(Get("Crate #1.gltf"));
    std::vector<std::string> uris = { document["buffers"][0]["uri"] };
    for (const json& image : document["images"]) uris.push_back(image["uri"]);
    // The percent sign itself is escaped, so "%25" in a name becomes "%2525". The letter ä is left
    // as it is.
    EXPECT_THAT(uris, ElementsAre("Crate%20%231.bin", "Wall%2050%25.png", "Wall%2050%2525.png", "below/ä%3F.png",
                                  "below/ä%3F.dds"));
    // Lets go of the textures, so that the load below has to find the files by the names in the
    // document.
    model = nullptr;
    EXPECT_THAT(load("Crate #1.gltf"), ElementsAre(RED, GREEN, BLUE));

    // While the pictures are away, the model is loaded and saved again. The new file must still
    // name them, which shows once they are back.
    for (const std::string& name : names) std::filesystem::rename(name, name + ".away");
    ASSERT_TRUE(Load("Crate #1.gltf")->Save(u"again.gltf"));
    for (const std::string& name : names) std::filesystem::rename(name + ".away", name);
    EXPECT_THAT(load("again.gltf"), ElementsAre(RED, GREEN, BLUE));
    TakeErrors();
}

TEST_F(Export, ALinkBesideTheModelIsNotFollowed)
{
    Put("Game.lua", "mine");
    // Both names are ones that a save writes beside its model. Opening them for writing would go
    // through the link and overwrite the script.
    for (const char* link : { "a.bin", "a.mtl" }) std::filesystem::create_symlink("Game.lua", link);
    const auto model = MakeGallery({ MakeTexture(RED) });
    EXPECT_TRUE(model->Save(u"a.gltf") && model->Save(u"a.obj"));
    EXPECT_EQ(Get("Game.lua"), "mine");
    EXPECT_EQ(GetColor(Load("a.gltf")->GetMesh(0)->GetMaterial()->GetTexture()), RED);
}

TEST_F(Export, NoTextureBringsAProgramAlong)
{
    for (const std::string name : { ".profile", "start.lua" })
    {
        // The first line is a complete red picture of one pixel in text form, so the file loads as
        // a texture although a script follows it.
        Put("Mod/" + name, "P3 1 1 255 255 0 0\necho a picture and a script\n");
        ASSERT_TRUE(MakeGallery({ LoadTexture(WString("Mod/" + name)) })->Save(u"a.obj"));
        // The file must not be copied under its own name next to the model. The picture itself
        // still arrives, as the colour below shows.
        EXPECT_EQ(Get(name), "(missing)");
        EXPECT_EQ(GetColor(Load("a.obj")->GetMesh(0)->GetMaterial()->GetTexture()), RED);
    }
}

TEST_F(Export, TexturesInsideAMaterialFileAreNotTakenForThatFile)
{
    const auto packed = CreateMaterial();
    packed->SetTexture(MakeTexture(RED), 0);
    packed->SetTexture(MakeTexture(GREEN), 1);
    // Both textures now live inside a.mat. A model that named this file as its picture would point
    // to a material.
    ASSERT_TRUE(packed->Save(u"a.mat", SAVE_EMBED_TEXTURES));
    const auto model = MakeGallery({ nullptr });
    model->SetMaterial(LoadMaterial(u"a.mat", LOAD_QUIET));
    // The glTF file is saved twice, so the second save meets the files of the first.
    for (const char* path : { "a.gltf", "a.gltf", "a.obj" })
    {
        ASSERT_TRUE(model->Save(path));
        const auto textures = Load(path)->GetMesh(0)->GetMaterial()->textures;
        EXPECT_TRUE(GetColor(textures[0]) == RED && GetColor(textures[1]) == GREEN) << path;
    }
}

TEST_F(Export, AttributesAreWrittenOnlyAsGltfAllows)
{
    const auto model = MakeGallery({ MakeTexture(RED) });
    std::vector<Vertex>& vertices = model->GetMesh(0)->vertices.Edit();
    const auto save = [&]
    {
        EXPECT_TRUE(model->Save(u"a.gltf"));
        return json::parse(Get("a.gltf"));
    };
    const auto read = [&](const char* attribute)
    {
        const json document = save(), &attributes = document["meshes"][0]["primitives"][0]["attributes"];
        if (!attributes.contains(attribute)) return std::vector<float>();
        // Takes the accessor's index for that of the view, which holds as long as the exporter
        // writes one view for each accessor in the same order.
        const json& view = document["bufferViews"][attributes[attribute].get<int>()];
        std::vector<float> values(view["byteLength"].get<size_t>() / 4);
        Get("a.bin").copy(reinterpret_cast<char*>(values.data()), view["byteLength"], view["byteOffset"]);
        return values;
    };
    // The normals are still zero here, and glTF demands unit length, so the attribute is left out.
    EXPECT_THAT(read("NORMAL"), ElementsAre());
    EXPECT_EQ(read("TEXCOORD_0").size(), 6u);
    vertices[0].normal = vertices[1].normal = Vec3(0, 0, 2);
    vertices[0].tangent = vertices[1].tangent = Vec3(1, 0, 0);
    vertices[1].bitangent = Vec3(0, -1, 0);
    // The length of 2 is brought to 1, and the third vertex, which has no normal, gets 0, 1, 0 as
    // soon as the others have one.
    EXPECT_THAT(read("NORMAL"), ElementsAre(0, 0, 1, 0, 0, 1, 0, 1, 0));
    // Tangents have no such fallback: the third vertex lacks one, so the whole attribute is
    // missing until it is set.
    EXPECT_THAT(read("TANGENT"), ElementsAre());
    vertices[2].tangent = Vec3(0, 0, 1);
    // The x axis is mirrored, so 1 becomes -1. The fourth number tells the side of the bitangent
    // and is -1 just for the second vertex, whose bitangent was set to point down.
    EXPECT_THAT(read("TANGENT"), ElementsAre(-1, 0, 0, 1, -1, 0, 0, -1, 0, 0, 1, 1));

    // The last accessor is that of the indices. With 65535 vertices the highest index is 65534 and
    // fits 16 bits. One more vertex would need 65535, which glTF reserves, so the indices grow to
    // 32 bits.
    for (const auto& [count, component] : { std::pair(65535, 5123), std::pair(65536, 5125) })
    {
        vertices.resize(count);
        EXPECT_EQ(save()["accessors"].back()["componentType"], component);
    }
    model->Clear();
    // Lines are not written to glTF, so nothing is left to store. The lists must then be absent,
    // as glTF allows no empty ones.
    model->AddMesh(CreateMesh(MESH_LINES, std::vector<Vertex>(2)));
    EXPECT_EQ(save()["nodes"], json::parse(R"([{"extras": {"corvane": null}}])"));
    EXPECT_FALSE(save().contains("meshes") || save().contains("buffers"));
}

TEST_F(Export, AFailedSaveLeavesTheOldFiles)
{
    const auto model = MakeGallery({ MakeTexture(RED) });
    for (const auto& [path, side] : { std::pair("a.gltf", "a.bin"), std::pair("b.obj", "b.mtl") })
    {
        // Each of the two files is blocked in turn by a folder of the same name, while the other
        // holds old content. Whichever is written first, a failure must leave the old one alone.
        for (const auto& [blocked, old] : { std::pair(path, side), std::pair(side, path) })
        {
            std::filesystem::create_directory(blocked);
            Put(old, "old");
            EXPECT_FALSE(model->Save(path));
            EXPECT_EQ(Get(old), "old");
            // The folder and the old file are all there is, so no half-written file or picture
            // stays behind.
            EXPECT_EQ(List().size(), 2u);
            for (const char* name : { path, side }) std::filesystem::remove(name);
        }
    }
    TakeErrors();
    EXPECT_FALSE(model->Save(u"nowhere/a.glb"));
    EXPECT_THAT(TakeErrors(), ElementsAre("Error: Cannot save model \"nowhere/a.glb\": its files cannot be written."));
    // One coordinate that is not a number must stop the save in each format before any file
    // appears.
    model->GetMesh(0)->vertices.Edit()[1].position.x = NAN;
    for (const char* path : { "a.glb", "a.obj", "a.mdl" })
    {
        EXPECT_FALSE(model->Save(path));
        EXPECT_THAT(TakeErrors(), ElementsAre(testing::ContainsRegex("Cannot save model \"a.*: a pos.* not finite")));
    }
    EXPECT_THAT(List(), ElementsAre());
}

TEST_F(Export, OneWarningNamesWhatAFormatDoesNotKeep)
{
    const auto model = CreateBox(nullptr);
    // A plain box loses nothing, so no format may warn.
    for (const char* path : { "a.glb", "a.obj", "a.mdl" }) ASSERT_TRUE(model->Save(path));
    EXPECT_EQ(log.Count("Warning"), 0);

    // From here on the model gets one of each thing that at least one of the formats cannot hold.
    const auto skeleton = CreateSkeleton(nullptr);
    CreateBone(skeleton, nullptr, 0)->AddAnimation(CreateSequence(u"walk", 1, std::vector<KeyFrame>(2)));
    model->SetSkeleton(skeleton);
    model->AddMesh(CreateMesh(MESH_LINES, std::vector<Vertex>(2)));
    model->GetMesh(0)->SetMaterial(CreateMaterial(), 1);
    model->GetMesh(0)->SetVertexTexCoords(0, Vec2(1, 1), 1);
    CreateBoxBrush(nullptr)->SetParent(model);
    CreatePointLight(nullptr)->SetParent(model);
    CreateDecal(nullptr)->SetParent(model);
    CreateParticleEmitter(nullptr, 9)->SetParent(model);
    CreateSprite(nullptr, 1, 1)->SetParent(model);
    CreateTerrain(nullptr, 64)->SetParent(model);
    // The names come in alphabetical order, so the two longer lists share their end.
    const std::string rest = "particles, second materials, second texture coordinates, sprites, terrains";
    const std::pair<std::string, std::string> cases[] = {
        { "a.glb", "animations, bones, decals, lights, lines, " + rest },
        { "a.obj", "animations, bones, brushes, decals, lights, lines, " + rest },
        { "a.mdl", "brushes, decals, lights, particles, second materials, sprites, terrains" },
    };
    for (const auto& [path, omissions] : cases)
    {
        // The quiet save comes first, because the log must still be empty when it is checked. The
        // log is cleared after each format for the same reason.
        ASSERT_TRUE(model->Save(WString(path), SAVE_QUIET));
        EXPECT_EQ(log.Count("Warning"), 0);
        ASSERT_TRUE(model->Save(WString(path)));
        EXPECT_EQ(log.Count("Warning: Left out of model \"" + path + "\": " + omissions + "."), 1) << path;
        log.Clear();
    }
}

TEST_F(Export, AtEveryMomentTheTextFindsItsData)
{
    // The two models differ in size, so text from one save with data from the other shows up as a
    // wrong byte length.
    const std::shared_ptr<Model> models[] = { CreateBox(nullptr), CreateSphere(nullptr, 0.5f, 16) };
    // The file must exist before the reader starts, or its first parse would fail.
    ASSERT_TRUE(models[0]->Save(u"a.gltf", SAVE_QUIET));
    std::atomic<int> checked = 0, wrong = 0;
    std::jthread reader(
        [&](const std::stop_token& stop)
        {
            while (!stop.stop_requested())
            {
                // Reads text, then data, then the text again. If the text has changed, the data
                // may belong to a later save and the pair proves nothing.
                const std::string text = Get("a.gltf");
                const json buffer = json::parse(text)["buffers"][0];
                const std::string data = Get(buffer["uri"].get<std::string>());
                if (Get("a.gltf") != text) continue; // no two are the same
                wrong += data.size() != buffer["byteLength"];
                checked++;
            }
        });
    // Goes on past 300 saves until the reader has checked 300 pairs, however slow it is.
    for (int i = 0; i < 300 || checked < 300; i++)
    {
        // A new name for each save makes each text unique, which the reader's comparison relies
        // on.
        models[i % 2]->name = i;
        ASSERT_TRUE(models[i % 2]->Save(u"a.gltf", SAVE_QUIET));
    }
    // Assigning an empty thread asks the old one to stop and joins it, so the counts are final
    // when they are read.
    reader = {};
    EXPECT_EQ(wrong, 0);
    // Data files that were in use between the saves must be gone.
    EXPECT_THAT(List(), ElementsAre("a.bin", "a.gltf"));
}

TEST_F(Export, ATextureThatIsMissingIsNamedAgain)
{
    const auto move = [](const std::string& from, const std::string& to)
    {
        for (const char* name : { "red", "green" }) std::filesystem::rename(name + from, name + to);
    };
    // If the first model stays alive, its textures are still in memory when the files are away. If
    // not, the load finds nothing.
    for (const bool loadedbefore : { false, true })
    {
        for (const char* path : { "a.gltf", "a.glb", "a.obj" })
        {
            SCOPED_TRACE(path + std::to_string(loadedbefore));
            auto model = MakeGallery({ MakeTexture(RED, "red.png") });
            model->GetMesh(0)->GetMaterial()->SetTexture(MakeTexture(GREEN, "green.png"), SLOT_EMISSION);
            model->GetMesh(0)->GetMaterial()->SetEmission(1, 0.5f, 0);
            // The GLB case starts from a.gltf as well, so just these two are needed.
            ASSERT_TRUE(model->Save(u"a.gltf") && model->Save(u"a.obj"));
            if (!loadedbefore) model = nullptr;
            move(".png", ".away");
            model = Load(path == std::string("a.obj") ? "a.obj" : "a.gltf");
            EXPECT_EQ(model->GetMesh(0)->GetMaterial()->textures[SLOT_BASE] != nullptr, loadedbefore);
            // Saves while the pictures are away. The model may have no texture now, yet the new
            // file must name the pictures it came with.
            ASSERT_TRUE(model->Save(path));
            move(".away", ".png");
            model = nullptr;
            const auto material = Load(path)->GetMesh(0)->GetMaterial();
            const bool full = path != std::string("a.obj"); // which has no more than the first texture
            EXPECT_TRUE(material->textures[SLOT_BASE] && (material->textures[SLOT_EMISSION] || !full));
            // Emission may be switched off while its texture is missing, but the file must still
            // get the original factor.
            EXPECT_TRUE(material->GetEmission() == Vec3(1, 0.5f, 0) || !full);
            TakeErrors();
        }
    }
}

TEST_F(Export, ScriptsSaveAndLoadAndNoHiddenCopyStarts)
{
    EXPECT_TRUE(RunLua(R"(
        local world, starts = CreateWorld(), 0
        local box = CreateBox(world, 1, 2, 3)
        box:AddComponent({ name = "Counter", Start = function() starts = starts + 1 end })
        for _, path in ipairs { "box.glb", "box.obj" } do
            assert(box:Save(path))
            assert(LoadModel(world, path):GetBounds(BOUNDS_RECURSIVE).size.z == 3)
        end
        assert(starts == 1))"));
    ResetLua();
}

}

}
