/*
 * Plays random scenes against the engine: each seed builds a scene, changes it by throws of a
 * Dice, saves it and checks that what comes back from the map tells the same. Describe turns
 * entities into JSON, Pick shoots fixed rays through the world, and FindDifference compares two
 * such records. PutFiles has to run before a scene is made, since some entities are loaded from
 * its files. As a scene takes its chances from one Dice in turn, an added throw changes what
 * follows it. The last test keeps its own account of what should be where instead.
 */
#include "Tests/Maps/MapTest.h"
#include "Tests/Maps/ScriptSettings.h"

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
#include "Graphics/Materials/Texture.h"
#include "Graphics/Pixmap.h"
#include "Terrain/TerrainGround.h"

#include <cstring>
#include <random>

using namespace Corvane;
using namespace std::string_literals;

namespace
{

/// The same throws on every machine, which the distributions of the library do not promise.
class Dice
{
public:
    explicit Dice(int seed) : engine(seed) {}

    // From 0 to sides - 1, so Throw(6) gives 0 to 5. The number of sides must be above 0, as a
    // remainder by 0 is undefined; who picks from a list has to know that it is not empty.
    int Throw(int sides) { return static_cast<int>(engine() % sides); }
    // Goes in thousandths and stops short of the upper end: Between(0.5, 1.5) gives 0.5 to 1.499.
    // The range is multiplied first, so the division is one of floats and not of ints.
    float Between(float low, float high) { return low + (high - low) * Throw(1000) / 1000; }

    Vec3 Point(float low, float high)
    {
        // C++ does not fix the order in which arguments are evaluated. Two throws inside the call
        // could swap x and y between compilers, so only the third is left there.
        const float x = Between(low, high), y = Between(low, high);
        return Vec3(x, y, Between(low, high));
    }

private:
    std::mt19937 engine;
};

/// For a thousand of them, now and then.
int CountSeeds(int usual)
{
    // A number in CORVANE_SEEDS replaces the usual count of each test that asks here. Seeds count
    // up from 0, so 1000 covers the usual 12 or 60 too; a text that is no number makes atoi give
    // 0, and no seed runs.
    const char* const given = std::getenv("CORVANE_SEEDS");
    return given ? std::atoi(given) : usual;
}

/// What is an entity's own, and its place, which "matrix" and "place" tell.
const std::set<std::string> APART = { "GetUuid",  "debug", "GetPosition", "position",     "GetRotation",
                                      "rotation", "scale", "GetScale",    "GetQuaternion" };

/// What maps leave out on purpose. The guide has the same list under "A map does not keep".
constexpr const char* LEFT_OUT[] = { "GetPhysicsMode", "occlusionculling",   "GetFog", "GetFogColor", "GetFogRange",
                                     "GetFogAngle",    "GetDebugPhysicsMode" };

/// What a copy has anew: it rests.
constexpr const char* MOTION[] = { "GetVelocity", "velocity" };

/// Those for which any number serves.
constexpr const char* SETTINGS[] = {
    "GetEmissionColor",
    "GetTextureScale",
    "GetShadows",
    "GetFriction",
    "GetDamping",
    "GetNavObstacle",
    "GetFog",
    "GetFogColor",
    "GetFogRange",
    "GetFogAngle",
    "GetDebugPhysicsMode",
    "GetZoom",
    "GetDepthPrepass",
    "GetRealtime",
    "GetRefraction",
    "GetWireframe",
    "GetRange",
    "GetArea",
    "GetConeAngles",
    "GetEmissionQuantity",
    "GetEmissionFrequency",
    "GetEmissionArea",
    "GetParticleTurbulence",
    "GetParticleSize",
    "GetParticleRadius",
    "GetParticleAcceleration",
    "GetParticleVelocity",
};

json ToJson(float value)
{
    // NaN is not equal even to itself. As a text two of them agree, and one beside a real number
    // shows as a difference.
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
    if (!material) return {};
    const auto texture = material->GetTexture();
    return { std::string(material->path.ToUtf8()), ToJson(material->GetColor()),
             std::string(texture ? texture->path.ToUtf8() : "") };
}

/// As scripts make them: with gaps, numbers as keys, and numbers that no float has room for.
quillmere::table MakeTable(Dice& dice, int depth)
{
    quillmere::table table;
    for (int i = dice.Throw(5); i > 0; i--)
    {
        // Three times out of four a place from 0 to 4, close together as in a list; otherwise one
        // from -9 to 99989, which leaves gaps or is negative. The name is thrown even if the place
        // is used.
        const int place = dice.Throw(4) ? dice.Throw(5) : dice.Throw(99999) - 9;
        const std::string name(1, static_cast<char>('a' + dice.Throw(5)));
        quillmere::table& value = dice.Throw(3) ? table[place] : table[name];
        // At depth 0 there are only five sides, so kind 5, a nested table, cannot come up and the
        // recursion ends. Kind 4 lies beyond 2^53, where a double no longer holds each whole
        // number: 2^53 + 1 would become 2^53. Kind 3 is minus infinity or a text with a quote, a
        // line break, a letter outside ASCII and a zero byte, which the s suffix keeps. The rest
        // are a letter or eighths, which floats hold exactly.
        if (const int kind = dice.Throw(depth > 0 ? 6 : 5); kind == 5)
            value = MakeTable(dice, depth - 1);
        else if (kind == 4)
            value = quillmere::table::FromJson(((int64_t(1) << 53) + dice.Throw(999)) * (dice.Throw(2) ? 1 : -1));
        else if (kind == 3)
            value = dice.Throw(2) ? quillmere::table(-INFINITY) : quillmere::table("\"\n\u00e9\0"s + name);
        else
            value = kind == 2 ? quillmere::table(name) : quillmere::table(dice.Throw(9) / 8.0);
    }
    return table;
}

json DescribeTable(quillmere::table value)
{
    // Has to come before IsNumber, and as text: FindDifference allows numbers a tolerance, in
    // which a big integer that lost its last digits would pass.
    if (value.IsInteger()) return std::to_string(value.integer);
    if (value.IsNumber()) return value.number;
    if (value.IsString()) return value.text;
    if (value.IsBoolean()) return value.boolean;
    json members;
    if (!value.IsObject()) return members;
    // Nil and empty members count as not there. Keys of kind 0 get a "#", so that they do not fall
    // together with a key of another kind that reads the same.
    for (auto& [key, member] : value)
        if (!member.IsNil() && (!member.IsObject() || !member.IsEmpty()))
            members[(key.kind == 0 ? "#" : "") + key.ToString()] = DescribeTable(member);
    return members;
}

void Turn(json& value, Dice& dice)
{
    if (value.is_array())
        for (json& part : value) Turn(part, dice);
    else if (value.is_boolean())
        value = dice.Throw(2) == 0;
    else if (value.is_number())
        value = value.get<float>() * dice.Between(0.5f, 1.5f) + 0.1f;
}

bool IsTerrain(const Entity& entity)
{
    return dynamic_cast<const Terrain*>(&entity);
}

bool IsBody(const Entity& entity)
{
    return entity.GetMass() > 0;
}

/// Itself, or something below it.
bool IsAny(const Entity& entity, bool (*is)(const Entity&))
{
    return is(entity) || std::ranges::any_of(entity.kids, [&](const auto& kid) { return IsAny(*kid, is); });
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
    // Wraps functions for one kind so that they take any entity: on another kind the change does
    // nothing and the read gives null. Thus Change and Describe can run through all of TRAITS
    // without asking what they have before them.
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
    // Kind says which entities are meant, Owner which class declares the two methods: "falloff"
    // belongs to Light but is tried on spot lights only. The value is thrown before the kind is
    // asked, so an entity without this trait uses up a throw too.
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
    // The paint is thrown even where it is not used. What came from a file is left alone, for a
    // new material on shared meshes would show in the other instances as well; MarkShared has
    // noted these things by their flag.
    const auto paint = CreateMaterial();
    paint->SetColor(dice.Between(0, 1), 0, 0, 1);
    if (dice.Throw(2)) paint->SetTexture(LoadTexture(u"stone.dds"));
    // Instances of a file share its meshes, also once they are taken apart.
    const bool provided = !entity.GetFlagValue() || dynamic_cast<Terrain*>(&entity);
    if (provided) return;
    entity.SetMaterial(dice.Throw(2) ? paint : LoadMaterial(u"stone.mat"));
    if (auto* brush = dynamic_cast<Brush*>(&entity)) brush->Build(); // its faces follow the size of the picture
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
    // Edits one height, one tile and one layer weight at fixed spots, the same that ReadGround
    // reads. A new spot here needs one there, or its loss would go unseen.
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

// The one list for changing and for comparing: a trait added here is set by Change and told by
// Describe. Some are also known by name elsewhere, such as "hidden" in Change and "velocity" in
// CompareCopy, so a new name has to be taken over there. "mass" stands before "balance", which
// sets a mass of its own. "culling" is set but reads as null, since maps leave it out.
const std::vector<Trait> TRAITS = {
    Of<Entity>(
        "name", [](Entity& e, Dice& d) { e.name = WString(std::to_string(d.Throw(9))); },
        [](Entity& e) { return json(std::string(e.name.ToUtf8())); }),
    Of<Entity>(
        "tags", [](Entity& e, Dice& d) { e.AddTag(WString(std::to_string(d.Throw(9)))); },
        [](Entity& e) { return json(e.tags.size()); }),
    Of<Entity>(
        "properties", [](Entity& e, Dice& d) { e.properties = MakeTable(d, 3); },
        [](Entity& e) { return DescribeTable(e.properties); }),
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
        "mass", [](Entity& e, Dice& d) { e.SetMass(d.Throw(3)); }, [](Entity& e) { return json(e.GetMass()); }),
    Of<Entity>(
        "balance",
        [](Entity& e, Dice& d)
        {
            if (d.Throw(2)) e.SetMass(2, d.Between(-1, 1), 0, 0, 0, d.Between(1, 2), 0);
        },
        [](Entity& e) {
            return e.custommass && e.mass > 0 ? json{ ToJson(e.masscenter), ToJson(e.inertia) } : json();
        }),
    Of<Entity>(
        "hidden", [](Entity& e, Dice& d) { e.SetHidden(d.Throw(4) == 0); }, [](Entity& e) { return json(e.hidden); }),
    Of<Entity>(
        "swept", [](Entity& e, Dice& d) { e.SetSweptCollision(d.Throw(2)); },
        [](Entity& e) { return json(e.sweptcollision); }),
    Of<Entity>(
        "recording", [](Entity& e, Dice& d) { e.RecordCollisions(d.Throw(2)); },
        [](Entity& e) { return json(e.recordcollisions); }),
    Of<Entity>(
        "layers", [](Entity& e, Dice& d) { e.SetRenderLayers(1 + d.Throw(9)); },
        [](Entity& e) { return json(e.GetRenderLayers()); }),
    Of<Entity>(
        "culling", [](Entity& e, Dice& d) { e.SetOcclusionCulling(d.Throw(2)); }, [](Entity&) { return json(); }),
    Switch<Entity>("elasticity", &Entity::SetElasticity, &Entity::GetElasticity, 0.4f, 0.7f),
    Switch<Entity>("reflection", &Entity::SetReflection, &Entity::GetReflection, true, false),
    Switch<Entity>("softness", &Entity::SetSoftness, &Entity::GetSoftness, 0.1f, 0.5f),
    Switch<Entity>("gravitymode", &Entity::SetGravityMode, &Entity::GetGravityMode, true, false),
    Of<Entity>("material", ChangeMaterial, ReadMaterial),
    Of<Terrain>("ground", ChangeGround, ReadGround),
    Of<Model>(
        "levels", [](Model& e, Dice& d) { e.SetLodDistance(d.Between(1, 9), 10, 20); },
        [](Model& e) { return ToJson(e.GetLodDistance()); }),
    Of<Sprite>(
        "handle", [](Sprite& e, Dice& d) { e.SetHandle(d.Between(-1, 0), 0); },
        [](Sprite& e) { return ToJson(e.GetMesh()->bounds.min); }),
    Switch<Camera>("fov", &Camera::SetFov, &Camera::GetFov, 60.0f, 90.0f),
    Switch<Camera>("gamma", &Camera::SetGamma, &Camera::GetGamma, 1.0f, 2.2f),
    Switch<Camera>("order", &Camera::SetOrder, &Camera::GetOrder, 0, 5),
    Switch<Camera>("samples", &Camera::SetMsaa, &Camera::GetMsaa, 2, 4),
    Switch<Camera>("projection", &Camera::SetProjectionMode, &Camera::GetProjectionMode, PROJECTION_PERSPECTIVE,
                   PROJECTION_ORTHOGRAPHIC),
    Switch<SpotLight>("falloff", &Light::SetFalloff, &Light::GetFalloff, LIGHTFALLOFF_LINEAR,
                      LIGHTFALLOFF_INVERSESQUARE),
    Switch<DirectionalLight>("cascades", &Light::SetShadowCascadeDistance, &Light::GetShadowCascadeDistance, 4.0f,
                             8.0f),
    Switch<ParticleEmitter>("looping", &ParticleEmitter::SetLooping, &ParticleEmitter::GetLooping, true, false),
    Switch<ParticleEmitter>("count", &ParticleEmitter::SetParticleCount, &ParticleEmitter::CountParticles, 10, 20),
};

/// Empty when they agree; else a line for each place where they do not.
std::string FindDifference(const json& one, const json& other, const std::string& place = "")
{
    if (one.is_number() && other.is_number())
    {
        // The allowance grows with the value: 0.01 near 0, 0.11 at 100. So 100 and 100.1 agree,
        // while 0 and 0.02 go on to the last line and are reported.
        const double a = one, b = other;
        if (std::abs(a - b) <= 0.01 + 0.001 * std::abs(a)) return "";
    }
    std::string lines;
    if (one.is_object() && other.is_object())
    {
        // Merges the names of both sides, so that a key found on just one of them is compared too.
        // It is held against null there, hence an absent key and a null one agree.
        json names = one;
        names.update(other);
        for (const auto& [key, value] : names.items())
            lines += FindDifference(one.value(key, json()), other.value(key, json()), place + " " + key);
        return lines;
    }
    if (one.is_array() && other.is_array() && one.size() == other.size())
    {
        for (size_t i = 0; i < one.size(); i++)
            lines += FindDifference(one[i], other[i], place + " " + std::to_string(i));
        return lines;
    }
    return one == other ? "" : place + ": " + one.dump().substr(0, 99) + " became " + other.dump().substr(0, 99) + "\n";
}

class RandomScenes : public MapTest
{
protected:
    /// Prefabs with a brush, a terrain and a model at their roots, and a model file with limbs.
    void PutFiles()
    {
        ASSERT_TRUE(CreatePixmap(4, 4)->Save(u"stone.dds"));
        const auto stone = CreateMaterial();
        stone->SetTexture(LoadTexture(u"stone.dds"));
        ASSERT_TRUE(stone->Save(u"stone.mat"));
        const auto arm = CreatePivot(world);
        for (int hand = 0; hand < 2; hand++) CreateBox(world)->SetParent(arm);
        ASSERT_TRUE(arm->SaveGltf(u"arm.gltf"));
        Put("broken", Get("arm.gltf").substr(0, 300));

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
        // Sides 14 and 15 have no case of their own, so a plain box comes up twice as often as
        // each of the others. 10 to 13 load the files of PutFiles and mark what they get as
        // shared.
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
        case 10: return MarkShared(LoadModel(world, u"arm.gltf"));
        case 11: return MarkShared(LoadPrefab(world, u"brush.pfb"));
        case 12: return MarkShared(LoadPrefab(world, u"land.pfb"));
        case 13: return MarkShared(LoadPrefab(world, u"box.pfb"));
        default: return CreateBox(world);
        }
    }

    static std::shared_ptr<Entity> MarkShared(const std::shared_ptr<Entity>& entity)
    {
        // The flag is only a note for ChangeMaterial, false for things of a file. It goes to all
        // below as well, for limbs and members may have shared meshes too.
        entity->SetFlagValue(false);
        for (const auto& kid : entity->kids) MarkShared(kid);
        return entity;
    }

    void Add(const std::shared_ptr<Entity>& entity)
    {
        if (!entity || !entity->IsSaved()) return;                     // a tile of a terrain
        if (dynamic_cast<Model*>(entity.get())) entity->SetCollider(); // maps keep none
        entities.push_back(entity);
        for (const auto& kid : std::vector(entity->kids)) Add(kid);
    }

    void Join(const std::shared_ptr<Entity>& kid, const std::shared_ptr<Entity>& parent, bool global)
    {
        // A load bakes a terrain's vertical scale, as no turned kid could.
        bool fits =
            !dynamic_cast<Terrain*>(kid.get()) && (!dynamic_cast<Terrain*>(parent.get()) || parent->scale.y == 1);
        // Looks upward from the new parent. If the kid is found on the way, or is the parent
        // itself, it would hang below itself, and nothing is done. So callers may pass two things
        // picked at random.
        for (const Entity* entity = parent.get(); entity; entity = entity->parent) fits &= entity != kid.get();
        if (fits) kid->SetParent(parent, global);
    }

    /// Of a part only what maps keep. One that has left its instance meanwhile goes back to it.
    void Change(Entity& entity, Dice& dice)
    {
        // Either it sits in an instance now, or it did when the map was saved, as the set of parts
        // tells. Without the second, a part that was taken out would get changes that its next
        // load is not expected to undo.
        const bool part = entity.prefabmember || parts.contains(&entity);
        Vec3 size = dice.Point(0.5f, 3);
        const auto* terrain = dynamic_cast<Terrain*>(&entity);
        // With even set, a thing has one scale for all axes, and a terrain is left at 1. Mirroring
        // comes afterwards and changes only the sign of x, so it brings no slant.
        if (even) size = Vec3(terrain ? 1 : size.x);
        if (dice.Throw(8) == 0) size.x = -size.x; // mirrored
        // More kids than tiles means that other things stand on the terrain. Its vertical scale
        // must then stay, as Join lets kids onto a terrain only while that is 1.
        if (terrain && terrain->kids.size() > terrain->tiles.size()) size.y = terrain->scale.y;
        if (dice.Throw(2)) entity.SetPosition(dice.Point(-9, 9));
        if (dice.Throw(2)) entity.SetRotation(dice.Point(-180, 180));
        if (dice.Throw(2)) entity.SetScale(size);
        if (!entity.components.empty()) GetSpy(entity.GetSelf()).values["bag"] = MakeTable(dice, 3);
        for (const Trait& trait : TRAITS)
        {
            // A part can change its place, its bag and whether it is hidden; the other traits and
            // the settings belong to its file. As this is asked first, a trait that is not kept
            // costs no throw.
            const bool kept = !part || std::strcmp(trait.name, "hidden") == 0;
            if (kept && dice.Throw(4) == 0) trait.change(entity, dice);
        }
        if (part) return;
        for (const char* getter : SETTINGS)
            if (dice.Throw(4) == 0) ChangeSetting(entity.GetSelf(), getter, [&](json& value) { Turn(value, dice); });
    }

    std::shared_ptr<Entity> PickOne(Dice& dice) const
    {
        return entities[dice.Throw(static_cast<int>(entities.size()))];
    }

    /// Takes things off, and puts some of them elsewhere.
    void Rearrange(Dice& dice)
    {
        const auto entity = PickOne(dice), other = PickOne(dice);
        if (dice.Throw(2))
            Join(entity, other, dice.Throw(2));
        else
            entity->SetParent(nullptr, dice.Throw(2));
    }

    void MakeScene(Dice& dice)
    {
        entities.clear();
        parts.clear();
        for (int i = 0; i < 3; i++) Add(MakeEntity(dice));
        for (int step = 0; step < 12; step++)
        {
            // Seven sides: 3 and 5 both rearrange, which makes that twice as likely as each other
            // step. What is added also counts for the next picks, so copies of copies come about.
            const int what = dice.Throw(7);
            const auto entity = PickOne(dice);
            if (what == 0) Add(MakeEntity(dice));
            if (what == 1) Add(entity->Copy());
            if (what == 2) Add(entity->Instantiate());
            if (what == 3 || what == 5) Rearrange(dice);
            if (what == 4) Change(*entity, dice);
            if (what == 6 && !entity->prefabmember) entity->Staticize(dice.Throw(2));
        }
        // After the steps each thing is changed once more. The spies come first, as Change fills a
        // bag only where there is a component. Making things static has a loop of its own
        // afterwards, so that none is made static here before all are changed.
        for (const auto& entity : entities)
        {
            if (dice.Throw(4) == 0) AddSpy(entity);
            Change(*entity, dice);
        }
        for (const auto& entity : entities)
            if (!entity->prefabmember && dice.Throw(12) == 0) entity->Staticize(dice.Throw(2));
    }

    /// Lists all, and some of them twice: below a parent that is listed, or in no scene.
    std::shared_ptr<Scene> ListEntities(Dice& dice)
    {
        const auto scene = CreateScene();
        vehicle = CreatePivot(world);
        vehicle->name = u"vehicle";
        vehicle->SetPosition(1, 2, 3);
        vehicle->SetShadows(true); // as for what has no parent
        for (const auto& entity : entities)
        {
            if (!entity->parent || dice.Throw(8) == 0) scene->AddEntity(entity);
            if (!entity->parent && dice.Throw(8) == 0) Join(entity, vehicle, dice.Throw(2));
        }
        for (const auto& entity : scene->CollectEntities()) Slant(*entity);
        return scene;
    }

    /// As a load and each move do it to what hangs, or has hung, below an unevenly scaled parent.
    static void Slant(Entity& entity)
    {
        const Vec3 place = entity.GetPosition(true);
        entity.UpdateMatrix(true);
        EXPECT_LT(entity.GetPosition(true).DistanceToPoint(place), 0.01f) << "a thing has jumped";
    }

    static json Describe(Entity& entity)
    {
        json portrait = { { "kind", typeid(entity).name() } };
        for (const Trait& trait : TRAITS) portrait[trait.name] = trait.read(entity);
        if (!entity.components.empty()) portrait["bag"] = DescribeTable(GetSpy(entity.GetSelf()).values["bag"]);
        portrait["settings"] = ReadSettings(entity.GetSelf(), APART);

        const bool baked = dynamic_cast<Terrain*>(&entity); // its elevations tell
        // Computes the place again from the parent and the local matrix, beside the stored global
        // one. A kid whose stored matrix has not followed its parent shows in the two.
        const Mat4 place = entity.parent ? entity.parent->matrix * entity.GetMatrix(false) : entity.GetMatrix(false);
        // The vertical axis of a terrain is set to zeros on both sides, since a load moves that
        // scale into the ground.
        for (const auto& [name, m] : { std::pair("matrix", entity.matrix), { "place", place } })
            portrait[name] = { ToJson(m.i), ToJson(baked ? Vec4() : m.j), ToJson(m.k), ToJson(m.t) };
        for (const int which : { BOUNDS_LOCAL, BOUNDS_GLOBAL, BOUNDS_RECURSIVE })
            if (!IsAny(entity, IsTerrain)) // single edits only widen its box
                portrait["boxes"].push_back(
                    { ToJson(entity.GetBounds(which).min), ToJson(entity.GetBounds(which).max) });
        portrait["inherited"] = { entity.GetHidden(true), entity.GetShadows(true), entity.renderablecount > 0,
                                  entity.lightcount };
        if (const auto* brush = dynamic_cast<Brush*>(&entity))
            for (const auto& face : brush->faces) portrait["texture"].push_back(ToJson(face->GetPatch()[0].texcoords));
        return portrait;
    }

    static json Describe(const Scene& scene)
    {
        json portraits;
        for (const auto& entity : scene.CollectEntities())
        {
            if (!entity->IsSaved()) continue;
            // Filed by uuid, so the order of the lists does not matter and a thing listed twice
            // gets one portrait.
            json& portrait = portraits[std::string(entity->GetUuid())] = Describe(*entity);
            portrait["static"] = entity->isstatic;
            for (const char* name : LEFT_OUT) portrait["settings"].erase(name);
            if (entity->prefabmember) // its prefab's file has these, whatever a parent has given it
            {
                for (const char* name : { "static", "levels" }) portrait.erase(name);
                portrait["settings"].erase("GetLodDistance");
            }
            // The vehicle is in no scene and so in no map. A thing aboard comes back without a
            // parent, but at the same spot, as its matrices show.
            const bool aboard = !entity->parent || entity->parent->name == u"vehicle";
            portrait["parent"] = aboard ? "" : std::string(entity->parent->GetUuid());
        }
        return portraits;
    }

    /// Without its motion, and what this test's component does not copy. A saved one lacks what maps leave out.
    static std::string CompareCopy(Entity& source, Entity& copy, bool saved = false)
    {
        if (dynamic_cast<Terrain*>(&source)) return ""; // copies are flat, and have no kids
        json one = Describe(source), other = Describe(copy);
        for (json* portrait : { &one, &other })
        {
            for (const char* name : { "velocity", "bag" }) portrait->erase(name);
            for (const char* name : MOTION) (*portrait)["settings"].erase(name);
            for (const char* name : LEFT_OUT)
                if (saved) (*portrait)["settings"].erase(name);
        }
        std::string difference = FindDifference(one, other);
        size_t i = 0;
        // Walks both lists, with an index for the copy that moves on only for kids that have one;
        // static terrains are passed over. It ends with the first difference, and a copy that runs
        // out of kids counts as one.
        for (const auto& kid : source.kids)
            if (difference.empty() && (!kid->isstatic || !dynamic_cast<Terrain*>(kid.get()))) // which has no copy
                difference = i < copy.kids.size() ? CompareCopy(*kid, *copy.kids[i++], saved) : "fewer kids";
        return difference;
    }

    /// How far some rays get. Not what they hit: flat terrains may lie in each other.
    static json Pick(World& world)
    {
        // A Dice of its own with a fixed seed, so each call shoots the same 40 rays and leaves the
        // throws of the test as they are. A miss counts as -1, which no distance can be.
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

    void AddTwins(Dice& dice, Scene& scene)
    {
        twins.clear();
        for (const auto& entity : std::vector(scene.entities))
        {
            if (entity->parent || dynamic_cast<Terrain*>(entity.get())) continue;
            const auto copy = dice.Throw(2) ? entity->Copy() : entity->Instantiate();
            scene.AddEntity(copy);
            twins.emplace_back(entity->GetUuid(), copy->GetUuid());
        }
    }

    /// Takes the copies out of the scene that were made while files were missing.
    void TakeTwins(Scene& scene)
    {
        for (const auto& [uuid, twinuuid] : twins)
        {
            const auto entity = scene.GetEntity(uuid), twin = scene.GetEntity(twinuuid);
            ASSERT_TRUE(entity && twin);
            EXPECT_EQ(CompareCopy(*entity, *twin, true), "") << "in a copy without its files";
            scene.RemoveEntity(twin);
        }
    }

    /// Reads and saves a map while some of its files and classes are missing, which are there again afterwards.
    void SaveWithoutFiles(Dice& dice, WString map)
    {
        std::vector<std::string> missing;
        for (const char* file : { "stone.dds", "stone.mat", "arm.gltf", "brush.pfb", "land.pfb", "box.pfb" })
            if (dice.Throw(2)) missing.push_back(file);
        // Kept whole, since the next line may empty the registry. With that empty, the load knows
        // no component class and must still carry the data of the components on into the next
        // save.
        const auto classes = ComponentFactories();
        if (dice.Throw(2)) ComponentFactories().clear();
        for (const std::string& file : missing)
        {
            std::filesystem::rename(file, file + ".away");
            // 0 puts a directory in its place, 1 leaves nothing there, 2 makes an empty file, 3
            // one with just {}, and 4 the torn model file.
            const int what = dice.Throw(5); // takes the place
            if (what == 0) std::filesystem::create_directory(file);
            if (what > 1) Put(file, what == 2 ? "" : what == 3 ? "{}" : Get("broken"));
        }
        // Starts at 0 or 1, so the map goes through one or two loads and saves; the second reads
        // what the first has written. The twins join in the last round alone, so no thing gets
        // two.
        for (int round = dice.Throw(2); round < 2; round++)
        {
            const auto scene = LoadMap(CreateWorld(), map);
            ASSERT_TRUE(scene);
            if (round == 1) AddTwins(dice, *scene);
            ASSERT_TRUE(scene->Save(u"poor.map"));
            map = u"poor.map";
        }
        for (const std::string& file : missing)
        {
            std::filesystem::remove(file);
            std::filesystem::rename(file + ".away", file);
        }
        ComponentFactories() = classes;
    }

    std::vector<std::shared_ptr<Entity>> entities;
    bool even = false;               // no scale slants what is turned below it
    std::shared_ptr<Entity> vehicle; // in no scene
    std::vector<std::pair<String, String>> twins;
    std::set<const Entity*> parts; // of prefabs, when the map was saved
};

}

TEST_F(RandomScenes, TellTheSameAsOnesThatAreBuiltAnewAfterEachChange)
{
    PutFiles();
    even = true;
    for (int seed = 0; seed < CountSeeds(12); seed++)
    {
        SCOPED_TRACE(seed);
        if (HasFailure()) break;
        Dice dice(seed);
        world = CreateWorld();
        MakeScene(dice);
        for (int step = 0; step < 10 && !HasFailure(); step++)
        {
            SCOPED_TRACE(step);
            if (dice.Throw(2))
                Rearrange(dice);
            else
                Change(*PickOne(dice), dice);
            const auto scene = CreateScene();
            for (const auto& entity : entities)
                if (!entity->parent) scene->AddEntity(entity);
            // Taken from the world that has lived through all changes. The map gives the same
            // scene built in one go, so whatever a change failed to renew shows as a difference.
            const json now = Describe(*scene), picks = Pick(*world);
            ASSERT_TRUE(scene->Save(u"a.map"));
            const auto other = CreateWorld();
            const auto anew = LoadMap(other, u"a.map");
            ASSERT_TRUE(anew);
            EXPECT_EQ(FindDifference(now, Describe(*anew)), "");
            EXPECT_EQ(FindDifference(picks, Pick(*other)), "");
        }
    }
}

TEST_F(RandomScenes, ComeBackFromMapsAndFromReloads)
{
    PutFiles();
    for (int seed = 0; seed < CountSeeds(60); seed++)
    {
        SCOPED_TRACE(seed);
        if (HasFailure()) break;
        Dice dice(seed);
        world = CreateWorld();
        MakeScene(dice);
        auto scene = ListEntities(dice);
        for (const auto& entity : std::vector(scene->entities))
        {
            if (entity->parent && IsAny(*entity, IsBody)) continue; // which would not follow the copy to its place
            for (const auto& copy : { entity->Copy(), entity->Instantiate() })
            {
                if (!copy) continue; // of a static terrain
                // Beside its original and with the same local place, so that the matrices and what
                // is inherited must agree. It is taken off again afterwards, so that it does not
                // appear in the portraits below.
                copy->SetParent(entity->GetParent(), false);
                EXPECT_EQ(CompareCopy(*entity, *copy), "") << "in a copy";
                copy->SetParent(nullptr);
            }
        }
        const json before = Describe(*scene), picks = Pick(*world);
        ASSERT_TRUE(scene->Save(u"a.map"));
        EXPECT_EQ(FindDifference(before, Describe(*scene)), "") << "after the save";

        // a.map is loaded and saved as b.map, and that as c.map. Both loads are held against the
        // first portraits, so small losses cannot add up unseen.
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

        // Noted now, before Rearrange takes members out of their instances, after which
        // prefabmember would no longer tell.
        for (const auto& entity : entities)
            if (entity->prefabmember) parts.insert(entity.get());
        for (int i = 0; i < 5; i++) Rearrange(dice);
        for (const auto& entity : entities) Change(*entity, dice);
        ASSERT_TRUE(scene->Reload(u"a.map"));
        EXPECT_EQ(FindDifference(before, Describe(*scene)), "") << "after the reload";
        EXPECT_EQ(FindDifference(picks, Pick(*world)), "");
        EXPECT_THAT(log.GetErrors(), IsEmpty());

        ASSERT_TRUE(scene->Save(u"d.map"));
        entities.clear(); // or the files would still be in memory
        scene = nullptr;
        vehicle = nullptr;
        SaveWithoutFiles(dice, u"d.map");
        log.Clear();
        world = CreateWorld();
        const auto whole = LoadMap(world, u"poor.map");
        ASSERT_TRUE(whole);
        TakeTwins(*whole);
        EXPECT_EQ(FindDifference(before, Describe(*whole)), "") << "after a save without its files";
        EXPECT_EQ(FindDifference(picks, Pick(*world)), "");
        EXPECT_THAT(log.GetErrors(), IsEmpty());
    }
}

TEST_F(RandomScenes, ComeBackOnceWhoeverHoldsTheirThingsMeanwhile)
{
    PutFiles();
    for (int seed = 0; seed < CountSeeds(60); seed++)
    {
        SCOPED_TRACE(seed);
        if (HasFailure()) break;
        Dice dice(seed);
        world = CreateWorld();
        MakeScene(dice);
        auto scene = ListEntities(dice);
        // The player is in no scene and the shelf in one that stays loaded, so things put on them
        // outlive the scene they came from.
        const auto player = CreatePivot(world), shelf = CreatePivot(world); // who stay
        const auto shop = CreateScene();
        shop->AddEntity(shelf);
        for (int round = 0; round < 3; round++)
        {
            const json before = Describe(*scene);
            ASSERT_TRUE(scene->Save(u"a.map"));
            const std::string file = Get("a.map");
            entities = scene->CollectEntities();
            parts.clear();
            for (const auto& entity : entities)
                if (entity->prefabmember) parts.insert(entity.get());
            for (int i = 0; i < 6; i++)
            {
                const auto thing = PickOne(dice);
                if (!thing->IsSaved()) continue;
                const std::vector<std::shared_ptr<Entity>> places{ player, shelf, vehicle, PickOne(dice), nullptr };
                const auto place = places[dice.Throw(5)];
                place ? Join(thing, place, dice.Throw(2)) : thing->SetParent(nullptr);
            }
            for (const auto& entity : entities)
                if (entity->IsSaved()) Change(*entity, dice);

            std::set<String> ofafile; // see `MarkShared`
            // The exchange empties the list of the fixture at once, and its references go when the
            // loop ends. The flags have to be read here, before the entities go, and are given
            // back by uuid after the load.
            for (const auto& entity : std::exchange(entities, {}))
                if (!entity->GetFlagValue()) ofafile.insert(entity->uuid);
            // The old scene has to go first. In a single assignment the map would be loaded while
            // the old scene still held its things, and not only the player, the shelf or the
            // vehicle.
            scene = nullptr;
            scene = LoadMap(world, u"a.map");
            ASSERT_TRUE(scene);
            for (const auto& entity : scene->CollectEntities()) entity->SetFlagValue(!ofafile.contains(entity->uuid));
            EXPECT_EQ(FindDifference(before, Describe(*scene)), "") << "in round " << round;
            std::map<String, int> counts;
            // What hung on the player, the shelf or the vehicle was still in the world during the
            // load. The map must take it back and not make a second one with the same uuid.
            for (const auto& entity : world->GetEntities()) counts[entity->uuid]++;
            for (const auto& [uuid, portrait] : before.items()) EXPECT_LE(counts[uuid], 1) << portrait["kind"];
            ASSERT_TRUE(scene->Save(u"b.map"));
            EXPECT_NEAR(Get("b.map").size(), file.size(), 0.5 * file.size()); // limbs may come back with meshes
        }
    }
}

TEST_F(RandomScenes, OfSeveralMapsCarryEachOthersThingsAndGoAndComeInAnyOrder)
{
    // Thing i belongs to map i % 3, so map 1 has the things 1, 4 and 7. Loops over the things of a
    // map therefore start at its number and go in steps of MAPS.
    constexpr int MAPS = 3, THINGS = 9;
    struct Thing
    {
        String uuid;
        int carrier = -1; // an earlier one
        Vec3 place;       // on that, or in the world once it was moved without it
        bool moved = false;
        Vec4 color{ 1, 1, 1, 1 };
        bool gone = false;
    };
    for (int seed = 0; seed < CountSeeds(60); seed++)
    {
        SCOPED_TRACE(seed);
        if (HasFailure()) break;
        Dice dice(seed);
        world = CreateWorld();
        // The first list is what the world should hold, the second what the file of each map
        // holds. Going copies rows from the first to the second, coming copies them back.
        std::vector<Thing> now(THINGS), saved;
        std::vector<std::shared_ptr<Scene>> maps(MAPS);
        std::array<bool, MAPS> issaved{};
        for (auto& map : maps) map = CreateScene();
        const auto find = [&](int i) { return world->GetEntity(now[i].uuid); };
        const auto name = [](int map) { return WString(std::to_string(map) + ".map"); };
        for (int i = 0; i < THINGS; i++)
        {
            const auto thing = CreatePivot(world);
            thing->name = WString(std::to_string(i));
            now[i].uuid = thing->GetUuid();
            maps[i % MAPS]->AddEntity(thing);
        }
        saved = now;
        const auto go = [&](int map)
        {
            ASSERT_TRUE(maps[map]->Save(name(map)));
            for (int i = map; i < THINGS; i += MAPS) saved[i] = now[i];
            issaved[map] = true;
            maps[map] = nullptr;
        };
        const auto come = [&](int map)
        {
            maps[map] = LoadMap(world, name(map));
            ASSERT_TRUE(maps[map]);
            for (int i = map; i < THINGS; i += MAPS)
            {
                now[i] = saved[i];
                if (!now[i].gone) maps[map]->AddEntity(find(i)); // also what hangs on another: it may be taken off
            }
        };
        const auto check = [&](const std::string& when)
        {
            SCOPED_TRACE(when);
            std::map<WString, int> counts;
            for (const auto& entity : world->GetEntities()) counts[entity->name]++;
            for (int i = 0; i < THINGS; i++)
            {
                const bool isthere = maps[i % MAPS] != nullptr;
                // At most one in any case; exactly one, unless destroyed, only while its own map
                // is there. Otherwise it may be gone or still be carried by a thing of another
                // map.
                EXPECT_LE(counts[WString(std::to_string(i))], 1) << i;
                if (!isthere) continue;
                ASSERT_EQ(counts[WString(std::to_string(i))], now[i].gone ? 0 : 1) << i;
                if (now[i].gone) continue;
                EXPECT_EQ(find(i)->color, now[i].color) << i;
                const int carrier = now[i].carrier;
                if (carrier >= 0 && !maps[carrier % MAPS]) continue;
                const auto parent = carrier < 0 || now[carrier].gone ? nullptr : find(carrier);
                EXPECT_EQ(find(i)->GetParent(), parent) << i << " on " << carrier;
                if (carrier >= 0 && !parent) continue;
                // After a move without its carrier the expected place is a global position, else a
                // local one. It is then read back as local, so the next check has to find the same
                // place relative to the parent.
                EXPECT_EQ(find(i)->GetPosition(now[i].moved), now[i].place) << i << " on " << carrier;
                now[i].place = find(i)->GetPosition();
                now[i].moved = false;
            }
        };
        for (int step = 0; step < 30 && !HasFailure(); step++)
        {
            // A carrier is an earlier thing, so thing 4 may hang on 0 to 3 and no circle can
            // arise. Thing 0 has none.
            const int map = dice.Throw(MAPS), i = dice.Throw(THINGS), carrier = i > 0 ? dice.Throw(i) : -1;
            const int what = dice.Throw(8);
            std::string text = std::to_string(step) + ": ";
            if (what < 2)
            {
                text += (maps[map] ? "go " : "come ") + std::to_string(map);
                maps[map] ? go(map) : come(map);
            }
            else if (what == 7)
            {
                if (!maps[map] || !issaved[map]) continue;
                text += "reload " + std::to_string(map);
                ASSERT_TRUE(maps[map]->Reload(name(map)));
                // The reload takes the map's own things back to their saved state. What was
                // destroyed since stays gone, even if the file still lists it.
                for (int own = map; own < THINGS; own += MAPS)
                    if (!now[own].gone) now[own] = saved[own];
            }
            else if (now[i].gone || !maps[i % MAPS] || (carrier >= 0 && now[carrier].gone))
                continue;
            else if (what == 3 && find(i)->kids.empty())
            {
                text += "destroy " + std::to_string(i);
                const auto thing = find(i);
                maps[i % MAPS]->RemoveEntity(thing);
                thing->SetParent(nullptr);
                now[i].gone = true;
            }
            else if (what == 2)
            {
                text += "paint " + std::to_string(i);
                find(i)->SetColor(now[i].color = Vec4(dice.Between(0, 1), 0, 0, 1));
            }
            else if (what == 6)
            {
                text += "move " + std::to_string(i);
                find(i)->SetPosition(now[i].place = Vec3(step + 1, i, 0));
                // Without a parent at the moment, the new position is one in the world. If the map
                // of its carrier comes back, the thing must hang on the carrier but stay at that
                // spot.
                now[i].moved = !find(i)->GetParent();
            }
            else if (carrier < 0 || maps[carrier % MAPS])
            {
                const bool waits = now[i].carrier >= 0 && !maps[now[i].carrier % MAPS];
                const bool off = carrier < 0 || (!waits && dice.Throw(3) == 0);
                text += "hang " + std::to_string(i) + " on " + std::to_string(off ? -1 : carrier);
                now[i].carrier = off ? -1 : carrier;
                find(i)->SetParent(now[i].carrier < 0 ? nullptr : find(carrier));
                now[i].place = find(i)->GetPosition();
                now[i].moved = false;
            }
            check(text);
        }
        for (int map = 0; map < MAPS; map++)
            if (maps[map]) go(map);
        world = CreateWorld();
        // There are six orders of three maps, and 0 to 5 steps reach each of them: one step gives
        // 0, 2, 1. So a carrier may come before or after what hangs on it.
        std::vector<int> order{ 0, 1, 2 };
        for (int i = dice.Throw(6); i > 0; i--) std::ranges::next_permutation(order);
        for (const int map : order) come(map);
        check("after a restart");
    }
}
