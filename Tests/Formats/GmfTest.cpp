/*
 * Fills GMFFile records, writes them to bytes with the SDK's own writer and loads them back as
 * models. MakeSmallFile gives the sound file that most tests start from and change in one or two
 * places. The byte layout, the placing of nodes, textures, materials and refusals are checked one
 * by one, and a random tree made by the engine goes through FillGmf and back.
 */
#include "Entities/Pivot.h"
#include "Loaders/Models/PluginModelWriter.h"
#include "PluginSDK/Gmf.h"
#include "Rendering/OpenGL/RenderTexture.h"
#include "Tests/Formats/Formats.h"
#include "Tests/Support/Viewer.h"

#include <random>

using namespace Corvane;
using namespace testing;
using PluginSDK::GMFFile;
using PluginSDK::GMFNode;

namespace
{

std::string Write(const GMFFile& file)
{
    // The length is passed along because the bytes are full of zeros.
    PluginSDK::MemWriter writer;
    file.Write(writer);
    return { writer.GetData(), writer.GetSize() };
}

// The mesh node comes first and its parent second, so a reader cannot count on parents being read
// before their kids. Parents, meshes and materials are numbered from 1: parent 2 is nodes[1], and
// the second level of detail uses mesh 1 twice.
GMFFile MakeSmallFile()
{
    GMFFile file;
    file.textures = {
        { .width = 2, .height = 1, .format = TEXTURE_RGB, .images = { { 2, 1, { 1, 2, 3, 4, 5, 6 } } } }
    };
    // Textures are numbered from 0, unlike the rest. Only texture5 finds one, as 0.9 is cut to 0;
    // -1, true and the 1 behind the end of the list must leave their slots empty.
    file.materials = { { .data = R"({"material":{"texture5":0.9,"texture1":-1,"texture2":true,"texture3":1}})" } };
    file.meshes = {
        { .type = 2, .material = 1, .vertices = { {}, { .position = { 1, 2, 3 } } }, .indices = { 0, 1 } }
    };
    file.nodes = { { .type = GMFNode::MESH, .parent = 2, .name = u"ä", .lods = { { 1 }, { 1, 1 } } }, {} };
    return file;
}

}

TEST_F(Formats, GmfBytesLieAsPluginsExpectThem)
{
    GMFFile file = MakeSmallFile();
    file.materials[0] = { u"m", "{}" };
    // The remaining node still names parent 2. That does no harm, as these bytes are only compared
    // and not loaded.
    file.nodes.resize(1);
    const GMFNode& node = file.nodes[0];
    // A path or name ends with a two-byte zero, while the material's text has its length before
    // it. The last numbers are the levels of detail: two of them, the first with one mesh, 1, and
    // the second with two, 1 and 1.
    EXPECT_EQ(
        Write(file),
        Bytes("GMF2", 200, 1, 1, 2, 1, 1, 23, 1, 0, 1, 2, 1, 6, "\1\2\3\4\5\6", 1, u'm', u'\0', 2, "{}") +
            Bytes(1, 2, 1, std::string(52, 0), 2, 2, file.meshes[0].vertices[0], file.meshes[0].vertices[1], 0, 1) +
            Bytes(1, 1, 2, 0, node.position, node.rotation, node.quaternion, node.scale, node.matrix, node.color) +
            Bytes(u'ä', u'\0', 2, 1, 1, 2, 1, 1));
}

TEST_F(Formats, GmfRecordsBecomeAModel)
{
    GMFFile file = MakeSmallFile();
    // Where both flags are set the matrix has to win over the position. Its z of 1 is turned to x
    // and doubled by the parent, which gives (2, 0, 0); the 9 must not show.
    file.nodes[0].flags = GMFNode::POSITION | GMFNode::MATRIX;
    file.nodes[0].position[0] = 9;
    file.nodes[0].matrix[14] = 1;
    // No mesh node, so its level of detail must not become a mesh of the model.
    file.nodes[1] = { .type = 7,
                      .flags = GMFNode::ROTATION | GMFNode::SCALE,
                      .rotation = { 0, 90, 0 },
                      .scale = { 2, 2, 2 },
                      .lods = { { 1 } } };
    ExpectOneLoader(Write(file));

    // The file starts 6 bytes into the stream, so a loader that goes back to position 0 would
    // fail.
    const auto stream = CreateBufferStream(MakeBuffer("before" + Write(file)));
    stream->Seek(6);
    const auto model = LoadModel(nullptr, stream);
    ASSERT_TRUE(model && model->CountMeshes() == 0);
    const auto kid = GetKid(model, 0);
    EXPECT_TRUE(kid->name == u"ä" && kid->islimb && kid->CountMeshes(1) == 2);
    EXPECT_THAT(kid->GetPosition(true), IsAbout(Vec3(2, 0, 0)));
    const auto& textures = kid->GetMesh(0)->GetMaterial()->textures;
    ASSERT_TRUE(textures[5] && std::ranges::count(textures, nullptr) == 31);
    // RGB has no alpha, and 255 is filled in.
    EXPECT_EQ(textures[5]->mipchain[0]->ReadPixel(1, 0), Rgba(4, 5, 6, 255));

    // With parent 0 both nodes stand at the top, so the loaded model has to be a new one that
    // holds the two.
    file.nodes[0].parent = 0;
    EXPECT_EQ(Read(Write(file))->kids.size(), 2u);
    DamageModel(Write(file));
}

TEST_F(Formats, AGmfModelIsDrawnWithItsTexture)
{
    GMFFile file;
    // The box gives the mesh and the node; its textures and materials are replaced below. One red
    // and one blue pixel show which way round the picture lies.
    Core::FillGmf(file, *CreateBox(nullptr));
    file.textures = {
        { .width = 2, .height = 1, .format = TEXTURE_RGB, .images = { { 2, 1, { 255, 0, 0, 0, 0, 255 } } } }
    };
    file.materials = { { .data = R"({"material": {"texture0": 0}})" } };
    file.meshes[0].material = 1;
    Viewer viewer;
    viewer.world->SetAmbientLight(1, 1, 1);
    const auto model = LoadModel(viewer.world, CreateBufferStream(MakeBuffer(Write(file))));
    ASSERT_TRUE(model);
    model->SetPosition(0, 0, 2);
    EXPECT_TRUE(viewer.RenderUntil(
        [](const Picture& picture)
        {
            const Vec3 left = picture.At(135, 120), right = picture.At(185, 120);
            return left.x > left.z + 0.3f && right.z > right.x + 0.3f;
        }));
    viewer.picture.Save("gmf-model");
}

TEST_F(Formats, GmfTexturesOfEveryTypeReachTheRenderer)
{
    for (const auto& [type, layers] : { std::pair(TEXTURE_CUBE, 6), { TEXTURE_2D_ARRAY, 3 }, { TEXTURE_3D, 2 } })
    {
        GMFFile file = MakeSmallFile();
        file.textures = { { .type = type, .width = 2, .height = 2, .layers = layers, .format = TEXTURE_RGBA } };
        // Images lie layer by layer, each with its large size before its small one. The letter of
        // a layer tells later which one was read.
        for (int layer = 0; layer < layers; layer++)
            for (const int side : { 2, 1 })
                file.textures[0].images.push_back({ side, side, std::vector<uint8_t>(side * side * 4, 'a' + layer) });
        const auto texture = GetKid(Read(Write(file)), 0)->GetMesh(0)->GetMaterial()->textures[5];
        ASSERT_TRUE(texture && texture->type == type && texture->CountMipmaps() == 2);
        Sync();
        const bool volume = type == TEXTURE_3D;
        // A volume gets thinner with each mipmap: of 2 slices one is left at level 1, so only
        // slice 0 can be read there. Cubes and arrays keep their layers.
        EXPECT_EQ(ToText(texture->render->ReadPixels(1, volume ? 0 : 2)->pixels), volume ? "aaaa" : "cccc");
    }
}

TEST_F(Formats, GmfTexturesAndMaterialsCostOnlyThemselves)
{
    Put("Elsewhere/found.mat", R"({"material": {}})");
    GMFFile file = MakeSmallFile();
    // Five bytes are too few for two RGB pixels, so the texture is lost but not the model.
    file.textures[0].images[0].data.pop_back();
    // The first is found by its file name in another folder. The last has the same file name, yet
    // an address must not be answered with a local file.
    file.materials.insert(file.materials.end(),
                          { { u"Old/found.mat" }, { u"gone.mat" }, { u"http://localhost:1/found.mat" } });
    for (const int material : { 2, 3, 4 }) file.meshes.push_back({ .material = material });
    file.nodes = { { .type = GMFNode::MESH, .lods = { { 1, 2, 3, 4 } } } };
    const auto model = Read(Write(file));
    ASSERT_TRUE(model);
    EXPECT_THAT(log.GetErrors(), ElementsAre(HasSubstr("texture"), HasSubstr("gone.mat"), HasSubstr("localhost")));
    EXPECT_TRUE(model->GetMesh(1)->GetMaterial() && !model->GetMesh(2)->GetMaterial() &&
                !model->GetMesh(3)->GetMaterial());
}

TEST_F(Formats, HostileGmfRecordsAreRefused)
{
    // Each case breaks one rule of a fresh small file. 1e300 fits the record's number but not a
    // float. In the ring case nodes[1] hangs on node 1, which already hangs on node 2.
    const std::pair<void (*)(GMFFile&), const char*> cases[] = {
        { [](GMFFile& f) { f.version = 201; }, "version" },
        { [](GMFFile& f) { f.nodes.clear(); }, "no model" },
        { [](GMFFile& f) { f.meshes[0].material = 2; }, "no material" },
        { [](GMFFile& f) { f.meshes[0].indices[1] = 2; }, "indices" },
        { [](GMFFile& f) { f.meshes[0].vertices[0].position[1] = NAN; }, "not finite" },
        { [](GMFFile& f) { f.nodes[0].lods[0][0] = -1; }, "no mesh" },
        { [](GMFFile& f) { f.nodes[0].parent = 3; }, "no node" },
        { [](GMFFile& f) { f.nodes[1].parent = 1; }, "ring" },
        { [](GMFFile& f) { f.nodes[1] = { .flags = GMFNode::SCALE, .scale = { 1e300 } }; }, "not finite" },
        { [](GMFFile& f)
          {
              // Node i + 1 hangs on node i, which makes a chain of 299 nodes from number 2 to 300.
              for (int i = 2; i < 300; i++) f.nodes.push_back({ .parent = i });
          },
          "nested" },
    };
    for (const auto& [change, reason] : cases)
    {
        GMFFile file = MakeSmallFile();
        change(file);
        ExpectRefusal(Write(file), reason);
    }
}

TEST_F(Formats, RandomHierarchiesComeBackFromGmf)
{
    // The fixed seed gives the same tree on each run.
    std::mt19937 random(1);
    const auto vector = [&](float low, float high)
    {
        std::uniform_real_distribution<float> range(low, high);
        return Vec3(range(random), range(random), range(random));
    };
    Put("red.mat", R"({"material": {"color": [1, 0, 0, 1]}})");
    const std::shared_ptr<Mesh> meshes[] = { CreateBox(nullptr)->GetMesh(0), CreateCone(nullptr)->GetMesh(0) };
    meshes[0]->SetMaterial(LoadMaterial(u"red.mat"));
    meshes[1]->SetMaterial(CreateMaterial());
    std::vector<std::shared_ptr<Entity>> nodes;
    // The remainders mix the cases: every fifth node is a pivot, every seventh is mirrored, the
    // two meshes take turns and land on levels 0 to 2. A parent is drawn from the nodes before, so
    // there is no ring and nodes[0] is the root.
    for (int i = 0; i < 40; i++)
    {
        const auto model = CreateModel(nullptr);
        model->AddMesh(meshes[i % 2], i % 3);
        const auto node = nodes.emplace_back(i % 5 == 4 ? std::shared_ptr<Entity>(CreatePivot(nullptr)) : model);
        node->name = WString(i);
        if (i > 0) node->SetParent(nodes[random() % i], false);
        node->SetPosition(vector(-1, 1));
        node->SetRotation(vector(-180, 180));
        node->SetScale(vector(0.8f, 1.2f) * (i % 7 == 6 ? -1.0f : 1.0f));
    }

    GMFFile file;
    Core::FillGmf(file, *nodes[0]);
    // All the models share two meshes, and the file must hold each of them once.
    EXPECT_TRUE(file.meshes.size() == 2 && file.materials.size() == 2);
    const auto loaded = Read(Write(file));
    ASSERT_TRUE(loaded);
    EXPECT_EQ(loaded->GetMesh(0)->GetMaterial(), meshes[0]->GetMaterial());
    // Starts at 1 because nodes[0] is the loaded model itself. Pivots come back as models too, or
    // the cast would give null.
    for (int i = 1; i < 40; i++)
    {
        const auto node = std::dynamic_pointer_cast<Model>(loaded->FindChild(WString(i)));
        EXPECT_THAT(node->matrix * Vec3(1, 2, 3), IsAbout(nodes[i]->matrix * Vec3(1, 2, 3)));
        if (i % 5 != 4)
        {
            EXPECT_EQ(node->GetMesh(0, i % 3)->indices, meshes[i % 2]->indices);
        }
    }
}
