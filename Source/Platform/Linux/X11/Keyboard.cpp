#include "Platform/Linux/Pump.h"
#include "Platform/Linux/Utf.h"
#include "Platform/Linux/X11/Events.h"
#include "Platform/Linux/X11/Keys.h"
#include "Platform/Linux/X11/NativeWindow.h"

#include <X11/XKBlib.h>
#include <X11/Xutil.h>
#include <langinfo.h>

#include <array>
#include <clocale>
#include <cstring>
#include <unordered_map>
#include <utility>

namespace Corvane::Platform
{

namespace
{

constexpr int LEFT_SUPER = 91;

struct
{
    bool opened = false;
    XIM method = nullptr;
    bool remote = false; // a program of its own, which sends keys back that it does not want
    std::unordered_map<Id, XIC> contexts;
    std::array<int, 256> pressed{}; // codes by the server's key codes, so that a release tells the same as its press
} keyboard;

// Accents are composed by the tables of the C library's locale, which need one that knows UTF-8.
void ChooseLocale()
{
    std::setlocale(LC_CTYPE, "");
    if (std::strcmp(nl_langinfo(CODESET), "UTF-8") != 0) std::setlocale(LC_CTYPE, "C.UTF-8");
}

void LoseMethod(XIM, XPointer, XPointer)
{
    keyboard.method = nullptr;
    keyboard.contexts.clear();
}

void OpenMethod()
{
    ::Display* const display = GetConnection();
    ChooseLocale();
    const char* const wanted = XSetLocaleModifiers("");
    keyboard.remote =
        wanted && std::strstr(wanted, "@im=") && !std::strstr(wanted, "@im=none") && !std::strstr(wanted, "@im=local");
    keyboard.method = XOpenIM(display, nullptr, nullptr, nullptr);
    if (!keyboard.method)
    {
        keyboard.remote = false;
        XSetLocaleModifiers("@im=none");
        keyboard.method = XOpenIM(display, nullptr, nullptr, nullptr);
    }
    if (!keyboard.method) return;
    XIMCallback lost{ nullptr, LoseMethod };
    XSetIMValues(keyboard.method, XNDestroyCallback, &lost, nullptr);
}

XIC FindContext(Id window)
{
    const auto found = keyboard.contexts.find(window);
    return found == keyboard.contexts.end() ? nullptr : found->second;
}

std::string ReadText(XKeyEvent& event)
{
    std::string text(64, '\0');
    const XIC context = FindContext(event.window);
    if (!context)
    {
        text.resize(XLookupString(&event, text.data(), static_cast<int>(text.size()), nullptr, nullptr));
        return ToUtf8(std::u16string(text.begin(), text.end()));
    }
    KeySym symbol;
    Status status;
    int size = Xutf8LookupString(context, &event, text.data(), static_cast<int>(text.size()), &symbol, &status);
    if (status == XBufferOverflow)
    {
        text.resize(size);
        size = Xutf8LookupString(context, &event, text.data(), size, &symbol, &status);
    }
    text.resize(status == XLookupChars || status == XLookupBoth ? size : 0);
    return text;
}

// Ctrl with a letter gives its control character in every language of the keyboard. With other keys it types nothing
// that can be seen.
std::u16string GetTypedText(XKeyEvent& event, int code)
{
    const bool control = event.keycode && event.state & ControlMask;
    if (control && code >= 'A' && code <= 'Z')
        return event.state & Mod1Mask ? std::u16string() : std::u16string(1, static_cast<char16_t>(code - 'A' + 1));
    std::u16string text = ToUtf16(ReadText(event));
    if (control) std::erase_if(text, [](char16_t unit) { return unit >= u' '; });
    return text;
}

// The server names the child window that lies under the pointer, although its parent has the keyboard.
const NativeWindow* FindReceiver(const XKeyEvent& event)
{
    const NativeWindow* const window = FindNative(event.window);
    const NativeWindow* const focused = FindNative(GetFocus());
    return window && window->child && focused ? focused : window;
}

}

void OpenKeyboard(::Display* display)
{
    XkbSetDetectableAutoRepeat(display, True, nullptr);
}

void OpenInputMethod(Id window)
{
    if (!std::exchange(keyboard.opened, true)) OpenMethod();
    if (!keyboard.method || !FindNative(window) || keyboard.contexts.contains(window)) return;
    const XIC context = XCreateIC(keyboard.method, XNInputStyle, XIMPreeditNothing | XIMStatusNothing, XNClientWindow,
                                  window, XNFocusWindow, window, nullptr);
    keyboard.contexts[window] = context;
    if (context) XSetICFocus(context);
}

void HandleKey(XKeyEvent& event, bool filtered)
{
    const NativeWindow* const window = FindReceiver(event);
    if (!window || (filtered && keyboard.remote)) return;
    SetInputTime(event.time);

    const auto post = [&](MessageType type, int code)
    { PostInput(*window, { .type = type, .window = window->id, .time = event.time, .code = code }); };

    int& pressed = keyboard.pressed[event.keycode & 0xFF];
    if (event.type == KeyPress && event.keycode) pressed = ToKeyCode(event); // 0: only text, from an input method
    const int code = event.keycode ? pressed : 0;
    if (code && !(code == LEFT_SUPER && window->capturessuper))
        post(event.type == KeyPress ? MessageType::KEY_DOWN : MessageType::KEY_UP, code);
    if (event.type == KeyRelease || filtered) return;

    constexpr char16_t deletion = 127; // the Delete key is no character
    for (const char16_t unit : GetTypedText(event, code))
        if (unit != deletion) post(MessageType::CHARACTER, unit);
}

void FocusInputMethod(Id window, bool focused)
{
    const XIC context = FindContext(window);
    if (!context) return;
    if (focused)
        XSetICFocus(context);
    else
        XUnsetICFocus(context);
}

void CloseInputMethod(Id window)
{
    if (const XIC context = FindContext(window)) XDestroyIC(context);
    keyboard.contexts.erase(window);
}

}
