#pragma once

#include "Physics/Simulation/Body.h"

#include <array>

/// What Bullet's contacts hold here. They keep their fields from step to step, and some of these mean something else to
/// Bullet's own solver, which never sees them. So they are called by the names below:
///
///     contact.*SOFT_DEPTH = 0.01f;
///
/// For the source files of `Physics` only.
namespace Corvane::Physics
{

// What the solver has found in the last step. The first three are forces: along the normal, and of friction.
inline constexpr auto LOAD = &btManifoldPoint::m_appliedImpulse;
inline constexpr auto PULL = &btManifoldPoint::m_appliedImpulseLateral1;
inline constexpr auto DRAG = &btManifoldPoint::m_appliedImpulseLateral2;
inline constexpr std::array FORCES{ LOAD, PULL, DRAG };
inline constexpr auto HIT_SPEED = &btManifoldPoint::m_contactMotion1; // at which the two have met there

// What `ContactRules` tells the solver.
inline constexpr auto SOFT_DEPTH = &btManifoldPoint::m_contactCFM;     // by which it can be pressed in
inline constexpr auto MOST_LOAD = &btManifoldPoint::m_contactMotion2;  // that it bears
inline constexpr auto FOOTING = &btManifoldPoint::m_contactPointFlags; // 1 or 2: that body bears who pushes the other

// What touches where. A surface is always the second body.
inline constexpr auto PART = &btManifoldPoint::m_index0;      // of the first one
inline constexpr auto ATTRIBUTE = &btManifoldPoint::m_index1; // of the surface's face

inline constexpr auto SERIAL = &btPersistentManifold::m_companionIdA; // the solver needs an order

}
