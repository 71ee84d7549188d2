#pragma once

// For the source files of this folder.

#include "Loaders/Models/Gltf/GltfMaterials.h"
#include "Models/Mesh.h"

namespace Corvane::Gltf
{

/// A primitive in the engine's space and winding, on its way to becoming a mesh.
struct Geometry
{
    void Transform(const Mat4& matrix); ///< the faces keep looking outward when it mirrors
    std::shared_ptr<Mesh> TakeMesh();   ///< refuses positions that are not finite

    int type = MESH_TRIANGLES;
    std::vector<Vertex> vertices;
    std::vector<uint32_t> indices;
    std::vector<std::array<uint32_t, 4>> joints; // of each vertex, as its skin numbers them; only when `skinned`
    std::shared_ptr<Material> material;
    WString name;
};

/// Those primitives of the mesh that have something to draw. With `skinned` every vertex has weights that sum to 1.
std::vector<Geometry> ReadGeometry(File& file, Materials& materials, const json& mesh, bool skinned);

Vec3 TransformDirection(const Vec3& normal, const Mat4& matrix); ///< of a normal; needs no inverse

}
