#include "Brushes/Face.h"

#include "Brushes/Brush.h"
#include "Graphics/Materials/Material.h"
#include "Models/Mesh.h"
#include "Models/RequireIndex.h"

#include <algorithm>
#include <optional>

namespace Corvane
{

namespace
{

/// Through the first corners whose sides make an angle with at least that sine. In double precision: the sides of a
/// view volume are long and very thin at one end.
std::optional<Plane> SpanPlane(const std::vector<Vec3>& vertices, const std::vector<int>& indices, double sine)
{
    const auto corner = [&](size_t position)
    {
        const Vec3& vertex = vertices[indices[position]];
        return dVec3(vertex.x, vertex.y, vertex.z);
    };
    size_t second = 1;
    while (second + 1 < indices.size() && corner(second) == corner(0)) second++;
    const dVec3 origin = corner(second), back = corner(0) - origin;
    for (size_t third = second + 1; third < indices.size(); third++)
    {
        const dVec3 ahead = corner(third) - origin, normal = ahead.Cross(back);
        const double area = normal.Length();
        if (area > sine * ahead.Length() * back.Length())
            return Plane(normal.x / area, normal.y / area, normal.z / area, -origin.Dot(normal) / area);
    }
    return std::nullopt;
}

}

std::shared_ptr<Face> Face::Copy() const
{
    auto copy = std::make_shared<Face>(*this);
    copy->brush.reset();
    copy->mesh.reset();
    copy->index = copy->materialmeshindex = copy->materialmeshstart = -1;
    copy->marked = false;
    if (polygonmesh) copy->polygonmesh = polygonmesh->Copy();
    return copy;
}

// The polygon

int Face::AddIndice(int vertex)
{
    const auto owner = hull.lock();
    if (!owner || vertex < 0 || vertex >= std::ssize(owner->vertices)) RuntimeError(u"Source/Classes/Face: line 647");
    indices.push_back(vertex);
    owner->InvalidateEdges();
    DropMesh();
    if (const auto entity = GetBrush()) entity->pickcollider = nullptr;
    return CountIndices();
}

int Face::GetLocalIndex(int vertex) const
{
    return static_cast<int>(indices.rend() - std::find(indices.rbegin(), indices.rend(), vertex)) - 1;
}

int Face::GetIndex()
{
    const auto owner = hull.lock();
    if (index != -1 || !owner) return index;
    for (int i = 0; i < owner->CountFaces(); i++)
        if (owner->faces[i].get() == this) return index = i;
    return -1;
}

void Face::UpdatePlane()
{
    plane = Plane();
    const auto owner = hull.lock();
    if (!owner || indices.size() < 3) return;

    // Corners that are nearly in a line give a normal made of rounding errors: they are the last resort.
    auto spanned = SpanPlane(owner->vertices, indices, 1e-2);
    if (!spanned) spanned = SpanPlane(owner->vertices, indices, 1e-6);
    if (spanned) plane = *spanned;
}

/// The side on which the hull reaches farther is the inner one, so a neighbour that bulges a little turns no face.
void Face::FixOrientation()
{
    const auto owner = hull.lock();
    if (!owner) return;
    float ahead = 0, behind = -0.001f;
    for (int vertex = 0; vertex < std::ssize(owner->vertices); vertex++)
    {
        const float distance = plane.DistanceToPoint(owner->vertices[vertex]);
        if (distance > ahead && GetLocalIndex(vertex) < 0) ahead = distance;
        if (distance < behind && GetLocalIndex(vertex) < 0) behind = distance;
    }
    if (ahead > -behind) Flip();
}

void Face::Flip()
{
    plane.Flip();
    std::reverse(indices.begin(), indices.end());
    DropMesh();
}

// How it looks

void Face::SetMaterial(std::shared_ptr<Material> material, int slot)
{
    RequireIndex(slot, MATERIAL_SLOTS);
    if (material == materials[slot]) return;
    if (polygonmesh) polygonmesh->SetMaterial(material, slot);
    materials[slot] = std::move(material);
    if (const auto owner = hull.lock()) owner->ClearMaterialMeshes();
}

std::shared_ptr<Material> Face::GetMaterial(int slot) const
{
    RequireIndex(slot, MATERIAL_SLOTS);
    return HideLost(materials[slot]);
}

void Face::SetSubdivision(int x, int y)
{
    subdivision = iVec2(std::max(x, 1), std::max(y, 1));
}

void Face::SetMarked(bool mark)
{
    if (std::exchange(marked, mark) == mark) return;
    if (const auto owner = hull.lock()) owner->markedfaces += mark ? 1 : -1;
}

std::span<Vertex> Face::GetPatch() const
{
    const auto holder = mesh.lock();
    if (!holder || meshvertexstart < 0 || meshvertexcount < 0) return {};
    if (meshvertexcount > holder->CountVertices() - meshvertexstart) return {};
    return std::span(holder->vertices.Edit()).subspan(meshvertexstart, meshvertexcount);
}

// Its own mesh

void Face::BuildMesh()
{
    DropMesh();
    polygonmesh = CreateMesh(MESH_TRIANGLES);
    polygonmesh->SetMaterial(materials[0]);
    const auto owner = hull.lock();
    for (int corner = 0; owner && corner < CountIndices(); corner++)
    {
        polygonmesh->AddVertex(owner->vertices[indices[corner]], plane.GetNormal());
        if (corner >= 2) polygonmesh->AddPrimitive(0, corner, corner - 1);
    }
}

/// Its vertices no longer stand for the corners.
void Face::DropMesh()
{
    polygonmesh = nullptr;
    facemeshstart = materialmeshindex = materialmeshstart = -1;
}

template<class Edit>
void Face::EditMeshVertex(int vertex, Edit edit)
{
    if (!polygonmesh) BuildMesh();
    edit(*polygonmesh, vertex);
    const auto owner = hull.lock();
    if (!owner) return;
    if (facemeshstart >= 0 && owner->mergedmesh) edit(*owner->mergedmesh, facemeshstart + vertex);
    if (materialmeshindex >= 0) edit(*owner->materialmeshes[materialmeshindex], materialmeshstart + vertex);
}

Vec2 Face::GetTexCoords(int vertex, int set) const
{
    RequireIndex(set, 2, u"Index out of range.");
    return polygonmesh ? polygonmesh->GetVertexTexCoords(vertex, set) : Vec2();
}

void Face::SetTexCoords(int vertex, float u, float v, int set)
{
    RequireIndex(set, 2, u"Index out of range.");
    EditMeshVertex(vertex, [&](Mesh& target, int place) { target.SetVertexTexCoords(place, u, v, set); });
}

void Face::SetVertexNormal(int vertex, float x, float y, float z)
{
    EditMeshVertex(vertex, [&](Mesh& target, int place) { target.SetVertexNormal(place, x, y, z); });
}

void Face::SetVertexPosition(int vertex, const Vec3& position)
{
    EditMeshVertex(vertex, [&](Mesh& target, int place) { target.SetVertexPosition(place, position); });
}

}
