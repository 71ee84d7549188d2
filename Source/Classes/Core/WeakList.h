#pragma once

#include <algorithm>
#include <memory>
#include <vector>

namespace Corvane::Core
{

/// Objects in the order in which they came, none of them owned. Cheaper than `WeakSet`, for it looks nothing up: what
/// must be listed only once remembers by itself that it is.
///
///     if (!std::exchange(queued, true)) queue.Add(self);
///     for (const auto& entity : queue.Take()) entity->queued = false;
///
/// The room of objects that are gone is given back as the list grows. For one thread.
template<class T>
class WeakList
{
public:
    void Add(std::weak_ptr<T> object)
    {
        if (entries.size() >= limit) Prune();
        entries.push_back(std::move(object));
    }

    /// Objects that are gone count until they are noticed.
    bool Empty() const { return entries.empty(); }
    size_t Size() const { return entries.size(); }

    /// Those that are alive, in a list of their own: this one may change while that is walked.
    std::vector<std::shared_ptr<T>> Lock()
    {
        std::vector<std::shared_ptr<T>> alive = Collect();
        if (alive.size() < entries.size()) Prune();
        return alive;
    }

    /// The same; this list is empty afterwards.
    std::vector<std::shared_ptr<T>> Take()
    {
        std::vector<std::shared_ptr<T>> alive = Collect();
        entries.clear();
        return alive;
    }

    /// Takes the objects out one by one, also those that the function adds.
    template<class Function>
    void Drain(Function function)
    {
        while (!entries.empty())
        {
            std::vector<std::weak_ptr<T>> taken = std::move(spare);
            taken.swap(entries);
            for (const std::weak_ptr<T>& entry : taken)
                if (const auto object = entry.lock()) function(object);
            taken.clear();
            spare = std::move(taken);
        }
    }

    void Prune()
    {
        std::erase_if(entries, [](const std::weak_ptr<T>& entry) { return entry.expired(); });
        limit = std::max(FIRST_LIMIT, 2 * entries.size());
    }

private:
    static constexpr size_t FIRST_LIMIT = 16;

    std::vector<std::shared_ptr<T>> Collect() const
    {
        std::vector<std::shared_ptr<T>> alive;
        alive.reserve(entries.size());
        for (const std::weak_ptr<T>& entry : entries)
            if (auto object = entry.lock()) alive.push_back(std::move(object));
        return alive;
    }

    std::vector<std::weak_ptr<T>> entries;
    std::vector<std::weak_ptr<T>> spare; // always empty: its memory serves the next `Drain`
    size_t limit = FIRST_LIMIT;
};

}
