#pragma once

#include "Physics/Simulation/Bullet.h"

#include <algorithm>
#include <array>
#include <vector>

namespace Corvane::Physics
{

using Lanes = float __attribute__((vector_size(16))); ///< x, y, z and 0, which the processor works on at once

inline btVector3 ToBullet(const Lanes& v)
{
    return { v[0], v[1], v[2] };
}

/// Bullet's solver for one island of bodies at a time. It goes on until that island has settled, so a lone crate takes
/// a few rounds and leaves the time to a tall stack, whatever else is awake.
///
/// Plain rounds hand a load down by one body each, and need hundreds for a weight on a light chain. These also carry
/// on along the way that the impulses have been going (nonsmooth conjugate gradients, after Silcowitz-Hansen et al.).
/// What hangs together by joints, as a car does, has its loads and joints solved at once in each round.
///
/// An island gains no energy by being solved: that comes from forces, motors and what somebody moves.
/// For the source files of `Physics` only.
class IslandSolver : public btSequentialImpulseConstraintSolver
{
public:
    using JointImpulses = std::array<float, 6>; ///< of the last step. Each constraint's user pointer leads to its own

    static constexpr int HAS_MOVED = 1;     ///< the second user index of static bodies that somebody moves
    static constexpr int HAS_STIFFNESS = 1; ///< the user type of constraints that close gaps as somebody has told them

    int awakepairs = 0; // and joints, of the whole world

private:
    /// A static body that has a weight for now.
    struct Yielder
    {
        btRigidBody* body;
        btTransform place;
        btVector3 velocity, spin;
        int flags;
    };

    /// A value before the last round, and the way that it has been going.
    template<class Value>
    struct Trend
    {
        Value last, direction;

        /// From where a round has left it, on by a share of the direction.
        Value Follow(const Value& now, float share)
        {
            const Value ahead = direction * share;
            direction = ahead + (now - last);
            return last = now + ahead;
        }
    };

    /// By how much the rounds have changed the speeds of a body.
    struct Speed
    {
        Lanes linear, angular;
    };

    struct SpeedTrend
    {
        Trend<Lanes> linear, angular;
    };

    /// One way in which two bodies push each other, or hold.
    struct Row
    {
        Lanes way;                      // of the first body; the second one goes against it
        std::array<Lanes, 2> arms;      // what their spins add to the speed along the row
        std::array<Lanes, 2> turns;     // what an impulse of 1 adds to their spins
        std::array<float, 2> lightness; // and to their speeds along the way
        std::array<int, 2> bodies;
        float mobility, inertia; // the speed that an impulse of 1 gives, and the other way round
        float goal;              // the speed that is missing before the first round
        float give = 0;          // so much speed an impulse of 1 leaves missing
        float lower = 0, upper = 0;
        float impulse = 0;
    };

    /// What the two rows of a contact's friction have in common.
    struct Grip
    {
        float friction;
        float coupling; // the speed that an impulse of 1 along one gives along the other
        float scale;    // of the inverse of that matrix
    };

    /// What friction has to know of a body.
    struct Side
    {
        /// What an impulse along an arm adds to its spin. The matrix is symmetric.
        Lanes Turn(const Lanes& arm) const { return inertia[0] * arm[0] + inertia[1] * arm[1] + inertia[2] * arm[2]; }

        int id;
        float lightness;
        Lanes linear, angular;        // speed
        std::array<Lanes, 3> inertia; // inverted
    };

    struct RowTrend
    {
        Row* row;
        float mobility; // the speed that an impulse of 1 gives
        Trend<float> impulse;
    };

    /// One of the rows that are solved at once.
    struct Member
    {
        Row* row;
        size_t first; // of the members that it has to do with
        size_t line;  // of the factor, where entry `line + n` is for member n
    };

    btScalar solveGroup(btCollisionObject** bodies, int bodycount, btPersistentManifold** manifolds, int manifoldcount,
                        btTypedConstraint** joints, int jointcount, const btContactSolverInfo& info,
                        btIDebugDraw* drawer, btDispatcher* dispatcher) override;
    btScalar solveGroupCacheFriendlyIterations(btCollisionObject** bodies, int bodycount,
                                               btPersistentManifold** manifolds, int manifoldcount,
                                               btTypedConstraint** joints, int jointcount,
                                               const btContactSolverInfo& info, btIDebugDraw*) override;

    void convertContacts(btPersistentManifold** manifolds, int count, const btContactSolverInfo& info) override;

    static std::vector<Yielder> LendWeight(btPersistentManifold** manifolds, int count, btTypedConstraint** joints,
                                           int jointcount, float seconds);
    int CountRounds(int pairs, const btContactSolverInfo& info) const; ///< at the most
    Side GetSide(const btRigidBody& body, int id) const;
    void AddFriction(const btManifoldPoint& contact, const std::array<Side, 2>& sides,
                     const std::array<Lanes, 2>& arms);
    void TakeRows();
    void ReturnRows();
    void SoftenJoints();
    btScalar GetStartSpeed(const btSolverConstraint& row) const; ///< without any impulses
    btScalar GetGain(const btSolverConstraint& row) const;
    std::vector<btSolverConstraint*> FindGaps();
    void SetApart(const std::vector<btSolverConstraint*>& gaps, const btContactSolverInfo& info);
    double GetWork(bool fromrest) const;
    static bool IsPusher(const btSolverBody& body);
    double GetPushersWork() const;
    void DropSurplus();
    double GetGainedEnergy() const;
    double GetUsualEnergy() const;
    void StopGain(int rounds, int fewrounds, float settled);
    std::vector<float> Hold();
    void Settle(int rounds, int fewrounds, float settled);
    void RecallJoints();
    template<class Visit>
    void ForEachJointRow(Visit visit);
    template<class Visit>
    void ForEachRow(Visit visit)
    {
        for (std::vector<Row>* rows : { &joints, &loads, &frictions }) std::ranges::for_each(*rows, visit);
    }
    float SolveRound();
    void SolveMembers();
    bool UpdateMembers();
    bool FactorMembers();
    static float GetInfluence(const Member& from, const Row& on);
    float SolveFrictions(size_t& next);
    float SolveFriction(size_t row, Vec2 slip);
    void DropIdleFriction(Row& row);
    Vec2 FindSlips(size_t row) const;
    float FindSlip(const Row& row) const;
    float GetSpeed(const Row& row) const;
    void Push(const Row& row, float impulse);
    void SetImpulse(Row& row, float impulse);
    void BeginTrends();
    void FollowTrends();

    std::vector<Speed> speeds;
    std::vector<Row> joints, loads, frictions; // those in pairs, along and across
    std::vector<Grip> grips;
    std::vector<Member> members;
    std::vector<double> steps;  // of their impulses
    std::vector<double> factor; // of their matrix, Cholesky's, with the diagonal inverted; empty when it is out of date
    int factorings = 0;         // in this step
    std::vector<Vec2> slips;    // between two bodies
    std::vector<RowTrend> rowtrends;
    std::vector<SpeedTrend> speedtrends;
    float lastprogress = 0;
    bool mayovershoot = false; // with old impulses. A heavy thing on a light one needs all of these, though
};

}
