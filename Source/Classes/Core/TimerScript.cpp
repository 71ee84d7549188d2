#include "Core/Timer.h"

#include "Core/Event.h"
#include "Scripting/Binding/LuaBind.h"
#include "Scripting/VirtualMachine.h"

namespace Corvane
{

void Timer::Dropped()
{
    if (id != -1 && HasScriptListener(*this)) self = LuaWrap(GetLuaState(), Self());
}

void Timer::BindClass(lua_State* L)
{
    LuaClass<Timer, Object>(L, "TimerClass").Method("Stop", &Timer::Stop);
    LuaGlobal(L, "CreateTimer", &CreateTimer);
}

}
