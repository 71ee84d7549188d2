#include "Entities/Cameras/Frustum.h"

#include "Brushes/ConvexHull.h"

namespace Corvane
{

std::array<Vec3, 8> GetFrustumCorners(CameraProjectionMode mode, const Vec2& range, float size)
{
    const bool parallel = mode == PROJECTION_ORTHOGRAPHIC;
    const float near = range.x, far = range.y;
    const float n = parallel ? size / 2 : near * size, f = parallel ? size / 2 : far * size;
    return { Vec3(-n, -n, near), Vec3(n, -n, near), Vec3(f, -f, far), Vec3(-f, -f, far),
             Vec3(-n, n, near),  Vec3(n, n, near),  Vec3(f, f, far),  Vec3(-f, f, far) };
}

void SetFrustumCorners(Core::ConvexHull& hull, const std::array<Vec3, 8>& corners)
{
    Vec3 inside;
    for (int i = 0; i < 8; i++)
    {
        hull.SetVertex(i, corners[i]);
        inside += corners[i] / 8.0f;
    }
    hull.Update();
    for (const auto& face : hull.faces)
        if (Plane& plane = face->plane; plane.DistanceToPoint(inside) > 0)
            plane = Plane(-plane.x, -plane.y, -plane.z, -plane.d);
}

}
