// Which layers are painted at a place, and how their textures lie on the ground.
//
//     Paint paint = ReadPaint(grid.xz);
//     do
//     {
//         Coat coat = TakeCoat(paint, terrain, normal);
//         color += Read(coat.material, ProjectCoat(coat, place)) * coat.share;
//     } while (HasCoat(paint));

#ifndef TERRAIN_LAYERS_GLSL
#define TERRAIN_LAYERS_GLSL

#include "Ground.glsl"

layout(binding = TERRAIN_LAYERS) uniform usampler2D TerrainLayers;
layout(binding = TERRAIN_WEIGHTS) uniform sampler2D TerrainWeights;

const uint MAPPING_VERTICAL = 1u, MAPPING_TRILINEAR = 2u;
const uint FIRST_LAYER_ROW = 8u; // of a terrain's record
const float FAINTEST = 0.006;    // a smaller weight is rounding

// What is still to be read of a place.
struct Paint
{
    float base; // the weight of the first layer, which has all that the others leave
    uvec4 layers;
    vec4 weights;
    uvec4 record; // of the layer that is being read
    vec3 sides;   // its shares as seen along x, y and z
};

// One layer, projected along one axis.
struct Coat
{
    uint material;
    float share;
    vec3 tangent, bitangent; // where u and v grow
    float frequency;         // repeats for each unit of the grid
};

Paint ReadPaint(vec2 grid)
{
    ivec2 cell = ClampToGrid(ivec2(grid));
    vec2 within = clamp(min(grid, vec2(TerrainResolution - 1)) - vec2(cell), 0.0, 1.0);
    uvec4 layers = texelFetch(TerrainLayers, cell, 0);
    vec4 weights = textureLod(TerrainWeights, (vec2(2 * cell) + 0.5 + within) / vec2(2 * TerrainResolution), 0.0);
    if (!HasTerrainMap(TERRAIN_LAYERS) || !HasTerrainMap(TERRAIN_WEIGHTS)) layers = uvec4(0u);

    weights *= vec4(notEqual(layers, uvec4(0u))) * step(FAINTEST, weights);
    float base = 1.0 - dot(weights, vec4(1.0));
    return Paint(base * step(FAINTEST, base), layers, weights, uvec4(0u), vec3(0.0));
}

bool HasCoat(Paint paint)
{
    return paint.base + dot(paint.weights, vec4(1.0)) + dot(paint.sides, vec3(1.0)) > 0.0;
}

// They add up to 1. Most ground faces one axis well enough to need no other.
vec3 GetSideShares(uint mapping, vec3 normal)
{
    vec3 facing = normal * normal;
    if (mapping == MAPPING_VERTICAL) facing = vec3(facing.x, 0.0, facing.z + 1e-4);
    facing = max(facing / dot(facing, vec3(1.0)) - 0.25, 0.0);
    bool sideways = mapping == MAPPING_VERTICAL || mapping == MAPPING_TRILINEAR;
    return sideways ? facing / dot(facing, vec3(1.0)) : vec3(0.0, 1.0, 0.0);
}

void TakeLayer(inout Paint paint, uint terrain, vec3 normal)
{
    uint layer = 0u;
    float weight = paint.base;
    paint.base = 0.0;
    for (int i = 0; i < 4; i++)
    {
        if (weight > 0.0) continue;
        layer = paint.layers[i];
        weight = paint.weights[i];
        paint.weights[i] = 0.0;
    }
    paint.record = ROW(terrain * 4u + FIRST_LAYER_ROW + layer);
    paint.sides = GetSideShares(paint.record.w, normal) * weight;
}

// The normal is that of GetFrameNormal. From above and from either side a texture is upright and not mirrored.
Coat TakeCoat(inout Paint paint, uint terrain, vec3 normal)
{
    if (!any(greaterThan(paint.sides, vec3(0.0)))) TakeLayer(paint, terrain, normal);
    vec3 axis = paint.sides.y > 0.0 ? vec3(0, 1, 0) : paint.sides.x > 0.0 ? vec3(1, 0, 0) : vec3(0, 0, 1);
    float share = dot(paint.sides, axis), side = dot(normal, axis) < 0.0 ? -1.0 : 1.0;
    paint.sides *= 1.0 - axis;

    float frequency = uintBitsToFloat(paint.record.y) * 512.0 / float(TerrainResolution.x);
    return Coat(paint.record.x, share, vec3(axis.y - axis.z * side, 0.0, axis.x * side),
                -vec3(0.0, 1.0 - axis.y, axis.y), frequency);
}

// Heights in the unit of the grid, so that a texture is as large on a cliff as on a plain.
vec3 GetTextureSpace(vec3 grid, TerrainFrame frame)
{
    return grid * vec3(1.0, frame.scale.y / frame.scale.x, 1.0);
}

// Of a place in texture space, or of a step there.
vec2 ProjectCoat(Coat coat, vec3 place)
{
    return vec2(dot(place, coat.tangent), dot(place, coat.bitangent)) * coat.frequency;
}

#endif
