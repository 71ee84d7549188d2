/*
 * Pins down how entities turn into JSON and back. Trees of randomly configured pivots go through a
 * save, a load into a second world and another save, and must come out the same to the bit. The
 * later tests feed hand-written or extreme values to Load, ApplyProperties and the map functions
 * and compare the outcome with a default entity, with exact numbers or with the error log.
 */
#include "Tests/Maps/MapTest.h"

#include "Entities/Cameras/Camera.h"
#include "Entities/Lights/Probe.h"
#include "Entities/Lights/SpotLight.h"
#include "Entities/Sprites/ParticleEmitter.h"

#include <cfloat>
#include <random>

using namespace Corvane;

namespace
{

using EntityObject = MapTest;

// Builds a pivot with random settings and, while `depth` is above 0, one to three subtrees below
// it; at depth 0 the recursion ends in a leaf. Settings behind maybe() stay at their defaults
// about half the time, so that both set and unset values reach the file.
std::shared_ptr<Entity> MakeTree(const std::shared_ptr<World>& world, std::mt19937& random, int depth)
{
    // About one draw in eight gives negative zero, which compares equal to 0 and differs only in
    // its sign bit; the others lie between -3 and 3.
    const auto number = [&] { return random() % 8 ? std::uniform_real_distribution(-3.0f, 3.0f)(random) : -0.0f; };
    const auto maybe = [&] { return random() % 2 == 0; };
    const auto entity = CreatePivot(world);
    entity->SetPosition(number(), number(), number());
    entity->SetRotation(number() * 200, number() * 200, number() * 200);
    // With number() from -3 to 3 the x scale lies between 0.25 and 1.75 and so never gets to zero,
    // while -1 mirrors z.
    entity->SetScale(1 + number() / 4, 1, -1);
    entity->name = u"Tür " + WString(std::to_string(random() % 100));
    if (maybe()) entity->SetColor(number(), 1, 0.1f, 0.5f);
    if (maybe()) entity->SetEmissionColor(0, number(), 0);
    if (maybe()) entity->SetTextureOffset(number(), 2);
    if (maybe()) entity->SetTextureScale(number(), 2);
    if (maybe()) entity->AddTag(u"größe");
    if (maybe()) entity->properties["list"][0] = number();
    if (maybe()) entity->SetRenderLayers(0xffffffff);
    if (maybe()) entity->SetDecalLayers(6);
    if (maybe()) entity->SetFriction(0.25f, 0.75f);
    if (maybe()) entity->SetDamping(0.5f, 0.3f);
    if (maybe()) entity->SetElasticity(0.9f);
    if (maybe()) entity->SetViewRange(70);
    if (maybe()) entity->SetPickMode(PICK_COLLIDER);
    if (maybe()) entity->SetCollisionType(COLLISION_SCENE);
    if (maybe()) entity->SetVelocity(1, number(), 0);
    if (maybe()) entity->SetAngularVelocity(1, number(), 0);
    entity->SetHidden(maybe());
    entity->SetShadows(maybe());
    entity->SetReflection(maybe());
    entity->SetGravityMode(maybe());
    entity->SetNavObstacle(maybe());
    for (int i = depth > 0 ? 1 + random() % 3 : 0; i > 0; i--)
        MakeTree(world, random, depth - 1)->SetParent(entity, false);
    return entity;
}

}

TEST_F(EntityObject, RandomTreesComeBackBitForBit)
{
    std::mt19937 random(7);
    const auto scene = MakeScene({ MakeTree(world, random, 4), MakeTree(world, random, 4) });
    ASSERT_TRUE(scene->Save(u"a.map"));
    // In a second world the lookup by uuid below finds the loaded twin and not the original.
    const auto other = CreateWorld();
    const auto loaded = LoadMap(other, u"a.map");
    ASSERT_TRUE(loaded && loaded->Save(u"b.map"));
    ExpectSameMap("a.map", "b.map");
    EXPECT_THAT(Split("a.map").second, IsEmpty());

    for (const auto& entity : scene->CollectEntities())
    {
        const auto twin = other->GetEntity(entity->uuid);
        ASSERT_TRUE(twin && twin == loaded->GetEntity(entity->uuid));
        // Comparing bytes tells -0.0f from 0.0f, which == on floats would not.
        EXPECT_EQ(std::memcmp(&twin->position, &entity->position, sizeof(Vec3)), 0);
        EXPECT_EQ(twin->name, entity->name);
        EXPECT_EQ(twin->properties["list"][0].ToFloat(), entity->properties["list"][0].ToFloat());
        EXPECT_EQ(twin->GetFriction(), entity->GetFriction());
        EXPECT_EQ(twin->GetBounds(BOUNDS_RECURSIVE).max, entity->GetBounds(BOUNDS_RECURSIVE).max);
    }
}

TEST_F(EntityObject, KeysOfTheWrongShapeAreIgnoredAndWrongElementsThrow)
{
    const auto apply = [&](const char* text)
    {
        // A fresh pivot, saved straight after loading, shows what the text changed. The uuid is
        // removed as it would differ from one pivot to the next.
        const auto entity = CreatePivot(world);
        json object = json::parse(text), saved;
        entity->Load(object, nullptr, nullptr, 0, nullptr);
        entity->Save(saved, nullptr, nullptr, 0, nullptr);
        saved.erase("uuid");
        return saved;
    };
    const json plain = apply("{}");
    // Floats are written as the hex of their bits: 0x3f800000 is 1.0f, so this is the identity
    // rotation.
    EXPECT_EQ(plain["quaternion"], json({ "0x0", "0x0", "0x0", "0x3f800000" }));
    for (const char* text :
         { R"({"position": [1, 2]})", R"({"color": [1, 0, 0]})", R"({"scale": [null, [], true]})", R"({"mass": "5"})",
           R"({"hidden": 1})", R"({"friction": [1, "2"]})", R"({"kids": {}})", R"({"extras": []})", "[]", "5" })
        EXPECT_EQ(apply(text), plain) << text;
    for (const char* text : { R"({"rotation": [0, 90, 0]})", R"({"position": [null, 0, 0]})",
                              R"({"color": [1, 1, 1, "1"]})", R"({"omega": [1, 2, 3]})" })
        EXPECT_THROW(apply(text), json::type_error) << text;
    // 1 becomes 0x3f800000, the string is read as hex bits (0x3f000000 is 0.5f), false counts as 0
    // and the fourth element is dropped.
    EXPECT_EQ(apply(R"({"position": [1, "3f000000", false, 9]})")["position"],
              json({ "0x3f800000", "0x3f000000", "0x0" }));
    // 7 turns into the text "7" and [65] into the character with code 65, "A"; the result comes
    // out sorted.
    EXPECT_EQ(apply(R"({"tags": ["b", 7, [65]]})")["tags"], json({ "7", "A", "b" }));
}

TEST_F(EntityObject, ApplyPropertiesTakesExactTypesOnly)
{
    const auto entity = CreatePivot(world);
    entity->ApplyProperties(json::parse(R"({"color": [1, 0, 0], "mass": 5, "pickmode": -1, "castshadows": true})"));
    EXPECT_EQ(entity->color, Vec4(1, 0, 0, 1));
    // The integer 5 does not count as a float and leaves mass at 0, and the flag is not known by
    // the name castshadows; below, 5.0 and the key shadows do take effect.
    EXPECT_TRUE(entity->mass == 0 && entity->pickmode == PICK_NONE && !entity->castshadows);
    entity->ApplyProperties(json::parse(R"({"color": [1, 1, "x"], "mass": 5.0, "pickmode": 2, "shadows": true})"));
    EXPECT_EQ(entity->color, Vec4(1, 0, 0, 1));
    EXPECT_TRUE(entity->mass == 5 && entity->pickmode == PICK_COLLIDER && entity->castshadows);
}

TEST_F(EntityObject, LimbsAreMatchedInOrderAndTakeTheirUuids)
{
    const auto scene = CreateScene();
    const auto root = CreateModel(world);
    for (int i = 0; i < 2; i++) CreateModel(world)->SetParent(root);
    json object;
    for (const char* id : { "a", "b", "c", "d" })
        object["kids"].push_back({ { "model", { { "islimb", true } } }, { "uuid", id }, { "name", id } });
    ASSERT_TRUE(root->Load(object, nullptr, scene, 0, nullptr));
    ASSERT_EQ(root->kids.size(), 2u);
    EXPECT_EQ(root->kids[1]->name, u"b");
    EXPECT_TRUE(scene->GetEntity("b") == root->kids[1] && world->GetEntity("b") == root->kids[1]);
    // a and b go to the two limbs in order. c and d find none left, yet one error is logged, not
    // two.
    EXPECT_THAT(log.GetErrors(), ElementsAre(HasSubstr("Limb index exceeds child count")));
}

TEST_F(EntityObject, BodiesAreMadeWhereTheyBelongAndKeepMoving)
{
    // 0x40c00000 is 6.0f, so the ball moves along z alone. Its x must stay at the 100 of its
    // grandparent, which a body made at the origin would fail.
    const auto scene = LoadEntities(R"({ "position": [100, 0, 0], "kids": [{ "kids": [{ "uuid": "ball", "mass": 1,
        "gravity": false, "damping": [0, 0], "velocity": ["0x0", "0x0", "0x40c00000"] }] }] })");
    const auto ball = scene->GetEntity("ball");
    for (int step = 0; step < 11; step++) world->Update();
    EXPECT_NEAR(ball->GetPosition(true).x, 100, 0.001);
    EXPECT_NEAR(ball->GetPosition(true).z, 1, 0.15);
}

TEST_F(EntityObject, NumbersThatJsonLacksDoNotCostTheMap)
{
    const auto camera = CreateCamera(world);
    const auto lamp = CreateSpotLight(world);
    const auto smoke = CreateParticleEmitter(world, 5);
    const auto probe = CreateProbe(world);
    // JSON has no infinity or NaN. An infinite range has to come back as the largest float; for
    // the other values it is enough that the map loads.
    camera->SetRange(0.1f, INFINITY);
    camera->SetClearColor(NAN, 0, 0, 1);
    lamp->SetRange(0.1f, INFINITY);
    smoke->SetParticleVelocity(NAN, 1, 0);
    probe->SetFadeDistance(INFINITY, CUBEMAP_POSITIVEX);
    ASSERT_TRUE(MakeScene({ camera, lamp, smoke, probe })->Save(u"a.map"));
    const auto loaded = LoadMap(CreateWorld(), u"a.map");
    ASSERT_TRUE(loaded && loaded->entities.size() == 4);
    EXPECT_EQ(std::dynamic_pointer_cast<Camera>(loaded->entities[0])->GetRange().y, FLT_MAX);
    EXPECT_EQ(std::dynamic_pointer_cast<Light>(loaded->entities[1])->GetRange().y, FLT_MAX);
}

TEST_F(EntityObject, SaveAsSceneWritesAFileThatLoads)
{
    const auto holder = CreatePivot(world), secret = CreatePivot(world);
    const auto box = CreateBox(world);
    box->SetParent(holder);
    secret->SetParent(box);
    secret->properties["save"] = false;
    box->SetColor(INFINITY, NAN, 0);
    for (const int flags : { SAVE_DEFAULT, SAVE_ASCII })
    {
        // A stale box.bin must be gone after the save, in both formats.
        Put("box.bin", "old");
        ASSERT_TRUE(box->SaveAsScene(u"box.pfb", nullptr, flags));
        EXPECT_THAT(List(), ElementsAre("box.pfb"));
        EXPECT_EQ(Split("box.pfb").second.empty(), flags == SAVE_ASCII);
        const auto loaded = std::dynamic_pointer_cast<Model>(LoadPrefab(world, u"box.pfb"));
        ASSERT_TRUE(loaded && loaded->kids.empty());
        EXPECT_EQ(loaded->GetMesh(0)->indices, box->GetMesh(0)->indices);
    }
    // With a box.gltf next to it, box.bin counts as part of that model and must outlive the save.
    Put("box.gltf", "{}");
    Put("box.bin", "the model's");
    ASSERT_TRUE(box->SaveAsScene(u"box.pfb"));
    EXPECT_EQ(Get("box.bin"), "the model's");
}
