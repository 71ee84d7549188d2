#pragma once

#include "Rendering/Culling/Volume.h"
#include "Rendering/LightDescriptor.h"

/// The geometry of the kinds of light, on which the culling and the rendering thread must agree. Point and spot lights
/// ignore the scale of their matrix; box lights, decals and probes follow it.
namespace Corvane::Culling
{

/// Whether its range, and its angles or area, let it light anything.
bool HasSoundShape(const Core::LightDescriptor& light);

/// Half the width of a spot light's shadow at a depth of 1. A map cannot span 180 degrees: wider cones are cut.
float GetShadowSlope(const Core::LightDescriptor& spot);

/// Unit axes at right angles, of which z is the matrix's own: how a spot light or a sun is turned. It never mirrors.
Mat4 GetAim(const Mat4& matrix);

/// What it reaches. Empty where the sphere of its range is all that can be said, and for a directional light.
std::optional<Volume> GetLightVolume(const Core::LightDescriptor& light, const Mat4& matrix);

/// What its shadow map shows. Empty for a light that has none.
std::optional<Volume> GetShadowFrustum(const Core::LightDescriptor& light, const Mat4& matrix);

/// From where to where along its own axis its shadow can fall. What lies before that casts it all the same.
Vec2 GetShadowedRange(const Core::LightDescriptor& light);

constexpr bool HasShadowMap(LightType type)
{
    return type == LIGHT_SPOT || type == LIGHT_BOX || type == LIGHT_POINT;
}

/// Whether it ends at the sphere of its far range.
constexpr bool HasSphere(LightType type)
{
    return type == LIGHT_SPOT || type == LIGHT_POINT;
}

}
