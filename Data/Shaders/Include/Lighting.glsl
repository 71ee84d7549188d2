// The metallic-roughness model of glTF 2.0 under suns, lamps and the environment.
//
//     Surface surface = ReadMeshSurface(place);
//     WriteSurface(surface, place, node, Shade(surface, place, node));

#ifndef LIGHTING_GLSL
#define LIGHTING_GLSL

#include "Decals.glsl"
#include "Environment.glsl"
#include "Shadows.glsl"

const float SMOOTHEST = 0.045; // below that a highlight is smaller than a pixel

// What all lights need to know of a pixel.
struct Shading
{
    vec3 position;
    vec3 normal, geometryNormal;
    float bend; // the sine between the second and the triangle's own, as on a soft edge
    vec3 toCamera;
    float facing; // the cosine between the normal and the way to the camera
    vec3 diffuse, reflectance;
    float roughness;
    bool directional, translucent;
};

Shading PrepareShading(Surface surface, Place place)
{
    vec3 toCamera = GetDirectionToCamera(place.position);
    vec3 across = cross(dFdx(place.position), dFdy(place.position));
    float bend = length(cross(across, place.normal)) / max(length(across), 1e-15);
    return Shading(place.position, surface.normal, place.normal, bend, toCamera,
                   clamp(dot(surface.normal, toCamera), 1e-4, 1.0), surface.color.rgb * (1.0 - surface.metalness),
                   mix(surface.reflectance, surface.color.rgb, surface.metalness), max(surface.roughness, SMOOTHEST),
                   (surface.flags & MATERIAL_NOT_DIRECTIONAL) == 0u, (surface.flags & MATERIAL_LIT_BACK_FACES) != 0u);
}

// What goes to the camera of a light with the irradiance pi: GGX, Smith's height-correlated visibility, Schlick's
// Fresnel term and Lambert's diffuse one.
vec3 Scatter(Shading shading, vec3 toLight)
{
    float incidence = dot(shading.normal, toLight);
    if (!shading.directional) return shading.diffuse;
    if (incidence <= 0.0) return shading.translucent ? shading.diffuse * -incidence : vec3(0.0);

    vec3 halfway = normalize(toLight + shading.toCamera);
    float alpha = shading.roughness * shading.roughness, square = alpha * alpha;
    vec3 tilt = cross(shading.normal, halfway); // its length is exact where 1 - cosine^2 is not
    float spread = dot(tilt, tilt) * (1.0 - square) + square;
    float distribution = square / (spread * spread);
    float visibility = 0.5 / (incidence * sqrt(shading.facing * shading.facing * (1.0 - square) + square) +
                              shading.facing * sqrt(incidence * incidence * (1.0 - square) + square));
    float grazing = 1.0 - clamp(dot(halfway, shading.toCamera), 0.0, 1.0), grazing2 = grazing * grazing;
    float schlick = grazing2 * grazing2 * grazing;
    vec3 fresnel = mix(shading.reflectance, vec3(1.0), schlick);
    return (shading.diffuse * (1.0 - mix(0.04, 1.0, schlick)) + fresnel * distribution * visibility) * incidence;
}

vec3 GetLitSide(Shading shading, vec3 toLight)
{
    return dot(shading.geometryNormal, toLight) < 0.0 ? -shading.geometryNormal : shading.geometryNormal;
}

// A light whose colour or place is not a number gives nothing.
vec3 Receive(vec3 light)
{
    return light.r + light.g + light.b < 1e30 ? light : vec3(0.0);
}

vec3 ShadeSun(Shading shading, uint sun)
{
    vec3 toLight = -normalize(NODE(sun).k);
    vec3 light = Scatter(shading, toLight) * GetNodeColor(sun).rgb;
    if (light == vec3(0.0)) return light;
    return Receive(light * GetSunShadow(sun, shading.position, GetLitSide(shading, toLight), shading.bend, toLight));
}

float GetFalloff(float away, float range, int mode)
{
    float share = away / range, square = share * share;
    return mode == FALLOFF_LINEAR ? max(1.0 - share, 0.0) : max(1.0 - square * square, 0.0) / max(away * away, 1e-4);
}

// How much of a lamp arrives at a point when nothing is in the way, and from where.
float GetLampStrength(uint lamp, int kind, vec3 position, out vec3 toLight)
{
    vec2 range = LIGHT(lamp).range;
    vec3 offset = position - NODE(lamp).position;
    float away = length(offset), strength = GetFalloff(away, range.y, LIGHT(lamp).falloff);
    toLight = offset / -max(away, 1e-8);
    if (kind == LIGHT_POINT) return strength;

    vec2 shape = LIGHT(lamp).shape;
    vec3 forward = normalize(NODE(lamp).k);
    if (kind == LIGHT_SPOT) return strength * smoothstep(shape.x, max(shape.y, shape.x + 1e-6), -dot(toLight, forward));

    toLight = -forward;
    vec3 local = inverse(GetNodeAxes(lamp)) * offset;
    bool inside = all(lessThanEqual(abs(local.xy), shape * 0.5)) && local.z >= range.x && local.z <= range.y;
    return float(inside && kind == LIGHT_BOX);
}

vec3 ShadeLamp(Shading shading, uint lamp)
{
    int kind = USES(FEATURE_AIMED_LAMPS) ? LIGHT(lamp).kind : LIGHT_POINT;
    vec3 toLight;
    float strength = GetLampStrength(lamp, kind, shading.position, toLight);
    if (!(strength > 0.0)) return vec3(0.0);
    strength *= GetLampShadow(lamp, kind, shading.position, GetLitSide(shading, toLight), shading.bend, toLight);
    return Receive(Scatter(shading, toLight) * GetNodeColor(lamp).rgb * strength);
}

// The loops test at their end: a software driver runs a loop's body once more after the test has failed.
vec3 ShadeDirect(Shading shading, LightList lamps)
{
    vec3 sum = vec3(0.0);
    if (HasRenderFlag(RENDER_NO_LAMPS)) return sum;

    LightList suns = GetSuns();
    if (USES(FEATURE_SUNS) && suns.next < suns.end) do
    {
        sum += ShadeSun(shading, LIGHT_GRID(suns.next));
    } while (++suns.next < suns.end);

    if (USES(FEATURE_LAMPS) && lamps.next < lamps.end) do
    {
        sum += ShadeLamp(shading, LIGHT_GRID(lamps.next));
    } while (++lamps.next < lamps.end);
    return sum;
}

// Takes the probes off the front of the list.
vec3 ShadeIndirect(Shading shading, inout LightList list)
{
    if (!USES(FEATURE_ENVIRONMENT | FEATURE_PROBES | FEATURE_REFLECTION)) return vec3(0.0);
    Surroundings light = ReadSurroundings(shading.position, shading.normal, shading.toCamera, shading.roughness, list);
    vec2 table = textureLod(BRDFTable, vec2(shading.facing, shading.roughness), 0.0).xy;
    vec3 mirrored = shading.directional ? shading.reflectance * table.x + table.y : vec3(0.0);
    return light.specular * mirrored + light.diffuse * shading.diffuse * (1.0 - mirrored);
}

// Lays the decals over the surface, and returns the linear light that leaves it towards the camera.
vec3 Shade(inout Surface surface, Place place, uint node)
{
    LightList list = GetCellLights(place.position);
    ApplyDecals(surface, place, node, list);
    Shading shading = PrepareShading(surface, place);
    vec3 indirect = ShadeIndirect(shading, list) + WORLD.ambientLight * surface.color.rgb;
    return indirect * surface.occlusion + ShadeDirect(shading, list) + surface.emission;
}

#endif
