#pragma once

#include "Platform/GamePad.h"

#include <libevdev/libevdev.h>

namespace Corvane::Platform
{

/// Whether an input device of the kernel is a game pad.
bool IsGamePad(const libevdev* device);

/// What a game pad does, whatever driver it has.
GamePadState TranslateGamePad(const libevdev* device);

}
