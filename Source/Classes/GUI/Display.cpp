/*
 * Keeps a list of the displays and the rectangles around them. GetDisplays rebuilds both from what
 * the platform reports, and the lookups by point and for the desktop work on that result. A
 * display's own GetScale asks the platform again, but changes only that display.
 */
#include "GUI/Display.h"

#include "Platform/WindowSystem.h"

#include <algorithm>

namespace Corvane
{

namespace
{

constexpr float DPI_AT_SCALE_1 = 96;

// Empty until the first GetDisplays, so GetDisplayAtPoint finds nothing before it.
std::vector<std::shared_ptr<Display>> displays; // as of the last look, the primary one first
iVec4 desktoprect, desktopclientarea;

iVec4 ToVec4(const Platform::Rect& r)
{
    return { r.x, r.y, r.width, r.height };
}

/// The rectangle around both; an empty one does not count.
iVec4 Unite(const iVec4& a, const iVec4& b)
{
    // The union starts from an empty rectangle, which would otherwise pull the corner to 0, 0. For
    // 0, 0, 1920, 1080 and -1280, 0, 1280, 1024 the result is -1280, 0, 3200, 1080.
    if (a.z <= 0 || a.w <= 0) return b;
    const int left = std::min(a.x, b.x), top = std::min(a.y, b.y);
    return { left, top, std::max(a.x + a.z, b.x + b.z) - left, std::max(a.y + a.w, b.y + b.w) - top };
}

/// Fullscreen windows are wider than high.
std::vector<iVec3> GetGraphicsModes(const Platform::Monitor& monitor)
{
    std::vector<iVec3> modes;
    for (const Platform::MonitorMode& mode : monitor.modes)
        if (mode.width > mode.height) modes.emplace_back(mode.width, mode.height, mode.frequency);
    // Equal modes must be neighbours for std::unique to drop them.
    std::sort(modes.begin(), modes.end());
    modes.erase(std::unique(modes.begin(), modes.end()), modes.end());
    return modes;
}

}

std::vector<std::shared_ptr<Display>> GetDisplays()
{
    // Displays whose monitor is gone are not taken over; they live on only with those who hold
    // them.
    const std::vector<std::shared_ptr<Display>> known = std::exchange(displays, {});
    desktoprect = desktopclientarea = iVec4();
    std::vector<Platform::Monitor> monitors = Platform::GetMonitors();
    // Stable, so the other monitors keep the system's order.
    std::stable_partition(monitors.begin(), monitors.end(), [](const auto& monitor) { return monitor.primary; });
    for (const Platform::Monitor& monitor : monitors)
    {
        // Reusing the object by its monitor's id lets everyone who holds it see the new values.
        const auto same = std::find_if(known.begin(), known.end(),
                                       [&](const auto& display) { return display->monitor == monitor.id; });
        const auto display = same != known.end() ? *same : std::make_shared<Display>();
        display->monitor = monitor.id;
        display->position = iVec2(monitor.area.x, monitor.area.y);
        display->size = iVec2(monitor.area.width, monitor.area.height);
        display->workarea = ToVec4(monitor.workarea);
        display->graphicsmodes = GetGraphicsModes(monitor);
        display->dpi = monitor.dpi;
        display->scale = monitor.dpi / DPI_AT_SCALE_1;

        displays.push_back(display);
        desktoprect = Unite(desktoprect, ToVec4(monitor.area));
        desktopclientarea = Unite(desktopclientarea, display->workarea);
    }
    return displays;
}

std::shared_ptr<Display> GetDisplayAtPoint(int x, int y)
{
    for (const std::shared_ptr<Display>& display : displays)
    {
        const iVec2 corner = display->position, end = corner + display->size;
        // The right and bottom edges are outside, so a pixel on a shared border belongs to one
        // display: a width of 1920 from 0 covers 0 to 1919.
        if (x >= corner.x && x < end.x && y >= corner.y && y < end.y) return display;
    }
    return nullptr;
}

iVec4 GetDesktopRect()
{
    // Empty means that nobody has looked yet, or that no monitor was found.
    if (desktoprect.z == 0 || desktoprect.w == 0) GetDisplays();
    return desktoprect;
}

iVec4 GetDesktopClientArea()
{
    if (desktopclientarea.z == 0 || desktopclientarea.w == 0) GetDisplays();
    return desktopclientarea;
}

iVec2 Display::GetMousePosition()
{
    const Platform::Point pointer = Platform::GetPointerPosition();
    // Negative or beyond the size while the pointer is on another display.
    return iVec2(pointer.x, pointer.y) - position;
}

float Display::GetScale()
{
    for (const Platform::Monitor& found : Platform::GetMonitors())
    {
        if (found.id != monitor) continue;
        dpi = found.dpi;
        // Keeps `dpi` and `scale` in step; 144 dots per inch give 1.5.
        return scale = dpi / DPI_AT_SCALE_1;
    }
    // The monitor is gone. The fields keep their last values.
    return 1;
}

}
