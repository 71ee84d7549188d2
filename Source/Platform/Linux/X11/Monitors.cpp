#include "Platform/Linux/Pump.h"
#include "Platform/Linux/X11/Events.h"
#include "Platform/Linux/X11/Monitors.h"
#include "Platform/Linux/X11/NativeWindow.h"

#include <X11/Xatom.h>

#include <algorithm>
#include <charconv>
#include <cmath>

namespace Corvane::Platform
{

namespace
{

constexpr int STANDARD_DPI = 96;

int knowndpi = STANDARD_DPI; // by the windows

int ReadDpi()
{
    constexpr std::string_view name = "Xft.dpi:";
    const Property property = ReadProperty(GetRoot(), XA_RESOURCE_MANAGER);
    const std::string resources = "\n" + std::string(property.bytes.begin(), property.bytes.end());
    size_t start = resources.find("\n" + std::string(name));
    if (start == resources.npos) return STANDARD_DPI;
    start = resources.find_first_not_of(" \t", start + 1 + name.size());
    double value = 0;
    if (start != resources.npos) std::from_chars(resources.data() + start, resources.data() + resources.size(), value);
    return value >= 24 && value <= 2400 ? static_cast<int>(std::lround(value)) : STANDARD_DPI;
}

// The window manager tells one area for all monitors together.
Rect GetWorkArea(const Rect& monitor)
{
    const std::vector<long> areas = ReadNumbers(GetRoot(), "_NET_WORKAREA"); // one for each workspace
    const std::vector<long> current = ReadNumbers(GetRoot(), "_NET_CURRENT_DESKTOP");
    const size_t first = current.empty() ? 0 : current[0] * 4;
    if (first + 4 > areas.size()) return monitor;
    const Rect area{ int(areas[first]), int(areas[first + 1]), int(areas[first + 2]), int(areas[first + 3]) };
    const Rect common = Intersect(monitor, area);
    return common == Rect() ? monitor : common;
}

std::string GetName(Atom atom)
{
    char* const name = XGetAtomName(GetConnection(), atom);
    const std::string result = name ? name : "";
    if (name) XFree(name);
    return result;
}

long GetDistance(const Rect& area, Point point)
{
    const long x = std::max({ area.x - point.x, point.x - (area.x + area.width), 0 });
    const long y = std::max({ area.y - point.y, point.y - (area.y + area.height), 0 });
    return x * x + y * y;
}

}

std::vector<Monitor> GetMonitors()
{
    std::vector<Monitor> monitors;
    if (!GetConnection()) return monitors;
    const int dpi = ReadDpi();
    int count = 0;
    XRRMonitorInfo* const infos = XRRGetMonitors(GetConnection(), GetRoot(), True, &count);
    for (int i = 0; i < count; ++i)
    {
        const XRRMonitorInfo& info = infos[i];
        if (info.width <= 0 || info.height <= 0) continue;
        const Rect area{ info.x, info.y, info.width, info.height };
        monitors.push_back({ info.name, area, GetWorkArea(area), info.primary != 0, dpi, GetName(info.name),
                             info.noutput ? GetModes(info.outputs[0]) : std::vector<MonitorMode>() });
    }
    if (infos) XRRFreeMonitors(infos);
    return monitors;
}

Id GetMonitorOf(Id window)
{
    const Rect frame = GetFrame(window);
    const Point origin = ToScreen(window, {});
    const Rect place{ origin.x, origin.y, frame.width, frame.height };
    const Point center{ place.x + place.width / 2, place.y + place.height / 2 };
    Id best = 0;
    long largest = -1, nearest = 0;
    for (const Monitor& monitor : GetMonitors())
    {
        const Rect common = Intersect(place, monitor.area);
        const long shown = static_cast<long>(common.width) * common.height,
                   distance = GetDistance(monitor.area, center);
        if (shown < largest || (shown == largest && distance >= nearest)) continue;
        best = monitor.id;
        largest = shown;
        nearest = distance;
    }
    return best;
}

void OpenMonitors()
{
    knowndpi = ReadDpi();
}

void HandleDesktopProperty(const XPropertyEvent& event)
{
    if (event.atom != XA_RESOURCE_MANAGER) return;
    const int before = knowndpi, now = ReadDpi();
    knowndpi = now;
    if (now == before) return;
    for (const Id id : GetNatives())
    {
        const NativeWindow& window = *FindNative(id);
        if (window.child) continue;
        const Rect frame = window.GetFrame();
        const int width = frame.width - window.client.width, height = frame.height - window.client.height;
        const Rect scaled{ frame.x, frame.y, window.client.width * now / before + width,
                           window.client.height * now / before + height };
        Post({ .type = MessageType::SCALE, .window = id, .area = LimitArea(scaled), .code = now });
    }
}

}
