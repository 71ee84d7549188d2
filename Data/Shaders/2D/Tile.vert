#version 450
// A tile over a camera's picture, in pixels from the top left of the target.

layout(location = 0) in vec3 VertexPosition;
layout(location = 1) in vec4 VertexTexCoords;

uniform mat4 matrix;     // the fourth components of its axes are the colour
uniform vec4 clipregion; // x, y, width, height
uniform ivec4 DrawViewport;
uniform uint RenderFlags;

const uint RENDER_FLIPPED = 0x1000u;

out vec2 TexCoords;
flat out vec4 Color;
out float gl_ClipDistance[4];

void main()
{
    TexCoords = VertexTexCoords.xy;
    Color = vec4(matrix[0].w, matrix[1].w, matrix[2].w, matrix[3].w);

    vec2 pixel = matrix[0].xy * VertexPosition.x + matrix[1].xy * VertexPosition.y + matrix[3].xy;
    vec2 projected = pixel / vec2(DrawViewport.zw) * 2.0 - 1.0;
    gl_Position = vec4(projected.x, (RenderFlags & RENDER_FLIPPED) != 0u ? projected.y : -projected.y, 0.0, 1.0);

    vec4 distances = vec4(pixel - clipregion.xy, clipregion.xy + clipregion.zw - pixel);
    for (int i = 0; i < 4; i++) gl_ClipDistance[i] = distances[i];
}
