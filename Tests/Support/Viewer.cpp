/*
 * Drives a world through a game's loop until something is seen. RunUntil has the loop and the time
 * limit; Capture builds on it to wait for one frame, and RenderUntil asks Capture again for each
 * look.
 */
#include "Tests/Support/Viewer.h"

#include "Core/Event.h"
#include "Files/System.h"

namespace Corvane
{

Viewer::Viewer(int width, int height, int samples)
    : window(CreateWindow(u"Stage", 0, 0, width, height)), framebuffer(CreateFramebuffer(window, samples)),
      world(CreateWorld()), camera(CreateCamera(world))
{
    camera->SetClearColor(0, 0, 0);
}

void Viewer::Frame()
{
    while (PeekEvent()) WaitEvent();
    world->Update(frequency);
    world->Render(framebuffer, false, frequency);
}

bool Viewer::RunUntil(const std::function<bool()>& condition)
{
    const uint64_t end = Millisecs() + patience;
    // The condition is tested before the first frame, so one that already holds draws nothing.
    while (!condition())
    {
        if (Millisecs() > end || HasFailed()) return false;
        Frame();
    }
    return true;
}

bool Viewer::RenderUntil(const std::function<bool(const Picture& picture)>& condition)
{
    const uint64_t end = Millisecs() + patience;
    while (Capture())
    {
        if (condition(picture)) return true;
        if (Millisecs() > end) break;
    }
    return false;
}

std::vector<Picture> Viewer::Watch(const std::function<bool(const Picture& picture)>& last)
{
    constexpr int AHEAD = 200; // more than are drawn between two rounds of the loop
    std::vector<Picture> frames;
    // Requests are stocked up in advance and each arrival is replaced by a new one, so 200 stay
    // open and no frame goes by without a request.
    for (int i = 0; i < AHEAD; ++i) framebuffer->Capture();
    RunUntil(
        [&]
        {
            for (const auto& pixmap : framebuffer->GetCaptures())
            {
                frames.emplace_back(pixmap);
                framebuffer->Capture();
            }
            return !frames.empty() && last(frames.back());
        });
    return frames;
}

const Picture& Viewer::Capture()
{
    // Old captures are thrown away first, or the wait below would end at once with an outdated
    // picture.
    framebuffer->GetCaptures(); // that somebody else had asked for
    framebuffer->Capture();
    const bool arrived = RunUntil([&] { return !framebuffer->captures.empty(); });
    return picture = arrived ? Picture(framebuffer->GetCaptures().back()) : Picture();
}

}
