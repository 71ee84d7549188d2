/*
 * Builds hulls from a cloud of points or as simple solids. The solids place their vertices in a
 * fixed order and name them by index in the faces, while the cloud goes through Bullet's hull
 * computer. Both end in Finish, which derives planes, bounds and edges and turns the faces
 * outwards, so the faces may list their corners in either direction around the outline. Bad input
 * gives a null pointer instead of a hull where a builder checks for it.
 */
#include "Brushes/ConvexHull.h"
#include "Math/Math.h"

#include <LinearMath/btConvexHullComputer.h>

#include <algorithm>
#include <numbers>

namespace Corvane::Core
{

namespace
{

constexpr float PI = std::numbers::pi_v<float>;
constexpr uint32_t SMOOTH = 1; // the smoothing group of round sides

void AddPolygon(ConvexHull& hull, std::initializer_list<int> corners, uint32_t smoothgroups = 0)
{
    const auto face = hull.AddFace();
    face->indices = corners;
    face->smoothgroups = smoothgroups;
}

void AddRing(ConvexHull& hull, float width, float y, float depth, int sides)
{
    for (int i = 0; i < sides; i++)
    {
        // Runs from +x towards +z. With 4 sides and a width and depth of 2, the ring is (1, 0),
        // (0, 1), (-1, 0), (0, -1) in x and z.
        const float angle = i * (1.0f / sides) * 2 * PI;
        // Without a tolerance each call appends, so the ring takes up consecutive numbers even
        // where points coincide. The other builders count on that.
        hull.AddVertex(std::cos(angle) * width / 2, y, std::sin(angle) * depth / 2);
    }
}

void AddCap(ConvexHull& hull, int ring, int sides)
{
    // Keeps smoothing group 0, so the cap stays flat and its rim stays sharp against round sides.
    const auto face = hull.AddFace();
    for (int i = 0; i < sides; i++) face->indices.push_back(ring + i);
}

/// Quads between two rings, each given by its first vertex.
void AddBand(ConvexHull& hull, int a, int b, int sides)
{
    for (int i = 0; i < sides; i++)
    {
        // Wraps the last quad round to the start: with 4 sides and rings at 0 and 4, it is 3, 0,
        // 4, 7.
        const int next = (i + 1) % sides;
        AddPolygon(hull, { a + i, a + next, b + next, b + i }, SMOOTH);
    }
}

std::shared_ptr<ConvexHull> Finish(std::shared_ptr<ConvexHull> hull)
{
    hull->UpdatePlanes();
    hull->UpdateBounds();
    // Needs the planes from above, and comes before the edges because they take over the direction
    // in which a face names them.
    hull->OrientFaces();
    hull->BuildEdges();
    return hull;
}

}

std::shared_ptr<ConvexHull> CreateConvexHull()
{
    return std::make_shared<ConvexHull>();
}

std::shared_ptr<ConvexHull> CreateConvexHull(const std::vector<Vec3>& points)
{
    if (points.size() < 4 || !std::ranges::all_of(points, IsFinite<Vec3>)) return nullptr;
    btConvexHullComputer computer;
    // The computer steps through the array by the size of Vec3 and reads three floats at each
    // step, so x, y and z must lie together at its start.
    if (computer.compute(&points.front().x, sizeof(Vec3), static_cast<int>(points.size()), 0, 0) < 0) return nullptr;
    // Fewer than 4 corners or faces cannot enclose a volume, as with points that all lie in one
    // plane.
    if (computer.vertices.size() < 4 || computer.faces.size() < 4) return nullptr;

    auto hull = CreateConvexHull();
    for (int i = 0; i < computer.vertices.size(); i++)
        hull->AddVertex(computer.vertices[i].x(), computer.vertices[i].y(), computer.vertices[i].z());
    for (int i = 0; i < computer.faces.size(); i++)
    {
        const auto face = hull->AddFace();
        // The computer gives one edge for each face. Following the links from there visits the
        // corners in turn until the first edge comes round again.
        const btConvexHullComputer::Edge *first = &computer.edges[computer.faces[i]], *edge = first;
        do
        {
            face->indices.push_back(edge->getSourceVertex());
            edge = edge->getNextEdgeOfFace();
        } while (edge != first);
    }
    return Finish(hull);
}

std::shared_ptr<ConvexHull> CreateBoxConvexHull(float width, float height, float depth)
{
    const float x = width / 2, y = height / 2, z = depth / 2;
    auto hull = CreateConvexHull();
    // Vertices 0 to 3 are the bottom and 4 to 7 the top, each directly above the one 4 lower.
    hull->vertices = { { -x, -y, -z }, { x, -y, -z }, { x, -y, z }, { -x, -y, z },
                       { -x, y, -z },  { x, y, -z },  { x, y, z },  { -x, y, z } };
    AddPolygon(*hull, { 3, 2, 1, 0 });
    AddPolygon(*hull, { 4, 5, 6, 7 });
    AddPolygon(*hull, { 0, 3, 7, 4 });
    AddPolygon(*hull, { 1, 2, 6, 5 });
    AddPolygon(*hull, { 0, 1, 5, 4 });
    AddPolygon(*hull, { 6, 7, 3, 2 });
    return Finish(hull);
}

std::shared_ptr<ConvexHull> CreateWedgeConvexHull(float width, float height, float depth)
{
    const float x = width / 2, y = height / 2, z = depth / 2;
    auto hull = CreateConvexHull();
    // Vertices 4 and 5 stand above 0 and 3, so the upright side is at -x and the slope falls
    // towards +x.
    hull->vertices = { { -x, -y, -z }, { x, -y, -z }, { x, -y, z }, { -x, -y, z }, { -x, y, -z }, { -x, y, z } };
    AddPolygon(*hull, { 3, 2, 1, 0 });
    AddPolygon(*hull, { 0, 3, 5, 4 });
    AddPolygon(*hull, { 1, 2, 5, 4 });
    AddPolygon(*hull, { 0, 1, 4 });
    AddPolygon(*hull, { 3, 5, 2 });
    return Finish(hull);
}

std::shared_ptr<ConvexHull> CreateConeConvexHull(float width, float height, float depth, int sides)
{
    if (sides < 3) return nullptr;
    auto hull = CreateConvexHull();
    AddRing(*hull, width, -height / 2, depth, sides);
    // The ring holds 0 to sides - 1, so the apex gets the number sides.
    const int apex = hull->AddVertex(0, height / 2, 0);
    AddCap(*hull, 0, sides);
    for (int i = 0; i < sides; i++) AddPolygon(*hull, { i, (i + 1) % sides, apex }, SMOOTH);
    return Finish(hull);
}

std::shared_ptr<ConvexHull> CreateCylinderConvexHull(float width, float height, float depth, int sides)
{
    if (sides < 3) return nullptr;
    auto hull = CreateConvexHull();
    AddRing(*hull, width, -height / 2, depth, sides);
    AddRing(*hull, width, height / 2, depth, sides);
    AddCap(*hull, 0, sides);
    // The second ring starts at the number sides, right after the bottom one.
    AddCap(*hull, sides, sides);
    AddBand(*hull, 0, sides, sides);
    return Finish(hull);
}

std::shared_ptr<ConvexHull> CreateSphereConvexHull(float width, float height, float depth, int segments)
{
    if (segments < 4) return nullptr;
    // With 8 segments there are 4 steps and so 3 rings, at 45, 90 and 135 degrees. The poles are
    // single vertices, not rings.
    const int steps = segments / 2; // from pole to pole
    auto hull = CreateConvexHull();
    const int top = hull->AddVertex(0, height / 2, 0);
    for (int i = 1; i < steps; i++)
    {
        const float angle = static_cast<float>(i) / steps * PI;
        AddRing(*hull, std::sin(angle) * width, std::cos(angle) * height / 2, std::sin(angle) * depth, segments);
    }
    // With 8 segments the rings start at 1, 9 and 17 and the bottom is 25, so the last ring is 25
    // - 8 = 17.
    const int bottom = hull->AddVertex(0, -height / 2, 0), firstring = top + 1, lastring = bottom - segments;

    for (const auto& [pole, ring] : { std::pair(top, firstring), std::pair(bottom, lastring) })
        for (int i = 0; i < segments; i++) AddPolygon(*hull, { pole, ring + i, ring + (i + 1) % segments }, SMOOTH);
    // Joins each ring to the next and stops before the last. With 4 segments there is a single
    // ring, so no band is added and the two fans of triangles form an octahedron.
    for (int ring = firstring; ring < lastring; ring += segments) AddBand(*hull, ring, ring + segments, segments);
    return Finish(hull);
}

}
