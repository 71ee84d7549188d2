#include "Physics/Simulation/ContactRules.h"

#include "Physics/Simulation/Barriers.h"
#include "Physics/Simulation/Body.h"
#include "Physics/Simulation/ContactFields.h"
#include "Physics/Simulation/DynamicsWorld.h"
#include "Physics/Simulation/PhysicsPlayer.h"
#include "Physics/Simulation/SolidQueries.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <span>
#include <unordered_set>

namespace Corvane::Physics
{

namespace
{

constexpr float SLIDING_SPEED = 0.2f;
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

constexpr float ALONG = 0.5f; // the cosine of two pushes that go the same way

/// Where one body presses on another one.
struct Push
{
    btVector3 GetWay() const { return contact->m_normalWorldOnB * side; }
    const btVector3& GetPoint() const { return contact->m_positionWorldOnB; }
    float GetDepth() const { return -contact->getDistance(); }

    btRigidBody *by, *on;
    const btManifoldPoint* contact;
    btScalar side; // 1 for the second body
};

auto FindPushes(std::span<const Push> pushes, btRigidBody* by)
{
    return std::ranges::equal_range(pushes, by, {}, &Push::by);
}

/// A pusher and all that it presses that way, or any way for none, directly or through others. What joints hold
/// together is pressed together.
std::vector<btRigidBody*> FindPressed(std::span<const Push> pushes, btRigidBody* pusher, const btVector3& way)
{
    std::vector<btRigidBody*> pressed{ pusher };
    std::unordered_set<const btRigidBody*> known{ pusher };
    const auto press = [&](btRigidBody& body)
    {
        if (body.getInvMass() > 0 && known.insert(&body).second) pressed.push_back(&body);
    };
    for (size_t n = 0; n < pressed.size(); ++n)
    {
        for (const Push& push : FindPushes(pushes, pressed[n]))
            if (push.GetWay().dot(way) >= ALONG * way.length2()) press(*push.on);
        for (int k = 0; k < pressed[n]->getNumConstraintRefs() && n > 0; ++k)
        {
            btTypedConstraint& joint = *pressed[n]->getConstraintRef(k);
            press(joint.getRigidBodyA());
            press(joint.getRigidBodyB());
        }
    }
    return pressed;
}

/// Whether a pusher comes closer to something firm that holds up what it presses, or has pressed that deep into both. A
/// wagon's walls touch what stands between them, too, and keep their distance. So does a character that stands before a
/// wall, but it would hold up what it has carried there.
bool ClosesIn(const PhysicsNode& pusher, float depth, const Push& last, const btVector3& way)
{
    constexpr float SQUEEZED_DEPTH = 0.02f, SLOWEST_SQUEEZE = 0.01f, SLOWEST_WALK = 0.1f;
    const Vec3 velocity = pusher.GetPointVelocity(last.GetPoint()) - NodeOf(last.on).GetPointVelocity(last.GetPoint());
    return depth + last.GetDepth() > SQUEEZED_DEPTH || velocity.Dot(ToVec3(way)) > SLOWEST_SQUEEZE ||
           (pusher.IsCharacter() && velocity.Length() < SLOWEST_WALK);
}

/// Whether what a pusher presses one way cannot get away, as something firm is behind it, or behind others that it
/// presses in turn.
bool Squeezes(std::span<const Push> pushes, btRigidBody* pusher, const btVector3& way)
{
    float depth = 0;
    for (btRigidBody* pressed : FindPressed(pushes, pusher, way))
        for (const Push& push : FindPushes(pushes, pressed))
        {
            if (push.GetWay().dot(way) < ALONG || push.on == pusher) continue;
            if (pressed == pusher) depth = std::max(depth, push.GetDepth());
            if (push.on->getInvMass() == 0 && ClosesIn(NodeOf(pusher), depth, push, way)) return true;
        }
    return false;
}

/// Those in which a pusher presses things, but for what is much alike.
std::vector<btVector3> FindWays(std::span<const Push> pushes, btRigidBody* pusher)
{
    constexpr float ALIKE = 0.9f;
    std::vector<btVector3> ways;
    for (const Push& push : FindPushes(pushes, pusher))
        if (std::ranges::none_of(ways, [&](const btVector3& way) { return way.dot(push.GetWay()) > ALIKE; }))
            ways.push_back(push.GetWay());
    return ways;
}

/// What takes a pusher along, and can be pushed itself: the body that it hangs or stands on.
Body* FindFooting(const PhysicsNode& pusher)
{
    const std::shared_ptr<PhysicsNode> bearer = pusher.FindBearer();
    const PhysicsNode* const footing = bearer ? bearer.get() : pusher.GetFooting();
    return footing && footing->IsDynamic() ? footing->body.get() : nullptr;
}

/// What hangs on such a body holds firm: the push would get back to it one step late, and what leans there would never
/// sleep. A cart would roll away.
bool RestsOnGround(std::span<const Push> pushes, btRigidBody* body)
{
    constexpr float SHORTEST_REST = 0.1f;
    return body->getDeactivationTime() > SHORTEST_REST &&
           std::ranges::any_of(FindPushes(pushes, body), [](const Push& push) { return push.on->getInvMass() == 0; });
}

/// Whether a pusher presses something that presses on its footing in turn. A character only pushes ahead: what it
/// pushes about on a wagon stands there, too.
bool PressesItsFooting(std::span<const Push> pushes, btRigidBody* pusher)
{
    const PhysicsNode& node = NodeOf(pusher);
    btRigidBody* const footing = FindFooting(node);
    const auto reaches = [&](const btVector3& way)
    {
        const std::vector<btRigidBody*> pressed = FindPressed(pushes, pusher, way);
        return std::ranges::find(pressed, footing) != pressed.end();
    };
    if (!footing || (!node.IsCharacter() && RestsOnGround(pushes, footing))) return false;
    return node.IsCharacter() ? std::ranges::any_of(FindWays(pushes, pusher), reaches) : reaches({ 0, 0, 0 });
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

/// Gives a contact the materials of its two nodes. `velocity` is that of the first against the second.
void SetMaterial(btManifoldPoint& contact, const PhysicsNode& a, const PhysicsNode& b, const btVector3& velocity)
{
    const float approach = -velocity.dot(contact.m_normalWorldOnB);
    const float staticfriction = std::min(a.staticfriction, b.staticfriction);
    const bool slides = velocity.length2() - approach * approach > SLIDING_SPEED * SLIDING_SPEED;
    const float friction = slides ? std::min(a.kineticfriction, b.kineticfriction) : staticfriction;
    contact.m_combinedFriction = std::max(friction, 0.f);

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
        SetMaterial(contact, a, b, velocity);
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

void ContactRules::Lend(Body& body, float weight, Body* footing, const btVector3& grip)
{
    if (body.getInvMass() > 0) return;                                  // it has one already
    const btTransform& place = body.stepend = body.getWorldTransform(); // where it stays if all falls asleep now
    borrowers.push_back({ &body, place, body.getLinearVelocity(), body.getAngularVelocity(), footing, grip });
    body.setMassProps(weight, { 0, 0, 0 });
}

/// What is squeezed between a door and a wall would be shot away. So the door yields then, as if it were no heavier
/// than what it presses, and so does a character. It goes on all the same, and gets into that for a while. What hangs
/// on a body yields as that would at this point, and hands the push on to it, as a character does who pushes a wall of
/// his wagon: nobody drives what takes him along.
void ContactRules::LetPushersYield()
{
    std::vector<Push> pushes;
    std::vector<btRigidBody*> pushers;
    const auto note = [&](const btPersistentManifold& manifold, const PhysicsNode& a, const PhysicsNode& b)
    {
        for (const auto& [by, on, side] : { std::tuple(&a, &b, -1.0), { &b, &a, 1 } })
        {
            const std::shared_ptr<PhysicsNode> bearer = by->FindBearer();
            for (int n = 0; n < manifold.getNumContacts(); ++n)
            {
                const btManifoldPoint* const contact = &manifold.getContactPoint(n);
                pushes.push_back({ by->body.get(), on->body.get(), contact, side });
                if (bearer) pushes.push_back({ bearer->body.get(), on->body.get(), contact, side });
            }
            if (IsPusher(*by) && std::ranges::find(pushers, by->body.get()) == pushers.end())
                pushers.push_back(by->body.get());
        }
    };
    ForEachManifold(note);
    std::ranges::stable_sort(pushes, {}, &Push::by);
    std::vector<std::pair<btRigidBody*, Body*>> yielding; // with what gets their push back
    for (btRigidBody* pusher : pushers)
    {
        const auto squeezes = [&](const btVector3& way) { return Squeezes(pushes, pusher, way); };
        if (PressesItsFooting(pushes, pusher))
            yielding.emplace_back(pusher, FindFooting(NodeOf(pusher)));
        else if (std::ranges::any_of(FindWays(pushes, pusher), squeezes))
            yielding.emplace_back(pusher, NodeOf(pusher).IsCharacter() ? nullptr : FindFooting(NodeOf(pusher)));
    }
    for (const auto& [pusher, footing] : yielding)
    {
        const PhysicsNode& node = NodeOf(pusher);
        const auto own = FindPushes(pushes, pusher);
        float heaviest = 0, lightest = node.mass > 0 ? node.mass : INFINITY;
        btVector3 middle(0, 0, 0);
        for (const Push& push : own)
        {
            heaviest = std::max(heaviest, NodeOf(push.on).mass);
            middle += push.GetPoint() / own.size();
            if (footing)
                lightest =
                    std::min<float>(lightest, 1 / footing->computeImpulseDenominator(push.GetPoint(), push.GetWay()));
        }
        Lend(*node.body, footing ? lightest : std::min(lightest, heaviest), footing, middle);
    }
}

/// A character is moved by its own rules, and pushes heavy things as well as light ones. What strikes it meets its true
/// weight, though, and takes it along.
void ContactRules::LetCharactersYield()
{
    const auto meet = [&](const btPersistentManifold& manifold, const PhysicsNode& a, const PhysicsNode& b)
    {
        const auto [character, thing] = a.IsCharacter() ? std::pair(&a, &b) : std::pair(&b, &a);
        if (character->GivesWay() && thing->IsDynamic() && Strikes(manifold, *thing, *character))
            Lend(*character->body, character->mass);
    };
    ForEachManifold(meet);
}

void ContactRules::LetYield(const PhysicsNode& a, const PhysicsNode& b)
{
    const auto [character, thing] = a.IsCharacter() ? std::pair(&a, &b) : std::pair(&b, &a);
    if (!character->GivesWay() || !thing->IsDynamic() || character->GetResponse(*thing) != COLLISION_COLLIDE) return;
    const btVector3 velocity = ToBullet(thing->GetVelocity()), way = velocity - character->body->getLinearVelocity();
    if (Strikes(velocity, way.normalized(), *character)) Lend(*character->body, character->mass);
}

void ContactRules::TakeBack(const Borrower& borrower, float seconds)
{
    Body &body = *borrower.body, *footing = borrower.footing;
    PhysicsNode& node = NodeOf(&body);
    btVector3 velocity = borrower.velocity, way = body.getLinearVelocity() - velocity;
    if (node.IsCharacter()) way.setY(0);
    if (footing) footing->applyImpulse(way / body.getInvMass(), borrower.grip - footing->getCenterOfMassPosition());
    if (footing && !node.IsCharacter()) // what gets it out of something gives it no speed
    {
        const btVector3 shift = body.stepend.getOrigin() - borrower.place.getOrigin() - velocity * seconds;
        footing->stepend.getOrigin() += shift * (footing->getInvMass() / body.getInvMass());
    }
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
        grip += contact.*LOAD * std::min<btScalar>(contact.m_combinedFriction, 1);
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
    for (const Borrower& borrower : std::exchange(borrowers, {})) TakeBack(borrower, seconds);
}

}
