/*
 * Moves colours of an entity from a start to an end value as world time passes. CreateTween notes
 * the span, lets AddProperty read the start from the entity and enters the tween in the world's
 * list. Update then writes the mixed values until the span is over, lets go of the entity and
 * reports the end. The entity records the newest tween for each property, and that one alone
 * writes it.
 */
#include "Entities/Tween.h"

#include "Core/Event.h"
#include "Entities/Entity.h"
#include "Files/System.h"
#include "Math/Math.h"
#include "World/World.h"

namespace Corvane
{

namespace
{

Vec4 ReadProperty(const Entity& entity, int property)
{
    if (property == TWEEN_COLOR) return entity.GetColor();
    if (property == TWEEN_EMISSIONCOLOR) return Vec4(entity.GetEmissionColor(), 0);
    return Vec4(0, 0, 0, 0);
}

void WriteProperty(Entity& entity, int property, const Vec4& value)
{
    if (property == TWEEN_COLOR) entity.SetColor(value);
    if (property == TWEEN_EMISSIONCOLOR) entity.SetEmissionColor(value.xyz());
}

}

TweenProperty& Tween::AddProperty(int property, const Vec3& value, int interpolation)
{
    return AddProperty(property, Vec4(value, 0), interpolation);
}

TweenProperty& Tween::AddProperty(int property, const Vec4& value, int interpolation)
{
    TweenProperty& added = properties[property] = { interpolation, Vec4(0, 0, 0, 0), value };
    if (!entity) return added;
    added.start = ReadProperty(*entity, property);
    entity->newesttweens[property] = this;
    const auto world = entity->GetWorld();
    const float progress = world ? GetProgress(*world) : 0;
    // Solves the mix for its start, so that the colour does not jump. Halfway, with 0.4 now and 1
    // as the goal, the start becomes -0.2, and the mix at 0.5 is 0.4 again.
    if (interpolation == TWEEN_LINEAR && progress > 0 && progress < 1) // as if it had come this way from the beginning
        added.start = value + (added.start - value) / (1 - progress);
    return added;
}

float Tween::GetProgress(const World& world) const
{
    return static_cast<float>(world.GetTime() - starttime) / static_cast<float>(endtime - starttime);
}

void Tween::Update()
{
    const auto world = entity ? entity->GetWorld() : nullptr;
    if (!world) return;

    const float progress = GetProgress(*world);
    bool finished = false;
    for (const auto& [id, property] : properties)
    {
        const float t = property.interpolation == TWEEN_LINEAR ? progress : 0;
        // Noted before the check below, so a tween that has lost its properties to newer ones
        // still ends and sends its event.
        finished |= t >= 1;
        if (entity->newesttweens[id] != this) continue;
        // In the first moment of an empty span t is not a number, both comparisons fail and the
        // start is written. Once time has moved on, t is infinite and the end is written.
        WriteProperty(*entity, id,
                      t >= 1  ? property.end
                      : t > 0 ? Mix(property.start, property.end, t)
                              : property.start);
    }
    if (!finished) return;
    // The entity moves into the event before listeners run, so they find the tween ended, and a
    // further Update returns at once.
    const Event event(EVENT_TWEENEND, Self(), 0, iVec2(0, 0), iVec2(0, 0), std::exchange(entity, nullptr));
    ReportEvent(event, true, &Event::extra);
}

void Tween::Stop()
{
    // The world's list may hold the last reference; this one keeps the tween alive until the
    // method is done.
    const auto self = Self();
    if (const auto world = entity ? entity->GetWorld() : nullptr) std::erase(world->tweens, self);
    entity = nullptr;
}

std::shared_ptr<Tween> CreateTween(const std::shared_ptr<Object>& target, int duration, int property, const Vec3& value,
                                   int interpolation)
{
    return CreateTween(target, duration, property, Vec4(value, 0), interpolation);
}

std::shared_ptr<Tween> CreateTween(const std::shared_ptr<Object>& target, int duration, int property, const Vec4& value,
                                   int interpolation)
{
    const auto entity = std::dynamic_pointer_cast<Entity>(target);
    if (!entity)
    {
        Print(u"Error: Object must be an entity");
        return nullptr;
    }
    const auto world = entity->GetWorld();
    if (!world) return nullptr;

    auto tween = std::make_shared<Tween>();
    tween->entity = entity;
    tween->starttime = world->GetTime();
    tween->endtime = tween->starttime + duration;
    tween->AddProperty(property, value, interpolation);
    world->tweens.push_back(tween);
    return tween;
}

}
