// The engine's records, as they lie in the storage buffers.
//
// Buffer 1 is cut into slots of 64 bytes. A record begins at an even slot, which is its id, and consists of pages of
// two slots: a node has one, a camera and a light have more. Each kind of page is an array over the whole buffer.

#ifndef RECORDS_GLSL
#define RECORDS_GLSL

struct WorldRecord
{
    int time; // milliseconds
    float interpolation;
    uvec2 unused0;
    vec3 ambientLight;
    int frame;
    uint unused1[7];
    float iblIntensity;
    uvec4 unused2[4];
};

struct NodeRecord
{
    vec3 i;
    uint renderLayers;
    vec3 j;
    uint decalLayers;
    vec3 k;
    int index; // of its skeleton or terrain, or its view mode as a sprite; else -1
    vec3 position;
    uint flags;
    vec2 unused0;
    uvec2 emission;       // half floats, under NODE_EXTENDED
    uvec2 textureMapping; // offset and scale, likewise
    uvec2 color;          // half floats
    uvec2 unused1[2];
    uvec2 clipRegion; // two corners of 16-bit pixels; all 0: none
    uvec2 unused2;
};

const uint NODE_NO_FOG = 1u, NODE_SPRITE = 128u, NODE_ALONG_VELOCITY = 256u, NODE_EXTENDED = 1024u;

// From byte 128 of a camera's record.
struct CameraRecord
{
    uvec4 unused0;
    vec4 viewport;
    vec2 range;
    float zoom;
    float gamma;
    uvec4 unused1;
    vec4 fogColor; // alpha 0: no fog
    vec2 fogRange;
    vec2 fogAngle;
    uvec4 unused2[2];
};

// Where a camera's or a light's matrices lie, in slots from its id.
const uint MATRIX_VIEW = 4u;
const uint MATRIX_CULLED_VIEW = 5u;
const uint MATRIX_PROJECTION_VIEW = 6u; // six of them for a point light; a directional one's cascades, then -1
const uint MATRIX_LAST_PROJECTION_VIEW = 8u;

// From byte 768 of a light's record.
struct LightRecord
{
    vec2 range;
    vec2 shape; // a spot light's cosines, outer and inner; the area of a box light or a decal
    int unused0;
    int kind;
    float zoom; // of a spot light; of a sun's cascade the depth at which it ends
    int falloff;
    uvec2 shadowMap;
    vec2 depthLine; // of a spot or point light: the map's z is x * w + y
    uint material;  // of a decal
    uint unused1[3];
    mat4 shadowView; // of a point light: its matrix when it drew its map
};

const int LIGHT_DECAL = 0, LIGHT_PROBE = 1, LIGHT_SPOT = 2, LIGHT_BOX = 4, LIGHT_POINT = 5;
const int FALLOFF_LINEAR = 1;

// From byte 1408 of a probe's record.
struct ProbeRecord
{
    vec3 fadePositive; // the distances of the faces +x, +y and +z
    float unused0;
    vec3 fadeNegative;
    float unused1;
    uvec2 diffuseMap;
    uvec2 specularMap;
    uint unused2[20];
};

struct MaterialRecord
{
    vec4 color;
    float metalness;
    float roughness;
    vec2 displacement; // strength, offset
    vec3 emission;
    uint flags;
    vec3 scrollSpeed;
    float alphaCutoff;
    vec4 specular; // the colour, then glossiness; 0: not set
    float saturation;
    float blendSmoothing;
    float thickness;
    uint occlusionNormalScale; // half floats
    uvec2 textures[16];
};

const uint MATERIAL_TWO_CHANNEL_NORMALS = 0x004u, MATERIAL_LIT_BACK_FACES = 0x040u, MATERIAL_NOT_DIRECTIONAL = 0x080u,
           MATERIAL_ALPHA_ONLY_BASE = 0x200u, MATERIAL_NO_IMAGE = 0x10000u; // the last: << slot
const int SLOT_BASE = 0, SLOT_NORMAL = 1, SLOT_METALLIC_ROUGHNESS = 2, SLOT_DISPLACEMENT = 3, SLOT_EMISSION = 4,
          SLOT_OPACITY = 5, SLOT_OCCLUSION = 6;

// Records are read through the macros below, NODE(id).position for example: only the member that is named is loaded.
#if SOFTWARE_RENDERER
#include "RecordRows.glsl"
#else
layout(std430, binding = 0) readonly buffer InstanceBuffer { uvec4 InstanceRows[]; };
layout(std430, binding = 1) readonly buffer WorldBuffer { WorldRecord World; };
layout(std430, binding = 1) readonly buffer NodeBuffer { NodeRecord Nodes[]; };
layout(std430, binding = 1) readonly buffer CameraBuffer { CameraRecord Cameras[]; };
layout(std430, binding = 1) readonly buffer LightBuffer { LightRecord Lights[]; };
layout(std430, binding = 1) readonly buffer ProbeBuffer { ProbeRecord Probes[]; };
layout(std430, binding = 1) readonly buffer MatrixBuffer { mat4 Matrices[]; };
layout(std430, binding = 1) readonly buffer RowBuffer { uvec4 Rows[]; };
layout(std430, binding = 2) readonly buffer MaterialBuffer { MaterialRecord Materials[]; };
layout(std430, binding = 3) readonly buffer LightGridBuffer { uint LightGrid[]; };
layout(std430, binding = 4) readonly buffer BoneBuffer { uvec4 Bones[]; };

#define ROW(row) Rows[row] // of buffer 1, four to a slot
#define WORLD World
#define NODE(id) Nodes[(id) >> 1]
#define CAMERA(id) Cameras[((id) >> 1) + 1u]
#define LIGHT(id) Lights[((id) >> 1) + 6u]
#define PROBE(id) Probes[((id) >> 1) + 11u]
#define MATRIX(slot) Matrices[slot]
#define MATERIAL(id) Materials[id]
#define MATERIAL_TEXTURE(id, slot) Materials[id].textures[slot]
#define INSTANCE_ROW(row) InstanceRows[row]
#define INSTANCE_WORD(word) InstanceRows[(word) >> 2][(word) & 3u]
#define LIGHT_GRID(word) LightGrid[word]
#define BONE(index) Bones[index] // 256 to a skeleton
#endif

vec4 UnpackHalves(uvec2 words)
{
    return vec4(unpackHalf2x16(words.x), unpackHalf2x16(words.y));
}

mat3 GetNodeAxes(uint id)
{
    return mat3(NODE(id).i, NODE(id).j, NODE(id).k);
}

vec4 GetNodeColor(uint id)
{
    return UnpackHalves(NODE(id).color);
}

vec3 GetNodeEmission(uint id)
{
    return (NODE(id).flags & NODE_EXTENDED) != 0u ? UnpackHalves(NODE(id).emission).rgb : vec3(1.0);
}

vec2 MapTexCoords(uint id, vec2 uv)
{
    vec4 mapping = UnpackHalves(NODE(id).textureMapping);
    return (NODE(id).flags & NODE_EXTENDED) != 0u ? uv * mapping.zw + mapping.xy : uv;
}

// The normal of a surface that is scaled or slanted by these axes. It stays on the surface's side when they mirror.
vec3 TransformNormal(mat3 axes, vec3 normal)
{
    mat3 cofactors = mat3(cross(axes[1], axes[2]), cross(axes[2], axes[0]), cross(axes[0], axes[1]));
    return normalize(cofactors * normal) * (dot(cofactors[2], axes[2]) < 0.0 ? -1.0 : 1.0);
}

// The engine's quaternions are the conjugates of the usual ones.
vec3 Rotate(vec4 q, vec3 v)
{
    return v + 2.0 * cross(q.xyz, cross(q.xyz, v) - q.w * v);
}

#endif
