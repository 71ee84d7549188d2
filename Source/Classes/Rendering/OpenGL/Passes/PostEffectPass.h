#pragma once

#include "Math/Vectors/iVec4.h"
#include "Rendering/OpenGL/Passes/CameraBuffers.h"

namespace Corvane::Render
{

/// Takes a camera's picture from its working buffer to its target, through the frame's effects if there are any.
///
///     PostEffectPass(camera, buffers, target, region, rows).Draw();
///
/// A subpass reads the current picture and draws the next one, or draws into textures of its effect. Whatever fails,
/// the last picture arrives.
class PostEffectPass
{
public:
    /// `region` is the camera's viewport, counted from the target's first row. The `rows` of its pictures go there.
    PostEffectPass(const RenderCamera& camera, CameraBuffers& buffers, RenderBuffer& target, const iVec4& region,
                   const iVec4& rows);

    void Draw();

private:
    using Link = PostEffectChain::Link;

    void PreparePicture();
    void DrawSubpass(const Link& link, PostEffectSubpass& subpass, bool last);
    RenderBuffer& ChooseNextPicture(bool last);
    void BindSamplers(const RenderPostEffect& effect, const PostEffectSubpass& subpass, bool multisampled);
    void SetUniforms(RenderShader& shader, const Link& link, const iVec2& size) const;

    const RenderCamera& camera;
    CameraBuffers& buffers;
    RenderBuffer& target;
    const iVec4 region, rows;
    RenderBuffer* current; // holds the picture so far
};

}
