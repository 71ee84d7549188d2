#include "Entities/ColliderPick.h"

#include "Entities/PickInfo.h"
#include "Math/Math.h"
#include "Math/Transform.h"
#include "Physics/Collider.h"

namespace Corvane
{

namespace
{

bool CastRay(const Collider& collider, const Mat4& matrix, const Vec3& p0, const Vec3& p1, PickInfo& hit)
{
    const Mat4 inverse = matrix.Inverse();
    if (!collider.Pick(inverse * p0, inverse * p1, 0, hit)) return false;
    hit.normal = TransformSurfaceNormal(hit.normal, matrix);
    return true;
}

/// In the world's space, where a sphere stays one whatever the collider's scale.
bool CastSphere(const std::shared_ptr<Collider>& collider, const Mat4& matrix, const Vec3& p0, const Vec3& p1,
                float radius, PickInfo& hit)
{
    const std::vector<Collision> contacts =
        CreateSphereCollider(radius, p0)->Collide(collider, Mat4(), matrix, p1 - p0, Vec3(), Vec3(), Vec3(), 1);
    if (contacts.empty() || contacts[0].timeOfImpact >= 1) return false;
    hit.distance = contacts[0].timeOfImpact;
    hit.normal = contacts[0].normal;
    hit.primitive = contacts[0].attributeB;
    return true;
}

}

bool PickPlacedCollider(const std::shared_ptr<Collider>& collider, const Mat4& matrix, const Vec3& p0, const Vec3& p1,
                        float radius, PickInfo& pick)
{
    if (!IsFinite(matrix.Inverse())) return false; // scaled flat
    PickInfo hit;
    if (!(radius > 0 ? CastSphere(collider, matrix, p0, p1, radius, hit) : CastRay(*collider, matrix, p0, p1, hit)))
        return false;
    hit.success = true;
    hit.position = p0 + (p1 - p0) * hit.distance;
    pick = std::move(hit);
    return true;
}

}
