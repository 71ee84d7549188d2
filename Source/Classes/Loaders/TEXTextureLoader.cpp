#include "Loaders/TEXTextureLoader.h"

#include "Files/Buffer.h"
#include "Files/Stream.h"
#include "Files/System.h"
#include "Graphics/Pixmap.h"

#include <algorithm>

namespace Corvane::Core
{

namespace
{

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

uint64_t CountBytesLeft(Stream& stream)
{
    return stream.GetSize() - stream.GetPosition();
}

template<class T>
bool Read(Stream& stream, T& record)
{
    return CountBytesLeft(stream) >= sizeof(T) && stream.Read(&record, sizeof(T)) == sizeof(T);
}

std::shared_ptr<Pixmap> ConvertNormals(const Pixmap& stored)
{
    const auto plain = stored.Convert(TEXTURE_RGBA);
    char* const texels = plain->pixels->Data();
    for (uint64_t i = 0; i < plain->pixels->GetSize(); i += 4) std::swap(texels[i], texels[i + 3]);
    return plain->Convert(TEXTURE_BC5);
}

/// The largest image of the first face. Empty when it is missing or its record does not fit the header.
std::shared_ptr<Pixmap> ReadImage(Stream& stream, const Header& header, const StoredFormat& stored)
{
    ImageRecord record;
    if (header.levels < 1 || !Read(stream, record)) return nullptr;
    if (record.width != header.width || record.height != header.height) return nullptr;
    if (record.bytes != TextureMemorySize(record.width, record.height, 1, stored.format)) return nullptr;
    if (record.bytes > CountBytesLeft(stream)) return nullptr;
    const auto pixmap = CreatePixmap(record.width, record.height, stored.format);
    if (!pixmap) return nullptr;
    stream.Read(pixmap->pixels->Data(), record.bytes);
    if (stored.format == TEXTURE_RGB) return pixmap->Convert(TEXTURE_RGBA);
    return stored.number == NORMALS_IN_BC3 ? ConvertNormals(*pixmap) : pixmap;
}

}

bool TEXTextureLoader::Load(const std::shared_ptr<Stream>& stream, const std::shared_ptr<Object>& asset, int)
{
    const auto pixmap = std::dynamic_pointer_cast<Pixmap>(asset);
    if (!pixmap || CountBytesLeft(*stream) < 8) return false;
    const uint64_t start = stream->GetPosition();
    constexpr int32_t magic = 'T' | 'E' << 8 | 'X' << 16, version = 1;
    if (stream->ReadInt() != magic || stream->ReadInt() != version) return false;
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
    const auto image = ReadImage(*stream, header, *stored);
    if (!image) return refuse("Error: TEX texture is damaged");
    pixmap->SetContent(*image);
    return true;
}

}
