#pragma once

#include "Rendering/CameraModes.h"
#include "Rendering/Culling/Volume.h"

namespace Corvane::Culling
{

/// How a camera's own space is laid on its picture.
///
///     const Lens lens{ PROJECTION_PERSPECTIVE, range, zoom, Vec2(1920, 1080) };
///     const auto frustum = lens.GetFrustum(matrix);
struct Lens
{
    bool IsPerspective() const { return mode == PROJECTION_PERSPECTIVE; }
    bool IsSound() const; ///< whether it gives a picture

    /// Half the width and height of what is seen at a depth.
    Vec2 GetHalfSize(float depth) const
    {
        return IsPerspective() ? Vec2(size.x / size.y, 1) * (depth / zoom) : size * (0.5f / zoom);
    }
    std::optional<Volume> GetFrustum(const Mat4& matrix) const;

    CameraProjectionMode mode = PROJECTION_NONE;
    Vec2 range;
    float zoom = 1;
    Vec2 size; // of the picture, in pixels
};

}
