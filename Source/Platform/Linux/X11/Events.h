#pragma once

#include "Platform/Types.h"

#include <X11/Xlib.h>

namespace Corvane::Platform
{

struct NativeWindow;

/// Asks a new connection for the events that belong to no window of the program.
void ListenToServer(::Display* display);

/// Turns an event into messages. Each subject looks at the events that concern it.
void HandleEvent(XEvent& event);

// Windows
void HandleConfigure(const XConfigureEvent& event);
void HandleMap(const XMapEvent& event);
void HandleDestroy(const XDestroyWindowEvent& event);
void HandleWindowProperty(const XPropertyEvent& event);
void HandleManagerMessage(const XClientMessageEvent& event);

// Focus
void HandleFocus(const XFocusChangeEvent& event);
void RepeatActivation(const NativeWindow& window); ///< it can have the keyboard only once it is on the screen
void ActivateQuietly(Id window);                   ///< tells of it later: a window that closes must meet no listener
void ForgetFocus(Id window);

// Keyboard
void OpenKeyboard(::Display* display);
void HandleKey(XKeyEvent& event, bool filtered); ///< filtered: an input method keeps the text
void OpenInputMethod(Id window);                 ///< takes its time, so it waits for the first key
void FocusInputMethod(Id window, bool focused);
void CloseInputMethod(Id window);

// Mouse
void OpenMouse(::Display* display);
void SelectMouseEvents(::Window window);
void SelectRawMotion(bool wanted); ///< of the mouse itself, wherever the pointer is
void HandleMouse(const XGenericEventCookie& event);
void HandleCrossing(const XCrossingEvent& event);
std::uint64_t GetInputTime(); ///< of the last key or button, on the server's clock
void SetInputTime(std::uint64_t time);

// Selections
void HandleSelectionRequest(const XSelectionRequestEvent& event);
void HandleSelectionNotify(const XSelectionEvent& event);
void HandleSelectionClear(const XSelectionClearEvent& event);
void HandlePartReceived(const XPropertyEvent& event);
void HandlePartTaken(const XPropertyEvent& event); ///< by a program that fetches the clipboard

// Data from other programs
bool HandleDragMessage(const XClientMessageEvent& event);
bool HandleDataMessage(const XClientMessageEvent& event);
void HandleDataTaken(const XPropertyEvent& event);

// Monitors
void OpenMonitors();
void HandleDesktopProperty(const XPropertyEvent& event);

}
