#include "Physics/Simulation/PhysicsThreadManager.h"

#include "Core/GameEngine.h"
#include "Physics/Simulation/PhysicsShape.h"
#include "Physics/Simulation/PhysicsWorld.h"

#include <utility>

namespace Corvane::Physics
{

void PhysicsThreadManager::SubmitStep(const StepSettings& settings)
{
    AddCommand([this, settings] { step = settings; });
    Submit();
}

/// A force acts for one step, so those of many updates must not add up.
void PhysicsThreadManager::SkipStep()
{
    if (CountCommands() == knowncommands) return;
    Post(world, &PhysicsWorld::DropForces);
    knowncommands = CountCommands();
}

void PhysicsThreadManager::ReleaseShapes()
{
    GameEngine* engine = GameEngine::Get();
    std::unique_lock guard(engine->releasedshapeslock);
    auto shapes = std::exchange(engine->releasedPhysicsShapes, {});
    guard.unlock();
    for (auto& shape : shapes) Post(std::move(shape), &PhysicsShape::ReleaseCollisions);
}

void PhysicsThreadManager::Relieve()
{
    constexpr size_t LIMIT = 1000;
    if (CountCommands() <= LIMIT) return;
    ReleaseShapes();
    Submit();
}

bool PhysicsThreadManager::Update(bool wait)
{
    if (!ThreadManager::Update(wait))
    {
        if (world) world->ReleaseKitWorld();
        return false;
    }
    const auto settings = std::exchange(step, std::nullopt);
    if (!settings) return true;
    std::shared_ptr<PhysicsThreadResult> result;
    if (world && world->enabled)
    {
        result = world->Step(settings->iterations, settings->substeps, settings->threads, settings->frequency);
        result->stamp = settings->stamp;
    }
    PostResult(result);
    return true;
}

}
