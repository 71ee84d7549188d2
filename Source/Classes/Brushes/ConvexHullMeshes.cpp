// The meshes with which editing tools show a hull.

#include "Brushes/ConvexHull.h"
#include "Models/Mesh.h"

namespace Corvane::Core
{

void ConvexHull::BuildEditMeshes()
{
    BuildPointMesh();
    mergedmesh = CreateMesh(MESH_TRIANGLES);
    for (const auto& face : faces)
    {
        if (!face->polygonmesh) face->BuildMesh();
        // Taken before the append, so it is the face's first vertex in the merged mesh. Two
        // visible faces with 4 mesh vertices each start at 0 and 4.
        face->facemeshstart = face->hidden ? -1 : mergedmesh->CountVertices();
        if (!face->hidden) face->polygonmesh->AppendTo(mergedmesh);
    }
}

void ConvexHull::BuildPointMesh()
{
    std::vector<Vertex> points;
    // One point for each vertex in the same order, so MoveMeshVertices can use a hull index as a
    // mesh index.
    for (const Vec3& position : vertices) points.emplace_back(position, Vec3(), Vec2(), 1);

    std::vector<uint32_t> ends;
    // An edge is left out only when both of its faces are hidden.
    for (const auto& edge : edges)
        if (!edge->faces[0]->hidden || !edge->faces[1]->hidden)
            ends.insert(ends.end(), edge->indices.begin(), edge->indices.end());
    pointmesh = CreateMesh(MESH_POINTS, std::move(points), std::move(ends));
}

void ConvexHull::BuildMaterialMeshes()
{
    // Starts afresh, so that hidden faces do not keep places in meshes that are gone.
    ClearMaterialMeshes();
    for (const auto& face : faces)
    {
        if (face->hidden) continue;
        if (!face->polygonmesh) face->BuildMesh();
        face->materialmeshindex = FindMaterialMesh(face->materials[0]);
        if (face->materialmeshindex < 0)
        {
            face->materialmeshindex = static_cast<int>(materialmeshes.size());
            materialmeshes.emplace_back(CreateMesh(MESH_TRIANGLES))->SetMaterial(face->materials[0]);
        }
        const auto& mesh = materialmeshes[face->materialmeshindex];
        face->materialmeshstart = mesh->CountVertices();
        face->polygonmesh->AppendTo(mesh);
    }
}

void ConvexHull::ClearMaterialMeshes()
{
    if (materialmeshes.empty()) return;
    materialmeshes.clear();
    for (const auto& face : faces) face->materialmeshindex = face->materialmeshstart = -1;
}

int ConvexHull::FindMaterialMesh(const std::shared_ptr<Material>& material) const
{
    // Compares pointers, so two separate materials with equal settings get a mesh each.
    for (int i = 0; i < std::ssize(materialmeshes); i++)
        if (materialmeshes[i]->materials[0] == material) return i;
    return -1;
}

void ConvexHull::MoveMeshVertices(int index, bool facemeshes)
{
    // A vertex added after the point mesh was built has no point in it yet.
    if (pointmesh && index < pointmesh->CountVertices()) pointmesh->SetVertexPosition(index, vertices[index]);
    if (!facemeshes) return;
    for (const auto& face : faces)
    {
        // Faces that have no mesh yet are passed over; BuildMesh comes later for them.
        const int corner = face->polygonmesh ? face->GetLocalIndex(index) : -1;
        if (corner >= 0) face->SetVertexPosition(corner, vertices[index]);
    }
}

}
