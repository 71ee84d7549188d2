/*
 * Holds the mesh variations that are planted on a terrain and keeps two mirrors of them up to
 * date, one for rendering and one for physics, both fed by posted calls. A setter that alters the
 * looks posts them at once through SendVariations, while `changes` notes what physics and shadows
 * have yet to learn. Update, which does nothing before Attach, compares the terrain with what it
 * last saw, sends what the flags ask for and clears them. ReleaseMirrors gives both mirrors up and
 * lets go of the terrain.
 */
#include "Terrain/MeshLayer.h"

#include "Files/System.h"
#include "Graphics/Pixmap.h"
#include "Math/Math.h"
#include "Math/Transform.h"
#include "Models/Model.h"
#include "Models/ModelBase.h"
#include "Physics/Collider.h"
#include "Physics/Simulation/PhysicsMeshLayer.h"
#include "Physics/Simulation/PhysicsShape.h"
#include "Physics/Simulation/PhysicsThreadManager.h"
#include "Physics/Simulation/ShapeGeometry.h"
#include "Rendering/OpenGL/Nodes/RenderMeshLayer.h"
#include "Terrain/Terrain.h"
#include "Terrain/TerrainGrid.h"
#include "World/World.h"

#include <algorithm>

namespace Corvane
{

using Physics::PhysicsMeshLayer;
using Render::RenderMeshLayer;

namespace
{

/// Gives the variation the meshes of the model and of all below it, merged into as few as can be.
void Bake(Model& model, MeshSubLayer& variation)
{
    const auto merged = CreateModel(nullptr);
    if (model.parent) merged->SetMatrix(model.parent->matrix); // the model's own transform counts, and no other
    model.RecurseKids(merged);

    // A model without a base gets an empty path. Levels of detail beyond MAX_LODS are dropped.
    variation.path = model.base ? model.base->path : WString();
    variation.lods.clear();
    for (const auto& lod : std::span(merged->lods).first(std::min<size_t>(merged->lods.size(), Model::MAX_LODS)))
    {
        for (const auto& mesh : lod->meshes) mesh->SetSkinned(false);
        variation.lods.push_back(lod->meshes);
    }
}

/// Of the farthest point of the sphere around a box from the origin.
float GetExtent(const Aabb& box, const Mat4& matrix = {})
{
    // A centre at (3, 4, 0) with radius 2 gives 5 + 2 = 7; a matrix that only doubles the size
    // gives 10 + 4 = 14. The largest of the three scales is used, so uneven scaling cannot make
    // the result too small.
    const Vec3 scale = matrix.GetScale();
    return (matrix * box.center).Length() + box.radius * std::max({ scale.x, scale.y, scale.z });
}

Render::SubLayer DescribeLooks(const MeshSubLayer& variation)
{
    Render::SubLayer looks{ variation.alignment, variation.shadows, variation.loddistance, variation.viewdistance, {} };
    for (const auto& meshes : variation.lods)
        std::ranges::transform(meshes, std::back_inserter(looks.lods.emplace_back()), &Mesh::rendermesh);
    return looks;
}

// A variation without a collider still gets an entry, with no shape, so that positions in both
// lists agree.
Physics::PhysicsMeshSubLayer DescribeSolid(const MeshSubLayer& variation)
{
    return { variation.collider ? variation.collider->physicsshape : nullptr, variation.collidermatrix,
             variation.collisiontype, variation.alignment };
}

/// But for rounding, which turning leaves.
bool HasSameScale(const Mat4& a, const Mat4& b)
{
    const Vec3 before = Physics::Pose(a).scale, after = Physics::Pose(b).scale;
    // The tolerance grows with the scale: at (1, 1, 1) a distance of about 0.000017 passes.
    // Without it, Update could rebuild all bodies over rounding alone when the terrain turns.
    return before.DistanceToPoint(after) <= 1e-5f * before.Length();
}

// Physics gets a map of its own, so later edits here do not reach it halfway through its work.
std::shared_ptr<const Pixmap> CopyMap(const std::shared_ptr<Pixmap>& map)
{
    return map ? std::static_pointer_cast<Pixmap>(map->Copy()) : nullptr;
}

}

MeshLayer::MeshLayer() : render(std::make_shared<RenderMeshLayer>()) {}

MeshLayer::~MeshLayer()
{
    ReleaseMirrors();
}

bool MeshLayer::Attach(const std::shared_ptr<Terrain>& owner, float spacing)
{
    terrain = owner;
    world = owner->world;
    SetSpacing(spacing);
    if (grid.spacing == 0) return false;

    if (const auto home = world.lock())
    {
        physics = std::make_shared<PhysicsMeshLayer>();
        physics->world = home->physicsworld;
        physics->entity = owner;
    }
    // Makes the first Update send the ground and build the bodies.
    changes |= CHANGED_TERRAIN;
    Seed(static_cast<int>(Millisecs()));
    SetSeed(static_cast<int>(Random(0, 999)));
    return true;
}

void MeshLayer::ReleaseMirrors()
{
    // The world is needed to reach the physics manager, so it is let go only at the end. The
    // physics mirror goes along with the posted call, which destroys its body, and the area of the
    // old shadows is refreshed.
    if (const auto home = world.lock())
    {
        if (physics) home->physicsmanager->Post(std::move(physics), &PhysicsMeshLayer::DestroyBody);
        if (shadowbounds) home->RefreshShadows(*shadowbounds);
    }
    if (render) RenderMeshLayer::GetManager().Post(std::move(render), &RenderMeshLayer::ClearSubLayers);
    physics = nullptr;
    terrain.reset();
    world.reset();
}

std::shared_ptr<World> MeshLayer::GetWorld() const
{
    return terrain.expired() ? nullptr : world.lock();
}

void MeshLayer::CheckIndex(int index) const
{
    if (index < 0 || index >= CountVariations()) RuntimeError(u"Error: Index out of range");
}

int MeshLayer::AddVariation(std::shared_ptr<Model> model)
{
    if (!model)
    {
        Print(u"Error: Model passed to MeshLayer::AddVariation must not be NULL");
        return -1;
    }
    MeshSubLayer& variation = variations.emplace_back();
    Bake(*model, variation);
    variation.loddistance = model->GetLodDistance();
    variation.pickmode = model->GetPickMode();
    variation.collider = model->GetCollider();
    variation.collidermatrix = model->GetMatrix(false);

    const int index = CountVariations() - 1;
    SetWeight(index, 1.0f / CountVariations());
    UpdateBounds();
    return index;
}

// Replaces the path and the meshes only: weight, distances and collider stay as they were.
void MeshLayer::SetModel(int index, std::shared_ptr<Model> model)
{
    if (!model) return Print(u"Error: Model passed to MeshLayer::SetModel must not be NULL");
    CheckIndex(index);
    Bake(*model, variations[index]);
    UpdateBounds();
}

void MeshLayer::RemoveVariation(int index)
{
    CheckIndex(index);
    // The variations behind it move down by one, so indices that callers hold no longer fit.
    variations.erase(variations.begin() + index);
    UpdateVariationMap();
    UpdateBounds();
}

void MeshLayer::SetWeight(int index, float weight, bool normalize)
{
    CheckIndex(index);
    weight = std::clamp(weight, 0.0f, 1.0f);
    if (!Differs(weight, variations[index].weight)) return;

    if (normalize)
    {
        // Set to 0 first, so that `others` is the sum of the rest.
        variations[index].weight = 0;
        float others = 0;
        for (const MeshSubLayer& variation : variations) others += variation.weight;
        // From 0.5, 0.3 and 0.2, a first weight of 0.6 leaves 0.4 to share: the others become 0.3
        // / 0.5 * 0.4 = 0.24 and 0.16. If the others are all 0, they get equal parts.
        for (MeshSubLayer& variation : variations)
            variation.weight = (others > 0 ? variation.weight / others : 1.0f / (CountVariations() - 1)) * (1 - weight);
    }
    // Has to follow the loop, which writes this variation too and, when it is the only one,
    // divides by zero for it.
    variations[index].weight = weight;
    UpdateVariationMap();
}

void MeshLayer::NormalizeWeights()
{
    float sum = 0;
    for (const MeshSubLayer& variation : variations) sum += variation.weight;
    // Weights of 0.5, 0.5 and 1 give 0.25, 0.25 and 0.5; if all are 0, the shares are equal.
    // `weight` itself is left alone.
    for (MeshSubLayer& variation : variations)
        variation.normalizedweight = sum > 0 ? variation.weight / sum : 1.0f / CountVariations();
}

void MeshLayer::SetAlignment(int index, MeshLayerAlignment alignment)
{
    CheckIndex(index);
    if (std::exchange(variations[index].alignment, alignment) == alignment) return;
    // Alignment matters to both mirrors: rendering hears of it now, physics at the next Update.
    SendVariations();
    changes |= CHANGED_VARIATIONS;
}

void MeshLayer::SetShadows(int index, bool shadows)
{
    CheckIndex(index);
    // The flag that SendVariations sets is enough for Update to refresh the shadows, and it does
    // not rebuild the bodies.
    if (std::exchange(variations[index].shadows, shadows) != shadows) SendVariations();
}

void MeshLayer::SetViewDistance(float distance, int index)
{
    CheckIndex(index);
    if (!Differs(distance, variations[index].viewdistance)) return;
    variations[index].viewdistance = distance;
    SendVariations();
}

void MeshLayer::SetLodDistance(int index, float x, float y, float z)
{
    CheckIndex(index);
    if (!Differs(Vec3(x, y, z), variations[index].loddistance)) return;
    variations[index].loddistance = Vec3(x, y, z);
    SendVariations();
}

void MeshLayer::SetCollider(int index, std::shared_ptr<Collider> collider)
{
    CheckIndex(index);
    if (collider == variations[index].collider) return;
    variations[index].collider = std::move(collider);
    // The old matrix was taken from the model for its own collider and does not apply to this one.
    variations[index].collidermatrix = Mat4();
    UpdateBounds();
}

void MeshLayer::RefreshCollider(const Collider& collider)
{
    const auto has = [&](const MeshSubLayer& variation) { return variation.collider.get() == &collider; };
    if (std::ranges::any_of(variations, has)) UpdateBounds();
}

void MeshLayer::SetCollisionType(int index, int type)
{
    CheckIndex(index);
    if (std::exchange(variations[index].collisiontype, type) != type) changes |= CHANGED_VARIATIONS;
}

void MeshLayer::SetPickMode(int index, PickMode mode)
{
    CheckIndex(index);
    variations[index].pickmode = mode;
}

PickMode MeshLayer::GetPickMode(int index) const
{
    // An index out of range gives PICK_NONE instead of an error.
    return index >= 0 && index < CountVariations() ? variations[index].pickmode : PICK_NONE;
}

void MeshLayer::SetNavObstacle(int index, bool obstacle)
{
    CheckIndex(index);
    variations[index].navobstacle = obstacle;
}

bool MeshLayer::GetNavObstacle(int index) const
{
    CheckIndex(index);
    return variations[index].navobstacle;
}

bool MeshLayer::GetNavObstacle() const
{
    return std::ranges::any_of(variations, &MeshSubLayer::navobstacle);
}

void MeshLayer::SetRenderLayers(uint32_t layers)
{
    Post(render, &RenderMeshLayer::SetRenderLayers, layers);
    changes |= CHANGED_LOOKS;
}

void MeshLayer::UpdateBounds()
{
    // Stays empty until the first mesh, because merging with a default box could stretch the
    // result.
    std::optional<Aabb> box;
    extent = 0;
    for (const MeshSubLayer& variation : variations)
    {
        // Only the first level of detail counts, so each variation must have one.
        for (const auto& mesh : variation.lods[0]) box = box ? box->Merged(mesh->bounds) : mesh->bounds;
        if (variation.collider)
            extent = std::max(extent, GetExtent(variation.collider->bounds, variation.collidermatrix));
    }
    bounds = box.value_or(Aabb());
    // `extent` covers meshes and colliders, measured from the origin, while `bounds` holds the
    // meshes alone.
    extent = std::max(extent, GetExtent(bounds));
    Post(render, &RenderMeshLayer::SetBounds, bounds);
    SendVariations();
    changes |= CHANGED_VARIATIONS;
    InvalidateTerrainBounds();
}

void MeshLayer::InvalidateTerrainBounds() const
{
    const auto owner = terrain.lock();
    if (!owner) return;
    owner->InvalidateRecursiveBounds();
    owner->UpdateOctree();
}

void MeshLayer::SendVariations()
{
    std::vector<Render::SubLayer> looks;
    std::ranges::transform(variations, std::back_inserter(looks), DescribeLooks);
    Post(render, &RenderMeshLayer::SetSubLayers, std::move(looks));
    changes |= CHANGED_LOOKS;
}

void MeshLayer::InvalidateGround(const TerrainRegion& points)
{
    constexpr int SPREAD = 2; // a point shapes the cells around it, and instances lean by their neighbours
    const Vec2 step(grid.scale.x, grid.scale.z), margin(grid.GetLargestOffset());
    // With a step of 1, an origin of 0 and a largest offset of 0.5, points 10 to 12 disturb the
    // range from 7.5 to 14.5.
    Disturb(grid.GetOrigin() + Vec2(points.x0 - SPREAD, points.y0 - SPREAD) * step - margin,
            grid.GetOrigin() + Vec2(points.x1 + SPREAD, points.y1 + SPREAD) * step + margin);
    // Enough to keep Update from returning early, yet no cause for a rebuild: physics is only told
    // where the ground changed.
    changes |= CHANGED_LOOKS;
}

void MeshLayer::Disturb(const Vec2& low, const Vec2& high)
{
    // The limits keep the cast within an int. The order of the arguments matters: with 1e9 first,
    // a NaN becomes 1e9 instead of reaching the cast.
    const auto whole = [](float place) { return static_cast<int>(std::max(-1e9f, std::min(1e9f, place))); };
    // The cast cuts toward zero, so 7.5 to 14.5 becomes 7 to 14; one more on each side gives 6 to
    // 15, which covers the whole range.
    disturbed.Add({ whole(low.x) - 1, whole(low.y) - 1, whole(high.x) + 1, whole(high.y) + 1 });
}

void MeshLayer::Update()
{
    const auto owner = terrain.lock();
    const auto home = world.lock();
    if (!owner || !home) return;

    // Comes before the early return below, since friction and the like have no flag in `changes`.
    UpdateSurface(*home, *owner);
    const bool hidden = owner->GetHidden(true);
    if (Differs(terrainmatrix, owner->matrix)) changes |= CHANGED_PLACE;
    // A move or a turn sets only CHANGED_PLACE. A new scale, or hiding and showing, sets
    // CHANGED_TERRAIN, which has the bodies rebuilt.
    if (hidden != terrainhidden || !HasSameScale(terrainmatrix, owner->matrix)) changes |= CHANGED_TERRAIN;
    if (changes == 0) return;
    // Stored before the two calls below, which read these fields and not the owner's.
    terrainmatrix = owner->matrix;
    terrainhidden = hidden;
    UpdatePhysics(*home, *owner);
    UpdateShadows(*home, *owner);
    changes = 0;
    disturbed = {};
}

/// What is planted grips and bounces as the ground does.
void MeshLayer::UpdateSurface(World& home, const Terrain& owner)
{
    const Vec2 friction = owner.GetFriction();
    const Vec4 now(friction.x, friction.y, owner.GetElasticity(), owner.GetSoftness());
    if (!Differs(now, surface)) return;
    surface = now;
    Core::ThreadManager& manager = *home.physicsmanager;
    manager.Post(physics, &PhysicsMeshLayer::SetFriction, now.x, now.y);
    manager.Post(physics, &PhysicsMeshLayer::SetElasticity, now.z);
    manager.Post(physics, &PhysicsMeshLayer::SetSoftness, now.w);
}

void MeshLayer::UpdatePhysics(World& home, Terrain& owner)
{
    Core::ThreadManager& manager = *home.physicsmanager;
    if (changes & (CHANGED_GRID | CHANGED_TERRAIN | CHANGED_PLACE))
    {
        const auto& ground = owner.GetHeightField();
        manager.Post(physics, &PhysicsMeshLayer::SetGround, GetGrid(owner),
                     ground ? ground->physicsshape->heightfield : nullptr, terrainmatrix);
        manager.Post(physics, &PhysicsMeshLayer::SetHidden, terrainhidden);
    }
    if (changes & CHANGED_VARIATIONS)
    {
        std::vector<Physics::PhysicsMeshSubLayer> solids;
        std::ranges::transform(variations, std::back_inserter(solids), DescribeSolid);
        manager.Post(physics, &PhysicsMeshLayer::SetSubLayers, std::move(solids), CopyMap(variationmap));
    }
    if (changes & (CHANGED_VISIBILITY | CHANGED_CELLS))
        manager.Post(physics, &PhysicsMeshLayer::SetMask, CopyMap(visibilitymap));

    // Posted after the new ground, variations and mask that it builds from. Changed cells, looks
    // or place alone need no rebuild; after a full one the disturbed areas need no word of their
    // own.
    if (changes & ~(CHANGED_CELLS | CHANGED_LOOKS | CHANGED_PLACE))
        return manager.Post(physics, &PhysicsMeshLayer::Rebuild);
    for (const TerrainRegion& area : disturbed) // bodies elsewhere sleep on
    {
        // An area has no heights, so the box takes the full height range both up and down, and
        // GetReach widens it further.
        const Vec3 reach = Vec3(0, TerrainGrid::HIGHEST * grid.scale.y, 0) + GetReach();
        const Aabb box(Vec3(area.x0, 0, area.y0) - reach, Vec3(area.x1, 0, area.y1) + reach);
        manager.Post(physics, &PhysicsMeshLayer::ShapeChanged, TransformAabb(box, GetFrame(), Mat4(), true));
    }
}

void MeshLayer::UpdateShadows(World& home, Terrain& owner)
{
    // The old bounds are refreshed as well as the new ones; otherwise a shadow could stay where
    // the terrain was before it moved.
    if (shadowbounds) home.RefreshShadows(*shadowbounds);
    shadowbounds.reset();
    if (terrainhidden || std::ranges::none_of(variations, &MeshSubLayer::shadows)) return;
    shadowbounds = owner.GetRecursiveBounds();
    home.RefreshShadows(*shadowbounds);
}

}
