#pragma once

#include "Models/Primitives.h"
#include "Tests/Files/Folder.h"
#include "Tests/Math/Random.h"
#include "Tests/Support/PrintLog.h"

namespace Corvane
{

MATCHER_P(IsAt, expected, "")
{
    *result_listener << arg.ToString().ToUtf8().c_str();
    return arg.DistanceToPoint(expected) < 1e-3f;
}

/// Two triangles over x and z from 0 to 1 that face up, with u along x and v along z. They have no normals.
inline std::shared_ptr<Mesh> CreateSquare()
{
    auto mesh = CreateMesh();
    for (const Vec2 p : { Vec2(0, 0), Vec2(0, 1), Vec2(1, 1), Vec2(1, 0) }) mesh->AddVertex({ p.x, 0, p.y }, {}, p);
    mesh->AddPrimitive(0, 1, 2);
    mesh->AddPrimitive(0, 2, 3);
    return mesh;
}

/// The corners of all faces, as triangles that face the way they are drawn.
inline std::vector<std::array<Vec3, 3>> GetTriangles(const Mesh& mesh)
{
    std::vector<std::array<Vec3, 3>> triangles;
    for (int p = 0; p < mesh.CountPrimitives(); p++)
    {
        const auto at = [&](int corner) { return mesh.GetVertexPosition(mesh.GetPrimitiveVertex(p, corner)); };
        if (mesh.type == MESH_TRIANGLES)
            triangles.push_back({ at(0), at(1), at(2) });
        else
            triangles.insert(triangles.end(), { { at(0), at(2), at(1) }, { at(0), at(3), at(2) } });
    }
    return triangles;
}

/// Of a closed mesh; negative when it is inside out.
inline double GetVolume(const Mesh& mesh)
{
    double volume = 0;
    for (const auto& [a, b, c] : GetTriangles(mesh)) volume += a.Dot(b.Cross(c)) / 6.0;
    return volume;
}

}
