#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <unordered_map>

namespace Corvane
{
class Entity;
}

namespace Corvane::Core
{

/// Finds entities by their uuids, and owns none. Of several with the same one, as when a map is loaded twice, it finds
/// the last that came, for as long as that lives.
class EntityIndex
{
public:
    void Insert(const std::string& uuid, const std::shared_ptr<Entity>& entity); ///< again: it is now the last
    void Erase(const std::string& uuid, const Entity& entity);
    std::shared_ptr<Entity> Find(const std::string& uuid) const;

    /// The last of those that the function accepts.
    std::shared_ptr<Entity> Find(const std::string& uuid, const std::function<bool(const Entity&)>& accepts) const;
    void Reserve(size_t count) { entries.reserve(count); }

private:
    struct Entry
    {
        std::weak_ptr<Entity> entity;
        uint64_t number = 0; // rises with each insertion
    };

    void Prune();

    std::unordered_multimap<std::string, Entry> entries;
    uint64_t insertions = 0;
    size_t limit = 0; // the size at which dead entities are looked for
};

}
