#pragma once

#include "Core/Asset.h"
#include "Core/WeakSet.h"
#include "Core/Weight.h"
#include "Graphics/TextureFormat.h"
#include "Math/Vectors/iVec3.h"

namespace Corvane
{

class Buffer;
class Material;
class Pixmap;

namespace Render
{
class RenderTexture;
}

/// Pixmaps layer by layer, each layer with its levels from the largest on.
using Mipchain = std::vector<std::shared_ptr<Pixmap>>;

/// An image in the renderer's memory.
///
///     auto texture = CreateTexture(TEXTURE_2D, 256, 256);
///     texture->SetPixels(pixmap);
///     material->SetTexture(texture);
///
/// Pixels are copied when they are set and cannot be read back. A layer is a face of a cube or an image of an array;
/// the levels of a 3D texture are set in one piece, as layer 0.
class Texture : public Asset
{
public:
    Texture();
    ~Texture() override;

    LuaObject Debug(lua_State* L) const override;
    void ListHoldings(Holdings& holdings) const override;
    static void BindClass(lua_State* L);

    void Clear() override;
    bool Reload(int flags = LOAD_DEFAULT) override; ///< the materials that hold it show the new pixels
    bool Load(std::shared_ptr<Stream> stream, int flags = LOAD_DEFAULT) override;
    std::shared_ptr<Asset> Copy() override; ///< without the pixels

    /// Makes room for a texture of `type`. The layers of a 3D texture are its depth; a mipcount below 1 is worked out.
    bool Initialize(int width, int height, TextureFormat format, int flags, int samples, int layers, int filter,
                    int mipcount);

    void SetPixels(const std::shared_ptr<Buffer>& data, int level = 0, int layer = 0);
    void SetPixels(const std::shared_ptr<Pixmap>& pixmap, int level = 0, int layer = 0);

    /// All that the pixmaps hold; empty entries are passed over.
    void SetMipchain(const Mipchain& pixmaps);

    /// Copies a rectangle of the pixmap to (dstx, dsty). What lies outside of either image is left out. In a 3D
    /// texture the layer is the slice.
    void SetSubPixels(const std::shared_ptr<Pixmap>& pixmap, int x, int y, int width, int height, int dstx, int dsty,
                      int level = 0, int layer = 0);

    /// Has the renderer work out the smaller levels of every layer. Without `TEXTURE_GENMIPMAPS` only for sides that
    /// are powers of two.
    void BuildMipmaps();
    void BuildMipmaps(int) { BuildMipmaps(); } ///< no layer can be left out

    void RequestFlush(); ///< the next `World::Render` calls `FlushPixels`
    void FlushPixels();  ///< lets go of the copies of what was uploaded

    void SetFilter(int filter);
    void SetClampMode(int mode);
    int GetClampMode() const { return clampmode; }
    TextureType GetType() const { return type; }
    TextureFormat GetFormat() const { return format; }
    int CountSamples() const { return samples; }
    int GetSamples() const { return samples; }

    // These two read the mirror: they are for code that runs on the rendering thread.
    uint64_t GetHandle() const;    ///< by which shaders reach it
    uint32_t GetGLTexture() const; ///< the first handle may change it

    int CountMipmaps() const;
    int CountSlices(int level = 0) const;
    iVec3 GetMipmapSize(int level) const;
    int GetMipmapWidth(int level) const;
    int GetMipmapHeight(int level) const;
    int GetMipmapDepth(int level) const;
    uint64_t GetMipmapMemorySize(int level) const; ///< of one layer

    /// Whether only a camera or `SetPixels` fills it. A map can then just tell that it was there.
    bool IsDrawn() const { return path.empty() && mipchain.empty(); }

    iVec3 size = iVec3(0, 0, 1); // the depth is above 1 only in a 3D texture
    TextureType type = TEXTURE_2D;
    TextureFormat format = TEXTURE_RGBA;
    int flags = TEXTURE_DEFAULT;
    int filter = TEXTUREFILTER_NEAREST;
    int clampmode = 0;
    int layers = 1;
    int samples = 0;
    int blocksize = 1;
    int mipcount = 0;
    bool embedded = false;     // it came out of a material file, and goes back into one
    bool gammaignored = false; // that its file names: another load of the file must do the same
    bool painted = false;      // by `SetPixels`, and not by a camera, which would do so again
    String uuid;               // of one without a file: maps name it so

    Mipchain mipchain;                                  // that it was made from; a load keeps it with LOAD_MIPCHAIN
    std::vector<std::shared_ptr<Buffer>> pendingpixels; // by level, until the next flush
    Core::WeakSet<Material> users;
    std::shared_ptr<Render::RenderTexture> render; // a new one after `Clear`

private:
    friend std::shared_ptr<Texture> LoadTexture(const std::shared_ptr<Stream>& stream, int flags);

    void CheckImage(int level, int layer, int layercount) const;
    int CountImages() const; // that a level is uploaded in
    bool Read(std::shared_ptr<Stream> stream, int flags);
    void RefreshUsers();

    Core::Weight weight{ Core::Resource::MEMORY };
};

/// Empty when there is no such texture. A filter of -1 is linear for mipmaps and 3D, else nearest. The pixmaps of a 3D
/// texture stand slice by slice; a level takes as many slices as it is deep.
std::shared_ptr<Texture> CreateTexture(TextureType type, int width, int height, TextureFormat format = TEXTURE_RGBA,
                                       const Mipchain& mipchain = {}, int layers = 1, int flags = TEXTURE_DEFAULT,
                                       int filter = TEXTUREFILTER_LINEAR, int samples = 0);

std::shared_ptr<Texture> LoadTexture(const WString& path, int flags = LOAD_DEFAULT);
std::shared_ptr<Texture> LoadTexture(const std::shared_ptr<Stream>& stream, int flags = LOAD_DEFAULT); ///< not cached

bool CanHaveMipmaps(int width, int height); ///< both are powers of two

/// For all textures; at least 1.
void SetAnisotropicFilter(float value);
float GetAnisotropicFilter();

}
