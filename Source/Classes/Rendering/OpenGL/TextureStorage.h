#pragma once

#include "Graphics/TextureFormat.h"

#include <atomic>
#include <compare>
#include <map>

namespace Corvane::Render
{

struct TexturePool;

/// What a shader reads from a texture of one channel.
enum class Swizzle : uint8_t
{
    NONE,
    GREY,  // red, red, red, 1
    ALPHA, // 1, 1, 1, red
};

/// A `TextureFormat` in GL's words.
struct GLFormat
{
    uint32_t internal = 0; // 0 for a format that the renderer does not have
    uint32_t pixelformat = 0, pixeltype = 0;
    Swizzle swizzle = Swizzle::NONE;
    bool floats = false, integers = false;
};

GLFormat GetGLFormat(TextureFormat format);

/// All that a GL texture is made from.
struct TextureShape
{
    uint32_t target = 0, internal = 0;
    Swizzle swizzle = Swizzle::NONE;
    int width = 0, height = 0, depth = 1; // the depth counts slices, layers or faces
    int levels = 1, samples = 0;
    bool shadow = false, floats = false;
    uint64_t layerbytes = 0; // with all levels

    auto operator<=>(const TextureShape&) const = default;
};

uint32_t CreateGLTexture(const TextureShape& shape); ///< 0 when the driver refuses
uint32_t CreateGLView(const TextureShape& shape, uint32_t original, int firstlayer);

/// The layers of a GL texture from one on.
struct LayerRange
{
    uint32_t name, target;
    int first;
};

/// Copies `shape.depth` layers in the levels from `firstlevel` to `lastlevel`.
void CopyLayers(const TextureShape& shape, const LayerRange& from, const LayerRange& to, int firstlevel, int lastlevel);

/// How a texture is read.
struct SamplerState
{
    int clampmode = 0;
    bool linear = true, mipmaps = false, compare = false;
    int anisotropy = 1;

    auto operator<=>(const SamplerState&) const = default;
};

/// The GL side of one texture: a texture of its own, or a view of some layers of a pool.
struct TextureStorage
{
    TextureShape shape;
    uint32_t name = 0;
    uint32_t view = 0;                 // as shaders take it, for its bindless handle
    uint64_t revision = 0;             // no two names ever had the same
    std::atomic<bool> retired = false; // its texture is gone
    TexturePool* pool = nullptr;
    int layer = 0;                            // its first in the pool
    std::map<SamplerState, uint64_t> handles; // that were handed out; 0 where that failed
};

}
