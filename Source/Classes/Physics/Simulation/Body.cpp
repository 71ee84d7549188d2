#include "Physics/Simulation/Body.h"

#include "Physics/Simulation/PhysicsNode.h"

#include <cmath>

namespace Corvane::Physics
{

void Body::SetSpeeds(const btVector3& velocity, const btVector3& spin)
{
    setLinearVelocity(velocity);
    setAngularVelocity(spin);
    const bool carries = getInvMass() == 0 && !(velocity.isZero() && spin.isZero());
    setCollisionFlags(carries ? getCollisionFlags() | CF_KINEMATIC_OBJECT : getCollisionFlags() & ~CF_KINEMATIC_OBJECT);
}

bool Body::IsWholeAwake() const
{
    return NodeOf(this).GetWhole().body->isActive();
}

/// What stays where it is may sleep, whatever its speed: in a heap or a rag doll something always trembles, and the
/// knots of a loaded net have speeds that lead nowhere.
void Body::WatchForRest()
{
    constexpr float TREMBLING_WAY = 0.02f, TREMBLING_TURN = 0.07f; // of what rests
    constexpr float SLOWEST_DRIFT = 0.02f, SLOWEST_TURN = 0.04f;   // or one of many balls would always get on
    const bool stays = AreNear(getWorldTransform(), restingplace, TREMBLING_WAY, TREMBLING_TURN);
    if (!stays) restingplace = getWorldTransform();
    setSleepingThresholds(stays ? INFINITY : SLOWEST_DRIFT, stays ? INFINITY : SLOWEST_TURN);
}

bool AreNear(const btTransform& a, const btTransform& b, btScalar way, btScalar turn)
{
    const auto isturned = [&](int axis) { return a.getBasis()[axis].distance(b.getBasis()[axis]) >= turn; };
    return a.getOrigin().distance(b.getOrigin()) < way && !isturned(0) && !isturned(1);
}

}
