#pragma once

#include "Math/Geometry/Aabb.h"
#include "Math/Mat4.h"

#include <array>
#include <optional>
#include <span>

namespace Corvane::Culling
{

/// A small convex body as plain planes and corners: what a camera sees, or what a light reaches.
///
///     const auto frustum = Volume::Frustum(matrix, range, Vec2(aspect, 1) / zoom);
///     if (frustum && frustum->IntersectsSphere(center, radius)) ...
///
/// Its planes are positive inside, whether the matrix mirrors or not. A test may admit what lies just off an edge; it
/// never refuses what touches the body, nor what is given in numbers that are not finite.
class Volume
{
public:
    enum Overlap
    {
        OUTSIDE,
        CROSSING,
        INSIDE,
    };

    // All lie along the matrix's +z. They are empty when the numbers give no body.
    static std::optional<Volume> Frustum(const Mat4& matrix, const Vec2& range, const Vec2& slopes);
    static std::optional<Volume> Box(const Mat4& matrix, const Vec2& range, const Vec2& size);
    static std::optional<Volume> Cone(const Mat4& matrix, float length, float slope); ///< eight sides around it

    bool IntersectsSphere(const Vec3& center, float radius) const
    {
        for (const Plane& plane : GetPlanes())
            if (plane.DistanceToPoint(center) < -radius) return false;
        return true;
    }
    Overlap ClassifyBox(const Aabb& box) const;
    bool Intersects(const Volume& other) const;
    bool Excludes(std::span<const Vec3> points) const; ///< all lie outside one of its planes

    /// Of a frustum or a box: near, far, right, left, top, bottom.
    std::span<const Plane> GetPlanes() const { return { planes.data(), planeCount }; }
    std::span<const Vec3> GetCorners() const { return { corners.data(), cornerCount }; }

private:
    static std::optional<Volume> Place(const Mat4& matrix, std::span<const Plane> planes,
                                       std::span<const Vec3> corners);

    std::array<Plane, 9> planes;
    size_t planeCount = 0;
    std::array<Vec3, 9> corners;
    size_t cornerCount = 0;
    Vec3 min, max;
};

/// Takes a plane out of the space that `inverse` leads into, and gives it a unit normal.
Plane PlacePlane(const Plane& plane, const Mat4& inverse);

}
