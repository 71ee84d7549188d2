#pragma once

#include <cstdint>

namespace Corvane::Platform
{

enum GamePadButtons : std::uint16_t
{
    PAD_UP = 1 << 0, // the cross
    PAD_DOWN = 1 << 1,
    PAD_LEFT = 1 << 2,
    PAD_RIGHT = 1 << 3,
    PAD_START = 1 << 4,
    PAD_BACK = 1 << 5,
    PAD_LEFT_STICK = 1 << 6,
    PAD_RIGHT_STICK = 1 << 7,
    PAD_LEFT_SHOULDER = 1 << 8,
    PAD_RIGHT_SHOULDER = 1 << 9,
    PAD_A = 1 << 12, // the lower one of the four
    PAD_B = 1 << 13,
    PAD_X = 1 << 14,
    PAD_Y = 1 << 15,
};

/// What a game pad does at this moment. One that is not there reads as all zero.
struct GamePadState
{
    bool connected = false;
    std::uint16_t buttons = 0;                                 // GamePadButtons
    std::uint8_t lefttrigger = 0, righttrigger = 0;            // 255 is pressed
    std::int16_t leftx = 0, lefty = 0, rightx = 0, righty = 0; // up and right are positive
};

inline constexpr int MAXIMUM_GAME_PADS = 4;

/// A pad keeps its index until it is unplugged.
GamePadState ReadGamePad(int index);

/// Speeds of the strong left and the quick right motor; 0 stops them.
void RumbleGamePad(int index, std::uint16_t left, std::uint16_t right);

/// Where pads are read from in place of the machine's own; null goes back to those.
struct GamePadSource
{
    virtual ~GamePadSource() = default;
    virtual GamePadState Read(int index) = 0;
    virtual void Rumble(int index, std::uint16_t left, std::uint16_t right) = 0;
};
void SetGamePadSource(GamePadSource* source);

}
