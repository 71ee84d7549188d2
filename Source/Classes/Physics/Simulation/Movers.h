#pragma once

#include "Physics/Simulation/Bullet.h"
#include "Physics/Simulation/PlatformMotion.h"

#include <deque>
#include <optional>
#include <vector>

namespace Corvane::Physics
{

class DynamicsWorld;
class PhysicsNode;

/// What there is to know of a body that somebody moves: a script, or something that is moved itself and pushes it.
struct Moved
{
    btTransform start = btTransform::getIdentity(); // where the last step has left it
    bool now = false;                               // it has been moved since
    bool sped = false;                              // and somebody has given it a speed
    float pace = 0;                                 // at which it was led of late
    std::optional<PlatformMotion> motion;           // of one that is not only pushed
    std::optional<btScalar> ground;                 // its height below, which is about to change
};

/// The bodies that somebody moves: doors, lifts and trains, and what a script holds in a place. They push what is in
/// their way, and carry what is on them.
class Movers
{
public:
    explicit Movers(DynamicsWorld& world) : world(world) {}

    void Note(PhysicsNode& node); ///< before somebody places it elsewhere
    void Forget(PhysicsNode& node);

    // Around a change of a height field's heights: what was above the ground there rises with it.
    void NoteGround(const PhysicsNode& ground, const btVector3& low, const btVector3& high);
    void RiseWith(const PhysicsNode& ground);

    /// They get the speed at which they carry, and what is in their way is put in front of them.
    void Start(float seconds);

    /// Their ways are over: from now on, they are only where they are.
    void Arrive();

    /// In the parts of a step, what carries goes on below its riders, or they would be past it. One that begins at 0
    /// and is as long as the step has it back at its place.
    void Lead(float time, float length, float seconds);

private:
    /// Something that carries, as it is at the start of a step.
    struct Leader
    {
        btRigidBody* body;
        btTransform place;
        btVector3 velocity;
    };

    struct Way;

    bool Drive(PhysicsNode& node, float seconds); ///< whether it stops below its riders
    Moved& Enlist(PhysicsNode& node);
    bool LeaveStart(PhysicsNode& node);
    void ClearWay(PhysicsNode& mover);
    void StopRiders(const PhysicsNode& carrier);
    void PushAhead(PhysicsNode& node, const PhysicsNode& mover, const Way& way);
    static float GetSlightPush(const PhysicsNode& node, const PhysicsNode& mover);
    btVector3 FindPush(const PhysicsNode& node, const PhysicsNode& mover, const Way& own, const Way& thrust,
                       float slight);
    btVector3 FindPushInStride(const PhysicsNode& node, const PhysicsNode& mover, const Way& own, const Way& thrust,
                               float slight);
    btVector3 FindFreeWay(const PhysicsNode& node, const PhysicsNode& mover, btTransform pose, const btVector3& way);
    void FindLeaders();

    DynamicsWorld& world;
    std::vector<PhysicsNode*> nodes; // those with a `Moved`
    std::deque<PhysicsNode*> queue;  // those whose ways are yet to be cleared
    std::vector<Leader> leaders;     // of this step
};

}
