#pragma once

#include "Entities/Entity.h"

namespace Corvane
{

/// An entity that is nothing but a place: a parent for others, a target, a holder of components or of a collider.
class Pivot : public Entity
{
public:
    Pivot();

    using Entity::Copy;
    using Entity::Instantiate;
    std::shared_ptr<Entity> Copy(std::shared_ptr<World> world, bool recursive = true, bool start = true) override;
    std::shared_ptr<Entity> Instantiate(std::shared_ptr<World> world, bool recursive = true,
                                        bool start = true) override;

    bool Save(nlohmann::json& object, std::shared_ptr<Stream> stream, std::shared_ptr<Scene> scene, int flags,
              std::shared_ptr<Object> extra) override;
    bool Load(nlohmann::json& object, std::shared_ptr<Stream> stream, std::shared_ptr<Scene> scene, int flags,
              std::shared_ptr<Object> extra) override;

    static void BindClass(lua_State* L);

    /// While it stands in for a model, a prefab's instance or a part of them whose file could not be read: those
    /// members of its map's object that say so, and that only the real entity can follow. A save writes them back.
    std::shared_ptr<const nlohmann::json> lost;

private:
    std::shared_ptr<Entity> Duplicate(const std::shared_ptr<World>& world);
};

std::shared_ptr<Pivot> CreatePivot(const std::shared_ptr<World>& world);
std::shared_ptr<Pivot> CreateLostPivot(const std::shared_ptr<World>& world); ///< for a load to fill
bool IsLost(const Entity& entity);                                           ///< it is a pivot with `lost`

}
