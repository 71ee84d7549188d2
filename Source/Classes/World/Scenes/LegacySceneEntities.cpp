// From the records of an old map to entities.

#include "Brushes/Brush.h"
#include "Entities/Cameras/Camera.h"
#include "Entities/Lights/DirectionalLight.h"
#include "Entities/Lights/PointLight.h"
#include "Entities/Lights/Probe.h"
#include "Entities/Lights/SpotLight.h"
#include "Entities/Pivot.h"
#include "Files/Path.h"
#include "Files/System.h"
#include "Graphics/Materials/Material.h"
#include "Models/Model.h"
#include "World/Scenes/LegacyReader.h"
#include "World/Scenes/LegacyRecord.h"
#include "World/Scenes/LegacyScene.h"
#include "World/Scenes/MapFile.h"
#include "World/Scenes/Prefab.h"

#include <algorithm>

namespace Corvane::Core
{

namespace
{

constexpr int MAX_DEPTH = 256;
constexpr float LIGHT_NEAR_RANGE = 0.02f;
constexpr float PROBE_FADE = 0.16f;

bool HasExtension(const WString& path, const char16_t* extension)
{
    return ExtractExt(path).Lower() == extension;
}

/// It came with an instance of a prefab, and is not the root of one.
bool IsInnerMember(const Entity& entity)
{
    return entity.prefabmember && entity.prefabpath.empty();
}

std::shared_ptr<Entity> FindInnerMember(const Entity& parent, int ordinal)
{
    for (const auto& kid : parent.kids)
        if (IsInnerMember(*kid) && ordinal-- == 0) return kid;
    return nullptr;
}

// What stands in for missing files. A save in the new format names them.

/// For a model, a limb of one, or a prefab, as the key tells.
std::shared_ptr<Pivot> CreateLost(const std::shared_ptr<World>& world, const char* key, MapFile::Json member)
{
    const auto pivot = CreateLostPivot(world);
    MapFile::Json object;
    object[key] = std::move(member);
    pivot->lost = std::make_shared<const MapFile::Json>(std::move(object));
    return pivot;
}

std::shared_ptr<Entity> CreateLostInstance(const std::shared_ptr<World>& world, const WString& path)
{
    const auto pivot = CreateLost(world, "prefab", { { "path", std::string(path.ToUtf8()) } });
    pivot->prefab = std::make_shared<Prefab>();
    pivot->prefabmember = true;
    return pivot;
}

std::shared_ptr<Entity> CreateLostMember(const std::shared_ptr<Entity>& parent, int ordinal)
{
    const auto pivot = CreateLostPivot(parent->GetWorld());
    pivot->SetParent(parent, false);
    pivot->prefabmember = true;
    pivot->prefabuuid = "#" + std::to_string(ordinal);
    return pivot;
}

// Kinds

/// A kid that the parent's model file has brought. They count from the last one.
std::shared_ptr<Entity> FindLimb(const std::shared_ptr<World>& world, const Entity* parent, int index)
{
    if (parent && IsLost(*parent))
    {
        auto limb = CreateLost(world, "model", { { "islimb", true } });
        limb->islimb = true;
        return limb;
    }
    return parent && index < std::ssize(parent->kids) ? parent->kids.rbegin()[index] : nullptr;
}

std::shared_ptr<Entity> ReadModel(LegacyReader& file, const std::shared_ptr<World>& world, const Entity* parent,
                                  int index)
{
    file.SkipWordsSince(24, 2);
    const WString& path = file.ReadStringRef();
    if (file.ReadBool()) return FindLimb(world, parent, index);
    if (!HasExtension(path, u"mdl")) return nullptr;
    auto model = LoadModel(world, path);
    return model ? std::shared_ptr<Entity>(model)
                 : CreateLost(world, "model", { { "path", std::string(path.ToUtf8()) } });
}

std::shared_ptr<Camera> ReadCamera(LegacyReader& file, const std::shared_ptr<World>& world)
{
    const auto camera = CreateCamera(world, PROJECTION_PERSPECTIVE);
    camera->SetFov(file.ReadFloat());
    file.SkipWords(2);
    if (file.version >= 23)
    {
        if (!file.ReadBool()) camera->ClearPostEffects();
        file.SkipStringRefs(file.version >= 38 ? 2 : 1);
    }
    return camera;
}

std::shared_ptr<Light> ReadLight(LegacyReader& file, const std::shared_ptr<Light>& light)
{
    if (file.version < 11) return light;
    light->SetRange(LIGHT_NEAR_RANGE, file.ReadFloat());
    if (const auto spot = std::dynamic_pointer_cast<SpotLight>(light))
    {
        const Vec2 cone = file.Read<Vec2>();
        spot->SetFalloff(LIGHTFALLOFF_INVERSESQUARE);
        spot->SetConeAngles(cone.x, cone.y);
    }
    file.SkipWordsSince(41, 1);
    return light;
}

std::shared_ptr<Probe> ReadProbe(LegacyReader& file, const std::shared_ptr<World>& world)
{
    constexpr int FACES = 6;
    const auto probe = CreateProbe(world);
    for (int face = 0; face < FACES; face++) probe->SetFadeDistance(PROBE_FADE, CubemapFace(face));
    file.SkipWords(1);
    const uint64_t side = file.ReadCount(1);
    file.Skip(side * side, FACES * 4);
    return probe;
}

// Transforms

void SetTransform(Entity& entity, const LegacyRecord& record, int version)
{
    if (version >= 21) return entity.SetMatrix(record.matrix, false);
    entity.SetPosition(record.position);
    entity.SetRotation(record.rotation);
    entity.SetScale(record.scale);
}

/// A matrix does not tell which angles were typed in.
void RestoreRotation(Entity& entity, const LegacyRecord& record, int version)
{
    if (version < 35) return;
    entity.SetRotation(record.quaternion);
    entity.rotation = record.rotation;
}

/// Makes room for the band in which it fades.
void GrowProbe(Entity& probe, int version)
{
    const double margin = version >= 21 ? PROBE_FADE : 0.32;
    const Vec3 size = probe.GetScale();
    probe.SetScale(float(size.x + margin), float(size.y + margin), float(size.z + margin));
}

void SetScript(Entity& entity, const WString& path)
{
    if (!entity.scenedata.IsObject()) entity.scenedata = quillmere::table();
    entity.scenedata["script"] = std::string(path.ToUtf8());
    if (auto* const brush = dynamic_cast<Brush*>(&entity)) brush->collapse = false;
}

}

void LegacyScene::ReadEntities(Reading& reading, const std::shared_ptr<Entity>& parent, int depth)
{
    const int count = reading.file.ReadCount(LegacyRecord::SMALLEST_SIZE);
    reading.file.Require(count == 0 || depth < MAX_DEPTH, "Scene file is nested too deeply.");
    for (Place place{ .parent = parent, .depth = depth }; place.index < count; place.index++)
        if (const auto entity = ReadEntity(reading, place); entity && IsInnerMember(*entity)) place.ordinal++;
    if (parent) std::ranges::stable_sort(parent->kids, {}, &Entity::prefabindex);
}

/// Empty for a record that gives no entity; its kids are dropped with it.
std::shared_ptr<Entity> LegacyScene::ReadEntity(Reading& reading, const Place& place)
{
    LegacyReader& file = reading.file;
    const auto block = file.version >= 10 ? std::optional(file.EnterBlock()) : std::nullopt;
    const LegacyRecord record(file, !(reading.flags & LOAD_SKIP_SCRIPTS));
    const auto entity = record.reference ? ResolveReference(reading, record, place) : ReadKind(reading, record, place);
    file.Require(entity || block, "Scene file has an entity that can be neither loaded nor skipped.");
    if (entity)
    {
        if (reading.listed.insert(entity.get()).second) entities.push_back(entity);
        if (!record.reference)
        {
            entity->SetParent(place.parent);
            ApplySettings(reading, record, *entity);
        }
        if (record.script && (!entity->prefabmember || file.version >= 31)) SetScript(*entity, *record.script);
        // The limbs of a missing model stand in the order that they have in its file.
        entity->prefabindex = IsLost(*entity) && entity->islimb ? -1 - place.index : place.index;

        if (file.version >= 33) file.SkipStringRefs(1);
        file.SkipWordsSince(33, 1);
        ReadEntities(reading, entity, place.depth + 1);
    }
    if (block) file.LeaveBlock(*block);
    return entity;
}

std::shared_ptr<Entity> LegacyScene::ResolveReference(Reading& reading, const LegacyRecord& record, const Place& place)
{
    const int version = reading.file.version;
    const bool instance = !record.prefabpath.empty();
    std::shared_ptr<Entity> entity;
    if (instance)
    {
        entity = LoadPrefab(reading.world, record.prefabpath, LOAD_SKIP_START_CALL | LOAD_SKIP_STATIC);
        if (entity) reading.instances.push_back(entity);
        if (!entity && FileType(record.prefabpath) != 1) // else it is no prefab
            entity = CreateLostInstance(reading.world, record.prefabpath);
        if (!entity) return nullptr;
        entity->SetParent(place.parent, false);
        entity->prefabpath = record.prefabpath;
    }
    else if (place.parent)
        entity = IsLost(*place.parent) ? CreateLostMember(place.parent, place.ordinal)
                                       : FindInnerMember(*place.parent, place.ordinal);
    if (!entity) return nullptr;
    SetTransform(*entity, record, version);

    // The matrix stands; these are the exact values that it was made from.
    entity->LockUpdates();
    RestoreRotation(*entity, record, version);
    if (instance && version >= 42)
    {
        entity->SetPosition(record.position);
        entity->SetScale(record.scale);
    }
    entity->UnlockUpdates(UNLOCK_ONLY);
    return entity;
}

std::shared_ptr<Entity> LegacyScene::ReadKind(Reading& reading, const LegacyRecord& record, const Place& place)
{
    LegacyReader& file = reading.file;
    const std::shared_ptr<World>& world = reading.world;
    switch (record.kind)
    {
    case LegacyRecord::PIVOT: return CreatePivot(world);
    case LegacyRecord::MODEL: return ReadModel(file, world, place.parent.get(), place.index);
    case LegacyRecord::CAMERA: return ReadCamera(file, world);
    case LegacyRecord::DIRECTIONALLIGHT: return ReadLight(file, CreateDirectionalLight(world));
    case LegacyRecord::SPOTLIGHT: return ReadLight(file, CreateSpotLight(world));
    case LegacyRecord::POINTLIGHT: return ReadLight(file, CreatePointLight(world));
    case LegacyRecord::BRUSH: return ReadBrush(reading);
    case LegacyRecord::PROBE: return ReadProbe(file, world);
    }
    return nullptr;
}

void LegacyScene::ApplySettings(Reading& reading, const LegacyRecord& record, Entity& entity)
{
    const int version = reading.file.version;
    if (record.hidden) entity.SetHidden(true);
    SetTransform(entity, record, version);
    if (record.kind == LegacyRecord::PROBE) GrowProbe(entity, version);
    RestoreRotation(entity, record, version);

    if (version >= 9) entity.SetShadows(record.flags != 0);
    entity.SetColor(Vec4(record.color.xyz() * record.intensity, record.color.w), true);
    if (dynamic_cast<Light*>(&entity)) entity.SetColor(record.color * record.intensity * 2);
    if (record.kind == LegacyRecord::BRUSH)
        static_cast<Brush&>(entity).collapse = !(record.flags & LegacyRecord::FLAG_NOCOLLAPSE);
    else if (HasExtension(record.material, u"mat"))
        if (const auto material = FindMaterial(reading, record.material)) entity.SetMaterial(material, true);

    if (record.physicsmode != 0) entity.SetPhysicsMode(PhysicsMode(record.physicsmode));
    entity.SetCollisionType(record.collisiontype);
    entity.SetFloatValue(record.floatvalue);
    if (record.navobstacle != entity.GetNavObstacle()) entity.SetNavObstacle(record.navobstacle);
    if (version >= 19) entity.SetOcclusionCulling(record.occlusionculling, true);
    entity.dissolve = record.dissolve;
    entity.name = record.name;
    entity.Sync();
}

/// One in the present format takes the place of the file beside it. A missing one is no error.
std::shared_ptr<Material> LegacyScene::FindMaterial(Reading& reading, const WString& path)
{
    if (path.empty()) return nullptr;
    const auto [entry, isnew] = reading.materials.try_emplace(path);
    if (!isnew) return entry->second;
    for (const WString& file : { WString(StripExt(path) + u".json"), path })
        if (FileType(file) == 1) return entry->second = LoadMaterial(file);
    return nullptr;
}

}
