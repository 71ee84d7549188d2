// What a camera sees: its frustum, and the ways between the world and the screen.

#include "Entities/Cameras/Camera.h"

#include "Brushes/ConvexHull.h"
#include "Entities/Cameras/Frustum.h"
#include "Entities/Sprites/SpriteView.h"
#include "Files/System.h"
#include "Graphics/Materials/Framebuffer.h"
#include "Math/Math.h"
#include "World/World.h"

namespace Corvane
{

static Vec2 GetCentre(const iVec4& area)
{
    // Halving in floating point keeps the half pixel of odd sizes: an area of 801 by 600 at the
    // origin has its centre at (400.5, 300).
    return Vec2(static_cast<float>(area.x + area.z * 0.5), static_cast<float>(area.y + area.w * 0.5));
}

static Vec2 GetShift(const Vec2& halves, const iVec4& area)
{
    // A shift of 1 is half the picture. The height is negated because screen y grows downwards:
    // (0.1, 0.2) on 800 by 600 gives (40, -60), to the right and up.
    return halves * Vec2(static_cast<float>(area.z), static_cast<float>(-area.w)) * 0.5f;
}

/// Pixels for a unit of the camera's space at a depth.
static float GetPixelsPerUnit(CameraProjectionMode mode, float zoom, int height, float depth)
{
    // In perspective, a height of 600 with zoom 1 gives 30 pixels per unit at depth 10. The height
    // serves both axes, so pixels are square whatever the width.
    return mode == PROJECTION_ORTHOGRAPHIC ? zoom : 0.5f * static_cast<float>(height) * zoom / depth;
}

iVec4 Camera::GetArea(const std::shared_ptr<Framebuffer>& target) const
{
    if (!target) RuntimeError("Target must not be NULL");
    const iVec2 size = target->GetSize();
    return viewportset ? viewport : iVec4(0, 0, size.x, size.y);
}

Vec3 Camera::Project(const Vec3& point, const std::shared_ptr<Framebuffer>& target) const
{
    const iVec4 area = GetArea(target);
    // `matrix` leads from the camera's space to the world, so its inverse is needed here.
    const Vec3 view = matrix.Inverse() * point;
    if (projectionmode == PROJECTION_NONE) return view;
    const float pixels = GetPixelsPerUnit(projectionmode, zoom, area.w, view.z);
    const Vec2 centre = GetCentre(area) + GetShift(lensshift, area);
    // Without a lens, the view point (2, 1, 10) on 800 by 600 at zoom 1 lands on (460, 270). A
    // negative z marks a point behind the camera.
    return Vec3(centre.x + view.x * pixels * lensstretch.x, centre.y - view.y * pixels * lensstretch.y, view.z);
}

Vec3 Camera::LookThrough(const Vec3& screen, const iVec4& area) const
{
    const Vec2 centre = GetCentre(area);
    // Undoes the lens part of `Project`, so the shift goes first and the stretch after it. With
    // centre 400, shift 40 and stretch 2, x = 640 becomes 500. The stretch must not be 0.
    const Vec2 even = centre + (screen.xy() - centre - GetShift(lensshift, area)) / lensstretch;
    return Vec3(even.x, even.y, screen.z);
}

Vec3 Camera::ScreenToView(const Vec3& screen, const iVec4& area) const
{
    if (projectionmode != PROJECTION_ORTHOGRAPHIC && projectionmode != PROJECTION_PERSPECTIVE)
        RuntimeError("Invalid projection mode.");
    const float pixels = GetPixelsPerUnit(projectionmode, zoom, area.w, screen.z);
    const Vec2 centre = GetCentre(area);
    // The reverse of `Project` without its lens: (460, 270) at depth 10 gives (2, 1, 10) again.
    return Vec3((screen.x - centre.x) / pixels, (centre.y - screen.y) / pixels, screen.z);
}

Vec3 Camera::Unproject(const Vec3& screen, const std::shared_ptr<Framebuffer>& target) const
{
    const iVec4 area = GetArea(target);
    return matrix * ScreenToView(LookThrough(screen, area), area);
}

PickInfo Camera::Pick(const std::shared_ptr<Framebuffer>& target, float x, float y, float radius, bool closest,
                      PickFilter filter, const std::shared_ptr<Object>& extra)
{
    const iVec4 area = GetArea(target);
    const auto world = GetWorld();
    if (!world) return {};
    // The same pixel at the near and at the far distance gives the two ends of the segment to
    // test.
    const Vec3 from = matrix * ScreenToView(LookThrough(Vec3(x, y, range.x), area), area);
    const Vec3 to = matrix * ScreenToView(LookThrough(Vec3(x, y, range.y), area), area);
    // Needed for its lifetime: as a named local it lasts until the world's pick is done.
    const SpriteView view(*this);
    return world->Pick(from, to, radius, closest, filter, extra);
}

PickInfo Camera::Pick(const std::shared_ptr<Framebuffer>& target, const Vec2& position, float radius, bool closest,
                      PickFilter filter, const std::shared_ptr<Object>& extra)
{
    return Pick(target, position.x, position.y, radius, closest, filter, extra);
}

// The frustum

std::array<Vec3, 8> Camera::GetCorners() const
{
    // Zoom goes in as it is for an orthographic view and inverted otherwise, so a perspective zoom
    // of 2 passes 0.5.
    auto corners =
        GetFrustumCorners(projectionmode, range, projectionmode == PROJECTION_ORTHOGRAPHIC ? zoom : 1 / zoom);
    for (Vec3& corner : corners) corner = matrix * corner;
    return corners;
}

const std::shared_ptr<Core::ConvexHull>& Camera::GetFrustum()
{
    if (!frustum) frustum = Core::CreateBoxConvexHull(1, 1, 1);
    // The existing hull is refitted, so the pointer stays the same from one rebuild to the next.
    if (std::exchange(frustumstale, false)) SetFrustumCorners(*frustum, GetCorners());
    return frustum;
}

void Camera::UpdateFrustum()
{
    UpdateBounds(BOUNDS_GLOBAL | BOUNDS_RECURSIVE);
    UpdateOctree();
}

void Camera::UpdateBounds(int flags)
{
    // Comes before the early return, so that a camera with a collider gets a fresh frustum too.
    if (flags & BOUNDS_GLOBAL) frustumstale = true;
    if (collider || !(flags & BOUNDS_GLOBAL)) return Entity::UpdateBounds(flags);

    const std::array<Vec3, 8> corners = GetCorners();
    Vec3 low = corners[0], high = corners[0], sum;
    for (const Vec3& corner : corners)
    {
        low = Min(low, corner);
        high = Max(high, corner);
        sum += corner;
    }
    // One infinite or undefined corner is enough to make the sum not finite, so a single test
    // covers all eight.
    if (!IsFinite(sum)) return Entity::UpdateBounds(flags); // no volume: a point
    bounds = Aabb(low, high);
    QueueBounds(BOUNDS_GLOBAL);
    InvalidateRecursiveBounds();
    // The global bounds are already set, so the entity gets the remaining flags.
    Entity::UpdateBounds(flags & ~BOUNDS_GLOBAL);
}

bool Camera::IsCulled(const std::shared_ptr<Entity>& entity)
{
    if (!entity) return true;
    const Aabb box = entity->GetBounds(BOUNDS_RECURSIVE);
    const Core::ConvexHull& hull = *GetFrustum();
    // The bounding sphere is tested before the box, and failing either one is enough.
    if (!hull.IntersectsPoint(box.center, box.radius) || !hull.IntersectsAabb(box)) return true;
    // The far plane is flat, so the frustum's corners lie farther away than `range.y`. This rounds
    // them off: with a range of 1000 and a radius of 5, anything beyond 1005 is culled.
    return projectionmode == PROJECTION_PERSPECTIVE && GetDistance(box.center) > range.y + box.radius;
}

}
