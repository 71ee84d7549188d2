#include "World/World.h"

#include "Core/GameEngine.h"
#include "Core/Timer.h"
#include "Entities/Entity.h"
#include "Physics/Simulation/PhysicsThreadManager.h"
#include "Rendering/OpenGL/Nodes/RenderWorld.h"

namespace Corvane
{

namespace
{

/// Drops an index's dead entries whenever it has doubled.
template<class Index, class IsDead>
void Prune(Index& index, size_t& limit, IsDead isdead)
{
    constexpr size_t FIRST_LIMIT = 64;
    if (index.size() < limit) return;
    for (auto entry = index.begin(); entry != index.end();)
        entry = isdead(entry->second) ? index.erase(entry) : std::next(entry);
    limit = std::max(FIRST_LIMIT, 2 * index.size());
}

}

std::shared_ptr<World> CreateWorld()
{
    const std::shared_ptr<World> world(new World);
    GameEngine::Get()->worlds.Add(world);
    world->renderworld->mainWorld = world;
    world->SetAmbientLight(0.25f, 0.25f, 0.25f);
    world->CreateOctree(1024);
    world->InitPhysics();
    world->SetGravity(0, -20, 0);
    return world;
}

World::World()
    : renderworld(Render::CreateRenderWorld()), physicsmanager(std::make_shared<Physics::PhysicsThreadManager>()),
      clock(CreateClock(60))
{
}

World::~World()
{
    FinishPhysics();
}

std::vector<std::shared_ptr<Entity>> World::GetEntities()
{
    return entities.Lock();
}

void World::RegisterUuid(const String& uuid, const std::shared_ptr<Entity>& entity)
{
    Prune(uuids, uuidlimit, [](const std::weak_ptr<Entity>& entry) { return entry.expired(); });
    if (entity)
        uuids[uuid] = entity;
    else
        uuids.erase(uuid);
}

std::shared_ptr<Entity> World::GetEntity(const String& uuid) const
{
    const auto entry = uuids.find(uuid);
    return entry != uuids.end() ? entry->second.lock() : nullptr;
}

void World::AddTag(const WString& tag, const std::shared_ptr<Entity>& entity)
{
    Prune(tags, taglimit, [](Core::WeakSet<Entity>& bearers) { return bearers.Lock().empty(); });
    tags[tag.Lower()].Insert(entity);
}

void World::RemoveTag(const WString& tag, const Entity* entity)
{
    const auto entry = tags.find(tag.Lower());
    if (entry == tags.end()) return;
    entry->second.Erase(entity);
    if (entry->second.Empty()) tags.erase(entry);
}

std::vector<std::shared_ptr<Entity>> World::GetTaggedEntities(const WString& tag)
{
    const auto entry = tags.find(tag.Lower());
    return entry != tags.end() ? entry->second.Lock() : std::vector<std::shared_ptr<Entity>>();
}

}
