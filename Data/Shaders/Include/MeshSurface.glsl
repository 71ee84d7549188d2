// The surface of a mesh at this pixel. The file that includes this may define MASKED and SEVERAL_MATERIALS.

#ifndef MESHSURFACE_GLSL
#define MESHSURFACE_GLSL

#include "Fragment.glsl"
#include "Surface.glsl"

in Fragment { FRAGMENT_MEMBERS } In;

Place GetPlace()
{
    vec3 normal = normalize(In.normal), tangent = normalize(In.tangent.xyz - normal * dot(normal, In.tangent.xyz));
    vec3 bitangent = cross(normal, tangent) * (In.tangent.w < 0.0 ? -1.0 : 1.0);
    float side = gl_FrontFacing ? 1.0 : -1.0;
    return Place(In.position, normal * side, tangent * side, bitangent * side, In.uv);
}

// Discards what the alpha mask takes away.
Surface ReadMeshSurface(Place place)
{
    Lookup lookup = Lookup(place.uv, vec2(0.0), vec2(0.0), false, FEATURES & FEATURE_MATERIAL);
    Surface surface = ReadSurface(In.materials.x, lookup, place, In.color);

#ifdef SEVERAL_MATERIALS
    vec4 heights = ReadHeights(In.materials, In.materialCount, place.uv);
    vec4 shares = GetShares(In.materials, In.materialCount, In.materialWeights, heights);
    float sum = shares.x;
    for (uint i = 1u; i < In.materialCount; i++)
    {
        sum += shares[i];
        surface = MixSurfaces(surface, ReadSurface(In.materials[i], lookup, place, In.color), shares[i] / max(sum, 1e-8));
    }
    surface.normal = normalize(surface.normal);
#endif

#ifdef MASKED
    if (surface.color.a < MATERIAL(In.materials.x).alphaCutoff) discard;
#endif
    // Glass is as clear as its material or entity says. What grows clear towards a rim, as smoke does, grows thin too.
    if (USES(FEATURE_BLENDED) && HasRenderFlag(RENDER_BLENDED))
        surface.thickness *= surface.color.a / max(MATERIAL(In.materials.x).color.a * GetNodeColor(In.node).a, 1e-3);
    if (surface.emission != vec3(0.0)) surface.emission *= GetNodeEmission(In.node);
    return surface;
}

#endif
