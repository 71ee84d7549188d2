/*
 * Reads DDS files into a DdsImage and writes chains of pixmaps as DDS to a stream, a path or a
 * FileTransaction. ReadDds recognises the file, and its DdsReader checks the headers and the
 * number of bytes before it fetches an image. Saving goes the other way: CheckMipchain tests the
 * chain, then come header, extension and images. In memory the chain lies layer by layer with all
 * levels of each; ListImages gives both directions the file's order.
 */
#include "Graphics/Dds.h"

#include "Files/Buffer.h"
#include "Files/FileTransaction.h"
#include "Files/Path.h"
#include "Files/Stream.h"
#include "Files/System.h"
#include "Graphics/Pixmap.h"
#include "Graphics/TexelFormat.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <numeric>
#include <optional>
#include <span>

namespace Corvane
{

namespace
{

// The first letter gets the lowest byte, as in the little-endian file. The array type takes
// exactly four letters and the closing zero.
constexpr uint32_t Code(const char (&text)[5])
{
    return text[0] | text[1] << 8 | text[2] << 16 | text[3] << 24;
}

/// What the file starts with; all numbers are little-endian.
struct Header
{
    // The defaults already suit a file to be written, and ReadDds takes the expected magic from
    // them as well.
    uint32_t magic = Code("DDS ");
    uint32_t size = 124;
    uint32_t flags = 0;
    uint32_t height = 0, width = 0;
    uint32_t bytes = 0; // of a row, or of the largest image when it has blocks
    uint32_t depth = 0;
    // Of a file, 0 counts as one level.
    uint32_t levels = 0;
    uint32_t unused[11] = {};
    uint32_t formatsize = 32;
    uint32_t formatflags = 0;
    uint32_t code = 0;
    uint32_t bits = 0;                                // of a texel
    uint32_t red = 0, green = 0, blue = 0, alpha = 0; // masks
    uint32_t capabilities = 0, kind = 0;
    uint32_t unused2[3] = {};
};

constexpr uint32_t DIMENSION_FLAT = 3, DIMENSION_VOLUME = 4;

/// Follows when the code is "DX10".
struct Extension
{
    uint32_t format = 0;
    uint32_t dimension = DIMENSION_FLAT;
    uint32_t flags = 0;
    uint32_t layers = 1; // cubes count as one
    uint32_t alphamode = 0;
};
// Both structures are read and written as raw bytes, so padding or a changed field would shift all
// that follows.
static_assert(sizeof(Header) == 128 && sizeof(Extension) == 20);

constexpr uint32_t HEADER_ALWAYS = 0x1007, HEADER_ROWSIZE = 0x8, HEADER_LEVELS = 0x20000, HEADER_IMAGESIZE = 0x80000,
                   HEADER_DEPTH = 0x800000;
constexpr uint32_t FORMAT_HASALPHA = 0x1, FORMAT_ALPHA = 0x2, FORMAT_CODE = 0x4, FORMAT_COLORS = 0x40,
                   FORMAT_GREY = 0x20000;
constexpr uint32_t CAPABILITY_ALWAYS = 0x1000, CAPABILITY_IMAGES = 0x8, CAPABILITY_LEVELS = 0x400008;
// The whole cube is the cube's bit together with those of its six faces.
constexpr uint32_t KIND_CUBE = 0x200, KIND_WHOLECUBE = 0xFE00, KIND_VOLUME = 0x200000;
constexpr uint32_t EXTENSION_CUBE = 4, EXTENSION_OPAQUE = 3;
// A side of 65536 allows 17 levels, and CheckMipchain refuses longer chains.
constexpr uint32_t LARGEST_SIDE = 65536, MOST_LAYERS = 2048;

struct KnownNumber
{
    uint32_t number;
    TextureFormat format;
};

// Entries without letters are plain numbers in the same field. DXT2 and DXT4 differ from DXT3 and
// DXT5 just in colours already multiplied by alpha, and that difference is dropped.
constexpr KnownNumber CODES[] = {
    { Code("DXT1"), TEXTURE_BC1 }, { Code("DXT2"), TEXTURE_BC2 },
    { Code("DXT3"), TEXTURE_BC2 }, { Code("DXT4"), TEXTURE_BC3 },
    { Code("DXT5"), TEXTURE_BC3 }, { Code("ATI1"), TEXTURE_BC4 },
    { Code("BC4U"), TEXTURE_BC4 }, { Code("ATI2"), TEXTURE_BC5 },
    { Code("BC5U"), TEXTURE_BC5 }, { Code("BC4S"), TEXTURE_BC4_SNORM },
    { 36, TEXTURE_RGBA16_UNORM },  { Code("BC5S"), TEXTURE_BC5_SNORM },
    { 111, TEXTURE_R16 },          { 112, TEXTURE_RG16 },
    { 113, TEXTURE_RGBA16 },       { 114, TEXTURE_R32 },
    { 115, TEXTURE_RG32 },         { 116, TEXTURE_RGBA32 },
};

// The fourth byte has no meaning here, so ReadExtension marks such an image as opaque.
constexpr uint32_t BGR_WITH_PADDING = 88;

/// Beside those of the formats themselves: sRGB forms, which read as the plain ones.
constexpr KnownNumber MORE_DXGI_NUMBERS[] = {
    { 29, TEXTURE_RGBA },
    { 72, TEXTURE_BC1 },
    { 75, TEXTURE_BC2 },
    { 78, TEXTURE_BC3 },
    { BGR_WITH_PADDING, TEXTURE_BGRA },
    { 91, TEXTURE_BGRA },
    { 99, TEXTURE_BC7 },
};

/// The bits of a texel that hold its channels.
struct Masks
{
    // The kind is one of FORMAT_GREY, FORMAT_ALPHA and FORMAT_COLORS; bits is the size of the
    // whole texel.
    uint32_t kind, bits, red, green, blue, alpha;

    bool operator==(const Masks&) const = default;
};

struct KnownMasks
{
    Masks masks;
    TextureFormat format;
};

// The entries of 32 bits all have an alpha mask. FindMaskedFormat fills in a missing one before it
// searches here, so padded texels are found too.
constexpr KnownMasks MASKS[] = {
    { { FORMAT_GREY, 8, 0xFF, 0, 0, 0 }, TEXTURE_LUMINANCE },
    { { FORMAT_GREY, 16, 0xFFFF, 0, 0, 0 }, TEXTURE_R16_UNORM },
    { { FORMAT_ALPHA, 8, 0, 0, 0, 0xFF }, TEXTURE_ALPHA },
    { { FORMAT_COLORS, 24, 0xFF, 0xFF00, 0xFF0000, 0 }, TEXTURE_RGB },
    { { FORMAT_COLORS, 24, 0xFF0000, 0xFF00, 0xFF, 0 }, TEXTURE_BGR },
    { { FORMAT_COLORS, 32, 0xFF, 0xFF00, 0xFF0000, 0xFF000000 }, TEXTURE_RGBA },
    { { FORMAT_COLORS, 32, 0xFF0000, 0xFF00, 0xFF, 0xFF000000 }, TEXTURE_BGRA },
};

/// Formats of the extension that the engine lacks.
constexpr std::pair<uint32_t, Masks> DXGI_MASKS[] = {
    { 24, { FORMAT_COLORS, 32, 0x3FF, 0xFFC00, 0x3FF00000, 0xC0000000 } },
    { 35, { FORMAT_COLORS, 32, 0xFFFF, 0xFFFF0000, 0, 0 } },
    { 85, { FORMAT_COLORS, 16, 0xF800, 0x7E0, 0x1F, 0 } },
    { 86, { FORMAT_COLORS, 16, 0x7C00, 0x3E0, 0x1F, 0x8000 } },
    { 115, { FORMAT_COLORS, 16, 0xF00, 0xF0, 0xF, 0xF000 } },
};

TextureFormat FindNumber(std::span<const KnownNumber> numbers, uint32_t number)
{
    const auto found = std::ranges::find(numbers, number, &KnownNumber::number);
    return found == numbers.end() ? TEXTURE_UNKNOWN : found->format;
}

// A format without a number has 0 in the engine's table and is skipped, so that a 0 in a file does
// not find it.
TextureFormat FindDxgiNumber(uint32_t number)
{
    for (const TexelFormat& format : GetTexelFormats())
        if (format.dxgi != 0 && static_cast<uint32_t>(format.dxgi) == number) return format.format;
    return FindNumber(MORE_DXGI_NUMBERS, number);
}

// Each side halves on its own, rounded down, and stops at 1: 5 by 2 goes on as 2 by 1 and 1 by 1.
iVec2 GetLevelSize(const iVec2& size, int level)
{
    return { std::max(size.x >> level, 1), std::max(size.y >> level, 1) };
}

/// Where in the chain the images of the file belong. A volume lies level by level, and its depth halves like its sides.
std::vector<int> ListImages(TextureType type, int layers, int levels)
{
    std::vector<int> places;
    if (type != TEXTURE_3D)
    {
        // Here the file has the order of the chain: all levels of the first layer, then those of
        // the next. A place divided by levels gives the layer, and the remainder is the level.
        places.resize(size_t(layers) * levels);
        std::iota(places.begin(), places.end(), 0);
        return places;
    }
    // Depth 4 with three levels gives 0, 3, 6, 9, then 1, 4, then 2. The other places, such as 7
    // for slice 2 of level 1, are not in the file and do not appear.
    for (int level = 0; level < levels; ++level)
        for (int slice = 0; slice < std::max(layers >> level, 1); ++slice) places.push_back(slice * levels + level);
    return places;
}

/// Makes `TEXTURE_RGBA` of texels whose channels lie anywhere in their bits.
std::shared_ptr<Buffer> Unpack(const Masks& masks, Buffer& packed)
{
    // FindMaskedFormat lets through just 8, 16, 24 and 32 bits, so this is 1 to 4. The size of
    // packed must be a multiple of it, as it is by GetFileSize.
    const size_t texelbytes = masks.bits / 8;
    const auto result = CreateUnfilledBuffer(packed.GetSize() / texelbytes * 4);
    auto texel = reinterpret_cast<uint8_t*>(result->Data());
    for (uint64_t i = 0; i < packed.GetSize(); i += texelbytes, texel += 4)
    {
        // Must start at 0, because the copy leaves the upper bytes alone when a texel has fewer
        // than four.
        uint32_t bits = 0;
        std::memcpy(&bits, packed.Data() + i, texelbytes);
        texel[0] = UnpackChannel(bits, masks.red);
        texel[1] = UnpackChannel(bits, masks.green);
        texel[2] = UnpackChannel(bits, masks.blue);
        texel[3] = masks.alpha ? UnpackChannel(bits, masks.alpha) : 255;
    }
    return result;
}

/// Whether some BC1 block has a transparent texel: the choice 3 where only three colours are used.
bool HasTransparentBlock(Buffer& blocks)
{
    for (uint64_t i = 0; i + 8 <= blocks.GetSize(); i += 8)
    {
        uint16_t first, second;
        uint32_t choices;
        std::memcpy(&first, blocks.Data() + i, 2);
        std::memcpy(&second, blocks.Data() + i + 2, 2);
        std::memcpy(&choices, blocks.Data() + i + 4, 4);
        // The AND with the shifted number leaves a bit where two neighbours are set, and the mask
        // keeps the low bit of each pair. Choice 3 in texel 1, binary 1100, gives 0100; a 2
        // followed by a 1, binary 0110, gives 0. The test of the ends is the one in DecodeColors.
        if (first <= second && (choices & choices >> 1 & 0x55555555)) return true;
    }
    return false;
}

/// Reads a file in two steps: the headers tell what it holds, then its images are fetched.
class DdsReader
{
public:
    // Keeps a reference to the image and fills it step by step, so the image must outlive the
    // reader.
    DdsReader(const std::shared_ptr<Stream>& stream, DdsImage& image) : stream(stream), image(image) {}

    /// Null when all is well, else what is wrong.
    const char* ReadHeaders();
    // Needs a ReadHeaders that returned null: the stream then stands at the first image, and
    // format, levels and masks are known.
    void ReadImages(bool baseonly);

private:
    const char* ReadExtension(const Header& header);
    const char* ReadDepth(const Header& header);
    const char* ReadFormat(const Header& header);
    void FindMaskedFormat(Masks masks);
    uint64_t GetFileSize(const iVec2& levelsize) const;
    uint64_t GetTotalSize() const;
    std::shared_ptr<Pixmap> ReadImage(const iVec2& levelsize);

    uint64_t CountBytesLeft() const { return stream->GetSize() - stream->GetPosition(); }

    std::shared_ptr<Stream> stream;
    DdsImage& image;
    std::optional<Masks> masks; // of texels in no format of the engine
    bool opaque = false;        // whatever the alpha bits say
    int storedlevels = 1;       // the last ones of a deep volume shrink in nothing but depth, and are left out
};

const char* DdsReader::ReadHeaders()
{
    Header header;
    if (CountBytesLeft() < sizeof(header)) return "the header is cut off";
    stream->Read(&header, sizeof(header));
    if (header.width < 1 || header.height < 1 || header.width > LARGEST_SIDE || header.height > LARGEST_SIDE)
        return "impossible size";
    image.size = iVec2(static_cast<int>(header.width), static_cast<int>(header.height));
    // Must precede the test of the levels, since it sets the type and, for a volume, the depth in
    // image.layers.
    if (const char* const problem = ReadFormat(header)) return problem;
    const uint32_t side = std::max(header.width, header.height), depth = image.type == TEXTURE_3D ? image.layers : 1;
    // The bit width is the number of halvings down to 1, with the start included: 256 allows nine
    // levels. In a volume the depth may be the longest side.
    if (header.levels > static_cast<uint32_t>(std::bit_width(std::max(side, depth))))
        return "more levels than the size allows";
    storedlevels = std::max(static_cast<int>(header.levels), 1);
    // A volume of 4 by 4 by 16 may store five levels, but its sides reach 1 at the third, so three
    // are kept.
    image.levels = std::min(storedlevels, static_cast<int>(std::bit_width(side)));
    // Counts all stored levels, even those left out later. Buffers are thus made only when the
    // stream has the bytes that the header promises.
    return GetTotalSize() > CountBytesLeft() ? "the pixels are cut off" : nullptr;
}

const char* DdsReader::ReadFormat(const Header& header)
{
    const bool hascode = header.formatflags & FORMAT_CODE;
    // The extension tells both format and kind, so the older fields below are not looked at.
    if (hascode && header.code == Code("DX10")) return ReadExtension(header);
    if (header.kind & KIND_VOLUME)
    {
        if (const char* const problem = ReadDepth(header)) return problem;
    }
    else if (header.kind & KIND_CUBE)
    {
        if ((header.kind & KIND_WHOLECUBE) != KIND_WHOLECUBE) return "the cube lacks faces";
        image.type = TEXTURE_CUBE;
        image.layers = 6;
    }
    if (hascode)
        image.format = FindNumber(CODES, header.code);
    else
    {
        // Other flags are dropped. If several kinds remain, FindMaskedFormat refuses them, and the
        // format stays unknown.
        const uint32_t kind = header.formatflags & (FORMAT_COLORS | FORMAT_GREY | FORMAT_ALPHA);
        const bool hasalpha = header.formatflags & (FORMAT_HASALPHA | FORMAT_ALPHA);
        // Masks that do not belong to the kind become 0. A file may have anything there, and a
        // stray value would spoil the comparison with MASKS.
        FindMaskedFormat({ kind, header.bits, kind == FORMAT_ALPHA ? 0 : header.red,
                           kind == FORMAT_COLORS ? header.green : 0, kind == FORMAT_COLORS ? header.blue : 0,
                           hasalpha ? header.alpha : 0 });
    }
    return image.format == TEXTURE_UNKNOWN ? "unknown pixel format" : nullptr;
}

// A volume keeps its depth in image.layers, where other types have their layers or faces.
const char* DdsReader::ReadDepth(const Header& header)
{
    if (header.depth < 1 || header.depth > MOST_LAYERS) return "impossible size";
    image.type = TEXTURE_3D;
    image.layers = static_cast<int>(header.depth);
    return nullptr;
}

const char* DdsReader::ReadExtension(const Header& header)
{
    Extension extension;
    if (CountBytesLeft() < sizeof(extension)) return "the header is cut off";
    stream->Read(&extension, sizeof(extension));
    image.format = FindDxgiNumber(extension.format);
    // Runs after the search by number and may set a format that the search did not find.
    for (const auto& [number, packed] : DXGI_MASKS)
        if (number == extension.format) FindMaskedFormat(packed);
    if (image.format == TEXTURE_UNKNOWN) return "unknown pixel format";
    // Replaces whatever FindMaskedFormat has put into opaque, so it has to come after the loop.
    opaque = extension.format == BGR_WITH_PADDING || extension.alphamode == EXTENSION_OPAQUE;
    // The depth of a volume is in the older header, not in the extension.
    if (extension.dimension == DIMENSION_VOLUME) return ReadDepth(header);
    if (extension.dimension != DIMENSION_FLAT && extension.dimension != 0) return "unknown kind of texture";

    const bool cube = extension.flags & EXTENSION_CUBE;
    extension.layers = std::max(extension.layers, 1u); // some writers fill in neither this nor the dimension
    // More than one cube is refused; the single cube has six images, so layers becomes 6 below.
    if (extension.layers > (cube ? 1 : MOST_LAYERS)) return "wrong number of layers";
    image.layers = cube ? 6 : static_cast<int>(extension.layers);
    image.type = cube ? TEXTURE_CUBE : image.layers > 1 ? TEXTURE_2D_ARRAY : TEXTURE_2D;
    return nullptr;
}

// Sets image.format to a format of the engine if the masks fit one. Otherwise it keeps the masks,
// and the texels are unpacked to RGBA. Masks of an unusable size or kind leave the format as it
// is.
void DdsReader::FindMaskedFormat(Masks wanted)
{
    if (std::popcount(wanted.kind) != 1 || wanted.bits % 8 != 0 || wanted.bits < 8 || wanted.bits > 32) return;
    // Some 8-bit grey masks go beyond the byte; they then count as the whole byte.
    if (wanted.kind == FORMAT_GREY && wanted.bits == 8 && wanted.red > 0xFF) wanted = { FORMAT_GREY, 8, 0xFF, 0, 0, 0 };
    Masks padded = wanted;
    // 32 bits without alpha get the bits that the colours leave free: 0xFF0000, 0xFF00 and 0xFF
    // yield 0xFF000000, which is found as TEXTURE_BGRA. Opaque then remembers that these bits are
    // not really alpha.
    if (wanted.alpha == 0 && wanted.bits == 32) padded.alpha = ~(wanted.red | wanted.green | wanted.blue);
    opaque = padded != wanted;
    const auto known = std::ranges::find(MASKS, padded, &KnownMasks::masks);
    if (known != std::end(MASKS))
    {
        image.format = known->format;
        return;
    }
    // Grey fills all three colour channels from the one mask.
    if (wanted.kind == FORMAT_GREY) wanted.green = wanted.blue = wanted.red;
    // From here on, a set masks tells GetFileSize to count packed texels and ReadImage to unpack
    // them.
    masks = wanted;
    image.format = TEXTURE_RGBA;
}

// The size in the file, which differs from that in memory when texels are unpacked: 16 bits take
// two bytes here and four afterwards.
uint64_t DdsReader::GetFileSize(const iVec2& levelsize) const
{
    return masks ? uint64_t(levelsize.x) * levelsize.y * (masks->bits / 8)
                 : TextureMemorySize(levelsize.x, levelsize.y, 1, image.format);
}

// Goes by storedlevels and not image.levels, because the levels left out still take room in the
// file.
uint64_t DdsReader::GetTotalSize() const
{
    uint64_t size = 0;
    for (const int place : ListImages(image.type, image.layers, storedlevels))
        size += GetFileSize(GetLevelSize(image.size, place % storedlevels));
    return size;
}

void DdsReader::ReadImages(bool baseonly)
{
    // Worked out before any reading moves the position.
    const uint64_t end = stream->GetPosition() + GetTotalSize();
    const int layers = baseonly ? 1 : image.layers, levels = baseonly ? 1 : image.levels;
    image.mipchain.resize(size_t(layers) * levels);
    bool transparent = false;
    // Each ReadImage goes on where the last one stopped, so the order of the file is essential.
    // Left-out levels do no harm: they occur only in volumes, where the smallest levels lie last.
    for (const int place : ListImages(image.type, layers, levels))
    {
        const auto pixmap = image.mipchain[place] = ReadImage(GetLevelSize(image.size, place % levels));
        // The header does not tell whether BC1 uses its transparent choice, so the blocks of the
        // largest level are searched, unless the file calls itself opaque.
        if (image.format == TEXTURE_BC1 && !opaque && place % levels == 0)
            transparent = transparent || HasTransparentBlock(*pixmap->pixels);
    }
    // With depth 4 and three levels, place 7 shares the pixmap of place 4. Slice 0 has all levels,
    // so going upwards there is always a slice before to take from. Shared entries are the same
    // object, and a change to one shows in the others.
    for (size_t i = levels; i < image.mipchain.size(); ++i) // slices beyond the depth of their level
        if (!image.mipchain[i]) image.mipchain[i] = image.mipchain[i - levels];
    if (transparent)
    {
        image.format = TEXTURE_BC1_ALPHA;
        // The format is known only after the last search, so the pixmaps made before are changed
        // too.
        for (const auto& pixmap : image.mipchain) pixmap->format = TEXTURE_BC1_ALPHA;
    }
    // Skips levels and layers that were not fetched, so that the stream stands behind the whole
    // texture in any case.
    stream->Seek(end);
}

std::shared_ptr<Pixmap> DdsReader::ReadImage(const iVec2& levelsize)
{
    auto data = CreateUnfilledBuffer(GetFileSize(levelsize));
    stream->Read(data->Data(), data->GetSize());
    if (masks) data = Unpack(*masks, *data);
    const bool bytes = image.format == TEXTURE_RGBA || image.format == TEXTURE_BGRA;
    // Alpha is the fourth byte in both formats. This comes after unpacking, when each texel has
    // four bytes.
    if (opaque && bytes)
        for (uint64_t i = 3; i < data->GetSize(); i += 4) data->Data()[i] = '\xFF';
    return CreatePixmap(levelsize, image.format, data);
}

Header MakeHeader(const DdsImage& image)
{
    const bool blocks = IsBlockFormat(image.format), cube = image.type == TEXTURE_CUBE;
    Header header;
    header.flags =
        HEADER_ALWAYS | (image.levels > 1 ? HEADER_LEVELS : 0) | (blocks ? HEADER_IMAGESIZE : HEADER_ROWSIZE);
    header.width = image.size.x;
    header.height = image.size.y;
    // With a height of 1 this is the size of one row; block formats give that of the whole largest
    // image.
    header.bytes = static_cast<uint32_t>(TextureMemorySize(image.size.x, blocks ? image.size.y : 1, 1, image.format));
    header.levels = image.levels;
    // Files are always written with the extension, which can name arrays and formats that the
    // older fields lack.
    header.formatflags = FORMAT_CODE;
    header.code = Code("DX10");
    header.capabilities = CAPABILITY_ALWAYS | (image.levels > 1 ? CAPABILITY_LEVELS : 0) |
                          (image.type == TEXTURE_2D ? 0 : CAPABILITY_IMAGES);
    header.kind = cube ? KIND_WHOLECUBE : 0;
    if (image.type == TEXTURE_3D)
    {
        header.flags |= HEADER_DEPTH;
        header.depth = image.layers;
        header.kind = KIND_VOLUME;
    }
    return header;
}

Extension MakeExtension(const DdsImage& image, bool opaque)
{
    Extension extension;
    // Relies on CheckMipchain, which has refused formats whose saved form has no number.
    extension.format = FindTexelFormat(image.format)->dxgi;
    extension.dimension = image.type == TEXTURE_3D ? DIMENSION_VOLUME : DIMENSION_FLAT;
    extension.flags = image.type == TEXTURE_CUBE ? EXTENSION_CUBE : 0;
    // Cubes and volumes write 1; the volume's depth stands in the header.
    extension.layers = image.type == TEXTURE_2D_ARRAY ? image.layers : 1;
    extension.alphamode = opaque ? EXTENSION_OPAQUE : 0;
    return extension;
}

/// Null when the pixmaps make a texture of this type, else what is wrong.
const char* CheckMipchain(TextureType type, const std::vector<std::shared_ptr<Pixmap>>& mipchain, int layers)
{
    if (mipchain.empty()) return "Mipchain is empty";
    const bool stack = type == TEXTURE_2D_ARRAY || type == TEXTURE_3D;
    const bool fits = stack || (type == TEXTURE_2D && layers == 1) || (type == TEXTURE_CUBE && layers == 6);
    // The test for layers < 1 comes before the remainder, which would otherwise divide by zero.
    if (!fits || layers < 1 || layers > static_cast<int>(MOST_LAYERS) || mipchain.size() % layers != 0)
        return "Mipchain does not fit the texture's type and layers";
    const int levels = static_cast<int>(mipchain.size()) / layers;
    if (levels > static_cast<int>(std::bit_width(LARGEST_SIDE))) return "Mipchain has a level of the wrong size";
    // Tests just the places that go into the file. In a volume, slices beyond the depth of their
    // level may therefore be empty. Place 0 comes first, so the later comparisons with mipchain[0]
    // find a pixmap there.
    for (const int place : ListImages(type, layers, levels))
    {
        const Pixmap* const pixmap = mipchain[place].get();
        if (!pixmap || !pixmap->pixels) return "Mipchain has an empty entry";
        if (pixmap->format != mipchain[0]->format) return "Mipchain has different pixel formats";
        const int level = place % levels;
        const iVec2 previous = GetLevelSize(mipchain[0]->size, std::max(level - 1, 0));
        // After 1 by 1 no further level may come, even where a volume's depth could still be
        // halved. Reading draws the same limit.
        if (pixmap->size != GetLevelSize(mipchain[0]->size, level) || (level > 0 && previous == iVec2(1, 1)))
            return "Mipchain has a level of the wrong size";
        if (pixmap->pixels->GetSize() != TextureMemorySize(pixmap->size.x, pixmap->size.y, 1, pixmap->format))
            return "Mipchain has a pixmap with the wrong number of bytes";
    }
    const TexelFormat* const format = FindTexelFormat(mipchain[0]->format);
    // What counts is the format in which the pixmap is saved, which may differ from its own.
    return FindTexelFormat(format->saved)->dxgi == 0 ? "Pixel format cannot be saved" : nullptr;
}

/// Calls the function between the lines that tell of it and of its failure.
bool ReportTextureSave(const WString& path, int flags, const std::function<bool()>& save)
{
    // Quiet drops these two lines, but not the reason that SaveTexture prints itself.
    const bool quiet = flags & SAVE_QUIET;
    if (!quiet) PrintAssetLine("Saving texture", path, CurrentDir());
    const bool saved = save();
    if (!saved && !quiet) PrintAssetLine("Error: Failed to save texture", path, CurrentDir());
    return saved;
}

}

// A stream that does not start with the magic number gives false without a message and stands at
// its start again, so another format can be tried. Errors in the headers are printed. The image is
// reset in any case.
bool ReadDds(const std::shared_ptr<Stream>& stream, DdsImage& image, bool baseonly)
{
    image = DdsImage();
    const uint64_t start = stream->GetPosition();
    if (stream->GetSize() - start < 4) return false;
    const bool known = static_cast<uint32_t>(stream->ReadInt()) == Header().magic;
    // The header is read as a whole, including the magic number, so the reader must begin before
    // it.
    stream->Seek(start);
    if (!known) return false;

    DdsReader reader(stream, image);
    if (const char* const problem = reader.ReadHeaders())
    {
        Print("Error: Cannot read DDS texture: " + std::string(problem));
        return false;
    }
    reader.ReadImages(baseonly);
    return true;
}

bool SaveTexture(const std::shared_ptr<Stream>& stream, TextureType type,
                 const std::vector<std::shared_ptr<Pixmap>>& mipchain, int layers, int)
{
    if (const char* const problem = CheckMipchain(type, mipchain, layers))
    {
        Print("Error: " + std::string(problem));
        return false;
    }
    DdsImage image;
    image.type = type;
    image.size = mipchain[0]->size;
    image.layers = layers;
    image.levels = static_cast<int>(mipchain.size()) / layers;
    image.format = FindTexelFormat(mipchain[0]->format)->saved;
    const Header header = MakeHeader(image);
    // TEXTURE_BC1 is marked as opaque, so reading the file back does not search its blocks and
    // keeps the format.
    const Extension extension = MakeExtension(image, image.format == TEXTURE_BC1);
    stream->Write(&header, sizeof(header));
    stream->Write(&extension, sizeof(extension));
    for (const int place : ListImages(type, layers, image.levels))
    {
        const auto& pixmap = mipchain[place];
        // Converts one image at a time, and only if its format cannot be saved as it is; the
        // caller's pixmaps stay unchanged.
        const auto saved = pixmap->format == image.format ? pixmap : pixmap->Convert(image.format);
        const uint64_t bytes = saved->pixels->GetSize();
        if (stream->Write(saved->pixels, 0, bytes) != bytes) return false;
    }
    return true;
}

bool AddDdsFile(FileTransaction& files, const WString& path, TextureType type,
                const std::vector<std::shared_ptr<Pixmap>>& mipchain, int layers, int flags)
{
    const auto stream = CreateBufferStream();
    // The texture is written to memory first and added only when complete, so a failure puts no
    // partial file into the transaction.
    const auto add = [&] { return SaveTexture(stream, type, mipchain, layers) && files.Add(path, *stream->data); };
    return ReportTextureSave(path, flags, add);
}

bool SaveTexture(const WString& path, TextureType type, const std::vector<std::shared_ptr<Pixmap>>& mipchain,
                 int layers, int flags)
{
    const auto stream = CreateBufferStream();
    // Here too the path is touched only after the whole texture stands in memory.
    const auto save = [&] { return SaveTexture(stream, type, mipchain, layers) && stream->data->Save(path); };
    return ReportTextureSave(path, flags, save);
}

}
