#pragma once

#include "Brushes/Face.h"
#include "Math/Geometry/dAabb.h"

namespace Corvane
{

struct PickInfo;

namespace Core
{

/// Where two faces of a hull meet.
class Edge : public Object
{
public:
    void ListHoldings(Holdings& holdings) const override;

    std::shared_ptr<Edge> Copy() const; ///< of the indices and the faces

    /// The same number for both directions.
    static uint64_t GetKey(int a, int b) { return static_cast<uint64_t>(std::min(a, b)) << 32 | std::max(a, b); }
    uint64_t GetKey() const { return GetKey(indices[0], indices[1]); }

    bool bevel = false; // both faces are visible and bevelled
    std::weak_ptr<ConvexHull> hull;
    std::array<int, 2> indices = {};
    std::array<std::shared_ptr<Face>, 2> faces; // the one that names the edge first, then the other
};

/// A convex solid of corners and faces: the shape of a brush, and the view volume of a camera or a light.
///
///     auto hull = CreateBoxConvexHull(2, 2, 2);
///     hull->SetVertex(6, Vec3(1, 1, 3));
///     hull->Update();
///     if (hull->IntersectsAabb(bounds)) ...
///
/// Planes, edges and bounds follow the corners only in `Update`. All tests work in the hull's own space and allocate
/// nothing. A hull belongs to one thread at a time.
class ConvexHull : public Object
{
public:
    ~ConvexHull() override;
    void ListHoldings(Holdings& holdings) const override;

    std::shared_ptr<ConvexHull> Copy() const;

    /// With a tolerance above 0, a vertex that is nearer than that stands for the new one.
    int AddVertex(float x, float y, float z, float tolerance = 0);
    void SetVertex(int index, const Vec3& position, bool updatemeshes = false);
    void SetVertex(int index, float x, float y, float z, bool updatemeshes = false);
    Vec3 GetVertex(int index) const { return vertices[index]; }
    std::shared_ptr<Face> AddFace();
    std::shared_ptr<Face> GetFace(int index) const;
    int CountFaces() const { return static_cast<int>(faces.size()); }
    std::shared_ptr<Edge> FindEdge(int a, int b) const; ///< in either direction

    void Translate(float x, float y, float z); ///< vertices and bounds; not the planes
    void Scale(float x, float y, float z);     ///< likewise, about the centre of the bounds

    void Update(); ///< the edges when the faces have changed, then planes and bounds
    void UpdatePlanes();
    void UpdateBounds();
    void OrientFaces();                                     ///< turns every face outwards; needs the planes
    void BuildEdges();                                      ///< a side that only one face has is no edge
    void SetEdges(std::vector<std::shared_ptr<Edge>> list); ///< known ones, in place of `BuildEdges`
    void InvalidateEdges() { edgesoutdated = true; }

    // A radius moves every face outwards by that much.
    bool IntersectsPoint(const Vec3& point, float radius = 0) const;
    bool IntersectsPoint(float x, float y, float z, float radius = 0) const;
    bool IntersectsPoint(const dVec3& point, double radius = 0) const;
    bool ContainsPoint(const Vec3& point) const { return IntersectsPoint(point); }
    bool ContainsAabb(const Aabb& box) const;
    bool ContainsAabb(const dAabb& box) const;
    bool IntersectsAabb(const Aabb& box) const;

    /// Whether a point of a face's plane lies within its sides.
    bool LiesOnFace(const Vec3& point, const Face& face, float margin) const;

    // These ask for more than a touch: the other must reach in by the tolerance.
    bool IntersectsLine(const Vec3& p0, const Vec3& p1, float tolerance = 0) const;
    bool IntersectsPlane(const Plane& plane, float tolerance = 0) const;
    bool IntersectsHull(const std::shared_ptr<ConvexHull>& other, float tolerance = 0) const;

    /// The face through which a segment enters. Fills in face, position and normal.
    bool Pick(const Vec3& p0, const Vec3& p1, PickInfo& pick, bool castersonly = false) const;

    void BuildEditMeshes();
    void BuildMaterialMeshes(); ///< from the faces' own meshes
    void ClearMaterialMeshes();
    int FindMaterialMesh(const std::shared_ptr<Material>& material) const; ///< -1 when there is none

    Aabb bounds; // of the vertices, like the faces' planes since the last `Update`
    std::vector<Vec3> vertices;
    std::vector<std::shared_ptr<Face>> faces;
    std::vector<std::shared_ptr<Edge>> edges; // of the faces, unless `edgesoutdated`
    int markedfaces = 0;

    std::shared_ptr<Mesh> pointmesh;                   // every vertex
    std::shared_ptr<Mesh> mergedmesh;                  // the visible faces
    std::vector<std::shared_ptr<Mesh>> materialmeshes; // of the faces' own meshes, until a material changes

private:
    std::shared_ptr<ConvexHull> Shared() { return std::static_pointer_cast<ConvexHull>(Self()); }
    void MoveMeshVertices(int index, bool facemeshes);
    void BuildPointMesh();
    bool ReachesInto(const ConvexHull& other, float tolerance) const;
    bool HasSeparatingFace(const ConvexHull& other, float gap) const;
    bool OverlapsEverywhere(const ConvexHull& other, float depth) const;

    bool edgesoutdated = false;
};

std::shared_ptr<ConvexHull> CreateConvexHull();
std::shared_ptr<ConvexHull> CreateConvexHull(const std::vector<Vec3>& points); ///< empty when they span no solid

// Centred on the origin, with the axis along y. Empty with fewer than 3 sides or 4 segments.
std::shared_ptr<ConvexHull> CreateBoxConvexHull(float width, float height, float depth);
std::shared_ptr<ConvexHull> CreateWedgeConvexHull(float width, float height, float depth);
std::shared_ptr<ConvexHull> CreateConeConvexHull(float width, float height, float depth, int sides);
std::shared_ptr<ConvexHull> CreateCylinderConvexHull(float width, float height, float depth, int sides);
std::shared_ptr<ConvexHull> CreateSphereConvexHull(float width, float height, float depth, int segments);

}

}
