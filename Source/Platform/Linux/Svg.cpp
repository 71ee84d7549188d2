/*
 * Measures SVG documents and draws them into plain RGBA bytes with librsvg and Cairo. Both public
 * functions parse the document afresh and take its size from FindExtent, so they agree on it.
 * DrawSvg stretches that size to the wanted pixels and writes to the caller's buffer only after
 * the drawing has succeeded.
 */
#include "Platform/Linux/CairoCanvas.h"

#include <librsvg/rsvg.h>

#include <algorithm>
#include <cmath>

namespace Corvane::Platform
{

namespace
{

struct Release
{
    void operator()(RsvgHandle* handle) const { g_object_unref(handle); }
};
using Handle = std::unique_ptr<RsvgHandle, Release>;

/// Without a base address the library opens no file that the document names.
Handle Parse(std::string_view document)
{
    Handle handle(
        rsvg_handle_new_from_data(reinterpret_cast<const guint8*>(document.data()), document.size(), nullptr));
    // Turns lengths such as inches into pixels: 1in becomes 96.
    if (handle) rsvg_handle_set_dpi(handle.get(), 96);
    return handle;
}

/// How large a document wants to be. Without a size of its own and without a view box it is as large as what it draws.
struct Extent
{
    double width = 0, height = 0;
    // The size comes from the drawing itself, so DrawSvg fits the drawn element to the page
    // instead of the document.
    bool drawn = false;
};

std::optional<Extent> FindExtent(RsvgHandle* handle)
{
    gboolean haswidth, hasheight, hasbox;
    RsvgLength width, height;
    RsvgRectangle box = {};
    Extent extent;
    rsvg_handle_get_intrinsic_dimensions(handle, &haswidth, &width, &hasheight, &height, &hasbox, &box);
    // Fails for sizes that have no fixed pixel value, such as percentages. Then the view box
    // counts, or else the bounds of what is drawn.
    if (!rsvg_handle_get_intrinsic_size_in_pixels(handle, &extent.width, &extent.height))
    {
        if (!hasbox && !rsvg_handle_get_geometry_for_element(handle, nullptr, &box, nullptr, nullptr)) return {};
        extent = { box.width, box.height, !hasbox };
    }
    // Also refuses NaN and infinity, and keeps the divisions in DrawSvg away from 0.
    const bool usable = extent.width > 0 && extent.height > 0 && std::isfinite(extent.width * extent.height);
    return usable ? std::optional(extent) : std::nullopt;
}

/// Cairo keeps colours multiplied by alpha.
void WriteStraightColors(cairo_surface_t* surface, size_t count, std::uint8_t* rgba)
{
    cairo_surface_flush(surface);
    // Rows of ARGB32 have no padding, so the whole image reads as one run of pixels.
    const auto* from = reinterpret_cast<const std::uint32_t*>(cairo_image_surface_get_data(surface));
    for (const std::uint8_t* const end = rgba + count * 4; rgba < end; rgba += 4, ++from)
    {
        const unsigned alpha = *from >> 24;
        for (int channel = 0; channel < 3; ++channel)
        {
            const unsigned color = *from >> (16 - 8 * channel) & 0xFF;
            // Rounds to the nearest: colour 64 at alpha 128 gives (16320 + 64) / 128 = 128. Alpha
            // 0 holds no colour and would divide by 0.
            rgba[channel] = static_cast<std::uint8_t>(alpha ? std::min((color * 255 + alpha / 2) / alpha, 255u) : 0);
        }
        rgba[3] = static_cast<std::uint8_t>(alpha);
    }
}

}

std::optional<SvgSize> MeasureSvg(std::string_view document)
{
    const Handle handle = Parse(document);
    const auto extent = handle ? FindExtent(handle.get()) : std::nullopt;
    if (!extent) return {};
    return SvgSize{ extent->width, extent->height };
}

bool DrawSvg(std::string_view document, int width, int height, std::uint8_t* rgba)
{
    const Handle handle = Parse(document);
    const auto extent = handle ? FindExtent(handle.get()) : std::nullopt;
    if (!extent) return false;
    const Surface surface = MakeSurface(CAIRO_FORMAT_ARGB32, width, height);
    if (!surface) return false;

    const Context context(cairo_create(surface.get()));
    // Each axis has its own factor: 100 by 50 drawn at 200 by 200 is scaled by 2 and 4.
    cairo_scale(context.get(), width / extent->width, height / extent->height);
    const RsvgRectangle page = { 0, 0, extent->width, extent->height };
    const bool done = extent->drawn ? rsvg_handle_render_element(handle.get(), context.get(), nullptr, &page, nullptr)
                                    : rsvg_handle_render_document(handle.get(), context.get(), &page, nullptr);
    if (done) WriteStraightColors(surface.get(), size_t(width) * height, rgba);
    return done;
}

}
