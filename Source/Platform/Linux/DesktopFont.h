#pragma once

#include <cairo.h>

#include <string>
#include <string_view>

namespace Corvane::Platform
{

/// What the desktop's settings daemon (XSETTINGS) says; empty when there is none or it does not know the name.
std::string GetDesktopSetting(std::string_view name);

/// Smoothing, hinting and the order of subpixels as the desktop wants them; without a wish, fontconfig decides.
void ApplyDesktopRendering(cairo_font_options_t* options);

}
