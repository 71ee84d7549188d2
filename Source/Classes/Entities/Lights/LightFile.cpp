// Lights and decals in maps.

#include "Entities/KindObject.h"
#include "Entities/Lights/BoxLight.h"
#include "Entities/Lights/Decal.h"
#include "Entities/Lights/SpotLight.h"
#include "Graphics/Materials/Material.h"

namespace Corvane
{

using namespace KindObject;

static const char* GetKey(LightType type)
{
    switch (type)
    {
    case LIGHT_SPOT: return "spotlight";
    case LIGHT_BOX: return "boxlight";
    case LIGHT_DIRECTIONAL: return "directionallight";
    default: return "pointlight";
    }
}

/// Older maps spell it "spotLight", which counts first.
static const Json* FindLight(const Light& light, const Json& object)
{
    std::string key = GetKey(light.GetType());
    key[key.rfind("light")] = 'L';
    const Json* const older = Find(light, object, key.c_str());
    return older ? older : Find(light, object, GetKey(light.GetType()));
}

static constexpr std::tuple LIGHT_SETTINGS = {
    Setting{ "falloff", &Light::GetFalloff, &Light::SetFalloff },
    Setting{ "shadowcascadedistance", &Light::GetShadowCascadeDistance, &Light::SetShadowCascadeDistance },
};

bool Light::Save(Json& object, std::shared_ptr<Stream> stream, std::shared_ptr<Scene> scene, int flags,
                 std::shared_ptr<Object> extra)
{
    Json& light = object[GetKey(GetType())];
    light["shadowmapsize"] = shadowmapsize;
    light["range"] = ToNumbers(descriptor.range);
    if (GetType() == LIGHT_SPOT) light["coneangles"] = ToNumbers(descriptor.coneAngles);
    if (GetType() == LIGHT_BOX) light["area"] = ToNumbers(descriptor.coneAngles);
    SaveSettings(*this, light, LIGHT_SETTINGS);
    return Entity::Save(object, stream, scene, flags, extra);
}

bool Light::Load(Json& object, std::shared_ptr<Stream> stream, std::shared_ptr<Scene> scene, int flags,
                 std::shared_ptr<Object> extra)
{
    if (const Json* light = FindLight(*this, object))
    {
        if (const Json& size = Member(*light, "shadowmapsize"); size.is_number()) SetShadowmapSize(ToInt(size));
        if (const Json& pair = Member(*light, "range"); IsPair(pair))
            SetRange(pair[0].get<float>(), pair[1].get<float>());
        if (const Json& pair = Member(*light, "coneangles"); IsPair(pair) && GetType() == LIGHT_SPOT)
            static_cast<SpotLight*>(this)->SetConeAngles(pair[0].get<float>(), pair[1].get<float>());
        if (const Json& pair = Member(*light, "area"); IsPair(pair) && GetType() == LIGHT_BOX)
            static_cast<BoxLight*>(this)->SetArea(pair[0].get<float>(), pair[1].get<float>());
        LoadSettings(*this, *light, LIGHT_SETTINGS);
    }
    return Entity::Load(object, stream, scene, flags, extra);
}

bool Decal::Save(Json& object, std::shared_ptr<Stream> stream, std::shared_ptr<Scene> scene, int flags,
                 std::shared_ptr<Object> extra)
{
    Json& decal = object["decal"];
    decal["area"] = ToNumbers(GetArea());
    if (!SaveMaterial(decal["material"], material, scene, stream, flags)) return false;
    return Entity::Save(object, stream, scene, flags, extra);
}

bool Decal::Load(Json& object, std::shared_ptr<Stream> stream, std::shared_ptr<Scene> scene, int flags,
                 std::shared_ptr<Object> extra)
{
    if (const Json* decal = Find(*this, object, "decal"))
    {
        const Json& area = Member(*decal, "area");
        if (area.is_array() && area.size() >= 2 && area[0].is_number() && area[1].is_number())
            SetArea(area[0].get<float>(), area[1].get<float>());
        const Json& reference = Member(*decal, "material");
        const auto loaded = LoadMaterialReference(reference, scene, material);
        if (loaded || reference == 0) SetMaterial(loaded);
    }
    return Entity::Load(object, stream, scene, flags, extra);
}

}
