/*
 * Turns the faces of a convex hull into triangles and quads, appended to meshes that faces with
 * equal materials and primitive type share. The constructor surveys the whole hull for bevels and
 * shared vertices; Build then takes the faces one by one. For each, BuildPatch sets the members
 * that describe the face at hand, and the Add methods read these, so they work only from within
 * it. They compute indices from the order in which vertices were added, so a change of that order
 * has to be followed in the index arithmetic.
 */
#include "Brushes/BrushMeshBuilder.h"

#include "Math/Math.h"
#include "Models/Mesh.h"

#include <algorithm>

namespace Corvane
{

namespace
{

float Share(int step, int steps)
{
    // The cast comes before the division, as whole numbers would give 0 for step 1 of 4 rather
    // than 0.25. The number of steps must not be 0.
    return static_cast<float>(step) / static_cast<float>(steps);
}

bool HasPatch(const Face& face)
{
    return !face.hidden && face.CountIndices() >= 3;
}

bool IsDivided(const Face& face)
{
    return face.subdivision.x > 1 || face.subdivision.y > 1;
}

/// Of displacement: 1 lets a vertex move.
float GetWeight(uint8_t flag, bool shared)
{
    return flag == BORDER_FREE || (flag == BORDER_AUTOMATIC && !shared) ? 1 : 0;
}

}

// Has to agree with the Add methods. A banded grid gains two rows and two columns. A banded fan
// has its centre and, for each side, x * y inner vertices, x + 1 along the outside and one at the
// corner: a triangle with x = 2 and y = 3 has 1 + 3 * (6 + 2 + 2) = 31. In doubles, the products
// of large subdivisions don't overflow as they would in int.
double BrushMeshBuilder::CountVertices(const Face& face)
{
    const double sides = face.CountIndices(), x = face.subdivision.x, y = face.subdivision.y;
    if (!HasPatch(face)) return 0;
    if (sides == 4) return face.edgesize > 0 ? (x + 3) * (y + 3) : (x + 1) * (y + 1);
    if (face.edgesize > 0) return 1 + sides * (x * y + x + 2);
    return IsDivided(face) ? 1 + sides * x * y : sides;
}

BrushMeshBuilder::BrushMeshBuilder(Brush& brush) : brush(brush), hull(*brush.hull)
{
    SurveyEdges();
    CountVertexUses();
}

void BrushMeshBuilder::SurveyEdges()
{
    beveldirections.resize(hull.vertices.size());
    edges.reserve(hull.edges.size());
    for (const auto& edge : hull.edges)
    {
        // The sort below loses the hull's order, so each key carries the number of its edge along.
        edges.emplace_back(edge->GetKey(), static_cast<int>(edges.size()));
        const Face &a = *edge->faces[0], &b = *edge->faces[1];
        edge->bevel = a.bevel && b.bevel && !a.hidden && !b.hidden;
        if (!edge->bevel) continue;
        // A face counts once for each of its bevelled edges at the vertex. At a cube's corner with
        // three such edges, the normals add up to (2, 2, 2), which leans to no side; the length is
        // evened out later.
        for (const int vertex : edge->indices) beveldirections[vertex] += a.plane.GetNormal() + b.plane.GetNormal();
    }
    std::ranges::sort(edges);
}

void BrushMeshBuilder::CountVertexUses()
{
    vertexuses.resize(hull.vertices.size());
    // Hidden faces don't count, so a vertex between one visible and two hidden faces is not
    // shared, and an automatic border may move there.
    for (const auto& user : hull.faces)
        if (!user->hidden)
            for (const int vertex : user->indices) vertexuses[vertex]++;
}

int BrushMeshBuilder::FindEdge(int a, int b) const
{
    const uint64_t key = Core::Edge::GetKey(a, b);
    // Numbers start at 0, so (key, 0) sorts no later than any entry with this key, and the search
    // lands on the first of them.
    const auto found = std::ranges::lower_bound(edges, std::pair(key, 0));
    return found != edges.end() && found->first == key ? found->second : -1;
}

void BrushMeshBuilder::Build()
{
    for (const auto& each : hull.faces) BuildPatch(*each);
    // Comes after all patches, as several faces can add to one mesh and ChooseMesh can make new
    // ones on the way.
    for (const auto& each : brush.meshes) each->MarkModified();
}

void BrushMeshBuilder::BuildPatch(Face& target)
{
    face = &target;
    const bool banded = face->edgesize > 0, quad = face->CountIndices() == 4;
    // Has to come first, as it compares the built settings and reads the old patch, and both are
    // replaced below.
    const std::vector<Vec4> painted = GetPaintedValues();
    face->builtedged = banded;
    face->builtsubdivision = face->subdivision;
    face->edgevertices.clear();
    face->mesh.reset();
    if (!HasPatch(*face)) return;

    const auto chosen = ChooseMesh(quad ? MESH_QUADS : MESH_TRIANGLES);
    mesh = chosen.get();
    face->mesh = chosen;
    // The mesh may already hold patches of other faces; this one is the unbroken range from here
    // on.
    face->meshvertexstart = mesh->CountVertices();
    normal = face->plane.GetNormal();
    SurveyCorners();
    if (banded) InsetCorners();

    // AddDividedFan works from the insets, which equal the corners when there is no band, so it
    // serves both cases. A banded grid contains its band, while that of a fan comes last, because
    // its triangles refer to the fan's vertices.
    if (quad)
        banded ? AddBandedGrid() : AddGrid();
    else if (IsDivided(*face))
        AddDividedFan();
    else
        banded ? AddInsetFan() : AddFan();
    if (banded && !quad) AddFanBand();

    face->meshvertexcount = mesh->CountVertices() - face->meshvertexstart;
    const std::span<Vertex> patch = face->GetPatch();
    // The count can differ even with the same settings, as when the face has gained a corner. Then
    // all values are dropped rather than moved to other vertices.
    if (painted.size() != patch.size()) return;
    for (size_t i = 0; i < patch.size(); i++) patch[i].params = painted[i];
}

/// Those of the face's last patch, unless the new one will be laid out differently.
std::vector<Vec4> BrushMeshBuilder::GetPaintedValues() const
{
    std::vector<Vec4> values;
    // The number of vertices alone would not tell: quads divided 3 by 1 and 1 by 3 both have 8, in
    // another order.
    if (face->builtedged == (face->edgesize > 0) && face->builtsubdivision == face->subdivision)
        for (const Vertex& vertex : face->GetPatch()) values.push_back(vertex.params);
    return values;
}

std::shared_ptr<Mesh> BrushMeshBuilder::ChooseMesh(int type)
{
    for (const auto& known : brush.meshes)
        if (known->type == type && !known->GetSkinned() && known->materials == face->materials) return known;

    const auto made = CreateMesh(type);
    // Every slot is copied, as the search above compares whole sets of materials and would
    // otherwise pass over this mesh for the next face like it.
    for (int slot = 0; slot < Face::MATERIAL_SLOTS; slot++) made->SetMaterial(face->materials[slot], slot);
    brush.AddMesh(made);
    return made;
}

void BrushMeshBuilder::SurveyCorners()
{
    corners.clear();
    for (int position = 0, count = face->CountIndices(); position < count; position++)
    {
        const int vertex = face->indices[position], number = FindEdge(vertex, face->indices[(position + 1) % count]);
        const Core::Edge* edge = number < 0 ? nullptr : hull.edges[number].get();
        // The comparison serves as an index: it gives 1 when this face is faces[0], else 0, and so
        // picks the other face.
        const Face* neighbour = edge ? edge->faces[edge->faces[0].get() == face].get() : nullptr;
        const Vec3& bevel = beveldirections[vertex];
        corners.push_back({
            .position = hull.vertices[vertex],
            .inset = hull.vertices[vertex],
            .direction = face->bevel && bevel != Vec3() ? bevel.Normalize() : normal,
            .bevelnormal = edge && edge->bevel ? neighbour->plane.GetNormal() : Vec3(),
            .weight = GetWeight(brush.GetVertexFlag(vertex), vertexuses[vertex] > 1),
            .sideweight = GetWeight(brush.GetEdgeFlag(number), neighbour && !neighbour->hidden),
        });
    }
}

/// A corner between two sides that lie in a line stays where it is.
void BrushMeshBuilder::InsetCorners()
{
    // A plane that stands upright on the face along a side, moved by the width of the band.
    const auto insetside = [&](int side)
    {
        const Vec3 &from = GetCorner(side).position, &to = GetCorner(side + 1).position;
        Plane plane(from, (to - from).Cross(normal).Normalize());
        plane.d += face->edgesize;
        return plane;
    };
    for (int side = 0; side < std::ssize(corners); side++)
    {
        Vec3 point;
        // The planes of a side and the next meet at the corner between them, hence side + 1. In a
        // square from 0 to 10 with a band of 1, the corner (0, 0) gets the inset (1, 1).
        if (face->plane.IntersectsPlanes(insetside(side), insetside(side + 1), point) && IsFinite(point))
            corners[(side + 1) % corners.size()].inset = point;
    }
}

int BrushMeshBuilder::AddVertex(const Vec3& position, const Vec3& direction, float weight)
{
    mesh->vertices.Edit().emplace_back(position, direction, Vec2(), weight);
    // Counts from the start of the mesh, not of the patch, so it can be used as an index as it is.
    return mesh->CountVertices() - 1;
}

int BrushMeshBuilder::AddCenter()
{
    Vec3 sum;
    for (const Corner& corner : corners) sum += corner.position;
    return AddVertex(sum / static_cast<float>(corners.size()), normal, 1);
}

void BrushMeshBuilder::AddPrimitive(std::initializer_list<int> vertices)
{
    // The list may hold several primitives, with three indices each in a mesh of triangles and
    // four in one of quads.
    std::vector<uint32_t>& indices = mesh->indices.Edit();
    indices.insert(indices.end(), vertices.begin(), vertices.end());
}

// Triangles

void BrushMeshBuilder::AddFan()
{
    const int first = face->meshvertexstart;
    for (const Corner& corner : corners)
    {
        const int vertex = AddVertex(corner.position, normal, corner.weight);
        // Starts with the third vertex, so five corners give the triangles 0 1 2, 0 2 3 and 0 3 4.
        if (vertex >= first + 2) AddPrimitive({ first, vertex - 1, vertex });
    }
}

void BrushMeshBuilder::AddInsetFan()
{
    const int center = AddCenter(), count = static_cast<int>(corners.size());
    for (const Corner& corner : corners) AddVertex(corner.inset, normal, 1);
    // The remainder leads the last triangle back to the first corner: with three corners, it is
    // center, center + 3, center + 1.
    for (int i = 1; i <= count; i++) AddPrimitive({ center, center + i, center + i % count + 1 });
}

/// Each side has columns of vertices that run from it towards the centre.
void BrushMeshBuilder::AddDividedFan()
{
    const int center = AddCenter(), across = face->subdivision.x, depth = face->subdivision.y;
    const int columns = static_cast<int>(corners.size()) * across;
    const Vec3 middle = mesh->vertices[center].position;
    for (int column = 0; column < columns; column++)
    {
        const Corner &from = GetCorner(column / across), &to = GetCorner(column / across + 1);
        // With a band, this border lies inside the face and may move freely. Without one, a side's
        // first column stands on its corner, the others on the side.
        const float borderweight = face->edgesize > 0 ? 1 : column % across == 0 ? from.weight : from.sideweight;
        for (int ring = 0; ring < depth; ring++)
        {
            const float inward = Share(ring, depth);
            // Neither share reaches 1: the centre is a vertex of its own, and the far corner
            // belongs to the next side's first column.
            const Vec3 position =
                Mix(Mix(from.inset, middle, inward), Mix(to.inset, middle, inward), Share(column % across, across));
            const int v = AddVertex(position, normal, ring == 0 ? borderweight : 1);

            if (column > 0 && ring == depth - 1) AddPrimitive({ v - depth, v, center });
            // A column is depth vertices long, so v - depth is the same ring one column back, and
            // v - 1 is one ring further out.
            if (column > 0 && ring > 0) AddPrimitive({ v - depth, v - 1, v, v - depth - 1, v - 1, v - depth });
            if (column < columns - 1) continue;

            const int next = center + 1 + ring; // in the first column
            if (ring == depth - 1) AddPrimitive({ v, next, center });
            if (ring > 0) AddPrimitive({ v - 1, next, v, v - 1, next - 1, next });
        }
    }
}

/// A strip along each side of the inset fan that has just been added, then two triangles at each corner.
void BrushMeshBuilder::AddFanBand()
{
    // The first vertex of a column lies on the fan's border, so inner steps by whole columns and
    // wraps after the last. With 3 sides, across = 2 and a depth of 3, inner(2, 2) is the first
    // column again.
    const int count = static_cast<int>(corners.size()), across = face->subdivision.x;
    const auto inner = [&](int side, int step)
    { return face->meshvertexstart + 1 + (side * across + step) % (count * across) * face->subdivision.y; };
    const auto outer = [&](int side, int step) { return face->edgevertices[side % count * (across + 1) + step]; };

    for (int side = 0; side < count; side++)
    {
        const Corner &from = GetCorner(side), &to = GetCorner(side + 1);
        // The strip stops one band's width short of both corners, which leaves room for the corner
        // triangles.
        const Vec3 margin = (to.position - from.position).Normalize() * face->edgesize;
        const Vec3 direction = (normal + from.bevelnormal).Normalize();
        for (int step = 0; step <= across; step++)
        {
            const Vec3 position = Mix(from.position + margin, to.position - margin, Share(step, across));
            const int v = face->edgevertices.emplace_back(AddVertex(position, direction, from.sideweight));
            if (step == 0) continue;
            const int behind = inner(side, step - 1), ahead = inner(side, step);
            if (IsDivided(*face))
                AddPrimitive({ v - 1, v, behind, v, ahead, behind });
            else
                AddPrimitive({ v - 1, v, ahead, ahead, behind, v - 1 });
        }
    }
    // A loop of its own, since each corner also joins the end of the side before it, which for
    // corner 0 is the last. Its vertices follow those of all sides in edgevertices, so outer stays
    // right.
    for (int side = 0; side < count; side++)
    {
        const Corner& corner = GetCorner(side);
        const int v = face->edgevertices.emplace_back(AddVertex(corner.position, corner.direction, corner.weight));
        AddPrimitive({ v, outer(side, 0), inner(side, 0), v, inner(side, 0), outer(side + count - 1, across) });
    }
}

// Quads

/// In a grid whose first row runs from corner 0 to corner 1.
float BrushMeshBuilder::GetGridWeight(int row, int column, int rows, int columns) const
{
    // Side n runs from corner n to the next, so corner n is where side n and the one before it
    // meet. Corners are looked for first, as they lie on two sides.
    const bool onside[4] = { row == 0, column == columns, row == rows, column == 0 };
    for (int side = 0; side < 4; side++)
        if (onside[side] && onside[(side + 3) % 4]) return corners[side].weight;
    for (int side = 0; side < 4; side++)
        if (onside[side]) return corners[side].sideweight;
    return 1;
}

void BrushMeshBuilder::AddGrid()
{
    const int columns = face->subdivision.x, rows = face->subdivision.y;
    for (int row = 0; row <= rows; row++)
    {
        for (int column = 0; column <= columns; column++)
        {
            const float u = Share(column, columns);
            const Vec3 position = Mix(Mix(corners[0].position, corners[1].position, u),
                                      Mix(corners[3].position, corners[2].position, u), Share(row, rows));
            const int v = AddVertex(position, normal, GetGridWeight(row, column, rows, columns));
            // A row has columns + 1 vertices. With two columns, vertex 4 closes the quad 3 4 1 0.
            if (row > 0 && column > 0) AddPrimitive({ v - 1, v, v - columns - 1, v - columns - 2 });
        }
    }
}

/// Its rows run the other way, the first from corner 1 to corner 0. The outer ring is the band.
void BrushMeshBuilder::AddBandedGrid()
{
    const int columns = face->subdivision.x + 2, rows = face->subdivision.y + 2;
    for (int row = 0; row <= rows; row++)
    {
        for (int column = 0; column <= columns; column++)
        {
            // Leaves out the band's steps: with x = 2 there are four columns, and columns 1, 2 and
            // 3 give 0, 0.5 and 1 across the inset polygon.
            const float u = Share(column - 1, columns - 2), along = Share(row - 1, rows - 2);
            if (row == 0 || row == rows || column == 0 || column == columns)
                AddBandVertex(row, column, rows, columns);
            else
                AddVertex(
                    Mix(Mix(corners[1].inset, corners[0].inset, u), Mix(corners[2].inset, corners[3].inset, u), along),
                    normal, 1);
            if (row == 0 || column == 0) continue;

            // Two quads begin at their next vertex, so that in all four corners the diagonal meets the face's corner.
            const int v = mesh->CountVertices() - 1, above = v - columns - 1;
            // The diagonal runs from a quad's first vertex to its third, here from v - 1 to above
            // and otherwise from v to above - 1.
            if ((row == 1 && column == columns) || (row == rows && column == 1))
                AddPrimitive({ v - 1, above - 1, above, v });
            else
                AddPrimitive({ v, v - 1, above - 1, above });
        }
    }
}

void BrushMeshBuilder::AddBandVertex(int row, int column, int rows, int columns)
{
    // In the order of the face's sides again; as the columns are mirrored, column 0 is side 1 here
    // and not side 3.
    const bool onside[4] = { row == 0, column == 0, row == rows, column == columns };
    const bool inrow = onside[0] || onside[2];
    const Vec3& from = corners[onside[0] ? 1 : onside[2] ? 2 : onside[1] ? 1 : 0].position;
    const Vec3& to = corners[onside[0] ? 0 : onside[2] ? 3 : onside[1] ? 2 : 3].position;
    const float step = inrow ? GetBandStep(column, columns, from, to) : GetBandStep(row, rows, from, to);

    Vec3 direction = normal;
    for (int side = 0; side < 4; side++)
        if (onside[side]) direction += corners[side].bevelnormal;
    // Has to follow the loop above: in a corner, the direction shared by the bevelled faces there
    // replaces the sum of two sides.
    for (int side = 0; side < 4; side++)
        if (onside[side] && onside[(side + 3) % 4]) direction = corners[side].direction;
    // GetGridWeight counts columns from corner 0, so the mirrored column is turned round.
    const float weight = GetGridWeight(row, columns - column, rows, columns);
    face->edgevertices.push_back(AddVertex(Mix(from, to, step), direction.Normalize(), weight));
}

/// The share of a side's length: the first and the last step are as long as the band is wide.
float BrushMeshBuilder::GetBandStep(int step, int steps, const Vec3& from, const Vec3& to) const
{
    if (step == 0 || step == steps) return Share(step, steps);
    const float margin = face->edgesize / from.DistanceToPoint(to);
    // A side 10 long with a band of 1 and four steps gives 0, 0.1, 0.5, 0.9 and 1. A side without
    // length makes the margin infinite, and 0 puts the vertex at its start.
    return IsFinite(margin) ? Mix(margin, 1 - margin, Share(step - 1, steps - 2)) : 0;
}

}
