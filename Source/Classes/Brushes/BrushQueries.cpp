// What a brush meets, and picks.

#include "Brushes/Brush.h"
#include "Entities/ColliderPick.h"
#include "Math/Geometry/Triangle.h"
#include "Math/Math.h"
#include "Math/Transform.h"
#include "Models/Model.h"
#include "Physics/Collider.h"

#include <algorithm>

namespace Corvane
{

namespace
{

using Core::ConvexHull;

bool IntersectsTriangle(const ConvexHull& hull, const Vec3& a, const Vec3& b, const Vec3& c)
{
    constexpr float TOLERANCE = 0.001f;
    if (!hull.bounds.IntersectsAabb(Aabb(Min(Min(a, b), c), Max(Max(a, b), c)))) return false;
    // Finds triangles whose sides reach the hull. A hull that pokes through the middle of a large
    // triangle touches none of them, which is why the hull's edges are tried against the triangle
    // afterwards.
    if (hull.IntersectsLine(a, b, TOLERANCE) || hull.IntersectsLine(b, c, TOLERANCE) ||
        hull.IntersectsLine(c, a, TOLERANCE))
        return true;

    const Triangle triangle(a, b, c); // which is hit only from its front
    const auto pierces = [&](const auto& edge)
    {
        const Vec3 &from = hull.vertices[edge->indices[0]], &to = hull.vertices[edge->indices[1]];
        Vec3 hit;
        // Tried both ways, since an edge has no direction of its own and may meet the triangle
        // from behind.
        return triangle.IntersectsLine(from, to, hit) || triangle.IntersectsLine(to, from, hit);
    };
    return std::ranges::any_of(hull.edges, pierces);
}

bool IntersectsMesh(const ConvexHull& hull, const Mesh& mesh, const Mat4& carry)
{
    std::vector<Vec3> points;
    // Fills points in the order of the mesh's vertices, so that its indices fit below. That loop
    // is reached only when no vertex lies in the hull, and so with all points present.
    for (const Vertex& vertex : mesh.vertices)
        if (hull.ContainsPoint(points.emplace_back(carry * vertex.position))) return true;

    Mesh::Corners corners;
    // The type serves as the number of corners: with 4, last takes the values 2 and 3, which
    // splits a quad into the triangles 0 1 2 and 0 2 3.
    for (int primitive = 0; primitive < mesh.CountPrimitives(); primitive++)
        for (int last = 2; last < mesh.type && mesh.GetCorners(primitive, corners); last++)
            if (IntersectsTriangle(hull, points[corners[0]], points[corners[last - 1]], points[corners[last]]))
                return true;
    return false;
}

/// A mesh collider makes a fan of a polygon, and passes over it when the first triangle is small, as in the cap of a
/// cylinder. So such a fan begins with its largest triangle, and comes round to it through its own hub.
Collider::Polygon ToPolygon(const Face& face, const ConvexHull& hull)
{
    Collider::Polygon points;
    for (const int vertex : face.indices) points.push_back(hull.vertices[vertex]);
    const auto area = [&](size_t n) { return (points[n] - points[0]).Cross(points[n + 1] - points[0]).Length() / 2; };
    // Three points have no other triangle to begin with, and a large enough first one needs no
    // change.
    if (points.size() < 4 || area(1) > 0.01f) return points;

    size_t largest = 1;
    for (size_t n = 2; n + 1 < points.size(); n++)
        if (area(n) > area(largest)) largest = n;
    Collider::Polygon fan{ points[0] };
    // Goes once round and repeats the first point, so no triangle is lost. With five points and
    // largest = 2 the fan is 0 2 3 4 0 1 2; the two triangles that contain the hub twice have no
    // area.
    for (size_t n = 0; n <= points.size(); n++) fan.push_back(points[(largest + n) % points.size()]);
    return fan;
}

/// Keeps an entity itself out of picks for as long as it lives.
class PickPause
{
public:
    explicit PickPause(Entity& entity) : entity(entity), mode(std::exchange(entity.pickmode, PICK_NONE)) {}
    // A copy would put the mode back a second time, when its own life ends.
    PickPause(const PickPause&) = delete;
    ~PickPause() { entity.pickmode = mode; }

private:
    Entity& entity;
    PickMode mode;
};

}

bool Brush::IntersectsPoint(const Vec3& point, float radius) const
{
    const Vec3 local = matrix.Inverse() * point;
    // A matrix that can't be inverted, as with a scale of 0, may give a point that is not finite,
    // and this counts as a miss.
    return !faces.empty() && IsFinite(local) && hull->IntersectsPoint(local, TransformRadius(radius, matrix));
}

bool Brush::ContainsBrush(const std::shared_ptr<Brush>& other, float radius) const
{
    const auto inside = [&](const Vec3& vertex) { return IntersectsPoint(other->matrix * vertex, radius); };
    // Testing the vertices is enough, as both hulls are convex. A missing brush is not contained,
    // while one without vertices is, since all_of holds for an empty range.
    return other && std::ranges::all_of(other->hull->vertices, inside);
}

bool Brush::IntersectsBrush(const std::shared_ptr<Brush>& other, const std::shared_ptr<Face>& face,
                            float tolerance) const
{
    if (!other || faces.empty() || other->faces.empty()) return false;
    // A face of some other brush gives false, as its indices would mean nothing in the other hull.
    if (face) return face->hull.lock() == other->hull && IntersectsFace(*other, *face, tolerance);

    const Mat4 carry = matrix.Inverse() * other->matrix;
    // A copy, so that the other brush keeps its own vertices while these are carried into this
    // one's space.
    const auto carried = other->hull->Copy();
    for (Vec3& vertex : carried->vertices) vertex = carry * vertex;
    carried->Update();
    // A negative determinant mirrors the hull and so turns its faces inside out. If both brushes
    // are mirrored, the signs cancel and nothing has to be turned.
    if (carry.Determinant() < 0) carried->OrientFaces();
    return hull->IntersectsHull(carried, tolerance);
}

bool Brush::IntersectsFace(const Brush& other, const Face& face, float tolerance) const
{
    const Mat4 inward = matrix.Inverse() * other.matrix, outward = other.matrix.Inverse() * matrix;
    for (int corner = 0, count = face.CountIndices(); corner < count; corner++)
    {
        const Vec3 from = inward * other.GetVertexPosition(face.indices[corner]);
        const Vec3 to = inward * other.GetVertexPosition(face.indices[(corner + 1) % count]);
        if (hull->IntersectsPoint(from, -tolerance) || hull->IntersectsLine(from, to, tolerance)) return true;
    }
    // Covers a hull that passes through the inside of the face without meeting its sides. This is
    // tested in the other brush's space, where the face's plane is given.
    const auto pierces = [&](const auto& edge)
    {
        const Vec3 from = outward * GetVertexPosition(edge->indices[0]),
                   to = outward * GetVertexPosition(edge->indices[1]);
        Vec3 hit;
        return face.plane.IntersectsLine(from, to, hit, true) && other.hull->LiesOnFace(hit, face, tolerance);
    };
    return std::ranges::any_of(hull->edges, pierces);
}

bool Brush::IntersectsModel(const std::shared_ptr<Model>& model) const
{
    if (!model || faces.empty()) return false;
    const Mat4 carry = matrix.Inverse() * model->matrix;
    // Looks at the first level of detail only, which has to exist, and stops at the first mesh
    // that meets the hull.
    return std::ranges::any_of(model->lods[0]->meshes,
                               [&](const auto& mesh) { return IntersectsMesh(*hull, *mesh, carry); });
}

bool Brush::PickFaces(const Vec3& p0, const Vec3& p1, PickInfo& pick, float radius)
{
    // Made at the first pick and then kept, so it has to be reset when the shape of the brush
    // changes.
    if (!pickcollider)
    {
        std::vector<Collider::Polygon> polygons; // one for each face, so that their numbers agree
        for (const auto& face : faces) polygons.push_back(ToPolygon(*face, *hull));
        pickcollider = CreateMeshCollider(polygons, true);
    }
    if (!pickcollider || !PickPlacedCollider(pickcollider, matrix, p0, p1, radius, pick)) return false;
    pick.entity = GetSelf();
    pick.matrix = matrix;
    if (pick.primitive >= 0 && pick.primitive < CountFaces()) pick.face = faces[pick.primitive];
    return true;
}

bool Brush::Pick(const Vec3& p0, const Vec3& p1, PickInfo& pick, float radius, bool closest, bool recursive,
                 PickFilter filter, std::shared_ptr<Object> extra)
{
    const auto self = GetSelf(); // a filter may let go of it
    // A refusal here also leaves out the kids, as nothing below is reached.
    if (filter && !filter(self, extra)) return false;
    // A miss on the faces is not the end, since the kids may still be hit.
    if ((pickmode != PICK_MESH && pickmode != PICK_COLLIDER) || !PickFaces(p0, p1, pick, radius))
        return PickColliderAndKids(p0, p1, pick, radius, closest, recursive, filter, extra);
    if (!closest || kids.empty()) return true;

    // Without the pause, the search below could find this brush again. It ends before self lets
    // go, as locals are destroyed in reverse order.
    const PickPause pause(*this);
    // The line ends at the hit so far, so whatever is found is no farther away: with a hit at 40
    // of 100, only the first 40 are searched. A separate result keeps the old hit intact when
    // there is none.
    if (PickInfo nearer; PickColliderAndKids(p0, pick.position, nearer, radius, true, recursive, filter, extra))
        pick = std::move(nearer);
    return true;
}

}
