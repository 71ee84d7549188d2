#pragma once

#include <memory>

namespace Corvane
{

class Collider;
struct Mat4;
struct PickInfo;
struct Vec3;

/// Sends a ray, or a sphere when there is a radius, at a collider that stands where the matrix says. A hit replaces the
/// pick, whose entity is then for the caller to name.
bool PickPlacedCollider(const std::shared_ptr<Collider>& collider, const Mat4& matrix, const Vec3& p0, const Vec3& p1,
                        float radius, PickInfo& pick);

}
