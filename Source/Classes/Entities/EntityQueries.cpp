/*
 * Answers geometric questions about an entity and its hierarchy: what a line hits, what its
 * collider meets at rest or on its way, and which shapes its models have. Picks go down through
 * the kids and shorten the line at each hit, so a later hit is no farther than the one before. Two
 * of the Collide overloads lead to Sweep, which gathers candidates from the world, while the third
 * tests a single pair. The collider builders collect geometry in the entity's own space and hand
 * the result to SetCollider.
 */
#include "Entities/ColliderPick.h"
#include "Entities/Entity.h"
#include "Graphics/Materials/Material.h"
#include "Math/Math.h"
#include "Models/Mesh.h"
#include "Models/Model.h"
#include "Physics/Collider.h"
#include "Terrain/TerrainTile.h"
#include "World/World.h"

#include <algorithm>

namespace Corvane
{

namespace
{

/// The angular velocity that makes a turn in one second.
Vec3 ToOmega(const Quat& turn)
{
    // A quaternion and its negative are the same turn, and the sign of w picks the shorter way
    // round. For a quarter turn the vector part has a length of 0.707 and w is 0.707, so the angle
    // is 2 * atan2(0.707, 0.707) = 1.57 radians.
    const Vec3 axis = Vec3(turn.x, turn.y, turn.z) * -Sign(turn.w);
    return axis.Normalize() * (2 * std::atan2(axis.Length(), std::abs(turn.w)));
}

/// All that a thing in this box may come past on its way. It turns about its place.
Aabb GetWay(Aabb box, const Vec3& place, const Vec3& motion, bool turns)
{
    // The distance to the farthest corner, so a cube of this reach holds the box at any angle. A
    // box from (-1, -1, -1) to (3, 1, 1) about the origin has a reach of the length of (3, 1, 1),
    // about 3.32.
    const float reach = Max(place - box.min, box.max - place).Length();
    if (turns) box.Merge(Aabb(place - reach, place + reach));
    return { Min(box.min, box.min + motion) - 1, Max(box.max, box.max + motion) + 1 };
}

/// With kids at any depth, which the world does not list. What hangs below the entity goes along with it.
std::vector<std::shared_ptr<Entity>> FindOthers(World& world, const Aabb& area, const Entity& entity)
{
    auto others = world.GetEntitiesInArea(area.min, area.max);
    // The list grows while it is walked, which is how kids of kids are found. An index is used
    // because push_back may move the elements.
    for (size_t i = 0; i < others.size(); i++)
    {
        // The entity itself stays in the list and Sweep skips it. Here only its kids are kept out.
        if (others[i].get() == &entity) continue;
        for (const auto& kid : others[i]->kids)
            if (!kid->hidden && kid->GetRecursiveBounds().IntersectsAabb(area)) others.push_back(kid);
    }
    return others;
}

/// The meshes of a terrain's tile are flat, whatever the ground is like.
const Model* AsShapedModel(const Entity& entity)
{
    return dynamic_cast<const TerrainTile*>(&entity) ? nullptr : dynamic_cast<const Model*>(&entity);
}

void CollectPolygons(const Entity& entity, std::vector<Collider::Polygon>& polygons, const Entity& target,
                     bool recursive)
{
    if (const auto model = AsShapedModel(entity))
    {
        // Brings vertices into the target's space. The target's own need no matrix, which also
        // spares them the rounding of an inverse.
        const Mat4 carry = &entity == &target ? Mat4() : target.matrix.Inverse() * entity.matrix;
        for (const auto& mesh : model->lods.front()->meshes)
        {
            // The type also serves as the number of corners of a polygon below, so types under
            // triangles, which span no area, are left out.
            if (mesh->type < MESH_TRIANGLES) continue;
            // Quads are taken as wound against triangles, and a mirroring matrix turns the winding
            // round. Where both apply they cancel out.
            const bool reversed = (mesh->type == MESH_QUADS) != (carry.Determinant() < 0);
            const std::vector<uint32_t> corners = mesh->GetUsableIndices();
            for (size_t first = 0; first < corners.size(); first += mesh->type)
            {
                Collider::Polygon& polygon = polygons.emplace_back();
                for (int k = 0; k < mesh->type; k++)
                    polygon.push_back(carry * mesh->vertices[corners[first + k]].position);
                // The first corner stays in place, so 0 1 2 3 becomes 0 3 2 1.
                if (reversed) std::reverse(polygon.begin() + 1, polygon.end());
            }
        }
    }
    if (!recursive) return;
    for (const auto& kid : entity.kids) CollectPolygons(*kid, polygons, target, true);
}

/// The simplest level that still has the model's shape.
const Lod& GetCoarsestLod(const Model& model)
{
    const Lod& last = *model.lods.back();
    // A last level that is an imposter is passed over if there is another: of three levels the
    // second is returned.
    const bool imposter = !last.meshes.empty() && last.meshes.front()->name.Lower() == u"imposter";
    return imposter && model.lods.size() > 1 ? *model.lods[model.lods.size() - 2] : last;
}

void CollectModelMeshes(const Model& model, std::vector<std::shared_ptr<Mesh>>& meshes, const Mat4& space,
                        bool separate)
{
    for (auto mesh : GetCoarsestLod(model).meshes)
    {
        const auto material = mesh->GetMaterial();
        if (material && !material->GetPickMode()) continue;
        if (separate && mesh->type != MESH_TRIANGLES) mesh = mesh->Convert(MESH_TRIANGLES);
        if (!mesh) continue;
        // With `separate` each mesh gets one of its own. Otherwise all go into the first of the
        // list, which is shared over the whole hierarchy and has the type of the mesh that opened
        // it.
        if (separate || meshes.empty()) meshes.push_back(CreateMesh(mesh->type));
        mesh->AppendTo(separate ? meshes.back() : meshes.front(), model.matrix, space);
    }
}

}

// Picks

void Entity::SetPickMode(PickMode mode, bool recursive)
{
    if (std::exchange(pickmode, mode) != mode) UpdateBounds(BOUNDS_LOCAL | BOUNDS_GLOBAL);
    gltfextras["pickmode"] = static_cast<int>(mode);
    if (!recursive) return;
    for (const auto& kid : kids) kid->SetPickMode(mode, true);
}

bool Entity::Pick(const Vec3& p0, const Vec3& p1, PickInfo& pick, float radius, bool closest, bool recursive,
                  PickFilter filter, std::shared_ptr<Object> extra)
{
    // An entity that the filter turns down takes its kids with it, since the descent comes after
    // this.
    if (filter && !filter(GetSelf(), extra)) return false;
    return PickColliderAndKids(p0, p1, pick, radius, closest, recursive, filter, extra);
}

bool Entity::PickColliderAndKids(const Vec3& p0, const Vec3& p1, PickInfo& pick, float radius, bool closest,
                                 bool recursive, PickFilter filter, const std::shared_ptr<Object>& extra)
{
    Vec3 end = p1;
    bool hit = pickmode == PICK_COLLIDER && collider && PickCollider(p0, end, pick, radius);
    // Without `closest` any hit will do. With it the search goes on unless the distance is 0,
    // which cannot be beaten.
    const auto settled = [&] { return hit && (!closest || pick.distance == 0); };
    if (!recursive || settled()) return hit;

    Mesh::UpdateSharers();
    for (const auto& kid : std::vector(kids)) // the filter may change the list
    {
        if (hit) end = pick.position;
        // The loop runs over a copy, so a kid that has been moved to another parent since is
        // recognised here and skipped.
        if (kid->parent != this || kid->hidden || !kid->GetRecursiveBounds().IntersectsLine(p0, end, radius)) continue;
        hit |= kid->Pick(p0, end, pick, radius, closest, true, filter, extra);
        if (settled()) break;
    }
    return hit;
}

bool Entity::PickCollider(const Vec3& p0, const Vec3& p1, PickInfo& pick, float radius)
{
    if (!PickPlacedCollider(collider, matrix, p0, p1, radius, pick)) return false;
    pick.entity = GetSelf();
    return true;
}

// Contacts

std::vector<Collision> Entity::Collide(const Vec3& target, const Quat& orientation, int count)
{
    // The sweep covers one unit of time, so the whole way to the target serves as the motion and
    // the whole turn as the angular velocity.
    return Sweep(target - GetPosition(true), ToOmega(GetQuaternion(true).Inverse() * orientation), count);
}

std::vector<Collision> Entity::Collide(int count)
{
    // Without a motion of its own the entity may still be met by others, whose speeds go into the
    // sweep.
    return Sweep(Vec3(), Vec3(), count);
}

std::vector<Collision> Entity::Sweep(const Vec3& motion, const Vec3& turn, int count)
{
    const auto home = GetWorld();
    if (count <= 0 || !collider || !home) return {};

    const Aabb way = GetWay(GetRecursiveBounds(), GetPosition(true), motion, turn != Vec3());
    std::vector<Collision> contacts;
    for (const auto& other : FindOthers(*home, way, *this))
    {
        if (other.get() == this || !other->collider) continue;
        if (home->GetCollisionResponse(collisiontype, other->collisiontype) != COLLISION_COLLIDE) continue;
        for (Collision& contact : collider->Collide(other->collider, matrix, other->matrix, motion, other->velocity,
                                                    turn, other->omega, 1, count))
        {
            contact.entity = { GetSelf(), other };
            contacts.push_back(std::move(contact));
        }
    }
    // Each pair may give up to `count` contacts, so the sum can be larger. Sorting by time keeps
    // the earliest, and being stable it leaves equal times in the order they were found.
    std::ranges::stable_sort(contacts, {}, &Collision::timeOfImpact);
    if (std::ssize(contacts) > count) contacts.resize(count);
    return contacts;
}

std::vector<Collision> Entity::Collide(const std::shared_ptr<Entity>& other, int count)
{
    if (count <= 0 || !collider || !other || !other->collider) return {};
    // Neither the world nor the collision types are asked here, and nothing moves.
    std::vector<Collision> contacts = collider->Collide(other->collider, matrix, other->matrix, count);
    for (Collision& contact : contacts) contact.entity = { GetSelf(), other };
    return contacts;
}

// Colliders from geometry

void Entity::CollectMeshes(std::vector<std::shared_ptr<Mesh>>& meshes, const std::shared_ptr<Entity>& relative,
                           bool separate, bool recursive)
{
    const auto model = AsShapedModel(*this);
    // A hidden entity adds no meshes, but its kids are still visited. Without `relative` the
    // meshes come out in world space.
    if (model && !hidden) CollectModelMeshes(*model, meshes, relative ? relative->matrix : Mat4(), separate);
    if (!recursive) return;
    for (const auto& kid : kids) kid->CollectMeshes(meshes, relative, separate, true);
}

bool Entity::BuildCollider(bool recursive, bool optimize)
{
    std::vector<Collider::Polygon> polygons;
    CollectPolygons(*this, polygons, *this, recursive);
    SetCollider(CreateMeshCollider(polygons, optimize));
    return collider != nullptr;
}

bool Entity::BuildConvexCollider(bool recursive, float tolerance)
{
    std::vector<std::shared_ptr<Mesh>> meshes;
    // Kept separate so that each mesh gets its own hull. One hull around all would fill the gaps
    // between them.
    CollectMeshes(meshes, GetSelf(), true, recursive);
    std::vector<std::shared_ptr<Collider>> hulls;
    for (const auto& mesh : meshes)
        if (auto hull = CreateConvexHullCollider(mesh, tolerance)) hulls.push_back(std::move(hull));
    // Without a hull the old collider is removed. A single hull is used as it is, and only several
    // need a compound.
    SetCollider(hulls.empty() ? nullptr : hulls.size() == 1 ? hulls.front() : CreateCompoundCollider(hulls));
    return collider != nullptr;
}

}
