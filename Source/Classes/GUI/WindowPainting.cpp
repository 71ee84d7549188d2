#include "GUI/WindowPainter.h"

#include "GUI/Interface.h"
#include "GUI/Widget.h"
#include "Graphics/Font.h"
#include "Graphics/Pixmap.h"
#include "Math/Math.h"
#include "Platform/WindowSystem.h"

#include <algorithm>

namespace Corvane
{

namespace
{

constexpr int BOLD = 800;

Platform::Rect ToRect(const iVec4& r)
{
    return { r.x, r.y, std::max(r.z, 0), std::max(r.w, 0) };
}

/// Width or height are below 1 when the rectangles lie apart.
iVec4 Intersect(const iVec4& a, const iVec4& b)
{
    const int left = std::max(a.x, b.x), top = std::max(a.y, b.y);
    return { left, top, std::min(a.x + a.z, b.x + b.z) - left, std::min(a.y + a.w, b.y + b.w) - top };
}

bool IsEmpty(const iVec4& rectangle)
{
    return rectangle.z < 1 || rectangle.w < 1;
}

uint8_t ToByte(float value)
{
    return value > 0 ? static_cast<uint8_t>(std::min(value, 1.0f) * 255 + 0.5f) : 0;
}

Platform::Color ToColor(const Vec4& color, float brightness, float alpha)
{
    return { ToByte(color.x * brightness), ToByte(color.y * brightness), ToByte(color.z * brightness), ToByte(alpha) };
}

Platform::Color Opaque(Platform::Color color)
{
    color.a = 255;
    return color;
}

bool IsLocked(const std::weak_ptr<Interface>& weak)
{
    const auto gui = weak.lock();
    return gui && gui->lockcount > 0;
}

}

void Window::Painter::ApplyClip()
{
    canvas->SetClip(ToRect(clipping ? Intersect(area, cliprect) : area));
}

void Window::Painter::ResetFonts()
{
    menufont.reset();
    menufonts.clear();
    font = nullptr;
}

void Window::Paint(int x, int y, int width, int height)
{
    if (!framebuffer.expired()) return;
    if (!painter->canvas && handle) painter->canvas = Platform::Canvas::ForWindow(handle);
    if (!painter->canvas) return;

    const iVec4 outer = std::exchange(painter->area, iVec4(x, y, width, height)); // listeners may paint again
    painter->canvas->Begin({ clientsize.x, clientsize.y });
    painter->ApplyClip();
    if (std::ranges::none_of(interfaces, IsLocked)) // for roots that are hidden or see-through
        painter->canvas->Fill(ToRect(painter->area), 0, Opaque({}));
    DispatchToInterfaces(EVENT_WINDOWPAINT, 0, x, y, width, height);
    painter->canvas->Present(ToRect(painter->area));

    painter->area = outer;
    if (!IsEmpty(outer))
        painter->ApplyClip();
    else if (!painter->buffered)
        painter->canvas = nullptr;
}

void Window::Invalidate(int x, int y, int width, int height)
{
    if (width > 0 && height > 0) Platform::Invalidate(handle, { x, y, width, height });
}

void Window::SetDoubleBuffered(bool buffered)
{
    painter->buffered = buffered;
}

void Window::SetDrawColor(int r, int g, int b, int mode)
{
    if (mode != 0 && mode != 1) return;
    Platform::Color& color = mode == 0 ? painter->color : painter->gradientcolor;
    color = { static_cast<uint8_t>(r), static_cast<uint8_t>(g), static_cast<uint8_t>(b), color.a };
}

void Window::SetDrawColor(int gray, int mode)
{
    SetDrawColor(gray, gray, gray, mode);
}

void Window::SetGradientMode(bool gradient)
{
    painter->gradient = gradient;
}

void Window::SetClipping(bool clipping)
{
    if (painter->clipping == clipping) return;
    painter->clipping = clipping;
    if (painter->canvas) painter->ApplyClip();
}

bool Window::GetClipping() const
{
    return painter->clipping;
}

void Window::SetClipRect(int x, int y, int width, int height)
{
    const iVec4 rectangle(x, y, width, height);
    if (painter->cliprect == rectangle) return;
    painter->cliprect = rectangle;
    if (painter->canvas && painter->clipping) painter->ApplyClip();
}

void Window::SetClipRect(const iVec4& rectangle)
{
    SetClipRect(rectangle.x, rectangle.y, rectangle.z, rectangle.w);
}

iVec4 Window::GetClipRect() const
{
    return painter->cliprect;
}

void Window::Clear()
{
    if (painter->canvas) painter->canvas->Clear(Opaque(painter->color));
}

void Window::DrawRect(int x, int y, int width, int height, int kind, int radius)
{
    if (!painter->canvas || width < 0 || height < 0) return;
    const Platform::Rect rectangle{ x, y, width, height };
    const bool round = std::min({ radius, width / 2, height / 2 }) > 0;
    const Platform::Color color = Opaque(painter->color), second = Opaque(painter->gradientcolor);

    if (kind == 1)
        painter->canvas->Outline(rectangle, radius, color);
    else if (kind == 2 || (round && painter->gradient))
        painter->canvas->Fill(rectangle, radius, color, second);
    else
        painter->canvas->Fill(rectangle, radius, round ? color : painter->color);
}

void Window::DrawText(const WString& text, int x, int y, int width, int height, int alignment)
{
    if (!painter->canvas || width <= 0 || height <= 0) return;
    if (!painter->font && !SelectDefaultFont(1, 0)) return;

    const iVec4 box(x, y, width, height);
    if (!painter->clipping) painter->canvas->SetClip(ToRect(Intersect(painter->area, box)));
    constexpr int known = Platform::TEXTFLAG_CENTER | Platform::TEXTFLAG_RIGHT | Platform::TEXTFLAG_MIDDLE |
                          Platform::TEXTFLAG_WORDBREAK | Platform::TEXTFLAG_BOTTOM;
    painter->canvas->DrawText(*painter->font, text, ToRect(box), alignment & known, Opaque(painter->color));
    if (!painter->clipping) painter->ApplyClip();
}

void Window::DrawLine(int x0, int y0, int x1, int y1)
{
    if (!painter->canvas) return;
    const Platform::Color color = Opaque(painter->color);
    if (x0 == x1 || y0 == y1)
    {
        painter->canvas->Fill({ std::min(x0, x1), std::min(y0, y1), std::abs(x1 - x0) + 1, std::abs(y1 - y0) + 1 }, 0,
                              color);
        return;
    }
    const Platform::PathPoint points[] = { { float(x0), float(y0) }, { float(x1), float(y1) } };
    painter->canvas->DrawLines(points, 1, color);
}

void Window::DrawPolygon(const std::vector<Vec2>& points, bool outline)
{
    if (!painter->canvas) return;
    std::vector<Platform::PathPoint> path;
    for (const Vec2& point : points) path.push_back({ point.x - 0.5f, point.y - 0.5f });
    painter->canvas->DrawPolygon(path, outline, Opaque(painter->color));
}

bool Window::SelectDefaultFont(float scale, int bold)
{
    if (!painter->menufont) painter->menufont = Platform::MenuFont();
    const int pixels = Round(painter->menufont->pixels * scale);
    std::shared_ptr<Platform::Font>& font = painter->menufonts[{ pixels, bold != 0 }];
    if (!font)
    {
        Platform::FontSpec spec = *painter->menufont;
        spec.pixels = pixels;
        if (bold) spec.weight = BOLD;
        font = Platform::OpenFont(spec);
    }
    painter->font = font;
    return font != nullptr;
}

/// Makes the font the one that text is drawn and measured with.
Platform::Font* Window::SelectFont(const std::shared_ptr<Font>& font, float size, int bold)
{
    if (font)
        painter->font = font->GetFontHandle(Truncate(size));
    else
        SelectDefaultFont(size, bold);
    return painter->font.get();
}

int Window::GetFontHeight(const std::shared_ptr<Font>& font, float size, int bold)
{
    const Platform::Font* selected = SelectFont(font, size, bold);
    return selected ? selected->GetHeight() : 0;
}

int Window::GetLineHeight(const std::shared_ptr<Font>& font, float size, int bold)
{
    const Platform::Font* selected = SelectFont(font, size, bold);
    return selected ? selected->GetHeight() + selected->GetLeading() : 0;
}

int Window::GetTextWidth(const std::shared_ptr<Font>& font, const WString& text, float size, int bold)
{
    Platform::Font* selected = SelectFont(font, size, bold);
    return selected ? selected->MeasureText(text) : 0;
}

std::vector<iVec2> Window::LocateUnits(const WString& line, float size, int bold)
{
    std::vector<iVec2> places;
    if (Platform::Font* selected = SelectFont(nullptr, size, bold))
        for (const auto& [start, end] : selected->LocateUnits(line)) places.emplace_back(start, end);
    return places;
}

void DrawWidgetBlocks(const std::shared_ptr<Window>& window, const std::shared_ptr<Widget>& widget, int x, int y,
                      int width, int height)
{
    const std::shared_ptr<Interface> gui = widget->GetInterface();
    if (gui && window->painter->canvas)
        window->painter->DrawWidget(*widget, iVec4(x, y, width, height), gui->GetScale());
}

void Window::Painter::DrawWidget(Widget& widget, const iVec4& area, float scale)
{
    const iVec2 origin = widget.GetPosition(true), size = widget.GetSize();
    const iVec4 clip = Intersect(area, iVec4(origin, size));
    if (IsEmpty(clip)) return;

    window.SetClipRect(clip);
    for (WidgetBlock& block : widget.blocks)
        if (block.color.w > 0) DrawBlock(widget, block, origin, clip, scale);

    if (!widget.expanded) return;
    const iVec4 padding = widget.GetPadding(); // left, right, top, bottom
    const iVec4 inside = Intersect(clip, iVec4(origin.x + padding.x, origin.y + padding.z,
                                               size.x - padding.x - padding.y, size.y - padding.z - padding.w));
    if (IsEmpty(inside)) return;
    for (const std::shared_ptr<Widget>& kid : widget.kids)
        if (!kid->hidden) DrawWidget(*kid, inside, scale);
}

void Window::Painter::DrawBlock(const Widget& widget, WidgetBlock& block, const iVec2& origin, const iVec4& clip,
                                float scale)
{
    if (!block.points.empty()) return DrawPath(block, origin, scale);
    block.Rasterize(scale);
    if (block.hidden) return;

    const iVec2 corner = origin + block.position;
    const int reach = block.istext ? block.size.y / 2 : 0; // signs above and below letters can leave the line
    if (corner.x >= clip.x + clip.z || corner.y - reach >= clip.y + clip.w || corner.x + block.size.x < clip.x ||
        corner.y + block.size.y + reach < clip.y)
        return;

    if (block.pixmap)
        DrawPicture(block, corner);
    else if (!block.istext)
        DrawRectangle(block, corner);
    else if (window.SelectDefaultFont(scale * widget.fontscale, block.bold == -1 ? widget.fontbold : block.bold))
    {
        color = ToColor(block.color, 1, 1);
        if (block.alignment & TEXT_RIGHT) // a long text ends there, and does not begin before the block
            window.SetClipRect(Intersect(clip, iVec4(corner, block.size)));
        window.DrawText(block.text, corner.x, corner.y, block.size.x, block.size.y, block.alignment);
        window.SetClipRect(clip);
    }
}

void Window::Painter::DrawPath(const WidgetBlock& block, const iVec2& origin, float scale)
{
    std::vector<Platform::PathPoint> path;
    path.reserve(block.points.size());
    for (const iVec2& point : block.points) path.push_back({ float(origin.x + point.x), float(origin.y + point.y) });
    canvas->DrawLines(path, scale * block.linewidth, ToColor(block.color, 1, block.color.w));
}

void Window::Painter::DrawPicture(const WidgetBlock& block, const iVec2& corner)
{
    const std::shared_ptr<Platform::Image> image = block.pixmap->GetBitmap();
    if (!image) return;
    const Platform::Rect target{ corner.x, corner.y, block.size.x, block.size.y };
    const bool smooth = block.filter != TEXTUREFILTER_NEAREST;
    const bool copied = !smooth && block.size == block.pixmap->size && !block.pixmap->transparent;
    if (copied)
        canvas->DrawImage(*image, target, { 1, 1, 1, 1 }, false);
    else
        canvas->DrawImage(*image, target, { block.color.x, block.color.y, block.color.z, block.color.w }, smooth,
                          block.radius);
}

void Window::Painter::DrawRectangle(const WidgetBlock& block, const iVec2& corner)
{
    const float brightness = std::abs(block.gradient), alpha = block.color.w * brightness;
    color = ToColor(block.color, 1, alpha);
    gradientcolor = ToColor(block.color, brightness, alpha);
    if (block.gradient < 0) std::swap(color, gradientcolor);

    const int kind = block.outline ? 1 : block.gradient < 1 ? 2 : 0;
    window.DrawRect(corner.x, corner.y, block.size.x, block.size.y, kind, block.radius);
}

}
