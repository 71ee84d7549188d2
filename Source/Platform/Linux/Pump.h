#pragma once

#include "Platform/WindowSystem.h"

#include <functional>

namespace Corvane::Platform
{

struct NativeWindow;

/// Queues a message. The newest motion or shape of a window replaces one that still waits.
void Post(const Message& message);

/// Queues input, unless the window is disabled or input does not count now.
void PostInput(const NativeWindow& window, const Message& message);

/// Hands a message over at once.
void Send(const Message& message);

/// Adds an area to what the window's next PAINT covers.
void RequestPaint(Id window, const Rect& area);

void ForgetWindow(Id window); ///< drops what waits for a window that goes away
void ForgetShape(Id window);  ///< drops what waits of its shape, because the program has set another

/// Calls a function with the window after some time; a call that waits already is put off.
void RunLater(Id window, int milliseconds, void (*task)(Id window));

/// Reads from the server until something has happened. Messages are queued, none is handed over. False after the time.
bool WaitFor(int milliseconds, const std::function<bool()>& happened);

}
