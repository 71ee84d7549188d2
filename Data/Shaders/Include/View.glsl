// The camera or light that is being drawn, and what the renderer says of the pass.

#ifndef VIEW_GLSL
#define VIEW_GLSL

#include "Features.glsl"
#include "Records.glsl"

uniform uint CameraID;
uniform uint PassIndex; // the face of a point light's shadow
uniform uint RenderFlags;
uniform int CameraProjectionMode;
uniform ivec4 DrawViewport; // in pixels from the target's top left

const uint RENDER_NO_PROBES = 0x001u, RENDER_NORMALS = 0x004u, RENDER_METALLIC_ROUGHNESS = 0x008u,
           RENDER_ALBEDO = 0x010u, RENDER_Z_POSITION = 0x020u, RENDER_NO_LAMPS = 0x080u, RENDER_REFLECTION = 0x200u,
           RENDER_BLENDED = 0x800u, RENDER_FLIPPED = 0x1000u, RENDER_SHADOW = 0x2000u;

const int ORTHOGRAPHIC = 1;
const float PI = 3.14159265;
const float TEXTURE_GAMMA = 2.2;

bool HasRenderFlag(uint flag)
{
    return (RenderFlags & flag) != 0u;
}

bool IsOrthographic()
{
    return USES(FEATURE_ORTHOGRAPHIC) && CameraProjectionMode == ORTHOGRAPHIC;
}

vec3 GetCameraPosition()
{
    return NODE(CameraID).position;
}

vec3 GetCameraForward()
{
    return normalize(NODE(CameraID).k);
}

// Unit length.
vec3 GetDirectionToCamera(vec3 position)
{
    return IsOrthographic() ? -GetCameraForward() : normalize(GetCameraPosition() - position);
}

// Across the picture, against which a slanted camera looks askew.
float GetViewDepth(vec3 position)
{
    vec3 forward = GetCameraForward(), normal = cross(NODE(CameraID).i, NODE(CameraID).j);
    return dot(position - GetCameraPosition(), normal) / dot(forward, normal);
}

// What a value of the depth buffer, 0 to 1, stands for.
float GetViewDepth(float stored)
{
    vec2 range = CAMERA(CameraID).range;
    return IsOrthographic() ? mix(range.x, range.y, stored) : range.x * range.y / mix(range.y, range.x, stored);
}

mat4 GetProjectionView()
{
    return MATRIX(CameraID + MATRIX_PROJECTION_VIEW + PassIndex);
}

float GetSeconds()
{
    return float(WORLD.time) * 0.001;
}

vec3 DecodeColor(vec3 stored)
{
    return pow(max(stored, 0.0), vec3(TEXTURE_GAMMA));
}

// The colour of a cube map's texel.
vec3 DecodeColor(vec3 stored, bool floats)
{
    return floats ? stored : DecodeColor(stored);
}

#endif
