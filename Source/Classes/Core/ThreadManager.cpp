/*
 * Carries recorded commands from an owner to a worker thread, and results back. Commands gather in
 * current under batchlock; Submit moves them as one batch to queue and sets commandsignal, and the
 * worker's Loop goes through RunPass to Update, which takes the whole queue and runs it. Results
 * return through a list with its own lock. Where both are needed, batchlock is taken before
 * queuelock. Without a worker, Submit makes the pass itself on the calling thread.
 */
#include "Core/ThreadManager.h"

#include "Files/System.h"

#include <utility>

namespace Corvane::Core
{

void ThreadManager::AddCommand(Command command)
{
    if (stopped) return; // it would never run, nor let go of what it holds
    std::lock_guard guard(batchlock);
    current.push_back(std::move(command));
}

void ThreadManager::AddFirstCommand(Command command)
{
    std::lock_guard guard(batchlock);
    current.insert(current.begin(), std::move(command));
}

size_t ThreadManager::CountCommands()
{
    std::lock_guard guard(batchlock);
    return current.size();
}

void ThreadManager::Submit()
{
    std::vector<Batch> dropped; // destroyed when the lock is free again
    std::lock_guard guard(batchlock);
    {
        std::lock_guard queueguard(queuelock);
        queue.push_back(std::exchange(current, {}));
        if (workerended) return queue.swap(dropped);
    }
    if (!singlethreaded && StartWorker())
        commandsignal.Set();
    else if (!RunPass(false))
        workerended = true;
}

void ThreadManager::SubmitAlone(Command command)
{
    std::lock_guard guard(batchlock);
    if (singlethreaded || !worker) return command();
    // With a and b recorded and c given, the queue receives only c, then current holds a and b
    // again.
    Batch recorded{ std::move(command) };
    recorded.swap(current);
    Submit();
    current = std::move(recorded);
}

bool ThreadManager::StartWorker()
{
    std::lock_guard guard(batchlock);
    if (worker) return true;
    // The loop's own reference keeps the manager alive until the worker ends.
    const auto self = std::static_pointer_cast<ThreadManager>(Self());
    const auto thread = CreateThread([self] { self->Loop(); }, false);
    if (!thread->Start()) return false; // the next Submit tries again
    worker = thread;
    if (workerpriority != 0) worker->SetPriority(workerpriority);
    return true;
}

void ThreadManager::Loop()
{
    while (RunPass(true)) continue;
    // Set before the signal: a later WaitResult sees the flag, one already waiting gets the
    // signal.
    workerended = true;
    resultsignal.Set();
}

bool ThreadManager::RunPass(bool wait)
{
    try
    {
        return Update(wait);
    }
    catch (...)
    {
        PrintCaughtException();
    }
    if (resultmode == AWAITED) PostResult(nullptr); // somebody waits for this pass
    return !stopped;
}

bool ThreadManager::Update(bool wait)
{
    if (wait && !singlethreaded) commandsignal.Wait();
    std::vector<Batch> batches;
    {
        std::lock_guard guard(queuelock);
        // Several Submits may merge into one wake-up, so everything queued is taken. The lock
        // covers only the swap, which leaves the queue free while commands run.
        batches.swap(queue);
    }
    if (batches.empty() && !wait) return !stopped;

    BeginCommands();
    for (const Batch& batch : batches)
    {
        for (const Command& command : batch)
        {
            // Skips the remaining batches, and EndCommands and the empty result too.
            if (stopped) return false;
            try
            {
                command();
            }
            catch (...)
            {
                PrintCaughtException();
            }
        }
    }
    // Releases what the commands held before a result tells the owner that the pass is done.
    batches.clear();
    EndCommands();
    if (postemptyresult) PostResult(nullptr);
    return !stopped;
}

void ThreadManager::Stop()
{
    stopped = true;
    commandsignal.Set();
}

void ThreadManager::Finish()
{
    if (singlethreaded || workerended) return;
    Batch unsubmitted; // destroyed when the lock is free again
    std::shared_ptr<Thread> thread;
    {
        std::lock_guard guard(batchlock);
        unsubmitted.swap(current);
        // Queued behind all earlier batches, so those run before this one ends the loop.
        AddCommand([this] { stopped = true; });
        Submit();
        thread = worker;
    }
    // Waits without batchlock, since a command still running may need it to record another.
    if (thread) thread->Wait();
}

void ThreadManager::PostResult(std::shared_ptr<Object> result)
{
    {
        std::lock_guard guard(resultslock);
        results.push_back(std::move(result));
    }
    if (resultmode == AWAITED) resultsignal.Set();
}

void ThreadManager::RequireMode(ResultMode mode) const
{
    if (resultmode != mode) RuntimeError(u"Wrong mode");
}

bool ThreadManager::HasResults()
{
    RequireMode(POLLED);
    std::lock_guard guard(resultslock);
    return !results.empty();
}

std::shared_ptr<Object> ThreadManager::GetResult(bool newest)
{
    RequireMode(POLLED);
    std::vector<std::shared_ptr<Object>> discarded; // destroyed when the lock is free again
    std::lock_guard guard(resultslock);
    if (results.empty()) return nullptr;
    // From a, b, c the newest is c, and a and b are dropped; otherwise a is returned and b and c
    // stay.
    const std::shared_ptr<Object> result = newest ? results.back() : results.front();
    if (newest)
        discarded.swap(results);
    else
        results.erase(results.begin());
    return result;
}

std::shared_ptr<Object> ThreadManager::WaitResult()
{
    RequireMode(AWAITED);
    // In single-threaded mode the pass already ran inside Submit, so there is nothing to wait for.
    if (!singlethreaded && !workerended) resultsignal.Wait();
    std::vector<std::shared_ptr<Object>> all;
    GetResults(all);
    return all.empty() ? nullptr : all.front();
}

void ThreadManager::GetResults(std::vector<std::shared_ptr<Object>>& output)
{
    output.clear();
    std::lock_guard guard(resultslock);
    output.swap(results);
}

std::shared_ptr<ThreadManager> CreateThreadManager()
{
    auto manager = std::make_shared<ThreadManager>();
    manager->postemptyresult = true;
    return manager;
}

void CommandBuffer::AddCommand(const LuaFunction& function)
{
    AddCommand([function] { TryLuaFunction(function); });
}

int CommandBuffer::Execute(bool clear)
{
    const int count = CountCommands();
    // An exception from a command ends the loop and leaves the list uncleared.
    for (const Command& command : commands) command();
    if (clear) Clear();
    return count;
}

}
