#include "Physics/Simulation/ContactRules.h"

#include "Physics/Simulation/Barriers.h"
#include "Physics/Simulation/Body.h"
#include "Physics/Simulation/ContactFields.h"
#include "Physics/Simulation/DynamicsWorld.h"
#include "Physics/Simulation/PhysicsNode.h"
#include "Physics/Simulation/Pushers.h"
#include "Physics/Simulation/SolidQueries.h"
#include "Physics/Simulation/SurfaceFaces.h"

#include <algorithm>
#include <cmath>
#include <optional>

namespace Corvane::Physics
{

namespace
{

constexpr float CREEPING_SPEED = 0.03f, SLIDING_SPEED = 0.15f, GENTLE_LANDING = 0.4f;
constexpr float ROLLING_FRICTION = 0.02f; // of the sliding one
constexpr float SLOWEST_WAKER = 0.01f;
constexpr float SOFTEST_SHARE = 0.1f;   // of its radius, by which something can be pressed in
constexpr float USUAL_RADIUS = 0.5f;    // what is larger gives no more than that
constexpr float SLIGHTEST_GIVE = 1e-4f; // less makes no difference
constexpr float TOUCH_GAP = 0.005f;     // resting contacts hover within it

/// How deep the softer of two can be pressed. Small things are thinner.
float GetSoftDepth(const PhysicsNode& a, const PhysicsNode& b)
{
    float radius = USUAL_RADIUS;
    for (const PhysicsNode* node : { &a, &b })
        if (node->IsDynamic()) radius = std::min(radius, node->GetRollingRadius());
    const float softness = std::clamp(std::max(a.softness, b.softness), 0.f, 1.f);
    const float give = SOFTEST_SHARE * radius * softness * softness * softness;
    return give > SLIGHTEST_GIVE ? give : 0;
}

/// The radius by which something resists rolling. A coin's is that of its rim, or it would wobble and roll for half a
/// minute. Wheels on an axle roll more easily.
float GetResistingRadius(const PhysicsNode& node)
{
    const btCollisionShape& shape = *node.body->getCollisionShape();
    const bool isdisc = node.IsDynamic() && node.joints.empty() && IsCylinder(shape);
    return isdisc ? float(static_cast<const btCylinderShape&>(shape).getRadius()) : node.GetRollingRadius();
}

/// With what force a character pushes something at each contact: heavy things go as fast as light ones, but a strong
/// motor holds them, and what takes him along is not pushed at all. Nothing where no character pushes.
std::optional<float> FindPush(const btPersistentManifold& manifold, const PhysicsNode& a, const PhysicsNode& b)
{
    constexpr float FOR_THINGS = 200, FOR_ITSELF = 50; // for each unit of mass
    const auto [character, thing] = PutCharacterFirst(a, b);
    if (!character->IsCharacter() || manifold.getNumContacts() == 0) return std::nullopt;
    if (Strikes(manifold, *thing, *character)) return std::nullopt;
    if (character->RidesOn(*thing)) return 0;
    if (!character->GivesWay()) return INFINITY;
    return (FOR_THINGS * thing->GetWhole().GetMass() + FOR_ITSELF * character->GetMass()) / manifold.getNumContacts();
}

/// What a character stands on or steps onto. Its body never yields, and would pin that down.
bool IsUnderfoot(const btManifoldPoint& contact, const PhysicsNode& a, const PhysicsNode& b)
{
    const btVector3 &point = contact.m_positionWorldOnB, &normal = contact.m_normalWorldOnB;
    return a.StepsOnto(b, point, normal) || b.StepsOnto(a, point, -normal);
}

/// The short ways of what is deep in something may add up to one through the ground.
void NoteSunk(const PhysicsNode& node, const btManifoldPoint& contact)
{
    const Part* const core = node.solid->core; // a terrain has none, and yields where it squeezes something
    if (core && node.IsDynamic() && contact.getDistance() < -SLIGHT_WAY * core->innerradius) node.body->sunk = true;
}

/// Gives a contact the materials of its two nodes. `velocity` is that of the first against the second.
void SetMaterial(btManifoldPoint& contact, const PhysicsNode& a, const PhysicsNode& b, const btVector3& velocity)
{
    const float approach = -velocity.dot(contact.m_normalWorldOnB);
    const float staticfriction = std::min(a.staticfriction, b.staticfriction);
    const float kineticfriction = std::min(a.kineticfriction, b.kineticfriction);
    // What is set down on a slope stays there if friction can stop it as it lands and bounces back.
    const float stopped = 2 * staticfriction * std::clamp(approach, 0.f, GENTLE_LANDING);
    const float slip = float((velocity + contact.m_normalWorldOnB * approach).length()) - stopped;
    // Static friction fades. If it ended at one speed, it would shake what is pulled at that.
    const float slide = std::clamp((slip - CREEPING_SPEED) / (SLIDING_SPEED - CREEPING_SPEED), 0.f, 1.f);
    contact.m_combinedFriction = std::max(std::lerp(staticfriction, kineticfriction, slide), 0.f);

    contact.m_combinedRestitution = std::max(a.elasticity, b.elasticity);
}

/// What rides on something that turns goes round with it, and not straight on during each step, or it would slip
/// outward little by little. So the speed below it is that of the point where it is in the middle of the step. That
/// goes along the surface only, and not where this rises: else balls would not bounce, and a heavy wheel would strike
/// each board that tips below it.
void LeadRound(btManifoldPoint& contact, const btRigidBody& first, const btRigidBody& second, float seconds)
{
    if (first.getInvMass() == second.getInvMass()) return;
    const bool bysecond = second.getInvMass() < first.getInvMass();
    const btVector3 &spin = (bysecond ? second : first).getAngularVelocity(), &normal = contact.m_normalWorldOnB;
    const btVector3 rise = normal.cross(spin);
    btVector3 way = (first.getLinearVelocity() - second.getLinearVelocity()) * (seconds / 2);
    way -= normal * way.dot(normal) + rise * (way.dot(rise) / (spin.length2() + SIMD_EPSILON));
    if (bysecond)
        contact.m_positionWorldOnB += way;
    else
        contact.m_positionWorldOnA -= way;
}

}

bool ContactRules::Collides(PhysicsNode& a, PhysicsNode& b, float seconds)
{
    if (a.solid->parts.empty() || b.solid->parts.empty()) return false;
    const int response = a.GetResponse(b);
    if (a.IsCharacter() || b.IsCharacter()) // a character detects by itself, as long as it is awake
    {
        const auto [character, other] = PutCharacterFirst(a, b);
        Wake(*character, *other);
        if (!other->GetWhole().IsDynamic()) return false; // another character pushes it by rules of its own
        if (character->RidesOn(*other) && !character->GetAirborne()) return false; // it goes along with all of that
    }
    else if (response == COLLISION_DETECT)
        reports.Detect(a, b, seconds);
    return response == COLLISION_COLLIDE && a.body->checkCollideWith(b.body.get());
}

void ContactRules::Wake(PhysicsNode& character, const PhysicsNode& other)
{
    const bool moves = other.GetVelocity().Length() + other.GetOmega().Length() > SLOWEST_WAKER;
    if (moves && character.GetResponseTo(other) != 0) character.Wake();
}

void ContactRules::Prepare(btPersistentManifold& manifold, float seconds)
{
    PhysicsNode &a = NodeOf(manifold.getBody0()), &b = NodeOf(manifold.getBody1());
    const float softdepth = GetSoftDepth(a, b);
    const std::optional<float> push = FindPush(manifold, a, b);
    for (int n = manifold.getNumContacts() - 1; n >= 0; --n)
    {
        btManifoldPoint& contact = manifold.getContactPoint(n);
        if (IsUnderfoot(contact, a, b))
        {
            manifold.removeContactPoint(n);
            continue;
        }
        const btVector3& point = contact.m_positionWorldOnB;
        const btVector3 velocity = ToBullet(a.GetPointVelocity(point) - b.GetPointVelocity(point));
        NoteSunk(a, contact);
        NoteSunk(b, contact);
        Report(a, b, contact, -velocity.dot(contact.m_normalWorldOnB));
        // What rides on a disc has its speed of the last step, and slips only against the disc's speed in that.
        LeadRound(contact, *a.body, *b.body, -seconds);
        const Vec3 slip =
            a.GetPointVelocity(contact.m_positionWorldOnA) - b.GetPointVelocity(contact.m_positionWorldOnB);
        SetMaterial(contact, a, b, ToBullet(slip));
        if (push) contact.m_combinedRestitution = 0; // it does not kick a crate
        contact.*SOFT_DEPTH = softdepth;
        contact.*MOST_LOAD = push.value_or(INFINITY);
        contact.*FOOTING = 0;
        contact.*HIT_SPEED = 0;
        LeadRound(contact, *a.body, *b.body, 2 * seconds);
    }
}

void ContactRules::Report(const PhysicsNode& a, const PhysicsNode& b, const btManifoldPoint& contact, float approach)
{
    if (!a.recordcollisions && !b.recordcollisions) return;
    if (contact.getDistance() <= TOUCH_GAP) reports.Tell(a, b, contact, std::max(approach, 0.f));
}

/// What rolls or spins on the spot meets a little resistance, or it would wander for a minute before it sleeps.
void ContactRules::ResistRolling(const btPersistentManifold& manifold, float seconds)
{
    const PhysicsNode &a = NodeOf(manifold.getBody0()), &b = NodeOf(manifold.getBody1());
    btRigidBody &first = *a.GetWhole().body, &second = *b.GetWhole().body;
    const btVector3 turn = first.getAngularVelocity() - second.getAngularVelocity();
    if (turn.fuzzyZero()) return;
    float grip = 0;
    for (int n = 0; n < manifold.getNumContacts(); ++n)
    {
        const btManifoldPoint& contact = manifold.getContactPoint(n);
        grip += contact.*LOAD * std::min<btScalar>(contact.m_combinedFriction, 1);
    }
    grip *= seconds;
    const btVector3 axis = turn.normalized();
    const float mobility = first.computeAngularImpulseDenominator(axis) + second.computeAngularImpulseDenominator(axis);
    const btVector3 impulse =
        axis * std::min<btScalar>(ROLLING_FRICTION * grip * std::max(GetResistingRadius(a), GetResistingRadius(b)),
                                  turn.length() / mobility);
    if (first.getInvMass() > 0) first.applyTorqueImpulse(-impulse); // an endless one would spin even the floor
    if (second.getInvMass() > 0) second.applyTorqueImpulse(impulse);
}

void ContactRules::ReportHits(const btPersistentManifold& manifold)
{
    const PhysicsNode &a = NodeOf(manifold.getBody0()), &b = NodeOf(manifold.getBody1());
    if (!a.recordcollisions && !b.recordcollisions) return;
    for (int n = 0; n < manifold.getNumContacts(); ++n)
        if (const btManifoldPoint& contact = manifold.getContactPoint(n); contact.*HIT_SPEED > SLOWEST_HIT)
            reports.Tell(a, b, contact, contact.*HIT_SPEED);
}

void ContactRules::Finish(std::span<btPersistentManifold* const> touching, float seconds)
{
    reports.BeginPass();
    for (const btPersistentManifold* manifold : touching)
    {
        const bool rolls = NodeOf(manifold->getBody0()).IsRound() || NodeOf(manifold->getBody1()).IsRound();
        if (rolls) ResistRolling(*manifold, seconds); // a crate on a ball would rock for ever
        ReportHits(*manifold);
    }
}

}
