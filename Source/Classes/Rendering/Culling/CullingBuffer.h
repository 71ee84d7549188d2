#pragma once

#include "Math/Vectors/iVec2.h"
#include "Rendering/Mirror.h"

namespace Corvane::Culling
{

/// The twin of a render target or a window. Its address tells which target a list was made for.
class CullingBuffer : public Twin
{
public:
    void SetSize(const iVec2& value) { size = value; }

    iVec2 size; // in pixels
};

}
