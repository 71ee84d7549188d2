// Which entity and which materials a vertex is drawn for.

#ifndef INSTANCE_GLSL
#define INSTANCE_GLSL

#include "Records.glsl"

// A draw's block of 16-bit values begins at its base instance, a multiple of 8: a row with its material and their
// number, a row with the materials of its four slots, then half the id of each node.
uvec4 GetInstanceRow(uint row)
{
    return INSTANCE_ROW(uint(gl_BaseInstance) / 8u + row);
}

uint GetInstanceNode()
{
    uint place = uint(gl_BaseInstance + 16 + gl_InstanceID);
    return (INSTANCE_WORD(place >> 1) >> (place & 1u) * 16u & 0xFFFFu) * 2u;
}

uvec4 GetInstanceMaterials()
{
    uvec4 slots = GetInstanceRow(1u);
    return uvec4(GetInstanceRow(0u).x & 0xFFFFu, slots.x >> 16, slots.y & 0xFFFFu, slots.y >> 16);
}

#endif
