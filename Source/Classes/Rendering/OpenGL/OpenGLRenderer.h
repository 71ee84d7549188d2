#pragma once

#include "Core/Object.h"
#include "Math/Geometry/Plane.h"
#include "Math/Mat4.h"
#include "Math/Vectors/iVec4.h"

#include <array>

namespace Corvane::Render
{

/// Tells a render world's hooks what is being drawn. They run on the rendering thread and may draw with OpenGL.
struct OpenGLRenderer : Object
{
    static constexpr HookID PASS_HOOK{ 3 };  // at the start of a pass, and before its first blended batch
    static constexpr HookID FRAME_HOOK{ 4 }; // before anything of a frame is drawn
    static constexpr int DRAWN_CALLBACK = 1; // the world's callbacks of this id follow each picture's last pass

    enum PassKind : int
    {
        NO_PASS,
        DEPTH_PASS,
        COLOR_PASS, // after a depth pass
        ONLY_PASS,  // colour and depth at once
        SHADOW_PASS,
    };

    void* context = nullptr; // the window system's
    uint32_t framebuffer = 0;
    iVec4 viewport;
    int nodeid = 0; // of the camera
    Mat4 cameramatrix;
    std::array<Plane, 6> frustumplanes;
    std::array<Mat4, 6> projectionview;
    PassKind passkind = NO_PASS;
};

}
