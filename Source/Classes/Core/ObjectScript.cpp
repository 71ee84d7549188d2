#include "Core/Object.h"

#include "Scripting/Binding/LuaBind.h"

namespace Corvane
{

LuaObject Object::Debug(lua_State* L) const
{
    LuaTable table(L);
    for (const auto& [key, value] : GetFields())
    {
        if (!key.starts_with('_') && !LuaRead<LuaFunction>(L, value)) table.Set(key.c_str(), value);
    }
    return table;
}

void Object::BindClass(lua_State* L)
{
    LuaClass<Object>(L, "ObjectClass")
        .Overload("AddHook", LuaAs<HookID, const LuaFunction&>(&Object::AddHook),
                  LuaAs<HookID, const LuaFunction&, const LuaObject&>(&Object::AddHook))
        .Method("CallHooks", [](Object& object, HookID id) { object.CallHooks(id); })
        .Debug(&Object::Debug)
        .Meta("__len", [](const Object& object) { return object.GetFields().size(); });
    LuaGlobal(L, "Object", [](LuaCast<Object> object) { return object.object; });
    LuaConstants(L, { { "HOOK_RENDER", HOOK_RENDER }, { "HOOK_UPDATE", HOOK_UPDATE } });
}

}
