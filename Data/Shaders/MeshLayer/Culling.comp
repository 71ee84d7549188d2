#version 450
// Finds the instances of a mesh layer that a view sees. Each is counted in the records of its level of detail, and its
// cell is listed for them.

#include "Placement.glsl"

layout(local_size_x = 16, local_size_y = 16) in;

struct Variation
{
    uint earlierRecords;
    uint levelCount;
    float lodRange[3]; // squared, like the view distance
    float viewDistance;
    int alignment;
    uint shadow;
    uvec2 levels[4]; // where the numbers of its records begin in the table, and how many they are
};

layout(std430, binding = 8) buffer RecordBuffer { LayerRecord LayerRecords[]; };
layout(std430, binding = 9) writeonly buffer CellBuffer { uint Cells[]; };
layout(std430, binding = 10) readonly buffer VariationBuffer { Variation Variations[]; };
layout(std430, binding = 10) readonly buffer TableBuffer { uint Table[]; };
layout(binding = 1) uniform usampler2D VisibilityMap;
layout(binding = 2) uniform usampler2D VariationMap;

uniform uint cameraislight;
uniform vec3 lodposition;
uniform vec4 meshbounds; // a sphere around all variations
uniform uint maxvariations;
uniform ivec2 gridoffset, gridend; // the cells within the largest view distance

const int NEAR_SIDE = 4;

bool IsPlanted(ivec2 cell)
{
    return (texelFetch(VisibilityMap, ivec2(cell.x / 8, cell.y), 0).x >> cell.x % 8 & 1u) != 0u;
}

bool IsInFrustum(Instance instance)
{
    vec4 center = vec4(instance.axes * meshbounds.xyz + instance.origin, 1.0);
    float scale = max(length(instance.axes[0]), max(length(instance.axes[1]), length(instance.axes[2])));
    mat4 rows = transpose(GetProjectionView());
    bool inside = true;
    for (int side = 0; side < 6; side++)
    {
        if (side == NEAR_SIDE && cameraislight != 0u) continue; // a sun's map is less deep than what casts into it
        vec4 plane = rows[3] + (side % 2 == 0 ? rows[side / 2] : -rows[side / 2]);
        inside = inside && dot(plane, center) >= -meshbounds.w * scale * length(plane.xyz);
    }
    return inside;
}

uint ChooseLevel(uint variation, float squaredDistance)
{
    uint level = 0u;
    for (uint next = 1u; next < 4u; next++)
        if (squaredDistance >= Variations[variation].lodRange[next - 1u]) level = next;
    return min(level, Variations[variation].levelCount - 1u);
}

void main()
{
    ivec2 cell = gridoffset + ivec2(gl_GlobalInvocationID.xy);
    if (any(greaterThanEqual(cell, gridend)) || !IsPlanted(cell)) return;
    uint variation = texelFetch(VariationMap, cell % VARIATION_PERIOD, 0).x;
    if (variation >= maxvariations || (cameraislight != 0u && Variations[variation].shadow == 0u)) return;

    Instance instance = PlaceInstance(cell, Variations[variation].alignment);
    float squaredDistance = dot(instance.origin - lodposition, instance.origin - lodposition);
    if (squaredDistance > Variations[variation].viewDistance || !IsInFrustum(instance)) return;

    uvec2 level = Variations[variation].levels[ChooseLevel(variation, squaredDistance)];
    if (level.y == 0u) return;
    uint record = Table[level.x];
    uint place = LayerRecords[record].baseInstance + atomicAdd(LayerRecords[record].instanceCount, 1u);
    Cells[place] = uint(cell.y) << 16 | uint(cell.x);
    for (uint i = 1u; i < level.y; i++) atomicAdd(LayerRecords[Table[level.x + i]].instanceCount, 1u);
}
