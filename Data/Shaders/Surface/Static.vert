#version 450
// A mesh where its entity stands, or a sprite that turns to the camera.

#include "../Include/Vertex.glsl"

const int VIEW_BILLBOARD = 1, VIEW_ABOUT_X = 2, VIEW_ABOUT_Y = 3;

// The direction without its share along a unit axis; the fallback when nothing is left.
vec3 Flatten(vec3 direction, vec3 axis, vec3 fallback)
{
    vec3 rest = direction - axis * dot(direction, axis);
    return dot(rest, rest) > 1e-10 ? normalize(rest) : fallback;
}

// A sprite shows its front to who looks along its z axis. It keeps its size, and stays mirrored when it is.
mat3 TurnSprite(mat3 axes, vec3 position, int mode)
{
    vec3 size = vec3(length(axes[0]), length(axes[1]), length(axes[2]));
    if (determinant(axes) < 0.0) size.x = -size.x;
    vec3 x = axes[0] / size.x, y = axes[1] / size.y, z = cross(x, y); // also when it is scaled flat
    vec3 up = normalize(NODE(CameraID).j), away = -GetDirectionToCamera(position);

    if (mode == VIEW_BILLBOARD)
        z = GetCameraForward(), y = Flatten(up, z, y);
    else if (mode == VIEW_ABOUT_X)
        z = Flatten(away, x, z), y = cross(z, x);
    else if (mode == VIEW_ABOUT_Y)
        z = Flatten(away, y, z);
    else
        y = Flatten(up, z, y);
    return mat3(cross(y, z) * size.x, y * size.y, z * size.z);
}

void main()
{
    uint node = GetInstanceNode();
    mat3 axes = GetNodeAxes(node);
    vec3 origin = NODE(node).position;
    if (USES(FEATURE_TURNING_SPRITES) && (NODE(node).flags & NODE_SPRITE) != 0u && NODE(node).index > 0)
        axes = TurnSprite(axes, origin, NODE(node).index);
    EmitCorner(TransformCorner(ReadCorner(), axes, origin), node, vec4(VertexColor) / 255.0);
}
