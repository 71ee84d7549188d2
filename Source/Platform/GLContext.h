#pragma once

#include "Platform/Types.h"

#include <memory>
#include <string>

namespace Corvane::Platform
{

/// A core context of OpenGL 4.6, or else 4.5, with a surface to draw on.
///
///     std::string problem;
///     auto hidden = GLContext::CreateHidden(problem);
///     auto view = hidden->CreateShared(window, { 800, 600 }, 4);
///     if (view->MakeCurrent()) Draw(), view->Swap();
///
/// A window's surface covers its client area, lies below its child windows and takes no input. The program keeps the
/// window as long as the context. When another program destroys it, nobody sees what is drawn. All contexts belong to
/// one thread, which need not be that of the windows.
class GLContext
{
public:
    /// One whose surface nobody sees. Empty, with the reason in `problem`, when the system has no such OpenGL.
    static std::unique_ptr<GLContext> CreateHidden(std::string& problem);

    /// One that shares this one's objects. It has the fewest samples that are not less than asked for, else the most.
    std::unique_ptr<GLContext> CreateShared(Id window, Point size, int samples) const;

    ~GLContext();

    bool MakeCurrent();
    void SetSize(Point size);
    void SetSwapInterval(int frames); ///< of the monitor; while it is current
    void Swap();

    int GetSamples() const;
    int GetMaxSamples() const;            ///< that a window can have
    std::uint64_t GetVideoMemory() const; ///< in bytes, while it is current; 0 when the system does not tell
    void* GetHandle() const;              ///< the system's own

private:
    struct State;
    explicit GLContext(std::unique_ptr<State> state);

    const std::unique_ptr<State> state;
};

}
