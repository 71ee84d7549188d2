#pragma once

#include "Platform/WindowSystem.h"

#include <X11/extensions/Xrandr.h>

namespace Corvane::Platform
{

std::vector<MonitorMode> GetModes(RROutput output);

}
