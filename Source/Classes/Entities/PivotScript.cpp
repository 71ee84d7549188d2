#include "Entities/Pivot.h"

#include "Scripting/Binding/LuaBind.h"
#include "World/World.h"

namespace Corvane
{

void Pivot::BindClass(lua_State* L)
{
    LuaClass<Pivot, Entity, Object>(L, "PivotClass").Remove("new");
    LuaGlobal(L, "CreatePivot", [](LuaCast<World> world) { return CreatePivot(world); });
}

}
