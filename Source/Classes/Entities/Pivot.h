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

    static void BindClass(lua_State* L);
};

std::shared_ptr<Pivot> CreatePivot(const std::shared_ptr<World>& world);

}
