#include "Tests/OldMaps/OldMap.h"

#include "Brushes/Brush.h"
#include "Entities/Cameras/Camera.h"
#include "Entities/Lights/Probe.h"
#include "Entities/Lights/SpotLight.h"
#include "Files/Buffer.h"
#include "Files/Package.h"
#include "Graphics/Materials/Material.h"
#include "Graphics/Materials/Texture.h"
#include "Graphics/Pixmap.h"
#include "Terrain/Terrain.h"
#include "Tests/Maps/MapTest.h"
#include "World/Scenes/LegacyScene.h"

#include <cstring>

namespace Corvane
{
namespace
{

using OldMap::Box;
using OldMap::Level;
using OldMap::Record;

#define EXPECT_CLOSE(a, b) EXPECT_LT(((a) - (b)).Length(), 1e-3f)

class OldMaps : public MapTest
{
protected:
    std::shared_ptr<Scene> Load(const Level& level, int version = 43, int flags = LOAD_DEFAULT)
    {
        Put("old.map", OldMap::Write(level, version));
        log.Clear();
        return LoadMap(world, u"old.map", flags);
    }

    template<class T = Entity>
    static std::shared_ptr<T> At(const std::shared_ptr<Scene>& scene, int index)
    {
        return std::dynamic_pointer_cast<T>(scene->entities.at(index));
    }

    static std::string Names(const std::vector<std::shared_ptr<Entity>>& entities)
    {
        std::string names;
        for (const auto& entity : entities) names += (names.empty() ? "" : " ") + std::string(entity->name.ToUtf8());
        return names;
    }

    static void PutMaterial(const WString& path, int width, int height)
    {
        const WString image = StripExt(path) + u".dds";
        ASSERT_TRUE(CreatePixmap(width, height)->Save(image));
        const auto material = CreateMaterial();
        material->SetTexture(LoadTexture(image));
        ASSERT_TRUE(material->Save(path));
    }

    /// Of every kind that needs no other file.
    static Level MakeLevel()
    {
        Record group{ .name = "group", .position = { 1, 2, 3 }, .rotation = { 0, 450, 0 }, .scale = Vec3(2) };
        group.scripts = { "first.lua", "Scripts/Objects/door.lua" };
        group.kids = { { .kind = OldMap::CAMERA, .name = "camera", .position = { 0, 0, 1 }, .hidden = true },
                       { .kind = OldMap::SPOT, .name = "spot", .flags = 0 } };
        return { .entities = { group,
                               { .kind = OldMap::LAMP, .name = "lamp", .color = { 1, 0.5f, 0, 1 }, .intensity = 2 },
                               { .kind = OldMap::SUN, .name = "sun" },
                               { .kind = OldMap::PROBE, .name = "probe" },
                               Box({ 0, -1, 0 }) } };
    }

    /// Ever steeper along x, and rising a little along z.
    static Level MakeHills()
    {
        Level level{ .resolution = 64 };
        for (int z = 0; z < 64; z++)
            for (int x = 0; x < 64; x++) level.heights.push_back(x * x * 8 + z * 20);
        return level;
    }
};

TEST_F(OldMaps, OneLevelLoadsAlikeInEveryVersion)
{
    for (int v = 3; v <= 43; v++)
    {
        SCOPED_TRACE(v);
        world->SetAmbientLight(0, 0, 0);
        const auto scene = Load(MakeLevel(), v);
        ASSERT_TRUE(scene) << testing::PrintToString(log.GetErrors());
        EXPECT_THAT(log.GetErrors(), ElementsAre(HasSubstr("valid JSON structure")));
        ASSERT_EQ(Names(scene->entities), "group camera spot lamp sun probe ");

        const auto group = At(scene, 0);
        EXPECT_EQ(Names(group->kids), "camera spot");
        EXPECT_NEAR(group->GetRotation().y, v < 21 || v > 34 ? 450 : 90, 0.01f);
        EXPECT_EQ(group->scenedata["script"].text, "Scripts/Components/door.lua");
        EXPECT_EQ(group->GetCollisionType(), 2);
        EXPECT_EQ(group->GetFloatValue(), v > 7 ? 1.5f : 0);
        EXPECT_EQ(group->GetOcclusionCulling(), v > 18);

        const auto camera = At<Camera>(scene, 1);
        EXPECT_CLOSE(camera->GetPosition(true), Vec3(3, 2, 3));
        EXPECT_TRUE(camera->GetHidden());
        EXPECT_FLOAT_EQ(camera->GetFov(), 55);

        const auto spot = At<SpotLight>(scene, 2);
        EXPECT_EQ(spot->GetShadows(), v <= 8);
        EXPECT_EQ(spot->GetConeAngles() == Vec2(40, 30), v > 10);
        EXPECT_EQ(At<Light>(scene, 3)->GetRange().y, v > 10 ? 12 : 5);
        EXPECT_EQ(At(scene, 3)->GetColor(), Vec4(2, 1, 0, 2) * (v > 11 ? 2 : 1));
        EXPECT_CLOSE(At<Probe>(scene, 5)->GetScale(), Vec3(v < 21 ? 1.32f : 1.16f));
        EXPECT_CLOSE(At<Model>(scene, 6)->GetBounds().center, Vec3(0, -1, 0));

        EXPECT_EQ(world->GetAmbientLight(), v > 15 ? Vec3(0.25f, 0.5f, 0.75f) : Vec3());
        EXPECT_EQ(int(scene->extras.ToJson().size()), v > 42 ? 6 : v > 15 ? 2 : 0);
        if (v <= 42) continue;
        EXPECT_EQ(scene->extras["gravity"][1].ToFloat(), -20);
        EXPECT_EQ(scene->extras["fogrange"][1].ToFloat(), 80);
    }
}

TEST_F(OldMaps, RecordsAreDroppedWithTheirKidsAndGroupsDissolve)
{
    const Record inner{
        .name = "inner", .position = { 0, 5, 0 }, .dissolve = true, .kids = { { .name = "a" }, { .name = "b" } }
    };
    const Level level{ .entities = { { .kind = OldMap::OBSOLETE, .kids = { { .name = "lost" } } },
                                     { .kind = OldMap::MODEL, .path = "car.FBX" },
                                     { .kind = OldMap::MODEL, .limb = true },
                                     { .reference = true },
                                     { .name = "outer", .kids = { inner } } } };
    const auto scene = Load(level);
    ASSERT_EQ(Names(scene->entities), "outer a b");
    EXPECT_EQ(Names(At(scene, 0)->kids), "inner a b");
    EXPECT_CLOSE(At(scene, 1)->GetPosition(), Vec3(0, 5, 0));
    EXPECT_TRUE(Load(level, 10));
    EXPECT_FALSE(Load(level, 9)); // without sizes
}

TEST_F(OldMaps, LimbsCountFromTheLastAndMaterialsPreferTheNewFile)
{
    const auto car = CreateBox(world);
    for (const char16_t* name : { u"first", u"last" })
    {
        const auto limb = CreateBox(world, name[0] == u'f' ? 2 : 3);
        limb->name = name;
        limb->SetParent(car);
    }
    ASSERT_TRUE(car->Save(u"car.mdl"));
    PutMaterial(u"paint.mat", 4, 4);
    Put("paint.json", Get("paint.mat"));

    const Record limb{ .kind = OldMap::MODEL, .name = "wheel", .position = { 0, 4, 0 }, .limb = true };
    const auto scene = Load({ .entities = { { .kind = OldMap::MODEL,
                                              .name = "car",
                                              .path = "car.MDL",
                                              .material = "paint.mat",
                                              .kids = { limb, limb, limb } } } });
    ASSERT_EQ(Names(scene->entities), "car wheel wheel");
    EXPECT_EQ(At(scene, 1)->localbounds.size.x, 3);
    EXPECT_EQ(At(scene, 0)->kids.at(0), At(scene, 1));
    EXPECT_CLOSE(At(scene, 2)->GetPosition(), Vec3(0, 4, 0));
    EXPECT_EQ(StripDir(At<Model>(scene, 2)->GetMesh(0)->GetMaterial()->path), u"paint.json");
}

TEST_F(OldMaps, WhatHangsOnTheLimbsOfAMissingModelIsKept)
{
    const auto car = CreateBox(world);
    for (const char16_t* name : { u"first", u"last" })
    {
        const auto limb = CreateBox(world, name[0] == u'f' ? 2 : 3);
        limb->name = name;
        limb->SetParent(car);
        CreateBox(world, 0.5f)->SetParent(limb);
    }
    ASSERT_TRUE(car->Save(u"car.mdl"));
    Record last{ .kind = OldMap::MODEL, .name = "wheel", .position = { 0, 4, 0 }, .limb = true }, first = last;
    first.position = Vec3(0, 2, 0);
    last.kids = { { .kind = OldMap::MODEL, .name = "nut", .limb = true, .kids = { { .name = "flag" } } } };
    const Level level{ .entities = {
                           { .kind = OldMap::MODEL, .name = "car", .path = "car.mdl", .kids = { last, first } } } };

    std::filesystem::rename("car.mdl", "car.away");
    ASSERT_TRUE(Load(level)->Save(u"new.map"));
    std::filesystem::rename("car.away", "car.mdl");
    for (const auto& scene : { Load(level), LoadMap(CreateWorld(), u"new.map") })
    {
        const auto flag = At(scene, 0)->FindChild(u"flag");
        ASSERT_TRUE(flag && flag->GetParent()->name == u"nut");
        EXPECT_CLOSE(flag->GetPosition(true), Vec3(0, 4, 0));
        EXPECT_EQ(flag->GetParent()->GetParent()->localbounds.size.x, 3);
        EXPECT_EQ(At(scene, 0)->kids.size(), 2u);
    }
}

TEST_F(OldMaps, PrefabsArePlacedAndStartedOnce)
{
    PutEntities("door.pfb", R"({ "name": "door", "static": true, "components": { "Spy": {} },
                                 "kids": [ { "name": "knob" }, { "name": "hinge" } ] })");
    const Record door{ .position = { 5, 0, 0 },
                       .reference = true,
                       .path = "door.pfb",
                       .scripts = { "scripts\\objects\\x.lua" },
                       .kids = { { .name = "sign" },
                                 { .position = { 0, 1, 0 }, .reference = true },
                                 { .position = { 0, 2, 0 }, .reference = true },
                                 { .reference = true } } };
    for (const int v : { 20, 30, 35, 43 })
    {
        Spy::journal.clear();
        const auto scene = Load({ .entities = { door } }, v);
        ASSERT_EQ(Names(scene->entities), "door sign knob hinge");
        EXPECT_EQ(Names(At(scene, 0)->kids), "sign knob hinge");
        EXPECT_CLOSE(At(scene, 3)->GetPosition(true), Vec3(5, 2, 0));
        EXPECT_TRUE(At(scene, 0)->isstatic);
        EXPECT_EQ(At(scene, 0)->scenedata["script"].text, v > 30 ? "scripts\\Components\\x.lua" : "");
        EXPECT_THAT(Spy::journal, ElementsAre("load door", "start door"));
    }
}

TEST_F(OldMaps, WhatHangsOnAMissingPrefabIsKept)
{
    PutEntities("door.pfb", R"({ "name": "door", "kids": [ { "name": "knob", "kids": [ { "name": "key" } ] } ] })");
    const Record sign{ .name = "sign", .position = { 1, 0, 0 } };
    const Record knob{ .position = { 0, 2, 0 },
                       .reference = true,
                       .kids = { { .reference = true, .kids = { sign } } } };
    const Record door{ .position = { 5, 0, 0 }, .reference = true, .path = "door.pfb", .kids = { sign, knob } };
    std::filesystem::rename("door.pfb", "door.away");
    ASSERT_TRUE(Load({ .entities = { door } })->Save(u"new.map"));
    std::filesystem::rename("door.away", "door.pfb");
    for (const auto& scene : { Load({ .entities = { door } }), LoadMap(CreateWorld(), u"new.map") })
    {
        EXPECT_EQ(At(scene, 0)->name, u"door");
        EXPECT_EQ(At(scene, 0)->kids.size(), 2u);
        const auto signs = At(scene, 0)->FindChildren(u"sign");
        ASSERT_EQ(signs.size(), 2u);
        EXPECT_CLOSE(At(scene, 0)->FindChild(u"knob")->GetPosition(true), Vec3(5, 2, 0));
        EXPECT_CLOSE(signs[0]->GetPosition(true) + signs[1]->GetPosition(true), Vec3(12, 2, 0));
        EXPECT_EQ(At(scene, 0)->FindChild(u"key")->kids.size(), 1u);
    }
}

TEST_F(OldMaps, AMapThatNamesItselfEnds)
{
    const auto scene = Load({ .entities = { { .reference = true, .path = "./OLD.map" }, { .name = "rest" } } });
    EXPECT_EQ(Names(scene->entities), "rest");
    EXPECT_EQ(log.Count("Error: Scene file refers to itself."), 1);

    EXPECT_FALSE(LoadPrefab(world, u"old.map")); // it is read, but gives no instance
    Put("level.map", OldMap::Write(MakeLevel()));
    EXPECT_FALSE(LoadPrefab(world, u"level.map"));
    EXPECT_EQ(log.Count("Error: Prefab does not contain root entity"), 1);
    Put("hills.map", OldMap::Write(MakeHills()));
    EXPECT_FALSE(LoadPrefab(world, u"hills.map"));
}

TEST_F(OldMaps, BrushesMergeByTheirSettings)
{
    PutMaterial(u"Caulk.MAT", 4, 4);
    Level level{ .entities = std::vector(5, Box({})) };
    level.entities[0].faces[1].material = "Caulk.MAT";
    level.entities[0].faces[2].hidden = true;
    level.entities[0].faces[3].corners[0] = 8;
    level.entities[1].scale = Vec3(-1, 1, 1);
    level.entities[2].color = Vec4(1, 0, 0, 1);
    level.entities[3].flags = 3;
    level.entities[4].scripts = { "lift.lua" };

    auto scene = Load(level);
    ASSERT_EQ(scene->entities.size(), 4u);
    for (const int kept : { 0, 1 }) EXPECT_FALSE(At<Brush>(scene, kept)->meshes.empty());
    EXPECT_EQ(At<Model>(scene, 3)->GetColor(), Vec4(1, 0, 0, 1));
    ASSERT_EQ(At<Model>(scene, 2)->CountMeshes(), 1);
    const auto mesh = At<Model>(scene, 2)->GetMesh(0);
    ASSERT_EQ(mesh->CountPrimitives(), 2 * (3 + 6));
    for (int i = 0; i < mesh->CountPrimitives(); i++)
    {
        const Vertex& corner = mesh->vertices[mesh->GetPrimitiveVertex(i, 0)];
        EXPECT_CLOSE(mesh->GetPrimitiveNormal(i), corner.normal);
        EXPECT_GT(corner.normal.Dot(corner.position), 0);
    }

    EXPECT_EQ(Load(level, 43, LOAD_SKIP_SCRIPTS)->entities.size(), 3u);
    scene = Load(level, 43, LOAD_SKIP_STATIC);
    ASSERT_EQ(scene->entities.size(), 5u);
    EXPECT_TRUE(At<Brush>(scene, 0)->GetCollider());
}

TEST_F(OldMaps, APrefabsBrushesMergeUnlessTheyHaveMass)
{
    const auto root = CreatePivot(world);
    for (const float mass : { 0, 1 })
    {
        const auto brush = CreateBoxBrush(world);
        brush->SetParent(root);
        brush->SetMass(mass);
    }
    ASSERT_TRUE(root->SaveAsScene(u"crates.pfb"));
    const auto scene = Load({ .entities = { { .position = { 7, 0, 0 }, .reference = true, .path = "crates.pfb" } } });
    EXPECT_THAT(dynamic_cast<Brush&>(*At(scene, 0)->kids.at(0)).meshes, IsEmpty());
    EXPECT_EQ(dynamic_cast<Brush&>(*At(scene, 0)->kids.at(1)).meshes.size(), 1u);
    EXPECT_EQ(At<Model>(scene, 1)->GetMesh(0)->CountPrimitives(), 12);
    EXPECT_CLOSE(At(scene, 1)->GetBounds().center, Vec3(7, 0, 0));

    // A side of a box of one unit spans as much of its texture as it did in the prefab.
    const auto& corners = At<Model>(scene, 1)->GetMesh(0)->vertices;
    EXPECT_NEAR(std::abs(corners[2].texcoords.x - corners[0].texcoords.x), 400 / 1024.f, 1e-3f);
}

/// What is merged would stay behind, or be seen too early.
TEST_F(OldMaps, BrushesStayWithParentsThatFallOrAreHiddenAndWithTheirComponents)
{
    const auto crate = CreatePivot(world), door = CreatePivot(world);
    crate->SetMass(1);
    AddSpy(door);
    for (const auto& [parent, path] : { std::pair(crate, u"crate.pfb"), std::pair(door, u"door.pfb") })
    {
        CreateBoxBrush(world)->SetParent(parent);
        ASSERT_TRUE(parent->SaveAsScene(path));
    }
    Level level{ .entities = { { .reference = true, .path = "crate.pfb" },
                               { .reference = true, .path = "door.pfb" } } };
    level.entities.push_back({ .hidden = true, .kids = { Box({}) } });
    level.entities.push_back({ .scripts = { "lift.lua" }, .kids = { { .kids = { Box({}) } } } });
    const auto scene = Load(level);
    int brushes = 0;
    for (const auto& entity : scene->CollectEntities())
    {
        EXPECT_FALSE(std::dynamic_pointer_cast<Model>(entity));
        const auto brush = std::dynamic_pointer_cast<Brush>(entity);
        if (!brush) continue;
        EXPECT_FALSE(brush->meshes.empty());
        brushes++;
    }
    EXPECT_EQ(brushes, 4);
}

TEST_F(OldMaps, TheSkyIsATextureOrThatOfAMaterial)
{
    ASSERT_TRUE(SaveTexture(u"sky.dds", TEXTURE_CUBE, std::vector(6, CreatePixmap(4, 4)), 6));
    const auto material = CreateMaterial();
    material->SetTexture(LoadTexture(u"sky.dds"));
    ASSERT_TRUE(material->GetTexture() && material->Save(u"sky.mat"));
    for (const char* path : { "sky.dds", "sky.MAT" })
    {
        world->SetEnvironmentMap(nullptr);
        ASSERT_TRUE(Load({ .skybox = path }, 27));
        EXPECT_EQ(world->GetEnvironmentMap(), material->GetTexture());
    }
}

TEST_F(OldMaps, FacesKeepTheirTexturesMergedOrNot)
{
    PutMaterial(u"brick.mat", 512, 256);
    Level level{ .entities = { Box({ 10, 0, 20 }, Vec3(1), "brick.mat") } };
    level.entities[0].faces[0].offset = Vec2(0.5f, 0.25f);
    const auto check = [&](int version, auto expected)
    {
        const auto merged = Load(level, version), apart = Load(level, version, LOAD_SKIP_STATIC);
        const auto brush = At<Brush>(apart, 0);
        Vertex own = brush->GetFace(0)->GetPatch()[0];
        own.position = brush->matrix * own.position;
        for (const Vertex& vertex : { At<Model>(merged, 0)->GetMesh(0)->vertices.front(), own })
        {
            // Whole repeats make no difference.
            const Vec2 miss = Vec2(vertex.texcoords.x - 0.5f, vertex.texcoords.y - 0.25f) - expected(vertex.position);
            EXPECT_CLOSE(miss, Vec2(std::round(miss.x), std::round(miss.y))) << version;
        }
    };
    check(25, [](const Vec3& p) { return Vec2(p.x / 3.125f, -p.z / 6.25f); });
    check(26, [](const Vec3& p) { return Vec2(p.x / 3.125f * 2, -p.z / 6.25f * 4); });
    level.entities[0].faces[0].angle = 90;
    check(43, [](const Vec3& p) { return Vec2(-p.z / 3.125f * 2, -p.x / 6.25f * 4); });
}

TEST_F(OldMaps, TerrainHasItsHeightsAndPaint)
{
    PutMaterial(u"grass.mat", 4, 4);
    ASSERT_TRUE(CreatePixmap(4, 4)->Save(u"rock.dds"));
    Level level = MakeHills();
    level.layers[0].texture = "grass.tex";
    level.layers[1].texture = "missing.dds";
    level.layers[6] = { "rock.dds", { 10, 80, 5 }, { 4, 40, 8 } };
    level.alphamaps[0].resize(64 * 64 * 4);
    for (int i = 0; i < 64 * 64; i++)
        level.alphamaps[1].insert(level.alphamaps[1].end(), { 9, 9, uint8_t(i / 64 * 4), 9 });

    for (const int v : { 17, 18, 24, 36, 37, 40, 41 })
    {
        SCOPED_TRACE(v);
        const auto scene = Load(level, v);
        const auto terrain = At<Terrain>(scene, 0);
        EXPECT_EQ(terrain->GetScale(), v > 17 ? Vec3(2, 1, 3) : Vec3(1));
        EXPECT_NEAR(terrain->GetHeight(10, 50), 1800 / 65535.0 * (v > 17 ? 100 : 300), 0.01);
        ASSERT_EQ(terrain->CountLayers(), 2);
        EXPECT_EQ(StripDir(terrain->GetLayerMaterial(0)->path), u"grass.mat");
        EXPECT_EQ(terrain->GetLayerHeightConstraints(1), Vec3(4, 40, 8));

        int painted = 0;
        for (int i = 0; i < 64 * 64; i++)
        {
            const int x = i % 64, z = i / 64;
            const float s = terrain->GetSlope(x, z), e = terrain->GetElevation(x, z);
            const auto unit = [](float value) { return std::clamp(value, 0.f, 1.f); };
            const float weight =
                e < 4 ? 0 : z * 4 / 255.f * unit((40 - e) / 8) * unit((s - 5) / 5) * unit((75 - s) / 5);
            ASSERT_NEAR(terrain->GetLayerWeight(1, x, z), weight, 0.005f) << x << " " << z;
            ASSERT_NEAR(terrain->GetLayerWeight(0, x, z), 1 - weight, 0.005f) << x << " " << z;
            painted += weight > 0.1f;
        }
        EXPECT_GT(painted, 500);
    }

    level.resolution = 100;
    EXPECT_THAT(Load(level)->entities, IsEmpty());
    EXPECT_EQ(log.Count("Error: Terrain resolution 100"), 1);
}

TEST_F(OldMaps, AConvertedLevelKeepsItsTerrainAndGeometry)
{
    PutMaterial(u"rock.mat", 4, 4);
    Level level = MakeHills();
    level.layers[0].texture = level.layers[1].texture = "rock.dds";
    level.alphamaps[0].resize(64 * 64 * 4, 100);
    level.entities = MakeLevel().entities;
    const auto old = Load(level);
    ASSERT_TRUE(old->Save(u"new.map"));

    const auto other = CreateWorld();
    const auto scene = LoadMap(other, u"new.map");
    ASSERT_EQ(Names(scene->entities), "group lamp sun probe terrain  "); // then the merged model and its brush
    EXPECT_EQ(other->GetAmbientLight(), Vec3(0.25f, 0.5f, 0.75f));
    EXPECT_EQ(At<Terrain>(scene, 4)->GetHeight(30, 9), At<Terrain>(old, 6)->GetHeight(30, 9));
    EXPECT_NEAR(At<Terrain>(scene, 4)->GetLayerWeight(1, 30, 9), 100 / 255.f, 0.005f);
    EXPECT_EQ(At<Model>(scene, 5)->GetMesh(0)->CountPrimitives(), 12);
}

TEST_F(OldMaps, AConvertedLevelKeepsItsFloorAndWhatStandsBelowIt)
{
    Level level{ .entities = { Box({ 0, -0.5f, 0 }, { 9, 1, 9 }) } };
    level.entities[0].kids = { { .name = "start" } };
    ASSERT_TRUE(Load(level)->Save(u"new.map"));

    const auto scene = LoadMap(world, u"new.map");
    EXPECT_THAT(Names(scene->CollectEntities()), HasSubstr("start"));
    const auto box = CreateBox(world);
    box->SetPosition(0, 1, 0);
    box->SetMass(1);
    for (int i = 0; i < 120; i++) world->Update();
    EXPECT_NEAR(box->position.y, 0.5f, 0.05f);
}

TEST_F(OldMaps, ComeFromPackagesWithTheirMaterialsAndPrefabs)
{
    PutMaterial(u"rock.mat", 4, 4);
    PutEntities("lamp.pfb", R"({ "name": "lamp", "pointlight": {} })");
    Put("old.map", OldMap::Write({ .entities = { Box({}, Vec3(1), "Materials\\Rock.mat"),
                                                 { .reference = true, .path = "Prefabs/lamp.pfb" } } }));
    {
        const auto archive = CreatePackage(u"data.zip");
        for (const WString path : { u"Maps/old.map", u"Materials/rock.mat", u"Prefabs/lamp.pfb" })
            archive->AddFile(path, LoadBuffer(StripDir(path)));
        ASSERT_TRUE(archive->Close());
    }
    const auto package = LoadPackage(u"data.zip");
    const auto scene = std::dynamic_pointer_cast<Core::LegacyScene>(LoadMap(world, u"Maps/old.map"));
    ASSERT_TRUE(scene);
    EXPECT_TRUE(std::dynamic_pointer_cast<Light>(scene->FindEntity(u"lamp")));
    const auto material = At<Model>(scene, 1)->GetMesh(0)->GetMaterial();
    EXPECT_TRUE(material && material->GetPackage() == package);
}

TEST_F(OldMaps, RefusalsSayWhy)
{
    Level deep{ .entities = { {} } };
    for (int i = 0; i < 300; i++) deep.entities = { { .kids = std::move(deep.entities) } };
    const auto patched = [](size_t offset, int value)
    {
        std::string bytes = OldMap::Write({ .entities = { { .name = "x" } } });
        if (offset == 8) std::memcpy(&offset, &bytes[8], 4); // the number of strings
        std::memcpy(&bytes[offset], &value, 4);
        return bytes;
    };
    const std::pair<std::string, const char*> cases[] = {
        { "SCE", "identifier not found." },   { patched(4, 2), "version 2 not supported.  Update" },
        { patched(4, 44), "version 44 not" }, { patched(8, 1), "String index out of range." },
        { patched(32, 0), "is damaged." },    { OldMap::Write(deep), "nested too deeply." },
    };
    for (const auto& [bytes, reason] : cases)
    {
        Put("bad.map", bytes);
        log.Clear();
        EXPECT_FALSE(LoadMap(world, u"bad.map"));
        EXPECT_THAT(log.GetErrors(), ElementsAre(testing::_, HasSubstr(reason), HasSubstr("Failed to load scene")));
    }
}

TEST_F(OldMaps, DamageAtAnyByteGivesALoadOrAnErrorLine)
{
    const auto attempt = [&](const std::string& bytes)
    {
        log.Clear();
        world->SetAmbientLight(0, 0, 0);
        if (LoadLegacyMap(world, CreateBufferStream(MakeBuffer(bytes)), LOAD_DEFAULT)) return Sync();
        EXPECT_FALSE(log.GetErrors().empty());
        EXPECT_THAT(world->GetEntities(), IsEmpty());
        EXPECT_EQ(world->GetAmbientLight(), Vec3());
        Sync();
    };
    const auto damage = [&](const std::string& whole, size_t first, size_t end)
    {
        for (size_t i = first; i < end && !HasFailure(); i++)
        {
            SCOPED_TRACE(i);
            attempt(whole.substr(0, i));
            std::string bytes = whole;
            bytes[i] = char(i % 3 == 0 ? 0x7f : ~bytes[i]);
            attempt(bytes);
        }
    };
    for (const int version : { 9, 43 })
    {
        const std::string whole = OldMap::Write(MakeLevel(), version);
        damage(whole, 1, whole.size());
    }

    const std::string hills = OldMap::Write(MakeHills());
    int terrain = 0;
    std::memcpy(&terrain, &hills[20], 4);
    damage(hills, terrain, terrain + 16);
    damage(hills, terrain + 16 + 64 * 64 * 2, terrain + 16 + 64 * 64 * 2 + 70);
}

}
}
