/*
 * Sends meshes to their mirrors on the render side. `SendChanges` calls `Submit` for a modified
 * mesh, which first brings bounds, tangents, edge flags and bone weights up to date. It then
 * either packs and posts the data with `Send` or, for a mesh marked as common, lets the mirror
 * adopt that of an equal mesh found by `FindOriginal`.
 */
#include "Core/GameEngine.h"
#include "Models/Mesh.h"
#include "Models/VertexPacking.h"
#include "Rendering/OpenGL/RenderMesh.h"

#include <unordered_map>
#include <utility>

namespace Corvane
{

using Render::RenderMesh;

namespace
{

// Needs whole quads, four indices each. Quad 10 11 12 13 becomes 10 12 11 and 10 13 12.
std::vector<uint32_t> Triangulate(const std::vector<uint32_t>& quads)
{
    std::vector<uint32_t> triangles;
    triangles.reserve(quads.size() / 4 * 6);
    for (size_t first = 0; first < quads.size(); first += 4)
        for (const int corner : { 0, 2, 1, 0, 3, 2 }) triangles.push_back(quads[first + corner]);
    return triangles;
}

/// The flags of the primitives that are sent; none when the mesh has none.
std::vector<uint32_t> WidenEdgeFlags(const Mesh& mesh)
{
    std::vector<uint32_t> flags;
    flags.reserve(mesh.edgeflags.size());
    Mesh::Corners corners;
    // Primitives whose corners cannot be had are passed over, so that the flags stay in step with
    // what is drawn.
    for (size_t p = 0; p < mesh.edgeflags.size(); p++)
        if (mesh.GetCorners(p, corners)) flags.push_back(mesh.edgeflags[p]);
    return flags;
}

void Send(const Mesh& mesh, const std::shared_ptr<RenderMesh>& mirror)
{
    std::vector<Render::GPUVertex> packed;
    packed.reserve(mesh.vertices.size());
    for (const Vertex& vertex : mesh.vertices) packed.push_back(PackVertex(vertex, mesh.GetSkinned()));
    std::vector<uint32_t> corners = mesh.GetUsableIndices();
    std::vector<uint32_t> triangles = mesh.type == MESH_QUADS ? Triangulate(corners) : std::vector<uint32_t>();
    // Must be summed before the vectors are moved away below.
    const size_t bytes = packed.size() * sizeof(Render::GPUVertex) + corners.size() * sizeof(uint32_t);
    GameEngine::Get()->pendingpixels += bytes; // they would pile up as pixels do
    Post(mirror, &RenderMesh::Modify, std::move(packed), std::move(corners), std::move(triangles), mesh.bounds.min,
         mesh.bounds.max, WidenEdgeFlags(mesh));
}

/// All that `Send` reads of a mesh without bones.
struct Geometry
{
    explicit Geometry(const Mesh& mesh)
        : type(mesh.type), vertices(mesh.vertices), indices(mesh.indices), edgeflags(mesh.edgeflags)
    {
    }

    bool IsOf(const Mesh& mesh) const
    {
        return type == mesh.type && indices == mesh.indices && edgeflags == mesh.edgeflags && vertices == mesh.vertices;
    }

    int type;
    Core::SharedList<Vertex> vertices;
    Core::SharedList<uint32_t> indices;
    std::vector<uint8_t> edgeflags;
};

/// The mirror whose place in the shared buffers all equal meshes use. The first of its kind gets none, for most have no
/// second.
std::shared_ptr<RenderMesh> FindOriginal(const Mesh& mesh)
{
    static auto& originals = *new std::unordered_map<const Vertex*, std::weak_ptr<RenderMesh>>;
    static size_t limit = 64; // of the entries, before those without an original are removed
    if (originals.size() >= limit)
    {
        // This also drops entries whose mesh has met no equal yet; the next equal one then counts
        // as the first again. If 20 entries remain, the next sweep waits for 104.
        std::erase_if(originals, [](const auto& entry) { return entry.second.expired(); });
        limit = 2 * originals.size() + 64;
    }
    // The first mesh leaves an empty entry and sends itself, the second creates the original, and
    // later ones find it.
    const auto [entry, isnew] = originals.try_emplace(mesh.vertices.data()); // which equal meshes share
    if (isnew) return nullptr;
    // Meshes with the same vertices may differ in indices, type or edge flags, so the rest is
    // compared before sharing.
    if (const auto known = entry->second.lock())
        return static_cast<const Geometry*>(known->source.get())->IsOf(mesh) ? known : nullptr;

    const auto original = std::make_shared<RenderMesh>(mesh.type);
    original->source = std::make_shared<Geometry>(mesh);
    entry->second = original;
    Send(mesh, original);
    return original;
}

}

void Mesh::ShareWithEqual()
{
    rendermesh->common = true;
    vertices.Unite();
    indices.Unite();
}

void Mesh::SendChanges()
{
    if (std::exchange(lookchanged, false)) RefreshShadows();
    if (modified) Submit();
}

void Mesh::Submit()
{
    const bool first = !std::exchange(submitted, true);
    if (std::exchange(modified, false) && !lookchanged) GameEngine::Get()->modifiedmeshes.Erase(this);
    ComputeBounds();
    ComputeTangents();
    if (!edgeflags.empty()) edgeflags.resize(CountPrimitives(), static_cast<uint8_t>(EdgeFlags::ALL));
    // `Edit` is called only for a negative weight, since editing parts a shared list from its
    // equals.
    for (size_t v = 0; v < vertices.size(); v++)
        for (size_t k = 0; k < vertices[v].boneweights.size(); k++)
            if (vertices[v].boneweights[k] < 0) vertices.Edit()[v].boneweights[k] = 0;

    if (first && rendermesh->common) ShareWithEqual(); // equal edits, and what stands above, have parted them
    // Skinned meshes are left out, as `Geometry` does not compare skinning.
    const auto original = first && rendermesh->common && !skinned ? FindOriginal(*this) : nullptr;
    original ? Post(rendermesh, &RenderMesh::Adopt, original) : Send(*this, rendermesh);
}

}
