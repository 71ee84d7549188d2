/*
 * Hands a number and a block of bytes to a window, in this program or in another one that
 * understands the message. For a foreign window, SendData stores the bytes in a property, sends a
 * client message that names the messenger, and waits until HandleDataTaken sees the property
 * deleted. On the other side HandleDataMessage fetches the bytes and posts them as a message.
 */
#include "Platform/Linux/Pump.h"
#include "Platform/Linux/X11/Events.h"
#include "Platform/Linux/X11/NativeWindow.h"

#include <X11/Xatom.h>
#include <X11/Xutil.h>

#include <algorithm>
#include <string_view>

namespace Corvane::Platform
{

// The bytes lie in a property of the sender's messenger. The receiver takes it away, which is its receipt.

namespace
{

constexpr char DATA_MESSAGE[] = "_CORVANE_DATA";
constexpr int ANSWER_TIME = 500; // milliseconds
constexpr size_t LARGEST_PART = 128 << 10;

bool taken = false;

bool Understands(::Window window)
{
    XClassHint classes{};
    if (!XGetClassHint(GetConnection(), window, &classes)) return false;
    // The class only has to begin this way, so different programs of the family can reach each
    // other.
    const bool own = std::string_view(classes.res_class).starts_with("CORVANE_");
    XFree(classes.res_name);
    XFree(classes.res_class);
    return own;
}

void WriteData(std::span<const std::byte> bytes)
{
    int mode = PropModeReplace;
    // The body runs once even for no bytes, since the receiver needs a property to delete. 300 KiB
    // are written as 128, 128 and 44, the first replacing what was there.
    do
    {
        const auto part = bytes.first(std::min(bytes.size(), LARGEST_PART));
        XChangeProperty(GetConnection(), GetMessenger(), GetAtom(DATA_MESSAGE), XA_STRING, 8, mode,
                        reinterpret_cast<const unsigned char*>(part.data()), static_cast<int>(part.size()));
        bytes = bytes.subspan(part.size());
        mode = PropModeAppend;
    } while (!bytes.empty());
}

}

bool SendData(Id window, int value, std::span<const std::byte> bytes)
{
    if (!GetConnection() || bytes.size() > MAXIMUM_PROPERTY) return false;
    if (FindNative(window))
    {
        Send({ .type = MessageType::DATA, .window = window, .code = value, .bytes = { bytes.begin(), bytes.end() } });
        return true;
    }
    if (!Understands(window)) return false;
    WriteData(bytes);
    // Cleared before the message goes out, so that an earlier receipt does not count for this one.
    taken = false;
    SendClientMessage(window, window, DATA_MESSAGE, { static_cast<long>(GetMessenger()), value });
    // After a time-out the property is withdrawn, and a receiver that comes late drops the
    // message.
    if (!WaitFor(ANSWER_TIME, [] { return taken; }))
        XDeleteProperty(GetConnection(), GetMessenger(), GetAtom(DATA_MESSAGE));
    return taken;
}

void AnnounceSetting(const std::string& name)
{
    if (!GetConnection()) return;
    // The change of the root window's property is itself the signal to whoever listens there.
    WriteText(GetRoot(), "_CORVANE_SETTING", name);
    XFlush(GetConnection());
}

bool HandleDataMessage(const XClientMessageEvent& event)
{
    if (event.message_type != GetAtom(DATA_MESSAGE)) return false;
    const Property data = ReadProperty(event.data.l[0], GetAtom(DATA_MESSAGE), true);
    if (data.format != 8 || !FindNative(event.window)) return true; // the sender has given up
    const auto bytes = reinterpret_cast<const std::byte*>(data.bytes.data());
    // Posted, not sent, so the sender's wait does not depend on how long the window takes with the
    // data.
    Post({ .type = MessageType::DATA,
           .window = event.window,
           .code = static_cast<int>(event.data.l[1]),
           .bytes = { bytes, bytes + data.bytes.size() } });
    return true;
}

void HandleDataTaken(const XPropertyEvent& event)
{
    if (event.atom == GetAtom(DATA_MESSAGE)) taken = true;
}

}
