#include "Physics/Simulation/PlatformMotion.h"

#include <algorithm>
#include <utility>

namespace Corvane::Physics
{

namespace
{

constexpr float LONGEST_START = 0.2f, LONGEST_HOP = 1; // what is farther away is reached at once, and carries nobody
constexpr float LONGEST_REST = 0.25f;                  // between two moves, in seconds
constexpr float STRETCH = 1.5f, SLIGHT = 0.5f;         // times the last speed, and that much more, is uneven
constexpr int UNEVEN_MOVES = 8;
constexpr float MEMORY = 0.75f;     // for what was before the last of uneven moves
constexpr float CATCH_UP = 0.25f;   // seconds in which riders get what they are owed
constexpr float FIRMEST_GRIP = 10;  // no friction gives them more acceleration
constexpr float LEAD_SHARE = 0.25f; // of what is missing, in each step: more of a tremor would shake riders off

}

bool PlatformMotion::Advance(const Vec3& shift, const Vec3& turn, float seconds)
{
    const Vec3 before = velocity;
    const bool moves = Follow(shift, turn, seconds);
    const float rise = velocity.y - before.y, last = std::exchange(lastrise, rise); // uneven ones would shake a lift
    const float steady = std::clamp(rise, std::min(last, 0.f), std::max(last, 0.f));
    const Vec3 gain(velocity.x - before.x, steady, velocity.z - before.z);
    acceleration = gain / std::max(seconds, gain.Length() / FIRMEST_GRIP);
    const Vec3 missing = Vec3(velocity.x - pace.x, 0, velocity.z - pace.z) * LEAD_SHARE;
    lead = missing / std::max(1.f, missing.Length() / (FIRMEST_GRIP * seconds));
    pace += lead;
    lead.y = acceleration.y * seconds; // at once, or they would land on a lift again in each step
    if (Carries())
    {
        owed -= velocity * seconds;
        owedturn -= omega * seconds;
    }
    return moves;
}

bool PlatformMotion::Follow(const Vec3& shift, const Vec3& turn, float seconds)
{
    ++rest;
    if (shift == Vec3() && turn == Vec3()) return rest * seconds < LONGEST_REST;
    const int gap = std::exchange(rest, 0);
    const float length = shift.Length(), before = std::exchange(last, length);
    const float change = shift.DistanceToPoint(std::exchange(way, shift));
    const bool hops = length > LONGEST_HOP && (gap > 1 || (!Carries() && change > length / 2)); // here, then there
    if (length > 3 * before + LONGEST_START || before == INFINITY || hops)
    {
        time = 0, rhythm = lastgap = 0;
        owed = owedturn = pace = {};
    }
    else
        Measure(shift, turn, gap, seconds);
    return true;
}

/// A script that has waited makes up for it in one long move, which must throw nobody. When more of them come, their
/// mean is its speed. Either way the riders are owed the rest, or they would slip off little by little.
void PlatformMotion::Measure(const Vec3& shift, const Vec3& turn, int gap, float seconds)
{
    uneven = std::max(uneven - 1, 0);
    if (const int before = std::exchange(lastgap, gap); before > 0 && gap != before) uneven = UNEVEN_MOVES;
    const float speed = shift.Length() / (gap * seconds), before = std::exchange(lastspeed, speed);
    const bool stretches = time > 0 && speed > STRETCH * before + SLIGHT;
    const float share = stretches && uneven == 0 ? before / speed : 1;
    if (stretches) uneven = UNEVEN_MOVES;
    rhythm = uneven > 0 ? std::max(rhythm, gap) : gap;

    const float memory = uneven > 0 && time > 0 ? MEMORY : 0;
    path = path * memory + shift * share;
    rotation = rotation * memory + turn * share;
    time = time * memory + gap * seconds;
    velocity = path / time + Vec3(owed.x, 0, owed.z) / CATCH_UP; // a lift lifts them by itself
    omega = rotation / time + owedturn / CATCH_UP;
    owed += shift;
    owedturn += turn;
}

int PlatformMotion::GetStepsAhead() const
{
    if (uneven > 0) return 1;
    return rest + 1 == rhythm ? rhythm : 0;
}

}
