#pragma once

#include "Math/Vectors/Vec3.h"
#include "Rendering/CameraModes.h"

#include <array>

namespace Corvane
{

namespace Core
{
class ConvexHull;
}

/// The corners of a square view volume along +z, numbered as the vertices of a box hull. `size` is the side of an
/// orthographic volume; of any other it is half the side at the distance 1.
std::array<Vec3, 8> GetFrustumCorners(CameraProjectionMode mode, const Vec2& range, float size);

/// Moves the vertices of a box hull. Its planes face outward afterwards, also when the corners are mirrored.
void SetFrustumCorners(Core::ConvexHull& hull, const std::array<Vec3, 8>& corners);

}
