/*
 * Plays the other programs on the screen through X connections of its own, so that the windows
 * under test are reached through the server. The short functions open a Client, send a request and
 * sync before the connection closes. Clipboard and drag work run on separate threads, because both
 * sides must answer each other while the test handles its messages. Text travels in window
 * properties: the owner puts it on the requestor's window and then sends a SelectionNotify. In a
 * transfer by parts, the next part follows when the last has been deleted.
 */
#include "Tests/Platform/OtherProgram.h"

#include <X11/Xatom.h>
#include <X11/Xlib.h>
#include <X11/extensions/XTest.h>

#include <algorithm>
#include <chrono>
#include <functional>

namespace OtherProgram
{

namespace
{

using namespace std::chrono_literals;

/// A connection with one window, which hears of everything that matters here.
struct Client
{
    ::Display* display = XOpenDisplay(nullptr);
    ::Window root = DefaultRootWindow(display);
    ::Window window = XCreateSimpleWindow(display, root, 0, 0, 1, 1, 0, 0, 0);

    // Needed for text in parts, which shows as property changes on this window. Selection and
    // client messages come without a mask.
    Client() { XSelectInput(display, window, PropertyChangeMask); }
    // Closing the connection also destroys the window and gives up the selections it owns.
    ~Client() { XCloseDisplay(display); }

    Atom Name(const std::string& name) { return XInternAtom(display, name.c_str(), False); }

    /// Calls a function with each event until it returns true; false after the time.
    bool Listen(std::chrono::milliseconds time, const std::function<bool(XEvent&)>& hear)
    {
        // The time is checked between batches: pending events are drained first, then the thread
        // sleeps for 1 ms. XPending also sends requests that still wait in the output buffer.
        const auto end = std::chrono::steady_clock::now() + time;
        while (std::chrono::steady_clock::now() < end)
        {
            while (XPending(display))
            {
                XEvent event;
                XNextEvent(display, &event);
                if (hear(event)) return true;
            }
            std::this_thread::sleep_for(1ms);
        }
        return false;
    }

    std::string TakeProperty(Atom name, Atom& type)
    {
        int format;
        unsigned long count, left;
        unsigned char* data = nullptr;
        // Reading deletes the property, which tells a sender of parts to go on. The length counts
        // units of four bytes, so 1 << 24 allows 64 MiB.
        XGetWindowProperty(display, window, name, 0, 1 << 24, True, AnyPropertyType, &type, &format, &count, &left,
                           &data);
        // An INCR property holds a size instead of text, so it gives an empty string and the
        // caller has to look at type.
        const std::string bytes(reinterpret_cast<char*>(data), type == Name("INCR") ? 0 : count);
        if (data) XFree(data);
        return bytes;
    }

    void Put(::Window target, Atom name, Atom type, const std::string& bytes)
    {
        XChangeProperty(display, target, name, type, 8, PropModeReplace,
                        reinterpret_cast<const unsigned char*>(bytes.data()), static_cast<int>(bytes.size()));
    }

    void Tell(::Window target, ::Window about, const std::string& what, std::initializer_list<long> numbers)
    {
        XEvent event{};
        event.xclient.type = ClientMessage;
        event.xclient.window = about;
        event.xclient.message_type = Name(what);
        event.xclient.format = 32;
        // The event has room for five longs; those not given stay zero.
        std::copy(numbers.begin(), numbers.end(), event.xclient.data.l);
        // With these masks a message to the root reaches the window manager, while a mask of 0
        // sends it to the program that made the target.
        XSendEvent(display, target, False, target == root ? SubstructureRedirectMask | SubstructureNotifyMask : 0,
                   &event);
        XSync(display, False);
    }

    void Answer(const XSelectionRequestEvent& request, bool successful)
    {
        XEvent event{};
        event.xselection.type = SelectionNotify;
        event.xselection.requestor = request.requestor;
        event.xselection.selection = request.selection;
        event.xselection.target = request.target;
        // A property of 0 tells the requestor that it gets nothing.
        event.xselection.property = successful ? request.property : 0;
        XSendEvent(display, request.requestor, False, 0, &event);
        XSync(display, False);
    }

    void PutInParts(const XSelectionRequestEvent& request, const std::string& text)
    {
        constexpr size_t part = 1000;
        // Deletions on the requestor's window must be heard here. This has to come before the
        // first property is set, or a quick deletion could be missed.
        XSelectInput(display, request.requestor, PropertyChangeMask);
        // Xlib takes data of format 32 as longs, even where a long has eight bytes.
        const long size = static_cast<long>(text.size());
        XChangeProperty(display, request.requestor, request.property, Name("INCR"), 32, PropModeReplace,
                        reinterpret_cast<const unsigned char*>(&size), 1);
        Answer(request, true);
        size_t sent = 0;
        bool finished = false;
        Listen(2s,
               [&](XEvent& event)
               {
                   // A deletion asks for the next part. With 2500 bytes the parts are 1000, 1000,
                   // 500 and an empty one that marks the end; its deletion finishes the listening.
                   if (event.type != PropertyNotify || event.xproperty.state != PropertyDelete) return false;
                   if (finished) return true;
                   const std::string next = text.substr(std::min(sent, text.size()), part);
                   sent += next.size();
                   finished = next.empty();
                   Put(request.requestor, request.property, request.target, next);
                   XFlush(display);
                   return false;
               });
    }
};

}

void Reshape(Id window, const Rect& frame)
{
    Client client;
    XMoveResizeWindow(client.display, window, frame.x, frame.y, frame.width, frame.height);
    XSync(client.display, False);
}

void AskToClose(Id window)
{
    Client client;
    // The 2 names a task bar or pager as the source, and the 0 stands for no time.
    client.Tell(client.root, window, "_NET_CLOSE_WINDOW", { 0, 2 });
}

void Destroy(Id window)
{
    Client client;
    XDestroyWindow(client.display, window);
    XSync(client.display, False);
}

void TakeKeyboard()
{
    Client client;
    XSetInputFocus(client.display, None, RevertToNone, CurrentTime);
    XSync(client.display, False);
}

void TapKey(const std::string& symbol)
{
    Client client;
    // The symbol must be on the current keyboard, since the key is looked up in its mapping.
    const KeyCode key = XKeysymToKeycode(client.display, XStringToKeysym(symbol.c_str()));
    XTestFakeKeyEvent(client.display, key, True, CurrentTime);
    XTestFakeKeyEvent(client.display, key, False, CurrentTime);
    XSync(client.display, False);
}

void Disconnect(Id window)
{
    Client client;
    XKillClient(client.display, window);
    XSync(client.display, False);
}

std::future<std::string> ReadClipboard(const std::string& form)
{
    return std::async(std::launch::async,
                      [form]
                      {
                          Client client;
                          const Atom place = client.Name("PLACE");
                          XConvertSelection(client.display, client.Name("CLIPBOARD"), client.Name(form), place,
                                            client.window, CurrentTime);
                          std::string text;
                          bool inparts = false;
                          client.Listen(3s,
                                        [&](XEvent& event)
                                        {
                                            Atom type = 0;
                                            if (event.type == SelectionNotify)
                                            {
                                                // A refusal leaves text empty and type 0, which ends
                                                // the wait with an empty result. With INCR, taking
                                                // the property has already asked for the first part.
                                                if (event.xselection.property) text = client.TakeProperty(place, type);
                                                inparts = type == client.Name("INCR");
                                                return !inparts;
                                            }
                                            // Deleting a property raises an event too, so just the
                                            // new values count.
                                            if (!inparts || event.type != PropertyNotify ||
                                                event.xproperty.state != PropertyNewValue)
                                                return false;
                                            const std::string part = client.TakeProperty(place, type);
                                            text += part;
                                            return part.empty();
                                        });
                          return text;
                      });
}

// Returns when the thread has claimed the clipboard, so a test can paste at once. The flags are
// declared before the thread and must stay so, because Run uses them as soon as it starts.
Clipboard::Clipboard(std::string text, Manner manner)
    : thread([this, text = std::move(text), manner] { Run(text, manner); })
{
    while (!ready) std::this_thread::yield();
}

Clipboard::~Clipboard()
{
    // Run looks at this after each 10 ms of listening, but a transfer in parts can hold it up for
    // about two seconds.
    stop = true;
    thread.join();
}

void Clipboard::Run(std::string text, Manner manner)
{
    Client client;
    XSetSelectionOwner(client.display, client.Name("CLIPBOARD"), client.window, CurrentTime);
    XSync(client.display, False);
    ready = true;
    while (!stop)
        client.Listen(10ms,
                      [&](XEvent& event)
                      {
                          if (event.type != SelectionRequest || manner == SILENT) return false;
                          const XSelectionRequestEvent& request = event.xselectionrequest;
                          // One form is offered, depending on the manner; a request for another is
                          // answered with a refusal.
                          const bool known =
                              request.target == (manner == OLD_FORM ? XA_STRING : client.Name("UTF8_STRING"));
                          if (known && manner == IN_PARTS)
                          {
                              client.PutInParts(request, text);
                              return false;
                          }
                          if (known) client.Put(request.requestor, request.property, request.target, text);
                          client.Answer(request, known);
                          return false;
                      });
}

std::future<bool> DropFiles(Id window, Point screen, const std::string& list)
{
    return std::async(
        std::launch::async,
        [=]
        {
            Client client;
            const long source = static_cast<long>(client.window), target = static_cast<long>(window);
            const long form = static_cast<long>(client.Name("text/uri-list"));
            XSetSelectionOwner(client.display, client.Name("XdndSelection"), client.window, CurrentTime);
            // The protocol version, 5, sits in the top byte of the second number, and the offered
            // form follows.
            client.Tell(target, target, "XdndEnter", { source, 5l << 24, form, 0, 0 });
            // The position packs x above the lower 16 bits and y into them: 300,250 becomes 300 *
            // 65536 + 250 = 19661050.
            client.Tell(target, target, "XdndPosition",
                        { source, 0, long(screen.x) << 16 | screen.y, 0, long(client.Name("XdndActionCopy")) });
            bool welcome = false;
            client.Listen(2s,
                          [&](XEvent& event)
                          {
                              if (event.type != ClientMessage) return false;
                              // The lowest bit of the second number is the window's yes or no.
                              welcome = event.xclient.data.l[1] & 1;
                              return true;
                          });
            client.Tell(target, target, welcome ? "XdndDrop" : "XdndLeave", { source, 0, 0, 0, 0 });
            bool taken = false;
            // The window fetches the list through the selection before it reports XdndFinished, so
            // its requests must be served during this wait.
            const auto hear = [&](XEvent& event)
            {
                if (event.type == SelectionRequest)
                {
                    const XSelectionRequestEvent& request = event.xselectionrequest;
                    client.Put(request.requestor, request.property, request.target, list);
                    client.Answer(request, true);
                }
                if (event.type != ClientMessage || event.xclient.message_type != client.Name("XdndFinished"))
                    return false;
                taken = event.xclient.data.l[1] & 1;
                return true;
            };
            // After a refusal there is no wait, and running out of time counts as not taken.
            return welcome && client.Listen(2s, hear) && taken;
        });
}

}
