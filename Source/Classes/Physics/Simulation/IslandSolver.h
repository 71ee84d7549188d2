#pragma once

#include "Physics/Simulation/Bullet.h"

#include <array>
#include <vector>

namespace Corvane::Physics
{

/// Bullet's solver for one island of bodies at a time. It goes on until that island has settled, so a lone crate takes
/// a few rounds and leaves the time to a tall stack, whatever else is awake.
///
/// Plain rounds hand a load down by one body each, and need hundreds for a weight on a light chain. These also carry
/// on along the way that the impulses have been going (nonsmooth conjugate gradients, after Silcowitz-Hansen et al.).
/// What hangs together by joints, as a car does, has its loads and joints solved at once in each round.
/// For the source files of `Physics` only.
class IslandSolver : public btSequentialImpulseConstraintSolver
{
public:
    using JointImpulses = std::array<float, 6>; ///< of the last step. Each constraint's user pointer leads to its own

    static constexpr int HAS_MOVED = 1; ///< the second user index of static bodies that somebody moves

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

    struct RowTrend
    {
        btSolverConstraint* row;
        float mobility; // the speed that an impulse of 1 gives
        Trend<float> impulse;
    };

    /// One of the rows that are solved at once.
    struct Member
    {
        btSolverConstraint* row;
        std::array<btVector3, 4> effect; // of an impulse of 1 on the speeds of both bodies, linear and angular
        size_t first;                    // of the members that it has to do with
        size_t line;                     // of the factor, where entry `line + n` is for member n
    };

    btScalar solveGroup(btCollisionObject** bodies, int bodycount, btPersistentManifold** manifolds, int manifoldcount,
                        btTypedConstraint** joints, int jointcount, const btContactSolverInfo& info,
                        btIDebugDraw* drawer, btDispatcher* dispatcher) override;
    btScalar solveGroupCacheFriendlyIterations(btCollisionObject** bodies, int bodycount,
                                               btPersistentManifold** manifolds, int manifoldcount,
                                               btTypedConstraint** joints, int jointcount,
                                               const btContactSolverInfo& info, btIDebugDraw*) override;

    static std::vector<Yielder> LendWeight(btPersistentManifold** manifolds, int count, btTypedConstraint** joints,
                                           int jointcount);
    float SolveRound();
    void SolveMembers();
    bool UpdateMembers();
    bool FactorMembers();
    static float GetInfluence(const Member& from, const btSolverConstraint& on);
    float SolveFrictions(int& next);
    float SolveFriction(btSolverConstraint& along, btSolverConstraint& across, const Vec2* part = nullptr);
    float FindImpulse(const btSolverConstraint& row);
    float SetImpulse(btSolverConstraint& row, float impulse);
    int CountRounds(int pairs, const btContactSolverInfo& info) const; ///< at the most
    void SoftenRows();
    void DropIdleFriction(btSolverConstraint& row);
    void ApplyImpulse(const btSolverConstraint& row, float impulse);
    void RecallJoints();
    template<class Visit>
    void ForEachJointRow(Visit visit);
    void BeginTrends();
    void FollowTrends();

    std::vector<Member> members;
    std::vector<double> steps;  // of their impulses
    std::vector<double> factor; // of their matrix, Cholesky's, with the diagonal inverted; empty when it is out of date
    int factorings = 0;         // in this step
    std::vector<Vec2> slips;    // between two bodies
    std::vector<RowTrend> rowtrends;
    std::vector<Trend<btVector3>> speedtrends; // linear and angular, of each body
    float lastprogress = 0;
};

}
