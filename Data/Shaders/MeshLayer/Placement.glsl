// Where the instance of a mesh layer's cell stands: the twin of "Rendering/InstanceGrid.h". Places are x and z in the
// layer's frame, which is the terrain's position and rotation without its scale.

#ifndef PLACEMENT_GLSL
#define PLACEMENT_GLSL

#include "../Include/View.glsl"

// The instances of one mesh; the first five words are OpenGL's command.
struct LayerRecord
{
    uint count;
    uint instanceCount;
    uint firstIndex;
    int baseVertex;
    uint baseInstance; // where the cells of its variation's level begin
    uint material;
    uint unused[4];
    int alignment;
};

layout(std430, binding = 11) readonly buffer TransformBuffer { mat4 Transforms[]; };
layout(binding = 0) uniform sampler2D Heights; // flat ground may have none, which reads as 0

uniform uint terrainid;
uniform ivec2 terrainresolution;
uniform vec3 terrainscale;
uniform vec2 spacing;

const int NOISE_PERIOD = 16, VARIATION_PERIOD = 37;
const int ALIGNMENT_LEANING = 2;

// In the world.
struct Instance
{
    mat3 axes;
    vec3 origin;
};

float GetHeight(vec2 place)
{
    vec2 points = vec2(terrainresolution);
    vec2 point = clamp(place / terrainscale.xz + points * 0.5, vec2(0.0), points - 1.0);
    vec2 first = min(floor(point), points - 2.0), share = point - first;
    vec4 corners = textureGather(Heights, (first + 1.0) / points); // the sampler's own filter is too coarse
    return mix(mix(corners.w, corners.z, share.x), mix(corners.x, corners.y, share.x), share.y) * terrainscale.y;
}

vec3 GetNormal(vec2 place)
{
    vec2 x = vec2(terrainscale.x, 0.0), z = vec2(0.0, terrainscale.z);
    vec2 fall = vec2(GetHeight(place - x) - GetHeight(place + x), GetHeight(place - z) - GetHeight(place + z));
    return normalize(vec3(fall / (2.0 * terrainscale.xz), 1.0).xzy);
}

// A share of the turn that pitches up to the normal and then yaws downhill: none on level ground, all from 60 degrees.
mat3 Lean(mat3 axes, vec3 normal)
{
    const float LEVEL = 1e-5;
    float steepness = length(normal.xz);
    if (steepness <= LEVEL) return axes;

    float yaw = atan(abs(normal.x), normal.z) * (normal.x < -LEVEL ? -1.0 : 1.0);
    vec2 halves = vec2(atan(steepness, normal.y), yaw) / 2.0;
    vec2 s = sin(halves), c = cos(halves);
    vec3 turn = vec3(c.y * s.x, s.y * c.x, -s.y * s.x);
    float angle = atan(length(turn), c.x * c.y) * acos(clamp(2.0 * normal.y - 1.0, 0.0, 1.0)) * 2.0 / PI; // half of it
    vec4 q = vec4(normalize(turn) * -sin(angle), cos(angle));
    return mat3(Rotate(q, axes[0]), Rotate(q, axes[1]), Rotate(q, axes[2]));
}

Instance PlaceInstance(ivec2 cell, int alignment)
{
    mat4 noise = Transforms[cell.y % NOISE_PERIOD * NOISE_PERIOD + cell.x % NOISE_PERIOD];
    vec2 place = vec2(cell) * spacing - vec2(terrainresolution / 2) * terrainscale.xz + noise[3].xz;
    mat3 axes = mat3(noise);
    if (alignment == ALIGNMENT_LEANING) axes = Lean(axes, GetNormal(place));

    mat3 terrain = GetNodeAxes(terrainid);
    mat3 frame = mat3(terrain[0] / terrainscale.x, terrain[1] / terrainscale.y, terrain[2] / terrainscale.z);
    return Instance(frame * axes, frame * vec3(place.x, GetHeight(place), place.y) + NODE(terrainid).position);
}

#endif
