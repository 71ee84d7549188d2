#version 450
// Shifts the scene where something transparent lies before it, and lays that over it.

#include "../Include/View.glsl"

layout(binding = 0) uniform sampler2D Scene;
layout(binding = 1) uniform sampler2D Depths;
layout(binding = 2) uniform sampler2D Transparency;
layout(binding = 3) uniform sampler2D Refraction; // a shift in pixels, and its depth, both times their cover

layout(location = 0) in vec2 TexCoords;
layout(location = 0) out vec4 Image;

void main()
{
    vec4 glass = textureLod(Transparency, TexCoords, 0.0), refraction = textureLod(Refraction, TexCoords, 0.0);
    vec2 size = vec2(textureSize(Scene, 0)), pixel = TexCoords * size;
    vec2 shifted = pixel + clamp(refraction.xy, pixel * -0.25, (size - pixel) * 0.25); // less and less towards a border

    // What stands before the glass is not seen through it, nor any of the four texels that the filter would take.
    vec4 depths = textureGather(Depths, shifted / size);
    float nearest = GetViewDepth(min(min(depths.x, depths.y), min(depths.z, depths.w)));
    bool behind = nearest * refraction.a > refraction.z;
    vec4 scene = textureLod(Scene, behind ? shifted / size : TexCoords, 0.0);
    Image = glass + scene * (1.0 - glass.a);
}
