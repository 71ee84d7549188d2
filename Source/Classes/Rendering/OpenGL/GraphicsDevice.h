#pragma once

#include "Core/WString.h"
#include "Rendering/GraphicsCaps.h"
#include "Rendering/OpenGL/ReleasedObjects.h"

#include <atomic>
#include <set>

namespace Corvane::Platform
{
class GLContext;
}

namespace Corvane::Render
{

/// The graphics driver: what it can do, and the contexts through which it is reached. All contexts share their objects
/// with a hidden one, which is current while no window's is.
///
///     WString problem;
///     if (!device.Start(problem)) return;
///     const ContextId context = device.CreateContext(window->GetHandle(), 800, 600, 4);
///     if (device.MakeCurrent(context)) ...
///
/// With `CORVANE_GL_DEBUG` in the environment, every call that OpenGL refuses is reported and counted.
class GraphicsDevice
{
public:
    GraphicsDevice();
    ~GraphicsDevice();

    bool Start(WString& problem);

    ContextId CreateContext(uint64_t window, int width, int height, int samples); ///< 0 when it fails; else current
    void DeleteContext(ContextId context);
    bool MakeCurrent(ContextId context); ///< false for one that is gone
    void BindVertexArray();              ///< the current context's own, which reads the engine's vertices
    uint32_t CreateFramebuffer();        ///< belongs to the current context, and ends with it
    void DeleteFramebuffers(ContextId context, const std::vector<uint32_t>& names);
    void DeletePrograms(const std::vector<uint32_t>& names);
    ContextId GetCurrent() const { return current; }
    Platform::GLContext* Find(ContextId context) const;

    const GraphicsCaps& GetCaps() const { return caps; }
    bool HasExtension(const std::string& name) const { return extensions.contains(name); }
    bool HasVersion(int major, int minor) const;

    std::atomic<int> glerrors = 0; // any thread may read it

private:
    struct Context
    {
        std::unique_ptr<Platform::GLContext> native;
        uint32_t vertexarray = 0;
        std::set<uint32_t> framebuffers{};
    };

    ContextId Adopt(std::unique_ptr<Platform::GLContext> context);
    void ReadCaps();
    void SetUpContext();
    void DrawNothing();

    std::map<ContextId, Context> contexts;
    ContextId hidden = 0, current = 0, last = 0;
    std::array<uint32_t, 2> idleprograms{}; // that draw nothing
    GraphicsCaps caps;
    std::set<std::string> extensions;
};

}
