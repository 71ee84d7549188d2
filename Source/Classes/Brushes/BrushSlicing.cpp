#include "Brushes/Brush.h"
#include "Math/Math.h"

#include <algorithm>
#include <map>
#include <numeric>

namespace Corvane
{

namespace
{

constexpr float WELD_DISTANCE = 0.001f;

/// A plane of the world in a space, with a unit normal. Right under uneven scale too.
Plane ToSpace(const Plane& plane, const Mat4& space)
{
    const Vec3 normal = plane.GetNormal();
    Plane local(normal.Dot(space.i.xyz()), normal.Dot(space.j.xyz()), normal.Dot(space.k.xyz()),
                plane.DistanceToPoint(space.GetTranslation()));
    local.Normalize();
    return local;
}

/// All but the base planes.
void CopyLook(const Face& from, Face& to)
{
    to.SetMaterial(from.materials[0]);
    to.mappingrotation = from.mappingrotation;
    to.mappingscale = from.mappingscale;
    to.mappingoffset = from.mappingoffset;
    to.smoothgroups = from.smoothgroups;
}

void CopyBasePlanes(const Face& from, Face& to)
{
    for (const int which : { 0, 1 })
        if (from.HasBasePlane(which)) to.SetTextureMappingPlane(from.mappingplane[which], which);
}

/// Adds to a brush what lies in front of a plane of another.
class Part
{
public:
    Part(const Brush& source, const Plane& plane, float tolerance, Brush& target)
        : source(source), target(target), copies(source.CountVertices(), -1)
    {
        for (const Vec3& vertex : source.hull->vertices)
        {
            const float height = plane.DistanceToPoint(vertex);
            heights.push_back(std::abs(height) > tolerance ? height : 0);
        }
        for (const auto& face : source.faces) AddFace(*face);
    }

    std::vector<int> rim; // the target's vertices on the plane, some of them twice

private:
    void AddFace(const Face& face)
    {
        if (std::ranges::none_of(face.indices, [&](int vertex) { return heights[vertex] > 0; })) return;

        std::vector<int> outline;
        int previous = face.indices.back();
        for (const int vertex : face.indices)
        {
            if (std::min(heights[previous], heights[vertex]) < 0 && std::max(heights[previous], heights[vertex]) > 0)
                outline.push_back(Cut(std::min(previous, vertex), std::max(previous, vertex)));
            if (heights[vertex] >= 0) outline.push_back(Keep(vertex));
            previous = vertex;
        }

        // Welding may have merged neighbours.
        outline.erase(std::unique(outline.begin(), outline.end()), outline.end());
        if (outline.front() == outline.back()) outline.erase(outline.begin());
        if (outline.size() < 3) return;

        const auto added = target.AddFace();
        added->indices = std::move(outline);
        CopyLook(face, *added);
        CopyBasePlanes(face, *added);
    }

    int Keep(int vertex)
    {
        if (copies[vertex] < 0)
            copies[vertex] = target.FindOrAddVertex(source.GetVertexPosition(vertex), WELD_DISTANCE);
        if (heights[vertex] == 0) rim.push_back(copies[vertex]);
        return copies[vertex];
    }

    /// Both faces of an edge, in both parts, name its ends in the same order and so get the very same point.
    int Cut(int a, int b)
    {
        const Vec3 from = source.GetVertexPosition(a), to = source.GetVertexPosition(b);
        const Vec3 point = from + (to - from) * (heights[a] / (heights[a] - heights[b]));
        return rim.emplace_back(target.FindOrAddVertex(point, WELD_DISTANCE));
    }

    const Brush& source;
    Brush& target;
    std::vector<float> heights; // of the source's vertices; 0 within the tolerance
    std::vector<int> copies;    // their numbers in the target
};

}

bool Brush::Slice(const Plane& plane, const std::shared_ptr<Brush>& back, const std::shared_ptr<Brush>& front,
                  const std::shared_ptr<Face>& cap, float tolerance)
{
    if (back == front || back.get() == this || front.get() == this) return false;
    const Mat4 place = matrix;
    const Plane local = ToSpace(plane, place);
    tolerance = std::max(tolerance, 0.0f);
    if (!HasFiniteVertices() || !hull->IntersectsPlane(local, tolerance)) return false;

    for (const auto& [target, side] : { std::pair(back, local.Inverse()), std::pair(front, local) })
    {
        if (!target) continue;
        target->SetMatrix(place, true);
        AddCapFace(local, Part(*this, side, tolerance, *target).rim, target, cap);
        target->RebuildMeshes(GetMappedSpace());
        target->Settle();
    }
    return true;
}

bool Brush::AddCapFace(const Plane& plane, const std::vector<int>& indices, const std::shared_ptr<Brush>& target,
                       const std::shared_ptr<Face>& pattern)
{
    if (indices.size() < 3) return false;
    Mat4 basis;
    basis.AlignToVector(plane.GetNormal(), 2);

    std::vector<Vec3> points; // within the plane
    for (const int vertex : indices)
    {
        const Vec3 position = target->GetVertexPosition(vertex);
        points.emplace_back(position.Dot(basis.i.xyz()), position.Dot(basis.j.xyz()), 0);
    }
    if (!std::ranges::all_of(points, IsFinite<Vec3>)) return false;

    // The mean lies well inside. The centre of their box may lie on a side, or be one of them.
    const Vec3 center = std::accumulate(points.begin(), points.end(), Vec3()) / static_cast<float>(points.size());

    std::map<double, int> around;
    for (size_t i = 0; i < indices.size(); i++)
        around[std::atan2(double(points[i].y) - center.y, double(points[i].x) - center.x)] = indices[i];
    if (around.size() < 3) return false;

    const auto face = target->AddFace();
    if (pattern) CopyLook(*pattern, *face);
    for (const auto& [angle, vertex] : around) face->AddIndice(vertex);
    return true;
}

}
