#pragma once

#include "Math/Transform.h"

#include <memory>

/// Carries a value from one entity's space into another's. An empty pointer stands for the world:
///
///     const Vec3 muzzle = TransformPoint(0, 0, 1, gun, nullptr);
namespace Corvane
{

class Entity;

using EntitySpace = std::shared_ptr<Entity>;

Vec3 TransformPoint(const Vec3& point, const EntitySpace& source, const EntitySpace& destination);
Vec3 TransformPoint(float x, float y, float z, const EntitySpace& source, const EntitySpace& destination);
Vec3 TransformVector(const Vec3& vector, const EntitySpace& source, const EntitySpace& destination);
Vec3 TransformVector(float x, float y, float z, const EntitySpace& source, const EntitySpace& destination);
Vec3 TransformNormal(const Vec3& normal, const EntitySpace& source, const EntitySpace& destination);
Vec3 TransformNormal(float x, float y, float z, const EntitySpace& source, const EntitySpace& destination);
Quat TransformRotation(const Quat& rotation, const EntitySpace& source, const EntitySpace& destination);
Vec3 TransformRotation(const Vec3& rotation, const EntitySpace& source, const EntitySpace& destination);
Vec3 TransformRotation(float x, float y, float z, const EntitySpace& source, const EntitySpace& destination);
Plane TransformPlane(const Plane& plane, const EntitySpace& source, const EntitySpace& destination);
Plane TransformPlane(float x, float y, float z, float d, const EntitySpace& source, const EntitySpace& destination);
dPlane TransformPlane(const dPlane& plane, const EntitySpace& source, const EntitySpace& destination);
dPlane TransformPlane(double x, double y, double z, double d, const EntitySpace& source,
                      const EntitySpace& destination);
Aabb TransformAabb(const Aabb& box, const EntitySpace& source, const EntitySpace& destination, bool exact = false);

}
