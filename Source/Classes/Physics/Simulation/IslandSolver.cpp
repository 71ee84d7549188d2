#include "Physics/Simulation/IslandSolver.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <tuple>
#include <utility>

namespace Corvane::Physics
{

namespace
{

// Work is rounds times pairs and joints.
constexpr int ISLAND_WORK = 16000, WORLD_WORK = 80000;
constexpr int MOST_ROUNDS = 80;
constexpr int ROUNDS_IN_A_CROWD = 24;   // however much is awake; a stack of ten needs them
constexpr int ROUNDS_WITH_MEMBERS = 40; // that are solved at once
constexpr int MOST_FACTORINGS = 4;      // of their matrix in a step
constexpr float SETTLED_SPEED = 0.003f; // that a round may still change, shared by the island's bodies
constexpr int FEWEST_SHARES = 3;
constexpr int LONE_SHARES = 30;     // costs little, and else a crate that is pushed turns by the order of its corners
constexpr float SLIGHT_SPEED = 0.2; // that idle friction may give: without any of it, a heap settles late
constexpr float RECALLED_SHARE = 0.7f;  // of a joint's last impulse. With 0.9 a taut bridge bobs for good
constexpr float SQUEEZED_DEPTH = 0.02f; // of an overlap. Nothing gets there by its weight

btRigidBody& BodyOf(const btCollisionObject* object)
{
    return *btRigidBody::upcast(const_cast<btCollisionObject*>(object));
}

/// Shows in which ways those that yield to nothing push an island.
template<class Visit>
void ForEachPush(btPersistentManifold** manifolds, int count, Visit visit)
{
    for (int n = 0; n < count; ++n)
    {
        const btPersistentManifold& manifold = *manifolds[n];
        const bool byfirst = BodyOf(manifold.getBody0()).getInvMass() == 0;
        if (!byfirst && BodyOf(manifold.getBody1()).getInvMass() > 0) continue;
        for (int k = 0; k < manifold.getNumContacts(); ++k)
            visit(manifold.getContactPoint(k).m_normalWorldOnB * (byfirst ? -1.f : 1.f),
                  manifold.getContactPoint(k).getDistance());
    }
}

/// Whether two of them press on it from opposite sides, and it has got into one.
bool IsSqueezed(btPersistentManifold** manifolds, int count)
{
    constexpr float ALIKE = 0.9f, AGAINST = -0.6f;
    std::vector<btVector3> ways;
    const auto findway = [&](const btVector3& way, float distance)
    {
        const auto isalike = [&](const btVector3& other) { return other.dot(way) > ALIKE; };
        if (distance < -SQUEEZED_DEPTH && std::ranges::none_of(ways, isalike)) ways.push_back(way);
    };
    ForEachPush(manifolds, count, findway);
    if (ways.empty()) return false;

    bool squeezed = false;
    const auto meetway = [&](const btVector3& way, float distance)
    {
        const auto isagainst = [&](const btVector3& other) { return other.dot(way) < AGAINST; };
        squeezed |= distance < 0 && std::ranges::any_of(ways, isagainst);
    };
    ForEachPush(manifolds, count, meetway);
    return squeezed;
}

/// Bullet's order of an island's contacts hangs on all others in the world, so a lone crate would take another way
/// for each thing that lies somewhere else.
void SortManifolds(btPersistentManifold** manifolds, int count)
{
    const auto getnumber = [](const btCollisionObject* body)
    { return body->isStaticOrKinematicObject() ? 0 : body->getBroadphaseHandle()->getUid(); };
    const auto getorder = [&](const btPersistentManifold* manifold)
    { return std::tuple(getnumber(manifold->getBody0()), getnumber(manifold->getBody1()), manifold->m_companionIdA); };
    std::sort(manifolds, manifolds + count,
              [&](const btPersistentManifold* a, const btPersistentManifold* b) { return getorder(a) < getorder(b); });
}

}

btScalar IslandSolver::solveGroup(btCollisionObject** bodies, int bodycount, btPersistentManifold** manifolds,
                                  int manifoldcount, btTypedConstraint** joints, int jointcount,
                                  const btContactSolverInfo& info, btIDebugDraw* drawer, btDispatcher* dispatcher)
{
    SortManifolds(manifolds, manifoldcount);
    const std::vector<Yielder> yielders = LendWeight(manifolds, manifoldcount, joints, jointcount);
    const btScalar result = btSequentialImpulseConstraintSolver::solveGroup(
        bodies, bodycount, manifolds, manifoldcount, joints, jointcount, info, drawer, dispatcher);
    for (const auto& [body, place, velocity, spin, flags] : yielders)
    {
        body->setMassProps(0, { 0, 0, 0 });
        body->updateInertiaTensor();
        body->setCollisionFlags(flags);
        body->setWorldTransform(place);
        body->setLinearVelocity(velocity);
        body->setAngularVelocity(spin);
    }
    return result;
}

/// What is squeezed between two that yield to nothing would be shot away, or pressed through one of them. So doors and
/// lifts yield to walls then. They go on all the same, and it gets into them for a while. A chain that hangs from a
/// fixed place would snap aside, so they push what is tied to one with no more than ten times its weight.
std::vector<IslandSolver::Yielder> IslandSolver::LendWeight(btPersistentManifold** manifolds, int count,
                                                            btTypedConstraint** joints, int jointcount)
{
    constexpr float STRONG_PUSH = 10;
    const auto stays = [](const btRigidBody& body)
    { return body.getInvMass() == 0 && body.getUserIndex2() != HAS_MOVED; };
    const auto isfixed = [&](const btTypedConstraint* joint)
    { return stays(joint->getRigidBodyA()) || stays(joint->getRigidBodyB()); };
    const bool squeezed = IsSqueezed(manifolds, count);
    if (!squeezed && std::none_of(joints, joints + jointcount, isfixed)) return {};
    std::map<btRigidBody*, float> weights; // as much as the heaviest that each touches
    for (int n = 0; n < count; ++n)
    {
        btRigidBody &a = BodyOf(manifolds[n]->getBody0()), &b = BodyOf(manifolds[n]->getBody1());
        for (const auto& [holder, held] : { std::pair(&a, &b), { &b, &a } })
            if (holder->getInvMass() == 0 && held->getInvMass() > 0 && holder->getUserIndex2() == HAS_MOVED)
                weights[holder] = std::max(weights[holder], float(held->getMass()));
    }
    std::vector<Yielder> yielders;
    for (const auto& [body, heaviest] : weights)
    {
        const float weight = heaviest * (squeezed ? 1 : STRONG_PUSH);
        yielders.push_back({ body, body->getWorldTransform(), body->getLinearVelocity(), body->getAngularVelocity(),
                             body->getCollisionFlags() });
        btVector3 center;
        btScalar radius;
        body->getCollisionShape()->getBoundingSphere(center, radius);
        const float inertia = weight * radius * radius / 3;
        body->setMassProps(weight, { inertia, inertia, inertia });
        body->updateInertiaTensor();
    }
    return yielders;
}

btScalar IslandSolver::solveGroupCacheFriendlyIterations(btCollisionObject** bodies, int bodycount,
                                                         btPersistentManifold** manifolds, int manifoldcount,
                                                         btTypedConstraint** joints, int jointcount,
                                                         const btContactSolverInfo& info, btIDebugDraw*)
{
    solveGroupCacheFriendlySplitImpulseIterations(bodies, bodycount, manifolds, manifoldcount, joints, jointcount, info,
                                                  nullptr);
    const int rounds = CountRounds(manifoldcount + jointcount, info);
    const int fewrounds = std::min(rounds, std::max(info.m_numIterations, ROUNDS_WITH_MEMBERS));
    const int shares = bodycount > 1 ? std::max(bodycount, FEWEST_SHARES) : LONE_SHARES;
    const float settled = SETTLED_SPEED * info.m_timeStep * 60 / shares;
    SoftenRows();
    RecallJoints();
    factor.clear();
    factorings = 0;
    BeginTrends();
    for (int round = 1;; ++round)
    {
        const float change = SolveRound();
        if (round >= (factor.empty() ? rounds : fewrounds) || change < settled * settled) break;
        if (round + 1 < rounds) FollowTrends();
    }
    SolveMembers(); // joints hold, and friction gives way to them
    ForEachJointRow([](const btSolverConstraint& row, float& last)
                    { last = std::isfinite(float(row.m_appliedImpulse)) ? float(row.m_appliedImpulse) : 0; });
    return 0;
}

/// Returns the square of the largest change of a speed.
float IslandSolver::SolveRound()
{
    float change = 0;
    const auto solve = [&](btConstraintArray& rows, btSingleConstraintRowSolver solver)
    {
        for (int n = 0; n < rows.size(); ++n)
        {
            btSolverConstraint& row = rows[n];
            const float speed =
                solver(m_tmpSolverBodyPool[row.m_solverBodyIdA], m_tmpSolverBodyPool[row.m_solverBodyIdB], row);
            change = std::max(change, speed * speed);
        }
    };
    solve(m_tmpSolverNonContactConstraintPool, getActiveConstraintRowSolverGeneric());
    solve(m_tmpSolverContactConstraintPool, getActiveConstraintRowSolverLowerLimit());
    SolveMembers();
    btConstraintArray& frictions = m_tmpSolverContactFrictionConstraintPool;
    if (m_tmpSolverNonContactConstraintPool.size() > 0)
        for (int n = 0; n < frictions.size();) change = std::max(change, SolveFrictions(n));
    else // in pairs, those of a pile would need more rounds
        for (int n = 0; n < frictions.size(); n += 2)
            change = std::max(change, SolveFriction(frictions[n], frictions[n + 1]));
    return change;
}

/// A car can bear on its four wheels in many ways, and row by row each step would end with another one. Then the left
/// wheels grip better than the right ones, and the car leaves its way. So what is within its limits is solved at once.
void IslandSolver::SolveMembers()
{
    if (!UpdateMembers()) return;
    steps.resize(members.size());
    for (size_t n = 0; n < members.size(); ++n)
    {
        const Member& member = members[n];
        const double* const line = factor.data() + member.line;
        double speed = FindImpulse(*member.row) / member.row->m_jacDiagABInv;
        for (size_t k = member.first; k < n; ++k) speed -= line[k] * steps[k];
        steps[n] = speed * line[n];
    }
    double share = 1; // that keeps all within their limits
    for (size_t n = members.size(); n-- > 0;)
    {
        const Member& member = members[n];
        const double* const line = factor.data() + member.line;
        const double step = steps[n] *= line[n];
        for (size_t k = member.first; k < n; ++k) steps[k] -= line[k] * step;
        const btSolverConstraint& row = *member.row;
        const double room = (step > 0 ? row.m_upperLimit : row.m_lowerLimit) - row.m_appliedImpulse;
        if (std::abs(step) > std::abs(room)) share = std::min(share, room / step);
    }
    for (size_t n = 0; n < members.size(); ++n)
        SetImpulse(*members[n].row, static_cast<float>(members[n].row->m_appliedImpulse + share * steps[n]));
}

/// Returns whether there are any, with their factor. These are the joints and loads of a small island with joints.
bool IslandSolver::UpdateMembers()
{
    constexpr int MOST_ROWS = 500;
    btConstraintArray &joints = m_tmpSolverNonContactConstraintPool, &loads = m_tmpSolverContactConstraintPool;
    if (joints.size() == 0 || joints.size() + loads.size() > MOST_ROWS) return false;
    size_t count = 0;
    bool changed = false;
    const auto add = [&](btSolverConstraint& row)
    {
        const bool free = row.m_appliedImpulse > row.m_lowerLimit && row.m_appliedImpulse < row.m_upperLimit;
        if (!free || !(row.m_jacDiagABInv > 0)) return;
        if (count == members.size()) members.emplace_back();
        changed |= std::exchange(members[count++].row, &row) != &row;
    };
    for (int n = 0; n < joints.size(); ++n) add(joints[n]);
    for (int n = 0; n < loads.size(); ++n) add(loads[n]);
    changed |= count < members.size();
    members.resize(count);
    if (!changed && !factor.empty()) return true;
    factor.clear();
    if (changed && factorings > 0) return false; // until it is clear who stays
    return factorings++ < MOST_FACTORINGS && FactorMembers();
}

/// Returns whether it is done: not where too many have to do with each other.
bool IslandSolver::FactorMembers()
{
    constexpr double GIVE = 1e-3; // of its mobility, by which each row gives way, as several may hold the same
    constexpr size_t MOST_ENTRIES = 6000;
    for (size_t n = 0; n < members.size(); ++n)
    {
        Member& member = members[n];
        const btSolverConstraint& row = *member.row;
        member.effect = { row.m_contactNormal1 * m_tmpSolverBodyPool[row.m_solverBodyIdA].internalGetInvMass(),
                          row.m_angularComponentA,
                          row.m_contactNormal2 * m_tmpSolverBodyPool[row.m_solverBodyIdB].internalGetInvMass(),
                          row.m_angularComponentB };
        member.first = 0;
        while (member.first < n && GetInfluence(members[member.first], row) == 0) ++member.first;
        member.line = factor.size() - member.first;
        if (member.line + n >= MOST_ENTRIES) return factor.clear(), factorings = MOST_FACTORINGS, false;
        for (size_t k = member.first; k <= n; ++k)
        {
            const Member& other = members[k];
            double value = GetInfluence(other, row) + (k < n ? 0 : (row.m_cfm + GIVE) / row.m_jacDiagABInv);
            const double *const line = factor.data() + member.line, *const otherline = factor.data() + other.line;
            for (size_t c = std::max(member.first, other.first); c < k; ++c) value -= line[c] * otherline[c];
            factor.push_back(k < n ? value * otherline[k] : 1 / std::sqrt(value));
        }
    }
    return !members.empty();
}

/// The speed along a row that an impulse of 1 on a member gives.
float IslandSolver::GetInfluence(const Member& from, const btSolverConstraint& on)
{
    const int ids[] = { from.row->m_solverBodyIdA, from.row->m_solverBodyIdB };
    float speed = 0;
    for (int side = 0; side < 2; ++side)
    {
        const btVector3 &linear = from.effect[2 * side], &angular = from.effect[2 * side + 1];
        if (ids[side] == on.m_solverBodyIdA)
            speed += on.m_contactNormal1.dot(linear) + on.m_relpos1CrossNormal.dot(angular);
        if (ids[side] == on.m_solverBodyIdB)
            speed += on.m_contactNormal2.dot(linear) + on.m_relpos2CrossNormal.dot(angular);
    }
    return speed;
}

/// Solves those between two bodies, and steps over them. None comes first: if one end of a broad wheel took all the
/// grip, it would steer.
float IslandSolver::SolveFrictions(int& next)
{
    btConstraintArray& frictions = m_tmpSolverContactFrictionConstraintPool;
    const int first = next;
    slips.clear();
    for (; next < frictions.size(); next += 2)
    {
        const btSolverConstraint &along = frictions[next], &across = frictions[next + 1];
        if (along.m_solverBodyIdA != frictions[first].m_solverBodyIdA) break;
        if (along.m_solverBodyIdB != frictions[first].m_solverBodyIdB) break;
        slips.emplace_back(FindImpulse(along) / along.m_jacDiagABInv, FindImpulse(across) / across.m_jacDiagABInv);
    }
    float change = 0;
    for (int n = first; n < next; n += 2)
    {
        const Vec2 part = slips[(n - first) / 2] / slips.size();
        change = std::max(change, SolveFriction(frictions[n], frictions[n + 1], &part));
    }
    return change;
}

/// Bullet limits friction along each of its two axes by itself. So it would pull aside what slips between them, and
/// what gives way more easily along one, as a wheel does. `part` is how much of the slip this one answers.
float IslandSolver::SolveFriction(btSolverConstraint& along, btSolverConstraint& across, const Vec2* part)
{
    constexpr float MOST_RESISTANCE = 1e6f; // for the mobility; more changes nothing
    const float limit = along.m_friction * m_tmpSolverContactConstraintPool[along.m_frictionIndex].m_appliedImpulse;
    if (!(limit > 0))
    {
        DropIdleFriction(along);
        DropIdleFriction(across);
        return 0;
    }
    const float a = along.m_appliedImpulse, b = across.m_appliedImpulse;
    const float mobility = 1 / along.m_jacDiagABInv, acrossmobility = 1 / across.m_jacDiagABInv;
    const float coupling = along.m_relpos1CrossNormal.dot(across.m_angularComponentA) +
                           along.m_relpos2CrossNormal.dot(across.m_angularComponentB);
    const Vec2 slip = part ? *part : Vec2(FindImpulse(along) * mobility, FindImpulse(across) * acrossmobility);
    const Vec2 start = slip + Vec2(mobility * a + coupling * b, coupling * a + acrossmobility * b); // without friction
    const auto solve = [&](float resistance)
    {
        const float p = mobility + resistance, q = acrossmobility + resistance;
        return Vec2(q * start.x - coupling * start.y, p * start.y - coupling * start.x) / (p * q - coupling * coupling);
    };
    Vec2 impulse = solve(0);
    if (impulse.Length() > limit) // then it points against what slip remains
    {
        const float most = MOST_RESISTANCE * (mobility + acrossmobility);
        impulse = solve(std::min(slip.Length() / limit, most));
        impulse = impulse * (limit / impulse.Length());
    }
    return std::max(SetImpulse(along, impulse.x), SetImpulse(across, impulse.y));
}

/// Returns the square of the speed that changes.
float IslandSolver::SetImpulse(btSolverConstraint& row, float impulse)
{
    const float step = impulse - row.m_appliedImpulse;
    if (step == 0) return 0;
    ApplyImpulse(row, step);
    row.m_appliedImpulse = impulse;
    const float speed = step / row.m_jacDiagABInv;
    return speed * speed;
}

/// What would end the motion along a row.
float IslandSolver::FindImpulse(const btSolverConstraint& row)
{
    const btSolverBody &a = m_tmpSolverBodyPool[row.m_solverBodyIdA], &b = m_tmpSolverBodyPool[row.m_solverBodyIdB];
    const float speed = row.m_contactNormal1.dot(a.getDeltaLinearVelocity()) +
                        row.m_relpos1CrossNormal.dot(a.getDeltaAngularVelocity()) +
                        row.m_contactNormal2.dot(b.getDeltaLinearVelocity()) +
                        row.m_relpos2CrossNormal.dot(b.getDeltaAngularVelocity());
    return row.m_rhs - row.m_appliedImpulse * row.m_cfm - speed * row.m_jacDiagABInv;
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

/// What earlier rounds gave to a contact that no longer presses would shoot away a light thing between heavy ones.
void IslandSolver::DropIdleFriction(btSolverConstraint& row)
{
    const float slip = std::abs(row.m_rhs), impulse = std::abs(row.m_appliedImpulse);
    if (std::max(slip, impulse) > SLIGHT_SPEED * row.m_jacDiagABInv) SetImpulse(row, 0);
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
