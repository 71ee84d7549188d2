#version 450
// A quad for each particle. Their records, of one slot each, follow the two slots of the emitter's own.

#include "../Include/Vertex.glsl"

void main()
{
    uint node = GetInstanceNode();
    uint row = (node + 2u + uint(gl_VertexID - gl_BaseVertex) / 4u) * 4u;
    vec3 center = uintBitsToFloat(ROW(row).xyz);
    vec2 size = unpackHalf2x16(ROW(row).w);
    vec4 color = UnpackHalves(ROW(row + 2u).xy);
    vec4 motion = UnpackHalves(ROW(row + 3u).xy); // the velocity, then the rotation

    vec3 toCamera = GetDirectionToCamera(center);
    vec3 forward = GetCameraForward(), right = normalize(cross(NODE(CameraID).j, forward)), up = cross(forward, right);
    float angle = radians(motion.w);
    vec3 x = right * cos(angle) + up * sin(angle), y = up * cos(angle) - right * sin(angle);
    vec3 across = cross(toCamera, motion.xyz);
    if ((NODE(node).flags & NODE_ALONG_VELOCITY) != 0u && dot(across, across) > 1e-10)
        x = normalize(across), y = normalize(motion.xyz);

    vec3 position = center + x * VertexPosition.x * size.x + y * VertexPosition.y * size.y;
    EmitCorner(Corner(position, toCamera, vec4(x, 1.0)), node, color);
}
