#pragma once

#include "Math/Geometry/Plane.h"
#include "Math/Mat4.h"

#include <array>
#include <cstddef>
#include <cstdint>
#include <type_traits>

/// What the shaders find in the node buffer: the world's block, then a record at 64 times each node's id.
namespace Corvane::Render
{

constexpr size_t NODE_SLOT_SIZE = 64;

using Half4 = std::array<uint16_t, 4>;

enum NodeFlags : uint32_t
{
    NODEFLAG_NOFOG = 1,
    NODEFLAG_STATIC = 2,
    NODEFLAG_UNITSCALE = 4,
    NODEFLAG_TERRAIN = 8, ///< the index names a terrain
    NODEFLAG_CAMERA = 64,
    NODEFLAG_SPRITE = 128, ///< the index is a view mode
    NODEFLAG_VELOCITYPARTICLES = 256,
    NODEFLAG_EXTENSION = 1024, ///< emission and texture mapping are not the defaults, and are written
    NODEFLAG_PROBE = 0x80000000,
};

enum LightFlags : uint32_t
{
    LIGHTFLAG_LINEARFALLOFF = 8,
    LIGHTFLAG_DIRECTIONAL = 16,
    LIGHTFLAG_SPOT = 32,
    LIGHTFLAG_UNKNOWN = 64,
    LIGHTFLAG_BOX = 128,
    LIGHTFLAG_PROBE = 256,
    LIGHTFLAG_DECAL = 512,
};

struct WorldBlock
{
    int32_t time = 0; // milliseconds since the world was made
    float interpolation = 0;
    uint32_t unused0[2] = {};
    Vec3 ambientLight;
    int32_t frame = 0;
    uint32_t unused1[7] = {};
    float iblIntensity = 0;
    int32_t reserved = -1;
    uint32_t unused2[5] = {};
    float extraFloat = 0;
    int32_t extraInt = 0;
    uint32_t unused3[8] = {};
};

static_assert(sizeof(WorldBlock) == 2 * NODE_SLOT_SIZE && std::is_trivially_copyable_v<WorldBlock>);
static_assert(offsetof(WorldBlock, interpolation) == 4 && offsetof(WorldBlock, ambientLight) == 16);
static_assert(offsetof(WorldBlock, frame) == 28 && offsetof(WorldBlock, iblIntensity) == 60);
static_assert(offsetof(WorldBlock, reserved) == 64 && offsetof(WorldBlock, extraFloat) == 88);
static_assert(offsetof(WorldBlock, extraInt) == 92);

struct NodeRecord
{
    Vec3 i;
    uint32_t renderLayers = 0;
    Vec3 j;
    uint32_t decalLayers = 0;
    Vec3 k;
    int32_t index = -1; // a skeleton's, unless a flag says otherwise
    Vec3 position;
    uint32_t flags = 0;

    // Under NODEFLAG_EXTENSION.
    Vec2 preciseColor; // red and green
    Half4 emission = {};
    Half4 textureMapping = {}; // offset, scale

    Half4 color = {}; // under NODEFLAG_TERRAIN the first two are the cell, as integers
    uint32_t unused0[4] = {};
    std::array<uint16_t, 4> clipRegion = {}; // left, top, right, bottom; all 0 for none
    uint32_t unused1[2] = {};
};

static_assert(sizeof(NodeRecord) == 2 * NODE_SLOT_SIZE && std::is_trivially_copyable_v<NodeRecord>);
static_assert(offsetof(NodeRecord, renderLayers) == 12 && offsetof(NodeRecord, j) == 16);
static_assert(offsetof(NodeRecord, decalLayers) == 28 && offsetof(NodeRecord, k) == 32);
static_assert(offsetof(NodeRecord, color) == 88 && offsetof(NodeRecord, index) == 44);
static_assert(offsetof(NodeRecord, position) == 48 && offsetof(NodeRecord, flags) == 60);
static_assert(offsetof(NodeRecord, preciseColor) == 64 && offsetof(NodeRecord, emission) == 72);
static_assert(offsetof(NodeRecord, textureMapping) == 80 && offsetof(NodeRecord, clipRegion) == 112);

struct CameraRecord
{
    NodeRecord node;
    uint32_t unused0 = 0;
    int32_t reserved[2] = { -1, -1 };
    float scalar = 0.125f;
    Vec4 viewport;
    Vec2 range;
    float zoom = 0;
    float gamma = 0;
    uint32_t unused1[4] = {};
    Vec4 fogColor;
    Vec2 fogRange;
    Vec2 fogAngle;
    uint32_t unused2[3] = {};
    int32_t link = -1;
    uint32_t unused3[4] = {};
    Mat4 view;
    Mat4 culledView; // from the world to the light grid

    // Point lights and probes have the matrices of six faces from here on. A directional light has the ids of its
    // cascades in the first four words, -1 for none.
    std::array<Mat4, 4> projectionView; // this frame's at 0, the last one's at 2
    std::array<Plane, 6> frustumPlanes; // near, far, right, left, top, bottom; positive inside
    Plane clipPlane;
    uint32_t unused4[4] = {};
};

static_assert(sizeof(CameraRecord) == 12 * NODE_SLOT_SIZE && std::is_trivially_copyable_v<CameraRecord>);
static_assert(offsetof(CameraRecord, reserved) == 132 && offsetof(CameraRecord, scalar) == 140);
static_assert(offsetof(CameraRecord, viewport) == 144 && offsetof(CameraRecord, range) == 160);
static_assert(offsetof(CameraRecord, zoom) == 168 && offsetof(CameraRecord, gamma) == 172);
static_assert(offsetof(CameraRecord, fogColor) == 192 && offsetof(CameraRecord, fogRange) == 208);
static_assert(offsetof(CameraRecord, fogAngle) == 216 && offsetof(CameraRecord, link) == 236);
static_assert(offsetof(CameraRecord, view) == 256 && offsetof(CameraRecord, culledView) == 320);
static_assert(offsetof(CameraRecord, projectionView) == 384 && offsetof(CameraRecord, frustumPlanes) == 640);
static_assert(offsetof(CameraRecord, clipPlane) == 736);

struct LightRecord
{
    CameraRecord camera; // its view is the inverse of shadowView
    Vec2 range;          // a probe has its depth in x
    Vec2 shape;          // spot light: the cosines of the outer and the inner angle; else width and height
    int32_t shadowIndex = -1;
    int32_t kind = 0;
    float zoom = 0; // spot light: 1 / tan(outer angle); else the cascade distance
    int32_t falloff = 0;
    uint64_t shadowMap = 0; // a texture handle
    Vec2 depthLine;         // spot and point light: the map's z is x * w + y
    int32_t material = 0;   // a decal's
    uint32_t unused1 = 0;
    int32_t parameter = 0;
    uint32_t flags = 0;
    Mat4 shadowView; // the light's matrix when its map was drawn; the inverse of that for spot and box lights
};

static_assert(sizeof(LightRecord) == 14 * NODE_SLOT_SIZE && std::is_trivially_copyable_v<LightRecord>);
static_assert(offsetof(LightRecord, range) == 768 && offsetof(LightRecord, shape) == 776);
static_assert(offsetof(LightRecord, shadowIndex) == 784 && offsetof(LightRecord, kind) == 788);
static_assert(offsetof(LightRecord, zoom) == 792 && offsetof(LightRecord, falloff) == 796);
static_assert(offsetof(LightRecord, shadowMap) == 800 && offsetof(LightRecord, depthLine) == 808);
static_assert(offsetof(LightRecord, material) == 816);
static_assert(offsetof(LightRecord, parameter) == 824 && offsetof(LightRecord, flags) == 828);
static_assert(offsetof(LightRecord, shadowView) == 832);

struct ProbeRecord
{
    LightRecord light;
    uint32_t unused0[128] = {};
    Vec4 fadePositive; // the fade distances of the faces +x, +y and +z
    Vec4 fadeNegative;
    uint64_t diffuseMap = 0; // texture handles
    uint64_t specularMap = 0;
    uint32_t unused1[20] = {};
};

static_assert(sizeof(ProbeRecord) == 24 * NODE_SLOT_SIZE && std::is_trivially_copyable_v<ProbeRecord>);
static_assert(offsetof(ProbeRecord, fadePositive) == 1408 && offsetof(ProbeRecord, fadeNegative) == 1424);
static_assert(offsetof(ProbeRecord, diffuseMap) == 1440 && offsetof(ProbeRecord, specularMap) == 1448);

}
