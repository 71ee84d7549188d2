#include "Core/Timer.h"

#include "Scripting/Binding/LuaBind.h"

namespace Corvane
{

void Timer::BindClass(lua_State* L)
{
    LuaClass<Timer, Object>(L, "TimerClass").Method("Stop", &Timer::Stop);
    LuaGlobal(L, "CreateTimer", &CreateTimer);
}

}
