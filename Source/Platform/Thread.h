#pragma once

#include <condition_variable>
#include <functional>
#include <memory>
#include <mutex>

namespace Corvane::Platform
{

/// One function on a thread of the system.
///
///     Thread thread;
///     if (thread.Start(CountWords)) thread.Wait();
///
/// The function must not let an exception out. A thread that still runs when this object is destroyed goes on alone.
class Thread
{
public:
    bool Start(std::function<void()> function); ///< false when the system has no thread left; may be tried again
    bool Wait(int milliseconds = 0);            ///< true once it has ended; 0 waits without limit
    bool HasEnded() const;
    bool IsCurrent() const;      ///< whether the caller runs on it
    bool SetPriority(int level); ///< -1, 0 or 1; false when the system does not allow it

private:
    struct State;
    std::shared_ptr<State> state; // shared with the running thread
};

/// A latch that wakes one waiting thread. It stays set until somebody takes it; setting it twice wakes once.
class Signal
{
public:
    void Set();
    void Wait();

private:
    std::mutex mutex;
    std::condition_variable changed;
    bool set = false;
};

}
