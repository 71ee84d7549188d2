// From linear light to the images that are drawn into: gamma, fog, and what post-effects ask for.

#ifndef OUTPUT_GLSL
#define OUTPUT_GLSL

#include "Surface.glsl"

uniform float InverseGammaLevel;

// The colour, then without gaps those of the others that RenderFlags asks for.
layout(location = 0) out vec4 Images[USES(FEATURE_EXTRA_IMAGES) ? 6 : 1];

// Not-a-number or infinity in one pixel would spread through every blur.
vec4 MakeFinite(vec4 value)
{
    const float largestHalf = 65504.0;
    return mix(clamp(value, -largestHalf, largestHalf), vec4(0.0), isnan(value));
}

vec3 EncodeColor(vec3 light)
{
    return pow(max(light, 0.0), vec3(InverseGammaLevel));
}

// The fog's colour is a screen value.
vec3 MixFog(vec3 encoded, float share)
{
    vec4 fog = CAMERA(CameraID).fogColor;
    return mix(encoded, fog.rgb, clamp(share, 0.0, 1.0) * fog.a);
}

vec3 ApplyFog(vec3 encoded, vec3 position, uint node)
{
    if (!USES(FEATURE_FOG) || (NODE(node).flags & NODE_NO_FOG) != 0u) return encoded;
    vec2 range = CAMERA(CameraID).fogRange;
    float away = IsOrthographic() ? GetViewDepth(position) : distance(position, GetCameraPosition());
    return MixFog(encoded, (away - range.x) / max(range.y - range.x, 1e-6));
}

// What the next frame's reflections see: the light as the picture shows it, behind its fog. A highlight beyond white
// would outweigh all around it once that is blurred.
vec3 GetReflected(vec3 encoded)
{
    if (!USES(FEATURE_REFLECTION)) return vec3(0.0);
    return pow(min(encoded, 1.0), vec3(1.0 / InverseGammaLevel));
}

// Blending takes every image multiplied by its alpha.
void WriteImages(vec3 encoded, float alpha, vec4 normal, vec2 roughnessMetalness, vec3 albedo, float depth)
{
    Images[0] = MakeFinite(vec4(encoded, 1.0) * alpha);
#if USES(FEATURE_EXTRA_IMAGES)
    const uint flags[5] = { RENDER_NORMALS, RENDER_METALLIC_ROUGHNESS, RENDER_ALBEDO, RENDER_Z_POSITION, RENDER_REFLECTION };
    vec4 values[5] = { normal, vec4(0.0, roughnessMetalness, 1.0) * alpha, vec4(albedo, 1.0) * alpha,
                       vec4(depth, 0.0, 0.0, 1.0) * alpha, vec4(GetReflected(encoded), 1.0) * alpha };
    int next = 1;
    for (int i = 1; i < 6; i++) Images[i] = vec4(0.0);
    for (int i = 0; i < 5; i++)
        if (HasRenderFlag(flags[i])) Images[next++] = i == 3 ? values[i] : MakeFinite(values[i]);
#endif
}

// What the transparency pass writes in place of a normal: by how many pixels the scene behind is shifted, and the
// depth from which on that holds.
vec4 GetRefraction(Surface surface, vec3 position, float alpha)
{
    mat4 projection = GetProjectionView();
    vec4 entry = projection * vec4(position, 1.0);
    vec4 exit = projection * vec4(position - surface.normal * surface.thickness, 1.0);
    vec2 shift = (exit.xy / exit.w - entry.xy / entry.w) * 0.5 * vec2(DrawViewport.zw);
    return vec4(shift, GetViewDepth(position), 1.0) * min(alpha * 50.0, 1.0); // the clearest glass bends in full
}

void WriteSurface(Surface surface, Place place, uint node, vec3 light)
{
    bool blended = USES(FEATURE_BLENDED) && HasRenderFlag(RENDER_BLENDED);
    float alpha = blended ? clamp(surface.color.a, 0.0, 1.0) : 1.0;
    vec4 normal = blended ? GetRefraction(surface, place.position, alpha) : vec4(surface.normal, 1.0);
    WriteImages(ApplyFog(EncodeColor(light), place.position, node), alpha, normal,
                vec2(surface.roughness, surface.metalness), surface.color.rgb, GetViewDepth(place.position));
}

#endif
