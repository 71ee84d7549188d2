/*
 * Keeps a light's shape and movement up to date from commands, then plays two parts in a cull. In
 * a camera's view, `Collect` tests the light and files it by type. For its own shadow,
 * `CullShadow` decides whether casters are needed, and `CullCasters` lists them through the
 * octree. Both share `request`, whose `cached` number stands for the static casters already drawn.
 * A caster pass also leaves its ranged casters behind, and the next `CullShadow` checks whether
 * one of them has crossed its view range since.
 */
#include "Rendering/Culling/CullingLight.h"

#include "Core/GameEngine.h"
#include "Rendering/Culling/CullingOctreeNode.h"
#include "Rendering/Culling/CullingThreadManager.h"
#include "Rendering/Culling/CullingWorld.h"
#include "Rendering/Culling/LightShape.h"
#include "Rendering/Culling/VisibilityList.h"

#include <algorithm>
#include <numbers>

namespace Corvane::Culling
{

namespace
{

int64_t GetFrame()
{
    return GameEngine::Get()->cullingmanager->GetFrame();
}

}

CullingLight::CullingLight()
{
    // Set directly, as there is no world to notify yet.
    castShadows = true;
    occlusionCulling = true;
}

void CullingLight::SetDescriptor(const Core::LightDescriptor& value)
{
    const auto scene = world.lock();
    // Comparing with the old type keeps a repeated descriptor from listing the light twice.
    // Without a world, this step does nothing.
    if (scene && value.type == LIGHT_DIRECTIONAL && descriptor.type != LIGHT_DIRECTIONAL)
        scene->directionalLights.push_back(std::static_pointer_cast<CullingLight>(Self()));

    descriptor = value;
    // The node's own matrix wins over the one that came in the descriptor.
    descriptor.matrix = matrix;
    range = value.range;
    soundShape = HasSoundShape(value);
    volumeDirty = true;

    // It only chooses the levels of detail in the shadow.
    if (value.type == LIGHT_SPOT) zoom = 1 / GetShadowSlope(value);
    if (value.type == LIGHT_BOX) zoom = 1 / std::tan(value.coneAngles.x * std::numbers::pi_v<float> / 180);
}

void CullingLight::SetMatrix(const Mat4& value)
{
    CullingNode::SetMatrix(value);
    descriptor.matrix = value;
    volumeDirty = true;
}

void CullingLight::SetLinkedLight(const std::shared_ptr<CullingLight>& light)
{
    linkedLight = light;
    light->cascades.push_back(std::static_pointer_cast<CullingLight>(Self()));
}

void CullingLight::SetOwnerCamera(const std::shared_ptr<CullingCamera>& camera)
{
    ownerCamera = camera;
    // An expired weak pointer looks like one that was never set. The flag tells them apart, so a
    // light whose camera is gone reaches no view instead of every camera's.
    owned = camera != nullptr;
}

void CullingLight::RequestShadowUpdate()
{
    request.Ask(GetFrame());
}

bool CullingLight::CanShine() const
{
    return idHandle && soundShape && IsSound() && matrix.Determinant() != 0;
}

const Volume* CullingLight::GetVolume()
{
    // The flag is cleared as it is read, so the shape is built again only after a new descriptor
    // or matrix.
    if (std::exchange(volumeDirty, false)) volume = GetLightVolume(descriptor, matrix);
    return volume ? &*volume : nullptr;
}

std::vector<Mat4> CullingLight::GetNextPlaces()
{
    // Only the first call in a frame moves the history on, so several cameras asking in one frame
    // compare with the same earlier matrix. A light without an earlier list counts as standing
    // still.
    if (const int64_t last = std::exchange(listedFrame, GetFrame()); last != listedFrame)
    {
        const Mat4 latest = std::exchange(listedMatrix, matrix);
        previousMatrix = last > 0 ? latest : matrix;
    }
    if (previousMatrix == matrix) return {};

    const Mat4 turn = matrix.Normalize() * previousMatrix.Normalize().Inverse();
    const Vec3 way = matrix.GetTranslation() - previousMatrix.GetTranslation();
    std::vector<Mat4> places;
    Mat4 place = matrix;
    for (int step = 1; step <= 3; step++)
    {
        place = turn * place;
        // The turn builds up step by step, but the position is set apart from it, as the product
        // would also swing it about the origin. A light that went from x = 4 to x = 6 gets 8, 10
        // and 12.
        place.t = Vec4(matrix.GetTranslation() + way * static_cast<float>(step), 1);
        places.push_back(place);
    }
    return places;
}

std::optional<Volume> CullingLight::GetShadowedVolume() const
{
    return Volume::Box(matrix, GetShadowedRange(descriptor), descriptor.coneAngles);
}

void CullingLight::Collect(View& view, bool testfrustum)
{
    if (view.IsTooFar(*this)) return;
    if (Reaches(view))
    {
        descriptor.index = static_cast<int32_t>(id);
        view.lights[descriptor.type].push_back(this);
        AddTo(view.list);
    }
    CollectChildren(view, testfrustum);
    CollectCollider(view);
}

// Directional lights reach everything, wherever they stand: cameras take them from the world's list.
bool CullingLight::Reaches(const View& view)
{
    const CullingCamera& camera = view.camera;
    const LightType type = descriptor.type;
    if (view.light || type == LIGHT_DIRECTIONAL || !CanShine()) return false;
    if (!camera.lightingEnabled || !(renderLayers & camera.renderLayers)) return false;
    if (!(camera.renderMode & (type == LIGHT_PROBE ? RENDERMODE_PROBES : RENDERMODE_LIGHTS))) return false;
    if (owned && ownerCamera.lock().get() != &camera) return false;

    // A light with both a sphere and a volume must pass both tests. Without a volume the sphere is
    // enough, and with neither the light does not reach the view.
    if (HasSphere(type) && !view.SeesSphere(GetPosition(), descriptor.range.y)) return false;
    const Volume* body = GetVolume();
    return body ? view.SeesVolume(*body) : HasSphere(type);
}

void CullingLight::AddTo(CameraVisibilityList& list) const
{
    list.idHandles.push_back(idHandle);
    list.visibleLights.push_back(descriptor.renderLight);
}

void CullingLight::CullShadow(const CullingWorld& scene, VisibilityList& list)
{
    if (!castShadows || !HasShadowMap(descriptor.type)) return;
    if (vacant)
    {
        // The request stays open, so the shadow can still be culled once the cascade is no longer
        // vacant.
        request.KeepOpen();
        list.vacantCascades.push_back(descriptor.renderLight);
        return;
    }
    const bool due = request.IsOpen() || HaveRangesChanged(scene);
    if (request.Answer(list.serial, GetFrame(), scene.frames, due, IsFinestCascade())) CullCasters(scene, list, due);
}

void CullingLight::CullCasters(const CullingWorld& scene, VisibilityList& list, bool due)
{
    const auto frustum = GetShadowFrustum(descriptor, matrix);
    if (!frustum) return;
    frusta.assign(1, *frustum);
    // With a cache, the first pass leaves out still models but adds up their numbers. An equal sum
    // means that the cache holds the same casters; without a cache, the pass has already listed
    // them. Otherwise, say with 900 cached and 1300 found, the cache is forgotten, the view just
    // added is taken back, and a second pass lists the still models too.
    if (ListCasters(scene, list, due).staticCasters == request.cached || !request.cached) return;
    ForgetStaticShadows();
    list.cameras.pop_back();
    ListCasters(scene, list, due);
}

CameraVisibilityList& CullingLight::ListCasters(const CullingWorld& scene, VisibilityList& list, bool due)
{
    CameraVisibilityList& casters = AddView(list);
    casters.lightMatrix = matrix;
    casters.holdsStaticCasters = isStatic && !request.cached;
    casters.everyFrame = IsFinestCascade();
    casters.isDue = due;
    casters.usesCache = request.cached.has_value();
    View view(scene, *this, frusta, casters);
    // Models read `request.cached` while this runs, so it must not change before the traversal
    // ends.
    if (scene.octree) scene.octree->Traverse(view);
    casters.Finish();
    rangedCasters = std::move(view.ranged);
    if (casters.restless) request.KeepOpen();
    return casters;
}

/// Of those whose shadows are seen.
bool CullingLight::IsFinestCascade() const
{
    const auto sun = linkedLight.lock();
    if (!sun) return false;
    const auto isneeded = [](const auto& entry) { return !entry.expired() && !entry.lock()->vacant; };
    // The cascades are in order, finest first: when the first is vacant, the second counts as the
    // finest.
    const auto finest = std::ranges::find_if(sun->cascades, isneeded);
    return finest != sun->cascades.end() && finest->lock().get() == this;
}

bool CullingLight::HaveRangesChanged(const CullingWorld& scene) const
{
    return std::ranges::any_of(rangedCasters,
                               [&scene](const RangedCaster& caster)
                               {
                                   const auto node = std::static_pointer_cast<CullingNode>(caster.node.lock());
                                   return node && scene.IsBeyondViewRanges(*node) != caster.tooFar;
                               });
}

void CullingLight::Register(CellRegistrations& registrations)
{
    registrations.lights.at(descriptor.type).push_back(std::static_pointer_cast<CullingLight>(Self()));
    CullingNode::Register(registrations);
}

bool CullingLight::IsOccluded(const CullingCamera& camera) const
{
    const Volume* seen = camera.GetFrustum();
    if (!seen) return true;
    if (HasSphere(descriptor.type) && !seen->IntersectsSphere(GetPosition(), descriptor.range.y)) return true;
    // A const method cannot refresh the kept volume, so it builds its own. A light with neither
    // sphere nor volume is not occluded once the camera has a frustum.
    const auto body = GetLightVolume(descriptor, matrix);
    return body && !seen->Intersects(*body);
}

Mat4 CullingLight::GetBoundsMatrix() const
{
    const float far = descriptor.range.y;
    if (descriptor.type == LIGHT_POINT || descriptor.type == LIGHT_PROBE)
        return { Vec3(2 * far, 0, 0), Vec3(0, 2 * far, 0), Vec3(0, 0, 2 * far), GetPosition() };
    if (descriptor.type != LIGHT_SPOT) return matrix;
    const Mat4 unit = GetAim(matrix);
    // A far range of 10 and a slope of 0.5 give a width of 10.
    const float width = 2 * far * GetShadowSlope(descriptor);
    return { unit.i * width, unit.j * width, unit.k * far, unit.t };
}

}
