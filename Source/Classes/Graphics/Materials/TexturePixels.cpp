/*
 * Moves pixels from buffers and pixmaps into textures by posting them to the renderer. Level and
 * layer are checked first, then the pixels are copied, so what is posted does not depend on the
 * caller's memory. SetMipchain and the pixmap form of SetPixels end in the buffer form, which also
 * keeps its copy in pendingpixels until FlushPixels hands that list over. SetSubPixels clips its
 * rectangle and posts the part that is left, except for a whole image, which it passes to
 * SetPixels.
 */
#include "Graphics/Materials/Texture.h"

#include "Core/GameEngine.h"
#include "Files/Buffer.h"
#include "Files/System.h"
#include "Graphics/Pixmap.h"
#include "Rendering/OpenGL/RenderTexture.h"

#include <cstring>

namespace Corvane
{

using Render::RenderTexture;

namespace
{

/// What is left of a copy along one axis, counted in blocks.
struct Stretch
{
    int64_t source, target, length;
};

// Skips the blocks that lie before either edge, then cuts the length at both far edges; a length
// below 1 means that nothing is left. With source -4, target 8, length 16, sides 64 and 16 and
// block 4, the blocks are -1, 2 and 4. One is skipped, and min(3, 16, 1) leaves one block from
// source 0 to target 3. Sides are rounded up because a partial block at an edge is stored whole.
Stretch Clip(int64_t source, int64_t target, int64_t length, int sourceside, int targetside, int block)
{
    source /= block;
    target /= block;
    const int64_t skipped = std::max<int64_t>({ -source, -target, 0 });
    source += skipped;
    target += skipped;
    return { source, target,
             std::min({ length / block - skipped, (sourceside + block - 1) / block - source,
                        (targetside + block - 1) / block - target }) };
}

/// Null when all is well.
const char* CheckBlockAlignment(int x, int y, int width, int height, int dstx, int dsty)
{
    // The lowest two bits of the combined number are zero just when both numbers are multiples of
    // 4, which holds for negative positions too.
    if ((x | y) % 4) return "Error: Texture::SetSubPixels source position must be evenly divisible by 4";
    if ((dstx | dsty) % 4) return "Error: Texture::SetSubPixels destination position must be evenly divisible by 4";
    if ((width | height) % 4) return "Error: Texture::SetSubPixels dimensions must be evenly divisible by 4";
    return nullptr;
}

const std::shared_ptr<Buffer>& GetLevelPixels(const Pixmap& pixmap, uint64_t bytes)
{
    if (!pixmap.pixels || pixmap.pixels->GetSize() != bytes) RuntimeError(u"Mipmap is incorrect size.");
    return pixmap.pixels;
}

/// One level of a 3D texture; empty when none of its slices is given.
std::shared_ptr<Buffer> JoinSlices(const Texture& texture, const Mipchain& pixmaps, int level, int levels)
{
    const int depth = texture.GetMipmapDepth(level);
    const uint64_t bytes = texture.GetMipmapMemorySize(level) / depth;
    std::shared_ptr<Buffer> joined;
    for (int slice = 0; slice < depth; ++slice)
    {
        // The chain holds the levels of slice 0, then those of slice 1 and so on: with 3 levels,
        // level 1 of slice 2 is entry 7.
        const auto& pixmap = pixmaps[slice * levels + level];
        if (!pixmap) continue;
        const auto& pixels = GetLevelPixels(*pixmap, bytes);
        if (!joined) joined = CreateBuffer(bytes * depth);
        pixels->CopyFrom(0, joined, slice * bytes, bytes);
    }
    return joined;
}

}

// A 3D texture counts as one image because a level of it is uploaded with its slices joined.
int Texture::CountImages() const
{
    return type == TEXTURE_CUBE || type == TEXTURE_2D_ARRAY ? layers : 1;
}

void Texture::CheckImage(int level, int layer, int layercount) const
{
    if (level < 0 || level >= CountMipmaps()) RuntimeError(u"Texture line 545");
    if (layer < 0 || layer >= layercount) RuntimeError(u"Index out of range");
}

void Texture::SetPixels(const std::shared_ptr<Buffer>& data, int level, int layer)
{
    CheckImage(level, layer, CountImages());
    const uint64_t bytes = GetMipmapMemorySize(level);
    if (!data || data->GetSize() < bytes) RuntimeError(u"Illegal buffer offset.");
    painted = true;
    // The caller may change or shrink its buffer later, so the renderer and pendingpixels share a
    // private copy. Bytes beyond the level's size are ignored.
    const auto copy = CreateUnfilledBuffer(bytes);
    if (bytes) data->CopyFrom(0, copy, 0, bytes);

    if (pendingpixels.size() <= size_t(level)) pendingpixels.resize(level + 1);
    pendingpixels[level] = copy;
    RequestFlush();
    Post(render, &RenderTexture::SetPixels, copy, level, layer);
    GameEngine::Get()->RelieveRenderingBatch(bytes);
}

void Texture::SetPixels(const std::shared_ptr<Pixmap>& pixmap, int level, int layer)
{
    CheckImage(level, layer, CountImages());
    if (!pixmap) return;
    // Both sides must be below 4 for this error: 2 x 2 is refused here, 8 x 2 is not.
    if (pixmap->blocksize != 1 && pixmap->size.x < 4 && pixmap->size.y < 4)
        RuntimeError(u"Compressed image formats cannot be smaller than 4x4");
    if (pixmap->format != format) RuntimeError(u"Pixmap format does not match texture format");
    if (pixmap->size != iVec2(GetMipmapWidth(level), GetMipmapHeight(level)))
        RuntimeError(u"Pixmap size does not match mipmap size");
    SetPixels(pixmap->pixels, level, layer);
}

void Texture::SetMipchain(const Mipchain& pixmaps)
{
    // For a cube with 6 layers, 24 pixmaps make 4 levels, and level 1 of layer 2 is entry 9. Null
    // entries are skipped and leave their level as it was.
    const int levels = static_cast<int>(pixmaps.size()) / (type == TEXTURE_3D ? size.z : layers);
    for (int layer = 0; layer < layers; ++layer)
    {
        for (int level = 0; level < levels; ++level)
        {
            if (type == TEXTURE_3D)
            {
                if (const auto joined = JoinSlices(*this, pixmaps, level, levels)) SetPixels(joined, level);
            }
            else if (const auto& pixmap = pixmaps[layer * levels + level])
                SetPixels(GetLevelPixels(*pixmap, GetMipmapMemorySize(level)), level, layer);
        }
    }
}

void Texture::SetSubPixels(const std::shared_ptr<Pixmap>& pixmap, int x, int y, int width, int height, int dstx,
                           int dsty, int level, int layer)
{
    // Here the layer of a 3D texture is a slice, and smaller levels have fewer of them.
    CheckImage(level, layer, type == TEXTURE_3D ? GetMipmapDepth(level) : CountImages());
    if (!pixmap) return;
    if (const char* const problem = blocksize == 4 ? CheckBlockAlignment(x, y, width, height, dstx, dsty) : nullptr)
        return Print(problem);
    if (pixmap->format != format) return Print("Error: Pixmap format in Texture::SetSubPixels() must match texture.");

    const iVec2 whole(size.x, size.y);
    if ((x | y | dstx | dsty) == 0 && iVec2(width, height) == whole && pixmap->size == whole && size.z == 1)
        return SetPixels(pixmap, level, layer);

    painted = true;
    const iVec3 levelsize = GetMipmapSize(level);
    const int block = pixmap->blocksize;
    const Stretch columns = Clip(x, dstx, width, pixmap->size.x, levelsize.x, block);
    const Stretch rows = Clip(y, dsty, height, pixmap->size.y, levelsize.y, block);
    // A rectangle that lies wholly outside is no error.
    if (columns.length < 1 || rows.length < 1) return;
    if (!pixmap->pixels || pixmap->pixels->GetSize() < TextureMemorySize(pixmap->size.x, pixmap->size.y, 1, format))
        RuntimeError(u"Illegal buffer offset.");

    const int left = static_cast<int>(columns.target * block), top = static_cast<int>(rows.target * block);
    // The last block may reach over the level's edge: in a level 10 texels wide, a block at 8
    // gives a part min(4, 2) = 2 wide. CreatePixmap rounds that up to one block again, so its rows
    // are still rowbytes long.
    const auto part = CreatePixmap(std::min<int>(columns.length * block, levelsize.x - left),
                                   std::min<int>(rows.length * block, levelsize.y - top), format);
    const size_t rowbytes = columns.length * pixmap->blockbytes;
    for (int64_t row = 0; row < rows.length; ++row)
    {
        const size_t first = (rows.source + row) * pixmap->blocks.x + columns.source;
        std::memcpy(part->pixels->Data() + row * rowbytes, pixmap->pixels->Data() + first * pixmap->blockbytes,
                    rowbytes);
    }
    Post(render, &RenderTexture::SetSubPixels, part, left, top, layer, level);
    GameEngine::Get()->RelieveRenderingBatch(part->pixels->GetSize());
}

void Texture::BuildMipmaps()
{
    const bool possible = CanHaveMipmaps(size.x, size.y) || flags & TEXTURE_GENMIPMAPS; // nothing else fills them
    if (possible && CountMipmaps() > 1) Post(render, &RenderTexture::GenerateMipmaps);
}

void Texture::RequestFlush()
{
    GameEngine::Get()->pendingtextures.Insert(std::static_pointer_cast<Texture>(Self()));
}

// The exchange empties the list, so a second call posts nothing until SetPixels has added more.
void Texture::FlushPixels()
{
    if (!pendingpixels.empty()) Post(render, &RenderTexture::ReleasePixels, std::exchange(pendingpixels, {}));
}

}
