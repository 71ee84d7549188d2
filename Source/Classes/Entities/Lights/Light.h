#pragma once

#include "Entities/Entity.h"
#include "Rendering/CameraModes.h"
#include "Rendering/LightDescriptor.h"

#include <optional>

namespace Corvane
{

/// What point, spot, box and directional lights and probes share. All shine along their +z axis, in their colour.
///
///     auto lamp = CreatePointLight(world, 12);
///     lamp->SetColor(1, 0.8f, 0.6f);
///     lamp->SetShadowmapSize(1024);
///
/// The other threads know a light by its descriptor, which is sent whole after every change.
class Light : public Entity
{
public:
    static void BindClass(lua_State* L);

    LightType GetType() const { return descriptor.type; }
    const Core::LightDescriptor& GetDescriptor() const { return descriptor; }

    /// Whether a sphere in world space may touch what the light shines on.
    virtual bool IntersectsPoint(const Vec3& position, float radius) const = 0;

    void SetRange(float near, float far); ///< a directional light keeps its own
    void SetRange(float range);           ///< of a point, spot or box light; the near end follows
    Vec2 GetRange() const { return descriptor.range; }
    void SetFalloff(LightFalloffMode falloff);
    LightFalloffMode GetFalloff() const { return descriptor.falloff; }
    void SetProjectionMode(CameraProjectionMode mode);
    CameraProjectionMode GetProjectionMode() const { return projectionmode; }

    void SetShadowmapSize(int size); ///< a power of two; anything else is ignored
    void SendShadowmapSize();        ///< the world's shadow quality has changed
    int GetShadowmapSize() const { return shadowmapsize; }
    void SetShadowParameters(float a, float b);
    Vec2 GetShadowParameters() const { return descriptor.shadowParameters; }
    virtual void SetShadowCascadeDistance(float) {}
    float GetShadowCascadeDistance() const { return descriptor.cascadeDistance; }
    virtual void InvalidateShadows(); ///< has the shadow map drawn again

    void Unhide() { SetHidden(false); }
    void SetAuxiliaryValue(float value) { auxiliaryvalue = value; } ///< kept for the application
    float GetAuxiliaryValue() const { return auxiliaryvalue; }

    /// A new hull round the volume that the light's projection spans, in the light's own space.
    std::shared_ptr<Core::ConvexHull> BuildHull() const;

    std::shared_ptr<Render::RenderLight> GetRenderLight() const;

    // Entity

    void QueueShadowUpdate() override {}
    void UpdateMatrix(bool recursive = false) override;
    void SetMatrix(const Mat4& matrix, bool global = true) override;
    void SetHidden(bool hide) override;
    void SetShadows(bool cast) override;
    void SetRenderLayers(uint32_t layers, bool recursive = false) override;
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

    static constexpr int MAX_SHADOWMAP_SIZE = 16384; // of what is drawn, after the world's shadow quality

protected:
    Light(LightType type, const Vec2& range);

    virtual Aabb ComputeLocalBounds() const = 0;

    /// A tighter box than the one round the turned local box.
    virtual std::optional<Aabb> ComputeGlobalBounds() const { return std::nullopt; }

    /// The lights that exist for this one's sake and take over its settings.
    virtual std::vector<std::shared_ptr<Light>> GetLinkedLights() const { return {}; }
    virtual void SyncLinkedLights() {} ///< this light moved
    virtual void ShareDescriptor() {}  ///< it has changed
    virtual void ShareShadowParameters() {}

    void SendDescriptor();
    void VolumeChanged(); ///< bounds, octree, descriptor and shadow follow

    Core::LightDescriptor descriptor;
    int shadowmapsize = 512;

private:
    friend class DirectionalLight; // sets up its cascades
    friend std::shared_ptr<Light> CreateLight(const std::shared_ptr<World>&, LightType);

    static std::shared_ptr<Light> Create(const std::shared_ptr<World>& world, LightType type, bool found);
    void SendRange();
    std::shared_ptr<Entity> Duplicate(const std::shared_ptr<World>& world);

    CameraProjectionMode projectionmode = PROJECTION_PERSPECTIVE;
    float auxiliaryvalue = 0;
    Core::Weight mapweight{ Core::Resource::MEMORY };
};

/// Raises "Invalid light type" for a type that no light has.
std::shared_ptr<Light> CreateLight(const std::shared_ptr<World>& world, LightType type);

}
