// How a widget gets onto the window: its blocks, and who asks for a repaint when.

#include "GUI/Widget.h"

#include "GUI/Interface.h"
#include "Graphics/Icon.h"
#include "Graphics/Pixmap.h"

#include <algorithm>

namespace Corvane
{

/// Whatever changes the widget asks for a repaint.
void Widget::Weigh()
{
    constexpr size_t COPIES = 2; // a kind keeps the text again, or where its lines begin
    // Capacity counts rather than length, as that is what the string keeps allocated: room for 10
    // characters weighs 20 bytes, and 40 more for the two copies.
    const size_t textsize = text.capacity() * sizeof(char16_t);
    weight.Set(sizeof *this + COPIES * textsize + items.capacity() * sizeof(WidgetItem));
}

// Brings the icon's picture and the weight up to date first, even when nothing can be shown. A
// lock here or on an ancestor then ends the call. Being hidden only stops the request to the
// window, so without a window a hidden widget is still drawn.
void Widget::Redraw()
{
    if (icon && !icon->IsShownBy(pixmap)) pixmap = icon->Rasterize(iconscale * GetScale());
    Weigh();
    const auto gui = GetInterface();
    if (!gui) return;
    bool shown = !hidden;
    if (lockcount > 0) return;
    for (auto ancestor = GetParent(); ancestor; ancestor = ancestor->GetParent())
    {
        if (ancestor->lockcount > 0) return; // its last Unlock redraws it
        shown = shown && !ancestor->hidden;
    }
    if (!gui->GetWindow()) Draw(0, 0, size.x, size.y); // a window has it drawn when it paints
    if (!shown) return;
    Invalidate();
    const iVec2 corner = GetPosition(true);
    gui->Redraw(corner.x, corner.y, size.x, size.y);
}

// The rectangle is relative to the widget and is moved by its global corner for the GUI root.
// Without a window the whole widget is drawn, whatever part was asked for.
void Widget::Paint(int x, int y, int width, int height)
{
    Weigh();
    const auto gui = GetInterface();
    if (!gui || lockcount > 0) return;
    if (!gui->GetWindow()) Draw(0, 0, size.x, size.y);
    if (hidden || size.x <= 0 || size.y <= 0) return;
    Invalidate();
    const iVec2 corner = GetPosition(true);
    gui->Redraw(corner.x + x, corner.y + y, width, height);
}

void Widget::Lock()
{
    // Locks nest: each one needs its own Unlock before the widget asks for a repaint again.
    ++lockcount;
}

void Widget::Unlock()
{
    // Zero is tested before counting down, so a surplus Unlock cannot take the count below it.
    // After two Locks the first Unlock leaves 1 and returns here.
    if (lockcount == 0 || --lockcount > 0 || GetHidden(true)) return;
    Redraw();
    Invalidate(true); // those below were kept from asking
}

void Widget::SetPadding(int left, int right, int top, int bottom)
{
    padding = iVec4(left, right, top, bottom);
    Redraw();
    Invalidate(true);
}

// Takes the region in the coordinates of the window and passes it down the tree, cut to the client
// area at each level.
void Widget::PaintRegion(int x, int y, int width, int height)
{
    const iVec2 corner = GetPosition(true), end = corner + size;
    // Areas that only touch do not overlap: a region from 0 to 10 misses a widget that begins at
    // 10, as 10 >= 10.
    if (std::max(x, corner.x) >= std::min(x + width, end.x) || std::max(y, corner.y) >= std::min(y + height, end.y))
        return;
    // Before the kids, so that they come to lie on top of it.
    Draw(x, y, width, height);
    if (!expanded || lockcount > 0) return;

    const iVec2 client(corner.x + padding.x, corner.y + padding.z);
    // A widget at 100 with a width of 50 and a padding of 5 on both sides lets its kids draw from
    // 105 to 145 at most.
    const int left = std::max(x, client.x), right = std::min(x + width, end.x - padding.y);
    const int top = std::max(y, client.y), bottom = std::min(y + height, end.y - padding.w);
    for (size_t i = 0; i < kids.size(); ++i) // a kid's Draw may change the list
    {
        const iVec2 low = client + kids[i]->position, high = low + kids[i]->size;
        if (kids[i]->hidden || std::max(left, low.x) >= std::min(right, high.x) ||
            std::max(top, low.y) >= std::min(bottom, high.y))
            continue;
        // This copy keeps the kid alive while it paints, even if it is taken out of the list
        // meanwhile.
        const auto kid = kids[i];
        kid->PaintRegion(left, top, right - left, bottom - top);
    }
}

void Widget::Rescale()
{
    guiscale = GetScale();
    if (const auto current = icon)
    {
        // Scale and alignment are copied before the icon is taken off, because that call passes
        // other values for both. Taking it off first makes the second call a real change.
        const float scale = iconscale;
        const PixmapAlignment alignment = pixmapalignment;
        SetIcon(nullptr, PIXMAP_CENTER, 1);
        SetIcon(current, alignment, scale);
    }
    // Blocks without an icon, or with one already drawn at this scale, return at once.
    for (WidgetBlock& block : blocks) block.Rasterize(GetScale());
    for (const auto& kid : std::vector(kids)) kid->Rescale();
}

// Blocks

int Widget::AddBlock(const std::vector<iVec2>& points, const Vec4& color)
{
    // A line needs two ends; -1 tells the caller that no block was made.
    if (points.size() < 2) return -1;
    // The block covers the box around its points: (2, 5) and (8, 1) give the position (2, 1) and
    // the size (6, 4). The points themselves stay as they were given.
    iVec2 low = points[0], high = points[0];
    for (const iVec2& point : points)
    {
        low = iVec2(std::min(low.x, point.x), std::min(low.y, point.y));
        high = iVec2(std::max(high.x, point.x), std::max(high.y, point.y));
    }
    WidgetBlock& block = blocks.emplace_back();
    block.points = points;
    block.position = low;
    block.size = high - low;
    block.color = color;
    return static_cast<int>(blocks.size()) - 1;
}

/// A shown block at the end of the list.
WidgetBlock& Widget::AppendBlock(const iVec2& position, const iVec2& size, const Vec4& color)
{
    WidgetBlock& block = blocks.emplace_back();
    block.hidden = false;
    block.position = position;
    block.edgedistance = iVec4(position.x, 0, position.y, 0);
    block.size = size;
    block.color = color;
    return block;
}

int Widget::AddBlock(const WString& text, const iVec2& position, const iVec2& size, const Vec4& color, int alignment)
{
    WidgetBlock& block = AppendBlock(position, size, color);
    block.SetText(text);
    block.alignment = alignment;
    return static_cast<int>(blocks.size()) - 1;
}

int Widget::AddBlock(const iVec2& position, const iVec2& size, const Vec4& color, bool outline, float radius,
                     float gradient)
{
    WidgetBlock& block = AppendBlock(position, size, color);
    block.outline = outline;
    // The cast cuts the fraction off: 4.9 becomes 4.
    block.radius = static_cast<int>(radius);
    block.gradient = gradient;
    return static_cast<int>(blocks.size()) - 1;
}

int Widget::AddBlock(const std::shared_ptr<Pixmap>& pixmap, const iVec2& position, const Vec4& color)
{
    AppendBlock(position, pixmap ? pixmap->size : iVec2(), color).pixmap = pixmap;
    return static_cast<int>(blocks.size()) - 1;
}

int Widget::AddBlock(const std::shared_ptr<Icon>& icon, const iVec2& position, float scale, const Vec4& color)
{
    // The block starts without a size, and SetIcon gives it that of the drawn pixmap.
    AppendBlock(position, iVec2(), color).SetIcon(GetInterface(), icon, scale, color);
    return static_cast<int>(blocks.size()) - 1;
}

}
