#include "Platform/Linux/Pump.h"
#include "Platform/Linux/Utf.h"
#include "Platform/Linux/X11/Events.h"
#include "Platform/Linux/X11/NativeWindow.h"

#include <X11/Xatom.h>
#include <X11/Xutil.h>
#include <X11/extensions/shape.h>
#include <X11/keysym.h>

#include <algorithm>
#include <set>

namespace Corvane::Platform
{

namespace
{

constexpr int MANAGER_ANSWER_TIME = 500; // milliseconds; it takes that long only on a busy machine

::Window CreateServerWindow(const NativeWindow& window)
{
    ::Display* const display = GetConnection();
    XSetWindowAttributes attributes{};
    attributes.background_pixel = BlackPixel(display, DefaultScreen(display)); // until it has a canvas
    attributes.bit_gravity = NorthWestGravity;
    attributes.override_redirect = window.popup;
    attributes.event_mask = ExposureMask | StructureNotifyMask | PropertyChangeMask | FocusChangeMask | KeyPressMask |
                            KeyReleaseMask | EnterWindowMask | LeaveWindowMask;
    ErrorCheck check;
    const ::Window id =
        XCreateWindow(display, window.child ? window.parent : GetRoot(), window.client.x, window.client.y,
                      window.client.width, window.client.height, 0, CopyFromParent, InputOutput, nullptr,
                      CWBackPixel | CWBitGravity | CWOverrideRedirect | CWEventMask, &attributes);
    return check.Failed() ? 0 : id;
}

// The manager tells before it shows the window, so that the frame gets the size that was asked for.
void AskForBorders(NativeWindow& window)
{
    if (!ManagerKnows("_NET_REQUEST_FRAME_EXTENTS")) return;
    SendClientMessage(GetRoot(), window.id, "_NET_REQUEST_FRAME_EXTENTS", {});
    WaitFor(MANAGER_ANSWER_TIME, [&] { return ReadBorders(window); });
}

// The manager tidies up behind a window that was hidden; what it is told before it has finished gets lost.
void WaitForWithdrawal(Id window)
{
    const auto iswithdrawn = [=]
    {
        const std::vector<long> state = ReadNumbers(window, "WM_STATE");
        return state.empty() || state[0] == WithdrawnState;
    };
    WaitFor(MANAGER_ANSWER_TIME, iswithdrawn);
}

std::multiset<Id> held;

void DestroyUnused(Id window)
{
    if (!FindNative(window) && !held.contains(window) && GetConnection()) XDestroyWindow(GetConnection(), window);
}

}

void HandleManagerMessage(const XClientMessageEvent& event)
{
    NativeWindow* const window = FindNative(event.window);
    if (!window || event.message_type != GetAtom("WM_PROTOCOLS")) return;
    const Atom protocol = event.data.l[0];
    if (protocol == GetAtom("WM_DELETE_WINDOW"))
        PostInput(*window, { .type = MessageType::CLOSE, .window = window->id });
    else if (protocol == GetAtom("_NET_WM_PING"))
        SendClientMessage(GetRoot(), GetRoot(), "WM_PROTOCOLS", std::vector<long>(event.data.l, event.data.l + 5));
    else if (protocol == GetAtom("_NET_WM_SYNC_REQUEST"))
        window->unfinishedresize = { static_cast<int>(event.data.l[3]), static_cast<unsigned>(event.data.l[2]) };
}

/// By another program: what the program closes itself it does not know any more. There is nobody left to ask.
void HandleDestroy(const XDestroyWindowEvent& event)
{
    if (!FindNative(event.window)) return;
    CloseWindow(event.window);
    Post({ .type = MessageType::CLOSE, .window = event.window });
}

Id OpenWindow(const WindowSpec& spec)
{
    if (!GetConnection()) return 0;
    NativeWindow window;
    window.parent = FindNative(spec.parent) ? spec.parent : 0;
    window.titled = spec.titled;
    window.resizable = spec.resizable;
    window.child = spec.child && window.parent;
    window.fullscreen = spec.fullscreen;
    window.popup = window.parent && !window.child && !spec.titled && !spec.fullscreen;
    window.client = LimitArea(spec.frame);
    window.id = CreateServerWindow(window);
    if (!window.id) return 0;

    NativeWindow& native = AddNative(window);
    SelectMouseEvents(native.id);
    WriteHints(native);
    if (spec.acceptfiles) WriteNumbers(native.id, "XdndAware", XA_ATOM, { 5 });
    SetTitle(native.id, spec.title);
    SetPointer(native.id, LoadPointer(PointerShape::ARROW));
    if (native.titled && native.IsManaged())
    {
        AskForBorders(native);
        native.client = native.ToClientArea(spec.frame);
        WriteSizeHints(native, native.client);
        XResizeWindow(GetConnection(), native.id, native.client.width, native.client.height);
    }
    return native.id;
}

void CloseWindow(Id id)
{
    NativeWindow* const window = FindNative(id);
    if (!window) return;
    HideWindow(id);
    CloseInputMethod(id);
    if (window->resizes) XSyncDestroyCounter(GetConnection(), window->resizes);
    RemoveNative(id);
    ForgetFocus(id);
    ForgetWindow(id);
    DestroyUnused(id);
}

void HoldWindow(Id id)
{
    held.insert(id);
}

void ReleaseWindow(Id id)
{
    held.erase(held.find(id));
    DestroyUnused(id);
}

void ShowWindow(Id id, bool activate)
{
    NativeWindow* const window = FindNative(id);
    if (!window) return;
    if (!window->shown)
    {
        if (window->IsManaged())
        {
            WaitForWithdrawal(id);
            WriteState(*window);
        }
        const long time = activate ? static_cast<long>(GetInputTime()) : 0; // 0: do not give it the keyboard
        if (!activate || time) WriteNumbers(id, "_NET_WM_USER_TIME", XA_CARDINAL, { time });
        XMapRaised(GetConnection(), id);
        window->shown = true;
        KeepQuiet(*window);
    }
    if (activate) Activate(id);
    XFlush(GetConnection()); // the program may have much to do before it pumps again
}

void HideWindow(Id id)
{
    NativeWindow* const window = FindNative(id);
    if (!window || !window->shown) return;
    window->shown = false;
    if (window->state == WindowState::MINIMIZED) window->state = WindowState::NORMAL;
    window->left = false;
    window->heldbuttons = 0; // so that it hears at once that the pointer leaves it now
    if (window->IsManaged())
        XWithdrawWindow(GetConnection(), id, DefaultScreen(GetConnection()));
    else
        XUnmapWindow(GetConnection(), id);
    XFlush(GetConnection());
    if (HasManager()) return;
    XDeleteProperty(GetConnection(), id, GetAtom("WM_STATE"));
    if (GetFocus() == id && window->parent) ActivateQuietly(window->parent);
}

void SetTitle(Id id, Text title)
{
    if (!FindNative(id)) return;
    const std::string text = ToUtf8(title);
    Xutf8SetWMProperties(GetConnection(), id, text.c_str(), text.c_str(), nullptr, 0, nullptr, nullptr, nullptr);
    WriteText(id, "_NET_WM_NAME", text);
}

void SetEnabled(Id id, bool enabled)
{
    NativeWindow* const window = FindNative(id);
    if (!window) return;
    window->enabled = enabled;
    if (!window->popup) return;
    if (enabled)
        XShapeCombineMask(GetConnection(), id, ShapeInput, 0, 0, 0, ShapeSet);
    else
        XShapeCombineRectangles(GetConnection(), id, ShapeInput, 0, 0, nullptr, 0, ShapeSet, Unsorted);
}

void SetParent(Id id, Id parent)
{
    NativeWindow* const window = FindNative(id);
    if (!window || id == parent) return;
    window->parent = FindNative(parent) ? parent : 0;
    if (window->child)
        XReparentWindow(GetConnection(), id, window->parent ? window->parent : GetRoot(), window->client.x,
                        window->client.y);
    else if (window->parent)
        XSetTransientForHint(GetConnection(), id, window->parent);
    else
        XDeleteProperty(GetConnection(), id, XA_WM_TRANSIENT_FOR);
}

void SetDarkFrame(Id id, bool dark)
{
    if (FindNative(id)) WriteText(id, "_GTK_THEME_VARIANT", dark ? "dark" : "light");
}

bool SetBlurBehind(Id id, bool blur)
{
    constexpr char region[] = "_KDE_NET_WM_BLUR_BEHIND_REGION";
    if (!FindNative(id) || !ReadProperty(GetRoot(), GetAtom(region)).type) return false;
    if (blur)
        WriteNumbers(id, region, XA_CARDINAL, {}); // no rectangles: all of it
    else
        XDeleteProperty(GetConnection(), id, GetAtom(region));
    return true;
}

void CaptureSuperKey(Id id, bool capture)
{
    NativeWindow* const window = FindNative(id);
    if (!window || window->capturessuper == capture) return;
    window->capturessuper = capture;
    const ::KeyCode key = XKeysymToKeycode(GetConnection(), XK_Super_L);
    if (capture)
        XGrabKey(GetConnection(), key, AnyModifier, id, True, GrabModeAsync, GrabModeAsync);
    else
        XUngrabKey(GetConnection(), key, AnyModifier, id);
}

void Invalidate(Id id, const Rect& area)
{
    const NativeWindow* const window = FindNative(id);
    if (!window) return;
    const Rect visible = Intersect(area, { 0, 0, window->client.width, window->client.height });
    if (visible != Rect()) RequestPaint(id, visible);
}

}
