#include "GUI/Window.h"

#include "Core/Holdings.h"
#include "Core/Timer.h"
#include "GUI/Display.h"
#include "GUI/Interface.h"
#include "GUI/Widget.h"
#include "Graphics/Materials/Framebuffer.h"
#include "Scripting/Binding/LuaMachine.h"
#include "Scripting/VirtualMachine.h"

#include <algorithm>
#include <unordered_set>

namespace Corvane
{

namespace
{

/// The window system's id of a window, as scripts hold it.
struct WindowHandle
{
    uint64_t id = 0;

    bool operator==(const WindowHandle&) const = default;
};

void BindConstants(lua_State* L)
{
#define NAME(name) { #name, name }
    LuaConstants(L, { NAME(WINDOW_TITLEBAR), NAME(WINDOW_RESIZABLE), NAME(WINDOW_HIDDEN), NAME(WINDOW_ACCEPTFILES),
                      NAME(WINDOW_CENTER), NAME(WINDOW_FULLSCREEN), NAME(WINDOW_CHILD), NAME(WINDOW_CLIENTCOORDS) });
    LuaConstants(L, { NAME(CURSOR_NONE), NAME(CURSOR_DEFAULT), NAME(CURSOR_HAND), NAME(CURSOR_CROSS),
                      NAME(CURSOR_IBEAM), NAME(CURSOR_SIZENS), NAME(CURSOR_SIZEWE), NAME(CURSOR_SIZENESW),
                      NAME(CURSOR_SIZENWSE), NAME(CURSOR_SIZEALL), NAME(CURSOR_DRAG), NAME(CURSOR_DRAGADD),
                      NAME(CURSOR_NO), NAME(CURSOR_CUSTOM) });
    LuaConstants(L, { NAME(MOUSE_LEFT), NAME(MOUSE_RIGHT), NAME(MOUSE_MIDDLE) });
    LuaConstants(L, { NAME(KEY_LBUTTON), NAME(KEY_RBUTTON), NAME(KEY_MBUTTON), NAME(KEY_BACKSPACE), NAME(KEY_TAB),
                      NAME(KEY_ENTER), NAME(KEY_SHIFT), NAME(KEY_CONTROL), NAME(KEY_ALT), NAME(KEY_CAPSLOCK),
                      NAME(KEY_ESCAPE), NAME(KEY_SPACE) });
    LuaConstants(L, { NAME(KEY_PAGEUP), NAME(KEY_PAGEDOWN), NAME(KEY_END), NAME(KEY_HOME), NAME(KEY_LEFT), NAME(KEY_UP),
                      NAME(KEY_RIGHT), NAME(KEY_DOWN), NAME(KEY_INSERT), NAME(KEY_DELETE) });
    LuaConstants(L, { NAME(KEY_NUMPADMULTIPLY), NAME(KEY_NUMPADADDITION), NAME(KEY_NUMPADSUBTRACT),
                      NAME(KEY_NUMPADPERIOD), NAME(KEY_NUMPADDIVIDE), NAME(KEY_NUMLOCK) });
    LuaConstants(L, { NAME(KEY_SEMICOLON), NAME(KEY_EQUALS), NAME(KEY_COMMA), NAME(KEY_SUBTRACT), NAME(KEY_PERIOD),
                      NAME(KEY_SLASH), NAME(KEY_TILDE), NAME(KEY_OPENBRACKET), NAME(KEY_BACKSLASH),
                      NAME(KEY_CLOSEBRACKET), NAME(KEY_QUOTES) });
#undef NAME
    const auto add = [L](const std::string& name, int code) { LuaConstants(L, { { name.c_str(), code } }); };
    for (int i = 0; i < 26; ++i) add(std::string("KEY_") + char('A' + i), KEY_A + i);
    for (int i = 0; i < 10; ++i) add("KEY_D" + std::to_string(i), KEY_D0 + i);
    for (int i = 0; i < 10; ++i) add("KEY_NUMPAD" + std::to_string(i), KEY_NUMPAD0 + i);
    for (int i = 0; i < 12; ++i) add("KEY_F" + std::to_string(i + 1), KEY_F1 + i);
}

}

LuaObject Window::Debug(lua_State* L) const
{
    return LuaTable(L, Object::Debug(L))
        .Set("text", text)
        .Set("display", display)
        .Set("position", position)
        .Set("size", size)
        .Set("style", style);
}

static bool IsWidgetHeard(const Widget& widget)
{
    const auto isheard = [](const std::shared_ptr<Widget>& kid) { return IsWidgetHeard(*kid); };
    return HasScriptListener(widget) || std::any_of(widget.kids.begin(), widget.kids.end(), isheard);
}

std::vector<std::shared_ptr<Interface>> Window::GetHeardInterfaces() const
{
    const bool hearsall = HasScriptListener({ EVENT_WIDGETACTION, EVENT_WIDGETSELECT, EVENT_WIDGETDESELECT,
                                              EVENT_WIDGETOPEN, EVENT_WIDGETCLOSE, EVENT_WIDGETMENU, EVENT_WIDGETTEXT,
                                              EVENT_WIDGETGAINFOCUS, EVENT_WIDGETLOSEFOCUS, EVENT_WIDGETDROP });
    std::vector<std::shared_ptr<Interface>> heard;
    for (const std::weak_ptr<Interface>& weak : interfaces)
        if (const auto gui = weak.lock(); gui && gui->background && (hearsall || IsWidgetHeard(*gui->background)))
            heard.push_back(gui);
    return heard;
}

bool Window::IsHeard() const
{
    return HasScriptListener(*this) || !GetHeardInterfaces().empty();
}

bool Window::KeepsItself() const
{
    return !dismissed && !hidden && kept.empty() && IsHeard();
}

void Window::Dropped()
{
    if (!KeepsItself()) return;
    lua_State* L = GetLuaState();
    for (const auto& gui : GetHeardInterfaces()) kept.push_back(LuaWrap(L, gui));
    kept.push_back(LuaWrap(L, std::static_pointer_cast<Window>(Self())));
}

std::shared_ptr<Interface> Window::GetLastInterface() const
{
    std::shared_ptr<Interface> last;
    bool isreplaced = true; // what lies below it
    for (const std::weak_ptr<Interface>& weak : interfaces)
    {
        auto gui = weak.lock();
        if (!gui) continue;
        if (last) isreplaced &= last->wasdropped;
        last = std::move(gui);
    }
    return last && last->byscript && isreplaced ? last : nullptr;
}

/// A dialog that only the function of its "OK" button knows is done with.
bool Window::IsInUse() const
{
    Holdings own;
    ListHoldings(own);
    for (const std::weak_ptr<Interface>& gui : interfaces) own.Add(gui.lock());
    std::unordered_set<const Object*> known;
    for (size_t i = 0; i < own.objects.size(); ++i)
        if (const Object* const object = own.objects[i]; known.insert(object).second) object->ListHoldings(own);
    return LuaIsInUse(GetLuaState(), LuaTypeOf<Window>(), this, own.values);
}

void Window::HoldInterface()
{
    const auto gui = GetLastInterface();
    const bool shows = !hidden && !dismissed && framebuffer.expired();
    const double start = PreciseMillisecs();
    const bool holds = gui && (shows || IsInUse());
    held = holds ? LuaWrap(GetLuaState(), gui) : LuaObject();
    if (!holds || shows) return;
    constexpr double SHARE = 50;
    const double now = PreciseMillisecs();
    busyuntil = now + SHARE * (now - start);
    AskAgain();
}

void Window::AskAgain()
{
    if (std::exchange(asksagain, true)) return;
    const auto ask = [weak = weak_from_this()]
    {
        const auto window = std::static_pointer_cast<Window>(weak.lock());
        if (!window) return;
        window->asksagain = false;
        if (PreciseMillisecs() < window->busyuntil)
            window->AskAgain();
        else
            window->HoldInterface();
    };
    LuaAfterCollection(GetLuaState(), ask);
}

void Window::ListHoldings(Holdings& holdings) const
{
    Object::ListHoldings(holdings);
    holdings.Add(display, held);
    holdings.keepsitself = KeepsItself();
    if (!kept.empty() && !IsHeard()) holdings.Add(kept); // the component that heard it has gone
}

void Window::BindClass(lua_State* L)
{
    LuaClass<Window, Object>(L, "WindowClass")
        .Property("text", &Window::GetText, &Window::SetText)
        .Property("display", [](Window& window) { return window.display; })
        .Property("position", [](Window& window) { return window.GetPosition(); })
        .Property("size", &Window::GetSize)
        .Property("framebuffer", &Window::GetFramebuffer)
        .Property("parent", &Window::GetParent)
        .Method("ClientSize", &Window::ClientSize)
        .Method("GetSize", &Window::GetSize)
        .Method("GetFramebuffer", &Window::GetFramebuffer)
        .Method("GetParent", &Window::GetParent)
        .Method("GetMousePosition", &Window::GetMousePosition)
        .Overload("GetPosition", LuaDefaults(&Window::GetPosition, false))
        .Overload(
            "GetMouseAxis",
            LuaDefaults([](Window& window, double divisor) { return window.GetMouseAxis(Truncate(divisor)); }, 1000))
        .Overload("SetMinSize", LuaAs<int, int>(&Window::SetMinSize), LuaAs<const iVec2&>(&Window::SetMinSize))
        .Overload("SetMousePosition", LuaAs<int, int>(&Window::SetMousePosition),
                  LuaAs<const iVec2&>(&Window::SetMousePosition))
        .Overload("SetShape", LuaAs<int, int, int, int>(&Window::SetShape),
                  LuaAs<const iVec2&, const iVec2&>(&Window::SetShape))
        .Method("SetCursor", [](Window& window, MouseCursor cursor) { window.SetCursor(cursor); })
        .Method("SetText", &Window::SetText)
        .Method("GetText", &Window::GetText)
        .Method("KeyHit", &Window::KeyHit)
        .Method("KeyDown", &Window::KeyDown)
        .Method("MouseDown", &Window::MouseDown)
        .Method("MouseHit", &Window::MouseHit)
        .Method("FlushKeys", &Window::FlushKeys)
        .Method("FlushMouse", &Window::FlushMouse)
        .Method("HideMouse", &Window::HideMouse)
        .Method("ShowMouse", &Window::ShowMouse)
        .Method("SetHidden", &Window::SetHidden)
        .Method("Closed", &Window::Closed)
        .Method("Activate", &Window::Activate)
        .Method("Maximize", &Window::Maximize)
        .Method("Maximized", &Window::Maximized)
        .Method("Minimize", &Window::Minimize)
        .Method("Minimized", &Window::Minimized)
        .Method("Restore", &Window::Restore)
        .Method("GetHandle", [](Window& window) { return WindowHandle{ window.GetHandle() }; });
    LuaClass<WindowHandle>(L, "HWND");

    using Title = const WString&;
    using Parent = const std::shared_ptr<Window>&;
    using Monitor = const std::shared_ptr<Display>&;
    LuaGlobalOverload(
        L, "CreateWindow", LuaDefaults(LuaAs<Title, int, int, int, int, Parent, int>(CreateWindow), WINDOW_DEFAULT),
        LuaDefaults(LuaAs<Title, int, int, int, int, Monitor, int>(CreateWindow), WINDOW_DEFAULT),
        LuaDefaults([](Title title, int x, int y, int width, int height, std::nullptr_t, int style)
                    { return CreateWindow(title, x, y, width, height, std::shared_ptr<Display>(), style); },
                    WINDOW_DEFAULT));
    LuaGlobal(L, "ActiveWindow", ActiveWindow);
    LuaGlobal(L, "Window", [](LuaCast<Window> window) { return window.object; });
    LuaGlobalOverload(
        L, "TransformCoord",
        [](const iVec2& point, LuaCast<Window> from, LuaCast<Window> to) { return TransformCoord(point, from, to); },
        [](int x, int y, LuaCast<Window> from, LuaCast<Window> to) { return TransformCoord(x, y, from, to); });
    BindConstants(L);
}

}
