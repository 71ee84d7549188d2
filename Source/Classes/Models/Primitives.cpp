#include "Models/Primitives.h"

#include "Physics/Collider.h"
#include "Rendering/OpenGL/RenderMesh.h"

#include <algorithm>
#include <limits>
#include <numbers>

namespace Corvane
{

namespace
{

/// An empty mesh with room for that many vertices. None when they cannot be numbered or held.
std::shared_ptr<Mesh> StartMesh(int type, double vertices)
{
    if (vertices > std::numeric_limits<int>::max()) return nullptr;
    const auto mesh = CreateMesh(type);
    try
    {
        if (mesh) mesh->vertices.Edit().reserve(static_cast<size_t>(vertices));
    }
    catch (const std::bad_alloc&)
    {
        return nullptr;
    }
    return mesh;
}

std::shared_ptr<Model> FinishModel(std::shared_ptr<World> world, const std::shared_ptr<Mesh>& mesh,
                                   std::shared_ptr<Collider> collider)
{
    mesh->ShareWithEqual();
    const auto model = CreateModel(std::move(world));
    model->AddMesh(mesh);
    if (collider)
    {
        model->SetCollider(std::move(collider));
        model->SetPickMode(PICK_COLLIDER, false);
    }
    model->UpdateBounds(BOUNDS_LOCAL | BOUNDS_GLOBAL | BOUNDS_RECURSIVE);
    model->UpdateOctree(false);
    return model;
}

float Share(int step, int steps)
{
    return static_cast<float>(step) / static_cast<float>(steps);
}

/// The first and last line of a grid are not displaced, unless there is none between them.
bool IsBorder(int step, int steps)
{
    return steps > 1 && (step == 0 || step == steps);
}

/// The cell of a grid whose last corner has just been added.
void AddCell(Mesh& mesh, uint32_t last, int columns)
{
    const uint32_t first = last - columns - 2;
    if (mesh.type == MESH_QUADS)
        mesh.AddPrimitive(last, last - 1, first, first + 1);
    else
    {
        mesh.AddPrimitive(last - 1, last, first);
        mesh.AddPrimitive(first, last, first + 1);
    }
}

struct BoxFace
{
    Vec3 normal, across, up;
    int columnaxis, rowaxis;
};

constexpr BoxFace BOX_FACES[] = {
    { { 1, 0, 0 }, { 0, 0, 1 }, { 0, 1, 0 }, 2, 1 },  { { -1, 0, 0 }, { 0, 0, -1 }, { 0, 1, 0 }, 2, 1 },
    { { 0, 1, 0 }, { 1, 0, 0 }, { 0, 0, 1 }, 0, 2 },  { { 0, -1, 0 }, { -1, 0, 0 }, { 0, 0, 1 }, 0, 2 },
    { { 0, 0, 1 }, { -1, 0, 0 }, { 0, 1, 0 }, 0, 1 }, { { 0, 0, -1 }, { 1, 0, 0 }, { 0, 1, 0 }, 0, 1 },
};

void AddBoxFace(Mesh& mesh, const BoxFace& face, const Vec3& size, int columns, int rows)
{
    for (int row = 0; row <= rows; row++)
    {
        for (int column = 0; column <= columns; column++)
        {
            const float u = Share(column, columns), v = Share(row, rows);
            const Vec3 position = (face.normal * 0.5f + face.across * (u - 0.5f) + face.up * (v - 0.5f)) * size;
            const bool fixed = IsBorder(row, rows) || (face.normal.y != 0 && IsBorder(column, columns));
            const int index = mesh.AddVertex(position, face.normal, Vec2(u, 1 - v), fixed ? 0 : 1);
            if (row > 0 && column > 0) AddCell(mesh, index, columns);
        }
    }
}

std::shared_ptr<Mesh> CreateBoxMesh(const Vec3& size, const std::array<int, 3>& segments, int type)
{
    if (std::ranges::min(segments) < 1 || (type != MESH_TRIANGLES && type != MESH_QUADS)) return nullptr;
    double count = 0;
    for (const BoxFace& face : BOX_FACES) count += (segments[face.columnaxis] + 1.0) * (segments[face.rowaxis] + 1.0);
    const auto mesh = StartMesh(type, count);
    if (!mesh) return nullptr;
    for (const BoxFace& face : BOX_FACES)
        AddBoxFace(*mesh, face, size, segments[face.columnaxis], segments[face.rowaxis]);
    return mesh;
}

/// The direction of a step around the y axis. The last step gives the very bits of the first, so that seams are tight.
Vec3 Around(double step, int steps)
{
    const double angle = 2 * std::numbers::pi * std::fmod(step, steps) / steps;
    return { static_cast<float>(std::cos(angle)), 0, static_cast<float>(std::sin(angle)) };
}

/// One flat end of a cylinder or a cone, and the edge flags of its triangles.
struct Cap
{
    float facing;     // 1 for the top, -1 for the bottom
    int rimflags;     // in the outermost ring
    int innerflags;   // in the others
    bool flagsonboth; // else the first triangle of each cell has all edges
};

constexpr Cap CYLINDER_TOP{ 1, 17, 0, false }, CYLINDER_BOTTOM{ -1, 18, 0, true }, CONE_BOTTOM{ -1, 18, 16, false };

void AddCap(Mesh& mesh, const Cap& cap, float radius, float height, int sides, int rings)
{
    const bool top = cap.facing > 0;
    const Vec3 normal(0, cap.facing, 0), center = normal * (height / 2);
    const auto getflags = [&](int ring) { return EdgeFlags(ring == 1 ? cap.rimflags : cap.innerflags); };

    for (int ring = 0; ring < rings; ring++)
    {
        const EdgeFlags second = getflags(ring), first = cap.flagsonboth ? second : EdgeFlags::ALL;
        for (int k = 0; k <= sides; k++)
        {
            const Vec3 offset = Around(k, sides) * ((1 - Share(ring, rings)) * radius);
            const uint32_t v =
                mesh.AddVertex(center + offset, normal, offset.xz() + Vec2(0.5f, 0.5f), ring == 0 ? 0 : 1);
            if (ring == 0) mesh.vertices.Edit()[v].altnormal = offset.Normalize();
            if (ring == 0 || k == 0) continue;
            const uint32_t outer = v - sides - 1;
            top ? mesh.AddPrimitive(v - 1, v, outer, first) : mesh.AddPrimitive(v, v - 1, outer, first);
            top ? mesh.AddPrimitive(v - 1, outer, outer - 1, second)
                : mesh.AddPrimitive(v - 1, outer - 1, outer, second);
        }
    }

    const uint32_t middle = mesh.AddVertex(center, normal, Vec2(0.5f, 0.5f));
    for (uint32_t v = middle - sides - 1; v + 1 < middle; v++)
        top ? mesh.AddPrimitive(middle, v + 1, v, getflags(rings))
            : mesh.AddPrimitive(v + 1, middle, v, getflags(rings));
}

double CountCapVertices(int sides, int rings)
{
    return rings > 0 ? (sides + 1.0) * rings + 1 : 0;
}

Vec2 GetSideTexCoords(int column, int sides, int row, int rows)
{
    return { 2 * Share(column, sides), 1 - Share(row + 1, rows) };
}

void AddSideCell(Mesh& mesh, uint32_t last, int sides, EdgeFlags flags)
{
    mesh.AddPrimitive(last, last - sides - 2, last - 1, flags);
    mesh.AddPrimitive(last - sides - 2, last, last - sides - 1, flags);
}

void AddCylinderSide(Mesh& mesh, float radius, float height, int sides, int rows, bool capped)
{
    for (int row = 0; row <= rows; row++)
    {
        const Vec3 center(0, (Share(row, rows) - 0.5f) * height, 0);
        const float displacement = capped && IsBorder(row, rows) ? 0 : 1;
        for (int k = 0; k <= sides; k++)
        {
            const Vec3 outward = Around(k, sides);
            const Vec2 texcoords = GetSideTexCoords(k, sides, row, rows);
            const int v = mesh.AddVertex(center + outward * radius, outward, texcoords, displacement);
            if (row > 0 && k > 0) AddSideCell(mesh, v, sides, EdgeFlags::ALL);
        }
    }
}

void AddConeSide(Mesh& mesh, float radius, float height, int sides, int rows, bool capped)
{
    for (int row = 0; row <= rows; row++)
    {
        const bool apex = row == rows;
        const Vec3 center(0, (Share(row, rows) - 0.5f) * height, 0);
        const float displacement = row >= rows - 1 || (capped && row == 0) ? 0 : 1;
        for (int k = 0; k <= sides; k++)
        {
            // A vertex of the apex serves one triangle, and looks the way that does.
            const Vec3 normal = (Around(apex ? k - 0.5 : k, sides) * height + Vec3(0, radius, 0)).Normalize();
            const Vec3 position = center + Around(k, sides) * (radius * (1 - Share(row, rows)));
            const uint32_t v = mesh.AddVertex(position, normal, GetSideTexCoords(k, sides, row, rows), displacement);
            if (row == 0) mesh.vertices.Edit()[v].altnormal = Around(k, sides);
            if (row == 0 || k == 0) continue;
            if (apex)
                mesh.AddPrimitive(v, v - sides - 1, v - sides - 2, EdgeFlags(6));
            else
                AddSideCell(mesh, v, sides, EdgeFlags(7));
        }
    }
}

/// A sphere of rows from pole to pole and twice as many columns. No two columns or bands share a vertex.
class SphereBuilder
{
public:
    SphereBuilder(Mesh& mesh, float radius, int rows) : mesh(mesh), radius(radius), rows(rows) {}

    void Build()
    {
        for (int column = 0; column < 2 * rows; column++) AddPoles(column);
        for (int column = 0; column < 2 * rows; column++)
            for (int band = 1; band < rows - 1; band++) AddBand(column, band);
    }

private:
    uint32_t Add(const Vec3& direction, float column, int row, float displacement)
    {
        const Vec3 position = direction * radius;
        const Vec2 texcoords(2 - column / static_cast<float>(rows), Share(row, rows));
        return mesh.AddVertex(position, position.Normalize(), texcoords, displacement);
    }

    uint32_t AddPoint(int column, int row)
    {
        const Vec3 around = Around(column, 2 * rows), down = Around(row, 2 * rows);
        const bool nexttopole = rows > 2 && (row == 1 || row == rows - 1);
        return Add({ around.z * down.z, down.x, around.x * down.z }, float(column), row, nexttopole ? 0 : 1);
    }

    void AddPoles(int column)
    {
        const float middle = static_cast<float>(column) + 0.5f;
        const uint32_t top = Add({ 0, 1, 0 }, middle, 0, 0), bottom = Add({ 0, -1, 0 }, middle, rows, 0);
        uint32_t upper[2], lower[2];
        for (int side = 0; side < 2; side++)
        {
            upper[side] = AddPoint(column + side, 1);
            lower[side] = rows > 2 ? AddPoint(column + side, rows - 1) : upper[side];
        }
        mesh.AddPrimitive(top, upper[0], upper[1]);
        mesh.AddPrimitive(lower[1], lower[0], bottom);
    }

    void AddBand(int column, int band)
    {
        const uint32_t a = AddPoint(column, band), b = AddPoint(column, band + 1);
        const uint32_t c = AddPoint(column + 1, band), d = AddPoint(column + 1, band + 1);
        mesh.AddPrimitive(c, a, b);
        mesh.AddPrimitive(d, c, b);
    }

    Mesh& mesh;
    const float radius;
    const int rows;
};

void PrepareCurvedSurface(Mesh& mesh)
{
    mesh.UpdateTangents();
    mesh.SetTessellation(true);
    mesh.UpdateUVScale(true);
}

}

std::shared_ptr<Mesh> CreatePlaneMesh(float width, float height, int xsegs, int ysegs, int type)
{
    const auto mesh = xsegs < 1 || ysegs < 1 ? nullptr : StartMesh(type, (xsegs + 1.0) * (ysegs + 1.0));
    if (!mesh) return nullptr;
    for (int row = 0; row <= ysegs; row++)
    {
        for (int column = 0; column <= xsegs; column++)
        {
            const Vec2 texcoords(Share(column, xsegs), Share(row, ysegs));
            const Vec3 position((texcoords.x - 0.5f) * width, 0, (texcoords.y - 0.5f) * height);
            const bool fixed = IsBorder(column, xsegs) || IsBorder(row, ysegs);
            const int index = mesh->AddVertex(position, Vec3(0, 1, 0), texcoords, fixed ? 0 : 1);
            if (row > 0 && column > 0) AddCell(*mesh, index, xsegs);
        }
    }
    mesh->UpdateTangents();
    return mesh;
}

std::shared_ptr<Model> CreatePlane(std::shared_ptr<World> world, float width, float height, int xsegs, int ysegs,
                                   int type)
{
    const auto mesh = CreatePlaneMesh(width, height, xsegs, ysegs, type == MESH_QUADS ? MESH_QUADS : MESH_TRIANGLES);
    return mesh ? FinishModel(std::move(world), mesh, nullptr) : nullptr;
}

std::shared_ptr<Model> CreateBox(std::shared_ptr<World> world, float size)
{
    return CreateBox(std::move(world), size, size, size);
}

std::shared_ptr<Model> CreateBox(std::shared_ptr<World> world, float width, float height, float depth, int xsegs,
                                 int ysegs, int zsegs, int type)
{
    const auto mesh = CreateBoxMesh(Vec3(width, height, depth), { xsegs, ysegs, zsegs }, type);
    if (!mesh) return nullptr;
    mesh->UpdateTangents();
    return FinishModel(std::move(world), mesh, CreateBoxCollider(width, height, depth));
}

std::shared_ptr<Model> CreateCubeSphere(std::shared_ptr<World> world, float radius, int segments, int type)
{
    const auto mesh = CreateBoxMesh(Vec3(2 * radius), { segments, segments, segments }, type);
    if (!mesh) return nullptr;
    for (Vertex& vertex : mesh->vertices.Edit())
    {
        vertex.normal = vertex.position.Normalize();
        vertex.position = vertex.normal * radius;
        vertex.displacement = 1;
    }
    mesh->UpdateBounds();
    PrepareCurvedSurface(*mesh);
    return FinishModel(std::move(world), mesh, CreateSphereCollider(radius));
}

std::shared_ptr<Model> CreateSphere(std::shared_ptr<World> world, float radius, int segments)
{
    const auto mesh = segments < 2 ? nullptr : StartMesh(MESH_TRIANGLES, 2.0 * segments * (4.0 * segments - 2));
    if (!mesh) return nullptr;
    SphereBuilder(*mesh, radius, segments).Build();
    mesh->bounds = Aabb(-radius, -radius, -radius, radius, radius, radius);
    PrepareCurvedSurface(*mesh);
    return FinishModel(std::move(world), mesh, CreateSphereCollider(radius));
}

std::shared_ptr<Model> CreateCylinder(std::shared_ptr<World> world, float radius, float height, int sides, int segments,
                                      int capsegments)
{
    const double count = (sides + 1.0) * (segments + 1.0) + 2 * CountCapVertices(sides, capsegments);
    const auto mesh = sides < 3 || segments < 1 ? nullptr : StartMesh(MESH_TRIANGLES, count);
    if (!mesh) return nullptr;
    if (capsegments > 0)
        for (const Cap& cap : { CYLINDER_TOP, CYLINDER_BOTTOM }) AddCap(*mesh, cap, radius, height, sides, capsegments);
    AddCylinderSide(*mesh, radius, height, sides, segments, capsegments > 0);
    mesh->UpdateTangents();
    mesh->SetTessellation(true);
    return FinishModel(std::move(world), mesh, CreateCylinderCollider(radius, height));
}

std::shared_ptr<Model> CreateCone(std::shared_ptr<World> world, float radius, float height, int sides, int segments,
                                  int capsegments)
{
    const double count = (sides + 1.0) * (segments + 1.0) + CountCapVertices(sides, capsegments);
    const auto mesh = sides < 3 || segments < 1 ? nullptr : StartMesh(MESH_TRIANGLES, count);
    if (!mesh) return nullptr;
    if (capsegments > 0) AddCap(*mesh, CONE_BOTTOM, radius, height, sides, capsegments);
    AddConeSide(*mesh, radius, height, sides, segments, capsegments > 0);
    PrepareCurvedSurface(*mesh);
    return FinishModel(std::move(world), mesh, CreateConeCollider(radius, height));
}

}
