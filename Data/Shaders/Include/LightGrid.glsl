// The lights that culling found for each cell of the camera's view.

#ifndef LIGHTGRID_GLSL
#define LIGHTGRID_GLSL

#include "View.glsl"

uniform uint LightGridOffset; // NO_LIGHTS for a camera without lighting

const uint NO_LIGHTS = 0xFFFFFFFFu;
const ivec3 GRID_SIZE = ivec3(16, 8, 24);
const float GRID_DEPTH_POWER = 0.55;

// The ids in the words of the grid from `next` to before `end`.
struct LightList
{
    uint next, end;
};

LightList GetLightList(uint entry)
{
    uint start = LightGridOffset == NO_LIGHTS ? NO_LIGHTS : LIGHT_GRID(LightGridOffset + entry);
    if (start == NO_LIGHTS) return LightList(0u, 0u);
    start += LightGridOffset;
    return LightList(start + 1u, start + 1u + LIGHT_GRID(start));
}

LightList GetSuns()
{
    return GetLightList(0u);
}

// Decals first, then probes, then lamps. The grid is older than the camera's place and lens, so it has its own.
LightList GetCellLights(vec3 position)
{
    if (!USES(FEATURE_DECALS | FEATURE_PROBES | FEATURE_LAMPS)) return LightList(0u, 0u);
    vec4 seen = MATRIX(CameraID + MATRIX_CULLED_VIEW) * vec4(position, 1.0);
    vec2 across = seen.xy / max(seen.w, 1e-6) + 0.5;
    float depth = pow(max(seen.z, 1e-12), GRID_DEPTH_POWER);
    ivec3 cell = ivec3(clamp(vec3(across, depth) * vec3(GRID_SIZE), vec3(0.0), vec3(GRID_SIZE - 1)));
    return GetLightList(uint(1 + cell.x + (cell.y + cell.z * GRID_SIZE.y) * GRID_SIZE.x));
}

uint TakeNext(inout LightList list)
{
    uint word = list.next++;
    return LIGHT_GRID(word);
}

bool IsNext(LightList list, int kind)
{
    return list.next < list.end && LIGHT(LIGHT_GRID(list.next)).kind == kind;
}

#endif
