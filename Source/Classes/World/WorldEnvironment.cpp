/*
 * Holds the settings for a scene's looks. Most setters keep the value here, for the getters, and
 * post it to the `renderworld` mirror, but only if it has changed. Those that bear on shadows also
 * invalidate them in the lights. `RecordStats` reaches the physics mirror too, and `AddHook`
 * passes two of the hook ids on to the renderer.
 */
#include "World/World.h"

#include "Entities/Lights/Light.h"
#include "Files/System.h"
#include "Graphics/Materials/Texture.h"
#include "Math/Math.h"
#include "Physics/Simulation/PhysicsThreadManager.h"
#include "Physics/Simulation/PhysicsWorld.h"
#include "Rendering/OpenGL/Nodes/RenderWorld.h"

#include <utility>

namespace Corvane
{

using Render::RenderWorld;

namespace
{

void CheckEnvironmentIndex(int index)
{
    if (index < 0 || index >= RenderWorld::ENVIRONMENT_MAP_COUNT) RuntimeError(u"Index out of range");
}

}

void World::SetEnvironmentMap(std::shared_ptr<Texture> texture, int index)
{
    CheckEnvironmentIndex(index);
    if (texture == environmentmaps[index]) return;
    InitEnvironment();
    environmentmaps[index] = texture;
    // Indices 0 to 2 take cubemaps alone; from 3 on, any type of texture passes. A null skips the
    // test and is posted as null.
    if (texture && index <= ENVIRONMENTMAP_SPECULAR && texture->GetType() != TEXTURE_CUBE)
        return Print(u"Error: Environment map must be a cubemap.");
    Post(renderworld, &RenderWorld::SetEnvironmentMap, texture ? texture->render : nullptr, index);
}

std::shared_ptr<Texture> World::GetEnvironmentMap(int index) const
{
    CheckEnvironmentIndex(index);
    return environmentmaps[index];
}

void World::SetAmbientLight(const Vec3& color)
{
    if (!Differs(color, ambientlight)) return;
    ambientlight = color;
    Post(renderworld, &RenderWorld::SetAmbientLight, color);
}

void World::SetIblIntensity(float intensity)
{
    if (!Differs(intensity, iblintensity)) return;
    iblintensity = intensity;
    Post(renderworld, &RenderWorld::SetIblIntensity, intensity);
}

void World::SetShadowQuality(float quality)
{
    // Written this way round, the test turns away NaN as well, which `quality <= 0` would let
    // through.
    if (!(quality > 0)) return Print(u"Error: Shadow map quality must be greater than zero");
    if (std::exchange(shadowquality, quality) == quality) return;
    for (const auto& light : lights.Lock())
    {
        light->SendShadowmapSize();
        light->InvalidateShadows();
    }
    Post(renderworld, &RenderWorld::SetShadowQuality, quality);
}

void World::SetTessellation(float value)
{
    // Negative values and NaN become 0. A NaN that was kept would differ from itself, and so
    // invalidate the shadows in every call.
    value = value > 0 ? value : 0;
    if (std::exchange(tessellation, value) == value) return;
    for (const auto& light : lights.Lock()) light->InvalidateShadows();
    Post(renderworld, &RenderWorld::SetTessellation, value);
}

void World::SetLightingMode(int mode)
{
    // The range is tested before the exchange, so a bad mode leaves the old one in place.
    if (mode < 0 || mode > 2 || std::exchange(lightingmode, mode) == mode) return;
    for (const auto& light : lights.Lock())
        if (light->GetShadows()) light->InvalidateShadows();
}

void World::SetPaintBrushPosition(const Vec4& position)
{
    Post(renderworld, &RenderWorld::SetPaintBrushPosition, position);
}

void World::SetRenderParameters(float value, int count)
{
    Post(renderworld, &RenderWorld::SetExtraParameters, value, count);
}

void World::RecordStats(bool enable)
{
    if (std::exchange(statsenabled, enable) == enable) return;
    physicsmanager->Post(physicsworld, &Physics::PhysicsWorld::RecordStats, enable);
    Post(renderworld, &RenderWorld::RecordStats, enable);
}

void World::AddHook(HookID id, HookFunction callback, std::shared_ptr<Object> extra)
{
    constexpr int BEFORE_PASS = 3, AFTER_PASS = 4;
    if (id != BEFORE_PASS && id != AFTER_PASS) return Object::AddHook(id, callback, std::move(extra));

    using Operation = void (Object::*)(HookID, HookFunction, std::shared_ptr<Object>);
    // `AddHook` is overloaded, so the cast has to pick the one that the command calls on the
    // mirror.
    Post(renderworld, Operation(&Object::AddHook), id, callback, std::move(extra));
    for (const auto& light : lights.Lock()) light->InvalidateShadows();
}

}
