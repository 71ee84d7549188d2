#version 450
// Lays the new points on the ground, and moves them by the height maps of the layers that are painted there.

#define CONSTANT_UNITS
#include "../Include/MaterialBlending.glsl"
#include "../Include/Projection.glsl"
#include "Layers.glsl"

layout(quads, equal_spacing, cw) in;

in Ground { GROUND_MEMBERS } In[];
out Ground { GROUND_MEMBERS } Out;

vec3 GetDisplacement(vec3 grid, uint terrain)
{
    if (!USES(1 << SLOT_DISPLACEMENT)) return vec3(0.0);
    TerrainFrame frame = GetTerrainFrame(terrain);
    vec3 normal = GetFrameNormal(grid.xz, frame), place = GetTextureSpace(grid, frame);
    Paint paint = ReadPaint(grid.xz);
    float sum = 0.0;
    do
    {
        Coat coat = TakeCoat(paint, terrain, normal);
        if (!HasSlot(coat.material, SLOT_DISPLACEMENT, FEATURES)) continue;
        vec2 uv = ScrollTexCoords(coat.material, ProjectCoat(coat, place), FEATURES);
        float height = SampleVaryingLevel(MATERIAL_TEXTURE(coat.material, SLOT_DISPLACEMENT), uv, 0.0).r;
        vec2 displacement = MATERIAL(coat.material).displacement;

        // A light splits more coarsely: its ground would bridge dips and darken them. So it sees the lowest.
        if (HasRenderFlag(RENDER_SHADOW)) height = float(displacement.x < 0.0);
        sum += (height * displacement.x + displacement.y) * coat.share;
    } while (HasCoat(paint));
    return TransformNormal(frame.rotation, normal) * sum;
}

void main()
{
    const float finest = 64.0; // splits of a cell
    uint terrain = In[0].terrain;
    vec2 first = In[0].grid.xz;
    vec2 point = first + (In[1].grid.xz - first) * gl_TessCoord.x + (In[3].grid.xz - first) * gl_TessCoord.y;
    point = round(point * finest) / finest;
    vec3 grid = vec3(point.x, GetGroundHeight(point), point.y);
    vec3 position = GridToWorld(grid, terrain) + GetDisplacement(grid, terrain);

    Out.position = position;
    Out.grid = grid;
    Out.terrain = terrain;
    Project(position, terrain);
}
