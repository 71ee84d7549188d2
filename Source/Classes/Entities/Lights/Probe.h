#pragma once

#include "Entities/Lights/Light.h"

namespace Corvane
{

class Pixmap;
class Texture;

enum CubemapFace : int32_t
{
    CUBEMAP_POSITIVEX = 0,
    CUBEMAP_NEGATIVEX = 1,
    CUBEMAP_POSITIVEY = 2,
    CUBEMAP_NEGATIVEY = 3,
    CUBEMAP_POSITIVEZ = 4,
    CUBEMAP_NEGATIVEZ = 5,
};

/// Gives what lies in its box, the unit cube scaled with the entity, its surroundings from two cube maps.
///
///     auto probe = CreateProbe(world);
///     probe->SetScale(8, 3, 6);
///     probe->SetMaps(specular, diffuse);
///
/// The maps that came from a map file are saved with it again; a copy has none.
class Probe : public Light
{
public:
    using Images = std::vector<std::shared_ptr<Pixmap>>; // of a cube map, in the order of `CreateTexture`

    Probe();

    void ListHoldings(Holdings& holdings) const override;
    static void BindClass(lua_State* L);

    void SetMaps(const std::shared_ptr<Texture>& specular, const std::shared_ptr<Texture>& diffuse);

    /// How far inside a face of the box the probe reaches its full strength.
    void SetFadeDistance(float distance, CubemapFace face);
    float GetFadeDistance(CubemapFace face) const;

    bool IntersectsPoint(const Vec3& position, float radius) const override;
    bool Save(nlohmann::json& object, std::shared_ptr<Stream> stream, std::shared_ptr<Scene> scene, int flags,
              std::shared_ptr<Object> extra) override;
    bool Load(nlohmann::json& object, std::shared_ptr<Stream> stream, std::shared_ptr<Scene> scene, int flags,
              std::shared_ptr<Object> extra) override;

    Images specularimages, diffuseimages;              // as last loaded
    std::array<std::shared_ptr<Pixmap>, 6> faceimages; // what older map files hold instead

private:
    Aabb ComputeLocalBounds() const override;
};

std::shared_ptr<Probe> CreateProbe(const std::shared_ptr<World>& world);

}
