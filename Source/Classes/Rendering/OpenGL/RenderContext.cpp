/*
 * Ties a window to an OpenGL context that the graphics device keeps, and finds it there by its
 * number. Initialize makes the context, and Release gives back both the context and the window
 * handles held since construction. SetVSync and SwapBuffers look the context up without a check,
 * so they need an open one. For captures, PromiseCaptures notes the world that each request waits
 * for, and Capture takes a picture once one of them is due.
 */
#include "Rendering/OpenGL/RenderContext.h"

#include "Files/Buffer.h"
#include "GUI/Window.h"
#include "Graphics/Pixmap.h"
#include "Platform/GLContext.h"
#include "Platform/WindowSystem.h"
#include "Rendering/Culling/CullingBuffer.h"
#include "Rendering/OpenGL/GL.h"
#include "Rendering/OpenGL/RenderingThreadManager.h"

#include <algorithm>

namespace Corvane::Render
{

namespace
{

GraphicsDevice& GetDevice()
{
    return RenderingThreadManager::Get().device;
}

}

RenderContext::RenderContext(const std::vector<std::shared_ptr<Window>>& windows)
{
    for (const auto& window : windows) Platform::HoldWindow(handles.emplace_back(window->GetHandle()));
}

void RenderContext::Initialize(int wantedsamples, int width, int height)
{
    if (handles.empty()) return; // released before anything was drawn
    culling = std::make_shared<Culling::CullingBuffer>();
    size = windowsize = iVec2(width, height);
    context = GetDevice().CreateContext(handles[0], width, height, wantedsamples);
    if (context)
        samples = GetDevice().Find(context)->GetSamples();
    else
        RenderingThreadManager::Get().AddError(u"Error: Failed to create an OpenGL context for the window");
}

void RenderContext::Resize(iVec2 newsize)
{
    size = newsize;
    if (context) GetDevice().Find(context)->SetSize({ size.x, size.y });
}

void RenderContext::FollowWindow(const iVec2& clientsize)
{
    // Compares with the last size of the window, not with `size`: after a Resize to 800 by 600, a
    // window that still reports 1024 by 768 changes nothing.
    if (std::exchange(windowsize, clientsize) != clientsize) Resize(clientsize);
}

void RenderContext::Release()
{
    // The context goes before the window handles, because it draws into that window.
    GetDevice().DeleteContext(std::exchange(context, 0));
    RenderingThreadManager::Get().ReturnWindows(std::exchange(handles, {}));
}

bool RenderContext::MakeCurrent()
{
    return GetDevice().MakeCurrent(context);
}

void* RenderContext::GetNativeContext() const
{
    return context ? GetDevice().Find(context)->GetHandle() : nullptr;
}

void RenderContext::SetVSync(bool vsync)
{
    GetDevice().Find(context)->SetSwapInterval(vsync ? 1 : 0);
}

void RenderContext::SwapBuffers()
{
    GetDevice().Find(context)->Swap();
}

void RenderContext::ShareDepth(bool value)
{
    if (!value) return depthbuffer.reset();
    if (!depthbuffer || depthbuffer->size != size)
    {
        depthbuffer = CreateRenderBuffer(size);
        depthbuffer->SetDepthAttachment(CreateImage(TEXTURE_DEPTH, size), 0, 0);
    }
    constexpr float FAR = 1;
    // Cleared on each call that shares depth, also when the buffer is reused, so nothing from the
    // last frame hides this one.
    if (depthbuffer->IsComplete()) glClearNamedFramebufferfv(depthbuffer->GetFramebuffer(), GL_DEPTH, 0, &FAR);
}

void RenderContext::PromiseCaptures(const std::shared_ptr<RenderWorld>& world)
{
    // Adds entries for new requests alone: with three pending and one promised, two are added for
    // this world and the first keeps its own.
    promised.resize(pendingcaptures, world);
}

void RenderContext::Capture()
{
    const auto isdue = [this](const std::weak_ptr<RenderWorld>& entry)
    {
        const auto world = entry.lock();
        // Needs `drawnworld` to be set as soon as anything is promised.
        return world == drawnworld->lock() || !RenderingThreadManager::Get().IsComing(*this, world);
    };
    const auto due = std::ranges::find_if(promised, isdue);
    if (due == promised.end()) return;
    // One promise is used per call, the oldest that is due.
    promised.erase(due);
    RenderBuffer::Capture();
}

std::shared_ptr<Pixmap> RenderContext::ReadPixels()
{
    const auto picture = CreatePixmap(size, TEXTURE_RGBA);
    if (!picture) return nullptr;
    glBindFramebuffer(GL_FRAMEBUFFER, 0);
    glReadPixels(0, 0, size.x, size.y, GL_RGBA, GL_UNSIGNED_BYTE, picture->pixels->Data());
    // OpenGL delivers the bottom row first.
    return picture->Flip();
}

}
