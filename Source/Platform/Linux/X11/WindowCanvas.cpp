#include "Platform/Linux/CairoCanvas.h"
#include "Platform/Linux/X11/X11.h"

#include <cairo-xlib.h>

namespace Corvane::Platform
{

namespace
{

/// Draws into memory that the X server shares when it can, and copies from there to the window.
class WindowCanvas : public CairoCanvas
{
public:
    WindowCanvas(::Display* connection, const XWindowAttributes& attributes, Id window)
        : connection(connection),
          screen(cairo_xlib_surface_create(connection, window, attributes.visual, attributes.width, attributes.height))
    {
        XSetWindowBackgroundPixmap(connection, window, 0); // what was drawn stays while the window grows
    }

    void Begin(Point size) override
    {
        cairo_xlib_surface_set_size(screen.get(), size.x, size.y);
        CairoCanvas::Begin(size);
    }

    void Present(const Rect& area) override
    {
        const Context context(cairo_create(screen.get()));
        cairo_set_source_surface(context.get(), buffer.get(), 0, 0);
        cairo_rectangle(context.get(), area.x, area.y, area.width, area.height);
        cairo_fill(context.get());
        cairo_surface_flush(screen.get());
        XFlush(connection);
    }

protected:
    Surface MakeBuffer(int width, int height) override
    {
        Surface shared(cairo_surface_create_similar_image(screen.get(), CAIRO_FORMAT_RGB24, width, height));
        return cairo_surface_status(shared.get()) == CAIRO_STATUS_SUCCESS ? std::move(shared) : nullptr;
    }

private:
    ::Display* connection;
    Surface screen;
};

}

std::unique_ptr<Canvas> Canvas::ForWindow(Id window)
{
    ::Display* const connection = GetConnection();
    XWindowAttributes attributes;
    if (!connection || !XGetWindowAttributes(connection, window, &attributes)) return nullptr;
    return std::make_unique<WindowCanvas>(connection, attributes, window);
}

}
