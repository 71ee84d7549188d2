/*
 * Keeps the picture, tint and place of one block, and draws its icon again only when the picture
 * is out of date. SetIcon clears the recorded scale and goes through Rasterize, which hands the
 * new pixmap to SetPixmap. There a changed pixmap drops the texture that was made from the old
 * one.
 */
#include "GUI/WidgetBlock.h"

#include "GUI/Interface.h"
#include "Graphics/Icon.h"
#include "Graphics/Pixmap.h"

namespace Corvane
{

void WidgetBlock::SetPixmap(const std::shared_ptr<Pixmap>& pixmap, const Vec4& color)
{
    if (pixmap != this->pixmap) texture = nullptr;
    this->pixmap = pixmap;
    this->color = color;
}

void WidgetBlock::SetText(const WString& text)
{
    istext = true;
    if (this->text != text) this->text = text;
}

void WidgetBlock::SetLayout(int left, int right, int top, int bottom)
{
    layout = iVec4(left, right, top, bottom);
    edgedistance = iVec4(position.x, -position.x, position.y, -position.y);
}

void WidgetBlock::SetShape(const iVec2& position, const iVec2& size)
{
    this->position = position;
    this->size = size;
    edgedistance = iVec4(position.x, -position.x, position.y, -position.y);
}

void WidgetBlock::SetIcon(const std::shared_ptr<Interface>& gui, const std::shared_ptr<Icon>& icon, float scale,
                          const Vec4& color)
{
    const float guiscale = gui ? gui->scale : 1;
    this->color = color;
    // With a scale of 2 and a GUI at 1.5, the pixmap must have been made at 3 to count.
    const bool isshown = !icon || (rasterscale == scale * guiscale && icon->IsShownBy(pixmap));
    if (scale == iconscale && icon == this->icon && isshown) return;

    this->icon = icon;
    iconscale = scale;
    // Zero differs from the wanted scale, so Rasterize does not take the old picture for a current
    // one.
    rasterscale = 0;
    filter = TEXTUREFILTER_NEAREST;
    if (icon)
        Rasterize(guiscale);
    else
        SetPixmap(nullptr, color);
}

void WidgetBlock::Rasterize(float guiscale)
{
    if (!icon || rasterscale == iconscale * guiscale) return;
    rasterscale = iconscale * guiscale;
    SetPixmap(icon->Rasterize(rasterscale), color);
    if (pixmap) size = pixmap->size;
}

}
