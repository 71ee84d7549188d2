/*
 * Gets the desktop's wishes for text from the X server. GetDesktopSetting finds the window of the
 * settings daemon, fetches its property as one block of bytes and lets FindSetting walk through
 * the entries with a SettingsReader, which moves forward only. ApplyDesktopRendering takes the
 * other way, through cairo and the X resources. Without a connection the first returns an empty
 * text and the second leaves the options as they are.
 */
#include "Platform/Linux/CairoCanvas.h"
#include "Platform/Linux/DesktopFont.h"
#include "Platform/Linux/X11/X11.h"

#include <cairo-xlib.h>

namespace Corvane::Platform
{

namespace
{

/// Reads the property of the settings daemon; past its end every number is 0 and every text empty.
class SettingsReader
{
public:
    explicit SettingsReader(std::string_view data) : data(data) { swapped = data.starts_with('\1'); }

    std::uint32_t ReadNumber(size_t size)
    {
        std::uint32_t value = 0;
        const std::string_view bytes = Take(size);
        // The bytes 00 00 01 02 give 258 when swapped, as do 02 01 00 00 when not.
        for (size_t i = 0; i < bytes.size(); ++i)
            value |= std::uint32_t(std::uint8_t(bytes[i])) << (8 * (swapped ? bytes.size() - 1 - i : i));
        return value;
    }

    std::string_view ReadText(size_t size)
    {
        const std::string_view text = Take(size);
        // Texts are padded to a multiple of 4: one of 5 bytes is followed by 3 more, one of 8 by
        // none.
        Take((4 - size % 4) % 4);
        return text;
    }

    bool AtEnd() const { return data.empty(); }

private:
    std::string_view Take(size_t size)
    {
        // Dropping the rest makes AtEnd true, so data that is cut off ends the loop in
        // FindSetting.
        if (size > data.size())
        {
            data = {};
            return {};
        }
        const std::string_view taken = data.substr(0, size);
        data.remove_prefix(size);
        return taken;
    }

    std::string_view data;
    bool swapped; // the highest byte comes first
};

std::string FindSetting(std::string_view settings, std::string_view wanted)
{
    enum Kind
    {
        INTEGER,
        STRING,
        COLOR,
    };
    SettingsReader reader(settings);
    reader.ReadNumber(4); // byte order
    reader.ReadNumber(4); // serial number
    reader.ReadNumber(4); // count
    while (!reader.AtEnd())
    {
        const auto kind = reader.ReadNumber(1);
        reader.ReadNumber(1);
        const std::string_view name = reader.ReadText(reader.ReadNumber(2));
        reader.ReadNumber(4); // serial number of the last change
        // The value is read even when the name does not match, since the next entry starts right
        // behind it.
        const std::string_view value = reader.ReadText(kind == STRING ? reader.ReadNumber(4) : kind == COLOR ? 8 : 4);
        if (kind == STRING && name == wanted) return std::string(value);
    }
    return {};
}

}

std::string GetDesktopSetting(std::string_view name)
{
    ::Display* const connection = GetConnection();
    if (!connection) return {};
    // Each screen has a daemon of its own; for the first the name is _XSETTINGS_S0.
    const std::string selection = "_XSETTINGS_S" + std::to_string(DefaultScreen(connection));
    const ::Window daemon = XGetSelectionOwner(connection, XInternAtom(connection, selection.c_str(), False));
    if (!daemon) return {};

    const Atom property = XInternAtom(connection, "_XSETTINGS_SETTINGS", False);
    Atom type = 0;
    int format = 0;
    unsigned long size = 0, left = 0;
    unsigned char* data = nullptr;
    // The length counts units of 4 bytes, so at most 1 MiB is read.
    XGetWindowProperty(connection, daemon, property, 0, 1 << 18, False, property, &type, &format, &size, &left, &data);
    const std::unique_ptr<unsigned char, decltype(&XFree)> owner(data, XFree);
    // FindSetting returns a copy, which outlives the data freed here.
    return data && format == 8 ? FindSetting({ reinterpret_cast<char*>(data), size }, name) : std::string();
}

void ApplyDesktopRendering(cairo_font_options_t* options)
{
    ::Display* const connection = GetConnection();
    // This resource serves as the sign that the desktop has a wish at all.
    if (!connection || !XGetDefault(connection, "Xft", "hintstyle")) return;
    // Nothing is drawn on this surface: it exists so that cairo looks up the font options of the
    // screen.
    const Surface screen(cairo_xlib_surface_create(connection, DefaultRootWindow(connection),
                                                   DefaultVisual(connection, DefaultScreen(connection)), 1, 1));
    cairo_surface_get_font_options(screen.get(), options);
}

}
