#pragma once

#include "Rendering/OpenGL/Passes/ScenePass.h"

namespace Corvane::Render
{

class CameraBuffers;

/// One camera's picture: the scene, its post-effects, and the tiles on top.
///
///     CameraPass(frame, view, target).Draw();
///
/// A plain camera draws straight into its viewport of the target. One with effects, multisampling, refraction or
/// reflections draws into buffers of its own, which have the size of that viewport, and the result is copied over.
class CameraPass
{
public:
    CameraPass(const Frame& frame, const Culling::CameraVisibilityList& view, RenderBuffer& target);

    void Draw();

private:
    uint32_t GetFlags() const;
    uint32_t GetFeatures() const;
    void BindSurroundings();
    void Begin(RenderBuffer& canvas);
    void Clear();
    void TakeOver();
    void DrawScene();
    void DrawTransparency();
    void KeepForReflections();
    void CopyOut();

    const Frame& frame;
    const Culling::CameraVisibilityList& view;
    RenderCamera& camera;
    CameraBuffers& buffers;
    RenderBuffer& target;
    ScenePass pass;
    iVec4 region; // the viewport as OpenGL counts it, from the target's first row
    iVec4 whole;  // the same in the camera's own buffers
    iVec4 rows;   // the same as it is copied from and to the target, whose rows may run the other way
};

}
