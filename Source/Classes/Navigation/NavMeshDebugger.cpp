#include "Navigation/NavMeshDebugger.h"

#include "Models/Mesh.h"

namespace Corvane::Navigation
{

namespace
{

/// Each group of `stride` vertices gives the corners that are listed.
void Append(DebugShape& shape, const std::vector<Vec3>& vertices, size_t stride,
            std::initializer_list<uint32_t> corners)
{
    const size_t base = shape.vertices.size();
    shape.vertices.insert(shape.vertices.end(), vertices.begin(), vertices.end());
    for (size_t first = base; first + stride <= shape.vertices.size(); first += stride)
        for (const uint32_t corner : corners) shape.indices.push_back(static_cast<uint32_t>(first + corner));
}

}

void NavMeshDebugger::begin(duDebugDrawPrimitives primitives, float)
{
    kind = primitives;
    current.clear();
}

void NavMeshDebugger::vertex(float x, float y, float z, unsigned)
{
    current.emplace_back(x, y + 0.25f, z);
}

void NavMeshDebugger::vertex(const float* position, unsigned)
{
    current.emplace_back(position[0], position[1] + 0.5f, position[2]);
}

void NavMeshDebugger::vertex(float x, float y, float z, unsigned, float, float)
{
    current.emplace_back(x, y, z);
}

void NavMeshDebugger::vertex(const float* position, unsigned, const float*)
{
    current.emplace_back(position[0], position[1], position[2]);
}

void NavMeshDebugger::end()
{
    if (kind == DU_DRAW_LINES) Append(lines, current, 2, { 0, 1 });
    if (kind == DU_DRAW_TRIS) Append(triangles, current, 3, { 0, 1, 2 });
    if (kind == DU_DRAW_QUADS) Append(triangles, current, 4, { 0, 1, 2, 2, 3, 0 });
    current.clear();
}

std::vector<DebugShape> NavMeshDebugger::Take()
{
    lines.primitive = MESH_LINES;
    triangles.primitive = MESH_TRIANGLES;
    std::vector<DebugShape> shapes(2);
    std::swap(shapes[0], lines);
    std::swap(shapes[1], triangles);
    return shapes;
}

}
