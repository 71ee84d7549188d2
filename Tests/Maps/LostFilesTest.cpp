// What a save writes for files that were missing when the map was read.

#include "Tests/Maps/MapTest.h"

#include "Entities/Sprites/Sprite.h"
#include "Files/Buffer.h"
#include "Files/Package.h"
#include "Graphics/Materials/Material.h"
#include "Graphics/Materials/Texture.h"
#include "Graphics/Pixmap.h"
#include "Tests/World/Dancer.h"

using namespace Corvane;

namespace
{

// Gives tests the means to write assets, take them away and bring them back. A typical test builds
// a map from such assets, hides a file, loads and saves the map in its absence, restores the file
// and then checks that a load of what was saved yields the real thing again.
class LostFiles : public MapTest
{
protected:
    /// A box with limbs that are called so, each at its number and with one more below the first.
    void PutCart(std::initializer_list<const char16_t*> names)
    {
        const auto cart = CreateBox(world);
        for (const char16_t* name : names)
        {
            const auto limb = CreateBox(world, 0.5f);
            limb->name = name;
            // Read before the limb is attached, the count puts the first limb at x = 1 and the
            // second at 2.
            limb->SetPosition(static_cast<float>(cart->kids.size() + 1), 0, 0);
            limb->SetParent(cart);
        }
        const auto lamp = CreateBox(world, 0.1f);
        lamp->name = u"lamp";
        // At least one name is needed, since the lamp goes below the first limb.
        lamp->SetParent(cart->kids[0], false);
        ASSERT_TRUE(cart->Save(u"cart.mdl", SAVE_QUIET));
    }

    // Places a new pivot one unit above `parent`, in the parent's own space, and returns the new
    // pivot, not the parent.
    std::shared_ptr<Entity> Hang(const std::shared_ptr<Entity>& parent, const char16_t* name)
    {
        const auto entity = CreatePivot(world);
        entity->name = name;
        entity->SetPosition(0, 1, 0);
        entity->SetParent(parent, false);
        return entity;
    }

    /// A cart on which things hang, and a gate that was changed.
    void PutLevel()
    {
        PutCart({ u"front", u"back" });
        PutEntities("gate.pfb",
                    R"({ "uuid": "1", "name": "gate", "hidden": true, "components": { "Spy": { "speed": 3 } },
            "kids": [{ "uuid": "2", "name": "wing", "components": { "Spy": { "speed": 4 } } }] })");
        const auto cart = LoadModel(world, u"cart.mdl");
        cart->name = u"cart";
        cart->SetPosition(10, 0, 0);
        cart->SetMass(5);
        AddSpy(cart)->values["load"] = 7;
        // Moves the second limb from x = 2, as in the model file, to 4. The map has to carry this
        // change, which puts the flag at 10 + 4 = 14.
        cart->kids[1]->SetPosition(4, 0, 0);
        Hang(cart, u"driver");
        Hang(cart->kids[1], u"flag");
        Hang(cart->kids[0]->kids[0], u"moth");

        const auto gate = LoadPrefab(world, u"gate.pfb");
        gate->SetHidden(false);
        gate->SetPosition(0, 0, 5);
        GetSpy(gate).values["open"] = true;
        gate->kids[0]->SetRotation(0, 90, 0);
        Hang(gate->kids[0], u"bell");
        // Without the false that Hang() passes, the gate keeps its place in the world: x stays 0
        // though the cart is at 10. The bell thus ends up at (0, 1, 5).
        gate->SetParent(cart);
        ASSERT_TRUE(MakeScene({ cart })->Save(u"a.map"));
    }

    // rename() throws if the file is not there, so a wrong name ends the test and cannot go
    // unnoticed.
    static void Hide(const std::string& file) { std::filesystem::rename(file, file + ".away"); }
    static void GiveBack(const std::string& file) { std::filesystem::rename(file + ".away", file); }
};

}

TEST_F(LostFiles, ModelsAndPrefabsStandAsPivotsAndAreWrittenBack)
{
    ASSERT_NO_FATAL_FAILURE(PutLevel());
    for (const char* file : { "cart.mdl", "gate.pfb" }) Hide(file);
    world = CreateWorld();
    const auto scene = LoadMap(world, u"a.map");
    ASSERT_TRUE(scene && scene->entities.size() == 1);
    const auto cart = scene->entities[0];
    EXPECT_TRUE(cart->name == u"cart" && cart->GetPosition() == Vec3(10, 0, 0) &&
                GetSpy(cart).values["load"].ToInteger() == 7);
    // Things hung on limbs have to keep their places without the model. The moth sits on the lamp
    // in the first limb, so its x is 10 + 1 + 0 = 11.
    for (const auto& [name, place] : { std::pair(u"driver", Vec3(10, 1, 0)),
                                       { u"flag", Vec3(14, 1, 0) },
                                       { u"moth", Vec3(11, 1, 0) },
                                       { u"bell", Vec3(0, 1, 5) } })
        EXPECT_EQ(cart->FindChild(name)->GetPosition(true), place) << WString(name).ToUtf8();
    // Updates must not move the pivot that replaces the model: a cart of mass 5 that fell would
    // change the map compared below.
    for (int step = 0; step < 5; step++) world->Update();
    ASSERT_TRUE(scene->Save(u"b.map"));
    ExpectSameMap("a.map", "b.map");

    // Back before the next save, which a copy and a reload take part in.
    for (const char* file : { "cart.mdl", "gate.pfb" }) GiveBack(file);
    ASSERT_TRUE(scene->Reload(u"a.map"));
    scene->AddEntity(cart->Copy(world));
    // `cart` is still the scene's first entity after the reload. The copy was taken before this
    // move, so only the first one is at x = 20, and the check on the flag subtracts the entity's
    // own position.
    cart->SetPosition(20, 0, 0);
    ASSERT_TRUE(scene->Save(u"b.map"));
    world = CreateWorld();
    const auto whole = LoadMap(world, u"b.map");
    ASSERT_EQ(whole->entities.size(), 2u);
    for (const auto& entity : whole->entities)
    {
        EXPECT_EQ(dynamic_cast<Model&>(*entity).CountMeshes(), 1);
        EXPECT_EQ(entity->GetMass(), 5);
        EXPECT_EQ(entity->kids.size(), 4u);
        const auto flag = entity->FindChild(u"flag"), gate = entity->FindChild(u"gate");
        ASSERT_TRUE(flag && gate && gate->kids.size() == 1);
        EXPECT_EQ(flag->GetPosition(true) - entity->GetPosition(), Vec3(4, 1, 0));
        EXPECT_FALSE(gate->GetHidden());
        // The speed comes from the prefab file, `open` from the map; both must be there once the
        // file is back.
        EXPECT_TRUE(GetSpy(gate).values["speed"].ToInteger() == 3 && GetSpy(gate).values["open"] == true);
        EXPECT_EQ(gate->kids[0]->kids.at(0)->name, u"bell");
        EXPECT_EQ(GetSpy(gate->kids[0]).values["speed"].ToInteger(), 4);
    }
    EXPECT_EQ(whole->entities[0]->GetPosition().x, 20);
}

TEST_F(LostFiles, APartThatHadLeftItsPrefabBeforeStaysWhereItWas)
{
    {
        const std::shared_ptr<Entity> chest = CreateBox(world), lid = CreateBox(world), key = CreateBox(world, 0.1f);
        key->name = u"key";
        lid->SetParent(chest);
        key->SetParent(lid);
        ASSERT_TRUE(chest->SaveAsScene(u"chest.pfb"));
    }
    const auto hand = CreatePivot(world);
    hand->SetPosition(5, 0, 0);
    const std::shared_ptr<Entity> chests[] = { LoadPrefab(world, u"chest.pfb"), LoadPrefab(world, u"chest.pfb") };
    // One key goes to the hand, outside its prefab; the other stays within its chest but hangs on
    // a pivot that the prefab does not know.
    chests[0]->kids[0]->kids[0]->SetParent(hand, false);
    chests[1]->kids[0]->kids[0]->SetParent(Hang(chests[1], u"shelf"), false); // still a part, below one that is none
    ASSERT_TRUE(MakeScene({ hand, chests[0], chests[1] })->Save(u"a.map"));
    // Lets go of the prefab, so that the load below has to look for the hidden file.
    for (const auto& chest : chests) chest->prefab = nullptr; // its last owners

    Hide("chest.pfb");
    const auto scene = LoadMap(CreateWorld(), u"a.map");
    const auto inhand = scene->entities[0]->kids.at(0), other = scene->entities[2]->FindChild(u"shelf")->kids.at(0);
    EXPECT_EQ(dynamic_cast<Model&>(*inhand).CountMeshes(), 1);
    scene->AddEntity(scene->entities[1]->Copy());
    other->SetParent(inhand); // nobody knows what it is
    ASSERT_TRUE(scene->Reload(u"a.map"));
    ASSERT_TRUE(scene->Save(u"b.map"));
    other->SetParent(inhand);
    ASSERT_TRUE(scene->Save(u"c.map"));
    GiveBack("chest.pfb");

    for (const char16_t* map : { u"b.map", u"c.map" })
    {
        const auto whole = LoadMap(CreateWorld(), map);
        ASSERT_TRUE(whole && whole->entities.size() == 4);
        EXPECT_EQ(whole->entities[0]->FindChildren(u"key").size(), 1u);
        for (int i = 1; i < 4; i++)
        {
            EXPECT_EQ(dynamic_cast<Model&>(*whole->entities[i]).CountMeshes(), 1);
            // Entities 1 and 3 are the chest whose key went to the hand and its copy, so neither
            // may get a new one. Entity 2 has its key in both maps: on the shelf in b.map, but
            // elsewhere in the chest in c.map, which was saved while that key was moved away.
            EXPECT_EQ(whole->entities[i]->FindChildren(u"key").size(), i == 2 ? 1u : 0u) << i;
        }
        EXPECT_EQ(whole->entities[2]->FindChild(u"shelf")->kids.size(), map[0] == u'b' ? 1u : 0u);
    }
}

TEST_F(LostFiles, APartThatHasLeftDoesNotComeBackWithTheFileOfItsModel)
{
    ASSERT_TRUE(CreateBox(world)->Save(u"stone.mdl"));
    {
        const auto yard = CreatePivot(world);
        for (int i = 0; i < 3; i++) LoadModel(world, u"stone.mdl")->SetParent(yard);
        ASSERT_TRUE(yard->SaveAsScene(u"yard.pfb"));
    }
    {
        const auto yard = LoadPrefab(world, u"yard.pfb");
        // The yard keeps two of its three stones; the detached one goes into no map.
        yard->kids[0]->SetParent(nullptr);
        ASSERT_TRUE(MakeScene({ yard, CreatePivot(world) })->Save(u"a.map"));
    }
    for (const bool hidden : { true, false })
    {
        if (hidden) Hide("stone.mdl");
        const auto scene = LoadMap(CreateWorld(), u"a.map");
        const auto yard = scene->entities[0], hand = scene->entities[1];
        EXPECT_EQ(yard->kids.size(), hidden ? 2u : 1u);
        if (hidden) yard->kids[0]->SetParent(hand); // now it is in the hand alone
        ASSERT_EQ(hand->kids.size(), 1u);
        EXPECT_EQ(dynamic_cast<Model*>(hand->kids[0].get()) != nullptr, !hidden);
        // Saving over a.map makes the second round read what the first wrote: the yard has 2
        // stones in the first round and 1 in the second, the other being in the hand.
        ASSERT_TRUE(scene->Save(u"a.map"));
        if (hidden) GiveBack("stone.mdl");
    }
}

TEST_F(LostFiles, APrefabIsNotSavedWithoutWhatIsInIt)
{
    ASSERT_TRUE(CreateBox(world)->SaveAsScene(u"crate.pfb"));
    {
        const auto group = CreatePivot(world);
        // Hang() returns the label, so GetParent() is the crate, which then goes into the group.
        Hang(LoadPrefab(world, u"crate.pfb"), u"label")->GetParent()->SetParent(group);
        ASSERT_TRUE(MakeScene({ group })->Save(u"crates.map"));
    }
    Hide("crate.pfb");
    const auto scene = LoadMap(world, u"crates.map");
    log.Clear();
    // The right side of || runs only if the left is false, so two logged errors prove that both
    // saves were tried and refused.
    EXPECT_FALSE(scene->Save(u"group.pfb") || scene->entities[0]->SaveAsScene(u"group.pfb"));
    EXPECT_EQ(log.Count("Error: Failed to save prefab \"group.pfb\", as \"crate.pfb\" is missing."), 2);
    EXPECT_EQ(FileType(u"group.pfb"), 0);
    EXPECT_TRUE(scene->Save(u"b.map"));
    ExpectSameMap("crates.map", "b.map");
}

TEST_F(LostFiles, WhatHungOnALimbThatIsGoneHangsOnTheModel)
{
    ASSERT_NO_FATAL_FAILURE(PutCart({ u"front", u"middle", u"back" }));
    const auto cart = LoadModel(world, u"cart.mdl");
    Hang(cart->kids[0]->kids[0], u"moth");
    Hang(cart->kids[1], u"flag");
    cart->kids[2]->SetPosition(9, 0, 0);
    ASSERT_TRUE(MakeScene({ cart })->Save(u"a.map"));
    for (const bool front : { true, false })
    {
        ASSERT_NO_FATAL_FAILURE(front ? PutCart({ u"front", u"back" }) : PutCart({ u"back" }));
        // The model is still cached from the earlier load, so the rewritten file has to be read
        // again explicitly.
        FindCachedAsset(u"cart.mdl")->Reload();
        const auto loaded = LoadMap(world, u"a.map")->entities.at(0);
        const auto flag = loaded->FindChild(u"flag"), moth = loaded->FindChild(u"moth");
        ASSERT_TRUE(flag && moth);
        // The flag keeps the spot that the middle limb gave it, x = 2, though it now hangs on the
        // model itself.
        EXPECT_TRUE(flag->GetParent() == loaded && flag->GetPosition(true) == Vec3(2, 1, 0));
        // In the first round the front limb still has its lamp, and the moth stays there. In the
        // second the lamp hangs on the back limb; the moth does not follow it but goes to the
        // model, at x = 1.
        EXPECT_TRUE((moth->GetParent() == loaded) == !front && moth->GetPosition(true) == Vec3(1, 1, 0));
        EXPECT_EQ(loaded->FindChild(u"back")->GetPosition().x, 9);
        EXPECT_FALSE(loaded->FindChild(u"middle"));
    }
}

TEST_F(LostFiles, ClothesMoveWithAFigureThatWasAwayWhenTheirMapWasSaved)
{
    ASSERT_TRUE(Dancer(world).model->Save(u"dancer.mdl") && Dancer(world).model->Save(u"coat.mdl"));
    {
        const auto figure = LoadModel(world, u"dancer.mdl"), coat = LoadModel(world, u"coat.mdl");
        coat->SetParent(Hang(figure, u"shoulder"));
        // The coat takes the figure's skeleton in place of its own. While the figure's file is
        // away there is no such skeleton to point at, yet the link has to get through a save and
        // through a copy.
        coat->SetSkeleton(figure->skeleton);
        ASSERT_TRUE(MakeScene({ figure })->Save(u"a.map"));
    }
    Hide("dancer.mdl");
    const auto bereft = LoadMap(CreateWorld(), u"a.map");
    ASSERT_TRUE(bereft->Save(u"b.map") && MakeScene({ bereft->entities[0]->Copy(world) })->Save(u"c.map"));
    GiveBack("dancer.mdl");
    for (const char16_t* const path : { u"b.map", u"c.map" })
    {
        const auto dressed = LoadMap(CreateWorld(), path)->entities[0];
        const auto loaded = std::dynamic_pointer_cast<Model>(dressed->kids[0]->kids[0]);
        EXPECT_EQ(loaded->skeleton, dynamic_cast<Model&>(*dressed).skeleton);
    }
}

TEST_F(LostFiles, SpritesAndSkiesComeFromWhateverPackageHasTheirFiles)
{
    const auto face = CreatePixmap(4, 4);
    const auto sky = CreateTexture(TEXTURE_CUBE, 4, 4, TEXTURE_RGBA, Mipchain(6, face), 6);
    ASSERT_TRUE(SaveTexture(u"sky.dds", TEXTURE_CUBE, sky->mipchain, 6) && CreateMaterial()->Save(u"leaf.mat"));
    const auto pack = [](const WString& name)
    {
        const auto package = CreatePackage(name);
        package->AddFile(u"Art/sky.dds", LoadBuffer(u"sky.dds"));
        package->AddFile(u"Art/leaf.mat", LoadBuffer(u"leaf.mat"));
        package->Close();
    };
    pack(u"base.zip");
    pack(u"base-1.1.zip");
    {
        const auto package = LoadPackage(u"base.zip");
        const auto sprite = CreateSprite(world, 1, 1);
        sprite->SetMaterial(LoadMaterial(u"Art/leaf.mat"));
        world->SetEnvironmentMap(LoadTexture(u"Art/sky.dds"), ENVIRONMENTMAP_BACKGROUND);
        ASSERT_TRUE(MakeScene({ sprite })->Save(u"a.map"));
    }
    world = CreateWorld();
    DeleteFile(u"base.zip");
    // With neither package open, both paths must be written back as they were read.
    ASSERT_TRUE(LoadMap(world, u"a.map")->Save(u"b.map"));
    ExpectSameMap("a.map", "b.map");

    const auto package = LoadPackage(u"base-1.1.zip");
    log.Clear();
    const auto scene = LoadMap(world, u"a.map");
    EXPECT_TRUE(world->GetEnvironmentMap(ENVIRONMENTMAP_BACKGROUND));
    EXPECT_TRUE(dynamic_cast<Sprite&>(*scene->entities[0]).GetMaterial()->path.ends_with(u"Art/leaf.mat"));
    EXPECT_THAT(log.GetErrors(), IsEmpty());
    ASSERT_TRUE(scene->Save(u"b.map"));
    // The name base-1.1.zip does not contain base.zip, so only a path into the old package could
    // fail this.
    EXPECT_THAT(Get("b.map"), testing::Not(HasSubstr("base.zip")));
}
