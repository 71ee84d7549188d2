/*
 * Saves terrains to maps, prefabs and a plain JSON object with a stream, loads them back and
 * compares the result with the original. The fixture provides a painted terrain of 128 by 64 that
 * is already in the scene, and a folder that is removed after the test. Several tests loop over
 * rounds: the first sees a fresh load, later ones a reload of what was changed meanwhile.
 */
#include "Entities/Pivot.h"
#include "Files/Buffer.h"
#include "Files/Package.h"
#include "Files/Stream.h"
#include "Math/Math.h"
#include "Terrain/TerrainTile.h"
#include "Tests/Support/PrintLog.h"
#include "Tests/Terrain/Landscape.h"
#include "World/Scenes/Prefab.h"
#include "World/Scenes/Scene.h"
#include "World/World.h"

#include <gtest/gtest.h>
#include <nlohmann/json.hpp>

#include <algorithm>
#include <filesystem>

namespace Corvane
{

using nlohmann::json;

/// A painted and holed terrain whose second layer has a material without a file.
class TerrainFile : public testing::Test
{
protected:
    void SetUp() override
    {
        std::filesystem::create_directories(folder);
        for (const std::string name : { "grass.mat", "", "rock.mat" })
        {
            const auto material = CreateMaterial();
            // Only a material that was saved comes back through its file. The one without a name
            // stays in memory alone, so its values have to be stored within whatever is saved.
            terrain->AddLayer(!name.empty() && material->Save(GetPath(name)) ? LoadMaterial(GetPath(name)) : material);
        }
        Sculpt(*terrain, RollingHills);
        terrain->Fill(0);
        terrain->SetLayerWeight(1, 5, 5, 0.25f);
        terrain->SetLayerWeight(2, 5, 5, 0.5f);
        terrain->SetLayerScale(2, 50);
        terrain->SetLayerHeightConstraints(2, NAN, 10, 2);
        terrain->SetLayerTextureMapping(2, TERRAINMAPPING_VERTICAL);
        // Hides the right half: point 0 is 64, 0 and point 4095 is 64 + 63, 63. That is the whole
        // second block of 64 by 64, which is why tiles[1] counts as hidden.
        for (int point = 0; point < 4096; ++point) terrain->SetTileHidden(64 + point % 64, point / 64, true);
        scene->AddEntity(terrain);
    }

    void TearDown() override { std::filesystem::remove_all(folder); }
    WString GetPath(const std::string& name) const { return WString((folder / name).string()); }

    // The process number keeps test programs that run at the same time out of each other's folder.
    const std::filesystem::path folder =
        std::filesystem::temp_directory_path() / ("terrain" + std::to_string(getpid()));
    PrintLog log;
    std::shared_ptr<World> world = CreateWorld();
    std::shared_ptr<Scene> scene = CreateScene();
    std::shared_ptr<Terrain> terrain = CreateTerrain(world, 128, 64);
};

TEST_F(TerrainFile, AMapGivesTheSameGroundBack)
{
    terrain->SetScale(2, 4, 2);
    terrain->SetRotation(0, 30, 0);
    terrain->GetLayerMaterial(1)->SetRoughness(0.25f);
    ASSERT_TRUE(scene->Save(GetPath("land.map")));

    const auto other = CreateWorld();
    const auto loaded = LoadMap(other, GetPath("land.map"));
    ASSERT_TRUE(loaded && loaded->entities.size() == 1);
    const auto land = AsTerrain(loaded->entities[0]);
    // The second round checks the reload, which has to undo the tile shown at the end of the
    // first.
    for (int round = 0; round < 2; ++round)
    {
        EXPECT_EQ(land->kids.size(), 2u);
        // The vertical scale of 4 comes back as 1 because it went into the heights. The pick below
        // proves that the ground is still as high in the world.
        EXPECT_EQ(land->scale, Vec3(2, 1, 2));
        const Vec3 above(-40, 100, 20), below(-40, -100, 20);
        const PickInfo pick = other->Pick(above, below);
        ASSERT_EQ(pick.entity, land);
        EXPECT_NEAR(pick.position.y, world->Pick(above, below).position.y, 1e-3f);

        ASSERT_EQ(land->CountLayers(), 3);
        EXPECT_EQ(land->GetLayerMaterial(1)->GetRoughness(), 0.25f);
        EXPECT_EQ(land->GetLayerMaterial(2), terrain->GetLayerMaterial(2));
        for (int layer = 0; layer < 3; ++layer)
            EXPECT_EQ(land->GetLayerWeight(layer, 5, 5), terrain->GetLayerWeight(layer, 5, 5));
        EXPECT_EQ(land->GetLayerScale(2), 50);
        EXPECT_EQ(land->GetLayerTextureMapping(2), TERRAINMAPPING_VERTICAL);
        EXPECT_TRUE(std::isnan(land->GetLayerHeightConstraints(2).x) && land->GetLayerHeightConstraints(2).y == 10);

        EXPECT_TRUE(land->tiles[1]->hidden);
        land->SetTileHidden(70, 5, false);
        EXPECT_FALSE(land->tiles[1]->hidden);
        ASSERT_TRUE(loaded->Reload(GetPath("land.map")));
    }
}

TEST_F(TerrainFile, KidsKeepTheirPlacesWhenTheVerticalScaleIsBaked)
{
    terrain->SetScale(2, 4, 2);
    const auto hut = CreatePivot(world), lamp = CreatePivot(world);
    hut->SetPosition(10, 24, -6);
    hut->SetRotation(0, 30, 0);
    lamp->SetPosition(11, 27, -6);
    lamp->SetMass(1);
    lamp->SetParent(hut);
    hut->SetParent(terrain);
    ASSERT_TRUE(scene->Save(GetPath("land.map")));

    const auto loaded = LoadMap(world, GetPath("land.map"));
    const auto land = loaded->entities.at(0);
    const auto guest = CreatePivot(world); // no file knows of it
    guest->SetPosition(0, 5, 0);
    guest->SetParent(land);
    // Round 0 follows the load, round 1 a plain reload and round 2 a reload after the hut was made
    // static.
    for (int round = 0; round < 3; ++round)
    {
        // Kids 0 and 1 are the ground's own two blocks, so the saved hut comes third. It is looked
        // up in each round rather than kept across a reload.
        const auto loadedhut = land->kids.at(2);
        EXPECT_LT(loadedhut->GetPosition(true).DistanceToPoint(hut->GetPosition(true)), 1e-3f) << round;
        EXPECT_LT(loadedhut->GetScale(true).DistanceToPoint(Vec3(1)), 1e-3f) << round;
        EXPECT_LT(loadedhut->kids.at(0)->GetPosition(true).DistanceToPoint(lamp->GetPosition(true)), 1e-3f) << round;
        EXPECT_EQ(guest->GetPosition(true), Vec3(0, 5, 0));
        if (round == 1) loadedhut->Staticize();
        ASSERT_TRUE(loaded->Reload(GetPath("land.map")));
    }
}

TEST_F(TerrainFile, AReloadBringsBackOneGroundUnderEachScale)
{
    const auto tall = CreateTerrain(world, 64), meadow = CreateTerrain(world, 64);
    for (const auto& land : { tall, meadow }) land->SetHeight(9, 9, 5);
    // The meadow and its instance share one ground, so the same height of 5 has to serve two
    // scales.
    const auto instance = AsTerrain(meadow->Instantiate());
    tall->SetScale(1, 20, 1);
    tall->Staticize();
    instance->SetScale(1, 3, 1);
    for (const auto& land : { tall, meadow, instance }) scene->AddEntity(land);
    ASSERT_TRUE(scene->Save(GetPath("land.map")));

    // The first holes, and the first paint.
    meadow->SetTileHidden(3, 3, true);
    meadow->SetLayerWeight(meadow->AddLayer(CreateMaterial()), 3, 3, 1);
    instance->SetScale(2, 1, 2);
    world->Update();
    ASSERT_TRUE(scene->Reload(GetPath("land.map")));
    world->Update();
    // The map was saved before there was a hole or paint, so the reload has to drop both maps, not
    // just empty them.
    EXPECT_FALSE(meadow->GetTileHidden(3, 3) || meadow->GetGround().materialmap || meadow->GetGround().weightmap);
    EXPECT_EQ(meadow->CountLayers(), 0);
    // Elevation is height times vertical scale: 5 * 20 = 100, 5 * 1 = 5 and 5 * 3 = 15. The last
    // one also shows that the instance's scale of 1, set after saving, is gone again.
    for (const auto& [land, height] : { std::pair(tall, 100), { meadow, 5 }, { instance, 15 } })
    {
        EXPECT_EQ(land->GetHeight(9, 9), 5) << height;
        EXPECT_EQ(land->GetElevation(9, 9), height);
    }
}

TEST_F(TerrainFile, APrefabMayBeATerrain)
{
    ASSERT_TRUE(terrain->SaveAsScene(GetPath("land.pfb")));
    const auto placed = CreateScene();
    const auto instance = LoadPrefab(world, GetPath("land.pfb"));
    ASSERT_TRUE(instance);
    instance->SetPosition(0, 7, 0);
    instance->SetScale(1, 2, 1);
    placed->AddEntity(instance);
    ASSERT_TRUE(placed->Save(GetPath("level.map")));
    // Heights alone take 128 * 64 * 2 = 16384 bytes at two bytes each, so a map below this limit
    // has no raw copy of the ground.
    EXPECT_LT(std::filesystem::file_size(folder / "level.map"), 10000u);

    const auto loaded = LoadMap(CreateWorld(), GetPath("level.map"));
    ASSERT_TRUE(loaded && loaded->entities.size() == 1 && loaded->Reload(GetPath("level.map")));
    const auto land = AsTerrain(loaded->entities[0]);
    ASSERT_TRUE(land);
    EXPECT_EQ(land->matrix, instance->matrix);
    EXPECT_EQ(land->GetElevation(9, 9), 2 * terrain->GetElevation(9, 9));
    EXPECT_EQ(land->GetLayerWeight(2, 5, 5), terrain->GetLayerWeight(2, 5, 5));
}

TEST_F(TerrainFile, AMaterialIsFoundInItsPackage)
{
    const auto written = CreatePackage(GetPath("land.zip"));
    written->AddFile(u"moss.mat", LoadBuffer(GetPath("grass.mat")));
    ASSERT_TRUE(written->Close());
    terrain->AddLayer(LoadMaterial(LoadPackage(GetPath("land.zip"))->ReadFile(u"moss.mat")));
    ASSERT_TRUE(scene->Save(GetPath("land.map")));
    // This pointer would keep the layers' materials alive, and the package with them, when the
    // scene is dropped. The map then has to lead back to the package by itself.
    terrain = nullptr;
    for (int round = 0; round < 2; ++round)
    {
        scene = nullptr; // with the package
        scene = LoadMap(world, GetPath("land.map"));
        ASSERT_TRUE(scene);
        EXPECT_EQ(AsTerrain(scene->entities.at(0))->CountLayers(), 4);
        ASSERT_TRUE(scene->Save(GetPath("land.map")));
    }
}

TEST_F(TerrainFile, DamageIsSkippedOrReportedOnce)
{
    json saved;
    const auto stream = CreateBufferStream();
    // One good save feeds all cases: each patches a single value in its own copy of the JSON and
    // reads the same stream.
    ASSERT_TRUE(terrain->Save(saved, stream, scene, 0, nullptr));
    const json grass = saved["terrain"]["layers"][0];

    // Keys are JSON pointers into the terrain's object; after the value come the result of the
    // load, the number of errors and the layers left. A heightmap of 128 * 64 * 2 + 1 bytes is one
    // byte too long and fails, while a short one of 101 loads in silence. Of 300 layers 255 stay,
    // with one error for the whole surplus.
    const struct
    {
        const char* key;
        json value;
        bool loads;
        size_t errors;
        int layers;
    } cases[] = {
        { "/heightmap/datasize", 128 * 64 * 2 + 1, false, 1, 0 },
        { "/heightmap/datasize", 101, true, 0, 3 },
        { "/heightmap/position", -1, false, 1, 0 },
        { "/heightmap/position", 128 * 64 * 6 + 1, true, 0, 3 }, // heights of any bits
        { "/alphamap/position", 1e300, false, 1, 0 },
        { "/visibilitymap/position", stream->GetSize() - 5, false, 1, 0 },
        { "/materialmap/position", 0, true, 0, 3 }, // layers that do not exist
        { "/materialmap", "none", true, 0, 3 },
        { "/alphamap/datasize", nullptr, true, 0, 3 },
        { "/layers/0/slopeconstraints/1", "steep", true, 0, 3 },
        { "/layers/0/mapping", 1e30, true, 0, 3 },
        { "/layers/0/material", 7, true, 0, 2 },
        { "/layers", json(300, grass), true, 1, 255 },
        { "/meshlayers", json::object(), true, 0, 3 },
        { "", 5, false, 0, 0 },
    };
    for (const auto& [key, value, loads, errors, layers] : cases)
    {
        SCOPED_TRACE(key);
        json object = saved;
        object["terrain"][json::json_pointer(key)] = value;
        const auto land = CreateTerrain(world, 128, 64);
        log.Clear();
        EXPECT_EQ(land->Load(object, stream, scene, 0, nullptr), loads);
        world->Update();
        EXPECT_EQ(log.GetErrors().size(), errors);
        EXPECT_EQ(land->CountLayers(), layers);
        // Heights read from an odd offset are arbitrary bits, yet the bounds must stay finite.
        EXPECT_TRUE(IsFinite(land->bounds.size));
        if (layers != 2) continue;
        // Once the first layer is dropped, the others move down by one and take their weights
        // along: old layer 1 answers as 0, old layer 2 as 1.
        for (const int layer : { 0, 1 })
            EXPECT_EQ(land->GetLayerWeight(layer, 5, 5), terrain->GetLayerWeight(layer + 1, 5, 5));
        // Point 9, 9 had only the dropped layer, whose weight must not pass to the one that took
        // its number.
        EXPECT_EQ(land->GetLayerWeight(0, 9, 9), 0);
    }
}

TEST_F(TerrainFile, PaintComesFromImagesOfTheRightSizeAndFormat)
{
    const auto write = [&](const char* name, int width, TextureFormat format, uint32_t texel)
    {
        const auto image = CreatePixmap(width, 64, format);
        std::ranges::fill(GetTexels<uint32_t>(*image), texel);
        EXPECT_TRUE(image->Save(GetPath(name)));
        return GetPath(name);
    };
    const WString weights = write("weights.dds", 128, TEXTURE_RGBA, Rgba(51, 204, 0, 0));
    // The two images belong together channel by channel: 51 of 255 for layer 2 and 204 for layer
    // 1.
    const WString numbers = write("numbers.dds", 128, TEXTURE_RGBA8_UINT, Rgba(2, 1, 0, 0));
    EXPECT_FALSE(terrain->LoadAlphamap(write("small.dds", 64, TEXTURE_RGBA, 0)));
    EXPECT_FALSE(terrain->LoadMaterialmap(weights));
    ASSERT_TRUE(terrain->LoadAlphamap(weights) && terrain->LoadMaterialmap(numbers));
    terrain->RemoveLastLayer();
    world->Update();
    EXPECT_EQ(terrain->GetLayers(9, 9), (std::vector{ 2, 1 }));
    EXPECT_EQ(GetTexels<LayerTexel>(*terrain->GetGround().weightmap)[0], (LayerTexel{ 204, 51, 0, 0 }));
}

}
