#pragma once

#include "Math/Vectors/Vec3.h"

#include <cmath>

namespace Corvane::Physics
{

/// The speed of a static body that somebody moves, so that it takes along what is on it. Scripts move things at a
/// rhythm of their own: in every step, in every third, or whenever a timer rings. Between two moves it goes on at the
/// same speed.
class PlatformMotion
{
public:
    /// One step, with the way and the turn since the last. False once nobody has moved it for a while.
    bool Advance(const Vec3& shift, const Vec3& turn, float seconds);

    bool Carries() const { return rest < rhythm; }
    bool MovesAgain() const { return last < INFINITY; } ///< somebody has moved it before, and not long ago
    const Vec3& GetVelocity() const { return velocity; }
    const Vec3& GetOmega() const { return omega; }
    const Vec3& GetAcceleration() const { return acceleration; } ///< as far as riders can follow it

    /// By how much faster it takes them along in this step. So they get to where it will be when they are seen.
    const Vec3& GetLead() const { return lead; }

    /// How many steps' way it is likely to move before this step is seen.
    int GetStepsAhead() const;

private:
    bool Follow(const Vec3& shift, const Vec3& turn, float seconds);
    void Measure(const Vec3& shift, const Vec3& turn, int gap, float seconds);

    Vec3 velocity, omega, acceleration, lead;
    Vec3 pace;           // the sum of its leads: a step's way at that speed is how far ahead its riders are
    Vec3 path, rotation; // of the last moves, the latest most of all
    Vec3 owed, owedturn; // what it has moved, and its riders have not
    Vec3 way;            // of the last move
    float time = 0;
    float last = INFINITY; // the length of a move; the first is a jump
    float lastspeed = 0, lastrise = 0;
    int rest = 0;   // steps since it moved
    int rhythm = 0; // steps from move to move, the most of them where they differ; 0 while it does not carry
    int uneven = 0; // moves for which they count as that
    int lastgap = 0;
};

}
