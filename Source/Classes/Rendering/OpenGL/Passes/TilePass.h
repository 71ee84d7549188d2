#pragma once

#include "Math/Vectors/iVec4.h"
#include "Rendering/RenderRect.h"

#include <span>

namespace Corvane::Render
{

class RenderBuffer;

/// Draws tiles in their order, placed in pixels of the target. `region` cuts them; it counts from the first row.
void DrawTiles(std::span<const RenderRect> tiles, RenderBuffer& target, const iVec4& region);

}
