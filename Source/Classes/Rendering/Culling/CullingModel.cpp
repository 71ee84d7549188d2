/*
 * Turns a model into list entries for one view at a time. `Collect` checks range, layers and
 * soundness; `CollectSurfaces` then picks one level of detail and adds its surfaces, sorted by
 * depth if transparent. In a shadow view, a still model also adds its shape number to the list's
 * sum, which the light compares with its cache. Changes to the surfaces invalidate the octree
 * cell, where `Register` files the model's batches.
 */
#include "Rendering/Culling/CullingModel.h"

#include "Rendering/Culling/CameraVisibilityList.h"
#include "Rendering/Culling/CullingLight.h"
#include "Rendering/Culling/CullingMaterial.h"
#include "Rendering/Culling/CullingOctreeNode.h"
#include "Rendering/Culling/CullingSurface.h"
#include "Rendering/Culling/View.h"

#include <algorithm>

namespace Corvane::Culling
{

void CullingModel::AddSurface(const std::shared_ptr<CullingSurface>& surface, int lod)
{
    if (!surface || lod < 0) return;
    // Adding to level 2 of a model with one level leaves level 1 empty until it gets surfaces. The
    // vector never shrinks below one level, which `ChooseLod` and `Register` rely on.
    if (lod >= std::ssize(lods)) lods.resize(lod + 1);
    lods[lod].push_back(surface);
    InvalidateCell();
}

void CullingModel::ClearLod(int lod)
{
    // The level is emptied but not removed, so the later ones keep their indices.
    if (lod >= 0 && lod < std::ssize(lods)) lods[lod].clear();
    InvalidateCell();
}

void CullingModel::ClearSurfaces()
{
    lods.assign(1, {});
    InvalidateCell();
}

void CullingModel::Collect(View& view, bool testfrustum)
{
    if (view.IsTooFar(*this)) return;
    if ((renderLayers & view.camera.renderLayers) && idHandle && IsSound()) CollectSurfaces(view);
    CollectChildren(view, testfrustum);
    CollectCollider(view);
}

void CullingModel::CollectSurfaces(View& view) const
{
    CameraVisibilityList& list = view.list;
    const Level& level = lods[ChooseLod(view)];
    const bool still = view.light && IsStill(level);
    if (still)
    {
        // The number must be added before the early return: even when the cache spares the
        // drawing, the light needs the sum to find out whether the cache still holds the right
        // casters.
        list.staticCasters += GetShapeNumber(level, view.camera.renderLayers);
        if (view.light->request.cached) return;
    }
    if (!view.light) view.MarkShown(bounds[RECURSIVE_BOUNDS]); // the pose or a relief may reach farther than its own
    list.idHandles.push_back(idHandle);
    if (skeletonId != -1) list.visibleSkeletons.push_back(static_cast<uint16_t>(skeletonId));

    const int pass = still ? CameraVisibilityList::STATIC_PASS : 0;
    for (const auto& surface : level)
    {
        if (!(surface->renderLayers & view.camera.renderLayers)) continue;
        if (view.light && surface->IsRestless()) list.restless = true;
        // This comes before the test for shadows, so that a material that casts none now can still
        // tell the lamp when that changes.
        if (view.light) surface->AddLamp(*view.light);
        const CullingMaterial* material = surface->materials[0].get();
        const bool transparent = material && material->transparent;
        // A surface without a material is opaque and casts a shadow.
        if (view.light && material && (transparent || !material->castShadows)) continue;
        if (transparent)
            list.AddSortedInstance(*surface, *this, GetSortDepth(view.camera));
        else
            list.AddInstance(*surface, *this, pass);
    }
}

/// Whether its shadow can be kept.
bool CullingModel::IsStill(const Level& level) const
{
    return isStatic && skeletonId == -1 && std::ranges::none_of(level, &CullingSurface::IsRestless);
}

/// The sum of these numbers tells one set of static casters from another.
uint64_t CullingModel::GetShapeNumber(const Level& level, uint32_t layers) const
{
    uint64_t number = shapeNumber;
    // Multiplying after each addition makes the order of the surfaces count. Overflow is harmless,
    // as unsigned numbers wrap. The last step folds the upper half into the lower one.
    for (const auto& surface : level)
        if (surface->renderLayers & layers) number = (number + surface->GetShapeNumber()) * 0x9E3779B97F4A7C15;
    return number ^ number >> 32;
}

size_t CullingModel::ChooseLod(const View& view) const
{
    constexpr float ORTHOGRAPHIC_DETAIL = 50; // pixels for each unit, above which level 0 is used

    if (lods.size() == 1) return 0;
    const int last = static_cast<int>(lods.size()) - 1;
    if (!view.owner && view.camera.projectionMode == PROJECTION_ORTHOGRAPHIC)
        return std::clamp(Truncate(ORTHOGRAPHIC_DETAIL / view.camera.zoom), 0, last);

    // With an owner, the level follows that camera's position and zoom instead of the view's own.
    // At distance 40 and zoom 2 the measure is 20, which is beyond 16 but not 32, so level 1 is
    // used. A measure equal to a limit stays on the finer level.
    const CullingCamera& eye = view.owner ? *view.owner : view.camera;
    const float distance = eye.GetPosition().DistanceToPoint(bounds[GLOBAL_BOUNDS].center) / eye.zoom;
    int lod = 0;
    while (lod < std::min<int>(last, lodDistances.size()) && distance > lodDistances[lod]) lod++;
    return lod;
}

float CullingModel::GetSortDepth(const CullingCamera& camera) const
{
    const Vec3 offset = GetPosition() - camera.GetPosition();
    if (camera.projectionMode == PROJECTION_PERSPECTIVE) return offset.Length();
    // Depth along the viewing axis, counted from the near range: 12 units ahead with a near range
    // of 2 gives 10. The axis is normalized so that the camera's scale does not count.
    return offset.Dot(camera.matrix.k.xyz().Normalize()) - camera.range.x;
}

void CullingModel::Register(CellRegistrations& registrations)
{
    const auto caster = isStatic ? CellRegistrations::STATIC_SHADOW : CellRegistrations::MOVING_SHADOW;
    auto& batches = registrations.batches[castShadows ? caster : CellRegistrations::NO_SHADOW];
    // Only level 0 is registered, whatever level a view would choose.
    for (const auto& surface : lods.front()) batches[surface].push_back(id);
    CullingNode::Register(registrations);
}

float CullingModel::GetScreenSize(const CullingCamera& camera) const
{
    const Aabb& box = bounds[GLOBAL_BOUNDS];
    // Projects the centre and a point one radius above it along the camera's own upward axis.
    // Heights of 540 and 600 pixels give 60.
    const Vec3 top = box.center + camera.matrix.j.xyz().Normalize() * box.radius;
    return std::abs(camera.Project(top).y - camera.Project(box.center).y);
}

}
