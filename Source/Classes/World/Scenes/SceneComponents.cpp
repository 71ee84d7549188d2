// The passes that bring a loaded map to life. Each runs over all entities before the next begins.

#include "Entities/LuaComponent.h"
#include "Scripting/Binding/LuaMachine.h"
#include "Scripting/VirtualMachine.h"
#include "World/Scenes/MapFile.h"

namespace Corvane
{

using namespace MapFile;
using quillmere::table;

namespace
{

/// Each function of the class is replaced by what the scripts' wrapper makes of it, if they have one.
void WrapMethods(lua_State* L, LuaComponent& component)
{
    const LuaStack stack(L);
    luaL_checkstack(L, LUA_MINSTACK, nullptr);
    GetGlobalReference("__WrapComponentMethod__").Push(L);
    if (!lua_isfunction(L, -1)) return;
    const auto fields = component.GetFields(); // a copy: they change
    for (const auto& [key, value] : fields)
    {
        if (!LuaRead<LuaFunction>(L, value)) continue;
        const LuaStack call(L);
        component.SetField(key, LuaObject());
        lua_pushvalue(L, -1);
        component.GetScriptValue(L).Push(L);
        lua_pushlstring(L, key.data(), key.size());
        value.Push(L);
        if (lua_pcall(L, 3, 1, 0) == LUA_OK)
            component.SetField(key, LuaObject(L, -1));
        else if (LuaIsScriptEnd(L, -1))
            throw RuntimeException("The script has ended.");
    }
}

void AddComponent(Entity& entity, const std::string& savedname)
{
    const std::string name = FindComponentClass(savedname);
    if (const auto factory = ComponentFactories().find(name); factory != ComponentFactories().end())
    {
        const auto component = factory->second();
        if (!component) return;
        if (component->name.empty()) component->name = name;
        return entity.AppendComponent(component);
    }
    const auto type = ComponentClasses().find(name);
    if (type == ComponentClasses().end() || !type->second || !IsScriptThread()) return;

    lua_State* L = GetLuaState();
    const auto component = std::make_shared<LuaComponent>();
    component->name = name;
    component->TakeFields(type->second);
    component->path = LuaRead<WString>(L, component->GetField("path")).value_or(WString());
    WrapMethods(L, *component);
    entity.AppendComponent(component);
    entity.SetField(component->name.Lower(), component->GetScriptValue(L));
}

/// But for those that a prefab has brought, or that were there before the load.
void CreateComponents(Entity& entity)
{
    const bool maybethere = !entity.components.empty();
    for (const std::string& name : ListSavedComponents(entity))
        if (!maybethere || !FindSavedComponent(entity, name)) AddComponent(entity, name);
}

bool IsUuid(const std::string& text)
{
    return text.size() == 36 && std::ranges::count(text, '-') == 4 && text[8] == '-' && text[13] == '-' &&
           text[18] == '-' && text[23] == '-';
}

/// With all below it, but for what a save has found movable there, and what is `shared`: somebody else has set that up.
/// A velocity that was saved is that of a conveyor belt.
void Staticize(Entity& entity, const std::unordered_set<std::shared_ptr<Entity>>& shared)
{
    const Vec3 velocity = entity.velocity, omega = entity.omega;
    entity.Staticize(false);
    entity.SetVelocity(velocity);
    entity.SetAngularVelocity(omega);
    for (const auto& kid : entity.kids)
        if (!FindMember(kid->scenedata, "movable") && !shared.contains(kid)) Staticize(*kid, shared);
}

bool IsConnected(const Component& source, const WString& output, const Component& target, const WString& input)
{
    const auto list = source.outputs.find(output);
    const auto leadsthere = [&](const ComponentConnection& connection)
    { return connection.target.lock().get() == &target && connection.method == input; };
    return list != source.outputs.end() && std::ranges::any_of(list->second, leadsthere);
}

/// One that is `known` may have the connection.
void Connect(const Entity& entity, const table& connection, const Scene& scene, bool known = false)
{
    std::array<std::string, 5> texts;
    auto next = texts.begin();
    for (const char* key : { "component", "output", "targetentity", "targetcomponent", "input" })
    {
        const table* const value = FindMember(connection, key);
        if (!value || !value->IsString()) return;
        *next++ = value->text;
    }
    const auto& [component, output, targetentity, targetcomponent, input] = texts;

    // An instance came with its inner wiring, and the map may hold the very entities that the prefab was made from.
    if (const auto root = entity.prefabroot.lock(); Scene::FindPrefabEntity(root, root, targetentity)) return;

    const auto other = scene.GetEntity(targetentity);
    const auto source = entity.GetComponent(component), target = other ? other->GetComponent(targetcomponent) : nullptr;
    if (source && target && !(known && IsConnected(*source, output, *target, input)))
        source->Connect(output, target, input);
}

/// What still is a text, as the map that has loaded the component does not have the entity.
void FindNamedEntities(Component& component, const Scene& scene)
{
    if (!IsScriptThread()) return;
    lua_State* L = GetLuaState();
    for (const auto& [key, value] : component.GetFields())
    {
        const auto text = LuaRead<String>(L, value);
        if (const auto entity = text ? scene.GetEntity(*text) : nullptr)
            component.Object::SetField(key, LuaWrap(L, entity));
    }
}

}

std::vector<std::string> MapFile::ListSavedComponents(const Entity& entity, const char* member)
{
    std::vector<std::string> names;
    if (const table* const saved = FindMember(entity.scenedata, member); saved && saved->members)
        for (const auto& [key, properties] : *saved->members) names.push_back(key.ToString());

    std::map<std::string, size_t> places;
    if (const table* const order = FindMember(entity.scenedata, "componentorder"))
        for (const auto& [index, name] : *order->members) places.emplace(name.text, places.size());
    std::ranges::stable_sort(names, {},
                             [&](const std::string& name)
                             {
                                 const auto place = places.find(name);
                                 return place != places.end() ? place->second : places.size();
                             });
    return names;
}

std::shared_ptr<Component> MapFile::FindSavedComponent(const Entity& entity, const std::string& savedname)
{
    const auto found = std::ranges::find(entity.components, savedname,
                                         [](const auto& component) { return component->GetSavedName(); });
    return found != entity.components.end() ? *found : nullptr;
}

const table* MapFile::FindSavedProperties(const Entity& entity, const Component& component)
{
    const table* const classes = FindMember(entity.scenedata, "components");
    return classes ? FindMember(*classes, component.GetSavedName()) : nullptr;
}

std::string MapFile::FindComponentClass(const std::string& savedname)
{
    const auto isknown = [](const std::string& name)
    { return ComponentFactories().contains(name) || ComponentClasses().contains(name); };
    if (isknown(savedname)) return savedname;
    const size_t colon = savedname.rfind(':'); // of a further one
    if (colon == savedname.npos || savedname.find_first_not_of("0123456789", colon + 1) != savedname.npos) return "";
    const std::string name = savedname.substr(0, colon);
    return isknown(name) ? name : "";
}

void MapFile::RedirectReferences(table& properties, const std::shared_ptr<Entity>& root, Scene& scene)
{
    for (auto& [key, value] : properties)
    {
        if (!value.IsString() || !IsUuid(value.text)) continue;
        const auto member = Scene::FindPrefabEntity(root, root, value.text);
        if (!member) continue;
        value = std::string(member->GetUuid());
        scene.uuids.Insert(value.text, member);
    }
}

void MapFile::TakeNil(table& properties, Component& component, bool isnew)
{
    for (auto member = properties.begin(); member != properties.end();)
    {
        const bool isnil = member->second.IsNil();
        if (isnil && !isnew && member->first.kind != 0) component.Object::SetField(member->first.text, LuaObject());
        member = isnil ? properties.erase(member) : std::next(member);
    }
}

/// With what is only in this map: the other one has seen to the rest.
void Scene::LinkShared()
{
    for (const auto& entity : shared)
    {
        for (const auto& component : entity->components) FindNamedEntities(*component, *this);
        const table* const connections = FindMember(entity->scenedata, "connections");
        if (!connections) continue;
        for (const auto& [index, connection] : *connections->members)
            if (const table* const target = FindMember(connection, "targetentity");
                target && !shared.contains(GetEntity(target->text)))
                Connect(*entity, connection, *this);
    }
}

void Scene::SetUpComponents(const std::shared_ptr<Stream>& stream, int flags, const std::shared_ptr<Object>& extra)
{
    const DocumentScope scripts;
    auto all = CollectEntities();
    std::erase_if(all, [&](const auto& entity) { return shared.contains(entity); });
    const auto load = [&](Entity& entity)
    {
        for (const auto& component : std::vector(entity.components))
        {
            const bool known = restored.contains(&entity);
            const table* const saved = FindSavedProperties(entity, *component);
            if (known && !saved) continue;
            table properties = saved && saved->IsObject() ? *saved : table();
            TakeNil(properties, *component, !entity.prefabmember && !known);
            if (const auto root = entity.prefabroot.lock()) RedirectReferences(properties, root, *this);
            Rewind(stream, binarybase);
            component->Load(properties, stream, GetSelf(), flags, extra);
        }
    };
    const auto connect = [&](Entity& entity)
    {
        if (table* const connections = FindMember(entity.scenedata, "connections"))
            for (const auto& [index, connection] : *connections)
                Connect(entity, connection, *this, restored.contains(&entity));
    };
    const auto staticize = [this](Entity& entity)
    {
        if (const table* const value = FindMember(entity.scenedata, "static"); value && *value == true)
            Staticize(entity, shared);
    };
    const auto pass = [&](const auto& function)
    {
        for (const auto& entity : all) std::invoke(function, *entity);
    };

    pass(CreateComponents);
    if (!(flags & LOAD_SKIP_COMPONENT_LOAD)) pass(load);
    pass(connect);
    LinkShared();
    if (!(flags & LOAD_SKIP_STATIC)) pass(staticize);
    if (!isprefab) pass(&Entity::StartComponents);
}

}
