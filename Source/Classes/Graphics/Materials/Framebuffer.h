#pragma once

#include "Core/Object.h"
#include "Math/Vectors/iVec2.h"

#include <vector>

namespace Corvane
{

class Pixmap;
class Window;

namespace Render
{
class RenderBuffer;
}

/// What a world is drawn into: the client area of a window.
///
///     auto framebuffer = CreateFramebuffer(window);
///     framebuffer->Capture();
///     while (shots.empty()) { world->Render(framebuffer); shots = framebuffer->GetCaptures(); }
class Framebuffer : public Object
{
public:
    ~Framebuffer() override;

    LuaObject Debug(lua_State* L) const override;
    void ListHoldings(Holdings& holdings) const override;
    static void BindClass(lua_State* L);

    iVec2 GetSize();
    void SetSize(const iVec2& size); ///< tells the renderer of the window's new size
    std::shared_ptr<Window> GetWindow() const { return window; }

    void Capture();                                     ///< asks for one picture; it arrives some frames later
    std::vector<std::shared_ptr<Pixmap>> GetCaptures(); ///< those that have arrived since the last call

    iVec2 size;
    std::shared_ptr<Window> window;               // empty in a texture buffer
    std::shared_ptr<Render::RenderBuffer> render; // a RenderContext when there is a window
    std::vector<std::shared_ptr<Pixmap>> captures;

private:
    friend std::shared_ptr<Framebuffer> CreateFramebuffer(const std::shared_ptr<Window>& window, int samples);

    std::vector<std::shared_ptr<Window>> windows; // the one that it was made for, and those that this one lies in
};

/// Samples are 1, 2, 4, 8, 16 or 32. A resizable window is refused while the engine is multithreaded.
std::shared_ptr<Framebuffer> CreateFramebuffer(const std::shared_ptr<Window>& window, int samples = 1);

}
