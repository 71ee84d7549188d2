#include "Core/Timer.h"

#include "Core/Event.h"
#include "Scripting/Binding/LuaBind.h"
#include "Scripting/VirtualMachine.h"

namespace Corvane
{

bool Timer::CallsScripts() const
{
    return id != -1 && HasScriptListener(*this);
}

void Timer::Dropped()
{
    if (CallsScripts()) self = LuaWrap(GetLuaState(), std::static_pointer_cast<Timer>(Self()));
}

/// What it calls is needed, with all that this names: no finalizer and no weak table may take it for garbage.
void Timer::ListHoldings(Holdings& holdings) const
{
    if (!CallsScripts()) Object::ListHoldings(holdings);
}

void Timer::BindClass(lua_State* L)
{
    LuaClass<Timer, Object>(L, "TimerClass").Method("Stop", &Timer::Stop);
    LuaGlobal(L, "CreateTimer", &CreateTimer);
}

}
