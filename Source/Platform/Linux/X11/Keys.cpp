#include "Platform/Linux/X11/Keys.h"
#include "Platform/Linux/X11/X11.h"

#include <X11/XKBlib.h>
#include <X11/Xutil.h>
#include <X11/keysym.h>

#include <algorithm>
#include <array>
#include <span>
#include <vector>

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
    { XK_BackSpace, 8 },     { XK_Tab, 9 },
    { XK_ISO_Left_Tab, 9 },  { XK_Return, 13 },
    { XK_KP_Enter, 13 },     { XK_Shift_L, 16 },
    { XK_Shift_R, 16 },      { XK_Control_L, 17 },
    { XK_Control_R, 17 },    { XK_Alt_L, 18 },
    { XK_Alt_R, 18 },        { XK_Meta_L, 18 },
    { XK_Meta_R, 18 },       { XK_ISO_Level3_Shift, 18 },
    { XK_Pause, 19 },        { XK_Caps_Lock, 20 },
    { XK_Escape, 27 },       { XK_space, 32 },
    { XK_Prior, 33 },        { XK_Next, 34 },
    { XK_End, 35 },          { XK_Home, 36 },
    { XK_Left, 37 },         { XK_Up, 38 },
    { XK_Right, 39 },        { XK_Down, 40 },
    { XK_Print, 44 },        { XK_Insert, 45 },
    { XK_Delete, 46 },       { XK_Super_L, 91 },
    { XK_Super_R, 92 },      { XK_Menu, 93 },
    { XK_KP_Prior, 33 },     { XK_KP_Next, 34 },
    { XK_KP_End, 35 },       { XK_KP_Home, 36 },
    { XK_KP_Left, 37 },      { XK_KP_Up, 38 },
    { XK_KP_Right, 39 },     { XK_KP_Down, 40 },
    { XK_KP_Begin, 12 },     { XK_KP_Insert, 45 },
    { XK_KP_Delete, 46 },    { XK_KP_Multiply, 106 },
    { XK_KP_Add, 107 },      { XK_KP_Separator, 108 },
    { XK_KP_Subtract, 109 }, { XK_KP_Decimal, 110 },
    { XK_KP_Divide, 111 },   { XK_Num_Lock, 144 },
    { XK_Scroll_Lock, 145 },
};

constexpr Key SIGNS[] = { { XK_plus, 187 }, { XK_comma, 188 }, { XK_minus, 189 }, { XK_period, 190 } };
constexpr Key AMERICAN_SIGNS[] = {
    { XK_semicolon, 186 }, { XK_slash, 191 },        { XK_grave, 192 },      { XK_bracketleft, 219 },
    { XK_backslash, 220 }, { XK_bracketright, 221 }, { XK_apostrophe, 222 },
};

// By their places, from the key "1" on. 0: there European keyboards have nothing in common.
constexpr unsigned FIRST_KEY = 10, KEY_BESIDE_SHIFT = 94;
using Places = std::array<uint8_t, 52>;
constexpr Places AMERICAN = { '1', '2', '3', '4', '5', '6', '7', '8', '9', '0', 189, 187, 8,   9,   'Q', 'W', 'E', 'R',
                              'T', 'Y', 'U', 'I', 'O', 'P', 219, 221, 13,  17,  'A', 'S', 'D', 'F', 'G', 'H', 'J', 'K',
                              'L', 186, 222, 192, 16,  220, 'Z', 'X', 'C', 'V', 'B', 'N', 'M', 188, 190, 191 };
constexpr Places EUROPEAN = { '1', '2', '3', '4', '5', '6', '7', '8', '9', '0', 219, 221, 8,   9,   'Q', 'W', 'E', 'R',
                              'T', 'Y', 'U', 'I', 'O', 'P', 186, 0,   13,  17,  'A', 'S', 'D', 'F', 'G', 'H', 'J', 'K',
                              'L', 192, 222, 220, 16,  191, 'Z', 'X', 'C', 'V', 'B', 'N', 'M', 0,   0,   0 };

int Find(std::span<const Key> keys, KeySym symbol)
{
    const auto found = std::ranges::find(keys, symbol, &Key::symbol);
    return found == keys.end() ? 0 : found->code;
}

int ToLetterOrDigit(KeySym symbol)
{
    if (symbol >= XK_a && symbol <= XK_z) return 'A' + static_cast<int>(symbol - XK_a);
    return symbol >= XK_0 && symbol <= XK_9 ? '0' + static_cast<int>(symbol - XK_0) : 0;
}

/// Of a key that types nothing, or stands at the right.
int ToCode(KeySym symbol)
{
    if (symbol >= XK_KP_0 && symbol <= XK_KP_9) return 96 + static_cast<int>(symbol - XK_KP_0);
    if (symbol >= XK_F1 && symbol <= XK_F24) return 112 + static_cast<int>(symbol - XK_F1);
    return Find(KEYS, symbol);
}

int GetPlace(const Places& places, unsigned key)
{
    if (key == KEY_BESIDE_SHIFT) return 226;
    return key >= FIRST_KEY && key - FIRST_KEY < places.size() ? places[key - FIRST_KEY] : 0;
}

/// The codes of the keys with letters, digits and other signs: no two have the same. All 0 without Latin letters.
std::array<int, 256> NameKeys(int group)
{
    constexpr unsigned BESIDE_RIGHT_SHIFT = 97, BESIDE_BACKSPACE = 132; // on some keyboards
    constexpr int LEFTOVERS[] = { 192, 223, 186, 191, 219, 221, 222, 220, 226, 193, 194, 195, 196, 197, 198 };
    std::array<int, 256> codes{};
    std::vector<unsigned> keys;
    const auto symbol = [group](unsigned key, int level) // a key that is the same in all groups is in the first alone
    {
        const auto find = [&](int group)
        { return XkbKeycodeToKeysym(GetConnection(), static_cast<KeyCode>(key), group, level); };
        const KeySym found = find(group);
        return found ? found : find(0);
    };
    for (unsigned key = FIRST_KEY; key < codes.size(); ++key)
        if ((GetPlace(AMERICAN, key) >= '0' || key == BESIDE_RIGHT_SHIFT || key == BESIDE_BACKSPACE) && symbol(key, 0))
            keys.push_back(key);

    const auto give = [&](const auto& choose) // to those without a code, unless another key has it
    {
        for (const unsigned key : keys)
            if (const int code = choose(key); !codes[key] && std::ranges::find(codes, code) == codes.end())
                codes[key] = code;
    };
    give([&](unsigned key) { return ToLetterOrDigit(symbol(key, 0)); });
    if (std::ranges::find(codes, 'A') == codes.end()) return {};
    give([&](unsigned key) { return ToLetterOrDigit(symbol(key, 1)); }); // French digits need Shift
    for (const int level : { 0, 1 }) give([&](unsigned key) { return Find(SIGNS, symbol(key, level)); });
    if (std::ranges::any_of(keys, [&](unsigned key) { return symbol(key, 0) == XK_bracketleft; }))
        give([&](unsigned key) { return Find(AMERICAN_SIGNS, symbol(key, 0)); });
    give([&](unsigned key) { return GetPlace(EUROPEAN, key); });
    for (const int code : LEFTOVERS) give([&](unsigned) { return code; });
    return codes;
}

}

int ToKeyCode(const XKeyEvent& event)
{
    constexpr int GROUPS = 4, LEVELS = 2;
    ::Display* const display = GetConnection();
    const int current = XkbGroupForCoreState(event.state);
    const auto symbol = [&](int group, int level) { return XkbKeycodeToKeysym(display, event.keycode, group, level); };

    // Num Lock turns the keys at the right from arrows into digits.
    if (event.state & XkbKeysymToModifiers(display, XK_Num_Lock))
        if (const KeySym digit = symbol(current, 1); IsKeypadKey(digit)) return ToCode(digit);

    if (const int code = ToCode(symbol(current, 0))) return code;
    for (int group = 0; group < GROUPS; ++group)
        for (int level = 0; level < LEVELS; ++level)
            if (const int code = ToCode(symbol(group, level))) return code;

    // Other alphabets share the codes of the Latin one that the keyboard has too, or else of an American keyboard.
    for (const int group : { current, 0, 1, 2, 3 })
        if (const int code = NameKeys(group)[event.keycode & 0xFF]) return code;
    if (const int code = GetPlace(AMERICAN, event.keycode)) return code;
    return ToLetterOrDigit(symbol(current, 0)); // a key that a program has added
}

}
