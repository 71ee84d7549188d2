#pragma once

#include <X11/Xlib.h>

#include <functional>
#include <string>

namespace Corvane::Platform
{

/// Gets the contents of a selection; null when its owner has them in no such form.
using SelectionFunction = std::function<void(const std::string* contents)>;

/// Asks another program for what it holds. The answer comes while events are read, in one piece, however the program
/// sends it. The result names the transfer.
Atom RequestSelection(const char* selection, const char* form, Time time, SelectionFunction done);

size_t GetReceivedSize(Atom transfer); ///< of an answer that comes in parts
void CancelTransfer(Atom transfer);

}
