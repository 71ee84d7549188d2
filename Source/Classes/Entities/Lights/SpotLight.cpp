#include "Entities/Lights/SpotLight.h"

#include "Math/Math.h"
#include "Rendering/Culling/LightShape.h"

#include <numbers>

namespace Corvane
{

static constexpr float WIDEST_CONE = 89; // degrees; at 90 it has no box

std::shared_ptr<SpotLight> CreateSpotLight(const std::shared_ptr<World>& world)
{
    return std::static_pointer_cast<SpotLight>(CreateLight(world, LIGHT_SPOT));
}

SpotLight::SpotLight() : Light(LIGHT_SPOT, Vec2(0.1f, 10)) {}

void SpotLight::SetConeAngles(float outer, float inner)
{
    const Vec2 angles(outer, std::min(inner, outer));
    if (!Differs(GetConeAngles(), angles)) return;
    if (std::exchange(descriptor.coneAngles, angles).x != outer)
        VolumeChanged();
    else
        SendDescriptor();
}

float SpotLight::GetSlope() const
{
    return std::tan(std::min(std::abs(GetConeAngles().x), WIDEST_CONE) * (std::numbers::pi_v<float> / 180));
}

bool SpotLight::IntersectsPoint(const Vec3& position, float radius) const
{
    if (radius != 0) return true;
    const Vec3 point = Culling::GetAim(matrix).Inverse() * position;
    return point.z >= 0 && point.z <= GetRange().y && std::hypot(point.x, point.y) <= GetSlope() * point.z;
}

Aabb SpotLight::ComputeLocalBounds() const
{
    const float far = GetRange().y, radius = GetSlope() * far;
    return Aabb(Vec3(-radius, -radius, 0), Vec3(radius, radius, far));
}

/// Round the pyramid that holds the cone, which no scale changes.
std::optional<Aabb> SpotLight::ComputeGlobalBounds() const
{
    const Vec3 &low = localbounds.min, &high = localbounds.max;
    const Mat4 place = Culling::GetAim(matrix);
    Aabb box(GetPosition(true), GetPosition(true));
    for (const float x : { low.x, high.x })
        for (const float y : { low.y, high.y }) box.Merge(place * Vec3(x, y, high.z));
    return box;
}

}
