/*
 * Derives the bodies that a light is culled by from its descriptor and matrix: the volume it
 * lights and the one its shadow map covers. Both come back empty for kinds without such a body, or
 * when Volume refuses the numbers. A spot light takes aim and slope for both from the same two
 * helpers, so its cone and its shadow frustum share one axis.
 */
#include "Rendering/Culling/LightShape.h"

#include "Math/Math.h"

#include <algorithm>
#include <numbers>

namespace Corvane::Culling
{

namespace
{

// The tangent of the angle grows without bound towards 90 and is negative beyond it, so a slope
// needs a limit below that.
constexpr float WIDEST_CONE = 85; // degrees from the axis

}

bool HasSoundShape(const Core::LightDescriptor& light)
{
    if (light.type == LIGHT_PROBE || light.type == LIGHT_DIRECTIONAL) return true;
    const Vec2 &range = light.range, &cone = light.coneAngles;
    if (!IsFinite(range) || range.x >= range.y) return false;
    switch (light.type)
    {
    case LIGHT_POINT: return range.x >= 0;
    case LIGHT_SPOT: return range.x >= 0 && IsFinite(cone) && cone.x > 0;
    case LIGHT_BOX:
    case LIGHT_DECAL: return IsFinite(cone) && cone.x > 0 && cone.y > 0;
    default: return false;
    }
}

float GetShadowSlope(const Core::LightDescriptor& spot)
{
    // The angle is measured from the axis: 45 degrees give a slope of 1, and 120 are cut to 85,
    // which give about 11.4.
    return std::tan(std::min(spot.coneAngles.x, WIDEST_CONE) * std::numbers::pi_v<float> / 180);
}

Mat4 GetAim(const Mat4& matrix)
{
    // Only the directions of k and i count, so scale drops out. Mirroring i turns both y and x
    // around, which leaves the axes right-handed.
    const Vec3 z = matrix.k.xyz().Normalize(), y = z.Cross(matrix.i.xyz()).Normalize();
    return { y.Cross(z), y, z, matrix.GetTranslation() };
}

// A cascade is as wide as its part of the view at any angle. A little deeper, it never fades out there along the light.
Vec2 GetShadowedRange(const Core::LightDescriptor& light)
{
    constexpr float DEPTH = 0.6f;
    return light.isCascade ? Vec2(-DEPTH, DEPTH) * light.coneAngles.x : light.range;
}

std::optional<Volume> GetLightVolume(const Core::LightDescriptor& light, const Mat4& matrix)
{
    switch (light.type)
    {
    case LIGHT_DECAL:
    case LIGHT_BOX: return Volume::Box(matrix, light.range, light.coneAngles);
    case LIGHT_PROBE: return Volume::Box(matrix, Vec2(-0.5f, 0.5f), Vec2(1, 1));
    case LIGHT_SPOT:
        // A cone cut to the widest slope would leave out things that the light does reach, so none
        // is given.
        if (light.coneAngles.x > WIDEST_CONE) return {};
        return Volume::Cone(GetAim(matrix), light.range.y, GetShadowSlope(light));
    default: return {};
    }
}

std::optional<Volume> GetShadowFrustum(const Core::LightDescriptor& light, const Mat4& matrix)
{
    switch (light.type)
    {
    case LIGHT_PROBE:
    case LIGHT_POINT:
    {
        // Only the position comes from the matrix. A range of 10 gives a cube from -10 to 10 on
        // each axis, 20 wide.
        const float far = light.range.y;
        Mat4 upright;
        upright.t = matrix.t;
        return Volume::Box(upright, Vec2(-far, far), Vec2(2 * far, 2 * far));
    }
    case LIGHT_SPOT: return Volume::Frustum(GetAim(matrix), light.range, Vec2(GetShadowSlope(light)));
    case LIGHT_BOX: return Volume::Box(matrix, light.range, light.coneAngles);
    default: return {};
    }
}

}
