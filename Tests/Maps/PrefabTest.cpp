/*
 * Checks what becomes of prefab instances when they are loaded, changed, copied, saved in maps and
 * loaded again. Before each test the fixture writes gate.pfb, a button with a door below it whose
 * components point at each other. The tests put instances of this or of files of their own into
 * scenes, save them and load the result into the same or another world. ExpectWiredWithin then
 * tells whether the references and connections of an instance stay within it. The log shows what
 * has really been read, dropped or refused.
 */
#include "Tests/Maps/MapTest.h"

#include "Entities/Lights/PointLight.h"
#include "Files/Buffer.h"
#include "Files/Package.h"
#include "Graphics/Materials/Material.h"

using namespace Corvane;

namespace
{

const std::string BUTTON = "11111111-1111-1111-1111-111111111111", DOOR = "22222222-2222-2222-2222-222222222222";

class Prefabs : public MapTest
{
protected:
    // googletest makes a new fixture for each test, so a test may overwrite gate.pfb without an
    // effect on the next one.
    Prefabs() { PutGate(); }

    /// A button and its door, each of which names the other; the door has wiring too.
    static void PutGate(const json& more = json::array())
    {
        // The wire hangs on the door and ends at the button, so FireOutputs on the door has to
        // show as "Light" among the inputs of the button.
        const json wire = { { "component", "Spy" },
                            { "output", "Opened" },
                            { "targetentity", BUTTON },
                            { "targetcomponent", "Spy" },
                            { "input", "Light" } };
        json button = { { "uuid", BUTTON }, { "name", "button" }, { "kids", more } };
        json door = { { "uuid", DOOR }, { "name", "door" }, { "connections", json::array({ wire }) } };
        button["components"]["Spy"]["target"] = DOOR;
        door["components"]["Spy"]["target"] = BUTTON;
        // In front of whatever "more" brings, since ExpectWiredWithin and the tests take kids[0]
        // for the door.
        button["kids"].insert(button["kids"].begin(), door);
        PutEntities("gate.pfb", button.dump());
    }

    // Compares pointers and not names: with many instances in one world, a reference to the door
    // of another instance would look right by name. A failed ASSERT leaves only this helper, and
    // the calling test goes on.
    static void ExpectWiredWithin(const std::shared_ptr<Entity>& button)
    {
        ASSERT_TRUE(button && !button->kids.empty());
        const auto door = button->kids[0];
        EXPECT_TRUE(GetSpy(button).target.lock() == door && GetSpy(door).target.lock() == button);
        // Inputs from before, say from an earlier check of the same instance, would make
        // ElementsAre fail, which wants exactly one.
        GetSpy(button).inputs.clear();
        EXPECT_EQ(GetSpy(door).FireOutputs(u"Opened"), 1);
        EXPECT_THAT(GetSpy(button).inputs, ElementsAre("Light"));
    }

    static auto CountStarts() { return std::ranges::count(Spy::journal, "start door"); }
};

}

TEST_F(Prefabs, AHundredInstancesOfOneRead)
{
    std::vector instances{ LoadPrefab(world, u"gate.pfb") };
    // From here on the file is no prefab, so the other 99 can only come from what the first load
    // left in memory. They ask for it in capitals, which must lead to the same prefab.
    Put("gate.pfb", "spoilt");
    std::set<String> uuids;
    while (instances.size() < 100) instances.push_back(LoadPrefab(world, u"GATE.pfb"));
    for (const auto& instance : instances)
    {
        ExpectWiredWithin(instance);
        // Has to come before GetUuid: an instance has no uuid at first, and the set then shows
        // that each gets one of its own when asked.
        EXPECT_TRUE(instance->uuid.empty() && instance->kids[0]->prefabuuid == DOOR);
        uuids.insert(instance->GetUuid());
    }
    EXPECT_TRUE(uuids.size() == 100 && CountStarts() == 100 && !world->GetEntity(DOOR));
    EXPECT_EQ(log.Count("Loading prefab \"gate.pfb\""), 1);

    EXPECT_TRUE(LoadPrefab(world, u"gate.pfb", LOAD_SKIP_START_CALL));
    EXPECT_EQ(CountStarts(), 100);
    // Unmanaged means past the prefab in memory: this load meets the spoilt file and returns null.
    EXPECT_FALSE(LoadPrefab(world, u"gate.pfb", LOAD_UNMANAGED));
    instances.clear();
    EXPECT_EQ(log.Count("Deleting prefab"), 1);
    EXPECT_THAT(log.GetErrors(), IsEmpty());
}

TEST_F(Prefabs, InstancesInAMapBesideTheirOriginalAndBelowAParent)
{
    // Loaded as a map, the same file yields plain entities with the uuids it lists, so BUTTON must
    // lead to this one and not to either instance.
    auto scene = LoadMap(world, u"gate.pfb");
    const auto holder = CreatePivot(world);
    holder->SetPosition(0, 10, 0);
    scene->AddEntity(holder);
    scene->AddEntity(LoadPrefab(world, u"gate.pfb"));
    // With false the instance keeps its local place and so moves up to (0, 10, 0) with its holder.
    // Its door, 1 to the side, must then be found at (1, 10, 0) in the loaded map.
    LoadPrefab(world, u"gate.pfb")->SetParent(holder, false);
    holder->kids[0]->kids[0]->SetPosition(1, 0, 0);
    CreatePivot(world)->SetParent(holder->kids[0]->kids[0]);
    EXPECT_EQ(world->GetEntity(BUTTON), scene->entities[0]);
    ASSERT_TRUE(scene->Save(u"a.map"));
    const String dooruuid = holder->kids[0]->kids[0]->uuid;

    Spy::journal.clear();
    const auto other = CreateWorld();
    scene = LoadMap(other, u"a.map");
    ASSERT_TRUE(scene && scene->entities.size() == 3 && scene->entities[1]->kids.size() == 1);
    for (const auto& button : { scene->entities[0], scene->entities[1]->kids[0], scene->entities[2] })
        ExpectWiredWithin(button);
    EXPECT_EQ(CountStarts(), 3);
    EXPECT_EQ(other->GetEntity(BUTTON), scene->entities[0]);
    ASSERT_TRUE(scene->GetEntity(dooruuid));
    EXPECT_EQ(scene->GetEntity(dooruuid)->GetPosition(true), Vec3(1, 10, 0));
    ASSERT_TRUE(scene->Save(u"b.map") && scene->Reload(u"b.map") && scene->Save(u"c.map"));
    ExpectSameMap("b.map", "c.map");
}

TEST_F(Prefabs, AnInstanceKeepsWhatItsComponentsSave)
{
    const auto button = LoadPrefab(world, u"gate.pfb"), door = button->kids.at(0);
    GetSpy(door).values["health"] = 7;
    const auto late = CreatePivot(world), stand = CreatePivot(world);
    AddSpy(late)->values["health"] = 9;
    late->SetParent(button);
    button->SetParent(stand);
    // Makes the stand static but not what hangs on it: the checks below want the stand static, and
    // the instance and its door not.
    stand->Staticize(false);
    const auto scene = MakeScene({ stand });
    ASSERT_TRUE(scene->Save(u"a.map"));
    // Spoils both values, so that 7 and 9 can only come back from the map. The reload works on the
    // same objects, hence the button is looked at again beside the newly loaded root.
    GetSpy(door).values["health"] = GetSpy(late).values["health"] = 1;
    ASSERT_TRUE(scene->Reload(u"a.map"));

    const auto loaded = LoadMap(CreateWorld(), u"a.map");
    ASSERT_TRUE(loaded);
    EXPECT_TRUE(loaded->entities.at(0)->isstatic);
    for (const auto& root : { button, loaded->entities[0]->kids.at(0) })
    {
        ExpectWiredWithin(root);
        EXPECT_EQ(GetSpy(root->kids[0]).values["health"].ToInteger(), 7);
        EXPECT_EQ(GetSpy(root->kids.at(1)).values["health"].ToInteger(), 9);
        EXPECT_FALSE(root->isstatic || root->kids[0]->isstatic);
    }
}

TEST_F(Prefabs, AStaticOneIsStaticOnceAMapHasItsPlace)
{
    {
        const auto rock = CreateBox(world), moss = CreateBox(world);
        moss->SetPosition(0, 1, 0);
        moss->SetParent(rock);
        rock->Staticize(true);
        ASSERT_TRUE(MakeScene({ rock })->Save(u"rock.pfb"));
    }
    // The file says static, yet an instance fresh from it must still be movable; it is static once
    // a map is loaded that holds its place. The moss has to follow: (5, 0, 0) and (0, 1, 0) make
    // (5, 1, 0).
    const auto placed = LoadPrefab(world, u"rock.pfb");
    placed->SetPosition(5, 0, 0);
    ASSERT_TRUE(MakeScene({ placed })->Save(u"a.map"));
    const auto scene = LoadMap(world, u"a.map");
    for (const auto& rock : { placed, scene->entities.at(0) })
    {
        EXPECT_EQ(rock->kids.at(0)->GetPosition(true), Vec3(5, 1, 0));
        EXPECT_TRUE((rock->isstatic && rock->kids[0]->isstatic) == (rock != placed));
    }
}

TEST_F(Prefabs, AnInstanceKeepsWhatComponentsThatNobodyKnowsHaveSaved)
{
    ASSERT_TRUE(MakeScene({ LoadPrefab(world, u"gate.pfb") })->Save(u"a.map"));
    auto [document, block] = Split("a.map");
    const json door = { { "open", true } };
    json& entity = document["scene"]["entities"][0];
    entity["components"]["Door"] = entity["kids"][0]["components"]["Door"] = door;
    Put("a.map", document.dump() + block);
    // The first round reads what was written by hand, the second what the first has saved; a loss
    // in either shows at the end.
    for (int round = 0; round < 2; round++) ASSERT_TRUE(LoadMap(world, u"a.map")->Save(u"a.map"));
    const json saved = Split("a.map").first["scene"]["entities"][0];
    EXPECT_EQ(saved["components"].value("Door", json()), door);
    EXPECT_EQ(saved["kids"][0]["components"].value("Door", json()), door);
}

TEST_F(Prefabs, MembersThatTheMapDoesNotListFollowTheirRoot)
{
    PutGate(json::parse(R"([{ "name": "new", "mass": 1, "position": [0, 1, 0], "kids": [{ "static": true }] }])"));
    // The map entry lists only the root, moved to (5, 0, 0). The static kid two levels down has no
    // place of its own, so it must end at (5, 0, 0) + (0, 1, 0) = (5, 1, 0), and the name in the
    // entry must not replace that of the file.
    const auto scene =
        LoadEntities(R"({ "prefab": { "path": "gate.pfb" }, "position": [5, 0, 0], "name": "ignored" })");
    EXPECT_EQ(scene->entities[0]->name, u"button");
    EXPECT_EQ(scene->entities[0]->FindChild(u"new")->kids[0]->GetPosition(true), Vec3(5, 1, 0));
}

TEST_F(Prefabs, MembersWithoutUuidsAreNotDoubledByASave)
{
    // Four entities without a uuid in the file: the cart, the axle with its nameless kid, and the
    // lamp. If a save could not tell which member is which, the load would build them once from
    // the file and again from the map.
    PutEntities("cart.pfb", R"({ "kids": [{ "name": "axle", "kids": [{}] }, { "name": "lamp", "pointlight": {} }] })");
    const auto cart = LoadPrefab(world, u"cart.pfb");
    cart->kids.at(1)->SetPosition(0, 2, 0);
    ASSERT_TRUE(MakeScene({ cart })->Save(u"a.map"));

    const auto other = CreateWorld();
    const auto scene = LoadMap(other, u"a.map");
    EXPECT_EQ(scene->CollectEntities().size(), 4u);
    EXPECT_EQ(scene->entities.at(0)->FindChild(u"lamp")->GetPosition(), Vec3(0, 2, 0));

    const auto older = LoadEntities(R"({ "prefab": { "path": "cart.pfb" }, "kids": [
        { "prefabuuid": "#0", "kids": [{ "prefabuuid": "#0", "position": [0, 3, 0] }] }] })");
    EXPECT_EQ(older->entities.at(0)->kids.at(0)->kids.at(0)->GetPosition(), Vec3(0, 3, 0));
}

TEST_F(Prefabs, APartThatHasLeftComesBackWhereItWasAndOnlyThere)
{
    {
        const std::shared_ptr<Entity> chest = CreateBox(world), lid = CreatePivot(world), key = CreateBox(world, 0.1f);
        lid->SetParent(chest);
        key->SetParent(lid);
        CreatePointLight(world)->SetParent(key);
        key->name = u"key";
        AddSpy(key);
        ASSERT_TRUE(chest->SaveAsScene(u"chest.pfb"));
    }
    const auto hand = CreatePivot(world), keeper = CreatePivot(world);
    hand->SetPosition(5, 0, 0);
    std::vector<std::shared_ptr<Entity>> chests;
    for (int i = 0; i < 4; i++) chests.push_back(LoadPrefab(world, u"chest.pfb"));
    const auto getkey = [&](int chest) { return chests[chest]->kids.at(0)->kids.at(0); };
    const auto inhand = getkey(0), moved = getkey(1), given = getkey(2), orphan = getkey(3);
    const auto scene = MakeScene({ hand, keeper, chests[0], chests[1], chests[2] });
    ASSERT_TRUE(scene->Save(u"closed.map"));
    inhand->SetParent(hand, false);
    moved->SetParent(chests[1]);
    given->SetParent(nullptr);
    scene->AddEntity(given);
    chests.pop_back(); // the instance is gone, and its key is not
    orphan->SetParent(keeper);

    for (const char16_t* file : { u"a.map", u"b.map" })
    {
        for (const auto& key : { inhand, moved, given, orphan }) GetSpy(key).values["door"] = 7;
        const auto other = CreateWorld();
        ASSERT_TRUE(scene->Save(file));
        const auto loaded = LoadMap(other, file);
        ASSERT_TRUE(loaded && loaded->Save(u"again.map"));
        EXPECT_EQ(loaded->CollectEntities().size(), scene->CollectEntities().size());
        for (const auto& key : { inhand, moved, given, orphan })
        {
            const auto twin = std::dynamic_pointer_cast<Model>(loaded->GetEntity(key->uuid));
            ASSERT_TRUE(twin && twin->CountMeshes() == 1 && twin->kids.size() == 1);
            EXPECT_TRUE(twin->name == u"key" && GetSpy(twin).values["door"].ToInteger() == 7);
            EXPECT_EQ(twin->GetPosition(true), key->GetPosition(true));
            EXPECT_EQ(twin->parent ? twin->parent->uuid : "", key->parent ? key->parent->uuid : "");
        }
        ASSERT_TRUE(scene->Reload(u"closed.map")); // all are back in their chests, and leave them once more
        // Three chests are left, so the orphan has none to go back to. The next round still looks
        // for it in the saved map, so it must have stayed with the keeper.
        for (int i = 0; i < 3; i++) EXPECT_EQ(getkey(i)->kids.size(), 1u);
        inhand->SetParent(hand, false);
        moved->SetParent(chests[1]);
        given->SetParent(nullptr);
    }
    EXPECT_THAT(log.GetErrors(), IsEmpty());
}

TEST_F(Prefabs, APartThatWasTakenOutHasALookOfItsOwn)
{
    const auto look = [](Entity& entity) { return entity.GetMaterial()->GetColor().x; };
    const auto paint = [](Entity& entity, float red)
    {
        const auto material = CreateMaterial();
        material->SetColor(red, 0, 0);
        entity.SetMaterial(material);
    };
    {
        const auto post = CreatePivot(world);
        const auto lamp = CreateBox(world);
        lamp->AddLod(CreateBox(world));
        // Puts the mesh of the first level into the second as well. A part that gets meshes of its
        // own must keep this sharing, or a change would show in one level only; the comparison of
        // GetMesh(0) with GetMesh(1, 1) checks it.
        lamp->AddMesh(lamp->GetMesh(0), 1);
        paint(*lamp, 0.5f);
        lamp->SetParent(post);
        ASSERT_TRUE(post->SaveAsScene(u"post.pfb"));
    }
    const auto takeout = [&]
    {
        const auto lamp = std::dynamic_pointer_cast<Model>(LoadPrefab(world, u"post.pfb")->kids[0]);
        lamp->SetParent(nullptr);
        return lamp;
    };
    const auto post = LoadPrefab(world, u"post.pfb");
    const auto one = takeout(), two = takeout(), three = takeout();
    paint(*one, 0.75f);
    EXPECT_TRUE(look(*one) == 0.75f && look(*two) == 0.5f && look(*post->kids[0]) == 0.5f);
    EXPECT_TRUE(one->CountMeshes(0) == 1 && one->CountMeshes(1) == 2 && one->GetMesh(0) == one->GetMesh(1, 1));
    // This part is still in its instance, so its paint goes to the meshes that the instances of
    // the file share. The lamps taken out before keep theirs; those taken out later start with
    // 0.25, which the last check expects.
    paint(*post->kids[0], 0.25f);
    EXPECT_TRUE(look(*one) == 0.75f && look(*two) == 0.5f);
    const auto twin = three->Instantiate();
    paint(*three, 1);
    EXPECT_EQ(look(*twin), 1);

    ASSERT_TRUE(MakeScene({ takeout(), takeout() })->Save(u"a.map"));
    const auto scene = LoadMap(world, u"a.map");
    ASSERT_TRUE(scene->Save(u"b.map"));
    ExpectSameMap("a.map", "b.map");
    paint(*scene->entities[0], 1);
    EXPECT_EQ(look(*scene->entities[1]), 0.25f);
}

TEST_F(Prefabs, ScriptsChangeTheMeshesOfAPartThatWasTakenOutAlone)
{
    // The loop tries both ways to reach a mesh. A box of size 2 begins at x = -1, so after the
    // move by 5 that of the part begins at 4, while an instance loaded earlier and one loaded
    // later must still begin at -1. Comparing getmesh(part) with itself makes sure that repeated
    // calls give the same mesh and not a new one each time.
    EXPECT_TRUE(RunLua(R"(
        local world, scene = CreateWorld(), CreateScene()
        local post = CreatePivot(world)
        CreateBox(world, 2):SetParent(post)
        scene:AddEntity(post)
        assert(scene:Save("post.pfb"))
        for _, getmesh in ipairs({ function(part) return part:GetMesh(1) end,
                                   function(part) return part.lods[1].meshes[1] end }) do
            local one, other = LoadPrefab(world, "post.pfb"), LoadPrefab(world, "post.pfb")
            local part = Model(one.kids[1])
            part:SetParent(nil)
            assert(#part.lods == 1 and getmesh(part) == getmesh(part))
            getmesh(part):SetMaterial(CreateMaterial())
            getmesh(part):Translate(5, 0, 0)
            assert(getmesh(part).bounds.min.x == 4)
            for _, instance in ipairs({ other, LoadPrefab(world, "post.pfb") }) do
                local mesh = getmesh(Model(instance.kids[1]))
                assert(mesh.bounds.min.x == -1 and mesh:GetMaterial() ~= getmesh(part):GetMaterial())
            end
        end)"));
}

TEST_F(Prefabs, APlacedOneThatWasStoppedStandsInItsMap)
{
    {
        const auto raft = CreateBox(world), wheel = CreateBox(world);
        raft->SetVelocity(3, 0, 0);
        wheel->SetAngularVelocity(0, 0, 2);
        wheel->SetParent(raft);
        ASSERT_TRUE(raft->SaveAsScene(u"raft.pfb"));
    }
    const auto raft = LoadPrefab(world, u"raft.pfb"), moving = LoadPrefab(world, u"raft.pfb");
    // Standing still is here a change against the file. If the map left zeros out as usual values,
    // the load would take 3 and 2 from the prefab again.
    raft->SetVelocity(Vec3());
    raft->kids[0]->SetAngularVelocity(Vec3());
    ASSERT_TRUE(MakeScene({ raft, moving })->Save(u"a.map"));
    for (const char16_t* file : { u"a.map", u"b.map" })
    {
        const auto scene = LoadMap(CreateWorld(), file);
        for (const int i : { 0, 1 })
        {
            EXPECT_EQ(scene->entities[i]->GetVelocity(), Vec3(i ? 3 : 0, 0, 0));
            EXPECT_EQ(scene->entities[i]->kids[0]->GetAngularVelocity(), Vec3(0, 0, i ? 2 : 0));
        }
        ASSERT_TRUE(scene->Save(u"b.map"));
    }
}

TEST_F(Prefabs, ACopyOfAnInstanceSurvivesASave)
{
    const auto copy = LoadPrefab(world, u"gate.pfb")->Copy(world);
    ASSERT_TRUE(MakeScene({ copy })->Save(u"a.map"));
    const auto scene = LoadMap(world, u"a.map");
    ASSERT_EQ(scene->CollectEntities().size(), 2u);
    EXPECT_EQ(scene->entities[0]->kids[0]->name, u"door");
}

TEST_F(Prefabs, APrefabHoldsTheInstancesThatItWasMadeOf)
{
    const std::shared_ptr<Entity> yard = CreatePivot(world), gate = LoadPrefab(world, u"gate.pfb");
    gate->SetParent(yard);
    GetSpy(gate).values["target"] = std::string(gate->kids[0]->GetUuid()); // as scripts save it
    GetSpy(gate->kids[0]).values["target"] = std::string(gate->GetUuid());
    // One instance is saved in three ways: below a pivot as a prefab, alone as a prefab, and in a
    // map. None of these saves may strip the live instance of its link to its own prefab.
    ASSERT_TRUE(yard->SaveAsScene(u"yard.pfb") && gate->SaveAsScene(u"copy.pfb") && yard->SaveAsScene(u"yard.map"));
    EXPECT_TRUE(gate->prefab && gate->kids[0]->prefabmember);
    ExpectWiredWithin(LoadPrefab(world, u"yard.pfb")->kids.at(0));
    ExpectWiredWithin(LoadPrefab(world, u"copy.pfb"));
    EXPECT_TRUE(LoadMap(CreateWorld(), u"yard.map")->entities[0]->kids.at(0)->prefab);

    const auto scene = CreateScene();
    scene->AddEntity(gate);
    GetSpy(gate).values["target"] = std::string(gate->kids[0]->prefabuuid);
    GetSpy(gate->kids[0]).values["target"] = std::string(gate->prefabuuid);
    ASSERT_TRUE(scene->Save(u"gate.pfb")); // over its own file, whose parts maps know by these names
    // Unmanaged, to read what has just been written and not the prefab in memory.
    const auto again = LoadPrefab(world, u"gate.pfb", LOAD_UNMANAGED);
    ExpectWiredWithin(again);
    EXPECT_EQ(again->kids.at(0)->prefabuuid, DOOR);
    EXPECT_THAT(log.GetErrors(), IsEmpty());
}

TEST_F(Prefabs, AComponentMayPlaceItsOwnPrefabWhileItLoads)
{
    SetLuaGlobal("world", world);
    PutEntities("cell.pfb", R"({ "uuid": "1", "components": { "Cell": { "core": "2" } }, "kids": [{ "uuid": "2" }] })");
    // Each Load places another cell until "left" reaches 0, which makes three, nested in each
    // other. All use the uuids "1" and "2", so each load must resolve them for itself, or a core
    // would end up in another cell. The extra parentheses cut LoadPrefab to one result, since
    // table.insert takes two as position and value.
    EXPECT_TRUE(RunLua(R"(
        local Cell, left, cells = {}, 3, {}
        function Cell:Load()
            left = left - 1
            if left > 0 then table.insert(cells, (LoadPrefab(world, "cell.pfb"))) end
        end
        RegisterComponent("Cell", Cell)
        table.insert(cells, (LoadPrefab(world, "cell.pfb")))
        assert(#cells == 3)
        for _, entity in ipairs(cells) do assert(entity.cell.core:GetParent() == entity) end)"));
    EXPECT_FALSE(world->GetEntity("1") || world->GetEntity("2"));
}

TEST_F(Prefabs, DamagedAndNestedFiles)
{
    const auto gate = LoadPrefab(world, u"gate.pfb");
    Put("gate.pfb", Get("gate.pfb").substr(0, 99));
    EXPECT_FALSE(gate->prefab->Reload());
    ExpectWiredWithin(LoadPrefab(world, u"gate.pfb"));
    world = CreateWorld();
    for (const char* objects : { "", R"({ "rotation": [1, 2, 3] })", "{ ]" })
    {
        PutEntities("bad.pfb", objects);
        log.Clear();
        EXPECT_FALSE(LoadPrefab(world, u"bad.pfb")) << objects;
        // An empty list of entities gives null without an error; the other two are reported once
        // each.
        EXPECT_EQ(log.Count("Error: Failed to load prefab"), *objects ? 1 : 0);
        EXPECT_THAT(world->GetEntities(), IsEmpty());
    }
    // A prefab that names itself would never end. The reference is refused with one error, and the
    // rest of the entry still counts, so the kid is a model.
    PutEntities("self.pfb", R"({ "kids": [{ "prefab": { "path": "self.pfb" }, "model": {} }] })");
    EXPECT_TRUE(std::dynamic_pointer_cast<Model>(LoadPrefab(world, u"self.pfb")->kids.at(0)));
    EXPECT_EQ(log.Count("Error: Nested prefabs are not supported"), 1);
}

TEST_F(Prefabs, ComeFromPackagesAndKeepTheirMotionInAMap)
{
    const auto crate = CreateBox(world);
    crate->SetMass(1);
    ASSERT_TRUE(crate->SaveAsScene(u"crate.pfb"));
    {
        const auto archive = CreatePackage(u"data.zip");
        archive->AddFile(u"Prefabs/Crate.pfb", LoadBuffer(u"crate.pfb"));
        archive->AddFile(u"Prefabs/Gate.pfb", LoadBuffer(u"gate.pfb"));
        ASSERT_TRUE(archive->Close());
    }
    // Kept to the end of the test, since the paths under Prefabs are written nowhere but into this
    // archive.
    const auto package = LoadPackage(u"data.zip");
    {
        const auto thrown = LoadPrefab(world, u"prefabs/crate.pfb");
        ASSERT_TRUE(thrown);
        thrown->SetVelocity(1, 2, 3);
        ASSERT_TRUE(MakeScene({ thrown, LoadPrefab(world, u"Prefabs/Gate.pfb") })->Save(u"a.map"));
    }
    EXPECT_EQ(Split("a.map").first["scene"]["entities"][1]["prefab"],
              json({ { "path", "Prefabs/Gate.pfb" }, { "package", "data.zip" } }));

    const auto scene = LoadMap(CreateWorld(), u"a.map");
    ASSERT_TRUE(scene);
    EXPECT_EQ(dynamic_cast<Model&>(*scene->entities.at(0)).GetMesh(0)->CountVertices(), 24);
    EXPECT_EQ(scene->entities[0]->GetVelocity(), Vec3(1, 2, 3));
    ExpectWiredWithin(scene->entities.at(1));
    EXPECT_THAT(log.GetErrors(), IsEmpty());
}
