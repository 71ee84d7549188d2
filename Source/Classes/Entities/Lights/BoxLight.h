#pragma once

#include "Entities/Lights/Light.h"

namespace Corvane
{

/// Shines in parallel rays along its +z axis, from a rectangle round its origin.
class BoxLight : public Light
{
public:
    BoxLight();

    static void BindClass(lua_State* L);

    void SetArea(float width, float height);
    Vec2 GetArea() const { return descriptor.coneAngles; }

    bool IntersectsPoint(const Vec3& position, float radius) const override;
    LuaObject Debug(lua_State* L) const override;

private:
    Aabb ComputeLocalBounds() const override;
};

std::shared_ptr<BoxLight> CreateBoxLight(const std::shared_ptr<World>& world);

}
