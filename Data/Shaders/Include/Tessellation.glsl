// Splits patches by their size on the screen and moves the new points by their materials' height maps.
// The file that includes this defines CORNERS, 3 or 4, and CONTROL_STAGE, 0 or 1.

#ifndef TESSELLATION_GLSL
#define TESSELLATION_GLSL

#include "Fragment.glsl"
#include "View.glsl"

in Fragment { FRAGMENT_MEMBERS } In[];

#if CONTROL_STAGE

layout(vertices = CORNERS) out;
out Fragment { FRAGMENT_MEMBERS } Out[];

uniform float CameraTessellation;

// The id, the height in pixels and the projection mode of the view that decides on the splits. For a sun's shadow that
// is the camera which will see it: another shape than the one in the picture would shadow that in blotches.
uniform ivec3 SplitView;

const float PIXELS_PER_SPLIT = 32.0;

// Depends on the edge's two ends alone and not on their order, so neighbours agree and leave no crack.
float GetSplits(int first, int second)
{
    precise vec3 middle = (In[first].position + In[second].position) * 0.5;
    precise float size = distance(In[first].position, In[second].position);
    uint view = uint(SplitView.x);
    mat4 projection = MATRIX(view + MATRIX_PROJECTION_VIEW);
    float scale = length(vec3(projection[0].y, projection[1].y, projection[2].y));
    // No branch: for each draw, Mesa's driver over Vulkan compiles a control shader anew that has one on a uniform.
    float away = mix(max(distance(middle, NODE(view).position), 0.001), 1.0, SplitView.z == ORTHOGRAPHIC);
    float pixels = size * scale / away * 0.5 * float(SplitView.y);
    return CameraTessellation * pixels / PIXELS_PER_SPLIT;
}

// How far a point of the patch can be moved.
float GetReach()
{
    float reach = 0.0, factor = 0.0;
    for (uint i = 0u; i < max(In[0].materialCount, 1u); i++)
        reach = max(reach, dot(abs(MATERIAL(In[0].materials[i]).displacement), vec2(1.0)));
    for (int i = 0; i < CORNERS; i++) factor = max(factor, abs(In[i].displacement));
    return reach * factor;
}

// A view that zooms in would split all that lies around it as finely as it can.
bool IsBesideView()
{
    mat4 rows = transpose(GetProjectionView());
    mat4 sides = mat4(rows[3] + rows[0], rows[3] - rows[0], rows[3] + rows[1], rows[3] - rows[1]);
    vec4 inside = vec4(In[0].position, 1.0) * sides;
    for (int i = 1; i < CORNERS; i++) inside = max(inside, vec4(In[i].position, 1.0) * sides);
    vec4 scales = vec4(length(sides[0].xyz), length(sides[1].xyz), length(sides[2].xyz), length(sides[3].xyz));
    return any(lessThan(inside, -GetReach() * scales));
}

void main()
{
#define COPY(MEMBER) Out[gl_InvocationID].MEMBER = In[gl_InvocationID].MEMBER
    COPY(position), COPY(normal), COPY(tangent), COPY(uv), COPY(color), COPY(materialWeights), COPY(displacement);
    COPY(node), COPY(materials), COPY(materialCount);
    if (gl_InvocationID != 0) return;

    float most = IsBesideView() ? 1.0 : 64.0;
#if CORNERS == 3
    vec3 outer = clamp(vec3(GetSplits(1, 2), GetSplits(2, 0), GetSplits(0, 1)), 1.0, most);
    gl_TessLevelInner[0] = max(outer.x, max(outer.y, outer.z));
#else
    vec4 outer = clamp(vec4(GetSplits(3, 0), GetSplits(0, 1), GetSplits(1, 2), GetSplits(2, 3)), 1.0, most);
    gl_TessLevelInner[0] = max(outer.y, outer.w);
    gl_TessLevelInner[1] = max(outer.x, outer.z);
#endif
    for (int i = 0; i < CORNERS; i++) gl_TessLevelOuter[i] = outer[i];
}

#else

#define CONSTANT_UNITS
#include "MaterialBlending.glsl"
#include "Projection.glsl"

out Fragment { FRAGMENT_MEMBERS } Out;

#if CORNERS == 3
layout(triangles, fractional_odd_spacing, ccw) in;
#define MIX(MEMBER) (In[0].MEMBER * gl_TessCoord.x + In[1].MEMBER * gl_TessCoord.y + In[2].MEMBER * gl_TessCoord.z)
#else
layout(quads, fractional_odd_spacing, cw) in; // quads are wound against triangles
#define MIX_SIDE(A, B, MEMBER) (In[A].MEMBER * (1.0 - gl_TessCoord.x) + In[B].MEMBER * gl_TessCoord.x)
#define MIX(MEMBER) (MIX_SIDE(0, 1, MEMBER) * (1.0 - gl_TessCoord.y) + MIX_SIDE(3, 2, MEMBER) * gl_TessCoord.y)
#endif

// Of a relief's height. Shadows are looked up along normals that know nothing of its slopes, so lights see it lower.
const float SHADOW_SINK = 0.15;

float GetDisplacement(uvec4 materials, uint count, vec3 weights, vec2 uv)
{
    vec4 heights = ReadHeights(materials, count, uv), shares = GetShares(materials, count, weights, heights);
    float sum = 0.0;
    for (uint i = 0u; i < max(count, 1u); i++)
    {
        if (!HasSlot(materials[i], SLOT_DISPLACEMENT, FEATURES)) continue;
        vec2 displacement = MATERIAL(materials[i]).displacement;
        if (HasRenderFlag(RENDER_SHADOW)) displacement.y -= SHADOW_SINK * abs(displacement.x);
        sum += (heights[i] * displacement.x + displacement.y) * shares[i];
    }
    return sum;
}

void main()
{
    precise vec3 position = MIX(position), normal = normalize(MIX(normal));
    precise vec2 uv = MIX(uv);
    vec3 weights = MIX(materialWeights);
    position += normal * GetDisplacement(In[0].materials, In[0].materialCount, weights, uv) * MIX(displacement);

    Out.position = position;
    Out.normal = normal;
    Out.tangent = MIX(tangent);
    Out.uv = uv;
    Out.color = MIX(color);
    Out.materialWeights = weights;
    Out.displacement = 0.0;
    Out.node = In[0].node;
    Out.materials = In[0].materials;
    Out.materialCount = In[0].materialCount;
    Project(position, In[0].node);
}

#endif

#endif
