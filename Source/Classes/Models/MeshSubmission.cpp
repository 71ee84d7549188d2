#include "Core/GameEngine.h"
#include "Models/Mesh.h"
#include "Models/VertexPacking.h"
#include "Rendering/OpenGL/RenderMesh.h"

#include <utility>

namespace Corvane
{

namespace
{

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
    for (size_t p = 0; p < mesh.edgeflags.size(); p++)
        if (mesh.GetCorners(p, corners)) flags.push_back(mesh.edgeflags[p]);
    return flags;
}

}

void Mesh::Submit()
{
    submitted = true;
    if (std::exchange(modified, false)) GameEngine::Get()->modifiedmeshes.Erase(this);
    ComputeBounds();
    ComputeTangents();
    if (!edgeflags.empty()) edgeflags.resize(CountPrimitives(), static_cast<uint8_t>(EdgeFlags::ALL));

    std::vector<Render::GPUVertex> packed;
    packed.reserve(vertices.size());
    for (Vertex& vertex : vertices)
    {
        for (float& weight : vertex.boneweights)
            if (weight < 0) weight = 0;
        packed.push_back(PackVertex(vertex, skinned));
    }
    std::vector<uint32_t> corners = GetUsableIndices();
    std::vector<uint32_t> triangles = type == MESH_QUADS ? Triangulate(corners) : std::vector<uint32_t>();
    Post(rendermesh, &Render::RenderMesh::Modify, std::move(packed), std::move(corners), std::move(triangles),
         bounds.min, bounds.max, WidenEdgeFlags(*this));
}

}
