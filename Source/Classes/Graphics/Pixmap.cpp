/*
 * Holds images in memory and reads, writes, scales and converts their texels. Methods that work on
 * colors get a reader and writer from GetTexelFormat and go through Vec4, while plain copies move
 * bytes by way of At. Block formats are decoded to a plain format first where single texels
 * matter. A bitmap and two textures are cached per pixmap, so code that changes the pixels must
 * call Invalidate afterwards, or the old picture stays in use.
 */
#include "Graphics/Pixmap.h"

#include "Core/GameEngine.h"
#include "Files/Buffer.h"
#include "Files/System.h"
#include "Graphics/BlockCodec.h"
#include "Graphics/Materials/Texture.h"
#include "Graphics/TexelFormat.h"
#include "Loaders/Plugin.h"
#include "Math/Math.h"
#include "Platform/Canvas.h"

#include <algorithm>
#include <cmath>
#include <cstring>

namespace Corvane
{

// Red is the lowest byte and alpha the highest: 255, 128, 0, 255 gives 0xFF0080FF. Values out of
// range wrap instead of being clamped, so 256 becomes 0.
unsigned int Rgba(int r, int g, int b, int a)
{
    return (r & 0xFFu) | (g & 0xFFu) << 8 | (b & 0xFFu) << 16 | (a & 0xFFu) << 24;
}

int Red(unsigned int color)
{
    return color & 0xFF;
}

int Green(unsigned int color)
{
    return color >> 8 & 0xFF;
}

int Blue(unsigned int color)
{
    return color >> 16 & 0xFF;
}

int Alpha(unsigned int color)
{
    return color >> 24;
}

namespace
{

// The product of two such sides no longer fits an int, which is why offsets and byte counts are
// computed in size_t or uint64_t.
constexpr int LARGEST_SIDE = 65536;

Vec4 Unpack(unsigned int color)
{
    return Vec4(Red(color), Green(color), Blue(color), Alpha(color)) / 255.0f;
}

// Going through the writer of the RGBA format makes a color round just as it does when stored in
// an RGBA pixmap.
unsigned int Pack(const Vec4& color)
{
    uint8_t bytes[4];
    FindTexelFormat(TEXTURE_RGBA)->write(&color, bytes, 1);
    return Rgba(bytes[0], bytes[1], bytes[2], bytes[3]);
}

/// Where one texel of a scaled image comes from: two neighbours and the second one's share.
struct Tap
{
    int first, second;
    float share;
};

/// A position in texels from the image's edge, kept within [low, high]. NaN becomes `low`.
Tap FindTap(float position, int low, int high, bool smooth)
{
    if (!smooth)
    {
        // The limits are applied before the cast, since casting a float that an int can't hold is
        // undefined. The order of the arguments matters: std::max returns its first one when the
        // comparison fails, as it does for NaN.
        const int nearest = static_cast<int>(std::min<float>(std::max<float>(low, std::floor(position)), high));
        return { nearest, nearest, 0 };
    }
    // Texel centres lie at halves, hence the shift. Position 2.25 gives 1.75: texels 1 and 2, with
    // a share of 0.75 for the second. At `high` both neighbours are the same texel and the share
    // is 0.
    const float centre = std::min<float>(std::max<float>(low, position - 0.5f), high);
    const int first = static_cast<int>(centre);
    return { first, std::min(first + 1, high), centre - first };
}

// Without the test for 0, infinity times 0 or infinity minus infinity would turn the color into
// NaN.
Vec4 Mix(const Vec4& a, const Vec4& b, float share)
{
    return share == 0 ? a : a + (b - a) * share; // infinite numbers pass unharmed
}

/// The taps for the texels from `begin` to `end` of a stretch that is `size` texels long and shows `sourcesize` texels
/// from `start` on.
std::vector<Tap> FindTaps(int start, int sourcesize, int size, int begin, int end, int imagesize, bool smooth)
{
    // Neighbours come from the shown stretch alone, so texels next to it do not bleed in. Where
    // the stretch leaves the image, the edge texel repeats: start -2 with 4 texels of an image of
    // 8 gives low 0 and high 1.
    const int low = std::clamp(start, 0, imagesize - 1), high = std::clamp(start + sourcesize - 1, low, imagesize - 1);
    std::vector<Tap> taps;
    taps.reserve(end - begin);
    // Each target texel is sampled at its centre. When 4 texels shrink to 2, the first lands on
    // 0.5 * 4 / 2 = 1, which mixes texels 0 and 1 evenly. Starting at `begin` gives a clipped
    // target the same taps as an unclipped one.
    for (int i = begin; i < end; ++i)
        taps.push_back(FindTap(static_cast<float>(start + (i + 0.5) * sourcesize / size), low, high, smooth));
    return taps;
}

/// The rows of an image, scaled in their length. The last two are kept, as neighbours need them again.
class ScaledRows
{
public:
    // Needs at least one tap, and taps in rising order, as the first and the last one tell which
    // texels of a row are read. The initializers use each other, so `taps`, `start` and `colors`
    // must stay declared in this order.
    ScaledRows(const uint8_t* texels, const TexelFormat& format, int width, std::vector<Tap> columns)
        : texels(texels), format(format), width(width), taps(std::move(columns)), start(taps.front().first),
          colors(taps.back().second + 1 - start)
    {
    }

    // Even and odd rows have a slot each, so the reference to row 4 stays valid while row 5 is
    // fetched. A third row overwrites one of the two.
    const std::vector<Vec4>& Get(int y)
    {
        Row& row = rows[y & 1];
        if (row.y == y) return row.colors;
        row.y = y;
        row.colors.resize(taps.size());
        format.read(texels + (size_t(y) * width + start) * format.bytes, colors.data(),
                    static_cast<int>(colors.size()));
        for (size_t i = 0; i < taps.size(); ++i)
            row.colors[i] = Mix(colors[taps[i].first - start], colors[taps[i].second - start], taps[i].share);
        return row.colors;
    }

private:
    struct Row
    {
        // No row has this number, so the first request for a slot always reads.
        int y = -1;
        std::vector<Vec4> colors;
    };

    const uint8_t* texels;
    const TexelFormat& format;
    int width;
    std::vector<Tap> taps;
    int start; // the first texel of a row that is needed
    std::vector<Vec4> colors;
    Row rows[2];
};

/// One row of a half as large image whose channels are bytes. `right` leads from a texel to its neighbour.
void HalveRow(const uint8_t* top, const uint8_t* bottom, uint8_t* result, int width, int bytes, int right)
{
    // The 2 rounds to the nearest: 1, 2, 2, 2 gives 9 / 4 = 2, where plain division of 7 would
    // give 1. An image one texel wide passes 0 for `right` and so counts its texel twice.
    for (int x = 0; x < width; ++x, top += 2 * bytes, bottom += 2 * bytes, result += bytes)
        for (int i = 0; i < bytes; ++i)
            result[i] = static_cast<uint8_t>((top[i] + top[i + right] + bottom[i] + bottom[i + right] + 2) / 4);
}

// Compares with size - width, which can't overflow once width is known to fit; x + width could.
bool Contains(const iVec2& size, int x, int y, int width, int height)
{
    return x >= 0 && y >= 0 && width >= 1 && height >= 1 && width <= size.x && height <= size.y &&
           x <= size.x - width && y <= size.y - height;
}

}

// Returns null for a bad size or an unknown format, but raises an error for a buffer of the wrong
// length. A given buffer is shared, not copied, so writes to the pixmap show in it.
std::shared_ptr<Pixmap> CreatePixmap(int width, int height, TextureFormat format, const std::shared_ptr<Buffer>& buffer)
{
    const int blockbytes = TextureBlockSize(format);
    if (width < 1 || height < 1 || width > LARGEST_SIDE || height > LARGEST_SIDE || blockbytes == 0) return nullptr;
    const uint64_t bytes = TextureMemorySize(width, height, 1, format);
    if (buffer && buffer->GetSize() != bytes) RuntimeError(u"Incorrect buffer size.");

    auto pixmap = std::make_shared<Pixmap>();
    pixmap->pixels = buffer ? buffer : CreateBuffer(bytes);
    pixmap->size = iVec2(width, height);
    pixmap->format = format;
    pixmap->blocksize = IsBlockFormat(format) ? 4 : 1;
    // Rounds up: 10 texels in blocks of 4 make 13 / 4 = 3 blocks.
    pixmap->blocks = (pixmap->size + iVec2(pixmap->blocksize - 1)) / pixmap->blocksize;
    pixmap->blockbytes = blockbytes;
    return pixmap;
}

std::shared_ptr<Pixmap> CreatePixmap(const iVec2& size, TextureFormat format, const std::shared_ptr<Buffer>& buffer)
{
    return CreatePixmap(size.x, size.y, format, buffer);
}

void Pixmap::Clear()
{
    SetContent(Pixmap());
}

// Shares the other pixmap's buffer instead of copying it; Copy replaces it with one of its own
// afterwards.
void Pixmap::SetContent(const Pixmap& other)
{
    pixels = other.pixels;
    size = other.size;
    blocksize = other.blocksize;
    format = other.format;
    blocks = other.blocks;
    blockbytes = other.blockbytes;
    header = other.header;
    // Done here as well, because Invalidate keeps the textures of a pixmap without pixels and
    // these belong to the old content.
    std::ranges::fill(textures, nullptr);
    Invalidate();
}

std::shared_ptr<Asset> Pixmap::Copy()
{
    auto copy = std::make_shared<Pixmap>();
    copy->SetContent(*this);
    if (pixels)
    {
        copy->pixels = CreateUnfilledBuffer(pixels->GetSize());
        std::memcpy(copy->pixels->Data(), pixels->Data(), pixels->GetSize());
    }
    return copy;
}

void Pixmap::Invalidate()
{
    bitmap.reset();
    // Without pixels, GetTexture could not build the textures again, so they are kept.
    if (pixels) std::ranges::fill(textures, nullptr);
}

// Keeps one texture for nearest and one for the other filters. A cached one is returned even if
// the pixels are gone. If the conversion to the renderer's format fails, the pixmap's own format
// is tried, and a failed creation is not remembered, so the next call tries again.
std::shared_ptr<Texture> Pixmap::GetTexture(int filter)
{
    const bool linear = filter != TEXTUREFILTER_NEAREST;
    std::shared_ptr<Texture>& texture = textures[linear];
    if (texture || !HasPixels()) return texture;

    const TextureFormat rendered = RenderFormat(format);
    const auto converted = rendered == format ? nullptr : Convert(rendered);
    const Pixmap& source = converted ? *converted : *this;
    texture = CreateTexture(TEXTURE_2D, size.x, size.y, source.format, {}, 1, TEXTURE_DEFAULT,
                            linear ? TEXTUREFILTER_LINEAR : TEXTUREFILTER_NEAREST);
    if (!texture) return nullptr;
    texture->SetPixels(source.pixels); // not as its mipchain, which would own this pixmap in turn
    texture->SetClampMode(TEXTURECLAMP_UV);
    return texture;
}

bool Pixmap::HasPixels() const
{
    return pixels && pixels->GetSize() >= TextureMemorySize(size.x, size.y, 1, format); // scripts can shrink the buffer
}

// Null covers both an unreadable format and missing pixels, so callers need one test before they
// touch texels.
const TexelFormat* Pixmap::GetTexelFormat() const
{
    const TexelFormat* const known = FindTexelFormat(format);
    return known && known->read && HasPixels() ? known : nullptr;
}

// Counts in blocks, not texels, and checks nothing. With 4 blocks in a row of 8 bytes each, At(1,
// 2) is byte (2 * 4 + 1) * 8 = 72.
uint8_t* Pixmap::At(int x, int y) const
{
    return reinterpret_cast<uint8_t*>(pixels->Data()) + (size_t(y) * blocks.x + x) * blockbytes;
}

void Pixmap::CheckPosition(int x, int y) const
{
    if (!Contains(size, x, y, 1, 1)) RuntimeError(u"Pixel position outside of the pixmap.");
}

unsigned int Pixmap::ReadPixel(int x, int y) const
{
    CheckPosition(x, y);
    const TexelFormat* const texels = GetTexelFormat();
    if (!texels) return 0;
    // This format holds plain numbers, so the byte itself is returned instead of a packed color;
    // WritePixel stores the lowest byte in turn.
    if (format == TEXTURE_R8_UINT) return *At(x, y);
    Vec4 color;
    texels->read(At(x, y), &color, 1);
    return Pack(color);
}

void Pixmap::WritePixel(int x, int y, unsigned int color)
{
    CheckPosition(x, y);
    if (format == TEXTURE_R8_UINT && HasPixels())
    {
        *At(x, y) = static_cast<uint8_t>(color);
        Invalidate();
    }
    else
        WritePixel(x, y, Unpack(color));
}

void Pixmap::WritePixel(int x, int y, const Vec4& color)
{
    CheckPosition(x, y);
    if (const TexelFormat* const texels = GetTexelFormat())
    {
        texels->write(&color, At(x, y), 1);
        Invalidate();
    }
}

// Positions outside take the nearest edge texel.
Vec4 Pixmap::Sample(const iVec2& position) const
{
    Vec4 color;
    if (const TexelFormat* const texels = GetTexelFormat())
        texels->read(At(std::clamp(position.x, 0, size.x - 1), std::clamp(position.y, 0, size.y - 1)), &color, 1);
    return color;
}

Vec4 Pixmap::Sample(float u, float v, int filter) const
{
    const TexelFormat* const texels = GetTexelFormat();
    if (!texels) return Vec4();
    // The coordinates run from 0 to 1 across the image and are clamped, not wrapped. With a width
    // of 4, u = 0.5 is position 2, halfway between the centres of texels 1 and 2.
    const Tap column = FindTap(u * size.x, 0, size.x - 1, filter != TEXTUREFILTER_NEAREST);
    const Tap row = FindTap(v * size.y, 0, size.y - 1, filter != TEXTUREFILTER_NEAREST);
    const auto read = [&](int y)
    {
        Vec4 first, second;
        texels->read(At(column.first, y), &first, 1);
        texels->read(At(column.second, y), &second, 1);
        return Mix(first, second, column.share);
    };
    return Mix(read(row.first), read(row.second), row.share);
}

void Pixmap::Fill(unsigned int color)
{
    // With one byte per texel, the lowest byte of the color is the value itself and is stored
    // without passing through Vec4.
    if (blockbytes > 1) return Fill(Unpack(color));
    if (!HasPixels()) return;
    std::memset(pixels->Data(), color & 0xFF, pixels->GetSize());
    Invalidate();
}

void Pixmap::Fill(const Vec4& color)
{
    const TexelFormat* const texels = GetTexelFormat();
    if (!texels) return;
    const size_t rowsize = size_t(size.x) * blockbytes;
    const std::vector<Vec4> row(size.x, color);
    // Only the first row is converted; the others are byte copies of it.
    texels->write(row.data(), At(0, 0), size.x);
    for (int y = 1; y < size.y; ++y) std::memcpy(At(0, y), At(0, 0), rowsize);
    Invalidate();
}

// Copies bytes without conversion, and returns false before writing anything if the formats differ
// or a rectangle leaves its image. Blit relies on that to fall back to its slower way.
bool Pixmap::CopyRect(int x, int y, int width, int height, const std::shared_ptr<Pixmap>& destination, int dx,
                      int dy) const
{
    if (!destination || destination->format != format || !HasPixels() || !destination->HasPixels()) return false;
    if (!Contains(size, x, y, width, height) || !Contains(destination->size, dx, dy, width, height)) return false;
    // Blocks can't be split, so positions must be multiples of the block size, and a side may end
    // inside a block only at the source's edge. In an image 10 wide, x = 8 with width 2 is whole;
    // x = 4 with width 2 is not.
    const bool whole = (x | y | dx | dy) % blocksize == 0 && (width % blocksize == 0 || x + width == size.x) &&
                       (height % blocksize == 0 || y + height == size.y);
    if (!whole) return false;

    const int columns = (width + blocksize - 1) / blocksize, rows = (height + blocksize - 1) / blocksize;
    const bool upwards = dy > y; // within one pixmap, rows that are still needed must not be written over
    for (int i = 0; i < rows; ++i)
    {
        // Moving 3 rows down by one copies row 2 first, then 1, then 0. Overlap within a row is
        // left to memmove.
        const int row = upwards ? rows - 1 - i : i;
        std::memmove(destination->At(dx / blocksize, dy / blocksize + row), At(x / blocksize, y / blocksize + row),
                     size_t(columns) * blockbytes);
    }
    destination->Invalidate();
    return true;
}

// Draws a rectangle of this pixmap into one of the destination, scaling and converting as needed.
// The target is clipped to the destination, while a source rectangle that leaves this image
// repeats its edge texels. Unreadable pixmaps and empty rectangles are ignored.
void Pixmap::Blit(int x, int y, int width, int height, const std::shared_ptr<Pixmap>& destination, int dx, int dy,
                  int dwidth, int dheight, int filter) const
{
    const TexelFormat* const from = GetTexelFormat();
    const TexelFormat* const to = destination ? destination->GetTexelFormat() : nullptr;
    if (!from || !to || width < 1 || height < 1 || dwidth < 1 || dheight < 1) return;
    const bool scaled = width != dwidth || height != dheight;
    // The sum is made in 64 bits because dx + dwidth may exceed an int.
    const int left = std::max(dx, 0), right = std::min<int64_t>(int64_t(dx) + dwidth, destination->size.x);
    const int top = std::max(dy, 0), bottom = std::min<int64_t>(int64_t(dy) + dheight, destination->size.y);
    if (left >= right || top >= bottom) return;
    // What was clipped from the target is skipped in the source too: with dx = -3, left is 0 and
    // copying starts at x + 3.
    if (!scaled && CopyRect(x + left - dx, y + top - dy, right - left, bottom - top, destination, left, top)) return;

    // Rows are read while others are being written, so a pixmap drawn onto itself is read from a
    // copy.
    const std::shared_ptr<Pixmap> copy = destination.get() == this ? Extract(0, 0, size.x, size.y) : nullptr;
    const Pixmap& source = copy ? *copy : *this;
    // Without scaling each target texel falls on one source texel, so there is nothing to mix.
    const bool smooth = scaled && filter != TEXTUREFILTER_NEAREST;
    ScaledRows rows(source.At(0, 0), *from, size.x, FindTaps(x, width, dwidth, left - dx, right - dx, size.x, smooth));
    const std::vector<Tap> taps = FindTaps(y, height, dheight, top - dy, bottom - dy, size.y, smooth);
    std::vector<Vec4> colors(right - left);
    for (int row = top; row < bottom; ++row)
    {
        const Tap& tap = taps[row - top];
        // Both references may be held at once because a tap's rows are either the same or
        // adjacent, as ScaledRows requires.
        const std::vector<Vec4>& first = rows.Get(tap.first);
        const std::vector<Vec4>& second = rows.Get(tap.second);
        for (size_t i = 0; i < colors.size(); ++i) colors[i] = Mix(first[i], second[i], tap.share);
        to->write(colors.data(), destination->At(left, row), right - left);
    }
    destination->Invalidate();
}

// Channels count from 0 for red to 3 for alpha, so 0 and 3 copy red into alpha. The destination's
// row is read first to keep its other channels. Both pixmaps may be the same, as a row is read in
// full before it is written.
bool Pixmap::CopyChannel(int source, const std::shared_ptr<Pixmap>& destination, int channel) const
{
    if (source < 0 || source > 3 || channel < 0 || channel > 3) RuntimeError(u"Index out of range");
    if (!destination || destination->size != size) return false;
    const TexelFormat* const from = GetTexelFormat();
    const TexelFormat* const to = destination->GetTexelFormat();
    if (!from || !to) return false;
    std::vector<Vec4> given(size.x), changed(size.x);
    for (int y = 0; y < size.y; ++y)
    {
        from->read(At(0, y), given.data(), size.x);
        to->read(destination->At(0, y), changed.data(), size.x);
        for (int x = 0; x < size.x; ++x) changed[x][channel] = given[x][source];
        to->write(changed.data(), destination->At(0, y), size.x);
    }
    destination->Invalidate();
    return true;
}

// Null if the rectangle leaves the image or, for block formats, would split a block.
std::shared_ptr<Pixmap> Pixmap::Extract(int x, int y, int width, int height) const
{
    if (!HasPixels() || !Contains(size, x, y, width, height)) return nullptr;
    auto result = CreatePixmap(width, height, format);
    return CopyRect(x, y, width, height, result, 0, 0) ? result : nullptr;
}

std::shared_ptr<Pixmap> Pixmap::Resize(int width, int height, int filter) const
{
    // Texels within blocks can't be scaled singly, so the result is in the decoded format, not in
    // the block format.
    if (IsBlockFormat(format))
    {
        const auto plain = Convert(GetDecodedFormat(format));
        return plain ? plain->Resize(width, height, filter) : nullptr;
    }
    auto result = GetTexelFormat() ? CreatePixmap(width, height, format) : nullptr;
    if (result) Blit(0, 0, size.x, size.y, result, 0, 0, width, height, filter);
    return result;
}

std::shared_ptr<Pixmap> Pixmap::Flip() const
{
    // Reversing rows of blocks would leave the texels inside each block in their old order.
    if (IsBlockFormat(format))
    {
        const auto plain = Convert(GetDecodedFormat(format));
        return plain ? plain->Flip() : nullptr;
    }
    auto result = HasPixels() ? CreatePixmap(size, format) : nullptr;
    for (int y = 0; result && y < size.y; ++y)
        std::memcpy(result->At(0, size.y - 1 - y), At(0, y), size_t(size.x) * blockbytes);
    return result;
}

std::shared_ptr<Pixmap> Pixmap::MapColors(Vec4 (*change)(const Vec4& color)) const
{
    // Converting to the same format yields a separate pixmap, so the changes below leave this one
    // alone.
    auto result = Convert(IsBlockFormat(format) ? GetDecodedFormat(format) : format);
    const TexelFormat* const texels = result ? result->GetTexelFormat() : nullptr;
    if (!texels) return nullptr;
    std::vector<Vec4> colors(size.x);
    for (int y = 0; y < size.y; ++y)
    {
        texels->read(result->At(0, y), colors.data(), size.x);
        std::ranges::transform(colors, colors.begin(), change);
        texels->write(colors.data(), result->At(0, y), size.x);
    }
    return result;
}

std::shared_ptr<Pixmap> Pixmap::LinearTosRgb() const
{
    return MapColors(Corvane::LinearTosRgb);
}

std::shared_ptr<Pixmap> Pixmap::sRgbToLinear() const
{
    return MapColors(Corvane::sRgbToLinear);
}

/// Offers the pixels as they are, then as RGBA.
static bool EncodeWithPlugins(const Pixmap& source, const std::shared_ptr<Pixmap>& destination)
{
    auto plugins = GameEngine::Get()->GetPlugins();
    // The list is a local copy, so removing plug-ins from it does not affect the engine's. Left
    // empty, it also spares the conversion to RGBA below.
    std::erase_if(plugins, [](const auto& plugin) { return !plugin->exports.ConvertPixmap; });
    const auto offer = [&](const Pixmap& pixmap)
    {
        return std::ranges::any_of(plugins,
                                   [&](const auto& plugin) { return plugin->ConvertPixmap(pixmap, destination); });
    };
    if (offer(source)) return true;
    const auto plain = plugins.empty() || source.format == TEXTURE_RGBA ? nullptr : source.Convert(TEXTURE_RGBA);
    return plain && offer(*plain);
}

// A mismatched destination is an error, while a conversion that can't be done returns null. The
// order of the cases matters: equal plain formats need just a byte copy, block formats that
// EncodeBlocks can't make go to the plug-ins, and the rest is decoded or encoded here, in several
// steps if need be.
std::shared_ptr<Pixmap> Pixmap::Convert(TextureFormat newformat, const std::shared_ptr<Pixmap>& destination) const
{
    if (destination && (destination->size != size || destination->format != newformat))
        RuntimeError(u"Destination pixmap does not match source pixmap size or destination format.");
    const TexelFormat* const to = FindTexelFormat(newformat);
    if (!to || !HasPixels() || (destination && !destination->HasPixels())) return nullptr;

    const auto result = destination ? destination : CreatePixmap(size, newformat);
    // The destination may be this very pixmap, hence memmove.
    if (GetPlainFormat(format) == GetPlainFormat(newformat))
        std::memmove(result->At(0, 0), At(0, 0), TextureMemorySize(size.x, size.y, 1, format));
    else if (IsBlockFormat(newformat) && !CanEncodeBlocks(newformat))
        return EncodeWithPlugins(*this, result) ? result : nullptr;
    else if (IsBlockFormat(format))
    {
        // If the decoded format is the wanted one, blocks are decoded straight into the result.
        // Otherwise a temporary pixmap takes them and a second Convert does the rest.
        const TextureFormat decoded = GetDecodedFormat(format);
        const auto plain = decoded == newformat ? result : CreatePixmap(size, decoded);
        DecodeBlocks(format, At(0, 0), size, plain->At(0, 0));
        if (plain != result) return plain->Convert(newformat, result);
    }
    else if (IsBlockFormat(newformat))
    {
        // The encoder is given RGBA. If that conversion fails, `source` is still this pixmap, and
        // the check of its format below ends in null.
        const auto plain = format == TEXTURE_RGBA ? nullptr : Convert(TEXTURE_RGBA);
        const Pixmap& source = plain ? *plain : *this;
        if (source.format != TEXTURE_RGBA || !EncodeBlocks(newformat, source.At(0, 0), size, result->At(0, 0)))
            return nullptr;
    }
    else
    {
        const TexelFormat* const from = GetTexelFormat();
        if (!from || !to->write) return nullptr;
        ConvertTexels(*from, At(0, 0), *to, result->At(0, 0), size_t(size.x) * size.y);
    }
    result->Invalidate();
    return result;
}

// The first entry is this pixmap itself, not a copy. Sides halve down to 1 x 1: 8 x 2 is followed
// by 4 x 1, 2 x 1 and 1 x 1. If the texels can't be read, the chain has just that first entry.
std::vector<std::shared_ptr<Pixmap>> Pixmap::BuildMipchain()
{
    std::vector<std::shared_ptr<Pixmap>> chain = { std::static_pointer_cast<Pixmap>(Self()) };
    while (chain.back()->GetTexelFormat() && chain.back()->size != iVec2(1, 1)) chain.push_back(chain.back()->Halve());
    return chain;
}

/// Each texel is the rounded mean of 2 x 2.
std::shared_ptr<Pixmap> Pixmap::Halve() const
{
    // The caller must have found a texel format, as the loop in BuildMipchain does before each
    // call.
    const TexelFormat& texels = *GetTexelFormat();
    // Odd sides round down, so 5 texels become 2 and the last column or row is not used.
    auto result = CreatePixmap(std::max(size.x / 2, 1), std::max(size.y / 2, 1), format);
    // Along a side of 1 there is no neighbour, so the same texel is read twice and the mean stays
    // right.
    const int right = size.x > 1 ? 1 : 0, below = size.y > 1 ? 1 : 0;
    std::vector<Vec4> upper(size.x), lower(size.x);
    for (int y = 0; y < result->size.y; ++y)
    {
        const uint8_t* const top = At(0, y * 2);
        const uint8_t* const bottom = At(0, y * 2 + below);
        uint8_t* const row = result->At(0, y);
        if (texels.bytechannels)
        {
            HalveRow(top, bottom, row, result->size.x, blockbytes, right * blockbytes);
            continue;
        }
        texels.read(top, upper.data(), size.x);
        texels.read(bottom, lower.data(), size.x);
        // The results can go into `upper` itself because x never exceeds x * 2: entries still to
        // be read lie behind the one being written.
        for (int x = 0; x < result->size.x; ++x)
            upper[x] = (upper[x * 2] + upper[x * 2 + right] + lower[x * 2] + lower[x * 2 + right]) * 0.25f;
        texels.write(upper.data(), row, result->size.x);
    }
    return result;
}

// Computes blue from red and green so that the three form a normal of length 1, and makes the
// texel opaque. Formats other than RGBA are left as they are.
void Pixmap::CompleteNormalMap()
{
    if (format != TEXTURE_RGBA || !HasPixels()) return;
    uint8_t* texel = At(0, 0);
    for (const uint8_t* const end = At(0, size.y); texel < end; texel += 4)
    {
        const float x = texel[0] / 127.5f - 1, y = texel[1] / 127.5f - 1;
        // Rounded or filtered x and y can be longer than 1 together, and the root of a negative
        // number would be NaN. Red 255 and green 128 give z = 0, stored as 128. The length divided
        // by below is never 0, since z is 1 when x and y are 0.
        const float z = std::sqrt(std::max(0.0f, 1 - x * x - y * y));
        texel[2] = static_cast<uint8_t>((z / std::sqrt(x * x + y * y + z * z) * 0.5f + 0.5f) * 255 + 0.5f);
        texel[3] = 255;
    }
    Invalidate();
}

// The image is kept until Invalidate drops it. Null is returned if the pixels can't be converted
// to BGRA.
std::shared_ptr<Platform::Image> Pixmap::GetBitmap()
{
    if (bitmap) return bitmap;
    const auto converted = format == TEXTURE_BGRA ? nullptr : Convert(TEXTURE_BGRA);
    const Pixmap& picture = converted ? *converted : *this;
    if (picture.format != TEXTURE_BGRA || !picture.HasPixels()) return nullptr;
    const uint8_t* const texels = picture.At(0, 0);
    const size_t bytes = size_t(size.x) * size.y * 4;
    transparent = false;
    // Looks at each fourth byte, the alpha, and stops at the first that is not 255. The image is
    // then made as opaque only if none was found.
    for (size_t i = 3; i < bytes && !transparent; i += 4) transparent = texels[i] != 255;
    bitmap = Platform::MakeImage(size.x, size.y, texels, !transparent);
    return bitmap;
}

}
