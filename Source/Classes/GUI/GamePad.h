#pragma once

#include "Core/Object.h"
#include "Math/Vectors/Vec2.h"

#include <vector>

namespace Corvane
{

enum GamePadButton : int32_t
{
    GAMEPADBUTTON_DPADUP = 512,
    GAMEPADBUTTON_DPADDOWN = 513,
    GAMEPADBUTTON_DPADLEFT = 514,
    GAMEPADBUTTON_DPADRIGHT = 515,
    GAMEPADBUTTON_START = 516,
    GAMEPADBUTTON_BACK = 517,
    GAMEPADBUTTON_LTHUMB = 518,
    GAMEPADBUTTON_RTHUMB = 519,
    GAMEPADBUTTON_LSHOULDER = 520,
    GAMEPADBUTTON_RSHOULDER = 521,
    GAMEPADBUTTON_A = 524,
    GAMEPADBUTTON_B = 525,
    GAMEPADBUTTON_X = 526,
    GAMEPADBUTTON_Y = 527,
};

enum GamePadAxis : int32_t
{
    GAMEPADAXIS_RTRIGGER = 8,
    GAMEPADAXIS_LTRIGGER = 9,
    GAMEPADAXIS_RSTICK = 10,
    GAMEPADAXIS_LSTICK = 11,
};

/// One of up to four game controllers.
///
///     for (auto& pad : GetGamePads())
///         if (pad->ButtonHit(GAMEPADBUTTON_A)) Jump(pad->GetAxisPosition(GAMEPADAXIS_LSTICK));
///
/// An unplugged controller reads as centred with no button down, and comes back when it is plugged in again.
class GamePad : public Object
{
public:
    bool ButtonDown(GamePadButton button);
    bool ButtonHit(GamePadButton button); ///< true once for each press
    void Flush();                         ///< forgets presses that nobody has asked for

    /// A stick's position, -1 to 1 and up positive; for a trigger both parts are 0 (free) to 1 (pressed).
    Vec2 GetAxisPosition(GamePadAxis axis);
    bool GetConnected();

    /// Speeds of the two motors, 0 to 1.
    void Rumble(float left, float right);

    static void BindClass(lua_State* L);

private:
    friend std::vector<std::shared_ptr<GamePad>> GetGamePads();

    int index = -1;
};

/// The controllers that are connected now.
std::vector<std::shared_ptr<GamePad>> GetGamePads();

}
