#pragma once

#include "Physics/Simulation/PhysicsShape.h"

/// The measures of shapes, as the simulation and the debug meshes both need them.
namespace Corvane::Physics
{

using Polygon = PhysicsShape::Polygon;

/// Whether it is finite, and so small that squares and volumes are too.
bool IsUsable(const Vec3& v);

/// A matrix taken apart. One that mirrors gets a negative x scale; skew is lost.
struct Pose
{
    explicit Pose(const Mat4& matrix);

    Mat4 rigid;
    Vec3 scale;
};

/// A box or a round shape at one scale.
struct Primitive
{
    /// Empty for the other kinds, and when a measure is not usable.
    static std::optional<Primitive> Of(const PhysicsShape& shape, const Vec3& scale = Vec3(1));

    std::vector<Polygon> GetFaces() const;
    Aabb GetBounds() const;

    ColliderShape kind;
    Vec3 size;  // of the box around it, before it is turned
    Mat4 place; // of that box's centre
};

Vec3 GetNormal(const Polygon& polygon); ///< also where its first corners lie on one line
bool SpansArea(const Polygon& polygon); ///< whether its first three corners span any
std::optional<Aabb> GetBounds(const std::vector<Vec3>& points);

/// Visits a convex polygon as a fan of triangles.
template<class Visit>
void ForEachTriangle(const Polygon& polygon, Visit visit)
{
    for (size_t n = 2; n < polygon.size(); ++n) visit(std::array{ polygon[0], polygon[n - 1], polygon[n] });
}

/// The faces keep looking outward when the matrix mirrors.
std::vector<Polygon> TransformPolygons(std::vector<Polygon> polygons, const Mat4& matrix);

}
