/*
 * Gives a sun shadows that follow each camera's view. UpdateCameras is the step for a frame: it
 * adds a camera light for a camera that lacks one, then has the lights of cameras that are not
 * hidden place their box lights with UpdateCascades. The same class plays both parts: the sun has
 * camera lights and no cascades, a camera light has cascades and no camera lights. A setter such
 * as SetRenderLayers changes its own light and passes the value one level down, so it reaches the
 * boxes in two steps.
 */
#include "Entities/Lights/DirectionalLight.h"

#include "Entities/Cameras/Camera.h"
#include "Entities/Lights/BoxLight.h"
#include "Files/System.h"
#include "Graphics/Materials/TextureBuffer.h"
#include "Math/Math.h"
#include "Math/Quat.h"
#include "Rendering/Culling/LightShape.h"
#include "Rendering/OpenGL/Nodes/RenderLight.h"

namespace Corvane
{

using Render::RenderLight;

static constexpr float CASCADE_DEPTH = 500;    // along the light, to either side of a cascade's centre
static constexpr float CASCADE_MARGIN = 1.25f; // shadows fade out towards a cascade's border

std::shared_ptr<DirectionalLight> CreateDirectionalLight(const std::shared_ptr<World>& world)
{
    return std::static_pointer_cast<DirectionalLight>(CreateLight(world, LIGHT_DIRECTIONAL));
}

DirectionalLight::DirectionalLight() : Light(LIGHT_DIRECTIONAL, Vec2(-CASCADE_DEPTH, CASCADE_DEPTH))
{
    shadowmapsize = 1024;
    cascadeparameters.fill(descriptor.shadowParameters);
}

// Camera lights

bool DirectionalLight::Serves(const Camera& camera) const
{
    // The layers are bit masks that must overlap: 1 and 3 share a bit, 1 and 2 do not.
    return !camera.GetHidden() && camera.GetProjectionMode() != PROJECTION_NONE && camera.GetLighting() &&
           (camera.GetRenderLayers() & renderlayers) != 0;
}

void DirectionalLight::UpdateCameras(const std::vector<std::shared_ptr<Camera>>& cameras,
                                     const std::shared_ptr<Framebuffer>& frame)
{
    if (GetHidden(true)) // perhaps by an ancestor, who does not tell
    {
        for (const auto& [camera, light] : cameralights) light->SetHidden(true);
        return;
    }
    for (const auto& camera : cameras)
    {
        if (!Serves(*camera)) continue;
        // A light that an earlier frame hid along with the sun is shown again here.
        if (const auto light = GetCameraLight(camera))
            light->SetHidden(false);
        else
            AddCamera(camera);
    }
    // Runs after the loop above, so a light that was just added is placed in the same frame. The
    // key is weak: a camera that is gone is passed over until RemoveCamera drops its entry.
    for (const auto& [key, light] : cameralights)
        if (const auto camera = key.lock(); camera && !camera->GetHidden(true)) light->UpdateCascades(camera, frame);
}

std::shared_ptr<DirectionalLight> DirectionalLight::CreateCameraLight(const std::shared_ptr<Camera>& camera)
{
    if (!camera) RuntimeError("camera must not be NULL");
    const auto world = camera->GetWorld();
    const auto light = std::static_pointer_cast<DirectionalLight>(Create(world, LIGHT_DIRECTIONAL, false));
    Post(light->GetRenderLight(), &RenderLight::SetOwnerCamera, camera->GetRenderCamera());
    for (int i = 0; world && i < CASCADE_COUNT; i++)
    {
        const auto box = std::static_pointer_cast<BoxLight>(Create(world, LIGHT_BOX, false));
        Post(box->GetRenderLight(), &RenderLight::SetOwnerCamera, camera->GetRenderCamera());
        Post(light->GetRenderLight(), &RenderLight::SetLinkedLight, box->GetRenderLight());
        // Set without a send: SetRange below changes the box's volume, and that posts the whole
        // descriptor.
        box->descriptor.isCascade = true;
        box->descriptor.cascadeIndex = i;
        box->SetColor(1, 0, 1, 1); // shows if it ever shone by itself
        box->SetRange(-CASCADE_DEPTH, CASCADE_DEPTH);
        box->SetShadowmapSize(light->shadowmapsize);
        light->cascades.push_back(box);
    }
    return light;
}

void DirectionalLight::AddCamera(const std::shared_ptr<Camera>& camera)
{
    const auto light = CreateCameraLight(camera);
    // Must come before ShareDescriptor below, which finds the new light through this map.
    cameralights[camera] = light;
    camera->directionallights.Insert(std::static_pointer_cast<DirectionalLight>(Self()));
    light->SetMatrix(matrix);
    light->SetColor(color);
    light->SetRenderLayers(renderlayers);
    light->SetShadows(castshadows);
    light->SetShadowmapSize(shadowmapsize);
    ShareDescriptor();
    for (int i = 0; i < CASCADE_COUNT; i++)
        light->SetCascadeShadowParameters(cascadeparameters[i].x, cascadeparameters[i].y, i);
}

void DirectionalLight::RemoveCamera(const Camera* camera)
{
    std::erase_if(cameralights,
                  [=](const auto& entry) { return entry.first.expired() || entry.first.lock().get() == camera; });
}

std::shared_ptr<DirectionalLight> DirectionalLight::GetCameraLight(const std::shared_ptr<Camera>& camera) const
{
    const auto entry = cameralights.find(camera);
    return entry == cameralights.end() ? nullptr : entry->second;
}

// Cascades

/// Moves a point across the light to the nearest corner of a grid.
static Vec3 Snap(const Vec3& point, const Mat4& light, float step)
{
    Mat4 axes = Culling::GetAim(light);
    // Without the light's position the grid is fixed to the world's origin, so moving the light
    // does not shift it. With a step of 0.5, a local x of 1.3 becomes 2.6, rounds to 3 and ends at
    // 1.5; the depth along the light stays as it is.
    axes.t = Vec4(0, 0, 0, 1);
    const Vec3 local = axes.Inverse() * point;
    return axes * Vec3(std::round(local.x / step) * step, std::round(local.y / step) * step, local.z);
}

void DirectionalLight::UpdateCascades(const std::shared_ptr<Camera>& camera, const std::shared_ptr<Framebuffer>& frame)
{
    const CameraProjectionMode mode = camera->GetProjectionMode();
    const std::shared_ptr<Framebuffer> target = camera->GetRenderTarget() ? camera->GetRenderTarget() : frame;
    if (!target || (mode != PROJECTION_PERSPECTIVE && mode != PROJECTION_ORTHOGRAPHIC)) return;

    // Only the size of the drawn area goes into the view, so moving the viewport without resizing
    // it leaves the cascades alone.
    const iVec4 drawn = camera->GetArea(target), area(0, 0, drawn.z, drawn.w);
    const CascadeView view{ camera->matrix,       matrix,       mode, camera->GetZoom(), descriptor.cascadeDistance,
                            { drawn.z, drawn.w }, shadowmapsize };
    if (cascadeview == view) return; // they are told of what moves in them, as any lamp is
    cascadeview = view;

    // An orthographic view is as wide at every depth: slices that are thinner than that would be no finer. It also sees
    // what lies behind the camera, which the first slice holds as well.
    const bool parallel = mode == PROJECTION_ORTHOGRAPHIC;
    // Twice the distance from the axis to the screen's corner, which is the view's diagonal. If
    // that is 10 and the cascade distance 8, the slices end at 10, 20, 40 and 80 instead of 8, 16,
    // 32 and 64.
    const float least = parallel ? 2 * camera->ScreenToView(Vec3(), area).Length() : 0;
    float near = std::max(descriptor.cascadeDistance, least), far = near;
    for (const auto& box : cascades)
    {
        // Measured in the camera's space, the box keeps its size wherever the camera goes. Moving it by whole texels
        // then keeps the edges of shadows from crawling.
        const bool first = box == cascades.front();
        const Vec3 middle(0, 0, first && parallel ? 0 : (near + far) * 0.5f);
        const Vec3 corner = camera->ScreenToView(Vec3(0, 0, far), area);
        const Vec3 scale = camera->GetScale(true);
        const float halfdepth = first ? near : far - middle.z; // decides in a narrow view
        // For the slice from 8 to 16 the middle is 12 and half the depth 4, so at a scale of 1 the
        // box is at least 2 * 4 * 1.25 = 10 wide.
        const float diameter =
            2 * std::max(((corner - middle) * scale).Length(), halfdepth * std::abs(scale.z) * CASCADE_MARGIN);
        const Vec3 centre = Snap(camera->matrix * middle, matrix, 2 * diameter / static_cast<float>(shadowmapsize));
        near = std::exchange(far, 2 * far);
        // The slice has moved on already, so a box that is skipped keeps its place and the next
        // ones still get their own depths.
        if (!IsFinite(centre)) continue;

        box->descriptor.cascadeDistance = near * std::abs(scale.z); // where it ends; `SetArea` sends it
        // Needed even if the snapped box stays where it was, as the view also decides the levels
        // of detail in its shadow.
        box->InvalidateShadows();
        box->SetPosition(centre, true);
        box->SetRotation(Culling::GetAim(matrix).GetQuaternion());
        box->SetArea(diameter, diameter);
        box->Sync();
    }
}

// What the linked lights take over

std::vector<std::shared_ptr<Light>> DirectionalLight::GetLinkedLights() const
{
    std::vector<std::shared_ptr<Light>> lights(cascades.begin(), cascades.end());
    for (const auto& [camera, light] : cameralights) lights.push_back(light);
    return lights;
}

void DirectionalLight::SyncLinkedLights()
{
    for (const auto& [camera, light] : cameralights) light->SetMatrix(matrix);
    // Only the direction reaches the boxes here; their positions wait for UpdateCascades, which
    // finds the changed matrix in its view.
    for (const auto& box : cascades) box->SetRotation(Culling::GetAim(matrix).GetQuaternion());
}

void DirectionalLight::SetShadowCascadeDistance(float distance)
{
    if (!Differs(descriptor.cascadeDistance, distance)) return;
    descriptor.cascadeDistance = distance;
    // The camera lights get the distance through this call. Their next UpdateCascades finds it
    // changed in the view and places the boxes anew.
    SendDescriptor();
    InvalidateShadows();
}

/// It is the camera lights that shine, so a setting that lamps gain must reach them too.
void DirectionalLight::ShareDescriptor()
{
    for (const auto& [camera, light] : cameralights)
    {
        light->descriptor = descriptor;
        light->SendDescriptor();
    }
}

void DirectionalLight::ShareShadowParameters()
{
    const Vec2 pair = GetShadowParameters();
    for (const auto& box : cascades) box->SetShadowParameters(pair.x, pair.y);
    SetCascadeShadowParameters(pair.x, pair.y, 0);
}

void DirectionalLight::SetCascadeShadowParameters(float a, float b, int cascade)
{
    if (cascade < 0 || cascade >= CASCADE_COUNT) return;
    // Kept on the sun as well, so that AddCamera can hand it to a camera light made later.
    cascadeparameters[cascade] = Vec2(a, b);
    if (!cascades.empty()) cascades[cascade]->SetShadowParameters(a, b);
    for (const auto& [camera, light] : cameralights) light->SetCascadeShadowParameters(a, b, cascade);
}

void DirectionalLight::InvalidateShadows()
{
    for (const auto& light : GetLinkedLights()) light->InvalidateShadows();
    Light::InvalidateShadows();
}

void DirectionalLight::SetHidden(bool hide)
{
    const bool changes = hide != hidden;
    Entity::SetHidden(hide);
    if (!changes) return;
    for (const auto& box : cascades) box->SetHidden(hide);
    for (const auto& [key, light] : cameralights)
    {
        const auto camera = key.lock();
        // Hiding reaches every camera light. Showing leaves out those whose camera is gone, hidden
        // or without a projection; UpdateCameras shows a light later, once it serves the camera
        // again.
        if (hide || (camera && !camera->GetHidden() && camera->GetProjectionMode() != PROJECTION_NONE))
            light->SetHidden(hide);
    }
}

void DirectionalLight::SetRenderLayers(uint32_t layers, bool recursive)
{
    if (layers == renderlayers) return;
    Light::SetRenderLayers(layers, recursive);
    for (const auto& light : GetLinkedLights()) light->SetRenderLayers(layers);
}

/// It is the camera lights that shine.
void DirectionalLight::SetColor(float r, float g, float b, float a, bool recursive)
{
    Light::SetColor(r, g, b, a, recursive);
    // The cascades are left out: they keep the colour that CreateCameraLight gave them.
    for (const auto& [camera, light] : cameralights) light->SetColor(color);
}

}
