#pragma once

#include "Core/Object.h"
#include "Core/Weight.h"
#include "Platform/Thread.h"

#include <functional>
#include <mutex>

namespace Corvane
{

/// A recursive lock.
///
///     std::lock_guard guard(*mutex);
class Mutex : public Object
{
public:
    void Lock() { handle.lock(); }
    void Unlock() { handle.unlock(); }

    void lock() { Lock(); } // for std::lock_guard
    void unlock() { Unlock(); }

private:
    std::recursive_mutex handle;
};

/// A wake-up for one waiting thread. It counts nothing: any number of signals wake it once.
class Semaphore : public Object
{
public:
    void Signal() { signal.Set(); }
    void Wait() { signal.Wait(); }

private:
    Platform::Signal signal;
};

/// Runs one function on a thread of its own and keeps what it returns.
///
///     auto thread = CreateThread(LoadList, request);
///     ...
///     if (auto list = thread->GetResult()) Show(list);
///
/// Whoever drops the last reference to a running thread waits for it, unless that is the thread itself. An exception
/// that leaves the function is printed as an error; the result stays empty.
class Thread : public Object
{
public:
    using EntryFunction = std::shared_ptr<Object> (*)(std::shared_ptr<Object> argument);

    enum State
    {
        FINISHED = 0,
        RUNNING = 1,
        NOT_STARTED = 3,
    };

    explicit Thread(std::function<std::shared_ptr<Object>()> function);
    ~Thread() override;

    bool Start();                        ///< true when it runs or has run; after a failure it may be tried again
    std::shared_ptr<Object> GetResult(); ///< empty until the thread has finished
    void Wait(int milliseconds = 0);     ///< 0: without limit. Starts the thread when nobody has
    int GetState() const;
    bool SetPriority(int level); ///< -1, 0 or 1; starts the thread too. False when the system does not allow it

private:
    struct Job // shared with the running thread, which may outlive this object
    {
        void Run();

        std::function<std::shared_ptr<Object>()> function;
        std::shared_ptr<Object> result;
    };

    std::shared_ptr<Job> job;
    Platform::Thread thread;
    Core::Weight handle{ Core::Resource::HANDLES };
    bool started = false;
    int priority = 0;
};

std::shared_ptr<Thread> CreateThread(Thread::EntryFunction entry, const std::shared_ptr<Object>& argument,
                                     bool start = true);
std::shared_ptr<Thread> CreateThread(std::function<void()> callable, bool start = true);
std::shared_ptr<Mutex> CreateMutex();
std::shared_ptr<Semaphore> CreateSemaphore();
int MaxThreads();

/// For worker threads, inside a catch block: prints the exception as an error, unless that has been done already.
void PrintCaughtException();

}
