#include "Physics/Simulation/SoftSolver.h"

#include "Physics/Simulation/ContactFields.h"

#include <cfloat>
#include <cmath>

namespace Corvane::Physics
{

namespace
{

/// A part of a body that is round about one axis, or about all three as a ball is.
struct Round
{
    int axes = 0;
    btTransform place;
    float radius = 0; // of its edges, or of the ball
};

Round FindRound(const btCollisionObject& body, int part)
{
    const btCollisionShape* shape = body.getCollisionShape();
    const auto* compound = shape->isCompound() && part >= 0 ? static_cast<const btCompoundShape*>(shape) : nullptr;
    if (compound) shape = compound->getChildShape(part);
    if (!shape->isConvex() || shape->isPolyhedral()) return {};
    const btTransform& place = body.getWorldTransform();
    return { shape->getShapeType() == SPHERE_SHAPE_PROXYTYPE ? 3 : 1,
             compound ? place * compound->getChildTransform(part) : place, float(shape->getMargin()) };
}

/// Along an axis, up from it and across both. Seen like that, what rolls is always touched at the same place.
std::array<Lanes, 3> MakeFrame(const Lanes& axis, const Lanes& up)
{
    const Lanes side = Cross(axis, up), across = side / (GetLength(side) + FLT_EPSILON);
    return { axis, Cross(across, axis), across };
}

}

void SoftSolver::AddRollers(size_t n, const btPersistentManifold& manifold)
{
    constexpr float UPRIGHT_COSINE = 0.99995f; // what stands on its end has no lowest point
    constexpr float SLOWEST_ROLL = 0.3f;
    Touch& touch = touches[n];
    const btManifoldPoint& contact = *touch.contact;
    const std::array points{ contact.m_positionWorldOnA, contact.m_positionWorldOnB };
    const std::array parts{ FindRound(*manifold.getBody0(), contact.*PART), FindRound(*manifold.getBody1(), -1) };
    for (const int face : { 0, 1 })
    {
        const Round &round = parts[1 - face], &flat = parts[face];
        if (round.axes == 0 || flat.axes > 0) continue;
        const SolverBodies::State &own = bodies[touch.bodies[face]], &other = bodies[touch.bodies[1 - face]];
        const Lanes up = face == 0 ? -touch.load.way : touch.load.way;
        const Lanes axis = ToLanes(round.place.getBasis().getColumn(1));
        const bool turns = Sum(other.angular * other.angular) > SLOWEST_ROLL * SLOWEST_ROLL;
        const bool rolls = round.axes == 1 ? turns && std::abs(Sum(axis * up)) < UPRIGHT_COSINE : own.lightness > 0;
        if (!rolls) continue;

        const btVector3 &middle = other.body->getCenterOfMassPosition(), &point = points[1 - face];
        const Lanes spot = ToLanes(point - round.place.getOrigin()) + up * round.radius;
        const auto [along, above, across] = MakeFrame(axis, up);
        rollers.push_back({ n,
                            face,
                            { touch.load.way, touch.along.way, touch.across.way },
                            ToLanes(points[face] - own.body->getCenterOfMassPosition()),
                            ToLanes(point - middle),
                            ToLanes(point - points[face]),
                            ToLanes(round.place.getOrigin() - middle),
                            axis,
                            { Sum(spot * along), Sum(spot * above), Sum(spot * across) },
                            round.radius });
    }
}

/// Where the round one is touched after a time, from the middle of its body.
Lanes SoftSolver::FindArm(const Roller& roller, const Lanes& up, float time) const
{
    const SolverBodies::State& round = bodies[touches[roller.touch].bodies[1 - roller.face]];
    const auto turn = [&](const Lanes& start)
    {
        const Lanes now = Turn(round.rotation, start);
        return now + Cross(round.angular, now) * time;
    };
    const auto [along, above, across] = MakeFrame(turn(roller.axis), up);
    return turn(roller.heart) + along * roller.spot[0] + above * roller.spot[1] + across * roller.spot[2] -
           up * roller.radius;
}

/// What rolls touches the other one somewhere else in each substep. Else a crate on a ball would rock more and more,
/// and a coin go round on its rim for ever.
void SoftSolver::RollOn(const Roller& roller)
{
    Touch& touch = touches[roller.touch];
    const SolverBodies::State &face = bodies[touch.bodies[roller.face]], &round = bodies[touch.bodies[1 - roller.face]];
    const Lanes normal = Turn(face.rotation, roller.ways[0]), up = roller.face == 0 ? -normal : normal;
    const Lanes arm = FindArm(roller, up, length / 2), start = FindArm(roller, up, 0);
    const Lanes apart = roller.apart + round.shift - face.shift, foot = Turn(face.rotation, roller.foot);
    const Lanes other = roller.foot + apart + arm - roller.arm;
    const std::array arms{ roller.face == 0 ? other : arm, roller.face == 0 ? arm : other };
    const auto makerow = [&](const Lanes& way)
    { return bodies.MakeRow(touch.bodies, way, Cross(arms[0], way), Cross(way, arms[1])); };
    touch.load = makerow(normal);
    touch.along = makerow(Turn(face.rotation, roller.ways[1]));
    touch.across = makerow(Turn(face.rotation, roller.ways[2]));
    touch.startgap = Sum(up * (apart + (start - roller.arm) - (foot - roller.foot))) - GetWay(touch);
    Measure(touch);
}

}
