// How much of a light reaches a point, from 0 to 1. `normal` is that of the geometry, on the light's side, and `bend`
// the sine between it and the triangle's own.

#ifndef SHADOWS_GLSL
#define SHADOWS_GLSL

#include "Textures.glsl"
#include "View.glsl"

const float CASCADE_BLEND = 0.12; // of the way from a cascade's border to its centre
const float LAST_BLEND = 0.05;    // of the way to where the last one ends

// How far a point is lifted off its surface, in texels of the map: far enough that no comparison of the filter meets
// the surface itself, however it slopes against the map, which is seen along `axis`.
float GetLift(vec3 normal, float bend, vec3 axis)
{
    float cosine = dot(normal, axis);
    return 0.6 + 2.3 * min(sqrt(max(1.0 - cosine * cosine, 0.0)) + bend, 1.0);
}

// What a texel of a map covers in the world, where the projection's w is 1.
float GetTexelSize(mat4 projection, float size)
{
    vec3 x = vec3(projection[0].x, projection[1].x, projection[2].x);
    vec3 y = vec3(projection[0].y, projection[1].y, projection[2].y);
    return 2.0 * inversesqrt(min(dot(x, x), dot(y, y))) / size;
}

// The mean of 3 x 3 filtered comparisons, a texel apart. They weigh four texels in each direction by 1 - f, 1, 1 and f,
// which two well-placed taps do as well. `projected` runs from -1 to 1.
float ReadShadow(uvec2 map, int layer, vec3 projected, float size)
{
    const float depthSteps = 2.0 / 16777216.0;
    vec3 point = projected * 0.5 + 0.5;
    vec2 texel = point.xy * size - 0.5, corner = floor(texel), f = texel - corner;
    vec2 lowWeight = 2.0 - f, highWeight = 1.0 + f;
    vec2 low = corner - 0.5 + 1.0 / lowWeight, high = corner + 1.5 + f / highWeight;
    vec4 lit = CompareShadow(map, layer, vec4(low.x, high.x, low.y, high.y) / size, min(point.z, 1.0) - depthSteps);
    return dot(lit.xy * lowWeight.y + lit.zw * highWeight.y, vec2(lowWeight.x, highWeight.x)) / 9.0;
}

int GetCubeFace(vec3 direction)
{
    vec3 size = abs(direction);
    int axis = size.x >= max(size.y, size.z) ? 0 : size.y >= size.z ? 1 : 2;
    return axis * 2 + int(direction[axis] < 0.0);
}

float GetLampShadow(uint light, int kind, vec3 position, vec3 normal, float bend, vec3 toLight)
{
    uvec2 map = LIGHT(light).shadowMap;
    if (!USES(FEATURE_LAMP_SHADOWS) || !HasShadowMap(map)) return 1.0;

    int face = 0;
    float size = float(GetShadowMapSize(map).x);
    vec3 away = position - LIGHT(light).shadowView[3].xyz; // from where a point light was when it drew its map
    mat4 projection = MATRIX(light + MATRIX_PROJECTION_VIEW);
    vec3 axis = kind == LIGHT_POINT  ? vec3(equal(ivec3(GetCubeFace(away) / 2), ivec3(0, 1, 2)))
                : kind == LIGHT_SPOT ? vec3(projection[0].w, projection[1].w, projection[2].w)
                                     : toLight;
    float depth = kind == LIGHT_POINT ? abs(dot(away, axis)) : (projection * vec4(position, 1.0)).w;
    vec3 lift = normal * GetLift(normal, bend, axis) * GetTexelSize(projection, size) * depth;
    if (kind == LIGHT_POINT)
    {
        face = GetCubeFace(away + lift);
        projection = MATRIX(light + MATRIX_PROJECTION_VIEW + uint(face));
    }
    vec4 projected = projection * vec4(position + lift, 1.0);
    vec2 line = LIGHT(light).depthLine; // the matrix gives too coarse a z far from the origin
    if (line.y != 0.0) projected.z = line.x * projected.w + line.y;
    return ReadShadow(map, face, projected.xyz / projected.w, size);
}

// 1 well inside a cascade's cube, 0 at its border and outside.
float GetCascadeCover(int cascade, vec3 position)
{
    vec3 reach = abs((MATRIX(uint(max(cascade, 0)) + MATRIX_PROJECTION_VIEW) * vec4(position, 1.0)).xyz);
    float cover = clamp((0.98 - max(max(reach.x, reach.y), reach.z)) / CASCADE_BLEND, 0.0, 1.0);
    return cascade >= 0 ? cover : 0.0;
}

float ReadCascade(uint cascade, vec3 position, vec3 lift)
{
    uvec2 map = LIGHT(cascade).shadowMap;
    if (!HasShadowMap(map)) return 1.0;
    float size = float(GetShadowMapSize(map).x);
    mat4 projection = MATRIX(cascade + MATRIX_PROJECTION_VIEW);
    position += lift * GetTexelSize(projection, size);
    return ReadShadow(map, 0, (projection * vec4(position, 1.0)).xyz, size);
}

// 0 where a sun's shadows end: the last cascade's cube goes on.
float GetCascadeReach(ivec4 cascades, vec3 position)
{
    int last = cascades.w >= 0 ? cascades.w : cascades.z >= 0 ? cascades.z : cascades.y >= 0 ? cascades.y : cascades.x;
    float end = LIGHT(uint(max(last, 0))).zoom;
    return last < 0 ? 1.0 : clamp((1.0 - GetViewDepth(position) / end) / LAST_BLEND, 0.0, 1.0);
}

// 1 in its place, else 0. A product with this picks a component for less than an index that is no constant.
vec4 MarkFirstPositive(vec4 values)
{
    const mat4 marks = mat4(1.0);
    return values.x > 0.0 ? marks[0] : values.y > 0.0 ? marks[1] : values.z > 0.0 ? marks[2] : marks[3];
}

// The finest cascade takes as much as it covers, the next as much of the rest; what none takes is lit.
float GetSunShadow(uint sun, vec3 position, vec3 normal, float bend, vec3 toLight)
{
    if (!USES(FEATURE_SUN_SHADOWS)) return 1.0;
    ivec4 cascades = ivec4(ROW((sun + MATRIX_PROJECTION_VIEW) * 4u));
    vec4 shares = vec4(0.0), mark = vec4(1.0, 0.0, 0.0, 0.0);
    float rest = GetCascadeReach(cascades, position), cascade = float(cascades.x);
    do
    {
        float share = rest * GetCascadeCover(int(cascade), position);
        rest -= share;
        shares += share * mark;
        mark = mark.wxyz;
        cascade = dot(vec4(cascades), mark);
    } while (rest > 0.0 && cascade >= 0.0 && mark.x == 0.0);

    // The foot of a wall must clear the floor too: it rises as high as that does.
    const vec3 up = vec3(0.0, 1.0, 0.0);
    vec3 lift = normal * GetLift(normal, bend, toLight) + up * GetLift(up, 0.0, toLight) * (1.0 - abs(normal.y));
    float light = 1.0 - dot(shares, vec4(1.0));
    if (light < 1.0) do
    {
        vec4 next = MarkFirstPositive(shares);
        light += dot(shares, next) * ReadCascade(uint(dot(vec4(cascades), next)), position, lift);
        shares -= shares * next;
    } while (dot(shares, vec4(1.0)) > 0.0);
    return light;
}

#endif
