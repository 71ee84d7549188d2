#include "Physics/Simulation/Barriers.h"

#include "Physics/Simulation/DynamicsWorld.h"
#include "Physics/Simulation/PhysicsNode.h"
#include "Physics/Simulation/SolidQueries.h"

#include <algorithm>
#include <optional>
#include <utility>

namespace Corvane::Physics
{

namespace
{

/// How far a point of another body goes in this step. A conveyor belt has a speed, but stays.
btVector3 GetShift(const PhysicsNode& node, const btVector3& point, float seconds)
{
    const bool moves = node.GetStepsAhead() > 0 || node.IsCharacter();
    return moves ? ToBullet(node.GetPointVelocity(point)) * seconds : btVector3(0, 0, 0);
}

}

/// Finds what the middle of a body's parts would get through in a step.
class BarrierFinder
{
public:
    /// Without a time it looks at a way that is over, as the others' are.
    BarrierFinder(DynamicsWorld& world, const PhysicsNode& node, const btTransform& start, float seconds)
        : world(world), node(node), start(start), seconds(seconds)
    {
    }

    void HoldBack();
    const PhysicsNode* FindFirst(const btTransform& end) { return Find(end) ? first->node : nullptr; }

private:
    struct Barrier
    {
        const PhysicsNode* node;
        btVector3 back; // which way the body is held back
        float depth;    // so much of its way is one too many
        float time;     // when it is met, as a share of the way
    };

    /// The first on the way to that place, with what is one too many of it.
    std::optional<Stop> Find(const btTransform& end);
    void Offer(const PhysicsNode& other, const btVector3& way, const btVector3& normal, float time, float room,
               float radius);
    void FindGround(const btVector3& from, const btVector3& way, float radius);
    void FindObstacle(const Part& part, const btVector3& from, const btVector3& way);

    DynamicsWorld& world;
    const PhysicsNode& node;
    const btTransform& start;
    const float seconds;
    const TestedNode tested{ &node };
    std::optional<Barrier> first;
};

void BarrierFinder::HoldBack()
{
    btTransform& end = node.body->stepend;
    const btVector3 way = end.getOrigin() - start.getOrigin();
    const bool simple =
        world.GetGrounds().empty() && node.solid->parts.size() == 1 && !node.HasLayout() && !node.body->sunk;
    if (simple && way.length() <= SLIGHT_WAY * node.solid->core->innerradius) return;

    bool isfree = false;
    const auto findwall = [&](const btVector3&, const btVector3& ahead)
    {
        end.setOrigin(start.getOrigin() + ahead);
        const std::optional<Stop> wall = Find(end);
        isfree = !wall;
        return wall;
    };
    SlideAlong(way, findwall);
    if (!isfree) end = start; // one part holds another down
    // What is stuck in a wall gathers no speed there, or it would shoot out in the end.
    const bool moves = end.getOrigin().distance(start.getOrigin()) > 0.0001f * way.length();
    if (!moves) node.body->setLinearVelocity({ 0, 0, 0 });
}

std::optional<Stop> BarrierFinder::Find(const btTransform& end)
{
    first.reset();
    for (const auto& part : node.solid->parts)
    {
        const btVector3 middle = node.solid->frame.invXform(part->place(part->center));
        const btVector3 from = start(middle), way = end(middle) - from;
        FindGround(from, way, part->innerradius);
        if (node.body->sunk || way.length() > SLIGHT_WAY * part->innerradius) FindObstacle(*part, from, way);
    }
    return first ? std::optional(Stop{ 0, -first->back * first->depth }) : std::nullopt;
}

/// `room` is what is left between a surface and the middle of a part with that inner radius. What grazes goes on along
/// the surface. What comes head on goes back as it came, or a ball on a peak would slip off. The first barrier counts:
/// those behind it may be the ends of pieces that lie flush.
void BarrierFinder::Offer(const PhysicsNode& other, const btVector3& way, const btVector3& normal, float time,
                          float room, float radius)
{
    constexpr float HEAD_ON = 0.7f, SLIGHT = 0.0001f;
    constexpr float HELD_SHARE = 0.95f; // so that two balls touch in the next step
    const float length = way.length(), approach = -way.dot(normal);
    const float depth = std::min(HELD_SHARE * radius - room, approach);
    if (depth < radius * SLIGHT) return;
    if (first && std::pair(first->time, -first->depth) <= std::pair(time, -depth)) return;
    if (approach > HEAD_ON * length)
        first = { &other, -way / length, depth * length / approach, time };
    else
        first = { &other, normal, depth, time };
}

/// What is above a height field does not get below, nor out of a cave.
void BarrierFinder::FindGround(const btVector3& from, const btVector3& way, float radius)
{
    const btVector3 lift(0, radius / 4, 0); // what starts on the ground counts as above it
    for (const PhysicsNode* ground : world.GetGrounds())
    {
        if (!node.CollidesWith(*ground)) continue;
        const btVector3 shift = GetShift(*ground, from, seconds), own = way - shift;
        if (own.isZero()) continue;
        const btVector3 to = from + own, start = from + lift, end = to + own.normalized() * radius + lift;
        const std::optional<Contact> hit = CastRay(ground->GetPlacedSolid().SeenFrom(start), {}, ToVec3(end - start));
        if (!hit || (hit->time == 0 && hit->normal.y < 0)) continue; // or it is on its way out
        const btVector3 normal = ToBullet(hit->normal);
        const float time = std::max<btScalar>((hit->time * (own.length() + radius) - radius / 2) / own.length(), 0);
        const float room = (to - start - ToBullet(hit->point)).dot(normal);
        Offer(*ground, own, normal, time, room, radius);
    }
}

/// Bullet sweeps no compounds and knows nothing of the response table. The middle of a plank may be over a gap, and
/// then its ends are held. Not with joints: they would pull it back there, and it would gain energy.
void BarrierFinder::FindObstacle(const Part& part, const btVector3& from, const btVector3& way)
{
    const float radius = part.innerradius;
    const btTransform pose = start * node.solid->frame.inverse();
    btVector3 low, high;
    part.shape->getAabb(pose * part.place, low, high);
    low.setMin(low + way);
    high.setMax(high + way);
    const auto meet = [&](const PhysicsNode& other)
    {
        const bool yields = other.IsDynamic() || other.IsCharacter();
        if (&other == &node || other.IsHeightField() || (yields && !node.sweptcollision)) return;
        if (!node.CollidesWith(other)) return;
        const btVector3 shift = GetShift(other, from, seconds), own = way - shift;
        const auto sweep = [&](const Placed& shape)
        { return Sweep(shape, { own }, other.GetPlacedSolid(), {}, SIZE_MAX); };
        const auto offer = [&](const Contact& hit)
        {
            const btVector3 normal = ToBullet(hit.normal);
            const float room = radius / 2 + own.dot(normal) * (1 - hit.time) - hit.depth;
            Offer(other, own, normal, hit.time, room, radius);
        };
        const auto& [middle, span] = part.GetKernel();
        for (const Contact& hit : sweep({ middle, Translation(from) })) offer(hit);
        if (!span || (seconds > 0 && !node.joints.empty())) return;
        for (const Contact& hit : sweep({ *span, pose })) offer(hit);
    };
    for (const PhysicsNode* other : world.FindNodes(low, high)) meet(*other);
}

void HoldBack(DynamicsWorld& world, const PhysicsNode& node, float seconds)
{
    BarrierFinder(world, node, node.body->getWorldTransform(), seconds).HoldBack();
}

const PhysicsNode* FindBarrier(DynamicsWorld& world, const PhysicsNode& node, float seconds)
{
    if (!node.IsDynamic() || !node.solid->core) return nullptr;
    const btTransform& start = node.body->partstart;
    btTransform end = node.body->getWorldTransform();
    end.getOrigin() += node.body->getLinearVelocity() * seconds;
    if (end.getOrigin().distance(start.getOrigin()) < node.solid->core->innerradius) return nullptr;
    return BarrierFinder(world, node, start, 0).FindFirst(end);
}

}
