#pragma once

#include "Physics/Simulation/SurfaceTouches.h"

#include <optional>

namespace Corvane::Physics
{

/// As `MeetSurface`, for two boxes with nothing beside them that counts. `place` is that of the surface as the shape
/// sees it. For the source files of `Physics` only.
std::vector<Touch> MeetBox(const btConvexShape& shape, const btCollisionShape& surface, const btTransform& place,
                           const btVector3& way, float reach);

/// The same where the shape does not get out of the surface in a barred way. Nothing if it is deeper in it by others.
std::optional<std::vector<Touch>> MeetBoxAside(const btConvexShape& shape, const btCollisionShape& surface,
                                               const btTransform& place, const btVector3& way, float reach,
                                               const btVector3& barred, float deepest);

}
