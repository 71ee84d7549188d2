// Pivots in maps. They also stand in for entities whose files are missing.

#include "Entities/KindObject.h"
#include "Entities/Pivot.h"

namespace Corvane
{

using namespace KindObject;

namespace
{

// What a lost entity cannot follow: without its shape, a body would fall out of the world.
constexpr const char* KEPT[] = { "inertia",     "mass",           "masscenter",     "model",
                                 "navobstacle", "omega",          "ownnavobstacle", "physicsmode",
                                 "prefab",      "sharedskeleton", "velocity" };
constexpr const char* MOTION[] = { "inertia", "mass", "masscenter", "omega", "physicsmode", "velocity" };

// The rest of a prefab's member says only what its instance has changed, and so means nothing without the prefab.
constexpr const char* PLACE[] = { "group",      "guest",    "hidden", "hiddenbyparent", "kids",
                                  "matrix",     "movable",  "parent", "place",          "position",
                                  "quaternion", "rotation", "scale",  "uuid",           "prefabuuid" };

bool Contains(const auto& keys, const std::string& key)
{
    return std::ranges::find(keys, key) != std::end(keys);
}

/// A part that was moved out of its whole is no longer one.
bool IsFormerLimb(const Entity& entity, const Json& lost)
{
    return !entity.islimb && Member(Member(lost, "model"), "islimb") == true;
}

}

bool Pivot::Save(Json& object, std::shared_ptr<Stream> stream, std::shared_ptr<Scene> scene, int flags,
                 std::shared_ptr<Object> extra)
{
    if (!Entity::Save(object, std::move(stream), std::move(scene), flags, std::move(extra))) return false;
    if (!lost || IsFormerLimb(*this, *lost)) return true;
    Json kept = *lost;
    for (const char* key : MOTION)
        if (physicsnode) kept.erase(key); // a script has made it a body
    object.update(kept, true);
    return true;
}

bool Pivot::Load(Json& object, std::shared_ptr<Stream> stream, std::shared_ptr<Scene> scene, int flags,
                 std::shared_ptr<Object> extra)
{
    if (!lost) return Entity::Load(object, std::move(stream), std::move(scene), flags, std::move(extra));

    Json rest = Json::object(), kept = Json::object();
    for (const auto& [key, value] : object.items())
    {
        const bool keep = prefabmember ? !Contains(PLACE, key) : Contains(KEPT, key);
        (keep ? kept : rest)[key] = value;
    }
    lost = std::make_shared<const Json>(std::move(kept));
    return Entity::Load(rest, std::move(stream), std::move(scene), flags, std::move(extra));
}

std::shared_ptr<Pivot> CreateLostPivot(const std::shared_ptr<World>& world)
{
    const auto pivot = CreatePivot(world);
    pivot->lost = std::make_shared<const Json>(Json::object());
    return pivot;
}

bool IsLost(const Entity& entity)
{
    const auto* const pivot = dynamic_cast<const Pivot*>(&entity);
    return pivot && pivot->lost;
}

}
