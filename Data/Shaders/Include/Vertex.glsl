// A mesh's vertex, the instance that it belongs to, and its way into the world.

#ifndef VERTEX_GLSL
#define VERTEX_GLSL

#include "Fragment.glsl"
#include "Instance.glsl"
#include "Projection.glsl"

layout(location = 0) in vec3 VertexPosition;
layout(location = 1) in vec4 VertexTexCoords;
layout(location = 2) in uvec2 VertexFrame;   // a quaternion of half floats; a negative w marks a mirrored frame
layout(location = 3) in uvec4 VertexColor;   // or its bones
layout(location = 4) in uvec4 VertexWeights; // of three bones; then the low byte of the displacement
layout(location = 5) in uvec4 VertexBlend;   // the high byte of the displacement; the weights of materials 1 to 3

out Fragment { FRAGMENT_MEMBERS } Out;

// A point of a mesh with its frame, in whatever space.
struct Corner
{
    vec3 position;
    vec3 normal;
    vec4 tangent;
};

Corner ReadCorner()
{
    vec4 frame = normalize(UnpackHalves(VertexFrame));
    vec3 tangent = Rotate(frame, vec3(1.0, 0.0, 0.0));
    return Corner(VertexPosition, Rotate(frame, vec3(0.0, 0.0, 1.0)), vec4(tangent, frame.w < 0.0 ? -1.0 : 1.0));
}

Corner TransformCorner(Corner corner, mat3 axes, vec3 origin)
{
    float handedness = determinant(axes) < 0.0 ? -1.0 : 1.0;
    return Corner(axes * corner.position + origin, TransformNormal(axes, corner.normal),
                  vec4(normalize(axes * corner.tangent.xyz), corner.tangent.w * handedness));
}

void EmitCorner(Corner corner, uint node, vec2 uv, vec4 color, uvec4 materials, uint materialCount)
{
    Out.position = corner.position;
    Out.normal = corner.normal;
    Out.tangent = corner.tangent;
    Out.uv = uv;
    Out.color = color;
    Out.materialWeights = vec3(VertexBlend.yzw) / 255.0;
    Out.displacement = unpackHalf2x16(VertexWeights.w | VertexBlend.x << 8).x;
    Out.node = node;
    Out.materials = materials;
    Out.materialCount = materialCount;
    Project(corner.position, node);
}

// For a draw of the visibility list; the colour is the vertex's own.
void EmitCorner(Corner corner, uint node, vec4 color)
{
    EmitCorner(corner, node, MapTexCoords(node, VertexTexCoords.xy), GetNodeColor(node) * color,
               GetInstanceMaterials(), GetInstanceRow(0u).z);
}

#endif
