#include "Platform/Linux/Pump.h"
#include "Platform/Linux/X11/Events.h"
#include "Platform/Linux/X11/NativeWindow.h"

#include <X11/Xutil.h>

#include <algorithm>

namespace Corvane::Platform
{

namespace
{

void ChangeState(NativeWindow& window, WindowState state)
{
    const WindowState before = window.state;
    if (state == before) return;
    window.state = state;
    if (state == WindowState::MAXIMIZED) window.wantedframe.reset(); // these borders belong to another shape
    KeepQuiet(window);
    if (state == WindowState::MINIMIZED)
    {
        Post({ .type = MessageType::MINIMIZE, .window = window.id });
        return;
    }
    const Rect client = window.client;
    if (before != WindowState::MINIMIZED) RefreshShape(window); // which tells of the new size
    if (window.client.width == client.width && window.client.height == client.height) Post(MakeSizeMessage(window));
}

void ReadState(NativeWindow& window)
{
    const std::vector<long> iconic = ReadNumbers(window.id, "WM_STATE");
    if (iconic.empty() || iconic[0] == WithdrawnState) return;
    const std::vector<long> states = ReadNumbers(window.id, "_NET_WM_STATE");
    const auto has = [&](const char* state)
    { return std::find(states.begin(), states.end(), static_cast<long>(GetAtom(state))) != states.end(); };
    const bool maximized = has("_NET_WM_STATE_MAXIMIZED_VERT") && has("_NET_WM_STATE_MAXIMIZED_HORZ");
    ChangeState(window, iconic[0] == IconicState ? WindowState::MINIMIZED
                        : maximized              ? WindowState::MAXIMIZED
                                                 : WindowState::NORMAL);
}

void AskManager(const NativeWindow& window, WindowState state)
{
    ::Display* const display = GetConnection();
    const bool maximize = state == WindowState::MAXIMIZED;
    if (state == WindowState::MINIMIZED)
        XIconifyWindow(display, window.id, DefaultScreen(display));
    else
    {
        if (window.state == WindowState::MINIMIZED) XMapWindow(display, window.id);
        SendClientMessage(GetRoot(), window.id, "_NET_WM_STATE",
                          { maximize, static_cast<long>(GetAtom("_NET_WM_STATE_MAXIMIZED_VERT")),
                            static_cast<long>(GetAtom("_NET_WM_STATE_MAXIMIZED_HORZ")), 1 });
    }
    XFlush(display);
}

Rect GetWorkArea(Id window)
{
    const Id wanted = GetMonitorOf(window);
    for (const Monitor& monitor : GetMonitors())
        if (monitor.id == wanted) return monitor.workarea;
    return {};
}

// Other programs read it to restore a minimized window.
void WriteIconicState(Id window, long state)
{
    WriteNumbers(window, "WM_STATE", GetAtom("WM_STATE"), { state, 0 });
}

// Does what a window manager would.
void ActAsManager(NativeWindow& window, WindowState state)
{
    const Id id = window.id;
    if (window.state == WindowState::NORMAL) window.normalframe = window.GetFrame();
    window.state = state;
    if (state == WindowState::MINIMIZED)
    {
        WriteIconicState(id, IconicState);
        XUnmapWindow(GetConnection(), id);
        XFlush(GetConnection());
        Send({ .type = MessageType::MINIMIZE, .window = id });
        return;
    }
    WriteIconicState(id, NormalState);
    XMapRaised(GetConnection(), id);
    XFlush(GetConnection());
    const Rect frame = state == WindowState::MAXIMIZED ? GetWorkArea(id) : window.normalframe;
    if (frame == window.GetFrame())
        Send(MakeSizeMessage(window));
    else
        SetFrame(id, frame);
}

}

void HandleWindowProperty(const XPropertyEvent& event)
{
    NativeWindow* const window = FindNative(event.window);
    if (!window || !window->shown || event.state == PropertyDelete) return;
    if (event.atom == GetAtom("_NET_FRAME_EXTENTS"))
        RefreshBorders(*window);
    else if ((event.atom == GetAtom("WM_STATE") || event.atom == GetAtom("_NET_WM_STATE")) && HasManager())
        ReadState(*window);
}

void HandleMap(const XMapEvent& event)
{
    NativeWindow* const window = FindNative(event.window);
    if (!window) return;
    XWindowAttributes now; // the program may have taken it off the screen again
    const bool mapped = XGetWindowAttributes(GetConnection(), window->id, &now) && now.map_state != IsUnmapped;
    if (mapped && window->state == WindowState::MINIMIZED && !HasManager()) // restored by another program
    {
        WriteIconicState(window->id, NormalState);
        ChangeState(*window, WindowState::NORMAL);
    }
    RepeatActivation(*window);
}

void SetState(Id id, WindowState state)
{
    NativeWindow* const window = FindNative(id);
    if (!window || window->state == state || window->child) return;
    ShowWindow(id, false);
    window->wantedframe.reset();
    if (window->IsManaged() && ManagerKnows("_NET_WM_STATE_MAXIMIZED_VERT"))
        AskManager(*window, state);
    else
        ActAsManager(*window, state);
}

}
