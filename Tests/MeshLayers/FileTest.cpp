/*
 * Checks that a terrain's mesh layer survives being written and read, and that damaged data is
 * refused or at least does not throw. The fixture plants a forest whose two variations have
 * different settings, so a mix-up between them would show. One test sends it through a map file;
 * the others take its JSON text and raw bytes from Describe, spoil one part and hand both to Load.
 */
#include "Tests/Files/Folder.h"
#include "Tests/MeshLayers/Forest.h"
#include "Tests/Support/PrintLog.h"
#include "World/Scenes/BlockReader.h"
#include "World/Scenes/Scene.h"

#include <nlohmann/json.hpp>

using namespace Corvane;
using nlohmann::json;

namespace
{

class LayerFile : public FolderTest
{
protected:
    LayerFile()
    {
        Put("pine.obj", "v 0 0 0\nv 0 4 0\nv 1 0 0\nf 1 2 3\n");
        Put("bush.obj", "v 0 0 0\nv 0 1 0\nv 2 0 0\nf 1 2 3\n");
        // The scale comes before the layer because the grid is measured when the layer is made and
        // does not follow later scaling.
        terrain->SetScale(2, 1, 3);
        layer = terrain->AddMeshLayer(LoadModel(nullptr, u"pine.obj"), 5);
        layer->SetSeed(1);
        layer->AddVariation(LoadModel(nullptr, u"bush.obj"));
        layer->name = u"Wäldchen";
        layer->SetWeight(0, 0.3f);
        layer->SetScaleRange(2, 3);
        layer->SetAlignment(1, InstanceGrid::LEANING);
        layer->SetShadows(0, true);
        layer->SetViewDistance(55, 1);
        layer->SetLodDistance(1, 1, 2, 3);
        layer->SetCollisionType(1, COLLISION_SCENE);
        layer->SetPickMode(1, PICK_COLLIDER);
        layer->SetNavObstacle(1, true);
        layer->SetSlopeConstraints(0, 15);
        // NAN leaves the lower limit open. Fill comes after both limits because it plants by them.
        layer->SetHeightConstraints(NAN, 3);
        layer->Fill();
    }

    static std::pair<std::string, std::string> Describe(const MeshLayer& subject)
    {
        json list;
        const auto stream = CreateBufferStream();
        EXPECT_TRUE(subject.Save(list, stream));
        std::string bytes(stream->GetSize(), 0);
        BlockReader(stream).ReadBytes(bytes.data(), bytes.size());
        return { list[0].dump(), bytes };
    }

    // Updates and picks even after a refused load, so a half-read layer must still be usable. The
    // log is cleared first so that it counts this call's errors alone.
    bool Load(const json& object, const std::string& bytes)
    {
        log.Clear();
        BlockReader reader(CreateBufferStream(MakeBuffer(bytes)));
        const auto loaded = terrain->AddMeshLayer(nullptr, 10);
        const bool sound = loaded->Load(object, reader);
        world->Update();
        world->Pick(Vec3(-50, 1, -50), Vec3(50, 1, 50), 0, true);
        terrain->RemoveMeshLayer(loaded);
        return sound;
    }

    // Declared first so that it exists before the world and is destroyed after it.
    PrintLog log;
    std::shared_ptr<World> world = CreateWorld();
    std::shared_ptr<Terrain> terrain = CreateHills(world, 6);
    std::shared_ptr<MeshLayer> layer;
};

}

TEST_F(LayerFile, AMapBringsTheSameForestBack)
{
    terrain->AddMeshLayer(nullptr, 20);
    const auto saved = CreateScene();
    saved->AddEntity(terrain);
    ASSERT_TRUE(saved->Save(u"forest.map"));

    const auto elsewhere = CreateWorld();
    const auto scene = LoadMap(elsewhere, u"forest.map");
    ASSERT_TRUE(scene && !scene->entities.empty());
    const auto loaded = std::dynamic_pointer_cast<Terrain>(scene->entities[0]);
    ASSERT_EQ(loaded->meshlayers.size(), 2u);
    const MeshLayer& forest = *loaded->meshlayers[0];
    EXPECT_EQ(Describe(forest).first, Describe(*layer).first);
    // Compared inside EXPECT_TRUE so that a failure does not print the binary blocks.
    EXPECT_TRUE(Describe(forest).second == Describe(*layer).second);
    EXPECT_FLOAT_EQ(forest.variations[0].weight, 0.3f);
    // Keeps the loop below from passing on an empty forest.
    ASSERT_GT(FindVisible(forest).size(), 20u);
    for (const iVec2& cell : FindVisible(*layer))
        ASSERT_EQ(forest.GetInstanceMatrix(cell.x, cell.y), layer->GetInstanceMatrix(cell.x, cell.y));
    EXPECT_THAT(log.GetErrors(), testing::IsEmpty());
}

TEST_F(LayerFile, ABadBlockIsRefusedWithOneLine)
{
    const auto [text, bytes] = Describe(*layer);
    // Size and datasize can agree and still be refused: 60000 * 60000 is 3600000000. The last
    // entry has two negative sides whose product, 152, is positive, so looking at the product
    // alone would not catch it.
    const char* const changes[] = {
        R"({ "noisemap": { "format": 37 } })",
        R"({ "noisemap": { "size": [32, 16], "datasize": 8192 } })",
        R"({ "noisemap": { "position": -1 } })",
        R"({ "noisemap": { "position": 1e30 } })",
        R"({ "visibilitymap": { "datasize": 1 } })",
        R"({ "visibilitymap": { "size": [60000, 60000], "datasize": 3600000000 } })",
        R"({ "visibilitymap": { "size": [2048, 16384], "datasize": 33554432 } })",
        R"({ "visibilitymap": { "size": [-4, -38] } })",
    };
    for (const char* change : changes)
    {
        json object = json::parse(text);
        object.merge_patch(json::parse(change));
        EXPECT_FALSE(Load(object, bytes)) << change;
        EXPECT_EQ(log.GetErrors().size(), 1u) << change;
    }
    EXPECT_FALSE(Load(json::parse(text), bytes.substr(0, bytes.size() - 1)));
    EXPECT_FALSE(Load(json::parse(text), std::string(bytes.size(), '\xFF')));
}

TEST_F(LayerFile, AnyValueMayBeAnything)
{
    const auto [text, bytes] = Describe(*layer);
    // The flattened copy needs a name because items() only refers to it, and a temporary would be
    // gone before the loop ran.
    const json whole = json::parse(text), leaves = whole.flatten();
    for (const auto& leaf : leaves.items())
    {
        for (const json& value : { json(-1), json(0), json(1e300), json("x"), json::array(), json() })
        {
            json object = whole;
            object[json::json_pointer(leaf.key())] = value;
            // Whether the value is refused is left open; only an exception fails here.
            EXPECT_NO_THROW(Load(object, bytes)) << leaf.key() << " = " << value;
        }
    }
}
