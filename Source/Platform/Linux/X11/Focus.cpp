#include "Platform/Linux/Pump.h"
#include "Platform/Linux/X11/Events.h"
#include "Platform/Linux/X11/NativeWindow.h"

namespace Corvane::Platform
{

namespace
{

constexpr int ACTIVATION_TIME = 1000; // milliseconds that a window manager has to give the keyboard to a window

struct
{
    Id window = 0; // as the program was told
    Id wanted = 0; // asked for, and not confirmed yet
} focus;

void ChangeFocus(Id window, void (*tell)(const Message&))
{
    if (window == focus.window) return;
    const Id before = focus.window;
    focus.window = window;
    if (before) FocusInputMethod(before, false);
    if (window) FocusInputMethod(window, true);
    SelectRawMotion(window);
    if (before) tell({ .type = MessageType::FOCUS_LOST, .window = before });
    if (window && focus.window == window) tell({ .type = MessageType::FOCUS_GAINED, .window = window });
}

Id ReadFocus()
{
    ::Window window = 0;
    int revert;
    XGetInputFocus(GetConnection(), &window, &revert);
    return FindNative(window) ? window : 0;
}

// The manager may have refused.
void CheckActivation(Id window)
{
    if (focus.wanted != window) return;
    focus.wanted = 0;
    ChangeFocus(ReadFocus(), Post);
}

void RequestFocus(const NativeWindow& window)
{
    constexpr long application = 1;
    if (window.IsManaged() && ManagerKnows("_NET_ACTIVE_WINDOW"))
        SendClientMessage(GetRoot(), window.id, "_NET_ACTIVE_WINDOW", { application, long(GetInputTime()), 0 });
    else
        XSetInputFocus(GetConnection(), window.id, RevertToPointerRoot, CurrentTime);
}

void TakeFocus(Id id, void (*tell)(const Message&))
{
    const NativeWindow* const window = FindNative(id);
    if (!window || !window->shown) return;
    XRaiseWindow(GetConnection(), id);
    RequestFocus(*window);
    XFlush(GetConnection());
    focus.wanted = id;
    RunLater(id, ACTIVATION_TIME, CheckActivation);
    ChangeFocus(id, tell);
}

}

Id GetFocus()
{
    return focus.window;
}

void Activate(Id id)
{
    TakeFocus(id, Send);
}

void ActivateQuietly(Id id)
{
    TakeFocus(id, Post);
}

void RepeatActivation(const NativeWindow& window)
{
    if (focus.wanted == window.id) RequestFocus(window);
}

void HandleFocus(const XFocusChangeEvent& event)
{
    // While a key combination of the desktop is held, the keyboard is only borrowed.
    if (event.mode == NotifyGrab || event.mode == NotifyUngrab) return;
    const Id actual = ReadFocus();
    // A window that was given the keyboard may have lost it again since.
    const bool given = event.type == FocusIn && event.detail != NotifyPointer && event.window == focus.wanted;
    if (given || actual == focus.wanted) focus.wanted = 0;
    if (!focus.wanted) ChangeFocus(actual, Post);
}

void ForgetFocus(Id window)
{
    if (focus.window == window) focus.window = 0;
    if (focus.wanted == window) focus.wanted = 0;
}

}
