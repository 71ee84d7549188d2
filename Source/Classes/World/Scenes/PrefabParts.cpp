#include "World/Scenes/PrefabParts.h"

#include "Entities/Pivot.h"
#include "Files/Path.h"
#include "Models/Model.h"
#include "World/Scenes/MapFile.h"
#include "World/Scenes/Prefab.h"

namespace Corvane
{

using quillmere::table;

namespace
{

/// Those of one instance, from the entity downwards.
template<class Function>
void ForEachPart(Entity& entity, const Function& function)
{
    if (entity.prefab) return; // another instance begins here
    if (entity.prefabmember) function(entity);
    for (const auto& kid : entity.kids) ForEachPart(*kid, function);
}

/// Scripts may well have made a table that holds itself.
void NameEntities(table& value, const std::unordered_map<std::string, Entity*>& parts,
                  std::unordered_set<const table::Map*>& seen)
{
    if (value.IsObject() && seen.insert(value.GetMap().get()).second)
        for (auto& [key, member] : value) NameEntities(member, parts, seen);
    else if (const auto part = value.IsString() ? parts.find(value.text) : parts.end(); part != parts.end())
        value = std::string(part->second->GetUuid());
}

bool IsUuid(const std::string& text)
{
    return text.size() == 36 && text[8] == '-';
}

/// Whether something in it may name an entity: by a UUID, or by any text in the files of other programs.
bool MayNameEntities(const table& value, bool byuuid, int depth = 9)
{
    const auto isnaming = [&](const auto& member) { return MayNameEntities(member.second, byuuid, depth - 1); };
    if (value.IsString()) return !byuuid || IsUuid(value.text);
    return value.members && (depth == 0 || std::ranges::any_of(*value.members, isnaming)); // it may hold itself
}

/// All parts of an instance, and its root, as the prefab's file names them.
std::unordered_map<std::string, Entity*> ListNames(Entity& instance)
{
    std::unordered_map<std::string, Entity*> names{ { instance.prefabuuid, &instance } };
    for (const auto& kid : instance.kids)
        ForEachPart(*kid, [&](Entity& part) { names.try_emplace(part.prefabuuid, &part); });
    return names;
}

void MakeOwn(Entity& part)
{
    part.prefabmember = false;
    part.prefabuuid.clear();
    part.prefabroot.reset();
    if (auto* const model = dynamic_cast<Model*>(&part)) model->BorrowMeshes();
}

/// Whether it can do without its instance. Of a missing model it knows the file, but what stands in for a part of
/// something missing knows nothing.
bool IsWhole(const Entity& part, const Entity& instance)
{
    const auto* const pivot = dynamic_cast<const Pivot*>(&part);
    if (!pivot || !pivot->lost) return true;
    return !IsLost(instance) && KindObject::Member(KindObject::Member(*pivot->lost, "model"), "path").is_string();
}

}

void PrefabParts::NameEntities(table& value, const std::unordered_map<std::string, Entity*>& names)
{
    std::unordered_set<const table::Map*> seen;
    Corvane::NameEntities(value, names, seen);
}

Entity* PrefabParts::FindInstance(Entity* entity)
{
    while (entity && !entity->prefab) entity = entity->parent;
    return entity;
}

std::shared_ptr<Entity> PrefabParts::Find(const Entity& instance, const String& name)
{
    for (const auto& kid : instance.kids)
    {
        if (kid->prefab) continue;
        if (kid->prefabmember && kid->prefabuuid == name) return kid;
        if (auto found = Find(*kid, name)) return found;
    }
    return nullptr;
}

void PrefabParts::Leave(Entity& entity, Entity* newparent)
{
    Entity* const instance = entity.prefab ? nullptr : FindInstance(entity.parent);
    if (!instance || instance == FindInstance(newparent)) return;
    std::vector<Entity*> leaving;
    ForEachPart(entity, [&](Entity& part) { leaving.push_back(&part); });
    if (leaving.empty()) return;

    const auto isnaming = [](const Entity* part) { return MayNameEntities(part->scenedata, IsUuid(part->prefabuuid)); };
    std::unordered_map<std::string, Entity*> all;
    if (std::ranges::any_of(leaving, isnaming)) all = ListNames(*instance); // which takes time
    for (Entity* const part : leaving)
    {
        NameEntities(part->scenedata, all);
        if (IsWhole(*part, *instance)) instance->scenedata[LACKING][part->prefabuuid] = true;
        MakeOwn(*part);
    }
}

void PrefabParts::Free(Entity& entity)
{
    ForEachPart(entity, MakeOwn);
}

void PrefabParts::Return(Entity& entity, const String& name)
{
    Entity* const instance = entity.prefabmember ? nullptr : FindInstance(entity.parent);
    if (!instance) return;
    entity.prefabmember = true;
    entity.prefabuuid = name;
    entity.prefabroot = instance->GetSelf();
    table* const lacking = MapFile::FindMember(instance->scenedata, LACKING);
    if (lacking && lacking->members->erase(name) && lacking->IsEmpty()) instance->scenedata.members->erase(LACKING);
}

void PrefabParts::Drop(Entity& instance, const nlohmann::json& names)
{
    for (const auto& [name, lacks] : names.items())
    {
        if (const auto part = Find(instance, name)) part->SetParent(nullptr);
        instance.scenedata[LACKING][name] = true; // also of one that comes with a file that is missing now
    }
}

PrefabParts::Loan::Loan(const std::vector<std::shared_ptr<Entity>>& roots, const WString& file)
{
    const bool isprefab = ExtractExt(file).Lower() == u"pfb";
    for (const auto& root : roots)
    {
        if (Entity* const instance = root->parent && !root->prefab ? FindInstance(root->parent) : nullptr)
        {
            const auto names = ListNames(*instance);
            ForEachPart(*root, [&](Entity& part) { Lend(part, &names); });
        }
        if (isprefab) LendInstances(*root, roots.size() == 1 && root->prefab && root->prefab->path == RealPath(file));
    }
}

/// Without names for what the part refers to, it keeps its own.
void PrefabParts::Loan::Lend(Entity& part, const std::unordered_map<std::string, Entity*>* names)
{
    parts.push_back(
        { part.GetSelf(), std::exchange(part.prefab, nullptr), part.prefabuuid, part.uuid, part.scenedata });
    part.scenedata = part.scenedata.Copy(true);
    names ? NameEntities(part.scenedata, *names) : void(part.uuid = part.prefabuuid);
    part.prefabmember = false;
    part.prefabuuid.clear();
}

/// But for those whose files are missing: only their names are left.
void PrefabParts::Loan::LendInstances(Entity& entity, bool keepnames)
{
    if (entity.prefab && !IsLost(entity))
    {
        const auto all = ListNames(entity);
        const auto* const names = keepnames ? nullptr : &all;
        for (const auto& kid : entity.kids) ForEachPart(*kid, [&](Entity& part) { Lend(part, names); });
        Lend(entity, names);
    }
    for (const auto& kid : entity.kids) LendInstances(*kid, false);
}

PrefabParts::Loan::~Loan()
{
    for (Part& part : parts)
    {
        part.entity->prefabmember = true;
        part.entity->prefab = std::move(part.prefab);
        part.entity->prefabuuid = part.name;
        part.entity->uuid = part.uuid;
        part.entity->scenedata = std::move(part.scenedata);
    }
}

}
