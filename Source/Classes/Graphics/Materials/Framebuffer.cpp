/*
 * Ties a window to a render context and passes requests on to it as posted commands.
 * CreateFramebuffer links the two and posts the set-up; Capture asks for a picture, which
 * GetCaptures hands over once it has arrived in the list. The destructor has the render side
 * released.
 */
#include "Graphics/Materials/Framebuffer.h"

#include "Core/GameEngine.h"
#include "Files/System.h"
#include "GUI/Window.h"
#include "Rendering/OpenGL/RenderContext.h"

#include <bit>

namespace Corvane
{

using Render::RenderBuffer;
using Render::RenderContext;

std::shared_ptr<Framebuffer> CreateFramebuffer(const std::shared_ptr<Window>& window, int samples)
{
    // Negative counts become 0, which has no bit set and is refused like 6, which has two.
    if (!window || samples > 32 || !std::has_single_bit(static_cast<unsigned>(std::max(samples, 0)))) return nullptr;
    if (window->style & WINDOW_RESIZABLE && GameEngine::Get()->multithreaded)
    {
        Print("Error: Cannot create a framebuffer on a resizable window when multithreading is enabled.");
        return nullptr;
    }

    auto framebuffer = std::make_shared<Framebuffer>();
    // The window comes first, then its parents up to the outermost one. The list keeps them alive
    // as long as the framebuffer.
    for (auto link = window; link; link = link->GetParent()) framebuffer->windows.push_back(link);
    const auto context = std::make_shared<RenderContext>(framebuffer->windows);
    context->owner = window->framebuffer = framebuffer;
    framebuffer->render = context;
    framebuffer->window = window;
    window->HoldInterface(); // whose widgets it covers
    framebuffer->size = window->ClientSize();
    Post(context, &RenderContext::Initialize, samples, framebuffer->size.x, framebuffer->size.y);
    return framebuffer;
}

/// What the renderer has of a window goes even if nothing is ever rendered again.
Framebuffer::~Framebuffer()
{
    // The lambda holds the context by itself, since this object may be gone when it runs.
    if (render && render->IsWindow())
        render->GetManager().SubmitAlone([context = render] { context->Release(); });
    else
        Post(render, &RenderBuffer::Release);
}

iVec2 Framebuffer::GetSize()
{
    if (window) size = window->ClientSize();
    return size;
}

void Framebuffer::SetSize(const iVec2& size)
{
    // The size field stays as it is here; GetSize takes it from the window.
    Post(std::dynamic_pointer_cast<RenderContext>(render), &RenderContext::Resize, size);
}

void Framebuffer::Capture()
{
    Post(render, &RenderBuffer::AddCapture);
}

std::vector<std::shared_ptr<Pixmap>> Framebuffer::GetCaptures()
{
    return std::exchange(captures, {});
}

}
