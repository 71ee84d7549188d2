/*
 * Forwards a component's calls to plain function pointers, handing each the user data first;
 * start, update and collide also need an entity that is still alive.
 */
#include "Entities/CComponent.h"

namespace Corvane
{

void CComponent::Start()
{
    if (callbacks.start && !entity.expired()) callbacks.start(userdata);
}

void CComponent::Update()
{
    if (!callbacks.update) return CountIdle();
    if (!entity.expired()) callbacks.update(userdata);
}

void CComponent::Collide(const std::shared_ptr<Entity>& other, const Vec3& position, const Vec3& normal, float speed)
{
    if (!callbacks.collide) return CountIdle();
    if (!entity.expired()) callbacks.collide(userdata, other.get(), &position, &normal, speed);
}

std::shared_ptr<Component> CComponent::Copy()
{
    // No callback, or null from it, means no copy. Otherwise name and callbacks are shared and
    // only the data is new.
    void* const data = callbacks.copy ? callbacks.copy(userdata) : nullptr;
    if (!data) return nullptr;
    auto copy = std::make_shared<CComponent>();
    copy->name = name;
    copy->callbacks = callbacks;
    copy->userdata = data;
    return copy;
}

std::any CComponent::CallMethod(const std::shared_ptr<Component>&, const WString& method,
                                const std::vector<std::any>& args)
{
    if (callbacks.callmethod)
        callbacks.callmethod(userdata, method.c_str(), args.data(), static_cast<int>(args.size()));
    // The callback returns nothing, so the result is always empty.
    return {};
}

}
