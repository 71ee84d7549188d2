#version 450
// The full screen. The quad's vertices are all zero, so its corners come from their numbers.

layout(location = 0) out vec2 TexCoords;

void main()
{
    const vec2 corners[4] = { vec2(0.0, 0.0), vec2(0.0, 1.0), vec2(1.0, 1.0), vec2(1.0, 0.0) };
    TexCoords = corners[(gl_VertexID - gl_BaseVertex) & 3];
    gl_Position = vec4(TexCoords * 2.0 - 1.0, 0.0, 1.0);
}
