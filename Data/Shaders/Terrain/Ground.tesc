#version 450
// Splits the quads of a tile by their size on the screen, by powers of two: so the new points lie on the grid.

#include "Ground.glsl"

layout(vertices = 4) out;

in Ground { GROUND_MEMBERS } In[];
out Ground { GROUND_MEMBERS } Out[];

uniform float CameraTessellation;

const float PIXELS_PER_SPLIT = 32.0;
const int DISPLACEMENT_MAPS = 1 << SLOT_DISPLACEMENT;

// Both quads at an edge get the same number. Two tiles may differ in their levels, so their borders go by whole cells.
float GetSplits(int first, int second)
{
    vec2 a = In[first].grid.xz, b = In[second].grid.xz;
    float cells = abs(a.x - b.x) + abs(a.y - b.y);
    if (mod(a.x == b.x ? a.x : a.y, TILE_SIZE) == 0.0) return cells;

    precise vec3 middle = (In[first].position + In[second].position) * 0.5;
    precise float size = distance(In[first].position, In[second].position);
    mat4 projection = GetProjectionView();
    float scale = length(vec3(projection[0].y, projection[1].y, projection[2].y));
    float away = IsOrthographic() ? 1.0 : max(distance(middle, GetCameraPosition()), 0.001);
    float wanted = CameraTessellation * size * scale / away * 0.5 * float(DrawViewport.w) / PIXELS_PER_SPLIT;
    vec4 seen = projection * vec4(middle, 1.0);
    bool aside = max(abs(seen.x), abs(seen.y)) > 1.25 * seen.w + 2.0 * size * scale;
    bool detailed = USES(DISPLACEMENT_MAPS) && !HasRenderFlag(RENDER_SHADOW) && !aside;
    return exp2(ceil(log2(clamp(wanted, 1.0, detailed ? 64.0 : cells))));
}

void main()
{
    Out[gl_InvocationID].position = In[gl_InvocationID].position;
    Out[gl_InvocationID].grid = In[gl_InvocationID].grid;
    Out[gl_InvocationID].terrain = In[gl_InvocationID].terrain;
    if (gl_InvocationID != 0) return;

    vec4 outer = round(vec4(GetSplits(3, 0), GetSplits(0, 1), GetSplits(1, 2), GetSplits(2, 3)));
    for (int i = 0; i < 4; i++) gl_TessLevelOuter[i] = outer[i];

    // With a point in its middle a cell has its true shape, whichever diagonal the driver would choose.
    float inner = max(max(max(outer.x, outer.y), max(outer.z, outer.w)), 2.0);
    gl_TessLevelInner[0] = inner;
    gl_TessLevelInner[1] = inner;
}
