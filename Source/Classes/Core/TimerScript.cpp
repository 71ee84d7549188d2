#include "Core/Timer.h"

#include "Core/Event.h"
#include "Scripting/Binding/LuaBind.h"
#include "Scripting/VirtualMachine.h"

namespace Corvane
{

bool Timer::CallsScripts() const
{
    return id != -1 && (HasScriptListener(*this) || (byscript && HasScriptListener({ EVENT_TIMERTICK })));
}

/// One that scripts have dropped ends with the component that heard it.
int64_t Timer::Tick()
{
    if (self && !CallsScripts()) self = LuaObject();
    return ++ticks;
}

void Timer::Dropped()
{
    if (CallsScripts()) self = LuaWrap(GetLuaState(), std::static_pointer_cast<Timer>(Self()));
}

/// What it calls is needed, with all that this names: no finalizer and no weak table may take it for garbage.
void Timer::ListHoldings(Holdings& holdings) const
{
    if (CallsScripts()) return;
    Object::ListHoldings(holdings);
    holdings.Add(self);
}

void Timer::BindClass(lua_State* L)
{
    LuaClass<Timer, Object>(L, "TimerClass").Method("Stop", &Timer::Stop);
    const auto create = [](int milliseconds)
    {
        const auto timer = Corvane::CreateTimer(milliseconds);
        if (timer) timer->byscript = true;
        return timer;
    };
    LuaGlobal(L, "CreateTimer", create);
}

}
