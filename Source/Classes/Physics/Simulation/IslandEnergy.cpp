#include "Physics/Simulation/IslandSolver.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace Corvane::Physics
{

namespace
{

/// Whether a joint's row is neither a motor nor a spring.
bool Holds(const btSolverConstraint& row)
{
    return row.m_cfm == 0 && row.m_upperLimit >= SIMD_INFINITY;
}

/// Along a row, of the velocities of that kind.
template<btVector3 btSolverBody::*linear, btVector3 btSolverBody::*angular>
btScalar FindSpeed(const btSolverConstraint& row, const btSolverBody& a, const btSolverBody& b)
{
    return row.m_contactNormal1.dot(a.*linear) + row.m_relpos1CrossNormal.dot(a.*angular) +
           row.m_contactNormal2.dot(b.*linear) + row.m_relpos2CrossNormal.dot(b.*angular);
}

/// Rows take the way of a turning link for straight, so one that whips round over an edge is torn in a single step.
/// Bullet closes a fifth of that in each. Meanwhile more gaps open, and then all of them lift what hangs there. Returns
/// how much faster a joint closes a gap by place.
btScalar GetHaste(const btSolverConstraint& row)
{
    constexpr btScalar MOST_HASTE = 4, FASTEST = 3; // two that cannot both close would fling their bodies about
    const auto& joint = *static_cast<const btTypedConstraint*>(row.m_originalContactPoint);
    if (row.m_contactNormal1.isZero() || joint.getUserConstraintType() == IslandSolver::HAS_STIFFNESS) return 1;
    const btScalar closing = std::abs(row.m_rhsPenetration) / row.m_jacDiagABInv;
    return closing * MOST_HASTE > FASTEST ? std::max<btScalar>(FASTEST / closing, 1) : MOST_HASTE;
}

bool ClosesFaster(const btSolverConstraint& joint, btScalar speed)
{
    return joint.m_lowerLimit < 0 && std::abs(joint.m_rhsPenetration) > speed * joint.m_jacDiagABInv;
}

/// A chain whose ends are too far apart is torn in several places. These cannot all close, and would throw its links
/// far aside. Returns from which speed on they shall give way.
btScalar GetTornSpeed(const std::vector<btSolverConstraint*>& gaps, btScalar seconds)
{
    constexpr btScalar TORN_GAP = 1, CLOSED_SHARE = 0.2; // in a step
    const btScalar speed = TORN_GAP * CLOSED_SHARE / seconds;
    const auto istorn = [&](const btSolverConstraint* gap) { return ClosesFaster(*gap, speed); };
    const auto first = std::ranges::find_if(gaps, istorn);
    const auto isother = [&](const btSolverConstraint* gap)
    { return istorn(gap) && gap->m_originalContactPoint != (*first)->m_originalContactPoint; };
    return std::any_of(first, gaps.end(), isother) ? speed : SIMD_INFINITY;
}

}

btScalar IslandSolver::GetStartSpeed(const btSolverConstraint& row) const
{
    const btSolverBody &a = m_tmpSolverBodyPool[row.m_solverBodyIdA], &b = m_tmpSolverBodyPool[row.m_solverBodyIdB];
    return FindSpeed<&btSolverBody::m_linearVelocity, &btSolverBody::m_angularVelocity>(row, a, b) +
           FindSpeed<&btSolverBody::m_externalForceImpulse, &btSolverBody::m_externalTorqueImpulse>(row, a, b);
}

/// What overlaps by far is set apart by place, which gives no speed. Bullet knows only contacts there. That would tear
/// joints, and these would shoot their bodies together again. So joints hold meanwhile, and close wide gaps in the same
/// way.
void IslandSolver::SetApart(const std::vector<btSolverConstraint*>& gaps, const btContactSolverInfo& info)
{
    constexpr int MOST_ROUNDS = 40;
    constexpr float SLIGHT_SPEED = 1e-3f;
    constexpr float TORN_GIVE = 3;
    const float tornspeed = GetTornSpeed(gaps, info.m_timeStep);
    const auto isroom = [](const btSolverConstraint* gap) // before a limit, or none at all
    { return gap->m_rhsPenetration == 0 || (gap->m_rhsPenetration < 0 && gap->m_lowerLimit == 0); };
    if (std::ranges::all_of(gaps, isroom)) return;
    const auto solve = [&](const btSolverConstraint& row)
    {
        btSolverBody &a = m_tmpSolverBodyPool[row.m_solverBodyIdA], &b = m_tmpSolverBodyPool[row.m_solverBodyIdB];
        const float speed = FindSpeed<&btSolverBody::m_pushVelocity, &btSolverBody::m_turnVelocity>(row, a, b);
        const float give = ClosesFaster(row, tornspeed) ? TORN_GIVE : 0, last = row.m_appliedPushImpulse;
        const float next = last + (row.m_rhsPenetration - speed * row.m_jacDiagABInv - give * last) / (1 + give);
        const float step = std::min(std::max(next, float(row.m_lowerLimit)), float(row.m_upperLimit)) - last;
        a.internalApplyPushImpulse(row.m_contactNormal1 * a.internalGetInvMass(), row.m_angularComponentA, step);
        b.internalApplyPushImpulse(row.m_contactNormal2 * b.internalGetInvMass(), row.m_angularComponentB, step);
        row.m_appliedPushImpulse = last + step;
        return std::abs(step) / row.m_jacDiagABInv;
    };
    float change = SLIGHT_SPEED;
    for (int round = 0; round < MOST_ROUNDS && change >= SLIGHT_SPEED; ++round)
    {
        change = 0;
        for (size_t n = 0; n < gaps.size(); ++n) change = std::max<btScalar>(change, solve(*gaps[n]));
        for (size_t n = gaps.size(); n-- > 0;) // a chain hears of both ends
            change = std::max<btScalar>(change, solve(*gaps[n]));
    }
    for (int n = 0; n < m_tmpSolverBodyPool.size(); ++n) // Bullet takes less of a turn, and that would tear them, too
        m_tmpSolverBodyPool[n].m_turnVelocity /= info.m_splitImpulseTurnErp;
}

/// Joints close slight gaps by speed, as friction answers that. A pendulum needs it too, to keep its swing.
std::vector<btSolverConstraint*> IslandSolver::FindGaps()
{
    constexpr float SLIGHT_SPEED = 0.05f, SLIGHT_SPIN = 0.9f, SWING_SHARE = 0.04f;
    const auto getslight = [&](const btSolverConstraint& row)
    {
        if (row.m_contactNormal1.isZero()) return SLIGHT_SPIN;
        const btScalar first = m_tmpSolverBodyPool[row.m_solverBodyIdA].m_linearVelocity.length(),
                       second = m_tmpSolverBodyPool[row.m_solverBodyIdB].m_linearVelocity.length();
        return std::max(SLIGHT_SPEED, SWING_SHARE * static_cast<float>(std::max(first, second)));
    };
    std::vector<btSolverConstraint*> gaps;
    for (int n = 0; n < m_tmpSolverNonContactConstraintPool.size(); ++n)
    {
        btSolverConstraint& row = m_tmpSolverNonContactConstraintPool[n];
        if (!Holds(row) || !(row.m_jacDiagABInv > 0)) continue;
        const float closing = row.m_rhs + GetStartSpeed(row) * row.m_jacDiagABInv;
        const float slight = getslight(row) * row.m_jacDiagABInv;
        const bool isroom = closing < 0 && row.m_lowerLimit == 0; // before a limit
        row.m_rhsPenetration = isroom ? closing : closing - std::clamp(closing, -slight, slight);
        if (!isroom)
        {
            row.m_rhs -= row.m_rhsPenetration;
            row.m_rhsPenetration *= GetHaste(row);
        }
        gaps.push_back(&row);
    }
    for (int n = 0; n < m_tmpSolverContactConstraintPool.size(); ++n)
        if (btSolverConstraint& row = m_tmpSolverContactConstraintPool[n]; row.m_rhsPenetration != 0)
            gaps.push_back(&row);
    return gaps;
}

/// The energy that all impulses give to the bodies as they move, or would give if these rested. In flight, half of each
/// step's force counts: else a ball would bounce lower each time. Where joints hold, nothing needs to bounce so well.
double IslandSolver::GetWork(bool fromrest) const
{
    double work = 0;
    for (int n = 0; n < m_tmpSolverBodyPool.size(); ++n)
    {
        const btSolverBody& body = m_tmpSolverBodyPool[n];
        if (!body.m_originalBody || body.m_originalBody->getInvMass() == 0) continue;
        const btMatrix3x3& axes = body.m_worldTransform.getBasis();
        const btVector3 gain = ToBullet(speeds[n].linear), turn = ToBullet(speeds[n].angular);
        btVector3 velocity = gain / 2, spin = turn / 2;
        if (!fromrest)
        {
            const btScalar share = joints.empty() ? 0.5 : 0;
            velocity += body.m_linearVelocity + body.m_externalForceImpulse * share;
            spin += body.m_angularVelocity + body.m_externalTorqueImpulse * share;
        }
        work += velocity.dot(gain) * body.m_originalBody->getMass() +
                ((spin * axes) * (turn * axes)).dot(body.m_originalBody->getLocalInertia());
    }
    return work;
}

/// Impulses of the last step, and such as have not settled, may give more energy than they should. Of those only the
/// share is kept that leaves the least.
void IslandSolver::DropSurplus()
{
    double asked = 0, given = 2 * GetWork(true);
    if (given == 0) return;
    for (const std::vector<Row>* rows : { &joints, &loads, &frictions })
        for (const Row& row : *rows)
        {
            asked += double(row.impulse) * row.goal;
            given += double(row.impulse) * row.impulse * row.give;
        }
    if (given <= 2 * asked || !(given > 0)) return;
    const float share = static_cast<float>(std::max(asked / given, 0.));
    for (std::vector<Row>* rows : { &joints, &loads, &frictions })
        for (Row& row : *rows) row.impulse *= share;
    for (Speed& speed : speeds)
    {
        speed.linear *= share;
        speed.angular *= share;
    }
}

/// Whether it is moved, and yields to nothing.
bool IslandSolver::IsPusher(const btSolverBody& body)
{
    return body.m_invMass.isZero() && !(body.m_linearVelocity.isZero() && body.m_angularVelocity.isZero());
}

/// What such bodies give.
double IslandSolver::GetPushersWork() const
{
    double work = 0;
    for (int n = 0; n < m_tmpSolverBodyPool.size(); ++n)
    {
        const btSolverBody& body = m_tmpSolverBodyPool[n];
        if (!IsPusher(body)) continue;
        for (const std::vector<Row>* rows : { &joints, &loads, &frictions })
            for (const Row& row : *rows)
                for (int k = 0; k < 2; ++k)
                    if (row.bodies[k] == n)
                        work -= row.impulse * (ToBullet(row.way).dot(body.m_linearVelocity) * (k == 0 ? 1 : -1) +
                                               ToBullet(row.arms[k]).dot(body.m_angularVelocity));
    }
    return work;
}

/// Of the energy that the impulses give, what comes from no motor, spring or pusher.
double IslandSolver::GetGainedEnergy() const
{
    double gained = GetWork(false) - GetPushersWork();
    for (size_t n = 0; n < joints.size(); ++n)
    {
        const btSolverConstraint& row = m_tmpSolverNonContactConstraintPool[n];
        if (Holds(row)) continue;
        const btSolverBody &a = m_tmpSolverBodyPool[row.m_solverBodyIdA], &b = m_tmpSolverBodyPool[row.m_solverBodyIdB];
        const btScalar speed = FindSpeed<&btSolverBody::m_linearVelocity, &btSolverBody::m_angularVelocity>(row, a, b);
        gained -= joints[n].impulse * (speed + GetGain(row) / 2);
    }
    return gained;
}

/// What rests is given as much as it falls in the step. A taut bridge rises far for a slight gap, and may get a little
/// more, or it would sag for good.
double IslandSolver::GetUsualEnergy() const
{
    constexpr double LIFT_SHARE = 0.25;
    double energy = 0;
    for (int n = 0; n < m_tmpSolverBodyPool.size(); ++n)
        if (const btSolverBody& body = m_tmpSolverBodyPool[n]; body.m_originalBody)
            energy += body.m_originalBody->getMass() * body.m_externalForceImpulse.length2() / 2;
    return energy * (joints.empty() ? LIFT_SHARE : 1 + LIFT_SHARE);
}

/// Each contact bounces and ends its overlap by itself, and each joint closes its gap. What hits several things, or is
/// wedged in beside its hinge, could so get more energy than there was. Then only that share of it is done which gives
/// none, and joints close the rest of their gaps by place.
void IslandSolver::StopGain(int rounds, int fewrounds, float settled)
{
    bool bounces = false;
    for (size_t n = 0; n < loads.size(); ++n)
    {
        const void* const contact = m_tmpSolverContactConstraintPool[n].m_originalContactPoint;
        bounces |= loads[n].impulse > 0 && static_cast<const btManifoldPoint*>(contact)->m_combinedRestitution > 0;
    }
    if (!bounces && joints.empty()) return;
    const double most = GetUsualEnergy(), gained = GetGainedEnergy();
    if (gained <= most) return;

    const std::vector<Speed> lastspeeds = speeds;
    std::vector<float> impulses;
    ForEachRow([&](const Row& row) { impulses.push_back(row.impulse); });
    const std::vector<float> closing = Hold();
    Settle(rounds, fewrounds, settled);
    const double least = GetGainedEnergy();
    const float share = least < most ? static_cast<float>((most - least) / (gained - least)) : 0;
    for (size_t n = 0; n < speeds.size(); ++n)
    {
        speeds[n].linear += (lastspeeds[n].linear - speeds[n].linear) * share;
        speeds[n].angular += (lastspeeds[n].angular - speeds[n].angular) * share;
    }
    size_t number = 0;
    ForEachRow([&](Row& row) { row.impulse += (impulses[number++] - row.impulse) * share; });
    for (size_t n = 0; n < joints.size(); ++n)
    {
        btSolverConstraint& row = m_tmpSolverNonContactConstraintPool[n];
        row.m_rhsPenetration += closing[n] * (1 - share) * row.m_jacDiagABInv;
    }
}

/// Lets nothing bounce, come out of an overlap or close a gap. Returns the speeds with which the joints would have.
std::vector<float> IslandSolver::Hold()
{
    for (size_t n = 0; n < loads.size(); ++n)
        loads[n].goal = std::min<float>(loads[n].goal, -GetStartSpeed(m_tmpSolverContactConstraintPool[n]));
    std::vector<float> closing(joints.size());
    for (size_t n = 0; n < joints.size(); ++n)
    {
        const btSolverConstraint& row = m_tmpSolverNonContactConstraintPool[n];
        const float hold = -GetStartSpeed(row);
        if (Holds(row) && (row.m_lowerLimit < 0 || joints[n].goal > hold))
            closing[n] = std::exchange(joints[n].goal, hold) - hold;
    }
    return closing;
}

/// What all impulses add to the speed along a row.
btScalar IslandSolver::GetGain(const btSolverConstraint& row) const
{
    const Speed &a = speeds[row.m_solverBodyIdA], &b = speeds[row.m_solverBodyIdB];
    return row.m_contactNormal1.dot(ToBullet(a.linear)) + row.m_relpos1CrossNormal.dot(ToBullet(a.angular)) +
           row.m_contactNormal2.dot(ToBullet(b.linear)) + row.m_relpos2CrossNormal.dot(ToBullet(b.angular));
}

}
