#pragma once

#include "Core/Object.h"
#include "Physics/CollisionGeometry.h"

namespace Corvane
{

class Stream;
struct PickInfo;
struct Vertex;

/// Exact picks against the front sides of a mesh's triangles.
///
///     MeshCollider collider;
///     collider.Build(vertices, indices, 3);
///     PickInfo pick;
///     if (collider.Pick(eye, target, 0, true, pick)) ...
///
/// It is built or loaded once. From then on any number of threads may pick at a time.
class MeshCollider : public Object
{
public:
    /// `primitive` is 3 for triangles or 4 for quads; quad n becomes the triangles 2n and 2n + 1.
    bool Build(const std::vector<Vertex>& vertices, const std::vector<uint32_t>& indices, int primitive);

    /// Sweeps a sphere, or with radius 0 a point. A hit writes the sphere's centre, the normal and the triangle into
    /// `position`, `normal` and `primitive`, and nothing else. Unless `closest`, any hit will do. All of it is in the
    /// space in which the matrix places the mesh.
    bool Pick(const Vec3& from, const Vec3& to, float radius, bool closest, PickInfo& pick,
              const Mat4& matrix = Mat4()) const;

    /// The triangles with their tree. With `flip`, each leaf is stored with every group of three entries reversed.
    bool Save(const std::shared_ptr<Stream>& stream, bool flip = false) const;
    bool Load(const std::shared_ptr<Stream>& stream, bool flip = false); ///< false for damaged data; prints nothing

    const MeshColliderData* GetData() const { return data.get(); } ///< null until built or loaded

private:
    std::unique_ptr<MeshColliderData> data;
};

}
