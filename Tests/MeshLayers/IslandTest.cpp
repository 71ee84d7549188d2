/*
 * Saves a complete terrain to a map, loads it into the same world and reloads it after damage,
 * comparing rendered pictures each time. The fixture builds the terrain from files in a temporary
 * folder; Paint adds its materials and Plant its trees. At the end picks and falling players test
 * whether ground and hole still behave as they look.
 */
#include "Entities/Lights/DirectionalLight.h"
#include "Entities/Pivot.h"
#include "Tests/MeshLayers/Forest.h"
#include "Tests/Renderer/Props.h"
#include "World/Scenes/Scene.h"

#include <cmath>
#include <filesystem>
#include <fstream>
#include <functional>

#include <unistd.h>

using namespace Corvane;

namespace
{

/// A hill that is painted, holed, planted, moved, turned and scaled, all from files, so that a map can hold it.
class Island : public Stage
{
protected:
    Island() : Stage(640, 400)
    {
        std::filesystem::create_directories(folder);
        // A pyramid of four side faces with its tip 6 units up and no face underneath.
        std::ofstream(folder / "pine.obj") << "v 0 6 0\nv -1 0 -1\nv 1 0 -1\nv 1 0 1\nv -1 0 1\n"
                                              "f 1 3 2\nf 1 4 3\nf 1 5 4\nf 1 2 5\n";
        SITES[1].Take(*terrain);
        // Replaces the scale that the site has just set. It must come before Plant, whose grid is
        // measured from it: 128 * 1.5 / 9 gives 21 cells along x.
        terrain->SetScale(1.5f, 2, 1.25f);
        terrain->SetShadows(true);
        for (int n = 0; n < 128 * 128; ++n)
        {
            const Vec2 way(n % 128 - 64, n / 128 - 64);
            terrain->SetHeight(n % 128, n / 128, 14 * std::exp(-way.Dot(way) / 300) + std::sin(way.x / 7));
        }
        // Hides 6 by 6 tiles, x 73 to 78 and y 41 to 46, enough for a player to fall through.
        for (int n = 0; n < 36; ++n) terrain->SetTileHidden(HOLE.x - 3 + n % 6, HOLE.y - 3 + n / 6, true);
        Paint();
        Plant();
    }

    ~Island() override { std::filesystem::remove_all(folder); }

    WString GetPath(const std::string& name) const { return WString((folder / name).string()); }

    void Paint()
    {
        for (const Vec3& color : { Vec3(0.2f, 0.4f, 0.1f), Vec3(0.3f, 0.25f, 0.2f), Vec3(0.9f) })
        {
            // Named by the number of layers so far, so it has to be read before AddLayer raises
            // it.
            const WString path = GetPath(std::to_string(terrain->CountLayers()) + ".mat");
            const auto material = CreateMaterial();
            material->SetColor(color.x, color.y, color.z);
            material->Save(path);
            terrain->AddLayer(LoadMaterial(path));
        }
        terrain->SetLayerSlopeConstraints(1, 30, 90, 10);
        terrain->SetLayerHeightConstraints(2, 22, NAN, 4);
        // Layer 0 has no limits and goes first, as the ground for the other two.
        for (const int layer : { 0, 1, 2 }) terrain->Fill(layer);
    }

    void Plant()
    {
        const auto forest = terrain->AddMeshLayer(LoadModel(nullptr, GetPath("pine.obj")), 9);
        forest->SetSeed(1);
        forest->SetShadows(0, true);
        forest->SetViewDistance(300, 0);
        forest->SetSlopeConstraints(0, 20);
        forest->Fill();
    }

    Vec3 GetSurface(const iVec2& point) const
    {
        // The terrain's origin is its middle, so half of 128 is taken off: HOLE lies at x 12, z
        // -20 before the matrix is applied.
        return terrain->matrix * Vec3(point.x - 64, terrain->GetHeight(point), point.y - 64);
    }

    static inline const iVec2 HOLE{ 76, 44 }, MEADOW{ 97, 30 };

    // The process id keeps test runs at the same time out of each other's folders.
    const std::filesystem::path folder = std::filesystem::temp_directory_path() / ("island" + std::to_string(getpid()));
    std::shared_ptr<Terrain> terrain = CreateTerrain(world, 128);
};

}

TEST_F(Island, LooksAndBearsTheSameAfterALoadAndAReload)
{
    const auto sun = CreateDirectionalLight(world);
    sun->SetRotation(35, 70, 0);
    const Vec3 sky(0.5f, 0.7f, 0.9f), ambient = world->GetAmbientLight();
    camera->SetClearColor(sky.x, sky.y, sky.z);
    camera->SetPosition(30, 45, -85);
    camera->SetRotation(30, 0, 0);
    ASSERT_TRUE(Shows([&](const Picture&) { return picture.At(320, 390).z < 0.5f; }));
    const Picture original = picture;
    original.Save("island");

    auto scene = CreateScene();
    scene->AddEntity(terrain);
    ASSERT_TRUE(scene->Save(GetPath("island.map")));
    // Scene and fixture both hold the terrain, so both must let go before only sky is left.
    scene = nullptr;
    terrain = nullptr;
    ASSERT_TRUE(ShowsColor(320, 390, sky));

    // Up to 49 of the 256000 pixels may differ.
    const auto same = [&](const Picture&) { return CountDifferences(picture, original) < 50; };
    scene = LoadMap(world, GetPath("island.map"));
    // The original was taken in this light, so it is set again to leave the terrain as the only
    // possible difference.
    world->SetAmbientLight(ambient);
    ASSERT_TRUE(scene && Shows(same));
    terrain = std::dynamic_pointer_cast<Terrain>(scene->entities.at(0));
    terrain->meshlayers.at(0)->Clear();
    terrain->Fill(0);
    terrain->SetTileHidden(HOLE.x, HOLE.y, false);
    // Proves that the damage can be seen; otherwise the check after the reload could pass without
    // anything being restored.
    ASSERT_TRUE(Shows(std::not_fn(same)));
    ASSERT_TRUE(scene->Reload(GetPath("island.map")) && Shows(same));
    // A reload that added to the old layers instead of replacing them would leave two.
    EXPECT_EQ(terrain->meshlayers.size(), 1u);

    for (const iVec2& point : { HOLE, MEADOW })
    {
        const Vec3 surface = GetSurface(point);
        EXPECT_EQ(world->Pick(surface + Vec3(0, 0.5f, 0), surface - Vec3(0, 9, 0)).success, point == MEADOW);
        const auto player = CreatePivot(world);
        player->SetPhysicsMode(PHYSICS_PLAYER);
        player->SetCollisionType(COLLISION_PLAYER);
        player->SetMass(70);
        player->SetPosition(surface + Vec3(0, 1, 0));
        for (int step = 0; step < 90; ++step) world->Update();
        // Ninety updates after a drop from 1 unit up, the player must rest on the meadow but have
        // left the surface level at the hole.
        EXPECT_EQ(std::abs(player->GetPosition().y - surface.y) < 0.2f, point == MEADOW);
    }
}
