/*
 * Runs tile builds on a few threads that share one queue. Add queues a build and may start a
 * thread, each thread loops in Work, and RunNext runs the oldest build with the mutex released, so
 * that others can add or wait meanwhile. Wait has room for one waiter at a time.
 */
#include "Navigation/TileWorkers.h"

#include "Core/Thread.h"
#include "Navigation/TileBuild.h"

namespace Corvane::Navigation
{

TileWorkers::~TileWorkers()
{
    {
        const std::lock_guard guard(mutex);
        closing = true;
    }
    added.notify_all();
    threads.clear();
}

size_t TileWorkers::GetLimit()
{
    static const size_t limit = MaxThreads(); // asking costs a system call
    return limit;
}

void TileWorkers::Add(TileBuild& build)
{
    std::unique_lock lock(mutex);
    waiting.push_back(&build);
    // With two threads and two builds unfinished, a third makes 3 > 2 and starts a thread if the
    // limit allows.
    if (++unfinished > threads.size() && threads.size() < GetLimit()) StartThread();
    if (threads.empty()) return RunNext(lock); // the system has none to give
    lock.unlock();
    added.notify_one();
}

void TileWorkers::Wait(const TileBuild& build)
{
    std::unique_lock lock(mutex);
    awaited = &build;
    ended.wait(lock, [&] { return build.HasEnded(); });
    awaited = nullptr;
}

void TileWorkers::StartThread()
{
    if (auto thread = CreateThread([this] { Work(); }, false); thread->Start()) threads.push_back(std::move(thread));
}

void TileWorkers::Work()
{
    std::unique_lock lock(mutex);
    for (;;)
    {
        added.wait(lock, [this] { return closing || !waiting.empty(); });
        if (closing) return;
        RunNext(lock);
    }
}

void TileWorkers::RunNext(std::unique_lock<std::mutex>& lock)
{
    TileBuild& build = *waiting.front();
    waiting.pop_front();
    lock.unlock();
    build.Run();
    lock.lock();
    unfinished--;
    // The waiter cannot look before the lock is released, so it finds ended set.
    if (&build == awaited) ended.notify_one();
    build.ended = true; // its owner may drop it from here on
}

}
