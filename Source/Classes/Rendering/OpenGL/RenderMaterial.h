#pragma once

#include "Math/Vectors/Vec2.h"
#include "Math/Vectors/Vec3.h"
#include "Math/Vectors/Vec4.h"
#include "Math/Vectors/iVec2.h"
#include "Rendering/MaterialBlock.h"
#include "Rendering/Mirror.h"
#include "Rendering/RenderPipelineSettings.h"
#include "Rendering/ShaderVariant.h"

#include <array>
#include <optional>
#include <vector>

namespace Corvane::Culling
{
class CullingMaterial;
}

namespace Corvane::Render
{

class RenderShader;
class RenderShaderFamily;
class RenderTexture;

/// A material on the rendering thread: its record for the shaders, its textures and the state in which it is drawn.
///
/// Every change enters it among the manager's changed materials, whose blocks are uploaded once a frame.
class RenderMaterial : public Mirror
{
public:
    static constexpr int TEXTURE_SLOTS = 32;
    static constexpr int BOUND_SLOTS = 8; // that a family without handles finds on the units of their numbers

    /// What the material of a terrain has beyond others. Its own textures are the terrain's maps, which are bound to
    /// units and take no handles; what is seen are the materials of the layers.
    struct TerrainSurface
    {
        std::vector<std::shared_ptr<RenderMaterial>> layers{};
        iVec2 resolution;
        Vec3 normalscale; // that the normal map was made for
    };

    void Initialize();
    void Release(); ///< its index is free again once no visibility list names it

    void SetColor(const Vec4& color);
    void SetMetalness(float metalness);
    void SetRoughness(float roughness);
    void SetDisplacement(const Vec2& displacement);
    void SetEmission(const Vec3& emission);
    void SetTextureScrollSpeed(const Vec3& speed);
    void SetAlphaCutoff(float cutoff);      ///< 0: no mask
    void SetSpecular(const Vec4& specular); ///< with the glossiness as w
    void SetSaturation(float saturation);
    void SetBlendSmoothing(float smoothing);
    void SetThickness(float thickness);
    void SetOcclusion(float occlusion);
    void SetNormalScale(float scale);
    void SetDirectional(bool mode);
    void SetBackFaceCullMode(bool mode);
    void SetBackFaceLighting(bool mode);
    void SetTessellation(bool mode);
    void SetDepthTest(bool mode);
    void SetDepthMask(bool mode);
    void SetTransparent(bool mode);
    void SetShadow(bool mode);
    void SetAlwaysFill();
    void SetShaderFamily(const std::shared_ptr<RenderShaderFamily>& family); ///< none: the default one, when drawn
    void SetTexture(const std::shared_ptr<RenderTexture>& texture, int slot);
    void SetTerrain(TerrainSurface surface);           ///< first before any texture
    void RefreshTexture(const RenderTexture& texture); ///< takes its handle anew

    /// Of its own family, else of the default material's; `masked` is the material's. Null when there is none.
    RenderShader* GetShader(ShaderVariant variant, bool tessellated = false) const;
    void BindTextures() const; ///< for a family without handles

    void BindTerrain(RenderShader& shader) const; ///< its layers' textures, and the uniforms that tell of its maps
    uint32_t GetFeatures() const;                 ///< the ShaderFeatures that it needs

    int GetIndex() const { return index; } ///< -1 before `Initialize`. Any thread may ask

    MaterialBlock block;
    uint32_t filledslots = 0; // a bit for each slot that has a handle
    RenderPipelineSettings settings;
    std::array<std::shared_ptr<RenderTexture>, TEXTURE_SLOTS> textures;
    std::shared_ptr<RenderShaderFamily> family;
    std::shared_ptr<Culling::CullingMaterial> twin;
    std::optional<TerrainSurface> terrain;
    bool transparent = false, shadow = true;

private:
    void SetFlag(uint32_t flag, bool value);
    void StoreHandle(int slot);
    void Invalidate();
    void Reshape(); ///< after a change to what cuts its holes or moves its points
    void SendSettings();

    std::atomic<int> index = -1;
    bool depthmask = true;
};

}
