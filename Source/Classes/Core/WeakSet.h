#pragma once

#include <algorithm>
#include <memory>
#include <unordered_map>
#include <vector>

namespace Corvane::Core
{

/// Objects in the order in which they came, each once, none of them owned.
///
///     pending.Insert(mesh);
///     for (const auto& mesh : pending.Take()) mesh->Submit();
///
/// `Take` and `Lock` hand out a list of their own, so the set may change while that is walked. The room of objects that
/// are gone is given back as the set grows. For one thread.
template<class T>
class WeakSet
{
public:
    /// False when it was there already.
    bool Insert(const std::shared_ptr<T>& object)
    {
        if (!object || Contains(object.get())) return false;
        if (entries.size() >= limit) Prune();
        places[object.get()] = entries.size();
        entries.push_back({ object, object.get() });
        return true;
    }

    /// Also from the object's destructor.
    void Erase(const T* object)
    {
        const auto place = places.find(object);
        if (place == places.end()) return;
        entries[place->second] = {};
        places.erase(place);
    }

    bool Contains(const T* object) const
    {
        const auto place = places.find(object);
        return place != places.end() && !entries[place->second].object.expired();
    }

    /// Objects that are gone count until they are noticed.
    bool Empty() const { return places.empty(); }
    size_t Size() const { return places.size(); }

    /// Those that are alive.
    std::vector<std::shared_ptr<T>> Lock()
    {
        std::vector<std::shared_ptr<T>> alive = Collect();
        if (alive.size() < entries.size()) Prune();
        return alive;
    }

    /// For a walk during which objects may die: fills a list that the caller keeps for its memory.
    void CopyTo(std::vector<std::weak_ptr<T>>& list)
    {
        list.clear();
        for (const Entry& entry : entries)
            if (!entry.object.expired()) list.push_back(entry.object);
        if (2 * list.size() < entries.size()) Prune();
    }

    /// Those that are alive; the set is empty afterwards.
    std::vector<std::shared_ptr<T>> Take()
    {
        std::vector<std::shared_ptr<T>> alive = Collect();
        Clear();
        return alive;
    }

    void Clear()
    {
        if (entries.empty()) return;
        entries = std::vector<Entry>();
        places = Places(); // clear() would walk the buckets of the largest size that it ever had
        limit = FIRST_LIMIT;
    }

private:
    struct Entry
    {
        std::weak_ptr<T> object;
        const T* address = nullptr;
    };
    using Places = std::unordered_map<const T*, size_t>;

    static constexpr size_t FIRST_LIMIT = 16;

    std::vector<std::shared_ptr<T>> Collect() const
    {
        std::vector<std::shared_ptr<T>> alive;
        alive.reserve(places.size());
        for (const Entry& entry : entries)
            if (auto object = entry.object.lock()) alive.push_back(std::move(object));
        return alive;
    }

    void Prune()
    {
        std::erase_if(entries, [](const Entry& entry) { return entry.object.expired(); });
        places = Places(entries.size());
        for (size_t i = 0; i < entries.size(); i++) places[entries[i].address] = i;
        limit = std::max(FIRST_LIMIT, 2 * entries.size());
    }

    std::vector<Entry> entries;
    Places places;
    size_t limit = FIRST_LIMIT;
};

}
