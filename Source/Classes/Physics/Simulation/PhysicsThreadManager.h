#pragma once

#include "Core/ThreadManager.h"
#include "Physics/Simulation/PhysicsThreadResult.h"

#include <optional>

namespace Corvane::Physics
{

class PhysicsWorld;

/// The physics thread of one world. It runs the commands of each batch; with `SubmitStep` it then steps once and posts
/// one result.
///
///     manager->Post(node, &PhysicsNode::AddForce, force);
///     manager->SubmitStep({ .stamp = ++steps, .frequency = 60 });
///     ...
///     auto result = std::dynamic_pointer_cast<PhysicsThreadResult>(manager->WaitResult());
///
/// The owner calls `Finish` before it lets go of any node without a command. That also ends all bodies and joints.
class PhysicsThreadManager : public Core::ThreadManager
{
public:
    struct StepSettings
    {
        uint64_t stamp = 0; // comes back in the result
        int frequency = 60; // steps a second
        int substeps = 1;
        int iterations = 1;
        int threads = 0;
    };

    PhysicsThreadManager() { resultmode = AWAITED; }

    void SubmitStep(const StepSettings& settings);
    void SkipStep();      ///< for an update of a paused world
    void ReleaseShapes(); ///< of all colliders that have gone
    void Relieve();       ///< submits what would pile up in a world that is paused, only drawn, or not even that
    bool Update(bool wait) override;

    std::shared_ptr<PhysicsWorld> world; // set before the first step

private:
    std::optional<StepSettings> step; // that is due
    size_t knowncommands = 0;         // that had piled up when the last step was skipped
};

}
