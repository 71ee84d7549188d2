#pragma once

#include "Scripting/Binding/LuaMachine.h"

namespace Corvane
{

/// One form of something that a script can do: a function, a method, an operator, reading or writing a property.
struct Call
{
    std::string name;                     // "CreateBox", "EntityClass:Turn", "Vec3.x", "Vec3.x="
    LuaObject function;                   // does it with these arguments:
    std::vector<LuaParameter> parameters; // the object comes first
    int required = 0;
};

/// All that the binding layer has registered, in an order that only depends on the names.
std::vector<Call> ListCalls(lua_State* L);

}
