// The lights, the probe and the decal for scripts.

#include "Core/Holdings.h"
#include "Entities/Lights/BoxLight.h"
#include "Entities/Lights/Decal.h"
#include "Entities/Lights/DirectionalLight.h"
#include "Entities/Lights/PointLight.h"
#include "Entities/Lights/Probe.h"
#include "Entities/Lights/SpotLight.h"
#include "Graphics/Materials/Material.h"
#include "Graphics/Pixmap.h"
#include "Scripting/Binding/LuaBind.h"
#include "World/World.h"

namespace Corvane
{

template<class Kind>
static std::shared_ptr<Kind> Cast(const std::shared_ptr<Entity>& entity)
{
    return std::dynamic_pointer_cast<Kind>(entity);
}

/// Only the factories make lights: they give them their mirrors' first commands.
template<class Kind>
static LuaClass<Kind, Light, Entity, Object> BindKind(lua_State* L, const char* classname, const char* cast)
{
    LuaClass<Kind, Light, Entity, Object> kind(L, classname);
    kind.Remove("new");
    LuaGlobal(L, cast, &Cast<Kind>);
    return kind;
}

void Light::BindClass(lua_State* L)
{
    LuaClass<Light, Entity, Object>(L, "LightClass")
        .Overload("SetRange", LuaAs<float, float>(&Light::SetRange), LuaAs<float>(&Light::SetRange))
        .Method("GetRange", &Light::GetRange)
        .Method("SetFalloff", &Light::SetFalloff)
        .Method("GetFalloff", &Light::GetFalloff)
        .Method("SetShadowmapSize", &Light::SetShadowmapSize)
        .Method("GetShadowmapSize", &Light::GetShadowmapSize)
        .Method("SetShadowCascadeDistance", &Light::SetShadowCascadeDistance);
    LuaGlobal(L, "Light", &Cast<Light>);
    LuaGlobal(L, "CreateDirectionalLight", [](LuaCast<World> world) { return CreateDirectionalLight(world); });
    LuaGlobal(L, "CreateSpotLight", [](LuaCast<World> world) { return CreateSpotLight(world); });
    LuaGlobalOverload(
        L, "CreatePointLight",
        LuaDefaults([](LuaCast<World> world, float range) { return CreatePointLight(world, range); }, 5.0f));
}

LuaObject BoxLight::Debug(lua_State* L) const
{
    return LuaTable(L, Light::Debug(L)).Set("area", GetArea());
}

void BoxLight::BindClass(lua_State* L)
{
    BindKind<BoxLight>(L, "BoxLightClass", "BoxLight")
        .Method("SetArea", &BoxLight::SetArea)
        .Method("GetArea", &BoxLight::GetArea);
    LuaGlobal(L, "CreateBoxLight", [](LuaCast<World> world) { return CreateBoxLight(world); });
}

void DirectionalLight::ListHoldings(Holdings& holdings) const
{
    Light::ListHoldings(holdings);
    holdings.Add(cameralights, cascades);
}

void DirectionalLight::BindClass(lua_State* L)
{
    BindKind<DirectionalLight>(L, "DirectionalLightClass", "DirectionalLight")
        .Method("SetShadowCascadeDistance", &DirectionalLight::SetShadowCascadeDistance);
}

void PointLight::BindClass(lua_State* L)
{
    BindKind<PointLight>(L, "PointLightClass", "PointLight");
}

void SpotLight::BindClass(lua_State* L)
{
    BindKind<SpotLight>(L, "SpotLightClass", "SpotLight")
        .Method("SetConeAngles", &SpotLight::SetConeAngles)
        .Method("GetConeAngles", &SpotLight::GetConeAngles);
}

void Probe::ListHoldings(Holdings& holdings) const
{
    Light::ListHoldings(holdings);
    holdings.Add(specularimages, diffuseimages, faceimages);
}

/// To scripts a probe is no light.
void Probe::BindClass(lua_State* L)
{
    LuaConstants(L, { { "CUBEMAP_POSITIVEX", CUBEMAP_POSITIVEX },
                      { "CUBEMAP_POSITIVEY", CUBEMAP_POSITIVEY },
                      { "CUBEMAP_POSITIVEZ", CUBEMAP_POSITIVEZ },
                      { "CUBEMAP_NEGATIVEX", CUBEMAP_NEGATIVEX },
                      { "CUBEMAP_NEGATIVEY", CUBEMAP_NEGATIVEY },
                      { "CUBEMAP_NEGATIVEZ", CUBEMAP_NEGATIVEZ } });
    LuaClass<Probe, Entity, Object>(L, "ProbeClass").Remove("new").Method("SetFadeDistance", &Probe::SetFadeDistance);
    LuaGlobalOverload(L, "CreateProbe", [](LuaCast<World> world) { return CreateProbe(world); });
}

void Decal::ListHoldings(Holdings& holdings) const
{
    Entity::ListHoldings(holdings);
    holdings.Add(material);
}

void Decal::BindClass(lua_State* L)
{
    LuaClass<Decal, Entity, Object>(L, "DecalClass").Remove("new").Property("material", &Decal::GetMaterial);
    LuaGlobal(L, "CreateDecal", &CreateDecal);
}

}
