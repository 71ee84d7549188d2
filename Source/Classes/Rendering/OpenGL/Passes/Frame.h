#pragma once

#include <cstdint>
#include <span>

namespace Corvane::Culling
{
class CameraVisibilityList;
class VisibilityList;
}

namespace Corvane::Render
{

class RenderCamera;
class RenderContext;
class RenderWorld;

/// All that a window shows of one visibility list: shadow maps, then the cameras that draw into textures, then those
/// that draw into the window, each with its tiles. The list's arrays and the world's records must have been uploaded.
///
///     if (Frame{ context, world, list, number, false }.Draw(shadows)) context.SwapBuffers();
///
/// Every pass sets the state that it needs. Between passes the scissor test, blending and clip distances are off, and
/// colour and depth can be written.
struct Frame
{
    /// False when what the window shows is to stay: its cameras are not real-time and none was due, or it has none
    /// while another world takes over.
    bool Draw(std::span<const Culling::CameraVisibilityList* const> shadows) const;

    RenderContext& context; // current
    RenderWorld& world;
    const Culling::VisibilityList& list;
    uint64_t listnumber;
    bool replaced; // the window's next picture is another world's
};

/// Whether a camera or a light draws at all.
bool IsSwitchedOn(const RenderCamera& camera);

}
