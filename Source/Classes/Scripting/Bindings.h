#pragma once

struct lua_State;

namespace Corvane
{

// What `InitLuaBindings` registers itself; everything else comes from the classes.

void BindConstants(lua_State* L);
void BindTextFunctions(lua_State* L);

}
