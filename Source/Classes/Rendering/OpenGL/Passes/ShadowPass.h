#pragma once

#include "Rendering/OpenGL/Passes/Frame.h"

namespace Corvane::Render
{

/// Draws every face of a light's shadow map. A static light draws its static casters once, into a cache, and from then
/// on only what moves, over a copy of that.
void DrawShadow(const Frame& frame, const Culling::CameraVisibilityList& view);

}
