#version 450
// A mesh in each cell that the culling pass has listed for it. Fog and decals treat it as part of the terrain.

#include "../Include/Vertex.glsl"
#include "Placement.glsl"

layout(std430, binding = 8) readonly buffer RecordBuffer { LayerRecord LayerRecords[]; };
layout(std430, binding = 9) readonly buffer CellBuffer { uint Cells[]; };

uniform uint offset; // of the call's first record

void main()
{
    uint record = offset + uint(gl_DrawID), cell = Cells[gl_BaseInstance + gl_InstanceID];
    Instance instance = PlaceInstance(ivec2(cell & 0xFFFFu, cell >> 16), LayerRecords[record].alignment);
    EmitCorner(TransformCorner(ReadCorner(), instance.axes, instance.origin), terrainid, VertexTexCoords.xy,
               vec4(VertexColor) / 255.0, uvec4(LayerRecords[record].material, 0u, 0u, 0u), 1u);
}
