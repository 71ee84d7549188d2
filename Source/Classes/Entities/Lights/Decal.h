#pragma once

#include "Entities/Entity.h"
#include "Rendering/LightDescriptor.h"

namespace Corvane
{

/// Projects a material along its z axis onto the surfaces in a box: its area wide and high, one unit deep.
///
///     auto stain = CreateDecal(world);
///     stain->SetMaterial(LoadMaterial(u"Materials/stain.mat"));
///     stain->SetPosition(hit.position);
///     stain->AlignToVector(-hit.normal);
///
/// It reaches the entities that share a decal layer with it. The other threads treat it as a light.
class Decal : public Entity
{
public:
    Decal();

    void ListHoldings(Holdings& holdings) const override;
    static void BindClass(lua_State* L);

    void SetArea(float width, float height);
    Vec2 GetArea() const { return descriptor.coneAngles; }

    void SetMaterial(std::shared_ptr<Material> material, bool recursive = false) override;
    std::shared_ptr<Material> GetMaterial() const override;
    void QueueShadowUpdate() override {}
    void UpdateBounds(int flags = BOUNDS_ALL) override;
    bool Save(nlohmann::json& object, std::shared_ptr<Stream> stream, std::shared_ptr<Scene> scene, int flags,
              std::shared_ptr<Object> extra) override;
    bool Load(nlohmann::json& object, std::shared_ptr<Stream> stream, std::shared_ptr<Scene> scene, int flags,
              std::shared_ptr<Object> extra) override;
    using Entity::Copy;
    using Entity::Instantiate;
    std::shared_ptr<Entity> Copy(std::shared_ptr<World> world, bool recursive = true, bool start = true) override;
    std::shared_ptr<Entity> Instantiate(std::shared_ptr<World> world, bool recursive = true,
                                        bool start = true) override;

private:
    friend std::shared_ptr<Decal> CreateDecal(const std::shared_ptr<World>&);

    std::shared_ptr<Entity> Duplicate(const std::shared_ptr<World>& world);
    std::shared_ptr<Render::RenderLight> GetRenderLight() const;
    void AreaChanged();

    Core::LightDescriptor descriptor;
    std::shared_ptr<Material> material;
};

std::shared_ptr<Decal> CreateDecal(const std::shared_ptr<World>& world);

}
