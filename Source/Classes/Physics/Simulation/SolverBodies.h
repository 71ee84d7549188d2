#pragma once

#include "Physics/Simulation/Bullet.h"

#include <array>
#include <cmath>
#include <vector>

namespace Corvane::Physics
{

using Lanes = float __attribute__((vector_size(16))); ///< x, y, z and 0, which the processor works on at once

inline Lanes ToLanes(const btVector3& v)
{
    return Lanes{ float(v.x()), float(v.y()), float(v.z()), 0 };
}

inline btVector3 ToBullet(const Lanes& v)
{
    return { v[0], v[1], v[2] };
}

inline Lanes Cross(const Lanes& a, const Lanes& b)
{
    using Order = int __attribute__((vector_size(16)));
    constexpr Order NEXT{ 1, 2, 0, 3 }, LAST{ 2, 0, 1, 3 };
    return __builtin_shuffle(a, NEXT) * __builtin_shuffle(b, LAST) -
           __builtin_shuffle(a, LAST) * __builtin_shuffle(b, NEXT);
}

inline float Sum(const Lanes& v)
{
    using Order = int __attribute__((vector_size(16)));
    const Lanes halves = v + __builtin_shuffle(v, Order{ 2, 3, 0, 1 });
    return halves[0] + halves[1];
}

inline float GetLength(const Lanes& v)
{
    return std::sqrt(Sum(v * v));
}

/// By a matrix that is symmetric.
inline Lanes Multiply(const std::array<Lanes, 3>& matrix, const Lanes& v)
{
    return matrix[0] * v[0] + matrix[1] * v[1] + matrix[2] * v[2];
}

struct Body;

constexpr float SLOWEST_BOUNCE = 0.5f; // of two that meet, or of a joint that reaches its limit

/// One way in which two bodies push each other, or hold. The second goes against it.
struct Row
{
    Lanes way;
    std::array<Lanes, 2> arms, turns; // what their spins add to the speed, and an impulse of 1 to their spins
};

/// The bodies of an island, as they are in a substep. For the solver only.
class SolverBodies
{
public:
    using Pair = std::array<int, 2>;

    struct State
    {
        Body* body;
        Lanes linear, angular;        // speed
        Lanes lastlinear;             // in the last substep
        Lanes shift, turn;            // since the start of the step
        Lanes gain, spingain;         // by forces in a substep
        Lanes rotation;               // since the start of the step, as a quaternion
        std::array<Lanes, 3> inertia; // inverted
        float lightness;
        bool moves;
        int thing;                        // what joints hold together is one, and so is all that no blow moves
        float load = 0;                   // impulses that it bears, as a speed
        float strain = 0, laststrain = 0; // by which it turns as if it were heavier
        float heft = 1;                   // so many times its mass it seems to have, though it weighs no more
        bool hasnewheft = false;          // in this substep
        bool shown = false;               // to Bullet, in each substep
        bool spins = false;               // so that its inertia is another in each
        bool struck = false;              // by a blow that is being solved
        bool tied = false;                // by a joint to something else that moves
        bool borne = false;               // by what it touches
        bool anchored = false;            // no blow moves it, or what a joint holds it to

        bool HasNewInertia() const { return spins || strain > 0 || laststrain > 0 || hasnewheft; }
        void SetHeft(float value);
    };

    /// How two move that push each other. While they do that often, their speeds stay out of memory.
    struct Motion
    {
        float GetSpeed(const Row& row) const
        {
            return Sum(row.way * apart + (row.arms[0] * angular[0] + row.arms[1] * angular[1]));
        }

        void Push(const Row& row, float impulse)
        {
            apart += row.way * mobility * impulse;
            angular[0] += row.turns[0] * impulse;
            angular[1] += row.turns[1] * impulse;
        }

        Lanes apart; // how fast the first leaves the second
        std::array<Lanes, 2> angular;
        float mobility; // the speed apart that an impulse of 1 gives
    };

    void Start(float step, float substep); ///< without any
    int Find(const btCollisionObject* object);
    void ApplyForces(float share); ///< of those in a substep
    bool GoAhead(float time);      ///< by surges, if there are any. Those of the next step act for so long
    void Advance();
    void TurnFreely(); ///< what keeps its momentum while its axes turn
    void Show();       ///< puts those that are to be shown where they are now
    void Stiffen();    ///< as if moments of inertia were larger by the strain
    bool Rest() const;
    void Finish(); ///< hands over where each has gone

    Row MakeRow(const Pair& bodies, const Lanes& way, const Lanes& arm, const Lanes& secondarm) const
    {
        const State &a = states[bodies[0]], &b = states[bodies[1]];
        return { way,
                 { arm, secondarm },
                 { Multiply(a.inertia, arm) / a.heft, Multiply(b.inertia, secondarm) / b.heft } };
    }

    /// The speed that an impulse of 1 gives.
    float GetMobility(const Pair& bodies, const Row& row) const
    {
        return Sum(row.way * row.way * (states[bodies[0]].lightness + states[bodies[1]].lightness) +
                   row.arms[0] * row.turns[0] + row.arms[1] * row.turns[1]);
    }

    Motion GetMotion(const Pair& bodies) const
    {
        const State &a = states[bodies[0]], &b = states[bodies[1]];
        return { a.linear - b.linear, { a.angular, b.angular }, a.lightness + b.lightness };
    }

    void SetMotion(const Pair& bodies, const Motion& motion)
    {
        State &a = states[bodies[0]], &b = states[bodies[1]];
        const Lanes change = motion.apart - (a.linear - b.linear); // the lighter one takes more of it
        a.linear += change * (a.lightness / motion.mobility);
        b.linear -= change * (b.lightness / motion.mobility);
        a.angular = motion.angular[0];
        b.angular = motion.angular[1];
    }

    float GetSpeed(const Pair& bodies, const Row& row) const { return GetMotion(bodies).GetSpeed(row); }

    /// By the forces of a substep.
    float GetGain(const Pair& bodies, const Row& row) const
    {
        const State &a = states[bodies[0]], &b = states[bodies[1]];
        return Sum(row.way * (a.gain - b.gain) + (row.arms[0] * a.spingain + row.arms[1] * b.spingain));
    }

    /// The speed that an impulse of 1 in a row of another pair gives.
    float GetCoupling(const Pair& bodies, const Row& row, const Pair& others, const Row& other) const
    {
        Lanes speed{};
        for (const int side : { 0, 1 })
            for (const int otherside : { 0, 1 })
                if (const int body = bodies[side]; body == others[otherside] && states[body].lightness > 0)
                    speed +=
                        row.way * other.way * (side == otherside ? states[body].lightness : -states[body].lightness) +
                        row.arms[side] * other.turns[otherside];
        return Sum(speed);
    }

    void Push(const Pair& bodies, const Row& row, float impulse)
    {
        State &a = states[bodies[0]], &b = states[bodies[1]];
        a.linear += row.way * (a.lightness * impulse);
        b.linear -= row.way * (b.lightness * impulse);
        a.angular += row.turns[0] * impulse;
        b.angular += row.turns[1] * impulse;
    }

    /// Only one of the two.
    void Push(const Pair& bodies, int side, const Row& row, float impulse)
    {
        State& state = states[bodies[side]];
        state.linear += row.way * (side == 0 ? state.lightness * impulse : -state.lightness * impulse);
        state.angular += row.turns[side] * impulse;
    }

    void Load(const Pair& pair, float impulse)
    {
        for (const int body : pair) states[body].load += impulse * states[body].lightness;
    }

    State& operator[](int n) { return states[n]; }
    const State& operator[](int n) const { return states[n]; }
    size_t size() const { return states.size(); }

private:
    /// What keeps its angular momentum while its axes turn.
    struct Spinner
    {
        int state;
        std::array<Lanes, 3> axes{};    // at the start of the step
        std::array<float, 3> moments{}; // the middle one is the second, and the farthest from it the last
        Lanes pace{};                   // at which it turned in a substep, also to close gaps
    };

    void TurnFreely(const Spinner& spinner);

    std::vector<State> states;
    std::vector<Spinner> spinners;
    float seconds = 0, length = 0; // of the step, and of a substep
};

/// A quaternion's turn of a vector.
inline Lanes Turn(const Lanes& quaternion, const Lanes& v)
{
    const Lanes twice = Cross(quaternion, v) * 2;
    return v + twice * quaternion[3] + Cross(quaternion, twice);
}

}
