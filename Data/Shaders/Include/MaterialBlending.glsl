// How up to four materials share a point of a mesh.

#ifndef MATERIALBLENDING_GLSL
#define MATERIALBLENDING_GLSL

#include "Textures.glsl"
#include "View.glsl"

// `maps` is a constant: the slots that can hold a texture at all.
bool HasSlot(uint material, int slot, int maps)
{
    if ((maps >> slot & 1) == 0 || !HasTexture(MATERIAL_TEXTURE(material, slot))) return false;
    return BINDLESS_TEXTURES == 0 || (MATERIAL(material).flags & MATERIAL_NO_IMAGE << slot) == 0u;
}

// After hours the whole way would be too far for the precision of texture coordinates.
vec2 ScrollTexCoords(uint material, vec2 uv, int features)
{
    if ((features & FEATURE_FINISH) == 0) return uv;
    return uv + fract(MATERIAL(material).scrollSpeed.xy * GetSeconds() / 64.0) * 64.0;
}

// A half for a material without a height map.
vec4 ReadHeights(uvec4 materials, uint count, vec2 uv)
{
    vec4 heights = vec4(0.5);
    for (uint i = 0u; i < max(count, 1u); i++)
    {
        uint material = materials[i];
        if (!HasSlot(material, SLOT_DISPLACEMENT, FEATURES)) continue;
        uvec2 map = MATERIAL_TEXTURE(material, SLOT_DISPLACEMENT);
        heights[i] = SampleTextureLevel(map, ScrollTexCoords(material, uv, FEATURES), 0.0).r;
    }
    return heights;
}

// Shares that add up to 1. With a smoothing of 1 they are the weights; towards 0 the highest material takes all.
vec4 SharpenShares(vec4 weights, vec4 heights, float smoothing)
{
    float hardness = 1.0 - clamp(smoothing, 0.01, 1.0);
    vec4 scores = weights * mix(vec4(1.0), heights + 0.1, hardness);
    float best = max(max(scores.x, scores.y), max(scores.z, scores.w));
    vec4 shares = max(scores - best * hardness, 0.0);
    return shares / max(dot(shares, vec4(1.0)), 1e-8);
}

// The weights are those of slots 1 to 3; slot 0 gets the rest. The edge is as soft as the materials that meet there.
vec4 GetShares(uvec4 materials, uint count, vec3 weights, vec4 heights)
{
    weights *= vec3(greaterThan(uvec3(count), uvec3(1u, 2u, 3u))) * vec3(notEqual(materials.yzw, uvec3(0u)));
    vec4 all = vec4(max(1.0 - dot(weights, vec3(1.0)), 0.0), weights);
    float smoothing = 0.0;
    for (int i = 0; i < 4; i++) smoothing += MATERIAL(materials[i]).blendSmoothing * all[i];
    return SharpenShares(all, heights, smoothing / dot(all, vec4(1.0)));
}

#endif
