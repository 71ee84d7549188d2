/*
 * Gives the face corners of a brush normals that blend with those of nearby faces, including faces
 * of brushes that touch it. UpdateSmoothing collects the neighbours, lists the smoothed faces at
 * each vertex, lets the neighbours' faces join those lists and then sums the matching normals for
 * each corner. The normals come from the faces' planes, so these must be current first.
 */
#include "Brushes/Brush.h"
#include "World/World.h"

namespace Corvane
{

namespace
{

constexpr float SEARCH_MARGIN = 0.1f; // around the brush's box
constexpr float WELD_DISTANCE = 0.01f;

using FaceList = std::vector<const Face*>;

/// For each vertex, the faces with a smoothing group that meet there.
std::vector<FaceList> ListSmoothFaces(const Brush& brush)
{
    std::vector<FaceList> lists(brush.CountVertices());
    // Looking at the last entry alone rules out duplicates, because one face adds its entries
    // before the next one begins.
    for (const auto& face : brush.faces)
        for (const int vertex : face->indices)
            if (FaceList& list = lists[vertex]; face->smoothgroups && (list.empty() || list.back() != face.get()))
                list.push_back(face.get());
    return lists;
}

std::vector<std::shared_ptr<Brush>> FindNeighbours(Brush& brush)
{
    std::vector<std::shared_ptr<Brush>> found;
    const Aabb area(brush.bounds.min - SEARCH_MARGIN, brush.bounds.max + SEARCH_MARGIN);
    if (const auto world = brush.GetWorld())
        for (const auto& entity : world->GetEntitiesInArea(area.min, area.max))
            CollectBrushesInBox(entity, area, brush.GetSelf(), found);
    return found;
}

void AddNeighbourFaces(const Brush& brush, const Brush& neighbour, std::vector<FaceList>& lists)
{
    // Leads from the neighbour's space to the brush's own, so the weld distance is measured in the
    // latter.
    const Mat4 carry = brush.matrix.Inverse() * neighbour.matrix;
    const std::vector<FaceList> theirs = ListSmoothFaces(neighbour);
    for (int other = 0; other < neighbour.CountVertices(); other++)
    {
        const Vec3 point = carry * neighbour.GetVertexPosition(other);
        for (int own = 0; own < brush.CountVertices() && !theirs[other].empty(); own++)
            if (point.DistanceToPoint(brush.GetVertexPosition(own)) <= WELD_DISTANCE)
                lists[own].insert(lists[own].end(), theirs[other].begin(), theirs[other].end());
    }
}

Vec3 Smooth(const Face& face, const FaceList& around, double leastcosine)
{
    const Vec3 own = face.plane.GetNormal();
    // The face's own normal comes first, so a face without partners stays flat. Normals along x
    // and y sum to (1, 1, 0), which becomes about (0.71, 0.71, 0).
    Vec3 sum = own;
    for (const Face* other : around)
        if (other != &face && (other->smoothgroups & face.smoothgroups) &&
            other->plane.GetNormal().Dot(own) >= leastcosine)
            sum += other->plane.GetNormal();
    return sum.Normalize();
}

}

void CollectBrushesInBox(const std::shared_ptr<Entity>& entity, const Aabb& box, const std::shared_ptr<Entity>& except,
                         std::vector<std::shared_ptr<Brush>>& brushes)
{
    // The excepted entity is left out, but its kids are still searched, as are those of an entity
    // that is no brush.
    if (entity != except && entity->bounds.IntersectsAabb(box))
        if (auto brush = std::dynamic_pointer_cast<Brush>(entity)) brushes.push_back(std::move(brush));
    for (const auto& kid : entity->kids)
        if (kid->GetRecursiveBounds().IntersectsAabb(box)) CollectBrushesInBox(kid, box, except, brushes);
}

uint32_t Brush::GetSmoothGroups() const
{
    uint32_t groups = 0;
    for (const auto& face : faces) groups |= face->smoothgroups;
    return groups;
}

void Brush::UpdateSmoothing()
{
    ClearMeshes();
    // Holding the neighbours here keeps them alive while the lists point at their faces.
    const auto neighbours = GetSmoothGroups() ? FindNeighbours(*this) : std::vector<std::shared_ptr<Brush>>();
    std::vector<FaceList> lists = ListSmoothFaces(*this);
    for (const auto& neighbour : neighbours) AddNeighbourFaces(*this, *neighbour, lists);

    // Linear in the angle: 0 gives -1, 90 gives 0 and 180 gives 1. A higher value lets fewer faces
    // blend.
    const double leastcosine = smoothingangle / 90.0 - 1;
    for (const auto& face : faces)
    {
        for (int corner = 0; corner < face->CountIndices(); corner++)
        {
            const Vec3 normal = Smooth(*face, lists[face->indices[corner]], leastcosine);
            face->SetVertexNormal(corner, normal.x, normal.y, normal.z);
        }
    }
}

}
