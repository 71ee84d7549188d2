#include "Entities/Lights/PointLight.h"

namespace Corvane
{

std::shared_ptr<PointLight> CreatePointLight(const std::shared_ptr<World>& world, float range)
{
    const auto light = std::static_pointer_cast<PointLight>(CreateLight(world, LIGHT_POINT));
    light->SetRange(range);
    return light;
}

PointLight::PointLight() : Light(LIGHT_POINT, Vec2(0.05f, 5)) {}

bool PointLight::IntersectsPoint(const Vec3& position, float radius) const
{
    return GetDistance(position) < radius + GetRange().y;
}

Aabb PointLight::ComputeLocalBounds() const
{
    return Aabb(Vec3(-GetRange().y), Vec3(GetRange().y));
}

/// Neither turned nor scaled.
std::optional<Aabb> PointLight::ComputeGlobalBounds() const
{
    return Aabb(GetPosition(true) + localbounds.min, GetPosition(true) + localbounds.max);
}

}
