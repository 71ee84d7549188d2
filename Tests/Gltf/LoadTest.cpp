/*
 * Feeds glTF files to the loader and compares the result with faces worked out separately by the
 * helpers in Standard. Most tests start from MakeSquare or MakePainted, change a few JSON entries
 * or append data, and hand the document to Load, directly or as a file written with Put. The first
 * half covers geometry, hierarchy, materials and textures, the second half files that are
 * incomplete, damaged or made to cost too much. There the exact log lines count as much as the
 * result, since one problem should give one line.
 */
#include "Models/ModelBase.h"
#include "Tests/Gltf/Standard.h"

#include <zlib.h>

namespace Corvane
{

namespace
{

using testing::ElementsAre;
using testing::HasSubstr;

using GltfLoad = ModelFiles;

// Four corners in the plane z = 0. HALVES cuts the square along the edge from 1 to 2, with both
// triangles facing the same way.
const std::vector<float> SQUARE = { 0, 0, 0, 1, 0, 0, 0, 1, 0, 1, 1, 0 };
const std::vector<uint32_t> HALVES = { 0, 1, 2, 2, 1, 3 };

// Converts the corners with the helper for the standard and not with the loader, so the expected
// faces do not depend on the code under test.
Triangle3 GetFace(int a, int b, int c)
{
    return Standard::ToEngine(glm::make_vec3(&SQUARE[a * 3]), glm::make_vec3(&SQUARE[b * 3]),
                              glm::make_vec3(&SQUARE[c * 3]));
}

// Must stay below SQUARE, since globals in one file are set up in order and GetFace reads it.
const std::vector<Triangle3> FACES = { GetFace(0, 1, 2), GetFace(2, 1, 3) };

/// One node with a square. Accessor 0 has the positions, 1 the indices.
Document MakeSquare()
{
    // The order of the calls matters: tests refer to these accessors, and to the views of the same
    // numbers, by index.
    Document document;
    json primitive;
    primitive["attributes"]["POSITION"] = document.AddAccessor(SQUARE, 3);
    primitive["indices"] = document.AddAccessor(HALVES, 1);
    document.Add("nodes", { { "mesh", document.AddMesh(primitive) } });
    return document;
}

// The reference holds until another mesh is added, which may move the list.
json& GetPrimitive(Document& document)
{
    return document.root["meshes"][0]["primitives"][0];
}

/// With a material, and three textures of their own colours inside the file.
Document MakePainted(const char* material)
{
    Document document = MakeSquare();
    // Image, texture and colour share a number: 0 is red, 1 green and 2 blue.
    GetPrimitive(document)["material"] = document.Add("materials", json::parse(material));
    for (const unsigned color : { RED, GREEN, BLUE })
        document.Add("textures",
                     { { "source",
                         document.Add("images", { { "bufferView", document.AddView(ToPng(*MakePixmap(color))) } }) } });
    return document;
}

TEST_F(GltfLoad, EveryWayToStoreASquareGivesTheSameFaces)
{
    // Each entry rewrites the plain square in another legal form. The faces, their direction
    // included, must stay the same.
    const std::pair<const char*, std::function<void(Document&)>> ways[] = {
        { "plain", [](Document&) {} },
        { "byte indices",
          [](Document& d) {
              // The seventh index begins a triangle that is never finished, and must be ignored.
              GetPrimitive(d)["indices"] = d.AddAccessor<uint8_t>({ 0, 1, 2, 2, 1, 3, 0 }, 1);
          } },
        { "strip",
          [](Document& d) {
              // A null in a merge patch removes the key, so the strip runs through the vertices in
              // order. Its second triangle is 2, 1, 3, as in HALVES.
              GetPrimitive(d).merge_patch({ { "mode", 5 }, { "indices", nullptr } });
          } },
        { "fan",
          [](Document& d) {
              // The fan turns around vertex 1: it gives 1, 3, 2 and 1, 2, 0, which are the two
              // halves started at another corner.
              GetPrimitive(d).merge_patch({ { "mode", 6 }, { "indices", d.AddAccessor<uint16_t>({ 1, 3, 2, 0 }, 1) } });
          } },
        { "normalised",
          [](Document& d)
          {
              // Normalised bytes are divided by 127, so 127 becomes 1.
              GetPrimitive(d)["attributes"]["POSITION"] =
                  d.AddAccessor<int8_t>({ 0, 0, 0, 127, 0, 0, 0, 127, 0, 127, 127, 0 }, 3, true);
          } },
        { "stride",
          [](Document& d)
          {
              // Each vertex takes four numbers, a 9 that must be skipped and then the position.
              // Hence the stride of 8 and the offset of 2.
              const int view = d.AddView(d.ToBytes<int16_t>({ 9, 0, 0, 0, 9, 1, 0, 0, 9, 0, 1, 0, 9, 1, 1, 0 }));
              d.root["bufferViews"][view]["byteStride"] = 8;
              d.root["accessors"][0].update({ { "bufferView", view }, { "byteOffset", 2 }, { "componentType", 5122 } });
          } },
        { "sparse over zeros",
          [](Document& d)
          {
              // Without a view the accessor starts as zeros, which is right for vertex 0. The
              // three replacements are vertices 1 to 3, read from the old data after its first 12
              // bytes.
              d.root["accessors"][0].erase("bufferView");
              d.root["accessors"][0]["sparse"] = {
                  { "count", 3 },
                  { "indices", { { "bufferView", d.AddView("\1\2\3") }, { "componentType", 5121 } } },
                  { "values", { { "bufferView", 0 }, { "byteOffset", 12 } } }
              };
          } },
        { "Draco", [](Document& d) { GetPrimitive(d) = d.Pack(SQUARE, {}, HALVES); } },
    };
    for (const auto& [name, change] : ways)
    {
        SCOPED_TRACE(name);
        Document document = MakeSquare();
        change(document);
        Put("in/grün 1.bin", document.binary);
        // A byte order mark and white space before the JSON must not disturb the loader.
        Put("text.gltf", "\xEF\xBB\xBF \n" + document.ToText());
        // The data file is named once as it is and once with escapes, and both must lead to the
        // same file.
        Put("in/plain.gltf", document.ToText("grün 1.bin"));
        Put("in/coded.gltf", document.ToText("gr%C3%BCn%201.bin"));
        for (const auto& model : { Load(document), Load("text.gltf"), Load("in/plain.gltf"), Load("in/coded.gltf") })
        {
            ASSERT_TRUE(model);
            EXPECT_TRUE(AreAlike(GetTriangles(*model), FACES));
            // The file has no normals, so they are computed. Index 5 exists because the two
            // triangles then share no vertices, which makes six.
            EXPECT_EQ(model->GetMesh(0)->GetVertexNormal(5), Vec3(0, 0, 1));
        }
    }
}

TEST_F(GltfLoad, PointsAndLinesBecomeLists)
{
    // One list for each mode from 0 to 3: points, pairs of lines, a loop, which returns from 3 to
    // 0, and a strip, which does not.
    const std::vector<uint32_t> lists[] = {
        { 0, 1, 2, 3 }, { 0, 1, 2, 3 }, { 0, 1, 1, 2, 2, 3, 3, 0 }, { 0, 1, 1, 2, 2, 3 }
    };
    for (int mode = 0; mode < 4; mode++)
    {
        Document document = MakeSquare();
        GetPrimitive(document).merge_patch({ { "mode", mode }, { "indices", nullptr } });
        const auto mesh = Load(document)->GetMesh(0);
        EXPECT_EQ(mesh->type, mode == 0 ? MESH_POINTS : MESH_LINES);
        EXPECT_EQ(mesh->indices, lists[mode]);
    }
}

TEST_F(GltfLoad, VerticesKeepTheirAttributesAndTakeTheMaterialsMapping)
{
    // The normal texture wants the second set of coordinates with a transform, the emissive
    // texture the first set as it is.
    Document document = MakePainted(R"({"emissiveFactor": [1, 1, 1], "emissiveTexture": {"index": 1},
        "normalTexture": {"index": 0, "extensions": {"KHR_texture_transform":
            {"texCoord": 1, "scale": [2, 3], "rotation": 1.5707963, "offset": [10, 20]}}}})");
    json& attributes = GetPrimitive(document)["attributes"];
    attributes["NORMAL"] = document.AddAccessor({ 0, 0, 1, 0, 0, 1, 0, 0, 1, 1, 0, 0 }, 3);
    attributes["TEXCOORD_1"] = document.AddAccessor({ 0, 0, 0, 0, 0, 0, 1, 2 }, 2);
    attributes["COLOR_0"] = document.AddAccessor<uint8_t>({ 0, 0, 0, 0, 0, 0, 0, 0, 0, 255, 51, 0 }, 3, true);
    // Uses three of the four vertices, so the mesh must have just three, and the last of them is
    // the file's vertex 3.
    GetPrimitive(document)["indices"] = document.AddAccessor<uint8_t>({ 2, 1, 3 }, 1);

    const auto mesh = Load(document)->GetMesh(0);
    ASSERT_EQ(mesh->CountVertices(), 3);
    const Vertex& vertex = mesh->vertices[2];
    EXPECT_EQ(vertex.normal, Vec3(-1, 0, 0));
    // The byte 51 is 51 / 255 = 0.2, and a colour of three parts gets alpha 1.
    EXPECT_EQ(vertex.color, Vec4(1, 0.2f, 0, 1));
    // The coordinates 1, 2 are scaled to 2, 6, turned to 6, -2 and moved by 10, 20 to 16, 18. The
    // second pair keeps the original.
    EXPECT_LT((vertex.texcoords - Vec4(16, 18, 1, 2)).Length(), 1e-4f);
    // This primitive lacks the first set of coordinates, so the emissive texture is dropped. The
    // emission goes with it, or its factor of 1 would make the whole surface glow.
    EXPECT_FALSE(mesh->GetMaterial()->GetTexture(SLOT_EMISSION));
    EXPECT_EQ(mesh->GetMaterial()->GetEmission(), Vec3());
}

TEST_F(GltfLoad, RandomHierarchiesStandAndFaceAsTheStandardSays)
{
    // The fixed seed gives the same trees in each run, so a failing round can be repeated.
    std::mt19937 random(1);
    std::uniform_real_distribution<float> place(-3, 3), size(0.5f, 1.5f);
    for (int round = 0; round < 20; round++)
    {
        std::vector<Standard::Node> nodes;
        // About one factor in four is negative, so many nodes are mirrored, some of them more than
        // once along the path to the root.
        const auto scale = [&] { return random() % 4 ? size(random) : -size(random); };
        // The parent's index lies between -1, for none, and i - 1. A node thus hangs below an
        // earlier one, and no ring can arise.
        for (int i = 0; i < 8; i++)
            nodes.push_back({ int(random() % (i + 1)) - 1,
                              { place(random), place(random), place(random) },
                              Standard::MakeRotation(random),
                              { scale(), scale(), scale() } });
        Document document = MakeSquare();
        // The square's own node has to go, or the indices in the file would not match those in
        // nodes.
        document.root.erase("nodes");
        Standard::AddNodes(document, nodes);

        std::vector<Triangle3> expected;
        for (int i = 0; i < 8; i++)
        {
            json& node = document.root["nodes"][i];
            node["mesh"] = 0;
            // Odd nodes give their place as a matrix. The three separate entries are removed,
            // since glTF does not allow both.
            if (i % 2)
                node.merge_patch({ { "matrix", Standard::ToFloats(nodes[i].GetMatrix()) },
                                   { "translation", nullptr },
                                   { "rotation", nullptr },
                                   { "scale", nullptr } });
            const glm::mat4 matrix = Standard::GetGlobal(nodes, i);
            const auto at = [&](int k)
            { return glm::vec3(matrix * glm::vec4(glm::make_vec3(&SQUARE[HALVES[k] * 3]), 1)); };
            // 0 and 3 are where the two triangles start in HALVES. A negative determinant means
            // that the node is mirrored in total, and the corners change order.
            for (const int k : { 0, 3 })
                expected.push_back(Standard::ToEngine(at(k), at(k + 1), at(k + 2), glm::determinant(matrix) < 0));
        }

        const auto model = Load(document);
        EXPECT_TRUE(AreAlike(GetTriangles(*model), expected)) << round;
        // The change of axes must not end up as a turn or a mirror on the root.
        EXPECT_EQ(model->matrix, Mat4());
        const auto first = std::static_pointer_cast<Model>(model->FindChild(u"node0")),
                   last = std::static_pointer_cast<Model>(model->FindChild(u"node7"));
        // All nodes name mesh 0, so they should share one mesh and not hold copies.
        EXPECT_EQ(first->GetMesh(0), last->GetMesh(0));
        EXPECT_TRUE(last->islimb && last->GetShadows(true) && last->GetModelRoot() == model);
    }
}

TEST_F(GltfLoad, OnlyTheSceneIsBuiltAndNodesMayBeFlat)
{
    Document document = MakeSquare();
    // The matrix turns x into y and y into -x, and flattens z to nothing, so it has no inverse.
    document.Add("nodes",
                 json::parse(R"({"name": "flat", "mesh": 0, "matrix": [0,1,0,0, -1,0,0,0, 0,0,0,0, 0,0,0,1]})"));
    document.Add("nodes",
                 json::parse(R"({"name": "gone", "mesh": 1, "matrix": [0,0,0,0, 0,0,0,0, 0,0,0,0, 0,0,0,1]})"));
    // Mesh 1 is null, yet the load must go through although the node "gone" names it.
    document.Add("meshes", nullptr);
    // Scene 1 lists node 2 before node 1 and leaves out node 0, so the kids come in that order.
    document.root.update(json::parse(R"({"scene": 1, "scenes": [{"nodes": [0]}, {"nodes": [2, 1]}]})"));
    const auto model = Load(document);
    ASSERT_EQ(model->kids.size(), 2u);
    EXPECT_EQ(model->kids[0]->name, "gone");
    // In the file's axes the point is 1, 0, 5. The matrix takes it to 0, 1, 0, and the 5 is lost
    // in the flattening.
    EXPECT_LT((model->kids[1]->matrix * Vec3(-1, 0, 5)).DistanceToPoint(Vec3(0, 1, 0)), 1e-5f);
    EXPECT_EQ(Load(Document())->CountMeshes(), 0);
}

TEST_F(GltfLoad, MaterialsTakeFactorsSwitchesAndTextures)
{
    Document document = MakePainted(R"({"name": "Lack", "doubleSided": true, "alphaMode": "MASK", "alphaCutoff": 0.25,
        "pbrMetallicRoughness": {"baseColorFactor": [0.5, 0.25, 1, 0.75], "roughnessFactor": 0.5,
            "baseColorTexture": {"index": 0}, "metallicRoughnessTexture": {"index": 1}},
        "normalTexture": {"index": 2, "scale": 2}, "occlusionTexture": {"index": 1, "strength": 0.5},
        "emissiveTexture": {"index": 2}})");
    auto material = Load(document)->GetMesh(0)->GetMaterial();
    EXPECT_EQ(material->name, "Lack");
    EXPECT_EQ(material->GetColor(), Vec4(0.5f, 0.25f, 1, 0.75f));
    // The file gives no emissiveFactor, and its default is black, whatever the texture holds.
    EXPECT_EQ(material->GetEmission(), Vec3());
    // The metalness of 1 is the standard's default, as the file does not state it.
    EXPECT_THAT((std::array{ material->GetMetalness(), material->GetRoughness(), material->GetNormalScale(),
                             material->GetOcclusion(), material->GetAlphaCutoff() }),
                ElementsAre(1, 0.5f, 2, 0.5f, 0.25f));
    EXPECT_TRUE(material->GetAlphaMask() && !material->GetTransparent() && !material->GetBackFaceCullMode() &&
                material->GetShaderFamily());
    std::vector<unsigned> colors;
    for (int slot = 0; slot < 7; slot++) colors.push_back(GetColor(material->textures[slot]));
    // The occlusion texture is the same as the one for metalness and roughness, so its own slot
    // stays empty.
    EXPECT_THAT(colors, ElementsAre(RED, BLUE, GREEN, 0, BLUE, 0, 0));
    EXPECT_EQ(material->textures[SLOT_NORMAL], material->textures[SLOT_EMISSION]);

    // With a different picture for occlusion, the slot is filled.
    document.root["materials"][0]["occlusionTexture"]["index"] = 0;
    EXPECT_EQ(GetColor(Load(document)->GetMesh(0)->GetMaterial()->textures[SLOT_OCCLUSION]), RED);
    EXPECT_FALSE(Load(document, LOAD_SKIP_TEXTURES)->GetMesh(0)->GetMaterial()->textures[SLOT_BASE]);
}

TEST_F(GltfLoad, ALoadWithTexturesMayFollowOneWithout)
{
    Put("a.glb", MakePainted(R"({"pbrMetallicRoughness": {"baseColorTexture": {"index": 0}}})").ToGlb());
    std::vector<std::shared_ptr<Model>> models;
    std::vector<unsigned> colors;
    // The models stay alive in the list, so a later load may reuse an earlier one. One with
    // textures must not be given the model without, which makes two real loads out of four calls.
    for (const int flags : { LOAD_SKIP_TEXTURES, LOAD_SKIP_TEXTURES, LOAD_DEFAULT, LOAD_DEFAULT })
        models.push_back(LoadModel(nullptr, u"a.glb", flags));
    for (const auto& model : models) colors.push_back(GetColor(model->GetMesh(0)->GetMaterial()->GetTexture()));
    EXPECT_THAT(colors, ElementsAre(0, 0, RED, RED));
    EXPECT_EQ(log.Count("Loading model"), 2);
}

TEST_F(GltfLoad, EachSamplerHasItsOwnTextureAndCachedOnesStayAsTheyAre)
{
    Put("red.png", ToPng(*MakePixmap(RED)));
    const auto cached = LoadTexture(u"red.png");
    // Tries the picture as a file, which is already in the cache, and as data inside the document,
    // which is not.
    for (const std::string& uri : { std::string("red.png"), Document::ToDataUri(Get("red.png")) })
    {
        Document document = MakePainted(R"({"normalTexture": {"index": 0}, "emissiveTexture": {"index": 1}})");
        document.root["images"][0] = { { "uri", uri } };
        // Both textures use image 0, but just the first has a sampler. Were they to share one
        // object, its clamping and filter would show up in the other.
        document.root.update(json::parse(
            R"({"samplers": [{"wrapT": 33071, "magFilter": 9728}], "textures": [{"source": 0, "sampler": 0}, {"source": 0}]})"));
        const auto material = Load(document)->GetMesh(0)->GetMaterial();
        const auto special = material->textures[SLOT_NORMAL], plain = material->textures[SLOT_EMISSION];
        EXPECT_TRUE(special->clampmode == TEXTURECLAMP_V && special->filter == TEXTUREFILTER_NEAREST);
        EXPECT_TRUE(plain->clampmode == 0 && plain->filter == TEXTUREFILTER_LINEAR);
        // Without special settings the cached texture itself is used. The data text has no cached
        // texture to match.
        EXPECT_EQ(plain == cached, uri == "red.png");
        EXPECT_EQ(GetColor(plain), RED);
    }
}

TEST_F(GltfLoad, ThePngsGammaIsIgnored)
{
    const unsigned color = Rgba(0, 136, 0, 255);
    const std::string gamma("gAMA\0\3\x5B\x60", 8); // 2.2
    // The checksum of a PNG chunk covers its type and its content, four bytes each here.
    const auto sum = uint32_t(crc32(0, reinterpret_cast<const Bytef*>(gamma.data()), 8));
    std::string png = ToPng(*MakePixmap(color));
    // Goes in at 33, after the signature of 8 bytes and the first chunk of 25. PNG stores numbers
    // with the high byte first, so the sum is swapped.
    png.insert(33, std::string("\0\0\0\4", 4) + gamma + Document::ToBytes<uint32_t>({ __builtin_bswap32(sum) }));
    Put("dark.png", png);
    // Shows that the chunk takes effect on an ordinary load. Without that, the checks below would
    // prove nothing.
    ASSERT_NE(LoadPixmap(u"dark.png")->ReadPixel(0, 0), color);

    Document document = MakePainted(R"({"normalTexture": {"index": 0}})");
    document.root["images"][0]["bufferView"] = document.AddView(png);
    EXPECT_EQ(GetColor(Load(document)->GetMesh(0)->GetMaterial()->textures[SLOT_NORMAL]), color);

    document.root["images"][0] = { { "uri", "dark.png" } };
    // The material is saved with the picture's path and with the picture inside, and in neither
    // case may the gamma come back on loading.
    for (const int flags : { SAVE_DEFAULT, SAVE_EMBED_TEXTURES })
    {
        ASSERT_TRUE(Load(document)->GetMesh(0)->GetMaterial()->Save(u"a.mat", flags));
        EXPECT_EQ(GetColor(LoadMaterial(u"a.mat", LOAD_MIPCHAIN | LOAD_UNMANAGED)->textures[SLOT_NORMAL]), color);
    }
}

TEST_F(GltfLoad, ABadImageCostsOnlyItselfAndNothingIsDownloaded)
{
    // A file that does not exist, an address and data that is no picture. Each spoils the emissive
    // texture alone.
    for (const char* uri : { "missing.png", "http://127.0.0.1:9/a.png", "data:image/png;base64,AAAA" })
    {
        Document document =
            MakePainted(R"({"emissiveTexture": {"index": 0}, "emissiveFactor": [1, 1, 1], "normalTexture": {"index": 1},
            "extras": {"corvane": {"texture9": "http://127.0.0.1:9/b.png", "shaderfamily": "http://127.0.0.1:9/c.fam"}}})");
        document.root["images"][0] = { { "uri", uri } };
        const auto material = Load(document, LOAD_DEFAULT)->GetMesh(0)->GetMaterial();
        EXPECT_EQ(material->GetEmission(), Vec3());
        EXPECT_EQ(GetColor(material->textures[SLOT_NORMAL]), GREEN);
        // An address in the log is expected just once, in the error for the image that names it.
        // Those in the extras must be neither fetched nor mentioned.
        EXPECT_EQ(log.Count("127.0.0.1"), uri[0] == 'h');
        EXPECT_THAT(TakeErrors(), ElementsAre(HasSubstr("Failed to load")));
    }
}

TEST_F(GltfLoad, OneWarningNamesWhatIsLeftOut)
{
    Document document = MakePainted(R"({"extensions": {"KHR_materials_sheen": {}}})");
    // A required extension that changes nothing but the look of a material does not stop the load.
    document.root["extensionsRequired"] = { "KHR_materials_sheen" };
    document.root["nodes"][0]["camera"] = 0;
    GetPrimitive(document)["targets"] = json::parse("[{}]");
    // The helper loads quietly unless flags are given, so the warning must not appear yet.
    ASSERT_TRUE(Load(document));
    EXPECT_EQ(log.Count("Left out"), 0);
    ASSERT_TRUE(Load(document, LOAD_DEFAULT));
    EXPECT_EQ(log.Count("Warning: Left out of model \"model.glb\": cameras, material extensions, morph targets."), 1);
}

TEST_F(GltfLoad, AnUnusableFileGivesOneLineThatSaysWhy)
{
    // Both reach 300 levels deep, one as a chain of nodes and the other as nested objects in the
    // extras. Code that follows them by calling itself needs a limit.
    json chain, deep = json::object();
    for (int i = 0; i < 300; i++)
    {
        chain.push_back(i < 299 ? json{ { "children", { i + 1 } } } : json::object());
        deep = { { "a", deep } };
    }
    // Each entry holds a place in the JSON, the value put there and words that the error must
    // contain. The count of 3 leaves index 3 without a vertex. The count of 2^47 needs sizes
    // worked out in 64 bits. The accessor without a view takes no space in the file but would need
    // 2^25 vertices in memory.
    const std::tuple<const char*, json, const char*> faults[] = {
        { "/asset/version", "1.0", "version 2" },
        { "/extensionsRequired", { "EXT_meshopt_compression" }, "EXT_meshopt_compression" },
        { "/nodes/0/mesh", 1, "\"mesh\"" },
        { "/nodes/0/name", 5, "\"name\"" },
        { "/nodes/0/scale", { 1, 1e300, 1 }, "finite" },
        { "/nodes/0/children", json::array({ 0 }), "ring" },
        { "/nodes/1/children", { 0, 0 }, "two parents" },
        { "/nodes", chain, "too deeply" },
        { "/nodes/0/extras/user", deep, "too deeply" },
        { "/accessors/0/count", 3, "names no vertex" },
        { "/accessors/0/count", 1ull << 47, "longer than" },
        { "/accessors/0/type", "VEC2", "wrong type" },
        { "/accessors/0", { { "count", 1 << 25 }, { "type", "VEC3" }, { "componentType", 5126 } }, "too many" },
        { "/bufferViews/0/byteOffset", 1000, "longer than" },
        { "/meshes/0/primitives/0/mode", 7, "mode" },
        { "/meshes/0/primitives/0/extensions/KHR_draco_mesh_compression/bufferView", 0, "Draco" },
    };
    const auto expect = [&](const std::string& text, const char* reason)
    {
        Put("bad.gltf", text);
        EXPECT_FALSE(Load("bad.gltf")) << reason;
        // Exactly one error is allowed, and it must give both the file and the reason.
        EXPECT_THAT(TakeErrors(), ElementsAre(testing::AllOf(HasSubstr("\"bad.gltf\""), HasSubstr(reason))));
    };
    for (const auto& [place, value, reason] : faults)
    {
        Document document = MakeSquare();
        // A place that does not exist yet is created, so "/nodes/1/children" adds a second node.
        document.root[json::json_pointer(place)] = value;
        expect(document.ToText(), reason);
    }
    Document document = MakeSquare();
    expect(document.ToText("missing.bin"), "missing.bin");
    expect(document.ToText("http://127.0.0.1:9/a.bin"), "is missing");
    expect(document.ToText().substr(0, 50), "JSON");
    // Four bytes of FF are a float that is not a number, here the x of the first vertex.
    document.binary.replace(0, 4, "\xFF\xFF\xFF\xFF");
    expect(document.ToText(), "not finite");

    Put("other.json", R"({"material": {}})");
    EXPECT_FALSE(Load("other.json"));
}

TEST_F(GltfLoad, PrimitivesThatShareALongListOfVerticesReadOnlyTheirOwn)
{
    // Room for 262144 vertices, with the square in the last four, so its first corner has index
    // 262140.
    std::vector<float> positions(3 << 18);
    std::ranges::copy(SQUARE, positions.end() - std::ssize(SQUARE));
    const auto first = uint32_t(positions.size() - SQUARE.size()) / 3;
    Document document;
    const int list = document.AddAccessor(positions, 3);
    // The same list serves as normals, so that both attributes are long.
    const json primitive = { { "attributes", { { "POSITION", list }, { "NORMAL", list } } },
                             { "indices", document.AddAccessor<uint32_t>({ first, first + 1, first + 2 }, 1) } };
    // 2000 primitives that each read the full list would handle more than 500 million vertices,
    // while they use three each.
    document.Add("nodes", { { "mesh", document.Add("meshes", { { "primitives", json(2000, primitive) } }) } });

    const auto model = Load(document); // would take minutes
    ASSERT_TRUE(model);
    EXPECT_TRUE(AreAlike(GetTriangles(*model), std::vector(2000, FACES[0])));
    // Vertex 1 lies at 1, 0, 0 and takes that as its normal too, with x mirrored.
    EXPECT_EQ(model->GetMesh(1999)->GetVertexNormal(1), Vec3(-1, 0, 0));
}

TEST_F(GltfLoad, ASmallFileCannotFillTheMemoryByRepeatingItself)
{
    Document document = MakeSquare();
    // 65536 indices of one byte, all zero. A thousand primitives that use them make over 65
    // million points out of 64 KB.
    GetPrimitive(document).update(
        { { "mode", 0 }, { "indices", document.AddAccessor(std::vector<uint8_t>(1 << 16), 1) } });
    json& primitives = document.root["meshes"][0]["primitives"];
    // A copy, because the list it comes from is overwritten in the next statement.
    const json plain = primitives[0];
    primitives = json(1000, plain);
    EXPECT_FALSE(Load(document));
    EXPECT_THAT(TakeErrors(), ElementsAre(HasSubstr("too many times")));

    // What is just allowed, and on top of it a long strip that Draco packs into next to nothing.
    std::vector<uint32_t> strip;
    constexpr uint32_t LENGTH = 30000;
    // Swaps the last two corners in odd steps, so the triangles face the same way: 0, 1, 2 and
    // then 1, 3, 2.
    for (uint32_t i = 2; i < LENGTH; i++) strip.insert(strip.end(), { i - 2, i - 1 + i % 2, i - i % 2 });
    // The reference primitives stays valid, as Pack adds to other lists but not to the meshes.
    json packed = document.Pack(std::vector<float>(3 * LENGTH), {}, strip);
    // Without attributes no accessor tells the size, so the loader has to count what the Draco
    // data itself holds.
    packed["attributes"] = packed["extensions"]["KHR_draco_mesh_compression"]["attributes"] = json::object();
    // 256 times 65536 is 2^24 points. The packed primitives add about 90000 indices each and must
    // count towards the same limit.
    primitives = json(256, plain);
    primitives.insert(primitives.end(), 100, packed);
    EXPECT_FALSE(Load(document));
    EXPECT_THAT(TakeErrors(), ElementsAre(HasSubstr("too many times")));
}

TEST_F(GltfLoad, DracosClaimsMeetTheCapBeforeTheyCostMemory)
{
    using namespace std::string_literals;
    // 2^29 - 1 and 2^17 as Draco packs them, and 2^29 and 2^17 as older versions have them.
    const std::string faces = "\xFF\xFF\xFF\xFF\1"s, points = "\x80\x80\x8"s;
    // The suffix s keeps the zero bytes, at which an ordinary string literal would end.
    const std::string oldfaces = "\0\0\0\x20"s, oldpoints = "\0\0\2\0"s;
    const std::string headers[] = {
        "\2\2\1\1\0\0\0"s + points + faces + "\0"s + faces, // along edges
        "\2\1\1\1\0\0\0"s + "\0"s + points + faces + "\0"s + faces,
        "\1\1\1\1\0\0\0"s + "\0\0\0\0"s + oldpoints + oldfaces + "\0"s + oldfaces,
        "\2\2\1\0\0\0"s + faces + points, // as a list
        "\2\1\1\0\0\0"s + oldfaces + oldpoints,
    };
    for (const std::string& header : headers)
    {
        Document document = MakeSquare();
        GetPrimitive(document) = document.Pack(SQUARE, {}, HALVES);
        // Just the head is there, followed by zeros. The error must speak of the amount and not of
        // damage, which shows that the claim was checked before decoding began.
        GetPrimitive(document)["extensions"]["KHR_draco_mesh_compression"]["bufferView"] =
            document.AddView("DRACO" + header + std::string(400, '\0'));
        EXPECT_FALSE(Load(document));
        EXPECT_THAT(TakeErrors(), ElementsAre(HasSubstr("too many times")));
    }
}

TEST_F(GltfLoad, DracoMayHoldMillionsOfFacesWithManyAttributes)
{
    // Two million faces with six attributes beside the position. The rest is missing, so only the cap can be seen.
    Document document = MakeSquare();
    GetPrimitive(document) = document.Pack(SQUARE, {}, HALVES);
    // The length 14 is given because the text contains zero bytes.
    GetPrimitive(document)["extensions"]["KHR_draco_mesh_compression"]["bufferView"] = document.AddView(
        "DRACO" + std::string("\2\2\1\1\0\0\0\xC0\x84\x3D\x80\x89\x7A\6", 14) + std::string(400, '\0'));
    EXPECT_FALSE(Load(document));
    // This message means that the numbers passed the limit and decoding was tried, so a large but
    // honest mesh is not refused for its size.
    EXPECT_THAT(TakeErrors(), ElementsAre(HasSubstr("its Draco data is damaged")));
}

TEST_F(GltfLoad, DamagedFilesDoNoHarm)
{
    Document document = MakeSquare();
    // Holds no expectations of its own: what counts as harm is decided in Damage.
    Damage(document.ToText(), u"damaged.gltf");
    // Adds a packed mesh with normals next to the plain one, so the binary form takes the damage
    // in both kinds of data.
    document.Add("nodes", { { "mesh", document.AddMesh(document.Pack(SQUARE, SQUARE, HALVES)) } });
    Damage(document.ToGlb(), u"damaged.glb");
}

}

}
