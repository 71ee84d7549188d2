/*
 * Manages one texture on the GL side. Initialize works out the shape and gets storage for it from
 * TexturePools; the other methods fill, read and copy that storage, or offer it to shaders by
 * handle or by unit. The storage may be a range of layers in a shared pool, which GetLayers
 * resolves. When creation fails the storage stays null, and the methods that need it return early.
 * Changes to the pixels, the filter or the clamp mode are passed on to the materials that use the
 * texture.
 */
#include "Rendering/OpenGL/RenderTexture.h"

#include "Files/Buffer.h"
#include "Graphics/Pixmap.h"
#include "Graphics/TexelFormat.h"
#include "Rendering/OpenGL/GL.h"
#include "Rendering/OpenGL/RenderBuffer.h"
#include "Rendering/OpenGL/RenderMaterial.h"
#include "Rendering/OpenGL/RenderingThreadManager.h"
#include "Rendering/OpenGL/TexturePools.h"

namespace Corvane::Render
{

namespace
{

bool Refuse(const WString& line)
{
    RenderingThreadManager::Get().AddError(line);
    return false;
}

/// 0 for what GL has no texture for.
GLenum ChooseTarget(TextureType type, TextureFormat format, int samples)
{
    // GL has no multisampled textures of compressed blocks.
    if (samples && IsBlockFormat(format)) return 0;
    switch (type)
    {
    case TEXTURE_2D: return samples ? GL_TEXTURE_2D_MULTISAMPLE : GL_TEXTURE_2D;
    case TEXTURE_2D_ARRAY: return samples ? GL_TEXTURE_2D_MULTISAMPLE_ARRAY : GL_TEXTURE_2D_ARRAY;
    case TEXTURE_CUBE: return samples ? 0 : GL_TEXTURE_CUBE_MAP;
    case TEXTURE_3D: break;
    default: return 0;
    }
    // Relies on the order of the enum: block formats before TEXTURE_BC6H are refused for 3D, as is
    // depth.
    const bool flatonly = format == TEXTURE_DEPTH || (IsBlockFormat(format) && format < TEXTURE_BC6H);
    return samples || flatonly ? 0 : GL_TEXTURE_3D;
}

int LimitSamples(int samples, const GLFormat& format)
{
    // In this class 0 stands for a texture without multisampling, so a request for 1 becomes 0. A
    // request for 8 where the driver allows 4 becomes 4.
    if (samples > 1)
        samples = std::min(samples, GetGLInteger(format.integers ? GL_MAX_INTEGER_SAMPLES : GL_MAX_SAMPLES));
    return samples > 1 ? samples : 0;
}

/// Rows lie without gaps, whatever others have left set.
void SetRowLayout()
{
    // With GL's default alignment of 4, a row of three RGB pixels would be taken as 12 bytes
    // instead of 9.
    glPixelStorei(GL_UNPACK_ALIGNMENT, 1);
    glPixelStorei(GL_PACK_ALIGNMENT, 1);
    glPixelStorei(GL_UNPACK_ROW_LENGTH, 0);
    glPixelStorei(GL_PACK_ROW_LENGTH, 0);
}

}

RenderTexture::~RenderTexture()
{
    TexturePools::Get().Retire(std::move(storage));
}

void RenderTexture::Free()
{
    TexturePools::Get().Delete(std::move(storage));
}

void RenderTexture::Initialize(TextureType type, TextureFormat format, int width, int height, int depth, int samples,
                               bool mipmaps, int flags, int filter, int levels)
{
    TexturePools& pools = TexturePools::Get();
    pools.Retire(std::move(storage));
    // The single-sampled companion was made for the old size and format, so GetPlain has to create
    // a new one.
    plain = nullptr;
    glformat = GetGLFormat(format);
    // A cube has six layers and a 2D texture one, whatever depth was passed.
    size = iVec3(width, height, type == TEXTURE_CUBE ? 6 : type == TEXTURE_2D ? 1 : depth);
    this->type = type;
    this->format = format;
    this->samples = LimitSamples(samples, glformat);
    this->flags = flags;
    this->filter = filter;
    clampmode = 0;

    // Fewer than one level leaves the choice to this method: a full chain if mipmaps are wanted,
    // else one level. Multisampled textures have just one in GL.
    if (levels < 1) levels = mipmaps ? CountMipLevels(width, height, format) : 1;
    this->levels = this->samples ? 1 : std::min(levels, CountMipLevels(width, height, TEXTURE_RGBA));

    TextureShape shape{ ChooseTarget(type, format, this->samples), glformat.internal, glformat.swizzle };
    shape.width = width;
    shape.height = height;
    shape.depth = size.z;
    shape.levels = this->levels;
    shape.samples = this->samples;
    shape.shadow = flags & TEXTURE_SHADOW && format == TEXTURE_DEPTH;
    shape.floats = glformat.floats;
    // Adds up the bytes of one layer over all its levels. GetLevelSize reads `size` and `type`,
    // which therefore have to be set by now.
    for (int level = 0; level < shape.levels; ++level)
        shape.layerbytes += TextureMemorySize(GetLevelSize(level).x, GetLevelSize(level).y, 1, format);

    // A zero format or target means that GL has no such texture; nothing is created then, and the
    // error below is reported.
    if (shape.internal && shape.target) storage = pools.CreateStorage(shape);
    if (!storage)
        Refuse(u"Error: Failed to create a texture of " + WString(width) + u" x " + WString(height) + u" x " +
               WString(size.z) + u". (Format: " + WString(int(format)) + u")");
    // Also runs after a failure, so that the materials do not go on with the old storage.
    RefreshMaterials();
}

bool RenderTexture::IsImage() const
{
    return storage && !storage->shape.shadow && storage->shape.target != GL_TEXTURE_CUBE_MAP;
}

iVec3 RenderTexture::GetLevelSize(int level) const
{
    // The clamp keeps the shift valid for any level, and no side drops below 1: a width of 5 gives
    // 5, 2, 1, 1. Layers are not halved, only the depth of a 3D texture.
    const auto halve = [&](int side) { return std::max(side >> std::clamp(level, 0, 30), 1); };
    return iVec3(halve(size.x), halve(size.y), type == TEXTURE_3D ? halve(size.z) : size.z);
}

bool RenderTexture::Contains(int level, const iVec3& position, const iVec3& extent) const
{
    const iVec3 whole = GetLevelSize(level);
    const int block = IsBlockFormat(format) ? 4 : 1;
    const auto fits = [](int start, int length, int side, int block)
    {
        // Compares with `side - start` because a sum could overflow. Blocks must start on a
        // multiple of 4 and be whole unless they end at the edge: in a width of 10, start 8 with
        // length 2 fits, start 4 with length 2 does not.
        return start >= 0 && length >= 1 && length <= side - start && start % block == 0 &&
               (length % block == 0 || length == side - start);
    };
    return level >= 0 && level < levels && fits(position.x, extent.x, whole.x, block) &&
           fits(position.y, extent.y, whole.y, block) && fits(position.z, extent.z, whole.z, 1);
}

bool RenderTexture::SetPixels(const std::shared_ptr<Buffer>& data, int level, int layer)
{
    iVec3 extent = GetLevelSize(level);
    // One call fills one layer or cube face. For a 3D texture it fills all slices of the level, so
    // only layer 0 fits.
    if (type != TEXTURE_3D) extent.z = 1;
    return data && Upload(*data, level, iVec3(0, 0, layer), extent);
}

bool RenderTexture::SetSubPixels(const std::shared_ptr<Pixmap>& pixmap, int x, int y, int layer, int level)
{
    if (!pixmap || !pixmap->pixels) return false;
    return Upload(*pixmap->pixels, level, iVec3(x, y, layer), iVec3(pixmap->size.x, pixmap->size.y, 1));
}

bool RenderTexture::Upload(Buffer& data, int level, const iVec3& position, const iVec3& extent)
{
    if (!storage || samples) return false;
    const uint64_t bytes = TextureMemorySize(extent.x, extent.y, extent.z, format);
    // GL reads as many bytes as the extent calls for, so a shorter buffer has to be refused here.
    // A longer one is accepted.
    if (!Contains(level, position, extent) || data.GetSize() < bytes)
        return Refuse(u"Error: Pixels do not fit level " + WString(level) + u" of the texture");

    SetRowLayout();
    const GLuint name = storage->name;
    const GLsizei count = static_cast<GLsizei>(bytes);
    const int x = position.x, y = position.y, z = position.z;
    const GLenum layout = glformat.pixelformat, channel = glformat.pixeltype;
    // Only a plain 2D texture takes the 2D calls. Arrays, 3D textures and cubes take the 3D ones,
    // where z is the layer, the slice or the face.
    if (type == TEXTURE_2D && IsBlockFormat(format))
        glCompressedTextureSubImage2D(name, level, x, y, extent.x, extent.y, layout, count, data.Data());
    else if (type == TEXTURE_2D)
        glTextureSubImage2D(name, level, x, y, extent.x, extent.y, layout, channel, data.Data());
    else if (IsBlockFormat(format))
        glCompressedTextureSubImage3D(name, level, x, y, z, extent.x, extent.y, extent.z, layout, count, data.Data());
    else
        glTextureSubImage3D(name, level, x, y, z, extent.x, extent.y, extent.z, layout, channel, data.Data());
    RefreshMaterials(); // it may be a mask that cuts a shadow
    return true;
}

LayerRange RenderTexture::GetLayers() const
{
    // For pooled storage the result names the pool and the first layer within it, else the texture
    // itself and layer 0.
    if (!storage) return {};
    if (!storage->pool) return { storage->name, storage->shape.target, 0 };
    return { storage->pool->name, storage->pool->shape.target, storage->layer };
}

std::shared_ptr<Pixmap> RenderTexture::ReadPixels(int level, int layer)
{
    const iVec3 whole = GetLevelSize(level);
    if (!storage || samples || !Contains(level, iVec3(0, 0, layer), iVec3(whole.x, whole.y, 1))) return nullptr;
    const auto pixmap = CreatePixmap(whole.x, whole.y, format);
    if (!pixmap) return nullptr;

    SetRowLayout();
    const auto [name, target, first] = GetLayers();
    // Layers count from the start of the pool here: if the texture begins at layer 5, its own
    // layer 1 is read at 6.
    const int z = first + layer;
    const GLsizei bytes = static_cast<GLsizei>(pixmap->pixels->GetSize());
    if (IsBlockFormat(format))
        glGetCompressedTextureSubImage(name, level, 0, 0, z, whole.x, whole.y, 1, bytes, pixmap->pixels->Data());
    else
        glGetTextureSubImage(name, level, 0, 0, z, whole.x, whole.y, 1, glformat.pixelformat, glformat.pixeltype, bytes,
                             pixmap->pixels->Data());
    return pixmap;
}

void RenderTexture::GenerateMipmaps()
{
    // Integer texels cannot be filtered, and with a single level there is nothing to generate.
    if (!storage || levels < 2 || glformat.integers || format == TEXTURE_DEPTH) return;
    if (!storage->pool) return glGenerateTextureMipmap(storage->name);

    // Given a view, Mesa rebuilds every layer of the pool, and so destroys the levels of the neighbours.
    const TextureShape& shape = storage->shape;
    // So the chain is built in a temporary texture of the same shape: level 0 goes out, the driver
    // fills the rest, and levels 1 and up come back. Without a name for it the old levels stay.
    const LayerRange scratch{ CreateGLTexture(shape), shape.target, 0 };
    if (!scratch.name) return;
    const LayerRange own = GetLayers();
    CopyLayers(shape, own, scratch, 0, 0);
    glGenerateTextureMipmap(scratch.name);
    CopyLayers(shape, scratch, own, 1, levels - 1);
    glDeleteTextures(1, &scratch.name);
}

bool RenderTexture::CopyTo(RenderTexture& destination, const iVec3& position, const iVec3& extent, const iVec3& target,
                           int level, int targetlevel)
{
    if (!storage || !destination.storage) return false;
    // Formats are compared in their plain form, so two that differ only in what GetPlainFormat
    // removes can be copied.
    if (GetPlainFormat(format) != GetPlainFormat(destination.format) || samples != destination.samples)
        return Refuse(u"Error: Texture copy formats are not the same");
    if (!Contains(level, position, extent) || !destination.Contains(targetlevel, target, extent))
        return Refuse(u"Error: Texture copy out of bounds");
    glCopyImageSubData(GetName(), GetTarget(), level, position.x, position.y, position.z, destination.GetName(),
                       destination.GetTarget(), targetlevel, target.x, target.y, target.z, extent.x, extent.y,
                       extent.z);
    return true;
}

bool RenderTexture::CopyTo(RenderTexture& destination)
{
    // The extent is the whole of this texture's first level, so a destination that is smaller on
    // any side is refused.
    return CopyTo(destination, iVec3(0, 0, 0), size, iVec3(0, 0, 0));
}

void RenderTexture::SetClampMode(int mode)
{
    // Other bits are removed before the comparison, so they cannot set off a refresh.
    mode &= TEXTURECLAMP_UVW;
    if (std::exchange(clampmode, mode) != mode) RefreshMaterials();
}

void RenderTexture::SetFilter(int filter)
{
    if (std::exchange(this->filter, filter) != filter) RefreshMaterials();
}

void RenderTexture::RefreshMaterials()
{
    for (const auto& material : materials.Lock()) material->RefreshTexture(*this);
}

SamplerState RenderTexture::GetSamplerState() const
{
    SamplerState state;
    state.clampmode = clampmode;
    state.linear = filter != TEXTUREFILTER_NEAREST && !glformat.integers;
    state.mipmaps = levels > 1;
    // Needs storage; GetHandle and Bind both test for it before they ask for the state.
    state.compare = storage->shape.shadow;
    if (state.linear && state.mipmaps && !state.compare) state.anisotropy = TexturePools::Get().GetAnisotropy();
    return state;
}

std::shared_ptr<RenderTexture> RenderTexture::GetPlain()
{
    if (!samples) return std::static_pointer_cast<RenderTexture>(Self());
    // Created at the first request and kept until Initialize runs again. No samples are copied
    // into it here.
    if (!plain) plain = CreateImage(format, iVec2(size.x, size.y));
    // Passed on at every call, as both may have changed since the companion was made.
    plain->SetClampMode(clampmode);
    plain->SetFilter(filter);
    return plain;
}

uint64_t RenderTexture::GetHandle()
{
    if (!storage || type == TEXTURE_3D) return 0;
    // Multisampled 2D textures are represented by the handle of their companion; other
    // multisampled types have none and give 0.
    if (samples) return type == TEXTURE_2D ? GetPlain()->GetHandle() : 0;
    TexturePools& pools = TexturePools::Get();
    // Enters the texture in the pools' list before its storage gets a first handle.
    if (storage->handles.empty())
        pools.sampled.Insert(std::static_pointer_cast<RenderTexture>(weak_from_this().lock()));
    return pools.GetHandle(*storage, GetSamplerState());
}

void RenderTexture::Bind(int unit)
{
    // Unbinds, so that a texture bound earlier does not stay on the unit.
    if (!storage) return Unbind(unit);
    glBindTextureUnit(unit, storage->name);
    // Shaders fetch multisampled texels directly, without a sampler.
    glBindSampler(unit, samples ? 0 : TexturePools::Get().GetSampler(GetSamplerState()));
}

void RenderTexture::Unbind(int unit)
{
    glBindTextureUnit(unit, 0);
    // A sampler left on the unit would override the parameters of whatever texture is bound there
    // next.
    glBindSampler(unit, 0);
}

}
