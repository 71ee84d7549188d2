#pragma once

#include "Core/WString.h"
#include "Graphics/TextureFormat.h"
#include "Math/Vectors/iVec2.h"

#include <memory>
#include <vector>

namespace Corvane
{

class FileTransaction;
class Pixmap;
class Stream;

/// What a DDS file holds.
struct DdsImage
{
    TextureType type = TEXTURE_2D;
    iVec2 size;
    int layers = 1, levels = 1; // the layers of a volume are its slices
    TextureFormat format = TEXTURE_UNKNOWN;
    std::vector<std::shared_ptr<Pixmap>> mipchain; // layer by layer, each with its levels from the largest on
};

/// Reads from the stream's position up to the end of the image; other data may follow. Silently false when it is no
/// DDS file, with an error line when it is a damaged or unknown one. With `baseonly` the chain holds only the first
/// layer's largest level.
bool ReadDds(const std::shared_ptr<Stream>& stream, DdsImage& image, bool baseonly = false);

/// `SaveTexture`, with its lines, for a file that is part of a larger save.
bool AddDdsFile(FileTransaction& files, const WString& path, TextureType type,
                const std::vector<std::shared_ptr<Pixmap>>& mipchain, int layers, int flags = 0);

}
