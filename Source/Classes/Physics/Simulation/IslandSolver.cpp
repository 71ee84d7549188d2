#include "Physics/Simulation/IslandSolver.h"

#include <algorithm>
#include <cfloat>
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

using Lane = int __attribute__((vector_size(16)));

Lanes ToLanes(const btVector3& v)
{
    return Lanes{ float(v.x()), float(v.y()), float(v.z()), 0 };
}

Lanes Cross(const Lanes& a, const Lanes& b)
{
    constexpr Lane NEXT{ 1, 2, 0, 3 }, LAST{ 2, 0, 1, 3 };
    return __builtin_shuffle(a, NEXT) * __builtin_shuffle(b, LAST) -
           __builtin_shuffle(a, LAST) * __builtin_shuffle(b, NEXT);
}

float Sum(const Lanes& v)
{
    const Lanes halves = v + __builtin_shuffle(v, Lane{ 2, 3, 0, 1 });
    return halves[0] + halves[1];
}

btRigidBody& BodyOf(const btCollisionObject* object)
{
    return *btRigidBody::upcast(const_cast<btCollisionObject*>(object));
}

/// How one that yields to nothing pushes an island.
struct Push
{
    btVector3 way;
    btScalar gap; // at the end of the step, if what it pushes stays
};

std::vector<Push> FindPushes(btPersistentManifold** manifolds, int count, float seconds)
{
    constexpr float TOUCH_GAP = 0.005f;
    std::vector<Push> pushes;
    for (int n = 0; n < count; ++n)
    {
        const btPersistentManifold& manifold = *manifolds[n];
        const btRigidBody &a = BodyOf(manifold.getBody0()), &b = BodyOf(manifold.getBody1());
        if (a.getInvMass() > 0 && b.getInvMass() > 0) continue;
        const btRigidBody& pusher = a.getInvMass() > 0 ? b : a;
        for (int k = 0; k < manifold.getNumContacts(); ++k)
        {
            const btManifoldPoint& contact = manifold.getContactPoint(k);
            if (contact.getDistance() > TOUCH_GAP) continue;
            const btVector3 arm = contact.getPositionWorldOnB() - pusher.getCenterOfMassPosition();
            const btVector3 way = contact.m_normalWorldOnB * (&pusher == &a ? -1.f : 1.f);
            const btScalar speed = pusher.getVelocityInLocalPoint(arm).dot(way);
            pushes.push_back({ way, contact.getDistance() - speed * seconds });
        }
    }
    return pushes;
}

/// Whether two of them press on it from opposite sides, and get into it.
bool IsSqueezed(btPersistentManifold** manifolds, int count, float seconds)
{
    constexpr float ALIKE = 0.9f, AGAINST = -0.6f;
    const std::vector<Push> pushes = FindPushes(manifolds, count, seconds);
    std::vector<Push> hardest; // of those that push the same way
    for (const Push& push : pushes)
    {
        const auto found = std::ranges::find_if(hardest, [&](const Push& p) { return p.way.dot(push.way) > ALIKE; });
        if (found == hardest.end())
            hardest.push_back(push);
        else
            found->gap = std::min(found->gap, push.gap);
    }
    const auto meets = [&](const Push& a)
    {
        return std::ranges::any_of(hardest, [&](const Push& b)
                                   { return a.way.dot(b.way) < AGAINST && a.gap + b.gap < -SQUEEZED_DEPTH; });
    };
    return std::ranges::any_of(hardest, meets);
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
    const std::vector<Yielder> yielders = LendWeight(manifolds, manifoldcount, joints, jointcount, info.m_timeStep);
    const auto ispushed = [](const btPersistentManifold* manifold)
    {
        return BodyOf(manifold->getBody0()).getUserIndex2() == HAS_MOVED ||
               BodyOf(manifold->getBody1()).getUserIndex2() == HAS_MOVED;
    };
    mayovershoot = jointcount > 0 || std::any_of(manifolds, manifolds + manifoldcount, ispushed);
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
                                                            btTypedConstraint** joints, int jointcount, float seconds)
{
    constexpr float STRONG_PUSH = 10;
    const auto stays = [](const btRigidBody& body)
    { return body.getInvMass() == 0 && body.getUserIndex2() != HAS_MOVED; };
    const auto isfixed = [&](const btTypedConstraint* joint)
    { return stays(joint->getRigidBodyA()) || stays(joint->getRigidBodyB()); };
    const bool squeezed = IsSqueezed(manifolds, count, seconds);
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
    std::vector<btSolverConstraint*> gaps;
    if (jointcount > 0)
        gaps = FindGaps();
    else
        solveGroupCacheFriendlySplitImpulseIterations(bodies, bodycount, manifolds, manifoldcount, joints, jointcount,
                                                      info, nullptr);
    const int rounds = CountRounds(manifoldcount + jointcount, info);
    const int fewrounds = std::min(rounds, std::max(info.m_numIterations, ROUNDS_WITH_MEMBERS));
    const int shares = bodycount > 1 ? std::max(bodycount, FEWEST_SHARES) : LONE_SHARES;
    const float settled = SETTLED_SPEED * info.m_timeStep * 60 / shares;
    TakeRows();
    SoftenJoints();
    RecallJoints();
    Settle(rounds, fewrounds, settled);
    StopGain(rounds, fewrounds, settled);
    SetApart(gaps, info);
    ForEachJointRow([](const Row& row, float& last) { last = std::isfinite(row.impulse) ? row.impulse : 0; });
    ReturnRows();
    return 0;
}

/// Until no round changes a speed by more than that any longer.
void IslandSolver::Settle(int rounds, int fewrounds, float settled)
{
    factor.clear();
    factorings = 0;
    if (mayovershoot) DropSurplus();
    BeginTrends();
    float change = SolveRound();
    for (int round = 1; round < (factor.empty() ? rounds : fewrounds) && change >= settled * settled; ++round)
    {
        if (round + 1 < rounds) FollowTrends();
        change = SolveRound();
    }
    SolveMembers(); // joints hold, and friction gives way to them
    if (mayovershoot && change >= settled * settled) DropSurplus();
}

/// Bullet's rows are exact enough for places, and take long to fill in. No speed needs that, and most rows are
/// friction.
void IslandSolver::convertContacts(btPersistentManifold** manifolds, int count, const btContactSolverInfo& info)
{
    frictions.clear();
    grips.clear();
    for (int n = 0; n < count; ++n)
    {
        btPersistentManifold& manifold = *manifolds[n];
        btRigidBody &first = BodyOf(manifold.getBody0()), &second = BodyOf(manifold.getBody1());
        const std::array<int, 2> ids{ getOrInitSolverBody(first, info.m_timeStep),
                                      getOrInitSolverBody(second, info.m_timeStep) };
        if (first.getInvMass() == 0 && second.getInvMass() == 0) continue;
        const std::array sides{ GetSide(first, ids[0]), GetSide(second, ids[1]) };
        for (int k = 0; k < manifold.getNumContacts(); ++k)
        {
            btManifoldPoint& contact = manifold.getContactPoint(k);
            if (contact.getDistance() > manifold.getContactProcessingThreshold()) continue;
            const btVector3 arm = contact.m_positionWorldOnA - first.getWorldTransform().getOrigin();
            const btVector3 secondarm = contact.m_positionWorldOnB - second.getWorldTransform().getOrigin();
            btSolverConstraint& load = m_tmpSolverContactConstraintPool.expandNonInitializing();
            load.m_solverBodyIdA = ids[0];
            load.m_solverBodyIdB = ids[1];
            load.m_originalContactPoint = &contact;
            btScalar relaxation;
            setupContactConstraint(load, ids[0], ids[1], contact, info, relaxation, arm, secondarm);
            AddFriction(contact, sides, { ToLanes(arm), ToLanes(secondarm) });
        }
    }
}

IslandSolver::Side IslandSolver::GetSide(const btRigidBody& body, int id) const
{
    const btSolverBody& own = m_tmpSolverBodyPool[id];
    const btMatrix3x3& inertia = body.getInvInertiaTensorWorld();
    return { id,
             float(own.m_invMass.x()),
             ToLanes(own.m_linearVelocity + own.m_externalForceImpulse),
             ToLanes(own.m_angularVelocity),
             { ToLanes(inertia[0]), ToLanes(inertia[1]), ToLanes(inertia[2]) } };
}

void IslandSolver::AddFriction(const btManifoldPoint& contact, const std::array<Side, 2>& sides,
                               const std::array<Lanes, 2>& arms)
{
    const auto& [first, second] = sides;
    const auto add = [&](const btVector3& direction)
    {
        const Lanes way = ToLanes(direction), arm = Cross(arms[0], way), secondarm = Cross(way, arms[1]);
        const Lanes turn = first.Turn(arm), secondturn = second.Turn(secondarm);
        const float mobility = first.lightness + second.lightness + Sum(arm * turn + secondarm * secondturn);
        const float slip = Sum(way * (first.linear - second.linear) + arm * first.angular + secondarm * second.angular);
        frictions.push_back({ way,
                              { arm, secondarm },
                              { turn, secondturn },
                              { first.lightness, second.lightness },
                              { first.id, second.id },
                              mobility,
                              1 / mobility,
                              -slip });
    };
    add(contact.m_lateralFrictionDir1);
    add(contact.m_lateralFrictionDir2);
    const Row &along = frictions.end()[-2], &across = frictions.back();
    const float coupling = Sum(along.arms[0] * across.turns[0] + along.arms[1] * across.turns[1]);
    grips.push_back(
        { float(contact.m_combinedFriction), coupling, 1 / (along.mobility * across.mobility - coupling * coupling) });
}

void IslandSolver::TakeRows()
{
    speeds.clear();
    for (int n = 0; n < m_tmpSolverBodyPool.size(); ++n)
    {
        const btSolverBody& body = m_tmpSolverBodyPool[n];
        speeds.push_back({ ToLanes(body.m_deltaLinearVelocity), ToLanes(body.m_deltaAngularVelocity) });
    }
    const auto take = [&](const btConstraintArray& from, std::vector<Row>& rows)
    {
        rows.clear();
        for (int n = 0; n < from.size(); ++n)
        {
            const btSolverConstraint& row = from[n];
            const int a = row.m_solverBodyIdA, b = row.m_solverBodyIdB;
            const btScalar mobility = row.m_jacDiagABInv > 0 ? 1 / row.m_jacDiagABInv : 0;
            const bool isfixed = row.m_contactNormal1.isZero(); // Bullet gives the ground no way of its own
            rows.push_back(
                { ToLanes(isfixed ? -row.m_contactNormal2 : row.m_contactNormal1),
                  { ToLanes(row.m_relpos1CrossNormal), ToLanes(row.m_relpos2CrossNormal) },
                  { ToLanes(row.m_angularComponentA), ToLanes(row.m_angularComponentB) },
                  { float(m_tmpSolverBodyPool[a].m_invMass.x()), float(m_tmpSolverBodyPool[b].m_invMass.x()) },
                  { a, b },
                  float(mobility),
                  float(row.m_jacDiagABInv),
                  float(row.m_rhs * mobility),
                  float(row.m_cfm * mobility),
                  float(std::max<btScalar>(row.m_lowerLimit, -FLT_MAX)),
                  float(std::min<btScalar>(row.m_upperLimit, FLT_MAX)),
                  float(row.m_appliedImpulse) });
        }
    };
    take(m_tmpSolverNonContactConstraintPool, joints);
    take(m_tmpSolverContactConstraintPool, loads);
}

void IslandSolver::ReturnRows()
{
    for (int n = 0; n < m_tmpSolverBodyPool.size(); ++n)
    {
        m_tmpSolverBodyPool[n].m_deltaLinearVelocity = ToBullet(speeds[n].linear);
        m_tmpSolverBodyPool[n].m_deltaAngularVelocity = ToBullet(speeds[n].angular);
    }
    for (size_t n = 0; n < joints.size(); ++n)
        m_tmpSolverNonContactConstraintPool[n].m_appliedImpulse = joints[n].impulse;
    for (size_t n = 0; n < loads.size(); ++n)
    {
        void* const contact = m_tmpSolverContactConstraintPool[n].m_originalContactPoint;
        static_cast<btManifoldPoint*>(contact)->m_appliedImpulse = loads[n].impulse;
    }
    m_tmpSolverContactConstraintPool.resizeNoInitialize(0); // Bullet would look for its own rows of friction
}

/// What the rounds have added to the speed along a row.
inline float IslandSolver::GetSpeed(const Row& row) const
{
    const Speed &a = speeds[row.bodies[0]], &b = speeds[row.bodies[1]];
    return Sum(row.way * (a.linear - b.linear) + (row.arms[0] * a.angular + row.arms[1] * b.angular));
}

/// The speed that is still missing.
inline float IslandSolver::FindSlip(const Row& row) const
{
    return row.goal - row.impulse * row.give - GetSpeed(row);
}

/// The same of a row of friction and the next one.
inline Vec2 IslandSolver::FindSlips(size_t row) const
{
    return { FindSlip(frictions[row]), FindSlip(frictions[row + 1]) };
}

inline void IslandSolver::Push(const Row& row, float impulse)
{
    Speed &a = speeds[row.bodies[0]], &b = speeds[row.bodies[1]];
    a.linear += row.way * row.lightness[0] * impulse;
    b.linear -= row.way * row.lightness[1] * impulse;
    a.angular += row.turns[0] * impulse;
    b.angular += row.turns[1] * impulse;
}

inline void IslandSolver::SetImpulse(Row& row, float impulse)
{
    Push(row, impulse - row.impulse);
    row.impulse = impulse;
}

/// Returns the square of the largest change of a speed.
float IslandSolver::SolveRound()
{
    float change = 0;
    const auto solve = [&](Row& row)
    {
        // Each row waits for the speeds that the last one has left, so what can be worked out before comes first.
        const float wanted = (row.goal - row.impulse * row.give) * row.inertia;
        const float least = row.lower - row.impulse, most = row.upper - row.impulse;
        const float step = std::min(std::max(wanted - GetSpeed(row) * row.inertia, least), most);
        Push(row, step);
        row.impulse = step == least ? row.lower : step == most ? row.upper : row.impulse + step;
        change = std::max(change, step * step * (row.mobility * row.mobility));
    };
    std::ranges::for_each(joints, solve);
    std::ranges::for_each(loads, solve);
    SolveMembers();
    if (!joints.empty())
        for (size_t n = 0; n < frictions.size();) change = std::max(change, SolveFrictions(n));
    else // in pairs, those of a pile would need more rounds
        for (size_t n = 0; n < frictions.size(); n += 2) change = std::max(change, SolveFriction(n, FindSlips(n)));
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
        double speed = FindSlip(*member.row);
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
        const Row& row = *member.row;
        const double room = (step > 0 ? row.upper : row.lower) - row.impulse;
        if (std::abs(step) > std::abs(room)) share = std::min(share, room / step);
    }
    for (size_t n = 0; n < members.size(); ++n)
        SetImpulse(*members[n].row, static_cast<float>(members[n].row->impulse + share * steps[n]));
}

/// Returns whether there are any, with their factor. These are the joints and loads of a small island with joints.
bool IslandSolver::UpdateMembers()
{
    constexpr int MOST_ROWS = 500;
    if (joints.empty() || joints.size() + loads.size() > MOST_ROWS) return false;
    size_t count = 0;
    bool changed = false;
    const auto add = [&](Row& row)
    {
        if (!(row.impulse > row.lower && row.impulse < row.upper) || !(row.inertia > 0)) return;
        if (count == members.size()) members.emplace_back();
        changed |= std::exchange(members[count++].row, &row) != &row;
    };
    std::ranges::for_each(joints, add);
    std::ranges::for_each(loads, add);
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
        const Row& row = *member.row;
        member.first = 0;
        while (member.first < n && GetInfluence(members[member.first], row) == 0) ++member.first;
        member.line = factor.size() - member.first;
        if (member.line + n >= MOST_ENTRIES) return factor.clear(), factorings = MOST_FACTORINGS, false;
        for (size_t k = member.first; k <= n; ++k)
        {
            const Member& other = members[k];
            double value = GetInfluence(other, row) + (k < n ? 0 : row.give + GIVE * row.mobility);
            const double *const line = factor.data() + member.line, *const otherline = factor.data() + other.line;
            for (size_t c = std::max(member.first, other.first); c < k; ++c) value -= line[c] * otherline[c];
            factor.push_back(k < n ? value * otherline[k] : 1 / std::sqrt(value));
        }
    }
    return !members.empty();
}

/// The speed along a row that an impulse of 1 on a member gives.
float IslandSolver::GetInfluence(const Member& from, const Row& on)
{
    const Row& row = *from.row;
    float speed = 0;
    for (int n = 0; n < 2; ++n)
        for (int k = 0; k < 2; ++k)
            if (row.bodies[n] == on.bodies[k])
                speed +=
                    Sum(on.way * row.way * (n == k ? row.lightness[n] : -row.lightness[n]) + on.arms[k] * row.turns[n]);
    return speed;
}

/// Solves those between two bodies, and steps over them. None comes first: if one end of a broad wheel took all the
/// grip, it would steer.
float IslandSolver::SolveFrictions(size_t& next)
{
    const size_t first = next;
    slips.clear();
    for (; next < frictions.size() && frictions[next].bodies == frictions[first].bodies; next += 2)
        slips.push_back(FindSlips(next));
    float change = 0;
    for (size_t n = 0; n < slips.size(); ++n)
        change = std::max(change, SolveFriction(first + 2 * n, slips[n] / slips.size()));
    return change;
}

/// Bullet limits friction along each of its two axes by itself. So it would pull aside what slips between them, and
/// what gives way more easily along one, as a wheel does. `slip` is what this one answers.
float IslandSolver::SolveFriction(size_t row, Vec2 slip)
{
    constexpr float MOST_RESISTANCE = 1e6f; // for the mobility; more changes nothing
    Row &along = frictions[row], &across = frictions[row + 1];
    const auto& [friction, coupling, scale] = grips[row / 2];
    const float limit = friction * loads[row / 2].impulse, p = along.mobility, q = across.mobility;
    if (!(limit > 0))
    {
        DropIdleFriction(along);
        DropIdleFriction(across);
        return 0;
    }
    const Vec2 last(along.impulse, across.impulse);
    Vec2 step = Vec2(q * scale * slip.x - coupling * scale * slip.y, p * scale * slip.y - coupling * scale * slip.x);
    if ((last + step).Dot(last + step) > limit * limit) // then it points against what slip remains
    {
        const float resistance = std::min(slip.Length() / limit, MOST_RESISTANCE * (p + q));
        const Vec2 start = slip + Vec2(p * last.x + coupling * last.y, coupling * last.x + q * last.y); // without it
        const Vec2 way((q + resistance) * start.x - coupling * start.y,
                       (p + resistance) * start.y - coupling * start.x);
        step = way * (limit / way.Length()) - last;
    }
    along.impulse += step.x;
    across.impulse += step.y;
    Speed &a = speeds[along.bodies[0]], &b = speeds[along.bodies[1]];
    const Lanes push = along.way * step.x + across.way * step.y;
    a.linear += push * along.lightness[0];
    b.linear -= push * along.lightness[1];
    a.angular += along.turns[0] * step.x + across.turns[0] * step.y;
    b.angular += along.turns[1] * step.x + across.turns[1] * step.y;
    const Vec2 change = step * Vec2(p, q);
    return std::max(change.x * change.x, change.y * change.y);
}

int IslandSolver::CountRounds(int pairs, const btContactSolverInfo& info) const
{
    const int affordable = std::clamp(WORLD_WORK / (awakepairs + 1), ROUNDS_IN_A_CROWD, MOST_ROUNDS);
    const float length = std::clamp<btScalar>(info.m_timeStep * 60, 1, 3); // a long step needs more, and has the time
    return std::max(info.m_numIterations, int(std::min(ISLAND_WORK / (pairs + 1), affordable) * length));
}

/// As Bullet takes a joint's give, a soft row diverges.
///
/// What is moved yields to nothing, and would fling about the links of a straight chain that a post holds. So its
/// joints give way, and pull no harder than if it had ten times the weight of the island.
void IslandSolver::SoftenJoints()
{
    constexpr float STRONG_PULL = 10;
    float weight = 0;
    for (int n = 0; n < m_tmpSolverBodyPool.size(); ++n)
        if (const btRigidBody* const body = m_tmpSolverBodyPool[n].m_originalBody) weight += body->getMass();
    for (Row& row : joints)
    {
        row.give *= row.inertia;
        for (int k = 0; k < 2; ++k)
        {
            const float lightness = row.lightness[1 - k]; // of what is pulled
            if (!IsPusher(m_tmpSolverBodyPool[row.bodies[k]]) || lightness == 0) continue;
            const bool turns = Sum(row.way * row.way) == 0;
            row.give += (turns ? row.mobility / lightness : 1) / (STRONG_PULL * weight);
        }
        row.mobility += row.give;
        row.inertia /= 1 + row.give * row.inertia;
    }
}

template<class Visit>
void IslandSolver::ForEachJointRow(Visit visit)
{
    const btTypedConstraint* last = nullptr;
    size_t number = 0;
    for (int n = 0; n < m_tmpSolverNonContactConstraintPool.size(); ++n)
    {
        auto* const joint =
            static_cast<btTypedConstraint*>(m_tmpSolverNonContactConstraintPool[n].m_originalContactPoint);
        number = std::exchange(last, joint) == joint ? number + 1 : 0;
        JointImpulses& impulses = *static_cast<JointImpulses*>(joint->getUserConstraintPtr());
        if (number < impulses.size()) visit(joints[n], impulses[number]);
    }
}

/// What earlier rounds gave to a contact that no longer presses would shoot away a light thing between heavy ones.
void IslandSolver::DropIdleFriction(Row& row)
{
    if (std::max(std::abs(row.goal), std::abs(row.impulse) * row.mobility) > SLIGHT_SPEED) SetImpulse(row, 0);
}

/// Bullet starts contacts from their last impulses, but joints from nothing.
void IslandSolver::RecallJoints()
{
    ForEachJointRow([&](Row& row, float last)
                    { SetImpulse(row, std::min(std::max(RECALLED_SHARE * last, row.lower), row.upper)); });
}

void IslandSolver::BeginTrends()
{
    lastprogress = 0;
    rowtrends.clear();
    for (std::vector<Row>* rows : { &joints, &loads, &frictions })
        for (Row& row : *rows)
            if (row.inertia > 0) rowtrends.push_back({ &row, row.mobility, { row.impulse, 0 } });

    speedtrends.clear();
    for (const auto& [linear, angular] : speeds)
        speedtrends.push_back({ Trend<Lanes>{ linear, Lanes{} }, Trend<Lanes>{ angular, Lanes{} } });
}

/// Speeds are sums of impulses, so they follow their own trends to the same place, at far less cost.
void IslandSolver::FollowTrends()
{
    float progress = 0;
    for (const auto& [row, mobility, impulse] : rowtrends)
    {
        const float change = row->impulse - impulse.last;
        progress += change * change * mobility;
    }
    const float share = progress < lastprogress ? progress / lastprogress : 0; // else the trend has misled
    lastprogress = progress;

    for (auto& [row, mobility, impulse] : rowtrends) row->impulse = impulse.Follow(row->impulse, share);
    for (size_t n = 0; n < speeds.size(); ++n)
    {
        speeds[n].linear = speedtrends[n].linear.Follow(speeds[n].linear, share);
        speeds[n].angular = speedtrends[n].angular.Follow(speeds[n].angular, share);
    }
}

}
