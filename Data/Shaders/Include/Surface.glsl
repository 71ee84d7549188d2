// What a material makes of a point, before any light falls on it. For fragment stages.

#ifndef SURFACE_GLSL
#define SURFACE_GLSL

#include "MaterialBlending.glsl"

// Where on a mesh a pixel lies.
struct Place
{
    vec3 position;
    vec3 normal;    // of the geometry, on the side that is seen
    vec3 tangent;   // where u grows
    vec3 bitangent; // where v grows: down in a picture
    vec2 uv;
};

// Colours are linear.
struct Surface
{
    vec4 color;
    vec3 normal;
    vec3 emission;
    vec3 reflectance; // straight on, of what is no metal
    float metalness;
    float roughness;
    float occlusion; // 1: none
    float thickness;
    uint flags; // of its material
};

// How a material's textures are read.
struct Lookup
{
    vec2 uv, dx, dy;
    bool varies; // a constant: neighbouring pixels may have other materials. Only then dx and dy count
    int maps;    // a constant: the bits of FEATURE_MATERIAL that the material can need at all
};

vec4 ReadMap(uint material, int slot, Lookup lookup, vec4 missing)
{
    if (!HasSlot(material, slot, lookup.maps)) return missing;
    uvec2 map = MATERIAL_TEXTURE(material, slot);
    vec2 uv = ScrollTexCoords(material, lookup.uv, lookup.maps);
    return lookup.varies ? SampleVarying(map, uv, lookup.dx, lookup.dy) : SampleTexture(map, uv);
}

vec4 ReadColor(uint material, Lookup lookup, vec4 tint)
{
    vec4 color = MATERIAL(material).color * tint;
    if (HasSlot(material, SLOT_BASE, lookup.maps))
    {
        vec4 texel = ReadMap(material, SLOT_BASE, lookup, vec4(1.0));
        bool alphaOnly = (MATERIAL(material).flags & MATERIAL_ALPHA_ONLY_BASE) != 0u;
        color *= vec4(alphaOnly ? vec3(1.0) : DecodeColor(texel.rgb), texel.a);
    }
    color.a *= ReadMap(material, SLOT_OPACITY, lookup, vec4(1.0)).r;
    if ((lookup.maps & FEATURE_FINISH) == 0) return vec4(max(color.rgb, 0.0), color.a);
    vec3 grey = vec3(dot(color.rgb, vec3(0.2126, 0.7152, 0.0722)));
    return vec4(max(mix(grey, color.rgb, MATERIAL(material).saturation), 0.0), color.a);
}

vec3 ReadNormal(uint material, Lookup lookup, Place place, float scale)
{
    if (!HasSlot(material, SLOT_NORMAL, lookup.maps)) return place.normal;
    vec3 bent = ReadMap(material, SLOT_NORMAL, lookup, vec4(0.0)).xyz * 2.0 - 1.0;
    if ((MATERIAL(material).flags & MATERIAL_TWO_CHANNEL_NORMALS) != 0u)
        bent.z = sqrt(max(1.0 - dot(bent.xy, bent.xy), 0.0));
    return normalize((place.tangent * bent.x - place.bitangent * bent.y) * scale + place.normal * max(bent.z, 1e-4));
}

// What a material has whose rarer settings are left alone. As constants they cost nothing, here or in the lighting.
void DropFinish(inout Surface surface)
{
    surface.emission = vec3(0.0);
    surface.reflectance = vec3(0.04);
    surface.occlusion = 1.0;
    surface.flags = 0u;
}

Surface ReadSurface(uint material, Lookup lookup, Place place, vec4 tint)
{
    vec2 strengths = unpackHalf2x16(MATERIAL(material).occlusionNormalScale);
    bool finished = (lookup.maps & FEATURE_FINISH) != 0;
    vec4 specular = finished ? MATERIAL(material).specular : vec4(0.0);
    vec4 factors = ReadMap(material, SLOT_METALLIC_ROUGHNESS, lookup, vec4(1.0));
    float roughness = MATERIAL(material).roughness * factors.g;

    Surface surface;
    surface.color = ReadColor(material, lookup, tint);
    surface.normal = ReadNormal(material, lookup, place, strengths.y);
    surface.emission = MATERIAL(material).emission;
    if (HasSlot(material, SLOT_EMISSION, lookup.maps))
        surface.emission *= DecodeColor(ReadMap(material, SLOT_EMISSION, lookup, vec4(1.0)).rgb);
    surface.reflectance = 0.04 * (specular.rgb == vec3(0.0) ? vec3(1.0) : specular.rgb);
    surface.metalness = clamp(MATERIAL(material).metalness * factors.b, 0.0, 1.0);
    surface.roughness = clamp(specular.a == 0.0 ? roughness : 1.0 - (1.0 - roughness) * specular.a, 0.0, 1.0);
    surface.occlusion = mix(1.0, ReadMap(material, SLOT_OCCLUSION, lookup, factors).r, strengths.x);
    surface.thickness = MATERIAL(material).thickness;
    surface.flags = MATERIAL(material).flags;
    if (!finished) DropFinish(surface);
    return surface;
}

// The normal is left as it falls: make it a unit again after the last mix. The flags are those of the first.
Surface MixSurfaces(Surface a, Surface b, float share)
{
    return Surface(mix(a.color, b.color, share), mix(a.normal, b.normal, share), mix(a.emission, b.emission, share),
                   mix(a.reflectance, b.reflectance, share), mix(a.metalness, b.metalness, share),
                   mix(a.roughness, b.roughness, share), mix(a.occlusion, b.occlusion, share),
                   mix(a.thickness, b.thickness, share), a.flags);
}

#endif
