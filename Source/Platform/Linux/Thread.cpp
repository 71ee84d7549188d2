#include "Platform/Thread.h"

#include <chrono>
#include <system_error>
#include <thread>

#include <sys/resource.h>
#include <unistd.h>

namespace Corvane::Platform
{

struct Thread::State
{
    void Run(const std::function<void()>& function);

    std::mutex mutex;
    std::condition_variable changed;
    pid_t id = 0; // the kernel's, 0 until the thread runs
    int nice = 0; // that it began with
    bool ended = false;
};

void Thread::State::Run(const std::function<void()>& function)
{
    {
        std::lock_guard guard(mutex);
        id = gettid();
        nice = getpriority(PRIO_PROCESS, id);
    }
    changed.notify_all();
    function();
    {
        std::lock_guard guard(mutex);
        ended = true;
    }
    changed.notify_all();
}

bool Thread::Start(std::function<void()> function)
{
    state = std::make_shared<State>(); // in place before the function runs, which may ask this object
    try
    {
        std::thread([state = state, function = std::move(function)] { state->Run(function); }).detach();
        return true;
    }
    catch (const std::system_error&)
    {
        state = nullptr;
        return false;
    }
}

bool Thread::Wait(int milliseconds)
{
    if (!state) return false;
    std::unique_lock lock(state->mutex);
    const auto ended = [this] { return state->ended; };
    if (milliseconds > 0) return state->changed.wait_for(lock, std::chrono::milliseconds(milliseconds), ended);
    state->changed.wait(lock, ended);
    return true;
}

bool Thread::HasEnded() const
{
    if (!state) return false;
    std::lock_guard guard(state->mutex);
    return state->ended;
}

bool Thread::IsCurrent() const
{
    if (!state) return false;
    std::lock_guard guard(state->mutex);
    return state->id == gettid();
}

bool Thread::SetPriority(int level)
{
    if (!state) return false;
    std::unique_lock lock(state->mutex); // held to the end, so that the thread cannot end meanwhile
    state->changed.wait(lock, [this] { return state->id != 0; });
    if (state->ended) return false;
    constexpr int step = 5; // a lower "nice" value means more time
    return setpriority(PRIO_PROCESS, state->id, state->nice - level * step) == 0;
}

void Signal::Set()
{
    std::lock_guard guard(mutex);
    set = true;
    changed.notify_one(); // under the lock: the waiter may destroy this object as soon as it is released
}

void Signal::Wait()
{
    std::unique_lock lock(mutex);
    changed.wait(lock, [this] { return set; });
    set = false;
}

}
