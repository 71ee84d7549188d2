#include "World/World.h"

#include "Core/GameEngine.h"
#include "Core/Timer.h"
#include "Entities/Entity.h"
#include "Physics/Simulation/PhysicsThreadManager.h"
#include "Rendering/OpenGL/Nodes/RenderWorld.h"
#include "Rendering/Statistics.h"

namespace Corvane
{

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

struct World::Statistics
{
    PhysicsStats physics;
    RenderStats render;
    AnimationStats animation;
};

World::World()
    : statistics(std::make_unique<Statistics>()), physicsstats(statistics->physics), renderstats(statistics->render),
      animationstats(statistics->animation), renderworld(Render::CreateRenderWorld()),
      physicsmanager(std::make_shared<Physics::PhysicsThreadManager>()), clock(CreateClock(60))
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

void World::PruneTags()
{
    constexpr size_t FIRST_LIMIT = 64;
    for (auto entry = tags.begin(); entry != tags.end();)
        entry = entry->second.Lock().empty() ? tags.erase(entry) : std::next(entry);
    taglimit = std::max(FIRST_LIMIT, 2 * tags.size());
}

void World::AddTag(const WString& tag, const std::shared_ptr<Entity>& entity)
{
    if (tags.size() >= taglimit) PruneTags();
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
