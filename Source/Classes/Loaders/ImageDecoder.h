#pragma once

#include "Graphics/TextureFormat.h"

#include <FreeImage.h>

#include <cstdint>
#include <memory>
#include <span>
#include <string_view>

/// What the engine shares with its helper "CorvaneImages": no other part of the engine is needed here.
namespace Corvane
{

namespace Platform
{
class Helper;
}

/// "CorvaneImages", which decodes and draws what the engine does not trust.
Platform::Helper& GetImageHelper();

using Bitmap = std::unique_ptr<FIBITMAP, decltype(&FreeImage_Unload)>;

inline Bitmap Own(FIBITMAP* bitmap)
{
    return { bitmap, FreeImage_Unload };
}

/// PNG or JPEG, which are decoded in this process; FIF_UNKNOWN for whatever the helper decodes.
FREE_IMAGE_FORMAT FindTrustedFormat(std::string_view file);

/// Lets FreeImage decode a file, whose bytes may change in the course of it. Empty when it is no image; a damaged one
/// can throw std::runtime_error too.
Bitmap DecodeImage(std::span<char> file, bool ignoregamma = false);

/// Brings the bitmap into a form that has a pixel format; the bitmap becomes empty when it has none.
TextureFormat ChooseFormat(Bitmap& bitmap);

/// What the helper answers, followed by the pixels from the top.
struct ImageHead
{
    int32_t width, height;
    TextureFormat format;
};

/// Whether it is a PNG file whose gamma changes its colours, unless that is ignored.
bool HasUnusualGamma(std::string_view file);

}
