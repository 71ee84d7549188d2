#pragma once

#include "Platform/Canvas.h"

#include <cairo.h>

namespace Corvane::Platform
{

struct CairoRelease
{
    void operator()(cairo_surface_t* surface) const { cairo_surface_destroy(surface); }
    void operator()(cairo_pattern_t* pattern) const { cairo_pattern_destroy(pattern); }
    void operator()(cairo_t* context) const { cairo_destroy(context); }
};
using Surface = std::unique_ptr<cairo_surface_t, CairoRelease>;
using Pattern = std::unique_ptr<cairo_pattern_t, CairoRelease>;
using Context = std::unique_ptr<cairo_t, CairoRelease>;

/// Pixels in memory; empty when a side is below 1 or above what cairo takes, or when memory is short.
Surface MakeSurface(cairo_format_t format, int width, int height);

/// Draws with cairo into a buffer in memory. How the buffer reaches a screen is left to subclasses.
class CairoCanvas : public Canvas
{
public:
    void Begin(Point size) override;
    void Present(const Rect&) override {}
    void SetClip(const std::optional<Rect>& clip) override;
    void Clear(Color color) override;
    void Fill(const Rect& area, int radius, Color top, Color bottom) override;
    void Outline(const Rect& area, int radius, Color color) override;
    void DrawLines(std::span<const PathPoint> points, float width, Color color) override;
    void DrawPolygon(std::span<const PathPoint> points, bool outline, Color color) override;
    void DrawImage(const Image& image, const Rect& area, const std::array<float, 4>& tint, bool smooth,
                   int radius) override;
    void DrawText(Font& font, Text text, const Rect& area, int flags, Color color) override;
    Point GetSize() const override { return size; }
    std::vector<std::uint8_t> GetPixels() const override;

protected:
    virtual Surface MakeBuffer(int width, int height) { return MakeSurface(CAIRO_FORMAT_RGB24, width, height); }

    Surface buffer; // at least as large as the canvas

private:
    Context context;
    Point size, buffersize;
    std::optional<Rect> clip;
};

}
