/*
 * Checks that scenes survive being saved, loaded and reloaded, and that damaged or incomplete
 * files are refused without changing the world. The usual path is to build entities in the
 * fixture's world, save them to a file, load that file and either compare the entities or save
 * again and compare the two files. Several tests take a saved map apart into its JSON text and the
 * binary block behind it, edit one of them and glue them together again. Lookups by uuid, the log
 * and the entity count belong to the shared world, so the order of loads, releases and log
 * clearing matters within a test.
 */
#include "Tests/Maps/MapTest.h"

#include "Brushes/Brush.h"
#include "Entities/Cameras/Camera.h"
#include "Entities/Lights/BoxLight.h"
#include "Entities/Lights/Decal.h"
#include "Entities/Lights/DirectionalLight.h"
#include "Entities/Lights/PointLight.h"
#include "Entities/Lights/Probe.h"
#include "Entities/Lights/SpotLight.h"
#include "Entities/Sprites/ParticleEmitter.h"
#include "Entities/Sprites/Sprite.h"
#include "Files/Package.h"
#include "Graphics/Materials/Material.h"
#include "Graphics/Materials/Texture.h"
#include "Graphics/Pixmap.h"
#include "Navigation/NavMesh.h"
#include "Terrain/Terrain.h"
#include "Tests/World/Dancer.h"

#include <sys/resource.h>

#include <csignal>
#include <random>

using namespace Corvane;

namespace
{

// Adds to MapTest a level with many kinds of entity and a check for damaged input, which the tests
// below share.
class Maps : public MapTest
{
protected:
    /// One of each kind, with materials from a file and from memory.
    std::shared_ptr<Scene> MakeLevel()
    {
        // Saving and loading gives stone a path, so maps refer to it by file. The material paint
        // has no file and must be written into the map itself, which is why a saved level lists
        // exactly one material.
        EXPECT_TRUE(CreateMaterial()->Save(u"stone.mat"));
        const auto stone = LoadMaterial(u"stone.mat"), paint = CreateMaterial();
        paint->SetColor(1, 0, 0, 1);
        paint->SetTexture(CreateTexture(TEXTURE_2D, 4, 4, TEXTURE_RGBA, { MakePicture(4) }));

        const auto box = CreateBox(world, 1, 2, 3), other = CreateBox(world);
        box->SetMaterial(paint);
        // The mesh of the second box also becomes level 2 of the first, so one mesh has two
        // owners. A save has to write it once.
        box->AddMesh(other->GetMesh(0), 2);
        // The instance shares the mesh of the box it was made from and becomes its first kid; the
        // round trip test compares the mesh pointers of the two.
        box->Instantiate()->SetParent(box);
        other->SetMaterial(stone);
        const auto camera = CreateCamera(world);
        camera->SetFov(50);
        const auto decal = CreateDecal(world);
        decal->SetMaterial(stone);
        const auto emitter = CreateParticleEmitter(world, 10);
        emitter->SetMaterial(stone);
        const auto spot = CreateSpotLight(world);
        spot->SetConeAngles(40, 20);
        const auto sprite = CreateSprite(world, 1, 1);
        sprite->SetMaterial(stone);
        sprite->SetHandle(-0.5f, -0.5f);
        const auto brush = CreateBoxBrush(world, 2, 1, 2);
        brush->SetMaterial(stone);
        brush->Build();
        const auto terrain = CreateTerrain(world, 64);
        terrain->Fill(terrain->AddLayer(stone));

        // Other tests pick entities by their index in this list: 0 and 1 are the boxes, 3 the
        // decal, 4 the emitter, 11 the sprite and 12 the terrain. Inserting something in the
        // middle shifts them, so new kinds belong at the end.
        const auto scene =
            MakeScene({ box, other, camera, decal, emitter, CreateBoxLight(world), spot, CreateDirectionalLight(world),
                        CreatePointLight(world, 9), brush, CreateProbe(world), sprite, terrain, CreatePivot(world) });
        scene->groups = { { u"", u"1", { { u"Inner", u"2", {} } } } };
        scene->extras["author"] = "me";
        return scene;
    }

    // Fills the whole buffer with the size as byte value, so pictures of different sizes also
    // differ in content and a mix-up shows. Going by the buffer's own size makes this work for
    // compressed formats too.
    static std::shared_ptr<Pixmap> MakePicture(int size, TextureFormat format = TEXTURE_RGBA)
    {
        const auto picture = CreatePixmap(size, size, format);
        std::memset(picture->pixels->Data(), size, picture->pixels->GetSize());
        return picture;
    }

    /// A load, or error lines and an untouched world.
    void ExpectLoadOrRefusal(const std::string& bytes, const std::string& what)
    {
        Put("bad.corvane", bytes);
        // The checks below look at the last error line, which must come from this load and not
        // from an earlier one.
        log.Clear();
        const size_t before = world->GetEntities().size();
        std::shared_ptr<Scene> scene;
        // A failed ASSERT returns from this helper only, not from the test that called it. The
        // callers that loop therefore wrap the call in ASSERT_NO_FATAL_FAILURE, which stops them
        // at the first bad input.
        ASSERT_NO_THROW(scene = LoadMap(world, u"bad.corvane")) << what;
        if (!scene)
        {
            ASSERT_THAT(log.GetErrors(), testing::Not(IsEmpty())) << what;
            ASSERT_EQ(log.GetErrors().back(), "Error: Failed to load scene \"bad.corvane\"") << what;
            ASSERT_EQ(world->GetEntities().size(), before) << what;
        }
        // Gives up the loaded entities before the next call takes its count; the callers run this
        // many times in the same world.
        scene.reset();
        Sync();
    }
};

// Collects a pointer to the value itself and then to what lies inside it, parents before members.
// Of an array just the first element is followed. For {"a": [1, 2]} the result is "", "/a" and
// "/a/0".
void ListPlaces(const json& value, const json::json_pointer& place, std::vector<json::json_pointer>& places)
{
    places.push_back(place);
    if (value.is_array() && !value.empty()) ListPlaces(value[0], place / 0, places);
    if (!value.is_object()) return;
    for (const auto& [key, member] : value.items()) ListPlaces(member, place / key, places);
}

}

TEST_F(Maps, EqualShapesAreWrittenOnceAndComeBackWhole)
{
    const auto scene = CreateScene();
    for (int i = 0; i < 20; i++) scene->AddEntity(CreateSphere(world));
    // The cast to a reference throws if an entity came back as something other than a Model, so a
    // wrong type fails the test instead of reading a null pointer.
    const auto getmesh = [](const Scene& scene, int number) -> const Mesh&
    { return *dynamic_cast<Model&>(*scene.entities[number]).GetMesh(0); };
    const size_t size = getmesh(*scene, 0).vertices.size() * sizeof(Vertex);
    // Sphere 3 now differs from the other 19 in one vertex. Merging it with them would give back a
    // wrong first vertex, which the loop below compares for each sphere.
    dynamic_cast<Model&>(*scene->entities[3]).GetMesh(0)->SetVertexPosition(0, 7, 8, 9);
    ASSERT_TRUE(scene->Save(u"a.map"));
    // Two different shapes need 2 * size bytes of vertices, and the third share leaves room for
    // indices and text. Writing each sphere separately would take 20 * size for the vertices
    // alone.
    EXPECT_LT(Get("a.map").size(), 3 * size);

    const auto loaded = LoadMap(world, u"a.map");
    ASSERT_TRUE(loaded && loaded->entities.size() == 20u);
    for (int i = 0; i < 20; i++)
    {
        const Mesh &was = getmesh(*scene, i), &is = getmesh(*loaded, i);
        EXPECT_EQ(is.GetVertexPosition(0), was.GetVertexPosition(0));
        EXPECT_EQ(is.indices, was.indices);
    }
}

TEST_F(Maps, EveryKindComesBackAndSavesTheSameBytes)
{
    const auto scene = MakeLevel();
    ASSERT_TRUE(scene->Save(u"a.map") && scene->Save(u"again.map"));
    EXPECT_TRUE(Get("a.map") == Get("again.map"));
    const auto [document, block] = Split("a.map");
    // Two meshes serve three models: the first box and its instance share one, and the other
    // belongs to the second box and to level 2 of the first.
    EXPECT_EQ(document["scene"]["meshes"].size(), 2u);
    EXPECT_EQ(document["scene"]["materials"].size(), 1u);
    // The block from Split begins with one byte that is not data, so a remainder of 1 means that
    // the data behind it fills whole groups of four bytes.
    EXPECT_EQ(block.size() % 4, 1u);

    const auto loaded = LoadMap(world, u"a.map");
    ASSERT_TRUE(loaded && loaded->Save(u"b.map"));
    // The loop indexes both lists by the same number, so a missing entity has to stop the test
    // here.
    ASSERT_EQ(loaded->entities.size(), scene->entities.size());
    for (size_t i = 0; i < scene->entities.size(); i++)
    {
        // Through references to a polymorphic class typeid gives the type of the actual object, so
        // an entity that came back as a plainer kind is noticed.
        const Entity &was = *scene->entities[i], &is = *loaded->entities[i];
        EXPECT_STREQ(typeid(is).name(), typeid(was).name());
        EXPECT_EQ(is.localbounds.size, was.localbounds.size) << typeid(was).name();
    }
    ExpectSameMap("a.map", "b.map");
    EXPECT_THAT(Get("b.map"), HasSubstr(R"("base": "a.map")"));

    const auto &box = dynamic_cast<Model&>(*loaded->entities[0]), &twin = dynamic_cast<Model&>(*box.kids[0]);
    // Compares the pointers, not the contents: the sharing itself has to survive, or a change to
    // one mesh would no longer reach the other model.
    EXPECT_EQ(box.GetMesh(0), twin.GetMesh(0));
    // Level 1 was left empty in the level that was saved. The mesh must return to level 2 and not
    // slide down into the gap.
    EXPECT_TRUE(box.CountMeshes(1) == 0 && box.CountMeshes(2) == 1);
    EXPECT_TRUE(box.GetMesh(0)->materials[0]->GetTexture());

    // The text grows, so the block moves.
    loaded->entities[0]->name = u"A much longer name";
    ASSERT_TRUE(loaded->Save(u"c.map") && loaded->Reload(u"c.map") && loaded->Save(u"d.map"));
    ExpectSameMap("c.map", "d.map");
    EXPECT_THAT(log.GetErrors(), IsEmpty());
}

// A reference whose file is missing leaves the entity without a material, but the scene must
// remember the reference, or loading and saving a map on a machine that lacks a file would lose it
// for good.
TEST_F(Maps, WhatCannotBeFoundIsWrittenBackWordForWord)
{
    ASSERT_TRUE(MakeLevel()->Save(u"a.map"));
    auto [document, block] = Split("a.map");
    json &environment = document["scene"]["environment"], &paint = document["scene"]["materials"][0];
    environment["effects"] = json::array({ { { "path", "Effects/Gone.fx" } } });
    environment["skybox"] = { { "path", "gone.dds" }, { "package", "gone.zip" } };
    paint["texture1"] = "gone.png";
    paint["texturesampler1"] = { { "clamp", { true, false, false } }, { "filter", 1 } };
    paint["shaderfamily"] = "Shaders/Gone.fam";
    Put("a.map", document.dump() + block);

    // In another folder nothing is where its path says.
    CreateDir(u"Elsewhere");
    ASSERT_TRUE(ChangeDir(u"Elsewhere"));
    const auto scene = LoadMap(world, u"../a.map");
    // Changes back first and looks at the scene second. In the other order a failed load would
    // skip the change, and later steps would run in the wrong folder.
    ASSERT_TRUE(ChangeDir(u"..") && scene);
    // Index 1 is the box with the stone file. The one at index 0 uses paint, which lies inside the
    // map and is found from any folder.
    auto& box = dynamic_cast<Model&>(*scene->entities[1]);
    const auto decal = scene->entities[3], emitter = scene->entities[4], sprite = scene->entities[11];
    EXPECT_FALSE(box.GetMesh(0)->GetMaterial() || decal->GetMaterial() || emitter->GetMaterial());
    EXPECT_FALSE(sprite->GetMaterial() || dynamic_cast<Terrain&>(*scene->entities[12]).GetLayerMaterial(0));
    ASSERT_TRUE(scene->Save(u"b.map"));
    ExpectSameMap("a.map", "b.map");

    // What a script has assigned meanwhile is saved, and a reload finds the others.
    ASSERT_TRUE(CreateMaterial()->Save(u"new.mat"));
    decal->SetMaterial(LoadMaterial(u"new.mat"));
    // Setting null counts as an assignment too. The remembered reference must not come back with
    // the next save, although the material is null both before and after this call.
    emitter->SetMaterial(nullptr);
    // The working folder is the original one again, so the reload finds stone.mat for the box and
    // the sprite, which nobody has touched since.
    ASSERT_TRUE(scene->Save(u"c.map") && scene->Reload(u"c.map"));
    EXPECT_TRUE(decal->GetMaterial()->path.ends_with(u"new.mat") && !emitter->GetMaterial());
    for (const auto& material : { box.GetMesh(0)->GetMaterial(), sprite->GetMaterial() })
        EXPECT_TRUE(material && material->path.ends_with(u"stone.mat"));
}

TEST_F(Maps, AModelFileBringsItsOwnMeshesAndLimbs)
{
    Put("arm.gltf", R"({ "asset": { "version": "2.0" }, "scene": 0, "scenes": [{ "nodes": [0] }],
        "nodes": [{ "name": "arm", "children": [1] }, { "name": "hand", "mesh": 0, "translation": [0, 1, 0] }],
        "meshes": [{ "primitives": [{ "attributes": { "POSITION": 0 } }] }],
        "accessors": [{ "bufferView": 0, "componentType": 5126, "count": 3, "type": "VEC3" }],
        "bufferViews": [{ "buffer": 0, "byteLength": 36 }], "buffers": [{ "uri": "arm.bin", "byteLength": 36 }] })");
    // Three corners of three floats make 9 * 4 = 36 bytes, the byteLength that the JSON above
    // promises.
    const float corners[9] = { 0, 0, 0, 1, 0, 0, 0, 1, 0 };
    Put("arm.bin", std::string(reinterpret_cast<const char*>(corners), sizeof corners));
    const auto arm = LoadModel(world, u"arm.gltf");
    ASSERT_TRUE(arm && arm->FindChild(u"hand"));
    // Moves the limb away from the (0, 1, 0) in the model file, so the test can tell a saved
    // change from the file's own value.
    arm->FindChild(u"hand")->SetPosition(0, 2, 0);
    // With false the light takes its place relative to the hand and so sits at (0, 2, 0) in the
    // world, which is the position checked at the end.
    CreatePointLight(world)->SetParent(arm->FindChild(u"hand"), false);
    ASSERT_TRUE(MakeScene({ arm })->Save(u"a.map") && arm->SaveAsScene(u"arm.pfb"));
    // The mesh can be had from arm.gltf, so the map carries no copy of it and the binary part
    // stays empty.
    EXPECT_THAT(Split("a.map").second, IsEmpty());

    const auto loaded = LoadMap(world, u"a.map");
    ASSERT_TRUE(loaded && loaded->Save(u"b.map"));
    ExpectSameMap("a.map", "b.map");
    for (const auto& root : { loaded->entities[0], LoadPrefab(world, u"arm.pfb") })
    {
        const auto hand = std::dynamic_pointer_cast<Model>(root->FindChild(u"hand"));
        // A count of one shows that the mesh from the model file and the entry in the map have not
        // been added up, and that the light was attached once.
        ASSERT_TRUE(hand && hand->CountMeshes() == 1 && hand->kids.size() == 1);
        EXPECT_EQ(hand->kids[0]->GetPosition(true), Vec3(0, 2, 0));
    }
}

TEST_F(Maps, ClothesMoveWithTheFigureAlsoInCopiesAndMaps)
{
    ASSERT_TRUE(Dancer(world).model->Save(u"dancer.mdl"));
    ASSERT_TRUE(LoadModel(world, u"dancer.mdl")->SaveAsScene(u"coat.pfb"));
    const auto figure = LoadModel(world, u"dancer.mdl"), parrot = LoadModel(world, u"dancer.mdl"),
               leash = LoadModel(world, u"dancer.mdl"),
               coat = std::dynamic_pointer_cast<Model>(LoadPrefab(world, u"coat.pfb"));
    // The chain is figure, shoulder, coat, parrot, leash, each the kid of the one before. Coat and
    // leash use the skeleton of the figure, while the parrot between them keeps its own, so
    // sharing can't be worked out from the direct parent alone.
    const auto shoulder = CreatePivot(world);
    shoulder->SetParent(figure);
    coat->SetParent(shoulder);
    coat->SetSkeleton(figure->skeleton);
    parrot->SetParent(coat);
    leash->SetParent(parrot);
    leash->SetSkeleton(figure->skeleton);

    const auto scene = MakeScene({ figure });
    ASSERT_TRUE(scene->Save(u"dressed.corvane") && figure->SaveAsScene(u"dressed.pfb"));
    const auto loaded = LoadMap(world, u"dressed.corvane");
    // Four ways to duplicate the figure have to agree: a copy, an instance, a map and a prefab.
    for (const auto& other : { figure->Copy(world), figure->Instantiate(world), loaded->entities.at(0),
                               std::shared_ptr<Entity>(LoadPrefab(world, u"dressed.pfb")) })
    {
        const auto skeletonof = [](const std::shared_ptr<Entity>& entity)
        { return std::dynamic_pointer_cast<Model>(entity)->skeleton; };
        const auto shared = skeletonof(other);
        const auto othercoat = other->kids.at(0)->kids.at(0);
        // The duplicate needs a skeleton of its own, or animating it would move the original as
        // well. Its coat and leash must then follow the new skeleton and its parrot neither of the
        // two.
        EXPECT_NE(shared, figure->skeleton);
        EXPECT_EQ(skeletonof(othercoat), shared);
        const auto otherparrot = othercoat->kids.at(0);
        EXPECT_NE(skeletonof(otherparrot), shared);
        EXPECT_EQ(skeletonof(otherparrot->kids.at(0)), shared);
    }
    // A coat copied without its figure must let go of the figure's skeleton too.
    EXPECT_NE(std::dynamic_pointer_cast<Model>(coat->Copy(world))->skeleton, figure->skeleton);
}

TEST_F(Maps, AProbesPicturesTravelInTheBlock)
{
    const auto probe = CreateProbe(world);
    for (int face = 0; face < 6; face++)
    {
        probe->diffuseimages.push_back(MakePicture(4, TEXTURE_BC6H));
        // Each of the six faces adds three sizes, largest first, which makes the 6 * 3 = 18
        // pictures expected after loading.
        for (const int size : { 4, 2, 1 }) probe->specularimages.push_back(MakePicture(size));
    }
    ASSERT_TRUE(MakeScene({ CreateBox(world), probe })->Save(u"a.map"));
    const auto loaded = LoadMap(world, u"a.map");
    ASSERT_TRUE(loaded && loaded->Save(u"b.map"));
    EXPECT_EQ(dynamic_cast<Probe&>(*loaded->entities[1]).specularimages.size(), 18u);
    ExpectSameMap("a.map", "b.map");
}

TEST_F(Maps, ANavigationMeshFindsPathsWithoutBeingBuiltAgain)
{
    const auto floor = CreateBox(world, 12, 1, 12);
    floor->SetPosition(50, -0.5f, 0);
    floor->SetNavObstacle(true);
    const auto navmesh = CreateNavMesh(world, 4, 2, 3);
    navmesh->SetPosition(50, 0, 0);
    navmesh->Build();
    const auto scene = CreateScene();
    scene->AddNavMesh(navmesh);
    ASSERT_TRUE(scene->Save(u"a.map"));

    // The new world has no floor, and the floor was not added to the scene either. A path can
    // therefore come from the saved tiles alone, not from building the mesh again.
    const auto loaded = LoadMap(CreateWorld(), u"a.map");
    ASSERT_TRUE(loaded && loaded->navmeshes.size() == 1 && loaded->Save(u"b.map"));
    EXPECT_GE(loaded->navmeshes[0]->PlotPath(Vec3(46, 0, -4), Vec3(54, 0, 4)).size(), 2u);
    ExpectSameMap("a.map", "b.map");

    auto [document, block] = Split("a.map");
    log.Clear();
    // The mesh has 2 * 3 = 6 tiles with a table entry of 16 bytes each, so the last entry is
    // number 5. Behind the leading byte of the block, byte 7 of that entry is at 1 + 80 + 7 = 88.
    // The new value sends the offset far outside the block.
    block[1 + 16 * 5 + 7] = 0x7f; // the offset of the last tile
    Put("tile.map", document.dump() + block);
    EXPECT_EQ(LoadMap(world, u"tile.map")->navmeshes.size(), 1u);
    // A table of 1000 * 1000 entries at 16 bytes would need 16,000,000 bytes, far more than the
    // block holds. One bad tile costs just that tile, but a table that doesn't fit costs the whole
    // navigation mesh; the map loads in both cases.
    document["scene"]["navmeshes"][0]["tilecount"] = { 1000, 1000 };
    Put("table.map", document.dump() + block);
    EXPECT_THAT(LoadMap(world, u"table.map")->navmeshes, IsEmpty());
    // Exactly one line for each of the two loads, in that order. The second block still contains
    // the bad tile, but the table is refused before any tile is reported.
    EXPECT_THAT(log.GetErrors(), ElementsAre(HasSubstr("A tile of"), HasSubstr("The tile table")));
}

TEST_F(Maps, TheEnvironmentReachesTheWorldAndTheMapsOwnCameras)
{
    ASSERT_TRUE(SaveTexture(u"sky.dds", TEXTURE_CUBE, std::vector(6, MakePicture(4)), 6));
    ASSERT_TRUE(CreateMaterial()->Save(u"packed.mat"));
    {
        // The inner scope lets go of the package once it is closed, so the loads below read a
        // finished archive.
        const auto package = CreatePackage(u"data.zip");
        package->AddFile(u"Sky/packed.dds", LoadBuffer(u"sky.dds"));
        package->AddFile(u"Sky/packed.mat", LoadBuffer(u"packed.mat"));
        ASSERT_TRUE(package->Close());
    }
    // Two entries are faulty on purpose: fogrange has one number instead of two, and missing.fx
    // does not exist. Neither may stop the rest of the environment from being applied.
    json document = json::parse(R"({ "scene": { "entities": [{ "camera": {} },
        { "sprite": { "material": { "path": "Sky/packed.mat", "package": "data.zip" } } }], "environment": {
        "fog": true, "fogcolor": [1, 0, 0, 1], "fogrange": [5], "ambientlight": [0.5, 0.25, 0], "iblintensity": 3,
        "suncolor": [1, 0.5, 0.25], "sunangle": [45, 90],
        "effects": [{ "path": "missing.fx" }], "skybox": { "path": "sky.dds" },
        "diffusereflection": { "path": "Sky/packed.dds", "package": "data.zip" } } } })");
    const json effect = { { "path", "Effects/Refraction.fx" } }; // the engine's own, wherever that is installed
    document["scene"]["environment"]["effects"].push_back(effect);
    Put("a.map", document.dump());

    // The returned scene is dropped at once; what counts is that the flag kept the sky away from
    // the world.
    ASSERT_TRUE(LoadMap(world, u"a.map", LOAD_SKIP_ENVIRONMENT));
    EXPECT_FALSE(world->GetEnvironmentMap());
    const auto scene = LoadMap(world, u"a.map");
    const auto& camera = dynamic_cast<Camera&>(*scene->entities[0]);
    // The short fogrange is not applied in part: the 5 appears nowhere and the range is 0 to 1000.
    EXPECT_TRUE(camera.GetFog() && camera.GetFogColor() == Vec4(1, 0, 0, 1) && camera.GetFogRange() == Vec2(0, 1000));
    // Two effects are listed, but the one without a file is left out of the camera.
    EXPECT_EQ(camera.CountPostEffects(), 1);
    // Fog goes to the cameras of the map, so a camera made afterwards has none, while ambient
    // light and iblintensity belong to the world and are checked there.
    EXPECT_FALSE(CreateCamera(world)->GetFog());
    EXPECT_TRUE(world->GetAmbientLight() == Vec3(0.5f, 0.25f, 0) && world->GetIblIntensity() == 3);

    ASSERT_TRUE(scene->Save(u"b.map"));
    const json saved = Split("b.map").first["scene"];
    for (const char* key :
         { "skybox", "diffusereflection", "fogcolor", "ambientlight", "effects", "suncolor", "sunangle" })
        EXPECT_EQ(saved["environment"].value(key, json()), document["scene"]["environment"][key]);
    EXPECT_EQ(saved["entities"][1]["sprite"]["material"], document["scene"]["entities"][1]["sprite"]["material"]);

    // A rotation of three numbers makes the whole load fail, after which a new camera must still
    // come without fog.
    document["scene"]["entities"].push_back({ { "rotation", { 1, 2, 3 } } });
    Put("a.corvane", document.dump());
    EXPECT_FALSE(LoadMap(world, u"a.corvane"));
    EXPECT_FALSE(CreateCamera(world)->GetFog());
}

// If an element names several kinds, a fixed order decides and not the order in the text: the
// first one lists camera before model and becomes a Model. Likewise the spelling pointLight wins
// over pointlight, giving range 7 and not 9.
TEST_F(Maps, TheFirstKindDecidesAndAFailedElementLeavesNothing)
{
    const auto scene = LoadEntities(R"(
        { "camera": {}, "model": {} },
        { "pointLight": { "range": [1, 7] }, "pointlight": { "range": [1, 9] } },
        { "prefabuuid": "x", "model": {} },
        { "particleemitter": { "particlecount": 100.0 } }, { "terrain": { "size": [64, 64, 64] } },
        { "uuid": "bad", "probe": { "render": [1, 2, 3, 4, 5, 6] }, "kids": [{ "uuid": "kid" }] })");
    ASSERT_EQ(scene->entities.size(), 3u);
    EXPECT_TRUE(std::dynamic_pointer_cast<Model>(scene->entities[0]));
    EXPECT_EQ(dynamic_cast<PointLight&>(*scene->entities[1]).GetRange().y, 7);
    EXPECT_TRUE(std::dynamic_pointer_cast<Pivot>(scene->entities[2]));
    // The world holds as many entities as the scene has roots, so neither a half-made entity nor
    // the kid of a failed element has stayed behind.
    EXPECT_EQ(world->GetEntities().size(), 3u);
}

TEST_F(Maps, ComponentsAreLoadedAndWiredBeforeAnyStartsAndKeepTheirWiring)
{
    // The target of a is its kid, which is loaded later, so references can be resolved only when
    // all entities exist. An unknown component, a connection with missing fields and a component
    // whose value is a number must not spoil the load.
    const auto first = LoadEntities(R"(
        { "name": "a", "uuid": "1", "group": "g", "components": { "Spy": { "target": "2" }, "Unknown": {} },
          "connections": [{ "component": "Spy", "output": "Use", "targetentity": "2", "targetcomponent": "Spy",
                            "input": "Open" }, { "component": "Spy" }],
          "kids": [{ "name": "b", "uuid": "2", "static": true, "components": { "Spy": 5 } }] })");
    // Checked before the second load, which would add its own lines to the shared journal. All
    // loading comes before the first start.
    EXPECT_THAT(Spy::journal, ElementsAre("load a", "load b", "start a", "start b"));
    ASSERT_TRUE(first->Save(u"saved.map"));
    EXPECT_EQ(Split("saved.map").first["scene"]["entities"][0]["group"], "g");
    for (const auto& scene : { first, LoadMap(world, u"saved.map") })
    {
        const auto a = scene->GetEntity("1"), b = scene->GetEntity("2");
        GetSpy(a).FireOutputs(u"Use");
        // Exactly one Open per scene: the connection must be neither lost nor made twice by saving
        // and loading.
        EXPECT_THAT(GetSpy(b).inputs, ElementsAre("Open"));
        EXPECT_EQ(GetSpy(a).target.lock(), b);
        EXPECT_TRUE(b->isstatic && !a->isstatic && a->collisionreporting);
    }
}

TEST_F(Maps, ScriptsLoadSaveAndReload)
{
    SetLuaGlobal("world", world);
    PutEntities("a.map", R"({ "uuid": "1", "components": { "Door": { "speed": 2, "other": "2" } } }, { "uuid": "2" })");
    // The hook raises an error for Broken, and that method is then missing from the door while the
    // load goes on. Passing 9 to the first save writes speed 9 to the stream but leaves the door
    // at 2, so b.map gets 2; the two reloads tell them apart. The stream has to be rewound before
    // it is read. AddEntity counts from 0 although Lua lists count from 1, so entities[2] yields
    // 1.
    EXPECT_TRUE(RunLua(R"(
        local Door, calls, extra = { shared = {} }, {}, {}
        function Door:Load(properties, stream, scene, flags, given) self.given = given end
        function Door:Save(properties, stream, scene, flags, given) properties.speed = given or self.speed end
        function Door:Start() assert(self.other ~= nil) end
        function Door:Broken() end
        RegisterComponent("Door", Door)
        function __WrapComponentMethod__(component, key, method)
            assert(key ~= "Broken")
            return function(...) calls[#calls + 1] = key return method(...) end
        end

        local scene = LoadMap(world, "a.map", 0, extra)
        local door = scene.entities[1].door
        assert(table.concat(calls, " ") == "Load Start" and door.Broken == nil)
        assert(door.given == extra and door.shared == Door.shared and door.other == scene:GetEntity("2"))
        assert(scene.path:find("a.map") and #scene.navmeshes == 0 and #scene.debug.entities == 2)
        assert(tostring(scene):find("^Scene: 0x%x+$"))
        assert(scene:AddEntity(nil) == -1 and scene:AddEntity(scene.entities[2]) == 1)

        local stream = CreateBufferStream()
        assert(scene:Save(stream, 0, 9) and scene:Save("b.map"))
        stream:Seek(0)
        assert(scene:Reload(stream, 0, "text") and door.speed == 9 and door.given == "text")
        assert(scene:Reload("b.map") and door.speed == 2 and not scene:Reload("missing.map"))
        assert(LoadScene(nil, "a.map") == nil and LoadMap(world, "missing.map") == nil)
        assert(LoadPrefab(world, "missing.pfb") == nil and #CreateMap().entities == 0)
        function Door:Start() error("from the script") end)"));
    // Start was replaced at the end of the script, after the component had been registered. The
    // new version still runs, and its error must reach the calling script as well as the log.
    EXPECT_FALSE(RunLua("LoadMap(world, 'a.map')"));
    EXPECT_GT(log.Count("from the script"), 0);
}

TEST_F(Maps, ComponentsThatNameEachOtherGoWithTheScene)
{
    SetLuaGlobal("world", world);
    PutEntities("a.map", R"({ "uuid": "1", "components": { "Link": { "next": "2", "own": "1" } } },
        { "uuid": "2", "components": { "Link": { "next": "1", "plain": "4" } },
          "kids": [ { "uuid": "3", "components": { "Link": { "next": "2", "changed": "2" } } } ] }, { "uuid": "4" })");
    // Entities 1 and 2 name each other and 1 also names itself, which would be a leak if each
    // reference simply held its target. A reference set to nil must stay nil and not return to the
    // value from the map.
    ASSERT_TRUE(RunLua(R"(
        RegisterComponent("Link", { next = "default" })
        local scene = LoadMap(world, "a.map")
        local a, b, kid = scene:GetEntity("1"), scene:GetEntity("2"), scene:GetEntity("3")
        assert(a.link.next == b and b.link.next == a and a.link.own == a and kid.link.next == b)
        assert(kid:Copy(world).link.next == b and kid.link.debug.next == b)
        kid.link.changed = nil
        assert(kid.link.changed == nil)
        kept = b)"));
    // The script's locals are gone and the global kept is the only way in. Entities 1 and 4 must
    // live on because entity 2 names them.
    EXPECT_TRUE(RunLua("collectgarbage() assert(kept.link.next.link.next == kept and kept.link.plain)"));
    EXPECT_TRUE(RunLua("kept = nil collectgarbage()"));
    // With the last outside reference gone the whole ring has to go, including the entity that
    // names itself.
    EXPECT_THAT(world->GetEntities(), IsEmpty());
}

TEST_F(Maps, AFailedSaveLeavesTheOldFile)
{
    const auto root = CreateBox(world), kid = CreateBox(world);
    kid->SetParent(root);
    // The component sits on the kid, so its refusal comes from below the root and has to be passed
    // up to the save.
    const auto spy = AddSpy(kid);
    const auto scene = MakeScene({ root });
    ASSERT_TRUE(scene->Save(u"a.map"));
    const std::string good = Get("a.map");
    // A neighbour with a similar name must survive each failed save, so no attempt may remove or
    // overwrite it before the new map is complete.
    Put("a.map.bin", "side");

    EXPECT_FALSE(scene->Save(u"missing/a.map"));
    EXPECT_THAT(log.GetErrors(), IsEmpty());
    // On Linux each write to this device fails as if the disk were full. The empty scene in the
    // next step is so short that its error may show only when buffers are flushed, and it must be
    // noticed there too.
    EXPECT_FALSE(scene->Save(WriteFile(u"/dev/full")));
    EXPECT_FALSE(MakeScene({})->Save(WriteFile(u"/dev/full")));
    log.Clear();
    spy->refuses = true;
    EXPECT_FALSE(scene->Save(u"a.map"));
    EXPECT_THAT(log.GetErrors(), ElementsAre("Error: Failed to save scene."));
    EXPECT_TRUE(Get("a.map") == good && Get("a.map.bin") == "side");
    spy->refuses = false;
    quillmere::table* inner = &kid->properties;
    // Each round nests one more table. Together with the levels of scene, root and kid around
    // them, 998 are too deep to be read back, so the save has to refuse instead of replacing a
    // good file.
    for (int depth = 0; depth < 998; depth++) inner = &(*inner)["inner"];
    EXPECT_FALSE(scene->Save(u"a.map")) << "no reader would take it";
    // Needed for the steps below, which would otherwise fail because of the depth and not because
    // of the limit on the file size.
    kid->properties.Clear();

    // The disk fills up in the text, then in the binary block.
    rlimit before;
    getrlimit(RLIMIT_FSIZE, &before);
    // By default this signal ends the process when a file grows past the limit. Ignored, it lets
    // the write fail with an error that the save can report.
    signal(SIGXFSZ, SIG_IGN);
    for (const size_t room : { size_t(100), good.size() - 100 })
    {
        // Lowers the soft limit and keeps the hard one, since an ordinary process could not raise
        // that again afterwards.
        const rlimit limit{ room, before.rlim_max };
        log.Clear();
        setrlimit(RLIMIT_FSIZE, &limit);
        // The result is kept until the limit is restored, because the test's own output may go to
        // a file and would be cut off by the same limit.
        const bool saved = scene->Save(u"a.map");
        setrlimit(RLIMIT_FSIZE, &before);
        EXPECT_FALSE(saved);
        EXPECT_THAT(log.GetErrors(), ElementsAre("Error: Failed to save scene."));
        EXPECT_TRUE(Get("a.map") == good);
    }
    EXPECT_TRUE(scene->Save(u"a.map"));
    // After a successful save the old side file is gone as well, and none of the failed attempts
    // has left a temporary file.
    EXPECT_THAT(List(), ElementsAre("a.map"));
}

TEST_F(Maps, WhatASaveWroteLoadsUnderAnyName)
{
    for (const char16_t* name : { u"castle", u"castle.sav" })
    {
        ASSERT_TRUE(MakeScene({ CreateBox(world) })->Save(name));
        const auto scene = LoadMap(CreateWorld(), name);
        EXPECT_TRUE(scene && scene->entities.size() == 1);
    }
    EXPECT_THAT(log.GetErrors(), IsEmpty());
    // Being readable JSON is not enough: a glTF file is no map and must be refused. This comes
    // after the check for an empty log because a refusal writes an error.
    ASSERT_TRUE(CreateBox(world)->SaveGltf(u"box.gltf"));
    EXPECT_FALSE(LoadMap(world, u"box.gltf"));
}

TEST_F(Maps, ALongChainOfKidsIsRefusedWithLittleStack)
{
    // emplace_back returns the new last element, so end()[-2] is the one added before it. Each
    // pivot becomes the kid of its predecessor, 4000 levels deep.
    std::vector<std::shared_ptr<Entity>> chain{ CreatePivot(world) };
    while (chain.size() < 4000) chain.emplace_back(CreatePivot(world))->SetParent(chain.end()[-2], false);
    const auto scene = MakeScene({ chain[0] });

    rlimit before;
    getrlimit(RLIMIT_STACK, &before);
    // One MiB for 4000 levels leaves about 262 bytes per level, too little for a save that calls
    // itself all the way down. It has to give up at some depth instead of running out of stack.
    const rlimit little{ 1 << 20, before.rlim_max };
    setrlimit(RLIMIT_STACK, &little);
    EXPECT_FALSE(scene->Save(u"a.map"));
    setrlimit(RLIMIT_STACK, &before);
}

TEST_F(Maps, AReloadPutsBackWhatExistsAndMakesNothing)
{
    const auto root = CreatePivot(world), kid = CreatePivot(world);
    kid->SetParent(root);
    kid->SetPosition(1, 0, 0);
    const auto scene = MakeScene({ root, CreatePivot(world) });
    ASSERT_TRUE(scene->Save(u"a.map"));
    // The map still lists this pivot, but the reload must not make it again; the count of three
    // below stands for root, kid and late.
    scene->RemoveEntity(scene->entities[1]);
    root->SetPosition(500, 0, 0);
    kid->SetPosition(7, 7, 7);
    const auto late = CreatePivot(world);
    // With false, late sits exactly where its kid parent is, so it has to follow when the reload
    // moves that parent, although the map has no entry for late.
    late->SetParent(kid, false);
    EXPECT_THAT(world->GetEntitiesInArea(Vec3(-2), Vec3(2)), IsEmpty());

    ASSERT_TRUE(scene->Reload(u"a.map"));
    EXPECT_EQ(late->GetPosition(true), Vec3(1, 0, 0));
    // The kid is back at (1, 0, 0), inside the area, but just the root is listed.
    EXPECT_THAT(world->GetEntitiesInArea(Vec3(-2), Vec3(2)), ElementsAre(root));
    EXPECT_EQ(world->GetEntities().size(), 3u);

    // Names the root as its own kid. The reload must cope with this instead of following the ring
    // or hanging an entity under itself.
    const json self = { { "uuid", std::string(root->uuid) } };
    PutEntities("ring.map", json({ { "uuid", self["uuid"] }, { "kids", json::array({ self }) } }).dump());
    EXPECT_TRUE(scene->Reload(u"ring.map"));
    Put("cut.map", "{ \"scene\": {");
    EXPECT_FALSE(scene->Reload(u"cut.map"));
    EXPECT_EQ(log.GetErrors().size(), 1u);
}

TEST_F(Maps, AReloadRestoresTheDefaultsThatASaveLeavesOut)
{
    const auto root = CreatePivot(world), coin = CreatePivot(world);
    coin->SetParent(root);
    const auto scene = MakeScene({ root });
    ASSERT_TRUE(scene->Save(u"a.map"));
    coin->name = u"taken";
    coin->SetHidden(true);
    coin->SetColor(1, 0, 0);
    coin->SetEmissionColor(0, 0, 0);
    coin->SetTextureOffset(1, 2);
    coin->SetTextureScale(3, 4);
    coin->SetMass(2);
    coin->SetVelocity(1, 0, 0);
    coin->SetAngularVelocity(0, 1, 0);

    json patch = { { "uuid", std::string(root->uuid) } };
    patch["kids"][0] = { { "uuid", std::string(coin->uuid) }, { "position", { 0, 7, 0 } } };
    // Loads a part of an entity: what the patch doesn't mention keeps its value. A reload from a
    // saved map is different, as a key missing there stands for the default.
    ASSERT_TRUE(scene->LoadEntityJson(patch, nullptr, 0, nullptr));
    EXPECT_TRUE(coin->position.y == 7 && coin->hidden && coin->mass == 2); // it is no save: the rest stays

    ASSERT_TRUE(scene->Reload(u"a.map"));
    coin->SetPhysicsMode(PHYSICS_DISABLED); // which no load applies
    ASSERT_TRUE(scene->Save(u"b.map"));
    // The files agree only if the reload has undone each of the changes made to the coin above,
    // since a value left over would appear in b.map.
    ExpectSameMap("a.map", "b.map");
}

TEST_F(Maps, AKidWithAMassIsSavedWhereItsParentLeftIt)
{
    const auto cart = CreatePivot(world), crate = CreatePivot(world);
    crate->SetParent(cart);
    crate->SetPosition(1, 2, 0);
    crate->SetMass(5);
    // With a mass the crate does not follow: it stays at x = 1, which is now -9 as seen from the
    // cart. Writing the old local 1 would place it at 11 after loading.
    cart->SetPosition(10, 0, 0);
    ASSERT_TRUE(MakeScene({ cart })->Save(u"a.map"));

    const auto elsewhere = CreateWorld();
    const auto loaded = LoadMap(elsewhere, u"a.map");
    EXPECT_EQ(loaded->entities.at(0)->kids.at(0)->GetPosition(true), Vec3(1, 2, 0));
}

TEST_F(Maps, ARiderWhomTheMapLeavesOutComesBackWithItsCart)
{
    const auto cart = CreatePivot(world), rider = CreatePivot(world);
    rider->SetMass(5);
    rider->SetPhysicsMode(PHYSICS_DISABLED);
    // Keeps the rider out of the map, so the reload finds no entry for it, and its place has to
    // follow from that of the cart.
    rider->properties["save"] = false;
    rider->SetParent(cart);
    const auto scene = MakeScene({ cart });
    ASSERT_TRUE(scene->Save(u"a.map"));
    cart->SetPosition(10, 0, 0);
    ASSERT_TRUE(scene->Reload(u"a.map"));
    EXPECT_EQ(rider->GetPosition(true), Vec3());
}

TEST_F(Maps, AFailedLoadGivesTheWorldItsUuidsBack)
{
    const auto scene = LoadEntities(R"({ "uuid": "1" })");
    // The first element takes over uuid 1 before the null in the second one makes the load fail.
    // The lookup must then lead to the earlier entity again and not to nothing.
    EXPECT_FALSE(LoadEntities(R"({ "uuid": "1" }, { "color": [1, 1, 1, null] })"));
    EXPECT_EQ(world->GetEntity("1"), scene->entities[0]);
}

TEST_F(Maps, OfAMapThatWasLoadedTwiceTheWorldFindsWhatLives)
{
    constexpr const char* MAP = R"({ "uuid": "1", "kids": [ { "uuid": "2" } ] })";
    auto first = LoadEntities(MAP), second = LoadEntities(MAP);
    EXPECT_EQ(first->GetEntity("2")->GetUuid(), "2"); // which changes nothing
    // While both scenes live, the world answers with the entity loaded last, but each scene finds
    // its own.
    EXPECT_EQ(world->GetEntity("2"), second->GetEntity("2"));
    // Releasing the newer scene must hand its uuids back to the older one. The last lines try the
    // reverse, where releasing the older must not take them from the newer.
    second = nullptr;
    EXPECT_TRUE(first->GetEntity("2"));
    EXPECT_EQ(world->GetEntity("2"), first->GetEntity("2"));
    second = LoadEntities(MAP);
    first = nullptr;
    EXPECT_EQ(world->GetEntity("1"), second->entities[0]);
}

TEST_F(Maps, ALoadedSceneKeepsNoKidThatHasLeftItsParent)
{
    const auto scene = LoadEntities(R"({ "uuid": "1", "kids": [ { "uuid": "2" } ] })");
    // Once detached, the kid has no owner but the temporary pointer in this statement and is
    // destroyed at its end. A scene that held its kids itself would keep it alive.
    scene->GetEntity("2")->SetParent(nullptr);
    EXPECT_FALSE(scene->GetEntity("2") || world->GetEntity("2"));
    EXPECT_EQ(world->GetEntities().size(), 1u);
}

TEST_F(Maps, NoValueOfAnotherTypeOrSizeDoesHarm)
{
    auto level = MakeLevel();
    level->AddNavMesh(CreateNavMesh(world, 4, 1, 1));
    ASSERT_TRUE(level->Save(u"a.map"));
    // Releases the level, so that the loads below do not share their uuids with living originals.
    level.reset();
    const auto [whole, block] = Split("a.map");
    // Besides wrong types these include numbers at the edges: 4000000000 fits 32 bits without a
    // sign but not with one, and 1e300 is too large for a float.
    const json others = json::parse(R"([null, true, -1, 0, 4000000000, 1e300, "x", [], {}])");

    std::set<std::string> tried; // the keys that all entities have are tried for the first one only
    for (const json& entity : whole["scene"]["entities"])
    {
        json document = { { "scene", { { "entities", json::array({ entity }) } } } };
        // The first document also carries the environment, meshes, materials and navigation mesh,
        // so their keys get tried once. Later ones hold a single entity without these tables,
        // which makes references to them dangle as well.
        if (tried.empty()) document["scene"] = whole["scene"], document["scene"]["entities"] = json::array({ entity });
        std::vector<json::json_pointer> places;
        ListPlaces(document, json::json_pointer(), places);
        for (const auto& place : places)
        {
            // Each entity is at index 0 of its document, so a key they have in common, such as
            // /scene/entities/0/color, gives the same text and is skipped from the second time on.
            if (!tried.insert(place.to_string()).second) continue;
            for (const json& other : others)
            {
                json changed = document;
                // The first place is the empty pointer, which replaces the whole document by the
                // other value.
                changed[place] = other;
                ASSERT_NO_FATAL_FAILURE(ExpectLoadOrRefusal(changed.dump() + block, place.to_string() + other.dump()));
            }
        }
    }
}

TEST_F(Maps, NoCutOrChangedByteDoesHarm)
{
    const auto brush = CreateBoxBrush(world);
    brush->Build();
    CreateBox(world)->SetParent(brush);
    ASSERT_TRUE(MakeScene({ brush })->Save(u"a.map"));
    const auto [document, block] = Split("a.map");
    const std::string good = document.dump() + block;
    // A fixed seed makes this generator yield the same numbers on each run, so a failure can be
    // repeated.
    std::mt19937 random(1);
    for (int i = 0; i < 1000; i++)
    {
        const size_t place = random() % good.size();
        std::string changed = good;
        changed[place] = static_cast<char>(random());
        ASSERT_NO_FATAL_FAILURE(ExpectLoadOrRefusal(changed, "changed at " + std::to_string(place)));
        // Keeps the bytes before the chosen place, so the file may be empty and always lacks at
        // least its last byte.
        ASSERT_NO_FATAL_FAILURE(ExpectLoadOrRefusal(good.substr(0, place), "cut at " + std::to_string(place)));
    }
    // A reader that calls itself for each bracket without a limit would run out of stack on
    // 100,000 of them.
    ExpectLoadOrRefusal(std::string(100000, '['), "deep");
}
