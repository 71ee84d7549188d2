/*
 * Works out what a camera sees and fills a view of the `VisibilityList` with it. `Cull` refreshes
 * the frusta, walks the octree with them and, if the camera is lit, sorts the lights found,
 * assigns them to a grid and lets each cull its shadow. `UpdateFrusta` also stores the matrix and
 * lens that `Project` and `Unproject` use, so those two answer for the last update, not for a
 * matrix set since.
 */
#include "Rendering/Culling/CullingCamera.h"

#include "Core/GameEngine.h"
#include "Rendering/Culling/CullingBuffer.h"
#include "Rendering/Culling/CullingLight.h"
#include "Rendering/Culling/CullingOctreeNode.h"
#include "Rendering/Culling/CullingWorld.h"
#include "Rendering/Culling/LightGrid.h"
#include "Rendering/Culling/View.h"
#include "Rendering/Culling/VisibilityList.h"

#include <algorithm>
#include <cmath>

namespace Corvane::Culling
{

namespace
{

/// Where the way and the turn from `previous` to `current` lead when they are repeated three times.
Mat4 Predict(const Mat4& previous, const Mat4& current)
{
    const Mat4 turn = current.Normalize() * previous.Normalize().Inverse();
    Mat4 predicted = turn * turn * turn * current;
    // The product's own translation is replaced, since the turn would swing the position about the
    // origin. A move from x = 10 to 12 leads to 18.
    predicted.t = current.t + (current.t - previous.t) * 3;
    return predicted;
}

/// The shaders lay each decal and each probe over the ones before it: the newest decal, and the smallest probe, on top.
void SortOverlaps(View& view)
{
    // A mirrored probe has a negative determinant, hence the absolute value.
    const auto getsize = [](const CullingLight* probe) { return std::abs(probe->matrix.Determinant()); };
    std::ranges::sort(view.lights[LIGHT_DECAL], {}, &CullingLight::serial);
    // The negated size puts the largest first and the smallest last. The serial settles ties,
    // whose order an unstable sort could change from frame to frame.
    std::ranges::sort(view.lights[LIGHT_PROBE], {},
                      [&](const CullingLight* probe) { return std::pair(-getsize(probe), probe->serial); });
}

}

void CullingCamera::SetWorld(const std::shared_ptr<CullingWorld>& newworld)
{
    // Read before the base call, while it still names the world to leave.
    const auto old = world.lock();
    CullingNode::SetWorld(newworld);
    // Lights are kept out of `cameras`, and setting the same world again must not enter the camera
    // twice.
    if (AsLight() || old == newworld) return;
    const auto self = std::static_pointer_cast<CullingCamera>(Self());
    if (old) std::erase_if(old->cameras, [&self](const auto& entry) { return entry.lock() == self; });
    if (newworld) newworld->cameras.push_back(self);
}

void CullingCamera::SetViewport(int x, int y, int width, int height)
{
    viewportSize.reset();
    // Four zeros mean no viewport, and the whole target's size counts. Only the size is kept, as
    // the position has no part in the frusta.
    if (x != 0 || y != 0 || width != 0 || height != 0) viewportSize = iVec2(width, height);
}

void CullingCamera::UpdateFrusta(const iVec2& drawsize)
{
    const iVec2 target = renderTarget ? renderTarget->size : drawsize;
    const iVec2 size = viewportSize.value_or(target);
    // Empty frusta mean that the last update saw nothing, so a camera that reappears elsewhere is
    // not swept from its old place. This has to be read before `viewMatrix` and `frusta` are
    // overwritten.
    const bool moved = !frusta.empty() && viewMatrix != matrix;
    const Mat4 previous = std::exchange(viewMatrix, matrix);
    lens = { projectionMode, range, zoom, Vec2(static_cast<float>(size.x), static_cast<float>(size.y)) };

    // Cleared before the early return, so a hidden camera or an empty target leaves no frusta and
    // `Cull` stops there.
    frusta.clear();
    const auto present = lens.GetFrustum(matrix);
    if (!present || target.x <= 0 || target.y <= 0 || GetHidden() || renderCamera.expired()) return;
    frusta.push_back(*present);

    if (!moved || !sweptCulling || !GameEngine::Get()->multithreaded) return;
    // With the present one that makes up to three frusta: for a camera that went from x = 10 to
    // 12, those at 12, 10 and 18.
    for (const Mat4& place : { previous, Predict(previous, matrix) })
        if (const auto frustum = lens.GetFrustum(place)) frusta.push_back(*frustum);
}

CameraVisibilityList& CullingCamera::AddView(VisibilityList& list) const
{
    // The list owns the view through a pointer, so this reference stays valid when `cameras`
    // grows.
    CameraVisibilityList& seen = *list.cameras.emplace_back(std::make_unique<CameraVisibilityList>());
    seen.renderCamera = renderCamera;
    seen.renderMode = renderMode;
    return seen;
}

void CullingCamera::Cull(const CullingWorld& scene, const iVec2& drawsize, VisibilityList& list)
{
    UpdateFrusta(drawsize);
    if (frusta.empty()) return;

    CameraVisibilityList& seen = AddView(list);
    seen.frusta = frusta;
    seen.showsColliders = debugPhysics;

    View view(scene, *this, frusta, seen);
    // Has to precede the traversal, which gets the cascades' volumes through `view`.
    ListCascades(view);
    if (scene.octree && renderLayers != 0) scene.octree->Traverse(view);
    seen.Finish();
    if (!lightingEnabled) return;

    // The grid is filled in this order, so sorting comes before `GatherLights`.
    SortOverlaps(view);
    GatherLights(view, list);
    for (const auto& kind : view.lights)
        for (CullingLight* light : kind) light->CullShadow(scene, list);
}

/// All but the last one, which is always drawn: it tells where the shadows end.
void CullingCamera::ListCascades(View& view) const
{
    for (const auto& entry : view.world.directionalLights)
    {
        const auto sun = entry.lock();
        if (!sun || !sun->castShadows || sun->ownerCamera.lock().get() != this) continue;
        // Written as `i + 1 <` because `size() - 1` would wrap around for a light without
        // cascades. Of four cascades, 0 to 2 are listed.
        for (size_t i = 0; i + 1 < sun->cascades.size(); i++)
        {
            const auto cascade = sun->cascades[i].lock();
            if (!cascade) continue;
            const auto place = cascade->GetShadowedVolume();
            // Also resets the flag where there is no volume, so that no true is left from an
            // earlier run.
            cascade->vacant = place.has_value();
            if (place) view.vacant.emplace_back(cascade.get(), *place);
        }
    }
}

void CullingCamera::GatherLights(View& view, VisibilityList& list) const
{
    LightGrid grid(lens, viewMatrix, frusta.size() > 1);
    const bool lags = sweptCulling && GameEngine::Get()->multithreaded; // frames show lights where they are by then
    for (const auto& kind : view.lights)
    {
        for (CullingLight* light : kind)
        {
            // A light with a living `linkedLight` is neither put in the grid nor counted, though
            // `Cull` still calls its `CullShadow`.
            if (!light->linkedLight.expired()) continue;
            grid.AssignToClusters(light->descriptor, light->GetVolume());
            if (lags) grid.AssignNextPlaces(light->descriptor, light->GetNextPlaces());
            list.stats.lights++;
        }
    }
    const std::vector<uint32_t> directional = GatherDirectionalLights(view);
    list.stats.lights += static_cast<int>(directional.size());
    view.list.lightIndices = grid.GetIndices(directional);
    // The list's `viewMatrix` is the grid's projection, unlike the camera's member of that name.
    view.list.viewMatrix = grid.GetProjection();
}

std::vector<uint32_t> CullingCamera::GatherDirectionalLights(View& view) const
{
    std::vector<uint32_t> ids;
    for (const auto& entry : view.world.directionalLights)
    {
        const auto light = entry.lock();
        if (!light || light->descriptor.type != LIGHT_DIRECTIONAL || light->ownerCamera.lock().get() != this) continue;
        // One shared layer bit is enough: layers 6 and 4 meet, 6 and 1 do not.
        if (!(light->renderLayers & renderLayers) || light->GetHidden() || !light->CanShine()) continue;
        ids.push_back(light->id);
        light->AddTo(view.list);
    }
    return ids;
}

Vec3 CullingCamera::Project(const Vec3& point) const
{
    const Vec3 local = viewMatrix.Inverse() * point;
    // At or behind the eye the division below would fail or flip the point, so it goes to the
    // corner on its side, with depth 0.
    if (lens.IsPerspective() && local.z <= 0)
        return { local.x >= 0 ? lens.size.x : 0, local.y >= 0 ? lens.size.y : 0, 0 };
    // Dividing by the half size gives -1 to 1 inside the view, which becomes 0 to 1 and then
    // pixels: halfway to the right edge is 0.75, or pixel 600 of 800. Depth comes out as a
    // fraction of the far range.
    const Vec2 pixel = (local.xy() / lens.GetHalfSize(local.z) * 0.5f + Vec2(0.5f)) * lens.size;
    return { pixel.x, pixel.y, local.z / lens.range.y };
}

Vec3 CullingCamera::Unproject(const Vec3& point) const
{
    // Takes x and y as fractions of the view, not the pixels that `Project` returns, so those must
    // be divided by the lens size first. Depth is held at the near range or beyond: with a range
    // of 0.1 to 1000, z = 0.5 gives 500 and z = 0 gives 0.1.
    const float depth = std::max(point.z * lens.range.y, lens.range.x);
    const Vec2 offset = (point.xy() * 2 - Vec2(1)) * lens.GetHalfSize(depth);
    return viewMatrix * Vec3(offset.x, offset.y, depth);
}

}
