#pragma once

#include "Entities/Cameras/Camera.h"
#include "GUI/Window.h"
#include "Graphics/Materials/Framebuffer.h"
#include "Tests/Support/Picture.h"
#include "World/World.h"

namespace Corvane
{

/// A window, and in it a world through a camera that stands at the origin and looks along +z at black.
///
///     Viewer viewer;
///     auto box = CreateBox(viewer.world);
///     box->SetPosition(0, 0, 3);
///     viewer.RenderUntil([](const Picture& picture) { return picture.Center().x > 0; });
///
/// A change shows some frames later, nobody knows how many: so wait for what is to be seen.
class Viewer
{
public:
    explicit Viewer(int width = 320, int height = 240, int samples = 1);
    virtual ~Viewer() = default;

    void Frame(); ///< one round of a game's loop

    /// Runs the loop until the condition holds. False when the patience has run out first, or something has failed.
    bool RunUntil(const std::function<bool()>& condition);

    /// The same for a condition on the window's content. `picture` is the last one that was looked at.
    bool RenderUntil(const std::function<bool(const Picture& picture)>& condition);

    /// Runs the loop until a frame meets the condition, and gives every one that is drawn up to there: what shows for a
    /// moment is in none of the captures that are asked for one after the other.
    std::vector<Picture> Watch(const std::function<bool(const Picture& picture)>& last);

    /// The next frame that is drawn, which may not show the latest changes yet. Empty when none comes.
    const Picture& Capture();

    std::shared_ptr<Window> window;
    std::shared_ptr<Framebuffer> framebuffer;
    std::shared_ptr<World> world;
    std::shared_ptr<Camera> camera;
    Picture picture;
    int frequency = 60;         // of the loop
    uint64_t patience = 300000; // milliseconds; a software renderer compiles its shaders slowly

protected:
    virtual bool HasFailed() const { return false; } ///< what is waited for will not come any more
};

}
