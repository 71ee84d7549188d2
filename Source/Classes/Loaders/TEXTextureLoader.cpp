/*
 * Turns a TEX stream into a Texture with its levels and faces, or into a Pixmap that takes the
 * first image alone. Load checks magic and version, then the header, and passes the stream to
 * ReadTexture or straight to ReadImage. The stream position is shared by all of them, so images
 * have to be read in file order. ReadImage holds each record against the size and format the
 * header promises before it allocates, and converts layouts that are not kept as stored. The asset
 * is written only after the needed images have been read.
 */
#include "Loaders/TEXTextureLoader.h"

#include "Files/Buffer.h"
#include "Files/Stream.h"
#include "Files/System.h"
#include "Graphics/Materials/TextureFile.h"
#include "Graphics/Pixmap.h"

#include <algorithm>

namespace Corvane::Core
{

namespace
{

// Filled as 52 raw bytes from the stream, so the order and width of the fields are the file
// layout.
struct Header
{
    char magic[4];
    int32_t version, format, target;
    int32_t width, height, depth;
    int32_t reserved;
    int32_t clampu, clampv, clampw;
    int32_t reserved2;
    int32_t levels;
};

struct ImageRecord
{
    int32_t width, height;
    uint32_t bytes;
};

/// How the file names a format, and what its images hold.
struct StoredFormat
{
    int number;
    TextureFormat format;
};

constexpr int NORMALS_IN_BC3 = 20; // x stands in alpha, y in green

constexpr StoredFormat FORMATS[] = {
    { 1, TEXTURE_RGBA }, { 4, TEXTURE_BC1_ALPHA },        { 5, TEXTURE_BC2 }, { 6, TEXTURE_BC3 }, { 7, TEXTURE_RGB },
    { 8, TEXTURE_BC1 },  { NORMALS_IN_BC3, TEXTURE_BC3 },
};

constexpr TextureType TARGETS[] = { TEXTURE_2D, TEXTURE_2D, TEXTURE_3D, TEXTURE_CUBE }; // from 1

uint64_t CountBytesLeft(Stream& stream)
{
    return stream.GetSize() - stream.GetPosition();
}

template<class T>
bool Read(Stream& stream, T& record)
{
    return CountBytesLeft(stream) >= sizeof(T) && stream.Read(&record, sizeof(T)) == sizeof(T);
}

// BC5 keeps only red and green, so alpha and red trade places in each four-byte texel: x moves
// from byte 3 to byte 0, while y already stands in byte 1.
std::shared_ptr<Pixmap> ConvertNormals(const Pixmap& stored)
{
    const auto plain = stored.Convert(TEXTURE_RGBA);
    char* const texels = plain->pixels->Data();
    for (uint64_t i = 0; i < plain->pixels->GetSize(); i += 4) std::swap(texels[i], texels[i + 3]);
    return plain->Convert(TEXTURE_BC5);
}

/// The next image. Empty when it is missing or its record does not fit that level.
std::shared_ptr<Pixmap> ReadImage(Stream& stream, const Header& header, const StoredFormat& stored, int level)
{
    ImageRecord record;
    if (level >= header.levels || !Read(stream, record)) return nullptr;
    // Each level halves the sides, but not below 1: a 256 x 64 image at level 7 must be 2 x 1.
    if (record.width != std::max(header.width >> level, 1) || record.height != std::max(header.height >> level, 1))
        return nullptr;
    if (record.bytes != TextureMemorySize(record.width, record.height, 1, stored.format)) return nullptr;
    // Comes before the allocation, so a short file with a huge stated size costs no memory.
    if (record.bytes > CountBytesLeft(stream)) return nullptr;
    const auto pixmap = CreatePixmap(record.width, record.height, stored.format);
    if (!pixmap) return nullptr;
    stream.Read(pixmap->pixels->Data(), record.bytes);
    if (stored.format == TEXTURE_RGB) return pixmap->Convert(TEXTURE_RGBA);
    return stored.number == NORMALS_IN_BC3 ? ConvertNormals(*pixmap) : pixmap;
}

/// Blocks serve down to 4 x 4; level 0 always does.
int CountUsedLevels(const Header& header, TextureFormat format)
{
    if (!IsBlockFormat(format)) return header.levels;
    // With 64 x 16 the short side runs 16, 8, 4, so three levels are used. Smaller ones come last
    // in the file and can stay unread.
    int levels = 1;
    while (levels < header.levels && std::min(header.width, header.height) >> levels >= 4) levels++;
    return levels;
}

bool ReadTexture(Stream& stream, const Header& header, const StoredFormat& stored, Texture& texture, int flags)
{
    const TextureType type = TARGETS[header.target - 1];
    const int faces = type == TEXTURE_CUBE ? 6 : 1, levels = CountUsedLevels(header, stored.format);
    if (levels < 1 || levels > CountMipLevels(header.width, header.height, TEXTURE_RGBA)) return false;
    if (type == TEXTURE_CUBE && header.width != header.height) return false;

    Mipchain pixmaps(faces * levels);
    // The file goes level by level, the mipchain face by face: with 3 levels, level 1 of face 2
    // lands in slot 2 * 3 + 1 = 7.
    for (int level = 0; level < levels; level++)
        for (int face = 0; face < faces; face++)
            if (!(pixmaps[face * levels + level] = ReadImage(stream, header, stored, level))) return false;
    const int clampmode = (header.clampu ? TEXTURECLAMP_U : 0) | (header.clampv ? TEXTURECLAMP_V : 0) |
                          (header.clampw ? TEXTURECLAMP_W : 0);
    FillTexture(texture, type, std::move(pixmaps), faces, { clampmode, TEXTUREFILTER_LINEAR }, flags);
    return true;
}

}

bool TEXTextureLoader::Load(const std::shared_ptr<Stream>& stream, const std::shared_ptr<Object>& asset, int flags)
{
    const auto pixmap = std::dynamic_pointer_cast<Pixmap>(asset);
    const auto texture = std::dynamic_pointer_cast<Texture>(asset);
    if ((!pixmap && !texture) || CountBytesLeft(*stream) < 8) return false;
    const uint64_t start = stream->GetPosition();
    constexpr int32_t magic = 'T' | 'E' << 8 | 'X' << 16, version = 1;
    // A mismatch fails silently; once both values match, every refusal prints its reason.
    if (stream->ReadInt() != magic || stream->ReadInt() != version) return false;
    // The header holds these two values as well, so it is read from the start again.
    stream->Seek(start);

    const auto refuse = [](const char* reason)
    {
        Print(reason);
        return false;
    };
    Header header;
    if (!Read(*stream, header)) return refuse("Error: TEX texture is cut off");
    const auto stored = std::ranges::find(FORMATS, header.format, &StoredFormat::number);
    if (stored == std::end(FORMATS)) return refuse("Error: Unknown texture format");
    if (header.target < 1 || header.target > 4) return refuse("Error: Unknown texture target");
    if (std::min(header.width, header.height) < 1) return refuse("Error: TEX texture is damaged");
    // refuse returns false, so the right side reports the failure and passes it on.
    if (texture)
        return ReadTexture(*stream, header, *stored, *texture, flags) || refuse("Error: TEX texture is damaged");
    const auto image = ReadImage(*stream, header, *stored, 0);
    if (!image) return refuse("Error: TEX texture is damaged");
    pixmap->SetContent(*image);
    return true;
}

}
