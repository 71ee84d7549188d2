/*
 * Builds the volume that a lens sees, or none if its numbers give no picture.
 */
#include "Rendering/Culling/Lens.h"

#include "Math/Math.h"

namespace Corvane::Culling
{

bool Lens::IsSound() const
{
    if (!IsFinite(range) || !IsFinite(zoom)) return false;
    if (zoom <= 0 || size.x <= 0 || size.y <= 0 || range.y <= 0 || range.x >= range.y) return false;
    // A perspective needs a near distance above 0; an orthographic one may be negative.
    return mode == PROJECTION_ORTHOGRAPHIC || (IsPerspective() && range.x > 0);
}

std::optional<Volume> Lens::GetFrustum(const Mat4& matrix) const
{
    if (!IsSound()) return {};
    return IsPerspective() ? Volume::Frustum(matrix, range, GetHalfSize(1)) : Volume::Box(matrix, range, size / zoom);
}

}
