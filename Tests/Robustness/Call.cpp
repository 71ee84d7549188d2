/*
 * Turns the binding layer's catalog into one flat list of calls. `ListCalls` pushes the table of
 * globals, `AddClass` a class's own table and then its members, and `GetField` reads from
 * whichever is on top. `AddForms` adds a call for each form, and properties get compiled chunks,
 * so that everything is called alike, with the object as first argument.
 */
#include "Tests/Robustness/Call.h"

#include "Scripting/Binding/LuaCatalog.h"

namespace Corvane
{

namespace
{

/// Of the table on top of the stack.
LuaObject GetField(lua_State* L, const std::string& name)
{
    const LuaStack stack(L);
    lua_getfield(L, -1, name.c_str());
    return LuaObject(L, -1);
}

LuaObject Compile(lua_State* L, const std::string& code)
{
    const LuaStack stack(L);
    luaL_loadstring(L, code.c_str());
    return LuaObject(L, -1);
}

void AddForms(std::vector<Call>& calls, const std::string& name, const LuaObject& function, const LuaFormSet& set,
              const LuaType* owner = nullptr)
{
    for (const LuaForm& form : set.forms)
    {
        // A form of any count keeps these three parameters, of which only the object is required:
        // a method gets 1 to 3 arguments, a function 0 to 3.
        Call call{ name, function, std::vector<LuaParameter>(3, { LuaKind::ANY }), owner != nullptr };
        if (form.count != LuaForm::ANY_COUNT)
        {
            call.parameters.assign(form.parameters, form.parameters + form.count);
            call.required = form.GetRequired();
        }
        // For `LuaKind::OBJECT` the caller would sometimes draw nil on purpose; the object itself
        // is never skipped that way.
        if (owner && !call.parameters.empty()) call.parameters[0] = { LuaKind::VALUE, owner };
        calls.push_back(std::move(call));
    }
}

void AddClass(std::vector<Call>& calls, lua_State* L, const std::string& name, const LuaCatalog::Class& entry)
{
    const LuaStack stack(L);
    lua_rawgetp(L, LUA_REGISTRYINDEX, entry.type);
    for (const auto& [event, set] : entry.operators) AddForms(calls, name + ":" + event, GetField(L, event), *set);

    const LuaParameter self{ LuaKind::VALUE, entry.type }, any{ LuaKind::ANY };
    calls.push_back({ name + "[]", GetField(L, "__index"), { self, any }, 2 });
    calls.push_back({ name + "[]=", GetField(L, "__newindex"), { self, any, any }, 3 });

    lua_getfield(L, -1, "__index");
    // From here on `GetField` reads the members, so whatever lies in the class's own table has to
    // be fetched before.
    lua_getupvalue(L, -1, 1); // the members
    for (const auto& [method, set] : entry.methods)
        AddForms(calls, name + ":" + method, GetField(L, method), *set, method == "new" ? nullptr : entry.type);
    for (const auto& [key, member] : entry.properties)
    {
        // For a key `x` the chunks are `local self, value = ... return self['x']` and `local self,
        // value = ... self['x'] = value`.
        const std::string place = "local self, value = ... ", field = "self['" + key + "']";
        AddForms(calls, name + "." + key, Compile(L, place + "return " + field), member->get, entry.type);
        AddForms(calls, name + "." + key + "=", Compile(L, place + field + " = value"), member->set, entry.type);
    }
}

}

std::vector<Call> ListCalls(lua_State* L)
{
    const LuaCatalog catalog(L);
    const LuaStack stack(L);
    std::vector<Call> calls;
    lua_pushglobaltable(L);
    for (const auto& [name, set] : catalog.functions) AddForms(calls, name, GetField(L, name), *set);
    for (const auto& [name, entry] : catalog.classes) AddClass(calls, L, name, entry);
    return calls;
}

}
