#pragma once

#include <FreeImage.h>

#include <memory>

namespace Corvane
{

class Buffer;

using Bitmap = std::unique_ptr<FIBITMAP, decltype(&FreeImage_Unload)>;

inline Bitmap Own(FIBITMAP* bitmap)
{
    return { bitmap, FreeImage_Unload };
}

/// Lets FreeImage decode a file, whose bytes may change in the course of it. Empty when it is no image; a damaged one
/// can throw std::runtime_error too.
Bitmap DecodeImage(std::shared_ptr<Buffer> file, bool ignoregamma = false);

/// Whether it is a PNG file whose gamma changes its colours, unless that is ignored.
bool HasUnusualGamma(Buffer& file);

}
