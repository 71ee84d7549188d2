/*
 * Keeps a polygon as an ordered list of hull vertex numbers, derives its plane from them and
 * maintains an editable mesh of its own. Adding a corner leaves the plane as it was, so
 * UpdatePlane has to follow, and FixOrientation relies on a current plane. The editable mesh is
 * made on the first edit and dropped when the corners change; until then edits are repeated in the
 * hull's meshes at the recorded places. The hull is held weakly, so a method locks it before use
 * and must expect it to be gone.
 */
#include "Brushes/Face.h"

#include "Brushes/Brush.h"
#include "Graphics/Materials/Material.h"
#include "Models/Mesh.h"
#include "Models/RequireIndex.h"

#include <algorithm>

namespace Corvane
{

namespace
{

/// Through the middle of the corners and at right angles to their whole area, however short some of the sides are. In
/// double precision: the sides of a view volume are long and very thin at one end. All zero when they lie in a line.
Plane SpanPlane(const std::vector<Vec3>& vertices, const std::vector<int>& indices)
{
    const auto corner = [&](size_t position)
    {
        const Vec3& vertex = vertices[indices[position]];
        return dVec3(vertex.x, vertex.y, vertex.z);
    };
    const dVec3 origin = corner(0);
    dVec3 normal, sum;
    double longest = 0;
    // Sums a fan of triangles around the first corner, so the normal grows to twice the polygon's
    // area. A unit square adds (0, 0, 1) twice and gets length 2, and its sides sum to (2, 2, 0),
    // which divided by 4 corners is the middle.
    for (size_t i = 1; i < indices.size(); i++)
    {
        const dVec3 side = corner(i) - origin;
        normal += (corner(i - 1) - origin).Cross(side);
        sum += side;
        longest = std::max(longest, side.Dot(side));
    }
    const double area = normal.Length();
    // Area is compared with the longest side squared, so the limit does not depend on the
    // polygon's size. The negated test also catches NaN.
    if (!(area > 1e-6 * longest)) return {};
    const dVec3 middle = origin + sum / dVec3(double(indices.size()));
    return Plane(normal.x / area, normal.y / area, normal.z / area, -middle.Dot(normal) / area);
}

}

std::shared_ptr<Face> Face::Copy() const
{
    auto copy = std::make_shared<Face>(*this);
    copy->brush.reset();
    copy->mesh.reset();
    copy->index = copy->materialmeshindex = copy->materialmeshstart = -1;
    // Set directly, because SetMarked would lower the hull's count of marked faces, in which the
    // copy was never included.
    copy->marked = false;
    // Otherwise both faces would share and edit one polygon mesh.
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

// Searches from the back, so a repeated vertex gives its last position. With corners 4, 7, 9,
// vertex 7 leaves 2 steps to the end and returns 1; a missing one leaves 0 and returns -1.
int Face::GetLocalIndex(int vertex) const
{
    return static_cast<int>(indices.rend() - std::find(indices.rbegin(), indices.rend(), vertex)) - 1;
}

// A stored number is returned without a look at the list, so it must be renewed when the hull's
// faces change places.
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
    const auto owner = hull.lock();
    plane = owner && indices.size() >= 3 ? SpanPlane(owner->vertices, indices) : Plane();
}

/// The side on which the hull reaches farther is the inner one, so a neighbour that bulges a little turns no face.
void Face::FixOrientation()
{
    const auto owner = hull.lock();
    if (!owner) return;
    // Behind starts just below zero, so a hull flat to within 0.001 never flips the face. With 0.5
    // ahead and -0.2 behind, the hull lies mainly in front and the face is flipped.
    float ahead = 0, behind = -0.001f;
    for (int vertex = 0; vertex < std::ssize(owner->vertices); vertex++)
    {
        const float distance = plane.DistanceToPoint(owner->vertices[vertex]);
        // Corners are left out, since those of a slightly bent polygon lie off its plane too.
        if (distance > ahead && GetLocalIndex(vertex) < 0) ahead = distance;
        if (distance < behind && GetLocalIndex(vertex) < 0) behind = distance;
    }
    if (ahead > -behind) Flip();
}

// Normal and corner order turn together, so a later UpdatePlane finds the same side again.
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
    // Must come before the move below, which empties the pointer.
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
    // Only a real change reaches the hull's count, so marking twice counts once.
    if (std::exchange(marked, mark) == mark) return;
    if (const auto owner = hull.lock()) owner->markedfaces += mark ? 1 : -1;
}

std::span<Vertex> Face::GetPatch() const
{
    const auto holder = mesh.lock();
    if (!holder || meshvertexstart < 0 || meshvertexcount < 0) return {};
    // Subtracting instead of adding start and count cannot overflow. Of 24 vertices, a start of 20
    // allows a count of 4 but not 5.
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
        // A fan around corner 0, wound against the corner order: four corners give (0, 2, 1) and
        // (0, 3, 2).
        if (corner >= 2) polygonmesh->AddPrimitive(0, corner, corner - 1);
    }
}

/// Its vertices no longer stand for the corners.
void Face::DropMesh()
{
    polygonmesh = nullptr;
    // At -1 these keep EditMeshVertex from writing to places in the hull's meshes that were meant
    // for the old corners.
    facemeshstart = materialmeshindex = materialmeshstart = -1;
}

// Runs the edit up to three times, so it must be repeatable. With a start of 12 in the merged
// mesh, vertex 2 is also changed at 14. A mesh built here has no recorded places yet, so that
// first edit stays in it alone.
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
