#include "Platform/Linux/X11/NativeWindow.h"

#include <algorithm>
#include <unordered_map>

namespace Corvane::Platform
{

namespace
{

std::unordered_map<Id, NativeWindow> natives;

}

NativeWindow* FindNative(Id window)
{
    const auto found = natives.find(window);
    return found == natives.end() ? nullptr : &found->second;
}

std::vector<Id> GetNatives()
{
    std::vector<Id> ids;
    for (const auto& [id, window] : natives) ids.push_back(id);
    return ids;
}

NativeWindow& AddNative(const NativeWindow& window)
{
    return natives[window.id] = window;
}

void RemoveNative(Id window)
{
    natives.erase(window);
}

Rect LimitArea(Rect area)
{
    constexpr int largest = 32767;
    area.x = std::clamp(area.x, -largest, largest);
    area.y = std::clamp(area.y, -largest, largest);
    area.width = std::clamp(area.width, 1, largest);
    area.height = std::clamp(area.height, 1, largest);
    return area;
}

Rect Intersect(const Rect& a, const Rect& b)
{
    const auto end = [](int start, int length) { return static_cast<std::int64_t>(start) + length; };
    const int left = std::max(a.x, b.x), top = std::max(a.y, b.y);
    const auto width = std::min(end(a.x, a.width), end(b.x, b.width)) - left;
    const auto height = std::min(end(a.y, a.height), end(b.y, b.height)) - top;
    return width > 0 && height > 0 ? Rect{ left, top, int(width), int(height) } : Rect();
}

Rect NativeWindow::GetFrame() const
{
    return { client.x - borders.left, client.y - borders.top, client.width + borders.left + borders.right,
             client.height + borders.top + borders.bottom };
}

Rect NativeWindow::ToClientArea(const Rect& frame) const
{
    const Rect outer = LimitArea(frame);
    return LimitArea({ outer.x + borders.left, outer.y + borders.top, outer.width - borders.left - borders.right,
                       outer.height - borders.top - borders.bottom });
}

}
