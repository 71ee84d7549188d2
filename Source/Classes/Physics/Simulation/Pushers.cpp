#include "Physics/Simulation/Pushers.h"

#include "Physics/Simulation/ContactFields.h"
#include "Physics/Simulation/Movers.h"
#include "Physics/Simulation/PhysicsNode.h"
#include "Physics/Simulation/ShapeGeometry.h"

#include <algorithm>
#include <cmath>
#include <span>
#include <tuple>
#include <unordered_set>
#include <utility>

namespace Corvane::Physics
{

namespace
{

constexpr float SLOWEST_STRIKE = 0.6f; // of what takes a character along
constexpr float SLIGHT_THRUST = 0.1f;
constexpr float ALONG = 0.5f; // the cosine of two pushes that go the same way
constexpr float FIRMNESS = 2; // a pusher that yields weighs at least so many times what it bears

/// Whether it goes its own way, and yields to nothing on that: a character, or a door that a script moves, also on a
/// ship.
bool IsPusher(const PhysicsNode& node)
{
    const bool walks = node.IsCharacter() && node.GetMass() > 0;
    const bool isled = node.moved && node.moved->motion && node.moved->motion->GetStepsAhead() > 0;
    return !node.IsDynamic() && (walks || isled);
}

/// Where one body presses on another one.
struct Push
{
    btVector3 GetWay() const { return contact->m_normalWorldOnB * side; }
    const btVector3& GetPoint() const { return contact->m_positionWorldOnB; }

    btRigidBody *by, *on;
    btManifoldPoint* contact;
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

/// Whether a pusher comes closer to something firm that holds up what it presses. A wagon's walls touch what stands
/// between them, too, and keep their distance. So does a character that stands before a wall, but it would hold up what
/// it has carried there.
bool ClosesIn(const PhysicsNode& pusher, const Push& last, const btVector3& way)
{
    constexpr float SLOWEST_SQUEEZE = 0.01f, SLOWEST_WALK = 0.1f;
    const Vec3 velocity = pusher.GetPointVelocity(last.GetPoint()) - NodeOf(last.on).GetPointVelocity(last.GetPoint());
    return velocity.Dot(ToVec3(way)) > SLOWEST_SQUEEZE || (pusher.IsCharacter() && velocity.Length() < SLOWEST_WALK);
}

/// The body that a door is a part of.
Body* FindBearer(const PhysicsNode& pusher)
{
    const PhysicsNode& whole = pusher.GetWhole();
    return &whole == &pusher ? nullptr : whole.body.get();
}

/// Whether what a pusher presses one way cannot get away, as something firm is behind it, or behind others that it
/// presses in turn.
bool Squeezes(std::span<const Push> pushes, btRigidBody* pusher, const btVector3& way)
{
    for (btRigidBody* pressed : FindPressed(pushes, pusher, way))
        for (const Push& push : FindPushes(pushes, pressed))
        {
            if (push.GetWay().dot(way) < ALONG || push.on == pusher) continue;
            const bool isfirm = push.on->getInvMass() == 0 || push.on == FindBearer(NodeOf(pusher));
            if (isfirm && ClosesIn(NodeOf(pusher), push, way)) return true;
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

/// What a character stands on, and what this lies on in turn, as far as it can be pushed itself.
std::vector<btRigidBody*> FindGround(std::span<const Push> pushes, const PhysicsNode& pusher)
{
    const PhysicsNode* const footing = pusher.GetFooting() ? &pusher.GetFooting()->GetWhole() : nullptr;
    if (!footing || !footing->IsDynamic()) return {};
    return FindPressed(pushes, footing->body.get(), { 0, -1, 0 });
}

/// What a character stands on and presses from the side as well, by something that it pushes ahead.
btRigidBody* FindPressedGround(std::span<const Push> pushes, btRigidBody* pusher)
{
    const std::vector<btRigidBody*> ground = FindGround(pushes, NodeOf(pusher));
    if (ground.empty()) return nullptr;
    for (const btVector3& way : FindWays(pushes, pusher))
    {
        const auto found = std::ranges::find_first_of(ground, FindPressed(pushes, pusher, way));
        if (found != ground.end()) return *found;
    }
    return nullptr;
}

/// What a character pushes about on a trolley or a ship would take that along by its friction. His feet hold it back,
/// also from a pallet, and with it the other wagons of a train.
void MarkFooting(std::span<const Push> pushes, btRigidBody* pusher)
{
    const PhysicsNode& node = NodeOf(pusher);
    const std::vector<btRigidBody*> ground = FindGround(pushes, node);
    if (ground.empty()) return;
    const auto isheld = [&](const btRigidBody* body)
    { return std::ranges::find(ground, body) != ground.end() || NodeOf(body).IsJoinedTo(NodeOf(ground[0])); };
    for (const btVector3& way : FindWays(pushes, pusher))
    {
        if (!node.Walks(ToVec3(way))) continue;
        for (btRigidBody* load : FindPressed(pushes, pusher, way))
            for (const Push& push : FindPushes(pushes, load))
                if (load != pusher && isheld(push.on)) push.contact->*FOOTING = push.side > 0 ? 1 : 2;
    }
}

/// The mass of what hangs on a pusher and lies on it.
float GetBurden(std::span<const Push> pushes, btRigidBody* pusher)
{
    const PhysicsNode& node = NodeOf(pusher);
    float mass = -node.mass;
    for (const PhysicsNode* hanging : node.FindJoined()) mass += hanging->mass;
    for (const btRigidBody* load : FindPressed(pushes, pusher, { 0, 1, 0 }))
        mass += load != pusher ? NodeOf(load).mass : 0;
    return mass;
}

bool Strikes(const btVector3& velocity, const btVector3& way, const PhysicsNode& character)
{
    const btVector3 ride = ToBullet(character.GetRide()), own = character.body->getLinearVelocity() - ride;
    return std::abs(way.y()) < 0.7f && (velocity - ride).dot(way) > std::max<btScalar>(-own.dot(way), SLOWEST_STRIKE);
}

}

bool Strikes(const btPersistentManifold& manifold, const PhysicsNode& thing, const PhysicsNode& character)
{
    const btManifoldPoint& contact = manifold.getContactPoint(0);
    const btVector3 way = contact.m_normalWorldOnB * (manifold.getBody0() == character.body.get() ? 1.f : -1.f);
    return Strikes(ToBullet(thing.GetPointVelocity(contact.m_positionWorldOnB)), way, character);
}

/// A character is moved by its own rules, and pushes heavy things as well as light ones. What strikes it meets its true
/// weight, though, and takes it along.
void Pushers::Yield(Manifolds touching)
{
    bool meetspushers = false;
    for (const btPersistentManifold* manifold : touching)
    {
        if (manifold->getNumContacts() == 0) continue; // they were underfoot
        const PhysicsNode &a = NodeOf(manifold->getBody0()), &b = NodeOf(manifold->getBody1());
        meetspushers |= IsPusher(a) || IsPusher(b);
        const auto [character, thing] = PutCharacterFirst(a, b);
        if (character->GivesWay() && thing->GetWhole().IsDynamic() && Strikes(*manifold, *thing, *character))
            Lend(*character->body, character->mass);
    }
    if (meetspushers) YieldToWhatTheySqueeze(touching);
}

void Pushers::Yield(const PhysicsNode& a, const PhysicsNode& b)
{
    const auto [character, thing] = PutCharacterFirst(a, b);
    if (!character->GivesWay() || !thing->GetWhole().IsDynamic() || !character->CollidesWith(*thing)) return;
    const btVector3 velocity = ToBullet(thing->GetVelocity()), way = velocity - character->body->getLinearVelocity();
    if (Strikes(velocity, way.normalized(), *character)) Lend(*character->body, character->mass);
}

/// What is squeezed between a door and a wall would be shot away. So the door yields then, as if it were no heavier
/// than what it presses, and so does a character. It goes on all the same, and gets into that for a while. A character
/// who presses something against his own wagon hands the push on to that, and so does a door of a ship: nobody drives
/// what takes him along. What hangs on a crane or stands on a lift must not fall meanwhile.
void Pushers::YieldToWhatTheySqueeze(Manifolds touching)
{
    std::vector<Push> pushes;
    std::vector<btRigidBody*> pushers;
    for (btPersistentManifold* manifold : touching)
    {
        const PhysicsNode &a = NodeOf(manifold->getBody0()), &b = NodeOf(manifold->getBody1());
        for (const auto& [by, on, side] : { std::tuple(&a, &b, -1.0), { &b, &a, 1 } })
        {
            btRigidBody *const body = by->body.get(), *const whole = by->GetWhole().body.get();
            btRigidBody* const other = on->GetWhole().body.get();
            const bool ispusher = IsPusher(*by);
            for (int n = 0; n < manifold->getNumContacts(); ++n)
            {
                btManifoldPoint* const contact = &manifold->getContactPoint(n);
                pushes.push_back({ whole, other, contact, side });
                if (ispusher && body != whole) pushes.push_back({ body, other, contact, side });
            }
            if (ispusher && std::ranges::find(pushers, body) == pushers.end()) pushers.push_back(body);
        }
    }
    std::ranges::stable_sort(pushes, {}, &Push::by);
    std::vector<std::pair<btRigidBody*, Body*>> yielding; // with what gets their push back
    for (btRigidBody* pusher : pushers)
    {
        const auto squeezes = [&](const btVector3& way) { return Squeezes(pushes, pusher, way); };
        if (btRigidBody* const ground = FindPressedGround(pushes, pusher))
            yielding.emplace_back(pusher, static_cast<Body*>(ground));
        else if (std::ranges::any_of(FindWays(pushes, pusher), squeezes))
            yielding.emplace_back(pusher, FindBearer(NodeOf(pusher)));
        else
            MarkFooting(pushes, pusher);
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
        const float burden = node.IsCharacter() ? 0 : GetBurden(pushes, pusher); // he would press on what he pulls
        Lend(*node.body, std::max(std::min(lightest, heaviest), FIRMNESS * burden), footing, middle);
    }
}

void Pushers::Lend(Body& body, float weight, Body* footing, const btVector3& grip)
{
    if (body.getInvMass() > 0) return; // it has one already
    borrowers.push_back({ &body, body.getCollisionFlags(), body.getWorldTransform(), body.getLinearVelocity(),
                          body.getAngularVelocity(), footing, grip });
    body.setMassProps(weight, { 0, 0, 0 });
}

void Pushers::TakeBack()
{
    for (const Borrower& borrower : std::exchange(borrowers, {})) TakeBack(borrower);
}

void Pushers::TakeBack(const Borrower& borrower)
{
    Body &body = *borrower.body, *footing = borrower.footing;
    PhysicsNode& node = NodeOf(&body);
    btVector3 velocity = borrower.velocity, way = body.getLinearVelocity() - velocity;
    if (node.IsCharacter()) way.setY(0);
    if (footing) footing->applyImpulse(way / body.getInvMass(), borrower.grip - footing->getCenterOfMassPosition());
    if (node.IsCharacter()) way /= body.getInvMass() * node.mass; // the same push moves all of its weight
    if (node.IsCharacter() && way.length() > SLIGHT_THRUST)
    {
        velocity += way; // for the rest of the step, or it would be struck once more
        way.normalize();
        node.TakeThrust(ToVec3(way * way.dot(velocity)));
    }
    body.setMassProps(0, { 0, 0, 0 });
    body.setCollisionFlags(borrower.flags);
    body.setWorldTransform(borrower.place);
    body.setLinearVelocity(velocity);
    body.setAngularVelocity(borrower.spin);
}

}
