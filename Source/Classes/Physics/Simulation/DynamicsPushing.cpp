#include "Physics/Simulation/DynamicsWorld.h"
#include "Physics/Simulation/PhysicsNode.h"
#include "Physics/Simulation/PlatformMotion.h"
#include "Physics/Simulation/SolidQueries.h"

#include <algorithm>
#include <cfloat>

namespace Corvane::Physics
{

namespace
{

constexpr float SHORTEST_WAY = 0.03f; // of what carries. Less than that is undone by its contacts
constexpr float SLIGHT_SHARE = 0.1f;  // and so is this, of an inner radius
constexpr float JOINED_SHARE = 1;     // for what has joints: they would be torn, and snap back
constexpr float SHORT_WAY = 0.1f;     // characters look farther than that
constexpr float LIFT = 0.02f;         // off the ground, whose seams stop nobody
constexpr float WIDEST_TURN = 0.3f;   // that is looked at as one
constexpr int MOST_TURNS = 4;         // along walls
constexpr int MOST_RETURNS = 100;     // in a step. In a heap at a wall, things push each other on and on

/// The first that is on the way.
std::optional<Contact> FindObstruction(const std::vector<Contact>& contacts, const btVector3& way)
{
    const auto found = std::ranges::find_if(contacts, [&](const Contact& contact)
                                            { return ToBullet(contact.normal).dot(way) < -0.01f * way.length(); });
    return found == contacts.end() ? std::nullopt : std::optional(*found);
}

/// Of a point within a radius of the origin, or a little more.
float GetLongestWay(const btTransform& from, const btTransform& to, float radius)
{
    float turn = 0;
    for (int axis = 0; axis < 3; ++axis) turn += from.getBasis()[axis].distance2(to.getBasis()[axis]);
    return from.getOrigin().distance(to.getOrigin()) + std::sqrt(turn) * radius;
}

}

/// Of a node, from where it was before somebody moved it.
struct DynamicsWorld::Way
{
    Way(const btTransform& from, const btTransform& to) : from(from), to(to)
    {
        btTransformUtil::calculateVelocity(from, to, 1, motion.shift, motion.turn);
    }

    Way GetPart(float start, float end) const { return { At(start), At(end) }; }

    btTransform At(float time) const
    {
        return btTransform(from.getRotation().slerp(to.getRotation(), time),
                           from.getOrigin().lerp(to.getOrigin(), time));
    }

    btTransform from, to;
    Motion motion;
};

/// What moves far in a step can have neither its old nor its new place at what it runs into. While the characters move,
/// its bounds hold the whole way. Anything else is in front of it before contacts are looked for: those would push it
/// back, or not at all.
void DynamicsWorld::CoverWay(PhysicsNode& mover)
{
    btBroadphaseProxy* proxy = mover.body->getBroadphaseProxy();
    const btTransform &start = mover.body->stepstart, &end = mover.body->getWorldTransform();
    const float length = GetLongestWay(start, end, proxy->m_aabbMin.distance(proxy->m_aabbMax) / 2);
    const bool carries = !mover.IsDynamic() && mover.platform && mover.platform->Carries();
    if (length < (carries ? SHORTEST_WAY : FLT_EPSILON) || mover.solid->parts.empty()) return;
    const std::optional<btTransform> back = mover.GetWayBack(end.getOrigin());
    if (!back) return;

    const btTransform pose = mover.GetPose();
    const Way way(*back * pose, pose);
    btVector3 low, high;
    mover.solid->shape->getAabb(start, low, high);
    low.setMin(proxy->m_aabbMin);
    high.setMax(proxy->m_aabbMax);
    const auto yields = [&](const PhysicsNode& node)
    {
        return &node != &mover && node.IsDynamic() && node.solid->core &&
               mover.GetResponse(node) == COLLISION_COLLIDE && node.body->checkCollideWith(mover.body.get());
    };
    for (PhysicsNode* node : FindNodes(low, high))
        if (yields(*node)) PushAhead(*node, mover, way);

    if (length < SHORT_WAY) return;
    broadphase.setAabb(proxy, low, high, &dispatcher);
    WakeAround(*mover.body);
}

/// Riders have gone ahead of what has just stopped. Small ones would be through its surface.
void DynamicsWorld::StopRiders(const PhysicsNode& carrier)
{
    const btBroadphaseProxy* proxy = carrier.body->getBroadphaseProxy();
    const btTransform pose = carrier.GetPose();
    for (PhysicsNode* node : FindNodes(proxy->m_aabbMin, proxy->m_aabbMax))
    {
        if (!node->IsDynamic() || !node->solid->core || carrier.GetResponse(*node) != COLLISION_COLLIDE) continue;
        const float way = node->body->stepstart.getOrigin().distance(node->body->getCenterOfMassPosition());
        if (way > node->solid->core->innerradius / 2) PushAhead(*node, carrier, { pose, pose });
    }
}

void DynamicsWorld::PushAhead(PhysicsNode& node, const PhysicsNode& mover, const Way& thrust)
{
    // What scripts move goes its way before a step, and what rides on it has gone the same way in the last one.
    const btTransform end = node.body->getWorldTransform();
    const btTransform start = node.led || !mover.IsDynamic() ? node.body->stepstart : end;
    const float radius = node.solid->core->innerradius;
    if (node.led && node.platform && GetLongestWay(start, end, radius) > radius) return; // it has just been put there
    const btVector3 before = (thrust.from * thrust.to.inverse())(end.getOrigin());
    const bool moves = !thrust.motion.shift.isZero() || !thrust.motion.turn.isZero();
    const float share = moves && !node.joints.empty() ? JOINED_SHARE : SLIGHT_SHARE;
    const float slight = mover.IsDynamic() ? 0 : share * radius;
    const bool goesalong = before.distance(start.getOrigin()) <= slight / 10;
    if (goesalong || (moves && before.distance(end.getOrigin()) <= slight)) return;

    const Way path(start, end);
    const int strides = 1 + static_cast<int>(thrust.motion.turn.length() / WIDEST_TURN);
    btVector3 push(0, 0, 0);
    for (int n = 0; n < strides; ++n)
    {
        const float from = float(n) / strides, to = float(n + 1) / strides;
        Way own = path.GetPart(from, to);
        own.from.getOrigin() += push;
        own.to.getOrigin() += push;
        push += FindPush(node, mover, own, thrust.GetPart(from, to), slight / strides);
    }
    if (push.isZero()) return;
    if (node.led && returns < MOST_RETURNS && std::find(movers.begin() + covered, movers.end(), &node) == movers.end())
    {
        ++returns;
        movers.push_back(&node);
    }
    LeaveStart(node);
    node.PlaceBody(Translation(push) * end * node.solid->frame.inverse());
    node.Wake();
}

/// `own` is the way of the node's centre of mass.
btVector3 DynamicsWorld::FindPush(const PhysicsNode& node, const PhysicsNode& mover, const Way& own, const Way& thrust,
                                  float slight)
{
    const btVector3 &end = own.to.getOrigin(), before = (thrust.from * thrust.to.inverse())(end);
    const btVector3 shift = own.from.getOrigin() - before;
    const btTransform frame = node.solid->frame.inverse();
    const Way way(own.from * frame, own.to * frame);
    const TestedNode tested(&node);
    const std::vector<Contact> contacts =
        Sweep({ *node.solid, way.from }, way.motion, { *mover.solid, thrust.from }, thrust.motion, SIZE_MAX);
    const std::optional<Contact> hit = FindObstruction(contacts, -shift);
    if (!hit) return { 0, 0, 0 };
    const btVector3 normal = ToBullet(hit->normal);
    const bool comesfrombehind = mover.IsDynamic() && normal.dot(end - before) <= 0; // so it pushes the other one
    const float length = normal.dot(shift) * (1 - hit->time);
    if (comesfrombehind || length + hit->depth <= slight) return { 0, 0, 0 };
    return FindFreeWay(node, mover, way.to, normal * length);
}

/// As far as what does not yield lets it, and then along that.
btVector3 DynamicsWorld::FindFreeWay(const PhysicsNode& node, const PhysicsNode& mover, btTransform pose, btVector3 way)
{
    const btVector3 start = pose.getOrigin(), lift(0, LIFT, 0);
    const float reach = way.length() + LIFT;
    btVector3 low, high;
    node.solid->shape->getAabb(pose * node.solid->frame, low, high);
    std::vector<PhysicsNode*> walls =
        FindNodes(low - btVector3(reach, reach, reach), high + btVector3(reach, reach, reach));
    const auto yields = [&](const PhysicsNode* other)
    {
        return other == &mover || other->IsDynamic() || other->IsCharacter() ||
               other->GetResponse(node) != COLLISION_COLLIDE;
    };
    std::erase_if(walls, yields);
    const Part& core = *node.solid->core;
    const Solid middle = BuildSphere(core.innerradius / 2); // where the whole has sunk in, each triangle points aside
    const auto advance = [&](const btVector3& part)
    {
        std::optional<Contact> first;
        const Placed whole{ *node.solid, pose }, within{ middle, Translation((pose * core.place)(core.center)) };
        for (const PhysicsNode* wall : walls)
            for (const Placed& placed : { whole, within })
            {
                const Placed obstacle{ *wall->solid, wall->GetPose() };
                const auto hit = FindObstruction(Sweep(placed, { part }, obstacle, {}, SIZE_MAX), part);
                if (hit && (!first || hit->time < first->time)) first = hit;
            }
        pose.getOrigin() += part * (first ? first->time : 1);
        return first;
    };
    pose.getOrigin() += lift;
    for (int turn = 0; turn < MOST_TURNS && !way.isZero(); ++turn)
    {
        const std::optional<Contact> first = advance(way);
        if (!first) break;
        const btVector3 normal = ToBullet(first->normal);
        way *= 1 - first->time;
        way -= normal * normal.dot(way);
    }
    advance(-lift);
    return pose.getOrigin() - start;
}

}
