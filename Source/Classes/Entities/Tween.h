#pragma once

#include "Core/Object.h"
#include "Math/Vectors/Vec4.h"

#include <map>

namespace Corvane
{

class Entity;
class World;

enum TweenTarget : int32_t
{
    TWEEN_COLOR = 0,
    TWEEN_EMISSIONCOLOR = 1,
};

enum TweenInterpolation : int32_t
{
    TWEEN_LINEAR = 0,
};

struct TweenProperty
{
    int interpolation = TWEEN_LINEAR;
    Vec4 start, end; // at the ends of the tween's span
};

/// Changes an entity's colours smoothly over a span of world time.
///
///     auto fade = CreateTween(lamp, 500, TWEEN_COLOR, Vec4(1, 0, 0, 1));
///     ListenEvent(EVENT_TWEENEND, fade, [] { Print(u"red"); });
///
/// The world keeps it while it runs and advances it with every frame that it renders.
class Tween : public Object
{
public:
    void Update();
    void Stop(); ///< without an event; the entity keeps what it has

    /// Goes from the entity's present value to this one in what is left of the span. Other tweens of the entity leave
    /// the property alone from now on. A `Vec3` has 0 as its fourth number.
    TweenProperty& AddProperty(int property, const Vec3& value, int interpolation = TWEEN_LINEAR);
    TweenProperty& AddProperty(int property, const Vec4& value, int interpolation = TWEEN_LINEAR);

    void ListHoldings(Holdings& holdings) const override;
    static void BindClass(lua_State* L);

    uint64_t starttime = 0, endtime = 0; // milliseconds of world time
    std::shared_ptr<Entity> entity;      // empty once it has ended
    std::map<int, TweenProperty> properties;

private:
    float GetProgress(const World& world) const; ///< from 1 on it is over; not a number in the moment of an empty span
};

/// Empty unless the target is an entity in a world. The duration is in milliseconds.
std::shared_ptr<Tween> CreateTween(const std::shared_ptr<Object>& target, int duration, int property, const Vec3& value,
                                   int interpolation = TWEEN_LINEAR);
std::shared_ptr<Tween> CreateTween(const std::shared_ptr<Object>& target, int duration, int property, const Vec4& value,
                                   int interpolation = TWEEN_LINEAR);

}
