#pragma once

#include <cstddef>
#include <cstdint>

namespace Corvane
{

/// The texture slots of a material that the engine's shaders read.
enum TextureSlot : int32_t
{
    SLOT_BASE = 0,
    SLOT_NORMAL = 1,
    SLOT_METALLICROUGHNESS = 2,
    SLOT_DISPLACEMENT = 3,
    SLOT_EMISSION = 4,
    SLOT_OPACITY = 5,
    SLOT_OCCLUSION = 6,
};

}

namespace Corvane::Render
{

/// A material as shaders read it. It lies at its index x 224 in storage buffer 2.
struct MaterialBlock
{
    enum Flags : uint32_t
    {
        TRANSPARENT = 0x002,
        TWO_CHANNEL_NORMALS = 0x004, // the normal map has no z
        CASTS_SHADOW = 0x010,
        TWO_SIDED = 0x020,
        LIT_BACK_FACES = 0x040,
        NOT_DIRECTIONAL = 0x080,
        TESSELLATED = 0x100,
        ALPHA_ONLY_BASE = 0x200,
        NO_IMAGE = 0x10000, // << slot: a cube or a shadow map lies there, which a bindless handle does not tell
    };

    static constexpr int HANDLE_COUNT = 16;

    float color[4] = { 1, 1, 1, 1 };
    float metalness = 0, roughness = 1;
    float displacement[2] = {}; // strength, offset
    float emission[3] = {};
    uint32_t flags = CASTS_SHADOW;
    float scrollSpeed[3] = {};
    float alphaCutoff = 0;  // 0: no mask
    float specular[4] = {}; // the colour, then glossiness
    float saturation = 1, blendSmoothing = 0.5f, thickness = 0.25f;
    uint16_t occlusion = 0, normalscale = 0x3C00; // half floats
    uint64_t textures[HANDLE_COUNT] = {};
};

static_assert(sizeof(MaterialBlock) == 224 && offsetof(MaterialBlock, flags) == 44);
static_assert(offsetof(MaterialBlock, specular) == 64 && offsetof(MaterialBlock, textures) == 96);

}
