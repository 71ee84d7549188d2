/*
 * Works out what follows from a mesh's vertices and corners, moves and flips the geometry, and
 * answers questions about its shape. The updates walk the faces through ForEachFace, which passes
 * over those with missing vertices. Methods that change vertices take the list from Edit and
 * finish with MarkModified or GeometryChanged. When the bounds move, TellSharers puts a shared
 * mesh in the engine's set, and UpdateSharers later refreshes the boxes of its users. Pick builds
 * the collider on demand and turns its triangle numbers back into primitives of the mesh.
 */
#include "Core/GameEngine.h"
#include "Entities/Entity.h"
#include "Entities/PickInfo.h"
#include "Math/Mat3.h"
#include "Math/Math.h"
#include "Models/Mesh.h"
#include "Models/RequireIndex.h"
#include "Physics/MeshCollider.h"

#include <algorithm>
#include <utility>

namespace Corvane
{

namespace
{

using Corners = Mesh::Corners;

/// Calls `visit(corners)` for each triangle or quad whose vertices exist.
template<class F>
void ForEachFace(const Mesh& mesh, F visit)
{
    // Points and lines have no faces, so the visitor may count on at least three corners.
    if (mesh.type < MESH_TRIANGLES) return;
    Corners corners{};
    // The span looks into a local array that the next face overwrites, so a visitor must not keep
    // it.
    for (int p = 0, count = mesh.CountPrimitives(); p < count; p++)
        if (mesh.GetCorners(p, corners)) visit(std::span<const uint32_t>(corners.data(), mesh.type));
}

Vec3 GetNormal(const Mesh& mesh, std::span<const uint32_t> corners, int half = 0)
{
    const auto at = [&](int corner) { return mesh.vertices[corners[corner]].position; };
    // The cross product follows the right-hand rule, and its length is dropped: large and small
    // faces give equally long normals.
    const auto through = [&](int a, int b, int c) { return (at(b) - at(a)).Cross(at(c) - at(a)).Normalize(); };
    switch (mesh.type)
    {
    case MESH_LINES: return (at(0) - at(1)).Normalize();
    case MESH_TRIANGLES: return through(0, 1, 2);
    // Quads face the other way from triangles. With corners (0,0,0), (1,0,0), (1,1,0), (0,1,0)
    // half 0 gives (0,0,-1), whereas a triangle of the first three gives (0,0,1). The halves meet
    // along the diagonal from corner 1 to corner 3.
    case MESH_QUADS: return half == 0 ? through(0, 3, 1) : half == 1 ? through(1, 3, 2) : Vec3();
    default: return {};
    }
}

/// The corners of a primitive that a caller names; none when one of its vertices is missing.
std::span<const uint32_t> RequireCorners(const Mesh& mesh, int primitive, Corners& room)
{
    // A number out of range is the caller's mistake and is checked first; a missing vertex is a
    // state the mesh may be in and only gives an empty span. The span looks into `room`, which
    // must outlive it.
    RequireIndex(primitive, mesh.CountPrimitives());
    return { room.data(), mesh.GetCorners(primitive, room) ? size_t(mesh.type) : 0 };
}

bool IsCurved(const Mesh& mesh, std::span<const uint32_t> corners, float tolerance)
{
    const Vec3 normal = GetNormal(mesh, corners);
    if (mesh.type == MESH_QUADS)
    {
        const Vec3 other = GetNormal(mesh, corners, 1);
        // The test for equality comes first because two halves without area both have a zero
        // normal, whose dot product of 0 would otherwise count as a bend.
        if (normal != other && !(normal.Dot(other) > 1 - tolerance)) return true;
    }
    // With a tolerance of 0.1 a vertex normal whose dot product with the face normal is 0.9 or
    // less makes the face curved. Quads compare their vertices with the first half alone.
    return std::ranges::any_of(corners,
                               [&](uint32_t v) { return mesh.vertices[v].normal.Dot(normal) <= 1 - tolerance; });
}

/// The directions in which u and v grow on a triangle. False when it has none.
bool GetTangents(const Vertex& a, const Vertex& b, const Vertex& c, Vec3& tangent, Vec3& bitangent)
{
    const Vec3 e1 = b.position - a.position, e2 = c.position - a.position;
    const Vec2 d1 = b.texcoords.xy() - a.texcoords.xy(), d2 = c.texcoords.xy() - a.texcoords.xy();
    const float determinant = d1.x * d2.y - d2.x * d1.y;
    // Without area in texture space there is no direction in which u or v grows.
    if (!Differs(determinant, 0.0f)) return false;

    // Solving for the directions would divide by the determinant, but they are normalized anyway,
    // so its sign is enough. Edges (2,0,0) and (0,3,0) with texture steps (1,0) and (0,1) have
    // determinant 1 and give (1,0,0) and (0,1,0).
    const float sign = determinant > 0 ? 1 : -1;
    tangent = ((e1 * d2.y - e2 * d1.y) * sign).Normalize();
    bitangent = ((e2 * d1.x - e1 * d2.x) * sign).Normalize();
    return tangent != Vec3() && bitangent != Vec3();
}

/// The mean over a face's edges of their length in space for each unit of texture space.
float GetUVScale(const Mesh& mesh, std::span<const uint32_t> corners)
{
    float sum = 0;
    // Starting from the last corner brings in the edge that closes the face.
    const Vertex* previous = &mesh.vertices[corners.back()];
    for (const uint32_t corner : corners)
    {
        const Vertex& vertex = mesh.vertices[corner];
        const Vec4 step = vertex.texcoords - previous->texcoords;
        // All four texture components enter the length of the step. An edge 2 long that covers 0.5
        // in texture space counts as 4.
        sum += vertex.position.DistanceToPoint(previous->position) / std::hypot(step.xyz().Length(), step.w);
        previous = &vertex;
    }
    return sum / static_cast<float>(corners.size());
}

}

/// Who changes a mesh tells the model at hand, by its `UpdateBounds`, and cannot know the others that share it. There
/// may be thousands, and a change for each: they hear of all at once.
void Mesh::TellSharers()
{
    if (users.Size() > 1) GameEngine::Get()->reshapedmeshes.Insert(std::static_pointer_cast<Mesh>(Self()));
}

void Mesh::UpdateSharers()
{
    for (const auto& mesh : GameEngine::Get()->reshapedmeshes.Take())
        for (const auto& user : mesh->users.Lock()) user->UpdateBounds();
}

void Mesh::ComputeBounds()
{
    // The box starts at the first vertex rather than at the origin: x values 5 and 8 give 5 to 8,
    // not 0 to 8. Without vertices it is a point at the origin. Vertices that no primitive names
    // count too.
    Vec3 min = vertices.empty() ? Vec3() : vertices[0].position, max = min;
    for (const Vertex& vertex : vertices)
    {
        const Vec3& p = vertex.position;
        min = { std::min(min.x, p.x), std::min(min.y, p.y), std::min(min.z, p.z) };
        max = { std::max(max.x, p.x), std::max(max.y, p.y), std::max(max.z, p.z) };
    }
    bounds = Aabb(min, max);
}

void Mesh::UpdateBounds()
{
    ComputeBounds();
    if (!vertices.empty()) MarkModified();
    TellSharers();
}

void Mesh::UpdateNormals()
{
    if (type < MESH_TRIANGLES) return;
    std::vector<Vertex>& edited = vertices.Edit();
    ForEachFace(*this,
                [&](std::span<const uint32_t> corners)
                {
                    // Unit normals are summed, so each face weighs the same whatever its size. A
                    // quad adds only the normal of its first half.
                    const Vec3 normal = GetNormal(*this, corners);
                    for (const uint32_t corner : corners) edited[corner].normal += normal;
                });
    for (Vertex& vertex : edited) vertex.normal = vertex.normal.Normalize();
    // Tangents are derived from positions and texture coordinates, not from the normals just made.
    ComputeTangents();
    MarkModified();
}

/// A vertex takes the tangents of the first face that reaches it. Without a new one the list stays as it is, shared.
void Mesh::ComputeTangents()
{
    std::vector<uint8_t> done(vertices.size());
    ForEachFace(*this,
                [&](std::span<const uint32_t> corners)
                {
                    // A face whose corners are all served is left before the costlier work.
                    if (std::ranges::all_of(corners, [&](uint32_t corner) { return done[corner]; })) return;
                    Vec3 tangent, bitangent;
                    const Vertex &a = vertices[corners[0]], &b = vertices[corners[1]], &c = vertices[corners[2]];
                    // The corners stay unmarked, so that a later face with usable texture
                    // coordinates can still serve them.
                    if (!GetTangents(a, b, c, tangent, bitangent)) return;
                    for (const uint32_t corner : corners)
                    {
                        // A quad's fourth corner takes the tangents of the first three. Corners
                        // that an earlier face has served keep theirs.
                        if (std::exchange(done[corner], 1)) continue;
                        // Comparing before calling Edit is what keeps an unchanged list shared.
                        // The vertex is looked up anew each time, as Edit may replace the list.
                        if (vertices[corner].tangent == tangent && vertices[corner].bitangent == bitangent) continue;
                        Vertex& vertex = vertices.Edit()[corner];
                        vertex.tangent = tangent;
                        vertex.bitangent = bitangent;
                    }
                });
}

bool Mesh::UpdateTangents()
{
    if (type < MESH_TRIANGLES) return false;
    ComputeTangents();
    MarkModified();
    return true;
}

void Mesh::UpdateDisplacement()
{
    if (type < MESH_TRIANGLES) return;
    std::vector<std::pair<uint32_t, uint32_t>> edges;
    edges.reserve(CountCorners());
    ForEachFace(*this,
                [&](std::span<const uint32_t> corners)
                {
                    // The smaller number goes first, so that neighbours running along an edge in
                    // opposite directions record the same pair. Edges match by vertex number, not
                    // position: a seam with doubled vertices counts as a border.
                    for (int k = 0; k < type; k++) edges.push_back(std::minmax(corners[k], corners[(k + 1) % type]));
                });
    std::ranges::sort(edges);

    std::vector<Vertex>& edited = vertices.Edit();
    for (Vertex& vertex : edited) vertex.displacement = 1;
    for (size_t i = 0; i < edges.size(); i++)
    {
        // After sorting, equal pairs lie side by side, so a look at both neighbours tells whether
        // an edge occurs once. For triangles 0 1 2 and 2 1 3 only the pair 1 2 occurs twice; the
        // other four edges are borders, and all four vertices get 0.
        const bool shared = (i > 0 && edges[i - 1] == edges[i]) || (i + 1 < edges.size() && edges[i + 1] == edges[i]);
        if (!shared) edited[edges[i].first].displacement = edited[edges[i].second].displacement = 0;
    }
    MarkModified();
}

void Mesh::UpdateUVScale(bool uniform)
{
    if (type < MESH_TRIANGLES) return;
    struct Mean
    {
        double sum = 0;
        int count = 0;
    };
    // Either one mean for the whole mesh or one for each vertex. Faces with scales 2 and 4 that
    // meet in a vertex give it 3.
    std::vector<Mean> means(uniform ? 1 : vertices.size());
    ForEachFace(*this,
                [&](std::span<const uint32_t> corners)
                {
                    const float scale = GetUVScale(*this, corners);
                    for (const uint32_t corner : corners)
                    {
                        Mean& mean = means[uniform ? 0 : corner];
                        mean.sum += scale;
                        mean.count++;
                    }
                });
    std::vector<Vertex>& edited = vertices.Edit();
    for (size_t v = 0; v < edited.size(); v++)
    {
        const Mean& mean = means[uniform ? 0 : v];
        // A vertex that no face reaches keeps its scale, unless the mean is uniform and at least
        // one face exists.
        if (mean.count > 0) edited[v].uvscale = static_cast<float>(mean.sum / mean.count);
    }
    MarkModified();
}

void Mesh::Rebuild()
{
    UpdateBounds();
    UpdateTangents();
    UpdateDisplacement();
    // UpdateBounds does not mark a mesh without vertices, and the other two return early for
    // points and lines; this marks it in each case.
    MarkModified();
}

void Mesh::Transform(const Mat4& matrix)
{
    // Normals and tangents are directions, so they must not take part in the translation.
    const Mat3 axes(matrix);
    for (Vertex& vertex : vertices.Edit())
    {
        vertex.position = matrix * vertex.position;
        for (Vec3* direction : { &vertex.normal, &vertex.tangent, &vertex.bitangent }) *direction = axes * *direction;
    }
    // A turned box would no longer fit its contents tightly, so the bounds are measured from the
    // moved vertices.
    ComputeBounds();
    GeometryChanged();
    TellSharers();
}

void Mesh::Translate(float x, float y, float z)
{
    const Vec3 offset(x, y, z);
    for (Vertex& vertex : vertices.Edit()) vertex.position += offset;
    // Moving the box along saves a pass over the vertices. It is right only if the bounds were up
    // to date before.
    for (Vec3* point : { &bounds.min, &bounds.max, &bounds.center }) *point += offset;
    GeometryChanged();
    TellSharers();
}

void Mesh::Rotate(float pitch, float yaw, float roll)
{
    Mat4 matrix;
    matrix.MakeRotation(pitch, yaw, roll);
    Transform(matrix);
}

void Mesh::Scale(float x, float y, float z)
{
    Mat4 matrix;
    matrix.MakeScale(Vec3(x, y, z));
    Transform(matrix);
}

void Mesh::Recenter(bool x, bool y, bool z)
{
    bounds.Update();
    // A centre at x = 3 moves the vertices by -3 along x. An axis that is not asked for keeps its
    // place.
    if (x || y || z) Translate(x ? -bounds.center.x : 0, y ? -bounds.center.y : 0, z ? -bounds.center.z : 0);
    bounds.Update();
}

void Mesh::ReverseCorners(size_t firstprimitive)
{
    if (type < MESH_TRIANGLES) return;
    const auto reverse = [&](auto& corners)
    {
        // Swapping the first and third corner reverses the order in triangles and quads alike: a b
        // c d becomes c b a d, the same ring run backwards. Starting at a given primitive leaves
        // the ones before it alone.
        for (size_t first = firstprimitive * type; first + type <= corners.size(); first += type)
            std::swap(corners[first], corners[first + 2]);
    };
    // Without indices the vertices are the corners, so whole vertices change places.
    indices.empty() ? reverse(vertices.Edit()) : reverse(indices.Edit());
}

void Mesh::FlipFaces()
{
    // Corner number 2 exists in triangles and quads only, so this turns away points and lines.
    RequireIndex(2, type);
    ReverseCorners(0);
    for (Vertex& vertex : vertices.Edit()) vertex.normal = -vertex.normal;
    GeometryChanged();
}

Vec3 Mesh::GetPrimitiveNormal(int primitive, int half) const
{
    Corners room{};
    const auto corners = RequireCorners(*this, primitive, room);
    return corners.empty() ? Vec3() : GetNormal(*this, corners, half);
}

float Mesh::GetAverageEdgeLength() const
{
    float sum = 0, count = 0;
    for (size_t i = 0; i + 3 <= indices.size(); i += 3)
    {
        if (std::max({ indices[i], indices[i + 1], indices[i + 2] }) >= vertices.size()) continue;
        const Vec3 a = vertices[indices[i]].position, b = vertices[indices[i + 1]].position;
        const Vec3 c = vertices[indices[i + 2]].position;
        // Only the longest side of each triangle enters the mean: one with sides 3, 4 and 5 counts
        // as 5.
        sum += std::max({ a.DistanceToPoint(b), b.DistanceToPoint(c), c.DistanceToPoint(a) });
        count++;
    }
    return sum / count;
}

bool Mesh::IsPrimitiveFlat(int primitive, float tolerance) const
{
    Corners room{};
    const Vec3 normal = GetPrimitiveNormal(primitive);
    // A primitive with a missing vertex has no corners to object and counts as flat. The
    // comparison is strict here but not in IsCurved, so a dot product of exactly 1 - tolerance
    // passes both tests.
    return std::ranges::none_of(RequireCorners(*this, primitive, room),
                                [&](uint32_t v) { return vertices[v].normal.Dot(normal) < 1 - tolerance; });
}

bool Mesh::IsPrimitiveCurved(int primitive, float tolerance) const
{
    Corners room{};
    const auto corners = RequireCorners(*this, primitive, room);
    return corners.size() >= 3 && IsCurved(*this, corners, tolerance);
}

bool Mesh::IsPrimitiveAltFlat(int primitive) const
{
    Corners room{};
    const auto corners = RequireCorners(*this, primitive, room);
    if (corners.size() < 3) return false;
    const Vec3 normal = GetNormal(*this, corners);
    // For unit vectors 0.99 allows about 8 degrees between them.
    const auto agrees = [&](const Vec3& direction) { return direction.Dot(normal) >= 0.99f; };
    // An alternate normal shorter than 0.01 counts as not set, and the ordinary one stands in for
    // it.
    const auto isflat = [&](uint32_t v)
    { return agrees(vertices[v].altnormal.Length() < 0.01f ? vertices[v].normal : vertices[v].altnormal); };
    return (type != MESH_QUADS || agrees(GetNormal(*this, corners, 1))) && std::ranges::all_of(corners, isflat);
}

bool Mesh::IsVertexCurved(int vertex, float tolerance) const
{
    RequireIndex(vertex, vertices.size());
    const Vertex& own = vertices[vertex];
    // Vertices doubled at one place, for a texture seam say, count as the same one when their
    // normals agree. The tolerance serves both as a distance and as a margin for the dot product.
    // Comparing addresses lets the vertex match itself even with a zero normal.
    const auto isalike = [&](uint32_t v)
    {
        const Vertex& other = vertices[v];
        return &other == &own || (other.position.DistanceToPoint(own.position) <= tolerance &&
                                  other.normal.Dot(own.normal) >= 1 - tolerance);
    };
    bool curved = false;
    ForEachFace(*this, [&](std::span<const uint32_t> corners)
                { curved = curved || (std::ranges::any_of(corners, isalike) && IsCurved(*this, corners, tolerance)); });
    return curved;
}

bool Mesh::IsHardEdge(int a, int b, float tolerance) const
{
    const Vec3 first = GetVertexNormal(a), second = GetVertexNormal(b), none;
    // A zero normal has no direction to compare, so the edge is hard unless both are zero.
    if (first == none || second == none) return first != second;
    // Because of the absolute value, opposite normals count as soft.
    return std::abs(first.Dot(second)) < 1 - tolerance;
}

bool Mesh::BuildCollider()
{
    const std::vector<uint32_t> usable = GetUsableIndices();
    // The collider numbers only the primitives it was given. Once one is left out, its numbers
    // differ from the mesh's, and Pick has to translate them.
    collidergaps = usable.size() / type != size_t(CountPrimitives());
    collider = std::make_shared<MeshCollider>();
    // A failed build leaves no collider, so the next pick tries again.
    if (!collider->Build(vertices, usable, type)) collider = nullptr;
    return collider != nullptr;
}

/// The primitive that has this number among those whose vertices exist.
int Mesh::FindUsablePrimitive(int number) const
{
    Corners corners;
    // The number goes down only at primitives that exist in full, because && skips the rest for
    // the others.
    for (int p = 0; p < CountPrimitives(); p++)
        if (GetCorners(p, corners) && number-- == 0) return p;
    return -1;
}

bool Mesh::Pick(const Vec3& p0, const Vec3& p1, PickInfo& pick, float radius, bool closest, const Mat4& matrix)
{
    if (type < MESH_TRIANGLES || (!collider && !BuildCollider())) return false;
    if (!collider->Pick(p0, p1, radius, closest, pick, matrix)) return false;
    // Halving has to come before the translation, which counts whole quads. If quad 1 of four
    // lacks a vertex, the collider holds quads 0, 2 and 3; its triangle 3 becomes usable quad 1,
    // which is primitive 2 of the mesh.
    if (type == MESH_QUADS) pick.primitive /= 2; // the collider counts triangles
    if (collidergaps) pick.primitive = FindUsablePrimitive(pick.primitive);
    pick.mesh = std::static_pointer_cast<Mesh>(Self());
    return true;
}

}
