#pragma once

#include "Core/Event.h"
#include "Rendering/Statistics.h"
#include "Rendering/VrState.h"

#include <optional>
#include <vector>

namespace Corvane
{
class Buffer;
class Framebuffer;
class Pixmap;
class World;
}

namespace Corvane::Render
{

/// A picture that a framebuffer asked for.
struct FrameCapture
{
    std::shared_ptr<Pixmap> pixels; // never empty
    std::weak_ptr<Framebuffer> framebuffer;
};

/// What the rendering thread has to tell the main thread. One that has not been fetched takes in those that follow it,
/// so it may stand for many frames, and of several worlds.
struct RenderThreadResult : Object
{
    /// About the last frame of one world.
    struct WorldReport
    {
        std::weak_ptr<World> world;
        RenderStats stats;
        std::optional<std::vector<uint16_t>> visibleskeletons; // ascending; there when the world was culled anew
    };

    void Append(RenderThreadResult&& later);
    bool IsEmpty() const;

    std::vector<WorldReport> worlds;
    std::vector<WString> errors;
    std::vector<Event> events;
    std::vector<FrameCapture> captures;
    std::vector<std::shared_ptr<Buffer>> buffers; // of bone data, for the engine's pool
    std::optional<VrState> vr;                    // while VR is active
};

}
