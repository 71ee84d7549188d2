#pragma once

#include "Platform/Types.h"

#include <array>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <utility>
#include <vector>

namespace Corvane::Platform
{

/// Which font to open. A file wins over a family name; an unknown family gives the system's default.
struct FontSpec
{
    std::string family, file;
    double pixels = 12; // em size
    int weight = 400;   // 100 to 1000; 400 is regular, 700 bold
};

/// An open font. Every character is a whole number of pixels wide and nothing is kerned, so the width of a text is the
/// sum of its parts: carets and selections can be placed by measuring what stands before them, as long as nothing is
/// written from right to left. Fonts belong to the thread that paints.
class Font
{
public:
    virtual ~Font() = default;

    virtual int GetHeight() const = 0;  ///< of a line's cell: ascent and descent
    virtual int GetAscent() const = 0;  ///< from the cell's top down to the base line
    virtual int GetLeading() const = 0; ///< what the font asks for between two cells

    /// Width of the widest line, blanks at its end included. Tabs are expanded. Measured texts are remembered.
    virtual int MeasureText(Text text) = 0;

    /// Where each UTF-16 unit of a line begins and ends. In text from right to left it ends left of its beginning.
    virtual std::vector<std::pair<int, int>> LocateUnits(Text line) = 0;
};

/// The desktop's font for menus and buttons, at the size that belongs to 96 dpi. It has 12 pixels at most: interfaces
/// are laid out for these, and grow as a whole with the desktop's scale.
FontSpec MenuFont();

/// Replaces the desktop's choice; a FontSpec without a name goes back to it.
void SetMenuFont(const FontSpec& spec);

/// Fonts are shared: the same description gives the same font while somebody holds it. Never empty.
std::shared_ptr<Font> OpenFont(const FontSpec& spec);

bool HasFonts(); ///< else no text shows, and `OpenFont` gives one without characters

/// One of the fonts in a file.
struct FontFile
{
    std::string path;
    int number = 0;
};

/// The system's font that is the likeliest choice for a character. Without a path when none has it.
FontFile FindFontWith(char32_t character);

/// A picture made ready for drawing.
class Image
{
public:
    virtual ~Image() = default;
};

/// Makes an image from rows of blue, green, red, alpha from the top, the colours not multiplied by alpha. The pixels
/// are copied. Empty when a side is below 1 or too large.
std::shared_ptr<Image> MakeImage(int width, int height, const std::uint8_t* bgra, bool opaque);

enum TextFlags : int
{
    TEXTFLAG_CENTER = 1,
    TEXTFLAG_RIGHT = 2,
    TEXTFLAG_MIDDLE = 4,     // centred from top to bottom
    TEXTFLAG_WORDBREAK = 16, // lines are broken at the box's width
    TEXTFLAG_BOTTOM = 64,
};

struct PathPoint
{
    float x = 0, y = 0; // whole numbers are pixel centres
};

/// A drawing surface: the back buffer of a window, or a picture in memory.
///
///     auto canvas = Canvas::ForWindow(window);
///     canvas->Begin(clientsize);
///     canvas->Fill({10, 10, 80, 24}, 4, top, bottom);
///     canvas->DrawText(*font, u"Save", {10, 10, 80, 24}, TEXTFLAG_CENTER | TEXTFLAG_MIDDLE, white);
///     canvas->Present({10, 10, 80, 24});
///
/// Nothing reaches the window before `Present`; what was drawn stays until it is drawn over.
class Canvas
{
public:
    static std::unique_ptr<Canvas> ForWindow(Id window);             ///< empty when the window is gone
    static std::unique_ptr<Canvas> Offscreen(int width, int height); ///< needs no display

    virtual ~Canvas() = default;

    /// Starts a paint: the surface covers at least this size and the clip is off. New parts are black.
    virtual void Begin(Point size) = 0;
    virtual void Present(const Rect& area) = 0;

    virtual void SetClip(const std::optional<Rect>& clip) = 0;
    virtual void Clear(Color color) = 0; ///< the clip does not count

    /// Fills from the top colour to the bottom colour; equal colours fill flat. Straight sides cover whole pixels. The
    /// radius is cut to half the smaller side.
    virtual void Fill(const Rect& area, int radius, Color top, Color bottom) = 0;
    void Fill(const Rect& area, int radius, Color color) { Fill(area, radius, color, color); }

    /// A line one pixel wide just inside the area's edge.
    virtual void Outline(const Rect& area, int radius, Color color) = 0;

    virtual void DrawLines(std::span<const PathPoint> points, float width, Color color) = 0;
    virtual void DrawPolygon(std::span<const PathPoint> points, bool outline, Color color) = 0;

    /// Scales the whole image into the area and multiplies it by the tint: red, green, blue, alpha from 0 to 1.
    virtual void DrawImage(const Image& image, const Rect& area, const std::array<float, 4>& tint, bool smooth,
                           int radius = 0) = 0;

    /// Draws inside the clip, or inside the area when there is none. "&" is a plain character.
    virtual void DrawText(Font& font, Text text, const Rect& area, int flags, Color color) = 0;

    virtual Point GetSize() const = 0;
    virtual std::vector<std::uint8_t> GetPixels() const = 0; ///< blue, green, red, alpha; rows from the top
};

struct SvgSize
{
    double width = 0, height = 0;
};

/// The size in pixels at 96 dpi that an SVG document asks for, else that of its view box, else what it draws on. Empty
/// when it cannot be read. No other file is opened.
std::optional<SvgSize> MeasureSvg(std::string_view document);

/// Draws an SVG document as large as these sides allow into rows of red, green, blue, alpha from the top, the colours
/// not multiplied by alpha. False when it cannot be read.
bool DrawSvg(std::string_view document, int width, int height, std::uint8_t* rgba);

}
