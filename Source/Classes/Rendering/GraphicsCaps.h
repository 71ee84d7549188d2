#pragma once

#include "Core/Object.h"
#include "Core/String.h"
#include "Math/Vectors/iVec3.h"

namespace Corvane::Render
{

/// What the graphics driver offers. `EVENT_STARTRENDERER` carries a copy as its extra object.
struct GraphicsCaps : Object
{
    bool multiview = false;
    int maxviews = 0;
    int maxcontextsamples = 1; // of a window
    int maxsamples = 0;        // of a texture
    int maxarraytexturelayers = 0;
    bool bindlesstextures = false; // without them, textures lie in pools
    float maxanisotropy = 1;
    iVec3 version;          // of OpenGL
    uint64_t gpumemory = 0; // bytes; 0 when the driver does not tell
    String renderer, vendor, versiontext;
};

}
