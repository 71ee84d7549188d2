/*
 * Reads the settings of an entity, and changes one of them, through Lua, so that the values are
 * those a script would see. The names come from the Lua catalog, a short script fetches the value
 * of each, and the result travels as JSON. A change reads the old value by the same script, lets
 * the caller edit it and hands it to the matching setter. Both ways pass through `Run`, which
 * leaves the Lua stack as high as it was.
 */
#include "Tests/Maps/ScriptSettings.h"

#include "Brushes/Brush.h"
#include "Entities/Cameras/Camera.h"
#include "Entities/Lights/BoxLight.h"
#include "Entities/Lights/Decal.h"
#include "Entities/Lights/DirectionalLight.h"
#include "Entities/Lights/PointLight.h"
#include "Entities/Lights/Probe.h"
#include "Entities/Lights/SpotLight.h"
#include "Entities/Sprites/ParticleEmitter.h"
#include "Entities/Sprites/Sprite.h"
#include "Models/Model.h"
#include "Scripting/Binding/LuaCatalog.h"
#include "Scripting/VirtualMachine.h"
#include "Terrain/Terrain.h"

namespace Corvane
{

namespace
{

using nlohmann::json;

// The order of the kinds counts: the last cast that succeeds decides, so a base class has to stand
// before what derives from it.
template<class... Kinds>
struct KindList
{
    /// What a script gets from a cast.
    static void Push(lua_State* L, const std::shared_ptr<Entity>& entity)
    {
        LuaObject value = LuaWrap(L, entity);
        const auto take = [&]<class Kind>(const std::shared_ptr<Kind>& kind)
        {
            if (kind) value = LuaWrap(L, kind);
        };
        (take(std::dynamic_pointer_cast<Kinds>(entity)), ...);
        value.Push(L);
    }

    static std::set<const LuaType*> GetTypes() { return { &LuaTypeOf<Entity>(), &LuaTypeOf<Kinds>()... }; }
};

using Kinds = KindList<Light, Brush, Camera, BoxLight, Decal, DirectionalLight, PointLight, Probe, SpotLight,
                       ParticleEmitter, Sprite, Model, Terrain>;

std::set<std::string> ListNames()
{
    std::set<std::string> names;
    const auto types = Kinds::GetTypes();
    for (const auto& [title, type] : LuaCatalog(GetLuaState()).classes)
    {
        if (!types.contains(type.type)) continue;
        for (const auto& [name, set] : type.methods)
            if (name.starts_with("Get")) names.insert(name);
        for (const auto& [name, member] : type.properties) names.insert(name);
    }
    return names;
}

// Tries the types in turn and stops at the first that fits. Its floats are appended to `value`,
// which turns from null into an array: a Vec3 gives three numbers.
template<class... Vectors>
bool ReadVector(lua_State* L, json& value)
{
    const auto read = [&]<class Vector>(const Vector* vector)
    {
        if (!vector) return false;
        const auto* const numbers = reinterpret_cast<const float*>(vector);
        // NaN becomes a text, as it does not even equal itself and two readings of it would
        // differ.
        for (size_t i = 0; i < sizeof(Vector) / sizeof(float); i++)
            value.push_back(std::isnan(numbers[i]) ? json("nan") : json(numbers[i]));
        return true;
    };
    return (read(static_cast<const Vectors*>(LuaToPointer(L, -1, LuaTypeOf<Vectors>()))) || ...);
}

/// Null for anything else than numbers, texts, booleans and vectors.
json TakeValue(lua_State* L)
{
    json value;
    switch (lua_type(L, -1))
    {
    case LUA_TBOOLEAN: value = lua_toboolean(L, -1) != 0; break;
    case LUA_TNUMBER: value = std::isnan(lua_tonumber(L, -1)) ? json("nan") : json(lua_tonumber(L, -1)); break;
    case LUA_TSTRING: value = lua_tostring(L, -1); break;
    case LUA_TUSERDATA: ReadVector<Vec2, Vec3, Vec4, Quat>(L, value); break;
    }
    // Popped only now, since the text from `lua_tostring` belongs to the value on the stack.
    lua_pop(L, 1);
    return value;
}

/// Calls a piece of script with the entity and a name. Its errors give null.
json Run(const char* code, const std::shared_ptr<Entity>& entity, const std::string& name, const json& value = {})
{
    lua_State* const L = GetLuaState();
    luaL_loadstring(L, code);
    Kinds::Push(L, entity);
    lua_pushlstring(L, name.data(), name.size());
    lua_createtable(L, 0, 0);
    // A single value is sent as a table of one. A part that is neither boolean nor number, such as
    // the text "nan" or the null of a mere reading, arrives as 0.
    for (int i = 1; const json& part : value.is_array() ? value : json::array({ value }))
    {
        if (part.is_boolean())
            lua_pushboolean(L, part.get<bool>());
        else
            lua_pushnumber(L, part.is_number() ? part.get<double>() : 0);
        lua_rawseti(L, -2, i++);
    }
    if (lua_pcall(L, 3, 1, 0) == LUA_OK) return TakeValue(L);
    lua_pop(L, 1);
    return {};
}

// A getter is called with the entity alone; one that insists on more raises an error, which `Run`
// turns into null.
constexpr const char* READ = R"(
    local entity, name = ...
    local value = entity[name]
    if type(value) == "function" then return value(entity) end
    return value)";

// Two to four values are first tried as one vector, then as separate numbers. A single value, such
// as 70 for `SetFov`, has no vector type and goes straight to the setter.
constexpr const char* WRITE = R"(
    local entity, name, values = ...
    local set = entity["Set" .. name]
    local vector = ({ nil, Vec2, Vec3, Vec4 })[#values]
    if not vector or not pcall(set, entity, vector(table.unpack(values))) then set(entity, table.unpack(values)) end)";

}

json ReadSettings(const std::shared_ptr<Entity>& entity, const std::set<std::string>& without)
{
    static const std::set<std::string> names = ListNames();
    json settings;
    for (const std::string& name : names)
        if (!without.contains(name))
            if (json value = Run(READ, entity, name); !value.is_null()) settings[name] = std::move(value);
    return settings;
}

void ChangeSetting(const std::shared_ptr<Entity>& entity, const std::string& getter,
                   const std::function<void(json&)>& change)
{
    json value = Run(READ, entity, getter);
    if (value.is_null() || value.is_string()) return;
    change(value);
    // Cuts off the "Get", so that "GetFov" leads to "SetFov".
    Run(WRITE, entity, getter.substr(3), value);
}

}
