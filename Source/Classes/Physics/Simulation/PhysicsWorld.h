#pragma once

#include "Physics/Collision.h"
#include "Physics/Simulation/PhysicsThreadResult.h"

#include <map>

class btTransform;

namespace Corvane::Physics
{

class DynamicsWorld;
class PhysicsJoint;
class PhysicsNode;
class PhysicsPlayer;

/// A world's bodies, joints and characters, on its physics thread.
///
///     manager->Post(physicsworld, &PhysicsWorld::SetCollisionResponse, COLLISION_PROP, COLLISION_SCENE, 1);
///
/// Whatever could set a sleeping body in motion wakes it.
class PhysicsWorld : public Object
{
public:
    PhysicsWorld();
    ~PhysicsWorld() override;

    // Commands.
    void Init();            ///< the first body or step does it too
    void ReleaseKitWorld(); ///< ends all bodies and joints
    void SetGravity(const Vec3& gravity);
    void SetCollisionResponse(int type1, int type2, int response);
    void ClearCollisionResponses();
    void RecordStats(bool record) { recordstats = record; }
    void DropForces() { ++forceround; } ///< those that were given so far, once a node is given another one

    /// Advances by 1 / frequency seconds. One thread does the work, whatever `threads` asks for.
    std::shared_ptr<PhysicsThreadResult> Step(int iterations, int substeps, int threads, int frequency);

    // For what lives in the world.
    const Vec3& GetGravity() const { return gravity; }
    int GetCollisionResponse(int type1, int type2) const;
    size_t AddCollision(const PhysicsNode& a, const PhysicsNode& b, const Vec3& position, const Vec3& normal,
                        float speed, int attribute); ///< returns its index in the result
    void RaiseSpeed(size_t collision, float speed);  ///< unless it is higher already
    void AddMovedNode(PhysicsNode& node);
    void TakeRidersTo(const btTransform& pose, PhysicsNode& platform); ///< players that rest on it
    void BringJoined(float widestgap);                                 ///< to what somebody has put elsewhere

    std::unique_ptr<DynamicsWorld> dynamics;
    std::vector<PhysicsPlayer*> players;               // they leave with their bodies
    std::vector<std::shared_ptr<PhysicsJoint>> joints; // owned, so that none dies on another thread while it holds
    int forceround = 0;                                // see `DropForces`

    bool enabled = true; // written before the first command. Without it there are no bodies and no results

private:
    void WakeAll();
    void DescribeJoints();

    Vec3 gravity{ 0, -9.81f, 0 };
    std::map<std::pair<int, int>, int> responses; // by the smaller type, then the larger
    std::shared_ptr<PhysicsThreadResult> result;  // of the step that is under way or comes next
    bool recordstats = false;
};

}
