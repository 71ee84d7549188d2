#pragma once

#include "Core/Asset.h"
#include "Graphics/TextureFormat.h"
#include "Math/Vectors/Vec4.h"
#include "Math/Vectors/iVec2.h"
#include "PluginSDK/Texture.h"

namespace Corvane
{

class Buffer;
class Texture;
struct TexelFormat;

namespace Platform
{
class Image;
}

/// Packs the low byte of each channel: red lowest, alpha highest.
unsigned int Rgba(int r, int g, int b, int a);
int Red(unsigned int color);
int Green(unsigned int color);
int Blue(unsigned int color);
int Alpha(unsigned int color);

void BindColorFunctions(lua_State* L); ///< the five above, for scripts

/// An image in memory, rows from the top without gaps.
///
///     auto picture = LoadPixmap(u"Screenshots/arena.png");
///     auto thumbnail = picture->Resize(320, 180);
///     thumbnail->SaveImage(u"thumbnail.jpg");
///
/// Every format reads and writes colours in one way: a single channel is grey, two are red and green, and a missing
/// alpha is 1. Block formats are only copied and converted: their texels read as 0 and cannot be written.
///
/// Several threads may call the const operations at a time.
class Pixmap : public Asset
{
public:
    LuaObject Debug(lua_State* L) const override;
    void ListHoldings(Holdings& holdings) const override;
    static void BindClass(lua_State* L);

    void Clear() override;
    bool Reload(int flags = LOAD_DEFAULT) override;
    bool Load(std::shared_ptr<Stream> stream, int flags = LOAD_DEFAULT) override;
    std::shared_ptr<Asset> Copy() override;
    bool Save(const WString& path, int flags = SAVE_DEFAULT) override; ///< as DDS, whatever the extension

    /// In the image format that the extension names.
    bool SaveImage(const WString& path, int flags = SAVE_DEFAULT) const;
    bool SaveImage(const std::shared_ptr<Stream>& stream, int flags = SAVE_DEFAULT) const;

    unsigned int ReadPixel(int x, int y) const;
    void WritePixel(int x, int y, unsigned int color);
    void WritePixel(int x, int y, const Vec4& color);

    Vec4 Sample(const iVec2& position) const; ///< clamped to the image
    Vec4 Sample(float u, float v, int filter = TEXTUREFILTER_LINEAR) const;
    Vec4 Sample(const Vec2& uv, int filter = TEXTUREFILTER_LINEAR) const { return Sample(uv.x, uv.y, filter); }

    void Fill(unsigned int color);
    void Fill(const Vec4& color);

    /// Copies texels of the same format. False when either rectangle leaves its image.
    bool CopyRect(int x, int y, int width, int height, const std::shared_ptr<Pixmap>& destination, int dx,
                  int dy) const;

    /// Scales into the destination's rectangle and converts to its format.
    void Blit(int x, int y, int width, int height, const std::shared_ptr<Pixmap>& destination, int dx, int dy,
              int dwidth, int dheight, int filter = TEXTUREFILTER_LINEAR) const;

    /// Channels count from 0, red, to 3, alpha.
    bool CopyChannel(int source, const std::shared_ptr<Pixmap>& destination, int channel) const;

    std::shared_ptr<Pixmap> Extract(int x, int y, int width, int height) const;
    std::shared_ptr<Pixmap> Resize(int width, int height, int filter = TEXTUREFILTER_LINEAR) const;
    std::shared_ptr<Pixmap> Flip() const; ///< top to bottom
    std::shared_ptr<Pixmap> LinearTosRgb() const;
    std::shared_ptr<Pixmap> sRgbToLinear() const;

    /// Always a new pixmap, or the destination. Empty when nothing can convert to the format.
    std::shared_ptr<Pixmap> Convert(TextureFormat format, const std::shared_ptr<Pixmap>& destination = nullptr) const;

    /// This pixmap, then ever smaller ones down to 1 x 1.
    std::vector<std::shared_ptr<Pixmap>> BuildMipchain();

    /// Works out blue from red and green, so that each texel is a direction.
    void CompleteNormalMap();

    std::shared_ptr<Platform::Image> GetBitmap(); ///< for painting on a window; kept until the pixels change
    void Invalidate();                            ///< call it after writing to `pixels`

    /// A clamped texture of one level; kept until the pixels change.
    std::shared_ptr<Texture> GetTexture(int filter = TEXTUREFILTER_LINEAR);

    void SetContent(const Pixmap& other); ///< shares the other's pixels

    std::shared_ptr<Buffer> pixels; // empty in a pixmap that only stands for a texture
    iVec2 size;
    int blocksize = 1; // texels along a block's side
    TextureFormat format = TEXTURE_RGBA;
    iVec2 blocks;             // size in blocks
    int blockbytes = 4;       // bytes of a block
    bool transparent = false; // some alpha is below 255; known after GetBitmap

    std::shared_ptr<Texture> textures[2]; // nearest and linear; a pixmap without pixels is given them

    PluginSDK::TextureHeader header; // of the plug-in's texture that it came from

private:
    bool HasPixels() const;
    const TexelFormat* GetTexelFormat() const; // null when the pixels are blocks or missing
    uint8_t* At(int x, int y) const;           // counted in blocks
    void CheckPosition(int x, int y) const;
    std::shared_ptr<Pixmap> Halve() const;
    std::shared_ptr<Pixmap> MapColors(Vec4 (*change)(const Vec4& color)) const;

    std::shared_ptr<Platform::Image> bitmap;
};

/// Empty for sides outside 1 to 65536 and unknown formats. A new buffer is zero; a given one is used as it is.
std::shared_ptr<Pixmap> CreatePixmap(int width, int height, TextureFormat format = TEXTURE_RGBA,
                                     const std::shared_ptr<Buffer>& buffer = nullptr);
std::shared_ptr<Pixmap> CreatePixmap(const iVec2& size, TextureFormat format = TEXTURE_RGBA,
                                     const std::shared_ptr<Buffer>& buffer = nullptr);

std::shared_ptr<Pixmap> LoadPixmap(const WString& path, int flags = LOAD_DEFAULT);

/// Writes a DDS file. The pixmaps stand layer by layer, each with its levels from the largest on.
bool SaveTexture(const WString& path, TextureType type, const std::vector<std::shared_ptr<Pixmap>>& mipchain,
                 int layers = 1, int flags = SAVE_DEFAULT);
bool SaveTexture(const std::shared_ptr<Stream>& stream, TextureType type,
                 const std::vector<std::shared_ptr<Pixmap>>& mipchain, int layers = 1, int flags = SAVE_DEFAULT);

}
