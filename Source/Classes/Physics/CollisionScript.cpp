/*
 * Gives Lua the class of a collision with its entity, position, normal and penetration as fields,
 * and adds the entity to a list of holdings.
 */
#include "Physics/Collision.h"

#include "Core/Holdings.h"
#include "Entities/Entity.h"
#include "Scripting/Binding/LuaBind.h"

namespace Corvane
{

void Collision::ListHoldings(Holdings& holdings) const
{
    holdings.Add(entity);
}

void Collision::BindClass(lua_State* L)
{
    LuaClass<Collision>(L, "CollisionClass")
        .Field("entity", &Collision::entity)
        .Field("position", &Collision::position)
        .Field("normal", &Collision::normal)
        .Field("penetration", &Collision::penetration);
}

}
