#include "Platform/Linux/X11/Events.h"
#include "Platform/Linux/X11/X11.h"

#include <X11/Xatom.h>

#include <algorithm>
#include <atomic>
#include <memory>

namespace Corvane::Platform
{

namespace
{

std::atomic<::Display*> connection = nullptr;
std::atomic<bool> lost = false, drawinglost = false;
std::atomic<::Display*> drawingconnection = nullptr;
std::atomic<unsigned> errors = 0, drawingerrors = 0;

std::atomic<unsigned>& GetErrors(::Display* display)
{
    return display && display == drawingconnection ? drawingerrors : errors;
}

int CountError(::Display* display, XErrorEvent*)
{
    ++GetErrors(display);
    return 0;
}

void LoseConnection(::Display*, void* flag)
{
    *static_cast<std::atomic<bool>*>(flag) = true;
}

::Display* Open(std::atomic<bool>& lostflag)
{
    XInitThreads();
    ::Display* const display = XOpenDisplay(nullptr);
    if (!display) return nullptr;
    XSetErrorHandler(CountError);
    XSetIOErrorHandler([](::Display*) { return 0; });
    XSetIOErrorExitHandler(display, LoseConnection, &lostflag); // Xlib would end the program
    return display;
}

::Display* Connect()
{
    ::Display* const display = Open(lost);
    if (!display) return nullptr;
    connection = display;
    ListenToServer(display);
    return display;
}

}

::Display* GetConnection()
{
    if (::Display* const display = connection) return display;
    [[maybe_unused]] static ::Display* const first = Connect(); // one attempt in the life of the program
    return connection;
}

::Display* GetOpenConnection()
{
    return lost ? nullptr : connection.load();
}

bool DropLostConnection()
{
    if (!lost || !connection) return false;
    connection = nullptr;
    return true;
}

::Display* GetDrawingConnection()
{
    static ::Display* const display = drawingconnection = Open(drawinglost);
    return drawinglost ? nullptr : display;
}

ErrorCheck::ErrorCheck(::Display* display) : display(display)
{
    Failed();
}

bool ErrorCheck::Failed()
{
    if (display) XSync(display, False);
    return GetErrors(display).exchange(0) != 0;
}

Property ReadProperty(::Window window, Atom name, bool remove, long limit)
{
    Property property;
    unsigned long count = 0, left = 0;
    unsigned char* data = nullptr;
    if (XGetWindowProperty(GetConnection(), window, name, 0, limit / 4, remove, AnyPropertyType, &property.type,
                           &property.format, &count, &left, &data) != Success)
        return {};
    const std::unique_ptr<unsigned char, decltype(&XFree)> owner(data, XFree);
    const size_t size = property.format == 32 ? sizeof(long) : property.format / 8;
    if (data && !left) property.bytes.assign(data, data + count * size);
    return property;
}

std::vector<long> ReadNumbers(::Window window, const char* name)
{
    const Property property = ReadProperty(window, GetAtom(name));
    return property.format == 32 ? property.As<long>() : std::vector<long>();
}

std::string ReadText(::Window window, const char* name)
{
    const Property property = ReadProperty(window, GetAtom(name));
    return property.format == 8 ? std::string(property.bytes.begin(), property.bytes.end()) : std::string();
}

void WriteNumbers(::Window window, const char* name, Atom type, const std::vector<long>& numbers)
{
    XChangeProperty(GetConnection(), window, GetAtom(name), type, 32, PropModeReplace,
                    reinterpret_cast<const unsigned char*>(numbers.data()), static_cast<int>(numbers.size()));
}

void WriteText(::Window window, const char* name, const std::string& text)
{
    XChangeProperty(GetConnection(), window, GetAtom(name), GetAtom("UTF8_STRING"), 8, PropModeReplace,
                    reinterpret_cast<const unsigned char*>(text.data()), static_cast<int>(text.size()));
}

::Window GetMessenger()
{
    static const ::Window messenger = []
    {
        XSetWindowAttributes attributes{};
        attributes.override_redirect = True;
        attributes.event_mask = PropertyChangeMask;
        return XCreateWindow(GetConnection(), GetRoot(), -1, -1, 1, 1, 0, 0, InputOnly, nullptr,
                             CWOverrideRedirect | CWEventMask, &attributes);
    }();
    return messenger;
}

bool HasManager()
{
    XWindowAttributes attributes;
    return XGetWindowAttributes(GetConnection(), GetRoot(), &attributes) &&
           (attributes.all_event_masks & SubstructureRedirectMask);
}

bool ManagerKnows(const char* hint)
{
    const std::vector<long> hints = HasManager() ? ReadNumbers(GetRoot(), "_NET_SUPPORTED") : std::vector<long>();
    return std::find(hints.begin(), hints.end(), static_cast<long>(GetAtom(hint))) != hints.end();
}

void SendClientMessage(::Window to, ::Window about, const char* type, const std::vector<long>& numbers)
{
    XEvent event{};
    event.xclient.type = ClientMessage;
    event.xclient.window = about;
    event.xclient.message_type = GetAtom(type);
    event.xclient.format = 32;
    std::copy_n(numbers.begin(), std::min<size_t>(numbers.size(), 5), event.xclient.data.l);
    const long mask = to == GetRoot() ? SubstructureRedirectMask | SubstructureNotifyMask : NoEventMask;
    XSendEvent(GetConnection(), to, False, mask, &event);
}

}
