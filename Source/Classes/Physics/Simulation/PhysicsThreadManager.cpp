#include "Physics/Simulation/PhysicsThreadManager.h"

#include "Physics/Simulation/PhysicsWorld.h"

namespace Corvane::Physics
{

void PhysicsThreadManager::SubmitStep(const StepSettings& settings)
{
    AddCommand([this, settings] { step = settings; });
    Submit();
}

bool PhysicsThreadManager::Update(bool wait)
{
    if (!ThreadManager::Update(wait))
    {
        if (world) world->ReleaseKitWorld();
        return false;
    }
    std::shared_ptr<PhysicsThreadResult> result;
    if (world && world->enabled)
    {
        result = world->Step(step.iterations, step.substeps, step.threads, step.frequency);
        result->stamp = step.stamp;
    }
    PostResult(result);
    return true;
}

}
