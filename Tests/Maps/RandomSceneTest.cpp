#include "Tests/Maps/MapTest.h"

#include "Brushes/Brush.h"
#include "Entities/Cameras/Camera.h"
#include "Entities/Lights/Decal.h"
#include "Entities/Lights/DirectionalLight.h"
#include "Entities/Lights/PointLight.h"
#include "Entities/Lights/Probe.h"
#include "Entities/Lights/SpotLight.h"
#include "Entities/Sprites/ParticleEmitter.h"
#include "Entities/Sprites/Sprite.h"
#include "Graphics/Materials/Material.h"
#include "Terrain/TerrainGround.h"

#include <cstring>
#include <random>

using namespace Corvane;

namespace
{

/// The same throws on every machine, which the distributions of the library do not promise.
class Dice
{
public:
    explicit Dice(int seed) : engine(seed) {}

    int Throw(int sides) { return static_cast<int>(engine() % sides); }
    float Between(float low, float high) { return low + (high - low) * Throw(1000) / 1000; }

    Vec3 Point(float low, float high)
    {
        const float x = Between(low, high), y = Between(low, high);
        return Vec3(x, y, Between(low, high));
    }

private:
    std::mt19937 engine;
};

json ToJson(float value)
{
    return std::isnan(value) ? json("nan") : json(value);
}

template<class Vector>
requires std::is_class_v<Vector> json ToJson(const Vector& vector)
{
    json list;
    for (size_t i = 0; i < sizeof(Vector) / sizeof(float); i++) list.push_back(ToJson(vector[i]));
    return list;
}

json ToJson(const std::shared_ptr<Material>& material)
{
    return material ? json{ std::string(material->path.ToUtf8()), ToJson(material->GetColor()) } : json();
}

/// Something that a script can set and a player may see.
struct Trait
{
    const char* name;
    std::function<void(Entity&, Dice&)> change;
    std::function<json(Entity&)> read;
};

template<class Kind>
Trait Of(const char* name, void (*change)(Kind&, Dice&), json (*read)(Kind&))
{
    return { name,
             [=](Entity& entity, Dice& dice)
             {
                 if (Kind* const kind = dynamic_cast<Kind*>(&entity)) change(*kind, dice);
             },
             [=](Entity& entity)
             {
                 Kind* const kind = dynamic_cast<Kind*>(&entity);
                 return kind ? read(*kind) : json();
             } };
}

/// One of two values.
template<class Kind, class Owner, class T>
Trait Switch(const char* name, void (Owner::*set)(T), T (Owner::*get)() const, T one, T other)
{
    return { name,
             [=](Entity& entity, Dice& dice)
             {
                 const T value = dice.Throw(2) ? one : other;
                 if (Kind* const kind = dynamic_cast<Kind*>(&entity)) (kind->*set)(value);
             },
             [=](Entity& entity)
             {
                 Kind* const kind = dynamic_cast<Kind*>(&entity);
                 return kind ? json((kind->*get)()) : json();
             } };
}

void ChangeMaterial(Entity& entity, Dice& dice)
{
    const auto paint = CreateMaterial();
    paint->SetColor(dice.Between(0, 1), 0, 0, 1);
    const bool provided = entity.islimb || entity.modelroot || dynamic_cast<Terrain*>(&entity);
    if (!provided) entity.SetMaterial(dice.Throw(2) ? paint : LoadMaterial(u"stone.mat"));
}

json ReadMaterial(Entity& entity)
{
    if (const auto* model = dynamic_cast<Model*>(&entity))
        return model->CountMeshes() ? ToJson(model->GetMesh(0)->GetMaterial()) : json();
    if (const auto* brush = dynamic_cast<Brush*>(&entity)) return ToJson(brush->GetFace(0)->GetMaterial());
    return ToJson(entity.GetMaterial());
}

void ChangeGround(Terrain& terrain, Dice& dice)
{
    // The ground of a prefab is its file's, also for instances that share it.
    if (std::ranges::any_of(terrain.GetGround().users, [](const Terrain* user) { return user->prefab != nullptr; }))
        return;
    if (dice.Throw(2)) terrain.SetHeight(9, 9, dice.Between(-5, 5));
    if (dice.Throw(2)) terrain.SetTileHidden(3, 3, !terrain.GetTileHidden(3, 3));
    if (dice.Throw(2)) terrain.SetLayerWeight(terrain.AddLayer(CreateMaterial()), 7, 7, dice.Between(0.1f, 1));
}

json ReadGround(Terrain& terrain)
{
    json ground = { ToJson(terrain.GetElevation(9, 9)), terrain.GetTileHidden(3, 3) };
    for (int layer = 0; layer < terrain.CountLayers(); layer++)
        ground.push_back({ ToJson(terrain.GetLayerMaterial(layer)), terrain.GetLayerWeight(layer, 7, 7) });
    return ground;
}

const std::vector<Trait> TRAITS = {
    Of<Entity>(
        "name", [](Entity& e, Dice& d) { e.name = WString(std::to_string(d.Throw(9))); },
        [](Entity& e) { return json(std::string(e.name.ToUtf8())); }),
    Of<Entity>(
        "tags", [](Entity& e, Dice& d) { e.AddTag(WString(std::to_string(d.Throw(9)))); },
        [](Entity& e) { return json(e.tags.size()); }),
    Of<Entity>(
        "properties", [](Entity& e, Dice& d) { e.properties["gold"] = d.Throw(9); },
        [](Entity& e) { return json(e.properties["gold"].ToFloat()); }),
    Of<Entity>(
        "color", [](Entity& e, Dice& d) { e.SetColor(d.Between(0, 1), 0, 1); },
        [](Entity& e) { return ToJson(e.color); }),
    Of<Entity>(
        "velocity", [](Entity& e, Dice& d) { e.SetVelocity(d.Point(-1, 1)); },
        [](Entity& e) { return ToJson(e.GetVelocity()); }),
    Of<Entity>(
        "gravity", [](Entity& e, Dice& d) { e.SetGravity(d.Point(-1, 1)); },
        [](Entity& e) { return ToJson(e.GetGravity()); }),
    Of<Entity>(
        "mass", [](Entity& e, Dice& d) { e.SetMass(e.parent ? 0 : d.Throw(3)); },
        [](Entity& e) { return json(e.GetMass()); }),
    Of<Entity>(
        "hidden", [](Entity& e, Dice& d) { e.SetHidden(d.Throw(4) == 0); }, [](Entity& e) { return json(e.hidden); }),
    Of<Entity>(
        "swept", [](Entity& e, Dice& d) { e.SetSweptCollision(d.Throw(2)); },
        [](Entity& e) { return json(e.sweptcollision); }),
    Switch<Entity>("softness", &Entity::SetSoftness, &Entity::GetSoftness, 0.1f, 0.5f),
    Switch<Entity>("gravitymode", &Entity::SetGravityMode, &Entity::GetGravityMode, true, false),
    Of<Entity>("material", ChangeMaterial, ReadMaterial),
    Of<Terrain>("ground", ChangeGround, ReadGround),
    Of<Model>(
        "levels", [](Model& e, Dice& d) { e.SetLodDistance(d.Between(1, 9), 10, 20); },
        [](Model& e) { return e.prefabmember ? json() : ToJson(e.GetLodDistance()); }),
    Of<Sprite>(
        "handle", [](Sprite& e, Dice& d) { e.SetHandle(d.Between(-1, 0), 0); },
        [](Sprite& e) { return ToJson(e.GetMesh()->bounds.min); }),
    Switch<Camera>("fov", &Camera::SetFov, &Camera::GetFov, 60.0f, 90.0f),
    Switch<Camera>("gamma", &Camera::SetGamma, &Camera::GetGamma, 1.0f, 2.2f),
    Switch<Camera>("order", &Camera::SetOrder, &Camera::GetOrder, 0, 5),
    Switch<Camera>("projection", &Camera::SetProjectionMode, &Camera::GetProjectionMode, PROJECTION_PERSPECTIVE,
                   PROJECTION_ORTHOGRAPHIC),
    Switch<SpotLight>("falloff", &Light::SetFalloff, &Light::GetFalloff, LIGHTFALLOFF_LINEAR,
                      LIGHTFALLOFF_INVERSESQUARE),
    Switch<DirectionalLight>("cascades", &Light::SetShadowCascadeDistance, &Light::GetShadowCascadeDistance, 4.0f,
                             8.0f),
    Switch<ParticleEmitter>("looping", &ParticleEmitter::SetLooping, &ParticleEmitter::GetLooping, true, false),
    Switch<ParticleEmitter>("count", &ParticleEmitter::SetParticleCount, &ParticleEmitter::CountParticles, 10, 20),
};

/// Empty when they agree; else where they do not, and how.
std::string FindDifference(const json& one, const json& other)
{
    if (one.is_number() && other.is_number())
    {
        const double a = one, b = other;
        if (std::abs(a - b) <= 0.01 + 0.001 * std::abs(a)) return "";
    }
    else if (one.is_structured() && one.type() == other.type() && one.size() == other.size())
    {
        for (const auto& [key, value] : one.items())
        {
            const json& twin = one.is_array() ? other[std::stoul(key)] : other.value(key, json());
            if (const std::string inner = FindDifference(value, twin); !inner.empty()) return key + " " + inner;
        }
        return "";
    }
    return one == other ? "" : one.dump().substr(0, 200) + " became " + other.dump().substr(0, 200);
}

class RandomScenes : public MapTest
{
protected:
    /// Prefabs with a brush, a terrain and a model at their roots, and a model file with limbs.
    void PutFiles()
    {
        ASSERT_TRUE(CreateMaterial()->Save(u"stone.mat"));
        const auto arm = CreatePivot(world);
        for (int hand = 0; hand < 2; hand++) CreateBox(world)->SetParent(arm);
        ASSERT_TRUE(arm->SaveGltf(u"arm.gltf"));

        const auto wedge = CreateBoxBrush(world, 1, 3, 2);
        wedge->SetRotation(0, 30, 20);
        wedge->Build();
        const auto land = CreateTerrain(world, 64);
        land->SetHeight(20, 20, 9);
        const std::pair<const char*, std::shared_ptr<Entity>> roots[] = { { "brush.pfb", CreateBoxBrush(world) },
                                                                          { "land.pfb", land },
                                                                          { "box.pfb", CreateBox(world) } };
        wedge->SetParent(roots[0].second);
        CreateBox(world)->SetParent(land);
        CreatePointLight(world)->SetParent(roots[2].second);
        for (const auto& [file, root] : roots) ASSERT_TRUE(root->SaveAsScene(WString(file)));
    }

    std::shared_ptr<Entity> MakeEntity(Dice& dice)
    {
        switch (dice.Throw(16))
        {
        case 0: return CreatePivot(world);
        case 1: return CreateCamera(world);
        case 2: return CreateDecal(world);
        case 3: return CreateParticleEmitter(world, 10);
        case 4: return CreateSpotLight(world);
        case 5: return CreateDirectionalLight(world);
        case 6: return CreateProbe(world);
        case 7: return CreateSprite(world, 3, 2);
        case 8: return CreateBoxBrush(world, 1, 2, 3);
        case 9: return CreateTerrain(world, 64);
        case 10: return LoadModel(world, u"arm.gltf");
        case 11: return LoadPrefab(world, u"brush.pfb");
        case 12: return LoadPrefab(world, u"land.pfb");
        case 13: return LoadPrefab(world, u"box.pfb");
        default: return CreateBox(world);
        }
    }

    void Add(const std::shared_ptr<Entity>& entity)
    {
        if (!entity || !entity->IsSaved()) return;                     // a tile of a terrain
        if (dynamic_cast<Model*>(entity.get())) entity->SetCollider(); // maps keep none
        entities.push_back(entity);
        for (const auto& kid : std::vector(entity->kids)) Add(kid);
    }

    /// Part of a prefab or of a model file, which stays where it belongs.
    static bool IsPart(const Entity& entity)
    {
        return (entity.islimb && !entity.modelroot) || (entity.prefabmember && !entity.prefab);
    }

    void Join(const std::shared_ptr<Entity>& kid, const std::shared_ptr<Entity>& parent, bool global)
    {
        // With a mass, it would follow no parent. A load bakes a terrain's vertical scale, as no turned kid could.
        bool fits = !IsPart(*kid) && kid->mass == 0 && !dynamic_cast<Terrain*>(kid.get()) &&
                    (!dynamic_cast<Terrain*>(parent.get()) || parent->scale.y == 1);
        for (const Entity* entity = parent.get(); entity; entity = entity->parent) fits &= entity != kid.get();
        if (fits) kid->SetParent(parent, global);
    }

    void Change(Entity& entity, Dice& dice)
    {
        Vec3 size = dice.Point(0.5f, 3);
        const auto* terrain = dynamic_cast<Terrain*>(&entity);
        if (terrain && terrain->kids.size() > terrain->tiles.size()) size.y = terrain->scale.y;
        if (dice.Throw(2)) entity.SetPosition(dice.Point(-9, 9));
        if (dice.Throw(2)) entity.SetRotation(dice.Point(-180, 180));
        if (dice.Throw(2)) entity.SetScale(size);
        if (!entity.components.empty()) GetSpy(entity.GetSelf()).values["ammo"] = dice.Throw(99);
        for (const Trait& trait : TRAITS)
        {
            const bool kept = !entity.prefabmember || std::strcmp(trait.name, "hidden") == 0;
            if (kept && dice.Throw(4) == 0) trait.change(entity, dice);
        }
    }

    void MakeScene(Dice& dice)
    {
        const auto any = [&] { return entities[dice.Throw(static_cast<int>(entities.size()))]; };
        entities.clear();
        for (int i = 0; i < 3; i++) Add(MakeEntity(dice));
        for (int step = 0; step < 12; step++)
        {
            const int what = dice.Throw(5);
            const auto entity = any(), other = any();
            if (what == 0) Add(MakeEntity(dice));
            if (what == 1) Add(entity->Copy());
            if (what == 2) Add(entity->Instantiate());
            if (what == 3) Join(entity, other, dice.Throw(2));
            if (what == 4) Change(*entity, dice);
        }
        for (const auto& entity : entities)
        {
            if (dice.Throw(4) == 0) AddSpy(entity);
            Change(*entity, dice);
        }
        for (const auto& entity : entities)
            if (!entity->prefabmember && dice.Throw(12) == 0) entity->Staticize(dice.Throw(2));
    }

    static json Describe(Entity& entity)
    {
        json portrait = { { "kind", typeid(entity).name() }, { "static", entity.isstatic } };
        portrait["parent"] = entity.parent ? std::string(entity.parent->GetUuid()) : "";
        for (const Trait& trait : TRAITS) portrait[trait.name] = trait.read(entity);
        if (!entity.components.empty()) portrait["ammo"] = GetSpy(entity.GetSelf()).values["ammo"].ToFloat();

        const Mat4& m = entity.matrix;
        const bool baked = dynamic_cast<Terrain*>(&entity); // its elevations tell
        portrait["matrix"] = { ToJson(m.i), ToJson(baked ? Vec4() : m.j), ToJson(m.k), ToJson(m.t) };
        if (const auto* brush = dynamic_cast<Brush*>(&entity))
            for (const auto& face : brush->faces) portrait["texture"].push_back(ToJson(face->GetPatch()[0].texcoords));
        return portrait;
    }

    static json Describe(const Scene& scene)
    {
        json portraits;
        for (const auto& entity : scene.CollectEntities())
            if (entity->IsSaved()) portraits[std::string(entity->GetUuid())] = Describe(*entity);
        return portraits;
    }

    /// How far some rays get. Not what they hit: flat terrains may lie in each other.
    static json Pick(World& world)
    {
        Dice dice(1);
        json picks;
        for (int i = 0; i < 40; i++)
        {
            const Vec3 from = dice.Point(-15, 15), to = dice.Point(-15, 15);
            const PickInfo pick = world.Pick(from, to, 0, true);
            picks.push_back(pick.success ? from.DistanceToPoint(Vec3(pick.position)) : -1);
        }
        return picks;
    }

    std::vector<std::shared_ptr<Entity>> entities;
};

}

TEST_F(RandomScenes, ComeBackFromMapsAndFromReloads)
{
    PutFiles();
    for (int seed = 0; seed < 60; seed++)
    {
        SCOPED_TRACE(seed);
        Dice dice(seed);
        world = CreateWorld();
        MakeScene(dice);
        const auto scene = CreateScene();
        for (const auto& entity : entities)
            if (!entity->parent) scene->AddEntity(entity);
        const json before = Describe(*scene), picks = Pick(*world);
        ASSERT_TRUE(scene->Save(u"a.map"));
        EXPECT_EQ(FindDifference(before, Describe(*scene)), "") << "after the save";

        auto saved = u"a.map";
        for (const auto next : { u"b.map", u"c.map" })
        {
            const auto other = CreateWorld();
            const auto loaded = LoadMap(other, saved);
            ASSERT_TRUE(loaded && loaded->Save(next));
            EXPECT_EQ(FindDifference(before, Describe(*loaded)), "") << "after loading " << WString(saved).ToUtf8();
            EXPECT_EQ(FindDifference(picks, Pick(*other)), "");
            saved = next;
        }

        for (const auto& entity : entities) Change(*entity, dice);
        ASSERT_TRUE(scene->Reload(u"a.map"));
        EXPECT_EQ(FindDifference(before, Describe(*scene)), "") << "after the reload";
        EXPECT_EQ(FindDifference(picks, Pick(*world)), "");
    }
    EXPECT_THAT(log.GetErrors(), IsEmpty());
}
