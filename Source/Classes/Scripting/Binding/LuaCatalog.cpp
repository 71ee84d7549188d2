#include "Scripting/Binding/LuaCatalog.h"

#include <set>

namespace Corvane
{

namespace
{

/// Calls back with each text key of the table on top of the stack, while the key's value lies on top.
template<class Function>
void ForEachField(lua_State* L, Function visit)
{
    for (lua_pushnil(L); lua_next(L, -2); lua_pop(L, 1))
        if (lua_type(L, -2) == LUA_TSTRING) visit(std::string(lua_tostring(L, -2)));
}

/// Of the function on top of the stack; null when it is none of the binding layer's.
const LuaFormSet* FindForms(lua_State* L, const std::set<const void*>& known)
{
    const LuaStack stack(L);
    if (!lua_iscfunction(L, -1) || !lua_getupvalue(L, -1, 1) || !known.contains(lua_touserdata(L, -1))) return nullptr;
    return static_cast<const LuaFormSet*>(lua_touserdata(L, -1));
}

LuaCatalog::Class ReadClass(lua_State* L, const LuaType& type, const std::set<const void*>& known)
{
    const LuaStack stack(L);
    LuaCatalog::Class result{ &type, {}, {}, {} };
    lua_rawgetp(L, LUA_REGISTRYINDEX, &type);
    ForEachField(L,
                 [&](const std::string& name)
                 {
                     if (const LuaFormSet* forms = FindForms(L, known)) result.operators[name] = forms;
                 });

    lua_getfield(L, -1, "__index");
    lua_getupvalue(L, -1, 1); // the members
    ForEachField(L,
                 [&](const std::string& name)
                 {
                     if (const LuaFormSet* forms = FindForms(L, known)) result.methods[name] = forms;
                     if (lua_islightuserdata(L, -1))
                         result.properties[name] = static_cast<const LuaMember*>(lua_touserdata(L, -1));
                 });
    return result;
}

template<class Members>
void RemoveInherited(Members& members, const Members& inherited)
{
    std::erase_if(members,
                  [&](const auto& member)
                  {
                      const auto other = inherited.find(member.first);
                      return other != inherited.end() && other->second == member.second;
                  });
}

}

LuaCatalog::LuaCatalog(lua_State* L)
{
    const LuaMachine& machine = LuaMachine::Of(L);
    std::set<const void*> known;
    for (const LuaFormSet& forms : machine.formsets) known.insert(&forms);

    const LuaStack stack(L);
    lua_pushglobaltable(L);
    ForEachField(L,
                 [&](const std::string& name)
                 {
                     if (const LuaFormSet* forms = FindForms(L, known)) functions[name] = forms;
                     if (lua_isinteger(L, -1)) constants[name] = lua_tointeger(L, -1);
                 });

    for (const LuaClassRecord& record : machine.classes) classes[record.type->name] = ReadClass(L, *record.type, known);
    const auto complete = classes;
    for (auto& [name, own] : classes)
        for (auto base = own.type->bases; base->type; ++base)
        {
            if (!base->type->name) continue;
            const Class& inherited = complete.at(base->type->name);
            RemoveInherited(own.methods, inherited.methods);
            RemoveInherited(own.operators, inherited.operators);
            RemoveInherited(own.properties, inherited.properties);
        }
}

}
