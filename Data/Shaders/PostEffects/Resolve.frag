#version 450
// Makes one pixel of its samples. Each ends at white, as it would in a plain picture: else one that lies in a highlight
// would turn its whole pixel white. Only where all go beyond white does the pixel.

layout(binding = 8) uniform sampler2DMS Samples;

layout(location = 0) out vec4 Image;

void main()
{
#ifdef FEATURES
    const int count = FEATURES; // a software driver is slow at loops of unknown length
#else
    int count = textureSamples(Samples);
#endif
    ivec2 pixel = ivec2(gl_FragCoord.xy);
    vec4 darkest = texelFetch(Samples, pixel, 0), sum = min(darkest, 1.0);
    for (int i = 1; i < count; i++)
    {
        vec4 value = texelFetch(Samples, pixel, i);
        darkest = min(darkest, value);
        sum += min(value, 1.0);
    }
    Image = max(sum / float(count), darkest);
}
