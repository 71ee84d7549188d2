#pragma once

#include "Entities/Lights/Light.h"

#include <map>

namespace Corvane
{

class BoxLight;
class Camera;
class Framebuffer;

/// A sun: it lights the whole world along its +z axis.
///
///     auto sun = CreateDirectionalLight(world);
///     sun->SetRotation(45, 30, 0);
///     sun->SetShadowCascadeDistance(8); // shadows reach eight times as far
///
/// Shadows depend on the view, so the light keeps a *camera light* for every camera: a second directional light with
/// the same settings and four box lights, its *cascades*. Each covers a slice of the view twice as deep as the last.
class DirectionalLight : public Light
{
public:
    static constexpr int CASCADE_COUNT = 4;

    DirectionalLight();

    void ListHoldings(Holdings& holdings) const override;
    static void BindClass(lua_State* L);

    void SetShadowCascadeDistance(float distance) override; ///< the depth at which the first cascade ends
    void SetCascadeShadowParameters(float a, float b, int cascade);

    /// The world's frame: gives these cameras the camera lights that they lack and moves all cascades to their views.
    void UpdateCameras(const std::vector<std::shared_ptr<Camera>>& cameras, const std::shared_ptr<Framebuffer>& frame);

    void AddCamera(const std::shared_ptr<Camera>& camera);
    void RemoveCamera(const Camera* camera); ///< and those that are gone
    std::shared_ptr<DirectionalLight> GetCameraLight(const std::shared_ptr<Camera>& camera) const;

    // Of a camera light

    void UpdateCascades(const std::shared_ptr<Camera>& camera, const std::shared_ptr<Framebuffer>& frame);
    const std::vector<std::shared_ptr<BoxLight>>& GetCascades() const { return cascades; }

    bool IntersectsPoint(const Vec3&, float) const override { return true; }
    void InvalidateShadows() override;
    void SetHidden(bool hide) override;
    void SetRenderLayers(uint32_t layers, bool recursive = false) override;
    void SetColor(float r, float g, float b, float a = 1, bool recursive = false) override;
    using Light::SetColor;

private:
    Aabb ComputeLocalBounds() const override { return Aabb(); }
    std::vector<std::shared_ptr<Light>> GetLinkedLights() const override;
    void SyncLinkedLights() override;
    void ShareDescriptor() override;
    void ShareShadowParameters() override;

    bool Serves(const Camera& camera) const;
    static std::shared_ptr<DirectionalLight> CreateCameraLight(const std::shared_ptr<Camera>& camera);

    std::map<std::weak_ptr<Camera>, std::shared_ptr<DirectionalLight>, std::owner_less<>> cameralights;

    /// All that places the cascades of a camera light, and chooses the levels of detail that they show.
    struct CascadeView
    {
        Mat4 camera, light;
        CameraProjectionMode mode;
        float zoom, distance;
        iVec2 size;
        int texels;

        bool operator==(const CascadeView&) const = default;
    };

    std::vector<std::shared_ptr<BoxLight>> cascades; // nearest first
    std::optional<CascadeView> cascadeview;          // they stand where it wants them
    std::array<Vec2, CASCADE_COUNT> cascadeparameters;
};

std::shared_ptr<DirectionalLight> CreateDirectionalLight(const std::shared_ptr<World>& world);

}
