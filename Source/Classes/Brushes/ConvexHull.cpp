/*
 * Stores a solid as a shared list of vertices, faces that name them by index, and edges derived
 * from the faces' outlines. Changes to vertices leave planes and bounds behind until Update brings
 * them up to date, while a new face marks the edges as outdated so that Update rebuilds them too.
 * Edges refer to their hull weakly but share ownership of their faces.
 */
#include "Brushes/ConvexHull.h"

#include "Brushes/Face.h"
#include "Core/Holdings.h"
#include "Files/System.h"
#include "Models/Mesh.h"

#include <algorithm>
#include <unordered_map>

namespace Corvane::Core
{

std::shared_ptr<Edge> Edge::Copy() const
{
    auto copy = std::make_shared<Edge>();
    copy->indices = indices;
    copy->faces = faces;
    return copy;
}

void Edge::ListHoldings(Holdings& holdings) const
{
    Object::ListHoldings(holdings);
    holdings.Add(faces);
}

ConvexHull::~ConvexHull()
{
    ClearMaterialMeshes(); // a face may outlive the hull
}

void ConvexHull::ListHoldings(Holdings& holdings) const
{
    Object::ListHoldings(holdings);
    holdings.Add(faces, edges, pointmesh, mergedmesh, materialmeshes);
}

std::shared_ptr<ConvexHull> ConvexHull::Copy() const
{
    auto copy = CreateConvexHull();
    copy->bounds = bounds;
    copy->vertices = vertices;
    copy->edgesoutdated = edgesoutdated;
    if (pointmesh) copy->pointmesh = pointmesh->Copy();
    if (mergedmesh) copy->mergedmesh = mergedmesh->Copy();

    // Maps each old face to its copy, so that the copied edges can be tied to the new faces
    // instead of the source's.
    std::unordered_map<const Face*, std::shared_ptr<Face>> copies;
    for (const auto& face : faces)
    {
        copy->faces.push_back(copies[face.get()] = face->Copy());
        copy->faces.back()->hull = copy;
    }
    for (const auto& edge : edges)
    {
        Edge& added = *copy->edges.emplace_back(edge->Copy());
        added.hull = copy;
        for (auto& face : added.faces) face = copies[face.get()];
    }
    return copy;
}

int ConvexHull::AddVertex(float x, float y, float z, float tolerance)
{
    const Vec3 position(x, y, z);
    // The first vertex within the tolerance wins, not the nearest. With a tolerance of 0 the loop
    // never runs, and the result is the old vertex count.
    for (int i = 0; tolerance > 0 && i < std::ssize(vertices); i++)
        if (vertices[i].DistanceToPoint(position) < tolerance) return i;
    vertices.push_back(position);
    return static_cast<int>(vertices.size()) - 1;
}

void ConvexHull::SetVertex(int index, const Vec3& position, bool updatemeshes)
{
    vertices[index] = position;
    MoveMeshVertices(index, updatemeshes);
}

void ConvexHull::SetVertex(int index, float x, float y, float z, bool updatemeshes)
{
    SetVertex(index, Vec3(x, y, z), updatemeshes);
}

std::shared_ptr<Face> ConvexHull::AddFace()
{
    auto face = std::make_shared<Face>();
    face->hull = Shared();
    // The face is still without indices here. The caller fills them in, and the edges are rebuilt
    // later.
    InvalidateEdges();
    return faces.emplace_back(std::move(face));
}

std::shared_ptr<Face> ConvexHull::GetFace(int index) const
{
    if (index < 0 || index >= CountFaces()) RuntimeError(u"Face index out of range.");
    return faces[index];
}

std::shared_ptr<Edge> ConvexHull::FindEdge(int a, int b) const
{
    for (const auto& edge : edges)
        if (edge->indices == std::array{ a, b } || edge->indices == std::array{ b, a }) return edge;
    return nullptr;
}

void ConvexHull::Translate(float x, float y, float z)
{
    const Vec3 offset(x, y, z);
    for (Vec3& vertex : vertices) vertex += offset;
    bounds.min += offset;
    bounds.max += offset;
    bounds.center += offset;
}

void ConvexHull::Scale(float x, float y, float z)
{
    // The centre is copied before any vertex moves, so they all scale about the same point. With a
    // centre of 1 and a scale of 2, a vertex at 3 goes to 5.
    const Vec3 center = bounds.center, scale(x, y, z);
    for (int i = 0; i < std::ssize(vertices); i++) SetVertex(i, center + (vertices[i] - center) * scale, true);
    UpdateBounds();
}

void ConvexHull::Update()
{
    if (edges.empty() || edgesoutdated) BuildEdges();
    UpdatePlanes();
    UpdateBounds();
}

void ConvexHull::UpdatePlanes()
{
    for (const auto& face : faces) face->UpdatePlane();
}

void ConvexHull::UpdateBounds()
{
    // Starting from a real vertex keeps the origin out of the box. A hull without vertices
    // collapses to a single point.
    bounds.min = bounds.max = vertices.empty() ? Vec3() : vertices.front();
    for (const Vec3& v : vertices)
    {
        bounds.min = Vec3(std::min(bounds.min.x, v.x), std::min(bounds.min.y, v.y), std::min(bounds.min.z, v.z));
        bounds.max = Vec3(std::max(bounds.max.x, v.x), std::max(bounds.max.y, v.y), std::max(bounds.max.z, v.z));
    }
    bounds.Update();
}

void ConvexHull::OrientFaces()
{
    for (const auto& face : faces) face->FixOrientation();
}

void ConvexHull::SetEdges(std::vector<std::shared_ptr<Edge>> list)
{
    edges = std::move(list);
    // Stops Update from replacing the given edges. An empty list is still rebuilt there.
    edgesoutdated = false;
    for (const auto& edge : edges) edge->hull = Shared();
}

void ConvexHull::BuildEdges()
{
    edges.clear();
    edgesoutdated = false;
    const std::weak_ptr<ConvexHull> self = Shared();
    // The plain pointers stay valid while the list grows, since each edge is allocated on its own.
    std::unordered_map<uint64_t, Edge*> known;
    for (const auto& face : faces)
    {
        const size_t count = face->indices.size();
        for (size_t i = 0; count >= 2 && i < count; i++)
        {
            // The remainder closes the outline: with 4 corners, the last side runs from corner 3
            // to corner 0.
            const int a = face->indices[i], b = face->indices[(i + 1) % count];
            Edge*& edge = known[Edge::GetKey(a, b)];
            if (edge)
            {
                // The side is known already, usually walked the other way: 1 to 0 in one face and
                // 0 to 1 in the next share a key. The indices keep the first face's direction.
                edge->faces[1] = face;
                continue;
            }
            edge = edges.emplace_back(std::make_shared<Edge>()).get();
            edge->hull = self;
            edge->indices = { a, b };
            edge->faces[0] = face;
        }
    }
    // Code that reads both faces of an edge relies on this, BuildPointMesh for one.
    std::erase_if(edges, [](const auto& edge) { return !edge->faces[1]; });
}

}
