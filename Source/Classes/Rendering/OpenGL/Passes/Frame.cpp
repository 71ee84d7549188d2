/*
 * Draws a window's frame: hooks, shadow maps, each due camera in order, and finally the captures
 * of what was drawn. Frame::Draw sorts the cameras once, and its helpers settle from that list
 * whether the window must be cleared and its depth shared. They ask IsDue, whose answer changes
 * once the loop sets skipRender, so they have to run before it.
 */
#include "Rendering/OpenGL/Passes/Frame.h"

#include "Rendering/Culling/VisibilityList.h"
#include "Rendering/OpenGL/GL.h"
#include "Rendering/OpenGL/Nodes/RenderCamera.h"
#include "Rendering/OpenGL/Nodes/RenderWorld.h"
#include "Rendering/OpenGL/OpenGLRenderer.h"
#include "Rendering/OpenGL/Passes/CameraPass.h"
#include "Rendering/OpenGL/Passes/ShadowPass.h"
#include "Rendering/OpenGL/RenderContext.h"
#include "Rendering/OpenGL/RenderingThreadManager.h"
#include "Rendering/VR/VRSystem.h"

#include <algorithm>

namespace Corvane::Render
{

namespace
{

using View = Culling::CameraVisibilityList;

/// In the order in which they draw: those with a texture first, for the others may show it.
std::vector<const View*> SortCameras(const Culling::VisibilityList& list)
{
    const bool mirrored = RenderingThreadManager::Get().vr->Mirrors(list.renderWorld.lock());
    std::vector<const View*> views;
    for (const auto& view : list.cameras)
    {
        const RenderCamera& camera = *view->camera;
        // While the window is mirrored, cameras without a render target are left out.
        const bool barred = camera.renderTarget ? camera.renderTarget->IsWindow() : mirrored;
        if (!camera.IsLight() && IsSwitchedOn(camera) && !barred) views.push_back(view.get());
    }
    // False sorts before true, which puts cameras with a render target first. The sort is not
    // stable, so the serial settles equal orders the same way in each frame.
    std::ranges::sort(views, {},
                      [](const View* view)
                      { return std::tuple(!view->camera->renderTarget, view->camera->order, view->camera->serial); });
    return views;
}

bool IsDue(const RenderCamera& camera, uint64_t listnumber)
{
    // A camera that is not real-time also needs a newer list: with lastStaleList at 7, list 7 is
    // refused and list 8 accepted.
    return camera.realtime || (!camera.skipRender && listnumber > camera.lastStaleList);
}

void CallFrameHooks(const Frame& frame)
{
    RenderingThreadManager& manager = RenderingThreadManager::Get();
    OpenGLRenderer& info = *manager.frameinfo;
    info.context = frame.context.GetNativeContext();
    info.framebuffer = info.nodeid = 0;
    info.passkind = OpenGLRenderer::NO_PASS;
    glBindFramebuffer(GL_FRAMEBUFFER, 0);
    frame.world.CallHooks(OpenGLRenderer::FRAME_HOOK, manager.frameinfo);
    manager.BindSharedBuffers();
}

/// What a swap leaves behind is anything, so where no camera draws the window is made black.
void ClearUncoveredWindow(const Frame& frame, std::span<const View* const> views)
{
    for (const View* view : views)
    {
        const RenderCamera& camera = *view->camera;
        // A camera that fills the window makes the clear needless, and one that is not due would
        // not redraw what the clear removes.
        if (!camera.renderTarget && (!camera.viewportSet || !IsDue(camera, frame.listnumber))) return;
    }
    constexpr float BLACK[] = { 0, 0, 0, 1 }, FAR = 1;
    glClearNamedFramebufferfv(0, GL_COLOR, 0, BLACK);
    glClearNamedFramebufferfv(0, GL_DEPTH, 0, &FAR);
}

/// Whether a camera goes on with the depth that others leave in the window, and not all draw straight into that.
bool SharesDepth(const Frame& frame, std::span<const View* const> views)
{
    bool goeson = false, copies = false;
    for (const View* view : views)
    {
        const RenderCamera& camera = *view->camera;
        if (camera.renderTarget || !IsDue(camera, frame.listnumber)) continue;
        // The two conditions may be met by different cameras.
        goeson |= !(camera.clearMode & CLEAR_DEPTH);
        copies |= camera.NeedsBuffers();
    }
    return goeson && copies;
}

}

bool IsSwitchedOn(const RenderCamera& camera)
{
    return camera.projectionMode != PROJECTION_NONE && !camera.IsHidden();
}

bool Frame::Draw(std::span<const View* const> shadows) const
{
    CallFrameHooks(*this);
    for (const View* view : shadows) DrawShadow(*this, *view);

    const std::vector<const View*> views = SortCameras(list);
    // Cameras with a render target sort first, so if the last one has one, none draws into the
    // window.
    const bool blank = views.empty() || views.back()->camera->renderTarget, keep = blank && replaced;
    if (!keep) ClearUncoveredWindow(*this, views);
    context.ShareDepth(SharesDepth(*this, views));
    std::vector<RenderBuffer*> targets;
    for (const View* view : views)
    {
        RenderCamera& camera = *view->camera;
        RenderBuffer& target = camera.renderTarget ? *camera.renderTarget : context;
        if (!IsDue(camera, listnumber)) continue;
        // Set before the pass, so that a reset of it during drawing is not overwritten.
        if (!camera.realtime) camera.skipRender = true;
        CameraPass(*this, *view, target).Draw();
        target.ResolveTextures();
        if (camera.vrEye == -1) RenderingThreadManager::Get().vr->ShowEye(target, context);
        // Several cameras may share a target, which is captured just once, after all of them have
        // drawn.
        if (std::ranges::find(targets, &target) == targets.end()) targets.push_back(&target);
    }
    glUseProgram(0);

    const bool windowdrawn = std::erase(targets, &context) > 0;
    for (RenderBuffer* target : targets) target->Capture();
    if (!keep) context.Capture();
    glBindFramebuffer(GL_FRAMEBUFFER, 0);
    // A window without cameras that was made black counts as a new picture too.
    return windowdrawn || (blank && !keep);
}

}
