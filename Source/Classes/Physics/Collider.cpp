/*
 * Holds the shapes of a collider and answers picks and contact tests with them. SetShape and
 * SetParts fill a collider in, and both leave two shapes: physicsshape for bodies, and ownshape,
 * which bounds, debug meshes and queries read. The queries turn ownshape into a solid, run a ray,
 * sweep or overlap test on it, and translate the contacts into PickInfo or Collision. A shape that
 * others still hold goes to the engine when the collider lets go of it.
 */
#include "Physics/Collider.h"

#include "Core/GameEngine.h"
#include "Entities/PickInfo.h"
#include "Graphics/Materials/Material.h"
#include "Graphics/Materials/ShaderFamily.h"
#include "Math/Math.h"
#include "Models/Mesh.h"
#include "Physics/Simulation/ShapeGeometry.h"
#include "Physics/Simulation/SolidQueries.h"

namespace Corvane
{

using namespace Physics;

namespace
{

const std::shared_ptr<Material>& GetDebugMaterial()
{
    static const auto* const material = []
    {
        auto made = new std::shared_ptr<Material>(CreateMaterial()); // lives as long as the renderer may draw it
        (*made)->SetShaderFamily(LoadShaderFamily(u"Shaders/Unlit.fam"));
        (*made)->SetColor(0.5f, 0.5f, 1);
        return made;
    }();
    return *material;
}

std::shared_ptr<Mesh> CreateDebugMesh(const std::vector<Polygon>& faces, int primitive)
{
    std::vector<Vertex> vertices;
    std::vector<uint32_t> indices;
    for (const Polygon& face : faces)
    {
        const auto first = static_cast<uint32_t>(vertices.size()), count = static_cast<uint32_t>(face.size());
        const Vec3 normal = primitive == MESH_TRIANGLES ? GetNormal(face) : Vec3();
        // Each face has vertices of its own, so normals stay flat. For a square, lines give 0-1,
        // 1-2, 2-3 and 3-0, where the remainder closes the loop; triangles give the fan 2, 0, 1
        // and 3, 0, 2, which keeps the winding of the face.
        for (uint32_t n = 0; n < count; ++n)
        {
            vertices.emplace_back(face[n], normal, Vec2(), 1);
            if (primitive == MESH_LINES)
                indices.insert(indices.end(), { first + n, first + (n + 1) % count });
            else if (n >= 2)
                indices.insert(indices.end(), { first + n, first, first + n - 1 });
        }
    }
    const std::shared_ptr<Mesh> mesh = CreateMesh(primitive, std::move(vertices), std::move(indices));
    mesh->SetMaterial(GetDebugMaterial());
    return mesh;
}

/// A collider where a matrix puts it.
struct Instance
{
    Instance(const std::shared_ptr<PhysicsShape>& shape, const Mat4& matrix)
    {
        // Without a shape, or with a matrix that is not finite, solid stays empty. Callers must
        // test it before Get, which dereferences it.
        if (!shape || !IsFinite(matrix)) return;
        // The matrix is split: its scale is built into the solid, and only the rigid rest becomes
        // the Bullet transform.
        const Pose pose(matrix);
        solid = shape->GetCollision(pose.scale);
        place = ToBullet(pose.rigid);
    }

    Placed Get() const { return { *solid, place }; }

    std::shared_ptr<const Solid> solid; // empty when there is nothing to test
    btTransform place;
};

std::vector<Collision> ToCollisions(const std::vector<Contact>& contacts)
{
    std::vector<Collision> collisions;
    for (const Contact& contact : contacts)
    {
        Collision& collision = collisions.emplace_back();
        collision.position = contact.point;
        collision.normal = contact.normal;
        collision.penetration = contact.depth;
        collision.attributeA = contact.attributeA;
        collision.attributeB = contact.attributeB;
        collision.timeOfImpact = contact.time;
    }
    return collisions;
}

// Moves a sphere against a target that stands still. The sphere goes first, so the target's
// polygon arrives as attributeB, where TakeHit looks for it.
std::optional<Contact> CastSphere(const Placed& target, const Vec3& from, const Vec3& to, float radius)
{
    const Solid solid = BuildSphere(radius);
    const auto contacts = Sweep({ solid, Translation(ToBullet(from)) }, { ToBullet(to - from) }, target, {}, 1);
    return contacts.empty() ? std::nullopt : std::optional(contacts[0]);
}

bool TakeHit(const std::optional<Contact>& hit, const Vec3& p0, const Vec3& p1, PickInfo& pick)
{
    // Time is the share of the way from p0 to p1, so a hit at 1 or later counts as a miss and
    // leaves pick as it was. From x = 0 to x = 8, a time of 0.25 gives position x = 2 and distance
    // 0.25.
    if (!hit || hit->time >= 1) return false;
    pick.position = p0 + (p1 - p0) * hit->time;
    pick.normal = hit->normal;
    pick.distance = hit->time;
    pick.primitive = hit->attributeB;
    return true;
}

}

Collider::~Collider()
{
    ReleaseShape();
}

void Collider::ReleaseShape()
{
    // This may be the same object as physicsshape, so it must go first, or its reference would be
    // counted below.
    ownshape = nullptr;
    std::shared_ptr<PhysicsShape> shape = std::move(physicsshape);
    if (shape.use_count() <= 1) return; // no body and no command has it, so it can end here
    GameEngine* const engine = GameEngine::Get();
    std::lock_guard guard(engine->releasedshapeslock);
    engine->releasedPhysicsShapes.push_back(std::move(shape));
}

void Collider::Clear()
{
    ReleaseShape();
    // From here the collider has an empty physicsshape and no ownshape, so picks and contact tests
    // find nothing until a shape is set.
    physicsshape = std::make_shared<PhysicsShape>();
    kind = COLLIDER_NONE;
    bounds = {};
    polygons.clear();
    hullpoints.clear();
    hullvertices.clear();
    sourcemeshes.clear();
    parts.clear();
    sources.clear();
    debugmeshes = {};
    polygoncount = 0;
    weight.Set(0);
}

std::shared_ptr<Asset> Collider::Copy()
{
    return std::make_shared<Collider>();
}

void Collider::SetShape(std::shared_ptr<PhysicsShape> shape)
{
    constexpr uint64_t POLYGON_BYTES = 400; // about, here and in the solid that is built from it

    kind = shape->kind;
    size = shape->size;
    offset = shape->offset;
    rotation = shape->rotation;
    hullvertices = { shape->points.begin(), shape->points.end() };
    if (kind == COLLIDER_MESH) polygons = optimized ? shape->GetFaces() : shape->polygons;
    // In a triangle mesh, polygons without an area do not count here, though they do in the
    // weight: 1000 polygons, 10 of them without one, give a count of 990 and a weight of 400000.
    polygoncount = static_cast<int>(kind == COLLIDER_MESH ? std::ranges::count_if(shape->polygons, SpansArea)
                                                          : std::ssize(shape->polygons));
    weight.Set(shape->polygons.size() * POLYGON_BYTES);
    physicsshape = ownshape = std::move(shape);
    // Here the two shapes part: queries keep the real form in ownshape, and kind still names it,
    // while bodies get the capsule.
    if (kind == COLLIDER_CHAMFERCYLINDER)
    {
        physicsshape = std::make_shared<PhysicsShape>(COLLIDER_CAPSULE);
        physicsshape->size = size;
        physicsshape->offset = offset;
        physicsshape->rotation = rotation;
    }
    UpdateBounds();
}

void Collider::SetParts(const std::vector<std::shared_ptr<Collider>>& colliders)
{
    // Compounds are flattened, and one level is enough, because their own parts hold no compound.
    // Both parts and polygoncount are added to, so the collider must have been cleared before.
    for (const std::shared_ptr<Collider>& collider : colliders)
    {
        if (collider && collider->kind == COLLIDER_COMPOUND)
            parts.insert(parts.end(), collider->parts.begin(), collider->parts.end());
        else if (collider)
            parts.push_back(collider);
    }
    kind = COLLIDER_COMPOUND;
    physicsshape = std::make_shared<PhysicsShape>(kind);
    ownshape = std::make_shared<PhysicsShape>(kind);
    // The shapes are gathered side by side, as a part's two may differ. A height field has no
    // ownshape, so bodies meet it but queries do not.
    for (const std::shared_ptr<Collider>& part : parts)
    {
        if (part->physicsshape) physicsshape->parts.push_back(part->physicsshape);
        if (part->ownshape) ownshape->parts.push_back(part->ownshape);
        polygoncount += part->polygoncount;
    }
    UpdateBounds();
}

// Moves the shapes out of part, which can answer no queries afterwards. The bounds come last, as
// they are worked out from the shape that came over.
void Collider::TakeOver(Collider& part)
{
    kind = part.kind;
    physicsshape = std::move(part.physicsshape);
    ownshape = std::move(part.ownshape);
    hullvertices = std::move(part.hullvertices);
    hullpoints = std::move(part.hullpoints);
    polygons = std::move(part.polygons);
    tolerance = part.tolerance;
    optimized = part.optimized;
    weight = part.weight;
    UpdateBounds();
}

void Collider::UpdateBounds()
{
    bounds = ownshape ? ownshape->GetBounds().value_or(Aabb()) : Aabb();
}

bool Collider::IsStaticOnly() const
{
    return physicsshape && physicsshape->IsStaticOnly();
}

bool Collider::IsFinalized() const
{
    return kind != COLLIDER_MESH || (ownshape && !ownshape->polygons.empty());
}

void Collider::BuildDebugMeshes()
{
    // The cached meshes must go first, because GetDebugMesh returns what it finds in a slot and
    // would miss a new shape.
    debugmeshes = {};
    for (const int primitive : { MESH_LINES, MESH_TRIANGLES }) GetDebugMesh(primitive);
}

std::shared_ptr<Mesh> Collider::GetDebugMesh(int primitive)
{
    if (primitive != MESH_LINES && primitive != MESH_TRIANGLES) return nullptr;
    // Primitives 2 and 3 take slots 0 and 1. A shape without faces leaves its slot empty, and the
    // next call asks again.
    std::shared_ptr<Mesh>& mesh = debugmeshes[primitive - MESH_LINES];
    if (!mesh && ownshape)
        if (const std::vector<Polygon> faces = ownshape->GetFaces(); !faces.empty())
            mesh = CreateDebugMesh(faces, primitive);
    return mesh;
}

bool Collider::Pick(const Vec3& p0, const Vec3& p1, float radius, PickInfo& pick) const
{
    if (!ownshape || !IsFinite(p0) || !IsFinite(p1) || !IsUsable(Vec3(radius))) return false;
    const std::shared_ptr<const Solid> solid = ownshape->GetCollision(Vec3(1));
    if (!TakeHit(radius > 0 ? CastSphere({ *solid }, p0, p1, radius) : CastRay({ *solid }, p0, p1), p0, p1, pick))
        return false;
    if (radius > 0) pick.success = true;
    return true;
}

bool Collider::Pick(const Vec3& p0, const Vec3& p1, float radius, const Mat4& matrix, PickInfo& pick) const
{
    if (!ownshape || !IsFinite(p0) || !IsFinite(p1) || !IsUsable(Vec3(radius))) return false;
    // The solid is taken unscaled and the whole matrix goes to the sweep, since skew would be lost
    // in a split into scale and rigid pose. Here p0 and p1, and so the position, are in the space
    // outside the collider.
    return TakeHit(SweepSphere(radius, p0, p1, *ownshape->GetCollision(Vec3(1)), matrix), p0, p1, pick);
}

std::vector<Collision> Collider::Collide(const std::shared_ptr<Collider>& other, const Mat4& matrix,
                                         const Mat4& othermatrix, int maxcontacts) const
{
    if (!other || maxcontacts < 1) return {};
    const Instance a(ownshape, matrix), b(other->ownshape, othermatrix);
    if (!a.solid || !b.solid) return {};
    return ToCollisions(FindContacts(a.Get(), b.Get(), maxcontacts));
}

std::vector<Collision> Collider::Collide(const std::shared_ptr<Collider>& other, const Mat4& matrix,
                                         const Mat4& othermatrix, const Vec3& velocity, const Vec3& othervelocity,
                                         const Vec3& omega, const Vec3& otheromega, float timestep,
                                         int maxcontacts) const
{
    if (!other || maxcontacts < 1) return {};
    // The products are checked because they are what the sweep gets: 10 units a second over 0.05
    // seconds is a way of 0.5.
    for (const Vec3& rate : { velocity, othervelocity, omega, otheromega })
        if (!IsUsable(rate * timestep)) return {};
    const Instance a(ownshape, matrix), b(other->ownshape, othermatrix);
    if (!a.solid || !b.solid) return {};
    const Motion motion{ ToBullet(velocity * timestep), ToBullet(omega * timestep) };
    const Motion othermotion{ ToBullet(othervelocity * timestep), ToBullet(otheromega * timestep) };
    return ToCollisions(Sweep(a.Get(), motion, b.Get(), othermotion, maxcontacts));
}

}
