#pragma once

#include "Platform/Types.h"

#include <X11/Xlib.h>

#include <string>
#include <vector>

namespace Corvane::Platform
{

/// The program's connection to the X server, opened by the first call; null when there is no display. Window ids are
/// the server's own: an `Id` is the `::Window`.
::Display* GetConnection();

::Display* GetOpenConnection(); ///< null also when nobody has needed it yet, or when the server went away

/// Gives a connection up whose server went away; true when it did. Xlib bears a few more calls before that, so whoever
/// is at work when it happens can go on.
bool DropLostConnection();

/// A second connection, for the thread that draws with OpenGL. Null without a display, and once the server went away.
::Display* GetDrawingConnection();

/// Whether the screen has 256 colours at most. Neither OpenGL nor the desktop's toolkit draws on such a one.
inline bool HasFewColors(::Display* display)
{
    return display && DefaultDepth(display, DefaultScreen(display)) <= 8;
}

inline ::Window GetRoot()
{
    return DefaultRootWindow(GetConnection());
}
inline Atom GetAtom(const char* name)
{
    return XInternAtom(GetConnection(), name, False);
} // Xlib remembers them

/// Tells whether the requests since its creation went well. An error that nobody asks for is ignored.
class ErrorCheck
{
public:
    explicit ErrorCheck(::Display* display = GetConnection());
    bool Failed(); ///< waits for the server

private:
    ::Display* const display;
};

/// A window's property. Numbers of 32 bits stand in `long`s, as Xlib has them.
struct Property
{
    Atom type = 0;
    int format = 0; // bits of an element
    std::vector<unsigned char> bytes;

    template<class T>
    std::vector<T> As() const
    {
        const auto data = reinterpret_cast<const T*>(bytes.data());
        return std::vector<T>(data, data + bytes.size() / sizeof(T));
    }
};

constexpr long MAXIMUM_PROPERTY = 64 << 20; // bytes

/// Without bytes when there is none, or when it is larger than the limit.
Property ReadProperty(::Window window, Atom name, bool remove = false, long limit = MAXIMUM_PROPERTY);
std::vector<long> ReadNumbers(::Window window, const char* name);
std::string ReadText(::Window window, const char* name);

void WriteNumbers(::Window window, const char* name, Atom type, const std::vector<long>& numbers);
void WriteText(::Window window, const char* name, const std::string& text);

/// An invisible window of the program that owns selections and receives their contents.
::Window GetMessenger();

/// Whether a window manager runs, and whether it knows this hint.
bool HasManager();
bool ManagerKnows(const char* hint);

/// A client message with five numbers. Those to the root window are for the window manager.
void SendClientMessage(::Window to, ::Window about, const char* type, const std::vector<long>& numbers);

}
