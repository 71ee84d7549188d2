/*
 * Creates lights by type and keeps their render lights in step with them through posted calls.
 * Create does the shared setup, and CreateLight also lists a sun with its world. Setters such as
 * SetRange store a value and skip one that is already there; a change of volume runs through
 * VolumeChanged and UpdateBounds to SendDescriptor, which posts the descriptor with the new
 * bounds. Where a light has linked lights, hooks such as SyncLinkedLights and ShareDescriptor pass
 * the change on.
 */
#include "Entities/Lights/Light.h"

#include "Brushes/ConvexHull.h"
#include "Entities/Cameras/Frustum.h"
#include "Entities/Lights/BoxLight.h"
#include "Entities/Lights/DirectionalLight.h"
#include "Entities/Lights/PointLight.h"
#include "Entities/Lights/Probe.h"
#include "Entities/Lights/SpotLight.h"
#include "Files/System.h"
#include "Math/Math.h"
#include "Rendering/OpenGL/Nodes/RenderLight.h"
#include "World/World.h"

#include <bit>

namespace Corvane
{

using Render::RenderLight;

static std::shared_ptr<Light> Construct(LightType type)
{
    switch (type)
    {
    case LIGHT_PROBE: return std::make_shared<Probe>();
    case LIGHT_SPOT: return std::make_shared<SpotLight>();
    case LIGHT_BOX: return std::make_shared<BoxLight>();
    case LIGHT_POINT: return std::make_shared<PointLight>();
    case LIGHT_DIRECTIONAL: return std::make_shared<DirectionalLight>();
    default: RuntimeError("Invalid light type");
    }
}

std::shared_ptr<Light> CreateLight(const std::shared_ptr<World>& world, LightType type)
{
    const auto light = Light::Create(world, type, true);
    if (world && type == LIGHT_DIRECTIONAL)
        world->directionallights.Add(std::static_pointer_cast<DirectionalLight>(light));
    return light;
}

/// Those that nobody finds are the lights that a sun keeps for its cameras. They give no cameras lights of their own.
std::shared_ptr<Light> Light::Create(const std::shared_ptr<World>& world, LightType type, bool found)
{
    const auto light = Construct(type);
    light->found = found;
    // Posted ahead of the settings below. AddToWorld likewise comes before SendShadowmapSize,
    // which sends nothing while the light has no world.
    if (world) Post(light->GetRenderLight(), &RenderLight::Initialize, world->renderworld, type);
    light->AddToWorld(world, found);
    light->SetRenderable(1);
    light->SetRenderLayers(~0u);
    if (world) world->lights.Add(light);
    if (type == LIGHT_BOX) light->SetProjectionMode(PROJECTION_ORTHOGRAPHIC);
    light->SendShadowmapSize();
    if (type != LIGHT_DIRECTIONAL) light->SendRange();
    light->VolumeChanged();
    return light;
}

Light::Light(LightType type, const Vec2& range)
{
    rendernode = std::make_shared<RenderLight>();
    descriptor.type = type;
    descriptor.range = range;
    castshadows = true;
    collisiontype = COLLISION_NONE;
    lightcount = 1;
    occlusionculling = type != LIGHT_PROBE && type != LIGHT_DIRECTIONAL;
}

std::shared_ptr<RenderLight> Light::GetRenderLight() const
{
    return std::static_pointer_cast<RenderLight>(rendernode);
}

void Light::SendDescriptor()
{
    // Copied at the last moment, since the descriptor is sent whole, and one assigned by Duplicate
    // or ShareDescriptor still carries another light's bounds.
    descriptor.bounds = bounds;
    Post(GetRenderLight(), &RenderLight::SetDescriptor, descriptor);
    ShareDescriptor();
}

// The volume

void Light::SetRange(float near, float far)
{
    if (GetType() == LIGHT_DIRECTIONAL || !Differs(descriptor.range, Vec2(near, far))) return;
    descriptor.range = Vec2(near, far);
    VolumeChanged();
    SendRange();
}

void Light::SetRange(float range)
{
    // A range of 20 gives a spot or point light 0.2 to 20, and a box light 0 to 20. Other types
    // ignore it.
    if (GetType() == LIGHT_SPOT || GetType() == LIGHT_POINT) SetRange(range * 0.01f, range);
    if (GetType() == LIGHT_BOX && !std::isnan(range)) SetRange(0, range);
}

void Light::SendRange()
{
    Post(GetRenderLight(), &RenderLight::SetRange, descriptor.range.x, descriptor.range.y);
}

void Light::SetFalloff(LightFalloffMode falloff)
{
    if (std::exchange(descriptor.falloff, falloff) != falloff) SendDescriptor();
}

void Light::SetProjectionMode(CameraProjectionMode mode)
{
    projectionmode = mode;
    Post(GetRenderLight(), &RenderLight::SetProjectionMode, mode);
}

void Light::VolumeChanged()
{
    // The order counts: the octree files the light by its bounds, so these come first.
    UpdateBounds();
    UpdateOctree();
    InvalidateShadows();
}

/// Settings such as a negative range give corners that are the wrong way round, not-a-number gives none.
static std::optional<Aabb> Sorted(const std::optional<Aabb>& box)
{
    // A box from z 10 to 0 becomes 0 to 10. Testing the difference finds a bad value in either
    // corner at once, as even infinity minus infinity is not a number.
    if (!box || !IsFinite(box->max - box->min)) return std::nullopt;
    return Aabb(Min(box->min, box->max), Max(box->min, box->max));
}

void Light::UpdateBounds(int flags)
{
    if (flags & BOUNDS_LOCAL)
    {
        localbounds = Sorted(ComputeLocalBounds()).value_or(Aabb());
        QueueBounds(BOUNDS_LOCAL);
    }
    if (flags & BOUNDS_GLOBAL)
    {
        if (const auto box = Sorted(ComputeGlobalBounds()))
        {
            bounds = *box;
            QueueBounds(BOUNDS_GLOBAL);
            InvalidateRecursiveBounds();
        }
        else
            Entity::UpdateBounds(BOUNDS_GLOBAL);
        SendDescriptor();
    }
    // The local and global boxes are done, so only the recursive flag is left for the base method;
    // with all flags it would compute them again.
    Entity::UpdateBounds(flags & BOUNDS_RECURSIVE);
}

std::shared_ptr<Core::ConvexHull> Light::BuildHull() const
{
    // The unit box only lends its shape of faces and edges; its corners are moved to the
    // frustum's.
    const auto hull = Core::CreateBoxConvexHull(1, 1, 1);
    SetFrustumCorners(*hull, GetFrustumCorners(projectionmode, descriptor.range, 1));
    return hull;
}

void Light::UpdateMatrix(bool recursive)
{
    Entity::UpdateMatrix(recursive);
    SyncLinkedLights();
    // A light without shadows can skip this, as SetShadows invalidates them when it is switched
    // back on.
    if (castshadows) InvalidateShadows();
}

void Light::SetMatrix(const Mat4& matrix, bool global)
{
    Entity::SetMatrix(matrix, global);
    SyncLinkedLights();
    InvalidateShadows();
}

void Light::SetHidden(bool hide)
{
    const bool changes = hide != hidden;
    Entity::SetHidden(hide);
    if (changes && !GetHidden(true)) InvalidateShadows();
}

// Shadows

void Light::InvalidateShadows()
{
    Post(GetRenderLight(), &RenderLight::InvalidateShadow);
}

void Light::SetShadows(bool cast)
{
    if (cast == castshadows) return;
    Entity::SetShadows(cast);
    for (const auto& light : GetLinkedLights()) light->SetShadows(cast);
    InvalidateShadows();
}

/// They also choose what casts the light's shadow.
void Light::SetRenderLayers(uint32_t layers, bool recursive)
{
    if (layers == renderlayers) return;
    Entity::SetRenderLayers(layers, recursive);
    InvalidateShadows();
}

void Light::SetShadowmapSize(int size)
{
    // Only powers of two pass: 1024 is taken and 1000 ignored. Sizes below 1 are turned away
    // first, so the cast never sees a negative one.
    if (size == shadowmapsize || size < 1 || !std::has_single_bit(static_cast<unsigned>(size))) return;
    shadowmapsize = size;
    SendShadowmapSize();
    for (const auto& light : GetLinkedLights()) light->SetShadowmapSize(size);
    InvalidateShadows();
}

/// A quality of 1 doubles it.
void Light::SendShadowmapSize()
{
    const auto world = GetWorld();
    if (!world) return;
    // A size of 1024 gives 1024 texels a side at a quality of 0.5 and 2048 at 1, up to the
    // maximum. Not-a-number ends as 1, since fmax then returns its other argument.
    const float texels = 2 * world->GetShadowQuality() * static_cast<float>(shadowmapsize);
    const int side = Round(std::fmin(std::fmax(texels, 1.0f), 1.0f * MAX_SHADOWMAP_SIZE));
    // The size in bytes, with six faces for a point light. sizeof stands first so that the whole
    // product is computed as size_t and not as int.
    mapweight.Set(sizeof(float) * side * side * (GetType() == LIGHT_POINT ? 6 : 1));
    Post(GetRenderLight(), &RenderLight::SetShadowmapSize, side);
}

void Light::SetShadowParameters(float a, float b)
{
    if (!Differs(descriptor.shadowParameters, Vec2(a, b))) return;
    descriptor.shadowParameters = Vec2(a, b);
    SendDescriptor();
    // The qualified call leaves linked lights alone: ShareShadowParameters hands the pair on, and
    // a light that it changes invalidates its own shadow.
    Light::InvalidateShadows();
    ShareShadowParameters();
}

// Copies

std::shared_ptr<Entity> Light::Copy(std::shared_ptr<World> world, bool recursive, bool start)
{
    return FinishCopy(Duplicate(world), COPY_DEEP, recursive, start);
}

std::shared_ptr<Entity> Light::Instantiate(std::shared_ptr<World> world, bool recursive, bool start)
{
    return FinishCopy(Duplicate(world), COPY_INSTANCE, recursive, start);
}

std::shared_ptr<Entity> Light::Duplicate(const std::shared_ptr<World>& world)
{
    const auto copy = CreateLight(world, GetType());
    CopyProperties(copy);
    copy->SetProjectionMode(projectionmode);
    copy->SetRange(descriptor.range.x, descriptor.range.y);
    copy->SetShadowParameters(descriptor.shadowParameters.x, descriptor.shadowParameters.y);
    copy->SetShadowmapSize(shadowmapsize);
    // Assigned after the setters, which compare with the copy's descriptor and would otherwise
    // find nothing to send. VolumeChanged then posts it with the copy's own bounds.
    copy->descriptor = descriptor;
    copy->VolumeChanged();
    return copy;
}

}
