/*
 * Bakes matrices into meshes, joins one mesh's geometry to another's and turns triangle meshes
 * into quad meshes and back. An append runs in three steps: `Append` copies the source's vertices
 * and renumbers its corners, `Carry` moves the new vertices where a matrix is given, and
 * `FinishAppend` grows the bounds. The order matters, since the bounds are read from the final
 * positions. A matrix with a negative determinant mirrors the shape, so the corners of the
 * affected primitives are reversed along with it. `Convert` builds a separate mesh and leaves its
 * own untouched.
 */
#include "Files/System.h"
#include "Math/Mat3.h"
#include "Math/Transform.h"
#include "Models/Mesh.h"

#include <algorithm>
#include <optional>

namespace Corvane
{

namespace
{

/// Forgets what the forms of `AppendTo` that rebuild their vertices do not carry over.
void ResetExtras(Vertex& vertex)
{
    constexpr Vertex defaults;
    vertex.color = defaults.color;
    vertex.uvscale = defaults.uvscale;
    vertex.altnormal = defaults.altnormal;
    vertex.params = defaults.params;
}

// Tangent and bitangent lie in the surface and follow the axes, but under uneven scale a normal
// does not. With x doubled, the surface x + y = c gets the normal (0.5, 1, 0) from (1, 1, 0),
// where the axes would give (2, 1, 0).
void Carry(Vertex& vertex, const Mat4& matrix)
{
    const Mat3 axes(matrix);
    vertex.position = matrix * vertex.position;
    vertex.normal = TransformSurfaceNormal(vertex.normal, matrix);
    // A zero `altnormal` has no direction to turn, so it stays zero.
    if (vertex.altnormal != Vec3()) vertex.altnormal = TransformSurfaceNormal(vertex.altnormal, matrix);
    for (Vec3* direction : { &vertex.tangent, &vertex.bitangent }) *direction = (axes * *direction).Normalize();
}

// Does the sums in doubles and rounds to floats last: near 10,000,000 a float moves in steps of 1,
// which would wipe out small offsets. `altnormal` is not turned here, as the caller resets it
// right after.
void Carry(Vertex& vertex, const dMat4& matrix)
{
    const auto widen = [](const Vec3& v) { return dVec3(v.x, v.y, v.z); };
    const auto narrow = [](const dVec3& v) { return Vec3(float(v.x), float(v.y), float(v.z)); };
    dMat4 axes = matrix;
    // Without the translation the matrix turns directions and does not move them.
    axes.t = { 0, 0, 0, 1 };
    vertex.position = narrow(matrix * widen(vertex.position));
    vertex.normal = TransformSurfaceNormal(
        vertex.normal, Mat4(narrow(axes.i.xyz()), narrow(axes.j.xyz()), narrow(axes.k.xyz()), Vec3()));
    vertex.tangent = narrow(axes * widen(vertex.tangent).Normalize());
    vertex.bitangent = narrow(axes * widen(vertex.bitangent).Normalize());
}

/// The quad that two triangles with a common edge make, facing as the first one does.
std::optional<Mesh::Corners> JoinTriangles(const Mesh& mesh, int first)
{
    Mesh::Corners a{}, b{};
    if (!mesh.GetCorners(first, a) || !mesh.GetCorners(first + 1, b)) return std::nullopt;
    // The set functions below need sorted input. Sorting loses the winding, which is why the
    // facing is worked out again afterwards.
    std::sort(a.begin(), a.begin() + 3);
    std::sort(b.begin(), b.begin() + 3);
    std::array<uint32_t, 6> shared{}, own{};
    const auto end = std::set_intersection(a.begin(), a.begin() + 3, b.begin(), b.begin() + 3, shared.begin());
    // Exactly two different shared corners make an edge. Triangles 0 1 2 and 2 1 3 share 1 and 2
    // and own 0 and 3.
    if (end - shared.begin() != 2 || shared[0] == shared[1]) return std::nullopt;
    std::set_symmetric_difference(a.begin(), a.begin() + 3, b.begin(), b.begin() + 3, own.begin());

    const auto at = [&](uint32_t vertex) { return mesh.vertices[vertex].position; };
    const Vec3 facing = (at(shared[1]) - at(own[0])).Cross(at(shared[0]) - at(own[0]));
    if (facing.Dot(mesh.GetPrimitiveNormal(first)) < 0) std::swap(shared[0], shared[1]);
    // Own and shared corners take turns, so the common edge becomes the diagonal: 0, 1, 3, 2 in
    // the example, or 0, 2, 3, 1 after the swap.
    return Mesh::Corners{ own[0], shared[0], own[1], shared[1] };
}

// Tries the pairs 0 and 1, 2 and 3, and so on. A pair without a common edge adds nothing, nor does
// a last triangle without a partner.
void AddQuads(const Mesh& triangles, Mesh& quads)
{
    for (int first = 0; first + 1 < triangles.CountPrimitives(); first += 2)
    {
        const auto corners = JoinTriangles(triangles, first);
        if (!corners) continue;
        // Read before the four vertices go in, so that it is the number of the first. Quads do not
        // share vertices here.
        const uint32_t base = quads.CountVertices();
        for (const uint32_t corner : *corners) quads.vertices.Edit().push_back(triangles.vertices[corner]);
        quads.AddPrimitive(base, base + 1, base + 2, base + 3);
    }
}

void AddTriangles(const Mesh& quads, Mesh& triangles)
{
    Mesh::Corners c{};
    for (int p = 0; p < quads.CountPrimitives(); p++)
    {
        if (!quads.GetCorners(p, c)) continue;
        // Cuts along the diagonal from corner 0 to 2, with the same winding as `Triangulate` uses
        // for drawing.
        triangles.AddPrimitive(c[0], c[2], c[1]);
        triangles.AddPrimitive(c[2], c[0], c[3]);
    }
    if (!triangles.indices.empty()) triangles.vertices = quads.vertices; // alone they would be taken for triangles
}

}

void Mesh::BakeMatrix(const Mat4& matrix)
{
    for (Vertex& vertex : vertices.Edit()) Carry(vertex, matrix);
    if (matrix.Determinant() < 0) ReverseCorners(0);
    ComputeBounds();
    GeometryChanged();
}

/// Takes over the source's vertices and primitives as they are. Gives the number of the first new vertex.
size_t Mesh::Append(const Mesh& source, bool mirrored)
{
    if (source.type != type) RuntimeError(u"Mesh polygon vertices do not match.");
    const size_t base = vertices.size(), firstprimitive = CountPrimitives();

    // Two meshes without indices can simply be strung together, but only if the target ends on a
    // whole primitive. With 4 vertices in a triangle mesh, 4 % 3 is 1, so the corners must be
    // listed and source corner 0 becomes 4.
    if (!indices.empty() || !source.indices.empty() || base % type != 0)
    {
        // Taken before this mesh's own indices change, since the source may be this mesh.
        const std::vector<uint32_t> corners = source.GetUsableIndices();
        ListCorners();
        std::vector<uint32_t>& edited = indices.Edit();
        edited.resize(firstprimitive * type); // an unfinished primitive would shift all that follow
        const auto added = edited.insert(edited.end(), corners.begin(), corners.end());
        std::for_each(added, edited.end(), [&](uint32_t& index) { index += static_cast<uint32_t>(base); });
    }
    const Core::SharedList<Vertex> added = source.vertices; // keeps them also when this is the source
    std::vector<Vertex>& edited = vertices.Edit();
    edited.insert(edited.end(), added.begin(), added.end());

    // Only the new primitives are turned; those before `firstprimitive` keep their winding.
    if (mirrored) ReverseCorners(firstprimitive);
    if (!edgeflags.empty()) edgeflags.resize(CountPrimitives(), static_cast<uint8_t>(EdgeFlags::ALL));
    return base;
}

// Must follow `Append` once the new vertices are in place. A `firstvertex` of 0 means the mesh was
// empty, so the bounds start anew from a point; otherwise the old ones only grow.
void Mesh::FinishAppend(size_t firstvertex)
{
    if (firstvertex == 0 && !vertices.empty()) bounds.min = bounds.max = vertices[0].position;
    for (const Vertex& vertex : std::span(vertices).subspan(firstvertex))
    {
        for (int axis = 0; axis < 3; axis++)
        {
            bounds.min[axis] = std::min(bounds.min[axis], vertex.position[axis]);
            bounds.max[axis] = std::max(bounds.max[axis], vertex.position[axis]);
        }
    }
    bounds.Update();
    GeometryChanged();
}

void Mesh::AppendTo(const std::shared_ptr<Mesh>& target) const
{
    target->FinishAppend(target->Append(*this, false));
}

void Mesh::AppendTo(const std::shared_ptr<Mesh>& target, const Mat4& matrix) const
{
    const size_t first = target->Append(*this, matrix.Determinant() < 0);
    for (Vertex& vertex : std::span(target->vertices.Edit()).subspan(first)) Carry(vertex, matrix);
    target->FinishAppend(first);
}

// Goes from the source's space through the common one into the destination's: a source at x = 5
// and a destination at x = 2 leave an offset of 3. Equal matrices take the plain form, which keeps
// the extras.
void Mesh::AppendTo(const std::shared_ptr<Mesh>& target, const Mat4& source, const Mat4& destination) const
{
    if (source == destination) return AppendTo(target);
    const size_t first = target->vertices.size();
    AppendTo(target, destination.Inverse() * source);
    std::ranges::for_each(std::span(target->vertices.Edit()).subspan(first), ResetExtras);
}

// Unlike the `Mat4` form this resets the extras, unless the matrix equals a default one.
void Mesh::AppendTo(const std::shared_ptr<Mesh>& target, const dMat4& matrix) const
{
    AppendTo(target, matrix, dMat4());
}

void Mesh::AppendTo(const std::shared_ptr<Mesh>& target, const dMat4& source, const dMat4& destination) const
{
    if (source == destination) return AppendTo(target);
    const dMat4 matrix = destination.Inverse() * source;
    const size_t first = target->Append(*this, matrix.Determinant() < 0);
    for (Vertex& vertex : std::span(target->vertices.Edit()).subspan(first))
    {
        Carry(vertex, matrix);
        ResetExtras(vertex);
    }
    target->FinishAppend(first);
}

// Gives null for any pair of types but triangles and quads, and also when the type would stay the
// same.
std::shared_ptr<Mesh> Mesh::Convert(int newtype) const
{
    const bool toquads = type == MESH_TRIANGLES && newtype == MESH_QUADS;
    if (!toquads && !(type == MESH_QUADS && newtype == MESH_TRIANGLES)) return nullptr;

    auto result = CreateMesh(newtype);
    (toquads ? AddQuads : AddTriangles)(*this, *result);
    // The corners keep their positions, so the old bounds still enclose them.
    result->bounds = bounds;
    result->SetSkinned(skinned);
    for (int slot = 0; slot < MATERIAL_SLOTS; slot++) result->SetMaterial(materials[slot], slot);
    result->guessedname = guessedname;
    result->MarkModified();
    return result;
}

}
