#include "Physics/Simulation/IslandSolver.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace Corvane::Physics
{

namespace
{

// Work is rounds times pairs and joints.
constexpr int ISLAND_WORK = 16000, WORLD_WORK = 80000;
constexpr int MOST_ROUNDS = 80;
constexpr int ROUNDS_IN_A_CROWD = 24;   // however much is awake; a stack of ten needs them
constexpr float SETTLED_SPEED = 0.003f; // that a round may still change, shared by the island's bodies
constexpr int FEWEST_SHARES = 3;
constexpr float SLIGHT_SPEED = 1;      // that idle friction may give: without any of it, a heap settles late
constexpr float RECALLED_SHARE = 0.7f; // of a joint's last impulse. With 0.9 a taut bridge bobs for good

}

btScalar IslandSolver::solveGroupCacheFriendlyIterations(btCollisionObject** bodies, int bodycount,
                                                         btPersistentManifold** manifolds, int manifoldcount,
                                                         btTypedConstraint** joints, int jointcount,
                                                         const btContactSolverInfo& info, btIDebugDraw*)
{
    solveGroupCacheFriendlySplitImpulseIterations(bodies, bodycount, manifolds, manifoldcount, joints, jointcount, info,
                                                  nullptr);
    const int rounds = CountRounds(manifoldcount + jointcount, info);
    const float settled = SETTLED_SPEED * info.m_timeStep * 60 / std::max(bodycount, FEWEST_SHARES);
    SoftenRows();
    RecallJoints();
    BeginTrends();
    for (int round = 1;; ++round)
    {
        // Bullet skips rows in a round whose number is beyond its own count, so each is the first.
        const float change =
            solveSingleIteration(0, bodies, bodycount, manifolds, manifoldcount, joints, jointcount, info, nullptr);
        DropIdleFriction();
        if (round == rounds || change < settled * settled) break;
        if (round + 1 < rounds) FollowTrends();
    }
    ForEachJointRow([](const btSolverConstraint& row, float& last)
                    { last = std::isfinite(float(row.m_appliedImpulse)) ? float(row.m_appliedImpulse) : 0; });
    return 0;
}

int IslandSolver::CountRounds(int pairs, const btContactSolverInfo& info) const
{
    const int affordable = std::clamp(WORLD_WORK / (awakepairs + 1), ROUNDS_IN_A_CROWD, MOST_ROUNDS);
    const float length = std::clamp(info.m_timeStep * 60, 1.f, 3.f); // a long step needs more, and has the time
    return std::max(info.m_numIterations, int(std::min(ISLAND_WORK / (pairs + 1), affordable) * length));
}

/// Makes a joint's `cfm` the speed that gives way to an impulse of 1. As Bullet takes it, a soft row diverges.
void IslandSolver::SoftenRows()
{
    for (int n = 0; n < m_tmpSolverNonContactConstraintPool.size(); ++n)
    {
        btSolverConstraint& row = m_tmpSolverNonContactConstraintPool[n];
        const float share = 1 / (1 + row.m_cfm * row.m_jacDiagABInv);
        row.m_jacDiagABInv *= share;
        row.m_rhs *= share;
        row.m_cfm *= row.m_jacDiagABInv;
    }
}

template<class Visit>
void IslandSolver::ForEachJointRow(Visit visit)
{
    const btTypedConstraint* last = nullptr;
    size_t number = 0;
    for (int n = 0; n < m_tmpSolverNonContactConstraintPool.size(); ++n)
    {
        btSolverConstraint& row = m_tmpSolverNonContactConstraintPool[n];
        auto* const joint = static_cast<btTypedConstraint*>(row.m_originalContactPoint);
        number = std::exchange(last, joint) == joint ? number + 1 : 0;
        JointImpulses& impulses = *static_cast<JointImpulses*>(joint->getUserConstraintPtr());
        if (number < impulses.size()) visit(row, impulses[number]);
    }
}

/// Bullet passes over the friction of a contact that no longer presses. What earlier rounds gave it would stay, and
/// shoot away a light thing that lies between heavy ones.
void IslandSolver::DropIdleFriction()
{
    for (int n = 0; n < m_tmpSolverContactFrictionConstraintPool.size(); ++n)
    {
        btSolverConstraint& row = m_tmpSolverContactFrictionConstraintPool[n];
        if (std::abs(row.m_appliedImpulse) <= SLIGHT_SPEED * row.m_jacDiagABInv) continue;
        if (m_tmpSolverContactConstraintPool[row.m_frictionIndex].m_appliedImpulse > 0) continue;
        ApplyImpulse(row, -row.m_appliedImpulse);
        row.m_appliedImpulse = 0;
    }
}

void IslandSolver::ApplyImpulse(const btSolverConstraint& row, float impulse)
{
    btSolverBody &a = m_tmpSolverBodyPool[row.m_solverBodyIdA], &b = m_tmpSolverBodyPool[row.m_solverBodyIdB];
    a.internalApplyImpulse(row.m_contactNormal1 * a.internalGetInvMass(), row.m_angularComponentA, impulse);
    b.internalApplyImpulse(row.m_contactNormal2 * b.internalGetInvMass(), row.m_angularComponentB, impulse);
}

/// Bullet starts contacts from their last impulses, but joints from nothing.
void IslandSolver::RecallJoints()
{
    ForEachJointRow(
        [&](btSolverConstraint& row, float last)
        {
            const float impulse = std::min(std::max(RECALLED_SHARE * last, row.m_lowerLimit), row.m_upperLimit);
            ApplyImpulse(row, impulse);
            row.m_appliedImpulse = impulse;
        });
}

void IslandSolver::BeginTrends()
{
    lastprogress = 0;
    rowtrends.clear();
    for (btConstraintArray* rows : { &m_tmpSolverNonContactConstraintPool, &m_tmpSolverContactConstraintPool,
                                     &m_tmpSolverContactFrictionConstraintPool })
        for (int n = 0; n < rows->size(); ++n)
            if (btSolverConstraint& row = (*rows)[n]; row.m_jacDiagABInv > 0)
                rowtrends.push_back({ &row, 1 / row.m_jacDiagABInv, { row.m_appliedImpulse, 0 } });

    speedtrends.clear();
    for (int n = 0; n < m_tmpSolverBodyPool.size(); ++n)
        for (const btVector3& speed :
             { m_tmpSolverBodyPool[n].m_deltaLinearVelocity, m_tmpSolverBodyPool[n].m_deltaAngularVelocity })
            speedtrends.push_back({ speed, { 0, 0, 0 } });
}

/// Speeds are sums of impulses, so they follow their own trends to the same place, at far less cost.
void IslandSolver::FollowTrends()
{
    float progress = 0;
    for (const auto& [row, mobility, impulse] : rowtrends)
    {
        const float change = row->m_appliedImpulse - impulse.last;
        progress += change * change * mobility;
    }
    const float share = progress < lastprogress ? progress / lastprogress : 0; // else the trend has misled
    lastprogress = progress;

    for (auto& [row, mobility, impulse] : rowtrends)
        row->m_appliedImpulse = impulse.Follow(row->m_appliedImpulse, share);
    for (int n = 0; n < m_tmpSolverBodyPool.size(); ++n)
    {
        btSolverBody& body = m_tmpSolverBodyPool[n];
        body.m_deltaLinearVelocity = speedtrends[2 * n].Follow(body.m_deltaLinearVelocity, share);
        body.m_deltaAngularVelocity = speedtrends[2 * n + 1].Follow(body.m_deltaAngularVelocity, share);
    }
}

}
