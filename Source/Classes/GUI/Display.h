#pragma once

#include "Core/Object.h"
#include "Math/Vectors/iVec2.h"
#include "Math/Vectors/iVec3.h"
#include "Math/Vectors/iVec4.h"

#include <vector>

namespace Corvane
{

/// One monitor: its place on the desktop, its scale and its fullscreen modes.
///
///     auto display = GetDisplays()[0]; // the primary one
///     const int width = Round(800 * display->GetScale());
///
/// A monitor keeps its object for as long as it is plugged in.
class Display : public Object
{
public:
    LuaObject Debug(lua_State* L) const override;

    /// The pointer, counted from the display's corner.
    virtual iVec2 GetMousePosition();

    iVec2 GetPosition() const { return position; }
    iVec2 GetSize() const { return size; }
    float GetScale();                             ///< asks the system again; 1 is 96 dots per inch
    iVec4 ClientArea() const { return workarea; } ///< x, y, width and height of what panels and docks leave free
    uint64_t GetMonitor() const { return monitor; }

    static void BindClass(lua_State* L);

    int dpi = 96;
    iVec2 size;
    iVec2 position;
    float scale = 1;
    std::vector<iVec3> graphicsmodes; // width, height and refresh rate; wider than high, ascending

private:
    friend std::vector<std::shared_ptr<Display>> GetDisplays();

    uint64_t monitor = 0; // 0 for a display that belongs to no monitor
    iVec4 workarea;
};

/// Looks at the monitors again. The primary display comes first.
std::vector<std::shared_ptr<Display>> GetDisplays();

/// The functions below answer from the last `GetDisplays`.
std::shared_ptr<Display> GetDisplayAtPoint(int x, int y);
iVec4 GetDesktopRect();       ///< around all displays
iVec4 GetDesktopClientArea(); ///< around the free areas of all displays

}
