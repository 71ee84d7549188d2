#include "Platform/Clock.h"
#include "Platform/Linux/Pump.h"
#include "Platform/Linux/X11/Events.h"
#include "Platform/Linux/X11/NativeWindow.h"

#include <algorithm>
#include <utility>

namespace Corvane::Platform
{

namespace
{

// Milliseconds
constexpr int ANSWER_TIME = 1000;  // that a window manager has for a first answer
constexpr int SETTLING_TIME = 150; // without news, after which it has finished, or a drag may be over
constexpr double QUIET_TIME = 300;

Rect ReadClientArea(const NativeWindow& window)
{
    XWindowAttributes attributes;
    if (!XGetWindowAttributes(GetConnection(), window.id, &attributes)) return window.client;
    Rect client{ attributes.x, attributes.y, attributes.width, attributes.height };
    ::Window unused;
    if (!window.child)
        XTranslateCoordinates(GetConnection(), window.id, GetRoot(), 0, 0, &client.x, &client.y, &unused);
    return client;
}

void ChangeShape(NativeWindow& window, const Rect& client, void (*tell)(const Message&))
{
    const Id id = window.id;
    const Rect before = window.client;
    window.client = client;
    const Rect frame = window.GetFrame();
    if (before.x != client.x || before.y != client.y)
        tell({ .type = MessageType::MOVE, .window = id, .position = { frame.x, frame.y } });
    if (!FindNative(id)) return; // closed by who was told
    if (before.width != client.width || before.height != client.height) tell(MakeSizeMessage(window));
}

// The window manager gave the window another shape than the program asked for, or refused to change it.
void AcceptShape(Id id)
{
    NativeWindow* const window = FindNative(id);
    if (!window) return;
    window->wantedframe.reset();
    if (std::exchange(window->awaited, {}) && window->shown) RefreshShape(*window);
}

// Gives the client area that belongs to the frame.
Rect AskForFrame(NativeWindow& window, const Rect& frame)
{
    const Rect client = window.ToClientArea(frame);
    if (!window.child) WriteSizeHints(window, client);
    const Borders& borders = window.borders; // the server takes the frame's corner, but the client area's size
    XMoveResizeWindow(GetConnection(), window.id, client.x - borders.left, client.y - borders.top, client.width,
                      client.height);
    XFlush(GetConnection());
    if (!window.IsManaged() || !HasManager()) return client; // the server obeys at once
    window.wantedframe = frame;
    window.awaited = client;
    RunLater(window.id, ANSWER_TIME, AcceptShape);
    return client;
}

bool IsMouseHeld()
{
    ::Window root, child;
    int unused;
    unsigned mask = 0;
    XQueryPointer(GetConnection(), GetRoot(), &root, &child, &unused, &unused, &unused, &unused, &mask);
    return mask & (Button1Mask | Button2Mask | Button3Mask);
}

void EndReshape(Id id)
{
    NativeWindow* const window = FindNative(id);
    if (!window || !window->reshaping) return;
    if (IsMouseHeld())
    {
        RunLater(id, SETTLING_TIME, EndReshape);
        return;
    }
    window->reshaping = false;
    Post({ .type = MessageType::RESHAPE_END, .window = id });
}

// No event tells when the user begins to drag: the first change that nobody asked for does.
void NoticeReshape(NativeWindow& window)
{
    if (!window.titled || GetMilliseconds() < window.quietuntil) return;
    if (!window.reshaping) Post({ .type = MessageType::RESHAPE_BEGIN, .window = window.id });
    window.reshaping = true;
    RunLater(window.id, SETTLING_TIME, EndReshape);
}

}

Message MakeSizeMessage(const NativeWindow& window)
{
    return { .type = window.state == WindowState::MAXIMIZED ? MessageType::MAXIMIZE : MessageType::SIZE,
             .window = window.id,
             .area = { 0, 0, window.client.width, window.client.height } };
}

void KeepQuiet(NativeWindow& window)
{
    window.quietuntil = GetMilliseconds() + QUIET_TIME;
}

void RefreshBorders(NativeWindow& window)
{
    const Rect before = window.GetFrame();
    ReadBorders(window);
    const Rect frame = window.GetFrame();
    if (frame == before) return;
    if (window.wantedframe)
        ChangeShape(window, AskForFrame(window, *window.wantedframe), Post);
    else if (frame.x != before.x || frame.y != before.y)
        Post({ .type = MessageType::MOVE, .window = window.id, .position = { frame.x, frame.y } });
}

void RefreshShape(NativeWindow& window)
{
    if (window.IsManaged()) RefreshBorders(window);
    if (window.wantedframe && window.awaited) return; // another shape is on its way
    window.awaited.reset();
    ChangeShape(window, ReadClientArea(window), Post);
}

void HandleConfigure(const XConfigureEvent& event)
{
    NativeWindow* const window = FindNative(event.window);
    if (!window || !window->shown) return;
    const Rect client = ReadClientArea(*window);
    if (window->awaited)
    {
        if (client == *window->awaited) window->awaited.reset();
        RunLater(window->id, SETTLING_TIME, AcceptShape);
        return;
    }
    if (client == window->client) return;
    NoticeReshape(*window);
    RefreshShape(*window);
}

void FinishResizes()
{
    for (const Id id : GetNatives())
    {
        NativeWindow& window = *FindNative(id);
        if (window.unfinishedresize) XSyncSetCounter(GetConnection(), window.resizes, *window.unfinishedresize);
        window.unfinishedresize.reset();
    }
}

void SetFrame(Id id, const Rect& frame)
{
    NativeWindow* const window = FindNative(id);
    if (!window) return;
    const Rect client = AskForFrame(*window, frame);
    ForgetShape(id);
    ChangeShape(*window, client, Send);
}

Rect GetFrame(Id id)
{
    const NativeWindow* const window = FindNative(id);
    return window ? window->GetFrame() : Rect();
}

Point GetClientSize(Id id)
{
    const NativeWindow* const window = FindNative(id);
    return window ? Point{ window->client.width, window->client.height } : Point();
}

void SetMinSize(Id id, Point size)
{
    NativeWindow* const window = FindNative(id);
    if (!window || window->child) return;
    window->minsize = size;
    WriteSizeHints(*window, window->client);
}

Point ToScreen(Id id, Point point)
{
    for (const NativeWindow* window = FindNative(id); window;
         window = window->child ? FindNative(window->parent) : nullptr)
        point = { point.x + window->client.x, point.y + window->client.y };
    return point;
}

Point ToClient(Id id, Point point)
{
    const Point origin = ToScreen(id, {});
    return { point.x - origin.x, point.y - origin.y };
}

Id GetWindowAt(Point screen)
{
    if (!GetConnection()) return 0;
    Id found = 0;
    ::Window inner = GetRoot();
    while (inner)
    {
        if (FindNative(inner)) found = inner;
        const ::Window outer = inner;
        int x, y;
        if (!XTranslateCoordinates(GetConnection(), GetRoot(), outer, screen.x, screen.y, &x, &y, &inner)) break;
    }
    return found;
}

}
