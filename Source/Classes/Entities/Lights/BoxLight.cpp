/*
 * Keeps a box light's width and height in the descriptor's cone angles, and derives its local
 * bounds from them and the range.
 */
#include "Entities/Lights/BoxLight.h"

#include "Math/Math.h"

namespace Corvane
{

std::shared_ptr<BoxLight> CreateBoxLight(const std::shared_ptr<World>& world)
{
    return std::static_pointer_cast<BoxLight>(CreateLight(world, LIGHT_BOX));
}

BoxLight::BoxLight() : Light(LIGHT_BOX, Vec2(0, 10))
{
    descriptor.coneAngles = Vec2(10, 10);
}

void BoxLight::SetArea(float width, float height)
{
    if (!Differs(GetArea(), Vec2(width, height))) return;
    descriptor.coneAngles = Vec2(width, height);
    VolumeChanged();
}

bool BoxLight::IntersectsPoint(const Vec3& position, float radius) const
{
    return localbounds.IntersectsPoint(matrix.Inverse() * position, radius);
}

Aabb BoxLight::ComputeLocalBounds() const
{
    // An area of 10 by 10 and a range of 0 to 10 give (-5, -5, 0) to (5, 5, 10).
    const Vec2 half = GetArea() * 0.5f;
    return Aabb(Vec3(-half.x, -half.y, GetRange().x), Vec3(half.x, half.y, GetRange().y));
}

}
