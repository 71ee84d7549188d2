/*
 * Plays the user through the XTest extension of the X server and reads the screen back, on one
 * private connection that the functions share. Mouse and key functions queue fake events and end
 * in Finish, so the server has dealt with them before the test goes on. Text goes from character
 * to keysym to key code to SendKey, and named keys take the same path from ToKeySym on. Pictures
 * come from the root window by way of Grab. Where a window may vanish during a request, a
 * Forgiving object swallows the resulting error.
 */
#include "Tests/Input.h"

#include "GUI/KeyCode.h"
#include "Graphics/Pixmap.h"
#include "Platform/Linux/X11/X11.h"

#include <X11/XKBlib.h>
#include <X11/Xutil.h>
#include <X11/extensions/XTest.h>
#include <X11/keysym.h>
#include <stb/stb_image_write.h>

#include <chrono>
#include <cstdlib>
#include <map>
#include <stdexcept>
#include <thread>
#include <vector>

namespace Input
{

namespace
{

// A connection of its own: the program under test sees this person as it sees any other.
::Display* Connection()
{
    // Opened on the first call and kept until the process ends. A failed attempt is kept as well:
    // the static stays null, so later calls throw without trying again.
    static ::Display* display = XOpenDisplay(nullptr);
    if (!display) throw std::runtime_error("The test needs a display");
    return display;
}

// The first answer may overtake what the server sends to the program; the second one cannot.
void Finish()
{
    XSync(Connection(), False);
    XSync(Connection(), False);
}

/// The server may serve this connection before it has done what the program asked for.
void LetProgramFinish()
{
    // Syncing the program's own connection flushes its buffered requests and waits until the
    // server has handled them. Before the program has opened one there is nothing to wait for.
    if (::Display* program = Corvane::Platform::GetOpenConnection()) XSync(program, False);
}

/// While it lives, a request may name a window that has gone meanwhile.
class Forgiving
{
public:
    // X errors arrive late, so both round trips must come before the old handler returns;
    // otherwise an error caused in this scope would still reach it.
    ~Forgiving()
    {
        Finish();
        XSetErrorHandler(previous);
    }

private:
    // Xlib's default handler ends the process. The handler is one for the whole process, so errors
    // on the program's connection are swallowed too while this object lives.
    const XErrorHandler previous = XSetErrorHandler([](::Display*, XErrorEvent*) { return 0; });
};

// X counts 2 as the middle and 3 as the right button, hence 2 becomes 3 and 4 becomes 2. A number
// outside the table, such as 3, throws std::out_of_range.
unsigned ToServerButton(int button)
{
    static const std::map<int, unsigned> buttons = { { 1, 1 }, { 2, 3 }, { 4, 2 }, { 5, 9 }, { 6, 8 } };
    return buttons.at(button);
}

// Names a key by the keysym it bears without Shift. A key that neither the ranges nor the table
// know throws std::out_of_range.
KeySym ToKeySym(int key)
{
    static const std::map<int, KeySym> keys = {
        { Corvane::KEY_BACKSPACE, XK_BackSpace },
        { Corvane::KEY_TAB, XK_Tab },
        { Corvane::KEY_ENTER, XK_Return },
        { Corvane::KEY_SHIFT, XK_Shift_L },
        { Corvane::KEY_CONTROL, XK_Control_L },
        { Corvane::KEY_ALT, XK_Alt_L },
        { Corvane::KEY_CAPSLOCK, XK_Caps_Lock },
        { Corvane::KEY_ESCAPE, XK_Escape },
        { Corvane::KEY_SPACE, XK_space },
        { Corvane::KEY_PAGEUP, XK_Page_Up },
        { Corvane::KEY_PAGEDOWN, XK_Page_Down },
        { Corvane::KEY_END, XK_End },
        { Corvane::KEY_HOME, XK_Home },
        { Corvane::KEY_LEFT, XK_Left },
        { Corvane::KEY_UP, XK_Up },
        { Corvane::KEY_RIGHT, XK_Right },
        { Corvane::KEY_DOWN, XK_Down },
        { Corvane::KEY_INSERT, XK_Insert },
        { Corvane::KEY_DELETE, XK_Delete },
        { 91, XK_Super_L },
        { Corvane::KEY_NUMPADMULTIPLY, XK_KP_Multiply },
        { Corvane::KEY_NUMPADADDITION, XK_KP_Add },
        { Corvane::KEY_NUMPADSUBTRACT, XK_KP_Subtract },
        { Corvane::KEY_NUMPADPERIOD, XK_KP_Delete },
        { Corvane::KEY_NUMPADDIVIDE, XK_KP_Divide },
        { Corvane::KEY_NUMLOCK, XK_Num_Lock },
        { Corvane::KEY_SEMICOLON, XK_semicolon },
        { Corvane::KEY_EQUALS, XK_equal },
        { Corvane::KEY_COMMA, XK_comma },
        { Corvane::KEY_SUBTRACT, XK_minus },
        { Corvane::KEY_PERIOD, XK_period },
        { Corvane::KEY_SLASH, XK_slash },
        { Corvane::KEY_TILDE, XK_grave },
        { Corvane::KEY_OPENBRACKET, XK_bracketleft },
        { Corvane::KEY_BACKSLASH, XK_backslash },
        { Corvane::KEY_CLOSEBRACKET, XK_bracketright },
        { Corvane::KEY_QUOTES, XK_apostrophe },
    };
    if (key >= '0' && key <= '9') return XK_0 + (key - '0');
    // Letters become lower case, the unshifted level: 'C' gives XK_a + 2, which is XK_c.
    if (key >= 'A' && key <= 'Z') return XK_a + (key - 'A');
    if (key >= Corvane::KEY_F1 && key <= Corvane::KEY_F12) return XK_F1 + (key - Corvane::KEY_F1);
    return keys.at(key);
}

// The program's earlier requests, such as a change of focus, are completed first, so that the key
// finds the windows as the program left them. CurrentTime is 0, which XTest takes as no delay.
void SendKey(KeyCode code, bool down)
{
    LetProgramFinish();
    XTestFakeKeyEvent(Connection(), code, down, CurrentTime);
    Finish();
}

KeySym ToKeySym(char32_t character)
{
    switch (character)
    {
    case '\b': return XK_BackSpace;
    case '\t': return XK_Tab;
    case '\n':
    case '\r': return XK_Return;
    // Latin-1 characters are their own keysyms. Others carry their code point above a fixed
    // offset: U+20AC becomes 0x010020AC.
    default: return character < 0x100 ? character : 0x01000000 + character;
    }
}

// A character that the keyboard lacks gets the last key for a moment.
void TypeCharacter(char32_t character)
{
    ::Display* display = Connection();
    KeySym symbol = ToKeySym(character);
    KeyCode code = XKeysymToKeycode(display, symbol);
    // XKeysymToKeycode answers 0 when no key bears the symbol.
    const bool missing = !code;
    if (missing)
    {
        int first, last;
        XDisplayKeycodes(display, &first, &last);
        code = last;
        XChangeKeyboardMapping(display, code, 1, &symbol, 1);
        // The notice of the new mapping must go out before the key event, or the program would
        // read the key by its old meaning.
        Finish();
    }
    // A symbol that is not on the key's first level is taken to need Shift: 'A' sits on the key
    // whose first level is 'a'. A key mapped just above bears its symbol on the first level and
    // needs none.
    const bool shifted = !missing && XkbKeycodeToKeysym(display, code, 0, 0) != symbol;
    const KeyCode shift = XKeysymToKeycode(display, XK_Shift_L);
    if (shifted) SendKey(shift, true);
    SendKey(code, true);
    SendKey(code, false);
    if (shifted) SendKey(shift, false);
}

// Null when the area does not lie on the screen.
XImage* Grab(const Rect& area)
{
    LetProgramFinish();
    ::Display* display = Connection();
    // The root window's image takes in the windows shown on top of it. The caller frees it with
    // XDestroyImage.
    return XGetImage(display, DefaultRootWindow(display), area.x, area.y, area.width, area.height, AllPlanes, ZPixmap);
}

}

void Move(int x, int y)
{
    ::Display* display = Connection();
    ::Window root, child;
    int fromx, fromy, unused;
    unsigned mask;
    // The motion is relative, so the present position is asked for first: from (100, 50) to (120,
    // 80) the event carries (20, 30).
    XQueryPointer(display, DefaultRootWindow(display), &root, &child, &fromx, &fromy, &unused, &unused, &mask);
    XTestFakeRelativeMotionEvent(display, x - fromx, y - fromy, CurrentTime); // as a mouse does it
    Finish();
}

// The button stays down on the server until Release is called with the same number.
void Press(int button)
{
    LetProgramFinish();
    XTestFakeButtonEvent(Connection(), ToServerButton(button), True, CurrentTime);
    Finish();
}

void Release(int button)
{
    XTestFakeButtonEvent(Connection(), ToServerButton(button), False, CurrentTime);
    Finish();
}

void Click(int button)
{
    Press(button);
    Release(button);
}

void Click(int x, int y, int button)
{
    Move(x, y);
    Click(button);
}

// The second click neither moves the mouse nor pauses, so both fall on one point in quick
// succession.
void DoubleClick(int x, int y, int button)
{
    Click(x, y, button);
    Click(button);
}

void Drag(int x0, int y0, int x1, int y1)
{
    constexpr int steps = 4;
    constexpr auto pause = std::chrono::milliseconds(5); // a window manager looks where the mouse is when it gets to it
    Move(x0, y0);
    Press();
    for (int i = 1; i <= steps; ++i)
    {
        std::this_thread::sleep_for(pause);
        // Multiplying before dividing makes the last step land exactly on the target: from 0 to 10
        // the stops are 2, 5, 7 and 10.
        Move(x0 + (x1 - x0) * i / steps, y0 + (y1 - y0) * i / steps);
    }
    std::this_thread::sleep_for(pause);
    Release();
}

void Wheel(int notches)
{
    // X reports the wheel as buttons 4 and 5. These are server numbers already and must not pass
    // through ToServerButton. Wheel(-3) clicks button 4 three times, and 0 sends nothing.
    const unsigned button = notches > 0 ? 5 : 4;
    for (int i = 0; i < std::abs(notches); ++i)
    {
        XTestFakeButtonEvent(Connection(), button, True, CurrentTime);
        XTestFakeButtonEvent(Connection(), button, False, CurrentTime);
    }
    Finish();
}

void KeyDown(int key)
{
    SendKey(XKeysymToKeycode(Connection(), ToKeySym(key)), true);
}

void KeyUp(int key)
{
    SendKey(XKeysymToKeycode(Connection(), ToKeySym(key)), false);
}

void Key(int key)
{
    KeyDown(key);
    KeyUp(key);
}

void Key(int modifier, int key)
{
    KeyDown(modifier);
    Key(key);
    KeyUp(modifier);
}

void Type(const std::u16string& text)
{
    for (size_t i = 0; i < text.size(); ++i)
    {
        char32_t character = text[i];
        // Joins a surrogate pair into one character and skips its second half: D83D DE00 gives
        // 0x10000 + 0xF400 + 0x200 = 0x1F600. A first half at the end of the text has no partner
        // and goes on as it is.
        if (character >= 0xD800 && character < 0xDC00 && i + 1 < text.size())
            character = 0x10000 + ((character - 0xD800) << 10) + (text[++i] - 0xDC00);
        TypeCharacter(character);
    }
}

std::vector<Id> GetWindows()
{
    ::Window root, parent, *kids = nullptr;
    unsigned count = 0;
    XQueryTree(Connection(), DefaultRootWindow(Connection()), &root, &parent, &kids, &count);
    std::vector<Id> windows(kids, kids + count);
    XFree(kids);
    // GetArea is empty for a window that is hidden or has gone since the query, and such windows
    // drop out here.
    std::erase_if(windows, [](Id window) { return GetArea(window).width == 0; });
    return windows;
}

// The position counts from the parent window, which is the desktop for what GetWindows lists. A
// window that exists but is not viewable gives an empty area too.
Rect GetArea(Id window)
{
    const Forgiving forgiving;
    XWindowAttributes state;
    if (!XGetWindowAttributes(Connection(), window, &state) || state.map_state != IsViewable) return {};
    return { state.x, state.y, state.width, state.height };
}

// Sends the WM_DELETE_WINDOW message that a window manager would send; the program decides what to
// do with it.
void Close(Id window)
{
    const Forgiving forgiving;
    XEvent event{};
    event.xclient.type = ClientMessage;
    event.xclient.window = window;
    event.xclient.message_type = XInternAtom(Connection(), "WM_PROTOCOLS", False);
    event.xclient.format = 32;
    event.xclient.data.l[0] = static_cast<long>(XInternAtom(Connection(), "WM_DELETE_WINDOW", False));
    // With no event mask the server hands the event to the client that created the window. The
    // call merely queues it; the destructor of the Forgiving object sends it off.
    XSendEvent(Connection(), window, False, NoEventMask, &event);
}

Color GetPixel(int x, int y)
{
    XImage* image = Grab({ x, y, 1, 1 });
    const unsigned long pixel = XGetPixel(image, 0, 0);
    XDestroyImage(image);
    // Expects red, green and blue in the low 24 bits: 0xFF8000 gives 255, 128, 0. The casts cut
    // off higher bits, and alpha is set to opaque.
    return { uint8_t(pixel >> 16), uint8_t(pixel >> 8), uint8_t(pixel), 255 };
}

std::shared_ptr<Corvane::Pixmap> GetPicture(const Rect& area)
{
    const auto picture = Corvane::CreatePixmap(area.width, area.height);
    XImage* image = Grab(area);
    for (int y = 0; y < area.height; ++y)
        for (int x = 0; x < area.width; ++x)
        {
            // Coordinates within the image start at the corner of the area, not of the desktop.
            const unsigned long pixel = XGetPixel(image, x, y);
            picture->WritePixel(x, y, Corvane::Rgba(pixel >> 16 & 255, pixel >> 8 & 255, pixel & 255, 255));
        }
    XDestroyImage(image);
    return picture;
}

void Screenshot(const std::string& name, Rect area)
{
    const char* folder = std::getenv("CORVANE_SHOTS");
    if (!folder || !*folder) return;
    ::Display* display = Connection();
    if (area.width <= 0) area = { 0, 0, DisplayWidth(display, 0), DisplayHeight(display, 0) };
    XImage* image = Grab(area);
    std::vector<uint8_t> pixels;
    for (int y = 0; y < area.height; ++y)
        for (int x = 0; x < area.width; ++x)
        {
            const unsigned long pixel = XGetPixel(image, x, y);
            // Three bytes for each pixel, red first, in rows without padding; the row length of
            // width * 3 given to stbi_write_png relies on it.
            for (int shift : { 16, 8, 0 }) pixels.push_back(uint8_t(pixel >> shift));
        }
    XDestroyImage(image);
    const std::string file = std::string(folder) + "/" + name + ".png";
    stbi_write_png(file.c_str(), area.width, area.height, 3, pixels.data(), area.width * 3);
}

}
