#pragma once

#include "Platform/Canvas.h"

#include <cstdint>
#include <optional>
#include <span>
#include <string>

namespace Corvane::Platform
{
class File;
}

/// SVG documents that nobody vouches for. Icons are drawn at once; a document that could take long, as pictures,
/// filters and patterns do, is left to the helper "CorvaneImages" and its limits.
namespace Corvane::Core
{

std::optional<Platform::SvgSize> MeasureSvg(const std::string& document);                  ///< as Platform::MeasureSvg
bool DrawSvg(const std::string& document, int width, int height, std::span<uint8_t> rgba); ///< as Platform::DrawSvg

/// In the helper: whether the request comes from these functions, which then get their answer.
bool AnswerSvg(std::span<const char> request, Platform::File& answer);

}
