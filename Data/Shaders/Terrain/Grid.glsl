// A terrain's maps, and the rules by which they become ground: the twin of "Terrain/TerrainGrid.h".
//
// Grid coordinates run from 0 to the resolution. Point (x, y) owns the cell that reaches to (x + 1, y + 1).

#ifndef TERRAIN_GRID_GLSL
#define TERRAIN_GRID_GLSL

#include "../Include/Features.glsl"

const int TERRAIN_HOLES = 3, TERRAIN_HEIGHTS = 4, TERRAIN_NORMALS = 5, TERRAIN_LAYERS = 6, TERRAIN_WEIGHTS = 7;
const float TILE_SIZE = 64.0;

layout(binding = TERRAIN_HOLES) uniform sampler2D TerrainHoles;
layout(binding = TERRAIN_HEIGHTS) uniform sampler2D TerrainHeights;
layout(binding = TERRAIN_NORMALS) uniform sampler2D TerrainNormals;

uniform ivec2 TerrainResolution;
uniform uint TerrainMaps;        // a bit for each unit that has its map
uniform vec3 TerrainNormalScale; // of the terrain that the normal map was made for

bool HasTerrainMap(int unit)
{
    return (TerrainMaps >> unit & 1u) != 0u;
}

ivec2 ClampToGrid(ivec2 point)
{
    return clamp(point, ivec2(0), TerrainResolution - 1);
}

float GetPointHeight(ivec2 point)
{
    return HasTerrainMap(TERRAIN_HEIGHTS) ? texelFetch(TerrainHeights, ClampToGrid(point), 0).r : 0.0;
}

// A cell is split along its diagonal from (0, 0) to (1, 1).
float GetGroundHeight(vec2 grid)
{
    ivec2 cell = ivec2(floor(grid));
    vec2 within = grid - vec2(cell);
    float first = GetPointHeight(cell), last = GetPointHeight(cell + 1);
    float side = GetPointHeight(cell + (within.x >= within.y ? ivec2(1, 0) : ivec2(0, 1)));
    return first + (side - first) * max(within.x, within.y) + (last - side) * min(within.x, within.y);
}

vec2 GetPointLean(ivec2 point)
{
    return texelFetch(TerrainNormals, ClampToGrid(point), 0).xy * 2.0 - 1.0;
}

// With the scale that the map was made for, and without any rotation. A driver may filter no finer than the map is
// stored, and smooth ground would show that as steps.
vec3 GetGroundNormal(vec2 grid)
{
    if (!HasTerrainMap(TERRAIN_NORMALS)) return vec3(0.0, 1.0, 0.0);
    ivec2 cell = ivec2(floor(grid));
    vec2 within = grid - vec2(cell);
    vec2 back = mix(GetPointLean(cell), GetPointLean(cell + ivec2(1, 0)), within.x);
    vec2 front = mix(GetPointLean(cell + ivec2(0, 1)), GetPointLean(cell + 1), within.x);
    vec2 lean = mix(back, front, within.y);
    return vec3(lean.x, sqrt(max(1.0 - dot(lean, lean), 0.0)), lean.y);
}

bool IsHole(vec2 grid)
{
    if (!USES(FEATURE_HOLES) || !HasTerrainMap(TERRAIN_HOLES)) return false;
    return texelFetch(TerrainHoles, ClampToGrid(ivec2(grid)), 0).r != 0.0;
}

#endif
