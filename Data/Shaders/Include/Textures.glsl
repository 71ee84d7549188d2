// Reading textures through handles. The renderer defines the switches and enables the extensions.
//
// A handle is a uvec2; 0 is no texture. Ask HasTexture first: what the other functions return without one means nothing.
// With BINDLESS_TEXTURES it is the driver's handle. Otherwise x is a layer of a pool + 1 and y a binding, which a table
// turns into one of a few texture units (see TexturePools.h).
//
//   A handle that is the same in the whole draw, as those of its materials are:
//     SampleTexture(handle, uv)                        fragment stage only
//     SampleTextureGrad(handle, uv, dx, dy)
//     SampleTextureLevel(handle, uv, level)
//   A handle that may differ from pixel to pixel:
//     SampleVarying(handle, uv, dx, dy)
//     SampleVaryingLevel(handle, uv, level)
//     GetTextureSize(handle)
//   Shadow maps, any handle. Coordinates and depth go from 0 to 1, and 1 means lit. The layer is a point light's face,
//   else 0:
//     CompareShadow(handle, layer, uv, depth)          one filtered comparison
//     CompareShadow(handle, layer, uuvv, depths)       four: at (x, z), (y, z), (x, w), (y, w); one depth or four
//     HasShadowMap(handle), GetShadowMapSize(handle)
//   Cube maps, any handle. A shader that reads them beside other handles needs FEATURE_PROBES:
//     HasCube(handle), SampleCube(handle, direction, level), CountCubeLevels(handle), CubeHoldsFloats(handle)
//
// The world's maps have units of their own: BRDFTable, DiffuseEnvironment, SpecularEnvironment. HasMap, CountMapLevels
// and MapHoldsFloats tell of them, by MAP_BRDF, MAP_DIFFUSE and MAP_SPECULAR.

#ifndef TEXTURES_GLSL
#define TEXTURES_GLSL

#include "Features.glsl"

layout(binding = 13) uniform sampler2D BRDFTable;
layout(binding = 14) uniform samplerCube DiffuseEnvironment;
layout(binding = 15) uniform samplerCube SpecularEnvironment;

const int MAP_BRDF = 0, MAP_DIFFUSE = 1, MAP_SPECULAR = 2;

// The word that describes a texture: its unit + 1, 0 while it has none, and in the second byte its levels. The unit of an
// image stands in the first byte, that of a shadow map or a cube in the last, so that none is read as another kind.
const uint TEXTURE_FLOATS = 1u << 16, TEXTURE_CUBE = 1u << 17;

layout(std140, binding = 7) uniform TextureBlock
{
    uvec4 EnvironmentWords; // by MAP_...

    // Two entries in each. With pools there is one for each binding: its word, and its width and height less one in 16
    // bits each. With bindless textures they are the handles of the cubes that hold floats, up to a 0.
    uvec4 TextureEntries[1000];
};

uvec2 GetEntry(uint index)
{
    uvec4 pair = TextureEntries[index >> 1];
    return (index & 1u) == 0u ? pair.xy : pair.zw;
}

bool HasMap(int map)
{
    return EnvironmentWords[map] != 0u;
}

int CountMapLevels(int map)
{
    return int(EnvironmentWords[map] >> 8 & 0xFFu);
}

bool MapHoldsFloats(int map)
{
    return (EnvironmentWords[map] & TEXTURE_FLOATS) != 0u;
}

#if BINDLESS_TEXTURES

bool HasTexture(uvec2 handle)
{
    return handle != uvec2(0u);
}

#define SampleTexture(handle, uv) texture(sampler2D(handle), uv)

vec4 SampleTextureGrad(uvec2 handle, vec2 uv, vec2 dx, vec2 dy)
{
    return textureGrad(sampler2D(handle), uv, dx, dy);
}

vec4 SampleTextureLevel(uvec2 handle, vec2 uv, float level)
{
    return textureLod(sampler2D(handle), uv, level);
}

vec4 SampleVarying(uvec2 handle, vec2 uv, vec2 dx, vec2 dy)
{
    return SampleTextureGrad(handle, uv, dx, dy);
}

vec4 SampleVaryingLevel(uvec2 handle, vec2 uv, float level)
{
    return SampleTextureLevel(handle, uv, level);
}

ivec2 GetTextureSize(uvec2 handle)
{
    return textureSize(sampler2D(handle), 0);
}

float CompareShadow(uvec2 handle, int layer, vec2 uv, float depth)
{
    return texture(sampler2DArrayShadow(handle), vec4(uv, layer, depth));
}

vec4 CompareShadow(uvec2 handle, int layer, vec4 uuvv, vec4 depths)
{
    return vec4(CompareShadow(handle, layer, uuvv.xz, depths.x), CompareShadow(handle, layer, uuvv.yz, depths.y),
                CompareShadow(handle, layer, uuvv.xw, depths.z), CompareShadow(handle, layer, uuvv.yw, depths.w));
}

bool HasShadowMap(uvec2 handle)
{
    return HasTexture(handle);
}

ivec2 GetShadowMapSize(uvec2 handle)
{
    return textureSize(sampler2DArrayShadow(handle), 0).xy;
}

bool HasCube(uvec2 handle)
{
    return HasTexture(handle);
}

vec4 SampleCube(uvec2 handle, vec3 direction, float level)
{
    return textureLod(samplerCube(handle), direction, level);
}

int CountCubeLevels(uvec2 handle)
{
    return textureQueryLevels(samplerCube(handle));
}

bool CubeHoldsFloats(uvec2 handle)
{
    for (uint i = 0u; GetEntry(i) != uvec2(0u); i++)
        if (GetEntry(i) == handle) return true;
    return false;
}

#else

layout(binding = 10) uniform samplerCubeArray CubePools[3];
layout(binding = 16) uniform sampler2DArrayShadow ShadowPools[4];
layout(binding = 20) uniform sampler2DArray ImagePools[12];

uint GetUnit(uvec2 handle)
{
    return max(GetEntry(handle.y).x & 0xFFu, 1u) - 1u;
}

uint GetOtherUnit(uvec2 handle)
{
    return max(GetEntry(handle.y).x >> 24, 1u) - 1u;
}

float GetLayer(uvec2 handle)
{
    return float(handle.x - 1u);
}

bool HasTexture(uvec2 handle)
{
    return (GetEntry(handle.y).x & 0xFFu) != 0u;
}

ivec2 GetTextureSize(uvec2 handle)
{
    uint size = GetEntry(handle.y).y;
    return ivec2(size & 0xFFFFu, size >> 16) + 1;
}

// An array of samplers may only be indexed with a number that all pixels of a draw share, and one multi-draw holds many
// materials. WITH_..._UNIT run a statement in which `unit` is such a number: a constant, in the case of a switch.
#define UNIT_CASE(NUMBER, STATEMENT) case NUMBER: { const uint unit = NUMBER; STATEMENT; break; }
#define UNIT_CASES_3(S) UNIT_CASE(0u, S) UNIT_CASE(1u, S) UNIT_CASE(2u, S)
#define UNIT_CASES_4(S) UNIT_CASES_3(S) UNIT_CASE(3u, S)
#define UNIT_CASES_8(S) UNIT_CASES_4(S) UNIT_CASE(4u, S) UNIT_CASE(5u, S) UNIT_CASE(6u, S) UNIT_CASE(7u, S)
#define UNIT_CASES_12(S) UNIT_CASES_8(S) UNIT_CASE(8u, S) UNIT_CASE(9u, S) UNIT_CASE(10u, S) UNIT_CASE(11u, S)

// llvmpipe runs every case of a switch, but takes any index on which the pixels that it shades together agree. So there
// the statement runs once for each unit that they have between them; a test at the loop's head would make it run
// once more. Pixels beside the triangle are in the loop but never first: it would not end until the driver's limit for
// all loops is used up.
#define WITH_EACH_UNIT(UNIT, STATEMENT)                                                                                \
    {                                                                                                                  \
        uint own = UNIT, unit;                                                                                         \
        do                                                                                                             \
        {                                                                                                              \
            unit = readFirstInvocationARB(own);                                                                        \
            if (unit == own) STATEMENT;                                                                                \
        } while (unit != own && !gl_HelperInvocation);                                                                 \
    }

#if SOFTWARE_RENDERER && !defined(CONSTANT_UNITS)
#define WITH_CUBE_UNIT(STATEMENT) WITH_EACH_UNIT(GetOtherUnit(handle), STATEMENT)
#else
#define WITH_CUBE_UNIT(STATEMENT) switch (GetOtherUnit(handle)) { UNIT_CASES_3(STATEMENT) }
#endif

// For such an index it compiles the call against every sampler of the shader, and crashes when one of them wants more
// arguments: a cube array beside any other call, and any cube beside a call with gradients. In a tessellation stage
// it crashes on any texture with mipmaps, so those define CONSTANT_UNITS.
#if SOFTWARE_RENDERER && !USES(FEATURE_PROBES) && !defined(CONSTANT_UNITS)
#define WITH_SHARED_UNIT(STATEMENT) { uint unit = GetUnit(handle); STATEMENT; }
#define WITH_IMAGE_UNIT(STATEMENT) WITH_EACH_UNIT(GetUnit(handle), STATEMENT)
#define WITH_SHADOW_UNIT(STATEMENT) WITH_EACH_UNIT(GetOtherUnit(handle), STATEMENT)
#define SampleTexture(handle, uv) texture(ImagePools[GetUnit(handle)], vec3(uv, GetLayer(handle)))
#define READ_WITH_GRADIENTS(POOL, POINT) textureLod(POOL, POINT, GetLevel(vec2(GetTextureSize(handle)), dx, dy))
#else
#define WITH_IMAGE_UNIT(STATEMENT) switch (GetUnit(handle)) { UNIT_CASES_12(STATEMENT) }
#define WITH_SHARED_UNIT(STATEMENT) WITH_IMAGE_UNIT(STATEMENT)
#define WITH_SHADOW_UNIT(STATEMENT) switch (GetOtherUnit(handle)) { UNIT_CASES_4(STATEMENT) }
#define SampleTexture(handle, uv) SampleTextureGrad(handle, uv, dFdx(uv), dFdy(uv))
#define READ_WITH_GRADIENTS(POOL, POINT) textureGrad(POOL, POINT, dx, dy)
#endif

float GetLevel(vec2 size, vec2 dx, vec2 dy)
{
    return log2(max(max(length(dx * size), length(dy * size)), 1e-6));
}

vec4 SampleTextureGrad(uvec2 handle, vec2 uv, vec2 dx, vec2 dy)
{
    vec4 result = vec4(0.0);
    WITH_SHARED_UNIT(result = READ_WITH_GRADIENTS(ImagePools[unit], vec3(uv, GetLayer(handle))))
    return result;
}

vec4 SampleTextureLevel(uvec2 handle, vec2 uv, float level)
{
    vec4 result = vec4(0.0);
    WITH_SHARED_UNIT(result = textureLod(ImagePools[unit], vec3(uv, GetLayer(handle)), level))
    return result;
}

vec4 SampleVarying(uvec2 handle, vec2 uv, vec2 dx, vec2 dy)
{
    vec4 result = vec4(0.0);
    WITH_IMAGE_UNIT(result = READ_WITH_GRADIENTS(ImagePools[unit], vec3(uv, GetLayer(handle))))
    return result;
}

vec4 SampleVaryingLevel(uvec2 handle, vec2 uv, float level)
{
    vec4 result = vec4(0.0);
    WITH_IMAGE_UNIT(result = textureLod(ImagePools[unit], vec3(uv, GetLayer(handle)), level))
    return result;
}

float CompareShadow(uvec2 handle, int layer, vec2 uv, float depth)
{
    float result = 1.0;
    WITH_SHADOW_UNIT(result = texture(ShadowPools[unit], vec4(uv, GetLayer(handle) + float(layer), depth)))
    return result;
}

vec4 CompareShadow(uvec2 handle, int layer, vec4 uuvv, vec4 depths)
{
    vec4 result = vec4(1.0);
    float z = GetLayer(handle) + float(layer);
    WITH_SHADOW_UNIT(result = vec4(texture(ShadowPools[unit], vec4(uuvv.xz, z, depths.x)),
                                   texture(ShadowPools[unit], vec4(uuvv.yz, z, depths.y)),
                                   texture(ShadowPools[unit], vec4(uuvv.xw, z, depths.z)),
                                   texture(ShadowPools[unit], vec4(uuvv.yw, z, depths.w))))
    return result;
}

bool HasShadowMap(uvec2 handle)
{
    return GetEntry(handle.y).x >> 24 != 0u;
}

ivec2 GetShadowMapSize(uvec2 handle)
{
    return GetTextureSize(handle);
}

bool HasCube(uvec2 handle)
{
    return HasShadowMap(handle) && (GetEntry(handle.y).x & TEXTURE_CUBE) != 0u;
}

vec4 SampleCube(uvec2 handle, vec3 direction, float level)
{
    vec4 result = vec4(0.0);
    WITH_CUBE_UNIT(result = textureLod(CubePools[unit], vec4(direction, GetLayer(handle)), level))
    return result;
}

int CountCubeLevels(uvec2 handle)
{
    return int(GetEntry(handle.y).x >> 8 & 0xFFu);
}

bool CubeHoldsFloats(uvec2 handle)
{
    return (GetEntry(handle.y).x & TEXTURE_FLOATS) != 0u;
}

#endif

vec4 CompareShadow(uvec2 handle, int layer, vec4 uuvv, float depth)
{
    return CompareShadow(handle, layer, uuvv, vec4(depth));
}

#endif
