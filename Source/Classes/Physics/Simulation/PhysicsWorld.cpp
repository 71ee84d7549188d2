#include "Physics/Simulation/PhysicsWorld.h"

#include "Files/System.h"
#include "Math/Math.h"
#include "Physics/Simulation/DynamicsWorld.h"
#include "Physics/Simulation/PhysicsJoint.h"
#include "Physics/Simulation/PhysicsPlayer.h"

#include <algorithm>
#include <ranges>
#include <utility>

namespace Corvane::Physics
{

PhysicsWorld::PhysicsWorld() : result(std::make_shared<PhysicsThreadResult>()) {}

PhysicsWorld::~PhysicsWorld() = default; // every body holds the world, so none is left

void PhysicsWorld::Init()
{
    if (!dynamics) dynamics = std::make_unique<DynamicsWorld>(*this);
}

void PhysicsWorld::ReleaseKitWorld()
{
    if (!dynamics) return;
    const std::shared_ptr<Object> self = Self();
    while (!joints.empty()) joints.back()->Release();
    dynamics->DestroyBodies();
    dynamics = nullptr;
}

void PhysicsWorld::WakeAll()
{
    if (!dynamics) return;
    for (PhysicsNode* node : dynamics->GetNodes()) node->Wake();
}

void PhysicsWorld::SetGravity(const Vec3& value)
{
    if (!IsFinite(value)) return;
    gravity = value;
    WakeAll();
}

void PhysicsWorld::SetCollisionResponse(int type1, int type2, int response)
{
    if (std::exchange(responses[std::minmax(type1, type2)], response) != response) WakeAll();
}

int PhysicsWorld::GetCollisionResponse(int type1, int type2) const
{
    const auto found = responses.find(std::minmax(type1, type2));
    return found == responses.end() ? 0 : found->second;
}

void PhysicsWorld::ClearCollisionResponses()
{
    responses.clear();
    WakeAll();
}

size_t PhysicsWorld::AddCollision(const PhysicsNode& a, const PhysicsNode& b, const Vec3& position, const Vec3& normal,
                                  float speed, int attribute)
{
    result->collisions.push_back({ a.entity, b.entity, position, normal, speed, attribute });
    return result->collisions.size() - 1;
}

void PhysicsWorld::RaiseSpeed(size_t collision, float speed)
{
    float& known = result->collisions[collision].speed;
    known = std::max(known, speed);
}

void PhysicsWorld::AddMovedNode(PhysicsNode& node)
{
    result->bodies.push_back(node.Describe());
    TakeRidersTo(node.GetPose(), node);
}

void PhysicsWorld::TakeRidersTo(const btTransform& pose, PhysicsNode& platform)
{
    if (!std::exchange(platform.carries, false)) return;
    for (PhysicsPlayer* player : players)
        if (player->StandsOn(platform)) platform.carries |= player->StaysAt(pose);
}

/// To and fro, so that a chain is done soon, whichever end was made first. One between two posts may stay torn.
void PhysicsWorld::BringJoined(float widestgap)
{
    constexpr int MOST_ROUNDS = 8;
    const auto reunite = [&](const std::shared_ptr<PhysicsJoint>& joint) { return joint->Reunite(widestgap); };
    bool moves = true;
    for (int round = 0; moves && round < MOST_ROUNDS; ++round)
        moves = round % 2 ? std::ranges::count_if(joints | std::views::reverse, reunite) > 0
                          : std::ranges::count_if(joints, reunite) > 0;
}

void PhysicsWorld::DescribeJoints()
{
    for (const std::shared_ptr<PhysicsJoint>& joint : joints)
        if (joint->TellsOffset()) result->joints.push_back({ joint->joint, joint->GetOffset() });
}

std::shared_ptr<PhysicsThreadResult> PhysicsWorld::Step(int iterations, int substeps, int, int frequency)
{
    Init();
    frequency = std::max(frequency, 1);
    constexpr int MOST_SUBSTEPS = 100, MOST_ITERATIONS = 1000; // of all substeps together: the step has to end
    const int least = std::max(Round(60.f / frequency), 1);    // what is fast or has joints needs short ones
    substeps = std::clamp(substeps, least, MOST_SUBSTEPS);
    iterations = std::min(iterations, MOST_ITERATIONS / substeps);
    const uint64_t start = Millisecs();

    dynamics->Step(1.f / frequency, substeps, iterations);
    DescribeJoints();

    if (recordstats)
    {
        PhysicsStats& stats = result->stats;
        stats.physicstime = static_cast<int>(Millisecs() - start);
        stats.substeps = substeps;
        stats.iterations = iterations;
        stats.threads = 1;
        stats.activebodies = static_cast<int>(result->bodies.size());
        stats.activejoints = static_cast<int>(result->joints.size());
        stats.collisions = static_cast<int>(result->collisions.size());
    }
    auto next = std::make_shared<PhysicsThreadResult>();
    next->bodies.reserve(result->bodies.size());
    return std::exchange(result, std::move(next));
}

}
