/*
 * Turns requests into visibility lists. RequestList queues the frame number, the world and the
 * buffer as commands; Update culls that world and posts the list, which TakeList fetches.
 * Afterwards a waiting Update rests until the step has lasted long enough or Hurry is called.
 */
#include "Rendering/Culling/CullingThreadManager.h"

#include "Files/System.h"
#include "Rendering/Culling/CullingBuffer.h"
#include "Rendering/Culling/CullingWorld.h"
#include "Rendering/Culling/VisibilityList.h"

#include <algorithm>
#include <chrono>
#include <utility>

namespace Corvane::Culling
{

void CullingThreadManager::RequestList(std::shared_ptr<CullingWorld> nextworld, std::shared_ptr<CullingBuffer> buffer,
                                       const iVec2& size)
{
    // Runs ahead of what is already queued, so those commands see the number of their own request.
    AddFirstCommand([this, number = ++requests] { frame = number; });
    AddCommand(
        [this, nextworld = std::move(nextworld), buffer = std::move(buffer), size]
        {
            world = nextworld;
            drawBuffer = buffer;
            if (buffer) buffer->SetSize(size);
        });
    Submit();
}

std::shared_ptr<VisibilityList> CullingThreadManager::TakeList()
{
    return std::static_pointer_cast<VisibilityList>(GetResult());
}

void CullingThreadManager::Hurry()
{
    {
        std::lock_guard guard(restlock);
        hurried = true;
    }
    restended.notify_one();
}

void CullingThreadManager::Rest(uint64_t milliseconds)
{
    std::unique_lock guard(restlock);
    // A Hurry that came before the rest still counts, as the flag is checked before waiting.
    restended.wait_for(guard, std::chrono::milliseconds(milliseconds), [this] { return hurried; });
    hurried = false;
}

bool CullingThreadManager::Update(bool wait)
{
    if (!ThreadManager::Update(wait)) return false;
    const uint64_t start = Millisecs();

    // A request is answered once, and keeps no world alive after that.
    const auto culled = std::exchange(world, nullptr);
    const auto buffer = std::exchange(drawBuffer, nullptr);
    if (culled && buffer)
    {
        auto list = culled->Cull(buffer);
        list->stats.cullingtime = static_cast<int>(Millisecs() - start);
        PostResult(std::move(list)); // no reference stays here: the list must die on the rendering thread
    }

    const uint64_t elapsed = Millisecs() - start;
    // The cap keeps the unsigned difference from wrapping: 12 ms leave 18, 45 leave 0.
    if (wait) Rest(SHORTEST_STEP - std::min(elapsed, SHORTEST_STEP));
    return true;
}

}
