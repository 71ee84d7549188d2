#include "Entities/CComponent.h"
#include "Entities/Entity.h"
#include "Entities/LuaComponent.h"
#include "Files/Path.h"
#include "Scripting/Binding/LuaMachine.h"
#include "Scripting/VirtualMachine.h"
#include "World/World.h"

#include <algorithm>

namespace Corvane
{

namespace
{

using ComponentCopies = std::map<const Component*, std::shared_ptr<Component>>;

WString ReadText(lua_State* L, const LuaObject& value)
{
    const LuaStack stack(L);
    value.Push(L);
    return lua_type(L, -1) == LUA_TSTRING ? LuaConvert<WString>::Get(L, -1) : WString();
}

LuaObject ToScriptValue(lua_State* L, const std::shared_ptr<Component>& component)
{
    const auto script = std::dynamic_pointer_cast<LuaComponent>(component);
    return script ? script->GetScriptValue(L) : LuaWrap(L, component);
}

/// Fields that hold a component of the source get its copy, or nil when it has none.
void RedirectFields(lua_State* L, Object& holder, const Entity& source, ComponentCopies& copies)
{
    for (const auto& [key, value] : holder.GetFields())
    {
        const auto component = LuaRead<std::shared_ptr<Component>>(L, value).value_or(nullptr);
        if (component && component->GetEntity().get() == &source)
            holder.Object::SetField(key, ToScriptValue(L, copies[component.get()]));
    }
}

}

/// The function may change the list: a component that was removed is not called, one that was added waits for the next
/// walk, and the running one stays alive. Returns how many were met.
template<class Function>
int Entity::ForEachComponent(Function function)
{
    const uint64_t newest = components.empty() ? 0 : components.back()->serial;
    int count = 0;
    for (size_t i = 0; i < components.size() && components[i]->serial <= newest; count++)
    {
        const auto component = components[i];
        function(*component);
        if (i < components.size() && components[i] == component)
            i++;
        else
            i = std::ranges::upper_bound(components, component->serial, {}, &Component::serial) - components.begin();
    }
    return count;
}

/// False when all are idle, and none was added or woken meanwhile.
template<class Function>
bool Entity::CallEnabledComponents(Function function)
{
    idlecomponents = 0;
    componentswoken = false;
    const int count = ForEachComponent(
        [&](Component& component)
        {
            if (component.enabled) function(component);
        });
    return idlecomponents != count || componentswoken;
}

void Entity::StartComponents()
{
    ForEachComponent([](Component& component) { component.StartOnce(); });
}

void Entity::NotifyComponents()
{
    ForEachComponent([](Component& component) { component.MatrixChanged(); });
}

bool Entity::UpdateComponents()
{
    return CallEnabledComponents([](Component& component) { component.Update(); });
}

bool Entity::HandleCollision(const std::shared_ptr<Entity>& other, const Vec3& point, const Vec3& normal, float speed,
                             const std::shared_ptr<Object>&)
{
    if (CallEnabledComponents([&](Component& component) { component.Collide(other, point, normal, speed); }))
        return true;
    if (!recordcollisions) SetCollisionReporting(false);
    return false;
}

void Entity::WakeComponents()
{
    componentswoken = true;
    if (const auto home = GetWorld()) home->componententities.Insert(GetSelf());
}

// Adding and removing

void Entity::AppendComponent(const std::shared_ptr<Component>& component)
{
    static uint64_t serial = 0;
    component->serial = ++serial;
    component->started = false; // a copy may have it from its original
    component->entity = GetSelf();
    components.push_back(component);
    WakeComponents();
    if (!world.expired()) SetCollisionReporting(true);
}

std::shared_ptr<LuaComponent> Entity::AddComponent(const LuaObject& classtable, bool start)
{
    lua_State* L = GetLuaState();
    auto component = std::make_shared<LuaComponent>();
    component->TakeFields(classtable);
    component->name = ReadText(L, component->GetField("name"));
    component->path = ReadText(L, component->GetField("path"));
    AppendComponent(component);
    if (!component->name.empty()) SetField(component->name.Lower(), component->GetScriptValue(L));
    if (start) component->StartOnce();
    return component;
}

std::shared_ptr<LuaComponent> Entity::AddComponent(const String& path, bool start)
{
    const LuaObject classtable = LuaComponent::LoadClass(path);
    return classtable ? AddComponent(classtable, start) : nullptr;
}

std::shared_ptr<CComponent> Entity::AddComponent(const ComponentCallbacks& callbacks, void* userdata, bool start)
{
    auto component = std::make_shared<CComponent>();
    component->callbacks = callbacks;
    component->userdata = userdata;
    AppendComponent(component);
    if (start) component->StartOnce();
    return component;
}

std::shared_ptr<Component> Entity::GetComponent(const WString& wanted) const
{
    const auto found = std::ranges::find(components, wanted, &Component::name);
    return found != components.end() ? *found : nullptr;
}

void Entity::RemoveComponent(const std::string& wanted)
{
    if (const auto component = GetComponent(wanted)) std::erase(components, component);
}

void Entity::ClearComponents()
{
    for (const auto& component : std::exchange(components, {})) component->entity.reset();
}

// Copying

void Entity::CopyScriptState(Entity& destination)
{
    for (const auto& [key, value] : GetFields()) destination.Object::SetField(key, value);

    ComponentCopies copies;
    ForEachComponent(
        [&](Component& component)
        {
            const auto copy = component.Copy();
            if (!copy) return;
            copy->name = component.name;
            copy->enabled = component.enabled;
            copies[&component] = copy;
            destination.AppendComponent(copy);
        });
    if (!IsScriptThread()) return;

    lua_State* L = GetLuaState();
    RedirectFields(L, destination, *this, copies);
    for (const auto& component : destination.components)
    {
        const auto script = std::dynamic_pointer_cast<LuaComponent>(component);
        if (!script) continue;
        RedirectFields(L, *script, *this, copies);
        const WString key = StripAll(script->path).Replace(u" ", u"").Lower();
        if (!key.empty()) destination.SetField(key, script->GetScriptValue(L));
    }
}

}
