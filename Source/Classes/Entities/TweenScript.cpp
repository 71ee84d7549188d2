/*
 * Binds tweens to Lua and reports the entity that a tween holds until it ends or is stopped. The
 * templates give each vector type a function of its own, from which the overloads for Vec3 and
 * Vec4 are built.
 */
#include "Core/Event.h"
#include "Core/Holdings.h"
#include "Entities/Entity.h"
#include "Entities/Tween.h"
#include "Scripting/Binding/LuaBind.h"

namespace Corvane
{

namespace
{

// Drops the reference that the member returns, which points into the tween's own map.
template<class Value>
void AddProperty(Tween& tween, int property, const Value& value, int interpolation)
{
    tween.AddProperty(property, value, interpolation);
}

template<class Value>
std::shared_ptr<Tween> Create(LuaCast<Object> target, int duration, int property, const Value& value, int interpolation)
{
    return CreateTween(target.object, duration, property, value, interpolation);
}

}

void Tween::ListHoldings(Holdings& holdings) const
{
    Object::ListHoldings(holdings);
    holdings.Add(entity);
}

void Tween::BindClass(lua_State* L)
{
    // The namespace must be spelled out: inside this method a plain AddProperty would find the
    // members of Tween first.
    LuaClass<Tween, Object>(L, "TweenClass")
        .Overload("AddProperty", LuaDefaults(&Corvane::AddProperty<Vec3>, TWEEN_LINEAR),
                  LuaDefaults(&Corvane::AddProperty<Vec4>, TWEEN_LINEAR))
        .Method("Stop", &Tween::Stop);
    LuaGlobalOverload(L, "CreateTween", LuaDefaults(&Create<Vec3>, TWEEN_LINEAR),
                      LuaDefaults(&Create<Vec4>, TWEEN_LINEAR));
    LuaGlobal(L, "Tween", [](LuaCast<Tween> tween) { return tween.object; });
    LuaConstants(L, { { "TWEEN_COLOR", TWEEN_COLOR },
                      { "TWEEN_EMISSIONCOLOR", TWEEN_EMISSIONCOLOR },
                      { "TWEEN_LINEAR", TWEEN_LINEAR },
                      { "EVENT_TWEENEND", EVENT_TWEENEND } });
}

}
