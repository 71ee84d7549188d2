/*
 * Keeps a model's meshes in levels of detail and has the render side follow through posted calls.
 * `AddMesh`, `AddLod` with a source and `CopyModelData` all add meshes through `AppendMesh`, which
 * ties mesh and model together. Level 0 is the one that bounds, relief and picking read, so it
 * must exist at all times. Copies and instances share one path, `Duplicate`, and differ in whether
 * meshes are copied or shared.
 */
#include "Models/Model.h"

#include "Entities/PickInfo.h"
#include "Graphics/Materials/Material.h"
#include "Math/Math.h"
#include "Math/Transform.h"
#include "Models/Animation/Skeleton.h"
#include "Models/ModelBase.h"
#include "Models/RequireIndex.h"
#include "Physics/Collider.h"
#include "Rendering/OpenGL/Nodes/RenderModel.h"
#include "Rendering/OpenGL/RenderMesh.h"

#include <algorithm>
#include <unordered_set>

namespace Corvane
{

using Render::RenderModel;

namespace
{

constexpr int LAST_LEVEL = 1023; // that a new mesh may ask for: a wild number must not fill the memory with levels

int RefuseLod(const char* line)
{
    Print(line);
    return -1;
}

}

std::shared_ptr<Model> CreateModel(std::shared_ptr<World> world)
{
    auto model = std::make_shared<Model>();
    model->AddToWorld(world);
    return model;
}

// The render node has to exist before anything is posted to it. The last call creates level 0,
// which `GetRelief`, `UpdateBounds` and `PickMeshes` index without a check.
Model::Model()
{
    castshadows = true;
    pickmode = PICK_MESH;
    navobstacle = true;
    renderablecount = 1;
    rendernode = std::make_shared<RenderModel>();
    Post(rendernode, &Render::RenderNode::SetRenderableCount, renderablecount);
    Post(rendernode, &Render::RenderNode::SetShadows, castshadows);
    AddLod();
}

// The cast needs no check as long as the constructor makes the node a `RenderModel`.
std::shared_ptr<RenderModel> Model::GetRenderModel() const
{
    return std::static_pointer_cast<RenderModel>(rendernode);
}

std::vector<std::shared_ptr<Model>> Model::GetModelKids() const
{
    std::vector<std::shared_ptr<Model>> models;
    for (const auto& kid : kids)
        if (auto model = std::dynamic_pointer_cast<Model>(kid)) models.push_back(std::move(model));
    return models;
}

// A mesh used in several levels is listed once, where it first appears. The pointers do not own:
// they hold only while something else keeps the meshes.
std::vector<Mesh*> Model::GetAllMeshes() const
{
    std::vector<Mesh*> meshes;
    std::unordered_set<Mesh*> seen;
    for (const auto& lod : lods)
        for (const auto& mesh : lod->meshes)
            if (seen.insert(mesh.get()).second) meshes.push_back(mesh.get());
    return meshes;
}

int Model::AddLod()
{
    const int index = static_cast<int>(lods.size());
    // Each level halves the distance of the one before: 512, 256, 128, 64.
    lods.emplace_back(std::make_shared<Lod>())->distance = std::ldexp(512.0f, -index);
    return index;
}

// Adds the source's level 0 as the next level here, and does the same for the kids, matched by
// their place in the list. The meshes are shared with the source, not copied. Gives the new
// level's number, or -1 on refusal.
int Model::AddLod(const std::shared_ptr<Model>& source)
{
    if (lods.size() >= MAX_LODS) return RefuseLod("Error: Models may have up to 4 Lods");
    if (!source || source->lods.empty()) return RefuseLod("Error: Lod model contains no LODs.");
    if (kids.size() != source->kids.size()) return RefuseLod("Error: Lod model hierarchy does not match base level.");
    for (size_t i = 0; i < kids.size(); i++)
    {
        const auto own = std::dynamic_pointer_cast<Model>(kids[i]);
        const auto other = std::dynamic_pointer_cast<Model>(source->kids[i]);
        // Kids go first, so a refusal further down comes before this model gets a level of its
        // own.
        if (own && other && own->AddLod(other) < 0) return -1;
    }
    const int index = AddLod();
    for (const auto& mesh : source->lods[0]->meshes) AppendMesh(mesh, index);
    return index;
}

// Needs a mesh and a level of 0 or more; the callers check. Missing levels are filled in: a mesh
// for level 2 of a new model creates levels 1 and 2.
void Model::AppendMesh(std::shared_ptr<Mesh> mesh, int lod)
{
    while (std::ssize(lods) <= lod) AddLod();
    // Levels from `MAX_LODS` on exist in this list but are not sent for drawing. The mesh is used
    // here and below, so it may be moved into the list only at the end.
    if (lod < MAX_LODS) Post(GetRenderModel(), &RenderModel::AddMesh, mesh->rendermesh, lod);
    mesh->users.Insert(GetSelf());
    mesh->lent |= borrowing;
    QueueShadowUpdate();
    lods[lod]->meshes.push_back(std::move(mesh));
}

void Model::AddMesh(std::shared_ptr<Mesh> mesh, int lod)
{
    // Without a mesh or with a level out of range nothing happens, while the form that creates a
    // mesh allows levels up to `LAST_LEVEL`.
    if (mesh && lod >= 0 && lod < MAX_LODS) AppendMesh(std::move(mesh), lod);
}

std::shared_ptr<Mesh> Model::AddMesh(int type, int lod)
{
    const auto mesh = lod >= 0 && lod <= LAST_LEVEL ? CreateMesh(type) : nullptr;
    if (mesh) AppendMesh(mesh, lod);
    return mesh;
}

// A level that does not exist counts as empty. `GetMesh`, `FindMesh` and `ClearLod` lean on this
// as their check of the level.
int Model::CountMeshes(int lod) const
{
    return lod >= 0 && lod < std::ssize(lods) ? static_cast<int>(lods[lod]->meshes.size()) : 0;
}

std::shared_ptr<Mesh> Model::GetMesh(int index, int lod) const
{
    RequireIndex(index, CountMeshes(lod));
    return lods[lod]->meshes[index];
}

// Compares the first material slot and gives the first match. A null material finds meshes without
// one.
std::shared_ptr<Mesh> Model::FindMesh(const std::shared_ptr<Material>& material, int lod, int type, bool skinned) const
{
    if (CountMeshes(lod) == 0) return nullptr;
    for (const auto& mesh : lods[lod]->meshes)
        if (mesh->materials[0] == material && mesh->type == type && mesh->GetSkinned() == skinned) return mesh;
    return nullptr;
}

void Model::Clear()
{
    // Meshes can outlive the model elsewhere, so they must forget it before the levels go.
    for (const auto& lod : lods)
        for (const auto& mesh : lod->meshes) mesh->users.Erase(this);
    QueueShadowUpdate();
    lods.clear();
    Post(GetRenderModel(), &RenderModel::ClearMeshes);
    // Restores the level 0 that other methods index unchecked.
    AddLod();
}

void Model::ClearLod(int lod)
{
    if (CountMeshes(lod) == 0) return;
    QueueShadowUpdate();
    // The level itself stays, so those after it keep their numbers.
    lods[lod]->meshes.clear();
    if (lod < MAX_LODS) Post(GetRenderModel(), &RenderModel::ClearLod, lod);
}

void Model::SetLodDistance(float x, float y, float z)
{
    if (loddistance != Vec3(x, y, z))
    {
        loddistance = Vec3(x, y, z);
        Post(GetRenderModel(), &RenderModel::SetLodDistance, loddistance);
        QueueShadowUpdate();
    }
    // Outside the condition, since kids may have other distances even when this model's did not
    // change.
    for (const auto& kid : GetModelKids()) kid->SetLodDistance(x, y, z);
}

// `NONE` removes the collider. Without a base, with another kind, or when the base gives no shape,
// the present one stays.
void Model::SetCollider(ModelCollider kind)
{
    if (kind == ModelCollider::NONE) return SetCollider();
    if (!base || (kind != ModelCollider::MESH && kind != ModelCollider::CONVEX)) return;
    if (auto shape = base->GetCollider(kind == ModelCollider::CONVEX)) SetCollider(std::move(shape));
}

void Model::SetMaterial(std::shared_ptr<Material> material, bool recursive)
{
    for (Mesh* mesh : GetMeshesToChange()) mesh->SetMaterial(material);
    Entity::SetMaterial(std::move(material), recursive);
}

// Null has two meanings: there is no mesh or material, or the meshes disagree.
std::shared_ptr<Material> Model::GetMaterial() const
{
    std::shared_ptr<Mesh> first;
    for (const auto& lod : lods)
    {
        for (const auto& mesh : lod->meshes)
        {
            if (!first) first = mesh;
            if (mesh->GetMaterial() != first->GetMaterial()) return nullptr;
        }
    }
    return first ? first->GetMaterial() : nullptr;
}

// The farthest that displacement can push a vertex of level 0, kept until `relief` is emptied.
// Each mesh counts its strongest material: with reliefs 0.1 and 0.2, a displacement of 1 and a
// `uvscale` of 3, the result is 0.6.
float Model::GetRelief()
{
    if (relief) return *relief;
    float farthest = 0;
    for (const auto& mesh : lods[0]->meshes)
    {
        float reach = 0;
        for (const auto& material : mesh->materials)
            if (material) reach = std::max(reach, material->GetRelief());
        if (reach == 0) continue;
        for (const Vertex& vertex : mesh->vertices)
            farthest = std::max(farthest, reach * std::abs(vertex.displacement * vertex.uvscale));
    }
    // An infinite result would spoil the bounds it widens, so it counts as none.
    relief = std::isfinite(farthest) ? farthest : 0;
    return *relief;
}

void Model::UpdateBounds(int flags)
{
    if (flags & BOUNDS_LOCAL) DrawnShapeChanged();
    const auto& meshes = lods[0]->meshes;
    if (flags & BOUNDS_LOCAL && !meshes.empty())
    {
        // Starting from a mesh's own bounds keeps the model's origin out when no mesh reaches it.
        localbounds = meshes[0]->bounds;
        for (const auto& mesh : meshes) localbounds.Merge(mesh->bounds);
        if (collider) localbounds.Merge(collider->GetBounds());
        QueueBounds(BOUNDS_LOCAL);
        // Cleared so that `Entity` does not work out the local bounds again. Without meshes the
        // flag stays and `Entity` handles them.
        flags &= ~BOUNDS_LOCAL;
    }
    Entity::UpdateBounds(flags);
    if (!(flags & BOUNDS_RECURSIVE)) return;
    const float reach = GetRelief();
    if (!skeleton && reach == 0) return;
    // With a skeleton the pose decides the extent, so its bounds are brought into the world in
    // place of the resting ones.
    const Aabb drawn = skeleton ? TransformAabb(GetPoseBounds(), matrix, Mat4(), true) : bounds;
    recursivebounds.Merge(Aabb(drawn.min - reach, drawn.max + reach));
}

bool Model::PickMeshes(const Vec3& p0, const Vec3& p1, PickInfo& pick, float radius, bool closest)
{
    // A ray is quicker in the model's space, unless that is flat. A sphere stays one, whatever the scale, only in the
    // world's.
    const Mat4 inverse = matrix.Inverse();
    radius = std::max(radius, 0.0f);
    // A flat matrix has no usable inverse, which shows as points that are not finite.
    const bool inworld = radius > 0 || !IsFinite(inverse * p0) || !IsFinite(inverse * p1);
    // `placement` leads from the mesh to the space of the search, `space` from there to the world.
    // One of them is always the identity.
    const Mat4 space = inworld ? Mat4() : matrix, placement = inworld ? matrix : Mat4();
    const Vec3 start = inworld ? p0 : inverse * p0;
    Vec3 end = inworld ? p1 : inverse * p1;

    bool hit = false;
    for (const auto& mesh : lods[0]->meshes)
    {
        if (mesh->materials[0] && !mesh->materials[0]->GetPickMode()) continue;
        if (!TransformAabb(mesh->bounds, placement, Mat4(), true).IntersectsLine(start, end, radius)) continue;
        if (!mesh->Pick(start, end, pick, radius, closest, placement)) continue;
        hit = true;
        // The line now ends at the hit, so a later mesh can only win by being nearer.
        end = pick.position;
        if (!closest) break;
    }
    if (!hit) return false;

    pick.success = true;
    pick.entity = GetSelf();
    pick.matrix = matrix;
    pick.position = space * pick.position;
    // A fraction of the line, not a length: a hit at 4 on a line of 10 gives 0.4. The position
    // must be in world space by now, and equal end points would divide by zero.
    pick.distance = p0 == p1 ? 0 : p0.DistanceToPoint(pick.position) / p0.DistanceToPoint(p1);
    pick.normal = TransformSurfaceNormal(pick.normal, space);
    pick.face.reset();
    pick.layer = -1;
    pick.cell = iVec2(-1, -1);
    return true;
}

// A filter that refuses the model ends the search for its kids too. If the meshes are not hit, or
// not asked, collider and kids decide the result.
bool Model::Pick(const Vec3& p0, const Vec3& p1, PickInfo& pick, float radius, bool closest, bool recursive,
                 PickFilter filter, std::shared_ptr<Object> extra)
{
    if (filter && !filter(GetSelf(), extra)) return false;
    if (pickmode != PICK_MESH || !PickMeshes(p0, p1, pick, radius, closest))
        return PickColliderAndKids(p0, p1, pick, radius, closest, recursive, filter, extra);
    // Looks for something nearer, up to the hit. The end is passed as a copy because `pick` may
    // change during the call; the result is not needed, since there is a hit already.
    if (closest) PickColliderAndKids(p0, Vec3(pick.position), pick, radius, closest, recursive, filter, extra);
    return true;
}

std::shared_ptr<Entity> Model::Duplicate(const std::shared_ptr<World>& target, CopyMode mode, bool recursive,
                                         bool start)
{
    const auto copy = CreateModel(target);
    copy->limbindex = limbindex;
    copy->mergedlimbs = mergedlimbs;
    CopyModelData(copy, mode == COPY_DEEP);
    CopyProperties(copy);
    if (skeleton) copy->posebounds = GetPoseBounds();
    copy->QueueShadowUpdate();
    return FinishCopy(copy, mode, recursive, start);
}

// Both kinds take at most `MAX_LODS` levels. A deep copy gets new meshes, an instance the same
// ones along with the base.
void Model::CopyModelData(const std::shared_ptr<Model>& target, bool deep)
{
    if (!deep)
    {
        TakeOwnMeshes(); // what changes them later is to show in the instance too
        target->base = base;
    }
    for (int lod = 0; lod < std::min<int>(MAX_LODS, std::ssize(lods)); lod++)
        for (const auto& mesh : lods[lod]->meshes) target->AppendMesh(deep ? mesh->Copy() : mesh, lod);
    target->SetLodDistance(loddistance.x, loddistance.y, loddistance.z);
    if (!skeleton) return;
    // Copied even for an instance, so that each can be posed on its own.
    target->SetSkeleton(skeleton->Copy(target->GetWorld()));
    target->skeleton->UpdateBoneData();
}

std::shared_ptr<Entity> Model::Copy(std::shared_ptr<World> target, bool recursive, bool start)
{
    return Duplicate(target, COPY_DEEP, recursive, start);
}

std::shared_ptr<Entity> Model::Instantiate(std::shared_ptr<World> target, bool recursive, bool start)
{
    return Duplicate(target, COPY_INSTANCE, recursive, start);
}

// Instantiates this entity without its kids; those are converted separately and only if
// `recursive` is set.
std::shared_ptr<Entity> Model::ConvertToModel(std::shared_ptr<World> target, bool recursive)
{
    const auto result = Instantiate(target, false, true);
    if (recursive) ConvertKidsToModels(result);
    return result;
}

}
