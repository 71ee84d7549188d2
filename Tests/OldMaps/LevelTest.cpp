/*
 * Writes an old binary map with its textures, materials and a tree model into a temporary folder,
 * loads it through Lua and judges it by physics and by the colours on the screen. The constructor
 * fills the folder and the destructor removes it. The test saves the scene as a new map, lets the
 * first scene go and expects the new map to show the same ground, now with trees.
 */
#include "Graphics/Materials/Material.h"
#include "Graphics/Materials/Texture.h"
#include "Models/Model.h"
#include "Terrain/MeshLayer.h"
#include "Terrain/Terrain.h"
#include "World/Scenes/Scene.h"
#include "Tests/OldMaps/OldMap.h"
#include "Tests/Support/Stage.h"

#include <cmath>
#include <filesystem>
#include <fstream>

namespace Corvane
{
namespace
{

using OldMap::Box;

/// A valley of grass between rocky slopes, in it a chequered floor and a wall.
class OldLevel : public Stage
{
protected:
    OldLevel() : Stage(480, 320)
    {
        std::filesystem::create_directories(folder);
        PutMaterial("grass", { 0.1f, 0.6f, 0.1f, 1 }, { 0.1f, 0.5f, 0.1f, 1 });
        PutMaterial("rock", { 0.5f, 0.5f, 0.5f, 1 }, { 0.4f, 0.4f, 0.4f, 1 });
        PutMaterial("tiles", { 0.9f, 0.1f, 0.1f, 1 }, { 0.9f, 0.6f, 0.1f, 1 });
        std::ofstream(folder + "pine.obj") << "v -.5 0 -.5\nv .5 0 -.5\nv 0 0 .5\nv 0 3 0\nf 1 4 2\nf 2 4 3\nf 3 4 1\n";

        const std::string tiles = folder + "tiles.mat";
        OldMap::Level level{ .resolution = 64, .spacing = { 1, 20, 1 } };
        level.entities = { Box({ 0, 1, 0 }, { 8, 1, 8 }, tiles),
                           { .kind = OldMap::SUN, .rotation = { 50, 40, 0 }, .intensity = 0.7f } };
        level.entities.push_back({ .kids = { Box({ 0, 3, 3.5f }, { 8, 3, 1 }, tiles) } });
        level.entities[2].kids[0].flags = 3; // the wall stays a brush
        // The pointers are taken after the last push_back, which could have moved the records.
        for (OldMap::Record* box : { &level.entities[0], &level.entities[2].kids[0] })
            for (OldMap::Face& face : box->faces) face.scale = Vec2(0.2f, 0.2f);
        // The height grows with the cube of the distance from the middle: 4 away gives 44, so the
        // ground under the floor is nearly flat, and the farthest corner gives 64877, still within
        // 16 bits.
        for (int i = 0; i < 64 * 64; i++)
            level.heights.push_back(uint16_t(std::pow(std::hypot(i % 64 - 32, i / 64 - 32), 3) * 0.7));
        level.layers[0].texture = folder + "grass.dds";
        level.layers[1] = { folder + "rock.dds", { 20, 90, 5 } };
        level.alphamaps[0].resize(64 * 64 * 4, 255);
        // The temporary stream closes at the end of the statement, so the file is complete before
        // a script loads it.
        std::ofstream(folder + "valley.map", std::ios::binary) << OldMap::Write(level);
        SetLuaGlobal("folder", folder);
        camera->SetPosition(0, 6, -11);
        camera->SetRotation(20, 0, 0);
    }

    ~OldLevel() override { std::filesystem::remove_all(folder); }

    void PutMaterial(const std::string& name, const Vec4& one, const Vec4& other) const
    {
        const auto image = CreatePixmap(64, 64);
        // Equal halves give the first colour, unequal ones the other: (10, 40) is below 32 in x
        // but not in y, so it gets the other.
        for (int i = 0; i < 64 * 64; i++)
            image->WritePixel(i % 64, i / 64, (i % 64 < 32) == (i / 64 < 32) ? one : other);
        // The image has to be on disk first, as the material takes its texture from that file.
        image->Save(WString(folder + name + ".dds"));
        const auto material = CreateMaterial();
        material->SetTexture(LoadTexture(WString(folder + name + ".dds")));
        material->Save(WString(folder + name + ".mat"));
    }

    void PlantForest(Terrain& terrain) const
    {
        const auto forest = terrain.AddMeshLayer(LoadModel(nullptr, WString(folder + "pine.obj")), 3);
        forest->SetSeed(1);
        forest->SetHeightConstraints(0.7f, 100);
        forest->Fill();
    }

    /// How many pixels have far more of this channel than of the two others.
    static int CountHue(const Picture& picture, int channel)
    {
        // The second tile colour still counts as red, 0.9 > 0.1 + 0.6 + 0.1, while grey rock
        // counts as nothing, 0.5 < 0.1 + 0.5 + 0.5.
        return picture.Count([&](Vec3 c) { return c[channel] > 0.1f + c[(channel + 1) % 3] + c[(channel + 2) % 3]; });
    }

    const std::string folder = (std::filesystem::temp_directory_path() / "OldLevel/").string();
};

TEST_F(OldLevel, IsDrawnCarriesABoxAndBecomesANewMap)
{
    ASSERT_TRUE(Script(R"(
        scene = LoadMap(world, folder .. "valley.map")
        box = CreateBox(world)
        box:SetPosition(0, 3, 0)
        box:SetMass(1))"));
    EXPECT_EQ(log.GetErrors().size(), 1u); // it is no JSON
    log.Clear();
    const auto box = GetLuaGlobal<std::shared_ptr<Entity>>("box");
    // The floor's top is at 1 + 0.5 = 1.5, and the middle of the box rests half a unit above it,
    // at 2.
    const auto sleeps = [&] { return std::abs(box->position.y - 2) < 0.03f && box->GetVelocity() == Vec3(); };
    for (int step = 0; step < 1000 && !sleeps(); ++step) world->Update();
    ASSERT_TRUE(sleeps());
    const auto hasground = [](const Picture& shot) { return CountHue(shot, 0) > 3000 && CountHue(shot, 1) > 10000; };
    ASSERT_TRUE(Shows(hasground));
    picture.Save("old-level");

    // The scene is fetched as a temporary, because a pointer kept here would keep the floor alive
    // below. The reference cast throws if the entity is no terrain.
    PlantForest(dynamic_cast<Terrain&>(*GetLuaGlobal<std::shared_ptr<Scene>>("scene")->entities.at(3)));
    // Clearing the name is not enough: Lua lets go of the scene only when it collects.
    ASSERT_TRUE(Script(R"(
        assert(scene:Save(folder .. "new.map"))
        scene = nil
        for i = 1, 5 do collectgarbage() end)"));
    EXPECT_TRUE(RunUntil([&] { return box->position.y < 0; })) << "the box has lost its floor";
    // Hidden, the box adds nothing to the colours counted from here on.
    box->SetHidden(true);
    ASSERT_TRUE(Shows([](const Picture& shot) { return CountHue(shot, 0) + CountHue(shot, 1) == 0; }));
    ASSERT_TRUE(Script(R"(scene = LoadMap(world, folder .. "new.map"))"));
    const auto iswhite = [](const Vec3& color) { return std::min({ color.x, color.y, color.z }) > 0.7f; };
    EXPECT_TRUE(Shows([&](const Picture& shot) { return hasground(shot) && shot.Count(iswhite) > 800; }));
    picture.Save("old-level-converted");
}

}
}
