#pragma once

#include "Entities/Component.h"

namespace Corvane
{

/// Any of them may be null.
struct ComponentCallbacks
{
    void (*start)(void* userdata) = nullptr;
    void (*update)(void* userdata) = nullptr;
    void (*collide)(void* userdata, Entity* other, const Vec3* position, const Vec3* normal, float speed) = nullptr;
    void* (*copy)(void* userdata) = nullptr; // the data of the copy; null for no copy
    void (*reserved1)() = nullptr;
    void (*reserved2)() = nullptr;
    void (*callmethod)(void* userdata, const char16_t* method, const std::any* args, int count) = nullptr;
};

/// A component made of plain functions, for code that is not written against the engine's classes.
///
///     entity->AddComponent({ .update = [](void* fan) { static_cast<Fan*>(fan)->Spin(); } }, &fan);
///
/// The user data stays in the care of whoever supplied it.
class CComponent : public Component
{
public:
    void Start() override;
    void Update() override;
    void Collide(const std::shared_ptr<Entity>& other, const Vec3& position, const Vec3& normal, float speed) override;
    std::shared_ptr<Component> Copy() override;
    std::any CallMethod(const std::shared_ptr<Component>& caller, const WString& method,
                        const std::vector<std::any>& args) override;

    void* userdata = nullptr;
    ComponentCallbacks callbacks;
};

}
