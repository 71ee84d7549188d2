/*
 * Turns the primitives of a glTF mesh into lists of points, lines or triangles in the engine's
 * space. Source hides whether an array is packed with Draco or stored plainly. Indices are read
 * first, because they decide which vertices are needed; Source then narrows its attributes to
 * those, and only they are read, mirrored in x. The result can be moved with Transform and is
 * finally given up to a mesh by TakeMesh.
 */
#include "Loaders/Models/Gltf/GltfGeometry.h"

#include "Loaders/Models/Gltf/GltfDraco.h"
#include "Math/Math.h"

#include <numeric>

namespace Corvane::Gltf
{

namespace
{

/// The arrays of a primitive, wherever they are stored.
class Source
{
public:
    Source(File& file, const json& primitive) : file(file), primitive(primitive)
    {
        // Has to precede the first Find, which looks among the packed attributes before the plain
        // ones.
        if (!GetExtension(primitive, DRACO_EXTENSION).is_null()) draco.emplace(file, primitive);
        positions = Find("POSITION", 3, 3);
        stored = positions.count;
        // Keeps every vertex number well inside the 32 bits of an index.
        if (stored > INT32_MAX) RefuseModel("a mesh has too many vertices");
    }

    bool Has(const char* name) const { return !GetValue(GetObject(primitive, "attributes"), name).is_null(); }

    Accessor Get(const char* name, int leastwidth, int mostwidth) const
    {
        const Accessor accessor = Find(name, leastwidth, mostwidth);
        // Compared with the count in the file, not with positions.count, which Choose changes.
        // Together with the selection below this keeps each attribute as long as the positions, so
        // callers may index vertices by it.
        if (accessor && accessor.count != stored) RefuseModel("the attributes of a mesh differ in length");
        return accessor && !chosen.empty() ? accessor.Select(chosen) : accessor;
    }

    /// From now on the attributes hold these vertices, in this order.
    void Choose(std::vector<uint32_t> vertices)
    {
        // Meant to be called once: a second call would select from positions already narrowed, but
        // from the full length of the other attributes. An empty choice would mean all vertices.
        chosen = std::move(vertices);
        positions = positions.Select(chosen);
    }

    // Draco yields a plain list of triangles, so a "mode" that says strip must not be applied to
    // it again.
    uint64_t GetMode() const { return draco ? uint64_t(TRIANGLES) : GetCount(primitive, "mode", TRIANGLES); }

    std::vector<uint32_t> GetIndices() const
    {
        if (draco) return draco->GetIndices();
        const Accessor indices = file.GetAccessor(primitive, "indices", 1, 1);
        // Charged before the numbers are copied. Without "indices" each stored vertex is one
        // corner, in order.
        file.Charge(indices ? indices.count : stored);
        if (indices) return indices.GetIntegers();
        std::vector<uint32_t> all(stored);
        std::iota(all.begin(), all.end(), 0);
        return all;
    }

    Accessor positions;

private:
    Accessor Find(const char* name, int leastwidth, int mostwidth) const
    {
        const Accessor packed = draco ? draco->GetAttribute(name, leastwidth, mostwidth) : Accessor();
        // An attribute that is not packed may still be stored plainly beside the packed ones.
        return packed ? packed : file.GetAccessor(GetObject(primitive, "attributes"), name, leastwidth, mostwidth);
    }

    File& file;
    const json& primitive;
    std::optional<DracoPrimitive> draco;
    size_t stored = 0;            // vertices in the file
    std::vector<uint32_t> chosen; // empty for all
};

using Pair = std::array<float, 2>;
using Triple = std::array<float, 3>;
using Quadruple = std::array<float, 4>;

// Needs a multiple of three indices. Turns 0, 1, 2 into 2, 1, 0, which reverses the winding.
void ReverseTriangles(std::vector<uint32_t>& indices)
{
    for (size_t first = 0; first < indices.size(); first += 3) std::swap(indices[first], indices[first + 2]);
}

/// Strips, fans and loops as lists.
std::vector<uint32_t> MakeList(std::vector<uint32_t> corners, uint64_t mode)
{
    // In a strip every second triangle swaps its last two corners to keep the winding: corners 0
    // to 3 give 0, 1, 2 and 1, 3, 2. A fan over them gives 1, 2, 0 and 2, 3, 0.
    std::vector<uint32_t> list;
    if (mode == LINE_LOOP && corners.size() > 1) corners.push_back(corners[0]);
    if (mode == LINE_LOOP || mode == LINE_STRIP)
        for (size_t i = 1; i < corners.size(); i++) list.insert(list.end(), { corners[i - 1], corners[i] });
    else if (mode == TRIANGLE_STRIP)
        for (size_t i = 2; i < corners.size(); i++)
            list.insert(list.end(), { corners[i - 2], corners[i - 1 + i % 2], corners[i - i % 2] });
    else if (mode == TRIANGLE_FAN)
        for (size_t i = 2; i < corners.size(); i++) list.insert(list.end(), { corners[i - 1], corners[i], corners[0] });
    else
        return corners;
    return list;
}

void ReadIndices(const Source& source, Geometry& geometry)
{
    const uint64_t mode = source.GetMode();
    if (mode > TRIANGLE_FAN) RefuseModel("a primitive's mode is unknown");
    std::vector<uint32_t> corners = source.GetIndices();
    // Draco's indices arrive unchecked too, so this is the test that later lookups by index rely
    // on. An empty list has no maximum.
    if (!corners.empty() && std::ranges::max(corners) >= source.positions.count)
        RefuseModel("an index names no vertex");

    geometry.type = mode == POINTS ? MESH_POINTS : mode < TRIANGLES ? MESH_LINES : MESH_TRIANGLES;
    geometry.indices = MakeList(std::move(corners), mode);
    // The type doubles as the number of corners per element. Leftover corners are dropped: 8
    // corners of triangles become 8 / 3 * 3 = 6.
    geometry.indices.resize(geometry.indices.size() / geometry.type * geometry.type);
    // Mirroring the positions in x turns every face around, and this turns it back.
    if (geometry.type == MESH_TRIANGLES) ReverseTriangles(geometry.indices);
}

void ReadTexCoords(const Source& source, const Mapping& mapping, std::vector<Vertex>& vertices)
{
    // Scale comes first, then rotation, then offset. With a quarter turn, scale 1 and no offset,
    // (1, 0) becomes (0, -1).
    const float cos = std::cos(mapping.rotation), sin = std::sin(mapping.rotation);
    const auto first = [&](size_t i, const Pair& given)
    {
        const float u = given[0] * mapping.scale.x, v = given[1] * mapping.scale.y;
        vertices[i].texcoords.x = u * cos + v * sin + mapping.offset.x;
        vertices[i].texcoords.y = v * cos - u * sin + mapping.offset.y;
    };
    const auto second = [&](size_t i, const Pair& given)
    {
        vertices[i].texcoords.z = given[0];
        vertices[i].texcoords.w = given[1];
    };
    // The first pair comes from the set that the material's mapping names, the second from set 1,
    // untransformed.
    source.Get(("TEXCOORD_" + std::to_string(mapping.set)).c_str(), 2, 2).ForEach<float, 2>(first);
    source.Get("TEXCOORD_1", 2, 2).ForEach<float, 2>(second);
}

std::vector<Vertex> ReadVertices(const Source& source, const Mapping& mapping)
{
    std::vector<Vertex> vertices;
    vertices.reserve(source.positions.count);
    // Comes first because it creates the vertices; the attributes after it only fill them in by
    // number.
    source.positions.ForEach<float, 3>([&](size_t, const Triple& p)
                                       { vertices.emplace_back().position = Mirror(Vec3(p[0], p[1], p[2])); });
    source.Get("NORMAL", 3, 3)
        .ForEach<float, 3>([&](size_t i, const Triple& n) { vertices[i].normal = Mirror(Vec3(n[0], n[1], n[2])); });
    ReadTexCoords(source, mapping, vertices);
    const Accessor colors = source.Get("COLOR_0", 3, 4);
    // Three components carry no alpha, so it is set to 1, whatever stands in the fourth place.
    colors.ForEach<float, 4>([&](size_t i, const Quadruple& c)
                             { vertices[i].color = Vec4(c[0], c[1], c[2], colors.width == 4 ? c[3] : 1); });
    return vertices;
}

/// A vertex without any weight follows the joint that it names first.
Quadruple Normalize(Quadruple weights)
{
    // The comparison is false for NaN as well, so that becomes 0 like a negative weight.
    for (float& weight : weights) weight = weight > 0 ? weight : 0;
    const float sum = weights[0] + weights[1] + weights[2] + weights[3];
    // Catches sums of zero, subnormal ones and infinity, none of which can be divided by sensibly.
    // Otherwise 2, 1, 1, 0 becomes 0.5, 0.25, 0.25, 0.
    if (!std::isnormal(sum)) return { 1, 0, 0, 0 };
    for (float& weight : weights) weight /= sum;
    return weights;
}

void ReadInfluences(const Source& source, Geometry& geometry)
{
    geometry.joints.resize(geometry.vertices.size());
    const Accessor joints = source.Get("JOINTS_0", 4, 4);
    const std::vector<uint32_t> numbers = joints ? joints.GetIntegers() : std::vector<uint32_t>();
    // The numbers lie flat, four to a vertex: number 6 is slot 2 of vertex 1.
    for (size_t i = 0; i < numbers.size(); i++) geometry.joints[i / 4][i % 4] = numbers[i];
    source.Get("WEIGHTS_0", 4, 4)
        .ForEach<float, 4>([&](size_t i, const Quadruple& weights) { geometry.vertices[i].boneweights = weights; });
    for (Vertex& vertex : geometry.vertices) vertex.boneweights = Normalize(vertex.boneweights);
}

/// Gives each corner a vertex of its own, and returns the vertices that they had.
std::vector<uint32_t> SeparateCorners(std::vector<uint32_t>& indices)
{
    // Indices 5, 2, 5 become 0, 1, 2, and 5, 2, 5 is returned for Source to choose by.
    std::vector<uint32_t> former = indices;
    std::iota(indices.begin(), indices.end(), 0);
    return former;
}

/// Numbers the vertices that are in use from 0 on, and returns their former numbers. Many files give all primitives one
/// long list of vertices, of which each needs a few.
std::vector<uint32_t> RenumberUsed(std::vector<uint32_t>& indices)
{
    std::vector<uint32_t> used = indices;
    std::ranges::sort(used);
    used.erase(std::unique(used.begin(), used.end()), used.end());
    // The search always finds its number, as the list was made from these indices: 7, 3, 7 gives
    // the list 3, 7 and the indices 1, 0, 1.
    for (uint32_t& index : indices) index = static_cast<uint32_t>(std::ranges::lower_bound(used, index) - used.begin());
    return used;
}

// Relies on SeparateCorners: each three vertices in a row are one face. The winding was reversed
// along with the mirroring, so the product still points to the file's front side.
void SetFaceNormals(std::vector<Vertex>& corners)
{
    for (size_t first = 0; first < corners.size(); first += 3)
    {
        Vertex &a = corners[first], &b = corners[first + 1], &c = corners[first + 2];
        a.normal = b.normal = c.normal = (b.position - a.position).Cross(c.position - a.position).Normalize();
    }
}

/// Without indices when there is nothing to draw.
Geometry ReadPrimitive(File& file, Materials& materials, const json& primitive, bool skinned)
{
    Geometry geometry;
    Source source(file, primitive);
    if (source.positions) ReadIndices(source, geometry);
    if (geometry.indices.empty()) return geometry;

    const bool flat = geometry.type == MESH_TRIANGLES && !source.Has("NORMAL");
    // A shared vertex can hold only one normal, so flat faces need separate corners. Otherwise
    // vertices are renumbered only when there are fewer indices than vertices: 6 indices into
    // 10,000 vertices leave at most 6.
    if (flat)
        source.Choose(SeparateCorners(geometry.indices));
    else if (geometry.indices.size() < source.positions.count)
        source.Choose(RenumberUsed(geometry.indices));

    const Look& look = materials.Get(primitive);
    geometry.material = look.material;
    geometry.vertices = ReadVertices(source, look.mapping);
    if (skinned) ReadInfluences(source, geometry);
    // Needs the positions, so it has to follow ReadVertices.
    if (flat) SetFaceNormals(geometry.vertices);

    if (skinned && source.Has("WEIGHTS_1")) file.Omit("more than four weights");
    if (!GetList(primitive, "targets").empty()) file.Omit("morph targets");
    return geometry;
}

}

std::vector<Geometry> ReadGeometry(File& file, Materials& materials, const json& mesh, bool skinned)
{
    std::vector<Geometry> list;
    for (const json& primitive : GetList(mesh, "primitives"))
    {
        Geometry geometry = ReadPrimitive(file, materials, primitive, skinned);
        geometry.name = GetString(mesh, "name");
        if (!geometry.indices.empty()) list.push_back(std::move(geometry));
    }
    return list;
}

Vec3 TransformDirection(const Vec3& normal, const Mat4& matrix)
{
    const Vec3 i = matrix.i.xyz(), j = matrix.j.xyz(), k = matrix.k.xyz();
    // The cross products of the columns are the inverse transpose times the determinant. Scaling x
    // by 2 turns the normal (1, 1, 0) into (1, 2, 0) before it is normalized.
    const Vec3 turned = (j.Cross(k) * normal.x + k.Cross(i) * normal.y + i.Cross(j) * normal.z).Normalize();
    // A negative determinant has flipped the product, which is undone here.
    return matrix.Determinant() < 0 ? -turned : turned;
}

void Geometry::Transform(const Mat4& matrix)
{
    for (Vertex& vertex : vertices)
    {
        vertex.position = matrix * vertex.position;
        vertex.normal = TransformDirection(vertex.normal, matrix);
    }
    if (type == MESH_TRIANGLES && matrix.Determinant() < 0) ReverseTriangles(indices);
}

std::shared_ptr<Mesh> Geometry::TakeMesh()
{
    // Has to precede the moves below, which empty both arrays; the geometry can therefore give its
    // mesh only once.
    if (!std::ranges::all_of(vertices, [](const Vertex& vertex) { return IsFinite(vertex.position); }))
        RefuseModel("a position is not finite");
    const auto mesh = CreateMesh(type, std::move(vertices), std::move(indices));
    mesh->name = name;
    mesh->SetMaterial(material);
    return mesh;
}

}
