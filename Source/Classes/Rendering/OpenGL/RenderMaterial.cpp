/*
 * Keeps the values that shaders read of a material in a block, and its pipeline settings beside
 * it. Setters write to the block and queue an upload through Invalidate, while changed settings go
 * as a copy to a twin used for culling, so Initialize has to come before them. Textures enter the
 * block as handles, and they list the material in turn so that it can be refreshed. For drawing,
 * GetShader and GetFeatures tell what is needed, and BindTerrain or BindTextures supply the
 * textures.
 */
#include "Rendering/OpenGL/RenderMaterial.h"

#include "PluginSDK/half.h"
#include "Rendering/Culling/CullingMaterial.h"
#include "Rendering/OpenGL/RenderShader.h"
#include "Rendering/OpenGL/RenderShaderFamily.h"
#include "Rendering/OpenGL/RenderTexture.h"
#include "Rendering/OpenGL/RenderingThreadManager.h"
#include "Rendering/OpenGL/TexturePools.h"
#include "Rendering/ShaderFeatures.h"
#include "Rendering/TerrainRecords.h"

#include <algorithm>

namespace Corvane::Render
{

using Culling::CullingMaterial;

// N comes from the target alone: too many values do not compile, but too few would fill the rest
// with zeros.
template<size_t N>
static void Store(float (&target)[N], const std::array<float, N>& values)
{
    std::ranges::copy(values, target);
}

/// The twin of `DropFinish` in Surface.glsl.
static bool HasFinish(const MaterialBlock& block)
{
    const auto isset = [](const auto& values) { return std::ranges::any_of(values, [](float v) { return v != 0; }); };
    const auto isneutral = [](float factor) { return factor == 0 || factor == 1; }; // 0: not set
    const float* const specular = block.specular;
    // Specular counts as plain when its three colour factors are equal and each factor is 0 or 1:
    // (1, 1, 1, 1) and all zeros are, (0.5, 0.5, 0.5, 1) is not.
    const bool plainspecular =
        specular[0] == specular[1] && specular[1] == specular[2] && isneutral(specular[0]) && isneutral(specular[3]);
    return isset(block.emission) || isset(block.scrollSpeed) || !plainspecular || block.saturation != 1 ||
           block.occlusion != 0 || block.flags & (MaterialBlock::NOT_DIRECTIONAL | MaterialBlock::LIT_BACK_FACES);
}

void RenderMaterial::Initialize()
{
    twin = std::make_shared<CullingMaterial>();
    twin->slot = RenderingThreadManager::Get().materialslots->CreateHandle();
    // Without a free slot the index is -1.
    index = twin->slot ? twin->slot->GetID() : -1;
    // Written directly, since the twin was made just above and has not been handed to anyone;
    // later changes are posted.
    twin->settings = settings;
    Invalidate();
}

void RenderMaterial::Release()
{
    // Keeps the material alive while a visibility list may still name it.
    RenderingThreadManager::Get().released.Hold(Self());
}

void RenderMaterial::Invalidate()
{
    RenderingThreadManager::Get().QueueUpload(std::static_pointer_cast<RenderMaterial>(Self()));
}

void RenderMaterial::Reshape()
{
    Invalidate();
    // Shadows depend on the block or its textures only where these can change the outline: by
    // masking, displacement or tessellation. Otherwise a new texture leaves them as they are.
    if (settings.alphaMask || block.displacement[0] != 0 || settings.tessellation)
        Post(twin, &CullingMaterial::RefreshShadows);
}

void RenderMaterial::SendSettings()
{
    // OpenGL writes no depth while the test is off. The wish is kept apart in `depthmask`, so
    // turning the test off and on again brings writing back.
    settings.depthWrite = settings.depthTest && depthmask;
    Post(twin, &CullingMaterial::SetPipelineSettings, settings);
}

void RenderMaterial::SetFlag(uint32_t flag, bool value)
{
    block.flags = value ? block.flags | flag : block.flags & ~flag;
    Invalidate();
}

void RenderMaterial::SetColor(const Vec4& color)
{
    Store(block.color, { color.x, color.y, color.z, color.w });
    Invalidate();
    Post(twin, &CullingMaterial::SetColor, color);
}

void RenderMaterial::SetMetalness(float metalness)
{
    block.metalness = metalness;
    Invalidate();
}

void RenderMaterial::SetRoughness(float roughness)
{
    block.roughness = roughness;
    Invalidate();
}

void RenderMaterial::SetDisplacement(const Vec2& displacement)
{
    Store(block.displacement, { displacement.x, displacement.y });
    Invalidate();
    // Not left to Reshape, which looks at the new value: going from 0.2 to 0 changes the outline
    // too, but would pass for no displacement there.
    Post(twin, &CullingMaterial::RefreshShadows);
}

void RenderMaterial::SetEmission(const Vec3& emission)
{
    Store(block.emission, { emission.x, emission.y, emission.z });
    Invalidate();
}

void RenderMaterial::SetTextureScrollSpeed(const Vec3& speed)
{
    Store(block.scrollSpeed, { speed.x, speed.y, speed.z });
    Invalidate();
    // The twin learns just whether the texture moves, not how fast.
    Post(twin, &CullingMaterial::SetScrolling, speed != Vec3());
}

void RenderMaterial::SetAlphaCutoff(float cutoff)
{
    block.alphaCutoff = cutoff;
    Reshape();
    // The pipeline changes only when the cutoff crosses zero: 0 to 0.5 sends the settings, 0.3 to
    // 0.5 does not.
    if (std::exchange(settings.alphaMask, cutoff > 0) != (cutoff > 0)) SendSettings();
}

void RenderMaterial::SetSpecular(const Vec4& specular)
{
    Store(block.specular, { specular.x, specular.y, specular.z, specular.w });
    Invalidate();
}

void RenderMaterial::SetSaturation(float saturation)
{
    block.saturation = saturation;
    Invalidate();
}

void RenderMaterial::SetBlendSmoothing(float smoothing)
{
    block.blendSmoothing = smoothing;
    Invalidate();
}

void RenderMaterial::SetThickness(float thickness)
{
    block.thickness = thickness;
    Invalidate();
}

void RenderMaterial::SetOcclusion(float occlusion)
{
    // Stored as a 16-bit float, so about three decimal digits survive.
    block.occlusion = FloatToHalf(occlusion);
    Invalidate();
}

void RenderMaterial::SetNormalScale(float scale)
{
    block.normalscale = FloatToHalf(scale);
    Invalidate();
}

void RenderMaterial::SetDirectional(bool mode)
{
    SetFlag(MaterialBlock::NOT_DIRECTIONAL, !mode);
}

void RenderMaterial::SetBackFaceCullMode(bool mode)
{
    settings.cullBackFaces = mode;
    SendSettings();
    // The flag has the opposite sense: culling back faces clears it.
    SetFlag(MaterialBlock::TWO_SIDED, !mode);
}

void RenderMaterial::SetBackFaceLighting(bool mode)
{
    settings.lightBackFaces = mode;
    SendSettings();
    SetFlag(MaterialBlock::LIT_BACK_FACES, mode);
}

void RenderMaterial::SetTessellation(bool mode)
{
    settings.tessellation = mode;
    SendSettings();
    SetFlag(MaterialBlock::TESSELLATED, mode);
}

void RenderMaterial::SetDepthTest(bool mode)
{
    settings.depthTest = mode;
    SendSettings();
}

void RenderMaterial::SetDepthMask(bool mode)
{
    depthmask = mode;
    SendSettings();
}

void RenderMaterial::SetTransparent(bool mode)
{
    // Blending is recorded in three places that have to agree: here for the passes, in the
    // settings for the pipeline, and in the block's flag for the shader.
    transparent = settings.blend = mode;
    Post(twin, &CullingMaterial::SetTransparent, mode);
    SendSettings();
    SetFlag(MaterialBlock::TRANSPARENT, mode);
}

void RenderMaterial::SetShadow(bool mode)
{
    if (std::exchange(shadow, mode) == mode) return;
    Post(twin, &CullingMaterial::SetCastShadows, mode);
    SetFlag(MaterialBlock::CASTS_SHADOW, mode);
}

void RenderMaterial::SetAlwaysFill()
{
    settings.forceFill = true;
    SendSettings();
}

void RenderMaterial::SetShaderFamily(const std::shared_ptr<RenderShaderFamily>& family)
{
    // A visibility list may still name the old family, so it is handed to the released list
    // instead of being dropped here.
    RenderingThreadManager::Get().released.Hold(std::exchange(this->family, family));
    settings.shaderFamily = family;
    // 0 stands for no family.
    settings.familyNumber = family ? family->number : 0;
    SendSettings();
}

void RenderMaterial::SetTexture(const std::shared_ptr<RenderTexture>& texture, int slot)
{
    if (slot < 0 || slot >= TEXTURE_SLOTS || textures[slot] == texture) return;
    const auto old = std::exchange(textures[slot], texture);
    // The same texture may fill several slots. If it is in 0 and 2, replacing it in 0 keeps the
    // material registered for the sake of 2.
    if (old && !std::ranges::count(textures, old)) old->materials.Erase(this);
    if (texture) texture->materials.Insert(std::static_pointer_cast<RenderMaterial>(Self()));
    StoreHandle(slot);
}

void RenderMaterial::SetTerrain(TerrainSurface surface)
{
    terrain = std::move(surface);
}

void RenderMaterial::RefreshTexture(const RenderTexture& texture)
{
    // Goes on after a match, as a texture can sit in more than one slot.
    for (int slot = 0; slot < TEXTURE_SLOTS; ++slot)
        if (textures[slot].get() == &texture) StoreHandle(slot);
}

void RenderMaterial::StoreHandle(int slot)
{
    // Slots past the handles have no place in the block, and a material with terrain stores no
    // handles at all.
    if (slot >= MaterialBlock::HANDLE_COUNT || terrain) return;
    RenderTexture* const texture = textures[slot].get();
    block.textures[slot] = texture ? texture->GetHandle() : 0;
    // One bit for each slot, so slot 2 has the value 4. A texture whose handle is still 0 counts
    // as not filled.
    filledslots = block.textures[slot] ? filledslots | 1u << slot : filledslots & ~(1u << slot);

    // Set for a texture that is there but is no image. An empty slot clears it and shows by its
    // handle of 0.
    SetFlag(MaterialBlock::NO_IMAGE << slot, texture && !texture->IsImage());
    const TextureFormat format = texture ? texture->format : TEXTURE_UNKNOWN;
    if (slot == SLOT_BASE) SetFlag(MaterialBlock::ALPHA_ONLY_BASE, format == TEXTURE_ALPHA);
    if (slot == SLOT_NORMAL) SetFlag(MaterialBlock::TWO_CHANNEL_NORMALS, format == TEXTURE_BC5 || format == TEXTURE_RG);
    Reshape();
}

RenderShader* RenderMaterial::GetShader(ShaderVariant variant, bool tessellated) const
{
    const auto& fallback = RenderingThreadManager::Get().defaultmaterial;
    const RenderShaderFamily* const chosen = family ? family.get() : fallback ? fallback->family.get() : nullptr;
    // `variant` is a copy, so the caller's own stays as it was. Masking is decided here, whatever
    // was passed in.
    variant.masked = settings.alphaMask;
    return chosen ? chosen->ChooseShader(variant, tessellated) : nullptr;
}

uint32_t RenderMaterial::GetFeatures() const
{
    // The bits of the filled slots double as feature bits, and the mask drops slots that are no
    // feature.
    if (!terrain) return (filledslots & FEATURE_MAPS) | (HasFinish(block) ? uint32_t(FEATURE_FINISH) : 0);
    uint32_t features = textures[TERRAINSLOT_HOLES] ? uint32_t(FEATURE_HOLES) : 0;
    // One shader draws all layers, so it needs whatever any of them needs.
    for (const auto& layer : terrain->layers) features |= layer->GetFeatures();
    return features;
}

void RenderMaterial::BindTerrain(RenderShader& shader) const
{
    TexturePools& pools = TexturePools::Get();
    // Without room for all textures, those of all layers are added in one call and bound before
    // the draw, as a single draw may read each of them.
    if (!pools.HasRoomForAll())
    {
        std::vector<const RenderMaterial*> layers;
        for (const auto& layer : terrain->layers) layers.push_back(layer.get());
        pools.Add(layers);
        pools.Bind();
    }

    uint32_t maps = 0;
    // Tells the shader which units it can read: textures in units 0 and 3 give 9. One that has no
    // name yet counts as absent.
    for (int unit = 0; unit < BOUND_SLOTS; ++unit)
        if (textures[unit] && textures[unit]->GetName()) maps |= 1u << unit;
    shader.SetUniform("TerrainMaps", maps);
    shader.SetUniform("TerrainResolution", terrain->resolution);
    shader.SetUniform("TerrainNormalScale", terrain->normalscale);
}

void RenderMaterial::BindTextures() const
{
    // Empty slots are unbound, or the shader would see what an earlier material left in that unit.
    for (int unit = 0; unit < BOUND_SLOTS; ++unit)
        textures[unit] ? textures[unit]->Bind(unit) : RenderTexture::Unbind(unit);
}

}
