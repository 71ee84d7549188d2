// The camera's life and its settings.

#include "Entities/Cameras/Camera.h"

#include "Entities/Lights/DirectionalLight.h"
#include "Files/System.h"
#include "Graphics/Materials/TextureBuffer.h"
#include "Math/Math.h"
#include "Rendering/OpenGL/Nodes/RenderCamera.h"
#include "World/World.h"

#include <bit>
#include <numbers>

namespace Corvane
{

using Render::RenderCamera;

// Pi / 360 turns a full angle in degrees into half that angle in radians, as the tangent in SetFov
// needs: 90 becomes pi / 4.
static constexpr float HALF_DEGREE = std::numbers::pi_v<float> / 360;

/// Stores a value that differs, and tells whether it did.
template<class T>
static bool Change(T& member, const T& value)
{
    // Setters such as SetMsaa post to the render camera only when this yields true, so repeating a
    // setting sends nothing.
    if (!Differs(member, value)) return false;
    member = value;
    return true;
}

std::shared_ptr<Camera> CreateCamera(const std::shared_ptr<World>& world, CameraProjectionMode projection)
{
    // PROJECTION_NONE is refused here, with null as the result; a camera can only be switched to
    // it later, by SetProjectionMode.
    if (projection != PROJECTION_ORTHOGRAPHIC && projection != PROJECTION_PERSPECTIVE)
    {
        Print("Error: Camera projection mode must be orthographic or perpective at creation.");
        return nullptr;
    }
    const auto camera = std::make_shared<Camera>();
    // Posted ahead of AddToWorld and all settings below, so that initialization comes first. The
    // weak pointer keeps the render side from owning the camera.
    if (world) Post(camera->GetRenderCamera(), &RenderCamera::Initialize, world->renderworld, std::weak_ptr(camera));
    camera->AddToWorld(world);
    if (world)
    {
        const World::CameraDefaults& defaults = world->cameradefaults;
        // Written straight to the fields so that a single PostFog sends all four, where the
        // setters could post four times.
        camera->drawsfog = defaults.fog;
        camera->fogcolor = defaults.fogcolor;
        camera->fogrange = defaults.fogrange;
        camera->fogangle = defaults.fogangle;
        camera->PostFog();
        for (const auto& effect : defaults.posteffects) camera->AddPostEffect(effect);
        world->cameras.Add(camera);
    }
    // This returns early when the camera already starts out in that mode, hence the separate
    // UpdateFrustum at the end.
    camera->SetProjectionMode(projection);
    if (projection == PROJECTION_ORTHOGRAPHIC) camera->SetRange(-1, 1);
    camera->UpdateFrustum();
    return camera;
}

Camera::Camera()
{
    rendernode = std::make_shared<RenderCamera>();
    occlusionculling = true;
    staysinrootcell = true;
}

Camera::~Camera()
{
    // The lights get a raw pointer, since no shared pointer to this camera can be obtained once
    // its destructor runs.
    for (const auto& light : directionallights.Take()) light->RemoveCamera(this);
}

std::shared_ptr<RenderCamera> Camera::GetRenderCamera() const
{
    // The constructor always stores a RenderCamera in this node, and the unchecked cast depends on
    // that.
    return std::static_pointer_cast<RenderCamera>(rendernode);
}

// Projection

void Camera::SetProjectionMode(CameraProjectionMode mode)
{
    if (!Change(projectionmode, mode)) return;
    // With a real projection, the counterpart that each directional light keeps for this camera is
    // shown again, unless the light itself is hidden. Lock rather than Take, because the lights
    // stay registered.
    if (mode != PROJECTION_NONE)
        for (const auto& light : directionallights.Lock())
            if (const auto own = light->GetCameraLight(This()); own && !light->GetHidden(true)) own->SetHidden(false);
    Post(GetRenderCamera(), &RenderCamera::SetProjectionMode, mode);
    UpdateFrustum();
}

void Camera::SetRange(float near, float far)
{
    range = Vec2(near, far);
    UpdateFrustum();
    Post(GetRenderCamera(), &RenderCamera::SetRange, near, far);
}

void Camera::SetZoom(float zoom)
{
    if (!Change(this->zoom, zoom)) return;
    UpdateFrustum();
    Post(GetRenderCamera(), &RenderCamera::SetZoom, zoom);
}

void Camera::SetFov(float degrees)
{
    // Zoom is the reciprocal tangent of half the angle: 90 degrees give 1, 60 give about 1.73. The
    // angle must lie strictly between 0 and 180; at 0 the tangent vanishes and the zoom becomes
    // infinite.
    SetZoom(1 / std::tan(degrees * HALF_DEGREE));
}

float Camera::GetFov() const
{
    // Inverse of SetFov: zoom 1 gives 90 degrees, zoom 2 about 53.
    return std::atan(1 / zoom) / HALF_DEGREE;
}

void Camera::SetProjectionMatrix(const Mat4& matrix)
{
    // Goes to the render camera alone; range, zoom and the frustum on this side stay as they were.
    Post(GetRenderCamera(), &RenderCamera::SetProjectionMatrix, matrix);
}

void Camera::SetClipPlane(const Plane& plane)
{
    // The distance is compared by itself too, so a plane that merely slid along its normal counts
    // as changed.
    if (!Differs(clipplane, plane) && !Differs(clipplane.d, plane.d)) return;
    clipplane = plane;
    Post(GetRenderCamera(), &RenderCamera::SetClipPlane, plane, 0);
}

void Camera::SetViewport(int x, int y, int width, int height)
{
    // Four zeros mean that no viewport is set. The stored rectangle then keeps its last value, so
    // it holds only while viewportset is true.
    viewportset = x != 0 || y != 0 || width != 0 || height != 0;
    if (viewportset) viewport = iVec4(x, y, width, height);
    Post(GetRenderCamera(), &RenderCamera::SetViewport, x, y, width, height);
}

// The picture

void Camera::SetClearColor(const Vec4& color)
{
    if (Change(clearcolor, color)) Post(GetRenderCamera(), &RenderCamera::SetClearColor, color);
}

void Camera::SetClearMode(ClearMode mode)
{
    clearmode = mode;
    Post(GetRenderCamera(), &RenderCamera::SetClearMode, mode);
}

void Camera::SetGamma(float gamma)
{
    this->gamma = gamma;
    Post(GetRenderCamera(), &RenderCamera::SetGamma, gamma);
}

void Camera::SetMsaa(int samples)
{
    // Accepts 1, 2, 4, 8, 16 and 32; anything else, such as 0 or 3, leaves the current setting.
    // The range test comes first, so no negative number reaches the cast.
    if (samples < 1 || samples > 32 || !std::has_single_bit(static_cast<unsigned>(samples))) return;
    if (Change(msaa, samples)) Post(GetRenderCamera(), &RenderCamera::SetMsaa, samples);
}

void Camera::SetWireframe(bool wireframe)
{
    if (Change(this->wireframe, wireframe)) Post(GetRenderCamera(), &RenderCamera::SetWireframe, wireframe);
}

void Camera::SetRefraction(bool refraction)
{
    if (Change(this->refraction, refraction)) Post(GetRenderCamera(), &RenderCamera::SetRefraction, refraction);
}

void Camera::SetDepthPrepass(bool prepass)
{
    if (Change(depthprepass, prepass)) Post(GetRenderCamera(), &RenderCamera::SetDepthPrepass, prepass);
}

void Camera::SetDebugPhysicsMode(bool show)
{
    if (Change(debugphysics, show)) Post(GetRenderCamera(), &RenderCamera::SetDebugPhysicsMode, show);
    const auto home = GetWorld();
    // The flag belongs to the world: the first camera to show colliders there makes every entity
    // send its mesh, and later ones find it set and skip the walk. Hiding does not reset it here.
    if (!show || !home || std::exchange(home->showcolliders, true)) return;
    for (const auto& entity : home->GetEntities()) entity->SendColliderMesh();
}

void Camera::SetTessellation(float tessellation)
{
    // NaN never equals itself, so without this test repeating it would pass the comparison below
    // as a change and invalidate all shadows each time.
    if (std::isnan(tessellation) && std::isnan(this->tessellation)) return;
    Post(GetRenderCamera(), &RenderCamera::SetTessellation, tessellation);
    if (std::exchange(this->tessellation, tessellation) == tessellation) return;
    if (const auto home = GetWorld())
        for (const auto& light : home->lights.Lock()) light->InvalidateShadows(); // they show the same shapes
}

void Camera::SetLighting(bool lighting)
{
    if (!Change(this->lighting, lighting)) return;
    // Take empties this camera's list while each light is told to drop the camera. Turning
    // lighting back on does not restore them here.
    if (!lighting)
        for (const auto& light : directionallights.Take()) light->RemoveCamera(this);
    Post(GetRenderCamera(), &RenderCamera::SetCullingOption, lighting);
}

void Camera::SetRenderMode(RenderMode mode)
{
    if (Change(rendermode, mode)) Post(GetRenderCamera(), &RenderCamera::SetRenderMode, mode);
}

void Camera::SetSkybox(bool show)
{
    // Not remembered on this side, so it is posted on every call and CopyCameraProperties does not
    // itself pass it on. The next three setters work the same way.
    Post(GetRenderCamera(), &RenderCamera::SetSkybox, show);
}

void Camera::SetSsr(bool reflections)
{
    Post(GetRenderCamera(), &RenderCamera::SetSsr, reflections);
}

void Camera::SetSweptCulling(bool swept)
{
    Post(GetRenderCamera(), &RenderCamera::SetSweptCulling, swept);
}

void Camera::SetBackfaceCulling(int mode)
{
    Post(GetRenderCamera(), &RenderCamera::SetBackfaceCulling, mode);
}

void Camera::SetNodeFlag(bool flag)
{
    Post(rendernode, &Render::RenderNode::SetCameraFlag, flag);
}

// Fog

void Camera::PostFog()
{
    // The four values travel together, so a change to one resends the others as they stand.
    Post(GetRenderCamera(), &RenderCamera::SetFog, drawsfog, fogrange, fogcolor, fogangle);
}

void Camera::SetFog(bool fog)
{
    if (Change(drawsfog, fog)) PostFog();
}

void Camera::SetFogColor(const Vec4& color)
{
    if (Change(fogcolor, color)) PostFog();
}

void Camera::SetFogRange(float near, float far)
{
    if (Change(fogrange, Vec2(near, far))) PostFog();
}

void Camera::SetFogAngle(float low, float high)
{
    if (Change(fogangle, Vec2(low, high))) PostFog();
}

// Where and when it draws

void Camera::SetRenderTarget(const std::shared_ptr<TextureBuffer>& target)
{
    if (target == rendertarget) return;
    rendertarget = target;
    // A null target is passed on as null, which takes the earlier one away.
    Post(GetRenderCamera(), &RenderCamera::SetRenderTarget, target ? target->render : nullptr, 0);
}

void Camera::SetOrder(int order)
{
    if (Change(this->order, order)) Post(GetRenderCamera(), &RenderCamera::SetOrder, order);
}

void Camera::SetRealtime(bool realtime)
{
    if (Change(this->realtime, realtime)) Post(GetRenderCamera(), &RenderCamera::SetRealtime, realtime);
}

void Camera::Render()
{
    Post(GetRenderCamera(), &RenderCamera::Render);
}

// Copies

std::shared_ptr<Entity> Camera::Copy(std::shared_ptr<World> world, bool recursive, bool start)
{
    // Copy and Instantiate differ only in the mode given to FinishCopy; the camera's settings are
    // duplicated in both.
    return FinishCopy(Duplicate(world), COPY_DEEP, recursive, start);
}

std::shared_ptr<Entity> Camera::Instantiate(std::shared_ptr<World> world, bool recursive, bool start)
{
    return FinishCopy(Duplicate(world), COPY_INSTANCE, recursive, start);
}

std::shared_ptr<Entity> Camera::Duplicate(const std::shared_ptr<World>& world)
{
    // Created with the default projection and switched afterwards, because CreateCamera would
    // return null for a camera whose mode is PROJECTION_NONE.
    const auto copy = CreateCamera(world);
    copy->SetProjectionMode(projectionmode);
    // CreateCamera has just added the world's default effects. The source's own list is appended
    // next, so defaults that it still holds would otherwise appear twice.
    copy->ClearPostEffects(); // the world's
    CopyCameraProperties(copy);
    return copy;
}

void Camera::CopyCameraProperties(const std::shared_ptr<Camera>& target)
{
    // Goes through the setters instead of assigning fields, so that the target's render camera and
    // frustum follow. Projection mode is left to the caller.
    target->SetRange(range);
    target->SetZoom(zoom);
    target->SetClearMode(clearmode);
    target->SetClearColor(clearcolor);
    target->SetRefraction(refraction);
    target->SetGamma(gamma);
    target->SetMsaa(msaa);
    target->SetWireframe(wireframe);
    target->SetDepthPrepass(depthprepass);
    target->SetDebugPhysicsMode(debugphysics);
    target->SetTessellation(tessellation);
    target->SetFog(drawsfog);
    target->SetFogColor(fogcolor);
    target->SetFogRange(fogrange.x, fogrange.y);
    target->SetFogAngle(fogangle.x, fogangle.y);
    target->SetOrder(order);
    target->SetRealtime(realtime);
    for (const Effect& entry : posteffects) target->AddPostEffect(entry.effect);
    if (rendertarget) target->SetRenderTarget(rendertarget);
    CopyProperties(target);
}

}
