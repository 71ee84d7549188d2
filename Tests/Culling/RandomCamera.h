/*
 * Makes a random camera and keeps its settings in plain numbers, so that tests can check the
 * engine against simple arithmetic. The constructor passes each setting on to mirror, and the two
 * must stay in step. GetHalfSize is the base of the conversions and visibility checks.
 */
#pragma once

#include "Tests/Culling/Rig.h"

namespace Corvane
{

/// A camera of any kind, and what it sees, worked out without planes.
struct RandomCamera
{
    RandomCamera(Rig& rig, const Vec3& position)
    {
        const Vec3 scale = rig.Chance(0.25f) ? Vec3(-1, 1, 1) : rig.Chance(0.25f) ? Vec3(2, 0.5f, 1.5f) : Vec3(1);
        matrix = Rig::At(position, rig.RandomVector(180), scale);
        perspective = rig.Chance(0.6f);
        range = Vec2(perspective || rig.Chance(0.5f) ? 0.1f : -20, rig.Chance(0.3f) ? 10 : rig.Random(40, 300));
        zoom = perspective ? rig.Random(0.4f, 3) : rig.Random(4, 20);
        size = Vec2(rig.size.x, rig.size.y);

        mirror = rig.AddCamera(matrix);
        mirror->SetProjectionMode(perspective ? PROJECTION_PERSPECTIVE : PROJECTION_ORTHOGRAPHIC);
        mirror->SetRange(range.x, range.y);
        mirror->SetZoom(zoom);
        if (rig.Chance(0.7f)) return;
        size = Vec2(200, 500);
        mirror->SetViewport(10, 20, 200, 500);
    }

    Vec2 GetHalfSize(float depth) const
    {
        // At zoom 2 a view of 200 by 500 has a half size of 2 by 5 at depth 10. Orthographic zoom
        // is pixels per unit instead: 20 gives 5 by 12.5 at any depth.
        return perspective ? Vec2(size.x / size.y, 1) * depth / zoom : size / zoom / 2;
    }

    /// x and y from -1 to 1 across the picture, z in the camera's units.
    Vec3 ToPicture(const Vec3& point) const
    {
        const Vec3 local = matrix.Inverse() * point;
        const Vec2 half = GetHalfSize(local.z);
        return { local.x / half.x, local.y / half.y, local.z };
    }

    Vec3 ToWorld(const Vec3& place) const
    {
        const Vec2 half = GetHalfSize(place.z);
        return matrix * Vec3(place.x * half.x, place.y * half.y, place.z);
    }

    bool Sees(const Vec3& point) const
    {
        const Vec3 place = ToPicture(point);
        return place.z > range.x && place.z < range.y && std::abs(place.x) < 1 && std::abs(place.y) < 1;
    }

    /// Whether the corners of a box all lie beyond one side of the view.
    bool Misses(const Aabb& box) const
    {
        // A bit survives only if all eight corners lie beyond that side. A box can clear them all
        // and still be out of view, diagonally past an edge.
        unsigned common = ~0u;
        for (int n = 0; n < 8; n++)
        {
            const Vec3 corner = box.min + box.size * Vec3(n & 1, n >> 1 & 1, n >> 2);
            const Vec3 p = matrix.Inverse() * corner;
            const Vec2 half = GetHalfSize(p.z);
            common &= (p.x > half.x) | (p.x < -half.x) << 1 | (p.y > half.y) << 2 | (p.y < -half.y) << 3 |
                      (p.z > range.y) << 4 | (p.z < range.x) << 5;
        }
        return common != 0;
    }

    std::shared_ptr<RenderCamera> mirror;
    Mat4 matrix;
    bool perspective;
    Vec2 range, size;
    float zoom;
};

}
