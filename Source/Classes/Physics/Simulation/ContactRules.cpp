#include "Physics/Simulation/ContactRules.h"

#include "Physics/Simulation/Barriers.h"
#include "Physics/Simulation/ContactFields.h"
#include "Physics/Simulation/DynamicsWorld.h"
#include "Physics/Simulation/PhysicsPlayer.h"
#include "Physics/Simulation/SolidQueries.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <optional>

namespace Corvane::Physics
{

namespace
{

constexpr float ROLLING_FRICTION = 0.02f; // of the sliding one
constexpr float SLOWEST_WAKER = 0.01f;
constexpr float SOFTEST_SHARE = 0.1f;   // of its radius, by which something can be pressed in
constexpr float USUAL_RADIUS = 0.5f;    // what is larger gives no more than that
constexpr float SLIGHTEST_GIVE = 1e-4f; // less makes no difference
constexpr float SLOWEST_STRIKE = 0.6f;  // of what takes a character along
constexpr float SLIGHT_THRUST = 0.1f;
constexpr float TOUCH_GAP = 0.005f; // resting contacts hover within it

/// Whether it goes its own way, and yields to nothing on that: a door that a script moves, or a character.
bool IsPusher(const PhysicsNode& node)
{
    const bool walks = node.IsCharacter() && node.GetMass() > 0;
    return !node.IsDynamic() && (walks || node.GetStepsAhead() > 0);
}

/// How hard something that does not yield presses an island one way.
struct Push
{
    const PhysicsNode* pusher; // none for all that stands still
    btVector3 way;
    float depth = -1, speed = 0;
};

constexpr float AGAINST = -0.5f; // the cosine of two such ways

/// A wagon's walls touch what stands between them, too, and keep their distance.
bool Squeeze(const Push& a, const Push& b)
{
    constexpr float SQUEEZED_DEPTH = 0.02f, SLOWEST_SQUEEZE = 0.01f;
    return a.way.dot(b.way) < AGAINST && (a.depth + b.depth > SQUEEZED_DEPTH || a.speed + b.speed > SLOWEST_SQUEEZE);
}

/// A character that stands before a wall would hold up what it has carried there, between both. What it passes, such as
/// the crates beside the one that it pushes, does not hold it up.
bool Jam(const Push& a, const Push& b)
{
    constexpr float SLOWEST_PASS = 0.1f;
    return a.pusher->IsCharacter() && a.way.dot(b.way) < AGAINST &&
           ToBullet(a.pusher->GetVelocity()).cross(a.way).length() < SLOWEST_PASS;
}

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

/// Whether something comes at a character, rather than that at it. Both may ride on something.
bool Strikes(const btVector3& velocity, const btVector3& way, const PhysicsNode& character)
{
    const btVector3 ride = ToBullet(character.GetRide()), own = character.body->getLinearVelocity() - ride;
    return std::abs(way.y()) < 0.7f && (velocity - ride).dot(way) > std::max<btScalar>(-own.dot(way), SLOWEST_STRIKE);
}

bool Strikes(const btPersistentManifold& manifold, const PhysicsNode& thing, const PhysicsNode& character)
{
    const btManifoldPoint& contact = manifold.getContactPoint(0);
    const btVector3 way = contact.m_normalWorldOnB * (manifold.getBody0() == character.body.get() ? 1.f : -1.f);
    return Strikes(ToBullet(thing.GetPointVelocity(contact.m_positionWorldOnB)), way, character);
}

/// With what force a character pushes something at each contact: heavy things go as fast as light ones, but a strong
/// motor holds them. Nothing where none does.
std::optional<float> FindPush(const btPersistentManifold& manifold, const PhysicsNode& a, const PhysicsNode& b)
{
    constexpr float FOR_THINGS = 200, FOR_ITSELF = 50; // for each unit of mass
    const auto [character, thing] = a.IsCharacter() ? std::pair(&a, &b) : std::pair(&b, &a);
    if (!character->IsCharacter() || manifold.getNumContacts() == 0) return std::nullopt;
    if (Strikes(manifold, *thing, *character)) return std::nullopt;
    if (!character->GivesWay()) return INFINITY;
    return (FOR_THINGS * thing->GetMass() + FOR_ITSELF * character->GetMass()) / manifold.getNumContacts();
}

/// What a character stands on or steps onto. Its body never yields, and would pin that down.
bool IsUnderfoot(const btManifoldPoint& contact, const PhysicsNode& a, const PhysicsNode& b)
{
    const auto treads = [&](const PhysicsNode& character, const PhysicsNode& thing, float side)
    {
        return character.IsCharacter() &&
               (contact.m_normalWorldOnB.y() * side > 0.7f ||
                character.StepsOnto({ *thing.solid, thing.GetPose() }, contact.m_positionWorldOnB));
    };
    return treads(a, b, 1) || treads(b, a, -1);
}

/// The short ways of what is deep in something may add up to one through the ground.
void NoteSunk(const PhysicsNode& node, const btManifoldPoint& contact)
{
    const Part* const core = node.solid->core; // a terrain has none, and yields where it squeezes something
    if (core && node.IsDynamic() && contact.getDistance() < -SLIGHT_WAY * core->innerradius) node.body->sunk = true;
}

void SetMaterial(btManifoldPoint& contact, const PhysicsNode& a, const PhysicsNode& b)
{
    contact.*STATIC_FRICTION = std::max(std::min(a.staticfriction, b.staticfriction), 0.f);
    contact.*SLIDING_FRICTION = std::max(std::min(a.kineticfriction, b.kineticfriction), 0.f);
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
        const auto [character, other] = a.IsCharacter() ? std::pair(&a, &b) : std::pair(&b, &a);
        const bool moves = other->GetVelocity().Length() + other->GetOmega().Length() > SLOWEST_WAKER;
        if (moves && character->GetResponseTo(*other) != 0) character->Wake();
        if (other->IsCharacter()) return false;        // they push each other by rules of their own
        if (character->StandsOn(*other)) return false; // it would drive its own platform, faster and faster
    }
    else if (response == COLLISION_DETECT)
        reports.Detect(a, b, seconds);
    return response == COLLISION_COLLIDE && a.body->checkCollideWith(b.body.get());
}

/// Of two that touch, and do not both sleep.
template<class Visit>
void ContactRules::ForEachManifold(Visit visit)
{
    for (int n = 0; n < dispatcher.getNumManifolds(); ++n)
    {
        btPersistentManifold& manifold = *dispatcher.getManifoldByIndexInternal(n);
        if (manifold.getNumContacts() > 0 && (manifold.getBody0()->isActive() || manifold.getBody1()->isActive()))
            visit(manifold, NodeOf(manifold.getBody0()), NodeOf(manifold.getBody1()));
    }
}

void ContactRules::Prepare(float seconds)
{
    bool meetscharacters = false, meetspushers = false;
    const auto prepare = [&](btPersistentManifold& manifold, const PhysicsNode& a, const PhysicsNode& b)
    {
        Prepare(manifold, seconds);
        meetscharacters |= a.IsCharacter() || b.IsCharacter();
        meetspushers |= IsPusher(a) || IsPusher(b);
    };
    ForEachManifold(prepare);
    if (meetscharacters) LetCharactersYield();
    if (meetspushers) LetPushersYield();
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
        Report(a, b, contact, -velocity.dot(contact.m_normalWorldOnB), seconds);
        SetMaterial(contact, a, b);
        if (push) contact.m_combinedRestitution = 0; // it does not kick a crate
        contact.*SOFT_DEPTH = softdepth;
        contact.*MOST_LOAD = push.value_or(INFINITY);
        LeadRound(contact, *a.body, *b.body, seconds);
    }
}

void ContactRules::Report(const PhysicsNode& a, const PhysicsNode& b, const btManifoldPoint& contact, float approach,
                          float seconds)
{
    if (!a.recordcollisions && !b.recordcollisions) return;
    if (contact.getDistance() <= std::max(approach * seconds, TOUCH_GAP))
        reports.Tell(a, b, contact, std::max(approach, 0.f));
}

void ContactRules::Lend(btRigidBody& body, float weight, btRigidBody* footing)
{
    if (body.getInvMass() > 0) return; // it has one already
    borrowers.push_back(
        { &body, body.getWorldTransform(), body.getLinearVelocity(), body.getAngularVelocity(), footing });
    body.setMassProps(weight, { 0, 0, 0 });
}

/// Shows where something that does not yield touches something that does.
template<class Visit>
void ContactRules::ForEachFirmTouch(Visit visit)
{
    const auto show = [&](const btPersistentManifold& manifold, const PhysicsNode& a, const PhysicsNode& b)
    {
        for (int n = 0; n < manifold.getNumContacts() && a.IsDynamic() != b.IsDynamic(); ++n)
        {
            const btManifoldPoint& contact = manifold.getContactPoint(n);
            a.IsDynamic() ? visit(b, a, contact.m_normalWorldOnB, contact)
                          : visit(a, b, -contact.m_normalWorldOnB, contact);
        }
    };
    ForEachManifold(show);
}

/// What is squeezed between a door and a wall would be shot away. So the door yields then, as if it were no heavier
/// than what it presses, and a character with its own weight. It goes on all the same, and gets into that for a while.
/// What hangs on a body has the weight of that, which gets the push back: nothing between the two drives both.
void ContactRules::LetPushersYield()
{
    constexpr float ALIKE = 0.9f;
    std::map<const PhysicsNode*, float> pushers; // with the heaviest that each touches
    std::map<int, std::vector<Push>> islands;    // that they press
    const auto find = [&](const PhysicsNode& firm, const PhysicsNode& pushed, const btVector3&, const auto&)
    {
        if (!IsPusher(firm)) return;
        islands[pushed.body->getIslandTag()];
        pushers[&firm] = std::max(pushers[&firm], pushed.mass);
    };
    const auto note = [&](const PhysicsNode& firm, const PhysicsNode& pushed, const btVector3& way, const auto& touch)
    {
        const auto island = islands.find(pushed.body->getIslandTag());
        if (island == islands.end()) return;
        const PhysicsNode* const pusher = IsPusher(firm) ? &firm : nullptr;
        std::vector<Push>& pushes = island->second;
        auto push = std::ranges::find_if(pushes, [&](const Push& other)
                                         { return other.pusher == pusher && other.way.dot(way) > ALIKE; });
        if (push == pushes.end()) push = pushes.insert(push, { pusher, way });
        push->depth = std::max(push->depth, -float(touch.getDistance()));
        push->speed = std::max(push->speed, firm.GetPointVelocity(touch.m_positionWorldOnB).Dot(ToVec3(way)));
    };
    ForEachFirmTouch(find);
    if (!islands.empty()) ForEachFirmTouch(note);
    const auto yield = [&](auto meets, auto getweight)
    {
        for (const auto& [tag, pushes] : islands)
            for (const Push& push : pushes)
            {
                if (!push.pusher) continue;
                const std::shared_ptr<PhysicsNode> bearer = push.pusher->FindBearer();
                const bool isbetween = bearer && bearer->body->getIslandTag() == tag;
                if (!isbetween && std::ranges::none_of(pushes, [&](const Push& other) { return meets(push, other); }))
                    continue;
                if (bearer)
                    Lend(*push.pusher->body, bearer->mass, bearer->body.get());
                else
                    Lend(*push.pusher->body, getweight(*push.pusher, pushers[push.pusher]));
            }
    };
    yield(Squeeze,
          [](const PhysicsNode& pusher, float pressed) { return pusher.IsCharacter() ? pusher.mass : pressed; });
    yield(Jam, [](const PhysicsNode& pusher, float pressed) { return std::min(pusher.mass, pressed); });
}

/// A character is moved by its own rules, and pushes heavy things as well as light ones. What strikes it meets its true
/// weight, though, and takes it along. What joints hold to its footing it pushes off from that, which gets the push
/// back: nobody drives a wagon by its wall.
void ContactRules::LetYield(const PhysicsNode& character, const PhysicsNode& thing, bool strikes)
{
    const PhysicsNode* const footing = character.GetFooting();
    const bool rides = footing && footing->IsDynamic() && thing.IsJoinedTo(*footing);
    if (!(strikes ? character.GivesWay() : rides)) return;
    const float firmness = rides ? std::min(2 * thing.mass, footing->mass) : INFINITY;
    Lend(*character.body, std::min(character.mass, firmness), rides ? footing->body.get() : nullptr);
}

void ContactRules::LetCharactersYield()
{
    const auto meet = [&](const btPersistentManifold& manifold, const PhysicsNode& a, const PhysicsNode& b)
    {
        const auto [character, thing] = a.IsCharacter() ? std::pair(&a, &b) : std::pair(&b, &a);
        if (character->IsCharacter() && thing->IsDynamic())
            LetYield(*character, *thing, Strikes(manifold, *thing, *character));
    };
    ForEachManifold(meet);
}

void ContactRules::LetYield(const PhysicsNode& a, const PhysicsNode& b)
{
    const auto [character, thing] = a.IsCharacter() ? std::pair(&a, &b) : std::pair(&b, &a);
    if (!character->IsCharacter() || !thing->IsDynamic() || character->GetResponse(*thing) != COLLISION_COLLIDE) return;
    const btVector3 velocity = ToBullet(thing->GetVelocity()), way = velocity - character->body->getLinearVelocity();
    LetYield(*character, *thing, Strikes(velocity, way.normalized(), *character));
}

void ContactRules::TakeBack(const Borrower& borrower)
{
    btRigidBody& body = *borrower.body;
    PhysicsNode& node = NodeOf(&body);
    btVector3 velocity = borrower.velocity, way = body.getLinearVelocity() - velocity;
    if (node.IsCharacter()) way.setY(0);
    if (borrower.footing) borrower.footing->applyCentralImpulse(way / body.getInvMass());
    if (node.IsCharacter() && way.length() > SLIGHT_THRUST)
    {
        velocity += way; // for the rest of the step, or it would be struck once more
        way.normalize();
        node.TakeThrust(ToVec3(way * way.dot(body.getLinearVelocity())));
    }
    body.setMassProps(0, { 0, 0, 0 });
    body.setCollisionFlags(btCollisionObject::CF_KINEMATIC_OBJECT);
    body.setWorldTransform(borrower.place);
    body.setLinearVelocity(velocity);
    body.setAngularVelocity(borrower.spin);
}

/// What rolls or spins on the spot meets a little resistance, or it would wander for a minute before it sleeps.
void ContactRules::ResistRolling(const btPersistentManifold& manifold, float seconds)
{
    const PhysicsNode &a = NodeOf(manifold.getBody0()), &b = NodeOf(manifold.getBody1());
    btRigidBody &first = *a.body, &second = *b.body;
    const btVector3 turn = first.getAngularVelocity() - second.getAngularVelocity();
    if (turn.fuzzyZero()) return;
    float grip = 0;
    for (int n = 0; n < manifold.getNumContacts(); ++n)
    {
        const btManifoldPoint& contact = manifold.getContactPoint(n);
        grip += contact.*LOAD * std::min<btScalar>(contact.*STATIC_FRICTION, 1);
    }
    grip *= seconds;
    const btVector3 axis = turn.normalized();
    const float mobility = first.computeAngularImpulseDenominator(axis) + second.computeAngularImpulseDenominator(axis);
    const btVector3 impulse =
        axis * std::min<btScalar>(ROLLING_FRICTION * grip * std::max(a.GetRollingRadius(), b.GetRollingRadius()),
                                  turn.length() / mobility);
    first.applyTorqueImpulse(-impulse);
    second.applyTorqueImpulse(impulse);
}

void ContactRules::Finish(float seconds)
{
    reports.BeginPass();
    const auto finish = [&](const btPersistentManifold& manifold, const PhysicsNode& a, const PhysicsNode& b)
    {
        if (a.IsRound() || b.IsRound()) ResistRolling(manifold, seconds); // a crate on a ball would rock for ever
        if (!a.recordcollisions && !b.recordcollisions) return;
        for (int n = 0; n < manifold.getNumContacts(); ++n) // hits that another one in this step has led to
            if (const btManifoldPoint& contact = manifold.getContactPoint(n); contact.*HIT_SPEED > SLOWEST_HIT)
                reports.Tell(a, b, contact, contact.*HIT_SPEED);
    };
    ForEachManifold(finish);
    for (const Borrower& borrower : std::exchange(borrowers, {})) TakeBack(borrower);
}

}
