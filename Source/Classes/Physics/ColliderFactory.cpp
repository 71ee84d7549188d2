/*
 * Turns sizes, points, polygons, meshes, models and lists of colliders into colliders. Simple
 * forms, hulls and triangle meshes fill a PhysicsShape and hand it to ColliderFactory::Create,
 * where SetShape derives the rest; meshes and models are first reduced to points or polygons. A
 * compound instead records its sources and lets CollectParts gather the parts, which can be done
 * again when a source has changed. The height field goes neither way and gets only a shape for
 * bodies.
 */
#include "Files/System.h"
#include "Math/Math.h"
#include "Models/Mesh.h"
#include "Models/Model.h"
#include "Physics/Collider.h"
#include "Physics/HeightField.h"
#include "Physics/Simulation/ShapeGeometry.h"

#include <algorithm>

namespace Corvane
{

using namespace Physics;

// A friend of Collider, so that the free functions below can reach its private shape, sources and
// list of compounds.
struct ColliderFactory
{
    static std::shared_ptr<Collider> Create(std::shared_ptr<PhysicsShape> shape, bool optimized = false)
    {
        auto collider = std::make_shared<Collider>();
        // Must be set before SetShape, which reads it to choose the polygons it keeps.
        collider->optimized = optimized;
        collider->SetShape(std::move(shape));
        return collider;
    }

    /// Without matrices the parts are the colliders themselves.
    static std::shared_ptr<Collider> CreateCompound(const std::vector<std::shared_ptr<Collider>>& colliders,
                                                    const std::vector<Mat4>* matrices = nullptr)
    {
        auto compound = std::make_shared<Collider>();
        for (size_t n = 0; n < colliders.size(); ++n)
        {
            // A skipped collider takes its matrix with it, so there may be fewer sources than
            // arguments. The list of matrices must be as long as that of the colliders, or at()
            // throws.
            if (!colliders[n] || (matrices && !IsFinite(matrices->at(n)))) continue;
            compound->sources.push_back({ colliders[n], matrices ? std::optional(matrices->at(n)) : std::nullopt });
            colliders[n]->compounds.Add(compound);
        }
        // The parts are still empty and the counts 0, so this first round only collects.
        compound->CollectParts();
        return compound;
    }

    /// Appends new colliders for the parts of one.
    static void Place(const Collider& collider, const Mat4& matrix, std::vector<std::shared_ptr<Collider>>& placed)
    {
        // The parts of a compound are placed one by one with the same matrix, and the compound
        // itself adds nothing. A part without an ownshape, such as a height field, has nothing to
        // transform and is left out.
        for (const auto& part : collider.parts) Place(*part, matrix, placed);
        if (collider.kind == COLLIDER_COMPOUND || !collider.ownshape) return;
        const auto& part = placed.emplace_back(Create(collider.ownshape->Transform(matrix), collider.optimized));
        // Create does not fill these in. The points come from the transformed shape, so they agree
        // with the matrix.
        part->hullpoints = Flatten(part->ownshape->points);
        part->tolerance = collider.tolerance;
    }

    static std::vector<float> Flatten(const std::vector<Vec3>& points)
    {
        // The points (1, 2, 3) and (4, 5, 6) become 1, 2, 3, 4, 5, 6.
        std::vector<float> numbers;
        for (const Vec3& point : points) numbers.insert(numbers.end(), { point.x, point.y, point.z });
        return numbers;
    }
};

namespace
{

// The most cells that a height field may have along one side.
constexpr int LARGEST_FIELD = 65536;

std::shared_ptr<Collider> CreatePrimitive(ColliderShape kind, const Vec3& size, const Vec3& offset,
                                          const Vec3& rotation)
{
    auto shape = std::make_shared<PhysicsShape>(kind);
    shape->size = size;
    shape->offset = offset;
    shape->rotation = rotation;
    return ColliderFactory::Create(std::move(shape));
}

std::shared_ptr<Collider> CreateRound(ColliderShape kind, float radius, float height, const Vec3& offset,
                                      const Vec3& rotation)
{
    // Shapes are measured by diameter: radius 0.5 and height 2 give a size of 1, 2, 1.
    return CreatePrimitive(kind, { 2 * radius, height, 2 * radius }, offset, rotation);
}

std::shared_ptr<Collider> CreateHull(const std::vector<Vec3>& points, float tolerance)
{
    auto shape = std::make_shared<PhysicsShape>(COLLIDER_CONVEXHULL);
    shape->SetHull(points, tolerance);
    const std::shared_ptr<Collider> collider = ColliderFactory::Create(std::move(shape));
    // These are all the points that were given, while SetShape took hullvertices from what SetHull
    // left in the shape.
    collider->hullpoints = ColliderFactory::Flatten(points);
    collider->tolerance = tolerance;
    return collider;
}

void AppendPositions(const Mesh& mesh, std::vector<Vec3>& points)
{
    for (const Vertex& vertex : mesh.vertices) points.push_back(vertex.position);
}

/// One for each primitive, so that contacts can name it.
void AppendPolygons(const Mesh& mesh, std::vector<Polygon>& polygons)
{
    if (mesh.type != MESH_TRIANGLES && mesh.type != MESH_QUADS) return;
    for (int primitive = 0; primitive < mesh.CountPrimitives(); ++primitive)
    {
        // Added before the corners are known: a primitive without them leaves an empty polygon, so
        // that those after it keep their index.
        Polygon& polygon = polygons.emplace_back();
        Mesh::Corners corners;
        if (!mesh.GetCorners(primitive, corners)) continue;
        // Corners 0, 1, 2, 3 become 0, 3, 2, 1, which turns the quad round and keeps its first
        // corner.
        if (mesh.type == MESH_QUADS) std::swap(corners[1], corners[3]); // quads are wound against triangles
        for (int n = 0; n < mesh.type; ++n) polygon.push_back(mesh.vertices[corners[n]].position);
    }
}

/// Those of a model and its limbs, in the model's space.
std::vector<std::shared_ptr<Mesh>> GetCollapsedMeshes(const std::shared_ptr<Entity>& entity)
{
    // Tested first, so that nothing but a model is instantiated. Collapse then works on the
    // instance and not on the entity that was given.
    if (!std::dynamic_pointer_cast<Model>(entity)) return {};
    const auto model = std::dynamic_pointer_cast<Model>(entity->Instantiate(nullptr, true, false));
    if (!model) return {};
    model->Collapse();
    return model->lods.empty() ? std::vector<std::shared_ptr<Mesh>>() : model->lods[0]->meshes;
}

}

std::shared_ptr<Collider> CreateBoxCollider(const Vec3& size, const Vec3& offset, const Vec3& rotation)
{
    return CreatePrimitive(COLLIDER_BOX, size, offset, rotation);
}

std::shared_ptr<Collider> CreateBoxCollider(float width, float height, float depth, float x, float y, float z,
                                            float pitch, float yaw, float roll)
{
    return CreateBoxCollider(Vec3(width, height, depth), Vec3(x, y, z), Vec3(pitch, yaw, roll));
}

std::shared_ptr<Collider> CreateCylinderCollider(float radius, float height, const Vec3& offset, const Vec3& rotation)
{
    return CreateRound(COLLIDER_CYLINDER, radius, height, offset, rotation);
}

std::shared_ptr<Collider> CreateCylinderCollider(float radius, float height, float x, float y, float z, float pitch,
                                                 float yaw, float roll)
{
    return CreateCylinderCollider(radius, height, Vec3(x, y, z), Vec3(pitch, yaw, roll));
}

std::shared_ptr<Collider> CreateConeCollider(float radius, float height, const Vec3& offset, const Vec3& rotation)
{
    return CreateRound(COLLIDER_CONE, radius, height, offset, rotation);
}

std::shared_ptr<Collider> CreateConeCollider(float radius, float height, float x, float y, float z, float pitch,
                                             float yaw, float roll)
{
    return CreateConeCollider(radius, height, Vec3(x, y, z), Vec3(pitch, yaw, roll));
}

std::shared_ptr<Collider> CreateCapsuleCollider(float radius, float height, const Vec3& offset, const Vec3& rotation)
{
    return CreateRound(COLLIDER_CAPSULE, radius, height, offset, rotation);
}

std::shared_ptr<Collider> CreateCapsuleCollider(float radius, float height, float x, float y, float z, float pitch,
                                                float yaw, float roll)
{
    return CreateCapsuleCollider(radius, height, Vec3(x, y, z), Vec3(pitch, yaw, roll));
}

std::shared_ptr<Collider> CreateChamferCylinderCollider(float radius, float height, const Vec3& offset,
                                                        const Vec3& rotation)
{
    return CreateRound(COLLIDER_CHAMFERCYLINDER, radius, height, offset, rotation);
}

std::shared_ptr<Collider> CreateSphereCollider(float radius, const Vec3& offset)
{
    // The height is the diameter too: radius 2 gives a size of 4, 4, 4. A rotation would change
    // nothing.
    return CreateRound(COLLIDER_SPHERE, radius, 2 * radius, offset, {});
}

std::shared_ptr<Collider> CreateSphereCollider(float radius, float x, float y, float z)
{
    return CreateSphereCollider(radius, Vec3(x, y, z));
}

std::shared_ptr<Collider> CreateConvexHullCollider(const std::vector<Vec3>& points, float tolerance)
{
    return points.size() < 4 ? nullptr : CreateHull(points, tolerance);
}

std::shared_ptr<Collider> CreateConvexHullCollider(const std::shared_ptr<Mesh>& mesh, float tolerance)
{
    if (!mesh || mesh->vertices.empty()) return nullptr;
    std::vector<Vec3> points;
    AppendPositions(*mesh, points);
    const std::shared_ptr<Collider> collider = CreateHull(points, tolerance);
    collider->sourcemeshes = { mesh };
    return collider;
}

std::shared_ptr<Collider> CreateConvexHullCollider(const std::shared_ptr<Entity>& model, float tolerance)
{
    std::vector<Vec3> points;
    for (const auto& mesh : GetCollapsedMeshes(model)) AppendPositions(*mesh, points);
    // An entity that is no model gives no points, and so nullptr from the test for four.
    return CreateConvexHullCollider(points, tolerance);
}

std::shared_ptr<Collider> CreateMeshCollider(const std::vector<Polygon>& polygons, bool optimize)
{
    // One polygon with an area is enough. The others are passed on as well, since leaving them out
    // would shift the indices by which contacts name polygons.
    if (std::ranges::none_of(polygons, SpansArea)) return nullptr;
    auto shape = std::make_shared<PhysicsShape>(COLLIDER_MESH);
    shape->polygons = polygons;
    return ColliderFactory::Create(std::move(shape), optimize);
}

std::shared_ptr<Collider> CreateMeshCollider(const std::shared_ptr<Mesh>& mesh, bool optimize)
{
    std::vector<Polygon> polygons;
    // No mesh, or one of neither triangles nor quads, leaves the list empty, which the call below
    // turns into nullptr.
    if (mesh) AppendPolygons(*mesh, polygons);
    return CreateMeshCollider(polygons, optimize);
}

std::shared_ptr<Collider> CreateMeshCollider(const std::shared_ptr<Entity>& model, bool optimize)
{
    std::vector<Polygon> polygons;
    // The meshes share one run of indices: after a first mesh of 12 polygons, the second starts at
    // 12.
    for (const auto& mesh : GetCollapsedMeshes(model)) AppendPolygons(*mesh, polygons);
    return CreateMeshCollider(polygons, optimize);
}

std::shared_ptr<Collider> CreateCompoundCollider(const std::vector<std::shared_ptr<Collider>>& colliders)
{
    return ColliderFactory::CreateCompound(colliders);
}

std::shared_ptr<Collider> CreateCompoundCollider(const std::vector<std::shared_ptr<Collider>>& colliders,
                                                 const std::vector<Mat4>& matrices)
{
    if (colliders.size() != matrices.size()) RuntimeError(u"Number of subshapes and matrices must match");
    return ColliderFactory::CreateCompound(colliders, &matrices);
}

void Collider::CollectParts()
{
    // Taken out first, because Clear below empties the member.
    std::vector<Source> own = std::move(sources);
    std::vector<std::shared_ptr<Collider>> collected;
    auto part = parts.begin();
    for (Source& source : own)
    {
        // Parts lie in the order of their sources, so a cursor finds the old share of each: with
        // counts 2 and 1, the second source owns part 2. This must use the old count, even if the
        // first source now gives 3 parts, so it comes before count is changed.
        const auto next = part + source.count;
        const size_t before = collected.size();
        // A source that is gone keeps its old parts, one with a matrix gets new copies, a compound
        // gives its parts, and any other is a part itself.
        if (const auto collider = source.collider.lock(); !collider)
            collected.insert(collected.end(), part, next);
        else if (source.matrix)
            ColliderFactory::Place(*collider, *source.matrix, collected);
        else if (collider->kind == COLLIDER_COMPOUND)
            collected.insert(collected.end(), collider->parts.begin(), collider->parts.end());
        else
            collected.push_back(collider);
        source.count = collected.size() - before;
        part = next;
    }
    // SetParts only appends, so the old state must go first. The collected list holds the parts by
    // now, and they outlive this.
    Clear();
    SetParts(collected);
    sources = std::move(own);
}

std::shared_ptr<Collider> CreateHeightfieldCollider(const Vec3& size)
{
    // Rounded to whole cells and kept in range: 10.6 gives 11, and 0.2 gives 1.
    const auto cells = [](float length) { return std::clamp(Truncate(std::round(length)), 1, LARGEST_FIELD); };
    // SetShape is not used, so ownshape stays empty and picks and contact tests find nothing. The
    // shape keeps the size as it was given, whatever the number of cells.
    auto collider = std::make_shared<Collider>();
    collider->kind = COLLIDER_HEIGHTFIELD;
    collider->physicsshape = std::make_shared<PhysicsShape>(COLLIDER_HEIGHTFIELD);
    collider->physicsshape->size = size;
    collider->physicsshape->heightfield = std::make_shared<HeightField>(cells(size.x), cells(size.z));
    return collider;
}

}
