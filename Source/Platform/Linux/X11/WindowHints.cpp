#include "Platform/Linux/X11/NativeWindow.h"

#include <X11/Xatom.h>
#include <X11/Xutil.h>
#include <unistd.h>

#include <algorithm>

namespace Corvane::Platform
{

namespace
{

void WriteDecorationHints(const NativeWindow& window)
{
    enum : long
    {
        FUNCTIONS = 1,
        DECORATIONS = 2,
        ALL = 1,
        MOVE_AND_CLOSE = 4 | 32,
        BORDER_TITLE_MENU = 2 | 8 | 16,
    };
    const long functions = window.resizable ? ALL : MOVE_AND_CLOSE;
    const long decorations = window.resizable ? ALL : BORDER_TITLE_MENU;
    WriteNumbers(window.id, "_MOTIF_WM_HINTS", GetAtom("_MOTIF_WM_HINTS"),
                 { FUNCTIONS | DECORATIONS, functions, window.titled ? decorations : 0, 0, 0 });
}

}

void WriteHints(NativeWindow& window)
{
    ::Display* const display = GetConnection();
    char name[] = "corvane", topclass[] = "CORVANE_WINDOW_CLASS", subclass[] = "CORVANE_SUBWINDOW_CLASS";
    XClassHint classes{ name, window.parent ? subclass : topclass };
    XSetClassHint(display, window.id, &classes);
    if (window.child) return;

    WriteSizeHints(window, window.client);
    WriteDecorationHints(window);
    if (window.parent) XSetTransientForHint(display, window.id, window.parent);
    const char* const type = window.popup    ? "_NET_WM_WINDOW_TYPE_POPUP_MENU"
                             : window.parent ? "_NET_WM_WINDOW_TYPE_DIALOG"
                                             : "_NET_WM_WINDOW_TYPE_NORMAL";
    WriteNumbers(window.id, "_NET_WM_WINDOW_TYPE", XA_ATOM, { static_cast<long>(GetAtom(type)) });
    WriteNumbers(window.id, "_NET_WM_PID", XA_CARDINAL, { getpid() });
    if (window.fullscreen) WriteNumbers(window.id, "_NET_WM_BYPASS_COMPOSITOR", XA_CARDINAL, { 1 });

    std::vector<Atom> protocols{ GetAtom("WM_DELETE_WINDOW"), GetAtom("_NET_WM_PING") };
    int major, minor;
    if (window.IsManaged() && XSyncInitialize(display, &major, &minor))
    {
        window.resizes = XSyncCreateCounter(display, XSyncValue{ 0, 0 });
        WriteNumbers(window.id, "_NET_WM_SYNC_REQUEST_COUNTER", XA_CARDINAL, { static_cast<long>(window.resizes) });
        protocols.push_back(GetAtom("_NET_WM_SYNC_REQUEST"));
    }
    XSetWMProtocols(display, window.id, protocols.data(), static_cast<int>(protocols.size()));
}

void WriteSizeHints(const NativeWindow& window, const Rect& client)
{
    XSizeHints hints{};
    hints.flags = USPosition | PPosition | PWinGravity;
    hints.win_gravity = NorthWestGravity;
    if (!window.fullscreen)
    {
        const Rect smallest = window.ToClientArea({ 0, 0, window.minsize.x, window.minsize.y });
        hints.flags |= PMinSize;
        hints.min_width = window.resizable ? smallest.width : client.width;
        hints.min_height = window.resizable ? smallest.height : client.height;
        if (!window.resizable) hints.flags |= PMaxSize;
        hints.max_width = client.width;
        hints.max_height = client.height;
    }
    XSetWMNormalHints(GetConnection(), window.id, &hints);
}

void WriteState(const NativeWindow& window)
{
    std::vector<long> states;
    const auto add = [&](const char* state) { states.push_back(static_cast<long>(GetAtom(state))); };
    if (window.fullscreen) add("_NET_WM_STATE_FULLSCREEN");
    if (window.state == WindowState::MAXIMIZED)
    {
        add("_NET_WM_STATE_MAXIMIZED_VERT");
        add("_NET_WM_STATE_MAXIMIZED_HORZ");
    }
    WriteNumbers(window.id, "_NET_WM_STATE", XA_ATOM, states);
}

bool ReadBorders(NativeWindow& window)
{
    const std::vector<long> sides = ReadNumbers(window.id, "_NET_FRAME_EXTENTS");
    const auto isplausible = [](long side) { return side >= 0 && side < 1000; };
    if (sides.size() != 4 || !std::all_of(sides.begin(), sides.end(), isplausible)) return false;
    window.borders = { int(sides[0]), int(sides[1]), int(sides[2]), int(sides[3]) };
    return true;
}

}
