#include "Core/Event.h"

#include "Core/GameEngine.h"
#include "Files/System.h"
#include "Platform/WindowSystem.h"
#include "Scripting/VirtualMachine.h"

#include <algorithm>
#include <deque>
#include <mutex>
#include <optional>
#include <unordered_map>

namespace Corvane
{

namespace
{

struct Listener
{
    int64_t number; // counts up with each registration
    std::function<bool(const Event& event)> function;
    bool mainthread;
};

using Listeners = std::vector<std::shared_ptr<const Listener>>;

/// Who listens to what. Its lock is never held while foreign code runs, and that includes destructors: what is taken
/// out under the lock is destroyed behind it.
class Registry
{
public:
    void Add(EventId id, const std::shared_ptr<Object>& source, Listener listener);
    Listeners Find(const Event& event); ///< the newest first

private:
    struct Topic
    {
        EventId id;
        const Object* source; // null: every source

        bool operator==(const Topic&) const = default;
    };

    struct TopicHash
    {
        size_t operator()(const Topic& topic) const
        {
            return std::hash<const void*>()(topic.source) ^ (static_cast<size_t>(topic.id) * 0x9E3779B97F4A7C15);
        }
    };

    struct Group
    {
        std::weak_ptr<Object> source; // tells a new object from a dead one that had the same address
        Listeners listeners;

        bool BelongsTo(const std::shared_ptr<Object>& object) const
        {
            return !source.owner_before(object) && !object.owner_before(source);
        }
    };

    std::vector<Group> TakeDeadGroups();

    std::mutex mutex;
    std::unordered_map<Topic, Group, TopicHash> groups;
    size_t sweepsize = 64; // number of groups at which those of dead sources are dropped
    int64_t registrations = 0;
};

void Registry::Add(EventId id, const std::shared_ptr<Object>& source, Listener listener)
{
    std::vector<Group> dead; // outlives the lock
    std::lock_guard guard(mutex);
    dead = TakeDeadGroups();
    Group& group = groups[{ id, source.get() }];
    if (!group.BelongsTo(source)) dead.push_back(std::exchange(group, { source, {} }));
    listener.number = ++registrations;
    group.listeners.push_back(std::make_shared<const Listener>(std::move(listener)));
}

std::vector<Registry::Group> Registry::TakeDeadGroups()
{
    std::vector<Group> dead;
    if (groups.size() < sweepsize) return dead;
    for (auto group = groups.begin(); group != groups.end();)
    {
        const bool isdead = group->first.source && group->second.source.expired();
        if (isdead) dead.push_back(std::move(group->second));
        group = isdead ? groups.erase(group) : std::next(group);
    }
    sweepsize = std::max<size_t>(64, groups.size() * 2);
    return dead;
}

Listeners Registry::Find(const Event& event)
{
    const Object* source = event.source.get();
    const Topic topics[] = {
        { event.id, source }, { EVENT_NONE, source }, { event.id, nullptr }, { EVENT_NONE, nullptr }
    };
    Listeners found;
    {
        std::lock_guard guard(mutex);
        for (auto topic = std::begin(topics); topic != std::end(topics); ++topic)
        {
            if (std::find(std::begin(topics), topic, *topic) != topic) continue;
            const auto group = groups.find(*topic);
            if (group == groups.end() || (topic->source && !group->second.BelongsTo(event.source))) continue;
            found.insert(found.end(), group->second.listeners.begin(), group->second.listeners.end());
        }
    }
    std::sort(found.begin(), found.end(), [](const auto& a, const auto& b) { return a->number > b->number; });
    return found;
}

/// A queue between threads. When it is full, the oldest item makes room. Items are destroyed outside of the lock.
template<class T, size_t LIMIT>
class Queue
{
public:
    void Add(T item)
    {
        std::optional<T> dropped;
        std::lock_guard guard(mutex);
        if (items.size() >= LIMIT)
        {
            dropped = std::move(items.front());
            items.pop_front();
        }
        items.push_back(std::move(item));
    }

    std::optional<T> Take()
    {
        std::lock_guard guard(mutex);
        if (items.empty()) return std::nullopt;
        std::optional<T> item = std::move(items.front());
        items.pop_front();
        return item;
    }

    size_t GetSize()
    {
        std::lock_guard guard(mutex);
        return items.size();
    }

    void Clear()
    {
        std::deque<T> dropped;
        std::lock_guard guard(mutex);
        items.swap(dropped);
    }

private:
    std::mutex mutex;
    std::deque<T> items;
};

/// An event from another thread for listeners of the main thread.
struct HandedOver
{
    Event event;
    Listeners listeners;
    bool queue;
};

}

struct Core::EventSystem
{
    bool Emit(const Event& event, bool queue);
    void TakeHandedOver();

    Registry registry;
    Queue<Event, 1000> queue;
    Queue<HandedOver, 100000> handedover; // full only when the main thread has long stopped looking
    bool waiting = false;                 // WaitEvent runs; for the main thread only
};

bool Core::EventSystem::Emit(const Event& event, bool queued)
{
    const bool onmainthread = GameEngine::Get()->IsMainThread();
    Listeners later;
    bool passed = true;
    for (const auto& listener : registry.Find(event))
    {
        if (listener->mainthread && !onmainthread)
            later.push_back(listener);
        else if (!listener->function(event))
        {
            passed = false;
            break;
        }
    }

    queued = queued && passed;
    if (!later.empty())
        handedover.Add({ event, std::move(later), queued });
    else if (queued)
        queue.Add(event);
    else
        return passed;
    if (!onmainthread) Platform::Wake();
    return passed;
}

void Core::EventSystem::TakeHandedOver()
{
    FlushDebuggeePrints();
    for (size_t count = handedover.GetSize(); count > 0; --count) // what comes meanwhile waits for the next time
    {
        const std::optional<HandedOver> item = handedover.Take();
        const auto passes = [&](const auto& listener) { return listener->function(item->event); };
        if (item && std::all_of(item->listeners.begin(), item->listeners.end(), passes) && item->queue)
            queue.Add(item->event);
    }
}

std::shared_ptr<Core::EventSystem> Core::CreateEventSystem()
{
    return std::make_shared<EventSystem>();
}

Event::Event(EventId id, std::shared_ptr<Object> source, int data, const iVec2& position, const iVec2& size,
             std::shared_ptr<Object> extra, const WString& text)
    : id(id), source(std::move(source)), data(data), position(position), size(size), extra(std::move(extra)), text(text)
{
}

bool Event::Emit(bool queue) const
{
    return GameEngine::Get()->events->Emit(*this, queue);
}

bool EmitEvent(EventId id, const std::shared_ptr<Object>& source, int data, int x, int y, int width, int height,
               const std::shared_ptr<Object>& extra, const WString& text, bool queue, void* pointer)
{
    Event event(id, source, data, iVec2(x, y), iVec2(width, height), extra, text);
    event.pointer = pointer;
    return event.Emit(queue);
}

void AddListener(EventId id, const std::shared_ptr<Object>& source, std::function<bool(const Event& event)> function,
                 bool mainthread)
{
    GameEngine::Get()->events->registry.Add(id, source, { 0, std::move(function), mainthread });
}

void ListenEvent(EventId id, const std::shared_ptr<Object>& source, EventFunction callback,
                 const std::shared_ptr<Object>& extra)
{
    AddListener(id, source,
                [callback, extra = std::weak_ptr(extra), hasextra = extra != nullptr](const Event& event)
                {
                    const std::shared_ptr<Object> living = extra.lock();
                    return (hasextra && !living) || callback(event, living);
                });
}

void ListenEvent(EventId id, const std::shared_ptr<Object>& source, std::function<void()> callback)
{
    AddListener(id, source,
                [callback = std::move(callback)](const Event&)
                {
                    callback();
                    return true;
                });
}

Event WaitEvent()
{
    GameEngine* engine = GameEngine::Get();
    Core::EventSystem& events = *engine->events;
    if (!engine->IsMainThread() || events.waiting) return Event();

    struct Waiting
    {
        bool& flag;
        explicit Waiting(bool& flag) : flag(flag) { flag = true; }
        ~Waiting() { flag = false; }
    };
    const Waiting waiting(events.waiting);
    while (true)
    {
        events.TakeHandedOver();
        if (std::optional<Event> event = events.queue.Take()) return *std::move(event);
        Platform::Pump(true);
    }
}

bool PeekEvent()
{
    GameEngine* engine = GameEngine::Get();
    Core::EventSystem& events = *engine->events;
    if (!engine->IsMainThread()) return false;
    events.TakeHandedOver();
    if (events.queue.GetSize() == 0) Platform::PumpAll();
    return events.queue.GetSize() > 0;
}

void FlushEvents()
{
    GameEngine* engine = GameEngine::Get();
    if (!engine->IsMainThread()) return;
    if (engine->events->waiting)
    {
        Print(u"Error: FlushEvents() cannot be called in an event callback");
        return;
    }
    ClearQueuedEvents();
    Platform::DiscardPending();
}

void ClearQueuedEvents()
{
    GameEngine::Get()->events->queue.Clear();
}

}
