#pragma once

#include "Core/Asset.h"
#include "Core/WeakList.h"
#include "Core/Weight.h"
#include "Math/Geometry/Aabb.h"
#include "Math/Mat4.h"
#include "Physics/Collision.h"

#include <optional>
#include <set>

namespace Corvane
{

class Mesh;
struct PickInfo;

namespace Physics
{
class PhysicsShape;
}

/// The physical form of an entity. Any number of entities may share one, each at its own scale.
///
///     auto crate = CreateBoxCollider(1, 1, 1);
///     entity->SetCollider(crate);
///     for (const Collision& contact : crate->Collide(other, matrix, othermatrix, 4)) ...
///
/// The members describe the shape and are for reading. Picks and contact tests never touch a simulated body, so they
/// may run while a world steps. Triangles are solid from both sides.
class Collider : public Asset
{
public:
    using Polygon = std::vector<Vec3>;

    ~Collider() override;
    void ListHoldings(Holdings& holdings) const override;
    static void BindClass(lua_State* L);

    void Clear() override;
    bool Reload(int flags = LOAD_DEFAULT) override;
    bool Load(std::shared_ptr<Stream> stream, int flags = LOAD_DEFAULT) override;
    std::shared_ptr<Asset> Copy() override; ///< a new, empty collider

    /// Casts a ray, or sweeps a sphere, in the collider's own space. A hit writes `position`, `normal`, `distance` (the
    /// share of the way) and `primitive` (a triangle mesh's polygon, else -1).
    bool Pick(const Vec3& p0, const Vec3& p1, float radius, PickInfo& pick) const;

    /// Sweeps a sphere in the space where a matrix puts the collider, which it may stretch and skew.
    bool Pick(const Vec3& p0, const Vec3& p1, float radius, const Mat4& matrix, PickInfo& pick) const;

    /// Where the two overlap, the deepest contact first. The matrices may scale and mirror.
    std::vector<Collision> Collide(const std::shared_ptr<Collider>& other, const Mat4& matrix, const Mat4& othermatrix,
                                   int maxcontacts = 1) const;

    /// Where the two first touch while they move for `timestep` seconds. Omegas are radians a second, about the
    /// matrices' origins. Those that overlap from the start do so at time 0.
    std::vector<Collision> Collide(const std::shared_ptr<Collider>& other, const Mat4& matrix, const Mat4& othermatrix,
                                   const Vec3& velocity, const Vec3& othervelocity, const Vec3& omega,
                                   const Vec3& otheromega, float timestep, int maxcontacts = 1) const;

    /// The outline for 2, the faces for 3; made on first use. Empty for other numbers and for a height field.
    std::shared_ptr<Mesh> GetDebugMesh(int primitive);
    void BuildDebugMeshes();

    void UpdateBounds();
    Aabb GetBounds() const { return bounds; }
    int CountPolygons() const { return polygoncount; } ///< of hulls and triangle meshes

    bool IsStaticOnly() const; ///< it is or holds a triangle mesh or a height field
    bool IsFinalized() const;  ///< false only for a triangle mesh that has no faces yet

    ColliderShape kind = COLLIDER_NONE;
    Vec3 size; // of the round kinds: diameter, height, diameter
    Vec3 offset, rotation;
    Aabb bounds;
    std::vector<Polygon> polygons; // of a triangle mesh; when `optimized`, without those that have no area
    bool optimized = false;
    std::vector<float> hullpoints; // as they were given: x, y and z of each
    std::set<Vec3> hullvertices;   // those that are corners
    float tolerance = 0.001f;
    std::vector<std::shared_ptr<Mesh>> sourcemeshes;
    std::vector<std::shared_ptr<Collider>> parts; // of a compound; none of them is one

    std::shared_ptr<Physics::PhysicsShape> physicsshape; // what bodies are made of. Replaced, never changed

private:
    friend struct ColliderFactory;

    /// What a compound was made from, in the order of its parts.
    struct Source
    {
        std::weak_ptr<Collider> collider; // gone once nobody could reload it
        std::optional<Mat4> matrix;       // of parts that are copies
        size_t count = 0;                 // of parts
    };

    bool LoadParts(const std::shared_ptr<Stream>& stream);
    bool LoadLegacy(Stream& stream);
    bool Assemble(const std::vector<std::shared_ptr<Collider>>& loaded);

    void SetShape(std::shared_ptr<Physics::PhysicsShape> shape);
    void SetParts(const std::vector<std::shared_ptr<Collider>>& colliders);
    void TakeOver(Collider& part);
    void ReleaseShape();
    void CollectParts(); ///< of a compound, from its sources
    void RefreshUsers();

    std::shared_ptr<Physics::PhysicsShape> ownshape; // for queries: `physicsshape`, unless that is only a likeness
    std::array<std::shared_ptr<Mesh>, 2> debugmeshes;
    int polygoncount = 0;
    std::vector<Source> sources;
    Core::WeakList<Collider> compounds; // that were made from this one
    Core::Weight weight{ Core::Resource::MEMORY };
};

// Rotations are Euler angles in degrees. The round kinds stand along y, cones point up.
std::shared_ptr<Collider> CreateBoxCollider(const Vec3& size, const Vec3& offset = {}, const Vec3& rotation = {});
std::shared_ptr<Collider> CreateBoxCollider(float width, float height, float depth, float x = 0, float y = 0,
                                            float z = 0, float pitch = 0, float yaw = 0, float roll = 0);
std::shared_ptr<Collider> CreateCylinderCollider(float radius, float height, const Vec3& offset,
                                                 const Vec3& rotation = {});
std::shared_ptr<Collider> CreateCylinderCollider(float radius, float height, float x = 0, float y = 0, float z = 0,
                                                 float pitch = 0, float yaw = 0, float roll = 0);
std::shared_ptr<Collider> CreateConeCollider(float radius, float height, const Vec3& offset, const Vec3& rotation = {});
std::shared_ptr<Collider> CreateConeCollider(float radius, float height, float x = 0, float y = 0, float z = 0,
                                             float pitch = 0, float yaw = 0, float roll = 0);
std::shared_ptr<Collider> CreateCapsuleCollider(float radius, float height, const Vec3& offset,
                                                const Vec3& rotation = {});
std::shared_ptr<Collider> CreateCapsuleCollider(float radius, float height, float x = 0, float y = 0, float z = 0,
                                                float pitch = 0, float yaw = 0, float roll = 0);
std::shared_ptr<Collider> CreateSphereCollider(float radius, const Vec3& offset);
std::shared_ptr<Collider> CreateSphereCollider(float radius, float x = 0, float y = 0, float z = 0);

/// A wheel with a round rim. Bodies are simulated with a capsule of the same size.
std::shared_ptr<Collider> CreateChamferCylinderCollider(float radius, float height, const Vec3& offset = {},
                                                        const Vec3& rotation = {});

/// Empty for fewer than four points. Corners that are nearer to each other than `tolerance` count as one.
std::shared_ptr<Collider> CreateConvexHullCollider(const std::vector<Vec3>& points, float tolerance = 0.001f);
std::shared_ptr<Collider> CreateConvexHullCollider(const std::shared_ptr<Mesh>& mesh, float tolerance = 0.001f);
std::shared_ptr<Collider> CreateConvexHullCollider(const std::shared_ptr<Entity>& model, float tolerance = 0.001f);

/// Empty unless the first three points of some polygon span an area. Contacts name a polygon by its index.
std::shared_ptr<Collider> CreateMeshCollider(const std::vector<Collider::Polygon>& polygons, bool optimize = true);
std::shared_ptr<Collider> CreateMeshCollider(const std::shared_ptr<Mesh>& mesh, bool optimize = true);
std::shared_ptr<Collider> CreateMeshCollider(const std::shared_ptr<Entity>& model, bool optimize = true);

std::shared_ptr<Collider> CreateCompoundCollider(const std::vector<std::shared_ptr<Collider>>& colliders);
std::shared_ptr<Collider> CreateCompoundCollider(const std::vector<std::shared_ptr<Collider>>& colliders,
                                                 const std::vector<Mat4>& matrices);

/// Flat ground of size.x by size.z cells, for bodies only. Commands to its `physicsshape` give it heights and holes.
std::shared_ptr<Collider> CreateHeightfieldCollider(const Vec3& size);

std::shared_ptr<Collider> LoadCollider(const WString& path, int flags = LOAD_DEFAULT);

}
