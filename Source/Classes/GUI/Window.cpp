#include "GUI/WindowPainter.h"

#include "Core/GameEngine.h"
#include "Files/System.h"
#include "GUI/Display.h"
#include "GUI/Interface.h"
#include "GUI/Widgets/TextField.h"
#include "Graphics/Materials/Framebuffer.h"
#include "Platform/WindowSystem.h"

#include <algorithm>

namespace Corvane
{

std::weak_ptr<Object> DragSource;

namespace
{

bool IsMouseButton(int key)
{
    return key == MOUSE_LEFT || key == MOUSE_RIGHT || (key >= MOUSE_MIDDLE && key <= 6);
}

template<size_t N>
bool Take(std::array<bool, N>& hits, int index)
{
    return index >= 0 && index < int(N) && std::exchange(hits[index], false);
}

int fullscreenwindows = 0;

bool SetDisplayMode(const Display& display, int width, int height)
{
    const bool known = std::any_of(display.graphicsmodes.begin(), display.graphicsmodes.end(),
                                   [&](const iVec3& mode) { return mode.x == width && mode.y == height; });
    if (!known || !Platform::SetMode(display.GetMonitor(), width, height)) return false;
    GetDisplays();
    return true;
}

/// The displays keep their modes until the last fullscreen window is gone.
void LeaveFullscreen()
{
    if (--fullscreenwindows > 0) return;
    Platform::RestoreModes();
    GetDisplays();
}

}

std::shared_ptr<Window> CreateWindow(const WString& title, int x, int y, int width, int height,
                                     const std::shared_ptr<Display>& display, int style)
{
    const auto displays = display ? std::vector{ display } : GetDisplays();
    if (displays.empty())
    {
        Print(u"Error: There is no display to open the window on.");
        return nullptr;
    }
    auto window = std::make_shared<Window>();
    if (!window->Initialize(displays[0], title, x, y, width, height, style, nullptr)) return nullptr;
    PeekEvent();
    return window;
}

std::shared_ptr<Window> CreateWindow(const WString& title, int x, int y, int width, int height,
                                     const std::shared_ptr<Window>& parent, int style)
{
    if (!parent) return CreateWindow(title, x, y, width, height, std::shared_ptr<Display>(), style);
    auto window = std::make_shared<Window>();
    return window->Initialize(parent->display, title, x, y, width, height, style, parent) ? window : nullptr;
}

std::shared_ptr<Window> Window::Find(uint64_t handle)
{
    const auto& windows = GameEngine::Get()->windowmap;
    const auto entry = windows.find(handle);
    return entry == windows.end() ? nullptr : entry->second.lock();
}

std::shared_ptr<Window> ActiveWindow()
{
    return Window::Find(Platform::GetFocus());
}

std::shared_ptr<Window> GetWindowAtPoint(int x, int y)
{
    return Window::Find(Platform::GetWindowAt({ x, y }));
}

Window::Window() : painter(std::make_unique<Painter>(*this)) {}

Window::~Window()
{
    if (const auto owner = GetParent())
        std::erase_if(owner->kids, [](const std::weak_ptr<Window>& kid) { return kid.expired(); });
    if (!cursorvisible) Platform::ShowPointer(true);
    if (!handle) return;
    painter->canvas = nullptr;
    Platform::CloseWindow(handle);
    if (style & WINDOW_FULLSCREEN) LeaveFullscreen();

    GameEngine* engine = GameEngine::Get();
    engine->windowmap.erase(handle);
    std::erase_if(engine->windows, [](const std::weak_ptr<Window>& window) { return window.expired(); });
}

bool Window::Initialize(const std::shared_ptr<Display>& display, const WString& title, int x, int y, int width,
                        int height, int style, const std::shared_ptr<Window>& parent)
{
    if (!display) RuntimeError(u"A display is required.");
    GameEngine* engine = GameEngine::Get();
    this->display = display;
    this->style = style;
    this->parent = parent;
    text = title;
    hidden = style & WINDOW_HIDDEN;
    if (!Open(x, y, width, height)) return false;

    engine->windowmap[handle] = engine->windows.emplace_back(std::static_pointer_cast<Window>(Self()));
    if (parent) parent->kids.push_back(std::static_pointer_cast<Window>(Self()));
    UpdateRects();
    SetCursor(CURSOR_DEFAULT);
    if (!hidden)
    {
        Platform::ShowWindow(handle, true);
        UpdateRects();
    }
    toldsize = clientsize;
    return true;
}

/// Makes the native window.
bool Window::Open(int x, int y, int width, int height)
{
    const bool fullscreen = style & WINDOW_FULLSCREEN, child = IsChild(), framed = !fullscreen && !child;
    const bool centered = framed && style & WINDOW_CENTER;
    if (fullscreen)
    {
        if (!SetDisplayMode(*display, width, height)) return false;
        ++fullscreenwindows;
        x = y = 0;
    }
    iVec2 corner = centered ? (display->size - iVec2(width, height)) / 2 : iVec2(x, y);
    if (!child) corner += display->position;

    handle = Platform::OpenWindow({ .title = text,
                                    .frame = { corner.x, corner.y, width, height },
                                    .parent = parent.expired() ? 0 : parent.lock()->handle,
                                    .titled = framed && style & WINDOW_TITLEBAR,
                                    .resizable = framed && style & WINDOW_RESIZABLE,
                                    .child = child,
                                    .fullscreen = fullscreen,
                                    .acceptfiles = (style & WINDOW_ACCEPTFILES) != 0 });
    if (!handle && fullscreen) LeaveFullscreen();
    if (!handle) return false;

    UpdateRects();
    const iVec2 border = size - clientsize;
    if (framed && style & WINDOW_CLIENTCOORDS && border != iVec2())
    {
        if (centered) corner -= border / 2;
        Platform::SetFrame(handle, { corner.x, corner.y, width + border.x, height + border.y });
    }
    return true;
}

void Window::UpdateLayout()
{
    for (const std::weak_ptr<Interface>& weak : std::vector(interfaces))
        if (const auto gui = weak.lock(); gui && !gui->GetFlag()) gui->UpdateLayout();
}

void Window::Enable()
{
    Platform::SetEnabled(handle, true);
}

void Window::Disable()
{
    Platform::SetEnabled(handle, false);
}

void Window::SetText(const WString& text)
{
    if (this->text == text) return;
    this->text = text;
    Platform::SetTitle(handle, text);
}

void Window::SetParent(const std::shared_ptr<Window>& parent)
{
    const std::shared_ptr<Window> old = GetParent();
    for (std::shared_ptr<Window> window = parent; window; window = window->GetParent())
        if (window.get() == this) return;
    if (old == parent) return;

    const auto self = std::static_pointer_cast<Window>(Self());
    if (old) std::erase_if(old->kids, [&](const std::weak_ptr<Window>& kid) { return kid.lock() == self; });
    if (parent) parent->kids.push_back(self);
    this->parent = parent;
    Platform::SetParent(handle, parent ? parent->handle : 0);
}

void Window::UpdateRects()
{
    const Platform::Rect frame = Platform::GetFrame(handle);
    Platform::Point corner{ frame.x, frame.y };
    if (IsChild()) corner = Platform::ToScreen(GetParent()->handle, corner);
    const Platform::Point client = Platform::GetClientSize(handle);
    position = iVec2(corner.x, corner.y);
    size = iVec2(frame.width, frame.height);
    clientsize = iVec2(client.x, client.y);
    if (const auto target = GetFramebuffer()) target->size = clientsize;
}

iVec2 Window::GetPosition(bool global)
{
    UpdateRects();
    const std::shared_ptr<Window> parent = global ? nullptr : GetParent();
    return parent ? position - parent->GetPosition(true) : position;
}

void Window::SetShape(int x, int y, int width, int height)
{
    iVec2 corner(x, y);
    if (IsChild()) corner = TransformCoord(corner, GetParent(), nullptr);
    if (position == corner && size == iVec2(width, height)) return;
    if (size != iVec2(width, height) && GetFramebuffer() && GameEngine::Get()->multithreaded)
        RuntimeError(u"Cannot change the size of a window that has a framebuffer in a multithreaded application.");

    const iVec2 oldsize = size;
    reshaping = true;
    Restore();
    if (!(style & WINDOW_FULLSCREEN))
        Platform::SetFrame(handle, { x, y, width, height });
    else if (SetDisplayMode(*display, width, height))
        Platform::SetFrame(handle, { display->position.x, display->position.y, width, height });
    reshaping = false;

    UpdateRects();
    for (const std::weak_ptr<Interface>& weak : std::vector(interfaces))
    {
        const auto gui = weak.lock();
        if (gui) gui->ProcessEvent(EVENT_WINDOWFRAMEACTION, Self()); // an open list would stay behind
        if (gui && size != oldsize) gui->ProcessEvent(EVENT_WINDOWSIZE, Self(), 0, 0, 0, size.x, size.y);
    }
    Paint(0, 0, clientsize.x, clientsize.y);
}

void Window::SetShape(const iVec2& position, const iVec2& size)
{
    SetShape(position.x, position.y, size.x, size.y);
}

void Window::SetMinSize(int width, int height)
{
    minsize = iVec2(width, height);
    Platform::SetMinSize(handle, { width, height });
}

void Window::SetMinSize(const iVec2& size)
{
    SetMinSize(size.x, size.y);
}

void Window::Maximize()
{
    if (!(style & WINDOW_RESIZABLE)) return;
    Platform::SetState(handle, Platform::WindowState::MAXIMIZED);
    maximized = true;
    minimized = false;
}

void Window::Minimize()
{
    if (!(style & WINDOW_RESIZABLE)) return;
    Platform::SetState(handle, Platform::WindowState::MINIMIZED);
    minimized = true;
    maximized = false;
}

void Window::Restore()
{
    if (!minimized && !maximized) return;
    Platform::SetState(handle, Platform::WindowState::NORMAL);
    minimized = maximized = false;
}

void Window::SetHidden(bool hide)
{
    if (hidden == hide) return;
    hidden = hide;
    dismissed &= hide;
    HoldInterface();
    if (hide)
    {
        Platform::HideWindow(handle);
        FlushKeys();
        mousedown = mousehit = {};
        kept.clear();
        // A text field that waits for the keyboard would go on the next time that the window is used.
        for (const std::weak_ptr<Interface>& weak : std::vector(interfaces))
            if (const auto gui = weak.lock(); gui && std::dynamic_pointer_cast<TextField>(gui->GetFocus()))
                gui->SetFocus(nullptr);
        return;
    }
    Paint(0, 0, clientsize.x, clientsize.y); // into the back buffer, so that it appears with its content
    Platform::ShowWindow(handle, false);
    if (painter->canvas) painter->canvas->Present({ 0, 0, clientsize.x, clientsize.y });
}

void Window::Activate()
{
    Platform::Activate(handle);
}

bool Window::Closed()
{
    PollMessages();
    if (std::exchange(closed, false)) return true;
    if (std::exchange(dismissed, false)) HoldInterface(); // who asks again goes on with it
    return false;
}

void Window::Close()
{
    closed = true;
    Dismiss();
}

void Window::Dismiss()
{
    dismissed = true;
    kept.clear();
    HoldInterface();
}

void Window::PollMessages()
{
    if (polling) return;
    struct Guard
    {
        bool& polling;
        Guard(bool& polling) : polling(polling) { polling = true; }
        ~Guard() { polling = false; }
    } guard(polling);

    // A game asks for many keys in a frame. Only the first answer tells where the mouse is: listeners may be slow.
    constexpr uint64_t PAUSE = 4; // milliseconds, less than a frame
    static uint64_t lasttime = 0;
    using enum Platform::InputUse;
    const bool isfirst = Millisecs() - lasttime >= PAUSE;
    Platform::PumpAll(isfirst ? ALL : WITHOUT_MOTION);
    if (isfirst) lasttime = Millisecs();
}

bool Window::IsKeyDown(int key) const
{
    if (IsMouseButton(key)) return mousedown[key];
    return key >= 0 && key < int(keydown.size()) && keydown[key];
}

bool Window::KeyDown(int key)
{
    PollMessages();
    return IsKeyDown(key);
}

bool Window::KeyHit(int key)
{
    PollMessages();
    return Take(keyhit, key);
}

bool Window::MouseDown(int button)
{
    PollMessages();
    return IsMouseButton(button) && mousedown[button];
}

bool Window::MouseHit(int button)
{
    PollMessages();
    return Take(mousehit, button);
}

void Window::FlushKeys()
{
    keydown = keyhit = {};
}

void Window::FlushMouse()
{
    mouseaxis = Vec2();
    wheel = 0;
    wheelposition = 0;
    mousedown = mousehit = {};
}

/// Forgets what is held down and tells the listeners that it is up.
void Window::ReleaseInput()
{
    const auto keys = keydown;
    const auto buttons = mousedown;
    FlushKeys();
    FlushMouse();
    for (size_t i = 0; i < keys.size(); ++i)
        if (keys[i]) ReportEvent({ EVENT_KEYUP, Self(), static_cast<int>(i) });
    for (size_t i = 0; i < buttons.size(); ++i)
        if (buttons[i]) ReportEvent({ EVENT_MOUSEUP, Self(), static_cast<int>(i) });
}

Vec3 Window::GetMouseAxis(int divisor)
{
    PollMessages();
    const Vec2 axis = mouseaxis / float(divisor == 0 ? 1 : divisor);
    return Vec3(axis.x, axis.y, wheel);
}

iVec3 Window::GetMousePosition()
{
    const Platform::Point pointer = Platform::ToClient(handle, Platform::GetPointerPosition());
    return iVec3(pointer.x, pointer.y, wheelposition);
}

void Window::SetMousePosition(int x, int y)
{
    Platform::SetPointerPosition(Platform::ToScreen(handle, { x, y }));
}

void Window::SetMousePosition(const iVec2& position)
{
    SetMousePosition(position.x, position.y);
}

void Window::ShowMouse()
{
    if (!std::exchange(cursorvisible, true)) Platform::ShowPointer(true);
    FlushMouse();
    FlushKeys();
}

void Window::HideMouse()
{
    if (std::exchange(cursorvisible, false)) Platform::ShowPointer(false);
}

void Window::SetCursor(MouseCursor cursor, bool drag)
{
    if (cursor == CURSOR_NONE) return HideMouse();
    if (cursor > CURSOR_NONE && cursor < CURSOR_CUSTOM)
        cursors[drag] = Platform::LoadPointer(static_cast<Platform::PointerShape>(cursor));
    ApplyCursor();
    if (!std::exchange(cursorvisible, true)) Platform::ShowPointer(true);
}

void Window::SetCustomCursor(uint64_t cursor, bool drag)
{
    cursors[drag] = cursor;
    ApplyCursor();
}

void Window::ApplyCursor()
{
    const uint64_t pointer = cursors[!DragSource.expired()];
    if (pointer) Platform::SetPointer(handle, pointer);
}

}
