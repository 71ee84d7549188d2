// What the stages of a terrain hand on, and the way from a tile's flat mesh into the world.

#ifndef TERRAIN_GROUND_GLSL
#define TERRAIN_GROUND_GLSL

#include "../Include/View.glsl"
#include "Grid.glsl"

#define GROUND_MEMBERS                                                                                                 \
    vec3 position;     /* in the world */                                                                              \
    vec3 grid;         /* x and z in grid coordinates, y the raw height */                                             \
    flat uint terrain; /* its node */

// By the terrain's matrix and not the tile's: so two tiles get the very same place for a point that they share.
vec3 GridToWorld(vec3 grid, uint terrain)
{
    vec3 local = grid - vec3(TerrainResolution.x, 0.0, TerrainResolution.y) * 0.5;
    return GetNodeAxes(terrain) * local + NODE(terrain).position;
}

// A terrain's axes, taken apart. They stand at right angles unless it is slanted.
struct TerrainFrame
{
    mat3 rotation;
    vec3 scale;
};

TerrainFrame GetTerrainFrame(uint terrain)
{
    mat3 axes = GetNodeAxes(terrain);
    vec3 scale = max(vec3(length(axes[0]), length(axes[1]), length(axes[2])), 1e-6);
    return TerrainFrame(mat3(axes[0] / scale.x, axes[1] / scale.y, axes[2] / scale.z), scale);
}

// Without the rotation. An instance may have another scale than the normal map.
vec3 GetFrameNormal(vec2 grid, TerrainFrame frame)
{
    return normalize(GetGroundNormal(grid) * TerrainNormalScale / frame.scale);
}

#endif
