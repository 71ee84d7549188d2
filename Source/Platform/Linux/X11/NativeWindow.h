#pragma once

#include "Platform/Linux/X11/X11.h"
#include "Platform/WindowSystem.h"

#include <X11/extensions/sync.h>

#include <optional>

namespace Corvane::Platform
{

/// What the window manager draws around a client area.
struct Borders
{
    int left = 0, right = 0, top = 0, bottom = 0;
};

/// What the program knows of one of its windows.
struct NativeWindow
{
    ::Window id = 0;
    ::Window parent = 0;
    bool titled = false, resizable = false, child = false, fullscreen = false;
    bool popup = false;  // the window manager leaves it alone
    bool shown = false;  // as the program wants it
    bool enabled = true; // takes input
    WindowState state = WindowState::NORMAL;

    Rect client; // on the desktop; of a child in its parent
    Borders borders;
    Point minsize;    // of the frame
    Rect normalframe; // to come back to when no window manager keeps it

    // The server tells of changes later than the program makes them.
    std::optional<Rect> awaited;     // the client area that was asked for last
    std::optional<Rect> wantedframe; // for a moment after it was asked for: the borders may change with it
    double quietuntil = 0;       // milliseconds; until then, changes of shape are not the user's
    bool reshaping = false;      // by the user

    int heldbuttons = 0; // one bit for each
    bool hovered = false;
    bool left = false; // by the pointer, while a button was held

    ::Cursor pointer = 0;
    bool capturessuper = false;

    XSyncCounter resizes = 0; // tells the window manager how far drawing has come
    std::optional<XSyncValue> unfinishedresize;

    bool IsManaged() const { return !popup && !child; }
    Rect GetFrame() const;
    Rect ToClientArea(const Rect& frame) const;
};

NativeWindow* FindNative(Id window); ///< null when it is none of this program
std::vector<Id> GetNatives();
NativeWindow& AddNative(const NativeWindow& window);
void RemoveNative(Id window);

Rect LimitArea(Rect area);                    ///< to what the server takes
Rect Intersect(const Rect& a, const Rect& b); ///< all zero when they have nothing in common

// What the window manager is told
void WriteHints(NativeWindow& window);
void WriteSizeHints(const NativeWindow& window, const Rect& client);
void WriteState(const NativeWindow& window); ///< before the window is shown
bool ReadBorders(NativeWindow& window);
void RefreshBorders(NativeWindow& window); ///< the window manager has changed them

/// A window that is shown or maximized finds its place during the next moments.
void KeepQuiet(NativeWindow& window);

/// Takes over the shape that the server has. Whoever is told gets it in the order of the server's events.
void RefreshShape(NativeWindow& window);

/// SIZE or MAXIMIZE, as the window is now.
Message MakeSizeMessage(const NativeWindow& window);

/// Reports to the window manager that the last change of size has been drawn.
void FinishResizes();

}
