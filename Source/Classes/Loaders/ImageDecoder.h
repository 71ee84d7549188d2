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

/// Lets FreeImage decode a file, which may change in the course of it. Empty when it is no image or damaged; throws
/// std::runtime_error when it ends too early for FreeImage to notice.
Bitmap DecodeImage(Buffer& file);

}
