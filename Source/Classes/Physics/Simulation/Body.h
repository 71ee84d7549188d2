#pragma once

#include "Physics/Simulation/Bullet.h"

#include <optional>

namespace Corvane::Physics
{

class PhysicsNode;

/// The rigid body of a node, which is its user pointer, and what a step has to know of it besides. For the source files
/// of `Physics` only.
struct Body : btRigidBody
{
    Body() : btRigidBody(0, nullptr, nullptr) {}

    /// A static one with a speed takes along what it touches. Bullet asks only kinematic ones for theirs.
    void SetSpeeds(const btVector3& velocity, const btVector3& spin);

    /// As the body that it is a part of, if there is one. Thousands that sleep are asked often, and need no call.
    bool IsAwake() const { return isActive() || (isStaticOrKinematicObject() && IsWholeAwake()); }
    bool IsWholeAwake() const;

    void WatchForRest(); ///< tells Bullet at what speed it may fall asleep

    btTransform stepstart = btTransform::getIdentity();    // where it was before the step
    btTransform partstart = btTransform::getIdentity();    // and before the part of it that is being solved
    btTransform stepend = btTransform::getIdentity();      // where the solver has it go in that part
    btTransform restingplace = btTransform::getIdentity(); // since it last got anywhere
    btVector3 acceleration{ 0, 0, 0 };                     // of one that somebody moves

    /// How a script's forces accelerate it; see `PhysicsNode::GoAhead`.
    struct Push
    {
        btVector3 linear, angular;
    };
    std::optional<Push> push{};   // in the last step
    std::optional<Push> surge{};  // by how much more in this one
    btVector3 support{ 0, 0, 0 }; // the part of the first push that only bore its weight
    float ahead = 0;              // for how long a surge acts beside the step; 0 before the first

    int state = -1;               // of the solver, in this step
    float load = 0;               // that it bears, as the acceleration that this would give it
    float strain = 0;             // of its joints, in the last substep
    btVector3 speedup{ 0, 0, 0 }; // in the last substep
    int pairs = 0;                // that the broad phase has it in
    bool wasawake = false;        // in the last step
    bool sunk = false;            // in this step, deep into something
};

/// Whether two places are less than a way and a turn apart.
bool AreNear(const btTransform& a, const btTransform& b, btScalar way, btScalar turn);

inline Body& BodyOf(const btBroadphaseProxy* proxy)
{
    return static_cast<Body&>(*static_cast<btCollisionObject*>(proxy->m_clientObject));
}

inline PhysicsNode& NodeOf(const btCollisionObject* object)
{
    return *static_cast<PhysicsNode*>(object->getUserPointer());
}

}
