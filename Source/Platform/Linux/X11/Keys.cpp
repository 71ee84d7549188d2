#include "Platform/Linux/X11/Keys.h"
#include "Platform/Linux/X11/X11.h"

#include <X11/XKBlib.h>
#include <X11/Xutil.h>
#include <X11/keysym.h>

#include <iterator>

namespace Corvane::Platform
{

namespace
{

struct Key
{
    KeySym symbol;
    int code;
};

constexpr Key KEYS[] = {
    { XK_BackSpace, 8 },      { XK_Tab, 9 },
    { XK_ISO_Left_Tab, 9 },   { XK_Return, 13 },
    { XK_KP_Enter, 13 },      { XK_Shift_L, 16 },
    { XK_Shift_R, 16 },       { XK_Control_L, 17 },
    { XK_Control_R, 17 },     { XK_Alt_L, 18 },
    { XK_Alt_R, 18 },         { XK_Meta_L, 18 },
    { XK_Meta_R, 18 },        { XK_ISO_Level3_Shift, 18 },
    { XK_Pause, 19 },         { XK_Caps_Lock, 20 },
    { XK_Escape, 27 },        { XK_space, 32 },
    { XK_Prior, 33 },         { XK_Next, 34 },
    { XK_End, 35 },           { XK_Home, 36 },
    { XK_Left, 37 },          { XK_Up, 38 },
    { XK_Right, 39 },         { XK_Down, 40 },
    { XK_Print, 44 },         { XK_Insert, 45 },
    { XK_Delete, 46 },        { XK_Super_L, 91 },
    { XK_Super_R, 92 },       { XK_Menu, 93 },
    { XK_KP_Prior, 33 },      { XK_KP_Next, 34 },
    { XK_KP_End, 35 },        { XK_KP_Home, 36 },
    { XK_KP_Left, 37 },       { XK_KP_Up, 38 },
    { XK_KP_Right, 39 },      { XK_KP_Down, 40 },
    { XK_KP_Begin, 12 },      { XK_KP_Insert, 45 },
    { XK_KP_Delete, 46 },     { XK_KP_Multiply, 106 },
    { XK_KP_Add, 107 },       { XK_KP_Separator, 108 },
    { XK_KP_Subtract, 109 },  { XK_KP_Decimal, 110 },
    { XK_KP_Divide, 111 },    { XK_Num_Lock, 144 },
    { XK_Scroll_Lock, 145 },  { XK_semicolon, 186 },
    { XK_equal, 187 },        { XK_comma, 188 },
    { XK_minus, 189 },        { XK_period, 190 },
    { XK_slash, 191 },        { XK_grave, 192 },
    { XK_bracketleft, 219 },  { XK_backslash, 220 },
    { XK_bracketright, 221 }, { XK_apostrophe, 222 },
    { XK_less, 226 },         { XK_plus, 187 },
};

int ToCode(KeySym symbol)
{
    if (symbol >= XK_a && symbol <= XK_z) return 'A' + static_cast<int>(symbol - XK_a);
    if (symbol >= XK_0 && symbol <= XK_9) return '0' + static_cast<int>(symbol - XK_0);
    if (symbol >= XK_KP_0 && symbol <= XK_KP_9) return 96 + static_cast<int>(symbol - XK_KP_0);
    if (symbol >= XK_F1 && symbol <= XK_F24) return 112 + static_cast<int>(symbol - XK_F1);
    for (const Key& key : KEYS)
        if (key.symbol == symbol) return key.code;
    return 0;
}

// By its place, for a key whose signs have no code, such as the letters of some languages.
int GuessCode(unsigned keycode)
{
    constexpr unsigned first = 10;
    constexpr uint8_t codes[] = { '1', '2', '3', '4', '5', '6', '7', '8', '9', '0', 189, 187, 8,
                                  9,   'Q', 'W', 'E', 'R', 'T', 'Y', 'U', 'I', 'O', 'P', 219, 221,
                                  13,  17,  'A', 'S', 'D', 'F', 'G', 'H', 'J', 'K', 'L', 186, 222,
                                  192, 16,  220, 'Z', 'X', 'C', 'V', 'B', 'N', 'M', 188, 190, 191 };
    return keycode >= first && keycode - first < std::size(codes) ? codes[keycode - first] : 0;
}

}

int ToKeyCode(const XKeyEvent& event)
{
    constexpr int groups = 4, levels = 2;
    ::Display* const display = GetConnection();
    const int group = XkbGroupForCoreState(event.state);

    // Num Lock turns the keys at the right from arrows into digits.
    if (event.state & XkbKeysymToModifiers(display, XK_Num_Lock))
        if (const KeySym symbol = XkbKeycodeToKeysym(display, event.keycode, group, 1); IsKeypadKey(symbol))
            return ToCode(symbol);

    if (const int code = ToCode(XkbKeycodeToKeysym(display, event.keycode, group, 0))) return code;
    for (int other = 0; other < groups; ++other)
        for (int level = 0; level < levels; ++level)
            if (const int code = ToCode(XkbKeycodeToKeysym(display, event.keycode, other, level))) return code;
    return GuessCode(event.keycode);
}

}
