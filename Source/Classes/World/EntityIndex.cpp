/*
 * Maps each uuid to weak pointers of the entities that came with it, each with a rising number.
 * `Find` picks the living one with the highest number, whatever the order in the map. Dead ones
 * stay in it until `Insert` finds it grown to its limit and calls `Prune`.
 */
#include "World/EntityIndex.h"

#include "Entities/Entity.h"

#include <algorithm>

namespace Corvane::Core
{

void EntityIndex::Insert(const std::string& uuid, const std::shared_ptr<Entity>& entity)
{
    if (entries.size() >= limit) Prune();
    const uint64_t number = ++insertions;
    const auto [first, last] = entries.equal_range(uuid);
    const auto own = std::find_if(first, last, [&](const auto& item) { return item.second.entity.lock() == entity; });
    if (own != last)
        own->second.number = number;
    else
        entries.emplace(uuid, Entry{ entity, number });
}

void EntityIndex::Erase(const std::string& uuid, const Entity& entity)
{
    const auto [first, last] = entries.equal_range(uuid);
    const auto own =
        std::find_if(first, last, [&](const auto& item) { return item.second.entity.lock().get() == &entity; });
    // Nothing is found for an entity whose last owner is gone; its entry waits for `Prune`.
    if (own != last) entries.erase(own);
}

std::shared_ptr<Entity> EntityIndex::Find(const std::string& uuid) const
{
    return Find(uuid, [](const Entity&) { return true; });
}

std::shared_ptr<Entity> EntityIndex::Find(const std::string& uuid,
                                          const std::function<bool(const Entity&)>& accepts) const
{
    std::shared_ptr<Entity> found;
    uint64_t newest = 0;
    const auto [first, last] = entries.equal_range(uuid);
    for (auto item = first; item != last; ++item)
    {
        if (item->second.number < newest) continue;
        if (auto entity = item->second.entity.lock(); entity && accepts(*entity))
        {
            found = std::move(entity);
            newest = item->second.number;
        }
    }
    return found;
}

void EntityIndex::Prune()
{
    constexpr size_t FIRST_LIMIT = 64;
    std::erase_if(entries, [](const auto& item) { return item.second.entity.expired(); });
    // Twice what is left, so the cost of a sweep is spread over many insertions: 100 living ones
    // give 200, and 10 give 64.
    limit = std::max(FIRST_LIMIT, 2 * entries.size());
}

}
