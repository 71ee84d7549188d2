#include "World/Scenes/Scene.h"

#include "Brushes/Brush.h"
#include "World/Scenes/MapFile.h"
#include "World/World.h"

namespace Corvane
{

std::shared_ptr<Scene> CreateScene()
{
    return std::make_shared<Scene>();
}

std::shared_ptr<Scene> CreateMap()
{
    return CreateScene();
}

int Scene::AddEntity(std::shared_ptr<Entity> entity)
{
    if (!entity) return -1;
    if (listedcount != entities.size()) // somebody has changed the list by hand
    {
        listed.clear();
        for (const auto& known : entities) listed.insert(known.get());
    }
    const bool maybelisted = !listed.insert(entity.get()).second;
    const auto position = (maybelisted ? std::ranges::find(entities, entity) : entities.end()) - entities.begin();
    if (position == std::ssize(entities))
    {
        entities.push_back(entity);
        uuids[entity->GetUuid()] = entity;
    }
    listedcount = entities.size();
    return static_cast<int>(position);
}

void Scene::RemoveEntity(std::shared_ptr<Entity> entity)
{
    if (!entity) return;
    if (const auto place = std::ranges::find(entities, entity); place != entities.end())
    {
        if (listedcount == entities.size()) listedcount--;
        entities.erase(place);
        listed.erase(entity.get());
    }
    if (GetEntity(entity->uuid) == entity) uuids.erase(entity->uuid);
    for (const auto& kid : entity->kids) RemoveEntity(kid); // a load has indexed them, and an old map lists them
}

std::shared_ptr<Entity> Scene::GetEntity(const String& uuid) const
{
    const auto entry = uuids.find(uuid);
    return entry != uuids.end() ? entry->second : nullptr;
}

void MapFile::CollectTree(const std::shared_ptr<Entity>& entity, std::vector<std::shared_ptr<Entity>>& list)
{
    list.push_back(entity);
    for (const auto& kid : entity->kids) CollectTree(kid, list);
}

std::vector<std::shared_ptr<Entity>> Scene::CollectEntities() const
{
    // An old map lists kids too: those come with their ancestors.
    std::unordered_set<const Entity*> all;
    const auto haslistedancestor = [&](const Entity& entity)
    {
        if (entity.parent && all.empty())
            for (const auto& known : entities) all.insert(known.get());
        const Entity* ancestor = entity.parent;
        while (ancestor && !all.contains(ancestor)) ancestor = ancestor->parent;
        return ancestor != nullptr;
    };
    std::vector<std::shared_ptr<Entity>> list;
    for (const auto& entity : entities)
        if (entity && !haslistedancestor(*entity)) MapFile::CollectTree(entity, list);
    return list;
}

int Scene::AddNavMesh(std::shared_ptr<NavMesh> navmesh)
{
    if (!navmesh) return -1;
    const auto position = std::ranges::find(navmeshes, navmesh) - navmeshes.begin();
    if (position == std::ssize(navmeshes)) navmeshes.push_back(std::move(navmesh));
    return static_cast<int>(position);
}

std::shared_ptr<Entity> Scene::FindPrefabEntity(const std::shared_ptr<Entity>& entity,
                                                const std::shared_ptr<Entity>& root, const String& prefabuuid)
{
    if (!entity || entity->prefabroot.lock() != root) return nullptr;
    if (entity->prefabuuid == prefabuuid) return entity;
    for (const auto& kid : entity->kids)
        if (auto found = FindPrefabEntity(kid, root, prefabuuid)) return found;
    return nullptr;
}

void Scene::BuildBrushes(const std::shared_ptr<Entity>& entity)
{
    if (!entity) return;
    if (const auto brush = std::dynamic_pointer_cast<Brush>(entity); brush && brush->meshes.empty()) brush->Build();
    for (const auto& kid : entity->kids) BuildBrushes(kid);
}

// The index of uuids

void Scene::Register(const std::shared_ptr<Entity>& entity, const String& uuid)
{
    if (const auto world = entity->GetWorld())
    {
        if (const auto other = world->GetEntity(uuid); other && other != entity) displaced.push_back(other);
        if (entity->uuid != uuid && world->GetEntity(entity->uuid) == entity)
            world->RegisterUuid(entity->uuid, nullptr);
        world->RegisterUuid(uuid, entity);
    }
    if (entity->uuid != uuid && GetEntity(entity->uuid) == entity) uuids.erase(entity->uuid);
    entity->uuid = uuid;
    uuids[uuid] = entity;
}

void Scene::Unregister(const Entity& entity)
{
    for (const auto& kid : entity.kids) Unregister(*kid);
    if (const auto entry = uuids.find(entity.uuid); entry != uuids.end() && entry->second.get() == &entity)
        uuids.erase(entry);
}

/// For a load whose uuids do not stay: the world answers for them as it did before.
void Scene::RestoreWorldUuids()
{
    for (; !displaced.empty(); displaced.pop_back())
        if (const auto entity = displaced.back().lock(); entity && !entity->uuid.empty()) entity->GetUuid();
}

}
