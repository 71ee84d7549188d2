// What the stages of a mesh hand on. Only members that a later stage reads cost anything.

#ifndef FRAGMENT_GLSL
#define FRAGMENT_GLSL

// A multisampled pixel may have its centre beside the triangle, where a round thing has turned too far. So the normal
// is that of the part within.
#define FRAGMENT_MEMBERS                                                                                               \
    vec3 position;          /* in the world, as are the normal and the tangent */                                      \
    centroid vec3 normal;                                                                                              \
    vec4 tangent;           /* the bitangent is cross(normal, tangent) times w */                                      \
    vec2 uv;                                                                                                           \
    vec4 color;             /* of entity and vertex */                                                                 \
    vec3 materialWeights;   /* of slots 1 to 3 */                                                                      \
    float displacement;                                                                                                \
    flat uint node;                                                                                                    \
    flat uvec4 materials;                                                                                              \
    flat uint materialCount;

#endif
