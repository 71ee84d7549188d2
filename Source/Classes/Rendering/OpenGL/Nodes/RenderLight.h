#pragma once

#include "Rendering/LightDescriptor.h"
#include "Rendering/OpenGL/Nodes/RenderCamera.h"
#include "Rendering/ShadowFreshness.h"

namespace Corvane::Culling
{
class CameraVisibilityList;
class CullingLight;
}

namespace Corvane::Render
{

/// The mirror of a light, a probe or a decal. It is a camera whose pictures are the faces of its shadow map.
///
///     if (!light->PrepareMaps(view)) return;
///     light->UpdateMatrices({}, false);
///     for (int face = 0; face < light->CountFaces(); face++) DrawShadow(light->shadowBuffers[face], face);
///
/// A directional light has no map of its own: its cascades are box lights that are linked to it.
class RenderLight : public RenderCamera
{
public:
    using FaceBuffers = std::array<std::shared_ptr<RenderBuffer>, 6>;

    RenderLight();
    ~RenderLight() override;

    // Commands.
    void Initialize(const std::shared_ptr<RenderWorld>& world, LightType type);
    void Release() override;
    void SetDescriptor(const Core::LightDescriptor& descriptor);
    void SetStatic(bool value) override;
    void SetShadows(bool value) override;
    void SetShadowmapSize(int size);
    void InvalidateShadow();
    void SetMaterial(const std::shared_ptr<RenderMaterial>& material); ///< of a decal
    void SetProbeTextures(const std::shared_ptr<RenderTexture>& diffuse,
                          const std::shared_ptr<RenderTexture>& specular);

    /// Gives a directional light its next cascade, which from now on lights nothing itself.
    void SetLinkedLight(const std::shared_ptr<RenderLight>& cascade);

    /// No other camera sees this light, and its shadows show the levels of detail that this camera sees.
    void SetOwnerCamera(const std::shared_ptr<RenderCamera>& camera);

    // For the rendering thread.
    bool IsLight() const override { return true; }
    int CountFaces() const { return descriptor.type == LIGHT_POINT ? 6 : 1; }
    bool PrepareMaps(const Culling::CameraVisibilityList& casters);     ///< false when they cannot be drawn
    void UpdateMatrices(const iVec2& targetsize, bool window) override; ///< only when the map is about to be drawn
    void LeaveOut(bool value); ///< of a cascade: the sun's record does not name it until its map is drawn again
    bool HasLeftMap() const;   ///< likewise: its camera has gone too far for what the map shows
    void BuildRecord(std::byte* record) override;
    void MarkStaticCacheDrawn(const Culling::CameraVisibilityList& casters); ///< later lists leave the static ones out
    void Follow(const RenderMaterial& material) const; ///< its map is drawn again when that changes its shadow
    void KeepAwake(); ///< its map shows what may change without a word; a cascade is drawn anew

    // For ShadowMaps.
    int GetMapSize(int halvings) const;
    uint64_t CountMapBytes(int halvings) const; ///< with the cache, if there is one
    void SetHalvings(int value);                ///< smaller from now on, larger when it is drawn
    void GiveUpMaps();                          ///< at once: no list that is yet to be drawn names the light
    bool TakeMap(RenderLight& other);           ///< likewise of the other one; false when it has one or needs another

    struct Sighting
    {
        uint64_t list = 0;   // the last one of a camera that saw the light
        bool inView = false; // that was its world's last one
        float distance = 0;  // from the nearest camera, in ranges of the light
    };
    Sighting sighting;
    int halvings = 0; // of the map's size, for want of room

    // To be read on the rendering thread.
    Core::LightDescriptor descriptor; // with the last range and angles that were sound
    int shadowMapSize = 1024;
    FaceBuffers shadowBuffers, staticShadowBuffers;            // all empty without a map; the second ones are a cache
    std::shared_ptr<RenderTexture> shadowMap, staticShadowMap; // what they draw into, a layer for each face
    MapAge age;
    std::unique_ptr<Culling::CameraVisibilityList> casters; // as last listed, when the list that is drawn lacks them
    std::weak_ptr<RenderCamera> followCamera;
    std::vector<std::shared_ptr<RenderLight>> linkedLights; // the cascades of a sun
    std::shared_ptr<RenderTexture> probeDiffuse, probeSpecular;
    std::shared_ptr<RenderMaterial> decalMaterial;

private:
    std::shared_ptr<Culling::CullingLight> GetLightTwin() const;
    std::shared_ptr<RenderTexture> CreateShadowMap(int size, int flags, FaceBuffers& faces) const;
    int CountSpareTexels() const;
    int ChooseMapSize() const;
    void CreateMap(int size);
    void PrepareCache();
    void ShrinkMap(int size);
    void DropMaps();
    void DrawAnew(); ///< all casters come with the next list that shows the light; until then it keeps its map
    Mat4 GetShadowView(const Mat4& place) const;
    LightRecord MakeLightRecord() const;
    ProbeRecord MakeProbeRecord() const;

    Mat4 shadowView;
    Mat4 listedMatrix;              // where the casters of the next map were looked for
    std::weak_ptr<RenderLight> sun; // of a cascade
    bool mapRefused = false;        // by the driver; not asked for again until something changes
};

}
