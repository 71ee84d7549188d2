#pragma once

#include "Core/Thread.h"

#include <atomic>
#include <functional>
#include <mutex>
#include <vector>

namespace Corvane::Core
{

using Command = std::function<void()>;

/// A worker thread that is driven by commands.
///
/// The owner never touches what the worker works on. It records calls and submits them as one batch:
///
///     const auto manager = Core::CreateThreadManager();
///     manager->Post(body, &Body::Push, force);
///     manager->Submit();
///     ...
///     manager->Finish(); // waits until all has run
///
/// Each command holds shared pointers to what it touches. The worker keeps its manager alive, so the owner ends it with
/// `Finish`. An exception out of a command is printed as an error, and the next command runs.
///
/// Subclasses override `Update`: they call this one first, then do their own work and post one result a pass. In
/// single-threaded mode every `Submit` makes a pass at once, on the caller's thread.
class ThreadManager : public Object
{
public:
    enum ResultMode
    {
        POLLED,  // GetResult, HasResults
        AWAITED, // WaitResult
    };

    // For the owner.
    void AddCommand(Command command);
    void AddFirstCommand(Command command); ///< in front of all that were recorded since the last Submit

    /// Records `object->operation(arguments...)`. The command owns the object and copies of the arguments.
    template<class T, class Operation, class... Arguments>
    void Post(std::shared_ptr<T> object, Operation operation, Arguments&&... arguments)
    {
        AddCommand([object = std::move(object), operation, ... copies = std::forward<Arguments>(arguments)]() mutable
                   { std::invoke(operation, *object, std::move(copies)...); });
    }

    size_t CountCommands(); ///< that wait for the next `Submit`
    void Submit();
    void SubmitAlone(Command command); ///< leaves what is recorded for the next `Submit`
    void Flush() { Submit(); }
    std::shared_ptr<Object> GetResult(bool newest = false); ///< the newest one discards the others
    bool HasResults();
    std::shared_ptr<Object> WaitResult(); ///< the oldest; discards the others. Empty once the worker has ended
    void GetResults(std::vector<std::shared_ptr<Object>>& output); ///< all, in either mode
    void Stop();                                                   ///< the worker ends without running what is left
    void Finish(); ///< runs what was submitted, then ends the worker and waits for it
    void SetSingleThreaded(bool value) { singlethreaded = value; }

    // For the worker.
    virtual bool Update(bool wait); ///< one pass; false once stopped
    virtual void BeginCommands() {}
    virtual void EndCommands() {}
    void PostResult(std::shared_ptr<Object> result);

protected:
    bool StartWorker(); ///< for a worker that runs before the first Submit

    std::atomic<bool> stopped = false;
    ResultMode resultmode = POLLED;
    int workerpriority = 0; // see Thread::SetPriority
    bool postemptyresult = false;

private:
    friend std::shared_ptr<ThreadManager> CreateThreadManager();

    using Batch = std::vector<Command>;

    void Loop();
    bool RunPass(bool wait);
    void RequireMode(ResultMode mode) const;

    bool singlethreaded = false;
    std::shared_ptr<Thread> worker; // made by the first Submit
    std::atomic<bool> workerended = false;
    Platform::Signal commandsignal, resultsignal;

    std::recursive_mutex batchlock; // held during a single-threaded pass, whose commands may record new ones
    Batch current;
    std::mutex queuelock;
    std::vector<Batch> queue;
    std::mutex resultslock;
    std::vector<std::shared_ptr<Object>> results;
};

std::shared_ptr<ThreadManager> CreateThreadManager();

/// Has a mirror's own worker run one of its operations. An empty pointer is told nothing.
///
///     Post(rendernode, &RenderNode::SetHidden, true);
///
/// The mirror's class names that worker with `GetManager()`.
template<class T, class Operation, class... Arguments>
void Post(const std::shared_ptr<T>& mirror, Operation operation, Arguments&&... arguments)
{
    if (mirror) mirror->GetManager().Post(mirror, operation, std::forward<Arguments>(arguments)...);
}

/// A list of commands that is run by hand.
class CommandBuffer : public Object
{
public:
    void AddCommand(Command command) { commands.push_back(std::move(command)); }
    void AddCommand(const LuaFunction& function); ///< its errors stay silent
    int Execute(bool clear = true);               ///< how many commands ran
    void Clear() { commands.clear(); }
    int CountCommands() const { return static_cast<int>(commands.size()); }

private:
    std::vector<Command> commands;
};

}

namespace Corvane
{
using Core::Post;
}
