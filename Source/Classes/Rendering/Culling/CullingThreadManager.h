#pragma once

#include "Core/ThreadManager.h"

namespace Corvane
{
struct iVec2;
}

namespace Corvane::Culling
{

class CullingBuffer;
class CullingWorld;
class VisibilityList;

/// The worker that finds out what the cameras see. The rendering thread drives it, one request at a time:
///
///     if (auto list = manager->TakeList())
///     {
///         ...
///         manager->RequestList(world->culling, context->culling, size);
///     }
///
/// On a thread of its own a step takes at least 30 ms, unless somebody waits for the next list. In single-threaded mode
/// the list is there when the request returns.
class CullingThreadManager : public Core::ThreadManager
{
public:
    static constexpr uint64_t SHORTEST_STEP = 30; // milliseconds

    // For the rendering thread.
    /// Submits all that the mirrors have told their twins. Without a world or a buffer there is no list.
    void RequestList(std::shared_ptr<CullingWorld> world, std::shared_ptr<CullingBuffer> buffer, const iVec2& size);
    std::shared_ptr<VisibilityList> TakeList(); ///< the oldest; empty when none is waiting
    void Hurry();                               ///< the present step ends as soon as its list is made

    // For the culling thread.
    bool Update(bool wait) override;
    int64_t GetFrame() const { return frame; } ///< the number of the request whose commands are running

private:
    void Rest(uint64_t milliseconds);

    std::mutex restlock;
    std::condition_variable restended;
    bool hurried = false;

    int64_t requests = 0; // the rendering thread's

    int64_t frame = 0;
    std::shared_ptr<CullingWorld> world;
    std::shared_ptr<CullingBuffer> drawBuffer;
};

}
