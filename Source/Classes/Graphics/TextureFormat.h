#pragma once

#include <cstdint>

namespace Corvane
{

/// How pixels are stored: Vulkan's numbers and a few of the engine's own below zero.
///
/// Plain names are numbers from 0 to 1; FLOAT formats and those of 16 and 32 bits without a suffix hold any number.
enum TextureFormat : int32_t
{
    TEXTURE_UNKNOWN = 0,

    TEXTURE_LUMINANCE = 9,
    TEXTURE_R8_UINT = 13,
    TEXTURE_RG = 16,
    TEXTURE_RG_SNORM = 17,
    TEXTURE_RGB = 23,
    TEXTURE_RGB8 = TEXTURE_RGB,
    TEXTURE_BGR = 30,
    TEXTURE_BGR8 = TEXTURE_BGR,
    TEXTURE_RGBA = 37,
    TEXTURE_RGBA8 = TEXTURE_RGBA,
    TEXTURE_RGBA8_UINT = 41,
    TEXTURE_RGBA_SRGB = 43,
    TEXTURE_BGRA = 44,
    TEXTURE_BGRA8 = TEXTURE_BGRA,
    TEXTURE_BGRA_SRGB = 50,

    TEXTURE_R16_UNORM = 70,
    TEXTURE_R16_SNORM = 71,
    TEXTURE_R16_UINT = 74,
    TEXTURE_R16 = 76,
    TEXTURE_RG16 = 83,
    TEXTURE_RGB16_UNORM = 84,
    TEXTURE_RGB16 = 90,
    TEXTURE_RGBA16_UNORM = 91,
    TEXTURE_RGBA16_SNORM = 92, // holds half floats all the same
    TEXTURE_RGBA16 = 97,

    TEXTURE_R32_INT = 99,
    TEXTURE_R32 = 100,
    TEXTURE_RG32 = 103,
    TEXTURE_RGB32 = 106,
    TEXTURE_RGBA32_UINT = 107,
    TEXTURE_RGBA32_INT = 108,
    TEXTURE_RGBA32 = 109,

    // Blocks of 4 x 4 texels.
    TEXTURE_BC1 = 131,
    TEXTURE_BC1_SRGB = 132,
    TEXTURE_DXT1 = TEXTURE_BC1,
    TEXTURE_BC1_ALPHA = 133,
    TEXTURE_BC1_ALPHA_SRGB = 134,
    TEXTURE_BC2 = 135,
    TEXTURE_BC2_SRGB = 136,
    TEXTURE_BC3 = 137,
    TEXTURE_BC3_SRGB = 138,
    TEXTURE_DXT5 = TEXTURE_BC3,
    TEXTURE_BC4 = 139,
    TEXTURE_BC4_SNORM = 140,
    TEXTURE_BC5 = 141,
    TEXTURE_BC5_SNORM = 142,
    TEXTURE_BC6H = 143,
    TEXTURE_BC6H_SIGNED = 144,
    TEXTURE_BC7 = 145,
    TEXTURE_BC7_SRGB = 146,

    TEXTURE_DEPTH = -1002,
    TEXTURE_ALPHA = -1004, // white with this alpha
};

enum TextureType : int32_t
{
    TEXTURE_2D = 1,
    TEXTURE_3D = 2,
    TEXTURE_CUBE = 3,
    TEXTURE_2D_ARRAY = 4,
};

enum TextureFilter : int32_t
{
    TEXTUREFILTER_NEAREST = 0,
    TEXTUREFILTER_LINEAR = 1,
    TEXTUREFILTER_CUBIC = 1000015000,
};

enum TextureFlags : int32_t
{
    TEXTURE_DEFAULT = 0,
    TEXTURE_MIPMAPS = 2,
    TEXTURE_SHADOW = 32,      // depths that shaders compare with rather than read
    TEXTURE_GENMIPMAPS = 128, // the renderer works out the smaller levels
};

/// An axis that is not clamped repeats.
enum TextureClampMode : int32_t
{
    TEXTURECLAMP_U = 1,
    TEXTURECLAMP_V = 2,
    TEXTURECLAMP_W = 4,
    TEXTURECLAMP_UV = TEXTURECLAMP_U | TEXTURECLAMP_V,
    TEXTURECLAMP_UVW = TEXTURECLAMP_UV | TEXTURECLAMP_W,
};

/// Bytes of a texel, or of a whole block for the block formats; 0 for an unknown format.
int TextureBlockSize(TextureFormat format);

/// Bytes of an image.
uint64_t TextureMemorySize(int width, int height, int depth, TextureFormat format);

/// Of a whole chain: down to 1 x 1, or to one block. At least 1.
int CountMipLevels(int width, int height, TextureFormat format);

/// The format in which the renderer keeps pictures of this one.
TextureFormat RenderFormat(TextureFormat format);

constexpr bool IsBlockFormat(TextureFormat format)
{
    return format >= TEXTURE_BC1 && format <= TEXTURE_BC7_SRGB;
}

}
