#pragma once

#include "Entities/Lights/Light.h"

namespace Corvane
{

/// Shines in all directions, as far as its range.
class PointLight : public Light
{
public:
    PointLight();

    static void BindClass(lua_State* L);

    bool IntersectsPoint(const Vec3& position, float radius) const override;

private:
    Aabb ComputeLocalBounds() const override;
    std::optional<Aabb> ComputeGlobalBounds() const override;
};

std::shared_ptr<PointLight> CreatePointLight(const std::shared_ptr<World>& world, float range = 5);

}
