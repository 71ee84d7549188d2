#version 450
// A box around the camera that is infinitely far away. Its instance is no node.

#include "../Include/Vertex.glsl"

out vec3 Direction;
flat out uint Material;

void main()
{
    Direction = VertexPosition;
    Material = GetInstanceMaterials().x;

    // Parallel rays would all meet one texel, so an orthographic camera gets a view of 90 degrees.
    vec4 projected = GetProjectionView() * vec4(VertexPosition, 0.0);
    if (IsOrthographic())
    {
        projected.xy *= 0.5 * float(DrawViewport.w) / CAMERA(CameraID).zoom;
        projected.w = dot(VertexPosition, GetCameraForward());
    }
    gl_Position = vec4(projected.xy, 0.0, projected.w);
#if USES(FEATURE_CLIPPING)
    for (int i = 0; i < 5; i++) gl_ClipDistance[i] = 1.0;
#endif
}
