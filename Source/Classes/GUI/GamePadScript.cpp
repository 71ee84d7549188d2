/*
 * Gives Lua scripts the game controllers: they get objects from the global GetGamePads and pass
 * the constants registered here to the methods of the class.
 */
#include "GUI/GamePad.h"
#include "Scripting/Binding/LuaBind.h"

namespace Corvane
{

void GamePad::BindClass(lua_State* L)
{
    // No field is bound, so scripts reach a controller's state through these methods alone.
    LuaClass<GamePad, Object>(L, "GamePadClass")
        .Method("ButtonDown", &GamePad::ButtonDown)
        .Method("ButtonHit", &GamePad::ButtonHit)
        .Method("Flush", &GamePad::Flush)
        .Method("GetAxisPosition", &GamePad::GetAxisPosition)
        .Method("GetConnected", &GamePad::GetConnected)
        .Method("Rumble", &GamePad::Rumble);
    // Each call makes new objects, but presses belong to the controller: one that a script takes
    // through an old object is gone for the new one as well.
    LuaGlobal(L, "GetGamePads", GetGamePads);
    // Lua sees the enums only through this list, so a new button or axis needs an entry here too.
    // Its value must also lie within the ranges that ButtonDown, ButtonHit and GetAxisPosition
    // accept, 512 to 527 and 8 to 11.
    LuaConstants(L, {
                        { "GAMEPADBUTTON_A", GAMEPADBUTTON_A },
                        { "GAMEPADBUTTON_B", GAMEPADBUTTON_B },
                        { "GAMEPADBUTTON_X", GAMEPADBUTTON_X },
                        { "GAMEPADBUTTON_Y", GAMEPADBUTTON_Y },
                        { "GAMEPADBUTTON_DPADUP", GAMEPADBUTTON_DPADUP },
                        { "GAMEPADBUTTON_DPADDOWN", GAMEPADBUTTON_DPADDOWN },
                        { "GAMEPADBUTTON_DPADLEFT", GAMEPADBUTTON_DPADLEFT },
                        { "GAMEPADBUTTON_DPADRIGHT", GAMEPADBUTTON_DPADRIGHT },
                        { "GAMEPADBUTTON_START", GAMEPADBUTTON_START },
                        { "GAMEPADBUTTON_BACK", GAMEPADBUTTON_BACK },
                        { "GAMEPADBUTTON_LTHUMB", GAMEPADBUTTON_LTHUMB },
                        { "GAMEPADBUTTON_RTHUMB", GAMEPADBUTTON_RTHUMB },
                        { "GAMEPADBUTTON_LSHOULDER", GAMEPADBUTTON_LSHOULDER },
                        { "GAMEPADBUTTON_RSHOULDER", GAMEPADBUTTON_RSHOULDER },
                        { "GAMEPADAXIS_RTRIGGER", GAMEPADAXIS_RTRIGGER },
                        { "GAMEPADAXIS_LTRIGGER", GAMEPADAXIS_LTRIGGER },
                        { "GAMEPADAXIS_RSTICK", GAMEPADAXIS_RSTICK },
                        { "GAMEPADAXIS_LSTICK", GAMEPADAXIS_LSTICK },
                    });
}

}
