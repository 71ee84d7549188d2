#version 450
// Screen values in, screen values out: a tile knows no gamma.

#ifndef FEATURES
#define FEATURES 0
#endif
#include "../Include/Textures.glsl"

uniform uvec2 texturehandle;
uniform uint RenderFlags;

const uint RENDER_BLENDED = 0x800u;

in vec2 TexCoords;
flat in vec4 Color;
layout(location = 0) out vec4 Image;

void main()
{
    vec4 color = HasTexture(texturehandle) ? Color * SampleTexture(texturehandle, TexCoords) : Color;
    Image = vec4(color.rgb, 1.0) * ((RenderFlags & RENDER_BLENDED) != 0u ? color.a : 1.0);
}
