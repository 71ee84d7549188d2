/*
 * Draws shapes, pictures and text with cairo into a buffer in memory, and turns raw pixels into
 * pictures for it. Begin has to come first: it makes the context that the drawing calls use
 * without a check, lets the buffer grow but not shrink, and drops the clip. Small helpers add a
 * path or set the source, and the drawing methods then fill, stroke or clip with it. A picture
 * keeps its last scaled and coloured form, so drawing it can change it although it is const.
 */
#include "Platform/Linux/CairoCanvas.h"
#include "Platform/Linux/PangoFont.h"

#include <pango/pangocairo.h>

#include <algorithm>
#include <cmath>
#include <cstring>
#include <numbers>

namespace Corvane::Platform
{

namespace
{

/// A picture as cairo wants it, and the form in which it was drawn last: scaled and coloured, so that the next paint
/// only copies it.
class CairoImage : public Image
{
public:
    // The key of the kept form. Opacity is missing on purpose: DrawImage applies it while
    // painting, so a picture that fades is not made anew.
    struct Form
    {
        Point size;
        std::array<float, 3> tint;
        bool smooth;

        bool operator==(const Form&) const = default;
    };

    CairoImage(Surface surface, Point size) : size(size), surface(std::move(surface)) {}

    cairo_surface_t* GetForm(const Form& form) const;

    const Point size;

private:
    Surface MakeForm(const Form& form) const;

    Surface surface;
    // One form only: a picture drawn in turns at two sizes is scaled anew each time.
    mutable Surface drawn;
    mutable Form drawnform = {};
};

/// Stretches a surface of this size over the area, for the next drawing.
void SetSource(cairo_t* context, cairo_surface_t* surface, Point size, const Rect& area, bool smooth)
{
    const Pattern pattern(cairo_pattern_create_for_surface(surface));
    cairo_matrix_t matrix;
    // Cairo wants the way from the canvas to the picture, hence size by area. With a picture 64
    // wide on an area at x 10 that is 128 wide, canvas x 74 becomes (74 - 10) * 0.5 = 32.
    cairo_matrix_init_scale(&matrix, double(size.x) / area.width, double(size.y) / area.height);
    cairo_matrix_translate(&matrix, -area.x, -area.y);
    cairo_pattern_set_matrix(pattern.get(), &matrix);
    cairo_pattern_set_filter(pattern.get(), smooth ? CAIRO_FILTER_GOOD : CAIRO_FILTER_NEAREST);
    // Smoothing reads beyond the border; without padding the edges would blend with transparency.
    cairo_pattern_set_extend(pattern.get(), CAIRO_EXTEND_PAD);
    cairo_set_source(context, pattern.get());
}

void MultiplyColors(cairo_surface_t* surface, const std::array<float, 3>& tint)
{
    cairo_surface_flush(surface);
    int factors[3]; // blue, green, red, as the pixels have them
    // The range is 0 to 256, so that the shift by 8 leaves a colour unchanged at full tint: 200 *
    // 256 >> 8 is 200, and half tint gives 200 * 128 >> 8 = 100. Alpha stays as it is, which suits
    // premultiplied colours because they only get smaller.
    for (int i = 0; i < 3; ++i) factors[i] = static_cast<int>(std::clamp(tint[2 - i], 0.0f, 1.0f) * 256);
    const int width = cairo_image_surface_get_width(surface), height = cairo_image_surface_get_height(surface);
    for (int y = 0; y < height; ++y)
    {
        std::uint8_t* pixel =
            cairo_image_surface_get_data(surface) + size_t(y) * cairo_image_surface_get_stride(surface);
        for (const std::uint8_t* const end = pixel + size_t(width) * 4; pixel < end; pixel += 4)
            for (int i = 0; i < 3; ++i) pixel[i] = static_cast<std::uint8_t>(pixel[i] * factors[i] >> 8);
    }
    cairo_surface_mark_dirty(surface);
}

// The surface still belongs to the picture, and a call with another form may destroy it. Null when
// memory was short; since nothing is kept then, the next call tries again.
cairo_surface_t* CairoImage::GetForm(const Form& form) const
{
    // Without scaling or tint the original serves, and the kept form survives for later.
    if (form.size == size && form.tint == std::array{ 1.0f, 1.0f, 1.0f }) return surface.get();
    if (!drawn || drawnform != form)
    {
        drawn = MakeForm(form);
        drawnform = form;
    }
    return drawn.get();
}

Surface CairoImage::MakeForm(const Form& form) const
{
    Surface result = MakeSurface(cairo_image_surface_get_format(surface.get()), form.size.x, form.size.y);
    if (!result) return result;
    const Context context(cairo_create(result.get()));
    SetSource(context.get(), surface.get(), size, { 0, 0, form.size.x, form.size.y }, form.smooth);
    // Replaces the pixels, alpha included, instead of blending with them.
    cairo_set_operator(context.get(), CAIRO_OPERATOR_SOURCE);
    cairo_paint(context.get());
    MultiplyColors(result.get(), form.tint);
    return result;
}

void SetColor(cairo_t* context, Color color)
{
    cairo_set_source_rgba(context, color.r / 255.0, color.g / 255.0, color.b / 255.0, color.a / 255.0);
}

constexpr int LARGEST_RADIUS = 10000; // a larger corner looks straight on any screen, and takes cairo minutes

/// The centre line of the area's outermost pixels, where an outline lies.
void AddOutline(cairo_t* context, const Rect& area, int radius)
{
    const double left = area.x + 0.5, top = area.y + 0.5;
    const double right = area.x + area.width - 0.5, bottom = area.y + area.height - 0.5;
    // The area must not be empty, or the upper bound falls below the lower one. On an area of 100
    // by 20, a radius of 30 shrinks to 19 / 2 = 9.5.
    const double r = std::clamp<double>(std::min(radius, LARGEST_RADIUS), 0, std::min(right - left, bottom - top) / 2);
    if (r == 0)
    {
        cairo_rectangle(context, left, top, right - left, bottom - top);
        return;
    }
    constexpr double quarter = std::numbers::pi / 2;
    // Keeps the first arc from being joined by a line to a point of an earlier path. The arcs run
    // clockwise, as y points down, and cairo adds the straight sides between them.
    cairo_new_sub_path(context);
    cairo_arc(context, right - r, top + r, r, -quarter, 0);
    cairo_arc(context, right - r, bottom - r, r, 0, quarter);
    cairo_arc(context, left + r, bottom - r, r, quarter, 2 * quarter);
    cairo_arc(context, left + r, top + r, r, 2 * quarter, 3 * quarter);
    cairo_close_path(context);
}

/// The outline's inside. Its straight sides are widened to cover whole pixels; its corners are not, or they would show
/// behind an outline of another colour.
void AddArea(cairo_t* context, const Rect& area, int radius)
{
    if (radius <= 0)
    {
        cairo_rectangle(context, area.x, area.y, area.width, area.height);
        return;
    }
    AddOutline(context, area, radius);
    // The half pixel makes up for the outline lying that far inside. At 100 by 40 with radius 8
    // the corner is 8.5, so the rectangles are 100 by 23 and 83 by 40. Half the shorter side is
    // the limit, so that no side turns negative. All parts run clockwise, so overlaps stay filled
    // under the winding rule.
    const double corner = std::min(std::min(radius, LARGEST_RADIUS) + 0.5, std::min(area.width, area.height) / 2.0);
    cairo_rectangle(context, area.x, area.y + corner, area.width, area.height - 2 * corner);
    cairo_rectangle(context, area.x + corner, area.y, area.width - 2 * corner, area.height);
}

void AddPoints(cairo_t* context, std::span<const PathPoint> points)
{
    cairo_new_path(context);
    // The first call has no current point and only moves there. The half leads to pixel centres: a
    // thin line along whole coordinates covers one row instead of half of two.
    for (const PathPoint& point : points) cairo_line_to(context, point.x + 0.5, point.y + 0.5);
}

// Callers test this before AddOutline and SetSource, which limit by the sides or divide by them.
bool IsEmpty(const Rect& area)
{
    return area.width <= 0 || area.height <= 0;
}

}

Surface MakeSurface(cairo_format_t format, int width, int height)
{
    if (width < 1 || height < 1) return nullptr;
    Surface surface(cairo_image_surface_create(format, width, height));
    // Cairo reports failure with a surface in an error state, not with null.
    if (cairo_surface_status(surface.get()) != CAIRO_STATUS_SUCCESS) surface.reset();
    return surface;
}

// Expects rows of width * 4 bytes without gaps, colours not yet multiplied by alpha. Null when no
// surface can be made.
std::shared_ptr<Image> MakeImage(int width, int height, const std::uint8_t* bgra, bool opaque)
{
    Surface surface = MakeSurface(opaque ? CAIRO_FORMAT_RGB24 : CAIRO_FORMAT_ARGB32, width, height);
    if (!surface) return nullptr;
    const size_t rowsize = size_t(width) * 4;
    for (int y = 0; y < height; ++y)
    {
        std::uint8_t* to =
            cairo_image_surface_get_data(surface.get()) + size_t(y) * cairo_image_surface_get_stride(surface.get());
        const std::uint8_t* from = bgra + y * rowsize;
        std::memcpy(to, from, rowsize);
        if (opaque) continue;
        // Cairo's ARGB32 holds premultiplied colours. Adding 127 rounds to the nearest: 200 at
        // alpha 128 gives (25600 + 127) / 255 = 100, and alpha 255 changes nothing.
        for (size_t i = 0; i < rowsize; i += 4)
            for (size_t channel = i; channel < i + 3; ++channel)
                to[channel] = static_cast<std::uint8_t>((from[channel] * from[i + 3] + 127) / 255);
    }
    cairo_surface_mark_dirty(surface.get());
    return std::make_shared<CairoImage>(std::move(surface), Point{ width, height });
}

std::unique_ptr<Canvas> Canvas::Offscreen(int width, int height)
{
    auto canvas = std::make_unique<CairoCanvas>();
    canvas->Begin({ width, height });
    return canvas;
}

void CairoCanvas::Begin(Point newsize)
{
    size = { std::max(newsize.x, 1), std::max(newsize.y, 1) };
    // A smaller canvas keeps the buffer and uses its upper left part. For a first size of 800 by
    // 600 the sides are rounded up to multiples of 128, 896 by 640.
    if (!context || size.x > buffersize.x || size.y > buffersize.y)
    {
        // Some room to grow, so that a window which is being enlarged does not need a new buffer for each step.
        const Point larger = { std::max((size.x + 127) & ~127, buffersize.x),
                               std::max((size.y + 127) & ~127, buffersize.y) };
        Surface next = MakeBuffer(larger.x, larger.y);
        // One pixel is enough to keep the context valid for the drawing calls.
        if (!next) next = MakeSurface(CAIRO_FORMAT_RGB24, 1, 1);
        Context nextcontext(cairo_create(next.get()));
        if (buffer)
        {
            // What was drawn before moves along into the new buffer.
            cairo_set_source_surface(nextcontext.get(), buffer.get(), 0, 0);
            cairo_paint(nextcontext.get());
        }
        context = std::move(nextcontext);
        buffer = std::move(next);
        buffersize = larger;
    }
    SetClip({});
}

void CairoCanvas::SetClip(const std::optional<Rect>& newclip)
{
    // DrawText needs the clip again later. Cairo can only narrow its own, so that is reset before
    // the new one is set.
    clip = newclip;
    cairo_reset_clip(context.get());
    if (!clip) return;
    cairo_rectangle(context.get(), clip->x, clip->y, std::max(clip->width, 0), std::max(clip->height, 0));
    cairo_clip(context.get());
}

void CairoCanvas::Clear(Color color)
{
    // Clearing ignores the clip; restoring brings it back.
    cairo_save(context.get());
    cairo_reset_clip(context.get());
    SetColor(context.get(), color);
    cairo_paint(context.get());
    cairo_restore(context.get());
}

void CairoCanvas::Fill(const Rect& area, int radius, Color top, Color bottom)
{
    if (IsEmpty(area)) return;
    if (top == bottom)
        SetColor(context.get(), top);
    else
    {
        const Pattern gradient(cairo_pattern_create_linear(0, area.y, 0, area.y + area.height));
        for (const auto& [offset, color] : { std::pair(0, top), std::pair(1, bottom) })
            cairo_pattern_add_color_stop_rgba(gradient.get(), offset, color.r / 255.0, color.g / 255.0, color.b / 255.0,
                                              color.a / 255.0);
        cairo_set_source(context.get(), gradient.get());
    }
    AddArea(context.get(), area, radius);
    cairo_fill(context.get());
}

void CairoCanvas::Outline(const Rect& area, int radius, Color color)
{
    if (IsEmpty(area)) return;
    SetColor(context.get(), color);
    // One pixel around the centre line that AddOutline gives covers just the outermost pixels.
    cairo_set_line_width(context.get(), 1);
    AddOutline(context.get(), area, radius);
    cairo_stroke(context.get());
}

void CairoCanvas::DrawLines(std::span<const PathPoint> points, float width, Color color)
{
    SetColor(context.get(), color);
    cairo_save(context.get());
    cairo_set_line_width(context.get(), width);
    // Square ends reach half a width further, so the last pixel is covered too: from 0 to 10 at
    // width 1, the path runs from 0.5 to 10.5 and the line covers 0 to 11.
    cairo_set_line_cap(context.get(), CAIRO_LINE_CAP_SQUARE);
    AddPoints(context.get(), points);
    cairo_stroke(context.get());
    cairo_restore(context.get());
}

void CairoCanvas::DrawPolygon(std::span<const PathPoint> points, bool outline, Color color)
{
    SetColor(context.get(), color);
    cairo_set_line_width(context.get(), 1);
    AddPoints(context.get(), points);
    cairo_close_path(context.get());
    outline ? cairo_stroke(context.get()) : cairo_fill(context.get());
}

void CairoCanvas::DrawImage(const Image& image, const Rect& area, const std::array<float, 4>& tint, bool smooth,
                            int radius)
{
    constexpr long long LARGEST_FORM = 4 << 20; // pixels; larger ones are scaled anew each time, as far as they show
    if (IsEmpty(area)) return;
    // Only pictures from MakeImage may come here, as the cast is not checked.
    const auto& picture = static_cast<const CairoImage&>(image);
    const bool keep = static_cast<long long>(area.width) * area.height <= LARGEST_FORM;
    // A large area takes a form in the picture's own size, only coloured, and SetSource stretches
    // it within the clip. The limit is 4194304 pixels: 2048 by 2048 is still kept scaled.
    const Point formsize = keep ? Point{ area.width, area.height } : picture.size;
    cairo_surface_t* const form = picture.GetForm({ formsize, { tint[0], tint[1], tint[2] }, smooth });
    if (!form) return;

    cairo_save(context.get());
    AddArea(context.get(), area, radius);
    cairo_clip(context.get());
    SetSource(context.get(), form, formsize, area, smooth);
    cairo_paint_with_alpha(context.get(), std::clamp(tint[3], 0.0f, 1.0f));
    cairo_restore(context.get());
}

/// Where a line of this width begins.
static int AlignLine(const Rect& area, int width, int flags)
{
    // Negative when the text is wider than the area: 140 on 100 gives -40, so a centred line
    // starts 20 before the area and a right-aligned one 40 before it.
    const int space = area.width - width;
    return area.x + (flags & TEXTFLAG_CENTER ? space / 2 : flags & TEXTFLAG_RIGHT ? space : 0);
}

/// Where lines of this height together begin.
static int AlignLines(const Rect& area, int height, int flags)
{
    const int space = area.height - height;
    return area.y + (flags & TEXTFLAG_MIDDLE ? space / 2 : flags & TEXTFLAG_BOTTOM ? space : 0);
}

/// Signs above and below letters can leave the line.
static bool IsLineVisible(int y, int height, const Rect& visible)
{
    const int reach = height / 2;
    return y + height + reach > visible.y && y - reach < visible.y + visible.height;
}

/// Draws the lines of a laid out text that lie in the visible part.
static void DrawLayout(cairo_t* context, PangoFont& font, PangoLayout* layout, const Rect& area, const Rect& visible,
                       int flags)
{
    const int height = font.GetHeight();
    int y = AlignLines(area, pango_layout_get_line_count(layout) * height, flags);
    for (GSList* next = pango_layout_get_lines_readonly(layout); next; next = next->next, y += height)
    {
        if (!IsLineVisible(y, height, visible)) continue;
        const auto line = static_cast<PangoLayoutLine*>(next->data);
        PangoRectangle extents;
        pango_layout_line_get_pixel_extents(line, nullptr, &extents);
        // Text is placed by its baseline, hence the ascent.
        cairo_move_to(context, AlignLine(area, extents.width, flags), y + font.GetAscent());
        pango_cairo_show_layout_line(context, line);
    }
}

/// Draws the lines of a text as they stand. Only those in the visible part are laid out: it can have thousands.
static void DrawTextLines(cairo_t* context, PangoFont& font, Text text, const Rect& area, const Rect& visible,
                          int flags)
{
    const int height = font.GetHeight(), count = static_cast<int>(std::ranges::count(text, u'\n')) + 1;
    int y = AlignLines(area, count * height, flags);
    // Goes on one line height past the visible part, since signs of a line below can still reach
    // into it.
    for (int i = 0; i < count && y < visible.y + visible.height + height; i++, y += height)
    {
        const Text line = text.substr(0, text.find(u'\n'));
        // The last line has no line break to skip, so the step is limited to what is left.
        text.remove_prefix(std::min(line.size() + 1, text.size()));
        // Lines above the visible part are skipped only after the text has moved on, or later ones
        // would show the wrong words.
        if (!IsLineVisible(y, height, visible)) continue;
        const int x = AlignLine(area, font.MeasureText(line), flags);
        if (font.DrawPlain(context, line, x, y + font.GetAscent())) continue;
        // Just one line high, so that aligning a single line in it again leaves it at y whatever
        // the flags say.
        const Rect place = { area.x, y, area.width, height };
        DrawLayout(context, font, font.LayOut(line, 0).get(), place, visible, flags);
    }
}

void CairoCanvas::DrawText(Font& font, Text text, const Rect& area, int flags, Color color)
{
    if (IsEmpty(area) || text.empty()) return;
    auto& pangofont = static_cast<PangoFont&>(font);
    // A clip takes the place of the area, so with one set, text may run out of its area.
    const Rect visible = clip.value_or(area);

    cairo_save(context.get());
    cairo_rectangle(context.get(), visible.x, visible.y, std::max(visible.width, 0), std::max(visible.height, 0));
    cairo_clip(context.get());
    SetColor(context.get(), color);
    if (flags & TEXTFLAG_WORDBREAK)
        DrawLayout(context.get(), pangofont, pangofont.LayOut(text, area.width).get(), area, visible, flags);
    else
        DrawTextLines(context.get(), pangofont, text, area, visible, flags);
    cairo_restore(context.get());
}

std::vector<std::uint8_t> CairoCanvas::GetPixels() const
{
    // The buffer can be larger than the canvas and, in a subclass, of another kind, so the visible
    // part is first painted into a plain image.
    const Surface picture = MakeSurface(CAIRO_FORMAT_RGB24, size.x, size.y);
    if (!picture) return {};
    const Context copy(cairo_create(picture.get()));
    cairo_set_source_surface(copy.get(), buffer.get(), 0, 0);
    cairo_paint(copy.get());
    cairo_surface_flush(picture.get());
    const std::uint8_t* const data = cairo_image_surface_get_data(picture.get());
    // One copy suffices because rows of four-byte pixels have no gaps in cairo.
    std::vector<std::uint8_t> pixels(data, data + size_t(size.x) * size.y * 4);
    // RGB24 leaves the fourth byte undefined; here it becomes full alpha.
    for (size_t i = 3; i < pixels.size(); i += 4) pixels[i] = 255;
    return pixels;
}

}
