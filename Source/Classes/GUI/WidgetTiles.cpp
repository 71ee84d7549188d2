// How a widget gets onto a camera: each of its blocks becomes a tile.

#include "GUI/Widget.h"

#include "Entities/Cameras/Tile.h"
#include "Files/Buffer.h"
#include "Files/Stream.h"
#include "Files/System.h"
#include "GUI/Interface.h"
#include "Graphics/Font.h"
#include "Graphics/Icon.h"
#include "Graphics/Materials/Material.h"
#include "Graphics/Materials/Texture.h"
#include "Graphics/Pixmap.h"
#include "Math/Math.h"

#include <algorithm>
#include <map>

namespace Corvane
{

/// Rectangles are x, y, width and height.
static iVec4 Intersect(const iVec4& a, const iVec4& b)
{
    const int left = std::max(a.x, b.x), top = std::max(a.y, b.y);
    const int right = std::min(a.x + a.z, b.x + b.z), bottom = std::min(a.y + a.w, b.y + b.w);
    return iVec4(left, top, std::max(right - left, 0), std::max(bottom - top, 0));
}

static bool IsEmpty(const iVec4& rectangle)
{
    return rectangle.z < 1 || rectangle.w < 1;
}

static Vec2 ToFloats(const iVec2& vector)
{
    return Vec2(static_cast<float>(vector.x), static_cast<float>(vector.y));
}

void Widget::SetTexture(const std::shared_ptr<Texture>& texture, PixmapAlignment alignment)
{
    if (texture == this->texture && alignment == pixmapalignment) return;
    if (const auto gui = GetInterface(); gui && gui->GetWindow())
        return Print("Error: Widget::SetTexture can only be used with a 3D interface");

    std::shared_ptr<Pixmap> standin;
    if (texture)
    {
        standin = std::make_shared<Pixmap>();
        standin->size = iVec2(texture->size.x, texture->size.y);
        standin->format = texture->format;
        std::ranges::fill(standin->textures, texture);
    }
    SetPixmap(standin, alignment, TEXTUREFILTER_LINEAR);
    this->texture = texture;
}

void Widget::Invalidate(bool recursive)
{
    if (!oncamera) return;
    if (const auto gui = GetInterface(); gui && !std::exchange(queued, true)) gui->redrawqueue.Add(This());
    if (recursive)
        for (const auto& kid : kids) kid->Invalidate(true);
}

/// Whether it is, or lies below, a top-level widget of its GUI root.
bool Widget::IsAttached() const
{
    if (const auto parent = GetParent()) return parent->IsAttached();
    const auto gui = GetInterface();
    return gui && std::ranges::any_of(gui->widgets, [this](const auto& top) { return top.lock().get() == this; });
}

void Widget::UpdateClipRect()
{
    cliprect = iVec4(0, 0, size.x, size.y);
    iVec2 client = iVec2() - position; // the corner of an ancestor's client area, seen from here
    for (auto ancestor = GetParent(); ancestor; ancestor = ancestor->GetParent())
    {
        const iVec2 area = ancestor->expanded ? ancestor->ClientSize() : iVec2();
        cliprect = Intersect(cliprect, iVec4(client.x, client.y, area.x, area.y));
        client -= ancestor->position + iVec2(ancestor->padding.x, ancestor->padding.z);
    }
}

void Widget::BuildTiles()
{
    queued = false;
    const auto gui = GetInterface();
    if (!gui || !gui->camera || !IsAttached()) return tiles.clear();
    UpdateClipRect();
    if (IsEmpty(cliprect) || GetHidden(true))
    {
        for (const auto& tile : tiles)
            if (tile) tile->SetHidden(true);
        return;
    }

    Draw(0, 0, size.x, size.y);
    tiles.resize(blocks.size());
    const iVec2 corner = GetPosition(true);
    for (size_t i = 0; i < blocks.size(); ++i) UpdateTile(blocks[i], tiles[i], *gui, corner);
}

/// Keeps a tile of the same atlas and alignment. Gives the place of the text's origin in the block.
static iVec2 ShowText(const WidgetBlock& block, std::shared_ptr<Tile>& tile, Interface& gui, float fontscale)
{
    const int pixels = Round(gui.fontsize * fontscale * gui.scale);
    const TextStyle style = { gui.font, pixels, block.alignment, 1.5f };
    const bool drawable = gui.font->GetAtlas(pixels) != nullptr;
    if (drawable) gui.font->Prepare(block.text, pixels); // the atlas may grow
    const auto atlas = drawable ? gui.font->GetTexture(pixels) : nullptr;
    if (!atlas)
        tile = nullptr;
    else if (tile && tile->GetTextStyle() == style && tile->GetMaterial()->GetTexture() == atlas)
        tile->SetText(block.text);
    else if ((tile = CreateTile(gui.camera, style.font, block.text, pixels, style.alignment, style.linespacing)))
        tile->SetMaterial(gui.GetTileMaterial(atlas, true));
    if (!tile) return iVec2();

    // A tile begins at the top of its capitals, a line with room for accents.
    const auto line = static_cast<float>(gui.GetLineHeight(nullptr, fontscale, false));
    iVec2 origin(0, Round((line - gui.font->GetHeight(pixels)) / 2));
    if (block.alignment & TEXT_RIGHT) origin.x = block.size.x;
    if (block.alignment & TEXT_CENTER) origin.x = block.size.x / 2;
    if (block.alignment & TEXT_BOTTOM) origin.y = block.size.y;
    if (block.alignment & TEXT_MIDDLE) origin.y = (block.size.y + 1) / 2;
    return origin;
}

/// A white disc or ring. It lives for as long as a block shows it.
static std::shared_ptr<Texture> GetCircle(int diameter, bool outline)
{
    static std::map<std::pair<int, bool>, std::weak_ptr<Texture>> circles;
    std::weak_ptr<Texture>& known = circles[{ diameter, outline }];
    if (auto texture = known.lock()) return texture;
    const String size(diameter), radius(0.5f * static_cast<float>(diameter - outline));
    const String svg = String("<svg xmlns=\"http://www.w3.org/2000/svg\" width=\"") + size + "\" height=\"" + size +
                       "\"><circle cx=\"50%\" cy=\"50%\" r=\"" + radius + "\" " +
                       (outline ? "fill=\"none\" stroke=\"#FFFFFF\"" : "fill=\"#FFFFFF\"") + "/></svg>";
    const auto stream = CreateBufferStream();
    stream->WriteString(svg, false);
    stream->Seek(0);
    const auto icon = LoadIcon(stream);
    const auto pixmap = icon ? icon->Rasterize(1) : nullptr;
    auto texture = pixmap ? pixmap->GetTexture(TEXTUREFILTER_NEAREST) : nullptr;
    known = texture;
    return texture;
}

/// Keeps a tile of the same size and kind. Round corners are those of a disc or a ring.
static void ShowRectangle(WidgetBlock& block, std::shared_ptr<Tile>& tile, Interface& gui)
{
    const Vec2 size = ToFloats(block.size);
    const int radius = block.pixmap ? 0 : std::min({ block.radius, block.size.x / 2, block.size.y / 2 });
    const auto corner = static_cast<float>(std::max(radius, 0));
    const bool outline = block.outline && !block.pixmap;
    if (!tile || tile->GetTextStyle().font || tile->GetSize() != size || tile->IsOutline() != outline ||
        tile->GetCorner() != corner)
        tile = CreateTile(gui.camera, size, outline, corner);
    block.texture = corner > 0     ? GetCircle(2 * radius, outline)
                    : block.pixmap ? block.pixmap->GetTexture(block.filter)
                                   : nullptr;
    tile->SetMaterial(gui.GetTileMaterial(block.texture, block.color.w < 1 || block.texture));
}

void Widget::UpdateTile(WidgetBlock& block, std::shared_ptr<Tile>& tile, Interface& gui, const iVec2& corner) const
{
    block.Rasterize(gui.scale);
    const bool text = block.istext && !block.pixmap;
    const iVec4 clip = Intersect(cliprect, iVec4(block.position.x, block.position.y, block.size.x, block.size.y));
    const bool blank = block.color.w <= 0 || (text && block.text.empty());
    if (block.hidden || blank || !block.points.empty() || IsEmpty(clip))
    {
        if (tile) tile->SetHidden(true);
        if (tile && !tile->GetTextStyle().font) tile->SetMaterial(nullptr); // it would keep a former picture alive
        return;
    }

    iVec2 origin = corner + block.position;
    if (text)
        origin += ShowText(block, tile, gui, fontscale);
    else
        ShowRectangle(block, tile, gui);
    if (!tile) return; // the font does not have the size

    const auto unit = [](float value) { return std::clamp(value, 0.0f, 1.0f); };
    const Vec2 low = ToFloats(corner + iVec2(clip.x, clip.y)), extent = ToFloats(iVec2(clip.z, clip.w));
    tile->SetHidden(false);
    tile->SetPosition(ToFloats(origin));
    tile->SetColor(unit(block.color.x), unit(block.color.y), unit(block.color.z), unit(block.color.w));
    tile->SetClipRegion(low.x, low.y, extent.x, extent.y);
}

static void NumberTiles(const Widget& widget, bool recursive, int& order)
{
    for (const auto& tile : widget.tiles)
        if (tile) tile->SetOrder(++order);
    if (recursive)
        for (const auto& kid : widget.kids) NumberTiles(*kid, true, order);
}

void Widget::UpdateTileOrder(bool recursive)
{
    if (const auto gui = GetInterface()) NumberTiles(*this, recursive, gui->tileorder);
}

void Widget::ReleaseTiles()
{
    for (const auto& tile : std::exchange(tiles, {}))
        if (tile) tile->SetHidden(true);
    for (const auto& kid : std::exchange(kids, {}))
    {
        kid->ReleaseTiles();
        kid->parent.reset();
    }
    HidePopups();
}

}
