/*
 * Runs a function on a separate thread and hands back what it returned. Function and result sit in
 * a Job that the new thread co-owns, so the Thread object may go away while the job still runs.
 * Wait and SetPriority pass through Start first, and GetResult looks at the job only after the
 * thread has ended, not while Run may be writing to it.
 */
#include "Core/Thread.h"

#include "Files/System.h"

#include <algorithm>
#include <thread>

namespace Corvane
{

Thread::Thread(std::function<std::shared_ptr<Object>()> function) : job(std::make_shared<Job>())
{
    job->function = std::move(function);
}

Thread::~Thread()
{
    // Wait would start a thread that nobody has started, so such a job is dropped without running.
    if (started) Wait();
}

void Thread::Job::Run()
{
    try
    {
        result = function();
    }
    catch (...)
    {
        PrintCaughtException();
    }
    function = nullptr; // releases its argument now, not when somebody forgets the thread
}

bool Thread::Start()
{
    if (started) return true;
    started = true; // from here on the thread may drop this object
    handle.Set(1);
    // The thread gets its own reference to the job, not to this object, and after a success no
    // member is touched here.
    if (thread.Start([job = job] { job->Run(); })) return true;
    started = false;
    handle.Set(0);
    return false;
}

int Thread::GetState() const
{
    if (!started) return NOT_STARTED;
    return thread.HasEnded() ? FINISHED : RUNNING;
}

std::shared_ptr<Object> Thread::GetResult()
{
    return GetState() == FINISHED ? job->result : nullptr;
}

void Thread::Wait(int milliseconds)
{
    // A thread that waited for itself would never return.
    if (Start() && !thread.IsCurrent()) thread.Wait(milliseconds);
}

bool Thread::SetPriority(int level)
{
    if (!Start()) return false;
    if (level == priority) return true;
    if (level < -1 || level > 1) RuntimeError(u"Invalid value.");
    if (!thread.SetPriority(level)) return false;
    priority = level;
    return true;
}

std::shared_ptr<Thread> CreateThread(Thread::EntryFunction entry, const std::shared_ptr<Object>& argument, bool start)
{
    auto thread = std::make_shared<Thread>([entry, argument] { return entry(argument); });
    if (start) thread->Start();
    return thread;
}

std::shared_ptr<Thread> CreateThread(std::function<void()> callable, bool start)
{
    auto thread = std::make_shared<Thread>(
        [callable = std::move(callable)]
        {
            callable();
            return std::shared_ptr<Object>();
        });
    if (start) thread->Start();
    return thread;
}

std::shared_ptr<Mutex> CreateMutex()
{
    return std::make_shared<Mutex>();
}

std::shared_ptr<Semaphore> CreateSemaphore()
{
    return std::make_shared<Semaphore>();
}

int MaxThreads()
{
    // The library reports 0 when it cannot tell.
    return std::max(1, static_cast<int>(std::thread::hardware_concurrency()));
}

void PrintCaughtException()
{
    std::string message = "Unknown exception";
    try
    {
        // Rethrows the exception being handled, to sort it by type; without one the program would
        // terminate.
        throw;
    }
    catch (const RuntimeException&)
    {
        return;
    }
    catch (const std::exception& error)
    {
        message = error.what();
    }
    catch (...)
    {
    }

    try
    {
        Print("Error: " + message);
    }
    catch (...) // out of a listener: nobody is left to tell
    {
    }
}

}
