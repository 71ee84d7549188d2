/*
 * Saves navigation tiles to bytes, loads them into another mesh and checks the paths there. Save
 * and Load go through a memory stream; Transfer carries all 16 tiles from one Yard to another and
 * ends with FinishLoad. The tests vary what the loading world holds, which decides whether a
 * loaded tile may stay or has to be rebuilt. The last one feeds a single tile damaged bytes.
 */
#include "Tests/Navigation/Yard.h"

#include "Files/Buffer.h"
#include "Files/Stream.h"
#include "World/Scenes/Scene.h"

#include <unistd.h>

using namespace Corvane;
using Navigation::NavTile;

namespace
{

std::string Save(const NavTile& tile)
{
    const auto stream = CreateBufferStream();
    tile.Save(stream);
    return { stream->data->Data(), stream->data->GetSize() };
}

bool Load(NavTile& tile, const std::string& bytes)
{
    const auto stream = CreateBufferStream();
    stream->Write(bytes.data(), bytes.size());
    // Writing leaves the stream at its end, so it goes back to the start before reading.
    stream->Seek(0);
    return tile.Load(stream);
}

/// What a map does.
void Transfer(const NavMesh& source, NavMesh& target)
{
    for (int x = 0; x < 4; x++)
        for (int y = 0; y < 4; y++) EXPECT_TRUE(Load(*target.GetTile(x, y), Save(*source.GetTile(x, y))));
    target.FinishLoad();
}

}

TEST(NavTile, ComesBackAsItWasSaved)
{
    for (const bool debugging : { false, true })
    {
        Yard built, loaded;
        built.AddWall();
        built.navmesh->SetDebugging(debugging);
        built.navmesh->Build();
        Transfer(*built.navmesh, *loaded.navmesh);
        EXPECT_EQ(Save(*loaded.navmesh->GetTile(2, 1)), Save(*built.navmesh->GetTile(2, 1)));
        // The loading yard has only its floor, so a rebuild would drop the wall and the path would
        // no longer bend through the gap.
        loaded.Settle();
        EXPECT_EQ(loaded.Path(), built.Path()) << "there is no wall here, so nothing may be rebuilt";

        loaded.navmesh->SetDebugging(true);
        EXPECT_EQ(loaded.navmesh->GetTile(2, 1)->GetDebugModel()->CountMeshes(), 2);
    }
}

TEST(NavTile, SavedBeforeItsRebuildServesAndIsRebuilt)
{
    for (const bool started : { false, true })
    {
        Yard built, loaded;
        built.AddWall();
        loaded.AddWall();
        built.navmesh->Build();
        // The crates come after the build, so the saved tile still has the gap open. The list also
        // keeps both crates alive until the pass ends.
        const auto crates = { built.MakeCrate(), loaded.MakeCrate() };
        if (started) built.world->Update();
        Transfer(*built.navmesh, *loaded.navmesh);
        EXPECT_FALSE(loaded.Path().empty());
        EXPECT_FALSE(loaded.IsOpenOnceSettled());
    }
}

TEST(NavTile, AMapKeepsThePaths)
{
    Yard yard({ 5, 0, 9 }, { 0, 40, 0 });
    yard.AddWall();
    // This box spans x from 4 to 8 and closes the gap; the corner at z = -14 stays reachable from
    // the south.
    yard.AddBox(Yard::GAP, { 4, 3, 1 });
    yard.navmesh->Build();
    const auto scene = CreateScene();
    for (const auto& box : yard.boxes) scene->AddEntity(box);
    scene->AddNavMesh(yard.navmesh);
    const std::string file = testing::TempDir() + "yard-" + std::to_string(getpid()) + ".map";
    ASSERT_TRUE(scene->Save(WString(file)));
    const Vec3 corner = yard.At({ 14, 0, -14 });
    const auto path = yard.navmesh->PlotPath(yard.At(Yard::SOUTH), corner);

    yard.world = CreateWorld();
    const auto loaded = LoadMap(yard.world, WString(file));
    std::remove(file.c_str());
    ASSERT_TRUE(loaded);
    // From here At uses the loaded mesh's matrix, while the corner was worked out with the old
    // one, so the lengths agree only if the mesh's placement came back too.
    yard.navmesh = loaded->navmeshes.at(0);
    yard.world->Update();
    EXPECT_FALSE(yard.navmesh->IsRebuilding());
    EXPECT_NEAR(Length(yard.navmesh->PlotPath(yard.At(Yard::SOUTH), corner)), Length(path), 1e-3f);
    EXPECT_TRUE(yard.Path().empty());
}

TEST(NavTile, ALoadedTileOpensWhenItsObstacleLeaves)
{
    Yard built, loaded;
    built.AddWall();
    loaded.AddWall();
    const auto crates = { built.MakeCrate(), loaded.MakeCrate() };
    built.navmesh->Build();
    Transfer(*built.navmesh, *loaded.navmesh);
    EXPECT_FALSE(loaded.IsOpenOnceSettled());
    // The second crate is the loaded yard's; lifting it by 100 frees the gap.
    crates.begin()[1]->Translate(0, 100, 0);
    EXPECT_TRUE(loaded.IsOpenOnceSettled());
}

TEST(NavTile, NoDamageGetsPastTheChecks)
{
    const auto world = CreateWorld();
    const auto navmesh = CreateNavMesh(world, 10, 2, 1);
    const auto floor = CreateBox(world, 16, 0.1f, 8), post = CreateBox(world, 1, 4, 1),
               step = CreateBox(world, 3, 0.8f, 8);
    post->SetPosition(-6, 0, -3);
    step->SetPosition(-3, 0, 0);
    navmesh->Build();
    NavTile& tile = *navmesh->GetTile(0, 0);
    const std::string plain = Save(tile);
    navmesh->SetDebugging(true);
    const std::string drawn = Save(tile);
    navmesh->SetDebugging(false);

    PrintLog log;
    const auto agent = CreateNavAgent(navmesh);
    const auto attempt = [&](const std::string& bytes)
    {
        log.Clear();
        const bool taken = Load(tile, bytes);
        // A refused tile logs exactly one error and ends up empty; an accepted one logs none.
        // Either way, paths, random points and an agent then use the mesh.
        EXPECT_EQ(log.GetErrors().size(), taken ? 0u : 1u);
        EXPECT_TRUE(taken || !tile.HasData());
        navmesh->PlotPath({ -7.9f, 0, 3.9f }, { 6, 0, -2 });
        navmesh->IntersectsPoint(navmesh->RandomPoint() + Vec3(1), 5, 5);
        agent->SetPosition(-7, 0, 0);
        agent->Navigate(6, 0, -2, 100, 0);
        for (int i = 0; i < 4; i++) navmesh->Update(0.5f);
        return taken;
    };

    for (size_t size = 0; size < drawn.size(); size++) EXPECT_FALSE(Load(tile, drawn.substr(0, size)));
    for (size_t offset = 0; offset < drawn.size(); offset++)
    {
        for (const int bits : { 0x01, 0x06, 0x40, 0xff })
        {
            std::string bytes = drawn;
            // Each mask is nonzero, so the byte always changes: 0x41 becomes 0x40, 0x47, 0x01 and
            // 0xbe.
            bytes[offset] ^= bits;
            // The debug shapes are the extra bytes at the front. They are tried only with the
            // whole byte inverted, and with debugging on.
            const bool shapes = offset < drawn.size() - plain.size();
            navmesh->SetDebugging(shapes && bits == 0xff);
            if (!shapes || bits == 0xff) attempt(bytes);
        }
    }
    EXPECT_FALSE(Load(*navmesh->GetTile(1, 0), plain)) << "another tile's";
    navmesh->Build();
    ASSERT_TRUE(attempt(plain));
    // The step begins at x = -3 - 1.5 = -4.5, so beyond -4 the agent has climbed onto it.
    EXPECT_GT(agent->GetPosition().x, -4);
}
