#pragma once

#include "Physics/Simulation/SurfaceTouches.h"

namespace Corvane::Physics
{

/// As `MeetSurface`, for two boxes with nothing beside them that counts. `place` is that of the surface as the shape
/// sees it, and `barred` a way in which the shape does not get out of it. For the source files of `Physics` only.
std::vector<Touch> MeetBox(const btConvexShape& shape, const btCollisionShape& surface, const btTransform& place,
                           const btVector3& way, float reach, const btVector3& barred = { 0, 0, 0 });

}
