/*
 * Reads up to four controllers and turns their raw values into axes, held buttons and presses.
 * Each query goes through Poll, which brings the shared state of one controller up to date before
 * the answer is taken from it. A press is noted when a poll finds a button down that was up at the
 * poll before, and waits there until ButtonHit takes it, Flush drops it or the controller is gone.
 */
#include "GUI/GamePad.h"

#include "Files/System.h"
#include "Platform/GamePad.h"

#include <algorithm>
#include <array>
#include <cmath>

namespace Corvane
{

namespace
{

// The sixteen values from 512 to 527 stand for the bits 0 to 15 of the platform's button state;
// 522 and 523 have no name.
constexpr int FIRST_BUTTON = GAMEPADBUTTON_DPADUP, BUTTONS = 16;
constexpr int FIRST_AXIS = GAMEPADAXIS_RTRIGGER, AXES = 4;

constexpr int TRIGGER_REST = 30; // how far a trigger that nobody touches may read
constexpr int LEFT_REST = 7849, RIGHT_REST = 8689;

struct Controller
{
    bool connected = false;
    std::array<Vec2, AXES> axes;
    std::array<bool, BUTTONS> down{}, hit{};
};

/// Shared by all objects of a controller, so that a press is told once.
std::array<Controller, 4> controllers;

float ReadTrigger(int value)
{
    // 30 and less give 0, 255 gives 1, and 142 gives 112 / 225, about 0.5.
    return std::clamp(float(value - TRIGGER_REST) / (255 - TRIGGER_REST), 0.0f, 1.0f);
}

float ReadStick(int value, int rest)
{
    // Anything nearer to the centre than `rest` counts as centred. The clamp is needed because
    // 32767 / (32767 - 7849) would be about 1.3.
    return std::abs(value) < rest ? 0 : std::clamp(float(value) / (32767 - rest), -1.0f, 1.0f);
}

Controller& Poll(int index)
{
    // Also catches the -1 of an object that GetGamePads did not make.
    if (index < 0 || index >= int(controllers.size())) RuntimeError(u"Controller index out of range.");
    Controller& controller = controllers[index];
    const Platform::GamePadState pad = Platform::ReadGamePad(index);
    // Drops waiting presses too. A button that is held when the controller comes back counts as
    // pressed anew.
    if (!pad.connected) return controller = Controller();

    controller.connected = true;
    controller.axes[GAMEPADAXIS_RTRIGGER - FIRST_AXIS] = Vec2(ReadTrigger(pad.righttrigger));
    controller.axes[GAMEPADAXIS_LTRIGGER - FIRST_AXIS] = Vec2(ReadTrigger(pad.lefttrigger));
    controller.axes[GAMEPADAXIS_RSTICK - FIRST_AXIS] =
        Vec2(ReadStick(pad.rightx, RIGHT_REST), ReadStick(pad.righty, RIGHT_REST));
    controller.axes[GAMEPADAXIS_LSTICK - FIRST_AXIS] =
        Vec2(ReadStick(pad.leftx, LEFT_REST), ReadStick(pad.lefty, LEFT_REST));
    for (int i = 0; i < BUTTONS; ++i)
    {
        const bool down = pad.buttons >> i & 1;
        // Only the change from up to down counts, so a held button gives one press however often
        // it is polled.
        if (down && !controller.down[i]) controller.hit[i] = true;
        controller.down[i] = down;
    }
    return controller;
}

// GAMEPADBUTTON_A, 524, becomes bit 12.
int GetButtonBit(int button)
{
    const int bit = button - FIRST_BUTTON;
    if (bit < 0 || bit >= BUTTONS) RuntimeError(u"Button index out of range.");
    return bit;
}

}

std::vector<std::shared_ptr<GamePad>> GetGamePads()
{
    std::vector<std::shared_ptr<GamePad>> pads;
    for (size_t i = 0; i < controllers.size(); ++i)
    {
        auto pad = std::make_shared<GamePad>();
        // Must come before GetConnected, which polls by this index.
        pad->index = static_cast<int>(i);
        if (pad->GetConnected()) pads.push_back(pad);
    }
    return pads;
}

bool GamePad::ButtonDown(GamePadButton button)
{
    const Controller& controller = Poll(index);
    return controller.down[GetButtonBit(button)];
}

bool GamePad::ButtonHit(GamePadButton button)
{
    Controller& controller = Poll(index);
    // Takes the press of this button only; those of others keep waiting.
    return std::exchange(controller.hit[GetButtonBit(button)], false);
}

void GamePad::Flush()
{
    // `down` stays as it is, so a button still held is not taken for a new press at the next poll.
    if (index >= 0) controllers[index].hit = {};
}

Vec2 GamePad::GetAxisPosition(GamePadAxis axis)
{
    const Controller& controller = Poll(index);
    const int i = axis - FIRST_AXIS;
    if (i < 0 || i >= AXES) RuntimeError(u"Axis index out of range.");
    return controller.axes[i];
}

bool GamePad::GetConnected()
{
    return Poll(index).connected;
}

void GamePad::Rumble(float left, float right)
{
    // Negative values and NaN stop the motor; 0.5 becomes 32768 of 65535.
    const auto speed = [](float value) { return value > 0 ? uint16_t(std::lround(std::min(value, 1.0f) * 65535)) : 0; };
    if (index >= 0) Platform::RumbleGamePad(index, speed(left), speed(right));
}

}
