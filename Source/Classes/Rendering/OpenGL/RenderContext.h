#pragma once

#include "Rendering/OpenGL/RenderBuffer.h"

#include <optional>
#include <vector>

namespace Corvane
{
class Window;
}

namespace Corvane::Render
{

class RenderWorld;

/// A window as something to draw into, with its OpenGL context.
///
///     auto context = std::make_shared<RenderContext>(windows);
///     Post(context, &RenderContext::Initialize, samples, size.x, size.y);
///     ...
///     Post(context, &RenderBuffer::Release);
///
/// Drawing into a destroyed window can crash a driver. So what the window system has of the window, and of those that
/// it lies in, is held until `Release`. The windows themselves may go before.
class RenderContext : public RenderBuffer
{
public:
    /// On the main thread, with the window and those that it lies in.
    explicit RenderContext(const std::vector<std::shared_ptr<Window>>& windows);

    void Initialize(int samples, int width, int height);
    void Resize(iVec2 newsize);
    void FollowWindow(const iVec2& clientsize); ///< resizes it when the window has changed
    void Release() override;

    bool IsOpen() const { return context != 0; } ///< from an Initialize that went well to Release
    bool MakeCurrent();
    void* GetNativeContext() const;
    void SetVSync(bool vsync); ///< before a frame is drawn: some drivers lose what has been
    void SwapBuffers();

    uint32_t GetFramebuffer() override { return 0; }
    bool IsComplete() override { return true; }
    bool IsWindow() const override { return true; }
    RenderBuffer* GetDepthBuffer() override { return depthbuffer.get(); }
    void ShareDepth(bool value); ///< for this frame: by a picture of its own, as a window's depth cannot be copied
    int GetSamples() const override { return samples; }
    void PromiseCaptures(const std::shared_ptr<RenderWorld>& world); ///< all that were asked for since the last frame
    void Capture() override; ///< a promised picture, once that world is shown, or is not to come any more
    std::shared_ptr<Pixmap> ReadPixels() override; ///< the frame that has not been shown yet

    std::optional<std::weak_ptr<RenderWorld>> drawnworld; // whose picture it holds, once there is one

private:
    std::vector<uint64_t> handles; // of the window and those that it lies in
    ContextId context = 0;
    iVec2 windowsize;
    std::shared_ptr<RenderBuffer> depthbuffer;
    std::vector<std::weak_ptr<RenderWorld>> promised; // for each capture that is pending, oldest first
    int samples = 1;
};

}
