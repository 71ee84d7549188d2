#version 450
// Raises the flat mesh of a terrain's tile to the heights of the ground.

#include "../Include/Instance.glsl"
#include "../Include/Projection.glsl"
#include "Ground.glsl"

layout(location = 0) in vec3 VertexPosition;

out Ground { GROUND_MEMBERS } Out;

void main()
{
    uint node = GetInstanceNode(), tile = NODE(node).color.x, terrain = uint(NODE(node).index);
    vec2 point = vec2(tile & 0xFFFFu, tile >> 16) * TILE_SIZE + VertexPosition.xz;
    vec3 grid = vec3(point.x, GetPointHeight(ivec2(point)), point.y), position = GridToWorld(grid, terrain);

    Out.position = position;
    Out.grid = grid;
    Out.terrain = terrain;
    Project(position, terrain);
}
