/*
 * Gives Lua the class `PluginClass` with two getters, and the global `LoadPlugin` with
 * LOAD_DEFAULT as a default argument.
 */
#include "Loaders/Plugin.h"
#include "Scripting/Binding/LuaBind.h"

namespace Corvane::Core
{

void Plugin::BindClass(lua_State* L)
{
    LuaClass<Plugin>(L, "PluginClass")
        .Property("title", [](Plugin& plugin) { return plugin.title; })
        .Property("description", [](Plugin& plugin) { return plugin.description; });
    LuaGlobalOverload(L, "LoadPlugin", LuaDefaults(&LoadPlugin, LOAD_DEFAULT));
}

}
