// Materials that are projected on whatever lies in their box.

#ifndef DECALS_GLSL
#define DECALS_GLSL

#include "LightGrid.glsl"
#include "Surface.glsl"

// dx and dy are the steps to the neighbouring pixels, in the world.
void ApplyDecal(inout Surface surface, Place place, uint decal, vec3 dx, vec3 dy)
{
    mat3 axes = GetNodeAxes(decal);
    axes[0] *= LIGHT(decal).shape.x;
    axes[1] *= LIGHT(decal).shape.y;
    mat3 toBox = inverse(axes);
    vec3 local = toBox * (place.position - NODE(decal).position);
    float facing = smoothstep(0.05, 0.35, -dot(place.normal, normalize(axes[2])));
    if (!all(lessThanEqual(abs(local), vec3(0.5))) || facing == 0.0) return;

    const vec2 upright = vec2(1.0, -1.0);
    vec2 uv = MapTexCoords(decal, local.xy * upright + 0.5);
    Lookup lookup = Lookup(uv, (toBox * dx).xy * upright, (toBox * dy).xy * upright, true, FEATURE_MATERIAL);
    place.tangent = normalize(axes[0] - place.normal * dot(place.normal, axes[0]));
    place.bitangent = normalize(place.normal * dot(place.normal, axes[1]) - axes[1]);

    Surface paint = ReadSurface(LIGHT(decal).material, lookup, place, GetNodeColor(decal));
    paint.emission *= GetNodeEmission(decal);
    float cover = clamp(paint.color.a, 0.0, 1.0) * facing;
    paint.color.a = 1.0;
    surface = MixSurfaces(surface, paint, cover);
    surface.normal = normalize(surface.normal);
}

// Takes the decals off the front of the list.
void ApplyDecals(inout Surface surface, Place place, uint node, inout LightList list)
{
    if (!USES(FEATURE_DECALS)) return;
    vec3 dx = dFdx(place.position), dy = dFdy(place.position);
    if (!IsNext(list, LIGHT_DECAL)) return;
    do
    {
        uint decal = TakeNext(list);
        if ((NODE(decal).decalLayers & NODE(node).decalLayers) != 0u) ApplyDecal(surface, place, decal, dx, dy);
    } while (IsNext(list, LIGHT_DECAL));
}

#endif
