/*
 * Passes each event from the X server to the code for its subject. HandleEvent lets the input
 * method look first, then chooses by type; property changes and client messages are sorted
 * further, by window and by message type. ListenToServer has to run for a new connection, or
 * changes on the root window go unnoticed.
 */
#include "Platform/Linux/Pump.h"
#include "Platform/Linux/X11/Events.h"
#include "Platform/Linux/X11/NativeWindow.h"

namespace Corvane::Platform
{

namespace
{

void HandleExpose(const XExposeEvent& event)
{
    Invalidate(event.window, { event.x, event.y, event.width, event.height });
}

void HandleProperty(const XPropertyEvent& event)
{
    // The window and the kind of change tell the purpose. On the messenger, a new value is a part
    // of a selection being fetched and a deletion is the receipt for sent data. A deletion on a
    // foreign window comes from a clipboard reader.
    if (event.window == GetRoot())
        HandleDesktopProperty(event);
    else if (FindNative(event.window))
        HandleWindowProperty(event);
    else if (event.window == GetMessenger() && event.state == PropertyNewValue)
        HandlePartReceived(event);
    else if (event.window == GetMessenger())
        HandleDataTaken(event);
    else if (event.state == PropertyDelete)
        HandlePartTaken(event);
}

void HandleClientMessage(const XClientMessageEvent& event)
{
    // A handler returns true when the message was its own, even if it then dropped it, so the next
    // ones are not asked.
    if (!HandleDragMessage(event) && !HandleDataMessage(event)) HandleManagerMessage(event);
}

void HandleGenericEvent(XGenericEventCookie& event)
{
    // The data of such an event is fetched separately and must be freed after use.
    if (!XGetEventData(event.display, &event)) return;
    HandleMouse(event); // the only extension that sends them
    XFreeEventData(event.display, &event);
}

}

void ListenToServer(::Display* display)
{
    // This replaces the connection's earlier mask for the root window, so further events wanted
    // there belong in the same call.
    XSelectInput(display, DefaultRootWindow(display), PropertyChangeMask);
    OpenKeyboard(display);
    OpenMouse(display);
    OpenMonitors();
}

void HandleEvent(XEvent& event)
{
    // Comes before the filter, so that the input method can already use the first key.
    if (event.type == KeyPress) OpenInputMethod(event.xkey.window);
    XEvent original = event;
    const bool filtered = XFilterEvent(&event, 0); // an input method uses it, and may have changed it
    // Filtered keys are passed on too, in their original form, with the flag to say that their
    // text is not for the program. Other filtered events end here.
    if (event.type == KeyPress || event.type == KeyRelease) return HandleKey(original.xkey, filtered);
    if (filtered) return;
    switch (event.type)
    {
    case GenericEvent: return HandleGenericEvent(event.xcookie);
    case EnterNotify:
    case LeaveNotify: return HandleCrossing(event.xcrossing);
    case FocusIn:
    case FocusOut: return HandleFocus(event.xfocus);
    case Expose: return HandleExpose(event.xexpose);
    case ConfigureNotify: return HandleConfigure(event.xconfigure);
    case MapNotify: return HandleMap(event.xmap);
    case DestroyNotify: return HandleDestroy(event.xdestroywindow);
    case PropertyNotify: return HandleProperty(event.xproperty);
    case ClientMessage: return HandleClientMessage(event.xclient);
    case SelectionRequest: return HandleSelectionRequest(event.xselectionrequest);
    case SelectionNotify: return HandleSelectionNotify(event.xselection);
    case SelectionClear: return HandleSelectionClear(event.xselectionclear);
    case MappingNotify: XRefreshKeyboardMapping(&event.xmapping); return;
    }
}

}
