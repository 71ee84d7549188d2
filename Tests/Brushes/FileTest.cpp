/*
 * Saves brushes as JSON plus a binary block, loads them again and compares them with their source,
 * alone and within maps and prefabs, and checks a glTF export. Store and Restore do the round trip
 * in memory, so a test can change either half in between. Bears then tells whether the changed
 * data is refused or gives a usable brush. The fixture makes a fresh showpiece, world and folder
 * for each test.
 */
#include "Files/Buffer.h"
#include "Files/Path.h"
#include "Files/Stream.h"
#include "Tests/Brushes/Solids.h"
#include "Tests/Support/PrintLog.h"
#include "World/Scenes/Prefab.h"
#include "World/Scenes/Scene.h"
#include "World/World.h"

#include <nlohmann/json.hpp>

#include <filesystem>
#include <fstream>

namespace
{

using namespace Corvane;
using nlohmann::json;

// The two halves of a saved brush. Numbers in the JSON are offsets and counts that refer to the
// block, so changing one half alone can make them disagree.
struct Stored
{
    json object;
    std::string block;
};

class Files : public testing::Test
{
protected:
    Files()
    {
        std::filesystem::create_directories(folder);
        // Saving and loading gives the material a file, so that brushes can refer to it by path.
        CreateMaterial()->Save(Path("stone.mat"));
        stone = LoadMaterial(Path("stone.mat"));
        source = CreateShowpiece(world, stone);
    }

    ~Files() override { std::filesystem::remove_all(folder); }

    WString Path(const char* name) const { return WString((folder / name).string()); }

    // Saves into a scene of its own, so nothing from an earlier call is shared.
    static Stored Store(Brush& brush)
    {
        Stored stored;
        const auto stream = CreateBufferStream();
        EXPECT_TRUE(brush.Save(stored.object, stream, CreateScene(), 0, nullptr));
        // Going through text gives the numbers the types that they would have when read from a
        // file.
        stored.object = json::parse(stored.object.dump());
        stored.block.resize(stream->GetSize());
        // Writing left the stream at its end, so it has to go back before the block can be read.
        stream->Seek(0);
        stream->Read(stored.block.data(), stored.block.size());
        return stored;
    }

    /// Empty when it fails.
    static std::shared_ptr<Brush> Restore(Stored stored, std::shared_ptr<Scene> scene = CreateScene())
    {
        const auto stream = CreateBufferStream();
        stream->Write(stored.block.data(), stored.block.size());
        stream->Seek(0);
        const auto brush = CreateBrush(nullptr);
        return brush->Load(stored.object, stream, scene, 0, nullptr) ? brush : nullptr;
    }

    /// It is refused with one line, or it is a brush that can be used.
    bool Bears(const Stored& stored)
    {
        log.Clear();
        const auto brush = Restore(stored);
        EXPECT_EQ(log.GetErrors().size(), brush ? 0u : 1u);
        if (!brush) return false;
        PickInfo pick;
        brush->UpdateTextureCoordinates();
        brush->Pick(Vec3(5, 9, -2), Vec3(5, -9, -2), pick);
        brush->Build();
        return true;
    }

    // The unique name keeps tests that run at the same time out of each other's files. It is
    // declared first because the constructor already needs it.
    const std::filesystem::path folder = std::filesystem::temp_directory_path() / std::string(Uuid());
    PrintLog log;
    std::shared_ptr<World> world = CreateWorld();
    std::shared_ptr<Material> stone;
    std::shared_ptr<Brush> source;
};

TEST_F(Files, ARoundTripGivesTheSameBrushFromItsStoredMeshes)
{
    // Moves a corner in the mesh but not in the hull. If loading rebuilt the brush and did not use
    // the stored meshes, the corner would be back in its place.
    source->faces[3]->GetPatch()[0].position.x += 0.5f; // which no build would give
    Stored stored = Store(*source);
    const auto loaded = Restore(stored);
    ASSERT_TRUE(loaded && loaded->GetCollider());
    ExpectEqual(*source, *loaded);
    EXPECT_EQ(loaded->edgeflags, source->edgeflags);
    EXPECT_EQ(loaded->faces[2]->texturemappingplane, source->faces[2]->texturemappingplane);
    EXPECT_TRUE(Near(loaded->GetBounds().min, source->GetBounds().min));
    EXPECT_GT(loaded->meshes[0]->GetBounds().radius, 1);

    source->Build();
    loaded->Build();
    ExpectEqual(*source, *loaded, 1e-4f);

    // Without stored meshes the brush has to be built from its faces. The params of a corner are
    // not among what the faces give, so the next line clears them in the source as well.
    stored.object["brush"].erase("meshes");
    source->faces[2]->GetPatch()[3].params = Vec4();
    ExpectEqual(*source, *Restore(stored), 1e-4f);
}

TEST_F(Files, ABrushThatWasNeverBuiltGetsItsTexturesWhenItIsLoaded)
{
    const auto raw = ToBrush(*Core::CreateBoxConvexHull(1, 2, 3));
    raw->SetVertexFlag(0, BORDER_FREE);
    // The brush now has more vertices than vertex flags, and both counts have to survive the round
    // trip.
    raw->AddVertex(0, 0, 0); // beyond the flags
    const auto loaded = Restore(Store(*raw));
    raw->Build();
    ExpectEqual(*raw, *loaded);
    EXPECT_TRUE(Restore(Store(*CreateBrush(nullptr))));
}

TEST_F(Files, OlderFormsAreRead)
{
    Stored stored = Store(*source);
    json& own = stored.object["brush"];
    // Moves a value to another key, so the newer name is really absent.
    const auto rename = [](json& object, const char* from, const char* to)
    { object[to] = object[from], object.erase(from); };
    rename(own, "vertexcount", "vertexCount");
    for (json& face : own["faces"])
    {
        rename(face, "indicecount", "indiceCount");
        // Puts the first material under the single key and leaves null in the list, so the list
        // alone no longer gives it.
        face["material"] = std::exchange(face["materials"][0], nullptr);
        // Every mesh number goes up by one because a null mesh is put in front of the list below.
        if (face.contains("mesh")) face["mesh"] = face["mesh"].get<int>() + 1;
    }
    for (json& mesh : own["meshes"])
    {
        // Fetches the old offset and points the mesh to the end of the block in one step.
        // Appending there leaves all other offsets valid.
        const size_t offset = std::exchange(mesh["vertices"], stored.block.size());
        // Takes vertices at steps of 80 bytes and keeps the first 76 of each: vertex 2 is copied
        // from offset + 160.
        for (size_t i = 0; i < mesh["vertexcount"]; i++) stored.block += stored.block.substr(offset + 80 * i, 76);
        mesh["vertexlayout"] = "0.9.8";
        mesh["materials"].push_back({ { "path", "fifth.mat" } });
    }
    own["meshes"].insert(own["meshes"].begin(), nullptr);
    // The four bytes left out have to be made up for when loading, and the expected uvscale is
    // then 1.
    for (const auto& mesh : source->meshes)
        for (Vertex& vertex : mesh->vertices.Edit()) vertex.uvscale = 1;
    ExpectEqual(*source, *Restore(stored));

    const auto scene = CreateScene();
    scene->materials = { nullptr, stone };
    // The number counts from one, so 2 means the second entry, which is stone. The other form is
    // the material object that a face has.
    for (const json& material : { json(2u), own["faces"][2]["material"] })
    {
        own["material"] = material;
        EXPECT_EQ(Restore(stored, scene)->faces[4]->GetMaterial(), stone);
    }
    EXPECT_TRUE(log.GetErrors().empty());
}

TEST_F(Files, WhatIsWrongIsRefusedWithOneLine)
{
    const Stored sound = Store(*source);
    // Place, new value and expected line; a null line stands for the general one, "Error: Damaged
    // brush data". The empty place is the whole brush object.
    const std::tuple<const char*, json, const char*> faults[] = {
        { "/meshes/0/vertexlayout", "1.0", "Error: Unsupported brush vertex layout" },
        { "/meshes/0/vertexstride", 80, "Error: Incorrect vertex stride" },
        { "/meshes/0/mode", 5, nullptr },
        { "/meshes/0/vertexcount", 1, nullptr },
        { "/vertexcount", 6.0, nullptr },
        { "/vertexcount", 5, nullptr },
        { "/faces/1/meshvertexstart", 1, nullptr },
        { "/faces/1/meshvertexcount", -1, nullptr },
        { "/faces/1/subdivision", { 5000, 5000 }, nullptr },
        { "/faces/1/subdivision", { "a", 1 }, nullptr },
        { "/edges", 0, nullptr },
        { "", json::object(), nullptr },
    };
    for (const auto& [place, value, line] : faults)
    {
        Stored stored = sound;
        stored.object["brush"][json::json_pointer(place)] = value;
        EXPECT_FALSE(Bears(stored)) << place;
        // Bears has cleared the log before loading, so this counts the lines of this fault only.
        EXPECT_EQ(log.Count(line ? line : "Error: Damaged brush data"), 1) << place;
    }
    Stored stored = sound;
    // Four bytes of 0xff make a NaN when read as a float.
    stored.block.replace(0, 4, 4, '\xff');
    EXPECT_FALSE(Bears(stored));

    log.Clear();
    while (source->CountVertices() < 65536) source->AddVertex(0, 0, 0);
    EXPECT_FALSE(source->Save(stored.object, CreateBufferStream(), CreateScene(), 0, nullptr));
    EXPECT_EQ(log.GetErrors().size(), 1u);
}

// Changes one thing at a time in sound data. Most results of Bears are ignored, since either
// outcome is fine as long as it logs the right number of lines and the brush can be used.
TEST_F(Files, NoChangedNumberOrByteAndNoCutDoesHarm)
{
    const Stored sound = Store(*CreateShowpiece(nullptr, nullptr));
    // Some of these change when cut to 32 bits: 1 << 32 becomes 0 and UINT64_MAX becomes -1. A
    // check made after such a conversion would miss them.
    const json values[] = { 0, 3, -1, 70000, 1ull << 32, UINT64_MAX, 1e300, "text", json::array() };
    // Flattening gives one entry for each leaf, with its JSON pointer as the key, which leads back
    // to the same place below.
    const json leaves = sound.object["brush"].flatten();
    for (const auto& [place, original] : leaves.items())
    {
        for (const json& value : values)
        {
            if (value == 70000 && place.find("subdivision") != std::string::npos) continue; // only slow
            SCOPED_TRACE(place + " = " + value.dump());
            Stored stored = sound;
            stored.object["brush"][json::json_pointer(place)] = value;
            Bears(stored);
        }
    }
    // Seven shares no factor with four, so the steps fall on each byte of a four-byte number in
    // turn.
    for (size_t i = 0; i < sound.block.size(); i += i < 400 ? 1 : 7) // the rest is the meshes' vertices
    {
        Stored stored = sound;
        stored.block[i] ^= 0x7f;
        Bears(stored);
        // Cuts the block just before the changed byte, so what remains is sound but too short, and
        // it has to be refused.
        stored.block.resize(i);
        ASSERT_FALSE(Bears(stored)) << i;
    }
}

TEST_F(Files, AMapGoesOnWithoutADamagedBrush)
{
    const auto scene = CreateScene();
    scene->AddEntity(CreateBoxBrush(world));
    scene->AddEntity(source);
    ASSERT_TRUE(scene->Save(Path("room.map")));
    std::fstream file(folder / "room.map");
    const std::string text(std::istreambuf_iterator<char>(file), {});
    // Finds the first such mark, which belongs to the box as the first entity, and overwrites one
    // character so that nothing after it shifts. The flush is needed because the file is still
    // open when the map is loaded.
    file.seekp(text.find("0.9.8e")).put('7').flush();

    const auto loaded = LoadMap(CreateWorld(), Path("room.map"));
    ASSERT_TRUE(loaded && loaded->entities.size() == 1);
    ExpectEqual(*source, dynamic_cast<Brush&>(*loaded->entities[0]));
    EXPECT_EQ(log.GetErrors().size(), 1u);
}

TEST_F(Files, AMapHoldsTheMaterialsThatHaveNoFile)
{
    // This material was never saved, so there is no path to store and the map itself has to hold
    // it.
    const auto paint = CreateMaterial();
    paint->SetColor(0, 1, 0);
    const auto scene = CreateScene();
    for (int slot = 0; slot < 2; slot++)
    {
        const auto brush = CreateBoxBrush(world);
        brush->faces[0]->SetMaterial(paint, slot);
        brush->Build();
        scene->AddEntity(brush);
    }
    ASSERT_TRUE(scene->Save(Path("room.map")));

    const auto loaded = LoadMap(CreateWorld(), Path("room.map"));
    const auto &first = dynamic_cast<Brush&>(*loaded->entities.at(0)),
               &second = dynamic_cast<Brush&>(*loaded->entities.at(1));
    const auto material = first.faces[0]->GetMaterial();
    ASSERT_TRUE(material);
    EXPECT_EQ(material->GetColor(), paint->GetColor());
    EXPECT_EQ(first.meshes[0]->GetMaterial(), material);
    // The second brush has the paint in slot 1. Both must get the same material object and not one
    // copy each.
    EXPECT_EQ(second.meshes[0]->GetMaterial(1), material);
    EXPECT_FALSE(first.faces[1]->GetMaterial());
}

TEST_F(Files, TheTexturesOfAPrefabGoWithItsInstances)
{
    const auto room = CreateBoxBrush(world);
    source->SetParent(room);
    ASSERT_TRUE(room->SaveAsScene(Path("room.pfb")));
    const auto scene = CreateScene();
    for (const float x : { 0.0f, 13.3f })
    {
        const auto instance = LoadPrefab(world, Path("room.pfb"));
        ASSERT_TRUE(instance);
        instance->SetMatrix(Mat4(Vec3(x, 1, 2), Vec3(0, 5 * x, 0), Vec3(1)));
        // An unchanged member of a prefab stores nothing of its own, so its textures have to come
        // from the prefab and follow the instance's move and turn of 66.5 degrees.
        EXPECT_EQ(Store(dynamic_cast<Brush&>(*instance->kids.at(0))).object["brush"], json::object());
        scene->AddEntity(instance);
    }
    ASSERT_TRUE(scene->Save(Path("street.map")));

    const auto loaded = LoadMap(world, Path("street.map"));
    ASSERT_TRUE(loaded && loaded->entities.size() == 2);
    for (const auto& instance : loaded->entities)
    {
        Brush& member = dynamic_cast<Brush&>(*instance->kids.at(0));
        ExpectEqual(*source, member, 1e-3f);
        // Built again, since textures may be right as loaded and still be projected wrongly from
        // the new place.
        member.Build();
        ExpectEqual(*source, member, 1e-3f);
    }
}

TEST_F(Files, TheTexturesOfAPrefabStayOnATurnedAndStretchedBrush)
{
    const auto room = CreateBoxBrush(world);
    source->SetParent(room);
    source->SetRotation(0, 30, 20);
    source->SetScale(1.5f, 1, 1);
    source->Build();
    ASSERT_TRUE(room->SaveAsScene(Path("room.pfb")));
    const auto instance = LoadPrefab(world, Path("room.pfb"));
    // An uneven scale above a turned kid also skews it, which a position, turn and scale of its
    // own cannot express.
    instance->SetMatrix(Mat4(Vec3(3, 1, 2), Vec3(0, 40, 0), Vec3(3, 1, 0.5f)));
    auto scene = CreateScene();
    scene->AddEntity(instance);
    // The second round saves what the first one loaded, so a small error in either direction would
    // add up.
    for (int round = 0; round < 2; round++)
    {
        ASSERT_TRUE(scene->Save(Path("street.map")));
        scene = LoadMap(world, Path("street.map"));
        ASSERT_TRUE(scene && scene->Reload(Path("street.map")));
        ExpectEqual(*room, dynamic_cast<Brush&>(*scene->entities.at(0)), 1e-3f);
        ExpectEqual(*source, dynamic_cast<Brush&>(*scene->entities[0]->kids.at(0)), 1e-3f);
    }
}

TEST_F(Files, TheExportIsTheRightWayOut)
{
    // With this face hidden the exported surface would be open and its volume would mean nothing.
    source->faces[0]->SetHidden(false);
    source->Build();
    // An empty brush becomes a node without a mesh, hence two nodes but one mesh below.
    CreateBrush(world)->SetParent(source);
    ASSERT_TRUE(source->SaveGltf(Path("süd 楔.gltf")));

    const json document = json::parse(std::ifstream(folder / "süd 楔.gltf"));
    // Only the space is escaped in the address; the file on disk keeps its plain name.
    EXPECT_EQ(document["buffers"][0]["uri"], "süd%20楔.bin");
    std::ifstream file(folder / "süd 楔.bin");
    const std::string block(std::istreambuf_iterator<char>(file), {});
    // The second argument only gives the type. Follows accessor, buffer view and byte offset, and
    // expects the values to be tightly packed from there. They are copied out because the offset
    // need not suit the type's alignment.
    const auto read = [&]<class T>(const json& accessor, T, size_t index)
    {
        const size_t offset =
            document["bufferViews"][document["accessors"][accessor.get<int>()]["bufferView"].get<int>()]["byteOffset"];
        T value;
        std::memcpy(&value, &block.at(offset + index * sizeof(T)), sizeof(T));
        return value;
    };
    ASSERT_EQ(document["meshes"].size(), 1u);
    EXPECT_EQ(document["nodes"].size(), 2u);
    float volume = 0;
    int textured = 0;
    for (const json& primitive : document["meshes"][0]["primitives"])
    {
        const auto corner = [&](size_t i)
        { return read(primitive["attributes"]["POSITION"], Vec3(), read(primitive["indices"], uint16_t(), i)); };
        // Each triangle forms a tetrahedron with the origin, and their signed volumes add up to
        // that of the solid. Triangles wound the wrong way would give -12.
        for (size_t i = 0; i < document["accessors"][primitive["indices"].get<int>()]["count"]; i += 3)
            volume += corner(i).Dot(corner(i + 1).Cross(corner(i + 2))) / 6;
        textured += primitive.contains("material");
    }
    EXPECT_NEAR(volume, 12, 1e-3f);
    EXPECT_EQ(textured, 1);
}

}
