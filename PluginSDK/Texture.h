#pragma once

#include <cstdint>

/// How a plug-in hands over a texture: a header, then one record for each mipmap level and, within the level, each
/// face. The pixels stay in the plug-in's memory, so these records never come from a file.
namespace PluginSDK
{

struct TextureHeader
{
    char magic[4] = { 'G', 'T', 'F', '2' };
    int32_t version = 202;
    int32_t width = 0, height = 0, depth = 1;
    int32_t format = 0; // a TextureFormat
    int32_t mipmaps = 1;
    int32_t faces = 1;
    int32_t type = 1;
    int32_t filter = 1;
    int32_t flags = 0;
};

struct TextureLevel
{
    int32_t width = 0, height = 0, depth = 1;
    uint32_t size = 0;   // bytes
    uint64_t pixels = 0; // their address
};

static_assert(sizeof(TextureHeader) == 44 && sizeof(TextureLevel) == 24);

}
