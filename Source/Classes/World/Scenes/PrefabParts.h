#pragma once

#include "Entities/Entity.h"

#include <nlohmann/json_fwd.hpp>

/// The parts of a prefab's instances: what the prefab's file has brought below the root. A map leaves them to that
/// file, so a part that leaves its instance becomes an entity of its own, and the instance remembers which ones it
/// lacks.
namespace Corvane::PrefabParts
{

constexpr const char* LACKING = "without"; // a member of the root's `scenedata`, and of "prefab" in its map's object

/// The root of the instance that the entity stands in: itself, or the nearest ancestor with a prefab. Empty for none.
Entity* FindInstance(Entity* entity);

/// The part that the prefab's file calls so, wherever in the instance it is by now.
std::shared_ptr<Entity> Find(const Entity& instance, const String& name);

/// A text that names an entity, anywhere in the value, names this very one from now on.
void NameEntities(quillmere::table& value, const std::unordered_map<std::string, Entity*>& names);

/// Before an entity moves below another parent, or none: it takes the parts below it along.
void Leave(Entity& entity, Entity* newparent);

/// For what outlives its parent.
void Free(Entity& entity);

/// Makes an entity, which stands in an instance, the part of that name again.
void Return(Entity& entity, const String& name);

/// Rids a new instance of the parts that it had lost when the map was saved.
void Drop(Entity& instance, const nlohmann::json& names);

/// While it lives, the parts below an entity that is saved without their instance count as entities of their own. For a
/// prefab's file so do all instances, as it cannot name another prefab. Parts that go back into their own file keep
/// their names there, by which maps know them.
class Loan
{
public:
    explicit Loan(const std::vector<std::shared_ptr<Entity>>& roots, const WString& file = {});
    Loan(const Loan&) = delete;
    ~Loan();

private:
    struct Part
    {
        std::shared_ptr<Entity> entity;
        std::shared_ptr<Prefab> prefab;
        String name, uuid;
        quillmere::table scenedata;
    };

    void Lend(Entity& part, const std::unordered_map<std::string, Entity*>* names);
    void LendInstances(Entity& entity, bool keepnames);

    std::vector<Part> parts;
};

}
