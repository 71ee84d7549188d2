#include "Platform/Linux/X11/NativeWindow.h"

#include <X11/Xcursor/Xcursor.h>
#include <X11/cursorfont.h>

#include <map>

namespace Corvane::Platform
{

namespace
{

struct Shape
{
    PointerShape shape;
    std::vector<const char*> names; // in themes, the newest convention first
    unsigned fallback;              // of the server itself
};

const Shape SHAPES[] = {
    { PointerShape::ARROW, { "default", "left_ptr" }, XC_left_ptr },
    { PointerShape::HAND, { "pointer", "hand2" }, XC_hand2 },
    { PointerShape::CROSS, { "crosshair" }, XC_crosshair },
    { PointerShape::TEXT, { "text", "xterm" }, XC_xterm },
    { PointerShape::SIZE_NS, { "ns-resize", "size_ver" }, XC_sb_v_double_arrow },
    { PointerShape::SIZE_WE, { "ew-resize", "size_hor" }, XC_sb_h_double_arrow },
    { PointerShape::SIZE_NESW, { "nesw-resize", "size_bdiag" }, XC_top_right_corner },
    { PointerShape::SIZE_NWSE, { "nwse-resize", "size_fdiag" }, XC_top_left_corner },
    { PointerShape::SIZE_ALL, { "all-scroll", "size_all" }, XC_fleur },
    { PointerShape::DRAG, { "dnd-move", "move", "grabbing" }, XC_fleur },
    { PointerShape::DRAG_ADD, { "dnd-copy", "copy" }, XC_plus },
    { PointerShape::NO, { "no-drop", "dnd-no-drop", "not-allowed", "crossed_circle" }, XC_X_cursor },
};

bool shown = true;

::Cursor Load(const Shape& shape)
{
    for (const char* name : shape.names)
        if (const ::Cursor cursor = XcursorLibraryLoadCursor(GetConnection(), name)) return cursor;
    return XCreateFontCursor(GetConnection(), shape.fallback);
}

::Cursor GetInvisible()
{
    static const ::Cursor cursor = []
    {
        const char nothing = 0;
        const ::Pixmap empty = XCreateBitmapFromData(GetConnection(), GetRoot(), &nothing, 1, 1);
        XColor color{};
        const ::Cursor invisible = XCreatePixmapCursor(GetConnection(), empty, empty, &color, &color, 0, 0);
        XFreePixmap(GetConnection(), empty);
        return invisible;
    }();
    return cursor;
}

}

Id LoadPointer(PointerShape shape)
{
    static std::map<PointerShape, ::Cursor> loaded;
    if (!GetConnection()) return 0;
    ::Cursor& cursor = loaded[shape];
    for (const Shape& known : SHAPES)
        if (!cursor && known.shape == shape) cursor = Load(known);
    return cursor;
}

void SetPointer(Id id, Id pointer)
{
    NativeWindow* const window = FindNative(id);
    if (!window || window->pointer == pointer) return;
    window->pointer = pointer;
    if (shown) XDefineCursor(GetConnection(), id, pointer);
}

void ShowPointer(bool show)
{
    if (!GetConnection() || show == shown) return;
    shown = show;
    for (const Id id : GetNatives())
        XDefineCursor(GetConnection(), id, show ? FindNative(id)->pointer : GetInvisible());
}

Point GetPointerPosition()
{
    Point position;
    if (!GetConnection()) return position;
    ::Window root, child;
    int unused;
    unsigned mask;
    XQueryPointer(GetConnection(), GetRoot(), &root, &child, &position.x, &position.y, &unused, &unused, &mask);
    return position;
}

void SetPointerPosition(Point screen)
{
    if (!GetConnection()) return;
    XWarpPointer(GetConnection(), 0, GetRoot(), 0, 0, 0, 0, screen.x, screen.y);
    XFlush(GetConnection());
}

}
