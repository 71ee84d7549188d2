#include "Platform/Canvas.h"

#include <gtest/gtest.h>

#include <string>

#include <X11/Xlib.h> // last: it defines None

namespace Platform = Corvane::Platform;

namespace
{

/// Plays the desktop's settings daemon on a connection of its own.
class SettingsDaemon
{
public:
    SettingsDaemon() : window(XCreateSimpleWindow(display, DefaultRootWindow(display), 0, 0, 1, 1, 0, 0, 0))
    {
        XSetSelectionOwner(display, XInternAtom(display, "_XSETTINGS_S0", False), window, CurrentTime);
    }

    ~SettingsDaemon() { XCloseDisplay(display); }

    void Publish(const std::string& data)
    {
        const Atom property = XInternAtom(display, "_XSETTINGS_SETTINGS", False);
        XChangeProperty(display, window, property, property, 8, PropModeReplace,
                        reinterpret_cast<const unsigned char*>(data.data()), static_cast<int>(data.size()));
        XSync(display, False);
    }

private:
    ::Display* display = XOpenDisplay(nullptr);
    ::Window window;
};

/// A number of 2 or 4 bytes in either order.
std::string Number(unsigned value, int size, bool swapped)
{
    std::string text;
    for (int i = 0; i < size; ++i) text += static_cast<char>(value >> 8 * (swapped ? size - 1 - i : i));
    return text;
}

std::string Setting(char kind, std::string name, const std::string& value, bool swapped)
{
    const std::string size = Number(static_cast<unsigned>(name.size()), 2, swapped);
    name.resize((name.size() + 3) / 4 * 4);
    return std::string{ kind, 0 } + size + name + Number(7, 4, swapped) + value;
}

}

TEST(MenuFont, IsTheDesktopsChoice)
{
    Platform::SetMenuFont({});
    EXPECT_EQ(Platform::MenuFont().pixels, 12);
    SettingsDaemon daemon;
    for (const bool swapped : { false, true })
    {
        const std::string font = swapped ? "DejaVu Serif Bold 7.50" : "DejaVu Serif Bold 10.5";
        const std::string data = std::string{ char(swapped), 0, 0, 0 } + Number(1, 4, swapped) + Number(3, 4, swapped) +
                                 Setting(0, "Xft/DPI", Number(98304, 4, swapped), swapped) +
                                 Setting(2, "Some/Color", std::string(8, 'x'), swapped) +
                                 Setting(1, "Gtk/FontName", Number(22, 4, swapped) + font + std::string(2, 0), swapped);
        daemon.Publish(data);
        const Platform::FontSpec spec = Platform::MenuFont();
        EXPECT_EQ(spec.family, "DejaVu Serif");
        EXPECT_EQ(spec.weight, 700);
        EXPECT_DOUBLE_EQ(spec.pixels, swapped ? 10 : 12); // larger texts would be cut off
        for (size_t length = 0; length < data.size(); ++length)
        {
            daemon.Publish(data.substr(0, length));
            Platform::MenuFont();
        }
    }
    Platform::SetMenuFont({ .family = "DejaVu Sans", .file = {}, .pixels = 13 });
    EXPECT_EQ(Platform::MenuFont().pixels, 13);
}
