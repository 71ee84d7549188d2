#include "Entities/PickInfo.h"

#include "Entities/Entity.h"
#include "Entities/EntitySpaces.h"
#include "Math/Math.h"
#include "Models/Mesh.h"

#include <optional>

namespace Corvane
{

namespace
{

/// The weights of the second and the third corner at which a point lies over a triangle. None when that has no area.
std::optional<Vec2> FindWeights(const Vec3& point, const Vec3& a, const Vec3& b, const Vec3& c)
{
    const Vec3 side1 = b - a, side2 = c - a, offset = point - a;
    const Vec3 normal = side1.Cross(side2);
    const Vec2 weights = Vec2(offset.Cross(side2).Dot(normal), side1.Cross(offset).Dot(normal)) / normal.Dot(normal);
    return IsFinite(weights) ? std::optional(weights) : std::nullopt;
}

}

void PickInfo::ComputeTexCoords()
{
    Mesh::Corners corners;
    if (!mesh || mesh->type < MESH_TRIANGLES || primitive < 0 || !mesh->GetCorners(primitive, corners)) return;

    const Vec3 point = TransformPoint(position, nullptr, entity);
    const auto weigh = [&]
    {
        const auto& vertices = mesh->vertices;
        return FindWeights(point, vertices[corners[0]].position, vertices[corners[1]].position,
                           vertices[corners[2]].position);
    };
    auto weights = weigh();
    if (mesh->type == MESH_QUADS && (!weights || weights->x < 0)) // beyond the diagonal
    {
        corners[1] = corners[3];
        weights = weigh();
    }
    if (!weights) return;

    for (int set = 0; set < std::ssize(texcoords); set++)
    {
        const auto at = [&](int corner) { return mesh->GetVertexTexCoords(corners[corner], set); };
        texcoords[set] = at(0) + (at(1) - at(0)) * weights->x + (at(2) - at(0)) * weights->y;
    }
}

}
