#pragma once

#include <condition_variable>
#include <deque>
#include <memory>
#include <mutex>
#include <vector>

namespace Corvane
{

class Thread;

namespace Navigation
{

class TileBuild;

/// The threads that build tiles, in the order in which they come. A thread is started when the others are busy, and
/// then stays: starting one costs a good part of a small tile.
///
///     workers.Add(build);
///     workers.Wait(build);
///     Use(build.TakeResult());
///
/// A build must live until it has ended or the workers are gone.
class TileWorkers
{
public:
    ~TileWorkers(); ///< waits for the builds that run; the others never will

    static size_t GetLimit(); ///< of threads

    void Add(TileBuild& build);
    void Wait(const TileBuild& build);

private:
    void StartThread();
    void Work();
    void RunNext(std::unique_lock<std::mutex>& lock);

    std::vector<std::shared_ptr<Thread>> threads;

    std::mutex mutex; // for all below
    std::condition_variable added, ended;
    std::deque<TileBuild*> waiting;
    const TileBuild* awaited = nullptr;
    size_t unfinished = 0; // waiting or running
    bool closing = false;
};

}

}
