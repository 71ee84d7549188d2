#pragma once

#include "Models/Vertex.h"
#include "Rendering/GPUVertex.h"

namespace Corvane
{

/// A vertex as the shaders read it. With `skinned` its bones take the place of its colour.
Render::GPUVertex PackVertex(const Vertex& vertex, bool skinned);

}
