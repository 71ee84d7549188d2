#include "Rendering/OpenGL/TextureStorage.h"

#include "Graphics/TexelFormat.h"
#include "Rendering/OpenGL/GL.h"

#include <algorithm>

namespace Corvane::Render
{

namespace
{

struct KnownFormat
{
    TextureFormat format;
    GLFormat gl;
};

using enum Swizzle;

constexpr GLFormat Floats(GLenum internal, GLenum pixelformat, GLenum pixeltype, Swizzle swizzle = NONE)
{
    return { internal, pixelformat, pixeltype, swizzle, true };
}

constexpr GLFormat Integers(GLenum internal, GLenum pixelformat, GLenum pixeltype, Swizzle swizzle = NONE)
{
    return { internal, pixelformat, pixeltype, swizzle, false, true };
}

constexpr GLFormat Blocks(GLenum internal, Swizzle swizzle = NONE, bool floats = false)
{
    return { internal, internal, GL_UNSIGNED_BYTE, swizzle, floats };
}

constexpr KnownFormat FORMATS[] = {
    { TEXTURE_LUMINANCE, { GL_R8, GL_RED, GL_UNSIGNED_BYTE, GREY } },
    { TEXTURE_ALPHA, { GL_R8, GL_RED, GL_UNSIGNED_BYTE, ALPHA } },
    { TEXTURE_RG, { GL_RG8, GL_RG, GL_UNSIGNED_BYTE } },
    { TEXTURE_RG_SNORM, { GL_RG8_SNORM, GL_RG, GL_BYTE } },
    { TEXTURE_RGB, { GL_RGBA8, GL_RGB, GL_UNSIGNED_BYTE } },
    { TEXTURE_BGR, { GL_RGBA8, GL_BGR, GL_UNSIGNED_BYTE } },
    { TEXTURE_RGBA, { GL_RGBA8, GL_RGBA, GL_UNSIGNED_BYTE } },
    { TEXTURE_BGRA, { GL_RGBA8, GL_BGRA, GL_UNSIGNED_BYTE } },
    { TEXTURE_R16_UNORM, { GL_R16, GL_RED, GL_UNSIGNED_SHORT, GREY } },
    { TEXTURE_R16_SNORM, { GL_R16_SNORM, GL_RED, GL_SHORT, GREY } },
    { TEXTURE_RGB16_UNORM, { GL_RGBA16, GL_RGB, GL_UNSIGNED_SHORT } },
    { TEXTURE_RGBA16_UNORM, { GL_RGBA16, GL_RGBA, GL_UNSIGNED_SHORT } },
    { TEXTURE_DEPTH, { GL_DEPTH_COMPONENT32F, GL_DEPTH_COMPONENT, GL_FLOAT } },

    { TEXTURE_R16, Floats(GL_R16F, GL_RED, GL_HALF_FLOAT, GREY) },
    { TEXTURE_RG16, Floats(GL_RG16F, GL_RG, GL_HALF_FLOAT) },
    { TEXTURE_RGB16, Floats(GL_RGBA16F, GL_RGB, GL_HALF_FLOAT) },
    { TEXTURE_RGBA16_SNORM, Floats(GL_RGBA16F, GL_RGBA, GL_HALF_FLOAT) },
    { TEXTURE_RGBA16, Floats(GL_RGBA16F, GL_RGBA, GL_HALF_FLOAT) },
    { TEXTURE_R32, Floats(GL_R32F, GL_RED, GL_FLOAT, GREY) },
    { TEXTURE_RG32, Floats(GL_RG32F, GL_RG, GL_FLOAT) },
    { TEXTURE_RGB32, Floats(GL_RGBA32F, GL_RGB, GL_FLOAT) },
    { TEXTURE_RGBA32, Floats(GL_RGBA32F, GL_RGBA, GL_FLOAT) },

    { TEXTURE_R8_UINT, Integers(GL_R8UI, GL_RED_INTEGER, GL_UNSIGNED_BYTE, GREY) },
    { TEXTURE_RGBA8_UINT, Integers(GL_RGBA8UI, GL_RGBA_INTEGER, GL_UNSIGNED_BYTE) },
    { TEXTURE_R16_UINT, Integers(GL_R16UI, GL_RED_INTEGER, GL_UNSIGNED_SHORT, GREY) },
    { TEXTURE_R32_INT, Integers(GL_R32I, GL_RED_INTEGER, GL_INT) },
    { TEXTURE_RGBA32_UINT, Integers(GL_RGBA32UI, GL_RGBA_INTEGER, GL_UNSIGNED_INT) },
    { TEXTURE_RGBA32_INT, Integers(GL_RGBA32I, GL_RGBA_INTEGER, GL_INT) },

    { TEXTURE_BC1, Blocks(GL_COMPRESSED_RGB_S3TC_DXT1_EXT) },
    { TEXTURE_BC1_ALPHA, Blocks(GL_COMPRESSED_RGBA_S3TC_DXT1_EXT) },
    { TEXTURE_BC2, Blocks(GL_COMPRESSED_RGBA_S3TC_DXT3_EXT) },
    { TEXTURE_BC3, Blocks(GL_COMPRESSED_RGBA_S3TC_DXT5_EXT) },
    { TEXTURE_BC4, Blocks(GL_COMPRESSED_RED_RGTC1, GREY) },
    { TEXTURE_BC4_SNORM, Blocks(GL_COMPRESSED_SIGNED_RED_RGTC1, GREY) },
    { TEXTURE_BC5, Blocks(GL_COMPRESSED_RG_RGTC2) },
    { TEXTURE_BC5_SNORM, Blocks(GL_COMPRESSED_SIGNED_RG_RGTC2) },
    { TEXTURE_BC6H, Blocks(GL_COMPRESSED_RGB_BPTC_UNSIGNED_FLOAT, NONE, true) },
    { TEXTURE_BC6H_SIGNED, Blocks(GL_COMPRESSED_RGB_BPTC_SIGNED_FLOAT, NONE, true) },
    { TEXTURE_BC7, Blocks(GL_COMPRESSED_RGBA_BPTC_UNORM) },
};

/// What GL would answer with an error.
bool IsWithinLimits(const TextureShape& shape)
{
    const bool cube = shape.target == GL_TEXTURE_CUBE_MAP || shape.target == GL_TEXTURE_CUBE_MAP_ARRAY;
    const bool volume = shape.target == GL_TEXTURE_3D;
    const int side = GetGLInteger(cube     ? GL_MAX_CUBE_MAP_TEXTURE_SIZE
                                  : volume ? GL_MAX_3D_TEXTURE_SIZE
                                           : GL_MAX_TEXTURE_SIZE);
    const int depth = volume ? side : GetGLInteger(GL_MAX_ARRAY_TEXTURE_LAYERS);
    return std::min({ shape.width, shape.height, shape.depth }) >= 1 && std::max(shape.width, shape.height) <= side &&
           shape.depth <= depth && (!cube || shape.width == shape.height);
}

/// Sampler objects do the filtering. The texture's own filter only decides whether GL takes it for complete.
void SetParameters(GLuint name, const TextureShape& shape)
{
    if (shape.samples) return;
    glTextureParameteri(name, GL_TEXTURE_MIN_FILTER, GL_NEAREST);
    glTextureParameteri(name, GL_TEXTURE_MAG_FILTER, GL_NEAREST);
    constexpr GLint grey[] = { GL_RED, GL_RED, GL_RED, GL_ONE }, alpha[] = { GL_ONE, GL_ONE, GL_ONE, GL_RED };
    if (shape.swizzle != NONE)
        glTextureParameteriv(name, GL_TEXTURE_SWIZZLE_RGBA, shape.swizzle == GREY ? grey : alpha);
}

}

GLFormat GetGLFormat(TextureFormat format)
{
    const auto known = std::ranges::find(FORMATS, GetPlainFormat(format), &KnownFormat::format);
    return known == std::end(FORMATS) ? GLFormat() : known->gl;
}

uint32_t CreateGLTexture(const TextureShape& shape)
{
    if (!IsWithinLimits(shape)) return 0;
    GLuint name = 0;
    glCreateTextures(shape.target, 1, &name);
    const int width = shape.width, height = shape.height;
    switch (shape.target)
    {
    case GL_TEXTURE_2D:
    case GL_TEXTURE_CUBE_MAP: glTextureStorage2D(name, shape.levels, shape.internal, width, height); break;
    case GL_TEXTURE_2D_MULTISAMPLE:
        glTextureStorage2DMultisample(name, shape.samples, shape.internal, width, height, GL_TRUE);
        break;
    case GL_TEXTURE_2D_MULTISAMPLE_ARRAY:
        glTextureStorage3DMultisample(name, shape.samples, shape.internal, width, height, shape.depth, GL_FALSE);
        break;
    default: glTextureStorage3D(name, shape.levels, shape.internal, width, height, shape.depth);
    }

    GLint made = 0;
    glGetTextureLevelParameteriv(name, 0, GL_TEXTURE_WIDTH, &made);
    if (!made)
    {
        glDeleteTextures(1, &name);
        return 0;
    }
    SetParameters(name, shape);
    return name;
}

uint32_t CreateGLView(const TextureShape& shape, uint32_t original, int firstlayer)
{
    GLuint name = 0;
    glGenTextures(1, &name); // a view needs a name that has no target yet
    glTextureView(name, shape.target, original, shape.internal, 0, shape.levels, firstlayer, shape.depth);
    SetParameters(name, shape);
    return name;
}

void CopyLayers(const TextureShape& shape, const LayerRange& from, const LayerRange& to, int firstlevel, int lastlevel)
{
    for (int level = firstlevel; level <= lastlevel; ++level)
        glCopyImageSubData(from.name, from.target, level, 0, 0, from.first, to.name, to.target, level, 0, 0, to.first,
                           std::max(shape.width >> level, 1), std::max(shape.height >> level, 1), shape.depth);
}

}
