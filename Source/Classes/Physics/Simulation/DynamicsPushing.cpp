#include "Physics/Simulation/DynamicsWorld.h"
#include "Physics/Simulation/PhysicsNode.h"
#include "Physics/Simulation/SolidQueries.h"

#include <algorithm>
#include <cfloat>

namespace Corvane::Physics
{

namespace
{

constexpr float SHORTEST_WAY = 0.03f; // of what has a speed. Less than that is undone by its contacts
constexpr float SLIGHT_SHARE = 0.1f;  // and so is this, of an inner radius
constexpr float SHORT_WAY = 0.1f;     // characters look farther than that
constexpr float LIFT = 0.02f;         // off the ground, whose seams stop nobody
constexpr int MOST_TURNS = 4;         // along walls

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
    btTransform from, to;
    Motion motion;
};

/// What moves far in a step can have neither its old nor its new place at what it runs into. While the characters move,
/// its bounds hold the whole way. Anything else is in front of it before contacts are looked for: those would push it
/// back, or not at all.
void DynamicsWorld::CoverWay(PhysicsNode& mover)
{
    btBroadphaseProxy* proxy = mover.body->getBroadphaseProxy();
    const btTransform start = ToBullet(mover.stepstart), &end = mover.body->getWorldTransform();
    const float length = GetLongestWay(start, end, proxy->m_aabbMin.distance(proxy->m_aabbMax) / 2);
    if (length < (mover.IsDynamic() ? FLT_EPSILON : SHORTEST_WAY) || mover.solid->parts.empty()) return;
    const std::optional<Mat4> back = mover.GetWayBack(ToVec3(end.getOrigin()));
    if (!back) return;

    Way way{ {}, ToBullet(mover.GetPose()), {} };
    way.from = ToBullet(*back) * way.to;
    btTransformUtil::calculateVelocity(way.from, way.to, 1, way.motion.shift, way.motion.turn);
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

void DynamicsWorld::PushAhead(PhysicsNode& node, const PhysicsNode& mover, const Way& thrust)
{
    // What scripts move goes its way before a step, and what rides on it has gone the same way in the last one.
    const btTransform end = node.body->getWorldTransform(), frame = node.solid->frame.inverse();
    const btTransform start = node.led || !mover.IsDynamic() ? ToBullet(node.stepstart) : end;
    const float radius = node.solid->core->innerradius;
    if (node.led && GetLongestWay(start, end, radius) > radius) return; // it has just been put where it is
    const btVector3 before = (thrust.from * thrust.to.inverse())(end.getOrigin()), shift = start.getOrigin() - before;
    const float slight = mover.IsDynamic() ? 0 : SLIGHT_SHARE * radius;
    if (before.distance(end.getOrigin()) <= slight || shift.length() <= slight / 10) return; // it goes along

    const btTransform from = start * frame, pose = end * frame;
    Motion own;
    btTransformUtil::calculateVelocity(from, pose, 1, own.shift, own.turn);
    const TestedNode tested(&node);
    const std::vector<Contact> contacts =
        Sweep({ *node.solid, from }, own, { *mover.solid, thrust.from }, thrust.motion, SIZE_MAX);
    const std::optional<Contact> hit = FindObstruction(contacts, -shift);
    if (!hit) return;
    const btVector3 normal = ToBullet(hit->normal);
    const float way = normal.dot(shift) * (1 - hit->time);
    if (way + hit->depth <= slight) return;
    const btVector3 push = FindFreeWay(node, mover, normal * way);
    if (push.isZero()) return;
    LeaveStart(node);
    node.PlaceBody(ToMat4(Translation(push) * pose));
    node.Wake();
}

/// As far as what does not yield lets it, and then along that.
btVector3 DynamicsWorld::FindFreeWay(const PhysicsNode& node, const PhysicsNode& mover, btVector3 way)
{
    btTransform pose = ToBullet(node.GetPose());
    const btVector3 start = pose.getOrigin(), lift(0, LIFT, 0);
    const float reach = way.length() + LIFT;
    btVector3 low, high;
    node.body->getAabb(low, high);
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
                const Placed obstacle{ *wall->solid, ToBullet(wall->GetPose()) };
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
