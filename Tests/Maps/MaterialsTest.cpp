/*
 * Checks that materials and textures keep their looks, their identity and their sharing through
 * saves and reloads. Start() dresses eight things at random, Change() and Paste() disturb them,
 * and Save() notes what the scene looks like, which Reload() needs for its comparison. Describe()
 * turns things into JSON that shows who shares what. The smaller tests at the end cover textures
 * that no file can hold, materials that outlive their scene, and maps without usable uuids.
 */
#include "Tests/Maps/MapTest.h"

#include "Brushes/Brush.h"
#include "Entities/Lights/Decal.h"
#include "Entities/Sprites/ParticleEmitter.h"
#include "Entities/Sprites/Sprite.h"
#include "Graphics/Materials/Material.h"
#include "Graphics/Materials/Texture.h"
#include "Graphics/Pixmap.h"
#include "Terrain/Terrain.h"

#include <random>

using namespace Corvane;

namespace
{

using Things = std::vector<std::shared_ptr<Entity>>;

/// What somebody sees of a texture; null for a screen that a load cannot fill.
json Describe(const Texture& texture, bool withscreens)
{
    // Pixels come before the path, so a file's texture with pixels in memory is judged by its
    // color. A screen has neither and is known by its address alone, which means nothing in a
    // separately loaded map.
    if (!texture.mipchain.empty()) return texture.mipchain[0]->ReadPixel(0, 0);
    if (!texture.path.empty()) return std::string(texture.path.ToUtf8());
    return withscreens ? json(reinterpret_cast<uintptr_t>(&texture)) : json();
}

/// Materials and textures that are the same have the same number: that of the thing which has them first.
json Describe(const Things& things, bool withscreens = true)
{
    // Maps a material or texture to the position, counted from 1, of the first thing that has it.
    // If things 1 and 3 share a material, both get number 1; 0 marks a slot without a texture to
    // describe.
    std::map<const Object*, size_t> owners;
    json portraits = json::array();
    for (const auto& thing : things)
    {
        // Stays null for a thing without a material, so that positions in the array still match
        // those in `things`.
        json& portrait = portraits.emplace_back();
        const auto material = thing->GetMaterial();
        if (!material) continue;
        // Red is enough to compare, as it is the only part of the color that the random steps
        // vary.
        portrait = { owners.try_emplace(material.get(), portraits.size()).first->second, material->GetColor().x };
        for (int slot = 0; slot < 2; slot++)
        {
            const auto texture = material->GetTexture(slot);
            json looks = texture ? Describe(*texture, withscreens) : json();
            const size_t owner =
                looks.is_null() ? 0 : owners.try_emplace(texture.get(), portraits.size()).first->second;
            portrait.push_back({ owner, looks });
        }
    }
    return portraits;
}

// The state of the scene at the moment of a save. The materials are weak so that this record does
// not itself keep them alive; Reload() has to tell living ones from lost ones.
struct SavedMap
{
    json portraits, withoutscreens;
    size_t size = 0;
    std::vector<std::weak_ptr<Material>> materials;
};

class SavedMaterials : public MapTest
{
protected:
    SavedMaterials()
    {
        CreatePixmap(4, 4)->Save(u"stone.dds");
        // Made without pixels or a path, these are the screens that no file can restore.
        for (auto& screen : screens) screen = CreateTexture(TEXTURE_2D, 8, 8);
    }

    int Throw(int sides) { return static_cast<int>(dice() % sides); }

    std::shared_ptr<Texture> PickTexture()
    {
        const auto pixmap = CreatePixmap(4, 4);
        pixmap->Fill(Vec4(Throw(99) / 99.0f, 0, 0, 1));
        // A 4, or a 3 that hits a thing without a material, ends in null.
        switch (Throw(5))
        {
        case 0: return LoadTexture(u"stone.dds");
        case 1: return CreateTexture(TEXTURE_2D, 4, 4, TEXTURE_RGBA, { pixmap });
        case 2: return screens[Throw(3)];
        case 3:
            if (const auto other = PickThing()->GetMaterial()) return other->GetTexture(Throw(2));
        }
        return nullptr;
    }

    std::shared_ptr<Entity> PickThing()
    {
        // Three times in four this is one of the scene's things, else a pasted copy; before the
        // first paste the latter falls back to the first thing.
        const Things& from = Throw(4) ? things : copies;
        return from.empty() ? things[0] : from[Throw(static_cast<int>(from.size()))];
    }

    std::shared_ptr<Material> MakeMaterial()
    {
        const auto material = CreateMaterial();
        material->SetColor(Throw(99) / 99.0f, 0, 0, 1);
        for (const int slot : { 0, 1 }) material->SetTexture(PickTexture(), slot);
        return material;
    }

    void Start(int seed)
    {
        dice.seed(seed);
        copies.clear();
        held.clear();
        maps.clear();
        own.clear();
        // The terrain has to be last: Paste() draws from the first seven and so leaves it out. The
        // list must be filled before materials are handed out, as PickThing() reads it.
        things = { CreateBox(world),          CreateBox(world),        CreateBoxBrush(world),
                   CreateSprite(world, 1, 1), CreateDecal(world),      CreateParticleEmitter(world, 3),
                   CreateBoxBrush(world),     CreateTerrain(world, 64) };
        scene = CreateScene();
        for (const auto& thing : things) scene->AddEntity(thing);
        for (const auto& thing : things) thing->SetMaterial(Throw(3) ? MakeMaterial() : PickThing()->GetMaterial());
    }

    /// Swaps, shares and changes materials and textures, and loses some.
    void Change()
    {
        const auto thing = PickThing(), other = PickThing();
        const auto material = thing->GetMaterial();
        const int what = Throw(7);
        if (what == 0) thing->SetMaterial(MakeMaterial());
        if (what == 1 || what == 2) thing->SetMaterial(other->GetMaterial());
        if (what == 3) thing->SetMaterial(nullptr);
        if (what == 4 && material) material->SetColor(Throw(99) / 99.0f, 0, 0, 1);
        if (what == 5 && material) material->SetTexture(PickTexture(), Throw(2));
        if (what == 6 && material) held.push_back(material);
    }

    /// By a map, as editors do it. The copy gets into no file that is read again.
    void Paste()
    {
        const auto thing = things[Throw(7)]; // but the terrain
        const json before = Describe({ thing }, false);
        ASSERT_TRUE(MakeScene({ thing })->Save(u"clip.map"));
        const auto copy = LoadMap(world, u"clip.map")->entities.at(0);
        EXPECT_EQ(Describe({ copy }, false), before);
        // The pasted copy must look the same but have a material object of its own.
        EXPECT_TRUE(!copy->GetMaterial() || copy->GetMaterial() != thing->GetMaterial());
        copies.push_back(copy);
    }

    void Save(const std::string& file)
    {
        ASSERT_TRUE(scene->Save(WString(file)));
        SavedMap& map = maps[file] = { Describe(things), Describe(things, false), Get(file).size(), {} };
        for (const auto& thing : things) map.materials.push_back(thing->GetMaterial());
        NoteMaterials();
    }

    void NoteMaterials()
    {
        // Weak pointers ordered by owner can still be compared when the material is gone. A thing
        // without a material adds an empty one.
        for (const auto& thing : things) own.insert(thing->GetMaterial());
    }

    void Reload(const std::string& file)
    {
        const SavedMap& map = maps.at(file);
        Things strangers;
        // Picks the copies whose material the scene did not have at any save or reload since
        // Start(). A reload may change shared materials, but must leave these as they are.
        for (const auto& copy : copies)
            if (!own.contains(copy->GetMaterial())) strangers.push_back(copy);
        const json before = Describe(strangers);
        ASSERT_TRUE(scene->Reload(WString(file)));
        EXPECT_EQ(Describe(things), map.portraits);
        EXPECT_EQ(Describe(strangers), before);
        for (size_t i = 0; i < things.size(); i++)
        {
            // A material that is still alive must be given back as the same object, not as an
            // equal new one; only a lost one may be replaced.
            const auto material = map.materials[i].lock();
            EXPECT_TRUE(!material || things[i]->GetMaterial() == material) << i;
        }
        NoteMaterials();
        // Saving what was just loaded must give a file of the same size; a texture lost or written
        // twice on the way would show here.
        ASSERT_TRUE(scene->Save(u"again.map"));
        EXPECT_EQ(Get("again.map").size(), map.size);
        EXPECT_EQ(Describe(LoadMap(CreateWorld(), WString(file))->entities, false), map.withoutscreens);
    }

    std::mt19937 dice;
    std::array<std::shared_ptr<Texture>, 3> screens;
    std::shared_ptr<Scene> scene;
    Things things, copies;
    std::vector<std::shared_ptr<Material>> held; // by a script
    std::map<std::string, SavedMap> maps;
    std::set<std::weak_ptr<Material>, std::owner_less<>> own; // the scene's files have held them
};

}

TEST_F(SavedMaterials, ComeBackAsTheyWereSaved)
{
    const char* const given = std::getenv("CORVANE_SEEDS");
    for (int seed = 0; seed < (given ? std::atoi(given) : 40); seed++)
    {
        SCOPED_TRACE(seed);
        Start(seed);
        // Both files must be saved before the first step, as Reload() looks up its record with
        // at(), which throws for an unknown name.
        Save("a.map");
        Save("b.map");
        for (int step = 0; step < 40 && !HasFailure(); step++)
        {
            SCOPED_TRACE(step);
            // Of twelve outcomes one saves, one reloads, one pastes and nine change something.
            const int what = Throw(12);
            const std::string file = Throw(2) ? "a.map" : "b.map";
            if (what == 0) Save(file);
            if (what == 1) Reload(file);
            if (what == 2) Paste();
            if (what > 2) Change();
        }
        if (HasFailure()) break;
    }
}

TEST_F(SavedMaterials, GetBackWhatNoFileHolds)
{
    const auto monitor = CreateBox(world);
    const auto saved = MakeScene({ monitor });
    const auto show = [&](const std::shared_ptr<Texture>& texture)
    {
        monitor->SetMaterial(CreateMaterial());
        monitor->GetMaterial()->SetTexture(texture);
    };
    screens[0]->SetPixels(CreatePixmap(8, 8));
    // exchange() empties the member, so after this call the material is the screen's only owner.
    show(std::exchange(screens[0], nullptr)); // nobody else holds it
    const std::weak_ptr<Texture> screen = monitor->GetMaterial()->GetTexture();
    ASSERT_TRUE(saved->Save(u"a.map"));
    monitor->SetMaterial(nullptr);
    // The screen survives the loss of its material because of the last save; the next save, made
    // without it, has to let it go.
    ASSERT_TRUE(saved->Reload(u"a.map"));
    ASSERT_TRUE(monitor->GetMaterial());
    EXPECT_TRUE(screen.lock() && monitor->GetMaterial()->GetTexture() == screen.lock());

    monitor->SetMaterial(nullptr);
    ASSERT_TRUE(saved->Save(u"b.map"));
    EXPECT_TRUE(screen.expired());
    show(screens[1]); // as in another run of the script
    // The file cannot fill the slot and the first screen is gone, so the screen that the monitor
    // shows now has to stay.
    ASSERT_TRUE(saved->Reload(u"a.map"));
    EXPECT_EQ(monitor->GetMaterial()->GetTexture(), screens[1]);

    const auto loaded = LoadMap(world, u"a.map");
    const auto material = loaded->entities.at(0)->GetMaterial();
    EXPECT_FALSE(material->GetTexture());
    material->SetTexture(screens[1]);
    loaded->entities[0]->SetMaterial(nullptr);
    ASSERT_TRUE(loaded->Reload(u"a.map"));
    EXPECT_EQ(loaded->entities[0]->GetMaterial(), material);
    EXPECT_EQ(material->GetTexture(), screens[1]);
}

TEST_F(SavedMaterials, StayThoseOfWhatALoadGivesBack)
{
    const auto player = CreatePivot(world);
    const auto glow = CreateMaterial(); // a script holds it
    auto level = MakeScene({ CreateBox(world), CreateBox(world) });
    for (const auto& box : level->entities) box->SetMaterial(glow);
    ASSERT_TRUE(level->Save(u"a.map"));
    const auto loadanew = [&](std::shared_ptr<Scene>& map)
    {
        map->entities.at(0)->SetParent(player);
        glow->SetColor(1, 0, 0, 1);
        // Cleared first, as otherwise the old scene would still live while LoadMap() runs and be
        // released only by the assignment.
        map = nullptr;
        map = LoadMap(world, u"a.map");
    };
    loadanew(level);
    for (const auto& box : level->entities) EXPECT_EQ(box->GetMaterial(), glow);
    EXPECT_EQ(glow->GetColor(), Vec4(1));

    auto twin = LoadMap(world, u"a.map");
    loadanew(twin);
    // Loaded while the first level wore `glow`, the twin has materials of its own; loading it anew
    // gives white and leaves the red glow alone.
    for (const auto& box : twin->entities) EXPECT_EQ(box->GetMaterial()->GetColor(), Vec4(1));
    EXPECT_EQ(glow->GetColor(), Vec4(1, 0, 0, 1)) << "the first level wears it";
}

TEST_F(SavedMaterials, ShareATextureInMaps)
{
    const auto pixmap = CreatePixmap(64, 64);
    const auto texture = CreateTexture(TEXTURE_2D, 64, 64, TEXTURE_RGBA, { pixmap });
    const auto boxes = CreateScene();
    for (int i = 0; i < 10; i++)
    {
        boxes->AddEntity(CreateBox(world));
        boxes->entities[i]->SetMaterial(CreateMaterial());
        boxes->entities[i]->GetMaterial()->SetTexture(texture);
    }
    ASSERT_TRUE(boxes->Save(u"a.map"));
    const size_t size = Split("a.map").second.size(), one = pixmap->pixels->GetSize();
    EXPECT_GT(size, one);
    // Ten textures written apart would take ten times `one`.
    EXPECT_LT(size, 2 * one);
    const auto loaded = LoadMap(world, u"a.map");
    std::set<std::shared_ptr<Texture>> textures;
    for (const auto& box : loaded->entities) textures.insert(box->GetMaterial()->GetTexture());
    EXPECT_EQ(textures.size(), 1u);
    EXPECT_FALSE(textures.contains(texture));
}

/// Older versions gave textures no uuids, and pasted materials the same ones; other programs write none at all.
TEST_F(SavedMaterials, ComeBackFromOlderMaps)
{
    for (const char* uuid : { "", "d5e6b2a0-0000-4000-8000-000000000000" })
    {
        SCOPED_TRACE(uuid);
        Start(1);
        ASSERT_TRUE(scene->Save(u"new.map"));
        auto [document, block] = Split("new.map");
        for (json& material : document["scene"]["materials"])
        {
            material["uuid"] = uuid;
            for (const char* key : { "textureuuid0", "textureuuid1" }) material.erase(key);
        }
        // The block starts with its zero byte, so the two parts joined make up a file of the same
        // layout again.
        Put("old.map", document.dump() + block);
        const auto old = LoadMap(world, u"old.map");
        ASSERT_TRUE(old);
        std::vector<std::shared_ptr<Material>> materials;
        std::vector<std::shared_ptr<Texture>> textures;
        for (const auto& thing : old->entities)
        {
            materials.push_back(thing->GetMaterial());
            textures.push_back(materials.back() ? materials.back()->GetTexture() : nullptr);
        }
        const json before = Describe(old->entities);
        EXPECT_EQ(before.size(), things.size());
        // Mixes up who wears what while `materials` keeps the originals alive, so that the reload
        // has to give things their former objects back without help from the uuids.
        for (const auto& thing : old->entities) thing->SetMaterial(materials[0]);
        if (materials[0]) materials[0]->SetColor(0, 1, 0);
        ASSERT_TRUE(old->Reload(u"old.map"));
        EXPECT_EQ(Describe(old->entities), before);
        for (size_t i = 0; i < materials.size(); i++)
        {
            EXPECT_EQ(old->entities[i]->GetMaterial(), materials[i]) << i;
            EXPECT_TRUE(!materials[i] || materials[i]->GetTexture() == textures[i]) << i;
        }
    }
}
