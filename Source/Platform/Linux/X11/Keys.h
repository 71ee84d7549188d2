#pragma once

#include <X11/Xlib.h>

namespace Corvane::Platform
{

/// The code (GUI/KeyCode.h) of a key, whatever the keyboard's language. 0 when it has none.
int ToKeyCode(const XKeyEvent& event);

}
