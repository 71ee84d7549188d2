#pragma once

#include "Entities/Lights/Light.h"

namespace Corvane
{

/// Shines a cone along its +z axis: fully within the inner angle, fading towards the outer one.
class SpotLight : public Light
{
public:
    SpotLight();

    static void BindClass(lua_State* L);

    /// Degrees from the axis. The inner angle is at most the outer one.
    void SetConeAngles(float outer, float inner);
    Vec2 GetConeAngles() const { return descriptor.coneAngles; }

    /// Only points are tested: any sphere counts as touching.
    bool IntersectsPoint(const Vec3& position, float radius) const override;

private:
    Aabb ComputeLocalBounds() const override;
    std::optional<Aabb> ComputeGlobalBounds() const override;
    float GetSlope() const; // the cone's radius at the distance 1
};

std::shared_ptr<SpotLight> CreateSpotLight(const std::shared_ptr<World>& world);

}
