// Light from all around: the world's maps, and the probes that replace them.

#ifndef ENVIRONMENT_GLSL
#define ENVIRONMENT_GLSL

#include "LightGrid.glsl"
#include "Reflection.glsl"
#include "Textures.glsl"

// What arrives around the normal, and along the mirrored view.
struct Surroundings
{
    vec3 diffuse, specular;
};

vec3 ReadWorldMap(samplerCube cube, int map, vec3 direction, float level)
{
    if (!USES(FEATURE_ENVIRONMENT) || !HasMap(map)) return vec3(0.0);
    return DecodeColor(textureLod(cube, direction, level).rgb, MapHoldsFloats(map)) * WORLD.iblIntensity;
}

vec3 ReadProbeMap(uvec2 map, vec3 direction, float level)
{
    return DecodeColor(SampleCube(map, direction, level).rgb, CubeHoldsFloats(map)) * WORLD.iblIntensity;
}

// 0 outside a probe's box, growing to 1 over each face's fade distance.
float GetProbeCover(uint probe, mat3 toBox, vec3 local)
{
    const float slack = 0.002; // a room's walls lie right on the box
    mat3 steps = transpose(toBox);
    vec3 size = 1.0 / vec3(length(steps[0]), length(steps[1]), length(steps[2])); // from face to face
    vec3 positive = ((0.5 - local) * size + slack) / max(PROBE(probe).fadePositive, 1e-6);
    vec3 negative = ((0.5 + local) * size + slack) / max(PROBE(probe).fadeNegative, 1e-6);
    vec3 cover = clamp(min(positive, negative), 0.0, 1.0);
    return cover.x * cover.y * cover.z;
}

void ApplyProbe(inout Surroundings light, uint probe, vec3 position, vec3 normal, vec3 mirrored, float roughness)
{
    mat3 toBox = inverse(GetNodeAxes(probe));
    vec3 offset = position - NODE(probe).position, local = toBox * offset;
    float cover = GetProbeCover(probe, toBox, local);
    if (!(cover > 0.0)) return;

    uvec2 diffuse = PROBE(probe).diffuseMap, specular = PROBE(probe).specularMap;
    if (HasCube(diffuse)) light.diffuse = mix(light.diffuse, ReadProbeMap(diffuse, normal, 0.0), cover);
    if (HasCube(specular))
    {
        vec3 along = toBox * mirrored;
        vec3 toWalls = (0.5 - local * sign(along)) / max(abs(along), 1e-8);
        vec3 wall = offset + mirrored * min(toWalls.x, min(toWalls.y, toWalls.z));
        float level = roughness * float(CountCubeLevels(specular) - 1);
        light.specular = mix(light.specular, ReadProbeMap(specular, wall, level), cover);
    }
}

// Takes the probes off the front of the list.
Surroundings ReadSurroundings(vec3 position, vec3 normal, vec3 toCamera, float roughness, inout LightList list)
{
    vec3 mirrored = reflect(-toCamera, normal);
    float level = roughness * float(CountMapLevels(MAP_SPECULAR) - 1);
    Surroundings light = Surroundings(ReadWorldMap(DiffuseEnvironment, MAP_DIFFUSE, normal, 0.0),
                                      ReadWorldMap(SpecularEnvironment, MAP_SPECULAR, mirrored, level));
    if (USES(FEATURE_PROBES) && IsNext(list, LIGHT_PROBE)) do
    {
        uint probe = TakeNext(list);
        if (!HasRenderFlag(RENDER_NO_PROBES)) ApplyProbe(light, probe, position, normal, mirrored, roughness);
    } while (IsNext(list, LIGHT_PROBE));

    vec4 seen = TraceReflection(position, normal, mirrored, roughness);
    light.specular = mix(light.specular, seen.rgb, seen.a);
    return light;
}

#endif
