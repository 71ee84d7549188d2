/*
 * Keeps the description of a texture and posts its changes to a mirror for the rendering thread.
 * Creation runs from the checks in MakeTexture through Initialize, which works out levels and
 * memory, to the upload of the pixmaps. Level sizes and counts come from the fields here, so they
 * can be asked for before the renderer has done its part. Clear swaps the mirror for a new one,
 * and whoever holds the old one must be given the new.
 */
#include "Graphics/Materials/Texture.h"

#include "Core/GameEngine.h"
#include "Files/Path.h"
#include "Files/System.h"
#include "Rendering/OpenGL/RenderTexture.h"
#include "Rendering/OpenGL/RenderingThreadManager.h"

#include <bit>

namespace Corvane
{

using Render::RenderTexture;

namespace
{

constexpr int LARGEST_SIDE = 65536;

float anisotropy = 1;

// The result stays at 1 or above for a side of at least 1: 5 gives 2 at level 1, and 1 at level 3,
// where 5 >> 3 would be 0. The shift stops at 30, since shifting an int by its whole width or more
// is undefined.
int Halve(int side, int level)
{
    return level < 1 ? side : std::max(side >> std::min(level, 30), 1);
}

std::shared_ptr<Texture> Refuse(const char* line)
{
    Print(line);
    return nullptr;
}

/// With room for its pixels, and nothing else yet.
std::shared_ptr<Texture> MakeTexture(TextureType type, int width, int height, TextureFormat format, int layers,
                                     int flags, int filter, int samples, int mipcount)
{
    if (format == TEXTURE_RGB || format == TEXTURE_BGR || !TextureBlockSize(format)) return nullptr;
    if (type == TEXTURE_CUBE && layers != 6) return Refuse("Error: Texture type TEXTURE_CUBE must have 6 layers");
    if (type < TEXTURE_2D || type > TEXTURE_2D_ARRAY) return nullptr;
    if (std::min({ width, height, layers }) < 1 || std::max({ width, height, layers }) > LARGEST_SIDE) return nullptr;

    if (filter == -1)
        filter = flags & TEXTURE_MIPMAPS || type == TEXTURE_3D ? TEXTUREFILTER_LINEAR : TEXTUREFILTER_NEAREST;
    auto texture = std::make_shared<Texture>();
    texture->type = type;
    texture->Initialize(width, height, format, flags, samples, layers, filter, mipcount);
    // Has to follow Initialize, which sets the clamping back to 0.
    if (type == TEXTURE_3D || type == TEXTURE_CUBE) texture->SetClampMode(TEXTURECLAMP_UVW);
    return texture;
}

}

std::shared_ptr<Texture> CreateTexture(TextureType type, int width, int height, TextureFormat format,
                                       const Mipchain& mipchain, int layers, int flags, int filter, int samples)
{
    // Levels of each layer: 12 pixmaps for the 6 faces of a cube make 2. The lower bound avoids a
    // division by 0; MakeTexture refuses such a layer count afterwards.
    const int levels = static_cast<int>(mipchain.size()) / std::max(layers, 1);
    // A cube may bring fewer levels than its size allows, so its count is fixed here; -1 leaves
    // the count to CountMipmaps.
    const int mipcount = type == TEXTURE_CUBE && !mipchain.empty() ? levels : -1;
    auto texture = MakeTexture(type, width, height, format, layers, flags, filter, samples, mipcount);
    if (!texture) return nullptr;
    if (levels > texture->CountMipmaps() && !(flags & TEXTURE_MIPMAPS))
        RuntimeError(u"The pixmaps are a mipmap chain, but TEXTURE_MIPMAPS is not included in texture flags.");
    // When the levels are not to be generated the chain has to be complete, so an empty one is
    // refused too.
    if (flags & TEXTURE_MIPMAPS && !(flags & TEXTURE_GENMIPMAPS) && texture->CountMipmaps() != levels)
        return Refuse("Error: Mipmap chain is incorrect size and TEXTURE_GENMIPMAPS is not included in texture flags.");

    texture->mipchain = mipchain;
    texture->SetMipchain(mipchain);
    if (flags & TEXTURE_GENMIPMAPS) texture->BuildMipmaps();
    return texture;
}

Texture::Texture() : render(std::make_shared<RenderTexture>()) {}

Texture::~Texture()
{
    if (!path.empty()) PrintAssetLine("Deleting texture", path, CurrentDir());
    Post(render, &RenderTexture::Retire);
}

bool Texture::Initialize(int width, int height, TextureFormat format, int flags, int samples, int layers, int filter,
                         int mipcount)
{
    // The layers of a volume become its depth: 64 x 64 with 32 layers is kept as size (64, 64, 32)
    // and 1 layer, while a cube has depth 1 and 6 layers. The mirror is posted the layer count as
    // it came in.
    size = iVec3(width, height, type == TEXTURE_3D ? layers : 1);
    this->layers = type == TEXTURE_3D ? 1 : layers;
    this->format = format;
    this->flags = flags;
    this->samples = samples;
    this->filter = filter;
    // A count of -1 passes through the minimum unchanged, and CountMipmaps then goes by the flag.
    this->mipcount = std::min(mipcount, CountMipLevels(width, height, TEXTURE_RGBA));
    blocksize = IsBlockFormat(format) ? 4 : 1;
    clampmode = 0;
    uint64_t bytes = 0;
    // CountMipmaps and the level sizes read the fields set above, so this must come after them. A
    // sample count of 0 weighs the same as 1.
    for (int level = 0; level < CountMipmaps(); ++level) bytes += GetMipmapMemorySize(level) * CountImages();
    weight.Set(bytes * std::max(samples, 1));
    Post(render, &RenderTexture::Initialize, type, format, width, height, layers, samples,
         bool(flags & TEXTURE_MIPMAPS), flags, filter, CountMipmaps());
    return true;
}

void Texture::Clear()
{
    Post(std::exchange(render, std::make_shared<RenderTexture>()), &RenderTexture::Retire);
    type = TEXTURE_2D;
    filter = TEXTUREFILTER_NEAREST;
    blocksize = layers = size.z = 1;
    samples = 0;
    gammaignored = false;
}

std::shared_ptr<Asset> Texture::Copy()
{
    // Initialize parts depth from layers again, so a volume's depth goes in as its layer count.
    return MakeTexture(type, size.x, size.y, format, type == TEXTURE_3D ? size.z : layers, flags, filter, samples,
                       mipcount);
}

void Texture::SetFilter(int filter)
{
    if (std::exchange(this->filter, filter) != filter) Post(render, &RenderTexture::SetFilter, filter);
}

void Texture::SetClampMode(int mode)
{
    if (std::exchange(clampmode, mode) != mode) Post(render, &RenderTexture::SetClampMode, mode);
}

uint64_t Texture::GetHandle() const
{
    return render->GetHandle();
}

uint32_t Texture::GetGLTexture() const
{
    return render->GetName();
}

int Texture::CountMipmaps() const
{
    if (mipcount > 0) return mipcount;
    return flags & TEXTURE_MIPMAPS ? CountMipLevels(size.x, size.y, format) : 1;
}

int Texture::CountSlices(int level) const
{
    if (type == TEXTURE_3D) return level >= 0 && level < CountMipmaps() ? size.z >> level : 0;
    return type == TEXTURE_CUBE ? 6 : size.z;
}

iVec3 Texture::GetMipmapSize(int level) const
{
    return iVec3(GetMipmapWidth(level), GetMipmapHeight(level), GetMipmapDepth(level));
}

int Texture::GetMipmapWidth(int level) const
{
    return Halve(size.x, level);
}

int Texture::GetMipmapHeight(int level) const
{
    return Halve(size.y, level);
}

int Texture::GetMipmapDepth(int level) const
{
    return Halve(size.z, level);
}

uint64_t Texture::GetMipmapMemorySize(int level) const
{
    return TextureMemorySize(GetMipmapWidth(level), GetMipmapHeight(level), GetMipmapDepth(level), format);
}

bool CanHaveMipmaps(int width, int height)
{
    return std::has_single_bit(static_cast<unsigned>(width)) && std::has_single_bit(static_cast<unsigned>(height));
}

void SetAnisotropicFilter(float value)
{
    // Written this way round, the test turns a NaN into 1 as well.
    value = value > 1 ? value : 1;
    if (std::exchange(anisotropy, value) != value)
        Post(GameEngine::Get()->renderingmanager, &Render::RenderingThreadManager::SetAnisotropicFilter, value);
}

float GetAnisotropicFilter()
{
    return anisotropy;
}

}
