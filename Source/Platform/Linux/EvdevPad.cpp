/*
 * Translates what libevdev knows of a device at the moment into a GamePadState. It handles no
 * events and keeps nothing between calls, so the caller has to feed the device's events to
 * libevdev first. TranslateGamePad collects the buttons as bits and scales sticks and triggers by
 * the range the device reports, while choosing the axes by which of them exist.
 */
#include "Platform/Linux/EvdevPad.h"

#include <algorithm>

namespace Corvane::Platform
{

namespace
{

struct Button
{
    unsigned code;
    std::uint16_t bit;
};

// The left and the upper button are missing here because their codes depend on the maker;
// GetUpperButtons adds them.
constexpr Button BUTTONS[] = {
    { BTN_DPAD_UP, PAD_UP },        { BTN_DPAD_DOWN, PAD_DOWN },
    { BTN_DPAD_LEFT, PAD_LEFT },    { BTN_DPAD_RIGHT, PAD_RIGHT },
    { BTN_START, PAD_START },       { BTN_SELECT, PAD_BACK },
    { BTN_THUMBL, PAD_LEFT_STICK }, { BTN_THUMBR, PAD_RIGHT_STICK },
    { BTN_TL, PAD_LEFT_SHOULDER },  { BTN_TR, PAD_RIGHT_SHOULDER },
    { BTN_SOUTH, PAD_A },           { BTN_EAST, PAD_B },
};

int GetValue(const libevdev* device, unsigned type, unsigned code)
{
    return libevdev_get_event_value(device, type, code); // 0 when it has none
}

bool HasAxis(const libevdev* device, unsigned code)
{
    return libevdev_has_event_code(device, EV_ABS, code);
}

// Where an axis stands between its ends, 0 to 1.
double GetPart(const libevdev* device, unsigned code)
{
    const input_absinfo* const range = libevdev_get_abs_info(device, code);
    // An axis without a proper range counts as 0, which also avoids a division by zero.
    if (!range || range->maximum <= range->minimum) return 0;
    // Computed as double, since the difference of two int ends can overflow.
    const double part =
        (double(GetValue(device, EV_ABS, code)) - range->minimum) / (double(range->maximum) - range->minimum);
    return std::clamp(part, 0.0, 1.0);
}

std::int16_t GetStick(const libevdev* device, unsigned code, bool reversed)
{
    // Has to come first: a missing axis has the part 0, which would become -32768, a stick pushed
    // to its end.
    if (!HasAxis(device, code)) return 0;
    const double part = reversed ? 1 - GetPart(device, code) : GetPart(device, code);
    // The middle, 0.5, becomes 0. The upper end would be 32768, one more than fits, hence the
    // clamp.
    return static_cast<std::int16_t>(std::clamp(part * 65536 - 32768, -32768.0, 32767.0));
}

std::uint8_t GetTrigger(const libevdev* device, unsigned axis, unsigned button)
{
    // Adding 0.5 rounds to the nearest number: half pressed gives 128. A trigger that is only a
    // button knows just 0 and 255.
    if (HasAxis(device, axis)) return static_cast<std::uint8_t>(GetPart(device, axis) * 255 + 0.5);
    return GetValue(device, EV_KEY, button) ? 255 : 0;
}

// Most drivers name the left and the upper button by the letters on them, those of two makers by their place.
std::uint16_t GetUpperButtons(const libevdev* device)
{
    constexpr int playstation = 0x054C, nintendo = 0x057E;
    const int maker = libevdev_get_id_vendor(device);
    const bool byplace = maker == playstation || maker == nintendo;
    // The kernel gives BTN_X the same code as BTN_NORTH and BTN_Y the same as BTN_WEST, so the two
    // choices are exactly swapped.
    const unsigned left = byplace ? BTN_WEST : BTN_X, upper = byplace ? BTN_NORTH : BTN_Y;
    return (GetValue(device, EV_KEY, left) ? PAD_X : 0) | (GetValue(device, EV_KEY, upper) ? PAD_Y : 0);
}

}

bool IsGamePad(const libevdev* device)
{
    return libevdev_has_event_code(device, EV_KEY, BTN_GAMEPAD) && HasAxis(device, ABS_X) && HasAxis(device, ABS_Y);
}

GamePadState TranslateGamePad(const libevdev* device)
{
    GamePadState state;
    state.connected = true;
    // This assigns, so it must stand before the lines that add bits.
    state.buttons = GetUpperButtons(device);
    for (const Button& button : BUTTONS)
        if (GetValue(device, EV_KEY, button.code)) state.buttons |= button.bit;
    // A direction pad may report as a hat, with -1, 0 or 1 on each axis, instead of as buttons;
    // both ways set the same bits.
    const int x = GetValue(device, EV_ABS, ABS_HAT0X), y = GetValue(device, EV_ABS, ABS_HAT0Y);
    if (x) state.buttons |= x < 0 ? PAD_LEFT : PAD_RIGHT;
    if (y) state.buttons |= y < 0 ? PAD_UP : PAD_DOWN;

    // Where the second stick has no axes of its own, it lies on those of the triggers.
    const bool usual = HasAxis(device, ABS_RX);
    state.leftx = GetStick(device, ABS_X, false);
    // The kernel counts downwards on vertical axes, the state upwards.
    state.lefty = GetStick(device, ABS_Y, true);
    state.rightx = GetStick(device, usual ? ABS_RX : ABS_Z, false);
    state.righty = GetStick(device, usual ? ABS_RY : ABS_RZ, true);
    state.lefttrigger = GetTrigger(device, usual ? ABS_Z : ABS_BRAKE, BTN_TL2);
    state.righttrigger = GetTrigger(device, usual ? ABS_RZ : ABS_GAS, BTN_TR2);
    return state;
}

}
